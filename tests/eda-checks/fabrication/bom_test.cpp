/*
 * Checks how sheet parts become a bill of materials: which parts share a line, which are fitted,
 * bought and placed, what is doubtful, and what the order files contain. Most tests write parts as
 * loose JSON, send them through bom() to the "bom" tool and compare its lines, checks or files.
 * Others call bom_records, mark_components, parts_of_copies and bill_of_materials directly, where
 * the records themselves matter. bill_faults then shows which checks reach the user as faults.
 * Inputs are built anew for each case, so no case depends on another.
 */
#include "eda-checks/fabrication/board_faults.h"
#include "eda-checks/fabrication/bom_records.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

// The text in parts becomes the content of the sheetParts list. The text in more lands behind args
// in the outer object, so it has to begin with a comma, as in ", 'board': {...}".
Json bom(std::string_view parts, std::string_view args = "{}", std::string_view more = "") {
  return run("bom", json(fill("{'sheetParts': [{}], 'args': {}{}}", {parts, args, more})));
}

/// A part with an MPN.
std::string part(std::string_view designator, std::string_view mpn, std::string_view more = "") {
  // The result ends with a comma, so another part without one must follow it in the list. The text
  // in more stands beside params, not inside it, and needs a leading comma.
  return fill("{'designator': '{}', 'params': {'MPN': '{}', 'Manufacturer': 'Acme'}{}},", {designator, mpn, more});
}

// Writes the designators of the lines one after another, as in "[R1,R2][R3]", so one string shows
// both the grouping and the order of the lines.
std::string lines(const Json& answer) {
  std::string text;
  for (const Json& line : answer["lines"].items()) text += plain(line["designators"]);
  return text;
}

// Files are found by position: 0 is the full bill, 1 the assembly list, 2 the placements, and the
// shops' order lists follow. A file inserted between them would shift what the tests read.
std::string file(const Json& answer, std::size_t i) { return answer["files"][i]["text"].as_text(); }

// The name is read as a sentence that may go on from the entry above ("but not to", "nor where",
// "unless"), so moving an entry can make its name misleading.
struct LineCase {
  const char* name;
  const char* parts;
  const char* lines;
};

