/*
 * Runs pin_pad_check on parts and pads given in a short text form, and compares which pins lack a
 * pad and which pads lack a pin. The two builders read the same form but shape it differently: the
 * board gets one flat record per pad, the sheets a list of pins under each part.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// "U1: 1 2 EP; R1: 1" as records with one member for the name and one for the number.
Json pads(const std::string& text) {
  Json pads = Json::array();
  for (const std::string& part : split(text, "; ")) {
    const std::vector<std::string> halves = split(part, ": ");
    // A part written without ": " makes at throw, so a mistyped case can't pass as one without
    // pads.
    for (const std::string& pad : split_words(halves.at(1))) {
      pads.push_back(Json::object({{"ref", halves[0]}, {"name", pad}}));
    }
  }
  return pads;
}

Json sheet_parts(const std::string& text) {
  Json parts = Json::array();
  for (const std::string& part : split(text, "; ")) {
    const std::vector<std::string> halves = split(part, ": ");
    Json pins = Json::array();
    for (const std::string& pin : split_words(halves.at(1))) pins.push_back(Json::object({{"number", pin}}));
    // A designator that occurs twice gives two records, which is how a case writes the gates of
    // one part.
    parts.push_back(Json::object({{"designator", halves[0]}, {"pins", pins}}));
  }
  return parts;
}

struct PadCase {
  const char* name;
  const char *pins, *pads;
  const char* mismatches;  // ref, pins without pad, pads without pin, counts
  bool ok;
};

// Surplus pads are listed but leave ok true, while a pin without a pad makes it false. With pins 1
// 2 10 9 and pads 1 2, the row lists 10 and 9 in text order, then the counts 4 and 2.
const PadCase kCases[] = {
    {"letter case and mechanical pads don't matter", "U1: a1 2", "U1: A1 2 0 EP mh1 PAD TAB2 SHIELD", "", true},
    {"a pad too many", "U1: 1 2", "U1: 1 2 3", R"(["U1",[],["3"],2,3])", true},
    {"a pad too few", "U1: 1 2 10 9", "U1: 1 2", R"(["U1",["10","9"],[],4,2])", false},
    {"the gates of a part", "U1: 1; U1: 2", "U1: 1 2", "", true},
};

TEST(pin_pad_check, ComparesPinsWithPads) {
  for (const PadCase& c : kCases) {
    SCOPED_TRACE(c.name);
    const Json answer =
        run("pin_pad_check",
            Json::object({{"board", Json::object({{"pads", pads(c.pads)}})}, {"sheetParts", sheet_parts(c.pins)}}));
    std::string mismatches;
    for (const Json& part : answer["mismatches"].items()) {
      Json values = Json::array();
      // The keys are dropped, so the values are compared by the order of the members.
      for (const auto& [key, value] : part.members()) values.push_back(value);
      mismatches += json_text(values);
    }
    EXPECT_EQ(mismatches, c.mismatches);
    EXPECT_EQ(answer["ok"].is_true(), c.ok);
    // Holds for the gates as well: two records named U1 are one part.
    EXPECT_EQ(answer["partsChecked"].as_int(), 1);
  }
}

// Designators are compared with their letter case, so r1 and R1 are each on one side. R? is listed
// nowhere. R5 is known to the board by its pad alone and is the one match.
TEST(pin_pad_check, ListsPartsOnOneSideOnly) {
  const Json board =
      json("{'components': [{'ref': 'R1'}, {'ref': 'R2'}, {'ref': 'R4'}], 'pads': [{'ref': 'R5', 'name': '1'}]}");
  const Json answer =
      run("pin_pad_check", Json::object({{"board", board}, {"sheetParts", sheet_parts("r1: 1; R4: 1; R5: 1; R?: 1")}}));
  EXPECT_EQ(answer["onSheetsOnly"], json("['r1']"));
  EXPECT_EQ(answer["onBoardOnly"], json("['R1', 'R2']"));
  EXPECT_EQ(answer["matching"].as_int(), 1) << "R4 has no pads to compare";
}

}  // namespace
}  // namespace eda
