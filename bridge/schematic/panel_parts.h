// The parts of a panel: its board's, each as often as the board is copied.
#pragma once

#include "bridge/schematic/design_bill.h"

/// `panel` has the panel's own `parts`, and what it notes of its board.
DesignParts times_copies(DesignParts of_board, const Json& panel);
