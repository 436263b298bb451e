// Whether the cloud is set up, who is signed in, and how much of the month's requests is left.

#include "bridge/cloud/cloud.h"
#include "bridge/cloud/cloud_place.h"
#include "bridge/common/refusal.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/sidecar.h"
#include "core/cloud/account.h"
#include "core/cloud/client.h"
#include "core/cloud/state.h"
#include "core/cloud/tokens.h"
#include "core/cloud/usage.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/http.h"
#include "core/texts.h"
#include "embedded/cloud_files.h"

namespace {

// Reports the state of the cloud account and guards the verbs that need a sign-in. The status
// reply is put together from the stored tokens, the request count, a cached profile and a sign-in
// that may still be running here or in the sidecar. The other cloud verbs run inside run_signed_in
// and call require_cloud_sign_in, which leaves them by a Refusal when no token can be had. Both
// give the same reply for a missing sign-in, with its hint taken from the embedded texts.
constexpr std::string_view kProfileCache = "userinfo-cache.json";
constexpr double kProfileSeconds = 10;
// An unfinished sign-in counts as pending for this many seconds; after that it is taken for given
// up.
constexpr double kSigninLasts = 600;

bool signin_is_pending(HandlerContext& context) {
  {
    // The inner block frees the lock before the sidecar is asked. Held over that call, it would
    // keep others who need the cloud state waiting.
    CloudState& cloud = *context.program().cloud;
    const std::lock_guard lock(cloud.mutex);
    if (cloud.signin && !cloud.signin->done && now_secs() - cloud.signin->started_at < kSigninLasts) return true;
  }
  // The sidecar may have a sign-in of its own under way. If it isn't running there can be none,
  // and it isn't started just for this question.
  if (!sidecar_is_running(context.program())) return false;
  const Json answer = sidecar_forward_long(context.program(), "aps_status", Json::object(), context.caller());
  return answer["data"]["signinPending"].is_true();
}

/// {email, name, userId}; asked for once with each token.
Json signed_in_as(const HandlerContext& context) {
  const auto token = aps_access_token(context);
  if (!token) return {};
  const auto folder = aps_dir(context);
  // The file doesn't hold the token itself. By its format, a byte 0xFF stands behind what is hashed.
  const std::string key = std::to_string(siphash13(*token + "\xFF"));
  const Json kept = aps_read_json(folder, kProfileCache);
  if (kept["key"] == Json(key)) return kept["info"];

  HttpRequest request;
  request.url = context.addresses().cloud.profiles + "/userinfo";
  request.headers = {{"Authorization", "Bearer " + *token}};
  request.timeout_seconds = kProfileSeconds;
  const HttpAnswer answer = http_request(request);
  const std::optional<Json> profile = answer.ok() ? parse_json(to_utf8(answer.body)) : std::nullopt;
  // A failed request or an unreadable answer gives an empty object and is not cached, so the next
  // status call asks again.
  if (!profile) return Json::object();
  const Json info =
      Json::object({{"email", (*profile)["email"]}, {"name", (*profile)["name"]}, {"userId", (*profile)["sub"]}});
  aps_write_json(folder, kProfileCache, Json::object({{"key", key}, {"info", info}}));
  return info;
}

// The three steps to a usable account. A stored token alone doesn't count as signed in, because it
// may have expired.
struct AccountState {
  bool configured = false, has_token = false, signed_in = false;
};

/// What to say about it: {output, hint}.
std::pair<std::string, std::string> in_words(const AccountState& state, const HandlerContext& context) {
  // The order matters: each step is looked at only when the one before it is done, so the advice
  // names the first thing that is missing. What remains at the end is a stored token that neither
  // is live nor could be renewed.
  if (!state.configured)
    return {"APS not configured", fill(cloud_hint_text("not_configured"), {context.addresses().cloud.applications,
                                                                           join(aps_redirect_uris(context), ", ")})};
  if (!state.has_token)
    return {"configured, not signed in", "Configured but not signed in. Call fusion_aps_signin (opens browser)."};
  if (state.signed_in) return {"ready", "Ready. Use fusion_aps_search {\"query\":\"...\"}."};
  return {"signed in, token expired", "Token expired and refresh failed. Call fusion_aps_signin again."};
}

}  // namespace

