// What else happens when records are written and named.

#include <gtest/gtest.h>

#include <algorithm>

#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/id.h"
#include "testing/local_data.h"
#include "testing/record.h"

namespace syncer {
namespace {

using Ids = std::vector<std::string>;

// Tests what follows from a write beyond the record itself: lists, unread counts, the search,
// look-ups and references to temporary ids. Tests write to the store in data_ and compare what
// Read() finds afterwards. Save() plays one exchange with the server, and what its callback writes
// falls between the sending and the answer, which is how edits made meanwhile are tried. Name()
// gives an answered record its id there. Some tests also call Reopen(), to see that loading from
// disk gives the same as writing did.
constexpr char kUser[] = "uuuAE000001";
constexpr char kThread[] = "tttAA000001";
constexpr char kFolder[] = "fffAO000001";
constexpr char kWorkgroup[] = "wwwAR000001";

class HooksTest : public testing::Test {
 protected:
  // In one batch.
  Changes Write(std::vector<AnyRecord*> records) {
    Changes changes(Changes::EDITOR);
    // EXPECT and not ASSERT, which cannot be used in a function that returns a value.
    EXPECT_TRUE(data_.storage->Write(records, &changes));
    return changes;
  }

  // A list that is kept in memory is read from there, so that the tests see what the program
  // would. For others ReadIndex() answers false and the stored keys are read.
  Ids Read(const std::string& name) {
    Ids ids;
    if (!data_.local_indexes->ReadIndex(name, &ids)) ids = data_.Ids(name);
    return ids;
  }

  // Whether any index is named after the object.
  bool IsInIndexName(const std::string& id) {
    // The slashes on both sides matter. In index/FolderObject/folder/fffAO000001/ZZY~#yyyAQ000001
    // the folder is part of the index's name, while the object's own id follows a # and is not
    // counted.
    for (const std::string& key : data_.Keys("index/")) {
      if (key.find("/" + id + "/") != std::string::npos) return true;
    }
    return false;
  }

  // Sends all edits. What `answer` makes of them comes back.
  Changes Save(const std::function<void(Payload* answer)>& answer) {
    Changes changes(Changes::SERVER);
    Payload sent;
    std::string client_id;
    int64_t sequence = 0;
    EXPECT_TRUE(data_.storage->ClaimDirtyObjects(&sent, &client_id, &sequence,
                                                 &changes));
    // What is sent is fixed by now. The callback changes a copy, since SavePayloads() needs both
    // sides, and records that it writes are in neither of them: they are still unsaved when the
    // answer is stored.
    Payload answered = sent;
    answer(&answered);
    EXPECT_TRUE(data_.storage->SavePayloads(sent, answered, &changes));
    return changes;
  }

