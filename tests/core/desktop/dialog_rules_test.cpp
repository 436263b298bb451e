/*
 * The text of a dialog is sorted into a category by rules tried in order, and the names of rule
 * sets are looked up.
 */
#include "core/desktop/dialog_rules.h"

#include <gtest/gtest.h>

TEST(dialog_classify_text, TakesTheFirstRuleThatKnowsTheText) {
  struct Case {
    const char* text;
    const char* category;  // "" for no class
  };
  // Case and outer blanks do not count. "could not save" is taken by the rule for saving before
  // the one for errors is reached. "FUSION360" has to be the whole text, so a longer title is
  // unknown.
  const Case cases[] = {
      {"  Do you want to SAVE changes?  ", "save_changes"},
      {"Error: could not save the document", "save_changes"},
      {"Packages are being uploaded. Do you want to lose these changes?", "upload_in_progress"},
      {"Document Recovery", "recovery"},
      {"Grid", "settings_dialog_cancel"},
      {"The operation failed to finish", "operation_error"},
      {" FUSION360 ", "generic_modal_read_screenshot"},
      {"Fusion 360 - Untitled", "unknown"},
      {" \t", ""},
  };
  for (const Case& c : cases) {
    const auto found = dialog_classify_text(c.text);
    EXPECT_EQ(found ? found->category : "", c.category) << c.text;
    if (found) EXPECT_FALSE(found->resolution.empty()) << c.text;
  }
}

TEST(dialog_rule_sets, KnowsItsNamesExactly) {
  // Unlike the texts, the names of sets are case-sensitive.
  EXPECT_EQ(dialog_rule_sets("FAILURE"), std::vector<std::string>{"operation_error"});
  EXPECT_EQ(dialog_rule_sets("AUTO_DISMISS").size(), 5u);
  EXPECT_TRUE(dialog_rule_sets("failure").empty());
}
