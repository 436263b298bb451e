#include "bridge/signin/signin_callback.h"

#include <atomic>
#include <mutex>
#include <thread>

#include "bridge/one_request_server.h"
#include "core/background.h"
#include "core/base/text.h"
#include "core/cloud/account.h"
#include "core/cloud/client.h"
#include "core/cloud/state.h"
#include "core/cloud/tokens.h"
#include "core/log.h"
#include "core/system/clock.h"
#include "core/system/http.h"
#include "core/system/sockets.h"

namespace {

constexpr const char* kPath = "/fusion-aps/callback";
constexpr double kExchangeSeconds = 30;
constexpr const char* kPageText =
    "<html><body style='font-family:sans-serif;background:#111;color:#eee;text-align:center;padding-top:80px'>"
    "<h2>Fusion APS: {}</h2><p>You can close this tab and return to Zurn.</p></body></html>";

/// A browser opens connections ahead and leaves them idle: one of them must not hold up the answer.
constexpr std::size_t kThreads = 4;

std::optional<PendingSignin> pending_signin(const HandlerContext& context) {
  CloudState& cloud = *context.program().cloud;
  const std::lock_guard lock(cloud.mutex);
  return cloud.signin;
}

Json failure_record(int status, Json body) {
  return Json::object({{"ok", false}, {"status", status}, {"body", std::move(body)}});
}

/// Null when the tokens are stored, else the failure record.
Json exchange(const HandlerContext& context, const PendingSignin& signin, const std::string& code) {
  const auto folder = aps_dir(context);
  HttpRequest request;
  request.url = context.addresses().cloud.services + "/authentication/v2/token";
  request.method = "POST";
  request.headers = {{"Content-Type", "application/x-www-form-urlencoded"}};
  request.body = query_string({{"grant_type", "authorization_code"},
                               {"code", code},
                               {"client_id", aps_client_id(folder)},
                               {"redirect_uri", signin.redirect_uri},
                               {"code_verifier", signin.verifier}});
  request.timeout_seconds = kExchangeSeconds;
  const HttpAnswer answer = http_request(request);
  if (answer.status == 0) return failure_record(0, Json::object({{"error", answer.problem}}));
  const std::string text = to_utf8(answer.body);
  Json body = parse_json(text).value_or(Json(text));
  if (answer.status != 200 || body["access_token"].as_text().empty())
    return failure_record(answer.status, std::move(body));
  const std::string problem = aps_store_tokens(folder, std::move(body));
  return problem.empty() ? Json() : failure_record(200, Json::object({{"error", "tokens.json: " + problem}}));
}

/// The error in the service's words, without whatever else it sent.
std::string reason(const Json& error) {
  const Json& body = error["body"];
  return fill("HTTP {} {} {}",
              {std::to_string(error["status"].as_int()), body["error"].as_text(), body["error_description"].as_text()});
}

/// Whether the user is signed in now. A code that didn't come from this program's own
/// sign-in (another `state`) is never exchanged: it would sign in somebody else's account.
bool finish_signin(const HandlerContext& context, const std::string& code, const std::string& state) {
  const auto signin = pending_signin(context);
  if (!signin || code.empty() || state != signin->state) return false;
  if (signin->done) return signin->error.is_null();  // the browser asked for the page twice
  const Json error = exchange(context, *signin, code);
  if (!error.is_null()) log_line("the sign-in to the cloud failed: " + reason(error));

  CloudState& cloud = *context.program().cloud;
  const std::lock_guard lock(cloud.mutex);
  if (cloud.signin && cloud.signin->state == state) {
    cloud.signin->done = true;
    cloud.signin->error = error;
  }
  return error.is_null();
}

/// The last value counts when the address repeats the key.
std::string parameter(const httplib::Request& request, const std::string& key) {
  const auto [first, end] = request.params.equal_range(key);
  return first == end ? std::string() : std::prev(end)->second;
}

}  // namespace

struct SigninCallback::Page {
  OneRequestServer server{0};  // the answer comes in the address: no body is read
  std::mutex one_exchange;
};

SigninCallback::SigninCallback(const HandlerContext& context) : context_(context), page_(new Page) {
  httplib::Server& server = page_->server;
  // The library would share the port with whoever listens there already.
  server.set_socket_options(claim_port_alone);
  server.new_task_queue = [] { return new httplib::ThreadPool(kThreads); };
  server.set_pre_routing_handler([this](const httplib::Request& request, httplib::Response& response) {
    if (request.path == kPath) {
      const std::lock_guard lock(page_->one_exchange);
      const bool signed_in = finish_signin(context_, parameter(request, "code"), parameter(request, "state"));
      response.set_content(fill(kPageText, {signed_in ? "signed in &check;" : "sign-in failed"}), "text/html");
    } else {
      response.status = 404;
    }
    return httplib::Server::HandlerResponse::Handled;
  });
  for (const int port : context.addresses().cloud.signin_ports)
    if (port_ == 0 && server.bind_to_port("127.0.0.1", port)) port_ = port;
}

SigninCallback::~SigninCallback() = default;

std::string SigninCallback::redirect_uri() const {
  return fill("http://localhost:{}{}", {std::to_string(port_), kPath});
}

void SigninCallback::run() {
  std::atomic<bool> ended = false;
  const std::jthread serving([&] {
    survives("sign-in page", [&] { page_->server.listen_after_bind(); });
    ended = true;
  });
  for (;;) {
    const auto signin = pending_signin(context_);
    if (!signin || signin->done || now_secs() > signin->started_at + kSigninPatience) break;
    sleep_secs(1);
  }
  while (!page_->server.is_running() && !ended) std::this_thread::yield();  // it can't be stopped before it runs
  page_->server.stop();
}
