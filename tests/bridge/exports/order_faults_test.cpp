// A design that is ready to be ordered, and ordinary faults that are put into it one at a time.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// Chips with a drawn body, and a plug; only one pin of the plug K2 is wired.
constexpr std::string_view kPackages = R"xml(<packages>
<package name="SO4"><smd name="1" x="-2" y="1" dx="1" dy="0.6" layer="1"/><smd name="2" x="-2" y="-1" dx="1" dy="0.6" layer="1"/>
<smd name="3" x="2" y="-1" dx="1" dy="0.6" layer="1"/><smd name="4" x="2" y="1" dx="1" dy="0.6" layer="1"/>
<wire x1="-1.4" y1="-1.6" x2="1.4" y2="-1.6" width="0.1" layer="51"/><wire x1="1.4" y1="-1.6" x2="1.4" y2="1.6" width="0.1" layer="51"/>
<wire x1="1.4" y1="1.6" x2="-1.4" y2="1.6" width="0.1" layer="51"/><wire x1="-1.4" y1="1.6" x2="-1.4" y2="-1.6" width="0.1" layer="51"/>
</package>
<package name="0603"><smd name="1" x="-0.85" y="0" dx="0.8" dy="0.9" layer="1"/><smd name="2" x="0.85" y="0" dx="0.8" dy="0.9" layer="1"/></package>
<package name="0805"><smd name="1" x="0" y="1" dx="1.2" dy="1" layer="1"/><smd name="2" x="0" y="-1" dx="1.2" dy="1" layer="1"/></package>
<package name="PLUG"><pad name="1" x="0" y="-3" drill="1" diameter="1.8"/><pad name="2" x="0" y="3" drill="1" diameter="1.8"/></package>
<package name="TEST"><smd name="1" x="0" y="0" dx="1.5" dy="1.5" layer="1" cream="no"/></package>
</packages>)xml";

// A part on the board. The text in at goes in just as it is given, so it can hold any attributes,
// not only a place. For K2 the result has package="0603" value="1u" x="25" y="5" in a row, and the
// changes further down search for such stretches: the order of the attributes and the single
// spaces between them can't be altered without breaking those searches.
std::string element(std::string_view ref, std::string_view package, std::string_view value, std::string_view at,
                    std::string_view number) {
  // The order number is an attribute inside the element, so each part has value= twice. A change
  // has to name the content too, as value="1u" or value="C14" do, to hit the one that it means.
  return fill(
      R"(<element name="{}" library="parts" package="{}" value="{}" {}><attribute name="LCSC" value="{}"/></element>)",
      {ref, package, value, at, number});
}

// The board without a fault, 40 by 30 mm. Tracks meet pads by their coordinates alone: U1 stands
// at (20, 15) and pad 1 of SO4 at (-2, 1), so VIN has to end at (18, 16). Whoever moves a part or
// a pad must move the ends of its tracks as well. GND goes down to layer 16 through the via at (8,
// 14) and ends at J1.2, a drilled pad at (36, 20). K2.2 is on no signal, which the notes about
// open pins below count on.
const std::string kBoard =
    R"xml(<eagle version="9.6.2"><drawing><grid distance="0.1" unitdist="mm" unit="mm"/>
<layers><layer number="1" name="Top" color="4" fill="1"/><layer number="16" name="Bottom" color="1" fill="1"/>
<layer number="20" name="Dimension" color="24" fill="1"/><layer number="51" name="tDocu" color="7" fill="1"/></layers><board><plain>
<wire x1="0" y1="0" x2="40" y2="0" width="0" layer="20"/><wire x1="40" y1="0" x2="40" y2="30" width="0" layer="20"/>
<wire x1="40" y1="30" x2="0" y2="30" width="0" layer="20"/><wire x1="0" y1="30" x2="0" y2="0" width="0" layer="20"/></plain>
<libraries><library name="parts">)xml" +
    std::string(kPackages) + R"xml(</library></libraries>
<classes><class number="0" name="default" width="0" drill="0"/></classes>
<designrules name="mine"><param name="layerSetup" value="(1*16)"/><param name="mdWireWire" value="0.2mm"/>
<param name="mdWirePad" value="0.2mm"/><param name="mdCopperDimension" value="0mm"/>
<param name="msWidth" value="0.1mm"/><param name="msDrill" value="0.1mm"/><param name="mtCopper" value="0.035mm 0.035mm"/>
<param name="mtIsolate" value="1.53mm"/></designrules><elements>)xml" +
    element("U1", "SO4", "AMP", R"(x="20" y="15")", "C11") + element("R1", "0603", "10k", R"(x="30" y="14")", "C12") +
    element("R2", "0603", "10k", R"(x="30" y="16")", "C12") + element("C1", "0805", "100n", R"(x="10" y="15")", "C13") +
    element("K2", "0603", "1u", R"(x="25" y="5")", "C14") + element("J1", "PLUG", "PLUG", R"(x="36" y="17")", "C15") +
    R"xml(<element name="FID1" library="parts" package="TEST" value="" x="4" y="4" rot="MR0"/></elements><signals>
