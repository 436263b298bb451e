/*
 * Sends HTTP requests through libcurl and gathers each answer in an HttpAnswer. http_request
 * borrows a handle from a shared pool, sets its times, route, method and receivers, and blocks
 * until the transfer ends; libcurl meanwhile passes headers and body to the callbacks. The handle
 * then goes back with its options cleared and its connections kept. A transfer that fails leaves a
 * problem text and an empty body, while an HTTP error status is an ordinary answer.
 */
#include "core/system/http.h"

#include <curl/curl.h>

#include <algorithm>
#include <memory>
#include <mutex>

#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/sockets.h"

namespace {

/// Of real time: with a fast clock, a loaded machine still gets this long for an answer.
constexpr long kShortestTimeoutMs = 50;
/// A peer that doesn't even take the connection isn't waited for any longer.
constexpr double kConnectSeconds = 30;
constexpr std::size_t kMostIdleHandles = 8;

struct Receiver {
  HttpAnswer& answer;
  std::size_t max_bytes;
};

std::size_t receive_body(char* data, std::size_t size, std::size_t count, void* user) {
  Receiver& receiver = *static_cast<Receiver*>(user);
  // Taking fewer bytes than were offered makes libcurl end the transfer with an error, so an
  // answer above the limit becomes a failure and not a shortened body. Exactly max_bytes still
  // passes.
  if (receiver.answer.body.size() + size * count > receiver.max_bytes) return 0;
  receiver.answer.body.append(data, size * count);
  return size * count;
}

// Called once for each header line. The split is at the first colon, so "Date: 10:20" gives "Date"
// and "10:20"; the status line and the blank last line normally have none and add nothing.
std::size_t receive_header(char* data, std::size_t size, std::size_t count, void* user) {
  HttpAnswer& answer = static_cast<Receiver*>(user)->answer;
  const std::string_view line = trim({data, size * count});
  if (line.starts_with("HTTP/")) answer.headers.clear();  // a redirect's headers don't count
  if (const std::size_t colon = line.find(':'); colon != std::string_view::npos)
    answer.headers.emplace_back(line.substr(0, colon), trim(line.substr(colon + 1)));
  return size * count;
}

/// A handle of the library's for one request. It keeps its connections for whoever borrows it next, so a second
/// request to the same peer is quick.
class BorrowedHandle {
 public:
  BorrowedHandle() {
    // The library's global start must happen once, before any handle is made; a static's
    // initialisation sees to that even with several threads. If it fails, get() answers null.
    static const bool ready = curl_global_init(CURL_GLOBAL_ALL) == CURLE_OK;
    const std::lock_guard lock(idle().mutex);
    if (idle().handles.empty()) {
      handle_ = ready ? curl_easy_init() : nullptr;
    } else {
      handle_ = idle().handles.back();
      idle().handles.pop_back();
    }
  }
  ~BorrowedHandle() {
    if (!handle_) return;
    // Clears the options, among them pointers to the last request's receiver and headers, which
    // are gone by the next use. Open connections survive it.
    curl_easy_reset(handle_);
    std::unique_lock lock(idle().mutex);
    if (idle().handles.size() < kMostIdleHandles) {
      idle().handles.push_back(handle_);
    } else {
      // Closing a handle's connections can take a while, and others needn't wait for the pool
      // meanwhile.
      lock.unlock();
      curl_easy_cleanup(handle_);
    }
  }
  BorrowedHandle(const BorrowedHandle&) = delete;
  BorrowedHandle& operator=(const BorrowedHandle&) = delete;

  CURL* get() const { return handle_; }

 private:
  struct Idle {
    std::mutex mutex;
    std::vector<CURL*> handles;
  };
  static Idle& idle() {
    static Idle* const handles = new Idle;  // threads may still ask while the program ends
    return *handles;
  }

  CURL* handle_ = nullptr;
};

bool is_loopback(std::string_view url) {
  // The colon belongs to the match, so that a longer host name with the same beginning doesn't
  // count; neither does an address without a port.
  return url.starts_with("http://127.0.0.1:") || url.starts_with("http://localhost:");
}

int prepare_loopback_socket(void*, curl_socket_t socket, curlsocktype) {
  accept_refusal_at_once(socket);
  return CURL_SOCKOPT_OK;
}

// At ten times the speed, 60 seconds become 6000 ms, and 0.2 seconds become 20 ms, raised to 50.
// The lower limit also keeps out 0, which libcurl takes as no time-out of its own.
void set_times(CURL* curl, double timeout_seconds) {
  const auto in_ms = [](double seconds) {
    return std::max(kShortestTimeoutMs, static_cast<long>(real_seconds(seconds) * 1000));
  };
  curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, in_ms(timeout_seconds));
  curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, in_ms(std::min(kConnectSeconds, timeout_seconds)));
  // Otherwise libcurl may use signals for time-outs, which doesn't go together with several
  // threads.
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
}

