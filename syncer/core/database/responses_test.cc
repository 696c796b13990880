/*
 * Checks what a response leaves in the database and what it must leave alone. The tests apply
 * responses written as text, then compare stored keys, loaded objects or the next checksum
 * request. Two of them fill the disk around a call and compare the store before and after, which
 * holds the order of steps in ApplySyncerResponse in place: a failed record or withdrawal must not
 * be followed by a newer checkpoint.
 */
#include <gtest/gtest.h>

#include "rollouts.pb.h"
#include "syncer/core/base/clock.h"
#include "testing/full_disk.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

// Goes inside an open "payloads {", so the caller adds the closing brace.
constexpr char kThread[] =
    "threads { id: 'tttAA000001' sequence: 1 part_checksum: 5 } ";

TEST(Responses, CheckpointsComeFirstFromAnswersThatBringEverything) {
  // The start value is what zero_partial_usec must still hold at the end of the test, after the
  // clock has moved on.
  SettableClock clock(1000);
  // The 0 is expected back as "0": what counts is that the field is present, not that its value
  // differs from the default.
  const std::string all =
      "payloads { min_updated_usec: 0 update_checkpoint_usec: 8"
      "  backlog_updated_usec: -9 }";
  const std::string update = "preference/update_checkpoint_usec",
                    min = "preference/min_updated_usec",
                    backlog = "preference/backlog_updated_usec",
                    zero = "preference/zero_partial_usec";
  const std::map<std::string, std::string> full = {
      {min, "0"}, {update, "8"}, {backlog, "-9"}};
  // A new database for each source, because checkpoints left by one would let the next one through
  // whatever its kind.
  for (const Source_Type source :
       {Source::PARTIAL, Source::USER_ACTION, Source::LOAD_OBJECT}) {
    TestDatabase database;
    ASSERT_TRUE(database.Apply(all, source));
    EXPECT_EQ(database.Read("preference/"), full);
  }

  // One database serves the three sources: none of them may leave a checkpoint, so each round
  // starts as empty as the first. The backlog value is the one thing written.
  TestDatabase database;
  for (const Source_Type source :
       {Source::BACKLOG, Source::LISTEN, Source::CHECKSUM}) {
    ASSERT_TRUE(database.Apply(all, source));
    EXPECT_EQ(database.Read("preference/"),
              (std::map<std::string, std::string>{{backlog, "-9"}}));
    EXPECT_TRUE(database->Empty());
  }
  // One of them is enough for the others to follow from any source.
  ASSERT_TRUE(database.Apply("payloads { update_checkpoint_usec: 3 }",
                             Source::PARTIAL));
  EXPECT_FALSE(database->Empty());
  // The same message from LISTEN was held back above. Now the stored 3 makes Empty() false, so
  // min_updated_usec is added and the 3 becomes 8.
  ASSERT_TRUE(database.Apply(all, Source::LISTEN));
  EXPECT_EQ(database.Read("preference/"), full);

  // The first answer to a new client is remembered by its time.
  ASSERT_TRUE(database.Apply("", Source::ZERO_PARTIAL));
  clock.Advance(1);
  ASSERT_TRUE(database.Apply("", Source::ZERO_PARTIAL));
  // The second ZERO_PARTIAL answer came later but does not replace the time of the first.
  EXPECT_EQ(database->preferences()->Get("zero_partial_usec"), "1000");
}

TEST(Responses, AppliesWhatIsSoundOfABrokenPayload) {
  TestDatabase database;
  EXPECT_TRUE(database.Apply(std::string("payloads { min_updated_usec: 5 "
                                         "threads { id: 'zzz' sequence: 1 }") +
                                 kThread + "}",
                             Source::PARTIAL));
  // The record 'zzz' is passed over and Apply still returns true, so the checkpoint moves on to 5
  // and the sound thread beside it is kept.
  EXPECT_EQ(database.Read("object/").size(), 1u);
  EXPECT_TRUE(database->LoadObject<Thread>("tttAA000001"));
  EXPECT_EQ(database->preferences()->Get("min_updated_usec"), "5");
}

TEST(Responses, MovesNoCheckpointPastWhatWasNotStored) {
  TestDatabase database;
  ASSERT_TRUE(
      database.Apply("payloads { min_updated_usec: 1 }", Source::PARTIAL));
  const auto stored = database.Read("");
  database.Open();
  {
    const FullDisk full_disk(100);  // a checkpoint fits in, a record does not
    // The thread is what fails here. Were the checkpoints written first, their 2 would fit on the
    // disk and outlive it, and the comparison with the stored 1 would show that.
    EXPECT_FALSE(database.Apply(
        std::string("payloads { min_updated_usec: 2 update_checkpoint_usec: 2"
                    "  backlog_updated_usec: 2 ") +
            kThread + "}",
        Source::PARTIAL));
  }
  EXPECT_EQ(database.Read(""), stored);
}

