// Walks an SVG document and collects what is drawn filled.

#include <algorithm>

#include "core/base/one_of.h"
#include "core/base/text.h"
#include "core/base/xml.h"
#include "eda-checks/base/check_input.h"
#include "eda-checks/writers/svg_shapes.h"
#include "eda-checks/writers/svg_syntax.h"

namespace eda {
namespace {

// Builds the element tree from the XML reader's calls. `open_` is the path from the root to the
// innermost open element. Its pointers stay valid while the `children` vectors grow, because a new
// child is only appended once its earlier siblings are closed and off the stack.
class SvgBuilder : public XmlVisitor {
 public:
  void start_element(std::string_view tag, const std::vector<XmlAttribute>& attributes) override {
    SvgElement& element = open_.empty() ? root : open_.back()->children.emplace_back();
    element.name = tag;
    // Names are kept without a prefix, so a namespaced attribute could be mistaken for the plain
    // one of the same name; it is dropped here.
    for (const XmlAttribute& attribute : attributes)
      if (!attribute.has_namespace) element.attributes.emplace_back(attribute.name, attribute.value);
    open_.push_back(&element);
  }
  // Each call must follow its own start_element: pop_back on an empty vector is undefined.
  void end_element() override { open_.pop_back(); }

  SvgElement root;

 private:
  std::vector<SvgElement*> open_;
};

/// From the `style` attribute, else from the one of that name.
std::optional<std::string> svg_style_value(const SvgElement& element, std::string_view property) {
  // A style declaration beats the attribute: `fill="red" style="fill: none"` gives "none".
  if (const std::string* style = element.attribute("style")) {
    for (const std::string& piece : split(*style, ";")) {
      const std::size_t colon = piece.find(':');
      if (colon != std::string::npos && trim(std::string_view(piece).substr(0, colon)) == property)
        return std::string(trim(std::string_view(piece).substr(colon + 1)));
    }
  }
  const std::string* value = element.attribute(property);
  return value ? std::optional(std::string(trim(*value))) : std::nullopt;
}

// A missing value and the word "inherit" both take the parent's. The parent's string already holds
// what came down from further up, so one step is enough.
std::string inherited(const SvgElement& element, std::string_view property, const std::string& from_parent) {
  const auto own = svg_style_value(element, property);
  return own && *own != "inherit" ? *own : from_parent;
}

/// Millimetres per user unit, from the document's width.
std::optional<double> unit_factor(const SvgElement& root) {
  // CSS counts 96 pixels to the inch. Widths in %, em or ex have no fixed size and so no entry.
  static constexpr std::pair<std::string_view, double> kUnits[] = {
      {"", 25.4 / 96}, {"px", 25.4 / 96}, {"in", 25.4}, {"cm", 10}, {"mm", 1}, {"pt", 25.4 / 72}, {"pc", 25.4 / 6}};
  const std::string* text = root.attribute("width");
  const auto width = text ? svg_length(*text) : std::nullopt;
  // The lambda tests `width` first, so a missing width matches no entry and the return below keeps
  // `width->` from being used on nothing.
  const auto* unit = std::find_if(std::begin(kUnits), std::end(kUnits),
                                  [&](const auto& u) { return width && u.first == width->unit; });
  if (unit == std::end(kUnits)) return std::nullopt;
  double units = width->number;
  if (const std::string* view_box = root.attribute("viewBox")) {
    // The four numbers of a viewBox read as two points, the second being width and height. With
    // width="100mm" and viewBox "0 0 200 100", `units` is 200 and the factor 100 * 1 / 200 = 0.5
    // mm.
    const Ring corners = svg_points(*view_box);
    if (corners.size() == 2) units = corners[1].x;
  }
  // Without a viewBox the number cancels out and leaves the unit's own factor. The test keeps a
  // zero width from dividing by zero.
  return units > 0 ? std::optional(width->number * unit->second / units) : std::nullopt;
}

// Walks the tree with a stack of its own instead of recursion. Each frame carries the transform,
// fill and visibility worked out so far, so an element never looks further up than its parent.
class SvgWalk {
 public:
  SvgWalk(double tolerance, SvgReading& reading) : tolerance_(tolerance), reading_(reading) {}

