/*
 * Fusion's dialogs are found, classified, reported and closed here, against a simulator that
 * records every answer it gets. list_dialogs says whether a window may be closed;
 * dismiss_blocking_dialogs, expire_blocking_dialogs and dialog_report act on what is found. The
 * tests hold them to a few rules: a question is not answered with Yes, a window that may be a
 * document stays open, and an agent that does not answer is no proof that a dialog is gone.
 */
#include "core/desktop/dialogs.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/dialog_owner.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(list_dialogs, TellsWhetherAnUnknownWindowMayBeClosed) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  struct Case {
    const char* changes;
    const char* why_not;  // "" when it may be closed
  };
  // Names of buttons are compared without outer blanks and in lower case, yet "Okay" is not taken
  // for "OK". 1600 is 80 % of the main window's width of 2000 and makes a window too large for a
  // dialog; 1599 is still small enough.
  const Case cases[] = {
      {R"({"buttons":[" Cancel "]})", ""},
      {R"({"buttons":["Continue Anyway"]})", ""},
      {R"({"buttons":["Okay"]})", "no Cancel/Close/OK-style button (buttons: okay)"},
      {R"({"buttons":["Yes","Retry"]})", "no Cancel/Close/OK-style button (buttons: yes, retry)"},
      {R"({"buttons":[]})", "no Cancel/Close/OK-style button (buttons: none readable)"},
      // An editor's title holds the document's name, which may be any word.
      {R"({"title":"EAGLE - grid save.brd"})", "an EAGLE editor window (closing it closes a document)"},
      {R"({"rect":[0,0,1600,900]})",
       "window-sized (1600x900 against the main window's 2000x1100): a main or document window, not a dialog"},
      {R"({"rect":[0,0,1599,900]})", ""},
  };
  // Read before any dialog is shown, so the list holds only the windows that were there from the
  // start.
  const Json windows = fusion.control("state")["windows"];
  for (const Json& window : windows.items())
    if (window["image"] == Json("Fusion360.exe"))
      fusion.control(
          "change_window",
          Json::object({{"hwnd", window["hwnd"]}, {"minimized", false}, {"rect", Json::array({0, 0, 2000, 1100})}}));
  for (const Case& c : cases) {
    SCOPED_TRACE(c.changes);
    const std::int64_t hwnd = fusion.shows_dialog("unknown", *parse_json(c.changes));
    const std::vector<ClassifiedWindow> dialogs = list_dialogs(context);
    ASSERT_EQ(dialogs.size(), 1u);
    EXPECT_EQ(dialogs[0].category, "unknown");
    EXPECT_EQ(dialogs[0].closable, std::string_view(c.why_not).empty());
    EXPECT_EQ(dialogs[0].not_closable_why, c.why_not);
    // Each round expects exactly one dialog.
    fusion.control("close_window", Json::object({{"hwnd", hwnd}}));
  }
  for (const Json& window : windows.items())
    fusion.control("change_window", Json::object({{"hwnd", window["hwnd"]}, {"minimized", true}}));
  fusion.shows_dialog("unknown");
  EXPECT_EQ(list_dialogs(context).at(0).not_closable_why, "") << "a minimised Fusion is smaller than its dialogs";
}

TEST(window_controls, AsksTheAgentOnceInTwentySeconds) {
  const Simulator fusion(Simulator::Fusion::closed, 1);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const std::int64_t hwnd = fusion.shows_dialog("unknown");
  for (int i = 0; i < 3; ++i) EXPECT_EQ(window_controls(context, hwnd).size(), 2u);
  // The second and third call are served from what the first one read.
  EXPECT_EQ(fusion.asked("agent", "desktop_find_controls").size(), 1u);
}

