// Managed libraries in a simulated library editor, worked by clicks on its ribbon and dialogs.

#include <gtest/gtest.h>

#include <chrono>
#include <future>

#include "core/base/text.h"
#include "core/lifecycle/addin_gates.h"
#include "core/system/files.h"
#include "lbr/new_library.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// Drives the verbs for managed libraries against a simulated library editor and checks their
// answers, the dialogs left open and whether the document was changed. Most tests open a library
// and save it to the hub, because one that isn't kept there is refused, then create its managed
// library and push, pull, link or unlink. Libraries that already exist in the hub, alerts, foreign
// windows and failures of the desktop agent are put in place through the simulator.
class ManagedLibraryTest : public testing::Test {
 protected:
  /// A library with one footprint, which `name` names like its file.
  Json library_file(const std::string& name) const {
    // The opening tag is repeated because the text replaces it in the empty library. The closing
    // tag of the package is added below, and the rest of the original section follows it.
    const std::string package =
        fill("<packages><package name=\"{}\"><smd name=\"1\" x=\"0\" y=\"0\" dx=\"1\" dy=\"1\" layer=\"1\"/>", {name});
    const std::string text = replace_all(lbr::lbr_new_library_xml("x"), "<packages>", package + "</package>");
    return Json::object({{"path", path_text(folder.write(name + ".lbr", text))}});
  }
  // Opens the file through the simulator, as a person would, and not with a verb of the program.
  void open_saved_library() const {
    fusion.control("open_document", library_file("parts"));
    save_library();
  }
  void save_library() const {
    const Json saved = program.run("save_to_cloud", Json::object({{"documentName", "parts"}, {"name", "parts"}}));
    EXPECT_TRUE(saved["success"].is_true()) << saved;
  }
  Json run(const char* verb, const char* args = "{}") const { return program.run(verb, *parse_json(args)); }
  // Index 1 is the library, since the untitled design that is open from the start comes first.
  bool is_modified() const { return fusion.control("documents")["documents"][1]["modified"].is_true(); }

  const TemporaryFolder folder;
  const Simulator fusion{Simulator::Fusion::running, 60};
  // Built from the simulator, so it has to stay below it.
  const TemporaryProgram program{fusion};
};

TEST_F(ManagedLibraryTest, IsTheOneInFrontUnlessAPersonHasBroughtItThere) {
  open_saved_library();
  EXPECT_EQ(run("managed_library_unlink")["library"], Json("parts"));
  // Opened behind the program's back, so the library in front is no longer one that it may assume
  // is meant. Verbs that would change something must ask which, and offer both as candidates.
  fusion.control("open_document", library_file("other"));
  for (const char* verb : {"push", "create", "pull", "unlink"}) {
    const Json which = run(fill("managed_library_{}", {verb}).c_str());
    EXPECT_EQ(which["errorCode"], Json("document_not_named")) << verb << which;
    EXPECT_EQ(which["candidates"].size(), 2);
  }
  EXPECT_NE(run("managed_library_link")["errorCode"], Json("document_not_named")) << "it only lists";
  EXPECT_EQ(run("managed_library_unlink", R"({"expectDocument":"parts"})")["library"], Json("parts"));
  EXPECT_EQ(run("managed_library_push", R"({"expectDocument":"parts"})")["errorCode"], Json("not_linked_yet"));
  // This one was opened but not saved to the hub, so it fails earlier than the library above,
  // which merely lacks its link.
  EXPECT_EQ(run("managed_library_push", R"({"expectDocument":"other"})")["errorCode"], Json("not_in_hub"));
}

TEST_F(ManagedLibraryTest, IsALibraryThatTheHubKeeps) {
  // The untitled design is in front here, so there is no library to work on.
  EXPECT_EQ(run("managed_library_pull")["errorCode"].as_text(), "not_a_library");
  EXPECT_TRUE(contains(run("managed_library_push")["error"].as_text(), " in the Design workspace"));
  fusion.control("open_document", library_file("parts"));
  const Json unsaved = run("managed_library_create");
  EXPECT_EQ(unsaved["errorCode"].as_text(), "not_in_hub");
  EXPECT_EQ(json_text(unsaved["openDocuments"]), R"(["Untitled","parts"])");
  EXPECT_EQ(run("managed_library_push")["remedyVerb"].as_text(), "fusion_save_to_cloud");
}

