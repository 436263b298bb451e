// The mechanical verbs with the real add-in. A new design is the write that shows how often it ran.

#include <gtest/gtest.h>

#include <algorithm>
#include <future>

#include "bridge/mechanical/dispatch_files.h"
#include "core/channels/addin_client.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "os-win/os_host.h"
#include "tests/core/mech/support.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/program_process.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// Sends mechanical verbs through a temporary program to the add-in in a simulated Fusion and
// checks that a write runs no more than once, even if its answer, the program or Fusion is lost.
// The open documents named "Case" and the commands that the simulator received show how often it
// ran. A write is known by its session and operation id, and repeating it unchanged yields the
// recorded outcome. To interrupt a write midway, a script holds Fusion's commit until a gate file
// exists.
template <typename Condition>
void wait_until(Condition holds) {
  // The assertion ends this function alone: after a time-out the caller goes on, with the test
  // marked as failed.
  for (const double end = now_secs() + 3000; !holds(); sleep_secs(0.5)) ASSERT_LT(now_secs(), end);
}

class fusion_mechanical : public testing::Test {
 protected:
  Json write_of(std::string_view id, std::string_view members) {
    // The members are merged last, so a test can replace the session or the operation id, as with
    // "old" below.
    return Json::object({{"sessionId", session}, {"operationId", id}}).merge(value_of(members));
  }
  Json post(const Json& request) { return program.run("fusion_mechanical", request); }
  Json status(const Json& request) { return program.run("fusion_mech_operation_status", request); }
  std::ptrdiff_t designs_made() { return std::ranges::count(open_documents(fusion), "Case"); }
  std::filesystem::path folder() { return program.program()->host->mech_journal_dir(); }
  bool has_dispatch_files() { return !mech_claimed_dispatches(folder()).empty(); }
  void fault(std::string_view members) { fusion.control("fault", value_of(members)); }

  /// A write in the middle of which Fusion stands still until `let_go`.
  Json write_that_hangs() {
    Json request = write_of("wall", "{'op': 'parameter_create', 'name': 'wall', 'expression': '2 mm'}");
    // The design must be made before the script is installed, because from then on a commit waits
    // for the gate.
    request.set("target", post(new_design)["target"]);
    const Json held = program.run("run_modeling_script", Json::object({{"script", fill(kHold, {path_text(gate)})}}));
    EXPECT_HAS(held, "{'success': true}");
    return request;
  }
  // The file's existence is what counts, and it stays, so later commits aren't held either.
  void let_go() { ASSERT_EQ(write_file(gate, ""), ""); }

  /// Starts the program as a process of its own, has it take up `request`, and kills it once `moment` has come.
  void kill_program_during(const Json& request, const std::function<bool()>& moment) {
    ProgramProcess other(program_folder() / "simulated_program.exe");
    const std::string body = json_text(Json::object({{"command", "fusion_mechanical"}, {"args", request}}));
    // The request blocks until it is answered or cut off, so it runs on its own thread while this
    // one watches for the moment.
    auto posted = std::async(std::launch::async, [&] { return http_post_json(other.command_url(), body, 3000); });
    wait_until(moment);
    other.kill();
    EXPECT_EQ(posted.get().status, 0);
  }

  // The default argument keeps the original method, bound when held is defined and before the last
  // line replaces it; a lookup at call time would make held call itself. The braces take the
  // gate's path.
  static constexpr const char* kHold = R"(
import os, time
def held(self, command, carry_out=type(app).executeTextCommand):
    while command == "PTransaction.Commit" and not os.path.exists("{}"):
        time.sleep(0.02)
    return carry_out(self, command)
type(app).executeTextCommand = held
)";

  Simulator fusion;
  TemporaryProgram program{fusion};
  const std::filesystem::path gate = fusion.home() / "gate";
  // Needs the running program, and new_design needs this value, so the order of the members
  // matters. It isn't renewed when Fusion restarts.
  const Json session = program.run("fusion_mech_capabilities")["sessionId"];
  const Json new_design =
      write_of("case", "{'op': 'new_design', 'name': 'Case', 'box': {'width': 40, 'height': 20, 'depth': 5}}");
};

