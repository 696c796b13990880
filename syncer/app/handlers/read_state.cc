// What the user has read and seen.
//
// A thread's messages are numbered by their sequence. The thread, and the
// user's own member record of it, know up to where the user has read.

#include <algorithm>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/database/database.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/storage/edit.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

namespace {

// A message's `sequence` grows with every change, its `sent_sequence` is that
// of its sending. Either may be the greater: who has read up to that one knows
// the message as it is now.
int64_t EffectiveSequence(const Message& message) {
  return std::max(message.sequence(), message.sent_sequence());
}

int64_t OwnSequence(const Message& message) {
  return message.has_sent_sequence() ? message.sent_sequence()
                                     : message.sequence();
}

// Whether the user may see each message, not only the newest one.
bool MayReadMessages(const Thread& thread) {
  const auto& permits = thread.reachable_permits();
  return thread.member_id().empty() ||
         std::any_of(permits.begin(), permits.end(), [](int permit) {
           return permit == proto::access::ALL ||
                  permit == proto::access::READ_ACTIVITY_LOG;
         });
}

// The newest messages of a thread, and the newest reply of its newest chain of
// replies. False when one of the first can't be read.
bool ReadRecentMessages(Edit* edit, const std::string& thread_id, size_t limit,
                        std::vector<Message*>* messages) {
  const Index index(edit->storage()->db());
  bool complete = true;
  index.ReadBackwards("Message/" + thread_id, [&](const std::string& id) {
    Message* message = edit->Read<Message>(id);
    complete = message != nullptr;
    if (complete) messages->push_back(message);
    return complete && messages->size() < limit;
  });
  if (!complete) return false;

  const std::string replied_id =
      index.First("Message/reply-chain/" + thread_id);
  if (replied_id.empty()) return true;
  const std::string reply_id = index.Last("Message/annotation/" + replied_id);
  if (reply_id.empty()) return true;
  Message* reply = edit->Read<Message>(reply_id);
  if (reply) messages->push_back(reply);
  return true;
}

// The fields by which the server learns how far a thread was read.
// `from_mark_as_unread`, which callers set or clear, goes under the mark of the
// sequence: see kUnmarked (answers.cc).
void ReadUpTo(Edit* edit, Thread* thread, int64_t sequence, int mark) {
  thread->mutable_inbox_record()->clear_deprecated_read_state();
  thread->set_seen_message_sequence(sequence);
  edit->Changed(thread, {Thread::kSeenMessageSequenceFieldNumber,
                         Thread::kUnreadCountFieldNumber, mark});
}

bool ShowsInInbox(const Thread& thread) {
  return thread.has_inbox_position() && !thread.deleted() &&
         !thread.is_guest() &&
         !(thread.has_notification_level() &&
           thread.notification_level() ==
               proto::users::NotificationLevel::HIDDEN) &&
         thread.notification_settings().show_in_inbox();
}

bool HasUnreadSnippet(const Thread& thread) {
  return thread.unread_count() > 0 &&
         thread.inbox_record().has_snippet_message() &&
         thread.inbox_record().snippet_message().sequence() >
             thread.seen_message_sequence();
}

// Calls back with each signal that is stored, and writes all of them.
template <typename Request, typename Callback>
bool EditSignals(Storage* storage, Changes* changes, const Request& request,
                 Callback callback) {
  Edit edit(storage, changes);
  for (const std::string& id : request.signal_ids()) {
    if (Signal* signal = edit.Read<Signal>(id)) callback(&edit, signal);
  }
  return edit.Commit();
}

}  // namespace

bool Handlers::ThreadMarkAsRead(const ThreadMarkAsRead_Request& request,
                                ThreadMarkAsRead_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Thread* thread = edit.Read<Thread>(request.thread_id());
  if (!thread || thread->is_guest()) return false;

  int64_t sequence = request.seen_message_sequence();
  if (sequence == 0 && MayReadMessages(*thread)) {
    std::vector<Message*> messages;
    if (!ReadRecentMessages(&edit, thread->id(), 30, &messages)) return false;
    for (Message* message : messages) {
      sequence = std::max(sequence, EffectiveSequence(*message));
      if (OwnSequence(*message) > thread->seen_message_sequence()) {
        message->set_read_usec(timestamp());
        edit.Changed(message);
      }
    }
  } else if (sequence == 0) {
    sequence = OwnSequence(thread->inbox_record().snippet_message());
  }
  if (sequence > thread->seen_message_sequence()) {
    thread->clear_unread_count();
    thread->clear_from_mark_as_unread();
    ReadUpTo(&edit, thread, sequence, Thread::kInboxRecordFieldNumber);
  }
  return edit.Commit();
}

