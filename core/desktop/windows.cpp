/*
 * Fetches window records from the agent and works out which are Fusion's, which of those is the
 * main window and which is a dialog over it. Both kinds of listing go through list_windows, which
 * turns a failure into the list's error and, after repeated time-outs, answers for a while from
 * the silence kept in DesktopState. fusion_windows chooses by program name from the desktop's
 * list, whereas list_fusion_windows asks by process id and filters what comes back. window_state
 * needs both when a record doesn't name its program.
 */
#include "core/desktop/windows.h"

#include <algorithm>
#include <array>

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/desktop_state.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr double kListSeconds = 10;
constexpr double kSilenceSeconds = 10;

/// Fusion, its launcher and its sign-in: the programs whose windows make up the application.
constexpr std::array<std::string_view, 3> kFusionPrograms = {"Fusion360.exe", "FusionLauncher.exe",
                                                             "AdskIdentityManager.exe"};
// These count as Fusion's in window_belongs_to_fusion, but not in fusion_window_is_fusion, so a
// crash report can't be taken for the main window or its popup.
constexpr std::array<std::string_view, 2> kCrashReporters = {"Fusion360Helper.exe", "senddmp.exe"};

// Ignores case, as Windows does in file names.
bool is_one_of(std::string_view image, const auto& programs) {
  return std::any_of(programs.begin(), programs.end(),
                     [&](std::string_view program) { return ascii_iequals(program, image); });
}

const Json& windows_of(const Json& answer) {
  // The list may stand at the top or under "data". The result refers into the answer, which must
  // outlive it, and may not be an array: list_windows checks that.
  return answer["windows"].is_array() ? answer["windows"] : answer["data"]["windows"];
}

/// One verb asks for the windows a dozen times: it doesn't wait each time for an agent that hangs.
std::optional<std::string> why_agent_is_not_asked(HandlerContext& context) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  return now_secs() < state.agent_silence.until ? std::optional(state.agent_silence.problem) : std::nullopt;
}

/// It may be slow once.
void note_whether_agent_hangs(HandlerContext& context, const KeloAnswer& answer) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  DesktopState::Silence& silence = state.agent_silence;
  // Only time-outs in a row count: an answer, or an error of another kind, starts again at 0.
  silence.time_outs = !answer && answer.error().timed_out ? silence.time_outs + 1 : 0;
  // The first time-out changes nothing but the count. The second starts 10 seconds of silence, and
  // the count is kept, so that after the silence a single further time-out, the third, renews it
  // at once.
  if (silence.time_outs > 1)
    silence = {silence.time_outs, now_secs() + kSilenceSeconds, kelo_error_text(answer.error())};
}

WindowList list_windows(HandlerContext& context, std::string_view verb, const Json& args) {
  if (auto problem = why_agent_is_not_asked(context)) return {{}, std::move(problem)};
  const KeloAnswer answer = kelo_post(verb, args, context.caller(), kListSeconds);
  note_whether_agent_hangs(context, answer);
  if (!answer) return {{}, kelo_error_text(answer.error())};
  const Json& windows = windows_of(answer.value());
  // An answer without a list is an error too, or callers would take it for a desktop without
  // windows.
  if (!windows.is_array()) return {{}, text_member(answer.value(), "error", "the answer holds no list of windows")};
  return {windows.items(), std::nullopt};
}

const Json* find_window(const std::vector<Json>& windows, std::int64_t hwnd) {
  const auto found =
      std::find_if(windows.begin(), windows.end(), [&](const Json& window) { return window_handle(window) == hwnd; });
  // Points into the given vector, so it holds only as long as that is neither changed nor
  // destroyed.
  return found == windows.end() ? nullptr : &*found;
}

bool names_its_program(const Json& window) { return window["pid"].is_integer() || !window["image"].as_text().empty(); }

/// Whether a record belongs to what the user sees as Fusion. A minimised tool window doesn't.
bool fusion_window_is_fusion(const Json& window) {
  // A minimised window counts only if its kind is "normal"; one that isn't reported as minimised
  // counts whatever its kind.
  return is_one_of(window["image"].as_text(), kFusionPrograms) &&
         (!window["minimized"].is_true() || window["kind"] == Json("normal"));
}

/// This program shows a panel in Fusion, too.
bool window_not_ours(const Json& window) { return !ascii_iequals(trim(window["title"].as_text()), "Zurn"); }

std::int64_t window_area(const Json& window) {
  return window["rect"]["width"].as_int() * window["rect"]["height"].as_int();
}

/// The largest window that passes the test, the later one of two equally large.
const Json* largest(const std::vector<Json>& windows, bool (*passes)(const Json&)) {
  const Json* best = nullptr;
  for (const Json& window : windows)
    if (passes(window) && (!best || window_area(window) >= window_area(*best))) best = &window;
  return best;
}

