/*
 * Answers HTTP on this machine: what is posted to /command goes to the router, what is posted to
 * /demo/event to the tour's handler, and two GET paths report on the program. A request first
 * passes the pre-routing handler, which turns away web pages and POST paths without a route; a
 * posted body is then read within its limit and checked for lost letters before its route sees it.
 * Server::bind opens one or two listeners that share the program and the router. It has to come
 * before run, which blocks until stop.
 */
#include "bridge/server.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>
#include <vector>

#include "bridge/catalog.h"
#include "bridge/one_request_server.h"
#include "bridge/router.h"
#include "bridge/tour/remote_panel.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/sidecar.h"
#include "core/context.h"
#include "core/log.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "core/system/process.h"
#include "core/system/sockets.h"
#include "version.h"

namespace {

constexpr std::size_t kMaxBody = std::size_t{64} << 20;
// An eighth on top of 64 MiB, so 72 MiB in all for the framing of a chunked body. The body itself
// is held to 64 MiB by read_body.
constexpr std::size_t kRoomForChunkSizes = kMaxBody / 8;
constexpr int kBacklog = 1024;
constexpr const char* kName = "zurn-velquin";
/// Windows PowerShell reads an answer as ISO-8859-1 unless its charset is named.
constexpr const char* kJson = "application/json; charset=utf-8";

/// Gives every connection a thread: verbs wait for Fusion for minutes, so a
/// pool of fixed size would run dry. Threads that are done serve the next one.
class ThreadPerConnection : public httplib::TaskQueue {
 public:
  void enqueue(std::function<void()> task) override {
    std::unique_lock lock(mutex_);
    tasks_.push_back(std::move(task));
    // The new task is already in the queue, so this asks for an idle thread per queued task. With
    // one thread idle and one task not yet picked up, a second task makes 1 >= 2 false and starts
    // a thread instead of waiting behind the first.
    if (idle_ >= tasks_.size()) {
      ready_.notify_one();
    } else {
      start_thread();
    }
  }

  void shutdown() override {
    std::unique_lock lock(mutex_);
    closing_ = true;
    ready_.notify_all();
    // The threads are detached, so this count stands in for a join; returning while one still ran
    // would leave it with destroyed members. Running threads empty the queue first, since closing
    // alone doesn't end serve while tasks are left.
    finished_.wait(lock, [this] { return threads_ == 0; });
  }

 private:
  static constexpr std::chrono::seconds kIdleTime{10};

  void start_thread() {
    try {
      // The caller holds the mutex, so the new thread blocks at the start of serve until it has
      // been counted. Counting comes second because the construction may throw.
      std::thread([this] { serve(); }).detach();
      ++threads_;
    } catch (const std::system_error&) {
      // The machine gives no more threads: the task waits for one that gets free.
      log_line("too many connections: some have to wait");
    }
  }

  void serve() {
    std::unique_lock lock(mutex_);
    while (true) {
      ++idle_;
      // The wait gives the predicate's value, so a task that arrives right at the timeout still
      // counts as woken. False means ten seconds without work, and the thread ends.
      const bool woken = ready_.wait_for(lock, kIdleTime, [this] { return closing_ || !tasks_.empty(); });
      --idle_;
      if (!woken || tasks_.empty()) break;
      const std::function<void()> task = std::move(tasks_.front());
      tasks_.pop_front();
      // Unlocked while the task runs; otherwise one verb that takes minutes would hold up enqueue
      // and the other threads.
      lock.unlock();
      task();
      lock.lock();
    }
    --threads_;
    // Notified with the mutex still held, so shutdown can't return, and the queue can't be
    // destroyed, before this thread is done with the condition variable.
    finished_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable ready_, finished_;
  std::deque<std::function<void()>> tasks_;
  std::size_t idle_ = 0, threads_ = 0;
  bool closing_ = false;
};

/// The host of "host:port" or "[::1]:port".
std::string host_name(std::string_view host) {
  // In "[::1]:80" the closing bracket is at index 4, so three characters from index 1 give "::1".
  // Without this case the search below would stop at the first colon inside the brackets.
  if (host.starts_with('[')) return ascii_lower(host.substr(1, host.find(']') - 1));
  return ascii_lower(host.substr(0, host.find(':')));
}

bool is_this_machine(const std::string& host) {
  return host.empty() || host == "localhost" || is_ip_address(host) || host == ascii_lower(machine_name());
}

/// Any web page that the user visits can post to a loopback port. Such a request
/// names the page's origin, or reached this machine under a name of the page's.
bool comes_from_a_web_page(const httplib::Request& request) {
  if (!is_this_machine(host_name(request.get_header_value("Host")))) return true;
  if (!request.has_header("Origin")) return false;
  const std::string origin = request.get_header_value("Origin");
  const std::size_t scheme = origin.find("://");
  // An origin without a scheme, such as "null", counts as a web page.
  if (scheme == std::string::npos) return true;
  const std::string host = host_name(std::string_view(origin).substr(scheme + 3));
  // Pages that this machine serves itself are let in. The check for an address is needed because a
  // host name can begin with "127." too.
  return host != "localhost" && host != "::1" && !(host.starts_with("127.") && is_ip_address(host));
}

std::string error_body(int status) {
  switch (status) {
    case 403:
      return R"({"error":"requests from web pages are not served; others call this machine by its IP address, )"
             R"(localhost or its own name"})";
    case 404: return R"({"error":"not found"})";
    case 413:
      return json_text(failure("request_too_large",
                               fill("the request's body is larger than {} MiB", {std::to_string(kMaxBody >> 20)})));
    default: return R"({"error":"the request could not be read"})";
  }
}

