#include "syncer/app/loops/pending_parcels_loop.h"

#include <vector>

#include "syncer.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/delegate.h"
#include "syncer/app/element_resource_store.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"

namespace syncer {
namespace {

constexpr double kRetrySeconds = 60;

}  // namespace

void PendingParcelsLoop::ExecuteUpdate() {
  // Without a folder for the files nothing can be done before the next start.
  if (!element_resource_store_->Initialize()) return;
  std::vector<Parcel> parcels;
  if (!database_->storage()->ReadPendingParcels(&parcels)) {
    ScheduleAgain(kRetrySeconds);
    return;
  }

  double delay = 0;
  std::set<std::pair<std::string, std::string>> refused;
  for (const Parcel& parcel : parcels) {
    if (!ProcessManifest(parcel)) {
      delay = kRetrySeconds;
      continue;
    }
    Changes changes(Changes::SERVER);
    if (database_->storage()->FinalizePendingParcel(parcel, &changes)) {
      changes.Log(Source::FINALIZE_PARCELS);
      delegate_->ApplyChanges(changes);
      continue;
    }
    // Most likely a newer version came meanwhile, and the next pass takes that
    // one. The same version again means that the disk takes nothing.
    const auto version = std::make_pair(parcel.key(), parcel.version());
    if (refused_.contains(version)) delay = kRetrySeconds;
    refused.insert(version);
  }
  refused_ = std::move(refused);
  ScheduleAgain(delay);
}

bool PendingParcelsLoop::ProcessManifest(const Parcel& manifest) {
  if (manifest.type() != Parcel::ELEMENT_RESOURCE_MANIFEST) {
    LOG(ERROR) << "Found pending parcel of unexpected type: " << manifest.type()
               << " key: " << manifest.key();
    return false;
  }
  ElementResourceStore::Hashes hashes;
  if (!ElementResourceStore::ExtractHashes(manifest, &hashes)) return false;
  element_resource_store_->MergeHashes(manifest.key(), hashes);

  bool complete = true;
  for (const auto& [resource, hash] : hashes) {
    const auto exists = [&] {
      return element_resource_store_->LocalFileExists(manifest.key(), hash);
    };
    if (exists()) continue;
    api_->CdnDownloadHashToPath(
        hash, element_resource_store_->LocalFilePath(manifest.key(), hash));
    complete &= exists();
  }
  return complete;
}

}  // namespace syncer
