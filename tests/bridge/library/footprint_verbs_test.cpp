// Footprints through their verbs: edited, read, and made from a datasheet's land pattern.

#include "core/base/text.h"
#include "lbr/new_library.h"
#include "tests/bridge/library/library_on_disk.h"

namespace {

// Runs the footprint verbs through the program's front door against a small library on disk, and
// compares the JSON replies with the file that is left. The library is a new, empty one whose
// package list gets one package P with pad 1, a square of 1 mm. Calls through `run` get the
// fixture's library path put in, and calls through `program.run` go without it, so those show how
// a verb deals with another library or with none. Edits are tried dry first and then for real,
// where a `.bak` file is the sign that something was written.
class FootprintVerbs : public LibraryOnDisk {
 protected:
  FootprintVerbs()
      : LibraryOnDisk(replace_all(
            lbr::lbr_new_library_xml("x"), "<packages>",
            R"(<packages><package name="P"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package>)")) {}

  bool has_backup() const { return std::filesystem::exists(path + ".bak"); }
};

// A dry run and the real run get the same edit, and their footprint and summary have to be equal,
// so a caller can rely on the plan. The dry run has to come first, while there is no backup yet.
TEST_F(FootprintVerbs, EditAnswersTheNewFootprint) {
  const Json planned =
      run("edit_footprint", R"({"name": "P", "pads": [{"number": 1, "set": {"sizeMm": [2, 1]}}], "dryRun": true})");
  EXPECT_EQ(planned["footprint"]["pads"][0]["sizeMm"][0].as_double(), 2);
  EXPECT_TRUE(planned["mutated"].is_false());
  EXPECT_FALSE(has_backup());

  const Json written = run("edit_footprint", R"({"name": "P", "pads": [{"number": 1, "set": {"sizeMm": [2, 1]}}]})");
  EXPECT_EQ(written["footprint"], planned["footprint"]);
  EXPECT_EQ(written["summary"], planned["summary"]);
  EXPECT_EQ(written["backup"].as_text(), path + ".bak");
  EXPECT_TRUE(contains(text(), R"(dx="2")"));
}

TEST_F(FootprintVerbs, EditExplainsItsFailures) {
  // Names are matched here with their letter case, so p doesn't find P. In the last case pad 1
  // becomes 2 in the same call that adds a pad 2, and the clash is noticed although the library
  // had no pad 2 before.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"name": ""})", "libraryPath and name (the footprint) are required"},
      {R"({"name": "p"})", "no footprint p"},
      {R"({"name": "P", "addPads": [{"number": 2, "at": [0, 0], "sizeMm": [1, 1]}],
           "pads": [{"number": 1, "set": {"newNumber": 2}}]})",
       "pad 2 already exists in P"},
  };
  for (const auto& [args, error] : cases) EXPECT_EQ(run("edit_footprint", args)["error"].as_text(), error);
  EXPECT_FALSE(has_backup());

  // Goes past the fixture's `run`, which would put in `libraryPath` and so hide what `lbrPath`
  // alone does.
  const Json elsewhere = Json::object({{"lbrPath", "/nowhere.lbr"}, {"name", "P"}});
  EXPECT_EQ(program.run("edit_footprint", elsewhere)["error"].as_text(), "No such file or directory");
}

TEST_F(FootprintVerbs, ReadTakesANameOrAnId) {
  // Unlike the name of an edit, a `libId` finds P by p. What stands before the colon needn't name
  // a library, but an empty name after it is refused.
  const Json footprint = run("read_footprint", R"({"libId": "Any:p"})");
  EXPECT_EQ(footprint["name"].as_text(), "P");
  EXPECT_TRUE(footprint["_hint"].as_text().starts_with("1 pad(s). "));
  EXPECT_EQ(run("read_footprint", R"({"libId": "Any:"})")["errorCode"].as_text(), "bad_args");
  EXPECT_EQ(run("read_footprint", R"({"name": "Q"})")["error"].as_text(), "no footprint Q; the library has P");
}

constexpr const char* kSoic8 = R"({"name": "SOIC-8", "pins": 8, "pitch": 1.27, "span": 5.4, "padLength": 1.55,
                                   "padWidth": 0.6, "body": {"w": 3.9, "l": 4.9, "height": 1.75}})";

