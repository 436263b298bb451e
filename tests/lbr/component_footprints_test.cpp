/*
 * Tests how a component gets its footprints: lbr_set_model leaves it with just one, while
 * lbr_add_models attaches more and can copy them from another library's text. Each test parses a
 * library, calls these on the tree and compares the XML, the part numbers by footprint or the JSON
 * report. The recurring concern is what a new device may take over: pins and technologies carry
 * over, but a part number only does so if the land pattern is the same.
 */
#include "lbr/component_footprints.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

// An empty lm358 stands before LM358, so a lookup that ignored letter case would hit the wrong
// one. Device D is joined to DIP-8, E still has no footprint, and HOLE has no pads.
constexpr std::string_view kLibrary =
    "<library><packages><package name='SOIC-8'><smd name='1'/><smd name='2'/></package>"
    "<package name='DIP-8'><pad name='1'/><pad name='2'/></package><package name='HOLE'><hole/></package></packages>"
    "<symbols><symbol name='S'><pin name='A'/><pin name='B'/></symbol></symbols><devicesets><deviceset name='lm358'/>"
    "<deviceset name='LM358'><gates><gate name='G' symbol='S'/></gates><description>old</description><devices>"
    "<device name='D' package='DIP-8'><connects><connect gate='G' pin='A' pad='1'/><connect gate='G' pin='B' pad='2'/>"
    "</connects><technologies><technology name='T'/></technologies></device>"
    "<device name='E' package=''/></devices></deviceset></devicesets></library>";

const char* const kOtherLibrary =
    "<library><packages><package name='MSOP-8' urn='u'><smd name='2'/><smd name='1'/></package></packages></library>";

// Writes the last component, so the one under test has to come last in its library.
std::string component_text(const LbrElement& root) {
  std::string text;
  lbr_write_element(lbr_contents(root, "devicesets").back(), text, true);
  return text;
}

const char* const kNumbers = "1:G.A;2:G.B";

TEST(lbr_set_model, LeavesOneFootprint) {
  LbrElement root = lbr_parse(kLibrary);
  EXPECT_EQ(json_text(lbr_set_model(root, "LM358", "soic-8", kNumbers)),
            R"({"component":"LM358","footprint":"SOIC-8","removed":1,)"
            R"("joined":{"footprint":"SOIC-8","pinmap":"1:G.A;2:G.B","as":"pinmap"}})");
  // The single device left has no name, but keeps the technology T that D had. Its pins come from
  // the given pinmap, and the component's other children stay as they were.
  EXPECT_EQ(
      component_text(root),
      R"(<deviceset name="LM358"><gates><gate name="G" symbol="S" /></gates><description>old</description><devices>)"
      R"(<device name="" package="SOIC-8"><connects><connect gate="G" pin="A" pad="1" />)"
      R"(<connect gate="G" pin="B" pad="2" /></connects><technologies><technology name="T" /></technologies>)"
      R"(</device></devices></deviceset>)");
}

TEST(lbr_set_model, KeepsAllProductsOnTheFootprintAsTheyAre) {
  // The two products differ in the pad of pin B and have a route attribute, so connects that were
  // rebuilt rather than kept would show in the comparison.
  const std::string product =
      R"(<device name="{}" package="SOT23"><connects><connect gate="G" pin="B" pad="{}" route="any" /></connects>)"
      R"(<technologies><technology name=""><attribute name="MPN" value="{}" /></technology></technologies></device>)";
  const std::string kept = fill(product, {"-A", "2", "BC847A"}) + fill(product, {"-B", "1", "BC847B"});
  LbrElement root = lbr_parse(fill(
      "<library><packages><package name='SOT23'><smd name='1'/><smd name='2'/></package></packages><devicesets>"
      "<deviceset name='Q'><devices><device name='' package='TO92'/>{}</devices></deviceset></devicesets></library>",
      {kept}));
  // The 3 counts all devices that had a footprint before, including the two that stay.
  EXPECT_EQ(json_text(lbr_set_model(root, "Q", "SOT23")), R"({"component":"Q","footprint":"SOT23","removed":3})");
  EXPECT_EQ(component_text(root), fill(R"(<deviceset name="Q"><devices>{}</devices></deviceset>)", {kept}));
}

