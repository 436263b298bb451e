#include "designs/netlist.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>
#include <unordered_set>

#include "core/base/text.h"
#include "designs/sheet_document.h"

using namespace lbr;

namespace designs {

namespace {

/// Modules may hold instances of others.
constexpr int kDeepestModule = 16;

using Names = std::unordered_map<std::string, std::string>;

class NetlistCompiler {
 public:
  explicit NetlistCompiler(const LbrElement& schematic) : schematic_(schematic), libraries_(schematic) {
    add_sheets(schematic, "", {}, 0);
  }

  SheetNetlist finish() {
    std::erase_if(netlist_.nets, [](const auto& net) { return net.second.empty(); });
    return std::move(netlist_);
  }

 private:
  /// Sheets of the schematic itself or of a module. `ports` gives the outer nets that some
  /// of a module's nets belong to.
  void add_sheets(const LbrElement& scope, const std::string& prefix, const Names& ports, int depth) {
    std::unordered_map<std::string, PinPadMap> pads_of;
    for (const LbrElement& part : lbr_contents(scope, "parts"))
      if (part.tag == "part") pads_of[lbr_name(part)] = pads_of_part(part);

    std::unordered_map<std::string, Names> ports_of;
    for (const LbrElement* net : lbr_find_all_deep(sheets(scope), "net")) {
      const auto outer = ports.find(lbr_name(*net));
      const std::string name = outer == ports.end() ? prefix + lbr_name(*net) : outer->second;
      std::set<std::string>& pads = netlist_.nets[name];
      for (const LbrElement* pin : lbr_find_all_deep(*net, "pinref")) add_pin(*pin, prefix, pads_of, pads);
      for (const LbrElement* port : lbr_find_all_deep(*net, "portref"))
        ports_of[lbr_attr_text(port->attributes, "moduleinst")][lbr_attr_text(port->attributes, "port")] = name;
    }

    if (depth == kDeepestModule) return;
    for (const LbrElement* instance : lbr_find_all_deep(sheets(scope), "moduleinst")) {
      const LbrElement* module =
          lbr_find_named(lbr_contents(schematic_, "modules"), "module", lbr_attr_text(instance->attributes, "module"));
      if (!module || !open_modules_.insert(module).second) continue;
      add_sheets(*module, prefix + lbr_name(*instance) + ":", ports_of[lbr_name(*instance)], depth + 1);
      open_modules_.erase(module);
    }
  }

  static const LbrElement& sheets(const LbrElement& scope) {
    static const LbrElement kNone;
    const LbrElement* sheets = lbr_find_child(scope.children, "sheets");
    return sheets ? *sheets : kNone;
  }

  PinPadMap pads_of_part(const LbrElement& part) const {
    const LbrElement* deviceset = libraries_.deviceset(part);
    return sheet_device_connects(deviceset ? sheet_find_device(*deviceset, lbr_attr_text(part.attributes, "device"))
                                           : nullptr);
  }

  void add_pin(const LbrElement& pin, const std::string& prefix,
               const std::unordered_map<std::string, PinPadMap>& pads_of, std::set<std::string>& net) {
    const auto text = [&](std::string_view key) -> const std::string& { return lbr_attr_text(pin.attributes, key); };
    const std::string part = prefix + text("part");
    if (const auto known = pads_of.find(text("part")); known != pads_of.end()) {
      const auto pads = known->second.find(pin_key(text("gate"), text("pin")));
      if (pads != known->second.end() && !pads->second.empty()) {
        for (const std::string& pad : pads->second) net.insert(part + "." + pad);
        return;
      }
    }
    netlist_.pins_without_pad.insert(fill("{}.{}.{}", {part, text("gate"), text("pin")}));
  }

  const LbrElement& schematic_;
  const SheetLibraryIndex libraries_;
  std::unordered_set<const LbrElement*> open_modules_;  // a file could make a circle of them
  SheetNetlist netlist_;
};

std::set<std::string> pads_in(const Json& list) {
  std::set<std::string> pads;
  for (const Json& pad : list.items())
    if (pad.is_text()) pads.insert(pad.as_text());
  return pads;
}

Json pads_json(const std::set<std::string>& pads) { return Json::Array(pads.begin(), pads.end()); }

Json difference(const std::set<std::string>& pads, const std::set<std::string>& without) {
  Json::Array rest;
  std::ranges::set_difference(pads, without, std::back_inserter(rest));
  return rest;
}

/// The net of exactly that name, else one that differs in ASCII case only.
NetMap::const_iterator find_net(const NetMap& nets, const std::string& name) {
  const auto exact = nets.find(name);
  return exact != nets.end()
             ? exact
             : std::ranges::find_if(nets, [&](const auto& net) { return ascii_iequals(net.first, name); });
}

/// The expected pads, as the net writes those that differ in ASCII case only.
std::set<std::string> in_words_of(const std::set<std::string>& net, const std::set<std::string>& expected) {
  std::set<std::string> pads;
  for (const std::string& pad : expected) {
    const auto same = std::ranges::find_if(net, [&](const std::string& one) { return ascii_iequals(one, pad); });
    pads.insert(net.contains(pad) || same == net.end() ? pad : *same);
  }
  return pads;
}

}  // namespace

SheetNetlist sheet_compile_netlist(const LbrElement& schematic) { return NetlistCompiler(schematic).finish(); }

NetMap read_nets(const Json& nets) {
  NetMap map;
  for (const auto& [name, pads] : nets.members()) map[name] = pads_in(pads);
  return map;
}

Json nets_json(const NetMap& nets) {
  Json json = Json::object();
  for (const auto& [name, pads] : nets) json.set(name, pads_json(pads));
  return json;
}

Json compare_nets(const NetMap& nets, const Json& expect) {
  Json mismatches = Json::array();
  std::unordered_set<std::string> expected;
  for (const auto& [name, list] : expect.members()) {
    const auto net = find_net(nets, name);
    if (net != nets.end()) expected.insert(net->first);
    const std::set<std::string> pads = net == nets.end() ? std::set<std::string>() : net->second;
    const std::set<std::string> wanted = in_words_of(pads, pads_in(list));
    if (net == nets.end() || pads != wanted)
      mismatches.push_back(
          Json::object({{"net", name}, {"missing", difference(wanted, pads)}, {"extra", difference(pads, wanted)}}));
  }
  for (const auto& [name, pads] : nets)
    if (!expected.contains(name)) mismatches.push_back(Json::object({{"net", name}, {"unexpected", pads_json(pads)}}));
  return mismatches;
}

}  // namespace designs
