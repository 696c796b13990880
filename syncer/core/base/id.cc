/*
 * Classifies object ids by length, prefix and type letter, takes compound ones apart and makes new
 * temporary ones. Type() tries the server's form first, then the prefixed forms through the
 * predicates below it; the order matters, since some forms overlap. Checking a record view calls
 * Type() again for the user and thread inside, which goes no deeper because those parts are too
 * short to be views themselves. Predicates and parse functions share the same splitters, so they
 * agree on where a part ends.
 */
#include "syncer/core/base/id.h"

#include <cstdio>
#include <cstring>

#include "id.pb.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/random.h"

namespace syncer::ID {
namespace {

using leveldb::Slice;

// Indexed by type number, so the order must stay the inverse of TypeFromChar: 4 is "E", 26 is "a",
// 52 is "0".
constexpr char kTypeChars[] =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
constexpr char kBase64UrlChars[] =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

constexpr size_t kServerIdSize = 11;
constexpr size_t kTempCellPrefixSize = 7;  // "temp:s:"

// `least_size` counts the prefix as well, which lets callers refuse a bare prefix: "navigation:"
// has 11 characters and fails against 12.
bool HasPrefix(const Slice& id, const Slice& prefix, size_t least_size) {
  return id.size() >= least_size && id.starts_with(prefix);
}

Slice Skip(Slice text, size_t count) {
  text.remove_prefix(count);
  return text;
}

// The text before the next `separator`; `rest` becomes what follows it. False
// when there is no separator, and the whole text is the part.
bool Split(char separator, Slice* rest, Slice* part) {
  const void* found = std::memchr(rest->data(), separator, rest->size());
  if (found == nullptr) {
    *part = *rest;
    rest->clear();
    return false;
  }
  const size_t size = static_cast<const char*>(found) - rest->data();
  *part = Slice(rest->data(), size);
  rest->remove_prefix(size + 1);
  return true;
}

// Whether an id is temporary, for ids that name no cell.
bool IsPlainTempId(const Slice& id) {
  // Seven characters are the prefix, a type letter and one more, so id[5] can be read once this
  // holds. "temp:C:x", 8 long, still counts as temporary; "temp:C:xy" is a new section.
  return HasPrefix(id, "temp:", 7) && !HasPrefix(id, "temp:C:", 9);
}

// Whether the row or the column of a cell's id is temporary. Both may be ids of
// cells again. An id without a column is judged by its row.
bool HasTempRowOrCol(Slice id) {
  // Looping rather than recursing keeps the stack flat however deep cells nest. In
  // "temp:s:a;temp:s:b;temp:C0" the first pass takes row "a", the second row "b", and the loop
  // ends with the column "temp:C0", which is temporary.
  while (HasTempCellSectionPrefix(id)) {
    id.remove_prefix(kTempCellPrefixSize);
    Slice row;
    const bool has_col = Split(';', &id, &row);
    // The row was cut at the first ";", so cells nested in it have no column, and stripping their
    // prefixes leaves the innermost row.
    while (HasTempCellSectionPrefix(row)) {
      row.remove_prefix(kTempCellPrefixSize);
    }
    if (IsPlainTempId(row)) return true;
    if (!has_col) return false;
  }
  return IsPlainTempId(id);
}

// Fills in the parts of a record view's id and answers how many there are.
int SplitRecordViewId(const Slice& id, Slice parts[4]) {
  if (!HasPrefix(id, "tr-v:", 6)) return 0;
  Slice rest = Skip(id, 5);
  for (int i = 0; i < 2; ++i) {  // organization, record
    // Returning `i` counts the parts that passed; the slot just written is not among them, and
    // callers must not use it.
    if (!Split('/', &rest, &parts[i])) return i;
    if (parts[i].size() != 15 && parts[i].size() != 18) return i;
  }
  // The size is compared first, which keeps index 11 in range. With a thread the rest is 11 + 1 +
  // 11 = 23 characters.
  const bool has_thread =
      rest.size() == 2 * kServerIdSize + 1 && rest[kServerIdSize] == '/';
  if (rest.size() != kServerIdSize && !has_thread) return 2;
  parts[2] = Slice(rest.data(), kServerIdSize);
  if (Type(parts[2]) != proto::id::USER) return 2;
  if (!has_thread) return 3;
  // The fourth part is handed out whatever its type; IsTRVId is where it must prove to be a
  // thread.
  parts[3] = Skip(rest, kServerIdSize + 1);
  return 4;
}

// Calls `add` with each part of a describe view's id. A "/" at the very end
// adds no empty part.
template <typename Add>
void SplitDescribeViewId(const Slice& id, Add add) {
  if (!HasPrefix(id, "trd-v:", 7)) return;
  Slice rest = Skip(id, 6);
  while (!rest.empty()) {
    Slice part;
    Split('/', &rest, &part);
    add(part);
  }
}

int CountDescribeViewParts(const Slice& id) {
  int count = 0;
  SplitDescribeViewId(id, [&count](const Slice&) { ++count; });
  return count;
}

}  // namespace

proto::id::Type Type(const Slice& id) {
  // Of the forms with a prefix, only "s:" and "tr:" can look like a server id.
  if (id.size() == kServerIdSize && (id[3] == 'A' || id[3] == '9') &&
      !id.starts_with("s:") && !id.starts_with("tr:")) {
    return TypeFromChar(id[4]);
  }
  // Cells go before temporary ids: "temp:s:row;temp:C0" passes IsTempId too and would be typed by
  // its "s" as 44.
  if (IsCellSectionId(id)) return proto::id::CELL_SECTION;
  if (IsTempId(id)) return TypeFromChar(id[5]);
  if (IsNewSectionId(id)) return proto::id::SECTION;
  if (IsNavigationId(id)) return proto::id::NAVIGATION_OBJECT;
  if (IsTavrelRecordSyncerId(id)) return proto::id::TAVREL_RECORD;
  if (IsTRVId(id)) return proto::id::TAVREL_RECORD_VIEW;
  if (IsTRDVId(id)) return GetTRDVIdType(id);
  return UNKNOWN_TYPE_;
}

bool IsTempId(const Slice& id) {
  return HasTempCellSectionPrefix(id) ? HasTempRowOrCol(id) : IsPlainTempId(id);
}

bool IsNewSectionId(const Slice& id) {
  return HasTempCellSectionPrefix(id) ? !HasTempRowOrCol(id)
                                      : HasPrefix(id, "temp:C:", 9);
}

bool HasTempCellSectionPrefix(const Slice& id) {
  return HasPrefix(id, "temp:s:", 9);
}

bool IsCellSectionId(const Slice& id) {
  return id.starts_with("s:") || HasTempCellSectionPrefix(id);
}

bool IsMessageId(const Slice& id) { return Type(id) == proto::id::MESSAGE; }

bool IsNavigationId(const Slice& id) {
  return HasPrefix(id, "navigation:", 12);
}

bool IsTavrelRecordSyncerId(const Slice& id) { return HasPrefix(id, "tr:", 4); }

bool IsTRVId(const Slice& id) {
  Slice parts[4];
  const int count = SplitRecordViewId(id, parts);
  return count == 3 || (count == 4 && Type(parts[3]) == proto::id::THREAD);
}

bool IsTRDVId(const Slice& id) {
  const int count = CountDescribeViewParts(id);
  return count == 3 || count == 5;
}

proto::id::Type GetTRDVIdType(const Slice& id) {
  return CountDescribeViewParts(id) == 3
             ? proto::id::TAVREL_RECORD_DESCRIBE_VIEW
             : proto::id::TAVREL_RECORD_DESCRIBE_LAYOUTS_VIEW;
}

std::vector<std::string> parseTavrelRecordViewSyncerId(const std::string& id) {
  Slice parts[4];
  const int count = SplitRecordViewId(id, parts);
  std::vector<std::string> result;
  for (int i = 0; i < count; ++i) result.push_back(parts[i].ToString());
  return result;
}

std::vector<std::string> parseTRDVId(const std::string& id) {
  std::vector<std::string> result;
  SplitDescribeViewId(
      id, [&result](const Slice& part) { result.push_back(part.ToString()); });
  return result;
}

std::string GetRowId(const std::string& id) {
  const size_t begin = HasTempCellSectionPrefix(id) ? kTempCellPrefixSize : 2;
  // Without a ";" the count is huge and substr stops at the end, so "s:row" gives "row". In
  // "temp:s:row;col" the ";" is at 10, and 10 - 7 takes three characters.
  return id.substr(begin, id.find(';') - begin);
}

std::string GetColId(const std::string& id) {
  return id.substr(id.find(';') + 1);
}

proto::id::Type TypeFromChar(char c) {
  if (c >= 'A' && c <= 'Z') return static_cast<proto::id::Type>(c - 'A');
  if (c >= 'a' && c <= 'z') return static_cast<proto::id::Type>(c - 'a' + 26);
  if (c >= '0' && c <= '9') return static_cast<proto::id::Type>(c - '0' + 52);
  return UNKNOWN_TYPE_;
}

char CharFromType(proto::id::Type type) {
  // Types from 62 up have no letter and would index past the table; 79, a cell, ends the process
  // here.
  CHECK(type < 62);
  return kTypeChars[type];
}

const std::set<proto::id::Type>& TypesForRoot(const Slice& id) {
  using namespace proto::id;
  using Types = std::set<proto::id::Type>;
  static const Types kThread = {
      THREAD,   THREAD_MEMBER,         SECTION,           MESSAGE,
      DOCUMENT, INVITED_THREAD_MEMBER, TAVREL_RECORD_VIEW};
  static const Types kUser = {USER,   CONTACT,      SERVICE_IMPORT,
                              SIGNAL, USER_REQUEST, TAVREL_RECORD_VIEW};
  static const Types kFolder = {FOLDER, FOLDER_MEMBER, INVITED_FOLDER_MEMBER,
                                FOLDER_OBJECT, FOLDER_USER};
  static const Types kWorkgroup = {WORKGROUP, WORKGROUP_MEMBER};
  static const Types kCompany = {COMPANY, COMPANY_MEMBER,
                                 INVITED_COMPANY_MEMBER};
  static const Types kNone;
  switch (ID::Type(id)) {
    case THREAD:
      return kThread;
    case USER:
      return kUser;
    case FOLDER:
      return kFolder;
    case WORKGROUP:
      return kWorkgroup;
    case COMPANY:
      return kCompany;
    default:
      return kNone;
  }
}

std::string RandomHexId() {
  uint32_t words[4];
  for (uint32_t& word : words) word = RandomUint32();
  char digits[33];
  std::snprintf(digits, sizeof(digits), "%08x%08x%08x%08x", words[0], words[1],
                words[2], words[3]);
  return digits;
}

std::string NewTempId(proto::id::Type type) {
  std::string id = "temp:" + RandomHexId();
  // The letter replaces the first random digit, so the id has 5 + 32 = 37 characters, 31 of them
  // random.
  id[5] = CharFromType(type);
  return id;
}

std::string NewTempThreadId(const std::string& marker) {
  return "temp:A:" + marker + RandomHexId();
}

std::string Base64Url15(uint32_t number) {
  // Shifts bind tighter than &, so each index is 5 bits, highest first: 32 gives 0, 1, 0 and so
  // "ABA". Higher bits are dropped, and 32768 gives "AAA".
  return {kBase64UrlChars[number >> 10 & 31], kBase64UrlChars[number >> 5 & 31],
          kBase64UrlChars[number & 31]};
}

}  // namespace syncer::ID
