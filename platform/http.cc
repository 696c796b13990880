// curl takes a connection that closes in the middle of a head, or of a gzip
// stream, for the end of a good answer, and unpacks as much as it is sent. So
// here it only carries the bytes, and Receiver judges whether they are whole.

#include "platform/http.h"

#include <curl/curl.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdlib>
#include <memory>
#include <new>
#include <sstream>
#include <vector>

#include "platform/authorities.h"
#include "platform/gzip.h"

namespace platform {
namespace {

constexpr long kConnectSeconds = 30;
constexpr long kMostRedirects = 10;

std::atomic<const HttpSettings*> test_settings = nullptr;

template <auto free>
struct Free {
  template <typename T>
  void operator()(T* pointer) const {
    free(pointer);
  }
};

using Multi = std::unique_ptr<CURLM, Free<curl_multi_cleanup>>;
using Easy = std::unique_ptr<CURL, Free<curl_easy_cleanup>>;
using Lines = std::unique_ptr<curl_slist, Free<curl_slist_free_all>>;
using Url = std::unique_ptr<CURLU, Free<curl_url_cleanup>>;

void AddLine(const std::string& line, Lines* lines) {
  lines->reset(curl_slist_append(lines->release(), line.c_str()));
}

Lines HeaderLines(const std::string& headers) {
  Lines lines;
  // Without these two, curl adds lines of its own to a body.
  AddLine("Content-Type:", &lines);
  AddLine("Expect:", &lines);
  size_t begin = 0, end;
  while ((end = headers.find("\r\n", begin)) != std::string::npos) {
    AddLine(headers.substr(begin, end - begin), &lines);
    begin = end + 2;
  }
  return lines;
}

std::string LowerCase(std::string text) {
  std::transform(text.begin(), text.end(), text.begin(),
                 [](unsigned char c) { return std::tolower(c); });
  return text;
}

// No proxy leads back to this machine. curl asks the list anew after each
// redirect, and takes it in place of the environment's.
std::string HostsWithoutProxy() {
  const char* users = std::getenv("no_proxy");
  if (users == nullptr || *users == '\0') users = std::getenv("NO_PROXY");
  const std::string hosts = users == nullptr ? "" : users;
  if (hosts == "*") return hosts;  // means all only where it stands alone
  return "localhost,127.0.0.0/8,::1,::ffff:127.0.0.1," + hosts;
}

CURLcode PrepareTls(CURL*, void* connection, void* bundle) {
  return TrustBundle(static_cast<const char*>(bundle),
                     static_cast<SSL_CTX*>(connection))
             ? CURLE_OK
             : CURLE_SSL_CACERT_BADFILE;
}

// The authorities of the folder are looked up by name, which is cheap. Those of
// the bundle come from TrustBundle, for a proxy as for a server.
void SetAuthorities(CURL* easy, const HttpSettings& settings) {
  const char* bundle = settings.bundle.empty()
                           ? curl_version_info(CURLVERSION_NOW)->cainfo
                           : settings.bundle.c_str();
  if (bundle != nullptr) {
    curl_easy_setopt(easy, CURLOPT_CAINFO, nullptr);
    curl_easy_setopt(easy, CURLOPT_PROXY_CAINFO, nullptr);
    curl_easy_setopt(easy, CURLOPT_SSL_CTX_FUNCTION, &PrepareTls);
    curl_easy_setopt(easy, CURLOPT_SSL_CTX_DATA, bundle);
  }
  if (!settings.folder.empty()) {
    curl_easy_setopt(easy, CURLOPT_CAPATH, settings.folder.c_str());
  }
}

// Collects the answer of one exchange.
class Receiver {
 public:
  Receiver(CURL* easy, size_t largest_body)
      : easy_(easy), largest_body_(largest_body) {
    curl_easy_setopt(easy, CURLOPT_PREREQFUNCTION, &BeforeRequest);
    curl_easy_setopt(easy, CURLOPT_PREREQDATA, this);
    curl_easy_setopt(easy, CURLOPT_HEADERFUNCTION, &TakeHeadLine);
    curl_easy_setopt(easy, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(easy, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, &TakeBodyPiece);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, this);
    curl_easy_setopt(easy, CURLOPT_HTTP_CONTENT_DECODING, 0L);
    // Without a limit, curl ignores a length that is too large for a number.
    curl_easy_setopt(easy, CURLOPT_MAXFILESIZE_LARGE,
                     static_cast<curl_off_t>(largest_body));
  }

