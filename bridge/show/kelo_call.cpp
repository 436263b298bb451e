/*
 * Makes one call to the desktop agent and gives its failures the same JSON shape as an answer,
 * whether no client could be had or the call itself failed. `kelo_problem` reads the reason back
 * out of that shape, so callers need no second path for errors.
 */
#include "bridge/show/kelo_call.h"

#include "core/base/text.h"
#include "core/channels/agent_client.h"

namespace {

Json call_error(std::string_view why) { return Json::object({{"success", false}, {"_zdCallError", why}}); }

/// For the records, where the parts of an error must stay apart.
std::string structured_text(const KeloError& error) {
  // Each part is written as JSON text, so its quotes show where it ends even if a message contains
  // commas or braces.
  const std::string verb = json_text(error.verb), code = json_text(error.code), message = json_text(error.message);
  switch (error.kind) {
    case KeloError::Kind::unreachable: return fill("Unreachable({})", {message});
    case KeloError::Kind::refused: return fill("Refused { verb: {}, code: {}, message: {} }", {verb, code, message});
    case KeloError::Kind::failed: return fill("Failed({}, {})", {verb, message});
  }
  return {};
}

}  // namespace

Json kelo_call(const CallerContext& caller, std::string_view tool, const Json& args, double timeout_seconds) {
  const std::optional<KeloClient> client = kelo_client_from_env();
  if (!client) return call_error("kelo loopback unavailable");
  const KeloAnswer answer = kelo_post(*client, tool, args, caller, timeout_seconds);
  return answer ? answer.value() : call_error(structured_text(answer.error()));
}

Json::Array listed_in(const Json& answer, std::string_view key) {
  const Json found = json_find_key(answer, key).value_or(Json());
  return found.items();
}

Json kelo_problem(const Json& answer) {
  // An empty `error` text doesn't count as a problem; the answer is then searched for the reason
  // that `call_error` stores.
  return answer["error"].as_text().empty() ? answer["_zdCallError"] : answer["error"];
}
