#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

constexpr std::string_view kLibrary =
    "<eagle version='9.6.2'><drawing><layers/><library><packages>"
    "<package name='R0603'><smd name='1' x='-1' y='0' dx='2' dy='1' layer='1'/>"
    "<smd name='2' x='1' y='0' dx='2' dy='1' layer='1'/></package>"
    "<package name='SOT'><smd name='a' x='0' y='0' dx='1' dy='1' layer='1'/></package></packages>"
    "<symbols/><devicesets/></library></drawing></eagle>";

struct LibraryOnDisk {
  const TemporaryFolder folder;
  const std::string path = path_text(folder.write("parts.lbr", kLibrary));
  const std::string board = path_text(folder.path() / "Buck.BRD");

  Json args(std::string_view json) const {
    Json args = *parse_json(json);
    args.set("libraryPath", path);
    if (!args.contains("pcbPath")) args.set("pcbPath", board);
    return args;
  }
};

}  // namespace

TEST(build_board, RefusesBeforeItWrites) {
  const LibraryOnDisk library;
  const TemporaryProgram program;
  struct Case {
    const char* args;
    const char* error;
  };
  const Case cases[] = {
      {R"({"pcbPath": "a.brd.txt"})", "pcbPath (the .brd to write) is required"},
      {R"({"parts": []})", "parts [{ref, footprint, x, y, rotation, comment?}] is required"},
      {R"({"parts": [{}], "layers": 3})", "layers is 2, 4, 6 or 8 in Fusion"},
      {R"({"parts": [{"ref": "R1", "footprint": "x"}, {"ref": "R2"}]})", "parts[1]: ref and footprint are required"},
      {R"({"parts": [{"ref": "R1", "footprint": "SOT", "side": "bottom"}]})",
       "parts[0].side can't be bottom: all parts stand on the top"},
      {R"({"parts": [{"ref": "R1", "footprint": "SOT", "mirror": "true"}]})",
       "parts[0].mirror can't be had: all parts stand on the top"},
      {R"({"parts": [{"ref": "R1", "footprint": "x"}]})", "a footprint is not in the library: nothing was built"},
      {R"({"parts": [{"ref": "R1", "footprint": "SOT"}, {"ref": "r1", "footprint": "SOT"}]})", "r1 is in parts twice"},
      {R"({"parts": [{"ref": "R1", "footprint": "SOT"}], "nets": {"VCC": ["R1-1"]}})",
       "nets.VCC: pins are REF.PAD, got R1-1"},
      {R"({"parts": [{"ref": "R1", "footprint": "R0603"}], "nets": {"OUT": "R1.1", "Out": "R1.2"}})",
       "OUT and Out would be two nets that no verb tells apart: write one net's name in one way"},
      {R"({"parts": [{"ref": "R1", "footprint": "SOT"}], "outline": {}})",
       "outline is {rect: [x0, y0, w, h], cornerRadius?} or {points: [[x, y], ...]} (mm)"},
  };
  for (const Case& c : cases) EXPECT_EQ(program.run("build_board", library.args(c.args))["error"], Json(c.error));
  EXPECT_FALSE(std::filesystem::exists(library.board));
}

TEST(build_board, WritesNothingThatNoEditorReads) {
  const LibraryOnDisk library;
  const TemporaryProgram program;
  const auto build = [&](const char* part) {
    return program.run("build_board", library.args(fill(R"({"open": false, "outline": {"rect": [0, 0, 9, 9]},
        "parts": [{"ref": "R1", "footprint": "SOT", {}}]})",
                                                        {part})));
  };
  EXPECT_EQ(build(R"("x": 1e308)")["errorCode"], Json("build_refused"));
  EXPECT_FALSE(std::filesystem::exists(library.board));
  EXPECT_TRUE(build(R"("comment": "a\ufffeb\uffff")")["success"].is_true());
  EXPECT_TRUE(contains(read_file(library.board).text, "value=\"a\uFFFDb\uFFFD\""));
}

TEST(build_board, ReadsTheBoardBackPinByPin) {
  const LibraryOnDisk library;
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const Json built = program.run("build_board", library.args(R"({"layers": 4, "parts": [
      {"ref": "R1", "footprint": "r0603", "x": 5, "y": 5, "rotation": 90}, {"ref": "q1", "footprint": "SOT", "x": 15, "y": 5, "comment": "BC847"}],
      "nets": {"GND": "r1.1, Q1.a", "VCC": ["R1.2"]}})"));
  EXPECT_TRUE(built["success"].is_true()) << built;
  EXPECT_EQ(json_text(built["outline"]), R"({"rect":[2.5,1.0,15.0,8.0]})");
  EXPECT_EQ(built["documentName"], Json("Buck"));
  EXPECT_EQ(built["placed"], Json(2));
  EXPECT_EQ(built["padsWired"], Json(3));
  EXPECT_EQ(built["unconnected"], Json(1));
  EXPECT_TRUE(built["_hint"].as_text().ends_with("fusion_save_to_cloud keeps it.")) << built;

  const Json wrong = program.run("build_board", library.args(R"({"parts": [{"ref": "Q1", "footprint": "SOT"}],
      "nets": {"A": "Q1.a", "B": "Q1.a", "C": "Q1.A"}, "outline": {"rect": [0, 0, 9, 9]}})"));
  EXPECT_EQ(json_text(wrong["wrongPins"]),
            R"([{"pin":"Q1.a","want":"B","got":"A"},{"pin":"Q1.A","want":"C","got":null}])")
      << wrong;
  EXPECT_EQ(json_text(wrong["outsideOutline"]), R"(["Q1"])") << "its pad is around the outline's corner";
  EXPECT_EQ(wrong["conflicts"].size(), 1u);
  EXPECT_EQ(wrong["unknownPins"].size(), 1u);
}

