/*
 * Has the desktop agent capture windows by their handles and turns its answers into replies with
 * forward slashes in the paths and sizes in kilobytes. screenshot_fusion takes a single window and
 * reports a failure as a reply; screenshot_with_dialogs builds on it and adds the other windows it
 * finds, skipping those that can't be captured. screenshot_list needs no agent: it searches a
 * finished answer for image paths and fills in the keys that callers read.
 */
#include "core/desktop/screenshots.h"

#include <algorithm>
#include <array>
#include <cctype>

#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"

namespace {

constexpr double kCaptureSeconds = 40;
// Arrays and objects both count as a level: "result.files[2]" lies at level 3. Values below level
// 7 aren't looked at.
constexpr int kDeepestLevel = 7;

constexpr const char* kNoAgentHint =
    "The exe was not spawned by kelo (ZURN_DIRECT_API_URL unset). Let kelo spawn it, or use "
    "desktop_screenshot_window directly.";
constexpr const char* kCapturedHint =
    "Auto-captured {} Fusion window(s) after open. READ EACH screenshot file to check for blocking dialogs ('What "
    "to design?', 'PCB out of date', 'Save changes?'). PCB/ELECTRONICS NAV RULE: a board is NOT a standalone file - "
    "the schematic, 2D board and 3D board are VIEWS inside ONE electronics DESIGN. Open the DESIGN document first "
    "(fusion_open_cloud_file or fusion_open_by_urn), THEN switch to its schematic and its 2D board "
    "(fusion_show_2d_board) and 3D board (fusion_show_3d_board). A Select-Electronics-Design-File picker IS that "
    "design list of its schematic + board. An EMPTY 2D board usually means you opened a derivative or the wrong "
    "file, or it is out of sync - reopen the parent electronics DESIGN and switch to its board view; do NOT open a "
    ".brd or .sch as a standalone file. Dismiss with fusion_send_key {\"key\": \"escape\"} if needed.";

std::string forward_slashes(std::string_view path) { return replace_all(path, "\\", "/"); }

// Rounded to one decimal, so 1536 bytes give 1.5. A size that the agent left out gives 0.
Json size_in_kilobytes(const Json& bytes) {
  return bytes.is_number() ? Json(round_to(bytes.as_double() / 1024, 1)) : Json(0);
}

/// Null when the agent captured nothing.
const Json& saved_path(const Json& shot) { return shot["fullPath"].is_text() ? shot["fullPath"] : shot["safePath"]; }

/// The window that the caller names; 0 for Fusion's main window.
std::int64_t wanted_window(const Json& args) {
  // An integer under either key wins, `hwnd` first. After that `hwnd` is read as text, so "1234"
  // works too, and text that is no number leads to the main window.
  for (const char* key : {"hwnd", "dialogHwnd"})
    if (args[key].is_integer()) return args[key].as_int();
  return parse_integer(trim(text_arg(args, "hwnd"))).value_or(0);
}

KeloAnswer capture(HandlerContext& context, std::int64_t hwnd) {
  return kelo_post("desktop_screenshot_window", Json::object({{"hwnd", hwnd}}), context.caller(), kCaptureSeconds);
}

/// Callers look for the path under many names.
Json capture_reply(const Json& shot, std::int64_t hwnd) {
  // The caller must have checked that saved_path is text; this function reports success in any
  // case.
  const std::string path = forward_slashes(saved_path(shot).as_text());
  const Json size = size_in_kilobytes(shot["fullBytesHost"].is_number() ? shot["fullBytesHost"] : shot["fullBytes"]);
  // Falls back to the full path, so that `safePath` is filled even when the agent names only one
  // file.
  const std::string safe_path = shot["safePath"].is_text() ? forward_slashes(shot["safePath"].as_text()) : path;
  const Json &width = shot["fullWidth"], &height = shot["fullHeight"];
  // Goes into the reply as JSON text under `output`, for callers that read only that.
  const Json output = Json::object({{"savedTo", path},
                                    {"sizeKB", size},
                                    {"fullPath", path},
                                    {"safePath", path},
                                    {"fullPathHost", path},
                                    {"safePathHost", path},
                                    {"fullWidth", width},
                                    {"fullHeight", height}});
  return Json::object({{"success", true},
                       {"savedTo", path},
                       {"sizeKB", size},
                       {"hwnd", hwnd},
                       {"fullPath", path},
                       {"safePath", safe_path},
                       {"fullPathHost", path},
                       {"safePathHost", path},
                       {"fullWidth", width},
                       {"fullHeight", height},
                       {"dimensions", Json::object({{"width", width}, {"height", height}})},
                       {"ownedPopupCount", shot["ownedPopupCount"]},
                       {"screenshots", shot["screenshots"]},
                       {"output", json_text(output)}});
}

Json capture_dialogs(HandlerContext& context) {
  Json shots = Json::array();
  for (const QtWindow& window : fusion_qt_windows(list_fusion_windows(context).windows)) {
    // Both sides must reach 50: a window of 300 by 40 is left out.
    if (!window.hwnd || window.rect.width < 50 || window.rect.height < 50) continue;
    const Json shot = capture(context, *window.hwnd).value_or_null();
    // A failed capture became null above and has no path, so it costs only its own entry and the
    // loop goes on.
    if (!saved_path(shot).is_text()) continue;
    shots.push_back(Json::object({{"type", "dialog"},
                                  {"title", window.title},
                                  {"hwnd", *window.hwnd},
                                  {"savedTo", forward_slashes(saved_path(shot).as_text())},
                                  {"sizeKB", size_in_kilobytes(shot["fullBytesHost"])}}));
  }
  return shots;
}

/// An absolute path of a picture on a drive: "C:\shots\a.png".
bool is_image_path(std::string_view text) {
  constexpr std::array<std::string_view, 4> kEndings = {".png", ".jpg", ".jpeg", ".webp"};
  // The length is tested first because the characters at 0 to 2 are read next.
  if (text.size() < 4 || !std::isalpha(static_cast<unsigned char>(text[0])) || text[1] != ':') return false;
  if (text[2] != '\\' && text[2] != '/') return false;
  // Five characters are enough for the longest endings, ".jpeg" and ".webp". The minimum matters
  // for a text of four, such as "C:\a", where subtracting 5 would wrap around.
  const std::string end = ascii_lower(text.substr(text.size() - std::min<std::size_t>(text.size(), 5)));
  return std::any_of(kEndings.begin(), kEndings.end(), [&](std::string_view ending) { return end.ends_with(ending); });
}

struct ImagePath {
  std::string path;
  std::string label;  // where in the answer it stands: "result.files[2]"
};

// Goes depth first, so the order of `found` is that of the answer and its front is the first path
// met. Paths are compared after their slashes are turned: "C:\a.png" and "C:/a.png" are one
// picture, and the label of the first stays.
void collect_image_paths(const Json& value, const std::string& label, int depth, std::vector<ImagePath>& found) {
  if (depth > kDeepestLevel) return;
  if (value.is_text() && is_image_path(value.as_text())) {
    const std::string path = forward_slashes(value.as_text());
    const auto is_same = [&](const ImagePath& other) { return other.path == path; };
    if (std::none_of(found.begin(), found.end(), is_same)) found.push_back({path, label});
  }
  for (std::size_t i = 0; i < value.items().size(); ++i)
    collect_image_paths(value[i], fill("{}[{}]", {label, std::to_string(i)}), depth + 1, found);
  // `output` and members with a leading underscore, such as `_hint`, are passed over. At the root
  // the label is empty, and the key then stands without a dot before it.
  for (const auto& [key, member] : value.members())
    if (key != "output" && !key.starts_with('_'))
      collect_image_paths(member, label.empty() ? key : label + "." + key, depth + 1, found);
}

}  // namespace

