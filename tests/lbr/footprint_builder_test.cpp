/*
 * Builds packages from JSON and compares the XML elements that come out. Two entry points are
 * covered: from_layout passes one land pattern to lbr_create_footprint, and from_pads passes one
 * or more requests to lbr_create_footprints. Both go through build, which parses a fresh library,
 * runs the call and keeps the summary, the error text and the changed tree. A test then reads the
 * elements of the last package, where a new one is appended.
 */
#include "lbr/footprint_builder.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

// SOT23 is in capitals so that a request for sot23 shows that names are compared without regard to
// case.
constexpr std::string_view kLibrary = "<library><packages><package name='SOT23'/></packages></library>";

struct Built {
  std::string error;
  Json summary;
  LbrElement root;

  /// The new package's elements with that tag, as XML.
  std::string elements(std::string_view tag) const {
    std::string text;
    // After a refusal the last package may still be SOT23, which has no elements, so the result is
    // then empty.
    for (const LbrElement& element : lbr_contents(root, "packages").back().children)
      if (element.tag == tag) lbr_write_element(element, text, true);
    return text;
  }
};

template <typename Build>
Built build(const Build& with) {
  Built built{{}, {}, lbr_parse(kLibrary)};
  try {
    // The tree is changed in place. If the call throws, the summary stays empty and the error
    // holds the message.
    built.summary = with(built.root);
  } catch (const std::runtime_error& error) {
    built.error = error.what();
  }
  return built;
}

Built from_layout(std::string_view layout, std::string_view name = "NEW") {
  // The layout has to be valid JSON, since the parse result is dereferenced without a check.
  return build([&](LbrElement& root) { return lbr_create_footprint(root, name, "", *parse_json(layout)); });
}

Built from_pads(std::string_view args) {
  return build([&](LbrElement& root) { return lbr_create_footprints(root, *parse_json(args)); });
}

struct PadCase {
  const char* pad;  // beside name, x and y
  const char* written;
};

// A pad without a hole becomes an smd, and a hole of 0 counts as none. Without a shape its
// roundness is 25. A cornerRatio overrides rect but not oval, and 0.004 is too small to give a
// roundness while 0.005 gives 1. A pad with a hole can be round, square or long, with the shorter
// side as its diameter: 1.7 by 1.95 is closer to round, 1.2 by 2 to long. A long pad lies along x,
// so the upright one is turned by R90.
const PadCase kPadCases[] = {
    {R"("w": 1, "h": 2)", R"(<smd name="7" x="0.5" y="-1" dx="1" dy="2" layer="1" roundness="25" />)"},
    {R"("w": 1, "h": 2, "shape": "rect", "hole": 0)", R"(<smd name="7" x="0.5" y="-1" dx="1" dy="2" layer="1" />)"},
    {R"("w": 1, "h": 2, "shape": "oval", "cornerRatio": 0.1)",
     R"(<smd name="7" x="0.5" y="-1" dx="1" dy="2" layer="1" roundness="100" />)"},
    {R"("w": 1, "h": 2, "shape": "rect", "cornerRatio": 0.005)",
     R"(<smd name="7" x="0.5" y="-1" dx="1" dy="2" layer="1" roundness="1" />)"},
    {R"("w": 1, "h": 2, "cornerRatio": 0.004)", R"(<smd name="7" x="0.5" y="-1" dx="1" dy="2" layer="1" />)"},
    {R"("w": 1.6, "h": 1.6, "hole": 0.8, "shape": "round")",
     R"(<pad name="7" x="0.5" y="-1" drill="0.8" diameter="1.6" />)"},
    {R"("w": 1.6, "h": 1.6, "hole": 0.8)",
     R"(<pad name="7" x="0.5" y="-1" drill="0.8" diameter="1.6" shape="square" />)"},
    {R"("w": 1.7, "h": 1.95, "hole": 0.95, "shape": "oval")",
     R"(<pad name="7" x="0.5" y="-1" drill="0.95" diameter="1.7" />)"},
    {R"("w": 1.2, "h": 2, "hole": 0.8, "shape": "round")",
     R"(<pad name="7" x="0.5" y="-1" drill="0.8" diameter="1.2" shape="long" rot="R90" />)"},
};

TEST(lbr_create_footprint, ShapesPads) {
  for (const PadCase& c : kPadCases) {
    const Built built = from_layout(fill(R"({"pads": [{"name": 7, "x": 0.5, "y": -1, {}}]})", {c.pad}));
    // Joining both kinds also proves that no second pad of the other kind was written.
    EXPECT_EQ(built.elements("smd") + built.elements("pad"), c.written);
  }
}

