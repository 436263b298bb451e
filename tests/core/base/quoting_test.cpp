/*
 * Checks that a text put into Python, EAGLE commands, URLs, XML or CSV stays one piece of data
 * there. Where a decoder exists, the round trip must give the text back.
 */
#include "core/base/quoting.h"

#include <gtest/gtest.h>

#include "core/base/json.h"

TEST(quoting, KeepsTextsInsideTheirLanguage) {
  struct Case {
    const char* text;
    const char* python;
    const char* eagle;
    const char* url;
  };
  // Python's quotes switch to double ones only if the text has an apostrophe and no double quote.
  // EAGLE doubles the apostrophe, and control characters become spaces.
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
    EXPECT_EQ(xml_unescape(xml_escape(c.text)), c.text);
  }
  EXPECT_EQ(py_literal(*parse_json(R"({"a":[1,2.0,true,null,"x"]})")), "{'a': [1, 2.0, True, None, 'x']}");
}

TEST(csv_cell, IsNoFormulaAndOneCellInEveryProgram) {
  // Plain signed values such as `-5` and `+3V3` stay, but `-2+3` gets a leading apostrophe so that
  // it isn't calculated. The apostrophe goes in before the quoting, as the last case shows.
  // Semicolons and tabs need quotes too, since some programs split cells there.
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},           {"10k", "10k"},       {"+3V3", "+3V3"},   {"-5", "-5"},
      {"-2+3", "'-2+3"},  {"=1", "'=1"},        {"@SUM", "'@SUM"},  {"+cmd|' /C x'!A0", "'+cmd|' /C x'!A0"},
      {"a;b", "\"a;b\""}, {"a\tb", "\"a\tb\""}, {"1,2", "\"1,2\""}, {"-\"x\"", "\"'-\"\"x\"\"\""}};
  for (const auto& [text, cell] : cases) EXPECT_EQ(csv_cell(text), cell) << text;
}
