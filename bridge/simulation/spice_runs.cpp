/*
 * Works out which runs a simulation consists of, each a label and the ngspice commands that set it
 * up. SweepRange turns start, stop and step into values, from which sweep_runs and
 * temperature_runs make runs. read_runs takes either the sweep or the Monte Carlo draws and
 * crosses them with the temperatures. The number of runs is checked before a list is built, so an
 * excessive request is refused before it costs memory.
 */
#include "bridge/simulation/spice_runs.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "bridge/common/refusal.h"
#include "bridge/simulation/spice_analysis.h"
#include "bridge/simulation/spice_tolerances.h"
#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"

namespace {

constexpr std::int64_t kUsualMostRuns = 50;
constexpr std::int64_t kMostRuns = 10000;  // whatever `maxRuns` says

/// To nine decimals, and to more where the steps are small: 0.3 instead of 0.30000000000000004, but 4.7e-12.
double tidy(double value, double smallest_step) {
  // A step of 4.7e-12 has a logarithm of about -11.3, rounded down to -12, which gives 21
  // decimals; a step of 100 would give 7 and is raised to 9. `smallest_step` must be above 0.
  const double decimals = 9 - std::floor(std::log10(smallest_step));
  return round_to(value, static_cast<int>(std::clamp(decimals, 9.0, 300.0)));
}

/// The range under `start`, `stop` and `step` of one of the verb's arguments. On a logarithmic scale, `step` is the
/// number of values in each decade or octave.
class SweepRange {
 public:
  SweepRange(const Json& args, std::string_view argument)
      : args_(args), argument_(argument), start_(number("start")), stop_(number("stop")), step_(number("step")) {}

  std::vector<double> sweep_values(const std::string& scale) const {
    // A number that is missing arrives here as NaN and is refused with the rest. Since the step
    // must be above 0, a sweep can't run downwards.
    if (!std::isfinite(start_) || !std::isfinite(stop_) || !std::isfinite(step_) || step_ <= 0)
      fail("start, stop and a step above 0 are required");
    if (scale == "lin") return linear();
    if (scale != "dec" && scale != "oct") fail(fill("scale is lin, dec or oct, not {}", {scale}));
    return logarithmic(scale == "dec" ? 10 : 2);
  }

 private:
  double number(std::string_view key) const {
    return arg_number(args_[argument_], key).value_or(std::numeric_limits<double>::quiet_NaN());
  }
  [[noreturn]] void fail(const std::string& problem) const { refuse("bad_args", fill("{}: {}", {argument_, problem})); }

  std::vector<double> linear() const {
    // The index of the last value, so there is one value more than this.
    const double last = std::floor((stop_ - start_) / step_ + 1e-9);  // 0.3 / 0.1 is a little less than 3
    if (last < 0) fail("stop is below start");
    // Checked as a double and before the loop: the count may be too large for an int until the cap
    // has been applied.
    check_run_count(args_, last + 1);
    std::vector<double> values;
    // A start that is finer than the step needs its own decimals. A start of 0 is left out because
    // it has no logarithm.
    const double smallest = start_ == 0 ? step_ : std::min(step_, std::abs(start_));
    // Each value is computed from its index and not from the one before, so rounding errors don't
    // add up.
    for (int i = 0; i <= last; ++i) values.push_back(tidy(i * step_ + start_, smallest));
    return values;
  }

  std::vector<double> logarithmic(double base) const {
    if (start_ <= 0 || start_ > stop_) fail("dec and oct need 0 < start <= stop");
    const double range = stop_ / start_ * 1.000000001;  // a value that is rounded to just above `stop` belongs to it
    // From 1k to 10k with 10 values per decade the last index is 10, which makes 11 values. If
    // `stop` lies between two values, the sweep ends below it: 1 to 5 with one value per octave
    // gives 1, 2 and 4.
    const double last = std::floor(std::log(range) / std::log(base) * step_);
    check_run_count(args_, last + 1);
    std::vector<double> values;
    for (int i = 0; i <= last; ++i) values.push_back(tidy(start_ * std::pow(base, i / step_), start_));
    return values;
  }

