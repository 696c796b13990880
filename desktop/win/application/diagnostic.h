#ifndef DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_
#define DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_

#include <cstdio>

namespace diagnostic {

// Writes the report. False when it stopped early.
bool GenerateDiagnostic(std::FILE* file);

}  // namespace diagnostic

#endif  // DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_
