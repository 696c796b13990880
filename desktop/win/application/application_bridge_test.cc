/*
 * Drives the bridge as a desktop host would, against a test server and a store in a folder of the
 * test's own. DesktopHost holds the bridge and notes the delegates' calls as texts such as
 * "Application.SignOut(0)", which the tests compare or decode into messages. It opens the bridge
 * on the test's thread, which thereby is the main one; calls that must come from elsewhere go
 * through OnOtherThread. Tests that open the store again call Destroy in between, since Initialize
 * refuses a bridge that still has a workspace.
 */
#include "wexa/application_bridge.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <sstream>

#include "handlers.pb.h"
#include "syncer/app/handlers/element_frame.h"
#include "syncer/core/base/clock.h"
#include "testing/desktop_host.h"
#include "testing/full_disk.h"
#include "testing/handler_text.h"
#include "testing/log_lines.h"
#include "testing/store_files.h"

namespace syncer {
namespace {

namespace fs = std::filesystem;
using proto::bridge::ToJs;
using Events = std::vector<std::string>;
using InitStatus = ApplicationBridge::InitStatus;

// A file that can't be opened reads as an empty string, so callers compare with text that is not
// empty.
std::string ReadFile(const fs::path& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// Takes one store through damage, repair, wiping and bad input, each step relying on what the last
// left on disk.
TEST(ApplicationBridge, Opening) {
  DesktopHost host;
  host.Receive(
      "threads { id: 'tttAA000001' sequence: 1 thread_class: GROUP_CHAT }");
  host.bridge.Destroy();
  // The second call finds no workspace and must do nothing.
  host.bridge.Destroy();
  // The test's server is at 127.0.0.1, and yet:
  const fs::path store = host.folder() / "uuuAE000001.2.0";
  ASSERT_TRUE(fs::exists(store / "CURRENT"));

  // CURRENT names the manifest that LevelDB starts from, so with junk in it the store opens only
  // by a repair.
  std::ofstream(store / "CURRENT") << "junk";
  {
    // Lasts to the end of the block, so the next Initialize has room again.
    const FullDisk no_room_for_a_repair(1 << 20);
    EXPECT_EQ(host.Initialize(), InitStatus::IO_ERROR);
    // The failed opening left a workspace behind, which would stop the next Initialize at its
    // CHECK.
    host.bridge.Destroy();
  }
  EXPECT_EQ(host.Initialize(), InitStatus::OK);
  EXPECT_TRUE(host.bridge.InitializeIndexes());
  // The group chat from the beginning is still known, so the store was repaired and not started
  // afresh.
  EXPECT_TRUE(host.bridge.ShouldOpenObjectInMole("tttAA000001"));
  // The bridge has the store open, and wiping must fail until Destroy lets go of it.
  EXPECT_FALSE(ApplicationBridge::WipeDatabase(host.kUserId, host.folder()));
  host.bridge.Destroy();

  EXPECT_TRUE(ApplicationBridge::WipeDatabase(host.kUserId, host.folder()));
  EXPECT_FALSE(fs::exists(store / "CURRENT"));
  fs::remove_all(store);  // the repair leaves a folder there
  // A plain file where the store's folder should be is another way to an IO error, without any
  // damage to repair.
  std::ofstream(store) << "a plain file";
  EXPECT_EQ(host.Initialize(), InitStatus::IO_ERROR);
  host.bridge.Destroy();
  fs::remove(store);

  // The last id needs its length of 3, or it would end at the null character and be a plain "a".
  // No Destroy is needed in the loop, as these ids are turned down before a workspace is made.
  for (const std::string& id :
       {std::string("../a"), std::string("a\\b"), std::string("a\0b", 3)}) {
    EXPECT_EQ(host.Initialize(id), InitStatus::OTHER);
    EXPECT_FALSE(ApplicationBridge::WipeDatabase(id, host.folder()));
  }
  // A lone 0xFF says that more bytes follow, and none do, so it can't be parsed as a Host.
  EXPECT_EQ(host.Initialize(host.kUserId, "\xFF"), InitStatus::HOST_READ_ERROR);
  // Neither the bad ids nor the bad host data got as far as making a store.
  EXPECT_FALSE(fs::exists(store));

  Host description;
  description.set_web_base_url("https://other.example");
  EXPECT_EQ(host.Initialize(host.kUserId, ToBytes(description)),
            InitStatus::OK);
  // The other addresses are empty although Initialize was given them as parameters too: host data
  // is not mixed with them.
  EXPECT_EQ(host.bridge.GetHostDictionary(),
            (std::vector<std::pair<std::string, std::string>>{
                {"api_base_url", ""},
                {"web_base_url", "https://other.example"},
                {"cdn_base_url", ""},
                {"elements_base_host", ""}}));
  EXPECT_EQ(host.bridge.GetElementResourcesDirectory(),
            (host.folder() / "uuuAE000001.staticResources").string());
  EXPECT_TRUE(host.bridge.DatabaseIsEmpty());
}

// The store opens, and the start comes upon a bad block.
TEST(ApplicationBridge, TellsWhenTheStartHasNoRoomForARepair) {
  DesktopHost host;
  host.Restart();  // a start has a table made of the log
  host.bridge.Destroy();
  const std::string store = host.folder() / "uuuAE000001.2.0";
  // Spoils the table and not CURRENT, so that the damage is met later than in the test above.
  FlipBit(StoreFiles(store, ".ldb").back(), 20);
  // The same start is tried twice without room, as the second begins with damage that the first
  // has already come upon. Both must say IO_ERROR.
  for (const char* start : {"meets the block", "knows of it"}) {
    SCOPED_TRACE(start);
    const FullDisk no_room_for_a_repair(1 << 20);
    const LogLines log;
    EXPECT_EQ(host.Initialize(), InitStatus::IO_ERROR);
    EXPECT_TRUE(log.errors().back().starts_with(
        "SYNCER Unable to repair DB at " + store + ": IO error: "))
        << log.errors().back();
    host.bridge.Destroy();
  }
  // With room again the repair succeeds, so the failed attempts did not spoil the store further.
  EXPECT_EQ(host.Initialize(), InitStatus::OK);
}

TEST(ApplicationBridgeDeathTest, KeepsToTheMainThread) {
  // This style runs the test program anew for each death, so the child does not inherit the flags
  // or threads of tests that ran before.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Must stand before the host is made, which names the main thread.
  EXPECT_DEATH(ApplicationBridge::IsMainThread(), "CHECK failed: main_thread_");
  DesktopHost host;
  EXPECT_DEATH(ApplicationBridge::SetMainThread(), "CHECK failed: !once");
  // The host is open already. The name in the text is that of a local variable in Initialize, so
  // renaming it there breaks this line.
  EXPECT_DEATH(host.Initialize(), "CHECK failed: !database_");
  // The two rules are opposite: questions belong on the main thread, while starting must stay off
  // it. The pattern is a regular expression, hence the escaped brackets.
  EXPECT_DEATH(
      host.OnOtherThread([&] { return host.bridge.HasUnseenSignals(); }),
      "CHECK failed: IsMainThread\\(\\)");
  EXPECT_DEATH(host.bridge.StartUpdating(true),
               "CHECK failed: !IsMainThread\\(\\)");
  // Without this, Initialize would stop at the open workspace before it looked at the delegates.
  host.bridge.Destroy();
  host.bridge.SignOutDelegate = nullptr;
  EXPECT_DEATH(host.Initialize(), "CHECK failed: SignOutDelegate");
}

TEST(ApplicationBridge, SignsOutWhenTheServerSaysSo) {
  constexpr char kInvalid[] = "OAuth token is invalid or expired";
  constexpr char kExpired[] =
      "OAuth token is invalid or expired (simple expiration)";
  DesktopHost host;
  // The status decides whether to sign out and the body decides the argument: 401 with the simple
  // expiration gives 0, 401 with the other text gives 1, and the same text with 200 gives no call.
  const struct {
    int status;
    std::string body;
    Events events;
  } cases[] = {{401, kExpired, {"Application.SignOut(0)"}},
               {401, kInvalid, {"Application.SignOut(1)"}},
               {200, kInvalid, {}}};
  for (const auto& c : cases) {
    host.server.Answer("zero-partial", {.status = c.status, .body = c.body});
    EXPECT_FALSE(host.OnOtherThread([&] { return host.bridge.UpdateInbox(); }));
    EXPECT_EQ(host.events.Take(), c.events);
  }
}

TEST(ApplicationBridge, PassesOnWhatTheWebsocketBrings) {
  DesktopHost host;
  const auto update = [&](const std::string& bytes) {
    return host.OnOtherThread(
        [&] { return host.bridge.UpdateFromWebsocket(bytes, false); });
  };
  // No bytes are a valid, empty response, whereas 0xFF is a broken one. Neither reaches the host.
  EXPECT_TRUE(update(""));
  EXPECT_FALSE(update("\xFF"));
  EXPECT_EQ(host.events.Take(), Events());

  // Sections that carry the user's own id are not passed back; those of document 'd' go out in one
  // message.
  EXPECT_EQ(host.Receive("transient_sections { user_id: 'uuuAE000001' }"),
            Events());
  Events events = host.Receive("transient_sections { document_id: 'd' }");
  ASSERT_EQ(events.size(), 1u);
  ToJs message = host.Decode<ToJs>(events[0]);
  EXPECT_EQ(message.op(), ToJs::RECEIVE_TRANSIENT_SECTIONS);
  EXPECT_EQ(message.receive_transient_sections().document_id(), "d");

  // Presence alone goes out once, as it came.
  const std::string now = std::to_string(timestamp() / 1000);
  // The texts are spelled just as ShortDebugString prints them, quotes and spaces included, so one
  // string serves as both input and expected output.
  for (const std::string& presence :
       {"sessions { user_id: \"uuuAE000002\" session_id: \"a\" "
        "thread_id: \"tttAA000001\" now: " +
            now + " }",
        std::string("presence_updates { user_id: \"uuuAE000002\" }")}) {
    events = host.Receive(presence);
    ASSERT_EQ(events.size(), 1u) << presence;
    message = host.Decode<ToJs>(events[0]);
    EXPECT_EQ(message.op(), ToJs::UPDATE_FROM_NETWORK);
    EXPECT_EQ(message.update_from_network().changes().ShortDebugString(),
              "data { " + presence + " }");
  }

  host.bridge.WebsocketDisconnected();
  events = host.events.Take();
  ASSERT_EQ(events.size(), 1u);
  message = host.Decode<ToJs>(events[0]);
  // Losing the connection tells the page which presences to drop. The second time there are none
  // left, so nothing is sent.
  EXPECT_GT(message.update_from_network().changes().presence_ids_size(), 0);
  host.bridge.WebsocketDisconnected();
  EXPECT_EQ(host.events.Take(), Events());
}

TEST(ApplicationBridge, Notifications) {
  DesktopHost host;
  // Only the first of the three is to be shown: the second is of type SIGNAL and the third has no
  // body. In this raw string the parser of the text format, not the compiler, turns \303\244 into
  // two bytes.
  const std::string payload = R"(
      notifications { object_id: 'a' title: 'abc' body: '\303\244'
                      message { message_id: 'm' } picture_hash: 'p'
                      recipient_id: 'r' timeout_ms: 5 }
      notifications { type: SIGNAL title: 'a' body: 'b' }
      notifications { title: 'a' })";
  // Without notify the same payload shows nothing.
  EXPECT_EQ(host.Receive(payload), Events());
  EXPECT_EQ(
      host.Receive(payload, /*notify=*/true),
      Events{
          "Application.Notification(YQ==, bQ==, YWJj, w6Q=, cA==, cg==, 5)"});

  // Of a type that only a newer server knows.
  proto::api::SyncerResponse response;
  *response.mutable_payloads() =
      Record<Payload>("notifications { title: 'a' body: 'b' }");
  // The enum has no name for 9, so it is written as a raw field under the number of type. Title
  // and body are there, so only the type can be what keeps it from being shown.
  response.mutable_payloads()
      ->mutable_notifications(0)
      ->mutable_unknown_fields()
      ->AddVarint(Notification::kTypeFieldNumber, 9);
  EXPECT_TRUE(host.OnOtherThread([&] {
    return host.bridge.UpdateFromWebsocket(ToBytes(response), /*notify=*/true);
  }));
  EXPECT_EQ(host.events.Take(), Events());
}

TEST(ApplicationBridge, TellsOfUnseenSignals) {
  DesktopHost host;
  EXPECT_FALSE(host.bridge.HasUnseenSignals());
  const Events events =
      host.Receive("signals { id: 'sssAe000001' sequence: 1 unseen_usec: 5 }");
  EXPECT_TRUE(host.bridge.HasUnseenSignals());
  // One change makes two calls, the message to the page first and then the count for the linked
  // account.
  ASSERT_EQ(events.size(), 2u);
  EXPECT_TRUE(events[0].starts_with("Application.ToJsMessage("));
  EXPECT_TRUE(events[1].starts_with("Application.UpdateLinkedAccount("));
  for (const std::string& event : events) {
    EXPECT_TRUE(event.ends_with("), uuuAE000001)")) << event;
  }
  // Reads the count from any text of that form, be it a noted event or the decoded answer of
  // GetLinkedAccountInitializationData.
  const auto count = [&](const std::string& call) {
    const ToJs message = host.Decode<ToJs>(call);
    return message.update_linked_account_data()
        .changes()
        .data()
        .linked_account_data(0)
        .unseen_signals_count();
  };
  EXPECT_EQ(count(events[1]), 1);
  for (const bool clear : {false, true}) {
    EXPECT_EQ(count(modp::b64_decode(
                  host.bridge.GetLinkedAccountInitializationData(clear))),
              clear ? 0 : 1);
  }
}

TEST(ApplicationBridge, TellsOfEditsThatTheServerDoesNotTake) {
  // Under the test's control, so that waits between attempts pass without real time.
  SettableClock clock(1700000000000000);
  DesktopHost host;
  host.Receive("threads { id: 'tttAA000001' sequence: 1 }");
  host.Type(1);
  host.WaitForAnswer();
  host.server.Answer("save-payloads", {.status = 503});
  // On a thread of its own, because the bridge refuses this call on the main one.
  std::thread([&] { host.bridge.StartBackgroundUpdating(); }).join();
  // Keeps the clock moving so that the waits between attempts run out. Declared after clock and
  // host, the thread is stopped and joined before either is destroyed.
  const std::jthread back_offs([&](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::yield()) clock.Advance(1);
  });
  const auto next_report = [&] {
    const std::string event =
        host.events.WaitFor("Application.UpdateUnsavedChanges(");
    // Anything unexpected, an empty text included, becomes a string that differs from the first
    // report. The loop below then ends and the comparison fails, instead of going round for ever.
    if (!event.ends_with("), uuuAE000001)")) return "not a report: " + event;
    const ToJs message = host.Decode<ToJs>(event);
    EXPECT_EQ(message.op(), ToJs::UPDATE_UNSAVED_CHANGES);
    return message.update_unsaved_changes()
        .unsaved_changes()
        .ShortDebugString();
  };
  const std::string unsaved = next_report();
  // An assertion that stops the test, since the loop below compares with this text.
  ASSERT_EQ(unsaved,
            "unsaved_changes { thread_id: \"tttAA000001\" section_ids: "
            "\"sssAC000001\" } most_recent_response_status_code: 503");

