/*
 * Builds simple 3D bodies for families of component packages out of plastic and metal solids. A
 * caller looks a family up by name in the table, which ties it to default dimensions and to the
 * function that turns dimensions into solids. Those functions read the dimensions by letter, draw
 * the plastic first in nearly every family and then add the metal leads, pads or balls. The
 * board's surface is at z = 0. D runs along x in chip, melf and crystal, but along y in the
 * families with leads, flat pads or balls, where E runs along x.
 */
#include "eda-checks/writers/body_families.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/base/text.h"

namespace eda {
namespace {

using Solids = std::vector<BodySolid>;
constexpr BodyMaterial kPlastic = BodyMaterial::plastic, kMetal = BodyMaterial::metal;

constexpr double kTerminalHeight = 0.02;  // of pads below a QFN or DFN
constexpr double kCrystalPadHeight = 0.05;
constexpr double kCanBaseHeight = 0.6;

double dim(const Json& dimensions, std::string_view key) { return dimensions[key].as_double(); }

/// A count of pins, rows or columns: at least one.
int count(const Json& dimensions, std::string_view key) {
  // Clamped before the cast, so that a huge value still fits an int: 7.6 gives 8, and 0 or a
  // negative number gives 1. Later divisions by a count of rows rely on this.
  return static_cast<int>(std::clamp(std::round(dim(dimensions, key)), 1.0, 1e6));
}

/// The points lie half a step off the axes.
Ring body_circle(double radius, int points) {
  // Corners lie on the radius and the flats inside it. With 12 points they stand at 15, 45, 75
  // degrees and so on, and the shape reaches only 0.966 of the radius along the axes.
  Ring ring;
  for (int i = 0; i < points; ++i) {
    const double angle = (i + 0.5) * 2 * std::numbers::pi / points;
    ring.push_back({radius * std::cos(angle), radius * std::sin(angle)});
  }
  return ring;
}

/// A lead that leaves the body at `exit`, bends down and ends flat on the board.
struct GullWing {
  // `exit` is the height of the lead's lower side where it leaves the body, and `foot` the length
  // of the flat end on the board.
  double width, thickness, exit, foot;

