// How the person at the desktop sees that Fusion works for an agent: progress on
// its taskbar button while a verb keeps it busy, and a banner that names the file.
#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string_view>

#include "core/base/json.h"
#include "core/desktop/banner.h"

class HandlerContext;

/// What the preference "activityIndicator" says about progress on the taskbar.
bool shows_taskbar_progress(const std::filesystem::path& settings_dir);

/// For the length of the context's verb. One that is over in a moment, or asks nothing of Fusion, shows nothing.
class ActivityIndicator {
 public:
  explicit ActivityIndicator(const HandlerContext& context);
  ~ActivityIndicator() { stop_.request_stop(); }
  ActivityIndicator(const ActivityIndicator&) = delete;
  ActivityIndicator& operator=(const ActivityIndicator&) = delete;

 private:
  std::stop_source stop_;
};

/// The banner for a slow add-in command that a caller posted as a verb; nothing for all others.
/// As a step of a larger task, the command runs under that task's own banner.
std::optional<ActivityBanner> command_banner(HandlerContext& context, std::string_view command, const Json& args);
