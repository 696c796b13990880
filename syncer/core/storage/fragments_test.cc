/*
 * Applies fragment collections as text payloads and checks what they leave behind. One test looks
 * at the stored keys and at what the read methods answer, the other at the matches that
 * autocomplete still finds. Both go from adding to a tombstone to a whole deletion, so each step
 * relies on the state that the one before left.
 */
#include "autocomplete.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

class FragmentsTest : public StorageTest {};

TEST_F(FragmentsTest, ACollectionHoldsWhatItDidNotWithdraw) {
  EXPECT_TRUE(
      Apply("fragment_collections { id: 'Thread/all' updated_usec: 7 "
            "  fragments { id: 'f1' updated_usec: 1 } "
            "  fragments { id: 'f2' updated_usec: 2 } "
            "  fragments { id: 'f3' deleted: true } } "
            "fragment_collections { id: 'Thread/all' collection_extra_id: 'x' "
            "  fragments { id: 'f1' updated_usec: 1 } }"));
  // The deleted f3 leaves no key. The part's keys come first because "/" sorts before ">".
  EXPECT_EQ(Keys(),
            (Texts{"fragment/Thread/all/x>/f1", "fragment/Thread/all>/f1",
                   "fragment/Thread/all>/f2", "fragment_collection/Thread/all",
                   "fragment_collection/Thread/all/x"}));
  std::vector<proto::fragments::CollectionData> collections;
  storage()->ReadFragmentCollections(&collections);
  // Two are stored, and three root collections that are not stored are added after them with time
  // 0.
  ASSERT_EQ(collections.size(), 5u);
  EXPECT_EQ(collections[0].updated_usec(), 7);
  EXPECT_EQ(collections[2].ShortDebugString(),
            "fragment_collection_id: \"Company/thread/all\" updated_usec: 0");

  // The tombstone reaches the part too: f1 goes from both, as 1 < 2, while f2 stays, as 2 is not
  // below 2. The collection without an id is skipped; its prefix would match every fragment.
  EXPECT_TRUE(
      Apply("fragment_collections { id: 'Thread/all' tombstone_usec: 2 } "
            "fragment_collections { deleted: true }"));
  std::map<std::string, proto::fragments::Fragment> fragments;
  storage()->ReadFragments("fragment/", &fragments);
  ASSERT_EQ(fragments.size(), 1u);
  EXPECT_EQ(fragments.begin()->first, "fragment/Thread/all>/f2");
  EXPECT_TRUE(Apply("fragment_collections { id: 'Thread/all' deleted: true }"));
  // Deleting a collection removes the fragments of its parts, but only its own collection key.
  EXPECT_EQ(Keys(), Texts{"fragment_collection/Thread/all/x"});
}

TEST_F(FragmentsTest, WhatACollectionWithdrawsIsNotFoundAnyMore) {
  std::string fragments;
  for (const std::string number : {"1", "2", "3"}) {
    fragments += "fragments { id: 'tr:" + number + "' updated_usec: " + number +
                 " tavrel_record { id: 'tr:" + number + "' name: 'Deal' } } ";
  }
  const auto found_after = [this](const std::string& collection) {
    EXPECT_TRUE(Apply("fragment_collections { id: 'TavrelRecord/all' " +
                      collection + " }"));
    return data_.local_indexes->autocomplete()->CountMatches(
        "deal", proto::autocomplete::TAVREL_RECORD);
  };
  EXPECT_EQ(found_after(fragments), 3);
  // Only the fragment with time 1 is below the tombstone.
  EXPECT_EQ(found_after("tombstone_usec: 2"), 2);
  EXPECT_EQ(data_.Keys("fragment_collection/"),
            Texts{"fragment_collection/TavrelRecord/all"});
  EXPECT_EQ(found_after("deleted: true"), 0);
}

}  // namespace
}  // namespace syncer
