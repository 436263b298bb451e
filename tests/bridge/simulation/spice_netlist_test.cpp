/*
 * Scans short netlists and compares what is kept for the deck with what is set apart: nets to
 * probe, analysis lines and parts without a model. Helpers then look up elements, models and
 * doubtful values in that result. The tables put a title before their case, because a first line
 * that isn't a command counts as the title and not as an element. Where a line might start a
 * program once ngspice has filled it in, scan_netlist throws a Refusal and there is no result.
 */
#include "bridge/simulation/spice_netlist.h"

#include <gtest/gtest.h>

#include "bridge/common/refusal.h"
#include "core/base/text.h"

TEST(scan_netlist, TellsTheCircuitFromTheRest) {
  // The continuation "+ 1k" belongs to R_R4 although a remark lies between. It is joined to the
  // element, its plus turned into a blank, and the remark follows.
  const NetlistScan scan = scan_netlist(
      "* EAGLE\r\n"
      "_R7 N1 N2\n"
      "  V_V1 IN GND 5 \n"
      "R_R4 IN OUT\n* a remark in between\n+ 1k\n"
      ".AC DEC 10\n+ 1 1MEG\n"
      ".options reltol=1e-4\n"
      ".control\nrun\nshell echo\n.endc\n"
      ".subckt AMP a b\nRin a mid 1k\n.ends\n"
      ".model QMOD NPN(BF=100)\n"
      ".END\n");
  EXPECT_EQ(scan.unmapped, std::vector<std::string>{"R7"});
  EXPECT_EQ(scan.analyses, std::vector<std::string>{".AC DEC 10  1 1MEG"});
  // The control block, the analysis, the unmapped part and .END are gone, as are the carriage
  // returns and the indents.
  EXPECT_EQ(join(scan.body, "\n"),
            "* EAGLE\nV_V1 IN GND 5\nR_R4 IN OUT  1k\n* a remark in between\n.options reltol=1e-4\n"
            ".subckt AMP a b\nRin a mid 1k\n.ends\n.model QMOD NPN(BF=100)");
  // GND is ground and no net to probe. N1 and N2 hang on the unmapped part alone, and the nodes
  // inside AMP are not reachable by these names.
  EXPECT_EQ(join(scan.nets, " "), "in out");
  EXPECT_EQ(join(model_names(scan.body), " "), "qmod");

  // A part is found by its own name behind the prefix or by the whole element name, whatever the
  // case.
  EXPECT_EQ(find_element(scan, "r4"), "R_R4 IN OUT  1k");
  EXPECT_EQ(find_element(scan, "R_r4"), "R_R4 IN OUT  1k");
  EXPECT_FALSE(find_element(scan, "4")) << "part of a name";
  EXPECT_FALSE(find_element(scan, "Rin")) << "only in a subcircuit, where no command reaches it";
}

TEST(scan_netlist, FindsTheNetsOfEveryKindOfElement) {
  // How many words are nets depends on the first letter. The last word of an X before its
  // parameters is the subcircuit, and a K names inductors instead of nets. A semicolon starts a
  // remark, so "A;B" leaves a. A name with a backquote is left out.
  const std::pair<const char*, const char*> cases[] = {
      {"R1 OUT 0 1k", "out"},
      {"Q1 C B E QMOD", "c b e"},
      {"M1 D G S B NMOS", "d g s b"},
      {"X1 A B SUB", "a b"},
      {"X1 A B SUB params: gain=2", "a b"},
      {"X1", ""},
      {"K1 L1 L2 0.99", ""},
      {"E1 A 0 VALUE = {V(B)*2}", "a"},
      {"R1 A;B C 1k", "a"},
      {"R1 !RST +5V 1k", "!rst +5v"},
      {"R1 a`b +5V 1k", "+5v"},
  };
  for (const auto& [element, nets] : cases)
    EXPECT_EQ(join(scan_netlist(std::string("* title\n") + element).nets, " "), nets) << element;
}

TEST(scan_netlist, TakesTheFirstLineAsTheTitleWhateverItSays) {
  // Titles that look like an element or an unmapped part must add neither nets nor parts. They are
  // kept as a remark, and an empty one as an empty line, so the circuit still starts on the second
  // line.
  for (const std::string title : {"Low pass filter", "R1 in out 1k", "Vref to 0 V", "_R7 a b", ""}) {
    const NetlistScan scan = scan_netlist(title + "\nV1 in 0 1\n");
    EXPECT_EQ(join(scan.body, "|"), (title.empty() ? "" : "* " + title) + "|V1 in 0 1");
    EXPECT_TRUE(join(scan.nets, " ") == "in" && scan.unmapped.empty()) << title;
  }
  EXPECT_EQ(scan_netlist(".param r=1k\nV1 in 0 1\n").body[0], ".param r=1k") << "ngspice takes no command for a title";
}

TEST(scan_netlist, LetsNoCommandIntoTheDeck) {
  // A start of the word is enough to open or close a block, so .controlled and .endcontrol count
  // too. Comparing the whole body shows that no piece of a block stays behind.
  for (const std::string commands : {" *# shell calc", ";#shell calc", "µ#shell calc",
                                     ".controlled\nshell calc\n.endcontrol", ".CONTROL;\nshell calc\n.endc"})
    EXPECT_EQ(join(scan_netlist("* title\n" + commands + "\nR1 a 0 1k").body, "\n"), "* title\nR1 a 0 1k") << commands;
}

