// Verbs on Autodesk's cloud: the table, and the small ones.

#include "bridge/cloud/cloud.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/cloud/account.h"
#include "core/cloud/client.h"
#include "core/cloud/usage.h"
#include "core/context.h"
#include "core/system/files.h"

namespace {

// Stores the APS client ID, passes single GET requests on to the cloud, and binds verb names to
// their handlers. A call finds its handler in the table that cloud_verbs returns. The two handlers
// here check their arguments first, so a bad call is answered before a file is written or a
// request is sent. What the client refuses, such as a request beyond the monthly cap, comes back
// as a reply with the reason in its body.
Json handle_aps_set_client_id(const Json& args, HandlerContext& context) {
  const std::string client_id(trim(text_arg(args, "clientId")));
  if (client_id.empty())
    return failure("bad_args", "Provide clientId.", "fusion_aps_status tells where your organisation keeps it.");
  // The store reports trouble as text, so an empty string means that the ID was written.
  const std::string problem = update_json_file(
      aps_dir(context) / "config.json", [&](Json& config) { config.set("client_id", client_id); }, true);
  if (!problem.empty()) return failure("write_failed", "The client ID could not be stored: " + problem);
  return success({{"output", "APS client ID stored."},
                  {"data", Json::object({{"configured", true}, {"clientId", client_id}})},
                  {"shell", kShell},
                  {"_hint", "Now call fusion_aps_signin (opens browser)."}});
}

/// A body that tells what the client refused.
Json refusal_body(const ApsResponse& answer) {
  // Reads answer.error unchecked, so a caller must know that it is set; handle_aps_get tests it
  // first.
  switch (answer.error->kind) {
    case ApsError::Kind::usage_cap_reached: return Json::object({{"error", "usage_cap_reached"}, {"cap", kMonthlyCap}});
    case ApsError::Kind::blocked_non_free_endpoint:
      return Json::object({{"error", "blocked_non_free_endpoint"},
                           {"path", answer.error->detail},
                           {"_hint",
                            "Refused — the bridge only calls free Data Management endpoints (/project/v1/, /data/v1/) "
                            "so you are never charged."}});
    case ApsError::Kind::http: return Json::object({{"error", answer.error->detail}});
    case ApsError::Kind::not_signed_in: break;
  }
  return answer.body;
}

Json handle_aps_get(const Json& args, HandlerContext& context) {
  const std::string path = text_arg(args, "path");
  if (path.empty()) return plain_failure("Missing path.");
  // The method is compared in upper case and defaults to GET, so "get" and a missing method both
  // pass.
  if (ascii_upper(text_arg(args, "method", "GET")) != "GET")
    return failure("not_native_yet", "fusion_aps_get with a non-GET method is still served by the sidecar");
  // Text goes in as it is, since its JSON form would bring quotation marks along; other values go
  // in as JSON text, so a limit of 5 becomes "5".
  std::vector<std::pair<std::string, std::string>> query;
  for (const auto& [key, value] : object_arg(args, "query").members())
    query.emplace_back(key, value.is_text() ? value.as_text() : json_text(value));

  const ApsResponse answer = aps_get(context, path, std::move(query));
  const bool signed_out = answer.error && answer.error->kind == ApsError::Kind::not_signed_in;
  // Signed out, there is no HTTP status to tell: httpStatus is null and the output reads "HTTP
  // None".
  const Json status = signed_out ? Json() : Json(answer.status);
  return Json::object(
      {{"success", answer.status >= 200 && answer.status < 300},
       {"output", "HTTP " + (signed_out ? "None" : std::to_string(answer.status))},
       {"data", Json::object({{"httpStatus", status}, {"body", answer.error ? refusal_body(answer) : answer.body}})}});
}

}  // namespace

// A verb marked only_reads must change nothing. aps_download goes without the mark because it
// writes a file on this machine, though it changes nothing in the cloud.
VerbTable cloud_verbs() {
  return {
      {.name = "aps_browse", .handler = handle_aps_browse, .only_reads = true},
      {.name = "aps_create_folder", .handler = handle_aps_create_folder},
      {.name = "aps_download", .handler = handle_aps_download},
      {.name = "aps_file_info", .handler = handle_aps_file_info, .only_reads = true},
      {.name = "aps_get", .handler = handle_aps_get, .only_reads = true},
      {.name = "aps_recent", .handler = handle_aps_recent, .only_reads = true},
      {.name = "aps_search", .handler = handle_aps_search, .only_reads = true},
      {.name = "aps_set_client_id", .handler = handle_aps_set_client_id, .timed = false},
      {.name = "aps_status", .handler = handle_aps_status, .only_reads = true},
      {.name = "aps_upload", .handler = handle_aps_upload},
      {.name = "aps_versions", .handler = handle_aps_versions, .only_reads = true},
  };
}
