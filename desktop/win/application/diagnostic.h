#ifndef DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_
#define DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_

#include <cstdio>

namespace diagnostic {

// Writes what the installer and the installed versions have left on disk: their
// logs and a listing of the product's folder. What is missing or unreadable is
// named in the report, which then goes on. False when it had to stop early.
bool GenerateDiagnostic(std::FILE* file);

}  // namespace diagnostic

#endif  // DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_
