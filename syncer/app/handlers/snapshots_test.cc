/*
 * Saves two snapshots of one document through the handlers and reads them back in order, then
 * reads a document that has none. The test's clock is moved between the two saves, because the
 * times that come back are the engine's and not those of the requests.
 */
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

TEST_F(HandlerTest, SnapshotsComeBackInTheOrderOfSaving) {
  SaveLocalDocumentSnapshot_Request save;
  save.set_document_id("dddAB000001");
  save.set_snapshot_time_usec(99);  // the engine's own time holds
  save.set_dom("a");
  EXPECT_TRUE(engine_.Call(&Handlers::SaveLocalDocumentSnapshot, save));
  clock_.SetWall(6);
  // The request is used again, so the document and the time of 99 are the same as before.
  save.set_dom("b");
  save.mutable_document_data()->add_sections()->set_id("sssAC000001");
  EXPECT_TRUE(engine_.Call(&Handlers::SaveLocalDocumentSnapshot, save));

  GetLocalDocumentSnapshots_Request get;
  GetLocalDocumentSnapshots_Response response;
  get.set_document_id("dddAB000001");
  EXPECT_TRUE(
      engine_.Call(&Handlers::GetLocalDocumentSnapshots, get, &response));
  // The first snapshot has empty document data, though none was sent, because the handler assigns
  // that field in any case.
  EXPECT_EQ(response.local_document_snapshots().ShortDebugString(),
            "snapshots { document_data { } snapshot_time_usec: 5 dom: \"a\" } "
            "snapshots { document_data { sections { id: \"sssAC000001\" } } "
            "snapshot_time_usec: 6 dom: \"b\" }");

  response.Clear();
  get.set_document_id("dddAB000002");
  EXPECT_TRUE(
      engine_.Call(&Handlers::GetLocalDocumentSnapshots, get, &response));
  // Present but empty is the answer for a document without snapshots.
  EXPECT_TRUE(response.has_local_document_snapshots());
  EXPECT_EQ(response.local_document_snapshots().snapshots_size(), 0);
}

}  // namespace
}  // namespace syncer
