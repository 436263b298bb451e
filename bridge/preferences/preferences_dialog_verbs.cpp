// Verbs that work Fusion's Preferences dialog by sight: most of its pages don't
// appear in the UI Automation tree, so clicks go to places in a screenshot. What
// was changed there is kept only when the dialog is closed with Apply and OK.

#include <algorithm>
#include <array>
#include <vector>

#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/channels/mcp_client.h"
#include "core/desktop/desktop_state.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/probes.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kNoAgent = "kelo loopback unavailable";
constexpr const char* kStatusVerb = "fusion_get_preferences";
constexpr const char* kUnknownSectionHint =
    "Pass one of knownSections, or omit `section` and click the returned shotId yourself with desktop_click "
    "{space:'image'}.";
constexpr const char* kOpenHint =
    "Preferences is OPEN and showing this section. LOOK at the screenshot, then click any control with desktop_click "
    "{space:'image', shotId, x, y, hwnd}. ⛔ Nothing is saved until you call fusion_prefs_close {save:true} "
    "(Apply+OK) - killing or restarting Fusion first DISCARDS the change. Child sections under General are lazily "
    "rendered and absent from the UIA tree, which is why this verb hands you an image to click rather than control "
    "names.";
constexpr const char* kSavedHint =
    "Applied and closed. Some settings (the MCP server is one) only take effect once saved this way.";
constexpr const char* kStillOpenHint =
    "Count nothing as saved. fusion_prefs_open shows the dialog as it is now; then call fusion_prefs_close again.";

/// A place in the dialog's screenshot, as fractions of its width and height.
struct Place {
  // Fractions fit a screenshot of any size; prefs_dialog_click turns them into pixels.
  double x, y;
};

// The three buttons stand in one row, so only x differs. These places hold for one layout of the
// dialog and must be measured again if Fusion moves its buttons.
constexpr Place kApply = {0.839, 0.948}, kOk = {0.894, 0.948}, kCancel = {0.951, 0.948};
constexpr Place kMcpSwitch = {0.35, 0.2};  // on the page "api"
// Where the arrow stands that unfolds a page's children; y is taken from the parent's row.
constexpr double kExpanderX = 0.029;
// Each look comes after a wait of three seconds, so the dialog has about twelve seconds to appear.
constexpr int kLooksForDialog = 4;

// The key is in lower case, because handle_prefs_open lowers the section before the lookup. An
// empty parent marks a top page; a child's place counts only once its parent is unfolded.
struct Page {
  std::string_view key;
  std::string_view parent;
  Place place;
};

// The 11 must match the rows. A spare element would have an empty key, and find_page would then
// return it as the parent of every top page.
constexpr std::array<Page, 11> kPages = {{
    {"general", "", {0.071, 0.092}},
    {"api", "general", {0.071, 0.135}},
    {"design", "general", {0.071, 0.179}},
    {"manufacture", "general", {0.071, 0.222}},
    {"electronics", "general", {0.071, 0.265}},
    {"render", "general", {0.071, 0.31}},
    {"drawing", "general", {0.071, 0.353}},
    {"material", "", {0.071, 0.483}},
    {"graphics", "", {0.071, 0.527}},
    {"network", "", {0.071, 0.57}},
    {"preview features", "", {0.071, 0.744}},
}};

// Answers null for an unknown key and also for an empty one, by which show_page recognises a page
// without a parent. The pointer leads into the constant table, so it stays valid.
const Page* find_page(std::string_view key) {
  const auto found = std::find_if(kPages.begin(), kPages.end(), [&](const Page& page) { return page.key == key; });
  return found == kPages.end() ? nullptr : &*found;
}

Json known_sections() {
  Json keys = Json::array();
  for (const Page& page : kPages) keys.push_back(page.key);
  return keys;
}

// The dialog

std::int64_t own_preferences(HandlerContext& context) {
  // The desktop state belongs to the program, not to this call, so the handle is read and written
  // under its mutex.
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  return state.preferences;
}

void note_own_preferences(HandlerContext& context, std::int64_t hwnd) {
  DesktopState& state = *context.program().desktop;
  const std::lock_guard lock(state.mutex);
  state.preferences = hwnd;
}