bool popup_is_dialog_sized(double main_height, std::int64_t main_area, const Json& window) {
  if (window["kind"] == Json("toolwindow") || window["className"].as_text().ends_with("ToolSaveBits")) return false;
  const auto width = static_cast<double>(window["rect"]["width"].as_int());
  const auto height = static_cast<double>(window["rect"]["height"].as_int());
  // Wide, not too small, and clearly smaller than the main window. With a main window of 1920 by
  // 1040 the height may reach 624: 600 by 400 passes, since 1.3 * 400 = 520, but 500 by 400 is too
  // narrow.
  return width >= 480 && height >= 180 && width >= 1.3 * height && height <= 0.6 * main_height &&
         width * height <= 0.85 * static_cast<double>(main_area);
}

bool has_owner(const Json& window) { return window["owner"].as_int() != 0; }

std::optional<Json> find_popup(const std::vector<Json>& windows, const Json& main) {
  // The lower limit of 1 covers a main window without a size. No popup is found then, as 0.6 * 1
  // is far below the 180 that a dialog needs.
  const std::int64_t area = std::max<std::int64_t>(window_area(main), 1);
  const double height = std::max(main["rect"]["height"].as_double(), 1.0);
  // An agent that reports no owners at all leaves only the size to go by.
  const bool owners_known = std::any_of(windows.begin(), windows.end(), has_owner);
  // The first match in the agent's order wins, not the largest. Once a single window has an owner,
  // those without one are ruled out.
  for (const Json& window : windows)
    if (!(window["hwnd"] == main["hwnd"]) && (!owners_known || has_owner(window)) &&
        popup_is_dialog_sized(height, area, window))
      return window;
  return std::nullopt;
}

bool shows_sign_in(std::string_view main_title) {
  // The title is lowered first, so the phrases below must be in lower case.
  const std::string title = lower(main_title);
  return contains(title, "signing in") || contains(title, "welcome to fusion") ||
         (contains(title, "sign in - autodesk") && contains(title, "fusion"));
}

}  // namespace

Json Rect::to_json() const {
  return Json::object({{"left", left},
                       {"top", top},
                       {"right", left + width},
                       {"bottom", top + height},
                       {"width", width},
                       {"height", height}});
}

Rect rect_normalize(const Json& rect) {
  if (rect.is_array()) {
    // An array of another length gives a rectangle of zeros.
    if (rect.size() != 4) return {};
    const std::int64_t left = rect[0].as_int(), top = rect[1].as_int();
    return {left, top, rect[2].as_int() - left, rect[3].as_int() - top};
  }
  const std::int64_t left = rect["left"].as_int(rect["x"].as_int()), top = rect["top"].as_int(rect["y"].as_int());
  // A given width or height wins over right or bottom. With x 100 and right 400 the width is 300;
  // with neither width nor right it is 0, because right then defaults to left.
  return {left, top, rect["width"].as_int(rect["right"].as_int(left) - left),
          rect["height"].as_int(rect["bottom"].as_int(top) - top)};
}

// Screens to the left of the primary one have negative coordinates too, so the limit lies far
// beyond them.
bool rect_is_minimised(const Rect& rect) { return rect.left <= -30000; }

std::optional<std::int64_t> window_handle(const Json& window) {
  const std::int64_t hwnd = window["hwnd"].as_int();
  return hwnd == 0 ? std::nullopt : std::optional(hwnd);
}

std::string window_class(const Json& window) {
  return window["className"].is_text() ? window["className"].as_text() : window["class"].as_text();
}

bool window_is_visible(const Json& window) { return !window["visible"].is_false(); }

bool window_belongs_to_fusion(const Json& window, const std::vector<std::uint32_t>& fusion_pids, bool listed_by_pids) {
  if (!names_its_program(window)) return listed_by_pids;
  const std::string& image = window["image"].as_text();
  // A missing pid becomes -1, which equals no process id, so that only the image decides.
  return std::find(fusion_pids.begin(), fusion_pids.end(), window["pid"].as_int(-1)) != fusion_pids.end() ||
         is_one_of(image, kFusionPrograms) || is_one_of(image, kCrashReporters);
}

WindowList list_desktop_windows(HandlerContext& context) {
  return list_windows(context, "desktop_list_windows", Json::object());
}

WindowList list_fusion_windows(HandlerContext& context, WindowSearch search) {
  // Asked for anew: the request may have started or ended Fusion since it began.
  const std::vector<std::uint32_t> pids = context.host().fusion_pids();
  // Without a running Fusion there are no ids to ask for, so the whole desktop is listed. Records
  // that name no program are then dropped below, as nothing ties them to Fusion.
  const bool by_pids = search == WindowSearch::fusion_processes && !pids.empty();
  WindowList list =
      list_windows(context, "desktop_enum_windows", by_pids ? Json::object({{"pids", Json(pids)}}) : Json::object());
  std::erase_if(list.windows, [&](const Json& window) { return !window_belongs_to_fusion(window, pids, by_pids); });
  return list;
}

