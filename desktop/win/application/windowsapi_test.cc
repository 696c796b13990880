/*
 * Runs WindowsAPI over real connections against servers in the same process. It checks what goes
 * over the wire, which answers count as whole, who gets the token, whose refusal signs the user
 * out, how content files are written and how calls are stopped. The fixture joins one server, a
 * delegate that records sign-outs and a client between them. Where a test needs answers byte by
 * byte or over TLS, it sets up RawServers and clients of its own. Several tests walk through a
 * table of cases and set the server's answer anew for each.
 */
#include "desktop/win/application/windowsapi.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>
#include <thread>

#include "api.pb.h"
#include "platform/gzip.h"
#include "platform/http.h"
#include "syncer.pb.h"
#include "syncer/app/delegate.h"
#include "syncer/core/base/bytes.h"
#include "testing/authority.h"
#include "testing/full_disk.h"
#include "testing/log_lines.h"
#include "testing/raw_server.h"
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

// The longer text below begins with this one, so telling the two reasons apart takes more than
// finding this text.
constexpr char kInvalid[] = "OAuth token is invalid or expired";
constexpr char kExpired[] =
    "OAuth token is invalid or expired (simple expiration)";

// A missing file reads as empty, so tests that care about the difference also look at the folder.
std::string Content(const std::string& path) {
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// Records the reasons for signing out in their order, for the tests to compare or count, and
// checks that the client passes on the user id it was made with.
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
  // The plainest call, for tests that care only about whether it succeeds.
  bool Update() {
    SyncerResponse response;
    return api_.Update(UpdateRequest(), &response);
  }

  // The order matters: the client takes the server's address and the delegate's pointer when it is
  // made, and is destroyed before both.
  SampleServer server_;
  TestDelegate delegate_;
  WindowsAPI api_{&delegate_, server_.url(), "token", server_.url() + "/cdn",
                  "agent",    "user"};
};

TEST_F(WindowsAPITest, CallOnTheWire) {
  SyncerResponse expected, response;
  expected.add_root_ids_to_sync("root");
  // Set here but not in the answer. The comparison below holds only if parsing replaces the old
  // content instead of adding to it.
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
  // Neither header may be sent, so both counts are zero.
  EXPECT_EQ(headers.count("content-type") + headers.count("expect"), 0u);
  UpdateRequest request;
  ASSERT_TRUE(request.ParseFromString(requests[0].body));
  // The request was passed in empty, so the client itself filled in the device version.
  EXPECT_EQ(request.device_version().device_type(), 9);

  // A slash at the end of the base address is not removed, so the path begins with two.
  WindowsAPI slash(&delegate_, server_.url() + "/", "", "", "", "");
  server_.Answer("//2/update", {});
  EXPECT_TRUE(slash.Update(UpdateRequest(), &response));
}

TEST_F(WindowsAPITest, LargeSavesAreCompressed) {
  // Saves a request with that much padding and returns it as the server received it. The status
  // starts at -1 to show that the call sets it.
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
  // What a request with 500 bytes of padding lacks to 1024. From there each further letter adds
  // exactly one byte, because the length in front of the padding takes two bytes from 128 up to
  // 16383. So 500 + room hits the limit and 501 + room passes it by one.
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
    // The compressed size is left open in the table, as it depends on the compressor.
    if (!c.size.empty()) {
      EXPECT_EQ(request.headers["content-length"], c.size);
    }
    // The message has to come through whole in every case, compressed or not.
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
  // The text decides, not the status: a 500 with the known text signs out, while a 401 with only a
  // part of it does not. Clearing the list first keeps the cases apart.
  for (const auto& c : cases) {
    delegate_.sign_outs.clear();
    server_.Answer("update", c.reply);
    EXPECT_FALSE(Update());
    EXPECT_EQ(delegate_.sign_outs, c.sign_outs);
  }
}

