#include "tests/eda-checks/input.h"

namespace eda {
namespace {

Json bom(std::string_view parts, std::string_view args = "{}", std::string_view more = "") {
  return run("bom", json(fill("{'sheetParts': [{}], 'args': {}{}}", {parts, args, more})));
}

/// A part with an MPN.
std::string part(std::string_view designator, std::string_view mpn, std::string_view more = "") {
  return fill("{'designator': '{}', 'params': {'MPN': '{}', 'Manufacturer': 'Acme'}{}},", {designator, mpn, more});
}

std::string lines(const Json& answer) {
  std::string text;
  for (const Json& line : answer["lines"].items()) text += plain(line["designators"]);
  return text;
}

std::string file(const Json& answer, std::size_t i) { return answer["files"][i]["text"].as_text(); }

}  // namespace

struct LineCase {
  const char* name;
  const char* parts;
  const char* lines;
};

const LineCase kLines[] = {
    {"one part number, whatever its case",
     "{'designator': 'R10', 'params': {'MPN': 'ab'}}, {'designator': 'R2', 'params': [{'name': 'mpn', 'value': 'AB'}]}",
     "[R2,R10]"},
    {"another maker is another line",
     "{'designator': 'R1', 'params': {'MPN': 'A', 'Mfr': 'X'}}, {'designator': 'R2', 'params': {'MPN': 'A'}}",
     "[R1][R2]"},
    {"by value and footprint without a number",
     "{'designator': 'R1', 'value': '10k', 'footprint': 'S'}, {'designator': 'R2', 'comment': '', 'value': '10K', "
     "'pattern': "
     "'S'}, {'designator': 'R3', 'value': '10k', 'footprint': 'L'}, {'designator': 'R4', 'value': '1k', 'footprint': "
     "'S'}",
     "[R1,R2][R3][R4]"},
    {"formulas are no part numbers",
     "{'designator': 'R1', 'params': {'MPN': '=X', 'Part Number': ' A '}}, "
     "{'designator': 'R2', 'params': {'MPN': 'A'}}",
     "[R1,R2]"},
    {"gates of one chip, and parts without a number yet",
     "{'designator': 'u1'}, {'designator': 'U1'}, {'designator': 'R?'}, {'designator': ''}, {}", "[u1]"},
    {"what is not fitted or no part",
     "{'designator': 'R1', 'dnp': true}, {'designator': 'R2', 'params': {'DNP': 'Yes'}}, {'designator': 'R3', "
     "'params': "
     "{'fitted': 'FALSE'}}, {'designator': 'X1', 'kind': 2, 'inBom': true}, {'designator': 'X2', 'inBom': false}, "
     "{'designator': 'R4', 'params': {'DNP': 'No'}, 'inBom': 'false', 'kind': 3}",
     "[R4]"},
};

TEST(bom, GroupsPartsIntoLines) {
  for (const LineCase& c : kLines) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(lines(bom(c.parts)), c.lines);
  }
}

TEST(bom, ChecksWhatAnOrderNeeds) {
  const Json answer =
      bom(part("C2", "A1") + part("C1", "a1", ", 'footprint': 'X'") + part("R1", "n/a") +
              "{'designator': 'U1', 'params': {'LCSC': 'C7'}}, {'designator': 'H1', 'kind': 4},"
              "{'designator': 'D1', 'dnp': true}",
          "{}", ", 'board': {'components': [{'ref': 'c1', 'pattern': 'Y'}, {'ref': 'Z2'}, {'ref': 'Z1'}]}");
  const Json& checks = answer["checks"];
  EXPECT_EQ(answer["fittedParts"], Json(4));
  EXPECT_EQ(plain(checks["missingMpn"]), "[U1]");
  EXPECT_EQ(plain(checks["missingPartNumbers"]["lcsc"]), "[C1,C2]");
  EXPECT_EQ(plain(checks["inconsistent"]), "[{field:mpn,designators:[C1,C2],values:[A1,a1]}]");
  EXPECT_EQ(plain(checks["dnp"]), "[D1]");
  EXPECT_EQ(plain(checks["excludedKinds"]), "[H1]");
  EXPECT_EQ(plain(checks["notPurchased"]), "[R1]");
  EXPECT_EQ(plain(checks["jlcpcb"]), "{ready:false,linesWithoutLcsc:[{designators:[C1,C2],mpn:A1,value:}]}");
  EXPECT_EQ(plain(checks["sheetNotOnBoard"]), "[C2,D1,R1,U1]");
  EXPECT_EQ(plain(checks["boardNotOnSheet"]), "[Z1,Z2]");
  EXPECT_EQ(answer["lines"][0]["footprint"].as_text(), "Y") << "the board knows best";
}

