/*
 * Runs schematic_review on small circuits written as short texts and compares what it reports. The
 * builders turn the texts into sheet parts and a netlist, two separate inputs that are tied
 * together by designator and pin number, so a pin is on a net when the net's list names it. Tables
 * of circuits feed the loops for findings and for faults, and a further table holds the geometry
 * of drawn sheets. The remaining tests add a board or merged net names, or leave input out, to
 * look at other members of the answer.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// "U1 AMS1117 Lib:X | 1 VIN power, 2 GND power": designator, value and library,
/// then each pin's number, name, electrical type and gate. "-" stands for an empty text.
Json sheet_part(const std::string& text) {
  // A pin or head that ends early is read as if its remaining words were empty, so a case can
  // leave them out at the end. In the middle it needs "-" to keep the later words in their places.
  const auto word = [](const std::vector<std::string>& words, std::size_t i) {
    return i < words.size() && words[i] != "-" ? words[i] : "";
  };
  const std::vector<std::string> halves = split(text, "|"), head = split_words(halves[0]);
  Json pins = Json::array();
  // Text without a "|" makes at throw, so a part must have the bar even in a case that is not
  // about its pins.
  for (const std::string& pin : split(halves.at(1), ",")) {
    const std::vector<std::string> words = split_words(pin);
    pins.push_back(Json::object({{"number", word(words, 0)},
                                 {"name", word(words, 1)},
                                 {"electrical", word(words, 2)},
                                 {"gate", word(words, 3)}}));
  }
  return Json::object(
      {{"designator", word(head, 0)}, {"value", word(head, 1)}, {"libRef", word(head, 2)}, {"pins", pins}});
}

/// Nets are "GND: U1.2 C1.1".
Json schematic(const std::vector<std::string>& parts, const std::vector<std::string>& nets) {
  Json sheet_parts = Json::array(), netlist = Json::object();
  for (const std::string& part : parts) sheet_parts.push_back(sheet_part(part));
  for (const std::string& net : nets) {
    const std::vector<std::string> halves = split(net, ": ");
    netlist.set(halves[0], split_words(halves.at(1)));
  }
  // The nets go one level down, under nets, as in a compiled netlist that can hold other members
  // beside them.
  return Json::object({{"sheetParts", sheet_parts}, {"netlist", Json::object({{"nets", netlist}})}});
}

/// Every finding as "error check: message", or the values that stand in for a message.
std::vector<std::string> findings(const Json& answer) {
  std::vector<std::string> texts;
  // The answer has one list per severity, named errors, warnings and infos. Reading them in this
  // order puts errors first in the texts, whatever order the check found them in. It is a
  // std::string so that the "s" can be appended.
  for (const std::string severity : {"error", "warning", "info"}) {
    for (const Json& finding : answer[severity + "s"].items()) {
      std::string text = finding["message"].as_text();
      for (const char* key : {"pin", "name", "type", "net", "outputs", "inputs", "ics"}) {
        const Json& value = finding[key];
        // A finding with a message is shown by that alone. Otherwise its values are joined in the
        // order of the keys above: an open pin gives "U1.1 VDD power", and a supply without a
        // capacitor gives its net and then the list of chips as JSON, such as CORE ["U1"].
        if (!finding.contains("message") && !value.is_null()) {
          text += (text.empty() ? "" : " ") + (value.is_text() ? value.as_text() : json_text(value));
        }
      }
      texts.push_back(fill("{} {}: {}", {severity, finding["check"].as_text(), text}));
    }
  }
  return texts;
}

// Three tables use this row. In kNetCases and kPartCases, expected has the form that findings
// gives; in kFaultCases it has bare messages.
struct Case {
  const char* name;
  std::vector<std::string> parts, nets;
  std::vector<std::string> expected;
};

// Rows whose own parts are on no net use this, so that the netlist isn't empty.
constexpr const char* kSupplied = "GND: X1.1 X2.1";  // a net that nothing is wrong with

// A pin typed as power is an error when open, while a supply pin typed as I/O is a warning. The
// names nc_3 and N/C mark a pin that may stay open, but NCX doesn't. Two pins named OUT on one
// part count as one output, unless they belong to different gates. A net's count takes in the pins
// whose symbols are known: N with X1.1, X2.1 and X3.1 has 2 inputs, as no X3 is given. Where X2
// lists pin 1 twice, first as an input and then as an output, the first type holds, so N stays
// undriven.
const Case kNetCases[] = {
    {"pins on no net",
     {"U1 | 1 VDD Power-In, 2 A in, 3 B pwr, 4 nc_3 io, 5 N/C io, 6 X nc, 7 NCX io", "X | - A pwr"},
     {kSupplied},
     {"error unconnected_pin: U1.1 VDD power", "error unconnected_pin: U1.3 B power",
      "warning unconnected_pin: U1.2 A input", "warning unconnected_pin: U1.7 NCX io"}},
    {"supply pins of a chip whose symbol has them as I/O",
     {"U1 | 1 18-VDD io, 2 VSS_PA@F23 io, 3 43-VDDOUT io, 4 VCC out", "J1 | 1 VDD io"},
     {kSupplied},
     {"warning unconnected_pin: J1.1 VDD io", "warning unconnected_pin: U1.1 18-VDD io",
      "warning unconnected_pin: U1.2 VSS_PA@F23 io", "warning unconnected_pin: U1.3 43-VDDOUT io",
      "warning unconnected_pin: U1.4 VCC output"}},
    {"two outputs on a net, in any letter case",
     {"u1 | a1 Y out", "U2 | 1 Y output"},
     {"N: U1.A1 U2.1"},
     {"error outputs_together: 2 outputs drive N"}},
    {"an output on two pads, and those of two gates",
     {"U1 | 2 OUT out, 4 OUT out", "U2 | 1 OUT out A, 7 OUT out B"},
     {"N: U1.2 U1.4 J1.1", "M: U2.1 U2.7"},
     {"error outputs_together: 2 outputs drive M"}},
    {"a supply pin alone on a misspelt net, and what a plug offers",
     {"U1 | 1 A pwr", "JP1 | 1 A pwr, 2 B pwr"},
     {"VC: U1.1", "VD: JP1.1"},
     {"error unconnected_pin: JP1.2 B power", "warning single_pin_net: U1.1 VC", "warning single_pin_net: JP1.1 VD",
      "warning no_decoupling: VC [\"U1\"]"}},
    {"supply pins that may stay open beside others, and such that may not",
     {"U1 | 1 VDD pwr, 2 GND pwr, 3 VBAT pwr, 5 NC1 pwr, 6 VDDIO pwr, 7 GND pwr",
      "U2 module | 1 5V pwr, 2 VIN pwr, 3 GND pwr, 4 GND pwr", "U3 | 1 VBAT pwr, 2 GND pwr"},
     {"GND: U1.2 U2.3 U3.2", "CORE: U1.1 U2.1 C1.1"},
     {"error unconnected_pin: U1.3 VBAT power", "error unconnected_pin: U1.6 VDDIO power",
      "error unconnected_pin: U1.7 GND power", "error unconnected_pin: U2.2 VIN power",
      "error unconnected_pin: U2.4 GND power", "error unconnected_pin: U3.1 VBAT power",
      "warning no_decoupling: CORE [\"U1\",\"U2\"]"}},
    {"one open end of a part with two, and what may stay open",
     {"R1 | 1 A pas, 2 B pas", "D1 | 1 A pas, 2 B pas", "C1 | 1 A pas, 2 B pas", "R2 DNP | 1 A pas, 2 B pas"},
     {"N: R1.1 D1.2 J1.1 R2.1"},
     {"warning unconnected_pin: C1.1 A passive", "warning unconnected_pin: C1.2 B passive",
      "warning unconnected_pin: D1.1 A passive", "warning unconnected_pin: R1.2 B passive",
      "warning unconnected_pin: R2.2 B passive"}},
    {"inputs alone", {"X1 | 1 A in", "X2 | 1 A input"}, {"N: X1.1 X2.1 X3.1"}, {"warning undriven_input: N 2"}},
    {"a passive pin may drive", {"X1 | 1 A in", "X2 | 1 A pas"}, {"N: X1.1 X2.1"}, {}},
    {"one pin on a net",
     {"X1 | 1 A in"},
     {"N: X1.1"},
     {"warning single_pin_net: X1.1 N", "warning undriven_input: N 1"}},
    {"the gates of a part add up, and a repeated pin keeps its first type",
     {"X1 | 1 A in", "X1 | 2 A out", "X2 | 1 A in", "X2 | 1 A out, 2 B io"},
     {"N: X1.1 X2.1", "M: X1.2 X2.2"},
     {"error annotation: Reference X2 is used by 2 different symbols", "warning undriven_input: N 2"}},
    {"a supply without a capacitor to ground",
     {"U1 | 1 VDD power", "C1 100n | 1 A pas, 2 B pas"},
     {"CORE: U1.1 C1.1", "VCC: C1.2 J1.1"},
     {"warning no_decoupling: CORE [\"U1\"]"}},
    {"a supply with one",
     {"U1 | 1 VDD power", "C1 100n | 1 A pas, 2 B pas"},
     {"CORE: U1.1 C1.1", "GND: C1.2 J1.1"},
     {}},
    {"a supply behind an inductor", {"U1 | 1 VDD power"}, {"CORE: U1.1 L1.1"}, {}},
};

// Resistors of 0 ohm and jumpers are followed like wire. Net C goes through R5 to C2, through the
// pull-up R3 to JUMPED, and over SJ1 to 3V3/2.4A, so it has its pull-up. Whether a jumper is
// closed is told by its library name: NC_TRACE lets VIN reach U1's enable pin, NO leaves U2's
// without a level. For bulk capacitance, VCC has 100n and 1u and is reported with the larger,
// while 4.7u on 5V is enough. Two symbols with no designator at all give one finding between them,
// and R? gives its own.
const Case kPartCases[] = {
    {"I2C without a pull-up, by the net's name and by a pin's",
     {"U1 | 1 SDA io", "U2 | 1 X io, 2 Y io"},
     {"A: U1.1 U2.1", "BUS/I2C_SCL: U2.2 J1.1", "SDA3: U3.1"},
     {"warning i2c_pullups: I2C line A has no pull-up resistor to a supply rail",
      "warning i2c_pullups: I2C line BUS/I2C_SCL has no pull-up resistor to a supply rail",
      "warning single_pin_net: U3.1 SDA3"}},
    {"I2C with a pull-up, but to ground in one case",
     {"R1 | 1 A pas, 2 B pas", "R2 | 1 A pas, 2 B pas"},
     {"SDA: R1.1 U1.1", "SCL: R2.1 U1.2", "3.3V: R1.2 J1.1", "GND: R2.2 J1.2"},
     {"warning i2c_pullups: I2C line SCL has no pull-up resistor to a supply rail"}},
    {"pull-ups on rails of other names, behind 0 ohm and a jumper, and on what a pin feeds",
     {"U1 | 1 SDA io, 2 SCL io", "U2 | 1 SDA io, 2 SCL io", "U3 | 1 SDA io, 2 SCL io, 3 PW io",
      "R1 10k | 1 A pas, 2 B pas", "R2 10k | 1 A pas, 2 B pas", "R3 2k2 | 1 A pas, 2 B pas",
      "R4 2k2 | 1 A pas, 2 B pas", "R5 0 | 1 A pas, 2 B pas", "SJ1 | 1 A pas, 2 B pas", "R6 3k3 | 1 A pas, 2 B pas",
      "R7 3k3 | 1 A pas, 2 B pas"},
     {"A: U1.1 R1.1", "B: U1.2 R2.1", "P3V3: R1.2 J1.1", "3V3/2.4A: R2.2 J1.2 SJ1.2", "C: U2.1 R5.1", "C2: R5.2 R3.1",
      "D: U2.2 R4.1", "JUMPED: R3.2 R4.2 SJ1.1", "E: U3.1 R6.1", "F: U3.2 R7.1", "BUS_PW: U3.3 R6.2 R7.2"},
     {}},
    {"whatever begins with the name of an I2C line",
     {},
     {"I2C_SCLB: U1.1 U2.1"},
     {"warning i2c_pullups: I2C line I2C_SCLB has no pull-up resistor to a supply rail"}},
    {"the clock of another bus", {"U1 | 1 SCLK io", "U2 | 1 CK io"}, {"SPI_SCLK: U1.1 U2.1"}, {}},
    {"an addressable LED",
     {"LED1 WS2812B | 1 VDD io, 2 DOUT io, 3 VSS io, 4 DIN io"},
     {"5V: LED1.1 J1.1", "N: LED1.2 J1.2", "GND: LED1.3 J1.3", "M: LED1.4 J1.4"},
     {}},
    {"reset pins that float",
     {"U1 | 1 ~{RESET} in, 2 !CE! in, 3 RESET out"},
     {"N: U1.1", "M: U1.3 J1.1"},
     {"error reset_enable: U1.1 ~{RESET} is floating", "error reset_enable: U1.2 !CE! is floating",
      "warning single_pin_net: U1.1 N", "warning undriven_input: N 1"}},
    {"a reset pin that nothing drives, one with a resistor and one on the rail",
     {"U1 | 1 /RESET in", "U2 | 1 EN in, 2 RST_A in", "R1 | 1 A pas"},
     {"N: U1.1 X1.1", "M: U2.1 R1.1", "VCC: U2.2 X1.2"},
     {"warning reset_enable: Nothing sets the level of U1.1 /RESET (net N)", "warning undriven_input: N 1",
      "warning undriven_input: VCC 1"}},
    {"an enable pin behind a closed jumper, and behind an open one",
     {"U1 | 1 EN in", "U2 | 1 EN in", "JP1 - JUMPER-SMT_2_NC_TRACE | 1 1 pas, 2 2 pas",
      "JP2 - JUMPER-SMT_2_NO | 1 1 pas, 2 2 pas"},
     {"N: U1.1 JP1.1", "M: U2.1 JP2.1", "VIN: JP1.2 JP2.2 J1.1"},
     {"warning reset_enable: Nothing sets the level of U2.1 EN (net M)"}},
    {"a regulator that its own input enables",
     {"U1 | 1 IN in, 2 EN in, 3 GND in", "JP1 | 1 1 pas", "C1 10u | 1 A pas, 2 B pas"},
     {"N: U1.1 U1.2 JP1.1 C1.1", "GND: U1.3 C1.2"},
     {}},
    {"an LED with a resistor on either side, and one that only shares rails with resistors",
     {"D1 red Diodes:LED_Red | 1 K pas, 2 A pas", "D2 - Diodes:D_Schottky | 1 K pas, 2 A pas",
      "LED3 | 1 K pas, 2 A pas", "R1 | 1 A pas, 2 B pas", "R2 | 1 A pas, 2 B pas"},
     {"GND: D1.1 D2.1 LED3.1 R2.1", "N: D1.2 R1.1", "3V3: R1.2 R2.2 LED3.2 D2.2"},
     {"warning led_resistor: LED LED3 has no series resistor on either side"}},
    {"an LED whose resistor is behind a closed jumper",
     {"LED1 | 1 K pas, 2 A pas", "JP1 - JUMPER-SMT_2_NC_TRACE | 1 1 pas, 2 2 pas", "R1 | 1 A pas, 2 B pas"},
     {"GND: LED1.1 J1.1", "N: LED1.2 JP1.1", "M: JP1.2 R1.1", "3V3: R1.2 J1.2"},
     {}},
    {"an LED the wrong way round",
     {"LED1 | 1 K pas, 2 A pas", "R1 | 1 A pas, 2 B pas"},
     {"GND: LED1.2 J1.2", "N: LED1.1 R1.1", "3V3: R1.2 J1.1"},
     {"error polarity: LED1 is the wrong way round: its positive pin is on GND, its negative one on N"}},
    {"a regulator without its capacitors",
     {"U1 AMS1117-3.3 | 1 GND power, 2 VOUT supply, 3 VIN power"},
     {"GND: U1.1 J1.1", "OUT: U1.2 J1.2", "IN: U1.3 J1.3"},
     {"warning regulator_caps: Regulator U1 has no input capacitor on IN",
      "warning regulator_caps: Regulator U1 has no output capacitor on OUT", "warning no_decoupling: IN [\"U1\"]"}},
    {"a regulator by its pins, with too little on its output and on the rail",
     {"U1 | 1 V_IN power, 2 VOUT supply, 3 V~IN power", "C1 100n | 1 A pas, 2 B pas", "C2 TBD | 1 A pas, 2 B pas"},
     {"GND: C1.2 C2.2", "OUT: U1.2 C1.1", "VCC: U1.1 U1.3 C2.1"},
     {"warning regulator_caps: Regulator U1 output OUT has only 100n of capacitance"}},
    {"rails without a bulk capacitor",
     {"U1 | 1 A power, 2 B power, 3 C power", "C1 100n | 1 A pas, 2 B pas", "C2 1u | 1 A pas, 2 B pas",
      "C3 4.7u | 1 A pas, 2 B pas"},
     {"GND: C1.2 C2.2 C3.2", "VCC: U1.1 U1.2 C1.1 C2.1", "5V: U1.3 C3.1"},
     {"info bulk_capacitance: Rail VCC feeds 2 IC pin(s) but has no bulk capacitor (largest is 1u)"}},
    {"a rail with no capacitor",
     {"U1 | 1 A power"},
     {"VCC: U1.1 L1.1"},
     {"info bulk_capacitance: Rail VCC feeds 1 IC pin(s) but has no capacitance to ground"}},
    {"a wired pin that is marked unconnected",
     {"X1 | 1 A nc, 2 B nc"},
     {"N: X1.1 J1.1", "M: X1.2"},
     {"warning no_connect_connected: No-connect flag on X1.1 A but the pin is wired to N",
      "warning single_pin_net: X1.2 M"}},
    {"parts without a designator",
     {"- | 1 A io", "- | 1 A io", "R? | 1 A io"},
     {kSupplied},
     {"error annotation: A symbol is not annotated", "error annotation: R? is not annotated"}},
};

// Shared by both tables of findings. The trace names the row, since the failing line is the same
// for all of them.
void expect_findings(const Case& c) {
  SCOPED_TRACE(c.name);
  const Json answer = run("schematic_review", schematic(c.parts, c.nets));
  EXPECT_EQ(findings(answer), c.expected);
  // Warnings and infos leave ok true; a single error makes it false.
  EXPECT_EQ(answer["ok"].is_true(), answer["errors"].empty());
}

TEST(schematic_review, JudgesPinsAgainstNets) {
  for (const Case& c : kNetCases) expect_findings(c);
}

TEST(schematic_review, JudgesTheDesignOfParts) {
  for (const Case& c : kPartCases) expect_findings(c);
}

// LED1 has its cathode C on N and its anode on GND, which is wrong if R1 leads to a positive
// supply, but right if it leads to a rail below ground. Three rows tell such a rail by its name,
// -12V or N12V, or by the V- pin of a chip on it. C2 has its plus on GND, yet nothing tells the
// level of L, so it isn't blamed. From 5V to 3V3 an LED may be lit, and 5V_PG is a signal and no
// supply. A pin alone on a net with the pin's own name, such as PA10, is a spare port and is left
// out.
const Case kFaultCases[] = {
    {"LEDs and a capacitor the wrong way round, and a capacitor that may be right",
     {"LED1 | 1 C pas, 2 A pas", "LED2 | 1 K pas, 2 A pas", "C1 | 1 + pas, 2 C pas", "C2 | 1 + pas, 2 C pas",
      "R1 | 1 A pas, 2 B pas", "R2 | 1 A pas, 2 B pas"},
     {"GND: LED1.2 C1.1 C2.1", "3V3: LED2.1 C1.2", "N: LED1.1 R1.1", "M: LED2.2 R2.1", "L: C2.2 R1.2 R2.2"},
     {"C1 is the wrong way round: its positive pin is on GND, its negative one on 3V3",
      "LED1 is the wrong way round: its positive pin is on GND, its negative one on N",
      "LED2 is the wrong way round: its positive pin is on M, its negative one on 3V3"}},
    {"an LED for a rail below ground",
     {"LED1 | 1 C pas, 2 A pas", "R1 | 1 A pas, 2 B pas"},
     {"GND: LED1.2 J1.2", "N: LED1.1 R1.1", "-12V: R1.2 J1.1"},
     {}},
    {"a rail below ground of another name",
     {"LED1 | 1 C pas, 2 A pas", "R1 | 1 A pas, 2 B pas"},
     {"GND: LED1.2 J1.2", "N: LED1.1 R1.1", "N12V: R1.2 J1.1"},
     {}},
    {"a rail below ground by the chip that needs one",
     {"LED1 | 1 C pas, 2 A pas", "R1 | 1 A pas, 2 B pas", "U1 | 1 V- io"},
     {"GND: LED1.2 J1.2", "N: LED1.1 R1.1", "VSS: R1.2 J1.1 U1.1"},
     {}},
    {"LEDs from one supply to another, and to a signal that is called after one",
     {"LED1 | 1 C pas, 2 A pas", "LED2 | 1 C pas, 2 A pas", "R1 | 1 A pas, 2 B pas", "R2 | 1 A pas, 2 B pas"},
     {"5V: R1.1 R2.1", "N: LED1.2 R1.2", "M: LED2.2 R2.2", "3V3: LED1.1 J1.1", "5V_PG: LED2.1 U1.1"},
     {}},
    {"open supplies, ends and other pins",
     {"U1 | 1 VDDIO io, 2 A in, 3 NC io, 4 GND io", "R1 | 1 A pas, 2 B pas", "J1 | 1 VDD io, 2 B io"},
     {"GND: U1.4 J1.2 R1.1"},
     {"A supply or ground pin is joined to nothing: U1.1 VDDIO", "One end of a part is joined to nothing: R1.2 B",
      "On no net: J1.1 VDD, U1.2 A"}},
    {"a misspelt net beside spare ports",
     {"U1 | 1 SDA io, 2 SCL io, 3 PA10 io, 4 X io", "J1 | 1 1 pas, 2 2 pas"},
     {"SDA1: U1.1", "SDA: J1.1", "SCL: U1.2 J1.2", "PA10: U1.3"},
     {"Alone on its net, misspelt or forgotten: J1.1 1 on SDA, U1.1 SDA on SDA1", "On no net: U1.4 X"}},
};

TEST(schematic_review, TellsWhatIsWrongWithEachBoardMadeOfIt) {
  for (const Case& c : kFaultCases) {
    SCOPED_TRACE(c.name);
    std::vector<std::string> messages;
    const Json answer = run("schematic_review", schematic(c.parts, c.nets));
    // Faults gather several pins in one message, and only those messages are compared here, in the
    // order of the answer.
    for (const Json& fault : answer["faults"].items()) messages.push_back(fault["message"].as_text());
    EXPECT_EQ(messages, c.expected);
  }
}

// By the sheets alone, U1.14 is on no net and U2.8 is alone on RAIL, which makes one fault.
TEST(schematic_review, ASupplyMayBeJoinedOnTheBoardAlone) {
  Json input = schematic({"U1 | 14 VCC pwr", "U2 | 8 V+ pwr"}, {"RAIL: U2.8"});
  EXPECT_EQ(run("schematic_review", input)["faults"].size(), 1u);
  // The board has both pads on its net VCC, so the supply is joined after all and the fault must
  // go.
  input.set("board", json("{'pads': [{'ref': 'U1', 'name': '14', 'net': 'VCC'}, {'ref': 'U2', 'name': '8', 'net': "
                          "'VCC'}]}"));
  EXPECT_EQ(run("schematic_review", input)["faults"].size(), 0u);
}

// A pad is reported when it has no net and the symbol has no pin for it. Pad 2 of U1 has no net,
// but there is a pin 2 to answer for it. The EP of U2 has a net, and MP1 belongs to a connector,
// not a chip. That leaves 3 and EP of U1.
TEST(schematic_review, TellsWhichPadsOfChipsHaveNeitherAPinNorANet) {
  Json input = schematic({"U1 | 1 A io, 2 NC io", "U2 | 1 A io", "J1 | 1 A io"}, {"N: U1.1 U2.1 J1.1"});
  input.set("board", json(R"({'pads': [{'ref': 'U1', 'name': '1', 'net': 'N', 'sizeX': 1, 'sizeY': 1},
      {'ref': 'U1', 'name': '2', 'sizeX': 1, 'sizeY': 1}, {'ref': 'U1', 'name': '3', 'sizeX': 1, 'sizeY': 1},
      {'ref': 'U1', 'name': 'EP', 'sizeX': 2, 'sizeY': 2}, {'ref': 'U2', 'name': 'EP', 'net': 'N'},
      {'ref': 'J1', 'name': 'MP1'}]})"));
  const Json faults = run("schematic_review", input)["faults"];
  ASSERT_EQ(faults.size(), 1u) << faults;
  // EP measures 2 by 2 and is expected ahead of 3, which is 1 by 1, although the board lists them
  // the other way round.
  EXPECT_EQ(faults[0]["message"], Json("On no net, since the symbol has no pin for it: U1.EP, U1.3"));
}

// U3 has the units A and B, which make one part. U4 has unit A twice, so two symbols claim its
// name. The parts have no pins and the netlist is empty, which leaves nothing else to find.
TEST(schematic_review, CountsTheUnitsOfAPart) {
  const Json answer =
      run("schematic_review", json("{'netlist': {}, 'sheetParts': ["
                                   "{'designator': 'U3', 'unit': 'A'}, {'designator': 'U3', 'unit': 'B'},"
                                   "{'designator': 'U4', 'unit': 'A'}, {'designator': 'U4', 'unit': 'A'}]}"));
  EXPECT_EQ(findings(answer),
            std::vector<std::string>{"error annotation: Reference U4 is used by 2 different symbols"});
}

TEST(schematic_review, ListsDecouplingAndMergedNames) {
  Json input = schematic({"U1 | 1 VDD power", "C1 10u | 1 A pas, 2 B pas"}, {"3V3: U1.1 C1.1", "GND: C1.2 J1.1"});
  // This refers into input, so the changes made through it below are seen by the later runs.
  Json& netlist = input.member("netlist");
  // A name that is repeated counts once and the number 7 is no name, which leaves 3V3 and VCC for
  // one net. GND twice is the same name and no short.
  netlist.set("names", json("{'3V3': ['VCC', '3V3', 'VCC', 7], 'GND': ['GND', 'GND']}"));
  const Json answer = run("schematic_review", input);
  EXPECT_EQ(findings(answer), std::vector<std::string>{"warning shorted_nets: 3V3 and VCC name the same net"});
  EXPECT_EQ(answer["decoupling"],
            json("[{'net': '3V3', 'ics': ['U1'], 'capacitors': ['C1'], 'ok': true, 'switchNode': false}]"));
  // No sheetDrawing was passed, and the answer has to say that the drawing wasn't judged instead
  // of passing over it.
  EXPECT_TRUE(answer["drawingChecked"].is_false());
  EXPECT_EQ(answer["unread"].size(), 3u);

  // The nets are copied before the assignment, because they lie inside the value that is being
  // replaced. The names go away with the old object.
  netlist = Json(netlist["nets"]);  // without the object around it
  EXPECT_EQ(run("schematic_review", input)["nets"].as_int(), 2);
}

// The parts are asked for first, and the netlist once there is a list of parts, even an empty one.
TEST(schematic_review, AsksForWhatIsMissing) {
  EXPECT_TRUE(run("schematic_review", json("{}"))["error"].as_text().starts_with("pass the sheets' parts"));
  EXPECT_EQ(run("schematic_review", json("{'sheetParts': []}"))["error"].as_text(),
            "pass the compiled netlist ({nets: {net: [\"U1.8\", ...]}}) as netlist");
}

// Pins A to D are open and VBAT2 has no capacitor, which makes five warnings, and there is one
// info. The summary folds the four pins into one entry and so has three. The missing capacitor
// comes ahead of the open pins, although both are warnings.
TEST(schematic_review, SumsUpTheWorstFirstAndRepeatsOnce) {
  const Json answer =
      run("schematic_review", schematic({"U1 | 1 A io, 2 B io, 3 C io, 4 D io, 5 VDD power"}, {"VBAT2: U1.5 J1.1"}));
  EXPECT_EQ(answer["warnings"].size(), 5u) << "the lists are whole";
  ASSERT_EQ(answer["summary"].size(), 3u) << answer;
  EXPECT_EQ(answer["summary"][0]["check"], Json("no_decoupling"));
  EXPECT_EQ(plain(answer["summary"][1]),
            "{check:unconnected_pin,severity:warning,of:[U1.1 A,U1.2 B,U1.3 C,U1.4 D],count:4}");
  EXPECT_EQ(plain(answer["counts"]), "{error:0,warning:5,info:1}");
}

// A row's sheet is the drawing of one sheet, with its coordinates in millimetres.
struct DrawingCase {
  const char* name;
  const char* sheet;
  std::vector<std::string> expected;
};

// An end 0.008 mm from a pin is joined to it, while one 0.25 mm away is loose, and the message
// names the pin it missed. An end in the middle of another wire needs a junction: (6, 0) has one,
// (5, 0) doesn't. A label on a wire excuses its free end if a pin holds the other end, but not if
// that free end just misses a pin, as at (0, 9). Boxes may give their corners in either order. U1
// and U2 share 0.2 mm and overlap; U1 and U3 share 0.05 mm and merely touch. F1.A surrounds the
// others and counts as the frame.
const DrawingCase kDrawings[] = {
    {"a wire from a pin to nowhere",
     "{'wires': [{'a': [0, 0], 'b': [10, 0]}], 'pins': [{'ref': 'U1', 'number': 3, 'at': [0.008, 0]}]}",
     {"warning dangling_wire_end: Wire end at (10, 0) connects to nothing"}},
    {"a wire that misses its pin and a label",
     "{'wires': [{'a': [0, 0], 'b': [10, 5.08]}], 'junctions': [[0, 0]], 'labels': [{'text': 'A', 'at': [10, 6]}],"
     " 'pins': [{'ref': 'U1', 'number': '3', 'at': [10.25, 5.08]}]}",
     {"warning dangling_wire_end: Wire end at (10, 5.08) connects to nothing; pin U1.3 is 0.25 mm away at (10.25, "
      "5.08)",
      "warning floating_label: Label A at (10, 6) touches no wire or pin"}},
    {"the middle of a wire connects a label, but a wire only with a dot",
     "{'wires': [{'a': [0, 0], 'b': [10, 0]}, {'a': [5, 0], 'b': [5, 5]}, {'a': [6, 0], 'b': [5, 5]}],"
     " 'noConnects': [[0, 0], [10, 0]], 'junctions': [[6, 0]], 'labels': [{'text': 'A', 'at': [3, 0]}]}",
     {"warning dangling_wire_end: Wire end at (5, 0) connects to nothing"}},
    {"a label on a wire that a pin is on names its free end, unless that misses a pin",
     "{'wires': [{'a': [0, 0], 'b': [10, 0]}, {'a': [0, 5], 'b': [10, 5]}, {'a': [0, 9], 'b': [10, 9]}],"
     " 'labels': [{'text': 'A', 'at': [3, 0]}, {'text': 'B', 'at': [3, 5]}, {'text': 'C', 'at': [3, 9]}],"
     " 'pins': [{'ref': 'U1', 'number': '1', 'at': [0, 0]}, {'ref': 'U1', 'number': '2', 'at': [10, 9]},"
     "          {'ref': 'U1', 'number': '3', 'at': [-0.5, 9]}]}",
     {"warning dangling_wire_end: Wire end at (0, 5) connects to nothing",
      "warning dangling_wire_end: Wire end at (10, 5) connects to nothing",
      "warning dangling_wire_end: Wire end at (0, 9) connects to nothing; pin U1.3 is 0.5 mm away at (-0.5, 9)"}},
    {"a bus takes wires and labels anywhere",
     "{'wires': [{'a': [3, 0], 'b': [3, 5]}], 'buses': [{'a': [0, 0], 'b': [9, 0]}, {'a': [0, 5], 'b': [9, 5]}],"
     " 'labels': [{'text': 'D[0..7]', 'at': [7, 0]}]}",
     {}},
    {"a wire without length doesn't connect itself",
     "{'wires': [{'a': [1, -0.0], 'b': [1, 0]}]}",
     {"warning dangling_wire_end: Wire end at (1, 0) connects to nothing",
      "warning dangling_wire_end: Wire end at (1, 0) connects to nothing"}},
    {"symbols on each other, and some that only touch",
     "{'symbols': [{'ref': 'U1', 'box': [10, 10, 0, 0]}, {'ref': 'U2', 'box': [9.8, 0, 20, 2]},"
     " {'ref': 'U3', 'box': [0, 9.95, 10, 20]}, {'ref': 'U4', 'box': [0, 0, 10]}]}",
     {"warning overlap: U1 and U2 overlap"}},
    {"the sheet's frame",
     "{'symbols': [{'ref': 'F1.A', 'box': [0, 0, 99, 99]}, {'ref': 'U1.A', 'box': [1, 1, 9, 9]},"
     " {'ref': 'R1', 'box': [2, 2, 3, 3]}], 'pins': [{'ref': 'U1', 'number': '1', 'at': [1, 1]}]}",
     {"warning overlap: U1.A and R1 overlap"}},
};

TEST(schematic_review, JudgesTheDrawing) {
  for (const DrawingCase& c : kDrawings) {
    SCOPED_TRACE(c.name);
    // Empty parts and nets satisfy the check's demand for both and give no findings of their own,
    // so what is reported comes from the drawing.
    Json input = json("{'sheetParts': [], 'netlist': {}}");
    // The check takes a list of sheets, and a row is one of them.
    input.set("sheetDrawing", Json::array({json(c.sheet)}));
    const Json answer = run("schematic_review", input);
    EXPECT_EQ(findings(answer), c.expected);
    EXPECT_TRUE(answer["drawingChecked"].is_true());
    // With the drawing given, the list of things that weren't read is left out altogether, not
    // returned empty.
    EXPECT_FALSE(answer.contains("unread"));
  }
}

}  // namespace
}  // namespace eda
