/*
 * Checks that the files a fab and an assembler receive agree with each other and with the design.
 * The tests open schematic and board texts that replace_all has altered, run verbs through the
 * program, and then read back both the replies and the written files. A schematic and a board
 * opened under one stem, such as kit.sch and kit.brd, belong together, so a mark in either can
 * decide whether a part is fitted. The placement tests go through placed_on, which runs the verbs
 * that list parts and holds their names against each other.
 */
#include <re2/re2.h>

#include <map>
#include <set>

#include "bridge/common/design_look.h"
#include "bridge/exports/bill_of_materials.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/bridge/open_design.h"

namespace {

/// How R1 ends on the board.
constexpr std::string_view kOfR1 = R"(x="30" y="8" package3d_urn="urn:adsk.eagle:package:2"/>)";

// Keeps one output folder for the whole test, so a later export meets what an earlier one wrote
// there. Tests of copies and of cleaning depend on that.
class Manufacturing : public OpenDesign {
 protected:
  // Opened under the name amp, so the routed board takes the place of the design's plain one for
  // every test here.
  Manufacturing() { open("amp.brd", routed_board()); }

  // Sets the folder last, so it replaces an outputDir among the arguments.
  Json into_folder(std::string_view verb, std::string_view args = "{}") const {
    Json with_folder = *parse_json(args);
    with_folder.set("outputDir", path_text(folder));
    return run_with(with_folder, verb);
  }
  // A file that isn't there reads as empty text, which tests use to check that one is gone.
  std::string text(const char* file) const { return read_file(folder / file).text; }
  std::string placed_on(const Json& document) const;

  const std::filesystem::path folder = fusion.home() / "order";
};

}  // namespace

TEST_F(Manufacturing, PutsASetIntoOneFolder) {
  // This first set is there to be replaced: the second call writes to the same folder and must
  // take away only what the program itself wrote.
  into_folder("export_manufacturing", R"({"silkPrep": false, "formats": ["odb"]})");
  ASSERT_EQ(write_file(folder / "bom/costs.txt", "the caller's"), "");
  // The 7 is no format name. It is reported as ignored, while the two valid formats beside it are
  // still written.
  const Json set = into_folder("export_manufacturing", R"({"formats": ["odb", 7, "ipc2581"]})");
  EXPECT_TRUE(set["success"].is_true()) << set;
  EXPECT_EQ(json_text(set["ignoredArguments"]), R"(["formats"])");
  EXPECT_TRUE(set["errorCode"].is_null());
  // The list shows what lies in the folder, sorted by path, so the caller's costs.txt is in it
  // along with the new files.
  EXPECT_EQ(json_text(set["files"]),
            R"(["assembly/amp-cpl-jlcpcb.csv","assembly/amp-pos-back.csv","assembly/amp-pos-front.csv",)"
            R"("bom/bom-digikey.csv","bom/bom-jlcpcb.csv","bom/bom-mouser.csv","bom/bom.csv","bom/costs.txt",)"
            R"("bom/cpl-jlcpcb.csv","gerber/amp-gerbers.zip","ipc2581/amp.xml","odb/amp.odb.tgz"])");
  // silkPrep is on unless it is switched off, and it moves things on the board itself, so the
  // reply has to say that the design was changed.
  EXPECT_GT(set["steps"]["silkPrep"]["moved"].as_int(), 0);
  EXPECT_TRUE(set["mutated"].is_true());
  EXPECT_GE(set["steps"]["bom"]["fittedParts"].as_int(), 4);
  EXPECT_TRUE(contains(json_text(set["notes"]), "Without an order number: ")) << set["notes"];

  // The add-in's own error text is expected word for word among the issues below.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "export_gerbers", "kind": "error",
                                          "answer": {"success": false, "error": "CAM is busy"}})"));
  // Two steps go wrong in one call, and both have to be reported: the first failure doesn't end
  // the set.
  const Json failed =
      into_folder("export_manufacturing", R"({"silkPrep": false, "clean": false, "formats": ["step"]})");
  EXPECT_EQ(failed["errorCode"], Json("manufacturing_incomplete"));
  EXPECT_EQ(json_text(failed["issues"]),
            R"([{"from":"export_gerbers","what":"CAM is busy"},)"
            R"({"from":"export_step","what":"step is not a format here: odb or ipc2581"}])");
  // With `clean` off the earlier files stay, the Gerbers included, so the failed call lists the
  // same files as the good one.
  EXPECT_EQ(failed["files"], set["files"]);
}

