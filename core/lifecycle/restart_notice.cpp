/*
 * Decides whether Fusion may be restarted for the add-in without asking, and otherwise puts the
 * question to the user. addin_restart_info lists the documents, weighs them against the policy and
 * shows a notice if the restart isn't automatic. The answer arrives in carry_out, which restarts
 * Fusion or records that the user will do it. A restart that fails while the same Fusion still
 * runs leads to a new notice with the reason, and so back to carry_out. The notices share one
 * record, by which await_restart_choices takes up those that still stand.
 */
#include "core/lifecycle/restart_notice.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "core/base/text.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/owner_notification.h"
#include "core/desktop/user_question.h"
#include "core/lifecycle/fusion_processes.h"
#include "core/lifecycle/probes.h"
#include "core/lifecycle/restart.h"
#include "core/lifecycle/restart_policy.h"
#include "core/lifecycle/stop.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

/// Somebody may read for a while, with Fusion in front of them.
constexpr double kAtWorkSeconds = 600;
// Limits how many names the reply lists; the counts beside them are of the full lists.
constexpr std::size_t kNamesInAnswer = 20;
constexpr std::size_t kNamesInNotice = 5;
// Offering a question, awaiting it and checking whether one stands must all use this name, or they
// would not find each other's notices.
constexpr const char* kRecord = "addin_restart_toast.json";
// carry_out compares the answer with this text too, so the label on the button and the test change
// together.
constexpr const char* kRestartButton = "Save and restart";
constexpr const char* kLaterButton = "I'll handle it";

constexpr const char* kExplanation =
    "The ZurnBridge add-in was installed or updated while Fusion was already running. Fusion loads add-ins only at "
    "launch, so this Fusion cannot see it until it restarts. Nothing is wrong with the install and nothing is lost - "
    "it just needs a relaunch.";
constexpr const char* kAskMessage =
    "Fusion needs a quick restart to finish setting up the Zurn add-in. We can save your open documents first.";
/// Without the add-in nobody can look at the documents, or save them.
constexpr const char* kAskToSaveMessage =
    "Fusion was open before the Zurn add-in was installed, and loads it only when it starts. Please save your work, "
    "close Fusion, and open it again.";
constexpr const char* kOfferRestart =
    " Or press \"Save and restart\": we close Fusion as you would, and stop where it asks.";
constexpr const char* kForceMessage =
    "Fusion is restarting itself to load the Zurn add-in (restartPolicy force). Open documents are saved where Fusion "
    "can save them; never-saved documents are discarded.";
constexpr const char* kAutoMessage =
    "Fusion is restarting itself to load the Zurn add-in (restartPolicy auto). Open documents are saved first; "
    "nobody's unsaved work is discarded.";
constexpr const char* kNotRestarted = "Fusion was not restarted. {} Press \"Save and restart\" to try again.";
constexpr const char* kDialogOpen = "A dialog is open there: please close it first.";
constexpr const char* kTwoFusions = "Two of it are running, and the other one would end too: please close one of them.";
constexpr const char* kUploading = "It still uploads to the cloud, and closing it now would lose that.";
constexpr const char* kStillOpen = "It is still open: a question about saving was cancelled, or it is at work.";
constexpr const char* kNotStarted = "Fusion was closed, and did not start again. Please start it yourself.";
constexpr const char* kNotNeededTitle = "Fusion needs no restart any more";
constexpr const char* kNotNeeded = "It has loaded the Zurn add-in meanwhile, so it was left as it is.";
constexpr const char* kNoticeAboutUnsaved =
    "Fusion needs a quick restart to finish setting up the Zurn add-in. Blocked only by {} unsaved document(s) that "
    "look like YOURS: {}. Everything else open is Zurn's own scratch and is handled automatically. We will save yours "
    "first.";
constexpr const char* kNoticeAboutDocuments =
    "Fusion needs a quick restart to finish setting up the Zurn add-in. You have {} document(s) open{} - we will save "
    "them first.";

using Names = std::vector<std::string>;

// Asking for more than there is gives the whole list: 5 out of 3 names returns 3.
Names first_names(const Names& names, std::size_t count) {
  return {names.begin(), names.begin() + static_cast<std::ptrdiff_t>(std::min(count, names.size()))};
}

/// The open documents; nothing when the add-in doesn't tell.
std::optional<Json::Array> list_documents(const AddinCall& addin) {
  const Json answer = addin("get_app_state", Json::object({{"compare", true}}));
  // The list may stand at the top of the answer or under "data". An empty list means that nothing
  // is open, which is different from not knowing.
  const Json& documents = answer["documents"].is_array() ? answer["documents"] : answer["data"]["documents"];
  return documents.is_array() ? std::optional(documents.items()) : std::nullopt;
}

