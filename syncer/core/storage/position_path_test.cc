/*
 * Checks the path of a section against small maps of sections built by hand. The cases cover which
 * parents count and in what order, the cut at the size limit, and parents that form a circle. The
 * maps hold pointers to local sections, so a later change to one shows in the next path.
 */
#include "syncer/core/storage/position_path.h"

#include <gtest/gtest.h>

#include <vector>

#include "syncer.pb.h"

namespace syncer {
namespace {

// The ID is made from the position, as "a-id" for "a". Parents are looked up by the key of the
// map, which need not be that ID.
Section MakeSection(const std::string& position,
                    const std::vector<std::string>& parent_ids) {
  Section section;
  section.set_id(position + "-id");
  section.set_position(position);
  for (const std::string& id : parent_ids)
    section.mutable_parents()->add_ids(id);
  return section;
}

TEST(PositionPath, FollowsFirstParents) {
  Section r = MakeSection("r", {});
  Section a = MakeSection("a", {"R"});
  Section b = MakeSection("b", {"R"});
  Section c = MakeSection("c", {});
  const Section s = MakeSection("s", {"A", "B", "C"});
  // Without "A" the walk up ends at once, and "r" is missing although "B" has it as a parent:
  // further parents add their own position and nothing above them. Without "R", "a" is simply the
  // outermost.
  const struct {
    std::map<std::string, Section*> sections;
    const char* path;
  } kCases[] = {
      {{{"A", &a}, {"B", &b}, {"C", &c}, {"R", &r}}, "r-a-b-c-s"},
      {{{"A", &a}, {"C", &c}, {"R", &r}}, "r-a-c-s"},
      {{{"B", &b}, {"C", &c}, {"R", &r}}, "b-c-s"},
      {{{"A", &a}, {"B", &b}, {"C", &c}}, "a-b-c-s"},
      {{}, "s"},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(ComputePositionPath(&s, test.sections), test.path);
  }
  EXPECT_EQ(ComputePositionPath(nullptr, kCases[0].sections), "");
  r.clear_position();
  // An empty position still takes its place in the path, hence the leading separator.
  EXPECT_EQ(ComputePositionPath(&a, kCases[0].sections), "-a");
}

// The server may send positions of any length, and each section below one has
// it in its path.
TEST(PositionPath, EndsAtAWholeCharacter) {
  constexpr size_t kMax = kMaxPositionPathSize;
  // "-b" fills the limit exactly, and "c" is one byte too many. After kMax bytes not even the
  // separator fits. "é" has two bytes, of which one would fit, so it goes as a whole. The emoji
  // has four, of which two would fit, so the path ends with the separator before it.
  const struct {
    std::string outer;
    std::string inner;
    std::string path;
  } kCases[] = {
      {std::string(kMax - 2, 'a'), "b", std::string(kMax - 2, 'a') + "-b"},
      {std::string(kMax - 2, 'a'), "bc", std::string(kMax - 2, 'a') + "-b"},
      {std::string(kMax, 'a'), "b", std::string(kMax, 'a')},
      {std::string(kMax + 9, 'a'), "b", std::string(kMax, 'a')},
      {std::string(kMax - 1, 'a') + "é", "b", std::string(kMax - 1, 'a')},
      {std::string(kMax - 3, 'a'), "😀b", std::string(kMax - 3, 'a') + "-"},
  };
  for (const auto& test : kCases) {
    Section outer = MakeSection(test.outer, {});
    const Section inner = MakeSection(test.inner, {"outer"});
    EXPECT_EQ(ComputePositionPath(&inner, {{"outer", &outer}}), test.path)
        << test.outer.size() << " " << test.inner;
  }
}

// From "a" the walk reaches "b", whose parent "a" was passed already, so it stops with "b-a". A
// section that is its own parent stops right at the start.
TEST(PositionPath, EndsWhereParentsGoInACircle) {
  Section a = MakeSection("a", {"b-id"});
  Section b = MakeSection("b", {"a-id"});
  Section own = MakeSection("own", {"own-id"});
  const std::map<std::string, Section*> sections = {
      {"a-id", &a}, {"b-id", &b}, {"own-id", &own}};
  EXPECT_EQ(ComputePositionPath(&a, sections), "b-a");
  EXPECT_EQ(ComputePositionPath(&b, sections), "a-b");
  EXPECT_EQ(ComputePositionPath(&own, sections), "own");
}

}  // namespace
}  // namespace syncer
