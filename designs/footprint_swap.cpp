#include "designs/footprint_swap.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/base/text.h"
#include "designs/board_xml.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

using namespace lbr;

namespace designs {

namespace {

bool is_attribute(const LbrElement& element, std::string_view key, std::string_view value) {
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
  LbrElement* part = !elements    ? nullptr
                     : designator ? lbr_find_named_ci(elements->children, "element", *designator)
                                  : lbr_find_child(elements->children, "element");
  if (part) return *part;
  throw LbrError::refused(elements && designator ? fill("no part {} on the board", {*designator})
                                                 : "the board has no parts");
}

LbrElement& own_library(LbrElement& board, const std::string& name) {
  LbrElement* libraries = lbr_find_child(board.children, "libraries");
  if (!libraries) throw LbrError::refused("the board has no libraries");
  LbrElement* library = lbr_find_named_ci(libraries->children, "library", name);
  return library ? *library : libraries->children.emplace_back(lbr_element_with_attrs("library", {{"name", name}}));
}

void replace_named(LbrElement& container, const LbrElement& by) {
  container.children.remove_if(
      [&](const LbrElement& child) { return child.tag == by.tag && is_attribute(child, "name", lbr_name(by)); });
  container.children.push_back(by);
}

/// The body's address, with its 3D package copied into the board; nothing when the first
/// 3D package for the footprint has none.
std::string bring_body(const LbrElement& library, const LbrElement& package, LbrElement& into) {
  const LbrElement* packages3d = lbr_find_deep(library, "packages3d");
  if (!packages3d) return {};
  for (const LbrElement& package3d : lbr_children(*packages3d, "package3d")) {
    if (!is_body_of(package3d, lbr_name(package))) continue;
    const std::string& link = package3d_link(package3d);
    if (!link.empty()) replace_named(lbr_container_elem(into, "packages3d"), package3d);
    return link;
  }
  return {};
}

bool has_pad(const LbrElement& package, const std::string& name) {
  return std::ranges::any_of(package_pads(package), [&](const PadPlace& pad) { return pad.name == name; });
}

/// Other parts with the same footprint get the library's too: none may lose a pad that is
/// on a net, since no editor opens such a board.
void check_other_parts(const LbrElement& board, const LbrElement& changed, const LbrElement& package) {
  std::set<std::string> others;
  for (const LbrElement& part : lbr_contents(board, "elements"))
    if (&part != &changed && is_attribute(part, "library", lbr_attr_text(changed.attributes, "library")) &&
        is_attribute(part, "package", lbr_name(package)))
      others.insert(upper(lbr_name(part)));
  for (const LbrElement& signal : lbr_contents(board, "signals"))
    for (const LbrElement& contact : lbr_children(signal, "contactref")) {
      const std::string& part = lbr_attr_text(contact.attributes, "element");
      const std::string& pad = lbr_attr_text(contact.attributes, "pad");
      if (others.contains(upper(part)) && !has_pad(package, pad))
        throw LbrError::refused(fill("{} has the footprint {} as well, and would lose its pad {}, which is on {}",
                                     {part, lbr_name(package), pad, lbr_name(signal)}));
    }
}

/// What Fusion notes on a part about its footprint: a body in place of the library's, rings of single pads.
void forget_old_footprint(LbrElement& part, const LbrElement& package) {
  remove_attribute(part, "override_package3d_urn");
  remove_attribute(part, "override_locally_modified");
  part.children.remove_if([&](const LbrElement& pad) { return pad.tag == "pad" && !has_pad(package, lbr_name(pad)); });
}

void disconnect(LbrElement& signals, std::string_view part) {
  for (LbrElement& signal : lbr_children(signals, "signal"))
    signal.children.remove_if(
        [&](const LbrElement& child) { return child.tag == "contactref" && is_attribute(child, "element", part); });
}

LbrElement& signal_named(LbrElement& signals, const std::string& name) {
  LbrElement* signal = lbr_find_named(signals.children, "signal", name);
  return signal ? *signal : signals.children.emplace_back(lbr_element_with_attrs("signal", {{"name", name}}));
}

void connect(LbrElement& signals, const LbrElement& package, const FootprintSwap& swap, FootprintSwapReport& report) {
  std::map<std::string, std::string> net_of_pad;
  for (const auto& [wanted, net] : swap.assigns) {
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
  const LbrElement package = lbr_package_for(board_document, wanted_package(swap), swap.library);
  LbrElement& board = board_element(board_document);
  LbrElement& part = find_part(board, swap.designator);
  LbrElement& library = own_library(board, swap.library_name);
  FootprintSwapReport report{
      .designator = lbr_name(part), .from = lbr_attr_text(part.attributes, "package"), .to = lbr_name(package)};

  lbr_element_set(part, "library", lbr_name(library));
  lbr_element_set(part, "package", report.to);
  // Libraries from the cloud go by their address as well.
  set_or_remove(part, "library_urn", lbr_attr_text(library.attributes, "urn"));
  check_other_parts(board, part, package);
  replace_named(lbr_container_elem(library, "packages"), package);
  const std::string body = bring_body(swap.library, package, library);
  set_or_remove(part, "package3d_urn", body);
  forget_old_footprint(part, package);
  report.has_3d = !body.empty();

  LbrElement& signals = board_section(board, "signals");
  disconnect(signals, report.designator);
  connect(signals, package, swap, report);
  return report;
}

}  // namespace designs
