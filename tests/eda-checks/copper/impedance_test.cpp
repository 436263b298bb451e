/*
 * Runs the `impedance` check on small stack-ups and compares its answers with fixed figures. Each
 * test writes a stack and its arguments as text, sends both through `impedance()`, and reads the
 * per-layer results, the planned rules, the warnings or the error from the returned `Json`. The
 * tests share `kTwoLayers`, a symmetric board whose outer layers must come out equal; odd stacks
 * are written where they are used.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// 0.2 mm of FR-4 between two layers of 35 um.
constexpr const char* kTwoLayers =
    "{'copperLayers': 2, 'totalUm': 270, 'layers': [{'name': 'Top', 'copperUm': 35, 'dielectricUm': 200, 'dk1000': "
    "4300},"
    " {'name': 'Bottom', 'copperUm': 35}]}";

// Both arguments are pasted into the input as they stand, so each must be a complete value; use
// "{}" for no arguments, since an empty text would leave the input malformed.
Json impedance(std::string_view stack, std::string_view args) {
  return run("impedance", json(fill("{'stack': {}, 'args': {}}", {stack, args})));
}

struct ImpedanceCase {
  const char* name;
  const char* args;
  const char* top;  // the answer for the top layer, after its dielectrics
};

// A higher target needs a narrower track, so 151 ohm fails at the 0.01 mm end and 1.7 ohm at the
// 20 mm end. A pair given alone brings no single-ended width, and a failed `z0` leaves the pair's
// result in place.
const ImpedanceCase kImpedances[] = {
    {"50 ohm when nothing is asked", "{}", "width:0.374,z0:50.0"},
    {"a pair as far apart as it is wide", "{'diff': 90}", "diffWidth:0.393,diffGap:0.393,zdiff:90.0,diffZ0:48.5"},
    {"a pair with a fixed gap", "{'diff': 90, 'gapMm': 0.15}", "diffWidth:0.279,diffGap:0.15,zdiff:90.0,diffZ0:58.7"},
    {"targets are solved on their own", "{'z0': 151, 'diff': 90}",
     "z0Error:151 ohm is out of reach on this layer (0.01 to 20 "
     "mm),diffWidth:0.393,diffGap:0.393,zdiff:90.0,diffZ0:48.5"},
    {"below the widest track", "{'z0': 1.7}", "z0Error:1.7 ohm is out of reach on this layer (0.01 to 20 mm)"},
    {"tracks that touch are no pair", "{'diff': 90, 'gapMm': 0}",
     "diffError:90 ohm differential is out of reach on this layer with that gap"},
};

TEST(impedance, SolvesMicrostrips) {
  for (const ImpedanceCase& c : kImpedances) {
    SCOPED_TRACE(c.name);
    const Json answer = impedance(kTwoLayers, c.args);
    EXPECT_EQ(plain(answer["layers"][0]),
              fill("{layer:Top,model:microstrip,copperUm:35.0,dielectricMm:[null,0.2],{},boardLayer:F.Cu}", {c.top}));
    EXPECT_EQ(answer["layers"][1]["width"], answer["layers"][0]["width"]) << "the bottom sees the same dielectric";
  }
}

TEST(impedance, SolvesStriplines) {
  // The middle layer has a dielectric on both sides, 0.2 mm from the layer above and 0.3 mm of its
  // own, which selects the stripline model. The layer filter ignores case.
  const Json answer = impedance(
      "{'layers': [{'dielectricUm': 200, 'dk1000': 4300}, {'copperUm': 17.5, 'dielectricUm': 300, 'dk1000': 4500}, "
      "{}]}",
      "{'layers': ['in1.cu']}");
  EXPECT_EQ(plain(answer["layers"]),
            "[{layer:,model:stripline,copperUm:17.5,dielectricMm:[0.2,0.3],width:0.193,z0:50.0,boardLayer:In1.Cu}]");
}

TEST(impedance, AnswersNoWidthForImpossibleStacks) {
  // A dielectric constant of 0 fails both targets, so no rule may be planned from them, even
  // though `apply` asks for some.
  const Json answer = impedance("{'layers': [{'dielectricUm': 200, 'dk1000': 0}, {}]}",
                                "{'diff': 90, 'z0': 50, 'apply': {'scope': 'x'}}");
  EXPECT_TRUE(answer["layers"][0].contains("z0Error"));
  EXPECT_TRUE(answer["layers"][0].contains("diffError"));
  EXPECT_TRUE(answer["apply"]["rules"].empty());
  EXPECT_EQ(plain(impedance("{'layers': [{'copperUm': 35}]}", "{}")["layers"]),
            "[{layer:,error:no dielectric next to this layer in the stack,boardLayer:F.Cu}]");
}

TEST(impedance, PlansARulePerLayer) {
  // The limits lie 10 % either side of the solved value: 0.374 gives 0.337 to 0.411.
  const Json widths = impedance(kTwoLayers, "{'layers': ['top'], 'apply': {'scope': 'RF'}}")["apply"];
  EXPECT_EQ(plain(widths["rules"]),
            "[{kind:width,min:0.337,preferred:0.374,max:0.411,name:Impedance Top,scope:RF,layer:F.Cu,toolLayer:Top}]");
  // With both targets given, the pair's rule is the one planned. A given name replaces "Impedance"
  // and the layer's name still follows it.
  const Json pairs = impedance(
      kTwoLayers, "{'z0': 50, 'diff': 90, 'layers': ['b.cu'], 'apply': {'scope': 'USB', 'name': 'U'}}")["apply"];
  EXPECT_EQ(plain(pairs["rules"]),
            "[{kind:diffpair,width:0.393,gap:0.393,minWidth:0.354,maxWidth:0.432,minGap:0.354,maxGap:0.432,"
            "name:U Bottom,scope:USB,layer:B.Cu,toolLayer:Bottom}]");
}

TEST(impedance, WarnsOfWhatFabsRarelyMake) {
  const Json answer =
      impedance("{'layers': [{'dielectricUm': 40}, {'name': 'L2', 'dielectricUm': 30}, {}]}", "{'layers': ['L2']}");
  // The width is taken from the answer, so the expected warning needs no solved figure of its own;
  // the assertion before it makes sure that the width is below the limit that the warning quotes.
  const double width = answer["layers"][0]["width"].as_double();
  ASSERT_LT(width, 0.075);
  EXPECT_EQ(
      plain(answer["warnings"]),
      fill("[L2: a 0.04 mm dielectric next to it (a flex coverlay or a stack-up typo?): check the stack-up in the "
           "tool,L2: width {} mm is below what most fabs make (0.075 to 0.1 mm)]",
           {json_text(width)}));
}

TEST(impedance, RefusesWhatItCannotUse) {
  EXPECT_EQ(run("impedance", json("{}"))["error"].as_text(),
            "the input has no stack: pass the layer_stack companion as stack");
  // A stack that reports `ok` as false counts as having no layers, even if it lists one.
  EXPECT_EQ(impedance("{'ok': false, 'layers': [{}]}", "{}")["error"].as_text(), "the stack has no layers");
  EXPECT_EQ(impedance("{'layers': []}", "{}")["errorCode"].as_text(), "no_stack");
  EXPECT_EQ(impedance(kTwoLayers, "{'apply': {}}")["errorCode"].as_text(), "bad_args");
}

}  // namespace
}  // namespace eda
