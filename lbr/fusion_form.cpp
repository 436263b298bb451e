/*
 * Moves libraries between the newer Fusion form and that of EAGLE 9. For reading, the whole tree
 * is converted: inherited values are merged into each device's technologies, polygon shapes become
 * plain polygons, and the bottom layer goes from 304 to 16. For editing, nothing is converted; the
 * setters find out which form a device uses and write in that form. Both paths share
 * lbr_technologies, which works out the values in force for a device. A package copied to another
 * file is adapted to that file's version and bottom layer.
 */
#include "lbr/fusion_form.h"

#include <algorithm>
#include <iterator>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

constexpr std::string_view kBottom = "16", kExtendedBottom = "304";

// ---- attributes

const std::string& value_of(const LbrElement& attribute) { return lbr_attr_text(attribute.attributes, "value"); }

/// The nearer value counts, but an empty one hides none.
void inherit(LbrElement& technology, const LbrElements& values) {
  // Callers go from the farthest source to the nearest, as a later value replaces an earlier one.
  for (const LbrElement& value : values) {
    const auto is_known = [&](const LbrElement& attribute) {
      return ascii_iequals(lbr_name(attribute), lbr_name(value));
    };
    // With MPN "X" known, a nearer blank MPN is passed over; a blank one that is new is still
    // added, so the name isn't lost.
    if (trim(value_of(value)).empty() && std::ranges::any_of(technology.children, is_known)) continue;
    technology.children.remove_if(is_known);
    technology.children.push_back(lbr_element_with_attrs("attribute", value.attributes));
  }
}

bool uses_att_sets(const LbrElement& library, const LbrElement& device) {
  // Technologies on the device settle it. Otherwise the device's own sets, the library's list of
  // names or sets anywhere in the library speak for the new form.
  if (lbr_has_child(device.children, "technologies")) return false;
  return lbr_has_child(device.children, "att_sets") || lbr_has_child(library.children, "atts") ||
         lbr_find_deep(library, "att_sets");
}

/// The device's container with that tag, holding at least one `member`.
LbrElement& filled_container(LbrElement& device, std::string_view tag, std::string_view member) {
  LbrElement* container = lbr_find_child(device.children, tag);
  if (!container) container = &device.children.emplace_back(lbr_element_new(tag));
  // The setters loop over the members, so without this unnamed one a value would have nowhere to
  // go.
  if (container->children.empty()) container->children.push_back(lbr_element_with_attrs(member, {{"name", ""}}));
  return *container;
}

/// Whether `parent` has a child of that tag and name; it has the value then.
bool replace_value(LbrElement& parent, std::string_view tag, const std::string& name, const std::string& value) {
  LbrElement* known = lbr_find_named(parent.children, tag, name);
  if (known) lbr_element_set(*known, "value", value);
  return known != nullptr;
}

void set_in_technologies(LbrElement& device, const LbrParameters& parameters, const std::string_view* only) {
  for (LbrElement& technology : lbr_children(filled_container(device, "technologies", "technology"), "technology")) {
    if (only && lbr_name(technology) != *only) continue;
    for (const auto& [name, value] : parameters)
      if (!replace_value(technology, "attribute", name, value))
        technology.children.push_back(
            lbr_element_with_attrs("attribute", {{"name", name}, {"value", value}, {"constant", "no"}}));
  }
}

void set_in_att_sets(LbrElement& library, LbrElement& device, const LbrParameters& parameters,
                     const std::string_view* only) {
  for (LbrElement& set : lbr_children(filled_container(device, "att_sets", "att_set"), "att_set")) {
    if (only && lbr_name(set) != *only) continue;
    for (const auto& [name, value] : parameters) {
      if (!replace_value(set, "att_value", name, value))
        set.children.push_back(lbr_element_with_attrs("att_value", {{"name", name}, {"value", value}}));
      // Values in sets also need their name in the library's atts, listed once.
      LbrElements& names = lbr_container_elem(library, "atts").children;
      if (!lbr_find_named(names, "att", name)) names.push_back(lbr_element_with_attrs("att", {{"name", name}}));
    }
  }
}

