/*
 * Checks the byte encodings of sort keys by themselves, and then Index on the store of a
 * LocalData. The store tests fill a batch through the static writers, write it to the database,
 * and only then read, since Index reads the database and not the batch. They look at the ids
 * returned, at the raw keys left in the store and at what the change set has recorded.
 */
#include "syncer/core/lists/index.h"

#include <gtest/gtest.h>

#include <limits>

#include "testing/local_data.h"

namespace syncer {
namespace {

using Ids = std::vector<std::string>;
using Entries = std::vector<std::pair<std::string, std::string>>;

TEST(IndexTest, NumbersSortByTheirBytes) {
  // The length is given because the text has zero bytes, at which a plain literal would end.
  // Descending turns all bits round, so 1 ends in fe.
  EXPECT_EQ(EncodeOrderedInt64(1, false), std::string("\0\0\0\0\0\0\0\x01", 8));
  EXPECT_EQ(EncodeOrderedInt64(1, true), "\xff\xff\xff\xff\xff\xff\xff\xfe");
  // Negative values don't sort by their size, but they must still come back unchanged in both
  // directions.
  for (const int64_t value : {int64_t{0}, int64_t{-1}, int64_t{0x0102030405},
                              std::numeric_limits<int64_t>::min()}) {
    for (const bool descending : {false, true}) {
      EXPECT_EQ(
          DecodeOrderedInt64(EncodeOrderedInt64(value, descending), descending),
          value);
    }
  }
  // One byte too few and one too many: both give 0.
  EXPECT_EQ(DecodeOrderedInt64("1234567", false), 0);
  EXPECT_EQ(DecodeOrderedInt64("123456789", true), 0);

  const double infinity = std::numeric_limits<double>::infinity();
  // Each number must sort before its right neighbour, so the array has to go from the largest to
  // the smallest. The tiny values on both sides of 0 test the seam between the signs.
  const double falling[] = {infinity, 2.5,     1,  1e-300,
                            0,        -1e-300, -1, -infinity};
  for (size_t i = 1; i < std::size(falling); ++i) {
    EXPECT_LT(EncodeOrderedDouble(falling[i - 1]),
              EncodeOrderedDouble(falling[i]))
        << falling[i];
  }
  // The bits of 2.5 are 4004 and zeros; setting the top bit gives c004, and turning all bits round
  // for the descending order gives 3ffb and ones.
  EXPECT_EQ(EncodeOrderedDouble(2.5), "\x3f\xfb\xff\xff\xff\xff\xff\xff");
  // The bits of -1 are bff0 and zeros; their negation is 4010 and zeros, and turned round that is
  // bfef and ones.
  EXPECT_EQ(EncodeOrderedDouble(-1), "\xbf\xef\xff\xff\xff\xff\xff\xff");
  // -0.0 has only the sign bit, which negation leaves as it is, and 0.0 gets the same bit set.
  // Both zeros thus share one key.
  EXPECT_EQ(EncodeOrderedDouble(0.0), EncodeOrderedDouble(-0.0));
}

TEST(IndexTest, ListsIdsInTheOrderOfTheirKeys) {
  LocalData data;
  Changes changes(Changes::SERVER);
  leveldb::WriteBatch batch;
  // Id and sort key both hold "#", so the key ends in "b##id#2". ReadEntries must cut off the id
  // by its length, 4 and one for the separator, to get "b#" back.
  Index::Write(&batch, &changes, "Test/a", "id#2", "b#", false);
  Index::Write(&batch, &changes, "Test/a", "id1", "b", false);
  Index::Write(&batch, &changes, "Test/a", "id0", "", false);
  // Nothing is stored for this id, yet the removal is recorded in the change set like a written
  // entry.
  Index::Write(&batch, &changes, "Test/a", "gone", "a", true);
  Index::Write(&batch, &changes, "Test/a/child", "id3", "x", false);
  Index::Write(&batch, &changes, "Test/ab", "id4", "x", false);
  ASSERT_TRUE(data.db->Write(&batch).ok());
  // id3 is missing, because changes are recorded under the exact name "Test/a/child", while
  // reading goes by the prefix.
  EXPECT_EQ(changes.GetIndexIds("Test/a"),
            (std::set<std::string>{"id#2", "id0", "id1", "gone"}));

  // What continues the name belongs to it.
  Entries entries;
  data.index->ReadEntries("Test/a", &entries);
  EXPECT_EQ(
      entries,
      (Entries{{"id0", ""}, {"id#2", "b#"}, {"id1", "b"}, {"id3", "child/x"}}));
  // After the prefix the keys go on with "#id0", "b##id#2", "b#id1" and "child/x#id3". "#" sorts
  // before letters, which puts id#2 before id1.
  EXPECT_EQ(data.Ids("Test/a"), (Ids{"id0", "id#2", "id1", "id3"}));
  for (const auto& [name, expected] : std::map<std::string, Ids>{
           {"Test/a", {"id3", "id1", "id#2"}},  // stops there
           {"Test/ab", {"id4"}},                // the last of the store
           {"Test/b", {}}}) {
    Ids ids;
    data.index->ReadBackwards(name, [&ids](const std::string& id) {
      ids.push_back(id);
      return ids.size() < 3;
    });
    EXPECT_EQ(ids, expected) << name;
    EXPECT_EQ(data.index->Last(name), ids.empty() ? "" : ids[0]) << name;
  }
  EXPECT_EQ(data.index->First("Test/a"), "id0");
  EXPECT_EQ(data.index->First("Test/b"), "");
  EXPECT_TRUE(data.index->HasEntries("Test"));
  EXPECT_FALSE(data.index->HasEntries("Test/b"));

  batch.Clear();
  // Clear takes a bare prefix and adds no slash. Without the one at the end "Test/ab" would be
  // deleted too.
  data.index->Clear(&batch, "Test/a/");
  ASSERT_TRUE(data.db->Write(&batch).ok());
  EXPECT_EQ(data.Keys("index/"), Ids{"index/Test/ab/x#id4"});
  batch.Clear();
  data.index->ClearAll(&batch);
  ASSERT_TRUE(data.db->Write(&batch).ok());
  EXPECT_EQ(data.Keys("index/"), Ids{});
}

TEST(IndexTest, ReplacesTheIdInNames) {
  LocalData data;
  Changes changes(Changes::SERVER);
  leveldb::WriteBatch batch;
  Index::Write(&batch, &changes, "Message/old", "m1", "2", false);
  Index::Write(&batch, &changes, "Message/old", "m2", "1", false);
  // "older" begins with "old" but is another name, so its entry has to stay where it is.
  Index::Write(&batch, &changes, "Message/older", "m3", "1", false);
  ASSERT_TRUE(data.db->Write(&batch).ok());
  batch.Clear();
  data.index->ReplaceId(&batch, "old", "new", {"Message", "Member"}, &changes);
  ASSERT_TRUE(data.db->Write(&batch).ok());
  EXPECT_EQ(data.Keys("index/"),
            (Ids{"index/Message/new/1#m2", "index/Message/new/2#m1",
                 "index/Message/older/1#m3"}));
  ChangesData serialized;
  changes.Serialize(&serialized);
  // "Member" had no entries, but its change of name is recorded all the same. It comes first
  // although it was given second.
  ASSERT_EQ(serialized.index_temp_ids_size(), 2);
  EXPECT_EQ(serialized.index_temp_ids(0).temp_id(), "Member/old");
  EXPECT_EQ(serialized.index_temp_ids(0).real_id(), "Member/new");
}

TEST(IndexTest, TellsWhichHaveSortKeys) {
  EXPECT_TRUE(Index::HasSortKeys("Thread/all"));
  // These two are recognised by the beginning of their names, whatever id follows.
  EXPECT_TRUE(Index::HasSortKeys("Thread/workgroup/wwwAR000001"));
  EXPECT_TRUE(Index::HasSortKeys("Message/reply-chain/tttAA000001"));
  EXPECT_FALSE(Index::HasSortKeys("Thread/starred"));
  EXPECT_FALSE(Index::HasSortKeys("Message/tttAA000001"));
}

}  // namespace
}  // namespace syncer
