// A host program without windows, to try the engine: commands stand for what an
// editor and a server would send, and each event of the engine is one line.
//
//   wexa-host --server URL --data FOLDER --user ID --token-file FILE
//     [--cdn URL] [--web URL] [--offline | --background] [--wipe] [--play FILE]
//
// The token is the first line of the file; for "-", of the input. The commands
// of --play come first; where the input is no terminal, they are all.
//
// Exits with 1 when something did not come that a command waited for, with 2
// when the options are wrong, and with 10 or more when the engine did not
// start: 10 and the InitStatus.

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <set>

#include "host/client.h"
#include "host/commands.h"
#include "host/events.h"
#include "host/messages.h"
#include "wexa/application_bridge.h"

namespace {

constexpr int kWrongOptions = 2;
constexpr int kNotStarted = 10;

// The options by their names, those without a value too. False when one is
// unknown or lacks its value.
bool ReadOptions(int argc, char** argv,
                 std::map<std::string, std::string>* options) {
  const std::set<std::string> flags = {"--offline", "--background", "--wipe"};
  const std::set<std::string> names = {"--server", "--data", "--user",
                                       "--cdn",    "--web",  "--token-file",
                                       "--play"};
  for (int i = 1; i < argc; ++i) {
    const std::string name = argv[i];
    if (flags.contains(name)) {
      (*options)[name];
    } else if (names.contains(name) && i + 1 < argc) {
      (*options)[name] = argv[++i];
    } else {
      return false;
    }
  }
  return true;
}

bool ReadToken(const std::string& path, std::string* token) {
  if (path == "-") return !!std::getline(std::cin, *token);
  std::ifstream file(path);
  return !!std::getline(file, *token);
}

// Makes the folder if it is missing, closed to other users, and tries whether
// it takes a new one.
std::error_code PrepareFolder(const std::string& folder) {
  std::error_code error;
  const mode_t mask = umask(S_IRWXG | S_IRWXO);
  std::filesystem::create_directories(folder, error);
  umask(mask);
  if (error) return error;
  std::string probe = folder + "/probe_XXXXXX";
  if (mkdtemp(probe.data()) == nullptr) return {errno, std::generic_category()};
  std::filesystem::remove(probe, error);
  return error;
}

// What a failed start says of the database.
const char* Trouble(ApplicationBridge::InitStatus status) {
  switch (status) {
    case ApplicationBridge::InitStatus::IO_ERROR:
      return "is in use by another program, or its disk fails or lacks room";
    case ApplicationBridge::InitStatus::CORRUPT:
      return "is damaged: --wipe deletes it";
    default:
      return "cannot be loaded: wexa.log beside it tells why";
  }
}

int Run(const host::Options& options,
        const std::map<std::string, std::string>& arguments,
        host::Messages* messages, std::istream* play) {
  host::Events events;
  host::Client client(messages, &events);
  client.set_brief(play != nullptr);
  const auto status = client.Open(options);
  if (status != ApplicationBridge::InitStatus::OK) {
    std::cerr << "The database in '" << options.data << "' " << Trouble(status)
              << "\n";
    return kNotStarted + static_cast<int>(status);
  }
  if (arguments.contains("--background")) {
    client.RunAside(
        [](ApplicationBridge* bridge) { bridge->StartBackgroundUpdating(); });
  } else if (!arguments.contains("--offline")) {
    client.StartUpdating();
  }

  host::Commands commands(&client, messages, &events);
  if (play != nullptr) {
    commands.Run(*play, /*echo=*/true);
    events.Print(commands.missing().empty()
                     ? "\nEverything has come."
                     : "\nWhat has not come:" + commands.missing());
  }
  const bool has_terminal = isatty(STDIN_FILENO);
  if (has_terminal) {
    events.Print("\"help\" lists the commands.");
    events.SetPrompt("wexa> ");
  }
  if (has_terminal || play == nullptr) commands.Run(std::cin, /*echo=*/false);
  events.SetPrompt("");
  return commands.missing().empty() ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  std::map<std::string, std::string> arguments;
  host::Options options;
  if (!ReadOptions(argc, argv, &arguments) || arguments["--server"].empty() ||
      arguments["--data"].empty() || arguments["--user"].empty()) {
    std::cerr << "usage: wexa-host --server URL --data FOLDER --user ID "
                 "--token-file FILE\n  [--cdn URL] [--web URL] [--offline | "
                 "--background] [--wipe] [--play FILE]\n";
    return kWrongOptions;
  }
  if (!ReadToken(arguments["--token-file"], &options.token)) {
    std::cerr << "No token in '" << arguments["--token-file"] << "'\n";
    return kWrongOptions;
  }
  options.server = arguments["--server"];
  options.data = arguments["--data"];
  options.user = arguments["--user"];
  // The engine names files after it.
  if (options.user.find_first_of("/\\") != std::string::npos) {
    std::cerr << "'" << options.user << "' is no user id: it holds a slash\n";
    return kWrongOptions;
  }
  options.cdn =
      arguments.contains("--cdn") ? arguments["--cdn"] : options.server;
  options.web =
      arguments.contains("--web") ? arguments["--web"] : options.server;

  host::Messages messages;
  const auto program = std::filesystem::read_symlink("/proc/self/exe");
  if (!messages.Load(program.parent_path() / "messages.desc")) {
    std::cerr << "No messages.desc beside the program\n";
    return kWrongOptions;
  }
  std::ifstream play;
  if (arguments.contains("--play")) {
    play.open(arguments["--play"]);
    if (!play) {
      std::cerr << "Cannot read '" << arguments["--play"] << "'\n";
      return kWrongOptions;
    }
  }

  if (const std::error_code error = PrepareFolder(options.data)) {
    std::cerr << "Cannot write in the folder '" << options.data
              << "': " << error.message() << "\n";
    return kWrongOptions;
  }
  ApplicationBridge::SetMainThread();
  ApplicationBridge::SetLogFolder(options.data);
  ApplicationBridge::InitializeLogging();
  if (arguments.contains("--wipe") &&
      !ApplicationBridge::WipeDatabase(options.user, options.data)) {
    std::cerr << "Could not delete the database in '" << options.data << "'\n";
    return kWrongOptions;
  }
  return Run(options, arguments, &messages, play.is_open() ? &play : nullptr);
}
