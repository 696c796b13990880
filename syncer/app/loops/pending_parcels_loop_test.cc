/*
 * Drives the loop pass by pass with a settable clock, a scripted API and a test database, and
 * checks when a manifest is finalized and announced. Receive() puts a manifest into storage, the
 * test names the wait before the next pass, and the results are read from the calls the API saw,
 * the changes the delegate got and the log.
 */
#include "syncer/app/loops/pending_parcels_loop.h"

#include <gtest/gtest.h>

#include <fstream>
#include <utility>
#include <vector>

#include "syncer.pb.h"
#include "syncer/app/element_resource_store.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/storage/keys.h"
#include "testing/full_disk.h"
#include "testing/log_lines.h"
#include "testing/observed_loop.h"
#include "testing/record.h"
#include "testing/recording_delegate.h"
#include "testing/scripted_api.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

class PendingParcelsLoopTest : public testing::Test {
 protected:
  // Stores the manifest of the element "E" as it comes from the server.
  void Receive(const std::string& manifest) {
    Payload payload;
    Parcel* parcel = payload.add_parcels();
    parcel->set_type(Parcel::ELEMENT_RESOURCE_MANIFEST);
    parcel->set_key("E");
    parcel->set_version("1");
    parcel->set_data(ToBytes(Record<ElementResourceManifest>(manifest)));
    Changes changes(Changes::SERVER);
    ASSERT_TRUE(
        database_->storage()->ApplyPayload(payload, &changes, Source::PARTIAL));
  }

  SettableClock clock_{0};
  TemporaryFolder folder_;
  TestDatabase database_;
  ScriptedApi api_;
  RecordingDelegate delegate_;
  ElementResourceStore store_{database_.get(), folder_.path()};
  // Declared last and so destroyed first, as the loop borrows the members above.
  ObservedLoop<PendingParcelsLoop> loop_{&api_, database_.get(), &delegate_,
                                         &store_};
};

TEST_F(PendingParcelsLoopTest, AManifestIsUsedOnceAllItsFilesAreHere) {
  // The hash h1 stands under two names, a script and a style sheet, to show that it is fetched
  // once.
  Receive(R"(js_files { name: "a" hash: "h1" } js_files { name: "b" hash: "h2" }
             css_files { name: "c" hash: "h1" }
             css_files { name: "d" hash: "h3" })");
  bool refused = false;
  api_.on().CdnDownloadHashToPath = [&](const std::string& hash,
                                        const std::string& path) {
    // exchange() returns the old value: false at the first request for h2, which therefore fails,
    // and true from then on.
    if (hash == "h2" && !std::exchange(refused, true)) return false;
    std::ofstream(path) << "content";
    return true;
  };
  loop_.Start();
  loop_.WakeNow();
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  EXPECT_EQ(delegate_.changes().size(), 0u);
  EXPECT_TRUE(loop_.PassesAfter(60, &clock_));
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  EXPECT_TRUE(loop_.PassesAfter(60, &clock_));

  std::vector<std::string> downloads;
  for (const auto& call : api_.calls()) downloads.push_back(call.request);
  // The first pass goes on to h3 after h2 has failed; the second asks for h2 alone, as the other
  // files are here.
  EXPECT_EQ(downloads, (std::vector<std::string>{"h1", "h2", "h3", "h2"}));
  const auto changes = delegate_.changes();
  ASSERT_EQ(changes.size(), 1u);
  ASSERT_EQ(changes[0].data().parcels_size(), 1);
  EXPECT_EQ(changes[0].data().parcels(0).key(), "E");
  std::string path;
  EXPECT_TRUE(store_.GetLocalResourcePath("E", "0", "b", &path));
  EXPECT_EQ(path, folder_.path() + "/E-h2");
}

TEST_F(PendingParcelsLoopTest, AFullDiskIsRetriedOnceAndThenLeftAlone) {
  // A manifest that names no files needs no download, so storing is what can fail here.
  Receive("resources_sequence: 1");
  loop_.Start();
  {
    const FullDisk full_disk;
    loop_.WakeNow();
    // The first failure is followed by another pass at once, the second by the usual wait of 60
    // seconds.
    for (const int seconds : {0, 0, 60, 60}) {
      EXPECT_TRUE(loop_.PassesAfter(seconds, &clock_));
    }
  }
  EXPECT_EQ(delegate_.changes().size(), 0u);
  // The disk takes writes again, and the manifest that was left alone is still pending and now
  // goes through.
  EXPECT_TRUE(loop_.PassesAfter(60, &clock_));
  EXPECT_EQ(delegate_.changes().size(), 1u);
}

TEST_F(PendingParcelsLoopTest, ParcelsOfOtherTypesStayWhereTheyAre) {
  Parcel thumbnail;
  thumbnail.set_type(Parcel::THUMBNAIL);
  thumbnail.set_key("doc");
  const std::string key = ParcelPendingKey(Parcel::THUMBNAIL, "doc");
  database_->storage()->db()->Put(key, ToBytes(thumbnail));
  const LogLines log;
  loop_.Start();
  loop_.WakeNow();
  EXPECT_TRUE(loop_.PassesAfter(0, &clock_));
  EXPECT_TRUE(loop_.PassesAfter(60, &clock_));
  const std::string line =
      "Found pending parcel of unexpected type: 0 key: doc";
  // One error for each of the two passes, as the parcel is reported again but neither used nor
  // removed.
  EXPECT_EQ(log.errors(), (std::vector{line, line}));
  EXPECT_EQ(database_.Read(key).size(), 1u);
}

}  // namespace
}  // namespace syncer
