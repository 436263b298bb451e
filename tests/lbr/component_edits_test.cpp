/*
 * Tests the copying, renaming and removal of a whole component, together with the symbols that its
 * gates draw. Each test parses a small library, edits the tree in place, and checks both the JSON
 * report and the names or XML left in the tree. Copying has the most rules, since a copy needs
 * symbols of its own and must not silently be ordered as the original.
 */
#include "lbr/component_edits.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

// Gates A and B share OPAMP_A, P draws PWR, which OTHER draws too, and X names a symbol that isn't
// there. Copying and removing must cope with all three.
constexpr std::string_view kLibrary =
    "<library><symbols>"
    "<symbol name='OPAMP_A' urn='u'><description/><pin name='IN'/><wire/></symbol>"
    "<symbol name='PWR'><pin name='V'/></symbol>"
    "</symbols><devicesets>"
    "<deviceset name='OPAMP' urn='u' prefix='U' library_version='2'><gates><gate name='A' symbol='OPAMP_A'/>"
    "<gate name='B' symbol='OPAMP_A'/><gate name='P' symbol='PWR'/><gate name='X' symbol='GONE'/></gates>"
    "<devices><device package='SO8' urn='kept'><connects><connect gate='A' pin='IN' pad='1'/></connects></device>"
    "</devices></deviceset>"
    "<deviceset name='OTHER'><gates><gate name='P' symbol='PWR'/></gates></deviceset>"
    "</devicesets></library>";

std::string names(const LbrElement& root, std::string_view container, std::string_view tag) {
  return join(lbr_find_all_named(lbr_contents(root, container), tag), " ");
}

// Gives an entry for each gate, so a symbol that two gates share appears twice.
std::string drawn_symbols(const LbrElement& component) {
  std::vector<std::string> symbols;
  for (const LbrElement& gate : lbr_contents(component, "gates"))
    symbols.push_back(lbr_attr_text(gate.attributes, "symbol"));
  return join(symbols, " ");
}

TEST(lbr_clone_component, CopiesTheSymbolsToo) {
  LbrElement root = lbr_parse(kLibrary);
  // The name is found in any letter case, and the report has the library's spelling.
  EXPECT_EQ(json_text(lbr_clone_component(root, "opamp", "TL072")),
            R"({"from":"OPAMP","to":"TL072","primitives":5,"displayModeCount":1})");
  // In OPAMP_A the component's name is replaced, which gives TL072_A. PWR doesn't contain it, so
  // the new name goes in front: TL072_PWR. A symbol drawn by two gates is copied once.
  EXPECT_EQ(names(root, "symbols", "symbol"), "OPAMP_A PWR TL072_A TL072_PWR");
  const LbrElement& copy = lbr_contents(root, "devicesets").back();
  // The component's urn and library_version belong to the original and are left behind; the urn on
  // the device stays.
  EXPECT_EQ(copy.attributes, (LbrAttributes{{"name", "TL072"}, {"prefix", "U"}}));
  EXPECT_EQ(lbr_attr_text(lbr_find_deep(copy, "device")->attributes, "urn"), "kept");
  // GONE has nothing to copy, so its gate goes on naming it.
  EXPECT_EQ(drawn_symbols(copy), "TL072_A TL072_A TL072_PWR GONE");
}

TEST(lbr_clone_component, IsNotBoughtAsTheOriginal) {
  // A VALUE that only repeats the component's name would be wrong under the new one, so it goes:
  // 10k for 10KOHM, 100nF for 0.1UF. REG doesn't say 3.3V, so that value stays. The MPN is dropped
  // in each case.
  const struct {
    const char* from;
    const char* value;
    bool is_kept;
  } cases[] = {{"LMV358", "LMV358", false}, {"10KOHM", "10k", false}, {"0.1UF", "100nF", false}, {"REG", "3.3V", true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.from);
    LbrElement root = lbr_parse(fill(
        "<library><symbols/><devicesets><deviceset name='{}'><devices><device name=''><technologies>"
        "<technology name=''><attribute name='VALUE' value='{}'/><attribute name='MPN' value='OLD'/>"
        "<attribute name='CHANNELS' value='2'/></technology></technologies></device></devices></deviceset></devicesets>"
        "</library>",
        {c.from, c.value}));
    EXPECT_EQ(json_text(lbr_clone_component(root, c.from, "NEW")["numbersDropped"]), R"({"MPN":"OLD"})");
    const std::string copy = lbr_to_xml(lbr_contents(root, "devicesets").back());
    EXPECT_EQ(contains(copy, c.value), c.is_kept);
    EXPECT_FALSE(contains(copy, "OLD"));
    EXPECT_TRUE(contains(copy, "CHANNELS"));
  }
}

