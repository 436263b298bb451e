// The schematic as its reviews see it: every placed pin with its electrical type
// and net, every net with its pins, and a guess of what each part is.
#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/check_input.h"

namespace eda {

struct SchNet;

struct SchPin {
  std::string designator, number, name, gate;
  std::string type;             // input, power, not_connected ..., whatever the tool calls it
  const SchNet* net = nullptr;  // null: on none

  /// "U1.8", as the sheet writes it.
  std::string label() const { return designator + "." + number; }
};

enum class PartRole { capacitor, resistor, led, regulator, ic, connector, other };

struct SchPart {
  std::string designator, lib_ref, value;
  std::vector<const SchPin*> pins;
  PartRole role = PartRole::other;
};

/// One pin of a net as the netlist names it; the sheets may lack it.
struct SchNode {
  std::string designator;
  const SchPin* pin = nullptr;
  const SchPart* part = nullptr;

  bool is(PartRole role) const { return part && part->role == role; }
};

struct SchNet {
  std::string name;
  const Json* entries = nullptr;  // the netlist's list: "U1.8", ...
  std::vector<SchNode> nodes;
  bool ground = false, supply = false;
};

/// A part with two pins, seen from a net that it is on.
struct TwoPinPart {
  const SchPart* part;
  const SchNet* other_net;  // the same net when both pins are on it
};

class Schematic {
 public:
  /// `nets` is an object from a net's name to the list of its pins. Both must
  /// outlive the schematic.
  Schematic(const Json::Array& sheet_parts, const Json& nets);
  Schematic(const Schematic&) = delete;

  const Json::Array& sheet_parts() const { return sheet_parts_; }
  /// In the netlist's order.
  const std::vector<SchNet>& nets() const { return nets_; }
  /// By "U1.8" in upper case, in byte order.
  const std::map<std::string, SchPin>& pins() const { return pins_; }
  /// By designator, in byte order.
  const std::map<std::string, SchPart>& parts() const { return parts_; }

  /// In designator order.
  std::vector<TwoPinPart> two_pin_parts_on_net(const SchNet& net, PartRole role) const;
  std::vector<const SchPart*> caps_to_ground(const SchNet& net) const;

 private:
  void read_pins();
  void read_parts();
  void read_nodes();
  void index_two_pin_parts();

  const Json::Array& sheet_parts_;
  std::vector<SchNet> nets_;
  std::map<std::string, SchPin> pins_;
  std::map<std::string, SchPart> parts_;
  std::map<const SchNet*, std::vector<TwoPinPart>> two_pin_parts_;
};

/// The net and all that are one line with it: behind jumpers, ferrites and resistors of up to 100 ohm. It ends at
/// supplies and ground.
std::set<const SchNet*> line_of(const SchNet& net);
/// The net and all that are one with it until somebody cuts a jumper. It ends at supplies and ground.
std::set<const SchNet*> behind_closed_jumpers(const SchNet& net);

/// For checks that need them, and end without.
const Json::Array& required_sheet_parts(const CheckInput& input);
/// Whether a sheet part stands for one on the board: it has a designator, and
/// pads unless it has no pins at all (supply symbols and frames have none).
bool is_board_part(const Json& sheet_part);

/// RESET for reset and for its inverted spellings: ~{RESET}, /RESET, !RESET!.
std::string normalize_pin_name(std::string_view name);

/// NC and the like, by its name or its type.
bool is_meant_to_be_open(const SchPin& pin);

/// The first of these members that is a text with at least one character, else "".
std::string first_text_field(const Json& record, std::initializer_list<std::string_view> names);

}  // namespace eda