TEST(lbr_create_footprint, DrawsLinesArcsAndDiscs) {
  // This covers the edge cases of drawing: a line of width 0, a line with no coordinates, an arc
  // that closes to a full circle, and a disc far away from the rest.
  const Built built = from_layout(R"({"pads": [{"name": "1", "w": 1, "h": 2}],
      "lines": [{"layer": "silk", "x1": -3, "y1": 0, "x2": 1, "y2": 4, "width": 0}, {"layer": "comment"}],
      "arcs": [{"layer": "overlay", "r": 1, "a0": 0, "a1": 90, "width": 0.2},
               {"layer": "fab", "cx": 1, "r": 2, "a0": 0, "a1": 360, "width": 0.2}],
      "discs": [{"layer": "silk", "x": -9, "y": 9, "r": 0.1}]})");
  // The quarter arc counts as a silk line and the full circle as a fab line. The disc isn't
  // counted, nor is the line on the comment layer.
  EXPECT_EQ(json_text(built.summary),
            R"({"footprint":"NEW","pads":1,"silkLines":2,"fabLines":1,"courtyardLines":0,"padAliases":{}})");
  // Width 0 is raised to 0.01, and missing coordinates are read as 0. The arc of radius 1 from 0
  // to 90 degrees becomes a wire from (1, 0) to (0, 1) with a curve of 90.
  EXPECT_EQ(built.elements("wire"), R"(<wire x1="-3" y1="0" x2="1" y2="4" width="0.01" layer="21" />)"
                                    R"(<wire x1="0" y1="0" x2="0" y2="0" width="0.01" layer="48" />)"
                                    R"(<wire x1="1" y1="0" x2="0" y2="1" width="0.2" layer="21" curve="90" />)");
  EXPECT_EQ(built.elements("circle"), R"(<circle x="1" y="0" radius="2" width="0.2" layer="51" />)"
                                      R"(<circle x="-9" y="9" radius="0.1" width="0" layer="21" />)");
  // The texts are placed by the pads and lines, here from y -1 to 4, with arcs and discs left out.
  // The name stands 0.3 above at 4.3. The value stands at -2.3, which is 0.3 plus its own height
  // of 1 below.
  EXPECT_EQ(built.elements("text"), R"(<text x="-3" y="4.3" size="1" layer="25">&gt;NAME</text>)"
                                    R"(<text x="-3" y="-2.3" size="1" layer="27">&gt;VALUE</text>)");
}

TEST(lbr_create_footprint, NumbersRepeatedPads) {
  const Built built = from_layout(R"({"pads": [{"name": "1", "w": 1, "h": 1},
      {"name": "2", "x": 2, "w": 1, "h": 1}, {"name": 1, "w": 1, "h": 1}, {"name": "1", "w": 1, "h": 1}],
      "repeatedPads": true})");
  // The text "1" and the number 1 are the same name. Later pads get @2 and @3, and pad 2, which
  // isn't repeated, has no entry.
  EXPECT_EQ(json_text(built.summary["padAliases"]), R"({"1":["1","1@2","1@3"]})");
}

TEST(lbr_create_footprint, Refuses) {
  // The order of the checks shows here: pads without a size are still refused for their name or
  // for a repeated number first. A number made up for a repeated pad may not hit an existing one,
  // so the second 1 collides with the given 1@2. Layer names are case-sensitive.
  const std::pair<const char*, const char*> cases[] = {
      {"{}", "the layout has no pads"},
      {R"({"pads": [{"name": "1", "w": 1}]})", "pad 1: its width and height must be above 0, its hole 0 or more"},
      {R"({"pads": [{"name": -1}]})", "a pad has no name"},
      {R"({"pads": [{"name": 1.5}]})", "a pad has no name"},
      {R"({"pads": [{"name": "1"}, {"name": 1}]})", "two pads are numbered 1"},
      {R"({"pads": [{"name": "1@2"}, {"name": 1}, {"name": 1}], "repeatedPads": true})", "two pads are numbered 1@2"},
      {R"({"pads": [{"name": "1", "w": 1, "h": 1}], "discs": [{"layer": "Silk"}]})", "unknown layer Silk"},
      {R"({"pads": [{"name": "1", "w": 1, "h": 1}], "lines": [{}]})", "unknown layer "},
  };
  for (const auto& [layout, error] : cases) EXPECT_EQ(from_layout(layout).error, error);
  EXPECT_EQ(from_layout(R"({"pads": [{"name": "1", "w": 1, "h": 1}]})", "sot23").error,
            "footprint sot23 already exists (rename_footprint, remove_footprint, or another name); edit_footprint "
            "corrects it");
}

