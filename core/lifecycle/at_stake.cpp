/*
 * Works out which documents hold unsaved work from two sources, the list that the add-in gave last
 * and the title of Fusion's main window, and puts the result on replies. what_is_at_stake joins
 * the two into one record; from it tell_unsaved fills the members and sentence_on writes the
 * words, which advise and what_ending_loses put into a hint. The record is built afresh for each
 * call and kept nowhere. What isn't known goes out as null, not as zero.
 */
#include "core/lifecycle/at_stake.h"

#include <algorithm>
#include <array>

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/crash_recovery.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/timeout_diagnosis.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr const char* kWait = " WAIT and poll fusion_readiness: most of these end by themselves.";
constexpr const char* kAskFirst =
    " Whatever ends Fusion loses its unsaved changes, so ASK THE USER before you end or restart it. {}";
constexpr const char* kLost =
    "NO COPIES OF UNSAVED CHANGES COULD BE MADE, because Fusion didn't answer. {} TELL THE USER. What Fusion itself "
    "kept of them, fusion_start moves to a folder, and tells it (rescuedWork).";
constexpr const char* kAtStake = "Unsaved, as far as Fusion told {}s ago: {}. There may be more by now.";
constexpr const char* kNothingSeen = "{}s ago Fusion told of no unsaved changes; there may be some by now.";
constexpr const char* kUnknown = "Fusion has not told which documents have unsaved changes.";

/// Refusals while nothing is open that could be lost.
constexpr std::array<std::string_view, 7> kNothingOpen = {
    "needs_signin",      "fusion_starting",         "fusion_not_installed", "fusion_not_running",
    "restart_under_way", "fusion_autostart_failed", "addin_restarting"};
/// Those about a Fusion that works, or hangs. For any other cause, waiting is no remedy.
constexpr std::array<std::string_view, 5> kBusyOrHung = {"fusion_addin_busy", "main_thread_busy", "fusion_host_hung",
                                                         "addin_command_timeout", "addin_main_thread_blocked"};

struct AtStake {
  std::vector<std::string> documents;
  // Empty when there is no list from the add-in; a name can then come from the title alone.
  std::optional<double> seen_at;
};

AtStake what_is_at_stake(HandlerContext& context) {
  AtStake stake;
  const std::string in_front = document_in_title(fusion_windows(context).main_title.value_or(""));
  const std::string title_in_front = without_change_mark(in_front);
  // A mark in the title counts as untold until a listed document with changes has the same title.
  // So with 'Box*' in front and Box listed as unchanged, Box is still added at the end.
  bool is_told = !in_front.ends_with('*');  // scratch is changed, too, from its first moment
  if (const std::optional<ListedDocuments> listed = documents_listed_last(context)) {
    stake.seen_at = listed->at;
    for (const Json& document : listed->rows) {
      const std::string name = without_change_mark(document["name"].as_text());
      // Also for a document that the test below leaves out: its mark in the title is accounted
      // for, so it doesn't get in by the title after all.
      if (has_changes(document)) is_told |= without_change_mark(document_title(document)) == title_in_front;
      // Nobody can compare them now, and a file that a verb has opened may have been worked in since.
      const bool may_hold_work = has_changes(document) && !is_bridge_made(document);
      if (may_hold_work || holds_work(document)) stake.documents.push_back(name);
    }
  }
  if (!is_told) stake.documents.push_back(title_in_front);
  return stake;
}

std::string sentence_on(const AtStake& stake) {
  const std::string ago = stake.seen_at ? std::to_string(static_cast<long long>(now_secs() - *stake.seen_at)) : "";
  if (stake.documents.empty()) return stake.seen_at ? fill(kNothingSeen, {ago}) : kUnknown;
  if (!stake.seen_at) return fill("The title shows unsaved changes in {}; there may be more.", {stake.documents[0]});
  return fill(kAtStake, {ago, join(stake.documents, ", ")});
}

/// What the reply has already stays.
void tell_unsaved(const AtStake& stake, Json& reply) {
  // A list without unsaved work gives 0 and no names. With neither a list nor a marked title both
  // members are null, which must not be read as nothing unsaved.
  const bool is_known = stake.seen_at || !stake.documents.empty();
  const Json told = Json::object({{"unsavedDocuments", is_known ? Json(stake.documents.size()) : Json()},
                                  {"unsavedDocumentNames", is_known ? Json(stake.documents) : Json()},
                                  {"unsavedDocumentsSeenAt", stake.seen_at}});
  for (const auto& [key, value] : told.members())
    if (!reply.contains(key)) reply.set(key, value);
}

/// A dialog waits for its answer, and not for Fusion.
bool is_behind_dialog(const Json& reply) { return !reply["blockingDialogs"].empty(); }

void advise(const AtStake& stake, Json& reply) {
  const char* const wait = is_behind_dialog(reply) ? "" : kWait;
  // Both pieces of advice begin with a space, to follow an earlier hint; trim takes it away when
  // there was none.
  reply.set("_hint", trim(text_member(reply, "_hint") + wait + fill(kAskFirst, {sentence_on(stake)})));
}

bool ends_by_itself(const Json& refusal) {
  return std::ranges::count(kBusyOrHung, diagnosis_code(refusal).as_text()) > 0 && !is_behind_dialog(refusal);
}

}  // namespace

std::vector<std::string> unsaved_documents(HandlerContext& context) { return what_is_at_stake(context).documents; }

bool documents_are_known(HandlerContext& context) {
  const std::optional<ListedDocuments> listed = documents_listed_last(context);
  // Input at the very moment of the list counts as later: with both at 100.0 the documents are not
  // known, with input at 99.9 they are.
  return listed && last_input_at(context) < listed->at;
}

bool nothing_is_at_stake(HandlerContext& context) {
  // Has to come first: an outdated list without changes would pass the test below, since all_of is
  // true for an empty one.
  if (!documents_are_known(context)) return false;
  const AtStake stake = what_is_at_stake(context);
  return std::ranges::all_of(stake.documents,
                             [&](const std::string& name) { return has_recovery_file(context.host(), name); });
}

void advise_to_wait(HandlerContext& context, Json& reply) {
  const AtStake stake = what_is_at_stake(context);
  tell_unsaved(stake, reply);
  advise(stake, reply);
}

Json what_ending_loses(HandlerContext& context) {
  const AtStake stake = what_is_at_stake(context);
  // No names are not enough: if there was input since the list, an answer still goes out, with 0
  // documents and the words that there may be some by now.
  if (stake.documents.empty() && documents_are_known(context)) return {};
  Json lost = Json::object();
  tell_unsaved(stake, lost);
  lost.set("_hint", fill(kLost, {sentence_on(stake)}));
  return lost;
}

void advise_after_refusal(HandlerContext& context, Json& reply) {
  const bool nothing_open =
      std::ranges::count(kNothingOpen, reply["errorCode"].as_text()) > 0 || reply["restartAttempted"].is_true();
  if (nothing_open || context.host().fusion_pids().empty()) return;
  const AtStake stake = what_is_at_stake(context);
  tell_unsaved(stake, reply);
  // A 'fusion_addin_busy' with a blocking dialog gets the members above, but no advice.
  if (ends_by_itself(reply)) advise(stake, reply);
}
