/*
 * Tests the handlers that turn a secret path, a url slug or a document id into thread and folder
 * ids, and the one that records a visit in the user's sidebar. Each test stores the records it
 * needs and calls a handler through `engine_`. Lookups are judged by their response, visits by
 * what `Written()` gives of the last call. The visits build on each other: each one finds the
 * sidebar as the earlier ones left it.
 */
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class LookupsTest : public HandlerTest {};

TEST_F(LookupsTest, LinksLeadToObjects) {
  Store<Thread>(
      {"id: 'tttAA000001' url_slug: 'chat' "
       "link_settings { secret_path: 'thread' }"});
  Store<Folder>(
      {"id: 'fffAO000001' url_slug: 'folder' "
       "link_settings { secret_path: 'folder' }"});
  ResolveSecretPath_Request path;
  ResolveSecretPath_Response object;
  path.set_secret_path("thread");
  EXPECT_TRUE(engine_.Call(&Handlers::ResolveSecretPath, path, &object));
  EXPECT_EQ(object.thread_id(), "tttAA000001");
  EXPECT_FALSE(object.has_folder_id());
  // Otherwise the thread id of the first answer could still stand in the response when the folder
  // is checked.
  object.Clear();
  path.set_secret_path("folder");
  EXPECT_TRUE(engine_.Call(&Handlers::ResolveSecretPath, path, &object));
  EXPECT_EQ(object.folder_id(), "fffAO000001");
  EXPECT_FALSE(object.has_thread_id());
  path.set_secret_path("x");
  EXPECT_FALSE(engine_.Call(&Handlers::ResolveSecretPath, path));

  ResolveChatSlug_Request chat;
  ResolveChatSlug_Response thread;
  chat.set_url_slug("chat");
  EXPECT_TRUE(engine_.Call(&Handlers::ResolveChatSlug, chat, &thread));
  EXPECT_EQ(thread.thread_id(), "tttAA000001");
  // A slug counts for its own kind alone: 'folder' is stored, but on a folder, so no thread is
  // found.
  chat.set_url_slug("folder");
  EXPECT_FALSE(engine_.Call(&Handlers::ResolveChatSlug, chat));

  ResolveFolderSlug_Request slug;
  ResolveFolderSlug_Response folder;
  slug.set_url_slug("folder");
  EXPECT_TRUE(engine_.Call(&Handlers::ResolveFolderSlug, slug, &folder));
  EXPECT_EQ(folder.folder_id(), "fffAO000001");
  slug.set_url_slug("chat");
  EXPECT_FALSE(engine_.Call(&Handlers::ResolveFolderSlug, slug));
}

TEST_F(LookupsTest, DocumentsLeadToThreads) {
  Store<Document>(
      {"id: 'dddAB000001' thread_id: 'tttAA000001' "
       "table_metadatas { metadatas {} }",
       "id: 'dddAB000002' thread_id: 'tttAA000002'"});
  GetThreadIdForDocId_Request document;
  GetThreadIdForDocId_Response thread;
  EXPECT_FALSE(engine_.Call(&Handlers::GetThreadIdForDocId, document));
  document.set_document_id("dddAB000002");
  EXPECT_TRUE(engine_.Call(&Handlers::GetThreadIdForDocId, document, &thread));
  EXPECT_EQ(thread.thread_id(), "tttAA000002");

  GetThreadIdsWithTablesFromList_Request list;
  GetThreadIdsWithTablesFromList_Response tables;
  // The first thread is asked for twice and answered twice. The second has a document without
  // tables and the third has no document, so both drop out.
  for (const char* id :
       {"tttAA000001", "tttAA000002", "tttAA000003", "tttAA000001"}) {
    list.add_thread_ids(id);
  }
  EXPECT_TRUE(
      engine_.Call(&Handlers::GetThreadIdsWithTablesFromList, list, &tables));
  EXPECT_EQ(Texts(tables.thread_ids().begin(), tables.thread_ids().end()),
            (Texts{"tttAA000001", "tttAA000001"}));
}

TEST_F(LookupsTest, TheLastVisitStandsFirst) {
  RecordObjectVisit_Request request;
  request.set_object_id("fffAO000001");
  request.set_priority(7);
  // No user is stored yet, so nothing leads to a sidebar. At the next refusal there is a user, but
  // the folder it names is missing.
  EXPECT_FALSE(engine_.Call(&Handlers::RecordObjectVisit, request));
  Store<User>({"id: 'uuuAE000001' sidebar_folder_id: 'sidAO000001'"});
  EXPECT_FALSE(engine_.Call(&Handlers::RecordObjectVisit, request));
  Store<Folder>(
      {"id: 'sidAO000001' generated_sidebar { "
       "  recent_items { object_id: 'a' } "
       "  recent_items { object_id: 'fffAO000001' priority: 1 } "
       "  recent_items { object_id: 'b' } }"});
  EXPECT_TRUE(engine_.Call(&Handlers::RecordObjectVisit, request));
  const std::string begin = "folders id: 'sidAO000001' sequence: 1 ";
  const std::string folder =
      "recent_items { object_type: FOLDER object_id: 'fffAO000001' "
      "priority: 7 } ";
  const std::string rest =
      "recent_items { object_id: 'a' } recent_items { object_id: 'b' } }";
  // The stored entry moves from the middle to the front and its priority goes from 1 to 7, while
  // 'a' and 'b' keep their order.
  EXPECT_EQ(Written(), Texts{begin + "generated_sidebar { " + folder + rest});
  // The request sets no type, so the THREAD that is written comes from the id.
  request.set_object_id("tttAA000001");
  EXPECT_TRUE(engine_.Call(&Handlers::RecordObjectVisit, request));
  EXPECT_EQ(Written(), Texts{begin +
                             "generated_sidebar { recent_items { "
                             "object_type: THREAD object_id: 'tttAA000001' "
                             "priority: 7 } " +
                             folder + rest});
  request.set_object_id("dddAB000001");
  EXPECT_FALSE(engine_.Call(&Handlers::RecordObjectVisit, request));
  EXPECT_TRUE(engine_.changes.empty(false));

  // One made here stands there once, also when the server has named it.
  CreateSharedFolder_Response made;
  EXPECT_TRUE(engine_.Call(&Handlers::CreateSharedFolder,
                           CreateSharedFolder_Request(), &made));
  request.set_object_id(made.folder_id());
  EXPECT_TRUE(engine_.Call(&Handlers::RecordObjectVisit, request));
  const std::string id = Save()[made.folder_id()];
  // The request still holds the temporary id, which must lead to the entry that now bears the
  // server's id.
  EXPECT_TRUE(engine_.Call(&Handlers::RecordObjectVisit, request));
  const auto sidebar = engine_.Read<Folder>("sidAO000001")->generated_sidebar();
  EXPECT_EQ(sidebar.recent_items(0).object_id(), id);
  // The made folder, the thread, the stored folder, 'a' and 'b'. A second entry for the made
  // folder would give 6.
  EXPECT_EQ(sidebar.recent_items_size(), 5);
}

}  // namespace
}  // namespace syncer