TEST(lbr_create_footprint, TellsOfPadsThatTouch) {
  const Built built =
      from_layout(R"({"pads": [{"name": "1", "w": 1, "h": 1}, {"name": "2", "x": 1, "w": 1, "h": 1}]})");
  EXPECT_EQ(
      json_text(built.summary["warnings"]),
      R"(["pads 1 and 2 of NEW touch each other, which joins their nets. Pads of one pin have one number, such as )"
      R"(9 and 9@2"])");
}

TEST(lbr_create_footprints, DrawsAnOutlineAroundAMountingHole) {
  const Built built = from_pads(R"({"name": "M3", "pads": [{"type": "npth", "at": [1, 0], "drillMm": 3.2}]})");
  EXPECT_EQ(built.error, "");
  // The outline keeps 0.25 from the edge of the hole. Its radius is 1.6, so around x = 1 it runs
  // from 1 - 1.85 = -0.85 to 2.85. A hole needs no number.
  EXPECT_TRUE(built.elements("wire").starts_with(R"(<wire x1="-0.85" y1="-1.85" x2="2.85" y2="-1.85")"))
      << built.elements("wire");
}

TEST(lbr_create_footprints, DrawsAnOutlineAroundThePads) {
  // In the text form, pads are separated by semicolons and measured in mil, with an optional hole
  // as the seventh field. Empty entries and spaces are skipped, and the shape may be in capitals.
  const Built built = from_pads(
      R"({"name": "T", "description": "", "pads": "1,-37,-40,24,28,rect,0; 2, 37, -40, 24, 28, rect, 0;;3,0,40,24,28, ROUND;"})");
  EXPECT_EQ(json_text(built.summary), R"({"footprints":[{"footprint":"T","pads":3}]})");
  std::string package;
  lbr_write_element(lbr_contents(built.root, "packages").back(), package, true);
  // One mil is 0.0254 mm, so x 37 becomes 0.9398 and width 24 becomes 0.6096. The outline lies
  // 0.25 beyond the pads: 0.9398 + 0.3048 + 0.25 = 1.4946 across, and 1.016 + 0.3556 + 0.25 =
  // 1.6216 upwards.
  EXPECT_EQ(package, R"(<package name="T"><description />)"
                     R"(<smd name="1" x="-0.9398" y="-1.016" dx="0.6096" dy="0.7112" layer="1" />)"
                     R"(<smd name="2" x="0.9398" y="-1.016" dx="0.6096" dy="0.7112" layer="1" />)"
                     R"(<smd name="3" x="0" y="1.016" dx="0.6096" dy="0.7112" layer="1" roundness="100" />)"
                     R"(<wire x1="-1.4946" y1="-1.6216" x2="1.4946" y2="-1.6216" width="0.1" layer="51" />)"
                     R"(<wire x1="1.4946" y1="-1.6216" x2="1.4946" y2="1.6216" width="0.1" layer="51" />)"
                     R"(<wire x1="1.4946" y1="1.6216" x2="-1.4946" y2="1.6216" width="0.1" layer="51" />)"
                     R"(<wire x1="-1.4946" y1="1.6216" x2="-1.4946" y2="-1.6216" width="0.1" layer="51" />)"
                     R"(<text x="-1.4946" y="1.9216" size="1" layer="25">&gt;NAME</text>)"
                     R"(<text x="-1.4946" y="-2.9216" size="1" layer="27">&gt;VALUE</text></package>)");
}

TEST(lbr_create_footprints, ReadsSeveralRequestsAndPadObjects) {
  // The outer description goes to a footprint that has none of its own. Numbers in quotes are
  // accepted, and copper on B.Cu puts an smd on layer 16.
  const Built built = from_pads(R"({"description": "both", "footprints": [
      {"name": "A", "pads": "1,0,0,60,60,round,35"},
      {"name": "B", "pads": [{"number": 5, "at": [1, 2], "sizeMm": ["2", 1], "drillMm": "0.5", "shape": "Round"},
                             {"number": 6, "at": [1, 5], "sizeMm": [1, 1], "layers": ["B.Cu", "B.Mask"]}]}]})");
  EXPECT_EQ(json_text(built.summary), R"({"footprints":[{"footprint":"A","pads":1},{"footprint":"B","pads":2}]})");
  EXPECT_EQ(built.elements("description"), "<description>both</description>");
  EXPECT_TRUE(contains(built.elements("smd"), R"(<smd name="6" x="1" y="5" dx="1" dy="1" layer="16" />)"));
  // A pad of 2 by 1 is already wider than high, so it becomes long without a rotation.
  EXPECT_EQ(built.elements("pad"), R"(<pad name="5" x="1" y="2" drill="0.5" diameter="1" shape="long" />)");
}

