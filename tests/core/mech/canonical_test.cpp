/*
 * Checks the canonical JSON text and what rests on it: the digest of a request, the limit on
 * identifier strings and equality by value. The expected texts follow Python's compact json.dumps
 * with sorted keys and ASCII output. Equal requests must give the same text byte for byte, or
 * their digests would differ.
 */
#include "core/mech/canonical.h"

#include <gtest/gtest.h>

#include "tests/core/mech/support.h"

namespace {

TEST(canonical_json, IsWhatPythonWrites) {
  // Keys sort by code point: U+FFFF comes before U+1F600, though the latter's first surrogate,
  // D83D, is smaller. Floats stay floats, so 1e2 becomes 100.0, and the exponent form starts at
  // 1e16.
  const std::pair<const char*, const char*> cases[] = {
      {R"({ "b": 1, "a": [true, null, {}, []] })", R"({"a":[true,null,{},[]],"b":1})"},
      {R"({"é": 0, "b": 0, "ba": 0, "a": 0, "B": 0})", R"({"B":0,"a":0,"b":0,"ba":0,"\u00e9":0})"},
      {R"({"😀": 0, "\uffff": 0})", R"({"\uffff":0,"\ud83d\ude00":0})"},
      {R"("é\u007f/😀\u0000\u001f")", R"("\u00e9\u007f/\ud83d\ude00\u0000\u001f")"},
      {R"("\"\\\b\t\n\f\r ~")", R"("\"\\\b\t\n\f\r ~")"},
      {"[100, 100.0, 1e2, -0.0, 0.0001, 0.00001]", "[100,100.0,100.0,-0.0,0.0001,1e-05]"},
      {"[1e15, 1e16, 1e22, 5e-324, 1.7976931348623157e308]",
       "[1000000000000000.0,1e+16,1e+22,5e-324,1.7976931348623157e+308]"},
      {"[18446744073709551615, -9223372036854775808, 9007199254740993.0]",
       "[18446744073709551615,-9223372036854775808,9007199254740992.0]"},
  };
  for (const auto& [text, canonical] : cases) EXPECT_EQ(canonical_json(parse_json(text).value()), canonical);
}

TEST(request_digest, IsThatOfTheCanonicalTextUpToOneMebibyte) {
  EXPECT_EQ(request_digest(value_of("{'b': 2, 'a': 1}")),
            "43258cff783fe7036d8a43033f830adfc60ec037382473548ac742b888292777");
  // The frame {"a":""} takes 8 bytes, so the canonical text is exactly as long as asked.
  const auto of_size = [](std::size_t bytes) { return Json::object({{"a", std::string(bytes - 8, 'x')}}); };
  EXPECT_EQ(request_digest(of_size(1'048'576)).size(), 64u);
  EXPECT_EQ(journal_error([&] { request_digest(of_size(1'048'577)); }),
            "operation_record_too_large: Operation record exceeds its durable byte limit.");
}

TEST(bounded_string, CountsCharacters) {
  // 128 of these characters are 256 bytes in UTF-8 and still pass.
  EXPECT_TRUE(bounded_string(from_code_points(std::u32string(128, U'é'))));
  for (const Json& value : {Json(std::string(129, 'a')), Json(""), Json("Geh\xE4use"), Json(5)})
    EXPECT_FALSE(bounded_string(value));
}

TEST(json_equal, ComparesNumbersByValue) {
  // Booleans count as 1 and 0, but null equals neither false nor a missing member.
  const std::pair<const char*, bool> cases[] = {
      {"[1, 1.0]", true},
      {"[true, 1.0]", true},
      {"[{'a': [0], 'b': null}, {'b': null, 'a': [false]}]", true},
      {"[18446744073709551615, 18446744073709551614]", true},
      {"[9007199254740993, 9007199254740992]", false},
      {"['1', 1]", false},
      {"[null, false]", false},
      {"[{'a': null}, {'b': null}]", false},
      {"[[1], [1, 1]]", false},
  };
  for (const auto& [pair, equal] : cases) EXPECT_EQ(json_equal(value_of(pair)[0], value_of(pair)[1]), equal) << pair;
}

}  // namespace
