// A library as Fusion writes it, read and changed through the verbs.

#include "core/base/text.h"
#include "tests/bridge/library/library_on_disk.h"

namespace {

// Feeds the verbs a library in the form that Fusion writes and checks that they read it like
// EAGLE's and write it back in its own form. The sample has a bottom layer numbered 304, pads with
// solder attributes, polygons with outline objects, and part attributes in `att_values` and
// `att_sets` in place of technologies. Tests change the file through verbs and then look at its
// text, mostly for words of the other form that must not turn up. Copying to a library of EAGLE's
// form and back shows the translation in both directions.
constexpr std::string_view kLibrary = R"xml(<eagle version="9.7.0"><drawing>
<settings><setting extendedlayers="yes"/></settings>
<layers><layer number="1" name="Top"/><layer number="16" name="Route16"/><layer number="29" name="tStop"/>
<layer number="30" name="bStop"/><layer number="303" name="Route63"/><layer number="304" name="Bottom"/></layers>
<library><packages>
<package name="EDGE" use_placeholder="no"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1" solderMask="off" solderPaste="off"/>
<smd name="2" x="2" y="0" dx="1" dy="1" layer="304" solderPaste="off"/>
<smd name="3" x="4" y="0" dx="1" dy="1" layer="1" solderPaste="reduction" solderPastePercentageReduction="50"/>
<polygonshape width="0.1" layer="39"><polygonoutlineobjects><vertex x="-1" y="-1"/><vertex x="3" y="-1"/>
<vertex x="3" y="1"/></polygonoutlineobjects><polygonoutlinesegments><vertex x="-1" y="-1"/><vertex x="3" y="-1"/>
<vertex x="3" y="1"/><vertex x="-1" y="-1"/></polygonoutlinesegments></polygonshape></package>
<package name="SMALL"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/>
<smd name="2" x="2" y="0" dx="1" dy="1" layer="1"/></package></packages>
<symbols><symbol name="D"><pin name="A" x="-2.54" y="0"/><pin name="K" x="2.54" y="0"/>
<polygonshape layer="94"><polygonoutlineobjects><vertex x="0" y="0"/><vertex x="2.54" y="0"/><vertex x="0" y="2.54"/>
</polygonoutlineobjects></polygonshape></symbol></symbols>
<atts><att name="MPN"/><att name="KIND"/></atts>
<devicesets><deviceset name="DIODE" prefix="D"><gates><gate name="G" symbol="D" x="0" y="0"/></gates>
<att_values><att_value name="KIND" value="signal"/></att_values><devices>
<device name="-E" package="EDGE"><connects><connect gate="G" pin="A" pad="1"/><connect gate="G" pin="K" pad="2"/>
</connects><att_values><att_value name="MPN" value=""/></att_values>
<att_sets><att_set name=""><att_value name="MPN" value="BAT-E"/><att_value name="KIND" value=""/></att_set></att_sets>
</device>
<device name="-S" package="SMALL"><connects><connect gate="G" pin="A" pad="1"/><connect gate="G" pin="K" pad="2"/>
</connects><package3dinstances><package3dinstance package3d_urn="urn:small"/></package3dinstances>
<att_sets><att_set name=""><att_value name="MPN" value="BAT-S"/></att_set></att_sets></device>
</devices></deviceset></devicesets></library></drawing></eagle>)xml";

class LibraryInFusionsForm : public LibraryOnDisk {
 protected:
  LibraryInFusionsForm() : LibraryOnDisk(kLibrary) {}

  // Attributes of the first variant of a component, counted from 0. Which variant that is depends
  // on the edits before: it is -E in the sample, and -S once EDGE has been dropped.
  std::string attributes(std::size_t component = 0) const {
    return json_text(run("library_parts")["devicesets"][component]["variants"][0]["attributes"]);
  }
};

TEST_F(LibraryInFusionsForm, IsReadLikeOneOfEagle) {
  const Json component = run("read_symbol", R"({"symbolName": "DIODE"})");
  // The device has an empty MPN and its set has BAT-E, and the filled one counts. KIND is the
  // other way round: the set's value is empty, so the component's own "signal" shows through.
  EXPECT_TRUE(contains(json_text(component["params"]), R"({"name":"MPN","value":"BAT-E")")) << component;
  EXPECT_TRUE(contains(json_text(component["params"]), R"({"name":"KIND","value":"signal")"));
  // The symbol's only drawing is a `polygonshape`. Its corners reach 2.54 mm in both directions,
  // which is 100 mil, so a reader that passed over the element would find no body.
  EXPECT_EQ(json_text(run("symbol_prims", R"({"name": "DIODE"})")["polyBboxMil"]), "[0.0,0.0,100.0,100.0]");
  EXPECT_FALSE(contains(json_text(run("preflight_lbr")), "symbol_no_body"));

  const Json footprint = run("read_footprint", R"({"name": "EDGE"})");
  // With mask and paste off, pad 1 is left with bare copper. Pad 2 has only its paste off, so it
  // keeps the stop layer of the bottom side.
  EXPECT_EQ(json_text(footprint["pads"][0]["layers"]), R"(["Top"])") << footprint;
  EXPECT_EQ(json_text(footprint["pads"][1]["layers"]), R"(["Bottom","bStop"])");
}

