/*
 * Runs the export_ipc2581 tool on small board models, written as JSON with single quotes, and
 * compares parts of the XML it answers with. document() wraps a board into the tool's arguments,
 * expects success and returns the text, from which between() cuts a block that a test can state in
 * full. Tests that need counts, warnings or error codes call run() themselves. ipc_number_text,
 * which turns a double into text, is tested directly.
 */
#include "eda-checks/writers/ipc_text.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// The lines of the document between two lines, without their indentation.
std::string between(const std::string& text, std::string_view first, std::string_view last) {
  // Both marker lines belong to the result. Without the first it stays empty, and without the last
  // it runs to the end of the text, so either shows up as a difference.
  std::string part;
  bool inside = false;
  for (const std::string& line : split_lines(text)) {
    const std::string_view trimmed = trim(line);
    inside = inside || trimmed == first;
    if (inside) part.append(trimmed).append("\n");
    if (inside && trimmed == last) break;
  }
  // The markers are compared before this step, so callers pass them with the document's double
  // quotes.
  return replace_all(part, "\"", "'");
}

// `more` is pasted in behind the board's value, so it has to begin with a comma. EXPECT_TRUE only
// records a failed export; the caller goes on with whatever text there is.
std::string document(std::string_view board, std::string_view more = "") {
  const Json answer = run("export_ipc2581", json("{'board': " + std::string(board) + std::string(more) + "}"));
  EXPECT_TRUE(answer["success"].is_true());
  return answer["text"].as_text();
}

// A resistor of two pads on the top, one via, one track.
const char* const kBoard = R"({
  'outlineEdges': [{'kind': 'line', 'start': [0, 0], 'end': [9, 0]}, {'kind': 'line', 'start': [9, 0], 'end': [9, 8]},
                   {'kind': 'arc', 'start': [9, 8], 'end': [8, 9], 'center': [8, 8], 'radius': 1, 'angle1': 0, 'angle2': 90},
                   {'kind': 'line', 'start': [8, 9], 'end': [0, 9]}, {'kind': 'line', 'start': [0, 9], 'end': [0, 0]}],
  'outlineCutouts': [[[1, 1], [2, 1], [2, 2]]],
  'components': [{'ref': 'R1', 'pattern': 'R0603', 'value': '10kΩ', 'side': 'top', 'x': 5, 'y': 5, 'rotation': 90}],
  'pads': [{'ref': 'R1', 'name': '1', 'net': 'A&B', 'layer': 'F.Cu', 'x': 5, 'y': 6, 'rotation': 90, 'sizeX': 0.8, 'sizeY': 1, 'shape': 'rect'},
           {'ref': 'R1', 'name': '2', 'net': '', 'layer': 'F.Cu', 'x': 5, 'y': 4, 'rotation': 90, 'sizeX': 0.8, 'sizeY': 1, 'shape': 'rect'}],
  'vias': [{'position': {'x': 2, 'y': 6}, 'size': 0.6, 'drill': 0.3, 'net': 'A&B', 'layers': ['F.Cu', 'B.Cu']}],
  'tracks': [{'start': {'x': 5, 'y': 6}, 'end': {'x': 2, 'y': 6}, 'width': 0.2, 'layer': 'F.Cu', 'net': 'A&B'}]})";

}  // namespace

// The two vias have the same size and drill and differ only in their inner ring, so those two
// numbers alone must not decide which definition they use.
TEST(export_ipc2581, InnerLayersHaveRingsOfTheirOwn) {
  const std::string text = document(R"({'tracks': [{'layer': 'In1.Cu'}],
    'outline': [[0, 0], [9, 0], [9, 9]],
    'pads': [{'layer': '*.Cu', 'x': 5, 'y': 2, 'sizeX': 4, 'sizeY': 2, 'drill': 1, 'innerSizes': {'In1.Cu': 1.2}}],
    'vias': [{'position': {'x': 7, 'y': 6}, 'size': 0.6, 'drill': 0.3, 'innerSizes': {'In1.Cu': 0.4}},
             {'position': {'x': 8, 'y': 6}, 'size': 0.6, 'drill': 0.3}]})");
  EXPECT_TRUE(contains(text, R"(<Circle diameter="1.2"/>)")) << text;
  EXPECT_TRUE(contains(text, R"(<Circle diameter="0.4"/>)"));
  // find and rfind also agree when nothing is found, so being unequal proves at least two
  // definitions.
  EXPECT_NE(text.find("<PadStackDef "), text.rfind("<PadStackDef ")) << "one for each kind of via";
}

