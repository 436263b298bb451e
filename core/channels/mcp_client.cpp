#include "core/channels/mcp_client.h"

#include <cstdlib>
#include <mutex>

#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/http.h"
#include "core/system/sockets.h"
#include "version.h"

namespace {

constexpr const char* kProtocolVersion = "2025-03-26";

std::mutex session_mutex;
std::string session_id;  // given by the server at "initialize"

struct McpAnswer {
  Json result;
  std::string problem;
  int status = 0;
};

/// The JSON-RPC message in the body: plain JSON, or the "data:" lines of an event stream.
std::optional<Json> message_in(const HttpAnswer& answer) {
  if (!contains(answer.header("content-type"), "text/event-stream")) return parse_json(answer.body);
  std::optional<Json> last;
  for (const std::string& line : split_lines(answer.body)) {
    if (!line.starts_with("data:")) continue;
    std::optional<Json> message = parse_json(trim(std::string_view(line).substr(5)));
    if (message && (message->contains("result") || message->contains("error"))) last = std::move(message);
  }
  return last;
}

McpAnswer post(HandlerContext& context, std::string_view method, const Json& params, double timeout_seconds) {
  const bool is_notification = method.starts_with("notifications/");  // nobody answers those
  Json request = Json::object({{"jsonrpc", "2.0"}});
  if (!is_notification) request.set("id", 1);
  request.set("method", method);
  request.set("params", params);
  std::vector<std::pair<std::string, std::string>> headers = {{"Accept", "application/json, text/event-stream"}};
  {
    const std::lock_guard lock(session_mutex);
    if (!session_id.empty()) headers.emplace_back("Mcp-Session-Id", session_id);
  }
  const HttpAnswer answer =
      http_post_json(context.addresses().fusion_mcp, json_text(request), timeout_seconds, headers);
  if (const std::string given = answer.header("mcp-session-id"); !given.empty()) {
    const std::lock_guard lock(session_mutex);
    session_id = given;
  }
  if (answer.status == 0) return {{}, answer.problem, 0};
  if (is_notification) return {{}, answer.ok() ? "" : "HTTP " + std::to_string(answer.status), answer.status};
  const std::optional<Json> message = message_in(answer);
  if (!message) return {{}, fill("no readable answer (HTTP {})", {std::to_string(answer.status)}), answer.status};
  if (message->contains("error"))
    return {{}, text_member((*message)["error"], "message", "unknown error"), answer.status};
  return {(*message)["result"], "", answer.status};
}

McpAnswer open_session(HandlerContext& context, double timeout_seconds) {
  {
    const std::lock_guard lock(session_mutex);
    session_id.clear();
  }
  const Json params = Json::object({{"protocolVersion", kProtocolVersion},
                                    {"capabilities", Json::object()},
                                    {"clientInfo", Json::object({{"name", "zurn-velquin"}, {"version", kVersion}})}});
  McpAnswer opened = post(context, "initialize", params, timeout_seconds);
  if (opened.problem.empty()) post(context, "notifications/initialized", Json::object(), timeout_seconds);
  return opened;
}

/// Uses the session there is, and opens a new one when Fusion forgot it.
McpAnswer request(HandlerContext& context, const char* method, const Json& params, double timeout_seconds) {
  bool open;
  {
    const std::lock_guard lock(session_mutex);
    open = !session_id.empty();
  }
  if (open) {
    McpAnswer answer = post(context, method, params, timeout_seconds);
    if (answer.status != 400 && answer.status != 404) return answer;
  }
  const McpAnswer opened = open_session(context, timeout_seconds);
  return opened.problem.empty() ? post(context, method, params, timeout_seconds) : opened;
}

}  // namespace

bool mcp_is_on(HandlerContext& context, double timeout_seconds) {
  const std::string& address = context.addresses().fusion_mcp;
  const std::size_t colon = address.find(':', address.find("//"));
  return colon != std::string::npos && port_answers(std::atoi(address.c_str() + colon + 1), timeout_seconds);
}

Json handle_mcp_tools(HandlerContext& context, bool aps_configured, bool aps_signed_in) {
  const McpAnswer answer = request(context, "tools/list", Json::object(), 20);
  if (answer.problem.empty()) return Json::object({{"success", true}, {"tools", Json(answer.result["tools"].items())}});
  std::string hint = "Fusion's own MCP server is off or Fusion is closed: fusion_start, then fusion_mcp_enable.";
  if (!aps_configured || !aps_signed_in) hint += " Cloud files also need fusion_aps_signin.";
  return failure("mcp_unreachable", "Fusion's MCP server did not answer: " + answer.problem, {}, {{"_hint", hint}});
}