  /// Groups come after the shapes beside them, the last group first.
  void run(const SvgElement& root) {
    open_.push_back({&root, {}, inherited(root, "fill", ""), inherited(root, "visibility", "")});
    while (!open_.empty()) {
      // A copy, since visit() pushes onto `open_` and could move a frame that was only referred
      // to.
      const Frame frame = open_.back();
      open_.pop_back();
      for (const SvgElement& child : frame.element->children) visit(child, frame);
    }
  }

 private:
  struct Frame {
    const SvgElement* element;
    SvgTransform transform;  // to the document's units
    std::string fill, visibility;
  };

  void skip(const SvgElement& element, std::string_view why) {
    reading_.skipped.push_back(Json::object({{"element", element.name}, {"why", why}}));
  }

  // The order of the tests matters: `display: none` drops an element with all its children because
  // the group is never pushed, and without a note in `skipped`.
  void visit(const SvgElement& element, const Frame& parent) {
    std::string problem;
    const std::string* own = element.attribute("transform");
    const auto transform = svg_transform(own ? std::string_view(*own) : std::string_view(), problem);
    if (!transform) return skip(element, "transform not read: " + problem);
    if (svg_style_value(element, "display") == "none") return;
    // The parent's transform stands on the left, so a point passes through the element's own
    // first.
    const Frame frame{&element, parent.transform * *transform, inherited(element, "fill", parent.fill),
                      inherited(element, "visibility", parent.visibility)};
    const std::string& name = element.name;
    // Groups are pushed before visibility is tested, since a child of a hidden group may make
    // itself visible again.
    if (is_one_of(name, {"g", "a", "switch"})) return open_.push_back(frame);
    if (is_one_of(name, {"defs", "clipPath", "mask", "pattern", "symbol", "marker", "title", "desc", "metadata",
                         "style", "linearGradient", "radialGradient", "filter"}))
      return;
    if (name == "text") return skip(element, "text: convert it to paths first");
    if (name == "image") return skip(element, "a bitmap image");
    if (name == "use" || name == "foreignObject") return skip(element, "not imported");
    if (name == "line") return skip(element, "a line has no area");
    if (frame.visibility == "hidden") return;
    // Only the word "none" counts as unfilled. An empty string means that no ancestor set a fill,
    // and SVG then fills with black.
    if (frame.fill == "none") {
      const std::string* id = element.attribute("id");
      reading_.skipped.push_back(Json::object({{"element", name},
                                               {"id", id ? Json(*id) : Json()},
                                               {"why", "no fill (stroke only): give the SVG filled shapes"}}));
      return;
    }
    if (!is_one_of(name, {"path", "rect", "circle", "ellipse", "polygon", "polyline"}))
      return skip(element, "not a shape this import reads");
    add_shape(frame);
  }

  void add_shape(const Frame& frame) {
    std::string problem;
    // The shape is flattened in its own units and transformed afterwards, so the tolerance is
    // divided by the scale: 0.01 under a scale of 10 becomes 0.001. The inner bound prevents a
    // division by zero for a flat transform, the outer one an excessive number of steps.
    const double tolerance = std::max(tolerance_ / std::max(frame.transform.scale(), 1e-12), 1e-6);
    const auto rings = svg_shape_rings(*frame.element, tolerance, problem);
    if (!rings) return skip(*frame.element, "path data not read: " + problem);
    for (Ring ring : *rings) {
      if (ring.size() < 3) continue;
      for (Point& p : ring) p = frame.transform.apply(p);
      points_ += ring.size();
      reading_.rings.push_back(std::move(ring));
    }
    // `points_` runs over all shapes, so many small ones are refused just like a single huge one.
    if (points_ > kMostSvgPoints)
      refuse("bad_svg",
             fill("the shapes have more than {} points: raise toleranceMm", {std::to_string(kMostSvgPoints)}));
  }

  double tolerance_;
  SvgReading& reading_;
  std::vector<Frame> open_;
  std::size_t points_ = 0;
};

}  // namespace

SvgReading svg_collect_shapes(std::string_view text, double tolerance) {
  SvgBuilder builder;
  if (const std::string problem = read_xml(text, builder); !problem.empty())
    refuse("bad_svg", "not an SVG: " + problem);
  if (builder.root.name != "svg") refuse("bad_svg", "the document's root is not <svg>");
  // The rings stay in the document's units; the factor is handed over beside them and not applied.
  SvgReading reading{.mm_per_unit = unit_factor(builder.root), .rings = {}};
  SvgWalk(tolerance, reading).run(builder.root);
  return reading;
}

}  // namespace eda
