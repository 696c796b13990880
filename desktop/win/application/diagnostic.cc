#include "desktop/win/application/diagnostic.h"

#include <ctime>
#include <string>

namespace diagnostic {

bool GenerateDiagnostic(std::FILE* file) {
  const std::time_t now = std::time(nullptr);
  std::tm local;
  char text[26];
  std::string time = asctime_r(localtime_r(&now, &local), text);
  time.pop_back();  // the line feed
  std::fprintf(file, "\n\n\n\n%s\nBeginning diagnostics at %s\n",
               std::string(56, '=').c_str(), time.c_str());
  return true;
}

}  // namespace diagnostic
