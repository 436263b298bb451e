/*
 * Moves crash-recovery files into a new folder for each run, and answers the prompts that offer
 * them. The files go first, because answering a prompt may cost the files that it offers. A small
 * file in the settings folder keeps the time up to which everything was moved; an older entry that
 * turns up again must have been put back by somebody. Such entries, files written by the running
 * Fusion and prompts that the user is at are left alone, and the functions here check for them
 * before they move or answer anything.
 */
#include "core/desktop/crash_recovery.h"

#include <algorithm>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/rescued_work.h"
#include "core/desktop/windows.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;

namespace {

constexpr double kAnswerSeconds = 8;
constexpr const char* kQuestionTitle = "Open recovery document instead?";
constexpr const char* kListTitle = "Recovered Documents";

/// What can be listed; what can't reads as empty.
std::vector<fs::path> entries(const fs::path& folder) {
  std::vector<fs::path> found;
  std::error_code error;
  // An error midway ends the loop and keeps what was found until then, without an exception.
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    found.push_back(entry->path());
  return found;
}

// Users whose recovery folder is empty or can't be read are left out, so an empty result means
// that there is nothing to move.
std::vector<fs::path> recovery_folders(OsHost& host) {
  std::vector<fs::path> folders;
  for (const fs::path& user : entries(host.local_dir() / "Autodesk" / "Autodesk Fusion 360"))
    if (!entries(user / "CrashRecovery").empty()) folders.push_back(user / "CrashRecovery");
  return folders;
}

/// A folder of this run's own, since two runs may begin in the same second.
fs::path make_relocation_folder(OsHost& host) {
  const fs::path parent = rescued_work_folder(host);
  const std::string stamp = local_time_text(now_secs(), "%Y%m%d_%H%M%S");
  std::error_code error;
  fs::create_directories(parent, error);
  fs::path folder = parent / stamp;
  // create_directory returns false without an error if the folder exists, so the loop goes on to
  // "_2", "_3" and so on. A real error ends it; moves into the missing folder then fail, and the
  // files stay where they are.
  for (int number = 2; !fs::create_directory(folder, error) && !error; ++number)
    folder = parent / (stamp + "_" + std::to_string(number));
  return folder;
}

/// Recovery files of several users may have the same name.
fs::path free_target(const fs::path& folder, const fs::path& name, int number) {
  fs::path target = folder / name;
  // Counting starts at the number of entries moved so far: after three moves, a second "part.f3d"
  // becomes "part_3.f3d", or "part_4.f3d" if that is taken as well.
  for (; entry_kind(target) != EntryKind::missing; ++number)
    target = folder / (name.stem().string() + "_" + std::to_string(number) + name.extension().string());
  return target;
}

bool changed_since(const fs::path& path, fs::file_time_type time) {
  // An entry whose time can't be read counts as changed, so in doubt it is neither moved from
  // under a running Fusion nor taken for one that was brought back.
  if (changed_at(path).value_or(time) >= time) return true;
  const std::vector<fs::path> inside = entry_kind(path) == EntryKind::folder ? entries(path) : std::vector<fs::path>();
  // A folder counts as changed when anything in it has, at any depth, since its own date needn't
  // follow a change inside a file.
  return std::any_of(inside.begin(), inside.end(), [&](const fs::path& entry) { return changed_since(entry, time); });
}

/// Holds the time up to which recovery files had been changed when they were last moved: none older was left.
fs::path moved_until(const HandlerContext& context) { return context.settings_dir() / "recovery-files-moved"; }

// The time is stored as a bare count of the file clock's ticks, and was_brought_back must read it
// with the same clock and duration.
void note_all_moved(const HandlerContext& context, fs::file_time_type until) {
  (void)write_file(moved_until(context), std::to_string(until.time_since_epoch().count()));
}

/// Whether somebody has moved it back since, so that Fusion offers it: a file that is moved keeps its date.
bool was_brought_back(const HandlerContext& context, const fs::path& entry) {
  const auto until = parse_integer(read_file(moved_until(context)).text);
  // Without a readable number nothing counts as brought back.
  return until && !changed_since(entry, fs::file_time_type(fs::file_time_type::duration(*until)));
}

bool anything_was_brought_back(HandlerContext& context) {
  return std::ranges::any_of(recovery_folders(context.host()), [&](const fs::path& folder) {
    return std::ranges::any_of(entries(folder),
                               [&](const fs::path& entry) { return was_brought_back(context, entry); });
  });
}

bool move_entry(const fs::path& from, const fs::path& to) {
  std::error_code error = rename_entry(from, to);
  if (!error) return true;
  // Another drive, or a file that Fusion still holds open.
  fs::copy(from, to, fs::copy_options::recursive | fs::copy_options::copy_symlinks, error);
  // The source is removed only after a copy without error, so a failed one still leaves the
  // original in its place.
  if (error) return false;
  remove_tree(from);
  return true;
}

struct RecoveryPrompt {
  std::vector<std::int64_t> windows;
  const char* button = nullptr;  // what keeps everything as it is; null for windows without one
};

/// In the order in which they are answered.
std::vector<RecoveryPrompt> recovery_prompts_in(const std::vector<Json>& windows) {
  std::vector<RecoveryPrompt> prompts;
  if (const auto question = find_visible_window_by_title(windows, kQuestionTitle))
    prompts.push_back({{*question}, "No"});
  // All these popups form a single prompt and are answered together.
  if (const auto popups = untitled_fusion_popups(windows); !popups.empty()) prompts.push_back({popups});
  if (const auto list = find_visible_window_by_title(windows, kListTitle)) prompts.push_back({{*list}, "Close"});
  return prompts;
}

std::vector<RecoveryPrompt> find_recovery_prompts(HandlerContext& context) {
  return recovery_prompts_in(list_fusion_windows(context, WindowSearch::desktop).windows);
}

std::vector<std::int64_t> windows_of(const std::vector<RecoveryPrompt>& prompts) {
  std::vector<std::int64_t> windows;
  for (const RecoveryPrompt& prompt : prompts)
    windows.insert(windows.end(), prompt.windows.begin(), prompt.windows.end());
  return windows;
}

/// The files that they offer stay where they are, too.
bool are_users(HandlerContext& context, const std::vector<RecoveryPrompt>& prompts) {
  return std::ranges::any_of(windows_of(prompts), [&](std::int64_t hwnd) { return is_users_dialog(context, hwnd); });
}

bool user_reads_prompt(HandlerContext& context) {
  // Without a client no window is looked at, and the answer is no.
  return kelo_client_from_env() && are_users(context, find_recovery_prompts(context));
}

/// Until Fusion has offered it, and nobody has taken notice for long.
bool leaves_what_was_brought_back(HandlerContext& context) {
  if (!anything_was_brought_back(context)) return false;
  const std::vector<RecoveryPrompt> prompts = find_recovery_prompts(context);
  // With no prompt open yet, the files wait for Fusion to offer them. Once a prompt is open that
  // doesn't count as the user's, they are moved like all others.
  return prompts.empty() || are_users(context, prompts);
}

void answer_prompt(HandlerContext& context, const RecoveryPrompt& prompt) {
  // If the button can't be clicked, the window is asked to close instead. Windows without a button
  // get that request at once, and only those are noted in the ledger.
  for (const std::int64_t hwnd : prompt.windows)
    if (!prompt.button || !click_control(context, hwnd, prompt.button, kAnswerSeconds))
      request_close(context, hwnd, kAnswerSeconds);
  if (!prompt.button)
    ledger_append(context.settings_dir(), "recovery_wm_close", Json::object({{"windows", prompt.windows}}));
}

/// Until none is left, or the time is up; whether there were any.
bool answer_prompts(HandlerContext& context, double deadline) {
  bool answered = false;
  // One prompt may follow another, so only two looks without any count as the end.
  for (int quiet_looks = 0; quiet_looks < 2 && now_secs() < deadline; sleep_secs(0.5)) {
    const std::vector<RecoveryPrompt> prompts = find_recovery_prompts(context);
    // With nothing open at the first look this returns without waiting. It also stops before it
    // touches a prompt that is the user's, though earlier ones may have been answered by then.
    if ((prompts.empty() && !answered) || are_users(context, prompts)) return answered;
    if (prompts.empty()) {
      ++quiet_looks;
    } else {
      // Only the first prompt is answered before the next look, as the answer may change which
      // windows are open.
      answer_prompt(context, prompts.front());
      answered = true;
      quiet_looks = 0;
    }
  }
  return answered;
}

}  // namespace

