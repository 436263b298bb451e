// The verb from end to end, on the ngspice of this machine where it has one.

#include <gtest/gtest.h>

#include <filesystem>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

/// A component of two pins that SPICE knows by that letter.
std::string component(std::string_view letter) {
  // One letter fills the name, the prefix and the SPICE prefix alike, so "R" gives a part that is
  // written as a resistor. The pinorder puts pin 1 first among the nodes, which settles the sign
  // of a source.
  return replace_all(R"xml(<deviceset name="LETTER" prefix="LETTER">
<gates><gate name="G$1" symbol="TWO" x="0" y="0"/></gates>
<devices><device name=""><technologies><technology name=""/></technologies></device></devices>
<spice><pinmapping spiceprefix="LETTER"><pinmap gate="G$1" pin="1" pinorder="1"/><pinmap gate="G$1" pin="2" pinorder="2"/>
</pinmapping><model/></spice></deviceset>
)xml",
                     "LETTER", letter);
}

/// A source on +5V, a divider with its middle on N$1, and a capacitor there.
std::string filter_schematic() {
  // V1 puts 5 V across R1 and R2 of 1k each, so N$1 rests at 5 * 1k / 2k = 2.5 V. Its "ac 0"
  // leaves an AC analysis without any excitation, which the test of quiet nets relies on.
  return R"xml(<eagle version="9.6.2"><drawing><grid distance="0.1" unitdist="inch"
unit="inch"/><layers/><schematic><libraries><library name="parts"><packages/>
<symbols><symbol name="TWO"><pin name="1" x="-5.08" y="0" direction="pas"/>
<pin name="2" x="5.08" y="0" direction="pas" rot="R180"/></symbol></symbols>
<devicesets>)xml" +
         component("R") + component("C") + component("V") +
         R"xml(</devicesets></library></libraries><attributes/><variantdefs/><classes>
<class number="0" name="default" width="0" drill="0"/></classes>
<parts><part name="V1" library="parts" deviceset="V" device="" value="dc 5 ac 0"/>
<part name="R1" library="parts" deviceset="R" device="" value="1k"/>
<part name="R2" library="parts" deviceset="R" device="" value="1k"/>
<part name="C1" library="parts" deviceset="C" device="" value="100n"/></parts>
<sheets><sheet><plain/><instances><instance part="V1" gate="G$1" x="10.16" y="0"/>
<instance part="R1" gate="G$1" x="30.48" y="0"/><instance part="R2" gate="G$1" x="50.8" y="0"/>
<instance part="C1" gate="G$1" x="71.12" y="0"/></instances><busses/>
<nets><net name="+5V" class="0"><segment><pinref part="V1" gate="G$1" pin="1"/><pinref part="R1" gate="G$1" pin="1"/>
</segment></net>
<net name="N$1" class="0"><segment><pinref part="R1" gate="G$1" pin="2"/><pinref part="R2" gate="G$1" pin="1"/>
<pinref part="C1" gate="G$1" pin="1"/></segment></net>
<net name="GND" class="0"><segment><pinref part="V1" gate="G$1" pin="2"/><pinref part="R2" gate="G$1" pin="2"/>
<pinref part="C1" gate="G$1" pin="2"/></segment></net></nets></sheet></sheets></schematic></drawing></eagle>)xml";
}

// R1 and C1 give a time constant of 1k * 1u = 1 ms. With "ac 1" the voltage at out is the gain
// itself. The file brings its own .tran line, which counts when a request names no analysis.
constexpr std::string_view kNetlist = "* RC\nV1 in 0 dc 1 ac 1\nR1 in out 1k\nC1 out 0 1u\n.tran 10u 5m\n";

// The shell prints the path of the command when it finds one and nothing otherwise, so an empty
// first line means that there is none.
bool has_ngspice() { return !LinuxProgram({"sh", "-c", "command -v ngspice"}).read_line().empty(); }

// The text has to be valid JSON, as the result of the parser is dereferenced at once.
Json args_of(std::string_view text) { return *parse_json(text); }

