/*
 * Drives the index as its owner would: builds records in memory, adds them, and checks what
 * searches and look-ups answer. The fixture gives each test a new index for the user kSelf and a
 * clock that stands at kNow, so scores that depend on time are exact. Adding a record again under
 * the same id is how the tests play an update, a removal or a return. Expected id lists are
 * compared in full, so they check the ranking as well as what is found. The last test searches
 * from several threads while documents change.
 */
#include "syncer/core/autocomplete/autocomplete.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <limits>
#include <thread>

#include "autocomplete.pb.h"
#include "handlers.pb.h"
#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "testing/record.h"

namespace syncer {
namespace {

using namespace proto::autocomplete;  // the type bits
using proto::threads::ThreadEnum;
using Ids = std::vector<std::string>;
using Entries = google::protobuf::RepeatedPtrField<Results::Result::Entry>;

constexpr char kSelf[] = "uuuAE000001";
constexpr char kUser[] = "uuuAE000002";
constexpr char kThread[] = "tttAA000001";
constexpr char kRecord[] = "tr:00001";
constexpr int64_t kNow = 1'700'000'000'000'000;
// In microseconds, like kNow: 7 * 86,400 * 1,000,000.
constexpr int64_t kWeek = 604'800'000'000;

User MakeUser(const std::string& id, const std::string& name) {
  User user;
  user.set_id(id);
  user.set_name(name);
  return user;
}

// The ids are fixed, so a second call makes a new state of the same member, tied to the same user.
CompanyMember MakeMember(const std::string& name, const std::string& email) {
  CompanyMember member;
  member.set_id("member");
  member.set_user_id(kUser);
  member.set_name(name);
  member.set_email_address(email);
  return member;
}

Folder MakeFolder(const std::string& id, const std::string& title,
                  const std::string& full_path) {
  Folder folder;
  folder.set_id(id);
  folder.set_title(title);
  folder.set_full_path(full_path);
  return folder;
}

// The title goes into the inbox record, as the effective title. No version is set, so a test that
// needs one sets updated_usec itself.
Thread MakeThread(const std::string& id, const std::string& title,
                  ThreadEnum::Class thread_class = ThreadEnum::DOCUMENT) {
  Thread thread;
  thread.set_id(id);
  thread.set_thread_class(thread_class);
  thread.mutable_inbox_record()->set_effective_title(title);
  return thread;
}

void AddPhrase(const std::string& phrase, float score, Thread* thread) {
  auto* added = thread->mutable_search_data()->add_phrases();
  added->set_phrase(phrase);
  added->set_score(score);
}

proto::fragments::Fragment MakeThreadFragment(const std::string& title) {
  proto::fragments::Fragment fragment;
  fragment.set_id(kThread);
  fragment.mutable_thread()->set_thread_class(ThreadEnum::DOCUMENT);
  fragment.mutable_thread()->set_title(title);
  return fragment;
}

class AutocompleteTest : public testing::Test {
 protected:
  // `level` becomes the whole list of match types, and its highest value is what counts: 1
  // searches titles and names alone, 4 goes as far as phrases. The query for threads stays null,
  // so it cannot widen the search.
  Entries Search(const std::string& query, uint32_t mask, int level = 1,
                 int limit = 0) {
    Results results;
    const std::vector<int> match_types = {level};
    index_.Search(query, &results, mask, limit, nullptr, &match_types);
    // Both branches give a value, so the entries are copied out before `results` goes away. No
    // group at all is how a search without results looks.
    return results.results_size() == 0 ? Entries()
                                       : results.results(0).entries();
  }

  Ids Find(const std::string& query, uint32_t mask, int level = 1,
           int limit = 0) {
    Ids ids;
    for (const auto& entry : Search(query, mask, level, limit)) {
      ids.push_back(entry.id());
    }
    return ids;
  }

  Ids FindMatches(const std::string& query, uint32_t mask) {
    proto::handlers::AutocompleteFindMatches::Response response;
    index_.FindMatches(query, &response, mask);
    return {response.matched_tokens().begin(), response.matched_tokens().end()};
  }

  // Expects the root to be known. One that has lost its folders passes with an empty list, while
  // one that never had any fails here.
  Ids FolderIdsForRoot(const std::string& root) {
    Ids ids;
    EXPECT_TRUE(index_.GetFolderIdsForRoot(root, &ids));
    return ids;
  }

