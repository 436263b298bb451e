#include "lbr/component_builder.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "core/base/choice.h"
#include "core/base/text.h"
#include "lbr/connects_builder.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/order_numbers.h"
#include "lbr/pin_pads.h"

namespace lbr {

namespace {

LbrParameters read_params(const LbrComponentRequest& request) {
  LbrParameters read;
  for (const std::string& piece : split(request.params.as_text(), ";")) {
    const std::size_t equals = piece.find('=');
    if (equals == std::string::npos) continue;
    const std::string_view text = piece;
    read.emplace_back(upper(trim(text.substr(0, equals))), trim(text.substr(equals + 1)));
  }
  for (const auto& [key, value] : request.params.members())
    read.emplace_back(upper(key), value.is_text() ? value.as_text() : json_text(value));
  if (request.comment) read.emplace_back("COMMENT", *request.comment);
  return read;
}

/// The first child with that tag, appended when it is missing.
LbrElement& child_elem(LbrElement& parent, std::string_view tag) {
  LbrElement* child = lbr_find_child(parent.children, tag);
  return child ? *child : parent.children.emplace_back(lbr_element_new(tag));
}

LbrElement& first_component(LbrElement& library) {
  if (LbrElement* first = lbr_find_child(lbr_container_elem(library, "devicesets").children, "deviceset"))
    return *first;
  throw LbrError::refused("the library has no symbols");
}

Json params_of(const LbrElement& component, const LbrElement& device) {
  Json params = Json::array();
  lbr_collect_params(lbr_technologies(component, device), params);
  return params;
}

/// The only one of the devices; null without any. Each is a product of its own, with other ratings and order numbers,
/// so several are refused: Ambiguous lists them.
LbrElement* only_device(const LbrElement& component, std::string_view asked, std::vector<LbrElement*>& devices) {
  LbrElement** only = the_one(
      "device", asked, devices,
      [&](const LbrElement* each) {
        return Json::object({{"device", lbr_name(*each)},
                             {"footprint", lbr_attr_text(each->attributes, "package")},
                             {"params", params_of(component, *each)}});
      },
      "Each is a product of its own. fusion_set_params {symbolName, footprint, device} changes the one that device "
      "names.");
  return only ? *only : nullptr;
}

std::string value_of(const LbrElement& component, const LbrElement& device, std::string_view name) {
  const Json params = params_of(component, device);
  for (const Json& each : params.items())
    if (each["name"] == Json(name)) return each["value"].as_text();
  return {};
}

bool is_ordered(const LbrElement& component, const LbrElement& device) {
  const Json params = params_of(component, device);
  return std::ranges::any_of(params.items(), [](const Json& each) {
    return lbr_is_order_number(each["name"].as_text()) && !trim(each["value"].as_text()).empty();
  });
}

/// What a number is ordered with: nobody sells LM358P as MCP6002, nor as one of Microchip's. Some libraries have the
/// value as COMMENT.
bool goes_with_number(const std::string& name, const std::string& text) {
  return name == "VALUE" || name == "MANUFACTURER" || name == "MANUFACTURER NAME" || name == "MFR" ||
         (name == "COMMENT" && lbr_is_quantity(text));
}

/// Those that are for one device alone: order numbers, and VALUE where it tells the devices apart, as 3.3V and 5V do.
LbrParameters of_one_product(const LbrElement& component, const LbrParameters& params) {
  std::string value;
  bool has_several_values = false;
  for (const LbrElement& device : lbr_contents(component, "devices")) {
    const std::string own = value_of(component, device, "VALUE");
    if (trim(own).empty()) continue;
    has_several_values |= !value.empty() && !lbr_means_the_same(own, value);
    value = own;
  }
  LbrParameters found;
  std::ranges::copy_if(params, std::back_inserter(found), [&](const auto& each) {
    return lbr_is_order_number(each.first) || (each.first == "VALUE" && has_several_values);
  });
  return found;
}

std::vector<LbrElement*> devices_on(LbrElement& component, std::string_view footprint) {
  std::vector<LbrElement*> devices;
  for (LbrElement& device : lbr_children(child_elem(component, "devices"), "device"))
    if (ascii_iequals(lbr_attr_text(device.attributes, "package"), footprint)) devices.push_back(&device);
  return devices;
}

/// All devices, when the caller names no footprint. Refused where that would give several products what is for one.
std::vector<LbrElement*> all_devices(LbrElement& component, const LbrParameters& params) {
  std::vector<LbrElement*> all, products;
  LbrElements& devices = child_elem(component, "devices").children;
  if (devices.empty()) devices.push_back(lbr_element_with_attrs("device", {{"name", ""}}));
  for (LbrElement& device : lbr_children(child_elem(component, "devices"), "device")) {
    all.push_back(&device);
    if (!lbr_attr_text(device.attributes, "package").empty()) products.push_back(&device);
  }
  if (const LbrParameters own = of_one_product(component, params); !own.empty())
    only_device(component, fill("{} of {}", {own.front().first, lbr_name(component)}), products);
  return all;
}

bool holds(const LbrParameters& params, const LbrParameters::value_type& one) {
  return std::ranges::find(params, one) != params.end();
}

/// Those of the parameters that a device takes although another one is meant: only what it lacks, since it may have a
/// maker and a value of its own, and neither where it is ordered by a number, which may be another's.
LbrParameters lacked_by(const LbrElement& component, const LbrElement& device, LbrParameters params) {
  std::erase_if(params, [&](const auto& each) {
    return !value_of(component, device, each.first).empty() ||
           (goes_with_number(each.first, each.second) && is_ordered(component, device));
  });
  return params;
}

/// Gives the parameters to the devices `meant`, and to the others what isn't for one product only. Answers the order
/// numbers that were emptied, since they would still buy another product.
Json give_params(LbrElement& library, LbrElement& component, const LbrParameters& params,
                 const std::vector<LbrElement*>& meant) {
  const LbrParameters for_one = of_one_product(component, params);
  LbrParameters for_all = params;
  std::erase_if(for_all, [&](const auto& each) { return holds(for_one, each); });
  LbrParameters taken_by_all = params;
  Json dropped = Json::object({});
  for (LbrElement& device : lbr_children(child_elem(component, "devices"), "device")) {
    const bool is_meant = std::ranges::find(meant, &device) != meant.end();
    LbrParameters given = is_meant ? params : lacked_by(component, device, for_all);
    std::erase_if(taken_by_all, [&](const auto& each) { return !holds(given, each); });
    const std::string called = fill("{} {}", {lbr_name(component), lbr_name(device)});
    for (const auto& [name, number] : lbr_numbers_lost(params_of(component, device), given, called).members()) {
      lbr_tell_dropped(dropped, name, number);
      given.emplace_back(name, "");
    }
    lbr_set_parameters(library, device, given);
  }
  lbr_replace_inherited(component, taken_by_all);
  return dropped;
}

/// A component may well have variants that are meant to have no footprint.
bool waits_for_footprint(const LbrElement& device) {
  return std::ranges::any_of(lbr_find_all_deep(device, "attribute"),
                             [](const LbrElement* attribute) { return lbr_name(*attribute) == kPinmapAttribute; });
}

/// The component's device on the footprint, which is made when there is none, joined anew where the caller has a
/// pinmap.
LbrElement& device_to_change(const LbrElement& library, LbrElement& component, const LbrElement& package,
                             const LbrComponentRequest& request, Json& made) {
  LbrElement* device = lbr_device_on(component, lbr_name(package), request.device);
  if (device && !request.pinmap) return *device;
  if (lbr_pad_names(package).empty())
    throw LbrError::refused(
        fill("footprint {} has no pads to join {}'s pins to", {lbr_name(package), lbr_name(component)}));
  LbrJoining joining = lbr_join_footprint(library, component, package, request.pinmap, device);
  if (!device) device = &lbr_device_for_package(child_elem(component, "devices"), lbr_name(package));
  made.set("joined", lbr_put_on_footprint(*device, package, std::move(joining)));
  return *device;
}

}  // namespace

LbrElement& lbr_device_for_package(LbrElement& devices, const std::string& package) {
  LbrElements& all = devices.children;
  const auto free = std::ranges::find_if(all, [&](const LbrElement& device) {
    return device.tag == "device" && lbr_attr_text(device.attributes, "package").empty() &&
           (all.size() == 1 || waits_for_footprint(device));
  });
  if (free != all.end()) {
    all.splice(all.end(), all, free);
    return all.back();
  }
  // Two devices of one name would spoil the library.
  const std::string name = all.empty() ? "" : lbr_free_name(all, "device", "-" + package);
  return all.emplace_back(lbr_element_with_attrs("device", {{"name", name}}));
}

LbrElement& lbr_add_first_device(LbrElement& library, LbrElement& component,
                                 const std::vector<LbrPinmapEntry>& pinmap) {
  LbrElement& device =
      child_elem(component, "devices").children.emplace_back(lbr_element_with_attrs("device", {{"name", ""}}));
  LbrParameters parameters;
  if (!pinmap.empty()) parameters.emplace_back(kPinmapAttribute, lbr_pinmap_text(pinmap));
  lbr_set_parameters(library, device, parameters);
  return device;
}

LbrElement* lbr_device_on(LbrElement& component, std::string_view footprint, const std::optional<std::string>& name) {
  std::vector<LbrElement*> devices = devices_on(component, footprint);
  if (name && !devices.empty()) {
    std::erase_if(devices, [&](const LbrElement* device) { return !ascii_iequals(lbr_name(*device), *name); });
    if (devices.empty())
      throw LbrError::refused(fill("{} has no device '{}' on {}", {lbr_name(component), *name, footprint}));
  }
  return only_device(component, fill("{} on {}", {lbr_name(component), footprint}), devices);
}

Json lbr_set_footprint_params(LbrElement& library, LbrElement& component, const LbrComponentRequest& request,
                              const std::vector<std::string>& footprints) {
  const LbrParameters params = read_params(request);
  Json set = Json::object({{"params", params.size()}});
  if (params.empty()) return set;
  std::vector<LbrElement*> meant;
  if (footprints.empty()) meant = all_devices(component, params);
  const bool is_for_one = !of_one_product(component, params).empty();
  for (const std::string& footprint : footprints) {
    if (!is_for_one)
      std::ranges::copy(devices_on(component, footprint), std::back_inserter(meant));
    else if (LbrElement* device = lbr_device_on(component, footprint))
      meant.push_back(device);
  }
  const Json dropped = give_params(library, component, params, meant);
  if (!dropped.empty()) set.set("numbersDropped", dropped);
  return set;
}

Json lbr_create_component(LbrElement& root, const LbrComponentRequest& request) {
  LbrElement& library = lbr_library_elem(root);
  const LbrElements& packages = lbr_container_elem(library, "packages").children;
  const LbrElement* package = request.footprint ? lbr_find_named_ci(packages, "package", *request.footprint) : nullptr;
  if (request.footprint && !package)
    throw LbrError::refused(fill("no footprint {} in this library", {*request.footprint}));
  if (!package && (request.pinmap || request.device))
    throw LbrError::refused(fill("{} needs the footprint that it is for", {request.pinmap ? "pinmap" : "device"}));

  LbrElement& component = request.symbol ? lbr_find_component(root, *request.symbol) : first_component(library);
  const LbrParameters params = read_params(request);
  Json made = Json::object({{"component", lbr_name(component)}, {"paramsSet", params.size()}, {"footprint", nullptr}});
  std::vector<LbrElement*> meant;
  if (package) {
    made.set("footprint", lbr_name(*package));
    const std::vector<std::string> known = lbr_footprints_of(component);
    const bool is_attached = std::ranges::find(known, lbr_name(*package)) != known.end();
    if (!is_attached || request.pinmap || request.device || !of_one_product(component, params).empty())
      meant = {&device_to_change(library, component, *package, request, made)};
    else
      meant = devices_on(component, lbr_name(*package));
  } else if (!lbr_find_child(component.children, "devices")) {
    made.set("paramsSet", 0);
    return made;
  } else {
    meant = all_devices(component, params);
  }
  const Json dropped = give_params(library, component, params, meant);
  if (!dropped.empty()) made.set("numbersDropped", dropped);
  return made;
}

}  // namespace lbr
