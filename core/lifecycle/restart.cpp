/*
 * Restarts Fusion in stages: note what is open, save and close it, end the processes, start again,
 * wait for the add-in. UnderWay is the guard that keeps a second restart out, whether the run is
 * on the calling thread or in the background. The saving and ending stages of Restart return a
 * refusal or nothing, and a refusal ends the run. Between them, ending_ carries how Fusion is to
 * be closed and steps_ what has been done. The outcome of a run is stored in lastRestartResult,
 * also when it was refused or threw a standard exception.
 */
#include "core/lifecycle/restart.h"

#include <algorithm>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/fusion_processes.h"
#include "core/lifecycle/kill.h"
#include "core/lifecycle/launch_progress.h"
#include "core/lifecycle/probes.h"
#include "core/lifecycle/restart_policy.h"
#include "core/lifecycle/start.h"
#include "core/lifecycle/state.h"
#include "core/lifecycle/stop.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "core/records/settings.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kDeclinedHint =
    "Recorded: the user owns the restart. Any chain waiting on the notice stops with user_owns_restart; nothing "
    "restarts Fusion.";
constexpr const char* kStartedHint =
    "Restart under way in the background (a Fusion restart takes 60-120s, longer than the relay budget, so this "
    "returns immediately). Poll fusion_readiness until ready:true and addinVersion matches; the outcome is also stored "
    "in the lastRestartResult preference. A timeout on this verb no longer exists and never meant failure anyway.";
constexpr const char* kReadyHint =
    "Fusion restarted and the add-in answered - re-run the verb that failed. It comes back without documents: "
    "documentsWereOpen names the saved ones, which the user may miss.";
constexpr const char* kWereSavedNotice = "These documents were open, and are saved: {}.";
constexpr const char* kWereOpenNotice = "These documents were open: {}. You find them as they were last saved.";
constexpr const char* kNotReadyHint =
    "Fusion restarted but the add-in still is not answering. That is a real defect, not a user problem: check "
    "fusion_addin_status and file it.";
constexpr const char* kNeverSavedError =
    "Cannot restart safely: {} has never been saved, so Fusion would raise its Save box and block the restart.";
constexpr const char* kNeverSavedHint =
    "Ask the user where to save it (fusion_save_to_cloud {documentName, projectName}), then retry. Nothing was saved "
    "or closed, and no dialog was raised.";
constexpr const char* kCouldNotSaveError =
    "Fusion was not restarted: the add-in answers but could not save the open documents ({})";
constexpr const char* kCouldNotSaveMessage =
    "Fusion needs a restart to load the Zurn add-in, and the bridge could not save the open documents first. Save or "
    "close them, then restart.";
constexpr const char* kCouldNotSaveHint =
    "{} and no dialog was raised. Save the documents (fusion_save_document) or close them, then call "
    "fusion_restart_for_addin {save:true} again.";
constexpr const char* kUnsavedMessage =
    "Fusion needs a restart to load the Zurn add-in, and it has unsaved changes the bridge will not discard. Save or "
    "close them, then restart.";
constexpr const char* kUnsavedHint =
    "Ask the user (userMessage). Nothing was killed or discarded. When the changes are saved, call "
    "fusion_restart_for_addin {save:true} again.";
constexpr const char* kCannotSaveError =
    "'{}' has unsaved changes, and only the user can save them while Fusion runs without the Zurn add-in.";
constexpr const char* kUploadingError =
    "Fusion was not restarted: it still uploads to the hub, and closing it now would lose that.";
constexpr const char* kUploadingHint =
    "Nothing was closed. Poll fusion_interactive until activeJobs is false, then restart again.";
