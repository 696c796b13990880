/*
 * Tests sending, editing, deleting and liking messages, and what these do to the records around a
 * message: its thread, its document's comment counts, its neighbours in an annotation and the
 * message it replies to. The tests store records, call a handler through the fixture's engine and
 * compare what the call wrote, field by field and with its `dirty` marks. Those marks are the
 * numbers of the fields that the server is still to be told of, so a changed mark is a changed
 * behaviour. Where a test makes several calls, their order matters, as each one works on what the
 * last one stored.
 */
#include <optional>
#include <set>
#include <thread>

#include "syncer/app/handlers/handler_fixture.h"
#include "syncer/core/base/id.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses
using proto::threads::MessageEnum;

using Metrics = std::vector<Engine::Metric>;

// `Send` expects success itself, as its callers need the new id. `Delete`, `Update` and `Like`
// hand on the handler's answer, so that a test can expect a refusal.
class MessagesTest : public HandlerTest {
 protected:
  // Answers the new message's id.
  std::string Send(const std::string& message,
                   const std::string& annotation_id = "") {
    SendMessage_Request request;
    SendMessage_Response response;
    *request.mutable_message() = Record<Message>(message);
    // The handler takes an empty annotation id for none, so the default sends a plain message.
    request.set_annotation_id(annotation_id);
    EXPECT_TRUE(engine_.Call(&Handlers::SendMessage, request, &response));
    return response.message_id();
  }

  // False does not mean that nothing happened: the handler commits the deletion first and may then
  // fail on the records around the message. The same holds for `Update`.
  bool Delete(const std::string& id) {
    DeleteMessage_Request request;
    request.set_message_id(id);
    return engine_.Call(&Handlers::DeleteMessage, request);
  }

  // The request carries no mentions, and the handler replaces those of the message with what it
  // gets, so this also empties them.
  bool Update(const std::string& id, const std::string& text) {
    UpdateMessage_Request request;
    request.set_message_id(id);
    request.mutable_message()->set_text(text);
    return engine_.Call(&Handlers::UpdateMessage, request);
  }

  // Leaves both `liked` and `emoji_name` unset, so a like that is already there is turned over and
  // a missing one is added.
  bool Like(const std::string& id) {
    ToggleMessageLike_Request request;
    request.set_message_id(id);
    return engine_.Call(&Handlers::ToggleMessageLike, request);
  }

  // The records with edits that the server has not seen.
  Texts DirtyIds() {
    Texts ids;
    // The callback answers true to go on to the next key.
    engine_.database->storage()->ForEachDirtyKey([&](const leveldb::Slice& id) {
      ids.push_back(id.ToString());
      return true;
    });
    return ids;
  }
};

TEST_F(MessagesTest, AMessageTakesItsThreadToTheTop) {
  Store<Thread>(
      {"id: 'tttAA000001' inbox_position: 5 unread_count: 2 "
       "inbox_record { deprecated_read_state: UNREAD "
       "read_user_ids: 'uuuAE000002' read_by_all: true }",
       "id: 'tttAA000002' document_id: 'dddAB000001'"});
  const std::string id = Send(
      "thread_id: 'tttAA000001' text: 'hi' files { thumbnail { width: 1 } }");
  EXPECT_EQ(ID::Type(id), proto::id::MESSAGE);
  EXPECT_TRUE(ID::IsTempId(id));
  // The clock stands at 5 microseconds and a new message is put 30 days ahead: 30 * 24 * 60 * 60 *
  // 1000000 + 5 = 2592000000005. The thread takes the same number as its inbox position.
  const std::string message =
      "id: 'temp:D' dirty: 1 type: MESSAGE thread_id: 'tttAA000001' "
      "author_id: 'uuuAE000001' created_usec: 2592000000005 text: 'hi' "
      "files { thumbnail { width: 1 } display_inline: true } "
      "root_id: 'tttAA000001'";
  // The unread count and the three read fields are gone from the thread. It has marks for the
  // sending flag and the inbox record, but none for the position, which the server sets itself.
  EXPECT_EQ(Written(),
            (Texts{"threads id: 'tttAA000001' sequence: 1 dirty: 201 dirty: 17 "
                   "inbox_position: 2592000000005 inbox_record { "
                   "snippet_message { " +
                       message + " } } sending_messages: true",
                   "messages " + message}));
  EXPECT_EQ(engine_.Metrics(),
            (Metrics{{"client_send_message",
                      {{"thread_id", "tttAA000001"}, {"annotation_id", ""}}}}));

  // One that the inbox does not have stays out of it.
  Send("thread_id: 'tttAA000002' files { thumbnail { } } files { }");
  const Payload written = engine_.Written();
  EXPECT_FALSE(written.threads(0).has_inbox_position());
  // The sending flag alone is marked: without an inbox position the inbox record is not reported.
  EXPECT_EQ(written.threads(0).dirty_size(), 1);
  // A thumbnail is shown inline when its file is the only one, and here there are two.
  EXPECT_FALSE(written.messages(0).files(0).has_display_inline());
}