TEST(controls_best_match, LooksIntoTextsAndNotTooDeep) {
  struct Case {
    const char* answer;
    const char* found;
  };
  // A text that holds JSON is searched like an object. "best" is still found below five nested
  // members, but no longer below six, and it has to be an object, not a text. If only one of the
  // two members is found, the other is filled in empty.
  const Case cases[] = {
      {R"({"success":true,"data":"{\"best\":{\"name\":\"No\"}}"})", R"({"best":{"name":"No"},"controls":[]})"},
      {R"({"a":[{"controls":[1]}]})", R"({"best":{},"controls":[1]})"},
      {R"({"a":{"b":{"c":{"d":{"e":{"best":{}}}}}}})", R"({"best":{},"controls":[]})"},
      {R"({"a":{"b":{"c":{"d":{"e":{"f":{"best":{}}}}}}}})", "{}"},
      {R"({"best":"No"})", "{}"},
  };
  for (const Case& c : cases) EXPECT_EQ(json_text(controls_best_match(*parse_json(c.answer))), c.found) << c.answer;
}

TEST(check_error_dialog, TurnsTheAnswerIntoAFailure) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  // The user's list of errors, and a document's window that happens to speak of them.
  fusion.shows_dialog("operation_error", *parse_json(R"({"title": "Errors"})"));
  // Noted before any work begins, the user's own dialog cannot be taken for one that the verb
  // raised.
  note_dialogs(context, list_fusion_windows(context));
  const double began_at = now_secs();
  // The data is an array here and has no room for named members, so the report has to make an
  // object of it.
  Json reply = *parse_json(R"({"success":true,"data":[1],"_hint":"A"})");
  // The dialog comes up while work is in progress, which makes it the program's.
  const auto verb_raises = [&](const char* changes) {
    const WorkInFusion work(context);
    return fusion.shows_dialog("operation_error", *parse_json(changes));
  };
  // The title speaks of an error, but the size is that of a document's window, so the reply must
  // stay as it was.
  const std::int64_t document = verb_raises(R"({"title":"Error amplifier","rect":[0,0,4000,4000]})");
  dialog_report(reply, context, began_at);
  EXPECT_EQ(json_text(reply), R"({"success":true,"data":[1],"_hint":"A"})");
  fusion.control("close_window", Json::object({{"hwnd", document}}));

  verb_raises("{}");
  dialog_report(reply, context, began_at);
  EXPECT_EQ(reply["success"], Json(false));
  EXPECT_EQ(reply["errorCode"], Json("fusion_operation_error"));
  EXPECT_EQ(reply["error"], Json("Operation FAILED - Fusion 'Error' dialog is up"));
  EXPECT_EQ(reply["data"]["dialogArray"]["dialogsDetected"], Json(1));
  EXPECT_EQ(reply["data"]["errorDialog"]["screenshots"].size(), 1u);
  // The single answer shows that the user's "Errors" dialog was not touched.
  EXPECT_EQ(fusion.dialog_answers(), "operation_error: closed\n") << "its own is closed, and no other";
}

TEST(dismiss_blocking_dialogs, NeverSaysYes) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  EXPECT_EQ(json_text(dismiss_blocking_dialogs(Json::object(), context)),
            R"({"success":true,"dismissed":[],"count":0,"_hint":"No blocking Fusion dialog is open."})");

  fusion.shows_dialog("create_confirm");
  fusion.shows_dialog("upload_in_progress");
  fusion.shows_dialog("file_dialog");
  fusion.shows_dialog("unknown", *parse_json(R"({"buttons":["Yes","Retry"]})"));
  // Blanks around a category are ignored, as are the empty text and the number.
  const Json wanted = *parse_json(R"({"categories":[" create_confirm ","",5]})");
  EXPECT_EQ(dismiss_blocking_dialogs(wanted, context)["count"], Json(1));
  // The other three dialogs are not in the wanted category and stay for the next call.
  EXPECT_EQ(fusion.dialog_answers(), "create_confirm: closed\n");

  const Json reply = dismiss_blocking_dialogs(Json::object(), context);
  EXPECT_EQ(reply["count"], Json(2));
  // The upload prompt is closed without pressing a button, so the upload goes on and is reported
  // as still active.
  EXPECT_EQ(reply["dismissed"][0]["answeredWith"], Json("No - declined close, Hub upload left to drain (NEVER Yes)"));
  EXPECT_EQ(reply["dismissed"][1]["answeredWith"], Json("Cancel (Cancel button)"));
  EXPECT_EQ(reply["uploadStillActive"], Json(true));
  // The unknown dialog offers only Yes and Retry, neither of which may be pressed.
  EXPECT_EQ(reply["leftOpen"].size(), 1u);
  EXPECT_EQ(fusion.dialog_answers(), "create_confirm: closed\nfile_dialog: Cancel\nupload_in_progress: closed\n");
  EXPECT_EQ(ledger_since(program.settings_dir(), 0).size(), 4u);
}

