// Saved schematics, read without Fusion, and the open board's netlist.

#include <gtest/gtest.h>

#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"
#include "version.h"

namespace {

constexpr std::string_view kSchematic =
    "<eagle version='9.6.2'><drawing><schematic><libraries><library name='l'><devicesets><deviceset name='R'><devices>"
    "<device name=''><connects><connect gate='G' pin='1' "
    "pad='1'/></connects></device></devices></deviceset></devicesets>"
    "</library></libraries><parts><part name='R1' library='l' deviceset='R' device=''/></parts><sheets><sheet><nets>"
    "<net name='GND'><segment><pinref part='R1' gate='G' pin='1'/></segment></net></nets></sheet></sheets></schematic>"
    "</drawing></eagle>";

}  // namespace

TEST(sheet_files, AreReadWithoutFusion) {
  const TemporaryProgram program;
  const TemporaryFolder folder;
  const std::string path = path_text(folder.write("a.sch", kSchematic));
  const Json parts = program.run("fusion_read_sheet_file", Json::object({{"filePath", path}, {"path", nullptr}}));
  EXPECT_EQ(parts["components"][0]["designator"], Json("R1")) << parts;
  EXPECT_EQ(parts["format"], Json("EAGLE 9.6.2 XML"));
  EXPECT_TRUE(parts["complete"].is_true());
  EXPECT_EQ(parts["bridgeVersion"], Json(kVersion));

  Json args = Json::object({{"schPath", path}, {"expect", Json::object({{"gnd", Json::array({"R1.1"})}})}});
  const Json nets = program.run("netlist", args);
  EXPECT_EQ(json_text(nets["nets"]), R"({"GND":["R1.1"]})") << nets;
  EXPECT_TRUE(nets["ok"].is_true());
  args.set("expect", Json::object({{"GND", "R1.1"}}));
  EXPECT_TRUE(program.run("netlist", args)["ok"].is_true());
  args.set("net", "VCC");
  EXPECT_EQ(program.run("netlist", args)["error"], Json("no net named VCC"));
  args.set("net", 5);  // nets have such names
  EXPECT_EQ(program.run("netlist", args)["error"], Json("no net named 5"));
}

TEST(sheet_files, SayWhatTheyAreNot) {
  const TemporaryProgram program;
  const TemporaryFolder folder;
  struct Case {
    const char* file;
    const char* text;
    const char* code;
    const char* sheet_error;
    const char* netlist_error;
  };
  const Case cases[] = {
      {"a.sch", "<eagle", "unsupported_document", ": not well-formed XML (unclosed token (line 1, column 1))",
       ": unclosed token (line 1, column 1)"},
      {"b.brd", "<eagle/>", "not_a_schematic", " has no <schematic>: is it a board (.brd) or a library (.lbr)?",
       " has no <schematic>"},
  };
  for (const Case& c : cases) {
    const std::string path = path_text(folder.write(c.file, c.text));
    const Json sheet = program.run("read_sheet_file", Json::object({{"path", path}}));
    EXPECT_EQ(sheet["errorCode"], Json(c.code));
    EXPECT_EQ(sheet["error"], Json(path + c.sheet_error));
    EXPECT_EQ(program.run("netlist", Json::object({{"schPath", path}}))["error"], Json(path + c.netlist_error));
  }
  EXPECT_EQ(program.run("netlist", Json::object({{"schPath", "/none"}}))["errorCode"], Json("file_not_found"));
  EXPECT_EQ(program.run("read_sheet_file")["errorCode"], Json("bad_args"));
}

TEST(netlist, OfTheOpenBoardIsComparedToo) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::string board = path_text(fusion.home() / "amp.brd");
  ASSERT_EQ(
      write_file(board,
                 "<eagle version='9.6.2'><drawing><layers/><board><plain/><libraries><library name='l'><packages>"
                 "<package name='P'><smd name='1' x='0' y='0' dx='1' dy='1' layer='1'/></package></packages></library>"
                 "</libraries><elements><element name='U1' library='l' package='P' value='' x='0' y='0'/></elements>"
                 "<signals><signal name='IN'><contactref element='U1' pad='1'/></signal></signals></board></drawing>"
                 "</eagle>"),
      "");
  ASSERT_TRUE(program.run("open_board", Json::object({{"filePath", board}}))["success"].is_true());
  Json args = Json::object({{"expectDocument", "amp"}});
  EXPECT_EQ(json_text(program.run("netlist", args)["nets"]), R"({"IN":["U1.1"]})");
  args.set("expect", Json::object());
  const Json compared = program.run("netlist", args);
  EXPECT_TRUE(compared["ok"].is_false()) << compared;
  EXPECT_EQ(json_text(compared["mismatches"]), R"([{"net":"IN","unexpected":["U1.1"]}])");
  EXPECT_EQ(compared["documentName"], Json("amp"));
}
