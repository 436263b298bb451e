// The check engine on a board of 3,000 pads and 5,000 tracks. Each check should
// stay well under a second.

#include <benchmark/benchmark.h>

#include <random>
#include <string>

#include "core/base/json.h"
#include "eda-checks/engine.h"

namespace {

constexpr double kWidth = 160, kHeight = 110;
constexpr int kNets = 600;

class BoardMaker {
 public:
  /// 20 chips of 50 pads and 1,000 parts of 2 pads, in rows on both sides.
  Json input() {
    for (int i = 0; i < 20; ++i) add_chip(i);
    for (int i = 0; i < 1000; ++i) add_small_part(i);
    for (int i = 0; i < 5000; ++i) add_track();
    for (int i = 0; i < 1500; ++i) add_via();
    Json nets = Json::array();
    for (int i = 0; i < kNets; ++i) nets.push_back(net_name(i));
    const Json corners = Json::array({Json::array({0.0, 0.0}), Json::array({kWidth, 0.0}),
                                      Json::array({kWidth, kHeight}), Json::array({0.0, kHeight})});
    const Json board = Json::object({{"units", "mm"},
                                     {"outline", corners},
                                     {"tracks", tracks_},
                                     {"vias", vias_},
                                     {"pads", pads_},
                                     {"components", components_},
                                     {"nets", nets},
                                     {"revision", "1"}});
    return Json::object({{"board", board},
                         {"stack", stack()},
                         {"pours", Json::array({pour()})},
                         {"bodies", Json::object({{"bodies", bodies_}})},
                         {"silk", Json::object({{"components", silk_}})}});
  }

 private:
  static Json stack() {
    const Json layer = Json::object({{"copperUm", 35}, {"dielectricUm", 200}});
    return Json::object({{"copperLayers", 4}, {"layers", Json::array({layer, layer, layer, layer})}});
  }

  /// Poured copper with a wavy edge of 5,000 points.
  static Json pour() {
    Json edge = Json::array({Json::array({kWidth, 0.0}), Json::array({0.0, 0.0})});
    for (int i = 0; i < 5000; ++i) edge.push_back(Json::array({kWidth * i / 5000, kHeight - 1 - i % 20}));
    const Json region = Json::object({{"outline", edge}, {"holes", Json::array()}});
    return Json::object({{"layer", "In1.Cu"}, {"net", "GND"}, {"filled", true}, {"fills", Json::array({region})}});
  }

  static std::string net_name(int i) { return i == 0 ? "GND" : i == 1 ? "3V3" : "N" + std::to_string(i); }

  int any(int count) { return std::uniform_int_distribution<int>(0, count - 1)(random_); }
  double any(double most) { return std::uniform_real_distribution<double>(0, most)(random_); }
  std::string any_net() { return net_name(any(10) < 4 ? any(2) : any(kNets)); }  // supplies are crowded

  void add_part(const std::string& ref, double x, double y, bool bottom, double half_width, double half_height) {
    const char* side = bottom ? "bottom" : "top";
    components_.push_back(Json::object(
        {{"ref", ref}, {"x", x}, {"y", y}, {"rotation", 0.0}, {"side", side}, {"pattern", "P"}, {"value", "1k"}}));
    const double x0 = x - half_width, x1 = x + half_width, y0 = y - half_height, y1 = y + half_height;
    bodies_.push_back(Json::object(
        {{"ref", ref}, {"x0", x0}, {"y0", y0}, {"x1", x1}, {"y1", y1}, {"z0", 0.0}, {"z1", 1.0}, {"side", side}}));
    const Json label = Json::object({{"text", ref},
                                     {"x", x0},
                                     {"y", y1},
                                     {"size", 1.0},
                                     {"rotation", 0.0},
                                     {"shown", true},
                                     {"box", Json::array({x0, y1, x0 + 3, y1 + 1})}});
    silk_.push_back(
        Json::object({{"ref", ref}, {"side", side}, {"body", Json::array({x0, y0, x1, y1})}, {"name", label}}));
  }

