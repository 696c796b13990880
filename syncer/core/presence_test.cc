/*
 * Feeds made-up session and presence reports to one Presence and checks its answers as time
 * passes. A settable clock stands in for the real one, so the limits of 20, 60 and 300 seconds are
 * met to the second. Report sends one payload and returns the ids that Changes gathered from it,
 * while ActiveUsers reads the index of threads and folders. State carries over between the steps
 * of a test, so their order matters.
 */
#include "syncer/core/presence.h"

#include <gtest/gtest.h>

#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/changes.h"

namespace syncer {
namespace {

constexpr char kOwnId[] = "uuuAE000001";
constexpr char kAnna[] = "uuuAE000002";
constexpr char kThread[] = "tttAA000001";
constexpr char kOtherThread[] = "tttAA000002";

class PresenceTest : public testing::Test {
 protected:
  // Milliseconds, the unit of the reports, from a clock that counts microseconds.
  static int64_t Now() { return timestamp() / 1000; }

  // A report of a window that is in use.
  static Session MakeSession(const std::string& user_id,
                             const std::string& session_id,
                             const std::string& thread_id) {
    Session session;
    session.set_user_id(user_id);
    session.set_session_id(session_id);
    session.set_thread_id(thread_id);
    session.set_active(true);
    session.set_active2(true);
    session.set_now(Now());
    return session;
  }

  // Answers the ids that the editor is told of.
  std::vector<std::string> Report(const std::vector<Session>& sessions,
                                  const std::vector<UserPresence>& users = {}) {
    Payload payload;
    for (const Session& session : sessions) *payload.add_sessions() = session;
    for (const UserPresence& user : users) {
      *payload.add_presence_updates() = user;
    }
    // A new object for each payload, so the ids returned belong to this report alone.
    Changes changes(Changes::SERVER);
    presence_.UpdateFromPayload(payload.sessions(), payload.presence_updates(),
                                &changes);
    return PresenceIds(changes);
  }

  static std::vector<std::string> PresenceIds(const Changes& changes) {
    ChangesData data;
    changes.Serialize(&data);
    return {data.presence_ids().begin(), data.presence_ids().end()};
  }

  std::set<std::string> ActiveUsers(const std::string& object_id) {
    std::set<std::string> users;
    presence_.GetActiveUsers(object_id, &users);
    return users;
  }

