// What is closed after a long run, and what stays the user's.

#include "bridge/packages3d/scratch_documents.h"

#include "bridge/views/library_in_front.h"
#include "core/channels/scripts.h"
#include "core/system/clock.h"
#include "tests/bridge/packages3d/two_parts.h"
#include "tests/support/fusion_documents.h"

namespace {

using Names = std::vector<std::string>;

class ScratchDocumentsTest : public TwoParts {
 protected:
  // Writes the two-part library under the given name and opens it, so the document is called after
  // the file. A failed ASSERT leaves this helper only, not the test that called it.
  void open_library(const std::string& name) {
    const std::string path = path_text(fusion.home() / (name + ".lbr"));
    ASSERT_EQ(write_file(path, kTwoParts), "");
    ASSERT_TRUE(run("open_lbr", {{"filePath", path}})["success"].is_true());
  }

  HandlerContext context = program.context();
};

TEST_F(ScratchDocumentsTest, ClosesTheRunsOwnAndNoWorkOfTheUsers) {
  open_changed_document(fusion, "Bracket_3d");
  open_scratch_document(fusion, program, "zurn-test-old");
  // Taken between the two groups: Bracket_3d and zurn-test-old were open already, whatever is
  // opened below counts as new.
  const Names before = open_documents(context);
  open_changed_document(fusion, "Case_3D");
  open_scratch_document(fusion, program, "R1_3d");
  for (const char* name : {"copy", "edited", "wanted"}) open_library(name);
  fusion.control("user_edits", Json::object({{"name", "edited"}}));

  // An old scratch document goes because of its name, although it was open before. Bracket_3d and
  // Case_3D are named much like R1_3d but hold changes, `edited` was touched by the user, and
  // `wanted` is on the list of those to keep, whatever its capitals.
  EXPECT_EQ(mint_close_scratch_docs(context, before, {"WANTED"}),
            (Names{"R1_3d", "copy", "zurn-test-old", "Untitled"}));
  EXPECT_EQ(open_documents(fusion), (Names{"Bracket_3d", "Case_3D", "edited", "wanted"}));
}

TEST_F(ScratchDocumentsTest, LeavesAChangedUntitledDesign) {
  const Names before = open_documents(context);
  // The new design gets a component, so unlike the untouched Untitled it holds work and has to
  // stay.
  run_script(context,
             "app.documents.add(0)\napp.activeProduct.rootComponent.occurrences.addNewComponent("
             "adsk.core.Matrix3D.create())");
  EXPECT_EQ(mint_close_scratch_docs(context, before), Names{"Untitled"});
  EXPECT_EQ(open_documents(fusion), Names{"Untitled(1)"});
  // Nothing may be closed by way of answering a question about saving.
  EXPECT_EQ(fusion.dialog_answers(), "");
}

TEST_F(ScratchDocumentsTest, TakesNothingForNewWhenNobodyKnowsWhatWasOpen) {
  open_library("copy");
  // An empty list means unknown, not that nothing was open, so `copy` isn't taken for new.
  EXPECT_EQ(mint_close_scratch_docs(context, {}), Names{"Untitled"});
  // Now `copy` does count as new, but it is the only document left.
  EXPECT_EQ(mint_close_scratch_docs(context, {"Untitled"}), Names{}) << "the last document stays";
}

TEST_F(ScratchDocumentsTest, WaitsForUploads) {
  open_changed_document(fusion, "mine");
  const Names before = open_documents(context);
  open_scratch_document(fusion, program, "R1_3d");
  // Read before the upload starts, so the 150 seconds lie wholly within the measured time.
  const double began = now_secs();
  fusion.control("upload", Json::object({{"seconds", 150}}));
  EXPECT_EQ(mint_close_scratch_docs(context, before).at(0), "R1_3d");
  EXPECT_GE(now_secs() - began, 150);
}

}  // namespace