  /// `inner` is where it leaves the body and `tip` where it ends, both to the right of the centre.
  BodySolid lead(double inner, double tip, double y, double side) const {
    // A long foot is cut short so that the bend keeps at least 1.5 thicknesses to come down in.
    // With the soic defaults, the foot starts at max(3.0 - 0.6, 1.95 + 0.3) = 2.4 and the slope at
    // 2.175.
    const double bend_end = max_number(tip - foot, inner + 1.5 * thickness);
    const double bend = inner + (bend_end - inner) / 2, t = thickness;
    // The side view, with x outward and y up: along the lower side to the tip, then back along the
    // upper one. The upper corners of the slope are moved outward by 0.4 of the thickness, as a
    // steep slope would otherwise come out much thinner than the flat parts.
    const Ring profile = {{inner, exit},
                          {bend, exit},
                          {bend_end, 0},
                          {tip, 0},
                          {tip, t},
                          {bend_end + 0.4 * t, t},
                          {bend + 0.4 * t, exit + t},
                          {inner, exit + t}};
    // The profile's y becomes height and the extrusion runs across the lead's width. A `side` of
    // -1 mirrors the lead to the left.
    return body_prism(profile, y - width / 2, y + width / 2, kMetal, [side](Point p, double level) {
      return SolidPoint{side * p.x, level, p.y};
    });
  }
};

GullWing gull_wing(const Json& d) {
  // Leads leave at 40 percent of the body's own height: for soic, 0.15 + 0.4 * 1.6 = 0.79.
  const double exit = dim(d, "A1") + 0.4 * (dim(d, "A") - dim(d, "A1"));
  return {dim(d, "b"), dim(d, "c"), exit, dim(d, "L")};
}

/// Swaps x and y, or mirrors the solid at the other diagonal: a lead on the right becomes one at the top or bottom.
BodySolid flipped(BodySolid solid, double sign) {
  for (BodyFace& face : solid.faces) {
    for (SolidPoint& p : face) p = {sign * p.y, sign * p.x, p.z};
    // Either sign makes this a reflection, which turns every face inside out. Reversing the
    // corners turns them outward again.
    std::ranges::reverse(face);
  }
  return solid;
}

Solids chip(const Json& d) {
  // The three boxes share a height and meet without overlap. With the defaults the plastic spans
  // -0.5 to 0.5 and the metal ends reach 0.8.
  const double x = dim(d, "D") / 2, y = dim(d, "E") / 2, a = dim(d, "A"), l = dim(d, "L");
  return {body_box(-x + l, -y, 0, x - l, y, a, kPlastic), body_box(-x, -y, 0, -x + l, y, a, kMetal),
          body_box(x - l, -y, 0, x, y, a, kMetal)};
}

BodySolid leaded_body(const Json& d, double size_x, double size_y) {
  // A is measured from the board, not from the body's underside, so the plastic is only A - A1
  // thick.
  return body_box(-size_x / 2, -size_y / 2, dim(d, "A1"), size_x / 2, size_y / 2, dim(d, "A"), kPlastic);
}

/// Leads on the left from the top down, then on the right from the bottom up, where `right_pitch` may be another.
Solids two_rows(const Json& d, double right_pitch) {
  const GullWing wing = gull_wing(d);
  // An odd pin goes to the left row. `first` is the height of the top left lead, and the right row
  // starts at its negative: eight pins at 1.27 run from 1.905 down to -1.905 and back up.
  const int pins = count(d, "pins"), right = pins / 2, left = pins - right;
  const double inner = dim(d, "E1") / 2, tip = dim(d, "E") / 2, pitch = dim(d, "e"), first = (left - 1) * pitch / 2;
  Solids solids{leaded_body(d, dim(d, "E1"), dim(d, "D"))};
  for (int i = 0; i < left; ++i) solids.push_back(wing.lead(inner, tip, first - i * pitch, -1));
  for (int i = 0; i < right; ++i) solids.push_back(wing.lead(inner, tip, i * right_pitch - first, 1));
  return solids;
}

Solids soic(const Json& d) { return two_rows(d, dim(d, "e")); }

/// An odd lead is missing in the middle of its side: of five, the fifth stands across from the first. With three,
/// the third stands alone in the middle, and the others two steps apart.
Solids sot23(const Json& d) {
  const int pins = count(d, "pins");
  const double pitch = dim(d, "e");
  // Spreads the shorter right row over the span of the left one. Five pins at 0.95 give a right
  // pitch of 0.95 * 2 / 1 = 1.9, so leads at -0.95 and 0.95. Three pins must not get here, as the
  // divisor would be 0.
  if (pins > 3 && pins % 2 == 1) return two_rows(d, pitch * (pins / 2) / (pins / 2 - 1));
  if (pins != 3) return soic(d);
  const GullWing wing = gull_wing(d);
  const double inner = dim(d, "E1") / 2, tip = dim(d, "E") / 2;
  return {leaded_body(d, dim(d, "E1"), dim(d, "D")), wing.lead(inner, tip, pitch, -1),
          wing.lead(inner, tip, -pitch, -1), wing.lead(inner, tip, 0, 1)};
}

Solids qfp(const Json& d) {
  const GullWing wing = gull_wing(d);
  // Pins that don't divide by four are left out: 34 are drawn as 32. Fewer than four still give
  // one a side.
  const int a_side = std::max(count(d, "pins") / 4, 1);
  const double inner_x = dim(d, "E1") / 2, tip_x = dim(d, "E") / 2, inner_y = dim(d, "D1") / 2, tip_y = dim(d, "D") / 2;
  const double pitch = dim(d, "e"), first = (a_side - 1) * pitch / 2;
  Solids solids{leaded_body(d, dim(d, "E1"), dim(d, "D1"))};
  for (int i = 0; i < a_side; ++i) {
    const double at = first - i * pitch;
    solids.push_back(wing.lead(inner_x, tip_x, at, -1));
    // Drawn as a lead on the right, then flipped to the bottom with -1 or to the top with 1. That
    // is why it takes the inner and tip distances of the y direction, which differ when the body
    // isn't square.
    solids.push_back(flipped(wing.lead(inner_y, tip_y, -at, 1), -1));
    solids.push_back(wing.lead(inner_x, tip_x, -at, 1));
    solids.push_back(flipped(wing.lead(inner_y, tip_y, at, 1), 1));
  }
  return solids;
}

/// Flat pads below the body, on two or four sides, and the exposed pad.
Solids no_lead(const Json& d, int sides) {
  const double x = dim(d, "E") / 2, y = dim(d, "D") / 2, l = dim(d, "L"), h = dim(d, "b") / 2, pitch = dim(d, "e");
  // As in qfp, a remainder is dropped: nine pins on two sides become four a side.
  const int a_side = std::max(count(d, "pins") / sides, 1);
  const double first = (a_side - 1) * pitch / 2;
  const auto pad = [](double x0, double y0, double x1, double y1) {
    return body_box(x0, y0, 0, x1, y1, kTerminalHeight, kMetal);
  };
  // The plastic starts at the top of the pads, so that pads and exposed pad fill the layer below
  // it without cutting into it.
  Solids solids{body_box(-x, -y, kTerminalHeight, x, y, dim(d, "A"), kPlastic)};
  for (int i = 0; i < a_side; ++i) {
    const double at = first - i * pitch;
    solids.push_back(pad(-x, at - h, -x + l, at + h));
    solids.push_back(pad(x - l, -at - h, x, -at + h));
    if (sides == 2) continue;
    solids.push_back(pad(-at - h, -y, -at + h, -y + l));
    solids.push_back(pad(at - h, y - l, at + h, y));
  }
  const double exposed_x = dim(d, "E2") / 2, exposed_y = dim(d, "D2") / 2;
  // Setting either E2 or D2 to 0 leaves the exposed pad out.
  if (exposed_x > 0 && exposed_y > 0) solids.push_back(pad(-exposed_x, -exposed_y, exposed_x, exposed_y));
  return solids;
}
Solids qfn(const Json& d) { return no_lead(d, 4); }
Solids dfn(const Json& d) { return no_lead(d, 2); }

Solids bga(const Json& d) {
  const double x = dim(d, "E") / 2, y = dim(d, "D") / 2, stand_off = dim(d, "A1"), pitch = dim(d, "e");
  const int rows = count(d, "rows"), columns = count(d, "cols");
  // A ball is drawn as an upright prism with twelve sides, from the board to the body's underside.
  const Ring ball = body_circle(dim(d, "b") / 2, 12);
  Solids solids{body_box(-x, -y, stand_off, x, y, dim(d, "A"), kPlastic)};
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      // Row 0 is at the top, and the grid is centred on the origin. Dividing by 2.0 keeps the half
      // steps: four columns at 0.8 start at -1.5 * 0.8 = -1.2, where whole numbers would shift the
      // grid.
      const Point center{(column - (columns - 1) / 2.0) * pitch, ((rows - 1) / 2.0 - row) * pitch};
      solids.push_back(body_prism(ball, 0, stand_off, kMetal, [center](Point p, double z) {
        return SolidPoint{center.x + p.x, center.y + p.y, z};
      }));
    }
  }
  return solids;
}

