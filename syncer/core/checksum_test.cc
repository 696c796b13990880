/*
 * Feeds Checksum with small records and receipts, then checks the entries it leaves in the store
 * under checksum/ and what it puts into requests for the server. Update and WriteReceipt of the
 * fixture bring data in; RootEntry reads the stored bytes back, while Roots goes through a
 * request, so a root can have an entry and still be absent from Roots. Checksum::Update only fills
 * a batch, which has to be written before its effect can be read. Where stored records matter too,
 * the tests go through ApplyPayload of the storage.
 */
#include "syncer/core/checksum.h"

#include <gtest/gtest.h>

#include "api.pb.h"
#include "syncer/core/base/bytes.h"
#include "testing/local_data.h"
#include "testing/log_lines.h"
#include "testing/record.h"

namespace syncer {
namespace {

using Strings = std::vector<std::string>;

constexpr char kThread[] = "tttAA000001";
constexpr char kMessage[] = "mmmAD000001";

class ChecksumTest : public testing::Test {
 protected:
  // Writes the entries of a record that the server sent.
  template <typename T>
  void Update(T record, const std::string& id, uint64_t part_checksum) {
    record.set_id(id);
    // Checksum::Update demands a root id and a sequence other than 0, so both are set here for
    // whatever record a test passes. With id kThread the record is its own root.
    record.set_root_id(kThread);
    record.set_sequence(1);
    record.set_part_checksum(part_checksum);
    leveldb::WriteBatch batch;
    checksum().Update(&batch, Type::Get(record), record, Source::PARTIAL);
    // A fatal assertion leaves only this helper; the calling test goes on.
    ASSERT_TRUE(data_.db->Write(&batch).ok());
  }

  Checksum& checksum() { return *data_.checksum; }

  void WriteReceipt(const std::string& root_id) {
    proto::api::RootData root_data;
    root_data.set_root_id(root_id);
    root_data.mutable_receipt()->set_version(7);
    EXPECT_TRUE(checksum().WriteRootReceipt(root_data, &changes_));
  }

  ChecksumValue RootEntry() const {
    ChecksumValue value;
    // A partial parse accepts an entry in which required fields are not set.
    value.ParsePartialFromString(
        data_.Value(std::string("checksum/root/") + kThread));
    return value;
  }

  // "id version" of every root that the server is told of.
  Strings Roots() {
    proto::api::ChecksumRequest request;
    checksum().AddAllRootData(&request);
    EXPECT_TRUE(request.use_receipt() && request.eliminate_checksums());
    Strings roots;
    for (const auto& root : request.root_data()) {
      // A root without a receipt reads as version 0, the protobuf default, so "tttAA000001 0"
      // means that no receipt is sent.
      roots.push_back(root.root_id() + " " +
                      std::to_string(root.receipt().version()));
    }
    return roots;
  }

  static Checksum::Ids MakeIds(const Strings& ids) {
    return {ids.begin(), ids.end()};
  }

