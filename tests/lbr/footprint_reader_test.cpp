/*
 * Checks how a footprint is found in EAGLE XML by library and name, and what is told of it as
 * JSON: pads, courtyard box, layers, counts of graphics and linked 3D models. Tests of the content
 * put child elements into a one-package library and read it back, while tests of the search use
 * whole boards with several libraries. Refusals are compared by their message, since that has to
 * tell the user which name was missing or ambiguous.
 */
#include "lbr/footprint_reader.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

// Number 21 is listed twice, and the later name is the one reported: drawings on it count as
// tPlace, not old. Layer 25 has no entry, so it is reported by its number.
constexpr std::string_view kLayers =
    "<layer number='1' name='Top'/><layer number='16' name='Bottom'/><layer number='17' name='Pads'/>"
    "<layer number='21' name='old'/><layer number='21' name='tPlace'/><layer number='29' name='tStop'/>"
    "<layer number='30' name='bStop'/><layer number='31' name='tCream'/><layer number='32' name='bCream'/>"
    "<layer number='39' name='tKeepout'/><layer number='45' name='Holes'/>";

/// What is read of a footprint with these children.
Json read_package(std::string_view children, std::string_view layers = kLayers) {
  // The two placeholders are filled in order, layers first. No library is named, so the search has
  // to find P by itself.
  return lbr_read_footprint(fill("<eagle><layers>{}</layers><library name='L'><packages><package name='P'>{}</package>"
                                 "</packages></library></eagle>",
                                 {layers, children}),
                            std::nullopt, "P");
}

std::string problem_of(std::string_view text, const std::optional<std::string>& library, std::string_view name) {
  return refusal([&] { lbr_read_footprint(text, library, name); });
}

struct PadCase {
  const char* name;
  const char* element;
  const char* pad;
};

// A pad without a diameter gets one from its drill: drill 1 gives sizeMm 1.6, with 1.508 told
// apart as drawnMm. A long pad is twice as wide as its diameter, so 1.5 becomes [3.0,1.5].
// Roundness decides the shape of an smd: 0 is rect, 25 roundrect, 100 round. The keys mask and
// paste appear only where stop or cream is 'no', and the matching layers then drop out of the
// list.
const PadCase kPadCases[] = {
    {"smd on top", "<smd name='1' x='1.27' y='-1' dx='0.6' dy='1.2' layer='1'/>",
     R"({"number":"1","type":"smd","shape":"rect","at":[1.27,-1.0],"sizeMm":[0.6,1.2],"drillMm":null,)"
     R"("layers":["Top","tStop","tCream"],"rotation":0.0,"roundness":0.0})"},
    {"smd on the bottom, rounded and turned",
     "<smd name='2' x='0' y='0' dx='1' dy='1' layer='16' roundness='25' rot='SMR90'/>",
     R"({"number":"2","type":"smd","shape":"roundrect","at":[0.0,0.0],"sizeMm":[1.0,1.0],"drillMm":null,)"
     R"("layers":["Bottom","bStop","bCream"],"rotation":90.0,"roundness":25.0})"},
    {"bare smd without a layer", "<smd roundness='100' stop='no' cream='no' rot='MSR90'/>",
     R"({"number":"","type":"smd","shape":"round","at":[0.0,0.0],"sizeMm":[0.0,0.0],"drillMm":null,)"
     R"("layers":["Top"],"rotation":0.0,"roundness":100.0,"mask":false,"paste":false})"},
    {"through pad without a diameter", "<pad name='A' x='0' y='0' drill='1'/>",
     R"({"number":"A","type":"thru","shape":"round","at":[0.0,0.0],"sizeMm":[1.6,1.6],"drillMm":1.0,)"
     R"("layers":["Top","Bottom","Pads","tStop","bStop"],"rotation":0.0,"plated":true,"drawnMm":[1.508,1.508]})"},
    {"long through pad", "<pad name='B' x='0' y='0' drill='1' diameter='1.5' shape='long' stop='no' rot='R45'/>",
     R"({"number":"B","type":"thru","shape":"long","at":[0.0,0.0],"sizeMm":[3.0,1.5],"drillMm":1.0,)"
     R"("layers":["Top","Bottom","Pads"],"rotation":45.0,"plated":true,"mask":false})"},
    {"hole", "<hole x='2' y='0' drill='3.2'/>",
     R"({"number":"","type":"npth","shape":"round","at":[2.0,0.0],"sizeMm":[3.2,3.2],"drillMm":3.2,)"
     R"("layers":["Holes"],"rotation":0.0,"plated":false})"},
};

