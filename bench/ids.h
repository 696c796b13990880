#ifndef BENCH_IDS_H_
#define BENCH_IDS_H_

#include <string>

namespace syncer {

// The id of an object by the letter of its type and a number below a million.
inline std::string Id(char type, int number) {
  const std::string digits = std::to_string(number);
  return std::string("wxyA") + type + std::string(6 - digits.size(), '0') +
         digits;
}

}  // namespace syncer

#endif  // BENCH_IDS_H_
