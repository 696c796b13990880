/*
 * Holds one constant set of six section types, built before main, so other files' static
 * initializers must not rely on it.
 */
#include "syncer/core/section_types.h"

#include "section.pb.h"

namespace syncer {

using proto::section::Section;

const std::set<proto::section::Section_Type> CONTAINER_SECTION_TYPES_ = {
    Section::LIST_TYPE,         Section::TABLE_BODY_TYPE,
    Section::TABLE_ROW_TYPE,    Section::TABLE_COL_TYPE,
    Section::ELEMENT_BODY_TYPE, Section::PRESENTATION_TYPE,
};

}  // namespace syncer
