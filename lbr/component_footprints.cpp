/*
 * Changes which footprints a component sits on. lbr_set_model leaves it on a single footprint that
 * the library must have already; lbr_add_models brings missing footprints in from other libraries
 * and adds to those attached. The first makes its device here and copies attributes from the
 * others, while the second leaves joining and parameters to lbr/component_builder.cpp. In both,
 * order numbers that no longer fit are dropped and reported in the answer.
 */
#include "lbr/component_footprints.h"

#include <algorithm>
#include <iterator>

#include "core/base/text.h"
#include "lbr/component_builder.h"
#include "lbr/connects_builder.h"
#include "lbr/copy_footprint.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/order_numbers.h"
#include "lbr/pad_outlines.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

const std::string& package_of(const LbrElement& device) { return lbr_attr_text(device.attributes, "package"); }

const LbrElement* find_package(const LbrElement& root, std::string_view name) {
  return lbr_find_named_ci(lbr_contents(lbr_library_elem(root), "packages"), "package", name);
}

std::ptrdiff_t count_models(const LbrElement& component) {
  // Devices that have no footprint yet aren't counted.
  return std::ranges::count_if(lbr_contents(component, "devices"),
                               [](const LbrElement& device) { return !package_of(device).empty(); });
}

/// With the attributes of the one on a copy of the footprint, else of the first, but for its order numbers: those buy
/// parts for another footprint, and go to `dropped`.
LbrElement new_device(const LbrElement& library, const LbrElement& component, const LbrElement& package,
                      Json& dropped) {
  // The empty name can't clash: lbr_set_model takes out the devices on other footprints
  // afterwards, and inherit_attributes uses nothing but the children.
  LbrElement device = lbr_element_with_attrs("device", {{"name", ""}});
  const std::vector<const LbrElement*> copies = lbr_devices_on_copies(library, component, package);
  const LbrElement* like =
      copies.empty() ? lbr_find_child(lbr_contents(component, "devices"), "device") : copies.front();
  if (!like) return device;
  // Connections aren't copied, since they name the pads of the other footprint.
  std::ranges::copy_if(like->children, std::back_inserter(device.children),
                       [](const LbrElement& child) { return lbr_holds_attributes(child.tag); });
  // Numbers stay if the model is on a copy of this footprint, or has no footprint at all.
  if (copies.empty() && !package_of(*like).empty()) dropped = lbr_drop_order_numbers(device);
  return device;
}

/// A device that lbr_add_models made has no attributes but VALUE: it takes over those that would go with the others. It
/// is known by its name; a variant that somebody left without any, such as bare holes, stays so.
void inherit_attributes(const LbrElement& library, LbrElement& component, const LbrElement& package, Json& dropped) {
  // Needs a "devices" element with a device on this package; lbr_set_model calls it when there is
  // exactly one.
  LbrElements& devices = lbr_find_child(component.children, "devices")->children;
  const auto own = std::ranges::find(devices, lbr_name(package), package_of);
  const auto has_any = [&](const char* tag) {
    return std::ranges::any_of(lbr_find_all_deep(*own, tag),
                               [](const LbrElement* attribute) { return lbr_name(*attribute) != "VALUE"; });
  };
  // The form of name that lbr_device_for_package gives: "-SOIC-8" for SOIC-8.
  const bool was_added = lbr_name(*own) == "-" + lbr_name(package);
  if (!was_added || devices.size() == 1 || has_any("attribute") || has_any("att_value")) return;
  // While the device is out of the list, new_device can't find it. The node is moved and not
  // copied, and it comes back as the last one.
  LbrElements taken_out;  // so that the device isn't taken for its own model
  taken_out.splice(taken_out.end(), devices, own);
  LbrElement like_others = new_device(library, component, package, dropped);
  LbrElements& children = taken_out.front().children;
  // Its own VALUE goes too, or it would stand beside the one taken over.
  children.remove_if([](const LbrElement& child) { return lbr_holds_attributes(child.tag); });
  children.splice(children.end(), like_others.children);
  devices.splice(devices.end(), taken_out);
}

/// Why the library's own footprint may not be the one that the model means; empty when it is. Throws LbrError when its
/// pads are others.
std::string doubt_about(const LbrElement& root, const LbrElement& own, const LbrModel& model) {
  // A library that can't be read is just a doubt here, since the own footprint can still be used.
  // bring_package refuses the same problem when there is none.
  if (!model.library_problem.empty()) return "cannot read " + model.library_problem;
  if (!model.library_text) return "";
  // Declared outside the try block because `other` points into it and is used afterwards.
  LbrElement other_root;
  const LbrElement* other = nullptr;
  try {
    other_root = lbr_parse(*model.library_text);
    other = &lbr_find_footprint(other_root, model.name);
  } catch (const LbrError& error) {
    return error.what();
  }
  // Three outcomes: the same copper raises no doubt, the same pattern with other copper gives a
  // warning, and anything else is refused.
  if (lbr_has_same_copper(root, own, other_root, *other)) return "";
  if (lbr_is_same_pattern(own, lbr_package_for(root, *other, other_root)))
    return "the one in pcblib has other copper, with its pads at the same places";
  throw LbrError::refused(
      fill("footprint {} of this library has other copper than the one in pcblib: copy that under another name "
           "(xcopy_footprint), and add it by that",
           {lbr_name(own)}));
}

