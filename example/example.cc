// The smallest host program: signs Anna in at the sample server, opens a
// window, searches her workspace as its editor would, and prints what it finds.
//
//   example SERVER_URL EXISTING_FOLDER

#include <google/protobuf/stubs/strutil.h>

#include <future>
#include <iostream>
#include <string>

#include "bridge.pb.h"
#include "handlers.pb.h"
#include "wexa/application_bridge.h"
#include "wexa/device_version.h"
#include "wexa/native_bridge.h"

namespace {

using proto::handlers::SearchAutocomplete;

std::string FromBase64(const std::string& text) {
  std::string bytes;
  google::protobuf::Base64Unescape(text, &bytes);
  return bytes;
}

// Makes one call as an editor does, and waits for the answer. False if the call
// failed.
bool Search(NativeBridge* window, std::future<std::string> answer,
            const std::string& query, SearchAutocomplete::Response* response) {
  SearchAutocomplete::Request request;
  request.set_query(query);
  request.set_types(proto::autocomplete::DOCUMENT);
  request.set_num_results(10);

  proto::bridge::FromJs call;
  call.set_op(proto::bridge::FromJs::CALL_HANDLER);
  call.set_request_id(1);
  call.mutable_call_handler()->set_handler(
      proto::handlers::SEARCH_AUTOCOMPLETE);
  call.mutable_call_handler()->set_request_binary(request.SerializeAsString());
  window->handleMessageBinaryWithCode(call.SerializeAsString(), call.op());

  // platform.native.bridge.invokeResponseCallbackBinary(1,"Base64")
  const std::string script = answer.get();
  const size_t begin = script.find('"') + 1;
  proto::bridge::FromJsResponse envelope;
  return envelope.ParseFromString(
             FromBase64(script.substr(begin, script.rfind('"') - begin))) &&
         envelope.call_handler().success() &&
         response->ParseFromString(envelope.call_handler().response_binary());
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) {
    std::cerr << "usage: example SERVER_URL EXISTING_FOLDER\n";
    return 2;
  }
  const std::string server = argv[1];
  const std::string folder = argv[2];

  ApplicationBridge::SetMainThread();
  ApplicationBridge::SetLogFolder(folder);
  ApplicationBridge::InitializeLogging();
  DeviceVersion::Init("1.0.0", 1, "Debian 12", "");

  // All six must be set. A real host passes on what they tell.
  ApplicationBridge bridge;
  const auto ignore = [](const auto&...) {};
  bridge.ToJsMessageDelegate = ignore;
  bridge.SignOutDelegate = ignore;
  bridge.NotificationDelegate = ignore;
  bridge.UpdateLinkedAccountDelegate = ignore;
  bridge.UpdateUnsavedChangesDelegate = ignore;
  bridge.WarnDatabaseWriteErrorDelegate = ignore;
  if (bridge.Initialize(folder, /*user_id=*/"annAE000001",
                        /*session_token=*/"sample", "example/1.0.0",
                        "Debian 12", 1, /*host_data=*/std::nullopt, server,
                        server, server, /*elements_base_host=*/"") !=
          ApplicationBridge::InitStatus::OK ||
      !bridge.InitializeIndexes()) {
    std::cerr << "The engine did not start in " << folder << "\n";
    return 1;
  }

  // A real window runs the script; here it is the answer to the only call.
  std::promise<std::string> answer;
  std::unique_ptr<NativeBridge> window = bridge.CreateNativeBridge(1);
  window->ToJsMessageDelegate = [&answer](const std::string& base64, bool) {
    answer.set_value(FromBase64(base64));
  };

  // What waits for the server stays off the main thread.
  std::async(std::launch::async, [&] { bridge.StartUpdating(true); }).get();

  SearchAutocomplete::Response response;
  const bool answered =
      Search(window.get(), answer.get_future(), "rome", &response);

  std::async(std::launch::async, [&] {
    bridge.StopUpdating(/*continue_saving_payloads=*/false,
                        /*continue_background_loops=*/false);
  }).get();
  window->ShutDown();
  window.reset();
  bridge.Destroy();

  if (!answered || response.results().results().empty()) {
    std::cerr << "Nothing found. Is the sample server at " << server << "?\n";
    return 1;
  }
  for (const auto& group : response.results().results()) {
    for (const auto& entry : group.entries()) {
      for (const auto& match : entry.matches()) {
        std::cout << "Found " << entry.id() << ": " << match.text() << "\n";
      }
    }
  }
}
