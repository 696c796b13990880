/*
 * Runs the loop against a server whose behaviour a test can change between calls, and checks that
 * edits outlast failures, stops and restarts. The scripted call records the request, prepares an
 * answer and then runs a hook, in which tests stop the loop, fill the disk or ask for another
 * pass. What the host is told is kept as lines of text, so that its order can be compared.
 */
#include "syncer/app/loops/save_payloads_loop.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "syncer/app/metrics.h"
#include "testing/full_disk.h"
#include "testing/metric_lines.h"
#include "testing/observed_loop.h"
#include "testing/record.h"
#include "testing/recording_delegate.h"
#include "testing/save_echo.h"
#include "testing/scripted_api.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

using Lines = std::vector<std::string>;

constexpr char kMessage[] = "temp:D01";

class TestLoop : public ObservedLoop<SavePayloadsLoop> {
 public:
  using Loop::Stopping;
  using ObservedLoop::ObservedLoop;
  // Stops the loop while the object is still whole, as its passes call virtual methods.
  ~TestLoop() override { Stop(); }
};

// Writes down what it is told of saving.
class Host : public RecordingDelegate {
 public:
  // Called in the middle of a pass, so `when_idle` acts before that pass sets the time of the
  // next.
  void SavingPayloadsChanged(bool saving) override {
    lines.push_back(saving ? "saving" : "idle");
    if (!saving) when_idle();
  }
  void UpdateUnsavedChanges(const UnsavedChanges& status) override {
    lines.push_back(status.ShortDebugString());
  }

  Lines lines;
  std::function<void()> when_idle = [] {};
};

class SavePayloadsLoopTest : public testing::Test {
 protected:
  using Request = proto::api::SavePayloadsRequest;
  using Response = proto::api::SyncerResponse;

  SavePayloadsLoopTest() {
    api_.on().SavePayloads = [this](const Request& request, Response* response,
                                    int* status_code) {
      requests_.push_back(request);
      // With 0 the caller's value stays untouched, as if no answer had come.
      if (status_code_ != 0) *status_code = status_code_;
      echo_.Answer(request, response);
      if (answer_) *response = Record<Response>(*answer_);
      // Runs when the answer is ready but the loop has not seen it yet.
      during_call_();
      return status_code_ == 200;
    };
    // The edits below belong to this thread. Without it stored, the loop would leave them out of
    // its report.
    database_.Apply("payloads { threads { id: 'tttAA000001' sequence: 1 } }",
                    Source::PARTIAL);
  }

  void WriteMessage() {
    database_.Write<Message>(
        "id: 'temp:D01' root_id: 'tttAA000001' thread_id: 'tttAA000001' "
        "text: 'hello' dirty: 9");
  }

  void WriteCell() {
    Changes changes(Changes::EDITOR);
    ASSERT_TRUE(database_->storage()->UpdateFromEditor(
        "tttAA000001", "dddAB000001",
        Record<DocumentData>(
            "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'cell'"
            "  parents { ids: 'rrrAC000001' ids: 'cccAC000001' } dirty: 14 }"),
        &changes, [] { return Lines(); }, proto::rollouts::RolloutState()));
  }

  // Clears the edited cells of the thread from the server's side, without a save.
  void WithdrawCells() {
    database_.Apply(
        "group_tombstones { root_id: 'tttAA000001' tombstone_type: ALL"
        "                   group_id_type: CELL_SECTION }",
        Source::CHECKSUM);
  }

  // Whether the message waits to be sent, as it was written.
  bool IsUnsaved() {
    // Edits in `dirty` and none in `pending` mean that the claim was given back.
    const auto message = database_->storage()->Read<Message>(kMessage);
    return message && !message->deleted() && message->dirty_size() > 0 &&
           message->pending_size() == 0;
  }

  SettableClock clock_{1000000};
  TestDatabase database_;
  Host host_;
  Metrics metrics_;
  SaveEcho echo_;
  ScriptedApi api_;

  // What the server does from the next call on.
  int status_code_ = 200;              // 0: no answer comes
  std::optional<std::string> answer_;  // instead of taking what came
  std::function<void()> during_call_ = [] {};
  std::vector<Request> requests_;

  // Declared last, so that it is destroyed before what it borrows and what its calls use.
  TestLoop loop_{&api_, database_.get(), &host_, &metrics_};
};