<signal name="VIN"><contactref element="U1" pad="1"/><contactref element="C1" pad="1"/>
<wire x1="10" y1="16" x2="18" y2="16" width="0.25" layer="1"/></signal>
<signal name="GND"><contactref element="U1" pad="2"/><contactref element="C1" pad="2"/><contactref element="J1" pad="2"/><contactref element="K2" pad="1"/>
<wire x1="18" y1="14" x2="18" y2="5" width="0.25" layer="1"/><wire x1="18" y1="5" x2="24.15" y2="5" width="0.25" layer="1"/>
<wire x1="8" y1="14" x2="18" y2="14" width="0.25" layer="1"/><via x="8" y="14" extent="1-16" drill="0.3" diameter="0.7"/>
<wire x1="8" y1="14" x2="8" y2="20" width="0.25" layer="16"/><wire x1="8" y1="20" x2="36" y2="20" width="0.25" layer="16"/></signal>
<signal name="SIG"><contactref element="U1" pad="3"/><contactref element="R1" pad="1"/>
<wire x1="22" y1="14" x2="29.15" y2="14" width="0.25" layer="1"/></signal>
<signal name="OUT"><contactref element="U1" pad="4"/><contactref element="R2" pad="1"/>
<wire x1="22" y1="16" x2="29.15" y2="16" width="0.25" layer="1"/></signal>
<signal name="VCC"><contactref element="R1" pad="2"/><contactref element="R2" pad="2"/><contactref element="J1" pad="1"/>
<wire x1="30.85" y1="16" x2="30.85" y2="14" width="0.25" layer="1"/><wire x1="30.85" y1="14" x2="36" y2="14" width="0.25" layer="1"/></signal>
</signals></board></drawing></eagle>)xml";

/// A component of one footprint, with a pin for each of its pads.
std::string component(std::string_view name, std::string_view package, int pins) {
  std::string connects;
  // Counts from 1, because the pads in kPackages and the pins of the symbols are named "1", "2"
  // and so on; pin n goes to pad n.
  for (int pin = 1; pin <= pins; ++pin)
    connects += fill(R"(<connect gate="G$1" pin="{}" pad="{}"/>)", {std::to_string(pin), std::to_string(pin)});
  // The symbol's name is made from the number of pins, and kSchematic draws only S2 and S4, so
  // pins has to be 2 or 4 unless another symbol is added there. The only device has an empty name,
  // which part() refers to by its empty device attribute.
  return fill(R"(<deviceset name="{}" prefix="U"><gates><gate name="G$1" symbol="S{}" x="0" y="0"/></gates><devices>
<device name="" package="{}"><connects>{}</connects><technologies><technology name=""/></technologies></device></devices></deviceset>)",
              {name, std::to_string(pins), package, connects});
}

// The counterpart of element() on the sheets. Reference, value and number must be the same in
// both, or the design would differ from its schematic before a fault is put in. The footprint
// isn't given here but follows from the device set: CHIP means 0603 and CAP means 0805.
std::string part(std::string_view ref, std::string_view deviceset, std::string_view value, std::string_view number) {
  return fill(
      R"(<part name="{}" library="parts" deviceset="{}" device="" value="{}"><attribute name="LCSC" value="{}"/></part>)",
      {ref, deviceset, value, number});
}

// Each pair is a part and the name of its pin. The gate is fixed to G$1, the only one that
// component() makes, and all pins go into one segment, so they are joined without any wire being
// drawn.
std::string net(std::string_view name, std::initializer_list<std::pair<const char*, const char*>> pins) {
  std::string text = fill(R"(<net name="{}" class="0"><segment>)", {name});
  for (const auto& [ref, pin] : pins) text += fill(R"(<pinref part="{}" gate="G$1" pin="{}"/>)", {ref, pin});
  return text + "</segment></net>";
}

// The sheets that belong to kBoard: the same packages, the same six parts, and for each signal of
// the board a net of that name with the same pins. A part or a connection that is added to one
// text has to be added to the other, or the comparison finds a difference in the design that
// should be ready. FID1 is on the board alone, and K2's pin 2 is left open here too.
const std::string kSchematic =
    R"xml(<eagle version="9.6.2"><drawing><grid distance="0.1" unitdist="inch" unit="inch"/><layers/>
<schematic><libraries><library name="parts">)xml" +
    std::string(kPackages) +
    R"xml(<symbols><symbol name="S2"><pin name="1" x="0" y="0"/><pin name="2" x="0" y="5.08"/></symbol>
