/*
 * Runs the fab_check tool on a small rectangular board and checks what it measures, how it holds
 * those measures against limits, and how it reads the rules, stack, silk and fab record beside the
 * board. The check helper joins the shared outline with each test's own board members. Earlier
 * tests look at the measured part of the answer, later ones at the verdicts built on it. Null
 * stands for what couldn't be measured or judged, and is kept apart from zero and from an empty
 * list.
 */
#include "core/base/ignored_arguments.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

// A 20 x 8 mm board with a corner at the origin, from which the expected edge distances follow.
constexpr const char* kOutline = "'outline': [[0, 0], [20, 0], [20, 8], [0, 8]]";

// Each pair of empty braces in the template takes one text, and the outer braces stay. So board
// holds bare members without braces of its own, while more goes beside the board and starts with a
// comma.
Json check(std::string_view board, std::string_view more = "") {
  return run("fab_check", json(fill("{'board': {{}, {}}{}}", {kOutline, board, more})));
}

// Keeps three results apart as text: true, false, and null when no limits were given.
std::string fits(const Json& answer) { return json_text(answer["fits"]); }

struct MeasureCase {
  const char* name;
  const char* board;
  const char* member;
  // This is null where nothing qualifies, such as for vias 12 mm apart or a pad that is no larger
  // than its hole.
  const char* measured;
};

