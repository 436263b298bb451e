// Verbs about whole documents, from the router into a simulated Fusion and back.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/desktop/windows.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// Two sheets with a resistor each.
constexpr std::string_view kSchematic = R"(<eagle version="9.6.2"><drawing>
<grid distance="0.1" unitdist="inch" unit="inch"/><layers/>
<schematic><libraries><library name="parts"><packages><package name="0603"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/>
</package></packages>
<symbols><symbol name="R"><wire x1="-2.54" y1="0" x2="2.54" y2="0" width="0.254" layer="94"/>
<pin name="1" x="-5.08" y="0" direction="pas"/></symbol></symbols>
<devicesets><deviceset name="R" prefix="R" uservalue="yes"><gates><gate name="G$1" symbol="R" x="0" y="0"/></gates>
<devices><device name="" package="0603"><connects><connect gate="G$1" pin="1" pad="1"/></connects>
<technologies><technology name=""/></technologies></device></devices></deviceset></devicesets></library></libraries>
<attributes/><variantdefs/><classes><class number="0" name="default" width="0" drill="0"/></classes>
<parts><part name="R1" library="parts" deviceset="R" device="" value="10k"/>
<part name="R2" library="parts" deviceset="R" device="" value="22k"/></parts>
<sheets><sheet><plain/><instances><instance part="R1" gate="G$1" x="20.32" y="50.8"/></instances><busses/><nets/></sheet>
<sheet><plain/><instances><instance part="R2" gate="G$1" x="20.32" y="50.8"/></instances><busses/><nets/></sheet></sheets>
</schematic></drawing></eagle>)";

/// A program beside a simulated Fusion that has the design "amp" open, with its schematic in front.
class DocumentVerbs : public testing::Test {
 protected:
  // The board is made first and the schematic shown again afterwards, so the tests start with the
  // schematic in front and three documents open: Untitled and the two of amp. The checks use
  // EXPECT, since a fatal assertion can't be used in a constructor.
  DocumentVerbs() {
    open("amp");
    EXPECT_TRUE(program.context().addin("show_2d_board", Json::object({{"make", true}}))["success"].is_true());
    EXPECT_TRUE(program.context().addin("show_schematic")["success"].is_true());
  }

  void open(const std::string& name) const {
    const std::string path = path_text(fusion.home() / (name + ".sch"));
    EXPECT_EQ(write_file(path, kSchematic), "");
    const Json opened = program.context().addin("open_schematic", Json::object({{"filePath", path}}));
    EXPECT_TRUE(opened["success"].is_true()) << opened;
  }

  Json in_front() const {
    const Json state = program.run("get_app_state")["data"];
    // Schematic and board of one design have the same name, so the product type is needed to tell
    // which of them is in front.
    return Json::array({state["activeDocument"], state["productType"]});
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
};

}  // namespace