/// The MPN of each device, by its footprint.
std::string part_numbers(const LbrElement& root) {
  std::vector<std::string> numbers;
  // Walks the devices in order and skips attributes other than MPN, so a device without a part
  // number doesn't appear at all.
  for (const LbrElement* device : lbr_find_all_deep(root, "device"))
    for (const LbrElement* attribute : lbr_find_all_deep(*device, "attribute"))
      if (lbr_name(*attribute) == "MPN")
        numbers.push_back(lbr_attr_text(device->attributes, "package") + "=" +
                          lbr_attr_text(attribute->attributes, "value"));
  return join(numbers, ",");
}

TEST(lbr_add_models, GivesPartNumbersToTheFootprintsThatItNames) {
  LbrElement root = lbr_parse(kLibrary);
  // DIP-8 is attached already, and the params still go to its device.
  lbr_add_models(root, "LM358", {{"DIP-8", {}}}, {"MPN=LM358P", {}, ""});
  // A model is a footprint's name, the text of the library that has it, and a pinmap. SOIC-8 is
  // new to the component, so its number goes there and DIP-8 keeps LM358P.
  lbr_add_models(root, "LM358", {{"SOIC-8", {}, kNumbers}}, {"MPN=LM358DR", {}, ""});
  EXPECT_EQ(part_numbers(root), "DIP-8=LM358P,SOIC-8=LM358DR");
  // No params are given, so the new MSOP-8 device has no part number and takes none from the
  // others.
  lbr_add_models(root, "LM358", {{"MSOP-8", kOtherLibrary, kNumbers}}, {});
  EXPECT_EQ(part_numbers(root), "DIP-8=LM358P,SOIC-8=LM358DR");
}

TEST(lbr_set_model, KeepsAPartNumberOnACopyOnly) {
  // The pad's x is all that tells the footprints apart: COPY has it at 1 like SOT23, SOT323 at 0.7
  // and DPAK at 5.
  const auto package = [](const char* name, const char* x) {
    return fill("<package name='{}'><smd name='1' x='{}' y='0' dx='1' dy='1'/></package>", {name, x});
  };
  const auto device = [](const char* name) {
    return fill(
        "<device name='{}' package='{}'><connects><connect gate='G' pin='A' pad='1'/></connects><technologies>"
        "<technology name=''><attribute name='VALUE' value='1A'/><attribute name='MPN' value='for {}'/></technology>"
        "</technologies></device>",
        {name, name, name});
  };
  // Runs with a second device on DPAK and without it. The number carried over must be that of the
  // footprint with the same pads, not that of the first device.
  for (const std::string& others : {device("DPAK"), std::string()}) {
    const std::string library = fill(
        "<library><packages>{}{}{}{}</packages><symbols><symbol name='S'><pin name='A'/></symbol></symbols><devicesets>"
        "<deviceset name='Q'><gates><gate name='G' symbol='S'/></gates><devices>{}{}</devices></deviceset>"
        "</devicesets></library>",
        {package("DPAK", "5"), package("SOT23", "1"), package("COPY", "1"), package("SOT323", "0.7"), others,
         device("SOT23")});
    for (const auto& [footprint, numbers] : {std::pair("COPY", "COPY=for SOT23"), std::pair("SOT323", "")})
      for (const bool is_added_first : {false, true}) {
        LbrElement root = lbr_parse(library);
        // Attaching the footprint beforehand must not change what lbr_set_model carries over.
        if (is_added_first) lbr_add_models(root, "Q", {{footprint, {}, "1:G.A"}}, {});
        const Json set = lbr_set_model(root, "Q", footprint, "1:G.A");
        EXPECT_EQ(part_numbers(root), numbers);
        // With SOT23 as the only source, its number is either carried over or reported as dropped,
        // never both.
        if (others.empty()) EXPECT_EQ(set["numbersDropped"]["MPN"].is_text(), std::string_view(numbers).empty());
      }
  }
}

TEST(lbr_set_model, LeavesAVariantWithoutDataAsItIs) {
  LbrElement root = lbr_parse(
      "<library><packages><package name='HOLES'><pad name='1'/></package><package name='HEADER'><pad name='1'/>"
      "</package></packages><devicesets><deviceset name='Q'><devices><device name='' package='HEADER'><technologies>"
      "<technology name=''><attribute name='MPN' value='X'/></technology></technologies></device>"
      "<device name='BARE' package='HOLES'/></devices></deviceset></devicesets></library>");
  lbr_set_model(root, "Q", "HOLES");
  // BARE is on the wanted footprint already, so it is kept without connects or technologies, and
  // the HEADER device's number X is not moved to it.
  EXPECT_EQ(component_text(root),
            R"(<deviceset name="Q"><devices><device name="BARE" package="HOLES" /></devices></deviceset>)");
}

