#include "core/base/ignored_arguments.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

struct NamesCase {
  const char* check;
  const char* known;  // an argument with one name that fits
  const char* input;
};

const NamesCase kNames[] = {
    {"impedance", "'layers': ['Top', #]", "'stack': {'layers': [{'name': 'Top'}, {}]}"},
    {"plan_route", "'net': 'S', 'from': 'A.1', 'to': 'B.1', 'layers': ['F.Cu', #]",
     "'stack': {'copperLayers': 2}, 'board': {'nets': ['S'], 'outline': [[0, 0], [9, 0], [9, 9]], 'pads': ["
     "{'ref': 'A', 'name': '1', 'net': 'S', 'layer': 'F.Cu'}, {'ref': 'B', 'name': '1', 'net': 'S', 'layer': "
     "'F.Cu'}]}"},
    {"return_path", "'nets': ['S', #]",
     "'stack': {'layers': [{}, {}]}, 'board': {'nets': ['S'], 'outline': [[0, 0], [9, 0], [9, 9]]}"},
    {"review_board", "'checks': ['single_pin_nets', #]", "'board': {}"},
    {"teardrops", "'targets': ['via', #]", "'board': {}"},
};

/// The answer with what it ignored; `unknown` stands for the #.
Json run_with(const NamesCase& c, std::string_view args, std::string_view unknown) {
  const IgnoredArguments ignored;
  Json answer = run(c.check, json(fill("{'args': {{}}, {}}", {replace_all(args, "#", unknown), c.input})));
  answer.set("ignored", ignored.names());
  return answer;
}

}  // namespace

TEST(given_names, AreToldWhereTheyFitNothingAndRefusedWhereNoneFits) {
  for (const NamesCase& c : kNames) {
    SCOPED_TRACE(c.check);
    const Json some = run_with(c, c.known, "'In9.Cu'");
    EXPECT_TRUE(some["success"].is_true()) << some;
    EXPECT_TRUE(some["ignored"].size() == 1 && some["ignored"][0].as_text().ends_with("s[1]")) << some["ignored"];

    const std::string list = c.known;
    const std::string none = list.substr(0, list.rfind('[') + 1) + "#]";
    EXPECT_TRUE(run_with(c, none, "'In9.Cu'")["success"].is_false());
  }
}

}  // namespace eda