Json RecoveryRelocation::to_json() const {
  Json texts = Json::array();
  for (const fs::path& source : sources) texts.push_back(path_text(source));
  Json record = Json::object({{"moved", moved}, {"dest", dest ? Json(path_text(*dest)) : Json()}, {"sources", texts}});
  if (left > 0) record.set("left", left);
  return record;
}

RecoveryRelocation handle_relocate_recovery(HandlerContext& context) {
  OsHost& host = context.host();
  RecoveryRelocation relocation;
  relocation.sources = recovery_folders(host);
  if (relocation.sources.empty()) return relocation;
  const std::optional<fs::file_time_type> running_since = host.fusion_started_at();
  // For a running Fusion this is its start, because newer entries are skipped below. Otherwise it
  // is the present, taken before the first move.
  const fs::file_time_type until = running_since.value_or(fs::file_time_type::clock::now());
  // Asked before anything moves, since the answer depends on the entries that are still in the
  // recovery folders.
  const bool leaves_users = leaves_what_was_brought_back(context);
  const fs::path folder = make_relocation_folder(host);
  for (const fs::path& source : relocation.sources) {
    for (const fs::path& entry : entries(source)) {
      if (running_since && changed_since(entry, *running_since)) continue;
      // Entries skipped here or above don't count as left, which is only for moves that failed.
      if (leaves_users && was_brought_back(context, entry)) continue;
      if (move_entry(entry, free_target(folder, entry.filename(), relocation.moved)))
        ++relocation.moved;
      else
        ++relocation.left;
    }
  }
  // Noted only if no move failed. An entry that had to stay is older than this time, and would
  // later pass for one that the user has brought back.
  if (relocation.moved > 0 && relocation.left == 0) note_all_moved(context, until);
  // The folder was made before it was clear whether anything would move, so an unused one is
  // removed again.
  if (relocation.moved > 0)
    relocation.dest = folder;
  else
    remove_entry(folder);
  note_rescued_work(context, relocation);
  return relocation;
}

