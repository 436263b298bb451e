// fusion_simulate: the open design's SPICE netlist, or a given one, run through the
// ngspice that Fusion brings along.

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "bridge/common/refusal.h"
#include "bridge/schematic/schematic.h"
#include "bridge/simulation/spice_analysis.h"
#include "bridge/simulation/spice_includes.h"
#include "bridge/simulation/spice_netlist.h"
#include "bridge/simulation/spice_results.h"
#include "bridge/simulation/spice_runs.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "core/system/process.h"
#include "os-win/os_host.h"
#include "os-win/programs.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kHint =
    "signals are ngspice's own output for the design's SPICE netlist (EAGLE's EXPORT SPICENETLIST); points is a "
    "ceiling (first, last and extrema kept). For AC, y is the magnitude in dB and phase the unwrapped phase in "
    "degrees.";
constexpr std::uintmax_t kMostResultBytes = 256 << 20;
constexpr std::size_t kMostNamed = 20;

// The simulator

/// The ngspice of the newest of Fusion's builds.
fs::path find_simulator(HandlerContext& context) {
  const fs::path builds = context.host().local_dir() / "Autodesk/webdeploy/production";
  std::pair newest(fs::file_time_type::min(), fs::path());
  std::error_code error;
  for (fs::directory_iterator build(builds, error), end; !error && build != end; build.increment(error)) {
    const fs::path program = build->path() / "Applications/Electron/LibEagle/ngspice/bin/ngspice_con.exe";
    std::error_code ignored;
    if (!fs::is_regular_file(program, ignored)) continue;
    newest = std::max(newest, std::pair(changed_at(program).value_or(fs::file_time_type::min()), program));
  }
  if (newest.second.empty())
    refuse("no_simulator",
           "Fusion's ngspice (LibEagle/ngspice/bin/ngspice_con.exe) was not found under "
           "%LOCALAPPDATA%/Autodesk/webdeploy");
  return newest.second;
}

/// Its log tells the version, else the manual beside it does.
std::string engine_text(std::string_view log, const fs::path& simulator) {
  constexpr std::string_view name = "ngspice-";
  std::string version = "?";
  if (const std::size_t at = log.find(name); at != std::string_view::npos) {
    const std::string_view rest = log.substr(at + name.size());
    version = rest.substr(0, rest.find_first_not_of("0123456789."));
  } else {
    std::error_code error;
    for (fs::directory_iterator entry(simulator.parent_path().parent_path() / "docs", error), end;
         !error && entry != end; entry.increment(error)) {
      const std::string file = path_text(entry->path().filename());
      if (!file.starts_with(name)) continue;
      version = split(file, "-")[1];
      break;
    }
  }
  return fill("ngspice {} (Fusion's bundled LibEagle/ngspice)", {version});
}

// The netlist

struct Netlist {
  std::string path;
  Json exported;  // the export's answer; null for a file of the caller's
  NetlistScan scan;
};

Netlist read_netlist(HandlerContext& context, const Json& args) {
  Netlist netlist;
  if (const auto path = arg_str(args, "netlistPath")) {
    netlist.path = replace_all(*path, "\\", "/");
  } else {
    netlist.exported = run_sch_verb(context, "export_spice", args);
    if (!netlist.exported["success"].is_true()) throw Refusal{netlist.exported};
    netlist.path = netlist.exported["path"].as_text();
  }
  const FileText file = read_file(netlist.path);
  if (!file || !is_utf8(file.text))
    refuse("netlist_unreadable", fill("{}: {}", {netlist.path, file ? "this is no UTF-8 text" : file.problem}));
  netlist.scan =
      scan_netlist(with_included_files(without_byte_order_mark(file.text), fs::path(netlist.path).parent_path()));
  if (!netlist.scan.elements.empty()) return netlist;

  const std::vector<std::string>& unmapped = netlist.scan.unmapped;
  std::vector<std::string> first = unmapped;
  first.resize(std::min(first.size(), kMostNamed));
  throw Refusal{failure(
      "no_model",
      fill("no part on the sheet has a SPICE model ({} without: {})",
           {std::to_string(unmapped.size()), join(first, ", ")}),
      {},
      {{"notSimulated", unmapped},
       {"netlist", netlist.path},
       {"_hint", "Use simulation-capable parts (Fusion's ngspice-simulation library) or map them (MAPTOMODEL)."}})};
}

// The deck

