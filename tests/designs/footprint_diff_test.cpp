/*
 * Compares a package as the board has it with the library's one and checks the JSON that
 * footprint_diff gives, or null when nothing differs.
 */
#include "designs/footprint_diff.h"

#include <gtest/gtest.h>

#include "lbr/xml.h"

TEST(footprint_diff, TellsWhatChangesPadByPad) {
  struct Case {
    const char* on_board;
    const char* in_library;
    const char* diff;
  };
  // A shift of 0.00005 is no change, and a missing roundness or layer counts as 0 or 1. Pads pair
  // up by name, so B is a change even though it turns from smd to pad; its diameter 1.5 gives the
  // size 1.5 x 1.5.
  const Case cases[] = {
      {"<smd name='1' x='0.5' dx='1'/>", "<smd name='1' x='0.50005' dx='1' roundness='0' layer='1'/>", "null"},
      {"<smd name='1' x='0.5'/>", "<smd name='1' x='0.501' roundness='100' layer='16' rot='R90'/>",
       R"json({"padsAdded":[],"padsRemoved":[],"padsChanged":[{"pad":"1","changes":["at (0.5, 0) -> (0.501, 0)",)json"
       R"("shape smd roundness 0 -> smd roundness 100","turn 0 -> 90","layer 1 -> 16"]}]})"},
      {"<smd name='B' dx='1' dy='2'/><smd name='A'/>", "<pad name='B' diameter='1.5' drill='0.8'/><smd name='C'/>",
       R"({"padsAdded":["C"],"padsRemoved":["A"],"padsChanged":[{"pad":"B","changes":["size 1 x 2 -> 1.5 x 1.5",)"
       R"("shape smd roundness 0 -> pad round","drill 0 -> 0.8","layer 1 -> 1-16"]}]})"},
  };
  const auto package = [](std::string_view pads) {
    return lbr::lbr_parse("<package>" + std::string(pads) + "</package>");
  };
  for (const Case& c : cases)
    EXPECT_EQ(json_text(designs::footprint_diff(package(c.on_board), package(c.in_library))), c.diff) << c.on_board;
}
