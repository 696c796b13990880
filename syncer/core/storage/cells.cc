/*
 * Keeps the cells of one spreadsheet row in one record and merges new cells into it. Incoming
 * cells go through CellRows, which maps their ids to the present ones and sorts them by row and
 * column. UpdateCellChunk merges one such row into the stored record and hands it back if it
 * changed; PutCellChunk then puts it into a batch together with its mark. Cells left under
 * temporary ids are brought together by ReplaceColumnIds and MergeFormerCells. These functions
 * work on rows(0), so a chunk needs a row before it gets to them.
 */
#include "syncer/core/storage/cells.h"

#include <leveldb/write_batch.h>

#include <set>
#include <tuple>

#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/id.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/storage.h"

namespace syncer {
namespace {

// The ';' is checked first because RowIdOf and ColIdOf take the id apart only after this, as in
// s:rrrAC000001;cccAC000001.
bool NamesRowAndCol(const std::string& cell_id) {
  return ID::IsCellSectionId(cell_id) && cell_id.find(';') != std::string::npos;
}

// Whether a cell has unsaved edits, and the other one has none or earlier ones.
// What was not sent yet is later than what was.
bool HasLaterEdits(const Section& cell, const Section& other) {
  // Tuples compare from left to right, so time decides only between cells in the same state: a
  // pending cell of time 900 gives (true, false, 900) and loses to a dirty one of time 100, (true,
  // true, 100). Without edits the time counts as 0, so two unedited cells tie and neither is
  // later.
  const auto lateness = [](const Section& section) {
    const bool dirty = !section.dirty().empty();
    const bool edited = dirty || !section.pending().empty();
    return std::tuple(edited, dirty, edited ? section.updated_usec() : 0);
  };
  return lateness(cell) > lateness(other);
}

// Whether the column has a cell already. If so, the one that stood under a
// temporary id takes its place when it has the later edits.
bool MergeFormerCell(const Section& former, const std::string& col_id,
                     CellChunk::Row* row) {
  for (CellChunk::Cell& cell : *row->mutable_cells()) {
    if (cell.col_id() != col_id) continue;
    if (HasLaterEdits(former, cell.cell_section())) {
      *cell.mutable_cell_section() = former;
    }
    // True also when the former cell lost, so that the caller drops it instead of giving the
    // column a second cell.
    return true;
  }
  return false;
}

// Fills in what a new row lacks.
void InitializeChunk(const CellRow& row, CellChunk* chunk) {
  if (chunk->thread_id().empty()) chunk->set_thread_id(row.thread_id);
  if (chunk->document_id().empty()) chunk->set_document_id(row.document_id);
  if (chunk->container_id().empty() && !row.container_id.empty()) {
    chunk->set_container_id(row.container_id);
  }
  // The code that follows takes rows(0) for granted, so a chunk that was not stored gets its row
  // here.
  if (chunk->rows().empty()) chunk->add_rows()->set_row_id(row.row_id);
}

// Puts the row's ids in place of temporary ones. Answers whether it changed.
bool ReplaceChunkTempIds(const CellRow& row, CellChunk* chunk) {
  const auto replace = [](const std::string& id, std::string* stored_id) {
    // Only a temporary id gives way; a permanent one stays even when the incoming id differs.
    if (id.empty() || id == *stored_id || !ID::IsTempId(*stored_id)) {
      return false;
    }
    *stored_id = id;
    return true;
  };
  bool changed = replace(row.document_id, chunk->mutable_document_id());
  changed |= replace(row.thread_id, chunk->mutable_thread_id());
  changed |= replace(row.row_id, chunk->mutable_rows(0)->mutable_row_id());
  return changed;
}

}  // namespace

std::string RowIdOf(const Section& cell) {
  // Two parents are the row and then the column. With any other number the cell's id decides.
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
    // A row whose edits are all pending must keep its mark, because UnclaimDirtyObjects finds rows
    // by their marks.
    return !cell.dirty().empty() || !cell.pending().empty();
  });
}

