#include "designs/footprint_swap.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/base/lands.h"
#include "core/base/text.h"
#include "designs/board_xml.h"
#include "designs/footprint_diff.h"
#include "designs/sheet_document.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/order_numbers.h"
#include "lbr/product.h"

using namespace lbr;

namespace designs {

namespace {

/// Whether the attribute has that value, in any letter case.
bool has_value(const LbrElement& element, std::string_view key, std::string_view value) {
  return ascii_iequals(lbr_attr_text(element.attributes, key), value);
}

void set_or_remove(LbrElement& element, std::string_view key, const std::string& value) {
  remove_attribute(element, key);
  if (!value.empty()) lbr_element_set(element, key, value);
}

const LbrElement& wanted_package(const FootprintSwap& swap) {
  if (const LbrElement* package = lbr_find_named_ci(library_packages(swap.library).children, "package", swap.footprint))
    return *package;
  throw LbrError::refused(fill("footprint {} is not in the library", {swap.footprint}));
}

LbrElement& find_part(LbrElement& board, const std::optional<std::string>& designator) {
  LbrElement* elements = lbr_find_child(board.children, "elements");
  if (!elements || !lbr_find_child(elements->children, "element")) throw LbrError::refused("the board has no parts");
  if (designator) {
    if (LbrElement* part = lbr_find_named_ci(elements->children, "element", *designator)) return *part;
    throw LbrError::refused(fill("no part {} on the board", {*designator}));
  }
  return *lbr_find_child(elements->children, "element");
}

LbrElement& own_library(LbrElement& board, const std::string& name) {
  LbrElement* libraries = lbr_find_child(board.children, "libraries");
  if (!libraries) throw LbrError::refused("the board has no libraries");
  LbrElement* library = lbr_find_named_ci(libraries->children, "library", name);
  return library ? *library : libraries->children.emplace_back(lbr_element_with_attrs("library", {{"name", name}}));
}

void replace_named(LbrElement& container, const LbrElement& by) {
  container.children.remove_if(
      [&](const LbrElement& child) { return child.tag == by.tag && has_value(child, "name", lbr_name(by)); });
  container.children.push_back(by);
}

/// The body's address, with its 3D package copied into the board; nothing when the first
/// 3D package for the footprint has none. `name` is what the board calls the footprint.
std::string bring_body(const LbrElement& library, const LbrElement& package, const std::string& name,
                       LbrElement& into) {
  const LbrElement* packages3d = lbr_find_deep(library, "packages3d");
  if (!packages3d) return {};
  for (const LbrElement& package3d : lbr_children(*packages3d, "package3d")) {
    if (!is_body_of(package3d, lbr_name(package))) continue;
    const std::string& link = package3d_link(package3d);
    if (link.empty()) return {};
    LbrElement body = package3d;
    if (!is_body_of(body, name))
      lbr_container_elem(body, "packageinstances")
          .children.push_back(lbr_element_with_attrs("packageinstance", {{"name", name}}));
    replace_named(lbr_container_elem(into, "packages3d"), body);
    return link;
  }
  return {};
}

bool has_pad(const LbrElement& package, const std::string& name) {
  return std::ranges::any_of(package_pads(package), [&](const PadPlace& pad) { return pad.name == name; });
}

/// What the footprint can be called in the board's library: other parts with one of that name keep their copper.
std::string name_on_board(const LbrElement& board, const LbrElement& changed, const LbrElement& library,
                          const LbrElement& package) {
  const std::string& name = lbr_name(package);
  const LbrElements& packages = lbr_contents(library, "packages");
  const LbrElement* known = lbr_find_named_ci(packages, "package", name);
  const bool is_shared = std::ranges::any_of(lbr_contents(board, "elements"), [&](const LbrElement& part) {
    return &part != &changed && has_value(part, "library", lbr_name(library)) && has_value(part, "package", name);
  });
  if (!known || !is_shared || footprint_diff(*known, package).is_null()) return name;
  return lbr_free_name(packages, "package", name);
}

/// Whether one part fits both, as with a corrected footprint.
bool is_same_land(const LbrElement& one, const LbrElement& other) {
  Land lands[] = {{lbr_name(one), {}}, {lbr_name(other), {}}};
  std::multiset<std::string> names[2];
  for (std::size_t i = 0; i < 2; ++i)
    for (const PadPlace& pad : package_pads(i == 0 ? one : other)) {
      lands[i].pads.emplace_back(pad.at.x, pad.at.y);
      names[i].insert(pad.name);
    }
  return names[0] == names[1] && fit_one_part(lands[0], lands[1]);
}

/// The numbers of a part with another land buy the old one.
void drop_order_numbers(LbrElement& part, const std::vector<std::string>& kept, Json& dropped) {
  part.children.remove_if([&](const LbrElement& attribute) {
    const std::string& name = lbr_name(attribute);
    if (attribute.tag != "attribute" || !lbr_is_order_number(name) ||
        std::ranges::any_of(kept, [&](const std::string& one) { return ascii_iequals(one, name); }))
      return false;
    dropped.set(name, lbr_attr_text(attribute.attributes, "value"));
    return true;
  });
}

/// What Fusion notes on a part about its footprint: a body in place of the library's, rings of single pads.
void forget_old_footprint(LbrElement& part, const LbrElement& package) {
  remove_attribute(part, "override_package3d_urn");
  remove_attribute(part, "override_locally_modified");
  part.children.remove_if([&](const LbrElement& pad) { return pad.tag == "pad" && !has_pad(package, lbr_name(pad)); });
}

/// `left` gets the pads and the nets that they were on.
void disconnect(LbrElement& signals, std::string_view part, Json& left) {
  for (LbrElement& signal : lbr_children(signals, "signal"))
    signal.children.remove_if([&](const LbrElement& child) {
      if (child.tag != "contactref" || !has_value(child, "element", part)) return false;
      left.push_back(Json::object({{"pad", lbr_attr_text(child.attributes, "pad")}, {"net", lbr_name(signal)}}));
      return true;
    });
}

using PadsOfPads = std::map<std::string, std::vector<std::string>>;

/// Whether the part is a product of that device, by its value or an order number.
bool is_called_so(const LbrElement& part, const LbrElement& component, const LbrElement& device) {
  std::vector<std::string> names{lbr_attr_text(part.attributes, "value")};
  for (const LbrElement& attribute : part.children)
    if (lbr_is_order_number(lbr_name(attribute))) names.push_back(lbr_attr_text(attribute.attributes, "value"));
  const std::vector<std::string> ratings = lbr_ratings(component, device);
  return std::ranges::any_of(names, [&](const std::string& name) {
    return !name.empty() && std::ranges::any_of(ratings, [&](const std::string& rating) {
      return lbr_naming(name, component, device, rating) >= LbrNaming::loosely;
    });
  });
}

/// The pads that take over from those of the part's footprint: what the same pins of its component are joined to. A
/// board doesn't tell that. Where none of the library's is called as the part is, all count, and there is nothing for a
/// pad on which they don't agree.
PadsOfPads heirs_of_pads(const LbrElement& library, const LbrElement& part, std::string_view to) {
  using Candidates = std::map<std::string, std::set<std::vector<std::string>>>;
  Candidates of_all, of_its_own;
  for (const LbrElement* component : lbr_find_all_deep(library, "deviceset"))
    for (const LbrElement& old : lbr_contents(*component, "devices"))
      for (const LbrElement& now : lbr_contents(*component, "devices")) {
        if (!has_value(old, "package", lbr_attr_text(part.attributes, "package")) || !has_value(now, "package", to))
          continue;
        const bool is_own = is_called_so(part, *component, old);
        PinPadMap new_pads = sheet_device_connects(&now);
        for (const auto& [pin, pads] : sheet_device_connects(&old))
          for (const std::string& pad : pads) {
            of_all[pad].insert(new_pads[pin]);
            if (is_own) of_its_own[pad].insert(new_pads[pin]);
          }
      }
  PadsOfPads heirs;
  for (const auto& [pad, new_pads] : of_its_own.empty() ? of_all : of_its_own)
    if (new_pads.size() == 1) heirs[pad] = *new_pads.begin();
  return heirs;
}

/// The nets of the old pads, for the pads of the new footprint. `lost` gets those that have none there.
std::vector<std::pair<std::string, std::string>> inherited(const Json& old_nets, const PadsOfPads& heirs, Json& lost) {
  std::vector<std::pair<std::string, std::string>> assigns;
  for (const Json& old : old_nets.items()) {
    const auto found = heirs.find(old["pad"].as_text());
    if (found == heirs.end() || found->second.empty())
      lost.push_back(old);
    else
      for (const std::string& pad : found->second) assigns.emplace_back(pad, old["net"].as_text());
  }
  return assigns;
}

void connect(LbrElement& signals, const LbrElement& package,
             const std::vector<std::pair<std::string, std::string>>& assigns, FootprintSwapReport& report) {
  std::map<std::string, std::string> net_of_pad;
  for (const auto& [wanted, net] : assigns) {
    bool known = false;
    for (const PadPlace& pad : package_pads(package)) {
      if (net.empty() || (pad.name != wanted && pad.name.substr(0, pad.name.find('@')) != wanted)) continue;
      known = true;
      const auto [entry, is_free] = net_of_pad.emplace(pad.name, net);
      if (is_free) {
        signal_named(signals, net)
            .children.push_back(
                lbr_element_with_attrs("contactref", {{"element", report.designator}, {"pad", pad.name}}));
        ++report.pads_wired;
      } else if (entry->second != net) {
        report.conflicts.push_back(Json::object({{"pad", pad.name}, {"want", net}, {"already", entry->second}}));
      }
    }
    if (!known) report.unknown_pads.push_back(Json::object({{"pad", wanted}, {"net", net}}));
  }
}

}  // namespace

FootprintSwapReport swap_footprint(LbrElement& board_document, const FootprintSwap& swap) {
  const LbrElement& wanted = wanted_package(swap);
  LbrElement package = lbr_package_for(board_document, wanted, swap.library);
  LbrElement& board = board_of(board_document);
  LbrElement& part = find_part(board, swap.designator);
  LbrElement& library = own_library(board, swap.library_name);
  const LbrElement* old = package_of_part(board, part);
  const bool same_land = old && is_same_land(*old, package);
  const PadsOfPads heirs = heirs_of_pads(swap.library, part, lbr_name(wanted));
  const std::string name = name_on_board(board, part, library, package);
  FootprintSwapReport report{
      .designator = lbr_name(part), .from = lbr_attr_text(part.attributes, "package"), .to = name};

  const std::string body = bring_body(swap.library, package, name, library);
  report.has_3d = !body.empty();
  lbr_element_set(package, "name", name);
  replace_named(lbr_container_elem(library, "packages"), package);
  lbr_element_set(part, "library", lbr_name(library));
  lbr_element_set(part, "package", name);
  // Libraries from the cloud go by their address as well.
  set_or_remove(part, "library_urn", lbr_attr_text(library.attributes, "urn"));
  set_or_remove(part, "package3d_urn", body);
  forget_old_footprint(part, package);
  if (!same_land && !ascii_iequals(report.from, lbr_name(wanted)))
    drop_order_numbers(part, swap.kept_attributes, report.numbers_dropped);

  LbrElement& signals = board_section(board, "signals");
  disconnect(signals, report.designator, report.old_nets);
  std::vector<std::pair<std::string, std::string>> assigns = swap.assigns;
  if (assigns.empty()) assigns = inherited(report.old_nets, heirs, report.lost_connections);
  connect(signals, package, assigns, report);
  return report;
}

}  // namespace designs
