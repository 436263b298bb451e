/*
 * Plans routes with plan_route on a small board and compares the path, the layers it changes
 * between, and the reason or error when there is none. Most tests take the board and arguments
 * from route_input and add obstacles, so the way from A.1 to B.1 is a straight line at y = 5
 * unless something blocks it. Besides fixed paths, some tests measure the copper itself: distances
 * between vias, to rings on inner layers, and to random tracks of another net.
 */
#include <random>

#include "eda-checks/base/board_model.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

// A.1 and B.1 are the usual ends, both on the front. The pads of C serve the refusals: C.1 is on
// another net, C.2 is on net S but on the back, and C.3 has no net.
const std::string kPads =
    "{'ref': 'A', 'name': '1', 'net': 'S', 'x': 2, 'y': 5, 'sizeX': 1, 'sizeY': 1, 'layer': 'F.Cu'},"
    "{'ref': 'B', 'name': '1', 'net': 'S', 'x': 18, 'y': 5, 'sizeX': 1, 'sizeY': 1, 'layer': 'F.Cu'},"
    "{'ref': 'C', 'name': '1', 'net': 'GND', 'x': 18, 'y': 1, 'sizeX': 1, 'sizeY': 1, 'layer': 'B.Cu'},"
    "{'ref': 'C', 'name': '2', 'net': 'S', 'x': 2, 'y': 9, 'sizeX': 1, 'sizeY': 1, 'layer': 'B.Cu'},"
    "{'ref': 'C', 'name': '3', 'x': 2, 'y': 1, 'sizeX': 1, 'sizeY': 1, 'layer': 'B.Cu'}";

/// From A.1 to B.1, 16 mm apart on a board of 20 x 10 mm. `args` and `more` (of the board) are further members; the
/// last of equal ones counts.
Json route_input(const std::string& args, const std::string& more = "", const std::string& more_pads = "") {
  // `args` and `more` must begin with a comma when not empty, and so must `more_pads`, since each
  // is pasted after an earlier member or pad. The net and the first pad are given in lower case,
  // yet the expected paths name the pad as the board does, A.1.
  return json("{'args': {'net': 's', 'from': 'a.1', 'to': 'B.1', 'widthMm': 0.2, 'gridMm': 0.5" + args +
              "}, 'board': {'outline': [[0, 0], [20, 0], [20, 10], [0, 10]], 'nets': ['S', 'GND'], 'revision': 'r7', "
              "'pads': [" +
              kPads + more_pads + "]" + more + "}}");
}

/// "A.1, 3.0 5.0 F.Cu, B.1"
std::string path_text(const Json& answer) {
  std::vector<std::string> stops;
  for (const Json& stop : answer["routeNet"]["paths"][0].items()) {
    // A pad stop is written by its name alone. Two stops in a row at one place but on different
    // layers are a via.
    stops.push_back(stop.contains("pad")
                        ? stop["pad"].as_text()
                        : json_text(stop["x"]) + " " + json_text(stop["y"]) + " " + stop["layer"].as_text());
  }
  return join(stops, ", ");
}

std::string track(const char* net, const char* layer, double x0, double y0, double x1, double y1) {
  // std::to_string writes six decimals, so a random coordinate reaches the board rounded to a
  // millionth of a millimetre.
  return fill("{'net': '{}', 'layer': '{}', 'width': 0.2, 'start': {'x': {}, 'y': {}}, 'end': {'x': {}, 'y': {}}}",
              {net, layer, std::to_string(x0), std::to_string(y0), std::to_string(x1), std::to_string(y1)});
}

// The wall crosses the whole board at x = 10, so a route can pass it only on another layer. It
// must be defined before kPaths, which copies it during initialization.
const std::string kFrontWall = ", 'tracks': [" + track("GND", "F.Cu", 10, 0, 10, 10) + "]";
// The polygon has no kind and counts as a pour, which a route may cross. It ends at y = 8 and
// leaves 2 mm free up to the board's edge at y = 10.
const std::string kPourStrip =
    ", 'polygons': [{'net': 'GND', 'layer': 'F.Cu', 'points': [[9, 0], [11, 0], [11, 8], [9, 8]]}]";

