/*
 * Runs plan_fanout on small made-up boards and compares the plan with positions, actions and
 * messages that follow from the geometry. board_of wraps pads into an input, ball_grid and
 * two_rows lay out the two kinds of package on it, and entry picks one pad out of the plan.
 * Between building the input and calling run, a test may still add rules, an outline or copper.
 * Lengths are in millimetres with y pointing up, and the expected texts depend on the order of
 * keys and on rounding to three decimals.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

// The pad belongs to U1, the one component that board_of declares. A plan calls a pad by part and
// name, so name 6 is looked up as "U1.6".
Json pad(int name, double x, double y, double w, double h, const std::string& net) {
  return Json::object({{"ref", "U1"},
                       {"name", std::to_string(name)},
                       {"x", x},
                       {"y", y},
                       {"sizeX", w},
                       {"sizeY", h},
                       {"layer", "F.Cu"},
                       {"net", net}});
}

Json board_of(const Json& pads, std::string_view args) {
  // Four copper layers give the board an In1.Cu for the escapes and leave In5.Cu unknown for the
  // failure case. The revision must come back in the plan.
  Json input = json("{'board': {'components': [{'ref': 'U1'}], 'revision': 7}, 'stack': {'copperLayers': 4}}");
  input.member("board").set("pads", pads);
  input.set("args", json(args));
  return input;
}

/// A ball grid around (0, 0), numbered by rows from the lower left; ball k is on net Nk.
Json ball_grid(int side, double pitch, double ball, std::string_view args) {
  Json pads = Json::array();
  for (int i = 0; i < side * side; ++i) {
    const int column = i % side, row = i / side;
    // Dividing by 2.0 keeps the half step for an even side: side 4 with pitch 0.8 puts the columns
    // at -1.2, -0.4, 0.4 and 1.2. Integer division would shift the grid off its centre.
    const double x = (column - (side - 1) / 2.0) * pitch, y = (row - (side - 1) / 2.0) * pitch;
    pads.push_back(pad(i + 1, x, y, ball, ball, "N" + std::to_string(i + 1)));
    pads.mutable_items().back().set("shape", "round");
  }
  return board_of(pads, args);
}

/// Two rows of four leads, 1 to 4 on top and 5 to 8 below. Lead 1 is on ground.
Json two_rows(double pitch, std::string_view args) {
  Json pads = Json::array();
  for (int i = 0; i < 8; ++i) {
    // With pitch 0.65 a row stands at x = -0.975, -0.325, 0.325 and 0.975. The leads are 0.8 tall
    // around y = 2 or -2, so their outer ends lie at 2.4 and -2.4.
    pads.push_back(
        pad(i + 1, (i % 4 - 1.5) * pitch, i < 4 ? 2 : -2, 0.2, 0.8, i == 0 ? "/PGND" : "N" + std::to_string(i + 1)));
  }
  return board_of(pads, args);
}

// Returns the entry by value, so it can be taken from a temporary plan, as
// FillsTheExposedPadWithVias does. A pad that the plan doesn't list gives a default Json.
Json entry(const Json& plan, std::string_view pad) {
  for (const Json& entry : plan["pads"].items()) {
    if (entry["pad"].as_text() == pad) return entry;
  }
  return Json();
}

TEST(plan_fanout, TakesInnerBallsDownBetweenTheBalls) {
  const Json plan = run("plan_fanout", ball_grid(4, 0.8, 0.4, "{'ref': ' u1 '}"));
  EXPECT_EQ(plan["package"].as_text(), "bga");
  EXPECT_EQ(plan["style"].as_text(), "dogbone");
  // A via in the middle of four balls is 0.8 * sqrt(2) / 2 = 0.566 from their centres; less the
  // ball radius 0.2 and the via radius 0.225, that leaves 0.141.
  EXPECT_EQ(plan["dogboneRoomMm"].as_double(), 0.141);
  EXPECT_EQ(plain(plan["via"]), "{size:0.45,drill:0.2}");
  EXPECT_EQ(plan["escapeLayer"].as_text(), "In1.Cu");
  EXPECT_EQ(plain(entry(plan, "U1.1")), "{pad:U1.1,net:N1,ring:0,action:surface,layer:F.Cu,stubEnd:[-2.0,-1.2]}")
      << "a corner leaves to the left";
  // Ball 6 stands at (-0.4, -0.4), and its via goes half a pitch outwards in x and in y. The outer
  // ring leaves on the surface, so the 4 inner balls make up viaCount.
  EXPECT_EQ(plain(entry(plan, "U1.6")), "{pad:U1.6,net:N6,ring:1,action:dogbone,layer:In1.Cu,via:[-0.8,-0.8]}");
  EXPECT_EQ(plain(entry(plan, "U1.11")), "{pad:U1.11,net:N11,ring:1,action:dogbone,layer:In1.Cu,via:[0.8,0.8]}");
  EXPECT_EQ(plan["viaCount"].as_int(), 4);
  EXPECT_EQ(plan["minViaToPadMm"].as_double(), 0.141);
  EXPECT_TRUE(plan["conflicts"].empty()) << plain(plan["conflicts"]);
  // Sorted as bytes, N1 and N10 to N16 come before N2, which puts N2 at index 8.
  EXPECT_EQ(plain(plan["calls"][8]),
            "{net:N2,layer:F.Cu,width:0.15,viaSize:0.45,viaDrill:0.2,"
            "paths:[[{pad:U1.2},{x:-0.4,y:-2.0,layer:F.Cu}]]}")
      << "nets in byte order";
  EXPECT_EQ(plan["revision"].as_int(), 7);
}

TEST(plan_fanout, ChoosesViasInPadsWhereNothingElseFits) {
  // With the surface escape of the outer ring turned off, the 12 outer balls need a via as well,
  // which makes 16.
  const Json plan = run("plan_fanout", ball_grid(4, 0.5, 0.3, "{'ref': 'U1', 'surfaceOuterRing': false}"));
  EXPECT_EQ(plan["style"].as_text(), "via-in-pad");
  EXPECT_EQ(plan["viaCount"].as_int(), 16);
  // Both points of the path share one position and differ in the layer: the via stands in the pad
  // itself, with no stub.
  EXPECT_EQ(plain(plan["calls"][0]["paths"]), "[[{x:-0.75,y:-0.75,layer:F.Cu},{x:-0.75,y:-0.75,layer:In1.Cu}]]");
  EXPECT_TRUE(plan["warnings"].empty());

  // Asking for a dogbone by name overrides the choice, and the plan then warns instead of
  // switching. The room is 0.5 * sqrt(2) / 2 - 0.15 - 0.2 = 0.004.
  const Json forced = run("plan_fanout", ball_grid(4, 0.5, 0.3, "{'ref': 'U1', 'style': 'dogbone'}"));
  EXPECT_EQ(plain(forced["warnings"]),
            "[a 0.4 mm dogbone via leaves 0.004 mm to the balls at 0.5 mm pitch, under the 0.1 mm clearance: use "
            "via-in-pad or a smaller via]");
  EXPECT_EQ(forced["conflicts"][0]["with"].as_text(), "pad");
}

TEST(plan_fanout, TakesLeadsStraightOut) {
  const Json plan = run("plan_fanout", two_rows(0.65, "{'ref': 'U1', 'stubMm': 0.5}"));
  EXPECT_EQ(plan["package"].as_text(), "perimeter");
  // The stub length counts from the end of the lead, not from its centre: 2 + 0.4 + 0.5 = 2.9.
  EXPECT_EQ(plain(entry(plan, "U1.2")), "{pad:U1.2,net:N2,edge:top,action:surface,layer:F.Cu,stubEnd:[-0.325,2.9]}");
  // The corner leads stand on two sides of the field; the left one comes first.
  EXPECT_EQ(plain(entry(plan, "U1.1")), "{pad:U1.1,net:/PGND,edge:left,action:stub+via,layer:In1.Cu,via:[-1.775,2.0]}");
  EXPECT_EQ(plan["viaCount"].as_int(), 1);
}

TEST(plan_fanout, ComparesPlannedCopperWithPlannedCopper) {
  // The vias of leads 2 and 3 stand at x = -0.2 and 0.2, both at y = 3, too close for their size.
  // Leads 1 and 4 leave sideways and stay out of it. A pair is reported once, from its first lead,
  // with the place of the other via.
  const Json plan = run("plan_fanout", two_rows(0.4, "{'ref': 'U1', 'viaPerimeter': true}"));
  ASSERT_EQ(plan["conflicts"].size(), 2u) << "the inner leads of each row";
  EXPECT_EQ(plain(plan["conflicts"][0]), "{from:U1.2,what:via,with:via,net:N3,layer:every,near:[0.2,3.0],gapMm:0.0}");
}

/// The part as it is when it has been turned by 30 degrees about (0, 0).
Json aslant(Json input) {
  Json& board = input.member("board");
  board.member("components").mutable_items()[0].set("rotation", 30);
  for (Json& pad : board.member("pads").mutable_items()) {
    // The pad centres must turn together with the rotation of the part and of the pads; if one of
    // them stayed behind, the input would no longer describe one rigid part.
    const Point at = turned({pad["x"].as_double(), pad["y"].as_double()}, 30);
    pad.merge(Json::object({{"x", at.x}, {"y", at.y}, {"rotation", 30}}));
  }
  return input;
}

TEST(plan_fanout, PlansATurnedPartInItsOwnDirections) {
  Json leads = two_rows(0.65, "{'ref': 'U1', 'stubMm': 0.5}");
  // The exposed pad is added before aslant, so that it turns with the leads.
  leads.member("board").member("pads").push_back(pad(9, 0, 0, 1.8, 1.8, "GND"));
  const Json plan = run("plan_fanout", aslant(leads));
  EXPECT_EQ(plan["package"].as_text(), "perimeter");
  // This is the end (-0.325, 2.9) of the upright part turned by 30 degrees: x = -0.325 * 0.866 -
  // 2.9 * 0.5 = -1.731. The edge is still called top, as seen by the part.
  EXPECT_EQ(plain(entry(plan, "U1.2")), "{pad:U1.2,net:N2,edge:top,action:surface,layer:F.Cu,stubEnd:[-1.731,2.349]}");
  EXPECT_EQ(plain(entry(plan, "U1.9")["vias"]), "[[-0.183,-0.683],[-0.683,0.183],[0.683,-0.183],[0.183,0.683]]");

  const Json balls = run("plan_fanout", aslant(ball_grid(4, 0.8, 0.4, "{'ref': 'U1'}")));
  EXPECT_EQ(plain(entry(balls, "U1.6")), "{pad:U1.6,net:N6,ring:1,action:dogbone,layer:In1.Cu,via:[-0.293,-1.093]}");
}

TEST(plan_fanout, DrillsNoViaIntoAnother) {
  // Here the vias would be just 0.25 apart. Unlike at pitch 0.4, where both are planned and a
  // conflict is reported, the second lead now stays on the surface.
  const Json plan = run("plan_fanout", two_rows(0.25, "{'ref': 'U1', 'viaPerimeter': true, 'viaMm': 0.6}"));
  EXPECT_EQ(entry(plan, "U1.2")["action"].as_text(), "stub+via");
  EXPECT_EQ(entry(plan, "U1.3")["action"].as_text(), "surface");
}

// One piece of existing copper beside two_rows(1), with the conflicts and the action for lead 2
// that must follow.
struct CopperCase {
  const char* name;
  const char* copper;  // members of the board
  const char* conflicts;
  const char* action;  // of lead 2, which leaves upwards from (-0.5, 2)
};

// Without stubMm the stub of lead 2 ends at y = 2.8, and its round end of width 0.15 reaches
// 2.875. The via at y = 3.1 with size 0.4 begins at 2.9, hence the gap of 0.025. Copper without a
// net counts as foreign, while the lead's own net makes the fanout needless if it arrives on the
// same layer.
const CopperCase kCopper[] = {
    {"a track in the way",
     "{'tracks': [{'start': {'x': -1, 'y': 2.85}, 'end': {'x': 0, 'y': 2.85}, 'width': 0.1, 'layer': 'F.Cu', 'net': "
     "'X'}]}",
     "[{from:U1.2,what:stub,with:track,net:X,layer:F.Cu,near:[-0.5,2.85],gapMm:0.0}]", "surface"},
    {"a track below it", "{'tracks': [{'start': {'x': -0.5, 'y': 2.5}, 'width': 0.1, 'layer': 'B.Cu', 'net': 'X'}]}",
     "[]", "surface"},
    {"copper on no net", "{'vias': [{'position': {'x': -0.5, 'y': 2.8}, 'size': 0.4}]}",
     "[{from:U1.2,what:stub,with:via,net:,layer:every,near:[-0.5,2.8],gapMm:0.0}]", "surface"},
    {"a via", "{'vias': [{'position': {'x': -0.5, 'y': 3.1}, 'size': 0.4, 'net': 'X'}]}",
     "[{from:U1.2,what:stub,with:via,net:X,layer:every,near:[-0.5,3.1],gapMm:0.025}]", "surface"},
    {"an arc, where it is nearest",
     "{'arcs': [{'center': {'x': -0.5, 'y': 12.9}, 'radius': 10, 'startAngle': 180, 'endAngle': 0, 'layer': 'F.Cu', "
     "'net': 'X'}]}",
     "[{from:U1.2,what:stub,with:arc,net:X,layer:F.Cu,near:[-0.545,2.9],gapMm:0.025},"
     "{from:U1.3,what:stub,with:arc,net:X,layer:F.Cu,near:[0.525,2.953],gapMm:0.074}]",
     "surface"},
    {"its own net reaches it",
     "{'tracks': [{'start': {'x': -0.5, 'y': 2}, 'end': {'x': -0.5, 'y': 5}, 'layer': 'F.Cu', 'net': 'N2'}]}", "[]",
     "skip"},
    {"but on another layer",
     "{'tracks': [{'start': {'x': -0.5, 'y': 2}, 'end': {'x': -0.5, 'y': 5}, 'layer': 'B.Cu', 'net': 'N2'}]}", "[]",
     "surface"},
};

TEST(plan_fanout, ReviewsThePlanAgainstTheBoard) {
  for (const CopperCase& c : kCopper) {
    SCOPED_TRACE(c.name);
    // merge changes the board, so each case starts from a fresh one.
    Json input = two_rows(1, "{'ref': 'U1'}");
    input.member("board").merge(json(c.copper));
    const Json plan = run("plan_fanout", input);
    EXPECT_EQ(plain(plan["conflicts"]), c.conflicts);
    EXPECT_EQ(entry(plan, "U1.2")["action"].as_text(), c.action);
  }
}

TEST(plan_fanout, KeepsToWhatTheBoardAllows) {
  Json input = two_rows(1, "{'ref': 'U1', 'widthMm': 0.1}");
  // The rules are minimums that win over the arguments: the width asked for, 0.1, is raised to
  // 0.2.
  input.set("rules", json("[{'kind': 'width', 'minMm': 0.2}, {'kind': 'hole size', 'minMm': 0.35}]"));
  // The left edge at x = -2.2 is 0.7 from the centre of lead 1 at x = -1.5, too near for its stub
  // and via. Lead 2 leaves upwards and is not affected.
  input.member("board").set("outline", json("[[-2.2, -5], [5, -5], [5, 5], [-2.2, 5]]"));
  const Json plan = run("plan_fanout", input);
  EXPECT_EQ(plan["widthMm"].as_double(), 0.2);
  EXPECT_EQ(plan["via"]["drill"].as_double(), 0.35);
  EXPECT_EQ(entry(plan, "U1.1")["action"].as_text(), "skip") << "its via would stand across the edge";
  EXPECT_EQ(entry(plan, "U1.2")["action"].as_text(), "surface");
  // A skipped lead must not leave a call behind, or its net would be routed all the same.
  for (const Json& call : plan["calls"].items()) EXPECT_NE(call["net"].as_text(), "/PGND");
}

TEST(plan_fanout, NamesThePoursItRunsInto) {
  Json input = two_rows(1, "{'ref': 'U1'}");
  // The first two pours share net and layer and are both run into, by the upper and the lower row,
  // yet are named once. Y lies to the right, where no via goes down; Z covers the via of lead 1 on
  // the left.
  input.member("board").set("polygons",
                            json("[{'net': 'X', 'layer': 'F.Cu', 'points': [[-9, 2.6], [9, 2.6], [9, 9], [-9, 9]]},"
                                 " {'net': 'X', 'layer': 'F.Cu', 'points': [[-9, -9], [9, -9], [0, 0]]},"
                                 " {'net': 'Y', 'layer': 'B.Cu', 'points': [[0, 1], [9, 1], [9, 9]]},"
                                 " {'net': 'Z', 'layer': 'B.Cu', 'points': [[-9, 1], [0, 1], [-9, 9]]}]"));
  EXPECT_EQ(plain(run("plan_fanout", input)["crossesPours"]), "[{net:X,layer:F.Cu},{net:Z,layer:B.Cu}]")
      << "only the ground lead's via reaches the bottom";
}

TEST(plan_fanout, FillsTheExposedPadWithVias) {
  Json input = two_rows(0.5, "{'ref': 'U1', 'viaMm': 0.45}");
  Json& pads = input.member("board").member("pads");
  pads.push_back(pad(9, 0, 0, 3.2, 1.6, "GND"));
  // Turned by 90 degrees, the pad is 1.6 wide and 3.2 high, which gives room for 2 by 3 vias.
  pads.mutable_items().back().set("rotation", 90);
  // This via is 0.5 from the planned places (-0.5, 1) and (0.5, 1). Both are dropped and counted
  // in keptClearOfHoles, which leaves four.
  input.member("board").set("vias", json("[{'position': {'x': 0, 'y': 1}, 'size': 0.5}]"));
  const Json grid = entry(run("plan_fanout", input), "U1.9");
  EXPECT_EQ(plain(grid),
            "{pad:U1.9,net:GND,action:thermal-via-grid,layer:In1.Cu,"
            "vias:[[-0.5,-1.0],[-0.5,0.0],[0.5,-1.0],[0.5,0.0]],viaPitchMm:1.0,keptClearOfHoles:2}");
}

struct FailureCase {
  const char* args;
  const char* code;
  const char* error;
};

// These run on two_rows(0.5). The designator is trimmed before it is looked up, and viaMm alone
// can clash with the drill that the tool picks itself.
const FailureCase kFailures[] = {
    {"{}", "bad_args", "ref is required: the BGA or QFN/QFP (\"U3\")"},
    {"{'ref': ' X1'}", "no_such_part", "X1 is not a part on this board"},
    {"{'ref': 'U1', 'escapeLayer': 'In5.Cu'}", "no_such_layer", "In5.Cu is not a copper layer of this board"},
    {"{'ref': 'U1', 'viaMm': 0.2}", "bad_args", "viaDrillMm must be smaller than viaMm"},
    {"{'ref': 'U1', 'style': 'bone'}", "bad_args", "style is auto, dogbone or via-in-pad, not bone"},
};

TEST(plan_fanout, SaysWhatIsWrong) {
  for (const FailureCase& c : kFailures) {
    const Json answer = run("plan_fanout", two_rows(0.5, c.args));
    EXPECT_EQ(answer["errorCode"].as_text(), c.code);
    EXPECT_EQ(answer["error"].as_text(), c.error);
  }
  EXPECT_EQ(run("plan_fanout", ball_grid(1, 1, 1, "{'ref': 'U1'}"))["error"].as_text(),
            "U1 has 1 surface pads: fanout is for a BGA or a QFN/QFP");
  // With pitch 0 the nine balls lie on one point, so no distance between neighbours can be found.
  EXPECT_EQ(run("plan_fanout", ball_grid(3, 0, 1, "{'ref': 'U1'}"))["error"].as_text(), "no pad pitch");
}

}  // namespace
}  // namespace eda
