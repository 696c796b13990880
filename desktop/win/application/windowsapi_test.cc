#include "desktop/win/application/windowsapi.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "api.pb.h"
#include "syncer.pb.h"
#include "syncer/app/delegate.h"
#include "syncer/core/bytes.h"
#include "testing/full_disk.h"
#include "testing/log_lines.h"
#include "testing/sample_server.h"
#include "testing/temporary_folder.h"

namespace syncer {
namespace {

namespace fs = std::filesystem;
using proto::api::SavePayloadsRequest;
using proto::api::SignOutReason;
using proto::api::SyncerResponse;
using proto::api::UpdateRequest;

using Lines = std::vector<std::string>;

constexpr char kInvalid[] = "OAuth token is invalid or expired";
constexpr char kExpired[] =
    "OAuth token is invalid or expired (simple expiration)";

class TestDelegate : public Delegate {
 public:
  void ApplyChanges(const Changes&) override {}
  void ClientShouldSignOut(proto::api::SignOutReason_Code reason,
                           const std::string& user_id) override {
    EXPECT_EQ(user_id, "user");
    sign_outs.push_back(reason);
  }

  std::vector<int> sign_outs;
};

class WindowsAPITest : public testing::Test {
 protected:
  bool Update() {
    SyncerResponse response;
    return api_.Update(UpdateRequest(), &response);
  }