// Order inside a line is by number, so R2 comes before R10. Letter case is ignored in 10k and 10K
// but not in 1m and 1M, which are different amounts. 100nF, 0.1uF and 100n are one amount. The
// pads of J2 lie 0, 2.55 and 5.08 mm from its first pad and those of J1 0, 2.54 and 5.08 mm, so a
// deviation of 0.01 mm doesn't split a line.
const LineCase kLines[] = {
    {"one part number, whatever its case",
     "{'designator': 'R10', 'params': {'MPN': 'ab'}}, {'designator': 'R2', 'params': [{'name': 'mpn', 'value': 'AB'}]}",
     "[R2,R10]"},
    {"another maker is another line",
     "{'designator': 'R1', 'params': {'MPN': 'A', 'Mfr': 'X'}}, {'designator': 'R2', 'params': {'MPN': 'A'}}",
     "[R1][R2]"},
    {"by value and footprint without a number",
     "{'designator': 'R1', 'value': '10k', 'footprint': 'S'}, {'designator': 'R2', 'comment': '', 'value': '10K', "
     "'pattern': 'S'}, {'designator': 'R3', 'value': '10k', 'footprint': 'L'}, {'designator': 'R4', 'value': '1k', "
     "'footprint': 'S'}",
     "[R1,R2][R3][R4]"},
    {"formulas are no part numbers",
     "{'designator': 'R1', 'params': {'MPN': '=X', 'Part Number': ' A '}}, {'designator': 'R2', 'params': {'MPN': "
     "'A'}}",
     "[R1,R2]"},
    {"names of attributes as others write them",
     "{'designator': 'R1', 'params': {'MANUFACTURER_PART_NUMBER': 'A', 'MOUSER_PART_NUMBER': 'M'}}, {'designator': "
     "'R2', 'params': {'Mfr. Part-Number': 'A', 'DIGI-KEY_PART_NUMBER_1': 'D'}}",
     "[R1,R2]"},
    {"gates of one chip, and parts without a number yet",
     "{'designator': 'u1'}, {'designator': 'U1'}, {'designator': 'R?'}, {'designator': ''}, {}", "[u1]"},
    {"a shop number is lent within a product",
     "{'designator': 'C1', 'value': '10uF', 'product': 'C', 'params': {'LCSC': 'C1'}}, {'designator': 'C2', 'value': "
     "'10uF', 'product': 'C', 'params': {'Mouser': 'M1'}}, {'designator': 'C3', 'value': '10uF', 'product': 'C'}",
     "[C1,C2,C3]"},
    {"but not to a test pad, which isn't bought",
     "{'designator': 'TP1', 'value': 'PAD', 'product': 'TP'}, {'designator': 'TP2', 'value': 'PAD', 'product': 'TP'}, "
     "{'designator': 'TP3', 'value': 'PAD', 'product': 'TP', 'params': {'LCSC': 'C1'}}",
     "[TP1,TP2][TP3]"},
    {"nor where the product has two",
     "{'designator': 'C1', 'value': '10uF', 'product': 'C', 'params': {'LCSC': 'C1'}}, {'designator': 'C2', 'value': "
     "'10uF', 'product': 'C', 'params': {'LCSC': 'C2'}}, {'designator': 'C3', 'value': '10uF', 'product': 'C'}, "
     "{'designator': 'C4', 'value': '10uF', 'product': 'C'}",
     "[C1][C2][C3,C4]"},
    {"nor one that is for another value",
     "{'designator': 'R1', 'value': '47k', 'product': 'R', 'params': {'LCSC': 'C1'}, 'numbersGivenFor': {'value': "
     "'10k'}}, {'designator': 'R2', 'value': '47k', 'product': 'R'}, {'designator': 'R3', 'value': '47k', 'product': "
     "'R'}",
     "[R1][R2,R3]"},
    {"nor where nobody knows the product",
     "{'designator': 'R1', 'value': '10k', 'params': {'LCSC': 'C1'}}, {'designator': 'R2', 'value': '10k'}, "
     "{'designator': 'R3', 'value': '10k'}",
     "[R1][R2,R3]"},
    {"a thermistor is no resistor, whoever has a number",
     "{'designator': 'R1', 'value': '10k', 'product': 'R0603', 'params': {'LCSC': 'C1'}}, {'designator': 'R2', "
     "'value': '10k', 'product': 'NTC0603'}, {'designator': 'R3', 'value': '22k', 'product': 'R0603'}, {'designator': "
     "'R4', 'value': '22k', 'product': 'NTC0603'}",
     "[R1][R2][R3][R4]"},
    {"a rating is as much as a value, wherever it stands",
     "{'designator': 'R1', 'value': '1k', 'product': 'R', 'params': {'LCSC': 'C1', 'TOLERANCE': '1%'}}, "
     "{'designator': 'R2', 'value': '1k', 'product': 'R', 'params': {'Tolerance': '1'}}, "
     "{'designator': 'R3', 'value': '1k', 'product': 'R', 'params': {'TOLERANCE': '0.1%'}}",
     "[R1,R2][R3]"},
    {"also before there is a number",
     "{'designator': 'C1', 'value': '1uF', 'product': 'C', 'params': {'VOLTAGE': '16V'}}, {'designator': 'C2', "
     "'value': '1uF', 'product': 'C', 'params': {'VOLTAGE': '50V'}}",
     "[C1][C2]"},
    {"which may be written in several ways",
     "{'designator': 'C1', 'value': '1uF', 'product': 'C', 'params': {'LCSC': 'C1', 'VOLTAGE': '50V', 'TOL': '±10%'}}, "
     "{'designator': 'C2', 'value': '1uF', 'product': 'C', 'params': {'VOLTAGE': '50 V', 'TOL': '10%'}}",
     "[C1,C2]"},
    {"under whatever name",
     "{'designator': 'C1', 'value': '1uF', 'product': 'C', 'params': {'LCSC': 'C1', 'RATING': '10V'}}, {'designator': "
     "'C2', 'value': '1uF', 'product': 'C', 'params': {'RATING': '50V'}}, {'designator': 'C3', 'value': '1uF', "
     "'product': 'C', 'params': {'RATING': '10V', 'TYPE': 'Y5V'}}, {'designator': 'C4', 'value': '1uF', 'product': "
     "'C', 'params': {'RATING': '10V', 'NOTE': 'near U1'}}",
     "[C1,C4][C2][C3]"},
    {"one whose COMMENT says another value may have the number of that one",
     "{'designator': 'R1', 'value': '10k', 'product': 'R', 'params': {'LCSC': 'C2', 'COMMENT': '1k'}}, "
     "{'designator': 'R2', 'value': '10k', 'product': 'R'}, {'designator': 'R3', 'value': '22k', 'product': 'R', "
     "'params': {'LCSC': 'C3', 'COMMENT': '22 kOhm'}}, {'designator': 'R4', 'value': '22k', 'product': 'R'}",
     "[R1][R2][R3,R4]"},
    {"nor is its namesake of another library",
     "{'designator': 'Q1', 'value': '1A', 'product': 'Q', 'library': 'npn'}, {'designator': 'Q2', 'value': '1A', "
     "'product': 'Q', 'library': 'pnp'}",
     "[Q1][Q2]"},
    {"before there is a number, a part of which only the board is known goes with its equals",
     "{'designator': 'R1', 'value': '1k', 'product': 'R'}, {'designator': 'R2', 'value': '1k'}, {'designator': 'R3', "
     "'value': '1k', 'product': 'NTC'}, {'designator': 'R4', 'value': '1k', 'product': 'R'}",
     "[R1,R2,R4][R3]"},
    {"unless both are bought by one number",
     "{'designator': 'R1', 'value': '10k', 'product': 'R-EU', 'params': {'LCSC': 'C1'}}, {'designator': 'R2', 'value': "
     "'10k', 'product': 'R-US', 'params': {'LCSC': 'C1'}}, {'designator': 'R3', 'value': '10k', 'product': 'R-US'}",
     "[R1,R2,R3]"},
    {"a test pad waits for no number with a pin that is bought",
     "{'designator': 'J1', 'value': 'PIN', 'product': 'J'}, {'designator': 'TP1', 'value': 'PIN', 'product': 'J'}",
     "[J1][TP1]"},
    {"three pins in a row, one of them in the middle",
     "{'designator': 'J1', 'value': 'X', 'footprint': 'H', 'pads': [[0, 0], [2.54, 0], [5.08, 0]]}, {'designator': "
     "'J2', 'value': 'X', 'footprint': 'H', 'pads': [[10.16, 0.1], [12.71, 0.1], [15.24, 0.1]]}",
     "[J1,J2]"},
    {"with one part number, a shop number may be missing",
     "{'designator': 'C1', 'params': {'MPN': 'A'}}, {'designator': 'C2', 'params': {'MPN': 'A', 'LCSC': 'C2'}}, "
     "{'designator': 'C3', 'params': {'MPN': 'A', 'LCSC': 'C3'}}",
     "[C1,C2][C3]"},
    {"one amount, written in three ways",
     "{'designator': 'C1', 'value': '100nF', 'params': {'MPN': 'A'}}, {'designator': 'C2', 'value': '0.1uF', 'params': "
     "{'MPN': 'A'}}, {'designator': 'C3', 'value': '100n', 'params': {'MPN': 'A'}}",
     "[C1,C2,C3]"},
    {"and bought by a shop's number, if it is one",
     "{'designator': 'C1', 'value': '100nF', 'params': {'LCSC': 'C1'}}, {'designator': 'C2', 'value': '0.1uF', "
     "'params': {'LCSC': 'C1'}}, {'designator': 'C3', 'value': '0.1uF', 'params': {'LCSC': 'C3'}}",
     "[C1,C2][C3]"},
    {"one number for two values is a mistake, not one part",
     "{'designator': 'L1', 'value': '10uH', 'params': {'MPN': 'A'}}, {'designator': 'L2', 'value': '15nH', 'params': "
     "{'MPN': 'A'}}",
     "[L1][L2]"},
    {"nor is one part what says no amount: it may have the others' number by mistake",
     "{'designator': 'L1', 'value': '3.9nH', 'params': {'MPN': 'A'}}, {'designator': 'L7', 'value': 'COIL', 'params': "
     "{'MPN': 'A'}}, {'designator': 'U1', 'value': '3.3V', 'params': {'MPN': 'B'}}, {'designator': 'U2', 'value': "
     "'REG', 'params': {'MPN': 'B'}}",
     "[L1][L7][U1,U2]"},
    {"milliohms and megohms", "{'designator': 'R1', 'value': '1m'}, {'designator': 'R2', 'value': '1M'}", "[R1][R2]"},
    {"without value and number, only with their own kind",
     "{'designator': 'D1', 'footprint': 'S'}, {'designator': 'Q1', 'footprint': 'S'}, {'designator': 'D2', "
     "'footprint': 'S'}",
     "[D1,D2][Q1]"},
    {"what is not fitted or no part",
     "{'designator': 'R1', 'dnp': true}, {'designator': 'R2', 'params': {'DNP': 'Yes'}}, {'designator': 'R3', "
     "'params': {'fitted': 'FALSE'}}, {'designator': 'X1', 'kind': 2, 'inBom': true}, {'designator': 'X2', 'inBom': "
     "false}, {'designator': 'R4', 'params': {'DNP': 'No'}, 'inBom': 'false', 'kind': 3}",
     "[R4]"},
};

