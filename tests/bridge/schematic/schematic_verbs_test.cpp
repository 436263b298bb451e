// The schematic's verbs, from the router into a simulated Fusion and back.

#include <gtest/gtest.h>

#include "core/system/files.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// R1 and R2, joined by the net MID; R1 has a parameter.
constexpr std::string_view kSchematic = R"(<eagle version="9.6.2"><drawing>
<grid distance="0.1" unitdist="inch" unit="inch"/><layers/>
<schematic><libraries><library name="parts"><packages><package name="0603"/></packages>
<symbols><symbol name="R"><wire x1="-2.54" y1="0" x2="2.54" y2="0" width="0.254" layer="94"/>
<pin name="1" x="-5.08" y="0" direction="pas"/><pin name="2" x="5.08" y="0" direction="pas" rot="R180"/></symbol></symbols>
<devicesets><deviceset name="R" prefix="R" uservalue="yes"><gates><gate name="G$1" symbol="R" x="0" y="0"/></gates>
<devices><device name="" package="0603"><connects><connect gate="G$1" pin="1" pad="1"/><connect gate="G$1" pin="2" pad="2"/>
</connects><technologies><technology name=""/></technologies></device></devices></deviceset></devicesets></library></libraries>
<attributes/><variantdefs/><classes><class number="0" name="default" width="0" drill="0"/></classes>
<parts><part name="R1" library="parts" deviceset="R" device="" value="10k"><attribute name="MPN" value="RC0603"/></part>
<part name="R2" library="parts" deviceset="R" device="" value="22k"/></parts>
<sheets><sheet><plain/><instances><instance part="R1" gate="G$1" x="20.32" y="50.8"/>
<instance part="R2" gate="G$1" x="40.64" y="50.8"/></instances><busses/>
<nets><net name="MID" class="0"><segment><pinref part="R1" gate="G$1" pin="2"/><pinref part="R2" gate="G$1" pin="1"/>
<wire x1="25.4" y1="50.8" x2="35.56" y2="50.8" width="0.1524" layer="91"/></segment></net></nets></sheet></sheets>
</schematic></drawing></eagle>)";

/// A program beside a simulated Fusion in which that schematic is open.
struct OpenSchematic {
  // Writes the schematic to a file and opens it through the add-in, so a test starts with "amp" in
  // front. It exists only as a local file at that point and has no place in the cloud yet.
  OpenSchematic() {
    const std::string path = path_text(fusion.home() / "amp.sch");
    EXPECT_EQ(write_file(path, kSchematic), "");
    const Json opened = program.context().addin("open_schematic", Json::object({{"filePath", path}}));
    EXPECT_TRUE(opened["success"].is_true()) << opened;
  }

  // Must stand before `program`, which is constructed with it and so has to be destroyed first.
  const Simulator fusion;
  const TemporaryProgram program{fusion};
};

}  // namespace

// `read_schematic` includes the parameters of a part, `fusion_schematic_data` leaves them out. A
// wire has no net name of its own; MID comes from the net that contains its segment.
TEST(schematic_verbs, ReadPartsAndItems) {
  const OpenSchematic open;
  const Json parts = open.program.run("read_schematic");
  EXPECT_EQ(parts["components"][0]["params"]["MPN"], Json("RC0603")) << parts;
  EXPECT_FALSE(open.program.run("fusion_schematic_data")["components"][0].contains("params"));
  const Json items =
      open.program.run("fusion_sch_items", *parse_json(R"({"kinds": ["wires"], "expectDocument": "amp"})"));
  EXPECT_EQ(items["wires"][0]["net"], Json("MID")) << items;
  EXPECT_EQ(open.program.run("fusion_sch_items", Json::object({{"sheet", 2}}))["errorCode"], Json("no_sheet"));
}