  // Takes back the 503 so that the next attempt can succeed.
  host.server.Handle("save-payloads", nullptr);
  std::string report = unsaved;
  while (report == unsaved) report = next_report();
  // An empty report says that no edit is waiting any more and that no status is left to show.
  EXPECT_EQ(report, "");
}

TEST(ApplicationBridge, WarnsOfNewsThatTheDiskRefuses) {
  DesktopHost host;
  const std::string news = ToBytes(Record<proto::api::SyncerResponse>(
      "payloads { threads { id: 'tttAA000001' sequence: 1 } }"));
  // The disk is full only while the update runs, as FullDisk lives inside the lambda.
  EXPECT_FALSE(host.OnOtherThread([&] {
    const FullDisk full_disk;
    return host.bridge.UpdateFromWebsocket(news, false);
  }));
  const Events events = host.events.Take();
  ASSERT_FALSE(events.empty());
  // Only the last call is checked, as others may come before the warning.
  EXPECT_EQ(events.back(), "Application.WarnDatabaseWriteError()");
}

TEST(ApplicationBridge, AnswersTheHostsQuestions) {
  DesktopHost host;
  EXPECT_EQ(host.bridge.GetCompanyId(), std::nullopt);
  host.Receive(R"(
      users { id: 'uuuAE000001' sequence: 1 company_data { id: 'cccAc000001' } }
      companies { id: 'cccAc000001' sequence: 1 allow_file_import: false }
      threads { id: 'tttAA000001' sequence: 1 thread_class: TWO_PERSON_CHAT }
      threads { id: 'tttAA000002' sequence: 1 })");
  EXPECT_EQ(host.bridge.GetCompanyId(), "cccAc000001");
  // The id alone does not make a name: it stays absent until the company data brings one, in a
  // record whose sequence is 2 and so above the stored 1.
  EXPECT_EQ(host.bridge.GetCompanyName(), std::nullopt);
  host.Receive(R"(users { id: 'uuuAE000001' sequence: 2
                          company_data { id: 'cccAc000001' name: 'a' } })");
  EXPECT_EQ(host.bridge.GetCompanyName(), "a");

