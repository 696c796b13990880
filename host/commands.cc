/*
 * Reads one command a line and turns it into calls on the client and the engine's bridge. The
 * public Run takes the name off the line; the private one reads the arguments and answers an error
 * text, or an empty string. Work handed to RunAside goes to a second thread, so a command can
 * return before its work is done, and a script uses "wait" to keep in step. Waits in vain gather
 * in missing_.
 */
#include "host/commands.h"

#include <modp_b64.h>

#include <istream>
#include <sstream>

namespace host {
namespace {

constexpr char kHelp[] =
    R"(Requests and other messages are in the text form of protobuf:
  call 7 SEND_MESSAGE message { thread_id: "romAA000001" text: "Hello" }

  call ID HANDLER REQUEST   have the engine do something
  load ID REQUEST           load data for the editor
  send OPERATION ID PAYLOAD any other message of the editor
  raw CODE BASE64           the same in bytes
  ws [notify] RESPONSE      a message of the server's websocket
  ws-down                   the websocket is closed
  start, stop               synchronise with the server, or no more
  inbox                     ask it for what is new
  wait EVENT SECONDS TEXT   wait for an event with the text; a number is the
                            ID of an answer
  brief, full               tell records by their titles, or whole
  quit)";

// What is left of the line.
std::string Rest(std::istream& arguments) {
  // Stays empty when only blanks are left, so a request or a wait's text may be omitted.
  std::string rest;
  std::getline(arguments >> std::ws, rest);
  return rest;
}

}  // namespace

void Commands::Run(std::istream& lines, bool echo) {
  std::string line;
  // The comma shows the prompt before each read, while getline alone decides whether the loop goes
  // on.
  while (events_->ShowPrompt(), std::getline(lines, line)) {
    std::istringstream arguments(line);
    std::string name;
    arguments >> name;
    if (name == "quit") return;
    if (echo && name != "wait") {
      // The mark must stand alone: "# text" is a remark and prints "text", but "#text" is taken
      // for a command.
      const bool is_remark = name.empty() || name == "#";
      events_->Print(is_remark ? Rest(arguments) : "> " + line);
    }
    if (name.empty() || name == "#") continue;
    const std::string error = Run(name, arguments);
    // Printed, not added as an event, so no "wait" can match it.
    if (!error.empty()) events_->Print("error " + error);
  }
}

std::string Commands::Run(const std::string& name, std::istream& arguments) {
  int id;
  double seconds;
  std::string word;
  // Arguments are read only once the name matches. If they do not parse, as in "load x", no later
  // branch matches either and the hint at the end is the answer.
  if (name == "call" && arguments >> id >> word) {
    return client_->Call(word, id, Rest(arguments));
  }
  if (name == "load" && arguments >> id) {
    return client_->Send("LOAD_DATA", id, Rest(arguments));
  }
  if (name == "send" && arguments >> word >> id) {
    return client_->Send(word, id, Rest(arguments));
  }
  if (name == "raw" && arguments >> id) {
    return client_->SendRaw(modp::b64_decode(Rest(arguments)), id);
  }
  if (name == "ws") return TakeFromWebsocket(Rest(arguments));

  // The work below captures this pointer and not `this`, since it may still run when the Commands
  // object is gone.
  Events* const events = events_;
  if (name == "wait" && arguments >> word >> seconds) {
    Wait(word, seconds, Rest(arguments));
  } else if (name == "ws-down") {
    client_->RunAside(
        [](ApplicationBridge* bridge) { bridge->WebsocketDisconnected(); });
  } else if (name == "start") {
    client_->StartUpdating();
  } else if (name == "inbox") {
    client_->RunAside([events](ApplicationBridge* bridge) {
      events->Add("inbox", bridge->UpdateInbox() ? "updated" : "failed");
    });
  } else if (name == "stop") {
    client_->StopUpdating();
  } else if (name == "brief" || name == "full") {
    client_->set_brief(name == "brief");
  } else if (name == "help") {
    events_->Print(kHelp);
  } else {
    return "\"help\" lists the commands and what they want";
  }
  return "";
}

void Commands::Wait(const std::string& event, double seconds,
                    const std::string& part) {
  // "wait 7 10" waits up to ten seconds for the event named "answer 7". Names are compared whole,
  // so "answer 70" does not end it.
  const bool is_answer =
      event.find_first_not_of("0123456789") == std::string::npos;
  const std::string name = is_answer ? "answer " + event : event;
  if (!events_->Wait(name, part, seconds)) {
    const std::string missing = name + (part.empty() ? "" : " ") + part;
    // The leading line break lets the list follow a heading directly. The host's exit code depends
    // on this text being empty.
    missing_ += "\n  " + missing;
    events_->Print("missing " + missing);
  }
}

std::string Commands::TakeFromWebsocket(std::string response) {
  const bool notify = response.starts_with("notify ");
  // Seven is the length of "notify " with its blank.
  if (notify) response = response.substr(7);
  std::string error;
  // Parsed before going aside, so that a mistake in the text is still the answer to this command.
  const auto message =
      messages_->FromText("proto.api.SyncerResponse", response, &error);
  if (!message) return error;
  // Partial, because FromText accepts messages that lack required fields.
  const std::string bytes = message->SerializePartialAsString();
  Events* const events = events_;
  // Captures copies, as the locals are gone by the time the second thread runs this.
  client_->RunAside([=](ApplicationBridge* bridge) {
    if (!bridge->UpdateFromWebsocket(bytes, notify)) {
      events->Add("websocket-in", "refused");
    }
  });
  return "";
}

}  // namespace host