/// The footprint that the model means is in the library then.
void bring_package(LbrElement& root, const LbrModel& model, Json& warnings) {
  // The library's own footprint is kept and never replaced by the model's.
  if (const LbrElement* own = find_package(root, model.name)) {
    const std::string doubt = doubt_about(root, *own, model);
    if (!doubt.empty()) warnings.push_back(fill("footprint {} is this library's own: {}", {lbr_name(*own), doubt}));
    return;
  }
  if (!model.library_problem.empty()) throw LbrError::refused("cannot read " + model.library_problem);
  if (!model.library_text)
    throw LbrError::refused(fill("no footprint {} in this library (give the model's library)", {model.name}));
  lbr_copy_footprint(root, lbr_parse(*model.library_text), model.name, model.name);
}

}  // namespace

Json lbr_set_model(LbrElement& root, std::string_view component_name, std::string_view footprint,
                   const std::optional<std::string>& pinmap) {
  const LbrElement* package = find_package(root, footprint);
  if (!package) throw LbrError::refused(fill("no footprint {} in this library", {footprint}));
  LbrElement& component = lbr_find_component(root, component_name);
  LbrElement& library = lbr_library_elem(root);
  Json set = Json::object(
      {{"component", lbr_name(component)}, {"footprint", lbr_name(*package)}, {"removed", count_models(component)}});

  const auto is_on_it = [&](const LbrElement& device) { return package_of(device) == lbr_name(*package); };
  const std::ptrdiff_t attached = std::ranges::count_if(lbr_contents(component, "devices"), is_on_it);
  Json dropped = Json::object({});
  // Must come before the others are removed below, because their attributes are what it takes
  // over.
  if (attached == 1) inherit_attributes(library, component, *package, dropped);
  if (attached == 0 || pinmap) {
    // Also adds the "devices" element if the component has none, which the lines below rely on.
    // Several devices on the footprint are refused here when a pinmap is given.
    LbrElement* device = lbr_device_on(component, lbr_name(*package));
    LbrJoining joining = lbr_join_footprint(library, component, *package, pinmap, device);
    if (!device)
      device = &lbr_find_child(component.children, "devices")
                    ->children.emplace_back(new_device(library, component, *package, dropped));
    set.set("joined", lbr_put_on_footprint(*device, *package, std::move(joining)));
    lbr_set_parameters(library, *device, {});
  }
  // Comes last, since new_device copies from the devices that go. Variants on the same footprint
  // stay.
  lbr_find_child(component.children, "devices")->children.remove_if([&](const LbrElement& device) {
    return device.tag == "device" && !is_on_it(device);
  });
  if (!dropped.empty()) set.set("numbersDropped", dropped);
  return set;
}

Json lbr_add_models(LbrElement& root, std::string_view component_name, const std::vector<LbrModel>& models,
                    const LbrModelExtras& extras) {
  if (models.empty()) throw LbrError::refused("models [{name, pcblib?}] is required");
  Json warnings = Json::array();
  // Done for the whole list before the component is touched, so a footprint that can't be had
  // leaves its devices as they were.
  for (const LbrModel& model : models) bring_package(root, model, warnings);
  LbrElement& component = lbr_find_component(root, component_name);
  const std::string stored_name = lbr_name(component);
  std::vector<std::string> added, already_attached, footprints;
  Json joined = Json::array();
  for (const LbrModel& model : models) {
    // Asked anew in each round, so a footprint that is listed twice is added once and then counted
    // as attached.
    const bool is_attached = str_list_find_ci(lbr_footprints_of(component), model.name) != nullptr;
    if (!is_attached || model.pinmap) {
      // Passes no parameters. They follow below, when the footprints are all in place and an order
      // number can be checked against the final set of products.
      const Json made = lbr_create_component(root, {stored_name, {}, {}, model.name, model.pinmap});
      joined.push_back(made["joined"]);
    }
    (is_attached ? already_attached : added).push_back(model.name);
    // Includes those that were attached before, so they get the parameters too.
    footprints.push_back(model.name);
  }
  const Json set =
      lbr_set_footprint_params(lbr_library_elem(root), component, {{}, extras.params, extras.comment, {}}, footprints);
  // An empty description leaves the present one as it is.
  if (!extras.description.empty()) lbr_set_description(component, extras.description);
  Json answer = Json::object({{"libref", stored_name},
                              {"models", count_models(component)},
                              {"added", added},
                              {"alreadyAttached", already_attached},
                              {"params", set["params"]},
                              {"joined", joined}});
  if (set.contains("numbersDropped")) answer.set("numbersDropped", set["numbersDropped"]);
  if (!warnings.empty()) answer.set("warnings", warnings);
  return answer;
}

}  // namespace lbr
