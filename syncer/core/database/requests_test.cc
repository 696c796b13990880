/*
 * Fills each kind of request from a small store and compares its text with what is expected. The
 * stores are built from payloads in text form, applied as if the server had sent them, while edits
 * are written directly or through UpdateFromEditor. The expected strings rest on how protobuf
 * prints a message: fields that are set, in the order of their numbers. Values that cannot be
 * known beforehand are checked by themselves and cleared before the comparison.
 */
#include <gtest/gtest.h>

#include "testing/test_database.h"

namespace syncer {
namespace {

// Has to stand before kSpreadsheet, which is built from it, since globals of a file are
// initialized in order. The space at the end lets further fields follow.
const std::string kStored = "sequence: 1 part_checksum: 5 ";

// A row and two columns of a spreadsheet, and their cells.
const std::string kSpreadsheet =
    "sections { id: 'rrrAC000001' thread_id: 'tttAA000001' " + kStored +
    "}"
    "sections { id: 'cccAC000001' thread_id: 'tttAA000001' " +
    kStored +
    "}"
    "sections { id: 'cccAC000002' thread_id: 'tttAA000001' " +
    kStored +
    "}"
    "document_cell_sections { thread_id: 'tttAA000001'"
    "  document_id: 'dddAB000001' spreadsheet_id: 'pppAC000001'"
    "  cell_sections { id: 's:rrrAC000001;cccAC000001' sequence: 1"
    "    part_checksum: 11 thread_id: 'tttAA000001'"
    "    parents { ids: 'rrrAC000001' ids: 'cccAC000001' } }"
    "  cell_sections { id: 's:rrrAC000001;cccAC000002' sequence: 1"
    "    part_checksum: 12 thread_id: 'tttAA000001'"
    "    parents { ids: 'rrrAC000001' ids: 'cccAC000002' } } }";

// Takes the Fill method as a pointer to member and gives it a new request each time, so nothing is
// left from an earlier call. The order of the text is not that of the setters: use_element_index
// is printed before backlog_updated_usec, though it is set after it.
template <typename Request>
std::string Filled(const Database& database,
                   void (Database::*fill)(Request*) const) {
  Request request;
  (database.*fill)(&request);
  return request.ShortDebugString();
}

TEST(Requests, TellWhereTheClientStands) {
  // Listed even by an empty store, in this order and with a time of 0.
  const std::string collections[] = {"Company/thread/all", "TavrelRecord/all",
                                     "Thread/all", "Workgroup/thread/all"};
  std::string held;
  for (const std::string& id : collections) {
    // The leading space joins the text to a field before it; where none comes before, substr(1)
    // takes it off.
    held += " fragment_collection_data { fragment_collection_id: \"" + id +
            "\" updated_usec: 0 }";
  }
  TestDatabase database;
  EXPECT_EQ(Filled(*database.get(), &Database::FillPartialRequest),
            "use_recipe3: true" + held);
  EXPECT_EQ(Filled(*database.get(), &Database::FillUpdateRequest),
            held.substr(1));
  EXPECT_EQ(Filled(*database.get(), &Database::FillBacklogRequest),
            "use_element_index: true");

  ASSERT_TRUE(database.Apply(
      "payloads { min_updated_usec: 5 update_checkpoint_usec: 6"
      "  backlog_updated_usec: 7"
      "  threads { id: 'tttAA000001' secret_path: 'secret' " +
          kStored +
          "}"
          "  messages { id: 'nnnAD000001' thread_id: 'tttAA000001'"
          "    root_id: 'tttAA000001' " +
          kStored + "} }",
      Source::PARTIAL));
  // Set by hand, as the payload above has no such field.
  database->preferences()->Set("update_checkpoint_version", "2");
  EXPECT_EQ(Filled(*database.get(), &Database::FillPartialRequest),
            "min_updated_usec: 5 use_recipe3: true" + held);
  EXPECT_EQ(Filled(*database.get(), &Database::FillUpdateRequest),
            "checkpoint_usec: 6 checkpoint_version: 2" + held);
  EXPECT_EQ(Filled(*database.get(), &Database::FillBacklogRequest),
            "use_element_index: true backlog_updated_usec: 7");

  proto::api::RestoreVersionRequest request;
  // The secret is reached in two steps, from the message to its thread_id and from there to the
  // thread's secret_path.
  database->FillRestoreVersionRequest(&request, "nnnAD000001");
  EXPECT_EQ(request.ShortDebugString(),
            "message_id: \"nnnAD000001\" min_updated_usec: 5 "
            "revert_to_previous: true secret_path: \"secret\"");
}

TEST(Requests, ChecksumsOfElementsAreThoseStored) {
  TestDatabase database;
  ASSERT_TRUE(database.Apply(
      "payloads { " + kSpreadsheet +
          "  messages { id: 'nnnAD000001' thread_id: 'tttAA000001'"
          "    root_id: 'tttAA000001' " +
          kStored + "} }",
      Source::PARTIAL));
  // The challenge mixes what is stored with what is not: nnnAD000002 and the row rrrAC000002 are
  // absent. The state of tttAA000002 has no root among root_ids_to_sync, and the last sequence is
  // the greatest that 32 bits hold.
  const auto asked = Record<proto::api::SyncerResponse>(
      "root_ids_to_sync: 'tttAA000001' root_ids_to_sync: 'fffAO000001'"
      "load_object_states { id: 'tttAA000001' user_action_id: 'load'"
      "  user_action_sequence: 4"
      "  challenge_ids: 's:rrrAC000001;cccAC000002'"
      "  challenge_ids: 'nnnAD000001' challenge_ids: 'nnnAD000002'"
      "  challenge_ids: 's:rrrAC000001;cccAC000001'"
      "  challenge_ids: 's:rrrAC000002;cccAC000001' }"
      "load_object_states { id: 'tttAA000002' }"
      "load_object_states { id: 'fffAO000001' user_action_id: 'long'"
      "  user_action_sequence: 2147483647 }");
  proto::api::ChecksumRequest request;
  database->FillChecksumRequest(&request, asked.root_ids_to_sync(),
                                asked.load_object_states());
  // The message comes first, from the stored hashes, and then the cells with 11 and 12, though
  // they were asked for in the other order. The absent ids leave no trace. The sequence 4 is sent
  // as 5, and 2147483647 stays as it is. The folder has an entry although it is not stored,
  // because it was asked for.
  EXPECT_EQ(request.ShortDebugString(),
            "root_data { root_id: \"tttAA000001\" "
            "element_data { id: \"nnnAD000001\" part_checksum: 5 } "
            "element_data { id: \"s:rrrAC000001;cccAC000001\""
            " part_checksum: 11 } "
            "element_data { id: \"s:rrrAC000001;cccAC000002\""
            " part_checksum: 12 } "
            "user_action_id: \"load\" user_action_sequence: 5 } "
            "root_data { root_id: \"fffAO000001\" user_action_id: \"long\" "
            "user_action_sequence: 2147483647 } "
            "use_receipt: true eliminate_checksums: true");
}

TEST(Requests, SaveCarriesEditsWithTheLinksOfTheirThreads) {
  TestDatabase database;
  Changes changes(Changes::EDITOR);
  proto::api::SavePayloadsRequest request;
  EXPECT_FALSE(database->IsDirty());
  // With nothing to save the answer is false, yet the payloads have been created and are printed
  // empty.
  EXPECT_FALSE(database->FillSavePayloadsRequest(&request, &changes));
  EXPECT_EQ(request.ShortDebugString(), "payloads { }");

  std::string threads;
  // All four threads have a secret path, so those missing at the end were left out for want of an
  // edit that leads to them.
  for (const char* id :
       {"tttAA000001", "tttAA000002", "tttAA000003", "tttAA000004"}) {
    threads += "threads { id: '" + std::string(id) + "' secret_path: '" + id +
               "/secret' " + kStored + "}";
  }
  ASSERT_TRUE(database.Apply("payloads { " + threads + "}", Source::PARTIAL));
  // Two messages of one thread must give a single secret path.
  for (const char* id : {"temp:D01", "temp:D02"}) {
    database.Write<Message>(std::string("id: '") + id +
                            "' thread_id: 'tttAA000002'"
                            "  root_id: 'tttAA000002' dirty: 1");
  }
  // The root is a folder here; the thread is found through object_id.
  database.Write<FolderObject>(
      "id: 'temp:Q01' root_id: 'fffAO000001' folder_id: 'fffAO000001'"
      "  object_type: THREAD object_id: 'tttAA000001' dirty: 1");
  // The id looks like a thread's, but the object_type says FOLDER, which decides: tttAA000003 gets
  // no path.
  database.Write<FolderObject>(
      "id: 'temp:Q02' root_id: 'fffAO000001' folder_id: 'fffAO000001'"
      "  object_type: FOLDER object_id: 'tttAA000003' dirty: 1");
  // An edited cell is claimed as part of document_cell_sections, whose thread_id brings in the
  // fourth thread.
  ASSERT_TRUE(database->storage()->UpdateFromEditor(
      "tttAA000004", "dddAB000001",
      Record<DocumentData>(
          "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' }"),
      &changes, nullptr, {}));
  EXPECT_TRUE(database->IsDirty());
  ASSERT_TRUE(database->FillSavePayloadsRequest(&request, &changes));
  EXPECT_EQ(request.payloads().messages_size(), 2);
  EXPECT_EQ(request.payloads().folder_objects_size(), 2);
  request.clear_payloads();
  // The id and the number of the save are checked for length and sign alone, then cleared, so that
  // the rest can be compared as a whole.
  EXPECT_EQ(request.client_sequence_id().size(), 32u);
  request.clear_client_sequence_id();
  EXPECT_GT(request.client_sequence(), 0);
  request.clear_client_sequence();
  EXPECT_EQ(request.ShortDebugString(),
            "secret_paths { thread_id: \"tttAA000001\""
            " secret_path: \"tttAA000001/secret\" } "
            "secret_paths { thread_id: \"tttAA000002\""
            " secret_path: \"tttAA000002/secret\" } "
            "secret_paths { thread_id: \"tttAA000004\""
            " secret_path: \"tttAA000004/secret\" } "
            "compress_request: true");
}

// The process ends while a save is under way.
TEST(Requests, SaveCarriesAgainWhatWasNotAnswered) {
  TestDatabase database;
  ASSERT_TRUE(database.Apply("payloads { threads { id: 'tttAA000001' " +
                                 kStored + "} " + kSpreadsheet + "}",
                             Source::PARTIAL));
  Changes changes(Changes::EDITOR);
  // Edits a paragraph and a cell, as the two are stored and marked in different ways and both have
  // to survive.
  ASSERT_TRUE(database->storage()->UpdateFromEditor(
      "tttAA000001", "dddAB000001",
      Record<DocumentData>(
          "sections { id: 'cccAC000001' alt_rtml: 'text' dirty: 14 }"
          "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'cell'"
          "  parents { ids: 'rrrAC000001' ids: 'cccAC000001' } dirty: 14 }"),
      &changes, [] { return std::vector<std::string>(); },
      proto::rollouts::RolloutState()));
  // The second round shows that edits claimed once, and never answered, are claimed in full again.
  for (int i = 0; i < 2; ++i) {
    proto::api::SavePayloadsRequest request;
    ASSERT_TRUE(database->FillSavePayloadsRequest(&request, &changes));
    ASSERT_EQ(request.payloads().sections_size(), 1);
    EXPECT_EQ(request.payloads().sections(0).alt_rtml(), "text");
    ASSERT_EQ(request.payloads().document_cell_sections_size(), 1);
    ASSERT_EQ(request.payloads().document_cell_sections(0).cell_sections_size(),
              1);
    // Opens the store anew without any answer to the save. The marks are still there, so it counts
    // as dirty, and UnclaimDirtyObjects then takes back the claim that the ended process left.
    database.Open();
    EXPECT_TRUE(database->IsDirty());
    ASSERT_TRUE(database->UnclaimDirtyObjects());
  }
}

TEST(Requests, ParcelsOfGuestThreadsCarryTheirLinks) {
  TestDatabase database;
  ASSERT_TRUE(database.Apply(
      "payloads {"
      "  threads { id: 'tttAA000001' is_guest: true secret_path: 'secret' " +
          kStored +
          "}"
          "  threads { id: 'tttAA000002' secret_path: 'secret' " +
          kStored +
          "}"
          "  documents { id: 'dddAB000001' thread_id: 'tttAA000001'"
          "    root_id: 'tttAA000001' " +
          kStored +
          "}"
          "  documents { id: 'dddAB000002' thread_id: 'tttAA000001'"
          "    root_id: 'tttAA000001' " +
          kStored +
          "}"
          "  documents { id: 'dddAB000003' thread_id: 'tttAA000002'"
          "    root_id: 'tttAA000002' " +
          kStored + "} }",
      Source::PARTIAL));
  proto::api::GetParcelsRequest request;
  // No downloads are queued yet.
  EXPECT_FALSE(database->FillGetParcelsRequest(&request));

  std::set<std::tuple<int, std::string, std::string>> parcels;
  for (const char* id :
       {"dddAB000001", "dddAB000002", "dddAB000003", "dddAB000004"}) {
    // The last of these documents is not stored; its parcel is asked for all the same, without a
    // path.
    parcels.emplace(Parcel::THUMBNAIL, id, "1");
  }
  ASSERT_TRUE(database->storage()->QueueParcelDownloads(parcels));
  EXPECT_TRUE(database->FillGetParcelsRequest(&request));
  EXPECT_EQ(request.parcels_size(), 4);
  request.clear_parcels();
  const std::string secret =
      "secret_paths { thread_id: \"tttAA000001\" secret_path: \"secret\" }";
  // Both documents of the guest thread bring its path, so it appears twice. The third document's
  // thread has a secret path too, but is not a guest's and adds none.
  EXPECT_EQ(request.ShortDebugString(), secret + " " + secret);
}

TEST(Requests, DebugRequestNamesAllThatIsHeldOfEachRoot) {
  TestDatabase database;
  ASSERT_TRUE(database.Apply(
      "payloads { threads { id: 'tttAA000001' " + kStored +
          "}"
          "  folders { id: 'fffAO000001' " +
          kStored +
          "} }"
          "group_marker_updates { root_id: 'tttAA000001' receipt { } }",
      Source::PARTIAL));
  proto::api::DebugRootRequest request;
  // Parsing the bytes back shows that they are a whole request.
  ASSERT_TRUE(request.ParseFromString(database->SerializeDebugRootRequest()));
  // The folder comes first although the payload had the thread first. The empty receipt is still
  // printed, so having one is told apart from having none, as with the folder.
  EXPECT_EQ(request.ShortDebugString(),
            "roots { root_id: \"fffAO000001\" elements { id: \"fffAO000001\""
            " id_type: FOLDER sequence: 1 } } "
            "roots { root_id: \"tttAA000001\" elements { id: \"tttAA000001\""
            " id_type: THREAD sequence: 1 } receipt { } }");
}

}  // namespace
}  // namespace syncer
