#ifndef PLATFORM_THREAD_H_
#define PLATFORM_THREAD_H_

#include <functional>

namespace platform {

// Runs the function on a thread of its own that nobody joins: whoever must
// outlive the thread learns of its end by means of his own. False when the
// system gives no thread; the function has not run then.
bool StartThread(std::function<void()> function);

}  // namespace platform

#endif  // PLATFORM_THREAD_H_
