/*
 * Turns the text that ngspice writes into JSON signals small enough to send. read_result_table
 * parses a table into equally long rows. signals_of_run then finds each signal's column, lets
 * decimate_points choose one set of rows for all signals, and copies those rows out with their
 * units. The totals of a noise analysis and the telling lines of a log are read from their own
 * texts, apart from the tables.
 */
#include "bridge/simulation/spice_results.h"

#include <algorithm>
#include <numbers>
#include <numeric>
#include <set>

#include "core/base/numbers.h"
#include "core/base/text.h"

namespace {

constexpr double kDegreesPerRadian = 180 / std::numbers::pi;

// Words that are no numbers are dropped without a word, so the result can be shorter than the
// line. read_result_table notices this by the count.
std::vector<double> numbers_of(std::string_view line) {
  std::vector<double> numbers;
  for (const std::string& word : split_words(line))
    if (const auto number = parse_float(word)) numbers.push_back(*number);
  return numbers;
}

// Needs a row on both sides, so the caller leaves out the first and the last. On a plateau the
// first row counts and the later ones don't: in 1, 3, 3, 2 it is the first 3. A flat signal has no
// turns.
bool turns_at(const ResultTable& table, std::size_t column, std::size_t row) {
  const double before = table.rows[row - 1][column], at = table.rows[row][column], after = table.rows[row + 1][column];
  return (at > before && at >= after) || (at < before && at <= after);
}

/// The lowest and the highest of some rows in one column.
struct Swing {
  std::size_t low, high;
  double size;
};

// Looks at rows from `first` up to but without `end`; `first` itself must exist. Among equal
// values the earliest row wins.
Swing swing_of(const ResultTable& table, std::size_t column, std::size_t first, std::size_t end) {
  const auto value = [&](std::size_t row) { return table.rows[row][column]; };
  std::size_t low = first, high = first;
  for (std::size_t row = first; row < end; ++row) {
    if (value(row) < value(low)) low = row;
    if (value(row) > value(high)) high = row;
  }
  return {low, high, value(high) - value(low)};
}

/// For signals that turn more often than there are points: the ends, and from each stretch in between the lowest and
/// the highest row of the signal that uses most of its range there. So the outline shows from beginning to end.
std::set<std::size_t> outline_rows(const ResultTable& table, const std::vector<std::size_t>& columns,
                                   std::size_t most) {
  // Two rows are set aside for the ends and each stretch gives at most two, so the result never
  // exceeds `most`: 1000 allows 499 stretches, which is 2 + 998 rows. With 3 there are no
  // stretches and the ends alone remain.
  const std::size_t count = table.rows.size(), stretches = (most - 2) / 2;
  std::vector<double> ranges;
  for (const std::size_t column : columns) ranges.push_back(swing_of(table, column, 0, count).size);
  std::set<std::size_t> kept = {0, count - 1};
  for (std::size_t stretch = 0; stretch < stretches; ++stretch) {
    // Multiplying before dividing makes the stretches meet without gaps: 10 rows in 3 stretches
    // are 0 to 2, 3 to 5 and 6 to 9.
    const std::size_t first = count * stretch / stretches, end = count * (stretch + 1) / stretches;
    // If no signal moves in this stretch, its first row is kept.
    Swing widest{first, first, 0};
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const Swing swing = swing_of(table, columns[i], first, end);
      // Each swing is measured against the signal's own full range, so that one of millivolts can
      // win over one of volts. Constant signals are passed over, which also avoids a division by
      // zero.
      if (ranges[i] > 0 && swing.size / ranges[i] > widest.size)
        widest = {swing.low, swing.high, swing.size / ranges[i]};
    }
    kept.insert({widest.low, widest.high});
  }
  return kept;
}

/// The first eight lines that hold one of the texts.
std::vector<std::string> log_lines_with(std::string_view log, std::initializer_list<std::string_view> texts) {
  std::vector<std::string> lines;
  for (const std::string& line : split_lines(log)) {
    const std::string lowered = lower(line);
    // The search runs on the lowered line, so the texts must be given in lower case; the line
    // itself is returned as it was written.
    if (lines.size() < 8 && std::ranges::any_of(texts, [&](std::string_view text) { return contains(lowered, text); }))
      lines.push_back(line);
  }
  return lines;
}

/// Where the probes' values stand: behind the scale, for AC with the phase after each.
std::vector<std::size_t> value_columns(const Analysis& analysis, std::size_t probes) {
  std::vector<std::size_t> columns;
  // Two probes stand in columns 1 and 3 for AC, with their phases in 2 and 4, and in columns 1 and
  // 2 otherwise.
  for (std::size_t i = 0; i < probes; ++i) columns.push_back(analysis.is_ac() ? 2 * i + 1 : i + 1);
  return columns;
}

struct Units {
  const char *x, *y;
};

Units units_of(const std::string& kind) {
  if (kind == "ac") return {"Hz", "dB"};
  if (kind == "noise") return {"Hz", "V/rtHz"};
  if (kind == "tran") return {"s", "V"};
  if (kind == "tf") return {"", ""};
  return {kind == "dc" ? "V" : "", "V"};
}

}  // namespace

std::vector<double> ResultTable::column_values(std::size_t column, const std::vector<std::size_t>& kept_rows) const {
  std::vector<double> values;
  values.reserve(kept_rows.size());
  for (const std::size_t row : kept_rows) values.push_back(rows[row][column]);
  return values;
}

