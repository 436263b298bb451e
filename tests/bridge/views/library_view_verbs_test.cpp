// Libraries and designs shown in a simulated Fusion.

#include <gtest/gtest.h>

#include <algorithm>
#include <future>

#include "bridge/opening/open_library.h"
#include "core/base/text.h"
#include "core/records/settings.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

constexpr const char* kSymbol =
    R"(<symbol name="OPAMP"><wire x1="0" y1="0" x2="5" y2="0" width="0.2" layer="94"/><pin name="IN" x="0" y="0"/></symbol>)";
constexpr const char* kPackage =
    R"(<package name="SOIC8"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package>)";

std::string library() {
  return fill(R"(<?xml version="1.0" encoding="utf-8"?><eagle version="9.6.2"><drawing><library>
<packages>{}</packages><symbols>{}</symbols><devicesets><deviceset name="LM358"><description>Amplifier</description>
<gates><gate name="A" symbol="OPAMP" x="0" y="0"/></gates><devices><device name="D" package="SOIC8">
<connects><connect gate="A" pin="IN" pad="1"/></connects><technologies><technology name=""/></technologies></device>
</devices></deviceset></devicesets></library></drawing></eagle>)",
              {kPackage, kSymbol});
}

constexpr const char* kSchematic =
    R"(<eagle version="9.6.2"><drawing><layers/><schematic><libraries/><attributes/><parts/>
<sheets><sheet><plain/><instances/><busses/><nets/></sheet></sheets></schematic></drawing></eagle>)";

/// A simulated Fusion with the program beside it, and a folder whose path has a blank.
struct Desk {
  Simulator fusion;
  TemporaryProgram program{fusion};

  std::string write(const char* name, std::string_view text) const {
    const auto path = fusion.home() / "my files" / name;
    EXPECT_EQ(write_file(path, text), "");
    return path_text(path);
  }
  Json run(std::string_view verb, std::initializer_list<Json::Member> args = {}) const {
    return program.run(verb, Json::object(args));
  }
  Json front() const { return run("get_app_state")["data"]; }
  std::string documents() const {
    std::vector<std::string> names;
    for (const Json& document : front()["documents"].items())
      names.push_back(document["name"].as_text() + ":" + document["productType"].as_text().substr(0, 4));
    return join(names, " ");
  }
  /// The last line typed into the editor that begins with EDIT.
  std::string last_edit() const {
    std::string last;
    for (const Json& request : fusion.asked("addin", "electron_run"))
      if (const std::string& line = request["args"]["command"].as_text(); line.starts_with("EDIT")) last = line;
    return last;
  }
};

}  // namespace

TEST(open_lbr, OpensALibraryOnOneOfItsSymbols) {
  const Desk desk;
  const std::string path = desk.write("Op Amps.lbr", library());
  const Json opened =
      desk.run("open_lbr", {{"lbrPath", path}, {"filePath", nullptr}, {"symbolName", "opamp"}, {"verify", true}});
  ASSERT_TRUE(opened["success"].is_true()) << opened;
  EXPECT_EQ(opened["data"]["results"][1], Json("EDIT OPAMP.sym: success=True"));
  EXPECT_TRUE(opened["data"]["verification"]["hasSymbol"].is_true()) << opened;
  EXPECT_EQ(opened["partMetadata"]["componentsTotal"], Json(1));
  EXPECT_EQ((*read_json_file(desk.program.settings_dir() / "open_library.json"))["libraryPath"], Json(path));
}

TEST(open_lbr, TellsWhichCopyStaysOpenWithChanges) {
  const Desk desk;
  const std::string path = desk.write("parts.lbr", library());
  const Json first = desk.run("open_lbr", {{"path", path}, {"symbolName", "OPAMP"}});
  EXPECT_FALSE(first.contains("warnings")) << first;
  desk.fusion.control("user_edits", Json::object({{"name", "parts"}}));
  const Json again = desk.run("open_lbr", {{"path", path}});
  EXPECT_TRUE(contains(again["warnings"][0].as_text(), first["data"]["documentId"].as_text())) << again;
}

