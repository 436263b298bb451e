/*
 * Files that Fusion saved in a crash are moved out of its recovery folders into one of the
 * program's own, and the recovery prompts are closed. The tests create such files for several
 * users, set their times and read what was moved. They hold to three rules: no file overwrites
 * another, files put back or written by the running Fusion stay, and a prompt is not answered
 * while its files could not be moved.
 */
#include "core/desktop/crash_recovery.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/dialog_closing.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

fs::path recovery_folder(const char* user) {
  return os_host_new()->local_dir() / "Autodesk" / "Autodesk Fusion 360" / user / "CrashRecovery";
}

void write(const fs::path& path, const char* text) { EXPECT_EQ(write_file(path, text), ""); }

}  // namespace

TEST(handle_relocate_recovery, OverwritesNothing) {
  const Simulator fusion(Simulator::Fusion::closed);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  // With no files there is no destination either, and that is not a failure.
  EXPECT_EQ(json_text(handle_relocate_recovery(context).to_json()), R"({"moved":0,"dest":null,"sources":[]})");

  // The names clash on purpose: each user has an "amp.f3d", and "amp_1.f3d" may already be the
  // name that a renamed copy would get.
  for (const char* user : {"A", "B", "C"}) {
    write(recovery_folder(user) / "amp.f3d", user);
    write(recovery_folder(user) / "amp_1.f3d", user);
  }
  const RecoveryRelocation moved = handle_relocate_recovery(context);
  EXPECT_EQ(moved.moved, 6);
  EXPECT_EQ(moved.sources.size(), 3u);
  // Counting the files themselves shows that none replaced another, which the reported number
  // could not.
  EXPECT_EQ(std::distance(fs::directory_iterator(*moved.dest), fs::directory_iterator()), 6);
  EXPECT_TRUE(fs::exists(recovery_folder("A"))) << "the notice says to move the files back there";
}

TEST(handle_relocate_recovery, LeavesWhatTheUserHasMovedBack) {
  const Simulator fusion(Simulator::Fusion::closed);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const fs::path file = recovery_folder("A") / "amp.f3d", later = recovery_folder("A") / "later.f3d";
  write(file, "of the crash");
  // Renaming keeps the time of the last write, so the file comes back looking as old as it was.
  fs::rename(*handle_relocate_recovery(context).dest / "amp.f3d", file);
  EXPECT_EQ(handle_relocate_recovery(context).moved, 0);
  write(later, "of the next crash");
  // Two seconds ahead puts this file clearly after the first move, however coarse the times of the
  // file system are.
  fs::last_write_time(later, fs::file_time_type::clock::now() + std::chrono::seconds(2));
  EXPECT_EQ(handle_relocate_recovery(context).moved, 1);
  EXPECT_TRUE(fs::exists(file));
}

TEST(handle_relocate_recovery, LeavesWhatTheRunningFusionWrote) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const fs::path old_file = recovery_folder("A") / "old.f3d", new_file = recovery_folder("A") / "new.f3d";
  write(old_file, "last week's");
  write(new_file, "this session's");
  // A day old, the file is from before this Fusion started; the other was written just now and may
  // still be in use.
  fs::last_write_time(old_file, fs::file_time_type::clock::now() - std::chrono::hours(24));
  EXPECT_EQ(handle_relocate_recovery(context).moved, 1);
  EXPECT_FALSE(fs::exists(old_file));
  EXPECT_TRUE(fs::exists(new_file));

  const RecoveryRelocation nothing = handle_relocate_recovery(context);
  EXPECT_FALSE(nothing.dest);
  // The folder is still named as a source, though the file left in it is not moved.
  EXPECT_EQ(nothing.sources.size(), 1u);
}

TEST(handle_dismiss_recovery, KeepsTheWorkAndClosesThePrompts) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  EXPECT_EQ(program.run("dismiss_recovery")["output"], Json("No recovery prompt was open."));
  for (const char* prompt : {"recovery", "recovery_question", "recovery_popup"}) fusion.shows_dialog(prompt);
  HandlerContext context = program.context();
  EXPECT_TRUE(handle_dismiss_recovery(context, 600).dismissed);
  // The main recovery window is closed last, although it was shown first.
  EXPECT_EQ(fusion.dialog_answers(), "recovery_question: No\nrecovery_popup: closed\nrecovery: Close\n");

  // A stubborn prompt stays open after its answer, and the verb must then report an error.
  fusion.shows_dialog("recovery_question", *parse_json(R"({"stubborn":true})"));
  EXPECT_EQ(program.run("dismiss_recovery")["errorCode"], Json("recovery_prompt_open"));
}

TEST(recovery_prompts, CloseOnlyOnceTheFilesAreSafe) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const fs::path file = recovery_folder("A") / "amp.f3d", rescued = context.host().home_dir() / ".zurn" / "recovery";
  for (const bool movable : {true, false}) {
    fs::remove_all(rescued);
    // A plain file in this place keeps the folder from being created, so the move has to fail. The
    // line above clears what the previous round left there.
    if (!movable) write(rescued, "a file where the folder belongs");
    for (const char* prompt : {"recovery", "recovery_question", "recovery_popup"}) {
      SCOPED_TRACE(fill("{}, {}", {prompt, movable ? "movable" : "not movable"}));
      fs::remove(program.settings_dir() / "recovery-files-moved");  // else it looks like one that was moved back
      write(file, "last week's");
      // A fresh file would count as the running Fusion's and stay for that reason.
      fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::hours(24));
      fusion.control("forget");
      const std::int64_t hwnd = fusion.shows_dialog(prompt);
      expire_blocking_dialogs(context, detect_blocking_dialogs(context));
      // The file and the prompt share their fate: both go, or both stay.
      EXPECT_EQ(fs::exists(file), !movable);
      EXPECT_EQ(fusion.dialog_answers().empty(), !movable) << fusion.dialog_answers();
      // A prompt left open would be found again in the next round.
      if (!movable) fusion.control("close_window", Json::object({{"hwnd", hwnd}}));
    }
  }
}
