// A host can always end a window and the workspace, whatever its delegates do
// meanwhile; one that breaks the rules is told which.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <latch>
#include <stdexcept>

#include "handlers.pb.h"
#include "testing/desktop_host.h"
#include "testing/log_lines.h"

namespace syncer {
namespace {

using proto::bridge::FromJs;
using InitStatus = ApplicationBridge::InitStatus;
using Texts = std::vector<std::string>;

// Whether the window refuses its calls: ShutDown or Destroy has begun.
bool IsClosed(NativeBridge* window) {
  // InitOptions serves as the probe: an open window answers it with some text, a closed one with
  // none.
  return window->InitOptions({}, {}, false, false, false, {}).empty();
}

// Spins until another thread begins to close the window. A delegate that calls this therefore
// holds its thread until the test ends something.
void WaitUntilClosed(NativeBridge* window) {
  while (!IsClosed(window)) std::this_thread::yield();
}

int CountOf(const Texts& texts, const std::string& part) {
  // Counts the texts that contain the part, not its occurrences: a text that has it twice counts
  // once.
  return std::count_if(texts.begin(), texts.end(), [&](const auto& text) {
    return text.find(part) != std::string::npos;
  });
}

// Of 21 edits the first is held in its delegate and 20 queue behind it. When the window closes,
// those 20 are made without it and told through the application's delegate, which asks the bridge
// for the company each time to show that the workspace still answers.
TEST(Ending, QueuedEditsAreMadeWhileTheWorkspaceStillAnswers) {
  const struct {
    const char* name;
    std::function<void(DesktopHost&)> end;
  } cases[] = {
      {"the window first",
       [](DesktopHost& host) {
         // Neither ShutDown nor the window's destructor may wait for the 20 queued edits here:
         // these are held until `other` closes, which only the Destroy below brings about.
         host.bridge.StopUpdating(false, false);
         host.window->ShutDown();
         host.window.reset();
         host.bridge.Destroy();
       }},
      {"the workspace first", [](DesktopHost& host) { host.bridge.Destroy(); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    DesktopHost host;
    // Gives the user a company, so that GetCompanyId has an answer that differs from the fallback
    // in the delegate.
    host.Receive(
        "users { id: 'uuuAE000001' sequence: 1 "
        "company_data { id: 'cccAc000001' } }");
    std::unique_ptr<NativeBridge> other;
    Texts companies;
    host.bridge.ToJsMessageDelegate = [&](const auto&, const auto&) {
      // The test never closes `other` itself, so getting past this line means that Destroy has
      // begun.
      WaitUntilClosed(other.get());  // by Destroy
      companies.push_back(host.bridge.GetCompanyId().value_or(""));
    };
    host.Restart();
    other = host.CreateWindow(2);
    // The first edit holds up the others.
    std::latch editing(1);
    host.window->UpdateWithHandlerChangesDelegate =
        [&, window = host.window.get()](const auto&) {
          // Only the first edit gets here, as the window is closed before the next has its turn.
          // That suits the latch, which may be counted down just once.
          editing.count_down();
          WaitUntilClosed(window);
        };
    const LogLines log;
    host.Type(21);
    // Without this wait the window could close before the first edit began, and 21 edits instead
    // of 20 would go to the application.
    editing.wait();
    c.end(host);
    EXPECT_EQ(companies, Texts(20, "cccAc000001"));
    // A warning that names the queue of calls would mean that an edit was cancelled, as queued
    // loads are.
    EXPECT_EQ(CountOf(log.warnings(), "CallHandlerThreadMethodBinary"), 0);

    host.Restart();
    FromJs load = Bare(FromJs::LOAD_DATA);
    load.mutable_load_data()->add_object_ids("sssAC000001");
    // Clears the events so far, so that the answer read below is the one to this load.
    host.events.Take();
    host.Send(load);
    // 21 edits counted from 0 end with state 20.
    EXPECT_NE(ToBytes(host.WaitForAnswer()).find("state 20"),
              std::string::npos);
  }
}

TEST(Ending, QueuedLoadsAreCancelledAndTheLogSaysSo) {
  constexpr int kLoads = 40;  // more than run at once
  DesktopHost host;
  std::atomic<int> answers = 0;
  std::latch closed(1);
  // Each load that has started stays here until the window is closed and keeps its thread busy, so
  // the rest of the 40 cannot leave the queue before that.
  host.window->ToJsMessageDelegate = [&](const auto&, bool) {
    closed.wait();
    ++answers;
  };
  const LogLines log;
  for (int i = 0; i < kLoads; ++i) host.Send(Bare(FromJs::LOAD_DATA));
  // ShutDown waits for the delegates that are running, and those wait for the latch. On the test's
  // own thread it would never let the test reach count_down.
  std::jthread closer([&] { host.window->ShutDown(); });
  WaitUntilClosed(host.window.get());
  closed.count_down();
  // After this each load has been either answered or cancelled, so the two counts must add up to
  // 40: with 8 answers, 32 lines in the log.
  host.bridge.Destroy();
  EXPECT_LT(answers, kLoads);
  EXPECT_EQ(CountOf(log.warnings(), "Cancelling LoadDataThreadMethodBinary"),
            kLoads - answers);
}

TEST(Ending, AWindowMadeDuringDestroyRefusesItsCalls) {
  DesktopHost host;
  std::unique_ptr<NativeBridge> late;
  // Destroy cuts the load short, which is then answered.
  host.server.Answer("load-object", {.delay_msec = -1});
  // The silent server keeps this from running before Destroy, so the new window is made while the
  // workspace is ending.
  host.window->ToJsMessageDelegate = [&](const auto&, bool) {
    late = host.bridge.CreateNativeBridge(2);
  };
  host.StartUpdating();
  host.SendLoadObject("tttAA000001");
  // The load must be under way before Destroy begins, or there might be no answer to raise the
  // delegate.
  ASSERT_TRUE(host.server.WaitForRequests("load-object", 1));
  host.bridge.Destroy();
  // The bridge still hands out a window, not null, but one that is closed from the start.
  ASSERT_TRUE(late);
  EXPECT_TRUE(IsClosed(late.get()));
}

TEST(Ending, UpdatingThatADelegateStartsDuringDestroyIsStoppedInTime) {
  DesktopHost host;
  std::atomic<bool> saved = false;
  // Raised by the updating loop once it has saved the edit, which shows that a loop started during
  // Destroy really ran.
  host.bridge.ToJsMessageDelegate = [&](const auto&, const auto&) {
    saved = true;
    // Long enough for a Destroy that does not wait to have gone on.
    for (int i = 0; i < 10000; ++i) host.bridge.GetCompanyId();
  };
  host.Restart();
  host.Type(1);  // something to save
  host.WaitForAnswer();
  host.server.Answer("load-object", {.delay_msec = -1});
  host.window = host.CreateWindow(2);
  // Runs only when Destroy cuts the load short, and keeps starting the loops until one of them has
  // saved.
  host.window->ToJsMessageDelegate = [&](const auto&, bool) {
    // Destroy cuts the load short before it stops the loops, so it may undo the
    // first of these.
    for (; !saved; std::this_thread::yield()) {
      host.bridge.StartBackgroundUpdating();
    }
  };
  host.SendLoadObject("tttAA000001");
  ASSERT_TRUE(host.server.WaitForRequests("load-object", 1));
  // Must not return while the loop is still in the delegate above: GetCompanyId after Destroy
  // fails a CHECK, which would end the test program.
  host.bridge.Destroy();
}

// The call waits for the thread that raises the delegate.
TEST(Ending, ADelegateMayShutDownTheWindowWhoseCallWaitsForIt) {
  const SampleServer::Reply signed_out = {
      .status = 401, .body = "OAuth token is invalid or expired"};
  const SampleServer::Reply news = {
      .body = ToBytes(Record<proto::api::SyncerResponse>(
          "payloads { threads { id: 'tttAA000001' sequence: 1 } }"))};
  const auto load = [](DesktopHost& host) {
    host.SendLoadObject("tttAA000001");
  };
  const auto update_inbox = [](DesktopHost& host) {
    host.SendCall(proto::handlers::UPDATE_INBOX,
                  proto::handlers::UpdateInbox_Request());
  };
  // Pairs a call with the endpoint that it asks and a reply that raises a delegate: 401 raises
  // SignOutDelegate, a new thread raises ToJsMessageDelegate.
  const struct {
    void (*call)(DesktopHost&);
    const char* endpoint;
    SampleServer::Reply reply;
  } cases[] = {
      {load, "load-object", signed_out},
      {update_inbox, "zero-partial", signed_out},
      {update_inbox, "zero-partial", news},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.endpoint + (" " + std::to_string(c.reply.status)));
    DesktopHost host;
    host.Receive("rollout_state { partial_eventual_sync: true }");
    // Takes whatever arguments come, so that it fits both delegates. The call waits for this
    // delegate, so a ShutDown that waited for the call would never return. The note follows it and
    // thus proves that it did.
    const auto shut_down = [&](const auto&...) {
      host.window->ShutDown();
      host.events.Note("ShutDown")();
    };
    host.bridge.SignOutDelegate = shut_down;
    host.bridge.ToJsMessageDelegate = shut_down;
    host.Restart();
    host.server.Answer(c.endpoint, c.reply);
    c.call(host);
    EXPECT_EQ(host.events.WaitFor("ShutDown"), "ShutDown()");
    EXPECT_TRUE(IsClosed(host.window.get()));
    EXPECT_NE(host.events.WaitFor("ToJsMessage("), "");  // the call's answer
  }
}

TEST(Ending, WithinADelegateShutDownDoesNotWaitButTheDestructorDoes) {
  DesktopHost host;
  auto other = host.CreateWindow(2);
  // `answering` tells that the other window's delegate has begun, `destroying` lets it end.
  std::latch answering(1), destroying(1);
  other->ToJsMessageDelegate = [&](const auto&, bool) {
    answering.count_down();
    destroying.wait();
    host.events.Note("Answered")();
  };
  host.Send(Bare(FromJs::LOAD_DATA), other.get());
  answering.wait();

  // Shuts the other window down while that window's delegate is still held. Waiting here could
  // lock up two delegates that shut down each other's windows.
  host.window->SignOutDelegate = [&](bool) {
    other->ShutDown();
    host.events.Note("ShutDown")();
  };
  // SIGN_OUT is handled on the thread that sends it. With a thread of its own, the test can go on
  // to release the held delegate.
  std::thread sign_out([&] { host.Send(Bare(FromJs::SIGN_OUT)); });
  EXPECT_EQ(host.events.WaitFor("ShutDown"), "ShutDown()");
  destroying.count_down();
  sign_out.join();
  // Called outside any delegate, so the destructor waits until the held one has ended. Were it to
  // return early, the list below could still be empty.
  other.reset();
  EXPECT_EQ(host.events.Take(), Texts{"Answered()"});
}

TEST(Ending, TheFolderOfTheElementsIsStillKnown) {
  DesktopHost host;
  const auto folder_of = [&](const std::string& user_id) {
    return (host.folder() / (user_id + ".staticResources")).string();
  };
  // The folder can still be asked for after Destroy, while GetCompanyId then fails a CHECK.
  host.bridge.Destroy();
  EXPECT_EQ(host.bridge.GetElementResourcesDirectory(),
            folder_of(host.kUserId));
  // This Initialize fails, but it has taken up the new user's id, and the folder follows it.
  ASSERT_EQ(host.Initialize("uuuAE000002", "\xFF"),
            InitStatus::HOST_READ_ERROR);
  EXPECT_EQ(host.bridge.GetElementResourcesDirectory(),
            folder_of("uuuAE000002"));
}

TEST(Ending, SubscriptionsGoOnAfterADelegateThrew) {
  DesktopHost host;
  const auto other = host.CreateWindow(2);
  const auto subscribe = [&](NativeBridge* window, const std::string& root_id) {
    FromJs message = Bare(FromJs::SEND_ROOT_IDS_SUBSCRIPTION);
    message.mutable_send_root_ids_subscription()->add_root_ids(root_id);
    host.Send(message, window);
  };
  Texts sent;
  // Notes the ids of each message as one text, so a session with the roots a and b becomes "ab".
  const auto send = [&](const std::string& bytes) {
    Session session;
    ASSERT_TRUE(session.ParseFromString(bytes));
    sent.emplace_back();
    for (const auto& id : session.subscribed_root_ids()) sent.back() += id;
    // Only the first message gets the nested subscription and the exception; later ones are just
    // noted.
    if (sent.size() > 1) return;
    subscribe(other.get(), "b");  // which is left to the sender
    throw std::runtime_error("the socket is closed");
  };
  host.window->WebSocketMessageDelegate = send;
  other->WebSocketMessageDelegate = send;
  // The exception reaches the caller whose subscription was being sent.
  EXPECT_THROW(subscribe(host.window.get(), "a"), std::runtime_error);
  subscribe(other.get(), "c");
  // A message holds the roots of both windows, and a window's new roots replace its old ones. The
  // throw leaves "b" unsent, so the next subscription brings "ab" first, and then "ac", as c takes
  // the place of b.
  EXPECT_EQ(sent, (Texts{"a", "ab", "ac"}));
}

TEST(Ending, ADelegateThatThrewHasEnded) {
  DesktopHost host;
  host.bridge.ToJsMessageDelegate = [](const auto&, const auto&) {
    throw std::runtime_error("no window");
  };
  host.Restart();
  host.window->PasteDelegate = [] { throw std::runtime_error("no text"); };
  // One thread raises both delegates, catches what they throw and then ends everything, so a mark
  // that it is still within a delegate would show.
  std::thread([&] {
    const auto news = Record<proto::api::SyncerResponse>(
        "payloads { threads { id: 'tttAA000001' sequence: 1 } }");
    EXPECT_THROW(host.bridge.UpdateFromWebsocket(ToBytes(news), false),
                 std::runtime_error);
    EXPECT_THROW(host.Send(Bare(FromJs::PASTE)), std::runtime_error);
    // This and Destroy fail a CHECK on a thread that counts as within a delegate, and the window's
    // destructor between them waits for delegates that have not ended.
    host.bridge.StopUpdating(false, false);
    host.window.reset();
    host.bridge.Destroy();
  }).join();
}

// A use of the bridge, and its name.
struct Use {
  // Must be the method's exact name, as the expected CHECK message is built from it.
  std::string name;
  void (*call)(ApplicationBridge&);
};
// Makes the name and the call from the same word, so that they cannot differ. Methods without
// parameters leave the arguments out.
#define USE(name, ...)                                                  \
  {                                                                     \
#name, [](ApplicationBridge & bridge) { bridge.name(__VA_ARGS__); } \
  }

TEST(EndingDeathTest, NamesWhatIsCalledTooEarly) {
  // This style runs the test program anew for each death, instead of going on in a bare fork,
  // which matters for code that has threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const Use uses[] = {
      USE(InitializeIndexes),
      USE(DatabaseIsEmpty),
      USE(CreateNativeBridge, 1),
      USE(StartUpdating, true),
      USE(StartBackgroundUpdating),
      USE(UpdateInbox),
      USE(StopUpdating, false, false),
      USE(UpdateFromWebsocket, "", false),
      USE(WebsocketDisconnected),
      USE(HasUnseenSignals),
      USE(GetHostDictionary),
      USE(GetCompanyName),
      USE(GetCompanyId),
      USE(ShouldOpenObjectInMole, ""),
      USE(ImportIsRestricted, std::nullopt),
      USE(ExportIsRestricted, std::nullopt),
      USE(GetLinkedAccountInitializationData, false),
      USE(GetElementFrame, {}),
      USE(GetElementResourcesDirectory),
      USE(GetElementResourceFilePath, "", "", ""),
  };
  ApplicationBridge bridge;
  for (const Use& use : uses) {
    // The call dies in a child process, so the bridge here stays uninitialized for the next use.
    EXPECT_DEATH(use.call(bridge),
                 "CHECK failed: " + use.name + " called before Initialize");
  }
}

TEST(EndingDeathTest, NamesWhatIsCalledTooLate) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  DesktopHost host;
  // DesktopHost has already made this call, so one more is the second.
  EXPECT_DEATH(host.bridge.InitializeIndexes(),
               "CHECK failed: InitializeIndexes called twice");
  host.bridge.Destroy();
  EXPECT_DEATH(host.bridge.GetCompanyId(),
               "CHECK failed: GetCompanyId called after Destroy");

