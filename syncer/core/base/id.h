// Object ids. An id alone is enough to know what kind of object it names:
//
//   uuuAE000001                       an id that the server gave: 11 long,
//                                     "A" or "9" fourth, then the type's letter
//   temp:E0123456789abcdef...         an object made here, not saved yet
//   temp:C:...                        a new section; counts as a permanent id
//   s:ROW;COL  temp:s:ROW;COL         a cell of a spreadsheet
//   navigation:...                    a place of the user interface
//   tr:...                            a Tavrel record
//   tr-v:ORG/RECORD/USER[/THREAD]     a view of a Tavrel record
//   trd-v:A/B/C  trd-v:A/B/C/D/E      views of a record's describe, and of its
//                                     layouts
//
// The functions that take a Slice allocate nothing. Any thread may call.

#ifndef SYNCER_CORE_BASE_ID_H_
#define SYNCER_CORE_BASE_ID_H_

#include <leveldb/slice.h>

#include <cstdint>
#include <set>
#include <string>
#include <vector>

namespace proto::id {
enum Type : int;
}

namespace syncer::ID {

// The type of an id of no known form. It is no value of the enum: fields of
// this type do not take it.
inline constexpr proto::id::Type UNKNOWN_TYPE_ =
    static_cast<proto::id::Type>(97);

proto::id::Type Type(const leveldb::Slice& id);

// Whether the object was made here and the server has given it no id yet. A
// cell is temporary when its row or its column is.
bool IsTempId(const leveldb::Slice& id);

// Whether it names a section, or a cell of permanent row and column, that was
// made here. Such ids begin with "temp:" and yet are permanent.
bool IsNewSectionId(const leveldb::Slice& id);

bool HasTempCellSectionPrefix(const leveldb::Slice& id);
bool IsCellSectionId(const leveldb::Slice& id);
bool IsMessageId(const leveldb::Slice& id);
bool IsNavigationId(const leveldb::Slice& id);
bool IsTavrelRecordSyncerId(const leveldb::Slice& id);
bool IsTRVId(const leveldb::Slice& id);
bool IsTRDVId(const leveldb::Slice& id);

// For ids that pass IsTRDVId.
proto::id::Type GetTRDVIdType(const leveldb::Slice& id);

// The organization, record and user of a record view's id, and its thread where
// it names one. Fewer parts when the id is malformed.
std::vector<std::string> parseTavrelRecordViewSyncerId(const std::string& id);

// The parts of a describe view's id.
std::vector<std::string> parseTRDVId(const std::string& id);

// For ids that pass IsCellSectionId.
std::string GetRowId(const std::string& id);
std::string GetColId(const std::string& id);

// Object types 0 to 61 have a letter: "A" to "Z", "a" to "z", "0" to "9".
proto::id::Type TypeFromChar(char c);
char CharFromType(proto::id::Type type);

// The types of the objects that storage keeps under a root object, itself
// included. Empty when the id names no root.
const std::set<proto::id::Type>& TypesForRoot(const leveldb::Slice& id);

// 32 random lower-case hexadecimal digits.
std::string RandomHexId();

// A new temporary id of a type that has a letter.
std::string NewTempId(proto::id::Type type);

// A new temporary id of a thread, with a marker of three characters, as
// documents get it.
std::string NewTempThreadId(const std::string& marker);

// The low 15 bits of a number as a marker.
std::string Base64Url15(uint32_t number);

}  // namespace syncer::ID

#endif  // SYNCER_CORE_BASE_ID_H_