  void add_pad(const std::string& ref, int name, double x, double y, double w, double h, bool bottom) {
    pads_.push_back(Json::object({{"ref", ref},
                                  {"name", std::to_string(name)},
                                  {"x", x},
                                  {"y", y},
                                  {"sizeX", w},
                                  {"sizeY", h},
                                  {"rotation", 0.0},
                                  {"layer", bottom ? "B.Cu" : "F.Cu"},
                                  {"drill", 0.0},
                                  {"net", any_net()},
                                  {"shape", "rect"}}));
  }

  void add_chip(int i) {
    const std::string ref = "U" + std::to_string(i + 1);
    const int column = i % 10, row = i / 10;
    const double x = 12 + 15 * column, y = 10 + 14 * row;
    add_part(ref, x, y, false, 4.5, 6.5);
    for (int pad = 0; pad < 50; ++pad) {
      const int row = pad % 25;
      add_pad(ref, pad + 1, pad < 25 ? x - 4 : x + 4, y - 6 + 0.5 * row, 1, 0.3, false);
    }
  }

  void add_small_part(int i) {
    const std::string ref = (i % 2 ? "C" : "R") + std::to_string(i + 1);
    const bool bottom = i >= 600;
    const double x = 3 + 4 * (i % 39), y = bottom ? 4 + 5 * (i / 39 - 15) : 36 + 4 * (i / 39);
    add_part(ref, x, y, bottom, 1, 0.5);
    add_pad(ref, 1, x - 0.75, y, 0.8, 0.9, bottom);
    add_pad(ref, 2, x + 0.75, y, 0.8, 0.9, bottom);
  }

  Json point(double x, double y) { return Json::object({{"x", x}, {"y", y}}); }

  void add_track() {
    static constexpr const char* kLayers[] = {"F.Cu", "In1.Cu", "In2.Cu", "B.Cu"};
    const double x = any(kWidth - 6), y = any(kHeight - 6);
    tracks_.push_back(Json::object({{"start", point(x, y)},
                                    {"end", point(x + any(5.0), y + any(5.0))},
                                    {"width", 0.15},
                                    {"layer", kLayers[any(4)]},
                                    {"net", any_net()}}));
  }

  void add_via() {
    vias_.push_back(Json::object(
        {{"position", point(any(kWidth), any(kHeight))}, {"size", 0.5}, {"drill", 0.25}, {"net", any_net()}}));
  }

