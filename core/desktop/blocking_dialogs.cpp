/*
 * Reads Fusion's windows and turns those that look like dialogs into Json records of their texts,
 * buttons and owner. In detect_blocking_dialogs one window list serves both the native file
 * dialogs and the Qt windows, and the latter are matched by handle with what list_dialogs knows of
 * them. certain_dialogs repeats that reading and filters the result. The remaining public
 * functions work only on records that they are given, so these must be fresh enough for the
 * caller's purpose.
 */
#include "core/desktop/blocking_dialogs.h"

#include <algorithm>

#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/windows.h"

namespace {

constexpr const char* kUnknown = "unknown";
constexpr const char* kFileDialog = "file_dialog";
constexpr const char* kFileDialogResolution =
    "a native Windows Open/Save dialog (left by a dialog-driven import or a manual action): cancelled safely with "
    "WM_CLOSE, nothing is saved or discarded";
constexpr const char* kUser = "user";
constexpr std::size_t kFileDialogTexts = 12;
constexpr std::size_t kFileDialogLength = 300;
constexpr std::size_t kDialogLength = 600;

constexpr const char* kUsersError =
    "'{}' cannot run now: the user has a dialog open in Fusion ({}), and Fusion does nothing else until it is closed. "
    "It is theirs, so nothing was touched.";
constexpr const char* kUsersHint =
    "Wait, and call again: the verb runs as soon as the user has closed the dialog. Tell them what you are waiting for "
    "if it takes long. Only if they ask you to answer it: fusion_click_fusion {hwnd, name: \"<button>\"}. A dialog "
    "that nobody touches for ten minutes is closed with Cancel.";

struct DialogContent {
  std::vector<std::string> texts;
  std::vector<std::string> buttons;
};

// Names are trimmed, and a control whose name is then empty is skipped. Whatever isn't a button
// counts as text. Without a handle both lists stay empty.
DialogContent read_content(HandlerContext& context, std::optional<std::int64_t> hwnd) {
  DialogContent content;
  if (!hwnd) return content;
  for (const Json& control : read_controls(context, *hwnd)) {
    const std::string name(trim(control["name"].as_text()));
    if (name.empty()) continue;
    if (control_is_button(control))
      content.buttons.push_back(name);
    else
      content.texts.push_back(name);
  }
  return content;
}

Json describe(HandlerContext& context, std::optional<std::int64_t> hwnd, const Json& title, std::string_view category,
              const Json& resolution, const DialogContent& content, std::size_t length) {
  // A missing handle is written as 0. The texts are joined before they are cut, so `length` limits
  // the whole text and not each part.
  return Json::object({{"hwnd", hwnd.value_or(0)},
                       {"title", title},
                       {"category", category},
                       {"resolution", resolution},
                       {"text", first_chars(join(content.texts, " "), length)},
                       {"buttons", content.buttons},
                       {"whose", owner_name(dialog_owner(context, hwnd.value_or(0)))}});
}

Json describe_file_dialog(HandlerContext& context, const Json& window) {
  const std::optional<std::int64_t> hwnd = window_handle(window);
  DialogContent content = read_content(context, hwnd);
  // The minimum keeps resize from filling up a shorter list with empty texts: 5 texts stay 5, and
  // 40 become 12.
  content.texts.resize(std::min(content.texts.size(), kFileDialogTexts));  // the rest are file names
  return describe(context, hwnd, window["title"], kFileDialog, kFileDialogResolution, content, kFileDialogLength);
}

/// Fusion's own workspace is drawn with Qt as well.
bool is_workspace(const DialogContent& content) {
  // A window with even one named button is never taken for the workspace, whatever its texts say.
  // One without any texts isn't either, since any_of is false for an empty list.
  return content.buttons.empty() && std::any_of(content.texts.begin(), content.texts.end(), [](const auto& text) {
           return contains(text, "QTView") || contains(text, "ToolbarFramework");
         });
}

Json describe_dialog(HandlerContext& context, const QtWindow& window, const ClassifiedWindow* known,
                     const DialogContent& content) {
  // `known` is null for a Qt window that list_dialogs didn't return. It is still reported, as
  // "unknown" and with a null resolution.
  Json dialog = describe(context, window.hwnd, window.title, known ? known->category : kUnknown,
                         known ? Json(known->resolution) : Json(), content, kDialogLength);
  // Set only when it is known, so a reader can tell a plain no from a missing answer.
  if (known && known->closable) dialog.set("closable", *known->closable);
  if (known && !known->not_closable_why.empty()) dialog.set("notClosableWhy", known->not_closable_why);
  return dialog;
}

}  // namespace

std::vector<Json> detect_blocking_dialogs(HandlerContext& context, std::optional<std::string>* problem) {
  const WindowList list = list_fusion_windows(context);
  // Written on success too, so that an earlier problem in the caller's variable doesn't outlive
  // this call.
  if (problem) *problem = list.error;
  note_dialogs(context, list);
  std::vector<Json> dialogs;
  for (const Json& window : list_win32_dialogs(list.windows)) dialogs.push_back(describe_file_dialog(context, window));

  const std::vector<ClassifiedWindow> classified = list_dialogs(context, list.windows);
  for (const QtWindow& window : fusion_qt_windows(list.windows)) {
    const DialogContent content = read_content(context, window.hwnd);
    if (is_workspace(content)) continue;
    // The pointer made from this match points into `classified`, which must stay unchanged until
    // the dialog has been described.
    const auto known = std::find_if(classified.begin(), classified.end(),
                                    [&](const ClassifiedWindow& other) { return other.hwnd == window.hwnd; });
    dialogs.push_back(describe_dialog(context, window, known == classified.end() ? nullptr : &*known, content));
  }
  return dialogs;
}

std::vector<Json> certain_dialogs(HandlerContext& context) {
  std::vector<Json> dialogs = detect_blocking_dialogs(context);
  // Drops only what is marked as not closable. A record without that mark stays, as those of file
  // dialogs do.
  std::erase_if(dialogs, [](const Json& dialog) { return dialog["closable"].is_false(); });
  return dialogs;
}

std::vector<std::string> dialog_titles(const std::vector<Json>& dialogs) {
  std::vector<std::string> titles;
  for (const Json& dialog : dialogs) titles.push_back(dialog["title"].as_text());
  return titles;
}

std::string dialog_names(const std::vector<Json>& dialogs) {
  std::vector<std::string> names;
  for (const Json& dialog : dialogs)
    names.push_back(fill("'{}' ({})", {dialog["title"].as_text(), text_member(dialog, "category", kUnknown)}));
  return join(names, ", ");
}

std::optional<Json> refuse_behind_users_dialog(std::string_view command, const std::vector<Json>& dialogs) {
  std::vector<Json> users;
  // One dialog of the user's is enough for a refusal. If one of three open dialogs is the user's,
  // the error names that one, while "dialogs" in the answer carries all three.
  std::ranges::copy_if(dialogs, std::back_inserter(users),
                       [](const Json& dialog) { return dialog["whose"] == Json(kUser); });
  if (users.empty()) return std::nullopt;
  return failure("blocked_by_dialog", fill(kUsersError, {command, dialog_names(users)}), kUsersHint,
                 {{"whose", kUser}, {"hostResponding", true}, {"dialogs", dialogs}});
}
