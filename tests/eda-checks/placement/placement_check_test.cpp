/*
 * Runs the placement_check tool on small boards written as JSON, with find_space and estimate_cost
 * beside it where they must agree on where a part is. board_with makes the board; a test then adds
 * args, drawnBodies on the board or bodies beside it, and hands the whole input to run. Answers
 * are mostly compared as text, so the order of keys and the form of numbers count too. Where no
 * marginMm is passed, an overlap of 1.2 mm is a 1 mm pad grown by 0.1 mm on each side.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// A 20 x 20 board with these pads, each 1 x 1 mm and a part of its own unless it says otherwise.
Json board_with(const std::string& pads, const std::string& components = "") {
  // Both lists are pasted in as text, so callers pass the items with commas between them and
  // without brackets. The outline runs from 0 to 20 on both axes, which makes a coordinate near 0
  // or 20 an edge case in the tests below.
  Json input = json("{'board': {'outline': [[0, 0], [20, 0], [20, 20], [0, 20]], 'pads': [" + pads +
                    "], 'components': [" + components + "]}}");
  // Missing sizes are filled in one by one: a pad that gives only sizeX 3 becomes 3 x 1 mm. The
  // pads are changed in place, inside the input that is returned.
  for (Json& pad : input.member("board").member("pads").mutable_items()) {
    for (const char* size : {"sizeX", "sizeY"}) {
      if (!pad.contains(size)) pad.set(size, 1);
    }
  }
  return input;
}

// Each expected text is a complete list of the answer, so an entry too many fails just as a
// missing one does.
struct FindingCase {
  const char* name;
  const char* pads;
  // overlapMm is the smaller of the overlaps along x and y: in the first row they are 0.125 along
  // x and 1.0 along y.
  const char* overlaps;
  const char* edge;
  const char* holes;
  // Distance from the box round a part's pads to the edge, negative where the pads reach past it.
  // An entry here alone leaves ok true.
  const char* near;
  bool ok;
};

const FindingCase kFindings[] = {
    {"closer than twice the margin", "{'ref': 'R1', 'x': 5, 'y': 5}, {'ref': 'R2', 'x': 6.125, 'y': 5.25}",
     "[{parts:[R1,R2],side:top,overlapMm:0.125}]", "[]", "[]", "[]", false},
    {"exactly twice the margin apart", "{'ref': 'R1', 'x': 5, 'y': 5}, {'ref': 'R2', 'x': 6.25, 'y': 5}", "[]", "[]",
     "[]", "[]", true},
    {"up to rounding", "{'ref': 'R1', 'x': 5, 'y': 5}, {'ref': 'R2', 'x': 6.2499999, 'y': 5}", "[]", "[]", "[]", "[]",
     true},
    {"copper drawn round a pad",
     "{'ref': 'L1', 'x': 5, 'y': 5, 'copperPoints': [[4, 4], [8, 4], [8, 6], [4, 6]]}, {'ref': 'R2', 'x': 8.5, 'y': 5}",
     "[{parts:[L1,R2],side:top,overlapMm:0.25}]", "[]", "[]", "[]", false},
    {"another side", "{'ref': 'R1', 'x': 5, 'y': 5}, {'ref': 'B1', 'x': 5, 'y': 5}", "[]", "[]", "[]", "[]", true},
    {"off the board, though its pad reaches in", "{'ref': 'R1', 'x': -0.25, 'y': 5}", "[]",
     "[{ref:R1,where:off the board}]", "[]", "[]", false},
    {"half on the board, where its hole does not count",
     "{'ref': 'R1', 'x': -1, 'y': 5}, {'ref': 'R1', 'x': 1, 'y': 5}, {'x': 1, 'y': 5, 'drill': 1}", "[]",
     "[{ref:R1,where:over the board edge}]", "[]", "[]", false},
    {"a screw head lands on it; a drilled pad of a part is no hole",
     "{'ref': 'R1', 'x': 5, 'y': 5}, {'ref': '', 'x': 6.5, 'y': 5, 'sizeX': 3, 'drill': 1}, {'ref': 'J1', 'x': 9, 'y': "
     "5, 'drill': 1}",
     "[]", "[]", "[{ref:R1,hole:[6.5,5.0]}]", "[]", false},
    {"the same where the hole is wider than its pad, and a pad without a hole",
     "{'ref': 'R1', 'x': 5, 'y': 5}, {'x': 7, 'y': 5, 'drill': 3.2}, {'x': 5, 'y': 5, 'drill': 0}", "[]", "[]",
     "[{ref:R1,hole:[7.0,5.0]}]", "[]", false},
    {"castellated pads on each side",
     "{'ref': 'J1', 'x': 0, 'y': 5}, {'ref': 'J1', 'x': 20, 'y': 5}, {'ref': 'J1', 'x': 5, 'y': 0}, {'ref': 'J1', 'x': "
     "5, 'y': 20}",
     "[]", "[]", "[]", "[{ref:J1,padToEdgeMm:-0.5}]", true},
    {"close to the edge is no fault", "{'ref': 'R1', 'x': 0.75, 'y': 5}, {'ref': 'R2', 'x': 0.25, 'y': 9}", "[]", "[]",
     "[]", "[{ref:R1,padToEdgeMm:0.25},{ref:R2,padToEdgeMm:-0.25}]", true},
};

TEST(placement_check, FindsOverlapsEdgesAndHoles) {
  for (const FindingCase& c : kFindings) {
    SCOPED_TRACE(c.name);
    // B1 is on the bottom in every row, but only the row about another side gives it a pad.
    Json input = board_with(c.pads, "{'ref': 'B1', 'side': 'bottom'}");
    input.set("args", json("{'marginMm': 0.125}"));
    const Json answer = run("placement_check", input);
    EXPECT_EQ(plain(answer["courtyardOverlaps"]), c.overlaps);
    EXPECT_EQ(plain(answer["offOrOverEdge"]), c.edge);
    EXPECT_EQ(plain(answer["onMountingHoles"]), c.holes);
    EXPECT_EQ(plain(answer["nearEdge"]), c.near);
    EXPECT_EQ(answer["ok"].as_bool(), c.ok);
    // The margins of two parts may overlap while the parts don't: in the first row the pads are
    // still 0.125 mm apart. That is a courtyard overlap and no collision.
    EXPECT_EQ(plain(answer["collisions"]), "[]") << "nothing of it meets";
    EXPECT_FALSE(answer.contains("stacked"));
    EXPECT_TRUE(answer["bodiesUsed"].is_false());
  }
}

// Collisions go by drawn bodies where there are some and by the box round the pads otherwise,
// while courtyards and find_space keep to the box round all pads here.
TEST(placement_check, APartIsWhereItsPadsAndItsBodyAre) {
  // J1 has two rows of pins 10 mm apart, and R1 lies between them.
  const char* kRow = "[[1, 1], [3, 1], [3, 9], [1, 9]]";
  // Spans both rows and the space between them, so it holds R1 at x = 7.
  const char* kRoom = "[[0, 0], [14, 0], [14, 10], [0, 10]]";
  const struct {
    const char* name;
    std::string bodies;
    const char* collisions;
  } kCases[] = {
      {"rows with a body each", fill("{'ref': 'J1', 'points': {}}", {kRow}), "[]"},
      {"one body over both", fill("{'ref': 'J1', 'points': {}}", {kRoom}), "[{parts:[J1,R1],side:top,overlapMm:1.2}]"},
      {"a row round the other part", fill("{'ref': 'J1', 'points': {}}, {'ref': 'R1', 'points': {}}", {kRow, kRow}),
       "[{parts:[J1,R1],side:top,overlapMm:1.2}]"},
      {"nothing drawn: between its pads", "", "[{parts:[J1,R1],side:top,overlapMm:1.2}]"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    Json input =
        board_with("{'ref': 'J1', 'x': 2, 'y': 5}, {'ref': 'J1', 'x': 12, 'y': 5}, {'ref': 'R1', 'x': 7, 'y': 5}");
    input.member("board").set("drawnBodies", json("[" + c.bodies + "]"));
    const Json answer = run("placement_check", input);
    EXPECT_EQ(plain(answer["collisions"]), c.collisions);
    // The same in all four cases: the pads of J1 span x from 1.5 to 12.5, and R1 lies within that
    // whatever is drawn.
    EXPECT_EQ(plain(answer["courtyardOverlaps"]), "[{parts:[J1,R1],side:top,overlapMm:1.2}]") << "by their boxes";
    // The spot lies between the rows. Even 0.5 mm higher, the 0.5 mm square would start at y =
    // 5.25, still below the top of J1's pads at 5.5, so the search radius offers no way out.
    input.set("args", json("{'at': {'x': 4.5, 'y': 5}, 'sizeMm': [0.5, 0.5], 'radiusMm': 0.5}"));
    EXPECT_EQ(run("find_space", input)["errorCode"], Json("no_space")) << "the box round all pads is taken";
  }
}

TEST(placement_check, ADrawnBodyReachesBeyondItsPads) {
  // A screw terminal's body, 4 mm deep, and the capacitor that stands in it.
  Json input = board_with("{'ref': 'J1', 'x': 5, 'y': 5}, {'ref': 'C1', 'x': 5, 'y': 8}");
  input.member("board").set("drawnBodies", json("[{'ref': 'J1', 'points': [[3, 4], [7, 4], [7, 10], [3, 10]]}]"));
  const Json answer = run("placement_check", input);
  // C1 spans y from 7.5 to 8.5, wholly inside the body that ends at 10, so the overlap is the full
  // 1 mm of its pad, without a margin.
  EXPECT_EQ(plain(answer["collisions"]), "[{parts:[C1,J1],side:top,overlapMm:1.0}]");
  EXPECT_EQ(plain(answer["courtyardOverlaps"]), "[]") << "that goes by pads";
  // The collision is listed but doesn't turn ok false.
  EXPECT_TRUE(answer["ok"].is_true());
  // With a part named, find_space takes its size from the drawn body, 4 x 6 mm, and not from the 1
  // mm pad.
  input.set("args", json("{'part': 'J1', 'near': 'C1', 'count': 1}"));
  EXPECT_EQ(plain(run("find_space", input)["sizeMm"]), "[4.0,6.0]");
}

// R1 to R3 are all the other parts of this board, and the box of J1 holds them all. Such a box is
// taken as the area round which the others are placed, so it neither collides nor takes up space.
// The single part between the rows two tests earlier is still reported.
TEST(placement_check, ABoxThatHoldsHalfOfTheOtherPartsIsNobodysBody) {
  const std::string rows = "{'ref': 'J1', 'x': 2, 'y': 5}, {'ref': 'J1', 'x': 12, 'y': 5}, ";
  // The first body is empty text, which leaves drawnBodies an empty list; the second draws the box
  // explicitly. Both must end the same.
  for (const std::string body : {"", "{'ref': 'J1', 'points': [[0, 0], [14, 0], [14, 10], [0, 10]]}"}) {
    Json input = board_with(
        rows + "{'ref': 'R1', 'x': 5, 'y': 5}, {'ref': 'R2', 'x': 7, 'y': 5}, {'ref': 'R3', 'x': 9, 'y': 5}");
    input.member("board").set("drawnBodies", json("[" + body + "]"));
    EXPECT_EQ(plain(run("placement_check", input)["collisions"]), "[]") << body;
    // At y = 7.5 the spot is clear of every pad, which end at 5.5, but inside the drawn box that
    // reaches to 10. It is free only because that box is ignored.
    input.set("args", json("{'at': {'x': 7, 'y': 7.5}, 'sizeMm': [0.5, 0.5], 'radiusMm': 0.5}"));
    EXPECT_TRUE(run("find_space", input)["success"].is_true()) << body;
  }
}

// The drilled pad lies in the middle of U1's own 3 x 3 mm pad. It must count neither as a lead
// that C1 on the other side stands on nor as a joint to solder in the cost estimate.
TEST(placement_check, HolesThatTakeTheHeatOfAChipHoldNoLeads) {
  const Json input = board_with(
      "{'ref': 'C1', 'x': 5, 'y': 5}, {'ref': 'U1', 'x': 5, 'y': 5, 'sizeX': 3, 'sizeY': 3}, {'ref': 'U1', 'x': 5, "
      "'y': 5, 'drill': 0.3}",
      "{'ref': 'C1', 'side': 'bottom'}, {'ref': 'U1', 'side': 'top'}");
  EXPECT_EQ(plain(run("placement_check", input)["onLeads"]), "[]");
  EXPECT_EQ(plain(run("estimate_cost", input)["board"]["thtJoints"]), "0");
}

TEST(placement_check, FindsPartsThatStandOnLeadsFromTheOtherSide) {
  // The part that stands on the lead comes first, then the owner of the lead. The lead at x = 5
  // lies between the pads of U1 at 2 and 8, so the box between the pads counts, not just the pads.
  const char* kOnLead = "[{parts:[U1,J1],side:bottom,leadOf:J1,at:[5.0,5.0]}]";
  // Heights decide once bodies are known. A lead that comes 1.4 mm out of the far side runs into a
  // chip whose body reaches from the board to 1 mm, but ends short of one that starts at 2 mm.
  // Without bodies, a drilled pad under the part is enough to report it.
  const struct {
    const char *name, *bodies, *overlaps;
  } kCases[] = {
      {"without bodies", "null", kOnLead},
      {"the lead ends in the chip", "[{'ref': 'J1', 'z1': 8, 'leadsPastFarSideMm': 1.4}, {'ref': 'U1', 'z1': 1}]",
       kOnLead},
      {"the lead ends below it", "[{'ref': 'J1', 'leadsPastFarSideMm': 1.4}, {'ref': 'U1', 'z0': 2, 'z1': 3}]", "[]"},
      {"the lead ends in the board", "[{'ref': 'J1', 'leadsPastFarSideMm': 0}, {'ref': 'U1', 'z1': 1}]", "[]"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    Json input = board_with(
        "{'ref': 'U1', 'x': 2, 'y': 5}, {'ref': 'U1', 'x': 8, 'y': 5}, {'ref': 'J1', 'x': 5, 'y': 5, 'drill': 1}",
        "{'ref': 'U1', 'side': 'bottom'}, {'ref': 'J1', 'side': 'top'}");
    Json bodies = json(c.bodies);
    // Both bodies get the same area, x 1 to 9 and y 3 to 7, so that the rows differ in height
    // only. The side is set after the merge, because the merged text says top for both and U1
    // belongs on the bottom.
    for (Json& body : bodies.mutable_items())
      body.merge(json("{'x0': 1, 'x1': 9, 'y0': 3, 'y1': 7, 'side': 'top'}"))
          .set("side", body["ref"].as_text() == "U1" ? "bottom" : "top");
    // In the first row bodies is null and the member stays out of the input altogether.
    if (!bodies.is_null()) input.set("bodies", bodies);
    const Json answer = run("placement_check", input);
    EXPECT_EQ(plain(answer["onLeads"]), c.overlaps);
    EXPECT_EQ(plain(answer["courtyardOverlaps"]), "[]") << "they are on opposite sides";
  }
}

// TP1 lies between the pads of U1. Whether that is a fault depends on the body of U1: if it starts
// above the board, there is room beneath it.
TEST(placement_check, TellsStackedPartsFromOverlaps) {
  Json input =
      board_with("{'ref': 'TP1', 'x': 5, 'y': 5}, {'ref': 'U1', 'x': 2, 'y': 5}, {'ref': 'U1', 'x': 8, 'y': 5}");
  // An empty list of bodies tells nothing about heights, so the overlap stands.
  input.set("bodies", Json::array());
  EXPECT_EQ(plain(run("placement_check", input)["courtyardOverlaps"]), "[{parts:[TP1,U1],side:top,overlapMm:1.2}]");

  // This body starts 1 mm above the board. The same pair with the same 1.2 mm moves from
  // courtyardOverlaps to stacked and costs no points.
  input.set("bodies", json("[{'ref': 'U1', 'x0': 1, 'x1': 9, 'y0': 1, 'y1': 9, 'z0': 1, 'z1': 3}]"));
  const Json answer = run("placement_check", input);
  EXPECT_EQ(plain(answer["courtyardOverlaps"]), "[]");
  EXPECT_EQ(plain(answer["stacked"]), "[{parts:[TP1,U1],side:top,overlapMm:1.2}]");
  EXPECT_TRUE(answer["ok"].is_true());
  EXPECT_EQ(answer["score"].as_double(), 100);
}

// Two points enclose no area and count as no outline.
TEST(placement_check, NeedsAnOutline) {
  const Json answer = run("placement_check", json("{'board': {'outline': [[0, 0], [1, 1]]}}"));
  EXPECT_EQ(answer["errorCode"].as_text(), "no_outline");
}

struct ConnectorCase {
  const char* ref;
  const char* pattern;
  double x;
  bool reported;
};

// The pad's outer side counts, not its centre: at x = 3.5 a 1 mm pad begins 3 mm from the edge,
// which is still allowed. A connector is known by its ref, in either case of letters, or by its
// pattern: X1 counts with JST-PH and not with SOIC-8, and JP1 doesn't count although it starts
// with J.
const ConnectorCase kConnectors[] = {
    {"J1", "", 10, true},        {"J1", "", 3.5, false},  // exactly at the limit
    {"J1", "", 0.25, false},                              // reaches past the edge
    {"X1", "JST-PH", 10, true},  {"JP1", "", 10, false},  // a jumper
    {"X1", "SOIC-8", 10, false}, {"usb2", "", 10, true},
};

TEST(placement_score, ReportsConnectorsDeepInsideTheBoard) {
  for (const ConnectorCase& c : kConnectors) {
    SCOPED_TRACE(std::string(c.ref) + " " + c.pattern + " at " + std::to_string(c.x));
    const Json input = board_with(fill("{'ref': '{}', 'x': {}, 'y': 10}", {c.ref, std::to_string(c.x)}),
                                  fill("{'ref': '{}', 'pattern': '{}'}", {c.ref, c.pattern}));
    EXPECT_EQ(run("placement_check", input)["connectorsOffEdge"].size(), c.reported ? 1u : 0u);
  }
}

struct CapacitorCase {
  const char* name;
  const char* far_net;    // of the capacitor's pad that is not on ground
  const char* extra_pad;  // besides C1 at x = 5 and U1 with three pads at x = 10
  const char* found;
};

// The distance goes from the capacitor's supply pad at x = 5 to the pin of an IC on the same net:
// U1.2 at x = 10 gives 5.0. IC9 at x = 7 is only 2 mm away and settles it, but U9 in the same
// place has two pads and isn't taken for an IC. The added pads without a net or position are there
// just to raise the number of pads.
const CapacitorCase kCapacitors[] = {
    {"too far from its pin", "3V3", "", "[{ref:C1,net:3V3,nearestPin:U1.2,distanceMm:5.0}]"},
    {"another IC is near", "3V3", ", {'ref': 'IC9', 'net': '3V3', 'x': 7, 'y': 5}, {'ref': 'IC9'}, {'ref': 'IC9'}",
     "[]"},
    {"no IC: two pads only", "3V3", ", {'ref': 'U9', 'net': '3V3', 'x': 7, 'y': 5}, {'ref': 'U9'}",
     "[{ref:C1,net:3V3,nearestPin:U1.2,distanceMm:5.0}]"},
    {"a signal", "SDA", "", "[]"},
    {"both on ground", "GND", "", "[]"},
    {"three pads", "3V3", ", {'ref': 'C1'}", "[]"},
    {"a supply that reaches no IC", "5V", "", "[]"},
};

TEST(placement_score, ReportsDecouplingFarFromItsPin) {
  for (const CapacitorCase& c : kCapacitors) {
    SCOPED_TRACE(c.name);
    // The last placeholder follows the closing brace directly, so an extra pad has to bring its
    // own leading comma.
    const std::string pads = fill(
        "{'ref': 'C1', 'net': 'GND', 'x': 4, 'y': 5}, {'ref': 'C1', 'net': '{}', 'x': 5, 'y': 5},"
        "{'ref': 'U1', 'name': '1', 'net': 'SDA', 'x': 10, 'y': 4}, {'ref': 'U1', 'name': '2', 'net': '3V3', 'x': 10, "
        "'y': 5},"
        "{'ref': 'U1', 'name': '3', 'net': 'GND', 'x': 10, 'y': 6}{}",
        {c.far_net, c.extra_pad});
    EXPECT_EQ(plain(run("placement_check", board_with(pads))["decouplingFar"]), c.found);
  }
}

TEST(placement_score, WeighsWhatItFinds) {
  // Five parts on one spot overlap ten times, and one net spans 10 of the 28.28 mm diagonal.
  std::string pads;
  for (const char* ref : {"R1", "R2", "R3", "R4", "R5"}) pads += fill("{'ref': '{}', 'x': 5, 'y': 5}, ", {ref});
  // The net B has a single pad and adds no edge, so the mean is that of net A alone.
  const Json answer = run("placement_check", board_with(pads + "{'ref': 'R6', 'x': 5, 'y': 15, 'net': 'A'},"
                                                               "{'ref': 'R7', 'x': 15, 'y': 15, 'net': 'A'},"
                                                               "{'ref': 'R8', 'x': 15, 'y': 5, 'net': 'B'}"));
  const Json& deductions = answer["deductions"];
  ASSERT_EQ(deductions.size(), 5u);
  // Ten overlaps at 10 points each would be 100; the cap holds them at 40.
  EXPECT_EQ(plain(deductions[0]),
            "{rule:courtyard_overlap,count:10,points:40.0,perItem:10.0,cap:40.0,items:[],"
            "detail:same-side parts that overlap (courtyardOverlaps)}");
  EXPECT_EQ(deductions[1]["rule"].as_text(), "ratsnest_length");
  // The share is 10 / 28.284 = 0.3536. Between 10 % and 40 % the points rise evenly to 20: (0.3536
  // - 0.1) / 0.3 * 20 = 16.9.
  EXPECT_EQ(deductions[1]["points"].as_double(), 16.9);
  EXPECT_EQ(deductions[1]["detail"].as_text(),
            "mean ratsnest edge 10.00 mm is 35.4 % of the 28.3 mm board diagonal (0 points at 10 %, 20 at 40 %)");
  EXPECT_EQ(deductions[2]["rule"].as_text(), "outside_board") << "equal points keep the order of the rules";
  // 100 - 40 - 16.9 = 43.1, rounded to a whole number.
  EXPECT_EQ(answer["score"].as_double(), 43);
  EXPECT_EQ(answer["grade"].as_text(), "F");
  EXPECT_EQ(plain(answer["ratsnest"]), "{totalMm:10.0,edges:1,meanMm:10.0,boardDiagonalMm:28.284,share:0.354}");
}

}  // namespace
}  // namespace eda
