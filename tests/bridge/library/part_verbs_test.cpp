// One part out of a library, and one into it.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

// Takes one part out of a library into a file of its own, and builds a part from text specs into a
// library, each with its refusals. The exported part has three devices: SO8 with a 3D model, DIP8
// without one, and one whose package LOST the library lacks. The package X belongs to no part.
// Both fixtures give their verb a full set of arguments that a test can replace one by one, and
// backups tell whether a file was there before.
const char* const kLibrary =
    "<eagle><drawing><library><packages><package name=\"SO8\"/><package name=\"DIP8\"/><package name=\"X\"/></packages>"
    "<packages3d><package3d name=\"SO8\" urn=\"urn:so8\" type=\"model\"><packageinstances>"
    "<packageinstance name=\"SO8\"/></packageinstances></package3d></packages3d>"
    "<symbols><symbol name=\"OPAMP\"/></symbols><devicesets>"
    "<deviceset name=\"LM/358\"><gates><gate name=\"A\" symbol=\"OPAMP\"/></gates><devices>"
    "<device name=\"\" package=\"SO8\"/><device name=\"D\" package=\"DIP8\"/><device name=\"L\" package=\"LOST\"/>"
    "</devices></deviceset></devicesets></library></drawing></eagle>";

class PartExportTest : public testing::Test {
 protected:
  // Merges the test's arguments last, so they win. The empty `libraryPath` is there to show that
  // it is passed over in favour of `lbrPath`.
  Json run(const char* args) const {
    Json all = Json::object({{"libraryPath", ""}, {"lbrPath", library}});
    return program.run("fusion_export_library_part", all.merge(*parse_json(args)));
  }

  TemporaryProgram program;
  TemporaryFolder folder;
  // Initialised from `folder`, which therefore has to be declared before it.
  const std::string library = path_text(folder.write("my.lbr", kLibrary));
};

TEST_F(PartExportTest, WritesTheWholePartOrOneFootprintOfIt) {
  const Json whole = run(R"({"part":"Any:lm/358"})");
  // Without an output folder the file goes beside the library. The slash in LM/358 can't be part
  // of a file name and becomes an underscore.
  const std::string path = path_text(folder.path() / "LM_358.lbr");
  EXPECT_EQ(whole["exports"]["symbol"].as_text(), path) << whole;
  // LOST is listed because a device names it, although there is no such package to copy.
  EXPECT_EQ(json_text(whole["packages"]), R"(["SO8","DIP8","LOST"])");
  EXPECT_EQ(whole["models"][0]["urn"].as_text(), "urn:so8");
  EXPECT_FALSE(contains(read_file(path).text, "name=\"X\""));

  // Puts a file in the way of the second export. Its content has to be found again in the backup.
  ASSERT_EQ(write_file(path, "a library of that name"), "");
  EXPECT_EQ(run(R"({"part":"LM/358"})")["backup"].as_text(), path + ".bak");
  EXPECT_EQ(read_file(path + ".bak").text, "a library of that name");

  const std::string other = path_text(folder.path() / "new" / "folder");
  // The output folder and its parent don't exist yet, so the verb has to make them. The footprint
  // is found despite its small letters, and the file name takes the library's spelling.
  const Json one = run(fill(R"({"part":"LM/358","footprint":"dip8","outputDir":"{}"})", {other}).c_str());
  EXPECT_EQ(one["exports"]["library"].as_text(), other + "/LM_358__DIP8.lbr") << one;
  EXPECT_EQ(program.run("list_library", Json::object({{"libraryPath", one["exports"]["library"]}}))["footprints"],
            Json::array({"DIP8"}));
  // The library's one model belongs to SO8, so an export of DIP8 has none.
  EXPECT_TRUE(one["models"].empty());
  EXPECT_EQ(run(R"({"part":"LM/358::DIP8"})")["packages"], Json::array({"DIP8"})) << "as answers list it";
}

TEST_F(PartExportTest, NeverReplacesTheLibraryItself) {
  // A library with the very name that the export would take, in the same folder. Writing would
  // replace the source with a part of itself, so it is refused.
  const std::string same = path_text(folder.write("LM_358.lbr", kLibrary));
  const Json reply = run(fill(R"({"part":"LM/358","lbrPath":"{}"})", {same}).c_str());
  EXPECT_EQ(reply["errorCode"].as_text(), "write_failed") << reply;
  EXPECT_EQ(read_file(same).text, kLibrary);
}

