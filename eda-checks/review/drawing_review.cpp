/*
 * Turns each sheet's JSON into plain lists of wires, labels, pins and symbols, builds spatial
 * indexes over them, and appends a finding for a wire end, label or pair of symbols that looks
 * misplaced. Points are stored as lines of zero length, so one index type serves pins, labels and
 * marks as well as wires and buses. Records without a readable position are dropped while reading,
 * and the indexes are built from the filtered lists, so a number from an index fits the list and
 * not the JSON. The three passes change nothing but the caller's array, so their order decides
 * only the order of the findings.
 */
#include "eda-checks/review/drawing_review.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/box_index.h"

namespace eda {
namespace {

constexpr double kTouchMm = 0.01;
// Used twice: as the search radius for hints, and as the distance within which a pin makes a
// labelled wire's loose end worth reporting.
constexpr double kHintMm = 1.27;  // half of the usual grid
// Boxes must share more than this in both x and y, so symbols that merely abut aren't reported.
constexpr double kOverlapMm = 0.1;

struct Line {
  Point a, b;
};

/// Finds the lines near a point. A point is a line without length.
class LineIndex {
 public:
  explicit LineIndex(std::vector<Line> lines)
      : lines_(std::move(lines)), index_(lines_, [](const Line& line) { return segment_box(line.a, line.b); }) {}

  // The box search alone is too coarse for slanted lines. The point (9, 1) lies inside the box of
  // a line from (0, 0) to (10, 10) but is about 5.7 mm from the line itself, so the exact distance
  // decides. The negated comparison also drops a distance that is not a number.
  std::vector<std::size_t> near(Point p, double radius) const {
    std::vector<std::size_t> found = index_.near(Box{p.x, p.y, p.x, p.y}.grown(radius));
    std::erase_if(found, [&](std::size_t i) { return !(distance_to(i, p) <= radius); });
    return found;
  }
  bool touches(Point p) const { return !near(p, kTouchMm).empty(); }
  double distance_to(std::size_t i, Point p) const {
    const Line& line = lines_[i];
    return point_segment_distance(p, line.a, line.b);
  }

 private:
  // Must stay declared before index_: members are initialized in this order, and index_ is built
  // from lines_.
  std::vector<Line> lines_;
  BoxIndex index_;
};

struct Label {
  std::string text, kind;
  Point at;
};
struct DrawnPin {
  std::string ref, number;
  Point at;
};
struct Symbol {
  std::string ref;  // with the gate for a part of several: U1.A
  Box box;
};

std::optional<Point> read_point(const Json& value) {
  if (!value[0].is_number() || !value[1].is_number()) return std::nullopt;
  return Point{value[0].as_double(), value[1].as_double()};
}

std::vector<Line> read_lines(const Json& records) {
  std::vector<Line> lines;
  for (const Json& record : records.items()) {
    const auto a = read_point(record["a"]), b = read_point(record["b"]);
    if (a && b) lines.push_back({*a, *b});
  }
  return lines;
}

std::vector<Label> read_labels(const Json& records) {
  std::vector<Label> labels;
  for (const Json& record : records.items()) {
    const auto at = read_point(record["at"]);
    if (at && record["text"].is_text())
      labels.push_back({record["text"].as_text(), text_member(record, "kind", "local"), *at});
  }
  return labels;
}

std::vector<DrawnPin> read_pins(const Json& records) {
  std::vector<DrawnPin> pins;
  for (const Json& record : records.items()) {
    const Json &ref = record["ref"], &number = record["number"];
    const auto at = read_point(record["at"]);
    // A number may be text or an integer; a pin with anything else, such as 1.5, is skipped whole,
    // and a wire end at its place then finds no pin there.
    if (!at || !ref.is_text() || !(number.is_text() || number.is_integer())) continue;
    pins.push_back({ref.as_text(), number.is_text() ? number.as_text() : json_text(number), *at});
  }
  return pins;
}

std::vector<Symbol> read_symbols(const Json& records) {
  std::vector<Symbol> symbols;
  for (const Json& record : records.items()) {
    std::vector<double> box;
    for (const Json& value : record["box"].items()) {
      if (value.is_number()) box.push_back(value.as_double());
    }
    if (box.size() != 4) continue;
    // The two corners may come in either order, since the bounds of both are taken: 5, 5, 0, 0
    // gives the box from 0 to 5.
    symbols.push_back({record["ref"].as_text(), ring_bounds({{box[0], box[1]}, {box[2], box[3]}})});
  }
  return symbols;
}

// Keeps the order of the items, so number i in an index built from this is items[i]. nearest_hint
// relies on that to get from a hit back to its pin or label.
template <typename Item>
std::vector<Line> anchors(const std::vector<Item>& items) {
  std::vector<Line> points;
  for (const Item& item : items) points.push_back({item.at, item.at});
  return points;
}

/// Two for each wire: those of wire 3 are numbers 6 and 7.
std::vector<Line> ends_of(const std::vector<Line>& wires) {
  std::vector<Line> ends;
  for (const Line& wire : wires) {
    ends.push_back({wire.a, wire.a});
    ends.push_back({wire.b, wire.b});
  }
  return ends;
}

/// Junction dots and no-connect markers.
std::vector<Line> read_marks(const Json& sheet) {
  std::vector<Line> marks;
  for (const char* kind : {"junctions", "noConnects"}) {
    // A mark is the point itself, while labels and pins keep theirs under "at".
    for (const Json& mark : sheet[kind].items()) {
      if (const auto at = read_point(mark)) marks.push_back({*at, *at});
    }
  }
  return marks;
}

/// To 0.01 mm; 0 has no sign.
double rounded(double value) { return round_to(value, 2) + 0.0; }

std::string place_text(Point p) {
  return fill("({}, {})", {plain_number_text(rounded(p.x)), plain_number_text(rounded(p.y))});
}

class SheetReview {
 public:
  explicit SheetReview(const Json& sheet)
      : sheet_(sheet["sheet"].as_text()),
        wires_(read_lines(sheet["wires"])),
        labels_(read_labels(sheet["labels"])),
        pins_(read_pins(sheet["pins"])),
        symbols_(read_symbols(sheet["symbols"])),
        wire_index_(wires_),
        end_index_(ends_of(wires_)),
        bus_index_(read_lines(sheet["buses"])),
        label_index_(anchors(labels_)),
        pin_index_(anchors(pins_)),
        mark_index_(read_marks(sheet)) {}

