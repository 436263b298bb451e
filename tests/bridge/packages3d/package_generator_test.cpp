// Package bodies made by the generator of a simulated Fusion.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

TEST(generate_package, MakesMarksAndExportsABody) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const auto generate = [&](const char* args) { return program.run("fusion_generate_package", *parse_json(args)); };

  const fs::path step = fusion.home() / "new" / "r0603.step";
  const Json body = generate(fill(R"({"type":" Soic ","params":{"D":5,"E1":4,"DPins":8},"etch":"1001",
                                      "etchDepthMm":0.05,"outputStep":"{}"})",
                                  {path_text(step)})
                                 .c_str());
  ASSERT_TRUE(body["success"].is_true()) << body;
  EXPECT_EQ(json_text(body["manifest"]["paramsCm"]), R"({"D":0.5,"E1":0.4,"DPins":8})");
  EXPECT_TRUE(contains(read_file(step).text, "Marking4"));
  EXPECT_EQ(*read_json_file(path_text(step) + ".manifest.json"), body["manifest"]);
  const Json& marking = body["manifest"]["marking"];
  EXPECT_EQ(marking["depthMm"].as_double(), 0.05);
  EXPECT_GT(marking["fitIterations"].as_int(), 0);

  const std::string manifest = path_text(step) + ".manifest.json";
  ASSERT_EQ(write_file(manifest, "his notes"), "");
  const Json again = generate(fill(R"({"type":"chip","outputStep":"{}"})", {path_text(step)}).c_str());
  EXPECT_EQ(again["keptCopies"], Json::array({manifest + ".bak"})) << again;

  const Json soic =
      generate(R"({"type":"soic","params":{"E1":0.39},"unitsCm":true,"etch":"LM358\nA","etchStyle":"ENGRAVED"})");
  EXPECT_EQ(soic["manifest"]["paramsCm"]["E1"].as_double(), 0.39) << soic;
  EXPECT_EQ(soic["manifest"]["marking"]["lines"].as_int(), 2);
  EXPECT_EQ(soic["manifest"]["marking"]["rotatedDeg"].as_int(), 90);
  EXPECT_TRUE(contains(soic["_hint"].as_text(), "as an engraved cut. NEXT"));

  const std::size_t open = fusion.control("documents")["documents"].size();
  EXPECT_TRUE(generate(R"({"type":"chip","params":{"D":"wide"}})")["success"].is_false());
  EXPECT_EQ(fusion.control("documents")["documents"].size(), open) << "a failed body leaves no design behind";

  const Json misnamed = generate(R"({"type":"soic","params":{"D":5,"H":1.75,"pins":14}})");
  EXPECT_TRUE(misnamed["success"].is_true()) << misnamed;
  EXPECT_EQ(misnamed["warnings"].size(), 2u);
  EXPECT_TRUE(contains(misnamed["warnings"][0].as_text(), "no parameter H"));

  const std::string folder = path_text(step.parent_path());
  EXPECT_TRUE(generate(fill(R"({"type":"chip","outputStep":"{}"})", {folder}).c_str())["success"].is_false());
  EXPECT_FALSE(fs::exists(folder + ".zurn-tmp"));

  const Json unknown = generate(R"({"type":"xyz"})");
  EXPECT_EQ(unknown["error"].as_text(), "Unknown package type: 'xyz'");
  EXPECT_EQ(unknown["supportedTypes"].size(), 51u);

  fs::remove_all(body["epgDir"].as_text());
  EXPECT_EQ(generate(R"({"type":"chip"})")["errorCode"].as_text(), "epg_not_found");
}
