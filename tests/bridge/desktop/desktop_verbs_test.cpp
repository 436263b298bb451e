// Fusion's windows and dialogs on a simulated desktop, with windows of other
// programs between them that nobody may touch.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/desktop/assertions.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/save_prompts.h"
#include "core/desktop/windows.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// The verbs that type, click and close, with what they need besides the window.
const std::pair<const char*, Json> kInputVerbs[] = {{"send_key", Json::object({{"key", "escape"}})},
                                                    {"click_fusion", Json::object({{"name", "Cancel"}})},
                                                    {"close_window", Json::object()}};

// The arguments are taken by value, so the rows of kInputVerbs stay as they are and can be used
// again with the next window.
Json with_window(Json args, std::int64_t hwnd) { return args.merge(Json::object({{"hwnd", hwnd}})); }

// Asks the simulator and not the program under test, so a mistake in how the program lists windows
// can't hide a closed one.
bool is_open(const Simulator& fusion, std::int64_t hwnd) {
  const Json state = fusion.control("state");
  for (const Json& window : state["windows"].items())
    if (window["hwnd"].as_int() == hwnd) return true;
  return false;
}

/// Windows that look like Fusion's and are not.
std::vector<std::int64_t> open_lookalikes(const Simulator& fusion) {
  struct Lookalike {
    const char* title;
    const char* class_name;
    const char* text;
  };
  // Each row borrows something from Fusion or its dialogs: a title, a window class or the text of
  // a prompt. The program they belong to, other.exe, is what sets them apart.
  const Lookalike lookalikes[] = {
      {"How to stop Autodesk Fusion - Forum", "Chrome_WidgetWin_1", ""},
      {"Open", "#32770", "File name:"},
      {"Save changes", "Qt5152QWindowIcon", "Do you want to save changes to 'zurn-test-1'?"},
      {"Error", "Qt5152QWindowIcon", "The operation failed."},
      {"Fusion Electronics", "Qt5152QWindowIcon", "It has detected an unexpected condition"},
      {"Fusion360", "Qt5152QWindowIcon", ""},
      {"Open recovery document instead?", "Qt5152QWindowIcon", ""},
      {"Recovered Documents", "Qt5152QWindowIcon", ""},
  };
  std::vector<std::int64_t> opened;
  for (const Lookalike& window : lookalikes) {
    Json buttons = Json::array();
    // Each window gets the same five buttons, so a click meant for one of them would find its
    // target. That a window is left alone can't be due to a missing button.
    for (const char* name : {"OK", "Don't Save", "No", "Close", "Cancel"})
      buttons.push_back(Json::object({{"name", name}, {"role", "Button"}}));
    opened.push_back(fusion
                         .control("open_window", Json::object({{"title", window.title},
                                                               {"className", window.class_name},
                                                               {"image", "other.exe"},
                                                               {"role", "dialog"},
                                                               {"texts", Json::array({window.text})},
                                                               {"controls", buttons}}))["hwnd"]
                         .as_int());
  }
  return opened;
}

// Runs the verbs first and then the functions beneath them, so that a path that acts without being
// called by a verb is covered too. The results are ignored; the callers look only at what happened
// to the windows.
void run_everything_that_clears_dialogs(const TemporaryProgram& program) {
  HandlerContext context = program.context();
  for (const char* verb : {"check_dialogs", "window_info", "dismiss_blocking_dialogs", "dismiss_recovery"})
    program.run(verb);
  expire_blocking_dialogs(context, detect_blocking_dialogs(context));
  // One context goes through three calls, so that an action that waits until a prompt has been
  // seen repeatedly gets its chance.
  for (int sighting = 0; sighting < 3; ++sighting) save_prompt_sentinel(context);
  fusion_assert_dismiss(context);
  Json reply = Json::object();
  dialog_report(reply, context, 0);
  check_error_dialog(reply, context, 0);
  list_dialogs(context, WindowSearch::desktop);
}

}  // namespace