  // Judges both ends of a wire separately. Take a wire from (0, 0) to (10, 0) with a pin at (0, 0)
  // and a label at (5, 0): the end at (10, 0) touches nothing, but the other end is connected and
  // the label names the wire, so there is no finding. Without the pin, both ends are reported.
  void find_dangling_wire_ends(Json::Array& findings) const {
    for (std::size_t wire = 0; wire < wires_.size(); ++wire) {
      const Line& line = wires_[wire];
      for (const auto& [end, other] : {std::pair(line.a, line.b), std::pair(line.b, line.a)}) {
        if (is_connected(end, wire) || (is_connected(other, wire) && is_end_under_label(end, line))) continue;
        findings.push_back(Json::object(
            {{"check", "dangling_wire_end"},
             {"sheet", sheet_},
             {"at", point_pair({rounded(end.x), rounded(end.y)})},
             {"refs", Json::array()},
             {"nets", Json::array()},
             {"message", fill("Wire end at {} connects to nothing{}", {place_text(end), nearest_hint(end)})},
             {"fix",
              "Extend the wire onto the pin or label it was meant for (a pin's end, not its middle), or delete "
              "the stub."}}));
      }
    }
  }

  // Any place along a wire or bus will do, as the distance is taken to the whole segment. Another
  // label or a junction dot at the same place doesn't count.
  void find_floating_labels(Json::Array& findings) const {
    for (const Label& label : labels_) {
      if (wire_index_.touches(label.at) || bus_index_.touches(label.at) || pin_index_.touches(label.at)) continue;
      findings.push_back(Json::object(
          {{"check", "floating_label"},
           {"sheet", sheet_},
           {"at", point_pair({rounded(label.at.x), rounded(label.at.y)})},
           {"refs", Json::array()},
           {"nets", Json::array({label.text})},
           {"kind", label.kind},
           {"message", fill("Label {} at {} touches no wire or pin", {label.text, place_text(label.at)})},
           {"fix",
            "Move the label onto its wire (its anchor point must sit on the wire), or delete it: a label off "
            "its wire names nothing."}}));
    }
  }

  void find_overlaps(Json::Array& findings) const {
    const BoxIndex index(symbols_, [](const Symbol& symbol) { return symbol.box; });
    for (std::size_t i = 0; i < symbols_.size(); ++i) {
      for (const std::size_t j : index.near(symbols_[i].box)) {
        const Symbol &first = symbols_[i], &second = symbols_[j];
        // A pair can turn up from both sides, and a symbol finds itself. Symbols 2 and 5 are
        // reported at i = 2 and passed over at i = 5.
        const bool is_new_pair = j > i;
        if (!is_new_pair || !overlap(first.box, second.box)) continue;
        if (is_frame_around(first, second) || is_frame_around(second, first)) continue;
        findings.push_back(Json::object({{"check", "overlap"},
                                         {"sheet", sheet_},
                                         {"refs", Json::array({first.ref, second.ref})},
                                         {"nets", Json::array()},
                                         {"message", fill("{} and {} overlap", {first.ref, second.ref})},
                                         {"fix",
                                          "Move one of them (sch_edit moveBy) so their bodies and pins are "
                                          "apart; overlapping pins can join nets by accident."}}));
      }
    }
  }

