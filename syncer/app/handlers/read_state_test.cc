/*
 * Checks the handlers that record what the user has read: threads, signals and annotations. A test
 * stores records written as text, calls a handler through the engine, and compares what was
 * written, again as text. That text includes the dirty numbers, which name the changed fields in
 * the order the handler passes them to Edit::Changed, so reordering such a list breaks a test.
 * Tables of cases store their records anew on each pass, because the handlers change them.
 */
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class ReadStateTest : public HandlerTest {
 protected:
  // With a sequence of 0 the handler finds the newest one itself; with another it takes that
  // number and leaves the messages alone.
  bool MarkAsRead(const std::string& thread_id, int64_t sequence = 0) {
    ThreadMarkAsRead_Request request;
    request.set_thread_id(thread_id);
    request.set_seen_message_sequence(sequence);
    return engine_.Call(&Handlers::ThreadMarkAsRead, request);
  }

  bool MarkAsUnread(const std::string& thread_id) {
    ThreadMarkAsUnread_Request request;
    request.set_thread_id(thread_id);
    return engine_.Call(&Handlers::ThreadMarkAsUnread, request);
  }
};

TEST_F(ReadStateTest, AThreadIsReadToItsNewestMessage) {
  Store<Thread>(
      {"id: 'tttAA000001' seen_message_sequence: 5 unread_count: 2 "
       "from_mark_as_unread: true inbox_record { deprecated_read_state: SEEN "
       "}"});
  const std::string message = " thread_id: 'tttAA000001' created_usec: ";
  // The thread is read up to 9, the greatest effective sequence. Only messages whose own sequence
  // is above the seen 5 get a read_usec: 6 and the reply's 8. The second message counts as its
  // sent_sequence 5, so it raises the thread to 9 but isn't written itself.
  Store<Message>(
      {"id: 'mmmAD000001' sequence: 4" + message + "1",
       // Read, and changed since.
       "id: 'mmmAD000002' sequence: 9 sent_sequence: 5" + message + "2",
       "id: 'mmmAD000003' sequence: 6" + message + "3",
       // The newest reply counts too.
       "id: 'mmmAD000004' type: MESSAGE sequence: 8 annotation { "
       "id: 'mmmAD000001' is_last_for_annotation: true }" +
           message + "4"});
  EXPECT_TRUE(MarkAsRead("tttAA000001"));
  // The dirty numbers 16, 13 and 17 stand for seen_message_sequence, unread_count and
  // inbox_record. The last is the mark under which the cleared from_mark_as_unread goes.
  EXPECT_EQ(
      Written(),
      (Texts{
          "threads id: 'tttAA000001' sequence: 1 dirty: 16 dirty: 13 "
          "dirty: 17 seen_message_sequence: 9 inbox_record { }",
          "messages id: 'mmmAD000003' sequence: 6" + message + "3 read_usec: 5",
          "messages id: 'mmmAD000004' sequence: 8 type: MESSAGE" + message +
              "4 annotation { id: 'mmmAD000001' is_last_for_annotation: "
              "true } read_usec: 5"}));

  // Both calls arrive at 9, which is not above the seen 9, so they succeed without a change. With
  // 10 the thread alone is written.
  EXPECT_TRUE(MarkAsRead("tttAA000001"));
  EXPECT_TRUE(MarkAsRead("tttAA000001", 9));
  EXPECT_TRUE(engine_.changes.empty(false));
  EXPECT_TRUE(MarkAsRead("tttAA000001", 10));
  EXPECT_EQ(Written().size(), 1u);
}

// The lists of replies are stored in an order each, the newest chain first and
// its newest reply last.
TEST_F(ReadStateTest, OfAllRepliesTheNewestOneIsRead) {
  // Storing the thread again puts its seen sequence back to 5, so each call starts from the same
  // state.
  const auto seen_sequence = [this] {
    Store<Thread>({"id: 'tttAA000001' seen_message_sequence: 5"});
    EXPECT_TRUE(MarkAsRead("tttAA000001"));
    return engine_.Read<Thread>("tttAA000001")->seen_message_sequence();
  };
  const struct {
    const char *number, *replied_id, *is_last;
  } replies[] = {{"6", "mmmAD000001", "true"},
                 {"7", "mmmAD000002", "false"},
                 {"8", "mmmAD000002", "true"}};
  for (const auto& [number, replied_id, is_last] : replies) {
    Store<Message>({std::string("thread_id: 'tttAA000001' type: MESSAGE ") +
                    "id: 'mmmAD00000" + number + "' created_usec: " + number +
                    " sent_sequence: " + number + " annotation { id: '" +
                    replied_id + "' is_last_for_annotation: " + is_last +
                    " }"});
  }
  EXPECT_EQ(seen_sequence(), 8);

  // Where it is missing, and then all of its chain, no other one stands in.
  db::DB* const db = engine_.database->storage()->db();
  // The "~" sorts after digits and letters, which makes the missing mmmAD000009 the last reply of
  // the chain. ReadRecentMessages passes over an unreadable reply and still succeeds, unlike with
  // a message of the thread's own list. The 5 also shows that replies are not in that list, or 8
  // would be found there.
  db->Put(Index::MakeKey("Message/annotation/mmmAD000002", "~", "mmmAD000009"),
          "mmmAD000009");
  EXPECT_EQ(seen_sequence(), 5);
  db->Put(Index::MakeKey("Message/reply-chain/tttAA000001", "", "mmmAD000003"),
          "mmmAD000003");
  EXPECT_EQ(seen_sequence(), 5);
}