TEST(desktop, NobodyTouchesWindowsOfOtherPrograms) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::vector<std::int64_t> foreign = open_lookalikes(fusion);
  // Checks two things, since either could miss something: the simulator's list of touched windows
  // is empty, and each foreign window is still open.
  const auto expect_untouched = [&](const char* when) {
    EXPECT_EQ(json_text(fusion.control("state")["touched"]), "[]") << when;
    for (const std::int64_t hwnd : foreign) EXPECT_TRUE(is_open(fusion, hwnd)) << when;
  };

  run_everything_that_clears_dialogs(program);
  expect_untouched("while Fusion runs");
  // Without pid and image only traits such as title and class remain, and those are what the
  // lookalikes imitate. Not knowing the owner has to lead to leaving a window alone.
  fusion.control("settings", Json::object({{"keys_left_out", Json::array({"pid", "image"})}}));
  run_everything_that_clears_dialogs(program);
  expect_untouched("with an agent that doesn't say whose a window is");
  // The empty list brings both keys back. The refusals below are then about windows known to
  // belong to another program.
  fusion.control("settings", Json::object({{"keys_left_out", Json::array()}}));
  // Eight windows and three verbs make 24 calls. Naming the window outright doesn't help a caller:
  // each call has to end in not_fusions_window.
  for (const std::int64_t hwnd : foreign) {
    for (const auto& [verb, args] : kInputVerbs)
      EXPECT_EQ(program.run(verb, with_window(args, hwnd))["errorCode"], Json("not_fusions_window")) << verb;
  }
  expect_untouched("although a caller asks for it");
  // With Fusion gone there is no window of its own left to compare with, and the lookalikes are
  // the only candidates.
  fusion.control("kill_fusion");
  run_everything_that_clears_dialogs(program);
  expect_untouched("when Fusion is closed");
}

TEST(desktop, KnowsEveryDialogOfFusion) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  struct Case {
    const char* dialog;
    const char* category;
  };
  // The first name is what the simulator opens, the second what the classifier has to answer. A
  // new kind of dialog needs a row here and a dialog of that name in the simulator.
  const Case cases[] = {
      {"fusion_gpu_device_lost", "fusion_gpu_device_lost"},
      {"fusion_unexpected_condition", "fusion_unexpected_condition"},
      {"lbr_open_error", "lbr_open_error"},
      {"upload_in_progress", "upload_in_progress"},
      {"save_blocked_by_upload", "save_blocked_by_upload"},
      {"update_nag", "update_nag"},
      {"linked_design_picker", "linked_design_picker"},
      {"recovery", "recovery"},
      {"save_changes", "save_changes"},
      {"what_to_design", "what_to_design"},
      {"create_confirm", "create_confirm"},
      {"crash_report", "crash_report"},
      {"settings_dialog_cancel", "settings_dialog_cancel"},
      {"already_open", "already_open"},
      {"signin_required", "signin_required"},
      {"launch_error", "launch_error"},
      {"operation_error", "operation_error"},
      {"generic_modal_read_screenshot", "generic_modal_read_screenshot"},
      {"unknown", "unknown"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.dialog);
    const std::int64_t hwnd = fusion.shows_dialog(c.dialog);
    const std::vector<ClassifiedWindow> dialogs = list_dialogs(context, WindowSearch::desktop);
    // Exactly one, so the main window isn't taken for a dialog. It has to be an ASSERT, because
    // the next lines read the first element.
    ASSERT_EQ(dialogs.size(), 1u);
    EXPECT_EQ(dialogs[0].hwnd, hwnd);
    EXPECT_EQ(dialogs[0].category, c.category);
    // Closed through the simulator, so that the next row again starts with no dialog open.
    fusion.control("close_window", Json::object({{"hwnd", hwnd}}));
  }
}

TEST(desktop, PressesKeysAndButtonsOfTheDialogInFront) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  // The text is dereferenced without a check, so it has to be valid JSON.
  const auto run = [&](const char* verb, const char* args) { return program.run(verb, *parse_json(args)); };

  fusion.shows_dialog("what_to_design");
  // A handle that can't be read must not count as no handle, or the key would go to whatever is in
  // front. The text "12" in the next call can be read as a number, and so fails only because there
  // is no such window. Without a handle the key goes to the dialog in front.
  EXPECT_EQ(run("send_key", R"({"key":"escape","hwnd":"the grid"})")["errorCode"], Json("bad_args"))
      << "it is not meant for the window in front";
  EXPECT_EQ(run("send_key", R"({"key":"escape","hwnd":"12"})")["errorCode"], Json("window_not_found"));
  EXPECT_TRUE(run("send_key", R"({"key":"escape"})")["success"].is_true());
  fusion.shows_dialog("create_confirm");
  EXPECT_TRUE(run("click_fusion", R"({"name":"No"})")["success"].is_true());
  EXPECT_EQ(run("click_fusion", R"({"name":"No such button"})")["errorCode"], Json("input_failed"));

  // Placed away from the corner of the screen, so that screen and window coordinates differ and
  // mixing them up would miss the button.
  const std::int64_t hwnd = fusion.shows_dialog("upload_in_progress", *parse_json(R"({"rect":[100,200,560,240]})"));
  for (const Json& control : read_controls(context, hwnd))
    if (control["name"] == Json("No")) {
      const Json& place = control["rect"];
      // The centre of a control is given on the screen, while click_fusion counts from the corner
      // of the window. With the corner at 100, 200, a centre at 380, 400 becomes 280, 200.
      program.run("click_fusion",
                  Json::object({{"x", place["centerX"].as_int() - 100}, {"y", place["centerY"].as_int() - 200}}));
    }
  // One line for each dialog in the order they were answered. The refused calls in between have
  // left no trace, and the click by coordinates hit the same button as a click by name would.
  EXPECT_EQ(fusion.dialog_answers(), "what_to_design: closed\ncreate_confirm: No\nupload_in_progress: No\n");
}

