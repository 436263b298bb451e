// Every kind of document meets everything that closes documents: nobody's work goes, and untouched scratch does.
// All of it happens in one Fusion, since the work must outlast one closer after the other.

#include <algorithm>
#include <functional>
#include <map>

#include "bridge/chains/document_steps.h"
#include "bridge/common/leftover_documents.h"
#include "core/channels/scripts.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/opened_by_work.h"
#include "core/desktop/save_prompts.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/clean_close.h"
#include "core/lifecycle/janitor.h"
#include "core/lifecycle/restart_notice.h"
#include "core/records/run_registry.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"
#include "tests/bridge/packages3d/two_parts.h"
#include "tests/support/eventually.h"
#include "tests/support/fusion_documents.h"

namespace {

using Names = std::vector<std::string>;

constexpr const char* kSchematic =
    R"(<eagle version="9.6.2"><drawing><layers/><schematic><parts/><sheets><sheet/></sheets></schematic></drawing></eagle>)";

struct Kind {
  const char* name;
  std::function<void()> make;  // leaves the document in front
};

struct Closer {
  const char* name;
  std::function<void()> close;
  // The names are those of kinds_of_scratch(), letter for letter. Another name would look up an
  // empty id in the test, which no open document has, and the check would pass without checking
  // anything.
  Names takes;        // the untouched scratch that it is there to close
  // Decides which answer to a dialog is forbidden: with it, just Don't Save; without it, whatever
  // contains save.
  bool asks = false;  // Fusion's save prompt may come up
};

class ClosingDocuments : public TwoParts {
 protected:
  std::string file(const std::string& name) const { return path_text(fusion.home() / name); }

  void succeeds(std::string_view verb, std::initializer_list<Json::Member> args, const char* more = "{}") const {
    const Json reply = run(verb, args, more);
    EXPECT_TRUE(reply["success"].is_true()) << verb << reply;
  }

  void build_board(const std::string& name) const {
    succeeds("build_board", {{"libraryPath", library}, {"pcbPath", file(name + ".brd")}}, R"({
      "parts": [{"ref": "R1", "footprint": "R0603", "x": 3, "y": 3}, {"ref": "R2", "footprint": "R0603", "x": 7, "y": 3}],
      "nets": {"A": ["R1.1", "R2.1"]}, "outline": {"rect": [0, 0, 10, 6]}})");
  }

  void open_lbr(const std::string& name) const {
    EXPECT_EQ(write_file(file(name + ".lbr"), kTwoParts), "");
    succeeds("open_lbr", {{"filePath", file(name + ".lbr")}});
  }

  /// A missing model leaves the design unsaved.
  void mint(const std::string& name, const std::string& step) const {
    run("make_3d_package", {{"lbrPath", library}, {"modelPath", step}, {"fileName", name}});
  }

  void person_edits(const std::string& name) const { fusion.control("user_edits", Json::object({{"name", name}})); }
  /// As soon as Fusion has opened it, before the verb goes on.
  void person_edits_what_opens(const std::string& name) const {
    // The hook lets the command through first, so the edit falls between the opening and whatever
    // the verb does next. It takes itself out after the first text command that names the board
    // file, and it holds a copy of name because it runs after this method has returned.
    program.program()->gates.around = [=, this](HandlerContext&, const std::string& command, const Json& args,
                                                const std::function<Json()>& send) {
      Json answer = send();
      if (command == "execute_text_command" && contains(args["command"].as_text(), name + ".brd")) {
        person_edits(name);
        program.program()->gates.around = nullptr;
      }
      return answer;
    };
  }
  void caller_types(const char* line) {
    succeeds("electron_run", {{"expectDocument", id_in_front()}, {"command", line}});
  }
  void caller_models() const {
    succeeds("run_modeling_script",
             {{"script", "app.activeProduct.rootComponent.occurrences.addNewComponent(adsk.core.Matrix3D.create())"}});
  }

