/*
 * Translates pads described in JSON into the elements of a package, and works out the copper of
 * through pads read from one. `new_pad` is where a pad is made: it checks the position, has
 * `lbr_pad_tag` choose between SMD pad, through pad and hole, lets the matching helper append the
 * attributes, and then adds rotation and openings. A hole leaves early, without a name or
 * openings. The document root is consulted for its layers, since the bottom copper has a different
 * number in some documents. Unusable values are refused by exception, and no state is kept between
 * calls.
 */
#include "lbr/json_pad.h"

#include <algorithm>
#include <cmath>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/layer_names.h"

namespace lbr {

namespace {

// How far a land may be from the size asked for and still count as that size.
constexpr double kSameSize = 0.0005;  // mm
const std::initializer_list<std::string_view> kMembers = {"number", "type",   "at",       "sizeMm",    "drillMm",
                                                          "shape",  "layers", "rotation", "roundness", "plated",
                                                          "mask",   "paste",  "drawnMm"};

// A missing drill and one that is not above 0 get different messages. The negated comparison also
// catches NaN.
double required_drill(const Json& pad, std::string_view what) {
  const std::optional<double> drill = exact_number(pad, "drillMm");
  if (!drill) throw LbrError::refused(fill("{} needs drillMm", {what}));
  if (!(*drill > 0)) throw LbrError::refused(fill("{} needs drillMm, above 0", {what}));
  return *drill;
}

/// Answers whether the copper stands upright.
bool add_through_attributes(const Json& pad, LbrAttributes& attributes) {
  // Two numbers are width and height, one is a diameter. Without a size, the diameter stays 0 and
  // no attribute is written for it.
  const std::vector<double> size = lbr_pad_size(pad);
  attributes.emplace_back("drill", lbr_edit_fmt_num(required_drill(pad, "a through pad")));
  // An absent shape stays empty, so that the file's default applies, unless a long size decides
  // the shape below.
  LbrThroughLand land{0, pad["shape"].is_null() ? "" : lbr_through_pad_shape(pad)};
  if (size.size() == 2) land = lbr_through_land(size[0], size[1], land.shape);
  if (size.size() == 1) land.diameter = size[0];
  if (land.diameter > 0) attributes.emplace_back("diameter", lbr_edit_fmt_num(land.diameter));
  if (!land.shape.empty()) attributes.emplace_back("shape", land.shape);
  return land.upright;
}

void add_smd_attributes(const Json& pad, const LbrElement& root, LbrAttributes& attributes) {
  // Asking for an array first gives a size of another kind the same message as a missing one. A
  // single number, which is enough for a through pad, is refused here.
  const std::vector<double> size = pad["sizeMm"].is_array() ? lbr_pad_size(pad) : std::vector<double>();
  if (size.size() < 2) throw LbrError::refused("an SMD pad needs sizeMm [w, h]");
  // A drill would be left out, and the pad have no hole.
  if (exact_number(pad, "drillMm", 0) != 0) throw LbrError::refused("a pad with drillMm needs type thru");
  attributes.emplace_back("dx", lbr_edit_fmt_num(size[0]));
  attributes.emplace_back("dy", lbr_edit_fmt_num(size[1]));
  attributes.emplace_back("layer", lbr_pad_layer(pad, root));
  // Square corners are expressed by leaving the attribute out.
  if (const std::string roundness = lbr_smd_roundness(pad); roundness != "0")
    attributes.emplace_back("roundness", roundness);
}

LbrElement new_hole(const Json& pad, const std::vector<double>& at) {
  return lbr_element_with_attrs("hole", {{"x", lbr_edit_fmt_num(at[0])},
                                         {"y", lbr_edit_fmt_num(at[1])},
                                         {"drill", lbr_edit_fmt_num(required_drill(pad, "a hole"))}});
}

}  // namespace

bool lbr_is_pad_tag(std::string_view tag) { return tag == "smd" || tag == "pad"; }

// Text is taken as it stands and a whole number from 0 up as its digits. Others, such as -1 or
// 1.5, give nothing.
std::optional<std::string> lbr_pad_number(const Json& value) {
  if (value.is_text()) return value.as_text();
  if (value.is_integer() && value.as_double() >= 0) return json_text(value);
  return std::nullopt;
}

// Answers whether the JSON gives something besides the pad's number. A member that is null counts
// as not given.
bool lbr_check_pad_members(const Json& pad) {
  check_members(pad, kMembers);
  return std::ranges::any_of(pad.members(), [](const auto& member) {
    return member.first != "number" && !member.second.is_null() && std::ranges::count(kMembers, member.first) > 0;
  });
}

// A stated type wins over the drill: "smd" with a drill is still an SMD pad here, and is refused
// when its attributes are added. Without a type, a drill above 0 makes it a through pad, and
// anything else an SMD pad. "thru", "tht" and "pad" need no drill at this point; it is demanded
// later.
std::string_view lbr_pad_tag(const Json& pad) {
  const std::string type = exact_word(pad, "type", {"smd", "thru", "tht", "pad", "npth"});
  if (type == "smd") return "smd";
  if (type == "npth") return "hole";
  if (type.empty() && !(exact_number(pad, "drillMm", 0) > 0)) return "smd";
  if (!flag_arg(pad, "plated", true)) throw BadArgument("plated", "is false: such a hole has type npth");
  return "pad";
}

std::string lbr_pad_layer(const Json& pad, const LbrElement& root) {
  // The bottom copper is not 16 in every document, so both the comparison and the result use this
  // document's own number.
  const std::string bottom(lbr_bottom_layer(root));
  bool is_on_top = false, is_on_bottom = false;
  const std::vector<std::string> layers = texts_arg(pad, "layers");
  for (const std::string& layer : layers) {
    // The file that the pad was read from may call its copper otherwise; mask and paste tell the side as well.
    const std::string number = lbr_find_layer(layer, root).value_or("");
    is_on_top |= number == "1" || number == "29" || number == "31";  // copper, mask and paste
    is_on_bottom |= number == bottom || number == "30" || number == "32";
  }
  // Layers are gathered over the whole list before judging, so top copper with bottom paste is
  // refused in whichever order they come.
  if (is_on_top && is_on_bottom) throw LbrError::refused("layers: an SMD pad is on one side");
  if (is_on_bottom) return bottom;
  // Reached when no layer told a side. A name that the document doesn't know is then an error, not
  // a pad on top; without layers, the top is the default.
  if (!is_on_top && !layers.empty() && !lbr_find_layer(layers.front(), root))
    throw LbrError::refused("unknown layer " + layers.front());
  return "1";
}

std::string lbr_smd_roundness(const Json& pad) {
  const std::string shape = exact_word(pad, "shape", {"rect", "roundrect", "round", "oval", "circle"});
  const std::optional<double> exact = exact_number(pad, "roundness");
  // Without a number, the shape decides: none or rect gives 0, roundrect 25, and round, oval and
  // circle 100.
  if (!exact) return shape.empty() || shape == "rect" ? "0" : shape == "roundrect" ? "25" : "100";
  if (!(*exact >= 0 && *exact <= 100)) throw BadArgument("roundness", pad["roundness"], "0 to 100");
  // A number has to agree with the shape when both are given: rect with 25 is refused, as is
  // roundrect with 0 or 100. Without a shape, the number alone counts.
  const bool fits = shape.empty() || (shape == "rect"        ? *exact == 0
                                      : shape == "roundrect" ? *exact > 0 && *exact < 100
                                                             : *exact == 100);
  if (!fits) throw BadArgument("roundness", fill("is {}, which no {} pad has", {plain_number_text(*exact), shape}));
  return lbr_edit_fmt_num(*exact);
}

// Reduces synonyms to one word each: circle to round, rect to square, oval to long. Octagon and
// offset pass unchanged, and an absent shape is round.
std::string lbr_through_pad_shape(const Json& pad) {
  const std::string shape =
      exact_word(pad, "shape", {"round", "circle", "rect", "square", "oval", "long", "octagon", "offset"}, "round");
  if (shape == "rect" || shape == "square") return "square";
  if (shape == "oval" || shape == "long") return "long";
  return shape == "circle" ? "round" : shape;
}

// A member that is absent or null leaves the opening as it is, which differs from false, which
// closes it.
void lbr_set_openings(LbrElement& element, const Json& pad, const LbrElement& root) {
  for (const auto& [member, opening] : {std::pair("mask", LbrOpening::mask), std::pair("paste", LbrOpening::paste)})
    if (!pad[member].is_null()) lbr_set_opening(element, opening, flag_arg(pad, member), root);
}

std::vector<double> lbr_pad_size(const Json& pad) {
  // The number of values expected follows the array itself: [1.8] is read as one number, anything
  // else has to be two. An absent size gives an empty vector, which the callers take as no size.
  std::vector<double> size =
      arg_numbers(pad, "sizeMm", pad["sizeMm"].size() == 1 ? 1 : 2).value_or(std::vector<double>());
  for (const double length : size)
    if (!(length > 0)) throw BadArgument("sizeMm", pad["sizeMm"], "above 0");
  return size;
}

// Gives null when both sides are as asked, and otherwise the size that the land really has, so
// that a caller can tell the difference.
Json LbrThroughLand::other_than(double asked_width, double asked_height) const {
  const bool is_same = std::abs(width() - asked_width) < kSameSize && std::abs(height() - asked_height) < kSameSize;
  return is_same ? Json() : Json::array({width(), height()});
}

// Fits a width and height to a land that has only a diameter and a shape. 1.5 by 3.0 becomes a
// long land of diameter 1.5, upright because the height is the longer side. 1.8 by 2.0 is below
// the ratio of 1.5, so it keeps its shape with diameter 1.8, its width.
LbrThroughLand lbr_through_land(double width, double height, std::string_view shape) {
  const auto [shorter, longer] = std::minmax(width, height);
  // A pad that is barely longer than wide would reach the next one as a long pad.
  const bool is_long = longer > 1.5 * shorter;
  LbrThroughLand land{width, std::string(shape), height > width && is_long};
  // A long land is measured across its short side. This has to come before the shape is changed,
  // because it also covers a land asked for as long that turns round on the next line.
  if (is_long || land.is_long()) land.diameter = shorter;
  if (is_long != land.is_long()) land.shape = is_long ? "long" : "round";
  return land;
}

LbrThroughLand lbr_read_through_land(const LbrElement& pad) {
  const double diameter = lbr_attr_f64(pad.attributes, "diameter");
  const std::string* shape = lbr_attr(pad.attributes, "shape");
  const double drill = lbr_attr_f64(pad.attributes, "drill");
  // Without a diameter, the ring is a quarter of the drill, held between 0.254 and 0.508 mm. A
  // drill of 0.8 would give 0.2, so it gets 0.254 and a land of 1.308; a drill of 1.2 gets 0.3 and
  // 1.8.
  const double ruled = drill > 0 ? round_to(drill + 2 * std::clamp(drill / 4, 0.254, 0.508), 4) : 0;
  return {diameter > 0 ? diameter : ruled, shape ? *shape : "round"};
}

// Differs from `lbr_read_through_land` where the file has no diameter: the land is then 1.6 times
// the drill, so a drill of 0.8 gives 1.28.
LbrThroughLand lbr_told_through_land(const LbrElement& pad) {
  LbrThroughLand land = lbr_read_through_land(pad);
  if (!(lbr_attr_f64(pad.attributes, "diameter") > 0)) land.diameter = 1.6 * lbr_attr_f64(pad.attributes, "drill");
  return land;
}

LbrElement new_pad(const Json& pad, std::string_view number, const LbrElement& root) {
  const auto at = pad["at"].is_array() ? arg_numbers(pad, "at", 2) : std::nullopt;
  if (!at) throw LbrError::refused("a new pad needs at [x, y]");
  const std::string_view tag = lbr_pad_tag(pad);
  if (tag == "hole") return new_hole(pad, *at);
  LbrElement element = lbr_element_with_attrs(
      tag, {{"name", std::string(number)}, {"x", lbr_edit_fmt_num(at->front())}, {"y", lbr_edit_fmt_num(at->back())}});
  double degrees = exact_number(pad, "rotation", 0);
  if (tag == "smd")
    add_smd_attributes(pad, root, element.attributes);
  else if (add_through_attributes(pad, element.attributes))
    degrees += 90;
  if (degrees != 0) element.attributes.emplace_back("rot", "R" + lbr_edit_fmt_num(degrees));
  lbr_set_openings(element, pad, root);
  return element;
}

}  // namespace lbr
