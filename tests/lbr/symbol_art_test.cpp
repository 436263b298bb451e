/*
 * Reads outlines from KiCad symbol text, fits them into the body of a library symbol, and shows or
 * hides parameter texts on symbols. lbr_kicad_symbol_art yields a body and polylines;
 * lbr_add_symbol_art scales these from the KiCad body to the one drawn in the library. Both edits
 * go from a component through its gates to the symbol. When another component draws the same
 * symbol, the edit works on a copy, so the other's drawing stays as it was.
 */
#include "lbr/symbol_art.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

// The body is 4 x 8 and reaches from (-2, -4); an outline runs along its left half.
constexpr std::string_view kKicad = R"((kicad_symbol_lib (symbol "ldo" (property "Note" "x")
  (symbol "ldo_0_1" (rectangle (start 2 4) (end -2 -4) (stroke (width 0)))
    (polyline (pts (xy -2 -4) (xy 0 -4) (xy 0 -4) (xy 0 4)) (stroke (width 0)))
    (polyline (pts (xy 1 1) (xy 1.2.3 1)))))
  (symbol "other" (polyline (pts (xy 0 0) (xy 9 9))))))";

/// A component LDO whose two gates draw S, and S again, with the symbol's body from (0, 0) to (10, 10).
std::string library(std::string_view drawing) {
  // Gate B names a symbol that the library doesn't hold, so the edits also have to cope with a
  // gate without a drawing.
  return fill(
      "<library><symbols><symbol name='S'>{}</symbol></symbols><devicesets><deviceset name='LDO'>"
      "<gates><gate name='A' symbol='S'/><gate name='B' symbol='missing'/></gates></deviceset></devicesets>"
      "</library>",
      {drawing});
}

// The first two wires span the 10 x 10 rectangle. The short wire lies inside it, and neither the
// polygon nor the pin at x = -5 widens the measured body.
constexpr std::string_view kBody =
    "<wire x1='0' y1='0' x2='10' y2='0' layer='94'/><wire x1='10' y1='0' x2='10' y2='10' layer='94'/>"
    "<wire x1='3' y1='3' x2='4' y2='5' layer='94'/><polygon layer='94'/><pin name='IN' x='-5' y='5'/>";

std::string symbol_text(const LbrElement& root) {
  std::string out;
  // Writes the first symbol of the document, which must exist because the pointer isn't checked.
  lbr_write_element(*lbr_find_deep(root, "symbol"), out, true);
  return out;
}

TEST(lbr_kicad_symbol_art, ReadsOneSymbolWithItsUnits) {
  const LbrSymbolArt art = lbr_kicad_symbol_art(kKicad, "ldo");
  // The rectangle starts at its upper right corner, so the corners have to be put in order to give
  // -2 as the low x.
  EXPECT_EQ(art.body.low().x, -2);
  EXPECT_EQ(art.body.high().y, 4);
  ASSERT_EQ(art.polylines.size(), 1u);  // the second has one readable point only
  EXPECT_EQ(art.polylines[0].size(), 4u);
  // A polyline alone makes no body, and the rectangle of the symbol before it isn't picked up.
  EXPECT_TRUE(lbr_kicad_symbol_art(kKicad, "other").body.empty());
  // This lookup heeds case, so LDO doesn't find ldo.
  EXPECT_TRUE(lbr_kicad_symbol_art(kKicad, "LDO").polylines.empty());
  // An unreadable corner drops the whole rectangle.
  EXPECT_TRUE(lbr_kicad_symbol_art(R"((symbol "x" (rectangle (start 1.2.3 0) (end 1 1))))", "x").body.empty());
}