struct PathCase {
  const char* name;
  std::string args, board, pads;
  const char* path;  // "" when there is none
};

// A via of size 1 at (10, 5) needs 0.5 + 0.2 clearance + 0.1 half width = 0.8 mm to the middle of
// the track. The grid row at 4.5 is too near, so the path drops to 4.0; the holes have the same
// radius and give the same path. Pad D.2 leaves exactly 0.2 mm to each neighbour at y = 7.0005,
// and rounding that to 7.0 or 7.001 would break the clearance on one side. D.1 lies 0.0004 mm
// beside A.1's x, too little for a stop of its own.
const PathCase kPaths[] = {
    {"nothing in the way", "", "", "", "A.1, B.1"},
    {"under a wall", "", kFrontWall, "", "A.1, 9.0 5.0 F.Cu, 9.0 5.0 B.Cu, 17.0 5.0 B.Cu, 17.0 5.0 F.Cu, B.1"},
    {"no way under the wall", ", 'layers': ['F.Cu', 'F.Cu']", kFrontWall, "", ""},
    {"round a via, with 45 degrees at its end", "",
     ", 'vias': [{'net': 'GND', 'position': {'x': 10, 'y': 5}, 'size': 1}]", "",
     "A.1, 9.0 5.0 F.Cu, 9.0 4.0 F.Cu, 11.0 4.0 F.Cu, 12.0 5.0 F.Cu, B.1"},
    {"round a hole that is larger than its pad", "", "",
     ", {'x': 10, 'y': 5, 'sizeX': 0, 'sizeY': 0, 'drill': 1, 'layer': '*.Cu', 'net': ''}",
     "A.1, 9.0 5.0 F.Cu, 9.0 4.0 F.Cu, 11.0 4.0 F.Cu, 12.0 5.0 F.Cu, B.1"},
    {"round the hole for a part's peg", "", ", 'holes': [{'ref': 'C', 'x': 10, 'y': 5, 'drill': 1}]", "",
     "A.1, 9.0 5.0 F.Cu, 9.0 4.0 F.Cu, 11.0 4.0 F.Cu, 12.0 5.0 F.Cu, B.1"},
    {"through a pour's hatching", ", 'layers': ['F.Cu']", ", 'tracks': [" + track("", "F.Cu", 10, 0, 10, 10) + "]", "",
     "A.1, B.1"},
    {"not through drawn copper of no net", ", 'layers': ['F.Cu']",
     ", 'tracks': [{'net': '', 'kind': 'copper', 'layer': 'F.Cu', 'start': {'x': 10}, 'end': {'x': 10, 'y': 10}}]", "",
     ""},
    {"between pads that leave no hair's room, off whole thousandths", ", 'from': 'D.2', 'layers': ['F.Cu']", "",
     ", {'ref': 'D', 'name': '1', 'net': 'GND', 'x': 5.0005, 'y': 6.6005, 'sizeX': 1, 'sizeY': 0.2, 'layer': 'F.Cu'}"
     ", {'ref': 'D', 'name': '2', 'net': 'S', 'x': 5.0005, 'y': 7.0005, 'sizeX': 1, 'sizeY': 0.2, 'layer': 'F.Cu'}"
     ", {'ref': 'D', 'name': '3', 'net': 'GND', 'x': 5.0005, 'y': 7.4005, 'sizeX': 1, 'sizeY': 0.2, 'layer': 'F.Cu'}",
     "D.2, 6.0 7.0005 F.Cu, 6.0 5.0 F.Cu, B.1"},
    {"without a step that is too short to draw", ", 'to': 'D.1'", "",
     ", {'ref': 'D', 'name': '1', 'net': 'S', 'x': 2.0004, 'y': 1, 'sizeX': 1, 'sizeY': 1, 'layer': 'F.Cu'}",
     "A.1, D.1"},
    {"round a slot in the board", "", ", 'outlineCutouts': [[[9.5, 4.5], [10.5, 4.5], [10.5, 10], [9.5, 10]]]", "",
     "A.1, 9.0 5.0 F.Cu, 9.0 4.0 F.Cu, 11.0 4.0 F.Cu, 12.0 5.0 F.Cu, B.1"},
};

