// The text files that ngspice writes, as signals with no more points than asked for.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/simulation/spice_analysis.h"
#include "core/base/json.h"

/// Rows of numbers below one line of names.
struct ResultTable {
  std::vector<std::string> names;  // of the columns
  std::vector<std::vector<double>> rows;

  std::vector<double> column_values(std::size_t column, const std::vector<std::size_t>& kept_rows) const;
};
ResultTable read_result_table(std::string_view text);

/// The rows to keep: the first, the last, turning points and some between, at most `most`; below 3 all of them.
std::vector<std::size_t> decimate_points(const ResultTable& table, const std::vector<std::size_t>& y_columns,
                                         std::size_t most);

struct RunSignals {
  Json signals = Json::array();
  std::size_t points = 0;
};
/// Nothing when the table lacks a column. `step` is the run's label.
std::optional<RunSignals> signals_of_run(const ResultTable& table, const Analysis& analysis,
                                         const std::vector<ProbeSpec>& probes, const std::optional<std::string>& step,
                                         std::size_t most_points);

/// {onoise, inoise, step}: the noise over all frequencies; null when the file doesn't tell.
Json noise_total(std::string_view text, const std::optional<std::string>& step);

/// What ngspice's log says went wrong: its first 8 lines of that kind.
std::vector<std::string> log_error_lines(std::string_view log);
/// Where ngspice says that it gave up on a run, or didn't set what a run was to change. It writes results all the same.
std::vector<std::string> log_spoiling_lines(std::string_view log);