  // value() throws when there is no list, so a failed listing can't pass for a Fusion with nothing
  // open.
  Json::Array documents() { return list_open_documents(ungated_addin(context, 600)).value(); }

  /// Empty when it isn't open.
  Json document(const Json& id) {
    for (const Json& row : documents())
      if (row["documentId"] == id) return row;
    return {};
  }

  Json id_in_front() { return context.addin("get_app_state")["data"]["documentId"]; }

  // These stay open together while the closers run, and several share a name with scratch on
  // purpose, so a name alone must not decide what is closed. Many begin as a built board or a
  // mint, which would be scratch but for the change that follows.
  std::vector<Kind> kinds_of_work() {
    return {
        {"a built board that a person edited",
         [&] {
           build_board("zurn-test-hand");
           person_edits("zurn-test-hand");
         }},
        {"a built board that a caller edited",
         [&] {
           build_board("zurn-test-verb");
           caller_types("MOVE R1 (4 4);");
         }},
        {"a built board, saved and edited",
         [&] {
           build_board("zurn-test-saved");
           succeeds("save_to_cloud", {{"documentId", id_in_front()}});
           person_edits("zurn-test-saved");
         }},
        {"a minted design, saved and edited",
         [&] {
           mint("saved_3d", model("chip"));
           caller_models();
         }},
        {"a failed mint that a caller went on with",
         [&] {
           mint("failed_3d", "missing.step");
           caller_models();
         }},
        {"a library that a verb opened, edited",
         [&] {
           open_lbr("ZurnDemoSample");
           person_edits("ZurnDemoSample");
         }},
        {"a library with the name of a built board", [&] { open_changed_document(fusion, "zurn-test-amp"); }},
        {"a schematic with the name of a built board",
         [&] {
           build_board("Mixer");
           EXPECT_EQ(write_file(file("Mixer.sch"), kSchematic), "");
           fusion.control("open_document", Json::object({{"path", file("Mixer.sch")}}));
         }},
        {"a later document with the name of scratch",
         [&] {
           // The scratch board is gone before its namesake opens, so a record kept under the name
           // alone would fit the wrong document.
           build_board("Later");
           succeeds("close_document", {{"documentId", id_in_front()}});
           open_changed_document(fusion, "Later");
         }},
        {"an unsaved board of the user's with the name of scratch",
         [&] {
           // Both boards come from files called Twin.brd with the same content; they differ in
           // folder and id.
           build_board("Twin");
           std::filesystem::create_directory(fusion.home() / "his");
           std::filesystem::copy_file(file("Twin.brd"), file("his/Twin.brd"));
           fusion.control("open_document", Json::object({{"path", file("his/Twin.brd")}}));
         }},
        {"a built board that a person edited in its first second",
         [&] {
           person_edits_what_opens("zurn-test-quick");
           build_board("zurn-test-quick");
         }},
        {"a name that begins as scratch's does", [&] { open_changed_document(fusion, "zurn-test-amp (rev B)"); }},
        {"a file that opens while a script runs",
         [&] {
           EXPECT_EQ(write_file(file("Case_3D.lbr"), kTwoParts), "");
           // Python joins the two halves when the script runs, giving Case_3D.lbr. The script's
           // own text doesn't hold the whole name, so reading the script for it finds nothing.
           const std::string path = replace_all(file("Case_3D.lbr"), "Case_3D", "Case' + '_3D");
           succeeds("run_modeling_script",
                    {{"script", "app.executeTextCommand('Document.newDesignFromLocal " + path + "')"}});
         }},
    };
  }

  /// Each is brought up anew when a closer has taken it.
  std::vector<Kind> kinds_of_scratch() {
    return {
        {"board",
         [&] {
           build_board("zurn-test-amp");
           // None of these commands edits the board: they compute airwires or change the grid and
           // the view. A board that has had them must still go as untouched.
           caller_types("RATSNEST; GRID MM 1; DISPLAY NONE 1; WINDOW FIT;");
         }},
        {"design", [&] { mint("left_3d", "missing.step"); }},
        {"library", [&] { open_lbr("zurn-test-parts"); }},
    };
  }

