/*
 * Checks the text helpers: Unicode and ASCII variants of case and trimming, the filling of
 * templates, and the recognition of UTF-8.
 */
#include "core/base/text.h"

#include <gtest/gtest.h>

TEST(text, CaseAndTrimmingFollowUnicodeUnlessAscii) {
  EXPECT_EQ(lower("ÄB"), "äb");
  EXPECT_EQ(ascii_lower("ÄB"), "Äb");
  EXPECT_EQ(trim("\u00A0 x\u2003\n"), "x");
  EXPECT_EQ(ascii_trim("\u00A0 x \n"), "\u00A0 x");
  EXPECT_EQ(first_chars("äöü", 2), "äö");
  EXPECT_EQ(split_words(" a\u2003b  c "), (std::vector<std::string>{"a", "b", "c"}));
  EXPECT_EQ(split_words("a\xa0z"), std::vector<std::string>{"a\xa0z"}) << "a stray byte is no white space";
}

TEST(text, FillsHolesInOnePass) {
  // Inserted text isn't searched again, so the `{}` put in first stays, as does the hole left
  // without a value. Below, `@NAMES` isn't mistaken for `@NAME` plus an S.
  EXPECT_EQ(fill("{} and {}: {\"a\": {}}", {"{}", "b"}), "{} and b: {\"a\": {}}");
  EXPECT_EQ(fill_names("@NAME @NAMES", {{"@NAME", "@NAMES"}, {"@NAMES", "x"}}), "@NAMES x");
}

TEST(text, RecognisesUtf8) {
  // In order: an overlong form, a surrogate, a value above U+10FFFF, a lone continuation byte and
  // a sequence cut short.
  for (const char* bad : {"\xC0\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80", "\x80", "\xE2\x82"})
    EXPECT_FALSE(is_utf8(bad));
  EXPECT_TRUE(is_utf8("aü€𝄞"));
  EXPECT_EQ(from_code_points(code_points("aü€𝄞")), "aü€𝄞");
}
