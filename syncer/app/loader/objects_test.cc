/*
 * Checks how single records and parcels reach the response: once, trimmed, empty when missing, and
 * within the limits for mobile clients. The parcel tests look at two sides, what is sent now and
 * what is left in the storage as a download. Downloads stay there from one Load to the next, so in
 * those tests the order of the steps matters.
 */
#include "syncer/app/loader/loader_fixture.h"
#include "syncer/core/storage/keys.h"
#include "testing/log_lines.h"

namespace syncer {
namespace {

TEST_F(LoaderTest, ObjectsComeOnceAndTrimmed) {
  Store<Thread>({"id: 'tttAA000001' title: 'T' search_data {}"});
  Store<Section>(
      {"id: 'cccAC000001' thread_id: 'tttAA000001' document_id: 'dddAB000001' "
       "root_id: 'tttAA000001' part_checksum: 5 modality: 6 is_guest: true"});
  Load(
      "object_ids: ['cccAC000001', 'tttAA000001', 'cccAC000001', "
      "'tttAA000001']");
  // The section was asked for first, but records are grouped by type, and threads come before
  // sections. The search data of the thread and the last four fields of the section are gone.
  EXPECT_EQ(response_.ShortDebugString(),
            "objects { threads { id: \"tttAA000001\" sequence: 1 title: \"T\" }"
            " sections { id: \"cccAC000001\" sequence: 1"
            " thread_id: \"tttAA000001\" document_id: \"dddAB000001\" } }");
}

TEST_F(LoaderTest, WhatIsMissingComesEmpty) {
  // A value that breaks off.
  EXPECT_TRUE(engine_.database->storage()
                  ->db()
                  ->Put(ObjectKey("fffAO000002"), "\x10\x01\xff")
                  .ok());
  // The first view has three parts and the second a thread as a fourth, which decides whether a
  // missing one is remembered.
  const std::string view = ViewId(1), thread_view = ViewId(1, "tttAA000001");
  const LogLines log;
  // Both missing folders leave an empty record, the damaged one too. The thread view leaves one
  // and the plain view two, as it is tried twice. 'x' and the cell leave nothing.
  Load(
      "object_ids: ['fffAO000001', 'fffAO000001', 'fffAO000002', 'x', "
      "'s:cccAC000001;cccAC000002', '" +
      thread_view + "', '" + thread_view + "', '" + view + "', '" + view +
      "'] fragment_collection_ids: ['a', 'b']");
  // The view of a user, who waits for it, is looked for each time.
  EXPECT_EQ(response_.ShortDebugString(),
            "objects { folders { } folders { } tavrel_record_views { } "
            "tavrel_record_views { } tavrel_record_views { } }");
  // fffAO000001 and the thread view are asked for twice but warned about once, since a missing
  // record is remembered as well.
  EXPECT_EQ(
      log.warnings(),
      (Texts{"Requested object fffAO000001 was not found.",
             "Requested object fffAO000002 was not found.",
             "Requested object x was not found.",
             "Cell s:cccAC000001;cccAC000002 should not be loaded directly.",
             "Requested object " + thread_view + " was not found.",
             "Native autocomplete does not use fragment collections.",
             "Native autocomplete does not use fragment collections."}));
  EXPECT_EQ(log.Of(LogMessage::INFO),
            Texts(2, "User record view " + view + " has not downloaded yet."));
}

TEST_F(LoaderTest, MobileClientsGetTheRestLater) {
  std::string request;
  // One message more than a mobile client gets at once; without the mobile flag all 1001 come.
  for (const std::string& id : Ids("mmmAD", 1, 1001)) {
    Store<syncer::Message>({"id: '" + id + "'"});
    request += "object_ids: '" + id + "' ";
  }
  Load(request);
  EXPECT_EQ(Loaded("messages").size(), 1001u);
  EXPECT_FALSE(response_.has_followup_request());
  Load(request + "mobile: true");
  EXPECT_EQ(Loaded("messages"), Ids("mmmAD", 1, 1000));
  EXPECT_EQ(response_.followup_request().ShortDebugString(),
            "object_ids: \"mmmAD001001\"");

  // What passes the size still comes, and so does what a screen consists of.
  Store<Thread>({"id: 'tttAA000001' title: '" + std::string(200000, 'a') + "'",
                 "id: 'tttAA000002'"});
  // The first title alone passes 200000 bytes, so tttAA000001 comes and tttAA000002 is put off.
  // The message belongs to the screen, whose records are not counted, and is therefore not put off
  // either.
  Load(
      "object_ids: ['tttAA000001', 'tttAA000002', 'mmmAD000001'] mobile: true "
      "bulk_loads { type: MESSAGE_LIST_SCROLL }");
  EXPECT_EQ(Loaded("threads"), Texts{"tttAA000001"});
  EXPECT_EQ(Loaded("messages"), Texts{"mmmAD000001"});
  EXPECT_EQ(response_.followup_request().ShortDebugString(),
            "object_ids: \"tttAA000002\"");
}

TEST_F(LoaderTest, ParcelsAreFetchedWhenTheyAreMissingOrOld) {
  const std::string thumbnail =
      "parcels { type: THUMBNAIL key: 'dddAB000001' version: '9' data: 'a' }";
  Receive(thumbnail);
  // The editor may still ask by the ids that documents had before they were
  // saved.
  db::DB* db = engine_.database->storage()->db();
  // Notes under the former id which id the document has now. temp:B4 gets no such note and stays
  // temporary.
  EXPECT_TRUE(db->Put(TempIdKey("temp:B1"), "dddAB000001").ok());
  EXPECT_TRUE(db->Put(TempIdKey("temp:B3"), "dddAB000003").ok());
  const struct {
    const char *version, *key;
    bool is_sent;
    // Version "10" is newer than "9", though it would be smaller as text: the old thumbnail is
    // sent and the new one fetched. With temp:B3 nothing is stored, and the download is noted
    // under dddAB000003. temp:B4 brings neither.
    const char* fetched;
  } cases[] = {{"9", "dddAB000001", true, ""},
               {"8", "dddAB000001", true, ""},
               {"9", "temp:B1", true, ""},
               {"10", "dddAB000001", true, "dddAB000001"},
               {"1", "dddAB000002", false, "dddAB000002"},
               {"1", "temp:B3", false, "dddAB000003"},
               {"1", "temp:B4", false, ""}};
  // Grows with the cases, because downloads of earlier requests are still waiting.
  Texts fetched;
  for (const auto& test : cases) {
    Load(std::string("parcels { type: THUMBNAIL key: '") + test.key +
         "' version: '" + test.version + "' }");
    EXPECT_EQ(response_.ShortDebugString(),
              test.is_sent ? "parcels { type: THUMBNAIL key: \"dddAB000001\" "
                             "version: \"9\" data: \"a\" }"
                           : "");
    if (*test.fetched) {
      fetched.push_back(std::string("THUMBNAIL ") + test.fetched + " " +
                        test.version);
    }
    // Checked after every case, so that one which should fetch nothing is seen to leave the list
    // as it was.
    EXPECT_EQ(ParcelDownloads(), fetched) << test.key << " " << test.version;
  }
}

TEST_F(LoaderTest, MissingThumbnailsAreFetchedOnce) {
  Store<Thread>({"id: 'tttAA000001' document_id: 'dddAB000001'"});
  Store<Document>({"id: 'dddAB000001'"});
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'perAO000001' object_id: 'tttAA000001' "
       "position: 'a'"});
  // The thread is reached twice, as an entry of the folder and by its own id in the grid.
  const std::string request =
      "bulk_loads { type: FOLDER arg0: 'perAO000001' }"
      "bulk_loads { type: FOLDER_GRID_SCROLL } object_ids: 'tttAA000001'";
  Load(request);
  // Each of the two ways adds a parcel, empty as long as nothing is stored, but a single download
  // is noted.
  ASSERT_EQ(response_.parcels_size(), 2);
  EXPECT_EQ(response_.parcels(0).ByteSizeLong(), 0u);
  EXPECT_EQ(ParcelDownloads(), Texts{"THUMBNAIL dddAB000001 0"});

  // With the thumbnail here, the same request sends it and nothing is left to fetch.
  Receive("parcels { key: 'dddAB000001' version: '1' data: 'a' }");
  Load(request);
  EXPECT_EQ(response_.parcels(0).data(), "a");
  EXPECT_EQ(ParcelDownloads(), Texts{});

  // A thread may name its document as it did before that was saved.
  db::DB* db = engine_.database->storage()->db();
  EXPECT_TRUE(db->Put(TempIdKey("temp:B1"), "dddAB000001").ok());
  // Replaces the stored thread. Its thumbnail is found only because temp:B1 is turned into
  // dddAB000001 before the parcel is read.
  Store<Thread>({"id: 'tttAA000001' document_id: 'temp:B1'"});
  Load(request);
  EXPECT_EQ(response_.parcels(0).data(), "a");

  // The server has none of a document that is not saved yet.
  Store<Thread>({"id: 'tttAA000001' document_id: 'temp:B2'"});
  Load(request);
  EXPECT_EQ(ParcelDownloads(), Texts{});
}

}  // namespace
}  // namespace syncer
