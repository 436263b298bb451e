/*
 * Turns the sizes and counts of a package family into a table of named, placed pads. land_pads
 * picks the family's function, which reads its arguments through a shared PadTable and pushes pads
 * in numbering order; the exposed pad follows, since its default name comes from the number of
 * pads before it. The table also keeps the first problem. Reading goes on after one with zeros in
 * place of what was missing, so a caller has to look at the problem before it uses the pads.
 */
#include "eda-checks/writers/land_pads.h"

#include <set>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"

namespace eda {
namespace {

constexpr double kMostPads = 10'000;

/// Counts are whole numbers held as doubles, so that no argument overflows them.
double whole_count(double value) { return std::trunc(max_number(value, 0)); }

/// Reads what a family needs and adds its pads. Keeps the first problem it meets;
/// what was missing reads as 0 from then on.
class PadTable {
 public:
  PadTable(const Json& args, std::string family, std::string shape)
      : args_(args), family_(std::move(family)), shape_(std::move(shape)) {}

  double required_number(std::string_view key) {
    const std::optional<double> number = exact_number(args_, key);
    if (!number) fail(fill("{} needs {} (mm)", {family_, key}));
    return number.value_or(0);
  }
  // A missing size fails twice here, once as missing and once as 0; the first message is the one
  // that stays.
  double required_size(std::string_view key) { return checked_size(key, required_number(key)); }
  /// What isn't there is a problem already.
  double checked_size(std::string_view key, double size) {
    // Written as a negation so that NaN fails too.
    if (!(size > 0)) fail(fill("{} has to be more than 0 mm, not {}", {key, plain_number_text(size)}));
    return size;
  }
  double required_count(std::string_view key) { return whole_count(required_number(key)); }
  std::optional<double> count(std::string_view key) const {
    const std::optional<double> number = exact_number(args_, key);
    if (!number) return std::nullopt;
    return whole_count(*number);
  }

  void fail(std::string problem) {
    if (problem_.empty()) problem_ = std::move(problem);
  }
  /// To be asked before pads are made; false as well after any problem.
  bool has_room_for(double pads) {
    if (pads > kMostPads) {
      fail(fill("a land pattern has at most {} pads, not {}", {plain_number_text(kMostPads), plain_number_text(pads)}));
    }
    // The families with counts loop over them with int counters, so those loops must not be
    // reached when this is false.
    return problem_.empty();
  }

  void push(std::string name, double x, double y, double w, double h) { push(std::move(name), shape_, x, y, w, h); }
  void push(std::string name, std::string shape, double x, double y, double w, double h) {
    pads_.push_back({std::move(name), std::move(shape), round_mm(x), round_mm(y), round_mm(w), round_mm(h)});
  }
  /// Named by its place in the table.
  void push_next(double x, double y, double w, double h) { push(next_name(), x, y, w, h); }
  std::string next_name() const { return std::to_string(pads_.size() + 1); }

  const Json& args() const { return args_; }
  const std::string& family() const { return family_; }
  LandPads take() { return {std::move(pads_), std::move(problem_)}; }