// The first pad is as wide as its drill, so no copper is left of it. The second is an octagon 2 mm
// across: a corner lies at half the width, 1, and at 1 * tan(22.5°) = 0.4142, measured from the
// pad's own middle.
TEST(export_ipc2581, HasTheCopperThatIsThere) {
  const std::string board = R"({'outline': [[0, 0], [9, 0], [9, 9]], 'pads': [
    {'layer': '*.Cu', 'x': 5, 'y': 2, 'sizeX': 3, 'sizeY': 3, 'drill': 3, 'shape': 'round'},
    {'layer': '*.Cu', 'x': 7, 'y': 2, 'sizeX': 2, 'sizeY': 2, 'drill': 1, 'shape': 'octagonal'}],
    'copperTexts': [{'layer': 'F.Cu', 'points': [[1, 1], [2, 1], [2, 2]]}]})";
  const std::string text = document(board);
  EXPECT_FALSE(contains(text, R"(<Circle diameter="3"/>)")) << "a screw's hole";
  EXPECT_TRUE(contains(text, R"(<PolyStepSegment x="1" y="0.4142"/>)")) << text;
  EXPECT_EQ(run("export_ipc2581", json("{'board': " + board + "}"))["warning"].as_text(),
            "1 text(s) in copper are not in the file.");
}

// The second via is the one hole in its drill layer and is still called H2, since the numbers run
// on from one drill layer to the next.
TEST(export_ipc2581, BlindViasAreDrilledByThemselves) {
  const std::string text = document(R"({'tracks': [{'layer': 'In1.Cu'}],
    'vias': [{'position': {'x': 7, 'y': 6}, 'size': 0.6, 'drill': 0.3, 'layers': ['F.Cu', 'B.Cu']},
             {'position': {'x': 8, 'y': 6}, 'size': 0.6, 'drill': 0.3, 'layers': ['F.Cu', 'In1.Cu']}]})");
  EXPECT_TRUE(contains(text, R"(<Span fromLayer="TOP" toLayer="INNER1"/>)")) << text;
  EXPECT_EQ(between(text, "<LayerFeature layerRef=\"DRILL_TOP_INNER1\">", "</LayerFeature>"),
            "<LayerFeature layerRef='DRILL_TOP_INNER1'>\n<Set>\n"
            "<Hole name='H2' diameter='0.3' platingStatus='VIA' plusTol='0' minusTol='0' x='8' y='6'/>\n"
            "</Set>\n</LayerFeature>\n");
}

// A loose line is widened into a shape: the one at y = 5, 1 mm wide, begins at 5 - 0.5 = 4.5. The
// other runs across the board from edge to edge and has to stay out.
TEST(export_ipc2581, SlotsThatAreDrawnAsOneLineAreCutOut) {
  const std::string text = document(R"({'outline': [[0, 0], [20, 0], [20, 10], [0, 10]],
    'looseLines': [{'points': [[5, 5], [9, 5]], 'width': 1}, {'points': [[12, 0], [12, 10]], 'width': 0.1}]})");
  EXPECT_TRUE(contains(text, R"(<PolyBegin x="5" y="4.5"/>)")) << text;
  // This also holds with no cutout at all, so the check above has to find the slot first.
  EXPECT_EQ(text.find("<Cutout>"), text.rfind("<Cutout>")) << "a panel's V-cut would part the board";
}