/// A folder that no other simulation uses meanwhile. It stays afterwards, for a look at the deck and the log,
/// until the next simulation takes it.
class RunFolder {
 public:
  explicit RunFolder(const fs::path& temp) {
    const std::lock_guard lock(mutex_);
    while (taken_.contains(number_)) ++number_;
    taken_.insert(number_);
    const std::string name = "run-" + std::to_string(process_id()) + (number_ > 1 ? "-" + std::to_string(number_) : "");
    path = temp / "zurn-spice" / name;
    remove_tree(path);
    std::error_code ignored;  // writing the deck tells
    fs::create_directories(path, ignored);
  }
  ~RunFolder() {
    const std::lock_guard lock(mutex_);
    taken_.erase(number_);
  }
  RunFolder(const RunFolder&) = delete;
  RunFolder& operator=(const RunFolder&) = delete;

  fs::path file(std::string_view name) const { return path / name; }
  fs::path result(std::string_view kind, std::size_t run) const {
    return path / fill("{}-{}.txt", {kind, std::to_string(run)});
  }

  fs::path path;

 private:
  static inline std::mutex mutex_;
  static inline std::set<int> taken_;
  int number_ = 1;
};

struct Simulation {
  Analysis analysis;
  std::vector<ProbeSpec> probes;
  std::vector<SimRun> runs;
};

/// ngspice has no quotes for the path of a file to write, but for a folder to change to.
std::string written_path(const fs::path& path) {
  const std::string text = path_text(path);
  return contains(text, " ") ? path_text(path.filename()) : text;
}

std::string run_commands(const Simulation& simulation, std::size_t run, const RunFolder& folder) {
  std::string text;
  for (const std::string& command : simulation.runs[run].commands) text += command + "\n";
  text += "run\n";
  const std::string signals = written_path(folder.result("signals", run));
  if (simulation.analysis.is_noise()) {
    // Each run makes two plots: noise1 has the first one's spectra, noise2 its totals.
    const std::string spectra = std::to_string(2 * run + 1), totals = std::to_string(2 * run + 2);
    return text + fill("setplot noise{}\nwrdata {} onoise_spectrum inoise_spectrum\n", {spectra, signals}) +
           fill("setplot noise{}\nwrdata {} onoise_total inoise_total\n",
                {totals, written_path(folder.result("totals", run))});
  }
  const std::string vectors =
      simulation.analysis.is_transfer() ? "all" : wrdata_vectors(simulation.probes, simulation.analysis.is_ac());
  return text + fill("wrdata {} {}\n", {signals, vectors});
}

std::string deck_text(const NetlistScan& netlist, const Simulation& simulation, const RunFolder& folder) {
  // The first line is a title, whatever it says: a deck that began with the netlist would lose an element.
  std::string text = "* fusion_simulate\n" + join(netlist.body, "\n") + "\n";
  for (const ProbeSpec& probe : simulation.probes) text += probe.tap;
  text += simulation.analysis.line + "\n";
  text += ".control\nset wr_singlescale\nset wr_vecnames\nset numdgt=10\n";
  if (contains(path_text(folder.path), " ")) text += fill("cd \"{}\"\n", {path_text(folder.path)});
  std::string commands;
  for (std::size_t run = 0; run < simulation.runs.size(); ++run) commands += run_commands(simulation, run, folder);
  if (contains(commands, kDollar)) text += kSetDollar;
  return text + commands + ".endc\n.end\n";
}

// The run

/// Runs ngspice on the deck, at most until `limit` seconds after `started`. Its exit code says nothing: whether the
/// simulation went well, its files tell.
void run_simulator(const fs::path& simulator, const std::string& netlist_path, const RunFolder& folder, double started,
                   double limit) {
  ProgramStart start;
  start.command = {simulator.string(), "-b", folder.file("deck.cir").string(), "-o",
                   folder.file("ngspice.log").string()};
  start.folder = fs::path(netlist_path).parent_path();  // the data files of its sources are relative to that
  if (has_startup_commands(start.folder)) start.command.emplace_back("-n");
  start.ends_with_this_program = true;
  ChildProgram child(start);
  if (!child.problem().empty()) refuse("simulation_failed", "ngspice did not start: " + child.problem());
  while (child.running()) {
    if (now_secs() - started > limit) {
      throw Refusal{failure("simulation_failed",
                            fill("ngspice ran past {}s and was stopped", {plain_number_text(limit)}), {},
                            {{"deck", path_text(folder.file("deck.cir"))}})};
    }
    sleep_secs(0.1);
  }
}

// The answer

struct Results {
  Json signals = Json::array(), totals = Json::array();
  std::size_t rows = 0, points = 0;
};

Refusal failed_run(const std::string& why, const RunFolder& folder, const std::string& engine) {
  return {failure("simulation_failed", why, {},
                  {{"engine", engine},
                   {"deck", path_text(folder.file("deck.cir"))},
                   {"log", path_text(folder.file("ngspice.log"))}})};
}

