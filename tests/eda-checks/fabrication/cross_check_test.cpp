/*
 * Runs the cross_check tool on small schematics and boards and checks which differences it reports
 * in nets, values, footprints, missing parts and wiring. Fragments of JSON are filled into a
 * template, and members of the answer are compared with what is expected. Many cases expect
 * silence, so an empty list matters as much as a finding.
 */
#include "tests/eda-checks/input.h"

namespace eda {

// The pads are the same in each case: pad 1 of both parts on net A, pad 2 on B, pad 3 on none.
// Nets are compared by the pads they join, so DATA and CLOCK pass for A and B.
TEST(cross_check, FindsWhatTheSchematicMeansOtherwise) {
  // U1 and U2 share a bus. The nets' names on the board are its own business.
  const struct {
    // The text in u2 extends U2's sheet part and so starts with a comma; differences holds the
    // lists for values, footprints and nets, in that order.
    const char *name, *u2, *nets, *differences;
  } kCases[] = {
      {"the same under other names", "", "{'DATA': ['U1.1', 'U2.1'], 'CLOCK': ['U1.2', 'U2.2'], 'NC': ['U2.3']}",
       "[] [] []"},
      {"exchanged at one end", "", "{'A': ['U1.1', 'U2.2'], 'B': ['U1.2', 'U2.1']}",
       "[] [] [{pad:U2.1,schematic:B,board:A},{pad:U2.2,schematic:A,board:B}]"},
      {"a net that the board lacks", "", "{'A': ['U1.1', 'U2.1'], 'B': ['U1.2', 'U2.2'], 'C': ['U1.3', 'U2.3']}",
       "[] [] [{pad:U1.3,schematic:C,board:},{pad:U2.3,schematic:C,board:}]"},
      {"one that only the board has", "", "{'A': ['U1.1', 'U2.1']}",
       "[] [] [{pad:U1.2,schematic:,board:B},{pad:U2.2,schematic:,board:B}]"},
      {"two in one", "", "{'A': ['U1.1', 'U2.1', 'U1.2', 'U2.2']}",
       "[] [] [{pad:U1.2,schematic:A,board:B},{pad:U2.2,schematic:A,board:B}]"},
      {"a supply pin without a symbol",
       ", 'pins': [{'number': '2', 'name': 'B', 'electrical': 7}, {'number': '1', 'name': 'A', 'electrical': 4}]",
       "{'B': ['U1.2']}", "[] [] [{pad:U1.1,schematic:,board:A},{pad:U2.1,schematic:,board:A}]"},
      {"another part", ", 'value': '1k', 'package': 'QFN'", "{'A': ['U1.1', 'U2.1'], 'B': ['U1.2', 'U2.2']}",
       "[{ref:U2,schematic:1k,board:10k}] [{ref:U2,schematic:QFN,board:SO8}] []"},
  };
  // In the case with pins no sheet net holds U2.1 or U2.2, yet only U2.1 is reported: pin 2 has
  // electrical 7. The pins are listed 2 before 1, so they are found by number.
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    std::string pads;
    for (const char* ref : {"U1", "U2"})
      pads += fill(
          "{'ref': '{}', 'name': '1', 'net': 'A'}, {'ref': '{}', 'name': '2', 'net': 'B'},"
          "{'ref': '{}', 'name': '3'},",
          {ref, ref, ref});
    const Json answer =
        run("cross_check",
            json(fill("{'sheetParts': [{'designator': 'U1'}, {'designator': 'U2'{}}], 'netlist': {'nets': {}},"
                      "'board': {'components': [{'ref': 'U1'}, {'ref': 'U2', 'value': '10k', 'pattern': 'SO8'}],"
                      "'pads': [{}]}}",
                      {c.u2, c.nets, pads.substr(0, pads.size() - 1)})));
    EXPECT_EQ(fill("{} {} {}", {plain(answer["valuesDiffer"]), plain(answer["footprintsDiffer"]),
                                plain(answer["joinedDifferently"])}),
              c.differences);
  }
}

