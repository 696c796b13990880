/*
 * Runs an ElementResourceStore against a real folder and a test database. A test first stores
 * manifests and puts files in the folder, then asks for a path; that first lookup also makes the
 * store read the manifests and clean the folder, so whatever the cleaning should see has to be in
 * place before it. The tests then compare the files left, the names that resolve and the lines
 * logged. Several of them check that files stay when the manifests give an incomplete picture.
 */
#include "syncer/app/element_resource_store.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <vector>

#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/storage/keys.h"
#include "testing/log_lines.h"
#include "testing/record.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

using Names = std::set<std::string>;

// The store is built with the fixture but not initialized there, which leaves each test free to
// prepare the disk and the database first.
class ElementResourceStoreTest : public testing::Test {
 protected:
  // The store would create the folder itself, but only once it is initialized, and the tests add
  // files before that.
  ElementResourceStoreTest() { std::filesystem::create_directory(directory_); }

  // The version "1" belongs to the parcel. Lookups go by resources_sequence inside the text
  // instead, which counts as "0" when the text leaves it out.
  static Parcel Manifest(const std::string& element_config_id,
                         const std::string& text) {
    Parcel parcel;
    parcel.set_type(Parcel::ELEMENT_RESOURCE_MANIFEST);
    parcel.set_key(element_config_id);
    parcel.set_version("1");
    parcel.set_data(ToBytes(Record<ElementResourceManifest>(text)));
    return parcel;
  }

  // Stores a manifest as one whose files have arrived.
  void Store(const Parcel& manifest) {
    Payload payload;
    *payload.add_parcels() = manifest;
    // The parcel is applied first and finalized after that, as it is still pending in between. A
    // failed ASSERT here leaves only this helper, and the test goes on.
    Changes changes(Changes::SERVER);
    Storage* const storage = database_->storage();
    ASSERT_TRUE(storage->ApplyPayload(payload, &changes, Source::PARTIAL));
    ASSERT_TRUE(storage->FinalizePendingParcel(manifest, &changes));
  }

  void AddFile(const std::string& name) {
    // The stream is a temporary, so the file is written and closed when the statement ends. A name
    // with "../" lands beside the folder, and a name with a null character is cut off there when
    // the file is opened.
    std::ofstream(directory_ + "/" + name) << "content";
  }

  std::set<std::string> Files() {
    std::set<std::string> names;
    // Lists folders as well as files, but does not descend into them.
    for (const auto& file : std::filesystem::directory_iterator(directory_)) {
      names.insert(file.path().filename());
    }
    return names;
  }

  // The name of a resource's file, or an empty text.
  std::string FileOf(const std::string& element_config_id,
                     const std::string& version, const std::string& name) {
    // Has to start empty, because the store appends to it and the check below expects the folder
    // at the very front.
    std::string path;
    if (!store_.GetLocalResourcePath(element_config_id, version, name, &path)) {
      return path;
    }
    EXPECT_EQ(path.substr(0, directory_.size() + 1), directory_ + "/");
    return path.substr(directory_.size() + 1);
  }

  // The order of these members matters: the path is made from the folder, and the store borrows
  // the database, so it is built after it and destroyed before it.
  TemporaryFolder folder_;
  const std::string directory_ = folder_.path() + "/resources";
  TestDatabase database_;
  ElementResourceStore store_{database_.get(), directory_};
};

using Hashes = ElementResourceStore::Hashes;
using Lines = std::vector<std::string>;

