/*
 * Checks the report on whether a component's connects name pins and pads that exist. A library
 * text is built around the connects of each case, and the report is compared as JSON or field by
 * field. Pins are looked up in the component's own symbols and pads in the device's own package,
 * so a name found elsewhere in the library does not count.
 */
#include "lbr/connects_check.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

// The report lists a connect under pins, pads or both, and quotes its pad list whole: with 1 3,
// where pad 3 is missing, the entry is 1 3, yet pad 1 counts as connected. A blank pad list is a
// bad reference. If pins and pads are both wrong, the reason given is the pins.
struct ConnectsCase {
  const char* name;
  const char* connects;  // of U's device on P
  const char* report;
};

// P has the pads 1 and 10, Q the pad 2; U's gate G has the pins A and B, and X's the pin C.
const ConnectsCase kConnectsCases[] = {
    {"several pads of one pin", R"(<connect gate="G" pin="A" pad="1  10"/>)",
     R"({"ok":true,"connects":1,"badPinRefs":[],"badPadRefs":[],"unconnectedPads":[],"why":null})"},
    {"no connects", "",
     R"({"ok":false,"connects":0,"badPinRefs":[],"badPadRefs":[],"unconnectedPads":["1","10"],"why":"no connects at all"})"},
    {"missing pin and pads",
     R"(<connect pad="3"/><connect gate="G" pin="A" pad="1 3"/><connect gate="G" pin="B" pad=" "/>)",
     R"({"ok":false,"connects":3,"badPinRefs":[[null,"3"]],"badPadRefs":[[null,"3"],["A","1 3"],["B"," "]],"unconnectedPads":["10"],"why":"connects reference missing pins"})"},
    {"another footprint's pad", R"(<connect gate="G" pin="A" pad="2"/>)",
     R"({"ok":false,"connects":1,"badPinRefs":[],"badPadRefs":[["A","2"]],"unconnectedPads":["1","10"],"why":"connects reference missing pads"})"},
    {"another component's pin", R"(<connect gate="G" pin="C" pad="1 10"/>)",
     R"({"ok":false,"connects":1,"badPinRefs":[["C","1 10"]],"badPadRefs":[],"unconnectedPads":[],"why":"connects reference missing pins"})"},
};

// Q and X are decoys: pad 2 and pin C exist in the library, but neither belongs to U's device on
// P.
std::string library(std::string_view connects) {
  return fill(
      R"(<eagle><library><packages><package name="P"><smd name="1"/><pad name="10"/></package><package name="Q"><pad name="2"/>
      </package></packages><symbols><symbol name="S"><pin name="A"/><pin name="B"/></symbol><symbol name="T"><pin name="C"/>
      </symbol></symbols><devicesets><deviceset name="U"><gates><gate name="G" symbol="S"/></gates><devices>
      <device package="P"><connects>{}</connects></device></devices></deviceset><deviceset name="X"><gates>
      <gate name="G" symbol="T"/></gates></deviceset></devicesets></library></eagle>)",
      {connects});
}

TEST(lbr_check_connects, LooksPinsAndPadsUpWhereTheDeviceHasThem) {
  for (const ConnectsCase& c : kConnectsCases)
    EXPECT_EQ(json_text(connects_report_to_json(lbr_check_connects(library(c.connects)))), c.report) << c.name;
  // U has a connect here but X has no devices, so naming X must confine the check to it.
  EXPECT_EQ(lbr_check_connects(lbr_parse(library("<connect/>")), "X").why, "no connects at all");
}

// The count covers all 20 connects, while each list of bad references stops at 8. The length of a
// list is therefore not the number of faults.
TEST(lbr_check_connects, ListsTheFirstFewOnly) {
  std::string connects;
  for (int i = 0; i < 20; ++i) connects += "<connect pin='x' pad='y'/>";
  const LbrConnectsReport report = lbr_check_connects(library(connects));
  EXPECT_EQ(report.connects, 20u);
  EXPECT_EQ(report.bad_pin_refs.size(), 8u);
  EXPECT_EQ(report.bad_pad_refs.size(), 8u);
}

// Text that does not parse gives a failed report instead of an exception.
TEST(lbr_check_connects, ReportsWhatItCannotRead) {
  const LbrConnectsReport report = lbr_check_connects("<eagle>");
  EXPECT_FALSE(report.ok);
  EXPECT_EQ(report.why, "library unreadable");
}

}  // namespace
