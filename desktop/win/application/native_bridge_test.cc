#include "wexa/native_bridge.h"

#include <gtest/gtest.h>

#include <latch>

#include "handlers.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "testing/desktop_host.h"
#include "testing/full_disk.h"
#include "testing/log_lines.h"

namespace syncer {
namespace {

using proto::bridge::FromJs;
using proto::bridge::FromJsResponse;
using proto::bridge::ToJs;
using Events = std::vector<std::string>;

std::string FromHex(const std::string& hex) {
  std::string bytes;
  for (size_t i = 0; i < hex.size(); i += 2) {
    bytes += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
  }
  return bytes;
}

Session Sent(const std::string& event) {
  const std::string name = "WebSocketMessage(";
  Session session;
  EXPECT_TRUE(event.starts_with(name));
  EXPECT_TRUE(session.ParseFromString(
      event.substr(name.size(), event.size() - name.size() - 1)));
  return session;
}

TEST(NativeBridge, HasTheHostActOnMessages) {
  DesktopHost host;
  host.Receive(R"(
      threads { id: 'tttAA000001' sequence: 1 secret_path: 'known' }
      documents { id: 'dddAB000001' sequence: 1 title: 'a/b\\c' }
      documents { id: 'dddAB000002' sequence: 1 }
      users { id: 'uuuAE000001' sequence: 1 multi_account_id: 'multi' }
      users { id: 'uuuAE000002' sequence: 1 emails { address: 'b@b.example' }
              company_data { id: 'cccAc000001' } })");

  using Fill = std::function<void(FromJs*)>;
  const Fill nothing = [](FromJs*) {};
  const auto open = [](const std::string& id, const std::string& path) {
    return [=](FromJs* message) {
      message->mutable_open_object_in_new_window()->set_object_id(id);
      message->mutable_open_object_in_new_window()->set_secret_path(path);
    };
  };
  const auto print = [](const std::string& id) {
    return [=](FromJs* message) {
      auto* request = message->mutable_print_document();
      request->set_document_id(id);
      request->set_secret_path("path");
      request->set_document_html("html");
      request->set_print_options("options");
      request->set_print_options_binary("binary");
      request->set_blob_ids("blobs");
    };
  };
  const struct {
    FromJs::Op op;
    Fill fill;
    Events events;
  } cases[] = {
      {FromJs::LOCAL_HISTORY_STATE_CHANGE,
       nothing,
       {"LocalHistoryStateChange(0, 0)"}},
      {FromJs::LOCAL_HISTORY_STATE_CHANGE,
       [](auto* m) {
         m->mutable_local_history_state_change()->set_can_undo(true);
         m->mutable_local_history_state_change()->set_can_redo(false);
       },
       {"LocalHistoryStateChange(1, 0)"}},
      {FromJs::OPEN_LINK,
       [](auto* m) { m->mutable_open_link()->set_url("a"); },
       {"OpenLink(a)"}},
      {FromJs::SET_OPEN_MOLE_OBJECT_IDS,
       [](auto* m) {
         m->mutable_set_open_mole_object_ids()->add_object_ids("b");
         m->mutable_set_open_mole_object_ids()->add_object_ids("a");
       },
       {"SetOpenMoleObjectIds(b a )"}},
      {FromJs::SIGN_OUT, nothing, {"SignOut(1)"}},
      {FromJs::SET_ACTIVE_DOCUMENT_EDITOR,
       nothing,
       {"SetEditorDocument(null)"}},
      {FromJs::SET_ACTIVE_DOCUMENT_EDITOR,
       [](auto* m) {
         m->mutable_set_active_document_editor()->set_document_id("id");
       },
       {"SetEditorDocument(id)"}},
      {FromJs::SET_FOREGROUND_OBJECT,
       [](auto* m) {
         m->mutable_set_foreground_object()->set_can_go_back(true);
       },
       {"SetForegroundObject(, null, 1, 0)"}},
      {FromJs::SET_FOREGROUND_OBJECT,
       [](auto* m) {
         m->mutable_set_foreground_object()->set_id("id");
         m->mutable_set_foreground_object()->set_title("title");
         m->mutable_set_foreground_object()->set_can_go_forward(true);
       },
       {"SetForegroundObject(id, title, 0, 1)"}},
      {FromJs::IMPORT_FILE, nothing, {"ImportFile(7, )"}},
      {FromJs::IMPORT_FILE,
       [](auto* m) { m->mutable_import_file()->set_folder_id("folder"); },
       {"ImportFile(7, folder)"}},
      {FromJs::PASTE, nothing, {"Paste()"}},
      {FromJs::DOWNLOAD_FILE,
       [](auto* m) {
         m->mutable_download_file()->mutable_file()->set_name("../a");
       },
       {"DownloadFile(, null, , ../a)"}},
      {FromJs::DOWNLOAD_FILE,
       [](auto* m) {
         auto* request = m->mutable_download_file();
         request->set_thread_id("thread");
         request->set_secret_path("path");
         request->mutable_file()->set_hash("hash");
         request->mutable_file()->set_name("name");
       },
       {"DownloadFile(thread, path, hash, name)"}},
      {FromJs::DOWNLOAD_FILE,
       [](auto* m) { m->mutable_download_file()->set_secret_path(""); },
       {"DownloadFile(, , , )"}},
      {FromJs::SWITCH_ACCOUNT,
       [](auto* m) { m->mutable_switch_account()->set_user_id("uuuAE000002"); },
       {"SwitchAccount(uuuAE000002, b@b.example, cccAc000001, multi)"}},
      {FromJs::SWITCH_ACCOUNT,
       [](auto* m) { m->mutable_switch_account()->set_user_id("uuuAE000003"); },
       {"SwitchAccount(uuuAE000003, null, null, multi)"}},

      {FromJs::OPEN_OBJECT_IN_NEW_WINDOW,
       open("x", ""),
       {"OpenWindow(x, null)"}},
      {FromJs::OPEN_OBJECT_IN_NEW_WINDOW,
       open("", "known"),
       {"OpenWindow(tttAA000001, known)"}},
      {FromJs::OPEN_OBJECT_IN_NEW_WINDOW, open("", "unknown"), {}},
      {FromJs::OPEN_OBJECT_IN_NEW_WINDOW, nothing, {}},

      {FromJs::PRINT_DOCUMENT,
       print("dddAB000001"),
       {"PrintDocument(7, abc, dddAB000001, path, html, options, binary, "
        "blobs)"}},
      {FromJs::PRINT_DOCUMENT,
       print("dddAB000002"),
       {"PrintDocument(7, [Untitled], dddAB000002, path, html, options, "
        "binary, blobs)"}},
      {FromJs::EXPORT_TO_FILE,
       [](auto* m) {
         auto* request = m->mutable_export_to_file();
         request->set_document_id("dddAB000001");
         request->set_file_type(proto::bridge::XLSX);
         request->set_secret_path("path");
         request->set_table_id("table");
         request->set_document_html("html");
         request->set_print_options("options");
         request->set_print_options_binary("binary");
         request->set_blob_ids("blobs");
       },
       {"ExportToFile(7, a/b\\c, xlsx, dddAB000001, path, table, html, "
        "options, binary, blobs)"}},
      // A kind of file that only a newer editor knows.
      {FromJs::EXPORT_TO_FILE,
       [](auto* m) {
         m->mutable_export_to_file()->set_document_id("dddAB000001");
         m->mutable_export_to_file()->mutable_unknown_fields()->append(
             "\x18\x63");
       },
       {"ToJsMessage(platform.native.bridge.invokeResponseCallbackBinary(7,"
        "\"+gUCCAA=\"), 0)"}},

      {FromJs::LOAD_DATA, nothing, {}},  // not by this road
      {FromJs::SHOW_TOAST, nothing, {}},
  };
  const LogLines log;
  for (const auto& c : cases) {
    FromJs message;
    message.set_op(c.op);
    message.set_request_id(7);
    c.fill(&message);
    host.window->handleMessageBinaryWithCode(ToBytes(message), 0);
    EXPECT_EQ(host.events.Take(), c.events) << c.op;
  }
  EXPECT_EQ(log.errors(),
            (Events{"Unknown secret path",
                    "OPEN_OBJECT_IN_NEW_WINDOW with no parameter"}));
  EXPECT_EQ(log.warnings(), (Events{"BRIDGE Unhandled bridge operation 63",
                                    "BRIDGE Unhandled bridge operation 84"}));

  host.window->handleMessageBinaryWithCode("\x08", FromJs::PASTE);
  host.window->handleMessageBinaryWithCode("\x08\x78", FromJs::PASTE);
  EXPECT_EQ(log.errors().size(), 4u);
  EXPECT_EQ(log.errors().back(),
            "Could not parse binary-encoded bridge message");

  // Nothing is needed of a host that does not serve a delegate.
  const auto bare = host.bridge.CreateNativeBridge(2);
  for (const auto& c : cases) {
    FromJs message;
    message.set_op(c.op);
    message.set_request_id(7);
    c.fill(&message);
    bare->handleMessageBinaryWithCode(ToBytes(message), 0);
  }
  bare->jsInitialized();
  EXPECT_TRUE(bare->InvokeOp("", ToJs::SET_ENVIRONMENT));
}

TEST(NativeBridge, RefusesExportsAtOnce) {
  DesktopHost host;
  host.Receive("folders { id: 'fffAO000001' sequence: 1 title: 'a' }");
  for (const char* id :
       {"dddAB000009", "temp:B0123456789abcdef0123456789abcdef", "x", "",
        "fffAO000001"}) {
    FromJs message;
    message.set_op(FromJs::PRINT_DOCUMENT);
    message.mutable_print_document()->set_document_id(id);
    host.Send(message);
    const FromJsResponse answer = host.WaitForAnswer();
    EXPECT_TRUE(answer.has_print_document());
    EXPECT_FALSE(answer.print_document().success());
    EXPECT_EQ(host.events.Take(), Events()) << id;
  }
}

TEST(NativeBridge, BytesForTheEditor) {
  DesktopHost host;
  const LogLines log;
  // A call that this platform doesn't answer.
  host.window->handleMessageBinaryWithCode(FromHex("08561007b2050408672a00"),
                                           FromJs::CALL_HANDLER);
  EXPECT_EQ(host.events.WaitFor("ToJsMessage"),
            "ToJsMessage(platform.native.bridge.invokeResponseCallbackBinary(7,"
            "\"\"), 0)");
  EXPECT_EQ(log.errors(), Events{"Handler not implemented: LOG_EXPERIMENT"});

  // An export to a kind of file that there is not.
  host.window->handleMessageBinaryWithCode(FromHex("085f1005fa05050a01781803"),
                                           FromJs::EXPORT_TO_FILE);
  host.window->InvokeJsKeyboardShortcut("k", NativeBridge::Modifiers(31));
  host.window->PrintedDocument(-1, true);
  EXPECT_TRUE(host.window->InvokeOp("", ToJs::SET_ENVIRONMENT, true));
  EXPECT_FALSE(host.window->InvokeOp("", 9999));
  EXPECT_EQ(
      host.events.Take(),
      (Events{"ToJsMessage(platform.native.bridge.invokeResponseCallbackBinary("
              "5,\"+gUCCAA=\"), 0)",
              "ToJsMessage(platform.native.bridge.handleToJsMessageBinary("
              "\"CErSBAUKAWsQDw==\"), 0)",
              "ToJsMessage(platform.native.bridge.invokeResponseCallbackBinary("
              "-1,\"mgYCCAE=\"), 0)",
              "ToJsMessage(platform.native.bridge.handleToJsMessageBinary("
              "\"CAo=\"), 1)"}));
}

TEST(NativeBridge, PushesToTheEditor) {
  DesktopHost host;
  host.window->FocusMessage("mmmAD000001");
  host.window->OpenChatMole("tttAA000001", std::nullopt);
  host.window->jsInitialized();
  const Events events = host.events.Take();
  ASSERT_EQ(events.size(), 3u);
  EXPECT_EQ(host.Decode<ToJs>(events[0]).focus_message().message_id(),
            "mmmAD000001");
  const auto mole = host.Decode<ToJs>(events[1]).open_chat_mole();
  EXPECT_EQ(mole.thread_id(), "tttAA000001");
  EXPECT_FALSE(mole.has_message_id());
  EXPECT_EQ(events[2], "Initialize()");
}

TEST(NativeBridge, DoesNotTakeAnUnknownHandlerForAnother) {
  DesktopHost host;
  host.Receive(R"(threads { id: 'tttAA000001' sequence: 1 starred: true }
      users { id: 'uuuAE000001' sequence: 1 starred_folder_id: 'fffAO000001' })");
  proto::handlers::Star_Request star;
  star.set_object_id("tttAA000001");
  FromJs message;
  message.set_op(FromJs::CALL_HANDLER);
  auto* call = message.mutable_call_handler();
  call->set_request_binary(ToBytes(star));
  call->mutable_unknown_fields()->AddVarint(1, 4);
  host.Send(message);
  EXPECT_FALSE(host.WaitForAnswer().has_call_handler());
  EXPECT_EQ(host.events.Take(), Events());

  // Without any number it is the first of them.
  call->mutable_unknown_fields()->Clear();
  star.set_starred(true);
  call->set_request_binary(ToBytes(star));
  host.Send(message);
  EXPECT_TRUE(host.WaitForAnswer().has_call_handler());
}

TEST(NativeBridge, ANewDocumentReachesTheServer) {
  DesktopHost host;
  host.Receive(R"(folders { id: 'fffAO000001' sequence: 1 }
      users { id: 'uuuAE000001' sequence: 1 personal_folder_id: 'fffAO000001' })");
  const auto created = host.Call<proto::handlers::CreateDocument_Response>(
      proto::handlers::CREATE_DOCUMENT,
      proto::handlers::CreateDocument_Request());
  ASSERT_TRUE(created);
  const std::string temp_id = created->thread_id();
  EXPECT_EQ(temp_id.size(), 7u + 3 + 32);
  EXPECT_TRUE(temp_id.starts_with("temp:A:"));
  // The other windows have heard of it by then.
  const Events events = host.events.Take();
  ASSERT_EQ(events.size(), 1u);
  EXPECT_TRUE(events[0].starts_with("UpdateWithHandlerChanges("));
  EXPECT_EQ(host.Decode<ToJs>(events[0]).op(), ToJs::UPDATE_FROM_HANDLER);

  host.StartUpdating();
  ASSERT_TRUE(host.server.WaitForRequests("save-payloads", 1));
  auto save = host.server.Requests("save-payloads")[0];
  EXPECT_EQ(save.method, "PUT");
  EXPECT_EQ(save.headers["authorization"], "Bearer token");
  EXPECT_EQ(save.headers["content-encoding"],
            save.body.size() > 1024 ? "gzip" : "");

  std::string server_id;
  while (server_id.empty()) {
    const std::string event = host.events.WaitFor("Application.ToJsMessage(");
    ASSERT_NE(event, "");
    const ToJs update = host.Decode<ToJs>(event);
    EXPECT_EQ(update.op(), ToJs::UPDATE_FROM_NETWORK);
    for (const auto& pair : update.update_from_network().changes().temp_ids()) {
      if (pair.temp_id() == temp_id) server_id = pair.real_id();
    }
  }
  host.bridge.StopUpdating(false, false);
  host.events.Take();

  FromJs load;
  load.set_op(FromJs::LOAD_DATA);
  load.mutable_load_data()->add_object_ids(temp_id);
  host.Send(load);
  const FromJsResponse loaded = host.WaitForAnswer();
  EXPECT_NE(ToBytes(loaded).find(server_id), std::string::npos);

  // The host may open a window on it by the id of before.
  const auto options = host.Decode<InitOptions>(host.window->InitOptions(
      temp_id, std::nullopt, false, false, false, std::nullopt));
  EXPECT_EQ(options.initial_object_id(), server_id);
}

// The editor may export a new document while it is saved, and go on using the
// ids of before.
TEST(NativeBridge, ExportsByTheIdsOfBeforeTheSave) {
  DesktopHost host;
  host.Receive(R"(folders { id: 'fffAO000001' sequence: 1 }
      users { id: 'uuuAE000001' sequence: 1 personal_folder_id: 'fffAO000001' })");
  for (int i = 0; i < 10; ++i) {
    ASSERT_TRUE(host.Call<proto::handlers::CreateDocument_Response>(
        proto::handlers::CREATE_DOCUMENT,
        proto::handlers::CreateDocument_Request()));
    const ToJs creation =
        host.Decode<ToJs>(host.events.WaitFor("UpdateWithHandlerChanges("));
    const Document& document =
        creation.update_from_handler().changes().data().documents(0);
    proto::handlers::UpdateFromEditor_Request edit;
    edit.set_thread_id(document.thread_id());
    edit.set_document_id(document.id());
    auto* table = edit.mutable_document_data()->add_sections();
    table->set_id(ID::NewTempId(proto::id::SECTION));
    table->set_position("a");
    ASSERT_TRUE(host.Call<proto::handlers::UpdateFromEditor_Response>(
        proto::handlers::UPDATE_FROM_EDITOR, edit));

    FromJs to_file = Bare(FromJs::EXPORT_TO_FILE);
    to_file.mutable_export_to_file()->set_document_id(document.id());
    to_file.mutable_export_to_file()->set_table_id(table->id());
    FromJs print = Bare(FromJs::PRINT_DOCUMENT);
    print.mutable_print_document()->set_document_id(document.id());

    host.StartUpdating();
    std::map<std::string, std::string> ids;  // by the temporary ones
    while (ids.empty()) {
      host.Send(to_file);
      for (const std::string& event : host.events.Take()) {
        if (event.starts_with("ExportToFile(")) {
          EXPECT_EQ(event.find("temp:"), std::string::npos) << event;
        } else if (event.starts_with("Application.ToJsMessage(")) {
          const ToJs update = host.Decode<ToJs>(event);
          for (const auto& pair :
               update.update_from_network().changes().temp_ids()) {
            ids[pair.temp_id()] = pair.real_id();
          }
        }
      }
    }
    host.bridge.StopUpdating(false, false);
    host.events.Take();
    host.Send(to_file);
    host.Send(print);
    const std::string id = ids[document.id()];
    EXPECT_EQ(host.events.Take(),
              (Events{"ExportToFile(7, , pdf, " + id + ", , " +
                          ids[table->id()] + ", , , , )",
                      "PrintDocument(7, , " + id + ", , , , , )"}));
  }
}

// The server makes the pages of what it has.
TEST(NativeBridge, SendsWhatWasTypedWhenItIsPrinted) {
  const SettableClock clock(1700000000000000);
  DesktopHost host;
  host.Receive(R"(threads { id: 'tttAA000001' sequence: 1 }
      documents { id: 'dddAB000001' sequence: 1 thread_id: 'tttAA000001' })");
  host.StartUpdating();
  host.Type(1);
  host.WaitForAnswer();
  ASSERT_NE(host.events.WaitFor("Application.ToJsMessage("), "");  // saved
  // So soon after a save, typing would wait for the next one.
  proto::handlers::UpdateFromEditor_Request typing;
  typing.set_thread_id("tttAA000001");
  typing.set_document_id("dddAB000001");
  auto* section = typing.mutable_document_data()->add_sections();
  section->set_id("sssAC000001");
  section->mutable_content()->mutable_table_body()->set_tab_position("a");
  ASSERT_TRUE(host.Call<proto::handlers::UpdateFromEditor_Response>(
      proto::handlers::UPDATE_FROM_EDITOR, typing));
  FromJs print = Bare(FromJs::PRINT_DOCUMENT);
  print.mutable_print_document()->set_document_id("dddAB000001");
  host.Send(print);
  EXPECT_TRUE(host.server.WaitForRequests("save-payloads", 2));
}

TEST(NativeBridge, SendsPresenceAndEditsByTheWebsocket) {
  DesktopHost host;
  const SettableClock clock(1700000000123456);
  FromJs message;
  message.set_op(FromJs::SEND_PRESENCE);
  auto* session = message.mutable_send_presence()->mutable_session();
  session->set_user_id("somebody");
  session->set_thread_id("tttAA000001");
  host.Send(message);

  message.set_op(FromJs::SEND_TRANSIENT_SECTIONS);
  auto* edits = message.mutable_send_transient_sections();
  edits->set_text_1("");
  edits->mutable_transient_sections()->set_document_id("dddAB000001");
  host.Send(message);

  const Events events = host.events.Take();
  ASSERT_EQ(events.size(), 2u);
  Session presence = Sent(events[0]);
  EXPECT_EQ(presence.session_id().size(), 36u + 2);
  EXPECT_TRUE(presence.session_id().ends_with("/1"));
  presence.clear_session_id();
  EXPECT_EQ(presence.ShortDebugString(),
            "user_id: \"uuuAE000001\" thread_id: \"tttAA000001\" device: "
            "WINDOWS now: 1700000000123");
  EXPECT_EQ(Sent(events[1]).ShortDebugString(),
            "transient_sections { document_id: \"dddAB000001\" }");
}

FromJs Subscription(const std::vector<std::string>& root_ids) {
  FromJs message;
  message.set_op(FromJs::SEND_ROOT_IDS_SUBSCRIPTION);
  message.set_request_id(1);
  message.mutable_send_root_ids_subscription()->mutable_root_ids()->Add(
      root_ids.begin(), root_ids.end());
  return message;
}

TEST(NativeBridge, SubscribesForAllWindowsTogether) {
  DesktopHost host;
  auto second = host.CreateWindow(2), tenth = host.CreateWindow(10);
  const auto subscribe = [&](NativeBridge* window,
                             const std::vector<std::string>& root_ids) {
    const FromJs message = Subscription(root_ids);
    window->handleMessageBinaryWithCode(ToBytes(message), message.op());
    const Events events = host.events.Take();
    return events.size() == 1 ? Sent(events[0]).ShortDebugString() : "";
  };
  EXPECT_EQ(subscribe(second.get(), {"b", "a"}),
            "subscribed_root_ids: \"b\" subscribed_root_ids: \"a\"");
  EXPECT_EQ(subscribe(tenth.get(), {"a"}),
            "subscribed_root_ids: \"a\" subscribed_root_ids: \"b\" "
            "subscribed_root_ids: \"a\"");
  second.reset();
  EXPECT_EQ(host.events.Take(), Events());
  EXPECT_EQ(subscribe(host.window.get(), {}), "subscribed_root_ids: \"a\"");
}

TEST(NativeBridge, TheNewestSubscriptionArrivesLast) {
  DesktopHost host;
  std::vector<std::unique_ptr<NativeBridge>> windows;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) windows.push_back(host.CreateWindow(i + 2));
  for (const auto& window : windows) {
    threads.emplace_back([&window] {
      for (int i = 0; i <= 100; ++i) {
        const FromJs message = Subscription({std::to_string(i)});
        window->handleMessageBinaryWithCode(ToBytes(message), message.op());
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  const Session session = Sent(host.events.Take().back());
  EXPECT_EQ(session.subscribed_root_ids_size(), 4);
  for (const std::string& id : session.subscribed_root_ids()) {
    EXPECT_EQ(id, "100");
  }
}

TEST(NativeBridge, Imports) {
  constexpr char kNoConnection[] =
      "We could not connect to Wexa. There may be a problem with your network "
      "connection, or there may be a temporary error with the service.";
  DesktopHost host;
  const auto bytes = [](const std::string& text) {
    return ToBytes(Record<proto::api::ImportFileResponse>(text));
  };
  const std::string imported = bytes(R"(thread_id: 'tttAA000001'
      syncer_response { payloads { threads { id: 'tttAA000001' sequence: 1 } } })");
  const struct {
    int request_id;
    std::optional<std::string> fetch_bytes;
    bool error;
    std::string thread_id, message;
  } cases[] = {
      {7, imported, false, "tttAA000001", ""},
      {7, bytes("show_failure_message: true failure_message: 'too large'"),
       false, "", "too large"},
      {7, std::nullopt, true, "", kNoConnection},
      {7, imported.substr(0, imported.size() - 1), false, "", kNoConnection},
      {7, "", false, "", kNoConnection},
      {-1, std::nullopt, true, "", kNoConnection},
  };
  for (const auto& c : cases) {
    host.window->ImportedFile(c.request_id, c.fetch_bytes, c.error);
    const FromJsResponse answer = host.WaitForAnswer();
    EXPECT_EQ(answer.import_file().thread_id(), c.thread_id);
    EXPECT_EQ(answer.import_file().error_message(), c.message);
  }
  host.window->ImportedFile(7, std::nullopt, false);
  EXPECT_FALSE(host.WaitForAnswer().has_import_file());
  host.events.Take();

  // The host began this one: nobody waits for an answer.
  host.window->ImportedFile(-1, imported, false);
  EXPECT_EQ(host.events.WaitFor("OpenWindow"), "OpenWindow(tttAA000001, )");
  for (const std::string& event : host.events.Take()) {
    EXPECT_TRUE(event.starts_with("Application.")) << event;
  }

  const FullDisk full_disk;
  const std::string other = bytes(R"(thread_id: 'tttAA000002'
      syncer_response { payloads { threads { id: 'tttAA000002' sequence: 1 } } })");
  host.window->ImportedFile(7, other, false);
  EXPECT_EQ(host.WaitForAnswer().import_file().error_message(), kNoConnection);
}

TEST(WaitingCalls, ShutDownWaitsForTheirAnswers) {
  DesktopHost host;
  std::latch shutting_down(1);
  host.server.Handle("load-object", [&](const SampleServer::Request& request) {
    shutting_down.wait();
    return host.server.DefaultReply(request);
  });
  host.StartUpdating();
  host.SendLoadObject("tttAA000001");
  ASSERT_TRUE(host.server.WaitForRequests("load-object", 1));

  const LogLines log;
  Events before_return;
  std::thread closer([&] {
    host.window->ShutDown();
    before_return = host.events.Take();
  });
  while (log.warnings().empty()) host.Send(Bare(FromJs::PASTE));
  EXPECT_EQ(log.warnings()[0],
            "NativeBridge has shut down. Cancelling "
            "handleMessageBinaryWithCode call.");
  shutting_down.count_down();
  closer.join();
  EXPECT_EQ(std::count_if(before_return.begin(), before_return.end(),
                          [](const std::string& event) {
                            return event.starts_with("ToJsMessage(");
                          }),
            1);
  host.Send(Bare(FromJs::PASTE));
  EXPECT_EQ(host.events.Take(), Events());
}

// The user opens a document while more calls wait for the server than run at
// once, and an edit takes long.
TEST(WaitingCalls, HoldUpNoDataLoad) {
  std::latch loaded(1);
  DesktopHost host;
  host.window->UpdateWithHandlerChangesDelegate = [&](const auto&) {
    loaded.wait();
  };
  host.server.Answer("load-object", {.delay_msec = -1});
  host.StartUpdating();
  for (int i = 10; i < 80; ++i) {
    host.SendLoadObject("tttAA0000" + std::to_string(i));
  }
  ASSERT_TRUE(host.server.WaitForRequests("load-object", 48));
  host.Type(1);
  host.Send(Bare(FromJs::LOAD_DATA));
  const std::string answer = host.events.WaitFor("ToJsMessage(");
  loaded.count_down();
  ASSERT_NE(answer, "");
  EXPECT_TRUE(host.Decode<FromJsResponse>(answer).has_load_data());

  host.server.Handle("load-object", nullptr);
  host.bridge.StopUpdating(false, false);  // cuts short those that wait
  // All are answered, and the edit.
  for (int i = 0; i < 70 + 1; ++i) {
    EXPECT_NE(host.events.WaitFor("ToJsMessage("), "") << i;
  }
}

TEST(WaitingCalls, EndWithTheWorkspace) {
  DesktopHost host;
  host.server.Answer("load-object", {.delay_msec = -1});
  host.StartUpdating();
  host.SendLoadObject("tttAA000001");
  ASSERT_TRUE(host.server.WaitForRequests("load-object", 1));
  host.bridge.Destroy();
  EXPECT_NE(host.events.WaitFor("ToJsMessage("), "");

  // The window is still there, and an upload may end now.
  host.window->ImportedFile(7, "", false);
  host.Send(Bare(FromJs::LOAD_DATA));
  EXPECT_EQ(host.window->InitOptions(std::nullopt, std::nullopt, false, false,
                                     false, std::nullopt),
            "");
}

TEST(NativeBridge, DelegatesMayShutWindowsDown) {
  DesktopHost host;
  const auto second = host.CreateWindow(2);
  std::latch all(3);
  host.window->SignOutDelegate = [&](bool) {
    all.arrive_and_wait();
    host.window->ShutDown();
    second->ShutDown();
  };
  second->SignOutDelegate = host.window->SignOutDelegate;
  const auto sign_out = [](NativeBridge* window) {
    DesktopHost::Send(Bare(FromJs::SIGN_OUT), window);
  };
  std::thread same(sign_out, host.window.get()), other(sign_out, second.get());
  sign_out(host.window.get());
  same.join();
  other.join();
  const LogLines log;
  host.Send(Bare(FromJs::PASTE));
  EXPECT_EQ(log.warnings().size(), 1u);
}

TEST(NativeBridgeDeathTest, ADelegateMustNotDestroyTheWindow) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  DesktopHost host;
  host.window->PasteDelegate = [&] { host.window.reset(); };
  EXPECT_DEATH(host.Send(Bare(FromJs::PASTE)),
               "CHECK failed: !destroyed_by_its_delegate");
}

TEST(NativeBridge, StartUpOptions) {
  DesktopHost host;
  host.Receive(R"(
      threads { id: 'tttAA000001' sequence: 1 document_id: 'dddAB000001'
                secret_path: 'known' }
      documents { id: 'dddAB000001' sequence: 1 thread_id: 'tttAA000001' }
      messages { id: 'mmmAD000001' sequence: 1 thread_id: 'tttAA000001' }
      sections { id: 'sssAC000001' sequence: 1 thread_id: 'tttAA000001'
                 document_id: 'dddAB000001' }
      rollout_state { partial_eventual_sync: true })");
  const auto get = [&](const std::optional<std::string>& object_id,
                       const std::optional<std::string>& secret_path) {
    const std::string js = host.window->InitOptions(object_id, secret_path,
                                                    true, false, false, "");
    EXPECT_TRUE(js.starts_with('"') && js.ends_with('"'));
    return host.Decode<InitOptions>(js);
  };

  InitOptions options = get(std::nullopt, std::nullopt);
  EXPECT_EQ(options.random_seed().size(), 36u);
  EXPECT_NE(options.random_seed(),
            get(std::nullopt, std::nullopt).random_seed());
  EXPECT_TRUE(options.has_seed_data());
  EXPECT_EQ(options.host().elements_base_host(), "elements.example");
  options.clear_random_seed();
  options.clear_seed_data();
  options.clear_seed_data_request();
  options.clear_host();
  const std::string url = host.server.url();
  EXPECT_EQ(options.ShortDebugString(),
            "user_id: \"uuuAE000001\" environment { type: DESKTOP_NATIVE "
            "device_type: WINDOWS system_version: \"Debian 12\" "
            "build_auto_increment: 78 } rollout_state { partial_eventual_sync: "
            "true } url_prefixes { server_web_prefix: "
            "\"https://web.example\" server_resource_prefix: \"" +
                url + "\" cdn_prefix: \"" + url +
                "/cdn/\" } open_mole_on_load: false show_signals_on_load: true "
                "open_thread_source: \"\" open_copy_template_dialog_on_load: "
                "false");
  for (int flag = 0; flag < 3; ++flag) {
    options = host.Decode<InitOptions>(
        host.window->InitOptions(std::nullopt, std::nullopt, flag == 0,
                                 flag == 1, flag == 2, std::nullopt));
    EXPECT_EQ(options.show_signals_on_load(), flag == 0);
    EXPECT_EQ(options.open_mole_on_load(), flag == 1);
    EXPECT_EQ(options.open_copy_template_dialog_on_load(), flag == 2);
  }

  const std::string thread =
      " bulk_loads { type: THREAD arg0: \"tttAA000001\" }";
  const struct {
    std::optional<std::string> object_id, secret_path;
    std::string initial_id, bulk_loads;
  } cases[] = {
      {std::nullopt, "known", "tttAA000001", thread},
      {std::nullopt, "unknown", "", ""},
      {"", "known", "", ""},
      {"dddAB000001", std::nullopt, "dddAB000001", thread},
      {"dddAB000009", std::nullopt, "dddAB000009", ""},
      {"sssAC000001", std::nullopt, "sssAC000001", thread},
      {"mmmAD000001", std::nullopt, "mmmAD000001",
       " bulk_loads { type: THREAD arg0: \"tttAA000001\" arg1: "
       "\"mmmAD000001\" }"},
      {"fffAO000001", std::nullopt, "fffAO000001",
       " bulk_loads { type: FOLDER arg0: \"fffAO000001\" }"},
      {"s:sssAC000001;cccAC000001", std::nullopt, "s:sssAC000001;cccAC000001",
       thread},
      {"navigation:inbox", std::nullopt, "navigation:inbox", ""},
      {"x", std::nullopt, "x", ""},
  };
  for (const auto& c : cases) {
    options = get(c.object_id, c.secret_path);
    EXPECT_EQ(options.initial_object_id(), c.initial_id);
    EXPECT_EQ(options.initial_object_secret_path(), c.secret_path.value_or(""));
    LoadData::Request request = options.seed_data_request();
    const bool has_id = request.object_ids_size() == 2;
    EXPECT_EQ(has_id, !c.initial_id.empty() && c.initial_id[0] != 'n');
    if (has_id) {
      EXPECT_EQ(request.object_ids(1), c.initial_id);
    }
    request.clear_object_ids();
    request.clear_cell_section_loads();
    EXPECT_EQ(request.ShortDebugString(),
              "bulk_loads { type: INBOX } bulk_loads { type: SIDEBAR arg0: "
              "\"uuuAE000001\" }" +
                  c.bulk_loads + " binary_pbs: true");
  }
  EXPECT_EQ(get("s:sssAC000001;cccAC000001", std::nullopt)
                .seed_data_request()
                .cell_section_loads(0)
                .ShortDebugString(),
            "document_id: \"dddAB000001\" thread_id: \"tttAA000001\" row_ids: "
            "\"sssAC000001\"");
}

}  // namespace
}  // namespace syncer
