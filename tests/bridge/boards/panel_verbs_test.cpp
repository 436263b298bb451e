// A panel of the open board, planned by the check engine and opened in a simulated Fusion.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/bridge/open_design.h"

namespace {

/// A board of 20 by 10 mm with two parts on one net.
constexpr const char* kBoard =
    R"(<eagle version="9.6.2"><drawing><grid distance="0.1" unitdist="mm" unit="mm"/><layers/><board>
<plain><wire x1="0" y1="0" x2="20" y2="0" width="0" layer="20"/><wire x1="20" y1="0" x2="20" y2="10" width="0" layer="20"/>
<wire x1="20" y1="10" x2="0" y2="10" width="0" layer="20"/><wire x1="0" y1="10" x2="0" y2="0" width="0" layer="20"/></plain>
<libraries><library name="parts"><packages><package name="DOT"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package>
</packages></library></libraries>
<elements><element name="P1" library="parts" package="DOT" value="" x="6" y="5"/>
<element name="P2" library="parts" package="DOT" value="" x="14" y="5"/></elements>
<signals><signal name="IN"><contactref element="P1" pad="1"/><contactref element="P2" pad="1"/></signal></signals>
</board></drawing></eagle>)";

// gtest builds the fixture anew for each test, so none sees the documents of another. Members are
// made in the order of their declaration, and open_board uses fusion and program, so board has to
// stay the last of the three.
class Panelize : public testing::Test {
 protected:
  /// The documentId.
  Json open_board(std::string_view text, const char* folder = "") const {
    // The file is amp.brd in whatever folder, so a test can open a second document that is also
    // named amp and differs by its path and documentId. An empty folder puts the file right into
    // the simulator's home.
    const std::string path = path_text(fusion.home() / folder / "amp.brd");
    EXPECT_EQ(write_file(path, text), "");
    const Json opened = program.run("open_board", Json::object({{"filePath", path}}));
    EXPECT_TRUE(opened["success"].is_true()) << opened;
    return opened["data"]["documentId"];
  }

  /// In two rows and two columns.
  Json panelize(std::string_view more = "{}") const {
    // The keys of `more` win over these defaults: {"rows": 3} gives three rows and still two
    // columns, and a test can name another document through expectDocument.
    Json args = *parse_json(R"({"expectDocument": "amp", "rows": 2, "cols": 2})");
    return program.run("panelize", args.merge(*parse_json(more)));
  }
  Json order(const Json& panel) const {
    return program.run("jlcpcb_order", Json::object({{"expectDocument", panel["documentId"]}}));
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
  const Json board = open_board(kBoard);
};

/// The amplifier with its schematic, in which R1 has an order number and is left out of a variant.
class PanelOfADesign : public OpenDesign {
 protected:
  // Both documents must be open before the panel is made, since the tests compare its bill and
  // issues with those of this pair. Three columns and no rows given make three copies, which the
  // tests count on when they expect three times a quantity.
  PanelOfADesign() {
    open("amp.sch", schematic("1k"));
    open("amp.brd", routed_board());
    panel = run("panelize", R"({"cols": 3, "separation": "tabs"})");
    EXPECT_TRUE(panel["success"].is_true()) << panel;
  }

  // R1's element closes itself in design_schematic, so it is opened here to take two children: the
  // order number and the variant that leaves R1 out. Any value but 1k puts the sheet out of step
  // with the board.
  static std::string schematic(const std::string& value) {
    std::string text = design_schematic();
    const auto replace = [&](std::string_view old, const std::string& by) { text = replace_all(text, old, by); };
    replace("<variantdefs/>", R"(<variantdefs><variantdef name="lite"/></variantdefs>)");
    replace(R"(device="" value="1k"/>)", fill(R"(device="" value="{}"><attribute name="LCSC" value="C11702"/>)"
                                              R"(<variant name="lite" populate="no"/></part>)",
                                              {value}));
    return text;
  }