/// Of a simulation that gave one value.
double value_of(const Json& reply, std::size_t signal) { return reply["signals"][signal]["y"][0].as_double(); }

TEST(simulate, RunsTheOpenDesign) {
  if (!has_ngspice()) GTEST_SKIP() << "ngspice is not installed";
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::string path = path_text(fusion.home() / "filter.sch");
  ASSERT_EQ(write_file(path, filter_schematic()), "");
  // The file has to be written before it is opened, and its stem, "filter", is the name that
  // expectDocument asks for below.
  fusion.control("open_document", Json::object({{"path", path}}));

  // Without an analysis or probes the reply is the operating point of all nets. They come in lower
  // case, and the signals follow the order of "available": 0 is +5v and 1 is n$1.
  const Json point = program.run("simulate", args_of(R"({"expectDocument": "filter"})"));
  ASSERT_TRUE(point["success"].is_true()) << point;
  EXPECT_EQ(json_text(point["available"]), R"(["+5v","n$1"])");
  EXPECT_NEAR(value_of(point, 0), 5, 1e-6);
  EXPECT_NEAR(value_of(point, 1), 2.5, 1e-6);
  EXPECT_TRUE(point["export"]["success"].is_true());

  // From 1000 to 4000 in steps of 3000 there are two runs. Two probes a run make four signals, the
  // later run behind the first, so 2 and 3 belong to R2 = 4000.
  const Json sweep = program.run("simulate", args_of(R"({"probes": [{"net": "N$1"}, {"current": "V1"}],
      "sweep": {"parameter": "R2", "start": 1000, "stop": 4000, "step": 3000}})"));
  EXPECT_EQ(sweep["runs"], Json(2)) << sweep;
  // N$1 is now at 5 V * 4k / 5k = 4 V.
  EXPECT_NEAR(value_of(sweep, 2), 4, 1e-6);
  // 5 V over 5k is 1 mA. SPICE counts the current that enters the positive pin of a source, so a
  // source that feeds the circuit shows a negative one.
  EXPECT_NEAR(value_of(sweep, 3), -0.001, 1e-9);
  EXPECT_EQ(sweep["signals"][2]["step"], Json("R2 = 4000"));

  // For AC both nets are at 0 V, which has no dB.
  const Json quiet =
      program.run("simulate", args_of(R"({"analysis": {"type": "ac", "points": 1, "start": 1, "stop": 10}})"));
  // A tiny floor stands in for zero: 20 * log10(1e-30) is -600 dB, a number that JSON can hold,
  // where the logarithm of 0 is not.
  EXPECT_NEAR(value_of(quiet, 0), -600, 1e-6) << quiet;
  // The temperatures 0 and 100 make two runs with two signals each, and one entry of totals a run.
  // Resistors are noisier when hot, so the total at 0 degrees has to be the smaller.
  const Json noise = program.run("simulate", args_of(R"({"analysis": {"type": "noise", "source": "V1", "output": "N$1",
      "points": 5, "start": 10, "stop": 1000}, "temperatures": {"start": 0, "stop": 100, "step": 100}})"));
  EXPECT_EQ(noise["signals"].size(), 4u) << noise;
  EXPECT_LT(noise["totals"][0]["onoise"].as_double(), noise["totals"][1]["onoise"].as_double()) << noise;
}

// Runs netlists from a file while Fusion is closed. A test may overwrite the file or put a script
// in place of the simulator before it calls simulate(), which starts from the path of that file.
class SimulateNetlist : public testing::Test {
 protected:
  // The members are ready before this body runs, so the path is known. Each test gets a new
  // fixture and thus the unchanged RC netlist.
  SimulateNetlist() { EXPECT_EQ(write_file(netlist, kNetlist), ""); }

