/*
 * Checks what a start does to a store and to the data in memory. The tests fill a TestDatabase
 * through Apply, reopen it with Open and call Start, then look at log lines, stored keys or search
 * answers. The first three cover the one-time upgrades: done once, done again after a failure, and
 * done on a store with outdated entries. The last two compare what a start builds in memory with
 * what is expected, or with what the same records gave as they arrived one by one.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "autocomplete.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/preferences.h"
#include "syncer/core/types/type.h"
#include "testing/full_disk.h"
#include "testing/log_lines.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

// Parcels come first, so their mark is written before Initialize runs any upgrade.
bool Start(const TestDatabase& database) {
  database->EnableThumbnailParcels();
  return database->Initialize();
}

// Answers the rest of each matching line: for "Updating indexes " the line "Updating indexes
// THREAD/" gives "THREAD/". The order of the log is kept, which the tests rely on for the order of
// the steps.
std::vector<std::string> LinesThatBegin(const LogLines& log,
                                        const std::string& begin) {
  std::vector<std::string> lines;
  for (const std::string& line : log.Of(LogMessage::INFO)) {
    // Searching backwards from position 0 can match only at the very start of the line.
    if (line.rfind(begin, 0) == 0) lines.push_back(line.substr(begin.size()));
  }
  return lines;
}

TEST(Start, DoesEachUpgradeOnce) {
  // Marks hold the time at which they were made, so a settable clock makes their values known.
  SettableClock clock(1'700'000'000'000'000);
  TestDatabase database;
  {
    const LogLines log;
    ASSERT_TRUE(Start(database));
    const auto indexes = LinesThatBegin(log, "Updating indexes ");
    // Of the twelve index upgrades two are not due in a new database: THREAD_MEMBER needs the mark
    // of its version 1, and the one for all MESSAGE indexes needs replies to be on.
    ASSERT_EQ(indexes.size(), 10u);
    EXPECT_EQ(indexes.front(), "THREAD/");
    EXPECT_EQ(indexes.back(), "MESSAGE/top-level");
    // THREAD_MEMBER stands here once although two steps can resync it: the step for all members
    // also sets the mark of the step for robots.
    EXPECT_EQ(LinesThatBegin(log, "Forcing resync for "),
              (std::vector<std::string>{"COMPANY", "USER_REQUEST",
                                        "FOLDER_MEMBER", "WORKGROUP_MEMBER",
                                        "FOLDER", "THREAD", "THREAD_MEMBER"}));
  }
  // An empty prefix reads the whole store, so this also shows that a first start leaves nothing
  // but marks.
  const auto stored = database.Read("");
  std::string names;
  for (const auto& [key, value] : stored) {
    EXPECT_EQ(value, "1700000000000000") << key;
    // Drops the part up to the first slash, which leaves the bare name of the preference.
    names += key.substr(key.find('/') + 1) + "\n";
  }
  EXPECT_EQ(names,
            "installed_usec\n"
            "local_document_snapshots_prelaunch_purge\n"
            "parcels_initialized\n"
            "perform_index_upgrade_COMPANY_3\n"
            "perform_index_upgrade_COMPANY_MEMBER_2\n"
            "perform_index_upgrade_CONTACT_6\n"
            "perform_index_upgrade_FOLDER_8\n"
            "perform_index_upgrade_FOLDER_OBJECT_7\n"
            "perform_index_upgrade_INVITED_COMPANY_MEMBER_2\n"
            "perform_index_upgrade_MESSAGE_top-level_1\n"
            "perform_index_upgrade_THREAD_11\n"
            "perform_index_upgrade_WORKGROUP_12\n"
            "perform_index_upgrade_WORKGROUP_MEMBER_9\n"
            "resync_folder_members\n"
            "resync_folders_for_company_stub\n"
            "resync_robot_thread_members\n"
            "resync_thread_members3\n"
            "resync_threads_3\n"
            "resync_wg_members\n"
            "upgrade_companies_intercept_public_sharing2\n"
            "user_requests\n");

  // A mark written again would now carry a later time and fail the last comparison.
  clock.Advance(60);
  database.Open();
  const LogLines log;
  ASSERT_TRUE(Start(database));
  EXPECT_EQ(LinesThatBegin(log, "Updating").size(), 0u);
  EXPECT_EQ(LinesThatBegin(log, "Forcing").size(), 0u);
  EXPECT_EQ(LinesThatBegin(log, "Downloading").size(), 0u);
  // This setting lives in memory and has to be made at each start, unlike the cleanup that goes
  // with it.
  EXPECT_TRUE(database->storage()->thumbnail_parcels_enabled());
  EXPECT_EQ(database.Read(""), stored);
}

TEST(Start, DoesAFailedUpgradeAgain) {
  TestDatabase database;
  ASSERT_TRUE(
      database.Apply("payloads { threads { id: 'tttAA000001' sequence: 1"
                     "  part_checksum: 5 inbox_position: 3 } }",
                     Source::PARTIAL));
  database.Open();
  {
    // The room for marks matters: a mark set in spite of the failed step would fit in and be found
    // below.
    const FullDisk full_disk(200);  // two marks fit in, a list does not
    EXPECT_FALSE(Start(database));
  }
  // THREAD is the first index upgrade. Its failure ends PerformUpgrades at once, so neither it nor
  // a later one has a mark.
  EXPECT_EQ(database.Read("preference/perform_").size(), 0u);
  EXPECT_TRUE(Start(database));
  // As many marks as the first test lists by name, so the second start went through all the steps.
  EXPECT_EQ(database.Read("preference/").size(), 21u);
}

// What an older engine left behind.
TEST(Start, BringsAnOlderDatabaseUpToDate) {
  TestDatabase database;
  // The 5s serve as witnesses: a resync replaces them with CHECKSUM_MARKER_, so a 5 that is still
  // there tells of a record left alone.
  const std::string record = "sequence: 1 part_checksum: 5 modality: 5 ";
  ASSERT_TRUE(database.Apply(
      "payloads { min_updated_usec: 1"
      "  threads { id: 'tttAA000001' inbox_position: 3 " +
          record +
          "}"
          "  thread_members { id: 'mmmAF000001' root_id: 'tttAA000001'"
          "    thread_id: 'tttAA000001' user_id: 'uuuAE000002' " +
          record +
          "}"
          "  thread_members { id: 'mmmAF000002' root_id: 'tttAA000001'"
          "    thread_id: 'tttAA000001' user_id: 'uuuAE000003' robot: true " +
          record +
          "}"
          "  messages { id: 'nnnAD000001' root_id: 'tttAA000001' created_usec: "
          "7"
          "    type: MESSAGE thread_id: 'tttAA000001' " +
          record +
          "}"
          "  messages { id: 'nnnAD000002' root_id: 'tttAA000001' created_usec: "
          "8"
          "    type: MESSAGE thread_id: 'tttAA000001' annotation {} " +
          record +
          "}"
          "  tavrel_record_views { root_id: 'tttAA000001'"
          "    id: 'tr-v:organization000/object_record00/uuuAE000001/"
          "tttAA000001' " +
          record + "}}",
      Source::PARTIAL));
  // Taken before anything is spoiled, as the state that the upgrades and the rebuild have to reach
  // again.
  const auto indexes = database.Read("index/");
  const auto threads = database.Read("index/Thread/");
  // The only top-level entry is for the message created at 7. The one created at 8 has an
  // annotation, and AddTopLevelMessage passes over it.
  const std::string top_level =
      Index::MakeKey("Message/top-level/tttAA000001",
                     EncodeOrderedInt64(7, false), "nnnAD000001");
  ASSERT_TRUE(indexes.count(top_level));
  // Upgrades clear by name with the slash, as in "Thread/", so this entry is not among those
  // cleared for THREAD.
  ASSERT_EQ(database.Read("index/ThreadRecordView/").size(), 1u);
  db::DB* const db = database->storage()->db();
  // Gives each entry a twin that no record accounts for. Writing the entries anew would not remove
  // it; only clearing the index first does.
  for (const auto& [key, value] : indexes) db->Put(key + "stale", "");
  db->Put(top_level, "");
  // Makes HasIndexedThreadMembers answer true, so the upgrade of THREAD_MEMBER to version 2
  // becomes due.
  db->Put("preference/perform_index_upgrade_THREAD_MEMBER_1", "1");
  // With all members marked as done, only the separate step for robots is left to run.
  db->Put("preference/resync_thread_members3", "1");

  ASSERT_TRUE(Start(database));
  const auto modality = [&](const char* id) {
    return database->LoadObject<ThreadMember>(id)->modality();
  };
  // The first member is no robot and keeps its 5, while the second was selected by the robot step.
  EXPECT_EQ(modality("mmmAF000001"), 5u);
  EXPECT_EQ(modality("mmmAF000002"), CHECKSUM_MARKER_);
  // The resync of threads has no selection, so it reaches this one as well.
  EXPECT_EQ(database->LoadObject<Thread>("tttAA000001")->part_checksum(),
            CHECKSUM_MARKER_);
  EXPECT_NE(
      database->preferences()->Get("perform_index_upgrade_THREAD_MEMBER_2"),
      "");
  // LoadObjects sets this mark only where Empty() holds, which is not so for this store.
  EXPECT_EQ(database->preferences()->Get("installed_usec"), "");
  EXPECT_EQ(database.Read("index/Thread/"), threads);
  EXPECT_EQ(database.Read("index/Message/top-level/").size(), 1u);

  // All types at once give the same again.
  ASSERT_TRUE(database->RebuildIndexes(nullptr));
  // Covers the indexes that no due upgrade touched, whose stale twins were still there until the
  // rebuild.
  EXPECT_EQ(database.Read("index/"), indexes);
}

// Each person stands for one path through IndexUsers: Ada has a live contact, Ben only a deleted
// one, and Cleo is deleted herself. The fragment belongs to a collection stored in parts.
TEST(Start, MakesPeopleAndFragmentsSearchable) {
  TestDatabase database;
  const std::string record = "sequence: 1 part_checksum: 5 ";
  ASSERT_TRUE(database.Apply(
      "payloads {"
      "  users { id: 'uuuAE000002' name: 'Ada' " +
          record +
          "}"
          "  users { id: 'uuuAE000003' name: 'Ben' " +
          record +
          "}"
          "  users { id: 'uuuAE000004' name: 'Cleo' deleted: true " +
          record +
          "}"
          "  contacts { id: 'cccAJ000002' user_id: 'uuuAE000002' affinity: 0.5"
          "    root_id: 'uuuAE000001' " +
          record +
          "}"
          "  contacts { id: 'cccAJ000003' user_id: 'uuuAE000003' affinity: 0.5"
          "    root_id: 'uuuAE000001' deleted: true " +
          record +
          "}"
          "  fragment_collections { id: 'TavrelRecord/all' "
          "collection_extra_id: 'x'"
          "    fragments { id: 'tr:1' tavrel_record { id: 'tr:1' name: 'Deal' "
          "} } }"
          "}",
      Source::PARTIAL));
  // Makes the answers come from the start's own indexing of stored records, not from what Apply
  // did in memory.
  database.Open();
  ASSERT_TRUE(Start(database));

  Autocomplete* const autocomplete = database->autocomplete();
  const auto count = [&](const char* query, uint32_t mask) {
    return autocomplete->CountMatches(query, mask);
  };
  std::string contact_id;
  EXPECT_EQ(count("Ada", proto::autocomplete::PERSON), 1);
  EXPECT_TRUE(autocomplete->GetContactIdForUserId("uuuAE000002", &contact_id));
  // With his contact deleted, Ben is added as a plain user: he is found as a person, but no
  // contact id leads to him.
  EXPECT_EQ(count("Ben", proto::autocomplete::PERSON), 1);
  EXPECT_FALSE(autocomplete->GetContactIdForUserId("uuuAE000003", &contact_id));
  EXPECT_EQ(count("Cleo", proto::autocomplete::PERSON), 0);
  // The name in the fragment's key is "TavrelRecord/all/x", which IndexFragments turns back into
  // "TavrelRecord/all".
  EXPECT_EQ(count("Deal", proto::autocomplete::TAVREL_RECORD), 1);

  // The fragment was listed under its collection's own id: when that withdraws
  // it, it goes.
  ASSERT_TRUE(database.Apply(
      "payloads { fragment_collections { id: 'TavrelRecord/all'"
      "  collection_extra_id: 'x' fragments { id: 'tr:1' deleted: true"
      "    tavrel_record { id: 'tr:1' name: 'Deal' } } } }",
      Source::PARTIAL));
  EXPECT_EQ(count("Deal", proto::autocomplete::TAVREL_RECORD), 0);
}

// What the data in memory answers about people.
std::map<std::string, std::string> AnswersAboutPeople(
    const TestDatabase& database) {
  // Keyed by the question, so that a failed comparison names what was answered differently.
  std::map<std::string, std::string> answers;
  for (const char* query : {"", "ann", "ben", "cleo", "dora", "work"}) {
    proto::autocomplete::Results results;
    database->autocomplete()->Search(
        query, &results,
        proto::autocomplete::PERSON | proto::autocomplete::COMPANY_MEMBER, 0,
        nullptr, nullptr);
    // Creates the entry even if nothing is found, so an empty answer is compared like any other.
    std::string& found = answers["search for '" + std::string(query) + "'"];
    for (const auto& result : results.results()) {
      for (const auto& entry : result.entries()) {
        // With the score and in the order of the results, a mere change in ranking counts as a
        // difference too.
        found += entry.id() + ":" + std::to_string(entry.score()) + " ";
      }
    }
  }
  // Covers the user himself as 1 and the four people as 2 to 5. Nobody has the user id that ends
  // in 6, but Ann's second contact has that chat.
  for (int i = 1; i <= 6; ++i) {
    const std::string user = "uuuAE00000" + std::to_string(i);
    database->autocomplete()->GetContactIdForUserId(
        user, &answers["contact of " + user]);
    database->autocomplete()->GetContactIdForThreadId(
        "tttAA00000" + std::to_string(i), &answers["contact in chat " + user]);
    database->autocomplete()->GetCompanyMemberIdForUserId(
        user, &answers["company member " + user]);
    database->local_indexes()->GetWorkgroupMemberId(
        user, &answers["workgroup member " + user]);
  }
  // The address book's indexes are included because a start fills them in a step of its own, after
  // autocomplete.
  for (const char* name :
       {"Contact/site", "Contact/sharing", "AddressBookContact/site",
        "AddressBookContact/affinity"}) {
    std::vector<std::string> ids;
    database->local_indexes()->ReadIndex(name, &ids);
    for (const std::string& id : ids) answers[name] += id + " ";
  }
  return answers;
}

// Some records come in two versions, of which the older may come last.
TEST(Start, AnswersAsBeforeInWhateverOrderRecordsCame) {
  // Each record is left without its closing brace: the loop below adds the root id, the checksum
  // and the brace.
  std::vector<std::string> records = {
      "users { id: 'uuuAE000001' name: 'Me' company_id: 'cccAc000001'"
      "  company_data { id: 'cccAc000001' } sequence: 1",
      "companies { id: 'cccAc000001' domain: 'work.example' sequence: 1",
      "companies { id: 'cccAc000001' domain: 'work.test' sequence: 2",
      "service_imports { id: 'iiiAZ000001' sequence: 1"
      "  contacts { name: 'Eve' emails: 'eve@work.test' }"
      "  contacts { name: 'Fay' emails: 'fay@home.test' }",
      // Ann is a user, Ben a disabled one, Cleo none; Dora was deleted.
      "users { id: 'uuuAE000002' name: 'Ann' sequence: 1",
      "users { id: 'uuuAE000002' name: 'Anna' sequence: 2",
      "users { id: 'uuuAE000003' name: 'Ben' disabled: true sequence: 1",
      "users { id: 'uuuAE000005' name: 'Dora' deleted: true sequence: 1",
      "contacts { id: 'cccAJ000006' user_id: 'uuuAE000002' deleted: true"
      "  affinity: 4 thread_id: 'tttAA000006' sequence: 2",
      "contacts { id: 'cccAJ000006' user_id: 'uuuAE000002' affinity: 4"
      "  thread_id: 'tttAA000006' sequence: 1",
  };
  const char* const names[] = {"Ann", "Ben", "Cleo", "Dora"};
  for (int i = 2; i <= 5; ++i) {
    const std::string number = std::to_string(i);
    const std::string user = " user_id: 'uuuAE00000" + number + "' sequence: ";
    // Affinity equals the person's number, from 2 for Ann to 5 for Dora, so no two of these
    // contacts tie.
    records.push_back("contacts { id: 'cccAJ00000" + number +
                      "' affinity: " + number + " thread_id: 'tttAA00000" +
                      number + "'" + user + "1");
    records.push_back("company_members { id: 'mmmAd00000" + number +
                      "' company_id: 'cccAc000001' name: '" + names[i - 2] +
                      "' email_address: 'a" + number + "@work.test'" + user +
                      "1");
    // A second, removed membership of the same user: whichever comes last, the answer has to be
    // the same after a restart.
    records.push_back("company_members { id: 'mmmAd00001" + number +
                      "' company_id: 'cccAc000001' level: REMOVED" + user +
                      "1");
    records.push_back("workgroup_members { id: 'mmmAS00000" + number + "'" +
                      user + "1");
    records.push_back("workgroup_members { id: 'mmmAS00001" + number + "'" +
                      user + "1");
    // Withdraws the membership just above with a higher sequence. After shuffling, the older
    // version may arrive when the newer one is already stored.
    records.push_back("workgroup_members { id: 'mmmAS00001" + number +
                      "' level: REMOVED" + user + "2");
  }
  // The default seed gives the same sequence of random numbers at each run, so a failure can be
  // repeated.
  std::mt19937 random;
  for (int round = 0; round < 25; ++round) {
    std::shuffle(records.begin(), records.end(), random);
    TestDatabase database;
    // The store is still empty here, so all people reach memory through Apply, one record at a
    // time.
    ASSERT_TRUE(Start(database));
    // Printed when the answers differ, to show which order of arrival led to it.
    std::string order;
    for (const std::string& record : records) {
      order += record + " }\n";
      ASSERT_TRUE(database.Apply("payloads { " + record +
                                     " root_id: 'uuuAE000001' part_checksum: 5 "
                                     "} }",
                                 Source::PARTIAL));
    }
    const auto before = AnswersAboutPeople(database);
    // Guards against comparing two empty sets of answers. Cleo has no user record, so she is found
    // only through her other records.
    EXPECT_NE(before.at("search for 'cleo'"), "");
    database.Open();
    ASSERT_TRUE(Start(database));
    // The first answers grew from single updates, the second from everything read at once by a
    // start.
    ASSERT_EQ(before, AnswersAboutPeople(database)) << order;
  }
}

}  // namespace
}  // namespace syncer
