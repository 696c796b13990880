// The disk loses or changes part of a store's files. That may cost the last
// edits, but no text is sent that nobody typed, and the engine starts.

#include <gtest/gtest.h>

#include <random>

#include "testing/full_disk.h"
#include "testing/store_files.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

namespace fs = std::filesystem;

constexpr char kThread[] = "tttAA000001";
constexpr char kDocument[] = "tttAB000001";
constexpr int kParagraphs = 100;

// Each test types some edits, closes the store, keeps a copy of its files and then, for each
// damage, brings the copy back, harms it and opens it. What Send returns is compared with what was
// typed.
class DamageTest : public testing::Test {
 protected:
  using Texts = std::map<std::string, std::string>;

  // A document that is complete, and unedited in the tables.
  void SetUp() override {
    // Starts with the quote that closes the id before it, so it can follow any id in the text
    // format.
    const std::string header = "' sequence: 1 part_checksum: 5 root_id: '" +
                               std::string(kThread) + "' ";
    std::string sections;
    for (int i = 0; i < kParagraphs; ++i) {
      sections += "sections { id: '" + Paragraph(i) + header + "thread_id: '" +
                  kThread + "' document_id: '" + kDocument +
                  "' alt_rtml: 'saved' } ";
    }
    ASSERT_TRUE(database_->Initialize());
    ASSERT_TRUE(database_.Apply(
        "payloads { min_updated_usec: 7 threads { id: '" +
            std::string(kThread) + header + "document_id: '" + kDocument +
            "' } documents { id: '" + kDocument + header + "thread_id: '" +
            kThread + "' } " + sections + "}",
        Source::PARTIAL));
    // IsRepaired relies on this mark: a repair withdraws it, and without it here every store would
    // look repaired.
    database_->checksum()->MarkRootIdSafeToOpen(kThread);
    // Opening again moves the records from the log to a table. Damage to the log then hits only
    // what a test types afterwards.
    database_.Open();
  }