bool Handlers::ThreadMarkAsUnread(const ThreadMarkAsUnread_Request& request,
                                  ThreadMarkAsUnread_Response*,
                                  Changes* changes) {
  Edit edit(database_->storage(), changes);
  Thread* thread = edit.Read<Thread>(request.thread_id());
  if (!thread || thread->is_guest()) return false;

  const int64_t newest =
      thread->inbox_record().max_inbox_visible_message_sequence();
  const int64_t sequence = newest == INT64_MIN ? newest : newest - 1;
  if (MayReadMessages(*thread)) {
    std::vector<Message*> messages;
    if (!ReadRecentMessages(&edit, thread->id(), 31, &messages)) return false;
    for (Message* message : messages) {
      if (EffectiveSequence(*message) > sequence) {
        message->clear_read_usec();
        edit.Changed(message);
      }
    }
  }
  if (thread->has_member_id()) {
    if (auto* member = edit.Read<ThreadMember>(thread->member_id())) {
      member->set_seen_message_sequence(sequence);
      edit.Changed(member);
    }
  }
  if (sequence <= thread->seen_message_sequence()) {
    thread->set_unread_count(1);
    thread->set_from_mark_as_unread(true);
    ReadUpTo(&edit, thread, sequence, Thread::kInboxRecordFieldNumber);
  }
  return edit.Commit();
}

bool Handlers::MarkAllThreadsRead(const MarkAllThreadsRead_Request& request,
                                  MarkAllThreadsRead_Response*,
                                  Changes* changes) {
  const auto is_meant = [&request](const Thread& thread) {
    return HasUnreadSnippet(thread) &&
           (!request.inbox_only() || ShowsInInbox(thread));
  };
  // The long look at all threads takes no lock, the short one at those does.
  // The edit fails when either can't be read, so it is made before both.
  Edit edit(database_->storage(), changes);
  std::vector<std::string> ids;
  database_->storage()->ReadType(
      proto::id::THREAD,
      [&](const leveldb::Slice& id, const AnyRecord& record) {
        if (is_meant(static_cast<const Thread&>(record))) {
          ids.push_back(id.ToString());
        }
      });
  for (const std::string& id : ids) {
    Thread* thread = edit.Read<Thread>(id);
    if (!thread || !is_meant(*thread)) continue;
    thread->clear_unread_count();
    thread->set_from_mark_all_as_read(true);
    ReadUpTo(&edit, thread, thread->inbox_record().snippet_message().sequence(),
             Thread::kFromMarkAllAsReadFieldNumber);
  }
  metrics_->Record("mark_all_threads_read");
  return edit.Commit();
}

bool Handlers::MarkSignalsAsSeen(const MarkSignalsAsSeen_Request& request,
                                 MarkSignalsAsSeen_Response*,
                                 Changes* changes) {
  return EditSignals(
      database_->storage(), changes, request, [](Edit* edit, Signal* signal) {
        signal->set_unseen_usec(0);
        signal->set_unread_usec(0);
        signal->set_read(true);
        edit->Changed(
            signal, {Signal::kUnseenUsecFieldNumber,
                     Signal::kUnreadUsecFieldNumber, Signal::kReadFieldNumber});
      });
}

bool Handlers::SetSignalsRead(const SetSignalsRead_Request& request,
                              SetSignalsRead_Response*, Changes* changes) {
  return EditSignals(
      database_->storage(), changes, request,
      [&request](Edit* edit, Signal* signal) {
        signal->set_read(request.read());
        signal->set_unread_usec(request.read() ? 0 : timestamp());
        edit->Changed(
            signal, {Signal::kReadFieldNumber, Signal::kUnreadUsecFieldNumber});
      });
}

bool Handlers::MarkAnnotationRead(const MarkAnnotationRead_Request& request,
                                  MarkAnnotationRead_Response*,
                                  Changes* changes) {
  Edit edit(database_->storage(), changes);
  auto* overlay =
      edit.Read<UserDocumentOverlay>(request.user_document_overlay_id(), false);
  if (!overlay) return false;
  const auto& seen = request.seen_annotation();
  auto* annotations = overlay->mutable_seen_annotations();
  const auto known =
      std::find_if(annotations->begin(), annotations->end(),
                   [&seen](const auto& annotation) {
                     return annotation.annotation_id() == seen.annotation_id();
                   });
  if (known != annotations->end()) {
    known->set_user_mark_unread(seen.user_mark_unread());
    known->set_last_seen_message_sequence(seen.last_seen_message_sequence());
  } else {
    *annotations->Add() = seen;
  }
  edit.Changed(overlay, {UserDocumentOverlay::kSeenAnnotationsFieldNumber});
  return edit.Commit();
}

}  // namespace syncer
