#include "bench/allocations.h"

#include <cstdlib>
#include <new>

// One for each thread: a shared one would slow all benchmarks down.
static thread_local int64_t allocations = 0;

int64_t Allocations() { return allocations; }

void* operator new(size_t size) {
  ++allocations;
  if (void* memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}

void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }
