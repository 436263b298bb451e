// Verbs on updates of Fusion: is one offered, take it, and whether that happens by itself.

#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/lifecycle/updates.h"
#include "core/records/settings.h"

namespace {

constexpr const char* kAutoUpdate = "autoUpdateFusion";
constexpr const char* kUpdatesOn = "I'll keep Fusion updated automatically in the background.";
constexpr const char* kUpdatesOff = "I'll stop auto-updating Fusion. You'll see Autodesk's own update prompts.";
constexpr const char* kSavedHint = "Saved and sticky (~/.zurn/velquin/prefs.json). {}";
constexpr const char* kOnHint =
    "Auto-update ON: the bridge silently clicks 'Update Now' whenever Fusion offers one, so the user always runs the "
    "newest build. Tell them it is handled and they never need to click it.";
constexpr const char* kOffHint =
    "Auto-update OFF: the bridge will NOT touch update prompts; the user handles Autodesk's nag themselves. Do not "
    "override this.";
constexpr const char* kCurrentHint =
    "Fusion auto-update is currently {}. It is ON BY DEFAULT: the bridge clicks Fusion's 'Update Now' for the user in "
    "the BACKGROUND so they always run the latest build and never see the nag. To opt out: fusion_set_auto_update "
    "{\"enabled\": false} - that choice is STICKY.";
constexpr const char* kOfferedHint =
    "Fusion offers an update: tool_update {action:'apply'} takes it in the background (deferred while Fusion is busy).";
constexpr const char* kNoneOfferedHint =
    "No update offered: Fusion is current, or Autodesk has not offered one in this session yet.";
constexpr const char* kIncompleteHint =
    "Whether an update is offered is unknown: not all of Fusion's windows could be searched. Call again in a moment.";

Json read_auto_update(HandlerContext& context) {
  const bool on = auto_update_is_on(context.settings_dir());
  return success(
      {{kAutoUpdate, on}, {"_hint", fill(kCurrentHint, {on ? "ON" : "OFF"})}, {"statusVerb", "fusion_readiness"}});
}

/// Without `enabled` it only tells the setting.
Json handle_set_auto_update(const Json& args, HandlerContext& context) {
  const Json* wanted = args.find("enabled");
  if (!wanted) return read_auto_update(context);
  const bool says_false = wanted->is_text() && lower(trim(wanted->as_text())) == "false";
  const bool on = json_truthy(*wanted) && !says_false;
  if (const std::string problem = prefs_set(context.settings_dir(), kAutoUpdate, on); !problem.empty())
    return failure("write_failed", "prefs.json could not be written: " + problem);
  return success({{kAutoUpdate, on},
                  {"narrate", on ? kUpdatesOn : kUpdatesOff},
                  {"_hint", fill(kSavedHint, {on ? kOnHint : kOffHint})},
                  {"statusVerb", "fusion_readiness"}});
}

Json apply_fusion_update(const Json&, HandlerContext& context) { return handle_apply_fusion_update(context); }

/// Null unless Fusion answers. Past the gates: looking at an update must not start
/// Fusion, nor count as driving it, which would put the update off.
Json fusion_version(HandlerContext& context) {
  const Json script = Json::object({{"script", "result = {'version': app.version}"}});
  return addin_post(context, "run_modeling_script", script, 30)["data"]["result"]["version"];
}

Json look_for_update(HandlerContext& context, const Json& version) {
  const Json found = check_fusion_update(context, true);
  const bool offered = found["offered"].is_true(), complete = found["complete"].as_bool(true);
  return success({{"mutated", false},
                  {"action", "check"},
                  {"current", version},
                  {"offered", offered ? found["button"] : Json()},
                  {"complete", complete},
                  {"updateOffered", offered},
                  {"auto", auto_update_is_on(context.settings_dir())},
                  {"applied", false},
                  {"needsRestart", false},
                  {"_hint", offered    ? kOfferedHint
                            : complete ? kNoneOfferedHint
                                       : kIncompleteHint}});
}

Json take_update(HandlerContext& context, const Json& version) {
  Json reply = handle_apply_fusion_update(context);
  const bool applied = reply["applied"].is_true();
  return reply.merge(Json::object({{"action", "apply"},
                                   {"current", version},
                                   {"auto", reply["autoUpdateEnabled"]},
                                   {"needsRestart", applied},
                                   {"mutated", applied}}));
}

Json switch_auto_update(const Json& args, HandlerContext& context, const Json& version) {
  const Json& on = args["on"];
  Json reply = handle_set_auto_update(on.is_bool() ? Json::object({{"enabled", on}}) : Json::object(), context);
  return reply.merge(Json::object({{"action", "auto"}, {"auto", reply[kAutoUpdate]}, {"current", version}}));
}

Json tool_update(const Json& args, HandlerContext& context) {
  const std::string action = text_arg(args, "action", "check");
  if (action != "check" && action != "apply" && action != "auto")
    return failure("bad_args", "action is check, apply or auto, not " + action);
  const Json version = fusion_version(context);
  if (action == "check") return look_for_update(context, version);
  return action == "apply" ? take_update(context, version) : switch_auto_update(args, context, version);
}

}  // namespace

VerbTable update_verbs() {
  return {
      {.name = "apply_fusion_update", .handler = apply_fusion_update},
      {.name = "set_auto_update", .handler = handle_set_auto_update, .timed = false},
      {.name = "tool_update", .handler = tool_update},
  };
}
