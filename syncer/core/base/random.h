// The engine's random numbers. Good for ids and samples, not for secrets. Any
// thread may call.

#ifndef SYNCER_CORE_BASE_RANDOM_H_
#define SYNCER_CORE_BASE_RANDOM_H_

#include <cstdint>

namespace syncer {

uint32_t RandomUint32();

// Between `low` and `high`, both included.
uint32_t RandomUint32(uint32_t low, uint32_t high);

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_RANDOM_H_