  // A two-person chat opens there; a plain thread, an unknown one and the id of a company do not.
  EXPECT_TRUE(host.bridge.ShouldOpenObjectInMole("tttAA000001"));
  EXPECT_FALSE(host.bridge.ShouldOpenObjectInMole("tttAA000002"));
  EXPECT_FALSE(host.bridge.ShouldOpenObjectInMole("tttAA000009"));
  EXPECT_FALSE(host.bridge.ShouldOpenObjectInMole("cccAc000001"));

  // No id at all means no restriction, but an id that names no known company restricts both. The
  // known company forbids only import, so export stays open.
  const struct {
    std::optional<std::string> id;
    bool import, export_;
  } cases[] = {{std::nullopt, false, false},
               {"", true, true},
               {"tttAA000001", true, true},
               {"cccAc000009", true, true},
               {"cccAc000001", true, false}};
  for (const auto& c : cases) {
    EXPECT_EQ(host.bridge.ImportIsRestricted(c.id), c.import);
    EXPECT_EQ(host.bridge.ExportIsRestricted(c.id), c.export_);
  }

  // Until the server has told how far its news reaches.
  EXPECT_TRUE(host.bridge.DatabaseIsEmpty());
  host.server.Answer("zero-partial",
                     {.body = ToBytes(Record<proto::api::SyncerResponse>(
                          "payloads { min_updated_usec: 5 }"))});
  EXPECT_TRUE(host.OnOtherThread([&] { return host.bridge.UpdateInbox(); }));
  EXPECT_FALSE(host.bridge.DatabaseIsEmpty());
}