TEST_F(ReadStateTest, WhoMayNotReadAllMessagesHasReadTheOneShown) {
  // One sufficient permit among several is enough, and so is having no member_id. In the last case
  // the snippet's own sequence counts, which is its sent_sequence 3 and not 7, and the message
  // gets no read_usec.
  const struct {
    const char* access;
    int64_t sequence;
  } cases[] = {{"", 7},
               {"member_id: 'mmmAF000001' reachable_permits: ALL", 7},
               {"member_id: 'mmmAF000001' reachable_permits: READ_DIFFS "
                "reachable_permits: READ_ACTIVITY_LOG",
                7},
               {"member_id: 'mmmAF000001' reachable_permits: READ_DIFFS", 3}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.access);
    Store<Message>({"id: 'mmmAD000001' thread_id: 'tttAA000001' sequence: 7"});
    Store<Thread>({std::string("id: 'tttAA000001' inbox_record { "
                               "snippet_message { sequence: 7 "
                               "sent_sequence: 3 } } ") +
                   c.access});
    EXPECT_TRUE(MarkAsRead("tttAA000001"));
    EXPECT_EQ(engine_.Read<Thread>("tttAA000001")->seen_message_sequence(),
              c.sequence);
    EXPECT_EQ(engine_.Read<Message>("mmmAD000001")->has_read_usec(),
              c.sequence == 7);
  }
}

TEST_F(ReadStateTest, AThreadBecomesUnreadByItsNewestMessage) {
  const std::string thread = "id: 'tttAA000001' member_id: 'mmmAF000001' ";
  Store<ThreadMember>({"id: 'mmmAF000001' thread_id: 'tttAA000001'"});
  Store<Message>(
      {"id: 'mmmAD000001' thread_id: 'tttAA000001' sequence: 6 "
       "read_usec: 1",
       "id: 'mmmAD000002' thread_id: 'tttAA000001' sequence: 7 "
       "read_usec: 1"});
  Store<Thread>({thread +
                 "seen_message_sequence: 7 reachable_permits: ALL inbox_record "
                 "{ deprecated_read_state: SEEN "
                 "max_inbox_visible_message_sequence: 7 }"});
  // The newest visible sequence is 7, so the user has now read up to 6. Only messages above 6 lose
  // their read_usec; mmmAD000001 with exactly 6 stays as it is.
  EXPECT_TRUE(MarkAsUnread("tttAA000001"));
  const std::string member =
      "thread_members id: 'mmmAF000001' sequence: 1 thread_id: 'tttAA000001' "
      "seen_message_sequence: ";
  EXPECT_EQ(Written(),
            (Texts{"threads id: 'tttAA000001' sequence: 1 dirty: 16 dirty: 13 "
                   "dirty: 17 unread_count: 1 seen_message_sequence: 6 "
                   "inbox_record { max_inbox_visible_message_sequence: 7 } "
                   "reachable_permits: ALL member_id: 'mmmAF000001' "
                   "from_mark_as_unread: true",
                   member + "6",
                   "messages id: 'mmmAD000002' sequence: 7 "
                   "thread_id: 'tttAA000001'"}));

  // One whose messages stay hidden, and which is further behind already.
  Store<Thread>({thread + "seen_message_sequence: 7 inbox_record { "
                          "max_inbox_visible_message_sequence: 9 }"});
  // The new sequence is 9 - 1 = 8. The member record takes it regardless, but the thread has only
  // seen 7 and is not moved forward.
  EXPECT_TRUE(MarkAsUnread("tttAA000001"));
  EXPECT_EQ(Written(), Texts{member + "8"});

  // No number comes before this one.
  const std::string least = std::to_string(INT64_MIN);
  Store<Thread>({thread +
                 "inbox_record { max_inbox_visible_message_sequence: " + least +
                 " }"});
  // Taking 1 from INT64_MIN would overflow, which is undefined for signed integers, so the handler
  // keeps the number.
  EXPECT_TRUE(MarkAsUnread("tttAA000001"));
  EXPECT_EQ(Written().back(), member + least);

  // Without an inbox record the newest sequence defaults to 0, and 0 - 1 gives -1. That is not
  // above the seen 0, so the thread is written.
  Store<Thread>({"id: 'tttAA000001'"});
  EXPECT_TRUE(MarkAsUnread("tttAA000001"));
  EXPECT_EQ(engine_.Read<Thread>("tttAA000001")->seen_message_sequence(), -1);
}

