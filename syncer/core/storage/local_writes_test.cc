/*
 * Checks local writes from three sides: which records are refused, how long the save of an edit is
 * put off, and what happens when the database fails. The fixture's delegate records delays and
 * metrics instead of sending, and its clock moves only when told to, so delays can be compared
 * exactly.
 */
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

class LocalWritesTest : public StorageTest {};

TEST_F(LocalWritesTest, RecordsUnderForeignIdsAreRefusedAsAWhole) {
  const Texts keys = data_.Keys();
  for (const char* id : {"uuuAE000002", "x", "zz:new-kind", "navigation:a"}) {
    Thread thread;
    thread.set_id(id);
    // The valid user stands first in the same write, so the unchanged keys below show that it was
    // held back too.
    EXPECT_FALSE(Write(Record<User>("id: 'uuuAE000003'"), thread)) << id;
  }
  // One error for each id, as the check stops at the first bad record.
  EXPECT_EQ(log_.errors().size(), 4u);
  // Cells are no records of their own, and some types have no class.
  EXPECT_TRUE(Write(Record<Section>("id: 's:rrrAC000001;cccAC000001'")));
  EXPECT_EQ(data_.Keys(), keys);
  EXPECT_TRUE(Write(Record<FolderWorkgroup>("id: 'fffAf000001' dirty: 1")));
  EXPECT_EQ(Keys(), (Texts{"dirty/fffAf000001", "object/f/fffAf000001"}));
}

// How long unsaved edits wait, some seconds after the last save.
TEST_F(LocalWritesTest, TypingIsSentLaterThanTheRest) {
  // The delays are 10 - 4 = 6 for typing alone and 3 - 1 = 2 when watched; 3 - 4 is raised to 0.
  // Field 10 is not among a section's content fields, so the style goes at once. The last case has
  // no dirty field and schedules nothing.
  const struct {
    const char* what;
    int seconds;
    std::string section;  // empty: a cell is edited
    bool is_watched;
    std::vector<double> delays;
  } cases[] = {{"typing", 4, "dirty: [12, 20]", false, {6}},
               {"typing while others watch", 1, "dirty: 12", true, {2}},
               {"the same, overdue", 4, "dirty: 12", true, {0}},
               {"typing in a cell while others watch", 1, "", true, {2}},
               {"a style", 4, "dirty: [12, 10]", false, {0}},
               {"nothing to send", 4, "sequence: 1", false, {}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    // The answer restarts the time since the last save, from which the case's seconds count.
    EXPECT_TRUE(Answer(Payload(), ""));
    clock_.Advance(c.seconds);
    clock_.SetWall(timestamp() - 3'600'000'000);  // plays no part
    Payload payload;
    if (c.is_watched) {
      *payload.add_sessions() = Record<Session>(
          "session_id: 'a' user_id: 'uuuAE000002' active: true "
          "thread_id: 'tttAA000001' now: " +
          std::to_string(timestamp() / 1000));
    }
    // A watcher left from the case before would shorten this one's delay.
    data_.presence->ClearSessions(&changes_);
    data_.presence->UpdateFromPayload(payload.sessions(), {}, &changes_);
    data_.delegate.save_delays.clear();
    EXPECT_TRUE(
        c.section.empty()
            ? UpdateFromEditor(
                  "sections { id: 's:rrrAC000001;cccAC000001' content {} }")
            : Write(Record<Section>(
                  "id: 'sssAC000001' thread_id: 'tttAA000001' " + c.section)));
    EXPECT_EQ(data_.delegate.save_delays, c.delays);
  }
  // With the last case's 4 seconds this makes 11, past the limit of 10 even for typing.
  clock_.Advance(7);
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000001' content {} }"));
  EXPECT_EQ(data_.delegate.save_delays, std::vector<double>{0});
  EXPECT_TRUE(Write(Record<User>("id: 'uuuAE000001' dirty: 6")));
  EXPECT_EQ(data_.delegate.save_delays.size(), 2u);
}

// Failures are counted for the life of the process: this runs in one of its
// own.
TEST_F(LocalWritesTest, FailuresAreLoggedAndTheFirstOnesReported) {
  // This style runs the test anew in a fresh process, where the count of failures starts at zero.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Uses CHECK because a failed expectation would not change the child's exit code. The exit with
  // 0 is reached only if everything held.
  const auto check = [this] {
    env_.fails = [](const leveldb::Slice&) { return true; };
    for (int i = 0; i < 12; ++i) {
      Changes changes(Changes::EDITOR);
      Thread thread = Record<Thread>("id: 'tttAA000001' dirty: 6");
      CHECK(!storage()->Write(&thread, &changes));
      CHECK(changes.leveldb_write_error());
    }
    CHECK(log_.errors() == Texts(12, "DB write error: IO error: broken disk"));
    // The failed commit returns before a save is scheduled.
    CHECK(data_.delegate.save_delays.empty());
    CHECK(Keys().empty());
    // All 12 failures are logged, but only the first 10 are reported, numbered from 1.
    CHECK(data_.delegate.metrics.size() == 10);
    for (int i = 0; i < 10; ++i) {
      const auto& [name, arguments] = data_.delegate.metrics[i];
      CHECK(name == "leveldb_write_error");
      CHECK(arguments.at("error_count") == std::to_string(i + 1));
      CHECK(arguments.at("error_message") == "IO error: broken disk");
    }
    std::exit(0);
  };
  EXPECT_EXIT(check(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace syncer
