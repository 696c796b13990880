/*
 * Drives a whole Application against a scripted server, a recording host, a test database and a
 * clock set by hand, and checks which requests go out, when, and what the host hears.
 * ApplicationTest scripts a success for the common operations; a test replaces single answers
 * through `api_.on()`, or hangs and releases an operation, and reads back what was sent with
 * Requests. The loops work on other threads, so a test settles them with RunFor or waits for a
 * certain request before it counts. ApplicationModesTest instead sorts the calls by the part of
 * the application behind them and compares these sets after sequences of starts and stops.
 */
#include "syncer/app/application.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <map>
#include <set>
#include <thread>
#include <utility>

#include "handlers.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "testing/full_disk.h"
#include "testing/log_lines.h"
#include "testing/observed_loop.h"
#include "testing/record.h"
#include "testing/recording_delegate.h"
#include "testing/scripted_api.h"
#include "testing/test_database.h"
#include "testing/wait.h"

namespace syncer {
namespace {

using Lines = std::vector<std::string>;
using proto::api::PartialRequest;
using proto::api::SyncerResource;
using proto::api::SyncerResponse;

// Adds to the recorded changes a sum of the notifications shown and a hook that runs at the moment
// a round of saving ends. The engine calls in on its own threads, hence the atomic count.
class Host : public RecordingDelegate {
 public:
  void ShowNotifications(const google::protobuf::RepeatedPtrField<Notification>&
                             notifications) override {
    notification_count += notifications.size();
  }
  void SavingPayloadsChanged(bool saving) override {
    if (!saving) when_saved();
  }

  // Does nothing by default, because an empty std::function would throw when SavingPayloadsChanged
  // calls it. Replace it before StartUpdating: it is read without a lock.
  std::function<void()> when_saved = [] {};
  std::atomic<int> notification_count = 0;
};

// A client that counts how often it was stopped and resumed.
class TestApi : public ScriptedApi {
 public:
  void StopAcceptingRequests() override {
    // The base class acts first and the count goes up afterwards, so a test that sees `stops` rise
    // knows that ScriptedApi has already done its part.
    ScriptedApi::StopAcceptingRequests();
    ++stops;
  }
  void ResumeAcceptingRequests() override {
    ScriptedApi::ResumeAcceptingRequests();
    ++resumptions;
  }

  std::atomic<int> stops = 0;
  std::atomic<int> resumptions = 0;
};

class ApplicationTest : public testing::Test {
 protected:
  // `respond` turns a text into a handler that parses it anew for every call and reports success.
  // A test that sets a handler to nullptr makes that operation fail instead.
  ApplicationTest() {
    const auto respond = [](std::string response) {
      return [response](const auto&, SyncerResponse* out) {
        *out = Record<SyncerResponse>(response);
        return true;
      };
    };
    // This 5 is the mark that the next request for the inbox must carry back, as
    // FetchesTheInboxBeforeAnythingElse checks.
    api_.on().ZeroPartial = respond("payloads { min_updated_usec: 5 }");
    api_.on().Partial = respond("payloads {}");
    api_.on().Update = respond("payloads {}");
    api_.on().ZeroUpdate = respond("payloads {}");
    api_.on().Backlog = respond("payloads {}");
    api_.on().DownloadBulkPayload = [](const std::string&, Payload*) {
      return true;
    };
    // The 900 seconds set when the checksums are next due; the tests that advance the clock by 900
    // rely on this number.
    api_.on().ChecksumFilter = respond(
        "filter_base_checksum_found: true checksum_loop_schedule_seconds: 900");
    api_.on().SavePayloads = [this](const proto::api::SavePayloadsRequest&,
                                    SyncerResponse* response, int*) {
      // Touching the field is enough to make it present, so the answer holds payloads, though
      // empty ones.
      response->mutable_payloads();
      return true;
    };
  }

  void Create(bool use_updater = false) {
    // The old application must be gone before the new one is built, since both use the same
    // database, host and folder. Assigning alone would construct the new one first and destroy the
    // old one after it.
    application_.reset();
    application_ = std::make_unique<Application>(&api_, database_.get(), &host_,
                                                 folder_.path(), use_updater);
  }

