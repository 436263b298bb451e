#include "bridge/common/bodies_on_pads.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"
#include "tests/support/temporary_folder.h"

namespace {

constexpr const char* kPlug = R"(<package name="PLUG"><hole x="-5" y="0" drill="1"/><hole x="5" y="0" drill="1"/>
<smd name="1" x="-1" y="0" dx="1" dy="2" layer="1"/>{}</package>)";

Json plug(const char* more) {
  const lbr::LbrElement footprint = lbr::lbr_parse(fill(kPlug, {more}));
  return pads_under_model(&footprint);
}

TEST(bodies_on_pads, IsInDoubtOncePadsLieElsewhere) {
  const TemporaryFolder settings;
  note_body(settings.path(), "urn", Json::object({{"status", "stands"}}),
            plug(R"(<smd name="2" x="1" y="0" dx="1" dy="2" layer="1"/>)"), "hash");
  const struct {
    const char *name, *pads;
    bool is_in_doubt;
  } cases[] = {
      {"as it was", R"(<smd name="2" x="1" y="0" dx="1" dy="2" layer="1"/>)", false},
      {"longer", R"(<smd name="2" x="1" y="0.2" dx="1" dy="2.4" layer="1"/>)", false},
      {"moved", R"(<smd name="2" x="2" y="0" dx="1" dy="2" layer="1"/>)", true},
      {"gone", "", true},
      {"renamed", R"(<smd name="3" x="1" y="0" dx="1" dy="2" layer="1"/>)", true},
  };
  for (const auto& c : cases)
    EXPECT_EQ(!why_body_is_doubtful(settings.path(), "urn", plug(c.pads)).empty(), c.is_in_doubt) << c.name;
  EXPECT_EQ(why_body_is_doubtful(settings.path(), "of another machine", plug("")), "");
}

}  // namespace
