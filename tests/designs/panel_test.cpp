/*
 * Builds panels from a board and a JSON plan and checks the board that build_panel changes in
 * place, together with the BuiltPanel it returns. The tests follow the copies from their names and
 * nets through the drawing of the panel to parts and copper that reach over an edge. The board's
 * place is either told by boardsAt and boardMm or left out, and copyShift moves each copy from
 * where the board was drawn.
 */
#include "designs/panel.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace designs;
using namespace lbr;

namespace {

/// R1 and R1_2 on the net A, a slot, a note and a mounting hole.
constexpr std::string_view kBoard =
    "<eagle><board><plain><wire x1='0' y1='0' x2='10' y2='0' width='0' layer='20'/>"
    "<wire x1='10' y1='0' x2='10' y2='9' width='0' layer='20'/>"
    "<wire x1='10' y1='9' x2='0' y2='9' width='0' layer='20'/><wire x1='0' y1='9' x2='0' y2='0' width='0' layer='20'/>"
    "<circle x='5' y='3' radius='1' width='0' layer='20'/><text x='1' y='1' size='1' layer='20'>cut here</text>"
    "<text x='2' y='1' size='1' layer='21'>front</text><hole x='1' y='1' drill='3'/></plain><boardshape/><elements>"
    "<element name='R1' x='4' y='4'/><element name='R1_2' x='5' y='4'/></elements><signals><signal name='A'>"
    "<contactref element='R1' pad='1'/><contactref element='R1_2' pad='1'/><via x='1' y='2'/></signal></signals>"
    "</board></eagle>";

// Parses kBoard anew for each call, builds the panel and returns one section as text. The counts
// go to built_panel only when a caller asks for them.
std::string panel(std::string_view plan, std::string_view section, BuiltPanel* built_panel = nullptr) {
  LbrElement board = lbr_parse(kBoard);
  const BuiltPanel built = build_panel(board, *parse_json(plan));
  if (built_panel) *built_panel = built;
  std::string text;
  lbr_write_element(*lbr_find_deep(board, section), text, true);
  return text;
}

}  // namespace

TEST(build_panel, GivesEachCopyNamesOfItsOwn) {
  // "x" and [5] aren't pairs of numbers and are skipped, which leaves two copies. The first keeps
  // its names. In the second, R1 would become R1_2, which is taken, so _2 is added again: R1_2_2;
  // R1_2 then has to go on to R1_2_2_2. Each new part notes the name it came from.
  const char* plan = R"({"copyShift": [[0, 0], "x", [5], [30, 0]], "panelMm": [50, 20]})";
  EXPECT_EQ(
      panel(plan, "elements"),
      R"(<elements><element name="R1" x="4" y="4" /><element name="R1_2" x="5" y="4" />)"
      R"(<element name="R1_2_2" x="34" y="4"><attribute name="ZURN_COPY_OF" x="34" y="4" size="1.778" layer="27" )"
      R"(display="off" value="R1" /></element><element name="R1_2_2_2" x="35" y="4"><attribute name="ZURN_COPY_OF" )"
      R"(x="35" y="4" size="1.778" layer="27" display="off" value="R1_2" /></element></elements>)");
  // The contacts have to follow the new part names, and the net gets a name of its own, A_2, so
  // that the copies aren't joined to each other. The via moves by 30 as well.
  EXPECT_EQ(panel(plan, "signals"),
            R"(<signals><signal name="A"><contactref element="R1" pad="1" /><contactref element="R1_2" pad="1" />)"
            R"(<via x="1" y="2" /></signal><signal name="A_2"><contactref element="R1_2_2" pad="1" />)"
            R"(<contactref element="R1_2_2_2" pad="1" /><via x="31" y="2" /></signal></signals>)");
}