// Silkscreen and tracks of zero width are skipped. Of equal tracks the first is named, of equal
// drills the last. A ring is half of what the smaller size leaves round the drill: (1.2 - 0.8) / 2
// = 0.2. A pad at y = 7.5 that is 1.2 high reaches 8.1, past the edge at 8, and so gives -0.1;
// drawn copper that crosses the edge gives 0.
const MeasureCase kMeasures[] = {
    {"the first of the narrowest copper tracks",
     "'tracks': [{'layer': 'F.SilkS', 'width': 0.05}, {'layer': 'F.Cu', 'width': 0}, {'layer': 'In2.Cu', 'net': 'A', "
     "'width': 0.12705, 'start': {'x': 3, 'y': 4}}, {'layer': 'F.Cu', 'width': 0.12705}]",
     "track", "{mm:0.127,at:{net:A,layer:In2.Cu,from:[3,4]}}"},
    {"a via's ring",
     "'vias': [{'size': 0.3, 'drill': 0.3}, {'size': 0.6, 'drill': 0.3, 'net': 'A', 'position': {'x': 1, 'y': 2}}]",
     "viaAnnularRing", "{mm:0.15,at:{net:A,at:[1,2]}}"},
    {"a bare hole has no ring",
     "'pads': [{'drill': 0.8, 'sizeX': 0.8, 'sizeY': 2}, {'ref': 'J1', 'name': '2', 'x': 4, 'y': 5, 'drill': 0.8, "
     "'sizeX': 1.6, 'sizeY': 1.2}]",
     "padAnnularRing", "{mm:0.2,at:{pad:J1.2,at:[4,5]}}"},
    {"copper nearest to the edge",
     "'tracks': [{'layer': 'F.Cu', 'net': 'A', 'width': 0.2, 'start': {'x': 0.15, 'y': 4}, 'end': {'x': 5, 'y': 4}}],"
     "'pads': [{'name': '1', 'x': 10, 'y': 7.5, 'sizeX': 0.4, 'sizeY': 1.2}]",
     "edgeClearance", "{pad:1,at:[10.0,7.5],mm:-0.1}"},
    {"a long pad along the edge", "'pads': [{'name': '1', 'x': 10, 'y': 1, 'sizeX': 4, 'sizeY': 1}]", "edgeClearance",
     "{pad:1,at:[10.0,1.0],mm:0.5}"},
    {"a track that passes a slot",
     "'outlineCutouts': [[[9, 4.2], [11, 4.2], [10, 6]]], 'tracks': [{'layer': 'F.Cu', 'net': 'A', 'width': 0.2, "
     "'start': {'x': 4, 'y': 4}, 'end': {'x': 16, 'y': 4}}]",
     "edgeClearance", "{track:A,layer:F.Cu,at:[10.0,4.0],mm:0.1}"},
    {"a slot that is drawn as one line",
     "'looseLines': [{'points': [[10, 2], [10, 3.5]], 'width': 0.4}], "
     "'tracks': [{'layer': 'F.Cu', 'net': 'A', 'width': 0.2, 'start': {'x': 4, 'y': 4}, 'end': {'x': 16, 'y': 4}}]",
     "edgeClearance", "{track:A,layer:F.Cu,at:[10.0,4.0],mm:0.4}"},
    {"a slot that is drawn from the edge inwards",
     "'looseLines': [{'points': [[10, 0], [10, 2]], 'width': 0.4}, {'points': [[10, 2], [12, 3.5]], 'width': 0.4}], "
     "'tracks': [{'layer': 'F.Cu', 'net': 'A', 'width': 0.2, 'start': {'x': 4, 'y': 1}, 'end': {'x': 9, 'y': 1}}]",
     "edgeClearance", "{track:A,layer:F.Cu,at:[9.0,1.0],mm:0.7}"},
    {"lines that end in others are an edge, as a panel's cut and the round corner beside it",
     "'looseLines': [{'points': [[10, 0], [10, 8]], 'width': 0.4}, {'points': [[10, 2], [9, 1], [8, 0]], 'width': "
     "0.4}], 'tracks': [{'layer': 'F.Cu', 'net': 'A', 'width': 0.2, 'start': {'x': 4, 'y': 4}, 'end': {'x': 9, 'y': "
     "4}}]",
     "edgeClearance", "{track:A,layer:F.Cu,at:[9.0,4.0],mm:0.9}"},
    {"a castellated pad and the track that begins in it are meant to be at the edge",
     "'pads': [{'ref': 'J1', 'name': '1', 'x': 0, 'y': 4, 'drill': 0.8, 'sizeX': 1.6, 'sizeY': 1.6, 'shape': "
     "'round'}], "
     "'tracks': [{'layer': 'F.Cu', 'net': 'A', 'width': 0.2, 'start': {'x': 0, 'y': 4}, 'end': {'x': 9, 'y': 4}}]",
     "edgeClearance", "{track:A,layer:F.Cu,at:[0.845,4.0],mm:0.745}"},
    {"a hole is no copper", "'pads': [{'name': 'H1', 'x': 10, 'y': 7.6, 'drill': 0.6, 'sizeX': 0.6, 'sizeY': 0.6}]",
     "edgeClearance", "null"},
    {"a plated slot is no edge",
     "'outlineCutouts': [[[9.5, 3.8], [10.5, 3.8], [10.5, 4.2], [9.5, 4.2]]], 'pads': [{'ref': 'J1', 'name': 'S', 'x': "
     "10, 'y': 4, 'sizeX': 2, 'sizeY': 1, 'drill': 0.4}]",
     "edgeClearance", "{pad:J1.S,at:[10.0,4.0],mm:3.5}"},
    {"nor is one in the copper that is drawn round its pad",
     "'outlineCutouts': [[[9.2, 3.8], [10.8, 3.8], [10.8, 4.2], [9.2, 4.2]]], 'polygons': [{'kind': 'copper', 'layer': "
     "'F.Cu', 'points': [[9, 3], [11, 3], [11, 5], [9, 5]]}], 'pads': [{'ref': 'J1', 'name': 'S', 'x': 10, 'y': 4, "
     "'sizeX': 1, 'sizeY': 1, 'drill': 0.4}]",
     "edgeClearance", "{copper:null,layer:F.Cu,at:[10.0,3.0],mm:3.0}"},
    {"copper that is drawn over the edge",
     "'polygons': [{'kind': 'copper', 'net': 'A', 'layer': 'F.Cu', 'points': [[15, 3], [25, 3], [25, 5], [15, 5]]}]",
     "edgeClearance", "{copper:A,layer:F.Cu,at:[20.0,3.0],mm:0.0}"},
    {"screws' holes beside the board and through its edge, not those of a panel's tab, nor plated ones",
     "'pads': [{'x': 22, 'y': 4, 'drill': 3, 'sizeX': 3}, {'x': 19, 'y': 4, 'drill': 3, 'sizeX': 3}, {'x': 10, 'y': 4, "
     "'drill': 3, 'sizeX': 3}, {'x': 20, 'y': 2, 'drill': 0.6, 'sizeX': 0.6}, {'ref': 'J1', 'x': 0, 'y': 4, 'drill': "
     "1.2, 'sizeX': 2, 'sizeY': 2}]",
     "holesOffBoard", "[{hole:[22.0,4.0]},{hole:[19.0,4.0]}]"},
    {"an arc narrower than the tracks",
     "'tracks': [{'layer': 'F.Cu', 'width': 0.2}], 'arcs': [{'layer': 'F.Cu', 'net': 'A', 'width': 0.05, 'center': "
     "{'x': 3, 'y': 4}, 'radius': 1}]",
     "track", "{mm:0.05,at:{net:A,layer:F.Cu,center:[3,4]}}"},
    {"the hole for a part's peg",
     "'pads': [{'ref': 'J1'}], 'vias': [{'drill': 0.3}], 'holes': [{'ref': 'J1', 'drill': 7, 'x': 5, 'y': 5}]",
     "largestDrill", "{mm:7.0,at:{pad:J1.,at:[5,5]}}"},
    {"the last of the largest drills", "'vias': [{'drill': 1}], 'pads': [{'ref': 'H1', 'drill': 1, 'x': 5, 'y': 5}]",
     "largestDrill", "{mm:1.0,at:{pad:H1.,at:[5,5]}}"},
    {"holes side by side, not one in the other",
     "'vias': [{'drill': 0.3, 'net': 'A', 'position': {'x': 5, 'y': 5}}, {'drill': 0.3, 'position': {'x': 5, 'y': 5}}, "
     "{'drill': 0.3, 'net': 'B', 'position': {'x': 5.3, 'y': 5.4}}]",
     "holeToHoleVia", "{mm:0.2,at:[{via:A,at:[5,5]},{via:B,at:[5.3,5.4]}]}"},
    {"a hole where it is drilled, not in the middle of its pad",
     "'pads': [{'ref': 'J1', 'name': '1', 'x': 5, 'y': 5, 'drill': 1, 'holeAt': [6, 5]}, {'ref': 'J1', 'name': '2', "
     "'x': 9, 'y': 5, 'drill': 1, 'holeAt': [8, 5]}]",
     "holeToHolePad", "{mm:1.0,at:[{pad:J1.1,at:[5,5]},{pad:J1.2,at:[9,5]}]}"},
    {"holes far apart", "'vias': [{'drill': 0.3}, {'drill': 0.3, 'position': {'x': 12, 'y': 0}}]", "holeToHoleVia",
     "null"},
    {"no tracks at all", "'vias': [{}]", "counts", "{tracks:null,vias:1,pads:0,drilledPads:0}"},
};