TEST_F(Manufacturing, ABoardWithoutASchematicHasABillOfItsOwn) {
  // No alone.sch is opened, so the bill has to be made from the board's own parts.
  open("alone.brd", routed_board());
  const Json set = program.run("export_manufacturing", *parse_json(R"({"expectDocument": "alone"})"));
  EXPECT_TRUE(set["success"].is_true()) << set;
  EXPECT_TRUE(contains(json_text(set["files"]), "bom/bom-jlcpcb.csv")) << set;
  EXPECT_GT(set["steps"]["bom"]["lines"].as_int(), 0);
}

TEST_F(Manufacturing, ASetIsHeldAgainstTheFabsLimits) {
  // The tracks shrink from 0.25 mm to 0.08 mm, less than the fab's limit for minTrack.
  open("fine.brd", replace_all(routed_board(), R"(width="0.25")", R"(width="0.08")"));
  const Json args = *parse_json(R"({"expectDocument": "fine", "silkPrep": false})");
  const Json set = program.run("export_manufacturing", args);
  EXPECT_TRUE(contains(json_text(set["boardIssues"]), "minTrack 0.08 mm against JLCPCB's")) << set;

  // Without this address the fab's limits can't be had. The set must then say that minTrack was
  // compared with nothing, and must not report the failed check as an issue of the board.
  program.program()->addresses.wiki.clear();
  const Json without = program.run("export_manufacturing", args);
  EXPECT_TRUE(contains(json_text(without["notes"]), "no limit was passed for them: minTrack")) << without;
  EXPECT_FALSE(contains(json_text(without["boardIssues"]), "fab_check")) << without;
}

TEST_F(Manufacturing, KeepsTheSetOfAnotherDesignInCopies) {
  into_folder("export_manufacturing", R"({"silkPrep": false})");
  // Kept to prove that the copy holds the first design's bill and not the second's.
  const std::string bill = text("bom/bom.csv");
  // U1 becomes U9, so the two designs have different bills.
  open("radio.brd", replace_all(routed_board(), "U1", "U9"));
  const Json args = Json::object({{"expectDocument", "radio"}, {"outputDir", path_text(folder)}, {"silkPrep", false}});
  EXPECT_TRUE(program.run("export_manufacturing", args)["success"].is_true());
  EXPECT_EQ(text("bom/bom.csv.bak"), bill);
  EXPECT_NE(text("bom/bom.csv"), bill);
  // The second design's archive has another name and would never overwrite this one. It has to be
  // moved aside all the same, or the folder would hold one design's Gerbers with the other's bill.
  EXPECT_EQ(text("gerber/amp-gerbers.zip"), "") << "beside the other's bill";
  EXPECT_NE(text("gerber/amp-gerbers.zip.bak"), "");
}

TEST_F(Manufacturing, PoursAnewForEveryFormat) {
  // Takes the place of the GND signal's opening tag, so the pour becomes the first item of that
  // signal.
  const std::string plane = R"(<signal name="GND"><polygon width="0.2" layer="1"><vertex x="1" y="1"/>
<vertex x="39" y="1"/><vertex x="39" y="29"/><vertex x="1" y="29"/></polygon>)";
  open("plane.brd", replace_all(design_board(), R"(<signal name="GND">)", plane));
  // The Gerber step fails on purpose, so the IPC-2581 file can't owe its poured copper to that
  // step. The `_hint` has to reach the issues as well.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "export_gerbers", "kind": "error",
      "answer": {"success": false, "error": "CAM is busy", "_hint": "by hand"}})"));
  const Json set = program.run(
      "export_manufacturing", *parse_json(R"({"expectDocument": "plane", "silkPrep": false, "formats": ["ipc2581"]})"));
  EXPECT_TRUE(set["steps"]["ipc2581"]["path"].is_text()) << set;
  EXPECT_FALSE(set["steps"]["ipc2581"].contains("warning")) << "of a pour without copper";
  EXPECT_TRUE(contains(json_text(set["issues"]), "by hand"));
}

