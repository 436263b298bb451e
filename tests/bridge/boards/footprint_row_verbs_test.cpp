// Footprints on boards of their own, from the library file into a simulated Fusion.

#include <gtest/gtest.h>

#include "core/records/settings.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

constexpr std::string_view kLibrary =
    "<eagle version='9.6.2'><drawing><layers/><library><packages>"
    "<package name='R0603'><smd name='1' x='-1' y='0' dx='1' dy='1' layer='1'/>"
    "<smd name='2' x='1' y='0' dx='1' dy='1' layer='1'/></package>"
    "<package name='DOT.5'><smd name='1' x='0' y='0' dx='1' dy='1' layer='1'/></package></packages>"
    "<packages3d><package3d name='ball' urn='urn:ball'><packageinstances><packageinstance name='DOT.5'/>"
    "</packageinstances></package3d></packages3d><symbols/><devicesets/></library></drawing></eagle>";

struct LibraryOnDisk {
  const TemporaryFolder folder;
  const std::string path = path_text(folder.write("my parts.lbr", kLibrary));

  Json args(std::string_view json) const {
    Json args = *parse_json(json);
    args.set("libraryPath", path);
    return args;
  }
  Json on(std::string_view board, std::string_view json) const {
    Json with_board = args(json);
    with_board.set("pcbPath", path_text(folder.path() / board));
    return with_board;
  }
};

}  // namespace

TEST(test_board, RefusesBeforeItWrites) {
  const LibraryOnDisk library;
  const TemporaryProgram program;
  const std::string damaged = path_text(library.folder.write("damaged.brd", "<eagle><board>"));
  std::filesystem::create_directory(library.folder.path() / "folder.brd");
  struct Case {
    Json args;
    const char* code;
    const char* error;
  };
  const Case cases[] = {
      {Json::object(), "bad_args", "libraryPath (.lbr on the Fusion machine) is required"},
      {library.args("{}"), "bad_args", "footprintName is required: one name or 'A;B;C'"},
      {library.args(R"({"footprintName": "R0603;x"})"), "footprint_not_found",
       "some footprints are not in the library"},
      {library.args(R"({"footprintName": "R0603", "layers": 3})"), "bad_args", "layers is 2, 4, 6 or 8 in Fusion"},
      {library.args(R"({"footprintName": "R0603", "pcbPath": "a.txt"})"), "bad_args",
       "pcbPath is an EAGLE board (.brd)"},
      {library.args(R"({"footprintName": "R0603", "wMm": 0})"), "bad_args", "outline.rect: w and h must be above 0"},
      {library.args(R"({"footprintName": "R0603", "stubs": "1;2=1,x"})"), "bad_args",
       "stubs: want pad=x,y (mm from the part's origin), got 2=1,x"},
      {library.on("damaged.brd", R"({"footprintName": "R0603"})"), "board_unreadable",
       "not an EAGLE library: no element found (line 1, column 15)"},
  };
  for (const Case& c : cases) {
    const Json reply = program.run("fusion_test_board", c.args);
    EXPECT_EQ(reply["errorCode"], Json(c.code)) << reply;
    EXPECT_EQ(reply["error"], Json(c.error));
  }
  EXPECT_EQ(read_file(damaged).text, "<eagle><board>");
  EXPECT_EQ(program.run("test_board", library.on("folder.brd", R"({"footprintName": "R0603"})"))["errorCode"],
            Json("board_unreadable"));
}

TEST(test_board, AddsPartsToTheBoardThatItWrote) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const LibraryOnDisk library;
  const Json first = program.run("test_board", library.on("my row.BRD", R"({"footprintName": ["r0603", "dot.5"],
      "assigns": "1=GND", "stubs": "1=0,-1"})"));
  EXPECT_EQ(first["placed"], Json("U1;U2")) << first;
  EXPECT_EQ(first["boardMm"], Json::array({13.0, 9.0}));
  EXPECT_EQ(first["documentName"], Json("my row"));
  EXPECT_EQ(first["count"], Json(2));
  EXPECT_EQ(first["padsOnComp"], Json(1));
  EXPECT_EQ(first["bodiesOnComp"], Json(1));
  EXPECT_FALSE(prefs_get(program.settings_dir(), "bridgeDocs")) << "what a verb was asked to make is no scratch";

  const Json second = program.run("test_board", library.on("my row.BRD", R"({"footprintName": "R0603"})"));
  EXPECT_EQ(second["placed"], Json("U3")) << second;
  EXPECT_TRUE(second["appended"].is_true() && second["saved"].is_true());
  EXPECT_EQ(second["count"], Json(3));
  EXPECT_FALSE(second.contains("packagesDiffer"));
  EXPECT_TRUE(second["outlineGrown"].is_object());
}

TEST(test_board, SaysWhenFusionDidNotOpenTheBoard) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const LibraryOnDisk library;
  const Json args = library.on("row.brd", R"({"footprintName": "R0603"})");
  EXPECT_TRUE(program.run("test_board", args)["success"].is_true());
  // The older board of that name is still in front.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "execute_text_command", "kind": "error",
      "answer": {"success": false, "error": "busy"}})"));
  const Json reply = program.run("test_board", args);
  EXPECT_EQ(reply["errorCode"], Json("open_failed")) << reply;
  EXPECT_TRUE(reply["saved"].is_true());
  EXPECT_EQ(reply["pcb"], args["pcbPath"]);
}
