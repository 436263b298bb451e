// The orderable parts of a library.
//
// A part is a deviceset with one of its devices (the footprint) and one of its
// technologies (the grade). Two variants may share symbol, footprint and 3D body
// and still be different products: only their part numbers tell them apart.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

struct PartTotals {
  std::size_t devicesets = 0;
  std::size_t variants = 0;
  std::size_t with_mpn = 0;
  std::size_t with_distributor = 0;
};

struct LbrVariant {
  std::string device;
  std::string technology;
  std::string full_name;  // deviceset, device and technology without anything between
  std::string package;
  std::map<std::string, std::string> attributes;  // names in capitals, nothing empty
  std::vector<std::string> missing;               // part numbers that a bill of materials needs

  /// What a bill of materials finds under this name, MANUFACTURER or that of an order number, and under all others that
  /// libraries have for the same: MOUSER_PN is MOUSER as well. Null for nothing.
  const std::string* on_bill(const std::string& name) const;
  const std::string* mpn() const { return on_bill("MPN"); }
};

struct LbrPartsDeviceset {
  std::string name;
  std::string description;
  std::vector<LbrVariant> variants;
};

struct LbrLibraryParts {
  std::vector<LbrPartsDeviceset> devicesets;
  PartTotals totals;
};

LbrLibraryParts lbr_library_parts(const LbrElement& root);
/// The same for a text. Throws LbrError when it can't be read.
LbrLibraryParts lbr_library_parts(std::string_view text);

Json part_totals_to_json(const PartTotals& totals);
Json parts_deviceset_to_json(const LbrPartsDeviceset& deviceset);

}  // namespace lbr
