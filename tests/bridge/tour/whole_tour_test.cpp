// Guided tours over HTTP, on a simulated Fusion.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <stdexcept>

#include "bridge/show/tour_snapshots.h"
#include "bridge/tour/tour.h"
#include "core/base/text.h"
#include "core/desktop/opened_by_work.h"
#include "core/lifecycle/addin_gates.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "os-win/os_host.h"
#include "tests/support/eventually.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/program_process.h"
#include "tests/support/running_server.h"
#include "tests/support/simulator.h"

namespace {

using Names = std::vector<std::string>;

// Drives tours through the same HTTP commands that a caller uses and reads progress back by
// polling. The simulator stands in for Fusion, its add-in and the desktop, and can be told to
// fail.
class WholeTour : public testing::Test {
 protected:
  WholeTour() { program.program()->gates = addin_gates(); }
  ~WholeTour() override {
    // Ends a tour that a test left running; after one that is over this does no harm.
    control("exit");
    // The tour's threads hold it for as long as they run.
    EXPECT_TRUE(eventually([&] { return current_tour(program.context()).use_count() <= 2; }));
  }

  Json post(std::string_view verb, std::initializer_list<Json::Member> args = {}) const {
    const Json request = Json::object({{"command", verb}, {"args", Json::object(args)}});
    // An answer that can't be parsed becomes null, so polling goes on and the expectation fails
    // instead of the test crashing.
    return parse_json(server.post(json_text(request)).body).value_or(Json());
  }
  Json start(std::string_view board = "BQ25792") const {
    return post("fusion_demo", {{"mode", "tour"}, {"board", board}});
  }
  Json control(std::string_view action) const { return post("fusion_demo_control", {{"action", action}}); }
  void press(std::string_view button) const { fusion.control("press_panel", Json::object({{"button", button}})); }
  // Makes the add-in refuse this command from now on, with an error text that tests can look for.
  void fails(std::string_view command) const {
    const Json answer = Json::object({{"success", false}, {"error", "Not today. Sorry."}});
    fusion.control("fault", Json::object({{"where", "addin"}, {"command", command}, {"answer", answer}}));
  }

  /// Runs `then` on the tour's thread before every add-in command from now on.
  void before_each_command(const std::function<void(const std::string& command)>& then) const {
    // Takes a copy of the function, since it is called long after this returns. The usual gates
    // still run afterwards, so commands are checked as they are without the hook. A second call
    // replaces the first hook.
    program.program()->gates.before = [then](HandlerContext& context, const std::string& command, const Json& args) {
      then(command);
      return addin_gates().before(context, command, args);
    };
  }

  // The list of closed documents appears at the end of the tidying up, so it marks the real end. A
  // tour that is merely done may still be closing things.
  static bool is_over(const Json& record) { return record["tourDocsClosed"].is_array(); }
  // Polls until the record fits. When time runs out it returns the last one seen, and the caller's
  // expectation then shows what was wrong.
  Json record_once(const std::function<bool(const Json& record)>& wanted) const {
    Json record;
    eventually([&] {
      record = post("fusion_demo_progress", {{"imagesAs", "paths"}});
      return wanted(record);
    });
    return record;
  }
  /// The record once `key` has that value, or once the tour is over.
  Json progress_until(std::string_view key, const Json& value) const {
    // A tour that ends early would otherwise keep the test waiting for a value that can't come any
    // more.
    return record_once([&](const Json& record) { return record[key] == value || is_over(record); });
  }
  Json final_record() const { return record_once(is_over); }

  static std::string beats(const Json& record) {
    Names played;
    // An exclamation mark stands for a beat that failed, so one string shows the order and the
    // outcome.
    for (const Json& step : record["steps"].items())
      played.push_back(step["step"].as_text() + (step["ok"].is_true() ? "" : "!"));
    return join(played, " ");
  }

