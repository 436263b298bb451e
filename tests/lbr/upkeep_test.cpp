/*
 * Checks two repairs of a library: turning unplated holes into pads, and clearing out empty
 * leftovers. lbr_plate_vias names a new pad after the land that its hole lies on and adds it to
 * the connects of that land, or else gives it a free H name. A hole whose pad would join two pins
 * stays as it is. Both functions change the tree in place, so a repeated call shows what the first
 * one left.
 */
#include "lbr/upkeep.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

TEST(lbr_plate_vias, JoinsViasToTheirLands) {
  // The land reaches 1.5 from its centre, so the hole at x = 1.5 still counts as on it, and the
  // one at 3 doesn't. The hole without a drill gets a pad with drill 0.
  LbrElement root = lbr_parse(
      "<library><packages><package name='QFN'><smd name='EP' x='0' y='0' dx='3' dy='3'/>"
      "<hole x='0' y='0' drill='0.3'/><hole x='1.5' y='0' drill='0.3'/><hole x='3' y='0'/></package>"
      "<package name='qfn'><hole/></package></packages><devicesets><deviceset><devices>"
      "<device package='QFN'><connects><connect pad='EP'/><connect pad='1  EP'/><connect pad='2'/></connects></device>"
      "<device package='qfn'><connects><connect pad='EP'/></connects></device>"
      "</devices></deviceset></devicesets></library>");
  const Json data = lbr_plate_vias(root, "QFN");
  EXPECT_EQ(data["fixed"].as_text(), "QFN:EP@2;QFN:EP@3;QFN:H1");
  EXPECT_EQ(data["holes"].as_int(), 3);
  EXPECT_EQ(data["joinedToLands"].as_int(), 2);
  const std::string text = lbr_to_xml(root);
  EXPECT_TRUE(contains(text, R"(<pad name="EP@2" x="0" y="0" drill="0.3" />)"));
  EXPECT_TRUE(contains(text, R"(<pad name="H1" x="3" y="0" drill="0" />)"));
  // Blanks within a connect are reduced to one when pads are added; the connect without EP is
  // untouched.
  EXPECT_TRUE(contains(text, R"(<connect pad="EP EP@2 EP@3" /><connect pad="1 EP EP@2 EP@3" /><connect pad="2" />)"));
  EXPECT_TRUE(contains(text, R"(<connect pad="EP" />)"));
  // QFN and qfn are two footprints. With no name given, all are gone through, and only the hole of
  // qfn is left to plate.
  EXPECT_EQ(lbr_plate_vias(root, std::nullopt)["fixed"].as_text(), "qfn:H1");
  EXPECT_TRUE(lbr_plate_vias(root, std::nullopt)["note"].as_text().starts_with("no unplated holes"));
  EXPECT_THROW(lbr_plate_vias(root, "SOT"), LbrError);
}

struct LandCase {
  const char* name;
  const char* smd;
  const char* hole;
  const char* pad;
};

// Turned by 90 degrees, the 4 x 1 land reaches 0.5 in x and 2 in y, mirrored or not. At 45
// degrees, (1.4, -1.4) is within the land's bounding box, about 1.77 each way, but 1.98 from its
// long axis, so a box test would be wrong. A land named T@1 counts on from T, and as T@2 is taken,
// T@3 follows.
const LandCase kLandCases[] = {
    {"turned land", "<smd name='T' dx='4' dy='1' rot='R90'/>", "<hole x='0' y='1.9'/>", "T@2"},
    {"beside a turned land", "<smd name='T' dx='4' dy='1' rot='MR90'/>", "<hole x='1.9' y='0'/>", "H1"},
    {"beside the corner of a land that is turned away", "<smd name='T' dx='4' dy='1' rot='R45'/>",
     "<hole x='1.4' y='-1.4'/>", "H1"},
    {"land that repeats a pad", "<smd name='T@1' dx='4' dy='1'/><pad name='T@2' x='9'/>", "<hole/>", "T@3"},
    {"name taken", "<pad name='H1' x='9'/>", "<hole/>", "H2"},
};

TEST(lbr_plate_vias, NamesNewPads) {
  for (const LandCase& c : kLandCases) {
    SCOPED_TRACE(c.name);
    LbrElement root = lbr_parse("<library><packages><package name='P'>" + std::string(c.smd) + c.hole +
                                "</package></packages></library>");
    EXPECT_EQ(lbr_plate_vias(root, std::nullopt)["fixed"].as_text(), std::string("P:") + c.pad);
  }
}

TEST(lbr_plate_vias, LeavesHolesWhosePlatingWouldJoinTwoPins) {
  // The drill reaches from 0.7 to 2.3 and the lands end at 0.5 and begin at 2.5, so it is the
  // copper around the hole that would touch both. In ONE there is a single land to touch, and M3
  // has none.
  const std::string library =
      "<library><packages><package name='LED'><smd name='A' dx='1' dy='1'/><smd name='K' x='3' dx='1' dy='1'/>"
      "<hole x='1.5' y='0' drill='1.6'/></package><package name='ONE'><smd name='A' dx='1' dy='1'/>"
      "<hole x='1.5' drill='1.6'/></package><package name='M3'><hole x='0' y='0' drill='3.2'/></package></packages>"
      "</library>";
  LbrElement root = lbr_parse(library);
  const Json data = lbr_plate_vias(root, std::nullopt);
  EXPECT_EQ(data["fixed"].as_text(), "ONE:H1;M3:H1");
  // The hole that stays unplated is counted too.
  EXPECT_EQ(data["holes"], Json(3));
  EXPECT_EQ(data["notPlated"][0], Json("LED: plated, the hole H1 would join the pads A and K"));
  EXPECT_TRUE(contains(lbr_to_xml(root), R"(<hole x="1.5")"));
  // Asked for by name, a footprint with nothing that can be plated is an error instead of a note.
  EXPECT_THROW(lbr_plate_vias(root, "LED"), LbrError);
}

TEST(lbr_cleanup, RemovesOnlyEmptyLeftovers) {
  LbrElement root = lbr_parse(
      "<library><packages><package name='EMPTY'/><package name='USED'/><package name='DRAWN'><wire/></package>"
      "</packages><symbols><symbol name='ONCE'><description/></symbol><symbol name='BODY'><wire/></symbol>"
      "<symbol name='KEPT'/></symbols><devicesets><deviceset name='GONE'><gates><gate symbol='ONCE'/></gates><devices/>"
      "</deviceset><deviceset name='STAYS'><gates><gate symbol='KEPT'/></gates><devices><device package='USED'/>"
      "</devices></deviceset></devicesets></library>");
  // Components go first: GONE has no devices, and once it is removed nothing uses ONCE, whose
  // description doesn't count as content. USED and KEPT are empty but in use; DRAWN and BODY are
  // unused but drawn.
  EXPECT_EQ(json_text(lbr_cleanup(root)),
            R"({"removed":3,"items":["component GONE","symbol ONCE","footprint EMPTY"]})");
  EXPECT_EQ(json_text(lbr_cleanup(root)), R"({"removed":0,"items":[]})");
}

}  // namespace
