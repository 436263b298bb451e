#include "core/desktop/dialogs.h"

#include <algorithm>
#include <array>

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/desktop_state.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialog_rules.h"
#include "core/system/clock.h"

namespace {

constexpr double kControlsSeconds = 10;
constexpr double kScreenshotSeconds = 40;
constexpr double kControlsStayFor = 20;
constexpr double kControlsForgottenAfter = 60;
constexpr double kSettleSeconds = 0.6;
constexpr std::size_t kBodyLength = 400;

constexpr std::array<std::string_view, 10> kDismissLabels = {"ok",      "cancel", "close", "no",     "dismiss",
                                                             "not now", "later",  "skip",  "got it", "continue"};

constexpr const char* kReportHint =
    "⚠️ {} Fusion dialog(s)/owned popup(s) are up after this operation. STOP and ANALYZE before the next call: "
    "READ each dialogs[].screenshot and use its category/resolution. Do NOT blind-dismiss - some confirms LOSE work "
    "(clicking Yes on a Hub-upload 'are you sure you want to close?' destroys the uploaded packages). Take the "
    "work-preserving action (often: click No, then wait for the upload to drain). See the fusion-driving skill.";

bool is_dismiss_label(std::string_view label) {
  return std::any_of(kDismissLabels.begin(), kDismissLabels.end(), [&](std::string_view known) {
    return label == known || (label.starts_with(known) && label.substr(known.size()).starts_with(' '));
  });
}

std::string size_text(const Rect& rect) { return std::to_string(rect.width) + "x" + std::to_string(rect.height); }

/// An editor's title holds the name of its document, which may be any word.
bool is_eagle_editor(const QtWindow& window) { return contains(window.title, "EAGLE"); }

/// Fusion's main window, the largest of them; empty when there is none.
Rect main_window_rect(const std::vector<Json>& windows) {
  Rect main;
  for (const Json& window : windows) {
    if (!window_is_visible(window) || !fusion_window_titled(window)) continue;
    const Rect rect = rect_normalize(window["rect"]);
    if (rect_is_minimised(rect)) continue;
    if (rect.width * rect.height >= main.width * main.height) main = rect;
  }
  return main;
}

/// A window nearly as large as the main one shows a document, and may hold any word.
bool is_window_sized(const Rect& rect, const Rect& main) {
  return main.width > 0 && main.height > 0 && rect.width * 10 >= main.width * 8 && rect.height * 10 >= main.height * 8;
}

/// Why an unrecognised window may be more than a dialog; empty when it can be closed.
std::string why_not_closable(HandlerContext& context, const QtWindow& window, const Rect& main) {
  if (is_eagle_editor(window)) return "an EAGLE editor window (closing it closes a document)";
  const Rect& rect = window.rect;
  if (is_window_sized(rect, main))
    return fill("window-sized ({} against the main window's {}): a main or document window, not a dialog",
                {size_text(rect), size_text(main)});
  if (!window.hwnd) return "no window handle";
  std::vector<std::string> labels;
  for (const Json& control : window_controls(context, *window.hwnd))
    if (control_is_button(control)) labels.push_back(lower(trim(control["name"].as_text())));
  if (std::any_of(labels.begin(), labels.end(), is_dismiss_label)) return {};
  return fill("no Cancel/Close/OK-style button (buttons: {})", {labels.empty() ? "none readable" : join(labels, ", ")});
}

std::string body_text(HandlerContext& context, std::int64_t hwnd) {
  std::vector<std::string> names;
  for (const Json& control : window_controls(context, hwnd))
    if (!control["name"].as_text().empty()) names.push_back(control["name"].as_text());
  return first_chars(join(names, " "), kBodyLength);
}

/// Nothing for a window that is no dialog.
std::optional<ClassifiedWindow> classify(HandlerContext& context, const QtWindow& window, const Rect& main) {
  ClassifiedWindow found;
  found.hwnd = window.hwnd;
  found.title = window.title;
  found.rect = window.rect;
  std::optional<DialogClass> known =
      is_eagle_editor(window) ? unrecognised_dialog() : dialog_classify_text(window.title);
  if ((!known || known->is_unrecognised()) && window.hwnd && !is_eagle_editor(window)) {
    const std::string body = body_text(context, *window.hwnd);
    if (contains(body, "ToolbarFramework") || contains(body, "QTView")) return std::nullopt;
    if (auto by_body = dialog_classify_text(body)) {
      known = std::move(by_body);
      found.matched_on_body = true;
    }
  }
  if (!known) return std::nullopt;
  if (is_window_sized(window.rect, main)) known = unrecognised_dialog();
  found.category = known->category;
  found.resolution = known->resolution;
  if (known->is_unrecognised()) {
    found.not_closable_why = why_not_closable(context, window, main);
    found.closable = found.not_closable_why.empty();
  }
  return found;
}

/// `closable` is only told of the others.
bool is_recognised(const ClassifiedWindow& window) { return !window.closable; }

Json& data_of(Json& reply) {
  Json& data = reply.member("data");
  if (!data.is_object()) data = Json::object();
  return data;
}

/// What was open before, or is the user's, says nothing about a verb. All of them have a handle.
std::vector<ClassifiedWindow> raised_since(HandlerContext& context, double began_at) {
  std::vector<ClassifiedWindow> dialogs = list_dialogs(context);
  std::erase_if(dialogs, [&](const ClassifiedWindow& dialog) {
    return !dialog.hwnd || !raised_by_program_since(context, *dialog.hwnd, began_at);
  });
  return dialogs;
}

/// Those that a rule knows, each with a screenshot; nothing when there is none.
std::optional<Json> modal_dialogs(HandlerContext& context, double began_at) {
  if (!kelo_client_from_env()) return std::nullopt;
  sleep_secs(kSettleSeconds);
  Json dialogs = Json::array();
  for (const ClassifiedWindow& window : raised_since(context, began_at)) {
    if (!is_recognised(window) || window.rect.width < 80 || window.rect.height < 50) continue;
    Json dialog = Json::object({{"hwnd", *window.hwnd},
                                {"title", window.title},
                                {"category", window.category},
                                {"resolution", window.resolution}});
    if (const auto path = screenshot_window(context, *window.hwnd)) dialog.set("screenshot", *path);
    dialogs.push_back(std::move(dialog));
  }
  if (dialogs.empty()) return std::nullopt;
  const std::size_t count = dialogs.size();
  return Json::object({{"dialogsDetected", count},
                       {"dialogs", std::move(dialogs)},
                       {"mainWindowEnabled", true},
                       {"_hint", fill(kReportHint, {std::to_string(count)})}});
}

}  // namespace

