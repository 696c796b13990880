#ifndef SYNCER_CORE_BASE_SECTION_TYPES_H_
#define SYNCER_CORE_BASE_SECTION_TYPES_H_

#include <set>

namespace proto::section {
enum Section_Type : int;
}

namespace syncer {

// The types of the document sections that contain other sections.
extern const std::set<proto::section::Section_Type> CONTAINER_SECTION_TYPES_;

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_SECTION_TYPES_H_
