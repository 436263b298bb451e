/*
 * Runs the "place_decoupling" check on one small board and compares where it puts the capacitors
 * of an IC and why it leaves others alone. with_u1 builds the board, and the tests add parts, pads
 * and arguments to it as text. Answers are read as placements, skipped parts, parts left out of
 * the automatic choice, and the arguments for the move. Most expected places follow from U1's
 * frame, which reaches from 8 to 12 mm both ways, plus the gap and half a capacitor.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// U1 is 4 x 4 mm at (10, 10) with supply pins 10 and 2 on its left and right and a
/// signal pin. C1 and C2 go from 3V3 to ground, C3 from the signal to ground; they
/// are 2 x 1 mm and wait at the lower edge of a 20 x 20 mm board.
Json with_u1(std::string_view args, std::string_view more_parts = "", std::string_view more_pads = "") {
  Json input = json(fill(
      "{'board': {'outline': [[0, 0], [20, 0], [20, 20], [0, 20]], 'revision': 5,"
      "'components': [{'ref': 'U1', 'x': 10, 'y': 10}, {'ref': 'C1', 'x': 3, 'y': 1}, {'ref': 'C2', 'x': 6, 'y': 1},"
      "               {'ref': 'C3', 'x': 9, 'y': 1}{}],"
      "'pads': [{'ref': 'U1', 'name': '10', 'x': 8.5, 'y': 10, 'net': '3V3'},"
      "         {'ref': 'U1', 'name': '2', 'x': 11.5, 'y': 10, 'net': '3V3'},"
      "         {'ref': 'U1', 'name': '3', 'x': 10, 'y': 11.5, 'net': 'XTAL'},"
      "         {'ref': 'U1', 'name': '4', 'x': 10, 'y': 8.5, 'net': 'GND'},"
      "         {'ref': 'C1', 'name': '1', 'x': 2.5, 'y': 1, 'net': '3V3'}, {'ref': 'C1', 'name': '2', 'x': 3.5, 'y': "
      "1, 'net': 'GND'},"
      "         {'ref': 'C2', 'name': '1', 'x': 5.5, 'y': 1, 'net': 'GND'}, {'ref': 'C2', 'name': '2', 'x': 6.5, 'y': "
      "1, 'net': '3V3'},"
      "         {'ref': 'C3', 'name': '1', 'x': 8.5, 'y': 1, 'net': 'XTAL'}, {'ref': 'C3', 'name': '2', 'x': 9.5, 'y': "
      "1, 'net': 'GND'}{}]}}",
      {more_parts, more_pads}));
  // Pads may be given in short: one without a size becomes 1 x 1 mm, one without a layer lies on
  // F.Cu. What a test sets itself is kept.
  for (Json& pad : input.member("board").member("pads").mutable_items()) {
    for (const char* size : {"sizeX", "sizeY"}) {
      if (!pad.contains(size)) pad.set(size, 1);
    }
    if (!pad.contains("layer")) pad.set("layer", "F.Cu");
  }
  input.set("args", json(args));
  return input;
}

// One line for each placement, in the order of the answer: capacitor, pin, place and rotation.
std::string placements(const Json& answer) {
  std::vector<std::string> texts;
  for (const Json& p : answer["placements"].items()) {
    texts.push_back(fill("{} at {} {},{} {}", {p["cap"].as_text(), p["pin"].as_text(), json_text(p["x"]),
                                               json_text(p["y"]), json_text(p["rotation"])}));
  }
  return join(texts, "; ");
}

struct PlacementCase {
  const char* name;
  const char* args;
  const char* parts;
  const char* pads;
  const char* placements;
  const char* skipped;
};

const PlacementCase kPlacements[] = {
    {"each at a pin of its own, facing it", "{'ic': ' u1', 'gapMm': 0.5}", "", "",
     "C1 at U1.2 13.5,10.0 0.0; C2 at U1.10 6.5,10.0 0.0", "[]"},
    {"capacitors by name, each once, on any net of the IC", "{'ref': 'U1', 'gap': 0.5, 'caps': ['c3', 'C3']}", "", "",
     "C3 at U1.3 10.0,13.5 90.0", "[]"},
    {"slid past what stands there", "{'ic': 'U1', 'gapMm': 0.5}", ", {'ref': 'R1'}",
     ", {'ref': 'R1', 'x': 14, 'y': 10}", "C1 at U1.2 13.5,11.5 0.0; C2 at U1.10 6.5,10.0 0.0", "[]"},
    {"and past pins from the other side", "{'ic': 'U1', 'gapMm': 0.5}", ", {'ref': 'J1', 'side': 'bottom'}",
     ", {'ref': 'J1', 'x': 14, 'y': 10, 'layer': '*.Cu', 'drill': 1}",
     "C1 at U1.2 13.5,11.5 0.0; C2 at U1.10 6.5,10.0 0.0", "[]"},
    {"side by side without a gap, not on each other", "{'ic': 'U1', 'gapMm': 0}", ", {'ref': 'R1'}",
     ", {'ref': 'R1', 'x': 14, 'y': 10}", "C1 at U1.2 13.0,11.0 0.0; C2 at U1.10 7.0,10.0 0.0", "[]"},
    {"no spot on the right", "{'ic': 'U1', 'gapMm': 0.5}", ", {'ref': 'R1'}",
     ", {'ref': 'R1', 'x': 14, 'y': 10, 'sizeY': 20}", "C2 at U1.10 6.5,10.0 0.0",
     "[{cap:C1,why:no_free_spot,pin:U1.2,side:right}]"},
    {"nothing to serve", "{'ic': 'U1', 'caps': ['R9', 'R1', 'U1', 'C9']}",
     ", {'ref': 'R1'}, {'ref': 'C9', 'side': 'bottom'}", "", "",
     "[{cap:C9,why:other_side,detail:C9 is on the other side from U1: move it over first (move_parts with side)},"
     "{cap:R1,why:no_shared_power_net},{cap:R9,why:no_such_part},{cap:U1,why:no_shared_power_net}]"},
};

TEST(place_decoupling, PutsCapacitorsAtTheirPins) {
  for (const PlacementCase& c : kPlacements) {
    SCOPED_TRACE(c.name);
    const Json answer = run("place_decoupling", with_u1(c.args, c.parts, c.pads));
    EXPECT_EQ(placements(answer), c.placements);
    EXPECT_EQ(plain(answer["skipped"]), c.skipped);
  }
}

TEST(place_decoupling, LeavesCapacitorsThatStandNearer) {
  // C9 stands at U1's right pin, closer than a spot at the frame would be.
  const char* pads =
      ", {'ref': 'C9', 'name': '1', 'x': 12.7, 'y': 10, 'net': '3V3'}, {'ref': 'C9', 'x': 14, 'y': 10, 'net': 'GND'}";
  const Json answer =
      run("place_decoupling", with_u1("{'ic': 'U1', 'gapMm': 0.5}", ", {'ref': 'C9', 'x': 13.3, 'y': 10}", pads));
  EXPECT_EQ(plain(answer["skipped"]), "[{cap:C9,why:stands_nearer_now,padToPinMm:1.2}]");
  EXPECT_EQ(plain(answer["moveArgs"]["parts"]).find("C9"), std::string::npos);
  // Without gapMm the gap is 0.3, and the pad would come to 1.3 mm from the pin, still further
  // than now.
  const Json still =
      run("place_decoupling", with_u1("{'ic': 'U1', 'caps': ['C9']}", ", {'ref': 'C9', 'x': 13.3, 'y': 10}", pads));
  EXPECT_EQ(plain(still["moveArgs"]["parts"]), "[]") << "there is nothing to move";
}

TEST(place_decoupling, LetsEachPinKeepOneCapacitor) {
  // C8 and C9 stand side by side at U1's right pin: the other one goes to the left pin.
  const char* pads =
      ", {'ref': 'C8', 'name': '1', 'x': 12.7, 'y': 10, 'net': '3V3'}, {'ref': 'C8', 'x': 14, 'y': 10, 'net': 'GND'}"
      ", {'ref': 'C9', 'name': '1', 'x': 12.7, 'y': 11.2, 'net': '3V3'}, {'ref': 'C9', 'x': 14, 'y': 11.2, 'net': "
      "'GND'}";
  // C8 is 1.2 mm from the pin and keeps it; C9 is 1.2 mm off both ways, about 1.7 mm.
  const Json answer = run("place_decoupling", with_u1("{'ic': 'U1', 'gapMm': 0.5, 'caps': ['C8', 'C9']}",
                                                      ", {'ref': 'C8', 'x': 13.3, 'y': 10}, {'ref': 'C9', 'x': 13.3, "
                                                      "'y': 11.2}",
                                                      pads));
  EXPECT_EQ(plain(answer["skipped"]), "[{cap:C8,why:stands_nearer_now,padToPinMm:1.2}]");
  // C9's supply pad is on its left, so it is turned by 180 degrees to face U1. Its pads reach 1.1
  // mm from its origin on that side: 8 - 0.5 - 1.1 = 6.4.
  EXPECT_EQ(placements(answer), "C9 at U1.10 6.4,10.0 180.0") << answer;
}

TEST(place_decoupling, DoesNotTakeAPinItsOnlyCapacitor) {
  // C9 is at U1.10, though not as near as it could be; U1.2 has none, and comes first by its number.
  const char* pads =
      ", {'ref': 'C9', 'name': '1', 'x': 5.5, 'y': 10, 'net': '3V3'}, {'ref': 'C9', 'x': 4, 'y': 10, 'net': 'GND'}";
  const Json answer = run("place_decoupling", with_u1("{'ic': 'U1', 'gapMm': 0.5, 'caps': ['C9']}",
                                                      ", {'ref': 'C9', 'x': 4.75, 'y': 10}", pads));
  // Only the pin is checked, since C9 may still move closer to it.
  EXPECT_TRUE(placements(answer).starts_with("C9 at U1.10")) << answer;
}

TEST(place_decoupling, AnswersWhatMovesTheParts) {
  const Json answer = run("place_decoupling", with_u1("{'ic': 'U1', 'gapMm': 0.5, 'caps': ['C1']}"));
  // The distance runs from the supply pad's middle to the pin's: 13.5 - 0.5 - 11.5 = 1.5.
  EXPECT_EQ(plain(answer["placements"]),
            "[{cap:C1,net:3V3,pin:U1.2,side:right,x:13.5,y:10.0,rotation:0.0,powerPad:C1.1,padToPinMm:1.5,slidMm:0.0,"
            "from:{x:3.0,y:1.0,rotation:0.0}}]");
  // The board's revision goes along with the move as the one expected.
  EXPECT_EQ(plain(answer["moveArgs"]), "{parts:[{ref:C1,x:13.5,y:10.0,rotation:0.0}],expectedRevision:5}");
  EXPECT_EQ(plain(answer["validation"]),
            "{ok:true,by:placement_check on the board with the caps moved,courtyardOverlaps:[],"
            "offOrOverEdge:[],onMountingHoles:[],nearEdge:[],collisions:[]}");
}

TEST(place_decoupling, ValidatesWithTheBodiesMoved) {
  // The body of C1 is given by its middle and reaches up to U1 once C1 has moved.
  Json input = with_u1("{'ic': 'U1', 'gapMm': 0, 'caps': ['C1']}");
  // The middle is given in board coordinates and has to move with C1, from x = 3 to 13. Left where
  // it was, the body would be far from U1 and no overlap would be found.
  input.set("bodies", json("[{'ref': 'C1', 'cx': 3, 'cy': 1, 'w': 2, 'h': 1, 'z1': 1}]"));
  const Json answer = run("place_decoupling", input);
  // Body and frame just meet at x = 12, and still an overlap of 0.2 mm is told. It must not make
  // the validation fail.
  EXPECT_EQ(plain(answer["validation"]["courtyardOverlaps"]), "[{parts:[C1,U1],side:top,overlapMm:0.2}]");
  EXPECT_TRUE(answer["validation"]["ok"].is_true()) << "they stand side by side";
}

TEST(place_decoupling, LeavesRoomForTheFanout) {
  // A signal leaves to the right, where C1 would go.
  const char* pads = ", {'ref': 'U1', 'name': '5', 'x': 11.5, 'y': 10.5, 'sizeX': 1, 'sizeY': 0.5, 'net': 'SDA'}";
  const Json beside = run("place_decoupling", with_u1("{'ic': 'U1', 'caps': ['C1']}", "", pads));
  Json routed = with_u1("{'ic': 'U1', 'caps': ['C1'], 'leaveFanout': false}", "", pads);
  // This has to run before the track is added to the same input below.
  const Json over = run("place_decoupling", routed);
  EXPECT_EQ(placements(over), "C1 at U1.2 13.3,10.0 0.0");
  EXPECT_EQ(placements(beside), "C1 at U1.2 13.3,11.3 0.0");
  // The track ends at y = 9.6, within the 9.5 to 10.5 that C1 would cover, so C1 makes way even
  // with leaveFanout off.
  routed.member("board").set("tracks", json("[{'net': 'SDA', 'layer': 'F.Cu', 'width': 0.2, 'start': {'x': 12.5, 'y': "
                                            "9}, 'end': {'x': 14, 'y': 9.6}}]"));
  EXPECT_EQ(placements(run("place_decoupling", routed)), "C1 at U1.2 13.3,11.3 0.0") << "a track lies there";
}

// These run without caps, so the check chooses for itself and has to say why it left a capacitor
// out.
struct SelectionCase {
  const char* name;
  const char* parts;
  const char* pads;
  const char* left_out;
};

// In the second case C1's supply pad is about 4 mm from IC2's 3V3 pin and almost 11 mm from the
// nearest of U1. C3 is near IC2 as well, but its signal net is still the reason given.
const SelectionCase kSelections[] = {
    {"a crystal's load", "", "",
     "[{cap:C3,net:XTAL,why:signal_net,detail:XTAL has one cap to ground and is not named like a supply: a crystal's "
     "load or a filter. Pass caps to place it anyway}]"},
    {"another IC is nearer", ", {'ref': 'IC2'}",
     ", {'ref': 'IC2', 'x': 9, 'y': 3, 'net': 'XTAL'}, {'ref': 'IC2', 'x': 6, 'y': 3, 'net': '3V3'}, {'ref': 'IC2'}",
     "[{cap:C1,net:3V3,why:nearer_another_ic,detail:C1 is nearer IC2's 3V3 pin; it decouples that IC. Pass caps to "
     "place "
     "it here anyway},"
     "{cap:C2,net:3V3,why:nearer_another_ic,detail:C2 is nearer IC2's 3V3 pin; it decouples that IC. Pass caps to "
     "place "
     "it here anyway},"
     "{cap:C3,net:XTAL,why:signal_net,detail:XTAL has one cap to ground and is not named like a supply: a crystal's "
     "load or a filter. Pass caps to place it anyway}]"},
};

TEST(place_decoupling, SaysWhichCapacitorsItLeaves) {
  for (const SelectionCase& c : kSelections) {
    SCOPED_TRACE(c.name);
    const Json answer = run("place_decoupling", with_u1("{'ic': 'U1'}", c.parts, c.pads));
    EXPECT_EQ(plain(answer["leftOut"]), c.left_out);
    // XTAL and GND are on pins of U1 too, but do not count as its supplies.
    EXPECT_EQ(plain(answer["icPowerNets"]), "[3V3]");
  }
}

struct FailureCase {
  const char* args;
  const char* code;
  const char* error;
};

// A blank ic is an error even when ref names a part. An empty list of caps does not bring back the
// automatic choice, which would have found C1 and C2.
const FailureCase kFailures[] = {
    {"{'ic': ' ', 'ref': 'U1'}", "bad_args", "ic is required: the IC's reference (\"U1\")"},
    {"{'ic': 'X1'}", "no_such_part", "X1 is not a part on this board"},
    {"{'ic': 'R1'}", "no_pads", "R1 has no pads in the board model"},
    {"{'ic': 'U1', 'caps': []}", "no_caps", "no capacitor across ground and a supply of U1: pass caps:[...]"},
};

TEST(place_decoupling, SaysWhatIsMissing) {
  for (const FailureCase& c : kFailures) {
    // R1 is on the board without a pad, which the third case needs to tell it from a part that
    // does not exist.
    const Json answer = run("place_decoupling", with_u1(c.args, ", {'ref': 'R1'}"));
    EXPECT_EQ(answer["errorCode"].as_text(), c.code);
    EXPECT_EQ(answer["error"].as_text(), c.error);
  }
}

}  // namespace
}  // namespace eda
