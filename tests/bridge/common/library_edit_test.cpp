// What happens to the file around an edit of a library.

#include "bridge/common/library_edit.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/base/text.h"
#include "core/system/files.h"
#include "lbr/new_library.h"
#include "lbr/xml.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

/// A library with these packages.
std::string library_with(std::string_view packages) {
  // Relies on the new library spelling its empty list with an opening <packages> tag; without that
  // text nothing would be inserted and the tests would run on a library with no footprint.
  return replace_all(lbr::lbr_new_library_xml("test"), "<packages>", "<packages>" + std::string(packages));
}

// Gives each test its own program and its own my.lbr with the one empty footprint A. Most tests
// edit through copy, which goes the whole way from command to file, and then compare the text on
// the disk.
class LibraryEditTest : public testing::Test {
 protected:
  /// Copies the footprint A of `path` to `to`.
  Json copy(const std::string& path, const std::string& to, const Json& more = Json::object()) const {
    // What "more" holds wins over the arguments set here: with {"from": "Z"} the command asks for
    // a footprint Z that the library doesn't have.
    Json args = Json::object({{"libraryPath", path}, {"from", "A"}, {"to", to}});
    return program.run("fusion_copy_footprint", args.merge(more));
  }
  static std::string text_of(const fs::path& path) { return read_file(path).text; }

  TemporaryProgram program;
  TemporaryFolder folder;
  const std::string text = library_with("<package name=\"A\"/>");
  // Writes the file while the fixture is being built. Members are built in the order of their
  // declaration, so folder and text have to stand above this one.
  const std::string path = path_text(folder.write("my.lbr", text));
};

TEST_F(LibraryEditTest, KeepsTheOldLibraryBesideTheNewOne) {
  // The path goes in with backslashes and must come back with forward slashes, in the library's
  // name as well as in that of the backup.
  const Json reply = copy(replace_all(path, "/", "\\"), "B");
  EXPECT_EQ(json_text(reply["data"]), R"({"from":"A","to":"B","primitives":0})");
  EXPECT_EQ(reply["libraryPath"], Json(path));
  EXPECT_EQ(reply["backup"], Json(path + ".bak"));
  EXPECT_EQ(reply.members().back().first, "_hint");
  EXPECT_EQ(text_of(path + ".bak"), text);
  EXPECT_TRUE(contains(text_of(path), "<package name=\"B\" />"));

  // The plain .bak is the state just before the latest edit: after the copy to C it holds the
  // library with A and B, no longer the first text.
  const std::string second = text_of(path);
  copy(path, "C");
  EXPECT_EQ(text_of(path + ".bak"), second);
}

TEST_F(LibraryEditTest, TellsWhoCorrectsAPartThatPlacedOnesStay) {
  // Replaces the empty footprint by one that has a pad 1, since the edit_footprint call below
  // moves that pad.
  folder.write("my.lbr",
               library_with(R"(<package name="A"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package>)"));
  // The order counts: set_models and set_params name the symbol R, which the first call creates.
  const std::pair<const char*, const char*> calls[] = {
      {"create_symbol", R"({"name": "R", "designator": "R", "pins": "1,A,left,300"})"},
      {"set_models", R"({"symbolName": "R", "footprint": "A"})"},
      {"set_params", R"({"symbolName": "R", "params": {"VALUE": "1k"}})"},
      {"edit_footprint", R"({"name": "A", "pads": [{"number": "1", "at": [1, 0]}]})"},
  };
  for (const auto& [verb, args] : calls) {
    const Json reply = program.run(verb, Json::object({{"libraryPath", path}}).merge(*parse_json(args)));
    // A new symbol can't have been placed yet, whereas the other three calls change something that
    // a design may already use. So the hint about placed parts is expected from those three and
    // not from create_symbol.
    const bool corrects = std::string_view(verb) != "create_symbol";
    EXPECT_EQ(reply["_hint"].as_text().ends_with(kPlacedPartsHint), corrects) << reply;
  }
}

