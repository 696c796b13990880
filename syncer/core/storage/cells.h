// The cells of spreadsheets. All cells of a row are one record, a CellChunk;
// each cell is a section that names its row and its column.
//
// A cell may name them by temporary ids long after these were replaced. Where
// it stands goes by the present ids alone: a row moves in the batch that names
// it or its thread, and its columns are renamed whenever it is read.

#ifndef SYNCER_CORE_STORAGE_CELLS_H_
#define SYNCER_CORE_STORAGE_CELLS_H_

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace leveldb {
class WriteBatch;
}

namespace syncer {

class CellChunk;
class Section;
class Storage;

// What a cell names: its two parents, else what its id says. Empty when neither
// tells.
std::string RowIdOf(const Section& cell);
std::string ColIdOf(const Section& cell);

void ForEachCell(CellChunk* chunk,
                 const std::function<void(Section* cell)>& callback);
bool AnyCellSection(const CellChunk& chunk,
                    const std::function<bool(const Section& cell)>& predicate);

// Whether a cell has edits that were not sent or not answered.
bool ChunkHasDirtyCells(const CellChunk& chunk);

// Puts the chunk into the batch, with its mark when it has such cells.
void PutCellChunk(const CellChunk& chunk, leveldb::WriteBatch* batch);

// Gives the columns of a row that was read their present ids, and leaves one
// cell in each.
void ReplaceColumnIds(const Storage& storage, CellChunk* chunk);

// Adds the cells that were stored for the same row under a temporary id. Of two
// in one column that with the later unsaved edits stays, else the chunk's.
void MergeFormerCells(const CellChunk& former, CellChunk* chunk);

// Cells that come in for one row. All ids are the present ones.
struct CellRow {
  std::string thread_id;
  std::string document_id;
  std::string container_id;  // the spreadsheet's section; may be empty
  std::string row_id;
  // By column, in the order in which they are merged.
  std::map<std::string, std::vector<const Section*>> cells;
};

// Sorts cells that come in for one document into their rows.
class CellRows {
 public:
  CellRows(const Storage* storage, const std::string& thread_id,
           const std::string& document_id, const std::string& container_id);

  // Borrows the cell. False when it names no row or no column.
  bool Add(const Section* cell);

  // By their ids.
  auto begin() const { return rows_.begin(); }
  auto end() const { return rows_.end(); }

 private:
  const Storage* const storage_;
  const std::string thread_id_;
  const std::string document_id_;
  const std::string container_id_;
  std::map<std::string, CellRow> rows_;
};

// Merges the cells into the stored row and answers the row when it changed. The
// caller writes it.
//
// `merge` gets each cell with the stored cell of its column, which is empty
// when there is none yet, and answers whether it changed that one.
std::optional<CellChunk> UpdateCellChunk(
    const Storage& storage, const CellRow& row,
    const std::function<bool(const Section& incoming, Section* stored)>& merge);

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_CELLS_H_
