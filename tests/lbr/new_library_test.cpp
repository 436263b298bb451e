/*
 * Checks the text of a new library: its XML head, the size of its layer table, the order of its
 * containers and the escaping of its description.
 */
#include "lbr/new_library.h"

#include <gtest/gtest.h>

#include "lbr/xml.h"

using namespace lbr;

TEST(lbr_new_library_xml, HasEaglesHeadAndLayerTable) {
  const std::string text = lbr_new_library_xml(kNewLibraryDescription);
  const std::string head = text.substr(0, text.find("<library>"));
  EXPECT_TRUE(head.starts_with("<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<!DOCTYPE eagle SYSTEM \"eagle.dtd\">\n"));

  const LbrElement root = lbr_parse(text);
  EXPECT_EQ(lbr_find_all_named(lbr_find_deep(root, "layers")->children, "layer").size(), 45u);
  std::vector<std::string> containers;
  for (const LbrElement& child : lbr_library_elem(root).children) containers.push_back(child.tag);
  EXPECT_EQ(containers, (std::vector<std::string>{"description", "packages", "symbols", "devicesets"}));
}

TEST(lbr_new_library_xml, EscapesTheDescription) {
  // Only & and < turn into entities here. The braces must come out as they went in, so a
  // description may hold what looks like a placeholder.
  const std::string text = lbr_new_library_xml("R&D <b> \"{}\"");
  EXPECT_NE(text.find("<description>R&amp;D &lt;b> \"{}\"</description>\n<packages>"), std::string::npos);
}
