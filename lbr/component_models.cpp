#include "lbr/component_models.h"

#include <algorithm>
#include <iterator>

#include "core/base/text.h"
#include "lbr/component_builder.h"
#include "lbr/copy_footprint.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

const std::string& package_of(const LbrElement& device) { return lbr_attr_text(device.attributes, "package"); }

const LbrElement* find_package(const LbrElement& root, std::string_view name) {
  return lbr_find_named_ci(lbr_contents(lbr_library_elem(root), "packages"), "package", name);
}

std::ptrdiff_t count_models(const LbrElement& component) {
  return std::ranges::count_if(lbr_contents(component, "devices"),
                               [](const LbrElement& device) { return !package_of(device).empty(); });
}

bool has_model(const LbrElement& component, std::string_view footprint) {
  return std::ranges::any_of(lbr_contents(component, "devices"),
                             [&](const LbrElement& device) { return ascii_iequals(package_of(device), footprint); });
}

/// The device that is on the footprint already has the right part number and 3D body. Without
/// one, a new device gets the attributes of the first.
LbrElement kept_device(const LbrElements& devices, const std::string& footprint) {
  if (const auto own = std::ranges::find(devices, footprint, package_of); own != devices.end()) return *own;
  LbrElement device = lbr_element_new("device");
  if (const LbrElement* first = lbr_find_child(devices, "device"))
    std::ranges::copy_if(first->children, std::back_inserter(device.children),
                         [](const LbrElement& child) { return lbr_holds_attributes(child.tag); });
  return device;
}

/// The joined pins of a device, of which those stay routed as they were that it had before.
LbrElement rejoined(LbrElement connects, const LbrElement& device) {
  for (LbrElement& connect : connects.children)
    for (const LbrElement& old : lbr_contents(device, "connects"))
      if (const std::string* route = lbr_attr(old.attributes, "route");
          route && lbr_attr_text(old.attributes, "gate") == lbr_attr_text(connect.attributes, "gate") &&
          lbr_attr_text(old.attributes, "pin") == lbr_attr_text(connect.attributes, "pin"))
        lbr_element_set(connect, "route", *route);
  return connects;
}

void ensure_package(LbrElement& root, const LbrModel& model) {
  if (find_package(root, model.name)) return;
  if (!model.library_text)
    throw LbrError::refused(fill("no footprint {} in this library (give the model's library)", {model.name}));
  lbr_copy_footprint(root, lbr_parse(*model.library_text), model.name, model.name);
}

void add_device(LbrElement& root, const std::string& component, const std::string& footprint) {
  const Json made = lbr_create_component(root, {component, {}, {}, footprint});
  if (made["footprint"].is_null())
    throw LbrError::refused(fill("footprint {} has no pads to join {}'s pins to", {footprint, component}));
}

void set_description(LbrElement& component, const std::string& description) {
  std::erase_if(component.children, [](const LbrElement& child) { return child.tag == "description"; });
  component.children.emplace_front(lbr_element_new("description")).text = description;
}

}  // namespace

Json lbr_set_model(LbrElement& root, std::string_view component_name, std::string_view footprint) {
  const LbrElement* package = find_package(root, footprint);
  if (!package) throw LbrError::refused(fill("no footprint {} in this library", {footprint}));
  LbrElement& component = lbr_find_component(root, component_name);

  LbrElement device = kept_device(lbr_contents(component, "devices"), lbr_name(*package));
  lbr_element_set(device, "name", "");
  lbr_element_set(device, "package", lbr_name(*package));
  LbrElement connects = rejoined(lbr_build_connects(component, *package), device);
  std::erase_if(device.children, [](const LbrElement& child) { return child.tag == "connects"; });
  device.children.push_front(std::move(connects));
  lbr_set_parameters(lbr_library_elem(root), component, device, {});
  const std::ptrdiff_t removed = count_models(component);
  LbrElement* devices = lbr_find_child(component.children, "devices");
  if (!devices) devices = &component.children.emplace_back(lbr_element_new("devices"));
  std::erase_if(devices->children, [](const LbrElement& child) { return child.tag == "device"; });
  devices->children.push_back(std::move(device));
  return Json::object({{"component", lbr_name(component)}, {"footprint", lbr_name(*package)}, {"removed", removed}});
}

Json lbr_add_models(LbrElement& root, std::string_view component_name, const std::vector<LbrModel>& models,
                    const LbrModelExtras& extras) {
  if (models.empty()) throw LbrError::refused("models [{name, pcblib?}] is required");
  for (const LbrModel& model : models) ensure_package(root, model);
  LbrElement& component = lbr_find_component(root, component_name);
  const std::string stored_name = lbr_name(component);
  std::vector<std::string> added, already_attached;
  for (const LbrModel& model : models) {
    const bool is_attached = has_model(component, model.name);
    if (!is_attached) add_device(root, stored_name, model.name);
    (is_attached ? already_attached : added).push_back(model.name);
  }
  const Json made = lbr_create_component(root, {stored_name, extras.params, extras.comment, {}});
  if (!extras.description.empty()) set_description(component, extras.description);
  return Json::object({{"libref", made["component"]},
                       {"models", count_models(component)},
                       {"added", added},
                       {"alreadyAttached", already_attached},
                       {"params", made["paramsSet"]}});
}

}  // namespace lbr
