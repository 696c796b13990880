/*
 * Runs UpdateThreadMembers against a few stored records and compares what it writes, as text, with
 * what is expected. A test stores its records on top of those from the constructor, builds a
 * request with Request and Add, and passes it to Update, which answers the written records or
 * "refused". The texts show the `dirty` field numbers too, so a field that is changed but not
 * marked fails a test as well. Metrics are read from the engine after the call.
 */
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses
using proto::access::ThreadAccess;

class ThreadMembersTest : public HandlerTest {
 protected:
  using Updates = std::vector<std::pair<std::string, ThreadAccess::Level>>;

  // The folders without a folder_type act as private ones: LeaveOwnFolders takes the thread out of
  // priAO000001 in a later test. shaAO000003, which is used below, isn't among those stored.
  ThreadMembersTest() {
    Store<Thread>({"id: 'tttAA000001' personal: true"});
    Store<Folder>({"id: 'priAO000001' creator_id: 'uuuAE000001'",
                   "id: 'priAO000002' creator_id: 'uuuAE000002'",
                   "id: 'shaAO000001' folder_type: SHARED "
                   "creator_id: 'uuuAE000001'",
                   "id: 'shaAO000002' folder_type: SHARED"});
  }

  static UpdateThreadMembers_Request Request(const Updates& users,
                                             const Updates& folders) {
    UpdateThreadMembers_Request request;
    request.set_thread_id("tttAA000001");
    Add(users, request.mutable_user_updates());
    Add(folders, request.mutable_folder_updates());
    return request;
  }

  // Updates the thread and answers what was written, or "refused".
  Texts Update(const UpdateThreadMembers_Request& request) {
    if (engine_.Call(&Handlers::UpdateThreadMembers, request)) return Written();
    // A refusal must also leave the engine's changes empty; comparing only the result would miss a
    // handler that writes and then answers false.
    EXPECT_TRUE(engine_.changes.empty(false));
    return {"refused"};
  }

  static void Add(
      const Updates& updates,
      google::protobuf::RepeatedPtrField<proto::access::AccessUpdate>* to) {
    for (const auto& [id, level] : updates) {
      auto* update = to->Add();
      update->set_id(id);
      update->set_thread_access_level(level);
    }
  }

  const std::string shared_thread_ =
      "threads id: 'tttAA000001' sequence: 1 dirty: 14 personal: false";
};

