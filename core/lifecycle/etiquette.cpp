/*
 * Wraps the sending of one add-in command in manners towards somebody at the same desktop. Before
 * it, a command that changes windows needs a reason to come to the front, or else may show a
 * badge; after it, the reply gains what happened meanwhile, and standing prompts are answered.
 * addin_call_etiquette puts the command into a Driven record, whose flags decide which steps run,
 * and the steps add members to one reply. Their order counts: assertions can turn a success into a
 * failure, and the thumbnail, which comes later, is then left out.
 */
#include "core/lifecycle/etiquette.h"

#include <algorithm>
#include <optional>

#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/addin_commands.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/assertions.h"
#include "core/desktop/bridge_docs.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/driving.h"
#include "core/desktop/foreground.h"
#include "core/desktop/save_prompts.h"
#include "core/desktop/screenshots.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/probes.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr std::size_t kActionsInAnswer = 12;
constexpr std::size_t kLedgerBytes = 128 << 10;  // some 400 lines
constexpr double kPromptClickSeconds = 12;
constexpr double kLateAssertion = 0.9;  // its dialog may come up after the command's answer

constexpr const char* kLedgerHint =
    "recentActions = every background action the bridge took on the host app while this verb ran (newest last); "
    "fusion_action_ledger {sinceSeconds} for more.";
constexpr const char* kAssertionError =
    "Fusion raised an internal error during this verb ({}); the bridge clicked OK so Fusion is not blocked, but the "
    "command did not complete. {}";
constexpr const char* kAssertionHint =
    "{} Fusion Electronics raised its 'unexpected condition' assertion during this verb and the bridge clicked OK; "
    "checkpoint the board now (fusion_export_eagle_source) and verify the copper with fusion_routing_state.";
// Has to stay a part of kBackgroundHint: report_focus looks for it to see whether the hint is
// there already.
constexpr const char* kNotTouched = "focus was NOT touched";
constexpr const char* kBackgroundHint =
    "Window opened/changed in the BACKGROUND - the user's focus was NOT touched; do NOT foreground anything to "
    "compensate. Render results via fusion_state. If the USER asks to watch, re-call with {\"foreground\": true, "
    "\"foregroundReason\": \"<why, shown to the user as a 3s caption>\"}.";
constexpr const char* kUploadLog =
    "answered the Hub upload-close confirm with No (work-preserving; close retried after jobs drain)";
constexpr const char* kCreateLog =
    "declined a standing Create-new prompt at the chokepoint (raised by a raw EDIT; Yes would fabricate an empty "
    "artifact)";

/// A command on its way.
struct Driven {
  // References, so the record must not outlive the call of addin_call_etiquette that made it.
  const std::string& command;
  const Json& args;
  const AddinCommand& kind;
  bool foreground;  // the user asked to watch
  // Taken before the command is sent, as the mark from which assertions and ledger entries are
  // counted as belonging to it.
  double began_at;
};

// Before the command

bool asks_for_foreground(const Json& args) { return json_truthy(args["foreground"]); }

void show_driving_badge(HandlerContext& context) {
  if (!driving_badge_is_on(context.settings_dir())) return;
  if (const auto main = fusion_windows(context).main) taskbar_badge_on(context, *main);
}

/// Why the command brings Fusion to the front; the refusal when nobody said.
struct Foreground {
  std::string reason;
  std::optional<Json> refusal;
};

Foreground check_foreground(HandlerContext& context, const Driven& driven) {
  const std::string reason(trim(text_arg(driven.args, "foregroundReason")));
  // Logged before the decision, so that a refused attempt leaves a trace too. A reason of mere
  // spaces is trimmed to nothing and refused.
  focus_log_append(context.settings_dir(), driven.command, reason.empty() ? "refused" : "foreground", reason);
  if (!reason.empty()) return {reason, std::nullopt};
  return {"", foreground_reason_required("Only when the USER asks to watch: pass {\"foregroundReason\": \"<why>\"}.")};
}

// After it

void append_hint(Json& reply, const std::string& hint) {
  const std::string before = text_member(reply, "_hint");
  reply.set("_hint", before.empty() ? hint : before + " " + hint);
}

