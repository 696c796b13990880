// Three ways for the host to end the process, to see that it reports each.

#ifndef WEXA_CRASH_H_
#define WEXA_CRASH_H_

class Crash {
 public:
  Crash() = delete;

  [[noreturn]] static void Abort();

  // By a write to a forbidden address.
  [[noreturn]] static void Segfault();

  // Leaves "CHECK failed: false" in the log.
  [[noreturn]] static void CheckFail();
};

#endif  // WEXA_CRASH_H_