TEST_F(Manufacturing, ASetBesideAnEarlierOneKeepsWhatTheUserChangedInIt) {
  // These are names that the set itself will write, one from each of three steps, and their
  // content didn't come from the program.
  const std::vector<std::string> changed = {"gerber/amp-gerbers.zip", "bom/bom.csv", "odb/amp.odb.tgz"};
  for (const std::string& file : changed) ASSERT_EQ(write_file(folder / file, "his"), "");
  const Json set = into_folder("export_manufacturing", R"({"clean": false, "silkPrep": false, "formats": ["odb"]})");
  // Exactly these three are copied; files the set writes for the first time don't count.
  EXPECT_EQ(set["keptCopies"].size(), changed.size()) << set;
  for (const std::string& file : changed) EXPECT_EQ(text((file + ".bak").c_str()), "his") << file;
}

TEST_F(Manufacturing, ARefusedSetLeavesTheEarlierOne) {
  // No document is named anp, so the call is refused. The refusal has to come before the folder is
  // cleaned, or the earlier set would be lost for nothing.
  ASSERT_EQ(write_file(folder / "gerber/amp-gerbers.zip", "an earlier set"), "");
  const Json refused =
      program.run("export_manufacturing", Json::object({{"expectDocument", "anp"}, {"outputDir", path_text(folder)}}));
  EXPECT_TRUE(refused["success"].is_false());
  EXPECT_EQ(text("gerber/amp-gerbers.zip"), "an earlier set");
}

TEST_F(Manufacturing, AllFilesForAssemblyHaveTheMiddlesOfTheParts) {
  // J1's pads lie 3 mm beside its origin, and its name needs quotes. R1 is soldered by hand.
  open("amp.sch", replace_all(design_schematic(), R"("J1")", R"("J1,A")"));
  // J1 sits at (5, 5), and its pad moves from x = 0 to x = 3, so its middle is at (8, 5). The part
  // is renamed in both files, or the board's J1,A would have no match in the schematic.
  std::string board = replace_all(replace_all(design_board(), R"("J1")", R"("J1,A")"), R"(<pad name="1" x="0" y="0")",
                                  R"(<pad name="1" x="3" y="0")");
  board = replace_all(board, kOfR1, R"(x="30" y="8"><attribute name="EXCLUDE_FROM_POS" value="yes"/></element>)");
  open("amp.brd", board);
  const std::string path = path_text(fusion.home() / "cpl.csv");
  run_with(Json::object({{"outputPath", path}}), "export_cpl");
  into_folder("export_pos", R"({"fab": "jlcpcb"})");
  into_folder("bom");
  // Three verbs write these lists. Each must give the middle, quote the name with the comma and
  // leave out R1.
  for (const std::string& list : {read_file(path).text, text("amp-cpl-jlcpcb.csv"), text("cpl-jlcpcb.csv")})
    EXPECT_TRUE(contains(list, "\"J1,A\",8.0000mm,5.0000mm,Top,0") && !contains(list, "R1,")) << list;
  // The plain position file gives the origin, x = 5, where the lists for JLCPCB give the middle, x
  // = 8.
  EXPECT_TRUE(contains(text("amp-pos-front.csv"), R"("J1,A","PIN","PIN",5.0000,5.0000,)")) << "as its hint says";
}

