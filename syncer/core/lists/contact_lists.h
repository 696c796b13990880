#ifndef SYNCER_CORE_LISTS_CONTACT_LISTS_H_
#define SYNCER_CORE_LISTS_CONTACT_LISTS_H_

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace syncer {

class Contact;

// The lists that the editor shows of the user's contacts. The few fields that
// they are made of are held here, and each list in order, so that a written
// contact costs the same among many.
//
// It has no lock of its own: LocalIndexes owns it and publishes the lists.
class ContactLists {
 public:
  enum List {
    RECENT,       // written to in the last day
    SITE_INVITE,  // to be invited into the company
    SITE,         // colleagues, by affinity
    SHARING,      // colleagues and whoever has an affinity, by affinity
  };

  // By which the editor asks for it.
  static std::string Name(List list);

  // Whoever changes what `is_colleague` answers builds SITE and SHARING anew.
  explicit ContactLists(
      std::function<bool(const std::string& user_id)> is_colleague)
      : is_colleague_(std::move(is_colleague)) {}

  // Makes a list of all contacts. From then on Update keeps it.
  void Build(List list);

  void Update(const Contact& contact);

  // Takes out of RECENT whom time has overtaken.
  void DropOutdated();

  // Whether a list has changed since it was built, or since the last call.
  bool TakeChanged(List list);

  // Empty for a list that was not built.
  std::vector<std::string> Ids(const std::string& name) const;

 private:
  struct Entry {
    std::string user_id;
    double affinity;
    int64_t last_direct_message_usec;
    bool site_invite_candidate;
    bool active;  // neither disabled nor a robot
  };

  // Where a contact stands in a list: by its affinity, highest first, or, where
  // the list doesn't go by that, by its id alone.
  struct Place {
    double affinity;
    std::string id;

    bool operator<(const Place& other) const;
  };

  struct Places {
    std::set<Place> sorted;
    bool changed = false;

    // Moves a contact, or with `listed` false takes it out.
    void Move(const Place& from, const Place& to, bool listed);
  };

  static Place PlaceIn(List list, const std::string& id, const Entry& contact);
  bool IsListed(List list, const Entry& contact) const;

  const std::function<bool(const std::string& user_id)> is_colleague_;
  std::map<std::string, Entry> contacts_;
  std::map<List, Places> lists_;  // those that were built
};

}  // namespace syncer

#endif  // SYNCER_CORE_LISTS_CONTACT_LISTS_H_