TEST_F(DocumentVerbs, CloseOnlyWhatNobodyWouldMissAndCopyWhatIsGivenUp) {
  // Three designs for three fates: kept is saved and unchanged, edited is saved and then changed,
  // drawn is changed and was never saved.
  for (const char* name : {"kept", "edited", "drawn"}) open(name);
  for (const char* name : {"kept", "edited"})
    ASSERT_TRUE(program.run("save_to_cloud", Json::object({{"documentName", name}}))["success"].is_true());
  for (const char* name : {"edited", "drawn"}) fusion.control("user_edits", Json::object({{"name", name}}));
  const auto closed_with = [&](const char* flags) {
    return json_text(program.run("close_all_documents", *parse_json(flags))["closed"]);
  };
  // The calls really close tabs, so the lines build on each other: the plain call takes kept, and
  // save then takes edited, which already has a place to be saved to.
  EXPECT_EQ(closed_with("{}"), R"(["kept"])");
  EXPECT_EQ(closed_with(R"({"save": true})"), R"(["edited"])");
  const auto left_by = [&](const char* flags) {
    return program.run("close_all_documents", *parse_json(flags))["keptOpen"];
  };
  // The reason names includeScratch where that flag would close the document. For drawn it isn't
  // offered, because the unsaved changes keep it open even then, as the next call shows.
  for (const Json& row : left_by("{}").items())
    EXPECT_EQ(contains(row["why"].as_text(), "includeScratch"), row["name"] != Json("drawn")) << row;
  const Json left = left_by(R"({"includeScratch": true})");
  ASSERT_EQ(left.size(), 1u) << left;

  // A caller who says of which document may give its changes up.
  const Json given_up =
      program.run("close_document", Json::object({{"documentId", left[0]["documentId"]}, {"save", false}}));
  // Giving changes up still leaves a copy on disk: one rescue, for drawn, with drawn.fsch in its
  // folder. readiness tells of the same rescue later on, so a caller who missed this answer can
  // still find it.
  ASSERT_EQ(given_up["rescuedWork"].size(), 1u) << given_up;
  EXPECT_EQ(given_up["rescuedWork"][0]["documents"], Json::array({"drawn"}));
  EXPECT_EQ(given_up["rescuedWork"][0]["copies"][0]["file"], Json("drawn.fsch"));
  EXPECT_TRUE(
      std::filesystem::exists(std::filesystem::path(given_up["rescuedWork"][0]["folder"].as_text()) / "drawn.fsch"));
  EXPECT_EQ(program.run("readiness")["rescuedWork"], given_up["rescuedWork"]);

  open("sketched");
  fusion.control("user_edits", Json::object({{"name", "sketched"}}));
  // discardUnsaved takes nothing, and force with includeScratch takes Untitled but still not
  // sketched. Neither call gives up a changed document that was never saved.
  EXPECT_EQ(closed_with(R"({"discardUnsaved": true})"), "[]") << "it was never saved";
  EXPECT_EQ(closed_with(R"({"force": true, "includeScratch": true})"), R"(["Untitled"])") << "it has no place yet";
}

TEST_F(DocumentVerbs, LeaveThePersonTheTabInWhichHeDraws) {
  const std::string path = path_text(fusion.home() / "his.sch");
  ASSERT_EQ(write_file(path, kSchematic), "");
  // Opened from Fusion's side rather than by a verb, and then saved, so that save would be enough
  // to close it if nobody were at work in it.
  fusion.control("open_document", Json::object({{"path", path}}));
  ASSERT_TRUE(program.run("save_to_cloud", Json::object({{"documentName", "his"}}))["success"].is_true());
  fusion.control("user_edits", Json::object({{"name", "his"}}));
  HandlerContext context = program.context();
  fusion.control("user", Json::object({{"works_on", true}, {"focus", *fusion_windows(context).main}}));

  const Json all = program.run("close_all_documents", *parse_json(R"({"save": true, "includeScratch": true})"));
  ASSERT_EQ(all["keptOpen"].size(), 1u) << all;
  const Json& his = all["keptOpen"][0];
  EXPECT_EQ(his["name"], Json("his"));
  const auto closes = [&](Json args) {
    args.set("save", true);
    return program.run("close_document", args)["errorCode"];
  };
  EXPECT_EQ(program.run("save_to_cloud", Json::object({{"documentName", "his"}, {"name", "variant"}}))["errorCode"],
            Json("user_at_work"));
  // With no name there is an error of some kind, with the name the code is user_at_work, and with
  // the documentId the close goes through. The id counts as a deliberate choice of this document,
  // even when it is given as name.
  EXPECT_NE(closes(Json::object()), Json());
  EXPECT_EQ(closes(Json::object({{"name", "his"}})), Json("user_at_work"));
  EXPECT_EQ(closes(Json::object({{"name", his["documentId"]}})), Json());
}