TEST(lbr_read_footprint, DescribesEachKindOfPad) {
  for (const PadCase& c : kPadCases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(json_text(read_package(c.element)["pads"][0]), c.pad);
  }
}

struct CourtyardCase {
  const char* name;
  const char* children;
  const char* box;
  bool from_exclude_layer;
};

// In the first case the pad reaches from 1 - 0.5 to 1 + 0.5 in x and from -1 to 1 in y, with dx
// and dy taken as written despite its R90. The wire widens that to -1.23456 on the left, rounded
// to four places, and to 3 at the top. In the second case the circle alone gives 1 - 2 = -1 to 1 +
// 2 = 3; the pad at 9 no longer counts once layer 39 has a drawing.
const CourtyardCase kCourtyardCases[] = {
    {"pads and outline",
     "<smd x='1' y='0' dx='1' dy='2' rot='R90'/><wire x1='-1.23456' y1='0' x2='0' y2='3' layer='21'/>",
     "[-1.2346,-1.0,1.5,3.0]", false},
    {"drawing on layer 39 wins", "<smd x='9' y='0' dx='1' dy='2'/><circle x='1' y='0' radius='2' layer='39'/>",
     "[-1.0,-2.0,3.0,2.0]", true},
    {"polygon by its vertices",
     "<polygon layer='52'><vertex x='0' y='1'/><vertex x='4' y='1'/><vertex x='2' y='-1'/></polygon>",
     "[0.0,-1.0,4.0,1.0]", false},
    {"holes, texts and other layers have none",
     "<hole x='1' y='1' drill='1'/><text x='1' y='1' layer='21'>T</text><wire x1='1' y1='1' x2='2' y2='2' layer='47'/>",
     "null", false},
};

TEST(lbr_read_footprint, MeasuresTheCourtyard) {
  for (const CourtyardCase& c : kCourtyardCases) {
    SCOPED_TRACE(c.name);
    const Json footprint = read_package(c.children);
    EXPECT_EQ(json_text(footprint["courtyardMm"]), c.box);
    // The source is told along with the box, so a reader can tell a drawn courtyard from one
    // measured on pads and outline.
    EXPECT_EQ(footprint["courtyardFrom"].as_text().starts_with("component exclude layer"), c.from_exclude_layer);
  }
}

TEST(lbr_read_footprint, SumsUpThePackage) {
  const Json footprint = read_package(
      "<description>\n  A part </description><smd/><pad/><hole/><wire layer='21'/><wire layer='21'/>"
      "<text layer='25'>&gt;NAME</text><unknown/>");
  EXPECT_EQ(footprint["description"].as_text(), "A part");
  // Sorted by byte value, so digits come before capitals and capitals before small letters. The
  // list joins the layers of pads, hole and drawings, each once.
  EXPECT_EQ(json_text(footprint["layers"]),
            R"(["25","Bottom","Holes","Pads","Top","bStop","tCream","tPlace","tStop"])");
  EXPECT_EQ(json_text(footprint["graphics"]), R"({"25":1,"tPlace":2})");
  // An smd together with a through pad makes it mixed; the hole alone, further down, counts as
  // neither and gives none.
  EXPECT_EQ(footprint["attributes"]["mount"].as_text(), "mixed");
  EXPECT_EQ(footprint["properties"]["locallyModified"].as_text(), "no");
  EXPECT_EQ(read_package("<hole/>")["attributes"]["mount"].as_text(), "none");
  // Without a layer table the numbers stand in for the names: 1, 29 and 31 are what Top, tStop and
  // tCream were above.
  EXPECT_EQ(json_text(read_package("<smd/>", "")["layers"]), R"(["1","29","31"])");
}

