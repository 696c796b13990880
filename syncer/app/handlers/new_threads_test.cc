/*
 * Runs StartThread, CreateDocument and JoinThread through the fixture's engine and compares what
 * they write, answer and count with expected text. Rows are put in with Store, and later calls in
 * the same test see them, so the order of the steps matters. The acting user is uuuAE000001, whose
 * personal, starred and archive folders are perAO000001, staAO000001 and arcAO000001. The personal
 * folder itself is not stored at first, so tests that file documents there store it themselves.
 */
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses
using proto::threads::ThreadEnum;

// Adds a shortcut that turns the outcome of CreateDocument into a list of folder ids, so that a
// filing rule can be checked in one line.
class NewThreadsTest : public HandlerTest {
 protected:
  // Makes a document. Answers the ids of the folders that it is filed in, or
  // "refused".
  Texts CreateIn(const std::string& folder_id) {
    CreateDocument_Request request;
    // An empty argument leaves the field unset, which sends the handler to the personal folder
    // rather than to a lookup of "".
    if (!folder_id.empty()) request.set_folder_id(folder_id);
    if (!engine_.Call(&Handlers::CreateDocument, request)) {
      // A refusal must also leave no change behind, so each expected "refused" checks that as
      // well.
      EXPECT_TRUE(engine_.changes.empty(false));
      return {"refused"};
    }
    Texts folder_ids;
    const Payload written = engine_.Written();
    // The ids keep the order in which the entries were written: the folder that was asked for,
    // then the second one.
    for (const auto& entry : written.folder_objects()) {
      folder_ids.push_back(entry.folder_id());
    }
    return folder_ids;
  }
};

TEST_F(NewThreadsTest, AChatHoldsWhoAndWhatItBeginsWith) {
  // Users 2 to 5 are stored and 6 is not, so six ids in the request make five other members but
  // only four names.
  Store<User>({"id: 'uuuAE000002' first_name: 'Ann'",
               "id: 'uuuAE000003' first_name: 'Bob'",
               "id: 'uuuAE000004' first_name: 'Cem'",
               "id: 'uuuAE000005' first_name: 'Dan'"});
  Store<Folder>({"id: 'fffAO000001'"});
  StartThread_Request request;
  // The user's own id stands in the list on purpose: it must give a picture but no second
  // membership.
  for (const char* id : {"uuuAE000001", "uuuAE000002", "uuuAE000003",
                         "uuuAE000004", "uuuAE000005", "uuuAE000006"}) {
    request.add_user_ids(id);
  }
  // Becomes an invited member. It counts as an invitee in the metric, not as a recipient, and adds
  // no name.
  request.add_contacts()->add_emails("x");
  request.add_folder_ids("fffAO000002");  // is not stored
  request.add_folder_ids("fffAO000001");
  *request.mutable_message() =
      Record<Message>("id: 'its own' type: EDIT_DOCUMENT text: 'hi'");
  StartThread_Response response;
  EXPECT_TRUE(engine_.Call(&Handlers::StartThread, request, &response));
  EXPECT_EQ(response.thread_id(), engine_.Written().threads(0).id());
  // The row of another member. Unlike the user's own, it has the level RECIPIENT and an access
  // level, and no added_by.
  const auto member = [](const std::string& number) {
    return "thread_members id: 'temp:F' dirty: 1 thread_id: 'temp:A' "
           "user_id: 'uuuAE00000" +
           number +
           "' added_usec: 5 seen_message_sequence: -1 level: RECIPIENT "
           "thread_access_level: OWN root_id: 'temp:A'";
  };
  // Dan is the one name hidden behind "+ 1", as user 6 has none to count. The message keeps its
  // type and text, but 'its own' id gives way to a new one. Of the two folders only the stored one
  // gets an entry.
  EXPECT_EQ(
      Written(),
      (Texts{"threads id: 'temp:A' dirty: 1 author_id: 'uuuAE000001' "
             "inbox_position: 5 inbox_record { "
             "effective_title: 'Ann, Bob, Cem + 1' "
             "snippet_picture_user_ids: 'uuuAE000001' "
             "snippet_picture_user_ids: 'uuuAE000002' "
             "snippet_picture_user_ids: 'uuuAE000003' "
             "snippet_picture_user_ids: 'uuuAE000004' "
             "snippet_picture_user_ids: 'uuuAE000005' "
             "snippet_picture_user_ids: 'uuuAE000006' snippet_message { "
             "id: 'temp:D' dirty: 1 type: EDIT_DOCUMENT thread_id: 'temp:A' "
             "author_id: 'uuuAE000001' created_usec: 5 text: 'hi' "
             "root_id: 'temp:A' } "
             "title_from_other_user_names: 'Ann, Bob, Cem + 1' } "
             "permits: ALL reachable_permits: ALL thread_class: GROUP_CHAT",
             "thread_members id: 'temp:F' dirty: 1 thread_id: 'temp:A' "
             "user_id: 'uuuAE000001' added_usec: 5 level: PARTICIPANT "
             "added_by: 'uuuAE000001' root_id: 'temp:A'",
             member("2"), member("3"), member("4"), member("5"), member("6"),
             "messages id: 'temp:D' dirty: 1 type: EDIT_DOCUMENT "
             "thread_id: 'temp:A' author_id: 'uuuAE000001' created_usec: 5 "
             "text: 'hi' root_id: 'temp:A'",
             "folder_objects id: 'temp:Q' dirty: 1 folder_id: 'fffAO000001' "
             "object_id: 'temp:A' object_type: THREAD "
             "thread_access_level: OWN root_id: 'fffAO000001'",
             "invited_thread_members id: 'temp:W' dirty: 1 "
             "thread_id: 'temp:A' contact_info: 'x' email: 'x' "
             "thread_access_level: OWN root_id: 'temp:A'"}));
  // Six ids less the user's own make 5.
  EXPECT_EQ(
      engine_.Metrics(),
      (std::vector<Engine::Metric>{
          {"start_thread", {{"num_recipients", "5"}, {"num_invitees", "1"}}}}));
}

