/*
 * Pins the exact text of the keys, since a changed key would no longer find data that is already
 * stored. It also checks the borders around the key builders: which types have keys, how chunk
 * keys are split and which temporary ids count as typed. Types outside the range must end the
 * process rather than give a wrong key.
 */
#include "syncer/core/storage/keys.h"

#include <gtest/gtest.h>

#include "id.pb.h"
#include "syncer.pb.h"

namespace syncer {
namespace {

using namespace std::string_literals;

// Stored databases hold these keys.
TEST(Keys, StandAsTheyAreStored) {
  const std::string view = "tr-v:ooooooooooooooo/rrrrrrrrrrrrrrr/uuuAE000001";
  const std::string describe = "trd-v:a/b/c";
  // The last two expectations need the "s" suffix: they contain zero bytes, at which a plain
  // literal would be cut off. 258 is 1 * 256 + 2, hence the final bytes 1 and 2.
  const std::pair<std::string, std::string> keys[] = {
      {ObjectKey(proto::id::THREAD, "abc"), "object/A/abc"},
      {ObjectKey(proto::id::SIGNAL, "xyz"), "object/e/xyz"},
      {ObjectKey("temp:C:ab"), "object/C/temp:C:ab"},
      {ObjectKey("tr:42"), "object/tr/tr:42"},
      {ObjectKey(view), "object/tr-v/uuuAE000001/" + view},
      {ObjectKey(view + "/tttAA000001"),
       "object/tr-v/tttAA000001/" + view + "/tttAA000001"},
      {ObjectKey(proto::id::TAVREL_RECORD_VIEW, ""), "object/tr-v/"},
      {ObjectKey(describe), "object/trd-v/b/" + describe},
      {DirtyKey("a"), "dirty/a"},
      {TempIdKey("temp:A1"), "tempid/temp:A1"},
      {ChunkKey("t", "r"), "chunk/t/r"},
      {DirtyChunkKey("t", "r"), "dchunk/t/r"},
      {ParcelKey(Parcel::THUMBNAIL, "k"), "parcel/data/A/k"},
      {ParcelDownloadKey(Parcel::ELEMENT_RESOURCE_MANIFEST, "k", "7"),
       "parcel/download/C/k/7"},
      {ParcelPendingKey(Parcel::TAVREL_MESSAGE_DATA, "k"),
       "parcel/pending/F/k"},
      {LocalDocumentSnapshotKey("d", 1),
       "local-document-snapshots/d/\0\0\0\0\0\0\0\1"s},
      {LocalDocumentSnapshotMetadataKey(258),
       "local-document-snapshots-metadata/\0\0\0\0\0\0\1\2"s}};
  for (const auto& [key, expected] : keys) EXPECT_EQ(key, expected);

  using Parts = std::pair<std::string, std::string>;
  EXPECT_EQ(SplitChunkKey("t1/r1/x"), Parts("t1", "r1/x"));
  // Without a slash the thread is empty and the whole text becomes the row.
  EXPECT_EQ(SplitChunkKey("t1r1").first, "");
}

TEST(Keys, OnlySomeTypesHaveThem) {
  // 84 and above pass only through the cases that HasObjectKey names, as they exceed 61.
  for (const int type : {0, 34, 84, 88, 89, 90}) {
    EXPECT_TRUE(HasObjectKey(static_cast<proto::id::Type>(type))) << type;
  }
  // Undeclared, without a letter, unknown.
  for (const int type : {-1, 6, 61, 78, 79, 80, 97}) {
    // 6 and 61 are within the range and fail only for not being declared.
    EXPECT_FALSE(HasObjectKey(static_cast<proto::id::Type>(type))) << type;
  }
  // 62 is the first value without a character.
  EXPECT_DEATH(ObjectKey(static_cast<proto::id::Type>(62), "a"),
               "CHECK failed: type < 62");
  EXPECT_DEATH(ParcelKey(static_cast<Parcel_Type>(26), "a"),
               "CHECK failed: \\(int\\)type < 26");
}

TEST(Keys, TypedTemporaryIds) {
  // "temp:A" has nothing after its letter, "temp:C:ab" is a new section's id, and "?" and "G"
  // stand for no declared type.
  const std::pair<const char*, bool> ids[] = {
      {"temp:A1", true},   {"temp:A", false},      {"temp:C:ab", false},
      {"temp:?12", false}, {"tttAA000001", false}, {"temp:A:abc", true},
      {"temp:G12", false}};
  for (const auto& [id, is_typed] : ids) {
    EXPECT_EQ(IsTypedTempId(id), is_typed) << id;
  }
}

}  // namespace
}  // namespace syncer
