/*
 * Turns the arguments for one route into a checked RouteRequest, or ends the call with a refusal
 * or an answer. The steps build on each other: the pads are checked against the net, the caller's
 * layers against the board's, and whether vias are allowed depends on how many layers are left.
 * Most settings have a default, but the two end pads must be named.
 */
#include "eda-checks/routing/route_request.h"

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/design_rules.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/copper/stackup.h"

namespace eda {
namespace {

constexpr std::size_t kDefaultNodes = 50'000, kMostNodes = 500'000;

const Pad* read_end(const Json& args, const BoardModel& board, const char* key, const std::string& net) {
  const std::string label = pad_arg(args, key).value_or("");
  if (label.empty()) refuse("bad_args", fill("{} is a pad as Ref.Pad (U1.3)", {key}));
  const Pad* end = find_named_pad(board, label);
  if (!end) refuse("no_such_pad", fill("{} is not a pad on this board", {label}));
  // A pad on another net, or on none, is no bad argument: the call then ends with success true,
  // found false and the reason.
  if ((*end->json)["net"].is_text() && ascii_iequals(board.net(*end), net)) return end;
  const std::string pad_net = (*end->json)["net"].is_text() ? board.net(*end) : "no net";
  throw CheckEnd{Json::object(
      {{"success", true}, {"found", false}, {"reason", fill("{} is on {}, not {}", {label, pad_net, net})}})};
}

void add_new(const std::string& name, std::vector<std::string>& names) {
  if (!is_one_of(name, names)) names.push_back(name);
}

/// Those of the caller's `layers` that the board has.
void read_given_layers(const CheckInput& input, const Json::Array& words, RouteRequest& request) {
  const auto is_layer = [](const std::string& name) { return name.ends_with(".Cu") && name != "*.Cu"; };
  const auto board_name = [&](const std::string& word) { return board_layer_of(engine_stack(input), word); };
  std::vector<std::string> given;
  for (const Json& word : words) {
    std::string name = board_name(word.is_text() ? word.as_text() : json_text(word));
    // A word that isn't text is dropped unless it leads to a copper layer, while a text that leads
    // to none stays in and has the whole list refused below.
    if (word.is_text() || is_layer(name)) given.push_back(std::move(name));
  }
  if (given.empty() || !std::ranges::all_of(given, is_layer))
    refuse("bad_args", R"(layers are copper layers by name: ["F.Cu", "In1.Cu", "B.Cu"])");
  // Without a stack-up only the layers in use are known, and an empty one may exist all the same.
  const bool all_known = engine_stack(input)["copperLayers"].as_int() >= 2;
  const std::vector<std::string> there = known_names(input.args(), "layers", [&](const std::string& word) {
    const std::string name = board_name(word);
    return is_layer(name) && (!all_known || is_one_of(name, request.all_layers));
  });
  // Doubles are dropped, so F.Cu given twice is one layer and read_search allows no vias.
  for (const std::string& word : there) add_new(board_name(word), request.layers);
  if (there.empty())
    refuse("bad_args",
           fill("{} is no layer of this board, which has {}", {join(given, ", "), join(request.all_layers, ", ")}));
}

void read_layers(const CheckInput& input, const BoardModel& board, RouteRequest& request) {
  request.all_layers = copper_layer_names(board, engine_stack(input));
  const Json::Array& words = list_arg(input.args(), "layers");
  // An empty array goes this way too and is refused; the default is for when no array is given.
  if (input.args()["layers"].is_array())
    read_given_layers(input, words, request);
  else
    request.layers = {"F.Cu", "B.Cu"};
  // A via goes through all_layers, so the route's own layers must be among them, also where the
  // board's list lacks them.
  for (const std::string& layer : request.layers) add_new(layer, request.all_layers);
}

void read_copper_sizes(const CheckInput& input, RouteRequest& request) {
  const Json& args = input.args();
  const std::optional<double> width = rules_width_mm(engine_rules(input));
  const double of_class = least_of_class(input, request.net, "widthMm"), of_board = width.value_or(0.25);
  // The caller's width wins even if it is narrower. Otherwise the wider of board and class counts:
  // a board rule of 0.2 and a class of 0.3 give 0.3, from "its net class".
  request.width = exact_number(args, "widthMm", max_number(of_board, of_class));
  request.width_from = args.contains("widthMm") ? "widthMm"
                       : of_class > of_board    ? "its net class"
                       : width                  ? "the board's width rule"
                                                : "default 0.25";
  if (!(request.width > 0)) refuse("bad_args", "widthMm must be above 0");

  request.planned_via = resolve_via_size(input, request.net, "viaSizeMm", "viaDrillMm");
  // The rings are worked out from the size and drill resolved just before.
  request.via = via_rings(input, request.planned_via.size, request.planned_via.drill);
}

void read_search(const CheckInput& input, RouteRequest& request) {
  const Json& args = input.args();
  request.grid = exact_number(args, "gridMm", 0.5);
  if (!(request.grid >= 0.05 && request.grid <= 5)) refuse("bad_args", "gridMm is 0.05 to 5");
  request.allow_vias = !args["allowVias"].is_false() && request.layers.size() > 1;
  request.via_cost = exact_number(args, "viaCost", 5);
  // Kept within 1 and 500,000: a caller's 2,000,000 becomes 500,000.
  request.max_nodes = std::clamp<std::size_t>(count_arg(args, "maxNodes", kDefaultNodes), 1, kMostNodes);
  request.edge_clearance = edge_clearance(input, 0.3);
  request.hole_wall = hole_wall(input);
  request.avoid = AvoidPours(args);
  request.pour_cost = max_number(exact_number(args, "pourCost", 0), 0);
  request.smooth = !args["smooth"].is_false();
}

}  // namespace

// Keep this order: read_end needs the net, read_copper_sizes looks up its class, and read_search
// counts the layers.
RouteRequest read_route_request(const CheckInput& input, const BoardModel& board) {
  RouteRequest request(input, board);
  request.net = required_text_arg(input.args(), {"net"});
  require_net(board, request.net);
  request.ends = {read_end(input.args(), board, "from", request.net), read_end(input.args(), board, "to", request.net)};
  // Compared by label and not by address, so two pads that share a label count as the same one.
  if (ascii_iequals(pad_label(board, *request.ends[0]), pad_label(board, *request.ends[1])))
    refuse("bad_args", "from and to are the same pad");
  read_layers(input, board, request);
  read_copper_sizes(input, request);
  read_search(input, request);
  return request;
}

}  // namespace eda
