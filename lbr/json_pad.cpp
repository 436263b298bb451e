#include "lbr/json_pad.h"

#include "core/base/arguments.h"
#include "lbr/error.h"

namespace lbr {

namespace {

void add_through_attributes(const Json& pad, LbrAttributes& attributes) {
  const std::vector<double> size = lbr_pad_size(pad);
  const double drill = number_arg(pad, "drillMm");
  if (!(drill > 0)) throw LbrError::refused("a through pad needs drillMm, above 0");
  attributes.emplace_back("drill", lbr_edit_fmt_num(drill));
  if (!size.empty()) attributes.emplace_back("diameter", lbr_edit_fmt_num(size[0]));
  if (!pad["shape"].is_null()) attributes.emplace_back("shape", lbr_through_pad_shape(pad));
}

void add_smd_attributes(const Json& pad, std::string_view bottom_layer, LbrAttributes& attributes) {
  const std::vector<double> size = lbr_pad_size(pad);
  if (size.size() < 2) throw LbrError::refused("an SMD pad needs sizeMm [w, h]");
  // A drill would be left out, and the pad have no hole.
  if (number_arg(pad, "drillMm") != 0) throw LbrError::refused("a pad with drillMm needs type thru");
  attributes.emplace_back("dx", lbr_edit_fmt_num(size[0]));
  attributes.emplace_back("dy", lbr_edit_fmt_num(size[1]));
  attributes.emplace_back("layer", lbr_is_on_bottom(pad) ? bottom_layer : "1");
  if (const std::string roundness = lbr_smd_roundness(pad); roundness != "0")
    attributes.emplace_back("roundness", roundness);
}

}  // namespace

bool lbr_is_pad_tag(std::string_view tag) { return tag == "smd" || tag == "pad"; }

std::optional<std::string> lbr_pad_number(const Json& value) {
  if (value.is_text()) return value.as_text();
  if (value.is_integer() && value.as_double() >= 0) return json_text(value);
  return std::nullopt;
}

bool lbr_is_on_bottom(const Json& pad) {
  const std::vector<std::string> layers = arg_str_list(pad, "layers");
  return !layers.empty() && layers[0].starts_with("B.");
}

bool lbr_is_through_pad(const Json& pad) {
  return word_arg(pad, "type", {"smd", "thru", "tht", "pad"}, "smd") != "smd";
}

std::string lbr_smd_roundness(const Json& pad) {
  const std::string shape = word_arg(pad, "shape", {"rect", "roundrect", "round", "oval", "circle"}, "rect");
  return shape == "rect" ? "0" : shape == "roundrect" ? "25" : "100";
}

std::string lbr_through_pad_shape(const Json& pad) {
  const std::string shape =
      word_arg(pad, "shape", {"round", "circle", "rect", "square", "oval", "long", "octagon"}, "round");
  if (shape == "rect" || shape == "square") return "square";
  if (shape == "oval" || shape == "long") return "long";
  return shape == "octagon" ? "octagon" : "round";
}

std::vector<double> lbr_pad_size(const Json& pad) {
  std::vector<double> size =
      arg_numbers(pad, "sizeMm", pad["sizeMm"].size() == 1 ? 1 : 2).value_or(std::vector<double>());
  for (const double length : size)
    if (!(length > 0)) throw BadArgument("sizeMm", pad["sizeMm"], "above 0");
  return size;
}

LbrElement new_pad(const Json& pad, std::string_view number, std::string_view bottom_layer) {
  const auto at = arg_numbers(pad, "at", 2);
  if (!at) throw LbrError::refused("a new pad needs at [x, y]");
  const bool through = lbr_is_through_pad(pad);
  LbrElement element = lbr_element_with_attrs(
      through ? "pad" : "smd",
      {{"name", std::string(number)}, {"x", lbr_edit_fmt_num(at->front())}, {"y", lbr_edit_fmt_num(at->back())}});
  through ? add_through_attributes(pad, element.attributes) : add_smd_attributes(pad, bottom_layer, element.attributes);
  if (const double degrees = number_arg(pad, "rotation"); degrees != 0)
    element.attributes.emplace_back("rot", "R" + lbr_edit_fmt_num(degrees));
  return element;
}

}  // namespace lbr
