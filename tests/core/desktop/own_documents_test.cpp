#include "core/desktop/own_documents.h"

#include <gtest/gtest.h>

#include "core/records/settings.h"
#include "tests/support/temporary_folder.h"

TEST(bridge_doc_key, ReducesPathsToNames) {
  struct Case {
    const char* name;
    const char* key;
  };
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

TEST(bridge_docs_add, KeepsTheLast24AndTheOtherSettings) {
  const TemporaryFolder folder;
  folder.write("prefs.json", "\xEF\xBB\xBF{\"restartPolicy\":\"save\",\"bridgeDocs\":[7,\"old one\"]}");
  bridge_docs_add(folder.path(), "Q1.lbr");
  EXPECT_EQ(prefs_get(folder.path(), "bridgeDocs")->size(), 2u) << "too short to tell documents apart";
  for (int i = 0; i < 24; ++i) bridge_docs_add(folder.path(), "part " + std::to_string(i));
  bridge_docs_add(folder.path(), "Part 0");
  const Json list = *prefs_get(folder.path(), "bridgeDocs");
  EXPECT_EQ(list.size(), 24u);
  EXPECT_EQ(list[0], Json("part 0"));
  EXPECT_EQ(prefs_get(folder.path(), "restartPolicy"), Json("save"));
}

TEST(bridge_doc_lookup, TakesWholeNamesOnly) {
  const TemporaryFolder folder;
  for (const char* name : {"amp", "Filter.lbr", "lib", "Untitled"}) bridge_docs_add(folder.path(), name);
  struct Case {
    const char* document;
    const char* entry;  // "" for the user's
  };
  const Case cases[] = {
      {"Amp", "amp"},
      {"amp*", "amp"},
      {"amp v12*", ""},  // saved to the cloud since
      {"Filter", "filter"},
      {"filter.lbr*", "filter"},
      {"Preamp v3", ""},
      {"amp 2", ""},
      {"amp v2 v1", ""},
      {"MyLibrary", ""},
      {"Untitled", ""},  // every new document is called so
      {"Copy of ZurnDemoSample", "zurndemosample"},
      {"ADS8588SIPM breakout", ""},  // the sample part is a real one
      {"", ""},
  };
  for (const Case& c : cases)
    EXPECT_EQ(bridge_doc_lookup(folder.path(), c.document).value_or(""), c.entry) << c.document;
}

TEST(hand_over_saved_documents, ForgetsWhatHasAPlaceInTheCloud) {
  const TemporaryFolder folder;
  for (const char* name : {"amp", "filter", "mixer"}) bridge_docs_add(folder.path(), name);
  const Json open = *parse_json(R"([{"name":"Amp v3","isSaved":true},{"name":"Mixer","isSaved":true},
                                    {"name":"filter","isSaved":false},{"isSaved":true}])");
  hand_over_saved_documents(folder.path(), open.items());
  EXPECT_FALSE(bridge_doc_lookup(folder.path(), "amp"));
  EXPECT_FALSE(bridge_doc_lookup(folder.path(), "mixer"));
  EXPECT_TRUE(bridge_doc_lookup(folder.path(), "filter"));
}

TEST(bridge_doc_in_prompt, FindsTheDocumentThatThePromptIsAbout) {
  const TemporaryFolder folder;
  for (const char* name : {"amp", "bob's amp"}) bridge_docs_add(folder.path(), name);
  struct Case {
    const char* prompt;
    const char* title;
    const char* entry;
  };
  const Case cases[] = {
      {"Do you want to save changes to 'Amp'?", "", "amp"},
      {"Do you want to save changes to 'Amp v3'?", "", ""},
      {"Save changes to \u201cBob's amp\u201d before closing? If you don't save, they are lost.", "", "bob's amp"},
      {"Save changes to amp before closing?", "", "amp"},
      {"Save changes to power amp before closing?", "", ""},
      {"Save changes to zurn-test-7 v1?", "", "zurn-test-"},
      // The active document is the program's, the one that asks is the user's.
      {"Do you want to save changes to 'Preamp v3'?", "amp* - Autodesk Fusion", ""},
      {"Save Preamp first?", "amp* - Autodesk Fusion", ""},
      {"Do you want to save your changes?", "amp* - Autodesk Fusion", "amp"},
      {"Don't Save", "Preamp v3* - Autodesk Fusion", ""},
      {"", "amp - Autodesk Fusion", "amp"},
      {"", "", ""},
  };
  for (const Case& c : cases)
    EXPECT_EQ(bridge_doc_in_prompt(folder.path(), c.prompt, c.title).value_or(""), c.entry) << c.prompt;
}
