/*
 * Checks how recorded times become statistics and estimates, and that their files stay small.
 * Samples are kept under a key made of two names, such as `launch|cold`, and the estimates come
 * from them once there are enough; until then the caller's fallback is returned.
 */
#include "core/records/timings.h"

#include <gtest/gtest.h>

#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

TEST(timing_stats, PicksSamplesWithTiesToEven) {
  struct Case {
    const char* samples;
    const char* stats;
  };
  // What isn't a number is skipped, the rest is sorted. For 1 to 4 the middle lies at index 0.5 *
  // 3 = 1.5, a tie that goes to the even 2 and picks 3. For 10 and 12 it is 0.5, which goes to 0
  // and picks 10.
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

TEST(verb_time_record, KeepsTheListOfTimesShort) {
  const TemporaryFolder folder;
  const std::filesystem::path times = folder.path() / "verb-times.jsonl";
  // Three MiB of empty lines. One more record must cut the file below two MiB and still end with
  // the new line whole.
  ASSERT_EQ(write_file(times, std::string(3 << 20, '\n')), "");
  verb_time_record(folder.path(), "readiness", 1, true);
  EXPECT_LT(std::filesystem::file_size(times), 2u << 20);
  EXPECT_TRUE(read_file(times).text.ends_with("\"ok\":true}\n"));
}

TEST(timing_record, KeepsTheLastTenSamples) {
  const TemporaryFolder folder;
  EXPECT_EQ(timing_estimate_or(folder.path(), "open", 7), (std::pair<double, std::string>(7, "typical")));
  timing_record(folder.path(), "open", 8000);
  // One sample isn't enough to promise a time.
  EXPECT_FALSE(timing_eta_known(folder.path(), "open"));
  for (int i = 1; i <= 12; ++i) timing_record(folder.path(), "open", i + 0.04);
  EXPECT_EQ(timings_load(folder.path())["open|any"]["samples"].size(), 10u);
  // The ten samples left are 3.04 to 12.04. Their middle index 4.5 goes to 4, which is 7.04, given
  // as 7. The fallback is 7 too, so the word "measured" tells the two apart.
  EXPECT_EQ(timing_estimate_or(folder.path(), "open", 7), (std::pair<double, std::string>(7, "measured")));
}
