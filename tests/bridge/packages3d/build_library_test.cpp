// All parts of a library get their 3D packages, at once or in the background.

#include <atomic>

#include "bridge/packages3d/build_library.h"
#include "core/channels/addin_client.h"
#include "core/desktop/windows.h"
#include "core/editor_turn.h"
#include "core/records/run_registry.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "tests/bridge/packages3d/two_parts.h"
#include "tests/support/eventually.h"
#include "tests/support/fusion_documents.h"

namespace {

class BuildLibraryTest : public TwoParts {
 protected:
  // One row of the build's `parts`. The step path is passed on as given, so a test can name a file
  // that does not exist.
  Json part(const char* package, const std::string& step) const {
    return Json::object({{"package", package}, {"lbrPath", library}, {"modelPath", step}});
  }
  Json builds_in_flight() const { return read_json_file(program.settings_dir() / "builds_in_flight.json").value(); }
  /// A build's thread holds the program until it has ended.
  void wait_for_builds() const {
    // Gives up after 3000 rounds of 2 seconds without failing, so the checks that follow have to
    // show whether the build ended.
    for (int wait = 0; wait < 3000 && program.program().use_count() > holders_; ++wait) sleep_secs(2);
  }

 private:
  // Counted while the fixture is constructed, before a test can start a build. Taken later, it
  // would include the build's own hold and the wait would end at once.
  const long holders_ = program.program().use_count();
};

TEST_F(BuildLibraryTest, GoesOnPastFailedPartsAndAddsTheMissingOneLater) {
  open_changed_document(fusion, "mine");
  const std::string out = path_text(fusion.home() / "bound.lbr");
  // Three parts fail, each for its own reason: a STEP file that is missing, an empty path, and a
  // package the library does not have. Only the last can be bound. Its mark at (2, 0) counts as
  // aligned, which it would not by SO8's pad 1 at (-2, 2).
  const Json parts = Json::array({part("SO8", "missing.step"), part("SO8", ""), part("SO16", model("a")),
                                  part("R0603", model("b", R"({"mark":[2,0]})"))});
  const Json built = run("build_library_3d", {{"lbrPath", library}, {"outLbrPath", out}, {"parts", parts}},
                         R"({"async":false,"openWhenDone":false})");
  ASSERT_TRUE(built["success"].is_true()) << built;
  EXPECT_EQ(built["partsBound"].as_int(), 1);
  EXPECT_TRUE(contains(built["parts"][0]["error"].as_text(), "f3d saveAs"));
  EXPECT_TRUE(built["parts"][1]["error"].as_text().ends_with("all required"));
  EXPECT_TRUE(built["parts"][2]["error"].as_text().starts_with("no package SO16 in "));
  EXPECT_EQ(built["parts"][3]["pin1"]["status"].as_text(), "aligned") << "by the pad of its own footprint";
  EXPECT_TRUE(built["opened"].is_null());
  EXPECT_EQ(built["screenshots"].size(), 4u);
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "mine"}));
  EXPECT_EQ(prefs_get(program.settings_dir(), "bridgeDocs"), Json::array()) << "ours is saved and closed";

  // The first attempt fails.
  fusion.control("fault", *parse_json(R"({"where":"fusion","command":"save","kind":"error","times":1})"));
  // The output file exists now and the build adds to it. R/10K's link from the first build must
  // survive, which it would not if the output were copied from lbrPath again.
  const Json added = run("build_library_3d",
                         {{"lbrPath", library}, {"outLbrPath", out}, {"parts", Json::array({part("SO8", model("a"))})}},
                         R"({"async":false,"capture":false})");
  EXPECT_TRUE(added["opened"].is_true()) << added;
  EXPECT_TRUE(added["screenshots"].empty());
  EXPECT_EQ(urn_in(out, "LM358"), added["parts"][0]["wip_urn"].as_text());
  EXPECT_EQ(urn_in(out, "R/10K"), built["parts"][3]["wip_urn"].as_text());
  EXPECT_EQ(read_file(library).text, kTwoParts);
}

TEST_F(BuildLibraryTest, CountsNothingAsBoundInAFileThatIsNoLibrary) {
  const std::string out = path_text(fusion.home() / "empty.lbr");
  // An output file that exists is taken as it is, so the mint succeeds and only writing the link
  // fails. The reply still lists the binding that was minted, but must report an error.
  ASSERT_EQ(write_file(out, ""), "");
  const Json built = run("build_library_3d",
                         {{"lbrPath", library}, {"outLbrPath", out}, {"parts", Json::array({part("SO8", model("a"))})}},
                         R"({"async":false,"capture":false})");
  EXPECT_TRUE(built["error"].as_text().starts_with("binding injection failed: ")) << built;
  EXPECT_EQ(built["bindings"].size(), 1u);
}

