/*
 * Runs the estimate_cost tool on JSON text and compares its answers as compact text. One shared
 * board and one list of layer rows go through estimate, which builds the input, and prices, which
 * adds a price record and reduces the answer to one string. Board and rows serve more than one
 * test, so changing either moves expected numbers in several places.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// 90 x 40 mm; two equal chips on top, a header with one drilled pad below, a solder jumper, and a hole.
constexpr const char* kBoard =
    "{'outline': [[0, 0], [90, 0], [90, 40], [0, 40]], 'vias': [{'drill': 0.3}], 'components': ["
    "{'ref': 'R1', 'pattern': 'R'}, {'ref': 'R2', 'pattern': 'R'}, {'ref': 'J1', 'side': 'bottom'}, {'ref': 'X1'},"
    "{'ref': 'R3', 'pattern': 'S', 'placed': false}, {'ref': 'JP7', 'placed': false}],"
    "'pads': [{'ref': 'JP7'}, {'ref': 'R1'}, {'ref': 'R1'}, {'ref': 'R2', 'layer': 'F.Cu'}, {'ref': 'R2'}, {'ref': "
    "'J1'}, {'ref': 'R3'}, {'ref': 'J1', 'drill': 1, 'layer': '*.Cu'}, {'drill': 3}]}";
// The second 2-layer row has no rates, so the expected 13.6 shows that the first match is used. A
// 4-layer board takes the 6-layer row.
constexpr const char* kRows = "[{'layers': 6, 'setup': 90}, {'layers': 2, 'setup': 10, 'perM2': 100}, {'layers': 2}]";

// The text in more lands beside board and args, so it has to start with a comma unless it is
// empty.
Json estimate(std::string_view args, std::string_view more = "") {
  return run("estimate_cost", json(fill("{'board': {}, 'args': {}{}}", {kBoard, args, more})));
}

// A failed call gives its error text, so one table can hold prices and refusals alike.
std::string prices(std::string_view args, std::string_view record, std::string_view more = "") {
  const Json answer = estimate(args, fill(", 'prices': {}{}", {record, more}));
  return answer["success"].is_true() ? plain(answer["prices"]) : answer["error"].as_text();
}

TEST(estimate_cost, CountsWhatAQuoteNeeds) {
  const Json answer = estimate("{'quantities': ['5', 10.0]}");
  // R3 and JP7, which aren't placed, and X1, which has no pad, aren't counted as parts. R1 and R2
  // with two pads each and J1's undrilled pad make five SMD joints; J1's drilled pad makes it a
  // THT part. The holes are the via, that pad and the 3 mm one.
  EXPECT_EQ(plain(answer["board"]),
            "{widthMm:90.0,heightMm:40.0,areaMm2:3600.0,layers:2,thicknessMm:null,minTrackMm:null,minGapMm:null,"
            "minDrillMm:0.3,holes:3,vias:1,drilledPads:2,smdParts:2,thtParts:1,totalParts:3,smdJoints:5,thtJoints:1,"
            "uniqueParts:2,assemblySides:[bottom,top]}");
  EXPECT_EQ(plain(answer["quantities"]), "[5,10]");
  EXPECT_EQ(answer["notes"].size(), 2u);
  // Unusable entries are dropped, and the call fails when none is left.
  EXPECT_EQ(plain(estimate("{'quantities': [5, 0, 'x', 10]}")["quantities"]), "[5,10]");
  EXPECT_EQ(estimate("{'quantities': [0, 2.5]}")["errorCode"].as_text(), "bad_args");
}

TEST(estimate_cost, TakesEachValueForAPartOfItsOwn) {
  // Without a bill, 10k and 10K count as one part, next to 22k; with a bill, its three lines
  // count.
  const Json board = json(
      "{'components': [{'ref': 'R1', 'value': '10k', 'pattern': 'R'}, {'ref': 'R2', 'value': '10K', 'pattern': 'R'},"
      "{'ref': 'R3', 'value': '22k', 'pattern': 'R'}], 'pads': [{'ref': 'R1'}, {'ref': 'R2'}, {'ref': 'R3'}]}");
  EXPECT_EQ(run("estimate_cost", Json::object({{"board", board}}))["board"]["uniqueParts"], Json(2));
  const Json bill = json("{'lines': [{'designators': ['R1']}, {'designators': ['R2']}, {'designators': ['R3']}]}");
  EXPECT_EQ(run("estimate_cost", Json::object({{"board", board}, {"bill", bill}}))["board"]["uniqueParts"], Json(3))
      << "each has its own order number";
}

struct PriceCase {
  const char* name;
  const char* record;
  const char* more;
  const char* prices;  // of 10 boards: 0.036 m2, 2 layers
};

// The plain price is 10 setup plus 100 x 0.036 = 13.6. A stack of 2.0 mm differs from the standard
// 1.6 mm, so the factor makes it 13.6 x 1.5 = 20.4. The 90 x 40 mm board fits a 50 x 100 mm
// promotion when turned, and of the unsorted offers the smallest quantity that covers 10 boards
// counts: 5, not 9. Where the amount can't be read or the board is too large, the row's setup of 7
// applies.
const PriceCase kPrices[] = {
    {"setup and area", "{'pcb': {}, 'currency': 'EUR'}", "",
     "[{quantity:10,board:13.6,total:13.6,perBoard:1.36,currency:EUR}]"},
    {"more layers than the board has", "{'pcb': {}}", ", 'stack': {'copperLayers': 4}",
     "[{quantity:10,board:90.0,total:90.0,perBoard:9.0,currency:null}]"},
    {"thicker boards", "{'pcb': {}, 'thickness': {'standardMm': 1.6, 'factor': 1.5}}", ", 'stack': {'totalUm': 2000}",
     "[{quantity:10,board:20.4,total:20.4,perBoard:2.04,currency:null}]"},
    {"no thickness is known", "{'pcb': {}, 'thickness': {'standardMm': 1.6, 'factor': 1.5}}", "",
     "[{quantity:10,board:13.6,total:13.6,perBoard:1.36,currency:null}]"},
    {"a promotion for small boards, turned",
     "{'pcb': [{'layers': 2, 'promo': {'maxMm': [50, 100], 'prices': [[30, 9], [10, 5], [5, 2]]}}]}", "",
     "[{quantity:10,board:5.0,total:5.0,perBoard:0.5,currency:null}]"},
    {"numbers as texts",
     "{'pcb': [{'layers': '2', 'promo': {'maxMm': ['100', '50'], 'prices': [['5', '2'], ['10', '5']]}}]}", "",
     "[{quantity:10,board:5.0,total:5.0,perBoard:0.5,currency:null}]"},
    {"a promotion without a readable amount",
     "{'pcb': [{'layers': 2, 'setup': 7, 'promo': {'maxMm': [100, 50], 'prices': [[10, '$5']]}}]}", "",
     "[{quantity:10,board:7.0,total:7.0,perBoard:0.7,currency:null}]"},
    {"too large for the promotion",
     "{'pcb': [{'layers': 2, 'setup': 7, 'promo': {'maxMm': [50, 80], 'prices': [[10, 5]]}}]}", "",
     "[{quantity:10,board:7.0,total:7.0,perBoard:0.7,currency:null}]"},
    {"too many layers", "{'pcb': {}}", ", 'stack': {'copperLayers': 8}",
     "the price record has no row for 8 copper layers"},
    {"no prices in the record", "{}", "", "the price record has no pcb rows"},
    {"a slip in a rate's name", "{'pcb': [{'layers': 2, 'setUp': 8}]}", "",
     "setUp isn't known here. Did you mean setup?"},
};

TEST(estimate_cost, PricesBoards) {
  for (const PriceCase& c : kPrices) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(prices("{'quantities': [10]}", fill(c.record, {kRows}), c.more), c.prices);
  }
}

TEST(estimate_cost, PricesAssembly) {
  // Assembly is 2 sides x (8 + 2) = 20, 10 boards x 5 joints x 0.01 = 0.5, 10 x 1 x 0.1 = 1, and 3
  // for the one extended part: 24.5. The loading fee is charged once, not for each board.
  const std::string record = fill(
      "{'pcb': {}, 'excludes': ['tax', 7], 'assembly': {'setupPerSide': 8, 'stencilPerSide': 2, 'perSmdJoint': 0.01, "
      "'perThtJoint': 0.1, 'perExtendedPart': 3}}",
      {kRows});
  // Two sides, 5 and 1 joints for each board, one of two parts loaded anyway.
  EXPECT_EQ(prices("{'quantities': [10], 'assembly': true, 'basicParts': 1}", record),
            "[{quantity:10,board:13.6,assembly:24.5,total:38.1,perBoard:3.81,currency:null}]");
  // Without basicParts both unique parts count as extended. The 7 in excludes isn't text and is
  // dropped.
  const Json assumptions = estimate("{'assembly': true}", ", 'prices': " + record)["assumptions"];
  EXPECT_EQ(assumptions[1].as_text(),
            "Assembly: setup and stencil per assembled side (2 side(s)), per joint, and a loading fee per extended "
            "part (2 of 2 unique parts counted as extended; pass basicParts to count the basic ones).");
  EXPECT_EQ(assumptions[3].as_text(), "Not included: tax.");
  EXPECT_EQ(prices("{'assembly': true}", fill("{'pcb': {}}", {kRows})),
            "assembly was asked for, but the price record has no assembly rates");
}

TEST(estimate_cost, SaysWhatItAssumes) {
  const Json answer = estimate(
      "{}",
      ", 'stack': {'totalUm': 800}, 'prices': {'vendor': 'V', 'read': '2026-01-01', 'thickness': {'standardMm': 1.6, "
      "'factor': 2}, 'pcb': [{'layers': 2, 'setup': '8', 'perM2': 0.5, 'promo': {'maxMm': [100, 100], 'prices': [[5, "
      "2]]}}]}");
  EXPECT_EQ(plain(answer["assumptions"]),
            "[Board: 8 setup plus 0.5 per square metre of boards, from the 2-layer row.,"
            "Boards up to 100 x 100 mm take the promotional prices [[5,2]] where they cover the quantity.,"
            "A thickness other than 1.6 mm multiplies the board price by 2.]");
  EXPECT_EQ(plain(answer["source"]), "{name:V,url:null,read:2026-01-01}");

  const Json bare = run("estimate_cost", json("{'board': {}}"));
  EXPECT_EQ(bare["notes"][2].as_text(), "widthMm, heightMm: the board has no outline, so prices take it as 0 x 0 mm");
  EXPECT_EQ(estimate("{'quantities': [0]}")["errorCode"].as_text(), "bad_args");
}

}  // namespace
}  // namespace eda