constexpr const char* kSaveFailedHint = "Nothing was restarted; the user's documents are untouched.";
constexpr const char* kSummary = "The bridge restarted Fusion {} (restartPolicy {}). {}{}";
constexpr const char* kSavedFirst = "Documents were saved first. ";
constexpr const char* kForceClosed = "Nothing could be saved first, and Fusion was force-closed. ";
constexpr const char* kClosedGently =
    "Nothing could be saved first, so Fusion was closed the way a person closes it, with nobody's unsaved work at "
    "risk. ";

// kSaveSeconds is the limit for one call that saves and closes the documents; with the single
// retry and its pause that makes up to about 2 x 300 + 5 seconds. kAskSeconds is for the questions
// asked while uploads are waited for.
constexpr double kSaveSeconds = 300, kAskSeconds = 10;
constexpr std::size_t kReasonLength = 200;

/// Held for as long as a restart runs.
class UnderWay {
 public:
  /// Null while another restart runs.
  static std::shared_ptr<UnderWay> begin(HandlerContext& context) {
    // The exchange sets the flag and returns its old value in one step, so of two callers at the
    // same moment one gets the guard and the other null. The old result is cleared after that, by
    // the winner alone.
    if (context.program().lifecycle->restarting.exchange(true)) return nullptr;
    (void)prefs_set(context.settings_dir(), "lastRestartResult", nullptr);
    // The constructor is private, which rules out make_shared. Shared ownership lets a background
    // task keep the guard after the function that took it has returned.
    return std::shared_ptr<UnderWay>(new UnderWay(context.program_pointer()));
  }
  ~UnderWay() { program_->lifecycle->restarting = false; }

 private:
  explicit UnderWay(std::shared_ptr<Program> program) : program_(std::move(program)) {}
  // Keeps the owner of the flag alive until the destructor has cleared it.
  std::shared_ptr<Program> program_;
};

Json already_restarting() {
  return failure("restart_under_way", "Fusion is being restarted already.",
                 "Poll fusion_readiness until ready:true; do not restart again.", {{"statusVerb", "fusion_readiness"}});
}

// The reply when unsaved work or a Fusion that stays open prevents the restart. A refusal made
// before a Restart exists has no steps to show, hence the empty defaults.
Json needs_decision(const std::string& why, const Json& steps = Json::array(), const Json& unsaved = {}) {
  return Json::object({{"success", false},
                       {"errorCode", "restart_needs_decision"},
                       {"restartAborted", true},
                       {"steps", steps},
                       {"unsavedWork", unsaved},
                       {"error", "Fusion was not restarted: " + why},
                       {"userMessage", kUnsavedMessage},
                       {"_hint", kUnsavedHint}});
}

/// One restart, from saving the documents to the add-in's answer.
class Restart {
 public:
  // force_ needs both the force policy and cancelled questions: where Fusion's questions are left
  // to the user, his work isn't given up even under force. auto_ is wider: policy ask with
  // {auto:true} gives auto_ true and force_ false. Both read policy_, so it must stay declared
  // above them.
  Restart(HandlerContext& context, const Json& args, Questions questions)
      : context_(context),
        args_(args),
        questions_(questions),
        policy_(restart_policy(context.settings_dir())),
        policy_text_(restart_policy_text(context.settings_dir())),
        force_(policy_ == RestartPolicy::force && questions == Questions::cancelled),
        auto_(args["auto"].is_true() || policy_ != RestartPolicy::ask) {}

  Json run() {
    // A missing save counts as true. Going without it takes an explicit false, and that leads
    // straight to the kill.
    const bool saves = !args_["save"].is_false();
    if (!saves) {
      ending_ = Ending::kill;
      free_from_dialogs(context_);
    }
    // Has to come before the saving, which also closes the documents: afterwards they would no
    // longer be listed.
    note_open_documents();
    if (saves)
      if (auto refusal = save_documents()) return *std::move(refusal);
    if (auto refusal = end_fusion()) return *std::move(refusal);
    return start_again();
  }

 private:
  enum class Ending {
    close,          // documents, then windows
    close_windows,  // the add-in can't close documents
    kill,
  };

