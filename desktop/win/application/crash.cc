/*
 * Ends the process on purpose, with abort behind the two indirect ways.
 */
#include "wexa/crash.h"

#include <cstdlib>

#include "syncer/core/base/log.h"

void Crash::Abort() { std::abort(); }

void Crash::Segfault() {
  // Volatile keeps the compiler from dropping the write as undefined.
  volatile int* volatile nowhere = nullptr;
  *nowhere = 1;
  std::abort();
}

void Crash::CheckFail() {
  CHECK(false);
  std::abort();
}