/// Puts the documents on the record; the names of those that were never saved and hold somebody's work.
Names describe_documents(const Json::Array& documents, Json& info) {
  Names all, unsaved, users;
  for (const Json& document : documents) {
    // A document without a name is left out of the lists of names, but the size set as
    // openDocuments still counts it.
    if (!document["name"].is_text()) continue;
    const std::string& name = document["name"].as_text();
    all.push_back(name);
    // A missing isSaved counts as unsaved, which errs on the side of asking.
    if (document["isSaved"].is_true()) continue;
    unsaved.push_back(name);
    if (holds_work(document)) users.push_back(name);
  }
  info.set("documentsKnown", true);
  info.set("openDocuments", documents.size());
  info.set("unsavedDocuments", unsaved.size());
  info.set("unsavedDocumentNames", first_names(unsaved, kNamesInAnswer));
  info.set("documentNames", first_names(all, kNamesInAnswer));
  // Not shortened like the other lists: these are the names that decide whether the user has to be
  // asked.
  info.set("userUnsaved", users);
  return users;
}

/// Documents that nobody has looked at may hold anything.
bool disturbs_nobody(HandlerContext& context, const Json& info, const Names& users) {
  // Needs all three: the documents are known, none of them holds unsaved work of the user, and he
  // hasn't been at work in Fusion within kAtWorkSeconds.
  return info["documentsKnown"].is_true() && users.empty() && !context.host().user_works_in_fusion(kAtWorkSeconds);
}

/// A restart that disturbs nobody needs no policy; where it would, only "force" allows it.
void decide_on_restart(HandlerContext& context, Names& users, Json& info) {
  const RestartPolicy policy = restart_policy(context.settings_dir());
  // With a second Fusion running, neither the policy nor an idle user allows an automatic restart.
  const bool only_one = !refuse_beside_second_fusion(context);
  const bool forced = only_one && policy == RestartPolicy::force;
  const bool disturbs_none = only_one && disturbs_nobody(context, info, users);
  const bool declined = auto_restart_declined_recently(context.settings_dir());
  // Under policy auto, one Fusion with nothing of the user's unsaved and nobody at work gives
  // true; an unsaved "Bracket" of his makes it false, unless the policy is force. A recent "no"
  // doesn't change this value and is reported beside it.
  info.set("autoRestart", forced || disturbs_none);
  info.set("restartPolicy", restart_policy_text(context.settings_dir()));
  if (declined) info.set("autoRestartDeclinedRecently", true);
  // Under force the user's documents don't hold the restart back. They move to userUnsavedIgnored,
  // and the caller's list is emptied too, so that a notice doesn't call them the obstacle.
  if (policy == RestartPolicy::force && !users.empty()) {
    info.set("userUnsavedIgnored", users);
    info.set("userUnsaved", Json::array());
    users.clear();
  }
  // If neither case applies, userMessage stays the question that addin_restart_info put there.
  if (forced)
    info.set("userMessage", kForceMessage);
  else if (policy == RestartPolicy::automatic && disturbs_none && !declined)
    info.set("userMessage", kAutoMessage);
}

// Picks the most specific text: the user's own unsaved documents by name, then the plain request
// to save if the documents are unknown, then the counts.
std::string notice_text(const Names& users, const Json& info) {
  if (!users.empty())
    return fill(kNoticeAboutUnsaved, {std::to_string(users.size()), join(first_names(users, kNamesInNotice), ", ")});
  if (!info["documentsKnown"].is_true()) return info["userMessage"].as_text() + kOfferRestart;
  // With 3 open and 1 unsaved the text reads "You have 3 document(s) open, 1 unsaved"; with none
  // unsaved that part is left out.
  const std::int64_t unsaved = info["unsavedDocuments"].as_int();
  return fill(kNoticeAboutDocuments,
              {json_text(info["openDocuments"]), unsaved > 0 ? fill(", {} unsaved", {std::to_string(unsaved)}) : ""});
}

// Turns the error code of a refused restart into a sentence for the user. Codes not listed here
// get the general one, that Fusion is still open.
const char* why_not_restarted(const Json& answer) {
  const std::string& code = answer["errorCode"].as_text();
  if (code == "blocked_by_dialog") return kDialogOpen;
  if (code == "two_fusions") return kTwoFusions;
  return code == "upload_in_progress" ? kUploading : kStillOpen;
}

// Declared ahead because the two need each other: offer_restart hands carry_out over as the
// handler, and carry_out can lead to a new offer.
void carry_out(HandlerContext& context, const UserAnswer& answer);

