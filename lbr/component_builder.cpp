#include "lbr/component_builder.h"

#include <algorithm>
#include <map>
#include <string_view>

#include "core/base/text.h"
#include "lbr/error.h"

namespace lbr {

namespace {

using Parameters = std::vector<std::pair<std::string, std::string>>;

/// "3" for the pads 3, 3@2 and 3@3, which share a number.
std::string base_name(const std::string& pad) { return pad.substr(0, pad.find('@')); }

Parameters read_params(const Json& params) {
  Parameters read;
  for (const std::string& piece : split(params.as_text(), ";")) {
    const std::size_t equals = piece.find('=');
    if (equals == std::string::npos) continue;
    const std::string_view text = piece;
    read.emplace_back(upper(trim(text.substr(0, equals))), trim(text.substr(equals + 1)));
  }
  for (const auto& [key, value] : params.members())
    read.emplace_back(upper(key), value.is_text() ? value.as_text() : json_text(value));
  return read;
}

/// The first child with that tag, appended when it is missing.
LbrElement& child_elem(LbrElement& parent, std::string_view tag) {
  LbrElement* child = lbr_find_child(parent.children, tag);
  return child ? *child : parent.children.emplace_back(lbr_element_new(tag));
}

LbrElement& first_component(LbrElement& library) {
  for (LbrElement& component : lbr_children(lbr_container_elem(library, "devicesets"), "deviceset"))
    if (lbr_attr(component.attributes, "name")) return component;
  throw LbrError::refused("the library has no symbols");
}

/// A device without a package, else a new one, as the last of `devices`.
LbrElement& device_for_package(LbrElement& devices, const std::string& package) {
  LbrElements& all = devices.children;
  const auto free = std::ranges::find_if(all, [](const LbrElement& device) {
    return device.tag == "device" && lbr_attr_text(device.attributes, "package").empty();
  });
  if (free != all.end()) {
    all.splice(all.end(), all, free);
    return all.back();
  }
  // The same footprint may be added twice, but two devices of one name would spoil the library.
  const std::string name = all.empty() ? "" : lbr_free_name(all, "device", "-" + package);
  return all.emplace_back(lbr_element_with_attrs("device", {{"name", name}}));
}

void join_to_package(LbrElement& component, const LbrElement& package) {
  LbrElement connects = lbr_build_connects(component, package);
  LbrElement& device = device_for_package(child_elem(component, "devices"), lbr_name(package));
  lbr_element_set(device, "package", lbr_name(package));
  std::erase_if(device.children, [](const LbrElement& child) { return child.tag == "connects"; });
  device.children.push_front(std::move(connects));
}

void set_attribute(LbrElement& technology, const std::string& name, const std::string& value) {
  if (LbrElement* attribute = lbr_find_named(technology.children, "attribute", name))
    return lbr_element_set(*attribute, "value", value);
  technology.children.push_back(
      lbr_element_with_attrs("attribute", {{"name", name}, {"value", value}, {"constant", "no"}}));
}

/// Answers how many were set: none on a component without `devices`.
std::size_t set_params(LbrElement& component, const Parameters& params) {
  LbrElement* devices = lbr_find_child(component.children, "devices");
  if (!devices) return 0;
  if (devices->children.empty()) devices->children.push_back(lbr_element_with_attrs("device", {{"name", ""}}));
  for (LbrElement& device : lbr_children(*devices, "device")) {
    LbrElement& technologies = child_elem(device, "technologies");
    if (technologies.children.empty()) technologies.children = lbr_new_technologies().children;
    for (LbrElement& technology : lbr_children(technologies, "technology"))
      for (const auto& [name, value] : params) set_attribute(technology, name, value);
  }
  return params.size();
}

}  // namespace

LbrElement lbr_new_technologies(const std::vector<LbrPinmapEntry>& pinmap) {
  LbrElement technologies = lbr_element_new("technologies");
  LbrElement& technology = technologies.children.emplace_back(lbr_element_with_attrs("technology", {{"name", ""}}));
  if (!pinmap.empty()) set_attribute(technology, std::string(kPinmapAttribute), lbr_pinmap_text(pinmap));
  return technologies;
}

std::vector<std::string> lbr_pad_names(const LbrElement& package) {
  std::vector<std::string> names;
  for (const LbrElement& child : package.children) {
    const std::string* name = child.tag == "smd" || child.tag == "pad" ? lbr_attr(child.attributes, "name") : nullptr;
    if (name) names.push_back(*name);
  }
  return names;
}

LbrElement lbr_build_connects(const LbrElement& component, const LbrElement& package) {
  std::map<std::pair<std::string, std::string>, std::vector<std::string>> numbers_by_pin;
  for (const LbrPinmapEntry& entry : lbr_pinmap_for(component, lbr_name(package))) {
    std::vector<std::string>& numbers = numbers_by_pin[{entry.gate, entry.pin}];
    const std::string number = base_name(entry.pad);
    if (std::ranges::find(numbers, number) == numbers.end()) numbers.push_back(number);
  }
  if (numbers_by_pin.empty())
    throw LbrError::refused(
        fill("{} has no pin numbers to join to {}'s pads", {lbr_name(component), lbr_name(package)}));

  const std::vector<std::string> pads = lbr_pad_names(package);
  LbrElement connects = lbr_element_new("connects");
  std::vector<std::string> missing;
  for (const auto& [pin, numbers] : numbers_by_pin) {
    std::vector<std::string> joined;
    for (const std::string& pad : pads)
      if (std::ranges::find(numbers, base_name(pad)) != numbers.end()) joined.push_back(pad);
    if (joined.empty()) missing.insert(missing.end(), numbers.begin(), numbers.end());
    connects.children.push_back(
        lbr_element_with_attrs("connect", {{"gate", pin.first}, {"pin", pin.second}, {"pad", join(joined, " ")}}));
  }
  if (!missing.empty()) throw LbrError::refused(fill("{} has no pad {}", {lbr_name(package), join(missing, ", ")}));
  return connects;
}

Json lbr_create_component(LbrElement& root, const LbrComponentRequest& request) {
  LbrElement& library = lbr_library_elem(root);
  const LbrElements& packages = lbr_container_elem(library, "packages").children;
  const LbrElement* package = request.footprint ? lbr_find_named_ci(packages, "package", *request.footprint) : nullptr;
  if (request.footprint && !package)
    throw LbrError::refused(fill("no footprint {} in this library", {*request.footprint}));

  LbrElement& component = request.symbol ? lbr_find_component(root, *request.symbol) : first_component(library);
  const bool joins = package && !lbr_pad_names(*package).empty();
  if (joins) join_to_package(component, *package);

  Parameters params = read_params(request.params);
  if (request.comment) params.emplace_back("COMMENT", *request.comment);
  const std::size_t params_set = set_params(component, params);
  return Json::object({{"component", lbr_name(component)},
                       {"paramsSet", params_set},
                       {"footprint", joins ? Json(lbr_name(*package)) : Json()}});
}

}  // namespace lbr
