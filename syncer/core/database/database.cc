// Each user has a store for each kind of server, a folder named
//
//   USER.2.0         the data of the production server
//   USER.local.2.0   that of a local or development server
//
// beside which "2.1" instead of "2.0" names the store of another kind that the
// data may move to one day.

#include "syncer/core/database/database.h"

#include <re2/re2.h>

#include "rollouts.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"

namespace syncer {
namespace {

constexpr char kDevelopmentDomain[] = "dev.wexa.example";

// The path without the version that ends it.
std::string StorePath(const std::string& user_id, const std::string& directory,
                      const std::string& api_base_url) {
  return directory + "/" + user_id + "." +
         (IsLocalServer(api_base_url) ? "local." : "");
}

}  // namespace

bool IsLocalServer(const std::string& api_base_url) {
  return api_base_url.find("localhost") != std::string::npos ||
         api_base_url.find(kDevelopmentDomain) != std::string::npos ||
         RE2::FullMatch(api_base_url,
                        R"(https?://\d+\.\d+\.\d+\.\d+(?::\d+)?/?)");
}

Database::Database() = default;
Database::Database(int64_t snapshot_capacity)
    : snapshot_capacity_(snapshot_capacity) {}

Database::~Database() {
  // The next start is to know what the last compaction met.
  if (db_) db_->NeedsRepair();
}

bool Database::Open(const std::string& user_id, const std::string& directory,
                    const std::string& api_base_url, bool wipe_first,
                    bool create_if_missing, bool /*unused*/,
                    leveldb::Status* open_status,
                    leveldb::Status* repair_status) {
  CHECK(!db_);
  user_id_ = user_id;
  if (wipe_first && !WipeDatabase(user_id, directory, api_base_url)) {
    return false;
  }
  const std::string path = StorePath(user_id, directory, api_base_url);
  path_ = path + "2.0";
  options_ = std::make_unique<db::Options>();
  options_->set_create_if_missing(create_if_missing);
  options_->set_max_open_files(20);
  options_->set_bloom_filter_bits_per_key(10);
  if (!OpenStore(open_status, repair_status)) return false;
  if (db_->NeedsRepair() && !ReopenRepaired(repair_status)) return false;

  proto::rollouts::RolloutState rollout_state;
  preferences_->GetRolloutState(&rollout_state);
  if (rollout_state.syncer_db_migration() ||
      !preferences_->Get("rocksdb_migration_finished").empty()) {
    std::unique_ptr<db::DB> db;
    const leveldb::Status status =
        db::DB::Open(*options_, path + "2.1", &db, db::ROCKSDB);
    LOG(ERROR) << "DB transfer failed: " << status.ToString()
               << ", continuing with old database";
  }
  LOG(INFO) << "SYNCER Opened DB at " << path_;
  return true;
}

bool Database::OpenStore(leveldb::Status* open_status,
                         leveldb::Status* repair_status) {
  leveldb::Status status = db::DB::Open(*options_, path_, &db_);
  if (open_status) *open_status = status;
  // A store that others have open also answers with an I/O error. The repair
  // then refuses.
  if (status.IsCorruption() || status.IsIOError()) {
    if (!RepairStore(repair_status)) return false;
    status = db::DB::Open(*options_, path_, &db_);
    if (repair_status) *repair_status = status;
  }
  if (!status.ok()) {
    LOG(ERROR) << "Could not open " << path_ << ": " << status.ToString();
    return false;
  }
  CHECK(db_);
  MakeParts();
  return true;
}

bool Database::RepairStore(leveldb::Status* repair_status) {
  const leveldb::Status status = db::RepairDB(path_, *options_);
  if (repair_status) *repair_status = status;
  if (status.ok()) {
    LOG(INFO) << "SYNCER Repaired DB at " << path_;
  } else {
    LOG(ERROR) << "SYNCER Unable to repair DB at " << path_ << ": "
               << status.ToString();
  }
  return status.ok();
}

bool Database::ReopenRepaired(leveldb::Status* repair_status) {
  // Only the damaged store can tell them, but it may take no writes any more.
  leveldb::WriteBatch outdated;
  DropOutdatedEdits(&outdated);
  const bool dropped = db_->Write(&outdated).ok();
  const bool has_thumbnails = storage_->thumbnail_parcels_enabled();
  index_.reset();
  storage_.reset();
  checksum_.reset();
  preferences_.reset();
  db_.reset();

  // Without room for a repair, the edits that can be read are still to be sent.
  RepairStore(repair_status);
  if (!OpenStore(nullptr, repair_status)) return false;
  if (!dropped) db_->Write(&outdated);
  if (has_thumbnails) storage_->EnableThumbnailParcels();
  SetNetworkDelegate(network_delegate_);
  return true;
}

void Database::MakeParts() {
  preferences_ = std::make_unique<Preferences>(db_.get());
  proto::rollouts::RolloutState rollout_state;
  preferences_->GetRolloutState(&rollout_state);
  local_indexes_ = std::make_unique<LocalIndexes>(user_id_, rollout_state);
  presence_ = std::make_unique<Presence>(user_id_);
  checksum_ = std::make_unique<Checksum>(db_.get());
  storage_ =
      snapshot_capacity_
          ? std::make_unique<Storage>(db_.get(), checksum_.get(),
                                      local_indexes_.get(), presence_.get(),
                                      *snapshot_capacity_)
          : std::make_unique<Storage>(db_.get(), checksum_.get(),
                                      local_indexes_.get(), presence_.get());
  index_ = std::make_unique<Index>(db_.get());
}

bool Database::WipeDatabase(const std::string& user_id,
                            const std::string& directory,
                            const std::string& api_base_url) {
  const std::string path = StorePath(user_id, directory, api_base_url);
  const bool wiped = WipeDatabase(path + "2.0");
  return WipeDatabase(path + "2.1") && wiped;
}

bool Database::WipeDatabase(const std::string& path) {
  LOG(INFO) << "Destroying old database files at: " << path;
  const leveldb::Status status = db::DestroyDB(path, db::Options());
  if (!status.ok()) {
    LOG(ERROR) << "Failed to destroy the database: " << status.ToString();
  }
  return status.ok();
}

void Database::SetNetworkDelegate(NetworkDelegate* delegate) {
  network_delegate_ = delegate;
  storage_->set_network_delegate(delegate);
  checksum_->set_network_delegate(delegate);
}

bool Database::DoOnce(const std::string& name,
                      const std::function<bool()>& work) {
  const db::ReadWatch reads;
  if (!preferences_->Get(name).empty()) return true;
  if (reads.failed() || (work && !work())) return false;
  preferences_->Set(name, std::to_string(timestamp()));
  return true;
}

}  // namespace syncer