CallerContext caller_of(const httplib::Request& request) {
  return {request.get_header_value("x-zurn-caller-thread"), request.get_header_value("x-zurn-caller-container"),
          request.get_header_value("x-zurn-caller-reason")};
}

/// What a path answers to the body that is posted to it.
using PostRoute = std::function<std::string(const std::string& body, const httplib::Request& request)>;

/// Read piece by piece, since the library cuts off at 8 KB what curl sends as a form unless told otherwise, and
/// minds only a declared length. Nothing, with the response's status set, when the body is too large or broken off.
std::optional<std::string> read_body(const httplib::Request& request, httplib::Response& response,
                                     const httplib::ContentReader& reader) {
  std::string body;
  if (request.is_multipart_form_data()) return body;  // no JSON in any case
  bool too_large = false;
  const bool whole = reader([&](const char* data, std::size_t size) {
    // The subtraction can't go below zero, as `body` never grows past the limit. With 63 MiB read,
    // a piece of 1 MiB still fits; one byte more stops the reader.
    too_large = size > kMaxBody - body.size();
    if (!too_large) body.append(data, size);
    return !too_large;
  });
  if (whole && !too_large) return body;
  // An error status that the library has set already is kept; a lower one, or none, becomes 400.
  response.status = too_large ? 413 : std::max(response.status, 400);
  return std::nullopt;
}

/// Windows PowerShell sends a text in ISO-8859-1 unless a charset is named, with "?" for every letter that it lacks.
bool may_have_lost_letters(const httplib::Request& request, std::string_view body) {
  // A "?" alone proves nothing, so the sender must also be Windows PowerShell and the charset
  // absent. A question mark that was meant is then refused too, since the two look the same.
  return contains(body, "?") && contains(request.get_header_value("User-Agent"), "WindowsPowerShell/") &&
         !contains(ascii_lower(request.get_header_value("Content-Type")), "charset=");
}

/// Nothing when every letter arrived. A refusal has status 200, as those of the verbs: of any other, Windows
/// PowerShell shows the number alone.
std::optional<std::string> refuse_spoilt_letters(const httplib::Request& request, std::string_view body) {
  const bool is_readable = is_utf8(body);
  if (is_readable && !may_have_lost_letters(request, body)) return std::nullopt;
  return json_text(failure(
      "not_utf8",
      is_readable
          ? "Windows PowerShell sends \"?\" for letters such as \"Ω\" unless a charset is named, so what stands "
            "for the \"?\" in this request can't be known."
          : "The request's body is no UTF-8, so its letters beyond ASCII can't be read.",
      "Nothing was done. Send UTF-8: in Windows PowerShell, add -ContentType 'application/json; charset=utf-8' to "
      "Invoke-RestMethod."));
}

Json status_answer(Program& program) {
  // cannot_listen reads `name` and `pid` from this answer when another instance holds the port, so
  // these keys have to stay.
  return Json::object({{"success", true},
                       {"name", kName},
                       {"version", kVersion},
                       {"pid", static_cast<std::int64_t>(process_id())},
                       {"catalog", Json::object({{"contract", program.catalog->contract},
                                                 {"frozen", program.catalog->frozen},
                                                 {"verbs", program.catalog->verbs.size()}})},
                       {"sidecar", sidecar_state(program)},
                       {"settingsFolder", path_text(program.settings_dir)},
                       {"shell", kShell}});
}

/// After a port was refused: why, and what helps.
std::string cannot_listen(const std::string& host, int port) {
  const std::string address = fill("{}:{}", {host, std::to_string(port)});
  constexpr double kSeconds = 3;
  const Json status =
      parse_json(http_get(fill("http://127.0.0.1:{}/status", {std::to_string(port)}), kSeconds).body).value_or(Json());
  if (status["name"] == Json(kName))
    return fill(
        "{} is taken: this program runs there already, as process {}. Use that one, or start another with "
        "--port and a free number.",
        {address, json_text(status["pid"])});
  return fill(
      port_answers(port, kSeconds)
          ? "{} is taken by another program. End that one, or start this one with --port and a free number."
          : "The system doesn't let this program listen on {}. Start it with --port and another number, and see "
            "that ZURN_BIND_HOST, if it is set, is an address of this machine.",
      {address});
}

}  // namespace