TEST(bom, GroupsPartsIntoLines) {
  for (const LineCase& c : kLines) {
    // The cases share one assertion, so the trace is what tells which of them failed.
    SCOPED_TRACE(c.name);
    EXPECT_EQ(lines(bom(c.parts)), c.lines);
  }
}

TEST(bom, KnowsWhichPartsAreFitted) {
  // An explicit 'DNP': 'no' wins over 'DNF': 'yes' and over N.C. in the value. The formula '=DNP'
  // says nothing, so the next attribute decides. N.C. leaves out R1 but not S1 or K1, where it can
  // describe a contact, while DNP in the value leaves out K1 too. The letters count as a mark only
  // where they don't belong to a longer name, as they do in NC7SZ04 or 2N.C5.
  const struct {
    const char *name, *value, *attributes;
    bool fitted;
  } kCases[] = {
      {"R1", "", "", true},
      {"R1", "", "'DNP': 'X'", false},
      {"R1", "", "'dnp': ' Yes '", false},
      {"R1", "", "'DNP': 'no'", true},
      {"R1", "", "'DNP': '=DNP', 'Do Not Fit': '1'", false},
      {"R1", "", "'DO NOT POPULATE': 'true'", false},
      {"R1", "", "'DNF': 'dnp'", false},
      {"R1", "", "'DNP': 'no', 'DNF': 'yes'", true},
      {"R1", "", "'Fitted': 'FALSE'", false},
      {"R1", "", "'Fitted': '0'", false},
      {"R1", "", "'POPULATE': 'no'", false},
      {"R1", "", "'Populated': 'yes'", true},
      {"R1", "", "'DNI': 'on'", false},
      {"R1", "", "'Fitted': 'Not Fitted'", false},
      {"R1", "", "'BOM': 'no'", false},
      {"R1", "", "'ASSEMBLE': 'no'", true},  // which is only told
      {"R1", "N.C.", "", false},
      {"R1", "nc", "", false},
      {"R1", "820pF(N.C.)", "", false},
      {"R1", "820pF(N.C.)", "'DNP': 'no'", true},
      {"R1", "4k7 1% NC", "", false},
      {"S1", "N.C.", "", true},
      {"K1", "SPST N.C.", "", true},
      {"K1", "10k DNP", "", false},
      {"R1", "NOT FITTED", "", false},
      {"R1", "10k Do Not Populate", "", false},
      {"R1", "do not place", "", false},
      {"R1", "unpopulated", "", false},
      {"R1", "no stuff", "", false},
      {"R1", "10kDNP", "", false},
      {"C1", "4.7uF 16V [DNP]", "", false},
      {"R1", "NP", "", false},
      {"R1", "10k", "'NOPOP': '1'", false},
      {"C1", "1uF NP0", "", true},
      {"U1", "OPT3001DNP", "", true},  // the letters of its package
      {"R1", "NC7SZ04", "", true},
      {"R1", "2N.C5", "", true},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(bom(fill("{'designator': '{}', 'value': '{}', 'params': {{}}}",
                       {c.name, c.value, c.attributes}))["fittedParts"],
              Json(c.fitted ? 1 : 0))
        << c.name << " " << c.value << " " << c.attributes;
}

TEST(bom, TellsWhatMayMeanThatAPartIsNotFitted) {
  // The flag says whether the attribute must be told as unclear. That is so where a name or text
  // hints at leaving the part out but doesn't settle it, as 'on lite' does. Plain answers such as
  // 'DNP': 'no' aren't told, nor are names that merely resemble a mark, such as POPULARITY.
  const std::pair<const char*, bool> kCases[] = {
      {"'ASSEMBLE': 'no'", true},
      {"'DNP_LITE': 'yes'", true},
      {"'DNP': 'on lite'", true},
      {"'Hand soldered': 'yes'", true},
      {"'CONFIG': 'DNP'", true},
      {"'NC': '1'", true},
      {"'NOFIT': 'yes'", true},
      {"'FIT': 'no'", true},
      {"'OMIT': 'yes'", true},
      {"'HANDSOLDER': 'yes'", true},
      {"'SOLDER_BY_HAND': 'yes'", true},
      {"'ASSEMBLY': 'manual'", true},
      {"'EXCLUDE_FROM_PNP': 'yes'", true},
      {"'VALUE': 'NF'", true},
      {"'VALUE': '-'", true},
      {"'DNP': 'no', 'Populate': 'yes', 'BOM': 'yes'", false},
      {"'EXCLUDE_FROM_SIM': 'yes', 'ROHS': 'no', 'POPULARITY': '0', 'PLACEMENT': 'top'", false},
      {"'ASSEMBLE': 'no', 'DNP': 'yes'", false},  // it is left out already
  };
  for (const auto& [params, told] : kCases) {
    const Json checks = bom(fill("{'designator': 'R1', 'params': {{}}}", {params}))["checks"];
    EXPECT_EQ(checks["unclearMarks"].size(), told ? 1u : 0u) << params;
    // The mark has to come out as a fault too, and as the only one: R1 has neither value nor order
    // number here, and that alone must add no fault.
    EXPECT_EQ(bill_faults(checks).size(), told ? 1u : 0u) << params;
  }
}

TEST(bom, TellsWhomOnlyTheBoardLeavesOut) {
  // In bought_lcsc, "none" means that the bill has no line, while "" means a line without a shop
  // number. The attribute in told is the one that only the board has, or "" if there is nothing to
  // tell. Only the rows about marks in the board's value set board_value.
  const struct {
    const char *schematic, *board, *bought_lcsc, *told;
    const char* board_value = "";
  } kCases[] = {
      {"{'designator': 'R1'},", "'DNP': 'yes', 'LCSC': 'C7'", "none", "DNP"},
      {"{'designator': 'R1'},", "'Fitted': 'no'", "none", "Fitted"},
      {"{'designator': 'R1'},", "'EXCLUDE_FROM_POS': 'yes', 'LCSC': 'C7'", "C7", "EXCLUDE_FROM_POS"},
      {"{'designator': 'R1'},", "'DNP': 'no'", "", ""},
      {"{'designator': 'R1', 'params': {'DNP': 'no'}},", "'DNP': 'yes'", "", ""},
      {"{'designator': 'R1', 'params': {'DNP': 'no'}},", "'Fitted': 'no'", "", "", "10k DNP"},
      {"{'designator': 'R1', 'params': {'DNP': 'yes'}},", "'DNP': 'yes'", "none", ""},
      {"", "'DNP': 'yes'", "none", ""},  // on no sheet
      {"{'designator': 'R1', 'value': '10k'},", "", "none", "VALUE", "10k DNP"},
      {"{'designator': 'R1', 'value': '10k DNP'},", "", "none", "", "DNP"},
  };
  for (const auto& c : kCases) {
    // R1 is listed twice, first from the sheet and then as boardOnly. A mark on the board leaves
    // the part out if the sheet is silent, but the sheet's own 'DNP': 'no' wins. EXCLUDE_FROM_POS
    // doesn't stop the purchase, and the shop number C7 is then taken from the board's entry.
    const Json answer = bom(fill("{}{'designator': 'R1', 'boardOnly': true, 'value': '{}', 'params': {{}}}",
                                 {c.schematic, c.board_value, c.board}));
    EXPECT_EQ(answer["lines"].empty() ? "none" : answer["lines"][0]["lcsc"].as_text(), c.bought_lcsc) << c.board;
    EXPECT_EQ(answer["checks"]["marksOfBoardAlone"][0]["attribute"].as_text(), c.told) << c.board;
    // *c.told is the first character of the text, which is zero for "", so those rows expect no
    // fault.
    EXPECT_EQ(bill_faults(answer["checks"]).size(), *c.told ? 1u : 0u) << c.board;
  }
}

TEST(bom, SaysWhoIsBoughtAndWhoIsPlaced) {
  // The text in marks is what mark_components adds behind the ref. Only what is false gets
  // written, so "" means fitted, bought and placed. Parts soldered by hand are still bought, and
  // parts off the bill still count as fitted. An order number outweighs both the name TP1 and
  // 'soldered': false, so such a part is bought and placed after all.
  const struct {
    const char *name, *part, *marks;
  } kCases[] = {
      {"a chip", "'designator': 'U1'", ""},
      {"left out", "'designator': 'U1', 'params': {'DNP': 'yes'}", ",fitted:false,bought:false,placed:false"},
      {"soldered by hand", "'designator': 'U1', 'params': {'EXCLUDE_FROM_POS': 'yes'}", ",fitted:false,placed:false"},
      {"off the bill", "'designator': 'U1', 'params': {'EXCLUDE_FROM_BOM': 'yes'}", ",bought:false,placed:false"},
      {"a test pad", "'designator': 'TP1'", ",bought:false,placed:false"},
      {"a test pin", "'designator': 'TP1', 'params': {'MPN': 'S1751'}", ""},
      {"a fiducial by another name", "'designator': 'U1', 'soldered': false", ",bought:false,placed:false"},
      {"a socket at the edge", "'designator': 'U1', 'soldered': false, 'params': {'LCSC': 'C1'}", ""},
      {"a soldered stand-off", "'designator': 'U1', 'soldered': false, 'params': {'PROD_ID': 'HW-1'}", ""},
      {"a logo, of which no bill knows", "'designator': 'LOGO1'", ",bought:false,placed:false"},
  };
  for (const auto& c : kCases) {
    const Json part = json(fill("{{}}", {c.part}));
    // The board writes tp1 where the sheet has TP1, so the two must be matched whatever their
    // case. For LOGO1 the board still has U1, a component without any record, and that is marked
    // as neither bought nor placed.
    const std::string ref = part["designator"] == Json("TP1") ? "tp1" : "U1";
    Json board = json(fill("{'components': [{'ref': '{}'}]}", {ref}));
    // The marks are written into board itself, which is why it isn't const and why it is the thing
    // compared below.
    mark_components(bom_records({part}, {}).records, board);
    EXPECT_EQ(plain(board["components"]), fill("[{ref:{}{}}]", {ref, c.marks})) << c.name;
  }
}

TEST(bom, HasNoCastellatedEdge) {
  // The board is 20 mm wide and the hole 1 mm. At x = 20 its centre lies on the right edge, so
  // half the hole is cut away and J1 is part of the board, not something to buy. At x = 18.73 the
  // hole ends at 19.23 and the pad at 19.73, both inside the outline.
  const auto bought = [](const char* x) {
    const Json board =
        json(fill("{'outline': [[0, 0], [20, 0], [20, 8], [0, 8]], 'components': [{'ref': 'J1'}], 'pads': [{'ref': "
                  "'J1', 'name': '1', 'x': {}, 'y': 4, 'drill': 1, 'sizeX': 2, 'sizeY': 2}]}",
                  {x}));
    return bom_records(json("[{'designator': 'J1'}]").items(), board).records[0].bought();
  };
  EXPECT_FALSE(bought("20"));
  EXPECT_TRUE(bought("18.73")) << "a header";
}

TEST(bom, OfAPanelHasTheBoardsPartsForEachCopy) {
  const auto parts = [](const char* rows) { return bom_records(json(rows).items(), {}); };
  // These are the parts of the single board. C1 is not fitted here, and that has to hold for both
  // copies, although the panel's own list below has C1 and C1_2 without any mark.
  const BomRecords board = parts("[{'designator': 'R1'}, {'designator': 'C1', 'dnp': true}, {'designator': 'J9'}]");
  // These are the parts as the panel alone shows them. The boardOnly entry takes R1_2 out of one
  // copy only, and FID belongs to no copy.
  const BomRecords alone = parts(
      "[{'designator': 'R1'}, {'designator': 'R1_2'}, {'designator': 'R1_2', 'boardOnly': true, 'params': {'DNP': "
      "'yes'}}, {'designator': 'C1'}, {'designator': 'C1_2'}, {'designator': 'FID'}]");
  const BomRecords panel =
      parts_of_copies(board, alone, json("{'panel': {'rows': 1, 'cols': 2, 'copies': {'R1_2': 'R1', 'C1_2': 'C1'}}}"));
  // With one row and two columns there are two copies, and the second gets the suffix _2. J9_2
  // therefore exists although 'copies' doesn't mention J9. R1_2 is missing because of its own
  // mark, C1 and C1_2 because of the board's.
  EXPECT_EQ(join(designators_where(panel.records, &BomRecord::placed), " "), "J9 J9_2 R1") << "J9 isn't on it";
  // The mark is told under the name of the copy that carries it, so R1 isn't mentioned.
  EXPECT_EQ(plain(bill_of_materials(panel, 1)["checks"]["marksOfBoardAlone"]),
            "[{designators:[R1_2],attribute:DNP,text:yes}]");
}

TEST(bom, DescribesAPartByTheFirstAttributeThatSaysSomething) {
  // DESCRIPTION holds only a blank and is passed over. The text of DESC is trimmed before it is
  // used.
  const Json answer = bom("{'designator': 'R1', 'params': {'DESCRIPTION': ' ', 'DESC': ' 10k 1% '}}");
  EXPECT_EQ(answer["lines"][0]["description"], Json("10k 1%"));
}

TEST(bom, ReadsAnOrderNumberUnderAnyName) {
  // The text in numbers is the MPN, a space and the LCSC number, so " " means that neither was
  // found. TBD is no number, so PN takes its place, and digits alone under a shop's name get a
  // leading C. PROD_ID gives no number here, although it is enough to have a stand-off bought in
  // the test above.
  const struct {
    const char* params;
    const char* numbers;
  } cases[] = {
      {"'JLC_PN': 'C7', 'MANU_PART': 'A'", "A C7"},
      {"'JLC_PN': 'C7', 'PN': 'A', 'MPN': 'B', 'LCSC': 'C8'", "B C8"},  // these first
      {"'PN': 'A', 'MPN': 'TBD', 'JLCPCB_SKU': '12345'", "A C12345"},
      {"'MP': 'A', 'LCSC2': 'C8', 'PROD_ID': 'IC-1'", " "},
  };
  for (const auto& c : cases) {
    const Json line = bom(fill("{'designator': 'U1', 'params': {{}}}", {c.params}))["lines"][0];
    EXPECT_EQ(line["mpn"].as_text() + " " + line["lcsc"].as_text(), c.numbers) << c.params;
  }
}

TEST(bom, FindsTheNumberAtTheEndOfALinkToTheShop) {
  // In a link the number may be the last piece of the path, with or without a closing slash, the
  // end of a file name in small letters, or the search term. Digits elsewhere in the path are
  // ignored, and a link to a different shop gives nothing even if it ends like a number. Bare
  // digits get a C in front, but 12 is too short to be taken for a number.
  const std::pair<const char*, const char*> cases[] = {
      {"C123", "C123"},
      {"https://jlcpcb.com/partdetail/6763488-FTC252012SR47MBCA/C5832368", "C5832368"},
      {"https://www.lcsc.com/product-detail/Inductors_TDK-MLZ_c76.html?from=x", "C76"},
      {"https://jlcpcb.com/partdetail/C77/", "C77"},
      {"https://www.lcsc.com/search?q=C79&s_z=n_q", "C79"},
      {"https://jlcpcb.com/parts/basic", ""},
      {"www.mouser.com/c/C78", ""},
      {"TBD", ""},
      {"C80 (basic)", "C80"},
      {"25804", "C25804"},
      {"12", ""},
  };
  for (const auto& [text, number] : cases) {
    const Json line = bom(fill("{'designator': 'L1', 'params': {'JLCPCB': '{}'}}", {text}))["lines"][0];
    EXPECT_EQ(line["lcsc"].as_text(), number) << text;
  }
}

// The comment comes before the attribute VALUE. A comment such as '=Value' is looked up among the
// attributes and gives 5V, while '=12V' names no attribute and stays as it is written.
TEST(bom, CallsAPartByItsOwnValue) {
  // Libraries say "3.3V" of a regulator that sheet and board call AP2112K-3.3V.
  const Json answer = bom(
      "{'designator': 'U2', 'comment': 'AP2112K-3.3V', 'params': {'VALUE': '3.3V'}},"
      "{'designator': 'U3', 'comment': '=Value', 'params': {'VALUE': '5V'}}, {'designator': 'U4', 'comment': '=12V'}");
  std::string values;
  for (const Json& line : answer["lines"].items()) values += line["value"].as_text() + " ";
  EXPECT_EQ(values, "AP2112K-3.3V 5V =12V ");
}

TEST(bom, ChecksWhatAnOrderNeeds) {
  // C2, C1, R1 and U1 make the four fitted parts, since H1 is excluded by its kind and D1 isn't
  // fitted. R1 says n/a, which counts as not purchased and not as a missing number. The board's c1
  // matches C1 despite its case, so C1 isn't among the parts missing from the board.
  const Json answer =
      bom(part("C2", "A1") + part("C1", "a1", ", 'footprint': 'X'") + part("R1", "n/a") +
              "{'designator': 'U1', 'params': {'LCSC': 'C7'}}, {'designator': 'H1', 'kind': 4},"
              "{'designator': 'D1', 'dnp': true}",
          "{}", ", 'board': {'components': [{'ref': 'c1', 'pattern': 'Y'}, {'ref': 'Z2'}, {'ref': 'Z1'}]}");
  const Json& checks = answer["checks"];
  EXPECT_EQ(answer["fittedParts"], Json(4));
  EXPECT_EQ(plain(checks["missingMpn"]), "[U1]");
  EXPECT_EQ(plain(checks["missingPartNumbers"]["lcsc"]), "[C1,C2]");
  // The two spellings share a line but are still told. The values have an order of their own and
  // don't pair up with the designators: C1 is the one that says a1.
  EXPECT_EQ(plain(checks["inconsistent"]), "[{field:mpn,designators:[C1,C2],values:[A1,a1]}]");
  EXPECT_EQ(plain(checks["dnp"]), "[D1]");
  EXPECT_EQ(plain(checks["excludedKinds"]), "[H1]");
  EXPECT_EQ(plain(checks["notPurchased"]), "[R1]");
  // One line without a shop number is enough to make the order not ready.
  EXPECT_EQ(plain(checks["jlcpcb"]), "{ready:false,linesWithoutLcsc:[{designators:[C1,C2],mpn:A1,value:}]}");
  EXPECT_EQ(plain(checks["sheetNotOnBoard"]), "[C2,D1,R1,U1]");
  EXPECT_EQ(plain(checks["boardNotOnSheet"]), "[Z1,Z2]");
  EXPECT_EQ(answer["lines"][0]["footprint"].as_text(), "Y") << "the board knows best";
}

TEST(bom, KnowsWhenOneNumberStandsForTwoParts) {
  for (const char* number : {"MPN", "LCSC"}) {
    // The placeholder stands in both parts, so one replacement gives them the same kind of number.
    // 10uH and 15 nH are different amounts, so one of the two would be delivered wrongly.
    const std::string parts = replace_all(
        "{'designator': 'L1', 'value': '10uH', 'params': {'#': 'C1'}},"
        "{'designator': 'L2', 'value': '15 nH', 'params': {'#': 'C1'}}",
        "#", number);
    EXPECT_EQ(plain(bom(parts)["checks"]["inconsistent"]),
              "[{field:value,designators:[L1,L2],values:[10uH,15 nH],wrongPart:true}]");
  }
}

TEST(bom, FollowsTheAssemblyVariant) {
  // Designators in the variant match whatever their case, so 'r1' leaves out R1. R2 has two
  // alternates and the later one counts, which gives it the MPN D. R9 is on no sheet and doesn't
  // appear among the alternates.
  const Json answer =
      bom(part("R1", "A") + part("R2", "B") + "{'designator': 'R3'}",
          "{'variant': {'name': 'Lite', 'notFitted': ['r1'], 'alternates': [{'designator': 'r2', 'part': 'C'},"
          "{'designator': 'R2', 'fields': {'MPN': 'D'}}, {'designator': 'R9', 'part': 'E'}]}}");
  EXPECT_EQ(answer["variant"].as_text(), "Lite");
  EXPECT_EQ(lines(answer), "[R2][R3]");
  // The replacement fields are told as JSON text within the JSON answer. The backslashes are what
  // remains of the escaped quotes once plain() has dropped the quotes.
  EXPECT_EQ(plain(answer["alternates"]), "[{designator:R2,alternatePart:{\\MPN\\:\\D\\}}]");
  EXPECT_EQ(answer["lines"][0]["mpn"].as_text(), "D");

  // The text in line is the value, a space and the shop number. C1 belongs to a 10k 1% thick film
  // part, so it is dropped for 22k and for 0.1% but kept where the alternate only repeats the
  // value or type in other words. If the alternate brings a shop number of its own, that number is
  // used and the part counts as another one, even at the same value.
  const struct {
    const char *alternate, *line;
    bool is_another;
  } kCases[] = {
      {"'part': '22k'", "22k ", true},  // not by the old value's number
      {"'part': '10k 0.1%'", "10k 0.1% ", true},
      {"'part': '10 kΩ'", "10 kΩ C1", false},
      {"'part': '10k thick film'", "10k thick film C1", false},
      {"'part': '10k 1%', 'attributes': {'LCSC': 'C2'}", "10k 1% C2", true},
      {"'part': 'R-22K', 'attributes': {'VALUE': '22k', 'LCSC': 'C2'}", "R-22K C2", true},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.alternate);
    const Json other = bom("{'designator': 'R1', 'value': '10k 1%', 'params': {'LCSC': 'C1', 'TYPE': 'Thick Film'}}",
                           fill("{'variant': {'alternates': [{'designator': 'R1', {}}]}}", {c.alternate}));
    const Json& line = other["lines"][0];
    EXPECT_EQ(line["value"].as_text() + " " + line["lcsc"].as_text(), c.line);
    EXPECT_EQ(plain(line["alternates"]), c.is_another ? "[R1]" : "null");
    // The hint may speak of alternates only where the part really becomes another one.
    EXPECT_EQ(contains(other["_hint"].as_text(), "alternates"), c.is_another);
  }
  // Alternates may also be an object keyed by designator. DNP in place of a part takes R1 off the
  // bill, so no line is left.
  EXPECT_EQ(bom("{'designator': 'R1', 'value': '10k'}", "{'variant': {'alternates': {'R1': 'DNP'}}}")["lineCount"],
            Json(0));
}