TEST_F(FootprintVerbs, ALandPatternIsPlannedWithoutALibrary) {
  const Json plan =
      program.run("footprint_from_land_pattern", parse_json(kSoic8)->merge(Json::object({{"dryRun", true}})));
  EXPECT_TRUE(plan["mutated"].is_false()) << plan;
  // Pad 1 is at half the span, 5.4 / 2 = 2.7, to the left. Four pads on a side at 1.27 put the
  // first one 1.5 pitches above the middle, at 1.905.
  EXPECT_EQ(json_text(plan["padTable"][0]), R"(["1",-2.7,1.905,1.55,0.6])");
  EXPECT_EQ(plan["pads"].size(), 8u);
  EXPECT_GT(plan["lines"].as_int(), 4);
}

TEST_F(FootprintVerbs, LandPatternsOfAllFamiliesArePlanned) {
  // The pads follow from the numbers given: the sot has 2 + 1 = 3, the quad 2 * (3 + 5) = 16, and
  // the bga 3 * 4 = 12 balls less the missing B2, which makes 11.
  const std::pair<const char*, std::size_t> cases[] = {
      {R"({"family": "chip", "span": 1.6, "padLength": 0.9, "padWidth": 0.95, "polarized": true})", 2},
      {R"({"family": "sot", "leftPins": 2, "rightPins": 1, "pitch": 0.95, "span": 2, "padLength": 1,
           "padWidth": 0.6})",
       3},
      {R"({"family": "quad", "pinsPerSideX": 3, "pinsPerSideY": 5, "pitch": 0.5, "span": 3, "spanY": 4,
           "padLength": 0.8, "padWidth": 0.25})",
       16},
      {R"({"family": "bga", "rows": 3, "cols": 4, "pitch": 0.5, "ballPad": 0.27, "missing": ["B2"]})", 11},
  };
  for (const auto& [pattern, pads] : cases) {
    const Json plan = program.run("footprint_from_land_pattern",
                                  parse_json(pattern)->merge(Json::object({{"name", "X"}, {"dryRun", true}})));
    EXPECT_EQ(plan["pads"].size(), pads) << plan;
  }
}

TEST_F(FootprintVerbs, ALandPatternBecomesAFootprint) {
  const Json data = change("footprint_from_land_pattern", kSoic8);
  std::vector<std::string> keys;
  for (const auto& [key, value] : data.members()) keys.push_back(key);
  // Compares the keys in their order, so a new, lost or moved key of the reply fails here.
  EXPECT_EQ(join(keys, " "),
            "footprint pads silkLines fabLines courtyardLines padAliases libraryState padTable courtyardMm engine "
            "body3d");
  const Json read = run("read_footprint", R"({"name": "SOIC-8"})");
  // Pad 8 lies opposite pad 1 at the same height, because the numbers go down the left side and up
  // the right one.
  EXPECT_EQ(json_text(read["pads"][7]["at"]), "[2.7,1.905]") << read;
}

TEST_F(FootprintVerbs, ALandPatternTellsItsWarnings) {
  const Json sot = *parse_json(R"({"name": "SOT-23", "family": "sot", "leftPins": 2, "rightPins": 1, "pitch": 0.95,
                                   "span": 2, "padLength": 1, "padWidth": 1})");
  // Merges into a copy, since the same pattern is written below without `dryRun`. A pad width of 1
  // at a pitch of 0.95 makes neighbours overlap by 0.05.
  const Json plan = program.run("footprint_from_land_pattern", Json(sot).merge(Json::object({{"dryRun", true}})));
  EXPECT_EQ(plan["warnings"].size(), 2u) << plan;  // the pads touch, too
  EXPECT_EQ(change("footprint_from_land_pattern", json_text(sot))["warnings"], plan["warnings"]);
}

TEST_F(FootprintVerbs, ALandPatternIsRefusedWithWhatItNeeds) {
  const Json incomplete = run("footprint_from_land_pattern", R"({"name": "X"})");
  // Without a family the pattern counts as dual, and the error names the first number that this
  // family lacks.
  EXPECT_EQ(incomplete["error"].as_text(), "dual needs span (mm)");
  EXPECT_TRUE(incomplete["_hint"].is_text());
  EXPECT_EQ(program.run("footprint_from_land_pattern", *parse_json(kSoic8))["error"].as_text(),
            "libraryPath is required");
  // A footprint p is refused beside P, so here the letter case makes no new name.
  const Json taken = parse_json(kSoic8)->merge(Json::object({{"name", "p"}}));
  EXPECT_EQ(run("footprint_from_land_pattern", json_text(taken))["errorCode"].as_text(), "edit_refused");
}

}  // namespace
