#include "syncer/core/types/known_type.h"

#include "syncer/core/lists/index.h"
#include "syncer/core/storage/storage.h"

namespace syncer::types {

void WriteEntry(leveldb::WriteBatch* batch, const Storage& storage,
                Changes* changes, const std::string& name,
                const std::string& id, const std::string& sort_key,
                bool remove) {
  const auto new_name = storage.ReplacementOfIndex(name);
  // The entry may still be under the old name: ReplaceId renames some lists
  // only.
  Index::Write(batch, changes, name, id, sort_key, remove || new_name);
  if (new_name) Index::Write(batch, changes, *new_name, id, sort_key, remove);
}

}  // namespace syncer::types