TEST_F(NewThreadsTest, PeopleAndFoldersMakeTheClass) {
  // Each case gives what goes into the request and, as text, the inbox position and class that
  // must come out.
  const struct {
    Texts user_ids, folder_ids;
    std::optional<ThreadEnum::Class> wanted;
    const char* thread;
    // How many contacts to invite; cases that don't name it invite nobody.
    int invited = 0;
  } cases[] = {
      {{}, {}, {}, "inbox_position: 5"},
      {{"uuuAE000002"},
       {},
       {},
       "inbox_position: 5 thread_class: TWO_PERSON_CHAT"},
      {{"uuuAE000002", "uuuAE000003"},
       {},
       {},
       "inbox_position: 5 thread_class: GROUP_CHAT"},
      {{}, {}, {}, "inbox_position: 5 thread_class: TWO_PERSON_CHAT", 1},
      {{"uuuAE000002"},
       {},
       {},
       "inbox_position: 5 thread_class: GROUP_CHAT",
       1},
      {{}, {"x"}, {}, "inbox_position: 5 thread_class: GROUP_CHAT"},
      {{"uuuAE000002"}, {}, ThreadEnum::CHANNEL, "thread_class: CHANNEL"}};
  for (const auto& c : cases) {
    StartThread_Request request;
    request.mutable_user_ids()->Assign(c.user_ids.begin(), c.user_ids.end());
    request.mutable_folder_ids()->Assign(c.folder_ids.begin(),
                                         c.folder_ids.end());
    // Left unset, the class is for the handler to work out from the counts.
    if (c.wanted) request.set_thread_class(*c.wanted);
    // An empty contact will do, since only the number of them bears on the class.
    for (int i = 0; i < c.invited; ++i) request.add_contacts();
    EXPECT_TRUE(engine_.Call(&Handlers::StartThread, request));
    Thread thread = engine_.Written().threads(0);
    // Holds for all the cases: none of their users are stored, and contacts give no name.
    EXPECT_EQ(thread.inbox_record().effective_title(), "Untitled");
    // Takes over just the two fields in question. The tests for presence matter, because setting
    // an absent field to its default would make it appear in the text.
    Thread shown;
    if (thread.has_inbox_position()) {
      shown.set_inbox_position(thread.inbox_position());
    }
    if (thread.has_thread_class()) {
      shown.set_thread_class(thread.thread_class());
    }
    EXPECT_EQ(shown.ShortDebugString(), c.thread);
  }
}