// A slot drawn as a line has its width at the sides but not beyond its end: the track 0.5 from the
// end is 0.5 - 0.1 = 0.4 away, and the one beside a slot 1 - 0.1 - 0.2 = 0.7. Lines that end in
// others count as an edge without width, hence 1 - 0.1 = 0.9. A track in a castellated pad is
// measured from just outside the pad's radius of 0.8.
TEST(fab_check, MeasuresTheBoard) {
  for (const MeasureCase& c : kMeasures) {
    SCOPED_TRACE(c.name);
    // Hole distances run from wall to wall: vias 0.5 apart with 0.3 drills leave 0.2, and two at
    // the same spot are skipped. Pads are named by their centres but measured at holeAt, so holes
    // at x = 6 and 8 leave 1.0, not 3.0. A 3 mm hole at x = 19 reaches 20.5 and so counts as off
    // the board.
    EXPECT_EQ(plain(check(c.board)["measured"][c.member]), c.measured);
  }
}

// Lead 2 is 0.6 long round y = 1 and so ends at y = 1.3. The via's hole has a radius of 0.15: from
// y = 1.4 it reaches down to 1.25, inside the lead, but from y = 1.5 only to 1.35.
TEST(fab_check, NamesPadsWhoseSolderAnOpenViaDraws) {
  struct Case {
    const char *name, *via, *lead, *part, *named;
  };
  // Each later case changes one thing in the first: the via's place or layers, the leads, or the
  // part.
  const Case cases[] = {
      {"in a lead", "'position': {'x': 2, 'y': 1}", "", "", "[U1.2]"},
      {"its hole reaches into the lead", "'position': {'x': 2, 'y': 1.4}", "", "", "[U1.2]"},
      {"only its ring does", "'position': {'x': 2, 'y': 1.5}", "", "", "[]"},
      {"in the pad that takes the heat", "'position': {'x': 10, 'y': 4}", "", "", "[]"},
      {"in a lead without paste", "'position': {'x': 2, 'y': 1}", ", 'closed': ['paste']", "", "[]"},
      {"in a large lead", "'position': {'x': 2, 'y': 1}", ", 'sizeX': 3", "", "[]"},
      {"of a part that isn't placed", "'position': {'x': 2, 'y': 1}", "", ", 'placed': false", "[]"},
      {"ends inside the board", "'position': {'x': 2, 'y': 1}, 'layers': ['F.Cu', 'In1.Cu']", "", "", "[]"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    std::string pads = "{'ref': 'U1', 'name': 'EP', 'x': 10, 'y': 4, 'sizeX': 1.2, 'sizeY': 1.2}";
    // The text in lead follows the usual sizes, so the large lead gives sizeX twice and relies on
    // the later one being taken.
    for (const char* lead : {"1", "2", "3"})
      pads +=
          fill(", {'ref': 'U1', 'name': '{}', 'x': {}, 'y': 1, 'sizeX': 0.3, 'sizeY': 0.6{}}", {lead, lead, c.lead});
    const Json answer = check(
        fill("'components': [{'ref': 'U1'{}}], 'vias': [{'drill': 0.3, {}}], 'pads': [{}]", {c.part, c.via, pads}));
    EXPECT_EQ(plain(answer["measured"]["leadsWithOpenVias"]), c.named);
  }
}

TEST(fab_check, NoPlaneReachesTheEdge) {
  // The cutout is an edge too: a fill that keeps 1 mm from the outline but runs over the cutout is
  // still at 0.
  const char* const board = "'outlineCutouts': [[[9, 3], [11, 3], [11, 5], [9, 5]]]";
  struct Case {
    const char *name, *fill;
    double mm;
  };
  // Fills that run past the edge give 0, not a negative distance. The last one leaves 9 - 8.9 =
  // 0.1 at the cutout, less than its 1 mm at the outline.
  const Case cases[] = {
      {"up to the edge", "'outline': [[12, 1], [20, 1], [20, 7], [12, 7]]", 0},
      {"over the whole board", "'outline': [[-5, -5], [25, -5], [25, 13], [-5, 13]]", 0},
      {"over a cutout", "'outline': [[1, 1], [19, 1], [19, 7], [1, 7]]", 0},
      {"round a cutout",
       "'outline': [[1, 1], [19, 1], [19, 7], [1, 7]], 'holes': [[[8.9, 2.9], [11.1, 2.9], [11.1, 5.1], [8.9, 5.1]]]",
       0.1},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const Json measured =
        check(board, fill(", 'pours': [{'net': 'GND', 'layer': 'F.Cu', 'fills': [{{}}]}]", {c.fill}))["measured"];
    EXPECT_EQ(measured["edgeClearance"]["mm"], Json(c.mm)) << measured;
    EXPECT_EQ(plain(measured["poursAtEdge"]), c.mm > 0 ? "[]" : "[{net:GND,layer:F.Cu}]");
  }
}

TEST(fab_check, NamesPoursThatCameOutEmpty) {
  // The first pour has an area but no fills, on a layer that the caller chooses; the second, of
  // the same net, has the given fills on F.Cu.
  const auto without_copper = [](const char* other_fills, const char* layer = "B.Cu", const char* more = "") {
    return plain(check(fill("'tracks': []{}", {more}),
                       fill(", 'pours': [{'net': 'GND', 'layer': '{}', 'fills': [], 'points': [[5, 2], "
                            "[7, 2], [7, 3]]}, {'net': 'GND', 'layer': 'F.Cu', 'fills': [{}]}]",
                            {layer, other_fills}))["measured"]["poursWithoutCopper"]);
  };
  EXPECT_EQ(without_copper("{'outline': [[1, 1], [9, 1], [9, 7]]}"), "[{net:GND,layer:B.Cu}]");
  EXPECT_EQ(without_copper("{'outline': [[1, 1], [9, 1], [9, 7]]}", "F.Cu"), "[]") << "the other one covers it";
  // This triangle begins at x = 6 and misses the empty pour's point at x = 5, so it doesn't cover
  // that pour.
  EXPECT_EQ(without_copper("{'outline': [[6, 1], [9, 1], [9, 7]]}", "F.Cu"), "[{net:GND,layer:F.Cu}]");
  EXPECT_EQ(without_copper(""), "null") << "perhaps nothing was poured yet";
  // The poured flag turns the null of the same pours into two findings.
  EXPECT_EQ(without_copper("", "B.Cu", ", 'poured': true"), "[{net:GND,layer:B.Cu},{net:GND,layer:F.Cu}]");
}

TEST(fab_check, MeasuresNothingFromAnOpenEdge) {
  // Both pads lie at x = 30, past the 20 mm outline, yet partsOffBoard stays null because the
  // outline isn't closed.
  const Json measured = check(
      "'outlineClosed': false, 'components': [{'ref': 'R1'}, {'ref': 'R2'}], 'pads': [{'ref': 'R1', 'x': 30, 'sizeX': "
      "1, 'sizeY': 1, 'layer': 'F.Cu'}, {'ref': 'R2', 'x': 30, 'sizeX': 1, 'sizeY': 1, 'layer': 'F.Cu'}]")["measured"];
  EXPECT_TRUE(measured["edgeClearance"].is_null() && measured["partsOffBoard"].is_null()) << measured;
  EXPECT_EQ(plain(measured["partsThatMeet"]), "[[R1,R2]]") << "which has nothing to do with the edge";
}

// The last two members are written without the list's brackets. An empty outside also expects fits
// to be true, even where limits couldn't be checked.
struct LimitCase {
  const char* name;
  const char* limits;
  const char* outside;
  const char* not_checked;
};

// A value equal to its limit passes. Board sizes are tried both ways round: 20 x 8 fits into 10 x
// 25 when turned, but misses the minimum of 5 x 30 either way, as 20 is short of 30. With one size
// given, 8 fits into 10 and the side of 20 is free.
const LimitCase kLimits[] = {
    {"on the limit", "{'minTrack': 0.12}", "", ""},
    {"below the limit", "{'minTrack': 0.127}",
     "{limit:minTrack,limitMm:0.127,boardMm:0.12,at:{net:null,layer:F.Cu,from:[1,1]}}", ""},
    {"not measured without companions", "{'minClearance': 0.2, 'minSilkText': 1, 'maxLayers': 2}", "",
     "minClearance,minSilkText,maxLayers"},
    {"a hole too large to drill", "{'maxDrill': 6.3}",
     "{limit:maxDrill,limitMm:6.3,boardMm:6.5,at:{pad:H1.,at:[9,4]},note:larger holes are milled (routed) instead}",
     ""},
    {"too short in one direction", "{'minBoardMm': [5, 30]}",
     "{limit:minBoardMm,limitMm:[5.0,30.0],boardMm:[20.0,8.0]}", ""},
    {"fits when turned", "{'maxBoardMm': [10, 25]}", "", ""},
    {"fits in no direction", "{'maxBoardMm': [15, 15]}", "{limit:maxBoardMm,limitMm:[15.0,15.0],boardMm:[20.0,8.0]}",
     ""},
    {"one side is free", "{'maxBoardMm': [10]}", "", ""},
};

TEST(fab_check, HoldsTheBoardAgainstLimits) {
  const char* const board =
      "'tracks': [{'layer': 'F.Cu', 'width': 0.12, 'start': {'x': 1, 'y': 1}, 'end': {'x': 2, 'y': 1}}],"
      "'pads': [{'ref': 'H1', 'drill': 6.5, 'x': 9, 'y': 4}]";
  for (const LimitCase& c : kLimits) {
    SCOPED_TRACE(c.name);
    const Json answer = check(board, fill(", 'args': {'limits': {}}", {c.limits}));
    EXPECT_EQ(plain(answer["outsideLimits"]), fill("[{}]", {c.outside}));
    EXPECT_EQ(plain(answer["notChecked"]), fill("[{}]", {c.not_checked}));
    EXPECT_EQ(fits(answer), std::string_view(c.outside).empty() ? "true" : "false");
  }
  EXPECT_EQ(fits(check(board)), "null");
  const IgnoredArguments ignored;
  // An unknown limit is no error: it is listed as asked for and as not checked, and its path is
  // reported as ignored.
  const Json unknown = check(board, ", 'args': {'limits': {'maxRabbits': 1}}");
  EXPECT_EQ(plain(unknown["limitsChecked"]) + plain(unknown["notChecked"]), "[maxRabbits][maxRabbits]");
  EXPECT_EQ(ignored.names(), std::vector<std::string>{"limits.maxRabbits"});
}

TEST(fab_check, ReadsCompanions) {
  // The smallest clearance counts, even from a rule with a scope. The text on side other, the
  // comment that isn't marked as shown and the line of width 0 are passed over, though each is
  // smaller than what is reported. Findings don't follow the order of the limits.
  const Json answer =
      check("'pads': []",
            ", 'rules': [{'kind': 'clearance', 'clearanceMm': 0.2}, {'kind': 'clearance', 'clearanceMm': "
            "0.15, 'scope': 'X'}], 'stack': {'copperLayers': 4},"
            "'silk': {'texts': [{'side': 'other', 'size': 0.1}, {'size': 1, 'text': 'A'}],"
            "'components': [{'ref': 'R1', 'name': {'shown': true, 'size': 0.8, 'text': 'R1', 'x': 1, 'y': 2},"
            "'comment': {'size': 0.5}}], 'lines': [{'width': 0}, {'width': 0.1, 'x1': 3, 'y1': 4}]},"
            "'args': {'limits': {'minClearance': 0.2, 'minSilkText': 1, 'minSilkLine': 0.15, 'maxLayers': 2}}");
  EXPECT_EQ(plain(answer["outsideLimits"]),
            "[{limit:minSilkLine,limitMm:0.15,boardMm:0.1,at:[3,4]},"
            "{limit:minSilkText,limitMm:1,boardMm:0.8,at:{ref:R1,text:R1,at:[1,2]}},"
            "{limit:minClearance,limitMm:0.2,boardMm:0.15,at:the board's clearance rule},"
            "{limit:maxLayers,limit_:2,board:4}]");
}

TEST(fab_check, KnowsWhichViasAFabMakes) {
  const auto outside = [](std::string_view ends, std::string_view setup) {
    return plain(check(fill("'vias': [{'net': 'A', 'position': {'x': 1, 'y': 2}, 'layers': [{}]}]", {ends}),
                       fill(", 'fab': {'layerSetup': {'value': '{}', 'url': 'u'}}", {setup}))["outsideLimits"]);
  };
  // With this setup a via from F.Cu to In1.Cu is refused, while the one through the whole board
  // passes.
  EXPECT_EQ(outside("'F.Cu', 'In1.Cu'", "(1*2+15*16)"),
            "[{limit:vias,limit_:F.Cu to B.Cu,board:F.Cu to In1.Cu,at:{net:A,at:[1.0,2.0]},source:{url:u}}]");
  EXPECT_EQ(outside("'F.Cu', 'B.Cu'", "(1*2+15*16)"), "[]");
  // The same via passes with these two notations, and an empty setup gives nothing to hold it
  // against.
  for (const char* setup : {"((1*2)+(15*16))", "[2:1+(2*15)+16:15]", ""})
    EXPECT_EQ(outside("'F.Cu', 'In1.Cu'", setup), "[]") << setup;
}

TEST(fab_check, ReadsAFabsRecord) {
  // The caller's minTrack of 0.2 replaces the record's 0.1, so the 0.15 track is outside and its
  // entry carries no source. The via's entry comes from the record and carries its condition and
  // source.
  const Json answer = check(
      "'tracks': [{'layer': 'F.Cu', 'width': 0.15}], 'vias': [{'drill': 0.1, 'size': 0.6}]",
      ", 'stack': {'copperLayers': 2, 'layers': [{'copperUm': 70}]}, 'args': {'vendor': 'mine', 'limits': {'minTrack': "
      "0.2}},"
      "'fab': {'process': 'pool', 'layerCount': 4, 'sources': [{'url': 'u', 'dateRead': 'd'}], 'notes': ['n'],"
      "'minTraceWidth': {'mm': 0.1, 'condition': '1 oz'}, 'minSpacing': {'mm': 0.1}, 'annularRing': {'viaMm': 0.13},"
      "'minVia': {'drillMm': 0.2, 'padMm': 'x', 'condition': 'epoxy'}, 'maxBoardSize': {'xMm': 400}}");
  // A padMm that is no number and a maxBoardSize with one side only add no limit here.
  EXPECT_EQ(plain(answer["limitsChecked"]), "[minTrack,minClearance,minViaDrill,minPadAnnularRing,maxLayers]");
  EXPECT_EQ(plain(answer["outsideLimits"]),
            "[{limit:minTrack,limitMm:0.2,boardMm:0.15,at:{net:null,layer:F.Cu,from:[null,null]}},"
            "{limit:minViaDrill,limitMm:0.2,boardMm:0.1,at:{net:null,at:[null,null]},condition:epoxy,"
            "source:{name:mine,url:u,read:d}}]")
      << "the caller's own limit counts, and isn't the fab's";
  // Copper of 70 um is taken as 2 oz, at 35 um each, and so exceeds the record's 1 oz condition.
  // The differing layer count shows up only here: 2 layers keep within the maximum of 4, so it
  // isn't outside a limit.
  EXPECT_EQ(plain(answer["fab"]),
            "{name:mine,process:pool,layers:4,source:u,read:d,conditions:{minTraceWidth:1 oz,minVia:epoxy},notes:[n],"
            "mismatch:the record is for 4 layers; the board has 2: pass the 2-layer record,copperOz:2.0,"
            "copperNote:the board's outer copper is heavier than the record's 1 oz condition: its notes give the wider "
            "track and gap limits for heavier copper; pass them as limits}");
  EXPECT_EQ(check("'pads': []", ", 'fab': 'text'")["fab"]["name"].as_text(), "the fab");
}

}  // namespace
}  // namespace eda