TEST(library_views, AskTheLibraryInFrontWhenNoneWasNamed) {
  const Desk desk;
  desk.run("open_lbr", {{"path", desk.write("Op Amps.lbr", library())}});
  prefs_set(desk.program.settings_dir(), "lastLibraryPath", nullptr);
  EXPECT_EQ(desk.run("show_symbol", {{"name", "NE555"}})["available"], Json::array({"OPAMP"}));
  EXPECT_TRUE(desk.run("show_footprint", {{"name", "LM358"}})["success"].is_true());
  EXPECT_EQ(desk.last_edit(), "EDIT 'SOIC8.pac'");
  EXPECT_TRUE(contains(json_text(desk.fusion.asked("addin", "activity_banner")), "EDIT LM358.pac, then WINDOW FIT"));
}

TEST(library_views, ShowAPartOrAllOfALibrary) {
  const Desk desk;
  const std::string path = desk.write("Op Amps.lbr", library());
  const Json symbol = desk.run("show_symbol", {{"name", "LM358"}, {"libraryPath", path}});
  EXPECT_EQ(symbol["resolvedName"], Json("OPAMP")) << symbol;
  EXPECT_TRUE(std::filesystem::exists(symbol["screenshot"].as_text()));
  EXPECT_TRUE(desk.documents().ends_with("Op Amps:Elec")) << desk.documents();

  const Json shown = desk.run("show_library", {{"libraryPath", path}});
  EXPECT_EQ(shown["activeDocument"], Json("Op Amps")) << shown;
  EXPECT_TRUE(shown["threeDBound"].is_false());
}

TEST(library_views, TakeTheLibraryThatWasOpenedLast) {
  const Desk desk;
  const std::string older = desk.write("older.lbr", library());
  const std::string newer = desk.write("newer.lbr", replace_all(library(), "OPAMP", "TIMER"));
  for (const char* verb : {"open_lbr", "show_library"}) {
    SCOPED_TRACE(verb);
    desk.run("show_symbol", {{"name", "OPAMP"}, {"libraryPath", older}});
    ASSERT_TRUE(desk.run(verb, {{"libraryPath", newer}})["success"].is_true());
    const Json shown = desk.run("show_symbol", {{"name", "LM358"}});
    EXPECT_EQ(shown["resolvedName"], Json("TIMER")) << shown;
  }
}

TEST(library_views, ShowTheFileAsItIsNow) {
  const Desk desk;
  const std::string path = desk.write("parts.lbr", library());
  ASSERT_TRUE(desk.run("show_footprint", {{"name", "SOIC8"}, {"libraryPath", path}})["success"].is_true());
  desk.write("parts.lbr", replace_all(library(), "SOIC8", "SOIC14"));
  const Json shown = desk.run("show_footprint", {{"name", "SOIC14"}, {"libraryPath", path}});
  EXPECT_TRUE(shown["success"].is_true()) << shown;
  EXPECT_EQ(desk.documents(), "Untitled:Desi parts:Elec");
}

TEST(library_views, AnswerParallelCallersWithTheirOwnPictures) {
  const Desk desk;
  const std::string path = desk.write("parts.lbr", library());
  const auto show = [&](const char* verb, const char* name) {
    return std::async(std::launch::async, [&desk, &path, verb, name] {
      return desk.run(verb, {{"name", name}, {"libraryPath", path}});
    });
  };
  auto symbol = show("show_symbol", "OPAMP"), footprint = show("show_footprint", "SOIC8");
  const Json shown[] = {symbol.get(), footprint.get()};
  for (const Json& reply : shown) ASSERT_TRUE(reply["success"].is_true()) << reply;
  EXPECT_EQ(desk.documents(), "Untitled:Desi parts:Elec") << "one copy of the library";
  EXPECT_NE(read_file(shown[0]["screenshot"].as_text()).text, read_file(shown[1]["screenshot"].as_text()).text);
}

