// Pours of other nets, as one route sees them. They are no obstacles: a route may
// run through them unless the caller wants to keep out.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "eda-checks/base/board_model.h"

namespace eda {

struct RoutePour {
  NameId net, layer;
  CopperShape shape;
  Box box;
  bool avoided;
  bool exempt;  // it holds an end pad of the route, which could not be left otherwise

  bool blocks() const { return avoided && !exempt; }
};

/// The nets whose pours the caller wants kept out of.
class AvoidPours {
 public:
  AvoidPours() = default;  // none
  /// true: all; a list: these nets, or all when it names none; anything else: none.
  explicit AvoidPours(const Json& args);

  bool none() const { return !all_ && nets_.empty(); }
  bool pour_is_avoided(const std::string& net) const;

 private:
  bool all_ = false;
  std::vector<std::string> nets_;  // in lower case
};

class RoutePours {
 public:
  /// `route_net` is the net of the route, between the pads `ends`.
  RoutePours(const BoardModel& board, const NameSet& route_net, const std::array<const Pad*, 2>& ends,
             const AvoidPours& avoid);

  /// The numbers of the pours that a track a-b of this width runs through, ascending.
  std::vector<int> pours_crossed(NameId layer, Point a, Point b, double width) const;
  bool crosses_any(NameId layer, Point a, Point b, double width) const;
  /// Whether the track would run into a pour that it has to keep out of.
  bool enters_avoided(NameId layer, Point a, Point b, double width) const;

  const RoutePour& operator[](int i) const { return pours_[static_cast<std::size_t>(i)]; }
  auto begin() const { return pours_.begin(); }
  auto end() const { return pours_.end(); }

 private:
  static bool crosses(const RoutePour& pour, NameId layer, Point a, Point b, double width);

  std::vector<RoutePour> pours_;
};

}  // namespace eda