TEST_F(ThreadMembersTest, PeopleComeGoAndChange) {
  Store<ThreadMember>(
      {"id: 'mmmAF000002' thread_id: 'tttAA000001' user_id: 'uuuAE000002' "
       "thread_access_level: EDIT",
       "id: 'mmmAF000003' thread_id: 'tttAA000001' user_id: 'uuuAE000003' "
       "thread_access_level: EDIT",
       "id: 'mmmAF000004' thread_id: 'tttAA000001' user_id: 'uuuAE000004'",
       "id: 'mmmAF000005' thread_id: 'tttAA000001' user_id: 'uuuAE000005'"});
  Store<InvitedThreadMember>({"id: 'iiiAW000001' thread_access_level: EDIT",
                              "id: 'iiiAW000002' thread_access_level: EDIT",
                              "id: 'iiiAW000003' thread_access_level: VIEW"});
  // Each id takes its own path. uuuAE000002 already has EDIT and uuuAE000007 isn't a member, so
  // neither leads to a write; fffAO000001 isn't a user id and is passed over. uuuAE000003 gets
  // another level, 4 and 5 are removed, 6 and 8 are added.
  auto request = Request({{"uuuAE000002", ThreadAccess::EDIT},
                          {"uuuAE000003", ThreadAccess::VIEW},
                          {"uuuAE000004", ThreadAccess::NONE},
                          {"uuuAE000005", ThreadAccess::NONE},
                          {"uuuAE000006", ThreadAccess::OWN},
                          {"uuuAE000007", ThreadAccess::NONE},
                          {"fffAO000001", ThreadAccess::VIEW},
                          // Of these only the last one counts.
                          {"uuuAE000008", ThreadAccess::OWN},
                          {"uuuAE000008", ThreadAccess::COMMENT}},
                         {});
  auto* contact = request.add_contacts();
  contact->add_emails("x");
  contact->set_name("X");
  contact->set_suppress_invite_notification(true);
  contact->set_lightweight_invited_company_member_id("l");
  request.set_thread_access_level(ThreadAccess::COMMENT);
  // iiiAW000003 has VIEW already and iiiAW000004 isn't stored, so only the first two appear among
  // the written records.
  Add({{"iiiAW000001", ThreadAccess::NONE},
       {"iiiAW000002", ThreadAccess::VIEW},
       {"iiiAW000003", ThreadAccess::VIEW},
       {"iiiAW000004", ThreadAccess::VIEW}},
      request.mutable_invited_member_updates());
  // A removal and a change of level are told apart by the marked field: 10 against 31 for members,
  // 9 against 13 for those invited. iiiAW000001 keeps its EDIT next to REMOVED.
  EXPECT_EQ(
      Update(request),
      (Texts{"threads id: 'tttAA000001' sequence: 1 dirty: 14 "
             "personal: false",
             "thread_members id: 'mmmAF000003' sequence: 1 dirty: 31 "
             "thread_id: 'tttAA000001' user_id: 'uuuAE000003' "
             "thread_access_level: VIEW",
             "thread_members id: 'mmmAF000004' sequence: 1 dirty: 10 "
             "thread_id: 'tttAA000001' user_id: 'uuuAE000004' level: REMOVED",
             "thread_members id: 'mmmAF000005' sequence: 1 dirty: 10 "
             "thread_id: 'tttAA000001' user_id: 'uuuAE000005' level: REMOVED",
             "thread_members id: 'temp:F' dirty: 1 thread_id: 'tttAA000001' "
             "user_id: 'uuuAE000006' added_usec: 5 "
             "seen_message_sequence: -1 level: RECIPIENT "
             "thread_access_level: OWN root_id: 'tttAA000001'",
             "thread_members id: 'temp:F' dirty: 1 thread_id: 'tttAA000001' "
             "user_id: 'uuuAE000008' added_usec: 5 "
             "seen_message_sequence: -1 level: RECIPIENT "
             "thread_access_level: COMMENT root_id: 'tttAA000001'",
             "invited_thread_members id: 'temp:W' dirty: 1 "
             "thread_id: 'tttAA000001' name: 'X' contact_info: 'x' "
             "email: 'x' suppress_notification: true "
             "thread_access_level: COMMENT "
             "lightweight_invited_company_member_id: 'l' "
             "root_id: 'tttAA000001'",
             "invited_thread_members id: 'iiiAW000001' sequence: 1 dirty: 9 "
             "level: REMOVED thread_access_level: EDIT",
             "invited_thread_members id: 'iiiAW000002' sequence: 1 "
             "dirty: 13 thread_access_level: VIEW"}));

  const auto metric = [](const char* name, const char* argument,
                         const char* value) {
    return Engine::Metric{name,
                          {{"thread_id", "tttAA000001"}, {argument, value}}};
  };
  // One metric per added or removed user comes first, in the order of the request, then the two
  // combined ones, additions before removals. The new level of uuuAE000003, the contact and the
  // updates of invited members leave no metric.
  EXPECT_EQ(engine_.Metrics(),
            (std::vector<Engine::Metric>{
                metric("remove_thread_member", "user_id", "uuuAE000004"),
                metric("remove_thread_member", "user_id", "uuuAE000005"),
                metric("add_thread_member", "user_id", "uuuAE000006"),
                metric("add_thread_member", "user_id", "uuuAE000008"),
                metric("add_thread_member_multi", "recipient_ids",
                       "uuuAE000006,uuuAE000008"),
                metric("remove_thread_member_multi", "recipient_ids",
                       "uuuAE000004,uuuAE000005")}));
  // Without anything to do it succeeds.
  EXPECT_EQ(Update(Request({}, {})), Texts{});
}

