#include "designs/panel.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/base/members.h"
#include "core/base/text.h"
#include "designs/board_xml.h"
#include "designs/layer_stack.h"
#include "designs/panel_names.h"
#include "designs/panel_outline.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

using namespace lbr;

namespace designs {

namespace {

constexpr std::string_view kIdentifier = "logical_identifier";
constexpr double kEdgeTolerance = 0.05;  // mm
// The add-in's panel_mark.py reads them.
constexpr std::string_view kMark = "ZURN_PANEL", kCopyOf = "ZURN_COPY_OF";

std::vector<LbrPoint> copy_shifts(const Json& plan) {
  if (!plan["copyShift"].is_array()) throw LbrError::refused("the plan has no copyShift");
  std::vector<LbrPoint> shifts;
  for (const Json& shift : plan["copyShift"].items())
    if (shift[0].is_number() && shift[1].is_number()) shifts.push_back({shift[0].as_double(), shift[1].as_double()});
  if (shifts.empty()) throw LbrError::refused("the plan places no copies");
  return shifts;
}

/// Names for copies. A board may have a net "DATA_2" beside "DATA", so a copy's name is
/// made longer until nobody has it.
class CopyNames {
 public:
  explicit CopyNames(const LbrElements& originals, std::string_view key = "name") {
    for (const LbrElement& original : originals) taken_.insert(upper(lbr_attr_text(original.attributes, key)));
  }

  /// `copy` built from 0, the board's own names.
  std::string panel_copy_name(std::size_t copy, const std::string& name) {
    if (copy == 0) return name;
    const std::string suffix = "_" + std::to_string(copy + 1);
    std::string copied = name + suffix;
    while (!taken_.insert(upper(copied)).second) copied += suffix;
    return copied;
  }

 private:
  std::unordered_set<std::string> taken_;
};

LbrElement shifted(const LbrElement& original, LbrPoint shift) {
  LbrElement copy = original;
  shift_element_tree(copy, shift.x, shift.y);
  return copy;
}

/// A panel may be a board for another one, whose notes take the place of its own.
void remove_noted(LbrElement& owner, std::string_view name) {
  owner.children.remove_if([&](const LbrElement& one) { return one.tag == "attribute" && lbr_name(one) == name; });
}

/// In an attribute that isn't printed: what is printed of the part stays as the board has it.
void note(LbrElement& part, std::string_view name, const std::string& text) {
  remove_noted(part, name);
  lbr_element_set(part.children.emplace_front(hidden_attribute(part, name)), "value", text);
}

/// The board's drawing, taken out of it, and put back as often as asked.
class BoardCopies {
 public:
  BoardCopies(LbrElement& board, bool are_cut)
      : plain_(board_section(board, "plain").children),
        elements_(board_section(board, "elements").children),
        signals_(board_section(board, "signals").children),
        drawing_(drawing_for_copies(std::exchange(plain_, {}), are_cut)),
        parts_(std::exchange(elements_, {})),
        nets_(std::exchange(signals_, {})),
        part_names_(parts_),
        part_identifiers_(parts_, kIdentifier),
        net_names_(nets_) {
    for (const LbrElement& part : parts_)
      printed_names_.splice(printed_names_.end(),
                            take_printed_name(further_parts_.emplace_back(part), package_of_part(board, part)));
  }

  void place(std::size_t copy, LbrPoint shift) {
    for (const LbrElement& item : drawing_.plain) plain_.push_back(shifted(item, shift));
    std::unordered_map<std::string, std::string> new_names;
    if (copy > 0)
      for (const LbrElement& name : printed_names_) plain_.push_back(shifted(name, shift));
    for (const LbrElement& part : copy > 0 ? further_parts_ : parts_) {
      const std::string name = part_names_.panel_copy_name(copy, lbr_name(part));
      new_names[lbr_name(part)] = name;
      LbrElement& placed = elements_.emplace_back(shifted(part, shift));
      lbr_element_set(placed, "name", name);
      // Fusion's own names for a part are unique on a board too. Many parts go without a uuid.
      if (const std::string* identifier = lbr_attr(part.attributes, kIdentifier))
        lbr_element_set(placed, kIdentifier, part_identifiers_.panel_copy_name(copy, *identifier));
      if (copy == 0) continue;
      remove_attribute(placed, "uuid");
      note(placed, kCopyOf, lbr_name(part));
    }
    for (const LbrElement& net : nets_) {
      LbrElement& signal = signals_.emplace_back(shifted(net, shift));
      lbr_element_set(signal, "name", net_names_.panel_copy_name(copy, lbr_name(net)));
      for (LbrElement& contact : lbr_children(signal, "contactref"))
        if (const auto found = new_names.find(lbr_attr_text(contact.attributes, "element")); found != new_names.end())
          lbr_element_set(contact, "element", found->second);
    }
  }