  // Adds to the trail that the replies and ledger entries carry. A refusal shows the steps up to
  // that point, so a step must be noted before the decision that follows from it.
  void step(const char* name, std::initializer_list<Json::Member> more) {
    Json entry = Json::object({{"step", name}});
    steps_.push_back(entry.merge(Json::object(more)));
  }

  /// What the user will look for afterwards. Without the add-in, only the title tells of a document: the one in front.
  void note_open_documents() {
    const Json answer = addin_post(context_, "get_app_state", Json::object(), 10);
    // Documents that aren't saved are left out, since the notice afterwards tells the user that he
    // finds these as they were last saved.
    for (const Json& document : answer["data"]["documents"].items())
      if (document["isSaved"].is_true()) were_open_.names.push_back(document["name"].as_text());
    // A successful answer settles it even when it lists nothing; the window title is read only
    // after a failed one.
    if (answer["success"].is_true()) return;
    const std::string in_front = document_in_title(fusion_windows(context_).main_title.value_or(""));
    // A title beginning with "untitled", in capitals or not, is taken for a document without a
    // saved version. "Bracket*" is noted as "Bracket".
    if (!in_front.empty() && !lower(in_front).starts_with("untitled"))
      were_open_.names.push_back(without_change_mark(in_front));
  }

  /// Past the gate before add-in commands: it would see a missing add-in and start a restart of its own.
  Json save_all() {
    // One command both saves and closes. Its answer tells what was saved, what was closed and
    // which documents would make Fusion ask.
    return addin_post(context_, "close_all_documents", Json::object({{"save", true}, {"force", force_}}), kSaveSeconds);
  }

  // False means that uploads still go on after the wait.
  bool uploads_end() { return wait_for_uploads(context_, "restart", ungated_addin(context_, kAskSeconds)); }

  // Returns a refusal, or nothing when the restart may go on; ending_ then says how Fusion is to
  // be closed. Uploads are waited for first, because closing Fusion during one would lose it. Only
  // force_ goes on regardless.
  std::optional<Json> save_documents() {
    if (!uploads_end() && !force_) return refuse_while_uploading();
    Json answer = save_all();
    // No answer at all gets one more try after five seconds. An add-in that did answer, even with
    // a failure, isn't asked again.
    if (addin_gave_no_answer(answer)) {
      step("save", {{"ok", false}, {"error", first_chars(text_member(answer, "error"), 160)}, {"retry", true}});
      sleep_secs(5);
      answer = save_all();
    }
    // The two flags can part later: a gentle close that succeeds also sets are_saved, while
    // saved_all_ goes on telling whether the add-in did the saving.
    saved_all_ = were_open_.are_saved = answer["success"].is_true();
    const Json& data = answer["data"];
    step("save", {{"ok", saved_all_},
                  {"saved", data["saved"]},
                  {"closed", data["closed"]},
                  {"wouldPrompt", data["wouldPrompt"]}});
    closed_some_ = !data["closed"].empty();
    if (questions_ == Questions::left_to_user) {  // Fusion asks him about the others
      // Without an add-in that closes documents, the windows are closed instead. The refusals
      // further down are passed over in this mode.
      if (addin_gave_no_answer(answer)) ending_ = Ending::close_windows;
      return std::nullopt;
    }
    // Decided before the general failure: these documents need a place to be saved to, so the user
    // gets their names and that advice rather than a plain "could not save".
    if (auto refusal = decide_on_never_saved(text_items(data["wouldPrompt"]))) return refusal;
    return saved_all_ ? std::nullopt : decide_without_saving(answer);
  }

