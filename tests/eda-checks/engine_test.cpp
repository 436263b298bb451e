/*
 * Tests what holds for the whole engine and not for one check: the answer to an unknown name, the
 * stamp on each answer, and the survival of malformed input. The names to run are parsed from the
 * unknown-name error, so a check listed there is tested without being added here.
 * `AnswersAnyInput` starts from one complete input, derives damaged copies with `with_leaves()` or
 * by replacing whole members, and runs each name on each copy.
 */
#include "eda-checks/engine.h"

#include "tests/eda-checks/input.h"

namespace eda {

// Covers a name that is unknown, one that differs only in case, and an empty one; lookup is
// therefore exact.
TEST(engine_run, AnswersUnknownNamesWithAllItKnows) {
  for (const char* name : {"fusion_board_report", "Board_Report", ""}) {
    const Json answer = run(name, json("{}"));
    EXPECT_TRUE(answer["success"].is_false());
    EXPECT_EQ(answer["errorCode"].as_text(), "not_supported");
    const std::string& error = answer["error"].as_text();
    // Only the beginning and the end of the list are fixed, so a new check that sorts between them
    // doesn't break the test. The list of writers is fixed in full.
    EXPECT_TRUE(error.starts_with(std::string(name) +
                                  " is not a verb this engine answers (checks: assembly_check, auto_classes, "));
    EXPECT_TRUE(
        error.ends_with("via_fence; writers: export_dxf, export_gencad, export_ipc2581, generate_body, import_svg)"));
    // The stamp must be the last member of the answer. Its text is written out here, so a change
    // of the engine's stamp has to be repeated in this test.
    EXPECT_EQ(answer.members().back().first, "engine");
    EXPECT_EQ(answer["engine"].as_text(), "zurn-eda-checks 0.24.0");
  }
}

// A small board with every companion, and arguments of every check.
const char* const kEverything = R"({
  'args': {'net': 'GND', 'pos': 'A', 'neg': 'B', 'diffOhms': 90, 'fanMm': 0.2, 'via': [[5, 5]], 'viaNet': 'GND', 'edge': true, 'drill': 0.2, 'insetMm': 0.01, 'targetMm': 20, 'pairs': [{'pos': 'A', 'neg': 'B'}], 'groups': [{'nets': ['A', 'B']}], 'from': 'U1.1', 'to': 'C1.1', 'avoidPours': true, 'ref': 'U1', 'ic': 'U1', 'part': 'C1', 'near': 'U1', 'refs': ['C1'], 'caps': ['C1'], 'sizeMm': [1, 2],
           'at': {'x': 1, 'y': 1}, 'radiusMm': 3, 'clearanceMm': 0.2, 'edgeMm': 0.3, 'count': 3, 'thresholdMm': 0.5,
           'maxPairs': 9, 'minImprovementMm': 0.1, 'planeNetPads': 2, 'maxTopMm': 1, 'minGapMm': 0.1, 'limit': 4,
           'regions': [{'rect': [0, 0, 5, 5], 'maxMm': 1}], 'pitchMm': 0.5, 'viaMm': 0.5, 'viaDrillMm': 0.2,
           'widthMm': 0.1, 'stubMm': 0.3, 'size': 1, 'minSize': 0.8, 'gap': 0.2, 'padClearance': 0.1, 'marginMm': 0.1,
           'connectorEdgeMm': 3, 'decouplingMm': 3, 'gridMm': 0.5, 'name': 'P', 'family': 'quad', 'span': 5, 'pitch': 0.5,
           'padLength': 1, 'padWidth': 0.3, 'pins': 16, 'rows': 4, 'cols': 4, 'ballPad': 0.3, 'silkWidth': 0.1,
           'silkClearance': 0.2, 'courtyard': 0.25, 'body': {'w': 4, 'l': 4}, 'exposedPad': {'w': 2, 'h': 2},
           'nets': {'A': 2}, 'riseC': 10, 'platingUm': 25, 'z0': 50, 'diff': 90, 'apply': {'scope': 'x'}, 'resolutionMm': 0.1,
           'fixMarginMm': 1, 'limits': {'minTrack': 0.1, 'maxDrill': 6, 'maxBoardMm': [9, 9], 'minSilkText': 1},
           'separation': 'tabs', 'gapMm': 2, 'railMm': 5, 'assembly': true, 'quantities': [5], 'lcscMissing': 1,
           'panelMm': [90, 90], 'layers': ['Edge.Cuts', 'F.Cu', 'M1'], 'contours': true, 'uniquePins': true, 'variant': {'notFitted': ['C1'], 'alternates': {'U1': 'x'}}, 'boards': 3},
  'prices': {'pcb': [{'layers': 4, 'setup': 9, 'perM2': 9, 'promo': {'maxMm': [99, 99], 'prices': [[5, 2]]}}],
             'thickness': {'standardMm': 1.6, 'factor': 2}, 'assembly': {'perSmdJoint': 1}},
  'fab': {'layerCount': 2, 'minVia': {'drillMm': 0.2}, 'sources': [{'url': 'x'}]},
  'library': {'footprints': [{'name': 'P', 'pads': [{'number': '1', 'x': 1, 'y': 1, 'w': 1, 'h': 1}, {'number': '1', 'x': 5, 'hole': 1}],
                              'courtyard': [[1, 1], [2, 2]]}],
              'symbols': [{'name': 'S', 'footprint': 'P', 'pins': [{'number': 2, 'name': 'A'}]}]},
  'board': {'outline': [[0, 0], [9, 0], [9, 9], [0, 9]],
            'outlineEdges': [{'kind': 'arc', 'center': [4, 4], 'radius': 6, 'angle1': 10, 'angle2': 9}],
            'components': [{'ref': 'U1', 'x': 4, 'y': 4, 'rotation': 90, 'side': 'top', 'pattern': 'QFN', 'value': 'x'},
                           {'ref': 'C1', 'x': 7, 'y': 4, 'rotation': 0, 'side': 'top', 'pattern': '0402', 'value': '100n'}],
            'pads': [{'ref': 'U1', 'name': '1', 'x': 3, 'y': 3, 'sizeX': 0.3, 'sizeY': 0.3, 'rotation': 0, 'layer': 'F.Cu', 'net': 'GND'},
                     {'ref': 'U1', 'name': '2', 'x': 3, 'y': 5, 'sizeX': 0.3, 'sizeY': 0.3, 'rotation': 0, 'layer': 'F.Cu', 'net': '3V3'},
                     {'ref': 'U1', 'name': '3', 'x': 5, 'y': 3, 'sizeX': 0.3, 'sizeY': 0.3, 'rotation': 0, 'layer': 'F.Cu', 'net': 'A'},
                     {'ref': 'U1', 'name': '4', 'x': 5, 'y': 5, 'sizeX': 0.3, 'sizeY': 0.3, 'rotation': 0, 'layer': 'F.Cu', 'net': 'B'},
                     {'ref': 'C1', 'name': '1', 'x': 6.5, 'y': 4, 'sizeX': 0.4, 'sizeY': 0.4, 'rotation': 0, 'layer': 'F.Cu', 'net': 'GND'},
                     {'ref': 'C1', 'name': '2', 'x': 7.5, 'y': 4, 'sizeX': 0.4, 'sizeY': 0.4, 'rotation': 0, 'layer': 'F.Cu', 'net': '3V3'},
                     {'ref': '', 'name': '', 'x': 1, 'y': 8, 'sizeX': 1, 'sizeY': 1, 'drill': 1, 'layer': '*.Cu', 'net': ''}],
            'tracks': [{'start': {'x': 3, 'y': 3}, 'end': {'x': 1, 'y': 1}, 'width': 0.2, 'layer': 'F.Cu', 'net': 'GND'}],
            'arcs': [{'center': {'x': 3, 'y': 3}, 'radius': 1, 'startAngle': 0, 'endAngle': 90, 'width': 0.2, 'layer': 'B.Cu', 'net': 'A'}],
            'vias': [{'position': {'x': 2, 'y': 2}, 'size': 0.5, 'drill': 0.2, 'net': 'A'}],
            'polygons': [{'net': 'GND', 'layer': 'B.Cu', 'points': [[0, 0], [9, 0], [9, 9]]}], 'nets': ['A', 'B', 'GND', '3V3'],
            'revision': '1'},
  'stack': {'copperLayers': 4, 'layers': [{'name': 'Top', 'copperUm': 35, 'dielectricUm': 200}, {'copperUm': 35}]},
  'rules': [{'kind': 'clearance', 'clearanceMm': 0.2, 'priority': 1}, {'kind': 'via', 'sizeMm': 0.5, 'drillMm': 0.2}],
  'pours': [{'layer': 'B.Cu', 'net': 'GND', 'fills': [{'outline': [[0, 0], [9, 0], [9, 9]], 'holes': []}]}],
  'bodies': [{'ref': 'U1', 'cx': 4, 'cy': 4, 'w': 3, 'h': 3, 'rotation': 45, 'z0': 0, 'z1': 1, 'side': 'top'},
             {'ref': 'C1', 'x0': 6, 'y0': 3, 'x1': 8, 'y1': 5, 'z0': 0, 'z1': 1, 'side': 'top'}],
  'silk': {'components': [{'ref': 'U1', 'side': 'top', 'body': [2, 2, 6, 6],
                           'name': {'text': 'U1', 'size': 1, 'rotation': 0, 'x': 2, 'y': 6, 'box': [2, 6, 4, 7], 'shown': true}}]},
  'sheetParts': [{'designator': 'U1', 'value': 'x', 'partCount': 1, 'pins': [{'number': '1', 'name': 'VDD', 'net': '3V3'}]}],
  'sheetDrawing': [{'wires': [{'a': [0, 0], 'b': [5, 0]}, {'a': [5, 0], 'b': [9, 9]}], 'buses': [{'a': [0, 9], 'b': [9, 9]}],
                    'pins': [{'ref': 'U1', 'number': 1, 'at': [0, 1]}], 'labels': [{'text': 'A', 'at': [1, 1]}],
                    'symbols': [{'ref': 'U1', 'box': [0, 0, 5, 5]}, {'ref': 'C1', 'box': [1, 1, 9, 9]}]}],
  'netlist': {'nets': {'GND': ['U1.1', 'C1.1'], '3V3': ['U1.2', 'C1.2'], 'A': ['U1.3']}},
  'drc': {'errors': 1, 'violations': [{'rule': 'x', 'at': [1, 2]}]}
})";

