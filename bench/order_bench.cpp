// What an order, a set of files and a report take beside the rule check and the Gerbers that they contain. The
// simulated Fusion runs at the speed of a clock, with the waits of a real desktop.

#include <benchmark/benchmark.h>

#include "core/lifecycle/addin_gates.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "tests/bridge/open_design.h"

namespace {

struct Desk {
  Desk() {
    program.program()->gates = addin_gates();
    for (const auto& [name, text] : {std::pair("amp.sch", design_schematic()), std::pair("amp.brd", routed_board())}) {
      const std::string path = path_text(fusion.home() / name);
      if (!write_file(path, text).empty()) continue;  // then no verb finds a board
      fusion.control("open_document", Json::object({{"path", path}}));
    }
    board = program.run("get_app_state")["data"]["documentId"];
  }

  const Simulator fusion{Simulator::Fusion::running, 1};
  const TemporaryProgram program{fusion};
  Json board;
};

void post(benchmark::State& state, const char* verb) {
  static const Desk desk;
  for (auto _ : state)
    if (const Json answer = desk.program.run(
            verb, Json::object({{"expectDocument", desk.board}, {"outputDir", path_text(desk.fusion.home() / verb)}}));
        !answer["success"].is_true())
      return state.SkipWithError(json_text(answer["error"]).c_str());
}

}  // namespace

BENCHMARK_CAPTURE(post, run_drc, "run_drc")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(post, export_gerbers, "export_gerbers")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(post, jlcpcb_order, "jlcpcb_order")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(post, export_manufacturing, "export_manufacturing")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(post, board_report, "board_report")->Unit(benchmark::kMillisecond)->UseRealTime();