  SampleServer server_;
  TestDelegate delegate_;
  WindowsAPI api_{&delegate_, server_.url(), "token", server_.url() + "/cdn",
                  "agent",    "user"};
};

TEST_F(WindowsAPITest, CallOnTheWire) {
  SyncerResponse expected, response;
  expected.add_root_ids_to_sync("root");
  response.set_more_data(true);
  server_.Answer("update", {.body = ToBytes(expected)});
  ASSERT_TRUE(api_.Update(UpdateRequest(), &response));
  EXPECT_EQ(response.DebugString(), expected.DebugString());

  const auto requests = server_.Requests("update");
  ASSERT_EQ(requests.size(), 1u);
  EXPECT_EQ(requests[0].method, "PUT");
  auto headers = requests[0].headers;
  EXPECT_EQ(headers["authorization"], "Bearer token");
  EXPECT_EQ(headers["accept-encoding"], "gzip");
  EXPECT_EQ(headers["user-agent"], "agent");
  EXPECT_EQ(headers.count("content-type") + headers.count("expect"), 0u);
  UpdateRequest request;
  ASSERT_TRUE(request.ParseFromString(requests[0].body));
  EXPECT_EQ(request.device_version().device_type(), 9);

  WindowsAPI slash(&delegate_, server_.url() + "/", "", "", "", "");
  server_.Answer("//2/update", {});
  EXPECT_TRUE(slash.Update(UpdateRequest(), &response));
}

TEST_F(WindowsAPITest, LargeSavesAreCompressed) {
  const auto save = [this](size_t padding, bool compress) {
    SavePayloadsRequest request;
    request.set_compress_request(compress);
    request.set_client_sequence_id(std::string(padding, 'a'));
    SyncerResponse response;
    int status_code = -1;
    EXPECT_TRUE(api_.SavePayloads(request, &response, &status_code));
    EXPECT_EQ(status_code, 200);
    return server_.Requests("save-payloads").back();
  };
  const size_t room = 1024 - save(500, false).body.size();
  const struct {
    size_t padding;
    bool compress;
    std::string size, encoding;
  } cases[] = {
      {500 + room, true, "1024", ""},
      {501 + room, true, "", "gzip"},
      {501 + room, false, "1025", ""},
  };
  for (const auto& c : cases) {
    auto request = save(c.padding, c.compress);
    EXPECT_EQ(request.headers["content-encoding"], c.encoding);
    if (!c.size.empty()) {
      EXPECT_EQ(request.headers["content-length"], c.size);
    }
    SavePayloadsRequest received;
    ASSERT_TRUE(received.ParseFromString(request.body));
    EXPECT_EQ(received.client_sequence_id().size(), c.padding);
  }
}

TEST_F(WindowsAPITest, SignsOutWhenTheServerSaysSo) {
  SampleServer other;
  other.Answer("/401", {.status = 401, .body = kInvalid});
  const struct {
    SampleServer::Reply reply;
    std::vector<int> sign_outs;
  } cases[] = {
      {{.status = 401, .body = kExpired}, {SignOutReason::EXPIRED_TOKEN}},
      {{.status = 500, .body = kInvalid}, {SignOutReason::INVALID_TOKEN}},
      {{.status = 401, .body = "(simple expiration)"}, {}},
      // A document may hold the text, and be cut off.
      {{.body = kInvalid, .cut_short = true}, {}},
      // The other server never saw the token.
      {{.status = 307, .headers = "Location: " + other.url() + "/401\r\n"}, {}},
  };
  for (const auto& c : cases) {
    delegate_.sign_outs.clear();
    server_.Answer("update", c.reply);
    EXPECT_FALSE(Update());
    EXPECT_EQ(delegate_.sign_outs, c.sign_outs);
  }
}

TEST_F(WindowsAPITest, UnreadableAnswer) {
  const LogLines log;
  server_.Answer("update", {.body = kExpired});
  EXPECT_FALSE(Update());
  EXPECT_EQ(log.errors(), Lines{"Parsing response failed: 53"});
  EXPECT_TRUE(delegate_.sign_outs.empty());
}

TEST_F(WindowsAPITest, BulkPayloads) {
  Payload sent, payload;
  sent.add_dropped_ids("id");
  SampleServer other;
  for (SampleServer* server : {&server_, &other}) {
    const bool is_own = server == &server_;
    server->Answer("/good", {.body = ToBytes(sent)});
    server->Answer("/bad", {.status = 401, .body = kInvalid});
    EXPECT_TRUE(api_.DownloadBulkPayload(
        "HTTP" + server->url().substr(4) + "/good", &payload));
    EXPECT_EQ(payload.DebugString(), sent.DebugString());
    EXPECT_EQ(server->Requests("/good").at(0).headers.count("authorization"),
              is_own);
    EXPECT_FALSE(api_.DownloadBulkPayload(server->url() + "/bad", &payload));
    EXPECT_EQ(delegate_.sign_outs.size(), 1u);
  }

  // Without a scheme an address is one of https, whatever its path holds.
  const LogLines log;
  EXPECT_FALSE(api_.DownloadBulkPayload("127.0.0.1:1/httpdocs", &payload));
  EXPECT_EQ(log.errors(), Lines{"GET https://127.0.0.1:1/httpdocs failed: 7"});
}

TEST_F(WindowsAPITest, ContentFiles) {
  const TemporaryFolder temporary_folder;
  const fs::path folder = temporary_folder.path();
  const std::string path = folder / "file";
  const auto content = [&path] {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
  };
  const auto files = [&folder] {
    return std::distance(fs::directory_iterator(folder), {});
  };
  server_.Answer("/cdn/hash", {.body = "new"});

  const LogLines log;
  EXPECT_FALSE(api_.CdnDownloadHashToPath("none", path));
  EXPECT_FALSE(api_.CdnDownloadHashToPath("hash", folder / "none" / "file"));
  {
    const FullDisk full_disk;
    EXPECT_FALSE(api_.CdnDownloadHashToPath("hash", path));
  }
  EXPECT_EQ(files(), 0);

  EXPECT_TRUE(api_.CdnDownloadHashToPath("hash", path));
  EXPECT_EQ(content(), "new");
  std::ofstream(path) << "old";
  EXPECT_FALSE(api_.CdnDownloadHashToPath("hash", path));
  EXPECT_EQ(content(), "old");
  EXPECT_EQ(files(), 1);
  EXPECT_EQ(
      log.errors(),
      (Lines{"GET " + server_.url() + "/cdn/none failed with HTTP status: 404",
             "Failed to open file: " + (folder / "none" / "file.tmp").string(),
             "Failed to write file: " + path + ".tmp",
             "Couldn't rename '" + path + ".tmp' to '" + path + "'."}));
  EXPECT_EQ(server_.Requests("/cdn/hash").back().headers.count("authorization"),
            0u);
}

// The descriptors and threads of this process.
int Resources() {
  int count = 0;
  for (const char* folder : {"/proc/self/fd", "/proc/self/task"}) {
    count += std::distance(fs::directory_iterator(folder), {});
  }
  return count;
}

TEST_F(WindowsAPITest, StopsAndResumes) {
  const std::chrono::milliseconds tick(1);
  const int resources = Resources();
  server_.Answer("backlog", {.delay_msec = -1});
  server_.Answer("save-payloads", {.delay_msec = -1});
  {
    const auto api = api_.Copy(), copy = api->Copy();
    int status_code = -1;
    std::atomic<int> ended = 0;
    const auto save = [&] {
      SyncerResponse response;
      EXPECT_FALSE(
          api->SavePayloads(SavePayloadsRequest(), &response, &status_code));
      ++ended;
    };
    const auto ask = [&ended](API* client) {
      SyncerResponse response;
      EXPECT_FALSE(client->Backlog(proto::api::BacklogRequest(), &response));
      ++ended;
    };
    std::thread calls[] = {std::thread(save), std::thread(ask, api.get()),
                           std::thread(ask, api.get())};
    std::thread call_of_copy(ask, copy.get());
    ASSERT_TRUE(server_.WaitForRequests("save-payloads", 1));
    ASSERT_TRUE(server_.WaitForRequests("backlog", 3));

    const auto start = std::chrono::steady_clock::now();
    api->StopAcceptingRequests();
    for (std::thread& call : calls) call.join();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 1000 * tick);
    EXPECT_EQ(status_code, 0);
    EXPECT_EQ(ended, 3);

    status_code = 5;
    save();
    EXPECT_EQ(status_code, 5);
    EXPECT_EQ(server_.Requests("save-payloads").size(), 1u);

    api->ResumeAcceptingRequests();
    SyncerResponse response;
    EXPECT_TRUE(api->Update(UpdateRequest(), &response));
    copy->StopAcceptingRequests();
    call_of_copy.join();
  }
  // The server takes a moment to notice.
  for (int i = 0; i < 10000 && Resources() > resources; ++i) {
    std::this_thread::sleep_for(tick);
  }
  EXPECT_EQ(Resources(), resources);
}

}  // namespace
}  // namespace syncer
