// Pictures of library parts, and their attributes, from a simulated Fusion.

#include <gtest/gtest.h>

#include "bridge/packages3d/build_library.h"
#include "bridge/views/part_in_3d.h"
#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "lbr/xml.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// LM358 has a 3D package, whose URN goes into the hole; R has only a footprint.
constexpr const char* kLibrary =
    R"(<?xml version="1.0" encoding="utf-8"?><eagle version="9.6.2"><drawing><layers><layer number="94" name="Symbols" color="4" fill="1" visible="yes"/></layers><library>
<packages><package name="SOIC8"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package><package name="R0603"/></packages>
<packages3d><package3d name="SOIC8" urn="{}" type="model"><packageinstances><packageinstance name="SOIC8"/></packageinstances></package3d></packages3d>
<symbols><symbol name="OPAMP"><wire x1="0" y1="0" x2="5" y2="0" width="0.2" layer="94"/></symbol></symbols>
<devicesets><deviceset name="LM358"><gates><gate name="A" symbol="OPAMP" x="0" y="0"/></gates><devices>
<device name="D" package="SOIC8"><technologies><technology name=""><attribute name="MPN" value="LM358DR"/>
<attribute name="DATASHEET" value="https://example.com/a/very/long/way/to/the/datasheet/of/this/part"/></technology></technologies></device></devices></deviceset>
<deviceset name="R"><gates/><devices><device name="" package="R0603"/></devices></deviceset></devicesets>
</library></drawing></eagle>)";

constexpr const char* kStep =
    "DATA; #1=CARTESIAN_POINT('',(0.,0.,0.)); #2=CARTESIAN_POINT('',(4.,2.,1.)); #3=VERTEX_POINT('',#1); "
    "#4=VERTEX_POINT('',#2); #6=CLOSED_SHELL('',(#3,#4)); #5=MANIFOLD_SOLID_BREP('Chip',#6); ENDSEC;";

/// Saves the model as a design in the cloud, which then is not open; its URN.
constexpr const char* kUpload = R"(
manager = app.importManager
manager.importToNewDocument(manager.createSTEPImportOptions("{}"))
document = app.activeDocument
document.saveAs("SOIC8 body", app.data.activeProject.rootFolder, "", "")
result = document.dataFile.id
document.close(False)
)";

struct Lab {
  Simulator fusion;
  TemporaryProgram program{fusion};

  Json run(std::string_view verb, std::initializer_list<Json::Member> args = {}) const {
    return program.run(verb, Json::object(args));
  }
  std::string write(const char* name, std::string_view text) const {
    EXPECT_EQ(write_file(fusion.home() / name, text), "");
    return path_text(fusion.home() / name);
  }
  std::string library() const {
    const std::string script = fill(kUpload, {write("chip.step", kStep)});
    const Json uploaded = run("run_modeling_script", {{"script", script}});
    EXPECT_TRUE(uploaded["success"].is_true()) << uploaded;
    return write("parts.lbr", fill(kLibrary, {uploaded["data"]["result"].as_text()}));
  }
  void open_users_library() const {
    fusion.control("open_document", Json::object({{"path", write("his.lbr", kLibrary)}}));
  }
};

std::string verdicts(const Json& reply) {
  std::vector<std::string> verdicts;
  for (const Json& entry : reply["captured"].items())
    verdicts.push_back(fill("{} {}: {}", {entry["package"].as_text(), entry["view"].as_text(),
                                          entry["ok"].is_true()        ? "ok"
                                          : entry["skipped"].is_null() ? entry["errorCode"].as_text()
                                                                       : entry["skipped"].as_text()}));
  return join(verdicts, "\n");
}

}  // namespace

