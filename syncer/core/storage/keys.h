// The keys of the local database. Each kind of data has a prefix of its own:
//
//   object/A/tttAA000001                    a record: its type's letter, its id
//   object/tr/tr:RECORD                     a Tavrel record
//   object/tr-v/USER/tr-v:ORG/RECORD/USER   its view, by the user
//   object/tr-v/THREAD/tr-v:ORG/RECORD/USER/THREAD
//                                           or by the thread where it names one
//   object/trd-v/B/trd-v:A/B/C              a view of its describe (base/id.h)
//   dirty/tttAA000001                       the record has unsaved edits
//   tempid/temp:A...                        the id that the server gave instead
//   chunk/THREAD/ROW                        all cells of a spreadsheet's row
//   dchunk/THREAD/ROW                       one of them has unsaved edits
//   parcel/data/A/KEY                       a parcel, by its type's letter
//   parcel/download/A/KEY/VERSION           one that waits to be downloaded
//   parcel/pending/C/KEY                    one that waits to be processed
//   local-document-snapshots/DOCUMENT/TIME
//   local-document-snapshots-metadata/TIME
//   local-document-snapshots-storage-size/
//   fragment/COLLECTION[/EXTRA]>/ID         a fragment of a search collection
//   fragment_collection/COLLECTION[/EXTRA]
//   index/...                               see index.cc
//   checksum/...                            see checksum.cc
//   preference/...                          see preferences.cc
//
// Ids stand in keys as they are, and may contain "/". Times are eight bytes,
// the most significant first. Marks such as "dirty/" have empty values.

#ifndef SYNCER_CORE_STORAGE_KEYS_H_
#define SYNCER_CORE_STORAGE_KEYS_H_

#include <leveldb/slice.h>

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace proto::id {
enum Type : int;
}

namespace syncer {

enum Parcel_Type : int;

// Whether records of the type have keys. It must hold for ObjectKey.
bool HasObjectKey(proto::id::Type type);

// With an empty id: the beginning of the keys of all records of the type.
std::string ObjectKey(proto::id::Type type, const leveldb::Slice& id);
std::string ObjectKey(const leveldb::Slice& id);

// The beginnings of the keys of a root's records of a type, and of some others.
std::vector<std::string> RootObjectPrefixes(proto::id::Type type,
                                            const std::string& root_id);

std::string DirtyKey(const leveldb::Slice& id);
std::string TempIdKey(const leveldb::Slice& temp_id);

std::string ChunkPrefix(const leveldb::Slice& thread_id);
std::string ChunkKey(const leveldb::Slice& thread_id,
                     const leveldb::Slice& row_id);
std::string DirtyChunkKey(const leveldb::Slice& thread_id,
                          const leveldb::Slice& row_id);

// The thread and row of a chunk's key without its prefix. The thread is empty
// in a malformed one.
std::pair<std::string, std::string> SplitChunkKey(const leveldb::Slice& rest);

std::string ParcelKey(Parcel_Type type, const leveldb::Slice& key);
// With an empty version: the beginning of the keys of all its versions.
std::string ParcelDownloadKey(Parcel_Type type, const leveldb::Slice& key,
                              const leveldb::Slice& version);
std::string ParcelPendingKey(Parcel_Type type, const leveldb::Slice& key);

std::string LocalDocumentSnapshotPrefix(const leveldb::Slice& document_id);
std::string LocalDocumentSnapshotKey(const leveldb::Slice& document_id,
                                     int64_t usec);
std::string LocalDocumentSnapshotMetadataKey(int64_t usec);

// Whether an id is of a declared type.
bool IsValidObjectId(const leveldb::Slice& id);

// Whether it is a temporary id of a declared type.
bool IsTypedTempId(const leveldb::Slice& id);

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_KEYS_H_
