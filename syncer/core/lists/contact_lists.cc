/*
 * Keeps contacts in sorted sets, one for each list that was built, and notes for each whether its
 * order of ids has changed. Build fills a list from the contacts held; from then on Update
 * computes a contact's old and new place and moves it in each built list. Time and colleagues can
 * change who belongs without any Update: DropOutdated handles the first, a new Build the second.
 * TakeChanged needs a list that was built, as it looks it up with at().
 */
#include "syncer/core/lists/contact_lists.h"

#include <algorithm>
#include <utility>

#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/score.h"

namespace syncer {
namespace {

// 86,400,000,000 microseconds, more than 32 bits hold, hence the int64_t in the product.
constexpr int64_t kRecentUsec = 24 * 3600 * int64_t{1000000};

}  // namespace

std::string ContactLists::Name(List list) {
  switch (list) {
    case RECENT:
      return "Contact/recent";
    case SITE_INVITE:
      return "Contact/siteInvite";
    case SITE:
      return "Contact/site";
    case SHARING:
      return "Contact/sharing";
  }
  return "";
}

bool ContactLists::IsListed(List list, const Entry& contact) const {
  switch (list) {
    case RECENT:
      return contact.last_direct_message_usec >= timestamp() - kRecentUsec;
    case SITE_INVITE:
      return contact.site_invite_candidate;
    case SITE:
      return contact.active && is_colleague_(contact.user_id);
    case SHARING:
      return contact.active &&
             (contact.affinity > 0 || is_colleague_(contact.user_id));
  }
  return false;
}

// Has to give the same place for the same entry each time, since Update finds a listed contact by
// computing its place again. With the affinity fixed at 0, the id alone decides the order.
ContactLists::Place ContactLists::PlaceIn(List list, const std::string& id,
                                          const Entry& contact) {
  const bool by_affinity = list == SITE || list == SHARING;
  return {by_affinity ? contact.affinity : 0, id};
}

void ContactLists::Build(List list) {
  std::vector<Place> places;
  for (const auto& [id, contact] : contacts_) {
    if (IsListed(list, contact)) places.push_back(PlaceIn(list, id, contact));
  }
  std::sort(places.begin(), places.end());
  // The new value also resets `changed`, so a list counts as unchanged right after it is built.
  lists_[list] = {.sorted = {places.begin(), places.end()}};
}

void ContactLists::Update(const Contact& contact) {
  const std::string& id = contact.id();
  const Entry entry = {
      .user_id = contact.user_id(),
      .affinity = contact.affinity(),
      .last_direct_message_usec = contact.last_direct_message_usec(),
      .site_invite_candidate = contact.site_invite_candidate(),
      .active = !contact.disabled() && !contact.robot()};
  // A contact that is new gets its entry here at once. Its old and new place are then equal, but
  // Move doesn't find it in a list and so treats it as an addition.
  const auto held = contacts_.try_emplace(id, entry).first;
  // The lists go first, while held->second still has the values under which the contact was sorted
  // in. If it were overwritten before, the old place would not be found and would stay in the
  // list.
  for (auto& [list, places] : lists_) {
    places.Move(PlaceIn(list, id, held->second), PlaceIn(list, id, entry),
                !contact.deleted() && IsListed(list, entry));
  }
  if (contact.deleted()) {
    contacts_.erase(held);
  } else {
    held->second = entry;
  }
}

void ContactLists::DropOutdated() {
  const auto recent = lists_.find(RECENT);
  if (recent == lists_.end()) return;
  const size_t outdated =
      std::erase_if(recent->second.sorted, [this](const Place& place) {
        return !IsListed(RECENT, contacts_.at(place.id));
      });
  recent->second.changed |= outdated > 0;
}

bool ContactLists::TakeChanged(List list) {
  return std::exchange(lists_.at(list).changed, false);
}

std::vector<std::string> ContactLists::Ids(const std::string& name) const {
  std::vector<std::string> ids;
  for (const auto& [list, places] : lists_) {
    if (Name(list) != name) continue;
    for (const Place& place : places.sorted) ids.push_back(place.id);
  }
  return ids;
}

bool ContactLists::Place::operator<(const Place& other) const {
  // The id breaks ties. Without it two contacts of equal affinity would be the same element of the
  // set, and one would be missing.
  const int order = CompareScores(affinity, other.affinity);
  return order != 0 ? order < 0 : id < other.id;
}

void ContactLists::Places::Move(const Place& from, const Place& to,
                                bool listed) {
  // Only a change in the sequence of ids counts. With affinities a 5, b 3, c 1, moving b to 2
  // leaves c as its next neighbour and changes nothing; moving b to 0.5 puts it at the end, and
  // `changed` is set.
  const auto held = sorted.find(from);
  const bool was_listed = held != sorted.end();
  const auto next = was_listed ? sorted.erase(held) : sorted.end();
  changed |= was_listed != listed;
  if (!listed) return;
  const auto place = sorted.insert(to).first;
  changed |= std::next(place) != next;
}

}  // namespace syncer
