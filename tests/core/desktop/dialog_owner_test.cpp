/*
 * A dialog is held to belong to the user, to the program or to nobody, depending on where the
 * input goes, how long ago it was and whether a command is at work. Each case acts out a short
 * story with the helpers below and returns its dialog, whose owner is then compared. The cases
 * share one simulator and one program, so the notes of earlier looks carry over, and the order of
 * steps within a case matters.
 */
#include "core/desktop/dialog_owner.h"

#include <gtest/gtest.h>

#include <functional>

#include "core/desktop/windows.h"
#include "core/system/clock.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(dialog_owner, TellsTheUsersDialogsFromLeftoversAndTheProgramsOwn) {
  const Simulator fusion(Simulator::Fusion::running, 60);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const Json main = *fusion_windows(context).main;
  const Json mail = fusion.control("open_window", Json::object({{"title", "Mail"}}))["hwnd"];
  const auto input_in = [&](const Json& window) { fusion.control("user", Json::object({{"focus", window}})); };
  const auto nobody_here = [&] { fusion.control("user", Json::object({{"idle", 3600}})); };
  // Notes the dialogs that are open at this moment, which can settle an owner before the input
  // moves on.
  const auto look = [&] { note_dialogs(context, list_fusion_windows(context)); };
  const auto shows = [&] { return fusion.shows_dialog("file_dialog"); };
  // The work lasts until the lambda returns, so the dialog comes up while the command is running.
  const auto command_shows = [&] {
    const WorkInFusion work(context);
    return shows();
  };
  // A command that begins and ends without raising anything.
  const auto command_runs = [&] { const WorkInFusion work(context); };

  struct Case {
    const char* name;
    std::function<std::int64_t()> happens;  // answers the dialog
    std::string_view owner;
  };
  const Case cases[] = {
      {"raised by Fusion while he types elsewhere",
       [&] {
         input_in(mail);
         look();
         return shows();
       },
       "nobody"},
      {"up while nobody is here",
       [&] {
         nobody_here();
         return shows();
       },
       "nobody"},
      {"opened right after a command",
       [&] {
         command_runs();
         input_in(main);
         return shows();
       },
       "user"},
      {"opened, then left for another program",
       [&] {
         command_runs();
         input_in(main);
         const std::int64_t dialog = shows();
         // This look happens while he is still in Fusion; afterwards the dialog stays his, even
         // with the input elsewhere.
         look();
         input_in(mail);
         return dialog;
       },
       "user"},
      {"raised by a command while he works",
       [&] {
         input_in(main);
         return command_shows();
       },
       "program"},
      {"raised by a command, and he goes on in it",
       [&] {
         const std::int64_t dialog = command_shows();
         // The pause sets his input apart from the moment the command raised the dialog.
         sleep_secs(5);
         input_in(main);
         return dialog;
       },
       "user"},
      {"his, found by a command while the add-in tells nothing",
       [&] {
         input_in(main);
         const std::int64_t dialog = shows();
         // The add-in refuses one health check, so the look has to manage without its word, and
         // the running command must not claim the dialog.
         fusion.control("fault",
                        *parse_json(R"({"where": "addin", "command": "/health", "kind": "refuse", "times": 1})"));
         const WorkInFusion work(context);
         look();
         return dialog;
       },
       "user"},
      {"up soon after a command, with nobody in Fusion",
       [&] {
         // The input is in another program, so the command that has just ended is the likelier
         // source.
         input_in(mail);
         command_runs();
         return shows();
       },
       "program"},
      {"untouched for long",
       [&] {
         input_in(main);
         const std::int64_t dialog = shows();
         EXPECT_TRUE(is_users_dialog(context, dialog));
         // Just over ten minutes without a touch end his claim, which the line above has shown to
         // exist.
         sleep_secs(601);
         input_in(mail);
         return dialog;
       },
       "nobody"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    look();
    const std::int64_t dialog = c.happens();
    EXPECT_EQ(owner_name(dialog_owner(context, dialog)), c.owner);
    // A dialog left open would still be there for the next case.
    fusion.control("close_window", Json::object({{"hwnd", dialog}}));
  }
}
