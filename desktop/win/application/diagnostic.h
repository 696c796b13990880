#ifndef DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_
#define DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_

#include <cstdio>
#include <string>

namespace diagnostic {

// Writes what the installer and the installed versions have left on disk: their
// logs and a listing of the product's folder. What is missing or unreadable is
// named in the report, which then goes on. False when it had to leave out some
// of these. Last comes `own_log`, the log file of this process, unless the path
// is empty or the report has that file already.
bool GenerateDiagnostic(std::FILE* file, const std::string& own_log);

}  // namespace diagnostic

#endif  // DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_