TEST_F(ReadStateTest, OnlyTheLastMessagesAreLookedAt) {
  Store<Thread>({"id: 'tttAA000001'"});
  // The sequences are all alike, so the limit alone decides what is written. Of the messages 10 to
  // 49 the newest 30 are 20 to 49.
  for (int i = 10; i < 50; ++i) {
    const std::string number = std::to_string(i);
    Store<Message>(
        {"id: 'mmmAD0000" + number +
         "' thread_id: 'tttAA000001' sequence: 9 created_usec: " + number});
  }
  EXPECT_TRUE(MarkAsRead("tttAA000001"));
  EXPECT_EQ(engine_.Written().messages_size(), 30);
  EXPECT_FALSE(engine_.Read<Message>("mmmAD000019")->has_read_usec());
  EXPECT_TRUE(engine_.Read<Message>("mmmAD000020")->has_read_usec());
  // Marking as unread looks at 31 messages, one more than marking as read, so number 19 is written
  // too.
  EXPECT_TRUE(MarkAsUnread("tttAA000001"));
  EXPECT_EQ(engine_.Written().messages_size(), 31);

  // A listed message that is missing stops both.
  db::DB* const db = engine_.database->storage()->db();
  db->Put(Index::MakeKey("Message/tttAA000001", "~", "mmmAD000099"),
          "mmmAD000099");
  // Both return before Commit, so nothing of the edit reaches the changes.
  EXPECT_FALSE(MarkAsRead("tttAA000001"));
  EXPECT_FALSE(MarkAsUnread("tttAA000001"));
  EXPECT_TRUE(engine_.changes.empty(false));
}

TEST_F(ReadStateTest, RefusesThreadsOfOthers) {
  Store<Thread>({"id: 'tttAA000001' is_guest: true"});
  // The first is refused as a guest's thread; under the other ids no thread is stored.
  for (const char* id : {"tttAA000001", "tttAA000002", "uuuAE000001", ""}) {
    EXPECT_FALSE(MarkAsRead(id, 1)) << id;
    EXPECT_FALSE(MarkAsUnread(id)) << id;
  }
}

TEST_F(ReadStateTest, AllUnreadThreadsAreReadAtOnce) {
  const std::string unread =
      "unread_count: 1 seen_message_sequence: 3 inbox_record { "
      "deprecated_read_state: UNREAD snippet_message { sequence: 4 } } ";
  // Each thread from the third to the seventh fails one condition of ShowsInInbox, so it is marked
  // only when the whole list is meant. A guest's thread is marked too, though ThreadMarkAsRead
  // refuses it. The last three are not unread: one has no unread_count, one has no snippet, whose
  // default sequence 0 would exceed -1, and one has a snippet sequence of 4 that is not above the
  // seen 4.
  const struct {
    std::string thread;
    bool marked, marked_in_inbox;
  } cases[] = {
      {unread + "inbox_position: 1", true, true},
      {unread + "inbox_position: 1 notification_level: NONE "
                "notification_settings { }",
       true, true},
      {unread, true, false},
      {unread + "inbox_position: 1 deleted: true", true, false},
      {unread + "inbox_position: 1 is_guest: true", true, false},
      {unread + "inbox_position: 1 notification_level: HIDDEN", true, false},
      {unread + "inbox_position: 1 notification_settings { "
                "show_in_inbox: false }",
       true, false},
      {"inbox_position: 1 inbox_record { snippet_message { sequence: 4 } }",
       false, false},
      {"inbox_position: 1 unread_count: 1 seen_message_sequence: -1", false,
       false},
      {"inbox_position: 1 unread_count: 1 seen_message_sequence: 4 "
       "inbox_record { snippet_message { sequence: 4 sent_sequence: 5 } }",
       false, false}};
  for (const auto& c : cases) {
    for (const bool inbox_only : {false, true}) {
      SCOPED_TRACE(c.thread + (inbox_only ? " in the inbox" : ""));
      Store<Thread>({"id: 'tttAA000001' " + c.thread});
      MarkAllThreadsRead_Request request;
      request.set_inbox_only(inbox_only);
      EXPECT_TRUE(engine_.Call(&Handlers::MarkAllThreadsRead, request));
      EXPECT_EQ(engine_.changes.empty(false),
                !(inbox_only ? c.marked_in_inbox : c.marked));
      // The metric is recorded even when no thread was marked.
      EXPECT_EQ(engine_.Metrics(),
                (std::vector<Engine::Metric>{{"mark_all_threads_read", {}}}));
    }
  }
  Store<Thread>({"id: 'tttAA000001' " + unread});
  EXPECT_TRUE(engine_.Call(&Handlers::MarkAllThreadsRead,
                           MarkAllThreadsRead_Request()));
  // Here the mark is 29, from_mark_all_as_read, in place of the inbox record's 17.
  EXPECT_EQ(Written(),
            Texts{"threads id: 'tttAA000001' sequence: 1 dirty: 16 dirty: 13 "
                  "dirty: 29 seen_message_sequence: 4 inbox_record { "
                  "snippet_message { sequence: 4 } } "
                  "from_mark_all_as_read: true"});
}