  Receiver(const Receiver&) = delete;
  Receiver& operator=(const Receiver&) = delete;

  // Called once, with what curl made of the exchange.
  HttpAnswer Finish(CURLcode result, const std::stop_token& stop) {
    if (refusal_ != CURLE_OK) result = refusal_;
    if (result == CURLE_OK && head_ != kWhole) result = CURLE_PARTIAL_FILE;
    if (result == CURLE_OK) result = Unpack(stop);
    HttpAnswer answer;
    answer.error = result;
    const bool is_redirect = Status() / 100 == 3;
    if (head_ == kWhole && (result == CURLE_OK || !is_redirect)) {
      answer.status = Status();
    }
    if (result == CURLE_OK) answer.body = std::move(body_);
    return answer;
  }

 private:
  // Also before each request that a redirect leads to.
  static int BeforeRequest(void* receiver, char*, char*, int, int) {
    auto* self = static_cast<Receiver*>(receiver);
    if (self->head_ == kBegun) {
      self->refusal_ = CURLE_PARTIAL_FILE;
      return CURL_PREREQFUNC_ABORT;
    }
    self->head_ = kAwaited;
    return CURL_PREREQFUNC_OK;
  }

  static size_t TakeHeadLine(const char* line, size_t, size_t size,
                             void* receiver) {
    auto* self = static_cast<Receiver*>(receiver);
    if (self->head_ == kWhole) return size;  // a trailer
    const bool is_empty = line[0] == '\r' || line[0] == '\n';
    // After an interim answer the real one is still to come.
    self->head_ = is_empty && self->Status() >= 200 ? kWhole : kBegun;
    return size;
  }

  static size_t TakeBodyPiece(const char* data, size_t, size_t size,
                              void* receiver) {
    auto* self = static_cast<Receiver*>(receiver);
    self->refusal_ = self->Append(data, size);
    return self->refusal_ == CURLE_OK ? size : CURL_WRITEFUNC_ERROR;
  }

  CURLcode Append(const char* data, size_t size) try {
    if (body_.size() + size > largest_body_) return CURLE_FILESIZE_EXCEEDED;
    body_.append(data, size);
    return CURLE_OK;
  } catch (const std::bad_alloc&) {
    return CURLE_OUT_OF_MEMORY;
  }

  CURLcode Unpack(const std::stop_token& stop) try {
    // Some servers name a coding for an empty body too. Only its length tells
    // that from a stream that broke off before its first byte.
    curl_off_t length = -1;
    curl_easy_getinfo(easy_, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
    const std::vector<std::string> codings = Codings();
    if (codings.empty() || (length == 0 && body_.empty())) return CURLE_OK;

    const bool is_gzip = codings[0] == "gzip" || codings[0] == "x-gzip";
    if (!is_gzip || codings.size() > 1) return CURLE_BAD_CONTENT_ENCODING;
    std::optional<std::string> unpacked = Gunzip(body_, largest_body_, stop);
    if (!unpacked) return CURLE_BAD_CONTENT_ENCODING;
    body_ = std::move(*unpacked);
    return CURLE_OK;
  } catch (const std::bad_alloc&) {
    return CURLE_OUT_OF_MEMORY;
  }

  // The layers that the body is still packed in.
  std::vector<std::string> Codings() const {
    std::vector<std::string> codings;
    for (const char* name : {"Content-Encoding", "Transfer-Encoding"}) {
      curl_header* header;
      for (size_t i = 0; curl_easy_header(easy_, name, i, CURLH_HEADER, -1,
                                          &header) == CURLHE_OK;
           ++i) {
        std::string list = LowerCase(header->value);
        std::replace(list.begin(), list.end(), ',', ' ');
        std::istringstream words(list);
        for (std::string word; words >> word;) {
          if (word != "chunked" && word != "identity" && word != "none") {
            codings.push_back(word);
          }
        }
      }
    }
    return codings;
  }

  long Status() const {
    long status = 0;
    curl_easy_getinfo(easy_, CURLINFO_RESPONSE_CODE, &status);
    return status;
  }

  CURL* const easy_;
  const size_t largest_body_;
  enum { kAwaited, kBegun, kWhole } head_ = kAwaited;  // for the last request
  CURLcode refusal_ = CURLE_OK;  // why curl was told to break off
  std::string body_;
};

CURLcode Run(CURLM* multi, CURL* easy, const std::stop_token& stop) {
  curl_multi_add_handle(multi, easy);
  const std::stop_callback wake(stop, [multi] { curl_multi_wakeup(multi); });
  int running = 1;
  while (!stop.stop_requested()) {
    if (curl_multi_perform(multi, &running) != CURLM_OK || running == 0) break;
    // It looks after its own deadlines, which are closer than this one.
    curl_multi_poll(multi, nullptr, 0, 60'000, nullptr);
  }
  const CURLMsg* message = curl_multi_info_read(multi, &running);
  return message == nullptr ? CURLE_ABORTED_BY_CALLBACK : message->data.result;
}

}  // namespace

HttpAnswer Exchange(const HttpCall& call, const std::stop_token& stop) {
  [[maybe_unused]] static const CURLcode initialized =
      curl_global_init(CURL_GLOBAL_DEFAULT);
  const HttpSettings settings = test_settings ? *test_settings : HttpSettings();
  const Lines headers = HeaderLines(call.headers);
  const Multi multi(curl_multi_init());
  const Easy easy(curl_easy_init());
  if (multi == nullptr || easy == nullptr) return {.error = CURLE_FAILED_INIT};
  const auto set = [&easy](CURLoption option, auto value) {
    curl_easy_setopt(easy.get(), option, value);
  };
  set(CURLOPT_URL, call.url.c_str());
  set(CURLOPT_CUSTOMREQUEST, call.method.c_str());
  set(CURLOPT_USERAGENT, call.user_agent.c_str());
  set(CURLOPT_HTTPHEADER, headers.get());
  if (!call.body.empty()) {
    set(CURLOPT_POSTFIELDS, call.body.data());
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(call.body.size()));
  }
  set(CURLOPT_ACCEPT_ENCODING, "gzip");
  set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});