TEST(desktop, KeepsTheMainWindowAndTheUsersFocus) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const Json main = program.run("window_info")["hwnd"];
  // The main window does belong to Fusion, so it needs a refusal of its own, apart from the one
  // for foreign windows.
  EXPECT_EQ(program.run("close_window", Json::object({{"hwnd", main}}))["errorCode"], Json("main_window"));
  EXPECT_EQ(program.run("close_window", Json::object({{"hwnd", 1}}))["errorCode"], Json("window_not_found"));

  const Json mail = fusion.control("open_window", Json::object({{"title", "Mail"}}))["hwnd"];
  // The user is in another program now. Without a reason the focus has to stay there; with one,
  // Fusion may come to the front.
  fusion.control("user", Json::object({{"focus", mail}}));
  EXPECT_EQ(program.run("foreground")["errorCode"], Json("foreground_reason_required"));
  EXPECT_EQ(fusion.control("state")["foreground"], mail);
  EXPECT_TRUE(program.run("foreground", Json::object({{"reason", "you asked"}}))["success"].is_true());
  EXPECT_EQ(fusion.control("state")["foreground"], main);
  // The refusal is logged as well as the change of focus, each with its reason, which is empty for
  // the refused call.
  const std::string log = read_file(program.settings_dir() / "focus-events.jsonl").text;
  EXPECT_NE(log.find(R"("outcome":"refused","reason":"")"), std::string::npos) << log;
  EXPECT_NE(log.find(R"("outcome":"foreground","reason":"you asked")"), std::string::npos) << log;
}

TEST(desktop_verbs, SayThatTheyCantSeeWhenTheAgentIsGone) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  // The star stands for each command to the agent, so none of the verbs below gets an answer.
  fusion.drops_the_connection_on("*", "agent");
  for (const char* verb : {"window_info", "send_key", "dismiss_blocking_dialogs", "dismiss_recovery",
                           "screenshot_fusion", "prefs_open", "prefs_close"}) {
    // send_key gets a key, so that it fails because of the agent and not because of a missing
    // argument.
    const Json reply = program.run(verb, verb == std::string("send_key") ? Json::object({{"key", "escape"}}) : Json());
    EXPECT_TRUE(reply["success"].is_false()) << reply;
    EXPECT_TRUE(contains(reply["error"].as_text(), "unreachable")) << reply;
  }
  // tool_update doesn't fail outright. It has to admit that its picture is incomplete, so that not
  // seeing a dialog isn't read as there being none.
  const Json update = program.run("tool_update");
  EXPECT_TRUE(update["complete"].is_false()) << update;
  EXPECT_TRUE(contains(update["_hint"].as_text(), "unknown")) << update;
}

TEST(desktop_verbs, FailWhenTheAgentDeliveredACallThatFailed) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::int64_t dialog = fusion.shows_dialog("save_changes");
  // In each of these the outer success is true and the failure lies elsewhere: in JSON packed as
  // text under output, in an object under data, or in an ok beside it. Looking at the outer member
  // alone would report a key or click that never happened.
  for (const char* answer : {R"({"success": true, "output": "{\"success\": false, \"error\": \"denied\"}"})",
                             R"({"success": true, "data": {"success": false, "error": "denied"}})",
                             R"({"success": true, "ok": false, "error": "denied"})"}) {
    // Takes away the faults of the previous round, so that each shape of answer is tested alone.
    fusion.control("clear_faults");
    for (const char* tool : {"desktop_close_window", "desktop_press_key", "desktop_ui_click"})
      fusion.control("fault", Json::object({{"where", "agent"}, {"command", tool}, {"answer", *parse_json(answer)}}));
    for (const auto& [verb, args] : kInputVerbs) {
      const Json reply = program.run(verb, with_window(args, dialog));
      EXPECT_EQ(reply["errorCode"], Json("input_failed")) << verb << " after " << answer;
      // The agent's own word has to reach the caller at the end of the message, whichever of the
      // three places it came from.
      EXPECT_TRUE(reply["error"].as_text().ends_with("denied")) << reply;
    }
  }
}
