#include "lbr/copy_footprint.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/error.h"

using namespace lbr;

namespace {

const char* const kLibrary =
    R"(<eagle><library><packages><package name="SOT23" urn="urn:x" URN="y" library_version="3">
<description>small</description><smd name="1"/><wire/></package><package name="X"/></packages><symbols/></library></eagle>)";

std::string refusal(std::string_view text, std::optional<std::string_view> source, std::string_view from,
                    std::string_view to) {
  try {
    lbr_copy_footprint(text, source, from, to);
  } catch (const LbrError& error) {
    return error.what();
  }
  return "";
}

TEST(lbr_copy_footprint, AppendsAnIndependentCopy) {
  const LbrEdit edit = lbr_copy_footprint(kLibrary, std::nullopt, "sot23", "SOT23-ALT");
  EXPECT_EQ(json_text(edit.data), R"({"from":"sot23","to":"SOT23-ALT","primitives":2})");
  EXPECT_TRUE(contains(edit.text,
                       "<package name=\"X\" /><package name=\"SOT23-ALT\" URN=\"y\">\n<description>small"
                       "</description><smd name=\"1\" /><wire /></package></packages>"));
}

TEST(lbr_copy_footprint, CopiesBetweenLibraries) {
  const LbrEdit edit = lbr_copy_footprint("<library><symbols/></library>", kLibrary, "X", "X");
  EXPECT_TRUE(contains(edit.text, "<library><packages><package name=\"X\" /></packages><symbols /></library>"));
}

TEST(lbr_copy_footprint, Refuses) {
  EXPECT_EQ(refusal(kLibrary, std::nullopt, "DIP8", "Y"), "no footprint DIP8");
  EXPECT_EQ(refusal(kLibrary, std::nullopt, "X", "sot23"), "footprint sot23 already exists in the destination");
  EXPECT_EQ(refusal("<eagle/>", kLibrary, "X", "Y"), "not a library: no <library>");
  EXPECT_EQ(refusal(kLibrary, "<library/>", "X", "Y"), "no footprint X");
}

}  // namespace
