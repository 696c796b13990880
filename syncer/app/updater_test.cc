/*
 * Checks paging, sharing, pausing and destruction of an Updater whose server is scripted and whose
 * clock moves only when told. Update(0) starts or joins an update without waiting for it, which
 * lets a test arrange several at once. The number of calls to the server then shows how many
 * updates really ran.
 */
#include "syncer/app/updater.h"

#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <thread>

#include "syncer/app/application.h"
#include "syncer/core/base/clock.h"
#include "testing/full_disk.h"
#include "testing/metric_lines.h"
#include "testing/no_threads.h"
#include "testing/record.h"
#include "testing/recording_delegate.h"
#include "testing/scripted_api.h"
#include "testing/test_database.h"
#include "testing/wait.h"

namespace syncer {
namespace {

using Lines = std::vector<std::string>;
using proto::api::SyncerResponse;
using proto::api::UpdateRequest;

class UpdaterTest : public testing::Test {
 protected:
  UpdaterTest() {
    api_.on().ZeroUpdate = [](const UpdateRequest&, SyncerResponse*) {
      return true;
    };
  }

  SettableClock clock_{1000000};
  TemporaryFolder folder_;
  TestDatabase database_;
  RecordingDelegate host_;
  ScriptedApi api_;
  Application application_{&api_, database_.get(), &host_, folder_.path(),
                           false};
  // Optional, so that a test can destroy it while a caller is still inside; otherwise it goes
  // first, before the application that it borrows.
  std::optional<Updater> updater_{std::in_place, &application_,
                                  application_.metrics()};
};

TEST_F(UpdaterTest, FetchesPageAfterPage) {
  api_.on().ZeroUpdate = [](const UpdateRequest&, SyncerResponse* response) {
    *response = Record<SyncerResponse>(
        "more_data: true payloads { update_checkpoint_usec: 5 }");
    return true;
  };
  api_.on().Update = [](const UpdateRequest& request,
                        SyncerResponse* response) {
    EXPECT_GE(request.checkpoint_usec(), 5);
    if (request.checkpoint_usec() == 5) {
      *response = Record<SyncerResponse>(
          "more_data: true payloads { update_checkpoint_usec: 6 }");
    }
    return true;
  };
  EXPECT_TRUE(updater_->Update(15));
  // ZeroUpdate leads to checkpoint 5, Update from 5 to 6, and Update from 6 gets an empty answer
  // without more data, which ends it.
  EXPECT_EQ(api_.calls().size(), 3u);
  EXPECT_EQ(MetricLines(application_.metrics()), Lines{"update_complete"});

  // A page that can't be stored, or is none, would come again and again.
  api_.on().Update = [](const UpdateRequest&, SyncerResponse* response) {
    *response = Record<SyncerResponse>(
        "more_data: true payloads { users { id: 'uuuAE000002' sequence: 1 } }");
    return true;
  };
  {
    const FullDisk full_disk;
    EXPECT_FALSE(updater_->Update(15));
  }
  api_.on().Update = [](const UpdateRequest&, SyncerResponse* response) {
    *response = Record<SyncerResponse>("more_data: true error {}");
    return true;
  };
  EXPECT_FALSE(updater_->Update(15));
  // One call for each of the two failures, on top of the three before, though both answers
  // announced more.
  EXPECT_EQ(api_.calls().size(), 5u);
}

TEST_F(UpdaterTest, CallersShareTheUpdateThatIsAboutToBegin) {
  std::atomic<bool> go_on = false;
  api_.on().ZeroUpdate = [&](const UpdateRequest&, SyncerResponse*) {
    while (!go_on) std::this_thread::yield();
    return true;
  };
  EXPECT_FALSE(updater_->Update(0));
  EXPECT_TRUE(api_.WaitForCalls(1));
  // All three join one batch, as it can't begin while the first update runs and its second is not
  // over.
  for (int i = 0; i < 3; ++i) EXPECT_FALSE(updater_->Update(0));
  EXPECT_TRUE(
      Eventually([this] { return clock_.awaited_usec() == DeadlineIn(1); }));
  EXPECT_EQ(api_.calls().size(), 1u);
  clock_.Advance(1);
  EXPECT_TRUE(api_.WaitForCalls(2));
  go_on = true;
  // This begins once the other two have ended, as the clock stands still. So when it returns, no
  // thread uses go_on any more.
  EXPECT_TRUE(updater_->Update(15));
  EXPECT_EQ(api_.calls().size(), 3u);
}

TEST_F(UpdaterTest, RefusesUpdatesWhilePaused) {
  updater_->Pause();
  updater_->Pause();
  EXPECT_FALSE(updater_->Update(15));
  // Pauses don't add up: one Resume ends both.
  updater_->Resume();
  EXPECT_TRUE(updater_->Update(15));
  {
    const NoThreads no_threads;
    EXPECT_FALSE(updater_->Update(15));
  }
  // The failed start left no batch behind that this caller could join in vain, so it tries a
  // thread of its own.
  EXPECT_TRUE(updater_->Update(15));
  EXPECT_EQ(api_.calls().size(), 2u);
}

TEST_F(UpdaterTest, EndsAfterItsCallers) {
  api_.Hang("ZeroUpdate");
  std::thread caller([this] { EXPECT_FALSE(updater_->Update(15)); });
  EXPECT_TRUE(api_.WaitForCalls(1));
  // Without this the destructor would wait for the hanging call.
  api_.StopAcceptingRequests();
  // Returns only after the caller has left Update, since that still uses the mutex of the Updater.
  updater_.reset();
  caller.join();
  EXPECT_EQ(MetricLines(application_.metrics()), Lines{"update_failure"});
}

}  // namespace
}  // namespace syncer