  LocalData data_;
};

// Gives an answered record its id.
template <typename T>
void Name(T* record, const std::string& id) {
  // Taken while id() is still the temporary one; after set_id() it would be lost.
  record->set_temp_id(record->id());
  record->set_id(id);
  record->set_sequence(1);
}

// A record that was made here and not sent yet.
template <typename T>
T MakeNew(proto::id::Type type, const std::string& fields = "") {
  // The dirty mark makes it an unsaved edit, which Save() then claims.
  T record = Record<T>("dirty: 1 " + fields);
  record.set_id(ID::NewTempId(type));
  return record;
}

// Whether a thread is unread depends on its own record and on the user's member record, and both
// may come in one batch. The newest visible message is 100, so a seen mark of 100 means read and
// one of 99 leaves a message unread.
TEST_F(HooksTest, ReadStateGoesByBothRecordsOfABatch) {
  auto thread = Record<Thread>(
      "id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1 inbox_position: 7 "
      "thread_class: TWO_PERSON_CHAT member_id: 'mmmAF000001' "
      "seen_message_sequence: 100 "
      "inbox_record { max_inbox_visible_message_sequence: 100 }");
  auto member = Record<ThreadMember>(
      "id: 'mmmAF000001' root_id: 'tttAA000001' sequence: 1 "
      "thread_id: 'tttAA000001' user_id: 'uuuAE000001' "
      "seen_message_sequence: 100");
  EXPECT_FALSE(Write({&thread, &member}).unread_count_changed());
  EXPECT_EQ(Read("Thread/unread"), Ids{});

  // Marked as unread.
  member.set_seen_message_sequence(99);
  thread.set_seen_message_sequence(99);
  thread.set_unread_count(1);
  // The member comes first this time and the thread came first before, so the result cannot hang
  // on the order within a batch.
  EXPECT_TRUE(Write({&member, &thread}).unread_count_changed());
  EXPECT_EQ(Read("Thread/unread"), Ids{kThread});
  EXPECT_EQ(Read("Thread/messages/unread"), Ids{kThread});
  EXPECT_EQ(data_.local_indexes->NumUnreadChats(), 1u);

  // Somebody else has read it.
  auto other = member;
  other.set_id("mmmAF000002");
  other.set_user_id("uuuAE000002");
  other.set_seen_message_sequence(100);
  // This member has seen 100 but belongs to uuuAE000002, so the user's own mark of 99 still
  // decides.
  EXPECT_FALSE(Write({&other}).unread_count_changed());
  EXPECT_EQ(Read("Thread/unread"), Ids{kThread});

  // Hidden from the inbox.
  thread.set_notification_level(proto::users::NotificationLevel::HIDDEN);
  // The seen marks and unread_count stay as they were. The level alone takes the chat off both
  // lists and brings the count back to 0.
  EXPECT_TRUE(Write({&thread, &member}).unread_count_changed());
  EXPECT_EQ(Read("Thread/unread"), Ids{});
  EXPECT_EQ(Read("Thread/messages/unread"), Ids{});
  EXPECT_EQ(data_.local_indexes->NumUnreadChats(), 0u);

  // Read by the member's record alone, as another device has it.
  thread.clear_notification_level();
  Write({&thread});
  EXPECT_EQ(Read("Thread/unread"), Ids{kThread});
  // The thread's record still has its mark of 99 and an unread_count of 1, so an empty list shows
  // that the member's 100 is enough.
  member.set_seen_message_sequence(100);
  EXPECT_TRUE(Write({&member}).unread_count_changed());
  EXPECT_EQ(Read("Thread/unread"), Ids{});

  // It is read after a start too, so that the next message counts.
  data_.Reopen();
  EXPECT_EQ(data_.local_indexes->NumUnreadChats(), 0u);
  // With 100 seen, a newest visible message of 101 makes the chat unread. Had the start counted it
  // as unread already, there would be no change to report.
  thread.mutable_inbox_record()->set_max_inbox_visible_message_sequence(101);
  EXPECT_TRUE(Write({&thread}).unread_count_changed());
}

// For a moment a new chat is known by two ids and must not count as two. In the first round it
// stays unread and the count remains 1. In the second that chat is still there, so the new one
// makes 2, and the answer, which has it read, leaves 1.
TEST_F(HooksTest, AnUnreadChatCountsOnceWhenItGetsItsId) {
  auto chat = Record<Thread>(
      "dirty: 1 inbox_position: 7 thread_class: GROUP_CHAT unread_count: 1");
  for (const bool is_read : {false, true}) {
    SCOPED_TRACE(is_read);
    chat.set_id(ID::NewTempId(proto::id::THREAD));
    EXPECT_TRUE(Write({&chat}).unread_count_changed());
    const size_t count = data_.local_indexes->NumUnreadChats();
    const Changes changes = Save([&](Payload* answer) {
      Name(answer->mutable_threads(0), is_read ? "tttAA000002" : kThread);
      if (is_read) answer->mutable_threads(0)->clear_unread_count();
    });
    // A new id alone does not change the count, so nothing is reported in the first round.
    EXPECT_EQ(changes.unread_count_changed(), is_read);
    // As a number is_read is 0 or 1, the chats that the answer takes off the count.
    EXPECT_EQ(data_.local_indexes->NumUnreadChats(), count - is_read);
  }
}

// References are put right in two ways: the answer brings the new ids in the records that were
// sent, and the storage has to rewrite the records that were not.
TEST_F(HooksTest, WhatBelongsToANewThreadFollowsItsId) {
  const std::string temp_thread = ID::NewTempId(proto::id::THREAD);
  const std::string temp_object = ID::NewTempId(proto::id::FOLDER_OBJECT);
  auto thread = Record<Thread>("dirty: 1 id: '" + temp_thread + "'");
  auto message = Record<Message>("dirty: 1 created_usec: 1 thread_id: '" +
                                 temp_thread + "' has_references: true");
  message.set_id(ID::NewTempId(proto::id::MESSAGE));
  auto object = Record<FolderObject>("dirty: 1 folder_id: 'fffAO000001'");
  object.set_id(temp_object);
  object.set_object_id(temp_thread);
  Write({&thread, &message, &object});

  Message typed_meanwhile = message;
  typed_meanwhile.set_id(ID::NewTempId(proto::id::MESSAGE));
  typed_meanwhile.set_created_usec(2);
  const Changes changes = Save([&](Payload* answer) {
    // Written after the claim, this message is missing from the answer and still names the
    // temporary thread. So the change of its thread_id has to come from the storage.
    Write({&typed_meanwhile});
    Name(answer->mutable_threads(0), kThread);
    Name(answer->mutable_messages(0), "mmmAD000001");
    answer->mutable_messages(0)->set_thread_id(kThread);
    Name(answer->mutable_folder_objects(0), "oooAQ000001");
    answer->mutable_folder_objects(0)->set_object_id(kThread);
  });

  EXPECT_EQ(data_.storage->Read<Message>(typed_meanwhile.id())->thread_id(),
            kThread);
  // The message typed later has a created_usec of 2 against 1 and is expected second. As a copy it
  // has has_references too, so the same two stand in the list of references.
  const Ids messages = {"mmmAD000001", typed_meanwhile.id()};
  for (const char* name :
       {"Message/tttAA000001", "Message/top-level/tttAA000001",
        "Message/reference/tttAA000001"}) {
    EXPECT_EQ(Read(name), messages) << name;
  }
  EXPECT_EQ(Read("FolderObject/object/tttAA000001"), Ids{"oooAQ000001"});
  EXPECT_FALSE(IsInIndexName(temp_thread));

  ChangesData serialized;
  changes.Serialize(&serialized);
  std::map<std::string, std::string> renamed;
  for (const auto& name : serialized.index_temp_ids()) {
    renamed[name.temp_id()] = name.real_id();
  }
  // An editor that knows the list by its temporary name needs the pair of names to follow it. A
  // missing pair would give an empty string here and fail.
  EXPECT_EQ(renamed["Message/" + temp_thread], "Message/tttAA000001");
}

// The thread has its id from the start, so the reply's annotation is the one reference that has to
// follow.
TEST_F(HooksTest, RepliesToANewMessageFollowItsId) {
  const std::string temp_message = ID::NewTempId(proto::id::MESSAGE);
  auto message = Record<Message>("dirty: 1 thread_id: 'tttAA000001'");
  message.set_id(temp_message);
  Write({&message});

  // The copy brings the dirty mark and the thread along; it needs an id of its own and the message
  // that it answers.
  auto reply = message;
  reply.set_id(ID::NewTempId(proto::id::MESSAGE));
  reply.mutable_annotation()->set_id(temp_message);
  Save([&](Payload* answer) {
    Write({&reply});
    Name(answer->mutable_messages(0), "mmmAD000001");
  });
  EXPECT_EQ(data_.storage->Read<Message>(reply.id())->annotation().id(),
            "mmmAD000001");
  EXPECT_EQ(Read("Message/annotation/mmmAD000001"), Ids{reply.id()});
  EXPECT_FALSE(IsInIndexName(temp_message));
}

// One answer brings two new ids, the document's and the list's. The item depends on both, through
// document_id and through its parent, so the second replacement must not undo the first.
TEST_F(HooksTest, WhatBelongsToANewDocumentFollowsItsId) {
  const std::string temp_document = ID::NewTempId(proto::id::DOCUMENT);
  const std::string temp_list = ID::NewTempId(proto::id::SECTION);
  auto document = Record<Document>("dirty: 1 thread_id: 'tttAA000001'");
  document.set_id(temp_document);
  Section list;
  list.add_dirty(1);
  list.set_id(temp_list);
  list.set_thread_id(kThread);
  list.set_document_id(temp_document);
  // The paths give the order expected below: a for the list, a-a for its item and b for the
  // paragraph.
  list.set_position_path("a");
  Write({&document, &list});

  // Typed while the document is saved: a paragraph, which keeps its id, an item
  // of the list and a comment on the list.
  Section paragraph = list;
  paragraph.set_id("temp:C:abc" + ID::RandomHexId());
  paragraph.set_position_path("b");
  Section item = list;
  item.set_id(ID::NewTempId(proto::id::SECTION));
  item.set_position_path("a-a");
  item.mutable_parents()->add_ids(temp_list);
  auto comment = Record<Message>("dirty: 1 thread_id: 'tttAA000001'");
  comment.set_id(ID::NewTempId(proto::id::MESSAGE));
  comment.mutable_annotation()->set_id(temp_list);
  Save([&](Payload* answer) {
    Write({&paragraph, &item, &comment});
    Name(answer->mutable_documents(0), "dddAB000001");
    Name(answer->mutable_sections(0), "cccAC000001");
    answer->mutable_sections(0)->set_document_id("dddAB000001");
  });

  // Read back into the variables, so that the later writes start from the stored records with
  // their new ids and not from what was typed.
  for (Section* section : {&paragraph, &item}) {
    *section = *data_.storage->Read<Section>(section->id());
    EXPECT_EQ(section->document_id(), "dddAB000001");
  }
  EXPECT_EQ(item.parents().ids(0), "cccAC000001");
  EXPECT_EQ(data_.storage->Read<Message>(comment.id())->annotation().id(),
            "cccAC000001");
  EXPECT_EQ(Read("Section/dddAB000001"),
            (Ids{"cccAC000001", item.id(), paragraph.id()}));
  EXPECT_EQ(Read("Section/child/cccAC000001"), Ids{item.id()});
  EXPECT_EQ(Read("Message/annotation/cccAC000001"), Ids{comment.id()});

  // Moved afterwards, nothing is listed twice.
  paragraph.set_position_path("0");
  // The path 0 sorts before a, so the paragraph now leads. Entries left under the former paths b
  // and a-a would show up as ids listed twice.
  item.set_position_path("a-b");
  Write({&paragraph, &item});
  EXPECT_EQ(Read("Section/dddAB000001"),
            (Ids{paragraph.id(), "cccAC000001", item.id()}));
  EXPECT_EQ(Read("Section/child/cccAC000001"), Ids{item.id()});
}

// A folder is named in two roles, as the container in folder_id and as the contained in object_id,
// and both have to follow its new id.
TEST_F(HooksTest, WhatBelongsToANewFolderFollowsItsId) {
  const std::string temp_folder = ID::NewTempId(proto::id::FOLDER);
  Folder folder;
  folder.add_dirty(1);
  folder.set_id(temp_folder);
  Write({&folder});

  // While it is saved, a thread is put into it and it is put into another one.
  auto inside = Record<FolderObject>("dirty: 1 position: 'aaa'");
  inside.set_id(ID::NewTempId(proto::id::FOLDER_OBJECT));
  inside.set_folder_id(temp_folder);
  inside.set_object_id(kThread);
  // This one stands in a folder that has its id already, so only what it contains is to be
  // renamed.
  auto outside = inside;
  outside.set_id(ID::NewTempId(proto::id::FOLDER_OBJECT));
  outside.set_folder_id("fffAO000002");
  outside.set_object_id(temp_folder);
  Save([&](Payload* answer) {
    Write({&inside, &outside});
    Name(answer->mutable_folders(0), kFolder);
  });
  EXPECT_EQ(Read("FolderObject/folder/fffAO000001"), Ids{inside.id()});
  EXPECT_EQ(Read("FolderObject/object/fffAO000001"), Ids{outside.id()});
  EXPECT_FALSE(IsInIndexName(temp_folder));
}

// For example somebody who is added while the parent is being saved.
TEST_F(HooksTest, WhatIsMadeMeanwhileFollowsItsNewParent) {
  // Three parents get their ids in one answer, so each id has to reach the right children and no
  // others.
  auto thread = MakeNew<Thread>(proto::id::THREAD);
  auto folder = MakeNew<Folder>(proto::id::FOLDER);
  auto workgroup = MakeNew<Workgroup>(proto::id::WORKGROUP);
  Write({&thread, &folder, &workgroup});

  const std::string in_thread = "thread_id: '" + thread.id() + "'";
  auto document = MakeNew<Document>(proto::id::DOCUMENT, in_thread);
  auto thread_member =
      MakeNew<ThreadMember>(proto::id::THREAD_MEMBER, in_thread);
  auto thread_invitation =
      MakeNew<InvitedThreadMember>(proto::id::INVITED_THREAD_MEMBER, in_thread);
  const std::string in_folder = "folder_id: '" + folder.id() + "'";
  auto subfolder =
      MakeNew<Folder>(proto::id::FOLDER, "parent_id: '" + folder.id() + "'");
  auto folder_member =
      MakeNew<FolderMember>(proto::id::FOLDER_MEMBER, in_folder);
  auto folder_invitation =
      MakeNew<InvitedFolderMember>(proto::id::INVITED_FOLDER_MEMBER, in_folder);
  auto workgroup_member = MakeNew<WorkgroupMember>(
      proto::id::WORKGROUP_MEMBER, "workgroup_id: '" + workgroup.id() + "'");
  // Only the three parents are sent here. The seven records that name them are written after the
  // claim, with the temporary ids in them.
  Save([&](Payload* answer) {
    Write({&document, &thread_member, &thread_invitation, &subfolder,
           &folder_member, &folder_invitation, &workgroup_member});
    Name(answer->mutable_threads(0), kThread);
    Name(answer->mutable_folders(0), kFolder);
    Name(answer->mutable_workgroups(0), kWorkgroup);
  });

  EXPECT_EQ(Read("ThreadMember/tttAA000001"), Ids{thread_member.id()});
  EXPECT_EQ(Read("InvitedThreadMember/tttAA000001"),
            Ids{thread_invitation.id()});
  EXPECT_EQ(Read("FolderMember/fffAO000001"), Ids{folder_member.id()});
  EXPECT_EQ(Read("InvitedFolderMember/fffAO000001"),
            Ids{folder_invitation.id()});
  EXPECT_EQ(Read("WorkgroupMember/wwwAR000001"), Ids{workgroup_member.id()});
  // The next exchange shows the records as they go out, where the lists above show only their
  // index entries. For the document and the subfolder this is the one check. The parent folder has
  // been saved, so folders(0) is the subfolder.
  Save([](Payload* sent) {
    EXPECT_EQ(sent->documents(0).thread_id(), kThread);
    EXPECT_EQ(sent->thread_members(0).thread_id(), kThread);
    EXPECT_EQ(sent->invited_thread_members(0).thread_id(), kThread);
    EXPECT_EQ(sent->folders(0).parent_id(), kFolder);
    EXPECT_EQ(sent->folder_members(0).folder_id(), kFolder);
    EXPECT_EQ(sent->invited_folder_members(0).folder_id(), kFolder);
    EXPECT_EQ(sent->workgroup_members(0).workgroup_id(), kWorkgroup);
  });
}

// The ids run the same way as the positions, xxx before yyy, so a list sorted by id would fail the
// last check.
TEST_F(HooksTest, FoldersShowTheLastPlacedFirst) {
  auto place = [this](const std::string& id, const std::string& position) {
    auto object = Record<FolderObject>("folder_id: 'fffAO000001'");
    object.set_id(id);
    object.set_position(position);
    Write({&object});
  };
  place("xxxAQ000001", "aaa");
  place("yyyAQ000001", "aab");
  // The letters are turned round, a to Z and b to Y, and a ~ closes the position. So aab becomes
  // ZZY~, which sorts before the ZZZ~ of aaa.
  EXPECT_EQ(data_.Keys("index/FolderObject/folder/"),
            (Ids{"index/FolderObject/folder/fffAO000001/ZZY~#yyyAQ000001",
                 "index/FolderObject/folder/fffAO000001/ZZZ~#xxxAQ000001"}));
  EXPECT_EQ(Read("FolderObject/folder/fffAO000001"),
            (Ids{"yyyAQ000001", "xxxAQ000001"}));
}

TEST_F(HooksTest, RecordsFeedTheSearch) {
  auto thread = Record<Thread>("id: 'tttAA000001' secret_path: 'path'");
  auto document = Record<Document>(
      "id: 'dddAB000001' thread_id: 'tttAA000001' "
      "table_metadatas { metadatas { deleted: false } }");
  auto folder = Record<Folder>("id: 'fffAO000001' title: 'Budget'");
  auto user = Record<User>("id: 'uuuAE000002' name: 'Ann'");
  auto contact =
      Record<Contact>("id: 'cccAJ000001' user_id: 'uuuAE000002' affinity: 0.5");
  // No User record comes with this contact, so the contact alone has to make the user known to the
  // search.
  auto stranger = Record<Contact>(
      "id: 'cccAJ000002' user_id: 'uuuAE000003' affinity: 0.25");
  auto member = Record<CompanyMember>(
      "id: 'mmmAd000001' user_id: 'uuuAE000004' name: 'Bo'");
  auto invited = Record<InvitedCompanyMember>(
      "id: 'mmmAh000001' is_lightweight_user: true");
  auto workgroup = Record<Workgroup>("id: 'wwwAR000001' name: 'Team'");
  auto element = Record<ElementConfig>("id: 'eeeAj000001' name: 'Poll'");
  Write({&thread, &document, &folder, &user, &contact, &stranger, &member,
         &invited, &workgroup, &element});

  Autocomplete* const search = data_.local_indexes->autocomplete();
  // Here it matters only that the search knows the id; the affinity it gives is not compared.
  for (const char* id : {kThread, kFolder, "mmmAd000001", "mmmAh000001",
                         "wwwAR000001", "eeeAj000001"}) {
    double affinity = 1;
    EXPECT_TRUE(search->GetAffinity(id, &affinity)) << id;
  }
  double affinity = 0;
  // The user's own record has no affinity. The 0.5 has to come from the contact that names this
  // user.
  EXPECT_TRUE(search->GetAffinity("uuuAE000002", &affinity));
  EXPECT_EQ(affinity, 0.5);
  EXPECT_TRUE(search->GetAffinity("uuuAE000003", &affinity));
  EXPECT_EQ(affinity, 0.25);
  Ids with_tables;
  // The table is in the document, yet the question is about the thread, so the search has to go by
  // the document's thread_id.
  search->FilterThreadsWithTables({kThread}, &with_tables);
  EXPECT_EQ(with_tables, Ids{kThread});
}

TEST_F(HooksTest, LookUpsFollowTheRecords) {
  auto user = Record<User>(
      "id: 'uuuAE000001' sequence: 1 company_data { id: 'cccAc000001' }");
  auto contact =
      Record<Contact>("id: 'cccAJ000001' sequence: 1 user_id: 'uuuAE000002'");
  auto colleague = Record<CompanyMember>(
      "id: 'mmmAd000001' sequence: 1 user_id: 'uuuAE000002' "
      "company_id: 'cccAc000001'");
  auto member = Record<WorkgroupMember>(
      "id: 'mmmAS000001' sequence: 1 user_id: 'uuuAE000001'");
  auto document = Record<Document>(
      "id: 'dddAB000001' sequence: 1 thread_id: 'tttAA000001'");
  Write({&user, &contact, &member, &document});
  // Nothing ties the contact's user to a company yet. The colleague's record then places that user
  // in cccAc000001, the company in the user's own record, and the contact is listed.
  EXPECT_EQ(Read("Contact/site"), Ids{});
  Write({&colleague});

  // The first round sees what the writes left in memory and the second what Reopen() loaded from
  // disk, so both ways of filling the look-ups have to agree.
  for (const char* when : {"as written", "as loaded"}) {
    SCOPED_TRACE(when);
    EXPECT_EQ(Read("Contact/site"), Ids{"cccAJ000001"});
    std::string id;
    EXPECT_TRUE(data_.local_indexes->GetWorkgroupMemberId(kUser, &id));
    EXPECT_EQ(id, "mmmAS000001");
    EXPECT_TRUE(data_.local_indexes->GetThreadIdForDocId("dddAB000001", &id));
    EXPECT_EQ(id, kThread);
    data_.Reopen();
  }
}

// The address book knows colleagues by the domains of the user's company.
TEST_F(HooksTest, TheAddressBookFollowsTheDomainsOfTheCompany) {
  auto user = Record<User>("id: 'uuuAE000001' company_id: 'cccAc000001'");
  auto other = Record<User>("id: 'uuuAE000002' company_id: 'cccAc000002'");
  auto import = Record<ServiceImport>(
      "id: 'iiiAZ000001' contacts { name: 'Ann' emails: 'ann@acme.com' } "
      "contacts { name: 'Bo' emails: 'bo@home.org' }");
  Write({&user, &import});
  // No company record is stored yet, so there are no domains to choose by and both contacts are
  // expected.
  const Ids all = {"ann@acme.com", "bo@home.org"};
  EXPECT_EQ(Read("AddressBookContact/site"), all);

  auto company = Record<Company>("id: 'cccAc000001' domain: 'acme.com'");
  auto named =
      Record<Company>("id: 'cccAc000001' domain: 'acme.com' name: 'Acme'");
  auto larger = Record<Company>(
      "id: 'cccAc000001' domain: 'acme.com' additional_domains: 'home.org'");
  auto other_company = Record<Company>("id: 'cccAc000002' domain: 'home.org'");
  auto renamed = user;
  renamed.set_name("Me");
  auto moved = user;
  moved.set_company_id("cccAc000002");
  // The cases run in order on one store, each building on those before. Writing the company again
  // or naming it leaves its domains alone, so the list is not made anew. The seventh case moves
  // the user to the company whose domain home.org was stored in the fourth, and Bo takes Ann's
  // place. The eighth moves the user back, and the ninth adds home.org to the first company, which
  // lists both.
  const struct {
    AnyRecord* written;
    bool is_made_anew;
    Ids colleagues;
  } cases[] = {
      {&company, true, {"ann@acme.com"}},
      {&company, false, {"ann@acme.com"}},
      {&named, false, {"ann@acme.com"}},
      {&other_company, false, {"ann@acme.com"}},
      {&other, false, {"ann@acme.com"}},
      {&renamed, false, {"ann@acme.com"}},
      {&moved, true, {"bo@home.org"}},
      {&user, true, {"ann@acme.com"}},
      {&larger, true, all},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.written->ShortDebugString());
    ChangesData told;
    Write({c.written}).Serialize(&told);
    const auto& lists = told.indexes();
    // Checked apart from the contents, as a list could be right and still have been announced
    // without need.
    EXPECT_EQ(std::any_of(lists.begin(), lists.end(),
                          [](const auto& list) {
                            return list.index_id() == "AddressBookContact/site";
                          }),
              c.is_made_anew);
    EXPECT_EQ(Read("AddressBookContact/site"), c.colleagues);
  }
}

// The user's two marks stand at 10. Signals at 20 are past them, while the old one at exactly 10
// counts as seen and read.
TEST_F(HooksTest, SignalsAreCountedAndListed) {
  auto user = Record<User>(
      "id: 'uuuAE000001' sequence: 1 seen_signals_usec: 10 "
      "read_signals_usec: 10");
  auto first = Record<Signal>(
      "id: 'sssAe000001' unseen_usec: 20 badge_usec: 5 unread_usec: 20 "
      "display_usec: 100");
  auto second = Record<Signal>(
      "id: 'sssAe000002' unseen_usec: 20 unread_usec: 20 display_usec: 200");
  auto old = Record<Signal>(
      "id: 'sssAe000003' unseen_usec: 10 unread_usec: 10 display_usec: 300");
  Write({&user});
  // Its unseen_usec of 20 is past the mark, but the badge_usec of 5 keeps it out of the count. The
  // second signal has no badge_usec and does count.
  EXPECT_FALSE(Write({&first}).unread_count_changed());
  EXPECT_TRUE(Write({&second, &old}).unread_count_changed());

  for (const char* when : {"as written", "as loaded"}) {
    SCOPED_TRACE(when);
    EXPECT_EQ(data_.local_indexes->SignalsNumUnseen(), 1u);
    std::vector<std::pair<std::string, std::string>> entries;
    ASSERT_TRUE(data_.local_indexes->Read("Signal/unread", &entries));
    ASSERT_EQ(entries.size(), 2u);
    // The latest display_usec comes first, 200 before 100. The old signal has the highest, 300,
    // and would lead if it were wrongly listed.
    EXPECT_EQ(entries[0].first, "sssAe000002");
    EXPECT_EQ(DecodeOrderedInt64(entries[0].second, true), 200);
    EXPECT_EQ(entries[1].first, "sssAe000001");
    data_.Reopen();
  }

  // What others saw does not count.
  auto other =
      Record<User>("id: 'uuuAE000002' sequence: 1 seen_signals_usec: 30");
  // A mark of 30 is past the unseen_usec of all three signals, so the count would fall to 0 if it
  // were taken for the user's own.
  EXPECT_FALSE(Write({&other}).unread_count_changed());
  EXPECT_EQ(data_.local_indexes->SignalsNumUnseen(), 1u);

  second.set_deleted(true);
  // This was the one signal that counted, so its deletion changes the count. The first, which is
  // unread but not counted, stays listed.
  EXPECT_TRUE(Write({&second}).unread_count_changed());
  EXPECT_EQ(Read("Signal/unread"), Ids{"sssAe000001"});

  // But the record of any user empties the list, and the editor reads it again.
  other.set_read_signals_usec(30);
  ChangesData told;
  // The mark of 30 is past the unread_usec of 20 of the signal still listed.
  Write({&other}).Serialize(&told);
  ASSERT_EQ(told.indexes_size(), 1);
  EXPECT_EQ(told.indexes(0).index_id(), "Signal/unread");
  EXPECT_EQ(Read("Signal/unread"), Ids{});
}

}  // namespace
}  // namespace syncer
