#include "bridge/chains/chain_banner.h"

#include "bridge/chains/display_names.h"
#include "core/records/run_registry.h"
#include "core/system/files.h"
#include "tests/bridge/chains/chain_fixtures.h"
#include "tests/support/temporary_folder.h"

namespace {

using chain_banner = ChainTest;

TEST_F(chain_banner, RepeatsTheLastToastAndHidesItAtTheEnd) {
  run_clock_at(200, kStart);
  prove_runs_upsert(host->os(), "a", Json::object({{"stage", "binding"}}));
  {
    ChainBanner banner(*host, "a");
    banner.toast({.action = "show", .title = "Amp: starting", .eta_seconds = -5});
    ASSERT_TRUE(eventually([&] { return host->asked("activity_banner").size() >= 3; }));
    banner.hide_later();
  }
  const Json sent = host->asked("activity_banner");
  EXPECT_EQ(json_text(sent[0]),
            R"({"action":"show","title":"Amp: starting","detail":"","percent":null,"etaSec":0.0,"tone":"working"})");
  EXPECT_EQ(sent[2], Json(sent[0]).merge(Json::object({{"action", "update"}})));
  EXPECT_EQ(sent.items().back()["action"], Json("hide"));
}

TEST_F(chain_banner, ASlowFusionHoldsNobodyUpAndGetsTheNewestToast) {
  std::atomic<bool> free = false;
  host->steps["activity_banner"] = [&](const Json&) { return Json(eventually([&] { return free.load(); })); };
  {
    ChainBanner banner(*host, "a");
    banner.toast({.action = "show", .title = "first"});
    for (const char* title : {"second", "third"}) banner.toast({.title = title});
    free = true;
  }
  ASSERT_EQ(host->asked("activity_banner").size(), 2u);
  EXPECT_EQ(host->asked("activity_banner")[1]["title"], Json("third"));
}

TEST(display_names, AreShortEnoughForABanner) {
  EXPECT_EQ(library_display_name("C:\\Libs\\Part.v2.lbr"), "Part.v2");
  EXPECT_EQ(library_display_name("a/.lbr"), "library");
  const std::string start(68, 'x');
  EXPECT_EQ(part_caption("R", {{"r", start + " é"}}), "R: " + start + " é");
  EXPECT_EQ(part_caption("R", {{"r", start + " és"}}), "R: " + start + "…");
}

TEST(display_names, LeaveOutWhatADescriptionHasForItsLooks) {
  const TemporaryFolder folder;
  const std::string path = path_text(folder.path() / "a.lbr");
  ASSERT_EQ(write_file(path, R"(<eagle><drawing><library><devicesets><deviceset name="R">
<description>&lt;h3&gt;Resistor&lt;/h3&gt;&lt;br/&gt; for I &lt; 1 A</description></deviceset></devicesets></library></drawing></eagle>)"),
            "");
  EXPECT_EQ(part_caption("R", read_part_descriptions(path)), "R: Resistor for I < 1 A");
}

}  // namespace