TEST_F(DocumentVerbs, TellWhatADesignIsMadeOf) {
  const Json document = program.run("document_info", Json());  // as when a request has no arguments
  EXPECT_EQ(document["kind"], Json("schematic")) << document;
  // Untitled, and the schematic and the board of amp.
  EXPECT_EQ(document["data"]["openDocuments"].size(), 3u);

  open("other");  // the design needn't be in front
  const Json front = in_front();
  const Json info = program.run("project_info", Json::object({{"project", "amp"}}));
  EXPECT_EQ(info["files"].size(), 2u) << info;
  EXPECT_EQ(info["sheets"]["sheets"].size(), 2u);
  // R1 and R2, which lie on different sheets of the schematic but on the same board.
  EXPECT_EQ(info["board"]["parts"], Json(2));
  EXPECT_EQ(info["netClasses"], Json::array({"default"}));
  // Whatever the verb brings to the front to read the design, other has to be there again
  // afterwards.
  EXPECT_EQ(in_front(), front);
  EXPECT_EQ(program.run("project_info", Json::object({{"project", "nope"}}))["errorCode"], Json("not_open"));

  const Json model = program.run("project_info", Json::object({{"project", "Untitled"}}));
  EXPECT_EQ(model["files"][0]["kind"], Json("model")) << model;
  // A design without a schematic gets an error in this one member, while the rest of the answer
  // still stands.
  EXPECT_EQ(model["sheets"], Json::object({{"error", "The design has no schematic open"}}));
  program.run("activate_document", Json::object({{"name", "Untitled"}}));
  // Without a project the design in front is meant.
  EXPECT_EQ(program.run("project_info")["name"], Json("Untitled"));
}

TEST_F(DocumentVerbs, CloseASavedDesignThatWasOnlyChecked) {
  const Json amp = Json::object({{"expectDocument", "amp"}});
  ASSERT_TRUE(program.run("save_to_cloud", amp)["success"].is_true());
  program.run("activate_document", Json::object({{"name", "Untitled"}}));
  const Json front = in_front();
  EXPECT_TRUE(program.run("run_erc", amp)["success"].is_true());  // which marks schematic and board as changed
  EXPECT_EQ(in_front(), front);
  // No save argument is given. The marks left by a check aren't edits, so they must not keep a
  // saved design open.
  const Json closed = program.run("close_document", amp);
  EXPECT_TRUE(closed["success"].is_true()) << closed;
}

TEST_F(DocumentVerbs, ReadAFootprintOfTheOpenBoard) {
  const Json args = Json::object({{"libId", "parts:0603"}, {"expectDocument", "amp"}});
  const Json footprint = program.run("read_footprint", args);
  // The package 0603 in kSchematic has one pad. expectDocument makes the verb read it from the
  // open board; without that the same libId is refused as bad_args.
  EXPECT_EQ(footprint["pads"].size(), 1u) << footprint;
  EXPECT_EQ(footprint["source"], Json::object({{"board", "amp"}}));
  EXPECT_EQ(program.run("read_footprint", Json::object({{"libId", "parts:0603"}}))["errorCode"], Json("bad_args"));
}

TEST_F(DocumentVerbs, PictureTheBoardEvenBeforeItWasEverShownIn3D) {
  const std::string path = path_text(fusion.home() / "top.png");
  const Json args = Json::object({{"expectDocument", "amp"}, {"outputPath", path}, {"width", 320}});
  const Json front = in_front();
  const Json first = program.run("render_board_3d", args);
  // shown3d tells that the verb had to bring up the 3D view itself. Once show_3d_board has done
  // so, the member is left out.
  EXPECT_TRUE(first["success"].is_true() && first["shown3d"].is_true()) << first;
  EXPECT_TRUE(read_file(path));
  EXPECT_EQ(in_front(), front);
  program.run("show_3d_board");
  EXPECT_FALSE(program.run("render_board_3d", args).contains("shown3d"));
}

