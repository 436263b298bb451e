#include "designs/footprint_diff.h"

#include <cmath>
#include <map>
#include <string>

#include "core/base/text.h"
#include "designs/board_xml.h"

using namespace lbr;

namespace designs {

namespace {

struct Pad {
  std::string shape, layer;
  double x = 0, y = 0, width = 0, height = 0, drill = 0, turn = 0;
};

std::string attribute_or(const LbrElement& pad, std::string_view key, const char* fallback) {
  const std::string* value = lbr_attr(pad.attributes, key);
  return value ? *value : fallback;
}

Pad read_pad(const LbrElement& pad) {
  const auto at = [&](std::string_view key) { return lbr_attr_f64(pad.attributes, key); };
  const double turn = element_rotation(pad.attributes);
  if (pad.tag == "smd")
    return {.shape = "smd roundness " + attribute_or(pad, "roundness", "0"),
            .layer = attribute_or(pad, "layer", "1"),
            .x = at("x"),
            .y = at("y"),
            .width = at("dx"),
            .height = at("dy"),
            .drill = 0,
            .turn = turn};
  return {.shape = "pad " + attribute_or(pad, "shape", "round"),
          .layer = "1-16",
          .x = at("x"),
          .y = at("y"),
          .width = at("diameter"),
          .height = at("diameter"),
          .drill = at("drill"),
          .turn = turn};
}

/// By name; of two pads with one name the later counts.
std::map<std::string, Pad> read_pads(const LbrElement& package) {
  std::map<std::string, Pad> pads;
  for (const LbrElement& child : package.children)
    if ((child.tag == "smd" || child.tag == "pad") && lbr_attr(child.attributes, "name"))
      pads[lbr_name(child)] = read_pad(child);
  return pads;
}

bool differ(double a, double b) { return std::abs(a - b) > 0.0001; }

Json changes(const Pad& old, const Pad& now) {
  Json texts = Json::array();
  if (differ(old.x, now.x) || differ(old.y, now.y))
    texts.push_back(
        fill("at ({}, {}) -> ({}, {})", {num_text(old.x), num_text(old.y), num_text(now.x), num_text(now.y)}));
  if (differ(old.width, now.width) || differ(old.height, now.height))
    texts.push_back(fill("size {} x {} -> {} x {}",
                         {num_text(old.width), num_text(old.height), num_text(now.width), num_text(now.height)}));
  if (old.shape != now.shape) texts.push_back(fill("shape {} -> {}", {old.shape, now.shape}));
  if (differ(old.drill, now.drill)) texts.push_back(fill("drill {} -> {}", {num_text(old.drill), num_text(now.drill)}));
  if (differ(old.turn, now.turn)) texts.push_back(fill("turn {} -> {}", {num_text(old.turn), num_text(now.turn)}));
  if (old.layer != now.layer) texts.push_back(fill("layer {} -> {}", {old.layer, now.layer}));
  return texts;
}

}  // namespace

Json footprint_diff(const LbrElement& on_board, const LbrElement& in_library) {
  const std::map<std::string, Pad> old_pads = read_pads(on_board), new_pads = read_pads(in_library);
  Json added = Json::array(), removed = Json::array(), changed = Json::array();
  for (const auto& [name, pad] : new_pads)
    if (!old_pads.contains(name)) added.push_back(name);
  for (const auto& [name, pad] : old_pads) {
    const auto now = new_pads.find(name);
    if (now == new_pads.end())
      removed.push_back(name);
    else if (const Json texts = changes(pad, now->second); !texts.empty())
      changed.push_back(Json::object({{"pad", name}, {"changes", texts}}));
  }
  if (added.empty() && removed.empty() && changed.empty()) return {};
  return Json::object({{"padsAdded", added}, {"padsRemoved", removed}, {"padsChanged", changed}});
}

}  // namespace designs