  // Reads `panel` at the time of the call, so a test that assigns another panel redirects the
  // calls after it. The id is set last and replaces an expectDocument in `more`.
  Json run_on_panel(std::string_view verb, std::string_view more = "{}") const {
    Json args = *parse_json(more);
    args.set("expectDocument", panel["documentId"]);
    return program.run(verb, args);
  }

  Json panel;
};

}  // namespace

TEST_F(Panelize, BuildsAPanelBesideTheOpenBoard) {
  // A dry run has a shift for each of the 2 x 2 copies but no path, since no file is written.
  const Json plan = panelize(R"({"separation": "vscore", "dryRun": true})");
  EXPECT_EQ(plan["copyShift"].size(), 4u) << plan;
  EXPECT_FALSE(plan.contains("pcbPath"));

  const Json panel = panelize(R"({"separation": "vscore"})");
  EXPECT_TRUE(panel["success"].is_true()) << panel;
  EXPECT_TRUE(panel["pcbPath"].as_text().ends_with("/zurn-panels/amp-panel-2x2.brd")) << panel["pcbPath"];
  EXPECT_EQ(panel["documentName"], Json("amp-panel-2x2"));
  // Two parts in four copies are 8 components. IN joins two pads and kBoard draws no track for it,
  // so one connection stays open in each copy: 4.
  EXPECT_EQ(json_text(panel["readBack"]), R"({"components":8,"expected":8,"unconnected":4,"outlineClosed":true})");
  // kBoard has neither holes nor fiducials, so the three of each belong to the panel itself.
  EXPECT_EQ(json_text(panel["built"]), R"({"copies":4,"parts":8,"holes":3,"fiducials":3})");
  const Json assembly = program.run("assembly_check", Json::object({{"expectDocument", panel["documentId"]}}));
  EXPECT_EQ(assembly["board"]["fiducials"], Json(3)) << assembly;

  EXPECT_EQ(panelize(R"({"expectDocument": "other"})")["errorCode"], Json("wrong_document"));
}

TEST_F(Panelize, LeavesItsBoardsFileAlone) {
  const auto panelize_into = [&](const std::string& name) {
    const Json args = Json::object({{"expectDocument", "amp"}, {"outputPath", path_text(fusion.home() / name)}});
    return program.run("panelize", args);
  };
  const std::string before = read_file(fusion.home() / "amp.brd").text;
  EXPECT_EQ(panelize_into("amp.brd")["errorCode"], Json("bad_args"));
  // A path without an extension gets .brd, as the panel below shows, so "amp" means the board's
  // own file just as "amp.brd" does. Both have to be refused before anything is written.
  EXPECT_EQ(panelize_into("amp")["errorCode"], Json("bad_args"));
  EXPECT_EQ(read_file(fusion.home() / "amp.brd").text, before);

  const Json panel = panelize_into("panel");
  EXPECT_TRUE(panel["pcbPath"].as_text().ends_with("/panel.brd")) << panel;
  // The reply must carry the revision of the finished panel. One taken before the last step of
  // building would make a caller who compares it later see a change that nobody made.
  const Json state = program.run("routing_state", Json::object({{"expectDocument", panel["documentId"]}}));
  EXPECT_EQ(panel["revision"], state["revision"]);
}

TEST_F(Panelize, TheOrderTellsWhatTheFabWontMakeOfThePanel) {
  // That is known only while the panel is planned.
  const Json panel = panelize(R"({"separation": "vscore"})");
  const Json ordered = order(panel);
  // A rule that failed belongs among the issues, one left undecided (null) among the notes, and
  // one that holds in neither. Comparing two truth values checks both directions, so a rule that
  // is told without need fails too.
  for (const Json& rule : panel["jlcpcb"]["rules"].items()) {
    EXPECT_EQ(contains(json_text(ordered["issues"]), rule["rule"].as_text()), rule["ok"].is_false()) << rule;
    EXPECT_EQ(contains(json_text(ordered["notes"]), rule["rule"].as_text()), rule["ok"].is_null()) << rule;
  }
  EXPECT_TRUE(ordered["assemblyService"].is_null()) << ordered;

  // With no separation the copies hang together as one plate, which is a warning and not an error.
  // A single copy with rails is still a plate to be parted; with railMm 0 there is nothing left to
  // part.
  const Json uncut = panelize();
  EXPECT_TRUE(uncut["warnings"][0]["onePlate"].is_true()) << uncut;
  EXPECT_TRUE(uncut["backup"].is_null()) << "nobody has changed the first panel's file";
  EXPECT_TRUE(contains(json_text(order(uncut)["notes"]), "2 x 2 copies come as one plate"));
  EXPECT_TRUE(panelize(R"({"rows": 1, "cols": 1})")["warnings"][0]["onePlate"].is_true()) << "with its rails";
  EXPECT_TRUE(panelize(R"({"rows": 1, "cols": 1, "railMm": 0})")["warnings"].empty());
}