bool has_recovery_file(OsHost& host, std::string_view document_name) {
  const std::optional<fs::file_time_type> running_since = host.fusion_started_at();
  const std::string name = lower(document_name);
  for (const fs::path& folder : recovery_folders(host))
    for (const fs::path& entry : entries(folder))
      if (running_since && changed_since(entry, *running_since) && lower(path_text(entry.stem())) == name) return true;
  return false;
}

std::vector<std::int64_t> recovery_prompts_to_keep(HandlerContext& context) {
  const std::vector<RecoveryPrompt> prompts = find_recovery_prompts(context);
  // One that the user reads isn't touched by anybody, and neither are its files.
  const bool stay = !prompts.empty() && (are_users(context, prompts) || handle_relocate_recovery(context).left > 0);
  return stay ? windows_of(prompts) : std::vector<std::int64_t>();
}

std::vector<std::int64_t> prompts_for_user(HandlerContext& context, const std::vector<Json>& fusion_windows) {
  const std::vector<RecoveryPrompt> prompts = recovery_prompts_in(fusion_windows);
  // Moves nothing, and looks only at the windows that it is given.
  return !prompts.empty() && anything_was_brought_back(context) ? windows_of(prompts) : std::vector<std::int64_t>();
}

bool user_may_bring_work_back(HandlerContext& context, double fusion_ran_at) {
  std::vector<Json> crashes = ledger_since(rescued_work_folder(context.host()), now_secs() - kRescuedWorkToldFor);
  // Records without "from" don't count as crashes here.
  std::erase_if(crashes, [](const Json& rescue) { return !rescue.contains("from"); });
  if (crashes.empty() || crashes.back()["epoch"].as_double() > fusion_ran_at)
    return false;  // this end was a crash, too
  bool brought_back = false;
  for (const fs::path& folder : recovery_folders(context.host()))
    for (const fs::path& entry : entries(folder)) {
      // A single entry that doesn't count as brought back decides against it, even if others were.
      if (!was_brought_back(context, entry)) return false;  // so was this one, and nobody has moved its files yet
      brought_back = true;
    }
  // If nothing has been moved back yet, it is enough that one of the rescue folders still holds
  // something that could be.
  return brought_back ||
         std::ranges::any_of(crashes, [](const Json& rescue) { return !entries(rescue["folder"].as_text()).empty(); });
}

std::vector<std::int64_t> untitled_fusion_popups(const std::vector<Json>& fusion_windows) {
  std::vector<std::int64_t> popups;
  for (const Json& window : fusion_windows) {
    const std::string& class_name = window["className"].as_text();
    const Rect rect = rect_normalize(window["rect"]);
    // Both measures must be below their limits: 699 by 499 passes, 700 by 300 doesn't. A window
    // without a handle is left out, as nobody could close it.
    if (window_is_visible(window) && window["title"] == Json("Fusion360") && contains(class_name, "QWindowIcon") &&
        !contains(class_name, "ToolSaveBits") && rect.width < 700 && rect.height < 500 && window_handle(window))
      popups.push_back(*window_handle(window));
  }
  return popups;
}

RecoveryDismissal handle_dismiss_recovery(HandlerContext& context, double wait_seconds) {
  RecoveryDismissal result;
  // Comes before the move, which would take away the files that the user is just being offered.
  if (user_reads_prompt(context)) {
    result.left_open = true;
    return result;
  }
  result.relocated = handle_relocate_recovery(context);
  // The files have been moved by now even if there is no client through which the prompts could be
  // answered.
  if (!kelo_client_from_env()) return result;
  if (result.relocated.left > 0) {
    result.left_open = !find_recovery_prompts(context).empty();
    return result;
  }
  // At least half a second is allowed, so that a wait of 0 still gets a first look. If nothing was
  // answered, both flags stay false.
  if (!answer_prompts(context, now_secs() + std::max(wait_seconds, 0.5))) return result;
  // Looks once more, because answer_prompts also reports success when time ran out or when a
  // prompt of the user's followed one that was answered.
  result.left_open = !find_recovery_prompts(context).empty();
  result.dismissed = !result.left_open;
  return result;
}