/// In all technologies of the device, or in `only` one.
void set_in_own_form(LbrElement& library, LbrElement& device, const LbrParameters& parameters,
                     const std::string_view* only = nullptr) {
  const bool in_sets = uses_att_sets(library, device);
  // A device that holds both forms gets the value in both, so that the two agree: uses_att_sets
  // then says false, but the sets are written all the same.
  if (in_sets || lbr_has_child(device.children, "att_sets")) set_in_att_sets(library, device, parameters, only);
  if (!in_sets) set_in_technologies(device, parameters, only);
}

/// Whether the owner, a component or a device, hands down a value under that name.
bool hands_down(const LbrElement& owner, std::string_view name) {
  const LbrElement* known = lbr_find_named(lbr_contents(owner, "att_values"), "att_value", name);
  return known && !trim(value_of(*known)).empty();
}

void convert_component(LbrElement& component) {
  const auto is_attributes = [](const LbrElement& child) { return lbr_holds_attributes(child.tag); };
  for (LbrElement& devices : lbr_children(component, "devices"))
    for (LbrElement& device : lbr_children(devices, "device")) {
      const bool inherits = lbr_has_child(component.children, "att_values");
      // A device with no inherited values and no sets has nothing to convert and stays untouched.
      if (!inherits && !lbr_has_child(device.children, "att_values") && !lbr_has_child(device.children, "att_sets"))
        continue;
      // Merged before anything is removed, because it reads the very elements that the next line
      // deletes.
      LbrElement technologies = lbr_technologies(component, device);
      device.children.remove_if(is_attributes);
      device.children.push_back(std::move(technologies));
    }
  // Only after the last device, as each of them may still draw on the component's values.
  component.children.remove_if(is_attributes);
}

// ---- drawings

/// Of a package or a symbol.
void convert_drawing(LbrElement& drawing) {
  for (LbrElement& shape : drawing.children) {
    if (shape.tag == "polygonshape") {
      shape.tag = "polygon";
      // Only the outline is kept. It lies inside the children being replaced, so it is copied
      // first.
      shape.children = LbrElements(lbr_contents(shape, "polygonoutlineobjects"));
      if (!lbr_attr(shape.attributes, "width")) lbr_element_set(shape, "width", "0");
    }
    for (auto& attribute : shape.attributes) {
      if (attribute.first == "solderMask" && attribute.second == "off") attribute = {"stop", "no"};
      if (attribute.first == "solderPaste" && attribute.second == "off") attribute = {"cream", "no"};
    }
  }
}

/// What EAGLE 9 has no attribute for.
void drop_new_attributes(LbrElement& element) {
  constexpr std::string_view kNew[] = {"use_placeholder", "solderMask", "solderPaste", "solderPasteGridSize",
                                       "solderPastePercentageReduction"};
  std::erase_if(element.attributes,
                [&](const auto& attribute) { return std::ranges::find(kNew, attribute.first) != std::end(kNew); });
  for (LbrElement& child : element.children) drop_new_attributes(child);
}

void convert_libraries(LbrElement& element) {
  if (element.tag == "package" || element.tag == "symbol") return convert_drawing(element);
  if (element.tag == "deviceset") return convert_component(element);
  if (element.tag == "library") element.children.remove_if([](const LbrElement& child) { return child.tag == "atts"; });
  for (LbrElement& child : element.children) convert_libraries(child);
}

// ---- layers

/// Exchanges the two numbers that the bottom may have, on the element and on all below it.
void renumber_bottom(LbrElement& element) {
  for (auto& [key, value] : element.attributes) {
    if (key != "layer" && (element.tag != "layer" || key != "number")) continue;
    // A swap, not a replacement: what was on 16 moves to 304 instead of merging with the bottom,
    // and a second call restores both.
    if (value == kBottom || value == kExtendedBottom) value = value == kBottom ? kExtendedBottom : kBottom;
  }
  for (LbrElement& child : element.children) renumber_bottom(child);
}

