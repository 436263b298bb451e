/*
 * Runs board_report and checks both of its results: the sections as data, each with a title, a
 * summary and an ok that may be null, and the page as HTML in text. The tests start from an almost
 * empty board and add one input at a time, so that a section's verdict can be traced to that
 * input. section_of picks a section for the tests that look at data; the others search the page
 * for exact pieces of markup.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

// Matches the start of the title only, because some titles go on with a detail such as the name of
// the fab. If none matches, the test is marked as failed but runs on with a null section; an
// ASSERT isn't possible in a function that returns a value.
Json section_of(const Json& report, std::string_view title) {
  for (const Json& section : report["sections"].items()) {
    if (section["title"].as_text().starts_with(title)) return section;
  }
  ADD_FAILURE() << "no section " << title;
  return {};
}

struct MissingCase {
  const char* title;
  const char* summary;
};

// Eight of the eleven sections need more than the board and say which input to pass.
const MissingCase kMissing[] = {
    {"Design rules", "not run: pass the tool's DRC reply (run_drc) as drc"},
    {"Fab limits", "not run: pass a pcb-design-rules record as fab"},
    {"Schematic review", "not run: pass the sheets' parts as sheetParts"},
    {"Symbols against footprints", "not run: pass the sheets' parts as sheetParts"},
    {"Controlled impedance", "not run: pass the stack-up as stack"},
    {"Return paths", "not run: pass the stack-up as stack"},
    {"Copper balance", "not run: pass the stack-up as stack"},
    {"3D heights and clearance", "not run: pass the 3D bodies as bodies"},
};

TEST(board_report, NamesWhatEachSectionLacks) {
  const Json report = run("board_report", json("{'board': {}}"));
  EXPECT_TRUE(report["success"].is_true());
  EXPECT_EQ(report["sections"].size(), 11u);
  for (const MissingCase& c : kMissing) {
    const Json section = section_of(report, c.title);
    EXPECT_EQ(section["summary"].as_text(), c.summary);
    // Null means not judged, which is neither a pass nor a failure.
    EXPECT_TRUE(section["ok"].is_null()) << c.title;
  }
}

// The error code of a failed board read is passed on as it is, while an input without a board gets
// the tool's own.
TEST(board_report, AnswersAFailedBoardRead) {
  EXPECT_EQ(run("board_report", json("{'board': {'success': false, 'errorCode': 'x'}}"))["errorCode"].as_text(), "x");
  EXPECT_EQ(run("board_report", json("{}"))["errorCode"].as_text(), "bad_args");
}

struct DrcCase {
  const char* drc;
  const char* summary;
  // Null when the reply doesn't settle the matter.
  Json ok;
};

// A pass needs both counts to be there and zero. One count above zero is enough to fail, even if
// the other is unknown, and a missing count shows as a question mark. The rows also cover the
// other names for the counts, violationCount and airwires.
TEST(board_report, JudgesTheDrc) {
  const DrcCase cases[] = {
      {"{'errors': 0, 'unconnected': 0}", "0 violations, 0 unconnected", true},
      {"{'errors': 0, 'airwires': 2}", "0 violations, 2 unconnected", false},
      {"{'violationCount': 3}", "3 violations, ? unconnected", false},
      {"{'errors': 0}", "0 violations, ? unconnected", Json()},
      {"{}", "? violations, ? unconnected", Json()},
      {"{'success': false, 'error': 'no board'}", "not run: no board", Json()},
  };
  for (const DrcCase& c : cases) {
    const Json section =
        section_of(run("board_report", json("{'board': {}, 'drc': " + std::string(c.drc) + "}")), "Design rules");
    EXPECT_EQ(section["summary"].as_text(), c.summary);
    EXPECT_EQ(section["ok"], c.ok) << c.drc;
  }
}

TEST(board_report, ShowsAtMostThirtyRulesThatAreViolated) {
  Json input = json("{'board': {}, 'drc': {'errors': 45, 'violations': []}}");
  Json& violations = input.member("drc").member("violations");
  // Violations of one rule share a row, so these 13 take up one and the 32 rules below make 33 in
  // all.
  for (int i = 0; i < 13; ++i) violations.push_back(json("{'rule': 'Width', 'layer': 'F.Cu', 'at': [1.5, 2]}"));
  for (int i = 0; i < 32; ++i) violations.push_back(Json::object({{"rule", "R" + std::to_string(i)}, {"layer", "X"}}));
  const std::string page = run("board_report", input)["text"].as_text();
  EXPECT_TRUE(contains(page, "<tr><th>Width, 13 times</th><td>F.Cu 1.5, 2; ")) << page;
  // Thirty rows hold Width and 29 of the others. Splitting at 29 matches gives 30 pieces, and 33 -
  // 30 leaves the 3 that are not listed.
  EXPECT_EQ(split(page, "<td>X</td></tr>").size(), 30u);
  EXPECT_TRUE(contains(page, "<tr><th>not listed</th><td>3 more</td></tr>"));
}

// Whoever fills in a board's title or picture must not write the page.
TEST(board_report, EscapesWhatComesFromOutside) {
  // The title holds a pair of braces, which must be printed and not taken for a placeholder when
  // the page is filled in. The picture holds a quote, which would end the src attribute if it
  // weren't escaped.
  const Json input = json(
      "{'board': {}, 'picture': 'iVBO\\'><script src=x>', 'args': {'title': 'a<b>{}', 'date': '<now>'},"
      " 'drc': {'errors': 1, 'violations': [{'rule': '<img src=x>'}]}}");
  const Json report = run("board_report", input);
  const std::string& page = report["text"].as_text();
  EXPECT_TRUE(contains(page, "<h1>a&lt;b&gt;{}</h1><p class=\"meta\">&lt;now&gt; &middot; "));
  EXPECT_TRUE(contains(page, R"(src="data:image/png;base64,iVBO&quot;&gt;&lt;script src=x&gt;">)"));
  EXPECT_TRUE(contains(page, "&lt;img src=x&gt;"));
  EXPECT_FALSE(contains(page, "<script"));
  EXPECT_FALSE(contains(page, "http")) << "the page loads nothing from outside";
  EXPECT_TRUE(report["picture"].is_true());
}

// A pad closed by solder mask can't be soldered at any fab, so the section is judged false here,
// where without such a pad it stays null.
TEST(board_report, TellsWhatKeepsTheBoardFromBeingMadeWithoutAFabsLimits) {
  const Json report =
      run("board_report", json("{'board': {'pads': [{'ref': 'U1', 'key': 'U1.1', 'closed': ['mask']}]}}"));
  EXPECT_TRUE(section_of(report, "Fab limits")["ok"].is_false());
  EXPECT_TRUE(contains(report["text"].as_text(), "The solder mask covers U1.1"));
  EXPECT_TRUE(report["picture"].is_false());
}

// No date is passed in args, so the page falls back on the time of the run, which has to be fixed
// for this text to hold. Hour, minute and second of one digit each check the leading zeros.
TEST(board_report, PrintsTheTimeItIsGiven) {
  EXPECT_TRUE(contains(run("board_report", json("{'board': {}}"))["text"].as_text(),
                       "<h1>board</h1><p class=\"meta\">2026-11-02 09:05:03 UTC"));
}

}  // namespace
}  // namespace eda
