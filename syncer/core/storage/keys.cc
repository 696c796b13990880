/*
 * Builds the database's keys by joining a prefix, short tags and unescaped ids, and splits chunk
 * keys again. A record's key depends on its type: most have a one-character tag, while Tavrel
 * records and their views have a word, and views also a segment taken from their id. Since scans
 * go by prefix, the order of the parts decides what can be read together.
 */
#include "syncer/core/storage/keys.h"

#include "id.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/lists/index.h"

namespace syncer {
namespace {

using leveldb::Slice;

// Joins texts. Every part of a key is taken as it is.
template <typename... Slices>
std::string Join(const Slices&... slices) {
  std::string text;
  // Adds up the sizes first, so that appending does not have to grow the text.
  text.reserve((Slice(slices).size() + ...));
  (text.append(Slice(slices).data(), Slice(slices).size()), ...);
  return text;
}

// Between the type's tag and a view's id: the thread of a record's view where
// it names one, else the user; the record of a describe's view.
std::string ViewSegment(proto::id::Type type, const Slice& id) {
  const bool record_view = type == proto::id::TAVREL_RECORD_VIEW;
  const std::vector<std::string> parts =
      record_view ? ID::parseTavrelRecordViewSyncerId(id.ToString())
                  : ID::parseTRDVId(id.ToString());
  if (record_view) {
    // The last part is the user among three and the thread among four.
    if (parts.size() == 3 || parts.size() == 4) return parts.back() + "/";
  } else if (parts.size() >= 2) {
    // "trd-v:a/b/c" gives "b/".
    return parts[1] + "/";
  }
  // An empty id ends here, which makes its key the bare prefix of all views, such as
  // "object/tr-v/".
  return "";
}

std::string ParcelTag(Parcel_Type type) {
  // Tags run from 'A' for 0 to 'Z' for 25; 26 would give a character that is no letter.
  CHECK((int)type < 26);
  return std::string{static_cast<char>('A' + type), '/'};
}

}  // namespace

bool HasObjectKey(proto::id::Type type) {
  switch (type) {
    case proto::id::TAVREL_RECORD:
    case proto::id::TAVREL_RECORD_VIEW:
    case proto::id::TAVREL_RECORD_DESCRIBE_VIEW:
    case proto::id::TAVREL_RECORD_DESCRIBE_LAYOUTS_VIEW:
      return true;
    default:
      // The word-tagged types above are beyond this range. The others need one of the 62
      // characters and must be declared, since the range has gaps.
      return type >= 0 && type < 62 && proto::id::Type_IsValid(type);
  }
}

std::string ObjectKey(proto::id::Type type, const Slice& id) {
  switch (type) {
    case proto::id::TAVREL_RECORD:
      return Join("object/tr/", id);
    case proto::id::TAVREL_RECORD_VIEW:
      return Join("object/tr-v/", ViewSegment(type, id), id);
    case proto::id::TAVREL_RECORD_DESCRIBE_VIEW:
    case proto::id::TAVREL_RECORD_DESCRIBE_LAYOUTS_VIEW:
      return Join("object/trd-v/", ViewSegment(type, id), id);
    default: {
      // The tag is a lone character without a terminating zero, so its Slice needs the explicit
      // length.
      const char tag = ID::CharFromType(type);
      return Join("object/", Slice(&tag, 1), "/", id);
    }
  }
}

std::string ObjectKey(const Slice& id) { return ObjectKey(ID::Type(id), id); }

std::vector<std::string> RootObjectPrefixes(proto::id::Type type,
                                            const std::string& root_id) {
  // The ids that the server gives within a root begin like the root's.
  const std::string id_prefix = root_id.substr(0, 3);
  // For the root "tttAA000001" and sections this is "object/C/ttt". Other roots that begin with
  // "ttt" match as well.
  std::vector<std::string> prefixes = {ObjectKey(type, id_prefix)};
  if (type == proto::id::SECTION) {
    // New sections carry the root's beginning after "temp:C:", so the first prefix would miss
    // them.
    prefixes.push_back(ObjectKey(type, "temp:C:" + id_prefix));
  }
  return prefixes;
}

std::string DirtyKey(const Slice& id) { return Join("dirty/", id); }

std::string TempIdKey(const Slice& temp_id) { return Join("tempid/", temp_id); }

std::string ChunkPrefix(const Slice& thread_id) {
  // The closing slash keeps a scan for thread "t1" from reaching the rows of "t10".
  return Join("chunk/", thread_id, "/");
}

std::string ChunkKey(const Slice& thread_id, const Slice& row_id) {
  return Join("chunk/", thread_id, "/", row_id);
}

std::string DirtyChunkKey(const Slice& thread_id, const Slice& row_id) {
  return Join("dchunk/", thread_id, "/", row_id);
}

std::pair<std::string, std::string> SplitChunkKey(const Slice& rest) {
  const std::string text = rest.ToString();
  // The first slash divides, so a row's id may contain slashes but a thread's may not: "t1/r1/x"
  // gives "t1" and "r1/x".
  const size_t slash = text.find('/');
  if (slash == std::string::npos) {
    LOG(WARN) << "Failed to find separator index: " << text;
    return {"", text};
  }
  return {text.substr(0, slash), text.substr(slash + 1)};
}

std::string ParcelKey(Parcel_Type type, const Slice& key) {
  return Join("parcel/data/", ParcelTag(type), key);
}

std::string ParcelDownloadKey(Parcel_Type type, const Slice& key,
                              const Slice& version) {
  return Join("parcel/download/", ParcelTag(type), key, "/", version);
}

std::string ParcelPendingKey(Parcel_Type type, const Slice& key) {
  return Join("parcel/pending/", ParcelTag(type), key);
}

std::string LocalDocumentSnapshotPrefix(const Slice& document_id) {
  return Join("local-document-snapshots/", document_id, "/");
}

std::string LocalDocumentSnapshotKey(const Slice& document_id, int64_t usec) {
  // The time's most significant byte comes first, so a document's snapshots are scanned from the
  // oldest to the newest.
  return LocalDocumentSnapshotPrefix(document_id) +
         EncodeOrderedInt64(usec, /*descending=*/false);
}

std::string LocalDocumentSnapshotMetadataKey(int64_t usec) {
  // No document is named, so the entries of all documents sort together by time.
  return "local-document-snapshots-metadata/" +
         EncodeOrderedInt64(usec, /*descending=*/false);
}

bool IsValidObjectId(const Slice& id) {
  return proto::id::Type_IsValid(ID::Type(id));
}

bool IsTypedTempId(const Slice& id) {
  // Seven characters are "temp:", the type's letter and at least one more. The size is tested
  // first, which keeps id[5] within the text.
  return id.size() >= 7 && id.starts_with("temp:") && !ID::IsNewSectionId(id) &&
         proto::id::Type_IsValid(ID::TypeFromChar(id[5]));
}

}  // namespace syncer
