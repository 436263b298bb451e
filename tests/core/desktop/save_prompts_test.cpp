/*
 * Checks what the sentinel does with a save prompt that it finds on the screen. It clicks Don't
 * Save for a document known to be the program's own scratch, and leaves other prompts alone while
 * Fusion still responds. If Fusion is stuck behind such a prompt, a second sighting cancels it.
 * The simulator shows the dialogs, fakes the add-in's status and logs how each dialog was
 * answered, which is what the tests compare.
 */
#include "core/desktop/save_prompts.h"

#include <gtest/gtest.h>

#include "core/desktop/windows.h"
#include "core/system/clock.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// Shows the prompt by itself; no document needs to be open behind it.
void raise_save_prompt(const Simulator& fusion, const char* text) {
  fusion.shows_dialog("save_changes", Json::object({{"texts", Json::array({text})}}));
}

/// Opens a library with unsaved changes and has Fusion close it, so that it asks.
void close_modified_library(const Simulator& fusion, HandlerContext& context, const std::string& name) {
  open_changed_document(fusion, name);
  context.addin("close_document", Json::object({{"name", name}, {"save", false}, {"saveToClose", true}}));
  // The prompt may take a while to appear. The loop gives up quietly after 100 looks, so the
  // caller has to check that there is one.
  for (int look = 0; look < 100 && !save_prompt_find(context); ++look) sleep_secs(1);
}

}  // namespace

TEST(save_prompt_sentinel, DiscardsOnlyTheProgramsOwnScratch) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  EXPECT_EQ(save_prompt_sentinel(context).why, "no save prompt");

  // The add-in is closing it, and Fusion asks all the same.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "/status", "kind": "error",
                                          "answer": {"success": true, "busy": false, "discarding": "Amp"}})"));
  raise_save_prompt(fusion, "Do you want to save changes to 'Amp'?");
  EXPECT_EQ(save_prompt_sentinel(context).why, "clicked 'Don't Save' for bridge doc 'amp'");
  EXPECT_EQ(fusion.dialog_answers(), "save_changes: Don't Save\n");

  // The user's document, though the active one is the program's.
  for (const char* text : {"Do you want to save changes to 'Preamp v3'?", "'Preamp v3' has changed."}) {
    raise_save_prompt(fusion, text);
    // The title speaks for the program's amp, but the prompt names Preamp v3, and the prompt has
    // to win.
    const SentinelAnswer answer = save_prompt_sentinel(context, "amp* - Autodesk Fusion");
    EXPECT_TRUE(answer.why.starts_with("unattributed dialog but the main thread is responsive")) << answer.why;
    // The sentinel left the dialog open, so the test closes it before the next one is shown.
    fusion.control("close_window", Json::object({{"hwnd", answer.hwnd}}));
  }
  EXPECT_EQ(fusion.dialog_answers(), "save_changes: Don't Save\n");
}

TEST(save_prompt_sentinel, LosesNoWorkOfTheUser) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  close_modified_library(fusion, context, "zurn-test-7");  // a name proves nothing
  EXPECT_FALSE(save_prompt_sentinel(context).handled);
  const std::optional<SavePrompt> prompt = save_prompt_find(context);
  ASSERT_TRUE(prompt);
  // Closing the prompt's window has to work like Cancel: the library stays open with its changes.
  EXPECT_TRUE(request_close(context, prompt->hwnd));
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "zurn-test-7"}));
}

TEST(save_prompt_sentinel, CancelsTheUsersPromptOnlyWhenFusionIsStuckBehindIt) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  raise_save_prompt(fusion, "Do you want to save changes to 'Preamp v3'?");
  // With its status refused, the add-in gives no sign that Fusion's main thread still responds.
  fusion.control("fault", *parse_json(R"({"where":"addin","command":"/status","kind":"refuse","times":9})"));
  EXPECT_EQ(save_prompt_sentinel(context).why, "unattributed save prompt - strike 1 of 2 before Escape");
  // The first sighting only counts a strike, which gives the user time to answer. The second sends
  // Escape, and the log shows the dialog closed without Don't Save.
  EXPECT_EQ(save_prompt_sentinel(context).why, "escaped unattributed prompt (Cancel) after 2 sightings");
  EXPECT_EQ(fusion.dialog_answers(), "save_changes: closed\n");
}
