/*
 * Moves the name a part prints out of the part and into plain texts, and hides it in the part
 * itself. A part marked as smashed has its own labels, which are turned into texts one by one; for
 * other parts the placeholders of the package are worked out at the part's place. Both ways read
 * the name from the part as it is at the call, so a part has to be renamed afterwards, or the new
 * name is printed.
 */
#include "designs/panel_names.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>

#include "core/base/text.h"
#include "designs/board_xml.h"

using namespace lbr;

namespace designs {

namespace {

constexpr std::string_view kName = "NAME", kValue = "VALUE";

// The flags stand before the angle in `rot`: "SMR90" has both S and M.
bool has_letter(const LbrElement& item, char letter) {
  const std::string& rot = lbr_attr_text(item.attributes, "rot");
  return rot.find(letter) != std::string::npos;
}

/// 21 and 22, 25 and 26, 51 and 52 are the two sides of one kind.
int other_side(int layer) {
  const bool has_sides = (layer >= 21 && layer <= 42) || layer == 51 || layer == 52;
  if (!has_sides) return layer;
  // Each pair begins with the odd number: 21 gives 22, and 26 gives 25.
  return layer % 2 ? layer + 1 : layer - 1;
}

/// A text of the package, where the part has it on the board: turned, then mirrored.
LbrElement placed_text(const LbrElement& text, const LbrElement& part) {
  const auto number = [](const LbrElement& item, const char* key) { return lbr_attr_f64(item.attributes, key); };
  const bool is_mirrored = has_letter(part, 'M'), was_mirrored = has_letter(text, 'M');
  const double turn = element_rotation(part.attributes), own_turn = element_rotation(text.attributes);
  // Only turned about the package's origin here; mirroring and the part's position follow when x
  // and y are set.
  const LbrPoint at = on_board({number(text, "x"), number(text, "y")}, {}, turn);
  // A mirrored text turns the other way: at 90 in a part turned by 90 it ends at 0, a plain one at
  // 180. The 360 keeps the result from going negative, so 0 less 270 becomes 90.
  const double angle = std::fmod(own_turn + (was_mirrored ? -turn : turn) + 360, 360);

  LbrElement placed = text;
  lbr_element_set(placed, "x", num_text(number(part, "x") + (is_mirrored ? -at.x : at.x)));
  lbr_element_set(placed, "y", num_text(number(part, "y") + at.y));
  // Two mirrorings cancel out, so M is set only if just one of part and text has it.
  lbr_element_set(
      placed, "rot",
      std::string(has_letter(text, 'S') ? "S" : "") + (is_mirrored != was_mirrored ? "M" : "") + "R" + num_text(angle));
  const int layer = static_cast<int>(number(text, "layer"));
  lbr_element_set(placed, "layer", std::to_string(is_mirrored ? other_side(layer) : layer));
  return placed;
}

/// The attribute that a placeholder such as ">VALUE" shows; empty for other texts.
std::string shown_by(const LbrElement& text) {
  const std::string content = upper(trim(text.text));
  return text.tag == "text" && content.starts_with('>') ? content.substr(1) : std::string();
}

// `name` must be in upper case, as only the attribute's own name is converted before they are
// compared.
const LbrElement* attribute(const LbrElement& part, const std::string& name) {
  const auto found = std::ranges::find_if(
      part.children, [&](const LbrElement& one) { return one.tag == "attribute" && upper(lbr_name(one)) == name; });
  return found == part.children.end() ? nullptr : &*found;
}

/// Of a part whose texts stand where the package has them: hiding one there hides them all, so all are taken.
LbrElements take_packages_texts(LbrElement& part, const LbrElement& package) {
  const auto is_name = [](const LbrElement& shape) { return shown_by(shape) == kName; };
  const auto is_copper = [](const LbrElement& shape) {  // its other side depends on the board's layers
    return !shown_by(shape).empty() && lbr_attr_f64(shape.attributes, "layer") <= 16;
  };
  LbrElements texts;
  // Leaves before anything is changed, so such a part goes on printing its name through the
  // package.
  if (std::ranges::none_of(package.children, is_name) || std::ranges::any_of(package.children, is_copper)) return texts;
  for (const LbrElement& shape : package.children) {
    const std::string shown = shown_by(shape);
    const LbrElement* own = shown.empty() ? nullptr : attribute(part, shown);
    if (shown.empty() || (own && lbr_attr(own->attributes, "x"))) continue;
    // Name and value come from the part itself, other texts from its attribute. Without one the
    // text stays empty and is dropped below.
    const std::string& text = shown == kName    ? lbr_name(part)
                              : shown == kValue ? lbr_attr_text(part.attributes, "value")
                              : own             ? lbr_attr_text(own->attributes, "value")
                                                : std::string();
    if (!text.empty()) texts.emplace_back(placed_text(shape, part)).text = text;
  }
  // From here on the part's own labels count, not the package's placeholders. Name and value
  // therefore need hidden labels where the part has none.
  lbr_element_set(part, "smashed", "yes");
  for (const std::string_view hidden : {kValue, kName})
    if (!attribute(part, std::string(hidden))) part.children.push_front(hidden_attribute(part, hidden));
  return texts;
}

}  // namespace

LbrElement hidden_attribute(const LbrElement& part, std::string_view name) {
  return lbr_element_with_attrs("attribute", {{"name", std::string(name)},
                                              {"x", lbr_attr_text(part.attributes, "x")},
                                              {"y", lbr_attr_text(part.attributes, "y")},
                                              {"size", "1.778"},
                                              {"layer", "27"},
                                              {"display", "off"}});
}

LbrElements take_printed_name(LbrElement& part, const LbrElement* package) {
  // Without a package an unsmashed part stays as it is, and its name isn't hidden.
  if (lbr_attr_text(part.attributes, "smashed") != "yes")
    return package ? take_packages_texts(part, *package) : LbrElements();
  LbrElements texts;
  for (LbrElement& label : lbr_children(part, "attribute")) {
    const bool is_shown = lbr_attr(label.attributes, "x") && lbr_attr_text(label.attributes, "display") != "off";
    if (!is_shown || upper(lbr_name(label)) != kName) continue;
    // Starts with all attributes of the label, so that position, size, layer and rotation carry
    // over; those that only a label has are then removed.
    LbrElement& text = texts.emplace_back(lbr_element_with_attrs("text", label.attributes));
    for (const char* key : {"name", "value", "display", "constant"}) remove_attribute(text, key);
    text.text = lbr_name(part);
    // The label stays in the part, and a second call finds nothing shown and returns no second
    // text.
    lbr_element_set(label, "display", "off");
  }
  return texts;
}

}  // namespace designs