TEST(library_views, LeaveTheUsersDocumentsAlone) {
  const Desk desk;
  desk.fusion.control("open_document", Json::object({{"path", desk.write("amp.sch", kSchematic)}}));
  desk.fusion.control("open_document", Json::object({{"path", desk.write("preamp.sch", kSchematic)}}));
  const std::string before = desk.documents();
  const Json symbol = desk.run("show_symbol", {{"name", "OPAMP"}, {"libraryPath", desk.write("amp.lbr", library())}});
  EXPECT_TRUE(symbol["success"].is_true()) << symbol;
  EXPECT_EQ(desk.documents(), before + " amp:Elec");
  EXPECT_EQ(desk.fusion.dialog_answers(), "");
  // Whatever bears this name from now on may be the user's schematic.
  EXPECT_FALSE(prefs_get(desk.program.settings_dir(), "bridgeDocs")) << "amp is remembered as the program's own";
}

TEST(library_views, BelieveWhatFusionShowsNotWhatItSays) {
  const Desk desk;
  const std::string path = desk.write("parts.lbr", library());
  desk.fusion.drops_the_connection_on("execute_text_command");
  const Json slow = desk.run("open_lbr", {{"path", path}});
  EXPECT_EQ(slow["data"]["results"][0], Json("Document.newDesignFromLocal: ok (verified by app state after slow open)"))
      << slow;

  // Fusion reports success for a library that it can't read, and shows an empty design.
  desk.run("close_document", {{"save", false}});
  desk.fusion.control("clear_faults");
  desk.fusion.control("fault", Json::object({{"where", "addin"},
                                             {"command", "execute_text_command"},
                                             {"kind", "error"},
                                             {"times", 1},
                                             {"answer", Json::object({{"success", true}})}}));
  const Json empty = desk.run("open_lbr", {{"path", path}});
  EXPECT_EQ(empty["error"], Json("Document.newDesignFromLocal failed: no library came up")) << empty;
}

TEST(open_lbr, ReplacesOnlyItsOwnCopyOfThatFile) {
  const Desk desk;
  const std::string path = desk.write("parts.lbr", library());
  for (const std::string folder : {"cloud", "another caller's"}) {
    const std::string other = path_text(desk.fusion.home() / folder / "parts.lbr");
    ASSERT_EQ(write_file(other, library()), "");
    ASSERT_TRUE(desk.run("open_lbr", {{"lbrPath", other}})["success"].is_true());
    if (folder == "cloud") ASSERT_TRUE(desk.run("save_to_cloud", {{"name", "parts"}})["success"].is_true());
  }
  for (int time = 1; time <= 2; ++time) ASSERT_TRUE(desk.run("open_lbr", {{"lbrPath", path}})["success"].is_true());
  EXPECT_EQ(desk.documents(), "Untitled:Desi parts:Elec parts:Elec parts:Elec");
}

TEST(open_lbr, FindsTheLibraryBehindTheTabToWhichTheUserWent) {
  const Desk desk;
  const std::string path = desk.write("parts.lbr", library());
  HandlerContext user = desk.program.context(), context = desk.program.context();
  context.send_addin_commands_with([&](std::string_view command, const Json& args) {
    const Json answer = user.addin(command, args);
    if (args["command"].as_text().starts_with("Document.newDesignFromLocal"))
      user.addin("activate_document", Json::object({{"name", "Untitled"}}));
    return answer;
  });
  const Json opened = handle_open_lbr(Json::object({{"filePath", path}, {"symbolName", "OPAMP"}}), context);
  ASSERT_TRUE(opened["success"].is_true()) << opened;
  EXPECT_EQ(opened["data"]["results"][1], Json("EDIT OPAMP.sym: success=True"));
  EXPECT_EQ(desk.documents(), "Untitled:Desi parts:Elec");
}

TEST(library_views, WrapAFragmentIntoALibrary) {
  const Desk desk;
  const Json pair = desk.run("show_symbol", {{"symbolXml", kSymbol}, {"packageXml", kPackage}, {"name", "A&B <1>"}});
  ASSERT_TRUE(pair["success"].is_true()) << pair;
  EXPECT_TRUE(pair["wrappedLibrary"].as_text().ends_with("/zurn-fusion-wrap/A_B__1_.lbr")) << pair;
  EXPECT_EQ(pair["symbolNames"], Json::array({"A&B <1>"}));
  const Json parts = desk.run("library_parts", {{"libraryPath", pair["wrappedLibrary"]}});
  EXPECT_EQ(parts["devicesets"][0]["variants"][0]["package"], Json("SOIC8")) << parts;

  const Json package = desk.run("show_footprint", {{"packageXml", replace_all(kPackage, "\"", "'")}});
  EXPECT_EQ(package["name"], Json("SOIC8")) << package;
  EXPECT_EQ(package["devicesetNames"], Json::array());
  EXPECT_EQ(prefs_get(desk.program.settings_dir(), "lastLibraryPath"), package["wrappedLibrary"]);
}

