/*
 * Imports footprint and symbol specs into small libraries and checks the report, the error or the
 * changed tree. Each test goes through import(), which works on its own copy of a library, so the
 * root of one import can serve as the start of the next. That is how the tests on replacing,
 * keeping and adding footprints are built. The result is read either as the XML of the last
 * component or as the short lines that footprints() makes of its devices.
 */
#include "lbr/part_import.h"

#include <gtest/gtest.h>

#include "core/base/ignored_arguments.h"
#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/component_builder.h"
#include "lbr/error.h"
#include "lbr/new_library.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

// Number 1 stands on two pads. The second is stored as 1@2, so this spec gives the pads 1, 2 and
// 1@2, and a pin numbered 1 is joined to both 1 and 1@2.
const char* const kFootprintSpec =
    "META|SOIC8|small\nPAD|1|-1|0|1|1|rect|0|top\nPAD|2|1|0|1|1|rect|0|top\nPAD|1|0|2|1|1|rect|0|top\n";
// The first pin is stored as A_B, and the second, whose name is ~, takes its number 2 as its name.
// The third belongs to mode 1 and is drawn only when that mode is chosen.
const char* const kSymbolSpec =
    "META|LM358|op amp\nPIN|0|1|A B|-300|100|left|100\nPIN|0|2|~|300|-100|right|100||output\n"
    "PIN|1|2|other|0|0|left|0\n";

// The package is spelled soic8 and the specs say SOIC8, so tests on this library also check that
// letter case doesn't matter. SHARED is in use by OLD, while no component has UNUSED.
const char* const kLibrary =
    "<library><packages><package name='soic8'><smd name='1'/><smd name='2'/></package></packages><symbols>"
    "<symbol name='SHARED'/><symbol name='UNUSED'/></symbols><devicesets><deviceset name='OLD'><gates>"
    "<gate name='G' symbol='SHARED'/></gates><devices><device name='' package='soic8'><connects>"
    "<connect gate='G' pin='A' pad='1'/></connects></device></devices></deviceset></devicesets></library>";

// What one import left behind. After an error the report and root are empty, so look at the error
// before reading either.
struct Imported {
  std::string error;
  Json report;
  LbrElement root;

  // A new component is expected at the end of the devicesets, which is why the last one is read.
  // There must be at least one, since back() on an empty list is undefined.
  std::string last_component() const {
    std::string text;
    lbr_write_element(lbr_contents(lbr_library_elem(root), "devicesets").back(), text, true);
    return text;
  }
};

// The root is taken by value, so the caller's tree stays as it was and can be used for several
// cases. The args must be valid JSON because the parse result is dereferenced unchecked. Only a
// std::runtime_error becomes an Imported with an error; another exception ends the test.
Imported import(const LbrPartSource& source, std::string_view args = "{}", LbrElement root = lbr_parse(kLibrary)) {
  try {
    Json report = lbr_import_part(root, source, *parse_json(args));
    return {"", std::move(report), std::move(root)};
  } catch (const std::runtime_error& error) {
    return {error.what(), {}, {}};
  }
}

TEST(lbr_import_part, TellsPadsThatTheSymbolLacks) {
  // The symbol has a pin for pad 1 and none for EP. Such a pad is no error: the import goes
  // through and names it in the report.
  const Imported part = import({"META|QFN|q\nPAD|1|-2|0|1|1|rect|0|top|0\nPAD|EP|0|0|1|1|rect|0|top|0\n",
                                "META|BUCK|b|U\nPIN|0|1|VIN|-500|200|right|200|0|power\n",
                                {}});
  // With both specs given, the steps are the footprint, the symbol and then the joining, so index
  // 2 is the last.
  EXPECT_EQ(json_text(part.report["steps"][2]), R"({"add_models":1,"footprint":"QFN","padsWithoutPin":["EP"]})");
  LbrElement root = part.root;
  // Making the component directly, with the pin map written out, has to report the same pad as the
  // import does.
  const Json joined = lbr_create_component(root, {"BUCK", {}, {}, "QFN", "1:G$1.VIN"})["joined"];
  EXPECT_EQ(json_text(joined["padsWithoutPin"]), R"(["EP"])");
}

