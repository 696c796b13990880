#include "syncer/core/lists/local_indexes.h"

#include <gtest/gtest.h>

#include <array>
#include <limits>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "autocomplete.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/clock.h"
#include "testing/local_data.h"
#include "testing/record.h"

namespace syncer {
namespace {

using Strings = std::vector<std::string>;

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

Signal MakeSignal(const std::string& id, int64_t unseen_usec,
                  int64_t badge_usec = 0) {
  Signal signal;
  signal.set_id(id);
  signal.set_unseen_usec(unseen_usec);
  signal.set_badge_usec(badge_usec);
  return signal;
}

Signal MakeUnread(const std::string& id, int64_t unread_usec,
                  int64_t display_usec) {
  Signal signal;
  signal.set_id(id);
  signal.set_unread_usec(unread_usec);
  signal.set_display_usec(display_usec);
  return signal;
}

Payload MakePayload(const std::vector<Signal>& signals) {
  Payload payload;
  for (const Signal& signal : signals) *payload.add_signals() = signal;
  return payload;
}

class LocalIndexesTest : public testing::Test {
 protected:
  Strings Ids(const std::string& name) {
    Strings ids;
    if (!indexes_.ReadIndex(name, &ids)) return {"(not held)"};
    return ids;
  }

  // Stores the signed-in user's record, and that of a company.
  void StoreUser(const std::string& company_id, const std::string& domain) {
    User user;
    user.set_id(LocalData::kUserId);
    user.set_company_id(company_id);
    user.mutable_company_data()->set_id(company_id);
    Company company;
    company.set_id(company_id);
    company.set_domain(domain);
    Changes changes(Changes::EDITOR);
    ASSERT_TRUE(data_.storage->Write({&user, &company}, &changes));
  }

  void AddContact(const std::string& id, const std::string& user_id,
                  double affinity) {
    Contact contact;
    contact.set_id(id);
    contact.set_user_id(user_id);
    contact.set_affinity(affinity);
    contact.set_last_direct_message_usec(timestamp());
    indexes_.UpdateContact(contact);
  }

