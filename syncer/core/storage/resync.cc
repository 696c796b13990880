// Having the server send records again. Each gets a part checksum and a
// modality that no copy of the server's has: the next comparison finds it out
// of date, and the copy that then comes replaces it.

#include "id.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"
#include "syncer/core/types/type.h"

namespace syncer {

// Each record is written by itself: a failure leaves the others to go on with.
bool Storage::RewriteObjectsOfType(
    proto::id::Type id_type,
    const std::function<bool(const AnyRecord& record)>& selected) {
  const Type& type = Type::Get(id_type);
  const auto record = type.New();
  if (!record || !HasObjectKey(id_type)) return true;
  bool complete = true;
  Changes changes(Changes::EDITOR);  // nobody is told
  WriteState write(this, &changes);
  for (db::Scan scan(db_, ObjectKey(id_type, ""), /*fill_cache=*/false);
       scan.Valid(); scan.Next()) {
    if (!ParseRecord(type, scan.key(), scan.value(), record.get())) {
      LOG(ERROR) << "Left the damaged record " << scan.rest().ToString()
                 << " as it is";
      continue;
    }
    if (selected && !selected(*record)) continue;
    type.SetChecksumMarker(record.get());
    write.WriteObject(type, *record, Source::UNKNOWN);
    complete &= write.Commit();
  }
  return write.Commit() && complete;
}

}  // namespace syncer
