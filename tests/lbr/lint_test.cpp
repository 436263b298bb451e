/*
 * Checks the linter of EAGLE libraries on two levels. The lbr_lint tests pass library text and
 * look at the whole report: the verdict, the totals, the findings about part numbers and
 * descriptions, and the error for unreadable input. The geometry tests parse a library first and
 * pass the element tree to lbr_geometry_findings, which looks at stacked pins, pad spacing and
 * names that say only a class. Findings are mostly compared as lines of code and detail, so their
 * order counts as well.
 */
#include "lbr/lint.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

/// "code: detail" of each finding, one a line.
std::string findings_text(const std::vector<LbrFinding>& findings) {
  std::string lines;
  for (const LbrFinding& finding : findings)
    lines += finding["code"].as_text() + ": " + finding["detail"].as_text() + "\n";
  return lines;
}

// Each part number makes one variant, and also its device name. Description, manufacturer and
// distributor number are filled in, so that what the linter finds depends on the MPNs alone.
std::string deviceset_with_mpns(std::initializer_list<std::string_view> mpns) {
  std::string devices;
  for (const std::string_view mpn : mpns)
    devices += fill(
        R"(<device name="D{}"><technology><attribute name="MPN" value="{}"/><attribute name="MANUFACTURER" value="M"/>
        <attribute name="LCSC_PN" value="C"/></technology></device>)",
        {mpn, mpn});
  return fill("<library><deviceset name='U1'><description>Opamp</description>{}</deviceset></library>", {devices});
}

TEST(lbr_lint, AcceptsACompletePart) {
  const LbrLintReport report = lbr_lint(deviceset_with_mpns({"LM358DR"}));
  EXPECT_TRUE(report.ok);
  // The totals are optional and present only if the library could be read; the unreadable one
  // below has none.
  EXPECT_EQ(report.totals->with_mpn, 1u);
}

TEST(lbr_lint, ComparesThePartNumbersOfVariants) {
  EXPECT_TRUE(lbr_lint(deviceset_with_mpns({"A", "B", "C"})).ok);
  EXPECT_TRUE(contains(findings_text(lbr_lint(deviceset_with_mpns({"A", "", "A"})).findings),
                       "variants_indistinguishable: 3 variants but only 2 carry an MPN."));
  // A, B, C and D each occur twice, but the message names the first three in sorted order and
  // stops. All the repeats together make a single finding.
  const LbrLintReport report = lbr_lint(deviceset_with_mpns({"D", "C", "B", "A", "E", "A", "B", "C", "D"}));
  ASSERT_EQ(report.findings.size(), 1u);
  EXPECT_TRUE(contains(findings_text(report.findings),
                       "duplicate_variant_mpn: Two or more variants share the same MPN (A, B, C), so"));
}

