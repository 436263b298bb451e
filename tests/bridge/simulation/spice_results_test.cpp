/*
 * Checks how a simulator's text tables become results: rows are read, thinned for drawing, and
 * turned into signals with units. The signal test feeds a table from read_result_table on to
 * signals_of_run, while the thinning tests fill their rows by hand. Signals and noise totals are
 * compared as JSON text, so the order of members counts too.
 */
#include "bridge/simulation/spice_results.h"

#include <gtest/gtest.h>

#include <algorithm>

TEST(read_result_table, DropsRowsThatAreNotWhole) {
  // Four lines follow the header and three rows are expected: the lone 1 is too short for two
  // columns, while a nan costs no row.
  const ResultTable table = read_result_table("\n time v(a)\n 0 1\n 1\n 2 x 3\n 3 nan\n");
  EXPECT_EQ(table.names, (std::vector<std::string>{"time", "v(a)"}));
  EXPECT_EQ(table.rows.size(), 3u);
}

TEST(decimate_points, KeepsEndsAndTurningPoints) {
  ResultTable table;
  // The values climb to 5 in row 5 and fall again, so rows 0, 5 and 9 draw the same line with
  // fewer points than the 5 allowed.
  for (const double y : {0, 1, 2, 3, 4, 5, 4, 3, 2, 1}) table.rows.push_back({0, y});
  EXPECT_EQ(decimate_points(table, {1}, 5), (std::vector<std::size_t>{0, 5, 9}));
  EXPECT_EQ(decimate_points(table, {1}, 2).size(), 10u);
  EXPECT_EQ(decimate_points(table, {1}, 10).size(), 10u);
}

TEST(decimate_points, ShowsAllOfASignalThatTurnsTooOften) {
  ResultTable noisy;  // a signal that stays at 5, and one that goes up and down all the time, with a peak in row 617
  for (int i = 0; i < 1000; ++i) noisy.rows.push_back({0, 5, i == 617 ? 9.0 : i % 2});
  const std::vector<std::size_t> kept = decimate_points(noisy, {1, 2}, 22);
  EXPECT_LE(kept.size(), 22u);
  EXPECT_EQ(kept.front(), 0u);
  EXPECT_EQ(kept.back(), 999u);
  EXPECT_EQ(std::ranges::count(kept, 617), 1);
  // Limits the gaps, so that the picks can't all be spent on the first turns of the signal.
  for (std::size_t i = 1; i < kept.size(); ++i) EXPECT_LE(kept[i] - kept[i - 1], 100u);
  // Three points go to the ends and the middle; the peak in row 617 is given up.
  EXPECT_EQ(decimate_points(noisy, {1, 2}, 3), (std::vector<std::size_t>{0, 500, 999}));
}

TEST(signals_of_run, GivesUnitsAndPhase) {
  const ResultTable table = read_result_table("f a b\n1 2 3.141592653589793\n");
  const std::vector<ProbeSpec> probe = {{"I(V1)", "i(v1)"}};
  const auto signals = [&](const char* kind, const std::vector<ProbeSpec>& probes) {
    const auto run = signals_of_run(table, {"", kind}, probes, "R1 = 5", 200);
    return run ? json_text(run->signals) : "too few columns";
  };
  // For ac a probe takes two columns, here 2 dB and pi radians, which become 180 degrees. Two
  // probes would need five columns with x, and there are three.
  EXPECT_EQ(signals("ac", probe),
            R"j([{"signal":"I(V1)","x":[1.0],"y":[2.0],"xUnit":"Hz","yUnit":"dB","phase":[180.0],"step":"R1 = 5"}])j");
  EXPECT_EQ(signals("tran", probe),
            R"j([{"signal":"I(V1)","x":[1.0],"y":[2.0],"xUnit":"s","yUnit":"A","step":"R1 = 5"}])j");
  EXPECT_EQ(signals("ac", {probe[0], probe[0]}), "too few columns");
}

TEST(noise_total, IsTheLastLinesLastTwoNumbers) {
  EXPECT_EQ(json_text(noise_total("scale o i\n 1 1 2\n", {})), R"({"onoise":1.0,"inoise":2.0})");
  EXPECT_EQ(json_text(noise_total("o\n 1\n", "T = 5")), "null");
}
