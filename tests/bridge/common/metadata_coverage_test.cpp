/*
 * Checks what the report on missing ordering data says about a library: its sentences, its counts
 * and its list of components. The function under test takes a path, so each report comes from a
 * real file in a temporary folder. One helper builds a component from NAME=value words, and
 * another wraps such components in the least XML that makes a library and returns the report.
 */
#include "bridge/common/metadata_coverage.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

namespace {

// Lacks LCSC_PN alone, so a component with these attributes has a gap at one distributor but still
// has others to order from.
constexpr const char* kAllButLcsc = "MPN=1 MANUFACTURER=2 MOUSER_PN=3 DIGIKEY_PN=4";

/// A component with one variant that carries these attributes.
std::string component(std::string_view name, std::string_view description, std::string_view attributes) {
  std::string xml;
  for (const std::string& each : split_words(attributes)) {
    // Values can't contain blanks, as the words are split there. A word without = would become
    // both name and value, since npos + 1 wraps round to 0.
    const std::size_t equals = each.find('=');
    xml += fill(R"(<attribute name="{}" value="{}"/>)", {each.substr(0, equals), each.substr(equals + 1)});
  }
  return fill(R"(<deviceset name="{}"><description>{}</description><devices><device name=""><technologies>)"
              R"(<technology name="">{}</technology></technologies></device></devices></deviceset>)",
              {name, description, xml});
}

Json coverage_of(const std::string& components) {
  const TemporaryFolder folder;
  const auto path = folder.write(
      "parts.lbr", "<eagle><drawing><library><devicesets>" + components + "</devicesets></library></drawing></eagle>");
  return bom_metadata_coverage(path_text(path));
}

}  // namespace

TEST(bom_metadata_coverage, CountsAndNamesTheGaps) {
  // A spells all its attributes by other names, which must count as the usual ones, and NoText has
  // its LCSC number in small letters. The description of NoText is a single blank and counts as
  // none.
  const Json report = coverage_of(component("A", "amp", "MANU_PART=1 MFR=2 MOUSER=3 DIGIKEY=4 JLC_PN=5") +
                                  component("NoText", " ", std::string(kAllButLcsc) + " lcsc_pn=5") +
                                  component("B", "amp", kAllButLcsc) + component("C", "", "MPN=1"));
  EXPECT_EQ(
      report["summary"],
      Json("1 of 4 components has no manufacturer; 2 of 4 components have no description; 1 of 4 components has "
           "no distributor part number at all. The library imported fine - this is about ordering, not geometry."));
  // B and C lack the LCSC number, which makes 2 of 4; the Mouser and DigiKey numbers are missing
  // in C alone.
  EXPECT_EQ(report["distributorNote"],
            Json("1 of 4 components has no Mouser part number; 1 of 4 components has no DigiKey part number; 2 of 4 "
                 "components have no LCSC part number"));
  EXPECT_EQ(json_text(report["missingCounts"]),
            R"({"DIGIKEY_PN":1,"LCSC_PN":2,"MANUFACTURER":1,"MOUSER_PN":1,"MPN":0,"DESCRIPTION":2})");
  // The counterpart of the counts above: 4 components less 1, 1 and 2 missing numbers.
  EXPECT_EQ(json_text(report["distributorCoverage"]), R"({"MOUSER_PN":3,"DIGIKEY_PN":3,"LCSC_PN":2})");
  std::string listed;
  for (const Json& each : report["components"].items())
    listed += each["component"].as_text() + json_text(each["missing"]);
  // A has no gap and isn't listed. B is listed with nothing missing, since an absent LCSC number
  // alone is no fault. The order goes by name: NoText comes last here although it stands before B
  // in the library.
  EXPECT_EQ(listed, R"(B[]C["MANUFACTURER","a distributor part number","a description"]NoText["a description"])");
}

TEST(bom_metadata_coverage, ADistributorMoreOrLessIsNoGap) {
  const Json report = coverage_of(component("A", "amp", kAllButLcsc));
  EXPECT_EQ(report["summary"],
            Json("All 1 component(s) carry a manufacturer part number and at least one distributor part number."));
  EXPECT_TRUE(report["userAction"].is_null());
  EXPECT_EQ(report["distributorNote"], Json("1 of 1 component has no LCSC part number"));
}

TEST(bom_metadata_coverage, ListsFortyAndCountsAll) {
  std::string components;
  for (int i = 0; i < 45; ++i) components += component("P" + std::to_string(i), "part", "");
  // The list is cut at 40 entries, but the count must come from all 45 components.
  const Json report = coverage_of(components);
  EXPECT_EQ(report["components"].size(), 40u);
  EXPECT_EQ(report["missingCounts"]["MPN"], Json(45));
}

TEST(bom_metadata_coverage, SaysWhyThereIsNone) {
  EXPECT_EQ(bom_metadata_coverage("/no/such.lbr")["unavailable"], Json("could not read the library"));
  // On POSIX systems this path can be read and yields an empty text, so the report has to give a
  // reason for a library without content too.
  EXPECT_TRUE(bom_metadata_coverage("/dev/null")["unavailable"].is_text());
}
