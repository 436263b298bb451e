#include "core/channels/agent_client.h"

#include <algorithm>

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/caller_headers.h"
#include "core/context.h"
#include "core/system/environment.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "os-win/os_host.h"

namespace {

KeloError refusal(std::string_view verb, const Json& answer) {
  return {KeloError::Kind::refused, std::string(verb), text_member(answer, "errorCode", "error"),
          text_member(answer, "error")};
}

/// The reply itself, or the JSON object in its `output` with the reply's other members over it.
KeloAnswer unwrap(std::string_view verb, const Json& reply) {
  Json inner = parse_json(reply["output"].as_text()).value_or(Json());
  // The agent may deliver a call that then fails: its verdict stands further in.
  for (const Json* part : {&reply, &std::as_const(inner), &reply["data"]})
    if ((*part)["success"].is_false()) return refusal(verb, *part);
  if (reply["status"] == Json("error")) return refusal(verb, reply);
  if (!inner.is_object()) return reply;
  for (const auto& [key, value] : reply.members())
    if (key != "output") inner.set(key, value);
  return inner;
}

}  // namespace

std::optional<KeloClient> kelo_client_from_env() {
  KeloClient client;
  client.address = trim(environment("ZURN_DIRECT_API_URL"));
  if (client.address.ends_with('/')) client.address.pop_back();
  if (client.address.empty()) {
    const FileText port = read_file(os_host_new()->home_dir() / ".zurn" / "direct-api-port");
    const std::string_view digits = trim(port.text);
    if (digits.empty() || digits.find_first_not_of("0123456789") != std::string_view::npos) return std::nullopt;
    client.address = "http://127.0.0.1:" + std::string(digits);
  }
  if (std::string token = environment("ZURN_BRIDGE_TOKEN"); !token.empty()) client.token = std::move(token);
  return client;
}

std::string kelo_error_text(const KeloError& error) {
  switch (error.kind) {
    case KeloError::Kind::unreachable: return fill("kelo loopback API unreachable: {}", {error.message});
    case KeloError::Kind::refused: return fill("verb {} refused: {}: {}", {error.verb, error.code, error.message});
    case KeloError::Kind::failed: return fill("verb {} failed: {}", {error.verb, error.message});
  }
  return {};
}

KeloAnswer kelo_post(const KeloClient& client, std::string_view verb, const Json& args, const CallerContext& caller,
                     double timeout_seconds) {
  HttpRequest request;
  request.url = client.address + "/command";
  request.method = "POST";
  request.timeout_seconds = std::max(timeout_seconds, 1.0);
  request.body = json_text(Json::object({{"command", verb}, {"args", args}}));
  request.headers = caller_headers(caller);
  request.headers.insert(request.headers.end(), {{"Content-Type", "application/json"}, {"X-Zurn-Delegate", "fusion"}});
  if (client.token && !client.token->empty()) request.headers.emplace_back("X-Zurn-Token", *client.token);

  const HttpAnswer answer = http_request(request);
  const std::string name(verb);
  if (answer.status == 0) return KeloError{KeloError::Kind::unreachable, name, "", answer.problem, answer.timed_out};
  const std::optional<Json> reply = parse_json(answer.body);
  if (!reply)
    return KeloError{KeloError::Kind::failed, name, "",
                     fill("no readable JSON (HTTP {})", {std::to_string(answer.status)})};
  KeloAnswer result = unwrap(verb, *reply);
  if (result && !answer.ok()) return refusal(verb, *reply);
  return result;
}

KeloAnswer kelo_post(std::string_view verb, const Json& args, const CallerContext& caller, double timeout_seconds) {
  const std::optional<KeloClient> client = kelo_client_from_env();
  if (!client) return KeloError{KeloError::Kind::unreachable, std::string(verb), "", "no agent address is known"};
  return kelo_post(*client, verb, args, caller, timeout_seconds);
}

KeloAnswer kelo_do(std::string_view verb, const Json& args, const CallerContext& caller, double timeout_seconds) {
  const KeloAnswer answer = kelo_post(verb, args, caller, timeout_seconds);
  if (answer)
    for (const Json* part : {&answer.value(), &answer.value()["data"]})
      if ((*part)["ok"].is_false()) return refusal(verb, *part);
  return answer;
}
