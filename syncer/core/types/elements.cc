// Elements of documents and the Tavrel records that they show.

#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/id.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/types/known_type.h"

namespace syncer::types {
namespace {

// None of these records is covered by checksums.
template <typename T, proto::id::Type kType>
class ElementType : public KnownType<T, kType> {
 public:
  // Says how the records of elements are listed and searched, while their common base leaves them
  // out of the checksums. Configs go to the search and, when usable, to one list of all; views go
  // to a list named by the last part of their ids. The other records add nothing to what KnownType
  // does.
  bool keeps_checksums() const override { return false; }
};

class ElementConfig
    : public ElementType<syncer::ElementConfig, proto::id::ELEMENT_CONFIG> {
 public:
  void AddToLocalIndexes(const AnyRecord& record, Storage*,
                         LocalIndexes* local_indexes, Changes*) const override {
    // Deleted and disabled configs are passed on too; the condition in Entries() is for the list
    // alone.
    local_indexes->autocomplete()->AddElementConfig(Cast(record));
  }

 protected:
  std::vector<IndexEntry> Entries(
      const syncer::ElementConfig& config) const override {
    return {{"ElementConfig/all", config.id(),
             !config.deleted() && !config.disabled()}};
  }
};

class TavrelRecordView : public ElementType<syncer::TavrelRecordView,
                                            proto::id::TAVREL_RECORD_VIEW> {
 protected:
  std::vector<IndexEntry> Entries(
      const syncer::TavrelRecordView& view) const override {
    const std::vector<std::string> parts =
        ID::parseTavrelRecordViewSyncerId(view.id());
    // The fourth part names the list, so an id with any other number of parts gives no entry, and
    // parts[3] is read only when it exists.
    if (parts.size() != 4) return {};  // a view outside of threads
    return {{"ThreadRecordView/" + parts[3], view.id(), !view.deleted()}};
  }
};

}  // namespace

Types ElementTypes() {
  return {
      new ElementConfig,
      new ElementType<syncer::TavrelRecord, proto::id::TAVREL_RECORD>,
      new TavrelRecordView,
      new ElementType<syncer::TavrelRecordDescribeView,
                      proto::id::TAVREL_RECORD_DESCRIBE_VIEW>,
      new ElementType<syncer::TavrelRecordDescribeLayoutsView,
                      proto::id::TAVREL_RECORD_DESCRIBE_LAYOUTS_VIEW>,
  };
}

}  // namespace syncer::types
