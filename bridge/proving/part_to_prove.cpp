#include "bridge/proving/part_to_prove.h"

#include <algorithm>

#include "bridge/library/library_edit.h"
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
  } else if (all.size() == 1) {
    part.packages = {all.front()};
    part.package_note = fill(kOnlyPackageNote, {py_str_literal(part.name), all.front()});
  } else {
    part.packages = {holds(all, part.name) ? std::optional(part.name) : std::nullopt};
  }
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
  part.symbol = symbol_of(part);
  choose_packages(part);
  take_stock(part);
  return part;
}
