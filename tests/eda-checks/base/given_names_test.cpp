/*
 * Runs checks that take a list of names and looks at what becomes of names that fit nothing. A
 * misfit beside a good name is reported as ignored and the check still succeeds; a list in which
 * no name fits makes the check fail. Each row gives a check, one fitting name and a small input,
 * and run_with turns them into a call.
 */
#include "core/base/ignored_arguments.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

struct NamesCase {
  const char* check;
  const char* known;  // a name that fits
  const char* args;   // with a # for the names
  const char* input;
};

const NamesCase kNames[] = {
    {"impedance", "'Top'", "'layers': [#]", "'stack': {'layers': [{'name': 'Top'}, {}]}"},
    {"plan_route", "'F.Cu'", "'net': 'S', 'from': 'A.1', 'to': 'B.1', 'layers': [#]",
     "'stack': {'copperLayers': 2}, 'board': {'nets': ['S'], 'outline': [[0, 0], [9, 0], [9, 9]], 'pads': ["
     "{'ref': 'A', 'name': '1', 'net': 'S', 'layer': 'F.Cu'}, {'ref': 'B', 'name': '1', 'net': 'S', 'layer': "
     "'F.Cu'}]}"},
    {"return_path", "'S'", "'nets': [#]",
     "'stack': {'layers': [{}, {}]}, 'board': {'nets': ['S'], 'outline': [[0, 0], [9, 0], [9, 9]]}"},
    {"review_board", "'single_pin_nets'", "'checks': [#]", "'board': {}"},
    {"teardrops", "'via'", "'targets': [#]", "'board': {}"},
};

/// The answer with what it ignored.
Json run_with(const NamesCase& c, std::string_view names) {
  // Constructed before the run and read after it, so that names the check drops in between reach
  // the answer.
  const IgnoredArguments ignored;
  Json answer = run(c.check, json(fill("{'args': {{}}, {}}", {replace_all(c.args, "#", names), c.input})));
  answer.set("ignored", ignored.names());
  return answer;
}

}  // namespace

TEST(given_names, AreToldWhereTheyFitNothingAndRefusedWhereNoneFits) {
  for (const NamesCase& c : kNames) {
    SCOPED_TRACE(c.check);
    const Json some = run_with(c, fill("{}, 'In9.Cu'", {c.known}));
    EXPECT_TRUE(some["success"].is_true()) << some;
    // The list arguments in the table end in "s" and the misfit comes second, so its path ends in
    // "s[1]", as in layers[1].
    EXPECT_TRUE(some["ignored"].size() == 1 && some["ignored"][0].as_text().ends_with("s[1]")) << some["ignored"];
    EXPECT_TRUE(run_with(c, "'In9.Cu'")["success"].is_false());
  }
}

}  // namespace eda