  static std::string Paragraph(int number) {
    // Counting from 100'000 keeps all ids equally long: number 1 gives tttAC100001.
    return "tttAC" + std::to_string(100'000 + number);
  }

  void Type(const std::string& id, const std::string& text) {
    Changes changes(Changes::EDITOR);
    DocumentData data;
    Section* section = data.add_sections();
    section->set_id(id);
    // The edit has to build on the stored sequence, which Save raises. The section must exist, so
    // only paragraphs below kParagraphs can be typed.
    section->set_sequence(database_->storage()->Read<Section>(id)->sequence());
    section->set_alt_rtml(text);
    ASSERT_TRUE(database_->storage()->UpdateFromEditor(kThread, kDocument, data,
                                                       &changes, nullptr, {}));
  }

  // The server takes all.
  bool Save() {
    proto::api::SavePayloadsRequest request;
    proto::api::SyncerResponse response;
    Changes changes(Changes::EDITOR);
    database_->FillSavePayloadsRequest(&request, &changes);
    for (const Section& section : request.payloads().sections()) {
      Section* answer = response.mutable_payloads()->add_sections();
      *answer = section;
      // The answer is the sent section as the server would hold it: one sequence further and
      // without the flags of a local edit.
      answer->set_sequence(section.sequence() + 1);
      answer->clear_dirty();
      answer->clear_pending();
    }
    return database_->SavePayloads(request, response, &changes);
  }

  // After a repair the server sends all again, and no document is complete.
  bool IsRepaired() const {
    // Two signs of a repair, the lost mark and an empty database, have to agree.
    const bool is_safe = database_->checksum()->IsRootIdSafeToOpen(kThread);
    EXPECT_EQ(is_safe, !database_->Empty());
    return !is_safe;
  }

  void Keep(const fs::path& copy) {
    // fs::copy fails on files that are already there, so the target is removed first.
    fs::remove_all(copy);
    fs::copy(database_.path(), copy);
  }
  void BringBack(const fs::path& copy) {
    database_.Close();
    fs::remove_all(database_.path());
    fs::copy(copy, database_.path());
  }

  // Where the last record of the log begins that has the text.
  uint64_t RecordWith(const std::string& text) const {
    // The record that holds the text is the one before the first that begins behind it: with
    // records at 0, 90 and 200 and the text at 130, that is 90. The text must be in the log;
    // otherwise the last record is returned without a warning.
    const std::vector<uint64_t> records = LogRecords(Log());
    return *std::prev(std::upper_bound(records.begin(), records.end(),
                                       Content(Log()).rfind(text)));
  }

  std::string Log() const {
    return StoreFiles(database_.path(), ".log").back();
  }

  TestDatabase database_;
  // Must stay above whole_, which is initialized from its path.
  TemporaryFolder copies_;
  const fs::path whole_ = copies_.path() + "/whole";
};

TEST_F(DamageTest, ATornLogCostsTheLastWriteAlone) {
  Type(Paragraph(1), "Pay 100 to Ann");
  Type(Paragraph(1), "Pay 100 to Anna");
  database_.Close();
  Keep(whole_);
  const uint64_t end = fs::file_size(Log());
  const uint64_t text = Content(Log()).find("Anna");
  // The sizes run from the start of the last record to just before the final letter of "Anna", so
  // the record is never whole. The earlier write lies before the cut and has to survive each time.
  for (uint64_t size = RecordWith("Anna"); size < text + 4; size += 7) {
    for (const bool is_cut : {false, true}) {
      SCOPED_TRACE(size);
      BringBack(whole_);
      fs::resize_file(Log(), size);
      if (!is_cut) fs::resize_file(Log(), end);  // with zeros
      {
        const FullDisk full_disk(1 << 20);
        database_.Open();
        ASSERT_TRUE(database_->Initialize());
      }
      ASSERT_EQ(database_.Send(), (Texts{{Paragraph(1), "Pay 100 to Ann"}}));
      ASSERT_FALSE(IsRepaired());
    }
  }
}

TEST_F(DamageTest, ABadRecordIsNeverApplied) {
  Type(Paragraph(1), "Pay 100");
  Type(Paragraph(1), "Pay 200");
  database_.Close();
  Keep(whole_);
  const uint64_t text = Content(Log()).rfind("200");
  const uint64_t record = RecordWith("200");
  // A LevelDB log record begins with 7 bytes: 4 of checksum, 2 of length, 1 of type. The batch
  // follows with its sequence in 8 bytes, the lowest first. So offset 5 below is the high byte of
  // the length, and 6 bytes into the sequence a flipped bit changes it by a huge amount.
  constexpr int kSequence = 7;  // where it stands in a record
  const struct {
    const char* name;
    uint64_t offset;
    bool has_current;
  } cases[] = {{"text", text, true},
               {"text, repaired for another reason", text, false},
               {"low bit of the sequence", record + kSequence, true},
               {"high bit of the sequence", record + kSequence + 6, true},
               {"sequence, repaired", record + kSequence + 6, false},
               {"length", record + 5, true},
               {"type", record + 6, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    BringBack(whole_);
    FlipBit(Log(), c.offset, 3);
    // CURRENT names the manifest, without which LevelDB cannot open the store as it is. This
    // forces a repair, which must reject the bad record too.
    if (!c.has_current) fs::remove(database_.path() + "/CURRENT");
    database_.Open();
    ASSERT_TRUE(database_->Initialize());
    EXPECT_EQ(database_.Send(), (Texts{{Paragraph(1), "Pay 100"}}));
    // A bad record at the very end of the log is no reason for a repair, since nothing behind it
    // can be lost.
    EXPECT_EQ(IsRepaired(), !c.has_current);
    // The store has to remain usable: a new edit replaces the recovered text and outlives another
    // start.
    Type(Paragraph(1), "Pay 300");
    database_.Open();
    ASSERT_TRUE(database_->Initialize());
    EXPECT_EQ(database_.Send(), (Texts{{Paragraph(1), "Pay 300"}}));
  }
}

// In the same log, or in the next one while the older is not in a table yet.
TEST_F(DamageTest, WhatIsBehindAGapIsKept) {
  Keep(whole_);
  const struct {
    const char* name;
    bool are_two_logs;
    std::function<void(const std::string& log, uint64_t lost)> damage;
    bool is_first_kept;
  } cases[] = {
      {"a bit, one log", false,
       [](const std::string& log, uint64_t lost) { FlipBit(log, lost + 20); },
       true},
      {"a bit", true,
       [](const std::string& log, uint64_t lost) { FlipBit(log, lost + 20); },
       true},
      {"whole records", true,
       [](const std::string& log, uint64_t lost) {
         // Cut where a record begins, the log ends cleanly and no checksum fails. The gap must be
         // noticed all the same.
         fs::resize_file(log, lost);
       },
       true},
      {"the older log", true,
       [](const std::string& log, uint64_t) { fs::resize_file(log, 0); },
       false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    BringBack(whole_);
    database_.Open();
    Type(Paragraph(1), "first");
    Type(Paragraph(2), "lost");
    // Taken now, because after the compaction Log() returns the next log.
    const std::string older_log = Log();
    const uint64_t lost = RecordWith("lost");
    const fs::path copy = copies_.path() + "/older_log";
    if (c.are_two_logs) {
      // Builds a store with two live logs. The copy is made while the older log is not in a table;
      // the compaction then makes LevelDB begin a new log, which receives "behind" and is added to
      // the copy. Bringing the copy back gives a store that still needs both.
      Keep(copy);
      database_->storage()->db()->leveldb()->CompactRange(nullptr, nullptr);
    } else {
      // LevelDB's reader gives up the rest of a 32 KiB block after a bad checksum. These 40'000
      // bytes push "behind" into a later block, where it can be read; they are themselves lost, as
      // they begin in the damaged one.
      Type(Paragraph(3), std::string(40'000, 'x'));
    }
    Type(Paragraph(4), "behind");
    if (c.are_two_logs) {
      fs::copy(Log(), copy);
      BringBack(copy);
    }
    database_.Close();
    c.damage(older_log, lost);

    Texts kept = {{Paragraph(4), "behind"}};
    if (c.is_first_kept) kept[Paragraph(1)] = "first";
    {
      // Even when the repair cannot be done for want of space, the same texts must be sent. The
      // next start, with room again, makes up for it.
      const FullDisk no_room_for_a_repair(1 << 20);
      database_.Open();
      ASSERT_TRUE(database_->Initialize());
      EXPECT_EQ(database_.Send(), kept);
    }
    database_.Open();
    ASSERT_TRUE(database_->Initialize());
    EXPECT_EQ(database_.Send(), kept);
    EXPECT_TRUE(IsRepaired());
  }
}

// A bit, a page or the end of any file that the store has.
TEST_F(DamageTest, NothingWrongIsSent) {
  // Each --gtest_random_seed brings other damages.
  std::minstd_rand random(GTEST_FLAG_GET(random_seed) + 1);
  // Gives 0 to limit - 1; the limit must not be 0. Texts and damages draw from the same generator,
  // so one seed repeats the whole run.
  const auto any = [&random](uint64_t limit) { return random() % limit; };
  std::map<std::string, std::set<std::string>> typed;
  for (int i = 0; i < 300; ++i) {
    const std::string id = Paragraph(any(kParagraphs));
    std::string text = "Pay " + std::to_string(i) + " ";
    for (int size = any(1000); size > 0; --size) text += 'a' + any(26);
    Type(id, text);
    typed[id].insert(text);
    // Splits the edits: the first 101 are taken by the server and leave the log, the later ones
    // stay unsaved.
    if (i == 100) {
      EXPECT_TRUE(Save());
      database_.Open();
    }
  }
  const Texts unsaved = database_.Send();
  database_.Close();
  Keep(whole_);
  std::vector<std::string> names;
  for (const auto& file : fs::directory_iterator(whole_)) {
    // An empty file has no position to damage, and any(0) would divide by zero.
    if (file.file_size() > 0) names.push_back(file.path().filename());
  }
  // The order of a directory listing is not specified; sorted names let a seed pick the same files
  // again.
  std::sort(names.begin(), names.end());

  for (int i = 0; i < 100; ++i) {
    BringBack(whole_);
    // The log, which holds the last texts, every other time.
    const fs::path file =
        i % 2 == 0 ? Log() : database_.path() + "/" + names[any(names.size())];
    const uint64_t size = fs::file_size(file);
    const uint64_t at = any(size);
    const int kind = any(4);
    SCOPED_TRACE(file.filename().string() + " " + std::to_string(at) + " " +
                 std::to_string(kind));
    if (kind == 0) {
      FlipBit(file, at, any(8));
    } else if (kind == 1) {
      // Zeros one page without making the file longer: in a file of 6000 bytes, position 5000
      // gives page 4096 and 1904 bytes to write.
      const uint64_t page = at / 4096 * 4096;
      std::fstream(file, std::ios::in | std::ios::out | std::ios::binary)
          .seekp(page)
          .write(std::string(4096, 0).data(), std::min(size - page, 4096ul));
    } else {
      fs::resize_file(file, at);
      if (kind == 2) fs::resize_file(file, size);  // with zeros
    }

    database_.Open();
    ASSERT_TRUE(database_->Initialize());
    const Texts sent = database_.Send();
    for (const auto& [id, text] : sent) {
      // An older text of the same paragraph is accepted, since damage may cost the last edits. The
      // server's 'saved' was not typed, so sending it back fails too.
      EXPECT_TRUE(typed[id].contains(text)) << id << " " << text;
    }
    // The other files hold no text.
    if (file.extension() != ".ldb" && file.extension() != ".log") {
      // Here nothing may be lost at all: the tables and logs are whole, so every unsaved text must
      // still be sent.
      EXPECT_EQ(sent, unsaved);
    }
  }
}

}  // namespace
}  // namespace syncer
