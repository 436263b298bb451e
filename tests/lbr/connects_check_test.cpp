#include "lbr/connects_check.h"

#include <gtest/gtest.h>

#include "core/base/text.h"

using namespace lbr;

namespace {

struct ConnectsCase {
  const char* name;
  const char* connects;
  const char* report;
};

// The library has the pins A and B in two symbols, and the pads 1, 10 and 2 in two packages.
const ConnectsCase kConnectsCases[] = {
    {"several pads of one pin", R"(<connect pin="A" pad="1  2"/><connect gate="?" pin="B" pad="10"/>)",
     R"({"ok":true,"connects":2,"badPinRefs":[],"badPadRefs":[],"unconnectedPads":[],"why":null})"},
    {"no connects", "",
     R"({"ok":false,"connects":0,"badPinRefs":[],"badPadRefs":[],"unconnectedPads":["1","10","2"],"why":"no connects at all"})"},
    {"missing pin and pads", R"(<connect pad="3"/><connect pin="A" pad="1 3"/><connect pin="B" pad=" "/>)",
     R"({"ok":false,"connects":3,"badPinRefs":[[null,"3"]],"badPadRefs":[[null,"3"],["A","1 3"],["B"," "]],"unconnectedPads":["10","2"],"why":"connects reference missing pins"})"},
    {"missing pad", R"(<connect pin="A" pad="1 2 10"/><connect pin="B"/>)",
     R"({"ok":false,"connects":2,"badPinRefs":[],"badPadRefs":[["B",null]],"unconnectedPads":[],"why":"connects reference missing pads"})"},
};

TEST(lbr_check_connects, LooksPinsAndPadsUpInTheWholeLibrary) {
  for (const ConnectsCase& c : kConnectsCases) {
    const std::string text = fill(
        R"(<eagle><package><smd name="1"/><pad name="10"/></package><package><pad name="2"/><pad/></package>
        <symbol><pin name="A"/></symbol><symbol><pin name="B"/></symbol><device>{}</device></eagle>)",
        {c.connects});
    EXPECT_EQ(json_text(connects_report_to_json(lbr_check_connects(text))), c.report) << c.name;
  }
}

TEST(lbr_check_connects, ListsTheFirstFewOnly) {
  std::string text = "<eagle>";
  for (int i = 0; i < 20; ++i) text += fill("<pad name='{}'/><connect pin='x' pad='y'/>", {std::to_string(i)});
  const LbrConnectsReport report = lbr_check_connects(text + "</eagle>");
  EXPECT_EQ(report.connects, 20u);
  EXPECT_EQ(report.bad_pin_refs.size(), 8u);
  EXPECT_EQ(report.bad_pad_refs.size(), 8u);
  EXPECT_EQ(report.unconnected_pads.size(), 12u);
}

TEST(lbr_check_connects, ReportsWhatItCannotRead) {
  const LbrConnectsReport report = lbr_check_connects("<eagle>");
  EXPECT_FALSE(report.ok);
  EXPECT_EQ(report.why, "library unreadable");
}

}  // namespace
