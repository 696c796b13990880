/*
 * Checks fetching the inbox, dropping the receipt of a root, and the question whether edits are
 * unsaved. Each test brings the engine into a state, through a server function, an applied
 * response or stored records, and then watches how the handler's answer changes.
 */
#include "syncer/app/handlers/handler_fixture.h"
#include "syncer/core/storage/keys.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class SyncingTest : public HandlerTest {
 protected:
  bool IsDirty() {
    DatabaseIsDirty_Response response;
    EXPECT_TRUE(engine_.Call(&Handlers::DatabaseIsDirty,
                             DatabaseIsDirty_Request(), &response));
    return response.is_dirty();
  }
};

TEST_F(SyncingTest, TheInboxIsFetchedAtOnce) {
  const UpdateInbox_Request request;
  // No server function is set yet, so the fetch fails, and the handler reports that.
  EXPECT_FALSE(engine_.Call(&Handlers::UpdateInbox, request));
  engine_.api.on().ZeroPartial = [](const auto&, auto*) { return true; };
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateInbox, request));
}

TEST_F(SyncingTest, ARootLosesItsReceipt) {
  Changes changes(Changes::SERVER);
  // The thread comes as if from the server, together with a receipt for its root, so that there is
  // one to lose.
  EXPECT_TRUE(engine_.database->ApplySyncerResponse(
      Record<proto::api::SyncerResponse>(
          "payloads { threads { id: 'tttAA000001' sequence: 1 "
          "part_checksum: 5 } } "
          "group_marker_updates { root_id: 'tttAA000001' receipt { } }"),
      &changes, Source::CHECKSUM));
  // The receipt is looked up in the checksum request that the database would fill. Index 0 will
  // do, as one root is all that is stored.
  const auto has_receipt = [this] {
    proto::api::ChecksumRequest request;
    engine_.database->FillReceiptChecksumRequest(&request);
    return request.root_data(0).has_receipt();
  };
  ClearReceipt_Request request;
  EXPECT_TRUE(engine_.Call(&Handlers::ClearReceipt, request));
  // Without a root id the handler succeeds and changes nothing.
  EXPECT_TRUE(has_receipt());
  request.set_root_id("tttAA000001");
  EXPECT_TRUE(engine_.Call(&Handlers::ClearReceipt, request));
  EXPECT_FALSE(has_receipt());
}

TEST_F(SyncingTest, UnsavedEditsMakeTheDatabaseDirty) {
  EXPECT_FALSE(IsDirty());
  Store<Thread>({"id: 'tttAA000001' dirty: 6"});
  EXPECT_TRUE(IsDirty());
  // Once the edit is saved, the dirty mark must be gone.
  Save();
  EXPECT_FALSE(IsDirty());
  // Cells are marked apart.
  EXPECT_TRUE(engine_.database->storage()
                  ->db()
                  ->Put(DirtyChunkKey("tttAA000001", "cccAC000001"), "")
                  .ok());
  // The key was put straight into the storage, with no thread marked dirty. It must count as
  // unsaved by itself.
  EXPECT_TRUE(IsDirty());
}

}  // namespace
}  // namespace syncer