TEST_F(LibraryInFusionsForm, HasOneValueForAParameterThatWasSet) {
  // The first call sets KIND for the component, the second MPN and a new LCSC_PN for one
  // footprint. The names are given in small letters and have to meet the attributes that are
  // there.
  change("set_params", R"({"params": {"kind": "schottky"}})");
  change("set_params", R"({"params": {"mpn": "BAT54", "lcsc_pn": "C8"}, "footprint": "EDGE"})");
  EXPECT_EQ(attributes(), R"({"KIND":"schottky","LCSC_PN":"C8","MPN":"BAT54"})");
  // The old values must be gone from the file altogether, since a leftover one at another level
  // could compete with the new one.
  for (const char* gone : {"technolog", "BAT-E", "signal"}) EXPECT_FALSE(contains(text(), gone)) << gone;
  // An attribute that the library didn't know is also declared in the library's own list.
  EXPECT_TRUE(contains(text(), R"(<att name="LCSC_PN" /></atts>)"));
}

TEST_F(LibraryInFusionsForm, KeepsThePartNumberAndBodyOfTheKeptFootprint) {
  change("set_models", R"({"symbolName": "DIODE", "footprint": "SMALL"})");
  // Dropping EDGE makes the SMALL variant the first, so BAT-S is read now. KIND comes from the
  // component, which stays.
  EXPECT_EQ(attributes(), R"({"KIND":"signal","MPN":"BAT-S"})");
  EXPECT_TRUE(contains(text(), "urn:small"));
  EXPECT_FALSE(contains(text(), "technolog"));
}

TEST_F(LibraryInFusionsForm, GetsNewComponentsInItsForm) {
  change("create_symbol", R"({"name": "LED", "pins": "2,A,left,100;1,K,right,100"})");
  change("add_models", R"({"symbolName": "LED", "models": [{"name": "SMALL"}], "comment": "red"})");
  // Pin A was given the number 2, and the connection takes that number as its pad.
  EXPECT_TRUE(contains(text(), R"(<connect gate="G$1" pin="A" pad="2" />)"));
  EXPECT_TRUE(contains(attributes(1), R"("COMMENT":"red")"));
  EXPECT_FALSE(contains(text(), "technolog"));
}

TEST_F(LibraryInFusionsForm, HasItsBottomOnItsOwnLayer) {
  const Json edited = run("edit_footprint", R"({"name": "SMALL", "pads": [{"number": "1", "set": {"layers": ["B.Cu"]}}],
    "addPads": [{"number": "3", "at": [4, 0], "sizeMm": [1, 1], "layers": ["B.Cu"]}],
    "graphics": [{"layer": "B.Cu", "shapes": [{"type": "circle", "center": [6, 0]}]}]})");
  EXPECT_FALSE(contains(text(), R"(layer="16")"));
  // One name, B.Cu, has become copper, stop and cream of the bottom side. The cream layer is
  // answered as 32 because the sample's layer list has no name for it.
  EXPECT_EQ(json_text(edited["footprint"]["pads"][0]["layers"]), R"(["Bottom","bStop","32"])") << edited;

  // In a library of EAGLE's the bottom is 16, and on the way back 304 again.
  const std::string other = path_text(folder.path() / "eagle.lbr");
  // Uses `program.run`, because two libraries take part and neither is `libraryPath`. The target
  // doesn't exist yet and is made by the copy.
  program.run("xcopy_footprint", Json::object({{"fromLib", path}, {"toLib", other}, {"from", "EDGE"}}));
  const std::string copied = read_file(other).text;
  EXPECT_TRUE(contains(copied, R"(layer="16" cream="no")")) << copied;
  // Paste that was off has become `cream="no"`, and nothing may be left that came with Fusion's
  // form. "solder" covers the mask and paste attributes together.
  for (const char* new_in_fusion : {"polygonshape", "304", "use_placeholder", "solder"})
    EXPECT_FALSE(contains(copied, new_in_fusion)) << new_in_fusion;
  // The copy comes back under another name, beside the first EDGE. That one says `solderPaste`, so
  // 304 together with `cream` can stem from BACK alone.
  program.run("xcopy_footprint", Json::object({{"fromLib", other}, {"toLib", path}, {"from", "EDGE"}, {"to", "BACK"}}));
  EXPECT_TRUE(contains(text(), R"(layer="304" cream="no")"));
}

TEST_F(LibraryInFusionsForm, GivesABuiltBoardItsBottomPads) {
  const std::string board = path_text(folder.path() / "a.brd");
  change("build_board",
         fill(R"({"pcbPath": "{}", "open": false, "parts": [{"ref": "D1", "footprint": "EDGE"}]})", {board}));
  // The board has the older numbers, so the pad on 304 has to arrive on 16.
  EXPECT_TRUE(contains(read_file(board).text, R"(<smd name="2" x="2" y="0" dx="1" dy="1" layer="16")"));
}

}  // namespace
