// Threads, their messages and their members.

#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/id.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/known_type.h"
#include "syncer/core/types/predicates.h"

namespace syncer::types {
namespace {

using proto::threads::ThreadEnum;

// The signed-in user's membership, or an empty one.
syncer::ThreadMember ReadMember(const syncer::Thread& thread,
                                const Storage& storage) {
  // A thread without a member id costs no read. The empty member is still passed on to the unread
  // test, which then has only the thread to go by.
  syncer::ThreadMember member;
  if (!thread.member_id().empty()) {
    storage.ReadWritten(thread.member_id(), &member);
  }
  return member;
}

// The lists of unread threads depend on the thread and on the signed-in user's
// membership: whichever is written brings them up to date.
void UpdateUnreadIndexes(leveldb::WriteBatch* batch,
                         const syncer::Thread& thread, bool unread, bool remove,
                         Changes* changes) {
  // Removal wins over everything else, and a hidden thread is not listed however unread it is.
  const bool listed =
      !remove && unread && !LocalIndexes::IsThreadHidden(thread);
  // The flag that the index takes says whether to remove the entry, so the condition is inverted.
  // Writing or removing on every call lets a thread leave the list as soon as it is read.
  Index::WriteInt64(batch, changes, "Thread/unread", thread.id(),
                    thread.inbox_position(), !listed, /*descending=*/true);
  Index::WriteInt64(batch, changes, "Thread/messages/unread", thread.id(),
                    thread.inbox_position(),
                    !(listed && IsChat(thread.thread_class())),
                    /*descending=*/true);
}

// The count is compared before and after, so the change is reported only when the number differs.
// Going from 3 unread chats to 2 sets the flag; another message in a chat that was unread already
// leaves 3 at 3 and doesn't. The changes must not be null here.
void UpdateUnreadChats(const syncer::Thread& thread,
                       const syncer::ThreadMember& member,
                       LocalIndexes* local_indexes, Changes* changes) {
  const size_t count = local_indexes->NumUnreadChats();
  local_indexes->UpdateUnreadChats(thread, member);
  if (local_indexes->NumUnreadChats() != count) {
    changes->set_unread_count_changed();
  }
}

class Thread : public KnownType<syncer::Thread, proto::id::THREAD> {
 public:
  // Each list gets either a write or a removal on every call, so the caller needn't know what the
  // thread was like before. The conditions are worked out first and then combined list by list.
  void UpdateIndexes(leveldb::WriteBatch* batch, Storage* storage,
                     const std::string& user_id, const AnyRecord& record,
                     bool remove, Changes* changes) const override {
    const syncer::Thread& thread = Cast(record);
    const bool live = !thread.deleted();
    const bool shown = !LocalIndexes::IsThreadHidden(thread);
    const bool chat = IsChat(thread.thread_class());
    const bool channel = thread.is_chat_channel();
    const bool document = thread.thread_class() == ThreadEnum::DOCUMENT;
    const bool draft =
        live && document && thread.template_mode() == proto::threads::DRAFT;
    // Whoever unpublished the template counts as its owner, before the one who created the draft.
    // If A created it and B unpublished it, the draft is B's own and is shared as far as A is
    // concerned. The value means something only together with the draft flag.
    const bool own_draft =
        user_id == (thread.has_template_unpublisher_id()
                        ? thread.template_unpublisher_id()
                        : thread.draft_template_creator_id());
    const int64_t position = thread.inbox_position();

    // The removal of the thread overrides each condition, so the calls below state only when a
    // living thread belongs in a list.
    const auto list = [&](const std::string& name, int64_t sort_key,
                          bool listed) {
      Index::WriteInt64(batch, changes, name, thread.id(), sort_key,
                        remove || !listed, /*descending=*/true);
    };
    const auto list_by_affinity = [&](const std::string& name, bool listed) {
      Index::WriteDouble(batch, changes, name, thread.id(), thread.affinity(),
                         remove || !listed);
    };

    // The removal is tested first, which saves reading the membership of a thread that is going
    // away.
    const bool unread = !remove && LocalIndexes::IsThreadUnread(
                                       thread, ReadMember(thread, *storage));
    // This must stay before the second write to Thread/messages/unread below. A batch is applied
    // in order, so the later write to the same entry holds. A chat that counts as unread by its
    // membership but has an unread count of 0 thus ends up in Thread/unread and not in
    // Thread/messages/unread.
    UpdateUnreadIndexes(batch, thread, unread, remove, changes);
    list("Thread/all", position, shown);
    list("Thread/teams/all", position, shown && thread.teams_visible());
    list("Thread/starred", position, shown && thread.starred());
    list("Thread/private", position, shown && thread.personal());
    // Unlike the lists above, this one is sorted by the time of creation, so new messages don't
    // move a document in it.
    list("Thread/created", thread.created_usec(),
         shown && document && thread.author_id() == user_id);
    list("Thread/channel/all", position, shown && channel);
    list("Thread/messages/all", position, shown && chat);
    // The thread's own count has the last word on this list.
    list("Thread/messages/unread", position,
         shown && chat && thread.unread_count() != 0);
    // Here the class of the thread decides, while Thread/channel/all goes by the is_chat_channel
    // flag. The two are separate fields, so don't replace one by the other.
    list("Thread/chat/all", position,
         shown && (chat || thread.thread_class() == ThreadEnum::CHANNEL));
    // The affinity lists ask only whether the thread is live, not whether it is shown, so a hidden
    // channel keeps its place in them.
    list_by_affinity("Thread/channel/affinity", live && channel);
    list("Thread/shared", thread.member_added_usec(), thread.shared_with_me());
    // A draft that was never marked as a template has no such time and is sorted by its creation
    // instead.
    list("Thread/templates/created",
         thread.has_template_marked_usec() ? thread.template_marked_usec()
                                           : thread.created_usec(),
         draft && own_draft);
    // A draft is in this list or in the one above, never in both, because they test own_draft in
    // opposite ways. A guest's thread is kept out of this one only.
    list("Thread/templates/shared", thread.member_added_usec(),
         draft && !own_draft && !thread.is_guest());

    for (const auto& workgroup : thread.workgroup_entities()) {
      if (!workgroup.self_is_member() && !workgroup.allows_guests()) continue;
      // Being a member of the workgroup is enough to get past the test above, but not to list a
      // guest's thread. With self_is_member true, allows_guests false and is_guest true, the loop
      // goes on and the entry is removed.
      const bool listed =
          live && (!thread.is_guest() || workgroup.allows_guests());
      // A thread may have no inbox position of its own. It is then sorted by the position that it
      // has for workgroups, instead of by the default of an unset field.
      list("Thread/workgroup/" + workgroup.workgroup_id(),
           thread.has_inbox_position() ? position
                                       : thread.workgroup_inbox_position(),
           listed);
      list_by_affinity("Thread/channel/workgroup/" + workgroup.workgroup_id(),
                       listed && channel);
    }
  }

