/*
 * Tests how components, pads and bodies are joined into parts by designator, how a part's box
 * follows when the part is moved and turned, and how bodies are compared in height and in plan.
 * Most tests build a CheckInput from JSON, take the board model from it and then derive parts or
 * bodies, in that order. Coordinates are in mm, and rotations in degrees.
 */
#include "eda-checks/base/parts.h"

#include "eda-checks/base/leads.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

TEST(build_part_map, GivesOnePartPerDesignator) {
  // Entries with an empty or missing designator make no part, and neither does X1, which has a pad
  // and a body but no component. That leaves C10 and C2.
  const Json value = json(
      "{'board': {'components': [{'ref': 'C10', 'x': 9}, {'ref': 'C2'}, {'ref': ''}, {},"
      "                          {'ref': 'C10', 'x': 1, 'side': 'bottom'}],"
      "           'pads': [{'ref': 'C10', 'name': 'a'}, {'ref': 'X1'}, {'ref': 'C10', 'name': 'b'}]},"
      " 'bodies': [{'ref': 'C2', 'x1': 1}, {'ref': 'X1', 'x1': 1}]}");
  const CheckInput input(value, kTestTime);
  const PartMap parts = build_part_map(engine_board(input), input);
  ASSERT_EQ(parts.size(), 2u);
  const PlacedPart& c10 = parts.begin()->second;
  EXPECT_EQ(parts.begin()->first, "C10") << "byte order";
  EXPECT_EQ(c10.pose.x, 1) << "the later record wins";
  EXPECT_TRUE(c10.bottom);
  EXPECT_EQ(c10.pads.size(), 2u);
  EXPECT_EQ(parts.at("C2").bodies.size(), 1u);
  // The map is ordered by exact bytes, so a lookup that ignores case needs find_part; at would
  // miss "c2".
  EXPECT_EQ(find_part(parts, "c2")->first, "C2");
  EXPECT_EQ(find_part(parts, "X1"), parts.end());
}

TEST(part_box_at, TurnsAndMovesPadsAndBodies) {
  // The part is turned by 90 and its pad stands 1 mm above the origin. The pad's own turn makes it
  // 0.5 wide and 1 high, so it reaches y = 11.5, beyond the body's 11.
  const Json value = json(
      "{'board': {'components': [{'ref': 'C1', 'x': 10, 'y': 10, 'rotation': 90}],"
      "           'pads': [{'ref': 'C1', 'x': 10, 'y': 11, 'sizeX': 1, 'sizeY': 0.5, 'rotation': 90}]},"
      " 'bodies': [{'ref': 'C1', 'x0': 9.5, 'y0': 9, 'x1': 10.5, 'y1': 11}]}");
  const CheckInput input(value, kTestTime);
  const PartMap parts = build_part_map(engine_board(input), input);
  const PlacedPart& part = parts.at("C1");
  const Box here = *part_box(part);
  EXPECT_NEAR(here.y1, 11.5, 1e-12);
  // Going from 90 to 0 turns everything clockwise: the pad offset (0, 1) becomes (1, 0), reaching
  // x = 1.5, and the body's 1 x 2 becomes 2 x 1, which gives -1 on the left and 0.5 at the top.
  const Box there = *part_box_at(part, {0, 0, 0});
  EXPECT_NEAR(there.x0, -1, 1e-12);
  EXPECT_NEAR(there.x1, 1.5, 1e-12) << "the pad stood above the origin and now lies right of it";
  EXPECT_NEAR(there.y1, 0.5, 1e-12);
  EXPECT_NEAR(pad_offset_at(part, *part.pads[0], 180).x, -1, 1e-12);
}

TEST(move_with_part, TurnsPartsOnTheBottomClockwise) {
  // EAGLE turns a part first and mirrors it then: the pad that lies left at MR0 stands above at MR90.
  const Json value = json(
      "{'board': {'components': [{'ref': 'C1', 'rotation': 0, 'side': 'bottom'}],"
      "           'pads': [{'ref': 'C1', 'x': -1, 'y': 0, 'sizeX': 1, 'sizeY': 0.5}]}}");
  const CheckInput input(value, kTestTime);
  const PartMap parts = build_part_map(engine_board(input), input);
  const PlacedPart& part = parts.at("C1");
  // Clockwise takes the offset (-1, 0) to (0, 1); turning it the way top parts turn would give y =
  // -1.
  EXPECT_NEAR(pad_offset_at(part, *part.pads[0], 90).y, 1, 1e-12);
}

struct StackCase {
  const char* name;
  const char* ref;  // a part with two pads 4 mm apart, around the middle of U1
  const char* bodies;
  bool stacked;
};

