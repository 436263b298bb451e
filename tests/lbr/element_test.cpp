/*
 * Checks number formatting, attribute access, element lookup and XML writing on small trees. Most
 * trees come from lbr_parse, and lookups that return a pointer are compared by address, so they
 * must point into the tree itself and not at a copy. Refusals are compared as text through the
 * refusal helper, where an empty string means that nothing was refused. The tests share no state
 * and can run in any order.
 */
#include "lbr/element.h"

#include <gtest/gtest.h>

#include <cmath>

#include "lbr/error.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

TEST(lbr_fmt_num, WritesAtMostFourDecimals) {
  // 0.03125 lies exactly between two results and goes to the even digit, 0.0312. A negative value
  // that rounds to zero loses its sign, while -0.00006 still rounds to -0.0001. Zeros are trimmed
  // after the decimal point only, so 10000 stays whole.
  const std::pair<double, const char*> cases[] = {
      {0.1, "0.1"},        {2.50, "2.5"},         {12, "12"},       {1000, "1000"}, {1.23456, "1.2346"},
      {0.03125, "0.0312"}, {0.00004, "0"},        {1e-7, "0"},      {-1e-7, "0"},   {-0.0, "0"},
      {-0.5, "-0.5"},      {-0.00006, "-0.0001"}, {10000, "10000"},
  };
  for (const auto& [value, text] : cases) EXPECT_EQ(lbr_fmt_num(value), text);
  for (const double value : {1e20, -HUGE_VAL, std::nan("")}) EXPECT_THROW(lbr_fmt_num(value), LbrError);
}

TEST(lbr_edit_fmt_num, KeepsTheSignOfZero) {
  const std::pair<double, const char*> cases[] = {{1.5, "1.5"}, {0.123456, "0.1235"}, {0.00004, "0"}, {-0.00004, "-0"}};
  for (const auto& [value, text] : cases) EXPECT_EQ(lbr_edit_fmt_num(value), text);
}

TEST(lbr_attr_f64, ReadsWhatIsNoNumberAsZero) {
  // The whole text has to be a decimal number: a space, a comma, a hex prefix or nan gives 0
  // instead of the part that could be read. An overflowing exponent gives infinity, not 0.
  const std::pair<const char*, double> cases[] = {
      {"1.27", 1.27}, {"-0.5", -0.5}, {"1e2", 100}, {"+3", 3}, {".5", 0.5}, {"5.", 5},       {"1e999", HUGE_VAL},
      {" 1", 0},      {"1 ", 0},      {"1,5", 0},   {"", 0},   {"0x10", 0}, {"nan(abc)", 0},
  };
  for (const auto& [text, value] : cases) EXPECT_EQ(lbr_attr_f64({{"x", text}}, "x"), value) << text;
  EXPECT_EQ(lbr_attr_f64({{"X", "1"}}, "x"), 0);
}

TEST(lbr_element_set, KeepsThePlaceOfAnExistingAttribute) {
  LbrElement smd = lbr_element_with_attrs("smd", {{"name", "1"}, {"x", "0"}});
  lbr_element_set(smd, "name", "2");
  lbr_element_set(smd, "roundness", "50");
  EXPECT_EQ(smd.attributes, (LbrAttributes{{"name", "2"}, {"x", "0"}, {"roundness", "50"}}));
}

TEST(lbr_find, SearchesChildrenOrTheWholeTree) {
  // The deep search starts at the root itself and goes in document order, so the first c is the
  // one inside b. The search among children sees neither the root nor that inner c, and the list
  // of names leaves out the c that has none.
  const LbrElement root = lbr_parse("<a n='0'><b><a name='inner'/><c name='1'/></b><c/><c name='2'/><c name='3'/></a>");
  EXPECT_EQ(lbr_find_deep(root, "a"), &root);
  EXPECT_EQ(lbr_find_child(root.children, "a"), nullptr);
  EXPECT_EQ(lbr_attr_text(lbr_find_deep(root, "c")->attributes, "name"), "1");
  EXPECT_EQ(lbr_find_all_named(root.children, "c"), (std::vector<std::string>{"2", "3"}));
  EXPECT_EQ(lbr_find_named(root.children, "c", "3"), &root.children.back());
  EXPECT_EQ(lbr_find_all_deep(root, "c").size(), 4u);
}