<symbol name="S4"><pin name="1" x="0" y="0"/><pin name="2" x="0" y="5.08"/><pin name="3" x="0" y="10.16"/><pin name="4" x="0" y="15.24"/></symbol>
</symbols><devicesets>)xml" +
    component("AMP", "SO4", 4) + component("CHIP", "0603", 2) + component("CAP", "0805", 2) +
    component("PLUG", "PLUG", 2) +
    R"xml(</devicesets></library></libraries><attributes/><variantdefs/><classes><class number="0" name="default" width="0" drill="0"/></classes><parts>)xml" +
    part("U1", "AMP", "AMP", "C11") + part("R1", "CHIP", "10k", "C12") + part("R2", "CHIP", "10k", "C12") +
    part("C1", "CAP", "100n", "C13") + part("K2", "CHIP", "1u", "C14") + part("J1", "PLUG", "PLUG", "C15") +
    R"xml(</parts><sheets><sheet><plain/><instances><instance part="U1" gate="G$1" x="0" y="0"/><instance part="R1" gate="G$1" x="20.32" y="0"/>
<instance part="R2" gate="G$1" x="40.64" y="0"/><instance part="C1" gate="G$1" x="60.96" y="0"/><instance part="K2" gate="G$1" x="81.28" y="0"/>
<instance part="J1" gate="G$1" x="101.6" y="0"/></instances><busses/><nets>)xml" +
    net("VIN", {{"U1", "1"}, {"C1", "1"}}) + net("GND", {{"U1", "2"}, {"C1", "2"}, {"J1", "2"}, {"K2", "1"}}) +
    net("SIG", {{"U1", "3"}, {"R1", "1"}}) + net("OUT", {{"U1", "4"}, {"R2", "1"}}) +
    net("VCC", {{"R1", "2"}, {"R2", "2"}, {"J1", "1"}}) + "</nets></sheet></sheets></schematic></drawing></eagle>";

/// A pour over that rectangle.
std::string plane(int layer, int left, int bottom, int right, int top) {
  const auto corner = [](int x, int y) {
    return fill(R"(<vertex x="{}" y="{}"/>)", {std::to_string(x), std::to_string(y)});
  };
  // The corners go round anticlockwise from the lower left; in another order the sides would
  // cross. plane(1, 34, 13, 40, 15) goes from (34, 13) by (40, 13) and (40, 15) to (34, 15), and
  // the polygon closes itself from the last corner to the first.
  return fill(
      R"(<polygon width="0.2" layer="{}">{}{}{}{}</polygon>)",
      {std::to_string(layer), corner(left, bottom), corner(right, bottom), corner(right, top), corner(left, top)});
}

/// Lines round that rectangle, as the edge of a board.
std::string edge(int left, int bottom, int right, int top) {
  const auto line = [](int x1, int y1, int x2, int y2) {
    // Width 0 on layer 20, the same as the four lines of kBoard's own edge. The coordinates are
    // whole millimetres.
    return fill(R"(<wire x1="{}" y1="{}" x2="{}" y2="{}" width="0" layer="20"/>)",
                {std::to_string(x1), std::to_string(y1), std::to_string(x2), std::to_string(y2)});
  };
  // Each line starts where the one before it ends, and the last comes back to the first corner, so
  // the rectangle is closed. edge(50, 0, 60, 9) lies clear of the board, which ends at x = 40,
  // while edge(-5, -5, 50, 35) goes right round it.
  return line(left, bottom, right, bottom) + line(right, bottom, right, top) + line(right, top, left, top) +
         line(left, top, left, bottom);
}

// Both texts are taken literally, without patterns. What is sought has to be there when this
// change has its turn, that is, after those listed before it; an empty replacement cuts the text
// out.
struct Change {
  std::string here, instead;
};

// One row of the table below, with separate changes for the two files. The schematic's list may be
// left out, so a fault on the board alone ends after its board list, but a fault on the sheets
// alone has to give an empty board list first.
struct Fault {
  const char* name;
  const char* issue;  // a part of its text
  std::vector<Change> board, schematic = {};
};

