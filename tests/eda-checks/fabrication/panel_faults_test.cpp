/*
 * Checks how what is found on a panel of repeated boards is led back to the single board. Panels
 * and boards are written as text, parsed by json() and handed to said_once, errors_of_copies and
 * copy_faults. The panel's maps from copied to original names, its first shift and its pitch tie a
 * copy to the board. The later tests walk tables of cases, each with one thing changed against a
 * fixed setup.
 */
#include "eda-checks/fabrication/panel_faults.h"

#include "tests/eda-checks/input.h"

namespace eda {

TEST(panel_faults, AreSaidOnceForAllCopies) {
  const Json panel = json("{'copies': {'U1_2': 'U1'}, 'nets': {'P0.01_2': 'P0.01', 'GND_2': 'GND'}}");
  EXPECT_EQ(said_once(json("['U1.3', 'U1_2.3', 'J1']"), panel["copies"]), json("['U1.3', 'J1']"));
  // Net names can hold dots themselves, so P0.01_2 has to be found whole, while U1_2.3 above is
  // found by the part before its dot. P0.02 is not in the map and stays.
  EXPECT_EQ(said_once(json("['P0.01', 'P0.01_2', 'P0.02']"), panel["nets"]), json("['P0.01', 'P0.02']"));
}

TEST(panel_faults, AnErrorIsTheSameInAllCopiesAndApprovedWithIt) {
  // Two copies side by side, 12 mm apart, the first 5 mm from the panel's corner.
  const Json panel = json("{'firstShift': [5, 5], 'pitchMm': [12, 10]}");
  const auto errors = [](const char* rows) {
    const Json violations = json(rows);
    return Json::object({{"errors", violations.size()}, {"violations", violations}});
  };
  // Without the first shift the first error lies at [7 - 5, 8 - 5] = [2, 3] on the board. The
  // second also loses one pitch: [19 - 5 - 12, 8.001 - 5] = [2, 3.001]. The odd thousandth must
  // not make it another place.
  const char* two_copies =
      "[{'code': '1', 'layer': 'F.Cu', 'severity': 'error', 'at': [7, 8]},"
      " {'code': '1', 'layer': 'F.Cu', 'severity': 'error', 'at': [19, 8.001]}]";
  // The board's own report is in board coordinates. The two copied errors fold into one, so 1 is
  // left, or 0 where the board has approved an error of the same code, layer and place.
  struct Case {
    const char *name, *on_board;
    int left;
  };
  for (const Case& c :
       std::vector<Case>{{"not approved", "[{'code': '1', 'layer': 'F.Cu', 'at': [2, 3], 'approved': false}]", 1},
                         {"approved", "[{'code': '1', 'layer': 'F.Cu', 'at': [2, 3], 'approved': true}]", 0},
                         {"another rule's", "[{'code': '2', 'layer': 'F.Cu', 'at': [2, 3], 'approved': true}]", 1},
                         {"on another side", "[{'code': '1', 'layer': 'B.Cu', 'at': [2, 3], 'approved': true}]", 1},
                         {"another place's", "[{'code': '1', 'layer': 'F.Cu', 'at': [2, 4], 'approved': true}]", 1}}) {
    SCOPED_TRACE(c.name);
    const Json found = errors_of_copies(errors(two_copies), panel, errors(c.on_board));
    // The count is a field of its own beside the list, so both have to shrink together.
    EXPECT_EQ(found["errors"], Json(c.left));
    EXPECT_EQ(found["violations"].size(), static_cast<std::size_t>(c.left));
  }
}

TEST(panel_faults, ThePanelsCopiesAreItsBoards) {
  // The unchanged panel already differs from the board in ways that must not count: FID and the
  // track without a net belong to no copy, one arc ends at 360 instead of 0 degrees, and the pours
  // come in another order.
  const Json board = json(
      "{'components': [{'ref': 'R1', 'x': 2, 'y': 3, 'rotation': 90}],"
      " 'tracks': [{'net': 'SIG', 'layer': 'F.Cu', 'width': 0.2, 'start': {'x': 2, 'y': 3}, 'end': {'x': 4, 'y': 3}}],"
      " 'arcs': [{'net': 'SIG', 'center': {'x': 4, 'y': 4}, 'radius': 1, 'startAngle': 270, 'endAngle': 0}],"
      " 'vias': [{'net': 'SIG', 'size': 0.6, 'drill': 0.3, 'position': {'x': 4, 'y': 3}}],"
      " 'polygons': [{'net': 'SIG', 'layer': 'F.Cu', 'kind': 'pour'}]}");
  // Two copies side by side. In the second one names end in a 2.
  const std::string panel =
      "{'panel': {'rows': 1, 'cols': 2, 'firstShift': [5, 5], 'pitchMm': [12, 10], 'copies': {'R2': 'R1'},"
      "  'nets': {'SIG2': 'SIG'}},"
      " 'components': [{'ref': 'R1', 'x': 7, 'y': 8, 'rotation': 90}, {'ref': 'R2', 'x': 19, 'y': 8, 'rotation': 90},"
      "  {'ref': 'FID', 'x': 1, 'y': 1}],"
      " 'tracks': [{'net': 'SIG', 'layer': 'F.Cu', 'width': 0.2, 'start': {'x': 7, 'y': 8}, 'end': {'x': 9, 'y': 8}},"
      "  {'net': 'SIG2', 'layer': 'F.Cu', 'width': 0.2, 'start': {'x': 19, 'y': 8}, 'end': {'x': 21, 'y': 8}},"
      "  {'net': '', 'layer': 'F.Cu', 'width': 1, 'start': {'x': 1, 'y': 1}, 'end': {'x': 1, 'y': 1}}],"
      " 'arcs': [{'net': 'SIG', 'center': {'x': 9, 'y': 9}, 'radius': 1, 'startAngle': 270, 'endAngle': 360},"
      "  {'net': 'SIG2', 'center': {'x': 21, 'y': 9}, 'radius': 1, 'startAngle': 270, 'endAngle': 0}],"
      " 'vias': [{'net': 'SIG', 'size': 0.6, 'drill': 0.3, 'position': {'x': 9, 'y': 8}},"
      "  {'net': 'SIG2', 'size': 0.6, 'drill': 0.3, 'position': {'x': 21, 'y': 8}}],"
      " 'polygons': [{'net': 'SIG2', 'layer': 'F.Cu', 'kind': 'pour'}, {'net': 'SIG', 'layer': 'F.Cu', 'kind': "
      "'pour'}]}";
  // In the panel's text "here" gives way to "instead". A null severity means that no fault may be
  // found; "of" is the name on the board with which the message has to end.
  struct Case {
    const char *name, *here, *instead, *severity, *of;
  };
  // Errors are the cases where one copy lost or changed something and the other still agrees with
  // the board. Warnings are those where both copies changed alike, or where something was added.
  for (const Case& c :
       {Case{"as it was made", "", "", nullptr, ""},
        {"a part less", "{'ref': 'R2', 'x': 19, 'y': 8, 'rotation': 90},", "", "error", "R1"},
        {"a part moved", "'ref': 'R1', 'x': 7", "'ref': 'R1', 'x': 7.5", "error", "R1"},
        {"a part turned", "'y': 8, 'rotation': 90}, {'ref': 'R2'", "'y': 8, 'rotation': 0}, {'ref': 'R2'", "error",
         "R1"},
        {"a wider track", "'width': 0.2, 'start': {'x': 19", "'width': 0.8, 'start': {'x': 19", "error", "SIG"},
        {"a wider arc", "'x': 21, 'y': 9}, 'radius': 1", "'x': 21, 'y': 9}, 'radius': 2", "error", "SIG"},
        {"a longer arc", "'endAngle': 360", "'endAngle': 90", "error", "SIG"},
        {"a smaller hole", "'drill': 0.3, 'position': {'x': 9", "'drill': 0.2, 'position': {'x': 9", "error", "SIG"},
        {"a pour less", "{'net': 'SIG2', 'layer': 'F.Cu', 'kind': 'pour'}, ", "", "error", "SIG"},
        {"a part turned in all copies", "'rotation': 90}", "'rotation': 0}", "warning", "R1"},
        {"wider tracks in all copies", "'width': 0.2", "'width': 0.8", "warning", "SIG"},
        {"one more via", "'vias': [",
         "'vias': [{'net': 'SIG', 'size': 0.6, 'drill': 0.3, 'position': {'x': 11, 'y': 8}}, ", "warning", "SIG"}}) {
    SCOPED_TRACE(c.name);
    // Every match is replaced, so the search text decides how many copies change: 'rotation': 90}
    // fits R1 and R2, but with the start of R2 behind it, it fits R1 alone.
    const std::string changed = c.severity ? replace_all(panel, c.here, c.instead) : panel;
    // A search text that matches nothing would leave the panel as it was, and the case would test
    // nothing.
    ASSERT_EQ(c.severity != nullptr, changed != panel);
    const Json::Array faults = copy_faults(json(changed), board);
    // One change gives one fault, even when it is in both copies. The test has to stop here on
    // another count, since faults[0] is read below.
    ASSERT_EQ(faults.size(), c.severity ? 1u : 0u);
    if (!c.severity) continue;
    EXPECT_EQ(faults[0]["severity"], Json(c.severity));
    // A fault in the second copy goes by the board's name too: the missing R2 is told as R1, the
    // wider SIG2 track as SIG.
    EXPECT_TRUE(faults[0]["message"].as_text().ends_with(c.of)) << faults[0];
  }
}

}  // namespace eda