TEST(library_views, ShowTheViewsOfADesign) {
  const Desk desk;
  desk.fusion.control("open_document", Json::object({{"path", desk.write("amp.sch", kSchematic)}}));
  EXPECT_EQ(desk.run("show_2d_board", {{"make", true}})["data"]["productType"], Json("BoardProductType"));
  EXPECT_FALSE(desk.run("show_library", {{"name", "amp"}})["success"].is_true()) << "a board is no library";
  ASSERT_TRUE(desk.run("open_lbr", {{"path", desk.write("parts.lbr", library())}})["success"].is_true());
  const Json refused = desk.run("show_schematic");
  EXPECT_EQ(refused["errorCode"], Json("not_an_electronics_design")) << refused;
  EXPECT_TRUE(contains(json_text(refused["openDocuments"]), "\"amp\"")) << refused;
  EXPECT_EQ(desk.run("show_schematic", {{"documentName", "AMP"}})["data"]["productType"], Json("SchematicProductType"));
  const Json missing = desk.run("show_3d_board", {{"documentName", "nobody"}});
  EXPECT_EQ(missing["errorCode"], Json("document_not_open"));
  EXPECT_TRUE(contains(missing["_hint"].as_text(), "fusion_state lists")) << missing;
}

TEST(library_views, FindAnOpenLibraryByItsWholeNameFirst) {
  const Desk desk;
  for (const char* name : {"amp.lbr", "preamp.lbr"})
    ASSERT_TRUE(desk.run("open_lbr", {{"path", desk.write(name, library())}})["success"].is_true());
  for (const char* name : {"amp", "Preamp"})
    EXPECT_EQ(desk.run("show_library", {{"name", name}})["activeDocument"], Json(lower(name)));
  EXPECT_EQ(desk.run("show_library", {{"name", "PRE"}})["activeDocument"], Json("preamp")) << "a part in front will do";
  desk.fusion.control("open_document", Json::object({{"path", desk.write("pre.sch", kSchematic)}}));
  desk.run("show_library", {{"name", "preamp"}});
  EXPECT_EQ(desk.run("show_library", {{"name", "pre"}})["activeDocument"], Json("preamp")) << "pre is no library";
  EXPECT_EQ(desk.run("show_library", {{"name", "power"}})["error"],
            Json("library 'power' is not the active document and no libraryPath was given"));
  ASSERT_TRUE(desk.run("open_lbr", {{"path", desk.write("old/amp.lbr", library())}})["success"].is_true());
  EXPECT_EQ(desk.run("show_library", {{"name", "amp"}})["errorCode"], Json("ambiguous_document"));
}

TEST(library_views, RefuseWhatNeedsNoFusion) {
  const TemporaryProgram program;
  const TemporaryFolder folder;
  const auto refusal = [&](std::string_view verb, std::initializer_list<Json::Member> args) {
    return program.run(verb, Json::object(args));
  };
  EXPECT_EQ(refusal("open_lbr", {{"path", "   "}})["receivedArgs"], Json::array({"path"}));
  EXPECT_EQ(refusal("open_lbr", {{"verify", true}, {"file", "C:/a.lbr"}})["receivedArgs"],
            Json::array({"file", "verify"}));
  const Json invalid = refusal("open_lbr", {{"path", path_text(folder.write("a.lbr", std::string("\0A\n'", 4)))}});
  EXPECT_EQ(invalid["errorCode"], Json("lbr_invalid"));
  EXPECT_EQ(invalid["fileHead"], Json(R"(b'\x00A\n\'')"));
  EXPECT_EQ(invalid["fileSize"], Json(4));

  EXPECT_EQ(refusal("show_footprint", {{"name", "   "}})["error"],
            Json("name required (or a packageXml fragment with a name attribute)."));
  EXPECT_TRUE(contains(refusal("show_symbol", {{"name", "A"}, {"symbolXml", "<symbols/>"}})["error"].as_text(),
                       "symbolXml must be a bare <symbol ...>...</symbol> XML fragment"));
  EXPECT_EQ(refusal("show_symbol", {{"symbolXml", kSymbol}, {"libraryPath", "C:/a.lbr"}})["error"],
            Json("Pass EITHER libraryPath OR a bare XML fragment, not both."));
  EXPECT_EQ(refusal("show_library", {})["error"], Json("libraryPath or name required."));
}

