/*
 * Turns requests in JSON into the text that ngspice gets, and compares it. read_analysis gives one
 * analysis line or throws a Refusal; read_probes gives the probes that wrdata_vectors writes as
 * vectors. Both look names up in a scanned netlist, so a request can say V1 where the netlist has
 * V_V1. line_of returns the line or the refusal's message, which lets one table hold good and bad
 * requests.
 */
#include "bridge/simulation/spice_analysis.h"

#include <gtest/gtest.h>

#include "bridge/common/refusal.h"

namespace {

// The .tran line is what a bare string such as "ac" falls back to, while an object without a type
// gives .op.
const NetlistScan kNetlist = scan_netlist("* title\nV_V1 IN 0 1\nR_R1 IN N$1 1k\nR_R2 N$1 +5V 1k\n.tran 1u 1m\n");

// Nets that are numbers may be asked for as the number 2, not just as text.
const NetlistScan kNumberedNets = scan_netlist("* title\nV1 1 0 1\nR1 1 2 1k\nR2 2 0 1k\n");

/// The analysis line, or why there is none.
std::string line_of(std::string_view analysis, const NetlistScan& netlist = kNetlist) {
  try {
    return read_analysis(*parse_json(analysis), netlist).line;
  } catch (const Refusal& refusal) {
    // A wrong code doesn't end the test here, so the message is still compared.
    EXPECT_EQ(refusal.reply["errorCode"], Json("bad_args"));
    return refusal.reply["error"].as_text();
  }
}

}  // namespace

TEST(read_analysis, WritesTheLine) {
  // Numbers are normalised: 20.7 points become 20 and the text "1e1" becomes 10. A line break is
  // refused in a source name as well as in raw text, as the rest would be a line of its own.
  const std::pair<const char*, const char*> cases[] = {
      {R"({})", ".op"},
      {R"({"type": null})", ".op"},
      {R"("ac")", ".tran 1u 1m"},
      {R"({"type": "ac", "points": 20.7, "start": "1e1", "stop": 1000000})", ".ac dec 20 10 1000000"},
      {R"({"type": "ac", "points": 20, "sweep": "log"})", "ac sweep is dec, oct or lin"},
      {R"({"type": "ac", "points": 20, "start": 1000})", "ac needs points, start and stop (Hz)"},
      {R"({"type": "tran", "step": 1e-6, "stop": 1e-3, "start": 5e-4})", ".tran 0.000001 0.001 0.0005"},
      {R"({"type": "tran", "step": 1e-6, "stop": 1e-3})", ".tran 0.000001 0.001"},
      {R"({"type": "dc", "source": "V1", "start": 0, "stop": 5, "step": 0.5})", ".dc v_v1 0 5 0.5"},
      {R"({"type": "dc", "source": "temp", "start": 0, "stop": 5, "step": 0.5})", ".dc temp 0 5 0.5"},
      {R"({"type": "noise", "source": "V1", "output": "N$1", "reference": "IN", "points": 10, "start": 1, "stop": 100})",
       ".noise v(n$1,in) v_v1 dec 10 1 100"},
      {R"({"type": "noise", "source": "V2", "output": "IN", "points": 10, "start": 1, "stop": 100})",
       "noise source V2 is not in the netlist"},
      {R"({"type": "raw", "text": "  .tf v(in) v_v1 "})", ".tf v(in) v_v1"},
      {R"({"type": "raw", "text": "tf"})", "raw needs text, a SPICE analysis line such as .ac dec 20 10 1meg"},
      {R"({"type": "raw", "text": ".op\n.control\nshell rm"})", "an analysis is one line"},
      {R"({"type": "dc", "source": "V1\nshell", "start": 0, "stop": 5, "step": 1})", "an analysis is one line"},
      {R"({"type": "pz"})", "analysis type pz is op, dc, ac, tran, noise or raw"},
  };
  for (const auto& [analysis, line] : cases) EXPECT_EQ(line_of(analysis), line) << analysis;
  // With no analysis in the netlist either, .op remains.
  EXPECT_EQ(line_of("null", {}), ".op");
  EXPECT_EQ(
      line_of(R"({"type": "noise", "source": "V1", "output": 2, "points": 10, "start": 1, "stop": 9})", kNumberedNets),
      ".noise v(2) v1 dec 10 1 9");
}

TEST(read_probes, NamesWhatNgspiceWrites) {
  Json missing;
  const Json args = *parse_json(R"({"probes": [{"net": "IN"}, {"net": "NOPE"}, {"foo": 1}, {"current": "V1"},
      {"current": "V9"}, {"net": "N$1"}, {"current": "v1);shell"}]})");
  const std::vector<ProbeSpec> probes = read_probes(args, kNetlist, missing);
  // An entry with neither net nor current is dropped without being told. V9 has the form of a name
  // and passes though the netlist lacks it; "v1);shell" has not.
  EXPECT_EQ(json_text(missing), R"([{"net":"NOPE"},{"current":"v1);shell"}])");
  // ngspice expands $ in commands, so the net is quoted and its $ spelt through a variable.
  EXPECT_EQ(wrdata_vectors(probes, false), R"(v(in) i(v_v1) i(v9) v("n{$dollar}1"))");
  EXPECT_EQ(probes[1].label, "I(V1)");
  // The 1e-30 keeps the logarithm finite for a net at 0 V.
  EXPECT_EQ(wrdata_vectors({probes[0]}, true), "db(v(in)+1e-30) cph(v(in))");

  EXPECT_EQ(wrdata_vectors(read_probes(*parse_json(R"({"probes": [{"net": 2}]})"), kNumberedNets, missing), false),
            "v(2)");

  // Without probes all three nets are taken, in the netlist's order, and maxProbes cuts that list
  // from its end.
  EXPECT_EQ(read_probes(Json::object(), kNetlist, missing).size(), 3u);
  EXPECT_EQ(read_probes(*parse_json(R"({"maxProbes": 1})"), kNetlist, missing)[0].label, "V(IN)");
}
