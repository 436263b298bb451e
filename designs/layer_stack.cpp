#include "designs/layer_stack.h"

#include <utility>

#include "core/base/numbers.h"
#include "lbr/drawing.h"
#include "lbr/markup.h"

using namespace lbr;

namespace designs {

namespace {

constexpr std::pair<std::string_view, double> kMmPerUnit[] = {
    {"mm", 1}, {"mil", kMmPerMil}, {"mic", 0.001}, {"inch", 25.4}};

std::optional<double> thickness_mm(std::string_view layerdef) {
  const std::optional<MarkupElement> material = find_markup(layerdef, "material");
  return material ? length_mm(markup_attr(material->start_tag, "thickness")) : std::nullopt;
}

std::optional<double> sum(std::optional<double> a, std::optional<double> b) {
  return a && b ? std::optional(round_to(*a + *b, 6)) : std::nullopt;
}

}  // namespace

std::optional<double> length_mm(std::string_view text) {
  for (const auto& [unit, factor] : kMmPerUnit)
    if (text.ends_with(unit))
      if (const auto number = parse_float(text.substr(0, text.size() - unit.size()))) return *number * factor;
  return std::nullopt;
}

std::vector<StackLayer> layer_stack(std::string_view board_text) {
  const std::optional<MarkupElement> stack = find_markup(board_text, "layerstackup");
  if (!stack) return {};
  const std::string_view text = board_text.substr(stack->begin, stack->end - stack->begin);
  std::vector<StackLayer> layers;
  for (auto each = find_markup(text, "layerdef"); each; each = find_markup(text, "layerdef", each->end)) {
    const std::string type = markup_attr(each->start_tag, "type");
    const std::optional<double> thickness = thickness_mm(text.substr(each->begin, each->end - each->begin));
    if (type == "Signal")
      layers.push_back({markup_attr(each->start_tag, "layer"), thickness, 0.0});
    else if (!layers.empty() && (type == "Prepreg" || type == "Core"))
      layers.back().dielectric_mm = sum(layers.back().dielectric_mm, thickness);
  }
  return layers;
}

std::string design_rule(std::string_view text, std::string_view name) {
  for (auto param = find_markup(text, "param"); param; param = find_markup(text, "param", param->end))
    if (markup_attr(param->start_tag, "name") == name) return markup_attr(param->start_tag, "value");
  return {};
}

}  // namespace designs
