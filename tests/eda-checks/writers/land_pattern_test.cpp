/*
 * Feeds land pattern dimensions to the footprint_from_land_pattern tool and checks the footprint
 * it works out: numbers and places of the pads, silkscreen, fab and courtyard lines, and the mark
 * at pin 1. Tables of cases hold the arguments beside the expected answer, and land_pattern()
 * wraps the arguments for run(). Further tests cover the warnings about unusual SOT leads,
 * arguments that go unused, and the message for each kind of bad input.
 */
#include "core/base/ignored_arguments.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

Json land_pattern(std::string_view args) {
  return run("footprint_from_land_pattern", Json::object({{"args", json(args)}}));
}

struct PadCase {
  const char* name;
  const char* args;
  const char* pads;  // name, x, y, w, h
};

// Numbering goes down the left side and up the right, with y pointing up. Eight pins at 1.27 begin
// at y = 1.27 * (4 - 1) / 2 = 1.905 and x = -4.95 / 2 = -2.475. In the SOT case the two right pins
// take the full height of the three on the left, so they stand 2 apart, not 1. An exposed pad
// without a number gets the next free one, 7 after six pins, while a given 0 is kept.
const PadCase kPads[] = {
    {"a SOIC-8 as the public KiCad library has it",
     "{'name': 'SOIC-8', 'pins': 8, 'pitch': 1.27, 'span': 4.95, 'padLength': 1.95, 'padWidth': 0.6}",
     "[[1,-2.475,1.905,1.95,0.6],[2,-2.475,0.635,1.95,0.6],[3,-2.475,-0.635,1.95,0.6],[4,-2.475,-1.905,1.95,0.6],"
     "[5,2.475,-1.905,1.95,0.6],[6,2.475,-0.635,1.95,0.6],[7,2.475,0.635,1.95,0.6],[8,2.475,1.905,1.95,0.6]]"},
    {"numbers as texts, in any letter case",
     "{'name': 'R', 'family': 'Chip', 'span': '2', 'padLength': '1.0', 'padWidth': 1}",
     "[[1,-1.0,0.0,1.0,1.0],[2,1.0,0.0,1.0,1.0]]"},
    {"the shorter side of a SOT is spread",
     "{'name': 'S', 'family': 'sot', 'leftPins': 3, 'rightPins': 2, 'pitch': 1, 'span': 2, 'padLength': 1, 'padWidth': "
     "0.5}",
     "[[1,-1.0,1.0,1.0,0.5],[2,-1.0,0.0,1.0,0.5],[3,-1.0,-1.0,1.0,0.5],[4,1.0,-1.0,1.0,0.5],[5,1.0,1.0,1.0,0.5]]"},
    {"a quad with unequal sides, counter-clockwise, and its exposed pad",
     "{'name': 'Q', 'family': 'quad', 'pinsPerSideY': 1, 'pinsPerSideX': 2, 'pitch': 1, 'span': 6, 'spanY': 4, "
     "'padLength': 1, 'padWidth': 0.5, 'exposedPad': {'w': 2, 'h': 1}}",
     "[[1,-3.0,0.0,1.0,0.5],[2,-0.5,-2.0,0.5,1.0],[3,0.5,-2.0,0.5,1.0],[4,3.0,0.0,1.0,0.5],[5,0.5,2.0,0.5,1.0],"
     "[6,-0.5,2.0,0.5,1.0],[7,0.0,0.0,2.0,1.0]]"},
    {"balls without those that are missing",
     "{'name': 'B', 'family': 'bga', 'rows': 2, 'cols': 2, 'pitch': 1, 'ballPad': 0.5, 'missing': ['b1', 7], "
     "'exposedPad': {'w': 1, 'h': 1, 'number': 0}}",
     "[[A1,-0.5,0.5,0.5,0.5],[A2,0.5,0.5,0.5,0.5],[B2,0.5,-0.5,0.5,0.5],[0,0.0,0.0,1.0,1.0]]"},
};

TEST(footprint_from_land_pattern, NumbersAndPlacesThePads) {
  for (const PadCase& c : kPads) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(plain(land_pattern(c.args)["padTable"]), c.pads);
  }
}

TEST(footprint_from_land_pattern, NamesBallRows) {
  const Json table =
      land_pattern("{'name': 'B', 'family': 'bga', 'rows': 421, 'cols': 1, 'pitch': 1, 'ballPad': 0.5}")["padTable"];
  // Rows are counted from 0 and named with 20 letters, without I, O, Q, S, X and Z. One letter
  // lasts to row 19, two letters for 20 * 20 more to row 419, and row 420 is the first with three,
  // which is why the pattern has 421 rows.
  const std::pair<int, const char*> rows[] = {{8, "J1"},   {19, "Y1"},   {20, "AA1"},
                                              {40, "BA1"}, {419, "YY1"}, {420, "AAA1"}};
  for (const auto& [row, name] : rows) EXPECT_EQ(table[row][0].as_text(), name);
}

