/*
 * Runs lbr_numbers_lost on cases from a JSON file and compares the names it returns with those
 * listed there.
 */
#include "lbr/order_numbers.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

using namespace lbr;

namespace {

/// The same cases hold for parts of a schematic (tests/fusion/test_schematic_products.py).
TEST(lbr_numbers_lost, AreThoseOfAnotherProduct) {
  std::stringstream text;
  text << std::ifstream(SOURCE_FOLDER "/tests/support/numbers_lost.json").rdbuf();
  const Json cases = parse_json(text.str()).value();
  // Without this an empty list would pass, as the loop would check nothing.
  ASSERT_FALSE(cases.empty());
  for (const Json& c : cases.items()) {
    SCOPED_TRACE(json_text(c));
    // The file keeps has as an object, while the function takes a list of name and value pairs.
    Json has = Json::array(), lost = Json::array();
    for (const auto& [name, value] : c["has"].members())
      has.push_back(Json::object({{"name", name}, {"value", value}}));
    LbrParameters given;
    for (const auto& [name, value] : c["given"].members()) given.emplace_back(name, value.as_text());
    // Only the names are compared; the numbers that come with them are left aside.
    for (const auto& [name, number] : lbr_numbers_lost(has, given, c["called"].as_text()).members())
      lost.push_back(name);
    EXPECT_EQ(json_text(lost), json_text(c["lost"]));
  }
}

}  // namespace
