/*
 * Checks how three kinds of measured board faults become messages for the user. Loosely written
 * JSON goes into rule_faults, connection_faults or feature_faults, and told() flattens the
 * returned list to one string, so severity, wording, order and number of faults are compared at
 * once. An empty string means that no fault may be reported.
 */
#include "eda-checks/fabrication/board_faults.h"

#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// "error: message | warning: message"
std::string told(const Json::Array& faults) {
  std::vector<std::string> texts;
  for (const Json& fault : faults) texts.push_back(fault["severity"].as_text() + ": " + fault["message"].as_text());
  return join(texts, " | ");
}

}  // namespace

TEST(rule_faults, AreCertainWhereTheFabCannotMakeTheGap) {
  // The violation itself says 'error' in each row, so a warning here is rule_faults' own verdict.
  // A gap of 0.1 mm is an error, while 0.126 mm or an unknown gap only warns. A gap of 0 is an
  // overlap whatever the rule is called, and its message leaves the distance out.
  const std::pair<const char*, const char*> cases[] = {
      {"'rule': 'Clearance', 'gapMm': 0.1", "error: Clearance: 1 error(s), at (1, 2), 0.1 mm apart"},
      {"'rule': 'Clearance', 'gapMm': 0.126", "warning: Clearance: 1 error(s), at (1, 2), 0.126 mm apart"},
      {"'rule': 'Clearance'", "warning: Clearance: 1 error(s), at (1, 2)"},
      {"'rule': 'Overlap'", "error: Overlap: 1 error(s), at (1, 2)"},
      {"'rule': 'Recouvrement', 'gapMm': 0", "error: Recouvrement: 1 error(s), at (1, 2)"},
      {"'rule': 'Overlap', 'approved': true", ""},
  };
  // Both sets of limits must give the same verdicts: 0.126 mm stays a warning even where
  // minClearance is 0.127.
  for (const char* limits : {"{'minClearance': 0.127}", "{'minTrack': 0.1}"})
    for (const auto& [violation, expected] : cases)
      EXPECT_EQ(told(rule_faults(json(fill("{'violations': [{'severity': 'error', 'at': [1, 2], {}}]}", {violation})),
                                 json(limits))),
                expected);
}

TEST(connection_faults, TellABoardWithoutNets) {
  // Two pads have an empty net. With nets A and B the board still counts as unconnected, so
  // sharing the empty net joins nothing.
  const char* kPads =
      "{'pads': [{'ref': 'R1', 'net': '{}'}, {'ref': 'R2', 'net': '{}'}, {'ref': 'R2', 'net': ''}, "
      "{'ref': 'R1', 'net': ''}]}";
  EXPECT_EQ(told(connection_faults(json(fill(kPads, {"A", "B"})))), "error: No net joins any two pads");
  EXPECT_EQ(told(connection_faults(json(fill(kPads, {"A", "A"})))), "");
  EXPECT_EQ(told(connection_faults(json("{'pads': [{'ref': '', 'net': ''}]}"))),
            "warning: Nothing is to be soldered on this board: no part has pads");
}

TEST(feature_faults, AreSaidOnceForAllCopiesOfAPanel) {
  const Json board =
      json("{'panel': {'pitchMm': [12, 10], 'copies': {'R1_2': 'R1', 'C1_2': 'C1'}, 'nets': {'GND_2': 'GND'}}}");
  // The second copy lies 12 mm to the right, so the hole at (14, 3) is the one at (2, 3) again and
  // is told once, under the original's name. R1 with C1_2 is a pair across two copies and keeps
  // its own names.
  const std::pair<const char*, const char*> cases[] = {
      {"'copperAtHoles': [{'hole': [2, 3], 'copper': 'R1.1'}, {'hole': [14, 3], 'copper': 'R1_2.1'}]",
       "error: The hole at (2, 3) is drilled through R1.1"},
      {"'copperAtMilling': [{'from': [2, 3], 'to': [4, 3], 'copper': 'a track of GND'},"
       " {'from': [14, 3], 'to': [16, 3], 'copper': 'a track of GND_2'}]",
       "error: The milling from (2, 3) to (4, 3) cuts through a track of GND"},
      {"'holesOffBoard': [{'hole': [2, 3]}, {'hole': [14, 3]}]",
       "error: The hole at (2, 3) lies beside the board or through its edge"},
      {"'poursAtEdge': [{'net': 'GND', 'layer': 'F.Cu'}, {'net': 'GND_2', 'layer': 'F.Cu'}]",
       "warning: The plane of GND on F.Cu reaches the board's edge, where the cutter tears it"},
      {"'leadsWithOpenVias': ['R1.2', 'R1_2.2']",
       "warning: Open vias draw the solder from R1.2: via-in-pad needs filled and capped vias (IPC-4761 type VII) from "
       "the fab"},
      {"'partsThatMeet': [['R1', 'C1'], ['R1_2', 'C1_2']]", "error: R1 and C1 have pads in one place"},
      {"'partsThatMeet': [['R1', 'C1_2']]", "error: R1 and C1_2 have pads in one place"},
  };
  for (const auto& [measured, expected] : cases)
    EXPECT_EQ(told(feature_faults(board, json(fill("{{}}", {measured})))), expected);
}

}  // namespace eda