TEST(footprint_from_land_pattern, DrawsSilkFabAndCourtyard) {
  const Json answer = land_pattern(
      "{'name': 'R', 'family': 'two', 'span': 2, 'padLength': 0.7, 'padWidth': 1.7, 'silkWidth': 0.1,"
      " 'body': {'w': 2, 'h': 1.2}, 'padShape': 'rect'}");
  std::vector<std::string> lines;
  for (const Json& line : answer["lines"].items()) {
    lines.push_back(line["layer"].as_text() + " " + json_text(line["x1"]) + "," + json_text(line["y1"]) + " " +
                    json_text(line["x2"]) + "," + json_text(line["y2"]));
  }
  // The pads stand at x = -1 and 1 and are 0.7 wide, so their inner edges are at 0.65; the silk
  // ends 0.25 before them, which includes half its own width of 0.1. It runs at y = 0.65, the
  // body's 0.6 plus that half width, to lie outside the body. The fab outline has its corner cut
  // at pin 1. The courtyard reaches 1 + 0.35 + 0.25 = 1.6 in x, and in y it is rounded up, never
  // inwards.
  EXPECT_EQ(lines, (std::vector<std::string>{
                       "overlay -0.4,0.65 0.4,0.65",  // between the pads
                       "overlay -0.4,-0.65 0.4,-0.65",
                       "fab -0.7,0.6 1.0,0.6",
                       "fab 1.0,0.6 1.0,-0.6",
                       "fab 1.0,-0.6 -1.0,-0.6",
                       "fab -1.0,-0.6 -1.0,0.3",
                       "fab -1.0,0.3 -0.7,0.6",
                       "courtyard -1.6,-1.11 1.6,-1.11",  // 0.85 + 0.25 lies a hair above 1.1
                       "courtyard 1.6,-1.11 1.6,1.11",
                       "courtyard 1.6,1.11 -1.6,1.11",
                       "courtyard -1.6,1.11 -1.6,-1.11",
                   }));
  EXPECT_EQ(plain(answer["discs"]), "[{layer:overlay,x:-1.8,y:0.0,r:0.15}]");
  EXPECT_EQ(plain(answer["pads"][0]), "{name:1,x:-1.0,y:0.0,w:0.7,h:1.7,shape:rect,cornerRatio:0.0,hole:0.0}");
  EXPECT_EQ(answer["description"].as_text(), "R two, 2 pads (from the datasheet land pattern)");
}

TEST(footprint_from_land_pattern, WarnsOfLeadsThatSotPackagesHaveElsewhere) {
  struct SotCase {
    const char* name;
    int left, right;
    double pitch, span;
    std::vector<const char*> pass;  // what the warnings propose
  };
  // Two leads on one side with a free place between them stand twice the pitch apart, so 0.95
  // draws the proposal 1.9 and 0.65 draws 1.3. The DFN has the same 0.65 but a span of only 0.7
  // and must not be warned about. With sides and pitch both unusual, two warnings are expected, in
  // this order.
  const SotCase cases[] = {
      {"a SOT-23 as datasheets number it", 2, 1, 0.95, 2.0, {"pitch 1.9"}},
      {"a SOT-23 with its leads' distance", 2, 1, 1.9, 2.4, {}},
      {"a SOT-323", 2, 1, 0.65, 1.9, {"pitch 1.3"}},
      {"a SOT-323 with its leads' distance", 2, 1, 1.3, 2.1, {}},
      {"a DFN1006-3, whose pads stand that close", 2, 1, 0.65, 0.7, {}},
      {"the other way round", 1, 2, 0.95, 2.0, {"pitch 1.9 ", "leftPins 2 and rightPins 1"}},
      {"its leads' distance the other way round", 1, 2, 1.9, 2.0, {"leftPins 2 and rightPins 1"}},
      {"a SOT-23-5", 3, 2, 0.95, 2.6, {}},
      {"a SOT-23-5 the other way round", 2, 3, 0.95, 2.6, {"leftPins 3 and rightPins 2"}},
      {"a DPAK, which has its tab as exposedPad",
       2,
       0,
       4.6,
       6,
       {"fusion_edit_footprint {renumber: {map: {old: new}}}"}},
  };
  for (const SotCase& c : cases) {
    const Json args = Json::object({{"name", "Q"},
                                    {"family", "sot"},
                                    {"leftPins", c.left},
                                    {"rightPins", c.right},
                                    {"pitch", c.pitch},
                                    {"span", c.span},
                                    {"padLength", 1},
                                    {"padWidth", 0.6},
                                    {"exposedPad", c.right == 0 ? json("{'w': 6, 'h': 6, 'x': 3}") : Json()}});
    const Json answer = run("footprint_from_land_pattern", Json::object({{"args", args}}));
    // This has to be an ASSERT, since the loop below indexes the warnings by the expected count. A
    // failure ends the test, and later cases don't run.
    ASSERT_EQ(answer["warnings"].size(), c.pass.size()) << c.name;
    for (std::size_t i = 0; i < c.pass.size(); ++i)
      EXPECT_TRUE(contains(answer["warnings"][i].as_text(), c.pass[i])) << answer["warnings"];
  }
}