TEST_F(LibraryEditTest, KeepsWhatSomebodyHasDrawnThroughAllLaterEdits) {
  // A failed ASSERT leaves this lambda and not the test, so the checks after it still run.
  const auto edit_often = [&](const std::string& name) {
    for (const char* number : {"1", "2", "3"}) ASSERT_EQ(copy(path, name + number)["success"], Json(true));
  };
  edit_often("B");
  // After three edits the plain .bak can no longer hold the first text, as each edit puts its own
  // predecessor there. The text that no edit has made must therefore survive under a numbered
  // name.
  EXPECT_EQ(text_of(path + "-2.bak"), text);
  const std::string redrawn = library_with("<package name=\"A\"/><package name=\"HIS\"/>");
  // Written past the program, as by somebody at another editor. The next edit finds a text that
  // isn't its own last result, and this one has to get a numbered backup too, beside the first.
  folder.write("my.lbr", redrawn);
  edit_often("C");
  EXPECT_EQ(text_of(path + "-3.bak"), redrawn);
  EXPECT_FALSE(fs::exists(path + "-4.bak")) << "a step between two edits";
}

TEST_F(LibraryEditTest, KeepsWhatSomebodySavesMeanwhile) {
  const auto saved = [&](const std::string& mark) { return library_with("<package name=\"" + mark + "\"/>"); };
  int saves = 0;
  const auto edit = [&](int wanted) {
    // The callback runs once for each attempt. While fewer than "wanted" saves have been made it
    // changes the file under the edit, which forces another attempt on the new text.
    return edit_library_file(path, false, false, [&](LibraryDraft&) {
      if (saves < wanted) folder.write("my.lbr", saved("his" + std::to_string(++saves)));
      return Json::object();
    });
  };
  // Two attempts meet a save, his1 and then his2; the third finds the file unchanged and writes.
  // The backup is therefore his2, the text that the edit really replaced.
  EXPECT_EQ(edit(2).end, LibraryEdit::End::written);
  EXPECT_TRUE(contains(text_of(path), "his2"));
  EXPECT_EQ(text_of(path + ".bak"), saved("his2"));
  // Here a save meets each attempt, so the edit has to give up before the hundredth and leave the
  // file as last saved; "saves" tells which text that was.
  EXPECT_EQ(edit(100).end, LibraryEdit::End::not_written);
  EXPECT_EQ(text_of(path), saved("his" + std::to_string(saves)));
}

TEST_F(LibraryEditTest, RefusesAWriteProtectedLibrary) {
  // On POSIX systems a file can be replaced by renaming another over it even if it is read-only,
  // so a refusal doesn't come by itself from the way of writing.
  fs::permissions(path, fs::perms::owner_read);
  EXPECT_EQ(copy(path, "B")["errorCode"], Json("write_failed"));
  EXPECT_EQ(text_of(path), text);
}

TEST_F(LibraryEditTest, KeepsModeAndLink) {
  // Reading for others but not for the group is a mix that a newly made file hardly gets by
  // default, so a lost mode shows.
  fs::permissions(path, fs::perms::owner_read | fs::perms::owner_write | fs::perms::others_read);
  const fs::path link = folder.path() / "link.lbr";
  std::error_code no_links;
  // The form with an error code doesn't throw, which lets a platform without symbolic links skip
  // the test instead of failing it.
  fs::create_symlink(path, link, no_links);
  if (no_links) GTEST_SKIP() << "this platform has neither";
  EXPECT_TRUE(copy(path_text(link), "B")["mutated"].is_true());
  // Renaming a new file onto the link would turn it into a plain file and leave the library behind
  // it unedited; this check and the last one rule that out.
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write | fs::perms::others_read);
  EXPECT_TRUE(contains(text_of(path), "\"B\""));
}

struct UntouchedCase {
  const char* name;
  std::string text;
  Json more;
  const char* error_code;  // null: a success
};

