/*
 * Clicks commands in Fusion's managed-library dropdown by their place on the screen, and answers
 * the Update prompt that may follow. A run first brings the meant library forward, then notes the
 * last alert and the dialogs already showing, and only then clicks, so that what appears later can
 * be put down to the command. The dropdown is known by its class, title and size, and a row by its
 * share of the height. Clicks are noted in the caller's steps, which also travel in the refusal
 * when the dropdown never opens.
 */
#include "bridge/managed_libraries/managed_menu.h"

#include <algorithm>
#include <vector>

#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"

namespace {

// `name` labels the step in the answer; `reason` is a template whose {} takes the service's name
// before it goes along with the click.
struct Command {
  std::string_view name, reason;
};
// In the order of ManagedCommand, which is that of the dropdown.
constexpr Command kCommands[] = {{"push", "Push changes to {}"},
                                 {"pull", "Pull changes from the managed library on {}"},
                                 {"link", "Link to a managed library on {}"},
                                 {"unlink", "Unlink from the managed library on {}"}};

constexpr const char* kNoMenuHint =
    "Almost always means a LIBRARY is not really in front - Fusion's API can report a library as active while an empty "
    "Untitled design holds the visible tab. Re-open the library, confirm the ribbon reads COMPONENT/DOCUMENT/MANAGE "
    "(not SOLID/SURFACE), then retry.";

// Anything but an integer gives false before as_int is reached. Both ends count: for a width, 200
// and 1400 still pass.
bool is_between(const Json& value, std::int64_t low, std::int64_t high) {
  return value.is_integer() && value.as_int() >= low && value.as_int() <= high;
}

// Class, title, visibility and size must all match: a window 1500 wide is passed over even with
// the right title. The class is compared literally, so a Fusion whose windows carry another class
// name would never seem to open its dropdown.
bool is_dropdown(const Json& window) {
  return window_class(window) == "Qt683QWindow" && window["title"] == Json("Fusion360") && window_is_visible(window) &&
         is_between(window["rect"]["width"], 200, 1400) && is_between(window["rect"]["height"], 60, 700);
}

/// The topmost, when there are several.
std::optional<Json> find_dropdown(HandlerContext& context) {
  std::vector<Json> found = fusion_windows(context).windows;
  std::erase_if(found, [](const Json& window) { return !is_dropdown(window); });
  // A lower z lies nearer the top: of 3 and 7, the window with 3 is taken.
  const auto top = std::ranges::min_element(found, {}, [](const Json& window) { return window["z"].as_int(99); });
  return top == found.end() ? std::nullopt : std::optional(*top);
}

std::optional<Json> wait_for_dropdown(HandlerContext& context) {
  // The time is checked before each look, so there is at least one look, and a slow listing of the
  // windows uses up part of the 6 seconds.
  for (const double deadline = now_secs() + 6; now_secs() <= deadline; sleep_secs(0.4))
    if (std::optional<Json> dropdown = find_dropdown(context)) return dropdown;
  return std::nullopt;
}

// Clicks the MANAGE tab, then the command group at one or two places, waiting for the dropdown
// after each. It either returns the dropdown's window or throws, so callers need no check for an
// empty result.
Json open_dropdown(HandlerContext& context, const FusionMainWindow& window, Json& steps) {
  steps.push_back(click_ui_point(context, window, RibbonPoint::manage_tab, "open the library editor's MANAGE tab"));
  // The group is clicked by its place in the ribbon, so the tab's own panels have to be showing by
  // then.
  sleep_secs(1.4);
  int attempt = 0;
  for (const RibbonPoint group : {RibbonPoint::group, RibbonPoint::group_alt}) {
    const std::string reason = fill("open the {} command group", {kManagedServiceLabel});
    steps.push_back(click_ui_point(context, window, group, reason));
    sleep_secs(1);
    if (std::optional<Json> dropdown = wait_for_dropdown(context)) return *std::move(dropdown);
    // Noted after each place that brought no dropdown, so the refusal below carries attempts 1 and
    // 2.
    steps.push_back(Json::object({{"step", "group_retry"}, {"attempt", ++attempt}}));
  }
  throw Refusal{Json::object({{"success", false},
                              {"errorCode", "libio_menu_missing"},
                              {"steps", steps},
                              {"error", fill("The {} dropdown did not open.", {kManagedServiceLabel})},
                              {"_hint", kNoMenuHint}})};
}

/// Overlays over the whole screen lie on top as well, but let clicks through: they are tool windows, or have no title.
bool is_overlay(const Json& window) {
  return window["kind"] == Json("toolwindow") || window["title"].as_text().empty();
}

// The right and bottom edges lie outside: with left 100 and width 50, x 149 is covered and 150 is
// not.
bool covers(const Json& window, std::int64_t x, std::int64_t y) {
  const Rect rect = rect_normalize(window["rect"]);
  return window_is_visible(window) && !window["minimized"].is_true() && x >= rect.left && x < rect.left + rect.width &&
         y >= rect.top && y < rect.top + rect.height;
}

/// The dropdown takes nothing but real clicks of the mouse, and those go to whatever lies on top.
void refuse_if_covered(HandlerContext& context, const Json& dropdown, std::int64_t x, std::int64_t y) {
  // Looks at the windows of the whole desktop, not just Fusion's. The dropdown is among them but
  // cannot refuse its own click, since its z is not below itself.
  for (const Json& window : list_desktop_windows(context).windows)
    if (covers(window, x, y) && !is_overlay(window) && window["z"].as_int(99) < dropdown["z"].as_int(99))
      refuse(
          "menu_covered",
          fill("The window {} lies over Fusion's dropdown, and would get the click.",
               {py_str_literal(window["title"].as_text())}),
          "fusion_foreground {reason} brings Fusion to the front; or let the user move that window. Then call again.");
}

// The button is found by `place` alone; `label` only names the answer in the click's reason and in
// the reply.
struct PromptButton {
  std::string_view label;
  double place;  // as a part of the dialog's width
};
constexpr PromptButton kMerge = {"Merge Latest Version", 0.396};
constexpr PromptButton kReplace = {"Replace Local Library", 0.689};
constexpr PromptButton kCancel = {"Cancel", 0.903};

// Any other word, even 'Merge' with a capital, becomes Cancel instead of picking a change. The
// reference points at a constant, so callers may keep it.
const PromptButton& prompt_button(std::string_view choice) {
  if (choice == "merge") return kMerge;
  return choice == "replace" ? kReplace : kCancel;
}

}  // namespace