ResultTable read_result_table(std::string_view text) {
  ResultTable table;
  while (!text.empty()) {
    // The last line may lack a newline; find then gives npos, and the minimum makes the line end
    // with the text. The minimum two lines on keeps remove_prefix within the text.
    const std::size_t end = std::min(text.find('\n'), text.size());
    const std::string_view line = trim(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
    if (line.empty()) continue;
    // The first line that isn't blank holds the names.
    if (table.names.empty()) {
      table.names = split_words(line);
      continue;
    }
    std::vector<double> row = numbers_of(line);
    // A line cut short or holding something other than numbers is left out. So every row has a
    // value for every name, and a column checked against `names` can be read in all rows.
    if (row.size() == table.names.size()) table.rows.push_back(std::move(row));
  }
  return table;
}

std::vector<std::size_t> decimate_points(const ResultTable& table, const std::vector<std::size_t>& y_columns,
                                         std::size_t most) {
  const std::size_t count = table.rows.size();
  std::vector<std::size_t> all(count);
  std::iota(all.begin(), all.end(), 0);
  // An empty table returns here too, before `count - 1` below could wrap around.
  if (count <= most || most < 3) return all;

  std::set<std::size_t> kept = {0, count - 1};
  for (const std::size_t column : y_columns)
    for (std::size_t row = 1; row + 1 < count; ++row)
      if (turns_at(table, column, row)) kept.insert(row);

  // The turning points alone may be more than allowed; then they are given up for the outline.
  if (kept.size() > most) kept = outline_rows(table, y_columns, most);

  // The room that is left goes to rows at even distances.
  const std::size_t pieces = std::max<std::size_t>(most - kept.size(), 2);
  // Rounded up, so that the even rows fit in the room: with 1000 rows, 40 kept and 100 allowed, 60
  // pieces give a stride of 17. The minimum of 2 pieces avoids dividing by zero when no room is
  // left; the loop then adds nothing.
  const std::size_t stride = (count + pieces - 1) / pieces;
  for (std::size_t row = 0; row < count && kept.size() < most; row += stride) kept.insert(row);
  // The set gives the rows in ascending order and without duplicates, so the points stay in the
  // table's order.
  return {kept.begin(), kept.end()};
}

std::optional<RunSignals> signals_of_run(const ResultTable& table, const Analysis& analysis,
                                         const std::vector<ProbeSpec>& probes, const std::optional<std::string>& step,
                                         std::size_t most_points) {
  std::vector<std::string> labels;
  if (analysis.is_noise()) {
    // The order must be that of the table's columns, since value_columns goes by position.
    labels = {"onoise", "inoise"};
  } else if (analysis.is_transfer()) {
    labels.assign(table.names.begin() + 1, table.names.end());
  } else {
    for (const ProbeSpec& probe : probes) labels.push_back(probe.label);
  }
  const std::vector<std::size_t> columns = value_columns(analysis, labels.size());
  // The last value column is the highest, so checking it covers the others; for AC the phase
  // behind it must exist as well. Two AC probes need 5 names: the scale and two pairs.
  if (columns.empty() || columns.back() + (analysis.is_ac() ? 1 : 0) >= table.names.size()) return std::nullopt;

  // The value columns alone decide which rows stay. The phase follows them, and its own turns are
  // not looked at.
  const std::vector<std::size_t> kept = decimate_points(table, columns, most_points);
  const Units units = units_of(analysis.kind);
  RunSignals run;
  run.points = kept.size();
  for (std::size_t i = 0; i < labels.size(); ++i) {
    // AC values are in dB for currents too, so the unit is changed to A in the other analyses
    // alone.
    const bool current = !analysis.is_ac() && labels[i].starts_with("I(");
    Json signal = Json::object({{"signal", labels[i]},
                                {"x", table.column_values(0, kept)},
                                {"y", table.column_values(columns[i], kept)},
                                {"xUnit", units.x},
                                {"yUnit", current ? "A" : units.y}});
    if (analysis.is_ac()) {
      std::vector<double> phase = table.column_values(columns[i] + 1, kept);
      for (double& angle : phase) angle *= kDegreesPerRadian;
      signal.set("phase", phase);
    }
    if (step) signal.set("step", *step);
    run.signals.push_back(std::move(signal));
  }
  return run;
}

Json noise_total(std::string_view text, const std::optional<std::string>& step) {
  const std::vector<std::string> lines = split_lines(trim(text));
  // The totals are the last two numbers of the last line, first the output noise and then the
  // input noise; whatever precedes them is ignored.
  const std::vector<double> numbers = lines.empty() ? std::vector<double>() : numbers_of(lines.back());
  if (numbers.size() < 2) return {};
  Json total = Json::object({{"onoise", numbers[numbers.size() - 2]}, {"inoise", numbers.back()}});
  if (step) total.set("step", *step);
  return total;
}

std::vector<std::string> log_error_lines(std::string_view log) {
  return log_lines_with(log, {"error", "fatal", "no such vector"});
}

std::vector<std::string> log_spoiling_lines(std::string_view log) {
  return log_lines_with(log, {"doanalyses:", "simulation(s) aborted", "error: no such parameter",
                              "error: no default parameter", "error: no such device"});
}
