#include "desktop/win/application/guid.h"

#include "syncer/core/base/id.h"
#include "syncer/core/base/random.h"

namespace syncer {

std::string NewGuid() {
  std::string guid = ID::RandomHexId();
  // These two digits say that the rest is random.
  guid[12] = '4';
  guid[16] = "89ab"[RandomUint32(0, 3)];
  for (const size_t position : {8, 13, 18, 23}) guid.insert(position, 1, '-');
  return guid;
}

}  // namespace syncer