  bool outline_left_out() const { return drawing_.outline_left_out; }
  const LbrElements& edges() const { return drawing_.edges; }

 private:
  LbrElements& plain_;
  LbrElements& elements_;
  LbrElements& signals_;
  CopiedDrawing drawing_;
  LbrElements parts_;
  LbrElements further_parts_;  // those of all copies but the first, which print the first one's names
  LbrElements printed_names_;
  LbrElements nets_;
  CopyNames part_names_;
  CopyNames part_identifiers_;
  CopyNames net_names_;
};

/// Copper, silkscreen, solder mask and paste; holes and vias have no layer.
bool is_made(const LbrElement& item) {
  const double layer = lbr_attr_f64(item.attributes, "layer");
  return layer <= 18 || lbr_is_extended_layer(layer) || layer == 21 || layer == 22 || layer == 25 || layer == 26 ||
         (layer >= 29 && layer <= 32);
}

bool lies_beyond(const LbrElement& item, const LbrBox& box) {
  LbrBox places;
  add_places(places, item);
  return !places.empty() && reaches_beyond(places, box);
}

/// The board's own box, as the plan knows it; empty when it doesn't.
LbrBox board_box(const Json& plan, LbrPoint first) {
  const Json &at = plan["boardsAt"][0], &size = plan["boardMm"];
  LbrBox box;
  if (!at.is_array() || !size.is_array()) return box;
  box.add({at[0].as_double() - first.x, at[1].as_double() - first.y});
  box.add({box.low().x + size[0].as_double(), box.low().y + size[1].as_double()});
  return box;
}

bool is_at_bottom(const LbrElement& part) {
  return lbr_attr_text(part.attributes, "rot").find('M') != std::string::npos;  // it is mirrored then
}

/// The box round some of the package's shapes, as the part lies on the board. How wide lines are drawn doesn't count.
template <typename Counts>
LbrBox box_on_board(const LbrElement& part, LbrElement package, Counts counts) {
  package.children.remove_if([&](const LbrElement& shape) { return !counts(shape); });
  if (package.children.empty()) return {};
  for (LbrElement& shape : package.children) remove_attribute(shape, "width");
  const LbrBox turned = rotated_package_extents(package, element_rotation(part.attributes));
  const bool mirrored = is_at_bottom(part);
  const double x = lbr_attr_f64(part.attributes, "x"), y = lbr_attr_f64(part.attributes, "y");
  LbrBox box;
  box.add({x + (mirrored ? -turned.high().x : turned.low().x), y + turned.low().y});
  box.add({x + (mirrored ? -turned.low().x : turned.high().x), y + turned.high().y});
  return box;
}

/// Where the part's pads are, and its body as it is documented and printed; no keep-out round it. Empty for notes and
/// frames, which are placed like parts, but have nothing that holds one on the board.
LbrBox part_box(const LbrElement& part, const LbrElement& package) {
  constexpr double kBesideBody = 0.25;  // mm; so far outside of the body its outline is printed
  const auto has = [&](const char* tag) { return lbr_has_child(package.children, tag); };
  if (!has("smd") && !has("pad") && !has("hole")) return {};
  const auto is_drawn_on = [](const LbrElement& shape, std::string_view top, std::string_view bottom) {
    const std::string& layer = lbr_attr_text(shape.attributes, "layer");
    return shape.tag != "text" && (layer == top || layer == bottom);
  };
  LbrBox box = box_on_board(part, package, [&](const LbrElement& shape) {
    return shape.tag == "smd" || shape.tag == "pad" || is_drawn_on(shape, "51", "52");
  });
  LbrBox printed = box_on_board(part, package, [&](const LbrElement& shape) { return is_drawn_on(shape, "21", "22"); });
  printed.widen(-kBesideBody);
  if (printed.empty()) return box;
  box.add(printed.low());
  box.add(printed.high());
  return box;
}

struct PartBox {
  std::string name;
  LbrBox box;
  bool at_bottom;
};

std::vector<PartBox> part_boxes(const LbrElement& board) {
  std::vector<PartBox> parts;
  for (const LbrElement& part : lbr_contents(board, "elements")) {
    const LbrElement* package = package_of_part(board, part);
    const LbrBox box = package ? part_box(part, *package) : LbrBox();
    if (!box.empty()) parts.push_back({lbr_name(part), box, is_at_bottom(part)});
  }
  return parts;
}

/// How far apart copies in a row must be so that the part meets neither the next one nor a part that reaches out of it.
/// `along` is the row's coordinate.
double room_needed(const PartBox& part, const std::vector<PartBox>& parts, const LbrBox& edge, double LbrPoint::*along,
                   double LbrPoint::*across) {
  const double above = part.box.high().*along - edge.high().*along, below = edge.low().*along - part.box.low().*along;
  double room = std::max(above, below);
  for (const PartBox& other : parts) {
    const bool passes = other.at_bottom != part.at_bottom || other.box.low().*across >= part.box.high().*across ||
                        other.box.high().*across <= part.box.low().*across;
    if (passes) continue;
    const double others_above = other.box.high().*along - edge.high().*along;
    const double others_below = edge.low().*along - other.box.low().*along;
    if (above > 0 && others_below > 0) room = std::max(room, above + others_below);
    if (below > 0 && others_above > 0) room = std::max(room, below + others_above);
  }
  return room;
}

/// A part may reach over the edge, as plugs and antennas do, but not as far as the next copy or a rail.
void find_parts_on_next_copy(const LbrElement& board, const Json& plan, const LbrBox& edge, BuiltPanel& built) {
  if (edge.empty()) return;
  const std::vector<PartBox> parts = part_boxes(board);
  const bool has_rails = plan["railMm"].as_double() > 0;
  for (const PartBox& part : parts) {
    const auto room_along = [&](std::string_view copies, double LbrPoint::*along, double LbrPoint::*across) {
      if (plan[copies].as_int() > 1) return room_needed(part, parts, edge, along, across);
      return has_rails ? room_needed(part, {}, edge, along, across) : 0;
    };
    const double room =
        std::max(room_along("cols", &LbrPoint::x, &LbrPoint::y), room_along("rows", &LbrPoint::y, &LbrPoint::x));
    if (room <= plan["gapMm"].as_double() + kEdgeTolerance) continue;
    built.parts_on_next_copy.push_back(part.name);
    built.gap_needed = std::max(built.gap_needed, std::ceil(room));
  }
}

/// A pour may be drawn beyond the board's edge, which cuts its copper off. A panel has no edge at the tabs, nor round
/// copies that aren't cut, so its corners are drawn back to where its copper ends on the board, if all its sides are
/// upright or level.
void keep_on_board(LbrElement& pour, LbrBox edge) {
  LbrElement* outline = lbr_find_child(pour.children, "polygonoutlineobjects");
  const auto corners = lbr_children(outline ? *outline : pour, "vertex");
  const auto number = [&](std::size_t i, std::string_view key) {
    return lbr_attr_f64(corners[i % corners.size()].get().attributes, key);
  };
  edge.widen(-lbr_attr_f64(pour.attributes, "width") / 2);
  const LbrPoint low = edge.low(), high = edge.high();
  std::vector<LbrPoint> kept;
  LbrBox left;
  for (std::size_t i = 0; i < corners.size(); ++i) {
    const double x = number(i, "x"), y = number(i, "y");
    const bool is_square = x == number(i + 1, "x") || y == number(i + 1, "y");
    if (!is_square || number(i, "curve") != 0) return;
    const LbrPoint corner{std::clamp(x, low.x, high.x), std::clamp(y, low.y, high.y)};
    kept.push_back(corner);
    left.add(corner);
  }
  if (left.empty() || !(left.high().x > left.low().x && left.high().y > left.low().y)) return;
  for (std::size_t i = 0; i < corners.size(); ++i) {
    lbr_element_set(corners[i], "x", num_text(kept[i].x));
    lbr_element_set(corners[i], "y", num_text(kept[i].y));
  }
}

void keep_pours_on_board(LbrElement& board, LbrBox edge) {
  if (edge.empty()) return;
  for (const LbrElement& rule : lbr_contents(board, "designrules"))
    if (lbr_name(rule) == "mdCopperDimension")
      edge.widen(-length_mm(lbr_attr_text(rule.attributes, "value")).value_or(0));
  for (LbrElement& signal : board_section(board, "signals").children)
    for (const char* pour : {"polygon", "polygonpour"})
      for (LbrElement& one : lbr_children(signal, pour)) keep_on_board(one, edge);
}

std::set<std::string> beyond_board(const LbrElement& board, LbrBox box) {
  if (box.empty()) return {};
  box.widen(kEdgeTolerance);

  std::set<std::string> found;
  const auto look_at = [&](const LbrElement& item, const std::string& owner) {
    if (!is_made(item) || !lies_beyond(item, box)) return;
    const std::string& layer = lbr_attr_text(item.attributes, "layer");
    found.insert(item.tag + owner + (layer.empty() ? "" : " on layer " + layer));
  };
  for (const LbrElement& item : lbr_contents(board, "plain")) look_at(item, "");
  for (const LbrElement& signal : lbr_contents(board, "signals"))
    for (const LbrElement& item : signal.children) look_at(item, " of " + lbr_name(signal));
  return found;
}

/// Without rails the slots between the copies end at the panel's edge, which then is the copies' own.
void draw_panel_outline(LbrElements& plain, const Json& plan, const LbrElements& edges,
                        const std::vector<LbrPoint>& shifts) {
  const Json& size = plan["panelMm"];
  if (!size[0].is_number() || !size[1].is_number()) throw LbrError::refused("the plan has no panelMm");
  const LbrPoint far{size[0].as_double(), size[1].as_double()};
  const bool has_open_slots = plan["separation"]["kind"] == Json("tabs") && !(plan["railMm"].as_double() > 0);
  if (!has_open_slots || edges.empty()) return lbr_draw_outline(plain, {0, 0}, far, {0.1, kOutlineLayer});
  const auto lies_at = [](const LbrElement& line, std::string_view from, std::string_view to, double side) {
    return std::abs(lbr_attr_f64(line.attributes, from) - side) < kEdgeTolerance &&
           std::abs(lbr_attr_f64(line.attributes, to) - side) < kEdgeTolerance;
  };
  for (const LbrPoint shift : shifts) {
    for (const LbrElement& edge : edges) {
      const LbrElement line = shifted(edge, shift);
      if (lies_at(line, "x1", "x2", 0) || lies_at(line, "x1", "x2", far.x) || lies_at(line, "y1", "y2", 0) ||
          lies_at(line, "y1", "y2", far.y))
        plain.push_back(line);
    }
  }
}

std::string number_text(const Json& item, std::string_view key, double fallback = 0) {
  return num_text(item[key].as_double(fallback));
}

void draw_cuts(LbrElements& plain, const Json& outline_layer) {
  for (const Json& line : outline_layer["lines"].items())
    plain.push_back(lbr_wire({line["x1"].as_double(), line["y1"].as_double()},
                             {line["x2"].as_double(), line["y2"].as_double()},
                             {line["width"].as_double(0.1), kOutlineLayer}));
  for (const Json& note : outline_layer["texts"].items()) {
    LbrElement text = lbr_element_with_attrs("text", {{"x", number_text(note, "x")},
                                                      {"y", number_text(note, "y")},
                                                      {"size", number_text(note, "size", 1)},
                                                      {"layer", std::string(kOutlineLayer)}});
    if (std::abs(note["rotation"].as_double()) > 1e-9)
      lbr_element_set(text, "rot", "R" + number_text(note, "rotation"));
    text.text = text_member(note, "text");
    plain.push_back(std::move(text));
  }
}

std::size_t drill_holes(LbrElements& plain, const Json& holes) {
  for (const Json& hole : holes.items())
    plain.push_back(lbr_element_with_attrs(
        "hole",
        {{"x", number_text(hole, "x")}, {"y", number_text(hole, "y")}, {"drill", number_text(hole, "drill", 0.5)}}));
  return holes.items().size();
}

/// A dot of top copper in an opening of the solder mask, twice as wide.
void draw_fiducial(LbrElements& plain, const Json& at) {
  for (const auto& [radius, layer] : {std::pair("0.5", "1"), std::pair("1", "29")})
    plain.push_back(lbr_element_with_attrs("circle", {{"x", number_text(at, "x")},
                                                      {"y", number_text(at, "y")},
                                                      {"radius", radius},
                                                      {"width", "0"},
                                                      {"layer", layer}}));
}

/// From one copy to the next, in x and in y.
Json copy_pitch(const Json& plan) {
  const double gap = plan["gapMm"].as_double();
  return Json::array({plan["boardMm"][0].as_double() + gap, plan["boardMm"][1].as_double() + gap});
}

/// What the panel's drawing doesn't show.
void mark_panel(LbrElement& board, const Json& plan, const BuiltPanel& built, const Json& of) {
  Json broken = Json::array();
  for (const Json& rule : plan["jlcpcb"]["rules"].items())
    if (!rule["ok"].is_true()) broken.push_back(rule);
  LbrElement* attributes = lbr_find_child(board.children, "attributes");
  if (!attributes) {
    const auto after = std::ranges::find(board.children, "libraries", &LbrElement::tag);
    attributes = &*board.children.insert(after == board.children.end() ? after : std::next(after),
                                         lbr_element_new("attributes"));
  }
  const Json mark = Json::object({{"of", of},
                                  {"rows", plan["rows"]},
                                  {"cols", plan["cols"]},
                                  {"separation", plan["separation"]["kind"]},
                                  {"firstShift", plan["copyShift"][0]},
                                  {"pitchMm", copy_pitch(plan)},
                                  {"rules", broken},
                                  {"warnings", plan["warnings"]},
                                  {"outlineLeftOut", built.outline_left_out},
                                  {"onePlate", built.one_plate},
                                  {"beyondBoard", Json::Array(built.beyond_board.begin(), built.beyond_board.end())},
                                  {"partsOnNextCopy", built.parts_on_next_copy},
                                  {"gapNeeded", built.gap_needed}});
  remove_noted(*attributes, kMark);
  attributes->children.push_front(
      lbr_element_with_attrs("attribute", {{"name", std::string(kMark)}, {"value", json_text(mark)}}));
}

}  // namespace

BuiltPanel build_panel(LbrElement& document, const Json& plan, const Json& of, const Json& parts) {
  const std::vector<LbrPoint> shifts = copy_shifts(plan);
  LbrElement& board = board_of(document);
  board.children.remove_if([](const LbrElement& child) { return child.tag == "boardshape"; });
  BuiltPanel built;
  const LbrBox edge = board_box(plan, shifts.front());
  find_parts_on_next_copy(board, plan, edge, built);
  keep_pours_on_board(board, edge);
  built.beyond_board = beyond_board(board, edge);
  for (LbrElement& part : board_section(board, "elements").children) {
    remove_noted(part, kCopyOf);
    if (const Json* told = parts.find(lbr_name(part))) note(part, kToldPart, json_text(*told));
  }
  const bool are_cut = plan["separation"]["kind"] != Json("none");
  BoardCopies copies(board, are_cut);
  for (std::size_t i = 0; i < shifts.size(); ++i) copies.place(i, shifts[i]);

  LbrElements& plain = board_section(board, "plain").children;
  draw_panel_outline(plain, plan, copies.edges(), shifts);
  draw_cuts(plain, plan["outlineLayer"]);
  built.outline_left_out = copies.outline_left_out();
  built.one_plate = !are_cut && (shifts.size() > 1 || plan["railMm"].as_double() > 0);
  mark_panel(board, plan, built, of);
  built.copies = shifts.size();
  built.parts = board_section(board, "elements").children.size();
  built.holes = drill_holes(plain, plan["holes"]) + drill_holes(plain, plan["toolingHoles"]);
  built.fiducials = plan["fiducials"].items().size();
  for (const Json& fiducial : plan["fiducials"].items()) draw_fiducial(plain, fiducial);
  return built;
}

}  // namespace designs
