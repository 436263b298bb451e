#include "core/desktop/dialog_owner.h"

#include <algorithm>
#include <set>

#include "core/channels/addin_client.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/crash_recovery.h"
#include "core/desktop/desktop_state.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

/// Somebody may fetch a coffee, or look a name up, while their dialog waits.
constexpr double kLeftoverAfter = 600;
/// Fusion shows some dialogs only after the command that raised them has ended.
constexpr double kLateDialog = 30;
/// The mouse that was moving as a dialog came up isn't at work in it.
constexpr double kReaction = 2;

struct Look {
  double at;
  double last_input_at;  // in any program; the moment itself when nobody knows
  bool user_in_fusion;
};

Look look_at_user(HandlerContext& context) {
  const std::optional<UserAtDesk> user = context.host().user_presence();
  const double now = now_secs();
  return {now, user ? now - user->idle_seconds : now, user && user->in_fusion};
}

/// Whether the program raised what came up since the last look. `main_thread` is what the add-in says of Fusion's:
/// "free", "busy" or "blocked"; null when it is silent.
bool raised_by_program(const DesktopState& state, const Look& look, const Json& main_thread) {
  if (look.at < state.dialog_announced_until) return true;
  const bool had_command = !state.at_work.empty() || state.worked_in_fusion_at > state.dialogs_noted_at;
  // A command that waits behind a dialog hasn't raised it.
  const bool command_waits = main_thread == Json("blocked");
  const bool user_may_have = main_thread.is_null() && look.user_in_fusion && look.at - look.last_input_at < kLateDialog;
  if (had_command && !command_waits && !user_may_have) return true;
  // What a command has caused may come up after its end.
  return look.at < state.dialogs_expected_until && state.user_in_fusion_at < state.dialogs_noted_at;
}

/// While a dialog is up, Fusion takes no input elsewhere: work in Fusion is work in its dialogs.
void note_user(DesktopState& state, const Look& look) {
  if (!look.user_in_fusion) return;
  state.user_in_fusion_at = std::max(state.user_in_fusion_at, look.last_input_at);
  for (auto& [hwnd, dialog] : state.open_dialogs) {
    const bool program_will_answer = dialog.raised_by_program && !state.at_work.empty();
    if (!program_will_answer && look.last_input_at >= dialog.seen_at + kReaction)
      dialog.touched_at = std::max(dialog.touched_at, look.last_input_at);
  }
}

DialogOwner owner_of(const DesktopState::OpenDialog& dialog, const Look& look) {
  if (dialog.raised_by_program && dialog.touched_at <= dialog.seen_at) return DialogOwner::program;
  return look.at - dialog.touched_at < kLeftoverAfter ? DialogOwner::user : DialogOwner::nobody;
}

/// Its record; nothing for a window that isn't open.
std::optional<DesktopState::OpenDialog> find_dialog(HandlerContext& context, std::int64_t hwnd) {
  DesktopState& state = *context.program().desktop;
  const auto find = [&]() -> std::optional<DesktopState::OpenDialog> {
    const std::lock_guard lock(state.mutex);
    const auto found = state.open_dialogs.find(hwnd);
    return found == state.open_dialogs.end() ? std::nullopt : std::optional(found->second);
  };
  if (const auto known = find()) return known;
  note_dialogs(context, list_fusion_windows(context));
  return find();
}

}  // namespace

