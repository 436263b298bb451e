/*
 * Copies footprints between libraries and compares their copper. A copy is first brought into the
 * form of the destination, then renamed and stripped of its cloud attributes, and the layers it
 * draws on are added before it joins the other packages. The comparison brings both footprints
 * into one neutral form, turns each copper element into a normalised text and compares the sorted
 * texts.
 */
#include "lbr/copy_footprint.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <vector>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

namespace lbr {

namespace {

const LbrElement* find_layer(const LbrElement& layers, const std::string& number) {
  for (const LbrElement& layer : lbr_children(layers, "layer"))
    if (lbr_attr_text(layer.attributes, "number") == number) return &layer;
  return nullptr;
}

/// Libraries may have layers of their own, which the copy would otherwise draw on in vain.
void bring_layers(const LbrElement& footprint, const LbrElement& source, LbrElement& destination) {
  const LbrElement* known = lbr_find_deep(source, "layers");
  LbrElement* layers = lbr_find_deep(destination, "layers");
  if (!known || !layers) return;
  // A layer that was added is found in `layers` the next time, so each is added once. Within one
  // library nothing is added, as both lists are the same.
  lbr_visit(footprint, [&](const LbrElement& element) {
    const std::string* number = lbr_attr(element.attributes, "layer");
    if (!number || find_layer(*layers, *number)) return;
    if (const LbrElement* layer = find_layer(*known, *number)) layers->children.push_back(*layer);
  });
}

bool is_copper_layer(const LbrElement& element) {
  const double layer = lbr_attr_f64(element.attributes, "layer");
  return (layer >= 1 && layer <= 16) || lbr_is_extended_layer(layer);
}

/// What an element says when this attribute is missing; masks and paste are no copper.
bool says_nothing(const std::string& key, const std::string& value) {
  constexpr std::string_view kNoCopper[] = {"stop",       "cream",       "thermals",       "first",
                                            "solderMask", "solderPaste", "use_placeholder"};
  return value == "0" || (key == "rot" && value == "R0") || (key == "shape" && value == "round") ||
         std::ranges::find(kNoCopper, key) != std::end(kNoCopper);
}

/// The element as a text that is the same however its file writes it.
std::string copper_text(const LbrElement& element) {
  std::vector<std::string> parts;
  for (const auto& [key, value] : element.attributes) {
    // Numbers are compared by value, so "1.270" and "1.27" give the same text. A name is kept as
    // written, because pads "01" and "1" are different pads.
    const std::optional<double> number = key == "name" ? std::nullopt : parse_number(value);
    const std::string text = number ? lbr_fmt_num(*number) : value;
    if (!says_nothing(key, text)) parts.push_back(fill("{}={}", {key, text}));
  }
  // Sorted before the children are added: the order of attributes means nothing, but that of a
  // polygon's corners makes its shape.
  std::ranges::sort(parts);
  for (const LbrElement& child : element.children) parts.push_back(copper_text(child));
  return fill("{}({})", {element.tag, join(parts, " ")});
}

std::vector<std::string> copper_of(const LbrElement& package) {
  std::vector<std::string> copper;
  for (const LbrElement& child : package.children)
    if (child.tag == "pad" || child.tag == "hole" || is_copper_layer(child)) copper.push_back(copper_text(child));
  // The order of elements in the file doesn't count, but duplicates stay, so two equal pads on one
  // spot differ from one.
  std::ranges::sort(copper);
  return copper;
}

bool lbr_skip_cloud_attr(std::string_view key) { return key == "urn" || key == "library_version"; }

}  // namespace

LbrElement lbr_local_copy(const LbrElement& original, std::string_view name) {
  LbrElement copy = original;
  lbr_element_set(copy, "name", name);
  std::erase_if(copy.attributes, [](const auto& attribute) { return lbr_skip_cloud_attr(attribute.first); });
  return copy;
}

// The result refers into `root` and is valid only until its packages change.
const LbrElement& lbr_find_footprint(const LbrElement& root, std::string_view name) {
  const LbrElements& packages = lbr_contents(lbr_library_elem(root), "packages");
  if (const LbrElement* package = lbr_find_named_ci(packages, "package", name)) return *package;
  throw LbrError::refused(fill("no footprint {}", {name}));
}

// Names and coordinates are part of the texts, so a footprint that is shifted as a whole, or whose
// pads are numbered otherwise, is not the same.
bool lbr_has_same_copper(const LbrElement& root, const LbrElement& package, const LbrElement& other_root,
                         const LbrElement& other) {
  const LbrElement neutral = lbr_element_new("eagle");  // both in the older form, with the bottom on 16
  return copper_of(lbr_package_for(neutral, package, root)) == copper_of(lbr_package_for(neutral, other, other_root));
}

Json lbr_copy_footprint(LbrElement& destination, const LbrElement& source, std::string_view from, std::string_view to) {
  const LbrElement& original = lbr_find_footprint(source, from);
  LbrElement& packages = lbr_container_elem(lbr_library_elem(destination), "packages");
  if (to.empty()) throw LbrError::refused("to is required (the name of the copy)");
  if (lbr_find_named_ci(packages.children, "package", to))
    throw LbrError::refused(fill("footprint {} already exists in the destination", {to}));

  // A full copy is needed before anything is pushed: if source and destination are one library,
  // push_back may move the packages and leave `original` dangling.
  LbrElement copy = lbr_local_copy(lbr_package_for(destination, original, source), to);
  const auto primitives =
      std::ranges::count_if(copy.children, [](const LbrElement& child) { return child.tag != "description"; });
  // Has to come before the move below, which empties `copy`.
  bring_layers(copy, source, destination);
  packages.children.push_back(std::move(copy));
  return Json::object({{"from", from}, {"to", to}, {"primitives", primitives}});
}

}  // namespace lbr
