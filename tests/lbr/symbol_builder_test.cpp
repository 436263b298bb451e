/*
 * Builds components from a name and a list of pins and checks the symbols, gates, pins and pin map
 * that result. The pins come as text, rows of pad, name, side and offset in mil with an optional
 * part and hidden net, or as JSON rows. A request goes through build, which hands it to
 * lbr_create_symbol on a fresh library and keeps the summary, or the error when it is refused. The
 * methods of Built then read the changed tree back as short texts. One test also feeds what
 * lbr_read_component reads into a new component, which must read the same.
 */
#include "lbr/symbol_builder.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/component_reader.h"
#include "lbr/error.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

// Holds one symbol and one component in advance, so that names can clash with either.
LbrElement library() {
  return lbr_parse(
      "<library><symbols><symbol name='taken'/></symbols><devicesets><deviceset name='OLD'/></devicesets></library>");
}

// What one request left behind. An accepted one has an empty error; a refused one has no summary.
struct Built {
  std::string error;
  Json summary;
  LbrElement root = library();

  // One entry for each gate in document order, as name=symbol@x.
  std::string gates() const {
    std::vector<std::string> gates;
    for (const LbrElement* gate : lbr_find_all_deep(root, "gate"))
      gates.push_back(
          fill("{}={}@{}", {lbr_attr_text(gate->attributes, "name"), lbr_attr_text(gate->attributes, "symbol"),
                            lbr_attr_text(gate->attributes, "x")}));
    return join(gates, " ");
  }
  // The map is the value of the first attribute element, so a component must have been made; with
  // several, the first one's map is returned. An entry reads pad:gate.pin.
  std::string pinmap() const { return lbr_attr_text(lbr_find_deep(root, "attribute")->attributes, "value"); }
  std::string pins() const {
    std::string text;
    for (const LbrElement* pin : lbr_find_all_deep(root, "pin")) lbr_write_element(*pin, text, true);
    return text;
  }
};

Built build(const Json& request) {
  Built built;
  try {
    built.summary = lbr_create_symbol(built.root, request);
  } catch (const std::runtime_error& error) {
    built.error = error.what();
  }
  return built;
}

Built build_pins(std::string_view pins, std::string_view name = "X") {
  return build(Json::object({{"name", name}, {"pins", pins}}));
}

TEST(lbr_create_symbol, PutsSupplyPinsOnAGateOfTheirOwn) {
  const Built built =
      build_pins("1,OUTA,right,100,1;2,-INA,left,100,1;3,+INA,left,200,1;8,V+,left,100,0;4,V-,left,200,0", "LM358");
  // The parts leave out the power gate, while the symbols count its symbol too.
  EXPECT_EQ(json_text(built.summary), R"({"symbols":[{"symbol":"LM358","pins":5,"parts":1,"symbols":2}]})");
  // Part 0 is the power gate P with a symbol of its own, placed first. A single remaining part is
  // called G$1 and its symbol has no suffix; gates stand 35.56 apart.
  EXPECT_EQ(built.gates(), "P=LM358_PWR@0 G$1=LM358@35.56");
  EXPECT_EQ(built.pinmap(), "8:P.V+;4:P.V-;1:G$1.OUTA;2:G$1.-INA;3:G$1.+INA");
  EXPECT_EQ(lbr_attr_text(lbr_find_deep(built.root, "gate")->attributes, "addlevel"), "request");
}

TEST(lbr_create_symbol, PlacesPinsOnTheSidesOfTheBody) {
  // Offsets run down from the top or right from the left: 100 mil are 2.54 mm, so A is at 7.62 -
  // 2.54 = 5.08 and C at -10.16 + 2.54 = -7.62. Pins are written by side and then by offset, which
  // puts the last row first. Its hidden net GND replaces the name X and makes it an invisible
  // supply pin. The x given as part of B leaves it in the same symbol.
  const Built built = build_pins("1,A,LEFT,100;2,B,right,0,x;3,C,top,100;4,D,bottom,0; 5,X,left,0,1,GND");
  EXPECT_EQ(built.pins(), R"(<pin name="GND" x="-15.24" y="7.62" length="middle" direction="pwr" visible="off" />)"
                          R"(<pin name="A" x="-15.24" y="5.08" length="middle" direction="pas" />)"
                          R"(<pin name="B" x="15.24" y="7.62" length="middle" direction="pas" rot="R180" />)"
                          R"(<pin name="C" x="-7.62" y="12.7" length="middle" direction="pas" rot="R270" />)"
                          R"(<pin name="D" x="-10.16" y="-12.7" length="middle" direction="pas" rot="R90" />)");
}