 private:
  // A reference, so the arguments have to outlive the table.
  const Json& args_;
  std::string family_, shape_, problem_;
  std::vector<LandPad> pads_;
};

void add_chip(PadTable& table) {
  const double span = table.required_size("span");
  const double length = table.required_size("padLength"), width = table.required_size("padWidth");
  table.push_next(-span / 2, 0, length, width);
  table.push_next(span / 2, 0, length, width);
}

struct SideCounts {
  double left, right;
};

SideCounts dual_counts(PadTable& table) {
  if (table.family() == "sot") {
    const std::optional<double> left = table.count("leftPins"), right = table.count("rightPins");
    if (!left || !right) table.fail("sot needs leftPins and rightPins");
    return {left.value_or(0), right.value_or(0)};
  }
  const double pins = table.required_count("pins");
  // 7 pins leave a remainder of 1. The halves returned below are then 3.5, but has_room_for stops
  // the caller before it uses them.
  if (std::fmod(pins, 2) != 0) table.fail(fill("dual needs an even pin count, got {}", {plain_number_text(pins)}));
  return {pins / 2, pins / 2};
}

/// The shorter side is spread over the extent of the longer one, as on a SOT-23.
double land_spread_pitch(double max_count, double pitch, double count) {
  // With 3 pads on one side, 2 on the other and a pitch of 0.95, the two stand 0.95 * 2 / 1 = 1.9
  // apart, level with the outer ones opposite. A lone pad sits in the middle whatever the pitch,
  // and leaving it out avoids a division by 0.
  return count > 1 && count < max_count ? pitch * (max_count - 1) / (count - 1) : pitch;
}

void add_dual(PadTable& table) {
  const double span = table.required_size("span"), pitch = table.required_size("pitch");
  const double length = table.required_size("padLength"), width = table.required_size("padWidth");
  const auto [left, right] = dual_counts(table);
  if (!table.has_room_for(left + right)) return;
  const double most = std::max(left, right);
  const double left_pitch = land_spread_pitch(most, pitch, left), right_pitch = land_spread_pitch(most, pitch, right);
  // Numbers run down the left side and up the right one. With 8 pins at 1.27, pad 1 is at y = 1.5
  // * 1.27 = 1.905 and pad 4 at -1.905; pad 5 is opposite pad 4, and pad 8 opposite pad 1.
  for (int i = 0; i < left; ++i) table.push_next(-span / 2, ((left - 1) / 2 - i) * left_pitch, length, width);
  for (int i = 0; i < right; ++i) table.push_next(span / 2, (i - (right - 1) / 2) * right_pitch, length, width);
}

struct QuadCounts {
  double per_side_y, per_side_x;  // along the left and right, along the bottom and top
};

QuadCounts quad_counts(PadTable& table) {
  const std::optional<double> y = table.count("pinsPerSideY"), x = table.count("pinsPerSideX");
  // One of the two alone isn't enough; pins is then needed as if neither were there.
  if (y && x) return {*y, *x};
  const double pins = table.required_count("pins");
  if (std::fmod(pins, 4) != 0) {
    table.fail(
        fill("quad needs pins divisible by 4, or pinsPerSideX and pinsPerSideY; got {}", {plain_number_text(pins)}));
  }
  return {pins / 4, pins / 4};
}

void add_quad(PadTable& table) {
  const double pitch = table.required_size("pitch");
  const double length = table.required_size("padLength"), width = table.required_size("padWidth");
  const double span = table.required_size("span"),
               span_y = table.checked_size("spanY", exact_number(table.args(), "spanY").value_or(span));
  const auto [per_side_y, per_side_x] = quad_counts(table);
  if (!table.has_room_for(2 * per_side_y + 2 * per_side_x)) return;
  const double end_y = (per_side_y - 1) / 2, end_x = (per_side_x - 1) / 2;
  // Counter-clockwise from the top of the left side. 32 pins at 0.5 give ends of 3.5, so pad 1 is
  // at y = 1.75 and pad 9 at x = -1.75 on the bottom. The bottom and top rows swap length and
  // width, as their pads point up and down.
  for (int i = 0; i < per_side_y; ++i) table.push_next(-span / 2, (end_y - i) * pitch, length, width);
  for (int i = 0; i < per_side_x; ++i) table.push_next((i - end_x) * pitch, -span_y / 2, width, length);
  for (int i = 0; i < per_side_y; ++i) table.push_next(span / 2, (i - end_y) * pitch, length, width);
  for (int i = 0; i < per_side_x; ++i) table.push_next((end_x - i) * pitch, span_y / 2, width, length);
}

/// A to Y, then AA, AB and so on, without the letters that are easily misread.
std::string ball_row_name(int row) {
  constexpr std::string_view kLetters = "ABCDEFGHJKLMNPRTUVWY";
  constexpr int kCount = static_cast<int>(kLetters.size());
  const std::string letter(1, kLetters[static_cast<std::size_t>(row % kCount)]);
  // The - 1 is there because the letters have no zero: row 19 is Y, row 20 gives 20 / 20 - 1 = 0
  // and so AA, and row 40 gives BA.
  return row < kCount ? letter : ball_row_name(row / kCount - 1) + letter;
}

void add_bga(PadTable& table) {
  const double pitch = table.required_size("pitch"), ball = table.required_size("ballPad");
  const double rows = table.required_count("rows"), cols = table.required_count("cols");
  std::set<std::string> missing;
  // Upper case, so that "b2" matches the name made below.
  for (const std::string& name : texts_arg(table.args(), "missing")) missing.insert(upper(name));
  if (!table.has_room_for(rows * cols)) return;
  // No columns make a product of 0, which passes the check above with any number of rows; testing
  // cols keeps the int counter from running through them.
  for (int row = 0; row < rows && cols > 0; ++row) {
    for (int col = 0; col < cols; ++col) {
      const std::string name = ball_row_name(row) + std::to_string(col + 1);
      // A skipped ball leaves a gap; the others keep the names of their places.
      if (missing.contains(name)) continue;
      table.push(name, (col - (cols - 1) / 2) * pitch, ((rows - 1) / 2 - row) * pitch, ball, ball);
    }
  }
}

void add_exposed_pad(PadTable& table) {
  const Json& pad = exact_object(table.args(), "exposedPad");
  if (pad.is_null()) return;
  const ArgumentPlace place("exposedPad");
  check_members(pad, {"w", "h", "x", "y", "number"});
  const std::optional<double> w = exact_number(pad, "w"), h = exact_number(pad, "h");
  if (!w || !h) return table.fail("exposedPad needs w and h (mm)");
  table.checked_size("exposedPad's w", *w);
  table.checked_size("exposedPad's h", *h);
  // Without a number of its own, the pad under a quad of 32 pins becomes 33.
  const std::string name = text_arg(pad, "number", table.next_name());
  table.push(name, "rect", exact_number(pad, "x").value_or(0), exact_number(pad, "y").value_or(0), *w, *h);
}

}  // namespace

LandPads land_pads(const Json& args, const std::string& family) {
  PadTable table(
      args, family,
      exact_word(args, "padShape", {"rect", "roundrect", "round", "oval"}, family == "bga" ? "round" : "roundrect"));
  if (family == "chip" || family == "two" || family == "2pad") {
    add_chip(table);
  } else if (family == "dual" || family == "sot") {
    add_dual(table);
  } else if (family == "quad") {
    add_quad(table);
  } else if (family == "bga") {
    add_bga(table);
  } else {
    table.fail(fill("family '{}' is not one of chip, dual, sot, quad, bga", {family}));
  }
  add_exposed_pad(table);
  LandPads made = table.take();
  // Reached, without an exposed pad, by a count of 0 or by a BGA whose balls are all missing. The
  // footprint code takes the first pad and relies on this.
  if (made.problem.empty() && made.pads.empty()) made.problem = "no pads";
  return made;
}

}  // namespace eda