  /// The person closes each document by hand, and walks away from Fusion's question.
  void let_the_sentinel_see_prompts() {
    for (const char* name : {"zurn-test-hand", "zurn-test-saved", "zurn-test-amp", "saved_3d", "Later", "Case_3D"}) {
      const Json text = Json::array({fill("Do you want to save changes to '{}' before closing?", {name})});
      const std::int64_t prompt = fusion.shows_dialog("save_changes", Json::object({{"texts", text}}));
      // Title and question agree on the document, as in "Later* - Autodesk Fusion". The sentinel
      // may deal with the prompt, but not by giving the changes up.
      save_prompt_sentinel(context, fill("{}* - Autodesk Fusion", {name}));
      request_close(context, prompt);
    }
  }

  /// It has unsaved changes in a document with the name of scratch, of which the add-in in the first Fusion knows
  /// nothing.
  void stop_beside_a_second_fusion() {
    const Json second = fusion.control("start_fusion", Json::object({{"start_seconds", 0}}))["pid"];
    EXPECT_TRUE(eventually([&] { return list_fusion_windows(context).windows.size() > 1; }));
    open_changed_document(fusion, "zurn-test-amp");                                // in both
    // From here on the new document is open in the second Fusion alone, so the add-in in the first
    // has nothing to say about it. It is closed by id because other documents of that name are
    // open too.
    succeeds("close_document", {{"documentId", id_in_front()}, {"save", false}});  // in the first
    EXPECT_EQ(run("stop", {{"skipCleanClose", true}})["errorCode"], Json("unsaved_work"));
    EXPECT_EQ(run("restart_for_addin", {}, R"({"save": false, "wait": true})")["errorCode"], Json("two_fusions"));
    // Even the policy force must not lead to an automatic restart while two Fusions run. The
    // policy is cleared again below for the sake of the closers that follow.
    EXPECT_EQ(prefs_set(program.settings_dir(), "restartPolicy", "force"), "");
    EXPECT_TRUE(addin_restart_info(context, Json::object({{"fireToast", false}}), context.addin_call())["autoRestart"]
                    .is_false());
    EXPECT_EQ(prefs_set(program.settings_dir(), "restartPolicy", Json()), "");
    const std::vector<std::uint32_t> pids = program.program()->host->fusion_pids();
    // The second Fusion must have survived all of the above. Then it is ended, because the closers
    // after this one reckon with a single Fusion.
    EXPECT_EQ(std::ranges::count(pids, static_cast<std::uint32_t>(second.as_int())), 1);
    program.program()->host->end_tree(static_cast<std::uint32_t>(second.as_int()));
  }

  std::vector<Closer> closers() {
    const Names all = {"board", "design", "library"};
    const auto is_refused = [&](const char* verb, const char* args, const char* code) {
      // Copies the arguments, since the function runs after is_refused has returned.
      return [=, this] { EXPECT_EQ(run(verb, {}, args)["errorCode"], Json(code)); };
    };
    return {
        {"save prompts", [&] { let_the_sentinel_see_prompts(); }, {}, true},
        {"stop without the clean close", is_refused("stop", R"({"skipCleanClose": true})", "unsaved_work"), {}, true},
        {"stop beside a second Fusion", [&] { stop_beside_a_second_fusion(); }, {}, true},
        {"open_lbr",
         [&] {
           // Three of the names are also those of edited work, which must stay. zurn-test-parts is
           // the untouched library, whose old document has to go when the file is opened anew.
           for (const char* name : {"ZurnDemoSample", "zurn-test-amp", "zurn-test-saved", "zurn-test-parts"})
             open_lbr(name);
         },
         {"library"}},
        {"a chain's library",
         [&] {
           chain_close_bridge_doc(Json::object({{"name", "ZurnDemoSample"}}), context);
         },
         {}},
        {"the sweep after an interrupted run",
         [&] {
           prove_runs_upsert(context.host(), "a", Json::object({{"errorCode", "bridge_restarted_mid_run"}}));
           chain_sweep_orphans(Json::object(), context);
         },
         {}},
        {"the end of a run or a tour",
         [&] {
           const Work work(context);  // which has opened all of them, as it were
           // The edited documents are noted as opened by this work too, so that alone must not be
           // enough to get one closed.
           for (const Json& one : list_open_documents(context.addin_call()).value_or(Json::Array()))
             note_opened(context, one["documentId"]);
           close_leftovers(context);
         },
         all},
        {"the janitor",
         [&] {
           JanitorState state;
           janitor_sweep(context, state);
         },
         {"design"}},  // the others were asked for
        {"kill's clean close", [&] { close_documents_cleanly(context); }, all},
        {"stop", is_refused("stop", "{}", "unsaved_work"), {}},
        {"restart", is_refused("restart_for_addin", R"({"wait": true})", "unsaved_named_document"), {}},
    };
  }

