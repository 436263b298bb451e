#include "designs/templates.h"

#include <gtest/gtest.h>

#include "lbr/xml.h"

using namespace designs;
using namespace lbr;

TEST(templates, AreWholeDocuments) {
  const LbrElement board = lbr_parse(empty_board(*layer_setup(4)));
  const LbrElement* layers = lbr_find_deep(board, "layers");
  EXPECT_EQ(layers->children.size(), 55u);
  EXPECT_EQ(lbr_name(*std::next(layers->children.begin(), 7)), "Route8");
  EXPECT_EQ(lbr_attr_text(lbr_find_deep(board, "param")->attributes, "value"), "(1+2*15+16)");
  const LbrElement schematic = lbr_parse(empty_schematic(R"(<attribute name="TITLE" value="a"/>)"));
  EXPECT_EQ(lbr_find_deep(schematic, "layers")->children.size(), 8u);
  EXPECT_EQ(lbr_name(*lbr_find_deep(schematic, "attribute")), "TITLE");
}

TEST(xml_number, AlwaysHasAPoint) {
  const std::pair<double, const char*> cases[] = {{2, "2.0"},
                                                  {-0.0, "-0.0"},
                                                  {-1.25, "-1.25"},
                                                  {0.1 + 0.2, "0.30000000000000004"},
                                                  {1e21, "1000000000000000000000.0"}};
  for (const auto& [value, text] : cases) EXPECT_EQ(xml_number(value), text);
}