// The changes of a row run in turn. Pins 3 and 4 of U1 are exchanged by way of a question mark,
// since a direct exchange would find its own new text and undo itself; the sign occurs nowhere
// else in kSchematic. The row without an edge needs four changes for the four lines. Where K2's
// order number changes, it does so in both files, so that these still agree and only the intended
// fault is left. The 2.97 mm are an mtIsolate of 2.9 plus two coppers of 0.035.
const Fault kFaults[] = {
    {"a short circuit",
     "error(s), at",
     {{R"(<signal name="SIG">)",
       R"(<signal name="SIG"><wire x1="26" y1="14" x2="26" y2="16" width="0.25" layer="1"/>)"}}},
    {"tracks too close",
     "error(s), at",
     {{R"(<signal name="SIG">)",
       R"(<signal name="SIG"><wire x1="22" y1="14" x2="22.5" y2="15.7" width="0.25" layer="1"/>)"}}},
    {"a track missing",
     "still to be routed",
     {{R"(<wire x1="22" y1="16" x2="29.15" y2="16" width="0.25" layer="1"/>)", ""}}},
    {"a net missing",
     "U1.4 is on OUT there and on no net here",
     {{R"(<contactref element="U1" pad="4"/><contactref element="R2" pad="1"/>)", ""}}},
    {"two nets exchanged on the sheets",
     "The schematic joins pads otherwise",
     {},
     {{R"(part="U1" gate="G$1" pin="3")", "?"},
      {R"(part="U1" gate="G$1" pin="4")", R"(part="U1" gate="G$1" pin="3")"},
      {"?", R"(part="U1" gate="G$1" pin="4")"}}},
    {"a net that the sheets lack",
     "The schematic joins pads otherwise",
     {},
     {{R"(<pinref part="R2" gate="G$1" pin="1"/>)", ""}}},
    {"a part missing on the board",
     "parts that the board lacks: K2",
     {{R"(<element name="K2")", R"(<element name="FID2")"},
      {R"(package="0603" value="1u")", R"(package="TEST" value="1u")"},
      {R"(<contactref element="K2" pad="1"/>)", ""}}},
    {"a part that the sheets lack",
     "parts that its schematic lacks: K2",
     {},
     {{R"(<part name="K2")", R"(<part name="K2X")"},
      {R"(<instance part="K2" gate="G$1" x="81.28" y="0"/>)", ""},
      {R"(<pinref part="K2" gate="G$1" pin="1"/>)", ""}}},
    {"another value on the sheets",
     "R1 is 1k there and 10k here",
     {},
     {{R"(<part name="R1" library="parts" deviceset="CHIP" device="" value="10k">)",
       R"(<part name="R1" library="parts" deviceset="CHIP" device="" value="1k">)"}}},
    {"a value on the sheets that holds the board's",
     "R1 is 110k there and 10k here",
     {},
     {{R"(<part name="R1" library="parts" deviceset="CHIP" device="" value="10k">)",
       R"(<part name="R1" library="parts" deviceset="CHIP" device="" value="110k">)"}}},
    {"another footprint on the sheets",
     "K2 is 0805 there and 0603 here",
     {},
     {{R"(<part name="K2" library="parts" deviceset="CHIP")", R"(<part name="K2" library="parts" deviceset="CAP")"}}},
    {"an open edge",
     "edge is open",
     {{R"(x2="0" y2="0" width="0" layer="20")", R"(x2="0" y2="0.3" width="0" layer="20")"}}},
    {"no edge",
     "the board has no outline",
     {{R"(width="0" layer="20"/><wire)", R"(width="0" layer="51"/><wire)"},
      {R"(width="0" layer="20")", R"(width="0" layer="51")"},
      {R"(width="0" layer="20")", R"(width="0" layer="51")"},
      {R"(width="0" layer="20")", R"(width="0" layer="51")"}}},
    {"an open edge round a window",
     "edge is open",
     {{R"(x2="0" y2="0" width="0" layer="20")", R"(x2="0" y2="0.05" width="0" layer="20")"},
      {"</plain>", R"(<circle x="20" y="25" radius="1" width="0" layer="20"/></plain>)"}}},
    {"two boards", "edge is open", {{"</plain>", edge(50, 0, 60, 9) + "</plain>"}}},
    {"a line round the board",
     "two closed lines round the parts, one from (-5, -5) to (50, 35), one from (0, 0) to (40, 30)",
     {{"</plain>", edge(-5, -5, 50, 35) + "</plain>"}}},
    {"a part beside the board", "K2 lie(s) beside the board", {{R"(x="25" y="5")", R"(x="-9" y="5")"}}},
    {"a screw's hole beside the board",
     "lies beside the board or through its edge",
     {{"</plain>", R"(<hole x="43" y="15" drill="3.2"/></plain>)"}}},
    {"a pad under the solder mask",
     "The solder mask covers U1.1",
     {{R"(dy="0.6" layer="1"/>)", R"(dy="0.6" layer="1" stop="no"/>)"}}},
    {"a plane up to the edge",
     "minEdgeClearance",
     {{R"(<signal name="VCC">)", R"(<signal name="VCC">)" + plane(1, 34, 13, 40, 15)}}},
    {"a plane beyond the edge",
     "minEdgeClearance",
     {{R"(<signal name="VCC">)", R"(<signal name="VCC">)" + plane(1, 34, 13, 45, 15)}}},
    {"copper up to the edge",
     "minEdgeClearance",
     {{R"(<signal name="VIN">)",
       R"(<signal name="VIN"><wire x1="10" y1="16" x2="10" y2="29.8" width="0.25" layer="1"/>)"}}},
    {"a track too thin for the fab",
     "minTrack",
     {{R"(x2="18" y2="16" width="0.25")", R"(x2="18" y2="16" width="0.1")"}}},
    {"a hole too small for the fab",
     "minViaDrill",
     {{R"(drill="0.3" diameter="0.7")", R"(drill="0.1" diameter="0.7")"}}},
    {"holes too close",
     "HoleToHole",
     {{R"(<via x="8" y="14")", R"(<via x="8.35" y="14" extent="1-16" drill="0.3" diameter="0.7"/><via x="8" y="14")"}}},
    {"a slot across a track",
     "minEdgeClearance",
     {{"</plain>", R"(<wire x1="26" y1="12" x2="26" y2="18" width="1" layer="20"/></plain>)"}}},
    {"a slot across a track, on the milling layer",
     "cuts through a track of SIG",
     {{"</plain>", R"(<wire x1="26" y1="12" x2="26" y2="15" width="1" layer="46"/></plain>)"}}},
    {"a slot along a track up to its pin's drill",
     "cuts through a track of VCC",
     {{"</plain>", R"(<wire x1="33" y1="11" x2="35.1" y2="14" width="1" layer="46"/></plain>)"}}},
    {"a cut through a pour",
     "The milling cuts the pours of GND, which alone join U1.2, J1.2",
     {{R"(<wire x1="8" y1="20" x2="36" y2="20" width="0.25" layer="16"/>)", plane(16, 5, 18, 38, 22)},
      {"</plain>", R"(<wire x1="20" y1="17.5" x2="20" y2="23" width="1" layer="46"/></plain>)"}}},
    {"a text in copper across two nets",
     "The copper text 'V1.2' joins nets: 1 error(s), at (27.425, 14.6) by a wire of SIG and a wire of OUT",
     {{"</plain>", R"(<text x="27.85" y="13" size="1" layer="1" rot="R90">V1.2</text></plain>)"}}},
    {"a via that ends within the board",
     "vias F.Cu to In1.Cu against JLCPCB's F.Cu to B.Cu",
     {{R"((1*16))", R"((1*2+15*16))"}, {R"(extent="1-16")", R"(extent="1-2")"}}},
    {"a screw's hole in a track",
     "is drilled through a track of SIG",
     {{"</plain>", R"(<hole x="26" y="14" drill="2"/></plain>)"}}},
    {"a hole in another part's pad",
     "is drilled through R1.2",
     {{"</plain>", R"(<hole x="30.85" y="14" drill="0.6"/></plain>)"}}},
    {"too thick a board", "2.97 mm", {{R"(value="1.53mm")", R"(value="2.9mm")"}}},
    {"copper that isn't in the stack",
     "layer 5 has copper",
     {{R"(<signal name="VIN">)", R"(<signal name="VIN"><wire x1="1" y1="1" x2="9" y2="1" width="0.25" layer="5"/>)"}}},
    {"a part below, on a small board", "1 part(s) on the bottom", {{R"(x="25" y="5")", R"(x="25" y="5" rot="MR0")"}}},
    {"parts on both sides, and nothing for the camera",
     "1 fiducial(s)",
     {{R"(x1="40" y1="0" x2="40" y2="30")", R"(x1="90" y1="0" x2="90" y2="90")"},
      {R"(x1="0" y1="0" x2="40" y2="0")", R"(x1="0" y1="0" x2="90" y2="0")"},
      {R"(x1="40" y1="30" x2="0" y2="30")", R"(x1="90" y1="90" x2="0" y2="90")"},
      {R"(x1="0" y1="30" x2="0" y2="0")", R"(x1="0" y1="90" x2="0" y2="0")"},
      {R"(x="25" y="5")", R"(x="25" y="5" rot="MR0")"}}},
    {"pins too close for the machine",
     "pin pitch",
     {{R"(x="-2" y="-1" dx="1" dy="0.6")", R"(x="-2" y="0.68" dx="1" dy="0.02")"}}},
    {"no order number",
     "1 line(s) without one: find them",
     {{R"(value="C14")", R"(value="")"}},
     {{R"(value="C14")", R"(value="")"}}},
    {"an order number to come",
     R"("parts":["K2"])",
     {{R"(value="C14")", R"(value="TBD")"}},
     {{R"(value="C14")", R"(value="TBD")"}}},
    {"one number for two values",
     "one part number and different values",
     {{R"(value="C14")", R"(value="C12")"}},
     {{R"(value="C14")", R"(value="C12")"}}},
    {"one number for two footprints",
     "one part number and different footprints",
     {{R"(value="C14")", R"(value="C13")"}, {R"(value="1u")", R"(value="100n")"}},
     {{R"(value="C14")", R"(value="C13")"}, {R"(value="1u")", R"(value="100n")"}}},
};

