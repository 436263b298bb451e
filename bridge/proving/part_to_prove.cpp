#include "bridge/proving/part_to_prove.h"

#include <algorithm>

#include "bridge/common/library_edit.h"
#include "bridge/views/part_in_3d.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "lbr/connects_check.h"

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

/// The connects of other parts say nothing about this one.
bool has_pins_but_no_connects(const PartToProve& part) {
  const lbr::LbrElement* library = lbr::lbr_find_deep(part.library, "library");
  if (!library) return false;
  const lbr::LbrElement* deviceset =
      lbr::lbr_find_named(lbr::lbr_contents(*library, "devicesets"), "deviceset", part.name);
  if (!deviceset || lbr::lbr_find_deep(*deviceset, "connect")) return false;
  return std::ranges::any_of(used_by(part.names.gate_symbols, part.name), [&](const std::string& name) {
    const lbr::LbrElement* symbol = lbr::lbr_find_named(lbr::lbr_contents(*library, "symbols"), "symbol", name);
    return symbol && lbr::lbr_has_child(symbol->children, "pin");
  });
}

void take_stock(PartToProve& part) {
  const lbr::LbrListing& names = part.names;
  lbr::LbrConnectsReport connects = lbr::lbr_check_connects(part.library);
  if (connects.ok && has_pins_but_no_connects(part)) {
    connects.ok = false;
    connects.why = "no connects in " + part.name;
  }
  part.artifacts = Json::object({{"symbol", artifact(names.symbols)},
                                 {"footprint", artifact(names.packages)},
                                 {"package3d", artifact(names.packages3d)},
                                 {"deviceset", artifact(names.devicesets)},
                                 {"connects", lbr::connects_report_to_json(connects)}});
  for (const char* kind : {"symbol", "footprint", "package3d"})
    if (!part.artifacts[kind]["present"].is_true()) part.missing.push_back(kind);
  if (!names.symbols.empty() && !names.packages.empty() && !connects.ok)
    part.missing.push_back(fill("connects({})", {connects.why.value_or("invalid")}));
  for (const std::optional<std::string>& footprint : part.packages)
    if (footprint && !names.packages3d.empty() &&
        linked_package3d_urn(part.library, part.component, *footprint).empty())
      part.missing.push_back(fill("package3d({} on {} is linked to none)", {part.component, *footprint}));
}

}  // namespace

std::optional<PartToProve> read_part_to_prove(const std::string& library_path, std::string_view name) {
  PartToProve part;
  part.library = read_library_tree(library_path);
  if (part.library.tag != "eagle") return std::nullopt;
  part.names = lbr::lbr_list_library(part.library);
  if (part.names.symbols.empty() && part.names.packages.empty() && part.names.devicesets.empty()) return std::nullopt;

  part.name = trim(name);
  if (part.name.empty() && !part.names.devicesets.empty()) part.name = part.names.devicesets.front();
  choose_packages(part);
  choose_component(part);
  part.symbol = symbol_of(part);
  take_stock(part);
  return part;
}
