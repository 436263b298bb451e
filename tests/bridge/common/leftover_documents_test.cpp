// What is closed after a long run, and what stays the user's.

#include "bridge/common/leftover_documents.h"

#include "bridge/chains/document_steps.h"
#include "bridge/opening/open_library.h"
#include "core/channels/addin_client.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/opened_by_work.h"
#include "core/records/run_registry.h"
#include "core/system/clock.h"
#include "tests/bridge/packages3d/two_parts.h"
#include "tests/support/fusion_documents.h"

namespace {

using Names = std::vector<std::string>;

class LeftoverDocumentsTest : public TwoParts {
 protected:
  // A failed ASSERT returns from this helper alone, so the test itself goes on without the
  // document.
  void open_library(const std::string& name) {
    const std::string path = path_text(fusion.home() / (name + ".lbr"));
    ASSERT_EQ(write_file(path, kTwoParts), "");
    ASSERT_TRUE(handle_open_lbr(Json::object({{"filePath", path}}), context)["success"].is_true());
  }

  HandlerContext context = program.context();
};

TEST_F(LeftoverDocumentsTest, AreWhatTheRunItselfHasOpened) {
  open_library("zurn-test-theirs");
  // The library above is opened before this object exists, so it isn't the run's own and has to
  // stay, although "before" names Untitled alone.
  const Work work(context);
  for (const char* name : {"copy", "edited", "wanted"}) open_library(name);
  fusion.control("user_edits", Json::object({{"name", "edited"}}));

  // The three documents opened since then fare differently: copy goes, edited stays because the
  // user has changed it, and wanted stays because of WANTED in "keep", which is matched without
  // regard to letter case.
  const Json closed = chain_close_docs_since(*parse_json(R"({"before": ["Untitled"], "keep": ["WANTED"]})"), context);
  EXPECT_EQ(closed["closed"], Json::array({"copy"}));
  EXPECT_EQ(open_documents(fusion), (Names{"Untitled", "zurn-test-theirs", "edited", "wanted"}));
}

TEST_F(LeftoverDocumentsTest, OfARunThatDiedGoWhenTheProgramStarts) {
  open_library("parts");
  const Json generator =
      Json::object({{"command", "Electron.Create3DPackage x"}, {"opens", opens("DesignProductType", Whose::scratch)}});
  addin_post(context, "execute_text_command", generator, 600);  // by an earlier program
  context.addin("activate_document", Json::object({{"name", "parts"}}));
  // The same command again, this time by way of the context. The list at the end holds a single
  // SO8, so the name of a document can't be what decides whether it is closed.
  context.addin("execute_text_command", generator);
  prove_runs_upsert(context.host(), "a", Json::object({{"errorCode", "bridge_restarted_mid_run"}}));
  end_interrupted_runs(program.program());
  EXPECT_EQ(open_documents(fusion), (Names{"Untitled", "parts", "SO8"}));
}

TEST_F(LeftoverDocumentsTest, WaitsForUploads) {
  const Work work(context);
  open_library("copy");
  // Read before the upload begins, so that the measured span covers all 150 seconds; read later, a
  // correct wait could come out slightly short.
  const double began = now_secs();
  fusion.control("upload", Json::object({{"seconds", 150}}));
  EXPECT_EQ(close_leftovers(context), Names{"copy"});
  EXPECT_GE(now_secs() - began, 150);
}

}  // namespace
