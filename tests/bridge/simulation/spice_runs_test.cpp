/*
 * Checks how a request for sweeps, temperatures or random tolerances becomes a list of simulator
 * runs, and how SPICE numbers are read. The requests go as JSON through runs_of, which hands them
 * to read_runs with one shared netlist and flattens the answer to a line of text. A refusal comes
 * back through the same string, so good and bad requests share one table of cases.
 */
#include "bridge/simulation/spice_runs.h"

#include <gtest/gtest.h>

#include "bridge/common/refusal.h"
#include "bridge/simulation/spice_tolerances.h"
#include "core/base/arguments.h"
#include "core/base/text.h"

namespace {

// R_R4 is there to be found as R4, and Q1 leads to its .model line. R5 and R6 have values that are
// no plain numbers, so that random draws must pass over them.
const NetlistScan kNetlist = scan_netlist(
    "* title\nR1 OUT 0 1k\nR_R4 OUT IN 1k\nC1 OUT 0 10n\nR5 OUT 0 {RLOAD}\nR6 OUT 0 10*k\nQ1 OUT IN 0 Q2N3904\n"
    ".model Q2N3904 NPN(BF=100)\n");

/// "label: command; command" for each run, or why there are none.
std::string runs_of(std::string_view args) {
  try {
    std::vector<std::string> runs;
    for (const SimRun& run : read_runs(*parse_json(args), kNetlist))
      runs.push_back(run.label.value_or("") + ": " + join(run.commands, "; "));
    return join(runs, " | ");
  } catch (const Refusal& refusal) {
    // The two kinds of exception carry their message differently: a Refusal in its JSON reply, a
    // BadArgument in what().
    return refusal.reply["error"].as_text();
  } catch (const BadArgument& refused) {
    return refused.what();
  }
}

}  // namespace

TEST(read_runs, ExpandsSweepsAndTemperatures) {
  // A request without a sweep still gives one run, with no label and no commands, hence ": ".
  // Steps stop at the last value within range: from 4.7e-12 in steps of 4.7e-12 up to 1e-11 there
  // are two values, since the third would be 1.41e-11. With both a sweep and temperatures the
  // label names the part first, but the temperature is set first. Raising maxRuns helps up to
  // 10000; beyond that the message no longer offers it.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"sweep": null})", ": "},
      {R"({"sweep": {"parameter": "R4", "start": 100, "stop": 200, "step": 100}})",
       "R4 = 100: alter r_r4 = 100 | R4 = 200: alter r_r4 = 200"},
      {R"({"sweep": {"parameter": "Q1.BF", "start": 100, "stop": 100, "step": 1}})",
       "Q1.BF = 100: altermod q2n3904 bf = 100"},
      {R"({"sweep": {"parameter": "C1", "start": 4.7e-12, "stop": 1e-11, "step": 4.7e-12}})",
       "C1 = 0.0000000000047: alter c1 = 0.0000000000047 | C1 = 0.0000000000094: alter c1 = 0.0000000000094"},
      {R"({"temperatures": {"start": -40, "stop": 85, "step": 62.5}})",
       "T = -40: option temp = -40 | T = 22.5: option temp = 22.5 | T = 85: option temp = 85"},
      {R"({"sweep": {"parameter": "R1", "start": 1, "stop": 1, "step": 1},
           "temperatures": {"start": 0, "stop": 0.3, "step": 0.3}})",
       "R1 = 1, T = 0: option temp = 0; alter r1 = 1 | R1 = 1, T = 0.3: option temp = 0.3; alter r1 = 1"},
      {R"({"sweep": {}})", R"(sweep.parameter is a part ("R4") or a model parameter ("Q1.BF"))"},
      {R"({"sweep": {"parameter": "R9", "start": 1, "stop": 1, "step": 1}})", "sweep: no part R9 in the netlist"},
      {R"({"sweep": {"parameter": "R1.BF", "start": 1, "stop": 1, "step": 1}})",
       "sweep: R1 has no .model in the netlist to set BF on"},
      {R"({"sweep": {"parameter": "Q1.BF;shell", "start": 1, "stop": 1, "step": 1}})",
       "sweep: Q1 has no .model in the netlist to set BF;shell on"},
      {R"({"sweep": {"parameter": "R1", "start": 1, "step": 1}})",
       "sweep: start, stop and a step above 0 are required"},
      {R"({"sweep": {"parameter": "R1", "start": 0, "stop": 1, "step": 1, "scale": "dec"}})",
       "sweep: dec and oct need 0 < start <= stop"},
      {R"({"sweep": {"parameter": "R1", "start": 1, "stop": 10, "step": 1, "scal": "dec"}})",
       "scal isn't known here. Did you mean scale?"},
      {R"({"temperatures": {"start": 1, "stop": 0, "step": 1}})", "temperatures: stop is below start"},
      {R"({"maxRuns": 4, "temperatures": {"start": 1, "stop": 5, "step": 1}})",
       "5 runs asked; the cap is 4 (maxRuns raises it)"},
      {R"({"maxRuns": 1000000000000, "temperatures": {"start": 0, "stop": 1, "step": 1e-6}})",
       "1000001 runs asked; the cap is 10000"},
  };
  for (const auto& [args, runs] : cases) EXPECT_EQ(runs_of(args), runs) << args;

  // With the scale dec, step is the number of points per decade. Two of them make the factor the
  // square root of 10, so 1 to 1000 takes seven values. The first five characters of a label, "R1
  // = ", are cut off.
  std::string values;
  for (const SimRun& run :
       read_runs(*parse_json(R"({"sweep": {"parameter": "R1", "start": 1, "stop": 1000, "step": 2, "scale": "dec"}})"),
                 kNetlist))
    values += run.label->substr(5) + " ";
  EXPECT_EQ(values, "1 3.16227766 10 31.622776602 100 316.227766017 1000 ");
}