void note_dialogs(HandlerContext& context, const WindowList& windows) {
  if (windows.error) return;
  std::set<std::int64_t> handles;
  for (const Json& window : windows.windows)
    if (const auto hwnd = window_handle(window); hwnd && window_is_visible(window)) handles.insert(*hwnd);

  DesktopState& state = *context.program().desktop;
  const Look look = look_at_user(context);
  const std::vector<std::int64_t> awaited = prompts_for_user(context, windows.windows);
  std::unique_lock lock(state.mutex);
  const auto is_new = [&](std::int64_t hwnd) { return !state.open_dialogs.contains(hwnd); };
  Json main_thread;
  if (std::ranges::any_of(handles, is_new)) {
    lock.unlock();  // the add-in may take its time
    main_thread = addin_health_get(context, 2).value_or(Json())["main_thread"];
    lock.lock();
  }
  note_user(state, look);
  std::erase_if(state.open_dialogs, [&](const auto& entry) { return !handles.contains(entry.first); });
  const bool by_program = raised_by_program(state, look, main_thread);
  // Fusion raises some by itself, while he types in another program. His own he may have left for one.
  const bool may_be_his = look.user_in_fusion || state.user_was_in_fusion;
  if (std::ranges::any_of(handles, is_new)) state.dialog_announced_until = 0;
  for (const std::int64_t hwnd : handles) {
    const bool is_awaited = std::ranges::count(awaited, hwnd) > 0;
    const double touched_at = is_awaited ? look.at : may_be_his ? look.last_input_at : 0;
    state.open_dialogs.try_emplace(hwnd, DesktopState::OpenDialog{look.at, touched_at, by_program && !is_awaited});
  }
  state.dialogs_noted_at = look.at;
  state.user_was_in_fusion = look.user_in_fusion;
}

DialogOwner dialog_owner(HandlerContext& context, std::int64_t hwnd) {
  const std::optional<DesktopState::OpenDialog> known = find_dialog(context, hwnd);
  if (!known) return DialogOwner::nobody;
  const Look look = look_at_user(context);
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  note_user(state, look);
  const auto found = state.open_dialogs.find(hwnd);
  return owner_of(found == state.open_dialogs.end() ? *known : found->second, look);
}

std::string_view owner_name(DialogOwner owner) {
  switch (owner) {
    case DialogOwner::program: return "program";
    case DialogOwner::user: return "user";
    case DialogOwner::nobody: break;
  }
  return "nobody";
}

bool is_users_dialog(HandlerContext& context, std::int64_t hwnd) {
  return dialog_owner(context, hwnd) == DialogOwner::user;
}

bool user_is_at(HandlerContext& context, std::int64_t hwnd) {
  const std::optional<UserAtDesk> user = context.host().user_presence();
  return user && user->window == hwnd && user->idle_seconds < kLeftoverAfter;
}

bool is_users_own_dialog(HandlerContext& context, std::int64_t hwnd) {
  return is_users_dialog(context, hwnd) && !raised_by_program_since(context, hwnd, 0);
}

bool raised_by_program_since(HandlerContext& context, std::int64_t hwnd, double since) {
  const std::optional<DesktopState::OpenDialog> dialog = find_dialog(context, hwnd);
  return dialog && dialog->raised_by_program && dialog->seen_at >= since;
}

bool others_work_in_fusion(HandlerContext& context) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  return std::ranges::any_of(state.at_work,
                             [](std::thread::id thread) { return thread != std::this_thread::get_id(); });
}

void leave_to_user(HandlerContext& context, std::int64_t hwnd) {
  if (!find_dialog(context, hwnd)) return;
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  if (const auto found = state.open_dialogs.find(hwnd); found != state.open_dialogs.end())
    found->second.touched_at = now_secs();
}

double last_input_at(HandlerContext& context) { return look_at_user(context).last_input_at; }

void expect_dialogs(HandlerContext& context, double seconds) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  state.dialogs_expected_until = std::max(state.dialogs_expected_until, now_secs() + seconds);
}

void announce_dialog(HandlerContext& context, double seconds) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  state.dialog_announced_until = now_secs() + seconds;
}

WorkInFusion::WorkInFusion(HandlerContext& context) : context_(context) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  state.at_work.push_back(std::this_thread::get_id());
}

WorkInFusion::~WorkInFusion() {
  DesktopState& state = *context_.program().desktop;
  {
    const std::lock_guard lock(state.mutex);
    state.at_work.erase(std::ranges::find(state.at_work, std::this_thread::get_id()));
    state.worked_in_fusion_at = now_secs();
  }
  expect_dialogs(context_, kLateDialog);
  if (kelo_client_from_env()) note_dialogs(context_, list_fusion_windows(context_));
}
