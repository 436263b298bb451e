#include "lbr/component_models.h"

#include <algorithm>
#include <iterator>

#include "core/base/text.h"
#include "lbr/component_builder.h"
#include "lbr/connects_builder.h"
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

/// Takes out the attributes below `element` that `other` doesn't have alike.
void keep_common_attributes(LbrElement& element, const std::vector<const LbrElement*>& other) {
  element.children.remove_if([&](const LbrElement& child) {
    if (child.tag != "attribute" && child.tag != "att_value") return false;
    return std::ranges::none_of(other, [&](const LbrElement* own) {
      return lbr_name(*own) == lbr_name(child) &&
             lbr_attr_text(own->attributes, "value") == lbr_attr_text(child.attributes, "value");
    });
  });
  for (LbrElement& child : element.children) keep_common_attributes(child, other);
}

/// A device with the attributes that all these have: the part number of one would be wrong for another.
LbrElement device_in_common(const LbrElement& component, const std::vector<const LbrElement*>& devices) {
  LbrElement common = lbr_element_new("device");
  if (devices.empty()) return common;
  std::ranges::copy_if(devices.front()->children, std::back_inserter(common.children),
                       [](const LbrElement& child) { return lbr_holds_attributes(child.tag); });
  for (const LbrElement* device : devices) {
    const LbrElement technologies = lbr_technologies(component, *device);
    keep_common_attributes(common, lbr_find_all_deep(technologies, "attribute"));
  }
  return common;
}

/// The device that is on the footprint already has the right part number and 3D body; of several, the one whose pins
/// are joined as in `joined`. A new one is like those on copies of its footprint, else like all.
LbrElement kept_device(const LbrElement& library, const LbrElement& component, const LbrElement& package,
                       const LbrElement& joined) {
  // A variant may be another package: a SOT-323 is joined like a SOT-23, but ordered by another number.
  std::vector<const LbrElement*> like = lbr_devices_like(library, component, package, LbrLikeness::copy);
  if (!like.empty() && package_of(*like.front()) == lbr_name(package)) {
    const auto same = std::ranges::find_if(like, [&](const LbrElement* device) {
      return std::ranges::is_permutation(lbr_device_pinmap(*device), lbr_device_pinmap(joined));
    });
    return same == like.end() ? *like.front() : **same;
  }
  if (like.empty())
    for (const LbrElement& device : lbr_contents(component, "devices"))
      if (device.tag == "device" && !package_of(device).empty()) like.push_back(&device);
  if (like.empty())  // still without a footprint
    if (const LbrElement* first = lbr_find_child(lbr_contents(component, "devices"), "device")) like.push_back(first);
  return device_in_common(component, like);
}

void ensure_package(LbrElement& root, const LbrModel& model) {
  if (find_package(root, model.name)) return;
  if (!model.library_problem.empty()) throw LbrError::refused("cannot read " + model.library_problem);
  if (!model.library_text)
    throw LbrError::refused(fill("no footprint {} in this library (give the model's library)", {model.name}));
  lbr_copy_footprint(root, lbr_parse(*model.library_text), model.name, model.name);
}

/// Gives the devices on an attached footprint the pins that the caller says.
void rejoin(LbrElement& root, LbrElement& component, const LbrModel& model) {
  const LbrElement& package = *find_package(root, model.name);
  const LbrElement connects = lbr_build_connects(lbr_library_elem(root), component, package, model.pinmap);
  for (LbrElement& device : lbr_find_child(component.children, "devices")->children) {
    if (package_of(device) != lbr_name(package)) continue;
    device.children.remove_if([](const LbrElement& child) { return child.tag == "connects"; });
    device.children.push_front(connects);
  }
}

void add_device(LbrElement& root, const std::string& component, const LbrModel& model) {
  const Json made = lbr_create_component(root, {component, {}, {}, model.name, model.pinmap});
  if (made["footprint"].is_null())
    throw LbrError::refused(fill("footprint {} has no pads to join {}'s pins to", {model.name, component}));
}

}  // namespace

Json lbr_set_model(LbrElement& root, std::string_view component_name, std::string_view footprint,
                   const std::optional<std::string>& pinmap) {
  const LbrElement* package = find_package(root, footprint);
  if (!package) throw LbrError::refused(fill("no footprint {} in this library", {footprint}));
  LbrElement& component = lbr_find_component(root, component_name);
  LbrElement& library = lbr_library_elem(root);

  LbrElement joined = lbr_element_new("device");
  joined.children.push_back(lbr_build_connects(library, component, *package, pinmap));
  LbrElement device = kept_device(library, component, *package, joined);
  lbr_element_set(device, "name", "");
  lbr_element_set(device, "package", lbr_name(*package));
  std::erase_if(device.children, [](const LbrElement& child) { return child.tag == "connects"; });
  device.children.push_front(std::move(joined.children.front()));
  lbr_set_parameters(library, device, {});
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
    if (!is_attached) add_device(root, stored_name, model);
    if (is_attached && model.pinmap) rejoin(root, component, model);
    (is_attached ? already_attached : added).push_back(model.name);
  }
  std::vector<std::string> footprints;
  for (const LbrModel& model : models) footprints.push_back(model.name);
  const std::size_t params_set =
      lbr_set_footprint_params(lbr_library_elem(root), component, {{}, extras.params, extras.comment, {}}, footprints);
  if (!extras.description.empty()) lbr_set_description(component, extras.description);
  return Json::object({{"libref", stored_name},
                       {"models", count_models(component)},
                       {"added", added},
                       {"alreadyAttached", already_attached},
                       {"params", params_set}});
}

}  // namespace lbr