  // Addresses come from the server as well: no files, and nothing that was
  // asked for over TLS goes on without it.
  std::string origin;
  GetOrigin(call.url, &origin);
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_REDIR_PROTOCOLS_STR,
      origin.starts_with("https:") ? "https" : "http,https");
  set(CURLOPT_FOLLOWLOCATION, 1L);
  set(CURLOPT_MAXREDIRS, kMostRedirects);
  // A redirected request keeps its body: to save nothing is an answer too.
  set(CURLOPT_POSTREDIR, long{CURL_REDIR_POST_ALL});

  SetAuthorities(easy.get(), settings);
  set(CURLOPT_NOPROXY, HostsWithoutProxy().c_str());

  set(CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
  set(CURLOPT_LOW_SPEED_LIMIT, 1L);
  set(CURLOPT_LOW_SPEED_TIME, settings.idle_seconds);
  set(CURLOPT_NOSIGNAL, 1L);
  // A look-up of a name can't be cut short, but need not be waited for.
  set(CURLOPT_QUICK_EXIT, 1L);

  Receiver receiver(easy.get(), settings.largest_body);
  HttpAnswer answer = receiver.Finish(Run(multi.get(), easy.get(), stop), stop);
  const char* last_url = nullptr;
  curl_easy_getinfo(easy.get(), CURLINFO_EFFECTIVE_URL, &last_url);
  if (last_url != nullptr) GetOrigin(last_url, &answer.origin);
  return answer;
}

int GetOrigin(const std::string& url, std::string* origin) {
  const Url parsed(curl_url());
  const CURLUcode error =
      curl_url_set(parsed.get(), CURLUPART_URL, url.c_str(), 0);
  if (error != CURLUE_OK) return error;
  for (const CURLUPart part :
       {CURLUPART_USER, CURLUPART_PASSWORD, CURLUPART_PATH, CURLUPART_QUERY,
        CURLUPART_FRAGMENT}) {
    curl_url_set(parsed.get(), part, nullptr, 0);
  }
  char* text = nullptr;
  curl_url_get(parsed.get(), CURLUPART_URL, &text, CURLU_DEFAULT_PORT);
  if (text == nullptr) return CURLUE_OUT_OF_MEMORY;
  *origin = LowerCase(text);
  curl_free(text);
  const bool is_http =
      origin->starts_with("http:") || origin->starts_with("https:");
  return is_http ? 0 : CURLUE_UNSUPPORTED_SCHEME;
}

ScopedHttpSettings::ScopedHttpSettings(HttpSettings settings)
    : settings_(std::move(settings)) {
  test_settings = &settings_;
}

ScopedHttpSettings::~ScopedHttpSettings() { test_settings = nullptr; }

}  // namespace platform
