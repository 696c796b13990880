// One bit of a store's files is flipped. Nothing wrong may be shown or sent,
// and no more may be lost than the block that held the bit.

#include <gtest/gtest.h>

#include "autocomplete.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/storage/edit.h"
#include "syncer/core/storage/keys.h"
#include "testing/full_disk.h"
#include "testing/store_files.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

using Entries = std::map<std::string, std::string>;

constexpr int kThreads = 40;
constexpr int kEdited = 20;  // the one whose title, paragraph and cell are

std::string Id(const char* prefix, int number) {
  return prefix + std::to_string(100'000 + number);
}
std::string ThreadId(int number) { return Id("tttAA", number); }
std::string DocumentId(int number) { return Id("tttAB", number); }
std::string SectionId(int number) { return Id("tttAC", number); }
std::string CellId(int number) {
  return "s:" + SectionId(number) + ";" + SectionId(number);
}

class RepairTest : public testing::Test {
 protected:
  // Documents from the server, each with a paragraph and a cell.
  void Fill() {
    ASSERT_TRUE(database_->Initialize());
    for (int i = 0; i < kThreads; ++i) {
      ASSERT_TRUE(database_.Apply(Response(i), Source::PARTIAL));
      database_->checksum()->MarkRootIdSafeToOpen(ThreadId(i));
    }
    // One paragraph lacks a required field deep inside, as the server may send.
    Section section = *database_->storage()->Read<Section>(SectionId(0));
    section.mutable_content()
        ->mutable_layout_grid()
        ->add_layers()
        ->add_sections();
    ASSERT_FALSE(section.IsInitialized());
    Changes changes(Changes::SERVER);
    ASSERT_TRUE(database_->storage()->Write(&section, &changes));
    LocalDocumentSnapshot snapshot;
    snapshot.set_dom(std::string(5000, 'd'));
    ASSERT_TRUE(database_->storage()->SaveLocalDocumentSnapshot(
        DocumentId(0), snapshot, "0", nullptr));
    // Each ends a block, so that kinds of keys have blocks of their own.
    for (const char* key : {"d", "e", "g", "p"}) {
      db()->Put(key, std::string(5000, 'x'));
    }
  }

  static std::string Response(int number) {
    const std::string thread = "'" + ThreadId(number) + "' ";
    const std::string document = "'" + DocumentId(number) + "' ";
    const std::string text = "'Pay 100 " + std::string(500, '.') + "' ";
    const std::string header =
        "sequence: 1 part_checksum: 5 root_id: " + thread;
    return "payloads { min_updated_usec: 7 update_checkpoint_usec: 7 "
           "backlog_updated_usec: 7 "
           "threads { id: " +
           thread + header + "title: " + text + "document_id: " + document +
           "inbox_position: 3 } "
           "documents { id: " +
           document + header + "thread_id: " + thread +
           "} "
           "sections { id: '" +
           SectionId(number) + "' " + header + "thread_id: " + thread +
           "document_id: " + document + "alt_rtml: " + text +
           "} "
           "document_cell_sections { thread_id: " +
           thread + "document_id: " + document + "cell_sections { id: '" +
           CellId(number) + "' " + header + "alt_rtml: " + text +
           "} } "
           "fragment_collections { id: 'TavrelRecord/all' updated_usec: 7 "
           "fragments { id: '" +
           Id("tr:", number) + "' tavrel_record { id: '" + Id("tr:", number) +
           "' name: " + text +
           "} } } } "
           "group_marker_updates { root_id: " +
           thread + "receipt { signature: 9 } }";
  }

  // Types into the title, the paragraph and the cell of a document.
  bool TypeInto(int number, const std::string& text) {
    Changes changes(Changes::EDITOR);
    DocumentData data;
    for (const std::string& id : {SectionId(number), CellId(number)}) {
      Section* section = data.add_sections();
      section->set_id(id);
      section->set_alt_rtml(text);
    }
    if (!database_->storage()->UpdateFromEditor(ThreadId(number),
                                                DocumentId(number), data,
                                                &changes, nullptr, {})) {
      return false;
    }
    Edit edit(database_->storage(), &changes);
    Thread* thread = edit.Read<Thread>(ThreadId(number));
    if (!thread) return false;
    thread->set_title(text);
    edit.Changed(thread, {Thread::kTitleFieldNumber});
    return edit.Commit();
  }

  // What neither is made of other keys nor tells how far the server got.
  Entries Content() const {
    Entries content;
    for (const char* prefix : {"chunk/", "fragment/", "local-", "object/"}) {
      content.merge(database_.Read(prefix));
    }
    return content;
  }

  // Closes the store with all that was last written in a table, and flips a bit
  // in the block that has the key there. Answers the content of all others.
  Entries DamageBlockOf(const std::string& key) {
    Entries content = Content();
    database_.Open();
    database_.Close();
    const std::string path = StoreFiles(database_.path(), ".ldb").back();
    const TableFile table(path);
    std::erase_if(content, [&](const auto& entry) {
      return table.BlockOf(entry.first) == table.BlockOf(key);
    });
    FlipBit(path, table.BlockOf(key) + 20);
    return content;
  }

  void Start() {
    database_.Open();
    database_->EnableThumbnailParcels();
    ASSERT_TRUE(database_->Initialize());
    EXPECT_TRUE(database_->storage()->thumbnail_parcels_enabled());
  }

  // Neither the editor nor the server is told that anything is here that isn't.
  void ExpectNoClaims() {
    for (const auto& [key, id] : database_.Read("index/")) {
      EXPECT_EQ(database_.Read(ObjectKey(id)).size(), 1u) << key;
    }
    EXPECT_TRUE(database_->VerifyRoot(""));
    proto::api::ChecksumRequest roots;
    database_->FillReceiptChecksumRequest(&roots);
    EXPECT_EQ(roots.root_data_size(), kThreads);
    for (const auto& root : roots.root_data()) {
      EXPECT_FALSE(root.has_receipt());
      EXPECT_FALSE(database_->checksum()->IsRootIdSafeToOpen(root.root_id()));
    }
    // The latest change alone does not bring the checkpoints back.
    database_.Apply("payloads { update_checkpoint_usec: 8 }", Source::LISTEN);
    proto::api::PartialRequest partial;
    proto::api::UpdateRequest update;
    proto::api::BacklogRequest backlog;
    database_->FillPartialRequest(&partial);
    database_->FillUpdateRequest(&update);
    database_->FillBacklogRequest(&backlog);
    EXPECT_FALSE(partial.has_min_updated_usec());
    EXPECT_FALSE(update.has_checkpoint_usec());
    EXPECT_FALSE(backlog.has_backlog_updated_usec());
    for (const auto& collection : update.fragment_collection_data()) {
      EXPECT_EQ(collection.updated_usec(), 0);
    }
  }

  db::DB* db() const { return database_->storage()->db(); }
  void Compact() { db()->leveldb()->CompactRange(nullptr, nullptr); }

  TestDatabase database_;
};

// Who comes upon the bad block.
enum Finder { START, READ, CLAIM, COMPACTION };

struct BadBlock {
  const char* name;
  std::string key;
  Finder finder;
};

class BadBlockTest : public RepairTest,
                     public testing::WithParamInterface<BadBlock> {};

TEST_P(BadBlockTest, CostsNoOtherBlock) {
  Fill();
  ASSERT_TRUE(TypeInto(kEdited, "Pay 200"));
  const Entries indexes = database_.Read("index/");
  const Entries kept = DamageBlockOf(GetParam().key);
  Entries unsaved;
  for (const std::string& id : {ThreadId(kEdited), SectionId(kEdited)}) {
    if (kept.contains(ObjectKey(id))) unsaved[id] = "Pay 200";
  }
  if (kept.contains(ChunkKey(ThreadId(kEdited), SectionId(kEdited)))) {
    unsaved[CellId(kEdited)] = "Pay 200";
  }

  Start();
  if (GetParam().finder != START) {
    ASSERT_FALSE(database_->Empty());
    std::string value;
    if (GetParam().finder == READ) {
      EXPECT_TRUE(db()->Get(GetParam().key, &value).IsCorruption());
    } else if (GetParam().finder == CLAIM) {
      // What can be read goes out, and what cannot is not written over.
      EXPECT_EQ(database_.Send(),
                GetParam().key == "dirty/" ? Entries() : unsaved);
      if (unsaved.size() < 3) {
        EXPECT_FALSE(TypeInto(kEdited, "Pay 200"));
      }
    } else {
      db()->Put("o", "");  // a second table, to be merged with the first
      Compact();
    }
    Start();
  }

  EXPECT_EQ(Content(), kept);
  ExpectNoClaims();
  const auto count = [&](const char* prefix) {
    return static_cast<int>(database_.Read(prefix).size());
  };
  EXPECT_EQ(database_->autocomplete()->CountMatches(
                "Pay", proto::autocomplete::TAVREL_RECORD),
            count("fragment/"));
  EXPECT_EQ(database_.Send(), unsaved);

  // The server sends all again, and that is the end of it.
  for (int i = 0; i < kThreads; ++i) {
    ASSERT_TRUE(database_.Apply(Response(i), Source::PARTIAL));
  }
  EXPECT_EQ(database_.Read("index/"), indexes);
  Compact();
  EXPECT_TRUE(TypeInto(kEdited, "Pay 300"));
  Start();
  EXPECT_FALSE(database_->Empty());
  EXPECT_EQ(database_.Send().size(), 3u);
}

INSTANTIATE_TEST_SUITE_P(
    Repair, BadBlockTest,
    testing::Values(
        BadBlock{"Threads", "object/A/tttAA100020", START},
        BadBlock{"Fragments", "fragment/TavrelRecord/all>/tr:100020", START},
        BadBlock{"Paragraphs", "object/C/tttAC100010", READ},
        BadBlock{"Checksums", "checksum/object/tttAA100001", READ},
        BadBlock{"UnsavedParagraph", "object/C/tttAC100020", CLAIM},
        BadBlock{"UnsavedCell", "chunk/tttAA100020/tttAC100020", CLAIM},
        BadBlock{"MarksOfEdits", "dirty/", CLAIM},
        BadBlock{"Lists", "index/Thread/", COMPACTION},
        BadBlock{"Cells", "chunk/tttAA100010/", COMPACTION}),
    [](const auto& info) { return info.param.name; });

TEST_F(RepairTest, KeepsSnapshotsAndEditsWhenThePreferencesAreLost) {
  Fill();
  ASSERT_TRUE(TypeInto(kEdited, "Pay 200"));
  const Entries snapshots = database_.Read("local-");
  DamageBlockOf(Preferences::Key("rollout_state"));
  Start();
  EXPECT_TRUE(database_->Empty());
  EXPECT_EQ(database_.Read("local-"), snapshots);
  EXPECT_EQ(database_.Send().size(), 3u);
}

// Under a bad block, older tables may have former states of its keys.
TEST_F(RepairTest, DoesNotSendAgainWhatWasSavedLongAgo) {
  Fill();
  ASSERT_TRUE(TypeInto(kEdited, "Pay 200"));
  database_.Open();
  database_.Write<Section>("id: '" + SectionId(kEdited) +
                           "' sequence: 2 alt_rtml: 'Pay 300'");
  db()->Put("e", std::string(5000, 'y'));
  DamageBlockOf(ObjectKey(SectionId(kEdited)));
  Start();
  EXPECT_EQ(database_.Send(), (Entries{{ThreadId(kEdited), "Pay 200"},
                                       {CellId(kEdited), "Pay 200"}}));
  ExpectNoClaims();
}

TEST_F(RepairTest, GoesOnWhenTheProcessEndedAfterTheRepair) {
  Fill();
  const Entries kept = DamageBlockOf(ObjectKey(ThreadId(kEdited)));
  ASSERT_TRUE(db::RepairDB(database_.path(), db::Options()).ok());
  database_.Open();
  {
    const FullDisk full_disk(1000);
    EXPECT_FALSE(database_->Initialize());
  }
  Start();
  EXPECT_EQ(Content(), kept);
  ExpectNoClaims();
}

TEST_F(RepairTest, WaitsForRoomOnTheDiskAndSendsEditsMeanwhile) {
  Fill();
  ASSERT_TRUE(TypeInto(kEdited, "Pay 200"));
  const Entries kept = DamageBlockOf(ObjectKey(ThreadId(10)));
  {
    const FullDisk full_disk(1 << 20);
    Start();
    EXPECT_EQ(database_.Send().size(), 3u);
  }
  Start();
  EXPECT_EQ(Content(), kept);
  ExpectNoClaims();
}

}  // namespace
}  // namespace syncer