TEST(build_panel, NotesInEachCopyWhatTheSchematicTellsOfThePart) {
  // Only the element R1 is written with name='R1' and a space; the contacts say element='R1' and
  // stay as they are.
  LbrElement board = lbr_parse(replace_all(kBoard, "name='R1' ", "name='R1' value='10k' "));
  // The second round makes a panel of the first one, on the same board. It tells only of R1_2_2,
  // the first round's copy of R1, so that part's note is replaced with 33k while R1 keeps 22k. The
  // new copies take over the notes of their originals, and the value in the element itself remains
  // 10k.
  for (const char* told : {R"({"R1": {"params": {"LCSC": "C1"}, "value": "22k"}})", R"({"R1_2_2": {"value": "33k"}})"})
    build_panel(board, *parse_json(R"({"copyShift": [[0, 0], [30, 0]], "panelMm": [50, 20]})"), {}, *parse_json(told));
  std::string parts;
  for (const LbrElement& part : lbr_find_deep(board, "elements")->children)
    for (const LbrElement& one : part.children)
      if (lbr_name(one) == "ZURN_PART")
        parts +=
            fill("{}: {}, {} {}\n", {lbr_name(part), lbr_attr_text(part.attributes, "value"),
                                     lbr_attr_text(one.attributes, "value"), lbr_attr_text(one.attributes, "display")});
  EXPECT_EQ(parts, R"(R1: 10k, {"params":{"LCSC":"C1"},"value":"22k"} off
R1_2_2: 10k, {"value":"33k"} off
R1_2_2_2_2: 10k, {"params":{"LCSC":"C1"},"value":"22k"} off
R1_2_2_2_2_2_2: 10k, {"value":"33k"} off
)") << "a panel of a panel";
}

TEST(build_panel, DrawsThePlanAroundTheCopies) {
  BuiltPanel counts;
  // The only copy is shifted by 1, so the slot goes from 5 to 6 and the mounting hole from 1 to 2.
  // The board's outline and its text on layer 20 give way to the panel's own rectangle of 50 x 20.
  // A planned hole without a drill gets 0.5, and a fiducial becomes two circles, on layers 1 and
  // 29.
  const std::string plain = panel(R"({"copyShift": [[1, 0]], "panelMm": [50, 20],
      "outlineLayer": {"lines": [{"x1": 5, "y1": 0, "x2": 5, "y2": 20}], "texts": [{"x": 1, "y": 2, "rotation": 90, "text": "V-CUT"}]},
      "holes": [{"x": 1, "y": 1}], "toolingHoles": [{"x": 2, "y": 2, "drill": 2}], "fiducials": [{"x": 3, "y": 3}]})",
                                  "plain", &counts);
  EXPECT_EQ(
      plain,
      R"(<plain><circle x="6" y="3" radius="1" width="0" layer="20" /><text x="3" y="1" size="1" layer="21">front</text>)"
      R"(<hole x="2" y="1" drill="3" /><wire x1="0" y1="0" x2="50" y2="0" width="0.1" layer="20" />)"
      R"(<wire x1="50" y1="0" x2="50" y2="20" width="0.1" layer="20" /><wire x1="50" y1="20" x2="0" y2="20" width="0.1" layer="20" />)"
      R"(<wire x1="0" y1="20" x2="0" y2="0" width="0.1" layer="20" /><wire x1="5" y1="0" x2="5" y2="20" width="0.1" layer="20" />)"
      R"(<text x="1" y="2" size="1" layer="20" rot="R90">V-CUT</text><hole x="1" y="1" drill="0.5" /><hole x="2" y="2" drill="2" />)"
      R"(<circle x="3" y="3" radius="0.5" width="0" layer="1" /><circle x="3" y="3" radius="1" width="0" layer="29" /></plain>)");
  // Counts the plan's hole and tooling hole, not the mounting hole that came with the copy.
  EXPECT_EQ(counts.holes, 2u);
  EXPECT_EQ(counts.parts, 2u);
}

TEST(build_panel, HasTheEdgeOfItsCopiesWhereSlotsEndThere) {
  // Two copies of 10 x 9 mm, 2 mm apart: the slot between them is open above and below.
  const auto edge = [](const char* rail) {
    LbrElement board = lbr_parse(kBoard);
    build_panel(board, *parse_json(fill(R"({"copyShift": [[0, 0], [12, 0]], "panelMm": [22, 9], "railMm": {},
                                           "separation": {"kind": "tabs"}})",
                                        {rail})));
    std::string lines;
    for (const LbrElement& wire : lbr_children(*lbr_find_deep(board, "plain"), "wire"))
      lines += lbr_attr_text(wire.attributes, "x1") + ".." + lbr_attr_text(wire.attributes, "x2") + " ";
    // Gives only the x range of a wire: "0..0" is an upright line at x 0.
    return lines;
  };
  // Without a rail the slot is open at both ends, so each copy has three sides of its own and no
  // wire stands at x 10 or 12, where the slot runs. With a rail the slot ends inside the panel,
  // and one rectangle from 0 to 22 goes around everything.
  EXPECT_EQ(edge("0"), "0..10 0..0 10..0 12..22 22..22 22..12 ");
  EXPECT_EQ(edge("5"), "0..22 22..22 22..0 0..0 ");
}