TEST_F(LibraryEditTest, WritesNothingUnlessAllIsWell) {
  // The third case asks for a dry run and still fails, because of two pads with the same number: a
  // dry run goes through the preflight as well.
  const UntouchedCase cases[] = {
      {"dry run", text, Json::object({{"dryRun", true}}), nullptr},
      {"refused", text, Json::object({{"from", "Z"}}), "edit_refused"},
      {"would not open in Fusion", library_with("<package name=\"A\"><smd name=\"1\"/><smd name=\"1\"/></package>"),
       Json::object({{"dryRun", true}}), "lbr_preflight_failed"},
      {"not UTF-8", text + "\xFF", {}, "library_unreadable"},
      {"not XML", "nothing", {}, "edit_refused"},
  };
  for (const UntouchedCase& c : cases) {
    SCOPED_TRACE(c.name);
    folder.write("my.lbr", c.text);
    const Json reply = copy(path, "B", c.more);
    EXPECT_EQ(reply["success"].is_true(), !c.error_code);
    EXPECT_EQ(reply["errorCode"].as_text(), c.error_code ? c.error_code : "");
    EXPECT_FALSE(reply["mutated"].is_true());
    EXPECT_EQ(text_of(path), c.text);
    // A backup made for an edit that writes nothing would push out the one kept by the last real
    // edit. The check also needs the earlier cases to have left none, as they share the folder.
    EXPECT_FALSE(fs::exists(path + ".bak"));
  }
}

TEST_F(LibraryEditTest, WritesNothingWithoutABackup) {
  // A folder in the place of the backup makes that write fail without a change of permissions.
  fs::create_directory(path + ".bak");
  EXPECT_EQ(copy(path, "B")["errorCode"].as_text(), "write_failed");
  EXPECT_EQ(text_of(path), text);
}

TEST_F(LibraryEditTest, NeedsALibrary) {
  EXPECT_EQ(program.run("copy_footprint", Json::object())["error"].as_text(), "libraryPath is required");
  // An empty path isn't taken for a missing one: it gets as far as the reading, and the message
  // ends after its blank because there is no name to put there.
  EXPECT_EQ(copy("", "B")["error"].as_text(), "cannot read ");
  EXPECT_EQ(copy(path + "x", "B")["errorCode"].as_text(), "library_unreadable");
  const std::string unreadable = path_text(folder.path());  // as one that another program holds
  EXPECT_TRUE(copy(unreadable, "B")["error"].as_text().starts_with(fill("cannot read {}: ", {unreadable})));
}

TEST_F(LibraryEditTest, BeginsANewLibraryOnlyWhereThereIsNone) {
  // Neither of the two folders exists yet, so the command has to make them before it can write.
  const std::string target = path_text(folder.path() / "new" / "folder" / "other.lbr");
  const auto copy_to = [&](const std::string& to_lib) {
    return program.run("xcopy_footprint", Json::object({{"fromLib", path}, {"toLib", to_lib}, {"from", "A"}}));
  };
  const Json reply = copy_to(target);
  EXPECT_TRUE(reply["mutated"].is_true()) << json_text(reply);
  EXPECT_TRUE(reply["backup"].is_null());
  EXPECT_TRUE(contains(text_of(target), "<package name=\"A\" />"));

  // This file exists but isn't UTF-8. Were it treated like a missing one, a new library would be
  // written over somebody's data.
  const fs::path foreign = folder.write("foreign.lbr", "\xFF\xFE");
  EXPECT_EQ(copy_to(path_text(foreign))["errorCode"].as_text(), "library_unreadable");
  EXPECT_EQ(text_of(foreign), "\xFF\xFE");
  EXPECT_EQ(program.run("xcopy_footprint")["error"].as_text(), "toLib (the destination .lbr) is required");
}

TEST_F(LibraryEditTest, ParallelEditsAllLand) {
  std::vector<std::thread> edits;
  // Each edit reads the file, changes it and writes it back, so two that overlapped unnoticed
  // would lose a copy. Sixteen copies and the A they come from make the 17 expected below. The
  // number is captured by value, as the loop goes on while the threads run.
  for (int i = 0; i < 16; ++i)
    edits.emplace_back([this, i] { EXPECT_TRUE(copy(path, "copy" + std::to_string(i))["mutated"].is_true()); });
  for (std::thread& edit : edits) edit.join();
  const lbr::LbrElement root = lbr::lbr_parse(text_of(path));
  EXPECT_EQ(lbr::lbr_find_all_deep(root, "package").size(), 17u);
}

}  // namespace