  // What the test passes is merged over the default, so it can even replace netlistPath, as the
  // test of an absent file does.
  Json simulate(std::string_view more = "{}") const {
    Json args = Json::object({{"netlistPath", path_text(netlist)}});
    args.merge(args_of(more));
    return program.run("simulate", args);
  }
  /// In place of Fusion's ngspice.
  void installs(std::string_view script) const {
    const fs::path path = fusion.home() /
                          "AppData/Local/Autodesk/webdeploy/production/new/Applications/Electron/"
                          "LibEagle/ngspice/bin/ngspice_con.exe";
    write_program(path, script);
    // Writing sets the time to now, so this has to follow it. An hour ahead makes the script newer
    // than any copy written up to this point.
    fs::last_write_time(path, fs::file_time_type::clock::now() + std::chrono::hours(1));
  }

  // Declared first because the two members below are built from it; C++ initialises members in
  // this order and destroys them in reverse.
  const Simulator fusion{Simulator::Fusion::closed};
  const TemporaryProgram program{fusion};
  // The space in the folder name makes each of these tests check that paths are passed on whole.
  const fs::path netlist = fusion.home() / "my filter/rc.cir";
};

TEST_F(SimulateNetlist, RunsTheFilesOwnAnalysisWithoutFusion) {
  if (!has_ngspice()) GTEST_SKIP() << "ngspice is not installed";
  // 5 ms in steps of 10 us are about 500 samples, so the limit of 50 really has to thin them out.
  const Json step = simulate(R"({"points": 50})");
  ASSERT_TRUE(step["success"].is_true()) << step;
  EXPECT_EQ(step["analysis"], Json(".tran 10u 5m"));
  // Nothing was exported from a design, since the netlist came from a file.
  EXPECT_TRUE(step["export"].is_null());
  EXPECT_LE(step["signals"][0]["x"].size(), 50u);
}

TEST_F(SimulateNetlist, TellsGainAndPhase) {
  if (!has_ngspice()) GTEST_SKIP() << "ngspice is not installed";
  // The frequency is the corner of the filter, 1 / (2 * pi * 1k * 1u) = 159.15494 Hz. There the
  // gain is 1 / sqrt(2), or -3.0103 dB, and the phase lags by 45 degrees. Equal start and stop
  // with one linear point give one value.
  const Json filter = simulate(R"({"probes": [{"net": "out"}],
      "analysis": {"type": "ac", "sweep": "lin", "points": 1, "start": 159.15494, "stop": 159.15494}})");
  EXPECT_NEAR(value_of(filter, 0), -3.0103, 1e-3) << filter;
  EXPECT_NEAR(filter["signals"][0]["phase"][0].as_double(), -45, 1e-3);
}

TEST_F(SimulateNetlist, TellsATransferFunction) {
  if (!has_ngspice()) GTEST_SKIP() << "ngspice is not installed";
  // At DC the capacitor carries no current: the gain is 1, and seen from out there is just R1 with
  // its 1000 ohms.
  const Json gain = simulate(R"({"analysis": {"type": "raw", "text": ".tf v(out) V1"}})");
  ASSERT_EQ(gain["signals"].size(), 3u) << gain;
  EXPECT_NEAR(value_of(gain, 0), 1, 1e-6);
  EXPECT_TRUE(contains(lower(gain["signals"][1]["signal"].as_text()), "output_impedance")) << gain;
  EXPECT_NEAR(value_of(gain, 1), 1000, 1e-3);
}

TEST_F(SimulateNetlist, SaysThatASourceIsMissing) {
  if (!has_ngspice()) GTEST_SKIP() << "ngspice is not installed";
  // Here ngspice itself turns the run down, and its word has to reach the caller rather than an
  // empty result.
  const Json transfer = simulate(R"({"analysis": {"type": "raw", "text": ".tf v(out) V9"}})");
  EXPECT_TRUE(contains(transfer["error"].as_text(), "aborted")) << transfer;
  // A current through an unknown source gets as far as ngspice and fails there, unlike an unknown
  // net, which is refused as no_such_probe.
  const Json probe = simulate(R"({"probes": [{"current": "V9"}]})");
  EXPECT_EQ(probe["errorCode"], Json("simulation_failed"));
  EXPECT_TRUE(contains(probe["error"].as_text(), "no such vector")) << probe;
}

