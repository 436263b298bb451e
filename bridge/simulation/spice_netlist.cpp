#include "bridge/simulation/spice_netlist.h"

#include <re2/re2.h>

#include <algorithm>
#include <cctype>

#include "bridge/common/refusal.h"
#include "core/base/text.h"

namespace {

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> words) {
  return std::ranges::find(words, text) != words.end();
}

bool is_letter(char c) { return std::isalpha(static_cast<unsigned char>(c)); }

bool is_element(std::string_view line) { return !line.empty() && !contains(".*+_", line.substr(0, 1)); }

/// ngspice runs what follows "*#", and "shell" is one of its commands. It writes a "*" itself over the beginning of a
/// line that it can't read, doesn't need or has rewritten, after it has taken blanks out and made a "u" of "µ".
bool may_become_a_command(std::string_view line) {
  const std::size_t sign = line.find('#');
  const auto stays = [](unsigned char c) { return c < 0x80 && std::isalnum(c); };
  return sign != std::string_view::npos && std::ranges::count_if(line.substr(0, sign), stays) < 2;
}

/// A line that begins with "+" goes on with the one before it, remarks in between or not.
std::vector<std::string> joined_lines(std::string_view text) {
  std::vector<std::string> joined;
  std::size_t last = 0;  // behind the last that is no remark
  for (const std::string& line : netlist_lines(text)) {
    if (line.starts_with('+')) {
      if (last > 0) joined[last - 1] += " " + line.substr(1);
      continue;
    }
    joined.push_back(line);
    if (!line.empty() && line[0] != '*') last = joined.size();
  }
  return joined;
}

/// A title of "*ng_script" makes commands of all lines, and another file may hold any.
bool brings_in_commands(std::string_view command) {
  return command.starts_with(".title") || command.starts_with(".inc") || command.starts_with(".lib");
}