TEST_F(Manufacturing, PlacementFilesLeaveOutWhatIsNotFitted) {
  // C1 and R1 have a mark each, and R1's value needs quoting.
  const std::string board =
      R"xml(<eagle version="9.6.2"><drawing><layers/><board><plain/><libraries><library name="parts">)xml" +
      std::string(kDesignPackages) + R"xml(</library></libraries>
<elements><element name="U1" library="parts" package="QFN" value="AMP" x="20" y="15"/>
<element name="J1" library="parts" package="PIN" value="" x="5" y="5"/>
<element name="C1" populate="no" library="parts" package="0603" value="100n" x="35" y="25"/>
<element name="R1" library="parts" package="0603" value="3.5&quot; &amp; 1k" x="25.4" y="8" rot="MR90.5">
<attribute value="TRUE" name="DNP"/></element></elements><signals/></board></drawing></eagle>)xml";
  // The space and the dot of the design's name turn into underscores in the file names, while
  // expectDocument takes the name as it is.
  open("Main Board.rev.brd", board);
  const auto export_pos = [&](std::string_view args) {
    Json all = *parse_json(args);
    all.set("outputDir", path_text(folder));
    all.set("expectDocument", "Main Board.rev");
    return program.run("export_pos", all);
  };

  // C1 is out by its populate="no" and R1 by its DNP attribute. J1 goes as well because it isn't a
  // surface-mount part, which leaves U1 as the only one in front.
  const Json csv = export_pos(R"({"smdOnly": true})");
  EXPECT_EQ(json_text(csv["dnpLeftOut"]), R"(["C1","R1"])") << csv;
  EXPECT_EQ(json_text(csv["parts"]), R"({"front":1,"back":0})");
  EXPECT_EQ(text("Main_Board_rev-pos-front.csv"),
            "Ref,Val,Package,PosX(mm),PosY(mm),Rot,Side\n\"U1\",\"AMP\",\"QFN\",20.0000,15.0000,0.00,top\n");

  // With excludeDnp off, both marked parts are back, and R1 is the only one on the back. Its x of
  // 25.4 mm is 1.0000 in and its y of 8 mm is 0.3150 in, and the quote in its value is doubled.
  export_pos(R"({"excludeDnp": false, "side": "back", "units": "in", "fab": "JLCPCB"})");
  EXPECT_EQ(text("Main_Board_rev-pos-back.csv"),
            "Ref,Val,Package,PosX(in),PosY(in),Rot,Side\n"
            "\"R1\",\"3.5\"\" & 1k\",\"0603\",1.0000,0.3150,90.50,bottom\n");
  // The fab's list heeds neither `side` nor `units`: it has the parts of both sides in
  // millimetres, and the rotation of 90.5 is written as 90.
  EXPECT_EQ(text("Main_Board_rev-cpl-jlcpcb.csv"),
            "Designator,Mid X,Mid Y,Layer,Rotation\nC1,35.0000mm,25.0000mm,Top,0\nJ1,5.0000mm,5.0000mm,Top,0\n"
            "R1,25.4000mm,8.0000mm,Bottom,90\nU1,20.0000mm,15.0000mm,Top,0\n");

  // "top" is understood as the front, and the ASCII form gets the extension .txt.
  export_pos(R"({"format": "ascii", "side": "top", "smdOnly": true})");
  EXPECT_EQ(text("Main_Board_rev-pos-front.txt"),
            "### Footprint positions, mm, front\n"
            "# Ref     Val              Package                PosX       PosY       Rot  Side\n"
            "U1        AMP              QFN                       20.0000    15.0000   0.00  top\n## End\n");

  // An unknown fab is only reported as ignored, because the position files can be written without
  // it. An unknown format leaves nothing to write and is an error. "CSV" in capitals counts as
  // unknown, although "JLCPCB" was accepted above.
  EXPECT_EQ(export_pos(R"({"fab": "pcbway"})")["ignoredArguments"], Json::array({"fab"}));
  EXPECT_EQ(export_pos(R"({"format": "gerber"})")["errorCode"], Json("not_supported"));
  EXPECT_EQ(export_pos(R"({"format": "CSV"})")["error"], Json("format is csv, ascii or gerber, not CSV"));
}

/// What all lists say of the board: its parts that are placed. With their names, where the lists differ.
std::string Manufacturing::placed_on(const Json& document) const {
  // Gives each verb a folder of its own, so the lists can't overwrite each other. export_cpl wants
  // the path of a file where the others take a folder.
  const auto make = [&](std::string_view verb, std::string_view more = "{}") {
    Json args = *parse_json(more);
    args.set("expectDocument", document);
    args.set(verb == "export_cpl" ? "outputPath" : "outputDir",
             path_text(folder / verb) + (verb == "export_cpl" ? "/cpl.csv" : ""));
    return program.run(verb, args);
  };
  // The set sorts the names and drops repeats, so lists that differ only in their order count as
  // equal.
  const auto names_in = [&](const std::string& text, const char* pattern) {
    std::set<std::string> names;
    re2::StringPiece rest = text;
    for (std::string name; RE2::FindAndConsume(&rest, pattern, &name);) names.insert(name);
    return join({names.begin(), names.end()}, " ");
  };
  make("export_cpl");
  make("jlcpcb_order");
  const Json set = make("export_manufacturing", R"({"silkPrep": false, "formats": ["ipc2581"]})");
  // Keyed by the names found, with the files that hold them as the value. If all lists agree there
  // is a single key; otherwise the extra key tells which files differ.
  std::map<std::string, std::string> lists;
  for (const std::filesystem::directory_entry& file : std::filesystem::recursive_directory_iterator(folder)) {
    const std::string name = path_text(file.path()), content = read_file(name).text;
    // The pattern wants a digit or a minus right after the first comma, so the header line isn't
    // taken for a part.
    if (name.ends_with(".csv") && contains(path_text(file.path().filename()), "cpl"))
      lists[names_in(content, R"((?m)^(\w+),[-\d])")] += name + " ";
    // IPC-2581 also lists parts that aren't fitted, so only those marked as populated are
    // compared.
    if (name.ends_with(".xml"))
      lists[names_in(content, R"re(RefDes name="(\w+)"[^>]*populate="true")re")] += name + " ";
  }
  // Cleared so that the next call, for another case or after a change, finds none of these files.
  std::filesystem::remove_all(folder);
  const std::string placed = lists.begin()->first;
  // This verb gives only a number, so it is held against the count of names in the first list.
  const std::size_t counted = make("assembly_check")["board"]["parts"].as_int(), listed = split(placed, " ").size();
  EXPECT_EQ(counted, listed);
  for (const auto& [names, files] : lists) EXPECT_EQ(names, placed) << files;
  return placed;
}

