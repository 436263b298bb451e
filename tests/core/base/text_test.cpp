#include "core/base/text.h"

#include <gtest/gtest.h>

#include "core/base/hashes.h"
#include "core/base/json.h"
#include "core/base/quoting.h"

TEST(text, CaseAndTrimmingFollowUnicodeUnlessAscii) {
  EXPECT_EQ(lower("ÄB"), "äb");
  EXPECT_EQ(ascii_lower("ÄB"), "Äb");
  EXPECT_EQ(trim("\u00A0 x\u2003\n"), "x");
  EXPECT_EQ(ascii_trim("\u00A0 x \n"), "\u00A0 x");
  EXPECT_EQ(first_chars("äöü", 2), "äö");
  EXPECT_EQ(split_words(" a\u2003b  c "), (std::vector<std::string>{"a", "b", "c"}));
  EXPECT_EQ(split_words("a\xa0"
                        "b"),
            (std::vector<std::string>{"a\xa0"
                                      "b"}))
      << "no text in UTF-8";
}

TEST(text, FillsHolesInOnePass) {
  EXPECT_EQ(fill("{} and {}: {\"a\": {}}", {"{}", "b"}), "{} and b: {\"a\": {}}");
  EXPECT_EQ(fill_names("@NAME @NAMES", {{"@NAME", "@NAMES"}, {"@NAMES", "x"}}), "@NAMES x");
}

TEST(text, RecognisesUtf8) {
  for (const char* bad : {"\xC0\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80", "\x80", "\xE2\x82"})
    EXPECT_FALSE(is_utf8(bad));
  EXPECT_TRUE(is_utf8("aü€𝄞"));
  EXPECT_EQ(from_code_points(code_points("aü€𝄞")), "aü€𝄞");
}

TEST(quoting, KeepsTextsInsideTheirLanguage) {
  struct Case {
    const char* text;
    const char* python;
    const char* eagle;
    const char* url;
  };
  const Case cases[] = {
      {"plain", "'plain'", "'plain'", "plain"}, {"it's", "\"it's\"", "'it''s'", "it%27s"},
      {"'\"", "'\\'\"'", "'''\"'", "%27%22"},   {"a\\b\n\x01", "'a\\\\b\\n\\x01'", "'a\\b  '", "a%5Cb%0A%01"},
      {"ü;", "'ü;'", "'ü;'", "%C3%BC%3B"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(py_str_literal(c.text), c.python);
    EXPECT_EQ(eagle_word(c.text), c.eagle);
    EXPECT_EQ(url_component(c.text), c.url);
    EXPECT_EQ(url_decode(c.url), c.text);
    EXPECT_EQ(xml_unescape(xml_attribute_escape(c.text)), c.text);
  }
  EXPECT_EQ(py_literal(*parse_json(R"({"a":[1,2.0,true,null,"x"]})")), "{'a': [1, 2.0, True, None, 'x']}");
}

TEST(csv_cell, IsNoFormulaAndOneCellInEveryProgram) {
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},           {"10k", "10k"},       {"+3V3", "+3V3"},   {"-5", "-5"},
      {"-2+3", "'-2+3"},  {"=1", "'=1"},        {"@SUM", "'@SUM"},  {"+cmd|' /C x'!A0", "'+cmd|' /C x'!A0"},
      {"a;b", "\"a;b\""}, {"a\tb", "\"a\tb\""}, {"1,2", "\"1,2\""}, {"-\"x\"", "\"'-\"\"x\"\"\""}};
  for (const auto& [text, cell] : cases) EXPECT_EQ(csv_cell(text), cell) << text;
}

TEST(hashes, MatchKnownValues) {
  EXPECT_EQ(siphash13("a\xFF"), 8186225505942432243u);
  EXPECT_EQ(siphash13("0123456789abcdef\xFF"), 4385730782170763467u);
  EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  for (const char* text : {"", "a", "ab", "abc", "\xFF\xFE\xFD\xFC"})
    EXPECT_EQ(base64_decode(base64_encode(text)), text);
  EXPECT_EQ(base64_encode("ab"), "YWI=");
  EXPECT_FALSE(base64_decode("a*=="));
  EXPECT_EQ(random_hex_id().size(), 32u);
}
