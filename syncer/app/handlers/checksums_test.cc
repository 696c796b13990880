/*
 * Checks when an object counts as safe to open without the server, and how a stored checksum is
 * shown. The helpers call the handlers through the engine of the fixture, and the one for opening
 * also checks the metric that goes with each answer. The first test goes on with the same stored
 * records from step to step, so its order matters: a thread that is refused at first is marked,
 * then gets its section, and at last the disk is full.
 */
#include "syncer/app/handlers/handler_fixture.h"
#include "testing/full_disk.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class ChecksumsTest : public HandlerTest {
 protected:
  bool IsSafe(const std::string& id) {
    // Takes away what earlier calls recorded. Ids are asked about more than once in a test, and an
    // old metric for the same id would spoil the count of one below.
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
  // Nothing is marked yet, so just the guest thread and the temporary id pass.
  EXPECT_EQ(safe(), (Texts{"tttAA000003", "temp:A1"}));
  EXPECT_TRUE(MarkSafe({}));
  // A temporary id and a repeated one do no harm in the list.
  EXPECT_TRUE(MarkSafe({"tttAA000001", "temp:A1", "tttAA000002", "tttAA000004",
                        "dddAB000001", "tttAA000001"}));
  // The first thread is marked too, but its document has no section yet. The fourth has no record
  // at all: for it the mark is enough.
  EXPECT_EQ(safe(), (Texts{"tttAA000002", "tttAA000003", "tttAA000004",
                           "dddAB000001", "temp:A1"}));
  Store<Section>({"id: 'cccAC000001' document_id: 'dddAB000001'"});
  EXPECT_TRUE(IsSafe("tttAA000001"));

  // On a full disk, marking what is marked already still succeeds. A new mark fails, and must not
  // count afterwards either.
  const FullDisk full_disk;
  EXPECT_TRUE(MarkSafe({"tttAA000001"}));
  EXPECT_FALSE(MarkSafe({"tttAA000005"}));
  EXPECT_FALSE(IsSafe("tttAA000005"));
}

TEST_F(ChecksumsTest, ChecksumsAreShownAsText) {
  proto::api::SyncerResponse response;
  *response.mutable_payloads() = Record<Payload>(
      "threads { id: 'tttAA000001' sequence: 7 part_checksum: 5 }");
  EXPECT_TRUE(
      engine_.application->UpdateFromNetwork(response, Source::PARTIAL));
  // The part checksum of the thread, 5, comes back as the hash, with the source that the update
  // was given.
  EXPECT_EQ(ChecksumText("tttAA000001"), "hash: 5\nsource: PARTIAL\n");
  EXPECT_EQ(ChecksumText("tttAA000002"), "<not found>");
}

}  // namespace
}  // namespace syncer
