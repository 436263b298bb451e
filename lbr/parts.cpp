#include "lbr/parts.h"

#include <algorithm>

#include "core/base/text.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

using AttributeMap = std::map<std::string, std::string>;

/// An attribute without a name or value neither counts nor hides an inherited one.
void read_pair(const LbrElement& element, AttributeMap& attributes) {
  const std::string name = upper(lbr_name(element));
  const std::string_view value = trim(lbr_attr_text(element.attributes, "value"));
  if (!name.empty() && !value.empty()) attributes[name] = value;
}

void read_values(const LbrElement& parent, AttributeMap& attributes) {
  for (const LbrElement& values : lbr_children(parent, "att_values"))
    for (const LbrElement& value : lbr_children(values, "att_value")) read_pair(value, attributes);
}

const LbrElement* first_named(const std::vector<const LbrElement*>& elements, std::string_view name) {
  const auto found = std::ranges::find_if(elements, [&](const LbrElement* each) { return lbr_name(*each) == name; });
  return found == elements.end() ? nullptr : *found;
}

bool has_distributor(const AttributeMap& attributes) {
  return attributes.contains("MOUSER_PN") || attributes.contains("DIGIKEY_PN") || attributes.contains("LCSC_PN");
}

std::vector<std::string> missing_part_numbers(const AttributeMap& attributes) {
  std::vector<std::string> missing;
  for (const char* name : {"MPN", "MANUFACTURER"})
    if (!attributes.contains(name)) missing.emplace_back(name);
  if (!has_distributor(attributes)) missing.emplace_back("a distributor PN (MOUSER_PN/DIGIKEY_PN/LCSC_PN)");
  return missing;
}

void add_variants(const LbrElement& device, AttributeMap inherited, LbrPartsDeviceset& deviceset) {
  read_values(device, inherited);
  std::vector<const LbrElement*> sets;
  for (const LbrElement& container : lbr_children(device, "att_sets"))
    for (const LbrElement& set : lbr_children(container, "att_set")) sets.push_back(&set);
  const std::vector<const LbrElement*> technologies = lbr_find_all_deep(device, "technology");

  std::vector<std::string> names;
  for (const LbrElement* each : technologies.empty() ? sets : technologies) names.push_back(lbr_name(*each));
  if (names.empty()) names.emplace_back();

  for (const std::string& name : names) {
    LbrVariant variant{lbr_name(device), name, {}, lbr_attr_text(device.attributes, "package"), inherited, {}};
    variant.full_name = deviceset.name + variant.device + name;
    if (const LbrElement* set = first_named(sets, name))
      for (const LbrElement& value : lbr_children(*set, "att_value")) read_pair(value, variant.attributes);
    if (const LbrElement* technology = first_named(technologies, name))
      for (const LbrElement* attribute : lbr_find_all_deep(*technology, "attribute"))
        read_pair(*attribute, variant.attributes);
    variant.missing = missing_part_numbers(variant.attributes);
    deviceset.variants.push_back(std::move(variant));
  }
}

LbrPartsDeviceset read_deviceset(const LbrElement& element) {
  LbrPartsDeviceset deviceset{lbr_name(element), {}, {}};
  if (const LbrElement* description = lbr_find_child(element.children, "description"))
    deviceset.description = trim(description->text);
  AttributeMap inherited;
  read_values(element, inherited);
  for (const LbrElement* device : lbr_find_all_deep(element, "device")) add_variants(*device, inherited, deviceset);
  return deviceset;
}

}  // namespace

const std::string* LbrVariant::mpn() const {
  const auto found = attributes.find("MPN");
  return found == attributes.end() ? nullptr : &found->second;
}

LbrLibraryParts lbr_library_parts(const LbrElement& root) {
  LbrLibraryParts parts;
  for (const LbrElement* element : lbr_find_all_deep(root, "deviceset")) {
    parts.devicesets.push_back(read_deviceset(*element));
    for (const LbrVariant& variant : parts.devicesets.back().variants) {
      ++parts.totals.variants;
      if (variant.mpn()) ++parts.totals.with_mpn;
      if (has_distributor(variant.attributes)) ++parts.totals.with_distributor;
    }
  }
  parts.totals.devicesets = parts.devicesets.size();
  return parts;
}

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
    variants.push_back(Json::object({{"device", variant.device},
                                     {"technology", variant.technology},
                                     {"fullName", variant.full_name},
                                     {"package", variant.package},
                                     {"attributes", attributes},
                                     {"missing", variant.missing}}));
  }
  return Json::object({{"name", deviceset.name}, {"description", deviceset.description}, {"variants", variants}});
}

}  // namespace lbr
