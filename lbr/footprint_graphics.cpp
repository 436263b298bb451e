/*
 * Applies drawing and description edits to one package element, in place. Each entry of a graphics
 * request has its layer resolved to a number against the file, then loses and gains children on
 * that layer, removal first. Shapes are checked and built one at a time and appended at once, so
 * an exception leaves earlier removals and shapes in the package. What was done is logged to the
 * caller's list of changes after each step.
 */
#include "lbr/footprint_graphics.h"

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/json_pad.h"
#include "lbr/layer_names.h"

namespace lbr {

namespace {

void add_point(LbrElement& element, const char* x_key, const char* y_key, const std::vector<double>& point) {
  element.attributes.emplace_back(x_key, lbr_edit_fmt_num(point[0]));
  element.attributes.emplace_back(y_key, lbr_edit_fmt_num(point[1]));
}

/// [x, y]; a shape without it would lie at the origin.
std::vector<double> point_of(const Json& shape, std::string_view key) {
  if (auto point = arg_numbers(shape, key, 2)) return *point;
  throw BadArgument(key, "[x, y] in mm is required");
}

LbrElement new_shape(const Json& shape, const std::string& width, const std::string& layer) {
  const std::string& type = shape["type"].as_text();
  LbrElement element;
  const auto add = [&](const char* key, const std::string& value) { element.attributes.emplace_back(key, value); };
  if (type == "line" || type == "arc") {
    check_members(shape, {"type", "start", "end", "angle"});
    element.tag = "wire";
    add_point(element, "x1", "y1", point_of(shape, "start"));
    add_point(element, "x2", "y2", point_of(shape, "end"));
    add("width", width);
    add("layer", layer);
    // Lines and arcs are both wires and differ only in the curve: an arc without an angle comes
    // out straight, a line with one bent.
    if (const auto angle = exact_number(shape, "angle")) add("curve", lbr_edit_fmt_num(*angle));
  } else if (type == "rect") {
    // A rectangle gets no width, so the entry's widthMm has no effect on it.
    check_members(shape, {"type", "start", "end"});
    element.tag = "rectangle";
    add_point(element, "x1", "y1", point_of(shape, "start"));
    add_point(element, "x2", "y2", point_of(shape, "end"));
    add("layer", layer);
  } else if (type == "circle") {
    check_members(shape, {"type", "center", "radius"});
    element.tag = "circle";
    // Unlike start and end, a missing center means the origin.
    add_point(element, "x", "y", arg_numbers(shape, "center", 2).value_or(std::vector<double>{0, 0}));
    add("radius", lbr_edit_fmt_num(exact_number(shape, "radius", 0.5)));
    add("width", width);
    add("layer", layer);
  } else if (type == "poly") {
    check_members(shape, {"type", "points"});
    element.tag = "polygon";
    add("width", width);
    add("layer", layer);
    for (const std::vector<double>& point : number_rows_arg(shape, "points", 2))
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
  check_members(entry, {"layer", "mode", "widthMm", "shapes"});
  const std::string mode = word_arg(entry, "mode", {"append", "replace", "delete"});
  if (mode == "replace" || mode == "delete") {
    // The count is recorded even when it is 0; additions are recorded only above 0.
    const std::size_t removed =
        package.children.remove_if([&](const LbrElement& child) { return !lbr_keep_for_layer(child, layer); });
    record(changes, layer, std::to_string(removed) + " graphics removed");
    // Shapes and widthMm in a delete entry are ignored.
    if (mode == "delete") return;
  }
  const std::string width = lbr_edit_fmt_num(exact_number(entry, "widthMm", 0.12));
  for_each_row(entry, "shapes", [&](const Json& shape) { package.children.push_back(new_shape(shape, width, layer)); });
  if (const std::size_t added = entry["shapes"].size(); added > 0)
    record(changes, layer, std::to_string(added) + " graphics added");
}

}  // namespace

// The tag test must come first: an smd has a layer of its own, and clearing layer 1 would take the
// pads along. An element without a layer attribute stays too. Layers are compared as text, so the
// number must be spelled as in the file.
bool lbr_keep_for_layer(const LbrElement& element, std::string_view layer) {
  if (lbr_is_pad_tag(element.tag) || element.tag == "description" || element.tag == "hole") return true;
  const std::string* own_layer = lbr_attr(element.attributes, "layer");
  return !own_layer || *own_layer != layer;
}

void lbr_edit_graphics(LbrElement& package, const Json& request, const LbrElement& root, Json& changes) {
  // Entries run in order, so a replace also removes what an earlier entry drew on the same layer.
  for_each_row(request, "graphics", [&](const Json& entry) {
    edit_layer(package, entry, lbr_layer_number(text_arg(entry, "layer"), root), changes);
  });
}

void lbr_edit_description(LbrElement& package, const Json& metadata, Json& changes) {
  const std::optional<std::string> text = arg_str(metadata, "description");
  if (!text) return;
  LbrElement* description = lbr_find_child(package.children, "description");
  // The format wants the description ahead of the drawing, hence the front.
  if (!description) description = &package.children.emplace_front(lbr_element_new("description"));
  description->text = *text;
  changes.push_back(Json::object({{"what", "description"}}));
}

}  // namespace lbr