TEST_F(ReadStateTest, SignalsAreSeenAndRead) {
  const Texts signals = {"id: 'sssAe000001' unseen_usec: 2 unread_usec: 2",
                         "id: 'sssAe000002' read: false"};
  Store<Signal>(signals);
  MarkSignalsAsSeen_Request seen;
  // A request without ids commits an empty edit, which succeeds.
  EXPECT_TRUE(engine_.Call(&Handlers::MarkSignalsAsSeen, seen));
  // The unknown sssAe000003 is skipped without failing the call, and the others are written in the
  // order of the request.
  for (const char* id : {"sssAe000002", "sssAe000003", "sssAe000001"}) {
    seen.add_signal_ids(id);
  }
  EXPECT_TRUE(engine_.Call(&Handlers::MarkSignalsAsSeen, seen));
  const std::string rest =
      " sequence: 1 dirty: 11 dirty: 23 dirty: 22 unseen_usec: 0 read: true "
      "unread_usec: 0";
  EXPECT_EQ(Written(), (Texts{"signals id: 'sssAe000002'" + rest,
                              "signals id: 'sssAe000001'" + rest}));

  for (const bool is_read : {false, true}) {
    Store<Signal>(signals);
    SetSignalsRead_Request request;
    request.add_signal_ids("sssAe000001");
    request.set_read(is_read);
    // Unlike MarkSignalsAsSeen this leaves unseen_usec at 2. An unread signal gets the clock's
    // time, here 5, as its unread_usec.
    EXPECT_TRUE(engine_.Call(&Handlers::SetSignalsRead, request));
    EXPECT_EQ(Written(),
              Texts{std::string("signals id: 'sssAe000001' sequence: 1 "
                                "dirty: 22 dirty: 23 unseen_usec: 2 ") +
                    (is_read ? "read: true unread_usec: 0"
                             : "read: false unread_usec: 5")});
  }
}

TEST_F(ReadStateTest, AnAnnotationIsListedOnceAmongTheSeen) {
  Store<UserDocumentOverlay>(
      {"id: 'oooAi000001' seen_annotations { user_mark_unread: true "
       "annotation_id: 'a' last_seen_message_sequence: 3 "
       "last_updated_usec: 4 }"});
  MarkAnnotationRead_Request request;
  // Without an overlay's id no overlay is found, and the call fails.
  EXPECT_FALSE(engine_.Call(&Handlers::MarkAnnotationRead, request));
  request.set_user_document_overlay_id("oooAi000001");
  const std::string known =
      "user_document_overlays id: 'oooAi000001' sequence: 1 dirty: 8 "
      "seen_annotations { user_mark_unread: false annotation_id: 'a' "
      "last_seen_message_sequence: 9 last_updated_usec: 4 }";
  // For the known 'a' only the unread mark and the sequence are taken over, so last_updated_usec
  // stays 4 although the request says 8. The new 'b' is added whole, with its 8, behind the 'a'
  // that the first pass left.
  for (const auto& [id, expected] :
       {std::pair("a", known),
        {"b", known +
                  " seen_annotations { annotation_id: 'b' "
                  "last_seen_message_sequence: 9 last_updated_usec: 8 }"}}) {
    *request.mutable_seen_annotation() = Record<proto::users::SeenAnnotation>(
        std::string("last_seen_message_sequence: 9 last_updated_usec: 8 "
                    "annotation_id: '") +
        id + "'");
    EXPECT_TRUE(engine_.Call(&Handlers::MarkAnnotationRead, request));
    EXPECT_EQ(Written(), Texts{expected});
  }
}

}  // namespace
}  // namespace syncer