TEST(read_runs, DrawsValuesWithinTheirTolerances) {
  // Exact values can be expected because the draws repeat from one call to the next. At 5 percent
  // R1 has to lie between 950 and 1050. A tolerance of 0, as number or text, still lists the part
  // with its nominal value, and the default cap is 50 runs.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"runs": 1, "tolerances": {"resistor": 5}})",
       "run 1: R1 = 1006.7, R4 = 1024.6: alter r1 = 1006.7; alter r_r4 = 1024.6"},
      {R"({"runs": 1, "tolerances": {"capacitor": 0}})", "run 1: C1 = 0.00000001: alter c1 = 0.00000001"},
      {R"({"runs": 1, "tolerances": {"capacitor": "0"}})", "run 1: C1 = 0.00000001: alter c1 = 0.00000001"},
      {R"({"runs": 1, "tolerances": {"resistor": 5, "capasitor": 10}})",
       "capasitor isn't known here. Did you mean capacitor?"},
      {R"({"runs": 0})", "monteCarlo.runs is the number of runs (1 or more)"},
      {R"({"runs": 1000000000})", "1000000000 runs asked; the cap is 50 (maxRuns raises it)"},
      {R"({"runs": 1, "distribution": "normal"})", "monteCarlo.distribution is uniform or gaussian, not normal"},
      {R"({"runs": 1, "tolerances": {"inductor": 5}})",
       "monteCarlo: no resistor, capacitor or inductor with a tolerance and a plain value in the netlist"},
  };
  // The inner pair of braces is the place that fill replaces with the case's object.
  for (const auto& [monte_carlo, runs] : cases)
    EXPECT_EQ(runs_of(fill(R"({"monteCarlo": {}})", {monte_carlo})), runs) << monte_carlo;

  const std::string gaussian =
      runs_of(R"({"monteCarlo": {"runs": 1, "distribution": "gaussian", "tolerances": {"resistor": 5}}})");
  // The tolerance is the same as in the first case, but the other distribution gives R1 another
  // value than 1006.7.
  EXPECT_TRUE(gaussian.starts_with("run 1: R1 = 999.53,")) << gaussian;
}

TEST(spice_value, ReadsPlainValuesOnly) {
  // An exponent and a suffix multiply, so 1e+3k is 1e6, and the unit after a suffix is skipped, as
  // in 100nF. Expressions, a non-ASCII micro sign and a number too large for a double give no
  // value. The comparison is exact, so 10u has to come out as the very double 1e-5.
  const std::pair<const char*, std::optional<double>> cases[] = {
      {"4.7k", 4700}, {"10u", 1e-5},   {"1MEG", 1e6}, {"100nF", 1e-7},    {"2.2e-9", 2.2e-9},    {"1e+3k", 1e6},
      {"1.5e", 1.5},  {"{RLOAD}", {}}, {"10*k", {}},  {"10\xc2\xb5", {}}, {"1e99999999999", {}},
  };
  for (const auto& [text, value] : cases) EXPECT_EQ(spice_value(text), value) << text;
}
