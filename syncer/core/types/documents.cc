// Documents and what they consist of.

#include <algorithm>

#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/storage/position_path.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/known_type.h"
#include "syncer/core/types/predicates.h"

namespace syncer::types {
namespace {

// In the lists of how many of its parents a section stands. Real ones have one
// or two, and each list holds the section's path and, twice, its id. Stores of
// before may list one under more.
constexpr int kMaxListedParents = 100;

// Keeps the lists and look-ups around documents in step with the records as these are written,
// removed or given their final ids. Section::Entries() says which lists a section stands in, and
// UpdateIndexes() changes them in the batch; AddToLocalIndexes() follows once the batch is stored.
// ReplaceId() moves the lists named after a temporary id and rewrites the unsaved records that
// refer to it. The classes declare no fields and work on the storage, batch and change set passed
// in.
class Document : public KnownType<syncer::Document, proto::id::DOCUMENT> {
 public:
  // A live document keeps its thumbnail. The parcel is given up when the record is removed or is
  // written as deleted.
  void DereferenceParcels(Storage* storage, const AnyRecord& record,
                          bool removing) const override {
    const syncer::Document& document = Cast(record);
    if (storage->thumbnail_parcels_enabled() &&
        (removing || document.deleted())) {
      storage->DereferenceParcel(Parcel::THUMBNAIL, document.id());
    }
  }

  // The first step moves the list of sections to its new name. The second changes document_id in
  // unsaved sections, which would otherwise go on naming the old id.
  void ReplaceId(leveldb::WriteBatch* batch, Storage* storage,
                 const std::string& old_id, const std::string& new_id,
                 Changes* changes) const override {
    Index(storage->db()).ReplaceId(batch, old_id, new_id, {"Section"}, changes);
    storage->ReplaceIdInDirtyObjects(batch, old_id, new_id,
                                     {proto::id::SECTION}, {"document_id"});
  }

  void AddToLocalIndexes(const AnyRecord& record, Storage*,
                         LocalIndexes* local_indexes, Changes*) const override {
    Add(Cast(record), local_indexes);
  }

  void InitializeLocalIndexes(Storage*, LocalIndexes* local_indexes,
                              const Payload& payload) const override {
    for (const auto& document : payload.documents()) {
      Add(document, local_indexes);
    }
  }

 private:
  // Used for records as written and as loaded, so the look-up and the search are filled alike
  // after a start.
  static void Add(const syncer::Document& document,
                  LocalIndexes* local_indexes) {
    local_indexes->SetThreadIdForDocId(document.id(), document.thread_id());
    local_indexes->autocomplete()->AddDocument(document);
  }
};

class Section : public KnownType<syncer::Section, proto::id::SECTION> {
 public:
  std::string root_id(const AnyRecord& record) const override {
    return Cast(record).thread_id();
  }

  // An antimatter section counts as 0, whatever checksum it carries.
  uint64_t part_checksum(const AnyRecord& record) const override {
    const syncer::Section& section = Cast(record);
    return section.is_antimatter_section() ? 0 : section.part_checksum();
  }

  // Entries() cuts long paths, so a key with the whole path needs a removal of its own. At exactly
  // kMaxPositionPathSize the cut path is the whole one, and nothing more is to be done.
  void UpdateIndexes(leveldb::WriteBatch* batch, Storage* storage,
                     const std::string& user_id, const AnyRecord& record,
                     bool remove, Changes* changes) const override {
    KnownType::UpdateIndexes(batch, storage, user_id, record, remove, changes);
    const syncer::Section& section = Cast(record);
    const std::string& path = section.position_path();
    if (!remove || path.size() <= kMaxPositionPathSize) return;
    // Stores may hold keys with the whole path, all of a section or none. To
    // delete many that are not there would take as much memory as they would.
    const std::vector<IndexEntry> entries = Entries(section);
    // The document's list, the first of the entries, stands for them all: if the section has no
    // key with its whole path there, none is looked for in the parents' lists. When the list has a
    // replacement, the key is sought in that.
    const std::string name =
        storage->ReplacementOfIndex(entries[0].name).value_or(entries[0].name);
    std::string id;
    const std::string key = Index::MakeKey(name, path, section.id());
    if (!storage->db()->Get(key, &id).ok()) return;
    for (const IndexEntry& entry : entries) {
      WriteEntry(batch, *storage, changes, entry.name, section.id(), path,
                 /*remove=*/true);
    }
  }

  // Of these lists the editor knows only the document's.
  void AddIndexChanges(const AnyRecord& record,
                       Changes* changes) const override {
    const syncer::Section& section = Cast(record);
    changes->AddIndexId("Section/" + section.document_id(), section.id(),
                        /*in_place=*/true);
  }

  void ReplaceId(leveldb::WriteBatch* batch, Storage* storage,
                 const std::string& old_id, const std::string& new_id,
                 Changes* changes) const override {
    Index(storage->db())
        .ReplaceId(batch, old_id, new_id, {"Section/child"}, changes);
    for (const std::string& id : storage->DirtyRecordsNaming(old_id)) {
      // Comments on this section name its id as well; they are left to ReplaceAnnotationId()
      // below.
      if (ID::IsTempId(id) && ID::Type(id) == proto::id::SECTION) {
        ReplaceParent(batch, storage, id, old_id, new_id);
      }
    }
    ReplaceAnnotationId(batch, storage, old_id, new_id, changes);
  }

 protected:
  // The document's list has to stay first, as UpdateIndexes() takes its name from entries[0]. A
  // section with 150 parents gets 101 entries: the document's and those of its first 100 parents.
  std::vector<IndexEntry> Entries(
      const syncer::Section& section) const override {
    const bool listed = IsListed(section);
    const std::string sort_key =
        section.position_path().substr(0, kMaxPositionPathSize);
    std::vector<IndexEntry> entries = {
        {"Section/" + section.document_id(), sort_key, listed}};
    const auto& parent_ids = section.parents().ids();
    for (int i = 0; i < std::min(parent_ids.size(), kMaxListedParents); ++i) {
      entries.push_back({"Section/child/" + parent_ids[i], sort_key, listed});
    }
    return entries;
  }

 private:
  // Replaces the old id wherever it stands among the parents, even twice. Nothing is written when
  // the record is gone or does not name it as a parent.
  static void ReplaceParent(leveldb::WriteBatch* batch, Storage* storage,
                            const std::string& id, const std::string& old_id,
                            const std::string& new_id) {
    auto section = storage->Read<syncer::Section>(id, /*follow=*/false);
    if (!section) return;
    bool changed = false;
    for (std::string& parent_id : *section->mutable_parents()->mutable_ids()) {
      if (parent_id != old_id) continue;
      parent_id = new_id;
      changed = true;
    }
    if (changed) storage->UpdateDirtyObject(id, *section, batch);
  }
};

// The cells of a spreadsheet are stored with their row.
class CellSection : public KnownType<syncer::Section, proto::id::CELL_SECTION> {
 public:
  // An empty root would keep a cell out of the checksums, but WriteObject() turns cells away
  // before it asks for one.
  std::string root_id(const AnyRecord& record) const override {
    LOG(WARN) << "root_id should not be called on cell section " << id(record);
    return "";
  }
};

class UserDocumentOverlay : public KnownType<syncer::UserDocumentOverlay,
                                             proto::id::USER_DOCUMENT_OVERLAY> {
 public:
  bool keeps_checksums() const override { return false; }
};

}  // namespace

Types DocumentTypes() {
  return {new Document, new Section, new CellSection, new UserDocumentOverlay};
}

}  // namespace syncer::types