  /// The program's own scratch isn't among them.
  std::optional<Json> decide_on_never_saved(const std::vector<std::string>& names) {
    if (names.empty()) return std::nullopt;
    if (!force_) return refuse_never_saved(names);
    // Kept for the reply and the summary. The ledger entry is written before anything is killed,
    // so the names are on record even if a later stage fails.
    discarded_ = names;
    ledger_append(context_.settings_dir(), "restart_discarded_unsaved", Json::object({{"docs", names}}));
    step("discard-under-auto-policy", {{"docs", names}});  // known by that name, though only "force" leads here
    // A gentle close would stop at Fusion's Save box for these documents.
    ending_ = Ending::kill;
    return std::nullopt;
  }

  // Decides after a save that failed. Without force_, an add-in that still answers its status
  // means a refusal. Otherwise auto_ goes on, by a kill under force_ and by closing the windows
  // without it. A run that is neither is refused as save_failed if the reply carries an error code
  // and addin_request_failed recognises it; anything else goes on with ending_ as it was.
  std::optional<Json> decide_without_saving(const Json& answer) {
    const std::string error = text_member(answer, "error");
    if (!force_ && addin_status_get(context_, 10)) return refuse_could_not_save(answer);
    if (auto_) {
      step("save-unavailable", {{"error", first_chars(error, 160)}});
      ending_ = force_ ? Ending::kill : Ending::close_windows;
    } else if (answer["errorCode"].is_text() && addin_request_failed(answer)) {
      return Json::object({{"success", false},
                           {"errorCode", "save_failed"},
                           {"steps", steps_},
                           {"error", "Refusing to restart because saving failed: " + first_chars(error, kReasonLength)},
                           {"_hint", kSaveFailedHint}});
    }
    return std::nullopt;
  }

  // Ends the processes noted at construction, gently unless ending_ is kill. When the gentle way
  // fails, the run is refused without force_ and falls through to the kill with it.
  std::optional<Json> end_fusion() {
    if (still_running(context_, fusion_).empty()) return std::nullopt;  // the user has been quicker
    if (ending_ != Ending::kill) {
      uploads_end();  // of what was just saved
      const Json answer =
          stop_fusion(context_, Json::object({{"skipCleanClose", ending_ == Ending::close_windows}}), questions_).reply;
      // A reply that doesn't say whether it succeeded counts as stopped.
      const bool stopped = answer["success"].as_bool(true);
      step("stop", {{"ok", stopped}, {"errorCode", answer["errorCode"]}});
      if (!stopped && !force_) return refuse_not_stopped(answer);
      if (stopped) {
        if (questions_ == Questions::cancelled) were_open_.are_saved = true;  // else it would have stayed open
        see_fusion_end(context_, fusion_);  // one that is still ending would be taken for one that runs
        return std::nullopt;
      }
    }
    const Json killed = kill_fusion(context_, fusion_);
    // Chooses the wording of the summary, which speaks of a forced close from here on unless
    // everything was saved first.
    killed_ = true;
    step("kill", {{"ok", killed["success"].as_bool(true)}});
    // This code alone turns the kill into a refusal. After another failure the step records it and
    // the run continues.
    if (killed["errorCode"] == Json(kNotCopied)) return refuse_not_stopped(killed);
    // Adds what the kill reports without naming a document twice: with "A" discarded already and
    // "A" and "B" reported, discarded_ ends as "A", "B".
    for (const std::string& lost : text_items(killed["unsavedDocumentNames"]))
      if (std::ranges::count(discarded_, lost) == 0) discarded_.push_back(lost);
    return std::nullopt;
  }