TEST(lbr_clone_component, IsBoughtAsTheOriginalWhoseNameItHolds) {
  LbrElement root = lbr_parse(
      "<library><symbols/><devicesets><deviceset name='LM358'><devices><device name=''><technologies>"
      "<technology name=''><attribute name='VALUE' value='LM358'/><attribute name='MPN' value='LM358DR'/></technology>"
      "</technologies></device></devices></deviceset></devicesets></library>");
  // The new name contains the old one, whatever the letter case, so the copy keeps the order
  // numbers and a warning tells of them.
  const Json made = lbr_clone_component(root, "LM358", "lm358_ALT");
  EXPECT_EQ(json_text(made["warnings"]), R"(["lm358_ALT has the order numbers of LM358: MPN LM358DR"])");
  EXPECT_TRUE(contains(lbr_to_xml(lbr_contents(root, "devicesets").back()), "LM358DR"));
}

// A symbol that already has the copy's name is drawn if its pins match. With OUT in place of IN it
// can't serve, so the copy gets its own under the next free name, TL072_A_2.
TEST(lbr_clone_component, ReusesASymbolOnlyWhenItHasThePins) {
  for (const auto& [pin, drawn] : {std::pair("IN", "TL072_A"), std::pair("OUT", "TL072_A_2")}) {
    LbrElement root = lbr_parse(kLibrary);
    LbrElement& symbol = lbr_container_elem(root, "symbols")
                             .children.emplace_back(lbr_element_with_attrs("symbol", {{"name", "TL072_A"}}));
    symbol.children.push_back(lbr_element_with_attrs("pin", {{"name", pin}}));
    lbr_clone_component(root, "OPAMP", "TL072");
    EXPECT_EQ(drawn_symbols(lbr_contents(root, "devicesets").back()), fill("{} {} TL072_PWR GONE", {drawn, drawn}));
  }
}

// The new name equals the component's own apart from letter case, so the check for names in use
// must not count the component itself. Its symbols keep their names.
TEST(lbr_rename_component, MayChangeTheLetterCase) {
  LbrElement root = lbr_parse(kLibrary);
  EXPECT_EQ(json_text(lbr_rename_component(root, "Opamp", "opamp")), R"({"renamed":"opamp","from":"OPAMP"})");
  EXPECT_EQ(names(root, "devicesets", "deviceset"), "opamp OTHER");
  EXPECT_EQ(names(root, "symbols", "symbol"), "OPAMP_A PWR");
}

TEST(lbr_remove_component, KeepsSymbolsThatOthersDraw) {
  LbrElement root = lbr_parse(kLibrary);
  // Callers get an entry for each gate, also where two draw one symbol, or one that isn't there.
  EXPECT_EQ(json_text(lbr_remove_component(root, "opamp")),
            R"({"removed":"OPAMP","symbolsRemoved":["OPAMP_A","OPAMP_A","GONE"]})");
  EXPECT_EQ(names(root, "devicesets", "deviceset"), "OTHER");
  // OTHER still draws PWR, so only OPAMP_A goes.
  EXPECT_EQ(names(root, "symbols", "symbol"), "PWR");
}

TEST(lbr_component_edits, Refuse) {
  // The names are captured by value because the returned function runs later, inside refusal.
  const auto clone = [](auto from, auto to) { return [=](LbrElement& root) { lbr_clone_component(root, from, to); }; };
  const auto rename = [](auto from, auto to) {
    return [=](LbrElement& root) { lbr_rename_component(root, from, to); };
  };
  // Names aren't trimmed, so the space at the end makes this another name. The check for names in
  // use ignores letter case, which is why other collides with OTHER.
  EXPECT_EQ(refusal(kLibrary, clone("OPAMP ", "X")), "no symbol OPAMP ");
  EXPECT_EQ(refusal(kLibrary, clone("OPAMP", "other")), "symbol other already exists");
  EXPECT_EQ(refusal(kLibrary, clone("OPAMP", "")), "to is required (the name of the copy)");
  EXPECT_EQ(refusal(kLibrary, rename("X", "Y")), "no symbol X");
  EXPECT_EQ(refusal(kLibrary, rename("OPAMP", "other")), "symbol other already exists");
  EXPECT_EQ(refusal(kLibrary, rename("OPAMP", "")), "to is required (the component's new name)");
  EXPECT_EQ(refusal(kLibrary, [](LbrElement& root) { lbr_remove_component(root, ""); }), "no symbol ");
}

}  // namespace
