#ifndef SYNCER_CORE_LISTS_LOCAL_INDEXES_H_
#define SYNCER_CORE_LISTS_LOCAL_INDEXES_H_

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "syncer/core/base/mutex.h"
#include "syncer/core/lists/contact_lists.h"

namespace proto::rollouts {
class RolloutState;
}
namespace proto::users {
class AddressBookContact;
}

namespace syncer {

class Autocomplete;
class Changes;
class CompanyMember;
class Contact;
class Payload;
class ServiceImport;
class Signal;
class Storage;
class Thread;
class ThreadMember;
class WorkgroupMember;

// The lists, counts and look-ups that are derived from the records and kept in
// memory alone: unread signals, contacts, the address book, unread chats. It
// also owns the autocomplete index.
//
// One object lives beside each open database. The record types bring it up to
// date with every written record. Any thread may call; its lock is taken after
// that of storage and before that of the autocomplete index, and its operations
// read the store but never lock it.
class LocalIndexes {
 public:
  using IdList = std::shared_ptr<const std::vector<std::string>>;

  // The signed-in user and the stored rollout state.
  LocalIndexes(const std::string& user_id,
               const proto::rollouts::RolloutState& rollout_state);
  ~LocalIndexes();

  const std::string& user_id() const { return user_id_; }
  Autocomplete* autocomplete() { return autocomplete_.get(); }

  // The ids of a list held here. False when it is no such list: it then may be
  // a stored one.
  bool ReadIndex(const std::string& name, std::vector<std::string>* ids);

  // The ids with their sort keys, for "Signal/unread" alone.
  bool Read(const std::string& name,
            std::vector<std::pair<std::string, std::string>>* entries);

  // Publishes a list. The editor is told when it differs from the last one, and
  // also when nobody has read that one since it changed. `changes` may be null,
  // here and below where nothing else is said.
  void SetIndex(const std::string& name, Changes* changes, IdList ids);

  // Signals: unseen ones make the host's badge, unread ones the list
  // "Signal/unread".
  uint32_t SignalsNumUnseen();
  int64_t seen_signals_usec();
  int64_t read_signals_usec();
  // The payload's signals become unseen or seen, by the time up to which the
  // user has seen them. `seen_usec` moves that time; 0 or less leaves it.
  void UpdateUnseenSignals(const Payload& payload, int64_t seen_usec);
  // For the start: adds those of the payload's signals that came after the time
  // up to which the user has read them, and sets that time.
  void UpdateUnreadSignals(const Payload& payload, int64_t read_usec);
  // `changes` must not be null in these two.
  void UpdateUnreadSignal(const Signal& signal, int64_t read_usec,
                          Changes* changes);
  void MarkSignalsRead(int64_t read_usec, Changes* changes);

  // Chats. The member is the signed-in user's, or an empty one.
  static bool IsThreadUnread(const Thread& thread, const ThreadMember& member);
  static bool IsThreadHidden(const Thread& thread);
  void UpdateUnreadChats(const Thread& thread, const ThreadMember& member);
  size_t NumUnreadChats();

  // Contacts.
  void UpdateContact(const Contact& contact);
  // Publishes "Contact/recent" and "Contact/siteInvite".
  void UpdateContactRecentAndSiteInvite(Changes* changes);
  // Publishes "Contact/site" and "Contact/sharing".
  void UpdateContactSiteAndSharing(Storage* storage, Changes* changes);

  // Memberships.
  void UpdateCompanyMemberIndex(const CompanyMember& member);
  bool IsCompanyMember(const std::string& user_id,
                       const std::string& company_id);
  void UpdateWorkgroupMemberIndex(const WorkgroupMember& member);
  // Of several memberships the one with the highest id.
  bool GetWorkgroupMemberId(const std::string& user_id, std::string* member_id);

  // Look-ups. They leave the output as it was when there is no answer.
  void SetThreadIdForDocId(const std::string& document_id,
                           const std::string& thread_id);
  bool GetThreadIdForDocId(const std::string& document_id,
                           std::string* thread_id);
  // An unread chat goes on under the real id.
  void SetTempId(const std::string& temp_id, const std::string& object_id);
  bool GetTempId(const std::string& object_id, std::string* temp_id);

  // The address book: everybody whom the user could invite, merged from the
  // stored imports of outside services and the contacts of the device. Setting
  // either computes it anew, and so does a change of the domains by which it
  // knows colleagues: call UpdateCompanyDomains after writing the signed-in
  // user or a company.
  void SetDeviceContacts(std::vector<proto::users::AddressBookContact> contacts,
                         Storage* storage, Changes* changes);
  void SetServiceImports(std::vector<ServiceImport> imports, Storage* storage,
                         Changes* changes);
  void UpdateCompanyDomains(Storage* storage, Changes* changes);
  // By e-mail address or phone number.
  bool GetAddressBookContact(const std::string& key,
                             proto::users::AddressBookContact* contact);

 private:
  // The caller of the operations below holds the lock.
  void PublishUnreadSignals(Changes* changes);
  IdList SortUnreadSignals() const;
  // With `anew` the list is made of all contacts.
  void PublishContacts(ContactLists::List list, bool anew, Changes* changes);
  IdList ListContacts(const std::string& name) const;
  void UpdateAddressBookContacts(Storage* storage, Changes* changes);
  void AddAddressBookContact(
      const proto::users::AddressBookContact& contact,
      const std::set<std::string>& existing_contact_emails);

  const std::string user_id_;
  const std::unique_ptr<Autocomplete> autocomplete_;  // has a lock of its own

  Mutex mutex_;
  // The published lists. Those of the unread signals and of contacts are null
  // until somebody reads them: many changes may come at once.
  std::map<std::string, IdList> indexes_;

  int64_t seen_signals_usec_ = 0;
  int64_t read_signals_usec_ = 0;
  std::map<std::string, int64_t> unseen_signals_;  // id to unseen_usec
  std::set<std::string> badge_seen_signal_ids_;    // of the unseen ones
  std::map<std::string, int64_t> unread_signals_;  // id to display_usec

  std::set<std::string> unread_chat_ids_;
  ContactLists contact_lists_;
  std::string company_id_;  // whose members are colleagues in them
  bool colleagues_changed_ = false;
  // The ids of the memberships that hold: a user may have several, and leave
  // one of them.
  std::map<std::pair<std::string, std::string>, std::set<std::string>>
      company_members_;  // by user, company
  std::map<std::string, std::set<std::string>>
      workgroup_member_ids_;  // by user
  std::map<std::string, std::string> thread_ids_by_document_;
  std::map<std::string, std::string> temp_ids_;  // by the object's real id

  using AddressBookEntry = std::shared_ptr<proto::users::AddressBookContact>;
  std::vector<AddressBookEntry> address_book_;
  std::map<std::string, AddressBookEntry> address_book_by_key_;
  std::vector<proto::users::AddressBookContact> device_contacts_;
  std::vector<ServiceImport> service_imports_;
  // What the address book was made with; none before that.
  std::optional<std::set<std::string>> company_suffixes_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_LISTS_LOCAL_INDEXES_H_