TEST_F(ManagedLibraryTest, IsCreatedOnceAndPushedFromThenOn) {
  open_saved_library();
  EXPECT_EQ(run("managed_library_push")["errorCode"].as_text(), "not_linked_yet");
  const Json created = run("managed_library_create");
  EXPECT_EQ(json_text(created["steps"]), R"([{"step":"create","ok":true},{"step":"ok"}])") << created;
  EXPECT_TRUE(created["success"].is_true());
  EXPECT_EQ(run("managed_library_create")["errorCode"].as_text(), "create_dialog_missing") << "it is managed already";
  // The second attempt finds no dialog to fill in, and it must not leave anything open either.
  EXPECT_EQ(run("check_dialogs")["count"], Json(0));

  // Declining closes the dialog, yet it isn't a success, as nothing was pushed. Without the
  // argument the push below is confirmed.
  const Json kept_back = run("managed_library_push", R"({"onConfirm":"no"})");
  EXPECT_TRUE(kept_back["success"].is_false());
  EXPECT_TRUE(kept_back["confirmed"]["dialogClosed"].is_true()) << kept_back;
  EXPECT_TRUE(run("managed_library_push")["success"].is_true());
}

TEST_F(ManagedLibraryTest, IsPulledWhenThereIsANewerOne) {
  open_saved_library();
  run("managed_library_create");
  EXPECT_TRUE(run("managed_library_pull")["upToDate"].is_true());
  // Puts another file into the hub under the name of the library that is already linked, which
  // makes it the newer version.
  fusion.control("managed_library", library_file("newer").merge(Json::object({{"name", "parts"}})));
  EXPECT_TRUE(run("managed_library_pull", R"({"onUpdatePrompt":"cancel"})")["success"].is_false());
  EXPECT_FALSE(is_modified());
  // Merging is what a pull chooses when nothing else is asked for. It changes the open document,
  // which the cancelled one did not.
  const Json pulled = run("managed_library_pull");
  EXPECT_EQ(pulled["updatePrompt"]["choice"].as_text(), "Merge Latest Version") << pulled;
  EXPECT_TRUE(is_modified());

  // The merged changes aren't saved, so Fusion shows an alert where the confirmation was expected.
  // The answer passes its text on.
  const Json refused = run("managed_library_push");
  EXPECT_EQ(refused["errorCode"].as_text(), "confirm_missing");
  EXPECT_TRUE(refused["alerts"][0]["text"].as_text().starts_with("Save the library")) << refused;
}

TEST_F(ManagedLibraryTest, HasNothingToPullOnceItIsUnlinked) {
  open_saved_library();
  run("managed_library_create");
  // Linking is refused while there is a link, and unlinking takes it away. The pull afterwards
  // must say plainly that it did nothing.
  EXPECT_EQ(run("managed_library_link")["errorCode"].as_text(), "picker_missing") << "it has its link already";
  EXPECT_TRUE(run("managed_library_unlink")["success"].is_true());
  EXPECT_TRUE(contains(run("managed_library_pull")["_hint"].as_text(), "NOTHING was pulled"));
}

TEST_F(ManagedLibraryTest, IsToldToLackWhatItsFileGotSinceItWasOpened) {
  const std::string path = library_file("parts")["path"].as_text();
  // Opened by a verb with its path, so the program knows which file the document came from and can
  // compare it later.
  ASSERT_TRUE(program.run("open_lbr", Json::object({{"filePath", path}}))["success"].is_true());
  save_library();
  EXPECT_EQ(run("managed_library_create")["warnings"].size(), 0u);
  // One more line break is enough to count as a change. The push still succeeds but warns that the
  // file's new content isn't in it.
  ASSERT_EQ(write_file(path, read_file(path).text + "\n"), "");
  const Json pushed = run("managed_library_push");
  EXPECT_TRUE(pushed["success"].is_true()) << pushed;
  EXPECT_TRUE(contains(pushed["warnings"][0].as_text(), "parts.lbr was changed")) << pushed;
}

