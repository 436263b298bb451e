#include "designs/deviceset_parts.h"

#include <algorithm>

#include "core/base/quoting.h"
#include "core/base/text.h"
#include "designs/board_xml.h"
#include "lbr/component.h"
#include "lbr/error.h"
#include "lbr/product.h"

using namespace lbr;

namespace designs {

namespace {

struct Product {
  const LbrElement* device;  // null when there is none
  std::string rating;
};

/// The first that has a package, of those that `name` fits best.
Product find_product(const LbrElement& deviceset, const std::optional<std::string>& name) {
  Product found{};
  LbrNaming best = LbrNaming::none;
  for (const LbrElement& device : lbr_contents(deviceset, "devices")) {
    if (device.tag != "device" || !lbr_attr(device.attributes, "package")) continue;
    for (const std::string& rating : lbr_ratings(deviceset, device)) {
      const LbrNaming naming = name ? lbr_naming(*name, deviceset, device, rating) : LbrNaming::fully;
      if (naming <= best) continue;
      best = naming;
      found = {&device, rating};
    }
  }
  return found;
}

std::vector<PinPads> connects_of(const LbrElement& device, std::string_view gate) {
  std::vector<PinPads> connects;
  for (const LbrElement& connect : lbr_contents(device, "connects"))
    if (connect.tag == "connect" && lbr_attr_text(connect.attributes, "gate") == gate)
      connects.push_back(
          {lbr_attr_text(connect.attributes, "pin"), split_words(lbr_attr_text(connect.attributes, "pad"))});
  return connects;
}

/// The first gate that the device wires to pads, its supply pins' last; the first one at all when it wires none.
const LbrElement* find_gate(const LbrElement& deviceset, const LbrElement& device) {
  const LbrElements& gates = lbr_contents(deviceset, "gates");
  for (const bool on_request : {false, true})
    for (const LbrElement& gate : gates)
      if (gate.tag == "gate" && lbr_comes_on_request(gate) == on_request &&
          !connects_of(device, lbr_name(gate)).empty())
        return &gate;
  return lbr_find_child(gates, "gate");
}

std::string prefix_of(const LbrElement& deviceset) {
  const std::string_view prefix = trim(lbr_attr_text(deviceset.attributes, "prefix"));
  return prefix.empty() ? "U" : std::string(prefix);
}

}  // namespace

DevicesetParts deviceset_parts(const LbrElement& library, const std::string& name,
                               const std::optional<std::string>& device_name) {
  const std::string quoted = py_str_literal(name);
  const LbrElement& root = lbr_library_elem(library);
  const LbrElement* deviceset = lbr_find_named(lbr_contents(root, "devicesets"), "deviceset", name);
  if (!deviceset) throw LbrError::refused(fill("deviceset {} not found in the library", {quoted}));
  const auto [device, rating] = find_product(*deviceset, device_name);
  if (!device && device_name)
    throw LbrError::refused(fill("deviceset {} has no device named {}", {quoted, py_str_literal(*device_name)}));
  const LbrElement* gate = device ? find_gate(*deviceset, *device) : nullptr;
  if (!gate) throw LbrError::refused(fill("deviceset {} has no gate/package device mapping", {quoted}));

  DevicesetParts parts{
      deviceset,
      lbr_find_named(lbr_contents(root, "symbols"), "symbol", lbr_attr_text(gate->attributes, "symbol")),
      lbr_find_named(lbr_contents(root, "packages"), "package", lbr_attr_text(device->attributes, "package")),
      lbr_name(*gate),
      lbr_name(*device),
      rating,
      prefix_of(*deviceset),
      connects_of(*device, lbr_name(*gate))};
  if (!parts.symbol || !parts.package || parts.connects.empty())
    throw LbrError::refused(fill("library is missing the symbol/package/connects for {}", {quoted}));
  return parts;
}

std::string package_wip_urn(const LbrElement& library, std::string_view package) {
  const LbrElement* packages3d = lbr_find_deep(library, "packages3d");
  if (!packages3d) return {};
  for (const LbrElement& package3d : lbr_children(*packages3d, "package3d"))
    if (is_body_of(package3d, package))
      if (const std::string& urn = lbr_attr_text(package3d.attributes, "wip_urn"); !urn.empty()) return urn;
  return {};
}

}  // namespace designs