TEST(capture_library_views, PhotographsEveryViewOfAPart) {
  const Lab lab;
  const std::string path = lab.library();
  ASSERT_TRUE(lab.run("open_lbr", {{"filePath", path}})["success"].is_true());
  const Json reply = lab.run("capture_library_views", {{"packages", Json::array({"LM358", "R"})}});
  EXPECT_EQ(verdicts(reply),
            "LM358 symbol: ok\nLM358 footprint: ok\nLM358 3d: ok\nLM358 component: ok\n"
            "R symbol: name_not_in_library\nR footprint: ok\nR 3d: no_3d_package_bound\nR component: ok")
      << reply;
  EXPECT_TRUE(reply["success"].is_true()) << "some could be shown";
  EXPECT_EQ(reply["missing"].size(), 2u) << reply["missing"];
  EXPECT_EQ(reply["captured"][2]["bodies"], Json(1));
  for (const Json& entry : reply["captured"].items())
    if (entry["ok"].is_true()) EXPECT_TRUE(std::filesystem::exists(entry["path"].as_text())) << entry;
  const Json state = lab.run("get_app_state")["data"];
  EXPECT_EQ(state["activeDocument"], Json("parts"));
  EXPECT_FALSE(contains(json_text(state["documents"]), "SOIC8 body")) << "the 3D design is still open";
}

TEST(library_views, IsASecondNameOfThatVerb) {
  const Lab lab;
  ASSERT_TRUE(lab.run("open_lbr", {{"filePath", lab.write("parts.lbr", kLibrary)}})["success"].is_true());
  const Json reply =
      lab.run("library_views", {{"parts", Json::array({"LM358"})}, {"views", Json::array({"device", "Symbol"})}});
  EXPECT_EQ(verdicts(reply), "LM358 component: ok\nLM358 Symbol: unknown_view");
  EXPECT_EQ(reply["aliasOf"], Json("fusion_capture_library_views"));
}

TEST(capture_library_views, BringsTheLibraryBackFromBehindAnotherTab) {
  const Lab lab;
  const std::string path = lab.write("parts.lbr", kLibrary);
  ASSERT_TRUE(lab.run("open_lbr", {{"filePath", path}})["success"].is_true());
  lab.fusion.control("text_command", Json::object({{"command", "UI.SwitchToTab 0"}}));
  const Json reply =
      lab.run("capture_library_views", {{"package", "R"}, {"views", Json::array({"pac"})}, {"libraryPath", path}});
  EXPECT_EQ(verdicts(reply), "R footprint: ok") << reply;
}

TEST(capture_library_views, GivesTheUsersTabBack) {
  const Lab lab;
  const std::string path = lab.library();
  lab.open_users_library();
  lab.run("library_views", {{"package", "LM358"}, {"libraryPath", path}});
  EXPECT_EQ(lab.run("get_app_state")["data"]["activeDocument"], Json("his"));
}

TEST(capture_library_views, StaysWhereTheUserHasGoneMeanwhile) {
  const Lab lab;
  const std::string path = lab.library();
  lab.open_users_library();
  lab.program.program()->gates.around = [&](HandlerContext&, const std::string&, const Json& asked, const auto& send) {
    Json answer = send();
    if (asked["command"] == Json("WINDOW FIT"))
      lab.fusion.control("text_command", Json::object({{"command", "UI.SwitchToTab 0"}}));
    return answer;
  };
  lab.run("library_views", {{"package", "LM358"}, {"libraryPath", path}, {"views", Json::array({"symbol"})}});
  EXPECT_EQ(lab.run("get_app_state")["data"]["activeDocument"], Json("Untitled"));
}

TEST(show_attributes, ReadsFusionsTableAndClosesIt) {
  const Lab lab;
  const std::string path = lab.library();
  const Json shown = lab.run("show_attributes", {{"deviceset", " lm358 "}, {"libraryPath", path}});
  ASSERT_TRUE(shown["success"].is_true()) << shown;
  EXPECT_EQ(shown["attributes"]["deviceset"], Json("LM358"));
  EXPECT_EQ(shown["attributes"]["variants"][0]["attributes"]["MPN"], Json("LM358DR"));
  const Json& table = shown["variantAttributesDialog"];
  EXPECT_TRUE(table["closed"].is_true()) << table;
  EXPECT_TRUE(contains(table["text"].as_text(), "/the/datasheet/of/this/part")) << table;
  EXPECT_TRUE(std::filesystem::exists(table["screenshot"].as_text())) << table;
  EXPECT_EQ(lab.run("check_dialogs")["dialogs"].size(), 0u);
}