/// The first place of each; a test that changes nothing would prove nothing.
std::string changed(std::string text, const std::vector<Change>& changes) {
  // Each change sees the result of the one before. That is why a row can list the same change four
  // times to take the paste from all pads of SO4: a pad that has got its cream="no" doesn't match
  // any more, so the next round finds the next pad.
  for (const auto& [here, instead] : changes) {
    // The search starts at the top of the text, and the library comes before the elements. The
    // text dy="0.6" layer="1"/> is therefore met first at pad 1 of SO4, which only U1 uses, and a
    // change to it shows up as U1.1. Reordering the packages or pads would move such faults
    // elsewhere.
    const std::size_t at = text.find(here);
    // EXPECT and not ASSERT, because ASSERT can only be used in a function that returns nothing.
    // The message shows the text that wasn't found.
    EXPECT_NE(at, std::string::npos) << here;
    // Guarded because replace throws when it is given npos as the position; the test then goes on
    // and reports the failure above.
    if (at != std::string::npos) text.replace(at, here.size(), instead);
  }
  return text;
}

// Makes the files of a design, opens them and asks for the order. GoogleTest builds a new fixture
// for each TEST_F, so every test has its own simulator and program, but the rows of a table within
// one test share them, and nothing here closes the designs of the earlier rows.
class OrderFaults : public testing::Test {
 protected:
  /// Each design has a name of its own.
  Json order(const std::vector<Change>& board, const std::vector<Change>& schematic, bool with_schematic = true) {
    // The count goes up before it is used, so the first is design1. Both files get this name and
    // differ only in their extension, and the order is asked for by the same name.
    const std::string name = "design" + std::to_string(++designs_);
    const auto open = [&](const char* extension, const std::string& text) {
      const std::string path = path_text(fusion.home() / (name + extension));
      // ASSERT leaves only this lambda, which is why the lambda returns nothing. If the file can't
      // be written, the document isn't opened, but order() itself goes on and still returns an
      // answer.
      ASSERT_EQ(write_file(path, text), "");
      fusion.control("open_document", Json::object({{"path", path}}));
    };
    // Without a schematic the changes for it are ignored, so their texts aren't checked either.
    if (with_schematic) open(".sch", changed(kSchematic, schematic));
    open(".brd", changed(kBoard, board));
    // Names the document that the order is meant for, as earlier designs have been opened in the
    // same simulator. The answer holds ready, issues and notes, which the tests read.
    return program.run("jlcpcb_order", Json::object({{"expectDocument", name}}));
  }