TEST_F(MessagesTest, ADocumentCountsItsComments) {
  Store<Thread>({"id: 'tttAA000001' document_id: 'dddAB000001'"});
  Store<Document>({"id: 'dddAB000001'"});
  const std::string comment =
      " type: MESSAGE thread_id: 'tttAA000001' "
      "author_id: 'uuuAE000001' created_usec: ";
  const std::string last =
      " annotation { id: 'a' is_last_for_annotation: true "
      "creator_user_id: 'uuuAE000001' }";
  const std::string root = " root_id: 'tttAA000001'";
  const auto document = [](int count) {
    return "documents id: 'dddAB000001' sequence: 1 dirty: 16 "
           "annotation_metadatas { metadatas { annotation_id: 'a' "
           "message_count: " +
           std::to_string(count) + " } }";
  };
  // The document has no entry for 'a' yet, so one is added with a count of 1. The second comment
  // finds 1 in the index and sets 1 + 1 = 2.
  Send("thread_id: 'tttAA000001'", "a");
  Texts written = Written();
  written.erase(written.begin());  // the thread
  EXPECT_EQ(written, (Texts{"messages id: 'temp:D' dirty: 1" + comment +
                                "2592000000005" + last + root,
                            document(1)}));

  // One second later, which makes 2592001000005 of the new time. Both ids read 'temp:D' in the
  // expected text, so the time tells the two comments apart.
  clock_.Advance(1);
  Send("thread_id: 'tttAA000001'", "a");
  written = Written();
  written.erase(written.begin());
  // The new comment takes over the annotation of the last one, creator included, and the older one
  // loses its flag. Mark 22 on the older one stands for that change.
  EXPECT_EQ(written,
            (Texts{"messages id: 'temp:D' dirty: 1" + comment +
                       "2592001000005" + last + root,
                   "messages id: 'temp:D' dirty: 1 dirty: 22" + comment +
                       "2592000000005 annotation { id: 'a' "
                       "is_last_for_annotation: false "
                       "creator_user_id: 'uuuAE000001' }" +
                       root,
                   document(2)}));
  // Of its comments a thread lists the last one only.
  EXPECT_EQ(engine_.Ids("Message/tttAA000001").size(), 1u);
  // The annotation's index keeps both. New comments are counted by it, so it must not shrink to
  // the last one as the thread's list does.
  EXPECT_EQ(engine_.Ids("Message/annotation/a").size(), 2u);

  // None that answers a feedback sticker.
  Call(&Handlers::SendMessage,
       "message { thread_id: 'tttAA000001' } annotation_id: 'b' "
       "is_feedback_sticker_response: true");
  // Still 1, although the response is the last comment of 'b' and would be listed without the
  // sticker flag.
  EXPECT_EQ(engine_.Ids("Message/tttAA000001").size(), 1u);
  EXPECT_EQ(engine_.Ids("Message/annotation/b").size(), 1u);
}

