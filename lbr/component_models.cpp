/*
 * Changes which footprints a component has by editing its devices in the library tree. Both entry
 * points settle first that the package is in the library, and refuse if it isn't. `lbr_set_model`
 * then joins the pins to the pads, makes a device if none is on the footprint, and removes the
 * others last, since a new device takes its attributes from them. `lbr_add_models` brings in the
 * packages of all models before it attaches the first, leaves each attachment to
 * `lbr_create_component`, and sets the parameters for all named footprints at the end.
 */
#include "lbr/component_models.h"

#include <algorithm>
#include <iterator>

#include "core/base/text.h"
#include "lbr/component_builder.h"
#include "lbr/connects_builder.h"
#include "lbr/copy_footprint.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/order_numbers.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

const std::string& package_of(const LbrElement& device) { return lbr_attr_text(device.attributes, "package"); }

// Ignores case, so whatever is compared with a device's `package` afterwards has to be the found
// element's own name, not the caller's spelling.
const LbrElement* find_package(const LbrElement& root, std::string_view name) {
  return lbr_find_named_ci(lbr_contents(lbr_library_elem(root), "packages"), "package", name);
}

// Devices without a footprint don't count, so `removed` and `models` in the answers leave them
// out.
std::ptrdiff_t count_models(const LbrElement& component) {
  return std::ranges::count_if(lbr_contents(component, "devices"),
                               [](const LbrElement& device) { return !package_of(device).empty(); });
}

/// Takes out the attributes below `element` that `other` doesn't have alike.
void keep_common_attributes(LbrElement& element, const std::vector<const LbrElement*>& other) {
  // True for what has to go: an attribute stays if one of `other` has both its name and its value.
  // An empty `other` therefore takes out all.
  lbr_remove_attributes(element, [&](const LbrElement& attribute) {
    return std::ranges::none_of(other, [&](const LbrElement* own) {
      return lbr_name(*own) == lbr_name(attribute) &&
             lbr_attr_text(own->attributes, "value") == lbr_attr_text(attribute.attributes, "value");
    });
  });
}

/// A device with the attributes that all these have: the part number of one would be wrong for another.
LbrElement device_in_common(const LbrElement& component, const std::vector<const LbrElement*>& devices) {
  LbrElement common = lbr_element_new("device");
  if (devices.empty()) return common;
  // These are copies, so the old device keeps its attributes while the loop below thins them out.
  std::ranges::copy_if(devices.front()->children, std::back_inserter(common.children),
                       [](const LbrElement& child) { return lbr_holds_attributes(child.tag); });
  // With VALUE=10k and TOL=1% on the first device, and VALUE=10k and TOL=5% on the second, only
  // VALUE is left.
  for (const LbrElement* device : devices) {
    // Has to outlive the call below, as the attributes found are pointers into it.
    const LbrElement technologies = lbr_technologies(component, *device);
    keep_common_attributes(common, lbr_find_all_deep(technologies, "attribute"));
  }
  return common;
}

/// A device for a further footprint: like those on copies of it, else like all, but for the order numbers, which buy
/// parts for another footprint. Those go to `dropped`.
LbrElement new_device(const LbrElement& library, const LbrElement& component, const LbrElement& package,
                      Json& dropped) {
  std::vector<const LbrElement*> like = lbr_devices_on_copies(library, component, package);
  const bool is_copy = !like.empty();
  if (!is_copy)
    for (const LbrElement& device : lbr_contents(component, "devices"))
      if (device.tag == "device" && !package_of(device).empty()) like.push_back(&device);
  // Settled before the fallback adds a device without a footprint. The order numbers of such a one
  // were for no other footprint, so they are kept, as are those from copies.
  const bool has_footprint = !like.empty();
  if (!has_footprint)
    if (const LbrElement* first = lbr_find_child(lbr_contents(component, "devices"), "device")) like.push_back(first);
  LbrElement device = device_in_common(component, like);
  if (has_footprint && !is_copy) dropped = lbr_drop_order_numbers(device);
  lbr_element_set(device, "name", "");
  return device;
}

