// The parts of a panel: its board's, each as often as the board is copied.
#pragma once

#include "bridge/schematic/design_bill.h"

/// `panel` is what "board_bom" answered for it, and stays what the answers tell of.
DesignParts times_copies(DesignParts of_board, const Json& panel);
