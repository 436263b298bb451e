#include "bridge/simulation/spice_analysis.h"

#include <algorithm>
#include <cmath>

#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"

namespace {

std::string num_arg_text(const Json& object, std::string_view key) {
  const auto number = arg_number(object, key);
  return number ? plain_number_text(*number) : "";
}

/// The number texts under these keys, with a space between them; nothing when one is missing.
std::optional<std::string> num_args_text(const Json& object, std::initializer_list<std::string_view> keys) {
  std::vector<std::string> texts;
  for (const std::string_view key : keys) {
    texts.push_back(num_arg_text(object, key));
    if (texts.back().empty()) return std::nullopt;
  }
  return join(texts, " ");
}

/// "dec 20 10 1000000": how the frequency goes up, how many points, from where, to where.
std::string frequencies(const Json& analysis, std::string_view type, std::string_view needs) {
  const std::string sweep = text_arg(analysis, "sweep", "dec");
  if (sweep != "dec" && sweep != "oct" && sweep != "lin")
    refuse("bad_args", fill("{} sweep is dec, oct or lin", {type}));
  const auto points = arg_number(analysis, "points");
  const auto range = num_args_text(analysis, {"start", "stop"});
  if (!points || !range) refuse("bad_args", needs);
  return fill("{} {} {}", {sweep, plain_number_text(std::max(0.0, std::trunc(*points))), *range});
}

std::string dc_line(const Json& analysis, const NetlistScan& netlist) {
  const auto range = num_args_text(analysis, {"start", "stop", "step"});
  auto source = arg_str(analysis, "source");
  if (!source || !range) refuse("bad_args", "dc needs source, start, stop and step");
  const auto element = find_element(netlist, *source);
  if (element && !ascii_iequals(element_name(*element), *source)) source = element_name(*element);  // V_V1 for V1
  return fill(".dc {} {}", {*source, *range});
}

std::string ac_line(const Json& analysis) {
  return ".ac " + frequencies(analysis, "ac", "ac needs points, start and stop (Hz)");
}

std::string tran_line(const Json& analysis) {
  const auto times = num_args_text(analysis, {"step", "stop"});
  if (!times) refuse("bad_args", "tran needs step and stop (s)");
  const std::string start = num_arg_text(analysis, "start");
  return fill(".tran {}{}{}", {*times, start.empty() ? "" : " ", start});
}

std::string noise_line(const Json& analysis) {
  constexpr std::string_view needs =
      "noise needs source (the input source), output (a net), points, start and stop (Hz)";
  const std::string range = frequencies(analysis, "noise", needs);
  const auto source = arg_str(analysis, "source"), output = arg_str(analysis, "output");
  const auto reference = arg_str(analysis, "reference");
  if (!source || !output) refuse("bad_args", needs);
  const std::string nets = lower(*output) + (reference ? "," + lower(*reference) : "");
  return fill(".noise v({}) {} {}", {nets, *source, range});
}

std::string raw_line(const Json& analysis) {
  const std::string line(trim(text_arg(analysis, "text")));
  // Other lines that begin with a point include files, or open a block of commands.
  constexpr std::string_view analyses[] = {".op", ".dc",   ".ac",    ".tran", ".noise", ".tf",
                                           ".pz", ".sens", ".disto", ".pss",  ".sp"};
  if (line.empty() || std::ranges::count(analyses, lower(split_words(line)[0])) == 0)
    refuse("bad_args", "raw needs text, a SPICE analysis line such as .ac dec 20 10 1meg");
  return line;
}

std::string analysis_line(const Json& analysis, const NetlistScan& netlist) {
  check_members(analysis,
                {"type", "source", "start", "stop", "step", "sweep", "points", "output", "reference", "text"});
  const std::string type = text_arg(analysis, "type", "op");
  if (type == "op") return ".op";
  if (type == "dc") return dc_line(analysis, netlist);
  if (type == "ac") return ac_line(analysis);
  if (type == "tran") return tran_line(analysis);
  if (type == "noise") return noise_line(analysis);
  if (type == "raw") return raw_line(analysis);
  refuse("bad_args", fill("analysis type {} is op, dc, ac, tran, noise or raw", {type}));
}

/// With the input source by the netlist's own name, V_V1 for V1: a noise line takes no other.
std::string with_input_source(const std::string& line, const NetlistScan& netlist) {
  std::vector<std::string> words = split_words(line);
  if (words.size() > 2) {
    const auto source = find_element(netlist, words[2]);
    if (!source) refuse("bad_args", fill("noise source {} is not in the netlist", {words[2]}));
    words[2] = element_name(*source);
  }
  return join(words, " ");
}

/// As an expression that also takes names such as +5V.
std::string quantity(std::string_view letter, const std::string& name) {
  const bool plain =
      std::ranges::all_of(name, [](char c) { return c == '_' || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); });
  return fill(plain ? "{}({})" : "{}(\"{}\")", {letter, command_name(name)});
}