TEST(ApplicationBridge, ServesElementsFromTheirFiles) {
  using proto::handlers::GetElementFrame_Request;
  DesktopHost host;
  // The server offers files under their hashes, while the manifest ties the hashes to names.
  host.server.Answer("/cdn/h1", {.body = "code"});
  host.server.Answer("/cdn/h2", {.body = "code in French"});
  const auto manifest = Record<ElementResourceManifest>(R"(
      resources_sequence: 7 js_files { name: 'a.js' hash: 'h1' }
      localized_js_files { name: 'dist/h1-fr.js' hash: 'h2' })");
  auto news = Record<proto::api::SyncerResponse>(R"(payloads {
      element_configs { id: 'eeeAj000001' sequence: 1 }
      parcels { type: ELEMENT_RESOURCE_MANIFEST key: 'eeeAj000001'
                version: '1' } })");
  // The parcel carries the manifest as serialized bytes, which the text above could not spell
  // readably.
  news.mutable_payloads()->mutable_parcels(0)->set_data(ToBytes(manifest));
  ASSERT_TRUE(host.OnOtherThread(
      [&] { return host.bridge.UpdateFromWebsocket(ToBytes(news), false); }));
  // Clears what the update itself raised, so that the message awaited below is one sent after the
  // files came.
  host.events.Take();
  // The manifest is of use once its files are here.
  host.StartUpdating();
  ASSERT_NE(host.events.WaitFor("Application.ToJsMessage("), "");
  EXPECT_EQ(ReadFile(host.bridge.GetElementResourceFilePath("eeeAj000001", "7",
                                                            "a.js")),
            "code");

  using Params = std::map<std::string, std::optional<std::string>>;
  // Two keys are present without a value, which differs from leaving them out, as the end of this
  // test shows.
  const Params params = {
      {"element_config_id", "eeeAj000001"},
      {"dev_base_href", std::nullopt},
      {"elements_js_url", "https://w.example/e.js"},
      {"elements_module_loader_js_url", "https://w.example/m.js"},
      {"elements_css_url", "https://w.example/e.css"},
      {"cdn_base_url", "https://c.example"},
      {"base_href", "https://w.example"},
      {"img_src", "https://i.example,https://j.example"},
      {"extra_domains", std::nullopt},
      {"frame_type", "controller-frame"},
  };
  // The same parameters as a message; the list in img_src, parted by a comma, becomes two entries.
  const std::string request = R"(
      element_config_id: 'eeeAj000001'
      elements_js_url: 'https://w.example/e.js'
      elements_module_loader_js_url: 'https://w.example/m.js'
      elements_css_url: 'https://w.example/e.css'
      cdn_base_url: 'https://c.example' base_href: 'https://w.example'
      img_src: 'https://i.example' img_src: 'https://j.example' )";
  const struct {
    Params params;  // in place of those above
    std::string request;
  } cases[] = {
      {{}, "frame_type: CONTROLLER_FRAME"},
      {{{"frame_type", "view-frame"},
        {"language", "fr"},
        {"extra_domains", "https://x.example,https://y.example"}},
       "frame_type: VIEW_FRAME language_codes: 'fr' "
       "extra_domains: 'https://x.example' extra_domains: 'https://y.example'"},
      {{{"frame_type", "view-frame"}, {"dev_base_href", "https://d.example"}},
       "frame_type: VIEW_FRAME dev_base_href: 'https://d.example'"},
  };
  for (const auto& c : cases) {
    Params all = c.params;
    // insert leaves keys that are already there, so the values of the case win over the common
    // ones.
    all.insert(params.begin(), params.end());
    const auto frame = host.bridge.GetElementFrame(all);
    ASSERT_TRUE(frame);
    const auto expected =
        HandlerMessage<GetElementFrame_Request>(request + c.request);
    EXPECT_EQ(frame->first,
              ElementFramePage(expected, ElementConfig(), manifest));
    EXPECT_EQ(frame->second, ElementFramePolicy(expected, manifest));
  }

  const LogLines log;
  // Leaves out one key at a time. Each absence gives no frame and one line in the log, so ten
  // parameters make ten errors.
  for (const auto& [key, value] : params) {
    auto incomplete = params;
    incomplete.erase(key);
    EXPECT_EQ(host.bridge.GetElementFrame(incomplete), std::nullopt) << key;
  }
  EXPECT_EQ(log.errors().size(), params.size());
  auto other = params;
  other["frame_type"] = "other";
  EXPECT_EQ(host.bridge.GetElementFrame(other), std::nullopt);
}