TEST(show_attributes, LooksInTheFileOrInTheLibraryInFront) {
  const Lab lab;
  const std::string path = lab.write("parts.lbr", kLibrary);
  ASSERT_TRUE(lab.run("open_lbr", {{"filePath", path}})["success"].is_true());
  EXPECT_EQ(lab.run("show_attributes", {{"deviceset", "NE555"}, {"libraryPath", path}})["available"],
            Json::array({"LM358", "R"}));
  EXPECT_EQ(lab.run("show_attributes", {{"deviceset", "NE555"}})["errorCode"], Json("artifact_not_in_library"));
  const Json quick = lab.run("show_attributes", {{"deviceset", "R"}, {"dialog", false}, {"capture", false}});
  EXPECT_EQ(json_text(quick["variantAttributesDialog"]), R"({"opened":false})") << quick;
}

TEST(capture_library_views, WaitsForRunningBuilds) {
  const TemporaryProgram program;
  const auto build = [&](double seconds_ago, const Json& ignore) {
    const Json builds = Json::object({{"C:/a.lbr", now_secs() - seconds_ago}, {"C:/b.lbr", "soon"}});
    EXPECT_EQ(write_file(program.settings_dir() / "builds_in_flight.json", json_text(builds)), "");
    return program.run(
        "capture_library_views",
        Json::object({{"package", "A"}, {"views", Json::array({"3d"})}, {"ignoreBuildInProgress", ignore}}));
  };
  EXPECT_EQ(build(3590, "false")["buildsInFlight"][0]["lbrPath"], Json("C:/a.lbr"));
  forget_builds_in_flight(*program.program()->host, program.settings_dir());
  EXPECT_FALSE(program.run("capture_library_views", Json::object({{"package", "A"}, {"views", Json::array({"3d"})}}))
                   .contains("buildsInFlight"));
  EXPECT_EQ(build(10, true)["captured"][0]["errorCode"], Json("library_path_required"));
  EXPECT_EQ(build(3601, nullptr)["captured"][0]["errorCode"], Json("library_path_required"));
  EXPECT_EQ(program.run("capture_library_views", Json::object({{"packages", Json::array()}}))["error"],
            Json("packages: [<deviceset name>] (or package: <name>) required."));
}

namespace {

struct BoundCase {
  const char *name, *device, *packages3d, *urn;  // no URN: nothing is bound
};

const BoundCase kBoundCases[] = {
    {"on the device", R"(<device package="P"><package3dinstance package3d_urn=" u1 "/></device>)", "", "u1"},
    {"the first device with a footprint",
     R"(<device/><device package="P"><package3dinstance package3d_urn="u1"/></device>)", "", "u1"},
    {"blank on the device", R"(<device package="P"><package3dinstance package3d_urn=" "/></device>)",
     R"(<package3d urn="no"><packageinstance name="Q"/></package3d><package3d urn="u2"><packageinstance name="p"/></package3d>)",
     "u2"},
    {"not published yet", R"(<device package="P"/>)",
     R"(<package3d urn=" " wip_urn=" x "><packageinstance name="P"/></package3d>)", "x"},
    {"the first that fits decides", R"(<device package="P"/>)",
     R"(<package3d wip_urn=""><packageinstance name="P"/></package3d><package3d urn="u3"><packageinstance name="P"/></package3d>)",
     nullptr},
    {"no footprint", R"(<device/>)", R"(<package3d urn="u"><packageinstance name=""/></package3d>)", nullptr},
};

}  // namespace

TEST(bound_package3d_urn, FindsThePackageOfAComponent) {
  for (const BoundCase& c : kBoundCases) {
    const lbr::LbrElement root =
        lbr::lbr_parse(fill(R"(<eagle>{}<deviceset name="ESP32">{}</deviceset></eagle>)", {c.packages3d, c.device}));
    const auto bound = bound_package3d_urn(root, "esp32");
    EXPECT_EQ(bound ? bound->urn : "nothing", c.urn ? c.urn : "nothing") << c.name;
    EXPECT_FALSE(bound_package3d_urn(root, "ESP8266"));
  }
}
