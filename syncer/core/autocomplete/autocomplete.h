// The local search: finds people, folders, documents, chats, workgroups,
// elements and emoji by the beginnings of their words, at every keystroke.
//
//   Autocomplete autocomplete(rollout_state, user_id);
//   autocomplete.AddThread(thread);
//   proto::autocomplete::Results results;
//   autocomplete.Search("bud rep", &results, proto::autocomplete::DOCUMENT, 20,
//                       nullptr, nullptr);
//
// The open database owns one, through its local indexes. It fills it at
// start-up and the record types keep it current with every write; nothing of it
// is stored. A new one already finds the emoji.
//
// What an object is for a search is told by bits of proto::autocomplete::Type.
//
// Any thread may call. Every operation takes the index's own lock, which comes
// after those of storage and of the local indexes.

#ifndef SYNCER_CORE_AUTOCOMPLETE_AUTOCOMPLETE_H_
#define SYNCER_CORE_AUTOCOMPLETE_AUTOCOMPLETE_H_

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "syncer/core/base/mutex.h"

namespace proto {
namespace autocomplete {
class Results;
}
namespace fragments {
class Fragment;
}
namespace handlers {
class AutocompleteFindMatches_Response;
}
namespace rollouts {
class RolloutState;
}
namespace threads {
class ThreadQuery;
}
namespace users {
class AddressBookContact;
}
}  // namespace proto

namespace syncer {
namespace autocomplete {
struct Filter;
class WordIndex;
}  // namespace autocomplete

class CompanyMember;
class Contact;
class Document;
class ElementConfig;
class Folder;
class InvitedCompanyMember;
class Thread;
class User;
class Workgroup;

class Autocomplete {
 public:
  Autocomplete(const proto::rollouts::RolloutState& rollout_state,
               const std::string& user_id);
  ~Autocomplete();

  Autocomplete(const Autocomplete&) = delete;
  Autocomplete& operator=(const Autocomplete&) = delete;

  // Records.
  //
  // Each takes a record as it is stored now and brings what a search finds in
  // step with it. A record that was deleted is passed as well, with `deleted`
  // set: that is what hides it.

  void AddThread(const Thread& thread);

  // Only notes whether the document's thread has a table.
  void AddDocument(const Document& document);

  void AddFolder(const Folder& folder);
  void AddWorkgroup(const Workgroup& workgroup);
  void AddElementConfig(const ElementConfig& config);

  // A user with the given type bits and affinity, as the start-up does it for
  // users without a contact: PERSON and 0.
  void AddUser(const User& user, uint32_t type, double affinity);

  // A user who was written: keeps the type bits and the affinity.
  void UpdateUser(const User& user);

  // A contact, with the record of its user when that is stored. The contact's
  // affinity becomes the user's, and waits for the user when there is none yet.
  void AddContact(const User& user, const Contact& contact);
  void AddContactWithoutUser(const Contact& contact);

  // Somebody who is known as a user is found as one, by the e-mail address too.
  // A user who is deleted does not become a member again.
  void AddCompanyMember(const CompanyMember& member);
  void AddInvitedCompanyMember(const InvitedCompanyMember& member);

  // Takes the lock once for all of them. They stay until RemoveObjects.
  void AddAddressBookContacts(
      const std::vector<const proto::users::AddressBookContact*>& contacts);

  // A fragment of a collection that the server sent, or one that the collection
  // no longer holds, with `deleted` set.
  void AddFragment(const proto::fragments::Fragment& fragment,
                   const std::string& collection_id);

  // Hides the objects that have one of the keys as their id: temporary ids that
  // were replaced, whose objects are indexed anew under their real ones, or the
  // ids of people who left the address book. The values don't matter.
  void RemoveObjects(const std::map<std::string, std::string>& ids);

  // Search.

  // Appends one group with the best `limit` results, best first; nothing when
  // there are none. A limit of 0 or less means all. An empty query finds
  // everything that `mask` admits.
  //
  // Documents are found by their titles. The names of their authors (2) and
  // editors (3) and their phrases (4) count as well, up to the highest of
  // `match_types`; without that list, all do when `thread_query` asks for
  // contents. Both may be null.
  void Search(const std::string& query, proto::autocomplete::Results* results,
              uint32_t mask, int limit,
              const proto::threads::ThreadQuery* thread_query,
              const std::vector<int>* match_types);

