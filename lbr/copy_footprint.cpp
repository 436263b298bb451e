#include "lbr/copy_footprint.h"

#include <algorithm>

#include "core/base/text.h"
#include "lbr/element.h"
#include "lbr/error.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

LbrElement take_footprint(const LbrElement& root, std::string_view name) {
  const LbrElements& packages = lbr_contents(lbr_library_elem(root), "packages");
  if (const LbrElement* package = lbr_find_named_ci(packages, "package", name)) return *package;
  throw LbrError::refused(fill("no footprint {}", {name}));
}

bool lbr_skip_cloud_attr(std::string_view key) { return key == "urn" || key == "library_version"; }

}  // namespace

LbrEdit lbr_copy_footprint(std::string_view text, std::optional<std::string_view> source_text,
                           std::string_view footprint, std::string_view new_name) {
  LbrElement root;
  LbrElement copy;
  if (source_text) {
    copy = take_footprint(lbr_parse(*source_text), footprint);
    root = lbr_parse(text);
  } else {
    root = lbr_parse(text);
    copy = take_footprint(root, footprint);
  }

  LbrElement& packages = lbr_container_elem(lbr_library_elem(root), "packages");
  if (lbr_find_named_ci(packages.children, "package", new_name))
    throw LbrError::refused(fill("footprint {} already exists in the destination", {new_name}));
  lbr_element_set(copy, "name", new_name);
  std::erase_if(copy.attributes, [](const auto& attribute) { return lbr_skip_cloud_attr(attribute.first); });

  const auto primitives =
      std::ranges::count_if(copy.children, [](const LbrElement& child) { return child.tag != "description"; });
  packages.children.push_back(std::move(copy));
  return {lbr_to_xml(root), Json::object({{"from", footprint}, {"to", new_name}, {"primitives", primitives}})};
}

}  // namespace lbr