  // Has to stay above program, which is built from it: members are built in the order of their
  // declaration and destroyed in reverse, so the simulator is there for as long as the program is.
  const Simulator fusion;
  const TemporaryProgram program{fusion};

 private:
  int designs_ = 0;
};

}  // namespace

// Each fault has to do two things: make the design not ready, and put its own text among the
// issues. The second matters because a change can cause several issues at once, and ready alone
// wouldn't show that the right one was found.
TEST_F(OrderFaults, EachMakesAReadyDesignNotReadyAndIsNamed) {
  // The design without changes comes first as a control. If it weren't ready, the check of ready
  // in the loop would pass for faults that nobody had noticed.
  const Json without_fault = order({}, {});
  EXPECT_TRUE(without_fault["ready"].is_true()) << without_fault;
  for (const Fault& fault : kFaults) {
    // Adds the row's name to each failure below, which would otherwise show only the same lines of
    // the loop for every row.
    SCOPED_TRACE(fault.name);
    // Starts again from kBoard and kSchematic, so faults don't add up from row to row.
    const Json answer = order(fault.board, fault.schematic);
    EXPECT_TRUE(answer["ready"].is_false()) << answer;
    // The search runs over the issues written out as JSON, not over single sentences. A row can
    // therefore ask for a piece of structure as well, as the one for an order number to come does
    // with "parts":["K2"].
    EXPECT_TRUE(contains(json_text(answer["issues"]), fault.issue)) << answer["issues"];
  }
}

// Here the board lies in a folder of its own, routed/, and the schematics of the same file name
// lie elsewhere. With none open there is only a note, one is compared, and two of the same name
// are an issue, since the name doesn't tell which is meant.
TEST_F(OrderFaults, ABoardInAFolderOfItsOwnIsComparedWithTheSchematicOfItsName) {
  const struct {
    // Also the name of the files. It has to differ from case to case, because the documents of
    // earlier cases aren't closed and would otherwise count as further schematics of that name.
    const char* name;
    // Put straight in front of the file's name, so a folder needs its slash: "old/" gives
    // old/several.sch, and the empty one puts the file into the simulator's home.
    std::vector<const char*> schematics;  // their folders
    std::vector<Change> board;
    const char *issue, *note;  // without an issue it is ready
  } kCases[] = {
      {"none", {}, {}, "", "compared with no schematic"},
      {"one", {""}, {}, "", "compared with the open one of its name"},
      {"another", {""}, {{R"(value="1u")", R"(value="2u")"}}, "K2 is 1u there and 2u here", "open one of its name"},
      {"several", {"", "old/"}, {}, "fits 2 schematics", ""},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    // Unlike order(), this opens the file through the program's own commands and hands back the
    // document's id. As it returns a value, ASSERT can't be used in it, so a failed write is
    // reported and the opening is tried all the same.
    const auto open = [&](const char* verb, const std::string& file, const std::string& text) {
      const std::string path = path_text(fusion.home() / file);
      EXPECT_EQ(write_file(path, text), "");
      return program.run(verb, Json::object({{"filePath", path}}))["data"]["documentId"];
    };
    // The folder is turned into a std::string on purpose of the sum: two plain char pointers can't
    // be added. The sheets are the same in all cases, and their ids aren't needed.
    for (const std::string folder : c.schematics) open("open_schematic", folder + c.name + ".sch", kSchematic);
    const Json board = open("open_board", fill("routed/{}.brd", {c.name}), changed(kBoard, c.board));
    // The board is named by its id here, whereas order() gives the design's name.
    const Json answer = program.run("jlcpcb_order", Json::object({{"expectDocument", board}}));
    // One comparison for both outcomes: a case that names an issue must not be ready, and a case
    // that names none must be.
    EXPECT_EQ(answer["ready"], Json(std::string_view(c.issue).empty())) << answer;
    EXPECT_TRUE(contains(json_text(answer["issues"]), c.issue)) << answer["issues"];
    // Looks at the first note only, so what the board was compared with has to be told before
    // anything else.
    EXPECT_TRUE(contains(answer["notes"][0].as_text(), c.note)) << answer["notes"];
  }
}

