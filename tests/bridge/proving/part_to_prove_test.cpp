#include "bridge/proving/part_to_prove.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

namespace {

constexpr const char* kSoundPads = R"(<smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/>
  <smd name="2" x="2" y="0" dx="1" dy="1" layer="1"/>)";
constexpr const char* kSoundConnects = R"(<connect gate="G" pin="A" pad="1"/><connect gate="G" pin="K" pad="2"/>)";

struct FaultCase {
  const char* name;
  std::string pads, connects;
  const char* missing;     // the first that the file lacks beside a 3D package
  const char* noted = "";  // the first that may be meant
};

const FaultCase kFaults[] = {
    {"a sound part", kSoundPads, kSoundConnects, ""},
    {"a pin without a pad, whose name the other part's pad has", kSoundPads, R"(<connect gate="G" pin="A" pad="1 2"/>)",
     "pin_without_pad(D: pin K has no pad on F)"},
    {"two pins on one pad", kSoundPads, R"(<connect gate="G" pin="A" pad="1"/><connect gate="G" pin="K" pad="1 2"/>)",
     "", "pad_on_two_pins(D: pad 1 is on the pins A, K)"},
    {"the other footprint's pad", kSoundPads,
     R"(<connect gate="G" pin="A" pad="1"/><connect gate="G" pin="K" pad="3"/>)",
     "connects(connects reference missing pads)"},
    {"a pad without a size", replace_all(kSoundPads, R"(x="2" y="0" dx="1")", R"(x="2" y="0" dx="0")"), kSoundConnects,
     "", "zero_size_pad(F: pad 2 is 0 x 1 mm)"},
    {"a pad whose hole has no size", R"(<smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/><pad name="2" x="3" y="0"
     drill="0" diameter="1.5"/>)",
     kSoundConnects, "", "zero_size_pad(F: pad 2 is 0 x 0 mm)"},
    {"pads on each other", replace_all(kSoundPads, R"(x="2")", R"(x="0.9")"), kSoundConnects, "",
     "pads_touch(F: pads 1 and 2 touch each other)"},
    {"pads on the wrong side", replace_all(kSoundPads, R"(layer="1")", R"(layer="16")"), kSoundConnects, "",
     "all_pads_on_bottom(F: all its SMD pads are on the bottom side)"},
};

TEST(read_part_to_prove, FindsWhatWouldNotWork) {
  const TemporaryFolder folder;
  const std::string path = path_text(folder.path() / "parts.lbr");
  for (const FaultCase& c : kFaults) {
    ASSERT_EQ(write_file(path, fill(R"(<eagle version="9.6.2"><drawing><library><packages><package name="F">{}</package>
<package name="OTHER"><smd name="3" x="0" y="0" dx="0" dy="1" layer="1"/></package></packages><symbols><symbol name="S">
<pin name="A" x="0" y="0"/><pin name="K" x="0" y="5"/></symbol></symbols><devicesets><deviceset name="D"><gates>
<gate name="G" symbol="S" x="0" y="0"/></gates><devices><device name="" package="F"><connects>{}</connects></device></devices>
</deviceset><deviceset name="E"><gates><gate name="G" symbol="S" x="0" y="0"/></gates><devices><device name="" package="OTHER">
<connects><connect gate="G" pin="K" pad="3"/></connects></device></devices></deviceset></devicesets></library></drawing></eagle>)",
                                    {c.pads, c.connects})),
              "");
    PartToProve part = *read_part_to_prove(path, "D");
    std::erase(part.missing, "package3d");
    EXPECT_EQ(part.missing.empty() ? "" : part.missing.front(), c.missing) << c.name;
    EXPECT_EQ(part.notes.empty() ? "" : part.notes.front(), c.noted) << c.name;
  }
  // Of the last case's library, with one pin on the other.
  ASSERT_EQ(write_file(path, replace_all(read_file(path).text, R"(y="5")", R"(y="0")")), "");
  EXPECT_TRUE(read_part_to_prove(path, "D")->missing.back().starts_with("symbol_pins_stacked(S: pins 'A' and 'K'"));
}

TEST(read_part_to_prove, TakesTheFirstComponentWithoutAName) {
  const TemporaryFolder folder;
  const std::string path = path_text(folder.path() / "parts.lbr");
  ASSERT_EQ(write_file(path,
                       "<eagle><library><devicesets><deviceset name='R'/><deviceset name='C'/></devicesets>"
                       "</library></eagle>"),
            "");
  EXPECT_EQ(read_part_to_prove(path, " ")->name, "R");
  EXPECT_EQ(read_part_to_prove(path, "C")->name, "C");
  EXPECT_EQ(read_part_to_prove(path, "c")->name, "C");
}

}  // namespace
