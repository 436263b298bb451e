/*
 * Clears away what crash recovery puts in Fusion's way: first the files, then the prompts about
 * them. handle_dismiss_recovery relocates before it touches a prompt, so the files that could be
 * moved are elsewhere by the time one is answered "No". Then it lists the windows repeatedly,
 * answers one kind of prompt at a time, and stops at the deadline or when no more prompts show.
 */
#include "core/desktop/recovery.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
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
  // Since the list is complete before it is returned, handle_relocate_recovery can move entries
  // without disturbing a directory walk in progress.
  std::vector<fs::path> found;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    found.push_back(entry->path());
  return found;
}

std::vector<fs::path> recovery_folders(OsHost& host) {
  std::vector<fs::path> folders;
  for (const fs::path& user : entries(host.local_dir() / "Autodesk" / "Autodesk Fusion 360"))
    if (!entries(user / "CrashRecovery").empty()) folders.push_back(user / "CrashRecovery");
  return folders;
}

/// A folder of this run's own, since two runs may begin in the same second.
fs::path make_relocation_folder(OsHost& host) {
  const fs::path parent = host.home_dir() / ".zurn" / "recovery" / "fusion";
  const std::string stamp = local_time_text(now_secs(), "%Y%m%d_%H%M%S");
  std::error_code error;
  fs::create_directories(parent, error);
  fs::path folder = parent / stamp;
  // create_directory returns false without an error when the folder exists, which leads to "_2",
  // "_3" and so on; a real error ends the loop.
  for (int number = 2; !fs::create_directory(folder, error) && !error; ++number)
    folder = parent / (stamp + "_" + std::to_string(number));
  return folder;
}

/// Recovery files of several users may have the same name.
fs::path free_target(const fs::path& folder, const fs::path& name, int number) {
  fs::path target = folder / name;
  // With 3 entries moved so far and "amp.f3d" taken, the next tries are "amp_3.f3d" and
  // "amp_4.f3d".
  for (; entry_kind(target) != EntryKind::missing; ++number)
    target = folder / (name.stem().string() + "_" + std::to_string(number) + name.extension().string());
  return target;
}

bool changed_since(const fs::path& path, fs::file_time_type time) {
  // A time that can't be read counts as changed, so that entry stays.
  if (changed_at(path).value_or(time) >= time) return true;
  // A folder's own time needn't change when a file inside is written, so its contents are checked
  // at every depth.
  const std::vector<fs::path> inside = entry_kind(path) == EntryKind::folder ? entries(path) : std::vector<fs::path>();
  return std::any_of(inside.begin(), inside.end(), [&](const fs::path& entry) { return changed_since(entry, time); });
}

bool move_entry(const fs::path& from, const fs::path& to) {
  std::error_code error = rename_entry(from, to);
  if (!error) return true;
  // Another drive, or a file that Fusion still holds open.
  fs::copy(from, to, fs::copy_options::recursive | fs::copy_options::copy_symlinks, error);
  if (error) return false;
  // The original goes only after the whole copy has succeeded.
  remove_tree(from);
  return true;
}

void answer_prompt(HandlerContext& context, std::int64_t hwnd, const char* button) {
  if (!click_control(context, hwnd, button, kAnswerSeconds)) request_close(context, hwnd, kAnswerSeconds);
}

void close_popups(HandlerContext& context, const std::vector<std::int64_t>& popups) {
  for (const std::int64_t hwnd : popups) request_close(context, hwnd, kAnswerSeconds);
  ledger_append(context.settings_dir(), "recovery_wm_close", Json::object({{"windows", popups}}));
}

/// Answers the first kind of prompt that shows; false when there is none.
bool answer_recovery_prompt(HandlerContext& context) {
  // The windows are listed afresh for each answer, since handles from an earlier look may be gone
  // by now.
  const std::vector<Json> windows = list_fusion_windows(context, WindowSearch::desktop).windows;
  if (const auto question = find_visible_window_by_title(windows, kQuestionTitle))
    answer_prompt(context, *question, "No");
  else if (const auto popups = untitled_fusion_popups(windows); !popups.empty())
    close_popups(context, popups);
  else if (const auto list = find_visible_window_by_title(windows, kListTitle))
    answer_prompt(context, *list, "Close");
  else
    return false;
  return true;
}

}  // namespace

Json RecoveryRelocation::to_json() const {
  Json texts = Json::array();
  for (const fs::path& source : sources) texts.push_back(path_text(source));
  return Json::object({{"moved", moved}, {"dest", dest ? Json(path_text(*dest)) : Json()}, {"sources", texts}});
}

RecoveryRelocation handle_relocate_recovery(OsHost& host) {
  RecoveryRelocation relocation;
  relocation.sources = recovery_folders(host);
  if (relocation.sources.empty()) return relocation;
  // Without a start time every entry may move; with one, whatever changed at or after it stays.
  const std::optional<fs::file_time_type> running_since = host.fusion_started_at();
  const fs::path folder = make_relocation_folder(host);
  for (const fs::path& source : relocation.sources) {
    for (const fs::path& entry : entries(source)) {
      if (running_since && changed_since(entry, *running_since)) continue;
      if (move_entry(entry, free_target(folder, entry.filename(), relocation.moved))) ++relocation.moved;
    }
    remove_entry(source);  // only when it is empty
  }
  // With nothing moved `dest` stays empty, though `sources` still names the folders that were
  // found.
  if (relocation.moved > 0)
    relocation.dest = folder;
  else
    remove_entry(folder);
  return relocation;
}

std::vector<std::int64_t> untitled_fusion_popups(const std::vector<Json>& fusion_windows) {
  std::vector<std::int64_t> popups;
  for (const Json& window : fusion_windows) {
    const std::string& class_name = window["className"].as_text();
    const Rect rect = rect_normalize(window["rect"]);
    // A window of 400 by 200 passes, one of 700 by 200 is already too wide. The handle must be
    // tested too, since the next line dereferences it.
    if (window_is_visible(window) && window["title"] == Json("Fusion360") && contains(class_name, "QWindowIcon") &&
        !contains(class_name, "ToolSaveBits") && rect.width < 700 && rect.height < 500 && window_handle(window))
      popups.push_back(*window_handle(window));
  }
  return popups;
}

RecoveryDismissal handle_dismiss_recovery(HandlerContext& context, double wait_seconds) {
  RecoveryDismissal result{false, handle_relocate_recovery(context.host())};
  // Without a client the prompts are left alone, but the files have been moved by then.
  if (!kelo_client_from_env()) return result;
  // At least half a second, so that a wait of 0 still allows a look. Time is checked only between
  // looks, so an answer under way can outlast the deadline.
  const double deadline = now_secs() + std::max(wait_seconds, 0.5);
  // One prompt may follow another, so only two looks without any count as the end.
  for (int quiet = 0; quiet < 2 && now_secs() < deadline; sleep_secs(0.5)) {
    // If nothing was answered yet, the first empty look ends the loop. After an answer, empty
    // looks take `quiet` to 1 and then 2, and a prompt in between sets it back to 0.
    if (answer_recovery_prompt(context)) {
      result.dismissed = true;
      quiet = 0;
    } else if (!result.dismissed || ++quiet == 2) {
      break;
    }
  }
  return result;
}
