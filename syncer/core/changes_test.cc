/*
 * Fills change sets by hand and checks the messages and log lines that come out. Make builds a
 * record with nothing but an id, Add records it without index changes, and Serialize returns the
 * full form of the message. Object ids and index names come out sorted, so the expected lists
 * follow their spelling and not the order of the calls.
 */
#include "syncer/core/changes.h"

#include <gtest/gtest.h>

#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/types/type.h"
#include "testing/log_lines.h"

namespace syncer {
namespace {

using Strings = std::vector<std::string>;

template <typename T>
void Add(const T& object, Changes* changes) {
  changes->AddObject(Type::Get(object), object, false);
}

template <typename T>
T Make(const std::string& id) {
  T object;
  object.set_id(id);
  return object;
}

ChangesData Serialize(const Changes& changes) {
  ChangesData data;
  changes.Serialize(&data);
  return data;
}

Strings ToStrings(const google::protobuf::RepeatedPtrField<std::string>& ids) {
  return {ids.begin(), ids.end()};
}

TEST(Changes, CopiesObjectsByPolicy) {
  const struct {
    Changes::CachePolicy policy;
    // `edited_sections` is what the edited section adds to `sections`. It is 1 under each policy,
    // since unsent edits travel regardless.
    int threads, messages, sections, edited_sections;
  } kCases[] = {
      {Changes::PRIMED_OBJECTS, 1, 0, 0, 1},
      {Changes::ALL_BUT_SECTIONS, 1, 1, 0, 1},
      {Changes::ALL_OBJECTS, 1, 1, 1, 1},
  };
  for (const auto& test : kCases) {
    Changes changes(Changes::SERVER);
    changes.set_cache_policy(test.policy);
    Thread thread = Make<Thread>("tttAA000001");
    thread.set_title("first");
    Add(thread, &changes);
    // Same id, new title: this record is ignored, and the copy keeps "first".
    thread.set_title("second");
    Add(thread, &changes);
    Add(Make<Message>("mmmAD000001"), &changes);
    Add(Make<Section>("sssAC000001"), &changes);
    // Taken before the edited section is recorded. The message holds its own copy of the payload,
    // so what follows does not reach `plain`.
    const Payload plain = Serialize(changes).data();
    Section edited = Make<Section>("sssAC000002");
    edited.add_dirty(8);
    Add(edited, &changes);

    const ChangesData data = Serialize(changes);
    // The policy limits the copies alone; the ids of the four objects are reported in each case.
    EXPECT_EQ(ToStrings(data.ids()), (Strings{"mmmAD000001", "sssAC000001",
                                              "sssAC000002", "tttAA000001"}));
    EXPECT_EQ(plain.threads_size(), test.threads);
    EXPECT_EQ(plain.threads(0).title(), "first");
    EXPECT_EQ(plain.messages_size(), test.messages);
    EXPECT_EQ(plain.sections_size(), test.sections);
    EXPECT_EQ(data.data().sections_size(),
              test.sections + test.edited_sections);
  }
}

// A server may say that a thread has the id of a user, or an id of a new form.
TEST(Changes, RecordsObjectsOfForeignIds) {
  Changes changes(Changes::SERVER);
  changes.set_cache_policy(Changes::ALL_OBJECTS);
  const Type& thread_type = Type::Get(proto::id::THREAD);
  // The record is a thread but its id names a user, so no copy is made although the policy asks
  // for one.
  changes.AddObject(thread_type, Make<Thread>("uuuAE000001"), false);
  changes.AddObject(thread_type, Make<Thread>("zz:new-kind"), false);
  LogLines log;
  // A cell is turned away before its id is recorded, which is why it is missing from the ids
  // below.
  changes.AddObject(Type::Get(proto::id::SECTION), Make<Section>("s:R;C"),
                    false);
  EXPECT_EQ(log.warnings(),
            Strings{"AddObject should not be called on cell: s:R;C"});
  const ChangesData data = Serialize(changes);
  EXPECT_EQ(ToStrings(data.ids()), (Strings{"uuuAE000001", "zz:new-kind"}));
  // Even an empty record in the payload would take some bytes, so zero proves that there is none.
  EXPECT_EQ(data.data().ByteSizeLong(), 0u);
}

TEST(Changes, ACloneGoesItsOwnWay) {
  Changes changes(Changes::SERVER);
  Add(Make<Thread>("tttAA000001"), &changes);
  const Changes clone = changes.Clone();
  // With a shared payload the clone would now show two threads.
  Add(Make<Thread>("tttAA000002"), &changes);
  EXPECT_EQ(Serialize(clone).data().threads_size(), 1);
}

TEST(Changes, TellsWhichIndexesChanged) {
  Changes changes(Changes::EDITOR);
  const std::string temp_id = "temp:A0123456789";
  // The real id is not known yet, so the temporary one is recorded. The same call after AddTempId
  // records the real one, and the index ends up with both.
  changes.AddIndexId("Thread/all", temp_id, true);
  changes.AddTempId(temp_id, "tttAA000001");
  changes.AddIndexId("Thread/all", temp_id, true);
  // The server should not say so, and nothing may run in circles then.
  changes.AddTempId("temp:A1", "temp:A2");
  // AddIndexId finds "temp:A2" for "temp:A1" and stops there; a lookup that went on would come
  // back to "temp:A1" without end.
  changes.AddTempId("temp:A2", "temp:A1");
  changes.AddIndexId("Thread/moved", "temp:A1", true);
  changes.AddIndexId("Thread/moved", "tttAA000002", false);
  changes.MarkIndexChanged("Signal/unread");
  // Comes after MarkIndexChanged, and its `true` cannot undo the `false` set there.
  changes.AddIndexId("Signal/unread", "sssAe000001", true);

  EXPECT_EQ(changes.GetIndexIds("Thread/all"),
            (std::set<std::string>{temp_id, "tttAA000001"}));
  EXPECT_TRUE(changes.GetIndexIds("none").empty());
  const ChangesData data = Serialize(changes);
  ASSERT_EQ(data.indexes_size(), 3);
  // Sorted by name, the indexes are "Signal/unread", "Thread/all" and "Thread/moved".
  EXPECT_EQ(data.indexes(0).index_id(), "Signal/unread");
  EXPECT_FALSE(data.indexes(0).in_place());
  EXPECT_TRUE(data.indexes(1).in_place());
  EXPECT_EQ(data.indexes(1).ids_size(), 2);
  EXPECT_FALSE(data.indexes(2).in_place());
  EXPECT_EQ(data.temp_ids(0).real_id(), "tttAA000001");

  ChangesData for_js;
  changes.SerializeForJs(&for_js);
  ASSERT_EQ(for_js.indexes_size(), 3);
  EXPECT_EQ(for_js.indexes(1).ids_size(), 0);
}

TEST(Changes, TellsWhosePresenceChanged) {
  Session session;
  session.set_user_id("u");
  session.set_thread_id("t");
  // "t" is known as the session's thread already, so this adds just "m", which comes last.
  session.set_messaging("t-1,m-2");
  session.set_folder_union("fffAO000001,fffAO000002");
  Changes changes(Changes::SERVER);
  changes.AddSession(session);
  EXPECT_EQ(ToStrings(Serialize(changes).presence_ids()),
            (Strings{"u", "t", "fffAO000001", "fffAO000002", "m"}));
  // The set holds presence and nothing else, so the answer hangs on the argument.
  EXPECT_TRUE(changes.empty(true));
  EXPECT_FALSE(changes.empty(false));
}

TEST(Changes, OnlyWhatTheEditorShowsCounts) {
  Changes changes(Changes::SERVER);
  // None of these three makes the set count as changed, yet the rollout state below still reaches
  // the message.
  changes.AddTempId("temp:A1", "tttAA000001");
  changes.AddTombstonedIds({"tttAA000001"});
  changes.SetRolloutState(proto::rollouts::RolloutState());
  EXPECT_TRUE(changes.empty(false));
  const ChangesData data = Serialize(changes);
  EXPECT_TRUE(data.data().has_rollout_state());
  EXPECT_FALSE(data.has_unread_count_changed());

  changes.AddCellSectionRow("d", "c", "r2");
  changes.AddCellSectionRow("d", "c", "r1");
  EXPECT_FALSE(changes.empty(true));
  EXPECT_EQ(Serialize(changes).cell_sections(0).changed_rows_size(), 2);

  Changes read(Changes::SERVER);
  read.set_unread_count_changed();
  EXPECT_FALSE(read.empty(true));
  EXPECT_TRUE(Serialize(read).unread_count_changed());

  Changes failed(Changes::SERVER);
  failed.set_leveldb_write_error();
  EXPECT_FALSE(failed.empty(true));
  EXPECT_TRUE(Serialize(failed).leveldb_write_error());
}

TEST(Changes, LogsOneLine) {
  SettableClock clock(5000000);
  LogLines log;
  Changes changes(Changes::SERVER);
  // An empty session and a changed index give the log nothing to count, so the first of the three
  // Log calls writes no line.
  changes.AddSession(Session());
  changes.MarkIndexChanged("Thread/all");
  changes.Log(Source::PARTIAL);
  for (const char* id : {"tttAA000001", "tttAA000002"}) {
    Add(Make<Thread>(id), &changes);
  }
  Add(Make<Message>("mmmAD000001"), &changes);
  changes.AddPendingParcel(Parcel::ELEMENT_RESOURCE_MANIFEST);
  // In seconds; the line below shows it as 12.5ms.
  clock.Advance(0.0125);
  changes.Log(Source::PARTIAL);
  changes.AddCellSectionRow("d", "c", "r");
  // The same row again: the log counts the calls, hence "2 CELL ROW".
  changes.AddCellSectionRow("d", "c", "r");
  // A parcel without a type counts under the default of its enum, which prints as THUMBNAIL.
  changes.AddParcel(Parcel());
  // 0.0125 and 1234.567 seconds make 1234579.5 ms, which a stream rounds to six digits:
  // 1.23458e+06.
  clock.Advance(1234.567);
  // No source has this number, so the name is empty and the line begins with the colon.
  changes.Log(static_cast<Source::Type>(99));
  EXPECT_EQ(
      log.Of(LogMessage::DATA),
      (Strings{"PARTIAL: 2 THREAD, 1 MESSAGE, 1 PENDING_PARCEL "
               "(1 ELEMENT_RESOURCE_MANIFEST): 4 total in 12.5ms",
               ": 2 THREAD, 1 MESSAGE, 2 CELL ROW, 1 PARCEL (1 THUMBNAIL), "
               "1 PENDING_PARCEL (1 ELEMENT_RESOURCE_MANIFEST): 7 total in "
               "1.23458e+06ms"}));
}

}  // namespace
}  // namespace syncer
