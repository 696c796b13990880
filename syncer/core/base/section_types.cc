/*
 * Lists the container types in a set that static initializers of other files may find not yet
 * built.
 */
#include "syncer/core/base/section_types.h"

#include "section.pb.h"

namespace syncer {

using Type = proto::section::Section;

const std::set<proto::section::Section_Type> CONTAINER_SECTION_TYPES_ = {
    Type::LIST_TYPE,      Type::TABLE_BODY_TYPE,   Type::TABLE_ROW_TYPE,
    Type::TABLE_COL_TYPE, Type::ELEMENT_BODY_TYPE, Type::PRESENTATION_TYPE,
};

}  // namespace syncer