// U1's z0 is the clearance below its body. A part of height 1 just fits under a clearance of 1,
// and one of 1.5 doesn't. A test point needs no body of its own because it counts as flat, whereas
// a resistor without one has no known height. Bodies that don't overlap in plan pass at any
// height.
const StackCase kStacks[] = {
    {"a test point under a raised body", "TP1",
     "[{'ref': 'U1', 'x0': -9, 'x1': 9, 'y0': -9, 'y1': 9, 'z0': 1, 'z1': 3}]", true},
    {"the body sits on the board", "TP1", "[{'ref': 'U1', 'x0': -9, 'x1': 9, 'y0': -9, 'y1': 9, 'z0': 0, 'z1': 3}]",
     false},
    {"only test points count as flat", "R1", "[{'ref': 'U1', 'x0': -9, 'x1': 9, 'y0': -9, 'y1': 9, 'z0': 1, 'z1': 3}]",
     false},
    {"a low part under a raised one", "R1",
     "[{'ref': 'U1', 'x0': -9, 'x1': 9, 'y0': -9, 'y1': 9, 'z0': 1, 'z1': 3}, {'ref': 'R1', 'x0': -3, 'x1': 3, 'y0': "
     "-1, 'y1': 1, 'z1': 1}]",
     true},
    {"too high to go under it", "R1",
     "[{'ref': 'U1', 'x0': -9, 'x1': 9, 'y0': -9, 'y1': 9, 'z0': 1, 'z1': 3}, {'ref': 'R1', 'x0': -3, 'x1': 3, 'y0': "
     "-1, 'y1': 1, 'z1': 1.5}]",
     false},
    {"as high, but beside it", "R1",
     "[{'ref': 'U1', 'x0': 5, 'x1': 9, 'y0': -9, 'y1': 9, 'z0': 0, 'z1': 3}, {'ref': 'R1', 'x0': -3, 'x1': 3, 'y0': "
     "-1, 'y1': 1, 'z1': 3}]",
     true},
    {"without bodies nobody can tell", "TP1", "[]", false},
};

TEST(is_stacked_pair, ComparesHeights) {
  for (const StackCase& c : kStacks) {
    const Json value = json("{'board': {'pads': [{'ref': '" + std::string(c.ref) +
                            "', 'x': -2, 'sizeX': 1, 'sizeY': 1}, {'ref': '" + c.ref +
                            "', 'x': 2, 'sizeX': 1, 'sizeY': 1}, {'ref': 'U1', 'x': -8, 'sizeX': 1, 'sizeY': 1}, "
                            "{'ref': 'U1', 'x': 8, 'sizeX': 1, 'sizeY': 1}]},"
                            " 'bodies': " +
                            c.bodies + "}");
    const CheckInput input(value, kTestTime);
    const BoardModel& board = engine_board(input);
    const std::vector<PartBody> bodies = *read_bodies(input);
    const StackedParts parts(board, bodies);
    const NameId a = board.refs.find(c.ref), b = board.refs.find("U1");
    EXPECT_EQ(parts.is_stacked_pair(a, b, 0.1), c.stacked) << c.name;
    EXPECT_EQ(parts.is_stacked_pair(b, a, 0.1), c.stacked) << c.name << ", swapped";
    // The tested part's pads end at 2.5 and U1's begin at 7.5, which leaves 5 mm. A margin of 3 on
    // both sides needs 6, so the pair fails whatever the bodies say.
    EXPECT_FALSE(parts.is_stacked_pair(a, b, 3)) << c.name << ", pads within twice the margin";
  }
}

TEST(leads_past_board, ComeOutWhereThePadIsDrilled) {
  const Json board = json("{'pads': [{'ref': 'J1', 'x': 5, 'y': 5, 'drill': 1, 'holeAt': [6, 5]}]}");
  const std::vector<PartBody> leads = leads_past_board(read_board(board), {}, 1);
  ASSERT_EQ(leads.size(), 1u);
  // The lead follows the hole and not the pad centre: 6 - 0.5 = 5.5, where the pad centre would
  // give 4.5.
  EXPECT_EQ(leads[0].box.x0, 5.5);
}

TEST(body_plan_relation, SeesTurnedBodies) {
  const Json value = json(
      "{'bodies': [{'ref': 'A', 'cx': 0, 'cy': 0, 'w': 2, 'h': 2, 'rotation': 45}, {'ref': 'B', 'cx': 1.9, 'cy': 1.9, "
      "'w': 2, 'h': 2},"
      " {'ref': 'C', 'x0': 5, 'x1': 1, 'y1': 1}, {'ref': 'D', 'x0': 5, 'x1': 6, 'y1': 1}, {'ref': ''}]}");
  const auto bodies = *read_bodies(CheckInput(value, kTestTime));
  // The body without a designator is dropped. C stays although its x0 and x1 are given in reverse;
  // it spans 1 to 5.
  ASSERT_EQ(bodies.size(), 4u);
  const PlanRelation corner_to_edge = body_plan_relation(bodies[0], bodies[1]);
  EXPECT_FALSE(corner_to_edge.overlap) << "their bounds overlap, the turned square does not reach";
  // B's nearest corner (0.9, 0.9) is 0.9 * sqrt(2), about 1.27, from A's centre. A's turned edge
  // faces it at distance 1, which leaves about 0.27.
  EXPECT_NEAR(corner_to_edge.mm, 0.9 * std::sqrt(2) - 1, 1e-12);
  const PlanRelation touching = body_plan_relation(bodies[2], bodies[3]);
  // C ends at x = 5 where D begins, so the distance is 0 without an overlap.
  EXPECT_FALSE(touching.overlap);
  EXPECT_EQ(touching.mm, 0);
}

}  // namespace
}  // namespace eda
