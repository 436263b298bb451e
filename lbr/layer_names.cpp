/*
 * Finds a layer's number from what a caller calls it. The answer comes from the first source that
 * knows the name: the digits themselves, the layer table of the document, its bottom copper layer,
 * then a fixed table of names from other programs.
 */
#include "lbr/layer_names.h"

#include <utility>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

namespace lbr {

std::optional<std::string> lbr_find_layer(const std::string& name, const LbrElement& root) {
  // KiCad's names, and those of pads in files of EAGLE and of Fusion: what was read in one goes into another.
  static constexpr std::pair<std::string_view, const char*> kKnownLayers[] = {
      {"F.Cu", "1"},        {"F.SilkS", "21"},       {"B.SilkS", "22"},
      {"F.Fab", "51"},      {"B.Fab", "52"},         {"F.CrtYd", "39"},
      {"B.CrtYd", "40"},    {"F.Mask", "29"},        {"B.Mask", "30"},
      {"F.Paste", "31"},    {"B.Paste", "32"},       {"Edge.Cuts", "20"},
      {"Dwgs.User", "48"},  {"Cmts.User", "48"},     {"Top", "1"},
      {"tStop", "29"},      {"bStop", "30"},         {"tCream", "31"},
      {"bCream", "32"},     {"SolderMaskTop", "29"}, {"SolderMaskBottom", "30"},
      {"StencilTop", "31"}, {"StencilBottom", "32"},
  };
  // Digits come back as they are, without a look at whether the document has such a layer. An
  // empty name isn't a number.
  if (!name.empty() && name.find_first_not_of("0123456789") == std::string::npos) return name;
  // The document goes before the fixed table, so a name that it gives to another number wins.
  for (const LbrElement* known : lbr_find_all_deep(root, "layer"))
    if (ascii_iequals(lbr_name(*known), name)) return lbr_attr_text(known->attributes, "number");
  // These two aren't in the table because their number depends on the document.
  if (ascii_iequals(name, "B.Cu") || ascii_iequals(name, "Bottom")) return std::string(lbr_bottom_layer(root));
  for (const auto& [known_name, number] : kKnownLayers)
    if (ascii_iequals(known_name, name)) return number;
  return std::nullopt;
}

std::string lbr_layer_number(const std::string& name, const LbrElement& root) {
  if (const auto number = lbr_find_layer(name, root)) return *number;
  throw LbrError::refused("unknown layer " + name);
}

}  // namespace lbr
