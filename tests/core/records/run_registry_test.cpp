/*
 * Runs the program's commands against its stored run records and checks what those records say
 * afterwards. Most tests save runs straight into the registry through `prove_runs_upsert` and then
 * read them back, either from the files or through commands such as `prove_result`. The registry
 * file and the separate file of the last run live on the host, so steps within a test build on one
 * another. Commands that name no run work on the latest one, which is why the order of the saves
 * matters.
 */
#include "core/records/run_registry.h"

#include <gtest/gtest.h>

#include "core/records/import_runs.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/own_folders.h"
#include "tests/support/temporary_program.h"

namespace {

Json run_at(const std::string& id, const char* stage) { return Json::object({{"runId", id}, {"stage", stage}}); }

// Saving run 1 again makes it the last run but leaves it at its old place in the registry. So run
// 21 pushes out run 1, though it was saved more recently than 2 to 20, and the list goes from 2 to
// 21.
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

// Run a is saved as done a second time after b has begun. Such a late save must not make a the
// latest again, or a question without a run id would get the finished run instead of b.
TEST(run_registry, ARunThatTidiesUpLeavesTheNextOneTheLatest) {
  const OwnFolders folders;
  TemporaryProgram program;
  OsHost& host = *program.program()->host;
  for (const char* stage : {"binding", "done"}) prove_runs_upsert(host, "a", run_at("a", stage));
  prove_runs_upsert(host, "b", run_at("b", "binding"));
  prove_runs_upsert(host, "a", run_at("a", "done"));
  EXPECT_EQ(program.run("prove_result")["runId"], Json("b"));
}

TEST(run_registry, ARunsPicturesBurdenNoOtherRun) {
  const OwnFolders folders;
  TemporaryProgram program;
  OsHost& host = *program.program()->host;
  // Each picture is 100,000 characters long, so a single one left in the registry would break the
  // limit of 1000 bytes checked below.
  const Json frame = Json::object({{"step", "symbol"}, {"thumbnailDataUrl", std::string(100'000, 'x')}, {"part", "R"}});
  const Json pictured = run_at("a", "done").merge(Json::object({{"evidence", Json::array({frame, frame})}}));
  const auto expect_pictures_apart = [&](const char* id) {
    // The first poll may find the pictures still in the registry, the second finds them wherever
    // the first has left them. Both must give the same evidence.
    for (int poll = 0; poll < 2; ++poll)
      EXPECT_TRUE(program.run("prove_result", Json::object({{"runId", id}}))["evidence"] == pictured["evidence"]);
    const Json polled = program.run("prove_result", Json::object({{"runId", id}, {"imagesAs", "paths"}}));
    EXPECT_EQ(json_text(polled["evidence"][1]), R"({"step":"symbol","part":"R"})")
        << "it was asked for without pictures";
    EXPECT_LT(read_file(prove_runs_path(host)).text.size(), 1000u);
  };
  // An older version of the program has kept them in the registry.
  ASSERT_EQ(write_file(prove_runs_path(host), json_text(Json::object({{"older", pictured}}))), "");
  expect_pictures_apart("older");
  prove_runs_upsert(host, "a", pictured);
  expect_pictures_apart("a");

  // Twenty newer runs push both pictured runs out of the registry, and their picture files must go
  // with them, or the temporary folder would grow without end.
  for (int n = 1; n <= 20; ++n) prove_runs_upsert(host, std::to_string(n), run_at("n", "done"));
  for (const auto& entry : std::filesystem::directory_iterator(host.temp_dir()))
    EXPECT_FALSE(path_text(entry.path().filename()).starts_with("fusion-prove-evidence"));
}

TEST(run_registry, AnImportEndsWithItsProgram) {
  const TemporaryProgram program;
  // Writes the record anew with the given mark and asks for the import's stage. The record says
  // "started" each time, so a different answer can only come from the mark.
  const auto stage = [&](const Json& mark) {
    eagle_import_record_write(program.settings_dir(), "a", Json::object({{"stage", "started"}, {"program", mark}}));
    return program.run("eagle_import_status")["stage"];
  };
  Json mark = own_program_mark(*program.program()->host);
  EXPECT_EQ(stage(mark), Json("started"));
  // The process id still matches here. Only the start time shows that the import belonged to a
  // process that has ended, since systems use ids again.
  mark.set("startedAt", 1);  // an earlier process of that id
  EXPECT_EQ(stage(mark), Json("failed"));
}

TEST(run_registry, ARunThatSavesItsProgressDoesNotWipeACancelRequest) {
  const OwnFolders folders;
  TemporaryProgram program;
  OsHost& host = *program.program()->host;
  prove_runs_upsert(host, "a", run_at("a", "binding"));
  EXPECT_EQ(prove_run_cancel(host, "a"), std::nullopt);

  // No run id is given, so the request goes to the latest run, a. The save that follows carries no
  // cancel request of its own, and the stored one must survive it.
  program.run("cancel_run", Json::object({{"by", "Ada"}}));
  prove_runs_upsert(host, "a", run_at("a", "proving"));
  EXPECT_EQ(prove_run_cancel(host, "a"), "Ada");
  EXPECT_EQ(program.run("prove_result")["cancelRequested"], Json(true));
  EXPECT_EQ(prove_run_cancel(host, "b"), std::nullopt);
}

TEST(run_registry, StartsAndStopsNothingThatItCantRecord) {
  const OwnFolders folders;
  TemporaryProgram program;
  OsHost& host = *program.program()->host;
  prove_runs_upsert(host, "a", run_at("a", "binding"));
  // The first save has to come before this, as there must be a registry file to protect.
  std::filesystem::permissions(prove_runs_path(host), std::filesystem::perms::owner_read);  // as good as a full disk

  const Json cancelled = program.run("cancel_run");
  EXPECT_EQ(cancelled["errorCode"], Json("write_failed")) << cancelled;
  const Json build = *parse_json(R"({"lbrPath": "parts.lbr", "parts": [{"package": "0603"}]})");
  const Json refused = program.run("build_library_3d", build);
  EXPECT_TRUE(refused["started"].is_false()) << refused;
  // The refused build must not have replaced the last run either.
  EXPECT_EQ(read_json_file(prove_last_path(host)), run_at("a", "binding"));
}

}  // namespace
