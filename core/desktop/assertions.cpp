/*
 * Clicks OK on Fusion's error boxes while a command that opens documents runs, and leaves those
 * alone that belong to the user. A DialogWatch starts a background thread that looks about once a
 * second until a shared deadline passes; the watch's destructor can bring that deadline forward.
 * What an assertion dialog said is kept in DesktopState under its mutex, where assertions_since
 * finds it later.
 */
#include "core/desktop/assertions.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "core/background.h"
#include "core/base/text.h"
#include "core/channels/addin_commands.h"
#include "core/context.h"
#include "core/desktop/desktop_state.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/save_prompts.h"
#include "core/desktop/windows.h"
#include "core/log.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kCategory = "fusion_unexpected_condition";
constexpr const char* kMarker = "unexpected condition";
constexpr std::array<std::string_view, 2> kErrorBoxes = {"lbr_open_error", "launch_error"};
constexpr std::size_t kRemembered = 50;
constexpr double kLongerThanTheTimeout = 10;
constexpr double kLongerThanTheCommand = 12;

std::string read_message(HandlerContext& context, std::int64_t hwnd) {
  for (const Json& control : read_controls(context, hwnd))
    if (contains(lower(control["name"].as_text()), kMarker)) return control["name"].as_text();
  return {};
}

void remember(HandlerContext& context, const std::string& message) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  state.assertions.push_back({now_secs(), message});
  // Only the newest 50 are kept: the 51st pushes out the oldest.
  if (state.assertions.size() > kRemembered) state.assertions.pop_front();
}

}  // namespace

std::optional<std::string> fusion_assert_dismiss(HandlerContext& context) {
  const std::vector<ClassifiedWindow> dialogs = list_dialogs(context);
  // One call answers at most one such dialog; the watch gets to another in its next pass.
  const auto found = std::find_if(dialogs.begin(), dialogs.end(), [&](const ClassifiedWindow& dialog) {
    return dialog.category == kCategory && dialog.hwnd && !is_users_dialog(context, *dialog.hwnd);
  });
  if (found == dialogs.end()) return std::nullopt;
  // Read before the click, because the text goes when the window closes.
  const std::string message = read_message(context, *found->hwnd);
  // Another watch may have answered it meanwhile, and has noted what it said.
  if (message.empty() && window_state(context, *found->hwnd) == WindowState::gone) return std::nullopt;
  const bool landed = click_control(context, *found->hwnd, "OK", 12);
  log_line(fill("Fusion Electronics assertion dialog {}: {}",
                {landed ? "dismissed (OK)" : "seen, OK did not land", first_chars(message, 160)}));
  remember(context, message);
  return message.empty() ? "Fusion Electronics has detected an unexpected condition" : message;
}

std::vector<Json> answer_error_boxes(HandlerContext& context) {
  std::vector<Json> answered;
  for (const ClassifiedWindow& dialog : list_dialogs(context)) {
    const bool is_error = std::ranges::count(kErrorBoxes, dialog.category) > 0;
    if (!is_error || !dialog.hwnd || is_users_dialog(context, *dialog.hwnd)) continue;
    // A box on which the click doesn't land isn't reported; if it is still open at the next call,
    // it is tried again.
    if (click_control(context, *dialog.hwnd, "OK", 12)) answered.push_back(dialog.to_json());
  }
  return answered;
}

std::vector<std::string> assertions_since(HandlerContext& context, double since) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  std::vector<std::string> messages;
  for (const DesktopState::Assertion& assertion : state.assertions)
    if (assertion.at >= since) messages.push_back(assertion.text);
  return messages;
}

// Shared by the watch and its thread: the shared_ptr keeps it alive for the thread after the watch
// is gone, and the mutex guards the time, which the destructor may change while the thread reads
// it.
struct DialogWatch::Deadline {
  std::mutex mutex;
  double at = 0;

  bool has_passed() {
    const std::lock_guard lock(mutex);
    return now_secs() >= at;
  }
};

DialogWatch::DialogWatch(const HandlerContext& context, std::string_view command, double timeout_seconds) {
  // Such a command gets neither a deadline nor a thread; the null pointer tells the destructor
  // that there is nothing to shorten.
  if (!addin_command(command).opens_documents) return;
  deadline_ = std::make_shared<Deadline>();
  deadline_->at = now_secs() + timeout_seconds + kLongerThanTheTimeout;
  // Nobody waits for the thread: it ends by itself when the deadline has passed.
  in_background("dialog watch", [deadline = deadline_,
                                 context = HandlerContext(context.program_pointer(), context.caller())]() mutable {
    for (; !deadline->has_passed(); sleep_secs(1)) {
      if (fusion_qt_windows(list_fusion_windows(context).windows).empty()) continue;  // mostly there is no dialog
      save_prompt_sentinel(context);
      fusion_assert_dismiss(context);
      answer_error_boxes(context);
    }
  });
}

DialogWatch::~DialogWatch() {
  if (!deadline_) return;
  const std::lock_guard lock(deadline_->mutex);
  // The thread goes on for up to 12 s after the command, but never past the first deadline. With a
  // time-out of 60 s that one lies 70 s after the start: a command that ends after 20 s moves it
  // to 32 s, one that ends after 65 s leaves it at 70 s.
  deadline_->at = std::min(deadline_->at, now_secs() + kLongerThanTheCommand);
}
