/*
 * Compiles small schematics into nets of pads and compares such nets with an expected circuit. The
 * helpers pin, net and compiled nest their texts into a whole schematic, so a test spells out only
 * its sheets and modules.
 */
#include "designs/netlist.h"

#include <gtest/gtest.h>

#include "lbr/xml.h"

using namespace designs;

namespace {

// The gate is G throughout, as in the connects of the deviceset in compiled.
std::string pin(const char* part, const char* name) {
  return "<pinref part='" + std::string(part) + "' gate='G' pin='" + name + "'/>";
}
std::string net(const char* name, const std::string& pins) {
  return "<net name='" + std::string(name) + "'><segment>" + pins + "</segment></net>";
}

// Returns two JSON texts end to end: the nets, then the pins without a pad. Pin 1 of each part
// leads to pad 1, and pin 2 to both 2 and 3.
std::string compiled(const std::string& sheets, const std::string& modules = "") {
  const std::string parts =
      "<part name='R1' library='l' deviceset='R'/><part name='R10' library='l' deviceset='R'/>"
      "<part name='R2' library='l' deviceset='R'/>";
  const SheetNetlist netlist = sheet_compile_netlist(lbr::lbr_parse(
      "<schematic><libraries><library name='l'><devicesets><deviceset name='R'><devices><device><connects>"
      "<connect gate='G' pin='1' pad='1'/><connect gate='G' pin='2' pad='2 3'/></connects></device></devices>"
      "</deviceset>"
      "</devicesets></library></libraries><modules>" +
      modules + "</modules><parts>" + parts + "</parts><sheets>" + sheets + "</sheets></schematic>"));
  const Json::Array without_pad(netlist.pins_without_pad.begin(), netlist.pins_without_pad.end());
  return json_text(nets_json(netlist.nets)) + json_text(without_pad);
}

}  // namespace

TEST(sheet_compile_netlist, JoinsPadsByNetName) {
  // VCC is one net although it's drawn on two sheets. SUP1 and SUP2 aren't among the parts, so
  // their pins have no pad, and ONLY, left with no pad at all, drops out. Pads stand in text
  // order, R10 before R2.
  EXPECT_EQ(compiled("<sheet><nets>" + net("VCC", pin("R2", "1") + pin("SUP1", "V")) + net("ONLY", pin("SUP2", "V")) +
                     "</nets></sheet><sheet><nets>" + net("VCC", pin("R10", "1")) + net("N$1", pin("R1", "2")) +
                     "</nets></sheet>"),
            R"({"N$1":["R1.2","R1.3"],"VCC":["R10.1","R2.1"]}["SUP1.G.V","SUP2.G.V"])");
}

TEST(sheet_compile_netlist, KeepsModulesApart) {
  // The module has an R1 and an N$1 of its own; its port IN leads to the sheet's VCC.
  const std::string module =
      "<module name='AMP'><parts><part name='R1' library='l' deviceset='R'/></parts><sheets><sheet>"
      "<moduleinsts><moduleinst name='SELF' module='AMP'/></moduleinsts><nets>" +
      net("N$1", pin("R1", "1")) + net("IN", pin("R1", "2")) + "</nets></sheet></sheets></module>";
  // The module holds an instance of itself, SELF, which must not be followed, or compiling would
  // never end. A1 puts its name before the module's parts and nets, which keeps A1:N$1 apart from
  // the sheet's N$1. Pads 2 and 3 of A1:R1 join VCC through the port.
  const std::string text = compiled(
      "<sheet><moduleinsts><moduleinst name='A1' module='AMP'/></moduleinsts><nets>" + net("N$1", pin("R1", "1")) +
          net("VCC", pin("R2", "1") + "<portref moduleinst='A1' port='IN'/>") + "</nets></sheet>",
      module);
  EXPECT_TRUE(text.starts_with(R"({"A1:N$1":["A1:R1.1"],)")) << text;
  EXPECT_EQ(text.find("SELF"), std::string::npos) << text;
  EXPECT_NE(text.find(R"("N$1":["R1.1"],"VCC":["A1:R1.2","A1:R1.3","R2.1"])"), std::string::npos) << text;
}

TEST(compare_nets, TellsWhatTheCircuitShouldHave) {
  // GND and gnd are two nets here, so an exact name has to win over one that differs only in case.
  const NetMap nets = read_nets(*parse_json(R"({"GND": ["U1.5", "U1.6"], "gnd": ["U2.1"], "VCC": ["U1.1"]})"));
  struct Case {
    const char* expect;
    const char* mismatches;
  };
  // In the first case the number 7 and the repeated U1.5 are passed over, order doesn't matter,
  // and vcc finds VCC. A net that the circuit doesn't mention is "unexpected"; one that the board
  // lacks, such as SDA, has all its pads missing.
  const Case cases[] = {
      {R"({"GND": ["U1.6", "U1.5", 7, "U1.5"], "gnd": ["U2.1"], "vcc": ["u1.1"]})", "[]"},
      {R"({"GND": ["U1.5", "U1.9"], "VCC": ["U1.1"]})",
       R"([{"net":"GND","missing":["U1.9"],"extra":["U1.6"]},{"net":"gnd","unexpected":["U2.1"]}])"},
      {R"({"GND": ["U1.5", "U1.6"], "gnd": ["U2.1"], "VCC": ["U1.1"], "SDA": ["U1.2"]})",
       R"([{"net":"SDA","missing":["U1.2"],"extra":[]}])"},
  };
  for (const Case& c : cases) EXPECT_EQ(json_text(compare_nets(nets, *parse_json(c.expect))), c.mismatches);
}
