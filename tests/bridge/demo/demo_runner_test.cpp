// Whole step-list tours on the simulated Fusion.

#include <algorithm>
#include <filesystem>

#include "bridge/show/tour_snapshots.h"
#include "bridge/signin/signin_profile.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/bridge/demo/demo_desktop.h"
#include "tests/support/fusion_documents.h"

namespace {

// PROBE has two variants that share the symbol S1 but have different footprints, P1 and P2. A test
// compares the file with this text after a tour, so a single changed byte would show.
constexpr const char* kLibrary = R"(<?xml version="1.0" encoding="utf-8"?>
<eagle version="9.6.2"><drawing><library>
<packages><package name="P1"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package>
<package name="P2"><smd name="1" x="0" y="0" dx="2" dy="2" layer="1"/></package></packages>
<symbols><symbol name="S1"><pin name="A" x="0" y="0"/></symbol></symbols>
<devicesets><deviceset name="PROBE"><gates><gate name="G" symbol="S1" x="0" y="0"/></gates>
<devices><device name="" package="P1"><connects><connect gate="G" pin="A" pad="1"/></connects>
<technologies><technology name=""/></technologies></device>
<device name="L" package="P2"><connects><connect gate="G" pin="A" pad="1"/></connects>
<technologies><technology name=""/></technologies></device></devices></deviceset></devicesets>
</library></drawing></eagle>)";

/// A tour whose thread has ended when this does.
class StepListTour {
 public:
  // Starts the tour at once and keeps a reference to the desktop, which therefore has to outlive
  // this object. Mode and "legacy" are merged last, so the arguments of a test can't turn them
  // off.
  StepListTour(const DemoDesktop& desktop, Json args) : desktop_(desktop) {
    id_ =
        desktop.post("fusion_demo", args.merge(Json::object({{"mode", "tour"}, {"legacy", true}})))["demoId"].as_text();
  }
  // Waits until the tour has stored its record; otherwise its thread could still use a desktop
  // that is being destroyed. After a call of final_record the record is there already and this
  // returns at once.
  ~StepListTour() { final_record(); }

  Json progress() const {
    return desktop_.post("fusion_demo_progress",
                         Json::object({{"demoId", id_}, {"sinceShot", 0}, {"imagesAs", "paths"}}));
  }
  void control(const char* action) const {
    desktop_.post("fusion_demo_control", Json::object({{"demoId", id_}, {"action", action}}));
  }
  void wait_until(std::string_view key, const Json& value) const {
    // Also ends when the tour does, or when a reply has no "done" at all. Coming back is thus no
    // proof that the value was reached; the checks on the final record have to show that.
    for (Json now = progress(); now[key] != value && now["done"].is_false(); now = progress()) sleep_secs(1);
  }
  /// Storing it is the last thing that the tour does.
  Json final_record() const {
    // Looks every 2 seconds, for 6000 at most. When the time is up, or the tour got no id, the
    // result is a null value, so that the checks fail instead of the test hanging.
    for (const double deadline = now_secs() + 6000; !id_.empty() && now_secs() < deadline; sleep_secs(2))
      if (const auto record = tour_snapshot_read(desktop_.program.settings_dir(), id_)) return *record;
    return {};
  }

 private:
  const DemoDesktop& desktop_;
  std::string id_;
};

}  // namespace

