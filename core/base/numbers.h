// Number texts and roundings. They look alike and differ on purpose; the table
// test in tests/core/base/numbers_test.cpp shows where.
#pragma once

#include <optional>
#include <string>
#include <string_view>

/// The shortest digits that read back the same, always recognisable as a
/// floating-point number: 2.0, 0.0001, 1e-05, 1e+16. This is how JSON numbers
/// are written.
std::string float_text(double value);
/// The same digits for people: 2, 0.00001, 10000000000000000; never an exponent.
std::string plain_number_text(double value);
/// Exactly `decimals` digits after the point, taken from the exact binary value
/// (ties to even): 0.125 gives 0.12.
std::string fixed_text(double value, int decimals);
/// For people, with a comma before every three digits: 1,234,567.
std::string grouped_text(long long value);

/// Rounds to `decimals` places, halves away from zero: round(v * 10^n) / 10^n.
double round_to(double value, int decimals);
/// Rounds to the nearest integer, ties to even.
double round_half_even(double value);

/// The whole text as a plain decimal number, such as -1.5, 2. or 1e3. Nothing for "+3"
/// with `allow_plus` off, for "nan", "inf", hexadecimal and out of range.
std::optional<double> parse_number(std::string_view text, bool allow_plus = false);
/// As `parse_number` with a plus sign allowed, and besides: "inf", "infinity" and "nan"
/// in any letter case, and infinity for what is out of range.
std::optional<double> parse_float(std::string_view text);
/// The whole text as digits with an optional minus sign.
std::optional<long long> parse_integer(std::string_view text);
