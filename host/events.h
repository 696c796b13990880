#ifndef HOST_EVENTS_H_
#define HOST_EVENTS_H_

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>

namespace host {

// What the engine tells the host, on standard output: a name and a text in one
// line each. Any thread may call.
class Events {
 public:
  void Add(const std::string& name, const std::string& text);

  // Waits for an event whose text holds `part`, unless there was one already.
  // False if the time was not enough.
  bool Wait(const std::string& name, const std::string& part, double seconds);

  // Writes a line that is no event.
  void Print(const std::string& line);

  // Has `prompt` stand below whatever is written from now on. It wants to be
  // shown again after a line of input.
  void SetPrompt(const std::string& prompt);
  void ShowPrompt();

 private:
  struct Event {
    std::string name;
    std::string text;
  };

  void PrintLocked(const std::string& line);

  std::mutex mutex_;  // guards the rest, and the output
  std::condition_variable changed_;
  std::deque<Event> events_;  // the last ones
  std::string prompt_;
};

}  // namespace host

#endif  // HOST_EVENTS_H_