TEST_F(Panelize, TheOrderTellsWhatThePanelLacksOrHasTooMuch) {
  // A circle of radius 10 around (10, 5) takes the place of the four edges, so the board still
  // spans x 0 to 20. The text at x 25 lies outside it, where it meets the rails.
  std::string round = kBoard;
  round.replace(
      round.find("<wire"), round.find("</plain>") - round.find("<wire"),
      R"(<circle x="10" y="5" radius="10" width="0" layer="20"/><text x="25" y="5" size="1" layer="21">LOGO</text>)");
  // The fixture's amp stays open as well, so the name would fit two boards and the request has to
  // go by documentId.
  const Json id = open_board(round, "round");
  // Neither finding may depend on how the copies are parted, so each way is tried; the trace tells
  // which one failed.
  for (const char* separation : {"tabs", "vscore", "none"}) {
    SCOPED_TRACE(separation);
    const Json panel = panelize(json_text(Json::object({{"expectDocument", id}, {"separation", separation}})));
    const Json ordered = order(panel);
    EXPECT_TRUE(contains(json_text(ordered["issues"]), "lacks the outline of its board")) << ordered;
    EXPECT_TRUE(contains(json_text(ordered["notes"]), "the rails: text on layer 21")) << ordered;
  }
}

TEST_F(Panelize, TheOrderTellsWhatLiesBesideTheBoardOfItsCopies) {
  // The board ends at x 20. P2 goes from x 14 to 24 and lies wholly beside it, while the 3 mm hole
  // around x 20 reaches from 18.5 to 21.5 and is cut by the edge.
  const Json id = open_board(replace_all(replace_all(kBoard, R"(x="14")", R"(x="24")"), "</plain>",
                                         R"(<hole x="20" y="2" drill="3"/></plain>)"),
                             "beside");
  for (const char* separation : {"tabs", "vscore", "none"}) {
    SCOPED_TRACE(separation);
    const Json panel = panelize(json_text(Json::object({{"expectDocument", id}, {"separation", separation}})));
    const std::string issues = json_text(order(panel)["issues"]);
    for (const char* what : {"The hole at (20.0, 2.0) lies beside the board or through", "P2 lie(s) beside the board"})
      EXPECT_TRUE(contains(issues, what)) << issues;
  }
}

TEST_F(Panelize, TheOrderTellsThatTheBoardWasChangedSince) {
  const Json panel = panelize();
  // The same order is asked for before and after the move, so the issue can only come from P1
  // going from x 6 to 7.
  EXPECT_FALSE(contains(json_text(order(panel)["issues"]), "was changed"));
  const Json move = *parse_json(R"({"expectDocument": "amp", "parts": [{"ref": "P1", "x": 7}]})");
  ASSERT_TRUE(program.run("move_parts", move)["success"].is_true());
  const Json late = order(panel);
  EXPECT_EQ(late["issues"][0]["what"], Json("amp was changed after this panel was made of it.")) << late["issues"];

  // It is the same board when its file is opened again, and another one when a file of that name is.
  const auto close_board = [&](const Json& id) {
    // Closing without saving drops the move of P1, so from here on the text of the file alone
    // decides what the board is.
    const Json closed = program.run("close_document", Json::object({{"documentId", id}, {"save", false}}));
    EXPECT_TRUE(closed["success"].is_true()) << closed;
  };
  const std::string corrected = replace_all(kBoard, "x=\"14\"", "x=\"15\"");
  close_board(board);
  const Json again = open_board(corrected);
  // The file now has P1 back at 6 and P2 at 15. It was opened from the same path and so still
  // counts as the panel's board: the order says that it was changed, not that it isn't open.
  EXPECT_EQ(order(panel)["issues"][0]["what"], late["issues"][0]["what"]);
  close_board(again);
  // The name and the text are the same but the folder is another, so this amp must not be taken
  // for the board of the panel.
  open_board(corrected, "other");
  const std::string notes = json_text(order(panel)["notes"]);
  EXPECT_TRUE(contains(notes, "a panel of amp, which isn't open"));
  // While the board isn't open the order can't know whether it has a schematic, so it must not
  // claim that there is none.
  EXPECT_FALSE(contains(notes, "no schematic") || contains(notes, "without a schematic")) << notes;
}