TEST_F(ManagedLibraryTest, LinksToOneThatThePickerLists) {
  open_saved_library();
  // Has no description, which must come back as empty text and not hinder the listing.
  fusion.control("managed_library", library_file("Undescribed"));
  fusion.control("managed_library", library_file("Resistors").merge(Json::object({{"description", "all of them"}})));
  const Json list = run("managed_library_link");
  EXPECT_EQ(list["managedLibraries"][0]["description"].as_text(), "") << list;
  EXPECT_EQ(list["managedLibraries"][1]["name"].as_text(), "Resistors");
  EXPECT_EQ(run("managed_library_link", R"({"name":"Capacitors"})")["errorCode"].as_text(), "not_listed");

  // Blanks around the name and its case don't matter: " RESISTORS " finds "Resistors".
  const Json linked = run("managed_library_link", R"({"name":" RESISTORS "})");
  EXPECT_EQ(linked["linkedTo"].as_text(), "Resistors") << linked;
  // Linking declines the offered update by itself, unlike a pull, so the document stays
  // unmodified.
  EXPECT_EQ(linked["updatePrompt"]["choice"].as_text(), "Cancel");
  EXPECT_FALSE(is_modified());

  // Part of the tab's name in any case will do here: "HUB" finds "Hub Libraries".
  const Json manager = run("library_manager", R"({"tab":"HUB"})");
  EXPECT_EQ(manager["tab"].as_text(), "Hub Libraries");
  EXPECT_EQ(json_text(manager["libraries"]), "[]") << manager;
  EXPECT_TRUE(manager["steps"][2]["ok"].is_true());
}

TEST_F(ManagedLibraryTest, IsNotCalledLinkedAfterAnAlert) {
  open_saved_library();
  fusion.control("managed_library", library_file("other"));
  auto link = std::async(std::launch::async, [&] { return run("managed_library_link", R"({"name":"other"})"); });
  // The moment between the click and the verb's check can't be hit exactly, so alerts are raised
  // about every 50 milliseconds until the verb has finished on its own thread.
  while (link.wait_for(std::chrono::milliseconds(50)) != std::future_status::ready)
    fusion.control("alert", Json::object({{"text", "The library could not be linked."}}));
  const Json answer = link.get();
  // A closed dialog alone doesn't prove the link, since the alert says otherwise.
  EXPECT_TRUE(answer["dialogClosed"].is_true() && answer["success"].is_false()) << answer;
  EXPECT_TRUE(contains(answer["_hint"].as_text(), "NOT linked"));
}

TEST_F(ManagedLibraryTest, IsCreatedAfterAnAttemptThatFusionRefused) {
  open_saved_library();
  fusion.control("managed_library", library_file("other"));
  // Merging brings the other library's content into the document and leaves it with unsaved
  // changes, which is what makes Fusion refuse the creation below.
  run("managed_library_link", R"({"name":"other","onUpdatePrompt":"merge"})");
  run("managed_library_unlink");
  EXPECT_EQ(run("managed_library_create")["alerts"].size(), 1) << "it has unsaved changes";
  // Saving clears the cause of the refusal. The next attempt must not stumble over anything that
  // the refused one left behind.
  EXPECT_TRUE(run("save_to_cloud", R"({"documentName":"parts","name":"merged"})")["success"].is_true());
  const Json created = run("managed_library_create");
  EXPECT_TRUE(created["success"].is_true()) << created;
}

TEST_F(ManagedLibraryTest, SaysWhenTheAgentDidNotClick) {
  open_saved_library();
  run("managed_library_create");
  // Set after the creation, which needs working clicks itself.
  fusion.control("fault", Json::object({{"where", "agent"}, {"command", "desktop_mouse_click"}, {"kind", "error"}}));
  EXPECT_EQ(run("managed_library_unlink")["errorCode"].as_text(), "click_failed");
}