TEST_F(BuildLibraryTest, RunsInTheBackgroundUnderARunId) {
  // An entry of another library stands in for a second build. The build may add and remove only
  // its own entry, so this one must be there unchanged at the end.
  ASSERT_EQ(write_file(program.settings_dir() / "builds_in_flight.json", R"({"other.lbr":1})"), "");
  const Json parts = Json::array({part("SO8", model("a")), part("R0603", model("b"))});
  const Json started = run("build_library_3d", {{"lbrPath", library}, {"parts", parts}}, R"({"capture":false})");
  EXPECT_EQ(started["status"].as_text(), "started") << started;
  EXPECT_TRUE(builds_in_flight().contains(library));
  // The run's record and the library are complete only once the build's thread has let go of the
  // program.
  wait_for_builds();

  EXPECT_EQ(json_text(builds_in_flight()), R"({"other.lbr":1})");
  const Json record = prove_runs_load(*program.program()->host)[started["runId"].as_text()];
  EXPECT_EQ(record["stage"].as_text(), "done");
  EXPECT_EQ(record["partsDone"].as_int(), 2);
  // The parts are kept both in the record and in its result, and the two have to agree.
  EXPECT_EQ(record["parts"], record["result"]["parts"]);
  EXPECT_EQ(urn_in(library, "R/10K"), record["parts"][1]["wip_urn"].as_text());
  EXPECT_EQ(timings_load(program.settings_dir())["mint.part|any"]["samples"].size(), 1u);
  // Takes the first banner with exactly this title, which carries the library's name and the
  // part's place in the build, or null if none was shown.
  const Json banner = [&] {
    for (const Json& asked : fusion.asked("addin", "activity_banner"))
      if (asked["args"]["title"].as_text() == "parts: binding 3D, part 1 of 2") return asked["args"];
    return Json();
  }();
  EXPECT_EQ(banner["percent"].as_double(), 20) << banner;
  EXPECT_EQ(banner["etaSec"].as_double(), 180);
}

TEST_F(BuildLibraryTest, InTheBackgroundItIsCancelledByItsRunId) {
  const Json parts = Json::array({part("SO8", model("a")), part("R0603", model("b"))});
  std::optional<EditorTurn> turn(std::in_place);  // the first part can't end before the request is in
  const Json started = run("build_library_3d", {{"lbrPath", library}, {"parts", parts}}, R"({"capture":false})");
  EXPECT_TRUE(run("cancel_run", {{"runId", started["runId"]}})["cancelRequested"].is_true());
  // The turn has to be given back before the wait: the build needs it to go on, and waiting while
  // holding it would use up all the rounds.
  turn.reset();
  wait_for_builds();
  const Json record = run("prove_result", {{"runId", started["runId"]}});
  EXPECT_EQ(record["stage"], Json("cancelled")) << record;
  // The second part must not be bound after the request.
  EXPECT_EQ(urn_in(library, "R/10K"), "");
}

TEST_F(BuildLibraryTest, BindsWhatWasMintedBeforeACancel) {
  HandlerContext context = program.context();
  const Json args = Json::object({{"lbrPath", library},
                                  {"parts", Json::array({part("SO8", model("a")), part("R0603", model("b"))})},
                                  {"capture", false},
                                  {"_cancelKey", "run"}});
  // The worker runs on this thread and the callback asks for the cancel at the first progress
  // report, so the moment does not depend on timing. The part already minted is finished and
  // linked; the second never appears among the parts.
  const Json built = build_library_3d_worker(context, args, [&](const Json&, std::size_t, std::size_t) {
    prove_runs_upsert(context.host(), "run", Json::object({{"cancelRequested", true}}));
  });
  EXPECT_TRUE(built["cancelled"].is_true()) << built;
  EXPECT_EQ(built["parts"].size(), 1u);
  EXPECT_NE(urn_in(library, "LM358"), "");
}

TEST_F(BuildLibraryTest, TellsTheChainThatWaitsForItHowFarItIs) {
  HandlerContext context = program.context();
  // The record belongs to the chain and exists before the build starts. Given its name as
  // _cancelKey, the build writes its progress there: the label is the stage with the part and its
  // place added.
  prove_runs_upsert(context.host(), "chain", Json::object({{"stage", "binding 3D"}}));
  const Json parts = Json::array({part("SO8", model("a"))});
  handle_build_library_3d_start(
      Json::object({{"lbrPath", library}, {"parts", parts}, {"async", false}, {"_cancelKey", "chain"}}), context);
  const Json record = prove_runs_load(context.host())["chain"];
  EXPECT_EQ(record["stageLabel"], Json("binding 3D: SO8 (1 of 1)")) << record;
}

TEST_F(BuildLibraryTest, GivesTheUsersTabBackBetweenItsSteps) {
  open_changed_document(fusion, "his");
  HandlerContext context = program.context();
  fusion.control("user", Json::object({{"works_on", true}, {"focus", *fusion_windows(context).main}}));
  // Atomic because the build runs in the background and its thread does the counting.
  std::atomic<int> steps = 0, away = 0;
  // Wraps the commands sent to the add-in: each is sent first, then the document in front is
  // looked at.
  program.program()->gates.around = [&](HandlerContext& own, const std::string& command, const Json&,
                                        const std::function<Json()>& send) {
    Json answer = send();
    if (command != "run_modeling_script") return answer;  // the editor's own steps need the library in front
    ++steps;
    // This question passes through the same wrapper, but returns early there because it is no
    // modeling script, so it does not ask again without end.
    if (addin_post(own, "get_app_state", Json::object(), 60)["data"]["activeDocument"] != Json("his")) ++away;
    return answer;
  };
  const Json parts = Json::array({part("SO8", model("chip"))});
  const Json started = run("build_library_3d", {{"lbrPath", library}, {"parts", parts}});
  const auto record = [&] { return program.run("prove_result", Json::object({{"runId", started["runId"]}})); };
  EXPECT_TRUE(eventually([&] { return record()["stage"] == Json("done"); })) << record();
  // The wrapper refers to `steps` and `away`, which end with this test, so it is taken off before
  // they do.
  program.program()->gates.around = nullptr;
  // Without this, a build that sent no modeling step would pass the next check without proving
  // anything.
  EXPECT_GT(steps, 1);
  EXPECT_EQ(away, 0);
  EXPECT_EQ(program.run("get_app_state")["data"]["activeDocument"], Json("his"));
}

}  // namespace
