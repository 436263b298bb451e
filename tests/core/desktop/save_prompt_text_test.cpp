/*
 * Checks how a save prompt is matched to a scratch document that may be thrown away. One test
 * derives the discardable names from document rows; the other looks for such a name in the prompt
 * and, failing that, in the window title.
 */
#include "core/desktop/save_prompt_text.h"

#include <gtest/gtest.h>

#include "tests/support/fusion_documents.h"

TEST(discardable_names, LeaveOutANameThatWorkBearsToo) {
  // A name is dropped as soon as another row with work bears it, whatever its case. The second
  // Coil is saved and starred in its title, so it shields the scratch Coil.
  EXPECT_EQ(discardable_names({scratch_row("Amp"), scratch_row("Mixer*"), scratch_row("amp", R"({"asOpened": false})"),
                               scratch_row("Coil"), scratch_row("Coil", R"({"title": "Coil v12*", "isSaved": true})")}),
            std::vector<std::string>{"mixer"});
}

TEST(discardable_in_prompt, FindsTheDocumentThatThePromptIsAbout) {
  struct Case {
    const char* prompt;
    const char* title;
    const char* entry;
  };
  // An empty entry means no match. 'Preamp v3' in the prompt rules out amp even though the title
  // shows amp as active, whereas a prompt that names nothing leaves the choice to the title.
  const Case cases[] = {
      {"Do you want to save changes to 'Amp'?", "", "amp"},
      {"Do you want to save changes to 'Amp v3'?", "", ""},
      {"Save changes to \u201cBob's amp\u201d before closing? If you don't save, they are lost.", "", "bob's amp"},
      {"Save changes to amp before closing?", "", "amp"},
      {"Save changes to power amp before closing?", "", ""},
      {"Save changes to zurn-test-7 v1?", "", ""},
      {"Do you want to save changes to 'Amp (rev B)'?", "", ""},
      // The active document is the program's, the one that asks is the user's.
      {"Do you want to save changes to 'Preamp v3'?", "amp* - Autodesk Fusion", ""},
      {"Save Preamp first?", "amp* - Autodesk Fusion", ""},
      {"Do you want to save your changes?", "amp* - Autodesk Fusion", "amp"},
      {"Don't Save", "Preamp v3* - Autodesk Fusion", ""},
      {"", "amp - Autodesk Fusion", "amp"},
      {"", "", ""},
  };
  for (const Case& c : cases)
    EXPECT_EQ(discardable_in_prompt({"amp", "bob's amp"}, c.prompt, c.title).value_or(""), c.entry) << c.prompt;
}