/// Newer versions of ngspice have a model that starts a program, and one that loads a library. A parameter may hold the
/// model's type, or the ".model" itself: `.param t="d_process"`, `.model x {t}(...)`.
bool may_run_other_programs(const std::string& line) {
  // A first word that holds a parameter, and a model whose name and type are plain words.
  static const RE2 computed_command(R"([^A-Za-z*][^\s(=]*[{'&].*|[{'&].*)");
  static const RE2 plain_model(R"((?i)\.model\s+[^\s{}'"&$(]+\s+(?:ako:\s*[^\s{}'"&$(]+\s+)?\w+\s*(?:\(.*|\s.*)?)");
  const std::string model = lower(line);
  if (!model.starts_with(".model")) return RE2::FullMatch(line, computed_command);
  return !RE2::FullMatch(line, plain_model) || contains(model, "d_process") || contains(model, "d_cosim");
}

/// Resistors, capacitors and inductors with their value as ngspice reads it. Behind "10k 1%" and "100nF 50V" it would
/// take the second number, it knows one of the two letters for micro, and a blank ends a number.
std::string with_plain_value(const std::string& element) {
  // "R1 a b 10" and what follows; the unit behind that number, "k" or "uF"; and a rating, "1%", "50V", "X7R" or "0603".
  static const RE2 parts(R"(([RrCcLl]\S*\s+\S+\s+\S+\s+\d[\d.,]*)(.*))");
  static const RE2 unit(R"(\s*((?:MEG|Meg|meg|[pnuµμmkKMGRr])?\d*(?:F|H|Ω|Ω|[Oo]hms?)?)($|[\s/±,;].*))");
  static const RE2 rating(
      R"((?i)^[\s/±,]*(?:\d[\d.]*\s?(?:%|V|m?W|m?A|ppm)|[XYZ]\d[A-Z]|C0G|NP0|0201|0402|0603|0805|1206|1210)($|[\s/,;]))");
  std::string value, rest, letters;
  if (!RE2::FullMatch(element, parts, &value, &rest)) return element;
  RE2::FullMatch(std::string(rest), unit, &letters, &rest);
  while (RE2::Replace(&rest, rating, "\\1")) continue;
  for (const char* micro : {"µ", "μ"}) letters = replace_all(letters, micro, "u");
  return std::string(trim(value + letters + rest));
}

/// The words up to a remark at the end of the line.
std::vector<std::string> element_words(std::string_view line) { return split_words(line.substr(0, line.find(';'))); }

/// Where the nodes of an element end at the latest, counted in words.
std::size_t nodes_end(const std::vector<std::string>& words) {
  switch (ascii_upper(words[0])[0]) {
    case 'E':
    case 'G':
    case 'M': return 5;
    case 'J':
    case 'Q': return 4;
    case 'K':  // couples two inductors
      return 1;
    case 'X': {  // the subcircuit's name stands behind the nodes, and its parameters behind that
      const auto parameter = std::ranges::find_if(
          words, [](const std::string& word) { return contains(word, "=") || ascii_iequals(word, "params:"); });
      return static_cast<std::size_t>(parameter - words.begin()) - 1;
    }
    default: return 3;
  }
}

std::vector<std::string> nodes_of(std::string_view element) {
  const std::vector<std::string> words = element_words(element);
  std::vector<std::string> nodes;
  if (words.empty()) return nodes;
  for (std::size_t i = 1; i < std::min(nodes_end(words), words.size()); ++i) {
    const std::string node = lower(words[i]);
    if (is_one_of(node, {"value", "table", "laplace", "vol", "cur"})) break;  // a source given by an expression
    nodes.push_back(node);
  }
  return nodes;
}

bool is_ground(std::string_view node) { return is_one_of(node, {"0", "gnd"}); }

/// Buses have brackets, and "!" marks a signal that is active low.
bool is_net_name(std::string node) {
  for (char& c : node)
    if (contains("[]<>!~@&^|?", {&c, 1})) c = '_';
  return is_spice_name(node);
}

std::vector<std::string> nets_of(const std::vector<std::string>& elements) {
  std::vector<std::string> nets;
  for (const std::string& element : elements)
    for (const std::string& node : nodes_of(element))
      if (!is_ground(node) && is_net_name(node) && std::ranges::find(nets, node) == nets.end()) nets.push_back(node);
  return nets;
}

/// What people call the unit, as SPICE reads it. Behind an R stand the decimals: 4R7.
std::string_view spice_unit(std::string_view unit) {
  if (unit == "M") return "MEG";
  if (unit == "R") return "";
  return unit;
}

}  // namespace

std::vector<std::string> netlist_lines(std::string_view text) {
  std::vector<std::string> lines = split_lines(replace_all(replace_all(text, "\r\n", "\n"), "\r", "\n"));
  for (std::string& line : lines) line = trim(line);
  return lines;
}

NetlistScan scan_netlist(std::string_view text) {
  std::vector<std::string> lines = joined_lines(text);
  // The first line is the title, whatever it says. ngspice only misses one where a command stands in its place.
  if (!lines.empty() && !contains(".*", lines[0].substr(0, 1))) lines[0].insert(0, "* ");
  NetlistScan scan;
  bool in_control = false;
  int subcircuits = 0;  // that are open
  for (const std::string& line : lines) {
    const std::string command = line.starts_with('.') ? lower(split_words(line)[0]) : "";
    // ngspice knows these by how they begin.
    if (in_control || command.starts_with(".control") || command.starts_with(".endc")) {
      in_control = !command.starts_with(".endc");
    } else if (command == ".end" || brings_in_commands(command)) {
      continue;
    } else if (may_become_a_command(line)) {
      if (is_letter(line[0]))  // without an element it is another circuit
        refuse("netlist_unreadable", fill("ngspice might run this line as a command: {}", {first_chars(line, 80)}),
               "Name the element without the #.");
    } else if (!line.empty() && may_run_other_programs(line)) {
      refuse("netlist_unreadable", fill("this model might run another program: {}", {first_chars(line, 80)}),
             "Leave the model out, or write its type as a plain word.");
    } else if (line.starts_with('_')) {  // so EAGLE writes a part without a mapping
      scan.unmapped.push_back(split_words(line)[0].substr(1));
    } else if (is_one_of(command, {".op", ".tran", ".ac", ".dc", ".noise"})) {
      scan.analyses.push_back(line);
    } else {
      const std::string plain = subcircuits == 0 ? with_plain_value(line) : line;
      scan.body.push_back(plain);
      if (command == ".subckt") ++subcircuits;
      if (command == ".ends") subcircuits = std::max(subcircuits - 1, 0);
      if (subcircuits == 0 && is_element(line)) scan.elements.push_back(plain);
    }
  }
  scan.nets = nets_of(scan.elements);
  return scan;
}

std::optional<std::string> find_element(const NetlistScan& netlist, std::string_view part) {
  const std::string ending = "_" + upper(part);
  for (const std::string& element : netlist.elements) {
    const std::string name = split_words(element)[0];
    if (is_spice_name(name) && (ascii_iequals(name, part) || upper(name).ends_with(ending))) return element;
  }
  return std::nullopt;
}

std::vector<std::string> misread_values(const NetlistScan& netlist) {
  static const RE2 pattern(R"((\d+)([.,]\d+)?(MEG|Meg|meg|[pnuµmkKMGR])?(\d*)(?:[A-Za-zΩ%].*)?)");
  std::vector<std::string> misread;
  for (const std::string& element : netlist.elements) {
    const std::vector<std::string> words = element_words(element);
    if (words.size() < 4 || !contains("RCL", ascii_upper(words[0].substr(0, 1)))) continue;
    std::string whole, fraction, unit, digits;
    if (!RE2::FullMatch(words[3], pattern, &whole, &fraction, &unit, &digits)) continue;
    const bool is_plain = !fraction.starts_with(',') && unit != "M" && (unit.empty() || digits.empty());
    if (is_plain) continue;
    const std::string decimals = fraction.empty() ? digits : fraction.substr(1);
    const std::string number = decimals.empty() ? whole : whole + "." + decimals;
    misread.push_back(fill("{} {} (write {}{})", {words[0], words[3], number, spice_unit(unit)}));
  }
  return misread;
}

std::string element_name(std::string_view element) { return lower(split_words(element)[0]); }

std::vector<std::string> model_names(const std::vector<std::string>& body) {
  std::vector<std::string> names;
  for (const std::string& line : body) {
    if (!lower(line).starts_with(".model")) continue;
    const std::vector<std::string> words = split_words(line);
    if (words.size() > 1) names.push_back(lower(words[1]));
  }
  return names;
}

bool is_spice_name(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
           contains("_$.+-/#:%*", {&c, 1});
  });
}
