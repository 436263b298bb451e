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

  /// How copper poured into `patch` hangs on its net, all the way to one of the gaps.
  enum class Joint { none, by_pour, fixed };  // on another pour alone; on a pad, via or track
  Joint joint(const Box& patch, const std::vector<Box>& gaps) const;

 private:
  bool has_room(Point p) const;
  /// Whether copper spreads from those of the points that are on the net to one of the gaps.
  template <typename IsOnNet>
  bool spreads(const Box& patch, const std::vector<Box>& gaps, IsOnNet is_on_net) const;

  NameId layer_;
  CopperIndex own_, others_;
  CopperRaster own_pours_, poured_by_others_;
};

}  // namespace eda
