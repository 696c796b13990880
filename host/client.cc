/*
 * Runs the engine with one window and no editor: requests written as text go to the window as
 * bytes, and what the engine calls back becomes events. Open must succeed before anything is sent,
 * since it makes the window. Call and Send both end in SendRaw, which notes the request id in
 * under_way_; the answer comes back through TellCall to TellAnswer, which looks the id up to learn
 * which message type to decode. mutex_ guards that map. Starting and stopping updates take turns
 * on a second thread, so that the starter need not wait for the server.
 */
#include "host/client.h"

#include <modp_b64.h>

#include <cctype>
#include <chrono>
#include <future>
#include <optional>
#include <sstream>
#include <thread>
#include <utility>
#include <vector>

#include "bridge.pb.h"
#include "wexa/device_version.h"

namespace host {
namespace {

using proto::bridge::FromJs;
using proto::bridge::FromJsResponse;

constexpr char kVersion[] = "1.0.0";
constexpr int kBuild = 1;
constexpr char kSystemVersion[] = "Debian 12";
constexpr char kUserAgent[] = "wexa-host/1.0.0";

// "UPDATE_FROM_EDITOR" as it reads in events and in names of fields.
std::string ToLower(std::string name, char separator) {
  for (char& c : name) c = c == '_' ? separator : std::tolower(c);
  return name;
}

// The messages of SEND_MESSAGE are SendMessage.Request and .Response.
std::string MessageName(const std::string& handler, const char* message) {
  // The one that is not named after its value.
  if (handler == "MARK_ROOT_IDS_CHECKSUMMED") {
    // The new name no longer equals the one compared above, so this recurses just once.
    return MessageName("MARK_ROOT_IDS_SAFE_TO_OPEN", message);
  }
  std::string name = "proto.handlers.";
  // True at the start of a word, where the capital stays. In SEND_MESSAGE the S is kept, "END"
  // becomes "end", the underscore is dropped and sets this again, so M is kept:
  // "proto.handlers.SendMessage.Request".
  bool begins = true;
  for (const char c : handler) {
    if (c != '_') name += begins ? c : std::tolower(c);
    begins = c == '_';
  }
  return name + "." + message;
}

// `name` must be a singular enum field of the message, as the descriptor found is used unchecked.
// An unset field gives its default value.
const google::protobuf::EnumValueDescriptor* GetEnum(const Message& message,
                                                     const char* name) {
  return message.GetReflection()->GetEnum(
      message, message.GetDescriptor()->FindFieldByName(name));
}

// How a delegate's arguments read in its event.
std::string Show(const std::string& text) { return '"' + text + '"'; }
// Takes a bool too, which reads as 1 or 0.
std::string Show(int64_t number) { return std::to_string(number); }
// An absent text reads null without quotes, which tells it from the text "null".
std::string Show(const std::optional<std::string>& text) {
  return text ? Show(*text) : "null";
}
std::string Show(const std::vector<std::string>& texts) {
  std::string list;
  for (const std::string& text : texts) {
    // Even an empty text adds its two quotes, so the list is empty only before the first item. Two
    // texts read ["a", "b"], none reads [].
    list += (list.empty() ? "" : ", ") + Show(text);
  }
  return "[" + list + "]";
}

// A delegate that tells its arguments in an event. `names` has the names of the
// arguments, separated by blanks.
auto Tell(Events* events, const char* event, const char* names = "") {
  // Takes whatever arguments a delegate has, as long as Show has an overload for each. The fold
  // runs from left to right, so names and arguments pair up by position; with too few names the
  // last would be repeated. Only the pointers are copied: names must be literals or live as long
  // as the delegate.
  return [=](const auto&... arguments) {
    std::istringstream words(names);
    std::string word;
    std::string text;
    ((words >> word,
      text += (text.empty() ? "" : " ") + word + "=" + Show(arguments)),
     ...);
    events->Add(event, text);
  };
}

}  // namespace

// Both pointers are kept, so what they point to must outlive the client. The pool has a single
// thread, which makes work given to RunAside run in the order it was given.
Client::Client(Messages* messages, Events* events)
    : messages_(messages),
      events_(events),
      second_thread_(std::make_unique<platform::ThreadPool>(1)) {}

Client::~Client() {
  // Without a window Open failed or was not called, and there is no updating to stop.
  if (window_) StopUpdating();
  // Goes before the bridge is destroyed, because the work on this thread uses it.
  second_thread_.reset();
  // With the window still open: its ShutDown would wait for a call that has
  // turned to a silent server since the stop, while this cuts it short.
  bridge_.Destroy();
}

ApplicationBridge::InitStatus Client::Open(const Options& options) {
  DeviceVersion::Init(kVersion, kBuild, kSystemVersion, "");
  server_ = options.server;
  // Before Initialize, so that delegates are in place for whatever the start raises.
  SetDelegates();
  const auto status = bridge_.Initialize(
      options.data, options.user, options.token, kUserAgent, kSystemVersion,
      kBuild, std::nullopt, options.server, options.web, options.cdn, "");
  // This return and the next leave window_ null, which the destructor relies on.
  if (status != ApplicationBridge::InitStatus::OK) return status;
  if (!bridge_.InitializeIndexes()) {
    return ApplicationBridge::InitStatus::LOAD_ERROR;
  }
  window_ = bridge_.CreateNativeBridge(1);
  SetWindowDelegates();

  // A string literal of JavaScript.
  const std::string literal = window_->InitOptions(
      std::nullopt, std::nullopt, false, false, false, std::nullopt);
  // Cuts off the quotes around the literal: of the six characters "QUJD" with its quotes, the four
  // from index 1 are decoded. Base64 has no characters that need escaping, so nothing else has to
  // be undone.
  const auto start_up = messages_->FromBytes(
      "syncer.InitOptions",
      modp::b64_decode(literal.data() + 1, literal.size() - 2));
  events_->Add("start-up-options",
               brief_ ? "for " + options.user : ToText(*start_up));
  // Comes after SetWindowDelegates, so that what it raises finds its delegates.
  window_->jsInitialized();
  return status;
}

void Client::SetDelegates() {
  // Fits delegates that hand over a script call in Base64; their second argument is left out of
  // the event.
  const auto tell_call = [this](const std::string& base64, const std::string&) {
    TellCall(base64);
  };
  bridge_.ToJsMessageDelegate = tell_call;
  bridge_.UpdateLinkedAccountDelegate = tell_call;
  bridge_.UpdateUnsavedChangesDelegate = tell_call;
  bridge_.SignOutDelegate = Tell(events_, "sign-out", "delete");
  bridge_.WarnDatabaseWriteErrorDelegate =
      Tell(events_, "database-write-error");
  // The six texts come in Base64 and are decoded first, so that the event shows them readable. The
  // timeout is passed on as a number.
  bridge_.NotificationDelegate =
      [tell = Tell(events_, "notification",
                   "object message title text image recipient timeout")](
          const auto& object, const auto& message, const auto& title,
          const auto& text, const auto& image, const auto& recipient,
          int32_t timeout) {
        tell(modp::b64_decode(object), modp::b64_decode(message),
             modp::b64_decode(title), modp::b64_decode(text),
             modp::b64_decode(image), modp::b64_decode(recipient), timeout);
      };
}

void Client::SetWindowDelegates() {
  NativeBridge* const window = window_.get();
  window->ToJsMessageDelegate = [this](const std::string& base64, bool) {
    TellCall(base64);
  };
  window->UpdateWithHandlerChangesDelegate = [this](const std::string& base64) {
    TellCall(base64);
  };
  window->UpdateLinkedAccountDelegate = [this](const std::string& base64,
                                               const std::string&) {
    TellCall(base64);
  };
  // Unlike the calls above, the payload is the bytes of a Session itself, with no script or Base64
  // around it.
  window->WebSocketMessageDelegate = [this](const std::string& payload) {
    const auto session = messages_->FromBytes("syncer.Session", payload);
    events_->Add("websocket-out", Describe(*session));
  };
  // The only delegate here that returns something: the text as it came. It adds no event.
  window->TranslateDelegate = [](const std::string& text) { return text; };

  // What it returns holds copies of the pointers, not this helper, so it may outlive this method.
  const auto tell = [this](const char* event, const char* names = "") {
    return Tell(events_, event, names);
  };
  window->InitializeDelegate = tell("editor-started");
  window->SetForegroundObjectDelegate =
      tell("foreground-object", "id title back forward");
  window->SetOpenMoleObjectIdsDelegate = tell("open-moles", "objects");
  window->SetEditorDocumentDelegate = tell("editor-document", "id");
  window->LocalHistoryStateChangeDelegate = tell("history", "undo redo");
  window->WarnDatabaseWriteErrorDelegate = tell("database-write-error");
  window->OpenLinkDelegate = tell("open-link", "url");
  window->OpenWindowDelegate = tell("open-window", "object secret_path");
  window->PasteDelegate = tell("paste");
  window->SignOutDelegate = tell("sign-out", "delete");
  window->SwitchAccountDelegate =
      tell("switch-account", "user email company multi_account");
  window->DownloadFileDelegate =
      tell("download-file", "thread secret_path hash name");
  // The two literals are joined into one. The blank that ends the first keeps "options" and
  // "options_binary" apart; without it the names after them would move to the wrong arguments.
  window->ExportToFileDelegate =
      tell("export-to-file",
           "request title type document secret_path table html options "
           "options_binary blobs");
  window->PrintDocumentDelegate =
      tell("print-document",
           "request title document secret_path html options options_binary "
           "blobs");
  window->ImportFileDelegate = tell("import-file", "request folder");
}

// Returns at once; the work runs later on the second thread, so whatever it captures must still be
// alive then.
void Client::RunAside(std::function<void(ApplicationBridge*)> work) {
  second_thread_->Run([this, work = std::move(work)] { work(&bridge_); });
}

void Client::StartUpdating() {
  RunAside([this](ApplicationBridge* bridge) {
    // In two steps, since StartUpdating(true) keeps a failure to itself.
    bridge->StartUpdating(false);
    // A failure while a stop is cutting the work short is expected, and is not told.
    if (!bridge->UpdateInbox() && !cutting_short_) {
      events_->Add("not-synchronised",
                   "with " + server_ + ": wexa.log beside the data tells why");
    }
  });
}

// The stop takes its turn behind the work aside, or a start would outlive it.
// Until then, further stops cut short whatever of that work has begun.
void Client::StopUpdating() {
  const auto stop = [this] { bridge_.StopUpdating(false, false); };
  // A packaged_task cannot be copied; behind a shared pointer, the lambda that holds it can.
  const auto last = std::make_shared<std::packaged_task<void()>>(stop);
  const std::future<void> stopped = last->get_future();
  // Must not be reached from work on the second thread: it would wait for a task queued behind
  // itself.
  second_thread_->Run([last] { (*last)(); });
  // If earlier work takes 250 ms, the queued stop is still waiting after 100 ms, so an extra stop
  // runs now, and again after each further 100 ms without an end.
  while (stopped.wait_for(std::chrono::milliseconds(100)) ==
         std::future_status::timeout) {
    // Set before the extra stop, so that the UpdateInbox it interrupts already finds it.
    cutting_short_ = true;
    // On a thread of its own, as the second one is busy. The join keeps these stops one at a time.
    std::thread(stop).join();
  }
  // The queued stop has run, and so has the work before it: failures of the next start are told
  // again.
  cutting_short_ = false;
}

// Returns why the request was not sent, or an empty text once it was. The answer comes separately,
// as an event.
std::string Client::Call(const std::string& handler_name, int request_id,
                         const std::string& request) {
  proto::handlers::Handler handler;
  if (!Handler_Parse(handler_name, &handler)) {
    return "There is no handler " + handler_name;
  }
  std::string error;
  const auto parsed = messages_->FromText(MessageName(handler_name, "Request"),
                                          request, &error);
  if (!parsed) return error;
  FromJs message;
  message.set_op(FromJs::CALL_HANDLER);
  message.set_request_id(request_id);
  message.mutable_call_handler()->set_handler(handler);
  // The request travels as bytes within the envelope. The partial form does not check required
  // fields, so an incomplete request is sent as it is.
  message.mutable_call_handler()->set_request_binary(
      parsed->SerializePartialAsString());
  return SendRaw(message.SerializeAsString(), message.op());
}

std::string Client::Send(const std::string& operation, int request_id,
                         const std::string& payload) {
  std::string text =
      "op: " + operation + " request_id: " + std::to_string(request_id);
  if (!payload.empty()) {
    // Relies on the payload's field having the operation's name in lower case. For LOAD_DATA with
    // id 7 the text is: op: LOAD_DATA request_id: 7 load_data {...}. Without a payload the field
    // stays unset.
    text += " " + ToLower(operation, '_') + " {" + payload + "}";
  }
  std::string error;
  const auto message = messages_->FromText("proto.bridge.FromJs", text, &error);
  if (!message) return error;
  return SendRaw(message->SerializePartialAsString(),
                 GetEnum(*message, "op")->number());
}

std::string Client::SendRaw(const std::string& bytes, int code) {
  FromJs message;
  // Bytes that do not parse or lack required fields are still sent, but no id is noted for them.
  if (message.ParsePartialFromString(bytes) && message.IsInitialized()) {
    // Only its id tells which request an answer is for.
    const int id = message.request_id();
    std::lock_guard lock(mutex_);
    // Holds for other operations too, even though only the two below are noted.
    if (under_way_.contains(id)) {
      return "Request " + std::to_string(id) + " is under way: take another id";
    }
    if (code == FromJs::CALL_HANDLER) {
      under_way_[id] = Handler_Name(message.call_handler().handler());
    } else if (code == FromJs::LOAD_DATA) {
      // The empty name tells TellAnswer that the envelope itself is the answer, with no handler's
      // response inside.
      under_way_[id] = "";
    }
  }
  // The id is noted before this, as the answer may come before the call returns, and the lock is
  // released, as TellAnswer takes it too.
  window_->handleMessageBinaryWithCode(bytes, code);
  return "";
}

// platform.native.bridge.handleToJsMessageBinary("Base64 of a ToJs")
// platform.native.bridge.invokeResponseCallbackBinary(7,"... FromJsResponse")
void Client::TellCall(const std::string& base64) {
  // Base64 is undone twice: first for the script, then for the argument between its quotes.
  const std::string call = modp::b64_decode(base64);
  const size_t begin = call.find('"') + 1;
  const std::string bytes =
      modp::b64_decode(call.data() + begin, call.rfind('"') - begin);
  // Searches backwards from the argument, so only a comma before it counts. That comma means there
  // is a request id, hence an answer; stoi reads the digits after the bracket and stops at the
  // comma.
  const size_t comma = call.rfind(',', begin);
  if (comma != std::string::npos) {
    return TellAnswer(std::stoi(call.substr(call.find('(') + 1)), bytes);
  }
  const auto message = messages_->FromBytes("proto.bridge.ToJs", bytes);
  const auto* operation = GetEnum(*message, "op");
  const Message* payload = GetPayload(*message, operation->number());
  events_->Add(ToLower(operation->name(), '-'),
               payload == nullptr ? "" : Describe(*payload));
}

void Client::TellAnswer(int request_id, const std::string& bytes) {
  std::string handler;
  {
    std::lock_guard lock(mutex_);
    // Takes the entry out, which frees the id for another request. An id that was not noted leaves
    // the name empty, and is then treated like LOAD_DATA.
    if (const auto request = under_way_.extract(request_id)) {
      handler = request.mapped();
    }
  }
  std::string text;
  FromJsResponse response;
  if (handler.empty()) {
    text =
        Describe(*messages_->FromBytes("proto.bridge.FromJsResponse", bytes));
  } else if (response.ParsePartialFromString(bytes) &&
             response.has_call_handler()) {
    // The response of a handler is a message of its own, in bytes.
    const std::string answer = Describe(
        *messages_->FromBytes(MessageName(handler, "Response"),
                              response.call_handler().response_binary()));
    // A response with nothing to describe still gets a word, so that it differs from a failure.
    text = handler + " " + (answer.empty() ? "done" : answer);
  } else {
    // The envelope did not parse or has no call_handler part.
    text = handler + " failed";
  }
  events_->Add("answer " + std::to_string(request_id), text);
}

std::string Client::Describe(const Message& message) const {
  return brief_ ? Summarize(message) : ToText(message);
}

}  // namespace host
