#include "syncer/core/database/database.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "syncer/core/database/test_database.h"
#include "testing/full_disk.h"
#include "testing/log_lines.h"

namespace syncer {
namespace {

constexpr const char* kUserId = TestDatabase::kUserId;
constexpr const char* kServer = TestDatabase::kServer;
constexpr char kLocalServer[] = "http://localhost:8080";

// One start of the engine.
struct Opening {
  Database database;
  leveldb::Status open_status, repair_status;
  bool opened;

  explicit Opening(const TemporaryFolder& folder, const char* server = kServer,
                   bool wipe_first = false, bool create_if_missing = true)
      : repair_status(leveldb::Status::NotSupported("no repair")),
        opened(database.Open(kUserId, folder.path(), server, wipe_first,
                             create_if_missing, true, &open_status,
                             &repair_status)) {}
};

std::string Mark(const Opening& opening) {
  return opening.database.preferences()->Get("mark");
}

TEST(Database, TellsLocalServersFromOthers) {
  const struct {
    const char* url;
    bool local;
  } cases[] = {
      {"http://localhost:8080/api", true},
      {"https://api.dev.wexa.example/", true},
      {"https://api.wexa.example/?from=dev.wexa.example", true},
      {"https://127.0.0.1", true},
      {"http://10.0.0.12:8080/", true},
      {"http://10.0.0.12/2", false},
      {"HTTP://10.0.0.12", false},
      {"http://10.0.0", false},
      {"https://api.wexa.example/", false},
      {"", false},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(IsLocalServer(test.url), test.local) << test.url;
  }
}

TEST(Database, KeepsAStoreForEachKindOfServerUntilItIsWiped) {
  const TemporaryFolder folder;
  for (const char* server : {kServer, kLocalServer}) {
    const Opening opening(folder, server);
    ASSERT_TRUE(opening.opened);
    EXPECT_TRUE(opening.open_status.ok());
    EXPECT_TRUE(opening.repair_status.IsNotSupportedError());
    opening.database.preferences()->Set("mark", server);

    // A store in use can be neither wiped nor opened anew, nor is it repaired.
    EXPECT_FALSE(Database::WipeDatabase(kUserId, folder.path(), server));
    const Opening other(folder, server, /*wipe_first=*/true);
    EXPECT_FALSE(other.opened);
    EXPECT_EQ(Mark(opening), server);
  }
  EXPECT_TRUE(
      std::filesystem::exists(folder.path() + "/uuuAE000001.2.0/CURRENT"));
  EXPECT_TRUE(std::filesystem::exists(folder.path() +
                                      "/uuuAE000001.local.2.0/CURRENT"));
  EXPECT_EQ(Mark(Opening(folder, kLocalServer)), kLocalServer);
  EXPECT_EQ(Mark(Opening(folder, kLocalServer, /*wipe_first=*/true)), "");
  EXPECT_EQ(Mark(Opening(folder)), kServer);
  EXPECT_TRUE(Database::WipeDatabase(kUserId, folder.path(), kServer));

  // Nothing is made where nothing is to be made.
  const Opening absent(folder, kServer, false, /*create_if_missing=*/false);
  EXPECT_FALSE(absent.opened);
  EXPECT_TRUE(absent.open_status.IsInvalidArgument());
  EXPECT_TRUE(absent.repair_status.IsNotSupportedError());
}

TEST(Database, LeavesAStoreAloneThatAnotherProcessHolds) {
  const TemporaryFolder folder;
  int start[2];
  ASSERT_EQ(pipe(start), 0);
  const pid_t child = fork();
  if (child == 0) {
    char byte;
    if (read(start[0], &byte, 1) != 1) _exit(2);
    const Opening opening(folder);
    _exit(!opening.opened && opening.open_status.IsIOError() ? 0 : 1);
  }

  const Opening opening(folder);
  ASSERT_TRUE(opening.opened);
  const auto write = [&](int begin, int end) {
    for (int i = begin; i < end; ++i) {
      ASSERT_TRUE(opening.database.preferences()->Set(std::to_string(i), "x"));
    }
  };
  write(0, 1000);
  ASSERT_EQ(::write(start[1], "x", 1), 1);
  int status;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  write(1000, 2000);
  std::map<std::string, std::string> preferences;
  opening.database.preferences()->GetAll(&preferences);
  EXPECT_EQ(preferences.size(), 2000u);
  close(start[0]);
  close(start[1]);
}

TEST(Database, RepairsADamagedStore) {
  const TemporaryFolder folder;
  Opening(folder).database.preferences()->Set("mark", "kept");
  std::ofstream(folder.path() + "/uuuAE000001.2.0/CURRENT") << "damaged";
  const LogLines log;
  const Opening opening(folder);
  ASSERT_TRUE(opening.opened);
  EXPECT_TRUE(opening.open_status.IsCorruption());
  EXPECT_TRUE(opening.repair_status.ok());
  EXPECT_EQ(Mark(opening), "kept");
  EXPECT_EQ(log.Of(LogMessage::INFO),
            (std::vector<std::string>{
                "SYNCER Repaired DB at " + folder.path() + "/uuuAE000001.2.0",
                "SYNCER Opened DB at " + folder.path() + "/uuuAE000001.2.0"}));
}

TEST(Database, LosesNothingToARepairOnAFullDisk) {
  const TemporaryFolder folder;
  Opening(folder).database.preferences()->Set("mark", "kept");
  {
    const FullDisk full_disk;
    const Opening opening(folder);
    EXPECT_FALSE(opening.opened);
    EXPECT_TRUE(opening.open_status.IsIOError());
  }
  EXPECT_EQ(Mark(Opening(folder)), "kept");
}

TEST(Database, WipesAlsoWhatARepairSetAside) {
  const TemporaryFolder folder;
  Opening(folder).database.preferences()->Set("mark", "private");
  std::ofstream(folder.path() + "/uuuAE000001.2.0/CURRENT") << "damaged";
  ASSERT_TRUE(Opening(folder).repair_status.ok());
  EXPECT_TRUE(Database::WipeDatabase(kUserId, folder.path(), kServer));
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST(Database, StaysWithTheOldStoreWhenATransferIsDue) {
  const TemporaryFolder folder;
  Opening(folder).database.preferences()->Set("rocksdb_migration_finished",
                                              "yes");
  const LogLines log;
  EXPECT_TRUE(Opening(folder).opened);
  EXPECT_EQ(log.errors(),
            std::vector<std::string>{
                "DB transfer failed: Not implemented: RocksDB not supported, "
                "continuing with old database"});
}

}  // namespace
}  // namespace syncer