// At most one field is set. With all three empty, Fusion's windows could be listed but the dialog
// wasn't among them.
struct DialogSearch {
  std::optional<std::int64_t> hwnd;
  std::optional<std::string> error;  // Fusion's windows can't be seen
  Json refusal = {};                 // Fusion wasn't asked for it
};

/// The dialog that the program opened itself, whatever language its title is in; the user's is known in English only.
DialogSearch find_preferences_window(HandlerContext& context) {
  const WindowList list = list_fusion_windows(context);
  const std::int64_t own = own_preferences(context);
  // Hidden windows are passed over, so a dialog that was closed but still exists as a window
  // doesn't count as open.
  for (const Json& window : list.windows)
    if (window_is_visible(window) && (window_handle(window) == own || trim(window["title"].as_text()) == "Preferences"))
      return {window_handle(window), std::nullopt};
  // Carries the listing's error along, so that callers can tell "not open" from "can't be seen".
  return {std::nullopt, list.error};
}

Json cannot_see(const std::string& why) { return plain_failure("Fusion's windows can't be seen: " + why); }

Json users_preferences() {
  return failure("preferences_open", "Fusion's Preferences are open, and the user is at them.",
                 "Wait until the user has closed them, then call again.", {{"whose", "user"}});
}

// Clicks are measured in the screenshot that shot_id names, so id, width and height belong
// together and must come from the same answer.
struct PrefsShot {
  Json shot_id;
  double width, height;
  Json screenshot;
};

PrefsShot prefs_dialog_shot(HandlerContext& context, std::int64_t hwnd) {
  const Json window = Json::object({{"hwnd", hwnd}});
  // A screenshot that fails gives null here: shot_id is then null too, and the size falls back to
  // 1400 by 836.
  const Json answer = kelo_post("desktop_screenshot_window", window, context.caller(), 45).value_or_null();
  const Json& map = answer["coordMap"];
  return {map["shotId"], map["image"]["w"].as_double(1400), map["image"]["h"].as_double(836),
          answer["localSafePath"].is_null() ? answer["safePath"] : answer["localSafePath"]};
}

/// Whether the agent made the click; what it hit shows in the next screenshot.
bool prefs_dialog_click(HandlerContext& context, std::int64_t hwnd, const PrefsShot& shot, Place place) {
  // In an image of 1400 by 836, OK at (0.894, 0.948) becomes the pixel (1251, 792), since the cast
  // drops the fraction.
  const Json click = Json::object({{"space", "image"},
                                   {"shotId", shot.shot_id},
                                   {"hwnd", hwnd},
                                   {"x", static_cast<std::int64_t>(place.x * shot.width)},
                                   {"y", static_cast<std::int64_t>(place.y * shot.height)}});
  const auto made = static_cast<bool>(kelo_do("desktop_click", click, context.caller(), 30));
  // Gives the dialog time to react before the next screenshot or search looks at it.
  sleep_secs(2);
  return made;
}

/// By the window that comes up: its title is in the user's language.
DialogSearch open_dialog(HandlerContext& context) {
  // Listed before the command is sent, since the dialog is recognised as the window that wasn't
  // there before.
  const std::vector<QtWindow> before = fusion_qt_windows(list_fusion_windows(context).windows);
  // The caption is just a notice on the screen, so its outcome is ignored.
  const Json caption =
      Json::object({{"text", "Zurn: opening Fusion preferences"}, {"id", "velquin-foreground"}, {"expiresInMs", 2500}});
  (void)kelo_post("desktop_caption", caption, context.caller(), 15);
  const Json asked =
      context.addin("execute_text_command", Json::object({{"command", "Commands.Start PreferencesCommand"}}));
  // The command didn't run, so no dialog will come: the add-in's answer is handed on without
  // waiting.
  if (asked["commandRan"].is_false()) return {std::nullopt, std::nullopt, asked};
  WindowList after;
  for (int look = 0; look < kLooksForDialog; ++look) {
    sleep_secs(3);
    after = list_fusion_windows(context);
    for (const QtWindow& window : fusion_qt_windows(after.windows)) {
      // A window without a handle can't be clicked, and one from the first listing was there
      // before the command.
      if (!window.hwnd || std::ranges::count(before, window.hwnd, &QtWindow::hwnd) > 0) continue;
      // Noted at once, so that later searches find the dialog by its handle and not by an English
      // title.
      note_own_preferences(context, *window.hwnd);
      return {window.hwnd, std::nullopt};
    }
  }
  // The error of the last look alone counts; an earlier look that failed may have been made good
  // since.
  return {std::nullopt, after.error};
}

