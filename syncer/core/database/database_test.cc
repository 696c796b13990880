/*
 * Starts real stores in temporary folders, harms or blocks them between starts, and checks what
 * the next start finds. Each Opening is one start: it opens the store in its constructor and
 * closes it when destroyed, so a store is free for the next start only once the Opening before it
 * is gone. A preference called "mark" is written in one start and read in a later one to show that
 * the data survived. The two statuses tell whether the store opened at once or went through a
 * repair.
 */
#include "syncer/core/database/database.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "testing/full_disk.h"
#include "testing/log_lines.h"
#include "testing/store_files.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

constexpr const char* kUserId = TestDatabase::kUserId;
constexpr const char* kServer = TestDatabase::kServer;
constexpr char kLocalServer[] = "http://localhost:8080";

// One start of the engine.
struct Opening {
  // The order of the members matters: they are initialized as declared, and the call to Open that
  // sets `opened` writes into the database and both statuses, which must exist by then.
  Database database;
  leveldb::Status open_status, repair_status;
  bool opened;

  // Open writes the repair status only when it tries a repair. It therefore starts as
  // NotSupported, and a test that still finds this value knows that no repair was tried.
  explicit Opening(const TemporaryFolder& folder, const char* server = kServer,
                   bool wipe_first = false, bool create_if_missing = true)
      : repair_status(leveldb::Status::NotSupported("no repair")),
        opened(database.Open(kUserId, folder.path(), server, wipe_first,
                             create_if_missing, true, &open_status,
                             &repair_status)) {}
};

// An Opening passed as a temporary lives to the end of the caller's full expression, so the store
// is closed again before the next statement.
std::string Mark(const Opening& opening) {
  return opening.database.preferences()->Get("mark");
}

TEST(Database, TellsLocalServersFromOthers) {
  // The development domain counts wherever it stands in the address, even in a query. A numeric
  // address must match as a whole: a port and one final slash may follow, but "/2" may not, three
  // numbers are too few, and the scheme must be in lower case.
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
    // This start fails at the wipe, before it tries to open anything, so the mark read through the
    // first opening must be unchanged.
    const Opening other(folder, server, /*wipe_first=*/true);
    EXPECT_FALSE(other.opened);
    EXPECT_EQ(Mark(opening), server);
  }
  EXPECT_TRUE(
      std::filesystem::exists(folder.path() + "/uuuAE000001.2.0/CURRENT"));
  EXPECT_TRUE(std::filesystem::exists(folder.path() +
                                      "/uuuAE000001.local.2.0/CURRENT"));
  EXPECT_EQ(Mark(Opening(folder, kLocalServer)), kLocalServer);
  // Wiping the local store must leave the other one alone, which the next line checks.
  EXPECT_EQ(Mark(Opening(folder, kLocalServer, /*wipe_first=*/true)), "");
  EXPECT_EQ(Mark(Opening(folder)), kServer);
  EXPECT_TRUE(Database::WipeDatabase(kUserId, folder.path(), kServer));

  // No store is made where none is to be made.
  const Opening absent(folder, kServer, false, /*create_if_missing=*/false);
  // InvalidArgument is neither corruption nor an I/O error, so Open gives up without calling the
  // repair.
  EXPECT_FALSE(absent.opened);
  EXPECT_TRUE(absent.open_status.IsInvalidArgument());
  EXPECT_TRUE(absent.repair_status.IsNotSupportedError());
}

// A second process, which asks for a store when it is told to.
class OtherProcess {
 public:
  // Made before the store is opened: it must know nothing of that.
  explicit OtherProcess(const std::function<bool()>& is_refused) {
    CHECK(pipe(start_) == 0);
    id_ = fork();
    if (id_ != 0) return;
    // The child closes its copy of the writing end. Otherwise its read would never see the end of
    // the pipe if the parent closed its own end without sending a byte.
    close(start_[1]);
    char byte;
    // Exit code 0 means refused. _exit skips the exit handlers and the buffered output that the
    // child inherited from the test.
    _exit(read(start_[0], &byte, 1) == 1 && is_refused() ? 0 : 1);
  }
  ~OtherProcess() {
    close(start_[0]);
    close(start_[1]);
  }

  // Good for one call: the child answers a single byte and exits.
  bool IsRefused() {
    int status = 1;
    return write(start_[1], "x", 1) == 1 && waitpid(id_, &status, 0) == id_ &&
           status == 0;
  }

 private:
  int start_[2];
  pid_t id_;
};

// Whether all that can be asked for a store in this folder is refused.
bool RefusesAll(const std::string& directory) {
  Database database;
  leveldb::Status status;
  const bool opened = database.Open(kUserId, directory, kServer, false, true,
                                    true, &status, nullptr);
  const bool repaired =
      db::RepairDB(directory + "/uuuAE000001.2.0/.", db::Options()).ok();
  const bool wiped = Database::WipeDatabase(kUserId, directory, kServer);
  // A store in use answers Open with an I/O error, upon which Open tries a repair itself. That
  // must be refused too, or `opened` could become true.
  return !opened && status.IsIOError() && !repaired && !wiped;
}

