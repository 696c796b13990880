#include "syncer/app/handlers/handler_fixture.h"
#include "syncer/core/storage/keys.h"
#include "testing/full_disk.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class ChecksumsTest : public HandlerTest {
 protected:
  bool IsSafe(const std::string& id) {
    engine_.Metrics();
    IsSafeToOpen_Request request;
    IsSafeToOpen_Response response;
    request.set_object_id(id);
    EXPECT_TRUE(engine_.Call(&Handlers::IsSafeToOpen, request, &response));
    const auto metrics = engine_.Metrics();
    EXPECT_EQ(std::ranges::count(metrics,
                                 Engine::Metric{response.safe_to_open()
                                                    ? "available_offline"
                                                    : "not_available_offline",
                                                {{"object_id", id}}}),
              1);
    return response.safe_to_open();
  }

  bool MarkSafe(const Texts& ids) {
    MarkRootIdsSafeToOpen_Request request;
    request.mutable_root_ids()->Assign(ids.begin(), ids.end());
    return engine_.Call(&Handlers::MarkRootIdsSafeToOpen, request);
  }

  bool IsDirty() {
    DatabaseIsDirty_Response response;
    EXPECT_TRUE(engine_.Call(&Handlers::DatabaseIsDirty,
                             DatabaseIsDirty_Request(), &response));
    return response.is_dirty();
  }

  std::string ChecksumText(const std::string& id) {
    DebugChecksumData_Request request;
    DebugChecksumData_Response response;
    request.set_object_id(id);
    EXPECT_TRUE(engine_.Call(&Handlers::DebugChecksumData, request, &response));
    return response.checksum_text();
  }
};

TEST_F(ChecksumsTest, WhatIsSafeToOpen) {
  Store<Thread>({"id: 'tttAA000001' document_id: 'dddAB000001'",
                 "id: 'tttAA000002'", "id: 'tttAA000003' is_guest: true"});
  const auto safe = [this] {
    Texts ids;
    for (const char* id : {"tttAA000001", "tttAA000002", "tttAA000003",
                           "tttAA000004", "dddAB000001", "temp:A1", "x"}) {
      if (IsSafe(id)) ids.push_back(id);
    }
    return ids;
  };
  EXPECT_EQ(safe(), (Texts{"tttAA000003", "temp:A1"}));
  EXPECT_TRUE(MarkSafe({}));
  EXPECT_TRUE(MarkSafe({"tttAA000001", "temp:A1", "tttAA000002", "tttAA000004",
                        "dddAB000001", "tttAA000001"}));
  EXPECT_EQ(safe(), (Texts{"tttAA000002", "tttAA000003", "tttAA000004",
                           "dddAB000001", "temp:A1"}));
  Store<Section>({"id: 'cccAC000001' document_id: 'dddAB000001'"});
  EXPECT_TRUE(IsSafe("tttAA000001"));

  const FullDisk full_disk;
  EXPECT_TRUE(MarkSafe({"tttAA000001"}));
  EXPECT_FALSE(MarkSafe({"tttAA000005"}));
  EXPECT_FALSE(IsSafe("tttAA000005"));
}

TEST_F(ChecksumsTest, UnsavedEditsMakeTheDatabaseDirty) {
  EXPECT_FALSE(IsDirty());
  Store<Thread>({"id: 'tttAA000001' dirty: 6"});
  EXPECT_TRUE(IsDirty());
  Save();
  EXPECT_FALSE(IsDirty());
  // Cells are marked apart.
  EXPECT_TRUE(engine_.database->storage()
                  ->db()
                  ->Put(DirtyChunkKey("tttAA000001", "cccAC000001"), "")
                  .ok());
  EXPECT_TRUE(IsDirty());
}

TEST_F(ChecksumsTest, ChecksumsAreShownAsText) {
  proto::api::SyncerResponse response;
  *response.mutable_payloads() = Record<Payload>(
      "threads { id: 'tttAA000001' sequence: 7 part_checksum: 5 }");
  EXPECT_TRUE(
      engine_.application->UpdateFromNetwork(response, Source::PARTIAL));
  EXPECT_EQ(ChecksumText("tttAA000001"), "hash: 5\nsource: PARTIAL\n");
  EXPECT_EQ(ChecksumText("tttAA000002"), "<not found>");
}

TEST_F(ChecksumsTest, ARootLosesItsReceipt) {
  Changes changes(Changes::SERVER);
  EXPECT_TRUE(engine_.database->ApplySyncerResponse(
      Record<proto::api::SyncerResponse>(
          "payloads { threads { id: 'tttAA000001' sequence: 1 "
          "part_checksum: 5 } } "
          "group_marker_updates { root_id: 'tttAA000001' receipt { } }"),
      &changes, Source::CHECKSUM));
  const auto has_receipt = [this] {
    proto::api::ChecksumRequest request;
    engine_.database->FillReceiptChecksumRequest(&request);
    return request.root_data(0).has_receipt();
  };
  ClearReceipt_Request request;
  EXPECT_TRUE(engine_.Call(&Handlers::ClearReceipt, request));
  EXPECT_TRUE(has_receipt());
  request.set_root_id("tttAA000001");
  EXPECT_TRUE(engine_.Call(&Handlers::ClearReceipt, request));
  EXPECT_FALSE(has_receipt());
}

}  // namespace
}  // namespace syncer