Json screenshot_fusion(const Json& args, HandlerContext& context) {
  if (!kelo_client_from_env())
    return plain_failure("Screenshot unavailable: the kelo loopback API is not available to this bridge.",
                         {{"_hint", kNoAgentHint}});
  std::int64_t hwnd = wanted_window(args);
  // 0 stands for "no window" throughout: first that the caller named none, and after this block
  // that Fusion has no main window. A list that couldn't be had returns its own error, so the
  // advice to start Fusion is given only when the list was there.
  if (hwnd == 0) {
    const FusionWindows fusion = fusion_windows(context);
    if (fusion.unavailable) return plain_failure(fill("Screenshot failed: {}", {*fusion.error}));
    hwnd = fusion.main.value_or(0);
  }
  if (hwnd == 0)
    return plain_failure(
        "Fusion 360 window not found (no window with 'Autodesk Fusion' in title).",
        {{"_hint", "Call fusion_start to start Fusion 360 and wait for the add-in to be ready, then retry."}});
  const KeloAnswer shot = capture(context, hwnd);
  if (!shot) return plain_failure(fill("Screenshot failed: {}", {kelo_error_text(shot.error())}), {{"hwnd", hwnd}});
  if (!saved_path(shot.value()).is_text())
    return plain_failure("kelo captured nothing for that window (no fullPath in the answer)", {{"hwnd", hwnd}});
  return capture_reply(shot.value(), hwnd);
}

