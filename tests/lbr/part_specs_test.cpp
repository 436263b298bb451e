/*
 * Parses footprint and symbol specs, which are lines of fields parted by bars, and compares the
 * result with the expected JSON, pin texts or XML. Both parsers are also given faulty specs, where
 * the message has to name the line or the part at fault. The symbol parser takes the mode to draw
 * as a second argument.
 */
#include "lbr/part_specs.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

TEST(parse_footprint_spec, ReadsPadsAndDrawing) {
  // The spec mixes line ends, blank lines and padded fields, and leaves some fields empty, which
  // then read as 0. The surplus field "more" is passed over.
  const LbrFootprintSpec spec = parse_footprint_spec(
      "META|SOT23| small outline \r\n"
      "\r\n"
      "  PAD | 1|-0.95|1|0.6|1.1|rect|0|top|25\r\n"
      "PAD|2||0|+1|.5|round|0.8|\n"
      "LINE|silk|1|2|3|4|0.1|more\n"
      "ARC|fab|1|2|3|0.1|0|90\n"
      "DISC|silk|1\n");
  EXPECT_EQ(spec.name, "SOT23");
  EXPECT_EQ(spec.description, "small outline");
  // The last field of pad 1 is a percentage, so 25 becomes 0.25. The DISC line ends after x, and
  // its y and r become 0. The flag repeatedPads is set although no number occurs twice.
  EXPECT_EQ(json_text(spec.layout),
            R"({"pads":[{"name":"1","x":-0.95,"y":1.0,"w":0.6,"h":1.1,"shape":"rect","hole":0.0,"cornerRatio":0.25},)"
            R"({"name":"2","x":0.0,"y":0.0,"w":1.0,"h":0.5,"shape":"round","hole":0.8,"cornerRatio":0.0}],)"
            R"("lines":[{"layer":"silk","x1":1.0,"y1":2.0,"x2":3.0,"y2":4.0,"width":0.1}],)"
            R"("arcs":[{"layer":"fab","cx":1.0,"cy":2.0,"r":3.0,"width":0.1,"a0":0.0,"a1":90.0}],)"
            R"("discs":[{"layer":"silk","x":1.0,"y":0.0,"r":0.0}],"repeatedPads":true})");
}

TEST(parse_footprint_spec, NamesTheLineAtFault) {
  const std::pair<const char*, const char*> cases[] = {
      {"META|A\n\n PAD|1|0|0|1|1|rect|0 \r\n",
       "footprint spec line 3: PAD|des|x|y|w|h|shape|hole|layer|crpct, got  PAD|1|0|0|1|1|rect|0 "},
      {"# comment", "footprint spec line 1: unknown kind # comment"},
      {"PAD|1|0|0|1|1|rect|0,8|top", "footprint spec line 1: \"0,8\" is no number"},
      {"PAD|1|0|0||1|rect|0|top",
       "footprint spec line 1: a pad's width and height must be above 0, its hole 0 or more"},
      {"PAD|1|0|0|1|1|rect|0|top", "footprint spec: no META|name line"},
      {"META|A", "footprint spec A: no PAD lines"},
  };
  // The capture gives the binding a name of its own, since a structured binding can't be captured
  // plainly before C++20.
  for (const auto& [text, error] : cases) EXPECT_EQ(refusal([&text = text] { parse_footprint_spec(text); }), error);
}

struct PinCase {
  const char* record;
  const char* read;  // x, y, rotation, length, direction and whether it is hidden
};

// The length is added in the direction the pin points: left from -300 with 100 is -400, so -10.16.
// Lengths snap to steps of 100: 49.9 becomes a point, 150 counts as 200 and 250 as 300. The orient
// may also be an angle, with 0 for right, 90 for up and 180 for left. A filled field before the
// type hides the pin, even a 0.
const PinCase kPinCases[] = {
    {"PIN|0|1|VCC|-300|100|left|100", "-10.16 2.54 R0 short pas"},
    {"PIN|0|1|VCC|-300|100|Right|100||Power_In", "-5.08 2.54 R180 short pwr"},
    {"PIN|0|1|VCC|-300|100|90|100|1|open_emitter", "-7.62 5.08 R270 short oc hidden"},
    {"PIN|0|1|VCC|0|0|down|49.9|0|passive", "0 0 R90 point pas hidden"},
    {"PIN|0|1|VCC|0|0|0|150||tri_state", "5.08 0 R180 middle hiz"},
    {"PIN|0|1|VCC|0|0|180|250", "-7.62 0 R0 long pas"},
};

