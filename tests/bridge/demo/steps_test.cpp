// Single steps of the step-list tour against an add-in that answers what a test says.

#include "bridge/demo/steps.h"

#include <gtest/gtest.h>

#include <map>

#include "bridge/demo/demo_registry.h"
#include "core/base/text.h"
#include "core/system/clock.h"
#include "tests/support/temporary_program.h"

namespace {

// Runs one step at a time with no engine around it. State, warnings and highlights stay in the run
// between two calls of work(), so later calls in a test build on earlier ones.
class DemoStepWorks : public testing::Test {
 protected:
  DemoStepWorks() {
    run_clock_at(1000, now_secs());
    demo_registry_insert(run.demo_id, Json::object());
    run.context.send_addin_commands_with([this](std::string_view command, const Json& args) {
      // Keeps only the latest arguments of a command. A command that is absent was never sent,
      // which is what the contains() checks rely on.
      asked[std::string(command)] = args;
      // Looked up at the time of the call, so a test can add an answer between two steps. A
      // command without one fails with the error "no", the word that turns up in the expected
      // warnings.
      const auto answer = answers.find(std::string(command));
      return parse_json(answer == answers.end() ? R"({"success": false, "error": "no"})" : answer->second).value();
    });
  }

  DemoStepEnd work(const char* id) { return demo_step_work(run, {id, id}); }

  const TemporaryProgram program;
  std::map<std::string, std::string> answers = {{"get_app_state", R"({"success": true})"}};
  std::map<std::string, Json> asked;
  DemoRun run = {.context = program.context(), .demo_id = "tour-test", .options = {}, .plan = {}};
};

}  // namespace

TEST_F(DemoStepWorks, ADesignThatNeverOpensHasNoViews) {
  run.options.query = "demo";
  // A design that doesn't open is no error that would end the tour. It is recorded as a failed
  // step and a warning, and the schematic step then gives up without asking the add-in.
  EXPECT_FALSE(work("open-design").error);
  EXPECT_FALSE(work("schematic").worked);
  EXPECT_EQ(run.recorded("failedSteps"), Json::array({"open-design", "schematic"}));
  EXPECT_EQ(run.recorded("warnings"), Json::array({"open-design: \"no\""}));
  EXPECT_FALSE(asked.contains("show_schematic"));
}

TEST_F(DemoStepWorks, ProjectsAreFoundInTheirHubs) {
  // The hubs hold 3, 0 and 4 projects, which makes 7. The names stop after six, so "g" is counted
  // but not listed, and a project without a name is given as its JSON text.
  answers["list_cloud_projects"] = R"({"success": true, "data": {"projects": [], "hubs": [
      {"projects": [{"name": "a"}, {"id": 2}, {"name": "c"}]}, {},
      {"projects": [{"name": "d"}, {"name": "e"}, {"name": "f"}, {"name": "g"}]}]}})";
  work("datahub");
  EXPECT_EQ(run.recorded("highlights")["datahub"],
            parse_json(R"({"projects": 7, "names": ["a", "{\"id\":2}", "c", "d", "e", "f"]})"));
}

TEST_F(DemoStepWorks, ADesignOfTheUsersInFrontIsNotExported) {
  answers["export_step"] = R"({"success": true})";
  work("exports");
  // Now there is a board, but show_3d_board still fails. The export must not go ahead, since
  // another document may be in front, although export_step itself would succeed.
  run.state.board = "a1";
  work("exports");
  EXPECT_FALSE(asked.contains("export_step"));
  EXPECT_EQ(run.recorded("warnings"), Json::array({"exports: there is no design to export", "exports: \"no\""}));

  answers["show_3d_board"] = R"({"success": true})";
  work("exports");
  EXPECT_EQ(asked["show_3d_board"]["documentName"], Json("a1"));
  // Even after the board was brought to the front, the export names its document.
  EXPECT_EQ(asked["export_step"]["documentName"], Json("a1"));
  EXPECT_EQ(run.recorded("highlights")["exports"]["formats"], Json::array({"STEP"}));
}

TEST_F(DemoStepWorks, ExportsStayInTheirFolder) {
  // A name that would climb two folders up if it were used in a path as it stands.
  run.state.deviceset = "../../Case";
  run.state.board = "a1";
  answers["show_3d_board"] = R"({"success": true})";
  work("exports");
  EXPECT_EQ(run.recorded("warnings"), Json::array({"export_step: \"no\"", "export_stl: \"no\""}));
  // With both formats failing there is nothing to boast of, so no highlights are written at all.
  EXPECT_TRUE(run.recorded("highlights").is_null());

  answers["export_stl"] = R"({"success": true})";
  work("exports");
  const Json exports = run.recorded("highlights")["exports"];
  EXPECT_EQ(exports["formats"], Json::array({"STL"}));
  // The file has to lie directly in the reported folder. Had the dots or slashes of the name
  // survived as parts of the path, the parent would be another one.
  EXPECT_EQ(std::filesystem::path(asked["export_stl"]["outputPath"].as_text()).parent_path(), exports["dir"].as_text());
}
