#include "lbr/footprint_graphics.h"

#include <algorithm>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/json_pad.h"

namespace lbr {

namespace {

constexpr std::pair<std::string_view, const char*> kKicadLayers[] = {
    {"F.Cu", "1"},     {"F.SilkS", "21"},   {"B.SilkS", "22"},   {"F.Fab", "51"},     {"B.Fab", "52"},
    {"F.CrtYd", "39"}, {"B.CrtYd", "40"},   {"F.Mask", "29"},    {"B.Mask", "30"},    {"F.Paste", "31"},
    {"B.Paste", "32"}, {"Edge.Cuts", "20"}, {"Dwgs.User", "48"}, {"Cmts.User", "48"},
};

std::string find_layer(const Json& layer, const LbrElement& root) {
  if (layer.is_integer() && layer.as_double() >= 0) return json_text(layer);
  const std::string& text = layer.as_text();
  if (ascii_iequals(text, "B.Cu")) return std::string(lbr_bottom_layer(root));
  for (const auto& [name, number] : kKicadLayers)
    if (ascii_iequals(name, text)) return number;
  if (!text.empty() && text.find_first_not_of("0123456789") == std::string::npos) return text;
  for (const LbrElement* known : lbr_find_all_deep(root, "layer"))
    if (ascii_iequals(lbr_name(*known), text)) return lbr_attr_text(known->attributes, "number");
  throw LbrError::refused("unknown layer " + text);
}

/// The two numbers of [x, y]; what is missing is 0.
std::pair<std::string, std::string> lbr_edit_point(const Json& point) {
  return {lbr_edit_fmt_num(point[0].as_double()), lbr_edit_fmt_num(point[1].as_double())};
}

void add_point(LbrElement& element, const char* x_key, const char* y_key, const Json& point) {
  const auto [x, y] = lbr_edit_point(point);
  element.attributes.emplace_back(x_key, x);
  element.attributes.emplace_back(y_key, y);
}

LbrElement new_shape(const Json& shape, const std::string& width, const std::string& layer) {
  const std::string& type = shape["type"].as_text();
  LbrElement element;
  const auto add = [&](const char* key, const std::string& value) { element.attributes.emplace_back(key, value); };
  if (type == "line" || type == "arc") {
    element.tag = "wire";
    add_point(element, "x1", "y1", shape["start"]);
    add_point(element, "x2", "y2", shape["end"]);
    add("width", width);
    add("layer", layer);
    if (shape["angle"].is_number()) add("curve", lbr_edit_fmt_num(shape["angle"].as_double()));
  } else if (type == "rect") {
    element.tag = "rectangle";
    add_point(element, "x1", "y1", shape["start"]);
    add_point(element, "x2", "y2", shape["end"]);
    add("layer", layer);
  } else if (type == "circle") {
    element.tag = "circle";
    add_point(element, "x", "y", shape["center"]);
    add("radius", lbr_edit_fmt_num(shape["radius"].as_double(0.5)));
    add("width", width);
    add("layer", layer);
  } else if (type == "poly") {
    element.tag = "polygon";
    add("width", width);
    add("layer", layer);
    for (const Json& point : shape["points"].items())
      add_point(element.children.emplace_back(lbr_element_new("vertex")), "x", "y", point);
    if (element.children.size() < 3) throw LbrError::refused("a poly needs three points");
  } else {
    throw LbrError::refused("unknown shape type " + type);
  }
  return element;
}

void record(Json& changes, const std::string& layer, const std::string& what) {
  changes.push_back(Json::object({{"layer", layer}, {"what", what}}));
}

void edit_layer(LbrElement& package, const Json& entry, const std::string& layer, Json& changes) {
  const std::string& mode = entry["mode"].as_text();
  if (mode == "replace" || mode == "delete") {
    const std::size_t removed =
        package.children.remove_if([&](const LbrElement& child) { return !lbr_keep_for_layer(child, layer); });
    record(changes, layer, std::to_string(removed) + " graphics removed");
    if (mode == "delete") return;
  }
  const std::string width = lbr_edit_fmt_num(entry["widthMm"].as_double(0.12));
  const Json& shapes = entry["shapes"];
  for (const Json& shape : shapes.items()) package.children.push_back(new_shape(shape, width, layer));
  if (!shapes.items().empty()) record(changes, layer, std::to_string(shapes.size()) + " graphics added");
}

}  // namespace

bool lbr_keep_for_layer(const LbrElement& element, std::string_view layer) {
  if (lbr_is_pad_tag(element.tag) || element.tag == "description" || element.tag == "hole") return true;
  const std::string* own_layer = lbr_attr(element.attributes, "layer");
  return !own_layer || *own_layer != layer;
}

void lbr_edit_graphics(LbrElement& package, const Json& graphics, const LbrElement& root, Json& changes) {
  for (const Json& entry : graphics.items()) edit_layer(package, entry, find_layer(entry["layer"], root), changes);
}

void lbr_edit_description(LbrElement& package, const Json& metadata, Json& changes) {
  const Json& text = metadata["description"];
  if (!text.is_text()) return;
  LbrElement* description = lbr_find_child(package.children, "description");
  if (!description) description = &package.children.emplace_front(lbr_element_new("description"));
  description->text = text.as_text();
  changes.push_back(Json::object({{"what", "description"}}));
}

}  // namespace lbr