TEST(lbr_import_part, TellsWhatIsForAComponentThatItDoesntMake) {
  // It has to be there before the import runs, since it is asked afterwards which arguments went
  // unused. A footprint alone makes no component, so the params have nothing to go to, yet the
  // import succeeds.
  const IgnoredArguments ignored;
  EXPECT_EQ(import({kFootprintSpec, {}, {}}, R"({"params": {"MPN": "LM358DR"}})", lbr_parse("<library/>")).error, "");
  EXPECT_EQ(join(ignored.names(), " "), "params");
}

TEST(lbr_import_part, JoinsSymbolAndFootprintInANewLibrary) {
  const Imported part =
      import({kFootprintSpec, kSymbolSpec, "ignored"}, R"({"params": {"mpn": "LM358DR"}, "comment": "c", "mode": "1"})",
             lbr_parse(lbr_new_library_xml("new")));
  EXPECT_EQ(part.error, "");
  // The mode given as the text "1" leaves mode 0 drawn, with its two pins; the number 1 in
  // ReplacesItsOwnComponentAndSymbol selects mode 1. The two params are mpn and the comment, which
  // becomes an attribute as well.
  EXPECT_EQ(json_text(part.report),
            R"({"footprint":"SOIC8","symbol":"LM358","steps":[)"
            R"({"build_footprint":"SOIC8","pads":3,"padAliases":{"1":["1","1@2"]},"replaced":false},)"
            R"({"build_symbol":"LM358","pins":2,"mode":"0","modesInSpec":1,"replaced":false},)"
            R"({"add_models":2,"footprint":"SOIC8"},{"params":2}]})");
  // Pin A_B is connected to both pads numbered 1, in one connect with the pads parted by a blank.
  // The attribute names are stored in capitals, though mpn was passed in small letters.
  EXPECT_EQ(
      part.last_component(),
      R"(<deviceset name="LM358" prefix="U"><description>op amp</description>)"
      R"(<gates><gate name="G$1" symbol="LM358" x="0" y="0" /></gates>)"
      R"(<devices><device name="" package="SOIC8"><connects><connect gate="G$1" pin="A_B" pad="1 1@2" />)"
      R"(<connect gate="G$1" pin="2" pad="2" /></connects><technologies><technology name="">)"
      R"(<attribute name="MPN" value="LM358DR" constant="no" /><attribute name="COMMENT" value="c" constant="no" />)"
      R"(</technology></technologies></device></devices></deviceset>)");
  std::string symbol;
  lbr_write_element(lbr_contents(lbr_library_elem(part.root), "symbols").back(), symbol, true);
  // A pin is placed at its outer end. The first has x -300 and length 100 to the left, so -400 ×
  // 0.0254 = -10.16; the second has 300 + 100 = 400, so 10.16, and is turned by R180.
  EXPECT_EQ(symbol, R"(<symbol name="LM358"><text x="-10.16" y="3.81" size="1.778" layer="95">&gt;NAME</text>)"
                    R"(<text x="-10.16" y="-6.35" size="1.778" layer="96">&gt;VALUE</text>)"
                    R"(<pin name="A_B" x="-10.16" y="2.54" length="short" direction="pas" />)"
                    R"(<pin name="2" x="10.16" y="-2.54" length="short" direction="out" rot="R180" /></symbol>)");
}