void PutCellChunk(const CellChunk& chunk, leveldb::WriteBatch* batch) {
  const std::string& thread_id = chunk.thread_id();
  const std::string& row_id = chunk.rows(0).row_id();
  batch->Put(ChunkKey(thread_id, row_id), ToBytes(chunk));
  // The mark goes into the same batch as the row, so one is not written without the other.
  // Deleting a mark that does not exist does nothing.
  if (ChunkHasDirtyCells(chunk)) {
    batch->Put(DirtyChunkKey(thread_id, row_id), "");
  } else {
    batch->Delete(DirtyChunkKey(thread_id, row_id));
  }
}

void ReplaceColumnIds(const Storage& storage, CellChunk* chunk) {
  CellChunk::Row* const row = chunk->mutable_rows(0);
  auto* const cells = row->mutable_cells();
  // If two temporary columns were both replaced by the same id, the first cell finds none there
  // and is renamed; the second finds the first, is merged into it and erased. As erase answers the
  // next cell, the loop steps on only when nothing was erased.
  for (auto cell = cells->begin(); cell != cells->end();) {
    const auto col_id = storage.ReplacementOf(cell->col_id());
    if (col_id && MergeFormerCell(cell->cell_section(), *col_id, row)) {
      cell = cells->erase(cell);
    } else {
      if (col_id) cell->set_col_id(*col_id);
      ++cell;
    }
  }
}

void MergeFormerCells(const CellChunk& former, CellChunk* chunk) {
  CellChunk::Row* const row = chunk->mutable_rows(0);
  // Column ids are compared as they stand, so both chunks need their present ones by now.
  for (const CellChunk::Cell& cell : former.rows(0).cells()) {
    if (!MergeFormerCell(cell.cell_section(), cell.col_id(), row)) {
      *row->add_cells() = cell;
    }
  }
}

CellRows::CellRows(const Storage* storage, const std::string& thread_id,
                   const std::string& document_id,
                   const std::string& container_id)
    : storage_(storage),
      thread_id_(storage->PresentId(thread_id)),
      document_id_(storage->PresentId(document_id)),
      container_id_(storage->PresentId(container_id)) {}

bool CellRows::Add(const Section* cell) {
  const std::string row_id = storage_->PresentId(RowIdOf(*cell));
  const std::string col_id = storage_->PresentId(ColIdOf(*cell));
  if (row_id.empty() || col_id.empty()) return false;
  const auto [row, is_new] = rows_.try_emplace(row_id);
  if (is_new)
    row->second = {thread_id_, document_id_, container_id_, row_id, {}};
  // Cells that name one column by a temporary and by its present id meet in the same list, in the
  // order they were added.
  row->second.cells[col_id].push_back(cell);
  return true;
}

std::optional<CellChunk> UpdateCellChunk(
    const Storage& storage, const CellRow& row,
    const std::function<bool(const Section& incoming, Section* stored)>&
        merge) {
  CellChunk chunk;
  // The result is not needed: a chunk that comes back without a row is filled in next. What is
  // filled in does not count as a change.
  storage.ReadCellChunk(row.thread_id, row.row_id, &chunk, /*follow=*/false);
  InitializeChunk(row, &chunk);
  auto* const cells = chunk.mutable_rows(0)->mutable_cells();

  const auto merge_all = [&merge](const std::vector<const Section*>& incoming,
                                  CellChunk::Cell* cell) {
    bool changed = false;
    // Sections for one column build on each other: the second is merged into what the first left.
    for (const Section* section : incoming) {
      changed |= merge(*section, cell->mutable_cell_section());
    }
    return changed;
  };

  bool changed = false;
  std::set<std::string> merged_columns;
  for (CellChunk::Cell& cell : *cells) {
    const auto incoming = row.cells.find(cell.col_id());
    if (incoming == row.cells.end()) continue;
    merged_columns.insert(cell.col_id());
    changed |= merge_all(incoming->second, &cell);
  }
  for (const auto& [column, incoming] : row.cells) {
    if (merged_columns.contains(column)) continue;
    CellChunk::Cell* cell = cells->Add();
    cell->set_col_id(column);
    // The cell is added before the merge, which needs somewhere to write. If nothing was taken
    // over, it goes again, so that the row gets no empty cell.
    if (merge_all(incoming, cell)) {
      changed = true;
    } else {
      cells->RemoveLast();
    }
  }

  // A replaced id is reason enough to write the row, even if no cell changed.
  changed |= ReplaceChunkTempIds(row, &chunk);
  if (!changed) return std::nullopt;
  return chunk;
}

}  // namespace syncer
