/*
 * Measures one small routed board with net_lengths and compares lengths per net and layer, the
 * skew of pairs and the spread of groups. The tests share the same board text and differ in the
 * arguments set on it, so a change to one track can move the expected numbers of several tests.
 */
#include "eda-checks/routing/net_lengths.h"

#include "tests/eda-checks/input.h"

namespace eda {
namespace {

// Tracks here leave out their start, which then counts as (0, 0): the end (3, 4) makes 5 mm. D_P
// is 5 + 5 = 10 mm and D_N is 12.5. The arc from 350 to 10 degrees passes through zero and spans
// 20 degrees, 0.349 mm at radius 1, while equal angles mean a full circle of 6.283 mm.
const char* const kRouted = R"({'board': {
  'tracks': [{'net': 'D_P', 'layer': 'F.Cu', 'end': {'x': 3, 'y': 4}}, {'net': 'D_P', 'end': {'x': 5, 'y': 0}},
             {'net': 'D_N', 'layer': 'B.Cu', 'end': {'x': 12.5, 'y': 0}}, {'net': '', 'end': {'x': 99, 'y': 0}},
             {'net': 'X_D+', 'end': {'x': 1, 'y': 0}}, {'net': 'x_d-', 'end': {'x': 1.0015, 'y': 0}}],
  'arcs': [{'net': 'ARC', 'layer': 'F.Cu', 'radius': 1, 'startAngle': 350, 'endAngle': 10},
           {'net': 'CIRCLE', 'layer': 'F.Cu', 'radius': 1, 'startAngle': 90, 'endAngle': 90}],
  'vias': [{'net': 'D_P'}, {'net': 'VIA'}, {'net': ''}]}})";

Json lengths_of(const std::string& args) {
  Json input = json(kRouted);
  input.set("args", json(args));
  return run("net_lengths", input);
}

TEST(net_lengths, MeasuresTracksAndArcsByLayer) {
  const Json answer = lengths_of("{}");
  std::vector<std::string> nets;
  for (const Json& net : answer["nets"].items()) {
    nets.push_back(net["net"].as_text() + " " + json_text(net["lengthMm"]) + " " + json_text(net["byLayer"]) + " " +
                   json_text(net["vias"]) + " " + json_text(net["segments"]));
  }
  // Copper without a layer is listed under "?", copper and vias without a net are left out, and a
  // net that has only a via still gets its line.
  EXPECT_EQ(nets,
            (std::vector<std::string>{R"(ARC 0.349 {"F.Cu":0.349} 0 1)", R"(CIRCLE 6.283 {"F.Cu":6.283} 0 1)",
                                      R"(D_N 12.5 {"B.Cu":12.5} 0 1)", R"(D_P 10.0 {"?":5.0,"F.Cu":5.0} 1 2)",
                                      "VIA 0.0 {} 1 0", R"(X_D+ 1.0 {"?":1.0} 0 1)", R"(x_d- 1.002 {"?":1.002} 0 1)"}));
}

TEST(net_lengths, KeepsOneLineForEachNetAsked) {
  const Json nets = lengths_of("{'nets': ['d_p', 'NONE']}")["nets"];
  ASSERT_EQ(nets.size(), 2u);
  EXPECT_EQ(nets[0]["net"].as_text(), "D_P");
  EXPECT_EQ(json_text(nets[1]), R"({"net":"NONE","lengthMm":0.0,"unrouted":true})");
  // An empty list asks for all nets, unlike an empty list of pairs, which asks for none.
  EXPECT_EQ(lengths_of("{'nets': []}")["nets"].size(), 7u);
}

struct PairsCase {
  const char* name;
  const char* args;
  const char* pairs;  // name and skew
};

// Skew is the positive net's length less the negative one's: 10 - 12.5 = -2.5 for D. X_D+ can be
// read as X_D with the ending + or as X with _D+, so the same two nets appear under both names. A
// pair given without a name is called after its nets as the caller spelled them, but an explicit
// null stays null.
const PairsCase kPairs[] = {
    {"from the names, each way to read them", "{}", "D -2.5, X_D -0.002, X -0.002"},
    {"given", "{'pairs': [{'pos': 'D_N', 'neg': 'd_p'}, {'name': null, 'pos': 'NONE', 'neg': 'VIA'}]}",
     "D_N/d_p 2.5, null 0.0"},
    {"none given", "{'pairs': []}", ""},
};

TEST(net_lengths, TellsTheSkewOfPairs) {
  for (const PairsCase& c : kPairs) {
    std::vector<std::string> pairs;
    for (const Json& pair : lengths_of(c.args)["pairs"].items()) {
      pairs.push_back((pair["name"].is_text() ? pair["name"].as_text() : json_text(pair["name"])) + " " +
                      json_text(pair["skewMm"]));
    }
    EXPECT_EQ(join(pairs, ", "), c.pairs) << c.name;
  }
}

TEST(net_lengths, RefusesWhatItWouldTakeForNothing) {
  const std::pair<const char*, const char*> cases[] = {
      {"{'groups': [{'nets': ['D_P', 'D_M']}]}", "no_such_net"},
      {"{'pairs': [{'pos': 'D_P', 'neg': 'D_M'}]}", "no_such_net"},
      {"{'groups': [{'net': ['D_P', 'D_N']}]}", "bad_args"},
  };
  for (const auto& [args, code] : cases) {
    Json input = json(kRouted);
    // Only with a list of the board's nets can D_M be told from a net that is merely unrouted; the
    // shared board has no such list, and there NONE is just reported as unrouted.
    input.member("board").set("nets", json("['D_P', 'D_N']"));
    input.set("args", json(args));
    EXPECT_EQ(run("net_lengths", input)["errorCode"], Json(code)) << args;
  }
}

TEST(net_lengths, HoldsGroupsAgainstTheirTolerance) {
  // The first two groups both spread over 12.5 - 10 = 2.5 mm. The first fails the default
  // tolerance of 0.5; the second passes because its tolerance, given as text, is read as a number
  // and a spread equal to it is still within.
  const Json answer =
      lengths_of("{'groups': [{'nets': ['D_P', 'D_N', 'd_n']}, {'nets': ['D_P', 'D_N'], 'toleranceMm': '2.5'}, {}]}");
  EXPECT_EQ(answer["groupsOutOfTolerance"].as_int(), 1);
  const Json& group = answer["groups"][0];
  EXPECT_EQ(group["spreadMm"].as_double(), 2.5);
  EXPECT_EQ(group["longest"].as_text(), "d_n") << "the last of equals";
  EXPECT_EQ(group["nets"][0]["shortByMm"].as_double(), 2.5);
  EXPECT_EQ(
      json_text(answer["groups"][2]),
      R"({"nets":[],"minMm":0.0,"maxMm":0.0,"spreadMm":0.0,"toleranceMm":0.5,"withinTolerance":true,"longest":null})");
}

}  // namespace
}  // namespace eda
