/*
 * Parses library texts with lbr_library_parts and checks the variants found, the attributes each
 * ends up with and what is missing for a bill. One table goes through summary(), which puts each
 * variant on a line, so order and number of variants are compared as well. The last test checks
 * the JSON of a deviceset and of the totals.
 */
#include "lbr/parts.h"

#include <gtest/gtest.h>

#include "core/base/text.h"

using namespace lbr;

namespace {

/// One line for each variant: full name, MPN and what is missing.
std::string summary(const LbrLibraryParts& parts) {
  std::string lines;
  for (const LbrPartsDeviceset& deviceset : parts.devicesets)
    for (const LbrVariant& variant : deviceset.variants)
      lines += fill("{}: {}; {}\n",
                    {variant.full_name, variant.mpn() ? *variant.mpn() : "none", join(variant.missing, ", ")});
  return lines;
}

// The devices are put into the deviceset U, and variants is the text that summary() must give for
// them.
struct PartsCase {
  const char* name;
  const char* devices;
  const char* variants;
};

// The deviceset U gives all its variants the manufacturer ACME and the MPN U0.
const PartsCase kPartsCases[] = {
    {"nothing of its own", R"(<device name="-D"/>)", "U-D: U0; a distributor PN (MOUSER_PN/DIGIKEY_PN/LCSC_PN)\n"},
    {"technologies",
     R"(<device><technologies><technology name=""/><technology name="-AUTO"><attribute name="mpn" value=" X1 "/>
        <attribute name="LCSC_PN" value="C1"/></technology></technologies></device>)",
     "U: U0; a distributor PN (MOUSER_PN/DIGIKEY_PN/LCSC_PN)\nU-AUTO: X1; \n"},
    {"technology over attribute set over device",
     R"(<device><att_values><att_value name="MPN" value="dev"/><att_value name="DIGIKEY_PN" value="1"/></att_values>
        <att_sets><att_set name="A"><att_value name="MPN" value="set"/></att_set>
        <att_set name="B"><att_value name="MPN" value="set"/></att_set></att_sets>
        <technology name="A"><attribute name="MPN" value=" "/></technology>
        <technology name="B"><attribute name="MPN" value="tech"/></technology><technology name="C"/></device>)",
     "UA: set; \nUB: tech; \nUC: dev; \n"},
    {"attribute sets alone", R"(<device><att_sets><att_set name="A"/><att_set/></att_sets></device>)",
     "UA: U0; a distributor PN (MOUSER_PN/DIGIKEY_PN/LCSC_PN)\nU: U0; a distributor PN "
     "(MOUSER_PN/DIGIKEY_PN/LCSC_PN)\n"},
    {"other names of what a bill reads, and what it doesn't",
     R"(<device><technology name="A"><attribute name="MOUSER" value="1"/></technology>
        <technology name="B"><attribute name="JLC_PN" value="C1"/></technology>
        <technology name="C"><attribute name="MOUSER_PRICE-STOCK" value="https://m.com"/></technology></device>)",
     "UA: U0; \nUB: U0; \nUC: U0; a distributor PN (MOUSER_PN/DIGIKEY_PN/LCSC_PN)\n"},
    {"same technology twice",
     R"(<device><technology name="A"><attribute name="MPN" value="1"/><attribute name="MOUSER_PN" value="1"/></technology>
        <technology name="A"><attribute name="MPN" value="2"/></technology></device>)",
     "UA: 1; \nUA: 1; \n"},
};

TEST(lbr_library_parts, MergesAttributesOfEachVariant) {
  for (const PartsCase& c : kPartsCases) {
    // The values of U are the weakest: they apply where device, attribute set and technology give
    // none. This is why a bare device still reports U0 and lacks only a distributor number.
    const std::string text = fill(
        R"(<eagle><deviceset name="U"><att_values><att_value name="MPN" value="U0"/>
        <att_value name="MANUFACTURER" value="ACME"/></att_values><devices>{}</devices></deviceset></eagle>)",
        {c.devices});
    // A technology wins over the attribute set of its name, and that over the device: B gives
    // tech, A gives set because its own MPN is blank, and C, which has no set, gives dev. Names
    // match in any letter case and values are trimmed, so " X1 " under mpn reads X1. When a
    // technology stands twice, both variants show the attributes of the first.
    EXPECT_EQ(summary(lbr_library_parts(text)), c.variants) << c.name;
  }
}

TEST(lbr_library_parts, MissesNothingThatABillReads) {
  // The number, the manufacturer and the distributor number all stand under other names than the
  // ones reported as missing, and each must be recognised.
  EXPECT_EQ(summary(lbr_library_parts(
                R"(<eagle><deviceset name="U"><device><technology name=""><attribute name="LCSC" value="C1"/>
                <attribute name="MANUFACTURER_PART_NUMBER" value="LM358"/><attribute name="MANUFACTURER_NAME" value="TI"/>
                </technology></device></deviceset></eagle>)")),
            "U: LM358; \n");
}

TEST(lbr_library_parts, WritesJsonInAFixedOrder) {
  const LbrLibraryParts parts = lbr_library_parts(
      R"(<eagle><deviceset name="R"><description> &lt;b&gt;Resistor </description><device name="0603" package="R0603">
      <technology name=""><attribute name="Value" value="1k"/><attribute name="MOUSER_PN" value="9"/></technology>
      </device></deviceset><deviceset/></eagle>)");
  // The full name joins deviceset, device and technology: R, 0603 and an empty one give R0603.
  // Attribute names come out in capitals and sorted, so MOUSER_PN precedes VALUE although it was
  // read second. The description is trimmed and its entities are decoded.
  EXPECT_EQ(
      json_text(parts_deviceset_to_json(parts.devicesets[0])),
      R"({"name":"R","description":"<b>Resistor","variants":[{"device":"0603","technology":"","fullName":"R0603",)"
      R"("package":"R0603","attributes":{"MOUSER_PN":"9","VALUE":"1k"},"missing":["MPN","MANUFACTURER"],)"
      R"("product":"R0603","deviceset":"R"}]})");
  // The nameless deviceset counts among the two but adds no variant. The one variant has a
  // MOUSER_PN and no MPN, hence 1 and 0.
  EXPECT_EQ(json_text(part_totals_to_json(parts.totals)),
            R"({"devicesets":2,"variants":1,"withMpn":0,"withDistributor":1})");
}

}  // namespace
