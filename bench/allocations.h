#ifndef BENCH_ALLOCATIONS_H_
#define BENCH_ALLOCATIONS_H_

#include <cstdint>

// How often this thread has allocated memory with `new` so far.
int64_t Allocations();

#endif  // BENCH_ALLOCATIONS_H_
