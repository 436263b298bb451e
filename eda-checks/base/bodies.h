// The 3D bodies of the parts: boxes with a height, seen from above.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "eda-checks/base/check_input.h"
#include "eda-checks/base/geometry.h"

namespace eda {

struct PartBody {
  std::string ref = {};
  Ring corners = {};  // four, or none when the body is just its box
  Box box = {};
  double z0 = 0, z1 = 0;  // above the surface that the part sits on
  bool bottom = false;
  double past_far_side = 0;  // how far its leads come out of the board on the other side
};

/// Nothing when the input has no list of bodies: the check then works with pads
/// only and says so. An empty list is a list.
std::optional<std::vector<PartBody>> read_bodies(const CheckInput& input);

/// How two bodies lie to each other seen from above.
struct PlanRelation {
  bool overlap;
  double mm;  // how deep they overlap, else how far they are apart
};
PlanRelation body_plan_relation(const PartBody& a, const PartBody& b);

/// Whether there is a height that both take. For bodies on one side.
bool heights_overlap(const PartBody& a, const PartBody& b);

}  // namespace eda