TEST(bom, FollowsTheAssemblyVariant) {
  const Json answer =
      bom(part("R1", "A") + part("R2", "B") + "{'designator': 'R3'}",
          "{'variant': {'name': 'Lite', 'notFitted': ['r1'], 'alternates': [{'designator': 'r2', 'part': 'C'},"
          "{'designator': 'R2', 'fields': {'MPN': 'D'}}, {'designator': 'R9', 'part': 'E'}]}}");
  EXPECT_EQ(answer["variant"].as_text(), "Lite");
  EXPECT_EQ(lines(answer), "[R2][R3]");
  EXPECT_EQ(plain(answer["alternates"]), "[{designator:R2,alternatePart:{\\MPN\\:\\D\\}}]");
}

TEST(bom, WritesOrderFiles) {
  const Json answer =
      bom(part("R1", "A", ", 'value': '10k, 1%', 'description': '0.1\\u0022 part'") +
              part("R2", "A", ", 'value': '10k, 1%'") + part("R3", "none") + "{'designator': 'J1', 'value': 'X'}",
          "{'boards': 10}",
          ", 'board': {'components': [{'ref': 'R2', 'x': 12.7, 'y': -3, 'rotation': -90, 'side': 'bottom'},"
          "{'ref': 'R1', 'rotation': 372.34567}, {'ref': 'J1', 'rotation': -360}, {'ref': 'R3'}]}");
  EXPECT_EQ(
      file(answer, 0),
      "Line,Quantity,Designators,Value,Comment,Description,Footprint,Package,MPN,Manufacturer,Mouser Part #,DigiKey "
      "Part #,LCSC Part #\r\n"
      "1,1,J1,X,X,,,,,,,,\r\n"
      "2,2,\"R1,R2\",\"10k, 1%\",\"10k, 1%\",\"0.1\"\" part\",,,A,Acme,,,\r\n"
      "3,1,R3,,,,,,none,Acme,,,\r\n");
  EXPECT_EQ(file(answer, 1), "Comment,Designator,Footprint,LCSC Part #\r\nX,J1,,\r\n\"10k, 1%\",\"R1,R2\",,\r\n");
  EXPECT_EQ(file(answer, 2),
            "Designator,Mid X,Mid Y,Layer,Rotation\r\nJ1,0.0000mm,0.0000mm,Top,0\r\nR1,0.0000mm,0.0000mm,Top,12.346\r\n"
            "R2,12.7000mm,-3.0000mm,Bottom,270\r\n");
  EXPECT_EQ(file(answer, 3),
            "Mouser Part Number,Manufacturer Part Number,Manufacturer,Quantity,Customer Reference\r\n"
            ",A,Acme,20,\"R1,R2\"\r\n");
  EXPECT_EQ(answer["files"][4]["name"].as_text(), "bom-digikey.csv");
  EXPECT_EQ(run("bom", json("{'sheetParts': {}}"))["errorCode"].as_text(), "bad_args");
}

TEST(cross_check, ComparesSheetAndBoard) {
  const auto check = [](std::string_view parts, std::string_view board) {
    return run("cross_check", json(fill("{'sheetParts': [{}], 'board': {'components': [{}]}}", {parts, board})));
  };
  const Json answer =
      check("{'designator': 'R1'}, {'designator': 'R2'}, {'designator': 'U1'}, {'designator': 'X1', 'kind': 2}",
            "{'ref': 'r1'}, {'ref': 'U1'}, {'ref': 'H10'}, {'ref': 'H2'}, {'ref': ''}");
  EXPECT_EQ(answer["schematicComponents"], Json(4));
  EXPECT_EQ(answer["boardComponents"], Json(4));
  EXPECT_EQ(answer["matched"], Json(2));
  EXPECT_EQ(plain(answer["onSheetNotOnBoard"]), "[R2]");
  EXPECT_EQ(plain(answer["onBoardNotOnSheet"]), "[H2,H10]");
  EXPECT_EQ(run("cross_check", json("{}"))["error"].as_text(), "pass the sheets' parts as sheetParts");
  EXPECT_EQ(run("cross_check", json("{'sheetParts': []}"))["errorCode"].as_text(), "bad_args");
}

}  // namespace eda
