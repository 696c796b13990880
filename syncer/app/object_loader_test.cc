/*
 * Runs whole loads through ObjectLoader against scripted answers, with an application and a test
 * database behind it. A test scripts the API, awaits a stage and then looks at the copied result,
 * the requests that went out, the metrics or what was stored. Latches hold an exchange back where
 * the outcome depends on which thread comes first, and the clock moves by hand, so times in
 * metrics are exact.
 */
#include "syncer/app/object_loader.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <latch>
#include <thread>

#include "api.pb.h"
#include "handlers.pb.h"
#include "syncer/app/application.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/storage/keys.h"
#include "testing/full_disk.h"
#include "testing/metric_lines.h"
#include "testing/record.h"
#include "testing/recording_delegate.h"
#include "testing/scripted_api.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

using proto::handlers::LoadObject;
using Lines = std::vector<std::string>;

constexpr char kThread[] = "tttAA000001";
constexpr char kFolder[] = "fffAO000001";

// The members are in the order of who borrows whom. They are destroyed in reverse, so the loader
// goes before the application, the metrics and the API it works with.
class ObjectLoaderTest : public testing::Test {
 protected:
  // The answers to come, in text form. Where an empty one stands the call
  // fails.
  void Answer(const Lines& answers) {
    api_.on().LoadObject = [answers, next = size_t{0}](
                               const proto::api::ObjectRequest&,
                               proto::api::ObjectResponse* response) mutable {
      // The position lives in the lambda and starts at 0 with each Answer. One call more than
      // there are answers makes at() throw, so a load must not ask too often.
      const std::string& answer = answers.at(next++);
      *response = Record<proto::api::ObjectResponse>(answer);
      return !answer.empty();
    };
  }

  bool Await(const std::string& id, LoadObject::Stage stage,
             const std::string& secret_path = "") {
    return loader_.Await("action", id, secret_path, stage, &response_,
                         &changes_, 60);
  }

  // The ids in the change set that the last caller got.
  Lines ChangedIds() {
    ChangesData data;
    changes_.Serialize(&data);
    return {data.ids().begin(), data.ids().end()};
  }

  SettableClock clock_{5000000};
  TestDatabase database_;
  ScriptedApi api_;
  RecordingDelegate delegate_;
  Application application_{&api_, database_.get(), &delegate_, "", false};
  Metrics metrics_;
  ObjectLoader loader_{&application_, &metrics_};
  LoadObject::Response response_;
  Changes changes_{Changes::EDITOR};
};

