/*
 * Keeps in memory the lists and lookups that are computed from signals, threads, contacts and
 * members. Updates change the small sets and maps, and then publish under a name in indexes_,
 * either a finished list or a null that makes the next ReadIndex compute it. What is shared is
 * guarded by mutex_, which a thread must be able to lock again while it holds it, since Read calls
 * ReadIndex and the contact lists call back IsCompanyMember. A published list is never altered,
 * only replaced, so readers can copy it after the lock is released.
 */
#include "syncer/core/lists/local_indexes.h"

#include <algorithm>

#include "syncer.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/changes.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/predicates.h"

namespace syncer {
namespace {

constexpr char kUnreadSignals[] = "Signal/unread";

// What a map holds under a key. False, and the value is left as it was, when
// that is nothing.
bool Find(const std::map<std::string, std::string>& map, const std::string& key,
          std::string* value) {
  const auto entry = map.find(key);
  if (entry == map.end()) return false;
  *value = entry->second;
  return true;
}

}  // namespace

LocalIndexes::LocalIndexes(const std::string& user_id,
                           const proto::rollouts::RolloutState& rollout_state)
    : user_id_(user_id),
      autocomplete_(std::make_unique<Autocomplete>(rollout_state, user_id)),
      contact_lists_([this](const std::string& contact_user_id) {
        // company_id_ is read at each call, not when the function is made. As the function holds
        // `this`, the object has to stay at its address.
        return IsCompanyMember(contact_user_id, company_id_);
      }) {}

// Defined here, where Autocomplete is a complete type, which its unique_ptr needs for deleting it.
LocalIndexes::~LocalIndexes() = default;

bool LocalIndexes::ReadIndex(const std::string& name,
                             std::vector<std::string>* ids) {
  IdList list;
  {
    Lock lock(&mutex_);
    const auto index = indexes_.find(name);
    // A name that was never published is told apart from an empty list: false, and `ids` stays as
    // it was.
    if (index == indexes_.end()) return false;
    // Null stands for a list that is out of date. It is made once, on the first read, however many
    // changes came before, and then kept for the next readers. Only the unread signals and the
    // contact lists are ever published as null, so any other name here is a contact list.
    if (!index->second) {
      index->second =
          name == kUnreadSignals ? SortUnreadSignals() : ListContacts(name);
    }
    list = index->second;
  }
  *ids = *list;
  return true;
}

bool LocalIndexes::Read(
    const std::string& name,
    std::vector<std::pair<std::string, std::string>>* entries) {
  // The unread signals are the one index here that is given with sort values.
  if (name != kUnreadSignals) return false;
  // Held across both steps, so that no signal can leave unread_signals_ between the listing and
  // at(), which would throw.
  Lock lock(&mutex_);
  std::vector<std::string> ids;
  if (!ReadIndex(name, &ids)) return false;
  entries->clear();
  for (const std::string& id : ids) {
    entries->emplace_back(id, EncodeOrderedInt64(unread_signals_.at(id), true));
  }
  return true;
}

void LocalIndexes::SetIndex(const std::string& name, Changes* changes,
                            IdList ids) {
  Lock lock(&mutex_);
  IdList& held = indexes_[name];
  // An equal list is neither stored nor reported. A name that is new or was published as null
  // always counts as changed, even if the list is empty.
  if (held && *held == *ids) return;
  if (changes) changes->MarkIndexChanged(name);
  held = std::move(ids);
}

uint32_t LocalIndexes::SignalsNumUnseen() {
  Lock lock(&mutex_);
  // badge_seen_signal_ids_ must be a subset of unseen_signals_, or the unsigned difference would
  // wrap round. With 5 unseen signals, of which 2 have a seen badge, the result is 3.
  return unseen_signals_.size() - badge_seen_signal_ids_.size();
}

int64_t LocalIndexes::seen_signals_usec() {
  Lock lock(&mutex_);
  return seen_signals_usec_;
}

int64_t LocalIndexes::read_signals_usec() {
  Lock lock(&mutex_);
  return read_signals_usec_;
}

void LocalIndexes::UpdateUnseenSignals(const Payload& payload,
                                       int64_t seen_usec) {
  Lock lock(&mutex_);
  // A time of 0 means that there is no new one, and the held one goes on to apply to the payload
  // below.
  if (seen_usec > 0) {
    seen_signals_usec_ = seen_usec;
    // With a seen time of 100, a signal of 100 goes and one of 101 stays. Its id leaves the badge
    // set in the same step, which keeps that a subset.
    std::erase_if(unseen_signals_, [this](const auto& signal) {
      if (signal.second > seen_signals_usec_) return false;
      badge_seen_signal_ids_.erase(signal.first);
      return true;
    });
  }
  for (const Signal& signal : payload.signals()) {
    if (signal.deleted() || signal.unseen_usec() <= seen_signals_usec_) {
      unseen_signals_.erase(signal.id());
      badge_seen_signal_ids_.erase(signal.id());
      continue;
    }
    unseen_signals_[signal.id()] = signal.unseen_usec();
    // A badge time of 0 means none and must not pass for an early one. With a seen time of 100, a
    // signal with unseen time 120 and badge time 90 is held but not counted.
    if (signal.badge_usec() != 0 && signal.badge_usec() <= seen_signals_usec_) {
      badge_seen_signal_ids_.insert(signal.id());
    }
  }
}

void LocalIndexes::UpdateUnreadSignals(const Payload& payload,
                                       int64_t read_usec) {
  Lock lock(&mutex_);
  read_signals_usec_ = read_usec;
  for (const Signal& signal : payload.signals()) {
    if (!signal.deleted() && signal.unread_usec() > read_usec) {
      unread_signals_.emplace(signal.id(), signal.display_usec());
    }
  }
  // No change set is at hand here, so the list is renewed without being reported.
  PublishUnreadSignals(nullptr);
}

void LocalIndexes::UpdateUnreadSignal(const Signal& signal, int64_t read_usec,
                                      Changes* changes) {
  Lock lock(&mutex_);
  const bool unread = !signal.deleted() && signal.unread_usec() > read_usec;
  // Changed means that the signal came in or went out. For one that is held already, emplace keeps
  // the first display time, so writing it again reports nothing.
  const bool changed =
      unread
          ? unread_signals_.emplace(signal.id(), signal.display_usec()).second
          : unread_signals_.erase(signal.id()) != 0;
  if (changed) PublishUnreadSignals(changes);
}

void LocalIndexes::MarkSignalsRead(int64_t read_usec, Changes* changes) {
  Lock lock(&mutex_);
  read_signals_usec_ = read_usec;
  unread_signals_.clear();
  PublishUnreadSignals(changes);
}

// Puts off the sorting to the next ReadIndex. The caller holds mutex_.
void LocalIndexes::PublishUnreadSignals(Changes* changes) {
  indexes_[kUnreadSignals] = nullptr;
  if (changes) changes->MarkIndexChanged(kUnreadSignals);
}

LocalIndexes::IdList LocalIndexes::SortUnreadSignals() const {
  auto ids = std::make_shared<std::vector<std::string>>();
  for (const auto& [id, usec] : unread_signals_) ids->push_back(id);
  // Latest display time first. Signals of the same time stay in the order in which unread_signals_
  // gives them.
  std::stable_sort(ids->begin(), ids->end(),
                   [this](const std::string& id, const std::string& other) {
                     return unread_signals_.at(id) > unread_signals_.at(other);
                   });
  return ids;
}

bool LocalIndexes::IsThreadUnread(const Thread& thread,
                                  const ThreadMember& member) {
  // Without a sequence number in the inbox record the stored count decides.
  if (!thread.inbox_record().has_max_inbox_visible_message_sequence()) {
    return thread.unread_count() != 0;
  }
  // The further of the two positions counts. With thread 5, member 7 and a last visible message 7,
  // the thread is read; a member without an id stands for none and is passed over.
  int64_t seen = thread.seen_message_sequence();
  if (!member.id().empty()) {
    seen = std::max(seen, member.seen_message_sequence());
  }
  return seen < thread.inbox_record().max_inbox_visible_message_sequence();
}

bool LocalIndexes::IsThreadHidden(const Thread& thread) {
  if (!thread.has_inbox_position() || thread.deleted() || thread.is_guest()) {
    return true;
  }
  return (thread.has_notification_level() &&
          thread.notification_level() ==
              proto::users::NotificationLevel::HIDDEN) ||
         !thread.notification_settings().show_in_inbox();
}

void LocalIndexes::UpdateUnreadChats(const Thread& thread,
                                     const ThreadMember& member) {
  Lock lock(&mutex_);
  // The whole condition is judged anew at each update, so a chat that gets hidden or read leaves
  // the set. As ids are kept rather than a number, repeated updates don't count a chat twice.
  if (IsChat(thread.thread_class()) && IsThreadUnread(thread, member) &&
      !IsThreadHidden(thread)) {
    unread_chat_ids_.insert(thread.id());
  } else {
    unread_chat_ids_.erase(thread.id());
  }
}

size_t LocalIndexes::NumUnreadChats() {
  Lock lock(&mutex_);
  return unread_chat_ids_.size();
}

void LocalIndexes::UpdateContact(const Contact& contact) {
  Lock lock(&mutex_);
  contact_lists_.Update(contact);
}

void LocalIndexes::UpdateContactRecentAndSiteInvite(Changes* changes) {
  Lock lock(&mutex_);
  // Has to come before the publishing, which asks for the flag that this sets.
  contact_lists_.DropOutdated();
  PublishContacts(ContactLists::RECENT, /*anew=*/false, changes);
  PublishContacts(ContactLists::SITE_INVITE, /*anew=*/false, changes);
}

void LocalIndexes::UpdateContactSiteAndSharing(Storage* storage,
                                               Changes* changes) {
  Lock lock(&mutex_);
  const auto user = storage->Read<User>(user_id_);
  // Until the user and the company are known nothing is published, and colleagues_changed_ stays
  // set for a later call.
  if (!user || user->company_data().id().empty()) return;
  const bool anew =
      colleagues_changed_ || company_id_ != user->company_data().id();
  // Set before the lists are built, since building asks IsCompanyMember about this company.
  company_id_ = user->company_data().id();
  colleagues_changed_ = false;
  PublishContacts(ContactLists::SITE, anew, changes);
  PublishContacts(ContactLists::SHARING, anew, changes);
}

void LocalIndexes::PublishContacts(ContactLists::List list, bool anew,
                                   Changes* changes) {
  const std::string name = ContactLists::Name(list);
  // A list is built when its name is first published, so a name in indexes_ is one that
  // TakeChanged can look up. After a rebuild SetIndex compares the ids and reports only a real
  // difference; otherwise the flag decides, and the ids are listed at the next read.
  if (anew || !indexes_.contains(name)) {
    contact_lists_.Build(list);
    SetIndex(name, changes, ListContacts(name));
  } else if (contact_lists_.TakeChanged(list)) {
    indexes_[name] = nullptr;
    if (changes) changes->MarkIndexChanged(name);
  }
}

LocalIndexes::IdList LocalIndexes::ListContacts(const std::string& name) const {
  return std::make_shared<std::vector<std::string>>(contact_lists_.Ids(name));
}

void LocalIndexes::UpdateCompanyMemberIndex(const CompanyMember& member) {
  Lock lock(&mutex_);
  // A set, because a user can have several member records for one company. With m1 and m2 held,
  // deleting m1 leaves the user a member.
  std::set<std::string>& ids =
      company_members_[{member.user_id(), member.company_id()}];
  const bool was_member = !ids.empty();
  if (member.deleted() || member.level() < 0) {
    ids.erase(member.id());
  } else {
    ids.insert(member.id());
  }
  // Only the first record to come and the last to go change who is a colleague. The flag stays set
  // until UpdateContactSiteAndSharing has used it.
  colleagues_changed_ |= was_member != !ids.empty();
}

bool LocalIndexes::IsCompanyMember(const std::string& user_id,
                                   const std::string& company_id) {
  Lock lock(&mutex_);
  const auto ids = company_members_.find({user_id, company_id});
  // Removing the last record leaves an empty set behind, so finding the key is not enough.
  return ids != company_members_.end() && !ids->second.empty();
}

void LocalIndexes::UpdateWorkgroupMemberIndex(const WorkgroupMember& member) {
  Lock lock(&mutex_);
  std::set<std::string>& ids = workgroup_member_ids_[member.user_id()];
  // Once the member has its lasting id, the temporary one must go, or the member would be held
  // under both.
  ids.erase(member.temp_id());
  if (member.deleted() || member.level() < 0) {
    ids.erase(member.id());
  } else {
    ids.insert(member.id());
  }
}

bool LocalIndexes::GetWorkgroupMemberId(const std::string& user_id,
                                        std::string* member_id) {
  Lock lock(&mutex_);
  const auto ids = workgroup_member_ids_.find(user_id);
  if (ids == workgroup_member_ids_.end() || ids->second.empty()) return false;
  *member_id = *ids->second.rbegin();
  return true;
}

void LocalIndexes::SetThreadIdForDocId(const std::string& document_id,
                                       const std::string& thread_id) {
  Lock lock(&mutex_);
  thread_ids_by_document_[document_id] = thread_id;
}

bool LocalIndexes::GetThreadIdForDocId(const std::string& document_id,
                                       std::string* thread_id) {
  Lock lock(&mutex_);
  return Find(thread_ids_by_document_, document_id, thread_id);
}

void LocalIndexes::SetTempId(const std::string& temp_id,
                             const std::string& object_id) {
  Lock lock(&mutex_);
  temp_ids_[object_id] = temp_id;
  // An unread chat moves to its new id, so that it is still counted once when the thread is next
  // updated under that id.
  if (unread_chat_ids_.erase(temp_id) > 0) unread_chat_ids_.insert(object_id);
}

bool LocalIndexes::GetTempId(const std::string& object_id,
                             std::string* temp_id) {
  Lock lock(&mutex_);
  return Find(temp_ids_, object_id, temp_id);
}

}  // namespace syncer