// Walks through one document's life: not yet in the cloud, saved there, edited beside another open
// document, and finally edited by a batch. The order matters, since each later save depends on the
// first `fusion_save_to_cloud`.
TEST(schematic_verbs, SaveOnlyWhatChangedAndOnlyWhenAsked) {
  const OpenSchematic open;
  const Json text = *parse_json(R"({"text": "Input stage", "at": [10, 100], "save": true, "saveComment": "a note"})");
  const Json unplaced = open.program.run("fusion_sch_text", text);
  EXPECT_TRUE(unplaced["success"].is_true()) << unplaced;
  // The edit itself succeeds. Only the save can't be done, because the document has no place in
  // the cloud, and that is reported apart from `success`.
  EXPECT_TRUE(unplaced["saved"].is_false());
  EXPECT_EQ(unplaced["saveResult"]["errorCode"], Json("not_saved_yet")) << unplaced;

  ASSERT_TRUE(open.program.run("fusion_save_to_cloud", Json::object({{"name", "amp"}}))["success"].is_true());
  // With a board open as well, the save has to reach the schematic that was edited. Opening the
  // board takes the front, so "amp" is activated again before the next edit.
  const std::string board = path_text(open.fusion.home() / "psu.brd");
  ASSERT_EQ(write_file(board, "<eagle version=\"9.6.2\"><drawing><layers/><board/></drawing></eagle>"), "");
  ASSERT_TRUE(open.program.run("open_board", Json::object({{"filePath", board}}))["success"].is_true());
  ASSERT_TRUE(open.program.run("activate_document", Json::object({{"name", "amp"}}))["success"].is_true());
  EXPECT_TRUE(open.program.run("fusion_sch_text", text)["saved"].is_true()) << "whatever else is open";
  Json no_save = text;
  // The text "false" must not count as a wish to save. The check is for "not true", which also
  // accepts a reply without `saved`.
  no_save.set("save", "false");
  EXPECT_TRUE(!open.program.run("fusion_sch_text", no_save)["saved"].is_true());
  // Reading the page changes nothing, so the wish to save is passed over and the reply doesn't
  // mention it.
  EXPECT_FALSE(open.program.run("fusion_sch_page", Json::object({{"save", true}})).contains("saved"));

  const Json batch = *parse_json(R"({"ops": [{"op": "sch_text", "text": "a", "at": [1, 1]}], "save": true})");
  EXPECT_TRUE(open.program.run("fusion_sch_batch", batch)["saved"].is_true());
  // The rule check runs after the operations. If it left the document modified once it was saved,
  // the user would be asked about changes he never made.
  EXPECT_TRUE(open.program.run("document_info")["modified"].is_false()) << "by the rule check after the batch";
}

// A `filePath` says that a file is meant, so the verb must refuse, even where the path is that of
// the very schematic that is open. Otherwise the open design would be changed in the file's place.
TEST(schematic_verbs, WhatIsMeantForAFileIsNotDoneInTheOpenDesign) {
  const OpenSchematic open;
  const std::pair<const char*, const char*> cases[] = {
      {"sch_text", R"({"text": "a", "at": [1, 1]})"},
      {"doc_params", R"({"set": {"REV": "B"}})"},
      {"sch_batch", R"({"ops": [{"op": "sch_text", "text": "a", "at": [1, 1]}]})"},
      {"sch_batch", R"({"ops": [{"op": "sch_text", "text": "a", "at": [1, 1], "filePath": "other.sch"}]})"},
      {"render_schematic", "{}"},
  };
  for (const auto& [verb, text] : cases) {
    Json args = *parse_json(text);
    args.set("expectDocument", "amp");
    // The fourth case names its file inside the operation, so none is added outside; this shows
    // that a batch looks into its operations as well.
    if (!args["ops"][0].contains("filePath")) args.set("filePath", path_text(open.fusion.home() / "amp.sch"));
    EXPECT_EQ(open.program.run(verb, args)["errorCode"], Json("unsupported")) << text;
  }
}

// The text could be placed, but there is no wire at 1, 1: the only one runs from 25.4 to 35.56 at
// height 50.8. The unchanged revision shows that the first operation was taken back.
TEST(schematic_verbs, ABatchThatFailsChangesNothingAndSavesNothing) {
  const OpenSchematic open;
  const std::string revision = open.program.run("fusion_sch_page")["revision"].as_text();
  const Json ops =
      *parse_json(R"([{"op": "sch_text", "text": "a", "at": [1, 1]}, {"op": "sch_delete_wire", "at": [1, 1]}])");
  const Json failed = open.program.run("fusion_sch_batch", Json::object({{"ops", ops}, {"save", true}}));
  EXPECT_EQ(failed["errorCode"], Json("batch_failed")) << failed;
  EXPECT_EQ(failed["ercBefore"]["errors"], Json(0));
  EXPECT_EQ(failed["ercBefore"], failed["ercAfter"]);
  EXPECT_FALSE(failed.contains("saved"));
  EXPECT_EQ(open.program.run("fusion_sch_page")["revision"], Json(revision));
  // A dry run doesn't carry the operations out, so the same list passes as a plan, and no rule
  // check is made.
  const Json plan = open.program.run("fusion_sch_batch", Json::object({{"ops", ops}, {"dryRun", true}}));
  EXPECT_TRUE(plan["success"].is_true()) << plan;
  EXPECT_FALSE(plan.contains("ercBefore"));
}