/// False when a click wasn't made.
bool show_page(HandlerContext& context, std::int64_t hwnd, const Page& page, Json& steps) {
  // A child page takes two clicks. For "design" the first goes to (0.029, 0.092), the arrow in the
  // row of "general", and the second to (0.071, 0.179). A top page such as "network" takes only
  // the second.
  PrefsShot shot = prefs_dialog_shot(context, hwnd);
  if (const Page* parent = find_page(page.parent)) {
    if (!prefs_dialog_click(context, hwnd, shot, {kExpanderX, parent->place.y})) return false;
    steps.push_back(fill("expanded {}", {parent->key}));
    // Unfolding changes what the dialog shows, so the next click needs a new screenshot.
    shot = prefs_dialog_shot(context, hwnd);
  }
  if (!prefs_dialog_click(context, hwnd, shot, page.place)) return false;
  // Steps are noted only after their click was made, so a failed answer tells how far it got.
  steps.push_back(fill("selected {}", {page.key}));
  return true;
}

// Verbs

Json handle_prefs_open(const Json& args, HandlerContext& context) {
  if (!fusion_is_running(context)) return plain_failure("Fusion is not running.", {{"_hint", "fusion_start first."}});
  // Checked before the dialog is touched: without the agent there would be neither a screenshot
  // nor a click, and the dialog would be left open.
  if (!kelo_client_from_env()) return plain_failure(kNoAgent);
  const std::string section = lower(trim(text_arg(args, "section")));
  Json steps = Json::array();
  // A dialog that is already open is used again, and Fusion is asked only when none was found.
  DialogSearch dialog = find_preferences_window(context);
  if (!dialog.hwnd) {
    dialog = open_dialog(context);
    steps.push_back("opened Preferences");
  }
  // The order matters: a refusal or an error also comes without a handle, and would otherwise be
  // reported as a dialog that did not open.
  if (dialog.refusal.is_object()) return dialog.refusal;
  if (dialog.error) return cannot_see(*dialog.error);
  if (!dialog.hwnd) return plain_failure("Preferences dialog did not open.", {{"steps", steps}});
  // Holds for a dialog found open as well as for a new one: nothing is clicked in one that the
  // user opened.
  if (is_users_own_dialog(context, *dialog.hwnd)) return users_preferences();

  // Without a section nothing is clicked, and the dialog is shown as it stands.
  if (!section.empty()) {
    const Page* page = find_page(section);
    if (!page)
      return plain_failure(fill("Unknown section {}.", {py_str_literal(section)}),
                           {{"knownSections", known_sections()}, {"_hint", kUnknownSectionHint}});
    if (!show_page(context, *dialog.hwnd, *page, steps))
      return plain_failure(
          fill("Preferences is open, but the desktop agent did not click the section {}.", {section}),
          {{"steps", steps}, {"_hint", "Call fusion_prefs_open again, or fusion_prefs_close {save:false}."}});
  }
  // Taken after the page was chosen, so that the caller's clicks are measured in what is showing
  // now.
  const PrefsShot shot = prefs_dialog_shot(context, *dialog.hwnd);
  return success({{"hwnd", *dialog.hwnd},
                  {"section", section.empty() ? "general" : section},
                  {"shotId", shot.shot_id},
                  {"imageWidth", shot.width},
                  {"imageHeight", shot.height},
                  {"screenshot", shot.screenshot},
                  {"steps", steps},
                  {"knownSections", known_sections()},
                  {"_hint", kOpenHint},
                  {"statusVerb", kStatusVerb}});
}

