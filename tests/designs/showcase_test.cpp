#include "designs/showcase.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"

using namespace designs;
using namespace lbr;

TEST(showcase_documents, PutPartsInARow) {
  const LbrElement library = lbr_parse(
      "<eagle><layers><layer number='1'/></layers><library urn='x'><packages><package name='P'>"
      "<rectangle x1='-1' y1='-0.5' x2='1' y2='0.5'/></package></packages><packages3d>"
      "<package3d name='b' wip_urn='urn:b'><packageinstances><packageinstance name='Q'/></packageinstances></package3d>"
      "</packages3d><symbols><symbol name='S'><rectangle x1='-5' y1='-2' x2='5' y2='2'/></symbol></symbols><devicesets>"
      "<deviceset name='X&lt;1'><gates><gate name='G' symbol='S'/></gates><devices><device name='-P' package='P'>"
      "<connects><connect gate='G' pin='1' pad='1'/></connects></device></devices></deviceset></devicesets></library>"
      "</eagle>");
  const DevicesetParts part = deviceset_parts(library, "X<1");
  const Showcase showcase = showcase_documents(library, "lib", {part, part}, true);
  EXPECT_EQ(showcase.designators, (std::vector<std::string>{"U1", "U2"}));
  EXPECT_EQ(showcase.width, 32);
  EXPECT_EQ(showcase.height, 21);
  for (const char* element : {R"(<element name="U1" library="lib" package="P" value="X&lt;1" x="5.0" y="13.0"/>)",
                              R"(<element name="U2" library="lib" package="P" value="X&lt;1" x="17.0" y="13.0"/>)",
                              R"(<text x="5.0" y="10.9" size="1" layer="21" ratio="12" align="center">X&lt;1</text>)",
                              R"(<library name="lib"><packages>)"})
    EXPECT_TRUE(contains(showcase.board, element)) << element << showcase.board;
  EXPECT_FALSE(contains(showcase.board, "<symbol"));
  for (const char* element :
       {R"(<part name="U2" library="lib" deviceset="X&lt;1" device="-P"/>)",
        R"(<instance part="U1" gate="G" x="25.0" y="40"/>)", R"(<instance part="U2" gate="G" x="60.0" y="40"/>)"})
    EXPECT_TRUE(contains(showcase.schematic, element)) << element;
  EXPECT_FALSE(contains(showcase_documents(library, "lib", {part}, false).board, "<text"));
}