// The corners are board coordinates, so the cavity's Location stays at 0, 0; the pad's position
// would shift them a second time. Four corners give four segments, the last one returning to the
// start.
TEST(export_ipc2581, MillsTheSlotsOfPads) {
  const std::string text =
      document(R"({'pads': [{'ref': 'J1', 'name': 'SH', 'layer': '*.Cu', 'x': 5, 'y': 2, 'sizeX': 3, 'sizeY': 3,
    'drill': 0.6, 'slot': [[4, 1.7], [6, 1.7], [6, 2.3], [4, 2.3]]}]})");
  EXPECT_EQ(
      between(text, "<SlotCavity name=\"S1\" platingStatus=\"PLATED\" plusTol=\"0\" minusTol=\"0\">", "</SlotCavity>"),
      R"(<SlotCavity name='S1' platingStatus='PLATED' plusTol='0' minusTol='0'>
<Location x='0' y='0'/>
<Outline>
<Polygon>
<PolyBegin x='4' y='1.7'/>
<PolyStepSegment x='6' y='1.7'/>
<PolyStepSegment x='6' y='2.3'/>
<PolyStepSegment x='4' y='2.3'/>
<PolyStepSegment x='4' y='1.7'/>
</Polygon>
<LineDesc lineEnd='ROUND' lineWidth='0'/>
</Outline>
</SlotCavity>
)");
}

// Pins are written relative to the part and before its rotation. Pad 1 at (5, 6) is (0, 1) away
// from R1 at (5, 5); turned back by 90 degrees that is (1, 0), and pad 2 becomes (-1, 0).
TEST(export_ipc2581, WritesTheStep) {
  const std::string text = document(kBoard);
  // The arc goes from 0 to 90 degrees about (8, 8), which is counter-clockwise. The cutout has
  // three points in the model and gets its first one again to close it.
  EXPECT_EQ(between(text, "<Profile>", "</Profile>"), R"(<Profile>
<Polygon>
<PolyBegin x='0' y='0'/>
<PolyStepSegment x='9' y='0'/>
<PolyStepSegment x='9' y='8'/>
<PolyStepCurve x='8' y='9' centerX='8' centerY='8' clockwise='false'/>
<PolyStepSegment x='0' y='9'/>
<PolyStepSegment x='0' y='0'/>
</Polygon>
<Cutout>
<PolyBegin x='1' y='1'/>
<PolyStepSegment x='2' y='1'/>
<PolyStepSegment x='2' y='2'/>
<PolyStepSegment x='1' y='1'/>
</Cutout>
</Profile>
)");
  // Turned back by the part's own quarter turn.
  EXPECT_EQ(between(text, "<Pin number=\"1\" type=\"SURFACE\">", "</LogicalNet>"), R"(<Pin number='1' type='SURFACE'>
<Location x='1' y='0'/>
<StandardPrimitiveRef id='RECT_0_8x1'/>
</Pin>
<Pin number='2' type='SURFACE'>
<Location x='-1' y='0'/>
<StandardPrimitiveRef id='RECT_0_8x1'/>
</Pin>
</Package>
<Component refDes='R1' packageRef='R0603' part='R0603_10kohm' layerRef='TOP' mountType='SMT'>
<Xform rotation='90'/>
<Location x='5' y='5'/>
</Component>
<LogicalNet name='A&amp;B'>
<PinRef componentRef='R1' pin='1'/>
</LogicalNet>
)");
  // Part and track are on the top, so the bottom copper holds the via's pad alone. Names carry the
  // sizes with underscores for dots: 0.6 and 0.3 give VIA_0_6_0_3.
  EXPECT_EQ(between(text, "<LayerFeature layerRef=\"BOTTOM\">", "</CadData>"), R"(<LayerFeature layerRef='BOTTOM'>
<Set net='A&amp;B' padUsage='VIA'>
<Pad padstackDefRef='VIA_0_6_0_3'>
<Location x='2' y='6'/>
<StandardPrimitiveRef id='CIRCLE_0_6'/>
</Pad>
</Set>
</LayerFeature>
<LayerFeature layerRef='DRILL_TOP_BOTTOM'>
<Set net='A&amp;B'>
<Hole name='H1' diameter='0.3' platingStatus='VIA' plusTol='0' minusTol='0' x='2' y='6'/>
</Set>
</LayerFeature>
</Step>
</CadData>
)");
  EXPECT_EQ(between(text, "<Bom name=\"board_BOM\">", "</Bom>"), R"(<Bom name='board_BOM'>
<BomHeader assembly='board' revision='1'>
<StepRef name='board'/>
</BomHeader>
<BomItem OEMDesignNumberRef='R0603_10kohm' quantity='1' category='ELECTRICAL' description='10kohm'>
<RefDes name='R1' packageRef='R0603' populate='true' layerRef='TOP'/>
<Characteristics category='ELECTRICAL'>
<Textual definitionSource='board model' textualCharacteristicName='Value' textualCharacteristicValue='10kohm'/>
</Characteristics>
</BomItem>
</Bom>
)");
}

