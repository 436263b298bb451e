#include "designs/test_project.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace designs;
using namespace lbr;

namespace {

/// A double comparator whose second variant numbers its pads differently, and a test point.
const LbrElement kLibrary = lbr_parse(R"(<eagle><drawing><layers><layer number="1"/></layers><library>
<packages><package name="DIP"><smd name="1" x="0" y="0" dx="2" dy="1"/></package>
<package name="SMD"><smd name="A1" x="0" y="0" dx="2" dy="1"/></package><package name="TP"/></packages>
<packages3d><package3d name="x" wip_urn="urn:dip"><packageinstances><packageinstance name="DIP" /></packageinstances>
</package3d></packages3d>
<symbols><symbol name="POWER"><pin name="V+"/></symbol><symbol name="HALF"><pin name="IN"/><pin name="OUT"/></symbol>
<symbol name="TP"><pin name="P"/></symbol></symbols>
<devicesets><deviceset name="A&amp;B" prefix="r"><gates><gate name="A" symbol="HALF"/><gate name="P" symbol="POWER"/></gates>
<devices><device name="-D" package="DIP"><connects><connect gate="P" pin="V+" pad="8"/><connect gate="A" pin="IN" pad="1 2"/>
<connect gate="A" pin="OUT" pad="3"/></connects><package3dinstances/></device>
<device name="-S" package="SMD"><connects><connect gate="A" pin="IN" pad="A1"/></connects><technologies><technology name="5"/><technology name="12"/>
</technologies></device></devices></deviceset>
<deviceset name="TP"><gates><gate name="G" symbol="TP"/></gates><devices><device name="" package="TP"><connects>
<connect gate="G" pin="P" pad="1"/></connects></device></devices></deviceset>
<deviceset name="NONE"><gates/><devices/></deviceset></devicesets></library></drawing></eagle>)");

ProjectPart part(const std::string& deviceset, const std::optional<std::string>& device = {}) {
  const DevicesetParts parts = deviceset_parts(kLibrary, deviceset, device);
  return {parts, kLibrary, "lib", package_wip_urn(kLibrary, lbr_name(*parts.package))};
}

ProjectPart resistor() {
  const LbrElement& library = generated_resistor_library();
  return {deviceset_parts(library, "ZURNR"), library, "zurndemo", {}};
}

std::string section(std::string_view document, std::string_view tag) {
  std::string text;
  lbr_write_element(*lbr_find_deep(lbr_parse(document), tag), text, true);
  return text;
}

}  // namespace

TEST(deviceset_parts, FollowTheChosenDevice) {
  const DevicesetParts first = deviceset_parts(kLibrary, "A&B");
  EXPECT_EQ(first.device + lbr_name(*first.package) + first.gate + first.prefix, "-DDIPAr");
  EXPECT_EQ(first.connects.size(), 2u);
  EXPECT_EQ(first.connects[0].pads, (std::vector<std::string>{"1", "2"}));
  EXPECT_EQ(deviceset_parts(kLibrary, "A&B", "-S").connects[0].pads[0], "A1");
  EXPECT_EQ(deviceset_parts(kLibrary, "A&B", "-S").rating, "5");
  EXPECT_EQ(deviceset_parts(kLibrary, "A&B", "a&b12-s").rating, "12");
  EXPECT_EQ(deviceset_parts(kLibrary, "A&B", "A&B12").rating, "12");
  EXPECT_TRUE(contains(test_project_documents(part("A&B", "A&B12-S"), {}, false).schematic,
                       R"(deviceset="A&amp;B" device="-S" technology="12")"));
  EXPECT_EQ(deviceset_parts(kLibrary, "TP").prefix, "U");
}

TEST(deviceset_parts, HaveTheGateThatIsntOnlySupplyPins) {
  std::string library;
  lbr_write_element(kLibrary, library, true);
  library = replace_all(library, R"(<gate name="A" symbol="HALF")", R"(<gate name="P0" symbol="POWER")");
  library = replace_all(library, R"(<gate name="P" symbol="POWER")", R"(<gate name="A" symbol="HALF")");
  library = replace_all(library, R"(<gate name="P0")", R"(<gate name="P" addlevel="request")");
  EXPECT_EQ(deviceset_parts(lbr_parse(library), "A&B").gate, "A");
}

TEST(deviceset_parts, SayWhatIsMissing) {
  EXPECT_EQ(refusal([] { deviceset_parts(kLibrary, "R0603"); }), "deviceset 'R0603' not found in the library");
  EXPECT_EQ(refusal([] { deviceset_parts(kLibrary, "A&B", "-C"); }), "deviceset 'A&B' has no device named '-C'");
  EXPECT_EQ(refusal([] { deviceset_parts(kLibrary, "NONE"); }), "deviceset 'NONE' has no gate/package device mapping");
}

TEST(test_project_documents, ShowAComponentAlone) {
  const TestProject project = test_project_documents(part("A&B"), {}, true);
  EXPECT_EQ(
      section(project.board, "elements"),
      R"(<elements><element name="r1" library="lib" package="DIP" value="" x="4.0" y="4.0" package3d_urn="urn:dip" />)"
      R"(</elements>)");
  EXPECT_TRUE(
      contains(project.board, R"(<text x="4.0" y="1.4" size="1" layer="21" ratio="12" align="center">A&amp;B</text>)"))
      << project.board;
  EXPECT_FALSE(contains(project.board, "<devicesets>"));
  const LbrElement schematic = lbr_parse(project.schematic);
  EXPECT_EQ(lbr_find_all_deep(schematic, "symbol").size(), 2u) << "each gate needs its own";
  EXPECT_EQ(lbr_find_all_deep(schematic, "package").size(), 2u) << "each device needs its own";
  EXPECT_FALSE(lbr_find_deep(schematic, "package3dinstances"));
  EXPECT_EQ(section(project.schematic, "parts"),
            R"(<parts><part name="r1" library="lib" deviceset="A&amp;B" device="-D" /></parts>)");
  EXPECT_FALSE(contains(test_project_documents(part("A&B"), {}, false).board, "<text"));
}

TEST(test_project_documents, WireAComponentToAResistor) {
  const TestProject project = test_project_documents(part("A&B"), resistor(), false);
  EXPECT_EQ(section(project.board, "signals"),
            R"(<signals><signal name="N1"><contactref element="R1" pad="2" /><contactref element="r2" pad="1" />)"
            R"(<contactref element="r2" pad="2" /><wire x1="4.35" y1="4.5" x2="9.7" y2="4.5" width="0.3" layer="1" />)"
            R"(</signal><signal name="VCC"><contactref element="R1" pad="1" /></signal>)"
            R"(<signal name="GND"><contactref element="r2" pad="3" /></signal></signals>)");
  const std::string lone_pin = test_project_documents(part("TP"), resistor(), false).schematic;
  EXPECT_TRUE(contains(lone_pin, R"(<pinref part="U1" gate="G" pin="P"/>)"));
  EXPECT_FALSE(contains(lone_pin, "GND")) << "a pin has one net";
}