Json offer_restart(HandlerContext& context, const std::string& text, double since = 0) {
  return ask_user(context,
                  {.record = kRecord,
                   .title = "Fusion needs a restart",
                   .text = text,
                   .buttons = {{"restart", kRestartButton}, {"later", kLaterButton}},
                   .since = since},
                  carry_out);
}

/// Several notices may stand, and he may have restarted Fusion himself.
bool has_loaded_addin(HandlerContext& context) { return addin_app_state_quick(context) || addin_busy_status(context); }

void restart(HandlerContext& context) {
  // Checked when the button is pressed, not when the notice was made, as the answer may come much
  // later.
  if (has_loaded_addin(context)) return tell_user(context, kNotNeededTitle, kNotNeeded);
  // Noted before the restart, so that afterwards the old Fusion can be told from a new one.
  const FusionProcesses fusion = fusion_processes(context);
  const Json answer = restart_for_user(context);
  ledger_append(
      context.settings_dir(), "restart_choice_result",
      Json::object({{"success", answer["success"]}, {"errorCode", answer["errorCode"]}, {"error", answer["error"]}}));
  // Another restart that is under way will report for itself, so the user isn't told of a failure.
  if (answer["success"].is_true() || answer["errorCode"] == Json("restart_under_way")) return;
  // Three cases remain. No Fusion runs: the user is asked to start it. The old one still runs: the
  // question is put again with the reason. A new one runs: nothing is shown, for the restart
  // itself took place.
  if (!fusion_is_running(context))
    tell_user(context, "Fusion did not start", kNotStarted);
  else if (!still_running(context, fusion).empty())
    offer_restart(context, fill(kNotRestarted, {why_not_restarted(answer)}), now_secs());
}

/// Does as the user has answered, whenever that is.
void carry_out(HandlerContext& context, const UserAnswer& answer) {
  const std::string& notification = answer.notice;
  const Json& choice = answer.choice;
  const auto note = [&](const char* action, const Json& what) { ledger_append(context.settings_dir(), action, what); };
  note("restart_choice_seen",
       Json::object({{"raw", first_chars(choice.as_text(), 40)}, {"notification", notification}}));
  // The answer may be the button's id or its label; both mean yes.
  if (choice == Json("restart") || choice == Json(kRestartButton)) {
    note("restart_choice", Json::object({{"choice", "restart"}, {"notification", notification}}));
    return restart(context);
  }
  // Whatever isn't a yes is logged as "later" with the raw answer, but it takes a text to hold
  // back restarts.
  note("restart_choice", Json::object({{"choice", "later"}, {"raw", choice}, {"notification", notification}}));
  // A notice that was only closed is no decision.
  if (choice.is_text()) (void)hold_restarts_for_user(context.settings_dir(), notification);
}

}  // namespace

void await_restart_choices(HandlerContext& context) { await_standing_questions(context, kRecord, carry_out); }

Json addin_restart_info(HandlerContext& context, const Json& args, const AddinCall& addin) {
  const std::optional<Json::Array> documents = list_documents(addin);
  // Offering to save makes sense only if the add-in can list the documents; otherwise the user is
  // asked to save them himself.
  const char* const question = documents ? kAskMessage : kAskToSaveMessage;
  Json info = Json::object({{"success", true},
                            {"restartRequired", true},
                            {"reason", "addin_installed_while_fusion_running"},
                            {"explanation", kExplanation},
                            {"userMessage", question},
                            {"remedyVerb", "fusion_restart_for_addin"},
                            {"documentsKnown", false},
                            {"openDocuments", nullptr},
                            {"unsavedDocuments", nullptr}});
  Names users = documents ? describe_documents(*documents, info) : Names();
  decide_on_restart(context, users, info);
  // Has to follow decide_on_restart, whose result it overrides. The message is put back as well,
  // or it would still announce that Fusion is restarting itself.
  if (args["userDecides"].is_true()) info.merge(Json::object({{"autoRestart", false}, {"userMessage", question}}));
  // Comes last because the notice is built from the final users and info. With an automatic
  // restart there is nothing to ask.
  if (!args["fireToast"].is_false() && !info["autoRestart"].is_true())
    info.set("toast", offer_restart(context, notice_text(users, info)));
  return info;
}

bool user_decides_on_restart(HandlerContext& context) {
  // Under force the user isn't asked, even while he works. Otherwise his recent work in Fusion or
  // a notice still waiting for his answer leaves the decision to him.
  if (restart_policy(context.settings_dir()) == RestartPolicy::force) return false;
  return context.host().user_works_in_fusion(kAtWorkSeconds) || question_stands(context, kRecord);
}