TEST_F(ObjectLoaderTest, ALoadOfAThreadTakesSeveralExchanges) {
  ASSERT_TRUE(database_.Apply(
      "group_marker_updates { root_id: 'tttAA000001' receipt { version: 7 } }",
      Source::PARTIAL));
  database_->preferences()->Set("installed_usec", "2000000");
  // No number, so it is sent as 0 and counts as 5000 ms ago.
  database_->preferences()->Set("min_updated_usec", "none");
  // Without it the second answer could replace the first one's change set before the test has
  // looked at it.
  std::latch first_stored(1);
  const Lines answers = {
      "id: 'tttAA000001' challenge_ids: 'mmmAD000001' syncer_response {"
      "  more_data: true payloads { messages { id: 'mmmAD000001' sequence: 1"
      "    thread_id: 'tttAA000001' part_checksum: 5 } } }",
      "id: 'tttAA000001' request_access: true syncer_response {"
      "  payloads { threads { id: 'tttAA000001' sequence: 1 } } }"};
  api_.on().LoadObject = [&](const proto::api::ObjectRequest& request,
                             proto::api::ObjectResponse* response) {
    // The first request of a load has no sequence, which tells the two apart.
    const bool first = !request.has_user_action_sequence();
    if (!first) first_stored.wait();
    *response = Record<proto::api::ObjectResponse>(answers[first ? 0 : 1]);
    // One second for each exchange: the latency is 1000000 microseconds, and the time since the
    // install goes from 3000 to 4000 ms.
    clock_.Advance(1);
    return true;
  };

  // The editor may ask by the id that the thread had before it was saved.
  ASSERT_TRUE(
      database_->storage()->db()->Put(TempIdKey("temp:A1"), kThread).ok());
  EXPECT_TRUE(Await("temp:A1", LoadObject::PARTIAL));
  EXPECT_EQ(ChangedIds(), Lines{"mmmAD000001"});
  EXPECT_FALSE(response_.request_access());
  first_stored.count_down();
  // Another name for the same thread, yet it joins the load that runs under the present id.
  EXPECT_TRUE(Await(kThread, LoadObject::COMPLETE));
  EXPECT_EQ(ChangedIds(), Lines{kThread});
  EXPECT_EQ(response_.id(), kThread);
  EXPECT_TRUE(response_.request_access());

  const auto calls = api_.calls();
  ASSERT_EQ(calls.size(), 2u);
  // The second request has no receipt any more. It carries the checksum of the message that the
  // first answer both brought and named as a challenge.
  const std::string expected[] = {
      "id: \"tttAA000001\" user_action_id: \"action\" receipt { version: 7 } "
      "use_receipt: true eliminate_checksums: true "
      "metrics { installed_usec: 2000000 min_updated_usec: 0 }",
      "id: \"tttAA000001\" user_action_id: \"action\" user_action_sequence: 1 "
      "element_data { id: \"mmmAD000001\" part_checksum: 5 } "
      "use_receipt: true eliminate_checksums: true "
      "metrics { installed_usec: 2000000 min_updated_usec: 0 }"};
  for (size_t i = 0; i < 2; ++i) {
    proto::api::ObjectRequest request;
    EXPECT_TRUE(request.ParseFromString(calls[i].request));
    EXPECT_EQ(request.ShortDebugString(), expected[i]);
  }
  // The fields are made before the call, so the completion still says 4000 though the clock has
  // moved on to 7 seconds.
  EXPECT_EQ(MetricLines(&metrics_),
            (Lines{"load_object id=tttAA000001 ms_since_install=3000"
                   " ms_since_min_updated=5000 ms_since_zero_partial=-1"
                   " user_action_id=action user_action_sequence=0",
                   "initial_load_object initial_load_latency=1000000",
                   "load_object id=tttAA000001 ms_since_install=4000"
                   " ms_since_min_updated=6000 ms_since_zero_partial=-1"
                   " user_action_id=action user_action_sequence=1",
                   "load_object_complete id=tttAA000001 ms_since_install=4000"
                   " ms_since_min_updated=6000 ms_since_zero_partial=-1"
                   " user_action_id=action user_action_sequence=1"}));
}

TEST_F(ObjectLoaderTest, LoadsEndInManyWays) {
  const std::string done = "id: 'fffAO000001'",
                    more = done + "syncer_response { more_data: true }",
                    retry = "error { should_retry: true }",
                    refusal = "error { message: 'gone' }", no_answer;
  // The third case needs one retry and then completes. In the fourth the retry is used up, so the
  // second request for one ends the load with no failure metric. A load that ends short of
  // COMPLETE records the timeout metric too, whatever ended it.
  const struct {
    Lines answers;
    bool complete;
    Lines metrics;
    std::string error_message;
  } cases[] = {
      {{done}, true, {"load_object", "load_object_complete"}, ""},
      {{more, no_answer},
       false,
       {"load_object", "load_object", "load_object_failure",
        "load_object_timeout"},
       ""},
      {{retry, more, done},
       true,
       {"load_object", "load_object_retry", "load_object", "load_object",
        "load_object_complete"},
       ""},
      {{more, retry, retry},
       false,
       {"load_object", "load_object", "load_object_retry", "load_object",
        "load_object_timeout"},
       ""},
      {{refusal},
       false,
       {"load_object", "load_object_failure", "load_object_timeout"},
       "gone"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::PrintToString(test.answers));
    Answer(test.answers);
    // A folder, since a thread would add initial_load_object to every case.
    EXPECT_EQ(Await(kFolder, LoadObject::COMPLETE), test.complete);
    EXPECT_EQ(response_.error_message(), test.error_message);
    Lines names;
    for (const std::string& line : MetricLines(&metrics_)) {
      names.push_back(line.substr(0, line.find(' ')));
    }
    EXPECT_EQ(names, test.metrics);
  }

  // After the first exchange of a thread's load its metrics say nothing else.
  Answer({"id: 'tttAA000001'"});
  EXPECT_TRUE(Await(kThread, LoadObject::COMPLETE));
  EXPECT_EQ(MetricLines(&metrics_).back(),
            "load_object_complete initial_load_latency=0");
}