TEST(lbr_lint, KeepsTheKeysInOrder) {
  const LbrLintReport report = lbr_lint("<library><deviceset name='U1'><device name='D'/></deviceset></library>");
  // An assertion, not an expectation, since the lines below index both findings.
  ASSERT_EQ(report.findings.size(), 2u);
  EXPECT_TRUE(json_text(report.findings[0])
                  .starts_with(R"({"code":"deviceset_no_description","deviceset":"U1","detail":"No <description>. )"));
  // The variant is called by deviceset and device name together, U1 and D. The middle literal has
  // its own delimiter because the text contains a closing parenthesis followed by a quote, which
  // would end a plain raw string early.
  EXPECT_TRUE(
      json_text(report.findings[1])
          .starts_with(R"({"code":"variant_missing_part_numbers","deviceset":"U1","variant":"U1D",)"
                       R"-("missing":["MPN","MANUFACTURER","a distributor PN (MOUSER_PN/DIGIKEY_PN/LCSC_PN)"],)-"
                       R"("detail":"Missing MPN, MANUFACTURER, a distributor PN)"));
}

TEST(lbr_lint, ReportsWhatItCannotRead) {
  // The element is never closed, so parsing fails. That has to come back as an error in the
  // report, not as an exception.
  const LbrLintReport report = lbr_lint("<library>");
  EXPECT_FALSE(report.ok);
  EXPECT_FALSE(report.totals);
  EXPECT_TRUE(report.error->starts_with("not an EAGLE library: "));
}

// The findings field holds the full expected text, one line for each finding in the order
// reported; a missing, extra or reordered one fails the case.
struct DrawingCase {
  const char* name;
  const char* library;
  const char* findings;
};

const DrawingCase kDrawingCases[] = {
    {"each stacked pin is told with the one before it",
     R"(<symbols><symbol name="S"><wire/><pin name="A" x="2.54"/><pin name="B" x="2.5400001" y="0.0004"/>
        <pin name="C" x="2.54"/><pin name="D" x="nan"/><pin name="E" x="nan"/></symbol></symbols>)",
     "symbol_pins_stacked: pins 'A' and 'B' sit at the same point (2.54, 0.0); one hides the other\n"
     "symbol_pins_stacked: pins 'B' and 'C' sit at the same point (2.54, 0.0); one hides the other\n"},
    {"four pins and a text are no symbol, five pins are",
     R"(<symbols><symbol><text/><pin x="1"/><pin x="2"/><pin x="3"/><pin x="4"/></symbol>
        <symbol><pin x="1"/><pin x="2"/><pin x="3"/><pin x="4"/><pin x="5"/></symbol></symbols>)",
     "symbol_no_body: symbol has pins but no body graphics (the converter dropped them)\n"},
    {"pads closer than 0.2 mm",
     R"(<packages><package><smd name="1" dx="1" dy="1"/><smd name="2" x="1.1" dx="1" dy="1"/></package>
        <package><smd name="1" dx="1" dy="1"/><smd name="2" x="0.9" dx="1" dy="1"/></package>
        <package><smd name="1" dx="1" dy="1"/><smd name="2" x="1.2" dx="1" dy="1"/></package></packages>)",
     "pad_clearance: pads '1' and '2' are only 0.10 mm apart\n"
     "pad_overlap: pads '1' and '2' overlap (copper intersects): a short on the board\n"},
    {"pads of one net may touch, nameless pads may not",
     R"(<packages><package><pad name="B4@1" drill="1"/><pad name="b4@2" drill="1"/></package>
        <package><pad drill="1"/><pad drill="1"/></package></packages>)",
     "heatsink_vias: 1 same-net pad join(s) under 'B4': heatsink vias (B4@n) on the exposed pad's own net, the "
     "intended thermal connection\n"
     "pad_overlap: pads '' and '' overlap (copper intersects): a short on the board\n"},
    {"lands on the two sides of the board don't meet, but a pad that goes through meets both",
     R"(<packages><package><smd name="1" dx="1" dy="1" layer="1"/><smd name="1B" dx="1" dy="1" layer="16"/>
        <pad name="2" x="0.9" drill="1" diameter="1"/></package></packages>)",
     "pad_overlap: pads '1' and '2' overlap (copper intersects): a short on the board\n"
     "pad_overlap: pads '1B' and '2' overlap (copper intersects): a short on the board\n"},
    {"a long pad is twice as wide, unless it is turned; surface pads come first",
     R"(<packages><package><pad name="P" drill="1" diameter="1.5" shape="long"/><smd name="S" x="1.6"/></package>
        <package><pad name="P" drill="1" diameter="1.5" shape="long" rot="R90"/><smd name="S" x="1.6"/></package></packages>)",
     "pad_clearance: pads 'S' and 'P' are only 0.10 mm apart\n"},
    {"corners that are cut, rounded or turned away",
     R"(<packages><package><smd name="1" dx="1" dy="1" roundness="100"/><smd name="2" x="0.9" y="0.9" dx="1" dy="1"/></package>
        <package><smd name="1" dx="2" dy="0.2" rot="R45"/><smd name="2" x="1" dx="0.2" dy="0.2"/></package>
        <package><smd name="1" dx="2" dy="0.2" rot="R45"/><smd name="2" x="0.5" y="0.5" dx="0.2" dy="0.2"/></package>
        </packages>)",
     "pad_clearance: pads '1' and '2' are only 0.07 mm apart\n"
     "pad_overlap: pads '1' and '2' overlap (copper intersects): a short on the board\n"},
    {"names of a class",
     R"(<devicesets><deviceset name="led"/><deviceset name="LED_RED"/><deviceset name="Crystal_Größe"/>
        <deviceset name="Conn_01x04_Pin"/><deviceset name="X1"><description> Polarized CAPACITOR </description></deviceset>
        <deviceset name="R_0603"><description>Resistor 1k</description></deviceset></devicesets>)",
     "generic_deviceset_name: deviceset is named 'led', a class name, not a part; the MPN belongs here\n"
     "generic_deviceset_name: deviceset is named 'Crystal_Größe', a class name, not a part; the MPN belongs here\n"
     "generic_deviceset_name: deviceset is named 'Conn_01x04_Pin', a class name, not a part; the MPN belongs here\n"
     "generic_description: description 'Polarized CAPACITOR' says the class, not the part (value, package, maker)\n"},
};

// The rounded case shows that true outlines are measured: the square's nearest corner is at (0.4,
// 0.4), 0.566 from the centre of a circle of radius 0.5, which leaves 0.07. The bar turned by 45
// degrees misses the pad at (1, 0), which it would touch unturned, and covers the one at (0.5,
// 0.5).
TEST(lbr_geometry_findings, FindsDrawingFaults) {
  for (const DrawingCase& c : kDrawingCases) {
    const LbrElement root = lbr_parse(fill("<library>{}</library>", {c.library}));
    // Pins are compared after rounding, so 2.5400001 and 2.54 are one point. Three pins there give
    // two lines, A with B and B with C, and pins at nan match nothing, not even each other.
    EXPECT_EQ(findings_text(lbr_geometry_findings(root)), c.findings) << c.name;
  }
}

}  // namespace