TEST(bom, WritesOrderFiles) {
  // The inch mark is written as an escape so that it reaches the description without ending the
  // JSON string early. R3 says none for its number and TP1 is a test pad, which tests two ways of
  // not being bought.
  const Json answer =
      bom(part("R1", "A", ", 'value': '10k, 1%', 'description': '0.1\\u0022 part'") +
              part("R2", "A", ", 'value': '10k, 1%'") + part("R3", "none") +
              "{'designator': 'J1', 'value': 'X'}, {'designator': 'TP1', 'value': 'PAD'}",
          "{'boards': 10}",
          ", 'board': {'components': [{'ref': 'R2', 'x': 12.7, 'y': -3, 'rotation': -90, 'side': 'bottom'},"
          "{'ref': 'R1', 'rotation': 372.34567}, {'ref': 'J1', 'rotation': -360}, {'ref': 'R3'}]}");
  // The full bill counts parts for one board, so R1 and R2 give 2 despite the ten boards. Fields
  // with a comma or a quote are quoted, and the inch mark is doubled inside them. R3 keeps its
  // line although it isn't bought, but TP1 has none.
  EXPECT_EQ(
      file(answer, 0),
      "Line,Quantity,Designators,Value,Comment,Description,Footprint,Package,MPN,Manufacturer,Mouser Part #,DigiKey "
      "Part #,LCSC Part #\r\n"
      "1,1,J1,X,X,,,,,,,,\r\n"
      "2,2,\"R1,R2\",\"10k, 1%\",\"10k, 1%\",\"0.1\"\" part\",,,A,Acme,,,\r\n"
      "3,1,R3,,,,,,none,Acme,,,\r\n");
  // R3 is missing from here on, since these files are for parts that are bought. J1 stays in this
  // one without any number.
  EXPECT_EQ(file(answer, 1), "Comment,Designator,Footprint,LCSC Part #\r\nX,J1,,\r\n\"10k, 1%\",\"R1,R2\",,\r\n");
  // Angles are brought into the range from 0 up to 360: -90 becomes 270, -360 becomes 0, and
  // 372.34567 becomes 12.34567, rounded to 12.346. Coordinates that the board doesn't give are
  // written as 0.
  EXPECT_EQ(file(answer, 2),
            "Designator,Mid X,Mid Y,Layer,Rotation\r\nJ1,0.0000mm,0.0000mm,Top,0\r\nR1,0.0000mm,0.0000mm,Top,12.346\r\n"
            "R2,12.7000mm,-3.0000mm,Bottom,270\r\n");
  // Two parts on each of ten boards make 20. J1 has no number to order by and is left out.
  EXPECT_EQ(file(answer, 3),
            "Mouser Part Number,Manufacturer Part Number,Manufacturer,Quantity,Customer Reference\r\n"
            ",A,Acme,20,\"R1,R2\"\r\n");
  EXPECT_EQ(answer["files"][4]["name"].as_text(), "bom-digikey.csv");
  // The parts must come as a list. An object is refused with an error code and isn't taken for an
  // empty bill.
  EXPECT_EQ(run("bom", json("{'sheetParts': {}}"))["errorCode"].as_text(), "bad_args");
}