TEST(plan_route, FindsAPath) {
  for (const PathCase& c : kPaths) {
    const Json answer = run("plan_route", route_input(c.args, c.board, c.pads));
    EXPECT_EQ(path_text(answer), c.path) << c.name;
  }
}

// Takes the board's own vias by value and adds the planned ones, then compares each pair once.
// With fewer than two vias it returns kFarAway, which would pass a lower bound, so the callers
// check the number of vias first.
double least_via_gap(const Json& answer, std::vector<Point> vias) {
  for (const Json& at : answer["viaAt"].items()) vias.push_back({at[0].as_double(), at[1].as_double()});
  double least = kFarAway;
  for (std::size_t i = 0; i < vias.size(); ++i) {
    for (std::size_t k = 0; k < i; ++k) least = std::min(least, distance(vias[i], vias[k]));
  }
  return least;
}

// All on one net, so that copper may touch; drills must not.
TEST(plan_route, KeepsItsViasApart) {
  // Free vias, a fine grid and a strip only 0.1 mm wide all favour a hop with its two vias as
  // close as possible, so the distance between them is what limits the route.
  const std::string narrow =
      ", 'polygons': [{'net': 'GND', 'layer': 'F.Cu', 'points': [[9.9, 0], [10, 0], [10, 10], [9.9, 10]]}]";
  const Json hop = run("plan_route", route_input(", 'gridMm': 0.1, 'viaCost': 0, 'avoidPours': true", narrow));
  EXPECT_EQ(hop["vias"].as_int(), 2);
  EXPECT_GE(least_via_gap(hop, {}), 0.8 - 1e-9);

  // The net's own via stands at (9, 5), the very place where the route under this wall otherwise
  // puts its first via.
  const std::string own_via = ", 'vias': [{'net': 'S', 'position': {'x': 9, 'y': 5}, 'size': 0.6}]";
  const Json beside = run("plan_route", route_input("", kFrontWall + own_via));
  EXPECT_EQ(beside["vias"].as_int(), 2);
  EXPECT_GE(least_via_gap(beside, {{9, 5}}), 0.8 - 1e-9);
}

TEST(plan_route, KeepsTheDistanceOfEachPair) {
  // The two vias reach to y = 4.6 and 5.4, and a wire along y = 5 covers 4.9 to 5.1, which leaves
  // 0.3 mm on each side. That satisfies the 0.25 for wire to via; the 0.5 is meant for vias
  // between themselves and must not close the gate.
  const std::string gate =
      ", 'vias': [{'net': 'GND', 'position': {'x': 10, 'y': 4.4}, 'size': 0.4},"
      "           {'net': 'GND', 'position': {'x': 10, 'y': 5.6}, 'size': 0.4}]";
  Json input = route_input(", 'layers': ['F.Cu']", gate);
  input.set("rules", json("{'rules': [{'kind': 'clearance', 'clearanceMm': 0.5, 'name': 'via to via'}],"
                          " 'clearances': [{'between': ['wire', 'via'], 'mm': 0.25},"
                          "                {'between': ['via', 'via'], 'mm': 0.5}]}"));
  EXPECT_EQ(path_text(run("plan_route", input)), "A.1, B.1");
  // Now 0.4 is asked for and only 0.3 is there, so the straight path must go.
  input.member("args").set("clearanceMm", 0.4);
  EXPECT_NE(path_text(run("plan_route", input)), "A.1, B.1") << "the caller asks for more";
}

TEST(plan_route, KnowsTheRingsThatItsViasGetInside) {
  const std::string strip =  // up to y = 6 inside the board
      ", 'polygons': [{'net': 'GND', 'kind': 'copper', 'layer': 'In1.Cu', 'points': [[0, 5.8], [20, 5.8], [20, 6], [0, "
      "6]]}]";
  // The front wall forces the route through two vias, whose rings on the inner layer then have to
  // clear the strip.
  Json input = route_input("", kFrontWall + strip);
  const double radius = 0.65;  // a hole of 0.3 mm with 0.5 mm around it
  input.set("rules", json("{'viaRings': {'inner': {'ratio': 0, 'leastMm': 0.5, 'mostMm': 0.5}}}"));
  const Json answer = run("plan_route", input);
  EXPECT_EQ(answer["vias"].as_int(), 2);
  for (const Json& at : answer["viaAt"].items())
    EXPECT_GE(std::abs(at[1].as_double() - 5.9) - 0.1 - radius, 0.2 - 1e-9) << json_text(at);
}

