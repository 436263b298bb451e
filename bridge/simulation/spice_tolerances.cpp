/*
 * Draws the part values of Monte Carlo runs and writes them as `alter` commands. tolerance_parts
 * picks the elements that have both a tolerance and a readable value, and monte_carlo_runs draws a
 * new value for each of them in each run. One random state passes through all the draws, so the
 * results depend on the seed and on the order of parts and runs. spice_value, which reads the
 * nominal values, is also open to other files.
 */
#include "bridge/simulation/spice_tolerances.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>

#include "bridge/common/refusal.h"
#include "bridge/simulation/spice_analysis.h"
#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"

namespace {

struct ToleranceItem {
  std::string element;  // as ngspice's commands know it
  std::string display;
  // The tolerance is a fraction: 0.05 for 5 percent.
  double nominal, tolerance;
};

// The words returned are also the member names under `tolerances`, so they must match the list
// that monte_carlo_runs checks.
std::string_view kind_of(const std::string& element) {
  switch (element[0]) {
    case 'r': return "resistor";
    case 'c': return "capacitor";
    case 'l': return "inductor";
    default: return "";
  }
}

std::vector<ToleranceItem> tolerance_parts(const NetlistScan& netlist, const Json& tolerances) {
  std::vector<ToleranceItem> parts;
  for (const std::string& line : netlist.elements) {
    const std::vector<std::string> words = split_words(line);
    const std::string element = element_name(line);
    const auto percent = arg_number(tolerances, kind_of(element));
    if (!percent || words.size() < 4 || !is_spice_name(element)) continue;
    // The value is the fourth word, after the name and two nodes, as in `R_R4 in out 4.7k`.
    const auto nominal = spice_value(words[3]);
    if (!nominal) continue;
    // Without EAGLE's prefix: R4 for R_R4.
    const std::string display = words[0].substr(words[0].find('_') + 1);
    // The sign of a percentage doesn't matter. A name without an underscore is displayed whole,
    // because npos + 1 is 0.
    parts.push_back({element, display, *nominal, std::abs(*percent) / 100});
  }
  return parts;
}

/// The next random number from 0 to below 1, by SplitMix64.
double unit_draw(std::uint64_t& state) {
  // The caller's state moves on with every draw; this is what makes successive numbers differ.
  state += 0x9e3779b97f4a7c15;
  std::uint64_t z = state;
  z = (z ^ (z >> 30)) * 0xbf58476d1ce4e5b9;
  z = (z ^ (z >> 27)) * 0x94d049bb133111eb;
  // The last mixing step and the shift to 53 bits in one. 53 bits are what a double holds exactly,
  // so the result can't round up to 1.
  return static_cast<double>((z >> 11) ^ (z >> 42)) * 0x1p-53;
}

/// A random number of the normal distribution, by Box and Muller.
double next_normal(std::uint64_t& state) {
  // The lower bound keeps the logarithm finite when 0 is drawn. Each normal number uses up two
  // draws, the radius first.
  const double radius = std::max(unit_draw(state), 1e-300), angle = unit_draw(state);
  return std::sqrt(-2 * std::log(radius)) * std::cos(2 * std::numbers::pi * angle);
}

/// Within the tolerance; a gaussian deviation has a third of it as its standard deviation.
double deviation(std::uint64_t& state, bool gaussian, double tolerance) {
  // A draw of 0 gives the lower limit and 0.5 gives the nominal value.
  if (!gaussian) return (2 * unit_draw(state) - 1) * tolerance;
  // Values beyond three standard deviations are set to the limit itself, not drawn again.
  return std::clamp(next_normal(state) * tolerance / 3, -tolerance, tolerance);
}

double to_five_digits(double value) {
  // Zero has no logarithm.
  if (value == 0) return 0;
  // 4712.3456 has 4 digits before the point, which leaves 1 decimal: 4712.3.
  const int decimals = 5 - static_cast<int>(std::ceil(std::log10(std::abs(value))));
  if (decimals >= 0) return round_to(value, decimals);
  // From six digits on, the rounding is to tens or more: 123456 becomes 123460.
  const double unit = std::pow(10.0, -decimals);
  return std::round(value / unit) * unit;
}

}  // namespace

