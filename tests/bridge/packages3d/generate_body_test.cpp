/*
 * Checks that a body is written as a STEP file straight from a family name: where the file goes,
 * how its name is made, and which error code a failure gives. Both tests use only a temporary
 * settings folder.
 */
#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_program.h"

// No Fusion runs, and none is needed.
TEST(generate_body, WritesAStepFile) {
  const TemporaryProgram program;
  const std::string folder = path_text(program.settings_dir());
  const Json body =
      program.run("fusion_generate_body",
                  Json::object({{"family", "SOIC"}, {"marking", "LM358"}, {"outputPath", folder + "\\a\\LM358"}}));
  ASSERT_TRUE(body["success"].is_true()) << body;
  // Backslashes become slashes, the missing folder `a` is made, and .step is added.
  EXPECT_EQ(body["path"].as_text(), folder + "/a/LM358.step");
  EXPECT_EQ(body["bboxMm"]["y"], Json(4.9));
  EXPECT_FALSE(body.contains("text"));
  const std::string text = read_file(body["path"].as_text()).text;
  // Start and end marks together show that the file was written to its end.
  EXPECT_TRUE(text.starts_with("ISO-10303-21;") && text.ends_with("END-ISO-10303-21;\n"));

  // A part's name may hold anything; its file stays in the folder.
  const Json named =
      program.run("generate_body", Json::object({{"family", "chip"}, {"name", "../0603 µ"}, {"outputDir", folder}}));
  // The slash, the space and the µ each become one underscore, which leaves no path to climb.
  EXPECT_EQ(named["path"].as_text(), folder + "/.._0603__.step");
  const Json plain = Json::object({{"family", "chip"}, {"outputDir", folder}});
  EXPECT_EQ(program.run("generate_body", plain)["path"].as_text(), folder + "/chip.step");
  // A default name that is taken gets a number, so the first file is not overwritten.
  EXPECT_EQ(program.run("generate_body", plain)["path"].as_text(), folder + "/chip-2.step");
}

TEST(generate_body, TellsWhatWentWrong) {
  const TemporaryProgram program;
  EXPECT_EQ(program.run("generate_body", Json::object({{"family", "dip"}}))["errorCode"].as_text(), "unknown_family");
  const std::string file = path_text(program.settings_dir() / "file");
  // A plain file stands where the output needs a folder, so none can be made there.
  ASSERT_EQ(write_file(file, "x"), "");
  const Json blocked =
      program.run("generate_body", Json::object({{"family", "chip"}, {"outputPath", file + "/a.step"}}));
  EXPECT_EQ(blocked["errorCode"].as_text(), "write_failed");
}