 private:
  // The shared length on an axis is negative when the boxes are apart. Spans 0..10 and 9.95..20
  // share 0.05 mm, which is not an overlap; 0..10 and 9..20 share 1 mm, which is one if the other
  // axis agrees.
  static bool overlap(const Box& a, const Box& b) {
    return std::min(a.x1, b.x1) - std::max(a.x0, b.x0) > kOverlapMm &&
           std::min(a.y1, b.y1) - std::max(a.y0, b.y0) > kOverlapMm;
  }

  /// The sheet's frame and its title block are symbols too: without pins, and with others inside.
  bool is_frame_around(const Symbol& frame, const Symbol& other) const {
    const Box &outer = frame.box, &inner = other.box;
    const bool surrounds = outer.x0 <= inner.x0 && outer.y0 <= inner.y0 && outer.x1 >= inner.x1 &&
                           outer.y1 >= inner.y1 && outer.width() > inner.width() && outer.height() > inner.height();
    // On a sheet with no readable pins every symbol would look pinless, so none passes for a frame
    // there. The dot in the prefix ties pin ref U1 to the symbol U1.A but not to U10. As a frame
    // has to be strictly larger, two symbols with equal boxes still count as overlapping.
    return surrounds && !pins_.empty() && std::ranges::none_of(pins_, [&](const DrawnPin& pin) {
             return frame.ref == pin.ref || frame.ref.starts_with(pin.ref + ".");
           });
  }

  /// On the middle of another wire an end needs a junction dot; a bus takes it anywhere.
  bool is_connected(Point end, std::size_t wire) const {
    if (pin_index_.touches(end) || label_index_.touches(end) || mark_index_.touches(end) || bus_index_.touches(end)) {
      return true;
    }
    const std::vector<std::size_t> ends = end_index_.near(end, kTouchMm);
    // The search finds the end itself too, so ends of the same wire are left out: ends 6 and 7
    // both give 3 when halved. This also keeps a very short wire from being connected to itself.
    return std::ranges::any_of(ends, [&](std::size_t other) { return other / 2 != wire; });
  }

  /// A label anywhere on a wire says where it goes on; its free end only gives the text room. Not so beside a pin.
  bool is_end_under_label(Point end, const Line& wire) const {
    // A pin within 1.27 mm that the end doesn't touch suggests a near miss, so the label doesn't
    // excuse the end then, and nearest_hint has something to name.
    return pin_index_.near(end, kHintMm).empty() && std::ranges::any_of(labels_, [&](const Label& label) {
             return point_segment_distance(label.at, wire.a, wire.b) <= kTouchMm;
           });
  }

  /// What the wire end may have been meant for.
  std::string nearest_hint(Point end) const {
    double nearest = kFarAway;
    std::string name;
    Point at;
    const auto look_at = [&](const LineIndex& index, const auto& items, const auto& name_of) {
      for (const std::size_t i : index.near(end, kHintMm)) {
        // Pins are looked at before labels and an equal distance doesn't replace the earlier hit,
        // so a pin wins a tie with a label.
        if (index.distance_to(i, end) >= nearest) continue;
        nearest = index.distance_to(i, end);
        name = name_of(items[i]);
        at = items[i].at;
      }
    };
    look_at(pin_index_, pins_, [](const DrawnPin& pin) { return fill("pin {}.{}", {pin.ref, pin.number}); });
    look_at(label_index_, labels_, [](const Label& label) { return "label " + label.text; });
    if (name.empty()) return {};
    return fill("; {} is {} mm away at {}", {name, plain_number_text(rounded(nearest)), place_text(at)});
  }

  std::string sheet_;
  std::vector<Line> wires_;
  std::vector<Label> labels_;
  std::vector<DrawnPin> pins_;
  std::vector<Symbol> symbols_;
  // Must stay declared after the lists above, because the constructor builds several of these from
  // wires_, labels_ and pins_ and members are initialized in declaration order.
  LineIndex wire_index_, end_index_, bus_index_, label_index_, pin_index_, mark_index_;
};

}  // namespace

Json::Array review_drawing(const Json::Array& sheets) {
  Json::Array findings;
  for (const Json& sheet : sheets) {
    // Each sheet gets a review of its own, so equal coordinates on two sheets never count as
    // touching.
    const SheetReview review(sheet);
    review.find_dangling_wire_ends(findings);
    review.find_floating_labels(findings);
    review.find_overlaps(findings);
  }
  return findings;
}

}  // namespace eda