TEST(lbr_import_part, ReplacesAFootprintByACorrectedOne) {
  // Two rounds of fill are needed: the pads get the width of pad 1 first, then go into the package
  // as a whole.
  const std::string drawn = "<package name='soic8'><wire layer='21'/>{}</package>";
  const std::string pads =
      "<smd name='1' x='-1' y='0' dx='{}' dy='1' layer='1'/><smd name='2' x='1' y='0' dx='1' dy='1' layer='1'/>"
      "<smd name='1@2' x='0' y='2' dx='1' dy='1' layer='1'/>";
  // Pad 1 is 1.5 wide here and 1 in the spec. Copper counts as the same by the places of the pads,
  // so a changed size is accepted.
  const std::string same = fill(drawn, {fill(pads, {"1.5"})});
  // Moves pad 1 from x -1 to -3, which makes it other copper.
  const std::string other = replace_all(same, "name='1' x='-1'", "name='1' x='-3'");
  const std::string refused =
      "footprint soic8 is there with other copper, used by OLD: import under another name, pass footprint to join the "
      "one that is there, or change it for all with edit_footprint";
  const struct {
    const char* name;
    // Refers to same or other above, which outlive the table. The error below may refer to a
    // temporary made from "", which lives as long as the table because the braces bind it
    // directly; a constructor in this struct would end that.
    const std::string& there;
    const char* user;  // the component on it
    LbrPartSource source;
    const std::string& error;
  } cases[] = {
      {"the pads at the same places", same, "OLD", {kFootprintSpec, kSymbolSpec, {}}, ""},
      {"a pad elsewhere", other, "OLD", {kFootprintSpec, kSymbolSpec, {}}, refused},
      {"the footprint of one component alone", other, "OLD", {kFootprintSpec, {}, {}}, ""},
      {"the component's own", other, "LM358", {kFootprintSpec, kSymbolSpec, {}}, ""},
  };
  // Other copper is refused only where a symbol comes along and another component uses the
  // footprint. Without a symbol the import is a correction of the footprint itself, and LM358 may
  // change what it alone uses.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Imported part = import(
        c.source, "{}",
        lbr_parse(fill("<library><packages>{}</packages><devicesets><deviceset name='{}'><devices><device name='' "
                       "package='soic8'/></devices></deviceset></devicesets></library>",
                       {c.there, c.user})));
    EXPECT_EQ(part.error, c.error);
    // A refused import has no report or tree to look into.
    if (!part.error.empty()) continue;
    EXPECT_EQ(part.report["steps"][0]["replaced"], Json(true));
    const LbrElements& packages = lbr_contents(part.root, "packages");
    // The new package takes the place of the old one, and the device that said soic8 has to name
    // it by its new spelling, SOIC8.
    EXPECT_EQ(packages.size(), 1u);
    EXPECT_EQ(lbr_name(packages.front()), "SOIC8");
    EXPECT_EQ(lbr_attr_text(lbr_find_deep(part.root, "device")->attributes, "package"), lbr_name(packages.front()));
  }
}

TEST(lbr_import_part, LetsTheFootprintsUsersFollowItsPads) {
  const auto device = [](const char* component, const char* pad) {
    return fill(
        "<deviceset name='{}'><devices><device name='' package='SOIC8'><connects><connect gate='G' pin='A' pad='{}'/>"
        "</connects></device></devices></deviceset>",
        {component, pad});
  };
  // The only pad stays at 0, 0 but is called 1 instead of 1@2, so connects that name 1@2 would
  // point to nothing if they weren't changed too.
  const auto corrected = [&](const std::string& devicesets) {
    return import({"META|SOIC8\nPAD|1|0|0|2|2|rect|0|top\n", {}, {}}, "{}",
                  lbr_parse(fill("<library><packages><package name='SOIC8'><smd name='1@2' x='0' y='0' dx='1' dy='1' "
                                 "layer='1'/></package></packages><devicesets>{}</devicesets></library>",
                                 {devicesets})));
  };
  // Both components use the footprint, so both are reported and both connects must now say 1.
  const Imported part = corrected(device("Q1", "1@2") + device("Q2", "1@2"));
  EXPECT_EQ(json_text(part.report["steps"][0]["usedBy"]), R"(["Q1","Q2"])");
  for (const LbrElement* connect : lbr_find_all_deep(part.root, "connect"))
    EXPECT_EQ(lbr_attr_text(connect->attributes, "pad"), "1");
  // Pad 7 is on neither the old nor the new footprint, so there is no pad for the connect to
  // follow and the import is refused.
  EXPECT_EQ(corrected(device("Q1", "7")).error, "pins with no pad of that number on SOIC8: 7 (A)");
}