void report_background_actions(HandlerContext& context, const Driven& driven, Json& reply) {
  // A reply without the member success gets no list. The assertions are read after this step, so a
  // failure that they make of a success has none either.
  if (!reply["success"].is_false() || !(driven.kind.changes_windows || driven.kind.walks_cloud)) return;
  // Starts a second before the command, so actions from just before it are listed too.
  std::vector<Json> actions = ledger_since(context.settings_dir(), driven.began_at - 1, kLedgerBytes);
  if (actions.empty()) return;
  // The newest are last, so the front goes: of 15 actions the first 3 are dropped.
  if (actions.size() > kActionsInAnswer) actions.erase(actions.begin(), actions.end() - kActionsInAnswer);
  if (!reply.contains("recentActions")) reply.set("recentActions", actions);
  if (!reply.contains("_ledgerHint")) reply.set("_ledgerHint", kLedgerHint);
}

void report_assertions(HandlerContext& context, const Driven& driven, Json& reply) {
  if (!kelo_client_from_env()) return;
  // Without this wait, a dialog that comes up late would be neither dismissed nor listed here.
  sleep_secs(kLateAssertion);
  fusion_assert_dismiss(context);
  const std::vector<std::string> texts = assertions_since(context, driven.began_at);
  if (texts.empty()) return;
  // Fusion goes on after this one as if nothing had been.
  const auto matters = [](const std::string& text) { return !contains(lower(text), "pusher.cpp"); };
  // One text that doesn't matter must not hide another that does: the first that matters makes the
  // failure, even when the command itself reported success. If there is none, success stays as it
  // was, and the two members at the end are set all the same.
  const auto first = std::find_if(texts.begin(), texts.end(), matters);
  if (first != texts.end()) {
    const std::string error = fill(kAssertionError, {first_chars(*first, 160), text_member(reply, "error")});
    reply.set("success", false);
    // A code that is already on the reply stays.
    if (reply["errorCode"].is_null() || reply["errorCode"] == Json("")) reply.set("errorCode", "fusion_assert");
    reply.set("fusionAsserts", texts);
    reply.set("error", trim(error));
  }
  reply.set("fusionUnexpectedCondition", texts.back());
  reply.set("_hint", trim(fill(kAssertionHint, {text_member(reply, "_hint")})));
}

// Returns as well when the time runs out, without telling the caller, who then takes the picture
// anyway. The pause can carry it some 3 seconds past the deadline.
void wait_for_addin(HandlerContext& context, double seconds) {
  for (const double deadline = now_secs() + seconds; now_secs() < deadline; sleep_secs(3))
    if (addin_app_state_quick(context)) return;
}

Json take_thumbnail(HandlerContext& context, const Json& args, std::string_view title) {
  wait_for_addin(context, number_arg(args, "captureTimeoutSeconds", 120));
  sleep_secs(number_arg(args, "capturePaintDelay", 2.5));
  const Json shot = screenshot_fusion(context);
  if (!shot["success"].is_true() || !shot["savedTo"].is_text())
    return Json::object(
        {{"title", title}, {"image", nullptr}, {"error", text_member(shot, "error", "capture failed")}});
  const FileText file = read_file(text_member(shot, "safePath", shot["savedTo"].as_text()));
  // A picture that can't be read gives null for image and thumbnailDataUrl, while path still names
  // it.
  const Json image = file ? Json(base64_encode(file.text)) : Json();
  return Json::object({{"title", title},
                       {"image", image},
                       {"path", shot["savedTo"]},
                       {"maxWidth", std::clamp<std::int64_t>(int_arg(args, "captureMaxWidth", 640), 120, 1600)},
                       {"thumbnailDataUrl", file ? Json("data:image/png;base64," + image.as_text()) : Json()}});
}

void add_thumbnail(HandlerContext& context, const Driven& driven, Json& reply) {
  // Here capture has to be a real true, unlike foreground, which may be truthy. A reply without
  // the member success counts as good.
  if (!driven.args["capture"].is_true() || reply["success"].is_false()) return;
  if (!driven.kind.shows.empty()) reply.set("shot", take_thumbnail(context, driven.args, driven.kind.shows));
}

