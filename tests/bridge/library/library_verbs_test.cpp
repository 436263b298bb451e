// Searching and reading libraries, and the footprint editor's replies.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "lbr/new_library.h"
#include "tests/support/temporary_program.h"

namespace {

std::string library_of(std::initializer_list<const char*> components) {
  std::string names;
  for (const char* name : components) names += fill("<deviceset name=\"{}\"/>", {name});
  return "<eagle><library><packages><package name=\"LM-PACK\"/></packages><devicesets>" + names +
         "</devicesets></library></eagle>";
}

struct SearchCase {
  const char* name;
  const char* args;  // besides the folder
  const char* found;
  const char* best;
  int searched;
};

const SearchCase kSearchCases[] = {
    {"shortest name is best", R"({"query":"358"})", "LM358N LM358 lm358", "LM358", 4},
    {"exact name is best", R"({"query":"lm358n"})", "LM358N", "LM358N", 4},
    {"footprints", R"({"query":"pack","kind":"footprint"})", "LM-PACK LM-PACK", "LM-PACK", 4},
    {"letter case beyond ASCII", R"({"query":"ω"})", "Ω", "Ω", 4},
};

TEST(find_symbol, SearchesAFolder) {
  const TemporaryProgram program;
  const TemporaryFolder folder;
  folder.write("b.LBR", library_of({"LM358", "lm358", "Ω"}));
  folder.write("a.lbr", library_of({"LM358N"}));
  folder.write("c.lbr", "no library");
  folder.write("d.lbr", "<eagle/>");
  folder.write("e.lbr", "\xFF");
  folder.write("f.txt", library_of({"LM358"}));
  folder.write(".lbr", library_of({"LM358"}));
  for (const SearchCase& c : kSearchCases) {
    SCOPED_TRACE(c.name);
    Json args = *parse_json(c.args);
    args.set("folder", path_text(folder.path()));
    const Json reply = program.run("fusion_find_symbol", args);
    std::vector<std::string> names;
    for (const Json& match : reply["matches"].items()) names.push_back(match["name"].as_text());
    EXPECT_EQ(join(names, " "), c.found);
    EXPECT_EQ(reply["best"]["name"].as_text(), c.best);
    EXPECT_EQ(reply["searched"].as_int(), c.searched);
  }
}

TEST(find_symbol, NeedsSomethingToSearch) {
  const TemporaryProgram program;
  EXPECT_EQ(program.run("find_symbol")["error"].as_text(), "query is required");
  const Json args = *parse_json(R"({"query":"x","libraries":[]})");
  EXPECT_TRUE(program.run("find_symbol", args)["error"].as_text().starts_with("libraries [paths] or folder"));
}

class FootprintVerbsTest : public testing::Test {
 protected:
  Json edit(const char* request, const char* verb = "fusion_edit_footprint") const {
    Json args = Json::object({{"lbrPath", path}, {"libraryPath", ""}, {"name", "P"}});
    return program.run(verb, args.merge(*parse_json(request)));
  }

  TemporaryProgram program;
  TemporaryFolder folder;
  const std::string path = path_text(
      folder.write("my.lbr", replace_all(lbr::lbr_new_library_xml("x"), "<packages>",
                                         "<packages><package name=\"P\"><smd name=\"1\" x=\"0\" y=\"0\" dx=\"1\" "
                                         "dy=\"1\" layer=\"1\"/></package>")));
};

TEST_F(FootprintVerbsTest, EditAnswersTheNewFootprint) {
  const char* request = R"({"pads":[{"number":1,"set":{"sizeMm":[2,1]}}],"dryRun":true})";
  const Json planned = edit(request);
  EXPECT_EQ(planned["footprint"]["pads"][0]["sizeMm"][0].as_double(), 2);
  EXPECT_TRUE(planned["mutated"].is_false());
  EXPECT_FALSE(std::filesystem::exists(path + ".bak"));

  const Json written = edit(R"({"pads":[{"number":1,"set":{"sizeMm":[2,1]}}]})");
  EXPECT_EQ(written["footprint"], planned["footprint"]);
  EXPECT_EQ(written["summary"], planned["summary"]);
  EXPECT_EQ(written["backup"].as_text(), path + ".bak");
  EXPECT_TRUE(contains(read_file(path).text, "dx=\"2\""));
}

TEST_F(FootprintVerbsTest, EditExplainsItsFailures) {
  EXPECT_EQ(edit(R"({"name":""})")["errorCode"].as_text(), "bad_args");
  EXPECT_EQ(edit(R"({"lbrPath":"/nowhere.lbr"})")["error"].as_text(), "No such file or directory");
  EXPECT_EQ(edit(R"({"name":"p"})")["error"].as_text(), "no footprint p");
  const Json twice = edit(R"({"addPads":[{"number":2,"at":[0,0],"sizeMm":[1,1]}],
                              "pads":[{"number":1,"set":{"newNumber":2}}]})");
  EXPECT_EQ(twice["error"].as_text(), "pad 2 already exists in P");
  EXPECT_FALSE(std::filesystem::exists(path + ".bak"));
}