TEST(lbr_import_part, StoresAFootprintAsTheLibrarySpellsIt) {
  // The report repeats the name as it was asked for, while the device refers to the package as the
  // library spells it, soic8.
  const Imported part = import({{}, kSymbolSpec, "SOIC8"});
  EXPECT_EQ(part.report["footprint"], "SOIC8");
  EXPECT_TRUE(contains(part.last_component(), R"(package="soic8")"));
}

TEST(lbr_import_part, KeepsPadNumbersForALaterFootprint) {
  const Imported part = import({{}, kSymbolSpec, {}}, R"({"description": "mine"})");
  // Without a footprint spec there is no footprint step, so the joining is at index 1 here instead
  // of 2.
  EXPECT_EQ(json_text(part.report["steps"][1]), R"({"add_models":0,"footprint":null})");
  EXPECT_TRUE(contains(part.last_component(), "<description>mine</description>"));
  // A device without a package can't hold connects, so the numbers are kept in an attribute as
  // number:gate.pin pairs. The description passed as an argument wins over "op amp" from the META
  // line.
  EXPECT_TRUE(contains(part.last_component(), R"(<device name=""><technologies><technology name="">)"
                                              R"(<attribute name="ZURN_PINMAP" value="1:G$1.A_B;2:G$1.2")"));
}

TEST(lbr_import_part, ReplacesItsOwnComponentAndSymbol) {
  const Imported first = import({{}, kSymbolSpec, {}});
  // Starts from the result of the first import, where LM358 is already there. Mode 1 has a single
  // pin, hence pins 1 in the report.
  const Imported second = import({{}, kSymbolSpec, {}}, R"({"mode": 1})", first.root);
  EXPECT_EQ(json_text(second.report["steps"][0]),
            R"({"build_symbol":"LM358","pins":1,"mode":"1","modesInSpec":1,"replaced":true})");
  const LbrElement& library = lbr_library_elem(second.root);
  // LM358 is there once after two imports, behind the two symbols of the library. The devicesets
  // are OLD and LM358.
  EXPECT_EQ(lbr_find_all_named(lbr_contents(library, "symbols"), "symbol"),
            (std::vector<std::string>{"SHARED", "UNUSED", "LM358"}));
  EXPECT_EQ(lbr_contents(library, "devicesets").size(), 2u);
  // The library has a symbol UNUSED, but no component that uses it, and the step is still expected
  // to say that nothing was replaced.
  EXPECT_FALSE(import({{}, "META|unused\nPIN|0|1|A|0|0|left|0", {}}).report["steps"][0]["replaced"].as_bool(true));
}

TEST(lbr_import_part, ReplacesItsOwnFootprintByOneWithOtherPads) {
  const Imported first = import({kFootprintSpec, kSymbolSpec, {}}, "{}", lbr_parse("<library/>"));
  // The pads 1, 2 and 1@2 give way to a single A1 at another place. This is accepted because the
  // only component on the footprint is the one that is replaced in the same import.
  const Imported second =
      import({"META|SOIC8\nPAD|A1|0|0|1|1|rect|0|top", "META|LM358\nPIN|0|A1|A|0|0|left|0", {}}, "{}", first.root);
  EXPECT_EQ(second.error, "");
}