void answer_standing_prompts(HandlerContext& context, const std::vector<Json>& windows, Json& reply) {
  for (const ClassifiedWindow& dialog : list_dialogs(context, windows)) {
    // The user's own dialogs go on waiting for him, and so does any whose category isn't named
    // below.
    if (!dialog.hwnd || is_users_dialog(context, *dialog.hwnd)) continue;
    const auto click = [&](const char* button) { click_control(context, *dialog.hwnd, button, kPromptClickSeconds); };
    if (dialog.category == "upload_in_progress") {
      click("No");
      reply.set("uploadCloseDeclined", true);
      log_line(kUploadLog);
    } else if (dialog.category == "create_confirm") {
      click("No");
      reply.set("createPromptDeclined", true);
      log_line(kCreateLog);
    } else if (dialog.category == "launch_error" || dialog.category == "lbr_open_error" ||
               dialog.category == "fusion_unexpected_condition") {
      click("OK");
      log_line(fill("dismissed a standing {} dialog at the chokepoint", {dialog.category}));
    }
  }
}

void clear_prompts(HandlerContext& context, Json& reply) {
  std::vector<Json> windows = list_fusion_windows(context).windows;
  if (save_prompt_find(context, windows)) {
    const SentinelAnswer answer = save_prompt_sentinel(context, fusion_windows(context).main_title.value_or(""));
    if (answer.handled) reply.set("savePromptCleared", answer.why);
    // Answering the prompt may have closed windows or brought up new ones, so the old list can't
    // serve for the rest.
    windows = list_fusion_windows(context).windows;
  }
  answer_standing_prompts(context, windows, reply);
}

void report_focus(const Driven& driven, Json& reply) {
  if (!reply.contains("windowEtiquette")) reply.set("windowEtiquette", driven.foreground ? "foreground" : "background");
  if (!driven.foreground && !contains(text_member(reply, "_hint"), kNotTouched)) append_hint(reply, kBackgroundHint);
}

/// Puts on the answer what happened around the command, and tidies up after it.
void after_verb_etiquette(HandlerContext& context, const Driven& driven, Json& reply) {
  const double began_at = now_secs();
  report_background_actions(context, driven, reply);
  if (driven.kind.changes_windows) report_assertions(context, driven, reply);
  const double documents_at = now_secs();
  // Also for a Fusion that hangs afterwards: what it would lose is known from the last list.
  if (driven.kind.changes_documents && !reply["data"]["result"]["mutated"].is_false()) refresh_bridge_docs(context);
  add_thumbnail(context, driven, reply);
  const double prompts_at = now_secs();
  if (driven.kind.changes_windows) {
    clear_prompts(context, reply);
    report_focus(driven, reply);
  }
  // The first and the last stretch count as dialogs, the one between them as after: with stretches
  // of 2, 4 and 1 seconds, dialogs gains 3 and after gains 4.
  context.addin_timing.dialogs += documents_at - began_at + now_secs() - prompts_at;
  context.addin_timing.after += prompts_at - documents_at;
}

}  // namespace

Json addin_call_etiquette(HandlerContext& context, const std::string& command, const Json& args,
                          const std::function<Json()>& send) {
  const Driven driven{command, args, addin_command(command), asks_for_foreground(args), now_secs()};
  Foreground foreground;
  if (driven.kind.changes_windows) {
    record_driving_verb(context);
    if (driven.foreground)
      foreground = check_foreground(context, driven);
    else
      show_driving_badge(context);
  }
  // A refusal takes the place of sending, so the command is not sent, yet the steps after it run
  // on the refusal as on other replies.
  Json reply = foreground.refusal ? *foreground.refusal : send();
  // The steps below set members, for which the reply has to be an object.
  if (!reply.is_object()) return reply;
  // Before the steps that follow, so that a thumbnail is taken after Fusion was asked to the
  // front.
  if (!foreground.reason.empty() && !reply["success"].is_false())
    if (const auto main = fusion_windows(context).main) (void)bring_to_front(context, *main, foreground.reason);
  after_verb_etiquette(context, driven, reply);
  return reply;
}
