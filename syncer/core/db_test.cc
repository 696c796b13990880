/*
 * Exercises opening, scanning, copying, repairing and destroying stores on real files, and above
 * all what survives when those files or the machine fail. A typical test fills a store, closes it,
 * spoils one of its files, then opens or repairs it and compares what can be read with what was
 * written. FaultyEnv takes the place of the file system where writes have to fail, die midway or
 * be lost unflushed. An open store keeps others out of its folder, so the order in which the tests
 * drop and reopen stores matters.
 */
#include "syncer/core/db.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>

#include "testing/faulty_env.h"
#include "testing/log_lines.h"
#include "testing/store_files.h"

namespace syncer::db {
namespace {

using leveldb::Status;
using Entries = std::map<std::string, std::string>;

class DBTest : public testing::Test {
 protected:
  DBTest() {
    std::string folder = testing::TempDir() + "/db_XXXXXX";
    mkdtemp(folder.data());
    folder_ = folder;
    options_.set_create_if_missing(true);
    options_.set_bloom_filter_bits_per_key(10);
  }
  ~DBTest() override { std::filesystem::remove_all(folder_); }

  std::string path(const std::string& name) const { return folder_ / name; }

  // A caller that does not keep the result closes the store at the end of its statement:
  // Open("a")->Put(...) leaves the key in the log, and the next opening has to replay it. A
  // failure is recorded but does not stop the test.
  std::unique_ptr<DB> Open(const std::string& name) const {
    std::unique_ptr<DB> db;
    EXPECT_TRUE(DB::Open(options_, path(name), &db).ok());
    return db;
  }

  // Scan leaves out what it cannot read, so a loss shows as a map smaller than expected.
  static Entries Read(const DB& db, const std::string& prefix = "") {
    Entries entries;
    for (Scan scan(&db, prefix); scan.Valid(); scan.Next()) {
      entries[scan.rest().ToString()] = scan.value().ToString();
    }
    return entries;
  }

  // Fills a store with `count` keys and writes them to table files.
  static void Fill(DB* db, int count) {
    for (int i = 0; i < count; ++i) {
      ASSERT_TRUE(db->Put(std::to_string(i), std::string(1000, 'v')).ok());
    }
    // Without bounds this compacts the whole store, which moves the keys from the log into tables,
    // where a test can damage them.
    db->leveldb()->CompactRange(nullptr, nullptr);
  }

  // Kills the work at each of its writes, every time on a new copy "a" of the
  // store "whole", and calls `check` after that.
  void KillAtEachWrite(const std::function<void(const Options& dying,
                                                const FaultyEnv& env)>& work,
                       const std::function<void()>& check) const {
    bool killed = true;
    // The limit starts at 0 writes and grows by one until a run ends before reaching it; that
    // complete run is checked too. `work` must close any store it opened, because env is gone at
    // the end of the round.
    for (int writes = 0; killed; ++writes) {
      SCOPED_TRACE(writes);
      std::filesystem::remove_all(path("a"));
      std::filesystem::copy(path("whole"), path("a"));
      FaultyEnv env;
      Options dying = options_;
      dying.set_env(&env);
      env.KillAfter(writes);
      work(dying, env);
      killed = env.killed();
      check();
    }
  }

  // What was not flushed to the disk goes.
  static void FailMachine(const FaultyEnv& env) {
    for (const std::string& file : env.unflushed()) {
      // The file loses all its content, so whatever is to outlast the failure must have been
      // flushed. Files deleted in the meantime are skipped.
      if (std::filesystem::exists(file)) std::filesystem::resize_file(file, 0);
    }
  }

