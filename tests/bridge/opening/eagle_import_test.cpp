// EAGLE files on their way into a simulated Fusion, through its two Open dialogs.

#include <gtest/gtest.h>

#include <algorithm>

#include "bridge/common/refusal.h"
#include "bridge/opening/import_dialogs.h"
#include "bridge/opening/open_dialog_step.h"
#include "core/base/text.h"
#include "core/lifecycle/addin_gates.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "tests/support/eventually.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/running_server.h"
#include "tests/support/simulator.h"

namespace {

constexpr std::string_view kParts =
    R"(<libraries><library name="parts"><packages><package name="0603"/></packages></library></libraries>)";

/// amp.sch and amp.brd, with two parts on the board; the schematic's path, as Windows writes it.
std::string write_design(const std::filesystem::path& folder) {
  const std::string head = R"(<eagle version="9.6.2"><drawing><layers/>)", tail = "</drawing></eagle>";
  EXPECT_EQ(write_file(folder / "amp.sch", head + "<schematic><parts/><sheets><sheet/></sheets></schematic>" + tail),
            "");
  EXPECT_EQ(write_file(folder / "amp.brd",
                       head + "<board>" + std::string(kParts) +
                           R"(<elements><element name="R1" library="parts" package="0603" value="" x="1" y="1"/>
<element name="R2" library="parts" package="0603" value="" x="5" y="1"/></elements></board>)" +
                           tail),
            "");
  return replace_all(path_text(folder / "amp.sch"), "/", "\\");
}

Json import_args(const std::string& schematic, std::string_view more = "{}") {
  Json args = Json::object({{"schPath", schematic}, {"wait", true}});
  return args.merge(*parse_json(more));
}

std::ptrdiff_t open_dialog_count(const Simulator& fusion) {
  const Json state = fusion.control("state");
  return std::ranges::count_if(state["windows"].items(),
                               [](const Json& window) { return window["title"] == Json("Open"); });
}

TEST(new_electronics_from_eagle, RefusesBeforeItTouchesFusion) {
  const TemporaryProgram program;
  const TemporaryFolder folder;
  const std::string schematic = write_design(folder.path());
  const auto run = [&](const Json& args) { return program.run("fusion_new_electronics_from_eagle", args); };
  for (const char* path : {"", "C:/amp.brd"})
    EXPECT_EQ(run(Json::object({{"schPath", path}, {"filePath", schematic}}))["errorCode"], Json("sch_path_required"));
  const Json missing = run(Json::object({{"filePath", "C:\\no\\AMP.SCH"}}));
  EXPECT_EQ(json_text(missing["missing"]), R"(["schPath","brdPath"])");
  EXPECT_EQ(missing["brdPath"], Json("C:/no/AMP.brd"));
  EXPECT_EQ(run(import_args(schematic))["errorCode"], Json("use_open_board_instead"));
  for (const char* text : {"", "<eagle><drawing><sch", "<eagle><drawing><board/></drawing></eagle>"}) {
    ASSERT_EQ(write_file(folder.path() / "amp.sch", text), "");
    EXPECT_EQ(run(import_args(schematic))["errorCode"], Json("unreadable_design")) << text;
  }
}

TEST(new_electronics_from_eagle, ImportsInTheBackgroundAndKeepsARecord) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const RunningServer server(program);
  program.program()->addresses.own_command = "http://127.0.0.1:" + std::to_string(server.port()) + "/command";
  const std::string schematic = write_design(fusion.home() / "designs");
  const Json window = fusion.control("state")["windows"][0]["hwnd"];
  fusion.control("change_window", Json::object({{"hwnd", window}, {"minimized", true}}));

  // Two at once, each with dialogs of its own.
  std::vector<Json> runs, records;
  for (int i = 0; i < 2; ++i)
    runs.push_back(program.run("new_electronics_from_eagle",
                               Json::object({{"schPath", path_text(std::filesystem::proximate(schematic))}})));
  for (const Json& started : runs) {
    EXPECT_EQ(started["partsExpected"], Json(2)) << started;
    const Json run = Json::object({{"runId", started["runId"]}});
    records.push_back(program.run("eagle_import_status", run));
    for (int look = 0; look < 200 && records.back()["finishedAt"].is_null(); ++look) {
      sleep_secs(2);
      records.back() = program.run("eagle_import_status", run);
    }
    EXPECT_EQ(records.back()["stage"], Json("done")) << records.back();
    EXPECT_EQ(json_text(records.back()["placed"]), R"(["R1","R2"])");
    EXPECT_EQ(json_text(records.back()["result"]["imported"]), R"(["amp.sch","amp.brd"])");
  }
  EXPECT_NE(records[0]["documentId"], records[1]["documentId"]);
  for (const Json& shown : fusion.control("state")["windows"].items())
    EXPECT_FALSE(shown["hwnd"] == window && shown["minimized"].is_true()) << "Fusion draws nothing meanwhile";
}

