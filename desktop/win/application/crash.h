// Three ways for the host to end the process, to see that it reports each.

#ifndef DESKTOP_WIN_APPLICATION_CRASH_H_
#define DESKTOP_WIN_APPLICATION_CRASH_H_

class Crash {
 public:
  Crash() = delete;

  [[noreturn]] static void Abort();

  // By a write to a forbidden address.
  [[noreturn]] static void Segfault();

  // Leaves "CHECK failed: false" in the log.
  [[noreturn]] static void CheckFail();
};

#endif  // DESKTOP_WIN_APPLICATION_CRASH_H_
