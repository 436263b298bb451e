/*
 * Checks the JSON description of a library: its footprints with pads, courtyard, silkscreen and
 * bodies, and its components with pins, part number and drawing faults. Most tests put a fragment
 * into a fixed library and compare one key of the result as text, so a change to that frame
 * affects a whole table of cases. Pads that touch depend on both halves, since the connects of the
 * components decide whether a contact is reported.
 */
#include "lbr/describe_library.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/error.h"

using namespace lbr;

namespace {

// The content goes inside package P, and a single key of its description is compared with the
// value, written as JSON text.
struct FootprintCase {
  const char* name;
  const char* content;
  const char* key;
  const char* value;
};

// A pad without a diameter gets a ring of 0.254 mm on each side of its drill: 1 + 2 * 0.254 =
// 1.508. The long pad is twice its diameter, 3 by 6, upright after R90. A turn of 45 degrees
// exchanges the sides as R90 does. A circle adds its centre to the courtyard, and silk holds a
// count, or nothing at all when the count is zero.
const FootprintCase kFootprintCases[] = {
    {"quarter turns exchange width and height",
     R"(<smd name="1" dx="1.2" dy="0.6" rot="R90"/><smd name="2" dx="1.2" dy="0.6" rot="MR270"/>
        <smd name="3" dx="1.2" dy="0.6" rot="R180"/><smd dx="1.2" dy="0.6" rot="SR45"/>)",
     "pads",
     R"([{"number":"1","x":0.0,"y":0.0,"w":0.6,"h":1.2},{"number":"2","x":0.0,"y":0.0,"w":0.6,"h":1.2},)"
     R"({"number":"3","x":0.0,"y":0.0,"w":1.2,"h":0.6},{"number":"","x":0.0,"y":0.0,"w":0.6,"h":1.2}])"},
    {"without a diameter the usual design rules count",
     R"(<hole name="H" drill="3.2"/><pad name="1" x="1" drill="1"/><pad name="2" drill="2.2" diameter="3" shape="long" rot="R90"/>)",
     "pads",
     R"([{"number":"","x":0.0,"y":0.0,"w":3.2,"h":3.2,"hole":3.2,"mechanical":true,"plated":false},)"
     R"({"number":"1","x":1.0,"y":0.0,"w":1.508,"h":1.508,"hole":1.0},{"number":"2","x":0.0,"y":0.0,"w":3.0,"h":6.0,"hole":2.2}])"},
    {"courtyard points in document order",
     R"(<wire x1="0" y1="0" x2="2" y2="0" layer="39"/><circle x="5" layer="39"/><wire x1="9" layer="21"/>
        <polygon layer="39"><vertex x="1" y="2"/><vertex x="3" y="4"/></polygon>)",
     "courtyard", "[[0.0,0.0],[2.0,0.0],[5.0,0.0],[1.0,2.0],[3.0,4.0]]"},
    {"silkscreen is counted", R"(<wire layer="21"/><text layer="21"/><wire layer="51"/>)", "silk", "[2.0]"},
    {"no silkscreen", R"(<wire layer="51"/>)", "silk", "[]"},
    {"every bound body", "", "bodies", R"([{"name":"A","urn":"wip"},{"name":null,"urn":"u"}])"},
    {"description", "<description>\n small </description>", "description", "\"small\""},
};

TEST(lbr_describe_library, DescribesFootprints) {
  for (const FootprintCase& c : kFootprintCases) {
    // Both bodies are bound to P, the second through a later instance, so the search must go past
    // the first one. The first body has just a wip_urn, which stands in; the second has both and
    // reports its urn.
    const Json description = lbr_describe_library(fill(
        R"(<library><packages><package name="P">{}</package></packages><packages3d>
        <package3d name="A" wip_urn="wip"><packageinstances><packageinstance name="P"/></packageinstances></package3d>
        <package3d urn="u" wip_urn="w"><packageinstances><packageinstance name="X"/><packageinstance name="P"/>
        </packageinstances></package3d></packages3d></library>)",
        {c.content}));
    EXPECT_EQ(json_text(description["footprints"][0][c.key]), c.value) << c.name;
  }
}

// The devices go into component U, and the whole list of components is compared, since two devices
// can give two entries.
struct ComponentCase {
  const char* name;
  const char* devices;
  const char* components;
};