TEST(lbr_set_model, LooksForTheFootprintFirst) {
  // Neither name exists, and the footprint is the one reported. Only once that is found does the
  // missing component come up.
  EXPECT_EQ(refusal(kLibrary, [](LbrElement& root) { lbr_set_model(root, "X", "Y"); }),
            "no footprint Y in this library");
  EXPECT_EQ(refusal(kLibrary, [](LbrElement& root) { lbr_set_model(root, "X", "DIP-8"); }), "no symbol X");
}

TEST(lbr_add_models, CopiesMissingFootprintsAndSkipsAttachedOnes) {
  LbrElement root = lbr_parse(kLibrary);
  // dip-8 matches DIP-8 in any letter case and is reported as the caller wrote it. MSOP-8 isn't in
  // this library and is copied from the other text.
  const std::vector<LbrModel> models = {{"dip-8", {}}, {"MSOP-8", kOtherLibrary, kNumbers}};
  // The 2 under params is for MPN and the comment c; the third text replaces the description.
  EXPECT_EQ(json_text(lbr_add_models(root, "LM358", models, {"MPN=X", "c", "new"})),
            R"({"libref":"LM358","models":2,"added":["MSOP-8"],"alreadyAttached":["dip-8"],"params":2,)"
            R"("joined":[{"footprint":"MSOP-8","pinmap":"1:G.A;2:G.B","as":"pinmap"}]})");
  // The urn belongs to the footprint in its own library, so the copy goes without it.
  EXPECT_EQ(lbr_attr(lbr_find_named(lbr_contents(root, "packages"), "package", "MSOP-8")->attributes, "urn"), nullptr);
  // The old description stood after the gates; the new one comes first in the component.
  EXPECT_TRUE(component_text(root).starts_with(R"(<deviceset name="LM358"><description>new</description><gates>)"));

  // MSOP-8 is attached by now, so it needs no pinmap this time.
  const Json again = lbr_add_models(root, "LM358", {{"dip-8", {}}, {"MSOP-8", kOtherLibrary}}, {});
  EXPECT_EQ(json_text(again["alreadyAttached"]), R"(["dip-8","MSOP-8"])");
  EXPECT_EQ(again["models"], Json(2));
}

TEST(lbr_add_models, TakesNoNamesakeForTheFootprintOfAnotherLibrary) {
  const std::string own = "<library><packages><package name='F'>{}</package></packages></library>";
  const std::string pad = "<smd name='1' x='1.0' y='0' dx='1' dy='2' layer='1'/>";
  const std::pair<std::string, bool> cases[] = {
      {"<smd name='1' x='1' y='0' dx='1' dy='2' layer='1' roundness='0' cream='no'/><wire layer='21'/>", true},
      {replace_all(pad, "dx='1'", "dx='1.1'"), true},  // a corrected land pattern
      {pad + "<hole x='3' y='0' drill='1'/>", true},
      {replace_all(pad, "name='1'", "name='2'"), false},
      {replace_all(pad, "x='1.0'", "x='2.5'"), false},
  };
  for (const auto& [other, is_same] : cases) {
    const std::string refused = refusal(fill(own, {pad}), [&](LbrElement& root) {
      lbr_add_models(root, "Q", {{"F", fill(own, {other})}}, {});
    });
    // Only the start of the text is compared, since this library has no component Q and a matching
    // footprint ends in a refusal too, just a different one.
    EXPECT_EQ(refused.starts_with("footprint F of this library has other copper"), !is_same) << other << refused;
  }
}

// A missing footprint gives two texts: without the other library's text the caller is asked for
// it, with it the footprint is simply not found. HOLE exists but has no pad that a pin could be
// joined to.
TEST(lbr_add_models, Refuses) {
  const auto add = [](const char* component, const std::vector<LbrModel>& models) {
    return refusal(kLibrary, [=](LbrElement& root) { lbr_add_models(root, component, models, {}); });
  };
  EXPECT_EQ(add("LM358", {}), "models [{name, pcblib?}] is required");
  EXPECT_EQ(add("LM358", {{"QFN", {}}}), "no footprint QFN in this library (give the model's library)");
  EXPECT_EQ(add("LM358", {{"QFN", kOtherLibrary}}), "no footprint QFN");
  EXPECT_EQ(add("NE555", {{"DIP-8", {}}}), "no symbol NE555");
  EXPECT_EQ(add("LM358", {{"HOLE", {}}}), "footprint HOLE has no pads to join LM358's pins to");
}

}  // namespace