TEST(schematic_verbs, ABatchStandsBetweenTwoRuleChecks) {
  const OpenSchematic open;
  // The board is made from the schematic, so it has to be up to date before the batch adds
  // anything.
  ASSERT_TRUE(open.program.context().addin("show_2d_board", Json::object({{"make", true}}))["success"].is_true());
  EXPECT_TRUE(open.program.run("update_pcb")["upToDate"].is_true());
  // R2's pin 2 is free until now. It becomes the only pin on OUT, which raises the messages from 0
  // to 1.
  const Json wire =
      *parse_json(R"({"op": "sch_connect", "connections": [{"designator": "R2", "pin": 2, "net": "OUT"}]})");
  Json args = Json::object({{"ops", Json::array({wire})}});
  const Json done = open.program.run("fusion_sch_batch", args);
  EXPECT_TRUE(done["success"].is_true()) << done;
  EXPECT_EQ(done["ercBefore"]["messages"], Json(0));
  EXPECT_EQ(done["ercAfter"]["messages"], Json(1)) << "a net with a single pin";

  // Another document is in front now. The one message about OUT can only come from "amp", so the
  // rule check has followed `expectDocument` and not the front tab.
  open_changed_document(open.fusion, "in front");
  args = *parse_json(R"({"ops": [{"op": "sch_text", "text": "a", "at": [1, 1]}], "expectDocument": "amp"})");
  EXPECT_EQ(open.program.run("fusion_sch_batch", args)["ercAfter"]["messages"], Json(1));
}

// `sch_create` adds the second sheet. The number goes into the file name as "s2" although it is
// given as 2.0, and so a sheet's baseline can't replace that of another.
TEST(render_schematic, EachSheetHasItsOwnBaseline) {
  const OpenSchematic open;
  ASSERT_TRUE(open.program.run("sch_create")["success"].is_true());
  open.program.run("sch_text", *parse_json(R"({"text": "Power", "at": [10, 10], "sheet": 2})"));
  const std::string folder = path_text(open.fusion.home() / "renders");
  const Json stored =
      open.program.run("render_schematic", Json::object({{"outputDir", folder}, {"sheet", 2.0}, {"baseline", "set"}}));
  EXPECT_EQ(stored["baseline"], Json(folder + "/schematic-s2.baseline.png")) << stored;
}

TEST(render_schematic, ComparesASheetWithItsBaseline) {
  const OpenSchematic open;
  open.program.run("sch_text", *parse_json(R"({"text": "far away", "at": [800, 600]})"));  // R2 is a speck beside it
  const std::string folder = path_text(open.fusion.home() / "renders");
  // Blanks and dots in the name become underscores in the file name, and a width given as text is
  // accepted. Comparing comes first on purpose, while no baseline exists.
  Json args = Json::object({{"outputDir", folder}, {"name", "my sheet.b"}, {"width", "600"}, {"baseline", "compare"}});
  EXPECT_EQ(open.program.run("fusion_render_schematic", args)["errorCode"], Json("no_baseline"));

  args.set("baseline", "set");
  const Json stored = open.program.run("fusion_render_schematic", args);
  EXPECT_EQ(stored["baseline"], Json(folder + "/my_sheet_b-s1.baseline.png")) << stored;
  EXPECT_TRUE(std::filesystem::exists(stored["baseline"].as_text()));

  args.set("baseline", "compare");
  args.set("width", 900);  // the baseline's own width counts
  const Json same = open.program.run("fusion_render_schematic", args);
  EXPECT_TRUE(same["pass"].is_true()) << same;
  EXPECT_EQ(same["driftPercent"], Json(0.0));
  // Without drift there is neither a region nor a difference picture to report.
  EXPECT_TRUE(same["changedRegionMm"].is_null() && same["diffPng"].is_null());

  // R2 is about 10 wide, pin to pin, in a drawing some 800 wide, so its loss changes very few
  // pixels. It must fail the comparison all the same, and the region tells where to look.
  open.program.run("fusion_sch_edit", *parse_json(R"({"edits": [{"designator": "R2", "action": "delete"}]})"));
  const Json changed = open.program.run("fusion_render_schematic", args);
  EXPECT_TRUE(changed["pass"].is_false()) << changed;
  EXPECT_TRUE(changed["changedRegionMm"].is_array());
}
