/*
 * Checks where silk_designators puts the reference text of each part. with_r1 builds a board with
 * one part in its middle, and a test adds pads, further parts and arguments that block some places
 * or change the text. The tool's plan is then compared as one line per text, built by places.
 * Coordinates are the lower left corner of a level text on the top side: above R1 that is x = 10 -
 * 1.6 / 2 = 9.2 and y = 10.5 + 0.2 = 10.7, with a gap of 0.2 mm.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// A 20 x 20 board with a 2 x 1 mm part R1 in its middle. Its text is 1 mm high and 1.6 mm long.
Json with_r1(std::string_view args, std::string_view pads = "", std::string_view parts = "") {
  // The body names its corners in reverse, 11 before 9, so each use also checks that the tool puts
  // them in order. Extra parts are appended straight after R1 and must start with a comma; pads
  // must not.
  Json input =
      json(fill("{'board': {'outline': [[0, 0], [20, 0], [20, 20], [0, 20]], 'pads': [{}]},"
                " 'silk': {'components': [{'ref': 'R1', 'body': [11, 10.5, 9, 9.5]}{}]}}",
                {pads, parts}));
  input.set("args", json(args));
  return input;
}

// Only planned texts are listed, in the order in which the tool chose them. A part without a place
// is missing here, and nothing planned gives an empty string.
std::string places(const Json& answer) {
  std::vector<std::string> texts;
  for (const Json& label : answer["planned"].items()) {
    texts.push_back(label["ref"].as_text() + " " + label["at"].as_text() + " " + json_text(label["x"]) + "," +
                    json_text(label["y"]) + " " + json_text(label["size"]));
  }
  return join(texts, "; ");
}

struct DesignatorCase {
  const char* name;
  const char* args;
  const char* pads;
  const char* parts;
  const char* planned;
};

constexpr const char* kAbove = "{'x': 10, 'y': 12, 'sizeX': 20, 'sizeY': 2, 'layer': 'F.Cu'}";

// A text scales with its size. C1 turned by 270 degrees has a box of 1.2 x 3.2 at size 1: 0.2 is
// margin and 3.0 the length, so size 2 makes it 6 mm long and it starts at 5 - 3 = 2.0. At size
// 0.6 the text of R1 is 0.96 mm long and starts at 9.52. On the bottom, text runs the other way
// and starts at 5 + 0.8 = 5.8. The last two rows bound the search: neither a negative minSize nor
// a size of 1e300 may keep it going.
const DesignatorCase kDesignators[] = {
    {"above is best", "{}", "", "", "R1 above 9.2,10.7 1.0"},
    {"then below", "{}", kAbove, "", "R1 below 9.2,8.3 1.0"},
    {"a pad on the other side", "{}", "{'x': 10, 'y': 12, 'sizeX': 20, 'sizeY': 2, 'layer': 'B.Cu'}", "",
     "R1 above 9.2,10.7 1.0"},
    {"slid beside a pad", "{}",
     "{'x': 9, 'y': 11, 'sizeX': 0.5, 'sizeY': 1, 'layer': 'F.Cu'}, {'x': 10, 'y': 9, 'sizeX': 9, 'sizeY': 1, 'layer': "
     "'*.Cu'}",
     "", "R1 above 9.7,10.7 1.0"},
    {"smaller when it must be", "{'minSize': 0.5, 'gap': 0.1}",
     "{'x': 10, 'y': 12, 'sizeX': 20, 'sizeY': 1, 'layer': 'F.Cu'}, {'x': 10, 'y': 7, 'sizeX': 20, 'sizeY': 3, "
     "'layer': 'F.Cu'}, {'x': 4, 'y': 10, 'sizeX': 9, 'sizeY': 9, 'layer': 'F.Cu'}, {'x': 16, 'y': 10, 'sizeX': 9, "
     "'sizeY': 9, 'layer': 'F.Cu'}",
     "", "R1 above 9.52,10.6 0.6"},
    {"the text as it stands tells length and margin", "{'size': 2}", "",
     ", {'ref': 'C1', 'body': [4, 4, 6, 5], 'name': {'size': 1, 'rotation': 270, 'box': [0, 0, 1.2, 3.2]}}",
     "R1 above 8.4,10.7 2.0; C1 above 2.0,5.2 2.0"},
    {"on the bottom texts start at their right end", "{'refs': ['c1']}", "",
     ", {'ref': 'C1', 'side': 'bottom', 'body': [4, 4, 6, 5]}", "C1 above 5.8,5.2 1.0"},
    {"larger parts choose first", "{}", "", ", {'ref': 'U1', 'body': [8, 11.5, 12, 14]}",
     "U1 above 9.2,14.2 1.0; R1 below 9.2,8.3 1.0"},
    {"others keep their designators", "{'refs': ['R1']}", "",
     ", {'ref': 'C1', 'name': {'box': [8, 11, 12, 12]}}, {'ref': 'C2', 'name': {'box': [8, 8, 12, 9], 'shown': false}}",
     "R1 below 9.2,8.3 1.0"},
    {"not under a part that keeps its own", "{'refs': ['R1']}", "", ", {'ref': 'U1', 'body': [8, 11.5, 12, 14]}",
     "R1 below 9.2,8.3 1.0"},
    {"hidden ones are left alone", "{}", "", ", {'ref': 'C1', 'body': [4, 4, 6, 5], 'name': {'shown': false}}",
     "R1 above 9.2,10.7 1.0"},
    {"never lower than 0.1 mm", "{'size': 0.5, 'minSize': -1}",
     "{'x': 10, 'y': 10, 'sizeX': 20, 'sizeY': 20, 'layer': 'F.Cu'}", "", ""},
    {"never higher than the board", "{'size': 1e300, 'minSize': 1}", "", "", "R1 above 2.88,10.7 8.9"},
};

TEST(silk_designators, PutsEachBesideItsPart) {
  for (const DesignatorCase& c : kDesignators) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(places(run("silk_designators", with_r1(c.args, c.pads, c.parts))), c.planned);
  }
}

// A turned text needs 1 mm in width and 1.6 mm in height. The first board leaves 1.5 mm between
// the part and the right pad, which isn't enough with the clearances; the second leaves 1.9 mm and
// more height.
TEST(silk_designators, TurnsTextsAtTheirLowerRightCorner) {
  // Only a narrow gap to the right of the part is free.
  const Json answer = run("silk_designators", with_r1("{}",
                                                      "{'x': 10, 'y': 14, 'sizeX': 20, 'sizeY': 6, 'layer': 'F.Cu'},"
                                                      "{'x': 10, 'y': 6, 'sizeX': 20, 'sizeY': 6, 'layer': 'F.Cu'},"
                                                      "{'x': 4, 'y': 10, 'sizeX': 9, 'sizeY': 9, 'layer': 'F.Cu'},"
                                                      "{'x': 17, 'y': 10, 'sizeX': 9, 'sizeY': 9, 'layer': 'F.Cu'}"));
  EXPECT_EQ(plain(answer["unplaced"]), "[{ref:R1,why:no clear spot beside the part,triedSizes:[1.0,1.0]}]");
  // The pad over the part itself, y from 8.5 to 11.5, closes the places above and below that the
  // wider spacing would open.
  const Json turned = run("silk_designators", with_r1("{}",
                                                      "{'x': 10, 'y': 14, 'sizeX': 20, 'sizeY': 4, 'layer': 'F.Cu'},"
                                                      "{'x': 10, 'y': 6, 'sizeX': 20, 'sizeY': 4, 'layer': 'F.Cu'},"
                                                      "{'x': 4, 'y': 10, 'sizeX': 9, 'sizeY': 9, 'layer': 'F.Cu'},"
                                                      "{'x': 17.4, 'y': 10, 'sizeX': 9, 'sizeY': 9, 'layer': 'F.Cu'},"
                                                      "{'x': 10, 'y': 10, 'sizeX': 1.6, 'sizeY': 3, 'layer': 'F.Cu'}"));
  // The anchor of a text turned by 90 degrees is its lower right corner: it covers x from 11.2 to
  // 12.2 and y from 9.2 to 10.8, which is centred on the part at y = 10.
  EXPECT_EQ(plain(turned["planned"]), "[{ref:R1,x:12.2,y:9.2,size:1.0,rotation:90,side:top,at:right, turned}]");
  // The same entry without side and at, in the form in which the plan is applied.
  EXPECT_EQ(plain(turned["applyArgs"]), "{names:[{ref:R1,x:12.2,y:9.2,size:1.0,rotation:90}]}");
}

// U1 is larger and chooses first, but its text is 30 mm long on a board of 20. Once it is known to
// stay at y 11 to 12, it blocks the place above R1, so R1 has to be planned with it in the way.
TEST(silk_designators, PlansAgainAroundWhatFindsNoPlace) {
  // The text of U1 is too long for the board. It stays, right where that of R1 would go.
  const Json answer = run("silk_designators",
                          with_r1("{}", "",
                                  ", {'ref': 'U1', 'body': [1, 1, 3, 3], 'name': {'size': 1, 'box': [8, 11, 38, 12]}},"
                                  "  {'ref': 'X1'}, {'ref': 'X2', 'body': [30, 30, 31, 31]}"));
  EXPECT_EQ(places(answer), "R1 below 9.2,8.3 1.0");
  std::vector<std::string> why;
  for (const Json& entry : answer["unplaced"].items())
    why.push_back(entry["ref"].as_text() + " " + entry["why"].as_text());
  EXPECT_EQ(join(why, "; "),
            "U1 no clear spot beside the part; X2 the part is off the board: place it first (move_parts); "
            "X1 no body or pads to place it by");
}

TEST(silk_designators, StaysOnABoardWithANotch) {
  Json input = with_r1("{}");
  // The notch starts at y = 10.6, just above the part. The text at 10.7 would lie inside the box
  // round the board but outside its outline.
  input.member("board").set("outline",
                            json("[[0, 0], [20, 0], [20, 20], [13, 20], [13, 10.6], [7, 10.6], [7, 20], [0, 20]]"));
  EXPECT_EQ(places(run("silk_designators", input)), "R1 below 9.2,8.3 1.0");
}

TEST(silk_designators, SaysWhatIsMissing) {
  // A size of 0.5 is accepted in the table above; 0.49 is refused.
  EXPECT_EQ(run("silk_designators", with_r1("{'size': 0.49}"))["errorCode"].as_text(), "bad_args");
  EXPECT_EQ(run("silk_designators", json("{'board': {}, 'silk': {}}"))["errorCode"].as_text(), "no_outline");
  // The outline has just one point here, yet the error is about the missing silk.
  EXPECT_EQ(run("silk_designators", json("{'board': {'outline': [[0, 0]]}}"))["error"].as_text(),
            "pass silk_state as silk: each part's body box and designator");
  EXPECT_EQ(run("silk_designators", with_r1("{'refs': ['R9']}"))["errorCode"].as_text(), "no_such_part");
  // An unknown ref is an error only when no known one is left; otherwise it is listed in notFound
  // and the rest is planned.
  const Json some = run("silk_designators", with_r1("{'refs': ['R1', 'R9']}"));
  EXPECT_EQ(some["planned"].size(), 1u) << some;
  EXPECT_EQ(plain(some["notFound"]), "[R9]");
}

}  // namespace
}  // namespace eda
