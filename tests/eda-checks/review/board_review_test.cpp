/*
 * Runs the review_board check on small boards, sheet parts and design rules written as JSON text,
 * and compares its answer with expected texts. The tables of cases each have a loop that builds an
 * input from a row, calls run and reads the answer. Board cases edit one shared board text, while
 * the other tests spell out their input whole. Beside the findings, the tests look at which checks
 * ran or were skipped, at the counts, the order and the summary. They share nothing but constants,
 * so their order doesn't matter.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// Every finding as "severity check: message".
std::vector<std::string> findings(const Json& answer) {
  // The answer's order is kept, so comparing with an expected list tests the order of the findings
  // too.
  std::vector<std::string> texts;
  for (const Json& finding : answer["findings"].items()) {
    texts.push_back(
        fill("{} {}: {}", {finding["severity"].as_text(), finding["check"].as_text(), finding["message"].as_text()}));
  }
  return texts;
}

// One part R1 with a pad inside the outline. Each case changes a little of it.
constexpr std::string_view kBoard =
    "{'board': {'outline': [[0, 0], [10, 0], [10, 10], [0, 10]],"
    " 'components': [{'ref': 'R1', 'x': 5, 'y': 5, 'value': '1k', 'pattern': '0402'}, {'ref': 'R9', 'pattern': 'X'}],"
    " 'pads': [{'ref': 'R1', 'x': 5, 'y': 5, 'net': 'A'}, {'ref': 'R1', 'x': 6, 'y': 5, 'net': 'A'}]}}";

// A row is an edit of kBoard. Since the edit replaces text, from has to hold enough of its
// surroundings to hit one place: 'x': 5, 'y': 5 stands in both the component and its first pad,
// and the 'v or 'net' after it tells them apart.
struct BoardCase {
  const char* name;
  const char *from, *to;  // what the case changes in the board
  // JSON text for the check's arguments; "{}" leaves them at their defaults.
  const char* args;
  std::vector<std::string> expected;
};

// The grid rows bracket the tolerance at 1.27 mm: y = 1.2705 is 0.0005 mm off and passes, y =
// 1.272 is 0.002 mm off and is reported, while x = 2.54 is exactly two steps. The edge rows use
// the right side at x = 10: a pad at 9.8 is 0.2 mm away and is reported, one at 9.5 is on the
// limit of 0.5 and passes, and one at 10.2 counts as outside without a second finding about the
// edge. In the row on nets, the added pad keeps A at two pads, and the pad with an empty net name
// is not counted.
const BoardCase kBoardCases[] = {
    {"a sound board", "", "", "{}", {}},
    {"a placeholder, trimmed and in its own case",
     "'1k'",
     "' TBD '",
     "{}",
     {"error placeholder_values: R1 has the placeholder value TBD: it will reach the BOM as is."}},
    {"a comment counts without a value",
     "'value': '1k'",
     "'comment': 'n/a'",
     "{}",
     {"error placeholder_values: R1 has the placeholder value n/a: it will reach the BOM as is."}},
    {"a comment doesn't count beside a value of null", "'value': '1k'", "'value': null, 'comment': 'n/a'", "{}", {}},
    {"a net with one pad",
     "'y': 5, 'net': 'A'}]",
     "'y': 5, 'net': 'B'}, {'net': 'A'}, {'net': ''}]",
     "{}",
     {"warning single_pin_nets: Net B has a single pad: it connects to nothing."}},
    {"within a micrometre of the grid", "'x': 5, 'y': 5, 'v", "'x': 2.54, 'y': 1.2705, 'v", "{'gridMm': 1.27}", {}},
    {"off the grid",
     "'x': 5, 'y': 5, 'v",
     "'x': 2.54, 'y': 1.272, 'v",
     "{'gridMm': 1.27}",
     {"info off_grid_components: R1 sits at (2.54, 1.272) mm, off the 1.27 mm grid."}},
    {"a designator twice",
     "'R9'",
     "'R1'",
     "{}",
     {"error duplicate_designators: Designator R1 occurs 2 times on the board."}},
    {"a pad outside, so no word on the edge",
     "'x': 6, 'y': 5, 'net'",
     "'x': 10.2, 'y': 5, 'net'",
     "{}",
     {"error components_outside_board_outline: R1 has 1 of 2 pad(s) outside the board outline."}},
    {"a castellated pad on the right edge",
     "'x': 6, 'y': 5, 'net'",
     "'x': 10, 'y': 5, 'net'",
     "{}",
     {"warning components_near_board_edge: R1 has a pad centre 0.000 mm from the board edge (under 0.5 mm)."}},
    {"a pad near the edge",
     "'x': 6, 'y': 5, 'net'",
     "'x': 9.8, 'y': 5, 'net'",
     "{}",
     {"warning components_near_board_edge: R1 has a pad centre 0.200 mm from the board edge (under 0.5 mm)."}},
    {"a pad on the limit", "'x': 6, 'y': 5, 'net'", "'x': 9.5, 'y': 5, 'net'", "{}", {}},
    {"no footprint",
     "'0402'",
     "' '",
     "{}",
     {"warning components_without_footprint: R1 has no footprint pattern name: it cannot be matched back to a "
      "library."}},
};

TEST(review_board, JudgesTheBoard) {
  for (const BoardCase& c : kBoardCases) {
    SCOPED_TRACE(c.name);
    std::string board(kBoard);
    // Without this, a row whose from text has vanished from kBoard would judge the unchanged board
    // and could pass for the wrong reason.
    ASSERT_TRUE(contains(board, c.from));
    // The first row has an empty from: there is nothing to replace, and the board is judged as it
    // stands.
    if (*c.from) board = replace_all(board, c.from, c.to);
    Json input = json(board);
    // The arguments sit beside the board in the input, not inside it.
    input.set("args", json(c.args));
    EXPECT_EQ(findings(run("review_board", input)), c.expected);
  }
}

// Here parts is the JSON list that goes in as sheetParts.
struct SheetCase {
  const char* name;
  const char* parts;
  std::vector<std::string> expected;
};

// A distributor may be told by a parameter's name or value: 1R has "Mouser PN" as a name and
// "JLCPCB" as a value, which covers LCSC, so DigiKey alone is left, and " HelpURL " passes for a
// datasheet. TP2 has the value TBD but also the comment x, and the comment wins. Of the repeated
// designators, H1 has the same uniqueId and partId twice and is one part, H2 has a partCount of 2
// and may appear as two symbols, and H3 has two ids without such a count, so it is a duplicate.
const SheetCase kSheetCases[] = {
    {"nothing known of a part",
     "[{'designator': 'U1'}]",
     {"warning vendor_part_numbers: U1 has no Mouser / DigiKey / LCSC part number (house rule: Mouser preferred, all "
      "three required).",
      "info missing_datasheets: U1 has no Datasheet parameter."}},
    {"names and values of parameters both tell a distributor",
     "[{'designator': '1R', 'params': [{'name': 'Mouser PN'}, {'name': 'x', 'value': 'JLCPCB'}, {'name': ' HelpURL "
     "'}]}]",
     {"warning vendor_part_numbers: 1R has no DigiKey part number (house rule: Mouser preferred, all three "
      "required)."}},
    {"nobody orders a test point, but its value counts",
     "[{'designator': 'tp1', 'comment': 'Unknown'}, {'designator': 'GND'}]",
     {"error schematic_placeholder_values: tp1 on the sheet has the placeholder Comment Unknown."}},
    {"rows of the live schematic say value for comment",
     "[{'designator': 'TP1', 'value': 'TBD'}, {'designator': 'TP2', 'value': 'TBD', 'comment': 'x'}]",
     {"error schematic_placeholder_values: TP1 on the sheet has the placeholder Comment TBD."}},
    {"one part listed twice, one of several symbols, and two parts with one name",
     "[{'designator': 'H1', 'uniqueId': 'a', 'partId': 1}, {'designator': 'H1', 'uniqueId': 'a', 'partId': 1},"
     " {'designator': 'H2', 'uniqueId': 'a', 'partCount': 2}, {'designator': 'H2', 'uniqueId': 'b', 'partCount': 2},"
     " {'designator': 'H3', 'uniqueId': 'a'}, {'designator': 'H3', 'uniqueId': 'b'}]",
     {"error duplicate_designators: Designator H3 occurs 2 times on the sheets."}},
};

TEST(review_board, JudgesTheSheetsParts) {
  for (const SheetCase& c : kSheetCases) {
    SCOPED_TRACE(c.name);
    // An empty board gives the board's own checks nothing to report, so the findings come from the
    // parts.
    Json input = json("{'board': {}}");
    input.set("sheetParts", json(c.parts));
    EXPECT_EQ(findings(run("review_board", input)), c.expected);
  }
}

// The rule text is a piece of JSON, the members that are put into a rule object; kind is what the
// message must show in parentheses.
struct KindCase {
  const char *rule, *kind;
};

// The kind may come from a word or a number in kind, or from descriptor, kindName or name. Letter
// case, underscores and hyphens don't matter, and "Width-Constraint (Min=1)" still gives width.
// More than one word can fit: "Solder Mask Clearance" with the descriptor "Mask (All)" is expected
// as mask, not clearance. An empty kind means that none was recognised, as with "annular width",
// and the message then has "()".
const KindCase kKinds[] = {
    {"'kind': 'Clearance'", "clearance"},
    {"'kind': 'Hole_Size limit'", "hole size"},
    {"'kind': 'hole'", "hole size"},
    {"'kind': 'Silk Screen'", "silk screen"},
    {"'kind': 15", "short circuit"},
    {"'kind': 7, 'descriptor': 'Copper (Top)'", "copper"},
    {"'descriptor': 'Width-Constraint (Min=1)'", "width"},
    {"'kindName': 'Minimum wire'", "width"},
    {"'kindName': 'annular width'", ""},
    {"'name': 'drill'", "hole size"},
    {"'kindName': 'Solder Mask Clearance', 'descriptor': 'Mask (All)'", "mask"},
    {"'kindName': 'Pad-Via'", "clearance"},
};

TEST(review_board, TellsTheKindOfADesignRule) {
  for (const KindCase& c : kKinds) {
    // The text has two places to fill, and the first is the empty object after 'board'. The
    // argument "{}" puts that object back, so that c.rule lands in the rule. The list of checks
    // keeps other rule checks from adding findings.
    const Json answer = run("review_board", json(fill("{'board': {}, 'rules': [{'enabled': false, {}}], 'args': "
                                                      "{'checks': ['disabled_design_rules']}}",
                                                      {"{}", c.rule})));
    SCOPED_TRACE(c.rule);
    // The lines below read the first finding, so the test has to stop here if there is none.
    ASSERT_EQ(answer["findings"].size(), 1u);
    EXPECT_TRUE(contains(answer["findings"][0]["message"].as_text(), fill(" ({}) is disabled", {c.kind})))
        << json_text(answer["findings"]);
  }
}

// Rule C is disabled, which gives two findings: one for the rule itself and one for the clearance
// rule that the board now lacks. Of the three width rules, A and B share the number 3, while D has
// the text '3' and isn't counted with them. A priority of null is no clash either. No short
// circuit rule is given, but alwaysChecked names that kind and no finding is expected for it.
TEST(review_board, JudgesDesignRulesAgainstEachOther) {
  const Json answer = run("review_board", json("{'board': {}, 'args': {'alwaysChecked': ['Short_Circuit']}, 'rules': ["
                                               "{'kind': 'clearance', 'name': 'C', 'enabled': false, 'priority': 3},"
                                               "{'kind': 'width', 'name': 'B', 'priority': 3},"
                                               "{'kind': 'width', 'name': 'A', 'priority': 3},"
                                               "{'kind': 'width', 'name': 'D', 'priority': '3'},"
                                               "{'kind': 'hole size', 'priority': null}]}"));
  EXPECT_EQ(findings(answer),
            (std::vector<std::string>{
                "error disabled_design_rules: Design rule C (clearance) is disabled: DRC passes without ever applying "
                "it.",
                "error missing_critical_rules: No enabled clearance rule on this board.",
                "info duplicate_rule_priority: 2 enabled width rules share priority 3 (A, B): which one wins is not "
                "readable from the board."}));
  // The finding for the shared priority carries both names in one text, sorted, although B comes
  // first in the input.
  EXPECT_EQ(answer["findings"][2]["rule"].as_text(), "A, B");
}

// Both lists are written as one text joined by ", ", so their order is compared as well.
struct RunCase {
  const char* name;
  const char* input;
  const char *checks, *skipped;
};

// What the input holds decides what can run. An outline of three points allows the two outline
// checks, one of two points doesn't. A grid that is absent or negative skips off_grid_components.
// Absent sheetParts skip the checks on parts, but an empty list lets them run with nothing to
// find. An unknown name such as drc beside a known one shows up in neither list, and an empty list
// of checks means none, not the default set.
const RunCase kRunCases[] = {
    {"the board alone", "{'board': {'outline': [[0, 0], [1, 0], [1, 1]]}}",
     "placeholder_values, single_pin_nets, duplicate_designators, components_outside_board_outline, "
     "components_near_board_edge, components_without_footprint",
     "off_grid_components, vendor_part_numbers, missing_datasheets, schematic_placeholder_values, "
     "disabled_design_rules, missing_critical_rules, duplicate_rule_priority"},
    {"no outline, no parts on the sheets",
     "{'board': {'outline': [[0, 0], [1, 0]]}, 'sheetParts': [], 'args': {'gridMm': -1}}",
     "placeholder_values, single_pin_nets, duplicate_designators, vendor_part_numbers, missing_datasheets, "
     "schematic_placeholder_values, components_without_footprint",
     "off_grid_components, components_outside_board_outline, components_near_board_edge, disabled_design_rules, "
     "missing_critical_rules, duplicate_rule_priority"},
    {"a rule's name among others", "{'board': {}, 'args': {'checks': ['drc', 'single_pin_nets']}}", "single_pin_nets",
     ""},
    {"one check that can't run", "{'board': {}, 'args': {'checks': ['off_grid_components']}}", "",
     "off_grid_components"},
    {"no check wanted", "{'board': {}, 'args': {'checks': []}}", "", ""},
};

// With no known name left, the answer is an error and not an empty review that would look like a
// pass.
TEST(review_board, RefusesWhenItKnowsNoneOfTheRules) {
  const Json answer = run("review_board", json("{'board': {}, 'args': {'checks': ['drc']}}"));
  EXPECT_TRUE(answer["error"].as_text().starts_with("checks names none of the rules, which are placeholder_values, "));
}

TEST(review_board, SaysWhatItChecked) {
  for (const RunCase& c : kRunCases) {
    SCOPED_TRACE(c.name);
    const Json answer = run("review_board", json(c.input));
    std::vector<std::string> checks, skipped;
    for (const Json& check : answer["checks"].items()) checks.push_back(check.as_text());
    // The reason given for each skipped check is not compared, just the check's name.
    for (const auto& [check, reason] : answer["skipped"].members()) skipped.push_back(check);
    EXPECT_EQ(join(checks, ", "), c.checks);
    EXPECT_EQ(join(skipped, ", "), c.skipped);
    // This number stays the same whatever checks a row asks for, even for an empty list.
    EXPECT_EQ(answer["notImplemented"].size(), 4u);
  }
}

// R1 occurs twice and has the value "?", which makes two errors. None of the three components has
// a pattern, and net A has one pad, which makes four warnings. Within a severity the checks are
// expected by name, so duplicate_designators precedes placeholder_values.
TEST(review_board, ListsErrorsFirstAndCounts) {
  const Json answer =
      run("review_board", json("{'board': {'components': [{'ref': 'R1', 'value': '?'}, {'ref': 'R1'}, {}],"
                               " 'pads': [{'ref': 'R1', 'net': 'A'}, {}]}, 'sheetParts': []}"));
  std::vector<std::string> order;
  for (const Json& finding : answer["findings"].items()) {
    // A finding that lacks one of the two members adds an empty text for it, which is why the
    // component without a designator ends in a bare space.
    order.push_back(finding["check"].as_text() + " " + finding["designator"].as_text() + finding["net"].as_text());
  }
  EXPECT_EQ(order, (std::vector<std::string>{"duplicate_designators R1", "placeholder_values R1",
                                             "components_without_footprint R1", "components_without_footprint R1",
                                             "components_without_footprint ", "single_pin_nets A"}));
  // The nameless component's finding leaves the member out instead of holding an empty one.
  EXPECT_FALSE(answer["findings"][4].contains("designator"));
  EXPECT_EQ(answer["counts"], json("{'error': 2, 'warning': 4, 'info': 0}"));
}

// Four parts without part numbers and one net with a single pad make five warnings. The summary
// folds the four into one entry, which leaves two, while findings and counts still hold five.
TEST(review_board, SumsUpWhatHoldsForMany) {
  const Json answer =
      run("review_board", json("{'board': {'pads': [{'net': 'A'}]}, 'sheetParts': [{'designator': 'R1'}, "
                               "{'designator': 'R2'}, {'designator': 'R3'}, {'designator': 'R4'}],"
                               " 'args': {'checks': ['vendor_part_numbers', 'single_pin_nets']}}"));
  EXPECT_EQ(answer["findings"].size(), 5u) << "the list is whole";
  ASSERT_EQ(answer["summary"].size(), 2u) << answer;
  EXPECT_EQ(plain(answer["summary"][1]["of"]), "[R1,R2,R3,R4]");
  EXPECT_TRUE(answer["summary"][1]["message"].as_text().starts_with("4 alike, such as: R1 has no Mouser"));
  EXPECT_EQ(answer["counts"]["warning"], Json(5));
}

}  // namespace
}  // namespace eda
