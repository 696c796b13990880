#ifndef DESKTOP_WIN_APPLICATION_GUID_H_
#define DESKTOP_WIN_APPLICATION_GUID_H_

#include <string>

namespace syncer {

// A new random GUID: "0b5c5a3e-9d0f-4c1e-8f3a-52f4c1d2e3a4".
std::string NewGuid();

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_GUID_H_
