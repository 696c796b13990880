// What the engine needs of files beyond the standard library.

#ifndef PLATFORM_FILES_H_
#define PLATFORM_FILES_H_

#include <string>

namespace platform {

// Renames a file within its file system. Fails if `to` exists. After a power
// failure `to` is there with all of its content or not at all.
bool MoveWithoutReplacing(const std::string& from, const std::string& to);

}  // namespace platform

#endif  // PLATFORM_FILES_H_
