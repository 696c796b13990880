/*
 * Saves snapshots of exact sizes under a limit of 100 bytes and checks the total, the metadata,
 * what is left of each document and the metrics. The clock is moved by hand, so that every
 * snapshot gets a time of its own.
 */
#include "syncer/core/base/bytes.h"
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

constexpr char kSizeKey[] = "local-document-snapshots-storage-size/";

class SnapshotsTest : public testing::Test {
 protected:
  // Saves one of this size in bytes, a microsecond after the last.
  bool Save(const std::string& document_id, size_t size) {
    clock_.Advance(0.000001);
    LocalDocumentSnapshot snapshot;
    // The field's tag and length take one byte each while the text is under 128 bytes, hence the
    // 2; the check below holds this to be so.
    snapshot.set_dom(std::string(size - 2, 'a'));
    CHECK(ToBytes(snapshot).size() == size);
    return data_.storage->SaveLocalDocumentSnapshot(document_id, snapshot, "1",
                                                    nullptr);
  }

  // The sizes of what is stored, oldest first.
  std::vector<size_t> Sizes(const std::string& document_id) {
    LocalDocumentSnapshots snapshots;
    data_.storage->ReadLocalDocumentSnapshots(document_id, &snapshots);
    std::vector<size_t> sizes;
    for (const auto& snapshot : snapshots.snapshots()) {
      sizes.push_back(snapshot.dom().size() + 2);
    }
    return sizes;
  }

  // The value of an argument of the last metric.
  std::string Last(const std::string& argument) {
    return data_.delegate.metrics.back().second[argument];
  }

  SettableClock clock_{1000};
  LocalData data_{leveldb::Env::Default(), /*snapshot_storage_limit=*/100};
};

TEST_F(SnapshotsTest, TheOldestMakeRoom) {
  EXPECT_FALSE(Save("d1", 101));
  EXPECT_EQ(Last("error"), "snapshot too big");
  // The refusal comes before any write, so not even a total is stored.
  EXPECT_EQ(data_.Keys("local-"), std::vector<std::string>());

  EXPECT_TRUE(Save("d1", 30));
  EXPECT_TRUE(Save("d2", 40));
  EXPECT_TRUE(Save("d1", 30));
  EXPECT_EQ(data_.Value(kSizeKey), "100");
  EXPECT_TRUE(Save("d1", 50));
  EXPECT_EQ(data_.Value(kSizeKey), "80");
  EXPECT_EQ(Sizes("d1"), (std::vector<size_t>{30, 50}));
  EXPECT_EQ(Sizes("d2"), std::vector<size_t>());
  EXPECT_EQ(data_.Keys("local-document-snapshots-metadata/").size(), 2u);
  const auto& metrics = data_.delegate.metrics;
  // The last metric but one: the save reports itself after the cleaning.
  EXPECT_EQ(metrics[metrics.size() - 2].second,
            (TestDelegate::Arguments{{"info", "storage clean"},
                                     {"from_size", "150"},
                                     {"to_size", "80"},
                                     {"snapshot_ms", "1"}}));
  // 80 and 100 make 180; without the 30 and the 50 the total is exactly the limit, which is
  // allowed.
  EXPECT_TRUE(Save("d1", 100));
  EXPECT_EQ(Sizes("d1"), std::vector<size_t>{100});
}

TEST_F(SnapshotsTest, ALostOrWrongTotalIsCountedAnew) {
  EXPECT_TRUE(Save("d1", 30));
  EXPECT_TRUE(Save("d1", 40));
  // The recount finds 30 + 40 and the save adds 10: 80, then 90, then 100. The fourth time 110 is
  // over the limit, the oldest 30 goes, and 80 is left.
  const std::pair<const char*, const char*> totals[] = {
      {"", "80"}, {"x", "90"}, {"-1", "100"}, {"99999999999999999999", "80"}};
  for (const auto& [wrong, right] : totals) {
    data_.db->Put(kSizeKey, wrong);
    EXPECT_TRUE(Save("d2", 10));
    EXPECT_EQ(data_.Value(kSizeKey), right) << wrong;
  }
}

TEST_F(SnapshotsTest, PurgingDeletesAll) {
  EXPECT_TRUE(Save("d1", 30));
  EXPECT_TRUE(Save("d2", 40));
  EXPECT_TRUE(data_.storage->PurgeLocalDocumentSnapshots());
  EXPECT_EQ(data_.Keys("local-"), std::vector<std::string>());
  EXPECT_TRUE(Save("d1", 100));
}

}  // namespace
}  // namespace syncer
