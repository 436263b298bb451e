#include "core/lifecycle/updates.h"

#include <array>
#include <string_view>
#include <vector>

#include "core/base/text.h"
#include "core/busy.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/driving.h"
#include "core/desktop/windows.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "core/records/run_registry.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr double kIdleAfter = 180;
constexpr double kAtWorkSeconds = 600;
constexpr double kBoundedSearch = 25;
constexpr const char* kLastOffer = "lastUpdateOffer";
constexpr std::array<std::string_view, 4> kButtons = {"Update Now", "Update now", "Install Now", "Restart Now"};

constexpr const char* kDeferredLog =
    "auto-update: {} on screen but Fusion is NOT idle ({}) - DEFERRED, will retry when idle";

bool ends_fusion(std::string_view button) { return button == "Install Now" || button == "Restart Now"; }

/// The main window first.
std::vector<std::int64_t> windows_to_search(const FusionWindows& fusion) {
  std::vector<std::int64_t> windows = {*fusion.main};
  for (const Json& window : fusion.windows)
    if (const auto hwnd = window_handle(window); hwnd && hwnd != fusion.main) windows.push_back(*hwnd);
  return windows;
}

Json found_offer(HandlerContext& context, std::int64_t hwnd, const std::string& button) {
  // The next search sees the button again.
  (void)prefs_set(context.settings_dir(), kLastOffer,
                  Json::object({{"offered", true}, {"at", now_secs()}, {"button", button}}));
  return Json::object({{"offered", true},
                       {"button", button},
                       {"hwnd", hwnd},
                       {"detail", fill("Fusion is offering an update ('{}' is on screen)", {button})}});
}

bool offer_is_remembered(HandlerContext& context) {
  return prefs_get(context.settings_dir(), kLastOffer).value_or(Json())["offered"].is_true();
}

std::optional<std::string> why_fusion_must_stay(HandlerContext& context) {
  if (context.host().user_works_in_fusion(kAtWorkSeconds)) return "the user works in it";
  if (auto why = why_fusion_is_in_use(context)) return why;
  const Json answer = context.addin("document_info");
  if (!answer["success"].is_true()) return "add-in unreachable - cannot prove no open docs";
  const std::size_t open = answer["data"]["openDocuments"].items().size();
  return open > 0 ? std::optional(fill("{} document(s) open", {std::to_string(open)})) : std::nullopt;
}

Json defer(HandlerContext& context, const std::string& button, const std::string& why) {
  ledger_append(context.settings_dir(), "auto_update_deferred", Json::object({{"button", button}, {"notIdle", why}}));
  log_line(fill(kDeferredLog, {button, why}));
  return Json::object({{"applied", false},
                       {"deferred", true},
                       {"button", button},
                       {"why", "exit-class update button deferred: " + why}});
}

Json click(HandlerContext& context, std::int64_t hwnd, const std::string& button) {
  const bool invoked = click_control(context, hwnd, button, 30);
  if (invoked) log_line(fill("auto-update: clicked {} in the background", {button}));
  ledger_append(context.settings_dir(), "auto_update_click",
                Json::object({{"button", button}, {"invoked", invoked}, {"exitClass", ends_fusion(button)}}));
  const std::string why =
      invoked ? fill("clicked {} in the background; Fusion downloads now and swaps on next launch", {button})
              : "found the button but the UIA invoke did not take";
  return Json::object({{"applied", invoked}, {"button", button}, {"why", why}});
}

Json take_offer(HandlerContext& context) {
  const Json offer = check_fusion_update(context, false);
  if (!offer["offered"].is_true()) return Json::object({{"applied", false}, {"why", "no update offered"}});
  const std::string& button = offer["button"].as_text();
  if (ends_fusion(button))
    if (const auto why = why_fusion_must_stay(context)) return defer(context, button, *why);
  return click(context, offer["hwnd"].as_int(), button);
}

}  // namespace

std::optional<std::string> why_fusion_is_in_use(HandlerContext& context) {
  if (const auto busy = addin_busy_command(context)) return "long op in flight: " + busy->command;
  const Json runs = prove_runs_load(context.host());
  for (const auto& [id, run] : runs.members())
    if (run_is_at_work(context.host(), run)) return "run at work: " + id;  // maybe another program's
  const double idle = now_secs() - last_driving_at(context).value_or(0);
  if (idle >= kIdleAfter) return std::nullopt;
  return fill("driving verb {}s ago", {std::to_string(static_cast<long long>(idle))});
}

Json check_fusion_update(HandlerContext& context, bool bounded) {
  const double began_at = now_secs();
  const FusionWindows fusion = fusion_windows(context);
  if (!fusion.main) return Json::object({{"offered", false}, {"complete", !fusion.unavailable}});
  bool every_search_answered = true;
  for (const std::int64_t hwnd : windows_to_search(fusion)) {
    for (const std::string_view name : kButtons) {
      if (bounded && now_secs() - began_at > kBoundedSearch)
        return Json::object({{"offered", false}, {"hwnd", *fusion.main}, {"complete", false}});
      const Json wanted = Json::object({{"hwnd", hwnd}, {"name", name}});
      const KeloAnswer answer = kelo_post("desktop_find_control", wanted, context.caller(), 20);
      every_search_answered &= bool(answer);
      const Json best = controls_best_match(answer.value_or_null())["best"];
      if (!best["name"].as_text().empty() && best["invokable"].is_true())
        return found_offer(context, hwnd, best["name"].as_text());
    }
  }
  if (every_search_answered && offer_is_remembered(context))
    (void)prefs_set(context.settings_dir(), kLastOffer, Json::object({{"offered", false}, {"at", now_secs()}}));
  return Json::object({{"offered", false}, {"hwnd", *fusion.main}});
}

Json handle_apply_fusion_update(HandlerContext& context) {
  const bool enabled = auto_update_is_on(context.settings_dir());
  const Json outcome =
      enabled ? take_offer(context)
              : Json::object({{"applied", false}, {"why", "user opted out (sticky pref autoUpdateFusion=false)"}});
  return Json::object({{"success", true},
                       {"offered", outcome.contains("button") || offer_is_remembered(context)},
                       {"autoUpdateEnabled", enabled}})
      .merge(outcome);
}