TEST(build_panel, NeedsShiftsAndASize) {
  // The section is never written here, as build_panel refuses before that.
  const auto refused = [](const char* plan) { return refusal([&] { panel(plan, "board"); }); };
  EXPECT_EQ(refused("{}"), "the plan has no copyShift");
  // The plan lacks panelMm too, so this also shows that the shifts are checked first.
  EXPECT_EQ(refused(R"({"copyShift": ["x"]})"), "the plan places no copies");
  EXPECT_EQ(refused(R"({"copyShift": [[0, 0]], "panelMm": [100]})"), "the plan has no panelMm");
}

TEST(build_panel, TellsWhatWouldLieOnTheNeighbours) {
  LbrElement board = lbr_parse(
      "<eagle><board><plain><text x='30' y='5' layer='21'>draft</text><text x='30' y='5' layer='51'>note</text></plain>"
      "<designrules><param name='mdCopperDimension' value='0.3mm'/></designrules><signals><signal "
      "name='GND'><contactref element='R1' pad='1'/>"
      "<polygon layer='1'><vertex x='10' y='0'/><vertex x='23' y='0'/><vertex x='20' y='9'/></polygon>"
      "<polygon layer='16'><vertex x='10' y='0'/><vertex x='20' y='0'/><vertex x='20' y='9'/></polygon>"
      "<polygon layer='2' width='0.2'><vertex x='9' y='-1'/><vertex x='21' y='-1'/><vertex x='21' y='12'/>"
      "<vertex x='9' y='12'/></polygon></signal></signals></board></eagle>");
  // The shift takes the board to (5, 5), so it was drawn from (10, 0) to (20, 9). Whatever lies
  // outside that would come to lie on a neighbour or off the panel.
  const Json plan =
      *parse_json(R"({"boardMm": [10, 9], "boardsAt": [[5, 5]], "copyShift": [[-5, 5]], "panelMm": [20, 19]})");
  // The triangle on layer 1 reaches x 23 and is named, the one on layer 16 stays inside. Of the
  // two texts at x 30 only the one on layer 21 counts.
  EXPECT_EQ(build_panel(board, plan).beyond_board,
            (std::set<std::string>{"polygon of GND on layer 1", "text on layer 21"}));
  // The rectangle on layer 2 isn't named, because it's drawn back instead. The board's upper right
  // corner is (15, 14) on the panel; 0.3 of copper distance and half the width of 0.2 take off
  // 0.4, which gives (14.6, 13.6).
  EXPECT_TRUE(contains(lbr_to_xml(board), R"(<vertex x="14.6" y="13.6")")) << "drawn back: " << lbr_to_xml(board);
}

TEST(build_panel, CopiesWhatOnlyFusionWrites) {
  LbrElement board = lbr_parse(
      "<eagle><board><elements><element name='R1' logical_identifier='L' uuid='0x1' x='24' y='4'/></elements>"
      "<signals><signal name='A'><teardrop layer='304' vx='21' vy='1' bx='22' by='1' tx='23' ty='1' bl='0.5'/>"
      "<viastitch><template><via x='0' y='0'/></template><vias><pos x='25' y='5'/></vias></viastitch>"
      "<wire x1='21' y1='1' x2='35' y2='1' layer='303'/></signal></signals></board></eagle>");
  // The first shift brings the board's corner to (0, 0), so it was drawn from x 20 to 30, and the
  // wire that ends at 35 goes too far.
  const BuiltPanel built = build_panel(board, *parse_json(R"({"copyShift": [[-20, 0], [10, 2]], "panelMm": [50, 20],
                                                              "boardsAt": [[0, 0]], "boardMm": [10, 10]})"));
  EXPECT_EQ(built.beyond_board, std::set<std::string>{"wire of A on layer 303"});
  const std::string text = lbr_to_xml(board);
  // In the second copy the teardrop's three points move by (10, 2), but bl is a length and stays
  // 0.5. The stitching moves by its positions, so the via in the template has to remain at (0, 0).
  // The copy's logical_identifier gets the suffix too, and the uuid is left out, since two parts
  // can't share it.
  for (const char* piece : {R"(<element name="R1" logical_identifier="L" uuid="0x1" x="4")",
                            R"(<element name="R1_2" logical_identifier="L_2" x="34")",
                            R"(vx="31" vy="3" bx="32" by="3" tx="33" ty="3" bl="0.5")",
                            R"(<via x="0" y="0" /></template><vias><pos x="35" y="7" />)"})
    EXPECT_NE(text.find(piece), std::string::npos) << piece << text;
}