TEST_F(WindowsAPITest, UnreadableAnswer) {
  const LogLines log;
  // With status 200 this is a success whose body is no message. The text of a sign-out in it has
  // no effect, and the 53 in the log is its length in bytes.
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
    // The scheme is written in capitals, and the own server must still be recognized by it.
    EXPECT_TRUE(api_.DownloadBulkPayload(
        "HTTP" + server->url().substr(4) + "/good", &payload));
    EXPECT_EQ(payload.DebugString(), sent.DebugString());
    // Both servers speak plain HTTP, so only the own one may see the token.
    EXPECT_EQ(server->Requests("/good").at(0).headers.count("authorization"),
              is_own);
    EXPECT_FALSE(api_.DownloadBulkPayload(server->url() + "/bad", &payload));
    // Stays at one in both rounds: the own server comes first and causes the one sign-out, and the
    // refusal of the other adds none.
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
  const auto files = [&folder] {
    return std::distance(fs::directory_iterator(folder), {});
  };
  server_.Answer("/cdn/hash", {.body = "new"});

  const LogLines log;
  EXPECT_FALSE(api_.CdnDownloadHashToPath("none", path));
  // The folder does not exist, so opening the temporary file fails.
  EXPECT_FALSE(api_.CdnDownloadHashToPath("hash", folder / "none" / "file"));
  {
    const FullDisk full_disk;
    EXPECT_FALSE(api_.CdnDownloadHashToPath("hash", path));
  }
  // After three failures of different kinds, neither the file nor a temporary one may be left.
  EXPECT_EQ(files(), 0);

  EXPECT_TRUE(api_.CdnDownloadHashToPath("hash", path));
  EXPECT_EQ(Content(path), "new");
  // Different content, to show that the next download does not replace a file that is already
  // there.
  std::ofstream(path) << "old";
  EXPECT_FALSE(api_.CdnDownloadHashToPath("hash", path));
  EXPECT_EQ(Content(path), "old");
  // Only the file itself: the temporary one is removed when the renaming fails.
  EXPECT_EQ(files(), 1);
  // One line for each of the four failures above, in their order.
  EXPECT_EQ(
      log.errors(),
      (Lines{"GET " + server_.url() + "/cdn/none failed with HTTP status: 404",
             "Failed to open file: " + (folder / "none" / "file.tmp").string(),
             "Failed to write file: " + path + ".tmp",
             "Couldn't rename '" + path + ".tmp' to '" + path + "'."}));
  // No token goes with content files, even though the own server holds them here.
  EXPECT_EQ(server_.Requests("/cdn/hash").back().headers.count("authorization"),
            0u);
}