std::vector<SimRun> monte_carlo_runs(const Json& monte_carlo, const NetlistScan& netlist) {
  check_members(monte_carlo, {"runs", "tolerances", "distribution", "seed"});
  check_members(object_arg(monte_carlo, "tolerances"), {"resistor", "capacitor", "inductor"});
  const std::int64_t count = count_arg(monte_carlo, "runs", 0);
  if (count == 0) refuse("bad_args", "monteCarlo.runs is the number of runs (1 or more)");
  const std::string distribution = text_arg(monte_carlo, "distribution", "uniform");
  if (distribution != "uniform" && distribution != "gaussian")
    refuse("bad_args", fill("monteCarlo.distribution is uniform or gaussian, not {}", {distribution}));
  const std::vector<ToleranceItem> parts = tolerance_parts(netlist, monte_carlo["tolerances"]);
  if (parts.empty())
    refuse("bad_args",
           "monteCarlo: no resistor, capacitor or inductor with a tolerance and a plain value in the netlist");

  std::vector<SimRun> runs;
  // Without a seed it is 1, so repeating a call repeats its values.
  auto state = static_cast<std::uint64_t>(count_arg(monte_carlo, "seed", 1));
  for (std::int64_t n = 1; n <= count; ++n) {
    SimRun run;
    std::vector<std::string> labels;
    // Every part draws in turn from the same state. A part added to the netlist therefore shifts
    // the values of those after it, and of all later runs.
    for (const ToleranceItem& part : parts) {
      const double drawn = (1 + deviation(state, distribution == "gaussian", part.tolerance)) * part.nominal;
      // Command and label share this text, so the label shows exactly the value that is set.
      const std::string value = plain_number_text(to_five_digits(drawn));
      run.commands.push_back(fill("alter {} = {}", {command_name(part.element), value}));
      labels.push_back(fill("{} = {}", {part.display, value}));
    }
    run.label = fill("run {}: {}", {std::to_string(n), join(labels, ", ")});
    runs.push_back(std::move(run));
  }
  return runs;
}

std::optional<double> spice_value(std::string_view text) {
  const std::string value = lower(trim(text));
  std::size_t end = std::min(value.find_first_not_of("0123456789+-.e"), value.size());
  // An e at the end has no exponent after it, so it belongs to the suffix.
  if (end > 0 && value[end - 1] == 'e') --end;
  const std::string number = value.substr(0, end), suffix = value.substr(end);
  // A unit may follow, an operator makes it an expression.
  if (!parse_number(number, true) || (!suffix.empty() && (suffix[0] < 'a' || suffix[0] > 'z'))) return std::nullopt;

  // The first match counts, so `meg` must stand before `m`; otherwise 1meg would be a thousandth.
  // What follows the prefix is ignored: 100nF is 100e-9. But a lone F is femto, not farad.
  constexpr std::pair<std::string_view, int> kExponents[] = {{"meg", 6}, {"f", -15}, {"p", -12}, {"n", -9}, {"u", -6},
                                                             {"m", -3},  {"k", 3},   {"g", 9},   {"t", 12}};
  const auto known =
      std::ranges::find_if(kExponents, [&](const auto& exponent) { return suffix.starts_with(exponent.first); });
  // A suffix that starts with none of these, such as `ohm`, is a mere unit and leaves the number
  // as it is.
  long long exponent = known == std::end(kExponents) ? 0 : known->second;
  // Put together as text, so that 4.7n is exactly 4.7e-9.
  const std::size_t e = number.find('e');
  // An exponent of the number's own is added to that of the suffix: 1.5e3k becomes 1.5e6.
  if (e != std::string::npos) {
    const std::string_view own = std::string_view(number).substr(e + 1);
    exponent += parse_integer(own.starts_with('+') ? own.substr(1) : own).value_or(0);
  }
  return parse_number(fill("{}e{}", {number.substr(0, e), std::to_string(exponent)}), true);
}