TEST_F(ThreadMembersTest, WhoeverIsAddedMakesAThreadShared) {
  for (const char* added :
       {"contacts { emails: 'x' }",
        "user_updates { id: 'uuuAE000002' thread_access_level: VIEW }"}) {
    // Stored anew in each round, since the call before has set `personal` to false.
    Store<Thread>({"id: 'tttAA000001' personal: true"});
    Call(&Handlers::UpdateThreadMembers,
         std::string("thread_id: 'tttAA000001' ") + added);
    EXPECT_EQ(Written()[0], shared_thread_) << added;
  }
}

TEST_F(ThreadMembersTest, WhoLeavesKeepsItInNoFolderOfTheirOwn) {
  Store<ThreadMember>(
      {"id: 'mmmAF000001' thread_id: 'tttAA000001' user_id: 'uuuAE000001'"});
  Store<Folder>({"id: 'priAO000003' creator_id: 'uuuAE000001'"});
  int number = 0;
  // Of these five entries one goes: priAO000001 is private and the user's own. priAO000002 belongs
  // to somebody else, priAO000003 is named in the request, shaAO000001 is shared though the user
  // created it, and fffAO000001 isn't stored.
  for (const char* folder_id : {"priAO000001", "priAO000002", "priAO000003",
                                "shaAO000001", "fffAO000001"}) {
    Store<FolderObject>({"id: 'oooAQ00000" + std::to_string(++number) +
                         "' object_id: 'tttAA000001' position: 'a' "
                         "folder_id: '" +
                         folder_id + "'"});
  }
  // RemoveFolderObject leaves its trace here: an empty position and a second dirty number. An
  // entry that UpdateFolders deletes keeps its position, as the test of moves shows.
  const std::string entry =
      "folder_objects id: 'oooAQ000001' sequence: 1 deleted: true dirty: 9 "
      "dirty: 3 folder_id: 'priAO000001' object_id: 'tttAA000001' "
      "position: ''";
  // Where the same call says what becomes of an entry, that holds.
  EXPECT_EQ(Update(Request({{"uuuAE000001", ThreadAccess::NONE}},
                           {{"priAO000003", ThreadAccess::VIEW}})),
            (Texts{entry,
                   "folder_objects id: 'oooAQ000003' sequence: 1 dirty: 23 "
                   "folder_id: 'priAO000003' object_id: 'tttAA000001' "
                   "position: 'a' thread_access_level: VIEW"}));
  // The member record mmmAF000001 isn't among the texts above; leaving shows in the folder entries
  // and in this metric.
  EXPECT_EQ(engine_.Metrics()[0].first, "remove_own_thread_member");
}

TEST_F(ThreadMembersTest, AThreadMovesBetweenFolders) {
  // is_move needs two stored shared folders, is_shared only a stored shared target. The last case
  // has neither, because shaAO000003 can't be read, and yet the new entry is created.
  const struct {
    const char *from, *to;
    bool is_move, is_shared;
  } cases[] = {{"shaAO000001", "shaAO000002", true, true},
               {"priAO000001", "shaAO000002", false, true},
               {"shaAO000001", "priAO000001", false, false},
               {"shaAO000001", "shaAO000003", false, false}};  // not stored
  for (const auto& c : cases) {
    Store<Thread>({"id: 'tttAA000001' personal: true"});
    Store<FolderObject>(
        {"id: 'oooAQ000001' object_id: 'tttAA000001' "
         "position: 'a' folder_id: '" +
         std::string(c.from) + "'"});
    const std::string is_move = c.is_move ? "true" : "false";
    Texts expected = {
        "folder_objects id: 'oooAQ000001' sequence: 1 deleted: true "
        "dirty: 3 folder_id: '" +
            std::string(c.from) +
            "' object_id: 'tttAA000001' position: 'a' move_context: " + is_move,
        "folder_objects id: 'temp:Q' dirty: 1 folder_id: '" +
            std::string(c.to) +
            "' object_id: 'tttAA000001' object_type: THREAD position: 'aaa' "
            "move_context: " +
            is_move + " thread_access_level: EDIT root_id: '" + c.to + "'"};
    if (c.is_shared) expected.insert(expected.begin(), shared_thread_);
    EXPECT_EQ(Update(Request({}, {{c.from, ThreadAccess::NONE},
                                  {c.to, ThreadAccess::EDIT}})),
              expected);
    // As it was.
    const Payload written = engine_.Written();
    // Marks both entries as deleted for the next case. The first two cases have the same target,
    // shaAO000002; if the thread were still filed there, the second would create no entry.
    for (const auto& entry : written.folder_objects()) {
      FolderObject deleted = entry;
      deleted.set_deleted(true);
      engine_.Store(deleted);
    }
  }
}