  // Names the lists in which the thread may have to be shown afresh. It only fills the changes and
  // writes nothing to the index, and since it has neither the storage nor the user's id, it can't
  // repeat all the tests of UpdateIndexes.
  void AddIndexChanges(const AnyRecord& record,
                       Changes* changes) const override {
    const syncer::Thread& thread = Cast(record);
    const bool chat = IsChat(thread.thread_class());
    const bool channel = thread.thread_class() == ThreadEnum::CHANNEL;
    const bool unread = thread.unread_count() > 0;
    // Whose draft it is can't be told here, so a draft names both lists of templates although
    // UpdateIndexes puts it in one at most.
    const bool draft = thread.template_mode() == proto::threads::DRAFT;

    const auto changed = [&](const std::string& name, bool listed) {
      if (listed) changes->AddIndexId(name, thread.id(), /*in_place=*/true);
    };
    changed("Thread/all", true);
    changed("Thread/unread", unread);
    changed("Thread/private", thread.personal());
    changed("Thread/channel/all", thread.is_chat_channel());
    changed("Thread/messages/all", chat);
    changed("Thread/messages/unread", chat && unread);
    changed("Thread/channel/affinity", channel);
    changed("Thread/shared", thread.shared_with_me());
    changed("Thread/teams/all", thread.teams_visible());
    changed("Thread/chat/all", chat || channel);
    changed("Thread/templates/shared", draft);
    changed("Thread/templates/created", draft);
    for (const auto& workgroup : thread.workgroup_entities()) {
      const bool member = workgroup.self_is_member();
      changed("Thread/workgroup/" + workgroup.workgroup_id(), member);
      changed("Thread/channel/workgroup/" + workgroup.workgroup_id(),
              member && thread.is_chat_channel());
    }
  }