Json ClassifiedWindow::to_json() const {
  Json json = Json::object({{"hwnd", hwnd}, {"title", title}, {"category", category}, {"resolution", resolution}});
  if (matched_on_body) json.set("matchedOn", "bodyText");
  if (closable) json.set("closable", *closable);
  if (!not_closable_why.empty()) json.set("notClosableWhy", not_closable_why);
  return json;
}

std::vector<ClassifiedWindow> list_dialogs(HandlerContext& context, WindowSearch search) {
  return list_dialogs(context, list_fusion_windows(context, search).windows);
}

std::vector<ClassifiedWindow> list_dialogs(HandlerContext& context, const std::vector<Json>& windows) {
  const Rect main = main_window_rect(windows);
  std::vector<ClassifiedWindow> dialogs;
  for (const QtWindow& window : fusion_qt_windows(windows))
    if (auto dialog = classify(context, window, main)) dialogs.push_back(*std::move(dialog));
  return dialogs;
}

std::vector<Json> list_win32_dialogs(const std::vector<Json>& fusion_windows) {
  std::vector<Json> dialogs;
  std::copy_if(fusion_windows.begin(), fusion_windows.end(), std::back_inserter(dialogs), [](const Json& window) {
    return window_is_visible(window) && contains(window_class(window), "#32770");
  });
  return dialogs;
}

std::vector<Json> read_controls(HandlerContext& context, std::int64_t hwnd) {
  const Json args = Json::object({{"hwnd", hwnd}});
  const Json answer = kelo_post("desktop_find_controls", args, context.caller(), kControlsSeconds).value_or_null();
  const Json& found = answer["data"].is_object() ? answer["data"] : answer;
  return found["controls"].is_array() ? found["controls"].items() : found["matches"].items();
}

