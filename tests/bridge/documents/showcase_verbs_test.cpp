// A library's components in a simulated Fusion, at once and in the background.

#include <gtest/gtest.h>

#include "core/system/clock.h"
#include "core/system/files.h"
#include "tests/support/running_server.h"
#include "tests/support/simulator.h"

namespace {

/// A component, and one that was never finished.
constexpr std::string_view kLibrary =
    R"(<eagle version="9.6.2"><drawing><layers><layer number="1" name="Top" color="4" fill="1"/></layers><library><packages>
<package name="DOT"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package></packages>
<symbols><symbol name="DOT"><pin name="P" x="0" y="0" length="short"/></symbol></symbols><devicesets>
<deviceset name="EMPTY"><gates/><devices/></deviceset><deviceset name="DOT" prefix="TP"><gates>
<gate name="G$1" symbol="DOT" x="0" y="0"/></gates><devices><device name="" package="DOT"><connects>
<connect gate="G$1" pin="P" pad="1"/></connects><technologies><technology name=""/></technologies></device></devices>
</deviceset></devicesets></library></drawing></eagle>)";

}  // namespace

TEST(make_showcase_project, SaysWhatItCannotShow) {
  const TemporaryProgram program;
  const TemporaryFolder folder;
  const std::string library = path_text(folder.write("dots.lbr", kLibrary));
  const auto run = [&](std::string_view path, std::string_view more) {
    Json args = *parse_json(more);
    args.set("libraryPath", path);
    return program.run("make_showcase_project", args);
  };
  EXPECT_EQ(run("", "{}")["errorCode"], Json("library_path_required"));
  EXPECT_EQ(run("/none.lbr", "{}")["errorCode"], Json("library_unreadable"));
  const Json missing = run(library, R"({"wait": true, "devicesets": ["DOT", "dot"]})");
  EXPECT_EQ(missing["errorCode"], Json("deviceset_not_in_library"));
  EXPECT_EQ(missing["missing"], Json::array({"dot"}));
  EXPECT_EQ(missing["available"], Json::array({"EMPTY", "DOT"}));
  const Json unusable = run(library, R"({"wait": true, "devicesets": ["EMPTY"]})");
  EXPECT_EQ(unusable["errorCode"], Json("deviceset_unusable"));
  EXPECT_EQ(unusable["deviceset"], Json("EMPTY"));
  EXPECT_EQ(program.run("eagle_import_status")["errorCode"], Json("no_import_run"));
}

TEST(make_showcase_project, GoesOnInTheBackground) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const RunningServer server(program);
  const TemporaryFolder folder;
  const Json args =
      Json::object({{"libraryPath", path_text(folder.write("dots.lbr", kLibrary))}, {"name", "My dots!"}});
  const Json started = program.run("make_showcase_project", args);
  ASSERT_TRUE(started["started"].is_true()) << started;

  Json run;
  for (int i = 0; i < 100 && run["stage"] != Json("done") && run["stage"] != Json("failed"); ++i) {
    sleep_secs(3);
    run = program.run("eagle_import_status", Json::object({{"runId", started["runId"]}}));
  }
  EXPECT_EQ(run["stage"], Json("done")) << run;
  EXPECT_EQ(run["boardDocument"], Json("Mydots-brd"));
  EXPECT_EQ(run["partsPlaced"], Json(1));
  EXPECT_EQ(fusion.asked("addin", "activity_banner").back()["args"]["action"], Json("hide"));
  EXPECT_EQ(run["result"]["skipped"][0]["deviceset"], Json("EMPTY"));
  EXPECT_EQ(program.run("eagle_import_status")["runId"], started["runId"]);
  EXPECT_EQ(program.run("eagle_import_status", Json::object({{"runId", "../prefs"}}))["errorCode"],
            Json("unknown_run_id"));
}