TEST_F(fusion_mechanical, MakesChangesAndExportsADesign) {
  const Json made =
      post(Json(new_design).merge(value_of("{'foreground': true, 'caller': 'me', '_callerBudgetMs': 5}")));
  EXPECT_HAS(made, "{'success': true, 'operationId': 'case', 'durability': {'phase': 'succeeded'}, 'shell': 'native'}");
  EXPECT_HAS(fusion.asked("addin", "mechanical").at(0)["args"], "{'foreground': true, 'caller': null}");
  // foreground, caller and _callerBudgetMs don't belong to the operation's identity, so the plain
  // request counts as the same one and is replayed. Another name under that id is a conflict.
  EXPECT_HAS(post(new_design), "{'success': true, 'replayed': true}");
  EXPECT_HAS(post(Json(new_design).merge(value_of("{'name': 'Lid'}"))), "{'errorCode': 'operation_conflict'}");
  EXPECT_EQ(fusion.asked("addin", "mechanical").size(), 1u);

  Json deepen = write_of("deepen", "{'op': 'parameter_set', 'name': 'd1', 'expression': '8 mm'}");
  deepen.set("target", made["target"]);
  const Json deepened = post(deepen);
  const Json seen = post(value_of("{'op': 'inspect'}"));
  // d1 is the depth of the box, so 40 x 20 x 5 has become 40 x 20 x 8.
  EXPECT_HAS(seen["data"]["bodies"][0], "{'sizeMm': [40.0, 20.0, 8.0]}");
  EXPECT_EQ(seen["target"], deepened["target"]);
  // The history holds the revision that the write found, not the one it left.
  EXPECT_EQ(status(deepen)["history"]["observedDocument"]["revision"], made["target"]["revision"]);

  // The new id makes this a new write, but its target still has the revision from before the
  // change.
  deepen.set("operationId", "with the old target");
  EXPECT_HAS(post(deepen), "{'errorCode': 'stale_revision', 'durability': {'phase': 'not_executed'}}");

  Json exporting = write_of("export", "{'op': 'export', 'format': 'step'}");
  exporting.merge(Json::object({{"target", seen["target"]}, {"path", path_text(fusion.home() / "case.stp")}}));
  EXPECT_HAS(post(exporting), "{'success': true}");
  EXPECT_TRUE(read_file(fusion.home() / "case.stp").text.starts_with("ISO-10303-21"));
  EXPECT_FALSE(has_dispatch_files());
}

TEST_F(fusion_mechanical, SaysBeforehandWhatTheAddinCarriesOut) {
  const Json capabilities = program.run("mech_capabilities");
  const Json::Array supported = capabilities["transactions"]["typedModelOperations"]["supportedOperations"].items();
  EXPECT_EQ(std::ranges::count(supported, Json("new_design")), 1);
  EXPECT_EQ(std::ranges::count(supported, Json("sketch_create")), 0);
  for (const Json& name : supported) EXPECT_TRUE(capabilities["operations"].contains(name.as_text())) << name;

  EXPECT_HAS(post(write_of("sketch", "{'op': 'sketch_create', 'plane': 'xy', 'target': {}}")),
             "{'errorCode': 'operation_not_implemented', 'nativeExecutionStarted': false,"
             " 'durability': {'phase': 'not_executed'}}");
  EXPECT_HAS(post(value_of("{'op': 'cam_tools'}")), "{'errorCode': 'operation_not_implemented'}");
}

TEST_F(fusion_mechanical, RefusesBeforeAnythingIsJournaledOrSent) {
  // The new_design without ids lacks both, and the session is the one named. The last request has
  // a name of 1,048,576 letters, more than a record may hold.
  const std::pair<Json, const char*> cases[] = {
      {Json(), "{'errorCode': 'invalid_input', 'error': 'Arguments must be an object.'}"},
      {Json::array({1}), "{'errorCode': 'invalid_input', 'error': 'Arguments must be an object.'}"},
      {value_of("{'op': 'polish'}"), "{'errorCode': 'unsupported_operation'}"},
      {value_of("{'op': 'new_design'}"), "{'error': 'args.sessionId is required'}"},
      {value_of("{'op': 'inspect', 'z': 1, '_dispatch': {}}"),
       "{'error': 'Unknown operation arguments: _dispatch, z'}"},
      {value_of("{'op': 'health', 'target': {}, 'recompute': true}"), "{'errorCode': 'session_mismatch'}"},
      {write_of("one", "{'op': 'new_design', 'sessionId': 'old'}"), "{'errorCode': 'session_mismatch'}"},
      {write_of("", "{'op': 'new_design'}"), "{'errorCode': 'operation_id_required'}"},
      {write_of("one", "{'op': 'new_design', 'name': '" + std::string(1 << 20, 'x') + "'}"),
       "{'errorCode': 'operation_record_too_large'}"},
  };
  for (const auto& [request, refusal] : cases) {
    EXPECT_HAS(post(request), refusal);
    EXPECT_EQ(post(request)["sessionId"], session);
  }
  EXPECT_TRUE(fusion.asked("addin", "mechanical").empty());
  EXPECT_HAS(post(value_of("{'op': 'inspect'}")), "{'success': true}");
  // Neither the refusals nor a read such as inspect create the journal's database.
  EXPECT_FALSE(std::filesystem::exists(OperationStoreOpener{folder()}.database));
}

TEST_F(fusion_mechanical, FindsTheResultOfALostAnswer) {
  fusion.drops_the_connection_on("mechanical");
  EXPECT_HAS(post(new_design), "{'success': true, 'error': null, 'durability': {'phase': 'succeeded'}}");
  EXPECT_HAS(post(new_design), "{'success': true, 'replayed': true}");
  EXPECT_EQ(designs_made(), 1);
}

