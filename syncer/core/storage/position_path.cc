#include "syncer/core/storage/position_path.h"

#include <set>
#include <vector>

#include "syncer.pb.h"

namespace syncer {

std::string ComputePositionPath(
    const Section* section, const std::map<std::string, Section*>& sections) {
  if (!section) return "";
  std::vector<const std::string*> positions;  // from the section upwards
  std::set<std::string> passed = {section->id()};
  while (section) {
    positions.push_back(&section->position());
    const auto& parent_ids = section->parents().ids();
    section = nullptr;
    for (int i = parent_ids.size() - 1; i >= 0; --i) {
      const auto parent = sections.find(parent_ids[i]);
      if (parent == sections.end()) continue;
      if (i > 0) {
        positions.push_back(&parent->second->position());
      } else if (passed.insert(parent_ids[i]).second) {
        section = parent->second;
      }
    }
  }
  std::string path;
  for (auto position = positions.rbegin(); position != positions.rend();
       ++position) {
    if (position != positions.rbegin()) path += '-';
    path += **position;
  }
  return path;
}

}  // namespace syncer
