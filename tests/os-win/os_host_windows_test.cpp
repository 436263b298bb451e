// The host on Windows' own processes and windows.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/win32.h"
#include "os-win/os_host.h"
#include "os-win/window_system.h"
#include "tests/os-win/stand_in.h"
#include "tests/support/eventually.h"
#include "tests/support/own_variables.h"
#include "tests/support/temporary_folder.h"

namespace fs = std::filesystem;

namespace {

class WindowsHost : public testing::Test {
 protected:
  WindowsHost() { variables.set("LOCALAPPDATA", local.string()); }
  ~WindowsHost() override {
    // This runs before any member is destroyed, because Windows won't delete a program file that
    // still runs. The launcher comes first, as it could otherwise start another Fusion360.exe
    // after those were listed.
    for (const char* program : {"FusionLauncher.exe", "Fusion360.exe", "FusionCEF.exe"})
      for (const std::uint32_t pid : host->autodesk_pids(program)) host->end_tree(pid);
  }

  /// What the stand-in notes in that file.
  std::int64_t noted(const char* file) const {
    eventually([&] { return read_file(build / file).text.ends_with('\n'); });
    return std::stoll(read_file(build / file).text);
  }
  std::int64_t launch() const {
    // The handle is noted after the window has been created, so the number returned here names an
    // existing window.
    EXPECT_FALSE(host->launch_fusion());
    return noted("window");
  }
  void tell(const char* what) const { ASSERT_EQ(write_file(build / what, ""), ""); }

  const TemporaryFolder folder;
  const fs::path local = folder.path() / "Jürgen 李";
  const fs::path build = install_stand_in(local);
  OwnVariables variables;
  const std::unique_ptr<OsHost> host = os_host_new();
};

// Both are settings of the whole user session, not of this process, which is why a test has to
// compare them before and after.
std::pair<DWORD, int> lock_timeout_and_animation() {
  DWORD timeout = 0;
  ANIMATIONINFO animation{sizeof animation, 0};
  SystemParametersInfoW(SPI_GETFOREGROUNDLOCKTIMEOUT, 0, &timeout, 0);
  SystemParametersInfoW(SPI_GETANIMATION, sizeof animation, &animation, 0);
  return {timeout, animation.iMinAnimate};
}

}  // namespace

TEST_F(WindowsHost, LaunchesFusionMinimisedAndEndsItsWholeTree) {
  using namespace std::chrono_literals;
  EXPECT_TRUE(host->fusion_pids().empty());
  const auto before = fs::file_time_type::clock::now();
  launch();
  // The launcher notes the show state from its startup info; without STARTF_USESHOWWINDOW it would
  // note SW_SHOWDEFAULT.
  EXPECT_EQ(noted("shown"), SW_SHOWMINNOACTIVE);
  const std::vector<std::uint32_t> pids = host->fusion_pids();
  // FusionCEF.exe runs by now too, since it is started before the window is made, but it doesn't
  // count here.
  ASSERT_EQ(pids.size(), 1u);
  EXPECT_GE(host->fusion_started_at(), before - 1s);
  EXPECT_LE(host->fusion_started_at(), fs::file_time_type::clock::now() + 1s);
  // One running name is enough, and case doesn't matter.
  EXPECT_TRUE(host->any_runs({"nothing.exe", "FUSIONcef.EXE"}));

  EXPECT_TRUE(host->end_tree(pids[0]));
  EXPECT_TRUE(eventually([&] { return !host->any_runs({"Fusion360.exe", "FusionCEF.exe"}); }));
  // The tree is gone, so the same pid can't be ended twice.
  EXPECT_FALSE(host->end_tree(pids[0]));
}

TEST_F(WindowsHost, KnowsAnotherMakersProgramOfTheSameName) {
  // Both programs share a file name and differ only in their folder; the capitals in AUTODESK show
  // that its case is ignored.
  ChildProgram other({{put_stand_in(local / "Compositor/Fusion.exe").string()}});
  EXPECT_TRUE(host->autodesk_pids("Fusion.exe").empty());
  ChildProgram autodesks({{put_stand_in(local / "AUTODESK/Fusion.exe").string()}});
  EXPECT_EQ(host->autodesk_pids("Fusion.exe").size(), 1u);
}

TEST_F(WindowsHost, EndsAChildWithAllThatItStarted) {
  {
    const ChildProgram child({{(build / "Fusion360.exe").string()}});
    // Once the window is noted, the child has already started its FusionCEF.exe, so the next check
    // can't come too early.
    noted("window");
    EXPECT_TRUE(host->any_runs({"FusionCEF.exe"}));
  }
  EXPECT_TRUE(eventually([&] { return !host->any_runs({"Fusion360.exe", "FusionCEF.exe"}); }));
}