TEST(lbr_find_named_ci, PrefersTheExactName) {
  const LbrElement symbols = lbr_parse("<s><symbol name='lm358'/><symbol name='LM358'/><text name='A'/><symbol/></s>");
  EXPECT_EQ(lbr_find_named_ci(symbols.children, "symbol", "LM358"), &*std::next(symbols.children.begin()));
  // Without an exact match, two names that differ only in case are ambiguous, and the call throws
  // instead of picking one.
  EXPECT_EQ(refusal([&] { lbr_find_named_ci(symbols.children, "symbol", "Lm358"); }), "'Lm358' fits 2 symbols.");
  EXPECT_EQ(lbr_find_named_ci(symbols.children, "symbol", "A"), nullptr);
}

TEST(lbr_free_name, IsFreeInAnyLetterCase) {
  const LbrElement symbols = lbr_parse("<s><symbol name='R'/><symbol name='r_2'/><text name='C'/></s>");
  EXPECT_EQ(lbr_free_name(symbols.children, "symbol", "C"), "C");
  // R is taken and R_2 collides with r_2 once case is ignored, so the count moves on to R_3.
  EXPECT_EQ(lbr_free_name(symbols.children, "symbol", "R"), "R_3");
}

TEST(lbr_contents, IsEmptyWithoutTheContainer) {
  const LbrElement part = lbr_parse("<deviceset><gates><gate/><gate/></gates><gates/></deviceset>");
  EXPECT_EQ(lbr_contents(part, "gates").size(), 2u);
  EXPECT_TRUE(lbr_contents(part, "devices").empty());
}

TEST(str_list_find_ci, PrefersTheExactName) {
  const std::vector<std::string> names = {"R0603", "r0603", "Cap"};
  EXPECT_EQ(str_list_find_ci(names, "r0603"), &names[1]);
  EXPECT_EQ(str_list_find_ci(names, "CAP"), &names[2]);
  EXPECT_EQ(str_list_find_ci(names, "R0603X"), nullptr);
  EXPECT_EQ(refusal([] { str_list_find_ci({"a", "A", "a"}, "A "); }), "");
  // The list has three fitting entries, but the repeated ab counts once, hence 2 names.
  EXPECT_EQ(refusal([] { str_list_find_ci({"ab", "AB", "ab"}, "Ab"); }), "'Ab' fits 2 names.");
}

TEST(lbr_library_elem, IsTheFirstOfTheDocument) {
  const LbrElement board = lbr_parse("<eagle><libraries><library name='A'/><library name='B'/></libraries></eagle>");
  EXPECT_EQ(lbr_attr_text(lbr_library_elem(board).attributes, "name"), "A");
  EXPECT_EQ(refusal("<eagle/>", [](LbrElement& root) { lbr_library_elem(root); }), "not a library: no <library>");
}

TEST(lbr_container_elem, InsertsAMissingContainerAtItsPlace) {
  LbrElement library = lbr_parse("<library><description/><packages/><symbols/><note/></library>");
  LbrElement& packages = lbr_container_elem(library, "packages");
  lbr_container_elem(library, "packages3d");
  lbr_container_elem(library, "packages3d");
  LbrElement& devicesets = lbr_container_elem(library, "devicesets");
  // This reference was taken before two more containers were inserted, so inserting must not move
  // the existing children in memory.
  lbr_element_set(packages, "still", "valid");
  devicesets.text = "\n";
  EXPECT_EQ(lbr_to_xml(library),
            "<?xml version='1.0' encoding='utf-8'?>\n"
            "<library><description /><packages still=\"valid\" /><packages3d /><symbols />"
            "<devicesets>\n</devicesets><note /></library>");
}

TEST(lbr_to_xml, WritesNothingThatXmlCannotHold) {
  const LbrElement note{"note", {{"name", "a\x01\tb"}}, "\x1F\n", {}, {}};
  const LbrElement read = lbr_parse(lbr_to_xml(note));
  // The tab must survive as a tab. XML turns a raw one in an attribute into a space on reading.
  EXPECT_EQ(lbr_name(read), "a\uFFFD\tb");
  EXPECT_EQ(read.text, "\uFFFD\n");
}

TEST(lbr_element_clone, IsADeepCopy) {
  LbrElement original = lbr_parse("<a><b x='1'/></a>");
  const LbrElement copy = lbr_element_clone(original);
  lbr_element_set(original.children.front(), "x", "2");
  EXPECT_EQ(lbr_attr_text(copy.children.front().attributes, "x"), "1");
}
