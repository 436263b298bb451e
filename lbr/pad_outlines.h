// The copper of pads as outlines, and how far apart they lie.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "lbr/drawing.h"
#include "lbr/element.h"

namespace lbr {

/// In degrees: 90 for R90, MR90 and SMR90; 0 for what isn't written in that order.
double lbr_read_turn(const LbrElement& element);

/// Of an `smd` or a `pad`. Convex, counter-clockwise.
struct LbrPadOutline {
  explicit LbrPadOutline(const LbrElement& pad);
  bool covers(LbrPoint point) const;

  const LbrElement* pad;
  std::vector<LbrPoint> points;
  LbrBox box;
};

/// Those of all pads of a package.
std::vector<LbrPadOutline> lbr_pad_outlines(const LbrElement& package);

/// In millimetres, to the nanometre; 0 or less when they touch. Far apart, it is the distance of their boxes.
double lbr_gap(const LbrPadOutline& a, const LbrPadOutline& b);

/// Two lands may well lie one above the other, on the board's two sides.
bool lbr_share_a_side(const LbrElement& a, const LbrElement& b);

using LbrPadPair = std::pair<const LbrElement*, const LbrElement*>;
/// The pads that touch each other: a short, unless one pin has both.
std::vector<LbrPadPair> lbr_touching_pads(const LbrElement& package);
/// Whether both are for one pin by their names, as 9 and 9@2 are.
bool lbr_have_one_number(const LbrPadPair& pads);
/// A sentence about each two pads of different numbers that touch each other and aren't among `known`: a short, or
/// meant so, as in solder jumpers and net ties.
std::vector<std::string> lbr_touching_warnings(const LbrElement& package, const std::vector<LbrPadPair>& known = {});

/// Whether each pad of `old` is in the package as well, under its number and over its old place: it is the same land
/// pattern, if in other sizes.
bool lbr_is_same_pattern(const LbrElement& package, const LbrElement& old);

}  // namespace lbr