TEST(lbr_create_symbol, MakesACompleteComponent) {
  // A body of 200 x 100 mil is 5.08 x 2.54 mm, so it reaches to 2.54 and 1.27 on either side of
  // the origin. An empty designator is kept as an empty prefix.
  Built built = build(*parse_json(R"({"name": "R", "pins": "1,A,left,0", "designator": "", "description": "d",
                                      "bodyWidthMil": 200, "bodyHeightMil": 100})"));
  std::string text;
  // The new symbol and component come after those that library() put in, hence back().
  lbr_write_element(lbr_contents(built.root, "symbols").back(), text, true);
  lbr_write_element(lbr_contents(built.root, "devicesets").back(), text, true);
  EXPECT_EQ(text, R"(<symbol name="R"><wire x1="-2.54" y1="-1.27" x2="2.54" y2="-1.27" width="0.254" layer="94" />)"
                  R"(<wire x1="2.54" y1="-1.27" x2="2.54" y2="1.27" width="0.254" layer="94" />)"
                  R"(<wire x1="2.54" y1="1.27" x2="-2.54" y2="1.27" width="0.254" layer="94" />)"
                  R"(<wire x1="-2.54" y1="1.27" x2="-2.54" y2="-1.27" width="0.254" layer="94" />)"
                  R"(<text x="-2.54" y="2.07" size="1.778" layer="95">&gt;NAME</text>)"
                  R"(<text x="-2.54" y="-3.77" size="1.778" layer="96">&gt;VALUE</text>)"
                  R"(<pin name="A" x="-7.62" y="1.27" length="middle" direction="pas" /></symbol>)"
                  R"(<deviceset name="R" prefix=""><description>d</description>)"
                  R"(<gates><gate name="G$1" symbol="R" x="0" y="0" /></gates><devices><device name=""><technologies>)"
                  R"(<technology name=""><attribute name="ZURN_PINMAP" value="1:G$1.A" constant="no" /></technology>)"
                  R"(</technologies></device></devices></deviceset>)");
}

TEST(lbr_create_symbol, KeepsPinNamesApart) {
  // Names clash without regard to case. GND becomes GND@2, the third row already holds GND@3, and
  // so Gnd becomes GND@4 in its own spelling, Gnd@4.
  EXPECT_EQ(build_pins("1,gnd,left,0;2,GND,left,1;3,GND@3,left,2;4,Gnd,left,3").pinmap(),
            "1:G$1.gnd;2:G$1.GND@2;3:G$1.GND@3;4:G$1.Gnd@4");
}

TEST(lbr_create_symbol, JoinsPinsToTheirPads) {
  // A pad field can hold several pads parted by blanks; the map gets an entry for each of them.
  EXPECT_EQ(build_pins("3,VIN,left,100;2 4,VOUT,right,100").pinmap(), "3:G$1.VIN;2:G$1.VOUT;4:G$1.VOUT");
  const auto build_row = [](const char* pad) {
    // The placeholder follows the row's opening brace, so an empty argument leaves the pad out
    // altogether, which is refused. JSON rows are counted from 0 in the message.
    return build(
        *parse_json(fill(R"({"name": "X", "pins": [{{}"name": "A", "side": "left", "offsetMil": 100}]})", {pad})));
  };
  EXPECT_EQ(build_row(R"("number": "2 4", )").pinmap(), "2:G$1.A;4:G$1.A");
  EXPECT_EQ(build_row("").error, "pins[0].des is missing: the number of the pin's pad, or \"\" for none");
}

TEST(lbr_create_symbol, KeepsGatesAndSymbolsApart) {
  // Letters follow the part number, positions the order: part 3 is gate C but stands in the second
  // place.
  EXPECT_EQ(build_pins("1,A,left,0,1;2,B,left,0,3").gates(), "A=X_A@0 C=X_C@35.56");
  // The sixteenth part has the letter of the power gate.
  EXPECT_EQ(build_pins("1,A,left,0,1;2,B,left,0,16;3,V+,left,0,0").gates(), "P=X_PWR@0 A=X_A@35.56 P_2=X_P@71.12");
  // A symbol name in use gets a suffix, compared without regard to case, whereas a component name
  // in use is refused.
  EXPECT_EQ(build_pins("1,A,left,0", "TAKEN").gates(), "G$1=TAKEN_2@0");
  // By their gates' letters.
  EXPECT_EQ(build_pins("1,X,left,0,A;2,Y,left,0,B;3,Z,left,0,P").pinmap(), "3:P.Z;1:A.X;2:B.Y");
  const char* rows = R"({"name": "X", "pins": [{"des": 1, "name": "X", "side": "left", "offsetMil": 0},
      {"des": 2, "name": "Y", "side": "left", "offsetMil": 0, "part": "B"}]})";
  // The first pass replaces part with itself; the second checks that gate is taken as another key
  // for it. The row without the key goes to gate A.
  for (const char* part : {"part", "gate"})
    EXPECT_EQ(build(*parse_json(replace_all(rows, "part", part))).pinmap(), "1:A.X;2:B.Y");
}

