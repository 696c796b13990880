/*
 * Works out the display fields of a section from its single parent and its neighbours in reading
 * order. ResolveSection finds the position, clears the list flags and lets ResolveByParent choose
 * a rule by the parent's type; ResolveText comes last because the font depends on the header flags
 * set just before. The data sources supply order and lookup, one from the database through a
 * cache, the other straight from a message's own list. The remaining two functions build such a
 * source and pass their sections through ResolveSection.
 */
#include "syncer/core/database/section_resolver.h"

#include <algorithm>
#include <utility>

#include "syncer.pb.h"
#include "syncer/core/database/database.h"

namespace syncer {

using proto::section::Section_Class_SECTION_CLASS;
using proto::section::Section_Style;
using proto::section::Section_Type;

namespace {

// The next section that is shown, or null.
const Section* NextSection(int position,
                           const SectionsResolveDataSource& source) {
  // Sections that cannot be loaded, are deleted or are of another class are stepped over, so a
  // header may be separated from its first visible sub-item by several of them.
  for (int i = position + 1; i < source.SectionCount(); ++i) {
    const Section* next = source.LoadSection(source.SectionIdAt(i));
    if (next && !next->deleted() &&
        next->section_class() == Section_Class_SECTION_CLASS) {
      return next;
    }
  }
  return nullptr;
}

void ResolveListItem(int position, const std::string& list_id,
                     const Section& list, Section* item,
                     const SectionsResolveDataSource& source) {
  // An item of another kind of list gets an explicit false, which differs from the unset field of
  // a section that has no list as its parent.
  item->set_in_checklist(list.style() ==
                         proto::section::Section::LIST_CHECKLIST_STYLE);
  if (!item->in_checklist()) return;
  const Section* next = NextSection(position, source);
  if (!next) return;
  // A deeper section of another list must not turn this item into a header. In that case
  // is_list_header stays unset, as ResolveSection left it.
  const auto& parents = next->parents().ids();
  if (std::find(parents.begin(), parents.end(), list_id) != parents.end()) {
    // Indentation 0 followed by 1 makes a header; 1 followed by 1 gives false.
    item->set_is_list_header(item->attributes().indentation() <
                             next->attributes().indentation());
  }
}

// Counts the columns between the table and this one, back to the nearest that
// has a number.
void ResolveTableColumn(int position, const std::string& table_id,
                        Section* column,
                        const SectionsResolveDataSource& source) {
  const int table_position = source.IndexOfSection(table_id);
  uint32_t number = 0;  // may wrap: numbers from a server are of any size
  // With columns a, b and c after the table and b numbered 5, c gets 1 + 5 = 6 and the walk ends
  // at b. With no numbers it passes b and a and gives 2. If the order lacks the table, the loop
  // does not run and the number is 0.
  for (int i = position - 1; table_position >= 0 && i > table_position; --i) {
    const Section* other = source.LoadSection(source.SectionIdAt(i));
    if (!other || other->type() != proto::section::Section::TABLE_COL_TYPE) {
      continue;
    }
    ++number;
    if (other->has_table_col_number()) {
      number += other->table_col_number();
      break;
    }
  }
  column->set_table_col_number(number);
}

void ResolveTableHeader(const Section& column, Section* header) {
  header->set_is_table_header(true);
  // The header's own number wins: 3 on the header and 4 on the column give 3.
  if (header->attributes().has_column_number()) {
    header->set_table_col_number(header->attributes().column_number());
  } else if (column.has_table_col_number()) {
    header->set_table_col_number(column.table_col_number());
  }
  // Set without asking whether the column has a width, so one without it passes on the field's
  // default.
  header->set_table_col_width(column.content().table_column().width());
}

Section::Font FontOfStyle(Section_Style style) {
  switch (style) {
    case proto::section::Section::TEXT_H1_STYLE:
      return Section::H1_FONT;
    case proto::section::Section::TEXT_H2_STYLE:
      return Section::H2_FONT;
    case proto::section::Section::TEXT_H3_STYLE:
      return Section::H3_FONT;
    case proto::section::Section::TEXT_CODE_STYLE:
      return Section::CODE_FONT;
    case proto::section::Section::TEXT_BLOCKQUOTE_STYLE:
    case proto::section::Section::TEXT_PULL_QUOTE_STYLE:
      return Section::PULL_QUOTE_FONT;
    default:
      return Section::BODY_FONT;
  }
}

void ResolveText(Section* text) {
  // Cleared first, so that a heading whose style has changed does not stay in capitals. A table
  // header shares the font of the H3 style but not its capitals.
  text->clear_uppercase();
  if (text->is_list_header()) {
    text->set_font(Section::BODY_BOLD_FONT);
  } else if (text->is_table_header()) {
    text->set_font(Section::H3_FONT);
  } else {
    text->set_font(FontOfStyle(text->style()));
    if (text->style() == proto::section::Section::TEXT_H3_STYLE) {
      text->set_uppercase(true);
    }
  }
}

void ResolveByParent(int position, const std::string& parent_id,
                     Section* section,
                     const SectionsResolveDataSource& source) {
  const Section* parent = source.LoadSection(parent_id);
  if (!parent) return;
  const Section_Type type = parent->type();
  if (type == proto::section::Section::LIST_TYPE) {
    ResolveListItem(position, parent_id, *parent, section, source);
  } else if (type == proto::section::Section::TABLE_COL_TYPE) {
    ResolveTableHeader(*parent, section);
  } else if (type == proto::section::Section::TABLE_BODY_TYPE &&
             section->type() == proto::section::Section::TABLE_COL_TYPE) {
    ResolveTableColumn(position, parent_id, section, source);
  }
}

}  // namespace

DatabaseSectionsResolveDataSource::DatabaseSectionsResolveDataSource(
    Database* database, std::vector<std::string> ids)
    : database_(database), ids_(std::move(ids)) {
  // If an id occurs twice, its later position wins.
  for (size_t i = 0; i < ids_.size(); ++i) positions_[ids_[i]] = i;
}

// Defined here because the header only declares Section, and destroying the unique_ptrs in the
// cache needs the complete type.
DatabaseSectionsResolveDataSource::~DatabaseSectionsResolveDataSource() =
    default;

const Section* DatabaseSectionsResolveDataSource::LoadSection(
    const std::string& id) const {
  // The entry goes in as null before the read, so a section that is not stored is not looked up
  // again. Entries of a std::map stay where they are when others are added, and the section itself
  // is on the heap, so pointers handed out earlier remain valid.
  const auto [entry, is_new] = sections_.emplace(id, nullptr);
  if (is_new) {
    auto section = std::make_unique<Section>();
    if (database_->LoadObject(id, section.get(), true)) {
      entry->second = std::move(section);
    }
  }
  return entry->second.get();
}

const std::string& DatabaseSectionsResolveDataSource::SectionIdAt(
    int index) const {
  return ids_.at(index);
}

int DatabaseSectionsResolveDataSource::IndexOfSection(
    const std::string& id) const {
  const auto position = positions_.find(id);
  return position == positions_.end() ? -1 : position->second;
}

int DatabaseSectionsResolveDataSource::SectionCount() const {
  return ids_.size();
}

const Section* MessageAnnotationSectionsResolveDataSource::LoadSection(
    const std::string& id) const {
  const int index = IndexOfSection(id);
  return index < 0 ? nullptr : &sections_->Get(index);
}

const std::string& MessageAnnotationSectionsResolveDataSource::SectionIdAt(
    int index) const {
  return sections_->Get(index).id();
}

int MessageAnnotationSectionsResolveDataSource::IndexOfSection(
    const std::string& id) const {
  // Walks the list on every lookup and returns the first match.
  for (int i = 0; i < sections_->size(); ++i) {
    if (sections_->Get(i).id() == id) return i;
  }
  return -1;
}

int MessageAnnotationSectionsResolveDataSource::SectionCount() const {
  return sections_->size();
}

void ResolveSection(Section* section, const SectionsResolveDataSource& source) {
  const int position = source.IndexOfSection(section->id());
  if (position < 0) return;
  // ResolveListItem sets these for children of a list alone. Without the reset, an item moved out
  // of its checklist would keep its old flags.
  section->clear_in_checklist();
  section->clear_is_list_header();

  // With no parent or with several, nothing is taken from neighbours, though a text still gets its
  // font below.
  if (section->parents().ids_size() == 1) {
    ResolveByParent(position, section->parents().ids(0), section, source);
  }
  if (section->type() == proto::section::Section::TEXT_TYPE) {
    ResolveText(section);
  }
}

void ResolveDocumentSection(Database* database, Section* section) {
  std::vector<std::string> ids;
  database->ReadIndex("Section/" + section->document_id(), &ids);
  ResolveSection(section,
                 DatabaseSectionsResolveDataSource(database, std::move(ids)));
}

void ResolveMessageAnnotationSections(Message* message) {
  // Tested before the mutable calls, which would otherwise create an empty snippet in a message
  // that has none.
  if (!message->annotation().is_last_for_annotation()) return;
  auto* snippet = message->mutable_annotation()->mutable_snippet();
  for (auto* sections :
       {snippet->mutable_sections(), snippet->mutable_abbreviated_sections()}) {
    const MessageAnnotationSectionsResolveDataSource source(sections);
    // The source reads the list that is being changed, so later sections see earlier results.
    // Three unnumbered columns after their table get 0, then 0 + 1 = 1, then 1 + 1 = 2, each walk
    // ending at the column just before.
    for (Section& section : *sections) ResolveSection(&section, source);
  }
}

}  // namespace syncer
