#include "bridge/opening/open_dialog_step.h"

#include "bridge/common/refusal.h"
#include "bridge/opening/import_dialogs.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/windows.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"

namespace {

constexpr int kLooksPerCrashCheck = 4, kLooksForClosing = 8, kMostChained = 3;
constexpr double kSettle = 0.8, kAfterImport = 2;
constexpr double kNextDialogSeconds = 15;
constexpr double kSetSeconds = 20, kKeySeconds = 15;

constexpr const char* kNotSeenHint =
    "Fusion was most likely busy: let it settle (fusion_get_app_state answers again), close any empty Untitled "
    "documents, and run the import again; starting a new import stops the watch. Autodesk errors on the EAGLE source "
    "would show as a dialog in fusion_check_dialogs.";
constexpr const char* kStuckHint =
    "Nothing was imported. Put the .sch and .brd together in one space-free folder, pass both absolute paths, and "
    "retry; or use the dialog-free routes: fusion_schematic {action:\"open\", schPath, withBoard:false} for the "
    "schematic alone, fusion_open_board {filePath} for a .brd with placed parts.";

/// How the file's name got into the dialog, or why it didn't.
struct Typing {
  bool typed = false;
  Json via;
  Json::Array errors;
};

std::string file_name(const OpenDialogStep& step) { return step.path.substr(step.path.rfind('/') + 1); }

std::optional<std::int64_t> wait_for_dialog(ImportRun& run, const OpenDialogStep& step) {
  for (int look = 1; look <= step.looks; ++look) {
    sleep_secs(kSecondsBetweenLooks);
    // The dialog of the step before may still be fading away.
    const std::optional<std::int64_t> dialog = find_open_dialog(run.context, &run.listing_problem);
    if (dialog && dialog != run.last_dialog && !is_users_own_dialog(run.context, *dialog)) return dialog;
    if (look % kLooksPerCrashCheck == 0)
      stop_on_crash_dialog(run.context, fill("waiting for the {} Open dialog", {step.kind}), run.imported);
  }
  return std::nullopt;
}

[[noreturn]] void refuse_without_dialog(const ImportRun& run, const OpenDialogStep& step) {
  throw Refusal{failure("open_dialog_not_seen",
                        fill("Fusion's '{}' Open dialog did not appear in the time the bridge waits{}. Nothing was "
                             "imported. Fusion may still open it: for the next ten minutes the bridge closes a late "
                             "one, so it cannot stay on your screen.",
                             {step.kind, run.listing_problem ? ", and Zurn Bridge could not list the windows" : ""}),
                        kNotSeenHint,
                        {{"imported", run.imported}, {"keloError", run.listing_problem}, {"lateDialogWatch", true}})};
}

KeloAnswer ask_agent(ImportRun& run, std::string_view verb, std::int64_t dialog, const Json& more, double seconds) {
  Json args = more;
  args.set("hwnd", dialog);
  return kelo_do(verb, args, run.context.caller(), seconds);
}

Json why_failed(const KeloAnswer& answer) {
  return answer ? answer.value()["error"] : Json(kelo_error_text(answer.error()));
}

/// A dialog that can't be looked for isn't gone.
bool is_open(ImportRun& run, std::int64_t dialog) { return window_state(run.context, dialog) != WindowState::gone; }

/// By the accessible controls of the dialog. Where it stays open, the next way to name its box is tried.
void set_file_name(ImportRun& run, std::int64_t dialog, const std::string& path, Typing& typing) {
  const Json selectors[] = {Json::object({{"name", "File name:"}, {"role", "Edit"}}),
                            Json::object({{"automationId", kFileNameBox}}),
                            Json::object({{"role", "Edit"}, {"nth", 0}})};
  for (const Json& selector : selectors) {
    Json args = selector;
    args.set("text", path);
    args.set("submit", true);
    const KeloAnswer answer = ask_agent(run, "desktop_ui_set", dialog, args, kSetSeconds);
    const bool is_set = answer && (answer.value()["success"].is_true() || answer.value()["data"]["set"].is_true());
    if (!is_set) {
      Json error = Json::object({{"via", "desktop_ui_set"}, {"selector", selector}});
      if (answer) error.set("errorCode", answer.value()["errorCode"]);
      error.set("error", why_failed(answer));
      typing.errors.push_back(error);
      continue;
    }
    typing.typed = true;
    typing.via = Json::object({{"uia", selector}});
    sleep_secs(kSettle);
    if (!is_open(run, dialog)) return;
  }
}

void type_file_name(ImportRun& run, std::int64_t dialog, const std::string& path, Typing& typing) {
  const KeloAnswer text = ask_agent(run, "desktop_type", dialog, Json::object({{"text", path}}), kSetSeconds);
  const KeloAnswer key =
      ask_agent(run, "desktop_press_key", dialog, Json::object({{"keys", Json::array({"enter"})}}), kKeySeconds);
  if (text && key) {
    typing.typed = true;
    typing.via = "keyboard";
    return;
  }
  typing.errors.push_back(
      Json::object({{"via", "desktop_type"}, {"error", why_failed(text)}, {"enter", why_failed(key)}}));
}

/// The dialog may list the file already.
void click_file(ImportRun& run, std::int64_t dialog, const std::string& name) {
  click_control(run.context, dialog, name, kKeySeconds);
  sleep_secs(1);
  click_control(run.context, dialog, "Open", kKeySeconds);
}

Typing submit_file(ImportRun& run, std::int64_t dialog, const OpenDialogStep& step) {
  const std::string path = replace_all(step.path, "/", "\\");
  Typing typing;
  if (!run.keyboard_only) set_file_name(run, dialog, path, typing);
  if (is_open(run, dialog)) type_file_name(run, dialog, path, typing);
  if (!typing.typed) click_file(run, dialog, file_name(step));
  return typing;
}

bool wait_until_closed(ImportRun& run, std::int64_t dialog) {
  for (int look = 0; look < kLooksForClosing; ++look) {
    sleep_secs(1);
    if (!is_open(run, dialog)) return true;
  }
  return false;
}

struct Cancelled {
  ClosingOutcome outcome;
  int chained = 0;
  bool all_gone = false;
};

/// Without its first file, Fusion may still ask for the second.
Cancelled cancel_dialogs(ImportRun& run, std::int64_t dialog) {
  Cancelled cancelled{close_dialog(run.context, dialog)};
  while (cancelled.chained < kMostChained) {
    sleep_secs(kSecondsBetweenLooks);
    const std::optional<std::int64_t> next = find_open_dialog(run.context);
    if (!next) break;
    ++cancelled.chained;
    if (!close_dialog(run.context, *next).closed) {
      cancelled.outcome.closed = false;
      break;
    }
  }
  std::optional<std::string> unseen;
  cancelled.all_gone = cancelled.outcome.closed && !find_open_dialog(run.context, &unseen) && !unseen;
  return cancelled;
}

/// Only those that came up with the import: another "Untitled" may be the user's work.
int close_empty_documents(ImportRun& run) {
  int closed = 0;
  for (const Json& document : list_open_documents(run.context.addin_call()).value_or(Json::Array())) {
    if (!document["name"].as_text().starts_with("Untitled") || is_among(run.documents_before, document)) continue;
    if (close_unless_work(run.context, document, run.context.addin_call())["success"].is_true()) ++closed;
  }
  return closed;
}

std::string stuck_text(const Cancelled& cancelled, const Typing& typing, std::int64_t dialog, const std::string& name) {
  if (!cancelled.all_gone)
    return fill(
        "Fusion's Open dialog did not take '{}', and it is STILL OPEN (hwnd {}): Cancel and WM_CLOSE did not "
        "close it. Fusion stays blocked until it is closed.",
        {name, std::to_string(dialog)});
  return fill(
      "Fusion's Open dialog did not take '{}' ({}); the bridge closed the dialog ({}) and the empty documents "
      "the import had opened.",
      {name,
       typing.typed ? "the path was typed and submitted, but the dialog stayed" : "the File name box could not be set",
       cancelled.outcome.how});
}

[[noreturn]] void cancel_import(ImportRun& run, std::int64_t dialog, const OpenDialogStep& step, const Typing& typing) {
  stop_on_crash_dialog(run.context, fill("submitting the {} path", {step.kind}), run.imported, dialog);
  const Cancelled cancelled = cancel_dialogs(run, dialog);
  const int untitled = cancelled.all_gone ? close_empty_documents(run) : 0;
  const std::string name = file_name(step);
  ledger_append(run.context.settings_dir(), "eagle_import_dialog_cancelled",
                Json::object({{"wanted", name},
                              {"kind", step.kind},
                              {"typed", typing.typed},
                              {"typedVia", typing.via},
                              {"typeErrors", typing.errors},
                              {"closed", cancelled.outcome.closed},
                              {"how", cancelled.outcome.how},
                              {"chainedClosed", cancelled.chained},
                              {"untitledClosed", untitled}}));
  throw Refusal{failure("open_dialog_stuck", stuck_text(cancelled, typing, dialog, name), kStuckHint,
                        {{"wanted", name},
                         {"imported", run.imported},
                         {"typed", typing.typed},
                         {"typedVia", typing.via},
                         {"typeErrors", typing.errors},
                         {"dialogClosed", cancelled.all_gone},
                         {"dialogHwnd", dialog},
                         {"closedBy", cancelled.outcome.how},
                         {"chainedDialogsClosed", cancelled.chained},
                         {"untitledClosed", untitled}})};
}

}  // namespace

void drive_open_dialog_step(ImportRun& run, const OpenDialogStep& step) {
  const std::optional<std::int64_t> dialog = wait_for_dialog(run, step);
  if (!dialog) {
    if (step.may_be_missing) return;  // Fusion needs none, so the next Open dialog is the user's
    close_late_dialogs(run.context, file_name(step), run.number);
    refuse_without_dialog(run, step);
  }

  restore_minimized_to_bottom(run.context, is_open_dialog_title);
  sleep_secs(kSettle);
  stop_on_crash_dialog(run.context, fill("before typing the {} path", {step.kind}), run.imported, dialog);

  if (!step.may_be_missing) announce_dialog(run.context, kNextDialogSeconds);
  const Typing typing = submit_file(run, *dialog, step);
  if (!wait_until_closed(run, *dialog)) cancel_import(run, *dialog, step, typing);
  run.imported.push_back(file_name(step));
  run.last_dialog = dialog;
  sleep_secs(kAfterImport);
}