bool extends_layers(const LbrElement& setting) { return lbr_attr_text(setting.attributes, "extendedlayers") == "yes"; }

void drop_extended_layers(LbrElement& root) {
  // There must be a settings element, which holds when lbr_bottom_layer answered 304.
  lbr_find_deep(root, "settings")->children.remove_if(extends_layers);
  // Must come before the layers are pruned: the entry 304 becomes 16 and survives, while the old
  // 16 becomes 304 and goes with the extended ones.
  renumber_bottom(root);
  if (LbrElement* layers = lbr_find_deep(root, "layers"))
    layers->children.remove_if(
        [](const LbrElement& layer) { return lbr_is_extended_layer(lbr_attr_f64(layer.attributes, "number")); });
}

bool is_written_by_fusion(const LbrElement& root) {
  // The added dot guarantees a second part: "9" is read as 9.0 and a missing version as 0.0. Parts
  // are compared as numbers, so 9.10 comes after 9.7.
  const std::vector<std::string> version = split(lbr_attr_text(root.attributes, "version") + ".", ".");
  return std::pair(parse_integer(version[0]).value_or(0), parse_integer(version[1]).value_or(0)) >= std::pair(9LL, 7LL);
}

}  // namespace

LbrElement lbr_parse_to_read(std::string_view text) {
  LbrElement root = lbr_parse(text);
  convert_libraries(root);
  if (lbr_bottom_layer(root) != kBottom) drop_extended_layers(root);
  return root;
}

LbrElement lbr_technologies(const LbrElement& component, const LbrElement& device) {
  const std::vector<const LbrElement*> own = lbr_find_all_deep(device, "technology");
  const std::vector<const LbrElement*> sets = lbr_find_all_deep(device, "att_set");
  const auto name_of = [](const LbrElement* each) { return lbr_name(*each); };
  std::vector<std::string> names;
  // The device's technologies give the names; its sets do so only when there are none. With
  // neither, one unnamed technology carries the inherited values.
  std::ranges::transform(own.empty() ? sets : own, std::back_inserter(names), name_of);
  if (names.empty()) names.emplace_back();

  LbrElement technologies = lbr_element_new("technologies");
  for (const std::string& name : names) {
    LbrElement& technology = technologies.children.emplace_back(lbr_element_with_attrs("technology", {{"name", name}}));
    // From far to near: component, device, set, technology. With "A" on the component, "B" on the
    // device and a blank in the set, the result is "B".
    inherit(technology, lbr_contents(component, "att_values"));
    inherit(technology, lbr_contents(device, "att_values"));
    for (const auto* all : {&sets, &own})
      if (const auto found = std::ranges::find(*all, name, name_of); found != all->end())
        inherit(technology, (*found)->children);
  }
  return technologies;
}

void lbr_set_parameters(LbrElement& library, LbrElement& device, const LbrParameters& parameters) {
  set_in_own_form(library, device, parameters);
  // Needed above all for clearing: a blank in the technology hides nothing, so the device's old
  // value would show through.
  lbr_replace_inherited(device, parameters);
}

// Handed-down values stay as they are, since the device's other technologies may still use them.
void lbr_set_parameters_of(LbrElement& library, LbrElement& device, std::string_view technology,
                           const LbrParameters& parameters) {
  set_in_own_form(library, device, parameters, &technology);
}

void lbr_add_technologies(LbrElement& library, LbrElement& device, const std::vector<std::string>& names) {
  const bool in_sets = uses_att_sets(library, device);
  // Adds a new container without looking for one, so the device shouldn't have one yet.
  LbrElement& container = device.children.emplace_back(lbr_element_new(in_sets ? "att_sets" : "technologies"));
  for (const std::string& name : names)
    container.children.push_back(lbr_element_with_attrs(in_sets ? "att_set" : "technology", {{"name", name}}));
}