TEST_F(Panelize, TheOrderTellsThatTheBoardsFileWasCorrectedSince) {
  // The open document still has P2 at x 14 while its file says 15. The panel is made of the open
  // document, so it is behind the file from the start, and only a look at the disk can tell.
  ASSERT_EQ(write_file(path_text(fusion.home() / "amp.brd"), replace_all(kBoard, "x=\"14\"", "x=\"15\"")), "");
  EXPECT_TRUE(contains(json_text(order(panelize())["issues"]), "amp.brd was written anew"));
}

TEST_F(Panelize, TheOrderTellsThatTheCloudHasANewerBoard) {
  // Returns the fileId, which the second call passes on so that its document becomes version 2 of
  // the same cloud file. An empty next_version_of asks for no such link.
  const auto save = [&](const Json& document, const Json& next_version_of) {
    const Json saved = program.run(
        "save_to_cloud", Json::object({{"documentId", document}, {"name", "amp"}, {"nextVersionOf", next_version_of}}));
    EXPECT_TRUE(saved["success"].is_true()) << saved;
    return saved["data"]["fileId"];
  };
  const Json file = save(board, {});
  const Json panel = panelize(json_text(Json::object({{"expectDocument", board}})));
  fusion.control("user_edits", Json::object({{"name", "amp"}}));  // so it stays open beside the next version
  // Version 2 comes from another document, while the board the panel was made of stays open.
  save(open_board(replace_all(kBoard, "x=\"14\"", "x=\"15\""), "theirs"), file);
  EXPECT_TRUE(contains(json_text(order(panel)["issues"]), "amp is open, and version 2 is newer"));
}

TEST_F(Panelize, TheOrderTellsThatTheBoardWasSavedAsAnotherSince) {
  const auto save_as = [&](const char* name) {
    EXPECT_TRUE(
        program.run("save_to_cloud", Json::object({{"documentId", board}, {"name", name}}))["success"].is_true());
  };
  // One panel is made before the board has been in the cloud and one after it was saved as amp.
  // Once it is saved as variant, the open document is another design for both, and both orders
  // have to say that amp isn't open.
  const Json unsaved = panelize();
  save_as("amp");
  const Json panel = panelize(json_text(Json::object({{"expectDocument", board}, {"rows", 3}})));
  save_as("variant");
  for (const Json& made_of_amp : {unsaved, panel})
    EXPECT_TRUE(contains(json_text(order(made_of_amp)["notes"]), "a panel of amp, which isn't open"));
}

TEST_F(Panelize, WhatIsApprovedOnTheBoardIsApprovedInItsCopies) {
  // The track of X starts at (6, 5), the middle of P1's pad, which belongs to IN, so the two
  // signals overlap on purpose. `approved` is either empty or accepts that overlap; its first
  // character picks the folder, which keeps the two files apart.
  const auto has_errors = [&](const char* approved) {
    const std::string joined =
        R"(<signal name="X"><wire x1="6" y1="5" x2="6" y2="8" width="0.25" layer="1"/></signal></signals>)";
    const Json id = open_board(replace_all(kBoard, "</signals>", joined + approved), approved[0] ? "approved" : "new");
    const Json panel = panelize(json_text(Json::object({{"expectDocument", id}, {"separation", "tabs"}})));
    return contains(json_text(order(panel)["issues"]), "Overlap: 1 error(s)");
  };
  EXPECT_TRUE(has_errors(""));
  // The copies lie at other places than the board, yet what was approved there must not come back
  // as an error in them.
  EXPECT_FALSE(has_errors(R"(<errors><approved hash="1,1,f612259981944cf1"/></errors>)"));
}

