// Verbs that go into Fusion, from the router to a simulated Fusion and back.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

// Goes through the plain round trip first, then two kinds of failure: one raised inside Fusion and
// one for a verb that doesn't suit the open document.
TEST(simulated_fusion, ServesTheEverydayVerbs) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  EXPECT_EQ(program.run("fusion_get_app_state")["data"]["activeWorkspace"], Json("Design"));
  // Whatever the script leaves in its variable `result` comes back as JSON, here the number 42.
  EXPECT_EQ(program.run("run_script", Json::object({{"script", "result = 6 * 7"}}))["data"]["result"], Json(42));
  const Json account = program.run("fusion_account");
  EXPECT_TRUE(account["signedIn"].is_true()) << account;
  const Json raised = program.run("run_script", Json::object({{"script", "raise ValueError('no such net')"}}));
  EXPECT_TRUE(raised["success"].is_false());
  EXPECT_NE(raised["error"].as_text().find("no such net"), std::string::npos) << raised;
  // No board or schematic has been opened, so there is nothing of the right kind to save, and the
  // refusal has a code of its own.
  EXPECT_EQ(program.run("fusion_save_document")["errorCode"], Json("not_an_electronics_design"));
}

// Follows one board from opening to closing. The blank in "my boards" also checks that the path
// reaches Fusion whole.
TEST(simulated_fusion, OpensABoardReadsItAndLetsNobodysChangesGo) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::string path = path_text(fusion.home() / "my boards" / "amp.brd");
  ASSERT_EQ(
      write_file(path, R"(<eagle version="9.6.2"><drawing><layers/><board><libraries><library name="parts"><packages>
<package name="0603"/></packages></library></libraries><elements>
<element name="R1" library="parts" package="0603" value="10k" x="10" y="5"/></elements></board></drawing></eagle>)"),
      "");
  const Json opened = program.run("fusion_open_board", Json::object({{"filePath", path}}));
  EXPECT_EQ(opened["data"]["activeDocument"], Json("amp")) << opened;
  EXPECT_EQ(program.run("fusion_board_info")["data"]["summary"]["components"][0]["name"], Json("R1"));
  // Marks the document as changed by the user. From here on, "save": false alone must not throw
  // those changes away.
  fusion.control("user_edits", Json::object({{"name", "amp"}}));
  const Json kept = program.run("fusion_close_document", Json::object({{"save", false}}));
  EXPECT_EQ(kept["errorCode"], Json("unsaved_changes")) << kept;
  // The refusal tells the document's id. Repeating the call with that id shows that this very
  // document is meant, and only then does it close.
  const Json his = Json::object({{"documentId", kept["documentId"]}, {"save", false}});
  EXPECT_TRUE(program.run("fusion_close_document", his)["success"].is_true());
}

// Two boards are open, and the one to work on is never the one in front. Each command must reach
// "amp" and then leave "case" in front again.
TEST(simulated_fusion, DoesWhatItIsAskedToTheDocumentThatIsNamed) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const auto front = [&] { return program.run("get_app_state")["data"]; };
  Json id;
  for (const char* name : {"amp", "case"}) {
    const std::string path = path_text(fusion.home() / fill("{}.brd", {name}));
    ASSERT_EQ(
        write_file(
            path,
            R"(<eagle version="9.6.2"><drawing><layers/><board><libraries/><elements/><signals/></board></drawing></eagle>)"),
        "");
    ASSERT_TRUE(program.run("open_board", Json::object({{"filePath", path}}))["success"].is_true());
    // Taken only on the first turn, while "amp" is the document in front; on the second turn id is
    // no longer null, so it isn't overwritten with that of "case".
    if (id.is_null()) id = front()["documentId"];
  }
  // Three ways to name the same document. "AMP" shows that upper and lower case don't matter in a
  // name.
  for (const auto& [argument, document] : {std::pair("expectDocument", Json("amp")),
                                           std::pair("documentName", Json("AMP")), std::pair("documentId", id)}) {
    const Json typed = program.run("electron_run", Json::object({{"command", "WINDOW FIT;"}, {argument, document}}));
    EXPECT_EQ(typed["documentName"], Json("amp")) << typed;
    EXPECT_EQ(front()["activeDocument"], Json("case")) << "the user's tab comes back";
  }
  // An id and a name may come together as long as they agree. With the name changed to "case" they
  // point to two documents, and the call is refused instead of choosing one.
  Json both =
      Json::object({{"documentId", id}, {"documentName", "amp"}, {"script", "result = app.activeDocument.name"}});
  EXPECT_EQ(program.run("run_script", both)["data"]["result"], Json("amp")) << "as answers tell them";
  both.set("documentName", "case");
  EXPECT_EQ(program.run("run_script", both)["errorCode"], Json("bad_args"));
  // "amp" closes although "case" is in front, and the text "false" is accepted as the flag.
  const Json closed = program.run("close_document", Json::object({{"documentId", id}, {"save", "false"}}));
  EXPECT_EQ(closed["data"]["closed"], Json("amp")) << closed;
}