TEST(build_panel, TellsPartsThatLieOnTheNextCopy) {
  // An antenna reaches 4 mm over the right edge of a board of 10 by 9 mm; its keep-out reaches farther, and so does a
  // note for the fab. A header's pin is 1.27 mm away from where its body ends.
  constexpr std::string_view board =
      "<eagle><board><plain/><libraries><library name='L'><packages><package name='ANT'>"
      "<smd name='1' x='0' y='0' dx='1' dy='1' layer='1'/><wire x1='0' y1='0' x2='6' y2='0' width='0' layer='51'/>"
      "<wire x1='0' y1='0' x2='20' y2='0' width='0' layer='39'/></package><package name='NOTE'>"
      "<wire x1='0' y1='0' x2='99' y2='99' width='0' layer='51'/></package><package name='HEADER'>"
      "<pad name='1' x='0' y='0' drill='1' diameter='1.8'/><wire x1='-1.27' y1='-1.27' x2='1.27' y2='1.27' width='0.2' "
      "layer='21'/></package></packages></library></libraries><elements>"
      "<element name='N1' library='L' package='NOTE' x='0' y='0'/>"
      "<element name='E1' library='L' package='ANT' x='{}' y='4' rot='{}'/>{}</elements><signals/></board></eagle>";
  // A case sets the position and turn of the antenna E1, the rows, columns and gap, and whether
  // everything fits. The last two fields are seldom needed: further parts and the width of the
  // rail.
  struct Case {
    const char *name, *x, *rot, *rows, *cols, *gap;
    bool fits;
    const char *other = "", *rail = "0";
  };
  // At x 8 the antenna ends at 14, 4 over the edge, so a gap of 2 is too small and 4 just enough.
  // Only a neighbour on its side matters: with one column that's a rail or nothing. R90 takes it
  // to y 10, over the top edge at 9, and MR0 to x 2, inside. If E2 reaches 4 the other way, a gap
  // of 4 no longer does. J1 at 8.73 ends exactly at 10 and fits, half its line's width aside; at
  // 9.2 it ends at 10.47.
  const Case cases[] = {
      {"too close", "8", "R0", "1", "2", "2", false},
      {"far enough apart", "8", "R0", "1", "2", "4", true},
      {"nothing beside it", "8", "R0", "2", "1", "2", true},
      {"a rail beside it", "8", "R0", "2", "1", "2", false, "", "5"},
      {"far enough from the rail", "8", "R0", "2", "1", "4", true, "", "5"},
      {"turned upwards", "8", "R90", "2", "1", "0", false},
      {"on the bottom, to the left", "8", "MR0", "1", "2", "0", true},
      {"towards one of the next copy", "8", "R0", "1", "2", "4", false,
       "<element name='E2' library='L' package='ANT' x='2' y='4' rot='R180'/>"},
      {"headers whose printed lines run along the edges", "2", "R0", "1", "2", "0", true,
       "<element name='J1' library='L' package='HEADER' x='8.73' y='4'/><element name='J2' library='L' "
       "package='HEADER' x='1.27' y='4'/>"},
      {"a header whose body reaches over the edge", "2", "R0", "1", "2", "0", false,
       "<element name='J1' library='L' package='HEADER' x='9.2' y='4'/>"},
  };
  for (const Case& c : cases) {
    // Both expectations below can fail, and this puts the name of the case into either message.
    SCOPED_TRACE(c.name);
    LbrElement document = lbr_parse(fill(board, {c.x, c.rot, c.other}));
    // The plan has a single shift even where there are two rows or columns: the neighbours are
    // judged by rows, cols, gapMm and railMm.
    const Json plan = *parse_json(fill(R"({"copyShift": [[0, 0]], "boardsAt": [[0, 0]], "boardMm": [10, 9],
        "panelMm": [50, 20], "rows": {}, "cols": {}, "gapMm": {}, "railMm": {}})",
                                       {c.rows, c.cols, c.gap, c.rail}));
    const BuiltPanel built = build_panel(document, plan);
    EXPECT_EQ(built.parts_on_next_copy.empty(), c.fits);
    // The gap needed has to exceed the planned one exactly when parts are in the way, so that a
    // caller can plan again with it.
    EXPECT_EQ(built.gap_needed > plan["gapMm"].as_double(), !c.fits);
  }
}

