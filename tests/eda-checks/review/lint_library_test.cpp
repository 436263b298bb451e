/*
 * Runs lint_library on small libraries written as JSON and compares what it reports with expected
 * texts. One table covers pads, courtyards, pins and the links from symbols to footprints, and its
 * loop also holds ok against the error count. The second test covers what surrounds the judging:
 * findings handed in with the library, unread files, the choice of names and input of the wrong
 * shape.
 */
#include "core/base/ignored_arguments.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// Every finding as "severity rule: detail"; "also" stands for a severity among those that no rule has.
std::vector<std::string> findings(const Json& answer) {
  std::vector<std::string> texts;
  for (const Json& finding : answer["findings"].items()) {
    texts.push_back(
        fill("{} {}: {}", {finding["severity"].as_text(), finding["rule"].as_text(), finding["detail"].as_text()}));
  }
  // These are added after the graded findings, so an expected list must have its "also" lines
  // last.
  for (const Json& fault : answer["alsoFound"].items())
    texts.push_back(fill("also {}: {}", {fault["rule"].as_text(), fault["detail"].as_text()}));
  return texts;
}

// A row's library is the JSON of the library member alone, without arguments.
struct LintCase {
  const char* name;
  const char* library;
  std::vector<std::string> expected;
};

// A courtyard that is absent isn't judged, but one given as null is; a footprint without a pads
// list counts as having no pads. Pads 1 mm wide at x = 0 and 1.5 leave a gap of 0.5, so pad 1 has
// two lands. Pad 2 lies at 0, 2 and 1.005: the gap of 0.005 counts as touching, and the pad listed
// last joins the other two. For the far part, the box begins at 9.5 on both axes, and 12.021 is
// the diagonal of 8.5 by 8.5, one millimetre less on each. Pins are listed in text order, so 10
// precedes 3.
const LintCase kCases[] = {
    {"what isn't told isn't judged", "{'footprints': [{'name': 'P', 'pads': [{'number': 1, 'w': 1, 'h': 1}]}]}", {}},
    {"everything told and empty",
     "{'footprints': [{'name': 'P', 'courtyard': null, 'silk': [], 'bodies': {}, 'description': ' '}],"
     " 'symbols': [{'name': 'S', 'footprint': [], 'partNumber': ''}]}",
     {"error no_pads: the footprint has no pads", "warning no_courtyard: no courtyard",
      "info no_silkscreen: no silkscreen", "info no_3d_body: no 3D body", "info no_description: no description",
      "error no_pins: the symbol has no pins", "warning no_footprint: no footprint is linked",
      "info no_part_number: no manufacturer part number"}},
    {"pads without size or number; holes need neither",
     "{'footprints': [{'pads': [{'number': '3', 'h': 1.2}, {'number': '4', 'h': 1, 'hole': 0.8}, {'x': 0.5, 'w': 1, "
     "'h': 1},"
     " {'hole': 3, 'plated': false}, {'w': 1, 'h': 1, 'mechanical': true}]}]}",
     {"error zero_size_pad: pad 3 is 0 x 1.2 mm", "warning unnumbered_pad: a pad at (0.5, 0) has no number"}},
    {"a number on two lands; pads that touch are one",
     "{'footprints': [{'pads': [{'number': '1', 'w': 1, 'h': 1}, {'number': '1', 'x': 1.5, 'w': 1, 'h': 1},"
     " {'number': '2', 'w': 1, 'h': 1}, {'number': '2', 'x': 2, 'w': 1, 'h': 1}, {'number': '2', 'x': 1.005, 'w': 1, "
     "'h': 1}]}]}",
     {"warning duplicate_pad_number: pad number 1 is on 2 separate lands (2 pads)"}},
    {"a part far from its origin",
     "{'footprints': [{'pads': [{'number': '1', 'x': 10, 'y': 10, 'w': 1, 'h': 1}, {'number': '2', 'x': 12, 'y': 10, "
     "'w': 1, 'h': 1}]}]}",
     {"warning origin_off_part: the origin is 12.021 mm outside the pads and courtyard (part spans x 9.500..12.500, y "
      "9.500..10.500)"}},
    {"a courtyard reaches the origin, written in any way",
     "{'footprints': [{'pads': [{'number': '1', 'x': 10, 'w': 1, 'h': 1}], 'courtyard': [12, 1, 0.5, -1]},"
     " {'pads': [{'number': '1', 'x': 10, 'w': 1, 'h': 1}], 'courtyard': [[12, 1], [0.5, -1]]},"
     " {'pads': [{'number': '1', 'x': 10, 'w': 1, 'h': 1}], 'courtyard': {'x0': 12, 'y0': 1, 'x1': 0.5, 'y1': -1}}]}",
     {}},
    {"pins without number, and two with one",
     "{'symbols': [{'pins': [{'name': 'A'}, {'name': 'B', 'number': 5}, {'name': 'C', 'number': '5'}]}]}",
     {"warning unnumbered_pin: pin A has no number", "warning duplicate_pin_number: 2 pins are numbered 5"}},
    {"pins and pads that miss each other; the later footprint of a name counts",
     "{'footprints': [{'name': 'a:SOT', 'pads': [{'number': '9', 'w': 1, 'h': 1}]}, {'name': 'b:SOT', 'pads':"
     " [{'number': '1', 'w': 1, 'h': 1}, {'number': '2', 'w': 1, 'h': 1}, {'number': '', 'hole': 1, 'mechanical': "
     "true}]}],"
     " 'symbols': [{'footprint': 'c:SOT', 'pins': [{'number': '1'}, {'number': '3'}, {'number': '10'}]},"
     " {'footprint': ['SOT', 'DIP', ''], 'pins': [{'number': '1'}, {'number': '2'}]}]}",
     {"error pin_without_pad: pins 10, 3 have no pad on c:SOT", "warning pad_without_pin: pad 2 has no pin on c:SOT",
      "error footprint_not_found: footprint DIP is not in the footprint libraries checked"}},
    {"a pin without a pad",
     "{'symbols': [{'footprint': 'P', 'pins': [{'number': '1', 'name': 'A'}, {'number': '', 'name': 'GND'}]}]}",
     {"warning unnumbered_pin: pin GND has no number", "also pin_without_pad: pin GND has no pad on P"}},
    {"a pad on two pins; the same name on two gates is two pins",
     "{'symbols': [{'pins': [{'number': '1', 'pad': '1', 'gate': 'A', 'name': 'IN'}, {'number': '1', 'pad': '1', "
     "'gate': 'B', 'name': 'IN'}, {'number': '2', 'pad': '2', 'gate': 'A', 'name': 'X'}]}]}",
     {"also pad_on_two_pins: pad 1 is on the pins IN, IN"}},
    {"pins on each other",
     "{'symbols': [{'pins': [{'number': '1'}], 'stackedPins': ['pins A and K']}]}",
     {"also symbol_pins_stacked: pins A and K"}},
    {"pads on each other, and on the wrong side",
     "{'footprints': [{'pads': [{'number': '1', 'w': 1, 'h': 1, 'bottom': true}, {'number': '2', 'w': 1, 'h': 1, "
     "'bottom': true}, {'hole': 3, 'plated': false}], 'touching': [['1', '2']]},"
     " {'pads': [{'number': '1', 'w': 1, 'h': 1, 'bottom': true}, {'number': '2', 'w': 1, 'h': 1}]},"
     " {'pads': [{'number': '1', 'w': 1, 'h': 1, 'bottom': true}], 'drawnBelow': true}]}",
     {"also pads_touch: pads 1 and 2 touch each other",
      "also all_pads_on_bottom: all its SMD pads are on the bottom side"}},
    {"links aren't judged without footprints", "{'symbols': [{'footprint': 'DIP', 'pins': [{'number': '1'}]}]}", {}},
    {"the pads 1 and 1@2 are for one pin",
     "{'footprints': [{'name': 'P', 'pads': [{'number': '1', 'w': 1, 'h': 1}, {'number': '1@2', 'x': 5, 'w': 1, 'h': "
     "1}]}],"
     " 'symbols': [{'footprint': 'P', 'pins': [{'number': '1', 'name': 'GND'}, {'number': '1', 'name': 'GND'}]}]}",
     {}},
};