TEST_F(fusion_mechanical, RunsOnceForManyWhoAskAtOnce) {
  std::vector<std::future<Json>> callers;
  for (int i = 0; i < 8; ++i)
    callers.push_back(std::async(std::launch::async, [&] {
      status(new_design);
      return post(new_design);
    }));
  int first_hand = 0;
  for (auto& caller : callers) {
    const Json reply = caller.get();
    // Adds 1 for a success that isn't marked as a replay, so eight callers must come to 1 in all.
    first_hand += reply["success"].is_true() && !reply.contains("replayed");
  }
  EXPECT_EQ(first_hand, 1);
  EXPECT_EQ(fusion.asked("addin", "mechanical").size(), 1u);
  EXPECT_EQ(designs_made(), 1);
}

TEST_F(fusion_mechanical, ACommandThatArrivesAfterItWasGivenUpDoesNotRun) {
  fault("{'where': 'addin', 'command': 'mechanical', 'kind': 'refuse', 'times': 1}");
  EXPECT_HAS(post(new_design), "{'nativeExecutionStarted': false, 'durability': {'phase': 'not_executed'}}");
  // Another write passes before the late command arrives. It has no name, so it doesn't count as a
  // "Case".
  post(write_of("sweeps", "{'op': 'new_design'}"));

  HandlerContext context = program.context();
  // Sends the arguments of the refused command past the program, as if they had been under way all
  // the time. The dispatch is taken by then, so the add-in must not start.
  EXPECT_HAS(addin_post(context, "mechanical", fusion.asked("addin", "mechanical").at(0)["args"], 600),
             "{'nativeExecutionStarted': false, 'result': {'errorCode': 'dispatch_taken'}}");
  const Json again = post(new_design);
  EXPECT_HAS(again, "{'success': false, 'replayed': true}");
  EXPECT_TRUE(contains(again["_hint"].as_text(), "with a new operationId")) << again;
  EXPECT_EQ(designs_made(), 0);
}

TEST_F(fusion_mechanical, AWriteThatOutlastsItsRequestIsRecordedLater) {
  const Json request = write_that_hangs();
  EXPECT_HAS(post(request), "{'errorCode': 'operation_in_progress', 'phase': 'executing', 'outcome': 'pending'}");
  EXPECT_HAS(post(request), "{'errorCode': 'operation_in_progress'}");
  EXPECT_HAS(status(request), "{'state': 'running'}");
  let_go();
  wait_until([&] { return status(request)["state"] != Json("running"); });
  EXPECT_HAS(post(request), "{'success': true, 'replayed': true}");
  EXPECT_FALSE(has_dispatch_files());
}

TEST_F(fusion_mechanical, TheNextProgramRecordsWhatAKilledOneBegan) {
  const Json request = write_that_hangs();
  // A claim on disk means that the add-in has begun. Killed before that, the program would leave a
  // write that the next one fences, as in the test below.
  kill_program_during(request, [&] { return has_dispatch_files(); });
  EXPECT_HAS(status(request), "{'state': 'running', 'phase': 'executing'}");
  let_go();
  // Posts again while the write is pending; the count below shows that none of these posts became
  // a command of its own.
  wait_until([&] { return post(request)["success"].is_true(); });
  EXPECT_EQ(fusion.asked("addin", "mechanical").size(), 2u);  // the design, and this
}

TEST_F(fusion_mechanical, TheNextProgramFencesWhatAKilledOneNeverHandedOver) {
  fusion.is_silent_on("mechanical");
  // The command reached the add-in's side but was never taken up, so the next program can fence it
  // and report it as failed.
  kill_program_during(new_design, [&] { return !fusion.asked("addin", "mechanical").empty(); });
  EXPECT_HAS(status(new_design), "{'state': 'failed', 'result': {'errorCode': 'request_expired_before_execution'}}");
  EXPECT_EQ(designs_made(), 0);
}

TEST_F(fusion_mechanical, AWriteThatFusionDiedInStaysUnknown) {
  const Json request = write_that_hangs();
  auto posted = std::async(std::launch::async, [&] { return post(request); });
  // Fusion must die after the write was claimed, or its outcome wouldn't be unknown.
  wait_until([&] { return has_dispatch_files(); });
  fusion.control("kill_fusion");
  EXPECT_HAS(posted.get(), "{'success': false, 'outcome': 'pending'}");
  EXPECT_HAS(status(request), "{'state': 'interrupted', 'outcome': 'unknown', 'currentSessionId': null}");
  const Json closed = program.run("fusion_mech_capabilities");
  EXPECT_HAS(closed,
             "{'success': true, 'sessionId': null, 'transactions': {'typedModelOperations': {'verified': false}}}");
  EXPECT_TRUE(closed.contains("_hint"));

  fusion.control("start_fusion", value_of("{'start_seconds': 1, 'wait': 600}"));
  // The restarted Fusion has another session, so the old request is turned away, but the design
  // recorded earlier can still be looked up as history.
  EXPECT_HAS(post(request), "{'errorCode': 'session_mismatch'}");
  EXPECT_HAS(status(new_design), "{'state': 'succeeded', 'historical': true}");
}

}  // namespace
