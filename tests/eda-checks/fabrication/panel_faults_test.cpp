#include "eda-checks/fabrication/panel_faults.h"

#include "tests/eda-checks/input.h"

namespace eda {

TEST(panel_faults, AreSaidOnceForAllCopies) {
  const Json panel = json("{'copies': {'U1_2': 'U1'}, 'nets': {'P0.01_2': 'P0.01', 'GND_2': 'GND'}}");
  EXPECT_EQ(said_once(json("['U1.3', 'U1_2.3', 'J1']"), panel["copies"]), json("['U1.3', 'J1']"));
  EXPECT_EQ(said_once(json("['P0.01', 'P0.01_2', 'P0.02']"), panel["nets"]), json("['P0.01', 'P0.02']"));

  const Json drc = first_copys_errors(
      json("{'errors': 3, 'violations': [{'severity': 'error', 'objects': ['pad U1.3', 'a wire of GND']},"
           "{'severity': 'error', 'objects': ['pad U1_2.3', 'a wire of GND_2']},"
           "{'severity': 'error', 'objects': ['a wire of GND', 'a wire of P0.01_2']}]}"),
      panel);
  EXPECT_EQ(drc["violations"].size(), 2u) << "one lies between two copies";
  EXPECT_EQ(drc["errors"], Json(2));
}

}  // namespace eda
