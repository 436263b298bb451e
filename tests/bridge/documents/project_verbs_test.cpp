// New designs, from the arguments to documents in a simulated Fusion.

#include <gtest/gtest.h>

#include "bridge/common/board_edge.h"
#include "bridge/documents/test_project.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

constexpr std::string_view kLibrary =
    R"(<eagle version="9.6.2"><drawing><layers><layer number="1" name="Top" color="4" fill="1"/></layers><library>
<packages><package name="R0603"><smd name="1" x="-1" y="0" dx="1" dy="1" layer="1"/>
<smd name="2" x="1" y="0" dx="1" dy="1" layer="1"/></package></packages>
<symbols><symbol name="R"><pin name="1" x="-5.08" y="0" length="short"/><pin name="2" x="5.08" y="0" length="short" rot="R180"/>
</symbol></symbols><devicesets><deviceset name="SHUNT 5m" prefix="R"><gates><gate name="G$1" symbol="R" x="0" y="0"/></gates>
<devices><device name="-0603" package="R0603"><connects><connect gate="G$1" pin="1" pad="1"/>
<connect gate="G$1" pin="2" pad="2"/></connects><technologies><technology name=""/></technologies></device></devices>
</deviceset></devicesets></library></drawing></eagle>)";

Json project_args(const TemporaryFolder& folder, std::string_view more) {
  Json args = *parse_json(more);
  args.set("parentDir", path_text(folder.path()) + "//");
  return args;
}

/// "My Hub", which Fusion calls My_Hub.
class NewProject : public testing::Test {
 protected:
  Json create(std::string_view more = "{}") const {
    Json args = project_args(folder, R"({"name": "My Hub", "layers": 4})");
    return program.run("project_create", args.merge(*parse_json(more)));
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
  const TemporaryFolder folder;
};

std::size_t open_documents(const TemporaryProgram& program) {
  return program.run("get_app_state")["data"]["documents"].size();
}

}  // namespace

TEST(project_create, RefusesWithoutTouchingAnything) {
  const TemporaryProgram program;
  const TemporaryFolder folder;
  struct Case {
    const char* args;
    const char* error;
  };
  const Case cases[] = {
      {R"({"name": "  "})", "parentDir and name are required"},
      {R"({"name": "a/b"})", "name: letters, digits, space, _ . - (64 at most)"},
      {R"({"name": ".."})", "name: letters, digits, space, _ . - (64 at most)"},
      {R"({"name": "a", "layers": 0})", "layers is 2, 4, 6 or 8 in Fusion"},
  };
  for (const Case& c : cases) {
    const Json reply = program.run("fusion_project_create", project_args(folder, c.args));
    EXPECT_EQ(reply["errorCode"], Json("bad_args"));
    EXPECT_EQ(reply["error"], Json(c.error));
  }
  const Json plan =
      program.run("project_create", project_args(folder, R"({"name": " Hub ", "layers": "2", "dryRun": true})"));
  EXPECT_EQ(plan["plan"]["files"][0], Json(path_text(folder.path()) + "/Hub/Hub.sch")) << plan;
  EXPECT_EQ(plan["plan"]["layerSetup"], Json("(1*16)"));
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));

  std::filesystem::create_directory(folder.path() / "Hub");
  const std::string board = path_text(folder.write("Hub/Hub.brd", "somebody's board"));
  const Json refused = program.run("project_create", project_args(folder, R"({"name": "Hub"})"));
  EXPECT_EQ(refused["error"], Json(board + " exists")) << refused;
  EXPECT_EQ(read_file(board).text, "somebody's board");
}

TEST_F(NewProject, IsOpenAsASchematicAndABoard) {
  const std::size_t before = open_documents(program);
  const Json made = create(R"({"fab": null, "fabRules": "jlc"})");
  EXPECT_EQ(json_text(made["steps"]), R"(["board: opened","schematic: opened"])") << made;
  EXPECT_EQ(made["fabRules"]["recorded"], Json("jlc"));
  EXPECT_EQ(open_documents(program), before + 2);
  EXPECT_EQ(made["documentName"], program.run("get_app_state")["data"]["activeDocument"]);
  const Json text = *parse_json(R"({"expectDocument": "My Hub", "text": "Power", "at": [10, 100]})");
  const Json drawn = program.run("sch_text", text);
  EXPECT_EQ(drawn["documentId"], made["documentId"]) << "by their common name, both files are one design: " << drawn;
}

TEST_F(NewProject, TellsHowItsBoardGetsAnEdge) {
  const Json made = create();
  const Json my_hub = Json::object({{"expectDocument", "My_Hub"}});
  const Json board = program.run("routing_state", my_hub)["documentId"];
  EXPECT_TRUE(contains(made["_hint"].as_text(), how_to_draw_edge(board))) << made;
  EXPECT_EQ(program.run("placement_check", my_hub)["_hint"], Json(how_to_draw_edge(board)));
  EXPECT_TRUE(program.run("electron_run", edge_command(board))["success"].is_true());
  EXPECT_EQ(json_text(program.run("routing_state", my_hub)["outline"]),
            "[[0.0,0.0],[50.0,0.0],[50.0,30.0],[0.0,30.0]]");
}

