/*
 * Checks two edits made in place on a parsed footprint package: drawing or removing shapes on a
 * layer, and setting the description. The helper wraps child elements in a package, applies a
 * graphics edit given as JSON and returns the children as XML, or the error text, so that one
 * table can hold accepted and refused input side by side. Both edits also append to a list of
 * changes, which a test can carry across several calls and compare at the end.
 */
#include "lbr/footprint_graphics.h"

#include <gtest/gtest.h>

#include "lbr/error.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

// Two names differ only in case, so MINE fits both 101 and 102; the shape cases expect 101, the
// earlier one. Layers 48 and 51 are not listed, yet Cmts.User and f.fab still resolve to them.
constexpr std::string_view kFileLayers = R"(<layers><layer number="21" name="tPlace"/>
<layer number="101" name="Mine"/><layer number="102" name="mine"/></layers>)";

/// The package's children after the edit, or why it was refused.
std::string drawn(std::string_view children, const char* graphics, Json* changes = nullptr) {
  LbrElement package = lbr_parse("<package>" + std::string(children) + "</package>");
  Json own_changes = Json::array();
  try {
    // Both branches of the conditional are lvalues, so new entries reach the caller's array and
    // not a copy. The graphics text must be valid JSON, as its parse result is dereferenced
    // directly.
    lbr_edit_graphics(package, Json::object({{"graphics", *parse_json(graphics)}}), lbr_parse(kFileLayers),
                      changes ? *changes : own_changes);
  } catch (const std::runtime_error& error) {
    return error.what();
  }
  std::string out;
  for (const LbrElement& child : package.children) lbr_write_element(child, out, false);
  return out;
}

struct ShapeCase {
  const char* graphics;
  const char* result;
};

// Without widthMm a line is 0.12 wide, and a circle without a radius gets 0.5. Numbers may also
// come as text, as in layer "21" or center ["0",0].
const ShapeCase kShapeCases[] = {
    {R"([{"layer":21,"shapes":[{"type":"line","start":[0,0],"end":[1.5,0]}]}])",
     R"(<wire x1="0" y1="0" x2="1.5" y2="0" width="0.12" layer="21" />)"},
    {R"([{"layer":"21","widthMm":0.2,"shapes":[{"type":"arc","start":[0,0],"end":[1,0],"angle":90}]}])",
     R"(<wire x1="0" y1="0" x2="1" y2="0" width="0.2" layer="21" curve="90" />)"},
    {R"([{"layer":"f.fab","shapes":[{"type":"rect","start":[-1,-1],"end":[1,1]},{"type":"circle","center":["0",0]}]}])",
     R"(<rectangle x1="-1" y1="-1" x2="1" y2="1" layer="51" />)"
     R"(<circle x="0" y="0" radius="0.5" width="0.12" layer="51" />)"},
    {R"([{"layer":"TPLACE","shapes":[{"type":"poly","points":[[0,0],[1,0],[0,0]]}]}])",
     R"(<polygon width="0.12" layer="21"><vertex x="0" y="0" /><vertex x="1" y="0" /><vertex x="0" y="0" /></polygon>)"},
    {R"([{"layer":"MINE","shapes":[{"type":"rect","start":[0,0],"end":[1,1]}]},)"
     R"({"layer":"Cmts.User","shapes":[{"type":"rect","start":[0,0],"end":[1,1]}]}])",
     R"(<rectangle x1="0" y1="0" x2="1" y2="1" layer="101" /><rectangle x1="0" y1="0" x2="1" y2="1" layer="48" />)"},
    // A shape in other words would lie at the origin, in place of what was drawn.
    {R"([{"layer":21,"mode":"replace","shapes":[{"type":"line","from":[0,0],"to":[1,0]}]}])",
     "graphics[0].shapes[0].start [x, y] in mm is required"},
    {R"([{"layer":21,"shapes":[{"type":"line","start":[0,0]}]}])",
     "graphics[0].shapes[0].end [x, y] in mm is required"},
    {R"([{"layer":"21","shapes":[{"type":"poly","points":[[0,0],[1,0]]}]}])", "a poly needs three points"},
    {R"([{"layer":"21","shapes":[{"type":"polygon"}]}])", "unknown shape type polygon"},
    {R"([{"layer":"-1"}])", "unknown layer -1"},
    {R"([{"layer":21.5}])", "unknown layer 21.5"},
    {R"([{"layer":"In1.Cu"}])", "unknown layer In1.Cu"},
};

TEST(lbr_edit_graphics, DrawsShapesOnALayer) {
  for (const ShapeCase& c : kShapeCases) EXPECT_EQ(drawn("", c.graphics), c.result) << c.graphics;
}

constexpr std::string_view kDrawing =
    "<description /><wire layer=\"21\" /><smd layer=\"21\" /><text layer=\"21\">x</text><wire layer=\"51\" /><hole />";

TEST(lbr_edit_graphics, RemovesTheDrawingOfALayer) {
  // Of the three elements on layer 21 the wire and the text go, which is the 2 in the log; the smd
  // is a pad and stays.
  const std::string rest = "<description /><smd layer=\"21\" /><wire layer=\"51\" /><hole />";
  const std::string added = R"(<circle x="0" y="0" radius="0.5" width="0.12" layer="21" />)";
  Json changes = Json::array();
  // Delete ignores the shapes sent with it: no circle appears and no addition is logged.
  EXPECT_EQ(drawn(kDrawing, R"([{"layer":21,"mode":"delete","shapes":[{"type":"circle","center":[0,0]}]}])", &changes),
            rest);
  // Replace removes first, then appends the circle behind the remaining children, after the hole.
  EXPECT_EQ(drawn(kDrawing, R"([{"layer":21,"mode":"replace","shapes":[{"type":"circle","center":[0,0]}]}])", &changes),
            rest + added);
  EXPECT_EQ(drawn(kDrawing, R"([{"layer":21,"mode":"add"}])"), kDrawing);
  EXPECT_EQ(json_text(changes),
            R"([{"layer":"21","what":"2 graphics removed"},{"layer":"21","what":"2 graphics removed"},)"
            R"({"layer":"21","what":"1 graphics added"}])");
}

TEST(lbr_edit_description, ChangesOrAddsTheText) {
  Json changes = Json::array();
  LbrElement package = lbr_parse("<package><smd/></package>");
  const auto describe = [&](const char* metadata) { lbr_edit_description(package, *parse_json(metadata), changes); };
  describe(R"({"description":"first"})");
  describe(R"({"description":"second & last"})");
  // Null leaves the text alone and logs nothing, hence two entries for three calls.
  describe(R"({"description":null})");
  std::string out;
  lbr_write_element(package, out, true);
  // The description was added to a package that already had a pad, and still has to come out in
  // front of it.
  EXPECT_EQ(out, "<package><description>second &amp; last</description><smd /></package>");
  EXPECT_EQ(json_text(changes), R"([{"what":"description"},{"what":"description"}])");
}

}  // namespace
