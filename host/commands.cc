#include "host/commands.h"

#include <modp_b64.h>

#include <istream>
#include <sstream>

namespace host {
namespace {

constexpr char kHelp[] = R"(Messages are written as in: thread_id: "romAA000001"
  call ID HANDLER REQUEST   call the engine, as in: call 7 SEND_MESSAGE ...
  load ID REQUEST           load data for the editor
  send OPERATION ID PAYLOAD any other message of the editor
  raw CODE BASE64           any bytes
  ws [notify] RESPONSE      a message of the server's websocket
  ws-down                   the websocket is gone
  start, inbox, stop        synchronise; fetch what is new; stop
  wait EVENT SECONDS TEXT   wait for an event with the text; a number is the
                            ID of an answer
  brief, full               tell records by their titles, or whole
  quit)";

// What is left of the line.
std::string Rest(std::istream& arguments) {
  std::string rest;
  std::getline(arguments >> std::ws, rest);
  return rest;
}

}  // namespace

void Commands::Run(std::istream& lines, bool echo) {
  std::string line;
  while (std::getline(lines, line)) {
    std::istringstream arguments(line);
    std::string name;
    arguments >> name;
    if (name == "quit") return;
    if (echo && name != "wait") {
      const bool is_remark = name.empty() || name == "#";
      events_->Print(is_remark ? Rest(arguments) : "> " + line);
    }
    if (name.empty() || name == "#") continue;
    error_ = "Not a command: " + line;
    if (!Run(name, arguments)) events_->Print("error " + error_);
  }
}

bool Commands::Run(const std::string& name, std::istream& arguments) {
  int id = 0;
  std::string word;
  if (name == "call" && arguments >> id >> word) {
    error_.clear();
    return client_->Call(word, id, Rest(arguments), &error_);
  }
  if (name == "load" && arguments >> id) {
    error_.clear();
    return client_->Send("LOAD_DATA", id, Rest(arguments), &error_);
  }
  if (name == "send" && arguments >> word >> id) {
    error_.clear();
    return client_->Send(word, id, Rest(arguments), &error_);
  }
  if (name == "raw" && arguments >> id) {
    client_->SendRaw(modp::b64_decode(Rest(arguments)), id);
    return true;
  }
  if (name == "ws") return TakeFromWebsocket(Rest(arguments));
  if (name == "wait") return Wait(arguments);

  Events* const events = events_;
  if (name == "ws-down") {
    client_->RunAside(
        [](ApplicationBridge* bridge) { bridge->WebsocketDisconnected(); });
  } else if (name == "start") {
    client_->RunAside(
        [](ApplicationBridge* bridge) { bridge->StartUpdating(true); });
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
    return false;
  }
  return true;
}

bool Commands::Wait(std::istream& arguments) {
  std::string event;
  double seconds;
  if (!(arguments >> event >> seconds)) return false;
  if (event.find_first_not_of("0123456789") == std::string::npos) {
    event = "answer " + event;
  }
  const std::string part = Rest(arguments);
  if (!events_->Wait(event, part, seconds)) {
    missing_ += "\n  " + event + " " + part;
    events_->Print("missing " + event + " " + part);
  }
  return true;
}

bool Commands::TakeFromWebsocket(std::string text) {
  const bool notify = text.starts_with("notify ");
  if (notify) text = text.substr(7);
  error_.clear();
  const auto response =
      messages_->FromText("proto.api.SyncerResponse", text, &error_);
  if (!response) return false;
  const std::string bytes = response->SerializePartialAsString();
  Events* const events = events_;
  client_->RunAside([=](ApplicationBridge* bridge) {
    if (!bridge->UpdateFromWebsocket(bytes, notify)) {
      events->Add("websocket-in", "refused");
    }
  });
  return true;
}

}  // namespace host
