// The server gives a record made here its id. What stood under the temporary
// one moves in one batch with it, for nobody would find what is left behind:
//
//   object/C/temp:C1     -> object/C/tttAC000001
//   chunk/THREAD/temp:C1 -> chunk/THREAD/tttAC000001   if it is a row
//   index/...            what is listed by its id
//   tempid/temp:C1          tells from now on

#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/write_state.h"
#include "syncer/core/types/type.h"

namespace syncer {

std::unique_ptr<AnyRecord> Storage::WriteState::ReadMadeHere(
    const Type& type, const AnyRecord& incoming) const {
  const std::string temp_id = type.temp_id(incoming);
  return IsTypedTempId(temp_id) && ID::Type(temp_id) == type.type() &&
                 temp_id != type.id(incoming)
             ? storage_->ReadStored(temp_id)
             : nullptr;
}

void Storage::WriteState::ReplaceTempId(const Type& type,
                                        const AnyRecord& incoming,
                                        const AnyRecord& made_here) {
  const std::string id = type.id(incoming);
  const std::string temp_id = type.id(made_here);
  changes_->AddTempId(temp_id, id);
  replaced_ids_[temp_id] = id;
  OverwriteExisting(type, incoming, made_here);
  type.ReplaceId(&batch_, storage_, temp_id, id, changes_);
  if (type.type() == proto::id::THREAD) {
    for (db::Scan scan(storage_->db_, ChunkPrefix(temp_id)); scan.Valid();
         scan.Next()) {
      const std::string row_id = scan.rest().ToString();
      MoveChunk(temp_id, row_id, id, row_id,
                static_cast<const Thread&>(incoming).document_id());
    }
  } else if (type.type() == proto::id::SECTION) {
    // These differ only while the thread was left out of an answer.
    for (const std::string& thread_id :
         std::set{storage_->PresentId(type.root_id(made_here)),
                  type.root_id(incoming)}) {
      MoveChunk(thread_id, temp_id, thread_id, id,
                static_cast<const Section&>(incoming).document_id());
    }
  }
}

// An update of the server may have come first, so that the row has cells under
// the new ids too.
void Storage::WriteState::MoveChunk(const std::string& old_thread_id,
                                    const std::string& old_row_id,
                                    const std::string& thread_id,
                                    const std::string& row_id,
                                    const std::string& document_id) {
  const std::string old_key = ChunkKey(old_thread_id, old_row_id);
  std::string value;
  if (!storage_->db_->Get(old_key, &value).ok()) return;
  batch_.Delete(old_key);
  batch_.Delete(DirtyChunkKey(old_thread_id, old_row_id));
  CellChunk former;
  CellChunk chunk;
  const bool is_taken =
      storage_->ReadCellChunk(thread_id, row_id, &chunk, /*follow=*/false);
  if (!storage_->ReadCellChunk(old_thread_id, old_row_id, &former,
                               /*follow=*/false)) {
    if (is_taken) {
      LOG(ERROR) << "Dropped a damaged copy of a row of " << thread_id;
    } else {
      LOG(ERROR) << "Moved a damaged row of " << thread_id << " as it is";
      batch_.Put(ChunkKey(thread_id, row_id), value);
    }
    return;
  }
  if (is_taken) {
    MergeFormerCells(former, &chunk);
  } else {
    chunk = std::move(former);
  }
  chunk.set_thread_id(thread_id);
  if (!document_id.empty()) chunk.set_document_id(document_id);
  chunk.mutable_rows(0)->set_row_id(row_id);
  // A row that only moves does not change for the editor.
  if (is_taken) {
    WriteCellChunk(chunk);
  } else {
    PutCellChunk(chunk, &batch_);
  }
}

}  // namespace syncer
