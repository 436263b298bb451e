// fusion_board_stackup: the layers of the open board, from its design rules and its 3D body.

#include "bridge/boards/board_stackup.h"

#include <re2/re2.h>

#include <vector>

#include "bridge/common/front_document.h"
#include "bridge/common/open_designs.h"
#include "bridge/verbs.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/desktop/document_closing.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "designs/layer_stack.h"

namespace {

constexpr std::string_view kHint =
    "Physical stack (see pcb-stackup skill): the FR4 is NOT one slab - it is prepreg/core/prepreg with copper "
    "between. Build the table + exploded view per that skill. If mtIsolate looks like 2-layer defaults, fit a "
    "symmetric split to fr4.dielectric_mm.";
constexpr std::string_view kOpenBoardHint = "Open the PROJECT and switch to the board (fusion_show_2d_board) first.";

/// The numbers of the copper layers, top to bottom, in an expression such as "(1*2+15*16)".
/// In "[2:1+(2*15)+16:15]" the outer numbers say how deep blind vias go.
Json copper_layers(std::string setup) {
  static const RE2 blind_vias(R"(\[[0-9]+:|:[0-9]+\])"), number("([0-9]+)");
  RE2::GlobalReplace(&setup, blind_vias, " ");
  Json layers = Json::array();
  re2::StringPiece rest(setup.data(), setup.size());
  for (std::string layer; RE2::FindAndConsume(&rest, number, &layer);) layers.push_back(layer);
  return layers;
}

/// How the next dielectric is bonded, moving `at` behind its sign; null after the last one.
const char* next_dielectric_bond(std::string_view setup, std::size_t& at) {
  at = setup.find_first_of("*+", at);
  if (at == std::string_view::npos) return nullptr;
  return setup[at++] == '*' ? "core" : "prepreg";
}

Json dielectric_bonds(std::string_view setup) {
  Json bonds = Json::array();
  std::size_t at = 0;
  while (const char* bond = next_dielectric_bond(setup, at)) bonds.push_back(bond);
  return bonds;
}

/// The layers' thicknesses; null for one in another unit than mm, and for a board without any.
/// A whole list has a value for each of the 16 layers, in use or not; a short one only for those in use.
Json copper_thicknesses(const std::vector<std::string>& entries, const Json& layers) {
  if (entries.empty()) return {};
  Json thicknesses = Json::array();
  for (std::size_t i = 0; i < layers.size(); ++i) {
    const auto number = static_cast<std::size_t>(parse_integer(layers[i].as_text()).value_or(0));
    const std::size_t at = entries.size() >= 16 && number > 0 ? number - 1 : i;
    if (at >= entries.size()) break;
    thicknesses.push_back(parse_number(replace_all(entries[at], "mm", ""), true));
  }
  return thicknesses;
}

/// What Fusion's own stack knows better than the rules beside it, which keep their defaults.
Json stack_members(const std::vector<designs::StackLayer>& stack) {
  Json numbers = Json::array(), copper = Json::array(), dielectrics = Json::array();
  for (const designs::StackLayer& layer : stack) {
    numbers.push_back(layer.number);
    copper.push_back(layer.copper_mm);
    if (&layer == &stack.back()) break;
    dielectrics.push_back(layer.dielectric_mm);
  }
  return Json::object({{"copperLayers", numbers},
                       {"copperCount", numbers.size()},
                       {"copperThickness_mm", copper},
                       {"dielectricThickness_mm", dielectrics}});
}

/// The failure of an add-in command in its own words.
std::string reason_of(const Json& answer) {
  for (const std::string_view key : {"error", "message"})
    if (answer[key].is_text()) return answer[key].as_text();
  return "None";
}

/// What a script has printed: as it stands, or as the message of a JSON text.
std::string printed_text(const Json& answer) {
  const Json &output = answer["output"], &message = answer["message"];
  if (output.as_text().starts_with("{")) return parse_json(output.as_text()).value_or(Json())["message"].as_text();
  return message.is_text() ? message.as_text() : output.as_text();
}

Json handle_board_stackup(const Json& args, HandlerContext& context) {
  // The 3D board stays in front at the end, unless somebody is drawing: he gets his tab back.
  if (user_is_at_his_tab(context)) context.begin_steps(true, args["expectDocument"]);
  const std::string path = asked_design_folder(context, args, "zurn-stackup") + "/board.brd";
  // An earlier board could be taken for this one.
  if (const std::error_code error = remove_entry(path))
    return failure("write_failed", fill("{}: {}", {path, problem_text(error)}));
  const Json exported = context.addin("export_eagle_source",
                                      Json::object({{"outputPath", path}, {"expectDocument", args["expectDocument"]}}));
  if (exported["commandRan"].is_false() || exported.contains("candidates")) return exported;
  if (!exported["success"].is_true())
    return plain_failure("could not export .brd for stackup: " + reason_of(exported), {{"_hint", kOpenBoardHint}});
  const FileText board = read_file(path);
  if (!board) return plain_failure("could not read .brd: " + board.problem);

  const Json shown = context.addin("show_3d_board", Json::object({{"documentName", exported["documentId"]}}));
  Json measured;
  const auto measure = [&] { measured = run_script(context, embedded_script("scripts/board_thickness.py")); };
  // With another design in front, the 3D board of that one would have been measured.
  const bool is_this_board = shown["success"].is_true() && look_at(context, shown["data"]["documentId"], measure);
  Json reply = success({{"documentName", exported["documentName"]}, {"documentId", exported["documentId"]}});
  reply.merge(stackup_of_board(board.text));
  reply.set("fr4", is_this_board ? measured_board(measured) : Json());
  reply.set("brdPath", path);
  reply.set("_hint", kHint);
  return reply;
}

}  // namespace

Json stackup_of_board(std::string_view board) {
  const std::string setup = designs::design_rule(board, "layerSetup");
  const Json layers = copper_layers(setup);
  const auto copper = split_words(designs::design_rule(board, "mtCopper"));
  Json stackup = Json::object({{"layerSetup", setup},
                               {"copperLayers", layers},
                               {"copperCount", layers.size()},
                               {"copperThickness_mm", copper_thicknesses(copper, layers)},
                               {"dielectricBonds", dielectric_bonds(setup)},
                               {"dielectricThickness_raw", split_words(designs::design_rule(board, "mtIsolate"))}});
  if (const std::vector<designs::StackLayer> stack = designs::layer_stack(board); !stack.empty())
    stackup.merge(stack_members(stack));
  return stackup;
}

Json measured_board(const Json& answer) {
  static const RE2 extents(R"(FR4\s+([\d.]+)\s+([\d.]+)\s+([\d.]+))");
  std::string x, y, z;
  if (!RE2::PartialMatch(printed_text(answer), extents, &x, &y, &z)) return {};
  return Json::object({{"x_mm", parse_number(x).value_or(0)},
                       {"y_mm", parse_number(y).value_or(0)},
                       {"dielectric_mm", parse_number(z).value_or(0)}});
}

VerbTable board_stackup_verbs() {
  return {{.name = "board_stackup", .handler = handle_board_stackup, .turn = Turn::reads}};
}