Solids melf(const Json& d) {
  const double end = dim(d, "D") / 2, cap = dim(d, "L"), radius = dim(d, "E") / 2;
  // Lies along x. Both radii are lifted by the full `radius`, so the thinner plastic shares its
  // axis with the caps, which stand out a little around it.
  const auto cylinder = [&](double r, double x0, double x1, BodyMaterial material) {
    return body_prism(body_circle(r, 24), x0, x1, material, [&](Point p, double x) {
      return SolidPoint{x, p.x, p.y + radius};
    });
  };
  return {cylinder(0.97 * radius, -end + cap, end - cap, kPlastic), cylinder(radius, -end, -end + cap, kMetal),
          cylinder(radius, end - cap, end, kMetal)};
}

Solids electrolytic_can(const Json& d) {
  // E is the side of the square base and D the can's diameter. The can stands on the base, so A is
  // the height of both together.
  const double half = dim(d, "E") / 2;
  return {body_box(-half, -half, 0, half, half, kCanBaseHeight, kPlastic),
          body_column(body_circle(dim(d, "D") / 2, 32), kCanBaseHeight, dim(d, "A"), kMetal)};
}

Solids crystal(const Json& d) {
  const double x = dim(d, "D") / 2, y = dim(d, "E") / 2, w = dim(d, "L") / 2, h = dim(d, "b") / 2;
  Solids solids{body_box(-x, -y, kCrystalPadHeight, x, y, dim(d, "A"), kPlastic)};
  for (const Point corner : {Point{-1, 1}, Point{1, 1}, Point{1, -1}, Point{-1, -1}}) {
    // The pad's centre is moved in by half its size, which puts its outer edges flush with the
    // body: with the defaults, x runs from 0.6 to 1.6.
    const double cx = corner.x * (x - w), cy = corner.y * (y - h);
    solids.push_back(body_box(cx - w, cy - h, 0, cx + w, cy + h, kCrystalPadHeight, kMetal));
  }
  return solids;
}

Solids header(const Json& d) {
  // Rounded up, so that the last row may be shorter: seven pins in two rows give four and three.
  const int pins = count(d, "pins"), rows = count(d, "rows"), a_row = (pins + rows - 1) / rows;
  const double pitch = dim(d, "e"), half = dim(d, "b") / 2, height = dim(d, "A");
  // The first pin, not the middle of the body, is at the origin; rows go to the right and pins
  // downward. The plastic reaches half a pitch beyond the outer places, so four pins at 2.54 span
  // y from 1.27 to -8.89.
  Solids solids{
      body_box(-pitch / 2, pitch / 2 - a_row * pitch, 0, rows * pitch - pitch / 2, pitch / 2, height, kPlastic)};
  for (int i = 0; i < pins; ++i) {
    // One row is filled before the next begins, so neighbouring numbers follow each other down a
    // row, not across the rows.
    const int row = i / a_row, place = i % a_row;
    const double x = row * pitch, y = -place * pitch;
    // L is how far a pin goes below the board's surface, and L1 how far it rises above the
    // plastic.
    solids.push_back(body_box(x - half, y - half, -dim(d, "L"), x + half, y + half, height + dim(d, "L1"), kMetal));
  }
  return solids;
}

}  // namespace