TEST(scan_netlist, RefusesAModelThatMightRunAProgram) {
  // A d_process model runs the program that process_file names. The .param line makes t that very
  // word, so a type, a model name or a line start that is filled in later can't be judged by
  // reading it, and is refused.
  for (const std::string line :
       {R"(.MODEL run D_process (process_file="calc"))", R"(.model x {t}(process_file="calc"))", ".model x d_{t}(a=1)",
        ".model {two} d", ".model x &t", ".model x 't'", "{m} x d", "'m' x d", ".{m} x d", ".model x ako:y {t}"})
    EXPECT_THROW(scan_netlist("* title\n.param t=\"d_process\"\n" + line), Refusal) << line;
  // Braces are fine once the type is plain to read, as in BF={gain}, and so they are in
  // conditions, remarks and sources. The size of 2 is the title and the line, kept.
  for (const std::string line :
       {".model QMOD NPN(BF={gain})", ".model 2N2222A/PLP npn bf=200", ".MODEL x ako:y NPN (BF=1)",
        ".model sw1 SW (vt=1)", ".model d1 D", ".if(a>{b})", "*{no} command", "B1 a 0 v={x}"})
    EXPECT_EQ(scan_netlist("* title\n" + line).body.size(), 2u) << line;
}

TEST(misread_values, NamesWhatSpiceReadsOtherwiseThanPeople) {
  // In SPICE M is milli in either case, so 1M is 0.001, and F is femto, so 1F is 1e-15. What
  // follows the scale letter is ignored: 4k7 is 4k. A small m is left alone, since people read it
  // as milli too, and the source V1 isn't warned about.
  const std::pair<const char*, const char*> cases[] = {{"R_R4 a b 1M", "R_R4 1M (write 1MEG)"},
                                                       {"R1 a b 4k7", "R1 4k7 (write 4.7k)"},
                                                       {"R1 a b 0R1", "R1 0R1 (write 0.1)"},
                                                       {"r1 a b 2M2", "r1 2M2 (write 2.2MEG)"},
                                                       {"C1 a b 4,7µF", "C1 4,7uF (write 4.7u)"},
                                                       {"C1 a b 1F", "C1 1F (write 1)"},
                                                       {"C1 a b 1u", ""},
                                                       {"R1 a b 1MEG", ""},
                                                       {"R1 a b 10m", ""},
                                                       {"R1 a b 1e3", ""},
                                                       {"R1 a b 10R", ""},
                                                       {"R1 a b {r}", ""},
                                                       {"L1 a b 4.7uH", ""},
                                                       {"V1 a b 1M", ""}};
  for (const auto& [element, told] : cases)
    EXPECT_EQ(join(misread_values(scan_netlist(std::string("* title\n") + element)), ", "), told) << element;
}

TEST(scan_netlist, ReadsValuesWithTheirRatings) {
  const std::pair<const char*, const char*> cases[] = {
      {"R1 a b 10k 1%", "R1 a b 10k"},          {"R1 a b 100 ±5% 0603", "R1 a b 100"},
      {"C1 a b 100nF 50V X7R", "C1 a b 100nF"}, {"C1 a b 10\u03bcF/16V", "C1 a b 10uF"},
      {"L1 a b 4.7 \u00b5H", "L1 a b 4.7uH"},   {"R1 a b 10k 2", "R1 a b 10k 2"},
      {"C1 a b 1 uF 50 V 0805", "C1 a b 1uF"},  {"R1 a b 10 MEG 100ppm", "R1 a b 10MEG"},
      {"R1 a b 100 R 0.25W", "R1 a b 100R"},    {"C1 a b 1u 50V ic=0", "C1 a b 1u ic=0"},
      {"R1 a b 10k DNP", "R1 a b 10k DNP"},     {"R1 a b 100 NC", "R1 a b 100 NC"},
      {"C1 a b 1u ic=0", "C1 a b 1u ic=0"},     {"R1 a b 10k rmodel", "R1 a b 10k rmodel"},
      {"R1 a b {r} 1%", "R1 a b {r} 1%"},       {"V1 a b 5 1%", "V1 a b 5 1%"}};
  // elements leaves out the title, so the case is the first entry; at() throws if the line was not
  // taken for an element.
  for (const auto& [element, read] : cases)
    EXPECT_EQ(scan_netlist(std::string("* title\n") + element).elements.at(0), read) << element;
}

TEST(scan_netlist, SeesTheWordsThatNgspiceWillSee) {
  // ngspice skips a carriage return within a line.
  EXPECT_EQ(join(scan_netlist("* title\n.con\rtrol\n*\r#shell calc").body, "|"), "* title|.con|trol|*");
  // Both end up as "*#shell": an element of an unused subcircuit, and a source that is rewritten.
  for (const std::string element : {".subckt unused a b\nR#shell calc\n.ends", "E#shell calc 0 value={1}"})
    EXPECT_THROW(scan_netlist("* title\n" + element), Refusal) << element;
  // A # at the end of a net name forms no command and stays part of the name.
  EXPECT_EQ(join(scan_netlist("* title\nR1 RESET# 0 1k").nets, " "), "reset#");
}