TEST(plan_route, PassesAPadInsideTheBoardWhereItIsASmallRing) {
  // The pad is centred on y = 2.2: half of 7 reaches 5.7, but half of 1.5 on In1.Cu reaches only
  // 2.95. A track along y = 5 is therefore blocked on the front and free inside. The via has to
  // stay farther off, at x = 8.5, because it also meets the large front copper, whose side is near
  // x = 9.2.
  const std::string pad =  // up to y = 5.7 outside, and to 2.95 inside
      ", {'ref': 'J', 'name': '1', 'net': 'GND', 'x': 10, 'y': 2.2, 'layer': '*.Cu', 'drill': 1, 'sizeX': 1.6, "
      "'sizeY': 7, 'shape': 'round', 'innerSizes': {'In1.Cu': 1.5}}";
  EXPECT_EQ(path_text(run("plan_route", route_input(", 'layers': ['F.Cu', 'In1.Cu']", kFrontWall, pad))),
            "A.1, 8.5 5.0 F.Cu, 8.5 5.0 In1.Cu, 17.0 5.0 In1.Cu, 17.0 5.0 F.Cu, B.1");
}

/// The copper of a planned route: tracks and, on every layer, vias.
struct PlannedCopper {
  Point a, b;
  double half_width;
  std::string layer;  // "" for a via
};

// Turns the stops into segments that can be measured. Pad stops carry no coordinates, so the ends
// (2, 5) and (18, 5) are written in here, and the function fits only routes from A.1 to B.1 of
// route_input.
std::vector<PlannedCopper> planned_copper(const Json& answer) {
  const Json& plan = answer["routeNet"];
  const Json::Array& stops = plan["paths"][0].items();
  std::vector<PlannedCopper> copper;
  Point at{2, 5};
  std::string layer = plan["layer"].as_text();
  for (std::size_t i = 1; i + 1 < stops.size(); ++i) {
    const Point to{stops[i]["x"].as_double(), stops[i]["y"].as_double()};
    // A change of layer marks a via. Its stop repeats the place of the one before, so the segment
    // shrinks to a point, and half the via's size serves as its radius.
    const bool is_via = stops[i]["layer"].as_text() != layer;
    layer = stops[i]["layer"].as_text();
    copper.push_back({at, to, plan[is_via ? "viaSize" : "width"].as_double() / 2, is_via ? "" : layer});
    at = to;
  }
  // The last stretch to B.1 is added here, since the loop leaves out both pad stops.
  copper.push_back({at, {18, 5}, plan["width"].as_double() / 2, layer});
  return copper;
}

TEST(plan_route, KeepsClearOfOtherNets) {
  // The seed is fixed, but the standard leaves the distribution's algorithm to the library, so
  // boards may differ between platforms. The checks therefore hold for whatever boards come out
  // and expect no particular paths.
  std::mt19937 random(5);
  const auto any = [&](double from, double to) { return std::uniform_real_distribution<double>(from, to)(random); };
  int found = 0;
  for (int board_number = 0; board_number < 40; ++board_number) {
    std::vector<std::string> tracks;
    for (int i = 0; i < 30; ++i) {
      const double x = any(3, 17), y = any(0, 10);
      tracks.push_back(track("GND", i % 2 ? "F.Cu" : "B.Cu", x, y, x + any(-2, 2), y + any(-2, 2)));
    }
    const Json input = route_input(", 'gridMm': 0.2", ", 'tracks': [" + join(tracks, ", ") + "]");
    const Json answer = run("plan_route", input);
    // Random tracks may cover a pad or close every way, so a board without a route is skipped, not
    // failed.
    if (!answer["found"].is_true()) continue;
    ++found;
    const BoardModel board = read_board(input["board"]);
    for (const PlannedCopper& planned : planned_copper(answer)) {
      for (const Track& other : board.tracks) {
        // A via has no layer here and is held against the tracks of both sides.
        if (!planned.layer.empty() && planned.layer != board.layer(other)) continue;
        // The distance runs between centre lines; taking off half the planned width and 0.1, half
        // of the other track's 0.2, leaves the gap between the edges.
        const double gap = segment_distance(planned.a, planned.b, other.start, other.end) - planned.half_width - 0.1;
        ASSERT_GE(gap, 0.2 - 1e-9) << json_text(answer["routeNet"]) << "\n" << json_text(*other.json);
      }
    }
  }
  // Without this the test would pass even if no route were ever found, as every board would be
  // skipped.
  EXPECT_GT(found, 10);
}

