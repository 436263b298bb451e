#include "eda-checks/base/part_values.h"

#include <gtest/gtest.h>

namespace eda {

struct CapacitanceCase {
  const char* text;
  std::optional<double> farads;
};

const CapacitanceCase kCapacitances[] = {
    {"100n", 1e-7},           {"0.1uF/50V", 0.1e-6}, {"4u7", 4.7e-6},      {"10µF", 10e-6},      {"10μF", 10e-6},
    {"22pF 5%", 22e-12},      {"1m", 1e-3},          {"u1", 0.1e-6},       {" 4.7uF ", 4.7e-6},  {"4.7 uF", 4.7e-6},
    {"10uu", std::nullopt},   {"10k", std::nullopt}, {"10", std::nullopt}, {"1F", std::nullopt}, {"n", std::nullopt},
    {"1.0.1u", std::nullopt}, {"-1u", std::nullopt}, {"", std::nullopt},
};

TEST(parse_capacitance, ReadsValuesAsPeopleWriteThem) {
  for (const CapacitanceCase& c : kCapacitances) {
    const std::optional<double> farads = parse_capacitance(c.text);
    ASSERT_EQ(farads.has_value(), c.farads.has_value()) << c.text;
    if (farads) {
      EXPECT_DOUBLE_EQ(*farads, *c.farads) << c.text;
    }
  }
}

TEST(amounts_differ, OnlyWhereNoReadingMakesThemTheSame) {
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

TEST(format_capacitance, PicksTheUnit) {
  EXPECT_EQ(format_capacitance(4.7e-6), "4.7u");
  EXPECT_EQ(format_capacitance(9.9e-7), "990n");
  EXPECT_EQ(format_capacitance(1e-7), "100n");
  EXPECT_EQ(format_capacitance(2.2e-11), "22p");
  EXPECT_EQ(format_capacitance(0), "0p");
}

}  // namespace eda
