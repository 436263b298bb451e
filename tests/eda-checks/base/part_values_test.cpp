/*
 * Covers reading capacitances from free text, deciding whether several values of a part contradict
 * each other, and printing a capacitance. The two comparisons lean towards "no difference": they
 * report one only where the texts clearly name different amounts or products, and a text that
 * can't be read that way proves nothing.
 */
#include "eda-checks/base/part_values.h"

#include <gtest/gtest.h>

namespace eda {
namespace {

struct CapacitanceCase {
  const char* text;
  std::optional<double> farads;
};

// The prefix may stand in for the decimal point, so 4u7 is 4.7u and u1 is 0.1u. Micro comes as u,
// as the micro sign and as the Greek letter, which look alike but are different characters. A
// number without a prefix is refused, with or without the F.
const CapacitanceCase kCapacitances[] = {
    {"100n", 1e-7},           {"0.1uF/50V", 0.1e-6}, {"4u7", 4.7e-6},      {"10µF", 10e-6},      {"10μF", 10e-6},
    {"22pF 5%", 22e-12},      {"1m", 1e-3},          {"u1", 0.1e-6},       {" 4.7uF ", 4.7e-6},  {"4.7 uF", 4.7e-6},
    {"10uu", std::nullopt},   {"10k", std::nullopt}, {"10", std::nullopt}, {"1F", std::nullopt}, {"n", std::nullopt},
    {"1.0.1u", std::nullopt}, {"-1u", std::nullopt}, {"", std::nullopt},
};

TEST(parse_capacitance, ReadsValuesAsPeopleWriteThem) {
  for (const CapacitanceCase& c : kCapacitances) {
    const std::optional<double> farads = parse_capacitance(c.text);
    // This has to stop the test on a mismatch, since the next step reads both optionals and an
    // empty one must not be dereferenced.
    ASSERT_EQ(farads.has_value(), c.farads.has_value()) << c.text;
    if (farads) {
      EXPECT_DOUBLE_EQ(*farads, *c.farads) << c.text;
    }
  }
}

TEST(amounts_differ, OnlyWhereNoReadingMakesThemTheSame) {
  // Texts that aren't amounts, such as MLP2016, are passed over, and 3.9nH still clashes with
  // 10uH. Upper and lower case k are the same, but m and M are milli and mega and must stay apart.
  const std::pair<std::vector<std::string>, bool> cases[] = {
      {{"100n", "0.1uF", "100 nF"}, false},
      {{"4k7", "4.7K", "4700R/1%"}, false},
      {{"10k\u03a9", "10kOhm"}, false},
      {{"100", "100n"}, false},  // a capacitor's "100"
      {{"MCU", "ATSAMD21", "10uF"}, false},
      {{"3.9nH", "MLP2016", "10uH"}, true},
      {{"10 nF", "10 µF"}, true},
      {{"1m", "1M"}, true},
      {{"100", "220"}, true},
      {{"0", "10"}, true},
  };
  for (const auto& [values, differ] : cases) EXPECT_EQ(amounts_differ(values), differ) << values[0] << " " << values[1];
}

TEST(types_differ, TellsProductsApartButNotPackingsAndMakers) {
  // Voltage suffixes count only when both sides state a variant: 5.0 against 3.3 differs, and so
  // does ADJ against 3.3, but a bare AMS1117 fits either. Ordering suffixes such as DR2G don't
  // count, and a shared number is enough for 2N3904 and MMBT3904.
  const struct {
    const char *one, *other;
    bool differ;
  } kCases[] = {
      {"AMS1117-5.0", "AMS1117-3.3", true},
      {"AP2112K-5.0", "AP2112K-3.3TRG1", true},
      {"MIC5219 3.3V", "MIC5219-5.0YM5", true},
      {"AMS1117-ADJ", "AMS1117-3.3", true},
      {"AMS1117-ADJ", "AMS1117", false},
      {"MMBT3906", "MMBT3904", true},
      {"2N7002", "BSS138", true},
      {"W25Q64", "W25Q128JVSIQ", true},
      {"AMS1117", "AMS1117-5.0", false},
      {"MCP73831-2-OT", "MCP73831T-2ACI/OT", false},
      {"LM358 SOIC8", "LM358DR2G", false},
      {"2N3904", "MMBT3904", false},
      {"BQ25185WSON-10-2.2X2MM", "BQ25185DLHR", false},
      {"FTC252012SR47MBCA", "MLP2016SR47MT0S1_FTC252012SR47MBCA", false},
      // These name no type.
      {"10uF-25V-X7R", "CL10A106KP8NNNC", false},
      {"LTST-C190KRKT", "LED0603", false},
      {"CONN_01X04", "B4B-XH-A1234", false},
      {"IR (940nm)", "SFH4641", false},
      {"20V/4.2A/1.4W", "DMG2305UX-7", false},
  };
  for (const auto& [one, other, differ] : kCases) {
    EXPECT_EQ(types_differ({one, other}), differ) << one << " and " << other;
    // The verdict must not depend on which name comes first.
    EXPECT_EQ(types_differ({other, one}), differ) << other << " and " << one;
  }
}

TEST(format_capacitance, PicksTheUnit) {
  EXPECT_EQ(format_capacitance(4.7e-6), "4.7u");
  // Just under 1u the value drops to the next smaller unit instead of printing as 0.99u.
  EXPECT_EQ(format_capacitance(9.9e-7), "990n");
  EXPECT_EQ(format_capacitance(1e-7), "100n");
  EXPECT_EQ(format_capacitance(2.2e-11), "22p");
  EXPECT_EQ(format_capacitance(0), "0p");
}

}  // namespace
}  // namespace eda
