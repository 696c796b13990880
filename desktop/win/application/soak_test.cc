// The whole engine against a server in trouble, over real HTTP.

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "api.pb.h"
#include "desktop/win/application/windowsapi.h"
#include "syncer/app/application.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/mutex.h"
#include "syncer/core/storage/edit.h"
#include "testing/record.h"
#include "testing/recording_delegate.h"
#include "testing/sample_server.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

constexpr char kThread[] = "tttAA000001";

// Takes what is saved and hands out the messages of others, some of them as
// further payloads. Until it recovers, it refuses, delays and cuts off.
class TroubledServer {
 public:
  using Request = SampleServer::Request;
  using Reply = SampleServer::Reply;

  TroubledServer() {
    http_.Handle("save-payloads",
                 [this](const Request& request) { return Save(request); });
    for (const char* endpoint : {"partial", "zero-partial"}) {
      http_.Handle(endpoint, [this](const Request& request) {
        return SendMessages(request);
      });
    }
  }

  std::string url() const { return http_.url(); }
  void Recover() { recovered_ = true; }

  // Somebody else writes a message.
  void AddMessage() {
    Lock lock(&mutex_);
    ++message_count_;
  }

  std::set<std::string> message_ids() {
    Lock lock(&mutex_);
    std::set<std::string> ids;
    for (int i = 1; i <= message_count_; ++i) ids.insert(MessageId(i));
    return ids;
  }

  // The texts of all messages that were saved, in their order.
  std::multiset<std::string> texts() {
    Lock lock(&mutex_);
    std::multiset<std::string> texts;
    for (const auto& [id, saved] : saved_) texts.insert(saved.second);
    return texts;
  }

 private:
  enum Fate { FINE, SLOW, CUT_SHORT, REFUSED, ERROR_ONLY };

  static std::string MessageId(int number) {
    return "othAD" + std::to_string(100000 + number);
  }

  Fate NextFate() {
    if (recovered_) return FINE;
    Lock lock(&mutex_);
    return static_cast<Fate>(random_() % 5);
  }

  static Reply Suffer(Fate fate, Reply reply) {
    if (fate == SLOW) reply.delay_msec = 20;
    if (fate == CUT_SHORT) reply.cut_short = true;
    return reply;
  }

  // Answers that are lost on their way belong to requests that were taken.
  Reply Save(const Request& request) {
    const Fate fate = NextFate();
    if (fate == REFUSED) return {.status = 503};
    if (fate == ERROR_ONLY) {
      return {.body = ToBytes(Record<proto::api::SyncerResponse>("error {}"))};
    }
    const Reply reply = http_.DefaultReply(request);
    proto::api::SavePayloadsRequest sent;
    proto::api::SyncerResponse response;
    EXPECT_TRUE(sent.ParseFromString(request.body));
    EXPECT_TRUE(response.ParseFromString(reply.body));
    Lock lock(&mutex_);
    for (const Message& message : response.payloads().messages()) {
      // A request that the client gave up may come after the next one.
      auto& saved = saved_[message.id()];
      saved = std::max(saved, {sent.client_sequence(), message.text()});
    }
    return Suffer(fate, reply);
  }

  Reply SendMessages(const Request& request) {
    const Fate fate = NextFate();
    if (fate == REFUSED) return {.status = 503};
    proto::api::PartialRequest partial;
    EXPECT_TRUE(partial.ParseFromString(request.body));
    proto::api::SyncerResponse response;
    Lock lock(&mutex_);
    for (int i = partial.min_updated_usec() + 1; i <= message_count_; ++i) {
      Payload further;
      Payload* const payload =
          i % 3 == 0 ? &further : response.mutable_payloads();
      Message* const message = payload->add_messages();
      message->set_id(MessageId(i));
      message->set_thread_id(kThread);
      message->set_root_id(kThread);
      message->set_sequence(i);
      if (payload != &further) continue;
      const std::string path = "/bulk/" + std::to_string(i);
      response.add_resources()->set_url(http_.url() + path);
      http_.Handle(path, [this, path, bytes = ToBytes(further)](auto&) {
        // Only once: the client gives up what fails twice in a row, and a
        // request that a stop cancelled may come after the next one.
        Lock lock(&mutex_);
        const bool first = cut_paths_.insert(path).second;
        return Reply{.body = bytes, .cut_short = first && !recovered_};
      });
    }
    response.mutable_payloads()->set_min_updated_usec(message_count_);
    return Suffer(fate, {.body = ToBytes(response)});
  }

