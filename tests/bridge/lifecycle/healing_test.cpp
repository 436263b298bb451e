// What fusion_readiness sets right through the sidecar. A second program plays the
// sidecar: it serves the verbs that healing needs.

#include "core/lifecycle/healing.h"

#include <gtest/gtest.h>

#include "core/channels/sidecar.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/state.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "core/system/process.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/running_server.h"
#include "tests/support/simulator.h"

namespace {

/// Two programs beside one Fusion, the second one as the first one's sidecar.
class WithSidecar {
 public:
  // Both programs share one simulated desktop, but the sidecar gets a settings folder of its own,
  // so a preference set for the first program is not one for the sidecar. The server is started
  // before the state is filled in, because its port is known only then. The process id is the
  // test's own, since both programs live in it.
  explicit WithSidecar(const Simulator& desktop) : program(desktop), sidecar_(desktop) {
    sidecar_.program()->settings_dir = folder_.path();
    server_.emplace(sidecar_);
    SidecarState& state = *program.program()->sidecar;
    state.state = "running";
    state.pid = process_id();
    state.port = server_->port();
  }

  TemporaryProgram program;

 private:
  // Members are destroyed in reverse order: the server goes before the program it serves, and the
  // folder after both.
  TemporaryFolder folder_;
  TemporaryProgram sidecar_;
  std::optional<RunningServer> server_;
};

}  // namespace

TEST(handle_readiness, LearnsWhoIsSignedIn) {
  const Simulator fusion;
  const WithSidecar with(fusion);
  // The first answer has no name yet; it sets off a lookup in the background, whose end the loop
  // below waits for.
  EXPECT_TRUE(with.program.run("fusion_readiness")["fusionUser"].is_null());
  while (with.program.program()->lifecycle->fetching_user) sleep_secs(1);
  const Json reply = with.program.run("fusion_readiness");
  EXPECT_TRUE(reply["fusionUser"]["user"].is_text()) << reply;
  EXPECT_TRUE(reply["modelingOrientation"].is_text()) << reply;
  // The name goes with the Fusion it was read from, even though it was known a moment ago.
  fusion.control("kill_fusion");
  EXPECT_TRUE(with.program.run("fusion_readiness")["fusionUser"].is_null());
}

TEST(handle_readiness, RestartsAFusionWhoseAddinNeverCame) {
  const Simulator desktop(Simulator::Fusion::closed);
  const WithSidecar with(desktop);
  desktop.starts_fusion_without_addin();
  // The launch is dated back 200 seconds, so that readiness takes it for overdue and not for one
  // still under way.
  ASSERT_EQ(prefs_set(with.program.settings_dir(), "launchStartedAt", now_secs() - 200), "");
  HandlerContext context = with.program.context();
  desktop.control("user", Json::object({{"works_on", true}, {"focus", *fusion_windows(context).main}}));
  Json reply = with.program.run("fusion_readiness");
  EXPECT_FALSE(reply.contains("addinRestartAttempt")) << "he works in it: " << reply;
  // The same Fusion, but nobody has touched it for an hour: now the restart is tried and counted
  // as the first.
  desktop.control("user", Json::object({{"idle", 3600}}));
  reply = with.program.run("fusion_readiness");
  EXPECT_EQ(reply["addinRestartAttempt"], Json(1)) << reply;
  const double deadline = now_secs() + 600;
  while (!reply["ready"].is_true() && now_secs() < deadline) {
    sleep_secs(5);
    reply = with.program.run("fusion_readiness");
  }
  EXPECT_TRUE(reply["ready"].is_true()) << reply;
}

TEST(handle_readiness, KeepsUnsavedWorkHoweverOftenItTries) {
  const Simulator desktop(Simulator::Fusion::closed);
  const WithSidecar with(desktop);
  desktop.starts_fusion_without_addin();
  open_changed_document(desktop, "preamp");
  // Two attempts are on record already, so the next one has to report itself as 3.
  ASSERT_EQ(prefs_merge(with.program.settings_dir(),
                        Json::object({{"launchStartedAt", now_secs() - 200}, {"launchHealAttempts", 2}})),
            "");
  EXPECT_EQ(with.program.run("fusion_readiness")["addinRestartAttempt"], Json(3));
  // The attempt goes on after the reply, so the document is looked for only once it has had time
  // to do harm.
  sleep_secs(120);
  EXPECT_EQ(open_documents(desktop).back(), "preamp");
}

TEST(compare_readiness, ShowsWhereTheAnswersDiffer) {
  const Simulator fusion;
  const WithSidecar with(fusion);
  ASSERT_EQ(prefs_set(with.program.settings_dir(), "readinessOwner", "sidecar"), "");
  // This text is no time at all, so if readiness wrote the field it would show.
  ASSERT_EQ(prefs_set(with.program.settings_dir(), "lastReadyAt", "long ago"), "");
  const Json reply = with.program.run("fusion_readiness");
  EXPECT_EQ(reply["readinessOwner"], Json("exe")) << "the sidecar's own answer";
  EXPECT_TRUE(reply["nativeReadiness"]["shadow"].is_true()) << reply;
  EXPECT_TRUE(reply["shadowDiff"].is_array());
  EXPECT_EQ(prefs_get(with.program.settings_dir(), "lastReadyAt"), Json("long ago")) << "a comparison writes nothing";
}