TEST(footprint_from_land_pattern, ShowsPin1BesideABodyThatReachesOverThePads) {
  const std::string pads = "{'name': 'X', 'pins': 8, 'pitch': 1.27, 'span': 8, 'padLength': 1.5, 'padWidth': 0.6";
  // The pads end at 8 / 2 + 1.5 / 2 = 4.75, but this body reaches to 6, so the mark has to move
  // out beyond it. The body of 5 ends at 2.5, inside the pads, and leaves the mark where it is
  // without a body.
  EXPECT_LT(land_pattern(pads + ", 'body': {'w': 12, 'l': 8}}")["discs"][0]["x"].as_double(), -6.1);
  EXPECT_EQ(land_pattern(pads + ", 'body': {'w': 5, 'l': 8}}")["discs"], land_pattern(pads + "}")["discs"]);
}

TEST(footprint_from_land_pattern, TellsOfABodyThatItCantDraw) {
  // Has to exist before the call, as it gathers what the tool leaves unread while it runs.
  // 'length' is not a key the tool reads, and a width without its second size is of no use, so
  // both are reported.
  const IgnoredArguments ignored;
  land_pattern(
      "{'name': 'X', 'family': 'chip', 'span': 1, 'padLength': 1, 'padWidth': 1, 'body': {'w': 4, 'length': 5}}");
  EXPECT_EQ(join(ignored.names(), " "), "body.length body.w");
}

struct ProblemCase {
  const char* args;
  const char* error;
};

// Several entries have more than one fault, and the message names just the first. A pin count
// loses its fraction, 7.9 counting as 7. The number of balls is multiplied as floating point, so
// 1e200 * 1e200 gives inf and is refused by the limit instead of wrapping round, and 1e200 * 0
// gives no pads. An alias such as 'two' appears in the message as given, in lower case.
const ProblemCase kProblems[] = {
    {"{'name': ''}", "name is required"},
    {"{'name': 'X', 'family': 'SIP'}", "family 'sip' is not one of chip, dual, sot, quad, bga"},
    {"{'name': 'X', 'family': 'TWO', 'span': null}", "two needs span (mm)"},
    {"{'name': 'X', 'family': 'chip', 'span': '1,6'}", "span must be a number, not \"1,6\""},
    {"{'name': 'X', 'pitch': 1, 'span': 1, 'padLength': 1, 'padWidth': 1, 'pins': 7.9}",
     "dual needs an even pin count, got 7"},
    {"{'name': 'X', 'family': 'quad', 'pitch': 1, 'span': 1, 'padLength': 1, 'padWidth': 1, 'pins': 42}",
     "quad needs pins divisible by 4, or pinsPerSideX and pinsPerSideY; got 42"},
    {"{'name': 'X', 'family': 'bga', 'pitch': 1, 'ballPad': 1, 'rows': 1e200, 'cols': 1e200}",
     "a land pattern has at most 10000 pads, not inf"},
    {"{'name': 'X', 'family': 'bga', 'pitch': 1, 'ballPad': 1, 'rows': 1e200, 'cols': 0}", "no pads"},
    {"{'name': 'X', 'family': 'chip', 'span': 1, 'padLength': 0, 'padWidth': 1}",
     "padLength has to be more than 0 mm, not 0"},
    {"{'name': 'X', 'pins': 8, 'pitch': -1.27, 'span': 5, 'padLength': 1, 'padWidth': 1}",
     "pitch has to be more than 0 mm, not -1.27"},
    {"{'name': 'X', 'family': 'chip', 'span': 1, 'padLength': 1, 'padWidth': 1, 'exposedPad': {'w': 0, 'h': 1}}",
     "exposedPad's w has to be more than 0 mm, not 0"},
    {"{'name': 'X', 'family': 'chip', 'span': 1, 'padLength': 1, 'padWidth': 1, 'body': {'w': 0, 'l': 1}}",
     "the body's sizes have to be more than 0 mm"},
    {"{'name': 'X', 'family': 'chip', 'span': 1, 'padLength': 1, 'padWidth': 1, 'courtyard': -0.25}",
     "silkWidth has to be more than 0 mm, silkClearance and courtyard 0 or more"},
    {"{'name': 'X', 'family': 'chip', 'span': 1, 'padLength': 1, 'padWidth': 1, 'exposedPad': {'w': 1}}",
     "exposedPad needs w and h (mm)"},
    {"{'name': 'X', 'family': 'chip', 'span': 1, 'padLength': 1, 'padWidth': 1, 'padShape': 'square'}",
     "padShape must be one of rect, roundrect, round, oval, not \"square\""},
};

TEST(footprint_from_land_pattern, NamesTheFirstProblem) {
  for (const ProblemCase& c : kProblems) {
    const Json answer = land_pattern(c.args);
    EXPECT_EQ(answer["errorCode"].as_text(), "bad_args");
    EXPECT_EQ(answer["error"].as_text(), c.error);
  }
}

}  // namespace
}  // namespace eda
