/*
 * Checks the copying of a footprint under a new name, within one library or from one to another.
 * Each test parses its libraries, copies, and looks at the XML written out, so the position and
 * spelling of the result count as well as its content. Refusals are compared by their full
 * wording.
 */
#include "lbr/copy_footprint.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

// The attributes urn and URN differ in case alone: a copy drops the first, along with
// library_version, and keeps the second.
const char* const kLibrary =
    R"(<eagle><library><packages><package name="SOT23" urn="urn:x" URN="y" library_version="3">
<description>small</description><smd name="1"/><wire/></package><package name="X"/></packages><symbols/></library></eagle>)";

/// What is refused when `from` is copied from one library text to another.
std::string refused(std::string_view destination, std::string_view source, std::string_view from, std::string_view to) {
  return refusal(destination, [&](LbrElement& root) { lbr_copy_footprint(root, lbr_parse(source), from, to); });
}

TEST(lbr_copy_footprint, AppendsAnIndependentCopy) {
  LbrElement root = lbr_parse(kLibrary);
  // Source and destination are the same tree, so the new package is appended to the list being
  // read from. The source is found whatever its letter case, and the result repeats the name as it
  // was asked for. The description is not among the 2 primitives; the smd and the wire are.
  EXPECT_EQ(json_text(lbr_copy_footprint(root, root, "sot23", "SOT23-ALT")),
            R"({"from":"sot23","to":"SOT23-ALT","primitives":2})");
  EXPECT_TRUE(contains(lbr_to_xml(root),
                       "<package name=\"X\" /><package name=\"SOT23-ALT\" URN=\"y\">\n<description>small"
                       "</description><smd name=\"1\" /><wire /></package></packages>"));
}

TEST(lbr_copy_footprint, CopiesBetweenLibraries) {
  // With no packages element in the destination, one is made and placed before the symbols.
  LbrElement root = lbr_parse("<library><symbols/></library>");
  lbr_copy_footprint(root, lbr_parse(kLibrary), "X", "X");
  EXPECT_TRUE(contains(lbr_to_xml(root), "<library><packages><package name=\"X\" /></packages><symbols /></library>"));
}

// Layer 21 is already there and keeps the destination's name, tPlace. Layer 200 is added once
// though two wires use it, layer 201 is unused and stays behind, and layer 9 has no definition in
// the source to bring.
TEST(lbr_copy_footprint, BringsTheLayersThatItDrawsOn) {
  const char* const source =
      "<eagle><layers><layer number='21' name='x'/><layer number='200' name='art'/><layer number='201'/></layers>"
      "<library><packages><package name='A'><wire layer='21'/><wire layer='200'/><wire layer='200'/><wire layer='9'/>"
      "</package></packages></library></eagle>";
  LbrElement root = lbr_parse("<eagle><layers><layer number='21' name='tPlace'/></layers><library/></eagle>");
  lbr_copy_footprint(root, lbr_parse(source), "A", "A");
  EXPECT_TRUE(contains(lbr_to_xml(root),
                       R"(<layers><layer number="21" name="tPlace" /><layer number="200" name="art" />)"
                       "</layers>"));
}

TEST(lbr_copy_footprint, Refuses) {
  EXPECT_EQ(refused(kLibrary, kLibrary, "DIP8", "Y"), "no footprint DIP8");
  // The new name is compared without regard to letter case, so sot23 collides with SOT23.
  EXPECT_EQ(refused(kLibrary, kLibrary, "X", "sot23"), "footprint sot23 already exists in the destination");
  EXPECT_EQ(refused(kLibrary, kLibrary, "X", ""), "to is required (the name of the copy)");
  EXPECT_EQ(refused("<eagle/>", kLibrary, "X", "Y"), "not a library: no <library>");
  EXPECT_EQ(refused(kLibrary, "<library/>", "X", "Y"), "no footprint X");
}

}  // namespace
