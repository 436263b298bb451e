/*
 * Runs the "panelize" check on small boards and compares the plan it answers with: places of
 * copies, rails, holes, V-cuts or tabs, and the verdicts on the fab's rules. Most tests go through
 * the panelize() helper, which puts a fixed outline round the text they pass; those that need
 * another shape call run() themselves. Expected numbers are in panel coordinates, which begin at
 * the panel's lower-left corner, while pads, vias and nearest copper are in the board's own.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// A board of 40 x 30 mm whose lower-left corner is at (1, 2).
Json panelize(std::string_view args, std::string_view board = "'pads': []", std::string_view more = "") {
  return run("panelize", json(fill("{'board': {'outline': [[1, 2], [41, 2], [41, 32], [1, 32]], {}}, 'args': {}{}}",
                                   {board, args, more})));
}

// The verdict has three values: true, false, or null where the check could not tell. Rules are
// read by position, and what stands at a position depends on the separation.
std::string rule(const Json& answer, std::size_t i) {
  const Json& rule = answer["jlcpcb"]["rules"][i];
  return json_text(rule["ok"]) + " " + rule["detail"].as_text();
}

TEST(panelize, PlacesCopiesBetweenRails) {
  // A number may come as text or with a fraction of zero. The width is 5 + 40 + 2 + 40 + 5 = 92
  // with rails of 5 and a gap of 2, the height 5 + 30 + 5 = 40.
  const Json answer = panelize("{'rows': '1', 'cols': 2.0}");
  EXPECT_EQ(plain(answer["panelMm"]), "[92.0,40.0]");
  EXPECT_EQ(plain(answer["boardsAt"]), "[[5.0,5.0],[47.0,5.0]]");
  // This is what has to be added to the board's coordinates. Its corner is at (1, 2), so a copy
  // standing at (5, 5) is shifted by (4, 3).
  EXPECT_EQ(plain(answer["copyShift"]), "[[4.0,3.0],[46.0,3.0]]");
  // Holes stand in the middle of the rail, 2.5 of 5 mm, and fiducials 5 mm further along. The
  // upper right corner gets neither.
  EXPECT_EQ(plain(answer["toolingHoles"]),
            "[{x:2.5,y:2.5,drill:2.0},{x:89.5,y:2.5,drill:2.0},{x:2.5,y:37.5,drill:2.0}]");
  EXPECT_EQ(plain(answer["fiducials"]), "[{x:7.5,y:2.5},{x:84.5,y:2.5},{x:7.5,y:37.5}]");
  // Without a separation there is no verdict at all.
  EXPECT_TRUE(answer["jlcpcb"].is_null());
  // Turning the holes off takes the fiducials with them.
  EXPECT_TRUE(panelize("{'toolingHoles': false}")["fiducials"].empty());
  EXPECT_TRUE(panelize("{'railMm': 4.9}")["toolingHoles"].empty());
}

TEST(panelize, DrawsVCuts) {
  const Json answer = panelize("{'rows': 1, 'cols': 2, 'separation': 'vscore'}");
  // Cuts lie on the edges of the boards, which stand without a gap: 5, 5 + 40 = 45 and 45 + 40 =
  // 85. Each runs across the whole panel, rails included.
  EXPECT_EQ(plain(answer["separation"]), "{kind:vscore,cutsX:[5.0,45.0,85.0],cutsY:[5.0,35.0]}");
  EXPECT_EQ(answer["outlineLayer"]["lines"].size(), 5u);
  EXPECT_EQ(plain(answer["outlineLayer"]["lines"][1]), "{x1:45.0,y1:0.0,x2:45.0,y2:40.0,width:0.1}");
  const Json& texts = answer["outlineLayer"]["texts"];
  EXPECT_EQ(plain(texts[2]), "{text:V-CUT,x:45.4,y:3.7,size:1.0,rotation:0}");
  // The other labels begin 0.4 mm to the right of their cut. Here that would run past the 90 mm
  // panel, so the label begins 5.4 mm before the cut at 85.
  EXPECT_EQ(plain(texts[5]), "{text:V-CUT,x:79.6,y:35.3,size:1.0,rotation:0}") << "on the left of the last cut";
  EXPECT_EQ(plain(texts[7]), "{text:V-CUT,x:86.3,y:5.4,size:1.0,rotation:90}");

  // They run through the rails, where the fiducials are.
  for (const auto& [rail, x] : {std::pair("5", "7.5"), {"8.5", "10.0"}, {"10", "11.5"}, {"12", "13.5"}, {"14", "12.0"}})
    EXPECT_EQ(plain(panelize(fill("{'separation': 'vscore', 'railMm': {}}", {rail}))["fiducials"][0]["x"]), x) << rail;

  // Without rails the outer edges are the panel's own and need no cut, so one line is left between
  // the two copies. Its label stands above the 30 mm panel, as there is no rail to hold it.
  const Json bare = panelize("{'separation': 'vscore', 'railMm': 0}");
  EXPECT_EQ(plain(bare["separation"]), "{kind:vscore,cutsX:[40.0],cutsY:[]}");
  EXPECT_EQ(plain(bare["outlineLayer"]["texts"][1]), "{text:V-CUT,x:40.4,y:31.0,size:1.0,rotation:0}");
}

/// Along the slot between two copies without rails.
std::string tab_middles(const Json& answer) {
  Json middles = Json::array();
  for (std::size_t i = 2; i < answer["holes"].size() / 2; i += 5) middles.push_back(answer["holes"][i]["y"]);
  return plain(middles);
}

TEST(panelize, PutsTabsOnlyWhereTheyHold) {
  struct Case {
    const char *name, *outline;
    const char* tab_middles;
    const char* ok;
  };
  // A side of 30 mm would have its tabs' middles at 7.5 and 22.5. A tab is 5 mm long and needs
  // straight edge on both sides of the slot. The notch from 6 to 12 pushes the first down to 3.5,
  // covering 1 to 6. With the neighbour's edge there only from 0 to 8 and 28 to 30, a single tab
  // fits, at 5.5, and the verdict is null.
  const Case cases[] = {
      {"too small for a tab", "[0, 0], [5, 0], [5, 5], [0, 5]", "[]", "false"},
      {"a notch on the right", "[0, 0], [20, 0], [20, 6], [15, 6], [15, 12], [20, 12], [20, 30], [0, 30]", "[3.5,22.5]",
       "true"},
      {"the neighbour's notch", "[0, 0], [20, 0], [20, 30], [0, 30], [0, 28], [5, 28], [5, 8], [0, 8]", "[5.5]",
       "null"},
      {"a point on the right", "[0, 0], [20, 15], [0, 30]", "[]", "false"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const Json answer = run(
        "panelize", json(fill("{'board': {'outline': [{}], 'pads': []}, 'args': {'separation': 'tabs', 'railMm': 0}}",
                              {c.outline})));
    EXPECT_EQ(tab_middles(answer), c.tab_middles);
    EXPECT_TRUE(rule(answer, 2).starts_with(c.ok)) << rule(answer, 2);
    // Only a panel with no tab at all is said not to fit; the null verdict for a single tab does
    // not count against it.
    EXPECT_EQ(answer["jlcpcb"]["fits"].is_false(), answer["holes"].empty());
  }
}

TEST(panelize, KeepsTabsOutOfPadsWhereThereIsRoom) {
  struct Case {
    const char *name, *pad, *tab_middles;
  };
  // The board begins at y = 2, so a pad at y = 9 covers 6.5 to 7.5 along the slot, inside the
  // first tab's 5 to 10. At the edge of either copy it moves the tab to 10, covering 7.5 to 12.5.
  // The pad further in is not in the way, and the 24 mm pad leaves only 3 mm at each end, so the
  // tabs keep their usual places.
  for (const Case& c : {
           Case{"inside", "'x': 39, 'y': 9, 'sizeX': 1, 'sizeY': 1", "[7.5,22.5]"},
           {"on the right", "'x': 40.5, 'y': 9, 'sizeX': 1, 'sizeY': 1", "[10.0,22.5]"},
           {"of the neighbour", "'x': 1.5, 'y': 9, 'sizeX': 1, 'sizeY': 1", "[10.0,22.5]"},
           {"all along", "'x': 40.5, 'y': 17, 'sizeX': 1, 'sizeY': 24", "[7.5,22.5]"},
       }) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(tab_middles(panelize("{'separation': 'tabs', 'railMm': 0}", fill("'pads': [{{}}]", {c.pad}))),
              c.tab_middles);
  }
}

TEST(panelize, RoutesSlotsWithTabs) {
  // Two copies without rails share one slot; each side of 30 mm has two tabs.
  const Json answer = panelize("{'separation': 'tabs', 'railMm': 0}");
  // Tabs are counted for each side of the slot, so the two bridges make four.
  EXPECT_EQ(answer["separation"]["tabs"], Json(4));
  const Json& lines = answer["outlineLayer"]["lines"];
  // Each side has three pieces between and beside its tabs, and four short lines close the slot at
  // the tabs: 3 + 4 + 3.
  ASSERT_EQ(lines.size(), 10u);
  EXPECT_EQ(plain(lines[0]), "{x1:40.0,y1:0.0,x2:40.0,y2:5.0,width:0.1}");
  EXPECT_EQ(plain(lines[3]), "{x1:40.0,y1:5.0,x2:42.0,y2:5.0,width:0.1}") << "closes the slot at a tab";
  EXPECT_EQ(plain(lines[7]), "{x1:42.0,y1:0.0,x2:42.0,y2:5.0,width:0.1}");
  ASSERT_EQ(answer["holes"].size(), 20u);
  // The holes lie in the tab, 0.1 mm off the board's edge, 1 mm from one to the next: 5.5, 6.5 and
  // 7.5 up to the middle.
  EXPECT_EQ(plain(answer["holes"][0]), "{x:40.1,y:5.5,drill:0.6,plated:false}");
  EXPECT_EQ(plain(answer["holes"][10]), "{x:41.9,y:5.5,drill:0.6,plated:false}");

  const Json railed = panelize("{'separation': 'tabs', 'cols': 1}");
  // The slot goes all round: 5 + 2 + 40 + 2 + 5 = 54 and 5 + 2 + 30 + 2 + 5 = 44.
  EXPECT_EQ(plain(railed["panelMm"]), "[54.0,44.0]") << "the rails stand one gap away";
  EXPECT_EQ(plain(railed["boardsAt"]), "[[7.0,7.0]]");
  // For each side 3 pieces, 4 ends of tabs and 3 pieces of the rail.
  EXPECT_EQ(railed["outlineLayer"]["lines"].size(), 40u);
  // The rail's line begins at its inner corner, x = 5, and stops where the first tab does: 7 + 10
  // - 2.5 = 14.5.
  EXPECT_EQ(plain(railed["outlineLayer"]["lines"][28]), "{x1:5.0,y1:5.0,x2:14.5,y2:5.0,width:0.1}");
}

TEST(panelize, LeavesCornersToTheCopiesOwnOutline) {
  // It closes the slots there; a line round the square corner would cross its end.
  const Json answer = run("panelize", json("{'board': {'outline': [[0, 0], [20, 0], [20, 26], [16, 30], [0, 30]], "
                                           "'pads': []}, 'args': {'separation': 'tabs', 'cols': 1}}"));
  std::string top;
  // The copy stands at (7, 7), so its upper edge is at y = 37. That edge is straight from x = 7 to
  // 23. The second tab has to end there and covers 18 to 23; no piece may follow up to the square
  // corner at 27.
  for (const Json& line : answer["outlineLayer"]["lines"].items())
    if (line["y1"] == Json(37.0) && line["y2"] == Json(37.0)) top += plain(line["x1"]) + ".." + plain(line["x2"]) + " ";
  EXPECT_EQ(top, "7.0..9.5 14.5..18.0 ") << "behind the second tab the corner begins";
}

TEST(panelize, HoldsThePlanAgainstTheFabsRules) {
  // The via's middle is 0.7 mm from the left edge at x = 1; less its radius of 0.25 that leaves
  // 0.45 mm. The same via passes with V-cuts and fails with tabs below.
  const char* const copper = "'vias': [{'net': 'A', 'size': 0.5, 'position': {'x': 1.7, 'y': 9}}]";
  const Json good = panelize("{'rows': 2, 'cols': 2, 'separation': 'vscore'}", copper, ", 'stack': {'totalUm': 800}");
  // A side of just 70 mm is enough.
  EXPECT_EQ(rule(good, 0), "true 90 x 70 mm");
  EXPECT_EQ(rule(good, 1), "true 0.8 mm (V-cut is not offered on 0.4 mm boards)");
  EXPECT_EQ(rule(good, 2),
            "true nearest copper 0.45 mm from the board edge: passes, under the 1.0 mm JLCPCB recommends");
  EXPECT_EQ(rule(good, 3), "true 3 vertical, 3 horizontal");
  EXPECT_EQ(rule(good, 4), "true closest pair 5 mm apart");
  EXPECT_EQ(rule(good, 5), "true 5 mm, 5 mm needed");
  EXPECT_TRUE(good["jlcpcb"]["fits"].is_true());
  EXPECT_EQ(plain(good["nearestCopperToEdge"]), "{via:A,at:[1.7,9.0],mm:0.45}");

  // This board has no stack-up and no copper, so those two rules must say null and not pass or
  // fail.
  const Json poor =
      panelize("{'separation': 'vscore', 'railMm': 1}", "'outlineEdges': [{'kind': 'arc', 'center': [9, 9]}]");
  EXPECT_EQ(rule(poor, 0),
            "false 82 x 32 mm: add rows or columns, or widen the rails (railMm), to reach 70 mm each way");
  EXPECT_EQ(rule(panelize("{'separation': 'vscore', 'cols': 15}"), 0),
            "false 610 x 40 mm: too large, take fewer rows or columns");
  EXPECT_EQ(rule(poor, 1), "null the stack-up's thickness could not be read");
  EXPECT_EQ(rule(poor, 2), "null no copper on the board");
  EXPECT_EQ(rule(poor, 4), "false closest pair 1 mm apart");
  EXPECT_EQ(rule(poor, 5), "false 1 mm, 3 mm needed");
  EXPECT_TRUE(rule(poor, 6).starts_with("false the outline has arcs"));
  const Json slanted = run("panelize", json("{'board': {'outline': [[0, 0], [40, 0], [30, 30], [0, 30]], 'pads': []}, "
                                            "'args': {'separation': 'vscore'}}"));
  EXPECT_TRUE(rule(slanted, 6).starts_with("false the outline has slanted edges"));
  EXPECT_TRUE(poor["jlcpcb"]["fits"].is_false());

  const Json tabs = panelize("{'separation': 'tabs', 'cols': 6}", copper);
  // With tabs the rules stand in another order, and this one is about length: 6 * 40 + 5 * 2
  // between the copies + 2 * 2 + 2 * 5 for the rails = 264.
  EXPECT_EQ(rule(tabs, 4), "false 264 mm");
  EXPECT_EQ(rule(tabs, 5),
            "false nearest copper 0.45 mm from the board edge (mouse bites leave about 0.5 mm of rough edge)");
}

TEST(panelize, MeasuresPadsByTheirShape) {
  const auto nearest = [](std::string_view place) {
    const std::string pad = fill("'pads': [{'ref': 'J1', 'name': '9', 'sizeX': 1.9, 'sizeY': 0.8, {}}]", {place});
    return plain(panelize("{}", pad.c_str())["nearestCopperToEdge"]);
  };
  // Half the height counts here: 2.9 - 2 - 0.4 = 0.5. Turned by 90 degrees it is half the length:
  // 3.2 - 2 - 0.95 = 0.25. Past the edge the longer half is taken whatever the rotation, hence
  // -0.95.
  EXPECT_EQ(nearest("'x': 20, 'y': 2.9"), "{pad:J1.9,at:[20.0,2.9],mm:0.5}") << "it lies along the edge";
  EXPECT_EQ(nearest("'x': 20, 'y': 3.2, 'rotation': 90"), "{pad:J1.9,at:[20.0,3.2],mm:0.25}");
  EXPECT_EQ(nearest("'x': 20, 'y': 2"), "{pad:J1.9,at:[20.0,2.0],mm:-0.95}") << "beyond the edge it is an estimate";
}

TEST(panelize, MeasuresPouredCopperWhereItIs) {
  // Drawn along the edge, as pours are; the copper keeps its distance.
  const char* const drawn = "'polygons': [{'net': 'GND', 'layer': 'F.Cu', 'points': [[1, 2], [41, 2], [41, 32]]}]";
  EXPECT_EQ(plain(panelize("{}", drawn)["nearestCopperToEdge"]), "{pour:GND,layer:F.Cu,at:[1.0,2.0],mm:0.0}");
  const char* const poured =
      ", 'pours': [{'net': 'GND', 'layer': 'F.Cu', 'filled': true, 'fills': [{'outline': [[1.5, 2.75], [40, 30]]}]}]";
  // Once the fills are known they count instead of the drawn polygon. The point is 0.5 mm from the
  // left edge and 0.75 mm from the lower one, and the smaller distance is told.
  EXPECT_EQ(plain(panelize("{}", drawn, poured)["nearestCopperToEdge"]), "{pour:GND,layer:F.Cu,at:[1.5,2.75],mm:0.5}");
}

TEST(panelize, WarnsOfCopperBeyondTheBoard) {
  std::string vias;
  for (int i = 0; i < 11; ++i) vias += "{'net': 'A', 'position': {'x': 50, 'y': 5}},";
  vias.pop_back();
  const Json warning = panelize("{}", fill("'vias': [{}]", {vias}))["warnings"][0];
  // The list stops at ten, though eleven vias lie outside.
  EXPECT_EQ(warning["copperOutsideOutline"].size(), 10u);
  EXPECT_EQ(plain(warning["copperOutsideOutline"][0]), "{via:A,at:[50.0,5.0]}");
}

struct RefusedCase {
  const char* args;
  const char* error;
};

// The third case would wrap round in 64 bits: (2^62 + 1) * 4 comes out as 4, so a limit on the
// product alone would let it through.
const RefusedCase kRefused[] = {
    {"{'rows': 'two'}", "rows must be a whole number of 0 or more, not \"two\""},
    {"{'rows': 20, 'cols': 21}", "rows and cols are 1 or more, at most 400 boards"},
    {"{'rows': 4611686018427387905, 'cols': 4}", "rows and cols are 1 or more, at most 400 boards"},
    {"{'separation': 'VSCORE'}", "separation is none, vscore (V-cut lines, boards edge to edge) or tabs (mouse bites)"},
    {"{'separation': 'vscore', 'gapMm': 0.5}", "V-score boards sit edge to edge: leave gapMm out or pass 0"},
    {"{'railMm': -1}", "gapMm and railMm are 0 or more"},
    {"{'separation': 'tabs', 'gapMm': 1.19}", "mouse bites need a gap of 1.2 mm or more (JLCPCB: 1.6 or 2.0 typical)"},
};

TEST(panelize, RefusesWhatCannotBeMade) {
  for (const RefusedCase& c : kRefused) EXPECT_EQ(panelize(c.args)["error"].as_text(), c.error);
  EXPECT_EQ(run("panelize", json("{'board': {}}"))["errorCode"].as_text(), "no_outline");
  // An open edge is not refused; the plan comes with a warning.
  EXPECT_EQ(panelize("{}", "'outlineClosed': false, 'outlineProblem': 'it ends at (0, 1)'")["warnings"][0].as_text(),
            "the board's edge is open: it ends at (0, 1)");
}

TEST(panelize, RefusesTabsThatTheCopiesOwnOutlineCutsOff) {
  struct Case {
    const char *name, *drawn;
    bool refused;
  };
  // Refused are lines on the board's edge that would be repeated with each copy and cut through
  // its tabs. A single milled side or a window inside the board is not taken for the outline.
  for (const Case& c : {
           Case{"a mechanical layer",
                "'tracks': [{'layer': 'L57', 'start': {'x': 1, 'y': 2}, 'end': {'x': 41, 'y': 2}}]", true},
           {"the milling layer", "'milledLines': [{'points': [[1, 2], [41, 2], [41, 32], [1, 32], [1, 2]]}]", true},
           {"a milled side", "'milledLines': [{'points': [[1, 2], [41, 2]], 'width': 1}]", false},
           {"a milled window", "'milledLines': [{'points': [[9, 9], [19, 9], [19, 19], [9, 19], [9, 9]]}]", false},
       }) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(panelize("{'separation': 'tabs'}", c.drawn)["errorCode"] == Json("outline_on_mechanical_layer"),
              c.refused);
    // V-cuts leave no tabs to lose, so the same boards are accepted.
    EXPECT_TRUE(panelize("{'separation': 'vscore'}", c.drawn)["success"].is_true());
  }
}

}  // namespace
}  // namespace eda