ResultTable read_run(const RunFolder& folder, std::size_t run, const SimRun& sim_run, const std::string& log,
                     const std::string& engine) {
  const fs::path path = folder.result("signals", run);
  std::error_code ignored;
  if (const std::uintmax_t size = fs::file_size(path, ignored); !ignored && size > kMostResultBytes)
    refuse("simulation_failed", fill("ngspice wrote {} MB for one run", {std::to_string(size >> 20)}),
           "Ask for longer steps, a shorter time or fewer probes.");
  const FileText file = read_file(path);
  if (!file) {
    const std::vector<std::string> errors = log_error_lines(log);
    const std::string prefix = sim_run.label ? fill("run {}: ", {*sim_run.label}) : "";
    throw failed_run(prefix + (errors.empty() ? "ngspice wrote no data" : join(errors, " | ")), folder, engine);
  }
  ResultTable table = read_result_table(file.text);
  if (table.rows.empty())
    throw Refusal{failure("simulation_failed", "ngspice wrote no rows", {}, {{"engine", engine}})};
  return table;
}

Results read_results(const Simulation& simulation, const RunFolder& folder, const std::string& log,
                     const std::string& engine, std::size_t most_points) {
  Results results;
  for (std::size_t i = 0; i < simulation.runs.size(); ++i) {
    const SimRun& run = simulation.runs[i];
    const ResultTable table = read_run(folder, i, run, log, engine);
    const auto signals = signals_of_run(table, simulation.analysis, simulation.probes, run.label, most_points);
    if (!signals)
      throw Refusal{failure("simulation_failed", "ngspice wrote fewer columns than probes", {}, {{"engine", engine}})};
    for (const Json& signal : signals->signals.items()) results.signals.push_back(signal);
    results.rows = std::max(results.rows, table.rows.size());
    results.points = std::max(results.points, signals->points);
    if (simulation.analysis.is_noise())
      results.totals.push_back(noise_total(read_file(folder.result("totals", i)).text, run.label));
  }
  if (const std::vector<std::string> lines = log_spoiling_lines(log); !lines.empty())
    throw failed_run(join(lines, " | "), folder, engine);
  return results;
}

Json handle_simulate(const Json& args, HandlerContext& context) {
  const double started = now_secs();
  const fs::path simulator = find_simulator(context);
  const Netlist netlist = read_netlist(context, args);

  Json missing;
  Simulation simulation;
  simulation.analysis = read_analysis(object_arg(args, "analysis"), netlist.scan);
  simulation.probes = read_probes(args, netlist.scan, missing);
  if (simulation.probes.empty())
    throw Refusal{failure("no_such_probe", "none of the probes is a net of the netlist", {},
                          {{"missing", missing}, {"available", netlist.scan.nets}})};
  simulation.runs = read_runs(args, netlist.scan);
  const double limit = static_cast<double>(std::clamp<std::int64_t>(count_arg(args, "timeoutSec", 120), 5, 600));
  const auto most_points = static_cast<std::size_t>(count_arg(args, "points", 200));

  const RunFolder folder(context.host().temp_dir());
  const fs::path deck = folder.file("deck.cir");
  const std::string problem = write_file(deck, deck_text(netlist.scan, simulation, folder));
  if (!problem.empty()) refuse("write_failed", problem);
  run_simulator(simulator, netlist.path, folder, started, limit);

  const std::string log = read_file(folder.file("ngspice.log")).text;
  const std::string engine = engine_text(log, simulator);
  const Results results = read_results(simulation, folder, log, engine, most_points);
  Json reply = success({{"mutated", false},
                        {"analysis", simulation.analysis.line},
                        {"signals", results.signals},
                        {"missing", missing},
                        {"notSimulated", netlist.scan.unmapped},
                        {"available", netlist.scan.nets},
                        {"rows", results.rows},
                        {"points", results.points},
                        {"runs", simulation.runs.size()},
                        {"engine", engine},
                        {"netlist", netlist.path},
                        {"deck", path_text(deck)},
                        {"export", netlist.exported},
                        {"elapsedSec", round_to(now_secs() - started, 2)},
                        {"_hint", kHint}});
  copy_known(netlist.exported, {"documentName", "documentId"}, reply);
  if (const std::vector<std::string> misread = misread_values(netlist.scan); !misread.empty())
    reply.set("warning",
              "SPICE reads these values otherwise than people do, so the signals are those of another circuit: " +
                  join(misread, ", "));
  if (simulation.analysis.is_noise())
    reply.set("totals", results.totals.size() == 1 ? results.totals[0] : results.totals);
  return reply;
}

}  // namespace

VerbTable simulate_verbs() { return {{.name = "simulate", .handler = handle_simulate, .turn = Turn::reads}}; }
