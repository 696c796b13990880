/*
 * Checks ids in both directions: a table of literal ids goes through Type, IsTempId and
 * IsNewSectionId together, then cells and views are split into parts, and newly made ids are read
 * back. Expected types in the table are plain numbers, which pins the values behind the letters,
 * with 97 for an unknown form.
 */
#include "syncer/core/base/id.h"

#include <gtest/gtest.h>

#include "id.pb.h"

namespace syncer::ID {
namespace {

constexpr char kUser[] = "uuuAE000001";
constexpr char kThread[] = "tttAA000001";

// Builds ids with about a million nested cells, on which a recursive reading could run out of
// stack.
std::string Repeat(const std::string& text, int times) {
  std::string result;
  while (times-- > 0) result += text;
  return result;
}

// The record stays at 18 characters while the organization's length varies: 15 and 18 are
// accepted, 16 is not. `rest` holds the user and, where given, the thread.
std::string RecordViewId(size_t org_size, const std::string& rest) {
  return "tr-v:" + std::string(org_size, 'o') + "/" + std::string(18, 'r') +
         "/" + rest;
}

TEST(Id, TypeTempAndNewSection) {
  const std::string user = kUser, thread = kThread;
  const struct {
    std::string id;
    int type;
    // Rows leave out flags that are false, so a bare type means neither temporary nor a new
    // section.
    bool temp = false;
    bool new_section = false;
  } cases[] = {
      // Server ids.
      {user, 4},
      {thread, 0},
      {"ttt9A000001", 0},
      {"tttBA000001", 97},
      {"tttAA0000012", 97},
      {"tttA-000001", 97},
      {"s:xAA000001", 79},
      {"tr:AA000001", 84},
      {"", 97},
      // Temporary ids, and the new sections among them.
      {"temp:A", 97},
      {"temp:A0", 0, true},
      {"temp:-0", 97, true},
      {"temp:C:x", 2, true},
      {"temp:C:xy", 2, false, true},
      // Cells.
      {"s:", 79},
      {"temp:s:a", 44, true},
      {"temp:s:ab", 79, false, true},
      {"temp:s:row;col", 79, false, true},
      {"temp:s:temp:C0;col", 79, true},
      {"temp:s:row;temp:C0", 79, true},
      {"temp:s:a;temp:s:bb", 79, false, true},
      {"temp:s:a;temp:s:temp:C0", 79, true},
      {"temp:s:a;temp:s:b;temp:C0", 79, true},
      {Repeat("temp:s:", 1 << 20) + "ab", 79, false, true},
      {Repeat("temp:s:a;", 1 << 20) + "temp:C0", 79, true},
      // Forms of their own.
      {"navigation:", 97},
      {"navigation:x", 78},
      {"tr:", 97},
      {"tr:x", 84},
      {RecordViewId(15, user), 88},
      {RecordViewId(15, user + "/" + thread), 88},
      {RecordViewId(16, user), 97},
      {RecordViewId(18, thread), 97},
      {RecordViewId(18, user + "/" + user), 97},
      {"trd-v:a/b/c", 89},
      {"trd-v:a/b/c/", 89},
      {"trd-v:a//c", 89},
      {"trd-v:a/b/c/d", 97},
      {"trd-v:a/b/c/d/e", 90},
  };
  for (const auto& c : cases) {
    // The deeply nested ids are over 7 and 9 million characters long, so the trace shows just the
    // beginning.
    SCOPED_TRACE(c.id.substr(0, 100));
    EXPECT_EQ(Type(c.id), c.type);
    EXPECT_EQ(IsTempId(c.id), c.temp);
    EXPECT_EQ(IsNewSectionId(c.id), c.new_section);
  }
}

TEST(Id, PartsOfCellsAndViews) {
  EXPECT_EQ(GetRowId("s:row;col;x"), "row");
  EXPECT_EQ(GetColId("s:row;col;x"), "col;x");
  EXPECT_EQ(GetRowId("temp:s:row;col"), "row");
  EXPECT_EQ(GetRowId("s:row"), "row");

  using Parts = std::vector<std::string>;
  const std::string org(15, 'o'), record(18, 'r');
  EXPECT_EQ(parseTavrelRecordViewSyncerId(
                RecordViewId(15, std::string(kUser) + "/" + kThread)),
            (Parts{org, record, kUser, kThread}));
  // A thread in the user's place stops the split, leaving the two parts before it.
  EXPECT_EQ(parseTavrelRecordViewSyncerId(RecordViewId(15, kThread)),
            (Parts{org, record}));
  EXPECT_EQ(parseTavrelRecordViewSyncerId("tr-v:" + org + "/r/u"), Parts{org});
  EXPECT_EQ(parseTRDVId("trd-v:a//c/"), (Parts{"a", "", "c"}));
}

TEST(Id, TypesForRoot) {
  EXPECT_EQ(TypesForRoot(kThread).size(), 7u);
  // "O" is 14, a folder: a temporary root has the same set as a saved one.
  EXPECT_EQ(TypesForRoot("temp:O0").count(proto::id::FOLDER_OBJECT), 1u);
  EXPECT_TRUE(TypesForRoot("mmmAD000001").empty());
}

TEST(Id, TypeCharacters) {
  for (int type = 0; type < 62; ++type) {
    EXPECT_EQ(TypeFromChar(CharFromType(static_cast<proto::id::Type>(type))),
              type);
  }
  EXPECT_EQ(CharFromType(proto::id::COMPANY), 'c');
  EXPECT_DEATH(CharFromType(proto::id::CELL_SECTION),
               "CHECK failed: type < 62");
}

TEST(Id, NewIds) {
  const std::string message = NewTempId(proto::id::MESSAGE);
  EXPECT_EQ(message.size(), 37u);
  EXPECT_EQ(Type(message), proto::id::MESSAGE);
  EXPECT_TRUE(IsTempId(message));
  // Position 6 is past "temp:" and the type letter.
  EXPECT_EQ(message.find_first_not_of("0123456789abcdef", 6),
            std::string::npos);
  EXPECT_NE(NewTempId(proto::id::MESSAGE), message);

  const std::string thread = NewTempThreadId(Base64Url15(32));
  // 7 for "temp:A:", 3 for the marker and 32 digits.
  EXPECT_EQ(thread.size(), 42u);
  EXPECT_EQ(thread.substr(0, 10), "temp:A:ABA");
  EXPECT_EQ(Type(thread), proto::id::THREAD);

  EXPECT_EQ(Base64Url15(31), "AAf");
  // With the low 15 bits set, each index is 31; the next number has its one bit above them and
  // starts over.
  EXPECT_EQ(Base64Url15(32767), "fff");
  EXPECT_EQ(Base64Url15(32768), "AAA");
}

}  // namespace
}  // namespace syncer::ID
