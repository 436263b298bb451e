/*
 * Runs the current_capacity check, which rates a net's tracks and vias against a wanted current
 * and tells the width and via count needed. Most tests share one board and vary the arguments or
 * the stack; the capacity helper combines them. Layer results come out sorted by name, so B.Cu
 * stands before F.Cu, and the tests index into that order.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// A 1 mm track of VIN on each layer, starting at (1, 2).
constexpr const char* kBoard =
    "{'nets': ['VIN', 'GND', 'X'], 'tracks': ["
    "{'net': 'VIN', 'layer': 'F.Cu', 'width': 1, 'start': {'x': 1, 'y': 2}}, {'net': 'Vin', 'layer': 'F.Cu', 'width': "
    "1},"
    "{'net': 'VIN', 'layer': 'In1.Cu', 'width': 1}, {'net': 'VIN', 'layer': 'In2.Cu', 'width': 1},"
    "{'net': 'VIN', 'layer': 'B.Cu', 'width': 2}, {'net': 'VIN', 'width': 0.1}, {'net': 'VIN', 'layer': '1', 'width': "
    "0.1}],"
    "'arcs': [{'net': 'VIN', 'layer': 'B.Cu', 'width': 1, 'center': {'x': 3, 'y': 4}}],"
    "'vias': [{'net': 'VIN', 'drill': 0.4}, {'net': 'VIN', 'drill': 0.3}, {'net': 'X', 'drill': 0.1}],"
    "'polygons': [{'net': 'VIN', 'layer': 'F.Cu'}, {'net': 'VIN', 'layer': 'F.Cu'}, {'net': 'VIN', 'layer': 'B.Cu'}]}";

Json capacity(std::string_view args, std::string_view stack = "{}") {
  return run("current_capacity", json(fill("{'board': {}, 'args': {}, 'stack': {}}", {kBoard, args, stack})));
}

std::string needed(const Json& answer) {
  std::string text;
  for (const Json& layer : answer["nets"][0]["layers"].items()) {
    text += layer["layer"].as_text() + " " + json_text(layer["neededMm"]) + " ";
  }
  return text;
}

}  // namespace

TEST(current_capacity, RatesTracksAndVias) {
  // The lower-case name finds VIN, and the answer repeats the name as it was asked.
  const Json answer = capacity("{'nets': {'vin': 3}}");
  const Json& net = answer["nets"][0];
  // B.Cu has a 2 mm track and a 1 mm arc; the arc is narrower and is located by its centre. The
  // 0.1 mm tracks without a layer or on layer '1' don't count.
  EXPECT_EQ(plain(net["layers"][0]), "{layer:B.Cu,copperUm:35.0,narrowestMm:1.0,at:[3,4],neededMm:1.368,ok:false}");
  EXPECT_EQ(plain(net["layers"][1]["at"]), "[1,2]") << "the first of equally narrow ones";
  // The smaller drill sets the rating for both vias: 3 A / 0.95 A is 3.16, rounded up to 4. The
  // via of net X is left out.
  EXPECT_EQ(plain(net["vias"]), "{count:2,smallestDrillMm:0.3,ampsEach:0.95,neededPerLayerChange:4,ok:false}");
  EXPECT_EQ(plain(net["poursOn"]), "[F.Cu,B.Cu]");
  // Pours don't excuse a narrow track: F.Cu and B.Cu have pours and are still listed as short.
  EXPECT_EQ(plain(net["shortOn"]), "[B.Cu,F.Cu,In1.Cu,In2.Cu]");
  EXPECT_EQ(net["net"].as_text(), "vin");
  EXPECT_TRUE(answer["ok"].is_false());
}

TEST(current_capacity, TakesWhatItHasToldAsNeeded) {
  // Builds a board with one track and the given number of vias, so width and via count can be
  // varied one at a time.
  const auto rated = [](double width, int vias) {
    Json board = json("{'nets': ['VIN'], 'tracks': [{'net': 'VIN', 'layer': 'F.Cu'}], 'vias': []}");
    board.member("tracks").mutable_items()[0].set("width", width);
    for (int i = 0; i < vias; ++i) board.member("vias").push_back(json("{'net': 'VIN', 'drill': 0.3}"));
    return run("current_capacity", Json::object({{"board", board}, {"args", json("{'nets': {'VIN': 3}}")}}))["nets"][0];
  };
  const Json needed = rated(0.1, 1);
  const double width = needed["layers"][0]["neededMm"].as_double();
  const int vias = static_cast<int>(needed["vias"]["neededPerLayerChange"].as_int());
  // The printed width and count are fed back in and must pass, so rounding must not take the width
  // below what the check accepts. One via or 0.001 mm less, the last printed digit, must fail.
  EXPECT_TRUE(rated(width, vias)["ok"].is_true()) << needed;
  EXPECT_TRUE(rated(width, vias - 1)["ok"].is_false()) << "too few vias";
  EXPECT_TRUE(rated(width - 0.001, vias)["ok"].is_false()) << "too narrow";
}

TEST(current_capacity, TellsTheWidthForANetWithoutTracks) {
  const Json answer = capacity("{'nets': {'GND': 3}}", "{'layers': [{'copperUm': 35}, {}, {'copperUm': 70}]}");
  const Json& net = answer["nets"][0];
  // No track means nothing to fail, so the net passes and routeWith offers a width for each layer
  // of the stack instead.
  EXPECT_TRUE(answer["ok"].is_true() && net["ok"].is_true() && net["layers"].empty()) << "nothing is too narrow";
  EXPECT_EQ(plain(net["routeWith"]),
            "[{layer:F.Cu,copperUm:35.0,neededMm:1.368},{layer:In1.Cu,copperUm:35.0,neededMm:3.557},"
            "{layer:B.Cu,copperUm:70.0,neededMm:0.684}]");
}

TEST(current_capacity, KnowsOuterAndInnerCopper) {
  EXPECT_EQ(needed(capacity("{'nets': {'VIN': 3}}")), "B.Cu 1.368 F.Cu 1.368 In1.Cu 3.557 In2.Cu 3.557 ")
      << "an inner layer is one without a stack too";
  // Needed width goes inversely with thickness: 70 um halves 1.368 to 0.684, and 17.5 um doubles
  // the inner 3.557 to 7.113, worked out before rounding. A thickness of 0 is treated like a
  // missing one and falls back to 35 um.
  EXPECT_EQ(needed(capacity("{'nets': {'VIN': 3}}",
                            "{'layers': [{'copperUm': 70}, {'copperUm': 17.5}, {'copperUm': 0}, {'copperUm': 35}]}")),
            "B.Cu 1.368 F.Cu 0.684 In1.Cu 7.113 In2.Cu 3.557 ");
}

TEST(current_capacity, RefusesWhatItCannotRate) {
  // Zero amps are refused as a number and as text, just like a missing or empty list of nets.
  for (const char* args : {"{}", "{'nets': {}}", "{'nets': {'VIN': 0}}", "{'nets': {'VIN': '0'}}"}) {
    EXPECT_EQ(capacity(args)["error"].as_text(), "nets is {net: amps}, e.g. {\"VIN\": 3, \"GND\": 3}") << args;
  }
  // The formula has no number for them, and no number is not enough copper.
  EXPECT_EQ(capacity("{'nets': {'VIN': 3}, 'riseC': -10}")["errorCode"].as_text(), "bad_args");
  EXPECT_EQ(capacity("{'nets': {'VIN': 3}, 'platingUm': 0}")["errorCode"].as_text(), "bad_args");

  // GNDA and VI resemble real nets, but a name has to match in full. The unknown names make the
  // whole call fail although VIN is good, and the answer lists the nets to choose from.
  const Json unknown = capacity("{'nets': {'VIN': 3, 'GNDA': 1, 'VI': 1}}");
  EXPECT_EQ(unknown["errorCode"].as_text(), "no_such_net");
  EXPECT_EQ(unknown["error"].as_text(), R"(not nets on this board: ["GNDA", "VI"])");
  EXPECT_EQ(plain(unknown["nets"]), "[VIN,GND,X]");
}

}  // namespace eda