TEST(build_panel, PrintsTheSameOnAllCopies) {
  // The placeholder stands inside the element's tag, so each case has to bring the closing >
  // itself, and any attribute elements after it.
  constexpr std::string_view board =
      "<eagle><board><plain/><libraries><library name='L'><packages><package name='P'>"
      "<text x='1' y='2' size='1' layer='25' rot='R90'>&gt;NAME</text><text x='1' y='2' size='1' layer='51'>&gt;Name"
      "</text><text x='0' y='-1' size='1' layer='27'>&gt;VALUE</text></package></packages></library></libraries>"
      "<elements><element name='R1' value='1k' library='L' package='P' x='5' y='5' {}</element></elements></board>"
      "</eagle>";
  struct Case {
    const char *what, *part, *printed;
  };
  // The copy of R1 has another name, so its labels become plain texts that still say R1. The part
  // lands at (25, 5), and its label at (1, 2) goes to (26, 7). R90 turns that offset into (-2, 1),
  // which gives (23, 6). On the bottom the turned offset is mirrored to (2, 1), and the layers go
  // from 25, 51 and 27 to 26, 52 and 28. For a smashed part only its own attributes count, and a
  // hidden one prints nothing.
  const Case cases[] = {
      {"where the package has it", ">", "R1 26,7 R90 25; R1 26,7 R0 51; 1k 25,4 R0 27; "},
      {"on a turned part", "rot='R90'>", "R1 23,6 R180 25; R1 23,6 R90 51; 1k 26,5 R90 27; "},
      {"on the bottom", "rot='MR90'>", "R1 27,6 MR180 26; R1 27,6 MR90 52; 1k 24,5 MR90 28; "},
      {"where the user put it", "smashed='yes'><attribute name='NAME' x='4' y='6' size='1' layer='25' rot='R0'/>",
       "R1 24,6 R0 25; "},
      {"nowhere", "smashed='yes'><attribute name='NAME' x='4' y='6' size='1' layer='25' display='off'/>", ""},
  };
  for (const Case& c : cases) {
    LbrElement document = lbr_parse(fill(board, {c.part}));
    build_panel(document, *parse_json(R"({"copyShift": [[0, 0], [20, 0]], "panelMm": [50, 20]})"));
    std::string printed;
    for (const LbrElement& text : lbr_children(*lbr_find_deep(document, "plain"), "text")) {
      const auto value = [&](const char* key) { return lbr_attr_text(text.attributes, key); };
      printed += fill("{} {},{} {} {}; ", {text.text, value("x"), value("y"), value("rot"), value("layer")});
    }
    EXPECT_EQ(printed, c.printed) << c.what;
    // Copies are added behind the originals, so the last element is the copy. It has to be smashed
    // with all its labels off, or its own name would be printed besides the text.
    const LbrElement& copy = lbr_contents(*lbr_find_deep(document, "board"), "elements").back();
    EXPECT_EQ(lbr_attr_text(copy.attributes, "smashed"), "yes") << c.what;
    for (const LbrElement& label : lbr_children(copy, "attribute"))
      EXPECT_EQ(lbr_attr_text(label.attributes, "display"), "off") << c.what;
  }
}
