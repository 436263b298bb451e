/*
 * Checks the helpers that the reading and building of components rest on: the pin map as text and
 * back, the map a component already has, its parameters, and the symbols behind its gates. Each
 * test parses a fragment just large enough for its rule, so missing names and attributes are part
 * of the input.
 */
#include "lbr/component.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

TEST(lbr_pinmap_text, KeepsNamesWithSeparatorsWhole) {
  // The separators of the text form turn up inside pads, gates and pins here, so they must be
  // escaped on writing. The last pin holds a literal %3B, which must come back as it is and not as
  // a semicolon.
  const std::vector<LbrPinmapEntry> pinmap = {{"1", "G$1", "A;B"}, {"2:3", "P.V", "50%"}, {"4", "G$1", "V1.2:%3B"}};
  EXPECT_EQ(lbr_read_pinmap(lbr_pinmap_text(pinmap)), pinmap);
}

TEST(lbr_existing_pinmap, ReadsConnectsElseTheAttribute) {
  const std::pair<const char*, const char*> cases[] = {
      {"<device package='OLD'><connects><connect gate='G$1' pin='C' pad='3  3@2'/><connect gate='G$1' pin='B' pad='1'/>"
       "</connects></device>",
       "3:G$1.C;3@2:G$1.C;1:G$1.B"},
      {"<device><technologies><technology name=''><attribute name='ZURN_PINMAP' value='10:G$1.10;junk;1:P.V.+'/>"
       "</technology></technologies></device>",
       "10:G$1.10;1:P.V.+"},
      {"", ""},
  };
  // Pads keep the order of the connects, a double space makes no empty pad, and an entry without a
  // colon is dropped.
  for (const auto& [devices, pinmap] : cases) {
    const LbrElement component = lbr_parse(fill("<deviceset><devices>{}</devices></deviceset>", {devices}));
    EXPECT_EQ(lbr_pinmap_text(lbr_existing_pinmap(component)), pinmap);
  }
}

TEST(lbr_collect_params, LeavesOutThePinMapAlone) {
  // Both tests of text mind the letter case: the lower-case zurn_pinmap is an ordinary parameter,
  // and display='OFF' does not hide it.
  const LbrElement device = lbr_parse(
      "<device><t><attribute name='ZURN_PINMAP' value='1:G.A'/><attribute name='zurn_pinmap' display='OFF'/>"
      "<attribute value='x' display='off'/></t></device>");
  Json records = Json::array();
  lbr_collect_params(device, records);
  EXPECT_EQ(json_text(records),
            R"([{"name":"zurn_pinmap","value":"","hidden":false},{"name":null,"value":"x","hidden":true}])");
}

TEST(lbr_deviceset_gate_symbols, PrefersTheExactName) {
  // The lower-case deviceset comes first, so taking the first match that ignores case would give
  // no symbols. The gate without a symbol is skipped, but the repeated A stays, one for each gate.
  const LbrElement root = lbr_parse(
      "<library><devicesets><deviceset name='lm358'/><deviceset name='LM358'><gates><gate symbol='A'/><gate/>"
      "<gate symbol='A'/></gates></deviceset></devicesets></library>");
  const LbrGateSymbols found = lbr_deviceset_gate_symbols(root, "LM358");
  EXPECT_EQ(found.component, "LM358");
  EXPECT_EQ(found.symbols, (std::vector<std::string>{"A", "A"}));
  EXPECT_THROW(lbr_deviceset_gate_symbols(root, "LM35"), LbrError);
}

}  // namespace