TEST_F(ThreadMembersTest, FoldersAreKnownByTheirFormerIds) {
  CreateSharedFolder_Response folder;
  EXPECT_TRUE(engine_.Call(&Handlers::CreateSharedFolder,
                           CreateSharedFolder_Request(), &folder));
  const std::string id = Save()[folder.folder_id()];
  // The first round files the thread by the former id. The second must find that same entry, or
  // there would be two in the folder.
  for (int i = 0; i < 2; ++i) {
    EXPECT_NE(Update(Request({}, {{folder.folder_id(), ThreadAccess::VIEW}})),
              Texts{"refused"});
    EXPECT_EQ(engine_.Ids("FolderObject/folder/" + id).size(), 1u);
  }
}

TEST_F(ThreadMembersTest, RefusalsWriteNothing) {
  // Taking the thread out of this folder would be allowed by itself. The other update gives access
  // to something that isn't a folder, which refuses both, so this entry must stay.
  Store<FolderObject>(
      {"id: 'oooAQ000001' object_id: 'tttAA000001' "
       "position: 'a' folder_id: 'priAO000001'"});
  // The thread would be in no list any more.
  EXPECT_EQ(Update(Request({}, {{"priAO000001", ThreadAccess::NONE},
                                {"tttAA000002", ThreadAccess::OWN}})),
            Texts{"refused"});
  // An empty id, a malformed one, a folder's id and a thread that isn't stored. The user update is
  // valid, so the refusal comes from the thread id.
  for (const char* id : {"", "x", "priAO000001", "tttAA000002"}) {
    auto request = Request({{"uuuAE000002", ThreadAccess::OWN}}, {});
    request.set_thread_id(id);
    EXPECT_EQ(Update(request), Texts{"refused"}) << id;
  }
}

// A level of a newer editor must not make an owner. Its other news do no harm.
TEST_F(ThreadMembersTest, OnlyAnUnknownLevelIsRefused) {
  // The field 3 is a contact and 14 its level; 11 is an update, which has the
  // id in 1 and the level in 2. Neither message has a field 9.
  const std::string contact("\x1a\x00", 2);
  // The length 0x0f is 15: two bytes and the 11 characters of the id, then the two bytes that a
  // case adds. An added field of another size would need another length.
  const std::string update = "\x5a\x0f\x0a\x0buuuAE000002";
  // Each part is tried with a level that isn't known and with a field that isn't known; only the
  // level leads to a refusal.
  const struct {
    std::string fields;
    bool result;
  } cases[] = {{contact + "\x70\x05", false},
               {contact + "\x48\x05", true},
               {update + "\x10\x05", false},
               {update + "\x48\x05", true}};
  for (const auto& c : cases) {
    UpdateThreadMembers_Request request;
    EXPECT_TRUE(request.ParseFromString(c.fields));
    // Set after parsing, because ParseFromString clears the message first.
    request.set_thread_id("tttAA000001");
    EXPECT_EQ(Update(request) != Texts{"refused"}, c.result) << &c - cases;
  }
}

}  // namespace
}  // namespace syncer