TEST_F(WindowsHost, LeavesNoOpenFileToAChild) {
  // The handle is inheritable, and a share mode of 0 forbids any second opening. Had the child
  // received a copy, opening the file again would fail even after this process closed its own.
  SECURITY_ATTRIBUTES inherited{sizeof inherited, nullptr, TRUE};
  const auto open_alone = [&] {
    return Handle(CreateFileW((local / "held").c_str(), GENERIC_WRITE, 0, &inherited, OPEN_ALWAYS, 0, nullptr));
  };
  Handle file = open_alone();
  const ChildProgram child({{(build / "FusionCEF.exe").string()}});
  ASSERT_EQ(child.problem(), "");
  file = Handle();
  EXPECT_TRUE(open_alone());
}

TEST_F(WindowsHost, StartsNoBatchFile) {
  // Windows drops trailing dots and blanks from a file name, so the last spelling names a batch
  // file too. A batch file runs in cmd.exe, which has its own quoting: the quote and the & in the
  // argument could start a second command.
  for (const char* name : {"browser.bat", "browser.CMD", "browser.bat. "})
    EXPECT_EQ(start_program({{folder.write(name, "exit\r\n").string(), "\"&calc"}}).pid, 0u) << name;
}

TEST_F(WindowsHost, TellsWhereAWindowIsAndWhetherItHangs) {
  const std::int64_t window = launch();
  EXPECT_EQ(host->client_origin(window), std::pair(200, 150));
  // A number that is no window's handle gives the origin (0, 0), not a failure.
  EXPECT_EQ(host->client_origin(0x7654321), std::pair(0, 0));
  EXPECT_EQ(host->window_dpi_scale(window), 1);
  const WorkArea area = host->monitor_work_area(window).value_or(WorkArea());
  EXPECT_EQ(std::pair(area.width, area.height), std::pair(1280, 800));  // the screen of scripts/with_wine
  EXPECT_FALSE(host->window_is_maximised(window));
  tell("maximise");
  EXPECT_TRUE(eventually([&] { return host->window_is_maximised(window); }));

  EXPECT_TRUE(eventually([&] { return !host->window_is_hung(window); }));
  tell("hang");
  EXPECT_TRUE(eventually([&] { return host->window_is_hung(window); }));
  // Neither waits for it.
  window_system_new()->put_behind(window);
  window_system_new()->minimise(window);
  // Still hung, so both calls returned without the window having answered.
  EXPECT_TRUE(host->window_is_hung(window));
}

TEST_F(WindowsHost, SeesTheUserInFusionAndMinimisesIt) {
  const auto window = reinterpret_cast<HWND>(launch());
  // The key goes to the window in front, hence this order. Both steps are repeated because Windows
  // may refuse a change of foreground at first.
  EXPECT_TRUE(eventually([&] {
    SetForegroundWindow(window);
    keybd_event(VK_SHIFT, 0, 0, 0);
    keybd_event(VK_SHIFT, 0, KEYEVENTF_KEYUP, 0);
    return host->user_works_in_fusion(1);
  }));
  // No more keys are sent, so the window being in front isn't enough for long.
  EXPECT_TRUE(eventually([&] { return !host->user_works_in_fusion(1); }));
  host->keep_fusion_in_background(0, true);
  EXPECT_TRUE(eventually([&] { return host->user_chose_fusion(); }));

  window_system_new()->minimise(reinterpret_cast<std::intptr_t>(window));
  // Polled, because minimise doesn't wait for the window to act.
  EXPECT_TRUE(eventually([&] { return IsIconic(window); }));
}

TEST_F(WindowsHost, GivesTheUserTheirSettingsBack) {
  const auto before = lock_timeout_and_animation();
  // Locking and unlocking each ask window_system_new() anew, so giving the settings back can't
  // depend on keeping the first result.
  window_system_new()->lock_foreground(true);
  EXPECT_EQ(lock_timeout_and_animation(), std::pair(DWORD{300'000}, 0));
  window_system_new()->lock_foreground(false);
  EXPECT_EQ(lock_timeout_and_animation(), before);
}

TEST_F(WindowsHost, SpellsAPathWithoutBlanks) {
  const std::string spelled = host->short_path(path_text(folder.write("two words/a b.step", "solid")));
  EXPECT_FALSE(contains(spelled, " ")) << spelled;
  // Reading through the new spelling proves that it still names the same file.
  EXPECT_EQ(read_file(spelled).text, "solid");
  // A path that doesn't exist comes back unchanged, blanks included.
  EXPECT_EQ(host->short_path("Z:/no such file"), "Z:/no such file");
}

TEST(manifest, MakesTextsUtf8AndCoordinatesRealPixels) {
  // Windows reports UTF-8 as the code page of a process if its manifest asks for that, or if the
  // whole system is set so.
  EXPECT_EQ(GetACP(), UINT{CP_UTF8});
  EXPECT_EQ(GetAwarenessFromDpiAwarenessContext(GetThreadDpiAwarenessContext()), DPI_AWARENESS_PER_MONITOR_AWARE);
}

TEST(toolchain, ReadsPathsAsUtf8) {
  EXPECT_EQ(fs::path(std::string("körper 李😀.step")).native(), L"körper 李😀.step");
  // A narrow text that is appended is converted as well, not only one given to the constructor.
  EXPECT_EQ((fs::path(L"a") / "µ").native(), L"a\\µ");
}
