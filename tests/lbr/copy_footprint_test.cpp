#include "lbr/copy_footprint.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

const char* const kLibrary =
    R"(<eagle><library><packages><package name="SOT23" urn="urn:x" URN="y" library_version="3">
<description>small</description><smd name="1"/><wire/></package><package name="X"/></packages><symbols/></library></eagle>)";

/// What is refused when `from` is copied from one library text to another.
std::string refusal(std::string_view destination, std::string_view source, std::string_view from, std::string_view to) {
  LbrElement root = lbr_parse(destination);
  try {
    lbr_copy_footprint(root, lbr_parse(source), from, to);
  } catch (const LbrError& error) {
    return error.what();
  }
  return "";
}

TEST(lbr_copy_footprint, AppendsAnIndependentCopy) {
  LbrElement root = lbr_parse(kLibrary);
  EXPECT_EQ(json_text(lbr_copy_footprint(root, root, "sot23", "SOT23-ALT")),
            R"({"from":"sot23","to":"SOT23-ALT","primitives":2})");
  EXPECT_TRUE(contains(lbr_to_xml(root),
                       "<package name=\"X\" /><package name=\"SOT23-ALT\" URN=\"y\">\n<description>small"
                       "</description><smd name=\"1\" /><wire /></package></packages>"));
}

TEST(lbr_copy_footprint, CopiesBetweenLibraries) {
  LbrElement root = lbr_parse("<library><symbols/></library>");
  lbr_copy_footprint(root, lbr_parse(kLibrary), "X", "X");
  EXPECT_TRUE(contains(lbr_to_xml(root), "<library><packages><package name=\"X\" /></packages><symbols /></library>"));
}

TEST(lbr_copy_footprint, Refuses) {
  EXPECT_EQ(refusal(kLibrary, kLibrary, "DIP8", "Y"), "no footprint DIP8");
  EXPECT_EQ(refusal(kLibrary, kLibrary, "X", "sot23"), "footprint sot23 already exists in the destination");
  EXPECT_EQ(refusal(kLibrary, kLibrary, "X", ""), "to is required (the name of the copy)");
  EXPECT_EQ(refusal("<eagle/>", kLibrary, "X", "Y"), "not a library: no <library>");
  EXPECT_EQ(refusal(kLibrary, "<library/>", "X", "Y"), "no footprint X");
}

}  // namespace
