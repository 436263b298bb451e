/*
 * Puts a notice before the user by one of two routes. The agent is asked first, and the
 * command-line tool is started only when the agent gives no answer at all; if both fail, the reply
 * carries the notice itself, so that the caller can pass it on. read_notice fills the gaps
 * beforehand, so both routes and the failure reply use the same complete texts.
 */
#include "core/desktop/owner_notification.h"

#include <optional>

#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/records/settings.h"
#include "os-win/os_host.h"
#include "os-win/programs.h"

namespace {

constexpr double kAgentSeconds = 20;
constexpr double kToolSeconds = 30;

constexpr const char* kAgentHint =
    "The toast went out to all connected desktops, the user's machine included, through the in-process kelo direct "
    "API. This is the last resort: use it only after the programmatic options are exhausted and only when the "
    "machine is ready for the user to act. Now WAIT and poll fusion_readiness for the state to clear; do not notify "
    "again within a few minutes.";
constexpr const char* kToolHint =
    "Toast fanned out to ALL connected desktops (the user's main machine included) via the zurn-bridge CLI, because "
    "the bridge's in-process kelo API was unavailable (this VM). WAIT and poll fusion_readiness; do not re-toast "
    "within a few minutes. Only notify when the box is ACTUALLY ready for the user to act - do not toast for a step "
    "you can do yourself.";
constexpr const char* kRelayHint =
    "Relay the notifyUser payload yourself: `zurn-bridge --target all notify_user {title, body, level}` (or "
    "`--target <the user's host>`).";

struct Notice {
  std::string title;
  std::string body;
  std::string level;
};

std::string non_empty(const std::string& text, const char* fallback) { return text.empty() ? fallback : text; }

Notice read_notice(const Json& args) {
  // A text given as "" counts as missing, so no part of the notice is empty.
  return {non_empty(text_arg(args, "title"), "Velquin needs you"),
          non_empty(arg_str(args, {"body", "message"}).value_or(""), "A human step is required to continue."),
          non_empty(text_arg(args, "level"), "warning")};
}

Json notice_json(const Notice& notice) {
  return Json::object({{"title", notice.title}, {"body", notice.body}, {"level", notice.level}});
}

/// Nothing when the agent can't be asked.
std::optional<Json> notify_through_agent(HandlerContext& context, const Notice& notice) {
  Json args = notice_json(notice);
  args.set("target", "all");
  const KeloAnswer answer = kelo_post("notify_user", args, context.caller(), kAgentSeconds);
  // Only a missing answer leads on to the tool. One that reports no delivery is passed back with
  // `success` false, and the tool isn't tried.
  if (!answer) return std::nullopt;
  const Json& reply = answer.value();
  const bool delivered = notice_was_delivered(reply);
  Json targets = reply["targets"];
  // An answer that names no targets still gets a list: "self" when delivered, else an empty one.
  if (targets.is_null()) targets = delivered ? Json::array({"self"}) : Json::array();
  return Json::object(
      {{"success", delivered}, {"via", "kelo_client:direct(all)"}, {"targets", targets}, {"_hint", kAgentHint}});
}

std::optional<std::filesystem::path> find_command_line_tool(OsHost& host) {
  const std::filesystem::path installed = host.local_dir() / "Zurn Bridge" / "zurn-bridge-cli.exe";
  std::error_code error;
  // The installed copy wins over what the search by name finds. With `error` passed in, a path
  // that can't be examined counts as no file instead of throwing.
  if (std::filesystem::is_regular_file(installed, error)) return installed;
  for (const char* name : {"zurn-bridge-cli", "zurn-bridge-cli.exe", "zurn-bridge", "zurn-bridge.exe"})
    if (auto found = find_program(name)) return found;
  return std::nullopt;
}

/// Empty when the tool has shown the notice, else what went wrong.
std::string notify_through_tool(HandlerContext& context, const Notice& notice) {
  const auto tool = find_command_line_tool(context.host());
  if (!tool) return "zurn-bridge CLI not found";
  Json payload = notice_json(notice);
  payload.set("scenario", "reminder");
  payload.set("durationLong", true);
  payload.set("buttons", Json::array({Json::object({{"label", "Got it"}})}));
  std::vector<std::string> command = {tool->string()};
  // Without that setting the tool gets no `--target`, and its own default decides.
  if (notices_go_to_all_computers(context.settings_dir())) command.insert(command.end(), {"--target", "all"});
  command.insert(command.end(), {"notify_user", json_text(payload)});

  const ProgramResult result = run_program(command, kToolSeconds);
  const std::string output = to_utf8(result.output);
  // The output can outweigh the exit code: with code 1 and "displayed" in the text, the notice
  // still counts as shown.
  if (result.exit_code == 0 || contains(output, "displayed") || contains(output, "\"status\": \"ok\"") ||
      contains(output, "status':'ok"))
    return {};
  // Output, then `problem`, then the exit code: the reason must not be empty, since the caller
  // reads an empty text as success.
  const std::string why = output.empty() ? result.problem : output;
  return why.empty() ? fill("exit code {}", {std::to_string(result.exit_code)}) : first_chars(why, 200);
}

}  // namespace

bool notice_was_delivered(const Json& answer) {
  // One sign is enough, since answers differ in form: {"summary": {"ok": 2}} counts without any
  // `success`, and so does {"status": "ok"}.
  return answer["success"].is_true() || answer["summary"]["ok"].as_double() > 0 || answer["status"] == Json("ok") ||
         answer["delivered"].is_true();
}

Json handle_notify_owner(const Json& args, HandlerContext& context) {
  const Notice notice = read_notice(args);
  if (const auto reply = notify_through_agent(context, notice)) return *reply;
  const std::string problem = notify_through_tool(context, notice);
  if (problem.empty())
    return Json::object({{"success", true}, {"via", "cli:--target all"}, {"targets", "all"}, {"_hint", kToolHint}});
  return plain_failure(fill("kelo in-process API unavailable AND the zurn-bridge CLI fallback failed: {}", {problem}),
                       {{"notifyUser", notice_json(notice)}, {"_hint", kRelayHint}});
}

// With no level given, read_notice makes it "warning". The call returns only when the attempt is
// over, and the result is dropped.
void tell_user(HandlerContext& context, const std::string& title, const std::string& text) {
  (void)handle_notify_owner(Json::object({{"title", title}, {"body", text}}), context);
}