TEST(bom, PlacesPartsByTheMiddleOfTheirPads) {
  // Q1 has a middle that differs from its origin, and the middle is what gets written. R1 has
  // none, so its origin at (5, 5) serves instead.
  const Json answer = bom("{'designator': 'Q1'}, {'designator': 'R1'}", "{}",
                          ", 'board': {'components': [{'ref': 'Q1', 'x': 5, 'y': 5, 'middle': [6, 6.5], 'side': "
                          "'bottom'}, {'ref': 'R1', 'x': 5, 'y': 5}]}");
  EXPECT_EQ(file(answer, 2),
            "Designator,Mid X,Mid Y,Layer,Rotation\r\nQ1,6.0000mm,6.5000mm,Bottom,0\r\nR1,5.0000mm,5.0000mm,Top,0\r\n");
}

TEST(bom, OneNumberForTwoProductsIsAWrongPart) {
  // Names are wrong together if they contradict each other, as the endings -3.3 and -5.0 do. A
  // name that is merely shorter, differs in its last letter or shares its digits, such as 3904, is
  // accepted. An amount also clashes with the name of a chip or a colour when the designators are
  // of different kinds.
  const struct {
    const char *one, *one_value, *other, *other_value;
    bool wrong;
  } kCases[] = {{"U1", "AMS1117-3.3", "U2", "AMS1117-5.0", true},
                {"U1", "AMS1117", "U2", "AMS1117-5.0", false},
                {"U1", "LM358D", "IC2", "LM358N", false},
                {"U1", "3.3V REG", "U2", "AMS1117-3.3", false},
                {"R1", "10k", "U2", "LM358", true},
                {"R7", "4k7", "D1", "red", true},
                {"Q1", "MMBT3904", "Q2", "2N7002", true},
                {"Q1", "MMBT3904", "Q2", "2N3904", false},
                {"U1", "TVS", "D1", "ESD protection", false},
                {"J1", "USB2", "J2", "USB-C 16P", false}};
  for (const auto& c : kCases) {
    const Json answer =
        bom(fill("{'designator': '{}', 'value': '{}', 'params': {'LCSC': 'C1'}},"
                 "{'designator': '{}', 'value': '{}', 'params': {'LCSC': 'C1'}}",
                 {c.one, c.one_value, c.other, c.other_value}));
    // This looks only at wrongPart, so a false row may still have a finding of a milder sort.
    EXPECT_EQ(answer["checks"]["inconsistent"][0]["wrongPart"].is_true(), c.wrong)
        << c.one_value << " and " << c.other_value;
  }
}

