// Fragments are stored under the collection that they belong to:
//
//   fragment_collection/COLLECTION
//   fragment/COLLECTION>/FRAGMENT
//
// A collection may have parts, whose keys go on with "/" and the part's name:
//
//   fragment_collection/COLLECTION/EXTRA
//   fragment/COLLECTION/EXTRA>/FRAGMENT

#include <map>

#include "fragments.pb.h"
#include "syncer.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"

namespace syncer {
namespace {

using proto::fragments::CollectionData;
using proto::fragments::Fragment;
using proto::fragments::FragmentCollection;

// The collections that the server is told of even when nothing of them is here,
// in ascending order.
constexpr const char* kRootCollectionIds[] = {"Company/thread/all",
                                              "TavrelRecord/all", "Thread/all",
                                              "Workgroup/thread/all"};

// What a collection's keys have after the family's name.
std::string PathOf(const FragmentCollection& collection) {
  return collection.has_collection_extra_id()
             ? collection.id() + "/" + collection.collection_extra_id()
             : collection.id();
}

void WriteCollection(const FragmentCollection& collection,
                     leveldb::WriteBatch* batch) {
  CollectionData data;
  data.set_fragment_collection_id(collection.id());
  data.set_updated_usec(collection.updated_usec());
  if (collection.has_collection_extra_id()) {
    data.set_collection_extra_id(collection.collection_extra_id());
  }
  batch->Put("fragment_collection/" + PathOf(collection), ToBytes(data));
  for (const Fragment& fragment : collection.fragments()) {
    const std::string key =
        "fragment/" + PathOf(collection) + ">/" + fragment.id();
    if (fragment.deleted()) {
      batch->Delete(key);
    } else {
      batch->Put(key, ToBytes(fragment));
    }
  }
}

// Deletes the outdated fragments and answers them; all of them, and the
// collection, when that is deleted.
std::vector<Fragment> DeleteCollectionFragments(
    const db::DB* db, const FragmentCollection& collection,
    leveldb::WriteBatch* batch) {
  std::vector<Fragment> deleted;
  // Without the ">" of the keys: the parts of the collection are reached too.
  for (db::Scan scan(db, "fragment/" + PathOf(collection)); scan.Valid();
       scan.Next()) {
    Fragment fragment;
    ParseValue(scan.value(), &fragment);
    if (!collection.deleted() &&
        fragment.updated_usec() >= collection.tombstone_usec()) {
      continue;
    }
    batch->Delete(scan.key());
    fragment.set_deleted(true);
    deleted.push_back(std::move(fragment));
  }
  if (collection.deleted()) {
    batch->Delete("fragment_collection/" + PathOf(collection));
  }
  return deleted;
}

}  // namespace

void Storage::ReadFragments(const std::string& key_prefix,
                            std::map<std::string, Fragment>* fragments) const {
  const Lock lock(&mutex_);
  for (db::Scan scan(db_, key_prefix); scan.Valid(); scan.Next()) {
    Fragment fragment;
    ParseValue(scan.value(), &fragment);
    if (!fragment.deleted()) {
      (*fragments)[scan.key().ToString()] = std::move(fragment);
    }
  }
}

void Storage::ReadFragmentCollections(
    std::vector<CollectionData>* collections) const {
  const Lock lock(&mutex_);
  std::set<std::string> stored_ids;
  for (db::Scan scan(db_, "fragment_collection/"); scan.Valid(); scan.Next()) {
    ParseValue(scan.value(), &collections->emplace_back());
    stored_ids.insert(collections->back().fragment_collection_id());
  }
  for (const char* id : kRootCollectionIds) {
    if (stored_ids.contains(id)) continue;
    CollectionData& data = collections->emplace_back();
    data.set_fragment_collection_id(id);
    data.set_updated_usec(0);
  }
}

bool Storage::ApplyFragmentCollections(const Payload& payload,
                                       Changes* changes) {
  std::vector<const FragmentCollection*> collections;
  for (const FragmentCollection& collection : payload.fragment_collections()) {
    // Without an id it would stand for all of them.
    if (!collection.id().empty()) collections.push_back(&collection);
  }
  if (collections.empty()) return true;
  WriteState write(this, changes);
  Autocomplete* const autocomplete = local_indexes_->autocomplete();

  for (const FragmentCollection* collection : collections) {
    WriteCollection(*collection, write.batch());
  }
  if (!write.Commit()) return false;
  for (const FragmentCollection* collection : collections) {
    for (const Fragment& fragment : collection->fragments()) {
      autocomplete->AddFragment(fragment, collection->id());
    }
  }

  std::map<const FragmentCollection*, std::vector<Fragment>> deleted;
  for (const FragmentCollection* collection : collections) {
    if (collection->tombstone_usec() > 0 || collection->deleted()) {
      deleted[collection] =
          DeleteCollectionFragments(db_, *collection, write.batch());
    }
  }
  if (!write.Commit()) return false;
  for (const auto& [collection, fragments] : deleted) {
    for (const Fragment& fragment : fragments) {
      autocomplete->AddFragment(fragment, collection->id());
    }
  }
  return true;
}

}  // namespace syncer