TEST_F(NewThreadsTest, TwoPeopleKeepTheirChat) {
  Store<User>({"id: 'uuuAE000002' name: 'Ann B' first_name: 'Ann'"});
  Store<Thread>({"id: 'tttAA000001' thread_class: TWO_PERSON_CHAT"});
  // The contact is what links the person to the chat; the handler goes from user id to contact to
  // thread.
  Store<Contact>(
      {"id: 'kkkAJ000001' user_id: 'uuuAE000002' thread_id: 'tttAA000001'"});
  StartThread_Request request;
  StartThread_Response response;
  request.add_user_ids("uuuAE000002");
  EXPECT_TRUE(engine_.Call(&Handlers::StartThread, request, &response));
  EXPECT_EQ(response.thread_id(), "tttAA000001");
  // The chat was only looked up, so nothing is written and nothing counted.
  EXPECT_TRUE(engine_.changes.empty(false));
  EXPECT_TRUE(engine_.Metrics().empty());

  // Its own class makes it no other chat.
  request.set_thread_class(ThreadEnum::TWO_PERSON_CHAT);
  request.mutable_message()->set_text("hi");
  EXPECT_TRUE(engine_.Call(&Handlers::StartThread, request));
  const Message message = engine_.Written().messages(0);
  // The request's message named no thread; the handler filled in the existing one before sending.
  EXPECT_EQ(message.thread_id(), "tttAA000001");
  EXPECT_GT(message.created_usec(), timestamp());

  // Whatever makes it another chat begins a new one.
  StartThread_Request others[5];
  // Even an empty title is a title that is present, and that alone is enough to begin a new chat.
  others[0].set_title("");
  others[1].add_contacts();
  others[2].add_folder_ids("fffAO000001");
  others[3].set_thread_class(ThreadEnum::CHANNEL);
  others[4].add_user_ids("uuuAE000003");
  for (StartThread_Request& other : others) {
    // Adds the person with the known chat to each request, so that only the one difference set
    // above can lead elsewhere. The last request thereby has two people.
    other.add_user_ids("uuuAE000002");
    EXPECT_TRUE(engine_.Call(&Handlers::StartThread, other, &response));
    EXPECT_NE(response.thread_id(), "tttAA000001");
  }
  // The empty title isn't kept, so the chat takes the person's name, in full because there is one
  // person.
  EXPECT_TRUE(engine_.Call(&Handlers::StartThread, others[0]));
  EXPECT_EQ(engine_.Written().threads(0).inbox_record().effective_title(),
            "Ann B");
  others[0].set_title("T");
  EXPECT_TRUE(engine_.Call(&Handlers::StartThread, others[0]));
  const Thread thread = engine_.Written().threads(0);
  EXPECT_EQ(thread.title(), "T");
  EXPECT_EQ(thread.inbox_record().effective_title(), "T");
}

