// The first-time demo, call by call.

#include <filesystem>

#include "bridge/signin/signin_profile.h"
#include "core/base/text.h"
#include "core/cloud/account.h"
#include "tests/bridge/demo/demo_desktop.h"
#include "tests/support/fusion_documents.h"

namespace {

/// The first answer at another stage than "waiting".
Json demo_after_waiting(const DemoDesktop& desktop, const char* args = "{}") {
  // At most 101 posts are made, with 100 sleeps of 3 seconds between them. If the stage is still
  // "waiting" after that, this reply is returned as it is, so the caller's comparison fails and
  // the test doesn't hang. The same arguments go out with each post, so a stage such as "skip_aps"
  // is repeated until it takes effect.
  Json reply = desktop.post("fusion_demo", args);
  for (int call = 0; call < 100 && reply["stage"] == Json("waiting"); ++call) {
    sleep_secs(3);
    reply = desktop.post("fusion_demo", args);
  }
  return reply;
}

// Joins the labels in the order of the reply, and leaves out a screenshot whose file isn't on
// disk. Comparing the result with "project schematic" therefore checks the labels, their order and
// the files in one go.
std::string labels_of(const Json& reply) {
  std::vector<std::string> labels;
  for (const Json& shot : reply["screenshots"].items())
    if (std::filesystem::exists(shot["path"].as_text())) labels.push_back(shot["label"].as_text());
  return join(labels, " ");
}

}  // namespace

TEST(staged_demo, OffersTheInstallation) {
  const DemoDesktop desktop(Simulator::Fusion::closed);
  // The whole folder of the launcher goes, not just the launcher. Its path has to be read while it
  // still exists, since value() needs a launcher that was found.
  std::filesystem::remove_all(desktop.program.context().launcher().value().parent_path());
  const Json reply = desktop.post("fusion_demo");
  EXPECT_EQ(reply["stage"], Json("not_installed")) << reply;
  // A missing installation is an answer and not a failure: success stays true, and only done says
  // that the demo isn't over.
  EXPECT_TRUE(reply["success"].is_true() && reply["done"].is_false());
}

TEST(staged_demo, LeadsFromAClosedFusionToTheThreeViews) {
  const DemoDesktop desktop(Simulator::Fusion::closed);
  // Posted directly, because demo_after_waiting returns only the last reply and the launch is
  // noted in the first.
  EXPECT_EQ(desktop.post("fusion_demo")["steps"][0], Json("launched Fusion"));
  const Json cloud = demo_after_waiting(desktop);
  ASSERT_EQ(cloud["stage"], Json("aps_setup")) << cloud;
  EXPECT_TRUE(cloud["apsSignedIn"].is_false());
  // The blanks around skip_aps are meant: the stage has to be understood with them too.
  EXPECT_EQ(demo_after_waiting(desktop, R"({"stage": " skip_aps "})")["stage"], Json("need_design"));
  EXPECT_EQ(demo_after_waiting(desktop, R"({"stage": "skip_aps", "query": "amp"})")["target"], Json("amp"));

  desktop.fusion.signs_in_to_cloud();
  desktop.make_cloud_design("Board A");
  // A document with unsaved changes stays open through the rest of the tour. The last check of
  // this test, that no close_document was sent, protects it.
  open_changed_document(desktop.fusion, "Mine");
  const Json found = demo_after_waiting(desktop);
  EXPECT_EQ(found["stage"], Json("open_design")) << found;
  EXPECT_TRUE(found["steps"][1].as_text().starts_with("APS sample search: 2 hits in ")) << found["steps"];

  // The demo stops at open_design and only names its target. The test opens that target itself and
  // waits for it, so that the next demo call finds the design open and can go on to the views.
  desktop.post("fusion_aps_open", Json::object({{"query", found["target"]}, {"wait", true}}));
  desktop.fusion.control("forget");
  const Json done = demo_after_waiting(desktop);
  EXPECT_TRUE(done["done"].is_true()) << done;
  EXPECT_EQ(labels_of(done), "project schematic board_2d board_3d");
  EXPECT_TRUE(contains(done["narrate"].as_text(), "its schematic, the 2D board layout, and the real 3D board. Cloud"));
  EXPECT_TRUE(contains(done["narrate"].as_text(), "and found: Board A")) << done["narrate"];

  // The 3D board is in front now. A view that fails doesn't stop the others.
  desktop.fusion.control("fault", Json::object({{"where", "addin"}, {"command", "show_2d_board"}}));
  // The demo is run a second time with the 2D command failing. The stage is still "done", but the
  // label board_2d drops out, the step notes the failure, and the narration moves the 2D board
  // from the list of what was shown to a sentence of its own.
  const Json again = demo_after_waiting(desktop);
  EXPECT_EQ(again["stage"], Json("done")) << again;
  EXPECT_TRUE(again["steps"][4].as_text().starts_with("2D board failed: ")) << again["steps"];
  EXPECT_EQ(labels_of(again), "project schematic board_3d");
  EXPECT_TRUE(contains(again["narrate"].as_text(),
                       "its schematic, and the real 3D board. I couldn't show the 2D board layout. Cloud"))
      << again["narrate"];
  EXPECT_TRUE(desktop.fusion.asked("addin", "close_document").empty());
}