TEST_F(SimulateNetlist, TakesModelsFromIncludedFilesButNoCommands) {
  if (!has_ngspice()) GTEST_SKIP() << "ngspice is not installed";
  const fs::path folder = netlist.parent_path();
  // Wherever this command is carried out, it leaves a file named ran. It is planted in several
  // places, so one look for that file at the end covers them all.
  const std::string command = "echo x > ran\n", block = ".control\n" + command + ".endc\n";
  // The micro sign is a lone Latin-1 byte, not valid UTF-8. The literal is split behind it because
  // F is a hex digit and would join the escape. The .lib line is meant from the folder of this
  // file, not from that of the netlist.
  ASSERT_EQ(write_file(folder / "models/a b.mod",
                       "* 10 \xB5"
                       "F\n*#" +
                           command + block + ".lib corners.lib slow\n"),
            "");
  // The section has to be chosen by name whatever its case: slow gives R2 = 3k and fast would give
  // 1k.
  ASSERT_EQ(write_file(folder / "models/corners.lib",
                       ".lib fast\nR2 out 0 1k\n.endl\n.LIB slow\nR2 out 0 3k\n" + block + ".endl slow\n"),
            "");
  // ngspice reads a file of this name from its working directory when it starts, so a run in the
  // netlist's folder would carry out the command.
  ASSERT_EQ(write_file(folder / ".spiceinit", command), "");
  // ngspice takes a deck that is titled *ng_script for a script. The quotes keep the file name
  // with its space in one piece.
  ASSERT_EQ(write_file(netlist, "* t\n.title *ng_script\nV1 in 0 1\nR1 in out 1k\n.INC \"models/a b.mod\"\n"), "");
  const Json reply = simulate(R"({"probes": [{"net": "out"}]})");
  // 1 V * 3k / 4k = 0.75 V shows that the slow section came in; with the fast one it would be 0.5
  // V.
  EXPECT_NEAR(value_of(reply, 0), 0.75, 1e-6) << reply;
  EXPECT_EQ(simulate(R"({"analysis": {"type": "raw", "text": ".inc models/corners.lib"}})")["errorCode"],
            Json("bad_args"));
  EXPECT_FALSE(fs::exists(folder / "ran"));

  // The netlist is rc.cir, so the first line includes itself. The others name a file that isn't
  // there and a section that the library lacks.
  for (const char* line : {".include rc.cir", ".include nowhere.mod", ".lib models/corners.lib typical"}) {
    ASSERT_EQ(write_file(netlist, std::string(kNetlist) + line), "");
    EXPECT_EQ(simulate()["errorCode"], Json("netlist_unreadable")) << line;
  }
}

TEST_F(SimulateNetlist, GivesUpOnFilesThatIncludeEachOtherTwice) {
  // m0 to m13 include the next file twice and m14 is empty. No file includes itself, so a check
  // for cycles finds nothing, yet m14 would be read 2^14 = 16384 times.
  const auto include = [](int i) { return fill(".include m{}\n", {std::to_string(i)}); };
  for (int i = 0; i < 15; ++i)
    ASSERT_EQ(
        write_file(netlist.parent_path() / ("m" + std::to_string(i)), i < 14 ? include(i + 1) + include(i + 1) : ""),
        "");
  ASSERT_EQ(write_file(netlist, std::string(kNetlist) + include(0)), "");
  EXPECT_EQ(simulate()["errorCode"], Json("netlist_unreadable"));
}

TEST_F(SimulateNetlist, WarnsOfValuesThatSpiceMisreads) {
  if (!has_ngspice()) GTEST_SKIP() << "ngspice is not installed";
  EXPECT_FALSE(simulate().contains("warning"));
  // SPICE stops at the k and drops the 7, so both resistors are 4k and out is at 0.5 V. Read as
  // 4.7k, it would be 4 / 8.7 = 0.46 V.
  ASSERT_EQ(write_file(netlist, "* t\nV1 in 0 1\nR1 in out 4k7\nR2 out 0 4k\n"), "");
  const Json reply = simulate();
  EXPECT_NEAR(value_of(reply, 1), 0.5, 1e-6) << "4k7 is 4k";
  EXPECT_TRUE(reply["warning"].as_text().ends_with(": R1 4k7 (write 4.7k)")) << reply;
}

