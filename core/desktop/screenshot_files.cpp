/*
 * Captures a window through screenshot_fusion and copies the picture under a telling name into a
 * folder of its own; if the copy fails, the path of the capture itself is the answer.
 */
#include "core/desktop/screenshot_files.h"

#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/screenshots.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

namespace {

constexpr std::size_t kNameLetters = 40;

std::string file_name(std::string_view name) {
  std::string safe;
  // Characters that Windows forbids in file names are dropped: "Save changes?" becomes
  // "Save_changes". The cut comes last, so dropped ones don't use up the 40.
  for (const char c : name)
    if (std::string_view("<>:\"/\\|?*").find(c) == std::string_view::npos) safe += c == ' ' ? '_' : c;
  return first_chars(safe, kNameLetters);
}

}  // namespace

std::filesystem::path shots_dir(HandlerContext& context) {
  std::filesystem::path folder = context.host().temp_dir() / "zurn-fusion-shots";
  std::error_code error;
  // With `error` passed, a failure doesn't throw; the copy into the folder then fails, and
  // save_screenshot_png falls back to the capture.
  std::filesystem::create_directories(folder, error);
  return folder;
}

std::optional<std::string> save_screenshot_png(HandlerContext& context, std::string_view name,
                                               std::optional<std::int64_t> hwnd) {
  if (name.empty()) return std::nullopt;
  const Json shot = screenshot_fusion(Json::object({{"hwnd", hwnd}}), context);
  if (!shot["success"].is_true() || !shot["savedTo"].is_text()) return std::nullopt;

  const std::filesystem::path capture = shot["savedTo"].as_text();
  const std::string ending = capture.has_extension() ? capture.extension().string() : ".png";
  // Keeps pictures with the same name apart unless they fall within one millisecond.
  const std::string milliseconds = std::to_string(static_cast<std::uint64_t>(now_secs() * 1000));
  const std::filesystem::path target =
      shots_dir(context) / fill("fusion-{}-{}{}", {file_name(name), milliseconds, ending});
  const FileText picture = read_file(capture);
  const bool copied = picture && write_file_copy(target, picture.text).empty();
  return copied ? path_text(target) : shot["savedTo"].as_text();  // the capture's own file is still there
}
