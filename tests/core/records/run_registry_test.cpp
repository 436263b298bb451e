#include "core/records/run_registry.h"

#include <gtest/gtest.h>

#include "core/system/files.h"
#include "tests/support/own_folders.h"
#include "tests/support/temporary_program.h"

namespace {

Json run_at(const std::string& id, const char* stage) { return Json::object({{"runId", id}, {"stage", stage}}); }

TEST(run_registry, KeepsTheTwentyYoungestRunsInTheOrderOfTheirStart) {
  const OwnFolders folders;
  TemporaryProgram program;
  OsHost& host = *program.program()->host;
  for (int n = 1; n <= 20; ++n) prove_runs_upsert(host, std::to_string(n), run_at(std::to_string(n), "binding"));
  prove_runs_upsert(host, "1", run_at("1", "done"));
  EXPECT_EQ(read_json_file(prove_last_path(host)), run_at("1", "done"));

  prove_runs_upsert(host, "21", run_at("21", "binding"));
  const Json runs = prove_runs_load(host);
  ASSERT_EQ(runs.size(), 20u);
  EXPECT_EQ(runs.members().front().first, "2");
  EXPECT_EQ(runs.members().back().first, "21");
}

TEST(run_registry, ARunThatSavesItsProgressDoesNotWipeACancelRequest) {
  const OwnFolders folders;
  TemporaryProgram program;
  OsHost& host = *program.program()->host;
  prove_runs_upsert(host, "a", run_at("a", "binding"));
  EXPECT_EQ(prove_run_cancel(host, "a"), std::nullopt);

  program.run("cancel_run", Json::object({{"by", "Ada"}}));
  prove_runs_upsert(host, "a", run_at("a", "proving"));
  EXPECT_EQ(prove_run_cancel(host, "a"), "Ada");
  EXPECT_EQ(program.run("prove_result")["cancelRequested"], Json(true));
  EXPECT_EQ(prove_run_cancel(host, "b"), std::nullopt);
}

}  // namespace
