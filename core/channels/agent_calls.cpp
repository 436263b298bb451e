/*
 * Calls the desktop agent's tools and folds every outcome into one JSON value, so that a flow can
 * go on without handling errors separately. Both kinds of call go through `answer_or`, which puts
 * the reason for a missing answer under `_zdCallError`. The remaining functions read such values
 * and accept a failed call as they do a real answer.
 */
#include "core/channels/agent_calls.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"

namespace {

/// For the records, where the parts of an error must stay apart.
std::string structured_text(const KeloError& error) {
  // Written as JSON, each part is quoted and escaped, so a comma or quotation mark inside a
  // message can't be taken for the end of it.
  const std::string verb = json_text(error.verb), code = json_text(error.code), message = json_text(error.message);
  switch (error.kind) {
    case KeloError::Kind::unreachable: return fill("Unreachable({})", {message});
    case KeloError::Kind::refused: return fill("Refused { verb: {}, code: {}, message: {} }", {verb, code, message});
    case KeloError::Kind::failed: return fill("Failed({}, {})", {verb, message});
  }
  return {};
}

/// Without an answer, `failed` with the reason.
Json answer_or(Json failed, std::string (*in_words)(const KeloError&), const CallerContext& caller,
               std::string_view tool, const Json& args, double seconds) {
  // Looked up anew for each call; without a client nothing is sent.
  const std::optional<KeloClient> client = kelo_client_from_env();
  if (!client) return failed.merge(Json::object({{"_zdCallError", "kelo loopback unavailable"}}));
  const KeloAnswer answer = kelo_post(*client, tool, args, caller, seconds);
  return answer ? answer.value() : failed.merge(Json::object({{"_zdCallError", in_words(answer.error())}}));
}

}  // namespace

Json kelo_call(const CallerContext& caller, std::string_view tool, const Json& args, double timeout_seconds) {
  return answer_or(Json::object({{"success", false}}), structured_text, caller, tool, args, timeout_seconds);
}

Json signin_agent_call(const HandlerContext& context, std::string_view tool, const Json& args, double seconds) {
  return answer_or(Json::object(), kelo_error_text, context.caller(), tool, args, seconds);
}

Json::Array listed_in(const Json& answer, std::string_view key) {
  const Json found = json_find_key(answer, key).value_or(Json());
  return found.items();
}

Json kelo_problem(const Json& answer) {
  // An empty `error` text counts as none.
  return answer["error"].as_text().empty() ? answer["_zdCallError"] : answer["error"];
}

Json agent_data(const Json& answer) {
  // An empty `data` object is passed over: {"ok": true, "data": {}} yields the whole answer, so
  // its `ok` is still found.
  if (answer["data"].is_object() && !answer["data"].empty()) return answer["data"];
  return answer.is_object() ? answer : Json::object();
}

bool agent_ok(const Json& value) { return value.is_true() || value == Json("ok"); }

bool agent_did(const Json& answer, std::initializer_list<std::string_view> keys) {
  const Json data = agent_data(answer);
  return std::ranges::any_of(keys, [&](std::string_view key) { return agent_ok(data[key]); });
}

bool agent_refused(const Json& answer) {
  const Json data = agent_data(answer);
  // `_zdCallError` is looked for in the answer itself, where `answer_or` puts it. A verdict has to
  // be an explicit false; a missing one doesn't count.
  return !answer["_zdCallError"].is_null() || data["success"].is_false() || data["ok"].is_false();
}