struct PourCase {
  const char* name;
  std::string args;
  const char* path;
  const char* crossed;
  const char* reason;  // the start of it
};

// Round the strip, the path uses the row at y = 8.5, between the pour's end at 8 and the board's
// edge at 10. With an edge clearance of 1.5 and half a width of 0.1 the middle may not go above
// 8.4, so that row is lost and the one at 8.0 lies on the pour's end. When no route is found,
// crossesPours is null and not an empty list.
const PourCase kPours[] = {
    {"through the pour", "", "A.1, B.1", "[{'net':'GND','layer':'F.Cu'}]", ""},
    {"round it where there is a way", ", 'avoidPours': ['gnd'], 'allowVias': false",
     "A.1, 8.5 5.0 F.Cu, 8.5 8.5 F.Cu, 11.5 8.5 F.Cu, 15.0 5.0 F.Cu, B.1", "[]", ""},
    {"a list of other nets", ", 'avoidPours': ['VCC']", "A.1, B.1", "[{'net':'GND','layer':'F.Cu'}]", ""},
    {"no way round", ", 'avoidPours': true, 'allowVias': false, 'edgeClearanceMm': 1.5", "", "null",
     "no path keeps out of the avoided pours"},
};

TEST(plan_route, GoesThroughPoursUnlessToldNotTo) {
  for (const PourCase& c : kPours) {
    SCOPED_TRACE(c.name);
    const Json answer = run("plan_route", route_input(c.args, kPourStrip));
    EXPECT_EQ(path_text(answer), c.path);
    EXPECT_EQ(json_text(answer["crossesPours"]), json_text(json(c.crossed)));
    // An empty expected reason matches whatever the answer holds, so the cases with a path leave
    // the reason unchecked.
    EXPECT_TRUE(answer["reason"].as_text().starts_with(c.reason)) << answer["reason"];
    // Only when avoiding the pours leaves no path must the answer say that a route exists without
    // that demand.
    EXPECT_EQ(answer["withoutAvoid"]["found"].is_true(), *c.path == 0);
  }
}

// Two kinds of refusal are kept apart: bad input fails with a code and an error text, while a
// valid request that has no route does not count as failed and explains itself in the reason.
struct RefusalCase {
  std::string args;  // in place of the usual ones
  const char* code;  // "": no failure, but no route either
  const char* text;
};

