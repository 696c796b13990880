#ifndef HOST_COMMANDS_H_
#define HOST_COMMANDS_H_

#include <iosfwd>
#include <string>

#include "host/client.h"
#include "host/events.h"
#include "host/messages.h"

namespace host {

// Plays an editor and a server by commands, one a line.
class Commands {
 public:
  // Borrows all.
  Commands(Client* client, Messages* messages, Events* events)
      : client_(client), messages_(messages), events_(events) {}

  // Reads commands until the end of the text or "quit". With `echo` each is
  // written before it runs.
  void Run(std::istream& lines, bool echo);

  // The events for which a "wait" waited in vain, a line each.
  const std::string& missing() const { return missing_; }

 private:
  // These answer what is wrong with the command, if anything.
  std::string Run(const std::string& name, std::istream& arguments);
  std::string TakeFromWebsocket(std::string response);

  void Wait(const std::string& event, double seconds, const std::string& part);

  Client* const client_;
  Messages* const messages_;
  Events* const events_;
  std::string missing_;
};

}  // namespace host

#endif  // HOST_COMMANDS_H_
