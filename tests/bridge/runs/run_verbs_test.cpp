// Background runs that somebody follows or cancels, and those whose program has ended.

#include <gtest/gtest.h>

#include "core/lifecycle/updates.h"
#include "core/records/process_marks.h"
#include "core/records/run_registry.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(cancel_run, AsksTheLatestRunToStop) {
  const Simulator desktop(Simulator::Fusion::closed);
  const TemporaryProgram program(desktop);
  EXPECT_EQ(program.run("fusion_cancel_run")["errorCode"], Json("no_run_in_flight"));
  EXPECT_EQ(program.run("fusion_prove_result")["errorCode"], Json("no_prove_run"));

  OsHost& host = *program.program()->host;
  // c3 started last, at 12, but is done. Of the two still running, b2 started at 9 and a1 at 5, so
  // b2 is the one to cancel.
  prove_runs_change(host, [](Json& runs) {
    runs = *parse_json(
        R"({"b2": {"stage": "prove", "stageLabel": "part 3", "startedAt": 9}, "a1": {"stage": "bind", "startedAt": 5},
            "c3": {"stage": "done", "startedAt": 12}})");
  });
  ASSERT_EQ(write_file(prove_last_path(host), R"({"runId": "b2"})"), "");
  const Json cancelled = program.run("cancel_run", Json::object({{"by", "alex"}}));
  EXPECT_EQ(cancelled["runId"], Json("b2")) << cancelled;
  // A second request without a name must neither erase "alex" nor wrap the stage label once more.
  program.run("cancel_run");
  const Json run = program.run("prove_result", Json::object({{"runId", "b2"}}));
  EXPECT_EQ(run["stageLabel"], Json("stopping at the next part boundary (part 3)"));
  EXPECT_EQ(run["cancelledBy"], Json("alex"));
  // Without a `runId` the run is taken from the file of the last proof, which names b2.
  EXPECT_TRUE(program.run("prove_result")["cancelRequested"].is_true());
  EXPECT_TRUE(program.run("cancel_run", Json::object({{"runId", "c3"}}))["alreadyFinished"].is_true());

  // b2 and a1 are unfinished and carry no mark of a living program, so both are closed; c3 is
  // finished and left alone. The second call finds nothing more to mark.
  EXPECT_EQ(mark_orphaned_runs(host), 2);
  EXPECT_EQ(prove_runs_load(host)["a1"]["errorCode"], Json("bridge_restarted_mid_run"));
  EXPECT_EQ(mark_orphaned_runs(host), 0);
}

TEST(mark_orphaned_runs, LeavesTheRunsOfAProgramOnAnotherPort) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  OsHost& host = *program.program()->host;
  const std::uint32_t other = host.fusion_pids().at(0);  // some process that lives, and then doesn't
  prove_runs_change(host, [&](Json& runs) {
    // The run belongs to the process in its mark. While that process lives the run is not orphaned
    // and Fusion counts as in use; once it is killed the same entry is marked.
    runs.set("run", Json::object({{"stage", "binding"}, {"program", process_mark(host, other)}}));
  });
  EXPECT_EQ(mark_orphaned_runs(host), 0);
  HandlerContext context = program.context();
  EXPECT_TRUE(why_fusion_is_in_use(context)) << "its scratch must stay";
  fusion.control("kill_fusion");
  EXPECT_EQ(mark_orphaned_runs(host), 1);
}