// The name a.js occurs as a style sheet and as a script. Both would have the key "12:a.js", and
// the script's h1 is the one that counts, so E-css ends up named by nothing and is deleted along
// with E-h0 and notes.txt.
TEST_F(ElementResourceStoreTest, KeepsTheFilesThatManifestsName) {
  Store(Manifest("E", R"(resources_sequence: 12
                         css_files { name: "a.js" hash: "css" }
                         js_files { name: "a.js" hash: "h1" }
                         js_files { name: "no hash" }
                         localized_js_files { name: "de" hash: "h2" }
                         other_resources { name: "lost" hash: "h3" })"));
  for (const char* name : {"E-h0", "E-h1", "E-h2", "E-css", "notes.txt"}) {
    AddFile(name);
  }
  std::filesystem::create_directory(directory_ + "/folder");

  // Starts before the first lookup, since the warning about the folder comes from the cleaning
  // which that lookup sets off.
  const LogLines log;
  EXPECT_EQ(FileOf("E", "12", "a.js"), "E-h1");
  EXPECT_EQ(Files(), (std::set<std::string>{"E-h1", "E-h2", "folder"}));
  EXPECT_EQ(log.warnings(),
            Lines{"Could not remove: " + directory_ + "/folder"});

  EXPECT_EQ(FileOf("E", "12", "de"), "E-h2");
  EXPECT_EQ(FileOf("E", "12", "lost"), "");
  EXPECT_EQ(FileOf("E", "12", "no hash"), "");
  EXPECT_EQ(FileOf("F", "12", "a.js"), "");
  // One line for each of the three failed lookups, in their order. "lost" has a hash but no file;
  // the other two have no known hash, so their lines end with an empty one.
  EXPECT_EQ(
      log.errors(),
      (Lines{"Element Resource(E v12): Unable to find file for path lost "
             "with hash: h3",
             "Element Resource(E v12): Unable to find file for path no hash "
             "with hash: ",
             "Element Resource(F v12): Unable to find file for path a.js "
             "with hash: "}));

  // A newer manifest adds to what is known and changes nothing of it.
  store_.MergeHashes("E", {{"12:a.js", "h2"}, {"13:a.js", "h2"}});
  EXPECT_EQ(FileOf("E", "12", "a.js"), "E-h1");
  EXPECT_EQ(FileOf("E", "13", "a.js"), "E-h2");
  // An entry that the caller already has wins: "12:de" stays "kept" although the store knows h2
  // for it.
  Hashes hashes = {{"12:de", "kept"}};
  store_.GetHashes("E", &hashes);
  EXPECT_EQ(hashes, (Hashes{{"12:a.js", "h1"},
                            {"12:de", "kept"},
                            {"12:lost", "h3"},
                            {"13:a.js", "h2"}}));
}

TEST_F(ElementResourceStoreTest, DeletesNothingWhenAManifestIsMalformed) {
  Store(Manifest("E", "js_files { name: 'a' hash: 'h1' }"));
  Parcel broken = Manifest("F", "");
  // A lone 0xff byte announces a further byte that never comes, so it cannot be parsed as a
  // message.
  broken.set_data("\xff");
  Store(broken);
  AddFile("E-h0");
  AddFile("E-h1");
  // The readable manifest still serves its files. E-h0 is named by none, yet it stays, because the
  // broken manifest might have named it.
  EXPECT_EQ(FileOf("E", "0", "a"), "E-h1");
  EXPECT_EQ(Files().size(), 2u);
}

TEST_F(ElementResourceStoreTest, DeletesNothingWhenTheDiskFails) {
  // Large enough for blocks of their own.
  const std::string more =
      "css_files { name: '" + std::string(5000, 'b') + "' }";
  Store(Manifest("E", "js_files { name: 'a' hash: 'h1' }" + more));
  Store(Manifest("F", "js_files { name: 'a' hash: 'h2' }" + more));
  // Damaged after both manifests are stored and before the store reads them. F lies in another
  // block and remains readable.
  database_.DamageBlockOf(ParcelKey(Parcel::ELEMENT_RESOURCE_MANIFEST, "E"));
  for (const char* name : {"E-h1", "F-h2"}) AddFile(name);
  EXPECT_EQ(FileOf("F", "0", "a"), "F-h2");
  EXPECT_EQ(FileOf("E", "0", "a"), "");  // not known
  // E-h1 must survive although its hash is unknown now: the manifest that names it could not be
  // read.
  EXPECT_EQ(Files(), (Names{"E-h1", "F-h2"}));
}

// With no manifests at all nothing could be read wrongly, and still the file that none of them
// names is kept.
TEST_F(ElementResourceStoreTest, DeletesNothingWithoutAManifest) {
  AddFile("E-h0");
  EXPECT_TRUE(store_.Initialize());
  EXPECT_EQ(Files().size(), 1u);
}

TEST_F(ElementResourceStoreTest, RefusesNamesThatLeadElsewhere) {
  using namespace std::string_literals;
  // With this folder in place, "E-x/../E-h" is a path that the system resolves to the existing
  // file E-h. The hash "x/../E-h" below would find it if it were not refused.
  std::filesystem::create_directory(directory_ + "/E-x");
  AddFile("E-h");
  // Shows that a plain id and hash are accepted, so the refusals below are due to the names.
  ASSERT_TRUE(store_.LocalFileExists("E", "h"));

  // The s suffix keeps the null character in the text. A system call would stop at it and open the
  // existing E-h, so a missing file cannot explain that refusal. An unusable id makes the whole
  // manifest malformed.
  for (const std::string& id : {"../E"s, "a\\b"s, "E-h\0"s}) {
    AddFile(id + "-h");
    EXPECT_FALSE(store_.LocalFileExists(id, "h")) << id;
    Hashes hashes;
    EXPECT_FALSE(ElementResourceStore::ExtractHashes(
        Manifest(id, "js_files { name: 'a' hash: 'h' }"), &hashes));
    EXPECT_EQ(hashes, Hashes());
  }
  for (const std::string& hash :
       {"x/../E-h"s, "a\\b"s, "h\0"s, "h?a"s, "h#a"s, "%2e"s, "."s, ".."s}) {
    AddFile("E-" + hash);
    EXPECT_FALSE(store_.LocalFileExists("E", hash)) << hash;
    // Filled in directly rather than from text, where a backslash would start an escape.
    ElementResourceManifest manifest;
    manifest.add_js_files()->set_hash(hash);
    manifest.add_css_files()->set_hash("h");
    Parcel parcel = Manifest("E", "");
    parcel.set_data(ToBytes(manifest));
    Hashes hashes;
    // Unlike an unusable id, an unusable hash costs only its own entry. The style sheet beside it
    // remains, under the key "0:" made of the sequence 0 and an empty name.
    EXPECT_TRUE(ElementResourceStore::ExtractHashes(parcel, &hashes));
    EXPECT_EQ(hashes, (Hashes{{"0:", "h"}}));
  }
}

TEST_F(ElementResourceStoreTest, NeedsAFolder) {
  const LogLines log;
  std::string path;
  ElementResourceStore without(database_.get(), "");
  EXPECT_FALSE(without.GetLocalResourcePath("E", "1", "a", &path));
  EXPECT_EQ(log.errors(), Lines());
  // Two levels are missing here, and the store creates no more than the last one.
  const std::string lost = directory_ + "/no/folder";
  ElementResourceStore unreachable(database_.get(), lost);
  EXPECT_FALSE(unreachable.Initialize());
  // The failure is remembered: the second call answers false again without another line in the
  // log.
  EXPECT_FALSE(unreachable.Initialize());
  EXPECT_EQ(log.errors(), Lines{"Couldn't create resource directory: " + lost});

  // Other users of the computer cannot open it.
  std::filesystem::permissions(directory_, std::filesystem::perms(0755));
  // Covers a folder that the store has to create and one that exists with wider permissions; both
  // must end up at 0700.
  for (const std::string& directory : {directory_ + "/new", directory_}) {
    ElementResourceStore usable(database_.get(), directory);
    EXPECT_TRUE(usable.Initialize());
    EXPECT_EQ(std::filesystem::status(directory).permissions(),
              std::filesystem::perms(0700));
  }
}

}  // namespace
}  // namespace syncer
