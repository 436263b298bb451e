// The program as a user gets it: out of its zip, with Windows' own processes and windows.

#include <gtest/gtest.h>

#include <future>
#include <set>

#include "core/base/json.h"
#include "core/system/environment.h"
#include "core/system/http.h"
#include "os-win/os_host.h"
#include "tests/os-win/stand_in.h"
#include "tests/support/program_process.h"
#include "tests/support/simulator.h"

namespace fs = std::filesystem;

namespace {

// An empty line stands for the end in read_line, so reading stops at the first blank line too.
// Reading to the end also lets the command finish before its object asks it to end.
std::vector<std::string> printed_by(const std::vector<std::string>& command) {
  const LinuxProgram program(command);
  std::vector<std::string> lines;
  for (std::string line; !(line = program.read_line()).empty();) lines.push_back(line);
  return lines;
}

// An answer that isn't JSON becomes an object with the problem and the program's log under
// "error". The caller's check of "success" then fails and can print the reason.
Json post(const ProgramProcess& program, std::string_view verb, const Json& args = Json::object()) {
  const std::string request = json_text(Json::object({{"command", verb}, {"args", args}}));
  const HttpAnswer answer = http_post_json(program.command_url(), request, 10000);
  return parse_json(answer.body).value_or(Json::object({{"error", answer.problem + program.log()}}));
}

// Each test unpacks the zip into a home of its own whose name isn't ASCII, and points the user's
// folders there before it starts the program. A child takes the environment as it is at its start,
// so later changes wouldn't reach it.
class Package : public testing::Test {
 protected:
  Package() {
    printed_by({"python3", "-m", "zipfile", "--extract", WINDOWS_ZIP, path_text(home)});
    variables.set("USERPROFILE", home.string());
    variables.set("APPDATA", (home / "Roaming").string());
    variables.set("LOCALAPPDATA", (home / "Local").string());
  }

  const TemporaryFolder folder;
  const fs::path home = folder.path() / "Jürgen 李";
  const fs::path exe = home / "zurn-velquin" / "zurn-velquin.exe";
  OwnVariables variables;
};

}  // namespace

TEST_F(Package, NeedsOnlyWindowsAndHoldsNothingOfTheTests) {
  const std::set<std::string> windows = {"advapi32.dll", "bcrypt.dll", "crypt32.dll", "kernel32.dll",
                                         "msvcrt.dll",   "shcore.dll", "user32.dll",  "ws2_32.dll"};
  // The path is passed as $0 and not pasted into the script, so the shell doesn't parse its blanks
  // and special characters.
  const auto needed = printed_by({"sh", "-c", "objdump -p \"$0\" | sed -n 's/.*DLL Name: //p'", path_text(exe)});
  // Without this, a failing objdump would give an empty list and the loop below would pass without
  // checking anything.
  EXPECT_FALSE(needed.empty());
  for (const std::string& dll : needed) EXPECT_TRUE(windows.contains(lower(dll))) << dll;
  for (const char* of_tests : {"ZURN_SIM_WINDOWS_URL", "ZURN_LINUX_SIDE"})
    EXPECT_FALSE(contains(read_file(exe).text, of_tests)) << of_tests;
  for (const char* file : {"README.md", "licences/curl.txt", "resources/samples/ADS8588SIPM.step"})
    EXPECT_NE(read_file(exe.parent_path() / file).text, "") << file;
}

TEST_F(Package, InstallsItsAddinAndKeepsItsPort) {
  const fs::path addins = home / "Roaming/Autodesk/Autodesk Fusion 360/API/AddIns";
  fs::create_directories(addins);
  const ProgramProcess first(exe);
  const std::string shipped = read_file(exe.parent_path() / "addin/ZurnBridge/ZurnBridge.py").text;
  // A missing file reads as "", so two missing files would count as equal in the next check.
  EXPECT_NE(shipped, "");
  EXPECT_EQ(read_file(addins / "ZurnBridge/ZurnBridge.py").text, shipped) << first.log();
  // The program logs its test settings, as LaunchesDrivesAndEndsFusion expects; here none may be
  // in force.
  EXPECT_FALSE(contains(first.log(), "for tests")) << first.log();

  // The port is taken, so the second program has to end by itself. Its constructor returns as soon
  // as that has happened.
  ProgramProcess second(exe, first.port());
  EXPECT_FALSE(second.running()) << second.log();
  EXPECT_TRUE(post(first, "fusion_describe")["success"].is_true());
}

