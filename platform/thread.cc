/*
 * Detaches the new thread; an exception from std::thread's constructor becomes the false answer.
 */
#include "platform/thread.h"

#include <exception>
#include <thread>
#include <utility>

namespace platform {

bool StartThread(std::function<void()> function) {
  try {
    std::thread(std::move(function)).detach();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace platform
