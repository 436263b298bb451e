#include "core/records/timings.h"

#include <gtest/gtest.h>

#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

TEST(timing_stats, PicksSamplesWithTiesToEven) {
  struct Case {
    const char* samples;
    const char* stats;
  };
  const Case cases[] = {
      {R"([12, "x", null, 10])", R"({"p50":10.0,"p90":12.0,"count":2})"},
      {"[1, 2, 3, 4]", R"({"p50":3.0,"p90":4.0,"count":4})"},
      {"[]", R"({"p50":null,"p90":null,"count":0})"},
  };
  for (const Case& c : cases) {
    Json book = Json::object({{"launch|cold", Json::object({{"samples", *parse_json(c.samples)}})}});
    EXPECT_EQ(json_text(timing_stats(book, "launch", "cold")), c.stats);
  }
}

TEST(launch_progress, CreepsOnWhenALaunchTakesLonger) {
  const Json stats = *parse_json(R"({"p50":100,"count":3})");
  const Json half = launch_progress(stats, 1000, 1050, "x");
  EXPECT_EQ(
      json_text(half),
      R"({"phase":"launch","stepLabel":"x","percent":40,"elapsedSec":50,"estimatedSec":100,"etaSec":50,"confidence":"measured","startKind":"cold","overdue":false})");
  const Json late = launch_progress(stats, 1000, 1250, "x");
  EXPECT_EQ(late["percent"], Json(89));
  EXPECT_EQ(late["estimatedSec"], Json(313));
  EXPECT_EQ(late["etaSec"], Json(63));
  EXPECT_EQ(late["confidence"], Json("unknown"));
  EXPECT_EQ(launch_progress(Json(), 1000, 900, "x")["etaSec"], Json(150)) << "a clock that went backwards";
}

TEST(verb_time_record, KeepsTheListOfTimesShort) {
  const TemporaryFolder folder;
  const std::filesystem::path times = folder.path() / "verb-times.jsonl";
  ASSERT_EQ(write_file(times, std::string(3 << 20, '\n')), "");
  verb_time_record(folder.path(), "readiness", 1, true);
  EXPECT_LT(std::filesystem::file_size(times), 2u << 20);
  EXPECT_TRUE(read_file(times).text.ends_with("\"ok\":true}\n"));
}

TEST(timing_record, KeepsTheLastTenSamples) {
  const TemporaryFolder folder;
  EXPECT_EQ(timing_estimate_or(folder.path(), "open", 7), (std::pair<double, std::string>(7, "typical")));
  timing_record(folder.path(), "open", 8000);
  EXPECT_FALSE(timing_eta_known(folder.path(), "open"));
  for (int i = 1; i <= 12; ++i) timing_record(folder.path(), "open", i + 0.04);
  EXPECT_EQ(timings_load(folder.path())["open|any"]["samples"].size(), 10u);
  EXPECT_EQ(timing_estimate_or(folder.path(), "open", 7), (std::pair<double, std::string>(7, "measured")));
}