TEST_F(MessagesTest, TheCommentsThatAChangedOneLeavesBehind) {
  // The handler commits the change and then reads the annotation's index. Deleting 3 leaves {1,
  // 2}, and 2 becomes the last with the annotation of 3. Deleting 1 leaves {2, 3}, and 3 is marked
  // again. An edited message is still listed, so of {1, 2, 3} the handler takes the one at 3 - 2 =
  // 1, which is 2, even when 2 itself was edited.
  const struct {
    bool deleted;
    const char* id;
    // Of the comment that is written beside it.
    const char* neighbour_id;
    const char* annotation;
    int count;
  } cases[] = {
      // The one before takes over all that the last one had.
      {true, "mmmAD000003", "mmmAD000002",
       "id: 'a' is_last_for_annotation: true creator_user_id: 'uuuAE000003'",
       2},
      {true, "mmmAD000001", "mmmAD000003",
       "id: 'a' is_last_for_annotation: true creator_user_id: 'uuuAE000003'",
       2},
      {false, "mmmAD000003", "mmmAD000002",
       "id: 'a' is_last_for_annotation: false", 3},
      {false, "mmmAD000002", "mmmAD000002",
       "id: 'a' is_last_for_annotation: false", 3},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.deleted ? "delete " : "edit ") + c.id);
    // Stored anew for each case, so that none starts from what the one before changed.
    Store<Thread>({"id: 'tttAA000001' document_id: 'dddAB000001'"});
    // The stored 9 fits none of the expected counts: the new count must come from the index. The
    // entry of 'b' stands first and has to stay as it is.
    Store<Document>(
        {"id: 'dddAB000001' annotation_metadatas { "
         "metadatas { annotation_id: 'b' message_count: 7 } "
         "metadatas { annotation_id: 'a' message_count: 9 } }"});
    const std::string comment =
        " thread_id: 'tttAA000001' annotation { id: 'a'";
    Store<Message>({"id: 'mmmAD000001' created_usec: 1" + comment + " }",
                    "id: 'mmmAD000002' created_usec: 2" + comment + " }",
                    "id: 'mmmAD000003' created_usec: 3" + comment +
                        " is_last_for_annotation: true "
                        "creator_user_id: 'uuuAE000003' }"});
    EXPECT_TRUE(c.deleted ? Delete(c.id) : Update(c.id, "new"));
    EXPECT_EQ(engine_.Read<Message>(c.id)->dirty(0), c.deleted ? 3 : 48);
    const auto neighbour = engine_.Read<Message>(c.neighbour_id);
    // The last mark, not the first: in the final case the neighbour is the edited message itself
    // and has 48 before 22.
    EXPECT_EQ(*neighbour->dirty().rbegin(), 22);
    // Serialized, a flag set to false differs from one that is not set, so this also tells whether
    // the neighbour was touched.
    EXPECT_EQ(neighbour->annotation().SerializeAsString(),
              Record<Message::Annotation>(c.annotation).SerializeAsString());
    const auto document = engine_.Read<Document>("dddAB000001");
    EXPECT_EQ(document->annotation_metadatas().metadatas(0).message_count(), 7);
    EXPECT_EQ(document->annotation_metadatas().metadatas(1).message_count(),
              c.count);
  }
  // The last one to go leaves the count as it is.
  for (const char* id : {"mmmAD000003", "mmmAD000002", "mmmAD000001"}) {
    // The count goes from 3 to 2 to 1. After the third deletion the index is empty, and the
    // handler returns before it reaches the document.
    EXPECT_TRUE(Delete(id));
  }
  EXPECT_EQ(engine_.Read<Document>("dddAB000001")
                ->annotation_metadatas()
                .metadatas(1)
                .message_count(),
            1);
}

TEST_F(MessagesTest, AChangeThatNeedsWhatIsNotStoredFailsAfterwards) {
  Store<Message>({"id: 'mmmAD000001' thread_id: 'tttAA000001'",
                  "id: 'mmmAD000002' annotation { id: 'mmmAD000009' }"});
  // The thread is read after the edit is committed, so the call fails and the new text stays. The
  // deletion below does the same when the message it replied to is missing.
  EXPECT_FALSE(Update("mmmAD000001", "new"));
  EXPECT_EQ(engine_.Read<Message>("mmmAD000001")->text(), "new");
  EXPECT_FALSE(Delete("mmmAD000002"));
  EXPECT_TRUE(engine_.Read<Message>("mmmAD000002")->deleted());

  // Without an annotation nothing else changes.
  Store<Thread>({"id: 'tttAA000001'"});
  EXPECT_TRUE(Update("mmmAD000001", "newer"));
  // The second edit adds no second mark 48, and the empty `mentions` come from the request.
  EXPECT_EQ(Written(), Texts{"messages id: 'mmmAD000001' sequence: 1 dirty: 48 "
                             "thread_id: 'tttAA000001' text: 'newer' "
                             "mentions { }"});
}

TEST_F(MessagesTest, AnEditedMessageMentionsOnlyWhomItNamesNow) {
  Store<Thread>({"id: 'tttAA000001'"});
  Store<Message>(
      {"id: 'mmmAD000001' thread_id: 'tttAA000001' "
       "mentions { user_ids: 'uuuAE000002' }"});
  Call(&Handlers::UpdateMessage,
       "message_id: 'mmmAD000001' "
       "message { mentions { user_ids: 'uuuAE000003' } }");
  // Merging instead of replacing would keep 'uuuAE000002' in front of the new id.
  EXPECT_EQ(engine_.Written().messages(0).mentions().ShortDebugString(),
            "user_ids: \"uuuAE000003\"");
}

