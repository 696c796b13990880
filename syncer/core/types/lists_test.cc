// Which lists a record is in, and what moves it from one to another.

#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include "syncer/core/base/order.h"
#include "testing/local_data.h"

namespace syncer {
namespace {

using Lists = std::vector<std::string>;

// The id alone picks the record class, through Type::Get, so a test gives only the id and the
// other fields in protobuf text format.
std::unique_ptr<AnyRecord> Parse(const std::string& id,
                                 const std::string& fields) {
  auto record = Type::Get(id).New();
  // The id goes between single quotes, so it must hold none itself. CHECK ends the whole run on a
  // misspelled field, which would otherwise look like a record with fewer lists.
  CHECK(google::protobuf::TextFormat::ParseFromString(
      "id: '" + id + "' " + fields, record.get()));
  return record;
}

// All entries of all stored indexes but their ids, sort keys made readable:
// +7 is ascending, -7 descending, *0.5 an affinity.
Lists AllLists(const LocalData& data) {
  Lists lists;
  // The scan runs in key order, so the expected lists must stand in the byte order of the raw
  // keys: "Section/D" comes before "Section/child", as capitals sort first.
  for (db::Scan scan(data.db.get(), "index/"); scan.Valid(); scan.Next()) {
    std::string list = scan.rest().ToString();
    // The key ends in a separator and the id, which is also the entry's value. Cutting by length
    // rather than at the last slash matters because an id may hold slashes itself, as the views in
    // the Elements test do.
    list.resize(list.size() - scan.value().size() - 1);
    // Numeric sort keys take the last 8 bytes. The max keeps the unsigned subtraction from
    // wrapping: a list of 10 bytes gives start 2, one of 5 gives start 0 and thus the whole
    // string.
    const std::string tail = list.substr(std::max<size_t>(list.size(), 8) - 8);
    std::string number;
    // An affinity is recognized by comparing encoded bytes, not by decoding, so a test that uses a
    // value other than these two needs it added here.
    for (const double affinity : {0.0, 0.5}) {
      if (tail == EncodeOrderedDouble(affinity))
        number = affinity ? "*0.5" : "*0";
    }
    // A small number has a zero byte in front when ascending and 0xff when descending. Sort keys
    // that are text begin with neither and stay as they are, such as the path in "Section/D/b".
    if (tail[0] == '\0') {
      number = "+" + std::to_string(DecodeOrderedInt64(tail, false));
    } else if (tail[0] == '\xff') {
      number = "-" + std::to_string(DecodeOrderedInt64(tail, true));
    }
    if (!number.empty()) list.replace(list.size() - 8, 8, number);
    lists.push_back(list);
  }
  return lists;
}

// The fields leave out the id, which Parse adds. The lists are all that the store may hold once
// this version is written, in key order.
struct Version {
  std::string fields;
  Lists lists;
};

// Writes versions of one record over each other: each must leave nothing of the
// one before.
void ExpectLists(const std::string& id, const std::vector<Version>& versions) {
  // One store serves all versions, so an entry that a later write fails to take away shows up as
  // an extra list. An empty version tests something only if the one before it was listed.
  LocalData data;
  for (const Version& version : versions) {
    Changes changes(Changes::SERVER);
    // A failed write leaves only this helper, skipping the versions that remain; the calling test
    // goes on.
    ASSERT_TRUE(data.storage->Write(Parse(id, version.fields).get(), &changes));
    EXPECT_EQ(AllLists(data), version.lists) << id << " " << version.fields;
  }
}

// The first two versions differ only in the author, and only the first is in Thread/created. A
// chat with unread_count 2 is in both unread lists, while one that has just a visible sequence of
// 5 is in Thread/unread alone. Without inbox_position the thread leaves Thread/all and the starred
// and unread lists, but keeps its affinity, shared and workgroup entries.
TEST(ListsTest, Threads) {
  // A member is listed under the workgroups with self_is_member, a guest under those with
  // allows_guests: hence W1 in one version and W2 in the next. For a draft, the unpublisher counts
  // before the creator, which puts it in the created list at -8 although somebody else created it.
  // The deleted thread stays in Thread/shared, at -0 because member_added_usec is not set.
  ExpectLists(
      "tttAA000001",
      {{"inbox_position: 100 created_usec: 7 author_id: 'uuuAE000001'",
        {"Thread/all/-100", "Thread/created/-7"}},
       {"inbox_position: 100 created_usec: 7 author_id: 'uuuAE000002'",
        {"Thread/all/-100"}},
       {"inbox_position: 100 thread_class: TWO_PERSON_CHAT "
        "inbox_record { max_inbox_visible_message_sequence: 5 }",
        {"Thread/all/-100", "Thread/chat/all/-100", "Thread/messages/all/-100",
         "Thread/unread/-100"}},
       {"inbox_position: 200 thread_class: GROUP_CHAT unread_count: 2",
        {"Thread/all/-200", "Thread/chat/all/-200", "Thread/messages/all/-200",
         "Thread/messages/unread/-200", "Thread/unread/-200"}},
       {"inbox_position: 100 thread_class: CHANNEL is_chat_channel: true "
        "starred: true personal: true teams_visible: true affinity: 0.5",
        {"Thread/all/-100", "Thread/channel/affinity/*0.5",
         "Thread/channel/all/-100", "Thread/chat/all/-100",
         "Thread/private/-100", "Thread/starred/-100",
         "Thread/teams/all/-100"}},
       // Hidden from the inbox.
       {"is_chat_channel: true affinity: 0.5 starred: true unread_count: 1 "
        "shared_with_me: true member_added_usec: 9 "
        "workgroup_inbox_position: 50 "
        "workgroup_entities { workgroup_id: 'W1' self_is_member: true } "
        "workgroup_entities { workgroup_id: 'W2' }",
        {"Thread/channel/affinity/*0.5", "Thread/channel/workgroup/W1/*0.5",
         "Thread/shared/-9", "Thread/workgroup/W1/-50"}},
       {"inbox_position: 100 is_guest: true "
        "workgroup_entities { workgroup_id: 'W1' self_is_member: true } "
        "workgroup_entities { workgroup_id: 'W2' allows_guests: true }",
        {"Thread/workgroup/W2/-100"}},
       {"template_mode: DRAFT template_unpublisher_id: 'uuuAE000001' "
        "draft_template_creator_id: 'uuuAE000002' template_marked_usec: 8",
        {"Thread/templates/created/-8"}},
       {"template_mode: DRAFT draft_template_creator_id: 'uuuAE000002' "
        "member_added_usec: 9",
        {"Thread/templates/shared/-9"}},
       {"template_mode: DRAFT is_guest: true", {}},
       {"inbox_position: 100 deleted: true shared_with_me: true "
        "thread_class: CHANNEL is_chat_channel: true "
        "workgroup_entities { workgroup_id: 'W1' self_is_member: true }",
        {"Thread/shared/-0"}}});
}

TEST(ListsTest, Messages) {
  // A reply to a message is kept out of Message/T. It sorts by created_usec in the list of what it
  // answers, and its sent_sequence, newest first, places the chain.
  const Lists reply = {"Message/annotation/mmmAD000002/+7",
                       "Message/reply-chain/T/-30"};
  // An annotation on a section behaves differently from a reply: the last one is in Message/T as
  // well, unless it is a feedback sticker response. An ADD_PEOPLE message is in Message/T but not
  // at top level.
  ExpectLists(
      "mmmAD000001",
      {{"thread_id: 'T' created_usec: 7 has_references: true",
        {"Message/T/+7", "Message/reference/T/+7", "Message/top-level/T/+7"}},
       {"thread_id: 'T' created_usec: 7 type: ADD_PEOPLE", {"Message/T/+7"}},
       {"thread_id: 'T' created_usec: 7 sent_sequence: 30 annotation { "
        "id: 'mmmAD000002' is_last_for_annotation: true }",
        reply},
       {"thread_id: 'T' created_usec: 7 annotation { id: 'cccAC000001' }",
        {"Message/annotation/cccAC000001/+7"}},
       {"thread_id: 'T' created_usec: 7 "
        "annotation { id: 'cccAC000001' is_last_for_annotation: true }",
        {"Message/T/+7", "Message/annotation/cccAC000001/+7"}},
       {"thread_id: 'T' created_usec: 7 annotation { id: 'cccAC000001' "
        "is_last_for_annotation: true is_feedback_sticker_response: true }",
        {"Message/annotation/cccAC000001/+7"}},
       {"thread_id: 'T' created_usec: 7 deleted: true", {}}});
}

// The chain is listed under the id of the message replied to, not of the reply, so writes of two
// different records bear on one entry.
TEST(ListsTest, RepliedMessageStaysInItsChain) {
  LocalData data;
  Changes changes(Changes::SERVER);
  const auto message = Parse(
      "mmmAD000001", "thread_id: 'T' sent_sequence: 10 has_replies: true");
  const auto reply =
      Parse("mmmAD000002",
            "thread_id: 'T' sent_sequence: 30 annotation { id: 'mmmAD000001' "
            "is_last_for_annotation: true }");
  // The message is written once before its reply and twice after it. It has no annotation of its
  // own, so these later writes must not take away the entry that the reply made.
  for (const auto* record : {&message, &reply, &message, &message}) {
    ASSERT_TRUE(data.storage->Write(record->get(), &changes));
  }
  EXPECT_EQ(data.Ids("Message/reply-chain/T"), Lists{"mmmAD000001"});
  // The reply keeps its annotation when marked deleted, so the write can still tell whose chain
  // entry has to go.
  static_cast<Message*>(reply.get())->set_deleted(true);
  ASSERT_TRUE(data.storage->Write(reply.get(), &changes));
  EXPECT_EQ(data.Ids("Message/reply-chain/T"), Lists{});
}

TEST(ListsTest, Sections) {
  std::string many_parents;
  Lists first_parents = {"Section/D/b"};
  // The ids all have four digits, so their text order is their numeric order. Of the 6000 parents
  // only the first 100, 1000 to 1099, get an entry.
  for (int i = 1000; i < 7000; ++i) {
    const std::string id = std::to_string(i);
    many_parents += "ids: '" + id + "' ";
    if (i < 1100) first_parents.push_back("Section/child/" + id + "/b");
  }
  // The parents' lists come out sorted, col before row, whatever order the record names them in.
  // The plain deletion must clear all 101 entries of the version before it. A deleted highlight
  // control, in contrast, stays in its document's list.
  ExpectLists(
      "cccAC000001",
      {{"document_id: 'D' position_path: 'b'", {"Section/D/b"}},
       {"document_id: 'D' position_path: 'a-b' "
        "parents { ids: 'row' ids: 'col' }",
        {"Section/D/a-b", "Section/child/col/a-b", "Section/child/row/a-b"}},
       {"document_id: 'D' position_path: 'b' parents { " + many_parents + "}",
        first_parents},
       {"document_id: 'D' position_path: 'b' deleted: true", {}},
       {"document_id: 'D' position_path: 'b' deleted: true "
        "section_class: CONTROL_CLASS type: CONTROL_HIGHLIGHT_TYPE",
        {"Section/D/b"}}});
}

// Paths of any length may come, and a section may name any number of parents.
TEST(ListsTest, SectionsWithLongPaths) {
  const std::string start(4096, 'b');
  // The text ends inside an open quote: each use appends the rest of the path and closes it.
  const std::string fields =
      "document_id: 'D' parents { ids: 'P' } position_path: '";
  // Sort keys hold at most 4096 bytes of the path, so all three versions share one key. The
  // removal of the old entry must come before the new one in the batch, or it would wipe out what
  // was just written.
  ExpectLists("cccAC000001",
              {{fields + start + "'",
                {"Section/D/" + start, "Section/child/P/" + start}},
               {fields + start + "c'",
                {"Section/D/" + start, "Section/child/P/" + start}},
               {fields + start + "d' deleted: true", {}}});

  LocalData data;
  Changes changes(Changes::SERVER);
  // The paths differ only past the cut, so their keys tie and the ids decide: 000001 comes first
  // although its path ends in b and the other's in a.
  const auto first = Parse("cccAC000001", fields + start + "b'");
  const auto second = Parse("cccAC000002", fields + start + "a'");
  ASSERT_TRUE(data.storage->Write({first.get(), second.get()}, &changes));
  EXPECT_EQ(data.Ids("Section/D"), (Lists{"cccAC000001", "cccAC000002"}));
  // As stores have them that know no limit.
  leveldb::WriteBatch batch;
  // Swaps the cut entries of the first section for ones with the full path. The batch goes
  // straight to the database, so the stored record is unchanged.
  for (const char* name : {"Section/D", "Section/child/P"}) {
    Index::Write(&batch, &changes, name, "cccAC000001", start, /*remove=*/true);
    Index::Write(&batch, &changes, name, "cccAC000001", start + "b",
                 /*remove=*/false);
  }
  ASSERT_TRUE(data.db->Write(&batch).ok());
  // The new version must also clear the uncut entries of the old path. What remains is its own
  // Section/D/c and the two entries of the second section.
  ASSERT_TRUE(data.storage->Write(
      Parse("cccAC000001", "document_id: 'D' position_path: 'c'").get(),
      &changes));
  EXPECT_EQ(AllLists(data), (Lists{"Section/D/" + start, "Section/D/c",
                                   "Section/child/P/" + start}));

  Section section;
  section.set_id("cccAC000003");
  section.set_position_path(std::string(100000, 'a'));
  // The same parent twenty times over: repeats must not multiply a long path in the batch.
  for (int i = 0; i < 20; ++i) section.mutable_parents()->add_ids("P");
  for (const bool remove : {false, true}) {
    // Without this the second round would also count the bytes of the first.
    batch.Clear();
    Type::Get(proto::id::SECTION)
        .UpdateIndexes(&batch, data.storage.get(), LocalData::kUserId, section,
                       remove, &changes);
    // One key with the whole path of 100000 bytes would already break this bound, for writing and
    // removing alike. Even 21 paths cut to 4096 bytes stay below it, at 86016.
    EXPECT_LT(batch.ApproximateSize(), section.position_path().size());
  }
}

// A deleted folder keeps its places, unlike most records here; being trash or inaccessible is what
// takes it out. A folder's objects sort by the reversed position, and one without a position is
// found only through its object.
TEST(ListsTest, Folders) {
  ExpectLists("fffAO000001",
              {{"affinity: 0.5 deleted: true is_root_shared_folder: true",
                {"Folder/affinity/*0.5", "Folder/standard/shared/*0.5"}},
               {"folder_class: TRASH", {}},
               {"is_root_shared_folder: true inaccessible: true", {}}});
  ExpectLists(
      "oooAQ000001",
      {{"folder_id: 'F' object_id: 'T' position: 'aab'",
        {"FolderObject/folder/F/" + Order::Reverse("aab"),
         "FolderObject/object/T/oooAQ000001"}},
       {"folder_id: 'F' object_id: 'T'", {"FolderObject/object/T/oooAQ000001"}},
       {"folder_id: 'F' object_id: 'T' position: 'aab' deleted: true", {}}});
}

TEST(ListsTest, OnlyActiveMembers) {
  // The parent is a piece of text format, not an id. The ids at the end of the lists are sort
  // keys: these members sort by their own id.
  const struct {
    const char* id;
    const char* parent;
    Lists lists;
  } kTypes[] = {
      {"mmmAF000001", "thread_id: 'P'", {"ThreadMember/P/mmmAF000001"}},
      {"mmmAW000001", "thread_id: 'P'", {"InvitedThreadMember/P/mmmAW000001"}},
      {"mmmAP000001", "folder_id: 'P'", {"FolderMember/P/mmmAP000001"}},
      {"mmmAX000001", "folder_id: 'P'", {"InvitedFolderMember/P/mmmAX000001"}},
      {"mmmAS000001",
       "workgroup_id: 'P' user_id: 'U'",
       {"WorkgroupMember/P/mmmAS000001", "WorkgroupMember/user/U/mmmAS000001"}},
      {"mmmAd000001", "company_id: 'P'", {"CompanyMember/P/mmmAd000001"}},
      {"mmmAh000001",
       "company_id: 'P'",
       {"InvitedCompanyMember/P/mmmAh000001"}},
  };
  for (const auto& type : kTypes) {
    const std::string parent = type.parent;
    // The active version is written again before the deletion, so that there are entries for it to
    // remove. A member with no level counts as active.
    ExpectLists(type.id, {{parent, type.lists},
                          {parent + " level: REMOVED", {}},
                          {parent, type.lists},
                          {parent + " deleted: true", {}}});
  }
  for (const char* id : {"mmmAF000001", "mmmAP000001", "mmmAS000001"}) {
    ExpectLists(id, {{"disabled: true", {}}});
  }
  // A disabled company member moves to a list of its own, and leaves that one too once removed.
  ExpectLists("mmmAd000001",
              {{"company_id: 'P' disabled: true",
                {"CompanyMember/disabled/P/mmmAd000001"}},
               {"company_id: 'P' disabled: true level: REMOVED", {}}});
}

// A workgroup is either joined or discoverable, and a removed member sees it as one who never
// joined. Signals run newest first, requests oldest first until they are answered.
TEST(ListsTest, PeopleAndWhatTheyGet) {
  ExpectLists(
      "wwwAR000001",
      {{"affinity: 0.5", {"Workgroup/all/*0.5", "Workgroup/discoverable/*0.5"}},
       {"member_level: MEMBER", {"Workgroup/all/*0", "Workgroup/joined/*0"}},
       {"member_level: REMOVED",
        {"Workgroup/all/*0", "Workgroup/discoverable/*0"}},
       {"member_level: MEMBER deleted: true", {}}});
  // The empty version puts the contact back after the robot one, so that disabling it has an entry
  // to take away.
  ExpectLists("cccAJ000001", {{"affinity: 0.5", {"Contact/affinity/*0.5"}},
                              {"robot: true", {}},
                              {"", {"Contact/affinity/*0"}},
                              {"disabled: true", {}},
                              {"deleted: true", {}}});
  ExpectLists("sssAe000001",
              {{"display_usec: 7", {"Signal/all/-7"}},
               {"display_usec: 8 thread_id: 'T'",
                {"Signal/all/-8", "Signal/thread/T/-8"}},
               {"display_usec: 8 thread_id: 'T' deleted: true", {}}});
  ExpectLists("rrrAb000001", {{"created_usec: 7", {"UserRequest/all/+7"}},
                              {"created_usec: 7 user_response: ACCEPT", {}},
                              {"created_usec: 7 deleted: true", {}}});
}

TEST(ListsTest, Elements) {
  ExpectLists("eeeAj000001", {{"", {"ElementConfig/all/eeeAj000001"}},
                              {"disabled: true", {}},
                              {"deleted: true", {}}});
  // The record has no fields besides its id, so the thread can only come from the id's last part.
  // A view without that part is in no list.
  const std::string view = "tr-v:organization000/object_record00/uuuAE000001";
  ExpectLists(view, {{"", {}}});
  ExpectLists(view + "/tttAA000001",
              {{"", {"ThreadRecordView/tttAA000001/" + view + "/tttAA000001"}},
               {"deleted: true", {}}});
}

// Where the editor is told that a record changed in its place.
TEST(ListsTest, InPlace) {
  // More lists are named here than would hold the record: KnownType::AddIndexChanges passes over
  // the listed flag, so a deleted workgroup still names all three of its lists. A section names
  // its document's list but not its parents', and a folder names none.
  const struct {
    const char* id;
    const char* fields;
    Lists lists;
  } kCases[] = {
      {"tttAA000001", "", {"Thread/all"}},
      {"tttAA000001",
       "deleted: true thread_class: GROUP_CHAT unread_count: 1 personal: true "
       "shared_with_me: true teams_visible: true starred: true",
       {"Thread/all", "Thread/chat/all", "Thread/messages/all",
        "Thread/messages/unread", "Thread/private", "Thread/shared",
        "Thread/teams/all", "Thread/unread"}},
      {"tttAA000001",
       "thread_class: CHANNEL is_chat_channel: true template_mode: DRAFT "
       "workgroup_entities { workgroup_id: 'W1' self_is_member: true } "
       "workgroup_entities { workgroup_id: 'W2' allows_guests: true }",
       {"Thread/all", "Thread/channel/affinity", "Thread/channel/all",
        "Thread/channel/workgroup/W1", "Thread/chat/all",
        "Thread/templates/created", "Thread/templates/shared",
        "Thread/workgroup/W1"}},
      {"mmmAD000001", "thread_id: 'T'", {"Message/T", "Message/top-level/T"}},
      {"mmmAD000001",
       "thread_id: 'T' annotation { id: 'mmmAD000002' "
       "is_last_for_annotation: true }",
       {"Message/T", "Message/annotation/mmmAD000002",
        "Message/reply-chain/T"}},
      {"cccAC000001", "document_id: 'D' parents { ids: 'P' }", {"Section/D"}},
      {"fffAO000001", "", {}},
      {"wwwAR000001",
       "deleted: true",
       {"Workgroup/all", "Workgroup/discoverable", "Workgroup/joined"}},
  };
  for (const auto& test : kCases) {
    Changes changes(Changes::SERVER);
    // Nothing is stored in this test. The parsed record is gone after this statement, so what
    // Changes keeps must not point into it.
    changes.AddObject(Type::Get(leveldb::Slice(test.id)),
                      *Parse(test.id, test.fields), /*add_index_changes=*/true);
    ChangesData serialized;
    changes.Serialize(&serialized);
    Lists lists;
    for (const auto& index : serialized.indexes()) {
      EXPECT_TRUE(index.in_place());
      lists.push_back(index.index_id());
    }
    EXPECT_EQ(lists, test.lists) << test.id << " " << test.fields;
  }
}

}  // namespace
}  // namespace syncer