TEST(new_electronics_from_eagle, TheAddInHearsOfItBeforeItsCallersNextCommand) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  program.program()->addresses.own_command = program.program()->addresses.addin + "/command";  // where it takes long
  for (const char* fault : {R"({"kind": "error", "command": "note_opening"})",
                            R"({"kind": "slow", "command": "fusion_new_electronics_from_eagle", "seconds": 60})"})
    fusion.control("fault", parse_json(fault)->merge(Json::object({{"where", "addin"}})));
  program.run("new_electronics_from_eagle", Json::object({{"schPath", write_design(fusion.home() / "designs")}}));
  EXPECT_EQ(fusion.asked("addin", "note_opening").size(), 1);
  program.run("get_app_state");
  EXPECT_EQ(fusion.asked("addin", "note_opening").size(), 2);
}

TEST(new_electronics_from_eagle, KnowsItsDialogsWhileTheUserWorksInFusion) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const Json window = fusion.control("state")["windows"][0]["hwnd"];
  fusion.control("user", Json::object({{"focus", window}, {"works_on", true}}));
  const std::string schematic = write_design(fusion.home() / "designs");
  const Json done = program.run("new_electronics_from_eagle", Json::object({{"schPath", schematic}, {"wait", true}}));
  EXPECT_TRUE(done["success"].is_true()) << done;
}

TEST(new_electronics_from_eagle, KnowsItsBoardAmongThoseThatTheUserOpensMeanwhile) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::string schematic = write_design(fusion.home());
  const std::string his = path_text(fusion.home() / "his.brd");
  const std::string board = read_file(fusion.home() / "amp.brd").text;
  ASSERT_EQ(write_file(his, replace_all(board, "\"R2\"", "\"C7\"")), "");
  int looks = 0;
  program.program()->gates.around = [&](HandlerContext&, const std::string& command, const Json&,
                                        const std::function<Json()>& send) {
    if (command == "document_info" && ++looks == 2) fusion.control("open_document", Json::object({{"path", his}}));
    return send();
  };
  const Json imported = program.run("new_electronics_from_eagle", import_args(schematic));
  EXPECT_GT(looks, 1);
  EXPECT_TRUE(imported["success"].is_true()) << imported;
  EXPECT_EQ(json_text(imported["placed"]), R"(["R1","R2"])");
  EXPECT_EQ(imported["documentName"], Json("amp")) << imported;
}

TEST(new_electronics_from_eagle, TakesThePlaceOfWhatItsFilesWereBeforeUnlessSomebodyHasChangedThat) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::string schematic = write_design(fusion.home());
  const auto import = [&] { return program.run("new_electronics_from_eagle", import_args(schematic)); };
  const std::size_t others = open_documents(fusion).size();
  import();
  EXPECT_EQ(program.run("save_to_cloud", *parse_json(R"({"expectDocument": "amp"})"))["documentName"], Json("amp"));
  const std::string board = path_text(fusion.home() / "amp.brd");
  ASSERT_EQ(write_file(board, replace_all(read_file(board).text, "value=\"\"", "value=\"10k\"")), "");
  const Json again = import();
  EXPECT_EQ(open_documents(fusion).size(), others + 3) << again;

  fusion.control("text_command", *parse_json(R"({"command": "Electron.run MOVE 'R1' (3 3);"})"));  // by the user
  const Json third = import();
  EXPECT_TRUE(contains(json_text(third["earlierCopies"]), again["documentId"].as_text())) << third;
}

