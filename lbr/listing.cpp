/*
 * Collects the names of a library in one walk over the whole tree. The tag of an element decides
 * which list its name goes to, and a deviceset is searched a second time for the symbols and
 * packages that its gates and devices use.
 */
#include "lbr/listing.h"

#include <set>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

/// The values of `key` on all elements with that tag below `deviceset`.
std::vector<std::string> distinct_values(const LbrElement& deviceset, std::string_view tag, std::string_view key) {
  // The set does both the sorting and the removal of repeats.
  std::set<std::string> values;
  for (const LbrElement* element : lbr_find_all_deep(deviceset, tag))
    if (const std::string* value = lbr_attr(element->attributes, key)) values.insert(*value);
  return {values.begin(), values.end()};
}

}  // namespace

LbrListing lbr_list_library(const LbrElement& root) {
  if (root.tag != "eagle") throw LbrError::not_a_library(fill("root element is <{}>, not <eagle>", {root.tag}));
  LbrListing listing;
  lbr_visit(root, [&](const LbrElement& element) {
    std::vector<std::string>* names = element.tag == "symbol"      ? &listing.symbols
                                      : element.tag == "package"   ? &listing.packages
                                      : element.tag == "deviceset" ? &listing.devicesets
                                      : element.tag == "package3d" ? &listing.packages3d
                                                                   : nullptr;
    const std::string* name = names ? lbr_attr(element.attributes, "name") : nullptr;
    // Elements of other tags end here, and so do those without a name.
    if (!name) return;
    names->push_back(*name);
    if (element.tag != "deviceset") return;
    // A second deviceset of the same name replaces the entries of the first, while `devicesets`
    // lists both.
    listing.gate_symbols[*name] = distinct_values(element, "gate", "symbol");
    listing.device_packages[*name] = distinct_values(element, "device", "package");
  });
  return listing;
}

LbrListing lbr_list_library(std::string_view text) { return lbr_list_library(lbr_parse(text)); }

}  // namespace lbr