TEST(step_list_tour, RunsThroughAllStepsAndClosesWhatItOpened) {
  const DemoDesktop desktop(Simulator::Fusion::running);
  // The sign-in to the cloud and the enabled MCP server must come before the tour, or the Data Hub
  // and MCP steps would have nothing to show.
  desktop.fusion.signs_in_to_cloud();
  ASSERT_TRUE(desktop.post("fusion_mcp_enable")["success"].is_true());
  // A document with changes that aren't the tour's; it has to be the one left over at the end.
  open_changed_document(desktop.fusion, "Mine");

  const Json record = StepListTour(desktop, Json::object()).final_record();
  EXPECT_EQ(record["narrate"], Json("Fusion tour complete: 10 views captured across the electronics library."))
      << record;
  EXPECT_TRUE(record["failedSteps"].is_null() && record["bound3d"].is_true()) << record;
  // The record holds paths to the pictures, and the files must still be there after the tour has
  // cleaned up.
  for (const Json& shot : record["shots"].items()) EXPECT_TRUE(std::filesystem::exists(shot["path"].as_text())) << shot;
  EXPECT_EQ(record["highlights"]["datahub"]["projects"], Json(1));
  EXPECT_EQ(record["highlights"]["aps"]["query"], Json("ADS8588SIPM"));
  EXPECT_GT(record["highlights"]["mcp"]["toolCount"].as_int(), 0) << record["warnings"];
  EXPECT_EQ(record["highlights"]["exports"]["formats"], Json::array({"STEP", "STL"}));
  const std::vector<Json> captions = desktop.fusion.asked("agent", "desktop_caption");
  // The closing words are the last but one caption request, as one more follows them.
  EXPECT_EQ(captions.at(captions.size() - 2)["args"]["text"],
            Json("Tour complete: library, symbol, footprint, 3D chip, Data Hub, APS search, MCP, a generated project "
                 "in schematic, 2D and 3D, and real exports - all driven in the background by the bridge."));
  std::vector<std::string> left = open_documents(desktop.fusion);
  std::erase(left, "Untitled");  // the empty design that Fusion starts with
  EXPECT_EQ(Json(left), Json::array({"Mine"})) << record["tourDocsClosed"];
  EXPECT_FALSE(desktop.fusion.control("state")["captions"].contains("fusion-tour"));
}

TEST(step_list_tour, TouchesNeitherTheCallersLibraryNorWhatTheyOpenMeanwhile) {
  const DemoDesktop desktop(Simulator::Fusion::running);
  desktop.fusion.signs_in_to_cloud();
  // The design that the query "preamp" has to find, in spite of its capital.
  desktop.fusion.control("put_design", Json::object({{"name", "Preamp"}}));
  const std::string library = path_text(desktop.fusion.home() / "parts.lbr");
  ASSERT_EQ(write_file(library, kLibrary), "");
  // The caller's own library is open with unsaved changes, so the tour may neither close that
  // document nor write to its file.
  desktop.fusion.control("open_document", Json::object({{"path", library}, {"modified", true}}));

  const StepListTour tour(desktop,
                          Json::object({{"sampleLbr", library}, {"preset", "electronics"}, {"query", "preamp"}}));
  tour.wait_until("step", "schematic");  // by then it has found its design
  tour.control("pause");
  // The tour must stand still before the other design is opened; otherwise it could be in the
  // middle of a step that looks at the open documents.
  tour.wait_until("stepCaption", "Paused.");
  // Has the name of the tour's design but lies in another folder and has its own urn. Closing by
  // name would take the user's documents along with the tour's.
  const Json namesake = desktop.fusion.control("put_design", Json::object({{"name", "Preamp"}, {"folder", "Old"}}));
  desktop.post("fusion_open_by_urn", Json::object({{"urn", namesake["urn"]}}));
  tour.control("resume");

  const Json record = tour.final_record();
  EXPECT_TRUE(record["failed"].is_false() && record["failedSteps"].is_null()) << record;
  EXPECT_EQ(record["deviceset"], Json("PROBE"));
  // The caller's library comes without a STEP model, so the missing 3D chip is a warning and not a
  // failed step.
  EXPECT_EQ(record["warnings"],
            Json::array({"3D bind did not complete (no STEP staged); showing the package generator instead"}));
  EXPECT_EQ(read_file(library).text, kLibrary);
  const std::vector<std::string> left = open_documents(desktop.fusion);
  EXPECT_EQ(std::ranges::count(left, "parts"), 1) << Json(left);
  EXPECT_EQ(std::ranges::count(left, "Preamp"), 3) << "project, schematic and board of the namesake" << Json(left);
  // These are documents of the tour itself, so none may be left, while "parts" and the namesake
  // above stay.
  for (const char* name : {"P1", "ZurnDemoSample"}) EXPECT_EQ(std::ranges::count(left, name), 0) << Json(left);
}

