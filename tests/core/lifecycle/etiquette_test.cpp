/*
 * Checks what the manners around an add-in command do to the user's desktop and to the reply. Each
 * test starts a simulated Fusion, sends commands through a PoliteProgram and compares the reply
 * with what the simulator reports. The simulator has to be made first, since the program is built
 * on it. The manners add fields to the command's own answer, such as the kind of window etiquette,
 * a cleared prompt, recent ledger actions or a picture.
 */
#include "core/lifecycle/etiquette.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/desktop/windows.h"
#include "core/records/ledger.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// A program in which only these manners stand around add-in commands.
class PoliteProgram : public TemporaryProgram {
 public:
  explicit PoliteProgram(const Simulator& fusion) : TemporaryProgram(fusion) {
    program()->gates.around = addin_call_etiquette;
  }
  // The parsed arguments are dereferenced unchecked, so a test must pass valid JSON.
  Json send(std::string_view command, const char* args) const { return context().addin(command, *parse_json(args)); }
};

}  // namespace

TEST(addin_call_etiquette, TakesTheFocusOnlyWhenTheUserAskedToWatch) {
  const Simulator fusion;
  const PoliteProgram program(fusion);
  HandlerContext context = program.context();
  const Json main = *fusion_windows(context).main;
  const Json users = fusion.control("open_window", Json::object({{"title", "Letter"}}))["hwnd"];
  // The focus has to be elsewhere before the first command, or finding Fusion not in front would
  // prove nothing.
  fusion.control("user", Json::object({{"focus", users}}));
  const auto in_front = [&] { return fusion.control("state")["foreground"] == main; };

  const Json quiet = program.send("run_modeling_script", R"({"script": "result = 1"})");
  EXPECT_EQ(quiet["windowEtiquette"], Json("background")) << quiet;
  EXPECT_TRUE(contains(quiet["_hint"].as_text(), "focus was NOT touched"));
  EXPECT_FALSE(in_front());
  EXPECT_TRUE(fusion.control("state")["taskbar"][json_text(main)].contains("overlay"));

  const Json refused = program.send("run_modeling_script", R"({"script": "result = 2", "foreground": true})");
  EXPECT_EQ(refused["errorCode"], Json("foreground_reason_required"));
  // The count is still the 1 of the first script, so the refusal came before the add-in was asked.
  EXPECT_EQ(fusion.asked("addin", "run_modeling_script").size(), 1u);
  EXPECT_FALSE(in_front());

  program.send("run_modeling_script", R"({"script": "result = 3", "foreground": true, "foregroundReason": "Look!"})");
  EXPECT_TRUE(in_front());
  EXPECT_EQ(fusion.control("state")["captions"]["velquin-foreground"], Json("Zurn: Look!"));
}

TEST(addin_call_etiquette, TellsWhatHappenedAroundACommand) {
  const Simulator fusion;
  const PoliteProgram program(fusion);
  // Fusion asks about scratch that the add-in is closing.
  open_changed_document(fusion, "scratch");
  // This fault only puts a prepared answer in place of the real one. It holds for one status call,
  // in which the add-in names the document it is discarding.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "/status", "kind": "error", "times": 1,
                                          "answer": {"success": true, "discarding": "scratch"}})"));
  ledger_append(program.settings_dir(), "just_now");
  const Json closed = program.send("close_document", R"({"name": "scratch", "save": false, "saveToClose": true})");
  EXPECT_EQ(closed["savePromptCleared"], Json("clicked 'Don't Save' for bridge doc 'scratch'")) << closed;
  EXPECT_EQ(closed["recentActions"][0]["action"], Json("just_now"));

  const char* list = R"({"command": "TextCommands.List"})";
  // The same command meets two such dialogs, and the text decides: with pusher.cpp it succeeds and
  // carries a note, with net.cpp its reply becomes a fusion_assert error.
  fusion.shows_dialog("fusion_unexpected_condition");
  const Json harmless = program.send("execute_text_command", list);
  EXPECT_TRUE(harmless["success"].is_true()) << harmless;
  EXPECT_TRUE(contains(harmless["fusionUnexpectedCondition"].as_text(), "pusher.cpp"));

  fusion.shows_dialog(
      "fusion_unexpected_condition",
      *parse_json(R"({"texts": ["Fusion Electronics has detected an unexpected condition: net.cpp"]})"));
  const Json failed = program.send("execute_text_command", list);
  EXPECT_EQ(failed["errorCode"], Json("fusion_assert")) << failed;
  EXPECT_TRUE(contains(failed["error"].as_text(), "unexpected condition: net.cpp);")) << failed;
}

TEST(addin_call_etiquette, PicturesWhatWasShown) {
  const Simulator fusion;
  const PoliteProgram program(fusion);
  // Nine times is enough for both commands below, so they differ only in whether a capture was
  // asked for.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "show_schematic", "kind": "error", "times": 9,
                                          "answer": {"success": true}})"));
  const Json shot = program.send("show_schematic", R"({"capture": true, "captureMaxWidth": 50})")["shot"];
  EXPECT_EQ(shot["title"], Json("Schematic"));
  // The 50 that was asked for is raised to 120.
  EXPECT_EQ(shot["maxWidth"], Json(120));
  EXPECT_TRUE(shot["thumbnailDataUrl"].as_text().starts_with("data:image/png;base64,iVBORw0KGgo"));
  EXPECT_FALSE(program.send("show_schematic", "{}").contains("shot"));
}