TEST_F(Package, LandsAllEditsOfOneLibraryHoweverItIsSpelled) {
  const ProgramProcess program(exe);
  const auto add_symbol = [&](int number) {
    // Odd and even numbers spell the same file in different case, with a letter outside ASCII. If
    // the program told libraries apart by spelling, two edits could start from the same old text
    // and one symbol would be lost.
    const fs::path library = home / (number % 2 ? "BÜCHER.LBR" : "bücher.lbr");
    return post(program, "fusion_create_symbol",
                Json::object({{"libraryPath", path_text(library)},
                              {"name", "PART" + std::to_string(number)},
                              {"pins", "1,A,left,100"}}));
  };
  std::vector<std::future<Json>> edits;
  // std::launch::async starts each edit at once on its own thread; the default policy could put
  // them off until get() and run them one by one.
  for (int number = 0; number < 40; ++number) edits.push_back(std::async(std::launch::async, add_symbol, number));
  for (std::future<Json>& edit : edits) {
    const Json answer = edit.get();
    EXPECT_TRUE(answer["success"].is_true()) << answer;
  }
  // Splitting at 40 matches gives 41 parts, hence the 1 taken off.
  EXPECT_EQ(split(read_file(home / "bücher.lbr").text, "<symbol name=\"PART").size() - 1, 40u);
}

TEST_F(Package, TakesItsSidecarAlongWhenItIsKilled) {
  put_stand_in(exe.parent_path() / "velquin-sidecar.exe");
  variables.set("ZURN_FUSION_SIDECAR", "1");
  const auto log = home / "program.log";
  // Not a ProgramProcess, because that ends its child together with all that the child started,
  // and the test would prove nothing.
  const StartedProgram program = start_program({.command = {exe.string(), "--port", "0"}, .output = log});
  const auto sidecar_runs = [] { return os_host_new()->any_runs({"velquin-sidecar.exe"}); };
  EXPECT_TRUE(eventually([&] { return contains(read_file(log).text, "the sidecar runs"); }) && sidecar_runs());
  // Only the program itself is ended here; the sidecar has to go without being told.
  EXPECT_TRUE(end_process(program.pid));
  EXPECT_TRUE(eventually([&] { return !sidecar_runs(); }));
}

/// The process is the stand-in's; the add-in, the windows and the agent are the simulator's.
TEST_F(Package, LaunchesDrivesAndEndsFusion) {
  const Simulator fusion(Simulator::Fusion::closed, 5);
  const fs::path local = environment("LOCALAPPDATA");
  const fs::path build = install_stand_in(local);
  const ProgramProcess program(exe);
  EXPECT_TRUE(contains(program.log(), "a setting for tests is in force: ZURN_CLOCK_SPEED=")) << program.log();
  EXPECT_TRUE(post(program, "fusion_readiness")["running"].is_false());

  // The answer to fusion_start comes only when Fusion is ready, so it waits on another thread
  // while this one plays Fusion's part.
  auto starting = std::async(std::launch::async, [&] { return post(program, "fusion_start"); });
  // The window's file shows that the program has really launched the process; only then does the
  // simulated Fusion begin to start.
  ASSERT_TRUE(eventually([&] { return fs::exists(build / "window"); }));
  fusion.control("start_fusion", Json::object({{"start_seconds", 1}, {"wait", 600}, {"addin", false}}));
  const Json started = starting.get();
  EXPECT_TRUE(started["success"].is_true()) << started;

  const std::string library = path_text(home / "Bibliothek µ😀.lbr");
  post(program, "fusion_create_symbol",
       Json::object({{"libraryPath", library}, {"name", "U"}, {"pins", "1,A,left,100"}}));
  const Json opened = post(program, "fusion_open_lbr", Json::object({{"filePath", library}}));
  EXPECT_TRUE(opened["success"].is_true()) << opened;
  const Json documents = post(program, "fusion_document_info");
  // The document bears the file's name without ".lbr", and its last characters must survive the
  // whole way there and back.
  EXPECT_TRUE(documents["data"]["activeDocument"].as_text().ends_with("µ😀")) << documents;

  const Json killed = post(program, "fusion_kill");
  EXPECT_TRUE(killed["success"].is_true()) << killed;
  // Checked once and not polled: fusion_kill may answer only when the processes are gone.
  EXPECT_FALSE(os_host_new()->any_runs({"Fusion360.exe", "FusionCEF.exe"}));
}
