#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/bridge/open_design.h"
#include "tests/support/temporary_folder.h"

namespace {

TEST(pcb_report, MeasuresTheFootprintsOfALibrary) {
  const TemporaryFolder folder;
  const std::string path = path_text(folder.write("parts.LBR", R"xml(<eagle><drawing><library><packages>
      <package name="SOT23-5"><description>five pins</description><wire x1="0" y1="0" x2="1" y2="0" width="0.1" layer="21"/>
        <smd name="1" x="0" y="0" dx="1" dy="0.5" layer="1" rot="R90"/></package>
      <package name="sot-223"><pad name="1" x="0" y="0" drill="1" diameter="0" rot="MR45"/></package>
      <package name="LOGO_SOT"><text x="0" y="0" size="1" layer="21">hi</text></package>
      <package name="QFN16"/></packages>
      <packages3d><package3d name="body"><packageinstances><packageinstance name="SOT23-5"/></packageinstances></package3d>
        <package3d name="other"><packageinstances><packageinstance name="SOT23-5"/></packageinstances></package3d></packages3d>
      </library></drawing></eagle>)xml"));
  const TemporaryProgram program;
  const Json reply = program.run("pcb_report", Json::object({{"path", path}, {"name", "Sot"}}));
  EXPECT_EQ(
      json_text(reply["data"]["components"]),
      R"([{"name":"SOT23-5","pads":1,"padsBboxMil":[-9.8,-19.7,9.8,19.7],"census":{"smd":1,"wire":1},"bodies":["body","other"]},)"
      R"({"name":"sot-223","pads":1,"padsBboxMil":[-41.8,-41.8,41.8,41.8],"census":{"pad":1},"bodies":[]},)"
      R"({"name":"LOGO_SOT","pads":0,"padsBboxMil":null,"census":{"text":1},"bodies":[]}])")
      << reply;

  const Json missing = program.run("pcb_report", Json::object({{"libraryPath", R"(C:\no\such.lbr)"}}));
  EXPECT_EQ(missing["errorCode"], Json("library_unreadable"));
  EXPECT_TRUE(missing["error"].as_text().starts_with("cannot read C:/no/such.lbr: ")) << missing;
}

class BoardInNumbers : public OpenDesign {};

TEST_F(BoardInNumbers, Report) {
  const Json report = run("pcb_report", R"({"path": "any.lbr", "want": "board", "limit": 50})");
  const Json& data = report["data"];
  EXPECT_EQ(json_text(data["components"][2]),
            R"({"designator":"R1","footprint":"0603","x":30.0,"y":8.0,"rotation":0.0,"side":"top","pads":2,)"
            R"("padsBboxMil":[1147.6,315.0,1214.6,315.0],"nets":["OUT","SIG"],"bodies":["package3d"]})")
      << report;
  EXPECT_EQ(json_text(data["outlineMil"][1]), "[1574.8,0.0]");
  const Json counts = run("routing_state")["counts"];
  for (const char* key : {"tracks", "vias", "pads", "polygons", "components"})
    EXPECT_EQ(data["census"][key], counts[key]) << key;
  EXPECT_EQ(data["tracks"].size(), data["census"]["tracks"].as_int());
  const Json short_data = run("pcb_report", R"({"limit": 1})")["data"];
  EXPECT_EQ(short_data["components"], Json::array({data["components"][0]}));
  EXPECT_EQ(short_data["tracks"].size(), 1u);
  EXPECT_EQ(short_data["census"], data["census"]);
  EXPECT_EQ(run("pcb_report", R"({"path": "other.brd"})")["ignoredArguments"], Json::array({"path"}));
}

TEST_F(BoardInNumbers, Summary) {
  const Json counts = run("routing_state")["counts"];
  const Json summary = run("board_summary")["summary"];
  EXPECT_EQ(summary["board"]["name"], Json("amp"));
  EXPECT_EQ(summary["components"].size(), counts["components"].as_int());
  EXPECT_EQ(summary["componentsTop"], counts["components"]);
  EXPECT_EQ(summary["nets"], counts["nets"]);
  const Json short_summary = run("board_summary", R"({"limit": 1})")["summary"];
  EXPECT_EQ(short_summary["components"].size(), 1u);
  EXPECT_EQ(short_summary["componentsTop"], summary["componentsTop"]);
  EXPECT_EQ(json_text(summary["copperLayersInUseNames"]), R"(["F.Cu"])");
  EXPECT_TRUE(run("board_summary", R"({"raw": true})").contains("data"));
  EXPECT_EQ(program.run("board_summary")["errorCode"], Json("wrong_document"));
}

TEST_F(BoardInNumbers, InnerLayersAreCountedThroughTheStack) {
  const std::string path = path_text(fusion.home() / "four.brd");
  ASSERT_EQ(write_file(path, replace_all(design_board(), "(1*16)", "(1+2*15+16)")), "");
  fusion.control("open_document", Json::object({{"path", path}}));
  const Json args = *parse_json(R"({"expectDocument": "four", "layers": ["In2.Cu", "B.Cu"]})");
  EXPECT_TRUE(program.run("render_board_layers", args)["success"].is_true());
  // Only the board knows their numbers.
  EXPECT_EQ(fusion.asked("addin", "export_board_image").at(0)["args"]["layers"], args["layers"]);
}

TEST_F(BoardInNumbers, PicturesOfLayers) {
  const Json drill = run("render_board_layers", R"({"preset": "drill", "dpi": 100})");
  EXPECT_TRUE(drill["path"].as_text().ends_with("/zurn-board-layers/drill.png")) << drill;
  EXPECT_GT(drill["widthPx"].as_int(), 0);
  const std::string path = path_text(fusion.home() / "top.png");
  EXPECT_EQ(run_with(Json::object({{"outputPath", path}, {"layers", Json::array({"Top", "B.Cu ", " 48", "outline"})}}),
                     "render_board_layers")["preset"],
            Json("custom"));
  EXPECT_TRUE(std::filesystem::exists(path));
  EXPECT_EQ(run("render_board_layers", R"({"layers": "F.Cu"})")["preset"], Json("custom")) << "one layer, not all";
  run("render_board_layers", R"({"preset": "outline"})");
  const std::vector<Json> asked = fusion.asked("addin", "export_board_image");
  ASSERT_EQ(asked.size(), 4u);
  EXPECT_EQ(json_text(asked[0]["args"]["layers"]), "[20,44,45]");
  EXPECT_EQ(json_text(asked[1]["args"]["layers"]), R"(["F.Cu","B.Cu",48,20])");
  EXPECT_EQ(json_text(asked[2]["args"]["layers"]), R"(["F.Cu"])");
  EXPECT_EQ(asked[3]["args"]["preset"], Json("board_outline"));

  EXPECT_EQ(run("render_board_layers", R"({"listPresets": true})")["data"]["presets"]["drill"],
            Json("layers [20, 44, 45]"));
  for (const char* layer : {"In15.Cu", "In0.Cu", "f.cu", ""})
    EXPECT_EQ(run_with(Json::object({{"layers", Json::array({layer})}}), "render_board_layers")["errorCode"],
              Json("bad_args"))
        << layer;
  EXPECT_EQ(run("render_board_layers", R"({"format": "SVG"})")["error"],
            Json("Fusion's EXPORT IMAGE writes no svg: format png"));
  // A preset's name can't lead out of the folder.
  run("render_board_layers", R"({"preset": "../../x"})");
  EXPECT_TRUE(fusion.asked("addin", "export_board_image")
                  .back()["args"]["outputPath"]
                  .as_text()
                  .ends_with("/zurn-board-layers/______x.png"));
}

}  // namespace
