#include "syncer/app/loops/checksum_loop.h"

#include <gtest/gtest.h>

#include "testing/full_disk.h"
#include "testing/observed_loop.h"
#include "testing/record.h"
#include "testing/recording_delegate.h"
#include "testing/scripted_api.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

using Lines = std::vector<std::string>;

constexpr char kRoots[] = "use_receipt: true eliminate_checksums: true";

class ChecksumLoopTest : public testing::Test {
 protected:
  using Request = proto::api::ChecksumRequest;
  using Response = proto::api::SyncerResponse;

  ChecksumLoopTest() {
    api_.on().ChecksumFilter = [this](const Request& request,
                                      Response* response) {
      return Answer("filter: ", request, response);
    };
    api_.on().Checksum = [this](const Request& request, Response* response) {
      return Answer("checksum: ", request, response);
    };
  }

  // Runs a pass that is due after so many seconds, or now, with these answers
  // in text form, and answers what it sent. An empty answer is a failed call.
  Lines Pass(int seconds, const Lines& answers) {
    answers_ = answers;
    requests_.clear();
    if (seconds == 0) loop_.WakeNow();
    EXPECT_TRUE(loop_.PassesAfter(seconds, &clock_));
    return requests_;
  }

  void SetReceipt(const std::string& root_id, int signature) {
    database_.Apply("group_marker_updates { root_id: '" + root_id +
                        "' receipt { signature: " + std::to_string(signature) +
                        " } }",
                    Source::PARTIAL);
  }

  static std::string Root(const std::string& id, int signature) {
    return "root_data { root_id: \"" + id +
           "\" receipt { signature: " + std::to_string(signature) + " } } ";
  }

  SettableClock clock_{1000000};
  TestDatabase database_;
  RecordingDelegate host_;
  ScriptedApi api_;
  Lines answers_;
  Lines requests_;
  ObservedLoop<ChecksumLoop> loop_{&api_, database_.get(), &host_};

 private:
  bool Answer(const std::string& name, const Request& request,
              Response* response) {
    const std::string answer = answers_.at(requests_.size());
    requests_.push_back(name + request.ShortDebugString());
    *response = Record<Response>(answer);
    return !answer.empty();
  }
};

constexpr char kA[] = "tttAA000001";
constexpr char kB[] = "tttAA000002";
constexpr char kC[] = "tttAA000003";
constexpr char kD[] = "tttAA000004";

TEST_F(ChecksumLoopTest, SendsOnlyWhatChangedSinceTheFilterBase) {
  SetReceipt(kA, 1);
  SetReceipt(kB, 1);
  const std::string all = "filter: " + Root(kA, 1) + Root(kB, 1) + kRoots;
  loop_.Start();
  EXPECT_EQ(Pass(0, {"checksum_loop_schedule_seconds: 7",
                     "next_filter_base_checksum: 77 "
                     "checksum_loop_schedule_seconds: 7"}),
            (Lines{all, all}));

  SetReceipt(kA, 2);
  SetReceipt(kD, 1);
  const std::string found =
      "filter_base_checksum_found: true checksum_loop_schedule_seconds: 7 ";
  EXPECT_EQ(Pass(7, {found + "next_filter_base_checksum: 78"}),
            Lines{"filter: " + Root(kA, 2) + Root(kD, 1) +
                  "filter_base_checksum: 77 " + kRoots});

  // The server wants a root forgotten, and with it the new base.
  SetReceipt(kC, 1);
  EXPECT_EQ(
      Pass(7, {found + "next_filter_base_checksum: 79 "
                       "root_ids_to_destroy: 'tttAA000002'"}),
      Lines{"filter: " + Root(kC, 1) + "filter_base_checksum: 78 " + kRoots});
  const std::string rest =
      "filter: " + Root(kA, 2) + Root(kC, 1) + Root(kD, 1) + kRoots;
  EXPECT_EQ(Pass(7, {found + "next_filter_base_checksum: 80"}), Lines{rest});

  // Forgotten while there is a base.
  database_.Apply("root_ids_to_destroy: 'tttAA000003'", Source::LISTEN);
  const std::string removed =
      "filter: filter_base_checksum: 80 use_receipt: true "
      "eliminate_checksums: true "
      "remove_roots_from_filter_base: \"tttAA000003\"";
  EXPECT_EQ(Pass(7, {""}), Lines{removed});
  EXPECT_EQ(Pass(20, {found}), Lines{removed});
}

