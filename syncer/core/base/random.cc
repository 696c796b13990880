/*
 * Draws random numbers from one Mersenne Twister that its callers share under a lock.
 */
#include "syncer/core/base/random.h"

#include <ctime>
#include <limits>
#include <random>

#include "syncer/core/base/mutex.h"

namespace syncer {
namespace {

Mutex random_mutex;

// For callers that hold random_mutex: a draw changes the engine.
std::mt19937& GetRandomEngine() {
  // Built at the first draw and left on the heap, so that no destructor takes it from a thread
  // that still draws at exit.
  static std::mt19937& engine = *[] {
    std::seed_seq seed{std::random_device()(),
                       static_cast<unsigned>(std::time(nullptr))};
    return new std::mt19937(seed);
  }();
  return engine;
}

}  // namespace

uint32_t RandomUint32() {
  return RandomUint32(0, std::numeric_limits<uint32_t>::max());
}

uint32_t RandomUint32(uint32_t low, uint32_t high) {
  Lock lock(&random_mutex);
  return std::uniform_int_distribution<uint32_t>(low, high)(GetRandomEngine());
}

}  // namespace syncer
