#include <gtest/gtest.h>

#include <set>

#include "core/system/files.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

class ProjectRename : public testing::Test {
 protected:
  ProjectRename() {
    for (const char* file : {"Hub.sch", "Hub.brd", "Hub.s#3", "Hub.SCH2", "Hub-old.sch", "notes.txt"})
      EXPECT_EQ(write_file(folder.path() / "Hub" / file, file), "");
  }

  Json rename(const std::string& project, std::string_view new_name, const Json& more = Json::object()) const {
    Json args = Json::object({{"project", path_text(folder.path()) + "/" + project}, {"newName", new_name}});
    return program.run("project_rename", args.merge(more));
  }

  std::set<std::string> files(const std::string& name) const {
    std::set<std::string> names;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder.path() / name))
      names.insert(entry.path().filename().string());
    return names;
  }

  const TemporaryFolder folder;
  const TemporaryProgram program;
};

}  // namespace

TEST_F(ProjectRename, FilesOfTheDesignAndItsFolderChangeTheirNameTogether) {
  const std::set<std::string> before = files("Hub");
  const Json planned = rename("Hub/", " Hub v2 ", Json::object({{"dryRun", true}}));
  EXPECT_EQ(planned["renamed"].size(), 4u) << planned;
  EXPECT_EQ(files("Hub"), before);
  const Json done = rename("Hub", "Hub v2");
  EXPECT_EQ(done["renamed"], planned["renamed"]) << done;
  EXPECT_EQ(files("Hub v2"),
            (std::set<std::string>{"Hub v2.sch", "Hub v2.brd", "Hub v2.s#3", "Hub.SCH2", "Hub-old.sch", "notes.txt"}));
}

TEST_F(ProjectRename, MayChangeOnlyTheLetterCase) {
  EXPECT_EQ(rename("Hub/Hub.sch", "HUB")["renamed"].size(), 4u);
  fs::rename(folder.write("probe", ""), folder.path() / "PROBE");
  if (!files("").contains("PROBE")) return;  // Wine says yes to such a renaming, and leaves the name
  EXPECT_TRUE(files("").contains("HUB") && files("HUB").contains("HUB.brd"));
}

TEST_F(ProjectRename, TakesAlongWhatThePlatformFindsUnderTheDesignsName) {
  folder.write("amp.sch", "");
  folder.write("AMP.BRD", "");
  const bool is_its_board = fs::exists(folder.path() / "amp.brd");
  EXPECT_TRUE(rename("amp.sch", "preamp")["success"].is_true());
  EXPECT_EQ(files(""), (std::set<std::string>{"Hub", "preamp.sch", is_its_board ? "preamp.BRD" : "AMP.BRD"}));
}

TEST_F(ProjectRename, RefusalsLeaveEverythingAsItWas) {
  folder.write("Hub/Taken.brd", "another design");
  const std::set<std::string> before = files("Hub");
  struct RefusalCase {
    const char* name;
    const char* project;
    std::string new_name;
    const char* code;
  };
  const RefusalCase cases[] = {
      {"no new name", "Hub", " ", "bad_args"},
      {"a path", "Hub", "a/b", "bad_args"},
      {"the folder above", "Hub/Hub.sch", "..", "bad_args"},
      {"a cut-off name", "Hub", std::string("a\0b", 3), "bad_args"},
      {"a device", "Hub", "aux", "bad_args"},
      {"a dot that Windows drops", "Hub", "Hub.", "bad_args"},
      {"too long", "Hub", std::string(65, 'x'), "bad_args"},
      {"no such design", "Nope", "New", "not_supported"},
      {"no design", "Hub/notes.txt", "New", "nothing_to_rename"},
      {"a name that is taken", "Hub", "Taken", "exists"},
      {"its own name", "Hub", "Hub", "exists"},
  };
  for (const RefusalCase& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(rename(c.project, c.new_name)["errorCode"], Json(c.code));
    EXPECT_EQ(files("Hub"), before);
  }
}
