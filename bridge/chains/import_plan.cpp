#include "bridge/chains/import_plan.h"

#include <algorithm>
#include <cmath>

#include "bridge/chains/create_library_run.h"
#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/lifecycle/probes.h"
#include "core/records/timings.h"

namespace {

constexpr const char* kNotInstalled =
    "Fusion does not look installed on this machine. I can install it for you - it is a silent install plus an "
    "Autodesk sign-in.";
constexpr const char* kNotRunning =
    "Fusion is installed but not running. I can launch it, which usually takes about a minute, and then carry on.";
constexpr const char* kNoAddin =
    "Fusion is running but the Zurn add-in is not loaded - it needs a quick restart to finish setup. I can save your "
    "documents and do it.";
constexpr const char* kReady = "Fusion is running and ready - I can start straight away.";
constexpr const char* kPlanHint =
    "Pre-flight only - NOTHING was launched, imported or changed. Render `summary` plus `plan[]` as the progress bar's "
    "steps, then call fusion_create_library (or open_lbr + build_library_3d) and poll fusion_prove_result, which "
    "reports the SAME stage names so one renderer draws both. Estimates marked confidence:'measured' come from this "
    "machine's own recorded runs; 'typical' means seeded and not yet observed here.";
constexpr const char* kProveNote = "left out when an AI thread calls, unless it passes prove:true";
constexpr const char* kInstallNote = "10-30 minutes depending on connection, plus an Autodesk sign-in";

struct Status {
  const char* status;
  const char* message;
};

Status status_of(const FusionFacts& fusion) {
  if (!fusion.installed && !fusion.running) return {"not_installed", kNotInstalled};
  if (!fusion.running) return {"installed_not_running", kNotRunning};
  if (!fusion.addin_ready) return {"addin_restart_required", kNoAddin};
  return {"ready", kReady};
}

struct Estimate {
  double seconds;
  std::string confidence;
};

Estimate rounded(const std::pair<double, std::string>& estimate) {
  return {round_to(estimate.first, 1), estimate.second};
}

Estimate stage_estimate(const std::filesystem::path& settings_dir, const char* key, double fallback) {
  return rounded(timing_estimate_or(settings_dir, key, fallback));
}

Json stage(const char* name, const std::string& label, const Estimate& estimate,
           std::initializer_list<Json::Member> more = {}) {
  return Json::object({{"stage", name},
                       {"label", label},
                       {"estimatedSec", estimate.seconds},
                       {"confidence", estimate.confidence}})
      .merge(Json::object(more));
}

bool has_models(const Json& args) {
  const auto& parts = list_arg(args, "parts");
  return std::any_of(parts.begin(), parts.end(),
                     [](const Json& part) { return !part["modelPath"].as_text().empty(); }) ||
         !text_arg(args, "stepPath").empty();
}

/// What has to happen before Fusion can import anything.
Json::Array stages_to_readiness(const std::filesystem::path& settings_dir, std::string_view status) {
  const Json asks_user = true;
  const auto launch = [&] { return stage_estimate(settings_dir, "stage:launch", 60); };
  if (status == "not_installed")
    return {stage("install", "install Fusion (streams the app)",
                  stage_estimate(settings_dir, "stage:install_fusion", 1200),
                  {{"needsUserConsent", asks_user}, {"note", kInstallNote}})};
  if (status == "installed_not_running") return {stage("launch", "open Fusion", launch())};
  if (status == "addin_restart_required")
    return {stage("restart", "restart Fusion to load the add-in", launch(), {{"needsUserConsent", asks_user}})};
  return {};
}

Json bind_stage(const std::filesystem::path& settings_dir, std::size_t parts) {
  const Estimate each = stage_estimate(settings_dir, "stage:bind_per_part", 60);
  const Estimate all = {round_to(static_cast<double>(parts) * each.seconds, 1), each.confidence};
  return stage(
      "bind", fill("attach 3D to {} part{}", {std::to_string(parts), parts >= 2 ? "s" : ""}), all,
      {{"parts", parts}, {"perPartSec", each.seconds}, {"note", "one STEP import per part - the slowest stage"}});
}

double total_seconds(const Json::Array& plan, bool already_open) {
  double sum = 0;
  for (const Json& stage : plan)
    if (!already_open || (stage["stage"] != Json("launch") && stage["stage"] != Json("restart")))
      sum += stage["estimatedSec"].as_double();
  return round_to(sum, 1);
}

std::string summarise(const char* message, double seconds, double if_open) {
  std::string summary = fill("{} This will take about {}.", {message, format_duration(seconds)});
  if (if_open != seconds) summary += fill(" Had Fusion already been open, about {}.", {format_duration(if_open)});
  return summary;
}

}  // namespace

std::string format_duration(double seconds) {
  const long long whole = std::isnan(seconds) ? 0 : std::llround(seconds);
  const long long minutes = whole / 60, rest = whole % 60;
  if (whole < 60) return std::to_string(whole) + "s";
  if (rest == 0) return std::to_string(minutes) + "m";
  return fill("{}m {}{}s", {std::to_string(minutes), rest < 10 ? "0" : "", std::to_string(rest)});
}

Json plan_library_import(const std::filesystem::path& settings_dir, const FusionFacts& fusion, const Json& args) {
  const Status status = status_of(fusion);
  const std::size_t parts = std::max<std::size_t>(list_arg(args, "parts").size(), 1);
  Json::Array plan = stages_to_readiness(settings_dir, status.status);
  if (has_models(args)) plan.push_back(bind_stage(settings_dir, parts));
  plan.push_back(
      stage("prove", "capture 4 evidence views", rounded(proof_estimate(settings_dir, parts)), {{"note", kProveNote}}));

  const double seconds = total_seconds(plan, false), if_open = total_seconds(plan, true);
  const bool measured =
      std::all_of(plan.begin(), plan.end(), [](const Json& stage) { return stage["confidence"] == Json("measured"); });
  return Json::object({{"success", true},
                       {"fusion", Json::object({{"installed", fusion.installed || fusion.running},
                                                {"running", fusion.running},
                                                {"addinReady", fusion.addin_ready},
                                                {"status", status.status},
                                                {"message", status.message}})},
                       {"plan", plan},
                       {"partsTotal", parts},
                       {"estimatedSec", seconds},
                       {"estimatedSecIfAlreadyOpen", if_open},
                       {"confidence", measured ? "measured" : "typical"},
                       {"summary", summarise(status.message, seconds, if_open)},
                       {"_hint", kPlanHint}});
}

Json handle_plan_library_import(const Json& args, HandlerContext& context) {
  FusionFacts fusion;
  fusion.installed = context.launcher().has_value();
  fusion.running = !context.fusion_pids().empty();
  fusion.addin_ready = fusion.running && addin_app_state_quick(context);
  return plan_library_import(context.settings_dir(), fusion, args);
}
