/*
 * Runs the element calls through a test engine, with its real storage and resource store, and
 * checks their responses. Manifests get into storage the way that the server's parcels do: Receive
 * applies one, which leaves it pending, and Store finalizes it as well. Tests of the frame start
 * from the request that the fixture prepares and change single fields of it. Debug gives the
 * stored state as text that can be compared in one piece.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

#include "syncer/app/element_resource_store.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/preferences.h"
#include "testing/engine.h"
#include "testing/handler_text.h"
#include "testing/log_lines.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

constexpr char kElementId[] = "eeeAj000001";

std::string Manifest(const std::string& text) {
  return ToBytes(Record<ElementResourceManifest>(text));
}

class ElementsTest : public testing::Test {
 protected:
  ElementsTest() {
    request_.set_element_config_id(kElementId);
    request_.set_frame_type(GetElementFrame_Request::VIEW_FRAME);
  }

  // Sends a manifest, newer than the last one. Until its files are here, it is
  // a pending one.
  Parcel Receive(const std::string& data) {
    Parcel parcel;
    parcel.set_type(Parcel::ELEMENT_RESOURCE_MANIFEST);
    parcel.set_key(kElementId);
    // Counts up from 1, so the expected texts can name versions '1' and '2'.
    parcel.set_version(std::to_string(++version_));
    parcel.set_data(data);
    Payload payload;
    *payload.add_parcels() = parcel;
    Changes changes(Changes::SERVER);
    EXPECT_TRUE(engine_.database->storage()->ApplyPayload(payload, &changes,
                                                          Source::PARTIAL));
    return parcel;
  }

  // Makes the manifest the current one without its files: Receive alone would leave it pending,
  // where GetElementFrame does not look.
  void Store(const std::string& data) {
    Changes changes(Changes::SERVER);
    EXPECT_TRUE(engine_.database->storage()->FinalizePendingParcel(
        Receive(data), &changes));
  }

  std::string Debug() {
    DebugElementConfig_Request request;
    request.set_element_config_id(kElementId);
    DebugElementConfig_Response response;
    EXPECT_TRUE(
        engine_.Call(&Handlers::DebugElementConfig, request, &response));
    std::string text = HandlerText(response);
    // Single quotes spare the expected texts below their escapes.
    std::replace(text.begin(), text.end(), '"', '\'');
    return text;
  }

  Engine engine_;
  GetElementFrame_Request request_;

 private:
  // gtest makes a new fixture for each test, so the numbers start afresh in each.
  int version_ = 0;
};

// Adds one requirement at a time: nothing is stored, then the config alone, then a manifest parcel
// that cannot be parsed, and finally a good one. Only the last step may succeed.
TEST_F(ElementsTest, FrameNeedsTheElementAndItsManifest) {
  GetElementFrame_Response first;
  EXPECT_FALSE(engine_.Call(&Handlers::GetElementFrame, request_, &first));
  engine_.Store(Record<ElementConfig>("id: 'eeeAj000001'"));
  EXPECT_FALSE(engine_.Call(&Handlers::GetElementFrame, request_, &first));
  Store("no manifest");
  EXPECT_FALSE(engine_.Call(&Handlers::GetElementFrame, request_, &first));
  Store(Manifest("resources_sequence: 1"));
  EXPECT_TRUE(engine_.Call(&Handlers::GetElementFrame, request_, &first));
  EXPECT_NE(first.html(), "");
  EXPECT_NE(first.csp(), "");

  // Files keep their addresses as long as the process runs.
  GetElementFrame_Response second;
  EXPECT_TRUE(engine_.Call(&Handlers::GetElementFrame, request_, &second));
  // Compares the raw pages, so the number in their URLs has to be the same in both calls.
  EXPECT_EQ(first.html(), second.html());
}

TEST_F(ElementsTest, ViewNeedsAVersionOnceElementsHaveThem) {
  engine_.Store(Record<ElementConfig>("id: 'eeeAj000001'"));
  Store(Manifest("resources_sequence: 1"));
  engine_.database->preferences()->SetRolloutFlag("zarn_apps_versioning");
  const LogLines log;
  EXPECT_FALSE(engine_.Call(&Handlers::GetElementFrame, request_));
  EXPECT_EQ(log.errors(),
            std::vector<std::string>{
                "v is a required param when using zarn_apps_versioning"});
  // Zero is the default value, but setting it makes the field present, and that is enough for the
  // check.
  request_.set_version_number(0);
  EXPECT_TRUE(engine_.Call(&Handlers::GetElementFrame, request_));
  request_.clear_version_number();
  // The same request without a version passes for the controller, as the rule is for view frames
  // only.
  request_.set_frame_type(GetElementFrame_Request::CONTROLLER_FRAME);
  EXPECT_TRUE(engine_.Call(&Handlers::GetElementFrame, request_));
}

TEST_F(ElementsTest, ResourcesAreFoundAsFiles) {
  ElementResourceStore* store = engine_.application->element_resource_store();
  ASSERT_TRUE(store->Initialize());
  // A key is made of the version and the path, so version 7 and a.js in the request below lead to
  // '7:a.js' and its hash h1.
  store->MergeHashes(kElementId, {{"7:a.js", "h1"}, {"7:b.js", "h2"}});
  const std::string path = store->LocalFilePath(kElementId, "h1");
  // Only the file for h1 is written. The one for h2 stays away to give a resource that is known
  // but not here.
  std::ofstream(path) << "content";

  GetElementResourceFilePath_Request request;
  request.set_element_config_id(kElementId);
  request.set_version("7");
  request.set_path("a.js");
  GetElementResourceFilePath_Response response;
  EXPECT_TRUE(
      engine_.Call(&Handlers::GetElementResourceFilePath, request, &response));
  EXPECT_EQ(response.file_path(), path);
  // Three ways to fail: b.js has a hash but no file, c.js has no hash, and the last path is empty.
  for (const char* missing : {"b.js", "c.js", ""}) {
    request.set_path(missing);
    EXPECT_FALSE(engine_.Call(&Handlers::GetElementResourceFilePath, request));
  }

  // No manifest was stored, yet manifest_parcel is there and empty, since the handler asks for the
  // field before it reads. The pending parcel has no such trace.
  EXPECT_EQ(Debug(),
            "manifest_parcel { } "
            "resource_hashes { path: '7:a.js' hash: 'h1' "
            "local_file_exists: true } "
            "resource_hashes { path: '7:b.js' hash: 'h2' "
            "local_file_exists: false }");
}

TEST_F(ElementsTest, ManifestsAreShownReadable) {
  Store(Manifest("resources_sequence: 1"));
  // Received but not finalized, so version 1 stays current and version 2 shows up as pending
  // beside it.
  Receive(Manifest("resources_sequence: 2"));
  // The parcels have no data here because it is shown parsed, in the manifest fields next to them.
  EXPECT_EQ(
      Debug(),
      "manifest_parcel { type: ELEMENT_RESOURCE_MANIFEST "
      "key: 'eeeAj000001' version: '1' } manifest { resources_sequence: 1 } "
      "pending_manifest_parcel { type: ELEMENT_RESOURCE_MANIFEST "
      "key: 'eeeAj000001' version: '2' } pending_manifest { "
      "resources_sequence: 2 }");
}

}  // namespace
}  // namespace syncer
