/*
 * Turns a library's element tree into devicesets with one variant for each device and technology,
 * and counts how many of those can be ordered. lbr_library_parts walks the devicesets,
 * read_deviceset and add_variants fill each of them, and on_bill decides which attribute answers
 * for a part number. The list of missing numbers and the totals both go through on_bill, so they
 * agree on what counts. The JSON functions format what was read.
 */
#include "lbr/parts.h"

#include "core/base/order_rules.h"
#include "core/base/text.h"
#include "lbr/fusion_form.h"
#include "lbr/product.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

using AttributeMap = std::map<std::string, std::string>;

/// An attribute without a name or value doesn't count.
void read_pair(const LbrElement& element, AttributeMap& attributes) {
  // Capitals make mpn and MPN one key. If both have a value, the later one stays; an empty one
  // doesn't erase what was read before.
  const std::string name = upper(lbr_name(element));
  const std::string_view value = trim(lbr_attr_text(element.attributes, "value"));
  if (!name.empty() && !value.empty()) attributes[name] = value;
}

bool has_distributor(const LbrVariant& variant) {
  return variant.on_bill("MOUSER_PN") || variant.on_bill("DIGIKEY_PN") || variant.on_bill("LCSC_PN");
}

std::vector<std::string> missing_part_numbers(const LbrVariant& variant) {
  std::vector<std::string> missing;
  for (const char* name : {"MPN", "MANUFACTURER"})
    if (!variant.on_bill(name)) missing.emplace_back(name);
  // One distributor is enough, so the three names make a single entry, and only when none of them
  // is found.
  if (!has_distributor(variant)) missing.emplace_back("a distributor PN (MOUSER_PN/DIGIKEY_PN/LCSC_PN)");
  return missing;
}

void add_variants(const LbrElement& component, const LbrElement& device, LbrPartsDeviceset& deviceset) {
  const LbrElement technologies = lbr_technologies(component, device);
  for (const LbrElement& technology : technologies.children) {
    LbrVariant variant{lbr_name(device), lbr_name(technology), {}, lbr_attr_text(device.attributes, "package"), {}, {}};
    // Plain joining, which leaves a * in place: 78* with T and 12 becomes 78*T12 here, while the
    // product in the JSON is 7812T.
    variant.full_name = deviceset.name + variant.device + variant.technology;
    for (const LbrElement& attribute : technology.children) read_pair(attribute, variant.attributes);
    // Must follow the reading of the attributes, which on_bill searches.
    variant.missing = missing_part_numbers(variant);
    deviceset.variants.push_back(std::move(variant));
  }
}

LbrPartsDeviceset read_deviceset(const LbrElement& element) {
  LbrPartsDeviceset deviceset{lbr_name(element), {}, {}};
  if (const LbrElement* description = lbr_find_child(element.children, "description"))
    deviceset.description = trim(description->text);
  // add_variants takes the deviceset's name for each full name, so that has to be set by now.
  for (const LbrElement* device : lbr_find_all_deep(element, "device")) add_variants(element, *device, deviceset);
  return deviceset;
}

}  // namespace

// The exact name goes first, then the others for the same source in the map's alphabetical order.
// The pointer leads into `attributes` and holds only as long as the variant and that entry do.
const std::string* LbrVariant::on_bill(const std::string& name) const {
  if (const auto found = attributes.find(name); found != attributes.end()) return &found->second;
  const std::string source = order_number_source(name);
  for (const auto& [other, text] : attributes) {
    // A name without an order number source is taken to ask for the manufacturer, so callers
    // should pass no other kind of name.
    const bool is_same = source.empty() ? names_manufacturer(other) : order_number_source(other) == source;
    if (is_same && !contains(text, "://")) return &text;  // links are nothing to order by
  }
  return nullptr;
}

LbrLibraryParts lbr_library_parts(const LbrElement& root) {
  LbrLibraryParts parts;
  for (const LbrElement* element : lbr_find_all_deep(root, "deviceset")) {
    parts.devicesets.push_back(read_deviceset(*element));
    for (const LbrVariant& variant : parts.devicesets.back().variants) {
      ++parts.totals.variants;
      if (variant.mpn()) ++parts.totals.with_mpn;
      // Counted once for a variant, however many distributors it has.
      if (has_distributor(variant)) ++parts.totals.with_distributor;
    }
  }
  parts.totals.devicesets = parts.devicesets.size();
  return parts;
}

// The parsed tree is gone after this call; the result keeps strings of its own.
LbrLibraryParts lbr_library_parts(std::string_view text) { return lbr_library_parts(lbr_parse(text)); }

Json part_totals_to_json(const PartTotals& totals) {
  return Json::object({{"devicesets", totals.devicesets},
                       {"variants", totals.variants},
                       {"withMpn", totals.with_mpn},
                       {"withDistributor", totals.with_distributor}});
}

Json parts_deviceset_to_json(const LbrPartsDeviceset& deviceset) {
  Json variants = Json::array();
  for (const LbrVariant& variant : deviceset.variants) {
    Json attributes = Json::object();
    for (const auto& [name, value] : variant.attributes) attributes.set(name, value);
    // Each variant repeats its deviceset's name, so an entry can be understood when taken out of
    // the list.
    variants.push_back(Json::object({{"device", variant.device},
                                     {"technology", variant.technology},
                                     {"fullName", variant.full_name},
                                     {"package", variant.package},
                                     {"attributes", attributes},
                                     {"missing", variant.missing},
                                     {"product", lbr_product_name(deviceset.name, variant.device, variant.technology)},
                                     {"deviceset", deviceset.name}}));
  }
  return Json::object({{"name", deviceset.name}, {"description", deviceset.description}, {"variants", variants}});
}

}  // namespace lbr