TEST(library_views, KeepWhatTheUserChangedInALibraryThatAVerbOpened) {
  const Desk desk;
  const std::string path = desk.write("parts.lbr", library());
  const auto open = [&] {
    return desk.run("open_lbr", {{"path", path}, {"symbolName", "OPAMP"}})["success"].is_true();
  };
  ASSERT_TRUE(open() && open());
  EXPECT_EQ(desk.documents(), "Untitled:Desi parts:Elec") << "a copy that was only looked at gives way";

  desk.fusion.control("user_edits", Json::object({{"name", "parts"}}));
  ASSERT_TRUE(open() && open());
  EXPECT_EQ(desk.documents(), "Untitled:Desi parts:Elec parts:Elec") << "his copy, and one fresh one";
  EXPECT_EQ(desk.fusion.dialog_answers(), "");

  EXPECT_EQ(desk.run("stop")["errorCode"], Json("unsaved_work"));
  EXPECT_EQ(desk.run("restart_for_addin", {{"wait", true}})["errorCode"], Json("unsaved_named_document"));
  const Json left = desk.front()["documents"];
  EXPECT_EQ(std::ranges::count(left.items(), Json("parts"), [](const Json& row) { return row["name"]; }), 2)
      << "what is refused closes nothing" << left;
  EXPECT_FALSE(contains(desk.fusion.dialog_answers(), "Don't Save"));
}

TEST(library_views, CloseWithAllDocumentsUnlessTheUserWorkedInThem) {
  const Desk desk;
  for (const char* name : {"parts.lbr", "changed.lbr"})
    ASSERT_TRUE(desk.run("open_lbr", {{"path", desk.write(name, library())}})["success"].is_true());
  desk.fusion.control("user_edits", Json::object({{"name", "changed"}}));
  EXPECT_FALSE(desk.run("close_all_documents")["keptOpen"].empty()) << "nobody gave up what was never saved";
  const Json closing = desk.run("close_all_documents", {{"includeScratch", true}});
  EXPECT_EQ(closing["keptOpen"].size(), 1u) << closing;
  EXPECT_EQ(desk.documents(), "changed:Elec");
}

TEST(library_views, DontHoldUpAStopWhileNobodyChangedThem) {
  const Desk desk;
  ASSERT_TRUE(desk.run("open_lbr", {{"path", desk.write("parts.lbr", library())}})["success"].is_true());
  const Json stopped = desk.run("stop");
  EXPECT_TRUE(stopped["success"].is_true()) << stopped;
  EXPECT_EQ(desk.fusion.dialog_answers(), "");
}

TEST(library_views, ComeWithAThumbnailOrToTheFrontOnRequest) {
  const Desk desk;
  const std::string path = desk.write("Op Amps.lbr", library());
  const Json unasked = desk.run("show_symbol", {{"libraryPath", path}, {"name", "OPAMP"}, {"foreground", true}});
  EXPECT_EQ(unasked["errorCode"], Json("foreground_reason_required")) << unasked;
  EXPECT_EQ(desk.last_edit(), "");

  const Json shown = desk.run("show_symbol", {{"libraryPath", path},
                                              {"name", "OPAMP"},
                                              {"capture", true},
                                              {"foreground", true},
                                              {"foregroundReason", "to check the pins"}});
  EXPECT_EQ(shown["shot"]["title"], Json("Symbol")) << shown["error"];
  EXPECT_TRUE(shown["shot"]["image"].is_text());
  EXPECT_EQ(desk.fusion.asked("agent", "desktop_bring_to_front").size(), 1u);
}
