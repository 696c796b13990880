#ifndef TESTING_LOCAL_DATA_H_
#define TESTING_LOCAL_DATA_H_

#include <leveldb/env.h>

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/checksum.h"
#include "syncer/core/db.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/network_delegate.h"
#include "syncer/core/preferences.h"
#include "syncer/core/presence.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/type.h"
#include "testing/temporary_folder.h"

namespace syncer {

// Notes what the local data asks of the application.
struct TestDelegate : NetworkDelegate {
  using Arguments = std::map<std::string, std::string>;

  void ScheduleSavePayloads(double seconds) override {
    save_delays.push_back(seconds);
  }
  void WakeParcelsLoop() override { ++parcels_wakes; }
  void WakePendingParcelsLoop() override { ++pending_parcels_wakes; }
  void RecordMetric(const std::string& name,
                    const Arguments& arguments) override {
    metrics.emplace_back(name, arguments);
  }
  void RecordMetric(const std::string& name) override {
    RecordMetric(name, {});
  }

  std::vector<double> save_delays;
  int parcels_wakes = 0;
  int pending_parcels_wakes = 0;
  std::vector<std::pair<std::string, Arguments>> metrics;
};

// All local data of a signed-in user, on a real store in a temporary folder
// that goes with the object.
//
//   LocalData data;
//   Changes changes(Changes::EDITOR);
//   data.storage->Write(&thread, &changes);
//   EXPECT_EQ(data.Keys("dirty/"), ...);
class LocalData {
 public:
  static constexpr char kUserId[] = "uuuAE000001";

  // The file system and the limit for snapshots hold for later openings too.
  explicit LocalData(leveldb::Env* env = leveldb::Env::Default(),
                     uint64_t snapshot_storage_limit = 100 << 20)
      : env_(env), snapshot_storage_limit_(snapshot_storage_limit) {
    Open();
  }

  ~LocalData() { Close(); }

  LocalData(const LocalData&) = delete;
  LocalData& operator=(const LocalData&) = delete;

  // What is in memory goes, as when the process ends.
  void Close() {
    storage.reset();
    index.reset();
    preferences.reset();
    presence.reset();
    local_indexes.reset();
    checksum.reset();
    db.reset();
  }

  // Opens the store and builds what is held in memory.
  void Open() {
    options_.set_create_if_missing(true);
    options_.set_max_open_files(20);
    options_.set_bloom_filter_bits_per_key(10);
    options_.set_env(env_);
    const leveldb::Status status = db::DB::Open(options_, path(), &db);
    if (!status.ok()) LOG(ERROR) << status.ToString();
    CHECK(status.ok());
    checksum = std::make_unique<Checksum>(db.get());
    local_indexes = std::make_unique<LocalIndexes>(
        kUserId, proto::rollouts::RolloutState());
    presence = std::make_unique<Presence>(kUserId);
    preferences = std::make_unique<Preferences>(db.get());
    index = std::make_unique<Index>(db.get());
    storage =
        std::make_unique<Storage>(db.get(), checksum.get(), local_indexes.get(),
                                  presence.get(), snapshot_storage_limit_);
    storage->set_network_delegate(&delegate);
    checksum->set_network_delegate(&delegate);

    Payload primed;
    for (const proto::id::Type type : PRIMED_TYPES_) {
      storage->LoadType(type, &primed);
    }
    Type::ForEachType([&](const Type& type) {
      type.InitializeLocalIndexes(storage.get(), local_indexes.get(), primed);
    });
    checksum->LoadSafeRootIds();
  }

  void Reopen() {
    Close();
    Open();
  }

  void set_env(leveldb::Env* env) { env_ = env; }
  std::string path() const { return folder_.path() + "/store"; }

  // The keys that begin so, in their order.
  std::vector<std::string> Keys(const std::string& prefix = "") const {
    std::vector<std::string> keys;
    for (db::Scan scan(db.get(), prefix); scan.Valid(); scan.Next()) {
      keys.push_back(scan.key().ToString());
    }
    return keys;
  }

  // The ids of a stored index.
  std::vector<std::string> Ids(const std::string& index_name) const {
    std::vector<std::string> ids;
    index->Read(index_name, &ids);
    return ids;
  }

  // Empty when there is none.
  std::string Value(const std::string& key) const {
    std::string value;
    db->Get(key, &value);
    return value;
  }

  TestDelegate delegate;
  std::unique_ptr<db::DB> db;
  std::unique_ptr<Checksum> checksum;
  std::unique_ptr<LocalIndexes> local_indexes;
  std::unique_ptr<Presence> presence;
  std::unique_ptr<Preferences> preferences;
  std::unique_ptr<Index> index;
  std::unique_ptr<Storage> storage;

 private:
  db::Options options_;  // the open store reads it
  leveldb::Env* env_;
  const uint64_t snapshot_storage_limit_;
  TemporaryFolder folder_;
};

}  // namespace syncer

#endif  // TESTING_LOCAL_DATA_H_