WindowState window_state(HandlerContext& context, std::int64_t hwnd) {
  const WindowList desktop = list_desktop_windows(context);
  // Kept apart from "gone": an agent that doesn't answer is no proof that the window has closed.
  if (desktop.error) return WindowState::unknown;
  const Json* window = find_window(desktop.windows, hwnd);
  if (!window || !window_is_visible(*window)) return WindowState::gone;
  if (names_its_program(*window))
    return window_belongs_to_fusion(*window, context.host().fusion_pids(), false) ? WindowState::open
                                                                                  : WindowState::foreign;
  // The record names no program, so a second list, asked for by process id, has to settle it. If
  // no Fusion runs, the window comes out as foreign.
  const WindowList fusions = list_fusion_windows(context);
  if (fusions.error) return WindowState::unknown;
  return find_window(fusions.windows, hwnd) ? WindowState::open : WindowState::foreign;
}

bool click_control(HandlerContext& context, std::int64_t hwnd, std::string_view name, double timeout_seconds) {
  const Json args = Json::object({{"hwnd", hwnd}, {"name", name}});
  const Json answer = kelo_do("desktop_ui_click", args, context.caller(), timeout_seconds).value_or_null();
  return answer["invoked"].is_true() || answer["success"].is_true();
}

bool request_close(HandlerContext& context, std::int64_t hwnd, double timeout_seconds) {
  // Tells how the request went, not whether the window has closed; a caller who must know that can
  // ask window_state.
  return bool(kelo_do("desktop_close_window", Json::object({{"hwnd", hwnd}}), context.caller(), timeout_seconds));
}

FusionWindows fusion_windows(HandlerContext& context) {
  const WindowList desktop = list_desktop_windows(context);
  if (!desktop.error) return fusion_windows_in(desktop.windows);
  FusionWindows none;
  none.error = desktop.error;
  none.unavailable = true;
  return none;
}

FusionWindows fusion_windows_in(const std::vector<Json>& desktop) {
  FusionWindows found;
  std::copy_if(desktop.begin(), desktop.end(), std::back_inserter(found.windows), fusion_window_is_fusion);
  // A window with a document's title goes before a larger one without: 800 by 600 titled "Amp v3*
  // - Autodesk Fusion" beats an untitled 1920 by 1080. The pointer refers into found.windows,
  // which mustn't change from here on.
  const Json* main = largest(found.windows, fusion_window_titled);
  // Without such a title, as while signing in, the largest window other than this program's own
  // panel stands in.
  if (!main) main = largest(found.windows, window_not_ours);
  if (!main) return found;
  found.main = window_handle(*main);
  if ((*main)["title"].is_text()) found.main_title = (*main)["title"].as_text();
  found.signing_in = shows_sign_in((*main)["title"].as_text());
  found.popup = find_popup(found.windows, *main);
  return found;
}

Json main_window(const FusionWindows& fusion) {
  // Only the handle is kept in FusionWindows, so the record is looked up again; a main window
  // without a handle gives null here.
  const Json* main = fusion.main ? find_window(fusion.windows, *fusion.main) : nullptr;
  return main ? *main : Json();
}

bool fusion_window_titled(const Json& window) { return contains(window["title"].as_text(), "Autodesk Fusion"); }

std::vector<QtWindow> fusion_qt_windows(const std::vector<Json>& windows) {
  std::vector<QtWindow> found;
  for (const Json& window : windows) {
    const std::string& title = window["title"].as_text();
    // Normalised because list_fusion_windows gives arrays and the desktop's list may give objects;
    // the size test below works with both.
    QtWindow qt{window_handle(window), title, window_class(window), rect_normalize(window["rect"]),
                window["pid"].as_int()};
    if (!window_is_visible(window) || !contains(qt.class_name, "Qt")) continue;
    if (fusion_window_titled(window) || !window_not_ours(window) || contains(title, "QTView")) continue;
    const bool dialog_shaped = qt.rect.width >= qt.rect.height && qt.rect.width >= 400 && qt.rect.height >= 300;
    // Only classes with "Tool" in their name are measured: 500 by 350 stays, 500 by 250 goes.
    // Other Qt windows stay at any size.
    if (contains(qt.class_name, "Tool") && !dialog_shaped) continue;
    found.push_back(std::move(qt));
  }
  return found;
}

std::optional<std::int64_t> find_visible_window_by_title(const std::vector<Json>& windows, std::string_view text) {
  for (const Json& window : windows)
    if (window_is_visible(window) && contains(window["title"].as_text(), text)) return window_handle(window);
  return std::nullopt;
}