TEST_F(PanelOfADesign, IsBoughtAsSoManyBoards) {
  for (const auto& [verb, args] : {std::pair("bom", "{}"), {"bom", R"({"variant": "lite"})"}, {"board_bom", "{}"}}) {
    SCOPED_TRACE(fill("{} {}", {verb, args}));
    const Json one = run(verb, args), all = run_on_panel(verb, args);
    // The loop below reads both lists with the same index, so it must not start when their lengths
    // differ.
    ASSERT_EQ(one["lines"].size(), all["lines"].size()) << all;
    EXPECT_EQ(one["checks"]["missingMpn"], all["checks"]["missingMpn"]) << "told once";
    for (std::size_t i = 0; i < one["lines"].size(); ++i) {
      Json line = one["lines"][i], copied = all["lines"][i];
      EXPECT_EQ(copied["quantity"].as_int(), 3 * line["quantity"].as_int()) << copied;
      EXPECT_EQ(copied["designators"].size(), 3 * line["designators"].size()) << copied;
      // Quantity and designators are checked above and may differ from the board's line. With
      // these two overwritten, one comparison covers every other field of the line.
      for (const char* key : {"quantity", "designators"}) copied.set(key, line[key]);
      EXPECT_EQ(copied, line);
    }
  }
}

TEST_F(PanelOfADesign, IsFittedWithWhatItsBillHas) {
  // lite becomes the current variant only after the panel was made, so the order has to learn from
  // the open sheet that R1 isn't populated.
  open("amp.sch",
       replace_all(schematic("1k"), R"(<variantdef name="lite"/>)", R"(<variantdef name="lite" current="yes"/>)"));
  for (const Json& ordered : {run("jlcpcb_order"), run_on_panel("jlcpcb_order")}) {
    const std::string placed = read_file(ordered["folder"].as_text() + "/cpl-jlcpcb.csv").text;
    // C1 is looked for as well, because an empty placement file would also be without R1.
    EXPECT_TRUE(contains(placed, "C1,") && !contains(placed, "R1")) << placed << ordered["notes"];
  }
}

TEST_F(PanelOfADesign, HasItsBillAlsoOnceItsBoardIsClosed) {
  // On the board R1 is 1k and has its number. C1 isn't fitted and J1 soldered by hand, but only the schematic says so.
  std::string sheets = schematic("1k");
  const auto replace = [&](std::string_view old, const std::string& by) { sheets = replace_all(sheets, old, by); };
  // R1 is fitted in lite again, but as 22k, while the order number on the sheet stays that of the
  // 1k part.
  replace(R"(<variantdef name="lite"/>)", R"(<variantdef name="lite" current="yes"/>)");
  replace(R"(<variant name="lite" populate="no"/>)", R"(<variant name="lite" value="22k"/>)");
  replace(R"(device="" value="100n"/>)", R"(device="" value="100n"><attribute name="DNP" value="yes"/></part>)");
  replace(R"(deviceset="PIN" device=""/>)",
          R"(deviceset="PIN" device=""><attribute name="EXCLUDE_FROM_POS" value="yes"/></part>)");
  open("amp.sch", sheets);
  // R1 stands at (30, 8). Its element gets the order number too, so the number could reach the
  // bill from the sheet or from the board.
  open("amp.brd", replace_all(routed_board(), R"(x="30" y="8" package3d_urn="urn:adsk.eagle:package:2"/>)",
                              R"(x="30" y="8"><attribute name="LCSC" value="C11702" x="30" y="8" size="1" layer="27" )"
                              R"(display="off"/></element>)"));
  // Joins the bill and the placements of whatever `panel` holds at the time of the call, so one
  // text can be searched and compared.
  const auto ordered = [&] {
    const std::string folder = run_on_panel("jlcpcb_order")["folder"].as_text();
    return read_file(folder + "/bom-jlcpcb.csv").text + read_file(folder + "/cpl-jlcpcb.csv").text;
  };
  panel = run("panelize", R"({"cols": 2})");
  const std::string open_board = ordered();
  // The last field is empty: C11702 belongs to the 1k part and must not be ordered for one of 22k.
  EXPECT_TRUE(contains(open_board, "22k,\"R1,R1_2\",0603,\r\n")) << open_board;
  // A panel of the panel, made while the board is open but ordered after it is closed. Two columns
  // of two copies give four of each part.
  const Json of_panel = run_on_panel("panelize", R"({"cols": 2})");
  EXPECT_TRUE(run("close_document", R"({"save": false})")["success"].is_true());
  EXPECT_EQ(ordered(), open_board);
  panel = of_panel;
  const std::string all = ordered();
  // The comma after R1_2 shows that the list goes on past two parts. That C1 is absent shows that
  // its DNP on the sheet has come through both panels.
  EXPECT_TRUE(contains(all, "22k,\"R1,R1_2,") && !contains(all, "C11702") && !contains(all, "C1,")) << all;
}

