#include "eda-checks/base/airlines.h"

#include "tests/eda-checks/input.h"

namespace eda {

TEST(spanning_tree_length, JoinsAllPointsTheShortWay) {
  EXPECT_EQ(spanning_tree_length({}), 0);
  EXPECT_EQ(spanning_tree_length({{1, 1}}), 0);
  EXPECT_DOUBLE_EQ(spanning_tree_length({{0, 0}, {10, 0}, {3, 0}, {3, 4}}), 3 + 7 + 4);
}

// R1 lies between two parts, the wrong way round.
TEST(turn_airline_length, CountsFarPadsOfCrowdedNetsOnce) {
  const Json json_board = json(
      "{'pads': [{'ref': 'R1', 'x': 1, 'net': 'A'}, {'ref': 'R1', 'x': -1, 'net': 'B'},"
      " {'ref': 'U1', 'x': -5, 'net': 'A'}, {'ref': 'U2', 'x': 5, 'net': 'B'}, {'ref': 'U3', 'x': 15, 'net': 'B'}]}");
  const BoardModel board = read_board(json_board);
  const auto by_net = pads_by_net(board);
  const std::vector<const Pad*> pads{&board.pads[0], &board.pads[1]};
  const auto length = [&](double degrees, std::size_t plane_net_pads) {
    return turn_airline_length(by_net, pads, {0, 0}, plane_net_pads, degrees);
  };
  EXPECT_DOUBLE_EQ(length(0, 12), 6 + 6 + 10);
  EXPECT_DOUBLE_EQ(length(180, 12), 4 + 4 + 10);
  EXPECT_DOUBLE_EQ(length(180, 3), 4 + 4 + 10) << "two other pads are fewer than three";
  EXPECT_DOUBLE_EQ(length(180, 2), 4 + 4) << "only the nearest";
}

}  // namespace eda
