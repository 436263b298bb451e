// The verbs that change a library which exists, from their arguments to the file.

#include "core/base/text.h"
#include "tests/bridge/library/library_on_disk.h"

namespace {

constexpr std::string_view kLibrary = R"xml(<eagle version="9.6.2"><drawing><layers/><library><packages>
<package name="DPST"><smd name="C@1" x="0" y="0" dx="2" dy="2" layer="1"/><hole x="0" y="0" drill="0.3"/>
<smd name="C@2" x="4" y="0" dx="2" dy="2" layer="1"/></package>
<package name="SPST"><smd name="C" x="0" y="0" dx="1" dy="1" layer="1"/><hole x="3" y="0" drill="2"/></package>
<package name="EMPTY"/></packages>
<symbols><symbol name="SWITCH"><pin name="P1" x="-7.62" y="0"/><pin name="P2" x="7.62" y="0"/>
<wire x1="-5" y1="-5" x2="5" y2="-5" width="0.254" layer="94"/>
<wire x1="5" y1="-5" x2="5" y2="5" width="0.254" layer="94"/>
<wire x1="5" y1="5" x2="-5" y2="5" width="0.254" layer="94"/>
<wire x1="-5" y1="5" x2="-5" y2="-5" width="0.254" layer="94"/>
</symbol></symbols>
<devicesets><deviceset name="SWITCH"><gates><gate name="G" symbol="SWITCH" x="0" y="0"/></gates><devices>
<device name="" package="DPST"><connects><connect gate="G" pin="P1" pad="C@1"/><connect gate="G" pin="P2" pad="C@2"/>
</connects><technologies><technology name=""/></technologies></device></devices></deviceset>
</devicesets></library></drawing></eagle>)xml";

class EditingVerbs : public LibraryOnDisk {
 protected:
  EditingVerbs() : LibraryOnDisk(kLibrary) {}
};

TEST_F(EditingVerbs, DrawArtIntoASymbol) {
  const std::string art = path_text(folder.write("switch.kicad_sym", R"((kicad_symbol_lib (symbol "SWITCH"
    (symbol "SWITCH_0_1" (rectangle (start -10 -10) (end 10 10)) (polyline (pts (xy -4 0) (xy 4 2)))))))"));
  const std::string args = fill(R"({"symbolName": "switch", "kicadSym": "{}"})", {art});
  EXPECT_EQ(change("add_symbol_art", args)["lines"], Json(1));
  EXPECT_TRUE(contains(text(), R"(<wire x1="-2" y1="0" x2="2" y2="1")")) << text();
  EXPECT_EQ(change("add_symbol_art", args)["removed"], Json(1)) << "earlier art goes";
  EXPECT_EQ(run("add_symbol_art", R"({"symbolName": "SWITCH"})")["errorCode"], Json("edit_refused"));
}

TEST_F(EditingVerbs, ShowAndHideAParameter) {
  change("set_visibility", R"({"symbolName": "SWITCH", "parameter": "MPN"})");
  EXPECT_TRUE(contains(text(), "&gt;MPN</text>"));
  change("set_visibility", R"({"symbolName": "SWITCH", "paramName": "MPN", "visible": false})");
  EXPECT_FALSE(contains(text(), "MPN"));
  EXPECT_EQ(run("set_visibility", R"({"symbolName": "SWITCH"})")["errorCode"], Json("edit_refused"));
}

