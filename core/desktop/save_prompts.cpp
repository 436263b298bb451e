/*
 * Finds a save prompt among Fusion's windows and answers it, cancels it or leaves it open.
 * save_prompt_sentinel runs the steps in a fixed order: discard_own_scratch clicks "Don't Save" if
 * the prompt can be matched to a discardable document, and only a prompt without such a match goes
 * to cancel_when_stuck. That one needs two sightings of the same window, which are counted in the
 * program's DesktopState under its mutex and so outlast a single call.
 */
#include "core/desktop/save_prompts.h"

#include <algorithm>
#include <array>

#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/desktop_state.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/save_prompt_text.h"
#include "core/desktop/windows.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "os-win/os_host.h"

namespace {

constexpr double kSearchSeconds = 10;
constexpr const char* kDontSave = "Don't Save";
/// Not empty: a prompt without text counts as the active document's, and nobody knows what this one is about.
constexpr const char* kUnreadable = "(its text can't be read)";
// One label with a straight and with a typographic apostrophe, tried in this order.
constexpr std::array<std::string_view, 2> kDontSaveNames = {kDontSave, "Don\u2019t Save"};
// Compared with a trimmed title in lower case, so an entry with a capital would never match.
constexpr std::array<std::string_view, 3> kTitles = {"save", "save changes", "unsaved changes"};

/// {"best", "controls"} of a search for a control; nothing when the agent doesn't answer.
std::optional<Json> find_control(HandlerContext& context, std::int64_t hwnd, std::string_view name) {
  const Json args = Json::object({{"hwnd", hwnd}, {"name", name}});
  const KeloAnswer answer = kelo_post("desktop_find_control", args, context.caller(), kSearchSeconds);
  return answer ? std::optional(controls_best_match(answer.value())) : std::nullopt;
}

// Gives the button's name as the agent reports it, since click_dont_save addresses the control by
// that name. A match that can't be invoked doesn't count. An agent that doesn't answer looks the
// same here as a prompt without the button.
std::optional<std::string> find_dont_save_button(HandlerContext& context, std::int64_t hwnd) {
  for (const std::string_view name : kDontSaveNames) {
    const Json found = find_control(context, hwnd, name).value_or(Json());
    const Json& best = found["best"];
    if (!best["name"].as_text().empty() && best["invokable"].is_true()) return best["name"].as_text();
  }
  return std::nullopt;
}

// Buttons are left out, so that their labels don't mix with the message.
std::string visible_text(HandlerContext& context, std::int64_t hwnd) {
  std::vector<std::string> texts;
  for (const Json& control : read_controls(context, hwnd))
    if (!control_is_button(control)) texts.push_back(control["name"].as_text());
  return join(texts, " ");
}

/// The prompt's message: the longest text in it that speaks of saving, unless that is only the button.
std::string read_message(HandlerContext& context, std::int64_t hwnd) {
  const std::optional<Json> found = find_control(context, hwnd, "save");
  if (!found) return kUnreadable;
  // The longest text wins, and the first one on a tie: "Save changes to amp v3 before closing?"
  // with 38 characters beats "Don't Save" with 10.
  std::string longest = (*found)["best"]["name"].as_text();
  for (const Json& control : (*found)["controls"].items())
    if (control["name"].as_text().size() > longest.size()) longest = control["name"].as_text();
  // If the search for "save" brought up nothing longer than the button, the message doesn't use
  // that word, and all visible text is read instead.
  const bool is_button = std::find(kDontSaveNames.begin(), kDontSaveNames.end(), longest) != kDontSaveNames.end();
  if (is_button) longest = visible_text(context, hwnd);
  return longest.empty() ? kUnreadable : longest;
}

bool has_save_title(const QtWindow& window) {
  return std::find(kTitles.begin(), kTitles.end(), lower(trim(window.title))) != kTitles.end();
}

// Tries three ways and stops at the first that lands: the button under the name that was found,
// the plain label, and last a request to close the prompt, which cancels it instead of discarding.
// So `handled` means that the prompt was dealt with, not that the changes are gone; `why` tells
// which it was.
SentinelAnswer click_dont_save(HandlerContext& context, const SavePrompt& prompt, const std::string& document) {
  const auto note = [&](const char* how) {
    ledger_append(context.settings_dir(), "save_prompt_dismiss", Json::object({{"doc", document}, {"how", how}}));
  };
  if (prompt.button && click_control(context, prompt.hwnd, *prompt.button)) {
    log_line(fill("save-prompt sentinel: clicked {} for bridge doc {} (background)",
                  {json_text(*prompt.button), json_text(document)}));
    return {true, fill("clicked '{}' for bridge doc '{}'", {*prompt.button, document}), {}};
  }
  if (click_control(context, prompt.hwnd, kDontSave)) {
    note("dont_save");
    return {true, fill("clicked Don't Save for bridge doc '{}'", {document}), {}};
  }
  if (request_close(context, prompt.hwnd)) {
    note("escape");
    return {true, fill("escaped (Cancel) for bridge doc '{}'", {document}), {}};
  }
  return {false, "dismiss attempts did not land", prompt.hwnd};
}

// A handle not seen before starts at 0, so its first sighting returns 1.
unsigned count_sighting(HandlerContext& context, std::int64_t hwnd) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  return ++state.unknown_save_prompts[hwnd];
}

