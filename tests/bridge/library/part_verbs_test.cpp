// One part out of a library, and one into it.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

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
  Json run(const char* args) const {
    Json all = Json::object({{"libraryPath", ""}, {"lbrPath", library}});
    return program.run("fusion_export_library_part", all.merge(*parse_json(args)));
  }

  TemporaryProgram program;
  TemporaryFolder folder;
  const std::string library = folder.write("my.lbr", kLibrary).string();
};

TEST_F(PartExportTest, WritesTheWholePartOrOneFootprintOfIt) {
  const Json whole = run(R"({"part":"Any:lm/358"})");
  const std::string path = (folder.path() / "LM_358.lbr").string();
  EXPECT_EQ(whole["exports"]["symbol"].as_text(), path) << whole;
  EXPECT_EQ(json_text(whole["packages"]), R"(["SO8","DIP8","LOST"])");
  EXPECT_EQ(whole["models"][0]["urn"].as_text(), "urn:so8");
  EXPECT_FALSE(contains(read_file(path).text, "name=\"X\""));

  const std::string other = (folder.path() / "new" / "folder").string();
  const Json one = run(fill(R"({"part":"LM/358","footprint":"dip8","outputDir":"{}"})", {other}).c_str());
  EXPECT_EQ(one["exports"]["library"].as_text(), other + "/LM_358__DIP8.lbr") << one;
  EXPECT_EQ(program.run("list_library", Json::object({{"libraryPath", one["exports"]["library"]}}))["footprints"],
            Json::array({"DIP8"}));
  EXPECT_TRUE(one["models"].empty());
}

TEST_F(PartExportTest, NeverReplacesTheLibraryItself) {
  const std::string same = folder.write("LM_358.lbr", kLibrary).string();
  const Json reply = run(fill(R"({"part":"LM/358","lbrPath":"{}"})", {same}).c_str());
  EXPECT_EQ(reply["errorCode"].as_text(), "write_failed") << reply;
  EXPECT_EQ(read_file(same).text, kLibrary);
}

TEST_F(PartExportTest, SaysWhatIsMissing) {
  EXPECT_EQ(run(R"({"part":"LM358:"})")["errorCode"].as_text(), "bad_args");
  EXPECT_EQ(run(R"({"part":"A","lbrPath":"/nowhere.lbr"})")["libraryPath"].as_text(), "/nowhere.lbr");
  const Json unknown = run(R"({"part":"LM/358","footprint":"X"})");
  EXPECT_EQ(unknown["error"].as_text(), "no part LM/358::X in the library");
  EXPECT_EQ(json_text(unknown["parts"]), R"(["LM/358","LM/358::DIP8","LM/358::LOST","LM/358::SO8"])");
  folder.write("my.lbr", "hello");
  EXPECT_EQ(run(R"({"part":"A"})")["errorCode"].as_text(), "library_unreadable");
}

}  // namespace