  LocalData data_;
  Changes changes_{Changes::SERVER};
};

TEST_F(ChecksumTest, WritesTheEntriesOfARecord) {
  Update(Thread(), kThread, 5);
  EXPECT_EQ(data_.Keys(), (Strings{"checksum/fresh/tttAA000001",
                                   "checksum/object/tttAA000001",
                                   "checksum/root/tttAA000001"}));
  // The length is passed because the value has NUL bytes, at which a string made from the bare
  // literal would end.
  EXPECT_EQ(data_.Value("checksum/object/tttAA000001"),
            std::string("\x09\x05\0\0\0\0\0\0\0\x58\x01", 11));
  EXPECT_EQ(data_.Value("checksum/root/tttAA000001"), "");

  LogLines log;
  Section antimatter;
  antimatter.set_is_antimatter_section(true);
  antimatter.set_thread_id(kThread);
  Update(antimatter, "sssAC000001", 9);
  Update(Message(), kMessage, 0);
  // A part checksum of zero is logged but stored all the same: the lookup below finds 0 for the
  // message. The antimatter section logs no error, and its 9 does not replace the thread's 5.
  EXPECT_EQ(log.errors(), Strings{"part_checksum for mmmAD000001 is zero"});
  // The map is filled beforehand to show that results are merged into it: the thread's 1 becomes
  // 5, "other" keeps its 2, and the two ids without an entry add no key.
  std::map<std::string, uint64_t> hashes = {{kThread, 1}, {"other", 2}};
  checksum().ReadObjectHashes(
      MakeIds({kThread, kMessage, "s:R;C", "mmmAD000002"}), &hashes);
  EXPECT_EQ(hashes, (std::map<std::string, uint64_t>{
                        {kThread, 5}, {kMessage, 0}, {"other", 2}}));

  Message message;
  message.set_id(kMessage);
  message.set_root_id(kThread);
  leveldb::WriteBatch batch;
  EXPECT_TRUE(checksum().Tombstone(&batch, Type::Get(message), message));
  // The batch must be written before the second call, since until then the store still has the
  // entry and there would be nothing to tell the calls apart.
  ASSERT_TRUE(data_.db->Write(&batch).ok());
  EXPECT_FALSE(checksum().Tombstone(&batch, Type::Get(message), message));
  ChecksumValue value;
  EXPECT_FALSE(checksum().ReadObjectChecksum(kMessage, &value));
}

TEST_F(ChecksumTest, ARootKeepsItsReceiptUntilItIsMarked) {
  Thread deleted_guest;
  deleted_guest.set_deleted(true);
  deleted_guest.set_is_guest(true);
  Update(deleted_guest, kThread, 5);
  WriteReceipt(kThread);
  // The receipt is stored, yet the root is held back from the server while its entry is marked
  // both as deleted and as a guest's.
  EXPECT_TRUE(RootEntry().deleted());
  EXPECT_TRUE(Roots().empty());

  // Another record of the root keeps the first flag and loses the second.
  Update(Message(), kMessage, 5);
  EXPECT_TRUE(RootEntry().deleted());
  EXPECT_EQ(Roots(), Strings{"tttAA000001 7"});
  // Only the root's own record, here a thread that is not deleted, takes the deleted flag back.
  // The receipt survives this.
  Update(Thread(), kThread, 5);
  EXPECT_FALSE(RootEntry().deleted());
  EXPECT_TRUE(RootEntry().has_receipt());

  // A record that carries the marker in place of a part checksum makes the root lose its receipt,
  // so the next request names the root without one. An ordinary checksum afterwards does not bring
  // the receipt back; it takes a new one from the server.
  Update(Message(), kMessage, CHECKSUM_MARKER_);
  EXPECT_EQ(Roots(), Strings{"tttAA000001 0"});
  Update(Message(), kMessage, 5);
  EXPECT_FALSE(RootEntry().has_receipt());

  WriteReceipt(kThread);
  checksum().ClearRootReceipt(kThread, &changes_);
  EXPECT_FALSE(RootEntry().has_receipt());
  EXPECT_FALSE(changes_.leveldb_write_error());
}

TEST_F(ChecksumTest, AsksForRootsByReceipt) {
  WriteReceipt("fffAO000001");
  WriteReceipt(kThread);
  // Root data without a root id counts as success and adds no root to the list.
  EXPECT_TRUE(checksum().WriteRootReceipt(proto::api::RootData(), &changes_));
  EXPECT_EQ(Roots(), (Strings{"fffAO000001 7", "tttAA000001 7"}));
  checksum().AddDestroyedRootIds(MakeIds({"fffAO000001", kThread}));
  checksum().RemoveDestroyedRootIds(MakeIds({kThread}));
  EXPECT_EQ(Roots(), Strings{"tttAA000001 7"});

  proto::api::ChecksumRequest request;
  // Roots named by the caller are added in the given order without a filter: an unknown one comes
  // without a receipt, and the destroyed one, which AddAllRootData leaves out, comes with its 7.
  checksum().AddRootData(&request, MakeIds({"unknown", "fffAO000001"}));
  ASSERT_EQ(request.root_data_size(), 2);
  EXPECT_EQ(request.root_data(0).root_id(), "unknown");
  EXPECT_FALSE(request.root_data(0).has_receipt());
  EXPECT_EQ(request.root_data(1).receipt().version(), 7);
  proto::api::ObjectRequest object_request;
  checksum().FillObjectRequest(kThread, &object_request);
  EXPECT_EQ(object_request.id(), kThread);
  EXPECT_TRUE(object_request.use_receipt());
  EXPECT_EQ(object_request.receipt().version(), 7);
}

TEST_F(ChecksumTest, MarksOutliveTheProcess) {
  EXPECT_FALSE(checksum().IsRootIdSafeToOpen(kThread));
  EXPECT_TRUE(checksum().MarkRootIdSafeToOpen(kThread));
  Update(Message(), kMessage, 5);
  // Safe to open and opened are separate marks; the first does not imply the second.
  EXPECT_FALSE(checksum().HasOpened(kThread));
  EXPECT_TRUE(checksum().MarkOpened(kThread));
  data_.Reopen();
  EXPECT_TRUE(checksum().IsRootIdSafeToOpen(kThread));
  EXPECT_TRUE(checksum().HasOpened(kThread));

  leveldb::WriteBatch batch;
  // The mark counts in memory at once, but this batch is not written. So the key list at the end
  // has only the thread, and this mark would be gone after a restart.
  checksum().MarkRootIdSafeToOpen("fffAO000001", &batch);
  EXPECT_TRUE(checksum().IsRootIdSafeToOpen("fffAO000001"));
  EXPECT_TRUE(checksum().PromoteFreshRoots(&changes_));
  EXPECT_TRUE(data_.Keys("checksum/fresh/").empty());
  EXPECT_EQ(data_.Keys("checksum/safe/"), Strings{"checksum/safe/tttAA000001"});
}

TEST_F(ChecksumTest, WhatArrivedIsSafeToOpenOncePromoted) {
  // The arrival of a record alone leaves just a mark under checksum/fresh/. PromoteFreshRoots
  // turns it into a safe one.
  Update(Message(), kMessage, 5);
  EXPECT_FALSE(checksum().IsRootIdSafeToOpen(kThread));
  EXPECT_TRUE(checksum().PromoteFreshRoots(&changes_));
  EXPECT_TRUE(checksum().IsRootIdSafeToOpen(kThread));
}

// No checksums cover them, so they need no sequence.
TEST_F(ChecksumTest, ElementsAndOverlaysAreStoredWithoutEntries) {
  const auto payload = Record<Payload>(
      "element_configs { id: 'eeeAj000001' } "
      "tavrel_records { id: 'tr:00001' sequence: 1 } "
      "user_document_overlays { id: 'oooAi000001' }");
  ASSERT_TRUE(data_.storage->ApplyPayload(payload, &changes_, Source::PARTIAL));
  EXPECT_EQ(data_.Keys("object/").size(), 3u);
  EXPECT_EQ(data_.Keys("checksum/"), Strings());
}

TEST_F(ChecksumTest, VerifyFindsEveryDifference) {
  Payload payload;
  for (const char* id : {"mmmAD000001", "mmmAD000002", "mmmAD000003"}) {
    Message* message = payload.add_messages();
    message->set_id(id);
    message->set_thread_id(kThread);
    message->set_root_id(kThread);
    message->set_sequence(1);
    message->set_part_checksum(5);
  }
  ASSERT_TRUE(data_.storage->ApplyPayload(payload, &changes_, Source::PARTIAL));
  EXPECT_TRUE(checksum().Verify(data_.storage.get(), ""));

  // Three kinds of damage: the first message gets hash 6 where its record says 5, a fourth id gets
  // an entry without a record, and the second message loses its entry.
  ChecksumValue other;
  other.set_hash(6);
  data_.db->Put("checksum/object/mmmAD000001", ToBytes(other));
  data_.db->Put("checksum/object/mmmAD000004", ToBytes(other));
  leveldb::WriteBatch batch;
  batch.Delete("checksum/object/mmmAD000002");
  data_.db->Write(&batch);
  LogLines log;
  EXPECT_FALSE(checksum().Verify(data_.storage.get(), "mmm"));
  // The order is part of the check: differences at existing entries come first, by id, and the
  // record without an entry comes last, although its id is lower than the fourth.
  EXPECT_EQ(log.warnings(),
            (Strings{"Mismatched part checksum for mmmAD000001: computed "
                     "hash: 5 but found hash: 6 in storage",
                     "Extra part checksum in storage with none computed for "
                     "mmmAD000004 hash: 6",
                     "Missing part checksum for mmmAD000002, computed hash: "
                     "5"}));
  // The prefix limits the comparison to the one message that was left alone, so the differences
  // elsewhere do not count.
  EXPECT_TRUE(checksum().Verify(data_.storage.get(), "mmmAD000003"));
}

}  // namespace
}  // namespace syncer