  // What was sent to an operation, oldest first.
  Lines Requests(const std::string& operation) {
    Lines requests;
    for (const ScriptedApi::Call& call : api_.calls()) {
      if (call.operation == operation) requests.push_back(call.request);
    }
    return requests;
  }

  // Waits until so many requests came for the operation.
  bool WaitForRequests(const std::string& operation, size_t count) {
    // WaitForCalls counts the calls of all operations, so one call more may belong to another
    // operation and the loop has to look again. With 3 calls so far and none of them the right
    // one, it waits for a 4th, then a 5th. The total is read before the requests are counted, so a
    // call that comes in between is not missed.
    for (size_t calls = api_.calls().size(); Requests(operation).size() < count;
         ++calls) {
      if (!api_.WaitForCalls(calls + 1)) return false;
    }
    return true;
  }

  // Lets so much time pass at one stroke, and the loops do what is due before
  // and after it.
  void RunFor(int seconds) {
    // A loop still at work here would see the clock already moved and could count its delay from
    // the wrong moment. With 0 seconds the method just lets the loops settle.
    EXPECT_TRUE(WaitUntilIdle(application_->loops()));
    clock_.Advance(seconds);
    EXPECT_TRUE(WaitUntilIdle(application_->loops()));
  }

  bool Apply(const std::string& response, Source_Type source) {
    return application_->UpdateFromNetwork(Record<SyncerResponse>(response),
                                           source);
  }

  // An edit that is sent ten seconds after the last save.
  void TypeInADocument() {
    // Every call makes a new temporary id, so a second edit is another dirty section and does not
    // fall together with one that is being saved.
    database_.Write<Section>("id: '" + ID::NewTempId(proto::id::SECTION) +
                             "' thread_id: 'tttAA000001' root_id: "
                             "'tttAA000001' dirty: " +
                             std::to_string(Section::kContentFieldNumber));
  }

  // As the editor does when the user opens it.
  void AskForAnObject() {
    // The response is dropped: the callers care only about the LoadObject request that this may
    // send to the server.
    proto::handlers::LoadObject_Request request;
    request.set_id("tttAA000001");
    request.set_stage(proto::handlers::LoadObject::COMPLETE);
    proto::handlers::LoadObject_Response response;
    Changes changes(Changes::EDITOR);
    application_->handlers()->LoadObject(request, &response, &changes);
  }