  void ReplaceId(leveldb::WriteBatch* batch, Storage* storage,
                 const std::string& old_id, const std::string& new_id,
                 Changes* changes) const override {
    // These are the families whose list names contain the thread's id, or the id of an object in a
    // folder. A new list that is named by a thread has to be added here, or its entries stay under
    // the old id.
    Index(storage->db())
        .ReplaceId(batch, old_id, new_id,
                   {"Message", "Message/top-level", "Message/reference",
                    "Message/reply-chain", "ThreadMember",
                    "InvitedThreadMember", "FolderObject/object"},
                   changes);
    // Dirty records still carry the old id in their own fields. The same thread can stand in any
    // of the three fields, depending on the type of the record.
    storage->ReplaceIdInDirtyObjects(
        batch, old_id, new_id,
        {proto::id::MESSAGE, proto::id::DOCUMENT, proto::id::THREAD_MEMBER,
         proto::id::INVITED_THREAD_MEMBER, proto::id::FOLDER_OBJECT},
        {"thread_id", "root_id", "object_id"});
  }

  // The membership is read again because the unread state needs both records and only the thread
  // is passed in. ThreadMember does the reverse when a membership arrives.
  void AddToLocalIndexes(const AnyRecord& record, Storage* storage,
                         LocalIndexes* local_indexes,
                         Changes* changes) const override {
    const syncer::Thread& thread = Cast(record);
    local_indexes->autocomplete()->AddThread(thread);
    UpdateUnreadChats(thread, ReadMember(thread, *storage), local_indexes,
                      changes);
  }