TEST(bom, OneValueMayStandForTwoProducts) {
  // Both parts have the same value and number, so only the product can tell them apart. A resistor
  // against a thermistor is a wrong part, even if both are called R. Opposite polarities are
  // merely doubtful. Where the names say the same kind, or the value or designator explains the
  // difference, found is empty and the list must be too.
  const struct {
    const char *one, *one_product, *other, *other_product, *value, *found;
  } kCases[] = {
      {"R1", "RES", "TH1", "NTC", "10k", "{field:product,designators:[R1,TH1],values:[NTC,RES],wrongPart:true}"},
      {"R1", "RES", "R2", "NTC", "10k", "{field:product,designators:[R1,R2],values:[NTC,RES],wrongPart:true}"},
      {"R1", "NTC", "TH1", "NTC_0603", "10k", ""},
      {"R1", "R-EU_0603", "R2", "RESISTOR0603", "10k", ""},
      {"L1", "LED", "D1", "LED0603", "red", ""},
      {"TH1", "LM75", "U1", "LM75D", "LM75", ""},
      {"Q1", "NPN-MMBT2222AL", "Q2", "PNP-MMBT4403", "600mA/40V",
       "{field:product,designators:[Q1,Q2],values:[NPN-MMBT2222AL,PNP-MMBT4403],doubtful:true}"},
      {"Q1", "MMBT3904", "Q2", "NPN", "BC847", ""},
      {"IC1", "BMA423", "IC2", "BMA421", "BMA421", ""},
  };
  for (const auto& c : kCases) {
    const char* const part = "{'designator': '{}', 'product': '{}', 'value': '{}', 'params': {'LCSC': 'C1'}}";
    const Json answer =
        bom(fill(part, {c.one, c.one_product, c.value}) + ',' + fill(part, {c.other, c.other_product, c.value}));
    EXPECT_EQ(plain(answer["checks"]["inconsistent"]), fill("[{}]", {c.found})) << c.one_product << c.other_product;
  }
}