TEST_F(Manufacturing, EveryListHasWhatTheBillPlaces) {
  // `r1` is how R1's part ends in the schematic, and `with_mark` is the same end with an attribute
  // whose name is filled in for each case.
  const std::string r1 = R"(device="" value="1k"/>)",
                    with_mark = R"(device="" value="1k"><attribute name="{}" value="yes"/></part>)";
  const std::string variant = R"(<variantdefs><variantdef name="Lite" current="yes"/></variantdefs>)";
  // Each pair is a text and what replaces it, for the schematic and then for the board. Where the
  // schematic alone is marked, a list made only from the board would still have R1. As TP1 the
  // part drops out, but with an MPN it is a real part to be placed and comes back.
  const struct {
    const char *name, *placed;
    std::vector<std::pair<std::string, std::string>> schematic, board = {};
  } kCases[] = {
      {"nothing marked", "C1 J1 J2 J3 R1 U1", {}},
      {"soldered by hand, in the schematic alone", "C1 J1 J2 J3 U1", {{r1, fill(with_mark, {"EXCLUDE_FROM_POS"})}}},
      {"left out, in the schematic alone", "C1 J1 J2 J3 U1", {{r1, fill(with_mark, {"DNP"})}}},
      {"left out of the current variant, in the schematic alone",
       "C1 J1 J2 J3 U1",
       {{"<variantdefs/>", variant}, {r1, R"(device="" value="1k"><variant name="Lite" populate="no"/></part>)"}}},
      {"off the bill, at the bottom",
       "C1 J1 J2 J3 U1",
       {},
       {{std::string(kOfR1), R"(x="30" y="8" rot="MR0"><attribute name="EXCLUDE_FROM_BOM" value="yes"/></element>)"}}},
      {"a test pad", "C1 J1 J2 J3 U1", {{R"("R1")", R"("TP1")"}}, {{R"("R1")", R"("TP1")"}}},
      {"a test pin",
       "C1 J1 J2 J3 TP1 U1",
       {{R"("R1")", R"("TP1")"}, {r1, fill(with_mark, {"MPN"})}},
       {{R"("R1")", R"("TP1")"}}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    // Every case starts from fresh texts, so the changes of one don't reach the next.
    std::string schematic = design_schematic(), board = routed_board();
    for (const auto& [here, instead] : c.schematic) schematic = replace_all(schematic, here, instead);
    for (const auto& [here, instead] : c.board) board = replace_all(board, here, instead);
    // Both go under the name amp again and replace the pair of the case before.
    open("amp.sch", schematic);
    open("amp.brd", board);
    EXPECT_EQ(placed_on(run("board_summary")["documentId"]), c.placed);
  }
}

TEST_F(Manufacturing, APanelHasWhatItsBoardPlacesByNow) {
  // C1 starts out as not fitted, with the mark in both the schematic and the board.
  const std::string left_out = R"(<attribute name="DNP" value="yes"/>)";
  open("amp.sch", replace_all(design_schematic(), R"(device="" value="100n"/>)",
                              fill(R"(device="" value="100n">{}</part>)", {left_out})));
  open("amp.brd", replace_all(routed_board(), R"(x="35" y="25" package3d_urn="urn:adsk.eagle:package:2"/>)",
                              fill(R"(x="35" y="25">{}</element>)", {left_out})));
  // The panel holds two copies of the board, and the parts of the second get the suffix _2.
  const Json panel = run("panelize")["documentName"];
  EXPECT_EQ(placed_on(panel), "J1 J1_2 J2 J2_2 J3 J3_2 R1 R1_2 U1 U1_2");
  // The marks change on the board's own schematic after the panel was made. Its lists must follow
  // without a new panel: both copies of C1 come in, and both of J1 go.
  run("sheet_params", R"({"designators": ["C1"], "params": {"DNP": "no"}})");
  run("sheet_params", R"({"designators": ["J1"], "params": {"EXCLUDE_FROM_POS": "yes"}})");
  EXPECT_EQ(placed_on(panel), "C1 C1_2 J2 J2_2 J3 J3_2 R1 R1_2 U1 U1_2");
}

TEST_F(Manufacturing, TheBillFollowsTheVariant) {
  // Full is the current variant, and only Lite leaves out R1.
  std::string schematic =
      replace_all(design_schematic(), "<variantdefs/>",
                  R"(<variantdefs><variantdef name="Full" current="yes"/><variantdef name="Lite"/></variantdefs>)");
  schematic = replace_all(schematic, R"(device="" value="1k"/>)",
                          R"(device="" value="1k"><variant name="Lite" populate="no"/></part>)");
  open("kit.sch", schematic);
  open("kit.brd", replace_all(design_board(), R"(name="J1")", R"(name="J1" populate="no")"));
  const auto bom = [&](std::string_view args) {
    Json all = *parse_json(args);
    all.set("expectDocument", "kit");
    return program.run("bom", all);
  };
  // Without writing, the bill's text comes in the reply itself, and no folder is named.
  const Json full = bom(R"({"write": false})");
  EXPECT_GT(full["fittedParts"].as_int(), 1) << full;
  EXPECT_TRUE(full["files"][0].contains("text") && !full.contains("outputDir"));
  const Json lite = bom(R"({"variant": "Lite", "boards": 10})");
  // R1 is the one part that the two variants differ in, so the count falls by exactly one.
  EXPECT_EQ(lite["fittedParts"].as_int(), full["fittedParts"].as_int() - 1) << lite;
  EXPECT_TRUE(lite["outputDir"].as_text().ends_with("/zurn-bom/kit"));
  EXPECT_TRUE(std::filesystem::exists(lite["files"][0].as_text()));
  // Names of variants are matched with their case, and the reply to an unknown one lists those
  // there are.
  EXPECT_EQ(json_text(bom(R"({"variant": "lite"})")["variants"]), R"(["Full","Lite"])");
  EXPECT_EQ(bom(R"({"variant": 2})")["errorCode"], Json("unknown_variant")) << "and not the current one's bill";
}

TEST_F(Manufacturing, AnotherVariantFitsWhatTheCurrentOneLeavesOut) {
  const std::string variants =
      R"(<variantdefs><variantdef name="Full"/><variantdef name="Lite" current="yes"/></variantdefs>)";
  open("kit.sch", replace_all(replace_all(design_schematic(), "<variantdefs/>", variants), R"(device="" value="1k"/>)",
                              R"(device="" value="1k"><variant name="Lite" populate="no"/></part>)"));
  // Fusion marks on the board what the variant leaves out that is chosen: R1, and J1 in one that was chosen before.
  open("kit.brd", replace_all(replace_all(design_board(), R"(name="R1")", R"(name="R1" populate="no")"), R"(name="J1")",
                              R"(name="J1" populate="no")"));
  // The board's marks mustn't decide here. Full has to fit both parts in spite of them, and Lite
  // leaves out R1 alone, since J1 is marked by no variant of the schematic.
  for (const auto& [variant, left_out] : {std::pair("Full", "[]"), std::pair("Lite", R"(["R1"])")})
    EXPECT_EQ(
        json_text(program.run(
            "bom", Json::object({{"expectDocument", "kit"}, {"variant", variant}, {"write", false}}))["checks"]["dnp"]),
        left_out);
}

TEST_F(Manufacturing, BothBillsHaveTheSameLines) {
  // R1 isn't fitted, U1 and J1 have no value on the board, and C7 is inside a module.
  std::string board = replace_all(design_board(), kOfR1, R"(x="30" y="8"><attribute name="DNP" value="X"/></element>)");
  // Empties the values on the board only, so the board's bill has to take AMP and PIN from the
  // schematic.
  for (const char* value : {R"(value="AMP")", R"(value="PIN")"}) board = replace_all(board, value, R"(value="")");
  // A part inside a module is named on the board by the instance and the part, here M1:C7.
  open("one.brd",
       replace_all(board, "</elements>",
                   R"(<element name="M1:C7" library="parts" package="0603" value="1u" x="9" y="9"/></elements>)"));
  // The schematic gets a module M with C7 in it and one instance, M1, so the sheet knows the part
  // only by way of the module.
  open("one.sch",
       replace_all(
           replace_all(design_schematic(), "<instances>",
                       R"(<moduleinsts><moduleinst name="M1" module="M" x="0" y="0"/></moduleinsts><instances>)"),
           "<parts>", R"(<modules><module name="M" prefix="" dx="9" dy="9"><ports/><variantdefs/>
<parts><part name="C7" library="parts" deviceset="R" device="" value="1u"/></parts><sheets/></module></modules><parts>)"));
  const Json design = Json::object({{"expectDocument", "one"}});
  const Json bill = program.run("bom", design), board_bill = program.run("board_bom", design);
  // Each line becomes its designators followed by its value, so one comparison covers grouping,
  // order and values.
  std::string lines, board_lines;
  for (const Json& line : bill["lines"].items())
    lines += json_text(line["designators"]) + line["value"].as_text() + " ";
  for (const Json& line : board_bill["lines"].items())
    board_lines += json_text(line["designators"]) + line["value"].as_text() + " ";
  EXPECT_EQ(lines, R"(["C1"]100n ["J1"]PIN ["J2","J3"]PAIR ["M1:C7"]1u ["U1"]AMP )") << bill;
  EXPECT_EQ(board_lines, lines) << board_bill;
  EXPECT_EQ(json_text(board_bill["excluded"]), R"(["R1"])");
  // M1:C7 must be recognised as a part of the schematic, not reported as missing from it.
  EXPECT_TRUE(bill["checks"]["boardNotOnSheet"].empty()) << bill;
}

TEST_F(Manufacturing, ALogoOfTheSheetsCountsAsBeingThere) {
  std::string schematic = design_schematic();
  // Each piece goes in just before its closing tag. Together they make a complete part on the
  // sheet, from the symbol to the placed instance, but the symbol has no pins.
  for (const auto& [end, logo] :
       {std::pair("</symbols>", R"(<symbol name="LOGO"/>)"),
        std::pair("</devicesets>",
                  R"(<deviceset name="LOGO"><gates><gate name="G$1" symbol="LOGO" x="0" y="0"/></gates>)"
                  R"(<devices><device name="" package="0603"/></devices></deviceset>)"),
        std::pair("</parts>", R"(<part name="LOGO1" library="parts" deviceset="LOGO" device=""/>)"),
        std::pair("</instances>", R"(<instance part="LOGO1" gate="G$1" x="0" y="0"/>)")})
    schematic = replace_all(schematic, end, std::string(logo) + end);
  open("signed.sch", schematic);
  // H1 is the counterpart: it is on the board and nowhere in the schematic, so both checks must
  // name it and leave LOGO1 out.
  open("signed.brd",
       replace_all(design_board(), "</elements>",
                   R"(<element name="LOGO1" library="parts" package="0603" value="" x="9" y="9"/>)"
                   R"(<element name="H1" library="parts" package="0603" value="" x="9" y="5"/></elements>)"));
  const Json design = Json::object({{"expectDocument", "signed"}});
  EXPECT_EQ(json_text(program.run("bom", design)["checks"]["boardNotOnSheet"]), R"(["H1"])");
  EXPECT_EQ(json_text(program.run("pin_pad_check", design)["onBoardOnly"]), R"(["H1"])");
}

TEST_F(Manufacturing, MakesNoBillOfADesignThatCannotBeRead) {
  // The design can't be read in this context. The handler has to return that error, because an
  // empty bill would look like a design without parts.
  HandlerContext context = busy_on("look");
  const Json bill = writes<write_design_bill>(Json::object({{"expectDocument", "amp"}, {"write", false}}), context);
  EXPECT_EQ(bill["error"], Json("busy")) << bill;
}