TEST(lbr_add_symbol_art, FitsTheOutlineToTheBody) {
  LbrElement root = lbr_parse(library(kBody));
  // The body grows from 4 x 8 to 10 x 10, so x becomes (x + 2) * 2.5 and y becomes (y + 4) * 1.25:
  // (0, 4) lands on (5, 10). The four points give two lines because the repeated point (0, -4)
  // would make one of no length. 10 mm are 393.7 mil.
  EXPECT_EQ(
      json_text(lbr_add_symbol_art(root, "ldo", kKicad, true)),
      R"({"component":"LDO","polylines":1,"points":4,"lines":2,"removed":2,"bodyRectMil":[0.0,0.0,393.7,393.7]})");
  EXPECT_TRUE(contains(symbol_text(root),
                       R"(<pin name="IN" x="-5" y="5" />)"
                       R"(<wire x1="0" y1="0" x2="5" y2="0" width="0.1524" layer="94" />)"
                       R"(<wire x1="5" y1="0" x2="5" y2="10" width="0.1524" layer="94" /></symbol>)"));
  // With false as the last argument nothing is taken out, not even the art added just before.
  EXPECT_EQ(lbr_add_symbol_art(root, "ldo", kKicad, false)["removed"].as_int(), 0);
}

TEST(lbr_add_symbol_art, Refuses) {
  const auto problem = [](std::string_view drawing, std::string_view component, std::string_view kicad) {
    return refusal(library(drawing), [&](LbrElement& root) { lbr_add_symbol_art(root, component, kicad, true); });
  };
  EXPECT_EQ(problem(kBody, "NE555", kKicad), "no symbol NE555");
  EXPECT_EQ(problem(kBody, "LDO", ""), "no (rectangle ...) body for symbol LDO in the .kicad_sym");
  EXPECT_TRUE(problem(kBody, "LDO", R"((symbol "LDO" (rectangle (start 0 0) (end 1 1))))").starts_with("no polylines"));
  // The polygon is on the symbol layer, but only lines make a body to fit to.
  EXPECT_EQ(problem("<polygon layer='94'/>", "ldo", kKicad),
            "symbol S has no body (no lines on the symbol layer) to fit the art to");
}

TEST(lbr_set_visibility, ShowsAndHidesAParameter) {
  LbrElement root =
      lbr_parse(library("<wire x1='-3' y1='-7.62' x2='0' y2='0'/><text x='1' y='0'>&gt;NAME</text>"
                        "<text y='-99'>&gt;VALUE</text>"));
  // Leading > signs are dropped and the name is put in capitals before it is used.
  EXPECT_EQ(json_text(lbr_set_visibility(root, "LDO", ">>mpn", true)),
            R"({"component":"LDO","parameter":"MPN","visible":true,"symbolsChanged":["S"]})");
  // The text starts at the left end of the wire and 5.08 below its lower end: -7.62 - 5.08 =
  // -12.7. The VALUE text at -99 doesn't push it further down.
  EXPECT_TRUE(contains(symbol_text(root), R"(<text x="-3" y="-12.7" size="1.778" layer="97">&gt;MPN</text></symbol>)"));
  // Showing a parameter that is shown already changes nothing, so no second text appears.
  EXPECT_TRUE(lbr_set_visibility(root, "LDO", "Mpn", true)["symbolsChanged"].empty());
  EXPECT_EQ(lbr_set_visibility(root, "LDO", "Mpn", false)["symbolsChanged"].size(), 1u);
  EXPECT_FALSE(contains(symbol_text(root), "MPN"));
}

TEST(lbr_set_visibility, LeavesTheSymbolsOfOthersAlone) {
  LbrElement root = lbr_parse(
      replace_all(library(kBody), "</devicesets>",
                  "<deviceset name='OTHER'><gates><gate name='A' symbol='S'/></gates></deviceset></devicesets>"));
  const std::string before = symbol_text(root);
  // The changed symbol is a copy named after the component, since OTHER draws S as well.
  EXPECT_EQ(json_text(lbr_set_visibility(root, "LDO", "MPN", true)["symbolsChanged"]), R"(["LDO"])");
  lbr_add_symbol_art(root, "ldo", kKicad, true);
  EXPECT_EQ(symbol_text(root), before);
  // Two symbols after two edits: the second one worked on the copy made by the first.
  EXPECT_EQ(lbr_contents(root, "symbols").size(), 2u);
  EXPECT_EQ(lbr_deviceset_gate_symbols(root, "LDO").symbols.front(), "LDO");
  EXPECT_EQ(lbr_deviceset_gate_symbols(root, "OTHER").symbols.front(), "S");
}

}  // namespace