  std::atomic<bool> recovered_ = false;
  Mutex mutex_;  // guards what follows
  std::mt19937 random_;
  int message_count_ = 0;
  std::set<std::string> cut_paths_;  // whose payload was cut short
  // The number of the request that brought it, and the text, by id.
  std::map<std::string, std::pair<int64_t, std::string>> saved_;
  SampleServer http_;
};

// Only mixes the threads' steps: no check depends on how far the others get.
void LetOthersRun() {
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

TEST(Soak, NothingIsLostOrDoubled) {
  SettableClock clock(1'700'000'000'000'000);
  TroubledServer server;
  TemporaryFolder folder;
  TestDatabase database;
  database.Apply("payloads { threads { id: 'tttAA000001' sequence: 1 } }",
                 Source::LISTEN);
  RecordingDelegate host;
  WindowsAPI api(&host, server.url(), "token", server.url(), "agent",
                 TestDatabase::kUserId);
  Application application(&api, database.get(), &host, folder.path(), false);

  std::atomic<bool> done = false;
  std::thread time([&] {
    while (!done) {
      clock.Advance(1);
      LetOthersRun();
    }
  });

  // Each writes messages and corrects them, also while they are being sent.
  Mutex mutex;
  std::multiset<std::string> texts;
  std::vector<std::thread> editors;
  for (int editor = 0; editor < 3; ++editor) {
    editors.emplace_back([&, editor] {
      for (int i = 0; i < 40; ++i) {
        const std::string id = ID::NewTempId(proto::id::MESSAGE);
        std::string text;
        for (int version = 0; version < 3; ++version) {
          text = std::to_string(editor) + "/" + std::to_string(i) + "/" +
                 std::to_string(version);
          Changes changes(Changes::EDITOR);
          Edit edit(database->storage(), &changes);
          Message* const message =
              version == 0 ? edit.Create<Message>(id) : edit.Read<Message>(id);
          ASSERT_NE(message, nullptr) << text;
          message->set_thread_id(kThread);
          message->set_root_id(kThread);
          message->set_text(text);
          edit.Changed(message, {Message::kTextFieldNumber});
          ASSERT_TRUE(edit.Commit());
          LetOthersRun();
        }
        Lock lock(&mutex);
        texts.insert(text);
      }
    });
  }
  for (int round = 0; round < 24; ++round) {
    server.AddMessage();
    switch (round % 3) {
      case 0:
        application.StartUpdating(true);
        break;
      case 1:
        application.StopUpdating(round % 2 == 0, round % 4 < 2);
        break;
      case 2:
        application.StartBackgroundUpdating();
        break;
    }
    LetOthersRun();
  }
  for (std::thread& editor : editors) editor.join();

  server.Recover();
  application.StartUpdating(true);
  std::set<std::string> missing = server.message_ids();
  for (int i = 0; i < 2000 && (database->IsDirty() || !missing.empty()); ++i) {
    application.UpdateInbox(false);
    std::erase_if(missing, [&](const std::string& id) {
      return database->HasObject(id, false);
    });
  }
  application.StopUpdating(false, false);
  done = true;
  time.join();

  EXPECT_FALSE(database->IsDirty());
  EXPECT_EQ(missing, std::set<std::string>());
  EXPECT_EQ(server.texts(), texts);
  size_t messages = 0;
  database->storage()->ReadType(
      proto::id::MESSAGE,
      [&](const leveldb::Slice&, const AnyRecord&) { ++messages; });
  EXPECT_EQ(messages, texts.size() + server.message_ids().size());
}

}  // namespace
}  // namespace syncer