TEST_F(SavePayloadsLoopTest, SendsUntilNothingIsLeft) {
  WriteMessage();
  loop_.Start();
  loop_.WakeNow();
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  // The second pass finds nothing, which ends saving and adds no change for the host.
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  EXPECT_EQ(host_.lines, (Lines{"saving", "idle"}));
  EXPECT_EQ(host_.changes().size(), 1u);
  EXPECT_FALSE(database_->IsDirty());
  WriteMessage();
  EXPECT_TRUE(loop_.PassesAfter(60, &clock_));
  EXPECT_EQ(requests_.size(), 2u);
}

// One answer without the records that were sent would otherwise delete them.
TEST_F(SavePayloadsLoopTest, KeepsWhatTheServerDidNotTake) {
  // The last two come with status 200 and still count as failures: one has an error, the other no
  // payloads.
  const struct {
    int status_code;
    std::optional<std::string> answer;
  } kFailures[] = {
      {0, std::nullopt}, {500, std::nullopt}, {200, "error {}"}, {200, ""}};
  for (const auto& failure : kFailures) {
    WriteMessage();
    status_code_ = failure.status_code;
    answer_ = failure.answer;
    loop_.Start();
    loop_.WakeNow();
    EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
    EXPECT_TRUE(IsUnsaved());
    EXPECT_EQ(MetricLines(&metrics_),
              Lines{"save_payloads_error status_code=" +
                    std::to_string(failure.status_code)});
    // The second failure comes 2 seconds after the first, and the success 4 seconds after that.
    // Two in a row are too few for a report.
    EXPECT_TRUE(loop_.PassesAfter(2, &clock_));
    ASSERT_EQ(requests_.size(), 2u);
    EXPECT_EQ(requests_[1].payloads().messages(0).id(), kMessage);

    status_code_ = 200;
    answer_.reset();
    EXPECT_TRUE(loop_.PassesAfter(4, &clock_));
    EXPECT_FALSE(database_->IsDirty());
    EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
    loop_.Stop();
    requests_.clear();
    // Drops the line of the second failure, as the next round expects exactly one.
    MetricLines(&metrics_);
  }
}

TEST_F(SavePayloadsLoopTest, BacksOffAndReportsWhatIsUnsaved) {
  database_.Apply(
      "payloads {"
      "  threads { id: 'tttAA000002' sequence: 1 }"
      "  threads { id: 'tttAA000003' sequence: 1 deleted: true } }",
      Source::PARTIAL);
  WriteMessage();
  // Its id is not temporary, so its thread gets no entry in the report.
  database_.Write<Message>(
      "id: 'mmmAD000001' root_id: 'tttAA000002' thread_id: 'tttAA000002' "
      "dirty: 9");
  // Of these threads the first is stored, the second deleted and the third unknown, so the report
  // names just the first.
  for (const char* root : {"tttAA000001", "tttAA000003", "tttAA000004"}) {
    database_.Write<Section>("id: 'temp:C:" + std::string(root) +
                             "' root_id: '" + root + "' thread_id: '" + root +
                             "' dirty: 9");
  }
  WriteCell();
  status_code_ = 503;
  loop_.Start();
  loop_.WakeNow();
  for (const int seconds : {0, 2, 4, 8, 16, 32, 60, 60}) {
    EXPECT_TRUE(loop_.PassesAfter(seconds, &clock_)) << seconds;
    // Asks for a pass at once, which must not shorten the back-off.
    loop_.Schedule(0);
  }
  const std::string report =
      "unsaved_changes { thread_id: \"tttAA000001\" "
      "message_ids: \"temp:D01\" section_ids: \"temp:C:tttAA000001\" "
      "cell_section_ids: \"s:rrrAC000001;cccAC000001\" } "
      "most_recent_response_status_code: 503";
  // Eight failures give six reports, as the first two in a row bring none.
  EXPECT_EQ(host_.lines,
            (Lines{"saving", report, report, report, report, report, report}));

  // What the host was told before a stop is taken back after it.
  loop_.Stop();
  host_.lines.clear();
  status_code_ = 200;
  loop_.Start();
  EXPECT_TRUE(loop_.PassesAfter(60, &clock_));
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  // The empty line is an empty report, which clears the last one. No second "saving" comes, since
  // the host was never told that the first had ended.
  EXPECT_EQ(host_.lines, (Lines{"", "idle"}));
}

