#include "lbr/copy_footprint.h"

#include <algorithm>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

namespace lbr {

namespace {

const LbrElement& find_footprint(const LbrElement& root, std::string_view name) {
  const LbrElements& packages = lbr_contents(lbr_library_elem(root), "packages");
  if (const LbrElement* package = lbr_find_named_ci(packages, "package", name)) return *package;
  throw LbrError::refused(fill("no footprint {}", {name}));
}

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
  lbr_visit(footprint, [&](const LbrElement& element) {
    const std::string* number = lbr_attr(element.attributes, "layer");
    if (!number || find_layer(*layers, *number)) return;
    if (const LbrElement* layer = find_layer(*known, *number)) layers->children.push_back(*layer);
  });
}

bool lbr_skip_cloud_attr(std::string_view key) { return key == "urn" || key == "library_version"; }

}  // namespace

LbrElement lbr_local_copy(const LbrElement& original, std::string_view name) {
  LbrElement copy = original;
  lbr_element_set(copy, "name", name);
  std::erase_if(copy.attributes, [](const auto& attribute) { return lbr_skip_cloud_attr(attribute.first); });
  return copy;
}

Json lbr_copy_footprint(LbrElement& destination, const LbrElement& source, std::string_view from, std::string_view to) {
  const LbrElement& original = find_footprint(source, from);
  LbrElement& packages = lbr_container_elem(lbr_library_elem(destination), "packages");
  if (to.empty()) throw LbrError::refused("to is required (the name of the copy)");
  if (lbr_find_named_ci(packages.children, "package", to))
    throw LbrError::refused(fill("footprint {} already exists in the destination", {to}));

  LbrElement copy = lbr_local_copy(lbr_package_for(destination, original, source), to);
  const auto primitives =
      std::ranges::count_if(copy.children, [](const LbrElement& child) { return child.tag != "description"; });
  bring_layers(copy, source, destination);
  packages.children.push_back(std::move(copy));
  return Json::object({{"from", from}, {"to", to}, {"primitives", primitives}});
}

}  // namespace lbr
