/*
 * Builds small EAGLE libraries as text and checks what `read_part_to_prove` says about the
 * component D in them. A row of `kFaults` changes just the fields of `Library` that its fault
 * needs, `text()` sets them into a fixed frame, and the test writes the result to a file and reads
 * it back. What is missing is compared by its beginning, a note in full. A last test covers how
 * the component is chosen by name.
 */
#include "bridge/proving/part_to_prove.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

namespace {

// Pads lie in a row at y 0 and are 1 mm high, so only `x` and `width` decide whether two of them
// touch.
std::string pad(std::string_view name, std::string_view x, std::string_view width = "1", std::string_view layer = "1") {
  return fill(R"(<smd name="{}" x="{}" y="0" dx="{}" dy="1" layer="{}"/>)", {name, x, width, layer});
}
// `pads` may hold several names with spaces between them, as in "1 2".
std::string joined(std::string_view pin, std::string_view pads) {
  return fill(R"(<connect gate="G" pin="{}" pad="{}"/>)", {pin, pads});
}

/// The component D with the pins A and K on the footprint F. E beside it has a footprint with a fault, and a pad 3.
struct Library {
  // Sound as it stands: pad 1 reaches from -0.5 to 0.5 and pad 2 from 1.5 to 2.5.
  std::string pads = pad("1", "0") + pad("2", "2");
  std::string connects = joined("A", "1") + joined("K", "2");
  std::string_view y_of_k = "5";  // A is at 0

  // E stays the same in each case. Its pad 3 has no width and its pin is also called K, so a
  // reader that mixes up the two components reports a fault even for the sound part.
  std::string text() const {
    return fill(R"(<eagle version="9.6.2"><drawing><library><packages><package name="F">{}</package>
<package name="OTHER"><smd name="3" x="0" y="0" dx="0" dy="1" layer="1"/></package></packages><symbols><symbol name="S">
<pin name="A" x="0" y="0"/><pin name="K" x="0" y="{}"/></symbol></symbols><devicesets><deviceset name="D"><gates>
<gate name="G" symbol="S" x="0" y="0"/></gates><devices><device name="" package="F"><connects>{}</connects></device></devices>
</deviceset><deviceset name="E"><gates><gate name="G" symbol="S" x="0" y="0"/></gates><devices><device name="" package="OTHER">
<connects><connect gate="G" pin="K" pad="3"/></connects></device></devices></deviceset></devicesets></library></drawing></eagle>)",
                {pads, y_of_k, connects});
  }
};

// The rows name only the fields they change; the others keep the defaults of `Library`.
struct FaultCase {
  const char* name;
  Library library;
  const char* missing;     // what the file lacks beside a 3D package
  const char* noted = "";  // what may be meant
};

// Pads at 0 and 0.9 touch because the first ends at 0.5 and the second begins at 0.4. Pad 3 exists
// on OTHER only, so D can't be connected to it. A pad on two pins or without a size is merely
// noted, while stacked pins count as missing.
const FaultCase kFaults[] = {
    {"a sound part", {}, ""},
    {"a pin without a pad, whose name the other part's pad has",
     {.connects = joined("A", "1 2")},
     "pin_without_pad(D: pin K has no pad on F)"},
    {"two pins on one pad",
     {.connects = joined("A", "1") + joined("K", "1 2")},
     "",
     "pad_on_two_pins(D: pad 1 is on the pins A, K)"},
    {"the other footprint's pad",
     {.connects = joined("A", "1") + joined("K", "3")},
     "connects(connects reference missing pads)"},
    {"a pad without a size", {.pads = pad("1", "0") + pad("2", "2", "0")}, "", "zero_size_pad(F: pad 2 is 0 x 1 mm)"},
    {"a pad whose hole has no size",
     {.pads = pad("1", "0") + R"(<pad name="2" x="3" y="0" drill="0" diameter="1.5"/>)"},
     "",
     "zero_size_pad(F: pad 2 is 0 x 0 mm)"},
    {"pads on each other",
     {.pads = pad("1", "0") + pad("2", "0.9")},
     "",
     "pads_touch(F: pads 1 and 2 touch each other)"},
    {"pads on the wrong side",
     {.pads = pad("1", "0", "1", "16") + pad("2", "2", "1", "16")},
     "",
     "all_pads_on_bottom(F: all its SMD pads are on the bottom side)"},
    {"pins on each other", {.y_of_k = "0"}, "symbol_pins_stacked(S: pins 'A' and 'K'"},
};

TEST(read_part_to_prove, FindsWhatWouldNotWork) {
  const TemporaryFolder folder;
  for (const FaultCase& c : kFaults) {
    SCOPED_TRACE(c.name);
    PartToProve part = *read_part_to_prove(path_text(folder.write("parts.lbr", c.library.text())), "D");
    // No case links a 3D package, so this entry is taken out before the first of the rest is
    // looked at.
    std::erase(part.missing, "package3d");
    const std::string missing = part.missing.empty() ? "" : part.missing.front();
    // An empty expectation needs its own branch, as any text starts with an empty one.
    EXPECT_TRUE(*c.missing ? missing.starts_with(c.missing) : missing.empty()) << missing;
    EXPECT_EQ(part.notes.empty() ? "" : part.notes.front(), c.noted);
  }
}

TEST(read_part_to_prove, TakesTheFirstComponentWithoutAName) {
  const TemporaryFolder folder;
  const std::string path = path_text(folder.write("parts.lbr", R"(<eagle><library><devicesets><deviceset name="R"/>
      <deviceset name="C"/></devicesets></library></eagle>)"));
  // A blank name counts as none, so the first component is taken.
  EXPECT_EQ(read_part_to_prove(path, " ")->name, "R");
  EXPECT_EQ(read_part_to_prove(path, "C")->name, "C");
  // Capitals don't matter when no name matches exactly.
  EXPECT_EQ(read_part_to_prove(path, "c")->name, "C");
}

}  // namespace