std::vector<Json> window_controls(HandlerContext& context, std::int64_t hwnd) {
  DesktopState& state = *context.program().desktop;
  {
    const std::lock_guard lock(state.mutex);
    const auto known = state.controls.find(hwnd);
    if (known != state.controls.end() && now_secs() - known->second.read_at < kControlsStayFor)
      return known->second.controls;
  }
  std::vector<Json> controls = read_controls(context, hwnd);
  const std::lock_guard lock(state.mutex);
  const double now = now_secs();
  std::erase_if(state.controls,
                [&](const auto& entry) { return now - entry.second.read_at >= kControlsForgottenAfter; });
  state.controls[hwnd] = {now, controls};
  return controls;
}

bool control_is_button(const Json& control) {
  for (const char* key : {"controlType", "type", "role"})
    if (control[key].is_text()) return contains(lower(control[key].as_text()), "button");
  return false;
}

Json controls_best_match(const Json& answer, int depth) {
  if (depth > 5) return Json::object();
  if (answer.is_text()) {
    const bool may_hold_json = answer.as_text().find_first_of("{[") != std::string::npos;
    const auto inner = may_hold_json ? parse_json(answer.as_text()) : std::nullopt;
    return inner ? controls_best_match(*inner, depth + 1) : Json::object();
  }
  const Json &best = answer["best"], &controls = answer["controls"];
  if (best.is_object() || controls.is_array())
    return Json::object({{"best", best.is_null() ? Json::object() : best},
                         {"controls", controls.is_null() ? Json::array() : controls}});
  Json::Array inside = answer.items();
  for (const auto& [key, member] : answer.members()) inside.push_back(member);
  for (const Json& value : inside)
    if (Json found = controls_best_match(value, depth + 1); !found.empty()) return found;
  return Json::object();
}

std::optional<std::string> screenshot_window(HandlerContext& context, std::int64_t hwnd) {
  const Json args = Json::object({{"hwnd", hwnd}});
  const Json shot = kelo_post("desktop_screenshot_window", args, context.caller(), kScreenshotSeconds).value_or_null();
  for (const char* key : {"fullPath", "safePath"})
    if (shot[key].is_text()) return replace_all(shot[key].as_text(), "\\", "/");
  return std::nullopt;
}

void dialog_report(Json& reply, HandlerContext& context, double began_at) {
  if (!reply.is_object()) return;
  const std::optional<Json> report = modal_dialogs(context, began_at);
  if (!report) return;
  data_of(reply).set("dialogArray", *report);
  const std::string hint = (*report)["_hint"].as_text();
  reply.set("_hint", reply["_hint"].is_text() ? hint + " | " + reply["_hint"].as_text() : hint);
  check_error_dialog(reply, context, began_at);
}

void check_error_dialog(Json& reply, HandlerContext& context, double began_at) {
  if (!reply.is_object() || !kelo_client_from_env()) return;
  const std::vector<std::string> failures = dialog_rule_sets("FAILURE");
  std::vector<ClassifiedWindow> errors = raised_since(context, began_at);
  std::erase_if(errors, [&](const ClassifiedWindow& window) {
    return std::find(failures.begin(), failures.end(), window.category) == failures.end();
  });
  if (errors.empty()) return;

  const ClassifiedWindow& first = errors.front();
  Json screenshots = Json::array();
  for (const ClassifiedWindow& error : errors)
    if (const auto path = screenshot_window(context, *error.hwnd)) screenshots.push_back(*path);
  const std::string prior = text_member(reply, "error");
  reply.set("success", false);
  reply.set("errorCode", "fusion_operation_error");
  reply.set("error",
            fill("Operation FAILED - Fusion '{}' dialog is up{}",
                 {first.title.empty() ? "Error" : first.title, prior.empty() ? "" : " (prior: " + prior + ")"}));
  reply.set("_hint", first.resolution);
  data_of(reply).set("errorDialog", Json::object({{"title", first.title},
                                                  {"category", first.category},
                                                  {"resolution", first.resolution},
                                                  {"screenshots", screenshots}}));
  for (const ClassifiedWindow& error : errors)
    if (!is_users_dialog(context, *error.hwnd)) request_close(context, *error.hwnd);
}