TEST(lint_library, JudgesFootprintsAndSymbols) {
  for (const LintCase& c : kCases) {
    SCOPED_TRACE(c.name);
    const Json answer = run("lint_library", Json::object({{"library", json(c.library)}}));
    EXPECT_EQ(findings(answer), c.expected);
    // Both sides must agree in every row: ok is true exactly when the error count is zero,
    // whatever else was found.
    EXPECT_EQ(answer["ok"].is_true(), answer["errors"].as_int() == 0);
  }
}

// The name 7 is a number here and picks two things: the footprint named 7, and the symbol Q-SOT
// through its component '7'. P and Q are left out. The finding that came with the library is
// passed on although it belongs to neither, and it counts as an error, so there are two with
// no_pads. It has no detail, hence the text that ends after the colon.
TEST(lint_library, PassesOnWhatOthersFoundAndChecksWhatIsWanted) {
  const Json answer =
      run("lint_library",
          json("{'library': {'findings': [{'rule': 'tool_refuses_file', 'severity': 'error'}], 'unread': ['x'],"
               " 'footprints': [{'name': 'P'}, {'name': 7}], 'symbols': [{'name': 'Q'}, {'name': 'Q-SOT', 'component': "
               "'7', 'pins': [{'number': '1'}]}]}, 'args': {'names': [7]}}"));
  EXPECT_EQ(findings(answer),
            (std::vector<std::string>{"error tool_refuses_file: ", "error no_pads: the footprint has no pads"}));
  EXPECT_EQ(answer["checked"].as_int(), 2);
  EXPECT_EQ(answer["errors"].as_int(), 2);
  EXPECT_EQ(answer["unread"], json("['x']"));
  // There is nothing to find fault with, yet ok is false, since a library that wasn't read can't
  // pass.
  EXPECT_TRUE(run("lint_library", json("{'library': {'unread': ['x']}}"))["ok"].is_false());
  // This has to exist before the run whose ignored arguments are read from it below.
  const IgnoredArguments ignored;
  const char* const kTwoNames = "{'library': {'footprints': [{'name': 'P'}]}, 'args': {'names': ['P', 'p8']}}";
  // P exists and is checked; p8 matches nothing, and is reported by its place in the list,
  // names[1], counted from 0.
  EXPECT_EQ(run("lint_library", json(kTwoNames))["checked"].as_int(), 1);
  EXPECT_EQ(join(ignored.names(), " "), "names[1]") << "nobody has checked that one";
  // A library must be an object; a list gives an error code instead of an empty result.
  EXPECT_EQ(run("lint_library", json("{'library': []}"))["errorCode"].as_text(), "bad_args");
}

}  // namespace
}  // namespace eda
