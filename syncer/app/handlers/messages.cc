// Messages: sending, editing, deleting, liking.
//
// A comment on a part of a document, or a reply to a message, names in its
// `annotation` what it belongs to. The last comment of an annotation is marked
// as such, the document counts the comments of each annotation, and a message
// knows that it has replies. All of that is kept right here as messages come
// and go.

#include "syncer/app/handlers/messages.h"

#include <algorithm>
#include <cctype>

#include "handlers.pb.h"
#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"
#include "syncer/core/lists/index.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::threads::MessageEnum;

namespace {

// A new message stands above all others until the server gives it its time.
constexpr int64_t kAheadUsec = int64_t{30} * 24 * 60 * 60 * 1000000;

std::string AnnotationIndex(const std::string& id) {
  return "Message/annotation/" + id;
}

// Sets how many comments the document counts for the message's annotation. One
// that is not counted yet begins with 1 when a comment is added.
void UpdateAnnotationMessageCount(Edit* edit, const Thread& thread,
                                  const Message& message, int count,
                                  int delta) {
  if (!thread.has_document_id()) return;
  Document* document = edit->Read<Document>(thread.document_id());
  if (!document) return;
  const std::string& annotation_id = message.annotation().id();
  auto* counts = document->mutable_annotation_metadatas()->mutable_metadatas();
  const auto known =
      std::find_if(counts->begin(), counts->end(), [&](const auto& entry) {
        return edit->storage()->PresentId(entry.annotation_id()) ==
               annotation_id;
      });
  if (known != counts->end()) {
    known->set_annotation_id(annotation_id);
    known->set_message_count(count + delta);
  } else if (delta == 1) {
    auto* entry = counts->Add();
    entry->set_annotation_id(annotation_id);
    entry->set_message_count(1);
  } else {
    return;
  }
  edit->Changed(document, {Document::kAnnotationMetadatasFieldNumber});
}

// Joins a new message to what it comments on or replies to. Answers how many
// comments or replies there were before it.
int Annotate(Edit* edit, const SendMessage_Request& request,
             const std::string& user_id, Message* message) {
  const std::string annotation_id =
      edit->storage()->PresentId(request.annotation_id());
  const bool is_reply = ID::IsMessageId(annotation_id);
  Message* replied = is_reply ? edit->Read<Message>(annotation_id) : nullptr;

  const std::vector<std::string> ids =
      IndexIds(*edit->storage(), AnnotationIndex(annotation_id));
  Message* last =
      ids.empty() ? nullptr : edit->Read<Message>(ids.back(), false);
  auto* annotation = message->mutable_annotation();
  if (last) {
    *annotation = last->annotation();
    if (!is_reply && last->annotation().is_last_for_annotation()) {
      last->mutable_annotation()->set_is_last_for_annotation(false);
      edit->Changed(last, {Message::kAnnotationFieldNumber});
    }
  } else {
    annotation->set_id(annotation_id);
    if (!is_reply) annotation->set_creator_user_id(user_id);
    if (replied && ids.empty()) {
      replied->set_has_replies(true);  // the server finds out by itself
      edit->Changed(replied);
    }
  }
  if (!is_reply) annotation->set_is_last_for_annotation(true);
  if (request.is_feedback_sticker_response()) {
    annotation->set_is_feedback_sticker_response(true);
  }
  return static_cast<int>(ids.size());
}

// Keeps right what a deleted or edited message belongs to. False when something
// that it needs is not stored or can't be read.
bool UpdateAnnotationAfterMessageChange(Edit* edit, const Message& message,
                                        bool deleted) {
  const std::string& annotation_id = message.annotation().id();
  const std::string index = AnnotationIndex(annotation_id);
  if (ID::IsMessageId(annotation_id)) {
    if (Index(edit->storage()->db()).HasEntries(index)) return edit->Commit();
    Message* replied = edit->Read<Message>(annotation_id);
    if (!replied) return false;
    replied->clear_has_replies();
    edit->Changed(replied);
    return edit->Commit();
  }

  const Thread* thread = edit->Read<Thread>(message.thread_id());
  if (!thread) return false;
  const std::vector<std::string> ids = IndexIds(*edit->storage(), index);
  if (ids.empty()) return edit->Commit();
  const bool is_listed =
      std::find(ids.begin(), ids.end(), message.id()) != ids.end();
  const int count = static_cast<int>(ids.size());
  // The last one, or the one before it while the message itself is listed.
  const int previous = count - (is_listed ? 2 : 1);
  if (previous >= 0) {
    Message* last = edit->Read<Message>(ids[previous]);
    if (!last) return false;
    if (deleted && message.annotation().is_last_for_annotation()) {
      *last->mutable_annotation() = message.annotation();
    }
    last->mutable_annotation()->set_is_last_for_annotation(deleted);
    edit->Changed(last, {Message::kAnnotationFieldNumber});
  }
  UpdateAnnotationMessageCount(edit, *thread, message, count,
                               is_listed == deleted ? -1 : 0);
  return edit->Commit();
}

// Has the thread show a message that the user sends, and all before it as read.
void ShowNewMessage(Edit* edit, const Message& message, Thread* thread) {
  thread->set_sending_messages(true);
  edit->Changed(thread, {Thread::kSendingMessagesFieldNumber});
  auto* inbox_record = thread->mutable_inbox_record();
  *inbox_record->mutable_snippet_message() = message;
  inbox_record->clear_deprecated_read_state();
  inbox_record->clear_read_user_ids();
  inbox_record->clear_read_by_all();
  thread->clear_unread_count();
  if (thread->inbox_position() != 0) {
    thread->set_inbox_position(message.created_usec());
    // The server moves the thread itself; it is told of the inbox record.
    edit->Changed(thread, {Thread::kInboxRecordFieldNumber});
  }
}

bool CanBeLiked(MessageEnum::Type type, bool allow_new_types) {
  switch (type) {
    case MessageEnum::MESSAGE:
    case MessageEnum::EDIT_DOCUMENT:
      return true;
    case MessageEnum::CREATE_DOCUMENT:
    case MessageEnum::RENAME_DOCUMENT:
    case MessageEnum::ADD_PEOPLE:
    case MessageEnum::ADD_FOLDER:
    case MessageEnum::MOVE_THREAD:
    case MessageEnum::CHANGE_LINK_SHARING:
      return allow_new_types;
    default:
      return false;
  }
}

std::string LowerCaseName(MessageEnum::Type type) {
  std::string name = MessageEnum::Type_Name(type);
  std::transform(name.begin(), name.end(), name.begin(),
                 [](unsigned char c) { return std::tolower(c); });
  return name;
}

}  // namespace