  std::filesystem::path folder_;
  Options options_;
};

TEST_F(DBTest, RefusesWhatItCannotOpen) {
  Options existing;
  std::unique_ptr<DB> db = Open("a");
  // The failed call also empties db and so closes "a", without which the last call here would find
  // the store in use.
  EXPECT_FALSE(DB::Open(existing, path("none"), &db).ok());
  EXPECT_EQ(db, nullptr);
  EXPECT_EQ(DB::Open(existing, path("a"), &db, ROCKSDB).ToString(),
            "Not implemented: RocksDB not supported");
  EXPECT_EQ(DB::Open(existing, path("a"), &db, 7).ToString(),
            "Not implemented: Unknown DB type");
  EXPECT_TRUE(DB::Open(existing, path("a"), &db).ok());
}

TEST_F(DBTest, ScansKeysOfAPrefixInOneState) {
  const std::unique_ptr<DB> db = Open("a");
  // "b/" equals the prefix and must come with an empty rest. "b0" sorts right behind the last key
  // with the prefix, since '0' follows '/', so the walk has to stop there.
  for (const char* key : {"a", "b/", "b/1", "b/2", "b0", "c"}) {
    db->Put(key, key);
  }
  const Snapshot snapshot(db.get());
  Scan scan(db.get(), "b/");
  leveldb::WriteBatch batch;
  batch.Delete("b/1");
  batch.Put("b/3", "new");
  EXPECT_TRUE(db->Write(&batch).ok());
  std::string seen;
  for (; scan.Valid(); scan.Next()) seen += scan.rest().ToString() + ",";
  EXPECT_EQ(seen, ",1,2,");
  // The batch has deleted "b/1" by now, but the snapshot was made before it.
  EXPECT_TRUE(Scan(db.get(), snapshot, "b/1").Valid());
  EXPECT_EQ(Read(*db, "b/"), (Entries{{"", "b/"}, {"2", "b/2"}, {"3", "new"}}));
}

TEST_F(DBTest, TransferMakesAnExactCopy) {
  const std::unique_ptr<DB> source = Open("a");
  const std::unique_ptr<DB> destination = Open("b");
  Fill(source.get(), 50);
  destination->Put("old", "1");
  // The values take 50,000 bytes, so the copy needs several batches, and "old" must be gone after
  // them.
  destination->set_max_batch_size(5000);
  EXPECT_TRUE(TransferDB(destination.get(), source.get()).ok());
  EXPECT_EQ(Read(*destination), Read(*source));
  EXPECT_EQ(Read(*destination).size(), 50u);
  EXPECT_TRUE(destination->Clear().ok());
  EXPECT_TRUE(Read(*destination).empty());
}

TEST_F(DBTest, DamageIsReported) {
  Fill(Open("a").get(), 1000);
  for (const auto& file : std::filesystem::directory_iterator(path("a"))) {
    if (file.path().extension() != ".ldb") continue;
    std::fstream table(file.path(),
                       std::ios::in | std::ios::out | std::ios::binary);
    // Spoils the third quarter of the file. The index and the footer stand at the end of a table
    // and stay whole, so the table still opens and the blocks fail one by one.
    table.seekp(file.file_size() / 2);
    table << std::string(file.file_size() / 4, '\xff');
  }
  const std::unique_ptr<DB> damaged = Open("a");
  LogLines log;
  EXPECT_LT(Read(*damaged).size(), 1000u);
  // One line for the whole walk, however many blocks were bad.
  ASSERT_EQ(log.errors().size(), 1u);
  EXPECT_TRUE(log.errors()[0].starts_with("Not all of "));
  // A copy that lacks something is no copy.
  EXPECT_FALSE(TransferDB(Open("b").get(), damaged.get()).ok());
}

TEST_F(DBTest, NoticesEveryBadBitThatMatters) {
  Fill(Open("a").get(), 10);
  const Entries all = Read(*Open("a"));
  const std::string table = StoreFiles(path("a"), ".ldb").back();
  // Some bytes of the blocks, the filter and the index, and all of the footer.
  const uint64_t size = std::filesystem::file_size(table);
  // Steps of 16 end within the last 64 bytes. In a file of 1000 bytes, 928 still leads to 944, and
  // from there each byte is tried, which takes in the footer of 48 bytes from 952 on.
  for (uint64_t at = 0; at < size; at += at + 64 < size ? 16 : 1) {
    SCOPED_TRACE(at);
    FlipBit(table, at, at % 8);
    const std::unique_ptr<DB> db = Open("a");
    const ReadWatch reads;
    int found = 0;
    for (const auto& [key, written] : all) {
      std::string value;
      if (!db->Get(key, &value).ok()) continue;
      ASSERT_EQ(value, written);
      ++found;
    }
    // A key may be missing only if the disk is known to have failed, not as a plain NotFound.
    // Conversely, a flipped bit that costs no key must not call for a repair.
    ASSERT_EQ(reads.failed(), found < 10);
    ASSERT_EQ(db->NeedsRepair(), found < 10);
    // The mark outlasts the opening and would make NeedsRepair true in the next round, even for a
    // bit that does no harm. The second flip below restores the table.
    std::filesystem::remove(path("a/DAMAGED"));
    FlipBit(table, at, at % 8);
  }
}

// The list of tables may be torn with the log still there that a new table was
// to replace. If that is gone, the list passes for an older one, and LevelDB
// would delete the tables that it lacks.
TEST_F(DBTest, NoTableIsLostWithTheEndOfTheirList) {
  Open("whole")->Put("a", "former");
  // Opening again turns the log with "former" into a table. "present" then gets a table of its
  // own, as the compaction below covers no key of the store and merges nothing.
  std::unique_ptr<DB> db = Open("whole");
  db->Put("a", "present");
  const std::string log = StoreFiles(path("whole"), ".log").back();
  std::filesystem::copy(log, path("log"));
  const leveldb::Slice last("\xff");
  db->leveldb()->CompactRange(&last, &last);  // writes the log to a table
  db->Put("b", "later");
  db.reset();
  const std::string list =
      "a/" +
      Content(path("whole/CURRENT")).substr(0, strlen("MANIFEST-000000"));

  std::filesystem::copy(path("whole"), path("a"));
  const uint64_t end = std::filesystem::file_size(path(list));
  const uint64_t zeros = 8;  // with which it ends anyway
  uint64_t size = LogRecords(path(list)).back();
  // An odd step makes the sizes alternate between odd and even, so both kinds of torn list below
  // get their turn.
  for (; size < end - zeros; size += 3) {
    for (const bool has_log : {false, true}) {
      SCOPED_TRACE(size);
      std::filesystem::remove_all(path("a"));
      std::filesystem::copy(path("whole"), path("a"));
      std::filesystem::resize_file(path(list), size);
      // Growing a file fills it with zeros: the list then has its full length but lacks the
      // content of its end.
      if (size % 2 == 0) std::filesystem::resize_file(path(list), end);
      if (has_log) {
        std::filesystem::copy(
            path("log"), path("a") / std::filesystem::path(log).filename());
      } else {
        // Opening must refuse here, since it would otherwise answer with "former" or without "a"
        // at all.
        ASSERT_TRUE(DB::Open(options_, path("a"), &db).IsCorruption());
        ASSERT_TRUE(RepairDB(path("a"), options_).ok());
      }
      const std::unique_ptr<DB> opened = Open("a");
      EXPECT_EQ(Read(*opened), (Entries{{"a", "present"}, {"b", "later"}}));
      EXPECT_EQ(opened->WasRepaired(), !has_log);
    }
  }
}

TEST_F(DBTest, ALogThatCannotBeReadIsLeftAlone) {
  Open("a")->Put("a", "1");
  FaultyEnv env;
  Options broken = options_;
  broken.set_env(&env);
  env.fails_reads = true;
  std::unique_ptr<DB> db;
  // It must not pass for a corruption, which would tell the caller to repair a store that is
  // whole.
  EXPECT_TRUE(DB::Open(broken, path("a"), &db).IsIOError());
  EXPECT_TRUE(RepairDB(path("a"), broken).IsIOError());
  db = Open("a");
  EXPECT_EQ(Read(*db), (Entries{{"a", "1"}}));
  EXPECT_FALSE(db->WasRepaired());
}

// Others could read what is in it, and lock it.
TEST_F(DBTest, OnlyItsUserCanOpenTheFolder) {
  std::filesystem::create_directory(path("existing"));
  std::filesystem::permissions(path("existing"), std::filesystem::perms(0755));
  for (const char* name : {"new", "existing"}) {
    Open(name);
    EXPECT_EQ(std::filesystem::status(path(name)).permissions(),
              std::filesystem::perms(0700))
        << name;
  }
}

// Other programs know only LevelDB's own lock.
TEST_F(DBTest, ALogInUseIsLeftAlone) {
  leveldb::Options options;
  options.create_if_missing = true;
  leveldb::DB* opened = nullptr;
  ASSERT_TRUE(leveldb::DB::Open(options, path("a"), &opened).ok());
  std::unique_ptr<leveldb::DB> other(opened);
  other->Put({}, "a", "1");
  // It is in the middle of its next write.
  const std::string log = StoreFiles(path("a"), ".log").back();
  const uint64_t size = std::filesystem::file_size(log);
  // The added zeros look like a record not yet finished. Neither call may cut them off or take the
  // log for damaged.
  std::filesystem::resize_file(log, size + 20);
  const std::string content = Content(log);

  std::unique_ptr<DB> db;
  EXPECT_TRUE(DB::Open(options_, path("a"), &db).IsIOError());
  EXPECT_TRUE(RepairDB(path("a"), options_).IsIOError());
  EXPECT_EQ(Content(log), content);
  std::filesystem::resize_file(log, size);
  other->Put({}, "b", "2");
  other.reset();
  EXPECT_EQ(Read(*Open("a")), (Entries{{"a", "1"}, {"b", "2"}}));
}

TEST_F(DBTest, AGapInTheLogIsNotForgotten) {
  std::unique_ptr<DB> db = Open("whole");
  for (int i = 0; i < 100; ++i) {
    db->Put(std::to_string(i), std::string(1000, 'v'));
  }
  db.reset();
  // A record takes about 1,025 bytes here, so byte 40,000 lies in the record of key 39. The log is
  // read in blocks of 32,768 bytes, and from the start of that record to the end of its block at
  // 65,536 there is room for parts of 25 records.
  FlipBit(StoreFiles(path("whole"), ".log").back(), 40'000);
  KillAtEachWrite(
      [&](const Options& dying, const FaultyEnv&) {
        DB::Open(dying, path("a"), &db);
        // The opening may have been killed, so its status is not looked at. Replaying replaces the
        // damaged log with a table, and the finding must be on disk before the log is gone.
        db.reset();
      },
      [&] {
        const std::unique_ptr<DB> opened = Open("a");
        EXPECT_TRUE(opened->NeedsRepair());
        // The rest of its block.
        EXPECT_EQ(Read(*opened).size(), 100u - 25u);
      });
}

TEST_F(DBTest, RepairBringsNoFormerValuesBack) {
  std::unique_ptr<DB> db = Open("a");
  for (const char* key : {"a", "changed", "deleted"}) db->Put(key, "former");
  db.reset();
  db = Open("a");
  leveldb::WriteBatch batch;
  batch.Put("changed", "present");
  batch.Delete("deleted");
  db->Write(&batch);
  db.reset();
  // Opened just to turn the log with the present values into a second table.
  Open("a");
  // As a compaction leaves it: older keys in a table with a higher number.
  std::filesystem::rename(StoreFiles(path("a"), ".ldb").front(),
                          path("a/000099.ldb"));

  ASSERT_TRUE(RepairDB(path("a"), options_).ok());
  db = Open("a");
  std::string value;
  EXPECT_TRUE(db->Get("deleted", &value).IsNotFound());
  EXPECT_TRUE(db->Get("changed", &value).ok());
  EXPECT_EQ(value, "present");
}

TEST_F(DBTest, RepairSurvivesAKillAtAnyPoint) {
  Fill(Open("whole").get(), 20);
  Open("whole")->Put("in the log", "1");
  // Byte 20 is in the first block. LevelDB closes a block once it reaches 4,096 bytes, which the
  // fifth value of 1,000 bytes brings about.
  FlipBit(StoreFiles(path("whole"), ".ldb").back(), 20);
  KillAtEachWrite(
      [&](const Options& dying, const FaultyEnv& env) {
        std::unique_ptr<DB> db;
        if (RepairDB(path("a"), dying).ok() && !env.killed()) {
          // The writes of the first opening after the repair count as well, so the kill also falls
          // into that.
          DB::Open(dying, path("a"), &db);
        }
      },
      [&] {
        std::unique_ptr<DB> db;
        // A store killed before its repair was done may still open, as the bad block has not been
        // read yet; the missing mark tells that the repair must be run again. It needs the store
        // closed.
        if (!DB::Open(options_, path("a"), &db).ok() || !db->WasRepaired()) {
          db.reset();
          ASSERT_TRUE(RepairDB(path("a"), options_).ok());
          db = Open("a");
        }
        EXPECT_EQ(Read(*db).size(), 21u - 5u);  // a block holds five
        EXPECT_FALSE(db->NeedsRepair());
      });
}

TEST_F(DBTest, RepairOutlastsAFailureOfTheMachine) {
  Fill(Open("a").get(), 20);
  FlipBit(StoreFiles(path("a"), ".ldb").back(), 20);
  FaultyEnv env;
  Options watched = options_;
  watched.set_env(&env);
  ASSERT_TRUE(RepairDB(path("a"), watched).ok());
  FailMachine(env);
  EXPECT_EQ(Read(*Open("a")).size(), 20u - 5u);  // a block holds five
}

// Without its mark, nobody would make up for the losses again.
TEST_F(DBTest, ARepairIsForgottenOnceWhatMakesUpForItIsSafe) {
  Open("a")->Put("a", "1");
  ASSERT_TRUE(RepairDB(path("a"), options_).ok());
  FaultyEnv env;
  // env is declared before db and therefore outlives the store that uses it.
  options_.set_env(&env);
  std::unique_ptr<DB> db = Open("a");
  ASSERT_TRUE(db->WasRepaired());
  EXPECT_TRUE(db->Put("made up", "2").ok());
  // Put alone does not flush. The new key must reach the disk before the mark goes, or the failure
  // below would take the key and leave no sign of the loss.
  EXPECT_TRUE(db->ForgetRepair().ok());
  db.reset();
  FailMachine(env);
  db = Open("a");
  EXPECT_FALSE(db->WasRepaired());
  EXPECT_EQ(Read(*db), (Entries{{"a", "1"}, {"made up", "2"}}));
}

TEST_F(DBTest, WhatIsWrittenAfterAFailureStays) {
  FaultyEnv env;
  options_.set_env(&env);
  std::unique_ptr<DB> db = Open("a");
  for (int i = 0; i < 100; ++i) {
    if (i == 10) {
      // A failed write may leave part of a record in the log, and replaying could drop sound
      // records behind it. The count of 100 covers the ten keys before the failure and the 90
      // after it, without "failed".
      env.fails = [](const leveldb::Slice&) { return true; };
      EXPECT_FALSE(db->Put("failed", "v").ok());
      env.fails = nullptr;
    }
    EXPECT_TRUE(db->Put(std::to_string(i), std::string(1000, 'v')).ok());
  }
  db.reset();
  EXPECT_EQ(Read(*Open("a")).size(), 100u);
}

TEST_F(DBTest, RepairLeavesAStoreInUseAlone) {
  std::unique_ptr<DB> db = Open("a");
  std::unique_ptr<DB> second;
  Fill(db.get(), 100);
  EXPECT_FALSE(DB::Open(options_, path("a"), &second).ok());
  EXPECT_FALSE(RepairDB(path("a"), options_).ok());
  db->Put("later", "1");
  // Writing and compacting after the refused calls shows that they left the open store's files in
  // place.
  db->leveldb()->CompactRange(nullptr, nullptr);
  db.reset();
  EXPECT_EQ(Read(*Open("a")).size(), 101u);

  EXPECT_TRUE(RepairDB(path("a"), options_).ok());
  EXPECT_EQ(Read(*Open("a")).size(), 101u);
  EXPECT_TRUE(DestroyDB(path("a"), options_).ok());
  // The store is created anew by this opening, hence empty.
  EXPECT_TRUE(Read(*Open("a")).empty());
}

TEST_F(DBTest, WithoutAStoreWritesSucceedAndNothingIsRead) {
  DB none(nullptr);
  leveldb::WriteBatch batch;
  std::string value = "kept";
  EXPECT_TRUE(none.Put("a", "1").ok());
  EXPECT_TRUE(none.Write(&batch).ok());
  // A real store would answer NotFound for an absent key; here the answer is OK with the value
  // untouched.
  EXPECT_TRUE(none.Get("a", &value).ok());
  EXPECT_EQ(value, "kept");
  EXPECT_TRUE(Read(none).empty());
}

}  // namespace
}  // namespace syncer::db