  // How many results a search by titles and names alone has.
  int CountMatches(const std::string& query, uint32_t mask);

  // Appends the words of the query that are whole words of the name of an
  // object that `mask` admits. Threads don't count.
  void FindMatches(const std::string& query,
                   proto::handlers::AutocompleteFindMatches_Response* response,
                   uint32_t mask);

  // Look-ups.
  //
  // They answer false, and leave the output alone, when nothing is known under
  // the key.

  // Answers for hidden objects too.
  bool GetAffinity(const std::string& id, double* affinity);

  bool GetIdForSecretPath(const std::string& secret_path, std::string* id);
  bool GetIdForThreadSlug(const std::string& slug, std::string* id);
  bool GetIdForFolderSlug(const std::string& slug, std::string* id);
  bool GetContactIdForUserId(const std::string& user_id,
                             std::string* contact_id);
  bool GetContactIdForThreadId(const std::string& thread_id,
                               std::string* contact_id);
  bool GetCompanyMemberIdForUserId(const std::string& user_id,
                                   std::string* company_member_id);

  // Appends the folders under a root, itself included, in the order of their
  // ids. `root` is what their full paths begin with, up to the first comma.
  bool GetFolderIdsForRoot(const std::string& root,
                           std::vector<std::string>* folder_ids);

  // Appends all folders that are not hidden, in the order of their ids.
  void GetFolderIds(std::vector<std::string>* folder_ids);

  // Appends those of the threads whose document has a table, in their order.
  // Always answers true.
  bool FilterThreadsWithTables(const std::vector<std::string>& thread_ids,
                               std::vector<std::string>* with_tables);

 private:
  using IdMap = std::unordered_map<std::string, std::string>;

  // What the live records of a type tell of each user, by their ids. The one
  // with the highest id answers for all, in whatever order they came.
  template <typename T>
  using UserMap = std::unordered_map<std::string, std::map<std::string, T>>;

  // A Tavrel record that fragments of the server hold.
  struct RecordFragment {
    std::string record_id;
    std::set<std::string> collections;
  };

  // Writes an entry and answers its number. The words of its name are made anew
  // when the name changes or when the entry is hidden or shown; without a name
  // it is hidden. A deleted one loses all words, those of e-mail addresses too.
  uint32_t UpdateEntry(uint32_t type, const std::string& id,
                       const std::string& name, bool deleted, double affinity);
  void HideEntry(const std::string& id);
  // Answers the affinity that the user has from now on.
  double SetContact(const std::string& user_id, const Contact& contact);
  void AddEmailAddresses(uint32_t user);
  void SetFolderRoot(const std::string& id, std::set<std::string>* root);

  void IndexThread(uint32_t number, const Thread& thread, bool from_fragment);
  void AddThreadFragment(const proto::fragments::Fragment& fragment,
                         const std::string& collection_id);
  void AddRecordFragment(const proto::fragments::Fragment& fragment,
                         const std::string& collection_id);
  void HideThread(uint32_t thread);

  autocomplete::Filter MakeFilter(uint32_t mask) const;

  // An empty key is none.
  static void SetId(IdMap* ids, const std::string& key, const std::string& id);
  bool LookUp(const IdMap& ids, const std::string& key, std::string* id);
  template <typename T>
  bool LookUp(const UserMap<T>& records, const std::string& user_id,
              std::string* id);

  Mutex mutex_;
  const std::unique_ptr<autocomplete::WordIndex> index_;
  const std::string user_id_;
  const bool finds_company_members_;

  // These only ever gain keys: old links keep working until the next start.
  IdMap secret_path_ids_;
  IdMap thread_slug_ids_;
  IdMap folder_slug_ids_;

  UserMap<double> contacts_;              // their affinities
  UserMap<std::string> company_members_;  // their e-mail addresses
  IdMap contact_ids_by_thread_;

  std::map<std::string, std::set<std::string>> folder_ids_by_root_;
  std::unordered_map<std::string, std::set<std::string>*> folder_roots_;
  std::unordered_map<std::string, RecordFragment> record_fragments_;
  std::unordered_set<std::string> threads_with_tables_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_AUTOCOMPLETE_AUTOCOMPLETE_H_
