/*
 * Checks that holds_work takes a document for work unless its row shows that nothing would be
 * lost.
 */
#include "core/desktop/open_documents.h"

#include <gtest/gtest.h>

#include "tests/support/fusion_documents.h"

TEST(holds_work, IsFalseOnlyWhereTheAddinSaysSo) {
  struct Case {
    const char* name;
    Json row;
    bool work;
  };
  // A star in the title outweighs isModified being false, and a name like zurn-test-1 proves
  // nothing about who made the document. A row without these fields, or none at all, counts as
  // work, so a gap in the data never leads to a discard.
  const Case cases[] = {
      {"untouched scratch", scratch_row("amp"), false},
      {"changed since", scratch_row("amp", R"({"asOpened": false})"), true},
      {"saved since", scratch_row("amp", R"({"isSaved": true})"), true},
      {"unchanged", *parse_json(R"({"name": "amp", "isSaved": true, "isModified": false})"), false},
      {"marked in its title only", *parse_json(R"({"name": "amp", "title": "amp v2*", "isModified": false})"), true},
      {"named like a sample", *parse_json(R"({"name": "zurn-test-1", "isSaved": false, "isModified": true})"), true},
      {"a row that tells nothing", *parse_json(R"({"name": "amp"})"), true},
      {"no row", Json(), true},
  };
  for (const Case& c : cases) EXPECT_EQ(holds_work(c.row), c.work) << c.name;
}