  void InitializeLocalIndexes(Storage* storage, LocalIndexes* local_indexes,
                              const Payload& payload) const override {
    // Members are not among the records loaded at start-up. They matter only
    // where a chat seems unread without them.
    const syncer::ThreadMember nobody;
    for (const auto& thread : payload.threads()) {
      // The cheap tests come first and the read last. Of 2000 threads with 300 chats, 5 of which
      // seem unread, just those 5 are read. A membership that can't be found is replaced by the
      // empty one.
      const auto member =
          thread.has_member_id() && IsChat(thread.thread_class()) &&
                  LocalIndexes::IsThreadUnread(thread, nobody)
              ? storage->Read<syncer::ThreadMember>(thread.member_id())
              : std::nullopt;
      // The local indexes are called directly, since the helper above reports to the changes and
      // there are none at start-up.
      local_indexes->UpdateUnreadChats(thread, member.value_or(nobody));
    }
  }
};

class ThreadMember
    : public KnownType<syncer::ThreadMember, proto::id::THREAD_MEMBER> {
 public:
  void UpdateIndexes(leveldb::WriteBatch* batch, Storage* storage,
                     const std::string& user_id, const AnyRecord& record,
                     bool remove, Changes* changes) const override {
    const syncer::ThreadMember& member = Cast(record);
    syncer::Thread thread;
    // Other people's memberships don't affect what is unread for this user. If the thread isn't
    // stored yet, the unread lists are left alone, and they are written when the thread itself
    // arrives.
    if (member.user_id() == user_id &&
        storage->ReadWritten(member.thread_id(), &thread)) {
      // The removal is passed on, so losing the membership also takes the thread off the unread
      // lists.
      UpdateUnreadIndexes(batch, thread,
                          LocalIndexes::IsThreadUnread(thread, member), remove,
                          changes);
    }
    // The list of the thread's members is written by the base class from Entries. This stands
    // outside the condition because it concerns the memberships of everyone, not just the user's
    // own.
    KnownType::UpdateIndexes(batch, storage, user_id, record, remove, changes);
  }

  void AddToLocalIndexes(const AnyRecord& record, Storage* storage,
                         LocalIndexes* local_indexes,
                         Changes* changes) const override {
    const syncer::ThreadMember& member = Cast(record);
    syncer::Thread thread;
    // This method is given no user id, so the signed-in user is taken from the local indexes.
    if (member.user_id() == local_indexes->user_id() &&
        storage->ReadWritten(member.thread_id(), &thread)) {
      UpdateUnreadChats(thread, member, local_indexes, changes);
    }
  }

 protected:
  std::vector<IndexEntry> Entries(
      const syncer::ThreadMember& member) const override {
    return {{"ThreadMember/" + member.thread_id(), member.id(),
             IsActive(member) && !member.disabled()}};
  }
};

class InvitedThreadMember : public KnownType<syncer::InvitedThreadMember,
                                             proto::id::INVITED_THREAD_MEMBER> {
 protected:
  std::vector<IndexEntry> Entries(
      const syncer::InvitedThreadMember& member) const override {
    return {{"InvitedThreadMember/" + member.thread_id(), member.id(),
             IsActive(member)}};
  }
};

// A message may belong to an annotation of the document, or reply to another
// message: then that one's id stands in the annotation.
class Message : public KnownType<syncer::Message, proto::id::MESSAGE> {
 public:
  // A message can be in several lists at once. Those that hold for any type of message come first,
  // then those for ordinary messages alone, with an early return between them.
  void UpdateIndexes(leveldb::WriteBatch* batch, Storage* storage,
                     const std::string&, const AnyRecord& record, bool remove,
                     Changes* changes) const override {
    const syncer::Message& message = Cast(record);
    const syncer::Message::Annotation& annotation = message.annotation();
    const std::string& thread_id = message.thread_id();
    const bool reply = IsReply(message);
    const bool gone = remove || message.deleted();

    // The time of creation is the sort key and the oldest message comes first. A deleted message
    // leaves each list written through this helper, whatever its condition says.
    const auto list = [&](const std::string& name, bool listed) {
      WriteEntry(
          batch, *storage, changes, name, message.id(),
          EncodeOrderedInt64(message.created_usec(), /*descending=*/false),
          gone || !listed);
    };
    // The thread's main list shows an annotation once, through its last message. With three
    // comments on one paragraph, the first two have is_last_for_annotation unset and are removed,
    // and the third is listed. Replies and sticker responses are left out even when they are the
    // last.
    list("Message/" + thread_id,
         !message.has_annotation() ||
             (!reply && !annotation.is_feedback_sticker_response() &&
              annotation.is_last_for_annotation()));
    list("Message/reference/" + thread_id, message.has_references());
    // All messages of an annotation are listed here, not just the last. For a reply the id is that
    // of the message replied to, so this is also the list of a message's replies, and ReplaceId
    // relies on it.
    if (message.has_annotation()) {
      list("Message/annotation/" + annotation.id(), true);
    }
    // Messages of other types are in neither the reply chain nor the top-level list.
    if (message.type() != proto::threads::MessageEnum::MESSAGE) return;

    // The entry is for the message that was replied to, but the last reply writes it, because it
    // supplies the sort key. The annotation's id goes through PresentId so that the entry names
    // the message as it is known now.
    if (IsLastReply(message)) {
      WriteChainEntry(batch, *storage, message,
                      storage->PresentId(annotation.id()), gone, changes);
    }
    // The entry stands under the number of the last reply, so nothing is
    // deleted here. It must not be: this also runs when a message is merely
    // overwritten. But the editor reads the list again.
    if (!reply && message.has_replies() && gone) {
      // The key is made from this message's own sequence. If it was sent as 10 and its last reply
      // as 25, the entry stands under 25 and a removal under 10 doesn't touch it.
      WriteChainEntry(batch, *storage, message, message.id(), gone, changes);
    }
    if (!message.has_annotation()) {
      list("Message/top-level/" + thread_id, true);
    }
  }

  // Mirrors UpdateIndexes for a message whose content changed but whose place did not. The main
  // list is named even for a message that it doesn't hold, such as an earlier comment of an
  // annotation.
  void AddIndexChanges(const AnyRecord& record,
                       Changes* changes) const override {
    const syncer::Message& message = Cast(record);
    const syncer::Message::Annotation& annotation = message.annotation();
    const auto changed = [&](const std::string& name, const std::string& id) {
      changes->AddIndexId(name, id, /*in_place=*/true);
    };
    changed("Message/" + message.thread_id(), message.id());
    if (message.has_annotation()) {
      changed("Message/annotation/" + annotation.id(), message.id());
      // The chain shows the message replied to, so its id is reported here and not that of the
      // reply.
      if (IsReply(message) && annotation.is_last_for_annotation()) {
        changed("Message/reply-chain/" + message.thread_id(), annotation.id());
      }
    } else if (message.type() == proto::threads::MessageEnum::MESSAGE) {
      changed("Message/top-level/" + message.thread_id(), message.id());
    }
  }