// Schematics are opened by a different verb than boards, so the blank in the path is checked for
// them too.
TEST(simulated_fusion, OpensASchematicWithABlankInItsPath) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::string path = path_text(fusion.home() / "my boards" / "amp.sch");
  ASSERT_EQ(write_file(path, R"(<eagle version="9.6.2"><drawing><layers/><schematic><libraries/><parts/>
<sheets><sheet/></sheets></schematic></drawing></eagle>)"),
            "");
  const Json opened = program.run("fusion_open_schematic", Json::object({{"filePath", path}}));
  EXPECT_EQ(opened["data"]["activeDocument"], Json("amp")) << opened;
}

// Asking twice for the same folder must not make a second one: the first call reports existed as
// false, the next as true. Listing the parent then gives the subfolder by its full path.
TEST(simulated_fusion, FindsTheCloudFolderThatItMade) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const Json folder = Json::object({{"folderName", "Boards/2026"}});
  EXPECT_TRUE(program.run("fusion_create_cloud_folder", folder)["data"]["existed"].is_false());
  EXPECT_TRUE(program.run("fusion_create_cloud_folder", folder)["data"]["existed"].is_true());
  const Json listed = program.run("fusion_list_cloud_files", Json::object({{"folderPath", "Boards"}}));
  EXPECT_EQ(json_text(listed["data"]["folders"]), R"(["Boards/2026"])") << listed;
}

// Compares what was sent to the add-in with what the reply admits to having ignored. A list of the
// wrong length is dropped as a whole, so [1, 2] becomes [0,0,0] with "at" reported. A single
// unreadable entry costs only its own place: [1, "left", 3] becomes [1,0,3] with "at[1]" reported.
// The text "1.6" counts as a number. An expected "null" means that the reply has no such list.
TEST(import_step, TellsWhatItCouldNotReadOfThePlace) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const struct {
    const char *at, *sent, *ignored;
  } cases[] = {
      {"[1, 2, 3.5]", "[1,2,3.5]", "null"},
      {"[1, 2]", "[0,0,0]", R"(["at"])"},
      {R"([1, "left", 3])", "[1,0,3]", R"(["at[1]"])"},
      {R"([0, 0, "1.6"])", "[0,0,1.6]", "null"},
  };
  for (const auto& c : cases) {
    const Json args = *parse_json(fill(R"({"filePath": "none.step", "at": {}})", {c.at}));
    const Json answer = program.run("import_step", args);
    // back() takes the latest request, which is the one this turn has just caused.
    EXPECT_EQ(json_text(fusion.asked("addin", "import_step").back()["args"]["at"]), c.sent);
    EXPECT_EQ(json_text(answer["ignoredArguments"]), c.ignored) << answer;
  }
  // "2mm" is refused where "left" was set aside, and the message names the exact entry.
  const Json refused = program.run("import_step", *parse_json(R"({"filePath": "none.step", "at": [0, 0, "2mm"]})"));
  EXPECT_EQ(refused["error"], Json(R"(at[2] must be a number, not "2mm")")) << refused;
}

TEST(exception_in_fusion, GetsACodeAndASentence) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const auto script = [&](const char* text) { return program.run("run_script", Json::object({{"script", text}})); };
  // The division by zero stands on the script's second line, and the traceback has to point there.
  const Json own = script("x = 1\n1 / 0");
  EXPECT_EQ(own["errorCode"], Json("script_failed")) << own;
  EXPECT_TRUE(contains(own["traceback"].as_text(), "line 2")) << "the script's author needs it";

  // A RuntimeError's text is passed on as it stands, a KeyError gets the verb and its type put
  // before it, and a PermissionError is rebuilt into a sentence from its path and reason.
  const struct {
    const char *raised, *code, *error;
  } cases[] = {
      {"RuntimeError('3 : not now')", "fusion_refused", "3 : not now"},
      {"KeyError('x')", "fusion_exception", "fusion_list_text_commands failed inside Fusion: KeyError: 'x'"},
      {"PermissionError(13, 'Denied', 'C:/a')", "file_access_failed", "Fusion could not read or write C:/a: Denied."},
  };
  for (const auto& c : cases) {
    // Replaces the method on the application's class. The replacement outlives the script, so the
    // next verb that runs a text command meets the chosen exception; each turn puts a new one in
    // place of the last.
    script(fill("def fail(*_): raise {}\ntype(app).executeTextCommand = fail", {c.raised}).c_str());
    const Json reply = program.run("fusion_list_text_commands");
    EXPECT_EQ(reply["errorCode"], Json(c.code)) << reply;
    EXPECT_EQ(reply["error"], Json(c.error));
    // A traceback is of use to the author of a script. For a built-in verb the reply gives a hint
    // instead.
    EXPECT_TRUE(reply["_hint"].is_text() && !reply.contains("traceback"));
  }
  EXPECT_EQ(program.run("read_schematic", Json::object({{"filePath", Json::array({1})}}))["errorCode"],
            Json("bad_args"));
}
