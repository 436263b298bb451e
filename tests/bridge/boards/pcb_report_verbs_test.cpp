/*
 * Checks pcb_report on its two sources: a library file on disk, whose footprints it measures, and
 * the open board, which it puts into numbers. The library test writes its own small file and needs
 * no open design, while the board test runs on the design that OpenDesign provides. Lengths go in
 * as millimetres and come back as mils, so the expected numbers are conversions.
 */
#include "core/system/files.h"
#include "tests/bridge/open_design.h"
#include "tests/support/temporary_folder.h"

namespace {

TEST(pcb_report, MeasuresTheFootprintsOfALibrary) {
  const TemporaryFolder folder;
  // The first pad is 1 x 0.5 mm turned by 90 degrees, so it reaches 0.25 mm (9.8 mil) sideways and
  // 0.5 mm (19.7 mil) up. The second has diameter 0 and gets 1.5 mm from its 1 mm drill; turned by
  // 45 degrees it reaches 1.06 mm, or 41.8 mil.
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
  // The name is sought anywhere in a footprint's name and without regard to case: "Sot" finds
  // LOGO_SOT too, but not QFN16.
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
  // The pads lie 0.85 mm to either side of x 30: 29.15 mm is 1147.6 mil and 30.85 mm is 1214.6.
  EXPECT_EQ(json_text(data["components"][2]),
            R"({"designator":"R1","footprint":"0603","x":30.0,"y":8.0,"rotation":0.0,"side":"top","pads":2,)"
            R"("padsBboxMil":[1147.6,315.0,1214.6,315.0],"nets":["OUT","SIG"],"bodies":["package3d"]})")
      << report;
  EXPECT_EQ(json_text(data["outlineMil"][1]), "[1574.8,0.0]");
  const Json counts = run("routing_state")["counts"];
  for (const char* key : {"tracks", "vias", "pads", "polygons", "components"})
    EXPECT_EQ(data["census"][key], counts[key]) << key;
  EXPECT_EQ(data["tracks"].size(), data["census"]["tracks"].as_int());
  // The limit shortens the lists, but the census must go on counting the whole board.
  const Json short_data = run("pcb_report", R"({"limit": 1})")["data"];
  EXPECT_EQ(short_data["components"], Json::array({data["components"][0]}));
  EXPECT_EQ(short_data["tracks"].size(), 1u);
  EXPECT_EQ(short_data["census"], data["census"]);
  EXPECT_EQ(run("pcb_report", R"({"path": "other.brd"})")["ignoredArguments"], Json::array({"path"}));
}

}  // namespace