TEST_F(NewThreadsTest, ADocumentIsFiledInItsFolder) {
  Store<Folder>({"id: 'perAO000001' notification_level: NOTIFY"});
  // An entry that is already in the folder, so that the new one's position can be compared with
  // 'aaa'.
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'perAO000001' "
       "object_id: 'tttAA000001' position: 'aaa'"});
  CreateDocument_Request request;
  CreateDocument_Response response;
  request.set_title("a");
  request.set_miniapp_type(proto::threads::MiniAppMode::SPREADSHEET);
  // NONE is sent explicitly, which is why a draft_template_creator_id is expected below.
  request.set_template_mode(proto::threads::NONE);
  EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, request, &response));
  const std::string id = response.thread_id();
  std::string shard_chars;
  // The letters A to Z and a to f are 32, and three of them make 32 * 32 * 32 = 32768 values, the
  // range that the handler draws from. The test stops here on a mismatch, since the replacements
  // below need the characters.
  ASSERT_TRUE(
      RE2::FullMatch(id, "temp:A:([A-Za-f]{3})[0-9a-f]{32}", &shard_chars));
  EXPECT_EQ(engine_.Written().documents(0).shard_chars(), shard_chars);
  Texts written = Written();
  // The id and the characters are random, so fixed texts take their place before the comparison.
  // The id holds only letters, digits and colons and can serve as a pattern unescaped. The quotes
  // confine the second replacement to the document's field.
  for (std::string& text : written) {
    RE2::GlobalReplace(&text, id, "temp:A");
    RE2::GlobalReplace(&text, "'" + shard_chars + "'", "'abc'");
  }
  // The title 'a' belongs to the document, while the inbox record says 'Untitled'. The position
  // 'aab' sorts after the 'aaa' that was there.
  EXPECT_EQ(
      written,
      (Texts{"threads id: 'temp:A' dirty: 1 author_id: 'uuuAE000001' "
             "inbox_position: 5 document_id: 'temp:B' personal: true "
             "inbox_record { effective_title: 'Untitled' "
             "miniapp_mode_type: SPREADSHEET } permits: ALL "
             "reachable_permits: ALL template_mode: NONE "
             "draft_template_creator_id: 'uuuAE000001'",
             "thread_members id: 'temp:F' dirty: 1 thread_id: 'temp:A' "
             "user_id: 'uuuAE000001' added_usec: 5 level: PARTICIPANT "
             "added_by: 'uuuAE000001' folder_notification_level: NOTIFY "
             "root_id: 'temp:A'",
             "documents id: 'temp:B' dirty: 1 thread_id: 'temp:A' "
             "title: 'a' updated_usec: 5 theme { type: MODERN_THEME } "
             "miniapp_mode { type: SPREADSHEET } "
             "has_spreadsheets_cell_formats: true has_10x_format: false "
             "country_code: '' shard_chars: 'abc' document_style_options { "
             "capitalize_h3: false bold_checklist_parents: false } "
             "root_id: 'temp:A'",
             "folder_objects id: 'temp:Q' dirty: 1 folder_id: 'perAO000001' "
             "object_id: 'temp:A' object_type: THREAD position: 'aab' "
             "thread_access_level: OWN root_id: 'perAO000001'"}));
  EXPECT_EQ(engine_.Metrics(),
            (std::vector<Engine::Metric>{
                {"create_document", {{"folder_id", "perAO000001"}}}}));

  request.set_add_to_end(true);
  EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, request, &response));
  // Capitals sort before small letters, so 'aaZ' comes before 'aaa'. The new entry is thus first
  // in the index and the old one second.
  EXPECT_EQ(engine_.Written().folder_objects(0).position(), "aaZ");
  EXPECT_EQ(engine_.Ids("FolderObject/folder/perAO000001")[1], "oooAQ000001");
}

TEST_F(NewThreadsTest, ADocumentIsWhatItIsAskedToBe) {
  // Used both for the stored folder and for the expected member, which must carry the same
  // settings.
  const std::string muted = "desktop_settings: NONE";
  Store<Folder>({"id: 'perAO000001' notification_settings { " + muted + " }"});
  Call(&Handlers::CreateDocument,
       "country_code: 'be' has_10x_format: true template_mode: DRAFT "
       "print_options { landscape: true }");
  const Payload written = engine_.Written();
  EXPECT_EQ(written.threads(0).template_mode(), proto::threads::DRAFT);
  const Document& document = written.documents(0);
  EXPECT_EQ(document.country_code(), "be");
  EXPECT_TRUE(document.has_10x_format());
  EXPECT_TRUE(document.print_options().landscape());
  // Who muted its folder does not hear of it.
  EXPECT_EQ(written.thread_members(0)
                .folder_notification_settings()
                .ShortDebugString(),
            muted);
}

