// What the editor waits for: a thread with a document of 5,000 sections and
// 1,000 messages, from the bytes of its request to the call that answers it;
// and any data while 40 calls wait for a silent server.
//
// The floor of the first reads the same records and parses them.

#include <benchmark/benchmark.h>

#include <semaphore>
#include <string>

#include "handlers.pb.h"
#include "syncer/core/database/database.h"
#include "syncer/core/types/type.h"
#include "testing/desktop_host.h"

namespace syncer {
namespace {

using proto::bridge::FromJs;
using proto::bridge::FromJsResponse;

constexpr char kThreadId[] = "tttAA000001";
constexpr char kDocumentId[] = "dddAB000001";

// A host whose editor loads data again and again.
class LoadingHost {
 public:
  LoadingHost() {
    host_.window->ToJsMessageDelegate = [this](const std::string& js, bool) {
      last_answer_ = js;
      answered_.release();
    };
  }

  void Fill() {
    proto::api::SyncerResponse response;
    Payload* payload = response.mutable_payloads();
    Thread* thread = payload->add_threads();
    thread->set_id(kThreadId);
    thread->set_document_id(kDocumentId);
    thread->set_sequence(1);
    Document* document = payload->add_documents();
    document->set_id(kDocumentId);
    document->set_thread_id(kThreadId);
    document->set_sequence(1);
    for (int i = 0; i < 5000; ++i) {
      Section* section = payload->add_sections();
      section->set_id("sssAC" + Digits(i));
      section->set_document_id(kDocumentId);
      section->set_thread_id(kThreadId);
      section->set_sequence(i + 1);
      section->set_position(Digits(i));
      section->mutable_content()->mutable_text()->set_text(
          std::string(120, 'a'));
    }
    for (int i = 0; i < 1000; ++i) {
      Message* message = payload->add_messages();
      message->set_id("mmmAD" + Digits(i));
      message->set_thread_id(kThreadId);
      message->set_sequence(i + 1);
      message->set_created_usec(i + 1);
      message->set_text(std::string(120, 'a'));
    }
    CHECK(host_.OnOtherThread([&] {
      return host_.bridge.UpdateFromWebsocket(ToBytes(response), false);
    }));
  }

  // Has 40 calls wait for the server.
  void BlockCalls() {
    host_.server.Answer("load-object", {.delay_msec = -1});
    host_.StartUpdating();
    for (int i = 10; i < 50; ++i) {
      proto::handlers::LoadObject_Request request;
      request.set_id("xxxAA0000" + std::to_string(i));
      request.set_stage(proto::handlers::LoadObject::COMPLETE);
      FromJs message;
      message.set_op(FromJs::CALL_HANDLER);
      message.mutable_call_handler()->set_handler(proto::handlers::LOAD_OBJECT);
      message.mutable_call_handler()->set_request_binary(ToBytes(request));
      host_.Send(message);
    }
    CHECK(host_.server.WaitForRequests("load-object", 40));
  }

  FromJsResponse Load(LoadData::Request::BulkLoad::Type type) {
    FromJs message;
    message.set_op(FromJs::LOAD_DATA);
    message.set_request_id(1);
    auto* load = message.mutable_load_data()->add_bulk_loads();
    load->set_type(type);
    load->set_arg0(kThreadId);
    request_ = ToBytes(message);
    LoadAgain();
    return host_.Decode<FromJsResponse>(modp::b64_decode(last_answer_));
  }

  void LoadAgain() {
    host_.window->handleMessageBinaryWithCode(request_, FromJs::LOAD_DATA);
    answered_.acquire();
  }

  DesktopHost& host() { return host_; }

 private:
  static std::string Digits(int number) {
    return std::to_string(1'000'000 + number).substr(1);
  }

  std::binary_semaphore answered_{0};
  std::string last_answer_;
  std::string request_;
  DesktopHost host_;
};

void EditorOpenThread(benchmark::State& state) {
  LoadingHost loading;
  loading.Fill();
  loading.Load(LoadData::Request::BulkLoad::THREAD);
  for (auto _ : state) loading.LoadAgain();
}
BENCHMARK(EditorOpenThread)->Unit(benchmark::kMillisecond)->UseRealTime();

void EditorOpenThreadFloor(benchmark::State& state) {
  LoadingHost loading;
  loading.Fill();
  const FromJsResponse answer =
      loading.Load(LoadData::Request::BulkLoad::THREAD);
  std::vector<std::string> ids;
  ForEachPayloadObject(answer.load_data().objects(),
                       [&](const std::string& id, const Type&,
                           const google::protobuf::Message&) {
                         ids.push_back(id);
                         return true;
                       });
  CHECK(ids.size() > 5000);
  loading.host().bridge.Destroy();
  Database database;
  CHECK(database.Open(DesktopHost::kUserId, loading.host().folder(),
                      "https://api.wexa.example", false, false, false, nullptr,
                      nullptr));
  for (auto _ : state) {
    for (const std::string& id : ids) {
      const auto record = Type::Get(id).New();
      CHECK(database.storage()->Read(id, record.get(), false));
    }
  }
}
BENCHMARK(EditorOpenThreadFloor)->Unit(benchmark::kMillisecond)->UseRealTime();

void EditorLoadBesideWaitingCalls(benchmark::State& state) {
  LoadingHost loading;
  loading.BlockCalls();
  loading.Load(LoadData::Request::BulkLoad::INBOX);
  for (auto _ : state) loading.LoadAgain();
}
BENCHMARK(EditorLoadBesideWaitingCalls)->UseRealTime();

}  // namespace
}  // namespace syncer
