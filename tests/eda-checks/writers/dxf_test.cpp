/*
 * Checks the export_dxf tool by reading its files back. dxf() runs the tool on a board, and
 * entities() turns the pairs of lines that make up a DXF file into a short text with one entity a
 * line, which the tests compare whole or search. They cover the board's outline with its slots,
 * copper of each kind, poured areas, the lookup of layers and the names of the files. Curves are
 * expected as true arcs or as bulges; a slot drawn as one line is the exception, with its round
 * ends made of short straight pieces.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

// `more` lands after the args, at the top level of the input, so it has to start with a comma; the
// pours are passed this way.
Json dxf(std::string_view board, std::string_view args, std::string_view more = "") {
  return run("export_dxf", json(fill("{'board': {}, 'args': {}{}}", {board, args, more})));
}

/// The entities of a file, one a line: "POLYLINE closed 0.2: (1, 2) bulge 1, (3, 4)".
std::string entities(const Json& answer, int file = 0) {
  const std::vector<std::string> lines = split_lines(answer["files"][file]["text"].as_text());
  std::string out;
  for (std::size_t i = 0; i + 1 < lines.size(); i += 2) {
    const std::string &code = lines[i], &value = lines[i + 1];
    // Cuts and does not round, so 0.41421 gives 0.414. Without a point, find() returns npos, and
    // adding 4 wraps round to 3: the first three characters are kept.
    const std::string number = value.substr(0, value.find('.') + 4);  // three decimals
    if (code == "0") out += value == "VERTEX" ? "," : value == "SEQEND" ? "" : "\n" + value;
    if (code == "70" && value == "1") out += " closed";
    if (code == "10" || code == "11") out += " (" + number;
    if (code == "20" || code == "21") out += " " + number + ")";
    if (code == "40" || code == "50" || code == "51") out += " " + number;
    if (code == "42") out += " bulge " + number;
  }
  // The text starts with the first section, so searching from 2 finds the second one, which must
  // hold the entities; 8 is the length of "\nSECTION". A further section written before them would
  // break this.
  const std::size_t first = out.find("\nSECTION", 2) + 8;
  return out.substr(first, out.find("\nENDSEC", first) - first);
}

// The arc cuts a corner inwards. Its angles go counterclockwise from (8, 9) to (9, 8), against the
// direction in which the edges are chained.
constexpr const char* kEdges = R"({'outlineEdges': [
  {'kind': 'line', 'start': [0, 0], 'end': [9, 0]}, {'kind': 'line', 'start': [9, 0], 'end': [9, 8]},
  {'kind': 'arc', 'start': [9, 8], 'end': [8, 9], 'center': [9, 9], 'radius': 1, 'angle1': 180, 'angle2': 270},
  {'kind': 'line', 'start': [8, 9], 'end': [0, 0]}]})";

}  // namespace

TEST(export_dxf, DrawsTheOutline) {
  EXPECT_EQ(entities(dxf(kEdges, "{'layers': ['Edge.Cuts']}")), R"(
LINE (0.000 0.000) (9.000 0.000)
LINE (9.000 0.000) (9.000 8.000)
ARC (9.000 9.000) 1.000 180.000 270.000
LINE (8.000 9.000) (0.000 0.000))");
  // One closed line; the arc is walked clockwise.
  EXPECT_EQ(entities(dxf(kEdges, "{'layers': ['Edge.Cuts'], 'contours': true}")),
            "\nPOLYLINE closed 0.000, (0.000 0.000), (9.000 0.000), (9.000 8.000) bulge -0.414, (8.000 9.000)");

  const Json inches = dxf(kEdges, "{'layers': ['Edge.Cuts'], 'units': 'in'}");
  EXPECT_TRUE(contains(inches["files"][0]["text"].as_text(), "$INSUNITS\n70\n1\n"));
  // The line's end at 9 mm becomes 9 / 25.4 = 0.354331 inches; the header's unit code 1 stands for
  // inches and has to agree with it.
  EXPECT_TRUE(contains(inches["files"][0]["text"].as_text(), "\n11\n0.354331\n"));
  EXPECT_EQ(inches["files"][0]["name"].as_text(), "Edge_Cuts.dxf");
}

// A closed line must not invent edges, nor lose what is milled out of the board.
TEST(export_dxf, DrawsOnlyWhatTheOutlineHas) {
  // Two edges that don't meet: contours were asked for, but they must stay separate lines, since
  // joining them would add edges the board doesn't have. Leaving out 'kind' gives a line.
  const char* open = "{'outlineEdges': [{'start': [0, 0], 'end': [9, 0]}, {'start': [9, 5], 'end': [0, 5]}]}";
  EXPECT_EQ(entities(dxf(open, "{'layers': ['Edge.Cuts'], 'contours': true}")),
            "\nLINE (0.000 0.000) (9.000 0.000)\nLINE (9.000 5.000) (0.000 5.000)");
  const char* slot = "{'outlineCutouts': [[[1, 1], [2, 1], [2, 2]]]}";
  EXPECT_EQ(entities(dxf(slot, "{'layers': ['Edge.Cuts']}")),
            "\nPOLYLINE closed 0.000, (1.000 1.000), (2.000 1.000), (2.000 2.000)");
}

// Of the edge's layer and of the milling layer.
TEST(export_dxf, ASlotThatIsDrawnAsOneLineIsCutOut) {
  // The first line is a slot 1 mm wide, the second a thin cut that crosses the board from edge to
  // edge. The first must become a closed shape around its copper-free width, the second stays an
  // open line.
  const char* board = R"({'outline': [[0, 0], [20, 0], [20, 10], [0, 10]],
      '%': [{'points': [[5, 5], [9, 5]], 'width': 1}, {'points': [[12, 0], [12, 10]], 'width': 0.1}]})";
  for (const char* layer : {"looseLines", "milledLines"}) {
    const std::string lines = entities(dxf(replace_all(board, "%", layer), "{'layers': ['Edge.Cuts']}"));
    // The end's first step turns by 15 degrees on a radius of 0.5: x = 9 + 0.129 and y = 5 - 0.483
    // = 4.517.
    EXPECT_TRUE(contains(lines, "\nPOLYLINE closed 0.000, (5.000 4.500), (9.000 4.500), (9.129 4.517)")) << lines;
    EXPECT_TRUE(contains(lines, "(9.500 5.000)")) << "round ends: " << lines;
    EXPECT_TRUE(lines.ends_with("\nPOLYLINE 0.000, (12.000 0.000), (12.000 10.000)")) << "a panel's V-cut: " << lines;
  }
}

TEST(export_dxf, DrawsCopper) {
  // Each kind has an item that is not on In1.Cu and must be missing from the result. The first via
  // spans F.Cu to In2.Cu and so passes through In1.Cu, the second starts below it.
  const char* board = R"({
    'tracks': [{'layer': 'In1.Cu', 'width': 0.2, 'start': {'x': 1, 'y': 1}, 'end': {'x': 2, 'y': 1}}, {'layer': 'F.Cu'},
               {'layer': 'In1.Cu', 'width': 1, 'start': {'x': 3, 'y': 3}, 'end': {'x': 3, 'y': 3}}],
    'arcs': [{'layer': 'In1.Cu', 'width': 0.3, 'center': {'x': 0, 'y': 0}, 'radius': 1, 'startAngle': 0, 'endAngle': 90},
             {'layer': 'In1.Cu', 'width': 0.3, 'center': {'x': 0, 'y': 0}, 'radius': 1, 'startAngle': 0, 'endAngle': 360}],
    'pads': [{'layer': '*.Cu', 'x': 5, 'y': 5, 'sizeX': 1, 'sizeY': 2, 'shape': 'round', 'rotation': 90},
             {'layer': 'In1.Cu', 'x': 5, 'y': 5, 'sizeX': 2, 'sizeY': 2, 'shape': 'round'}, {'layer': 'B.Cu'}],
    'vias': [{'position': {'x': 7, 'y': 7}, 'size': 1, 'layers': ['F.Cu', 'In2.Cu']}, {'position': {'x': 8, 'y': 8}, 'size': 1, 'layers': ['In2.Cu', 'B.Cu']}]})";
  // A track without length becomes a disc of half its width. A full circle is written as two half
  // circles with bulge 1, as one bulge can't close on its own start. The oval pad of 1 x 2, turned
  // by 90 degrees, has straight sides from x = 4.5 to 5.5 and half circles at its ends. The
  // "-0.000" is a negative value too small to show, which entities() cuts but doesn't tidy.
  EXPECT_EQ(entities(dxf(board, "{'layers': ['In1.Cu']}")), R"(
POLYLINE 0.200, (1.000 1.000), (2.000 1.000)
CIRCLE (3.000 3.000) 0.500
POLYLINE 0.300, (1.000 0.000) bulge 0.414, (0.000 1.000)
POLYLINE 0.300, (1.000 0.000) bulge 1.000, (-1.000 0.000) bulge 1.000, (1.000 -0.000)
POLYLINE closed 0.000, (5.500 5.500), (4.500 5.500) bulge 1.000, (4.500 4.500), (5.500 4.500) bulge 1.000
CIRCLE (5.000 5.000) 1.000
CIRCLE (7.000 7.000) 0.500)");
}

TEST(export_dxf, PadsKeepTheirRoundCorners) {
  // A roundness of 50 is half of the largest radius that fits, which is 1 mm on the 2 mm side, so
  // the corners get 0.5 mm and the long side ends at 1.5.
  const char* pad = "{'pads': [{'layer': 'F.Cu', 'sizeX': 4, 'sizeY': 2, 'shape': 'roundrect', 'roundness': 50}]}";
  EXPECT_EQ(entities(dxf(pad, "{'layers': ['F.Cu']}")),
            "\nPOLYLINE closed 0.000, (-1.500 -1.000), (1.500 -1.000) bulge 0.414, (2.000 -0.500), "
            "(2.000 0.500) bulge 0.414, (1.500 1.000), (-1.500 1.000) bulge 0.414, (-2.000 0.500), "
            "(-2.000 -0.500) bulge 0.414");
}

TEST(export_dxf, InnerLayersHaveRingsOfTheirOwn) {
  // On an inner layer the pad shrinks to a ring of 1.2 mm around its hole at (4, 5), not around
  // the pad's centre at (5, 5).
  const char* board = R"({
    'pads': [{'layer': '*.Cu', 'x': 5, 'y': 5, 'holeAt': [4, 5], 'sizeX': 4, 'sizeY': 2, 'innerSizes': {'In1.Cu': 1.2}}],
    'vias': [{'position': {'x': 7, 'y': 7}, 'size': 1, 'layers': ['F.Cu', 'B.Cu'], 'innerSizes': {'In1.Cu': 0.3}}]})";
  EXPECT_EQ(entities(dxf(board, "{'layers': ['In1.Cu']}")), "\nCIRCLE (4.000 5.000) 0.600\nCIRCLE (7.000 7.000) 0.150");
}

TEST(export_dxf, PoursAreDrawnAsPouredWhenThatIsKnown) {
  // The second polygon is plain copper and not a pour, so it is drawn as it is in every case.
  const char* board = R"({'polygons': [{'layer': 'F.Cu', 'points': [[0, 0], [9, 0], [9, 9]]},
                                       {'layer': 'F.Cu', 'kind': 'copper', 'points': [[1, 0], [2, 0], [2, 2]]}]})";
  struct {
    const char *pours, *as_drawn, *first;
    // With a known fill these are its outline, its hole and the plain copper. An empty list of
    // fills counts as not known, and the pour's own border is drawn in its place.
    int entities;
  } cases[] = {{"", "[F.Cu]", "(0.000 0.000)", 2},
               {", 'pours': [{'layer': 'F.Cu', 'fills': []}]", "[F.Cu]", "(0.000 0.000)", 2},
               {", 'pours': [{'layer': 'F.Cu', 'fills': [{'outline': [[3, 0], [4, 0], [4, 4]], 'holes': [[[5, 0], [6, "
                "0], [6, 6]]]}]}]",
                "[]", "(3.000 0.000)", 3}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.pours);
    const Json answer = dxf(board, "{'layers': ['F.Cu']}", c.pours);
    EXPECT_EQ(plain(answer["poursAsDrawn"]), c.as_drawn);
    EXPECT_EQ(answer["files"][0]["entities"], Json(c.entities));
    // 40 characters reach just past the first point of the first entity, so a match further on
    // can't pass by accident.
    EXPECT_TRUE(contains(entities(answer).substr(0, 40), c.first));
  }
}

TEST(export_dxf, FindsLayersByNameAndNumber) {
  const char* board =
      R"({'tracks': [{'layer': 'silk', 'layerId': 33}, {'layer': 'x', 'layerId': 59}, {'layer': 'F.Fab', 'layerId': 21}, {'layer': 'M99'}],
          'copperLayers': ['F.Cu', 'In1.Cu', 'In2.Cu', 'B.Cu']})";
  // The number is how many entities the layer yields: 0 is a known layer with nothing on it, -1 an
  // unknown one. "L21" finds the F.Fab track by its id, and "M99" is known because a track is on
  // it, while nothing on the board has "M40". The list of copper layers makes the empty In2.Cu
  // known and In3.Cu not.
  const std::pair<const char*, int> cases[] = {
      {"F.Silkscreen", 1}, {"F.SilkS", 1}, {"Mechanical3", 1}, {"M+3", 1},    {"M4", 0},     {"M99", 1},    {"L21", 1},
      {"F.Fab", 1},        {"M40", -1},    {"L2x", -1},        {"B.Fab", -1}, {"In2.Cu", 0}, {"In3.Cu", -1}};
  for (const auto& [layer, count] : cases) {
    SCOPED_TRACE(layer);
    const Json answer = dxf(board, fill("{'layers': ['{}']}", {layer}));
    EXPECT_EQ(answer["success"], Json(count >= 0));
    EXPECT_EQ(answer["unknownLayers"].size(), count < 0 ? 1u : 0u);
    if (count >= 0) EXPECT_EQ(answer["files"][0]["entities"], Json(count));
  }
}

TEST(export_dxf, ALayersNameStaysAName) {
  // The layer's name contains a path and line breaks. Written as it is, its "0" and "EOF" would
  // form a pair of their own and end the DXF file early. The name still ends in ".Cu", so the pad
  // on all copper layers belongs to it.
  const Json file = dxf("{'pads': [{'layer': '*.Cu', 'sizeX': 1, 'shape': 'rect'}]}",
                        "{'layers': ['In/../a\\n0\\nEOF.Cu']}")["files"][0];
  EXPECT_EQ(file["name"].as_text(), "In____a_0_EOF_Cu.dxf");
  // Two pieces mean a single end mark, the real one.
  EXPECT_EQ(split(file["text"].as_text(), "\nEOF\n").size(), 2u);
}

TEST(export_dxf, AsksForLayers) {
  // A missing list and an empty one get the same answer, so a caller never receives a success
  // without files.
  for (const char* args : {"{}", "{'layers': []}"})
    EXPECT_EQ(dxf("{}", args)["error"].as_text(), "args.layers is required: [\"Edge.Cuts\", \"F.Cu\", ...]");
}

}  // namespace eda