TEST(lbr_import_part, KeepsThe3dBodyOfAFootprintThatStaysTheSame) {
  const std::string body = R"(<package3dinstances><package3dinstance package3d_urn="urn:1" /></package3dinstances>)";
  const Imported bound =
      import({kFootprintSpec, kSymbolSpec, {}}, "{}", lbr_parse(lbr_new_library_xml("bound by Fusion")));
  // Puts the body behind the connects of the imported device, as if it had been bound after the
  // import.
  const LbrElement library =
      lbr_parse(replace_all(lbr_to_xml(bound.root), "</connects>", fill("</connects>{}", {body})));
  // Makes pad 2 higher, 1.2 instead of 1, and leaves the number and places of the pads alone.
  const std::string redrawn = replace_all(kFootprintSpec, "PAD|2|1|0|1|1|", "PAD|2|1|0|1|1.2|");
  struct {
    const char* name;
    LbrPartSource source;
    // Whether the body still stands between the connects and the technologies afterwards. Of these
    // cases only an added pad on the same footprint drops it; DIP8 becomes a device of its own,
    // and the one on SOIC8 keeps its body.
    bool stays;
  } const cases[] = {
      {"a new symbol", {{}, kSymbolSpec, "SOIC8"}, true},
      {"a larger pad", {redrawn, kSymbolSpec, {}}, true},
      {"the name in another letter case", {replace_all(redrawn, "SOIC8", "Soic8"), kSymbolSpec, {}}, true},
      {"one more pad", {redrawn + "PAD|3|0|4|1|1|rect|0|top\n", kSymbolSpec, {}}, false},
      {"another footprint", {replace_all(redrawn, "SOIC8", "DIP8"), kSymbolSpec, {}}, true},
      {"no footprint", {{}, kSymbolSpec, {}}, true},
  };
  for (const auto& c : cases) {
    const Imported again = import(c.source, "{}", library);
    EXPECT_EQ(again.error, "") << c.name;
    EXPECT_EQ(contains(again.last_component(), fill("</connects>{}<technologies>", {body})), c.stays) << c.name;
  }
}

/// LM358 as imported for SOIC8 and equipped since: with a DIP8 that is numbered alike, and a TO99 that isn't.
LbrElement equipped_library() {
  // The slots are the device name, package, pad of A_B, pad of pin 2 and MPN. For TO99 the pads
  // are given as 2 and 1, the reverse of the other two.
  const std::string device =
      "<device name='{}' package='{}'><connects><connect gate='G$1' pin='A_B' pad='{}'/>"
      "<connect gate='G$1' pin='2' pad='{}'/></connects><technologies><technology name=''>"
      "<attribute name='MPN' value='{}'/></technology></technologies></device>";
  const std::string package = "<package name='{}'><smd name='1'/><smd name='2'/></package>";
  return lbr_parse(
      fill("<library><packages>{}{}{}</packages><symbols><symbol name='LM358'/></symbols><devicesets>"
           "<deviceset name='LM358' prefix='U' uservalue='yes'><gates><gate name='G$1' symbol='LM358'/>"
           "</gates><devices>{}{}{}</devices></deviceset></devicesets></library>",
           {fill(package, {"SOIC8"}), fill(package, {"DIP8"}), fill(package, {"TO99"}),
            fill(device, {"", "SOIC8", "1", "2", "LM358DR"}), fill(device, {"-D", "DIP8", "1", "2", "LM358P"}),
            fill(device, {"-T", "TO99", "2", "1", "LM358H"})}));
}

/// "SOIC8 1:G$1.A;2:G$1.B LM358DR" for each device of the imported component.
std::string footprints(const Imported& part) {
  std::vector<std::string> lines;
  // Reads the last component only, with its devices in the order of the library.
  for (const LbrElement* device :
       lbr_find_all_deep(lbr_contents(lbr_library_elem(part.root), "devicesets").back(), "device")) {
    std::vector<std::string> values;
    for (const LbrElement* attribute : lbr_find_all_deep(*device, "attribute"))
      values.push_back(lbr_attr_text(attribute->attributes, "value"));
    // The gate is dropped to keep the lines short. A connect to several pads is written pad by
    // pad: "1 1@2" on A_B reads 1:A_B;1@2:A_B.
    lines.push_back(
        fill("{} {} {}", {lbr_attr_text(device->attributes, "package"),
                          replace_all(lbr_pinmap_text(lbr_device_pinmap(*device)), "G$1.", ""), join(values, ",")}));
  }
  return join(lines, " | ");
}

