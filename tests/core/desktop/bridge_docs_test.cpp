/*
 * Names of documents are reduced to keys, and the setting "bridgeDocs" is kept in step with the
 * scratch documents that are open.
 */
#include "core/desktop/bridge_docs.h"

#include <gtest/gtest.h>

#include "core/records/settings.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/temporary_folder.h"

TEST(bridge_doc_key, ReducesPathsToNames) {
  struct Case {
    const char* name;
    const char* key;
  };
  // A known ending goes together with the folder. Without one the text is only put in lower case,
  // even if it looks like a path.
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

TEST(bridge_docs_follow, ListsTheScratchThatIsOpenAndKeepsTheOtherSettings) {
  const TemporaryFolder folder;
  folder.write("prefs.json",
               "\xEF\xBB\xBF{\"restartPolicy\":\"save\",\"bridgeDocs\":[7,\"gone\",\"saved\",\"mixer\"]}");
  Json::Array open = {scratch_row("Amp*"),
                      scratch_row("Mixer"),
                      scratch_row("amp"),
                      scratch_row("Q1"),
                      scratch_row("Untitled"),
                      scratch_row("saved", R"({"asOpened": false})"),
                      scratch_row("his file", R"({"bridgeMade": false})")};
  bridge_docs_follow(folder.path(), open);
  // "mixer" was listed before and keeps its place ahead of the new "amp", which "Amp*" and "amp"
  // share. The entry 7 is no text and goes, as does "gone", which is not open.
  EXPECT_EQ(prefs_get(folder.path(), "bridgeDocs"), Json::array({"mixer", "amp"}));

  for (int i = 0; i < 24; ++i) open.push_back(scratch_row("part " + std::to_string(i)));
  bridge_docs_follow(folder.path(), open);
  const Json list = *prefs_get(folder.path(), "bridgeDocs");
  // Two listed and 24 new make 26; the list holds 24, so the two oldest fall out.
  EXPECT_EQ(list.size(), 24u);
  EXPECT_EQ(list[0], Json("part 0"));
  EXPECT_EQ(prefs_get(folder.path(), "restartPolicy"), Json("save"));
}
