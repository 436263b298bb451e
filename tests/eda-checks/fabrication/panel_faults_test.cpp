#include "eda-checks/fabrication/panel_faults.h"

#include "tests/eda-checks/input.h"

namespace eda {

TEST(panel_faults, AreSaidOnceForAllCopies) {
  const Json panel = json("{'copies': {'U1_2': 'U1'}, 'nets': {'P0.01_2': 'P0.01', 'GND_2': 'GND'}}");
  EXPECT_EQ(said_once(json("['U1.3', 'U1_2.3', 'J1']"), panel["copies"]), json("['U1.3', 'J1']"));
  EXPECT_EQ(said_once(json("['P0.01', 'P0.01_2', 'P0.02']"), panel["nets"]), json("['P0.01', 'P0.02']"));
}

TEST(panel_faults, AnErrorIsTheSameInAllCopiesAndApprovedWithIt) {
  // Two copies side by side, 12 mm apart, the first 5 mm from the panel's corner.
  const Json panel = json("{'firstShift': [5, 5], 'pitchMm': [12, 10]}");
  const auto errors = [](const char* rows) {
    const Json violations = json(rows);
    return Json::object({{"errors", violations.size()}, {"violations", violations}});
  };
  const char* two_copies =
      "[{'code': '1', 'layer': 'F.Cu', 'severity': 'error', 'at': [7, 8]},"
      " {'code': '1', 'layer': 'F.Cu', 'severity': 'error', 'at': [19, 8.001]}]";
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
    EXPECT_EQ(found["errors"], Json(c.left));
    EXPECT_EQ(found["violations"].size(), static_cast<std::size_t>(c.left));
  }
}

}  // namespace eda
