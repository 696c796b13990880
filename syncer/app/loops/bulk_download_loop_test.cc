#include "syncer/app/loops/bulk_download_loop.h"

#include <gtest/gtest.h>

#include "testing/log_lines.h"
#include "testing/observed_loop.h"
#include "testing/recording_delegate.h"
#include "testing/scripted_api.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

using Lines = std::vector<std::string>;

class IdleLoop : public Loop {
 public:
  ~IdleLoop() override { Stop(); }

 protected:
  void ExecuteUpdate() override {}
  std::string Name() const override { return "IdleLoop"; }
};

class BulkDownloadLoopTest : public testing::Test {
 protected:
  BulkDownloadLoopTest() {
    api_.on().DownloadBulkPayload = [this](const std::string& url, Payload*) {
      during_call_();
      return url.find("bad") == std::string::npos;
    };
    loop_.Start();
  }

  Lines Downloads() {
    Lines urls;
    for (const ScriptedApi::Call& call : api_.calls()) {
      urls.push_back(call.request);
    }
    return urls;
  }

  SettableClock clock_{1000000};
  TestDatabase database_;
  RecordingDelegate host_;
  ScriptedApi api_;
  std::function<void()> during_call_ = [] {};
  ObservedLoop<IdleLoop> checksum_loop_;
  ObservedLoop<BulkDownloadLoop> loop_{&api_, database_.get(), &host_,
                                       &checksum_loop_};
};

TEST_F(BulkDownloadLoopTest, DownloadsInOrderAndThenAllowsChecksums) {
  const LogLines log;
  loop_.AllowChecksums(true);
  checksum_loop_.Start();
  bool first = true;
  during_call_ = [&] {
    if (!first) return;
    first = false;
    EXPECT_FALSE(checksum_loop_.WakeNow());  // stopped
    loop_.Enqueue({"a", "https://bad/b?signature=secret", "c", "c"});
  };
  loop_.Enqueue({"a"});
  for (int pass = 0; pass < 4; ++pass) {
    EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  }
  EXPECT_TRUE(checksum_loop_.PassesAfter(0, &clock_));
  EXPECT_EQ(Downloads(), (Lines{"a", "https://bad/b?signature=secret",
                                "https://bad/b?signature=secret", "c"}));
  EXPECT_EQ(host_.changes().size(), 2u);
  EXPECT_EQ(log.warnings(),
            Lines{"BULK Skipping after two attempts: https://bad/b"});

  loop_.Enqueue({"a"});  // not queued any more
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  EXPECT_EQ(Downloads().size(), 5u);
}

TEST_F(BulkDownloadLoopTest, KeepsWhatFailsWhileTheClientIsHeld) {
  const LogLines log;
  // The hold ends before the loop learns that its second attempt failed.
  int calls = 0;
  during_call_ = [&] {
    if (++calls != 2) return;
    loop_.Hold();
    loop_.Release();
  };
  loop_.Enqueue({"bad"});
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  EXPECT_EQ(log.warnings(), Lines());
  loop_.Hold();
  EXPECT_TRUE(loop_.PassesAfter(10, &clock_));
  EXPECT_EQ(log.warnings(), Lines());
  loop_.Release();
  EXPECT_TRUE(loop_.PassesAfter(10, &clock_));
  EXPECT_EQ(Downloads().size(), 5u);
  EXPECT_EQ(log.warnings(), Lines{"BULK Skipping after two attempts: bad"});

  // Nobody allowed checksums.
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  EXPECT_FALSE(checksum_loop_.WakeNow());
}

}  // namespace
}  // namespace syncer