Json screenshot_with_dialogs(HandlerContext& context, double settle_seconds) {
  sleep_secs(settle_seconds);
  // When this query fails, a modal dialog is taken to be the cause. The captures go on regardless,
  // since the agent makes them and not the add-in.
  const bool addin_works = addin_probe(context, "get_app_state", Json::object(), 6)["success"].is_true();
  const Json main = screenshot_fusion(context);
  Json shots = Json::array();
  // Without a main window the dialogs are still captured, and the error stands beside them in the
  // report. A main window and two dialogs make the message say 3.
  if (main["success"].is_true())
    shots.push_back(Json::object({{"type", "main_window"}, {"savedTo", main["savedTo"]}, {"sizeKB", main["sizeKB"]}}));
  for (const Json& dialog : capture_dialogs(context).items()) shots.push_back(dialog);

  const std::string message = fill(kCapturedHint, {std::to_string(shots.size())});
  Json report = Json::object({{"screenshots", shots}});
  if (!main["success"].is_true()) report.set("error", text_member(main, "error", "Screenshot failed"));
  report.set("message", addin_works ? message : "WARNING: A modal dialog is blocking Fusion. " + message);
  if (!addin_works) report.set("dialogBlocking", true);
  return report;
}

void screenshot_list(Json& reply) {
  std::vector<ImagePath> found;
  if (reply.is_object()) collect_image_paths(reply, "", 0, found);
  if (found.empty()) return;
  // An existing `fullPath` is kept, and `safePath` is then left alone too. Otherwise {"result":
  // {"files": ["C:\shots\a.png"]}} gets "C:/shots/a.png" under both keys.
  if (reply["fullPath"].is_null()) {
    reply.set("fullPath", found.front().path);
    if (reply["safePath"].is_null()) reply.set("safePath", found.front().path);
  }
  const Json::Array& listed = reply["screenshots"].items();
  // One entry with a `fullPath` is enough to keep the list as it is. Entries that have only
  // `savedTo`, as screenshot_with_dialogs makes them, don't count: the list is then built anew,
  // with labels such as "screenshots[0].savedTo".
  if (std::any_of(listed.begin(), listed.end(), [](const Json& shot) { return shot["fullPath"].is_text(); })) return;
  Json shots = Json::array();
  for (const ImagePath& image : found)
    shots.push_back(Json::object({{"fullPath", image.path}, {"safePath", image.path}, {"label", image.label}}));
  reply.set("screenshots", shots);
}