/// The footprint that the model means is in the library then.
void bring_package(LbrElement& root, const LbrModel& model) {
  const LbrElement* own = find_package(root, model.name);
  // Comes before the use of `own`: a library that was named but can't be read is refused even if
  // this one has the footprint, because their copper can't be compared.
  if (!model.library_problem.empty()) throw LbrError::refused("cannot read " + model.library_problem);
  if (!model.library_text) {
    if (own) return;
    throw LbrError::refused(fill("no footprint {} in this library (give the model's library)", {model.name}));
  }
  const LbrElement other = lbr_parse(*model.library_text);
  // A footprint that is already here is never overwritten: it serves if its copper is the same,
  // and is refused otherwise.
  if (!own) {
    lbr_copy_footprint(root, other, model.name, model.name);
  } else if (!lbr_has_same_copper(root, *own, other, lbr_find_footprint(other, model.name))) {
    throw LbrError::refused(
        fill("footprint {} of this library has other copper than the one in pcblib: copy that under another name "
             "(xcopy_footprint), and add it by that",
             {lbr_name(*own)}));
  }
}

}  // namespace

Json lbr_set_model(LbrElement& root, std::string_view component_name, std::string_view footprint,
                   const std::optional<std::string>& pinmap) {
  const LbrElement* package = find_package(root, footprint);
  if (!package) throw LbrError::refused(fill("no footprint {} in this library", {footprint}));
  LbrElement& component = lbr_find_component(root, component_name);
  LbrElement& library = lbr_library_elem(root);
  Json set = Json::object({{"component", lbr_name(component)}, {"footprint", lbr_name(*package)}, {"removed", 0}});

  const auto is_on_it = [&](const LbrElement& device) { return package_of(device) == lbr_name(*package); };
  const bool is_attached = std::ranges::any_of(lbr_contents(component, "devices"), is_on_it);
  // A footprint that is already attached is left alone, unless a pinmap asks for other pads: then
  // its device is joined anew.
  if (!is_attached || pinmap) {
    LbrElement* device = lbr_device_on(component, lbr_name(*package));
    // Done before a device is made or removed, so a refusal here leaves the component as it was.
    LbrJoining joining = lbr_join_footprint(library, component, *package, pinmap, device);
    if (!device) {
      Json dropped = Json::object({});
      LbrElement made = new_device(library, component, *package, dropped);
      if (!dropped.members().empty()) set.set("numbersDropped", dropped);
      // Points to the element in the tree, not to `made`, so that the joining and the parameters
      // below reach the component itself.
      device = &lbr_find_child(component.children, "devices")->children.emplace_back(std::move(made));
    }
    set.set("joined", lbr_put_on_footprint(*device, *package, std::move(joining)));
    lbr_set_parameters(library, *device, {});
  }
  // Counted with the new device in it, which cancels out below. With old devices on A and B, one
  // without a footprint, and a new one on C, this is 3, then 1 is left, and `removed` is 2.
  const std::ptrdiff_t models = count_models(component);
  // Devices without a footprint go too. If several are on this footprint, they all stay.
  lbr_find_child(component.children, "devices")->children.remove_if([&](const LbrElement& device) {
    return device.tag == "device" && !is_on_it(device);
  });
  set.set("removed", models - count_models(component));
  return set;
}

Json lbr_add_models(LbrElement& root, std::string_view component_name, const std::vector<LbrModel>& models,
                    const LbrModelExtras& extras) {
  if (models.empty()) throw LbrError::refused("models [{name, pcblib?}] is required");
  // All of them before the first device is added, so that a model that is refused here leaves the
  // component without new devices.
  for (const LbrModel& model : models) bring_package(root, model);
  LbrElement& component = lbr_find_component(root, component_name);
  const std::string stored_name = lbr_name(component);
  std::vector<std::string> added, already_attached, footprints;
  Json joined = Json::array();
  for (const LbrModel& model : models) {
    // Asked anew for each model, as the turns before may have changed the component.
    const bool is_attached = str_list_find_ci(lbr_footprints_of(component), model.name) != nullptr;
    // An attached model with a pinmap is joined again and has an entry in `joined`, yet is listed
    // under `alreadyAttached`.
    if (!is_attached || model.pinmap) {
      const Json made = lbr_create_component(root, {stored_name, {}, {}, model.name, model.pinmap});
      joined.push_back(made["joined"]);
    }
    (is_attached ? already_attached : added).push_back(model.name);
    footprints.push_back(model.name);
  }
  // `footprints` has the attached models as well as the added ones, so parameters and comment are
  // meant for both.
  const Json set =
      lbr_set_footprint_params(lbr_library_elem(root), component, {{}, extras.params, extras.comment, {}}, footprints);
  if (!extras.description.empty()) lbr_set_description(component, extras.description);
  Json answer = Json::object({{"libref", stored_name},
                              {"models", count_models(component)},
                              {"added", added},
                              {"alreadyAttached", already_attached},
                              {"params", set["params"]},
                              {"joined", joined}});
  if (set.contains("numbersDropped")) answer.set("numbersDropped", set["numbersDropped"]);
  return answer;
}

}  // namespace lbr
