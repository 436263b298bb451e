// fusion_render_board_layers: chosen layers of the open board as a picture.

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/common/design_files.h"
#include "bridge/common/open_designs.h"
#include "bridge/common/output_folders.h"
#include "bridge/common/refusal.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/names.h"
#include "core/base/numbers.h"
#include "core/base/picture.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/system/files.h"
#include "eda-checks/copper/stackup.h"

namespace {

/// A preset that the add-in lacks, or has with other layers. The numbers are EAGLE's.
struct LayerPreset {
  // Compared exactly as written here, in lower case; names that aren't found are passed on to the
  // add-in by choose_layers.
  std::string_view name;
  std::vector<int> layers;
};

const std::vector<LayerPreset>& layer_presets() {
  // Built once and never changed, which lets layer_kind_numbers hand out pointers into it that
  // stay good.
  static const std::vector<LayerPreset> presets = {{"drill", {20, 44, 45}},
                                                   {"assembly_top", {20, 21, 25, 27, 51}},
                                                   {"assembly_bottom", {20, 22, 26, 28, 52}},
                                                   {"fabrication", {20, 44, 45, 46, 47, 51, 52}},
                                                   {"outline", {20}}};
  return presets;
}

// Null when the name is no preset of this table; callers use that as the test.
const std::vector<int>* layer_kind_numbers(std::string_view name) {
  const auto preset = std::ranges::find(layer_presets(), name, &LayerPreset::name);
  return preset == layer_presets().end() ? nullptr : &preset->layers;
}

// Text for the list of presets: 20, 44 and 45 become "layers [20, 44, 45]".
std::string layers_text(const std::vector<int>& layers) {
  std::vector<std::string> numbers;
  for (const int layer : layers) numbers.push_back(std::to_string(layer));
  return "layers [" + join(numbers, ", ") + "]";
}

Json list_presets(HandlerContext& context) {
  Json answer = context.addin("export_board_image", Json::object({{"listPresets", true}}));
  // A failed answer goes back before anything is added to it.
  if (answer["success"].is_false()) return answer;
  Json& presets = answer.member("data").member("presets");
  // Added after the add-in's own, so where both have a name, the list shows the layers used here.
  for (const LayerPreset& preset : layer_presets()) presets.set(preset.name, layers_text(preset.layers));
  return answer;
}

/// "F.Cu", "In1.Cu" to "In14.Cu" or "B.Cu".
bool is_copper_name(std::string_view text) {
  if (!text.starts_with("In") || !text.ends_with(".Cu")) return text == "F.Cu" || text == "B.Cu";
  // Takes off "In" in front and ".Cu" behind, 5 characters together: "In12.Cu" has 7, which leaves
  // the 2 of "12".
  const std::string digits(text.substr(2, text.size() - 5));
  const long long inner = parse_integer(digits).value_or(0);
  // Writing the number out again must give the same digits, so "In01.Cu" is no copper name. With
  // no digits at all, as in "In.Cu", the number is 0 and fails the range.
  return inner >= 1 && inner <= 14 && digits == std::to_string(inner);
}

/// "outline" and other presets as their layers, "48" and 48 as numbers. Copper gets its name, whatever its board calls
/// it besides: only the board knows whether its bottom is 16 or 304.
Json named_layers(HandlerContext& context, const Json& args) {
  Json named = Json::array();
  const Json& layers = args["layers"];
  // A single layer is treated as a list of one.
  const Json list = layers.is_array() ? layers : Json::array({layers});
  for (const Json& layer : list.items()) {
    std::string text(trim(layer.as_text()));
    // A preset within the list is replaced by its numbers, so "drill" beside "F.Cu" gives 20, 44,
    // 45 and F.Cu.
    if (const std::vector<int>* preset = layer_kind_numbers(text)) {
      for (const int one : *preset) named.push_back(one);
      continue;
    }
    // A leading plus sign is taken off before parsing, so "+48" is layer 48 too. What isn't a
    // number stays null and is treated as a name below.
    const Json number = layer.is_integer() ? layer : Json(parse_integer(text.starts_with('+') ? text.substr(1) : text));
    // Any other name is looked up in the open board's layer stack, which may turn it into a copper
    // name. The add-in is asked only for such names, and the result is tested again right after.
    if (number.is_null() && !is_copper_name(text))
      text = eda::board_layer_of(live_module_call(context, "layer_stack", args), text);
    if (number.is_null() && !is_copper_name(text))
      refuse("bad_args", "layers are copper names (F.Cu, In1.Cu .. In14.Cu, B.Cu) or Fusion layer numbers");
    named.push_back(number.is_null() ? Json(text) : number);
  }
  return named;
}

// Layers named by the caller win over the preset. A preset found neither here nor in the table
// leaves the request as it is, for the add-in to judge.
void choose_layers(HandlerContext& context, Json& request, const std::string& preset) {
  if (!request["layers"].is_null()) {
    request.set("layers", named_layers(context, request));
  } else if (preset == "outline") {
    // Must be tested before the table, which has "outline" as well: as a preset it goes to the
    // add-in as its own board_outline, while in a list of layers it becomes number 20.
    request.set("preset", "board_outline");
  } else if (const std::vector<int>* layers = layer_kind_numbers(preset)) {
    request.set("layers", *layers);
  }
}

/// What the picture shows, for its name: that of the top stays beside that of the bottom.
std::string shown_in_name(const Json& layers, const std::string& preset) {
  // Without layers the preset names the file; otherwise the layers do, joined by hyphens.
  if (layers.is_null()) return file_word(preset);
  std::vector<std::string> words;
  for (const Json& layer : layers.items())
    words.push_back(file_word(layer.is_text() ? layer.as_text() : json_text(layer)));
  return join(words, "-");
}

Json render_board_layers(const Json& asked, HandlerContext& context) {
  if (asked["listPresets"].is_true()) return list_presets(context);
  // `args` keeps what the caller asked for, while `request` below is changed into what the add-in
  // gets. The file name and the reported preset go by `args`.
  Json args = asked;
  if (asked["layers"] == Json::array()) args.erase("layers");  // none are chosen, so the preset counts
  const std::string format = lower(arg_str(args, "format").value_or("png"));
  if (format != "png") refuse("not_supported", fill("Fusion's EXPORT IMAGE writes no {}: format png", {format}));

  Json request = with_whole_paths(args);
  const std::string preset = arg_str(args, "preset").value_or("all");
  // Comes before the file name is made, which uses the layers as settled here.
  choose_layers(context, request, preset);
  // The preset "drill" has put layers into the request by now, so `args` decides: the file is
  // named after "drill" and not after three numbers. Only layers the caller named get into the
  // name.
  if (request["outputPath"].is_null()) {
    const std::string folder = asked_design_folder(context, args, "zurn-board-layers");
    request.set(
        "outputPath",
        fill("{}/{}.png", {folder, shown_in_name(args["layers"].is_null() ? Json() : request["layers"], preset)}));
  }

  // The output path is settled by now, and the export, the size and the reply all take it from the
  // request.
  Json answer = keeping_changes(context, {request["outputPath"].as_text()},
                                [&] { return context.addin("export_board_image", request); });
  if (answer["success"].is_false()) return answer;
  const std::string& path = request["outputPath"].as_text();
  // Measured on the file that was written. When no size can be read from it, width and height are
  // null and the rest of the answer still stands.
  const std::optional<PictureSize> size = picture_size(read_file(path).text);
  answer.set("path", path);
  answer.set("format", "png");
  answer.set("widthPx", size ? Json(size->width) : Json());
  answer.set("heightPx", size ? Json(size->height) : Json());
  answer.set("preset", !args["layers"].is_null() ? "custom" : preset);
  return answer;
}

}  // namespace

VerbTable render_board_layers_verbs() {
  return {{.name = "render_board_layers", .handler = render_board_layers, .turn = Turn::keeps}};
}
