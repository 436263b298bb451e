#include "bridge/proving/part_to_prove.h"

#include <algorithm>

#include "bridge/common/library_edit.h"
#include "bridge/views/part_in_3d.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "lbr/connects_check.h"
#include "lbr/lint.h"

namespace {

using Names = std::vector<std::string>;

constexpr std::size_t kListedNames = 10;
constexpr const char* kOnlyPackageNote =
    "deviceset {} is not in this library; it has exactly one package ({}), so the footprint was proved against that";

bool holds(const Names& names, const std::string& name) { return std::ranges::find(names, name) != names.end(); }

/// A device without a footprint has the empty name, which is left out.
Names used_by(const lbr::LbrListing::NamesByDeviceset& names, const std::string& part) {
  const auto found = names.find(part);
  Names used = found == names.end() ? Names() : found->second;
  std::erase(used, "");
  return used;
}

/// A symbol that only happens to have the part's name is no evidence of the part.
std::string symbol_of(const PartToProve& part) {
  const Names symbols = used_by(part.names.gate_symbols, part.name);
  return symbols.empty() || holds(symbols, part.name) ? part.name : symbols.front();
}

void choose_packages(PartToProve& part) {
  const Names& all = part.names.packages;
  if (const Names own = used_by(part.names.device_packages, part.name); !own.empty()) {
    part.packages.assign(own.begin(), own.end());
  } else if (all.size() == 1 && all.front() != part.name) {
    part.packages = {all.front()};
    part.package_note = fill(kOnlyPackageNote, {py_str_literal(part.name), all.front()});
  } else {
    part.packages = {holds(all, part.name) ? std::optional(part.name) : std::nullopt};
  }
}

/// The first component on that footprint that is linked to a 3D package, else the first; empty without any.
std::string component_on(const PartToProve& part, const std::string& footprint) {
  std::string first;
  for (const std::string& component : part.names.devicesets) {
    if (!holds(used_by(part.names.device_packages, component), footprint)) continue;
    if (!linked_package3d_urn(part.library, component, footprint).empty()) return component;
    if (first.empty()) first = component;
  }
  return first;
}

/// The editors show components, so a footprint is proved through one that has it.
void choose_component(PartToProve& part) {
  const std::optional<std::string>& footprint = part.packages.front();
  const bool is_component = lbr::str_list_find_ci(part.names.devicesets, part.name) != nullptr;
  const std::string other = footprint && !is_component ? component_on(part, *footprint) : "";
  part.component = other.empty() ? part.name : other;
  if (footprint == part.name) part.name = part.component;
}

Json artifact(Names names) {
  names.resize(std::min(names.size(), kListedNames));
  return Json::object({{"present", !names.empty()}, {"names", names}});
}

/// What the library's lint calls an error in the part or on its footprints. A pin without a pad keeps the part from
/// working; the others may be meant, as pads that touch under a chip.
void take_findings(PartToProve& part, const std::string& library_text) {
  Json names = Json::array({part.component});
  for (const std::optional<std::string>& footprint : part.packages)
    if (footprint) names.push_back(*footprint);
  const Json lint = lint_library_text(library_text, names);
  for (const char* list : {"findings", "alsoFound"}) {
    for (const Json& finding : lint[list].items()) {
      const std::string &rule = finding["rule"].as_text(), &name = finding["name"].as_text();
      // Fiducials have no pins, and logos no pads either.
      if (finding["severity"].as_text() != "error" || rule == "no_pins" || rule == "no_pads") continue;
      Names& told = rule == "pin_without_pad" ? part.missing : part.notes;
      told.push_back(fill("{}({}: {})", {rule, name, finding["detail"].as_text()}));
    }
  }
}

/// One pin hides the other, and a wire joins both.
Names stacked_pins(const PartToProve& part) {
  Names faults;
  const Names symbols = used_by(part.names.gate_symbols, part.component);
  for (const lbr::LbrFinding& finding : lbr::lbr_geometry_findings(part.library))
    if (finding["code"].as_text() == "symbol_pins_stacked" && holds(symbols, finding["symbol"].as_text()))
      faults.push_back(fill("symbol_pins_stacked({}: {})", {finding["symbol"].as_text(), finding["detail"].as_text()}));
  return faults;
}

void take_stock(PartToProve& part, const std::string& library_text) {
  const lbr::LbrListing& names = part.names;
  const lbr::LbrConnectsReport connects = lbr::lbr_check_connects(part.library, part.component);
  part.artifacts = Json::object({{"symbol", artifact(names.symbols)},
                                 {"footprint", artifact(names.packages)},
                                 {"package3d", artifact(names.packages3d)},
                                 {"deviceset", artifact(names.devicesets)},
                                 {"connects", lbr::connects_report_to_json(connects)}});
  for (const char* kind : {"symbol", "footprint", "package3d"})
    if (!part.artifacts[kind]["present"].is_true()) part.missing.push_back(kind);
  if (!names.symbols.empty() && !names.packages.empty() && !connects.ok)
    part.missing.push_back(fill("connects({})", {connects.why.value_or("invalid")}));
  take_findings(part, library_text);
  for (std::string& fault : stacked_pins(part)) part.missing.push_back(std::move(fault));
  for (const std::optional<std::string>& footprint : part.packages)
    if (footprint && !names.packages3d.empty() &&
        linked_package3d_urn(part.library, part.component, *footprint).empty())
      part.missing.push_back(fill("package3d({} on {} is linked to none)", {part.component, *footprint}));
}

/// The component or footprint that a caller's word means, as the library writes it; the word itself without one.
std::string stored_name(const lbr::LbrListing& names, const std::string& asked) {
  if (holds(names.devicesets, asked) || holds(names.packages, asked)) return asked;
  for (const Names* kind : {&names.devicesets, &names.packages})
    if (const std::string* stored = lbr::str_list_find_ci(*kind, asked)) return *stored;
  return asked;
}

}  // namespace

std::optional<PartToProve> read_part_to_prove(const std::string& library_path, std::string_view name) {
  PartToProve part;
  part.library = read_library_tree(library_path);
  if (part.library.tag != "eagle") return std::nullopt;
  part.names = lbr::lbr_list_library(part.library);
  if (part.names.symbols.empty() && part.names.packages.empty() && part.names.devicesets.empty()) return std::nullopt;

  part.name = stored_name(part.names, std::string(trim(name)));
  if (part.name.empty() && !part.names.devicesets.empty()) part.name = part.names.devicesets.front();
  choose_packages(part);
  choose_component(part);
  part.symbol = symbol_of(part);
  take_stock(part, read_file(library_path).text);
  return part;
}