TEST_F(ManagedLibraryTest, ClosesADialogThatItCannotRead) {
  open_saved_library();
  fusion.control("language", Json::object({{"name", "GermanLanguage"}}));
  fusion.control("settings", *parse_json(R"({"titles": {"Create Managed Library": "Verwaltete Bibliothek erstellen",
                                                        "Preferences": "Voreinstellungen"}})"));
  // The title isn't one that the verb can work with, so it must name the dialog and the language
  // and close what it opened.
  const Json refused = run("managed_library_create");
  EXPECT_EQ(refused["errorCode"].as_text(), "needs_english") << refused;
  EXPECT_TRUE(contains(refused["error"].as_text(), "'Verwaltete Bibliothek erstellen'")) << refused;
  EXPECT_TRUE(contains(refused["error"].as_text(), "is German")) << refused;
  EXPECT_EQ(run("check_dialogs")["count"], Json(0));

  // Preferences are worked by sight.
  const Json preferences = run("prefs_open", R"({"section": "api"})");
  EXPECT_TRUE(preferences["success"].is_true()) << preferences;
  EXPECT_TRUE(run("prefs_close")["saved"].is_true());
}

TEST_F(ManagedLibraryTest, LeavesADialogThatTheUserHadOpenedBefore) {
  program.program()->gates = addin_gates();
  open_saved_library();
  const Json dialog = fusion.shows_dialog("save_changes");
  // The user has just been active and has the focus in the dialog, so the verb must leave its
  // buttons alone.
  fusion.control("user", Json::object({{"idle", 0}, {"focus", dialog}}));
  const Json refused = run("library_manager");
  EXPECT_EQ(fusion.dialog_answers(), "") << refused;
}

TEST_F(ManagedLibraryTest, LeavesOtherWindowsAlone) {
  open_saved_library();
  fusion.shows_dialog("update_offer", Json::object({{"title", "Update Available"}}));
  // The titles resemble those of Fusion, but the windows belong to another program. Taking one for
  // Fusion's would upset the verbs below.
  for (const char* title : {"Windows Update", "Create Managed Library - Forum"})
    fusion.control("open_window", Json::object({{"title", title}, {"image", "other.exe"}, {"className", "Chrome"}}));
  run("managed_library_create");
  EXPECT_TRUE(run("managed_library_pull")["upToDate"].is_true());

  // Something lies where the dropdown opens.
  const std::string windows = R"([
      {"hwnd": 7, "title": "Mail", "image": "mail.exe", "kind": "normal", "z": 0,
       "rect": {"left": 0, "top": 0, "width": 1900, "height": 1000}},
      {"hwnd": 8, "title": "Fusion360", "image": "Fusion360.exe", "className": "Qt683QWindow", "z": 1,
       "rect": {"left": 500, "top": 200, "width": 240, "height": 96}},
      {"hwnd": 9, "title": "parts - Autodesk Fusion", "image": "Fusion360.exe", "kind": "normal", "z": 2,
       "rect": {"left": 0, "top": 0, "width": 1280, "height": 800}}])";
  // Makes the agent answer with a fixed list of windows. Earlier faults are cleared first, so that
  // the second list replaces the first.
  const auto lists = [&](const std::string& text) {
    const Json answer = Json::object({{"success", true}, {"windows", *parse_json(text)}});
    fusion.control("clear_faults");
    fusion.control(
        "fault",
        Json::object({{"where", "agent"}, {"command", "desktop_list_windows"}, {"kind", "error"}, {"answer", answer}}));
  };
  // Mail is topmost with z 0 and spans 1900 by 1000 from the corner, so it covers the dropdown,
  // which reaches from 500 to 740 across and from 200 to 296 down. The click would land in Mail,
  // so none may be made.
  lists(windows);
  EXPECT_TRUE(contains(run("managed_library_unlink")["error"].as_text(), "'Mail' lies over"));
  EXPECT_EQ(json_text(fusion.control("state")["touched"]), "[]");
  // Same place and same order, but now a tool window of another program, which must not stop the
  // click.
  lists(replace_all(windows, R"("mail.exe", "kind": "normal")", R"("overlay.exe", "kind": "toolwindow")"));
  EXPECT_TRUE(run("managed_library_unlink")["success"].is_true()) << "clicks go through an overlay";
}

}  // namespace
