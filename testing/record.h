#ifndef TESTING_RECORD_H_
#define TESTING_RECORD_H_

#include <google/protobuf/text_format.h>

#include <string>

#include "syncer/core/base/log.h"

namespace syncer {

// A record written as text: Record<Thread>("id: 'tttAA000001' title: 'a'").
template <typename T>
T Record(const std::string& text) {
  T record;
  CHECK(google::protobuf::TextFormat::ParseFromString(text, &record));
  return record;
}

}  // namespace syncer

#endif  // TESTING_RECORD_H_