TEST(dismiss_blocking_dialogs, TellsWhatStayedOpen) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  // A stubborn dialog ignores every attempt to close it. It is still counted, as the count tells
  // what was tried, and "closed" tells how it went.
  fusion.shows_dialog("create_confirm", *parse_json(R"({"stubborn":true})"));
  fusion.shows_dialog("what_to_design");
  const Json reply = dismiss_blocking_dialogs(*parse_json(R"({"categories":"create_confirm"})"), context);
  EXPECT_EQ(reply["count"], Json(1)) << "a text is a list of one";
  EXPECT_TRUE(reply["dismissed"][0]["closed"].is_false());
  EXPECT_TRUE(contains(reply["_hint"].as_text(), "1 was NOT seen to close")) << reply;
}

TEST(close_dialog, TakesSilenceForNoAnswer) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const std::int64_t hwnd = fusion.shows_dialog("file_dialog", *parse_json(R"({"stubborn":true})"));
  // Both ways are tried, first the button and then the message to the window.
  EXPECT_EQ(close_dialog(context, hwnd).how, "still open after Cancel and WM_CLOSE");

  fusion.control("fault",
                 *parse_json(R"({"where":"agent","command":"desktop_list_windows","kind":"refuse","times":99})"));
  // The window can no longer be looked up, and that must not pass for closed.
  EXPECT_FALSE(close_dialog(context, hwnd).closed);
  fusion.control("fault",
                 *parse_json(R"({"where":"agent","command":"desktop_enum_windows","kind":"refuse","times":99})"));
  // With the other listing refused too, nothing is known about dialogs, so the verb fails instead
  // of saying that none is open.
  EXPECT_EQ(dismiss_blocking_dialogs(Json::object(), context)["errorCode"], Json("kelo_loopback_unavailable"));
  fusion.control("clear_faults");
  fusion.control("close_window", Json::object({{"hwnd", hwnd}}));
  // Only now does the agent answer and the window is really missing, which makes this a valid
  // finding.
  EXPECT_EQ(close_dialog(context, hwnd).how, "already gone");
}

TEST(expire_blocking_dialogs, LeavesWhatMayBeADocument) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  fusion.shows_dialog("unknown");
  // The title marks this one as an editor, the text "ToolbarFramework" the next one as a toolbar;
  // both are of the category "unknown", like the plain dialog above.
  const std::int64_t editor = fusion.shows_dialog("unknown", *parse_json(R"({"title":"EAGLE - amp.brd"})"));
  const std::int64_t toolbar =
      fusion.shows_dialog("unknown", *parse_json(R"({"title":"","texts":["ToolbarFramework"]})"));
  const std::vector<Json> dialogs = detect_blocking_dialogs(context);
  EXPECT_EQ(dialogs.size(), 3u);
  const DialogExpiry expiry = expire_blocking_dialogs(context, dialogs);
  // All three appear as tried, but the editor and the toolbar are also listed as left, and only
  // the plain dialog got an answer.
  EXPECT_EQ(expiry.tried.size(), 3u);
  ASSERT_EQ(expiry.left.size(), 2u);
  for (const Json& left : expiry.left) EXPECT_TRUE(left["hwnd"] == Json(editor) || left["hwnd"] == Json(toolbar));
  EXPECT_EQ(fusion.dialog_answers(), "unknown: closed\n");
}
