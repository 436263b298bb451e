/*
 * Checks that closing a document once Fusion is idle waits for uploads and spares a document that
 * the user has changed. Two documents share a name, and the simulated user edits one of them. Both
 * are then closed through one lambda, first under a long upload and then under a short one. The
 * outcome is read from the open documents, the dialog answers and the stored bridgeDocs list.
 */
#include "core/desktop/document_closing.h"

#include <gtest/gtest.h>

#include "core/desktop/open_documents.h"
#include "core/records/settings.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(close_documents_when_idle, LosesNeitherUploadsNorTheUsersWork) {
  const Simulator fusion(Simulator::Fusion::running, 100);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const Json edited = open_scratch_document(fusion, program, "amp");
  const Json untouched = open_scratch_document(fusion, program, "amp");
  fusion.control("user_edits", Json::object({{"name", "amp"}}));
  const auto close = [&](const Json& document) {
    return close_documents_when_idle(context, document, 100, context.addin_call());
  };
  // A blank and a star leave nothing to search by, so this counts as no name.
  EXPECT_EQ(close(Json::object({{"name", " *"}}))["why"], Json("no name"));

  // An upload of 1e6 seconds ends in a deferral, and the add-in is never asked to close. One of 30
  // seconds lets the call go on.
  fusion.control("upload", Json::object({{"seconds", 1e6}}));
  EXPECT_TRUE(close(untouched)["deferred"].is_true());
  EXPECT_TRUE(fusion.asked("addin", "close_document").empty());
  fusion.control("upload", Json::object({{"seconds", 30}}));
  EXPECT_TRUE(close(edited)["closed"].is_false()) << "its row is older than the change";
  EXPECT_TRUE(close(untouched)["closed"].is_true());

  // Both are called amp, so the id has to show which one survived.
  EXPECT_EQ(list_open_documents(context.addin_call()).value().back()["documentId"], edited["documentId"]);
  EXPECT_EQ(fusion.dialog_answers(), "");
  EXPECT_EQ(prefs_get(program.settings_dir(), "bridgeDocs"), Json::array());
}
