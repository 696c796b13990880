// What the engine needs of files beyond the standard library.

#ifndef PLATFORM_FILES_H_
#define PLATFORM_FILES_H_

#include <string>

namespace platform {

// Renames a file within its file system. Fails if `to` exists.
bool MoveWithoutReplacing(const std::string& from, const std::string& to);

}  // namespace platform

#endif  // PLATFORM_FILES_H_