TEST_F(MessagesTest, AMessageKnowsThatItHasReplies) {
  Store<Thread>({"id: 'tttAA000001'"});
  Store<Message>({"id: 'mmmAD000001' thread_id: 'tttAA000001'"});
  const std::string first = Send("thread_id: 'tttAA000001'", "mmmAD000001");
  const std::string replied =
      "messages id: 'mmmAD000001' sequence: 1 thread_id: 'tttAA000001'";
  // The message has no `dirty` mark: the flag is stored here, but not reported to the server.
  EXPECT_EQ(Written().back(), replied + " has_replies: true");
  // A reply has neither a creator nor a last flag in its annotation, unlike a comment on a
  // document.
  EXPECT_EQ(engine_.Written().messages(0).annotation().ShortDebugString(),
            "id: \"mmmAD000001\"");
  EXPECT_EQ(DirtyIds(), (Texts{first, "tttAA000001"}));
  EXPECT_EQ(engine_.Ids("Message/tttAA000001"), Texts{"mmmAD000001"});

  const std::string second = Send("thread_id: 'tttAA000001'", "mmmAD000001");
  // The second reply finds the first in the index and leaves the message it answers alone, so one
  // message is written.
  EXPECT_EQ(engine_.Written().messages_size(), 1);
  EXPECT_TRUE(Delete(first));
  // One reply is left in the index, which keeps the flag. When the second goes too, the field is
  // cleared and not set to false, so the record reads as it did before any reply.
  EXPECT_TRUE(engine_.Read<Message>("mmmAD000001")->has_replies());
  EXPECT_TRUE(Delete(second));
  EXPECT_EQ(Written().back(), replied);
}

// The editor may know a thread or a message by its temporary id for longer than
// we do.
TEST_F(MessagesTest, WhatIsNewNamesThePresentIds) {
  const std::string thread_id = ID::NewTempId(proto::id::THREAD);
  Store<Thread>(
      {"id: '" + thread_id + "' document_id: 'dddAB000001' dirty: 1"});
  Store<Document>({"id: 'dddAB000001'"});
  const std::string message = "thread_id: '" + thread_id + "'";
  const std::string message_id = Send(message);
  Send(message, message_id);
  std::map<std::string, std::string> ids = Save();
  // The same temporary ids as before, which the server has replaced by now.
  Send(message, message_id);
  const Payload written = engine_.Written();
  const Message& reply = written.messages(0);
  EXPECT_EQ(reply.thread_id(), ids[thread_id]);
  EXPECT_EQ(reply.root_id(), ids[thread_id]);
  EXPECT_EQ(reply.annotation().id(), ids[message_id]);
  const auto& counts = written.documents(0).annotation_metadatas();
  // The entry was made under the temporary id. It is found by its present id and renamed;
  // otherwise a second entry with a count of 1 would stand beside it.
  EXPECT_EQ(counts.ShortDebugString(), "metadatas { annotation_id: \"" +
                                           ids[message_id] +
                                           "\" message_count: 2 }");
  EXPECT_TRUE(engine_.Read<Message>(ids[message_id])->has_replies());

  // `ToggleMessageLike` finds the message by its old id. The other two read it with `false` as
  // second argument and do not.
  EXPECT_TRUE(Like(message_id));
  EXPECT_FALSE(Update(message_id, "new"));
  EXPECT_FALSE(Delete(message_id));
}

TEST_F(MessagesTest, RefusesWhatIsNoMessage) {
  Store<Thread>({"id: 'tttAA000001'"});
  EXPECT_FALSE(engine_.Call(&Handlers::SendMessage, SendMessage_Request()));
  // In turn an empty id, an unknown one, that of a stored thread, and that of a message that is
  // not stored.
  for (const char* id : {"", "x", "tttAA000001", "mmmAD000001"}) {
    EXPECT_FALSE(Update(id, "new")) << id;
    EXPECT_FALSE(Delete(id)) << id;
    EXPECT_FALSE(Like(id)) << id;
  }
  EXPECT_EQ(DirtyIds(), Texts{});
  EXPECT_EQ(engine_.Metrics(), Metrics{});

  // A thread that the server has not sent yet gets its message all the same.
  Send("thread_id: 'tttAA000002'");
  // The message alone, as there is no thread record to update.
  EXPECT_EQ(Written().size(), 1u);
}