TEST_F(ObjectLoaderTest, ARetryStartsOverWithTheLatestReceipt) {
  Answer(
      {"id: 'tttAA000001' challenge_ids: 'mmmAD000001' syncer_response {"
       "  more_data: true"
       "  payloads { messages { id: 'mmmAD000001' sequence: 1"
       "                        thread_id: 'tttAA000001' part_checksum: 5 } }"
       "  group_marker_updates { root_id: 'tttAA000001'"
       "                         receipt { version: 8 } } }",
       "error { should_retry: true }", "id: 'tttAA000001'"});
  EXPECT_TRUE(Await(kThread, LoadObject::COMPLETE, "path"));
  proto::api::ObjectRequest retry;
  // The third call: the first two are the start and the exchange that is told to retry.
  EXPECT_TRUE(retry.ParseFromString(api_.calls().at(2).request));
  // The receipt is the 8 that the first answer brought. Sequence 0 is set outright, the checksums
  // are gone and the secret path is still there. Both sides are printed from a parsed message, so
  // field order and spacing do not matter.
  EXPECT_EQ(retry.ShortDebugString(),
            Record<proto::api::ObjectRequest>(
                "id: 'tttAA000001' secret_path: 'path' user_action_id: 'action'"
                " user_action_sequence: 0 receipt { version: 8 }"
                " use_receipt: true eliminate_checksums: true")
                .ShortDebugString());
}

// Asked for by its link, the thread is known by the answer's id alone.
TEST_F(ObjectLoaderTest, AThreadIsSafeToOpenOnceItsAnswerIsStored) {
  Answer(Lines(2,
               "id: 'tttAA000001' syncer_response { payloads {"
               "  threads { id: 'tttAA000001' sequence: 1 } } }"));
  {
    const FullDisk full_disk;
    // For one write only, or it would refuse a wrong mark as well.
    signal(SIGXFSZ, [](int) {
      // A write beyond the file size limit raises SIGXFSZ and fails. Lifting the soft limit to the
      // hard one lets later writes through and needs no privileges.
      rlimit limit;
      getrlimit(RLIMIT_FSIZE, &limit);
      limit.rlim_cur = limit.rlim_max;
      setrlimit(RLIMIT_FSIZE, &limit);
    });
    EXPECT_FALSE(Await("", LoadObject::COMPLETE, "path"));
  }
  EXPECT_FALSE(database_->checksum()->IsRootIdSafeToOpen(kThread));
  EXPECT_TRUE(Await("", LoadObject::COMPLETE, "path"));
  EXPECT_TRUE(database_->checksum()->IsRootIdSafeToOpen(kThread));
}

TEST_F(ObjectLoaderTest, AnAnswerThatIsNotStoredIsAFailure) {
  Answer(
      {"syncer_response { payloads {"
       "  threads { id: 'tttAA000001' sequence: 1 } } }"});
  {
    const FullDisk full_disk;
    EXPECT_FALSE(Await(kFolder, LoadObject::COMPLETE));
  }
  // The write error reaches the caller though the load failed.
  EXPECT_TRUE(changes_.leveldb_write_error());
  EXPECT_EQ(MetricLines(&metrics_)[1].find("load_object_failure "), 0u);
}