TEST(ApplicationBridge, Logging) {
  DesktopHost host;
  const fs::path path = host.folder() / "wexa.log";
  std::ofstream(path).close();
  // The file exists beforehand with wider permissions, to show that opening the log narrows them
  // to the owner's.
  fs::permissions(path, fs::perms(0644));
  ApplicationBridge::SetLogFolder(host.folder());
  ApplicationBridge::InitializeLogging();
  // Were the second call to add another channel, the lines compared below would come twice.
  ApplicationBridge::InitializeLogging();
  EXPECT_EQ(fs::status(path).permissions(), fs::perms(0600));
  // -1 is no level and is logged at the fallback, whose printed name is NOCOMMIT.
  ApplicationBridge::Log(-1, "a.cc", 1, "f", "odd");
  // Only the last part of the path is printed, also with backslashes.
  ApplicationBridge::Log(3, "D:\\src\\a.cc", 42, "f", "x");
  std::istringstream file(ReadFile(path));
  Events lines;
  for (std::string line; std::getline(file, line);) {
    // The time varies, so only its form is checked: a T after the 10 characters of the date. The
    // next line cuts off all 19 characters of date and time.
    EXPECT_EQ(line.find('T'), std::string("2024-03-05").size());
    lines.push_back(line.substr(std::string("2024-03-05T14:07:09").size()));
  }
  EXPECT_EQ(lines, (Events{" NOCOMMIT [a.cc:1] odd", " ERROR [a.cc:42] x"}));

  proto::handlers::LoadLogMessages_Request request;
  // With room for one message, the latest is the one returned.
  request.set_limit(1);
  const auto messages = host.Call<proto::handlers::LoadLogMessages_Response>(
      proto::handlers::LOAD_LOG_MESSAGES, request);
  ASSERT_TRUE(messages);
  ASSERT_EQ(messages->messages_size(), 1);
  EXPECT_EQ(messages->messages(0).message(), "x");
  EXPECT_EQ(messages->messages(0).level(), LogMessage::ERROR);

  // The log is open by now, so the diagnostic must still find the line in the first folder and not
  // look in this one.
  ApplicationBridge::SetLogFolder("/too/late");
  const std::string report = ApplicationBridge::GenerateDiagnostic();
  EXPECT_NE(ReadFile(report).find(" ERROR [a.cc:42] x\n"), std::string::npos);
  fs::remove(report);
}

TEST(ApplicationBridge, Diagnostic) {
  const std::string path = ApplicationBridge::GenerateDiagnostic();
  EXPECT_NE(ReadFile(path), "");
  fs::remove(path);

  // The folder does not exist, so the lookup of the temporary folder fails and no file is made.
  // The variable is removed again for the tests that follow.
  setenv("TMPDIR", "/none", 1);
  EXPECT_EQ(ApplicationBridge::GenerateDiagnostic(), "");
  unsetenv("TMPDIR");
}

}  // namespace
}  // namespace syncer
