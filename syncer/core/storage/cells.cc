#include "syncer/core/storage/cells.h"

#include <leveldb/write_batch.h>

#include <set>

#include "syncer.pb.h"
#include "syncer/core/bytes.h"
#include "syncer/core/id.h"
#include "syncer/core/log.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

bool NamesRowAndCol(const std::string& cell_id) {
  return ID::IsCellSectionId(cell_id) && cell_id.find(';') != std::string::npos;
}

// The id that is known for another one, else an empty text.
std::string Find(const std::map<std::string, std::string>& ids,
                 const std::string& id) {
  const auto found = ids.find(id);
  return found == ids.end() ? "" : found->second;
}

// Reads the row, or else the row as it was stored before its thread or itself
// got their ids.
void ReadRow(const Storage& storage, const CellRow& row,
             const FormerIds& former_ids, CellChunk* chunk) {
  if (storage.ReadCellChunk(row.thread_id, row.row_id, chunk, true)) return;
  const std::string thread_id = Find(former_ids, row.thread_id);
  const std::string row_id = Find(former_ids, row.row_id);
  if (!row_id.empty() &&
      storage.ReadCellChunk(row.thread_id, row_id, chunk, false)) {
    return;
  }
  if (!thread_id.empty()) {
    storage.ReadCellChunk(thread_id, row_id.empty() ? row.row_id : row_id,
                          chunk, false);
  }
}

// Fills in what a new row lacks. False when the stored row is another one.
bool InitializeChunk(const CellRow& row, CellChunk* chunk) {
  if (chunk->thread_id().empty()) chunk->set_thread_id(row.thread_id);
  if (chunk->document_id().empty()) chunk->set_document_id(row.document_id);
  if (chunk->container_id().empty() && !row.container_id.empty()) {
    chunk->set_container_id(row.container_id);
  }
  if (chunk->rows().empty()) chunk->add_rows()->set_row_id(row.row_id);

  const std::string& stored_id = chunk->rows(0).row_id();
  // One of the two may be the temporary id of the same row.
  if (stored_id == row.row_id ||
      ID::IsTempId(stored_id) != ID::IsTempId(row.row_id)) {
    return true;
  }
  LOG(ERROR) << "Found unexpected row mismatch " << stored_id << " "
             << row.row_id;
  return false;
}

// Puts the row's ids in place of temporary ones. Answers whether it changed.
bool ReplaceChunkTempIds(const CellRow& row, CellChunk* chunk,
                         leveldb::WriteBatch* batch) {
  const std::string old_thread_id = chunk->thread_id();
  const std::string old_row_id = chunk->rows(0).row_id();
  const auto replace = [](const std::string& id, std::string* stored_id) {
    if (id.empty() || id == *stored_id || !ID::IsTempId(*stored_id)) {
      return false;
    }
    *stored_id = id;
    return true;
  };
  const bool document_changed =
      replace(row.document_id, chunk->mutable_document_id());
  const bool thread_changed =
      replace(row.thread_id, chunk->mutable_thread_id());
  const bool row_changed =
      replace(row.row_id, chunk->mutable_rows(0)->mutable_row_id());
  if (thread_changed || row_changed) {
    batch->Delete(ChunkKey(old_thread_id, old_row_id));
    batch->Delete(DirtyChunkKey(old_thread_id, old_row_id));
  }
  return document_changed || thread_changed || row_changed;
}

}  // namespace

std::string RowIdOf(const Section& cell) {
  if (cell.parents().ids_size() == 2) return cell.parents().ids(0);
  return NamesRowAndCol(cell.id()) ? ID::GetRowId(cell.id()) : "";
}

std::string ColIdOf(const Section& cell) {
  if (cell.parents().ids_size() == 2) return cell.parents().ids(1);
  return NamesRowAndCol(cell.id()) ? ID::GetColId(cell.id()) : "";
}

void ForEachCell(CellChunk* chunk,
                 const std::function<void(Section* cell)>& callback) {
  for (CellChunk::Row& row : *chunk->mutable_rows()) {
    for (CellChunk::Cell& cell : *row.mutable_cells()) {
      callback(cell.mutable_cell_section());
    }
  }
}

bool AnyCellSection(const CellChunk& chunk,
                    const std::function<bool(const Section& cell)>& predicate) {
  for (const CellChunk::Row& row : chunk.rows()) {
    for (const CellChunk::Cell& cell : row.cells()) {
      if (predicate(cell.cell_section())) return true;
    }
  }
  return false;
}

bool ChunkHasDirtyCells(const CellChunk& chunk) {
  return AnyCellSection(chunk, [](const Section& cell) {
    return !cell.dirty().empty() || !cell.pending().empty();
  });
}

void PutCellChunk(const CellChunk& chunk, leveldb::WriteBatch* batch) {
  const std::string& thread_id = chunk.thread_id();
  const std::string& row_id = chunk.rows(0).row_id();
  batch->Put(ChunkKey(thread_id, row_id), ToBytes(chunk));
  if (ChunkHasDirtyCells(chunk)) {
    batch->Put(DirtyChunkKey(thread_id, row_id), "");
  } else {
    batch->Delete(DirtyChunkKey(thread_id, row_id));
  }
}

bool CellParents::Find(const std::string& id) {
  const auto [entry, is_new] = found_.try_emplace(id, false);
  if (!is_new) return entry->second;
  const Type& type = Type::Get(id);
  const auto record = type.New();
  entry->second = record && storage_->Read(id, record.get(), false);
  if (entry->second && !type.temp_id(*record).empty()) {
    former_ids_[id] = type.temp_id(*record);
  }
  return entry->second;
}

std::optional<CellChunk> UpdateCellChunk(
    const Storage& storage, const CellRow& row, const FormerIds& former_ids,
    const std::function<bool(const Section& incoming, Section* stored)>& merge,
    leveldb::WriteBatch* batch) {
  CellChunk chunk;
  ReadRow(storage, row, former_ids, &chunk);
  if (!InitializeChunk(row, &chunk)) return std::nullopt;
  auto* const cells = chunk.mutable_rows(0)->mutable_cells();
  std::map<std::string, std::string> current_ids;  // of the columns
  for (const auto& [column, incoming] : row.cells) {
    const auto former = former_ids.find(column);
    if (former != former_ids.end()) current_ids[former->second] = column;
  }

  const auto merge_all = [&merge](const std::vector<const Section*>& incoming,
                                  CellChunk::Cell* cell) {
    bool changed = false;
    for (const Section* section : incoming) {
      changed |= merge(*section, cell->mutable_cell_section());
    }
    return changed;
  };

  bool changed = false;
  std::set<std::string> merged_columns;
  for (CellChunk::Cell& cell : *cells) {
    for (const std::string& column :
         {cell.col_id(), Find(current_ids, cell.col_id()),
          Find(former_ids, cell.col_id())}) {
      const auto incoming = row.cells.find(column);
      if (incoming == row.cells.end()) continue;
      if (ID::IsTempId(cell.col_id())) cell.set_col_id(column);
      merged_columns.insert(column);
      changed |= merge_all(incoming->second, &cell);
      break;
    }
  }
  for (const auto& [column, incoming] : row.cells) {
    if (merged_columns.contains(column)) continue;
    CellChunk::Cell* cell = cells->Add();
    cell->set_col_id(column);
    if (merge_all(incoming, cell)) {
      changed = true;
    } else {
      cells->RemoveLast();
    }
  }

  changed |= ReplaceChunkTempIds(row, &chunk, batch);
  if (!changed) return std::nullopt;
  return chunk;
}

}  // namespace syncer
