/*
 * Checks two verbs that deal with the footprints of a board: one swaps a footprint in the board's
 * file and opens the result, the other compares footprints with libraries and only reports. The
 * tests write small libraries into the simulated Fusion's home folder and run the verbs on the
 * design that the fixture has open. After a refused swap they read the board again, to see that it
 * is unchanged.
 */
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/bridge/open_design.h"
#include "tests/support/fusion_documents.h"

namespace {

class BoardFootprints : public OpenDesign {
 protected:
  /// A library with that <packages> element; its path.
  std::string library(const char* name, std::string_view packages) const {
    const std::string path = path_text(fusion.home() / name);
    EXPECT_EQ(write_file(path, fill("<eagle><drawing><library>{}</library></drawing></eagle>", {packages})), "");
    return path;
  }
};

}  // namespace

// The footprint and the designator are given in small letters, and the reply has them as the files
// do: DIP2 and R1.
TEST_F(BoardFootprints, SwappedInTheFileAndReopened) {
  const std::string board = path_text(fusion.home() / "amp.brd");
  Json args =
      Json::object({{"libraryPath", library("more parts.lbr",
                                            "<packages><package name='DIP2'><pad name='1' x='0' y='0' drill='0.8'/>"
                                            "<pad name='2' x='5' y='0' drill='0.8'/></package></packages>")},
                    {"pcbPath", board},
                    {"footprintName", "dip2"},
                    {"designator", "r1"},
                    {"assigns", "1=OUT; 2 = SIG;;3;7=GND"}});
  // The user has opened the board, and may have routed it.
  const std::string original = read_file(board).text;
  const Json beside = program.run("swap_footprint", args);
  EXPECT_TRUE(beside["documentId"].is_text()) << beside;
  EXPECT_EQ(beside["backup"], Json(board + ".bak"));
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "amp", "amp", "amp"}))
      << "his schematic and board, and the new one";
  // Closing the copy and writing the old text back returns the board to its 0603 footprint.
  // Otherwise the second swap would start from DIP2, and "from" and "oldNets" would differ.
  program.run("close_document", Json::object({{"documentId", beside["documentId"]}}));
  EXPECT_EQ(write_file(board, original), "");

  const Json swapped = program.run("swap_footprint", args);
  // Traces assigns "1=OUT; 2 = SIG;;3;7=GND". Semicolons separate the entries, blanks around names
  // are dropped and the empty entry is skipped. Pads 1 and 2 exist in DIP2, which makes padsWired
  // 2. DIP2 has no pad 7, so that is listed as unknown, and the lone 3 ends up among the ignored
  // arguments.
  EXPECT_EQ(json_text(swapped["swap"]),
            R"({"designator":"R1","from":"0603","to":"DIP2","padsWired":2,"unknownPads":[{"pad":"7","net":"GND"}],)"
            R"("oldNets":[{"pad":"1","net":"OUT"},{"pad":"2","net":"SIG"}],"has3d":false})")
      << swapped;
  EXPECT_EQ(json_text(swapped["data"]), R"({"placed":"R1","padsOnComp":2,"bodiesOnComp":0})");
  EXPECT_EQ(swapped["documentName"], Json("amp"));
  // The backup holds the text from before the swap, so the user can go back to it.
  EXPECT_EQ(read_file(swapped["backup"].as_text()).text, original);
  EXPECT_FALSE(contains(swapped["_hint"].as_text(), "Without assigns")) << swapped;
  EXPECT_TRUE(contains(json_text(swapped["ignoredArguments"]), "assigns")) << "3 names no net";

  // From here on each call is refused, and open is false so that only the file matters. The board
  // is read before and after, since a refusal must leave no half-made change.
  args.set("open", false);
  args.set("footprintName", "none");
  const std::string before = read_file(board).text;
  EXPECT_EQ(program.run("swap_footprint", args)["errorCode"], Json("swap_refused"));
  EXPECT_EQ(read_file(board).text, before);
  args.set("footprintName", "dip2");
  args.set("assigns", "1=OUT,2=SIG");
  EXPECT_EQ(program.run("swap_footprint", args)["errorCode"], Json("bad_args")) << "a net called \"OUT,2=SIG\"";
  EXPECT_EQ(read_file(board).text, before);
  args.set("assigns", "1=OUT");
  // A schematic's path isn't accepted where a board is wanted.
  args.set("pcbPath", "amp.sch");
  EXPECT_EQ(program.run("swap_footprint", args)["errorCode"], Json("bad_args"));
}

// R1's package is found only in the second library and matches it. J1's is in the first and
// differs in one drill, 1 on the board against 1.1 in the library, so differs is 1.
TEST_F(BoardFootprints, ComparedWithLibraries) {
  const std::string first = library("parts.lbr",
                                    "<packages><package name='pin'>"
                                    "<pad name='1' x='0' y='0' drill='1.1' diameter='1.8'/></package></packages>");
  const std::string second = library("second.lbr", kDesignPackages);
  const Json both = Json::array({first, second});
  const Json plan = run_with(Json::object({{"libraries", both}, {"refs", Json::array({"r1", "J1"})}}),
                             "update_footprints_from_library");
  EXPECT_EQ(plan["differs"], Json(1)) << plan;
  EXPECT_EQ(
      plan["footprints"],
      Json::array({Json::object({{"ref", "R1"}, {"footprint", "0603"}, {"library", second}, {"status", "up_to_date"}}),
                   Json::object({{"ref", "J1"},
                                 {"footprint", "PIN"},
                                 {"library", first},
                                 {"status", "differs"},
                                 {"diff", *parse_json(R"({"padsAdded": [], "padsRemoved": [],
                                           "padsChanged": [{"pad": "1", "changes": ["drill 1 -> 1.1"]}]})")}})}))
      << plan;

  // The PIN in others.lbr has no pads at all, yet it is chosen for J1: the order of the list
  // decides, not how well a package fits.
  const Json others = Json::array({library("others.lbr", "<packages><package name='PIN'/></packages>"), second});
  const Json several =
      run_with(Json::object({{"libraries", others}, {"refs", Json::array({"J1"})}}), "update_footprints_from_library");
  EXPECT_EQ(several["footprints"][0]["library"], others[0]) << "the first that has it";

  // Applying is refused, but the reply still carries the comparison. The library given holds only
  // "pin", so the first footprint has nothing to be compared with.
  const Json refused =
      run_with(Json::object({{"libraryPath", first}, {"apply", true}}), "update_footprints_from_library");
  EXPECT_EQ(refused["errorCode"], Json("not_supported"));
  EXPECT_EQ(refused["footprints"][0]["why"], Json("no package of that name in the libraries given"));
  EXPECT_EQ(program.run("update_footprints_from_library", Json::object({{"libraryPath", first}}))["errorCode"],
            Json("board_unreadable"));
  EXPECT_EQ(run("update_footprints_from_library", R"({"libraries": [], "libraryPath": "x.lbr"})")["errorCode"],
            Json("bad_args"));
}
