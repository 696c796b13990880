/*
 * Runs the report on a temporary folder that XDG_DATA_HOME points to. A test puts the logs it
 * needs there, and Report captures the output in memory, cuts off the heading with its changing
 * time and replaces the folder's path, so that the rest can be compared as fixed text. Where the
 * file system decides the order of entries, lines are looked up one at a time.
 */
#include "desktop/win/application/diagnostic.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "testing/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

class DiagnosticTest : public testing::Test {
 protected:
  // The members are initialized before this body, so folder_ already has its path.
  DiagnosticTest() { setenv("XDG_DATA_HOME", folder_.c_str(), 1); }
  ~DiagnosticTest() override { unsetenv("XDG_DATA_HOME"); }

  void Write(const std::string& path, const std::string& text) {
    fs::create_directories((folder_ / path).parent_path());
    std::ofstream(folder_ / path) << text;
  }

  // The report below its heading, with "DATA" for the data folder.
  std::string Report(bool complete = true, const std::string& own_log = "") {
    char* text = nullptr;
    size_t size = 0;
    // The buffer and its size are dependable only after fclose or a flush, and the caller has to
    // free the buffer.
    std::FILE* file = open_memstream(&text, &size);
    EXPECT_EQ(diagnostic::GenerateDiagnostic(file, own_log), complete);
    std::fclose(file);
    std::string report(text, size);
    std::free(text);
    const std::string heading =
        "\n\n\n\n" + std::string(56, '=') + "\nBeginning diagnostics at ";
    EXPECT_TRUE(report.starts_with(heading));
    // Cuts up to and including the line feed behind the time.
    report.erase(0, report.find('\n', heading.size()) + 1);
    const std::string folder = folder_.string();
    for (size_t i; (i = report.find(folder)) != std::string::npos;) {
      report.replace(i, folder.size(), "DATA");
    }
    return report;
  }

  // Declared before folder_, which takes its path from it.
  const syncer::TemporaryFolder temporary_folder_;
  const fs::path folder_ = temporary_folder_.path();
};

TEST_F(DiagnosticTest, CopiesTheLogsOfAllVersions) {
  // Exactly one chunk of DumpFile's loop: the next read returns 0 and must end the copy without an
  // error.
  const std::string long_log(1024, 'x');
  Write("SquirrelTemp/SquirrelSetup.log", "no line feed");
  Write("Wexa/SquirrelSetup.log", "");
  Write("Wexa/app-1.0/cef.log", long_log);
  // Matches "app-*" without being a folder: it has to be listed, but no logs are sought in it.
  Write("Wexa/app-notes", "a file");
  const std::string report = Report();

  // The empty setup log gives its two marker lines with nothing between. As there is just one
  // version folder, the order of this part is fixed.
  const std::string logs =
      R"(====== BEGIN Dump DATA/Wexa/SquirrelSetup.log BEGIN ======
====== END DATA/Wexa/SquirrelSetup.log END ======
====== BEGIN Dump DATA/Wexa/app-1.0/cef.log BEGIN ======
)" + long_log +
      R"(====== END DATA/Wexa/app-1.0/cef.log END ======
====== BEGIN Dump DATA/Wexa/app-1.0/wexa.log BEGIN ======
Could not find DATA/Wexa/app-1.0/wexa.log.
Win32 Error: No such file or directory
)";
  EXPECT_TRUE(report.starts_with(
      "====== BEGIN Dump DATA/SquirrelTemp/SquirrelSetup.log BEGIN ======\n"
      "no line feed====== END DATA/SquirrelTemp/SquirrelSetup.log END ======\n"
      "====== BEGIN Dir DATA/Wexa BEGIN ======\n"))
      << report;
  // These come in the file system's order, so each is sought by itself.
  for (const char* entry :
       {"  .   <DIR>\n", "  ..   <DIR>\n", "  app-1.0   <DIR>\n",
        "  app-notes   6 bytes\n", "  SquirrelSetup.log   0 bytes\n"}) {
    EXPECT_NE(report.find(entry), std::string::npos) << entry;
  }
  EXPECT_TRUE(report.ends_with("====== END Dir DATA/Wexa END ======\n" + logs))
      << report;
}

// Report expects true by default: missing files don't make the report incomplete.
TEST_F(DiagnosticTest, NamesWhatIsMissing) {
  EXPECT_EQ(
      Report(),
      R"(====== BEGIN Dump DATA/SquirrelTemp/SquirrelSetup.log BEGIN ======
Could not find DATA/SquirrelTemp/SquirrelSetup.log.
Win32 Error: No such file or directory
====== BEGIN Dir DATA/Wexa BEGIN ======
File is not a directory: DATA/Wexa
====== BEGIN Dump DATA/Wexa/SquirrelSetup.log BEGIN ======
Could not find DATA/Wexa/SquirrelSetup.log.
Win32 Error: No such file or directory
File is not a directory: DATA/Wexa
)");

  // The empty folder can now be listed, thanks to "." and "..", and only the search for versions
  // finds nothing.
  fs::create_directory(folder_ / "Wexa");
  EXPECT_TRUE(
      Report().ends_with("Could not find first file: DATA/Wexa/app-*\n"));
}

TEST_F(DiagnosticTest, TakesTheLogOfThisProcessOnce) {
  Write("Wexa/app-1.0/wexa.log", "installed\n");
  Write("elsewhere/wexa.log", "own\n");
  const std::string installed = Report();
  // The detour through "." must not make the file look like another one, so nothing is added.
  EXPECT_EQ(Report(true, folder_ / "Wexa/./app-1.0/wexa.log"), installed);

  const std::string own =
      "====== BEGIN Dump DATA/elsewhere/wexa.log BEGIN ======\nown\n"
      "====== END DATA/elsewhere/wexa.log END ======\n";
  EXPECT_EQ(Report(true, folder_ / "elsewhere/wexa.log"), installed + own);
  // The first path now has 251 + 1 + 30 = 282 bytes, above the limit of 259. The installation's
  // part stops there, yet the log of this process still follows.
  setenv("XDG_DATA_HOME", ("/" + std::string(250, 'x')).c_str(), 1);
  EXPECT_TRUE(Report(false, folder_ / "elsewhere/wexa.log").ends_with(own));
}

TEST_F(DiagnosticTest, StopsAtPathsThatAreTooLong) {
  const std::string folder = "/" + std::string(250, 'x');
  setenv("XDG_DATA_HOME", folder.c_str(), 1);
  // No further line may follow, as the first path already ends the installation's part.
  EXPECT_EQ(Report(false), "Could not determine the Squirrel path.\n");
}

}  // namespace
