// Verbs about settings and the account: the program's own switches, Fusion's
// modelling orientation, who is signed in, alerts, Fusion's MCP server.

#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/channels/mcp_client.h"
#include "core/channels/scripts.h"
#include "core/desktop/alerts.h"
#include "core/desktop/driving.h"
#include "core/desktop/fusion_options.h"
#include "core/records/settings.h"

namespace {

constexpr const char* kNotWritten = "prefs.json could not be written: ";

/// {user, id} as Fusion tells them, or the add-in's failure.
Json account_answer(HandlerContext& context) { return run_script(context, embedded_script("scripts/read_user.py")); }

// Success means that Fusion answered, not that somebody is signed in: an empty id gives signedIn
// false and a hint. A failed script's answer is passed on unchanged.
Json account(const Json&, HandlerContext& context) {
  const Json answer = account_answer(context);
  if (!answer["success"].is_true()) return answer;
  const Json& user = answer["data"]["result"];
  const bool signed_in = !user["id"].as_text().empty();
  Json reply = success({{"mutated", false}, {"signedIn", signed_in}, {"user", user["user"]}, {"userId", user["id"]}});
  if (!signed_in) reply.set("_hint", "Nobody is signed in to Fusion: fusion_signin, then call this again.");
  return reply;
}

Json get_preferences(const Json&, HandlerContext& context) {
  // A failure of the script isn't reported here. The user id is then empty, and the other
  // preferences are still answered.
  const std::string user_id = account_answer(context)["data"]["result"]["id"].as_text();
  // The badge, window and update switches are read from this folder; the orientation goes by the
  // user, and the MCP server is asked about separately.
  const auto& dir = context.settings_dir();
  return success({{"mutated", false},
                  {"modelingOrientation", modeling_orientation(context.host(), user_id)},
                  {"mcpServer", mcp_is_on(context)},
                  {"showDrivingBadge", driving_badge_is_on(dir)},
                  {"sizeFusionWindow", window_sizing_is_on(dir)},
                  {"autoUpdateFusion", auto_update_is_on(dir)}});
}

Json set_preference(const Json& args, HandlerContext& context) {
  // A missing argument reads as empty text and is refused like a wrong one, before Fusion is asked
  // for anything.
  const std::string orientation = text_arg(args, "modelingOrientation");
  if (orientation != "zup" && orientation != "yup")
    return failure("bad_args", "modelingOrientation must be \"zup\" or \"yup\".",
                   "Other preferences: fusion_prefs_open shows Fusion's dialog.");
  // The script gets the caller's whole arguments, not just the orientation checked above.
  return run_module(context, "documents/set_orientation.py", "set_orientation", args);
}

Json set_driving_badge(const Json& args, HandlerContext& context) {
  // Only a real boolean passes: the text "true", the number 1 and a missing `on` are all refused.
  if (!args["on"].is_bool()) return failure("bad_args", "on must be true or false.");
  // The setting is written before the taskbar is touched, so a failed write leaves the badge as it
  // was. An empty answer from prefs_set means that it worked.
  if (const std::string problem = prefs_set(context.settings_dir(), "showDrivingBadge", args["on"]); !problem.empty())
    return failure("write_failed", kNotWritten + problem);
  // Only switching off acts at once; switching on just stores the setting here.
  if (args["on"].is_false()) taskbar_badge_off(context);
  return success({{"mutated", true}, {"showDrivingBadge", args["on"]}});
}

Json alerts(const Json& args, HandlerContext& context) {
  // Without sinceSec the alerts of the last ten minutes are asked for.
  return handle_alerts(context.host(), number_arg(args, "sinceSec", 600));
}

Json mcp_status(const Json&, HandlerContext& context) {
  // Asked once, so that the reply's `on` and the branch below agree.
  const bool on = mcp_is_on(context);
  Json reply = success({{"mutated", false}, {"on", on}, {"address", context.addresses().fusion_mcp}});
  // A server that is off is an answer, not a failure: the reply stays a success with the address
  // and a hint, and no tools are asked for.
  if (!on) {
    reply.set("_hint", "Fusion's MCP server is off: fusion_mcp_enable turns it on.");
    return reply;
  }
  const Json listed = handle_mcp_tools(context, true, true);  // its hint on the cloud isn't passed on
  // A listing that fails doesn't fail the verb, since `on` is already known; its error goes into
  // toolsError.
  if (listed["success"].is_true())
    reply.set("tools", listed["tools"]);
  else
    reply.set("toolsError", listed["error"]);
  return reply;
}

}  // namespace

// The two setters leave only_reads unset, and a new verb that changes something must do the same.
VerbTable preference_verbs() {
  return {
      {.name = "account", .handler = account, .only_reads = true},
      {.name = "alerts", .handler = alerts, .timed = false, .only_reads = true},
      {.name = "get_preferences", .handler = get_preferences, .only_reads = true},
      {.name = "mcp_status", .handler = mcp_status, .timed = false, .only_reads = true},
      {.name = "set_driving_badge", .handler = set_driving_badge, .timed = false},
      {.name = "set_preference", .handler = set_preference},
  };
}
