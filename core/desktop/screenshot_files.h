// The folder with pictures of Fusion under names that say what they show. Nothing
// ever deletes them.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

class HandlerContext;

/// "zurn-fusion-shots" in the temporary folder; it exists afterwards when it can.
std::filesystem::path shots_dir(HandlerContext& context);

/// Captures Fusion's main window, or `hwnd`, as "fusion-NAME-<milliseconds>.png" in
/// that folder. The picture's path; nothing for an empty name or without a capture.
std::optional<std::string> save_screenshot_png(HandlerContext& context, std::string_view name,
                                               std::optional<std::int64_t> hwnd = {});
