/*
 * Checks that a rewrite marks just the records that the callback selects, steps over a damaged
 * value, and answers false when the disk cannot be read.
 */
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

class ResyncTest : public StorageTest {};

TEST_F(ResyncTest, RewrittenRecordsAreSentAgain) {
  EXPECT_TRUE(
      Apply("companies { id: 'cccAc000001' root_id: 'cccAc000001' sequence: 1 "
            "part_checksum: 5 } "
            "companies { id: 'cccAc000002' root_id: 'cccAc000002' sequence: 1 "
            "part_checksum: 5 }"));
  // A lone 0xff is the start of a varint that never ends, so parsing fails: the scan logs it once
  // and goes on.
  data_.db->Put("object/c/damaged", "\xff");
  EXPECT_TRUE(storage()->RewriteObjectsOfType(
      proto::id::COMPANY, [](const AnyRecord& record) {
        return static_cast<const Company&>(record).id() == "cccAc000002";
      }));
  EXPECT_EQ(storage()->Read<Company>("cccAc000001")->part_checksum(), 5u);
  const auto company = storage()->Read<Company>("cccAc000002");
  EXPECT_EQ(company->part_checksum(), 666u);
  EXPECT_EQ(company->modality(), 666u);
  EXPECT_EQ(data_.Value("object/c/damaged"), "\xff");
  EXPECT_EQ(log_.errors().size(), 1u);

  ReopenUnread();
  env_.fails_reads = true;
  EXPECT_FALSE(storage()->RewriteObjectsOfType(proto::id::COMPANY));
}

}  // namespace
}  // namespace syncer