  std::mt19937 random_{1};
  Json pads_ = Json::array(), components_ = Json::array(), bodies_ = Json::array(), silk_ = Json::array();
  Json tracks_ = Json::array(), vias_ = Json::array();
};

/// The schematic of the board: its parts and nets, and one sheet with a wire to each pin.
void add_schematic(Json& input) {
  Json parts = Json::object(), nets = Json::object();
  Json pins = Json::array(), wires = Json::array(), labels = Json::array(), symbols = Json::array();
  for (const Json& pad : input["board"]["pads"].items()) {
    const std::string &ref = pad["ref"].as_text(), &number = pad["name"].as_text();
    Json& part = parts.member(ref);
    part.set("designator", ref);
    part.set("value", "100n");
    part.member("pins").push_back(Json::object({{"number", number}, {"name", "P" + number}, {"electrical", 1}}));
    nets.member(pad["net"].as_text()).push_back(ref + "." + number);

    const double x = pad["x"].as_double() * 5, y = pad["y"].as_double() * 5;
    const Json pin = Json::array({x, y}), label = Json::array({x + 2, y});
    pins.push_back(Json::object({{"ref", ref}, {"number", number}, {"at", pin}}));
    wires.push_back(Json::object({{"a", pin}, {"b", label}}));
    labels.push_back(Json::object({{"text", pad["net"]}, {"at", label}}));
    symbols.push_back(Json::object({{"ref", ref}, {"box", Json::array({x, y, x - 5, y - 5})}}));
  }
  Json sheet_parts = Json::array();
  for (const auto& [ref, part] : parts.members()) sheet_parts.push_back(part);
  input.set("sheetParts", sheet_parts);
  input.set("netlist", Json::object({{"nets", nets}}));
  input.set("sheetDrawing",
            Json::array({Json::object({{"wires", wires}, {"pins", pins}, {"labels", labels}, {"symbols", symbols}})}));
}

/// 1,000 footprints of 10 pads, each with its symbol.
Json large_library() {
  Json footprints = Json::array(), symbols = Json::array();
  for (int i = 0; i < 1000; ++i) {
    Json pads = Json::array(), pins = Json::array();
    for (int k = 0; k < 10; ++k) {
      pads.push_back(Json::object({{"number", std::to_string(k)}, {"x", 1.0 * k}, {"w", 0.5}, {"h", 0.5}}));
      pins.push_back(Json::object({{"number", std::to_string(k)}, {"name", "P" + std::to_string(k)}}));
    }
    const std::string name = "P" + std::to_string(i);
    footprints.push_back(Json::object({{"name", name}, {"pads", pads}}));
    symbols.push_back(Json::object({{"name", name}, {"footprint", name}, {"pins", pins}}));
  }
  return Json::object({{"footprints", footprints}, {"symbols", symbols}});
}

const Json& board_input() {
  static const Json input = [] {
    Json made = BoardMaker().input();
    add_schematic(made);
    made.set("library", large_library());
    return made;
  }();
  return input;
}

void read_board(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(eda::read_board(board_input()["board"]));
}
BENCHMARK(read_board)->Unit(benchmark::kMillisecond);

struct CheckCase {
  const char* name;
  const char* args;
};

const CheckCase kChecks[] = {
    {"assembly_check", "{}"},
    {"auto_classes", "{}"},
    {"board_report", "{}"},
    {"bom", "{}"},
    {"check_clearance", "{}"},
    {"check_clearance", R"({"mode": "pads"})"},
    {"check_orientation", "{}"},
    {"copper_balance", "{}"},
    {"copper_balance", R"({"resolutionMm": 0.02})"},
    {"cross_check", "{}"},
    {"current_capacity", R"({"nets": {"GND": 3, "3V3": 2}})"},
    {"estimate_cost", "{}"},
    {"export_dxf", R"({"layers": ["Edge.Cuts", "F.Cu", "In1.Cu", "In2.Cu", "B.Cu"]})"},
    {"export_gencad", R"({"uniquePins": true})"},
    {"export_ipc2581", "{}"},
    {"fab_check", "{}"},
    {"find_space", R"({"near": "U1", "part": "C2"})"},
    {"generate_body", R"({"family": "bga", "dimensionsMm": {"rows": 30, "cols": 30}, "marking": "ZURN 1"})"},
    {"height_check", "{}"},
    {"impedance", R"({"z0": 50, "diff": 90})"},
    {"lint_library", "{}"},
    {"panelize", R"({"rows": 20, "cols": 20, "separation": "tabs"})"},
    {"pin_pad_check", "{}"},
    {"length_tune", R"({"net": "GND", "targetMm": 3895})"},
    {"net_lengths", "{}"},
    {"place_decoupling", R"({"ic": "U2"})"},
    {"placement_check", "{}"},
    {"plan_fanout", R"({"ref": "U1"})"},
    {"plan_route", R"({"net": "N2", "from": "U6.15", "to": "C514.1"})"},
    {"plan_route", R"({"net": "N2", "from": "U6.15", "to": "C514.1", "gridMm": 0.15, "maxNodes": 500000})"},
    {"return_path", "{}"},
    {"return_path", R"({"referenceNets": ["none"]})"},
    {"review_board", R"({"gridMm": 0.5})"},
    {"schematic_review", "{}"},
    {"silk_designators", "{}"},
    {"silk_designators", R"({"size": 2, "minSize": 0.5})"},
    {"teardrops", "{}"},
    {"via_fence", R"({"viaNet": "GND", "edge": true, "nets": ["3V3"], "pitchMm": 0.5})"},
};

void run_check(benchmark::State& state, const CheckCase& check) {
  Json input = board_input();
  input.set("args", parse_json(check.args).value());
  for (auto _ : state) {
    const Json answer = eda::engine_run(check.name, input, {});
    if (!answer["success"].is_true()) state.SkipWithError(answer["error"].as_text().substr(0, 60).c_str());
  }
}

const bool kRegistered = [] {
  for (const CheckCase& check : kChecks) {
    benchmark::RegisterBenchmark((std::string(check.name) + check.args).c_str(), [&check](benchmark::State& state) {
      run_check(state, check);
    })->Unit(benchmark::kMillisecond);
  }
  return true;
}();

}  // namespace