TEST_F(WindowsAPITest, OnlyTheOwnServerSignsOut) {
  const Authority authority;
  // Both servers have certificates from this authority, which the client accepts while this object
  // lives.
  const platform::ScopedHttpSettings trust({.bundle = authority.bundle()});
  RawServer own(authority.Certify("IP:127.0.0.1"));
  RawServer other(authority.Certify("IP:127.0.0.1"));
  for (RawServer* server : {&own, &other}) {
    const std::string redirect =
        "HTTP/1.1 307 \r\nConnection: close\r\nLocation: ";
    // Each server refuses with the text that asks for a sign-out, except at the two paths that
    // redirect to one server or the other.
    server->Answer(std::string("HTTP/1.1 401 \r\n\r\n") + kInvalid);
    server->Answer(redirect + own.url() + "\r\n\r\n", "/to-own");
    server->Answer(redirect + other.url() + "\r\n\r\n", "/to-other");
  }
  WindowsAPI api(&delegate_, own.url(), "token", "", "agent", "user");
  const struct {
    std::string url;
    // The server that gives the final answer, after any redirect.
    RawServer* answering;
    bool gets_token, signs_out;
  } cases[] = {
      {own.url(), &own, true, true},
      {own.url() + "/to-own", &own, true, true},
      {own.url() + "/to-other", &other, false, false},
      {other.url(), &other, true, false},
      {other.url() + "/to-other", &other, true, false},
      // Asked without the token, the own server is bound to refuse.
      {other.url() + "/to-own", &own, false, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    delegate_.sign_outs.clear();
    Payload payload;
    EXPECT_FALSE(api.DownloadBulkPayload(c.url, &payload));
    const Lines requests = c.answering->TakeRequests();
    ASSERT_FALSE(requests.empty());
    // The last request is the one after the redirects. Earlier ones may be the hop before, or come
    // from a previous case in which this server only redirected.
    EXPECT_EQ(requests.back().find("Bearer token") != std::string::npos,
              c.gets_token);
    EXPECT_EQ(!delegate_.sign_outs.empty(), c.signs_out);
  }
}

// That many bytes, which are a message of any kind: a field that none knows.
std::string AnyMessage(size_t size) {
  // Grows in steps of four bytes, so the size is exact for multiples of four and otherwise rounded
  // up.
  std::string bytes;
  while (bytes.size() < size) bytes += "\xf8\x7f\x80\x01";
  return bytes;
}

std::string Chunk(const std::string& data) {
  // The size in hexadecimal, then the data, each with a line end. With no data this makes the five
  // bytes that end a chunked body.
  std::ostringstream chunk;
  chunk << std::hex << data.size() << "\r\n" << data << "\r\n";
  return chunk.str();
}

// The end of a head and the body, in the three ways to tell where a body ends.
std::string Counted(const std::string& body) {
  return "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}
std::string Chunked(const std::string& body) {
  // An empty body gets no chunk of its own, as that would already be the last one.
  return "Transfer-Encoding: chunked\r\n\r\n" +
         (body.empty() ? "" : Chunk(body)) + Chunk("");
}
std::string UntilClosed(const std::string& body) { return "\r\n" + body; }

// At most the whole length may be missing: the subtraction is unsigned.
std::string Cut(const std::string& bytes, size_t missing) {
  return bytes.substr(0, bytes.size() - missing);
}

TEST_F(WindowsAPITest, HalfAnAnswerIsNoAnswer) {
  using platform::Gzip;
  constexpr size_t kLargestBody = 4000;
  // Fits the limit exactly, while the next body is one step of four bytes beyond it.
  const std::string body = AnyMessage(kLargestBody);
  const std::string too_large = AnyMessage(kLargestBody + 4);
  const std::string packed = Gzip(body);
  const std::string half = Cut(packed, packed.size() / 2);
  std::string spoilt = packed;
  // Gzip ends with four bytes of checksum and four of length, so the fifth from the end is the
  // last of the checksum.
  spoilt[spoilt.size() - 5] ^= 1;  // in the checksum

  const std::string ok = "HTTP/1.1 200 OK\r\n";
  const std::string gzip = "Content-Encoding: gzip\r\n";
  const std::string interim = "HTTP/1.1 103 Early Hints\r\n";
  // Interim answers and redirects announce gzip although the answer that follows them is plain.
  // Their headers must not be applied to it.
  const std::string redirect = "HTTP/1.1 307 \r\n" + gzip + "Location: ";
  // The cuts are measured. Two bytes take the blank line after the last chunk, which makes room
  // for a trailer. Five take that whole chunk. Eleven also take the line end before it and four
  // bytes of data. Four bytes are one whole field, so what remains would still parse as a message,
  // and only the framing tells that something is missing.
  const struct {
    std::string name, bytes;
    std::optional<std::string> body = {};  // none: the call fails
  } cases[] = {
      {"counted", ok + Counted(body), body},
      {"chunked", ok + Chunked(body), body},
      {"until closed", ok + UntilClosed(body), body},
      {"empty", ok + UntilClosed(""), ""},
      {"bare line feeds", "HTTP/1.1 200 OK\nA: b\n\n" + body, body},
      {"trailer", ok + Cut(Chunked(body), 2) + gzip + "\r\n", body},
      {"after an interim answer", interim + gzip + "\r\n" + ok + Counted(body),
       body},
      {"redirected", redirect + "/whole\r\n" + Counted(""), body},
      {"identity", ok + "Content-Encoding: identity\r\n" + Counted(body), body},
      {"gzip, counted", ok + gzip + Counted(packed), body},
      {"gzip, chunked", ok + gzip + Chunked(packed), body},
      {"gzip until closed", ok + gzip + UntilClosed(packed), body},
      {"gzip by another name",
       ok + "content-encoding: X-GZip\r\n" + Counted(packed), body},
      {"gzip for the transfer",
       ok + "Transfer-Encoding: gzip , chunked\r\n\r\n" + Chunk(packed) +
           Chunk(""),
       body},
      {"gzip of nothing", ok + gzip + Chunked(Gzip("")), ""},
      {"gzip, but said to be empty", ok + gzip + Counted(""), ""},

      {"nothing", ""},
      {"half a status line", "HTTP/1.1 200"},
      {"a status line", ok},
      {"half a header", ok + "Content-Le"},
      {"no end of the head", ok + Cut(Counted(""), 2)},
      {"half the end of the head", ok + "\r"},
      {"an interim answer alone", interim + "\r\n"},
      {"half a head after an interim answer", interim + "\r\n" + ok},
      {"half a redirect", redirect + "/whole\r\nContent-Le"},
      {"half a head after a redirect", redirect + "/half\r\n" + Counted("")},
      {"less than was counted", ok + Cut(Counted(body), 4)},
      {"half a chunk", ok + Cut(Chunked(body), 11)},
      {"no last chunk", ok + Cut(Chunked(body), 5)},

      {"half of gzip, counted", ok + gzip + Counted(half)},
      {"half of gzip, chunked", ok + gzip + Chunked(half)},
      {"half of gzip until closed", ok + gzip + UntilClosed(half)},
      {"gzip but for a byte", ok + gzip + Chunked(Cut(packed, 1))},
      {"none of gzip, chunked", ok + gzip + Chunked("")},
      {"none of gzip until closed", ok + gzip + UntilClosed("")},
      {"spoilt gzip", ok + gzip + Counted(spoilt)},
      {"bytes after gzip", ok + gzip + Counted(packed + "more")},
      {"gzip after gzip", ok + gzip + Counted(Gzip("") + packed)},
      {"gzip in gzip",
       ok + "Content-Encoding: gzip, gzip\r\n" + Counted(Gzip(packed))},
      {"gzip in gzip, in two lines", ok + gzip + gzip + Counted(Gzip(packed))},
      {"gzip in gzip for the transfer",
       ok + gzip + "Transfer-Encoding: gzip\r\n" + Chunked(Gzip(packed))},
      {"half of a coding not asked for",
       ok + "Content-Encoding: deflate\r\n" + Counted("\x78\x9c")},

      {"too large, counted", ok + Counted(too_large)},
      {"too large, chunked", ok + Chunked(too_large)},
      {"too large, in gzip", ok + gzip + Counted(Gzip(too_large))},
      {"a count beyond all numbers",
       ok + "Content-Length: 99999999999999999999\r\n\r\n"},
  };

  const Authority authority;
  const platform::ScopedHttpSettings settings(
      {.largest_body = kLargestBody, .bundle = authority.bundle()});
  RawServer plain, secure(authority.Certify("IP:127.0.0.1"));
  for (RawServer* server : {&plain, &secure}) {
    // Where the redirects in the table lead: one to a complete answer, the other to a head that
    // never ends.
    server->Answer(ok + Counted(body), "/whole");
    server->Answer(ok, "/half");
    WindowsAPI api(&delegate_, server->url(), "token", server->url(), "agent",
                   "user");
    for (const auto& c : cases) {
      SCOPED_TRACE(c.name + " from " + server->url());
      const LogLines quiet;
      const bool whole = c.body.has_value();
      // The same bytes answer all three calls below.
      server->Answer(c.bytes);

      SyncerResponse response;
      int status_code = -1;
      EXPECT_EQ(
          api.SavePayloads(SavePayloadsRequest(), &response, &status_code),
          whole);
      // An incomplete answer has no status for the caller, even if its first line said 200.
      EXPECT_EQ(status_code, whole ? 200 : 0);

      Payload payload;
      EXPECT_EQ(api.DownloadBulkPayload(server->url(), &payload), whole);

      const TemporaryFolder folder;
      const std::string path = folder.path() + "/file";
      EXPECT_EQ(api.CdnDownloadHashToPath("hash", path), whole);
      // On failure the temporary file must be gone too.
      EXPECT_EQ(fs::is_empty(folder.path()), !whole);
      // Compared outside the macro, so that a failure does not print thousands of bytes.
      EXPECT_TRUE(Content(path) == c.body.value_or(""));
    }
  }
}

// The descriptors and threads of this process.
int Resources() {
  // Listing the descriptors opens one itself. It is counted every time, so two results can still
  // be compared.
  int count = 0;
  for (const char* folder : {"/proc/self/fd", "/proc/self/task"}) {
    count += std::distance(fs::directory_iterator(folder), {});
  }
  return count;
}

TEST_F(WindowsAPITest, StopsAndResumes) {
  const std::chrono::milliseconds tick(1);
  // Taken when the fixture's server is already running, so that only what the calls add shows up
  // later.
  const int resources = Resources();
  // No answer comes to these calls, so they end only by being stopped.
  server_.Answer("backlog", {.delay_msec = -1});
  server_.Answer("save-payloads", {.delay_msec = -1});
  {
    // Both are made inside this block, so they are destroyed before the resources are counted
    // again.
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
    // Three calls go through one client and one through its copy. Only one of them writes the
    // status code, which is read after the threads are joined.
    std::thread calls[] = {std::thread(save), std::thread(ask, api.get()),
                           std::thread(ask, api.get())};
    std::thread call_of_copy(ask, copy.get());
    // All four have to be on their way before the stop, or it would refuse some instead of
    // cancelling them.
    ASSERT_TRUE(server_.WaitForRequests("save-payloads", 1));
    ASSERT_TRUE(server_.WaitForRequests("backlog", 3));

    const auto start = std::chrono::steady_clock::now();
    api->StopAcceptingRequests();
    for (std::thread& call : calls) call.join();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 1000 * tick);
    EXPECT_EQ(status_code, 0);
    // The call of the copy is still waiting: stopping one client leaves the other alone.
    EXPECT_EQ(ended, 3);

    // A call that is refused leaves the status as it was, unlike one that is cancelled, which sets
    // it to 0. It does not reach the server either, so the count stays at one.
    status_code = 5;
    save();
    EXPECT_EQ(status_code, 5);
    EXPECT_EQ(server_.Requests("save-payloads").size(), 1u);

    api->ResumeAcceptingRequests();
    SyncerResponse response;
    EXPECT_TRUE(api->Update(UpdateRequest(), &response));
    copy->StopAcceptingRequests();
    // Joined before the block ends, as the thread uses the copy, and destroying a thread that was
    // not joined ends the process.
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