  // Members are constructed in this order, so the clock is set before the index exists.
  SettableClock clock_{kNow};
  Autocomplete index_{proto::rollouts::RolloutState(), kSelf};
};

TEST_F(AutocompleteTest, NewIndexFindsEmoji) {
  Results results;
  index_.Search("8ball", &results, EMOJI, 1, nullptr, nullptr);
  // The literal is split around "8ball" because a hex escape takes in every hex digit that
  // follows: "\x05" and "8" written together would be one escape. The length is given because the
  // bytes contain zeros, at which a plain C string would end.
  EXPECT_EQ(ToBytes(results),
            std::string("\x0A\x22\x12\x20\x0A\x05"
                        "8ball"
                        "\x11\x00\x00\x00\x00\x00\x80\x46\x40\x2A\x0B\x7D\x00"
                        "\x00\x80\x3F\x85\x01\x00\x00\x80\x3F\x30\x80\x04",
                        36));
  EXPECT_EQ(index_.CountMatches("", EMOJI), 1726);
  EXPECT_EQ(index_.CountMatches("8ball", ~EMOJI), 0);
  // The words come back in lower case and in the order of the query, and the hyphen parts two of
  // them. "fac" is left out, as it only begins a word.
  EXPECT_EQ(FindMatches("Smiling FACE-with fac 3 hearts", EMOJI),
            (Ids{"smiling", "face", "with", "3", "hearts"}));
  // Starts at something other than the expected 0, so a call that wrote nothing would be noticed.
  double affinity = 1;
  EXPECT_TRUE(index_.GetAffinity("blond-haired_woman", &affinity));
  EXPECT_EQ(affinity, 0);
}

TEST_F(AutocompleteTest, ScoresAndShowsWhatMatched) {
  index_.AddThread(MakeThread(kThread, "John Jones", ThreadEnum::GROUP_CHAT));
  const Entries found = Search("jo", GROUP_CHAT);
  ASSERT_EQ(found.size(), 1);
  EXPECT_FLOAT_EQ(found[0].score(), 44.5);
  ASSERT_EQ(found[0].matches_size(), 1);
  const Match& match = found[0].matches(0);
  EXPECT_EQ(match.type(), Match::TITLE);
  EXPECT_EQ(match.text(), "John Jones");
  // "John" and "Jones" both begin with "jo", so the one term of the query is listed once for each,
  // and the coverage is 2.
  EXPECT_EQ(Ids(match.query_terms().begin(), match.query_terms().end()),
            (Ids{"jo", "jo"}));
  EXPECT_EQ(match.query_coverage(), 2);
}

TEST_F(AutocompleteTest, FindsDocumentsByPeopleAndPhrases) {
  index_.AddUser(MakeUser(kUser, "Budget Ann"), PERSON, 0);
  Thread thread = MakeThread(kThread, "Budget report");
  auto* data = thread.mutable_search_data();
  // An editor without a user record must neither stop the indexing nor hide the editor after it.
  data->add_top_document_editors()->set_user_id("unknown");
  data->add_top_document_editors()->set_user_id(kUser);
  data->mutable_self_interaction()->set_last_opened_usec(kNow - kWeek);
  AddPhrase("budget 2024", 1, &thread);
  AddPhrase("BUDGET 2025", 1, &thread);
  index_.AddThread(thread);

  // Ann is an editor and not the author, so authors alone (2) don't lead to the document and
  // editors (3) do.
  EXPECT_EQ(Find("ann", DOCUMENT, 2), Ids());
  EXPECT_EQ(Find("ann", DOCUMENT, 3), Ids{kThread});
  EXPECT_EQ(Find("202", DOCUMENT, 3), Ids());
  // The three words come from three places: an editor's name, the title and a phrase. A document
  // matches when they cover the query together.
  EXPECT_EQ(Find("ann report 202", DOCUMENT, 4), Ids{kThread});

  const Entries found = Search("budget report", DOCUMENT, 4);
  ASSERT_EQ(found.size(), 1);
  // The document was opened exactly one kWeek before the clock's time, and the recency is then
  // exp(-1).
  EXPECT_FLOAT_EQ(found[0].features().opened_recency(), std::exp(-1));
  EXPECT_EQ(found[0].features().editor_score(), 0.25);
  // The phrases bring no word that the title does not have.
  ASSERT_EQ(found[0].matches_size(), 2);
  EXPECT_EQ(found[0].matches(0).text(), "Budget report");
  EXPECT_EQ(found[0].matches(1).text(), "Budget Ann");

  // Of two that bring the same word, the smaller text stays.
  const Entries phrases = Search("202", DOCUMENT, 4);
  // Smaller goes by bytes, not by the number in the text: "B" is 66 and "b" is 98, so "BUDGET
  // 2025" comes before "budget 2024". The scores are equal and don't decide.
  ASSERT_EQ(phrases[0].matches_size(), 1);
  EXPECT_EQ(phrases[0].matches(0).text(), "BUDGET 2025");

  // The query asks for contents: all types of matches count.
  proto::threads::ThreadQuery query;
  // Without a list of match types this field alone decides. With both null, "202" would have to be
  // in the title.
  query.add_has_child_contents();
  Results results;
  index_.Search("202", &results, DOCUMENT, 0, &query, nullptr);
  EXPECT_EQ(results.results_size(), 1);
}

TEST_F(AutocompleteTest, PhrasesThatShareAWordLoseItOneByOne) {
  Thread thread = MakeThread(kThread, "");
  AddPhrase("budget plan", 0.5, &thread);
  // Copied before the second phrase is added, so `thread` is the same document with "budget plan"
  // alone.
  Thread both = thread;
  AddPhrase("budget report", 0.5, &both);
  index_.AddThread(both);
  // Drops "budget report". The word "budget" must stay, since "budget plan" still holds it, while
  // "report" has lost its only phrase.
  index_.AddThread(thread);
  EXPECT_EQ(Find("budget", DOCUMENT, 4), Ids{kThread});
  EXPECT_EQ(Find("report", DOCUMENT, 4), Ids());
}

// The number of a dropped phrase is given to another in time. "grinning" is the
// first word of the index, that of the first emoji.
TEST_F(AutocompleteTest, ADroppedPhraseLeadsToNoOtherDocument) {
  Thread other = MakeThread("tttAA000002", "");
  AddPhrase("budget plan", 0.5, &other);
  index_.AddThread(other);
  index_.AddThread(other);  // the first sweep is past that word now
  Thread thread = MakeThread(kThread, "");
  AddPhrase("grinning cat", 0.5, &thread);
  index_.AddThread(thread);
  // Takes the phrase away again. From here on no document has the word "grinning", so a hit below
  // can only come through a number that was left behind. The emoji of that name don't disturb
  // this, as the mask admits documents only.
  index_.AddThread(MakeThread(kThread, ""));
  // Indexing the other document over and over gives the freed number time to be used again. The
  // search is repeated in each round because a wrong hit could come and go between rounds.
  for (int i = 0; i < 6000; ++i) {
    index_.AddThread(other);
    ASSERT_EQ(Find("grinning", DOCUMENT, 4), Ids()) << i;
  }
}

TEST_F(AutocompleteTest, AppliesTheOptionsOfTheMask) {
  index_.AddUser(MakeUser(kSelf, "Ann"), PERSON, 0);
  index_.AddUser(MakeUser(kUser, "Anna"), PERSON, 1);
  index_.AddThread(MakeThread(kThread, "Ann"));
  Workgroup workgroup;
  workgroup.set_id("joined");
  workgroup.set_name("Ann");
  // The member level is what makes the user part of a workgroup. The second one is the same record
  // under another id and without the level.
  workgroup.set_member_level(proto::teams::WorkgroupMemberEnum::MEMBER);
  index_.AddWorkgroup(workgroup);
  workgroup.set_id("foreign");
  workgroup.clear_member_level();
  index_.AddWorkgroup(workgroup);

  const uint32_t all = PERSON | DOCUMENT | WORKGROUP;
  // The user's own entry is left out unless SELF is in the mask. "Anna" is found too, since "ann"
  // begins it.
  EXPECT_EQ(Find("ann", PERSON), Ids{kUser});
  EXPECT_EQ(Find("ann", PERSON | SELF), (Ids{kSelf, kUser}));
  // WORKGROUP_FILTER drops "joined" and leaves the other kinds as they are. SELF is not set, so
  // kSelf is missing as well.
  EXPECT_EQ(Find("ann", all | WORKGROUP_FILTER),
            (Ids{"foreign", kThread, kUser}));
  // WITH_TABLE admits nothing but threads with a table: people and workgroups go too, and the
  // document has no table yet.
  EXPECT_EQ(Find("ann", all | WITH_TABLE), Ids());

  Document document;
  document.set_thread_id(kThread);
  document.mutable_table_metadatas()->add_metadatas();
  index_.AddDocument(document);
  EXPECT_EQ(Find("ann", all | WITH_TABLE), Ids{kThread});
  Ids with_tables;
  EXPECT_TRUE(
      index_.FilterThreadsWithTables({kUser, kThread, kSelf}, &with_tables));
  EXPECT_EQ(with_tables, Ids{kThread});
  // The entry for the table is still in the list, but a deleted one doesn't count, so the thread
  // loses its mark.
  document.mutable_table_metadatas()->mutable_metadatas(0)->set_deleted(true);
  index_.AddDocument(document);
  EXPECT_EQ(Find("ann", all | WITH_TABLE), Ids());

  // A title is no name.
  EXPECT_EQ(FindMatches("ann", DOCUMENT), Ids());
  EXPECT_EQ(FindMatches("ann", DOCUMENT | WORKGROUP), Ids{"ann"});

  // The empty query finds everything and has no options; a space is not empty.
  EXPECT_EQ(Find("", all | WITH_TABLE | WORKGROUP_FILTER).size(), 5u);
  // The five above are two users, two workgroups and the document, so the own user is counted even
  // without SELF. The limit holds for an empty query too.
  EXPECT_EQ(Find("", all, 1, 2).size(), 2u);
  EXPECT_EQ(Find(" ", all), Ids());
}

TEST_F(AutocompleteTest, APersonIsFoundOnce) {
  // The member names kUser, but no such user is indexed yet, so it is found under its own id.
  index_.AddCompanyMember(MakeMember("Zoe Smith", "z@acme.example"));
  EXPECT_EQ(Find("zoe", PERSON | COMPANY_MEMBER), Ids{"member"});
  // The member was found by name just now, yet an empty query doesn't list it.
  EXPECT_EQ(Find("", COMPANY_MEMBER), Ids());

  // As a user, once there is one: by the user's name, and the same address.
  index_.UpdateUser(MakeUser(kUser, "Zoe"));
  EXPECT_EQ(Find("zoe", PERSON | COMPANY_MEMBER), Ids{kUser});
  EXPECT_EQ(Find("zoe z@acme", PERSON), Ids{kUser});
  EXPECT_EQ(Find("smith", PERSON | COMPANY_MEMBER), Ids());
  // A new name makes the words of the entry anew, and those of the address must survive that.
  index_.UpdateUser(MakeUser(kUser, "Zora"));
  EXPECT_EQ(Find("z@acme", PERSON), Ids{kUser});
  // The member comes again after its user. It must not bring back an entry of its own, nor replace
  // "Zora" by the name in the member record.
  index_.AddCompanyMember(MakeMember("Zoe Smith", "z@acme.example"));
  EXPECT_EQ(Find("z@acme zora", PERSON | COMPANY_MEMBER), Ids{kUser});

  std::string id;
  // The look-up goes on knowing the member although searches show the user. It ends with the
  // removal below.
  EXPECT_TRUE(index_.GetCompanyMemberIdForUserId(kUser, &id));
  EXPECT_EQ(id, "member");
  CompanyMember removed = MakeMember("Zoe Smith", "z@acme.example");
  removed.set_level(proto::teams::CompanyMemberEnum::REMOVED);
  index_.AddCompanyMember(removed);
  EXPECT_FALSE(index_.GetCompanyMemberIdForUserId(kUser, &id));

  User robot = MakeUser(kUser, "Robot");
  robot.set_robot(true);
  index_.UpdateUser(robot);
  // The update with `robot` set leaves the entry as it was, so the old name still finds the user.
  EXPECT_EQ(Find("zora", PERSON), Ids{kUser});
}

TEST_F(AutocompleteTest, ContactsBringTheAffinityOfTheirUsers) {
  Contact contact;
  contact.set_id("contact");
  contact.set_user_id(kUser);
  contact.set_affinity(3);
  // The user is unknown, so there is nobody to show, but the affinity of 3 has to be remembered
  // for the update that follows.
  index_.AddContactWithoutUser(contact);
  EXPECT_EQ(Find("", PERSON), Ids());
  index_.UpdateUser(MakeUser(kUser, "Ann"));
  const Entries found = Search("ann", PERSON);
  ASSERT_EQ(found.size(), 1);
  // The feature is log(1 + affinity), here log(1 + 3).
  EXPECT_FLOAT_EQ(found[0].features().person_affinity(), std::log(4));

  std::string id = "old";
  EXPECT_FALSE(index_.GetContactIdForThreadId(kThread, &id));
  // A look-up that fails leaves the output alone.
  EXPECT_EQ(id, "old");
  contact.set_thread_id(kThread);
  // The newer affinity replaces the 3; the two are not added up, nor does the higher one win.
  contact.set_affinity(0.5);
  index_.AddContact(MakeUser(kUser, "Ann"), contact);
  EXPECT_TRUE(index_.GetContactIdForThreadId(kThread, &id));
  EXPECT_TRUE(index_.GetContactIdForUserId(kUser, &id));
  EXPECT_EQ(id, "contact");
  double affinity;
  EXPECT_TRUE(index_.GetAffinity(kUser, &affinity));
  EXPECT_EQ(affinity, 0.5);
}

TEST_F(AutocompleteTest, InvitedPeopleAreFoundByAddressUntilRemoved) {
  InvitedCompanyMember member;
  member.set_id("invited");
  member.mutable_provisioning_data()->add_emails("zoe@acme.example");
  index_.AddInvitedCompanyMember(member);
  // An address alone is not enough: only with is_lightweight_user set does the same record show
  // up.
  EXPECT_EQ(Find("zoe", INVITED_COMPANY_MEMBER), Ids());
  member.set_is_lightweight_user(true);
  index_.AddInvitedCompanyMember(member);
  const Entries found = Search("zoe", INVITED_COMPANY_MEMBER);
  ASSERT_EQ(found.size(), 1);
  EXPECT_EQ(found[0].score(), 0.7f);
  // The address is searched from its beginning, so its domain finds nothing.
  EXPECT_EQ(Find("acme", INVITED_COMPANY_MEMBER), Ids());
  EXPECT_EQ(Find("", INVITED_COMPANY_MEMBER), Ids());
  // The words of the old address have to go when the new ones come, or "zoe" would go on finding
  // this person.
  member.mutable_provisioning_data()->set_emails(0, "zora@acme.example");
  index_.AddInvitedCompanyMember(member);
  EXPECT_EQ(Find("zoe", INVITED_COMPANY_MEMBER), Ids());
  EXPECT_EQ(Find("zora", INVITED_COMPANY_MEMBER), Ids{"invited"});

  // Without a name the entry was hidden before.
  member.set_deleted(true);
  index_.AddInvitedCompanyMember(member);
  EXPECT_EQ(Find("zora", INVITED_COMPANY_MEMBER), Ids());
}

TEST_F(AutocompleteTest, WhatIsGoneIsNotFound) {
  // Adds a record, then the same record with one more field set, and expects it to vanish. `add`
  // is a pointer to the method for that kind, and each reason is a field in text form that is
  // merged into a copy.
  const auto expect_gone = [this](auto add, auto record, const Ids& reasons) {
    for (const std::string& reason : reasons) {
      SCOPED_TRACE(record.GetTypeName() + " " + reason);
      auto gone = record;
      gone.MergeFrom(Record<decltype(record)>(reason));
      constexpr uint32_t kKinds =
          PERSON | FOLDER | WORKGROUP | ELEMENT | INVITED_COMPANY_MEMBER;
      (index_.*add)(record);
      // One mask covers all kinds, and all records are called "Ann", so this 1 also shows that
      // nothing of the earlier cases is left. From the second reason on it shows that a record
      // comes back once the reason is gone.
      EXPECT_EQ(index_.CountMatches("ann", kKinds), 1);
      (index_.*add)(gone);
      EXPECT_EQ(index_.CountMatches("ann", kKinds), 0);
    }
  };
  expect_gone(&Autocomplete::UpdateUser, MakeUser(kUser, "Ann"),
              {"deleted: true", "disabled: true"});
  expect_gone(&Autocomplete::AddFolder, MakeFolder("folder", "Ann", ""),
              {"deleted: true", "inaccessible: true"});
  expect_gone(&Autocomplete::AddWorkgroup,
              Record<Workgroup>("id: 'workgroup' name: 'Ann'"),
              {"deleted: true", "disabled: true"});
  expect_gone(&Autocomplete::AddElementConfig,
              Record<ElementConfig>("id: 'element' name: 'Ann'"),
              {"deleted: true", "disabled: true"});
  expect_gone(
      &Autocomplete::AddInvitedCompanyMember,
      Record<InvitedCompanyMember>("id: 'invited' is_lightweight_user: true "
                                   "provisioning_data { name: 'Ann' }"),
      {"deleted: true", "level: REMOVED", "has_been_provisioned: true"});
}

TEST_F(AutocompleteTest, KindsOfTheSameNameHaveAnOrder) {
  index_.AddUser(MakeUser(kSelf, "Ann"), PERSON, 0);
  // Both are plain users; the affinity alone puts this one far ahead of "stranger" below.
  index_.AddUser(MakeUser("friend", "Ann"), PERSON, 1);
  index_.AddUser(MakeUser("stranger", "Ann"), PERSON, 0);
  index_.AddWorkgroup(Record<Workgroup>("id: 'workgroup' name: 'Ann'"));
  index_.AddFolder(MakeFolder("folder", "Ann", ""));
  index_.AddElementConfig(Record<ElementConfig>("id: 'element' name: 'Ann'"));
  index_.AddThread(MakeThread("document", "Ann"));
  index_.AddThread(MakeThread("channel", "Ann", ThreadEnum::CHANNEL));
  index_.AddThread(MakeThread("group", "Ann", ThreadEnum::GROUP_CHAT));
  index_.AddThread(MakeThread("chat", "Ann", ThreadEnum::TWO_PERSON_CHAT));
  // This member's user is kUser, who is not indexed here, so it stands for itself.
  index_.AddCompanyMember(MakeMember("Ann", ""));
  index_.AddInvitedCompanyMember(
      Record<InvitedCompanyMember>("id: 'invited' is_lightweight_user: true "
                                   "provisioning_data { name: 'Ann' }"));
  const auto known = Record<proto::users::AddressBookContact>(
      "id: 'known address' name: 'Ann' affinity: 0.5");
  const auto address =
      Record<proto::users::AddressBookContact>("id: 'address' name: 'Ann'");
  // The weaker one is added first, so the expected order cannot come from the order of adding.
  index_.AddAddressBookContacts({&address, &known});
  // The mask has every bit except the two that narrow a search, so SELF is in it and kSelf may
  // come first.
  EXPECT_EQ(Find("ann", ~(WITH_TABLE | WORKGROUP_FILTER)),
            (Ids{kSelf, "workgroup", "document", "channel", "friend", "group",
                 "folder", "chat", "stranger", "element", "member", "invited",
                 "known address", "address"}));
}

TEST_F(AutocompleteTest, ReplacedTemporaryIdsAreGone) {
  const std::string temp_folder = "temp:O1", temp_thread = "temp:A1";
  index_.AddFolder(MakeFolder(temp_folder, "Plans", "root"));
  index_.AddThread(MakeThread(temp_thread, "Plans"));
  index_.AddFolder(MakeFolder("fffAO000001", "Plans", "root,a"));
  Thread thread = MakeThread(kThread, "Plans");
  // The real thread names the temporary one it replaces, and adding it is enough to hide that. The
  // two checks that follow come before RemoveObjects for this reason.
  thread.set_temp_id(temp_thread);
  index_.AddThread(thread);
  EXPECT_EQ(Find("plans", DOCUMENT), Ids{kThread});
  EXPECT_EQ(Find("", DOCUMENT), Ids{kThread});
  // The folder needs this call. The thread is hidden already, and hiding it again must do no harm.
  index_.RemoveObjects({{temp_folder, "fffAO000001"}, {temp_thread, kThread}});

  // A name is found through its words and the empty query goes through the objects, so a hidden
  // object has to be missing from both.
  for (const std::string query : {"plans", ""}) {
    EXPECT_EQ(Find(query, FOLDER), Ids{"fffAO000001"});
    EXPECT_EQ(Find(query, DOCUMENT), Ids{kThread});
  }
  Ids folders;
  index_.GetFolderIds(&folders);
  EXPECT_EQ(folders, Ids{"fffAO000001"});
  // Both full paths, "root" and "root,a", begin with the same root, so the temporary folder would
  // still be listed if it had not been taken out.
  EXPECT_EQ(FolderIdsForRoot("root"), Ids{"fffAO000001"});
  double affinity;
  EXPECT_TRUE(index_.GetAffinity(temp_folder, &affinity));
}

// Whoever wrote a thread may have put the id of any other into it.
TEST_F(AutocompleteTest, OnlyTemporaryIdsAreReplaced) {
  index_.AddThread(MakeThread(kThread, "Plans"));
  Thread other = MakeThread("tttAA000002", "Plans");
  // This is an ordinary id, unlike "temp:A1" in the test before, so naming it must hide nothing.
  other.set_temp_id(kThread);
  index_.AddThread(other);
  EXPECT_EQ(Find("plans", DOCUMENT), (Ids{kThread, "tttAA000002"}));
}

TEST_F(AutocompleteTest, FoldersAreKnownUnderTheirPresentRoot) {
  // The root is what stands before the first comma, here "old". "b" is added before "a" to show
  // that the answer is sorted by id.
  index_.AddFolder(MakeFolder("b", "Plans", "old,x,b"));
  index_.AddFolder(MakeFolder("a", "Plans", "old"));
  EXPECT_EQ(FolderIdsForRoot("old"), (Ids{"a", "b"}));
  // A changed path has to take the folder out of its old root as well as put it into the new one.
  index_.AddFolder(MakeFolder("b", "Plans", "new,b"));
  EXPECT_EQ(FolderIdsForRoot("old"), Ids{"a"});
  EXPECT_EQ(FolderIdsForRoot("new"), Ids{"b"});

  Folder deleted = MakeFolder("b", "Plans", "new,b");
  deleted.set_inaccessible(true);
  index_.AddFolder(deleted);
  // The root "new" is still known, with no folders left. "none" was never a root, and its look-up
  // fails.
  EXPECT_EQ(FolderIdsForRoot("new"), Ids());
  Ids ids;
  EXPECT_FALSE(index_.GetFolderIdsForRoot("none", &ids));

  Folder personal = MakeFolder("p", "", "p");
  personal.set_folder_class(proto::folders::FolderEnum::PERSONAL);
  index_.AddFolder(personal);
  // The folder has no title. A personal one is found by the word "private" instead.
  EXPECT_EQ(Find("private", FOLDER), Ids{"p"});
  personal.set_id("s");
  personal.set_folder_class(proto::folders::FolderEnum::SIDEBAR);
  index_.AddFolder(personal);
  // The sidebar folder has the same full path "p", and yet it is not listed under that root.
  EXPECT_EQ(FolderIdsForRoot("p"), Ids{"p"});
}

TEST_F(AutocompleteTest, LooksUpLinks) {
  Thread thread = MakeThread(kThread, "Plans");
  thread.mutable_link_settings()->set_secret_path("view");
  thread.mutable_edit_link_settings()->set_secret_path("edit");
  thread.set_url_slug("slug");
  index_.AddThread(thread);
  Folder folder = MakeFolder("f", "Plans", "f");
  folder.mutable_link_settings()->set_secret_path("folder");
  // The same slug as the thread's. Threads and folders keep theirs apart, so neither look-up below
  // may answer with the other's id.
  folder.set_url_slug("slug");
  index_.AddFolder(folder);
  // Nothing is known under the path of a fragment that has none.
  proto::fragments::Fragment fragment = MakeThreadFragment("Plans");
  // The field is present but empty, which must not enter an empty key into the map.
  fragment.mutable_thread()->set_edit_secret_path("");
  index_.AddFragment(fragment, "all");

  std::string id;
  for (const std::string path : {"view", "edit"}) {
    EXPECT_TRUE(index_.GetIdForSecretPath(path, &id));
    EXPECT_EQ(id, kThread);
  }
  EXPECT_TRUE(index_.GetIdForThreadSlug("slug", &id));
  EXPECT_EQ(id, kThread);
  EXPECT_TRUE(index_.GetIdForSecretPath("folder", &id));
  EXPECT_TRUE(index_.GetIdForFolderSlug("slug", &id));
  EXPECT_EQ(id, "f");
  EXPECT_FALSE(index_.GetIdForSecretPath("", &id));
}

TEST_F(AutocompleteTest, AThreadIsShownWhileItHasASource) {
  index_.AddThread(MakeThread(kThread, "Stored"));
  proto::fragments::Fragment fragment = MakeThreadFragment("Summary");
  // The stored thread has no version, so the fragment with its 5 is the newer one and its title
  // takes over.
  fragment.set_updated_usec(5);
  fragment.mutable_thread()->set_secret_path("link");
  fragment.mutable_thread()->set_score(2);
  index_.AddFragment(fragment, "a");
  index_.AddFragment(fragment, "b");
  const Entries found = Search("summary", DOCUMENT);
  ASSERT_EQ(found.size(), 1);
  EXPECT_EQ(found[0].type(), THREAD_FRAGMENT);
  EXPECT_EQ(found[0].object_type(), DOCUMENT);
  EXPECT_EQ(found[0].title(), "Summary");
  EXPECT_EQ(found[0].secret_path(), "link");
  // The score of the fragment serves as the affinity: log(1 + 2).
  EXPECT_FLOAT_EQ(found[0].features().thread_affinity(), std::log(3));

  // What a notice of removal says of the thread does not matter.
  proto::fragments::Fragment notice;
  notice.set_id(kThread);
  notice.set_deleted(true);
  notice.set_updated_usec(9);
  index_.AddFragment(notice, "a");
  Thread deleted = MakeThread(kThread, "");
  // Both removals carry a version above the 5 and no title. Collection "b" still holds the
  // fragment, so its title has to stay searchable.
  deleted.set_updated_usec(9);
  deleted.set_deleted(true);
  index_.AddThread(deleted);
  EXPECT_EQ(Find("summary", DOCUMENT), Ids{kThread});

  // Nor does its version.
  notice.clear_updated_usec();
  // Without a version this notice looks older than the fragment. It has to count all the same, as
  // it takes away the last source.
  index_.AddFragment(notice, "b");
  EXPECT_EQ(Find("summary", DOCUMENT), Ids());
  EXPECT_EQ(Find("", DOCUMENT), Ids());

  Thread stored = MakeThread(kThread, "Again");
  index_.AddThread(stored);
  EXPECT_EQ(Find("", DOCUMENT), Ids()) << "older than what was shown";
  // 6 is above the 5 that was shown last. The 9 of the removals must not have raised that bar, or
  // this thread would stay hidden.
  stored.set_updated_usec(6);
  index_.AddThread(stored);
  EXPECT_EQ(Find("again", DOCUMENT), Ids{kThread});
}

TEST_F(AutocompleteTest, ARecordIsShownWhileAFragmentHoldsIt) {
  proto::fragments::Fragment fragment;
  fragment.set_id(kRecord);
  fragment.mutable_tavrel_record()->set_id("00001");
  fragment.mutable_tavrel_record()->set_name("Acme");
  index_.AddFragment(fragment, "a");
  index_.AddFragment(fragment, "b");
  // The notice of removal has only the fragment's id, "tr:00001". The record goes by "00001", so
  // the index must have kept which record the fragment brought.
  fragment.clear_tavrel_record();
  fragment.set_deleted(true);
  index_.AddFragment(fragment, "a");
  const Entries found = Search("acme", TAVREL_RECORD);
  ASSERT_EQ(found.size(), 1);
  EXPECT_EQ(found[0].id(), "00001");
  EXPECT_EQ(found[0].title(), "Acme");
  EXPECT_EQ(found[0].object_type(), TAVREL_RECORD);
  // "b" was the last collection with the fragment, so the record goes with it.
  index_.AddFragment(fragment, "b");
  EXPECT_EQ(Find("acme", TAVREL_RECORD), Ids());
}

TEST_F(AutocompleteTest, OddNumbersOfTheServerSpoilNoRanking) {
  // Nobody's name has a word, so the share of matched words has no divisor.
  index_.AddUser(MakeUser(kUser, "!!!"), PERSON, 0);
  // Gives the user the words of an address, though the name has none. The author can then be
  // matched by "zoe" while the number of words in the name is 0.
  index_.AddCompanyMember(MakeMember("", "zoe@acme.example"));
  Thread thread = MakeThread(kThread, "");
  thread.set_author_id(kUser);
  index_.AddThread(thread);
  const Entries by_author = Search("zoe", DOCUMENT, 2);
  ASSERT_EQ(by_author.size(), 1);
  EXPECT_EQ(by_author[0].features().author_score(), 1);

  constexpr double kNan = std::numeric_limits<double>::quiet_NaN();
  // log(1 + affinity) is minus infinity for -1 and no number for -2, -3 and NaN. NaN compares
  // false with everything, which would break the order that a sort relies on.
  const double affinities[] = {-2, 1, kNan, 2, -3, 3, -1};
  for (int i = 0; i < 7; ++i) {
    Thread chat = MakeThread(std::to_string(i), "Chat", ThreadEnum::CHANNEL);
    chat.set_affinity(affinities[i]);
    auto* self = chat.mutable_search_data()->mutable_self_interaction();
    // The distance from kNow to the smallest int64_t does not fit into an int64_t, so a plain
    // subtraction would overflow.
    self->set_last_opened_usec(std::numeric_limits<int64_t>::min());
    index_.AddThread(chat);
  }
  // 3, 2 and 1 lead and -1 follows. The three without a usable logarithm come last, in the order
  // of their ids.
  EXPECT_EQ(Find("chat", CHANNEL), (Ids{"5", "3", "1", "6", "0", "2", "4"}));
  // A search with a limit must pick the same front as the full ranking.
  EXPECT_EQ(Find("chat", CHANNEL, 1, 2), (Ids{"5", "3"}));
}

TEST_F(AutocompleteTest, SearchesWhileDocumentsChange) {
  const Ids words = {"budget", "plan", "report", "summary"};
  constexpr int kThreads = 20;
  const auto add_documents = [&](int round) {
    for (int i = 0; i < kThreads; ++i) {
      Thread thread = MakeThread(std::to_string(i), "");
      for (size_t j = 0; j < words.size(); ++j) {
        // Each word begins one phrase in every round, while its partner changes: "budget" goes
        // with "budget" in round 0 and with "plan" in round 1. Phrases are thus dropped and added
        // all the time, yet each document keeps all four words. The scores run from 0 to 4 and
        // shift with the round, so the ranking changes too.
        AddPhrase(words[j] + " " + words[(j + round) % words.size()],
                  static_cast<float>((i + round) % 5), &thread);
      }
      index_.AddThread(thread);
    }
  };
  add_documents(0);
  std::atomic<bool> is_done = false;
  std::vector<std::thread> searches;
  for (int i = 0; i < 3; ++i) {
    // `i` is captured by value because the loop goes on changing it while the thread runs. What is
    // captured by reference outlives the threads, as they are joined below.
    searches.emplace_back([&, i] {
      while (!is_done) Find(words[i], DOCUMENT, 4, 5);
    });
  }
  for (int round = 1; round < 100; ++round) add_documents(round);
  // Must come before the joins, since the searches run until they see it.
  is_done = true;
  for (std::thread& search : searches) search.join();
  for (const std::string& word : words) {
    // The answers during the changes are not checked, as they depend on timing. Afterwards each
    // word has to find all 20 documents again.
    EXPECT_EQ(Find(word, DOCUMENT, 4).size(), kThreads);
  }
}

}  // namespace
}  // namespace syncer