void lbr_replace_inherited(LbrElement& owner, const LbrParameters& parameters) {
  for (LbrElement& values : lbr_children(owner, "att_values"))
    for (const auto& [name, value] : parameters)
      if (LbrElement* known = lbr_find_named(values.children, "att_value", name); known && !value_of(*known).empty())
        lbr_element_set(*known, "value", value);
}

void lbr_end_inheritance(LbrElement& library, LbrElement& component, const std::string& name) {
  for (LbrElement& devices : lbr_children(component, "devices"))
    for (LbrElement& device : lbr_children(devices, "device")) {
      if (!hands_down(component, name) && !hands_down(device, name)) continue;
      // The merged list is a copy that lives through the loop, so writing to the device doesn't
      // disturb it. With "A" on the component and "B" on one device, that device's technologies
      // get "B" and the others "A".
      for (const LbrElement& technology : lbr_technologies(component, device).children)
        if (const LbrElement* has = lbr_find_named(technology.children, "attribute", name))
          lbr_set_parameters_of(library, device, lbr_name(technology), {{name, value_of(*has)}});
      lbr_replace_inherited(device, {{name, ""}});
    }
  // Last, because each device above still had to read the component's value.
  lbr_replace_inherited(component, {{name, ""}});
}

void lbr_remove_attributes(LbrElement& element, const std::function<bool(const LbrElement&)>& goes) {
  element.children.remove_if(
      [&](const LbrElement& child) { return (child.tag == "attribute" || child.tag == "att_value") && goes(child); });
  for (LbrElement& child : element.children) lbr_remove_attributes(child, goes);
}

bool lbr_holds_attributes(std::string_view tag) {
  return std::ranges::find(kLbrAttributeTags, tag) != std::end(kLbrAttributeTags);
}

bool lbr_is_polygon(const LbrElement& element) { return element.tag == "polygon" || element.tag == "polygonshape"; }

void lbr_set_opening(LbrElement& pad, LbrOpening opening, bool open, const LbrElement& root) {
  const std::string old_key = opening == LbrOpening::mask ? "stop" : "cream";
  const std::string new_key = opening == LbrOpening::mask ? "solderMask" : "solderPaste";
  // Both spellings go first, so the pad never carries two that contradict. An open pad has
  // neither, as open is the default.
  std::erase_if(pad.attributes, [&](const auto& each) { return each.first == old_key || each.first == new_key; });
  if (open) return;
  const bool is_new = is_written_by_fusion(root);
  pad.attributes.emplace_back(is_new ? new_key : old_key, is_new ? "off" : "no");
}

std::string_view lbr_bottom_layer(const LbrElement& root) {
  const LbrElement* settings = lbr_find_deep(root, "settings");
  // Without the setting the bottom is 16, whatever the list of layers says.
  if (!settings || std::ranges::none_of(settings->children, extends_layers)) return kBottom;
  // Fusion writes the setting also into files whose list of layers ends at 16.
  const LbrElement* layers = lbr_find_deep(root, "layers");
  const bool has_extended = !layers || std::ranges::any_of(layers->children, [](const LbrElement& layer) {
    return lbr_attr_text(layer.attributes, "number") == kExtendedBottom;
  });
  return has_extended ? kExtendedBottom : kBottom;
}

LbrElement lbr_package_for(const LbrElement& destination, const LbrElement& package, const LbrElement& source) {
  LbrElement copy = package;
  if (!is_written_by_fusion(destination)) {
    // This must precede dropping the new attributes, or solderMask "off" would vanish instead of
    // turning into stop "no".
    convert_drawing(copy);
    drop_new_attributes(copy);
  }
  if (lbr_bottom_layer(source) != lbr_bottom_layer(destination)) renumber_bottom(copy);
  return copy;
}

}  // namespace lbr
