/*
 * Fills a store with a few records and cells and reads them back by ID, by root, by ID prefix and
 * by type. The expected lists also fix the order, which is that of the stored keys, with cells
 * after the other objects. One test checks what is logged when an ID cannot be read, and another
 * which roots count as having unsaved edits.
 */
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

class ReadsTest : public StorageTest {};

TEST_F(ReadsTest, IdsThatCannotBeRead) {
  // An ID that is merely absent fails without a log line, as does a proper navigation ID.
  // Malformed ones, cells and records of another type each leave one line.
  const struct {
    const char* id;
    Texts warnings;
    Texts errors;
  } cases[] = {
      {"tttAA000009", {}, {}},
      {"temp:A9", {}, {}},
      {"navigation:inbox", {}, {}},
      {"navigation:",
       {},
       {"Attempt to read an invalid object ID 'navigation:'"}},
      {"zz:new-kind",
       {},
       {"Attempt to read an invalid object ID 'zz:new-kind'"}},
      {"s:r;c", {"Cell s:r;c should not be read directly."}, {}},
      {"uuuAE000001", {}, {"Attempt to read uuuAE000001 as syncer.Thread"}}};
  // The user has to exist, so that the last case fails for its type and not because nothing is
  // stored.
  EXPECT_TRUE(Write(Record<User>("id: 'uuuAE000001'")));
  for (const auto& c : cases) {
    const LogLines log;
    EXPECT_FALSE(storage()->Read<Thread>(c.id)) << c.id;
    EXPECT_EQ(log.warnings(), c.warnings);
    EXPECT_EQ(log.errors(), c.errors);
  }
  // The replacement is no thread ID, so the read must not follow it.
  data_.db->Put("tempid/temp:A9", "damaged");
  EXPECT_FALSE(storage()->Read<Thread>("temp:A9"));
}

TEST_F(ReadsTest, WalksOverRecords) {
  // An ID with slashes in it, which must come back whole although stored keys use the same sign.
  const std::string view = "tr-v:ooooooooooooooo/rrrrrrrrrrrrrrr/uuuAE000001";
  EXPECT_TRUE(
      Write(Record<Thread>("id: 'tttAA000001' root_id: 'tttAA000001'"),
            Record<Thread>("id: 'tttAA000002'"),
            Record<Section>("id: 'tttAC000001' thread_id: 'tttAA000001'"),
            Record<Section>("id: 'tttAC000002' thread_id: 'tttAA000002'"),
            Record<Section>("id: 'temp:C:ttt1' thread_id: 'tttAA000001'"),
            Record<TavrelRecordView>("id: '" + view + "'"),
            Record<TavrelRecordDescribeView>("id: 'trd-v:a/b/c'")));
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' } "
      "sections { id: 'temp:s:rrrAC000001;temp:C1' alt_rtml: 'a' }"));

  Root root;
  storage()->ReadRoot("tttAA000001", &root);
  Texts elements;
  for (const auto& element : root.elements()) {
    elements.push_back(element.ShortDebugString());
  }
  // The section of the other thread is missing, and so is the cell with a temporary ID. The
  // section with a temporary ID is there.
  EXPECT_EQ(elements,
            (Texts{"id: \"tttAA000001\" id_type: THREAD sequence: 0",
                   "id: \"tttAC000001\" id_type: SECTION sequence: 0",
                   "id: \"temp:C:ttt1\" id_type: SECTION sequence: 0",
                   "id: \"s:rrrAC000001;cccAC000001\" id_type: CELL_SECTION "
                   "sequence: 0"}));

  Texts ids;
  storage()->ForEachObject(
      [&](const Type& type, const leveldb::Slice& id, const AnyRecord& record) {
        EXPECT_EQ(type.id(record), id.ToString());
        ids.push_back(id.ToString());
      },
      "tttA");
  // "temp:C:ttt1" does not begin with "tttA" and is left out. Both cells are in, since for them
  // the prefix is compared with the ID of their thread.
  EXPECT_EQ(ids,
            (Texts{"tttAA000001", "tttAA000002", "tttAC000001", "tttAC000002",
                   "s:rrrAC000001;cccAC000001", "temp:s:rrrAC000001;temp:C1"}));

  Payload payload;
  // Nothing was written for the last two types; loading them must add nothing and do no harm.
  for (const proto::id::Type type :
       {proto::id::THREAD, proto::id::TAVREL_RECORD_VIEW,
        proto::id::TAVREL_RECORD_DESCRIBE_VIEW,
        proto::id::TAVREL_RECORD_DESCRIBE_LAYOUTS_VIEW, proto::id::TASK}) {
    storage()->LoadType(type, &payload);
  }
  EXPECT_EQ(payload.threads_size(), 2);
  EXPECT_EQ(payload.tavrel_record_views(0).id(), view);
  EXPECT_EQ(payload.tavrel_record_describe_views_size(), 1);
  EXPECT_EQ(payload.tavrel_record_describe_layouts_views_size(), 0);
}

TEST_F(ReadsTest, RootsWithUnsavedEdits) {
  EXPECT_EQ(storage()->DirtyRootIds(), std::set<std::string>());
  // The first message is dirty but has a temporary ID, and the last has no edits. Of the three,
  // the second alone makes its root count.
  EXPECT_TRUE(Write(
      Record<Message>("id: 'temp:D1' root_id: 'tttAA000001' dirty: 13"),
      Record<Message>("id: 'mmmAD000001' root_id: 'tttAA000002' dirty: 13"),
      Record<Message>("id: 'mmmAD000002' root_id: 'tttAA000003'")));
  // The thread that the cell edited below belongs to, which thereby becomes the other dirty root.
  thread_id_ = "tttAA000004";
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' }"));
  EXPECT_EQ(storage()->DirtyRootIds(),
            (std::set<std::string>{"tttAA000002", "tttAA000004"}));
}

}  // namespace
}  // namespace syncer
