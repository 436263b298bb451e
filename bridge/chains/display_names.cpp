/*
 * Makes the short texts that banners show, from a library's path and from the descriptions in it.
 * Descriptions are read once into a map under lower-case names, and captions are looked up there.
 */
#include "bridge/chains/display_names.h"

#include "bridge/common/library_edit.h"
#include "core/base/text.h"
#include "lbr/parts.h"

namespace {

constexpr std::size_t kDescriptionLength = 70;

/// EAGLE's descriptions are HTML.
std::string without_tags(std::string text) {
  for (std::size_t at = text.find('<'); at != std::string::npos; at = text.find('<', at + 1)) {
    const std::size_t end = text.find_first_of("<>", at + 1);
    // "Dual<br>op-amp" becomes "Dual op-amp". In "a < b" the sign stays, as a space follows it,
    // and so does one that meets another "<" before any ">".
    if (end != std::string::npos && text[end] == '>' && text[at + 1] != ' ') text.replace(at, end + 1 - at, " ");
  }
  return join(split_words(text), " ");
}

std::string shortened(const std::string& description) {
  if (char_count(description) <= kDescriptionLength) return description;
  // 69 characters and the ellipsis make 70.
  return std::string(trim_end(first_chars(description, kDescriptionLength - 1))) + "…";
}

}  // namespace

std::string library_display_name(std::string_view path) {
  // Without a separator, npos + 1 is 0 and the whole path is the file.
  const std::string_view file = path.substr(path.find_last_of("/\\") + 1);
  const std::string_view name = file.substr(0, file.rfind('.'));
  return std::string(name.empty() ? "library" : name);
}

PartDescriptions read_part_descriptions(const std::string& library_path) {
  PartDescriptions descriptions;
  const lbr::LbrLibraryParts parts = lbr::lbr_library_parts(read_library_tree(library_path));
  for (const lbr::LbrPartsDeviceset& deviceset : parts.devicesets) {
    const std::string description = without_tags(deviceset.description);
    if (description.empty()) continue;
    // A component's own entry replaces a footprint's of the same name, while a footprint never
    // replaces anything. The first component to use a footprint therefore describes it.
    descriptions.insert_or_assign(lower(deviceset.name), description);
    for (const lbr::LbrVariant& variant : deviceset.variants)
      if (!variant.package.empty()) descriptions.emplace(lower(variant.package), description);
  }
  return descriptions;
}

std::string part_caption(const std::string& part, const PartDescriptions& descriptions) {
  if (part.empty()) return "library";
  const auto found = descriptions.find(lower(part));
  return found == descriptions.end() ? part : fill("{}: {}", {part, shortened(found->second)});
}