TEST_F(MessagesTest, ALikeIsTurnedOver) {
  Store<Message>(
      {"id: 'mmmAD000001' thread_id: 'tttAA000001' author_id: 'uuuAE000002' "
       "type: EDIT_DOCUMENT like_bundle { likes { user_id: 'uuuAE000002' } }"});
  const std::string user = "user_id: 'uuuAE000001' updated_usec: 5";
  const std::string thumb =
      "likes { liked: true " + user + " emoji_name: 'thumbsup' }";
  // Each step goes on from the likes the last one left. The first adds a like whose unset `liked`
  // counts as true. The second names no emoji, which reads as 'thumbsup', so it finds that like,
  // turns it to false and clears the name. The third still finds it, by the same default.
  const struct {
    std::optional<bool> liked;
    const char* emoji;
    std::string likes;
    bool counts;
  } steps[] = {
      {{}, nullptr, "likes { " + user + " emoji_name: 'thumbsup' }", true},
      {{}, nullptr, "likes { liked: false " + user + " }", false},
      {true, "thumbsup", thumb, true},
      // A new one is added whatever the request says.
      {false, "heart", thumb + " likes { " + user + " emoji_name: 'heart' }",
       true},
      {false, "thumbsup",
       "likes { liked: false " + user + " emoji_name: 'thumbsup' } likes { " +
           user + " emoji_name: 'heart' }",
       false}};
  const Metrics counted = {{"client_like_message",
                            {{"thread_id", "tttAA000001"},
                             {"message_id", "mmmAD000001"},
                             {"author_id", "uuuAE000002"},
                             {"message_type", "edit_document"}}}};
  for (const auto& step : steps) {
    SCOPED_TRACE(step.likes);
    ToggleMessageLike_Request request;
    request.set_message_id("mmmAD000001");
    // Left unset when the step has no value, since the handler turns a like over only if
    // `has_liked()` is false.
    if (step.liked) request.set_liked(*step.liked);
    if (step.emoji) request.set_emoji_name(step.emoji);
    EXPECT_TRUE(engine_.Call(&Handlers::ToggleMessageLike, request));
    EXPECT_EQ(Written(),
              Texts{"messages id: 'mmmAD000001' sequence: 1 dirty: 21 "
                    "type: EDIT_DOCUMENT thread_id: 'tttAA000001' "
                    "author_id: 'uuuAE000002' "
                    "like_bundle { likes { user_id: 'uuuAE000002' } " +
                    step.likes + " }"});
    // Counted when the like ends up as liked, even if it was so before; taking one back is not.
    EXPECT_EQ(engine_.Metrics(), step.counts ? counted : Metrics{});
  }
}

TEST_F(MessagesTest, OnlySomeTypesCanBeLiked) {
  const auto liked_types = [this] {
    std::set<int> types;
    for (int type = 0; type <= MessageEnum::Type_MAX; ++type) {
      if (!MessageEnum::Type_IsValid(type)) continue;
      // Replaces the record, so each type starts without likes.
      Store<Message>({"id: 'mmmAD000001' type: " + std::to_string(type)});
      if (Like("mmmAD000001")) types.insert(type);
    }
    return types;
  };
  EXPECT_EQ(liked_types(), (std::set<int>{0, 3}));
  // The handler reads the rollout state at each call, so the flag works at once. It adds six types
  // to the two that can be liked without it.
  engine_.database->preferences()->SetRolloutFlag(
      "allow_likes_for_new_message_types");
  EXPECT_EQ(liked_types(), (std::set<int>{0, 1, 2, 3, 4, 14, 22, 29}));
}

TEST_F(MessagesTest, NoLikeIsLostToAnother) {
  Store<Message>({"id: 'mmmAD000001'"});
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([this, i] {
      for (int j = 0; j < 100; ++j) {
        // Request, response and changes belong to one call each, so that the threads share nothing
        // here but the handlers and the database.
        ToggleMessageLike_Request request;
        ToggleMessageLike_Response response;
        Changes changes(Changes::EDITOR);
        request.set_message_id("mmmAD000001");
        // The names run from 0 to 100 * 7 + 99 = 799 without a repeat; a repeated one would turn a
        // like over instead of adding one.
        request.set_emoji_name(std::to_string(100 * i + j));
        EXPECT_TRUE(engine_.application->handlers()->ToggleMessageLike(
            request, &response, &changes));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Each call reads the whole message and writes it back. If two overlapped, one like would be
  // overwritten and fewer than 800 would remain.
  EXPECT_EQ(engine_.Read<Message>("mmmAD000001")->like_bundle().likes_size(),
            800);
}

}  // namespace
}  // namespace syncer
