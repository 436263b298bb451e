// A simulated Fusion with 3D designs in its cloud, and a library that is bound to them.
#pragma once

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "lbr/bind_package3d.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

/// AMP has two symbols and two footprints, R has one of each; LOOSE's pin leads nowhere.
inline constexpr const char* kLibraryToProve = R"(<?xml version="1.0" encoding="utf-8"?><eagle version="9.6.2"><drawing>
<layers><layer number="94" name="Symbols" color="4" fill="1" visible="yes"/></layers><library><packages>
<package name="SOIC8"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package>
<package name="DIP8"><pad name="1" x="0" y="0" drill="1"/></package>
<package name="0603"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package></packages>
<packages3d>{}</packages3d>
<symbols><symbol name="OPAMP"><pin name="A" x="0" y="0"/></symbol><symbol name="POWER"/></symbols><devicesets>
<deviceset name="R"><gates><gate name="G" symbol="OPAMP" x="0" y="0"/></gates><devices>
<device name="" package="0603"><connects><connect gate="G" pin="A" pad="1"/></connects></device></devices></deviceset>
<deviceset name="AMP"><gates><gate name="G" symbol="OPAMP" x="0" y="0"/><gate name="P" symbol="POWER" x="9" y="0"/></gates>
<devices><device name="D" package="SOIC8"><connects><connect gate="G" pin="A" pad="1"/></connects></device>
<device name="P" package="DIP8"><connects><connect gate="G" pin="A" pad="1"/></connects></device></devices></deviceset>
<deviceset name="LOOSE"><gates><gate name="G" symbol="OPAMP" x="0" y="0"/></gates><devices>
<device name="" package="0603"/></devices></deviceset></devicesets></library></drawing></eagle>)";

class ProvingLab : public testing::Test {
 protected:
  Json run(std::string_view verb, std::initializer_list<Json::Member> args = {}) const {
    return program.run(verb, Json::object(args));
  }

  /// Saves a design at that path below the work folder, and closes it; the URN of its first version.
  std::string saved_design(const std::string& name, std::string_view task = "", bool has_body = true) const {
    constexpr const char* kScript = R"(
step, name, task = "{}", "{}", "{}"
if step:
    app.importManager.importToNewDocument(app.importManager.createSTEPImportOptions(step))
else:
    app.documents.add(adsk.core.DocumentTypes.FusionDesignDocumentType)
folder = app.data.activeProject.rootFolder
for below in filter(None, ["Zurn AI Workspace", task]):
    folder = next((one for one in folder.dataFolders if one.name == below), None) or folder.dataFolders.add(below)
document = app.activeDocument
document.saveAs(name, folder, "", "")
result = document.dataFile.versionId
document.close(False)
)";
    const std::string step = has_body ? path_text(fusion.home() / "chip.step") : "";
    if (has_body) fusion.control("write_step", Json::object({{"path", step}, {"size", Json::array({4, 2, 1})}}));
    const Json saved = run("run_modeling_script", {{"script", fill(kScript, {step, name, task})}});
    EXPECT_TRUE(saved["success"].is_true()) << saved;
    return saved["data"]["result"].as_text();
  }

  static std::string package3d(std::string_view package, std::string_view urn) {
    return fill(R"(<package3d name="{}" urn=" " wip_urn="{}" type="model"><packageinstances>)"
                R"(<packageinstance name="{}"/></packageinstances></package3d>)",
                {package, urn, package});
  }
  /// With a design of the usual name, in a task's folder as minting leaves it.
  std::string bound(const std::string& package) const {
    return package3d(package, saved_design(package + "_3d", "parts"));
  }

  /// The file's path. Each device is linked to the 3D package that has its footprint's name.
  std::string library(std::string_view packages3d, const char* name = "parts.lbr") const {
    EXPECT_EQ(write_file(fusion.home() / name, lbr::lbr_bind_package3d_text(fill(kLibraryToProve, {packages3d}), {})),
              "");
    return path_text(fusion.home() / name);
  }

  void thumbnails_render_after(const Json& seconds) const {
    fusion.control("settings", Json::object({{"thumbnail_seconds", seconds}}));
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
};
