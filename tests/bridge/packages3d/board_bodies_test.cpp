// The parts of a board as 3D boxes: what is said of each, and where they are read from.

#include "bridge/packages3d/board_bodies.h"

#include "tests/bridge/open_design.h"

namespace {

/// A board 1.5 mm thick with X1 on it, 10 mm from the corner and 2 by 2 mm wide.
struct BodyCase {
  const char* name;
  const char* side;
  double min_z, max_z;  // of its body
  double x;             // where the board has it
  double drill;         // of its pad
  // Expected heights, measured outward from the part's own side. On top the board's 1.5 is taken
  // off: 2.1 gives 0.6. On the bottom the signs turn and the ends swap: -1..0.3 gives -0.3..1.
  double z0, z1;
  const char* why;  // it is suspect
};

// The rows come in pairs around the limits: 0.5 mm above the board passes and 0.6 is reported, and
// a part 0.4 mm outside its body's box passes where 0.6 does not. A drilled pad excuses a body
// that reaches through the board.
const BodyCase kBodies[] = {
    {"on top", "top", 1.5, 2.5, 10, 0, 0, 1, ""},
    {"on the bottom", "bottom", -1, 0, 10, 0, 0, 1, ""},
    {"just not floating", "top", 2, 3, 10, 0, 0.5, 1.5, ""},
    {"floating", "top", 2.1, 3, 10, 0, 0.6, 1.5, "the body floats 0.600 mm above the board"},
    {"sunk", "bottom", -1, 0.3, 10, 0, -0.3, 1, "the body sinks 0.300 mm into the board"},
    {"leads through the board", "top", -2.5, 4, 10, 0.8, -4, 2.5, ""},
    {"almost beside its footprint", "top", 1.5, 2.5, 11.4, 0, 0, 1, ""},
    {"beside its footprint", "top", 1.5, 2.5, 11.6, 0, 0, 1,
     "the part is at (11.600, 10.000) on the board but its body spans x 9.000..11.000, y 9.000..11.000"},
};

// The box serves as the outline and as the single entry of `boxes`; `more` can replace either, as
// the sub-assembly below does.
Json part(std::string_view ref, const Json& box, const Json& more = Json::object()) {
  Json row = Json::object({{"ref", ref}, {"package", "PKG"}, {"box", box}, {"boxes", Json::array({box})}});
  return row.merge(more);
}

Json model(const Json& parts) {
  // Lowest corner first, then the highest: the underside lies at z 0 and the top at 1.5.
  return Json::object({{"board", *parse_json("[0, 0, 0, 50, 40, 1.5]")}, {"parts", parts}});
}

}  // namespace

TEST(bodies_reply, TellsHeightsAboveThePartsSideAndBodiesOutOfPlace) {
  for (const BodyCase& c : kBodies) {
    SCOPED_TRACE(c.name);
    const Json board = Json::object(
        {{"components", Json::array({Json::object({{"ref", "X1"}, {"side", c.side}, {"x", c.x}, {"y", 10}})})},
         {"pads", Json::array({Json::object({{"ref", "X1"}, {"drill", c.drill}})})}});
    const Json reply =
        bodies_reply(model(Json::array({part("X1", Json::array({9, 9, c.min_z, 11, 11, c.max_z}))})), board);
    const Json& body = reply["bodies"][0];
    EXPECT_DOUBLE_EQ(body["z0"].as_double(), c.z0);
    EXPECT_DOUBLE_EQ(body["z1"].as_double(), c.z1);
    // The one drilled case reaches down to z -2.5, which is 2.5 mm past the underside at 0.
    // Without a drill the value is null.
    EXPECT_EQ(body["leadsPastFarSideMm"], c.drill > 0 ? Json(2.5) : Json());
    // For a body that is not suspect the lookups find nothing and end in an empty text, which
    // equals the empty `why`.
    EXPECT_EQ(reply["suspect"][0]["why"][0].as_text(), c.why);
  }
}

TEST(bodies_reply, ListsSubAssembliesAndPartsWithoutABody) {
  const Json box = *parse_json("[1, 1, 1.5, 5, 5, 4]");
  // The second box carries four more numbers, and its width has to come from them: 1.5, not 5 - 3
  // = 2 as its upright outline would give. The first box has none, so it reports no rotation
  // although the part has one.
  const Json assembly = *parse_json(R"({"rotation": 30, "turned": [3, 3, 4, 2], "boxes":
      [[1, 1, 1.5, 2, 2, 4], [3, 3, 1.5, 5, 5, 2, 4, 4, 1.5, 1]]})");
  const Json reply = bodies_reply(
      model(
          Json::array({part("M1", box, assembly), part("H1", *parse_json("[7, 7, 1, 7, 7, 1]")), part("L1", Json())})),
      Json::object());
  // H1's box has no extent and L1 has no box at all; both count as having no body.
  EXPECT_EQ(reply["noBody"], *parse_json(R"(["H1", "L1"])"));
  EXPECT_EQ(reply["parts"], Json(1));
  ASSERT_EQ(reply["count"], Json(2u)) << reply;
  EXPECT_FALSE(reply["bodies"][0].contains("rotation"));
  EXPECT_EQ(reply["bodies"][1]["w"], Json(1.5));
  EXPECT_EQ(reply["bodies"][1]["rotation"], Json(30.0));
  // The top of M1 at z 4 less the board's 1.5 gives 2.5. With no board rows to name a side, M1
  // counts as on top.
  EXPECT_EQ(reply["tallest"]["top"], *parse_json(R"({"ref": "M1", "heightMm": 2.5})"));
  EXPECT_TRUE(reply["tallest"]["bottom"].is_null());
  EXPECT_EQ(bodies_reply(Json::object(), Json::object())["errorCode"], Json("no_3d_board"));
}

using Bodies = OpenDesign;

TEST_F(Bodies, AreReadFromTheBoardsModelWhicheverSideOfTheDesignIsInFront) {
  // C1 is turned by 30 degrees so that the width below cannot be read off an upright box.
  ASSERT_TRUE(
      run("move_parts", R"({"parts": [{"ref": "C1", "x": 35, "y": 25, "rotation": 30}]})")["success"].is_true());
  for (const std::string_view in_front : {"show_2d_board", "show_3d_board"}) {
    // Each round begins with another view in front, and the reply and the number of open documents
    // must not depend on it.
    program.context().addin(in_front);
    const auto open_views = [&] { return program.run("get_app_state")["data"]["documents"].size(); };
    const std::size_t before = open_views();
    const Json reply = run("bodies");
    EXPECT_EQ(open_views(), before) << "what only this verb has looked at is closed";
    ASSERT_EQ(reply["count"], Json(3u)) << reply;
    EXPECT_EQ(reply["noBody"], Json::array({"J1", "J2", "J3"}));
    EXPECT_TRUE(reply["suspect"].empty());
    EXPECT_TRUE(reply["returnedTo2d"].is_true());
    const Json& askew = reply["bodies"][1];
    EXPECT_EQ(askew["rotation"], Json(30.0)) << askew;
    EXPECT_NEAR(askew["w"].as_double(), 2.7, 0.01);  // as wide as its pads
    EXPECT_EQ(askew["z1"], Json(1.0));
  }
}
