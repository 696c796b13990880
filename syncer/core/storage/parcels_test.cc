/*
 * Drives the parcel methods of the storage against a real sequence of payloads, queued downloads
 * and document writes, and compares the keys left in the store. The tests follow a parcel from
 * wanted to held, a manifest through its pending stage, and a thumbnail until its document is
 * gone. Steps build on the store that earlier steps of the same test left, so their order matters.
 */
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

class ParcelsTest : public StorageTest {
 protected:
  // Takes a plain int, so that a number outside the known types can be passed.
  bool Queue(int type, const std::string& key, const std::string& version) {
    return storage()->QueueParcelDownloads({{type, key, version}});
  }
};

TEST_F(ParcelsTest, OnlyNewerVersionsAreFetched) {
  EXPECT_TRUE(Apply("parcels { key: 'k' version: '9' hash: 5 data: 'a' }"));
  EXPECT_TRUE(Queue(Parcel::THUMBNAIL, "k", "0"));
  EXPECT_TRUE(Queue(Parcel::THUMBNAIL, "k", "9"));
  EXPECT_TRUE(Queue(1, "k", "12"));  // no known type
  // None of the three was queued: "0" and "9" are not newer than the held "9", and the last type
  // is unknown.
  EXPECT_EQ(data_.delegate.parcels_wakes, 0);
  EXPECT_TRUE(Queue(Parcel::THUMBNAIL, "k", "10"));
  EXPECT_TRUE(Queue(Parcel::THUMBNAIL, "k", "12"));
  // Its stored key begins like those of the downloads of "k", which must not be mistaken for it.
  EXPECT_TRUE(Queue(Parcel::THUMBNAIL, "k/10", "1"));
  EXPECT_EQ(data_.delegate.parcels_wakes, 3);

  google::protobuf::RepeatedPtrField<Parcel> downloads;
  EXPECT_TRUE(storage()->ReadParcelDownloads(&downloads));
  ASSERT_EQ(downloads.size(), 3);
  // Keys sort by bytes, so "k/10" comes before "k/10/1" and "k/12". The hash is that of the held
  // version "9".
  EXPECT_EQ(downloads[0].ShortDebugString(),
            "type: THUMBNAIL key: \"k\" version: \"10\" hash: 5");

  // What arrives is not fetched again, nor is anything older.
  Told();
  EXPECT_TRUE(Apply("parcels { key: 'k' version: '11' data: 'b' }"));
  EXPECT_EQ(Told().ShortDebugString(),
            "data { parcels { key: \"k\" version: \"11\" data: \"b\" } }");
  // Version "11" ended the download of "10" but not that of "12", and left the one of the other
  // key alone.
  EXPECT_EQ(Keys(), (Texts{"parcel/data/A/k", "parcel/download/A/k/10/1",
                           "parcel/download/A/k/12"}));
  Parcel parcel;
  EXPECT_TRUE(storage()->ReadParcel(Parcel::THUMBNAIL, "k", &parcel));
  EXPECT_EQ(parcel.ShortDebugString(),
            "type: THUMBNAIL key: \"k\" version: \"11\" data: \"b\"");
  std::vector<Parcel> held;
  EXPECT_TRUE(storage()->ReadParcelsOfType(Parcel::THUMBNAIL, &held));
  ASSERT_EQ(held.size(), 1u);
  EXPECT_EQ(held[0].ShortDebugString(), parcel.ShortDebugString());
}

