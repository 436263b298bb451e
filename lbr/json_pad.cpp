#include "lbr/json_pad.h"

#include "lbr/error.h"

namespace lbr {

namespace {

std::string number_text(const Json& value) { return lbr_edit_fmt_num(value.as_double()); }

void add_through_attributes(const Json& pad, LbrAttributes& attributes) {
  const Json& size = pad["sizeMm"];
  if (!pad["drillMm"].is_number()) throw LbrError::refused("a through pad needs drillMm");
  attributes.emplace_back("drill", number_text(pad["drillMm"]));
  if (size.is_array()) {
    if (size.empty()) throw LbrError::refused("the sizeMm of a through pad needs the diameter");
    attributes.emplace_back("diameter", number_text(size[0]));
  }
  if (pad["shape"].is_text()) attributes.emplace_back("shape", lbr_through_pad_shape(pad["shape"].as_text()));
}

void add_smd_attributes(const Json& pad, std::string_view bottom_layer, LbrAttributes& attributes) {
  const Json& size = pad["sizeMm"];
  if (size.size() < 2 || !size.is_array()) throw LbrError::refused("an SMD pad needs sizeMm [w, h]");
  attributes.emplace_back("dx", number_text(size[0]));
  attributes.emplace_back("dy", number_text(size[1]));
  attributes.emplace_back("layer", lbr_is_on_bottom(pad["layers"]) ? bottom_layer : "1");
  const Json& shape = pad["shape"];
  if (shape.is_text() && shape.as_text() != "rect")
    attributes.emplace_back("roundness", lbr_smd_roundness(shape.as_text()));
}

}  // namespace

bool lbr_is_pad_tag(std::string_view tag) { return tag == "smd" || tag == "pad"; }

std::optional<std::string> lbr_pad_number(const Json& value) {
  if (value.is_text()) return value.as_text();
  if (value.is_integer() && value.as_double() >= 0) return json_text(value);
  return std::nullopt;
}

bool lbr_is_on_bottom(const Json& layers) { return layers[0].as_text().starts_with("B."); }

bool lbr_is_through_type(std::string_view type) { return type == "thru" || type == "tht" || type == "pad"; }

const char* lbr_smd_roundness(std::string_view shape) {
  return shape == "rect" ? "0" : shape == "roundrect" ? "25" : "100";
}

const char* lbr_through_pad_shape(std::string_view shape) {
  if (shape == "rect" || shape == "square") return "square";
  if (shape == "oval" || shape == "long") return "long";
  return shape == "octagon" ? "octagon" : "round";
}

LbrElement new_pad(const Json& pad, std::string_view number, std::string_view bottom_layer) {
  const Json& at = pad["at"];
  if (at.size() < 2 || !at.is_array()) throw LbrError::refused("a new pad needs at [x, y]");
  const bool through = lbr_is_through_type(pad["type"].as_text());
  LbrElement element = lbr_element_with_attrs(
      through ? "pad" : "smd", {{"name", std::string(number)}, {"x", number_text(at[0])}, {"y", number_text(at[1])}});
  through ? add_through_attributes(pad, element.attributes) : add_smd_attributes(pad, bottom_layer, element.attributes);
  if (pad["rotation"].as_double() != 0) element.attributes.emplace_back("rot", "R" + number_text(pad["rotation"]));
  return element;
}

}  // namespace lbr
