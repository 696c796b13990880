#include "platform/http.h"

#include <curl/curl.h>

#include <algorithm>
#include <cctype>
#include <memory>

namespace platform {
namespace {

constexpr long kConnectSeconds = 30;
// For so long an exchange may stand still.
constexpr long kIdleSeconds = 60;
constexpr long kMostRedirects = 10;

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

size_t AppendToBody(const char* data, size_t, size_t size, void* body) {
  static_cast<std::string*>(body)->append(data, size);
  return size;
}

CURLcode Run(CURLM* multi, CURL* easy, const std::stop_token& stop) {
  curl_multi_add_handle(multi, easy);
  const std::stop_callback wake(stop, [multi] { curl_multi_wakeup(multi); });
  int running = 1;
  while (!stop.stop_requested()) {
    if (curl_multi_perform(multi, &running) != CURLM_OK || running == 0) break;
    // It looks after its own deadlines, which are closer than this one.
    curl_multi_poll(multi, nullptr, 0, kIdleSeconds * 1000, nullptr);
  }
  const CURLMsg* message = curl_multi_info_read(multi, &running);
  return message == nullptr ? CURLE_ABORTED_BY_CALLBACK : message->data.result;
}

}  // namespace

HttpAnswer Exchange(const HttpCall& call, const std::stop_token& stop) {
  [[maybe_unused]] static const CURLcode initialized =
      curl_global_init(CURL_GLOBAL_DEFAULT);
  HttpAnswer answer;
  const Lines headers = HeaderLines(call.headers);
  const Multi multi(curl_multi_init());
  const Easy easy(curl_easy_init());
  if (multi == nullptr || easy == nullptr) {
    answer.error = CURLE_FAILED_INIT;
    return answer;
  }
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
  set(CURLOPT_WRITEFUNCTION, &AppendToBody);
  set(CURLOPT_WRITEDATA, &answer.body);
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

  set(CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
  set(CURLOPT_LOW_SPEED_LIMIT, 1L);
  set(CURLOPT_LOW_SPEED_TIME, kIdleSeconds);
  set(CURLOPT_NOSIGNAL, 1L);
  // No proxy leads back to this machine.
  if (origin.starts_with("http://127.0.0.1:")) set(CURLOPT_PROXY, "");
  // A look-up of a name can't be cut short, but need not be waited for.
  set(CURLOPT_QUICK_EXIT, 1L);

  answer.error = Run(multi.get(), easy.get(), stop);
  long status = 0;
  curl_easy_getinfo(easy.get(), CURLINFO_RESPONSE_CODE, &status);
  const bool is_redirect = status / 100 == 3;
  if (answer.error == 0 || !is_redirect) answer.status = status;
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
  *origin = text;
  curl_free(text);
  std::transform(origin->begin(), origin->end(), origin->begin(),
                 [](unsigned char c) { return std::tolower(c); });
  const bool is_http =
      origin->starts_with("http:") || origin->starts_with("https:");
  return is_http ? 0 : CURLUE_UNSUPPORTED_SCHEME;
}

}  // namespace platform