  // Success here means that the add-in answered, not that Fusion was started. A failed start is
  // noted as a step, and the add-in is asked all the same.
  Json start_again() {
    sleep_secs(3);
    const Json started = handle_start(context_);
    step("start", {{"ok", started["success"].is_true()}});
    if (started["stillLaunching"].is_true()) wait_for_launch(context_);
    const bool ready = addin_app_state_streak(context_, 6, 5);
    if (auto_) note_automatic_restart(ready);
    // Done whether or not the add-in answered, since the documents are closed in both cases.
    tell_user_what_was_open(context_, were_open_);
    // restartPolicy tells how this run acted, which may differ from the setting: policy ask with
    // {auto:true} gives "auto", and so does policy force when the questions were left to the user.
    return Json::object({{"success", ready},
                         {"addinReady", ready},
                         {"restartPolicy", force_  ? "force"
                                           : auto_ ? "auto"
                                                   : "ask"},
                         {"discarded", discarded_},
                         {"documentsWereOpen", were_open_.names},
                         {"tookSec", round_to(now_secs() - began_at_, 1)},
                         {"steps", steps_},
                         {"errorCode", ready ? Json() : Json("addin_still_not_responding")},
                         {"_hint", ready ? kReadyHint : kNotReadyHint}});
  }

  // Puts the summary together from the reason, the policy, one sentence on how Fusion was closed
  // and one on what was lost. The sentence about saving wins if everything was saved, even after a
  // kill; otherwise killed_ chooses between forced and gentle. Without discarded documents the
  // last part is empty.
  void note_automatic_restart(bool ready) const {
    const std::string why = text_arg(args_, "why", "to load the Zurn add-in");
    const char* closed = killed_ ? kForceClosed : kClosedGently;
    const std::string lost =
        discarded_.empty() ? "" : fill("Discarded never-saved documents: {}. ", {join(discarded_, ", ")});
    ledger_append(
        context_.settings_dir(), "auto_restart_done",
        Json::object({{"ready", ready},
                      {"why", why},
                      {"steps", steps_},
                      {"discarded", discarded_},
                      {"summary", fill(kSummary, {why, policy_text_, saved_all_ ? kSavedFirst : closed, lost})}}));
  }

  // Refusals: Fusion stays as it is

  Json refuse_never_saved(const std::vector<std::string>& names) {
    // Unlike the other refusals this one doesn't go through note_refusal: an automatic run is
    // recorded as declined, with the names, but no restart_stopped_short entry is written.
    if (auto_) record_auto_restart_declined(context_.settings_dir(), Json::object({{"neverSaved", names}}));
    std::vector<std::string> quoted;
    // Quoted one by one, so that a name with a comma in it still reads as one document in the
    // joined list.
    for (const std::string& name : names) quoted.push_back(py_str_literal(name));
    return failure("unsaved_named_document", fill(kNeverSavedError, {join(quoted, ", ")}), {},
                   {{"steps", steps_}, {"_hint", kNeverSavedHint}});
  }

  // Used before the first save_all, which is why the hint can say that nothing was closed.
  Json refuse_while_uploading() {
    note_refusal(Json::object({{"save", "upload_in_progress"}, {"error", kUploadingError}}));
    return failure("upload_in_progress", kUploadingError, kUploadingHint, {{"steps", steps_}});
  }

  // The ledger gets an entry for both kinds of run; the record of a declined automatic restart is
  // written for auto_ runs alone.
  void note_refusal(const Json& why) {
    if (auto_) record_auto_restart_declined(context_.settings_dir(), why);
    ledger_append(context_.settings_dir(), "restart_stopped_short", Json::object({{"steps", steps_}, {"why", why}}));
  }

  // Passes on the add-in's own reason, cut to kReasonLength. The errorCode is the same as in
  // needs_decision, but the messages speak of saving that failed.
  Json refuse_could_not_save(const Json& answer) {
    note_refusal(Json::object({{"save", answer["errorCode"]}, {"error", answer["error"]}}));
    const std::string error = text_member(answer, "error", "no reason given");
    // Saved documents may have closed before the one that can't be.
    const char* closed = closed_some_ ? "Only documents that are saved were closed" : "Nothing was closed";
    return Json::object({{"success", false},
                         {"errorCode", "restart_needs_decision"},
                         {"restartAborted", true},
                         {"steps", steps_},
                         {"error", fill(kCouldNotSaveError, {first_chars(error, kReasonLength)})},
                         {"userMessage", kCouldNotSaveMessage},
                         {"_hint", fill(kCouldNotSaveHint, {closed})}});
  }