TEST(Responses, MovesNoCheckpointPastWhatWasNotWithdrawn) {
  for (const char* type : {"THREAD", "CELL_SECTION"}) {
    SCOPED_TRACE(type);
    TestDatabase database;
    ASSERT_TRUE(database.Apply(
        std::string("payloads { min_updated_usec: 1 ") + kThread + "}",
        Source::PARTIAL));
    database->storage()->db()->Put("chunk/tttAA000001/rrrAC000001", "");
    const auto stored = database.Read("");
    const auto response = Record<proto::api::SyncerResponse>(
        std::string("payloads { min_updated_usec: 2 } group_tombstones {"
                    "  root_id: 'tttAA000001' tombstone_type: ALL"
                    "  group_id_type: ") +
        type + " }");
    // Both attempts share this object. The final count of 1 therefore also shows that the failed
    // attempt reported no tombstone.
    Changes changes(Changes::SERVER);
    {
      const FullDisk full_disk;
      EXPECT_FALSE(
          database->ApplySyncerResponse(response, &changes, Source::PARTIAL));
    }
    EXPECT_EQ(database.Read(""), stored);
    EXPECT_EQ(changes.tombstoned_ids().size(), 0u);
    database.Open();
    EXPECT_TRUE(
        database->ApplySyncerResponse(response, &changes, Source::PARTIAL));
    EXPECT_EQ(changes.tombstoned_ids().size(), 1u);
  }
}

TEST(Responses, BringsRecordsInPlaceOfThoseThatItWithdraws) {
  TestDatabase database;
  const auto message = [](const std::string& id) {
    return "payloads { messages { id: '" + id +
           "' root_id: 'tttAA000001' sequence: 1 part_checksum: 5 } } ";
  };
  ASSERT_TRUE(database.Apply(message("tttAD000001"), Source::PARTIAL));
  // The tombstone covers the messages of the root, and the new message has that same root. It
  // survives because the withdrawal runs before the payload is stored; in the other order both
  // messages would be gone.
  ASSERT_TRUE(database.Apply(message("tttAD000002") +
                                 "group_tombstones { root_id: 'tttAA000001' "
                                 "group_id_type: MESSAGE tombstone_type: ALL }",
                             Source::CHECKSUM));
  EXPECT_FALSE(database->LoadObject<Message>("tttAD000001"));
  EXPECT_TRUE(database->LoadObject<Message>("tttAD000002"));
}

TEST(Responses, SwitchesFeaturesWhateverItAnswers) {
  const auto response = Record<proto::api::SyncerResponse>(
      "payloads { rollout_state { teams_replies: true } }");
  // SavePayloads and ApplySyncerResponse set the rollout state in separate code, so both are run,
  // each on a database of its own.
  for (const bool is_save : {false, true}) {
    SCOPED_TRACE(is_save);
    TestDatabase database;
    Changes changes(Changes::SERVER);
    EXPECT_TRUE(is_save ? database->SavePayloads({}, response, &changes)
                        : database->ApplySyncerResponse(response, &changes,
                                                        Source::PARTIAL));
    proto::rollouts::RolloutState state;
    database->preferences()->GetRolloutState(&state);
    EXPECT_TRUE(state.teams_replies());
  }
}

TEST(Responses, KeepsRootsAndTheirReceipts) {
  TestDatabase database;
  ASSERT_TRUE(database.Apply(
      std::string("payloads { folders { id: 'fffAO000001' sequence: 1"
                  "  part_checksum: 5 } ") +
          kThread +
          "} group_marker_updates { root_id: 'tttAA000001'"
          "  receipt { } } group_marker_updates { root_id: 'fffAO000001' }",
      Source::CHECKSUM));
  const auto request = [&] {
    proto::api::ChecksumRequest request;
    database->FillReceiptChecksumRequest(&request);
    return request.ShortDebugString();
  };
  // The markers came with the thread first, yet the request lists the folder first. An empty
  // receipt still differs from none: it shows as "receipt { }" for the thread.
  EXPECT_EQ(request(),
            "root_data { root_id: \"fffAO000001\" } "
            "root_data { root_id: \"tttAA000001\" receipt { } } "
            "use_receipt: true eliminate_checksums: true");

  // A root that is both to go and to be looked at stays.
  ASSERT_TRUE(database.Apply(
      "root_ids_to_sync: 'tttAA000001' root_ids_to_destroy: 'fffAO000001'"
      "root_ids_to_destroy: 'tttAA000001'",
      Source::CHECKSUM));
  Changes changes(Changes::EDITOR);
  // This takes away the receipt but not the root, which stays in the request without one.
  database->ClearRootReceipt("tttAA000001", &changes);
  EXPECT_EQ(request(),
            "root_data { root_id: \"tttAA000001\" } "
            "use_receipt: true eliminate_checksums: true");

  // The exchange that found nothing to mend counts only once it is awaited.
  database->NoteChecksumsInSync();
  EXPECT_FALSE(database->ChecksumsInSync());
  database->ExpectChecksumsInSync();
  EXPECT_FALSE(database->ChecksumsInSync());
  database->NoteChecksumsInSync();
  EXPECT_TRUE(database->ChecksumsInSync());
}

}  // namespace
}  // namespace syncer