int64_t LatestMessageUsec(const Storage& storage,
                          const std::string& thread_id) {
  int64_t usec = 0;
  Index(storage.db())
      .ReadBackwards("Message/" + thread_id, [&](const std::string& id) {
        if (ID::IsTempId(id)) return true;
        const auto message = storage.Read<Message>(id, false);
        if (message) usec = message->created_usec();
        return false;
      });
  return usec;
}

bool Handlers::SendMessage(const SendMessage_Request& request,
                           SendMessage_Response* response, Changes* changes) {
  if (request.message().thread_id().empty()) return false;
  Edit edit(database_->storage(), changes);
  const std::string id = ID::NewTempId(proto::id::MESSAGE);
  Message* message = edit.Create<Message>(id);
  message->MergeFrom(request.message());
  message->set_id(id);
  message->set_type(MessageEnum::MESSAGE);
  message->set_created_usec(timestamp() + kAheadUsec);
  message->set_author_id(user_id_);
  response->set_message_id(id);
  Thread* thread = edit.Read<Thread>(message->thread_id());
  if (thread) message->set_thread_id(thread->id());
  message->set_root_id(message->thread_id());
  if (message->files_size() == 1 && message->files(0).has_thumbnail()) {
    message->mutable_files(0)->set_display_inline(true);
  }

  const bool is_annotation = !request.annotation_id().empty();
  const int count =
      is_annotation ? Annotate(&edit, request, user_id_, message) : 0;
  if (thread) {
    ShowNewMessage(&edit, *message, thread);
    if (is_annotation) {
      UpdateAnnotationMessageCount(&edit, *thread, *message, count, 1);
    }
  }
  if (!is_annotation) {
    const int64_t latest_usec =
        LatestMessageUsec(*database_->storage(), message->thread_id());
    const Lock lock(&presence_mutex_);
    recent_sends_[message->thread_id()] = {latest_usec, timestamp()};
  }
  metrics_->Record("client_send_message",
                   {{"thread_id", message->thread_id()},
                    {"annotation_id", request.annotation_id()}});
  return edit.Commit();
}

bool Handlers::DeleteMessage(const DeleteMessage_Request& request,
                             DeleteMessage_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Message* message = edit.Read<Message>(request.message_id(), false);
  if (!message) return false;
  message->set_deleted(true);
  edit.Changed(message, {Message::kDeletedFieldNumber});
  return edit.Commit() &&
         UpdateAnnotationAfterMessageChange(&edit, *message, true);
}

bool Handlers::UpdateMessage(const UpdateMessage_Request& request,
                             UpdateMessage_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Message* message = edit.Read<Message>(request.message_id(), false);
  if (!message) return false;
  message->set_text(request.message().text());
  *message->mutable_mentions() = request.message().mentions();
  // Both go under this mark: see kUnmarked (answers.cc).
  edit.Changed(message, {Message::kEditMessageBundleFieldNumber});
  return edit.Commit() &&
         UpdateAnnotationAfterMessageChange(&edit, *message, false);
}

bool Handlers::ToggleMessageLike(const ToggleMessageLike_Request& request,
                                 ToggleMessageLike_Response*,
                                 Changes* changes) {
  proto::rollouts::RolloutState rollout_state;
  database_->preferences()->GetRolloutState(&rollout_state);
  Edit edit(database_->storage(), changes);
  Message* message = edit.Read<Message>(request.message_id());
  if (!message ||
      !CanBeLiked(message->type(),
                  rollout_state.allow_likes_for_new_message_types())) {
    return false;
  }
  auto* likes = message->mutable_like_bundle()->mutable_likes();
  const auto known =
      std::find_if(likes->begin(), likes->end(), [&](const auto& like) {
        return like.user_id() == user_id_ &&
               like.emoji_name() == request.emoji_name();
      });
  const bool is_known = known != likes->end();
  auto* like = is_known ? &*known : likes->Add();
  if (is_known) {
    like->set_liked(request.has_liked() ? request.liked() : !like->liked());
    if (request.has_emoji_name()) {
      like->set_emoji_name(request.emoji_name());
    } else {
      like->clear_emoji_name();
    }
  } else {
    like->set_user_id(user_id_);
    like->set_emoji_name(request.emoji_name());
  }
  like->set_updated_usec(timestamp());
  if (like->liked()) {
    metrics_->Record("client_like_message",
                     {{"thread_id", message->thread_id()},
                      {"message_id", request.message_id()},
                      {"author_id", message->author_id()},
                      {"message_type", LowerCaseName(message->type())}});
  }
  edit.Changed(message, {Message::kLikeBundleFieldNumber});
  return edit.Commit();
}

}  // namespace syncer
