/*
 * Runs one small library through the two readers of a component and compares the JSON they return,
 * character for character. One reader reports pins, parameters and footprints; the other counts
 * and measures the symbol's drawing. The tests share one parsed constant, so an edit to it for one
 * test can shift the numbers another expects.
 */
#include "lbr/component_reader.h"

#include <gtest/gtest.h>

#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

// The two deviceset names differ in letter case alone and LM358 comes first, so a lookup of lm358
// shows that the exact spelling wins.
const LbrElement kLibrary = lbr_parse(
    "<library><symbols><symbol name='S'>"
    "<wire x1='9' y1='9' x2='9' y2='9' layer='94' curve='90'/><wire x1='9' y1='9' x2='9' y2='9' layer='95'/>"
    "<rectangle x1='-5.08' y1='7.62' x2='5.08' y2='-7.62' layer='94'/><polygon layer='97'><vertex x='0' y='0.1'/>"
    "<vertex x='2.54' y='0'/></polygon><circle/><text/><frame/>"
    "<pin name='VCC@2' direction='sup' visible='off'/><pin name='IN'/><pin direction='pas'/></symbol></symbols>"
    "<devicesets><deviceset name='LM358'><gates><gate symbol='S'/></gates></deviceset>"
    "<deviceset name='lm358' prefix='U'><description> \n dual </description>"
    "<gates><gate name='A' symbol='S'/><gate name='B' symbol='GONE'/></gates><devices>"
    "<device package='P1'><connects><connect gate='A' pin='VCC@2' pad='8 9'/><connect gate='B' pin='IN' pad='1'/>"
    "</connects><technologies><technology name=''><attribute name='MPN' value='1'/></technology>"
    "<technology name='T'><attribute name='MPN' value='2'/><attribute name='X' display='off'/></technology>"
    "</technologies></device><device name='D'/><device name='E' package='P2'/></devices></deviceset>"
    "</devicesets></library>");

// Gate B counts as a part and keeps its connect in the pin map, though its symbol is absent and
// adds no pins. Device D has no package and so gives no model. The body is 10.16 by 15.24 mm, or
// 400 by 600 mil, and pins at y 0 lie 7.62 mm, or 300 mil, below its top.
TEST(lbr_read_component, ReportsPinsParametersAndFootprints) {
  EXPECT_EQ(
      json_text(lbr_read_component(kLibrary, "lm358")),
      R"({"libref":"lm358","description":"dual","displayModeCount":1,"parts":2,"pinsMode0":3,"pins":[)"
      R"({"des":"8 9","name":"VCC","pin":"VCC@2","gate":"A","electrical":7,"hidden":true,"side":"left","offsetMil":300.0,"part":1},)"
      R"({"des":"","name":"IN","pin":"IN","gate":"A","electrical":1,"hidden":false,"side":"left","offsetMil":300.0,"part":1},)"
      R"({"des":"","name":"","pin":"","gate":"A","electrical":4,"hidden":false,"side":"left","offsetMil":300.0,"part":1}],)"
      R"("params":[{"name":"MPN","value":"1","hidden":false},{"name":"X","value":"","hidden":true}],)"
      R"("models":[{"type":"PCBLIB","name":"P1","device":null,"pinmap":"8:A.VCC@2;9:A.VCC@2;1:B.IN","isCurrent":true},)"
      R"({"type":"PCBLIB","name":"P2","device":"E","pinmap":"","isCurrent":false}],"prefix":"U",)"
      R"("bodyWidthMil":400.0,"bodyHeightMil":600.0})");
}

TEST(lbr_read_component, NamesWhatThereIs) {
  EXPECT_EQ(refusal([] { lbr_read_component(kLibrary, "NE555"); }), "no symbol NE555; the library has LM358, lm358");
}

// The wire with a curve counts as an arc and the other as a line. The polygon is 0.1 mm high,
// which is 3.94 mil and is rounded to 3.9.
TEST(lbr_component_prims, CountsAndMeasuresTheDrawing) {
  EXPECT_EQ(json_text(lbr_component_prims(kLibrary, "LM358")),
            R"({"symbol":"LM358","symbols":["S"],"pins":3,"lines":1,"rectangles":1,"polylines":1,"circles":1,)"
            R"("arcs":1,"texts":1,"bodyRectMil":[-200.0,-300.0,200.0,300.0],"polyBboxMil":[0.0,0.0,100.0,3.9],)"
            R"("displayModes":1,"models":[]})");
}

}  // namespace
