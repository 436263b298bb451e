/*
 * Checks the conversion of numbers to texts and back, and the roundings between. The writers give
 * different texts for the same value, the roundings part ways on ties, and the two parsers differ
 * in which signs, words and sizes they accept.
 */
#include "core/base/numbers.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

struct NumberCase {
  double value;
  const char* json;
  const char* plain;
  const char* two_decimals;
};

// The same value in each of the number texts.
const NumberCase kNumberCases[] = {
    {2, "2.0", "2", "2.00"},
    {-0.0, "-0.0", "-0", "-0.00"},
    {0.125, "0.125", "0.125", "0.12"},
    {0.1 + 0.2, "0.30000000000000004", "0.30000000000000004", "0.30"},
    {0.0001, "0.0001", "0.0001", "0.00"},
    {0.00001, "1e-05", "0.00001", "0.00"},
    {1e15, "1000000000000000.0", "1000000000000000", "1000000000000000.00"},
    {1e23, "1e+23", "100000000000000000000000", "99999999999999991611392.00"},
};

// 0.125 is exact in binary, so two decimals are a true tie, which goes to the even 0.12. For 1e23
// the fixed form shows the digits of the stored double, while the other two write the shortest
// number that reads back the same.
TEST(number_texts, DifferOnPurpose) {
  for (const NumberCase& c : kNumberCases) {
    EXPECT_EQ(float_text(c.value), c.json);
    EXPECT_EQ(plain_number_text(c.value), c.plain);
    EXPECT_EQ(fixed_text(c.value, 2), c.two_decimals);
  }
}

TEST(float_text, WritesExtremes) {
  EXPECT_EQ(float_text(1.5e300), "1.5e+300");
  EXPECT_EQ(float_text(5e-324), "5e-324");
}

TEST(grouped_text, PutsACommaBeforeEveryThreeDigits) {
  EXPECT_EQ(grouped_text(999), "999");
  EXPECT_EQ(grouped_text(1000), "1,000");
  EXPECT_EQ(grouped_text(-1234567), "-1,234,567");
}

// `round_to` sends ties away from zero, so -2.5 gives -3; `round_half_even` sends them to the even
// neighbour, so -2.5 gives -2.
TEST(roundings, TreatTiesTheirOwnWay) {
  EXPECT_EQ(round_to(0.5, 0), 1);
  EXPECT_EQ(round_to(-2.5, 0), -3);
  EXPECT_EQ(round_to(1.2345, 3), 1.235);
  EXPECT_EQ(round_half_even(0.5), 0);
  EXPECT_EQ(round_half_even(1.5), 2);
  EXPECT_EQ(round_half_even(-2.5), -2);
  EXPECT_EQ(round_half_even(2.4), 2);
}

// The whole text must be a number, without spaces around it. Too large a number is refused, but
// one too small to hold becomes 0. A leading plus needs the second argument.
TEST(parse_number, TakesPlainDecimalNumbersOnly) {
  for (const char* text : {"", "-", "+3", "nan", "nan(abc)", "inf", "0x10", "1e999", "1 ", " 1", "1,5"})
    EXPECT_FALSE(parse_number(text)) << text;
  EXPECT_EQ(parse_number("-1.5e1"), -15.0);
  EXPECT_EQ(parse_number("2."), 2.0);
  EXPECT_EQ(parse_number("+3", true), 3.0);
  EXPECT_EQ(parse_number("1e-999"), 0.0);
}

TEST(parse_float, TakesWordsAndHugeNumbersToo) {
  for (const char* text : {"", "-", "+-3", "nan(abc)", "0x10", "1 ", "infinit"})
    EXPECT_FALSE(parse_float(text)) << text;
  EXPECT_EQ(parse_float("+3"), 3.0);
  // Overflow gives a signed infinity here, where `parse_number` refuses `1e999`.
  EXPECT_EQ(parse_float("-1e999"), -HUGE_VAL);
  EXPECT_EQ(parse_float("1e-999"), 0.0);
  EXPECT_EQ(parse_float("-Infinity"), -HUGE_VAL);
  // NaN equals nothing, itself included, so EXPECT_EQ couldn't check it.
  EXPECT_TRUE(std::isnan(*parse_float("NaN")));
}

}  // namespace
