/*
 * Prints events as they come and keeps the latest, so that a wait can also be met by an earlier
 * one. One mutex covers both the list and the output, which keeps lines whole and in the order of
 * the list. Add wakes the waiting threads, and each looks through the list again.
 */
#include "host/events.h"

#include <algorithm>
#include <chrono>
#include <iostream>

namespace host {
namespace {

// Beyond this the oldest event is dropped, and a later wait no longer finds it.
constexpr size_t kMaxEvents = 1000;
constexpr char kClearLine[] = "\r\x1b[K";

}  // namespace

void Events::Add(const std::string& name, const std::string& text) {
  std::string line = name + (text.empty() ? "" : " ") + text;
  // Steps over the two characters just put in: in "a", line break, "b" the break is at 1 and the
  // search goes on at 3.
  for (size_t i = 0; (i = line.find('\n', i)) != std::string::npos; i += 2) {
    line.replace(i, 1, "\\n");
  }
  std::lock_guard lock(mutex_);
  PrintLocked(line);
  if (events_.size() == kMaxEvents) events_.pop_front();
  // Keeps the text with its real line breaks; a wait searches this, not the printed form.
  events_.push_back({name, text});
  // Wakes all, since each waiter may want a different event.
  changed_.notify_all();
}

bool Events::Wait(const std::string& name, const std::string& part,
                  double seconds) {
  std::unique_lock lock(mutex_);
  // The list is checked before any waiting, so zero seconds asks only about the past. A match
  // stays in the list and can meet further waits; an empty `part` fits any text.
  return changed_.wait_for(lock, std::chrono::duration<double>(seconds), [&] {
    return std::any_of(events_.begin(), events_.end(), [&](const Event& event) {
      return event.name == name && event.text.find(part) != std::string::npos;
    });
  });
}

void Events::Print(const std::string& line) {
  std::lock_guard lock(mutex_);
  PrintLocked(line);
}

void Events::SetPrompt(const std::string& prompt) {
  std::lock_guard lock(mutex_);
  prompt_ = prompt;
}

void Events::ShowPrompt() {
  std::lock_guard lock(mutex_);
  // Clears first, because PrintLocked may already have left a prompt on this line.
  if (!prompt_.empty()) std::cout << kClearLine << prompt_ << std::flush;
}

// The caller must hold mutex_, which cannot be locked twice by one thread. An empty prompt keeps
// the output free of escape sequences.
void Events::PrintLocked(const std::string& line) {
  if (!prompt_.empty()) std::cout << kClearLine;
  std::cout << line << '\n' << prompt_ << std::flush;
}

}  // namespace host