TEST_F(FootprintVerbsTest, ReadTakesANameOrAnId) {
  const std::string with_path = fill(R"({"libraryPath":"{}","libId":"{}"})", {path, "Any:p"});
  const Json footprint = edit(with_path.c_str(), "fusion_read_footprint");
  EXPECT_EQ(footprint["name"].as_text(), "P");
  EXPECT_TRUE(footprint["_hint"].as_text().starts_with("1 pad(s). "));
  EXPECT_EQ(
      edit(fill(R"({"libraryPath":"{}","libId":"Any:"})", {path}).c_str(), "read_footprint")["errorCode"].as_text(),
      "bad_args");
  EXPECT_EQ(edit(fill(R"({"libraryPath":"{}","name":"Q"})", {path}).c_str(), "read_footprint")["error"].as_text(),
            "no footprint Q; the library has P");
}

TEST_F(FootprintVerbsTest, ListsNamesPartsAndChecks) {
  const Json args = Json::object({{"libraryPath", path}});
  EXPECT_EQ(json_text(program.run("list_library", args)["footprints"]), R"(["P"])");
  EXPECT_EQ(program.run("library_parts", args)["totals"]["variants"].as_int(-1), 0);
  EXPECT_TRUE(program.run("preflight_lbr", args)["preflight"]["ok"].is_false());
}

constexpr const char* kSoic8 = R"({"name":"SOIC-8","pins":8,"pitch":1.27,"span":5.4,"padLength":1.55,"padWidth":0.6,
                                   "body":{"w":3.9,"l":4.9,"height":1.75},"dryRun":true})";

TEST_F(FootprintVerbsTest, LandPatternIsPlannedWithoutALibrary) {
  const Json plan = program.run("footprint_from_land_pattern", *parse_json(kSoic8));
  EXPECT_TRUE(plan["mutated"].is_false()) << plan;
  EXPECT_EQ(json_text(plan["padTable"][0]), R"(["1",-2.7,1.905,1.55,0.6])");
  EXPECT_EQ(plan["pads"].size(), 8u);
  EXPECT_GT(plan["lines"].as_int(), 4);
}

TEST_F(FootprintVerbsTest, LandPatternsOfAllFamiliesArePlanned) {
  const std::pair<const char*, int> cases[] = {
      {R"({"family":"chip","span":1.6,"padLength":0.9,"padWidth":0.95,"polarized":true})", 2},
      {R"({"family":"sot","leftPins":2,"rightPins":1,"pitch":0.95,"span":2,"padLength":1,"padWidth":0.6})", 3},
      {R"({"family":"quad","pinsPerSideX":3,"pinsPerSideY":5,"pitch":0.5,"span":3,"spanY":4,"padLength":0.8,"padWidth":0.25})",
       16},
      {R"({"family":"bga","rows":3,"cols":4,"pitch":0.5,"ballPad":0.27,"missing":["B2"]})", 11},
  };
  for (const auto& [given, pads] : cases) {
    Json args = *parse_json(given);
    args.merge(Json::object({{"name", "X"}, {"dryRun", true}}));
    const Json plan = program.run("footprint_from_land_pattern", args);
    EXPECT_EQ(plan["pads"].size(), static_cast<std::size_t>(pads)) << plan;
  }
}

TEST_F(FootprintVerbsTest, LandPatternBecomesAFootprint) {
  const char* verb = "fusion_footprint_from_land_pattern";
  const Json written = edit(fill(R"({"libraryPath":"{}","dryRun":false})", {path}).c_str(), verb);
  EXPECT_EQ(written["error"].as_text(), "dual needs span (mm)");
  EXPECT_TRUE(written["_hint"].is_text());

  Json args = *parse_json(kSoic8);
  args.set("dryRun", false);
  EXPECT_EQ(program.run(verb, args)["error"].as_text(), "libraryPath is required");
  args.set("libraryPath", path);
  const Json reply = program.run(verb, args);
  std::vector<std::string> keys;
  for (const auto& [key, value] : reply["data"].members()) keys.push_back(key);
  EXPECT_EQ(join(keys, " "),
            "footprint pads silkLines fabLines courtyardLines padAliases libraryState padTable courtyardMm engine "
            "body3d");
  const Json read = program.run("read_footprint", Json::object({{"libraryPath", path}, {"name", "SOIC-8"}}));
  EXPECT_EQ(json_text(read["pads"][7]["at"]), "[2.7,1.905]") << read;

  args.set("name", "soic-8");
  EXPECT_EQ(program.run(verb, args)["errorCode"].as_text(), "edit_refused");
}

TEST_F(FootprintVerbsTest, LintJudgesTheWholeLibraryOrTheNamesGiven) {
  Json args = Json::object({{"libraryPath", path}});
  const Json all = program.run("lint_library", args);
  EXPECT_EQ(all["findings"][0]["rule"].as_text(), "no_courtyard") << all;
  EXPECT_EQ(all["libraryPath"].as_text(), path);
  args.set("names", Json::array({"other"}));
  EXPECT_TRUE(program.run("lint_library", args)["findings"].empty());
  args.set("libraryPath", path_text(folder.write("text.lbr", "hello")));
  EXPECT_EQ(program.run("lint_library", args)["errorCode"].as_text(), "library_unreadable");
}

}  // namespace
