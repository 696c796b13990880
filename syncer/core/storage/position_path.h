#ifndef SYNCER_CORE_STORAGE_POSITION_PATH_H_
#define SYNCER_CORE_STORAGE_POSITION_PATH_H_

#include <map>
#include <string>

namespace syncer {

class Section;

// Where a section stands in its document: the positions of the sections above
// it, outermost first, then its own, joined with "-". Only first parents are
// followed upwards. Parents that are not in `sections` are left out.
std::string ComputePositionPath(
    const Section* section, const std::map<std::string, Section*>& sections);

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_POSITION_PATH_H_