const std::vector<BodyFamily>& body_family_table() {
  const auto mm = [](std::initializer_list<Json::Member> dimensions) { return Json::object(dimensions); };
  const std::vector<std::pair<std::string_view, std::string_view>> length_width_height = {
      {"L", "D"}, {"W", "E"}, {"H", "A"}, {"T", "A"}};
  // Built on the first call and kept until the program ends, so pointers into it stay valid. The
  // defaults of a family hold every letter that its function reads; a function that starts to read
  // another needs it added here. Names and aliases must be lower case without dashes, underscores
  // or spaces, or the lookup can't match them.
  static const std::vector<BodyFamily> families = {
      {"chip", {}, mm({{"D", 1.6}, {"E", 0.8}, {"A", 0.45}, {"L", 0.3}}), chip, 1, length_width_height},
      {"soic",
       {},
       mm({{"pins", 8},
           {"D", 4.9},
           {"E", 6.0},
           {"E1", 3.9},
           {"A", 1.75},
           {"A1", 0.15},
           {"b", 0.42},
           {"e", 1.27},
           {"L", 0.6},
           {"c", 0.2}}),
       soic},
      {"qfn",
       {},
       mm({{"pins", 16},
           {"D", 4.0},
           {"E", 4.0},
           {"A", 0.9},
           {"b", 0.3},
           {"e", 0.65},
           {"L", 0.4},
           {"D2", 2.1},
           {"E2", 2.1}}),
       qfn,
       4},
      {"qfp",
       {"tqfp", "lqfp"},
       mm({{"pins", 32},
           {"D", 9.0},
           {"E", 9.0},
           {"D1", 7.0},
           {"E1", 7.0},
           {"A", 1.2},
           {"A1", 0.1},
           {"b", 0.37},
           {"e", 0.8},
           {"L", 0.6},
           {"c", 0.15}}),
       qfp,
       4},
      {"sot23",
       {"sot233"},
       mm({{"pins", 3},
           {"D", 2.9},
           {"E", 2.4},
           {"E1", 1.3},
           {"A", 1.0},
           {"A1", 0.05},
           {"b", 0.4},
           {"e", 0.95},
           {"L", 0.4},
           {"c", 0.12}}),
       sot23},
      {"dfn",
       {"son", "wson"},
       mm({{"pins", 8},
           {"D", 3.0},
           {"E", 3.0},
           {"A", 0.85},
           {"b", 0.3},
           {"e", 0.65},
           {"L", 0.4},
           {"D2", 2.4},
           {"E2", 1.6}}),
       dfn,
       2},
      {"bga",
       {},
       mm({{"rows", 4}, {"cols", 4}, {"D", 4.0}, {"E", 4.0}, {"A", 1.2}, {"A1", 0.25}, {"b", 0.4}, {"e", 0.8}}),
       bga},
      {"melf", {"minimelf"}, mm({{"D", 3.5}, {"E", 1.4}, {"L", 0.45}}), melf},
      {"ecap", {"electrolytic", "can"}, mm({{"D", 6.3}, {"A", 5.4}, {"E", 6.6}}), electrolytic_can, 1, {{"L", "A"}}},
      {"crystal",
       {},
       mm({{"D", 3.2}, {"E", 2.5}, {"A", 0.8}, {"b", 1.2}, {"L", 1.0}}),
       crystal,
       1,
       length_width_height},
      {"header",
       {},
       mm({{"pins", 4}, {"rows", 1}, {"e", 2.54}, {"A", 2.5}, {"L", 3.0}, {"L1", 6.0}, {"b", 0.64}}),
       header},
  };
  return families;
}

const BodyFamily* find_body_family(std::string_view name) {
  // Only the whole name matches once case and separators are gone: "SOT-23-3" becomes "sot233" and
  // finds its alias, while "soic8" finds nothing and gives null.
  std::string plain = lower(name);
  std::erase_if(plain, [](char c) { return c == '-' || c == '_' || c == ' '; });
  for (const BodyFamily& family : body_family_table())
    if (plain == family.name || std::ranges::find(family.aliases, plain) != family.aliases.end()) return &family;
  return nullptr;
}

}  // namespace eda