  void ReplaceId(leveldb::WriteBatch* batch, Storage* storage,
                 const std::string& old_id, const std::string& new_id,
                 Changes* changes) const override {
    // Its replies list it under its id.
    std::vector<std::string> reply_ids;
    // The replies are found through the list under the old id. It is read from the database, where
    // the batch has not been applied yet, so it is still in place.
    Index(storage->db()).Read("Message/annotation/" + old_id, &reply_ids);
    for (const std::string& id : reply_ids) {
      const auto reply = storage->Read<syncer::Message>(id, /*follow=*/false);
      // Only the last reply has written a chain entry, so the others have nothing to move. An id
      // in the list whose record can't be read is passed over.
      if (!reply || !IsLastReply(*reply)) continue;
      // The old entry is removed and the new one written with the same reply, hence under the same
      // sequence. The message keeps its place in the chain and changes only its id.
      WriteChainEntry(batch, *storage, *reply, old_id, /*remove=*/true,
                      changes);
      WriteChainEntry(batch, *storage, *reply, new_id, /*remove=*/false,
                      changes);
    }
    // The chain is done, and what remains is the same as for any annotation: the list named by the
    // id and the dirty messages that carry it.
    ReplaceAnnotationId(batch, storage, old_id, new_id, changes);
  }

 private:
  static bool IsReply(const syncer::Message& message) {
    return ID::IsMessageId(message.annotation().id());
  }

  // Both UpdateIndexes and ReplaceId decide by this test who writes the chain entry. If they
  // differed, an entry could be written that is not moved when the id changes.
  static bool IsLastReply(const syncer::Message& message) {
    return message.type() == proto::threads::MessageEnum::MESSAGE &&
           IsReply(message) && message.annotation().is_last_for_annotation();
  }

  // The chain lists the messages that were replied to, in the order of their
  // last replies.
  static void WriteChainEntry(leveldb::WriteBatch* batch,
                              const Storage& storage,
                              const syncer::Message& message,
                              const std::string& replied_id, bool remove,
                              Changes* changes) {
    // The sequence is encoded in descending order, so a message whose last reply was sent as 25
    // comes before one whose last reply was 10.
    WriteEntry(batch, storage, changes,
               "Message/reply-chain/" + message.thread_id(), replied_id,
               EncodeOrderedInt64(message.sent_sequence(), /*descending=*/true),
               remove);
  }
};

}  // namespace

// Serves annotations of a document as well as messages that were replied to, since both stand in
// the same field. It moves the list first and then corrects the dirty messages.
void ReplaceAnnotationId(leveldb::WriteBatch* batch, Storage* storage,
                         const std::string& old_id, const std::string& new_id,
                         Changes* changes) {
  // Of the thousands of paragraphs that one paste brings, mostly none has any.
  const std::string family = "Message/annotation";
  // One look at the common prefix of temporary ids tells whether any message is listed under one.
  // If none is, there is no list to move and the work on the index is saved.
  if (storage->IsAnyListed(proto::id::MESSAGE, family + "/temp:")) {
    Index(storage->db()).ReplaceId(batch, old_id, new_id, {family}, changes);
  } else {
    // Even without entries the list may be in use under its old name, so the new name is reported
    // all the same.
    changes->AddIndexTempId(family + "/" + old_id, family + "/" + new_id);
  }
  for (const std::string& id : storage->DirtyRecordsNaming(old_id)) {
    if (ID::Type(id) != proto::id::MESSAGE) continue;
    auto message = storage->Read<syncer::Message>(id, /*follow=*/false);
    // A record can name the old id in some field other than the annotation, and such a message
    // must stay as it is.
    if (!message || message->annotation().id() != old_id) continue;
    message->mutable_annotation()->set_id(new_id);
    storage->UpdateDirtyObject(id, *message, batch);
  }
}

Types ThreadTypes() {
  return {new Thread, new ThreadMember, new InvitedThreadMember, new Message};
}

}  // namespace syncer::types
