// Reading a SPICE netlist: which parts it leaves out, which nets can be probed, and what can be changed between runs.
// The netlist of the open design is written in Fusion (fusion/schematic/sch_spice.py).
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct NetlistScan {
  std::vector<std::string> unmapped;  // parts without a SPICE model
  std::vector<std::string> analyses;  // the netlist's own analysis lines
  std::vector<std::string> body;      // the lines that go into a deck, after its title
  std::vector<std::string> elements;  // those that are elements of the circuit itself, not of a subcircuit
  std::vector<std::string> nets;      // in lower case, without ground
};

/// Trimmed. A carriage return ends a line too: ngspice would skip it, and see a word where there were two.
std::vector<std::string> netlist_lines(std::string_view text);

/// Lines that continue another are joined to it. Nothing is kept by which ngspice would run a command or read a file
/// of lines: see `with_included_files`. Throws Refusal.
NetlistScan scan_netlist(std::string_view text);

/// The line of a part: R4 is found as R4 and as R_R4.
std::optional<std::string> find_element(const NetlistScan& netlist, std::string_view part);
/// The resistors, capacitors and inductors whose values SPICE reads otherwise than people do, each with what to write:
/// to it 1M is a thousandth, 4k7 is 4k, and a comma ends a number.
std::vector<std::string> misread_values(const NetlistScan& netlist);
/// The name by which ngspice's commands know an element.
std::string element_name(std::string_view element);
/// The models that the netlist defines, in lower case.
std::vector<std::string> model_names(const std::vector<std::string>& body);

/// Whether ngspice's command language takes the text as a name and nothing else.
bool is_spice_name(std::string_view text);