void set_route(CURL* curl, const HttpRequest& request) {
  curl_easy_setopt(curl, CURLOPT_URL, request.url.c_str());
  curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
  // Windows would refuse every certificate whose list of revoked ones can't be fetched, as behind a company's proxy.
  curl_easy_setopt(curl, CURLOPT_SSL_OPTIONS, static_cast<long>(CURLSSLOPT_REVOKE_BEST_EFFORT));
  // Programs on this machine are reached directly, even where the environment names a proxy.
  curl_easy_setopt(curl, CURLOPT_NOPROXY, "localhost,127.0.0.1,::1");
  curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, request.follow_redirects ? 1L : 0L);
  curl_easy_setopt(curl, CURLOPT_MAXREDIRS, 10L);
  if (is_loopback(request.url)) curl_easy_setopt(curl, CURLOPT_SOCKOPTFUNCTION, prepare_loopback_socket);
}

void set_method_and_body(CURL* curl, const HttpRequest& request) {
  if (request.method == "GET") {
    curl_easy_setopt(curl, CURLOPT_HTTPGET, 1L);
    return;
  }
  // On a kept connection that ends without an answer the library sends again, and
  // a command that was carried out would be carried out twice.
  curl_easy_setopt(curl, CURLOPT_FRESH_CONNECT, 1L);
  // The connection is closed afterwards too, so none that has carried a command goes back for
  // later use.
  curl_easy_setopt(curl, CURLOPT_FORBID_REUSE, 1L);
  curl_easy_setopt(curl, CURLOPT_POST, 1L);
  // Replaces only the word in the request line, so that other methods are sent with a body the way
  // POST is.
  curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, request.method.c_str());
  // libcurl doesn't copy the body, so the request must live until the transfer is over. The size
  // is given separately because the body may contain zero bytes.
  curl_easy_setopt(curl, CURLOPT_POSTFIELDS, request.body.data());
  curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
}

void set_receiver(CURL* curl, Receiver& receiver) {
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, receive_body);
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, &receiver);
  curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, receive_header);
  curl_easy_setopt(curl, CURLOPT_HEADERDATA, &receiver);
}

using HeaderList = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

// libcurl keeps only a pointer to the list, so the caller must hold the result until the transfer
// is over.
HeaderList header_list(const HttpRequest& request) {
  curl_slist* headers = curl_slist_append(nullptr, "Expect:");  // no waiting for "100 Continue"
  for (const auto& [name, value] : request.headers) {
    // A line break would start a header of the value's own.
    std::string line = name + ": " + value;
    // Each control character becomes a space, so "a\r\nb" is sent as "a  b". The cast keeps bytes
    // above 127, as in UTF-8, from counting as negative and being replaced.
    std::replace_if(
        line.begin(), line.end(), [](char c) { return static_cast<unsigned char>(c) < 32; }, ' ');
    headers = curl_slist_append(headers, line.c_str());
  }
  return {headers, curl_slist_free_all};
}

}  // namespace

// Compares names without regard to case and gives the first match; a header that is absent and one
// that is empty both give an empty text.
std::string HttpAnswer::header(std::string_view name) const {
  const auto found =
      std::find_if(headers.begin(), headers.end(), [&](const auto& h) { return ascii_iequals(h.first, name); });
  return found == headers.end() ? std::string() : found->second;
}

HttpAnswer http_request(const HttpRequest& request) {
  HttpAnswer answer;
  const BorrowedHandle handle;
  CURL* const curl = handle.get();
  if (!curl) {
    answer.problem = "the HTTP client could not start";
    return answer;
  }
  Receiver receiver{answer, request.max_bytes};
  const HeaderList headers = header_list(request);
  char message[CURL_ERROR_SIZE] = "";
  set_times(curl, request.timeout_seconds);
  set_route(curl, request);
  set_method_and_body(curl, request);
  set_receiver(curl, receiver);
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers.get());
  curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, message);

  const CURLcode code = curl_easy_perform(curl);
  if (code == CURLE_OK) {
    long status = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    answer.status = static_cast<int>(status);
    return answer;
  }
  // Part of a body may have come before the failure, and it must not pass for an answer.
  answer.body.clear();
  answer.timed_out = code == CURLE_OPERATION_TIMEDOUT;
  answer.unreachable = code == CURLE_COULDNT_CONNECT;
  answer.problem = message[0] ? message : curl_easy_strerror(code);
  // Makes sure that a time-out's text contains "timed out", whichever words libcurl chose.
  if (answer.timed_out && !contains(answer.problem, "timed out"))
    answer.problem = "operation timed out: " + answer.problem;
  return answer;
}

HttpAnswer http_get(const std::string& url, double timeout_seconds) {
  HttpRequest request;
  request.url = url;
  request.timeout_seconds = timeout_seconds;
  return http_request(request);
}

HttpAnswer http_post_json(const std::string& url, const std::string& json, double timeout_seconds,
                          std::vector<std::pair<std::string, std::string>> headers) {
  HttpRequest request;
  request.url = url;
  request.method = "POST";
  request.body = json;
  request.timeout_seconds = timeout_seconds;
  request.headers = std::move(headers);
  // Added after the caller's headers, so callers needn't name the type themselves.
  request.headers.emplace_back("Content-Type", "application/json");
  return http_request(request);
}