TEST_F(NewProject, HasItsTitleAndVariablesAsAttributes) {
  const Json made = create(R"({"title": "a \"b\"\nc", "textVariables": {"rev": 2}})");
  const std::string schematic = read_file(made["files"][0].as_text()).text;
  EXPECT_TRUE(contains(schematic, R"(name="TITLE" value="a &quot;b&quot;&#10;c"/><attribute name="REV" value="2"/>)"))
      << schematic;
}

TEST_F(NewProject, TakesThePlaceOfAnEarlierOneOnlyWhenAsked) {
  const std::string board = create()["files"][1].as_text();
  EXPECT_EQ(write_file(board, "routed"), "");
  EXPECT_EQ(create()["errorCode"], Json("exists"));

  // The older schematic of that name is in front, but the new board never comes.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "execute_text_command", "kind": "error",
      "answer": {"success": false, "error": "busy"}})"));
  const Json failed = create(R"({"overwrite": true})");
  EXPECT_EQ(failed["error"], Json("Fusion did not open the board: busy")) << failed;
  EXPECT_EQ(json_text(failed["steps"]), R"(["board: not opened"])");
  EXPECT_EQ(failed["plan"]["backups"], Json::array({board + ".bak"}));
  EXPECT_EQ(read_file(board + ".bak").text, "routed");
}

TEST_F(NewProject, TellsThatAnEarlierOneWithChangesStaysOpen) {
  const Json first = create();
  EXPECT_FALSE(first.contains("earlierCopies")) << first;
  program.run("save_to_cloud", *parse_json(R"({"documentName": "My_Hub", "name": "My_Hub"})"));
  const Json board = program.run("routing_state", Json::object({{"expectDocument", "My_Hub"}}))["documentId"];
  EXPECT_TRUE(program.run("electron_run", edge_command(board))["success"].is_true());
  const Json again = create(R"({"overwrite": true})");
  EXPECT_EQ(again["earlierCopies"].size(), 2u) << "its schematic stays with the changed board: " << again;
  EXPECT_TRUE(contains(again["_hint"].as_text(), "stays open, as My_Hub; name the new schematic by its documentId " +
                                                     again["documentId"].as_text()))
      << again;
}

TEST_F(NewProject, HasABoardOfItsOwnBesideAnEarlierOneWithChanges) {
  const std::string library = path_text(folder.write("parts.lbr", kLibrary));
  const auto place = [&](const Json& made) {
    const Json part =
        Json::object({{"expectDocument", made["documentId"]}, {"library", library}, {"symbol", "SHUNT 5m"}});
    EXPECT_TRUE(program.run("sch_place_part", part)["success"].is_true());
  };
  place(create());
  for (const bool is_linked : {true, false}) {
    SCOPED_TRACE(is_linked);
    fusion.control("guess", Json::object({{"links_each_design", is_linked}}));
    const Json again = create(R"({"overwrite": true})");
    EXPECT_EQ(contains(again["_hint"].as_text(), "brings nothing from the new schematic"), !is_linked) << again;
    if (!is_linked) continue;
    place(again);
    const Json board = program.run("routing_state", Json::object({{"expectDocument", again["documentId"]}}));
    EXPECT_EQ(board["components"].size(), 1u) << board;
  }
}

TEST_F(NewProject, IsTheUsers) {
  create();
  fusion.control("user_edits", Json::object({{"name", "My_Hub"}}));
  EXPECT_EQ(program.run("stop")["errorCode"], Json("unsaved_work"));
}

TEST(make_test_project, IsShownAgainLater) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const TemporaryFolder folder;
  EXPECT_EQ(program.run("show_project")["error"],
            Json("query (cloud design name) or urn required - or run fusion_make_test_project first."));
  const std::string library = path_text(folder.write("parts.lbr", kLibrary));
  const Json reply = program.run("make_test_project", Json::object({{"libraryPath", library}, {"withResistor", true}}));
  EXPECT_EQ(json_text(reply["steps"]), R"(["board open: ok","schematic open: ok"])") << reply;
  EXPECT_EQ(reply["circuit"], Json("R1 (330) in series with SHUNT 5m; VCC/GND stubs"));
  EXPECT_EQ(reply["device"], Json("-0603"));
  EXPECT_EQ((*testproject_last(program.settings_dir()))["docBase"], Json("zurn-test-shunt_5m"));

  const Json shown = program.run("show_project");
  EXPECT_TRUE(shown["success"].is_true()) << shown;
  EXPECT_TRUE(shown["screenshot"].is_text());
  const Json board = program.run("routing_state", Json::object({{"expectDocument", shown["documentId"]}}));
  EXPECT_EQ(board["components"].size(), 2u) << board;
}

TEST(make_test_project, TakesTheLibrarysFirstComponent) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const TemporaryFolder folder;
  constexpr std::string_view kEnd = "</devicesets>";
  const std::string two = replace_all(kLibrary, kEnd, fill(R"(<deviceset name="LED"/>{})", {kEnd}));
  const std::string library = path_text(folder.write("parts.lbr", two));
  const Json reply = program.run("make_test_project", Json::object({{"libraryPath", library}}));
  EXPECT_EQ(reply["deviceset"], Json("SHUNT 5m")) << reply;
}