struct Server::Listeners {
  std::shared_ptr<Program> program;
  std::shared_ptr<const Router> router;
  // Declared last and so destroyed first: the routes reach the program and the router through this
  // object.
  std::vector<std::unique_ptr<httplib::Server>> servers;

  int listen_on(const std::string& host, int port) {
    auto server = std::make_unique<OneRequestServer>(kMaxBody + kRoomForChunkSizes);
    socket_t listening = INVALID_SOCKET;
    // The library calls this while it binds, when the local `listening` that it refers to still
    // exists.
    server->set_socket_options([&](socket_t socket) {
      listening = socket;
      claim_port_alone(socket);
    });
    server->new_task_queue = [] { return new ThreadPerConnection; };
    server->set_tcp_nodelay(true);
    server->set_payload_max_length(kMaxBody);
    add_routes(*server);
    bool bound = false;
    if (port == 0) {
      port = server->bind_to_any_port(host.c_str());
      bound = port > 0;
    } else {
      bound = server->bind_to_port(host.c_str(), port);
    }
    if (!bound) throw std::runtime_error(cannot_listen(host, port));
    set_backlog(listening, kBacklog);  // the library's own queue holds five
    servers.push_back(std::move(server));
    return port;
  }

  void add_routes(httplib::Server& server) {
    const PostRoute run_verb = [this](const std::string& body, const httplib::Request& request) {
      return router->answer(body, caller_of(request));
    };
    const PostRoute take_demo_event = [this](const std::string& body, const httplib::Request&) {
      return json_text(handle_demo_event(body, HandlerContext(program)));
    };
    const std::map<std::string, PostRoute> post_routes = {{"/command", run_verb}, {"/demo/event", take_demo_event}};
    // The map is copied into the handler because the local one ends with add_routes. A GET for an
    // unknown path goes on and gets its 404 from the library; PUT, DELETE and OPTIONS get theirs
    // here.
    server.set_pre_routing_handler([post_routes](const httplib::Request& request, httplib::Response& response) {
      const bool refused = comes_from_a_web_page(request);
      // Where no route takes a body, the library would read and inflate it without limit.
      const bool has_route = request.method == "POST" ? post_routes.contains(request.path)
                                                      : request.method == "GET" || request.method == "HEAD";
      if (!refused && has_route) return httplib::Server::HandlerResponse::Unhandled;
      response.status = refused ? 403 : 404;
      return httplib::Server::HandlerResponse::Handled;
    });
    for (const auto& [path, answer] : post_routes)
      server.Post(path, [answer = answer](const httplib::Request& request, httplib::Response& response,
                                          const httplib::ContentReader& reader) {
        const auto body = read_body(request, response, reader);
        // The status is set by now, and the error handler adds the text.
        if (!body) return;
        const auto refusal = refuse_spoilt_letters(request, *body);
        response.set_content(refusal ? *refusal : answer(*body, request), kJson);
      });
    server.Get("/status", [this](const httplib::Request&, httplib::Response& response) {
      response.set_content(json_text(status_answer(*program)), kJson);
    });
    server.Get("/health", [](const httplib::Request&, httplib::Response& response) {
      response.set_content(json_text(Json::object({{"status", "ok"}, {"version", kVersion}})), kJson);
    });
    server.set_exception_handler(
        [](const httplib::Request& request, httplib::Response& response, const std::exception_ptr&) {
          log_line("a handler panicked on " + request.path);
          response.status = 500;
          response.set_content(R"({"success":false,"errorCode":"internal_error","error":"the handler failed"})", kJson);
        });
    server.set_error_handler([](const httplib::Request&, httplib::Response& response) {
      // A body that is there already stays, such as the one from the exception handler.
      if (response.body.empty()) response.set_content(error_body(response.status), kJson);
    });
  }
};

Server::Server(std::shared_ptr<Program> program, std::shared_ptr<const Router> router)
    : listeners_(new Listeners{std::move(program), std::move(router), {}}) {}

// Defined here because the unique_ptr can delete Listeners only where that type is complete.
Server::~Server() { stop(); }

int Server::bind(const std::string& named, int port) {
  const std::string host = named == "localhost" ? "127.0.0.1" : named;  // which may mean ::1 alone
  // Port 0 is replaced by the number that was picked, say 50123, so the second listener and
  // own_command use the same one.
  port = listeners_->listen_on(host, port);
  const bool includes_loopback = host == "127.0.0.1" || host == "0.0.0.0" || host == "::";
  if (!includes_loopback) listeners_->listen_on("127.0.0.1", port);
  listeners_->program->addresses.own_command = fill("http://127.0.0.1:{}/command", {std::to_string(port)});
  return port;
}

void Server::run() {
  std::vector<std::thread> threads;
  // Each listener blocks in its own thread. Without a bind before, there is none, and run returns
  // at once.
  for (const auto& server : listeners_->servers) threads.emplace_back([&] { server->listen_after_bind(); });
  for (std::thread& thread : threads) thread.join();
}

void Server::stop() {
  // Makes the listening calls return, so that run can join its threads.
  for (const auto& server : listeners_->servers) server->stop();
}