TEST(bom, OneNumberIsOneProductWhateverElseItsPartsSay) {
  // Each pair holds the attributes of U1 and U2. They share one number, by shop or by maker, while
  // the rest is missing on one side or even contradicts. The verdict must rest on the shared
  // number and the values alone.
  const std::pair<const char*, const char*> kCases[] = {
      {"'LCSC': 'C1', 'MPN': 'BQ25185DLHR'", "'LCSC': 'C1'"},
      {"'LCSC': 'C1', 'MPN': 'BQ25185DLHR'", "'LCSC': 'C1', 'MPN': 'TPS63900'"},
      {"'Mouser': '595-1', 'MPN': 'BQ25185DLHR'", "'Mouser': '595-1'"},
      {"'MPN': 'BQ25185DLHR', 'Manufacturer': 'TI'", "'MPN': 'BQ25185DLHR'"}};
  const char* const parts =
      "{'designator': 'U1', 'value': 'BQ25185', 'params': {{}}}, {'designator': 'U2', 'value': '{}', 'params': {{}}}";
  for (const auto& [one, other] : kCases) {
    const auto found = [&](const char* value) {
      return plain(bom(fill(parts, {one, value, other}))["checks"]["inconsistent"]);
    };
    // All four pairs must give this same finding, including the one whose second part has a
    // matching MPN of its own.
    EXPECT_EQ(found("TPS63900"), "[{field:value,designators:[U1,U2],values:[BQ25185,TPS63900],wrongPart:true}]");
    EXPECT_EQ(found("BQ25185DLHR"), "[]") << "another line of the bill, and the same product";
  }
}