  // The constructor reads the numbers through `args_` and `argument_`, so these two must be
  // declared before them. `args_` is a reference: the arguments have to outlive the range.
  const Json& args_;
  std::string_view argument_;
  double start_, stop_, step_;
};

/// The model that an element's line names.
std::optional<std::string> model_of(const std::string& element, const NetlistScan& netlist) {
  const std::vector<std::string> models = model_names(netlist.body);
  // The line is lowered because the model names come in lower case.
  for (const std::string& word : split_words(lower(element)))
    if (is_spice_name(word) && std::ranges::find(models, word) != models.end()) return word;
  return std::nullopt;
}

/// What a sweep changes: the start of the command that sets it.
std::string swept_quantity(const std::string& parameter, const NetlistScan& netlist) {
  // "R4" sets the part's own value by `alter`, while "Q1.BF" sets `bf` by `altermod` on the model
  // that Q1 names. Other elements that use this model change along with it.
  const std::size_t point = parameter.find('.');
  const std::string part = parameter.substr(0, point);
  const auto element = find_element(netlist, part);
  if (!element) refuse("bad_args", fill("sweep: no part {} in the netlist", {part}));
  if (point == std::string::npos) return "alter " + command_name(element_name(*element));

  const std::string of_model = parameter.substr(point + 1);
  const auto model = model_of(*element, netlist);
  if (!model || !is_spice_name(of_model))
    refuse("bad_args", fill("sweep: {} has no .model in the netlist to set {} on", {part, of_model}));
  return fill("altermod {} {}", {command_name(*model), command_name(lower(of_model))});
}

std::vector<SimRun> sweep_runs(const Json& args, const NetlistScan& netlist) {
  // An empty list means that no sweep was asked for; read_runs relies on it, and a sweep that
  // passes its checks has at least one value.
  if (!object_arg(args, "sweep").is_object()) return {};
  check_members(args["sweep"], {"parameter", "start", "stop", "step", "scale"});
  const std::string parameter = text_arg(args["sweep"], "parameter");
  if (parameter.empty()) refuse("bad_args", R"(sweep.parameter is a part ("R4") or a model parameter ("Q1.BF"))");
  const std::vector<double> values = SweepRange(args, "sweep").sweep_values(text_arg(args["sweep"], "scale", "lin"));
  const std::string quantity = swept_quantity(parameter, netlist);
  std::vector<SimRun> runs;
  for (const double value : values) {
    const std::string text = plain_number_text(value);
    runs.push_back({fill("{} = {}", {parameter, text}), {fill("{} = {}", {quantity, text})}});
  }
  return runs;
}

std::vector<SimRun> temperature_runs(const Json& args) {
  std::vector<SimRun> runs;
  if (!object_arg(args, "temperatures").is_object()) return runs;
  check_members(args["temperatures"], {"start", "stop", "step"});
  for (const double value : SweepRange(args, "temperatures").sweep_values("lin")) {
    const std::string text = plain_number_text(value);
    runs.push_back({"T = " + text, {"option temp = " + text}});
  }
  return runs;
}

// Both runs must have a label. Those of sweeps, temperatures and Monte Carlo draws do, and the
// plain run, which has none, is never crossed.
SimRun cross_run(const SimRun& temperature, const SimRun& run) {
  SimRun both{fill("{}, {}", {*run.label, *temperature.label}), temperature.commands};
  both.commands.insert(both.commands.end(), run.commands.begin(), run.commands.end());
  return both;
}

}  // namespace

std::vector<SimRun> read_runs(const Json& args, const NetlistScan& netlist) {
  std::vector<SimRun> runs = sweep_runs(args, netlist);
  const std::vector<SimRun> temperatures = temperature_runs(args);
  const Json& monte_carlo = object_arg(args, "monteCarlo");
  if (monte_carlo.is_object()) {
    if (!runs.empty())
      refuse("bad_args", "monteCarlo and sweep together: pick one (a Monte Carlo run already varies every part)");
    // Checked before the draws are made. A count of 0 passes here and is refused by
    // monte_carlo_runs.
    check_run_count(args, static_cast<double>(count_arg(monte_carlo, "runs", 0)));
    runs = monte_carlo_runs(monte_carlo, netlist);
  }
  // Without any of the three there is still one run, with neither label nor commands.
  if (temperatures.empty()) return runs.empty() ? std::vector<SimRun>{{}} : runs;
  if (runs.empty()) return temperatures;

  // Each list may fit while the product doesn't: 20 values at 4 temperatures are 80 runs, above
  // the usual 50.
  check_run_count(args, static_cast<double>(runs.size()) * static_cast<double>(temperatures.size()));
  std::vector<SimRun> crossed;
  // The temperature is the outer loop, so all runs at one temperature follow each other.
  for (const SimRun& temperature : temperatures)
    for (const SimRun& run : runs) crossed.push_back(cross_run(temperature, run));
  return crossed;
}

void check_run_count(const Json& args, double runs) {
  // Without `maxRuns` the cap is 50; a `maxRuns` of 20000 still gives 10000, and the refusal then
  // no longer suggests raising it.
  const std::int64_t most = std::min(count_arg(args, "maxRuns", kUsualMostRuns), kMostRuns);
  if (runs <= static_cast<double>(most)) return;
  refuse("bad_args", fill("{} runs asked; the cap is {}{}", {plain_number_text(runs), std::to_string(most),
                                                             most < kMostRuns ? " (maxRuns raises it)" : ""}));
}