TEST_F(PartExportTest, SaysWhatIsMissing) {
  EXPECT_EQ(run(R"({"part":"LM358:"})")["errorCode"].as_text(), "bad_args");
  EXPECT_EQ(run(R"({"part":"A","lbrPath":"/nowhere.lbr"})")["libraryPath"].as_text(), "/nowhere.lbr");
  // X is in the library, but no device of this part uses it. The reply lists what can be asked
  // for, the whole part first and then one entry for each of its footprints.
  const Json unknown = run(R"({"part":"LM/358","footprint":"X"})");
  EXPECT_EQ(unknown["error"].as_text(), "no part LM/358::X in the library");
  EXPECT_EQ(json_text(unknown["parts"]), R"(["LM/358","LM/358::DIP8","LM/358::LOST","LM/358::SO8"])");
  folder.write("my.lbr", "hello");
  EXPECT_EQ(run(R"({"part":"A"})")["errorCode"].as_text(), "library_unreadable");
}

class PartImportTest : public testing::Test {
 protected:
  /// Imports into the library; `args` may replace what is given here.
  Json run(const char* args) const {
    // The footprint is given as the spec itself and the symbol as the path of a file holding one,
    // so both ways in are used. Pads 1 and 2 match the numbers of the two pins.
    Json all =
        Json::object({{"libraryPath", library},
                      {"footprintSpec", "META|SOIC2|small\nPAD|1|-1|0|1|1|rect|0|top|0\nPAD|2|1|0|1|1|rect|0|top|0"},
                      {"symbolSpec", symbol_spec}});
    return program.run("fusion_import_part", all.merge(*parse_json(args)));
  }

  TemporaryProgram program;
  TemporaryFolder folder;
  const std::string library = path_text(folder.path() / "new" / "parts.lbr");
  // Writes the spec into `folder`, so this too depends on the order of the members.
  const std::string symbol_spec =
      path_text(folder.write("r.txt", "META|R10K|resistor|R\nPIN|0|1|A|-100|0|left|100\nPIN|0|2|B|100|0|right|100"));
};

TEST_F(PartImportTest, WritesAPartThatIsReplacedByTheNextImport) {
  // `dryRun` comes as text here and has to count like the boolean.
  const Json planned = run(R"({"dryRun":"true"})");
  EXPECT_TRUE(planned["dryRun"].is_true()) << planned;
  EXPECT_FALSE(fs::exists(library));

  const Json written = run(R"({"params":{"MPN":"RC0603"}})");
  EXPECT_EQ(written["symbol"].as_text(), "R10K") << written;
  // There was no library before, so there is nothing to back up. The same import further down
  // finds one and does make a backup.
  EXPECT_TRUE(written["backup"].is_null());
  EXPECT_FALSE(written.contains("shell"));
  const Json parts = program.run("library_parts", Json::object({{"libraryPath", library}}));
  EXPECT_EQ(parts["totals"]["withMpn"].as_int(), 1) << parts;

  // The null takes away the path that `run` gives by default, and `pcbLib` steps in for it.
  const Json again = run(fill(R"({"libraryPath":null,"pcbLib":"{}"})", {library}).c_str());
  EXPECT_EQ(again["backup"].as_text(), library + ".bak");
}

TEST_F(PartImportTest, SaysThatTheBodyIsMissing) {
  // A blank symbol spec counts as none. The footprint is still written, hence `mutated`, but the
  // body has no component to go to, and the reply has to tell both.
  const Json reply = run(R"({"symbolSpec":" ","step":"C:\\x.step"})");
  EXPECT_TRUE(reply["mutated"].is_true());
  EXPECT_EQ(reply["failedAt"].as_text(), "add_body");
  EXPECT_TRUE(reply["error"].as_text().ends_with("(pass symbolSpec)")) << reply;
  EXPECT_FALSE(reply.contains("_hint"));
  EXPECT_TRUE(reply["steps"][1]["add_body"].is_false());
}

TEST_F(PartImportTest, RefusesWithoutTouchingTheLibrary) {
  const std::string foreign = path_text(folder.write("foreign.lbr", "\xFF"));
  // Each case replaces just what it needs of a good import. The second has two different libraries
  // and no `libraryPath` to decide between them, and the fifth has a pin 9 where the footprint has
  // pads 1 and 2.
  struct {
    std::string args, error_code;
  } const cases[] = {
      {R"({"libraryPath":""})", "bad_args"},
      {R"({"libraryPath":"","pcbLib":"a.lbr","schLib":"b.lbr"})", "bad_args"},
      {R"({"footprintSpec":"META|one line"})", "spec_unreadable"},
      {R"({"footprintSpec":"","symbolSpec":""})", "nothing_to_import"},
      {R"({"symbolSpec":"META|X\nPIN|0|9|A|0|0|left|0"})", "import_refused"},
      {fill(R"({"libraryPath":"{}"})", {foreign}), "library_unreadable"},
  };
  for (const auto& c : cases) {
    const Json reply = run(c.args.c_str());
    EXPECT_EQ(reply["errorCode"].as_text(), c.error_code) << c.args << reply;
    // Checked after each case, since a library written by one of them would also change what the
    // next one meets.
    EXPECT_FALSE(fs::exists(library));
  }
  EXPECT_EQ(read_file(foreign).text, "\xFF");
}

}  // namespace
