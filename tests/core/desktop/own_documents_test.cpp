/*
 * Checks how the program tells its own scratch documents from the user's. Names are reduced to
 * keys, rows are judged by whether they hold work, and the keys of discardable documents are
 * stored under bridgeDocs in prefs.json. Such keys are later compared with the text of a save
 * prompt and the window title to find the document that the prompt is about. Where a name could
 * mean a document with work, the expected answer is to leave it alone.
 */
#include "core/desktop/own_documents.h"

#include <gtest/gtest.h>

#include "core/records/settings.h"
#include "tests/support/temporary_folder.h"

TEST(bridge_doc_key, ReducesPathsToNames) {
  struct Case {
    const char* name;
    const char* key;
  };
  // Keys are lower case. A path is cut to its file name only where it ends in a board or library
  // extension; C:/Work/Proto keeps its folders, since it may be a document's name.
  const Case cases[] = {
      {R"(C:\Users\me\Libs\My Part.LBR)", "my part"},
      {"Board.rev2.brd", "board.rev2"},
      {"Board.rev2", "board.rev2"},  // a document's name, not a file's
      {"Amp 2.0 v3", "amp 2.0 v3"},
      {"C:/Work/Proto", "c:/work/proto"},
      {R"(C:\Work\Proto)", R"(c:\work\proto)"},
  };
  for (const Case& c : cases) EXPECT_EQ(bridge_doc_key(c.name), c.key);
}

namespace {

// The base row describes an untouched scratch. The changes are merged last, so a case can override
// any field, even the name.
Json scratch(const std::string& name, const char* changes = "{}") {
  Json row = *parse_json(R"({"isSaved": false, "isModified": true, "bridgeMade": true, "asOpened": true})");
  row.set("name", name);
  return row.merge(*parse_json(changes));
}

}  // namespace

TEST(holds_work, IsFalseOnlyWhereTheAddinSaysSo) {
  struct Case {
    const char* name;
    Json row;
    bool work;
  };
  // Being modified is no sign of work by itself: an untouched scratch is modified too, and it is
  // asOpened and bridgeMade that clear it.
  const Case cases[] = {
      {"untouched scratch", scratch("amp"), false},
      {"changed since", scratch("amp", R"({"asOpened": false})"), true},
      {"saved since", scratch("amp", R"({"isSaved": true})"), true},
      {"unchanged", *parse_json(R"({"name": "amp", "isSaved": true, "isModified": false})"), false},
      {"marked in its name only", *parse_json(R"({"name": "amp*", "isModified": false})"), true},
      {"named like a sample", *parse_json(R"({"name": "zurn-test-1", "isSaved": false, "isModified": true})"), true},
      {"a row that tells nothing", *parse_json(R"({"name": "amp"})"), true},
      {"no row", Json(), true},
  };
  for (const Case& c : cases) EXPECT_EQ(holds_work(c.row), c.work) << c.name;
}

TEST(discardable_names, LeaveOutANameThatWorkBearsToo) {
  // Amp and amp share a key and one of them was changed, so neither is listed. Coil v12* is a
  // saved document that takes Coil out in the same way. That leaves mixer, without its star.
  EXPECT_EQ(discardable_names({scratch("Amp"), scratch("Mixer*"), scratch("amp", R"({"asOpened": false})"),
                               scratch("Coil"), scratch("Coil v12*", R"({"isSaved": true})")}),
            std::vector<std::string>{"mixer"});
}

TEST(bridge_docs_follow, ListsTheScratchThatIsOpenAndKeepsTheOtherSettings) {
  const TemporaryFolder folder;
  // The file starts with a byte order mark, and its list holds a number and names that are no
  // longer open; none of this may get in the way.
  folder.write("prefs.json",
               "\xEF\xBB\xBF{\"restartPolicy\":\"save\",\"bridgeDocs\":[7,\"gone\",\"saved\",\"mixer\"]}");
  Json::Array open = {scratch("Amp*"),
                      scratch("Mixer"),
                      scratch("amp"),
                      scratch("Q1"),
                      scratch("Untitled"),
                      scratch("saved", R"({"asOpened": false})"),
                      scratch("his file", R"({"bridgeMade": false})")};
  bridge_docs_follow(folder.path(), open);
  // The stored mixer keeps its place before the new amp, although Amp* comes first among the rows.
  // Amp* and amp make one entry.
  EXPECT_EQ(prefs_get(folder.path(), "bridgeDocs"), Json::array({"mixer", "amp"}));

  // Two names and 24 more make 26, and the list holds 24, so the two oldest, mixer and amp, drop
  // out and part 0 comes first.
  for (int i = 0; i < 24; ++i) open.push_back(scratch("part " + std::to_string(i)));
  bridge_docs_follow(folder.path(), open);
  const Json list = *prefs_get(folder.path(), "bridgeDocs");
  EXPECT_EQ(list.size(), 24u);
  EXPECT_EQ(list[0], Json("part 0"));
  EXPECT_EQ(prefs_get(folder.path(), "restartPolicy"), Json("save"));
}

TEST(bridge_doc_in_prompt, FindsTheDocumentThatThePromptIsAbout) {
  struct Case {
    const char* prompt;
    const char* title;
    const char* entry;
  };
  // A name in the prompt has to match an entry in full: neither power amp nor Amp v3 is amp. The
  // window title decides only where the prompt names no document, as in "Do you want to save your
  // changes?". The apostrophes in Bob's and don't must not be taken for closing quotes.
  const Case cases[] = {
      {"Do you want to save changes to 'Amp'?", "", "amp"},
      {"Do you want to save changes to 'Amp v3'?", "", ""},
      {"Save changes to \u201cBob's amp\u201d before closing? If you don't save, they are lost.", "", "bob's amp"},
      {"Save changes to amp before closing?", "", "amp"},
      {"Save changes to power amp before closing?", "", ""},
      {"Save changes to zurn-test-7 v1?", "", ""},
      {"Do you want to save changes to 'Amp (rev B)'?", "", ""},
      // The active document is the program's, the one that asks is the user's.
      {"Do you want to save changes to 'Preamp v3'?", "amp* - Autodesk Fusion", ""},
      {"Save Preamp first?", "amp* - Autodesk Fusion", ""},
      {"Do you want to save your changes?", "amp* - Autodesk Fusion", "amp"},
      {"Don't Save", "Preamp v3* - Autodesk Fusion", ""},
      {"", "amp - Autodesk Fusion", "amp"},
      {"", "", ""},
  };
  for (const Case& c : cases)
    EXPECT_EQ(bridge_doc_in_prompt({"amp", "bob's amp"}, c.prompt, c.title).value_or(""), c.entry) << c.prompt;
}
