#include "eda-checks/copper/stackup.h"

#include "core/base/text.h"
#include "eda-checks/base/geometry.h"

namespace eda {
namespace {

constexpr double kUsualDk = 4.3;  // FR-4

double um_to_mm(const Json& value) { return value.as_double() / 1000; }

std::optional<Dielectric> read_dielectric(const Json& layer) {
  const double thickness = um_to_mm(layer["dielectricUm"]);
  if (!(thickness > 0)) return std::nullopt;
  return Dielectric{thickness, layer["dk1000"].as_double(kUsualDk * 1000) / 1000};
}

std::string layer_name_at(std::size_t position, std::size_t count) {
  if (position == 0) return "F.Cu";
  if (position + 1 == count) return "B.Cu";
  return "In" + std::to_string(position) + ".Cu";
}

}  // namespace

std::vector<StackLayer> read_stack_layers(const Json& stack) {
  std::vector<StackLayer> layers;
  std::optional<Dielectric> above;
  for (const Json& layer : stack["layers"].items()) {
    const std::optional<Dielectric> below = read_dielectric(layer);
    layers.push_back({layer["name"].as_text(), max_number(um_to_mm(layer["copperUm"]), 0), above, below});
    above = below;
  }
  return layers;
}

std::vector<StackLayerRole> read_stack_roles(const Json& stack) {
  const Json::Array& layers = stack["layers"].items();
  std::vector<StackLayerRole> roles;
  for (std::size_t i = 0; i < layers.size(); ++i) {
    const Json& name = layers[i]["layer"];
    const bool is_plane = layers[i]["kind"].as_text() == "plane";
    roles.push_back({name.is_text() ? name.as_text() : layer_name_at(i, layers.size()), is_plane,
                     is_plane ? layers[i]["net"].as_text() : std::string()});
  }
  return roles;
}

std::string board_layer_of(const Json& stack, std::string_view word) {
  const std::vector<StackLayerRole> roles = read_stack_roles(stack);
  for (std::size_t i = 0; i < roles.size(); ++i) {
    const Json& layer = stack["layers"][i];
    if (ascii_iequals(word, layer["name"].as_text()) || word == json_text(layer["layerId"]))
      return roles[i].board_layer;
  }
  return std::string(word);
}

std::optional<double> board_thickness(const Json& stack) {
  if (!stack["totalUm"].is_number()) return std::nullopt;
  return um_to_mm(stack["totalUm"]);
}

}  // namespace eda