TEST_F(ObjectLoaderTest, ACallerMayWantNoResult) {
  Answer(Lines(2,
               "id: 'fffAO000001' syncer_response { payloads {"
               "  folders { id: 'fffAO000001' sequence: 1 } } }"));
  EXPECT_TRUE(loader_.Await("action", kFolder, "", LoadObject::COMPLETE,
                            nullptr, &changes_, 60));
  EXPECT_TRUE(loader_.Await("action", kFolder, "", LoadObject::COMPLETE,
                            &response_, nullptr, 60));
  EXPECT_EQ(ChangedIds(), Lines());
  EXPECT_FALSE(response_.has_id());
}

// The two ends of the 64-bit range. At the lowest, 5000000 + 9223372036854775808 would overflow as
// an integer; as a double it gives about 9.223372e15 after the division. The tolerance covers the
// digits cut off here and the rounding.
TEST_F(ObjectLoaderTest, ACheckpointMayBeAnyNumber) {
  const std::pair<std::string, double> cases[] = {
      {"-9223372036854775808", 9.223372e15},
      {"9223372036854775807", -9.223372e15}};
  for (const auto& [usec, msec] : cases) {
    ASSERT_TRUE(database_.Apply("payloads { min_updated_usec: " + usec + " }",
                                Source::PARTIAL));
    Answer({"id: 'fffAO000001'"});
    EXPECT_TRUE(Await(kFolder, LoadObject::COMPLETE));
    const std::string line = MetricLines(&metrics_).at(0);
    const std::string name = "ms_since_min_updated=";
    EXPECT_NEAR(std::stod(line.substr(line.find(name) + name.size())), msec,
                1e9);
  }
}

TEST_F(ObjectLoaderTest, LinksAreLoadedSideBySide) {
  std::latch second_loaded(1);
  api_.on().LoadObject = [&](const proto::api::ObjectRequest& request,
                             proto::api::ObjectResponse* response) {
    // Holds one load inside its call. If links shared a load, the caller for the second would be
    // stuck behind it.
    if (request.secret_path() == "one") second_loaded.wait();
    response->set_id("id of " + request.secret_path());
    return true;
  };
  EXPECT_TRUE(Await("", LoadObject::REQUESTED, "one"));
  EXPECT_TRUE(Await("", LoadObject::COMPLETE, "two"));
  EXPECT_EQ(response_.id(), "id of two");
  second_loaded.count_down();
  EXPECT_TRUE(Await("", LoadObject::COMPLETE, "one"));
  EXPECT_EQ(response_.id(), "id of one");
}

TEST_F(ObjectLoaderTest, WhatComesAfterAStopIsNotStored) {
  std::latch stopped(1);
  api_.on().LoadObject = [&](const proto::api::ObjectRequest&,
                             proto::api::ObjectResponse* response) {
    stopped.wait();
    *response = Record<proto::api::ObjectResponse>(
        "syncer_response { payloads {"
        "  threads { id: 'tttAA000001' sequence: 1 } } }");
    return true;
  };
  ASSERT_TRUE(Await(kThread, LoadObject::REQUESTED));
  // On a thread of its own, since Stop may wait for the load, which is held until the count down
  // below.
  std::thread stopper([this] { loader_.Stop(); });
  // Asks until loads are refused, which shows that Stop has begun. A refused call leaves the
  // response alone, so the id set last remains; a call that still joins overwrites it, so it is
  // set again.
  response_.set_id("mine");
  while (Await(kThread, LoadObject::REQUESTED)) response_.set_id("mine");
  EXPECT_EQ(response_.id(), "mine");
  stopped.count_down();
  stopper.join();
  EXPECT_FALSE(database_->HasObject(kThread, false));

  Answer({""});
  loader_.RecordStartup();
  // True although the call fails: the load has started, which is all that this stage asks.
  EXPECT_TRUE(Await(kThread, LoadObject::REQUESTED));
}

}  // namespace
}  // namespace syncer