// Footprint and value are the same, so the three parts make one item. populate follows 'placed',
// while the quantity leaves out the part with 'bought': false: R1 and R3 make 2, although R3 is
// not placed.
TEST(export_ipc2581, PartsThatAreNotFittedAreNotOrdered) {
  const std::string text = document(R"({
    'components': [{'ref': 'R1', 'pattern': 'R', 'value': '1k'},
                   {'ref': 'R2', 'pattern': 'R', 'value': '1k', 'placed': false, 'bought': false},
                   {'ref': 'R3', 'pattern': 'R', 'value': '1k', 'placed': false}],
    'pads': [{'ref': 'R1', 'name': '1'}, {'ref': 'R2', 'name': '1'}, {'ref': 'R3', 'name': '1'}]})");
  EXPECT_EQ(
      between(text, "<BomItem OEMDesignNumberRef=\"R_1k\" quantity=\"2\" category=\"ELECTRICAL\" description=\"1k\">",
              "<Characteristics category=\"ELECTRICAL\">"),
      "<BomItem OEMDesignNumberRef='R_1k' quantity='2' category='ELECTRICAL' description='1k'>\n"
      "<RefDes name='R1' packageRef='R' populate='true' layerRef='TOP'/>\n"
      "<RefDes name='R2' packageRef='R' populate='false' layerRef='TOP'/>\n"
      "<RefDes name='R3' packageRef='R' populate='false' layerRef='TOP'/>\n"
      "<Characteristics category='ELECTRICAL'>\n");
}

// Pours come as close to a round corner as the rules allow: a square one would be shorted.
TEST(export_ipc2581, PadsKeepTheirRoundCorners) {
  // The radius is 50 percent of half the shorter side: 0.5 * 1 / 2 = 0.25.
  const std::string text =
      document("{'pads': [{'layer': 'F.Cu', 'sizeX': 2, 'sizeY': 1, 'shape': 'roundrect', 'roundness': 50}]}");
  EXPECT_TRUE(contains(text, R"(id="RECT_2x1_R0_25"><RectRound width="2" height="1" radius="0.25" )")) << text;
}

// Parts on the bottom, by turn: all of one footprint, and found again where they stand.
TEST(export_ipc2581, PartsOfOneFootprintShareItsPackage) {
  // C1's pad 1 is at (1, 0) from its part. Turned by C2's 90 degrees that is (0, 1), and mirroring
  // in x leaves it there, just where C2 has its pad 1, so both share package C. C3's pads are 2 mm
  // out instead of 1, which makes it C_2.
  const std::string text = document(R"({
    'components': [{'ref': 'C1', 'pattern': 'C', 'x': 0, 'y': 0, 'rotation': 0, 'side': 'top'},
                   {'ref': 'C2', 'pattern': 'C', 'x': 9, 'y': 0, 'rotation': 90, 'side': 'bottom'},
                   {'ref': 'C3', 'pattern': 'C', 'x': 0, 'y': 9, 'rotation': 0, 'side': 'top'}],
    'pads': [{'ref': 'C1', 'name': '1', 'x': 1, 'y': 0}, {'ref': 'C1', 'name': '2', 'x': -1, 'y': 0},
             {'ref': 'C2', 'name': '1', 'x': 9, 'y': 1}, {'ref': 'C2', 'name': '2', 'x': 9, 'y': -1},
             {'ref': 'C3', 'name': '1', 'x': 2, 'y': 9}, {'ref': 'C3', 'name': '2', 'x': -2, 'y': 9}]})");
  EXPECT_EQ(between(text, "<Component refDes=\"C2\" packageRef=\"C\" part=\"C\" layerRef=\"BOTTOM\" mountType=\"SMT\">",
                    "</Component>"),
            "<Component refDes='C2' packageRef='C' part='C' layerRef='BOTTOM' mountType='SMT'>\n"
            "<Xform rotation='90' mirror='true'/>\n<Location x='9' y='0'/>\n</Component>\n");
  // Another library's footprint of the same name.
  EXPECT_TRUE(contains(text, "<Component refDes=\"C3\" packageRef=\"C_2\""));
}

