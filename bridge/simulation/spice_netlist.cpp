#include "bridge/simulation/spice_netlist.h"

#include <re2/re2.h>

#include <algorithm>
#include <cctype>
#include <cmath>

#include "bridge/common/refusal.h"
#include "core/base/lands.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/base/value_words.h"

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

/// Whether it only says how good or large a part of some value is: 1%, "50 V X7R", 0603.
bool only_rates(std::string_view text) {
  const std::vector<ValueWord> words = value_words(text);
  return !rating_text("", text).empty() || (words.size() == 1 && words[0].quantity && !chip_size(text).empty());
}

/// As "µH" is behind "4.7".
bool is_unit_of(const std::string& number, const std::string& unit) {
  const std::vector<ValueWord> words = value_words(number + unit);
  return number.find_first_not_of("0123456789.,") == std::string::npos && words.size() == 1 && words[0].quantity &&
         !(words[0].quantity->prefix + words[0].quantity->unit).empty();
}

/// Resistors, capacitors and inductors with their value as ngspice reads it. Behind "10k 1%" and "100nF 50V" it would
/// take the second number, it knows one of the two letters for micro, and a blank ends a number.
std::string with_plain_value(const std::string& element) {
  static const RE2 parts(R"(([RrCcLl]\S*\s+\S+\s+\S+\s+)(\d.*))");
  static const RE2 word(R"(([\s/;,±]*(?:\d[\d.,]*)?[^\s/;,±]*))");
  std::string nodes, text;
  if (!RE2::FullMatch(element, parts, &nodes, &text)) return element;
  std::vector<std::string> words;
  re2::StringPiece left(text);
  for (std::string each; !left.empty() && RE2::Consume(&left, word, &each);) words.push_back(each);

  std::string value = words[0], rest;
  for (std::size_t i = 1; i < words.size(); ++i) {
    if (i == 1 && is_unit_of(value, words[i]))
      value += trim(words[i]);
    else
      rest += words[i];
    if (only_rates(rest)) rest.clear();
  }
  for (const char* micro : {"µ", "μ"}) value = replace_all(value, micro, "u");
  return nodes + value + rest;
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

/// The power of ten that a letter behind a number stands for. SPICE ignores all others, but takes a farad for femto.
int spice_power(std::string_view letters) {
  constexpr std::pair<std::string_view, int> kPowers[] = {{"MEG", 6}, {"T", 12}, {"G", 9},   {"K", 3},  {"M", -3},
                                                          {"U", -6},  {"N", -9}, {"P", -12}, {"F", -15}};
  for (const auto& [letter, power] : kPowers)
    if (ascii_upper(letters.substr(0, letter.size())) == letter) return power;
  return 0;
}

/// The value as SPICE should have it if it reads another one than people do, else "".
std::string corrected(const std::string& value) {
  static const RE2 number(R"((\d+(?:\.\d*)?)(.*))");
  const std::vector<ValueWord> words = value_words(value);
  std::string digits, letters;
  if (words.empty() || !words[0].quantity || !RE2::FullMatch(value, number, &digits, &letters)) return {};
  const auto& [amount, prefix, unit] = *words[0].quantity;
  const double read = parse_number(fill("{}e{}", {digits, std::to_string(spice_power(letters))})).value_or(0);
  if (std::abs(read - amount) <= 1e-6 * amount) return {};
  const std::string letter = prefix == "M" ? "MEG" : prefix;
  return plain_number_text(round_to(amount / std::pow(10, spice_power(letter)), 9)) + letter;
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
  std::vector<std::string> misread;
  for (const std::string& element : netlist.elements) {
    const std::vector<std::string> words = element_words(element);
    if (words.size() < 4 || !contains("RCL", ascii_upper(words[0].substr(0, 1)))) continue;
    if (const std::string plain = corrected(words[3]); !plain.empty())
      misread.push_back(fill("{} {} (write {})", {words[0], words[3], plain}));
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