TEST(build_board, TakesThePlaceOfWhatItMadeBefore) {
  const LibraryOnDisk library;
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const auto build = [&](const char* ref) {
    const std::string parts = fill(R"({"parts": [{"ref": "{}", "footprint": "R0603", "x": 5, "y": 5}]})", {ref});
    return program.run("build_board", library.args(parts));
  };
  build("R1");
  EXPECT_FALSE(build("R2").contains("earlierCopies"));
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "Buck"})) << "nobody has changed the first";

  const Json changed = program.open_document("Buck");
  program.run("electron_run", *parse_json(R"({"command": "MOVE 'R2' (9 9);"})"));
  const Json third = build("R3");
  ASSERT_EQ(third["earlierCopies"].size(), 1u) << third;
  EXPECT_EQ(third["earlierCopies"][0]["documentId"], changed);

  program.run("save_to_cloud", Json::object({{"documentId", third["documentId"]}, {"name", "Buck"}}));
  EXPECT_EQ(build("R4")["earlierCopies"].size(), 1u) << "the third is in the cloud";

  program.run("save_to_cloud", Json::object({{"documentId", changed}, {"name", "Buck 2"}}));
  EXPECT_FALSE(build("R5").contains("earlierCopies")) << "the second is another design now, and stays open";
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "Buck 2", "Buck"}));
}

TEST(build_board, ReadsItsOwnBoardBackWhenTheUserTurnsToItsNamesake) {
  const LibraryOnDisk library;
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const Json urn = fusion.control("put_design", Json::object({{"name", "Buck"}}))["urn"];
  program.run("open_by_urn", Json::object({{"urn", urn}}));
  const Json to_his_board = Json::object({{"command", "UI.SwitchToTab 3"}});
  program.program()->gates.around = [&](HandlerContext&, const std::string& command, const Json&,
                                        const std::function<Json()>& send) {
    if (command != "execute_text_command") fusion.control("text_command", to_his_board);
    return send();
  };
  const Json built =
      program.run("build_board", library.args(R"({"parts": [{"ref": "R1", "footprint": "R0603", "x": 5, "y": 5}]})"));
  EXPECT_EQ(built["documentName"], Json("Buck")) << built;
  EXPECT_EQ(built["placed"], Json(1));
}

TEST(build_board, WaitsForOtherVerbsAndTakesNoneOfTheirBoards) {
  const LibraryOnDisk library;
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const auto build = [&](const std::string& board, bool open) {
    Json args = library.args(R"({"parts": [{"ref": "R1", "footprint": "R0603", "x": 5, "y": 5}]})");
    args.set("pcbPath", board);
    args.set("open", open);
    return program.run("build_board", args);
  };
  const std::string theirs = path_text(library.folder.path() / "theirs" / "Buck.brd");
  build(theirs, false);
  int busy = 0;
  program.program()->gates.around = [&](HandlerContext&, const std::string& command, const Json& args,
                                        const std::function<Json()>& send) {
    const bool opens_ours = command == "execute_text_command" && contains(args["command"].as_text(), library.board);
    if (!opens_ours || busy == 0) return send();
    --busy;
    program.run("open_board", Json::object({{"filePath", theirs}}));
    return Json::object({{"success", false}, {"errorCode", "main_thread_busy"}, {"notRun", busy > 0}});
  };
  busy = 2;
  const Json lost = build(library.board, true);
  EXPECT_EQ(busy, 0);
  EXPECT_EQ(lost["errorCode"], Json("open_failed")) << "theirs is another Buck: " << lost;
  EXPECT_EQ(build(library.board, true)["placed"], Json(1));
}

TEST(build_board, TakesNoBoardForItsOwnThatAnotherCallerWroteToItsFile) {
  const LibraryOnDisk library;
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const auto build = [&](const char* x, bool open) {
    const std::string part = fill(R"({"parts": [{"ref": "R1", "footprint": "R0603", "x": {}, "y": 5}]})", {x});
    Json args = library.args(part);
    args.set("open", open);
    return program.run("build_board", args);
  };
  bool is_alone = false;
  program.program()->gates.around = [&](HandlerContext&, const std::string& command, const Json& args,
                                        const std::function<Json()>& send) {
    const bool opens_ours = command == "execute_text_command" && contains(args["command"].as_text(), library.board);
    if (opens_ours && !is_alone) build("9", false);
    return send();
  };
  EXPECT_EQ(build("5", true)["errorCode"], Json("board_replaced"));
  is_alone = true;
  EXPECT_EQ(build("5", true)["placed"], Json(1));
}