  // The factor is 64 bits wide because the product, in microseconds, does not fit an int.
  SettableClock clock_{1700000000 * int64_t{1000000}};
  Presence presence_{kOwnId};
};

TEST_F(PresenceTest, SomebodyElseIsOnTheThread) {
  Report({MakeSession(kOwnId, "1", kThread)});
  // The only window on the thread is the user's own, a count of 1, which is not more than one.
  EXPECT_FALSE(presence_.HasActiveSession(kThread));
  Report({MakeSession(kOwnId, "2", kThread)});
  EXPECT_TRUE(presence_.HasActiveSession(kThread));
  // The second window moves away, which leaves one own window on the first thread. On the other
  // thread it is Anna who counts, not the number of own windows.
  Report({MakeSession(kOwnId, "2", kOtherThread),
          MakeSession(kAnna, "3", kOtherThread)});
  EXPECT_FALSE(presence_.HasActiveSession(kThread));
  EXPECT_TRUE(presence_.HasActiveSession(kOtherThread));
  // Presence ends at 20 seconds: a report of age 19 counts, and one second later it does not.
  clock_.Advance(19);
  EXPECT_TRUE(presence_.HasActiveSession(kOtherThread));
  clock_.Advance(1);
  EXPECT_FALSE(presence_.HasActiveSession(kOtherThread));
}

TEST_F(PresenceTest, ASessionThatMovesLeavesItsThread) {
  Report({MakeSession(kAnna, "1", kThread)});
  const std::vector<std::string> told =
      Report({MakeSession(kAnna, "1", kOtherThread)});
  // The second report names only the new thread, yet the one that was left is told too.
  EXPECT_EQ(told, (std::vector<std::string>{kAnna, kThread, kOtherThread}));
  EXPECT_TRUE(ActiveUsers(kThread).empty());
  EXPECT_EQ(ActiveUsers(kOtherThread), std::set<std::string>{kAnna});

  // Of two windows on one thread the newer report counts.
  clock_.Advance(15);
  Session old = MakeSession(kAnna, "2", kOtherThread);
  // This report is 19 seconds old and comes last in the payload, so it would win if the order
  // decided. After 15 more seconds it is 34 seconds old, while the newer one is 15 and keeps Anna
  // on the thread.
  old.set_now(Now() - 19000);
  Report({MakeSession(kAnna, "1", kOtherThread), old});
  clock_.Advance(15);
  EXPECT_EQ(ActiveUsers(kOtherThread), std::set<std::string>{kAnna});
}

TEST_F(PresenceTest, StaleSessionsAreForgottenEveryFewSeconds) {
  const Session session = MakeSession(kAnna, "1", kThread);
  Report({session});
  clock_.Advance(58);
  // At 58 seconds the session is not stale yet and stays. The next sweep can come at 63.
  Report({});  // sweeps
  // Now 61 seconds have passed: the session is stale, but the sweep is not due for another two.
  clock_.Advance(3);
  // Told, but neither stored nor swept.
  EXPECT_EQ(Report({session}), (std::vector<std::string>{kAnna, kThread}));
  EXPECT_TRUE(Report({}).empty());
  // The system's clock does not hold up a sweep.
  clock_.SetWall(timestamp() - 1000000);
  clock_.Advance(2);
  EXPECT_EQ(Report({}), (std::vector<std::string>{kAnna, kThread}));
  // The session was erased by the sweep before, so there is nothing left to tell.
  EXPECT_TRUE(Report({}).empty());

  // Built anew, because the first session carries a time that is stale by now and would not be
  // stored.
  Report({MakeSession(kAnna, "1", kThread)});
  Changes changes(Changes::EDITOR);
  presence_.ClearSessions(&changes);
  EXPECT_EQ(PresenceIds(changes), (std::vector<std::string>{kAnna, kThread}));
  EXPECT_TRUE(ActiveUsers(kThread).empty());
}

TEST_F(PresenceTest, TellsWhoWritesAMessage) {
  Session exact = MakeSession(kAnna, "1", kThread);
  // The entry looked for stands second, so the whole list has to be read.
  exact.set_messaging("x,t1-1500");
  Session longer = MakeSession("uuuAE000003", "1", kThread);
  // Begins with the same two characters as "t1" but is another name.
  longer.set_messaging("t10-5");
  Session half_active = exact;
  half_active.set_user_id("uuuAE000004");
  // Keeps active2 and the same messaging text, so only the missing active flag can leave this user
  // out.
  half_active.set_active(false);
  Report({exact, longer, half_active});
  std::map<std::string, int64_t> users;
  presence_.GetMessagingUsers("t1", &users);
  EXPECT_EQ(users, (std::map<std::string, int64_t>{{kAnna, 1500}}));
}

TEST_F(PresenceTest, SummarizesAUser) {
  // The signed-in user is online before any report has come in.
  EXPECT_TRUE(presence_.IsUserOnline(kOwnId));
  EXPECT_FALSE(presence_.IsUserOnline(kAnna));

  Session phone = MakeSession(kAnna, "1", kThread);
  phone.set_device(proto::http::Device::IPHONE);
  phone.set_mode(Session::DOCUMENT_MODE);
  phone.set_document_id("d1");
  Session desk = phone;
  desk.set_session_id("2");
  desk.set_device(proto::http::Device::WINDOWS);
  desk.set_editing(true);
  desk.set_document_id("d2");
  UserPresence reachable;
  reachable.set_user_id(kAnna);
  // The two moments differ so that the last check can show that the later one is taken.
  reachable.set_last_active(Now() - 5000);
  reachable.set_last_reachable(Now());
  EXPECT_EQ(Report({}, {reachable}), std::vector<std::string>{kAnna});
  Report({phone});
  PresenceSummary summary;
  presence_.GetPresenceSummary(kAnna, &summary);
  EXPECT_EQ(summary.device, proto::http::Device::IPHONE);
  Session left = phone;  // back in the folder
  left.set_session_id("3");
  left.set_mode(Session::FOLDER_MODE);
  // A document id is set, but in folder mode it must not show up in either list.
  left.set_document_id("d3");
  Report({desk, left});
  // Fills the same summary a second time: the better device replaces the phone, and "d1" is listed
  // once for each call.
  presence_.GetPresenceSummary(kAnna, &summary);
  EXPECT_TRUE(summary.online);
  EXPECT_EQ(summary.device, proto::http::Device::WINDOWS);
  EXPECT_EQ(summary.editing_doc_ids, std::vector<std::string>{"d2"});
  EXPECT_EQ(summary.active_doc_ids, (std::vector<std::string>{"d1", "d1"}));

  // The sessions are long past 20 seconds, so only the last reachable moment keeps Anna online, up
  // to 299 seconds but not 300.
  clock_.Advance(299);
  EXPECT_TRUE(presence_.IsUserOnline(kAnna));
  clock_.Advance(1);
  EXPECT_FALSE(presence_.IsUserOnline(kAnna));
  PresenceSummary gone;
  presence_.GetPresenceSummary(kAnna, &gone);
  EXPECT_FALSE(gone.online);
  // The moment of the report, before the clock was moved, in seconds and not the milliseconds it
  // was sent in.
  EXPECT_EQ(gone.last_online, 1700000000);
}

TEST_F(PresenceTest, ReadsListsOfASession) {
  using Entries = std::map<std::string, int64_t>;
  // Covers a missing number, text in place of a number, a second dash, a comma at the end and an
  // empty text.
  const std::pair<const char*, Entries> kMessaging[] = {
      {"t1-1500,t2", {{"t1", 1500}, {"t2", 0}}},
      {"t1-x", {{"t1", 0}}},
      {"a,b-5", {{"a", 0}, {"b", 5}}},
      {"a-1-2,", {{"a", 1}, {"", 0}}},
      {"", {{"", 0}}},
  };
  for (const auto& [text, expected] : kMessaging) {
    Entries entries;
    ParseMessaging(text, &entries);
    EXPECT_EQ(entries, expected) << text;
  }

  // Two whole ids and six characters of a third. The sizes cut it just before and at the end of an
  // id; as no thread is set, only folders are counted.
  const std::string folders = "fffAO000001,fffAO000002,fffAO0";
  for (const auto& [size, count] :
       {std::pair(0, 0), {10, 0}, {11, 1}, {22, 1}, {23, 2}, {30, 2}}) {
    Session session;
    session.set_folder_union(folders.substr(0, size));
    EXPECT_EQ(SessionObjectIds(session).size(), count) << size;
  }
}

}  // namespace
}  // namespace syncer