/// As the answer to an unknown name lists them: "... (checks: A, B; writers: C, D)".
std::vector<std::string> all_names() {
  // The empty name is answered with the list and runs no check, which makes the error usable as a
  // directory. Its wording is thereby part of the contract: a changed separator would break the
  // parsing below.
  const std::string error = run("", Json())["error"].as_text();
  // The second part begins behind the heading; `at` throws if the heading is missing, instead of
  // going on with no names and passing without a test.
  std::string names = split(error, "(checks: ").at(1);
  // Drops the closing parenthesis, which would otherwise stick to the last writer's name.
  names.pop_back();
  // Turning the second heading into a plain separator makes one list: "A, B; writers: C, D"
  // becomes A, B, C and D.
  return split(replace_all(names, "; writers: ", ", "), ", ");
}

/// The same value with `replace` applied to everything in it that holds nothing else.
template <typename Replace>
Json with_leaves(const Json& value, Replace replace) {
  // Rebuilds the list item by item, so its length and order stay as they were. An empty list comes
  // back empty and is never passed to `replace`.
  if (value.is_array()) {
    Json items = Json::array();
    for (const Json& item : value.items()) items.push_back(with_leaves(item, replace));
    return items;
  }
  // Keys are kept and just the values change; a check therefore still finds its members and meets
  // the bad value in them.
  if (value.is_object()) {
    Json members = Json::object();
    for (const auto& [key, member] : value.members()) members.set(key, with_leaves(member, replace));
    return members;
  }
  // Numbers, texts, booleans and null all arrive here. `replace` must return the value itself for
  // the kinds it wants to leave alone.
  return replace(value);
}