TEST(parse_symbol_spec, PlacesPinsByTheirOuterEnd) {
  for (const PinCase& c : kPinCases) {
    const LbrSymbolSpec symbol = parse_symbol_spec(fill("META|X\n{}", {c.record}), "0");
    const LbrSpecPin& pin = symbol.pins.at(0);
    EXPECT_EQ(fill("{} {} {} {} {}{}", {lbr_fmt_num(pin.at.x), lbr_fmt_num(pin.at.y), pin.rotation, pin.length,
                                        pin.direction, pin.hidden ? " hidden" : ""}),
              c.read)
        << c.record;
  }
}

TEST(parse_symbol_spec, DrawsTheModeAskedFor) {
  const LbrSymbolSpec symbol = parse_symbol_spec(
      "META|X|a part|R\nMETA|Y\nMODE|0\nMODE|1\n"
      "RECT|0|-200|-300|200|300\nARC|0|0|0|100|0|360\nARC|0|0|0|100|90|0\nLINE|0|0|0|100\n"
      "RECT|1|0|0|1|1\nLINE\nPIN|1|too short\nPIN|0|1|A|0|0|left|0\n",
      "0");
  // The second META replaces the name and empties the description, but the prefix R stays because
  // that line gives none.
  EXPECT_EQ(symbol.name + symbol.description + symbol.prefix, "YR");
  // Counts the MODE lines, not only the mode that is drawn.
  EXPECT_EQ(symbol.modes, 2u);
  std::string drawing;
  for (const LbrElement& element : symbol.drawing) lbr_write_element(element, drawing, true);
  // RECT becomes four wires, the full turn a circle, and the arc from 90 to 0 a wire with curve
  // -90. The RECT and the short PIN of mode 1 and the LINE without a mode are skipped without an
  // error.
  EXPECT_EQ(drawing, R"(<wire x1="-5.08" y1="-7.62" x2="5.08" y2="-7.62" width="0.254" layer="94" />)"
                     R"(<wire x1="5.08" y1="-7.62" x2="5.08" y2="7.62" width="0.254" layer="94" />)"
                     R"(<wire x1="5.08" y1="7.62" x2="-5.08" y2="7.62" width="0.254" layer="94" />)"
                     R"(<wire x1="-5.08" y1="7.62" x2="-5.08" y2="-7.62" width="0.254" layer="94" />)"
                     R"(<circle x="0" y="0" radius="2.54" width="0.254" layer="94" />)"
                     R"(<wire x1="0" y1="2.54" x2="2.54" y2="0" width="0.254" layer="94" curve="-90" />)"
                     R"(<wire x1="0" y1="0" x2="2.54" y2="0" width="0.254" layer="94" />)");
}

TEST(parse_symbol_spec, NamesTheLineAtFault) {
  // Kinds must be in capitals, as pin is unknown, while an orient is read in any case and quoted
  // in small letters.
  const std::pair<const char*, const char*> cases[] = {
      {"META|X\nPIN|0|1|A|0|0|left", "symbol spec line 2: PIN|mode|number|name|x|y|orient|len, got PIN|0|1|A|0|0|left"},
      {"PIN|0|1|A|0|0|North|0", "symbol spec line 1: orient north is left, right, up or down"},
      {"pin|0", "symbol spec line 1: unknown kind pin"},
      {"PIN|0|1|A|0|0|left|0", "symbol spec: no META|libref line"},
      {"META|X\nPIN|1|1|A|0|0|left|0", "symbol spec X: no PIN lines in mode 0"},
  };
  for (const auto& [text, error] : cases) EXPECT_EQ(refusal([&text = text] { parse_symbol_spec(text, "0"); }), error);
}

}  // namespace
