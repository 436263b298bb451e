#include "designs/sheet_parts.h"

#include <gtest/gtest.h>

#include "lbr/xml.h"

using namespace designs;

namespace {

/// U1 on two sheets, R1 that nobody placed, and X1 whose component is missing. A second
/// library differs from the first in its address alone.
const lbr::LbrElement kSchematic = lbr::lbr_parse(R"(<schematic><libraries>
<library name="ic"><symbols><symbol name="AMP"><pin name="IN" direction="in"/><pin name="GND" direction="pwr"/></symbol>
<symbol name="SUP"><pin name="VCC" direction="sup"/></symbol></symbols><devicesets><deviceset name="OPA">
<description> An &lt;b&gt;amplifier&lt;/b&gt; </description><gates><gate name="A" symbol="AMP"/><gate name="P" symbol="SUP"/></gates>
<devices><device name="D"><connects><connect gate="A" pin="IN" pad="1"/><connect gate="A" pin="GND" pad="2 5"/></connects>
</device></devices></deviceset></devicesets></library>
<library name="ic" urn="urn:2"><devicesets><deviceset name="OPA"><gates/></deviceset></devicesets></library></libraries>
<parts><part name="U1" library="ic" deviceset="OPA" device="D" value="opa2"><attribute name="mpn" value="OPA2134"/></part>
<part name="U2" library="ic" library_urn="urn:2" deviceset="OPA" device="D"/><part name="X1" library="ic" deviceset="?"/></parts>
<sheets><sheet/><sheet><instances><instance part="U1" gate="P" x="0.0127" y="-0.0127"/></instances></sheet>
<sheet><instances><instance part="U1" gate="A" x="1" y="1" rot="R90"/></instances></sheet></sheets></schematic>)");

}  // namespace

TEST(read_sheet_parts, TellsPlacesPinsAndAttributes) {
  const SheetParts parts = read_sheet_parts(kSchematic, {.pins = true, .params = true});
  EXPECT_EQ(parts.sheets, 3u);
  EXPECT_EQ(json_text(parts.unknown_devicesets), R"(["X1"])");
  EXPECT_EQ(json_text(parts.components[0]),
            R"({"designator":"U1","libReference":"OPAD","deviceset":"OPA","device":"D","comment":"opa2",)"
            R"("description":"An <b>amplifier</b>","uniqueId":"U1","sourceLibrary":"ic","partCount":2,"sheet":2,)"
            R"("xMil":1.0,"yMil":-1.0,"xMm":0.0127,"yMm":-0.0127,"orientation":"R0","gatesPlaced":2,)"
            R"("partNumber":"OPA2134","params":{"mpn":"OPA2134"},"pins":[)"
            R"({"number":"1","name":"IN","gate":"A","electrical":"input","direction":"in"},)"
            R"({"number":"2","name":"GND","gate":"A","electrical":"power","direction":"pwr"},)"
            R"({"number":"5","name":"GND","gate":"A","electrical":"power","direction":"pwr"},)"
            R"({"number":"","name":"VCC","gate":"P","electrical":"supply","direction":"sup"}]})");
  EXPECT_EQ(parts.components[1]["partCount"], Json(0)) << "the other library's component";
  EXPECT_FALSE(parts.components[1].contains("sheet"));
  EXPECT_FALSE(read_sheet_parts(kSchematic, {.pins = false}).components[0].contains("pins"));
}