TEST_F(SavePayloadsLoopTest, IgnoresAnAnswerOnceItIsToStop) {
  WriteMessage();
  std::thread stopper;
  during_call_ = [&] {
    // Stop() is called from another thread, as this one is inside the pass that has to end.
    // Waiting for Stopping() makes sure that a good answer reaches the loop too late.
    stopper = std::thread([this] { loop_.Stop(); });
    while (!loop_.Stopping()) std::this_thread::yield();
  };
  loop_.Start();
  loop_.WakeNow();
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  stopper.join();
  EXPECT_TRUE(IsUnsaved());
  EXPECT_EQ(MetricLines(&metrics_),
            Lines{"save_payloads_error status_code=200"});
  EXPECT_EQ(host_.lines, (Lines{"saving", "idle"}));
}

TEST_F(SavePayloadsLoopTest, SendsAgainWhatAnEarlierProcessSent) {
  WriteCell();
  Changes changes(Changes::EDITOR);
  Request claimed;
  // Leaves a claim that gets no answer, as a process does that ends in between.
  ASSERT_TRUE(database_->FillSavePayloadsRequest(&claimed, &changes));
  database_.Open();

  // `loop_` holds the pointer from before Open(), so a new loop is made.
  TestLoop loop(&api_, database_.get(), &host_, &metrics_);
  loop.Start();
  loop.WakeNow();
  EXPECT_TRUE(loop.PassesAfter(0, &clock_));
  ASSERT_EQ(requests_.size(), 1u);
  EXPECT_EQ(
      requests_[0].payloads().document_cell_sections(0).ShortDebugString(),
      claimed.payloads().document_cell_sections(0).ShortDebugString());
}

TEST_F(SavePayloadsLoopTest, OutlastsAFullDisk) {
  WriteMessage();
  WriteCell();
  std::optional<FullDisk> full_disk;
  // The disk fills after the claims are written and before the answer is merged.
  during_call_ = [&] { full_disk.emplace(); };
  loop_.Start();
  loop_.WakeNow();
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  EXPECT_EQ(host_.changes().size(), 1u);
  EXPECT_EQ(MetricLines(&metrics_),
            Lines{"save_payloads_error status_code=200"});

  // Nothing can be claimed, and yet the loop goes on.
  EXPECT_TRUE(loop_.PassesAfter(2, &clock_));
  // This change reports the failed claim; no request was sent.
  EXPECT_EQ(host_.changes().size(), 2u);
  full_disk.reset();
  // Otherwise the next save would fill the disk again.
  during_call_ = [] {};
  EXPECT_TRUE(loop_.PassesAfter(60, &clock_));
  EXPECT_EQ(requests_.size(), 2u);
  EXPECT_FALSE(database_->IsDirty());
}

TEST_F(SavePayloadsLoopTest, TakesAReportBackWhenTheServerWithdrawsTheEdits) {
  WriteCell();
  status_code_ = 403;
  loop_.Start();
  loop_.WakeNow();
  for (const int seconds : {0, 2, 4}) {
    EXPECT_TRUE(loop_.PassesAfter(seconds, &clock_));
  }
  EXPECT_EQ(host_.lines.size(), 2u);
  host_.lines.clear();
  WithdrawCells();
  EXPECT_TRUE(loop_.PassesAfter(8, &clock_));
  EXPECT_EQ(host_.lines, (Lines{"idle", ""}));
}

TEST_F(SavePayloadsLoopTest, SendsAnEditThatComesAsABackOffEnds) {
  WriteCell();
  status_code_ = 403;
  loop_.Start();
  loop_.WakeNow();
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  WithdrawCells();

  // The next pass has looked and found nothing when the edit comes.
  host_.when_idle = [this] {
    WriteMessage();
    // This wait of 1 second has to win over the 60 that the pass asks for right after it.
    loop_.ScheduleAgain(1);
  };
  EXPECT_TRUE(loop_.PassesAfter(2, &clock_));
  EXPECT_TRUE(loop_.PassesAfter(1, &clock_));
  EXPECT_EQ(requests_.size(), 2u);
}

TEST_F(SavePayloadsLoopTest, AnEditDuringAFailingSaveShortensNoBackOff) {
  WriteMessage();
  status_code_ = 500;
  // Stands for an edit that wakes the loop while the call runs. The failures must set their waits
  // of 2 and 4 seconds all the same.
  during_call_ = [this] { loop_.ScheduleAgain(0); };
  loop_.Start();
  loop_.WakeNow();
  for (const int seconds : {0, 2, 4}) {
    EXPECT_TRUE(loop_.PassesAfter(seconds, &clock_));
  }
}

}  // namespace
}  // namespace syncer
