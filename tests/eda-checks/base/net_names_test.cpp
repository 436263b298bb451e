/*
 * Puts the same net names to four tests for ground and supply and records where their answers
 * part. They can't be swapped for one another: GND2 and /GND are ground to is_ground_name but not
 * to is_ground_net, and PWR_EN is a supply to is_supply_name but not to is_power_net.
 */
#include "eda-checks/base/net_names.h"

#include <gtest/gtest.h>

namespace eda {
namespace {

struct NetCase {
  const char* net;
  // Expected answers in the order in which the test asks. 0V is the one name in the table that
  // passes all four, so ground and power don't exclude each other.
  bool ground_net, ground_name, power_net, supply_name;
};

// The four tests look alike; this is where they differ.
const NetCase kNets[] = {
    {"GND", true, true, false, false},       {"gnd", true, true, false, false},
    {"0V", true, true, true, true},          {"GNDA", true, true, false, false},
    {"GND_ISO", true, true, false, false},   {"MOTOR_GND", true, true, false, false},
    {"GND2", false, true, false, false},     {"DGND_1", false, true, false, false},
    {"/GND", false, true, false, false},     {"PWR/GND", false, true, false, true},
    {"VSSA", false, true, false, true},      {"CORE_VSS", false, true, false, false},
    {"0V5", false, false, true, true},       {"+3V3", false, false, true, true},
    {"+", false, false, true, true},         {"-5V", false, false, true, true},
    {"vdd_core", false, false, true, true},  {"SHEET1/VCC", false, false, true, true},
    {"3V3", false, false, true, true},       {"VV5V", false, false, true, true},
    {"-VEE", false, false, false, false},    {"3.3V", false, false, true, true},
    {"P3V3", false, false, true, true},      {"PWR_EN", false, false, false, true},
    {"SHEET1/", false, false, false, false}, {"CLK", false, false, false, false},
    {"", false, false, false, false},
};

TEST(net_names, EachTestHasItsOwnIdeaOfGroundAndSupply) {
  for (const NetCase& c : kNets) {
    SCOPED_TRACE(c.net);
    EXPECT_EQ(is_ground_net(c.net), c.ground_net);
    EXPECT_EQ(is_ground_name(c.net), c.ground_name);
    EXPECT_EQ(is_power_net(c.net), c.power_net);
    // With a count of 1 the name has to decide, since CLK fails here; from 2 on the capacitors are
    // enough, as the last check shows.
    EXPECT_EQ(is_supply_name(c.net, 1), c.supply_name);
  }
  EXPECT_TRUE(is_supply_name("CLK", 2)) << "two decoupling capacitors make any net a supply";
}

}  // namespace
}  // namespace eda