// One holds two packages whose names differ only in case, and a 3D model for QFN although the
// package itself is in Two. The model near lists QFN twice, and other names it in small letters.
constexpr std::string_view kBoard =
    "<eagle><libraries>"
    "<library name='One'><packages><package name='SOT-23'/><package name='sot-23'/></packages>"
    "<packages3d><package3d name='far' wip_urn='w' urn=''><packageinstances><packageinstance name='QFN'/>"
    "</packageinstances></package3d></packages3d></library>"
    "<library name='Two'><packages><package name='QFN'/></packages><packages3d>"
    "<package3d name='near' urn='u' wip_urn='w' type='model'><packageinstances><packageinstance name='QFN'/>"
    "<packageinstance name='QFN'/></packageinstances></package3d>"
    "<package3d name='other'><packageinstances><packageinstance name='qfn'/></packageinstances></package3d>"
    "</packages3d></library></libraries></eagle>";

TEST(lbr_read_footprint, FindsTheFootprintInABoard) {
  // An exact match wins over one that ignores case. Sot-23 below has no exact match and fits both
  // spellings, so it is refused.
  EXPECT_EQ(lbr_read_footprint(kBoard, std::nullopt, "sot-23")["name"].as_text(), "sot-23");
  EXPECT_EQ(problem_of(kBoard, std::nullopt, "Sot-23"), "'Sot-23' fits 2 names.");
  // Library and footprint are both found regardless of case, and the answer carries the spelling
  // of the file.
  EXPECT_EQ(lbr_read_footprint(kBoard, "TWO", "qfn")["library"].as_text(), "Two");
  EXPECT_EQ(problem_of(kBoard, "Two", "SOT-23"), "no footprint SOT-23; the library has QFN");
  EXPECT_EQ(problem_of(kBoard, "Three", "QFN"), "no library Three");
  EXPECT_EQ(problem_of("<eagle/>", std::nullopt, "QFN"), "no library ");
  EXPECT_TRUE(problem_of("<eagle>", std::nullopt, "QFN").starts_with("no element found"));
}

TEST(lbr_read_footprint, AsksForTheLibraryWhereTwoHaveOtherCopperUnderTheName) {
  // The pad in One has no layer attribute and is 1 wide; the placeholder sets the width of the one
  // in Two.
  const std::string board =
      "<eagle><libraries><library name='One'><packages><package name='R'><smd name='1' dx='1' dy='1'/></package>"
      "</packages></library><library name='Two'><packages><package name='R'><smd name='1' dx='{}' dy='1' layer='1'/>"
      "</package></packages></library></libraries></eagle>";
  EXPECT_EQ(problem_of(fill(board, {"2"}), std::nullopt, "R"), "'R' fits 2 footprints.");
  // Naming the library settles the choice, and the width of 2 shows that the pad came from Two.
  EXPECT_EQ(lbr_read_footprint(fill(board, {"2"}), "Two", "R")["pads"][0]["sizeMm"][0], Json(2.0));
  // Now both pads have the same values and differ only in the order of their attributes, so the
  // copper is equal and there is nothing to ask.
  EXPECT_EQ(problem_of(fill(replace_all(board, "'One'><packages><package name='R'><smd name='1'",
                                        "'One'><packages><package name='R'><smd layer='1' name='1'"),
                            {"1"}),
                       std::nullopt, "R"),
            "");
}

TEST(lbr_package3d_models, ListsThoseOfTheSearchedLibraries) {
  // The model near appears once despite its two instances, and other is left out because qfn is
  // not matched to QFN here.
  EXPECT_EQ(json_text(lbr_read_footprint(kBoard, "Two", "QFN")["models"]),
            R"([{"name":"near","urn":"u","type":"model","path":null,"offset":null,"scale":null,"rotate":null}])");
  // With no library named, the model in One counts too, ahead of the one in Two. Its urn is blank,
  // so wip_urn is told in its place.
  const Json everywhere = lbr_read_footprint(kBoard, std::nullopt, "QFN")["models"];
  ASSERT_EQ(everywhere.size(), 2u);
  EXPECT_EQ(everywhere[0]["urn"].as_text(), "w");
}

}  // namespace
