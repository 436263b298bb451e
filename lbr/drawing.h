// Lines, circles and texts as the builders of symbols and footprints draw them,
// in millimetres.
#pragma once

#include <limits>
#include <string_view>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

inline constexpr double kMmPerMil = 0.0254;
inline constexpr double kRadiansPerDegree = 0.017453292519943295;

// EAGLE's layers, as attributes name them.
inline constexpr std::string_view kSilkLayer = "21";
inline constexpr std::string_view kCourtyardLayer = "39";
inline constexpr std::string_view kFabLayer = "51";
inline constexpr std::string_view kSymbolLayer = "94";

struct LbrPoint {
  double x = 0;
  double y = 0;
};

/// Angles in degrees, counter-clockwise.
struct LbrArc {
  LbrPoint center;
  double radius = 0;
  double start = 0;
  double end = 0;
};

/// How something is drawn.
struct LbrPen {
  double width = 0;
  std::string_view layer;
};

LbrElement lbr_wire(LbrPoint from, LbrPoint to, LbrPen pen);
LbrElement lbr_circle(LbrPoint center, double radius, LbrPen pen);
/// A curved wire, or a circle for a full turn. `unit` is the length of the arc's unit.
LbrElement lbr_arc(const LbrArc& arc, LbrPen pen, double unit = 1);
LbrElement lbr_text(LbrPoint at, double size, std::string_view layer, std::string_view text);
/// Appends the four sides of a rectangle, the one from `corner` along x first.
void lbr_draw_outline(LbrElements& into, LbrPoint corner, LbrPoint opposite, LbrPen pen);

/// The smallest box around the points added. What isn't a number is ignored.
class LbrBox {
 public:
  void add(LbrPoint point);
  void add_around(LbrPoint center, double half_width, double half_height);
  /// Whether any x and any y were added.
  bool empty() const { return low_.x > high_.x || low_.y > high_.y; }
  LbrPoint low() const { return low_; }
  LbrPoint high() const { return high_; }
  void widen(double by);

 private:
  static constexpr double kMost = std::numeric_limits<double>::max();
  LbrPoint low_{kMost, kMost};
  LbrPoint high_{-kMost, -kMost};
};

/// With one decimal, and never -0.
double lbr_in_mil(double mm);
/// [x1, y1, x2, y2]; null for an empty box.
Json lbr_box_in_mil(const LbrBox& box);

/// Where the texts >NAME and >VALUE stand: so far above and below the drawing's box.
struct LbrNameTexts {
  double above;
  double below;
  double size;
  std::string_view name_layer;
  std::string_view value_layer;
};
void lbr_draw_name_texts(LbrElements& into, const LbrBox& box, const LbrNameTexts& texts);

}  // namespace lbr