TEST_F(SimulateNetlist, ProbesBusLinesAndInvertedSignals) {
  if (!has_ngspice()) GTEST_SKIP() << "ngspice is not installed";
  // Three equal resistors share 3 V, which leaves 2 V at D[0] and 1 V at !RESET. Brackets and an
  // exclamation mark have to survive both the netlist and the probes.
  ASSERT_EQ(write_file(netlist, "* t\nV1 in 0 3\nR1 in D[0] 1k\nR2 D[0] !RESET 1k\nR3 !RESET 0 1k\n"), "");
  const Json reply = simulate(R"({"probes": [{"net": "D[0]"}, {"net": "!RESET"}]})");
  EXPECT_EQ(json_text(reply["available"]), R"(["in","d[0]","!reset"])") << reply;
  EXPECT_NEAR(value_of(reply, 0), 2, 1e-6);
  EXPECT_NEAR(value_of(reply, 1), 1, 1e-6);
}

TEST_F(SimulateNetlist, FailsWhenTheSignalsAreNotThoseAskedFor) {
  if (!has_ngspice()) GTEST_SKIP() << "ngspice is not installed";
  // From 0.5 s on the root is of a negative number, so a run to 1 s breaks off halfway. The
  // signals up to there must not pass for the whole.
  ASSERT_EQ(write_file(netlist, "* t\nB1 in 0 v=sqrt(0.5-time)\nR1 in out 1k\nD1 out 0 dm\n.model dm d\n"), "");
  // The second case sweeps a parameter that the diode doesn't have. Were that ignored, both runs
  // would show the same circuit under different labels.
  for (const auto& [args, reason] : {
           std::pair{R"({"analysis": {"type": "tran", "step": 0.01, "stop": 1}})", "aborted"},
           {R"({"sweep": {"parameter": "D1.FOO", "start": 1, "stop": 2, "step": 1}})", "no such parameter"},
       }) {
    const Json reply = simulate(args);
    EXPECT_EQ(reply["errorCode"], Json("simulation_failed")) << args;
    EXPECT_TRUE(contains(reply["error"].as_text(), reason)) << reply["error"];
  }
}

TEST_F(SimulateNetlist, TellsWhyThereAreNoSignals) {
  // exec makes the sleep take the place of the shell, so stopping the process ends the sleep as
  // well and leaves no child behind.
  installs("#!/bin/sh\nexec sleep 1000\n");
  const Json late = simulate(R"({"timeoutSec": 5})");
  EXPECT_EQ(late["error"], Json("ngspice ran past 5s and was stopped")) << late;
  // The script writes a version line to its fourth argument and no data. The engine's name in the
  // reply is taken from that line; equal start and stop still make one run, "T = 1".
  installs("#!/bin/sh\necho 'ngspice-36 : Circuit level' > \"$4\"\n");
  const Json silent = simulate(R"({"temperatures": {"start": 1, "stop": 1, "step": 1}})");
  EXPECT_EQ(silent["error"], Json("run T = 1: ngspice wrote no data")) << silent;
  EXPECT_EQ(silent["engine"], Json("ngspice 36 (Fusion's bundled LibEagle/ngspice)"));

  EXPECT_EQ(simulate(R"({"probes": [{"net": "nope"}]})")["errorCode"], Json("no_such_probe"));
  EXPECT_EQ(simulate(R"({"netlistPath": "/nowhere.cir"})")["errorCode"], Json("netlist_unreadable"));
  // The leading underscore marks a part without a SPICE model; the message names the part without
  // it.
  ASSERT_EQ(write_file(netlist, "* empty\n_R7 a b\n"), "");
  EXPECT_EQ(simulate()["error"], Json("no part on the sheet has a SPICE model (1 without: R7)"));
  // The netlist still has no usable part, but without a simulator that is what the reply tells
  // first.
  fs::remove_all(fusion.home() / "AppData/Local/Autodesk/webdeploy");
  EXPECT_EQ(simulate()["errorCode"], Json("no_simulator"));
}

}  // namespace