TEST_F(PanelOfADesign, OfPanelsGoesByTheFirstBoard) {
  // Two rows of a panel with three copies make six copies of the board.
  panel = run_on_panel("panelize", R"({"cols": 1, "rows": 2, "separation": "tabs"})");
  const Json as_made = run_on_panel("jlcpcb_order", R"({"lcscMissing": []})");
  EXPECT_TRUE(as_made["ready"].is_true()) << as_made["issues"];
  EXPECT_FALSE(contains(json_text(as_made["notes"]), "otherwise than its board")) << as_made["notes"];

  // One change is made on the sheet and one on the board. The order of the outer panel has to
  // follow the first by leaving R1 out, and to warn of the second in the name of amp, not of the
  // panel in between.
  run("sheet_params", R"({"designators": ["R1"], "params": {"DNP": "yes"}})");
  run("move_parts", R"({"parts": [{"ref": "J1", "x": 6}]})");
  const Json ordered = run_on_panel("jlcpcb_order");
  const std::string placed = read_file(ordered["folder"].as_text() + "/cpl-jlcpcb.csv").text;
  // Six matches split the text into seven pieces, hence the one taken off. The line break before
  // C1 makes this count starts of lines, one for each copy.
  EXPECT_EQ(split(placed, "\nC1").size() - 1, 6u) << placed;
  EXPECT_FALSE(contains(placed, "R1")) << placed;
  EXPECT_TRUE(contains(json_text(ordered["issues"]), "amp was changed after this panel was made")) << ordered;
}

TEST_F(PanelOfADesign, HasNotThePartsOfWhatItsBoardWasSavedAs) {
  const auto done = [&](std::string_view verb, std::string_view args) {
    const Json answer = program.run(verb, *parse_json(args));
    EXPECT_TRUE(answer["success"].is_true()) << verb << answer;
    return answer;
  };
  const auto open_files = [&] {
    for (const char* file : {"kit.sch", "kit.brd"})
      done("open_design", fill(R"({"filePath": {}})", {json_text(path_text(fusion.home() / file))}));
  };
  ASSERT_EQ(write_file(path_text(fusion.home() / "kit.sch"), schematic("1k")), "");
  ASSERT_EQ(write_file(path_text(fusion.home() / "kit.brd"), routed_board()), "");
  open_files();
  panel = done("panelize", R"({"expectDocument": "kit", "cols": 3, "separation": "tabs"})");
  done("save_to_cloud", R"({"expectDocument": "kit", "name": "lite"})");
  // Only lite loses R1. The panel was made of kit, so its order must keep R1 and not take the
  // parts of the document that kit was saved as.
  done("sheet_params", R"({"expectDocument": "lite", "designators": "R1", "params": {"DNP": "yes"}})");
  // In the first round kit is no longer open and the note has to say so; in the second its files
  // are open again and the note has to go. R1 and its third copy are placed in both.
  for (const bool is_open : {false, true}) {
    if (is_open) open_files();
    const Json ordered = run_on_panel("jlcpcb_order");
    const std::string placed = read_file(ordered["folder"].as_text() + "/cpl-jlcpcb.csv").text;
    EXPECT_TRUE(contains(placed, "R1,") && contains(placed, "R1_3,")) << placed << ordered;
    EXPECT_EQ(contains(json_text(ordered["notes"]), "kit, which isn't open"), !is_open) << ordered["notes"];
  }
}