// Messages repeat pads and nets as the caller wrote them, hence c.1 and s in lower case. The grid
// value 0.049 lies just under the least one allowed.
const RefusalCase kRefusals[] = {
    {"'net': null", "bad_args", "net is required"},
    {"'net': 'CLK'", "no_such_net", "CLK is not a net on this board"},
    {"'to': null", "bad_args", "to is a pad as Ref.Pad (U1.3)"},
    {"'to': 'B.9'", "no_such_pad", "B.9 is not a pad on this board"},
    {"'to': 'a.1'", "bad_args", "from and to are the same pad"},
    {"'from': 'c.1'", "", "c.1 is on GND, not s"},
    {"'from': 'C.3'", "", "C.3 is on no net, not s"},
    {"'layers': [7]", "bad_args", "layers are copper layers by name: ['F.Cu', 'In1.Cu', 'B.Cu']"},
    {"'layers': ['*.Cu']", "bad_args", "layers are copper layers by name: ['F.Cu', 'In1.Cu', 'B.Cu']"},
    {"'layers': ['B.Cu']", "", "a pad is on no layer the route may use: add its layer to layers"},
    {"'to': 'C.2', 'allowVias': false", "", "the pads share no layer and allowVias is false"},
    {"'widthMm': -1", "bad_args", "widthMm must be above 0"},
    {"'viaDrillMm': 0", "bad_args", "viaDrillMm must be above 0"},
    {"'viaSizeMm': 0.3", "bad_args", "viaDrillMm must be smaller than viaSizeMm"},
    {"'gridMm': 0.049", "bad_args", "gridMm is 0.05 to 5"},
    {"'maxNodes': 3", "", "no path within the search limit (maxNodes): try a coarser gridMm or a higher maxNodes"},
};

TEST(plan_route, SaysWhyThereIsNoRoute) {
  for (const RefusalCase& c : kRefusals) {
    Json input = route_input("");
    const Json args = json("{" + c.args + "}");
    // Members are set one by one so that each replaces the usual argument of that name and the
    // others stay valid; thus only the named fault can cause the refusal.
    for (const auto& [key, value] : args.members()) input.member("args").set(key, value);
    const Json answer = run("plan_route", input);
    EXPECT_EQ(answer["success"].is_false(), *c.code != 0) << c.args;
    EXPECT_EQ(answer["errorCode"].as_text(), c.code);
    // Double quotes are turned into single ones so that the table can hold the texts without
    // escapes.
    EXPECT_EQ(replace_all((*c.code ? answer["error"] : answer["reason"]).as_text(), "\"", "'"), c.text);
  }
}

TEST(plan_route, TakesItsSizesFromTheRules) {
  // The arguments give no width or via sizes, so these must come from the rules. The clearance of
  // 0.1 is below the rule's 0.15, and the larger one counts: a caller can raise the clearance but
  // not lower it.
  Json input = json(
      "{'args': {'net': 'S', 'from': 'A.1', 'to': 'B.1', 'clearanceMm': 0.1}, 'rules': ["
      "{'kind': 'Width', 'preferredMm': 0.15}, {'kind': 'via', 'sizeMm': 0.5, 'drillMm': 0.2}, "
      "{'kind': 'clearance', 'clearanceMm': 0.15}]}");
  // Only the board is taken over, as the usual arguments contain a widthMm that would take the
  // place of the rule's width.
  input.set("board", route_input("")["board"]);
  const Json answer = run("plan_route", input);
  EXPECT_EQ(json_text(answer["routeNet"]),
            json_text(json("{'net': 'S', 'layer': 'F.Cu', 'width': 0.15, 'viaSize': 0.5, 'viaDrill': 0.2, "
                           "'paths': [[{'pad': 'A.1'}, {'pad': 'B.1'}]]}")));
  EXPECT_EQ(answer["planner"]["clearanceMm"].as_double(), 0.15);
  EXPECT_EQ(answer["planner"]["widthFrom"].as_text(), "the board's width rule");
  EXPECT_EQ(answer["planner"]["viaFrom"].as_text(), "the board's via rule");
  EXPECT_EQ(answer["revision"].as_text(), "r7");

  // The class width of 0.33 must win over the general rule of 0.15, which is still present. The
  // class names a drill but no via size, and that alone makes it the stated source of the via.
  input.set("rules", json("{'rules': [{'kind': 'Width', 'preferredMm': 0.15}], 'classes': [{'nets': ['S'], 'widthMm': "
                          "0.33, 'drillMm': 0.4}]}"));
  const Json of_class = run("plan_route", input);
  EXPECT_EQ(of_class["routeNet"]["width"], Json(0.33));
  EXPECT_EQ(of_class["planner"]["widthFrom"].as_text(), "its net class");
  EXPECT_EQ(of_class["routeNet"]["viaDrill"], Json(0.4));
  EXPECT_EQ(of_class["planner"]["viaFrom"].as_text(), "its net class");
}

}  // namespace
}  // namespace eda