TEST_F(NewThreadsTest, SomeFoldersTakeASecondEntry) {
  EXPECT_EQ(CreateIn(""), Texts{"refused"});  // no personal folder yet
  // The folders differ in how their root is found: by full_path, by parent_id, or not at all for
  // the last two, which are each other's parent.
  Store<Folder>(
      {"id: 'perAO000001'", "id: 'staAO000001'",
       "id: 'rooAO000001' workgroup_id: 'wwwAR000001'",
       "id: 'fffAO000001' full_path: 'rooAO000001,fffAO000001'",
       // Made here: without a path until the server has seen it.
       "id: 'fffAO000002' parent_id: 'rooAO000001'",
       "id: 'fffAO000003' parent_id: 'rooAO000001' inherit_mode: RESET",
       "id: 'fffAO000004' parent_id: 'fffAO000005'",
       "id: 'fffAO000005' parent_id: 'fffAO000004'"});
  EXPECT_EQ(CreateIn(""), Texts{"perAO000001"});
  // What is made in the starred folder is filed in the personal one too.
  EXPECT_EQ(CreateIn("staAO000001"), (Texts{"staAO000001", "perAO000001"}));
  EXPECT_EQ(CreateIn("fffAO000001"), Texts{"refused"});  // no workgroup yet
  // RESET settles the matter before the workgroup is needed, so its absence doesn't refuse this
  // one.
  EXPECT_EQ(CreateIn("fffAO000003"), Texts{"fffAO000003"});
  // Parents that go in a circle end in a single entry, not in a refusal or an endless climb.
  EXPECT_EQ(CreateIn("fffAO000004"), Texts{"fffAO000004"});

  // The whole company may write: what the user makes there is in the archive.
  const std::string workgroup = "id: 'wwwAR000001' company_id: 'cccAc000001' ";
  Store<Workgroup>({workgroup + "company_privacy_settings { "
                                "  privacy_type: OPEN company_mode: EDIT }"});
  EXPECT_EQ(CreateIn("fffAO000001"), (Texts{"fffAO000001", "arcAO000001"}));
  EXPECT_EQ(CreateIn("fffAO000002"), (Texts{"fffAO000002", "arcAO000001"}));
  // The same workgroup without its privacy settings replaces the open one, and the archive entry
  // goes away.
  Store<Workgroup>({workgroup});
  EXPECT_EQ(CreateIn("fffAO000001"), Texts{"fffAO000001"});

  // A member of a folder above has it in sight anyway.
  Store<Workgroup>({workgroup + "company_privacy_settings { "
                                "  privacy_type: OPEN company_mode: EDIT }"});
  // The membership is in the root, while the document is made in a folder below it. It counts
  // there too, so no archive entry is added even though the workgroup is open again.
  Store<FolderMember>(
      {"id: 'mmmAP000001' folder_id: 'rooAO000001' user_id: 'uuuAE000001'"});
  EXPECT_EQ(CreateIn("fffAO000002"), Texts{"fffAO000002"});
}

TEST_F(NewThreadsTest, ASharedDocumentShowsThreePeople) {
  Store<Folder>({"id: 'fffAO000001' folder_type: SHARED"});
  // Stored out of order, so that the order of the pictures can't come from the order of storing.
  for (const char* n : {"5", "3", "1", "4", "2"}) {
    Store<FolderMember>(
        {std::string("folder_id: 'fffAO000001' id: 'mmmAP00000") + n +
         "' user_id: 'uuuAE00000" + n + "'"});
  }
  EXPECT_EQ(CreateIn("fffAO000001"), Texts{"fffAO000001"});
  const Thread thread = engine_.Written().threads(0);
  EXPECT_FALSE(thread.personal());
  // The user comes first, then 2 and 3 by id; 4 and 5 are past the limit of three.
  const auto& picture_ids = thread.inbox_record().snippet_picture_user_ids();
  EXPECT_EQ(Texts(picture_ids.begin(), picture_ids.end()),
            (Texts{"uuuAE000001", "uuuAE000002", "uuuAE000003"}));
}