// Connects come first, then the pin map, then the bare symbol pins. The number is the pad name up
// to the at sign, so 2@1 and 2@2 are both 2. Symbol pins without a connect follow with an empty
// number, while NC, which has no pad and is not in the symbol, is left out. In a map entry the
// gate ends at the first dot: G1.B.C is pin B.C. The device name is added to the component's when
// there are several devices.
const ComponentCase kComponentCases[] = {
    {"pins from connects",
     R"(<device name="D" package="P"><connects><connect gate="G" pin="GND" pad="1  2@1 2@2"/><connect pad="3"/><connect pin="NC"/>
        </connects></device>)",
     R"([{"name":"U","pins":[{"number":"1","name":"GND","gate":"G","pad":"1"},{"number":"2","name":"GND","gate":"G","pad":"2@1"},)"
     R"({"number":"2","name":"GND","gate":"G","pad":"2@2"},{"number":"3","name":null,"gate":"","pad":"3"},)"
     R"({"number":"","name":"A"}],"component":"U","footprint":"P","partNumber":""}])"},
    {"pins from the pin map",
     R"(<device><technology><attribute name="ZURN_PINMAP" value="1:A;;2:G1.B.C;bad"/></technology></device>)",
     R"([{"name":"U","pins":[{"number":"1","name":"A"},{"number":"2","name":"B.C"}],"component":"U","footprint":"","partNumber":""}])"},
    {"pins from the symbols, one name for each device", R"(<device name="-D"/><device name="-N"/>)",
     R"([{"name":"U-D","pins":[{"number":"","name":"A"},{"number":"","name":null}],"component":"U","footprint":"","partNumber":""},)"
     R"({"name":"U-N","pins":[{"number":"","name":"A"},{"number":"","name":null}],"component":"U","footprint":"","partNumber":""}])"},
    {"the first technology's part number",
     R"(<device><connects><connect pad="1"/></connects><technologies>
        <technology name="A"><attribute name="mpn" value=" LM358 "/><attribute name="MPN" value="  "/></technology>
        <technology name="B"><attribute name="PartNumber" value="X"/></technology></technologies></device>)",
     R"([{"name":"U","pins":[{"number":"1","name":null,"gate":"","pad":"1"},{"number":"","name":"A"}],"component":"U","footprint":"","partNumber":" LM358 "}])"},
};

TEST(lbr_describe_library, DescribesComponents) {
  for (const ComponentCase& c : kComponentCases) {
    // The second gate names a symbol that does not exist, and it must add no pins and cause no
    // failure.
    const Json description = lbr_describe_library(fill(
        R"(<library><symbols><symbol name="S"><pin name="A"/><pin y="1"/></symbol></symbols><devicesets><deviceset name="U">
        <gates><gate symbol="S"/><gate symbol="missing"/></gates><devices>{}</devices></deviceset></devicesets></library>)",
        {c.devices}));
    EXPECT_EQ(json_text(description["symbols"]), c.components) << c.name;
  }
}

// Neither pin has coordinates, so both lie at the origin. The two gates share one symbol, and the
// message must appear once, not once for each gate.
TEST(lbr_describe_library, TellsPinsInOnePlaceOnceForAllGates) {
  const Json description = lbr_describe_library(
      R"(<library><symbols><symbol name="S"><pin name="A"/><pin name="K"/></symbol></symbols><devicesets>
      <deviceset name="U"><gates><gate name="A" symbol="S"/><gate name="B" symbol="S"/></gates><devices><device name=""/>
      </devices></deviceset></devicesets></library>)");
  EXPECT_EQ(json_text(description["symbols"][0]["stackedPins"]),
            R"(["pins 'A' and 'K' sit at the same point (0.0, 0.0); one hides the other"])");
}

// The pads are 1 mm wide with centres 1 mm apart, so their edges meet at x = 0.5. The pair is
// dropped when one connect holds both pads. GND on gate G and GND on gate H are different pins, so
// an equal pin name does not excuse the contact.
TEST(lbr_describe_library, ListsPadsThatTouchUnlessOnePinHasBoth) {
  const std::string library =
      R"(<library><packages><package name="P"><smd name="1" dx="1" dy="1" layer="1"/><smd name="2" x="1" dx="1" dy="1"
      layer="1"/></package></packages><devicesets><deviceset name="U"><devices><device package="P"><connects>{}</connects>
      </device></devices></deviceset></devicesets></library>)";
  const std::pair<const char*, const char*> cases[] = {
      {R"(<connect gate="G" pin="GND" pad="1 2"/>)", "[]"},
      {R"(<connect gate="G" pin="GND" pad="1"/>)", R"([["1","2"]])"},
      {R"(<connect gate="G" pin="GND" pad="1"/><connect gate="H" pin="GND" pad="2"/>)", R"([["1","2"]])"},
  };
  for (const auto& [connects, touching] : cases)
    EXPECT_EQ(json_text(lbr_describe_library(fill(library, {connects}))["footprints"][0]["touching"]), touching);
  // A via that was left off its heat-sink's pin.
  const std::string via =
      replace_all(fill(library, {R"(<connect gate="G" pin="GND" pad="1"/>)"}), R"(name="2")", R"(name="1@2")");
  EXPECT_EQ(json_text(lbr_describe_library(via)["footprints"][0]["touching"]), R"([["1","1@2"]])");
}

// An empty library is valid and gives two empty lists, whereas a document without a library
// element throws.
TEST(lbr_describe_library, NeedsALibrary) {
  EXPECT_EQ(json_text(lbr_describe_library("<eagle><library/></eagle>")), R"({"footprints":[],"symbols":[]})");
  EXPECT_THROW(lbr_describe_library("<eagle/>"), LbrError);
}

}  // namespace
