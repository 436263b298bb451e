// Whether a pour that is planned would hang on its net, or lie there loose.
#pragma once

#include <string>
#include <vector>

#include "eda-checks/base/copper.h"
#include "eda-checks/copper/copper_raster.h"

namespace eda {

/// What a pour keeps from other nets: as much as any pour of the board asks for.
Clearances pour_clearances(const CheckInput& input, const BoardModel& board);

class PatchCopper {
 public:
  PatchCopper(const CheckInput& input, const BoardModel& board, const std::string& net, const std::string& layer);

  /// Whether copper poured into `patch` hangs on a pad, via or track of its net all the way to one of the gaps.
  /// Another pour isn't enough: who pours may look only at what is fixed.
  bool joins(const Box& patch, const std::vector<Box>& gaps) const;

 private:
  bool has_room(Point p) const;

  NameId layer_;
  CopperIndex own_, others_;
  CopperRaster poured_by_others_;
};

}  // namespace eda