// Sharing a net with R2's pad or with a track keeps R1 off the list; two nets of one pad each
// don't. Also left out are parts that aren't bought, have no pins, or have pins of one name only.
// Without a sheet part, two open pads are enough to be named, but a single one isn't.
TEST(cross_check, FindsPartsThatNoNetJoinsToAnything) {
  const char *two_pins = "{'designator': 'R1', 'pins': [{'number': '1', 'name': 'A'}, {'number': '2', 'name': 'B'}]}",
             *open = "{'ref': 'R1'}, {'ref': 'R1'}", *stubs = "{'ref': 'R1', 'net': 'A'}, {'ref': 'R1', 'net': 'B'}";
  const struct {
    const char *name, *sheet_parts, *component, *pads, *unwired, *tracks = "";
  } kCases[] = {
      {"all open", two_pins, "", open, "[R1]"},
      {"one end wired", two_pins, "", "{'ref': 'R1', 'net': 'A'}, {'ref': 'R1'}, {'ref': 'R2', 'net': 'A'}", "[]"},
      {"wires that end in nothing", two_pins, "", stubs, "[R1]"},
      {"a drawn antenna", two_pins, "", stubs, "[]", "{'net': 'A', 'layer': 'F.Cu'}"},
      {"not fitted, or copper of the board itself", two_pins, ", 'bought': false", open, "[]"},
      {"a spacer, which has no pins", "{'designator': 'R1', 'pins': []}", "", open, "[]"},
      {"a screw's nut", "{'designator': 'R1', 'pins': [{'number': '1', 'name': 'A'}, {'number': '2', 'name': 'A'}]}",
       "", open, "[]"},
      {"without sheets, by its pads", "", "", open, "[R1]"},
      {"a single pad", "", "", "{'ref': 'R1'}", "[]"},
  };
  for (const auto& c : kCases) {
    const Json answer = run("cross_check", json(fill("{'sheetParts': [{}], 'board': {'components': [{'ref': 'R1'{}}], "
                                                     "'pads': [{}], 'tracks': [{}]}}",
                                                     {c.sheet_parts, c.component, c.pads, c.tracks})));
    EXPECT_EQ(plain(answer["unwiredParts"]), c.unwired) << c.name;
  }
  // Two open pads and no sheet part, yet HS1 isn't named as R1 is above.
  const Json heat_sink =
      json("{'sheetParts': [], 'board': {'components': [{'ref': 'HS1'}], 'pads': [{'ref': 'HS1'}, {'ref': 'HS1'}]}}");
  EXPECT_EQ(plain(run("cross_check", heat_sink)["unwiredParts"]), "[]");
}

TEST(cross_check, ABoardMayKeepAValueWithoutWhatASheetAdds) {
  // An empty sheet value agrees with the board's 10k, but 0 is a value of its own. A rating that
  // only the sheet gives is overlooked, while 16V against 50V isn't. Notation is evened out, so
  // 4.7k is 4k7, but case is kept for 1m and 1M. The pair 11k and 1k rules out matching by a part
  // of the text.
  const struct {
    const char *sheet, *board;
    bool agree;
  } kCases[] = {{"100n 50V", "100n", true}, {"100nF", "100n", true},     {"4.7k", "4k7", true},
                {"0.1uF", "100n", true},    {"1u 16V", "1u 50V", false}, {"LIB_BAT54", "BAT54", true},
                {"", "10k", true},          {"10", "10k", false},        {"11k", "1k", false},
                {"1m", "1M", false},        {"0", "10k", false}};
  for (const auto& [sheet, board, agree] : kCases) {
    const Json answer = run("cross_check", json(fill("{'sheetParts': [{'designator': 'R1', 'value': '{}'}], 'board': "
                                                     "{'components': [{'ref': 'R1', 'value': '{}'}]}}",
                                                     {sheet, board})));
    EXPECT_EQ(answer["valuesDiffer"].empty(), agree) << sheet << " and " << board;
  }
}

TEST(cross_check, ComparesSheetAndBoard) {
  const auto check = [](std::string_view parts, std::string_view board) {
    return run("cross_check", json(fill("{'sheetParts': [{}], 'board': {'components': [{}]}}", {parts, board})));
  };
  // Refs match whatever their case, so r1 is R1. X1 of kind 2 is counted but not reported missing,
  // and the component with an empty ref isn't counted.
  const Json answer =
      check("{'designator': 'R1'}, {'designator': 'R2'}, {'designator': 'U1'}, {'designator': 'X1', 'kind': 2}",
            "{'ref': 'r1'}, {'ref': 'U1'}, {'ref': 'H10'}, {'ref': 'H2'}, {'ref': ''}");
  EXPECT_EQ(answer["schematicComponents"], Json(4));
  EXPECT_EQ(answer["boardComponents"], Json(4));
  EXPECT_EQ(answer["matched"], Json(2));
  EXPECT_EQ(plain(answer["onSheetNotOnBoard"]), "[R2]");
  // Sorted by number, so H2 comes before H10.
  EXPECT_EQ(plain(answer["onBoardNotOnSheet"]), "[H2,H10]");
  EXPECT_EQ(run("cross_check", json("{}"))["error"].as_text(), "pass the sheets' parts as sheetParts");
  EXPECT_EQ(run("cross_check", json("{'sheetParts': []}"))["errorCode"].as_text(), "bad_args");
}

}  // namespace eda
