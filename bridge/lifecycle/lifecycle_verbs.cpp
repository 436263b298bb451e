// Verbs on Fusion as a process: is it ready, start it, stop it, restart it for the add-in.

#include "bridge/verbs.h"
#include "core/base/ignored_arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/addin_files.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/healing.h"
#include "core/lifecycle/kill.h"
#include "core/lifecycle/probes.h"
#include "core/lifecycle/restart.h"
#include "core/lifecycle/start.h"
#include "core/lifecycle/stop.h"
#include "core/records/settings.h"
#include "os-win/os_host.h"

namespace {

constexpr const char* kNoAnswer = "The Zurn add-in did not answer on port 8774. Fusion is {}running.";
constexpr const char* kNoAnswerHint =
    "If Fusion is running, the add-in was installed or updated after launch (or its server stopped): "
    "fusion_restart_for_addin {save:true} asks and restarts. If Fusion is not running, fusion_start.";
constexpr const char* kLoadedHint = "It is loaded in this Fusion, which works on something heavy, or is stuck.";

constexpr const char* kEndsFusion =
    "fusion_close ends Fusion, and {} may have named a document, so nothing was closed.";
constexpr const char* kClosesOneHint = "fusion_close_document closes one. fusion_stop ends Fusion.";

Json readiness(const Json& args, HandlerContext& context) {
  return owned_by_sidecar(context.settings_dir(), "readinessOwner") ? compare_readiness(context, args)
                                                                    : handle_readiness(context);
}

Json start(const Json&, HandlerContext& context) { return handle_start(context); }

Json close(const Json& args, HandlerContext& context) {
  if (const IgnoredArguments* ignored = ignored_arguments(); ignored && !ignored->first_text().empty())
    return failure("bad_args", fill(kEndsFusion, {ignored->first_text()}), kClosesOneHint);
  Json reply = handle_stop(args, context);
  reply.set("aliasOf", "fusion_stop");
  return reply;
}

Json addin_silent(HandlerContext& context) {
  const bool loaded = addin_alive_evidence(context, context.fusion_pids()).has_value();
  Json reply = Json::object({{"success", false},
                             {"status", "unreachable"},
                             {"errorCode", "addin_not_answering"},
                             {"error", fill(kNoAnswer, {context.fusion_pids().empty() ? "NOT " : ""})},
                             {"_hint", loaded ? kLoadedHint : kNoAnswerHint}});
  if (loaded) advise_to_wait(context, reply);
  return reply;
}

Json addin_status_verb(const Json&, HandlerContext& context) {
  std::optional<Json> status = addin_status_get(context, 3);
  if (!status) return addin_silent(context);
  const Json& version = (*status)["version"];
  Json versions = addin_status(version.is_text() ? std::optional(version.as_text()) : std::nullopt);
  const Json stale_hint = versions["_staleHint"];
  versions.erase("_staleHint");
  if (status->is_object()) status->merge(versions);

  Json reply = success({{"output", json_text(*status)}});
  if (status->is_object()) reply.merge(*status);
  if (versions["addinStale"].is_true()) reply.set("_hint", stale_hint);
  if (const auto failure = addin_start_failure(context.host())) reply.set("addinStartFailed", *failure);
  return reply;
}

}  // namespace

VerbTable lifecycle_verbs() {
  return {
      {.name = "addin_status", .handler = addin_status_verb, .timed = false, .only_reads = true},
      {.name = "close", .handler = close, .owner = "addinOwner"},
      {.name = "kill", .handler = handle_kill, .owner = "addinOwner"},
      {.name = "readiness", .handler = readiness, .timed = false, .only_reads = true},
      {.name = "restart_for_addin", .handler = handle_restart_for_addin, .owner = "addinOwner"},
      {.name = "start", .handler = start},
      {.name = "stop", .handler = handle_stop, .owner = "addinOwner"},
  };
}
