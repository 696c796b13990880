/*
 * Brings a database's content into memory at a start. Initialize runs two steps over one payload:
 * InitializeObjects upgrades the store, reads the primed types and fills the local indexes, then
 * InitializeIndexes feeds the same payload to autocomplete. Damage met in the first step leads to
 * a repair and a second load, which is why blocks needed later are read there too.
 * ReloadSignalsAndThreads repeats only the upgrades and the local indexes, for two types.
 */
#include <unordered_map>

#include "autocomplete.pb.h"
#include "fragments.pb.h"
#include "syncer.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"
#include "syncer/core/network_delegate.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/types/type.h"

namespace syncer {

using google::protobuf::Arena;

namespace {

constexpr char kFragmentPrefix[] = "fragment/";

// A live contact is added either with its user or, at the end, without one. The map points into
// `primed`, which has to stay unchanged meanwhile.
void IndexUsers(const Payload& primed, Autocomplete* autocomplete) {
  std::unordered_multimap<std::string, const Contact*> contacts;  // by user
  for (const Contact& contact : primed.contacts()) {
    if (!contact.deleted()) contacts.emplace(contact.user_id(), &contact);
  }
  for (const User& user : primed.users()) {
    // Contacts of a deleted user stay in the map, so the last loop adds them as contacts without a
    // user.
    if (user.deleted()) continue;
    const auto [begin, end] = contacts.equal_range(user.id());
    if (begin == end) {
      autocomplete->AddUser(user, proto::autocomplete::PERSON, 0.0);
    }
    for (auto contact = begin; contact != end; ++contact) {
      autocomplete->AddContact(user, *contact->second);
    }
    // Leaves only contacts for which no live user was found. Without this the last loop would add
    // the others a second time.
    contacts.erase(begin, end);
  }
  for (const auto& [user_id, contact] : contacts) {
    autocomplete->AddContactWithoutUser(*contact);
  }
}

void IndexFragments(const Storage& storage, Autocomplete* autocomplete) {
  // Part of a collection may be stored on its own: as "COLLECTION/EXTRA".
  std::vector<proto::fragments::CollectionData> collections;
  storage.ReadFragmentCollections(&collections);
  std::unordered_map<std::string, std::string> ids_of_parts;
  for (const auto& collection : collections) {
    if (!collection.has_collection_extra_id()) continue;
    const std::string& id = collection.fragment_collection_id();
    ids_of_parts[id + "/" + collection.collection_extra_id()] = id;
  }

  std::map<std::string, proto::fragments::Fragment> fragments;
  storage.ReadFragments(kFragmentPrefix, &fragments);
  const size_t begin = std::string(kFragmentPrefix).size();
  for (const auto& [key, fragment] : fragments) {
    // For "fragment/TavrelRecord/all/x>..." this takes "TavrelRecord/all/x", from position 9 up to
    // the first '>'. Without a '>' the length runs past the end and substr takes all the rest.
    const std::string name = key.substr(begin, key.find('>') - begin);
    const auto part = ids_of_parts.find(name);
    autocomplete->AddFragment(fragment,
                              part == ids_of_parts.end() ? name : part->second);
  }
}

// When InitializeIndexes runs, others use the store and it cannot be closed for
// a repair. So what that reads is read once before.
void VerifyBlocksForIndexes(const db::DB* db) {
  for (const std::string& prefix :
       {std::string(kFragmentPrefix), std::string("fragment_collection/"),
        ObjectKey(proto::id::SERVICE_IMPORT, "")}) {
    // The records themselves are not used. A block that fails its checksum is noted when the scan
    // is destroyed, and NeedsRepair then answers true in InitializeObjects.
    for (db::Scan scan(db, prefix); scan.Valid();) scan.Next();
  }
}

// Reports how long a step of the start took. Answers it in milliseconds.
double RecordTime(const std::string& name, int64_t start_usec,
                  NetworkDelegate* delegate) {
  const double ms = MillisecondsSince(start_usec);
  if (delegate) delegate->RecordMetric(name, {{"time_ms", std::to_string(ms)}});
  return ms;
}

}  // namespace

void Database::EnableThumbnailParcels() {
  storage_->EnableThumbnailParcels();
  DoOnce("parcels_initialized", [this] {
    LOG(INFO) << "Downloading parcels for the first time";
    // Collects what the step changes and is dropped with the lambda, so no caller hears of it.
    Changes unreported(Changes::SERVER);
    return storage_->DereferenceDeletedDocumentThumbnails(&unreported);
  });
}

bool Database::InitializeObjects(Payload* primed,
                                 leveldb::Status* repair_status) {
  const int64_t start = steady_timestamp();
  bool loaded = LoadObjects(primed);
  // Asked even when the load succeeded, since scans skip what they cannot read and go on.
  if (db_->NeedsRepair()) {
    // The first load may have filled the payload in part, and the second would append the same
    // objects again.
    primed->Clear();
    loaded = ReopenRepaired(repair_status) && LoadObjects(primed);
  }
  if (!loaded) return false;
  RecordTime("syncer_database_initialize_objects", start, network_delegate_);
  return true;
}

bool Database::LoadObjects(Payload* primed) {
  if (db_->WasRepaired() && !RecoverFromRepair()) return false;
  // Upgrades rewrite records and index entries, so they come before anything is read into memory.
  if (!PerformUpgrades()) return false;
  // Sets a mark with no step to run. The upgrades have stored their own marks by now, yet a new
  // database still counts as empty.
  if (Empty()) DoOnce("installed_usec");
  for (proto::id::Type type : PRIMED_TYPES_) storage_->LoadType(type, primed);
  InitializeLocalIndexes(*primed);
  checksum_->LoadSafeRootIds();
  VerifyBlocksForIndexes(db_.get());
  return true;
}

void Database::InitializeLocalIndexes(const Payload& payload) {
  Type::ForEachType([&](const Type& type) {
    type.InitializeLocalIndexes(storage_.get(), local_indexes_.get(), payload);
  });
}

bool Database::InitializeIndexes(const Payload& primed, Changes* changes) {
  const int64_t start = steady_timestamp();
  Autocomplete* const index = autocomplete();
  for (const auto& thread : primed.threads()) index->AddThread(thread);
  for (const auto& folder : primed.folders()) index->AddFolder(folder);
  IndexUsers(primed, index);
  for (const auto& member : primed.company_members()) {
    index->AddCompanyMember(member);
  }
  for (const auto& config : primed.element_configs()) {
    index->AddElementConfig(config);
  }
  for (const auto& workgroup : primed.workgroups()) {
    index->AddWorkgroup(workgroup);
  }
  for (const auto& member : primed.invited_company_members()) {
    index->AddInvitedCompanyMember(member);
  }
  // Fragments are not part of the payload: they are read from the store here, when a repair is no
  // longer possible.
  IndexFragments(*storage_, index);
  const double ms = RecordTime("syncer_database_initialize_indexes", start,
                               network_delegate_);
  LOG(INFO) << "Autocomplete initialized in " << ms << "ms.";

  // The address book adds its people to the autocomplete index.
  Type::Get(proto::id::SERVICE_IMPORT)
      .UpdateLocalIndexes(storage_.get(), local_indexes_.get(), changes);
  return true;
}

bool Database::Initialize() {
  // Frees the payload as a whole on return, so nothing may keep a pointer into it.
  Arena arena;
  auto* primed = Arena::CreateMessage<Payload>(&arena);
  return InitializeObjects(primed) && InitializeIndexes(*primed, nullptr);
}

bool Database::ReloadSignalsAndThreads() {
  if (!PerformUpgrades()) return false;
  Payload payload;
  storage_->LoadType(proto::id::THREAD, &payload);
  storage_->LoadType(proto::id::SIGNAL, &payload);
  InitializeLocalIndexes(payload);
  return true;
}

}  // namespace syncer
