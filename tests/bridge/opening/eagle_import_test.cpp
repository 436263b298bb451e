// EAGLE files on their way into a simulated Fusion, through its two Open dialogs.

#include <gtest/gtest.h>

#include "bridge/common/refusal.h"
#include "bridge/opening/import_dialogs.h"
#include "bridge/opening/open_dialog_step.h"
#include "core/base/text.h"
#include "core/lifecycle/addin_gates.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "core/system/files.h"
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
  std::string path = path_text(folder / "amp.sch");
  std::replace(path.begin(), path.end(), '/', '\\');
  return path;
}

Json import_args(const std::string& schematic, std::string_view more = "{}") {
  Json args = Json::object({{"schPath", schematic}, {"wait", true}});
  return args.merge(*parse_json(more));
}

std::vector<std::string> open_dialogs(const Simulator& fusion) {
  std::vector<std::string> titles;
  for (const Json& window : fusion.control("state")["windows"].items())
    if (window["title"] == Json("Open")) titles.push_back(window["image"].as_text());
  return titles;
}

}  // namespace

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
  EXPECT_NE(records[0]["documentName"], records[1]["documentName"]);
  for (const Json& shown : fusion.control("state")["windows"].items())
    EXPECT_FALSE(shown["hwnd"] == window && shown["minimized"].is_true()) << "Fusion draws nothing meanwhile";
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
  EXPECT_TRUE(imported["documentName"].as_text().starts_with("Untitled")) << imported;
}

TEST(new_electronics_from_eagle, LeavesNoDialogBehindAndNoOtherWindowTouched) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::string schematic = write_design(fusion.home());
  const auto import = [&](std::string_view more) {
    return program.run("new_electronics_from_eagle", import_args(schematic, more));
  };
  // Another program's Open dialog is none of Fusion's.
  fusion.control("open_window", *parse_json(R"({"title": "Open", "className": "#32770", "role": "dialog"})"));

  fusion.control("settings", *parse_json(R"({"shell_approved": false, "shell_answer": "deny"})"));
  EXPECT_EQ(import("{}")["errorCode"], Json("needs_approval"));
  fusion.control("settings", *parse_json(R"({"shell_approved": true})"));

  fusion.control("fault",
                 *parse_json(R"({"where": "addin", "kind": "error", "times": 1, "command": "run_modeling_script"})"));
  EXPECT_TRUE(import("{}")["dialogOpened"].is_false());

  const Json fault = *parse_json(R"({"where": "agent", "kind": "error", "times": 3, "command": "desktop_ui_set"})");
  fusion.control("fault", fault);
  const Json by_keyboard = import("{}");
  EXPECT_TRUE(by_keyboard["success"].is_true()) << by_keyboard;

  Json no_typing = fault;
  no_typing.set("command", "desktop_type");
  fusion.control("fault", no_typing);
  const Json stuck = import(R"({"_forceTypeFallback": true})");
  EXPECT_EQ(stuck["errorCode"], Json("open_dialog_stuck")) << stuck;
  EXPECT_TRUE(stuck["dialogClosed"].is_true());
  EXPECT_EQ(open_dialogs(fusion).size(), 1u);

  // Nobody waits for the dialog, so it is late by its nature.
  EXPECT_EQ(import(R"({"_openDialogWaitSec": 0})")["errorCode"], Json("open_dialog_not_seen"));
  const auto late = [&] {
    for (const Json& line : ledger_since(program.settings_dir(), 0))
      if (line["action"] == Json("eagle_import_late_dialog_closed")) return true;
    return false;
  };
  for (int look = 0; look < 100 && !late(); ++look) sleep_secs(2);
  EXPECT_TRUE(late());
  EXPECT_EQ(open_dialogs(fusion).size(), 1u);
  EXPECT_EQ(json_text(fusion.control("state")["touched"]), "[]");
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
  EXPECT_TRUE(open_dialogs(fusion).empty());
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
  EXPECT_EQ(open_dialogs(fusion).size(), 1u);
}