TEST(bom, OneNumberForTwoNamesIsDoubtful) {
  // Two names are doubtful if neither explains the other, as with two colours. One that contains
  // the other's text or amount, or only adds a rating as 10k 1% does to 10k, raises no doubt. NTC
  // after 10k does, since it names another kind of part.
  const struct {
    const char *one, *one_value, *other, *other_value;
    bool doubtful;
  } kCases[] = {{"D1", "Red", "D2", "BLUE", true},           {"U1", "3.3V", "U2", "MCP73831", true},
                {"U1", "3.3V", "U2", "AP2112K-3.3V", false}, {"J1", "QWIIC", "J2", "Qwiic_RA", false},
                {"C1", "100nF", "C2", "0.1uF", false},       {"R1", "10k", "R2", "10k 1%", false},
                {"R1", "10k", "TH1", "10k NTC", true},       {"L1", "68uH", "L2", "FTC252012SR47", true}};
  for (const auto& c : kCases) {
    const Json answer =
        bom(fill("{'designator': '{}', 'value': '{}', 'params': {'LCSC': 'C1', 'MPN': 'A'}},"
                 "{'designator': '{}', 'value': '{}', 'params': {'LCSC': 'C1'}}",
                 {c.one, c.one_value, c.other, c.other_value}));
    // Only the doubtful flag is read, so a finding marked wrongPart would count as false here.
    EXPECT_EQ(answer["checks"]["inconsistent"][0]["doubtful"].is_true(), c.doubtful)
        << c.one_value << " and " << c.other_value;
  }
}

TEST(bom, OneNumberForTwoRatingsIsDoubtful) {
  const char* const part = "{'designator': 'R{}', 'value': '10k', 'params': {'LCSC': 'C1', 'TOLERANCE': '{}'}}";
  const auto found = [&](const char* one, const char* other) {
    return plain(bom(fill(part, {"1", one}) + "," + fill(part, {"2", other}))["checks"]["inconsistent"]);
  };
  // The value is the same in both parts, so the tolerance is added to it to make the difference
  // visible. The texts are in their own order: R1 is the part with 1%.
  EXPECT_EQ(found("1%", "0.1%"), "[{field:value,designators:[R1,R2],values:[10k 0.1%,10k 1%],doubtful:true}]");
  // An empty tolerance contradicts nothing, so a part that doesn't state one may share the number.
  EXPECT_EQ(found("1%", ""), "[]");
}

TEST(bom, TellsANumberThatAnotherValueLeftBehind) {
  // The part now says 5.0, and the finding names whatever still points to the old value. A library
  // reference counts only if there is a number that may have come with it, and not if the MPN or
  // the attribute VALUE confirms the present value. Footprints are compared by the size in their
  // names, so R0603 agrees with 0603 but not with 0402.
  const std::pair<const char*, const char*> kCases[] = {
      {"'params': {'MPN': 'AMS1117-3.3'}", "[{designators:[U1],value:AMS1117-5.0,mpn:AMS1117-3.3}]"},
      {"'libRef': 'AMS1117-3.3', 'params': {'LCSC': 'C6186'}",
       "[{designators:[U1],value:AMS1117-5.0,libReference:AMS1117-3.3}]"},
      {"'libRef': 'AMS1117-3.3', 'params': {'LCSC': 'C6187', 'MPN': 'AMS1117-5.0'}", "[]"},
      {"'libRef': 'AMS1117-3.3', 'params': {'LCSC': 'C6187', 'VALUE': 'AMS1117-5.0'}", "[]"},
      {"'libRef': 'AMS1117-3.3'", "[]"},
      {"'numbersFor': '3.3V'", "[{designators:[U1],value:AMS1117-5.0,libraryValue:3.3V}]"},
      {"'numbersGivenFor': {'value': '3.3V'}", "[{designators:[U1],value:AMS1117-5.0,givenFor:3.3V}]"},
      {"'footprint': 'R0603', 'numbersGivenFor': {'footprint': '0402'}",
       "[{designators:[U1],footprint:R0603,givenFor:0402}]"},
      {"'footprint': 'R0603', 'numbersGivenFor': {'footprint': '0603'}", "[]"}};
  for (const auto& [part, stale] : kCases) {
    const Json checks = bom(fill("{'designator': 'U1', 'value': 'AMS1117-5.0', {}}", {part}))["checks"];
    EXPECT_EQ(plain(checks["staleNumbers"]), stale) << part;
    // Only the stale numbers are handed over, so faults from other checks can't disturb the count.
    const auto faults = bill_faults(Json::object({{"staleNumbers", checks["staleNumbers"]}}));
    // Without this count the loop below would pass on an empty list and prove nothing about the
    // severity.
    ASSERT_EQ(faults.size(), checks["staleNumbers"].size());
    for (const Json& fault : faults) EXPECT_EQ(fault["severity"].as_text(), "warning") << "a guess stops nobody";
  }
}

TEST(bom, WritesNoCellThatASpreadsheetTakesForAFormula) {
  // A leading apostrophe makes a spreadsheet show the cell as text. '@SUM(1,2)' and '=cmd' get
  // one, and the comma in the first also puts it in quotes. '+3V3' begins with a sign as well but
  // is a voltage and stays unchanged.
  const Json answer =
      bom("{'designator': 'J1', 'value': '@SUM(1,2)'}, {'designator': 'J2', 'value': '+3V3', 'description': '=cmd'}");
  EXPECT_TRUE(contains(file(answer, 0), ",\"'@SUM(1,2)\",")) << file(answer, 0);
  EXPECT_TRUE(contains(file(answer, 0), ",+3V3,'=cmd,")) << file(answer, 0);
}

TEST(bom, OneNumberOnTwoLandPatternsIsAWrongPart) {
  // R1 has two pads 1 mm apart, and the text in pads gives those of R2. Different sizes in the
  // names are enough for a wrong part, even if no pads are known. The same size in both names is
  // accepted though the pads of R2 are 9 mm apart. Pads that are shifted, turned and 1.1 mm apart
  // still fit, but 3 mm under another name doesn't, nor does a third pad.
  const struct {
    const char *one, *other, *pads;
    bool wrong;
  } kCases[] = {{"R0603", "0402", "[]", true},
                {"R0603", "RES_0603_L", "[[0, 0], [9, 0]]", false},
                {"SOT23", "SOT-23-3", "[[5, 5], [5, 6.1]]", false},
                {"SOT23", "SOT89", "[[0, 0], [3, 0]]", true},
                {"SOT23", "SOT23-5", "[[0, 0], [1, 0], [2, 0]]", true}};
  for (const auto& [one, other, pads, wrong] : kCases) {
    const Json answer =
        bom(fill("{'designator': 'R1', 'footprint': '{}', 'pads': [[0, 0], [1, 0]], 'params': {'MPN': 'A'}},"
                 "{'designator': 'R2', 'footprint': '{}', 'pads': {}, 'params': {'MPN': 'A'}}",
                 {one, other, pads}));
    EXPECT_EQ(answer["checks"]["inconsistent"][0]["wrongPart"].is_true(), wrong) << one << " and " << other;
  }
}

}  // namespace
}  // namespace eda