  /// But for the blank design with which Fusion starts.
  Names documents() const {
    Names names = open_documents(fusion);
    std::erase(names, "Untitled");
    return names;
  }

  std::filesystem::path work_folder() const { return program.context().host().temp_dir() / "zurn-fusion-wrap"; }

  Json main_window() const {
    for (const Json& window : fusion.control("state")["windows"].items())
      if (window["title"].as_text().ends_with(" - Autodesk Fusion")) return window;
    // Null when no such window is open, which is how a test sees that Fusion isn't running.
    return {};
  }

  // Built in this order and destroyed in reverse: the server stops before the program, and the
  // program before the simulator.
  const Simulator fusion{Simulator::Fusion::running, 10};
  const TemporaryProgram program{fusion};
  const RunningServer server{program};
};

TEST_F(WholeTour, PlaysEightBeatsAndLeavesTheUsersThingsAsTheyWere) {
  // Open at the start are the user's work, another caller's, and what an earlier tour had to leave.
  open_changed_document(fusion, "Untitled parts");
  // Its name contains the board that the tour is asked for, so closing documents by a part of
  // their name would hit it.
  open_changed_document(fusion, "charger notes");
  open_scratch_document(fusion, program, "ZURN-TEST-parts");
  {
    // Notes "old" as a document that the tour's own kind of work opened. The block ends that work
    // before the new tour starts, which then finds one stale document to close.
    HandlerContext earlier = program.context();
    const Work tour(earlier, kTourId);
    note_opened(earlier, open_scratch_document(fusion, program, "old")["documentId"]);
  }
  // A folder with the title of the palette that the tour moves aside.
  fusion.control("open_window", Json::object({{"title", "Zurn"}, {"image", "explorer.exe"}}));
  const Json bounds = main_window()["rect"];

  const Json started = start("charger");
  EXPECT_EQ(started["estimatedSec"], Json(390)) << started;
  // Waits for the fifth beat, so that prev below has a played one to go back to.
  progress_until("step", "schematic");
  control("pause");
  progress_until("paused", true);
  // The user opens more, with and without changes, and has a beat shown again.
  const std::filesystem::path meanwhile = fusion.home() / "meanwhile.lbr";
  ASSERT_EQ(write_file(meanwhile, read_file(fusion.home() / "charger notes.lbr").text), "");
  // This one has no changes. It must stay open because the user opened it, not because closing it
  // would lose work.
  fusion.control("open_document", Json::object({{"path", path_text(meanwhile)}, {"modified", false}}));
  open_changed_document(fusion, "ADS8588SIPM breakout");
  control("prev");
  const Json record = final_record();

  // Prev leads from schematic back to chip, and both play again: ten steps for eight beats.
  // openedBeats counts a beat once, while there is a shot for each step.
  EXPECT_EQ(beats(record), "library symbol footprint chip schematic chip schematic board2d board3d aps")
      << record["steps"];
  EXPECT_TRUE(record["failed"].is_false() && record["bound3d"].is_true());
  EXPECT_EQ(record["stepLabel"], Json("Tour complete"));
  EXPECT_EQ(record["result"]["openedBeats"], Json(8));
  EXPECT_EQ(record["shotCount"], Json(10));
  // The sixth step is the repeated chip, which takes the document that is open already instead of
  // making another.
  EXPECT_TRUE(record["steps"][5]["bind"]["reused"].is_true());
  EXPECT_EQ(record["staleDocsClosed"], Json(1));
  EXPECT_TRUE(record["steps"][3]["motion"]["viewChanged"].is_true()) << record["steps"][3];
  // The snapshot on disk has to agree with the last answer, for it is what a later program can
  // still show.
  EXPECT_EQ((*tour_snapshot_read(program.settings_dir(), started["demoId"].as_text()))["tourDocsClosed"],
            record["tourDocsClosed"]);

  // Of those open at the start just "old" is gone. What the user opened during the tour stays,
  // even the design named after the sample part.
  EXPECT_EQ(documents(),
            (Names{"Untitled parts", "charger notes", "ZURN-TEST-parts", "meanwhile", "ADS8588SIPM breakout"}));
  EXPECT_EQ(main_window()["rect"], bounds);
  for (const Json& touch : fusion.control("state")["touched"].items())
    EXPECT_EQ(touch["detail"], Json("bottom")) << touch;  // at most sent behind Fusion
}

TEST_F(WholeTour, ShowsTheHubsBoardAndMovesOnFromBeatsThatFail) {
  fusion.signs_in_to_cloud();
  fusion.control("put_design", Json::object({{"name", "Charger"}, {"folder", ""}}));
  // Both ways to a 3D board are blocked, the add-in's command and Fusion's own, so that this beat
  // has to fail.
  fails("show_3d_board");
  fusion.control("fault", Json::object({{"where", "fusion"}, {"command", "Electron.Create3DPackage"}}));
  start("Charger");
  const Json record = final_record();

  EXPECT_EQ(beats(record), "library symbol footprint chip schematic board2d board3d! aps") << record["steps"];
  const Json& steps = record["steps"];
  // The failed package command is made up for by importing a model, so the chip still counts as
  // shown.
  EXPECT_TRUE(steps[3]["fallback"]["importStep"].is_true()) << steps[3];
  EXPECT_TRUE(steps[4]["hubBoard"].is_true()) << steps[4];
  EXPECT_TRUE(steps[6]["failedNarration"].is_true());
  EXPECT_TRUE(steps[7]["hits"].is_integer()) << steps[7];
  // One lost beat marks the tour as failed although the later one was played.
  EXPECT_TRUE(record["failed"].is_true());
  EXPECT_EQ(record["result"]["failedSteps"], Json::array({"board3d"}));
  EXPECT_EQ(documents(), Names{});
}

TEST_F(WholeTour, ShowsItsOwnBoardWhenTheUserHasTurnedToItsNamesake) {
  fusion.signs_in_to_cloud();
  // Two designs of one name in different folders. The tour is started with the urn of the second,
  // so the name can't tell them apart.
  const Json mine = fusion.control("put_design", Json::object({{"name", "Charger"}, {"folder", "Mine"}}))["urn"];
  const Json shown = fusion.control("put_design", Json::object({{"name", "Charger"}}))["urn"];
  // The user's design comes to the front right before the 3D board is asked for. A tour that went
  // by the name of the open design would then show the wrong one.
  before_each_command([&, mine](const std::string& command) {
    if (command == "show_3d_board") post("fusion_open_by_urn", {{"urn", mine}});
  });
  post("fusion_demo", {{"mode", "tour"}, {"boardUrn", shown}});
  const Json record = final_record();

  EXPECT_EQ(beats(record), "library symbol footprint chip schematic board2d board3d aps") << record["steps"];
  EXPECT_EQ(documents(), (Names{"Charger", "Charger", "Charger"})) << "project, schematic and board, but no 3D board";
}

TEST_F(WholeTour, WithoutABoardOfItsOwnShowsNone) {
  const Json mine = fusion.control("put_design", Json::object({{"name", "Mine"}}))["urn"];
  ASSERT_TRUE(post("fusion_open_by_urn", {{"urn", mine}})["success"].is_true());
  // A folder stands where the tour would write its schematic, and the folder within keeps it from
  // being removed as an empty one.
  std::filesystem::create_directories(work_folder() / "ZURN-TEST-ADS8588SIPM.sch" / "in the way");
  // The chip doesn't open either, and the user looks at their own design meanwhile.
  fails("open_by_urn");
  fails("import_step");
  // Turns to another tab of the user's design at the moment the chip should open, so that the tour
  // finds a design in front that isn't its own.
  before_each_command([&](const std::string& command) {
    if (command == "open_by_urn") fusion.control("text_command", Json::object({{"command", "UI.SwitchToTab 2"}}));
  });
  start();
  const Json record = final_record();

  // The three board beats fail rather than show the user's design, which is still open at the end
  // with its three documents.
  EXPECT_EQ(beats(record), "library symbol footprint chip! schematic! board2d! board3d! aps") << record["steps"];
  EXPECT_EQ(documents(), (Names{"Mine", "Mine", "Mine"}));
}

TEST_F(WholeTour, AnExitDuringTheMintLeavesNoHalfMadeChip) {
  // The package document shows that the chip is half made. The hook may send the exit more than
  // once, which is allowed.
  before_each_command([&](const std::string&) {
    if (std::ranges::count(documents(), "LQFP64-10X10") > 0) control("exit");
  });
  start();
  EXPECT_EQ(beats(final_record()), "library symbol footprint chip!");
  EXPECT_EQ(documents(), Names{});
}

TEST_F(WholeTour, AnExitWhileTheLibraryOpensIsOverSoon) {
  // Written on the tour's thread and read by the test, hence atomic. A value above 0 also makes
  // the hook act on the first such command only.
  std::atomic<double> stopped_at = 0;
  before_each_command([&](const std::string& command) {
    if (command != "execute_text_command" || stopped_at > 0) return;
    control("exit");
    stopped_at = now_secs();
  });
  start();
  EXPECT_EQ(final_record()["stepLabel"], Json("Tour stopped"));
  // Measured from the moment the exit was accepted, so a wait for the library that ignores the
  // stop would exceed it.
  EXPECT_LT(now_secs() - stopped_at, 30);
}

TEST_F(WholeTour, AnExitDoesNotStartTheFusionThatTheUserHasQuit) {
  start();
  control("pause");
  // The pause has to take hold first, so that Fusion is quit between commands and not during one.
  progress_until("paused", true);
  fusion.control("kill_fusion");
  control("exit");
  // An empty list still means that the tidying up has finished; with Fusion gone there was nothing
  // to close.
  EXPECT_EQ(final_record()["tourDocsClosed"], Json::array());
  EXPECT_TRUE(main_window().is_null());
}

TEST_F(WholeTour, IsSteeredByPanelAndByVerb) {
  start();
  progress_until("step", "library");
  // The panel comes up on its own time, and a press before that would be lost.
  eventually([&] { return post("fusion_demo_progress")["panel"]["shown"].is_true(); });
  press("pause");
  const Json paused = progress_until("paused", true);
  EXPECT_EQ(paused["presses"][0]["via"], Json("callback"));
  const std::int64_t played = paused["beatIndex"].as_int();

  // Sent while the tour is paused: it moves on by one beat all the same, and back then returns to
  // the one before.
  control("next");
  progress_until("beatIndex", played + 1);
  press("back");
  EXPECT_EQ(progress_until("beatIndex", played)["beatIndex"], Json(played));
  press("stop");
  const Json record = final_record();

  // Two buttons on the panel and two by other means would not be told apart by number: pause,
  // next, back and stop all land in one list.
  EXPECT_EQ(record["presses"].size(), 4u) << record["presses"];
  // A stop by the user is recorded as an exit and not as a failure.
  EXPECT_TRUE(record["exited"].is_true() && record["failed"].is_false()) << record["steps"];
  EXPECT_EQ(record["stepLabel"], Json("Tour stopped"));
  EXPECT_EQ(record["windowsRestored"], Json(1));
  EXPECT_EQ(documents(), Names{});
}

TEST_F(WholeTour, AnExitRightAfterTheStartHolds) {
  open_changed_document(fusion, "mine");
  start();
  // No beat may have begun yet, but the exit is queued like any other and must not be lost while
  // the tour starts.
  EXPECT_EQ(control("exit")["result"]["queued"], Json("exit"));
  const Json record = final_record();
  EXPECT_TRUE(record["exited"].is_true() && record["failed"].is_false()) << record;
  EXPECT_EQ(documents(), Names{"mine"});

  // A new tour is accepted because the last record showed the old one's documents closed. From now
  // on the old id is answered from its snapshot.
  EXPECT_NE(start()["demoId"], record["demoId"]);
  EXPECT_EQ(progress_until("step", "library")["step"], Json("library"));
  EXPECT_TRUE(post("fusion_demo_progress", {{"demoId", record["demoId"]}})["fromSnapshot"].is_true());
}

TEST_F(WholeTour, IsTakenAwayByTheNextProgramWhenItsOwnWasKilled) {
  open_changed_document(fusion, "mine");
  const auto shows_remote = [&] { return !fusion.control("state")["panels"].empty(); };
  // A process of its own, so that it can be killed while its tour runs; the fixture's program
  // can't be.
  ProgramProcess first(program_folder() / "simulated_program.exe");
  const auto ask_first = [&](const char* request) {
    return parse_json(http_post_json(first.command_url(), request, 3000).body).value_or(Json());
  };
  EXPECT_TRUE(ask_first(R"({"command": "fusion_demo", "args": {"mode": "tour"}})")["success"].is_true());
  // Waits for a first step, so that the panel and a document of the tour are there to be left
  // behind.
  EXPECT_TRUE(eventually([&] { return !ask_first(R"({"command": "fusion_demo_progress"})")["steps"].empty(); }));
  EXPECT_TRUE(shows_remote());
  EXPECT_EQ(documents().size(), 2u);
  first.kill();
  // It isn't used by name, but it has to live to the end of the test, since its start does the
  // tidying up that the killed one could not. The user's document stays.
  const ProgramProcess next(program_folder() / "simulated_program.exe");
  EXPECT_TRUE(eventually([&] { return !shows_remote() && documents() == Names{"mine"}; }));
}

TEST_F(WholeTour, EndsWhenTheLibraryDoesNotOpen) {
  // Without the library there is nothing for the later beats to show, so this failure ends the
  // tour, unlike that of a single board.
  fails("execute_text_command");
  start();
  const Json record = final_record();
  EXPECT_EQ(beats(record), "library!");
  EXPECT_EQ(record["stepLabel"], Json("Tour failed: the sample library did not open"));
  EXPECT_TRUE(record["failed"].is_true() && contains(record["error"].as_text(), "Not today")) << record;
  EXPECT_EQ(record["windowsRestored"], Json(1));
}

TEST_F(WholeTour, EndsBeforeTheFirstBeatWithoutItsSample) {
  // A folder with the sample's name keeps the file from being written.
  std::filesystem::create_directories(work_folder() / "ZurnDemoSample.lbr" / "in the way");
  start();
  const Json record = progress_until("done", true);
  EXPECT_TRUE(record["failed"].is_true()) << record;
  EXPECT_EQ(record["stepLabel"], Json("Tour failed: no sample library"));
  // The step is still the one from before the first beat, as none was played.
  EXPECT_EQ(record["step"], Json("starting"));
}

TEST_F(WholeTour, ARunThatThrowsGivesTheDesktopBack) {
  before_each_command([](const std::string& command) {
    // Throws on the tour's own thread, in the middle of a beat. The record gives a general message
    // and not the text of the exception.
    if (command == "electron_zoom") throw std::runtime_error("out of order");
  });
  const Json bounds = main_window()["rect"];
  start();
  const Json record = final_record();
  EXPECT_TRUE(record["done"].is_true() && record["failed"].is_true()) << record;
  EXPECT_EQ(record["error"], Json("the tour thread ended unexpectedly"));
  // The panel, the window's place and the right to start a new tour have to be given back even
  // when the run ends this way.
  EXPECT_TRUE(fusion.control("state")["panels"].empty());
  EXPECT_EQ(main_window()["rect"], bounds);
  EXPECT_TRUE(start()["success"].is_true());
}

}  // namespace
