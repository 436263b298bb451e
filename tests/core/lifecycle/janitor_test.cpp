/*
 * Checks what a janitor sweep closes, answers or resizes, and what it leaves to the user. The
 * tests set up documents, dialogs and the user's focus in a simulated Fusion, let program time
 * pass and call janitor_sweep by hand. What counts is who drove Fusion last, how long ago that
 * was, and whether the user touched a document. A JanitorState carries what one sweep saw to the
 * next, so tests about several sweeps pass the same one, except where a restarted program is
 * played.
 */
#include "core/lifecycle/janitor.h"

#include <gtest/gtest.h>

#include "core/desktop/driving.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/window_size.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// Fast, since a sweep waits for minutes, and slow enough for a busy machine to close a document in a minute.
constexpr double kSpeed = 40;

// Reading from time 0 takes the whole ledger in its order, so a test can compare the exact
// sequence of actions.
std::vector<std::string> actions(const TemporaryProgram& program) {
  std::vector<std::string> names;
  for (const Json& line : ledger_since(program.settings_dir(), 0)) names.push_back(line["action"].as_text());
  return names;
}

}  // namespace

TEST(janitor_sweep, LeavesADocumentInWhichTheUserWorked) {
  const Simulator fusion(Simulator::Fusion::running, kSpeed);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  JanitorState state;
  open_scratch_document(fusion, program, "scratch");
  open_scratch_document(fusion, program, "shown");  // for the user, who now goes on with it

  record_driving_verb(context);
  fusion.control("user", Json::object({{"focus", *fusion_windows(context).main}}));
  const Json question = Json::array({"Do you want to save changes to 'shown' before closing?"});
  const std::int64_t prompt = fusion.shows_dialog("save_changes", Json::object({{"texts", question}}));
  // The agent's verb is recent and Fusion has the focus, so this sweep must leave the prompt
  // unanswered. It shares its state with the later one, which must still spare "shown" after the
  // user has gone to another window.
  janitor_sweep(context, state);
  EXPECT_EQ(fusion.dialog_answers(), "") << "the user is still reading";
  fusion.control("close_window", Json::object({{"hwnd", prompt}}));
  const std::int64_t other = fusion.control("open_window", Json::object({{"title", "Mail"}}))["hwnd"].as_int();
  fusion.control("user", Json::object({{"focus", other}}));
  // Just over five minutes without a driving verb, about 7.5 real seconds at speed 40.
  sleep_secs(301);
  janitor_sweep(context, state);
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "shown"}));
}

TEST(janitor_sweep, LooksWhatTheUserHasLeftOpen) {
  const Simulator fusion(Simulator::Fusion::running, kSpeed);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  JanitorState state;
  record_driving_verb(context);  // an agent's
  const std::int64_t other = fusion.control("open_window", Json::object({{"title", "Mail"}}))["hwnd"].as_int();
  fusion.control("user", Json::object({{"focus", other}}));
  janitor_sweep(context, state);
  EXPECT_FALSE(documents_are_known(context)) << "he may go back to Fusion";
  // The first sweep came right after the user left Fusion and learned nothing. A minute later,
  // with the same state, the sweep looks at the documents.
  sleep_secs(60);
  janitor_sweep(context, state);
  EXPECT_TRUE(documents_are_known(context));
}

TEST(janitor_sweep, ClosesScratchOnlyWhileNobodyChangedIt) {
  const Simulator fusion(Simulator::Fusion::running, kSpeed);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  for (const char* name : {"viewed", "edited"}) open_scratch_document(fusion, program, name);
  fusion.control("user_edits", Json::object({{"name", "edited"}}));  // between two sweeps
  sleep_secs(301);
  // The state is made after the edit, so no earlier sweep can have noticed it; the sweep has to
  // find out for itself that "edited" is no longer as it was opened.
  JanitorState state;
  janitor_sweep(context, state);
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "edited"}));
  // The viewed document went without any save prompt having to be answered.
  EXPECT_EQ(fusion.dialog_answers(), "");
}

TEST(janitor_sweep, TidiesUpOnceNobodyDrivesFusion) {
  const Simulator fusion(Simulator::Fusion::running, kSpeed);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  JanitorState state;
  open_changed_document(fusion, "preamp");
  open_scratch_document(fusion, program, "scratch");
  const std::int64_t offer = fusion.shows_dialog("update_offer");
  fusion.shows_dialog("crash_report");

  // A second program on the same Fusion does the driving. The first one's sweep has to respect
  // that too: it shows the badge and leaves all three documents and both dialogs alone.
  const TemporaryProgram second(fusion);
  HandlerContext others = second.context();
  record_driving_verb(others);
  janitor_sweep(context, state);
  EXPECT_TRUE(driving_badge_shown(context));
  EXPECT_EQ(open_documents(fusion).size(), 3u);
  EXPECT_EQ(fusion.dialog_answers(), "");

  sleep_secs(301);
  janitor_sweep(context, state);
  EXPECT_FALSE(driving_badge_shown(context));
  // Scratch is closed, but the changed "preamp" stays, as it was not opened as scratch.
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "preamp"}));
  EXPECT_EQ(actions(program), (std::vector<std::string>{"idle_doc_close", "crash_reporter_seen",
                                                        "crash_reporter_dismissed", "auto_update_click"}));
  fusion.control("close_window", Json::object({{"hwnd", offer}}));

  // It would make an empty footprint.
  fusion.shows_dialog("create_confirm");
  janitor_sweep(context, state);
  // Answers add up over the test, so only the end is compared.
  EXPECT_TRUE(fusion.dialog_answers().ends_with("create_confirm: No\n")) << fusion.dialog_answers();
  EXPECT_TRUE(fusion.control("state")["touched"].empty());
}

TEST(janitor_sweep, GrowsASmallWindowOnceInItsLife) {
  const Simulator fusion;
  fusion.control(
      "monitors",
      *parse_json(R"({"monitors": [{"left": 0, "top": 0, "width": 2560, "height": 1440, "primary": true}]})"));
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const Json main = *fusion_windows(context).main;
  const auto user = [&](const Json& does) { fusion.control("user", does); };
  const auto resize = [&](int left, int top, int width, int height) {
    const Json rect = Json::array({left, top, width, height});
    fusion.control("change_window", Json::object({{"hwnd", main}, {"rect", rect}}));
    return rect;
  };
  const auto after_sweeps = [&] {
    for (int sweep = 0; sweep < 2; ++sweep) {
      // With a new state for each sweep, whatever keeps a window from growing twice cannot be
      // stored in it.
      JanitorState state;  // the program may have started anew
      janitor_sweep(context, state);
    }
    const Rect rect = rect_normalize(fusion_windows(context).windows[0]["rect"]);
    return Json::array({rect.left, rect.top, rect.width, rect.height});
  };
  const Json users = resize(100, 100, 1200, 800);
  user(Json::object({{"focus", main}, {"works_on", true}}));
  EXPECT_EQ(after_sweeps(), users) << "the user works in it";
  user(Json::object({{"idle", 3600}}));
  // The size fits 92% of an area of 2560 x 1400: 2355 x 1288. Centred there, it leaves 102 on the
  // left and 56 at the top.
  EXPECT_EQ(after_sweeps(), Json::array({102, 56, 2355, 1288}));
  EXPECT_TRUE(fusion.asked("agent", "display").empty());
  // The window is small again and the user is still idle, but it has grown once already, so this
  // size is taken as wanted.
  const Json beside_a_data_sheet = resize(0, 0, 900, 700);
  EXPECT_EQ(after_sweeps(), beside_a_data_sheet);
}
