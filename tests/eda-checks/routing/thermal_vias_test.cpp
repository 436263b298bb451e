/*
 * Checks the thermal_vias tool, which lays a centred grid of vias into a part's pad and leaves out
 * those that would touch foreign copper or holes. thermal_input() builds a part with one small
 * signal pad and the large pad EP, and each table row varies the arguments, the pad or its
 * surroundings. The answer is read from the arguments prepared for the next call, under "apply",
 * so the test covers what would really be placed. A second table checks where the size of the vias
 * comes from.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// The pad U3.EP of net GND at (10, 10), `size` mm square. `args`, `pad` and `board` are further members; the last of
/// equal ones counts.
Json thermal_input(const std::string& args, const std::string& size, const std::string& pad = "",
                   const std::string& board = "") {
  // 'u3' in lower case must find part U3. `pad` goes inside the pad's own braces, behind its
  // sizes, so a row can also replace 'sizeX' alone.
  return json("{'args': {'ref': 'u3'" + args + "}, 'board': {'pads': [" +
              "{'ref': 'U3', 'name': '1', 'net': 'A', 'x': 7, 'y': 10, 'sizeX': 0.3, 'sizeY': 1, 'layer': 'F.Cu'},"
              "{'ref': 'U3', 'name': 'EP', 'net': 'GND', 'x': 10, 'y': 10, 'layer': 'F.Cu', 'sizeX': " +
              size + ", 'sizeY': " + size + pad + "}]" + board + "}}");
}

struct ThermalCase {
  const char* name;
  std::string args, size, pad, board;
  const char* result;  // the points, or the error code
};

// Three columns and rows 1.1 mm apart, centred on (10, 10), listed column by column.
const char* const kNine = "8.9 8.9, 8.9 10.0, 8.9 11.1, 10.0 8.9, 10.0 10.0, 10.0 11.1, 11.1 8.9, 11.1 10.0, 11.1 11.1";
const char* const kWithoutTheMiddle =
    "8.9 8.9, 8.9 10.0, 8.9 11.1, 10.0 8.9, 10.0 11.1, 11.1 8.9, 11.1 10.0, 11.1 11.1";

// Three vias in a row need 2.2 + 0.6 = 2.8 mm. A 3 mm pad would keep just 0.1 mm at each edge and
// gets two, a 4 mm pad gets three. Turning the pad by 45 degrees moves the offset (-0.55, -0.55)
// to (0, -0.778). On the round pad the grid's corners lie 2.12 mm from the centre, outside the
// radius of 2. The long pad is only 0.4 mm wide, so the via 2 mm beside it must not count as its
// own, although that is within half its length.
const ThermalCase kThermal[] = {
    {"two by two", "", "3", "", "", "9.45 9.45, 9.45 10.55, 10.55 9.45, 10.55 10.55"},
    {"one more where it fits", "", "4", "", "", kNine},
    {"turned with the pad", ", 'pad': 'ep'", "3", ", 'rotation': 45", "",
     "10.0 9.222, 9.222 10.0, 10.778 10.0, 10.0 10.778"},
    {"a round pad has no corners", ", 'pitchMm': 1.5", "4", ", 'shape': 'round'", "",
     "8.5 10.0, 10.0 8.5, 10.0 10.0, 10.0 11.5, 11.5 10.0"},
    {"too small a pad", "", "0.7", "", "", "pad_too_small"},
    {"clear of a via in the middle", "", "4", "", ", 'vias': [{'position': {'x': 10, 'y': 10}, 'size': 1.2}]",
     kWithoutTheMiddle},
    {"clear of another net's track below", "", "3", "",
     ", 'tracks': [{'net': 'A', 'layer': 'B.Cu', 'width': 0.2, 'start': {'x': 9.4, 'y': 0}, 'end': {'x': 9.4, 'y': "
     "20}}]",
     "10.55 9.45, 10.55 10.55"},
    {"clear of the pad's own hole", ", 'pitchMm': 1.1", "4", ", 'drill': 1", "", kWithoutTheMiddle},
    {"which may not be in its middle", ", 'pitchMm': 1.1", "4", ", 'drill': 1, 'holeAt': [11.1, 10]", "",
     "8.9 8.9, 8.9 10.0, 8.9 11.1, 10.0 8.9, 10.0 10.0, 10.0 11.1, 11.1 8.9, 11.1 11.1"},
    {"copper everywhere below", "", "3", "",
     ", 'tracks': [{'net': 'A', 'layer': 'B.Cu', 'width': 3, 'start': {'x': 10, 'y': 0}, 'end': {'x': 10, 'y': 20}}]",
     "no_room"},
    {"a via in the middle, and copper below the rest", "", "4", "",
     ", 'vias': [{'position': {'x': 10, 'y': 10}, 'size': 0.6}], 'tracks': [{'net': 'A', 'layer': 'B.Cu', 'width': 1, "
     "'start': {'x': 8.9, 'y': 0}, 'end': {'x': 8.9, 'y': 20}}, {'net': 'A', 'layer': 'B.Cu', 'width': 1, 'start': "
     "{'x': 11.1, 'y': 0}, 'end': {'x': 11.1, 'y': 20}}, {'net': 'A', 'layer': 'B.Cu', 'width': 0.2, 'start': {'x': "
     "10, 'y': 0}, 'end': {'x': 10, 'y': 20}}]",
     "already_has_vias"},
    {"vias everywhere", "", "1", "", ", 'vias': [{'position': {'x': 10, 'y': 10}, 'size': 0.6}]", "already_has_vias"},
    {"holes that would meet", ", 'pitchMm': 0.45", "3", "", "", "bad_args"},
    {"no pitch", ", 'pitchMm': '-1'", "3", "", "", "bad_args"},
    {"more vias than anyone drills", ", 'pitchMm': 0.5", "3000", "", "", "bad_args"},
    {"vias out of the pad", ", 'insetMm': -1", "3", "", "", "bad_args"},
    {"a long pad that has none, but a via beside it", "", "6", ", 'sizeX': 0.4",
     ", 'vias': [{'position': {'x': 12, 'y': 10}, 'size': 0.6}]", "pad_too_small"},
    {"no copper round the hole", ", 'size': '0.3'", "3", "", "", "bad_args"},
    {"a pad without a net", "", "3", ", 'net': ''", "", "pad_has_no_net"},
    {"no such pad", ", 'pad': 'X'", "3", "", "", "no_such_pad"},
    {"no such part", ", 'ref': 'U4'", "3", "", "", "part_not_found"},
};

TEST(thermal_vias, FillThePadWhereTheyShortNothing) {
  for (const ThermalCase& c : kThermal) {
    const Json answer = run("thermal_vias", thermal_input(c.args, c.size, c.pad, c.board));
    std::vector<std::string> points;
    // Every planned via must carry the pad's net, or it would short the pad to something else.
    for (const Json& via : answer["apply"]["args"]["vias"].items()) {
      points.push_back(json_text(via["x"]) + " " + json_text(via["y"]));
      EXPECT_EQ(via["net"].as_text(), "GND") << c.name;
    }
    // The error code is compared only when there are no vias.
    EXPECT_EQ(points.empty() ? answer["errorCode"].as_text() : join(points, ", "), c.result) << c.name;
    // A pad that already has its vias is a success with nothing left to do, unlike one where
    // copper blocks every place.
    EXPECT_EQ(answer["success"].is_true(), !points.empty() || answer["errorCode"].as_text() == "already_has_vias");
  }
}

struct ViaSizeCase {
  const char* args;
  const char* rules;
  const char* via;
};

// Sizes may come as text, even with a blank in front. Size and drill are settled separately: with
// a size alone, the drill stays at 0.3. In the last row the caller's drill of 0.25 beats the
// rule's 0.2, while the size of 0.5 still comes from the rule, and `from` names the rule.
const ViaSizeCase kSizes[] = {
    {"", "[]", R"({"sizeMm":0.6,"drillMm":0.3,"from":"default 0.6/0.3"})"},
    {", 'size': ' 0.5'", "[]", R"({"sizeMm":0.5,"drillMm":0.3,"from":"size/drill"})"},
    {", 'size': '0.45'", "[]", R"({"sizeMm":0.45,"drillMm":0.3,"from":"size/drill"})"},
    {", 'drill': 0.25", "[{'kind': 'via', 'sizeMm': 0.5, 'drillMm': 0.2}]",
     R"({"sizeMm":0.5,"drillMm":0.25,"from":"the board's via rule"})"},
};

TEST(thermal_vias, TakeTheirSizeFromTheCallerThenTheRules) {
  for (const ViaSizeCase& c : kSizes) {
    Json input = thermal_input(c.args, "3");
    input.set("rules", json(c.rules));
    EXPECT_EQ(json_text(run("thermal_vias", input)["planned"]["via"]), c.via) << c.args;
  }
}

}  // namespace
}  // namespace eda
