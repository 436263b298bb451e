#include "lbr/component_builder.h"

#include <algorithm>
#include <string_view>

#include "core/base/text.h"
#include "lbr/connects_builder.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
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
  for (LbrElement& component : lbr_children(lbr_container_elem(library, "devicesets"), "deviceset"))
    if (lbr_attr(component.attributes, "name")) return component;
  throw LbrError::refused("the library has no symbols");
}

LbrElement& join_to_package(const LbrElement& library, LbrElement& component, const LbrElement& package,
                            const std::optional<std::string>& pinmap) {
  LbrElement connects = lbr_build_connects(library, component, package, pinmap);
  LbrElement& device = lbr_device_for_package(child_elem(component, "devices"), lbr_name(package));
  lbr_element_set(device, "package", lbr_name(package));
  std::erase_if(device.children, [](const LbrElement& child) { return child.tag == "connects"; });
  device.children.push_front(std::move(connects));
  return device;
}

/// Answers how many were set: none on a component without `devices`.
std::size_t set_params(LbrElement& library, LbrElement& component, const LbrParameters& params) {
  LbrElement* devices = lbr_find_child(component.children, "devices");
  if (!devices) return 0;
  if (devices->children.empty()) devices->children.push_back(lbr_element_with_attrs("device", {{"name", ""}}));
  for (LbrElement& device : lbr_children(*devices, "device")) lbr_set_parameters(library, device, params);
  lbr_replace_inherited(component, params);
  return params.size();
}

}  // namespace

LbrElement& lbr_device_for_package(LbrElement& devices, const std::string& package) {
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

LbrElement& lbr_add_first_device(LbrElement& library, LbrElement& component,
                                 const std::vector<LbrPinmapEntry>& pinmap) {
  LbrElement& device =
      child_elem(component, "devices").children.emplace_back(lbr_element_with_attrs("device", {{"name", ""}}));
  LbrParameters parameters;
  if (!pinmap.empty()) parameters.emplace_back(kPinmapAttribute, lbr_pinmap_text(pinmap));
  lbr_set_parameters(library, device, parameters);
  return device;
}

std::size_t lbr_set_footprint_params(LbrElement& library, LbrElement& component, const LbrComponentRequest& request,
                                     const std::vector<std::string>& footprints) {
  const LbrParameters params = read_params(request);
  for (LbrElement& device : lbr_children(child_elem(component, "devices"), "device"))
    if (str_list_find_ci(footprints, lbr_attr_text(device.attributes, "package")))
      lbr_set_parameters(library, device, params);
  return params.size();
}

Json lbr_create_component(LbrElement& root, const LbrComponentRequest& request) {
  LbrElement& library = lbr_library_elem(root);
  const LbrElements& packages = lbr_container_elem(library, "packages").children;
  const LbrElement* package = request.footprint ? lbr_find_named_ci(packages, "package", *request.footprint) : nullptr;
  if (request.footprint && !package)
    throw LbrError::refused(fill("no footprint {} in this library", {*request.footprint}));

  if (request.pinmap && !package) throw LbrError::refused("pinmap needs the footprint that it is for");

  LbrElement& component = request.symbol ? lbr_find_component(root, *request.symbol) : first_component(library);
  const bool joins = package && !lbr_pad_names(*package).empty();
  const LbrParameters params = read_params(request);
  std::size_t params_set = 0;
  if (joins) {
    // Another footprint has another part number.
    lbr_set_parameters(library, join_to_package(library, component, *package, request.pinmap), params);
    params_set = params.size();
  } else if (!package) {
    params_set = set_params(library, component, params);
  }
  return Json::object({{"component", lbr_name(component)},
                       {"paramsSet", params_set},
                       {"footprint", joins ? Json(lbr_name(*package)) : Json()}});
}

}  // namespace lbr
