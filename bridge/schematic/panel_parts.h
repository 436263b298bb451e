// The parts of a design as its bill needs them. Those of a panel are its board's, each as often as the board is copied.
#pragma once

#include "core/base/json.h"

struct DesignLook;

struct DesignParts {
  Json schematic, board;
};
DesignParts parts_of(const DesignLook& look);