TEST_F(NewThreadsTest, ACopyTakesWhatItsCellsNeed) {
  Store<Folder>({"id: 'perAO000001'"});
  // The source has one of each thing that the copy reacts to: table metadata, an import range and
  // a style option.
  Store<Document>(
      {"id: 'dddAB000001' table_metadatas { metadatas {} } "
       "import_range_metadatas {} document_style_options { "
       "  capitalize_h3: true }"});
  CreateDocument_Request request;
  request.set_copy_document_id("dddAB000001");
  EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, request));
  Document copy = engine_.Written().documents(0);
  EXPECT_EQ(copy.copy_document_id(), "dddAB000001");
  EXPECT_EQ(copy.copy_cells_status(),
            proto::threads::CopyCellsStatus::INCOMPLETE);
  EXPECT_TRUE(copy.need_refetch_formula_import());
  // The source's options are taken as they are: bold_checklist_parents is absent here, where a new
  // document would have it as false.
  EXPECT_EQ(copy.document_style_options().ShortDebugString(),
            "capitalize_h3: true");

  // The id is kept although there is no source to read, and no setting is made up for it.
  request.set_copy_document_id("dddAB000002");  // is not stored
  EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, request));
  copy = engine_.Written().documents(0);
  EXPECT_EQ(copy.copy_document_id(), "dddAB000002");
  EXPECT_FALSE(copy.has_copy_cells_status());
  EXPECT_FALSE(copy.has_document_style_options());
}

TEST_F(NewThreadsTest, TheThemeIsWhatTheUserLikes) {
  using proto::threads::Theme;
  // This row replaces the fixture's user, so it has to name the personal folder again; the
  // requests below give no folder.
  Store<User>(
      {"id: 'uuuAE000001' personal_folder_id: 'perAO000001' "
       "user_preferences { default_theme { type: BYLINE_THEME } }"});
  Store<Folder>({"id: 'perAO000001'"});
  CreateDocument_Request request;
  EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, request));
  EXPECT_EQ(engine_.Written().documents(0).theme().type(), Theme::BYLINE_THEME);
  // The preference is still stored, so this shows that the request's theme goes before it.
  request.set_theme(Theme::ATLAS_THEME);
  EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, request));
  EXPECT_EQ(engine_.Written().documents(0).theme().type(), Theme::ATLAS_THEME);
}

TEST_F(NewThreadsTest, WhoMayJoinJoins) {
  Store<Thread>({"id: 'tttAA000001' permits: READ_DOCUMENT",
                 "id: 'tttAA000002' permits: JOIN"});
  JoinThread_Request request;
  // Refused in turn: an empty id, a thread without a JOIN permit, a thread that isn't stored and
  // the id of a folder.
  for (const char* id : {"", "tttAA000001", "tttAA000003", "fffAO000001"}) {
    request.set_thread_id(id);
    EXPECT_FALSE(engine_.Call(&Handlers::JoinThread, request)) << id;
    EXPECT_TRUE(engine_.changes.empty(false));
  }
  request.set_thread_id("tttAA000002");
  EXPECT_TRUE(engine_.Call(&Handlers::JoinThread, request));
  // ALL is added behind JOIN and doesn't replace it, and only this way of becoming a member sets
  // joined_thread.
  EXPECT_EQ(Written(), (Texts{"threads id: 'tttAA000002' sequence: 1 dirty: 22 "
                              "permits: JOIN permits: ALL",
                              "thread_members id: 'temp:F' dirty: 1 "
                              "thread_id: 'tttAA000002' user_id: 'uuuAE000001' "
                              "added_usec: 5 level: PARTICIPANT "
                              "added_by: 'uuuAE000001' joined_thread: true "
                              "root_id: 'tttAA000002'"}));
}

}  // namespace
}  // namespace syncer