TEST(lbr_import_part, KeepsTheOtherFootprintsWithTheirPartNumbers) {
  // Exchanges the numbers: A_B goes from 1 to 2, and the pin named 2 goes from 2 to 1.
  const std::string swapped = "META|LM358\nPIN|0|2|A B|0|0|left|0\nPIN|0|1|2|0|0|left|0";
  // Keeps the numbers and calls A_B IN.
  const std::string renamed = "META|LM358\nPIN|0|1|IN|0|0|left|0\nPIN|0|2|2|0|0|left|0";
  const std::string old = "SOIC8 1:A_B;2:2 LM358DR | DIP8 1:A_B;2:2 LM358P | TO99 2:A_B;1:2 LM358H";
  struct {
    const char* name;
    LbrPartSource source;
    const char* args;
    std::string footprints;  // or why it is refused
    // The footprints a step reports as changed along with the one asked for, as JSON, or empty if
    // no step has any.
    const char* also_changed = "";
  } const cases[] = {
      {"the same pins", {{}, kSymbolSpec, {}}, "{}", old},
      {"on a footprint drawn anew",
       {kFootprintSpec, kSymbolSpec, {}},
       R"({"params": {"MPN": "NEW"}})",
       "SOIC8 1:A_B;1@2:A_B;2:2 NEW | DIP8 1:A_B;2:2 LM358P | TO99 2:A_B;1:2 LM358H"},
      {"a corrected number, also for what was numbered alike",
       {{}, swapped, "SOIC8"},
       "{}",
       "SOIC8 2:A_B;1:2 LM358DR | DIP8 2:A_B;1:2 LM358P | TO99 2:A_B;1:2 LM358H",
       R"(["DIP8"])"},
      {"a corrected name, which the odd one lacks",
       {{}, renamed, "SOIC8"},
       "{}",
       "footprint TO99 of the component has other pins than the new symbol: import under another name"},
      {"part numbers without a footprint",
       {{}, kSymbolSpec, {}},
       R"({"params": {"MPN": "NEW"}})",
       "'MPN of LM358' fits 3 devices."},
  };
  // DIP8 was numbered like SOIC8, so it follows a corrected number, while TO99 already had A_B on
  // 2 and stays. After a rename TO99 still has the old name under another numbering, so it can't
  // be matched. A new MPN goes to the device on the footprint that was given; without a footprint
  // it would fit all three and is refused.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Imported part = import(c.source, c.args, equipped_library());
    EXPECT_EQ(part.error.empty() ? footprints(part) : part.error, c.footprints);
    // The symbol and connects are renewed, but settings of the deviceset such as uservalue must
    // survive.
    if (part.error.empty()) EXPECT_TRUE(contains(part.last_component(), R"(uservalue="yes")"));
    std::string also_changed;
    for (const Json& step : part.report["steps"].items())
      if (step.contains("also_changed")) also_changed = json_text(step["also_changed"]);
    EXPECT_EQ(also_changed, c.also_changed);
  }
}

TEST(lbr_import_part, KeepsPartNumbersWhenAPinIsCorrected) {
  const Imported first =
      import({kFootprintSpec, kSymbolSpec, {}}, R"({"params": {"MPN": "LM358DR"}})", lbr_parse("<library/>"));
  // No params are passed this time, so LM358DR can only come from the first import. The renamed
  // pin is accepted here because SOIC8 is the only footprint.
  const Imported second = import({kFootprintSpec, replace_all(kSymbolSpec, "A B", "IN"), {}}, "{}", first.root);
  EXPECT_EQ(footprints(second), "SOIC8 1:IN;1@2:IN;2:2 LM358DR") << second.error;
}

TEST(lbr_import_part, TakesParametersAsText) {
  const Imported part =
      import({kFootprintSpec, kSymbolSpec, {}}, R"({"params": "MPN=LM358DR; LCSC=C7950"})", lbr_parse("<library/>"));
  EXPECT_EQ(footprints(part), "SOIC8 1:A_B;1@2:A_B;2:2 LM358DR,C7950") << part.error;
}