TEST(lbr_create_footprints, TakesPadsAsALandPatternTellsThem) {
  const char* written = R"(<smd name="1" x="0.5" y="-1" dx="1" dy="2" layer="1" roundness="25" />)";
  // A pad may be a bare list of name, x, y, width and height, or an object with the keys of a
  // layout. Both get the same default roundness of 25.
  for (const char* pad : {R"(["1", 0.5, -1, 1, 2])", R"({"name": "1", "x": 0.5, "y": -1, "w": 1, "h": 2})"})
    EXPECT_EQ(from_pads(fill(R"({"name": "X", "pads": [{}]})", {pad})).elements("smd"), written);
}

TEST(lbr_create_footprints, TellsWhichPadsHaveAnotherSize) {
  const Built built = from_pads(R"({"name": "A", "pads": [
      {"number": "1", "at": [0, 0], "sizeMm": [1.05, 1.5], "drillMm": 0.75, "shape": "oval"},
      {"number": "2", "at": [3, 0], "sizeMm": [1, 2], "drillMm": 0.75, "shape": "oval"}]})");
  // The sides of pad 1 have a ratio of 1.43, closer to 1 than to 2, so it is drawn round with 1.05
  // both ways. Pad 2 is exactly twice as high as wide and comes out as asked, so it isn't listed.
  EXPECT_EQ(json_text(built.summary["footprints"][0]["resized"]),
            R"([{"number":"1","askedMm":[1.05,1.5],"drawnMm":[1.05,1.05]}])");
}

TEST(lbr_create_footprints, Refuses) {
  // A message counts pads by position from 1, or as pads[0] where it names a key. In the text form
  // a shape is rect or round, while pad objects also take roundrect, oval and circle.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"pads": "1,0,0,1,1,rect"})", "name is required"},
      {R"({"name": "A", "pads": 5})", "pads is required"},
      {R"({"name": "A", "pads": ";"})", "pads is empty"},
      {R"({"name": "A", "pads": "1,0,0,1,1,rect; 2,0 ;"})",
       "pad 2: want des,x_mil,y_mil,w_mil,h_mil,rect|round[,hole_mil], got 2,0"},
      {R"({"name": "A", "pads": "1,0,0,1,1,rect;2,0,0,1,1,rect;1,0,0,1,1,rect"})", "two pads are numbered 1"},
      {R"({"name": "A", "pads": [{"number": 2.5}]})", "pad 1: number"},
      {R"({"name": "A", "pads": [{"number": "1", "at": 3}]})", "pad 1: sizeMm [w, h]"},
      {R"({"name": "A", "pads": [{"number": "1", "at": [0, 0]}]})", "pad 1: sizeMm [w, h]"},
      // None of these may become a pad of another kind, or one without size at the origin.
      {R"({"name": "A", "pads": [{"number": "1", "at": [0, 0], "sizeMm": [1, 1], "drillMm": "0.6mm"}]})",
       "pads[0].drillMm must be a number, not \"0.6mm\""},
      {R"({"name": "A", "pads": [{"number": "1", "at": [0, 0], "sizeMm": [1, 1], "shape": "oblong"}]})",
       "pads[0].shape must be one of rect, roundrect, round, oval, circle, not \"oblong\""},
      {R"({"name": "A", "pads": [{"number": "1", "at": [0, 0], "size": [1, 1]}]})",
       "pads[0].size isn't known here. Did you mean sizeMm?"},
      {R"({"name": "A", "pads": "1,0,0,0,1,rect"})", "pad 1: its width and height must be above 0, its hole 0 or more"},
      {R"({"name": "A", "pads": "1,0,zero,1,1,rect"})", "pad 1: \"zero\" is no number in mil"},
      {R"({"name": "A", "pads": "1,0,0,1,1,oval"})", "pad 1: the shape is rect or round, not \"oval\""},
      {R"({"name": "A", "pads": "1,0,0,1,1,circle"})", "pad 1: the shape is rect or round, not \"circle\""},
      {R"({"name": "sot23", "pads": "1,0,0,1,1,rect"})",
       "footprint sot23 already exists (rename_footprint, remove_footprint, or another name); edit_footprint corrects "
       "it"},
  };
  for (const auto& [args, error] : cases) EXPECT_EQ(from_pads(args).error, error);
}

}  // namespace