  // The host may delete that folder: it must be nobody else's.
  ASSERT_EQ(host.Initialize("../uuuAE000002"), InitStatus::OTHER);
  EXPECT_DEATH(host.bridge.GetElementResourcesDirectory(),
               "CHECK failed: GetElementResourcesDirectory called after "
               "Initialize failed");

  // With its folder gone, Initialize fails even for a well-formed user id.
  std::filesystem::remove_all(host.folder());
  ASSERT_EQ(host.Initialize(), InitStatus::OTHER);
  EXPECT_DEATH(host.bridge.StopUpdating(false, false),
               "CHECK failed: StopUpdating called after Initialize failed");
}

TEST(EndingDeathTest, NamesWhatWouldWaitForTheDelegateThatCallsIt) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const Use uses[] = {USE(StartUpdating, false), USE(StartBackgroundUpdating),
                      USE(StopUpdating, false, false), USE(Destroy)};
  DesktopHost host;
  // The delegate reads this when it is raised, so one delegate serves all four uses.
  const Use* use = nullptr;
  host.bridge.SignOutDelegate = [&](bool) {
    use->call(host.bridge);
    host.events.Note("Returned")();
  };
  host.Restart();
  // The 401 is what raises SignOutDelegate.
  host.server.Answer(
      "load-object",
      {.status = 401, .body = "OAuth token is invalid or expired"});
  for (use = std::begin(uses); use != std::end(uses); ++use) {
    // The delegate runs on another thread, so the statement must wait or the child would finish
    // before the CHECK fails. "Returned" is noted only if the forbidden call came back, and then
    // the test fails for want of a death.
    EXPECT_DEATH(
        (host.SendLoadObject("tttAA000001"), host.events.WaitFor("Returned")),
        "CHECK failed: " + use->name + " called within a delegate");
  }

  // A window's delegate holds up only the end of the workspace.
  host.window->PasteDelegate = [&] { host.bridge.StopUpdating(false, false); };
  // Has to return normally: StopUpdating does not wait for a window's delegates, while Destroy
  // below does.
  host.Send(Bare(FromJs::PASTE));
  host.window->PasteDelegate = [&] { host.bridge.Destroy(); };
  EXPECT_DEATH(host.Send(Bare(FromJs::PASTE)),
               "CHECK failed: Destroy called within a delegate");
}

#undef USE

}  // namespace
}  // namespace syncer
