/*
 * Builds a path in two passes: a walk from the section up through first parents, then a walk back
 * down that joins the positions. On the way down, a section's further parents are added just
 * before it. The walk up ends at a parent that is missing or was already passed.
 */
#include "syncer/core/storage/position_path.h"

#include <set>
#include <vector>

#include "syncer.pb.h"

namespace syncer {

std::string ComputePositionPath(
    const Section* section, const std::map<std::string, Section*>& sections) {
  std::vector<const Section*> line;  // from the section upwards
  std::set<std::string> passed;
  if (section) passed.insert(section->id());
  while (section) {
    line.push_back(section);
    const auto& parent_ids = section->parents().ids();
    const auto parent =
        parent_ids.empty() ? sections.end() : sections.find(parent_ids[0]);
    section = parent != sections.end() && passed.insert(parent_ids[0]).second
                  ? parent->second
                  : nullptr;
  }

  std::string path;
  const char* separator = "";
  const auto add = [&](const Section& part) {
    // With one byte more than fits, which tells whether a character ends there.
    path.append(separator).append(part.position(), 0, kMaxPositionPathSize + 1);
    separator = "-";
    return path.size() <= kMaxPositionPathSize;
  };
  bool has_room = true;
  for (auto part = line.rbegin(); has_room && part != line.rend(); ++part) {
    const auto& parent_ids = (*part)->parents().ids();
    // Starts at 1, as the walk up has dealt with the first parent.
    for (int i = 1; has_room && i < parent_ids.size(); ++i) {
      const auto parent = sections.find(parent_ids[i]);
      if (parent != sections.end()) has_room = add(*parent->second);
    }
    if (has_room) has_room = add(**part);
  }
  if (!has_room) {
    // `path` is longer than this, so path[end] exists. UTF-8 continuation bytes look like
    // 10xxxxxx; stepping back over them finds where the cut character starts.
    size_t end = kMaxPositionPathSize;
    while (end > 0 && (path[end] & 0xC0) == 0x80) --end;
    path.resize(end);
  }
  return path;
}

}  // namespace syncer