TEST_F(EditingVerbs, PlateTheHolesOfOneFootprint) {
  EXPECT_EQ(change("plate_vias", R"({"footprintName": "DPST"})")["plated"], Json(1));
  EXPECT_TRUE(contains(text(), R"(pin="P1" pad="C@1 )")) << "the via in the land joins its pin";
  EXPECT_FALSE(contains(text(), R"(<hole x="0")"));
  EXPECT_TRUE(contains(text(), R"(<hole x="3")"));
}

TEST_F(EditingVerbs, CleanAwayWhatIsEmpty) {
  EXPECT_EQ(change("cleanup_libs", R"({"dryRun": true})")["removed"], Json(1));
  EXPECT_EQ(text(), kLibrary);
  change("cleanup_libs");
  EXPECT_EQ(json_text(run("list_library")["footprints"]), R"(["DPST","SPST"])");
}

TEST_F(EditingVerbs, RenameAndRemoveFootprints) {
  EXPECT_EQ(change("rename_footprint", R"({"from": "DPST", "to": "DUAL"})")["devicesUpdated"], Json(1));
  EXPECT_FALSE(contains(text(), "DPST"));
  EXPECT_EQ(run("remove_footprint", R"({"footprintName": "DUAL"})")["errorCode"], Json("edit_refused"));
  change("remove_footprint", R"({"name": "SPST"})");
  EXPECT_EQ(json_text(run("list_library")["footprints"]), R"(["DUAL","EMPTY"])");
}

TEST_F(EditingVerbs, LeaveBoardsAlone) {
  const std::string_view library = "<library><symbols/><devicesets><deviceset name='R'/></devicesets></library>";
  const std::string board =
      path_text(folder.write("a.brd", fill("<eagle><libraries>{}{}</libraries></eagle>", {library, library})));
  const Json args = Json::object({{"libraryPath", board}, {"symbolName", "R"}, {"parameter", "MPN"}});
  EXPECT_TRUE(contains(program.run("set_visibility", args)["error"].as_text(), "holds several libraries"));
}

TEST_F(EditingVerbs, LeaveEachPoleOfASwitchItsPad) {
  change("set_models", R"({"symbolName": "SWITCH", "footprint": "DPST"})");
  EXPECT_TRUE(contains(text(), R"(pin="P1" pad="C@1" /><connect gate="G" pin="P2" pad="C@2" />)"));
}

TEST_F(EditingVerbs, RefuseWhatWouldSpoilThePart) {
  struct Case {
    const char *verb, *args, *error;
  };
  const Case cases[] = {
      {"set_models", R"({"symbolName": "SWITCH", "footprint": "SPST", "pinmap": "C:G.P1;C:G.P2"})",
       "pad C would be on two pins, G.P1 and G.P2"},
      {"create_symbol", R"({"name": "X", "pins": "1,A,left,0;1,B,left,100"})", "pad 1 would be on two pins"},
      {"create_footprint", R"({"name": "X", "pads": "1 2,0,0,9,9,rect"})", "can't hold a blank"},
      {"edit_footprint", R"({"name": "DPST", "renumber": {"map": {"C@1": "A C@2"}}})", "can't hold a blank"},
      {"edit_footprint", R"({"name": "DPST", "addPads": [{"number": "1 2"}]})", "can't hold a blank"},
      {"create_footprint", R"({"name": "X", "pads": "1,1e308,0,9,9,rect"})", "is out of range"},
      {"create_symbol", R"({"name": "X", "pins": "1,A,left,0", "bodyWidthMil": 1e308})", "is out of range"},
      {"edit_footprint", R"({"name": "DPST", "pads": [{"number": "C@1", "set": {"at": [1e308, 0]}}]})",
       "is out of range"},
  };
  for (const Case& c : cases) {
    const Json reply = run(c.verb, c.args);
    EXPECT_TRUE(contains(reply["error"].as_text(), c.error)) << c.args << reply;
  }
  EXPECT_EQ(text(), kLibrary);
}

TEST_F(EditingVerbs, ChangeNoOthersThanTheOneNamed) {
  struct Case {
    const char *verb, *args, *error;
  };
  const Case cases[] = {
      {"set_params", R"({"name": "NE555", "params": {"MPN": "X"}})", "no symbol NE555"},
      {"set_params", R"({"symbolName": 555, "params": {"MPN": "X"}})", "no symbol 555"},
      {"set_params", R"({"footprint": 1206})", "no footprint 1206 in this library"},
      {"plate_vias", R"({"name": "QFN32"})", "no footprint QFN32"},
      {"plate_vias", R"({"footprintName": 1206})", "no footprint 1206"},
  };
  for (const Case& c : cases) EXPECT_EQ(run(c.verb, c.args)["error"], Json(c.error));
  EXPECT_EQ(text(), kLibrary);
}

}  // namespace
