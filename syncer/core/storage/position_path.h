#ifndef SYNCER_CORE_STORAGE_POSITION_PATH_H_
#define SYNCER_CORE_STORAGE_POSITION_PATH_H_

#include <cstddef>
#include <map>
#include <string>

namespace syncer {

class Section;

// Far above what people make. A list with a longer position would otherwise
// have it repeated in the path of every item, and a path in every list that its
// section is in.
inline constexpr size_t kMaxPositionPathSize = 4096;

// Where a section stands in its document: the positions of the sections above
// it, outermost first, then its own, joined with "-". Only first parents are
// followed upwards. Parents that are not in `sections` are left out. What is
// longer than kMaxPositionPathSize ends there, at a whole character.
std::string ComputePositionPath(
    const Section* section, const std::map<std::string, Section*>& sections);

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_POSITION_PATH_H_