TEST(step_list_tour, ShowsThePackageGeneratorWhenTheChipCannotBeSaved) {
  const DemoDesktop desktop(Simulator::Fusion::running);
  // The fault lasts for 99 saves, so trying again doesn't help and the tour has to take its other
  // way.
  desktop.fusion.control("fault", Json::object({{"where", "fusion"}, {"command", "save"}, {"times", 99}}));
  const Json record =
      StepListTour(desktop, Json::object({{"preset", "electronics"}, {"includeDesign", false}})).final_record();
  // Falling back isn't a failure: the chip counts as not bound, but no step is listed as failed.
  EXPECT_TRUE(record["bound3d"].is_false() && record["failed"].is_false() && record["failedSteps"].is_null()) << record;
  EXPECT_TRUE(record["warnings"][0].as_text().ends_with("showing the package generator instead"));
  std::vector<std::string> left = open_documents(desktop.fusion);
  std::erase(left, "Untitled");
  std::erase(left, "ZurnDemoSample");  // stays when it is the last one
  EXPECT_EQ(Json(left), Json::array());
}

TEST(step_list_tour, StopsAtThePanelsButton) {
  const DemoDesktop desktop(Simulator::Fusion::running);
  const StepListTour tour(desktop, Json::object({{"remote", true}}));
  // Holds the tour in place, so that it can't be over before the button is pressed.
  tour.control("pause");
  tour.wait_until("stepCaption", "Paused.");
  desktop.fusion.control("press_panel", Json::object({{"button", "stop"}}));

  const Json record = tour.final_record();
  EXPECT_EQ(record["error"], Json("tour exited by the user (transport control)")) << record;
  // The pause came through the control command and not from the panel, so "stop" is the one press
  // logged.
  EXPECT_EQ(record["remotePresses"], Json::array({"stop"}));
  // A tour that is broken off still has to take its panel off the screen.
  EXPECT_EQ(desktop.fusion.asked("agent", "desktop_demo_panel").back()["args"]["action"], Json("hide"));
}

TEST(step_list_tour, StartsFusionAndEndsWhereThereIsNothingToShow) {
  const DemoDesktop desktop(Simulator::Fusion::closed);
  // The library is looked for in the "stage" step, after Fusion has been started, so the record
  // tells of a cold start even though the tour ends there. The message gives the path with forward
  // slashes.
  const Json record = StepListTour(desktop, Json::object({{"sampleLbr", "C:\\gone.lbr"}})).final_record();
  EXPECT_EQ(record["startKind"], Json("cold"));
  EXPECT_EQ(record["narrate"], Json("Fusion tour stopped at 'Staging the sample library': sampleLbr not found on this "
                                    "machine: C:/gone.lbr"));
  EXPECT_EQ(record["failedSteps"], Json::array({"stage"}));
}

TEST(step_list_tour, EndsAtASigninThatNeedsTheUser) {
  const DemoDesktop desktop(Simulator::Fusion::closed);
  // Fusion comes up without delay but signed out. No way to sign in has been saved, so the tour
  // can't go on without the user and has to end here instead of waiting.
  desktop.fusion.control("start_fusion", Json::object({{"signed_out", true}, {"start_seconds", 0}}));
  const Json record = StepListTour(desktop, Json::object()).final_record();
  EXPECT_EQ(record["failedSteps"], Json::array({"signin"})) << record;
  EXPECT_TRUE(contains(record["error"].as_text(), "toasted the user at the 'credentials' step"));
}

TEST(step_list_tour, GoesOnAfterASigninThatNeedsNobody) {
  const DemoDesktop desktop(Simulator::Fusion::closed);
  desktop.fusion.control("start_fusion", Json::object({{"signed_out", true}, {"start_seconds", 0}}));
  // The one difference from the test before in what the tour finds: with a saved method the
  // sign-in gets through by itself, and the tour goes on to its end without a warning.
  save_signin_method(desktop.program.context(), "google", "alex@example.com");
  const Json record =
      StepListTour(desktop, Json::object({{"preset", "electronics"}, {"includeDesign", false}})).final_record();
  EXPECT_EQ(record["startKind"], Json("cold"));
  EXPECT_TRUE(record["failed"].is_false() && record["warnings"].is_null() && record["bound3d"].is_true()) << record;
}
