/*
 * Runs export_gencad on small boards given as JSON in millimetres and compares the GenCAD text, in
 * inches, section by section. gencad() fills the board and the arguments into the input, and
 * section() cuts one section out of the answer. Many lengths are multiples of 25.4 or simple
 * fractions of it, so the expected numbers come out round. Sections refer to one another by
 * numbered names such as P0, PS0 and T0, so one more pad, via or track on a board can change the
 * text expected in several sections.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

Json gencad(std::string_view board, std::string_view args = "{}") {
  return run("export_gencad", json(fill("{'board': {}, 'args': {}}", {board, args})));
}

/// The lines of one section, with ' for ".
std::string section(const Json& answer, std::string_view name) {
  const std::string text = replace_all(answer["text"].as_text(), "\"", "'");
  // The line break is part of what is searched for. Without it "$PADS" would also be found at the
  // start of "$PADSTACKS".
  const std::string begin = "$" + std::string(name) + "\n";
  const std::size_t at = text.find(begin) + begin.size();
  // The text is cut right before "$END", so it keeps its last line break; that is why the expected
  // sections end in one.
  return text.substr(at, text.find("$END", at) - at);
}

}  // namespace

TEST(export_gencad, WritesABoard) {
  const Json answer = gencad(R"({
    'outlineEdges': [{'kind': 'line', 'start': [0, 0], 'end': [25.4, 0]},
                     {'kind': 'arc', 'start': [0, 25.4], 'end': [25.4, 0], 'center': [0, 0], 'angle1': 0, 'angle2': 90}],
    'components': [{'ref': 'J1', 'pattern': 'PIN', 'x': 25.4, 'y': 0, 'rotation': 45}],
    'pads': [{'ref': 'J1', 'name': '1', 'x': 25.4, 'y': 0, 'rotation': 135, 'sizeX': 2.54, 'sizeY': 5.08, 'drill': 1.27, 'layer': '*.Cu', 'net': 'A'}],
    'tracks': [{'layer': 'In1.Cu', 'net': 'A', 'width': 0.254, 'start': {'x': 0, 'y': 0}, 'end': {'x': 25.4, 'y': 0}},
               {'layer': 'B.Cu', 'net': '', 'width': 0.508}, {'layer': 'F.SilkS', 'net': 'B', 'width': 1}],
    'arcs': [{'layer': 'F.Cu', 'net': 'A', 'width': 0.508, 'center': {'x': 0, 'y': 0}, 'radius': 25.4, 'startAngle': 0, 'endAngle': 90}],
    'vias': [{'position': {'x': 25.4, 'y': 0}, 'size': 0.508, 'drill': 0.254, 'net': 'A'}]})",
                             "{'title': 'the \\'board\\'\\n$BOARD'}");
  // The title's line break has become a blank, so its "$BOARD" stays inside the DRAWING line and
  // can't begin a section.
  EXPECT_EQ(section(answer, "HEADER"),
            "GENCAD 1.4\nUSER 'Zurn EDA engine 0.24.0'\nDRAWING 'the 'board' $BOARD'\nREVISION '1'\n"
            "UNITS INCH\nORIGIN 0 0\nINTERTRACK 0\n");
  // An ARC runs counter-clockwise, so its ends change places.
  EXPECT_EQ(section(answer, "BOARD"),
            "LINE 0.000000 0.000000 1.000000 0.000000\n"
            "ARC 1.000000 0.000000 0.000000 1.000000 0.000000 0.000000\n");
  // The pad is turned by 135 degrees and its part by 45, which leaves a quarter turn: 2.54 by 5.08
  // mm becomes 0.2 wide and 0.1 high. The via's 0.508 mm is a diameter, so its circle has a radius
  // of 0.01.
  EXPECT_EQ(section(answer, "PADS"),
            "PAD P0 RECTANGULAR 0.050000\nRECTANGLE -0.100000 -0.050000 0.200000 0.100000\n"
            "PAD P1 ROUND 0.010000\nCIRCLE 0 0 0.010000\n");
  // '*.Cu' stands for each copper layer of the board. INNER1 is among them although only a track
  // lies on In1.Cu; the via's stack passes through the same three layers.
  EXPECT_EQ(section(answer, "PADSTACKS"),
            "PADSTACK PS0 0.050000\nPAD P0 TOP 0 0\nPAD P0 INNER1 0 0\nPAD P0 BOTTOM 0 0\n"
            "PADSTACK PS1 0.010000\nPAD P1 TOP 0 0\nPAD P1 INNER1 0 0\nPAD P1 BOTTOM 0 0\n");
  // The pad's drill makes this TH; the parts without drilled pads in the tests below get SMD.
  EXPECT_EQ(section(answer, "SHAPES"), "SHAPE 'PIN'\nINSERT TH\nPIN '1' PS0 0.000000 0.000000 TOP 0 0\n");
  EXPECT_EQ(section(answer, "COMPONENTS"),
            "COMPONENT 'J1'\nDEVICE 'DEV_PIN'\nPLACE 1.000000 0.000000\nLAYER TOP\nROTATION 45\nSHAPE 'PIN' 0 0\n");
  // Net B occurs only on the silkscreen, so it gives no signal, and its width of 1 mm is missing
  // from TRACKS too.
  EXPECT_EQ(section(answer, "SIGNALS"), "SIGNAL 'A'\nNODE 'J1' '1'\n");
  EXPECT_EQ(section(answer, "TRACKS"), "TRACK T0 0.010000\nTRACK T1 0.020000\n");
  EXPECT_EQ(section(answer, "ROUTES"),
            "ROUTE 'A'\nTRACK T0\nLAYER INNER1\nLINE 0.000000 0.000000 1.000000 0.000000\n"
            "TRACK T1\nLAYER TOP\nARC 1.000000 0.000000 0.000000 1.000000 0.000000 0.000000\n"
            "VIA PS1 1.000000 0.000000 ALL 0.010000 VIA0\n");
  // The two pads are the definitions P0 and P1, so the via's pad counts. The copper without a net
  // is the B.Cu track, which appears in no route.
  EXPECT_EQ(plain(answer["counts"]), "{components:1,shapes:1,pads:2,signals:1,routes:1,vias:1,copperWithoutNet:1}");
}

TEST(export_gencad, SharesShapesBetweenEqualFootprints) {
  // U2 stands on the bottom, a quarter turn on; U3's second pad is elsewhere; U4 has no name for its footprint.
  const Json answer = gencad(R"({
    'components': [{'ref': 'U1', 'pattern': 'P', 'x': 0, 'y': 0, 'side': 'top'}, {'ref': 'U2', 'pattern': 'P', 'x': 0, 'y': 0, 'rotation': 90, 'side': 'bottom'},
                   {'ref': 'U3', 'pattern': 'P', 'x': 0, 'y': 0}, {'ref': 'U4', 'x': 0, 'y': 0}],
    'pads': [{'ref': 'U1', 'name': '1', 'x': 1, 'y': 0, 'sizeX': 1, 'sizeY': 2}, {'ref': 'U1', 'name': '1', 'x': -1, 'y': 0, 'sizeX': 1, 'sizeY': 2},
             {'ref': 'U2', 'name': '1', 'x': 0, 'y': 1, 'rotation': 270, 'sizeX': 1, 'sizeY': 2}, {'ref': 'U2', 'name': '1', 'x': 0, 'y': -1, 'rotation': 270, 'sizeX': 1, 'sizeY': 2},
             {'ref': 'U3', 'name': '1', 'x': 1, 'y': 0, 'sizeX': 1, 'sizeY': 2}, {'ref': 'U3', 'name': '1', 'x': -1.01, 'y': 0, 'sizeX': 1, 'sizeY': 2}]})",
                             "{'uniquePins': true}");
  // U1 and U2 share 'P': their pad angles differ from those of the parts by whole half turns,
  // which leave a 1 by 2 rectangle as it is. For U3 a difference of 0.01 mm in one pad is enough
  // for a shape of its own, 'P_2'. With uniquePins the second pin '1' of a shape is written as
  // '1_2'.
  const std::string shapes = section(answer, "SHAPES"), components = section(answer, "COMPONENTS");
  EXPECT_TRUE(
      shapes.starts_with("SHAPE 'P'\nINSERT SMD\nPIN '1' PS0 0.039370 0.000000 TOP 0 0\n"
                         "PIN '1_2' PS0 -0.039370 0.000000 TOP 0 0\nSHAPE 'P_2'\n"))
      << shapes;
  // A part without pads still gets a shape, named after its reference because it has no pattern.
  EXPECT_TRUE(shapes.ends_with("SHAPE 'SHAPE_U4'\nINSERT SMD\n"));
  // Mirrored at the x axis pin 1 stays at (1, 0); a quarter turn to the left brings it onto its pad at (0, 1).
  EXPECT_TRUE(contains(components,
                       "COMPONENT 'U2'\nDEVICE 'DEV_P'\nPLACE 0.000000 0.000000\nLAYER BOTTOM\n"
                       "ROTATION 90\nSHAPE 'P' MIRRORX FLIP\n"))
      << components;
  EXPECT_TRUE(contains(components, "SHAPE 'P_2' 0 0\n"));
  // Six pads of one size share a single definition, wherever they stand.
  EXPECT_EQ(answer["counts"]["pads"], Json(1));
}

TEST(export_gencad, KnowsPadsOnTheFarSideAndCutouts) {
  const Json answer = gencad(R"({'outlineCutouts': [[[0, 0], [25.4, 0], [0, 25.4]]],
    'components': [{'ref': 'J1'}, {'ref': 'R1', 'side': 'bottom'}],
    'pads': [{'ref': 'J1', 'layer': 'F.Cu'}, {'ref': 'J1', 'layer': 'B.Cu'}, {'ref': 'R1', 'layer': 'B.Cu'}]})");
  // Three pads need only two stacks. A part's shape is described as seen from its own side, so the
  // B.Cu pad of R1, itself on the bottom, counts as TOP and shares PS0 with J1's F.Cu pad. J1's
  // B.Cu pad is on the far side of its part and gets PS1.
  EXPECT_EQ(section(answer, "PADSTACKS"), "PADSTACK PS0 0\nPAD P0 TOP 0 0\nPADSTACK PS1 0\nPAD P1 BOTTOM 0 0\n");
  EXPECT_TRUE(contains(section(answer, "SHAPES"), "'SHAPE_R1'\nINSERT SMD\nPIN '' PS0 "));
  // The cutout is given by three points; the third line closes it back to the first.
  EXPECT_EQ(section(answer, "BOARD"),
            "CUTOUT 'CUTOUT0'\nLINE 0.000000 0.000000 1.000000 0.000000\n"
            "LINE 1.000000 0.000000 0.000000 1.000000\nLINE 0.000000 1.000000 0.000000 0.000000\n");
}

TEST(export_gencad, ASlotThatIsDrawnAsOneLineIsACutout) {
  const Json answer = gencad(R"({'outline': [[0, 0], [50, 0], [50, 50], [0, 50]],
    'milledLines': [{'points': [[12.7, 25.4], [25.4, 25.4]], 'width': 2.54}]})");
  // The slot's edge lies half its width off the drawn line: 25.4 - 1.27 = 24.13 mm, or 0.95
  // inches. Only the first edge is compared, not the round ends.
  EXPECT_TRUE(section(answer, "BOARD").starts_with("CUTOUT 'CUTOUT0'\nLINE 0.500000 0.950000 1.000000 0.950000\n"));
}

TEST(export_gencad, DrawsPadsWithMoreCornersAsTheyAre) {
  // An octagon on a part turned by 90 degrees, and copper drawn around a pad of a part on the bottom.
  const Json answer = gencad(R"({
    'components': [{'ref': 'J1', 'rotation': 90}, {'ref': 'L1', 'side': 'bottom', 'x': 25.4, 'y': 0}],
    'pads': [{'ref': 'J1', 'shape': 'octagonal', 'rotation': 90, 'sizeX': 25.4, 'sizeY': 25.4},
             {'ref': 'L1', 'x': 50.8, 'y': 0, 'rotation': 45, 'sizeX': 1, 'sizeY': 1, 'layer': 'B.Cu',
              'copperPoints': [[50.8, 0], [76.2, 0], [50.8, 25.4]]}]})");
  // The octagon's corners lie at 0.5 * tan(22.5 degrees) = 0.207107 from the middle of each side.
  // The second pad's copper is given in board coordinates, so its rotation of 45 must not turn it
  // again; it is only moved to the pad's centre and mirrored, which takes (1, 0) to (-1, 0) and
  // leaves (0, 1).
  EXPECT_EQ(section(answer, "PADS"),
            "PAD P0 POLYGON 0\n"
            "LINE -0.207107 -0.500000 0.207107 -0.500000\nLINE 0.207107 -0.500000 0.500000 -0.207107\n"
            "LINE 0.500000 -0.207107 0.500000 0.207107\nLINE 0.500000 0.207107 0.207107 0.500000\n"
            "LINE 0.207107 0.500000 -0.207107 0.500000\nLINE -0.207107 0.500000 -0.500000 0.207107\n"
            "LINE -0.500000 0.207107 -0.500000 -0.207107\nLINE -0.500000 -0.207107 -0.207107 -0.500000\n"
            "PAD P1 POLYGON 0\n"
            "LINE 0.000000 0.000000 -1.000000 0.000000\nLINE -1.000000 0.000000 0.000000 1.000000\n"
            "LINE 0.000000 1.000000 0.000000 0.000000\n");
  // The pin is mirrored like its copper: one inch to the right of L1 on the board becomes -1 in
  // the shape.
  EXPECT_TRUE(contains(section(answer, "SHAPES"), "PIN '' PS1 -1.000000 0.000000 TOP 0 0\n"));
}

}  // namespace eda
