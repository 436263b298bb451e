// Fusion's Python belongs to other add-ins and to users' scripts as well.

#include "core/base/text.h"
#include "tests/bridge/open_design.h"

namespace {

/// Imports modules that the script brings along, named as some of the program's own: those that aren't the script's.
constexpr const char* kOwnModules = R"(
import importlib, pathlib, sys, tempfile
names = '{}'.split()
with tempfile.TemporaryDirectory() as folder:
    for name in names:
        pathlib.Path(folder, name + '.py').write_text('MINE = True')
    sys.path.insert(0, folder)
    result = [name for name in names if not hasattr(importlib.import_module(name), 'MINE')]
    sys.path.remove(folder)
)";
constexpr const char* kSomeNames = "board_copper panel_mark open_documents output_files sch_sheet";
constexpr const char* kMoreNames =
    "board_copper panel_mark open_documents output_files sch_sheet "
    "arguments board_rules eagle_form editor_commands package_marking refusals sch_engine schematic";

/// What stands in the search path, and the modules that aren't Python's own.
constexpr const char* kTraces =
    "import sys\n"
    "known = {'zurn_velquin', 'zurn_bridge', *sys.stdlib_module_names}\n"
    "result = [sys.path, sorted({name.split('.')[0] for name in sys.modules} - known)]";

class SharedPython : public OpenDesign {
 protected:
  Json script(std::string_view text) const {
    const Json answer = program.run("run_modeling_script", Json::object({{"script", text}}));
    EXPECT_TRUE(answer["success"].is_true()) << answer;
    return answer["data"]["result"];
  }
  /// On a board, its schematic, their documents and a package.
  void run_verbs() const {
    const std::pair<const char*, const char*> verbs[] = {{"read_board", "{}"},
                                                         {"sch_items", R"({"kinds": ["wires"]})"},
                                                         {"electronics_query", R"({"entity": "Element"})"},
                                                         {"generate_package", R"({"type": "chip"})"}};
    for (const auto& [verb, args] : verbs) {
      const Json answer = run(verb, args);
      EXPECT_TRUE(answer["success"].is_true()) << verb << answer;
    }
  }
};

TEST_F(SharedPython, KeepsTheModulesOfOtherScripts) {
  EXPECT_EQ(script(fill(kOwnModules, {kSomeNames})), Json::array({}));
  run_verbs();
  EXPECT_EQ(script(fill(kOwnModules, {kMoreNames})), Json::array({}));
  run_verbs();
}

TEST_F(SharedPython, HoldsOnePackageOfTheProgram) {
  const Json before = script(kTraces);
  run_verbs();
  EXPECT_EQ(script(kTraces), before);
}

TEST_F(SharedPython, GetsAModuleOnceForEachStartOfFusion) {
  const auto bytes_sent = [&] {
    EXPECT_TRUE(run("read_board")["success"].is_true());
    return fusion.asked("addin", "run_modeling_script").back()["args"]["script"].as_text().size();
  };
  EXPECT_GT(bytes_sent(), 100'000u);
  EXPECT_LT(bytes_sent(), 1'000u);
  script(
      "import sys\nfor name in [one for one in sys.modules if one.startswith('zurn_velquin.')]: del sys.modules[name]");
  EXPECT_GT(bytes_sent(), 100'000u) << "as after a restart";
}

}  // namespace