  LocalData data_;
  LocalIndexes indexes_{LocalData::kUserId, proto::rollouts::RolloutState()};
};

TEST_F(LocalIndexesTest, CountsUnseenSignals) {
  const Payload signals = MakePayload(
      {MakeSignal("a", 20, 5), MakeSignal("b", 20, 0), MakeSignal("c", 10, 0)});
  indexes_.UpdateUnseenSignals(signals, 10);
  EXPECT_EQ(indexes_.SignalsNumUnseen(), 1u);
  indexes_.UpdateUnseenSignals(Payload(), -1);
  EXPECT_EQ(indexes_.seen_signals_usec(), 10);
  indexes_.UpdateUnseenSignals(MakePayload({MakeSignal("d", 30, 15)}), 0);
  EXPECT_EQ(indexes_.SignalsNumUnseen(), 2u);
  Signal deleted = MakeSignal("b", 30);
  deleted.set_deleted(true);
  indexes_.UpdateUnseenSignals(MakePayload({deleted}), -1);
  EXPECT_EQ(indexes_.SignalsNumUnseen(), 1u);
  indexes_.UpdateUnseenSignals(Payload(), 30);
  EXPECT_EQ(indexes_.SignalsNumUnseen(), 0u);
}

TEST_F(LocalIndexesTest, ListsUnreadSignalsNewestFirst) {
  std::vector<std::pair<std::string, std::string>> entries = {{"old", ""}};
  EXPECT_FALSE(indexes_.Read("Signal/unread", &entries));
  EXPECT_FALSE(indexes_.Read("Thread/all", &entries));
  indexes_.UpdateUnreadSignals(Payload(), 5);
  EXPECT_TRUE(indexes_.Read("Signal/unread", &entries));
  EXPECT_TRUE(entries.empty());

  Changes changes(Changes::SERVER);
  indexes_.UpdateUnreadSignal(MakeUnread("read", 5, 50), 5, &changes);
  EXPECT_TRUE(changes.empty(false));
  indexes_.UpdateUnreadSignal(MakeUnread("old", 6, 100), 5, &changes);
  indexes_.UpdateUnreadSignal(MakeUnread("new", 6, 200), 5, &changes);
  indexes_.UpdateUnreadSignal(MakeUnread("old", 6, 300), 5, &changes);
  EXPECT_FALSE(changes.empty(false));
  EXPECT_EQ(Ids("Signal/unread"), (Strings{"new", "old"}));
  EXPECT_TRUE(indexes_.Read("Signal/unread", &entries));
  ASSERT_EQ(entries.size(), 2u);
  EXPECT_LT(entries[0].second, entries[1].second);
  EXPECT_EQ(DecodeOrderedInt64(entries[1].second, true), 100);

  indexes_.UpdateUnreadSignal(MakeUnread("new", 0, 200), 5, &changes);
  EXPECT_EQ(Ids("Signal/unread"), Strings{"old"});
  indexes_.MarkSignalsRead(1, &changes);
  EXPECT_EQ(Ids("Signal/unread"), Strings{});
}

TEST_F(LocalIndexesTest, CountsUnreadChats) {
  Thread chat;
  chat.set_id("tttAA000001");
  chat.set_thread_class(proto::threads::ThreadEnum::GROUP_CHAT);
  chat.set_inbox_position(1);
  chat.set_unread_count(1);
  const auto count = [this](const Thread& thread, int64_t member_seen = -1) {
    ThreadMember member;
    if (member_seen >= 0) {
      member.set_id("mmmAF000001");
      member.set_seen_message_sequence(member_seen);
    }
    indexes_.UpdateUnreadChats(thread, member);
    return indexes_.NumUnreadChats();
  };
  EXPECT_EQ(count(chat), 1u);

  // Each of these takes a chat out.
  const std::function<void(Thread*)> kReasons[] = {
      [](Thread* t) { t->clear_inbox_position(); },
      [](Thread* t) { t->set_deleted(true); },
      [](Thread* t) { t->set_is_guest(true); },
      [](Thread* t) { t->set_unread_count(0); },
      [](Thread* t) {
        t->set_notification_level(proto::users::NotificationLevel::HIDDEN);
      },
      [](Thread* t) {
        t->mutable_notification_settings()->set_show_in_inbox(false);
      },
      [](Thread* t) {
        t->set_thread_class(proto::threads::ThreadEnum::DOCUMENT);
      },
  };
  for (const auto& change : kReasons) {
    Thread changed = chat;
    change(&changed);
    EXPECT_EQ(count(changed), 0u);
    EXPECT_EQ(count(chat), 1u);
  }

  // With a limit in the inbox record the count does not matter.
  chat.mutable_inbox_record()->set_max_inbox_visible_message_sequence(100);
  chat.set_seen_message_sequence(99);
  EXPECT_EQ(count(chat), 1u);
  EXPECT_EQ(count(chat, 100), 0u);
  EXPECT_EQ(count(chat, 98), 1u);
}

TEST_F(LocalIndexesTest, ListsContacts) {
  SettableClock clock(1700000000 * int64_t{1000000});
  const std::string company = "cccAc000001";
  CompanyMember member;
  member.set_company_id(company);
  for (const char* user : {"u1", "u2", "u3"}) {
    member.set_user_id(user);
    indexes_.UpdateCompanyMemberIndex(member);
  }
  AddContact("c1", "u1", kNaN);
  AddContact("c2", "u2", 0.5);
  clock.Advance(24 * 3600);
  AddContact("c3", "stranger", 0);
  AddContact("c4", "friend", 2);
  AddContact("c5", "u3", 1);
  Contact gone;
  gone.set_id("c6");
  gone.set_robot(true);
  gone.set_affinity(1);
  gone.set_site_invite_candidate(false);
  indexes_.UpdateContact(gone);

  indexes_.UpdateContactSiteAndSharing(data_.storage.get(), nullptr);
  EXPECT_EQ(Ids("Contact/site"), Strings{"(not held)"});
  StoreUser(company, "");
  Changes changes(Changes::SERVER);
  indexes_.UpdateContactSiteAndSharing(data_.storage.get(), &changes);
  indexes_.UpdateContactRecentAndSiteInvite(&changes);
  EXPECT_FALSE(changes.empty(false));
  EXPECT_EQ(Ids("Contact/site"), (Strings{"c5", "c2", "c1"}));
  EXPECT_EQ(Ids("Contact/sharing"), (Strings{"c4", "c5", "c2", "c1"}));
  EXPECT_EQ(Ids("Contact/recent"), (Strings{"c1", "c2", "c3", "c4", "c5"}));
  EXPECT_EQ(Ids("Contact/siteInvite"), (Strings{"c1", "c2", "c3", "c4", "c5"}));

  Changes unchanged(Changes::SERVER);
  indexes_.UpdateContactSiteAndSharing(data_.storage.get(), &unchanged);
  indexes_.UpdateContactRecentAndSiteInvite(&unchanged);
  EXPECT_TRUE(unchanged.empty(false));

  clock.Advance(1);
  gone.set_id("c5");
  gone.set_deleted(true);
  indexes_.UpdateContact(gone);
  member.set_user_id("u2");
  member.set_level(proto::teams::CompanyMemberEnum::REMOVED);
  indexes_.UpdateCompanyMemberIndex(member);
  indexes_.UpdateContactSiteAndSharing(data_.storage.get(), nullptr);
  indexes_.UpdateContactRecentAndSiteInvite(nullptr);
  EXPECT_EQ(Ids("Contact/site"), Strings{"c1"});
  EXPECT_EQ(Ids("Contact/recent"), (Strings{"c3", "c4"}));
}

// Each change moves one contact. That must give what all contacts together do.
TEST_F(LocalIndexesTest, ListsOfContactsFollowEachChange) {
  SettableClock clock(1700000000 * int64_t{1000000});
  StoreUser("cccAc000001", "");
  std::mt19937 random;
  std::map<std::string, Contact> contacts;
  std::map<std::string, CompanyMember> members;
  const auto lists = [this](LocalIndexes* indexes, Changes* changes) {
    indexes->UpdateContactRecentAndSiteInvite(changes);
    indexes->UpdateContactSiteAndSharing(data_.storage.get(), changes);
    std::map<std::string, Strings> lists;
    for (const char* name : {"Contact/recent", "Contact/siteInvite",
                             "Contact/site", "Contact/sharing"}) {
      EXPECT_TRUE(indexes->ReadIndex(name, &lists[name]));
    }
    return lists;
  };
  std::map<std::string, Strings> last = lists(&indexes_, nullptr);

  for (int round = 0; round < 250; ++round) {
    clock.Advance(3600);
    const std::string user_id = "u" + std::to_string(random() % 8);
    if (random() % 8 == 0) {
      CompanyMember& member = members[user_id];
      member.set_user_id(user_id);
      member.set_company_id("cccAc000001");
      member.set_deleted(random() % 2 == 0);
      indexes_.UpdateCompanyMemberIndex(member);
    } else {
      Contact& contact = contacts[user_id];
      contact.set_id("c" + user_id);
      contact.set_user_id(user_id);
      contact.set_affinity(std::array{kNaN, 0., 0.5, 1., 2.}[random() % 5]);
      contact.set_robot(random() % 8 == 0);
      contact.set_site_invite_candidate(random() % 4 != 0);
      contact.set_deleted(random() % 8 == 0);
      if (random() % 4 == 0) contact.set_last_direct_message_usec(timestamp());
      indexes_.UpdateContact(contact);
    }

    Changes changes(Changes::SERVER);
    const auto now = lists(&indexes_, &changes);
    LocalIndexes fresh(LocalData::kUserId, proto::rollouts::RolloutState());
    for (const auto& [id, member] : members) {
      fresh.UpdateCompanyMemberIndex(member);
    }
    for (const auto& [id, contact] : contacts) fresh.UpdateContact(contact);
    ASSERT_EQ(now, lists(&fresh, nullptr)) << round;

    ChangesData told;
    changes.Serialize(&told);
    std::set<std::string> names;
    for (const auto& index : told.indexes()) names.insert(index.index_id());
    for (const auto& [name, ids] : now) {
      ASSERT_EQ(names.contains(name), ids != last[name]) << name << round;
    }
    last = now;
  }
}

TEST_F(LocalIndexesTest, MergesTheAddressBook) {
  const auto person = [](const std::string& name, const Strings& emails,
                         const Strings& numbers, double affinity) {
    proto::users::AddressBookContact contact;
    contact.set_name(name);
    for (const std::string& email : emails) contact.add_emails(email);
    for (const std::string& number : numbers) contact.add_phone_numbers(number);
    contact.set_affinity(affinity);
    return contact;
  };
  StoreUser("cccAc000001", "acme.com");
  ServiceImport import;
  import.add_existing_contact_emails("known@acme.com");
  for (const auto& contact :
       {person("Ann", {"ann@acme.com"}, {"1"}, 1),
        person("Ann Lee", {"ann@home.org", "ann@acme.com"}, {}, 9),
        person("", {"ann@home.org"}, {"2"}, 0), person("", {"new"}, {}, 0),
        person("Known", {"known@acme.com"}, {"1", "3"}, 9),
        person("Nobody", {}, {}, 9)}) {
    *import.add_contacts() = contact;
  }
  Changes changes(Changes::SERVER);
  indexes_.SetServiceImports({import}, data_.storage.get(), &changes);
  indexes_.SetDeviceContacts(
      {person("No number", {"Ann@acme.com"}, {}, kNaN),
       person("Zoe", {}, {"5", "6"}, 1), person("Bob", {"b@c.d"}, {}, 1),
       person("Ann's phone", {}, {"2"}, 5), person("Top", {"t@x.y"}, {}, 2)},
      data_.storage.get(), nullptr);

  EXPECT_EQ(Ids("AddressBookContact/affinity"),
            (Strings{"t@x.y", "ann@acme.com", "b@c.d", "5", "Ann@acme.com"}));
  EXPECT_EQ(Ids("AddressBookContact/site"),
            (Strings{"ann@acme.com", "Ann@acme.com"}));
  proto::users::AddressBookContact found;
  for (const char* key : {"ann@acme.com", "ann@home.org", "1", "2"}) {
    ASSERT_TRUE(indexes_.GetAddressBookContact(key, &found)) << key;
    EXPECT_EQ(found.id(), "ann@acme.com");
    EXPECT_EQ(found.name(), "Ann's phone");
    EXPECT_EQ(found.affinity(), 1);
  }
  EXPECT_FALSE(indexes_.GetAddressBookContact("3", &found));
  double affinity = 0;
  EXPECT_TRUE(indexes_.autocomplete()->GetAffinity("t@x.y", &affinity));
  EXPECT_EQ(affinity, 2);

  // Whoever leaves it, or accepts an invitation, is not found any more.
  const auto expect_found = [this](int top, int ann, int zoe) {
    const auto count = [this](const std::string& query) {
      return indexes_.autocomplete()->CountMatches(
          query, proto::autocomplete::ADDRESS_BOOK_CONTACT);
    };
    EXPECT_EQ(count("top"), top);
    EXPECT_EQ(count("ann"), ann);
    EXPECT_EQ(count("zoe"), zoe);
  };
  expect_found(1, 1, 1);
  ServiceImport accepted = import;
  accepted.add_existing_contact_emails("ann@acme.com");
  indexes_.SetServiceImports({accepted}, data_.storage.get(), nullptr);
  indexes_.SetDeviceContacts({person("Zoe", {"z@x.y"}, {"5"}, 1)},
                             data_.storage.get(), nullptr);
  expect_found(0, 0, 1);

  // Told also when nothing changed.
  Changes again(Changes::EDITOR);
  indexes_.SetServiceImports({import}, data_.storage.get(), &again);
  ChangesData told;
  again.Serialize(&told);
  EXPECT_EQ(told.indexes_size(), 2);
}

TEST_F(LocalIndexesTest, LooksUpIds) {
  std::string id = "kept";
  EXPECT_FALSE(indexes_.GetTempId("tttAA000001", &id));
  EXPECT_EQ(id, "kept");
  indexes_.SetTempId("temp:A1", "tttAA000001");
  EXPECT_TRUE(indexes_.GetTempId("tttAA000001", &id));
  EXPECT_EQ(id, "temp:A1");

  // Of several memberships the one with the highest id counts.
  const auto member_after = [this](const std::string& record) {
    indexes_.UpdateWorkgroupMemberIndex(
        Record<WorkgroupMember>("user_id: 'u' " + record));
    std::string id = "none";
    indexes_.GetWorkgroupMemberId("u", &id);
    return id;
  };
  EXPECT_EQ(member_after("id: 'temp:S1'"), "temp:S1");
  EXPECT_EQ(member_after("id: 'm2' temp_id: 'temp:S1' disabled: true"), "m2");
  EXPECT_EQ(member_after("id: 'm1'"), "m2");
  EXPECT_EQ(member_after("id: 'm2' level: REMOVED"), "m1");
  EXPECT_EQ(member_after("id: 'm1' deleted: true"), "none");
}

TEST_F(LocalIndexesTest, IsReadWhileItChanges) {
  std::thread writer([this] {
    Changes changes(Changes::SERVER);
    for (int i = 1; i <= 1000; ++i) {
      const Signal signal = MakeUnread(std::to_string(i), 1, i);
      indexes_.UpdateUnreadSignal(signal, 0, &changes);
    }
  });
  size_t size = 0;
  while (size < 1000) {
    std::vector<std::pair<std::string, std::string>> entries;
    indexes_.Read("Signal/unread", &entries);
    EXPECT_GE(entries.size(), size);
    size = entries.size();
  }
  writer.join();
}

}  // namespace
}  // namespace syncer