TEST_F(ParcelsTest, ManifestsWaitToBeProcessed) {
  const std::string manifest = "parcels { type: ELEMENT_RESOURCE_MANIFEST ";
  // Both versions come in one payload, where the older one must not win by being last. The next
  // payload is then measured against the stored "10".
  EXPECT_TRUE(Apply(manifest + "key: 'k' version: '10' data: 'a' }" + manifest +
                    "key: 'k' version: '9' data: 'b' }"));
  EXPECT_TRUE(Apply(manifest + "key: 'k' version: '8' data: 'c' }"));
  std::vector<Parcel> pending;
  EXPECT_TRUE(storage()->ReadPendingParcels(&pending));
  ASSERT_EQ(pending.size(), 1u);
  EXPECT_EQ(pending[0].version(), "10");
  // Counts one wake for each payload, even though the first had two manifests and the second
  // queued nothing.
  EXPECT_EQ(data_.delegate.pending_parcels_wakes, 2);

  Parcel older = pending[0];
  older.set_version("9");
  // Version "9" is not the pending one, so the pending manifest must survive this call.
  EXPECT_FALSE(storage()->FinalizePendingParcel(older, &changes_));
  EXPECT_TRUE(storage()->FinalizePendingParcel(pending[0], &changes_));
  EXPECT_EQ(Keys(), Texts{"parcel/data/C/k"});
  // The held value is the whole pending parcel, type and key included.
  EXPECT_EQ(data_.Value("parcel/data/C/k"), pending[0].SerializeAsString());
  // The first success removed the pending entry, so there is nothing left to finish.
  EXPECT_FALSE(storage()->FinalizePendingParcel(pending[0], &changes_));

  // A type of a newer server would read as THUMBNAIL.
  Payload payload;
  payload.add_parcels()->ParseFromString("\x08\x07\x12\x01x\x2a\x01y");
  EXPECT_TRUE(storage()->ApplyPayload(payload, &changes_, Source::PARTIAL));
  EXPECT_EQ(Keys(), Texts{"parcel/data/C/k"});
}

TEST_F(ParcelsTest, ThumbnailsGoWithTheirDocuments) {
  const auto store = [this] {
    EXPECT_TRUE(
        Apply("parcels { key: 'dddAB000001' version: '1' data: 'a' } "
              "parcels { key: 'dddAB000002' version: '1' data: 'a' }"));
    // Version "2" is newer than the held "1", so there is a download to remove besides the held
    // parcel.
    EXPECT_TRUE(Queue(Parcel::THUMBNAIL, "dddAB000001", "2"));
  };
  const Texts left = {"parcel/data/A/dddAB000002"};
  EXPECT_TRUE(Write(Record<Document>("id: 'dddAB000001' deleted: true"),
                    Record<Document>("id: 'dddAB000002'")));
  store();
  storage()->EnableThumbnailParcels();
  EXPECT_TRUE(storage()->DereferenceDeletedDocumentThumbnails(&changes_));
  EXPECT_EQ(data_.Keys("parcel/"), left);
  store();
  // From here on the write of a deleted document is enough, without a walk over the stored
  // documents.
  EXPECT_TRUE(Write(Record<Document>("id: 'dddAB000001' deleted: true")));
  EXPECT_EQ(data_.Keys("parcel/"), left);
  // A new document that the server refuses.
  EXPECT_TRUE(Write(Record<Document>("id: 'temp:B1' dirty: 1")));
  EXPECT_TRUE(Apply("parcels { key: 'temp:B1' version: '1' data: 'a' }"));
  EXPECT_TRUE(Answer(Claim(), ""));
  EXPECT_EQ(data_.Keys("parcel/"), left);
  EXPECT_EQ(log_.errors().size(), 1u);
  // One that the server withdraws.
  EXPECT_TRUE(
      Apply("documents { id: 'tttAB000001' root_id: 'tttAA000001' sequence: 1 "
            "} parcels { key: 'tttAB000001' version: '1' data: 'a' }"));
  // The thumbnail in `left` and that of the new document.
  EXPECT_EQ(data_.Keys("parcel/").size(), 2u);
  EXPECT_TRUE(storage()->Tombstone(
      Record<proto::id::GroupTombstone>("root_id: 'tttAA000001' "
                                        "group_id_type: DOCUMENT "
                                        "tombstone_type: ALL"),
      &changes_));
  EXPECT_EQ(data_.Keys("parcel/"), left);
}

}  // namespace
}  // namespace syncer