  // Serves both a gentle close that failed and a kill that was called off; the ledger has either
  // under "stop".
  Json refuse_not_stopped(const Json& answer) {
    const Json& unsaved = answer["unsavedWork"];
    note_refusal(Json::object({{"stop", answer["errorCode"]}, {"unsavedWork", unsaved}, {"error", answer["error"]}}));
    return needs_decision(text_member(answer, "error", "it did not close"), steps_, unsaved);
  }

  // Both are references and must outlive the run. A background restart therefore works on copies
  // that its task owns.
  HandlerContext& context_;
  const Json& args_;
  const Questions questions_;
  const RestartPolicy policy_;
  const std::string policy_text_;
  const bool force_;  // unsaved work may go
  const bool auto_;   // goes on where nothing can be saved first, and notes it when it refuses
  const double began_at_ = now_secs();
  // Taken once, before anything is closed, so that the later checks and the kill concern this
  // Fusion and not one that was started meanwhile.
  const FusionProcesses fusion_ = fusion_processes(context_);
  // Starts as the gentlest way. run() and the saving stage may change it; end_fusion reads it
  // afterwards.
  Ending ending_ = Ending::close;
  bool saved_all_ = false, closed_some_ = false, killed_ = false;
  Json steps_ = Json::array();
  // Never-saved documents that the force policy gave up, and those that the kill reports as
  // unsaved.
  std::vector<std::string> discarded_;
  OpenDocuments were_open_;
};

// The short form for the preference and the log, without the steps and hints.
Json outcome_of(const Json& reply) {
  return Json::object({{"success", reply["success"]}, {"errorCode", reply["errorCode"]}, {"error", reply["error"]}});
}

// The constructor runs inside the try as well, since it already reads settings and processes. A
// standard exception becomes a reply like the others, so that lastRestartResult gets an outcome
// and doesn't stay null, as UnderWay::begin left it.
Json restart_and_remember(HandlerContext& context, const Json& args, Questions questions = Questions::cancelled) {
  Json reply;
  try {
    reply = Restart(context, args, questions).run();
  } catch (const std::exception& error) {
    reply = thrown_failure("restart", error);
  }
  Json outcome = outcome_of(reply);
  outcome.set("at", now_secs());
  (void)prefs_set(context.settings_dir(), "lastRestartResult", outcome);
  return reply;
}

// False when another restart holds the guard. log_text is kept as a bare pointer until the restart
// has ended, so it must be a literal or live as long.
bool restart_in_background(HandlerContext& context, const Json& args, const char* log_text) {
  const std::shared_ptr<UnderWay> under_way = UnderWay::begin(context);
  if (!under_way) return false;
  // The lambda's copy of the guard keeps the flag set for as long as the task exists; the local
  // one ends with this function.
  in_background("restart", [own = context, args, log_text, under_way]() mutable {
    log_line(fill(log_text, {json_text(outcome_of(restart_and_remember(own, args)))}));
  });
  return true;
}

Json decline(HandlerContext& context, const Json& args) {
  // An empty text means that the hold was recorded. The choice goes into the ledger only then.
  const std::string problem = hold_restarts_for_user(context.settings_dir(), text_arg(args, "notificationId", "page"));
  if (!problem.empty()) return failure("write_failed", "The user's decision could not be recorded: " + problem);
  ledger_append(context.settings_dir(), "restart_choice", Json::object({{"choice", "declined-from-page"}}));
  return Json::object({{"success", true}, {"declined", true}, {"hold", true}, {"_hint", kDeclinedHint}});
}