  SettableClock clock_{1'700'000'000'000'000};
  TemporaryFolder folder_;
  TestDatabase database_;
  Host host_;
  TestApi api_;
  // Declared last and therefore destroyed first, while the client, host, database and folder that
  // it works with still exist.
  std::unique_ptr<Application> application_;
};

// The first request has no lower bound, as nothing was fetched yet. The answer supplies 5, and the
// next update goes out as Partial with that bound. The last two updates fail in two ways: the
// server answers with an error, or the call itself fails.
TEST_F(ApplicationTest, FetchesTheInboxBeforeAnythingElse) {
  Create();
  application_->StartUpdating(true);
  EXPECT_TRUE(WaitForRequests("ChecksumFilter", 1));
  EXPECT_EQ(api_.calls()[0].operation, "ZeroPartial");
  PartialRequest request;
  EXPECT_TRUE(request.ParseFromString(Requests("ZeroPartial").at(0)));
  EXPECT_TRUE(request.use_recipe3());
  EXPECT_FALSE(request.has_min_updated_usec());

  EXPECT_TRUE(application_->UpdateInbox(true));
  EXPECT_TRUE(request.ParseFromString(Requests("Partial").at(0)));
  EXPECT_EQ(request.min_updated_usec(), 5);
  EXPECT_TRUE(request.user_initiated());
  api_.on().Partial = [](const PartialRequest&, SyncerResponse* response) {
    // An error without any content counts too: its presence makes the update fail although the
    // call returns true.
    response->mutable_error();
    return true;
  };
  EXPECT_FALSE(application_->UpdateInbox(false));
  api_.on().Partial = nullptr;
  EXPECT_FALSE(application_->UpdateInbox(false));
}

TEST_F(ApplicationTest, UpdatesTheInboxByTheWayChosen) {
  database_->preferences()->SetRolloutFlag("partial_eventual_sync");
  Create();
  EXPECT_TRUE(application_->UpdateInbox(false));
  PartialRequest request;
  EXPECT_TRUE(request.ParseFromString(Requests("ZeroPartial").at(0)));
  EXPECT_EQ(request.user_action_id().size(), 32u);

  // The rollout flag is still set from above, yet an application built with the updater asks by
  // ZeroUpdate.
  Create(/*use_updater=*/true);
  EXPECT_TRUE(application_->UpdateInbox(false));
  EXPECT_EQ(Requests("ZeroUpdate").size(), 1u);
}

// The threads arrive in the order 3, 1, 2 and are reported in the order of their ids. The parcel
// is counted in the log line, 3 + 2 + 1 = 6, but is not among the ids for the host. The 0ms is
// exact because the clock stands still.
TEST_F(ApplicationTest, TellsTheHostWhatChanged) {
  Create();
  const LogLines log;
  EXPECT_TRUE(Apply(
      "payloads {"
      "  threads { id: 'tttAA000003' sequence: 1 }"
      "  threads { id: 'tttAA000001' sequence: 1 }"
      "  threads { id: 'tttAA000002' sequence: 1 }"
      "  messages { id: 'mmmAD000001' thread_id: 'tttAA000001' sequence: 1 }"
      "  messages { id: 'mmmAD000002' thread_id: 'tttAA000001' sequence: 1 }"
      "  parcels { type: ELEMENT_RESOURCE_MANIFEST key: 'eeeAj000001'"
      "            version: '1' data: 'x' } }",
      Source::PARTIAL));
  EXPECT_EQ(log.Of(LogMessage::DATA),
            Lines{"PARTIAL: 3 THREAD, 2 MESSAGE, 1 PENDING_PARCEL "
                  "(1 ELEMENT_RESOURCE_MANIFEST): 6 total in 0ms"});
  EXPECT_TRUE(
      Apply("payloads { sections { id: 'sssAC000001' sequence: 1"
            "                      thread_id: 'tttAA000001' } }",
            Source::PARTIAL));

  const std::vector<ChangesData> changes = host_.changes();
  ASSERT_EQ(changes.size(), 2u);
  EXPECT_EQ(Lines(changes[0].ids().begin(), changes[0].ids().end()),
            (Lines{"mmmAD000001", "mmmAD000002", "tttAA000001", "tttAA000002",
                   "tttAA000003"}));
  EXPECT_EQ(changes[0].data().threads_size(), 3);
  EXPECT_EQ(changes[0].data().messages_size(), 2);
  // A section is announced by its id alone; unlike threads and messages, its record does not
  // travel with the change.
  EXPECT_EQ(changes[1].ids(0), "sssAC000001");
  EXPECT_EQ(changes[1].data().sections_size(), 0);
}

TEST_F(ApplicationTest, FollowsWhatAMessageNames) {
  Create();
  application_->SetNotificationSource(Source::NOTIFY);
  application_->StartUpdating(false);
  // The checksums of the start have to be out of the way, so that the second request below can
  // only come from the message.
  EXPECT_TRUE(WaitForRequests("ChecksumFilter", 1));

  auto message = Record<SyncerResponse>(
      "payloads { notifications {} notifications {} }"
      "resources { url: 'u' } resources { url: 'u' } resources { url: 'w' }"
      "resources { url: 'v' }");
  // What a newer server offers there may be no payload.
  message.mutable_resources(2)->mutable_unknown_fields()->AddVarint(
      SyncerResource::kTypeFieldNumber, 9);
  const LogLines log;
  EXPECT_TRUE(application_->UpdateFromNetwork(message, Source::NOTIFY));
  // This second round of checksums follows the downloads without any move of the clock, which is
  // why the next line can compare them without a wait of its own.
  EXPECT_TRUE(WaitForRequests("ChecksumFilter", 2));
  EXPECT_EQ(Requests("DownloadBulkPayload"), (Lines{"u", "v"}));
  EXPECT_EQ(host_.notification_count, 2);
  // The log counts the resources before duplicates are dropped: u, u and v make 3, while only two
  // downloads were sent. The resource w is in neither number because of its unknown type.
  EXPECT_EQ(log.Of(LogMessage::INFO),
            Lines{"BULK Server sent 3 bulk payloads to download"});
  EXPECT_EQ(log.Of(LogMessage::DATA), Lines{"NOTIFY: 2 NOTIFICATION"});

  // The same notifications from a source other than the chosen one are not shown, so the count
  // stays at 2.
  EXPECT_TRUE(application_->UpdateFromNetwork(message, Source::LISTEN));
  EXPECT_EQ(host_.notification_count, 2);
}

// The first edit is saved at second 0. The next one, typed at second 1, is still waiting at second
// 9 and goes out at 10. Once a colleague has the thread open the pause is shorter: an edit typed
// at second 11 is held at 12 and sent at 13, not at 20.
TEST_F(ApplicationTest, SendsTypingNowAndThen) {
  Create();
  const auto saves_after = [this](int seconds) {
    RunFor(seconds);
    return Requests("SavePayloads").size();
  };
  TypeInADocument();
  application_->StartUpdating(false);
  EXPECT_EQ(saves_after(1), 1u);
  TypeInADocument();
  EXPECT_EQ(saves_after(8), 1u);
  EXPECT_EQ(saves_after(1), 2u);

  // A colleague looks at the document.
  EXPECT_TRUE(
      Apply("payloads { sessions { user_id: 'uuuAE000002'"
            "  thread_id: 'tttAA000001' active: true now: " +
                std::to_string(timestamp() / 1000) + " } }",
            Source::LISTEN));
  RunFor(1);
  TypeInADocument();
  EXPECT_EQ(saves_after(1), 2u);
  EXPECT_EQ(saves_after(1), 3u);
}

TEST_F(ApplicationTest, SendsAnEditThatComesJustAfterTheLastLook) {
  Create();
  const auto write = [this](const std::string& id) {
    database_.Write<Message>("id: '" + id +
                             "' thread_id: 'tttAA000001' dirty: 9");
  };
  // Writes the second message from inside the call that reports the end of saving, the narrowest
  // moment for an edit to be overlooked. `written` lives in the lambda and limits this to the
  // first call; otherwise every finished save would make the record dirty again. The clock does
  // not move, so the second request cannot be owed to a later timer.
  host_.when_saved = [&, written = false]() mutable {
    if (!std::exchange(written, true)) write("temp:D02");
  };
  write("temp:D01");
  application_->StartUpdating(false);
  EXPECT_TRUE(WaitForRequests("SavePayloads", 2));
}

TEST_F(ApplicationTest, KeepsDownloadsThatAStopCutsShort) {
  // The first download holds on until the stop has reached the client and then fails, as a request
  // that is cut off would. Later ones succeed at once.
  api_.on().DownloadBulkPayload = [this](const std::string&, Payload*) {
    if (Requests("DownloadBulkPayload").size() > 1) return true;
    EXPECT_TRUE(Eventually([this] { return api_.stops > 0; }));
    return false;
  };
  Create();
  application_->StartUpdating(false);
  EXPECT_TRUE(host_.WaitForChanges(1));  // of the checksums
  const LogLines log;
  EXPECT_TRUE(
      Apply("resources { url: 'u' } resources { url: 'v' }", Source::LISTEN));
  EXPECT_TRUE(WaitForRequests("DownloadBulkPayload", 1));
  application_->StopUpdating(true, true);

  RunFor(10);
  // The checksums and the message account for two of the four changes, which leaves one for each
  // of the two downloads.
  EXPECT_EQ(host_.changes().size(), 4u);  // and of the message
  RunFor(900);
  // The first u is the attempt that was cut short. It is repeated before v has its turn, and the
  // 900 seconds bring no further repeat.
  EXPECT_EQ(Requests("DownloadBulkPayload"), (Lines{"u", "u", "v"}));
  EXPECT_EQ(log.warnings(), Lines());
  // The stop kept the loops for downloads but not the checksums, so these stay at one request
  // although 900 seconds have passed. They are made up for at the next start.
  EXPECT_EQ(Requests("ChecksumFilter").size(), 1u);

  application_->StartUpdating(false);
  EXPECT_TRUE(WaitForRequests("ChecksumFilter", 2));
}

// Long after the last checksums the user comes back while a large payload is
// still on its way.
TEST_F(ApplicationTest, ChecksumsWaitForDownloadsThatAStartFinds) {
  api_.Hang("DownloadBulkPayload");
  Create();
  application_->StartUpdating(false);
  RunFor(0);
  Apply("resources { url: 'u' }", Source::LISTEN);
  EXPECT_TRUE(WaitForRequests("DownloadBulkPayload", 1));
  // RunFor would not do here: it waits for all loops to become idle, and the one with the hanging
  // download cannot. For the same reason the wait below allows for one held loop.
  clock_.Advance(900);
  application_->StartUpdating(false);
  EXPECT_TRUE(WaitUntilIdle(application_->loops(), /*held=*/1));
  EXPECT_EQ(Requests("ChecksumFilter").size(), 1u);
  api_.Release("DownloadBulkPayload");
  EXPECT_TRUE(WaitForRequests("ChecksumFilter", 2));
}

// The first backlog is due 60 seconds after the start in the background: none at 59, one at 60. In
// front none is fetched, a stop that keeps the loops lets it resume, and a full stop ends it.
TEST_F(ApplicationTest, FetchesTheBacklogOnlyInTheBackground) {
  Create();
  const auto backlogs_after = [this](int seconds) {
    RunFor(seconds);
    return Requests("Backlog").size();
  };
  application_->StartBackgroundUpdating();
  EXPECT_EQ(backlogs_after(59), 0u);
  clock_.Advance(1);
  EXPECT_TRUE(WaitForRequests("Backlog", 1));
  application_->StartUpdating(false);
  EXPECT_EQ(backlogs_after(60), 1u);
  application_->StopUpdating(true, true);
  clock_.Advance(60);
  EXPECT_TRUE(WaitForRequests("Backlog", 2));
  application_->StopUpdating(false, false);
  // Taken after the loops have settled, so that a request already under way at the stop does not
  // pass for a new one.
  const size_t backlogs = backlogs_after(0);
  EXPECT_EQ(backlogs_after(60), backlogs);
}

// The stop comes while the request hangs in the server. Because saving may go on, that request is
// left to finish, and its answer clears the edit without a second request.
TEST_F(ApplicationTest, ASaveOutlastsAStopThatKeepsSaving) {
  Create();
  api_.Hang("SavePayloads");
  TypeInADocument();
  application_->StartUpdating(false);
  EXPECT_TRUE(WaitForRequests("SavePayloads", 1));
  application_->StopUpdating(/*continue_saving_payloads=*/true, false);
  api_.Release("SavePayloads");
  RunFor(0);
  EXPECT_FALSE(database_->IsDirty());
  EXPECT_EQ(Requests("SavePayloads").size(), 1u);
}

TEST_F(ApplicationTest, ASaveThatIsCutShortIsSentAgain) {
  // Saving can be cut short in two ways: by a stop that does not keep it, or by destroying the
  // application, which Create does first.
  const std::function<void()> ends[] = {
      [this] { application_->StopUpdating(false, true); },
      [this] { Create(); }};
  Create();
  for (const auto& end : ends) {
    const size_t saves = Requests("SavePayloads").size();
    api_.Hang("SavePayloads");
    TypeInADocument();
    application_->StartUpdating(false);
    EXPECT_TRUE(WaitForRequests("SavePayloads", saves + 1));
    // Runs on another thread so that an end which waits for the hanging server shows up as a
    // failed expectation after 10 seconds. The release below then frees it, and `get()` can
    // return.
    std::future<void> ended = std::async(std::launch::async, end);
    EXPECT_EQ(ended.wait_for(std::chrono::seconds(10)),
              std::future_status::ready);
    api_.Release("SavePayloads");
    ended.get();
    EXPECT_TRUE(database_->IsDirty());

    application_->StartUpdating(false);
    RunFor(0);
    EXPECT_FALSE(database_->IsDirty());
    // One request was cut short and one repeated the edit, hence two more than before this round.
    EXPECT_EQ(Requests("SavePayloads").size(), saves + 2);
  }
}

// The user comes back, and the server takes its time to tell what is new.
TEST_F(ApplicationTest, AStartThatWaitsHoldsUpNoSaveAndNoCallOfTheEditor) {
  Create();
  application_->StopUpdating(false, false);
  api_.Hang("ZeroPartial");
  TypeInADocument();
  // StartUpdating(true) does not return before the inbox has answered, so it needs a thread of its
  // own. The save and the object must get through meanwhile.
  std::thread starter([this] { application_->StartUpdating(true); });
  EXPECT_TRUE(WaitForRequests("ZeroPartial", 1));
  EXPECT_TRUE(WaitForRequests("SavePayloads", 1));
  AskForAnObject();
  EXPECT_EQ(Requests("LoadObject").size(), 1u);
  // ZeroPartial is not released in this test: the stop is what ends the wait of the starter, and
  // `join()` would block without it.
  application_->StopUpdating(false, false);
  starter.join();
}

TEST_F(ApplicationTest, AStopCutsShortAStartThatWaits) {
  for (const bool eventual : {false, true}) {
    if (eventual) {
      database_->preferences()->SetRolloutFlag("partial_eventual_sync");
    }
    Create();
    api_.Hang("ZeroPartial");
    std::thread starter([this] { application_->StartUpdating(true); });
    // The client keeps its list of calls over both rounds, so the second round waits for the
    // second request.
    EXPECT_TRUE(WaitForRequests("ZeroPartial", eventual ? 2 : 1));
    application_->StopUpdating(false, false);
    starter.join();
    application_.reset();
  }
}

// A start may come between the two, and the second stop would then wait for its
// update of the inbox.
TEST_F(ApplicationTest, TheClientGoesOnOnlyAfterTheLastOfTwoStops) {
  // The download holds both stops up until each has told the client to refuse requests, so neither
  // can finish before the other has begun. The client may then be resumed just once, by whichever
  // stop finishes last.
  api_.on().DownloadBulkPayload = [this](const std::string&, Payload*) {
    return Eventually([this] { return api_.stops == 2; });  // holds both up
  };
  Create();
  application_->StartUpdating(false);
  Apply("resources { url: 'u' }", Source::LISTEN);
  EXPECT_TRUE(WaitForRequests("DownloadBulkPayload", 1));
  std::thread other([this] { application_->StopUpdating(false, false); });
  application_->StopUpdating(false, false);
  other.join();
  EXPECT_EQ(api_.resumptions, 1);
}

// There is little to expect here but that it ends: a deadlock or a crash is the failure. Six
// threads go through the six cases, each starting at a different one, so in any round all six
// cases are called for.
TEST_F(ApplicationTest, StartsAndStopsFromManyThreads) {
  Create();
  std::vector<std::thread> threads;
  for (int i = 0; i < 6; ++i) {
    threads.emplace_back([this, i] {
      for (int round = 0; round < 30; ++round) {
        switch ((i + round) % 6) {
          case 0:
            application_->StartUpdating(true);
            break;
          case 1:
            application_->StartBackgroundUpdating();
            break;
          case 2:
            // The two arguments take all four combinations over the rounds: thread 2 passes true,
            // true in round 0, thread 1 false, true in round 1, thread 0 true, false in round 2
            // and thread 5 false, false in round 3.
            application_->StopUpdating(round % 2 == 0, round % 4 < 2);
            break;
          case 3:
            application_->UpdateInbox(true);
            break;
          case 4:
            database_.Write<Message>("id: 'temp:D" + std::to_string(round) +
                                     "' thread_id: 'tttAA000001' dirty: 9");
            break;
          case 5:
            Apply("resources { url: '" + std::to_string(round) + "' }",
                  Source::LISTEN);
            break;
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // A last start, so that the application is destroyed while its loops are running, whatever the
  // threads did last.
  application_->StartUpdating(false);
  application_.reset();
}

TEST_F(ApplicationTest, ARefusedWriteIsNoSuccess) {
  Create();
  // Makes the notifications in the message eligible to be shown, so that the 0 below is due to the
  // failed write and not to the source.
  application_->SetNotificationSource(Source::PARTIAL);
  const FullDisk full_disk;
  EXPECT_FALSE(
      Apply("payloads { threads { id: 'tttAA000001' sequence: 1 }"
            "           notifications {} }",
            Source::PARTIAL));
  ASSERT_EQ(host_.changes().size(), 1u);
  EXPECT_TRUE(host_.changes()[0].leveldb_write_error());
  EXPECT_EQ(host_.notification_count, 0);
}

// A thread or folder is marked under its own id, a document under the thread that its record
// names. The message leaves no mark, as the empty answer does not tell its thread. Temporary ids
// leave none either, whether loaded directly or named as the thread of a document.
TEST_F(ApplicationTest, MarksTheRootOfALoadedObject) {
  Create();
  const auto load = [this](const std::string& id, const std::string& response) {
    Changes changes(Changes::SERVER);
    EXPECT_TRUE(application_->UpdateFromNetwork(
        Record<SyncerResponse>(response), Source::LOAD_OBJECT, id, &changes));
  };
  load("tttAA000001", "");
  load("fffAO000001", "");
  load("mmmAD000001", "");
  load("dddAB000001",
       "payloads { documents { id: 'dddAB000001' sequence: 1"
       "                       thread_id: 'tttAA000002' } }");
  // Temporary ids of the length of real ones.
  load("temp:A12345", "");
  load("dddAB000002",
       "payloads { documents { id: 'dddAB000002' sequence: 1"
       "                       thread_id: 'temp:A12345' } }");
  Lines ids;
  for (const auto& [key, value] : database_.Read("checksum/safe/")) {
    ids.push_back(key.substr(key.rfind('/') + 1));
  }
  EXPECT_EQ(ids, (Lines{"fffAO000001", "tttAA000001", "tttAA000002"}));
}

// Tells which parts of the application run by who calls the server.
class ApplicationModesTest : public ApplicationTest {
 protected:
  using Parts = std::set<std::string>;

  ApplicationModesTest() {
    api_.on().ChecksumFilter = nullptr;  // it fails, and is soon asked again
    database_->preferences()->SetRolloutFlag("partial_eventual_sync");
  }

  // The server fails these two, so the work stays.
  void WantAParcel() {
    EXPECT_TRUE(database_->storage()->QueueParcelDownloads(
        {{Parcel::TAVREL_RECORD_DESCRIBE, "a", "1"}}));
  }
  void ReceiveAManifest() {
    auto response = Record<SyncerResponse>(
        "payloads { parcels { type: ELEMENT_RESOURCE_MANIFEST"
        "                     key: 'eeeAj000001' version: '1' } }");
    // The manifest is a serialized message inside the `data` field, so it is built on its own and
    // put in afterwards. Its one file gives the loop for pending parcels something to fetch.
    response.mutable_payloads()->mutable_parcels(0)->set_data(ToBytes(
        Record<ElementResourceManifest>("js_files { name: 'a' hash: 'h' }")));
    EXPECT_TRUE(application_->UpdateFromNetwork(response, Source::LISTEN));
  }

  // Beside the parcels, which are there from the beginning.
  void GiveEveryLoopWork() {
    TypeInADocument();
    application_->RecordMetric("work");
    EXPECT_TRUE(Apply("resources { url: 'u' }", Source::LISTEN));
  }

  // Who calls the server because of `cause`.
  Parts Callers(const std::function<void()>& cause) {
    static const std::map<std::string, std::string> kPartByOperation = {
        {"Backlog", "backlog"},
        {"CdnDownloadHashToPath", "pending parcels"},
        {"ChecksumFilter", "checksums"},
        {"DownloadBulkPayload", "bulk"},
        {"GetParcels", "parcels"},
        {"LoadObject", "loads"},
        {"Metrics", "metrics"},
        {"Partial", "inbox"},
        {"SavePayloads", "saves"},
        {"ZeroPartial", "inbox"},
        {"ZeroUpdate", "inbox"}};
    // Lets earlier work finish first, so that only calls made from here on are put down to
    // `cause`. Repeated calls collapse in the set.
    RunFor(0);
    const size_t earlier = api_.calls().size();
    cause();
    RunFor(0);
    Parts parts;
    const std::vector<ScriptedApi::Call> calls = api_.calls();
    for (size_t i = earlier; i < calls.size(); ++i) {
      // `at()` throws for an operation that the table lacks, so a new kind of request cannot go
      // unnoticed.
      parts.insert(kPartByOperation.at(calls[i].operation));
    }
    return parts;
  }
};

TEST_F(ApplicationModesTest, EachModeRunsItsParts) {
  using Change = std::function<void()>;
  const Change front = [this] { application_->StartUpdating(false); };
  const Change back = [this] { application_->StartBackgroundUpdating(); };
  const auto stop = [this](bool saves, bool loops) -> Change {
    // Copies the two flags, because the function returned is called long after `stop` has ended.
    return [=, this] { application_->StopUpdating(saves, loops); };
  };
  // What a start in front sets going at once, even when the application was already running in the
  // background.
  const Parts woken = {"bulk",    "checksums",       "metrics",
                       "parcels", "pending parcels", "saves"};
  const auto woken_and = [&woken](Parts parts) {
    parts.insert(woken.begin(), woken.end());
    return parts;
  };
  // The order of the changes matters, not just the last one. Going to the background from the
  // front keeps the woken loops running, while a start in the background alone does not wake them.
  // After a full stop, a start in the background brings back the backlog and the saves, but
  // neither inbox nor loads.
  const struct {
    const char* mode;
    std::vector<Change> changes;
    Parts at_once;  // because of the last change
    Parts within_a_minute;
  } cases[] = {
      {"new", {}, {}, {"inbox", "loads"}},
      {"in front", {front}, woken, woken_and({"inbox", "loads"})},
      {"in the background",
       {back},
       {"saves"},
       {"backlog", "inbox", "loads", "saves"}},
      {"to the front", {back, front}, woken, woken_and({"inbox", "loads"})},
      {"to the background",
       {front, back},
       {"saves"},
       woken_and({"backlog", "inbox", "loads"})},
      {"stopped", {front, back, stop(false, false)}, {}, {}},
      {"stopped but for saves",
       {front, stop(true, false)},
       {"saves"},
       {"saves"}},
      {"stopped but for loops",
       {front, stop(false, true)},
       {},
       {"backlog", "bulk", "parcels", "pending parcels"}},
      {"stopped but for both",
       {front, stop(true, true)},
       {"saves"},
       {"backlog", "bulk", "parcels", "pending parcels", "saves"}},
      {"stopped before any start", {stop(true, true)}, {}, {"backlog"}},
      {"in front after a stop",
       {front, stop(false, false), front},
       woken,
       woken_and({"inbox", "loads"})},
      {"in the background after a stop",
       {front, stop(false, false), back},
       {"saves"},
       {"backlog", "saves"}},
  };
  // This first application only takes in the parcels. They stay in the database, which outlives
  // every Create below, and so are there for all cases.
  Create();
  WantAParcel();
  ReceiveAManifest();
  for (const bool use_updater : {false, true}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(std::string(c.mode) + (use_updater ? ", updater" : ""));
      Create(use_updater);
      Parts at_once;
      for (const Change& change : c.changes) {
        GiveEveryLoopWork();
        // Overwritten by each change, so that the comparison sees the effect of the last one; a
        // case without changes leaves it empty.
        at_once = Callers(change);
      }
      EXPECT_EQ(at_once, c.at_once);
      // The work is handed out inside the cause, so calls that it triggers at once count as well.
      // The 60 seconds are long enough for the backlog to fall due.
      EXPECT_EQ(Callers([this] {
                  GiveEveryLoopWork();
                  AskForAnObject();
                  application_->UpdateInbox(true);
                  RunFor(60);
                }),
                c.within_a_minute);
    }
  }
}

// The clock does not move, so a loop that calls the server here was woken by its parcel. Equality
// of the sets also shows that no other loop was.
TEST_F(ApplicationModesTest, ParcelsWakeTheirLoops) {
  Create();
  application_->StartUpdating(false);
  EXPECT_EQ(Callers([this] { WantAParcel(); }), Parts{"parcels"});
  EXPECT_EQ(Callers([this] { ReceiveAManifest(); }), Parts{"pending parcels"});
}

}  // namespace
}  // namespace syncer