/// Most planners name a pad at each end, the pair planner two of them.
Json input_for(const std::string& check, const Json& input) {
  // Some inputs have a number, a text or a list in place of `args`, or are no object at all; those
  // must reach the check unchanged, as there is nowhere to put the pads. An empty `args` object
  // does get them.
  if (check != "route_pair" || !input["args"].is_object()) return input;
  // A copy is changed because the caller passes the same input to the other checks too.
  Json pair = input;
  pair.member("args").set("from", json("{'pos': 'U1.3', 'neg': 'U1.4'}"));
  pair.member("args").set("to", json("{'pos': 'C1.1', 'neg': 'C1.2'}"));
  return pair;
}

// What is wrong in a board or its companions must never crash a check or keep it busy.
TEST(engine_run, AnswersAnyInput) {
  const Json sane = json(kEverything);
  // The first part of each entry describes the input and appears in the failure message, which is
  // the quickest way to tell which of the many combinations failed.
  std::vector<std::pair<std::string, Json>> inputs{{"sane", sane}, {"null", Json()}, {"a list", json("[1]")}};
  const double nan = std::numeric_limits<double>::quiet_NaN();
  // Zero tests divisions and -1 negative sizes. 1e308 is finite, but its square overflows to
  // infinity. 1e9 makes a loop or grid sized by it very long unless bounded. A NaN compares false
  // with everything, so it slips through a range test such as `x < 0`. The largest 64-bit integer
  // becomes 2^63 as a double and no longer fits when converted back. The text and the null replace
  // the number by another kind.
  for (const Json& number : {Json(0), Json(-1), Json(1e308), Json(-1e308), Json(1e9), Json(nan),
                             Json(std::numeric_limits<std::int64_t>::max()), Json("x"), Json()}) {
    inputs.emplace_back("every number is " + json_text(number),
                        with_leaves(sane, [&](const Json& leaf) { return leaf.is_number() ? number : leaf; }));
  }
  // Names, nets and layers are texts, so this tests the places where a check reads one and finds a
  // number.
  inputs.emplace_back("every text is a number",
                      with_leaves(sane, [](const Json& leaf) { return leaf.is_text() ? Json(7) : leaf; }));
  // Replaces one top-level member at a time and leaves the others sound, so a check gets past its
  // first tests before it meets the damage. The list holds items of mixed kinds, for code that
  // expects objects in it. With 14 members and 4 replacements this adds 56 inputs; with the 3
  // plain ones, the 9 numbers and the texts, each name runs on 69.
  for (const auto& [member, value] : sane.members()) {
    for (const Json& wrong : {Json(7), Json("x"), Json::array({Json(), 7, "x", Json::array()}), Json::object()}) {
      Json input = sane;
      input.set(member, wrong);
      inputs.emplace_back(member + " is " + json_text(wrong), input);
    }
  }
  for (const std::string& name : all_names()) {
    for (const auto& [what, input] : inputs) {
      const Json answer = run(name, input_for(name, input));
      // Success or refusal are both fine here; what matters is that an answer comes back with a
      // boolean `success`. An exception or an endless loop shows up as a failed or hanging test
      // and not in these assertions.
      ASSERT_TRUE(answer["success"].is_bool()) << name << ", " << what;
      ASSERT_EQ(answer["engine"].as_text(), kEngineStamp) << name << ", " << what;
    }
  }
}

TEST(report_utc_date, PadsEveryField) {
  // The day, hour, minute and second are below ten here, so a lost leading zero would show in each
  // of them.
  EXPECT_EQ(report_utc_date(kTestTime), "2026-11-02T09:05:03Z");
  // A time before the epoch is held at the epoch and doesn't run back into the year before.
  EXPECT_EQ(report_utc_date(std::chrono::sys_seconds(std::chrono::seconds(-5))), "1970-01-01T00:00:00Z");
}

}  // namespace eda