// Asked before the guard is taken, so that a refusal here leaves lastRestartResult alone. With
// save:false an open dialog is no obstacle, because run() frees Fusion from dialogs itself.
std::optional<Json> refuse_at_once(HandlerContext& context, const Json& args) {
  if (auto refusal = refuse_beside_second_fusion(context)) return refusal;
  if (args["save"].is_false()) return std::nullopt;
  return refuse_to_close_behind("fusion_restart_for_addin", detect_blocking_dialogs(context), context);
}

/// Without the add-in nothing can be saved, and Fusion's question about it would only flash up: it is cancelled.
std::optional<Json> refuse_unsaved_without_addin(HandlerContext& context, const Json& args) {
  // A call with save:false, or the force policy, accepts that changes are lost, so there is
  // nothing to refuse.
  if (args["save"].is_false() || restart_policy(context.settings_dir()) == RestartPolicy::force) return std::nullopt;
  const std::string in_front = document_in_title(fusion_windows(context).main_title.value_or(""));
  // The star at the end marks unsaved changes: "Bracket*" with no sign of the add-in is refused,
  // "Bracket" goes on.
  if (!in_front.ends_with('*') || addin_alive_evidence(context, context.fusion_pids())) return std::nullopt;
  return needs_decision(fill(kCannotSaveError, {without_change_mark(in_front)}));
}

}  // namespace

Json handle_restart_for_addin(const Json& args, HandlerContext& context) {
  // Comes before the checks, so that the user's decision is recorded even where a restart would be
  // refused.
  if (args["decline"].is_true()) return decline(context, args);
  if (auto refusal = refuse_at_once(context, args)) return *std::move(refusal);
  if (auto refusal = refuse_unsaved_without_addin(context, args)) return *std::move(refusal);
  // Either flag makes the call wait: the restart runs on this thread, and the guard is held until
  // the reply is ready.
  if (args["wait"].is_true() || args["_sync"].is_true()) {
    const std::shared_ptr<UnderWay> under_way = UnderWay::begin(context);
    return under_way ? restart_and_remember(context, args) : already_restarting();
  }
  if (!restart_in_background(context, args, "async restart_for_addin finished: {}")) return already_restarting();
  return Json::object({{"success", true},
                       {"started", true},
                       {"async", true},
                       {"statusVerb", "fusion_readiness"},
                       {"_hint", kStartedHint}});
}

Json restart_for_user(HandlerContext& context) {
  const Json args = Json::object({{"save", true}});
  if (auto refusal = refuse_at_once(context, args)) return *std::move(refusal);
  const std::shared_ptr<UnderWay> under_way = UnderWay::begin(context);
  // left_to_user keeps force_ off and ending_ away from kill, so on this path a Fusion that
  // doesn't close leads to a refusal and is never killed.
  return under_way ? restart_and_remember(context, args, Questions::left_to_user) : already_restarting();
}

void tell_user_what_was_open(HandlerContext& context, const OpenDocuments& open) {
  if (open.names.empty()) return;
  // The set drops repeated names and also sorts them: "B", "A", "B" is shown as "A, B".
  const std::set<std::string> designs(open.names.begin(), open.names.end());  // each has several documents
  const std::string text =
      fill(open.are_saved ? kWereSavedNotice : kWereOpenNotice, {join({designs.begin(), designs.end()}, ", ")});
  const Json notice = Json::object({{"title", "Fusion has restarted"}, {"body", text}, {"level", "info"}});
  (void)kelo_post("notify_user", notice, context.caller(), 20);
}

std::optional<Json> refuse_while_restarting(HandlerContext& context) {
  // Looks at the flag without taking it, so a restart may still begin right after a "no".
  return context.program().lifecycle->restarting ? std::optional(already_restarting()) : std::nullopt;
}

bool start_auto_addin_restart(HandlerContext& context) {
  // {auto:true} lets the run go on under policy ask too when nothing can be saved first;
  // discarding documents still takes the force policy.
  const Json args = Json::object({{"save", true}, {"auto", true}});
  return restart_in_background(context, args, "auto add-in restart: {}");
}
