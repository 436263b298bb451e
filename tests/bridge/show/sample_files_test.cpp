#include "bridge/show/sample_files.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "lbr/xml.h"
#include "os-win/programs.h"
#include "tests/support/temporary_program.h"

TEST(demo_sample_files, CopiesAfreshWhatThereIs) {
  const TemporaryFolder samples, temp;
  const auto stage = [&] { return demo_sample_files(samples.path(), temp.path()); };
  const std::filesystem::path model = temp.path() / "zurn-fusion-wrap" / "ZurnDemoSample.step";
  samples.write("ADS8588SIPM.step", "model");
  EXPECT_FALSE(stage());
  EXPECT_FALSE(read_file(model));

  samples.write("ADS8588SIPM.fusion.lbr", "library");
  ASSERT_EQ(write_file(stage().value(), "edited by a tour"), "");
  std::filesystem::remove(samples.path() / "ADS8588SIPM.step");
  EXPECT_EQ(read_file(stage().value()).text, "library");
  EXPECT_EQ(read_file(model).text, "model");

  EXPECT_FALSE(demo_sample_files(samples.path(), temp.write("no folder", "")));
}

TEST(demo_sample_files, FindsASoundPartBesideTheProgram) {
  const TemporaryFolder temp;
  const std::string path = demo_sample_files(program_folder() / "resources" / "samples", temp.path()).value();
  const Json lint = TemporaryProgram().run("lint_library", Json::object({{"libraryPath", path}}));
  EXPECT_EQ(Json::array({lint["errors"], lint["warnings"]}), Json::array({0, 0})) << lint["findings"];

  const lbr::LbrElement library = lbr::lbr_parse(read_file(path).text);
  EXPECT_EQ(lbr::lbr_name(*lbr::lbr_find_all_deep(library, "deviceset").at(0)), kSampleDeviceset);
  EXPECT_EQ(lbr::lbr_find_all_deep(library, "connect").size(), 64u);
  EXPECT_TRUE(contains(read_file(replace_all(path, ".lbr", ".step")).text, "MANIFOLD_SOLID_BREP"));
}
