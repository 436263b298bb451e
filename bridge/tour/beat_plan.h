// The eight beats of the guided tour, in the order in which they are played.
#pragma once

#include <array>
#include <cstddef>
#include <string_view>

struct PlannedBeat {
  std::string_view key;
  std::string_view title;
  int seconds;
};

inline constexpr std::array<PlannedBeat, 8> kTourBeats = {{
    {"library", "Open the sample library", 30},
    {"symbol", "Symbol: the full pinout", 14},
    {"footprint", "Footprint: pads and layers", 14},
    {"chip", "3D chip: minted and bound", 170},
    {"schematic", "A real board: the schematic", 90},
    {"board2d", "The board in 2D", 24},
    {"board3d", "The board in 3D", 40},
    {"aps", "Cloud search over your hub", 8},
}};

/// How long the first `count` beats are expected to take.
constexpr int planned_seconds(std::size_t count = kTourBeats.size()) {
  int seconds = 0;
  for (std::size_t i = 0; i < count; ++i) seconds += kTourBeats[i].seconds;
  return seconds;
}
