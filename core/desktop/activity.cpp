/*
 * Shows on the taskbar how far a verb has come, and builds the banner for a slow add-in command.
 * An ActivityIndicator starts a background thread with its own copy of the context; the thread
 * wakes every two seconds, weighs the elapsed time against the verb's usual time, and ends after
 * the indicator's destructor has requested a stop. The banner uses the same usual time but comes
 * from a separate call, command_banner.
 */
#include "core/desktop/activity.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>

#include "core/background.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/addin_commands.h"
#include "core/context.h"
#include "core/desktop/taskbar.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"

namespace {

constexpr double kBetweenUpdates = 2;
constexpr double kUnmeasuredSeconds = 30;
constexpr double kAlmostDone = 95;

std::string named_file(const Json& args) {
  for (const char* key : {"filePath", "outputPath", "schPath"}) {
    const std::string& path = args[key].as_text();
    // Without a separator find_last_of gives npos, and npos + 1 is 0, so the whole text is the
    // name. A path that ends in a separator gives an empty name, and the next key is tried.
    const std::string name = path.substr(path.find_last_of("/\\") + 1);
    if (!name.empty()) return name;
  }
  return {};
}

std::optional<double> usual_seconds(const HandlerContext& context) {
  return timing_eta_known(context.settings_dir(), "verb:" + context.verb);
}

/// False when the verb has ended meanwhile.
bool lasts_another(double seconds, const std::stop_token& stop) {
  // One for all verbs: on Windows, making one takes a lock on which the threads of many waiting verbs would spin.
  static auto* const ended = new std::condition_variable_any;
  std::mutex mutex;
  std::unique_lock lock(mutex);
  // The predicate stays false, so neither a spurious wake-up nor a notification ends the wait
  // early: only the time or a stop request does.
  ended->wait_for(lock, stop, std::chrono::duration<double>(real_seconds(seconds)), [] { return false; });
  return !stop.stop_requested();
}

bool waits_for_fusion(const HandlerContext& context) {
  AddinState& state = *context.program().addin;
  const std::lock_guard lock(state.mutex);
  return !state.in_flight.empty();
}

void indicate(HandlerContext context, double began_at, const std::stop_token& stop) {
  // There is one taskbar button: of several verbs, one at a time shows its progress there.
  static auto* const taskbar = new std::mutex;
  std::unique_lock taskbar_lock(*taskbar, std::defer_lock);
  bool shown = false;
  while (lasts_another(kBetweenUpdates, stop)) {
    // Once taken, the lock is kept until the verb ends, so two verbs don't take turns on the
    // button.
    if (!taskbar_lock && !taskbar_lock.try_lock()) continue;
    if (!waits_for_fusion(context) || !shows_taskbar_progress(context.settings_dir())) continue;
    const double share = (now_secs() - began_at) / usual_seconds(context).value_or(kUnmeasuredSeconds);
    // With a usual time of 40 s, 10 s give 23.75; from 40 s on the value stays at 95 until the
    // verb ends.
    taskbar_flash(context, std::min(share, 1.0) * kAlmostDone);
    shown = true;
  }
  // The lock is still held here, so this last call can't touch the progress of the next verb.
  if (shown) taskbar_flash(context, std::nullopt);
}

}  // namespace

bool shows_taskbar_progress(const std::filesystem::path& settings_dir) {
  const Json wanted = prefs_get(settings_dir, "activityIndicator").value_or(Json());
  const std::string indicator = wanted.is_text() ? lower(wanted.as_text()) : "progress";
  return indicator == "progress" || indicator == "both";
}

ActivityIndicator::ActivityIndicator(const HandlerContext& context) {
  // Nobody waits for the thread: a slow desktop agent must not hold up the verb's answer.
  in_background("taskbar progress", [context, began_at = now_secs(), stop = stop_.get_token()]() mutable {
    indicate(std::move(context), began_at, std::move(stop));
  });
}

std::optional<ActivityBanner> command_banner(HandlerContext& context, std::string_view command, const Json& args) {
  const std::string_view doing = addin_command(command).banner;
  if (doing.empty() || command != context.verb) return std::nullopt;
  const std::string title(trim(fill("{} {}", {doing, named_file(args)})));
  return std::make_optional<ActivityBanner>(context, title, "", usual_seconds(context));
}
