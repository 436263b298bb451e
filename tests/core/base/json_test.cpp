/*
 * Checks the JSON value type from parsing through reading and changing to writing. Parsing yields
 * an empty optional and a problem text on malformed input, while reading a parsed value falls back
 * to null or a default instead of failing. The later tests cover lifetimes, aliasing and the
 * limits of the nested key search.
 */
#include "core/base/json.h"
#include "core/base/members.h"

#include <gtest/gtest.h>

// Output must equal input byte for byte, so integers and floats stay distinct (`1` and `2.0`),
// members keep their order, and the extremes of unsigned and signed 64-bit integers lose no
// digits.
TEST(json, RoundTripsTextsAsTheyStand) {
  const char* const texts[] = {
      R"({"b":1,"a":2.0,"c":[true,null,"x"]})",
      R"([0.1,1e-05,1e+16,1000000000000000.0,18446744073709551615,-9223372036854775808,-0.0])",
      R"("\"\\\n\u0001ü€𝄞")",
      "{}",
      "[[],{}]",
  };
  for (const char* text : texts) {
    SCOPED_TRACE(text);
    const auto value = parse_json(text);
    // Ends the test here on failure, as the next line dereferences the optional.
    ASSERT_TRUE(value);
    EXPECT_EQ(json_text(*value), text);
  }
}

TEST(json, RefusesMalformedTexts) {
  // Nesting this deep must end in an ordinary refusal; a parser that recursed without a limit
  // would exhaust the stack.
  const std::string deep(100000, '[');
  const std::string texts[] = {"",        "{",           "{\"a\" 1}", "[1,]",   "01",  "1.", "nan",   "1e999",
                               "\"\\x\"", "\"\\ud800\"", "\"a",       "\"\n\"", "1 2", "+1", "[1 2]", deep};
  for (const std::string& text : texts) {
    std::string problem;
    EXPECT_FALSE(parse_json(text, &problem)) << text.substr(0, 20);
    EXPECT_FALSE(problem.empty());
  }
}

TEST(json, KeepsTheOrderOfMembers) {
  Json reply = Json::object({{"success", true}, {"_hint", "old"}, {"data", 1}});
  reply.set("_hint", "new");
  EXPECT_EQ(json_text(reply), R"({"success":true,"_hint":"new","data":1})");
  // Setting an existing key keeps its place, as `_hint` showed; erasing it first moves it to the
  // end. For duplicate keys in parsed text the last value wins but the first place stays.
  reply.erase("success");
  reply.set("success", false);
  EXPECT_EQ(json_text(reply), R"({"_hint":"new","data":1,"success":false})");
  EXPECT_EQ(json_text(*parse_json(R"({"a":1,"b":2,"a":3})")), R"({"a":3,"b":2})");
}

TEST(json, FindsMembersOfLargeObjects) {
  Json nets = Json::object();
  for (int i = 0; i < 5000; ++i) nets.set("N$" + std::to_string(i), i);
  // Later members move down by one, so index 17 then holds `N$18`, and a lookup by name must still
  // find those that moved.
  nets.erase("N$17");
  EXPECT_EQ(nets.size(), 4999u);
  EXPECT_TRUE(nets["N$17"].is_null());
  EXPECT_EQ(nets["N$4999"].as_int(), 4999);
  EXPECT_EQ(nets.members()[17].first, "N$18");
}

TEST(json, ReadingNeverThrows) {
  const Json value = *parse_json(R"({"n":3,"f":3.0,"t":"x","list":[1]})");
  EXPECT_EQ(value["f"].as_int(7), 7) << "3.0 is no integer";
  EXPECT_EQ(value["n"].as_double(), 3.0);
  EXPECT_EQ(text_member(value, "n", "none"), "none");
  // A missing key, an index past the end or a step into the wrong type gives null, which can
  // itself be indexed, so a chain needs no checks between its steps.
  EXPECT_TRUE(value["list"][5]["x"][0].is_null());
  EXPECT_TRUE(value["t"]["x"].is_null());
  EXPECT_FALSE(value["n"] == value["f"]);
}

TEST(json, ReadsFromATemporary) {
  const auto load = [] { return *parse_json(R"({"data":{"names":["a rather long first name","b"]}})"); };
  std::string names;
  // The loaded document is a temporary that may be gone before the loop body runs, so the items
  // must not merely refer into it.
  for (const Json& name : load()["data"]["names"].items()) names += name.as_text() + ";";
  for (const auto& [key, value] : load()["data"].members()) names += key;
  // The document dies at the end of this statement. The text has to be a value of its own, whose
  // life the const reference then extends.
  const std::string& first = load()["data"]["names"][0].as_text();
  EXPECT_EQ(names + first, "a rather long first name;b;namesa rather long first name");
}

TEST(json, AssignsFromAPartOfItself) {
  Json value = *parse_json(R"({"data":{"x":[1,2]}})");
  // The source lives inside the target, so it has to be secured before the old content is
  // released. Below, `self` likewise holds the value as it was before the member was added.
  value = value["data"];
  EXPECT_EQ(json_text(value), R"({"x":[1,2]})");
  value.set("self", value);
  EXPECT_EQ(json_text(value), R"({"x":[1,2],"self":{"x":[1,2]}})");
}

TEST(json, WritesInvalidBytesAndNumbers) {
  // The stray byte and the cut-off sequence each become U+FFFD, which keeps the output valid
  // UTF-8. Infinity and NaN have no JSON form and become null.
  EXPECT_EQ(json_text(Json("a\xFFz\xC3")), "\"a\xEF\xBF\xBDz\xEF\xBF\xBD\"");
  EXPECT_EQ(json_text(Json::array({1.0 / 0.0, 0.0 / 0.0})), "[null,null]");
}

TEST(json_find_key, SearchesDepthFirst) {
  struct Case {
    const char* name;
    const char* json;
    const char* found;  // null for nothing
  };
  // In the first case 2 wins over 1 although `a` comes first, because an object's own keys are
  // looked at before its members are entered.
  const Case cases[] = {
      {"own key before members", R"({"a":{"k":1},"k":2})", "2"},
      {"inside a text that holds JSON", R"({"output":" {\"k\": [3]}"})", "[3]"},
      {"not beyond 20 elements", R"([0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,{"k":1}])", nullptr},
      {"7 levels deep", R"([[[[[[[{"k":1}]]]]]]])", "1"},
      {"8 levels deep", R"([[[[[[[[{"k":1}]]]]]]]])", nullptr},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const auto found = json_find_key(*parse_json(c.json), "k");
    EXPECT_EQ(found ? json_text(*found) : "nothing", c.found ? c.found : "nothing");
  }
}