  HandlerContext context = program.context();
};

// Makes all the work once. Then, for each closer, it brings up what scratch is missing, lets the
// closer act, and looks for the recorded ids among the documents that are left. Ids are compared
// rather than names because several documents share a name.
TEST_F(ClosingDocuments, NoWorkIsLostAndNoScratchPilesUp) {
  std::map<std::string, Json> work, scratch;
  for (const Kind& kind : kinds_of_work()) {
    SCOPED_TRACE(kind.name);
    kind.make();
    work[kind.name] = document(id_in_front());
    // A document that isn't marked as changed would prove nothing when it stays open, so the test
    // ends here.
    ASSERT_TRUE(work[kind.name]["isModified"].is_true());
  }

  for (const Closer& closer : closers()) {
    SCOPED_TRACE(closer.name);
    for (const Kind& kind : kinds_of_scratch()) {
      // On the first round the id is null, which matches no document, so each kind is made. After
      // open_lbr has taken the library, that one is made again and its new id replaces the old.
      if (!document(scratch[kind.name]).is_null()) continue;
      kind.make();
      scratch[kind.name] = id_in_front();
    }
    // Clears the earlier answers, so that dialog_answers() speaks of this closer alone.
    fusion.control("forget");

    closer.close();

    EXPECT_FALSE(contains(fusion.dialog_answers(), closer.asks ? "Don't Save" : "save")) << fusion.dialog_answers();
    const Json::Array left = documents();
    const auto is_left = [&](const Json& id) {
      return std::ranges::any_of(left, [&](const Json& row) { return row["documentId"] == id; });
    };
    // Fatal, as the closers that follow need the work to be complete.
    for (const auto& [name, row] : work) ASSERT_TRUE(is_left(row["documentId"])) << name;
    for (const std::string& name : closer.takes) EXPECT_FALSE(is_left(scratch[name])) << name;
  }

  // The restart was refused, so it has saved nobody's half-finished work.
  for (const char* name : {"zurn-test-saved", "saved_3d"}) {
    succeeds("open_cloud_file", {{"fileName", name}});
    // Version 1 is that of the first save. One more save on the way to the refused restart would
    // have made it 2.
    EXPECT_EQ(run("document_info", {})["version"], Json(1)) << name;
  }

  // Only whoever says so gives work up.
  succeeds("restart_for_addin", {{"wait", true}, {"save", false}});
  EXPECT_EQ(open_documents(fusion), Names{"Untitled"});
  const Json rescued = run("readiness", {})["rescuedWork"];
  ASSERT_FALSE(rescued.empty());
  // Earlier rows may come from single documents that were closed without saving, so the last one
  // is taken for the restart's.
  EXPECT_GT(rescued.items().back()["documents"].size(), 5u) << rescued;
  EXPECT_EQ(prefs_get(program.settings_dir(), "bridgeDocs"), Json::array());
}

}  // namespace