TEST_F(DocumentVerbs, WriteSheetsAndBoardAsPdf) {
  const std::string folder = path_text(fusion.home()) + "/out";
  Json args = Json::object({{"projectPath", "amp"}, {"output", folder + "/a.pdf"}, {"board", true}});
  const Json front = in_front();
  const Json done = program.run("export_pdf", args);
  EXPECT_EQ(done["sheets"], Json(2)) << done;
  // The board gets a file of its own, named after the output: a.pdf leads to a-board.pdf.
  EXPECT_EQ(done["boardPdf"], Json(folder + "/a-board.pdf"));
  // A PDF keeps its page count in the page tree, so two sheets give /Count 2.
  EXPECT_TRUE(contains(read_file(folder + "/a.pdf").text, "/Count 2"));
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2) << "nothing but the PDF files";
  EXPECT_EQ(in_front(), front);

  // The add-in fails just for the board's picture. The sheets don't depend on it, so the verb
  // succeeds, with board false and the add-in's own words in boardError.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "export_board_image", "kind": "error",
                                          "answer": {"success": false, "error": "no board today"}})"));
  const Json without_board = program.run("export_pdf", args);
  EXPECT_TRUE(without_board["success"].is_true() && without_board["board"].is_false()) << without_board;
  EXPECT_EQ(without_board["boardError"], Json("no board today"));
  args.set("assembly", true);
  EXPECT_EQ(program.run("export_pdf", args)["errorCode"], Json("not_supported"));
}

TEST_F(DocumentVerbs, SnapshotTheDesignInPlainFiles) {
  const std::string folder = path_text(fusion.home()) + "/copies/";
  const Json args = Json::object({{"outputDir", folder}, {"label", "before routing"}});
  const Json copy = program.run("project_snapshot", args);
  EXPECT_TRUE(copy["folder"].as_text().starts_with(folder + "20")) << copy;
  EXPECT_TRUE(copy["folder"].as_text().ends_with("-before_routing"));
  EXPECT_EQ(copy["files"].size(), 7u) << "two sources, three pictures, two PDF files";
  EXPECT_TRUE(copy["notes"].empty());
  for (const Json& file : copy["files"].items()) EXPECT_TRUE(read_file(file.as_text())) << file;
  // The sources come first, the schematic and then the board.
  EXPECT_TRUE(contains(read_file(copy["files"][1].as_text()).text, "<board>"));

  open("lonely");
  const Json partial = program.run("project_snapshot", Json::object({{"outputDir", folder}, {"pdfs", false}}));
  // lonely has a schematic alone. The snapshot is made all the same and says in notes what it
  // lacks.
  EXPECT_EQ(partial["notes"], Json::array({"no board open, so no .brd"})) << partial;
  EXPECT_EQ(partial["pdfs"], Json::object({{"made", Json::array()}, {"skipped", "pdfs:false"}}));
}

TEST_F(DocumentVerbs, AreRefusedForWhatIsOpenOrUnsaved) {
  const std::string file = path_text(fusion.home() / "amp.sch");
  const Json args = Json::object({{"project", file}, {"newName", "amp2"}});
  EXPECT_EQ(program.run("project_rename", args)["errorCode"], Json("open_in_fusion"));
  const Json closing = program.run("close_all_documents", Json::object({{"save", true}}));
  // save finds no place for documents that were never saved, so all three stay: Untitled and the
  // two of amp.
  EXPECT_EQ(closing["closed"], Json::array()) << closing;
  EXPECT_EQ(closing["keptOpen"].size(), 3u);

  ASSERT_TRUE(program.run("save_to_cloud", Json::object({{"documentName", "amp"}}))["success"].is_true());
  // The refusal has to recognise the file even when the tab's title is no longer plain amp.
  EXPECT_EQ(program.run("project_rename", args)["errorCode"], Json("open_in_fusion")) << "its tab tells a version now";
}