TEST(lbr_import_part, GivesAFurtherFootprintTheValueOfTheFirst) {
  const Imported first =
      import({kFootprintSpec, kSymbolSpec, {}}, R"({"params": {"VALUE": "10k", "MPN": "a"}})", lbr_parse("<library/>"));
  // DIP8 is new, so a second device is added. It gets 10k from the first, though only an MPN is
  // passed, and its own MPN b.
  const Imported second = import({replace_all(kFootprintSpec, "SOIC8", "DIP8"), kSymbolSpec, {}},
                                 R"({"params": {"MPN": "b"}})", first.root);
  EXPECT_EQ(footprints(second), "SOIC8 1:A_B;1@2:A_B;2:2 10k,a | DIP8 1:A_B;1@2:A_B;2:2 10k,b") << second.error;
}

TEST(lbr_import_part, PutsBottomPadsOnTheBottomThatTheLibraryHas) {
  const std::string extended =
      "<eagle><settings><setting extendedlayers='yes'/></settings><layers><layer number='1'/>{}</layers><library/>"
      "</eagle>";
  // Bottom pads go to layer 16, also where there is no layer table, and to 304 once the extended
  // library lists that layer. The layer is written Bottom in the spec, so its letter case doesn't
  // matter.
  const std::pair<std::string, const char*> cases[] = {
      {"<library/>", "1=1 2=16 "},
      {fill(extended, {"<layer number='16'/>"}), "1=1 2=16 "},
      {fill(extended, {"<layer number='16'/><layer number='304'/>"}), "1=1 2=304 "},
  };
  for (const auto& [library, expected] : cases) {
    const Imported part =
        import({"META|EDGE\nPAD|1|0|0|1|1|rect|0|top\nPAD|2|0|0|1|1|rect|0|Bottom", {}, {}}, "{}", lbr_parse(library));
    std::string layers;
    for (const LbrElement* smd : lbr_find_all_deep(part.root, "smd"))
      layers += lbr_name(*smd) + "=" + lbr_attr_text(smd->attributes, "layer") + " ";
    EXPECT_EQ(layers, expected) << library;
  }
}

TEST(lbr_import_part, ChangesNothingWithoutSpecs) {
  // F isn't in the library, but with no spec and empty params nothing is joined, so the name is
  // only repeated in the report. With a symbol spec a missing footprint is refused, as the DIP8
  // case below shows.
  const Imported part = import({{}, {}, "F"}, R"({"params": {}})");
  EXPECT_EQ(lbr_to_xml(part.root), lbr_to_xml(lbr_parse(kLibrary)));
  EXPECT_EQ(json_text(part.report), R"({"footprint":"F","symbol":null,"steps":[]})");
}

TEST(lbr_import_part, Refuses) {
  struct {
    LbrPartSource source;
    const char* error;
  } const cases[] = {
      {{}, "nothing to import: footprintSpec and/or symbolSpec (optionally params)"},
      {{{}, kSymbolSpec, "DIP8"}, "footprint DIP8 is not in the library"},
      {{{}, "META|shared\nPIN|0|1|A|0|0|left|0", {}},
       "symbol shared is used by another component: import under another name"},
      {{{}, "META|X\nPIN|0|9|SDA|0|0|left|0\nPIN|0|1|A|0|0|left|0\nPIN|0|10|SDA|0|0|left|0", "SOIC8"},
       "pins with no pad of that number on soic8: 9 (SDA), 10 (SDA@2)"},
      {{{}, "META|X\nPIN|0|1|A|0|0|left|0\nPIN|0|1|B|0|0|left|0", "SOIC8"},
       "pad 1 would be on two pins, G$1.A and G$1.B: give each pin a pad of its own"},
      {{"META|X", {}, {}}, "footprint spec X: no PAD lines"},
  };
  // All but the first and last cases name what clashes. With two pins called SDA the second is
  // listed as SDA@2, and pin A is left out of that message because pad 1 is there.
  for (const auto& c : cases) EXPECT_EQ(import(c.source).error, c.error);
}

}  // namespace