TEST_F(PanelOfADesign, IsOlderThanItsBoardWhateverIsMadeOfIt) {
  // json_text quotes and escapes the path, so it can be set into the text of a request as it is.
  const std::string folder = json_text(path_text(fusion.home() / "fab"));
  const std::string into_folder = fill(R"({"outputDir": {}})", {folder});
  const std::string into_file = fill(R"({"outputPath": {}})", {json_text(path_text(fusion.home() / "cpl.csv"))});
  const char* const verbs[] = {"export_gerbers", "export_odb",   "export_ipc2581", "export_gencad", "export_pos",
                               "board_bom",      "bom",          "board_dxf",      "fab_check",     "assembly_check",
                               "run_drc",        "jlcpcb_order", "export_cpl"};
  const auto expect_warning = [&](const Json& warning) {
    for (const std::string_view verb : verbs) {
      const Json answer = run_on_panel(verb, verb == "board_dxf"    ? R"({"layers": ["F.Cu"]})"
                                             : verb == "export_cpl" ? into_file
                                                                    : into_folder);
      EXPECT_TRUE(answer["success"].is_true()) << verb << answer;
      // A key that isn't there reads as null, so the round with an empty warning expects that no
      // verb adds one.
      EXPECT_EQ(answer["panelWarning"], warning) << verb;
    }
  };
  expect_warning({});
  // Nothing else changes between the two rounds, so the warning can only be due to this move.
  ASSERT_TRUE(run("move_parts", R"({"parts": [{"ref": "J1", "x": 6}]})")["success"].is_true());
  expect_warning("amp was changed after this panel was made of it. fusion_panelize makes the panel anew.");
  EXPECT_FALSE(run("fab_check").contains("panelWarning")) << "of the board itself";
}

TEST_F(PanelOfADesign, HasItsBoardsIssues) {
  const Json fine = run_on_panel("jlcpcb_order", R"({"lcscMissing": []})");
  EXPECT_TRUE(fine["ready"].is_true()) << fine;
  EXPECT_EQ(run("schematic_review")["findings"], run_on_panel("schematic_review")["findings"]);
  EXPECT_FALSE(run_on_panel("review_board").contains("outOfStep"));

  // Only the sheet goes to 22k; the board and its copies stay at 1k. The difference must be told
  // once, as on the board, and not again for each copy of R1.
  open("amp.sch", schematic("22k"));
  EXPECT_EQ(run_on_panel("review_board")["outOfStep"]["valuesDiffer"].size(), 1);
  const Json ordered = run_on_panel("jlcpcb_order", R"({"lcscMissing": []})");
  EXPECT_EQ(ordered["issues"][0]["what"],
            Json("The schematic has other values than the board: R1 is 22k there and 1k here"))
      << ordered;
  EXPECT_EQ(ordered["issues"], run("jlcpcb_order", R"({"lcscMissing": []})")["issues"]);
}

TEST_F(PanelOfADesign, HasABoardThatMayHaveTheValuesOfTheCurrentVariant) {
  // R1 is drawn as 1k and is 22k in lite, the current variant. A board with 22k is therefore in
  // step, while 33k is neither value and isn't.
  const std::string lite = R"(<variant name="lite" value="22k"/>)";
  open("amp.sch", replace_all(replace_all(schematic("1k"), R"(<variant name="lite" populate="no"/>)", lite),
                              R"(<variantdef name="lite"/>)", R"(<variantdef name="lite" current="yes"/>)"));
  open("amp.brd", replace_all(routed_board(), R"(value="1k")", R"(value="22k")"));
  EXPECT_TRUE(run("cross_check")["inStep"].is_true());
  open("amp.brd", replace_all(routed_board(), R"(value="1k")", R"(value="33k")"));
  EXPECT_FALSE(run("cross_check")["inStep"].is_true());
}

