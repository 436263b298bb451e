/*
 * Renames and removes footprints in a small library and checks what becomes of the devices and 3D
 * packages that refer to them. Footprints are looked up without regard to case, whereas a device's
 * link has to match in case to count. Refusals run on a tree parsed anew from kLibrary, so one
 * case can't disturb the next.
 */
#include "lbr/rename_footprint.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

// sot23 and SOT23 differ only in case, and one device of B asks for soic8, a spelling no package
// has. The device of C has no footprint.
constexpr std::string_view kLibrary =
    "<eagle><library><packages><package name='SOIC8'/><package name='sot23'/><package name='SOT23'/>"
    "<package name='OLD'/></packages><packages3d><package3d><packageinstances><packageinstance name='SOIC8'/>"
    "</packageinstances></package3d></packages3d><devicesets>"
    "<deviceset name='A'><devices><device package='SOIC8'/><device package='SOIC8'/></devices></deviceset>"
    "<deviceset name='B'><devices><device package='soic8'/><device package='SOIC8'/></devices></deviceset>"
    "<deviceset name='C'><devices><device/></devices></deviceset></devicesets></library></eagle>";

TEST(lbr_rename_footprint, TakesDevicesAnd3dPackagesAlong) {
  LbrElement root = lbr_parse(kLibrary);
  // The three are both devices of A and the second one of B. The result gives the old name as
  // stored, not as asked for.
  EXPECT_EQ(json_text(lbr_rename_footprint(root, "soic8", "Soic-8")),
            R"({"renamed":"Soic-8","from":"SOIC8","devicesUpdated":3})");
  const std::string text = lbr_to_xml(root);
  // The search heeds case, so the soic8 that stays in B doesn't match.
  EXPECT_FALSE(contains(text, "SOIC8"));
  EXPECT_TRUE(contains(text, "<packageinstance name=\"Soic-8\" />"));
  EXPECT_TRUE(contains(text, "<device package=\"soic8\" />"));  // another footprint for EAGLE
  // A change of case alone must not count as the footprint clashing with itself.
  EXPECT_EQ(lbr_rename_footprint(root, "Soic-8", "SOIC-8")["devicesUpdated"].as_int(), 3);
}

TEST(lbr_rename_footprint, Refuses) {
  // New names clash without regard to case, so old meets OLD. The message repeats the name that
  // was asked for.
  const std::array<const char*, 3> cases[] = {
      {"DIP8", "X", "no footprint DIP8"},
      {"SOIC8", "old", "footprint old already exists"},
      {"SOT23", "sot23", "footprint sot23 already exists"},
      {"SOIC8", "", "to is required (the footprint's new name)"},
  };
  for (const auto& [from, to, problem] : cases)
    EXPECT_EQ(refusal(kLibrary, [&from = from, &to = to](LbrElement& root) { lbr_rename_footprint(root, from, to); }),
              problem);
}

TEST(lbr_remove_footprint, KeepsWhatComponentsUse) {
  LbrElement root = lbr_parse(kLibrary);
  EXPECT_EQ(json_text(lbr_remove_footprint(root, "old")), R"({"removed":"OLD"})");
  EXPECT_EQ(lbr_find_all_named(lbr_find_deep(root, "packages")->children, "package").size(), 3u);
  // A uses the footprint in two devices but is named once.
  EXPECT_EQ(refusal(kLibrary, [](LbrElement& copy) { lbr_remove_footprint(copy, "SOIC8"); }),
            "footprint SOIC8 is used by A, B: remove or relink those first");
}

TEST(lbr_remove_footprint, TakesItsBodiesAlong) {
  // The first 3D package serves OLD alone and goes with it; the second loses its OLD instance and
  // stays for B.
  LbrElement root = lbr_parse(
      "<eagle><library><packages><package name='OLD'/><package name='B'/></packages><packages3d>"
      "<package3d name='its own' urn='' wip_urn='urn:1'><packageinstances><packageinstance name='OLD'/>"
      "</packageinstances></package3d><package3d name='shared'><packageinstances><packageinstance name='OLD'/>"
      "<packageinstance name='B'/></packageinstances></package3d></packages3d><devicesets/></library></eagle>");
  // An empty urn falls back to wip_urn; with neither, null is reported.
  EXPECT_EQ(json_text(lbr_remove_footprint(root, "OLD")["unlinked3dPackages"]),
            R"([{"name":"its own","urn":"urn:1"},{"name":"shared","urn":null}])");
  const std::string text = lbr_to_xml(root);
  EXPECT_FALSE(contains(text, "its own") || contains(text, "OLD")) << text;
  EXPECT_TRUE(contains(text, "shared")) << text;
}

}  // namespace
