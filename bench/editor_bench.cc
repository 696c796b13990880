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
    // last_answer_ is written before the release and read after the acquire, so the semaphore also
    // orders the two if the answer comes on another thread. It holds at most one count, so each
    // request must bring exactly one answer.
    host_.window->ToJsMessageDelegate = [this](const std::string& js, bool) {
      last_answer_ = js;
      answered_.release();
    };
  }

  // The delegate writes to members of this object, so the bridge is shut down before they are
  // destroyed.
  ~LoadingHost() { host_.bridge.Destroy(); }

  void Fill() {
    proto::api::SyncerResponse response;
    Payload* payload = response.mutable_payloads();
    Thread* thread = Add(kThreadId, payload->add_threads());
    thread->set_document_id(kDocumentId);
    thread->set_is_guest(true);  // else the editor waits for the checksums
    Add(kDocumentId, payload->add_documents())->set_thread_id(kThreadId);
    for (int i = 0; i < 5000; ++i) {
      Section* section = Add("sssAC" + Digits(i), payload->add_sections());
      section->set_document_id(kDocumentId);
      section->set_thread_id(kThreadId);
      section->set_position_path(Digits(i));
      section->mutable_content()->mutable_text()->set_text(Text(i));
    }
    for (int i = 0; i < 1000; ++i) {
      Message* message = Add("mmmAD" + Digits(i), payload->add_messages());
      message->set_thread_id(kThreadId);
      message->set_created_usec(i + 1);
      message->set_text(Text(i));
    }
    CHECK(host_.OnOtherThread([&] {
      return host_.bridge.UpdateFromWebsocket(ToBytes(response), false);
    }));
  }

  // Has 40 calls of another window wait for the server.
  void BlockCalls() {
    host_.server.Answer("load-object", {.delay_msec = -1});
    host_.StartUpdating();
    // Numbers from 10 to 49 have two digits, which keeps the ids equally long.
    for (int i = 10; i < 50; ++i) {
      proto::handlers::LoadObject_Request request;
      request.set_id("xxxAA0000" + std::to_string(i));
      request.set_stage(proto::handlers::LoadObject::COMPLETE);
      FromJs message;
      message.set_op(FromJs::CALL_HANDLER);
      message.mutable_call_handler()->set_handler(proto::handlers::LOAD_OBJECT);
      message.mutable_call_handler()->set_request_binary(ToBytes(request));
      message.set_request_id(i);
      // These calls go through the other window because the delegate of the first one would take
      // their answers for those that LoadAgain waits for.
      other_window_->handleMessageBinaryWithCode(ToBytes(message),
                                                 message.op());
    }
    // The measurement may begin only when all 40 requests have reached the server.
    CHECK(host_.server.WaitForRequests("load-object", 40));
  }

  FromJsResponse Load(LoadData::Request::BulkLoad::Type type) {
    FromJs message;
    message.set_op(FromJs::LOAD_DATA);
    message.set_request_id(1);
    auto* load = message.mutable_load_data()->add_bulk_loads();
    load->set_type(type);
    load->set_arg0(kThreadId);
    // LoadAgain sends these bytes again, so Load must come first. Building the request and
    // decoding the answer happen only here and stay out of the timed loops.
    request_ = ToBytes(message);
    LoadAgain();
    return host_.Decode<FromJsResponse>(modp::b64_decode(last_answer_));
  }

  void LoadAgain() {
    host_.window->handleMessageBinaryWithCode(request_, FromJs::LOAD_DATA);
    // Blocks until the delegate has stored the answer. Without an answer it would wait forever.
    answered_.acquire();
  }

  DesktopHost& host() { return host_; }

 private:
  template <typename Record>
  static Record* Add(const std::string& id, Record* record) {
    record->set_id(id);
    record->set_sequence(1);
    record->set_part_checksum(1);
    return record;
  }

  static std::string Text(int number) {
    return std::string(100 + number % 40, 'a');
  }

  static std::string Digits(int number) {
    // Pads to six digits: 42 becomes 1,000,042 and then "000042". Equal lengths keep the position
    // paths in the order of their numbers when compared as text. From 1,000,000 on the results
    // would repeat.
    return std::to_string(1'000'000 + number).substr(1);
  }

  std::binary_semaphore answered_{0};
  std::string last_answer_;
  std::string request_;
  // Declared after the semaphore and the strings, so that it is destroyed before them, and before
  // other_window_, whose initializer needs it.
  DesktopHost host_;
  std::unique_ptr<NativeBridge> other_window_ = host_.CreateWindow(2);
};

void EditorOpenThread(benchmark::State& state) {
  LoadingHost loading;
  loading.Fill();
  loading.Load(LoadData::Request::BulkLoad::THREAD);
  for (auto _ : state) loading.LoadAgain();
}
// The benchmark's own thread sleeps while it waits for an answer, so its CPU time would say
// little. Wall time decides instead, and CPU time is taken from the whole process.
BENCHMARK(EditorOpenThread)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

void EditorOpenThreadFloor(benchmark::State& state) {
  LoadingHost loading;
  loading.Fill();
  const FromJsResponse answer =
      loading.Load(LoadData::Request::BulkLoad::THREAD);
  // The ids come from a real answer, so the floor reads the same records that the editor received.
  std::vector<std::string> ids;
  ForEachPayloadObject(
      answer.load_data().objects(),
      [&](const std::string& id, const Type&, const AnyRecord&) {
        ids.push_back(id);
        return true;
      });
  // The sections, the thread and its document alone make 5,002 records. An answer that lacks the
  // content would make the floor far too low.
  CHECK(ids.size() > 5000);
  // The bridge is shut down before a second database opens the same folder. `loading` itself has
  // to stay, as it owns the host whose folder is read.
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
  // The 40 calls get no answer from the server, so this first load returns only if they do not
  // hold it up.
  loading.Load(LoadData::Request::BulkLoad::INBOX);
  for (auto _ : state) loading.LoadAgain();
}
BENCHMARK(EditorLoadBesideWaitingCalls)->UseRealTime();

}  // namespace
}  // namespace syncer