TEST_F(ChecksumLoopTest, DropsABaseThatTheServerForgot) {
  SetReceipt(kA, 1);
  const std::string all = "filter: " + Root(kA, 1) + kRoots;
  const std::string found = "filter_base_checksum_found: true ";
  const std::string forgotten = "filter_base_checksum_found: false";
  loop_.Start();
  Pass(0, {found + "next_filter_base_checksum: 77"});
  EXPECT_EQ(
      Pass(20, {forgotten, forgotten}),
      (Lines{"filter: filter_base_checksum: 77 " + std::string(kRoots), all}));
  EXPECT_EQ(Pass(20, {found}), Lines{all});
}

TEST_F(ChecksumLoopTest, StoresWhatARootLacksOrAsksAgainSoon) {
  const Lines answers = {
      "filter_base_checksum_found: true checksum_loop_schedule_seconds: 300 "
      "root_ids_to_sync: 'tttAA000001'",
      "checksum_loop_schedule_seconds: 5 "  // the first answer sets the pace
      "payloads { threads { id: 'tttAA000001' sequence: 1 } }"};
  loop_.Start();
  {
    const FullDisk full_disk;
    Pass(0, answers);
  }
  EXPECT_FALSE(database_->HasObject(kA, false));
  EXPECT_TRUE(host_.changes().back().leveldb_write_error());

  Pass(20, answers);
  EXPECT_TRUE(database_->HasObject(kA, false));
  const ChangesData told = host_.changes().back();
  EXPECT_EQ(Lines(told.ids().begin(), told.ids().end()), Lines{kA});

  // The same when it is the first answer that can't be stored.
  database_->ExpectChecksumsInSync();
  {
    const FullDisk full_disk;
    Pass(
        300,
        {"filter_base_checksum_found: true checksum_loop_schedule_seconds: 300 "
         "payloads { threads { id: 'tttAA000002' sequence: 1 } }"});
  }
  EXPECT_FALSE(database_->ChecksumsInSync());
  Pass(20, answers);
}

TEST_F(ChecksumLoopTest, ReportsLoadsThatTheServerFollows) {
  SetReceipt(kA, 1);
  const std::string sync =
      "filter_base_checksum_found: true checksum_loop_schedule_seconds: 300 "
      "root_ids_to_sync: 'tttAA000001'";
  const std::string plain = "checksum: " + Root(kA, 1) + kRoots;
  const std::string reported =
      "checksum: root_data { root_id: \"tttAA000001\" user_action_id: \"load\""
      " user_action_sequence: 5 receipt { signature: 1 } } " +
      std::string(kRoots);
  const std::string announced =
      "load_object_states { id: 'tttAA000001' user_action_id: 'load'"
      "                     user_action_sequence: 4 }";
  loop_.Start();
  EXPECT_EQ(Pass(0, {sync, announced})[1], plain);
  EXPECT_EQ(Pass(300, {sync, "payloads {}"})[1], reported);
  EXPECT_EQ(Pass(300, {sync, "payloads {}"})[1], reported);
  EXPECT_EQ(Pass(300, {sync, announced})[1], plain);  // too long ago
  EXPECT_EQ(Pass(300, {sync, "load_object_ids_to_delete: 'tttAA000001'"})[1],
            reported);
  EXPECT_EQ(Pass(300, {sync, "payloads {}"})[1], plain);
}

TEST_F(ChecksumLoopTest, WaitsAfterFailures) {
  const std::string found = "filter_base_checksum_found: true ";
  database_->ExpectChecksumsInSync();
  loop_.Start();
  EXPECT_EQ(Pass(0, {""}).size(), 1u);
  EXPECT_EQ(Pass(20, {"error {}"}).size(), 1u);
  EXPECT_EQ(Pass(20, {found + "root_ids_to_sync: 'tttAA000001'", ""}).size(),
            2u);
  EXPECT_FALSE(database_->ChecksumsInSync());
  EXPECT_EQ(Pass(20, {found}).size(), 1u);
  EXPECT_TRUE(database_->ChecksumsInSync());
  Pass(20, {found + "checksum_loop_schedule_seconds: -1"});
  Pass(20, {found + "checksum_loop_schedule_seconds: 5"});
  Pass(5, {found});
}

}  // namespace
}  // namespace syncer
