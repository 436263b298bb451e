/*
 * Checks the plan made for a library import: which stages are left given the state of Fusion and
 * the models asked for, how long they should take, and how the time is put into words. Each
 * planning test has a settings folder of its own, so measured times start out empty and the
 * typical ones apply until a test records others.
 */
#include "bridge/chains/import_plan.h"

#include <gtest/gtest.h>

#include "core/records/timings.h"
#include "tests/support/temporary_folder.h"

namespace {

Json json(const char* text) { return parse_json(text).value(); }

// Each name is followed by a blank, so the expected texts end in one too.
std::string stages_of(const Json& plan) {
  std::string text;
  for (const Json& stage : plan["plan"].items()) text += stage["stage"].as_text() + " ";
  return text;
}

}  // namespace

TEST(plan_library_import, ListsTheStagesThatAreLeft) {
  struct Case {
    const char* name;
    FusionFacts fusion;
    const char* args;
    const char* stages;
    double seconds, if_open;
    const char* end_of_summary;
  };
  const FusionFacts closed{true, false, false}, ready{true, true, true}, without_addin{true, true, false};
  // With three parts, 60 s for the launch, 3 × 60 s for the bind and 300 s for the proof make 540
  // s; the part without a model counts in the bind.
  const Case cases[] = {
      {"closed", closed, "{}", "launch prove ", 360, 300,
       "This will take about 6m. Had Fusion already been open, about 5m."},
      {"three models", closed, R"({"parts":[{"modelPath":"a"},{"modelPath":"b"},{}]})", "launch bind prove ", 540, 480,
       "open, about 8m."},
      {"one model", ready, R"({"parts":[],"stepPath":"a.step"})", "bind prove ", 360, 360, "This will take about 6m."},
      {"parts without models", ready, R"({"parts":[{},{}]})", "prove ", 300, 300, "about 5m."},
      {"no add-in", without_addin, "{}", "restart prove ", 360, 300, "open, about 5m."},
      {"not installed", {}, "{}", "install prove ", 1500, 1500, "This will take about 25m."},
  };
  const TemporaryFolder settings;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const Json plan = plan_library_import(settings.path(), c.fusion, json(c.args));
    EXPECT_EQ(stages_of(plan), c.stages);
    EXPECT_EQ(plan["estimatedSec"], Json(c.seconds));
    EXPECT_EQ(plan["estimatedSecIfAlreadyOpen"], Json(c.if_open));
    EXPECT_TRUE(plan["summary"].as_text().ends_with(c.end_of_summary)) << plan["summary"];
  }
}

TEST(plan_library_import, LearnsFromThisMachine) {
  const TemporaryFolder settings;
  timing_record(settings.path(), "stage:launch", 42.2);
  const FusionFacts closed{true, false, false};
  // One measurement is not enough; the second one below makes the launch count as measured.
  EXPECT_EQ(plan_library_import(settings.path(), closed, {})["plan"][0]["confidence"], Json("typical"));
  timing_record(settings.path(), "stage:launch", 42.2);
  timing_record(settings.path(), "stage:prove_per_part", 100);
  timing_record(settings.path(), "stage:prove_per_part", 100);
  const Json plan = plan_library_import(settings.path(), closed, {});
  EXPECT_EQ(plan["plan"][0]["estimatedSec"], Json(42.2));
  EXPECT_EQ(plan["plan"][1]["estimatedSec"], Json(100.0));
  EXPECT_EQ(plan["confidence"], Json("measured"));
}

TEST(format_duration, RoundsToSeconds) {
  // Rounding comes before splitting: 59.6 becomes 60 and so "1m", not "60s".
  const std::pair<double, const char*> cases[] = {
      {0, "0s"}, {59.4, "59s"}, {59.6, "1m"}, {125, "2m 05s"}, {365, "6m 05s"}};
  for (const auto& [seconds, text] : cases) EXPECT_EQ(format_duration(seconds), text);
}