Json cloud_hint(std::string_view key) {
  // Built at the first call and kept for the life of the program; the language makes sure that
  // threads arriving together build it once.
  static const Texts hints(embedded_cloud_files(), "hints.json");
  return hints[key].json();
}

std::string cloud_hint_text(std::string_view key) { return cloud_hint(key).as_text(); }

Json reply_aps_not_signed_in(const HandlerContext& context) {
  return failure("aps_not_signed_in", "Not signed in to APS.",
                 fill(cloud_hint_text("mandatory"), {context.addresses().cloud.applications}));
}

// Leaves by a throw, so it belongs inside a verb that run_signed_in runs, or under another handler
// for Refusal.
void require_cloud_sign_in(const HandlerContext& context) {
  if (!aps_access_token(context)) throw Refusal{reply_aps_not_signed_in(context)};
}

Json run_signed_in(VerbHandler verb, const Json& args, HandlerContext& context) {
  // Read before the verb runs, to tell a sign-in that was lost from one that never was.
  const bool had_token = !aps_read_json(aps_dir(context), "tokens.json")["access_token"].as_text().empty();
  Json reply;
  try {
    reply = verb(with_place_ids(args, context), context);
  } catch (Refusal& refusal) {  // for a word that names no folder
    reply = std::move(refusal.reply);
  }
  // A verb may fail with some odd message because its token ran out midway; the caller then gets
  // the sign-in reply instead. The token is asked for last, so a successful verb doesn't pay for
  // this check.
  const bool signed_out = had_token && reply["success"].is_false() && !aps_access_token(context);
  return signed_out ? reply_aps_not_signed_in(context) : reply;
}

Json handle_aps_status(const Json&, HandlerContext& context) {
  const auto folder = aps_dir(context);
  // tokenLive and tokenExpiresAt describe the tokens as they were read here, before the check
  // below may renew them.
  const Json tokens = aps_read_json(folder, "tokens.json");
  const bool live = aps_token_is_live(tokens, unix_now());
  AccountState state;
  state.configured = !aps_client_id(folder).empty();
  state.has_token = !tokens["access_token"].as_text().empty();
  // A live token is enough. Otherwise aps_access_token gets the chance to renew a stored one, and
  // refreshFailed in the reply means that this brought nothing.
  state.signed_in = live || (state.has_token && aps_access_token(context));

  const ApsUsage usage = aps_usage_calls(folder);
  const auto [output, hint] = in_words(state, context);
  return Json::object({
      {"success", true},
      {"output", output},
      {"data", Json::object({
                   {"configured", state.configured},
                   {"signedIn", state.signed_in},
                   {"signedInAs", state.signed_in ? signed_in_as(context) : Json()},
                   {"hasStoredToken", state.has_token},
                   {"refreshFailed", state.has_token && !state.signed_in},
                   {"tokenLive", live},
                   {"tokenExpiresAt", tokens["expires_at"]},
                   {"scope", text_member(tokens, "scope", "data:read data:write data:create")},
                   {"signinPending", signin_is_pending(context)},
                   {"callbackUrls", aps_redirect_uris(context)},
                   {"usageMonth", usage.month},
                   {"callsThisMonth", usage.calls},
                   {"monthlyCap", kMonthlyCap},
                   {"capRemaining", aps_calls_remaining(folder)},
                   {"freeEndpointsOnly", std::vector<Json>(std::begin(kFreeEndpoints), std::end(kFreeEndpoints))},
                   {"neverCharge", true},
               })},
      {"_hint", hint},
  });
}
