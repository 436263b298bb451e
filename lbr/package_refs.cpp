/*
 * Walks the tree below an element and rewrites the footprint's name in place, in whichever
 * attribute the element's tag keeps it.
 */
#include "lbr/package_refs.h"

namespace lbr {

std::size_t lbr_rename_package_refs(LbrElement& element, std::string_view from, std::string_view to) {
  const std::string_view key = element.tag == "device" ? "package" : element.tag == "packageinstance" ? "name" : "";
  const std::string* name = key.empty() ? nullptr : lbr_attr(element.attributes, key);
  const bool follows = name && *name == from;
  if (follows) lbr_element_set(element, key, to);
  // Package instances are renamed as well but don't count.
  std::size_t devices = follows && element.tag == "device" ? 1 : 0;
  for (LbrElement& child : element.children) devices += lbr_rename_package_refs(child, from, to);
  return devices;
}

}  // namespace lbr
