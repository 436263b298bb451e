/*
 * Checks which layers and which file name render_board_layers hands to the add-in, and which
 * requests it refuses. The simulator records each export_board_image command, so the tests compare
 * what was asked of Fusion rather than the pixels. The records pile up in order within a test, so
 * their indexes follow the order of the calls.
 */
#include <filesystem>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/bridge/open_design.h"

namespace {

class BoardLayers : public OpenDesign {};

TEST_F(BoardLayers, InnerLayersAreCountedThroughTheStack) {
  const std::string path = path_text(fusion.home() / "four.brd");
  // The layer setup now has 2 and 15 between 1 and 16, which makes four copper layers, so In2.Cu
  // exists on this board.
  ASSERT_EQ(write_file(path, replace_all(design_board(), "(1*16)", "(1+2*15+16)")), "");
  fusion.control("open_document", Json::object({{"path", path}}));
  const Json args = *parse_json(R"({"expectDocument": "four", "layers": ["In2.Cu", "B.Cu"]})");
  EXPECT_TRUE(program.run("render_board_layers", args)["success"].is_true());
  // Only the board knows their numbers.
  EXPECT_EQ(fusion.asked("addin", "export_board_image").at(0)["args"]["layers"], args["layers"]);
}

TEST_F(BoardLayers, PicturesOfLayers) {
  const Json drill = run("render_board_layers", R"({"preset": "drill", "dpi": 100})");
  EXPECT_TRUE(drill["path"].as_text().ends_with("/zurn-board-layers/drill.png")) << drill;
  EXPECT_GT(drill["widthPx"].as_int(), 0);
  const std::string path = path_text(fusion.home() / "top.png");
  // Spaces around a name are dropped, Top becomes F.Cu, and a number given as text becomes a
  // number, as does outline with 20.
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
  // The inner layers end at 14 and begin at 1, and case matters, so each of these is just outside
  // what is allowed.
  for (const char* layer : {"In15.Cu", "In0.Cu", "f.cu", ""})
    EXPECT_EQ(run_with(Json::object({{"layers", Json::array({layer})}}), "render_board_layers")["error"],
              Json("layers are copper names (F.Cu, In1.Cu .. In14.Cu, B.Cu) or Fusion layer numbers"))
        << layer;
  EXPECT_EQ(run("render_board_layers", R"({"format": "SVG"})")["error"],
            Json("Fusion's EXPORT IMAGE writes no svg: format png"));
  // A preset's name can't lead out of the folder.
  run("render_board_layers", R"({"preset": "../../x"})");
  // Each of the six characters in "../../" becomes an underscore, so the name stays a single file
  // name.
  EXPECT_TRUE(fusion.asked("addin", "export_board_image")
                  .back()["args"]["outputPath"]
                  .as_text()
                  .ends_with("/zurn-board-layers/______x.png"));
}

}  // namespace