TEST(Database, KeepsAStoreInUseFromEverybodyElse) {
  // The link points to its own folder, so all these spellings lead to the same store. A guard that
  // compared paths as text would miss that.
  for (const char* spelling : {"", "/", "/.", "/link", "/link/link/"}) {
    SCOPED_TRACE(spelling);
    const TemporaryFolder folder;
    std::filesystem::create_directory_symlink(".", folder.path() + "/link");
    const std::string lost = folder.path() + "/uuuAE000001.2.0/lost";
    OtherProcess other([&] { return RefusesAll(folder.path() + spelling); });
    {
      const Opening opening(folder);
      ASSERT_TRUE(opening.opened);
      // This folder must outlast the refused repairs and wipes.
      std::filesystem::create_directory(lost);
      const auto write = [&](int begin, int end) {
        for (int i = begin; i < end; ++i) {
          opening.database.preferences()->Set(std::to_string(i), "x");
        }
      };
      write(0, 1000);
      EXPECT_TRUE(RefusesAll(folder.path() + spelling));
      // The other process asks after this one was refused. With POSIX record locks, closing any
      // descriptor of a file drops the process's locks on it, so a refusal within this process
      // could let others in.
      EXPECT_TRUE(other.IsRefused());
      write(1000, 2000);
    }
    EXPECT_TRUE(std::filesystem::exists(lost));
    std::map<std::string, std::string> preferences;
    Opening(folder).database.preferences()->GetAll(&preferences);
    // Keys 0 to 999 were written before the attempts and 1000 to 1999 after them. The full count
    // shows that neither the old data nor the store's ability to take writes was harmed.
    EXPECT_EQ(preferences.size(), 2000u);
  }
}

TEST(Database, RepairsAStoreThatDoesNotOpen) {
  using Path = const std::string&;
  const struct {
    const char* name;
    void (*damage)(Path store);
  } cases[] = {
      {"CURRENT damaged",
       [](Path store) { std::ofstream(store + "/CURRENT") << "damaged"; }},
      {"CURRENT missing",
       [](Path store) { std::filesystem::remove(store + "/CURRENT"); }},
      {"the list of tables missing",
       [](Path store) {
         // CURRENT holds the name of the file that lists the tables.
         std::string name;
         std::ifstream(store + "/CURRENT") >> name;
         std::filesystem::remove(store + "/" + name);
       }},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    const TemporaryFolder folder;
    const std::string store = folder.path() + "/uuuAE000001.2.0";
    Opening(folder).database.preferences()->Set("mark", "in a table");
    // Opening the store again moves the first write from the log into a table, while this second
    // one stays in the new log. The repair has to gather both.
    Opening(folder).database.preferences()->Set("later", "in the log");
    test.damage(store);
    // Begun after the preparing starts, whose own "Opened" lines would otherwise be in the list.
    const LogLines log;
    const Opening opening(folder);
    ASSERT_TRUE(opening.opened);
    // Although this start may create a store, one without CURRENT must be reported as damaged and
    // not taken for a new one.
    EXPECT_TRUE(opening.open_status.IsCorruption());
    EXPECT_TRUE(opening.repair_status.ok());
    EXPECT_EQ(Mark(opening), "in a table");
    EXPECT_EQ(opening.database.preferences()->Get("later"), "in the log");
    EXPECT_EQ(log.Of(LogMessage::INFO),
              (std::vector<std::string>{"SYNCER Repaired DB at " + store,
                                        "SYNCER Opened DB at " + store}));
  }
}

TEST(Database, NeedsNoRepairForAWriteThatWasCutOff) {
  // The log holds so long a write in several parts.
  for (const int missing : {1, 100, 50'000, 70'030}) {
    SCOPED_TRACE(missing);
    const TemporaryFolder folder;
    {
      const Opening opening(folder);
      opening.database.preferences()->Set("mark", "kept");
      opening.database.preferences()->Set("cut", std::string(70'000, 'x'));
    }
    const std::string log =
        StoreFiles(folder.path() + "/uuuAE000001.2.0", ".log").back();
    std::filesystem::resize_file(log,
                                 std::filesystem::file_size(log) - missing);
    const Opening opening(folder);
    // An incomplete write at the end of the log is dropped as unfinished, not treated as
    // corruption.
    EXPECT_TRUE(opening.open_status.ok());
    EXPECT_TRUE(opening.repair_status.IsNotSupportedError());
    EXPECT_EQ(Mark(opening), "kept");
  }
}

TEST(Database, LosesNothingToARepairOnAFullDisk) {
  const TemporaryFolder folder;
  Opening(folder).database.preferences()->Set("mark", "kept");
  {
    const FullDisk full_disk;
    const Opening opening(folder);
    // The I/O error leads to a repair, which fails on the full disk as well. It must leave the
    // store as it was, so that a start with room again finds the mark.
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
  // It has met another bad block since.
  std::ofstream(folder.path() + "/uuuAE000001.2.0/DAMAGED") << "";
  EXPECT_TRUE(Database::WipeDatabase(kUserId, folder.path(), kServer));
  // Not even the store's own folder may remain.
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST(Database, StaysWithTheOldStoreWhenATransferIsDue) {
  const TemporaryFolder folder;
  // Open reads this preference from the store it has just opened, so it takes effect at the next
  // start.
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