TEST(lbr_create_symbol, MakesSeveralComponents) {
  // X has no pins of its own and takes those of the request, while Y's own go first.
  const Built built = build(*parse_json(
      R"({"pins": "1,A,left,0", "symbols": [{"name": "X"}, {"name": "Y", "pins": "1,A,left,0,1;2,B,left,0,2"}]})"));
  EXPECT_EQ(
      json_text(built.summary),
      R"({"symbols":[{"symbol":"X","pins":1,"parts":1,"symbols":1},{"symbol":"Y","pins":2,"parts":2,"symbols":2}]})");
  EXPECT_EQ(json_text(build(*parse_json(R"({"symbols": []})")).summary), R"({"symbols":[]})");
}

TEST(lbr_create_symbol, HasAllPinsOnTheGridOnWhichNetsAreDrawn) {
  for (const char* pins : {R"("1,A,left,800")", R"([{"des": 1, "name": "A", "side": "left", "offsetMil": 800}])"}) {
    const Built built = build(*parse_json(fill(R"({"name": "X", "pins": {}})", {pins})));
    // Minus three steps of 2.54 mm, whether the pin came as text or as a JSON row.
    EXPECT_EQ(*lbr_attr(lbr_find_deep(built.root, "pin")->attributes, "y"), "-7.62");
  }
}

TEST(lbr_create_symbol, TakesPinsAsTheyAreRead) {
  Built built = build_pins("1,A,right,100,1;3,GND,left,100,2;4,GND,top,700,2;8,V+,left,100,0;5,X,bottom,0,1,VEE");
  // Any direction but the one set by default shows that it survives reading and building.
  lbr_element_set(*lbr_find_deep(built.root, "pin"), "direction", "out");
  const Json read = lbr_read_component(built.root, "X");
  lbr_create_symbol(built.root, Json(read).merge(Json::object({{"name", "Y"}})));
  // Apart from the name, put back here as X, the two readings must be equal.
  EXPECT_EQ(lbr_read_component(built.root, "Y").merge(Json::object({{"libref", "X"}})), read);
  lbr_create_symbol(built.root, Json::object({{"name", "Z"}, {"pins", read["pins"]}}));
  EXPECT_EQ(lbr_read_component(built.root, "Z")["pins"], read["pins"]);

  EXPECT_EQ(build(*parse_json(R"({"name": "Z", "pins": [{"des": 1, "name": "A", "side": "left"}]})")).error,
            "pins[0].offsetMil is missing: how far down or to the right the pin is on its side");
}

TEST(lbr_create_symbol, Refuses) {
  // Empty rows are skipped: the leading semicolon does no harm, but a list of nothing else is
  // empty. Parts end at 26 because gates are named by letters, and a colon would break the
  // pad:gate.pin entries of the map.
  const std::pair<const char*, const char*> cases[] = {
      {"1,A,left", "pin 1: want des,name,side,offset_mil, got 1,A,left"},
      {";7,A,west,0", "pin 7: side is left, right, top or bottom"},
      {";;", "pins is empty"},
      {"2,B,right,abc", "pin 2: \"abc\" is no offset in mil"},
      {"1,A,left,0,27", "pin 1: part is 1 to 26, or 0 for the power gate, got 27"},
      {"1,A,left,0,-1", "pin 1: part is 1 to 26, or 0 for the power gate, got -1"},
      {"A:1,A,left,0", "pin A:1: a pin number can't hold a colon"},
  };
  for (const auto& [pins, error] : cases) EXPECT_EQ(build_pins(pins).error, error);
  EXPECT_EQ(build_pins("1,A,left,0", "old").error, "symbol old already exists");
  EXPECT_EQ(build(Json::object()).error, "name is required");
  EXPECT_EQ(build(Json::object({{"name", "X"}})).error,
            "pins is required: 'des,name,left|right|top|bottom,offset_mil[,part[,hiddenNet]];...'");
}

}  // namespace