/// Commands can't name a net such as D[0] or !RESET. A source of 0 V, through which nothing flows, gives it a second
/// name.
ProbeSpec voltage_probe(const std::string& name, const std::string& net, std::size_t number) {
  const std::string label = fill("V({})", {name});
  if (is_spice_name(net)) return {label, quantity("v", net)};
  const std::string tap = "zurn_tap_" + std::to_string(number);
  return {label, quantity("v", tap), fill("V{} {} {} 0\n", {tap, tap, net})};
}

/// A source's current. The netlist may call the source V1 or V_V1.
std::string current(const NetlistScan& netlist, const std::string& source) {
  const auto element = find_element(netlist, source);
  return quantity("i", element ? element_name(*element) : lower(source));
}

}  // namespace

Analysis read_analysis(const Json& analysis, const NetlistScan& netlist) {
  Analysis read;
  if (analysis.is_object())
    read.line = analysis_line(analysis, netlist);
  else
    read.line = netlist.analyses.empty() ? ".op" : netlist.analyses.front();
  // Whatever follows a line break would be a line of the deck, where commands can stand.
  if (read.line.find_first_of("\r\n") != std::string::npos) refuse("bad_args", "an analysis is one line");

  read.kind = lower(split_words(read.line)[0]).substr(1);  // "tran" of ".tran 1u 1m"
  if (read.is_noise()) read.line = with_input_source(read.line, netlist);
  return read;
}

std::vector<ProbeSpec> read_probes(const Json& args, const NetlistScan& netlist, Json& missing) {
  std::vector<ProbeSpec> probes;
  missing = Json::array();
  for (const Json& probe : list_arg(args, "probes")) {
    const auto net = arg_str(probe, "net"), source = arg_str(probe, "current");
    if (net && std::ranges::find(netlist.nets, lower(*net)) != netlist.nets.end())
      probes.push_back(voltage_probe(*net, lower(*net), probes.size()));
    else if (!net && source && is_spice_name(*source))
      probes.push_back({fill("I({})", {*source}), current(netlist, *source)});
    else if (net || source)
      missing.push_back(probe);
  }
  if (!list_arg(args, "probes").empty()) return probes;

  const auto most = static_cast<std::size_t>(count_arg(args, "maxProbes", 32));
  for (std::size_t i = 0; i < std::min(most, netlist.nets.size()); ++i)
    probes.push_back(voltage_probe(upper(netlist.nets[i]), netlist.nets[i], i));
  return probes;
}

std::string wrdata_vectors(const std::vector<ProbeSpec>& probes, bool ac) {
  std::vector<std::string> vectors;
  for (const ProbeSpec& probe : probes)
    // ngspice refuses to tell 0 V in dB, as a supply has for AC, and then writes nothing at all.
    vectors.push_back(ac ? fill("db({}+1e-30) cph({})", {probe.vector, probe.vector}) : probe.vector);
  return join(vectors, " ");
}

std::string command_name(std::string_view name) { return replace_all(name, "$", kDollar); }
