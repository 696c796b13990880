/*
 * Loads single records and parcels into the response. LoadObject is the gate for records: it
 * remembers what was met, holds mobile clients to their limits and trims what it read. The folder
 * and thread loaders build on it and add thumbnails, noting the keys of those that are not stored.
 * AddPendingParcels hands these keys over, so it must run after the loading is done.
 */
#include "syncer.pb.h"
#include "syncer/app/loader/js_syncer_loader.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database/database.h"
#include "syncer/core/types/type.h"

namespace syncer {

namespace {

// What a mobile client gets at once.
constexpr int kMobileCount = 1000;
// Compared before a record is read, so the one that passes the limit still comes and the next one
// waits.
constexpr size_t kMobileBytes = 200000;

// Clears what the editor has no use for.
void Trim(AnyRecord* record) {
  if (record->GetDescriptor() == Thread::descriptor()) {
    static_cast<Thread*>(record)->clear_search_data();
  } else if (record->GetDescriptor() == Section::descriptor()) {
    auto* section = static_cast<Section*>(record);
    section->clear_root_id();
    section->clear_part_checksum();
    section->clear_modality();
    section->clear_is_guest();
  }
}

}  // namespace

JsSyncerLoader::JsSyncerLoader(Database* database, Metrics* metrics,
                               const LoadData_Request& request,
                               LoadData_Response* response)
    : database_(database),
      metrics_(metrics),
      request_(request),
      response_(response) {}

AnyRecord* JsSyncerLoader::LoadObject(const std::string& id, bool counted) {
  if (ID::Type(id) == proto::id::CELL_SECTION) {
    LOG(WARN) << "Cell " << id << " should not be loaded directly.";
    return nullptr;
  }
  // Comes before the limits, so a record that is already in the response is returned even when
  // they are reached. The value may be null, for an id that fits no list.
  const auto known = objects_.find(id);
  if (known != objects_.end()) return known->second;
  const bool is_limited = counted && request_.mobile();
  if (is_limited &&
      (loaded_count_ >= kMobileCount || loaded_bytes_ >= kMobileBytes)) {
    response_->mutable_followup_request()->add_object_ids(id);
    return nullptr;
  }

  AnyRecord* record = AddPayloadObject(response_->mutable_objects(), id);
  // The record already stands in the response when it is read, which is why a missing one leaves
  // an empty place. One that was read but has no id of its own counts as missing too.
  if (!record || !database_->LoadObject(id, record, true) ||
      Type::Get(id).id(*record).empty()) {
    if (record) record->Clear();  // of what a damaged value left
    // Three parts are a view without a thread. Returning before objects_ is set means that it is
    // looked for again on the next request for it, and each try leaves another empty record.
    if (ID::parseTavrelRecordViewSyncerId(id).size() == 3) {
      LOG(INFO) << "User record view " << id << " has not downloaded yet.";
      return nullptr;
    }
    LOG(WARN) << "Requested object " << id << " was not found.";
  }
  if (record) Trim(record);
  objects_[id] = record;
  if (is_limited) {
    ++loaded_count_;
    if (record) loaded_bytes_ += record->ByteSizeLong();
  }
  return record;
}

void JsSyncerLoader::LoadFolderObject(const std::string& id) {
  const FolderObject* entry = Load<FolderObject>(id);
  if (!entry || !entry->has_object_id()) return;
  if (ID::Type(entry->object_id()) == proto::id::THREAD) {
    LoadThreadWithThumbnail(entry->object_id());
  } else {
    LoadObject(entry->object_id());
  }
}

void JsSyncerLoader::LoadThreadWithThumbnail(const std::string& id) {
  const Thread* thread = Load<Thread>(id);
  if (!thread || !thread->has_document_id()) return;
  LoadObject(thread->document_id());
  // The thread may still hold the id that the document had before it was saved, while its
  // thumbnail is kept under the present one.
  const std::string document_id =
      database_->storage()->PresentId(thread->document_id());
  // The parcel is added before the read, so a missing thumbnail leaves an empty one. It is noted
  // for fetching unless the document has only a temporary id.
  if (!database_->storage()->ReadParcel(Parcel::THUMBNAIL, document_id,
                                        response_->add_parcels()) &&
      !ID::IsTempId(document_id)) {
    thumbnail_keys_.push_back(document_id);
  }
}

void JsSyncerLoader::LoadElementConfig(const std::string& id) {
  LoadObject(id);
  if (!database_->storage()->ReadParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, id,
                                        response_->add_parcels())) {
    element_manifest_keys_.push_back(id);
  }
}

void JsSyncerLoader::LoadParcel(const Parcel& wanted, PendingParcels* pending) {
  const std::string key = database_->storage()->PresentId(wanted.key());
  Parcel stored;
  if (database_->storage()->ReadParcel(wanted.type(), key, &stored)) {
    *response_->add_parcels() = stored;
    // Stored "9" is sent for a wanted "9" or "8" and that is all; for "10" it is sent and the
    // newer one is fetched as well.
    if (!ParcelType::KeyLess(stored.version(), wanted.version())) return;
  } else if (ID::IsTempId(key)) {
    return;
  }
  pending->emplace(wanted.type(), key, wanted.version());
}

void JsSyncerLoader::AddPendingParcels(PendingParcels* pending) const {
  for (const std::string& key : thumbnail_keys_) {
    // A key may have been noted several times, but the set keeps equal entries once.
    pending->emplace(Parcel::THUMBNAIL, key, "0");
  }
  for (const std::string& key : element_manifest_keys_) {
    pending->emplace(Parcel::ELEMENT_RESOURCE_MANIFEST, key, "0");
  }
}

void JsSyncerLoader::LoadFragmentCollection(const std::string&) {
  LOG(WARN) << "Native autocomplete does not use fragment collections.";
}

}  // namespace syncer
