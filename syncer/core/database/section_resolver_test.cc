/*
 * Checks which display fields a section gets from its parent and neighbours. A table of cases runs
 * ResolveSection over sections held in a payload, and Display cuts the result down to the fields
 * under test. Two further tests cover the ways in: a document read back from the database in its
 * stored order, and the two lists of sections quoted by a message.
 */
#include "syncer/core/database/section_resolver.h"

#include <gtest/gtest.h>

#include "syncer.pb.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

// The display fields as text.
std::string Display(Section section) {
  // The section is a copy, so clearing fields here does not touch the caller's. ListFields returns
  // fields that are set, which is why an explicit "in_checklist: false" shows up in the text while
  // an unset one does not.
  std::vector<const google::protobuf::FieldDescriptor*> fields;
  section.GetReflection()->ListFields(section, &fields);
  for (const auto* field : fields) {
    // Relies on the display fields having neighbouring numbers from in_checklist to
    // table_col_width. A display field numbered outside that range would be dropped from the
    // comparison without notice.
    if (field->number() < Section::kInChecklistFieldNumber ||
        field->number() > Section::kTableColWidthFieldNumber) {
      section.GetReflection()->ClearField(&section, field);
    }
  }
  return section.ShortDebugString();
}

// In the list cases the next shown section decides. The deleted 'b' is skipped, so 'c' with
// indentation 1 makes 'a' a header. In the case with a control, 'b' is skipped too, but then 'c'
// belongs to list 'M', and the search does not go on to 'd', so 'a' is no header.
TEST(SectionResolver, DisplayFieldsFollowFromTheNeighbours) {
  const struct {
    const char* what;
    // The last of them is resolved, unless one is marked as `modified`.
    const char* sections;
    // The complete expected text: a display field that is not named here must be unset after
    // resolving.
    const char* display;
  } cases[] = {
      {"last item of a checklist",
       "sections { id: 'L' type: LIST_TYPE style: LIST_CHECKLIST_STYLE }"
       "sections { id: 'a' parents { ids: 'L' } }",
       "in_checklist: true font: BODY_FONT"},
      {"a deleted section before the more indented item",
       "sections { id: 'L' type: LIST_TYPE style: LIST_CHECKLIST_STYLE }"
       "sections { id: 'a' parents { ids: 'L' } modified: true }"
       "sections { id: 'b' parents { ids: 'L' } deleted: true }"
       "sections { id: 'c' parents { ids: 'L' } attributes { indentation: 1 } "
       "}",
       "in_checklist: true is_list_header: true font: BODY_BOLD_FONT"},
      {"a control, then an item of another list",
       "sections { id: 'L' type: LIST_TYPE style: LIST_CHECKLIST_STYLE }"
       "sections { id: 'a' parents { ids: 'L' } modified: true }"
       "sections { id: 'b' section_class: CONTROL_CLASS parents { ids: 'L' }"
       "  attributes { indentation: 1 } }"
       "sections { id: 'c' parents { ids: 'M' } attributes { indentation: 1 } }"
       "sections { id: 'd' parents { ids: 'L' } attributes { indentation: 1 } "
       "}",
       "in_checklist: true font: BODY_FONT"},
      {"item of a list of bullets, which was a header",
       "sections { id: 'L' type: LIST_TYPE style: LIST_BULLET_STYLE }"
       "sections { id: 'a' parents { ids: 'L' } is_list_header: true"
       "  modified: true }"
       "sections { id: 'b' parents { ids: 'L' } attributes { indentation: 1 } "
       "}",
       "in_checklist: false font: BODY_FONT"},
      {"an image keeps what is for texts",
       "sections { id: 'L' type: LIST_TYPE style: LIST_CHECKLIST_STYLE }"
       "sections { id: 'a' type: IMAGE_TYPE parents { ids: 'L' }"
       "  uppercase: true font: CODE_FONT }",
       "in_checklist: true uppercase: true font: CODE_FONT"},
      {"two parents",
       "sections { id: 'L' type: LIST_TYPE style: LIST_CHECKLIST_STYLE }"
       "sections { id: 'a' in_checklist: true parents { ids: 'L' ids: 'L' } }",
       "font: BODY_FONT"},
      {"the third column counts on from the second",
       "sections { id: 'T' type: TABLE_BODY_TYPE }"
       "sections { id: 'a' type: TABLE_COL_TYPE parents { ids: 'T' } }"
       "sections { id: 'b' type: TABLE_COL_TYPE parents { ids: 'T' }"
       "  table_col_number: 5 }"
       "sections { id: 'c' type: TABLE_COL_TYPE parents { ids: 'T' } }",
       "table_col_number: 6"},
      {"the third column without numbers before it",
       "sections { id: 'T' type: TABLE_BODY_TYPE }"
       "sections { id: 'a' type: TABLE_COL_TYPE parents { ids: 'T' } }"
       "sections { id: 'b' type: TABLE_COL_TYPE parents { ids: 'T' } }"
       "sections { id: 'c' type: TABLE_COL_TYPE parents { ids: 'T' } }",
       "table_col_number: 2"},
      {"header of a column without width",
       "sections { id: 'C' type: TABLE_COL_TYPE table_col_number: 4 }"
       "sections { id: 'a' parents { ids: 'C' } }",
       "font: H3_FONT is_table_header: true table_col_number: 4 "
       "table_col_width: 6"},
      {"header with a column number of its own",
       "sections { id: 'C' type: TABLE_COL_TYPE table_col_number: 4"
       "  content { table_column { width: 2 } } }"
       "sections { id: 'a' parents { ids: 'C' }"
       "  attributes { column_number: 3 } }",
       "font: H3_FONT is_table_header: true table_col_number: 3 "
       "table_col_width: 2"},
      {"a small heading", "sections { id: 'a' style: TEXT_H3_STYLE }",
       "uppercase: true font: H3_FONT"},
      {"a smaller heading",
       "sections { id: 'a' style: TEXT_H4_STYLE uppercase: true }",
       "font: BODY_FONT"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    // Sections written without a type are handled as texts, which is why most expectations contain
    // a font.
    auto payload = Record<Payload>(test.sections);
    Section* resolved = payload.mutable_sections(payload.sections_size() - 1);
    for (Section& section : *payload.mutable_sections()) {
      if (section.modified()) resolved = &section;
    }
    // One section is resolved and its neighbours keep the values written in the case. The third
    // column thus finds 5 on the second and gets 6, or passes two columns without numbers and gets
    // 2.
    ResolveSection(resolved, MessageAnnotationSectionsResolveDataSource(
                                 &payload.sections()));
    // The width 6 expected for a column without one is the default of the field, which
    // ResolveTableHeader copies.
    EXPECT_EQ(Display(*resolved), test.display);
  }
}

TEST(SectionResolver, ReadsTheOrderOfAStoredDocument) {
  TestDatabase database;
  const std::string section =
      "sequence: 1 part_checksum: 1 thread_id: 'tttAA000001' "
      "document_id: 'dddAB000001' ";
  // The table is sent last but has the first position_path. In the order sent, it would come after
  // both columns and the number would be 0 instead of 1.
  ASSERT_TRUE(database.Apply(
      "payloads {"
      "  sections { id: 'sssAC000002' position_path: 'b' " +
          section +
          "    type: TABLE_COL_TYPE parents { ids: 'sssAC000001' } }"
          "  sections { id: 'sssAC000003' position_path: 'c' " +
          section +
          "    type: TABLE_COL_TYPE parents { ids: 'sssAC000001' } }"
          "  sections { id: 'sssAC000001' position_path: 'a' " +
          section + "    type: TABLE_BODY_TYPE } }",
      Source::PARTIAL));
  auto column = database->LoadObject<Section>("sssAC000003");
  ASSERT_TRUE(column);

  ResolveDocumentSection(database.get(), &*column);
  // The walk back from 'sssAC000003' passes 'sssAC000002', which has no stored number, and ends at
  // the table, so the count is 1.
  EXPECT_EQ(Display(*column), "table_col_number: 1");

  // An order without the table.
  ResolveSection(&*column, DatabaseSectionsResolveDataSource(
                               database.get(), {"sssAC000002", column->id()}));
  // IndexOfSection gives -1 for the missing table, so nothing is counted and the earlier 1 is
  // overwritten with 0.
  EXPECT_EQ(Display(*column), "table_col_number: 0");

  // Or without the section.
  ResolveSection(&*column,
                 DatabaseSectionsResolveDataSource(database.get(), {}));
  // The 0 is what the step before left: ResolveSection returns before it changes anything when the
  // order lacks the section.
  EXPECT_EQ(Display(*column), "table_col_number: 0");
}

TEST(SectionResolver, ResolvesBothListsOfTheLastMessageOfAnAnnotation) {
  // Both lists use the id 'a' with different styles. Each list has a source of its own, so the two
  // do not get mixed up.
  const std::string snippet =
      "snippet { sections { id: 'a' style: TEXT_H1_STYLE }"
      "  abbreviated_sections { id: 'a' style: TEXT_H2_STYLE } }";
  auto message = Record<Message>("annotation { " + snippet + " }");
  ResolveMessageAnnotationSections(&message);
  // Without the mark for the last message nothing is resolved. has_font is asked because font()
  // would return a default even when unset.
  EXPECT_FALSE(message.annotation().snippet().sections(0).has_font());

  // The same message is resolved once it is marked, and the two fonts show that both lists were
  // visited.
  message.mutable_annotation()->set_is_last_for_annotation(true);
  ResolveMessageAnnotationSections(&message);
  EXPECT_EQ(message.annotation().snippet().sections(0).font(),
            Section::H1_FONT);
  EXPECT_EQ(message.annotation().snippet().abbreviated_sections(0).font(),
            Section::H2_FONT);
}

}  // namespace
}  // namespace syncer