TEST(staged_demo, AsksTheUserToRestartAFusionWithoutTheAddin) {
  const Simulator fusion(Simulator::Fusion::closed);
  const TemporaryProgram program(fusion);
  // The gates are put in before the first verb runs, because this test builds its program from the
  // simulator itself and not through DemoDesktop.
  program.program()->gates = addin_gates();
  fusion.starts_fusion_without_addin();
  EXPECT_TRUE(program.run("fusion_demo")["success"].is_true()) << "it may still load the add-in";
  // Long enough for the patience of the first call to run out. Directly after the start the same
  // call still succeeds; now it asks for a restart.
  sleep_secs(200);
  const Json asking = program.run("fusion_demo");
  EXPECT_EQ(asking["errorCode"], Json("addin_restart_required")) << asking;
  EXPECT_TRUE(asking["success"].is_false() && asking["done"].is_false());
  EXPECT_EQ(asking["narrate"], asking["userMessage"]);
  // The demo was called twice, yet the user gets a single notice.
  EXPECT_EQ(fusion.control("state")["notices"].size(), 1U);
}

TEST(staged_demo, MakesNoBoardForADesignThatHasNone) {
  const DemoDesktop desktop(Simulator::Fusion::running);
  desktop.fusion.signs_in_to_cloud();
  // Only a schematic is made here. The tour then has two views to show, and has to say that there
  // is no board instead of making one.
  ASSERT_TRUE(desktop.post("fusion_schematic", R"({"action": "create"})")["success"].is_true());
  const Json done = demo_after_waiting(desktop);
  EXPECT_EQ(labels_of(done), "project schematic") << done;
  EXPECT_TRUE(contains(json_text(done["steps"]), "none was made")) << done["steps"];
}

TEST(staged_demo, TakesARenewedTokenForASignIn) {
  const DemoDesktop desktop(Simulator::Fusion::running);
  desktop.fusion.signs_in_to_cloud();
  const auto folder = aps_dir(desktop.program.context());
  // An expires_at of 1 lies far in the past, and merge keeps the other members of the token file,
  // so only the expiry differs from a working sign-in.
  const Json expired = aps_read_json(folder, "tokens.json").merge(Json::object({{"expires_at", 1}}));
  // aps_write_json returns the text of an error, and an empty text means that the file was
  // written.
  ASSERT_EQ(aps_write_json(folder, "tokens.json", expired), "");
  // Reaching need_design shows that the stale token still counted as a sign-in; otherwise the demo
  // would have stopped at aps_setup.
  EXPECT_EQ(demo_after_waiting(desktop)["stage"], Json("need_design"));
}

TEST(staged_demo, GetsTheUserSignedIn) {
  const DemoDesktop desktop(Simulator::Fusion::closed);
  // Fusion is up at once but signed out, so the demo meets the sign-in and not the launch.
  desktop.fusion.control("start_fusion", Json::object({{"signed_out", true}, {"start_seconds", 0}}));
  desktop.fusion.control("browser", Json::object({{"extension_installed", false}}));
  const Json handed_on = demo_after_waiting(desktop);
  EXPECT_EQ(handed_on["stage"], Json("opened")) << handed_on;
  // The reply comes from the sign-in but is marked as part of the demo, and its hint leads back to
  // the tour.
  EXPECT_TRUE(handed_on["demo"].is_true() && handed_on["done"].is_false());
  EXPECT_TRUE(handed_on["_hint"].as_text().ends_with("schematic -> 2D -> 3D.)"));

  // fusion_signin doesn't know by which method, and the demo opens the page itself.
  desktop.fusion.control("browser", Json::object({{"extension_installed", true}}));
  const Json own = demo_after_waiting(desktop);
  EXPECT_EQ(own["stage"], Json("signin")) << own;
  EXPECT_TRUE(own["signinOpened"].is_true());

  // Now it does, gets all the way, and the user isn't asked again.
  save_signin_method(desktop.program.context(), "google", "alex@example.com");
  // Posted once and directly, since the note about the sign-in stands in the first step of this
  // very reply.
  const Json signed_in = desktop.post("fusion_demo");
  EXPECT_EQ(signed_in["steps"][0], Json("signed in to Autodesk")) << signed_in;
  EXPECT_EQ(demo_after_waiting(desktop)["stage"], Json("aps_setup"));
}
