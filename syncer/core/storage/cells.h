// The cells of spreadsheets. All cells of a row are one record, a CellChunk;
// each cell is a section that names its row and its column.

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

// Where a cell stands: its two parents, else what its id says. Empty when
// neither tells.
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

// The temporary ids that threads, rows and columns had, by their ids.
using FormerIds = std::map<std::string, std::string>;

// The stored records that cells name: their threads, rows and columns. Each is
// read once.
class CellParents {
 public:
  explicit CellParents(const Storage* storage) : storage_(storage) {}

  // Whether the record is stored.
  bool Find(const std::string& id);

  // Of those that were found.
  const FormerIds& former_ids() const { return former_ids_; }

 private:
  const Storage* const storage_;
  std::map<std::string, bool> found_;
  FormerIds former_ids_;
};

// Cells that come in for one row.
struct CellRow {
  std::string thread_id;
  std::string document_id;
  std::string container_id;  // the spreadsheet's section; may be empty
  std::string row_id;
  // By column, in the order in which they are merged.
  std::map<std::string, std::vector<const Section*>> cells;
};

// Merges the cells into the stored row and answers the row when it changed. The
// caller writes it.
//
// `merge` gets each cell with the stored cell of its column, which is empty
// when there is none yet, and answers whether it changed that one. A row that
// is still stored under temporary ids is found, gets the ids given here, and is
// deleted under the old ones in the batch.
std::optional<CellChunk> UpdateCellChunk(
    const Storage& storage, const CellRow& row, const FormerIds& former_ids,
    const std::function<bool(const Section& incoming, Section* stored)>& merge,
    leveldb::WriteBatch* batch);

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_CELLS_H_
