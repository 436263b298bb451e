#include "bridge/boards/board_stackup.h"

#include "core/base/text.h"
#include "core/desktop/windows.h"
#include "tests/bridge/open_design.h"

namespace {

/// Their name has a byte that is no UTF-8, as older boards have them.
std::string board_with(std::string_view rules) {
  return "<eagle><board><designrules name=\"\xb5\">" + std::string(rules) + "</designrules></board></eagle>";
}

std::string param(std::string_view name, std::string_view value) {
  return fill(R"(<param name="{}" value="{}"/>)", {name, value});
}

}  // namespace

TEST(stackup_of_board, ReadsTheDesignRules) {
  struct Case {
    const char* name;
    std::string rules;
    const char* stackup;
  };
  const Case cases[] = {
      {"four layers, a thickness in mil",
       param("layerSetup", "(1*2+15*16)") + param("mtCopper", "0.035mm 1.4mil 0.018mm 0.035mm 0.035mm") +
           param("mtIsolate", "0.2mm  1mm 0.2mm"),
       R"j({"layerSetup":"(1*2+15*16)","copperLayers":["1","2","15","16"],"copperCount":4,)j"
       R"j("copperThickness_mm":[0.035,null,0.018,0.035],"dielectricBonds":["core","prepreg","core"],)j"
       R"j("dielectricThickness_raw":["0.2mm","1mm","0.2mm"]})j"},
      {"a value for each of the 16 layers",
       param("layerSetup", "(1*16)") + param("mtCopper", "0.07mm 2 3 4 5 6 7 8 9 10 11 12 13 14 15 0.07mm"),
       R"j({"layerSetup":"(1*16)","copperLayers":["1","16"],"copperCount":2,)j"
       R"j("copperThickness_mm":[0.07,0.07],"dielectricBonds":["core"],"dielectricThickness_raw":[]})j"},
      {"Fusion's stack, beside rules that keep their defaults",
       param("layerSetup", "(1*64)") + param("mtCopper", "0.035mm 0.035mm") + param("mtIsolate", "1.6mm") +
           R"(<layerstackup><layerdef type="Solder Mask"><material thickness="0.02mm"/></layerdef>
           <layerdef type="Signal" layer="1"><material thickness="0.07mm"/></layerdef>
           <layerdef type="Prepreg" layer="1"><material thickness="0.061mm"/></layerdef>
           <layerdef type="Core" layer="2"><material thickness="10mil"/></layerdef>
           <layerdef type="Signal" layer="304"><material thickness="0.018mm"/></layerdef></layerstackup>)",
       R"j({"layerSetup":"(1*64)","copperLayers":["1","304"],"copperCount":2,)j"
       R"j("copperThickness_mm":[0.07,0.018],"dielectricBonds":["core"],"dielectricThickness_raw":["1.6mm"],)j"
       R"j("dielectricThickness_mm":[0.315]})j"},
      {"no thicknesses", param("layerSetup", "(1*16)"),
       R"j({"layerSetup":"(1*16)","copperLayers":["1","16"],"copperCount":2,)j"
       R"j("copperThickness_mm":null,"dielectricBonds":["core"],"dielectricThickness_raw":[]})j"},
      {"blind vias", param("layerSetup", "[2:1+(2*15)+16:15]"),
       R"j({"layerSetup":"[2:1+(2*15)+16:15]","copperLayers":["1","2","15","16"],"copperCount":4,)j"
       R"j("copperThickness_mm":null,"dielectricBonds":["prepreg","core","prepreg"],"dielectricThickness_raw":[]})j"},
      {"no layers", param("mtCopper", "0.035mm"),
       R"j({"layerSetup":"","copperLayers":[],"copperCount":0,)j"
       R"j("copperThickness_mm":[],"dielectricBonds":[],"dielectricThickness_raw":[]})j"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(json_text(stackup_of_board(board_with(c.rules))), c.stackup);
  }
}

TEST(measured_board, FindsThePrintedLine) {
  const struct {
    const char *name, *answer, *measured;
  } cases[] = {
      {"as output", R"({"output": "FR4 40.0000 30.5000 1.5700\n"})",
       R"({"x_mm":40.0,"y_mm":30.5,"dielectric_mm":1.57})"},
      {"within a JSON text", R"({"output": "{\"message\": \"FR4 1 2 3\"}"})",
       R"({"x_mm":1.0,"y_mm":2.0,"dielectric_mm":3.0})"},
      {"the message before the output", R"({"message": "FR4 1 2 3", "output": "FR4 4 5 6"})",
       R"({"x_mm":1.0,"y_mm":2.0,"dielectric_mm":3.0})"},
      {"what is no number counts as 0", R"({"output": "FR4 1 2 1.2.3"})",
       R"({"x_mm":1.0,"y_mm":2.0,"dielectric_mm":0.0})"},
      {"no board body", R"({"output": "FR4 none"})", "null"},
      {"the script failed", R"({"success": false, "error": "busy"})", "null"},
  };
  for (const auto& c : cases) EXPECT_EQ(json_text(measured_board(*parse_json(c.answer))), c.measured) << c.name;
}

TEST_F(OpenDesign, TellsTheStackOfTheOpenBoard) {
  const Json stack = program.run("board_stackup");
  EXPECT_EQ(json_text(stack["copperThickness_mm"]), "[0.035,0.035]") << stack;
  EXPECT_EQ(json_text(stack["fr4"]), R"({"x_mm":40.0,"y_mm":30.0,"dielectric_mm":1.57})") << stack;

  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "export_eagle_source", "kind": "error",
                                          "answer": {"success": true}})"));
  const Json not_written = program.run("board_stackup");
  EXPECT_TRUE(not_written["success"].is_false()) << "the board of the call before was taken: " << not_written;
}

TEST_F(OpenDesign, TheStackupLeavesThe3DBoardInFrontUnlessSomebodyDraws) {
  const auto in_front = [&] { return program.run("get_app_state")["data"]["documentId"]; };
  const Json tab = in_front();
  HandlerContext context = program.context();
  fusion.control("user", Json::object({{"focus", *fusion_windows(context).main}}));
  EXPECT_NE(program.run("board_stackup")["fr4"], Json());
  EXPECT_EQ(in_front(), tab) << "his tab should have come back";

  fusion.control("user", Json::object({{"idle", 600}}));
  program.run("board_stackup");
  EXPECT_NE(in_front(), tab) << "the 3D board should have stayed in front";
}
