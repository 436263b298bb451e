// Where a net has copper that a via could join.
#pragma once

#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"

namespace eda {

class NetCopper {
 public:
  /// `pours` are the board's pours with their copper. One that was never poured counts as drawn, without its cutouts.
  NetCopper(const BoardModel& board, const Json::Array& pours, const NameSet& net);

  /// Whether a disc touches it. Always, for a net without any pour: nobody knows yet where that will be.
  bool reaches(Point center, double radius) const;
  bool has_pour() const { return has_pour_; }

 private:
  struct Area {
    Ring outline;
    std::vector<Ring> holes;
    Box bounds;
  };
  void add(Ring outline, std::vector<Ring> holes);

  std::vector<Area> areas_;
  std::vector<CopperShape> drawn_;  // its tracks
  bool has_pour_ = false;
};

}  // namespace eda
