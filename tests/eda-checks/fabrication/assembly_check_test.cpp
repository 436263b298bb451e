/*
 * Checks the verdicts of `assembly_check` on its two services, economic and standard. `check()`
 * builds a board that passes both, and each case spoils one thing in its parts, arguments or
 * stack; `broken()` then collects the reasons each service gives for refusing. Tests whose outline
 * or fiducials differ build their input themselves. An empty text from `broken()` stands for
 * acceptance throughout.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// Two pads of a part, so many mm apart.
std::string chip(std::string_view ref, std::string_view mm) {
  // The pads share x and lie at y = 0 and y = `mm`, so `mm` is directly the distance between their
  // centres.
  return fill("{'ref': '{}', 'x': 5, 'y': 0}, {'ref': '{}', 'x': 5, 'y': {}}", {ref, ref, mm});
}

// `components` follows other entries and must begin with a comma, while `pads` comes behind a
// comma already and must be neither empty nor begin with one. The default part, with 0.95 mm
// between its pads, passes both services.
struct Parts {
  const char* components = "";
  std::string pads = chip("R1", "0.95");
};

/// A board of 100 x 80 mm and 1.6 mm with four fiducials.
Json check(const Parts& parts, std::string_view args = "{'lcscMissing': []}",
           std::string_view stack = "{'totalUm': 1600, 'copperLayers': 2}") {
  // The four fiducials are recognised in different ways: by a component's reference, by its
  // pattern, and twice by a pad's name, in either case.
  return run("assembly_check",
             json(fill("{'board': {'outline': [[0, 0], [100, 0], [100, 80], [0, 80]], 'components': [{'ref': 'fid1'},"
                       "{'ref': 'X9', 'pattern': 'Fiducial_1mm'}{}], 'pads': [{'name': 'FID3'}, {'name': 'fid4'}, {}]},"
                       "'stack': {}, 'args': {}}",
                       {parts.components, parts.pads, stack, args})));
}

/// The details of what a tier's rules refuse.
std::string broken(const Json& tier) {
  std::vector<std::string> details;
  for (const Json& rule : tier["rules"].items()) {
    // Only an explicit false counts, so a rule that leaves `ok` open for lack of data doesn't
    // appear as a refusal.
    if (rule["ok"].is_false()) details.push_back(rule["detail"].as_text());
  }
  return join(details, "; ");
}

// `economic` and `standard` hold the expected output of `broken()` for each service.
struct TierCase {
  const char* name;
  Parts parts;
  const char* args;
  const char* stack;
  const char* economic;
  const char* standard;
};

// An empty list says that no line lacks its number, whereas "{}" says nothing about the bill.
constexpr const char* kAllLines = "{'lcscMissing': []}";
constexpr const char* kUsual = "{'totalUm': 1600, 'copperLayers': 2}";

// Distances count between different pins: J1's pads 0.1 mm apart share GND, its wide lands at 9
// and 9.3 overlap, and U1's pads at 9 and 9.1 are on different layers, so none of these sets the
// pitch. "c0603m" is read as a metric size, smaller than an imperial 0402, while "_0603MP" isn't.
// X1 on the bottom has no pads here and isn't listed. A panel of 50 x 60 mm suits the economic
// service but is too small for the standard one.
const TierCase kTiers[] = {
    {"ready", {}, kAllLines, kUsual, "", ""},
    {"nothing known about the stack-up or the numbers", {}, "{}", "{}", "", ""},
    {"thick, with many layers", {}, kAllLines, "{'totalUm': 2000, 'copperLayers': 8}", "2 mm; 8 layers", ""},
    {"a part below",
     {", {'ref': 'R1', 'side': 'bottom'}, {'ref': 'X1', 'side': 'bottom'}"},
     kAllLines,
     kUsual,
     "1 part(s) on the bottom: [R1]",
     ""},
    {"a part below and a small one that aren't placed",
     {", {'ref': 'R1', 'side': 'bottom', 'placed': false}, {'ref': 'C9', 'pattern': 'c0201', 'placed': false}",
      chip("R1", "0.2")},
     kAllLines,
     kUsual,
     "",
     ""},
    {"two pads for one pin",
     {"", chip("R1", "0.95") + ", {'ref': 'J1', 'x': 9, 'net': 'GND'}, {'ref': 'J1', 'x': 9.1, 'net': 'GND'}, {'ref': "
                               "'J1', 'x': 9.6, 'net': 'VBUS'}"},
     kAllLines,
     kUsual,
     "",
     ""},
    {"a shield's lands that lie on each other",
     {"", chip("R1", "0.95") + ", {'ref': 'J1', 'x': 9, 'sizeX': 1, 'sizeY': 1}, {'ref': 'J1', 'x': 9.3, 'sizeX': 1, "
                               "'sizeY': 1}, {'ref': 'J1', 'x': 10.3, 'sizeX': 0.3, 'sizeY': 1}"},
     kAllLines,
     kUsual,
     "",
     ""},
    {"1.6 mm by its layers", {}, kAllLines, "{'totalUm': 1670, 'copperLayers': 2}", "", ""},
    {"a small footprint",
     {", {'ref': 'C9', 'pattern': 'c0603m'}"},
     kAllLines,
     kUsual,
     "smallest two-pad part R1 (pad centres 0.95 mm); footprints named under 0402: [{ref:C9,footprint:c0603m}]",
     ""},
    {"an imperial 0603 with a letter behind it", {", {'ref': 'C9', 'pattern': '_0603MP'}"}, kAllLines, kUsual, "", ""},
    {"pads close together",
     {"", chip("R1", "0.95") + "," + chip("C1", "0.5")},
     kAllLines,
     kUsual,
     "smallest two-pad part C1 (pad centres 0.5 mm)",
     ""},
    {"pins close together",
     {"", chip("U1", "0.35") + ", {'ref': 'U1', 'x': 9}, {'ref': 'U1', 'x': 9.1, 'layer': 'B.Cu'}"},
     kAllLines,
     kUsual,
     "finest 0.35 mm on U1",
     ""},
    {"lines without a number",
     {},
     "{'lcscMissing': 3}",
     kUsual,
     "3 line(s) without one: find them (zurn-parts-search, zurn-jlcpcb) or consign them",
     "3 line(s) without one: find them (zurn-parts-search, zurn-jlcpcb) or consign them"},
    {"lines whose parts are known",
     {},
     "{'lcscMissing': [{'designators': ['R1', 'R2']}, {'designators': ['C1']}]}",
     kUsual,
     "2 line(s) without one: find them (zurn-parts-search, zurn-jlcpcb) or consign them",
     "2 line(s) without one: find them (zurn-parts-search, zurn-jlcpcb) or consign them"},
    {"a bill that can't be read",
     {},
     "{'billProblem': 'Fusion is busy'}",
     kUsual,
     "the bill can't be read: Fusion is busy",
     "the bill can't be read: Fusion is busy"},
    {"too large a panel", {}, "{'panelMm': [300, 200]}", kUsual, "300 x 200 mm", "300 x 200 mm"},
    {"a small panel is still too small for one", {}, "{'panelMm': [50, 60]}", kUsual, "", "50 x 60 mm"},
};

TEST(assembly_check, TestsBothServices) {
  for (const TierCase& c : kTiers) {
    SCOPED_TRACE(c.name);
    const Json answer = check(c.parts, c.args, c.stack);
    // The economic details contain lists with quoted names; dropping the quotes keeps the expected
    // texts readable.
    EXPECT_EQ(replace_all(broken(answer["economic"]), "\"", ""), c.economic);
    EXPECT_EQ(broken(answer["standard"]), c.standard);
    const bool economic = std::string_view(c.economic).empty(), standard = std::string_view(c.standard).empty();
    // The economic service is preferred when both accept the board; with neither, `service` is
    // null.
    EXPECT_EQ(plain(answer["service"]), economic ? "economic" : standard ? "standard" : "null");
  }
}

TEST(assembly_check, SaysWhenAPanelMakesItReady) {
  // Builds a square board with one part and no fiducials. The 80 mm case expects false, so missing
  // fiducials alone don't make a panel the answer.
  const auto helps = [](const char* size, const char* side, const char* args) {
    return run("assembly_check",
               json(fill(
                   "{'board': {'outline': [[0, 0], [{}, 0], [{}, {}], [0, {}]], 'components': [{'ref': 'R1', 'side': "
                   "'{}'}], 'pads': [{}]}, 'args': {}}",
                   {size, size, size, size, side, chip("R1", "0.95"), args})))["panelHelps"]
        .is_true();
  };
  // The part below rules out the economic service and 30 mm is too small for the standard one, so
  // a larger panel opens the latter.
  EXPECT_TRUE(helps("30", "bottom", "{'lcscMissing': 3}")) << "the numbers are another matter";
  EXPECT_FALSE(helps("30", "top", "{'lcscMissing': 3}")) << "ready as it is, but for its numbers";
  EXPECT_FALSE(helps("80", "bottom", "{}")) << "large enough";
  EXPECT_FALSE(helps("600", "top", "{}")) << "a panel would be larger still";
}

TEST(assembly_check, TakesAPanelAsWhatItIs) {
  const auto refused = [](const char* width, const char* separation) {
    // The `panel` member marks the outline as that of a finished panel. `copies` leads R1_2 back
    // to R1, which is why two parts on the bottom are reported as one.
    const Json answer = run(
        "assembly_check",
        json(fill("{'board': {'outline': [[0, 0], [{}, 0], [{}, 90], [0, 90]], 'panel': {'separation': '{}', 'copies': "
                  "{'R1_2': 'R1'}}, 'components': [{'ref': 'R1', 'side': 'bottom'}, {'ref': 'R1_2', 'side': 'bottom'}],"
                  "'pads': [{'name': 'FID1'}, {'name': 'FID2'}, {}, {}]}, 'args': {}}",
                  {width, width, separation, chip("R1", "0.95"), chip("R1_2", "0.95"), kAllLines})));
    return replace_all(broken(answer["economic"]), "\"", "") + " | " + broken(answer["standard"]);
  };
  // V-scoring closes the economic service alone; the standard one accepts this panel with two
  // fiducials.
  EXPECT_EQ(refused("85", "vscore"),
            "1 part(s) on the bottom: [R1]; JLCPCB offers them with Standard assembly only | ");
  // A single board may measure up to 470 x 500 mm, but as a panel 260 mm is too wide for both
  // services.
  EXPECT_EQ(refused("260", "tabs"), "260 x 90 mm; 1 part(s) on the bottom: [R1] | 260 x 90 mm");
}

TEST(assembly_check, AsksForFiducialsInTheStandardServiceOnly) {
  const Json answer = run(
      "assembly_check", json(fill("{'board': {'outline': [[0, 0], [90, 0], [90, 90], [0, 90]], 'components': [{'ref': "
                                  "'R1'}], 'pads': [{}]}}",
                                  {chip("R1", "0.95")})));
  EXPECT_EQ(broken(answer["economic"]), "");
  EXPECT_EQ(broken(answer["standard"]), "0 fiducial(s) on the board: add 3 or ship it in a panel with rails");
  const Json marked = check({"", chip("R1", "0.95")});
  // The rule is picked by its position, so a rule inserted before it would break this line. The
  // detail is filled in even when the rule is met.
  EXPECT_EQ(marked["standard"]["rules"][3]["detail"].as_text(), "4 fiducial(s) on the board");
}

TEST(assembly_check, DescribesTheBoard) {
  // The components `fid1` and X9 are fiducials and don't count as parts, which leaves R1. The
  // drilled pad makes J1 a through-hole part, and a two-pad chip gives no pin pitch, hence the
  // null.
  const Json answer = check({", {'ref': 'R1'}", chip("R1", "0.95") + ", {'ref': 'J1', 'drill': 1}"});
  EXPECT_EQ(plain(answer["board"]),
            "{parts:1,bottomSideParts:[],finestPitch:null,smallestChip:{padCentresMm:0.95,ref:R1},tinyFootprints:[],"
            "fiducials:4,throughHoleParts:[J1]}");
  EXPECT_EQ(answer["economic"]["rules"][0]["rule"].as_text(), "board 10 x 10 to 470 x 500 mm");
  EXPECT_EQ(run("assembly_check", json("{'board': {}}"))["errorCode"].as_text(), "no_outline");
}

}  // namespace
}  // namespace eda
