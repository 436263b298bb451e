/*
 * Runs height_check on simple boxes and checks the heights it measures, the limits they break and
 * the boxes that run into each other. bodies_input turns a short list of boxes into an input;
 * tests that need leads or parts without a body add a board to it. A part may have several boxes,
 * and results are given per part, not per box. Heights count away from the board on either side,
 * so a bottom part has positive heights too.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// Bodies as {ref, x0, x1, z0, z1}, all 1 mm deep.
Json bodies_input(std::string_view bodies, std::string_view args = "{}") {
  Json input = json(fill("{'bodies': {'bodies': {}}}", {bodies}));
  // Giving the depth here lets the cases vary x and z alone. A y0 that is left out counts as 0, as
  // the rect [5.0,0.0,9.0,1.0] of J1 shows.
  for (Json& body : input.member("bodies").member("bodies").mutable_items()) body.set("y1", 1);
  input.set("args", json(args));
  return input;
}

// C1 has two boxes, and the higher one decides. Its 5.0004 is just above the limit of 5 used
// below, by less than the three decimals of an answer.
constexpr const char* kThree =
    "[{'ref': 'C1', 'x0': 0, 'x1': 1, 'z1': 2}, {'ref': 'C1', 'x0': 1, 'x1': 2, 'z1': 5.0004},"
    " {'ref': 'J1', 'x0': 5, 'x1': 9, 'z1': 8}, {'ref': 'B1', 'x0': 0, 'x1': 2, 'z1': 3, 'side': 'bottom'}]";

TEST(height_check, MeasuresPartsAgainstTheEnclosure) {
  const Json answer =
      run("height_check", bodies_input(kThree,
                                       "{'maxTopMm': 5, 'maxBottomMm': 2.5, 'limit': 1,"
                                       " 'regions': [{'rect': [6, 9, 3, 0], 'maxMm': 7.5, 'name': 'rib'},"
                                       "             {'rect': [1, 0, 3, 1], 'maxMm': '5'},"
                                       "             {'rect': [2, 0, 3, 1], 'maxMm': 0}]}"));
  EXPECT_EQ(plain(answer["heights"]), "[{ref:J1,side:top,heightMm:8.0,rect:[5.0,0.0,9.0,1.0]}]");
  EXPECT_EQ(answer["tallest"]["bottom"]["ref"].as_text(), "B1");
  EXPECT_EQ(plain(answer["overLimit"]),
            "[{ref:J1,side:top,heightMm:8.0,limitMm:5.0,overByMm:3.0},"
            "{ref:B1,side:bottom,heightMm:3.0,limitMm:2.5,overByMm:0.5}]")
      << "C1 is over by less than is told";
  // The corners of a rect may come in any order, and maxMm may be text. A region without a name is
  // called by its place in the list, counted from 1. The third region meets C1 just at the edge x
  // = 2, which is no hit.
  EXPECT_EQ(plain(answer["regionHits"]),
            "[{region:rib,ref:J1,heightMm:8.0,maxMm:7.5,overByMm:0.5},"
            "{region:region 2,ref:C1,heightMm:5.0,maxMm:5.0,overByMm:0.0}]");
  EXPECT_TRUE(answer["ok"].is_false());
}

// The expected lists of overlaps and of gaps for one set of boxes, checked with minGapMm 0.25.
struct CollisionCase {
  const char* name;
  const char* bodies;
  const char* collisions;
  const char* too_close;
};

// In the first case C1 reaches 0.25 and 0.5 into U1; the pair is listed once with the larger
// value, at the middle of that overlap, (3.5 + 4) / 2 = 3.75. Boxes that merely touch in z, lie on
// different sides or belong to one part don't collide.
const CollisionCase kCollisions[] = {
    {"the deepest overlap of two parts",
     "[{'ref': 'U1', 'x0': 0, 'x1': 4, 'z1': 1}, {'ref': 'C1', 'x0': 3.75, 'x1': 5, 'z1': 1},"
     " {'ref': 'C1', 'x0': 3.5, 'x1': 5, 'z1': 1}]",
     "[{parts:[C1,U1],overlapMm:0.5,at:[3.75,0.5]}]", "[]"},
    {"an overlap counts before a gap",
     "[{'ref': 'U1', 'x0': 0, 'x1': 4, 'z1': 1}, {'ref': 'C1', 'x0': 3.75, 'x1': 5, 'z1': 1},"
     " {'ref': 'C1', 'x0': 4.125, 'x1': 5, 'z1': 1}]",
     "[{parts:[C1,U1],overlapMm:0.25,at:[3.875,0.5]}]", "[]"},
    {"too close", "[{'ref': 'U1', 'x0': 0, 'x1': 4, 'z1': 1}, {'ref': 'C1', 'x0': 4.125, 'x1': 5, 'z1': 1}]", "[]",
     "[{parts:[C1,U1],gapMm:0.125,at:[4.063,0.5]}]"},
    {"one above the other", "[{'ref': 'U1', 'x1': 4, 'z0': 1, 'z1': 2}, {'ref': 'C1', 'x1': 4, 'z1': 1}]", "[]", "[]"},
    {"on two sides", "[{'ref': 'U1', 'x1': 4, 'z1': 2}, {'ref': 'C1', 'x1': 4, 'z1': 1, 'side': 'bottom'}]", "[]",
     "[]"},
    {"bodies of one part", "[{'ref': 'U1', 'x1': 4, 'z1': 2}, {'ref': 'U1', 'x1': 4, 'z1': 1}]", "[]", "[]"},
};

TEST(height_check, FindsBodiesThatCollide) {
  for (const CollisionCase& c : kCollisions) {
    SCOPED_TRACE(c.name);
    const Json answer = run("height_check", bodies_input(c.bodies, "{'minGapMm': 0.25}"));
    EXPECT_EQ(plain(answer["collisions"]), c.collisions);
    EXPECT_EQ(plain(answer["tooClose"]), c.too_close);
  }
}

TEST(height_check, LeadsReachTheOtherSide) {
  Json input = bodies_input(
      "[{'ref': 'J1', 'x1': 9, 'z1': 8.5, 'leadsPastFarSideMm': 1.4},"
      " {'ref': 'U1', 'x0': 4, 'x1': 6, 'z1': 1, 'side': 'bottom'}]",
      "{'maxBottomMm': 1.2, 'regions': [{'rect': [0, 0, 9, 9], 'maxMm': 1.3, 'side': 'bottom'}]}");
  // The drilled pads tell where the leads come through. The one at x = 5 covers 4.5 to 5.5 and
  // lies within U1, so the overlap is 1.0; the one at x = 2 misses it.
  input.set("board",
            json("{'components': [{'ref': 'J1', 'side': 'top'}, {'ref': 'U1', 'side': 'bottom'}], 'pads':"
                 " [{'ref': 'J1', 'x': 2, 'y': 0.5, 'drill': 1}, {'ref': 'J1', 'x': 5, 'y': 0.5, 'drill': 1}]}"));
  const Json answer = run("height_check", input);
  EXPECT_EQ(answer["parts"], Json(2));
  EXPECT_EQ(answer["tallest"]["bottom"]["ref"], Json("U1")) << "leads are no part";
  // The leads count against the bottom limit although J1 stands on top: 1.4 - 1.2 = 0.2. U1 is 1
  // high and stays below it.
  EXPECT_EQ(plain(answer["overLimit"]), "[{ref:J1,side:bottom,heightMm:1.4,limitMm:1.2,overByMm:0.2}]");
  EXPECT_EQ(plain(answer["regionHits"]), "[{region:region 1,ref:J1,heightMm:1.4,maxMm:1.3,overByMm:0.1}]");
  // A body standing on leads is kept apart from the collisions between bodies.
  EXPECT_EQ(plain(answer["onLeads"]), "[{parts:[J1,U1],overlapMm:1.0,at:[5.0,0.5]}]");
  EXPECT_EQ(plain(answer["collisions"]), "[]");
}

TEST(height_check, NamesPartsWithoutABody) {
  Json input = bodies_input(kThree);
  input.member("bodies").set("noBody", json("['X9']"));
  // X9 is both in noBody and on the board, and R1 is there twice; each must be named once. A
  // missing body makes the answer incomplete but doesn't turn ok false.
  input.set("board", json("{'components': [{'ref': 'C1'}, {'ref': 'R1'}, {'ref': 'X9'}, {'ref': 'R1'}]}"));
  const Json answer = run("height_check", input);
  EXPECT_EQ(plain(answer["noBody"]), "[X9,R1]");
  EXPECT_TRUE(answer["complete"].is_false());
  EXPECT_TRUE(answer["ok"].is_true());
}

TEST(height_check, RefusesWhatItCannotMeasure) {
  EXPECT_EQ(run("height_check", json("{}"))["errorCode"].as_text(), "no_bodies");
  // An empty list of bodies is accepted, so the check gets as far as the regions.
  EXPECT_EQ(run("height_check", bodies_input("[]", "{'regions': [{'rect': [1, 2, 3, 4]}]}"))["error"].as_text(),
            "each region is {rect:[x1,y1,x2,y2], maxMm, side?, name?}");
  EXPECT_EQ(
      run("height_check", bodies_input("[]", "{'regions': [{'rect': [1, 2, 3], 'maxMm': 1}]}"))["error"].as_text(),
      "region.rect is [x1, y1, x2, y2] in mm");
}

}  // namespace
}  // namespace eda