Json handle_prefs_close(const Json& args, HandlerContext& context) {
  // Only an explicit false cancels; a missing `save` or any other value saves.
  const bool save = !args["save"].is_false();
  if (!kelo_client_from_env()) return plain_failure(kNoAgent);
  const DialogSearch dialog = find_preferences_window(context);
  if (dialog.error) return cannot_see(*dialog.error);
  // A dialog that isn't there counts as success, with closed false, so the verb can be called
  // again without harm.
  if (!dialog.hwnd) return success({{"closed", false}, {"_hint", "Preferences was not open; nothing to do."}});
  if (is_users_own_dialog(context, *dialog.hwnd)) return users_preferences();

  // One screenshot serves both clicks, since the buttons keep their places between Apply and OK.
  const PrefsShot shot = prefs_dialog_shot(context, *dialog.hwnd);
  if (save) prefs_dialog_click(context, *dialog.hwnd, shot, kApply);
  prefs_dialog_click(context, *dialog.hwnd, shot, save ? kOk : kCancel);
  // Only the dialog's going shows that a click has landed.
  const DialogSearch after = find_preferences_window(context);
  // Windows that can't be listed count as not closed, so that nothing is reported as saved on a
  // guess.
  if (after.hwnd || after.error)
    return plain_failure(
        after.error ? "Whether Preferences closed is unknown. Fusion's windows can't be seen: " + *after.error
                    : fill("Preferences is still open: the click on {} did not land.", {save ? "OK" : "Cancel"}),
        {{"closed", false}, {"saved", false}, {"_hint", kStillOpenHint}, {"statusVerb", kStatusVerb}});
  return success({{"closed", true},
                  {"saved", save},
                  {"narrate", save ? "Saved your Fusion preferences." : "Closed preferences without saving."},
                  {"_hint", save ? kSavedHint : "Cancelled; nothing was changed."},
                  {"statusVerb", kStatusVerb}});
}

// Looks up to ten times, a second apart, as the server may need a moment to start after the dialog
// has closed.
bool wait_for_mcp(HandlerContext& context) {
  for (int look = 0; look < 10; ++look, sleep_secs(1))
    if (mcp_is_on(context)) return true;
  return false;
}

/// The switch turns the server over, so it is touched only while the server is off.
Json mcp_enable(const Json&, HandlerContext& context) {
  const std::string& address = context.addresses().fusion_mcp;
  // Already on: answered without opening the dialog, with mutated false.
  if (mcp_is_on(context)) return success({{"mutated", false}, {"on", true}, {"address", address}});
  // Stops at any open Preferences, even those that the program opened itself, because the OK click
  // at the end would save whatever is pending there.
  if (find_preferences_window(context).hwnd)
    return failure("preferences_open", "Fusion's Preferences are open: saving them would keep what was changed there.",
                   "Let the user finish, or close them with fusion_prefs_close, then call again.");
  const Json opened = handle_prefs_open(Json::object({{"section", "api"}}), context);
  if (!opened["success"].is_true()) return opened;
  // Rebuilt from the reply, so the click is measured in the screenshot taken after the page "api"
  // was chosen. The picture itself stays empty, as a click doesn't need it.
  const PrefsShot shot = {opened["shotId"], opened["imageWidth"].as_double(), opened["imageHeight"].as_double(), {}};
  prefs_dialog_click(context, opened["hwnd"].as_int(), shot, kMcpSwitch);
  // Empty arguments mean `save` is missing, and so Apply and OK are clicked; the switch takes
  // effect only that way.
  const Json closed = handle_prefs_close(Json::object(), context);
  if (!closed["success"].is_true()) return closed;
  // Whether the click on the switch was made isn't checked above. The server's answer decides, and
  // without one the verb reports mcp_not_on.
  if (wait_for_mcp(context)) return success({{"mutated", true}, {"on", true}, {"address", address}});
  return failure("mcp_not_on", "The switch was pressed, but Fusion's MCP server does not answer at " + address + ".",
                 "fusion_prefs_open {section:'api'} shows the switch: look whether it is on now.");
}

}  // namespace

VerbTable preferences_dialog_verbs() {
  return {
      {.name = "mcp_enable", .handler = mcp_enable},
      {.name = "prefs_close", .handler = handle_prefs_close},
      {.name = "prefs_open", .handler = handle_prefs_open},
  };
}