// Windows may give a handle to a later window. With the old count left in place, a new prompt
// under it would be cancelled on its first sighting.
void forget_sightings(HandlerContext& context, std::int64_t hwnd) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  state.unknown_save_prompts.erase(hwnd);
}

/// Nobody says whose document it is about, so it goes only when it holds Fusion up for a second time.
SentinelAnswer cancel_when_stuck(HandlerContext& context, std::int64_t hwnd) {
  if (is_users_dialog(context, hwnd)) return {false, "the user's own prompt", hwnd};
  const std::optional<Json> status = addin_status_get(context, 2);
  // Only a status that arrives and isn't busy shows that the main thread runs. A missing status
  // counts as stuck, just as a busy one does, and goes on to the count.
  if (status && !(*status)["busy"].is_true())
    return {false, "unattributed dialog but the main thread is responsive - zombie window, leaving it alone", hwnd};
  const unsigned sightings = count_sighting(context, hwnd);
  const std::string count = std::to_string(sightings);
  // The first sighting ends here with "strike 1 of 2", and the second asks the window to close. If
  // that fails, the count stays, so the third sighting tries again at once.
  if (sightings < 2 || !request_close(context, hwnd))
    return {false, fill("unattributed save prompt - strike {} of 2 before Escape", {count}), hwnd};
  forget_sightings(context, hwnd);
  log_line(
      fill("save-prompt sentinel: cancelled an unattributed prompt after {} sightings (WM_CLOSE - "
           "non-destructive, main thread freed)",
           {count}));
  return {true, fill("escaped unattributed prompt (Cancel) after {} sightings", {count}), {}};
}

}  // namespace

std::optional<SavePrompt> save_prompt_find(HandlerContext& context) {
  return save_prompt_find(context, list_fusion_windows(context).windows);
}

// The first window that passes either test is taken, in the order of the list: one with the
// button, or else one with a known title.
std::optional<SavePrompt> save_prompt_find(HandlerContext& context, const std::vector<Json>& windows) {
  for (const QtWindow& window : fusion_qt_windows(windows)) {
    if (!window.hwnd) continue;
    if (auto button = find_dont_save_button(context, *window.hwnd))
      return SavePrompt{*window.hwnd, std::move(button), read_message(context, *window.hwnd), window.pid};
    if (!has_save_title(window)) continue;
    // Asked again because a missing button may also mean a silent agent. Empty text lets
    // discardable_in_prompt go by the main window's title; kUnreadable has words outside
    // kPromptWords and no name, so it matches no document.
    const bool agent_answers = find_control(context, *window.hwnd, "save").has_value();
    return SavePrompt{*window.hwnd, std::nullopt, agent_answers ? "" : kUnreadable, window.pid};
  }
  return std::nullopt;
}

// With fewer than two Fusions the pids aren't compared, and a missing status passes. With two or
// more, a status without a pid counts as no match.
bool is_addins_fusion(HandlerContext& context, std::int64_t pid, const Json& addin_status) {
  const Json& addins = addin_status["pid"];
  return context.host().fusion_pids().size() < 2 || (addins.is_integer() && addins == Json(pid));
}

std::optional<SentinelAnswer> discard_own_scratch(HandlerContext& context, const SavePrompt& prompt,
                                                  std::vector<std::string> discardable,
                                                  std::string_view main_window_title) {
  const Json status = addin_status_get(context, 2).value_or(Json());
  if (!is_addins_fusion(context, prompt.pid, status)) return std::nullopt;
  const Json& closing = status["discarding"];
  // Turned into a key like the other names, or the comparison in discardable_in_prompt would miss
  // it. The list is this function's own copy, so the caller's stays unchanged.
  if (closing.is_text()) discardable.push_back(document_title_key(closing.as_text()));
  const auto document = discardable_in_prompt(discardable, prompt.text, main_window_title);
  return document ? std::optional(click_dont_save(context, prompt, *document)) : std::nullopt;
}

SentinelAnswer save_prompt_sentinel(HandlerContext& context, std::string_view main_window_title) {
  if (!kelo_client_from_env()) return {false, "no kelo loopback", {}};
  const std::optional<SavePrompt> prompt = save_prompt_find(context);
  if (!prompt) return {false, "no save prompt", {}};
  // The list is empty here, so only the document under `discarding` in the add-in's status can be
  // discarded.
  if (auto answer = discard_own_scratch(context, *prompt, {}, main_window_title)) return *std::move(answer);
  return cancel_when_stuck(context, prompt->hwnd);
}