TEST_F(PanelOfADesign, IsCorrectedOnItsBoard) {
  const Json prepared = run_on_panel("silkscreen_prep");
  EXPECT_TRUE(prepared["mutated"].is_false() && prepared["note"].is_text()) << prepared;
  // Unlike the silkscreen, parts can be removed on the panel itself. R1 is the name in the first
  // copy, so the other copies keep theirs and the order has to notice the difference from the
  // board.
  ASSERT_TRUE(run_on_panel("remove_parts", R"({"refs": ["R1"]})")["success"].is_true());
  const Json ordered = run_on_panel("jlcpcb_order", R"({"lcscMissing": []})");
  EXPECT_TRUE(contains(json_text(ordered["issues"]), "as its board has them: R1")) << ordered["issues"];
}

TEST_F(PanelOfADesign, IsPlannedWithItsCopperPoured) {
  // The pour runs to x 40, the edge of the board, so the design rules alone decide how near its
  // copper comes to a cut.
  const std::string pour = R"(<signal name="GND"><polygon width="0.2" layer="1"><vertex x="0" y="0"/>)"
                           R"(<vertex x="40" y="0"/><vertex x="40" y="30"/><vertex x="0" y="30"/></polygon>)";
  open("amp.brd", replace_all(routed_board(), R"(<signal name="GND">)", pour));
  const char* const args = R"({"rows": 2, "separation": "vscore"})";
  ASSERT_TRUE(run("set_design_rules", R"({"druText": "mdCopperDimension = 0.3mm"})")["success"].is_true());
  // The panels made here aren't the one in `panel`, so their orders go by the id from the reply
  // and not through run_on_panel.
  const Json near =
      program.run("jlcpcb_order", Json::object({{"expectDocument", run("panelize", args)["documentId"]}}));
  EXPECT_TRUE(contains(json_text(near["issues"]), "mdCopperDimension = 0.4mm")) << near["issues"];
  // Without a druText the rules of 0.3 mm no longer hold. The same request now gives a panel that
  // fits, so it was the rules that stood in the way.
  ASSERT_TRUE(run("set_design_rules")["success"].is_true()) << "the program's own";
  const Json cut = run("panelize", args);
  EXPECT_TRUE(cut["jlcpcb"]["fits"].is_true()) << cut;
  const Json ordered = program.run(
      "jlcpcb_order", Json::object({{"expectDocument", cut["documentId"]}, {"lcscMissing", Json::array()}}));
  EXPECT_TRUE(ordered["ready"].is_true()) << ordered;
  EXPECT_EQ(ordered["assemblyService"], Json("standard"));
}

TEST_F(PanelOfADesign, NamesItsBoardToWhoAsksForItsSchematic) {
  EXPECT_TRUE(run_on_panel("cross_check")["inStep"].is_true());
  EXPECT_EQ(run_on_panel("variants")["variants"][0]["name"], Json("lite"));
  // R1_2 is the name of a copy, which the sheet doesn't know. The refusal names amp, so that the
  // caller learns where the value has to be set.
  const Json refused = run_on_panel("sheet_params", R"({"params": {"R1_2": {"LCSC": "C1"}}})");
  EXPECT_TRUE(contains(refused["error"].as_text(), "its parts are those of amp")) << refused;

  open("amp.sch", schematic("1k"));
  open("amp.brd", replace_all(routed_board(), ">draft<", ">final<"));  // another board by now, for all that is known
  // An amp is open again, yet the answer is an error and not a bill, which might be that of
  // another board.
  EXPECT_EQ(run_on_panel("bom")["error"], Json("amp, of which this is a panel, isn't open"));
}