TEST(export_ipc2581, WritesPoursAndDrawnCopperWithTheirHoles) {
  // The copper of a pour comes from the zone's fills, not from the board's 'pour' polygon. The
  // second hole and the second fill have two points each, enclose no area and are dropped.
  const Json answer = run("export_ipc2581", json(R"({'board': {
      'polygons': [{'kind': 'pour', 'layer': 'F.Cu', 'net': 'GND', 'points': [[0, 0], [9, 0], [9, 9]]},
                   {'kind': 'copper', 'layer': 'F.Cu', 'net': 'TAB', 'points': [[0, 0], [1, 0], [1, 1]]}]},
    'pours': {'data': {'zones': [{'layer': 'F.Cu', 'net': 'GND', 'fills': [
      {'outline': [[0, 0], [8, 0], [8, 8]], 'holes': [[[5, 1], [6, 1], [6, 2]], [[1, 1], [2, 2]]]}, {'outline': [[0, 0], [1, 1]]}]}]}}})"));
  const std::string top = between(answer["text"].as_text(), "<LayerFeature layerRef=\"TOP\">", "</LayerFeature>");
  // split() gives one piece more than there are separators: 2u means one occurrence, and the 3u
  // below means two polygons, the poured island and the drawn copper.
  EXPECT_EQ(split(top, "<Set net='GND'>").size(), 2u);
  EXPECT_EQ(split(top, "<Set net='TAB'>").size(), 2u);
  EXPECT_EQ(split(top, "<Polygon>").size(), 3u);
  EXPECT_EQ(split(top, "<Cutout>").size(), 2u);
  EXPECT_EQ(answer["counts"]["pourIslands"], Json(1));
  EXPECT_TRUE(contains(answer["_hint"].as_text(), "poured copper island by island, plus the drills"));
}

TEST(export_ipc2581, ViasAndPadsAreOnTheLayersTheyReach) {
  const Json answer = run("export_ipc2581", json(R"({'stack': {'copperLayers': 4}, 'board': {
    'vias': [{'size': 1, 'layers': ['F.Cu', 'In1.Cu']}, {'size': 1, 'layers': ['B.Cu', 'F.Cu']}, {'size': 1}],
    'pads': [{'layer': 'F.Cu', 'drill': 1, 'sizeX': 1, 'sizeY': 2, 'x': 3, 'holeAt': [2, 0]},
             {'layer': 'B.Cu'}, {'layer': '*.Cu'}]}})"));
  // A via counts once for each copper layer it reaches: F.Cu to In1.Cu is 2, B.Cu to F.Cu is all 4
  // though listed bottom first, and one without layers goes through.
  EXPECT_EQ(answer["counts"]["vias"], Json(2 + 4 + 4));
  // The first pad names only F.Cu, but its drill puts it on all 4 layers; the undrilled one on
  // B.Cu counts once.
  EXPECT_EQ(answer["counts"]["pads"], Json(4 + 1 + 4));
  // No ring of copper is left around the hole, which isn't in the middle of its pad.
  EXPECT_TRUE(contains(answer["text"].as_text(),
                       "<Hole name=\"H1\" diameter=\"1\" platingStatus=\"NONPLATED\" plusTol=\"0\" minusTol=\"0\" "
                       "x=\"2\" y=\"0\"/>"));
}

// What stands in names must not break the document, nor make one thing of two.
TEST(export_ipc2581, KeepsNamesApartAndQuoted) {
  const std::string text = document(R"({
    'components': [{'ref': 'R1', 'x': 0, 'y': 0}],
    'pads': [{'ref': 'R1', 'name': '1', 'net': '电源'}, {'ref': 'R1', 'name': '2', 'net': '接地'}],
    'vias': [{'size': 2.1, 'drill': 1}, {'size': 2, 'drill': 1.1}]})",
                                    ", 'args': {'title': 'Ctrl µ <1>'}");
  // Each character of these names becomes a question mark, so both nets read alike and only the
  // suffix keeps them from becoming one.
  EXPECT_TRUE(contains(text, "<LogicalNet name=\"??\">"));
  EXPECT_TRUE(contains(text, "<LogicalNet name=\"??_2\">"));
  // With underscores for dots, 2.1 with drill 1 and 2 with drill 1.1 both read 2_1_1.
  EXPECT_TRUE(contains(text, "<PadStackDef name=\"VIA_2_1_1\">"));
  EXPECT_TRUE(contains(text, "<PadStackDef name=\"VIA_2_1_1_2\">"));
  EXPECT_TRUE(contains(text, "<Step name=\"Ctrl_u__1_\">"));
  EXPECT_TRUE(contains(text, "<RefDes name=\"R1\" packageRef=\"PKG_R1\""));
}