/// Another program shows an Open dialog all the while. It is none of Fusion's, and stays as it is.
class ImportBesideAnotherProgram : public testing::Test {
 protected:
  ImportBesideAnotherProgram() {
    fusion.control("open_window", *parse_json(R"({"title": "Open", "className": "#32770", "role": "dialog"})"));
  }
  void TearDown() override {
    EXPECT_EQ(open_dialog_count(fusion), 1) << "the other program's";
    EXPECT_EQ(json_text(fusion.control("state")["touched"]), "[]");
  }

  Json import(std::string_view more = "{}") const {
    return program.run("new_electronics_from_eagle", import_args(schematic, more));
  }
  void agent_fails_at(const char* verb) const {
    fusion.control("fault", Json::object({{"where", "agent"}, {"kind", "error"}, {"times", 3}, {"command", verb}}));
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
  const std::string schematic = write_design(fusion.home());
};

TEST_F(ImportBesideAnotherProgram, OpensNoDialogWithoutTheUsersApproval) {
  fusion.control("settings", *parse_json(R"({"shell_approved": false, "shell_answer": "deny"})"));
  EXPECT_EQ(import()["errorCode"], Json("needs_approval"));
}

TEST_F(ImportBesideAnotherProgram, SaysThatFusionRefused) {
  fusion.control("fault",
                 *parse_json(R"({"where": "addin", "kind": "error", "times": 1, "command": "run_modeling_script"})"));
  EXPECT_TRUE(import()["dialogOpened"].is_false());
}

TEST_F(ImportBesideAnotherProgram, TypesThePathWhereTheBoxCannotBeSet) {
  agent_fails_at("desktop_ui_set");
  const Json by_keyboard = import();
  EXPECT_TRUE(by_keyboard["success"].is_true()) << by_keyboard;
}

TEST_F(ImportBesideAnotherProgram, ClosesADialogThatTakesNoPath) {
  agent_fails_at("desktop_type");
  const Json stuck = import(R"({"_forceTypeFallback": true})");
  EXPECT_EQ(stuck["errorCode"], Json("open_dialog_stuck")) << stuck;
  EXPECT_TRUE(stuck["dialogClosed"].is_true());
}

TEST_F(ImportBesideAnotherProgram, ClosesADialogThatComesTooLate) {
  const char* const without_waiting = R"({"_openDialogWaitSec": 0})";
  EXPECT_EQ(import(without_waiting)["errorCode"], Json("open_dialog_not_seen"));
  const auto is_closed = [&] {
    return std::ranges::any_of(ledger_since(program.settings_dir(), 0), [](const Json& line) {
      return line["action"] == Json("eagle_import_late_dialog_closed");
    });
  };
  EXPECT_TRUE(eventually(is_closed));
}

TEST(new_electronics_from_eagle, FillsInTheDialogsOfAFusionThatAnsweredTooLate) {
  const Simulator fusion(Simulator::Fusion::running, 40);
  const TemporaryProgram program(fusion);
  program.program()->gates = addin_gates();
  const std::string schematic = write_design(fusion.home());
  fusion.control(
      "fault",
      *parse_json(
          R"({"where": "addin", "kind": "slow", "seconds": 200, "times": 1, "command": "run_modeling_script"})"));
  const Json imported = program.run("new_electronics_from_eagle", import_args(schematic));
  EXPECT_TRUE(imported["success"].is_true()) << imported;
  EXPECT_EQ(open_dialog_count(fusion), 0);
}

TEST(drive_open_dialog_step, StopsAtACrashDialogAndCancelsItsOwn) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const auto refusal = [&] {
    ImportRun run{context, begin_import()};
    try {
      drive_open_dialog_step(run, {.kind = "sch", .path = "amp.sch", .looks = 8});
    } catch (const Refusal& refused) {
      return refused.reply;
    }
    return Json();
  };
  fusion.shows_dialog("fusion_gpu_device_lost");
  const Json waiting = refusal();
  EXPECT_EQ(waiting["errorCode"], Json("fusion_graphics_error")) << waiting;
  EXPECT_EQ(waiting["stage"], Json("waiting for the sch Open dialog"));
  EXPECT_TRUE(waiting["openDialogCancelled"].is_false());

  fusion.shows_dialog("file_dialog");
  const Json typing = refusal();
  EXPECT_EQ(typing["stage"], Json("before typing the sch path")) << typing;
  EXPECT_EQ(fusion.dialog_answers(), "file_dialog: Cancel\n") << "the crash dialog stays for the caller to read";
  EXPECT_TRUE(fusion.asked("agent", "desktop_ui_set").empty());
  EXPECT_EQ(ledger_since(program.settings_dir(), 0).back()["action"], Json("eagle_import_crash_dialog"));
}

TEST(drive_open_dialog_step, LeavesTheUsersDialogAloneWhenFusionNeededNoSecondOne) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  ImportRun run{context, begin_import()};
  drive_open_dialog_step(run, {.kind = "brd", .path = "amp.brd", .looks = 1, .may_be_missing = true});
  fusion.shows_dialog("file_dialog");
  sleep_secs(30);
  EXPECT_EQ(open_dialog_count(fusion), 1);
}

}  // namespace