// The other side of the faults: these designs are odd but can be ordered, so each must stay ready,
// and what is worth telling goes into the notes. Several are near twins of a fault. The plane that
// ends at x = 39 passes, while the one up to the edge at x = 40 doesn't; K2 without an order
// number passes once its value says N.C.
TEST_F(OrderFaults, WhatIsRightOrAGuessIsNone) {
  const struct {
    const char* name;
    const char* note;
    // Where a connection is taken away, its track is cut back too. With U1.1 off VIN the wire ends
    // at x = 12 instead of 18, since it would otherwise still touch a pad that is no longer on the
    // net.
    std::vector<Change> board, schematic = {};
  } kCases[] = {
      {"nets under other names", "On no net: K2.2 2", {{R"(<signal name="SIG">)", R"(<signal name="N$1">)"}}},
      {"a chip's supply left open on the sheets, so that the board lacks it too",
       "joined to nothing: U1.1 1",
       {{R"(<contactref element="U1" pad="1"/>)", ""},
        {R"(<wire x1="10" y1="16" x2="18" y2="16")", R"(<wire x1="10" y1="16" x2="12" y2="16")"}},
       {{R"(<symbol name="S4"><pin name="1" x="0" y="0"/>)",
         R"(<symbol name="S4"><pin name="1" x="0" y="0" direction="pwr"/>)"},
        {R"(<pinref part="U1" gate="G$1" pin="1"/>)", ""}}},
      {"a part that nobody has wired",
       "No net joins K2 to anything",
       {{R"(<contactref element="K2" pad="1"/>)", ""},
        {R"(<wire x1="18" y1="5" x2="24.15" y2="5" width="0.25" layer="1"/>)", ""}},
       {{R"(<pinref part="K2" gate="G$1" pin="1"/>)", ""}}},
      {"a pad without paste",
       "The stencil has no opening for U1.1",
       {{R"(dy="0.6" layer="1"/>)", R"(dy="0.6" layer="1" cream="no"/>)"}}},
      {"a chip without any paste",
       "The stencil has no opening for any pad of U1",
       {{R"(dy="0.6" layer="1"/>)", R"(dy="0.6" layer="1" cream="no"/>)"},
        {R"(dy="0.6" layer="1"/>)", R"(dy="0.6" layer="1" cream="no"/>)"},
        {R"(dy="0.6" layer="1"/>)", R"(dy="0.6" layer="1" cream="no"/>)"},
        {R"(dy="0.6" layer="1"/>)", R"(dy="0.6" layer="1" cream="no"/>)"}}},
      {"a plane that keeps its distance from the edge",
       "",
       {{R"(<signal name="VCC">)", R"(<signal name="VCC">)" + plane(1, 34, 13, 39, 15)}}},
      {"a logo as an imported picture",
       "The pictures on 200bmp aren't printed",
       {{"</layers>", R"(<layer number="200" name="200bmp" color="1" fill="10"/></layers>)"},
        {"</plain>", R"(<rectangle x1="1" y1="25" x2="3" y2="27" layer="200"/></plain>)"}}},
      {"a plane that nothing of its net reaches",
       "The pour of SIG on B.Cu has no copper",
       {{R"(<signal name="SIG">)", R"(<signal name="SIG">)" + plane(16, 12, 2, 30, 8)},
        {R"(<signal name="GND">)", R"(<signal name="GND">)" + plane(16, 2, 12, 12, 16)}}},
      {"copper too heavy for its tracks",
       "The outer copper is 2.0 oz",
       {{"0.035mm 0.035mm", "0.07mm 0.07mm"}, {R"(value="1.53mm")", R"(value="1.4mm")"}}},
      {"a thickness that nobody knows",
       "give no thickness",
       {{R"(name="mtIsolate")", R"(name="mtOther")"}, {R"(name="mtCopper")", R"(name="mtElse")"}}},
      {"another order number on the sheets",
       "K2 has the lcsc number C99 in the schematic and C14 on the board",
       {},
       {{R"(value="C14")", R"(value="C99")"}}},
      {"a part in a module",
       "since the schematic has them in modules: M1:C9",
       {},
       {{"<parts>", R"(<modules><module name="SUB"><parts><part name="C9"/></parts></module></modules><parts>)"},
        {"<sheet>", R"(<sheet><moduleinsts><moduleinst name="M1" module="SUB" x="0" y="0"/></moduleinsts>)"}}},
      {"a cut between two copies, and a plated slot",
       "",
       {{"</plain>", R"(<wire x1="15" y1="0" x2="15" y2="12" width="0" layer="46"/></plain>)"},
        {R"(<pad name="1" x="0" y="-3")",
         R"(<wire x1="-1.2" y1="-3.3" x2="-1.2" y2="-2.7" width="0" layer="46" curve="-180"/>
<wire x1="-1.2" y1="-2.7" x2="0.3" y2="-2.7" width="0" layer="46"/><wire x1="0.3" y1="-2.7" x2="0.3" y2="-3.3" width="0" layer="46" curve="-180"/>
<wire x1="0.3" y1="-3.3" x2="-1.2" y2="-3.3" width="0" layer="46"/><pad name="1" x="0" y="-3")"}}},
      {"a line of an earlier edge, or a V-cut",
       "dimension layer's line from (15.0, 12.0) to (15.0, 0.0)",
       {{"</plain>", R"(<wire x1="15" y1="0" x2="15" y2="12" width="0" layer="20"/></plain>)"}}},
      {"an edge that halves a plated hole",
       "",
       {{"</plain>", R"(<wire x1="36" y1="12" x2="36" y2="16" width="0" layer="46"/></plain>)"}}},
      {"a pad for tests in a part's footprint, without paste",
       "",
       {{R"(<smd name="4" x="2")",
         R"(<smd name="T" x="0" y="0" dx="0.5" dy="0.5" layer="1" cream="no"/><smd name="4" x="2")"}}},
      {"a battery's holder, which touches it with bare copper",
       "",
       {{R"(<element name="C1")", R"(<element name="BT1")"},
        {R"(element="C1")", R"(element="BT1")"},
        {R"(element="C1")", R"(element="BT1")"},
        {R"(dx="1.2" dy="1" layer="1"/>)", R"(dx="1.2" dy="1" layer="1" cream="no"/>)"}},
       {{R"(<part name="C1")", R"(<part name="BT1")"},
        {R"(part="C1")", R"(part="BT1")"},
        {R"(part="C1")", R"(part="BT1")"},
        {R"(part="C1")", R"(part="BT1")"}}},
      {"a chip without paste, which is soldered by hand",
       "",
       {{R"(dy="0.6" layer="1"/>)", R"(dy="0.6" layer="1" cream="no"/>)"},
        {R"(dy="0.6" layer="1"/>)", R"(dy="0.6" layer="1" cream="no"/>)"},
        {R"(dy="0.6" layer="1"/>)", R"(dy="0.6" layer="1" cream="no"/>)"},
        {R"(dy="0.6" layer="1"/>)", R"(dy="0.6" layer="1" cream="no"/>)"},
        {R"(value="C11"/>)", R"(value="C11"/><attribute name="EXCLUDE_FROM_POS" value="yes"/>)"}},
       {{R"(value="C11"/>)", R"(value="C11"/><attribute name="EXCLUDE_FROM_POS" value="yes"/>)"}}},
      {"a part that isn't fitted, by its value",
       "Not fitted: K2",
       {{R"(value="1u")", R"(value="1u N.C.")"}, {R"(value="C14")", R"(value="")"}},
       {{R"(value="1u")", R"(value="1u N.C.")"}, {R"(value="C14")", R"(value="")"}}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    const Json answer = order(c.board, c.schematic);
    // A failure prints the issues, because they tell what kept the design from being ready.
    EXPECT_TRUE(answer["ready"].is_true()) << answer["issues"];
    EXPECT_TRUE(contains(json_text(answer["notes"]), c.note)) << answer["notes"];
  }
  // The unchanged board once more, without its sheets: a missing schematic doesn't stop an order.
  const Json alone = order({}, {}, false);
  EXPECT_TRUE(alone["ready"].is_true()) << alone["issues"];
  // Both notes have to be in the same answer. K2.2 is named because kBoard has it on no signal,
  // and this must be seen from the board alone.
  for (const char* note : {"compared with no schematic", "On no net: K2.2"})
    EXPECT_TRUE(contains(json_text(alone["notes"]), note)) << alone["notes"];
  // Puts K2.2 on a signal of its own, SGI, in front of SIG, which stays as it was. The pin now has
  // a net, but no other pin shares it, so the note has to differ from the one for a pin on no net.
  const char* misspelt = R"(<signal name="SGI"><contactref element="K2" pad="2"/></signal><signal name="SIG">)";
  // Kept as a value, because the answer it is taken from is gone at the end of this statement.
  // Only the notes are checked here, not whether the design is ready.
  const Json notes = order({{R"(<signal name="SIG">)", misspelt}}, {}, false)["notes"];
  EXPECT_TRUE(contains(json_text(notes), "Alone on its net, misspelt or forgotten: K2.2 on SGI")) << notes;
}
