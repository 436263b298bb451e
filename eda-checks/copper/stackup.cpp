/*
 * Turns the stack-up JSON into a list of copper layers from top to bottom, with lengths converted
 * from micrometres to millimetres. Each record holds a copper layer and the dielectric under it,
 * so the loop carries that dielectric on as the upper one of the next layer. The lookup of a
 * layer's board name builds the same list and relies on its order matching the raw records index
 * by index.
 */
#include "eda-checks/copper/stackup.h"

#include "core/base/text.h"
#include "eda-checks/base/geometry.h"

namespace eda {
namespace {

constexpr double kUsualDk = 4.3;  // FR-4

double um_to_mm(const Json& value) { return value.as_double() / 1000; }

std::optional<Dielectric> read_dielectric(const Json& layer) {
  const double thickness = um_to_mm(layer["dielectricUm"]);
  // The negated test also turns away NaN, which a plain "thickness <= 0" would let through.
  if (!(thickness > 0)) return std::nullopt;
  return Dielectric{thickness, layer["dk1000"].as_double(kUsualDk * 1000) / 1000};
}

// Of four layers, positions 0 to 3 give F.Cu, In1.Cu, In2.Cu and B.Cu. A single layer is F.Cu, as
// the first test wins.
std::string layer_name_at(std::size_t position, std::size_t count) {
  if (position == 0) return "F.Cu";
  if (position + 1 == count) return "B.Cu";
  return "In" + std::to_string(position) + ".Cu";
}

}  // namespace

std::vector<StackLayer> read_stack_layers(const Json& stack) {
  const Json::Array& records = stack["layers"].items();
  std::vector<StackLayer> layers;
  std::optional<Dielectric> above;
  for (const Json& record : records) {
    const Json& board_layer = record["layer"];
    const bool is_plane = record["kind"].as_text() == "plane";
    const std::optional<Dielectric> below = read_dielectric(record);
    layers.push_back(
        {.name = record["name"].as_text(),
         .board_layer = board_layer.is_text() ? board_layer.as_text() : layer_name_at(layers.size(), records.size()),
         .is_plane = is_plane,
         .plane_net = is_plane ? record["net"].as_text() : "",
         .copper_mm = max_number(um_to_mm(record["copperUm"]), 0),
         .dielectric_above = above,
         .dielectric_below = below});
    above = below;
  }
  return layers;
}

std::string board_layer_of(const Json& stack, std::string_view word) {
  const std::vector<StackLayer> layers = read_stack_layers(stack);
  for (std::size_t i = 0; i < layers.size(); ++i)
    if (ascii_iequals(word, layers[i].name) || word == json_text(stack["layers"][i]["layerId"]))
      return layers[i].board_layer;
  return std::string(word);
}

std::optional<double> board_thickness(const Json& stack) {
  if (!stack["totalUm"].is_number()) return std::nullopt;
  return um_to_mm(stack["totalUm"]);
}

}  // namespace eda