TEST(export_ipc2581, WritesOnlyWhatTheSchemaTakes) {
  EXPECT_FALSE(contains(document("{}"), "<Bom"));
  // A day alone is completed to midnight UTC and a full time is passed on unchanged. A day that
  // the calendar doesn't have is refused, as is a text whose quote would end the attribute.
  for (const auto& [date, written] : {std::pair{"2026-11-02", "2026-11-02T00:00:00Z"},
                                      {"2026-11-02T09:05:00.5+01:00", "2026-11-02T09:05:00.5+01:00"},
                                      {"2026-02-30", ""},
                                      {"\"/><x y=\"", ""}}) {
    const Json answer =
        run("export_ipc2581", Json::object({{"board", json(kBoard)}, {"args", Json::object({{"date", date}})}}));
    if (*written)
      EXPECT_TRUE(contains(answer["text"].as_text(), fill("origination=\"{}\"", {written}))) << date;
    else
      EXPECT_EQ(answer["errorCode"], Json("bad_args")) << date;
  }
}

// Micrometres become millimetres: 1234.5 gives 1.2345. The empty entry between the two with copper
// takes no copper layer, so 18 belongs to INNER1. The list has no entry for the bottom, which
// falls back to 0.035.
TEST(export_ipc2581, TakesThicknessesFromTheStackUp) {
  const std::string text = document(
      "{}", ", 'stack': {'copperLayers': 4, 'totalUm': 1234.5, 'layers': [{'copperUm': 70}, {}, {'copperUm': 18}]}");
  EXPECT_TRUE(contains(text, "overallThickness=\"1.2345\""));
  EXPECT_TRUE(contains(text, "\"TOP\" thickness=\"0.07\""));
  EXPECT_TRUE(contains(text, "\"INNER1\" thickness=\"0.018\""));
  EXPECT_TRUE(contains(text, "\"BOTTOM\" thickness=\"0.035\""));
}

// Four decimals are kept, rounded: 0.00004 becomes 0 and 0.00006 becomes 0.0001. Zeros are dropped
// only behind the point, or 100 would be cut short, and a negative zero loses its sign.
TEST(ipc_number_text, DropsWhatSaysNothing) {
  const std::pair<double, const char*> cases[] = {{1.6, "1.6"},   {0.035, "0.035"},     {100, "100"},
                                                  {0.00004, "0"}, {0.00006, "0.0001"},  {-0.0, "0"},
                                                  {-2.5, "-2.5"}, {-0.00006, "-0.0001"}};
  for (const auto& [value, text] : cases) EXPECT_EQ(ipc_number_text(value), text);
}

// The pad at (9, 9) and the hole of part H1 share place and drill and make one hole; J1's is the
// second. The checked H2 and H3 are names of holes, not of parts.
TEST(export_ipc2581, DrillsEachHoleOfAPartOnce) {
  // H1 is nothing but its hole, which the model lists as a pad too.
  const std::string text = document(R"({'components': [{'ref': 'J1'}, {'ref': 'H1'}],
    'pads': [{'ref': 'J1', 'name': '1'}, {'ref': '', 'x': 9, 'y': 9, 'drill': 3, 'sizeX': 3, 'sizeY': 3}],
    'holes': [{'ref': 'J1', 'x': 2, 'y': 1, 'drill': 0.65}, {'ref': 'H1', 'x': 9, 'y': 9, 'drill': 3}]})");
  EXPECT_TRUE(contains(text, R"("H2" diameter="0.65" platingStatus="NONPLATED" plusTol="0" minusTol="0" x="2" y="1")"));
  EXPECT_FALSE(contains(text, R"("H3")"));
}

}  // namespace eda