bool managed_library_action(HandlerContext& context, const FusionMainWindow& window, ManagedCommand command,
                            Json& steps) {
  // The enum's value is used as the index of the row, so a new command means changing the enum,
  // kCommands and the 4 rows below together.
  const int row = static_cast<int>(command);
  const Json dropdown = open_dropdown(context, window, steps);
  const Rect menu = rect_normalize(dropdown["rect"]);
  const std::int64_t x = menu.left + menu.width / 2;
  // The middle of the row, with the menu cut into four equal ones: for top 300 and height 200,
  // unlink is row 3 and gives 300 + 3.5 * 200 / 4 = 475.
  const auto y =
      static_cast<std::int64_t>(static_cast<double>(menu.top) + (row + 0.5) * static_cast<double>(menu.height) / 4);
  refuse_if_covered(context, dropdown, x, y);
  const std::string reason = fill(kCommands[row].reason, {kManagedServiceName});
  const bool clicked =
      managed_click(context, "desktop_mouse_click", Json::object({{"x", x}, {"y", y}, {"reason", reason}}));
  steps.push_back(Json::object({{"step", kCommands[row].name},
                                {"at", Json::array({x, y})},
                                {"menuRect", Json::object({{"hwnd", dropdown["hwnd"]},
                                                           {"left", menu.left},
                                                           {"top", menu.top},
                                                           {"width", menu.width},
                                                           {"height", menu.height}})}}));
  // Gives Fusion time to react before the caller looks for dialogs and alerts.
  sleep_secs(2);
  return clicked;
}

ManagedRun run_managed_command(const Json& args, HandlerContext& context, ManagedCommand command, bool check_hub) {
  // A link without a name leaves the front document as it is, unless expectDocument says which one
  // is meant.
  const bool only_lists = command == ManagedCommand::link && trim(text_arg(args, "name")).empty();
  if (!only_lists || args.contains("expectDocument")) bring_meant_library(args, context);
  // Braces are evaluated from left to right: first the library is checked, then the last alert and
  // the open dialogs are noted, all before the click below. Noted after it, the command's own
  // alert or dialog would pass for an old one.
  ManagedRun run{context, require_in_hub(context, check_hub), last_alert_at(context), shown_dialogs(context)};
  run.clicked = managed_library_action(context, run.library.window, command, run.steps);
  return run;
}

std::optional<Json> answer_library_update_prompt(const ManagedRun& run, std::string_view choice) {
  HandlerContext& context = run.context;
  const PromptButton& button = prompt_button(choice);
  const std::optional<Json> prompt = window_by_title(context, "Update", 12, run.dialogs_before);
  if (!prompt) return std::nullopt;
  if (!click_in_rect(context, *prompt, button.place,
                     fill("answer Fusion's library Update prompt with {}", {button.label})))
    return Json::object({{"prompt", "Update"},
                         {"answered", false},
                         {"choice", button.label},
                         {"error", "Could not measure the Update dialog to answer it."}});
  sleep_secs(2);
  // The dialog's going away is what counts as the answer: a click that missed its button leaves
  // the dialog open, and `answered` is false.
  const bool closed = wait_window_gone(context, "Update", 20, run.dialogs_before);
  return Json::object({{"prompt", "Update"}, {"choice", button.label}, {"answered", closed}, {"dialogClosed", closed}});
}
