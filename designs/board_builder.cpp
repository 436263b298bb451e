/*
 * Adds parts, connections and short wires to a board document, which it makes first if there is
 * none. The parts already there are indexed by name, the new ones join that index as they are
 * placed, and pads are then looked up through it to connect them. A second index tells which
 * signal holds a pad, and must change together with the document. Wishes that can't be met for a
 * pad go into the report and the work continues, while a name already taken or an unknown
 * footprint throws. The outline comes last, since it depends on where the new parts lie.
 */
#include "designs/board_builder.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "core/base/text.h"
#include "designs/board_xml.h"
#include "designs/templates.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/xml.h"

using namespace lbr;

namespace designs {

namespace {

constexpr double kOutlineMargin = 2;

/// A part on the board. The elements it points to are the board's own.
struct IndexedPart {
  // As written on the board; the index that holds the part uses capitals.
  std::string name;
  const LbrElement* package = nullptr;
  LbrPoint at;
  double rotation = 0;
};

// The low corner comes first, then the high one, each as x and y.
Json box_json(const LbrBox& box) { return Json::array({box.low().x, box.low().y, box.high().x, box.high().y}); }

/// Whether two elements are the same but for the layout of their files.
bool is_same_element(const LbrElement& a, const LbrElement& b) {
  // Children are compared in pairs and in order, so the same children in another order count as a
  // difference.
  return a.tag == b.tag && a.attributes == b.attributes && trim(a.text) == trim(b.text) &&
         std::ranges::equal(a.children, b.children, is_same_element);
}

/// Whether two packages have the same pads and drawing.
bool is_same_footprint(LbrElement a, LbrElement b) {
  // Both parameters are copies, so the descriptions can be dropped without touching the board or
  // the library.
  for (LbrElement* package : {&a, &b})
    package->children.remove_if([](const LbrElement& child) { return child.tag == "description"; });
  return std::ranges::equal(a.children, b.children, is_same_element);
}

/// The library's 3D package for `package` that has an address.
const LbrElement* find_package3d(const LbrElement& library, std::string_view package) {
  const LbrElement* packages3d = lbr_find_deep(library, "packages3d");
  if (!packages3d) return nullptr;
  // A 3D package without an address is passed over, as a later one for the same package may have
  // one.
  for (const LbrElement& package3d : lbr_children(*packages3d, "package3d"))
    if (is_body_of(package3d, package) && !package3d_link(package3d).empty()) return &package3d;
  return nullptr;
}

// Serves one build. It refers to the caller's document and input, which must outlive it, and its
// indexes point to elements inside the document. Those pointers are kept while siblings are
// appended, so the container of children must not move its elements when it grows.
class BoardBuilder {
 public:
  // Members are initialised in the order of their declaration: own_library reads input_ and
  // libraries_, so library_ has to stay declared after both.
  BoardBuilder(LbrElement& document, const BoardBuildInput& input)
      : input_(input),
        document_(document),
        board_(board_of(document)),
        plain_(board_section(board_, "plain")),
        libraries_(board_section(board_, "libraries")),
        elements_(board_section(board_, "elements")),
        signals_(board_section(board_, "signals")),
        library_(own_library()) {}

  // The order matters. Existing parts are indexed before new ones are placed, so that a taken name
  // is noticed; contacts are indexed before pads are assigned, so that no pad gets a second
  // signal. Stubs follow the assignments, to join the net that a pad has just been given. The
  // report is moved out at the end, so this can be called once.
  BoardBuildReport build(bool is_new) {
    index_parts();
    for (const PlacedPart& part : input_.parts) place(part);
    index_contacts();
    for (const auto& [signal, pads] : input_.assigns)
      for (const auto& [element, pad] : pads) assign(signal, element, pad);
    for (const PadStub& stub : input_.stubs) draw_stub(stub);
    if (is_new) {
      // A new board gets the outline it was given, which isn't grown: parts that reach beyond it
      // are just reported.
      plain_.children.insert(plain_.children.end(), input_.outline.begin(), input_.outline.end());
      report_.outside_outline = parts_beyond(box_around(outline_wires_of(plain_)));
    } else if (!input_.parts.empty()) {
      fit_outline();
    }
    return std::move(report_);
  }

 private:
  LbrElement& own_library() {
    // Found regardless of case, so a library that differs from the input's name in case alone is
    // used again instead of doubled.
    LbrElement* library = lbr_find_named_ci(libraries_.children, "library", input_.library_name);
    if (!library)
      library = &libraries_.children.emplace_back(lbr_element_with_attrs("library", {{"name", input_.library_name}}));
    lbr_container_elem(*library, "packages");
    return *library;
  }

  // Keys are in capitals, so r1 and R1 are the same part.
  void index_parts() {
    for (const LbrElement& element : lbr_children(elements_, "element")) {
      const LbrPoint at{lbr_attr_f64(element.attributes, "x"), lbr_attr_f64(element.attributes, "y")};
      // One without a package has no pads either, but its name is taken.
      parts_[upper(lbr_name(element))] = {lbr_name(element), package_of_part(board_, element), at,
                                          element_rotation(element.attributes)};
    }
  }

  const LbrElement& library_package(std::string_view footprint) const {
    if (const LbrElement* package = lbr_find_named_ci(library_packages(input_.library).children, "package", footprint))
      return *package;
    throw LbrError::refused(fill("footprint {} is not in the library", {footprint}));
  }

  /// The board's own copy of a package of the library.
  const LbrElement& bring_package(const LbrElement& wanted) {
    LbrElement& packages = lbr_container_elem(library_, "packages");
    const std::string& name = lbr_name(wanted);
    const LbrElement* known = lbr_find_named_ci(packages.children, "package", name);
    if (!known) {
      report_.packages_added.push_back(name);
      return packages.children.emplace_back(wanted);
    }
    // The board's own copy wins, because parts already there use it. A new part therefore gets the
    // board's drawing, and the report names the package once however many parts use it.
    if (!is_same_footprint(*known, wanted) && !listed(report_.packages_differ, name))
      report_.packages_differ.push_back(name);
    return *known;
  }

  static bool listed(const Json& names, const std::string& name) {
    return std::ranges::any_of(names.items(), [&](const Json& item) { return item.as_text() == name; });
  }

  /// Copies a package's 3D package too and answers its address, or nothing.
  std::string bring_package3d(std::string_view package) {
    // The address answered is the library's, even if the board already had a 3D package of that
    // name and none was copied.
    const LbrElement* package3d = find_package3d(input_.library, package);
    if (!package3d) return {};
    LbrElement& own = lbr_container_elem(library_, "packages3d");
    if (!lbr_find_named_ci(own.children, "package3d", lbr_name(*package3d))) own.children.push_back(*package3d);
    return package3d_link(*package3d);
  }

  // The name is checked before anything is added. As each placed part enters the index at the end,
  // this also refuses a name that occurs twice in the input.
  void place(const PlacedPart& part) {
    if (parts_.contains(upper(part.name))) throw LbrError::refused(part.name + " is already on the board");
    const LbrElement wanted = lbr_package_for(document_, library_package(part.footprint), input_.library);
    const LbrElement& package = bring_package(wanted);
    LbrElement element = lbr_element_with_attrs("element", {{"name", part.name},
                                                            {"library", lbr_name(library_)},
                                                            {"package", lbr_name(package)},
                                                            {"value", part.value},
                                                            {"x", num_text(part.at.x)},
                                                            {"y", num_text(part.at.y)}});
    // A library from the cloud goes by its address as well.
    if (const std::string& urn = lbr_attr_text(library_.attributes, "urn"); !urn.empty())
      lbr_element_set(element, "library_urn", urn);
    // fmod keeps the sign, so a negative rest is moved up by a full turn: -90 is written as R270,
    // and 450 as R90.
    const double turned = std::fmod(part.rotation, 360);
    const std::string rotation = num_text(turned < 0 ? turned + 360 : turned);
    if (rotation != "0" && rotation != "360")  // as which 359.99999 is written
      lbr_element_set(element, "rot", "R" + rotation);
    const std::string link = bring_package3d(lbr_name(wanted));
    if (!link.empty()) lbr_element_set(element, "package3d_urn", link);
    elements_.children.push_back(std::move(element));
    // Points to the board's copy of the package and not to `wanted`, which ends with this call.
    parts_[upper(part.name)] = {part.name, &package, part.at, part.rotation};
  }

  void index_contacts() {
    // The signals are taken by reference, as the index keeps their addresses for wires and
    // contacts added later.
    for (LbrElement& signal : lbr_children(signals_, "signal"))
      for (const LbrElement& contact : lbr_children(signal, "contactref"))
        signal_of_[contact_key(lbr_attr_text(contact.attributes, "element"),
                               lbr_attr_text(contact.attributes, "pad"))] = &signal;
  }

  // The line break keeps the two names apart: without it, pad 12 of R1 and pad 2 of R11 would both
  // be R112. The pad keeps its case, the part doesn't.
  static std::string contact_key(std::string_view element, std::string_view pad) {
    return upper(element) + '\n' + std::string(pad);
  }

  const IndexedPart* find_part(std::string_view name) const {
    const auto found = parts_.find(upper(name));
    return found == parts_.end() ? nullptr : &found->second;
  }

  // Nothing for an unknown part, a part without a package or an unknown pad. A pad's place is
  // given within its package and is turned and moved with the part.
  std::optional<LbrPoint> pad_position(std::string_view element, std::string_view pad) const {
    const IndexedPart* part = find_part(element);
    if (!part || !part->package) return std::nullopt;
    for (const PadPlace& place : package_pads(*part->package))
      if (place.name == pad) return on_board(place.at, part->at, part->rotation);
    return std::nullopt;
  }

  void connect(LbrElement& signal, const IndexedPart& part, const std::string& pad) {
    signal.children.push_back(lbr_element_with_attrs("contactref", {{"element", part.name}, {"pad", pad}}));
    // Keeps the index in step with the document, or a later assignment of this pad would put it
    // into a second signal.
    signal_of_[contact_key(part.name, pad)] = &signal;
  }

  // A pad that is already in a signal stays there. Asking for the same signal again changes
  // nothing and reports nothing; asking for another is a conflict. Names of nets are compared
  // exactly, so GND and gnd conflict.
  void assign(const std::string& signal, const std::string& element, const std::string& pad) {
    const std::string pin = element + "." + pad;
    const auto unknown = [&](const char* why) {
      report_.unknown_pins.push_back(Json::object({{"pin", pin}, {"net", signal}, {"why", why}}));
    };
    const IndexedPart* part = find_part(element);
    if (!part) return unknown("no such part on the board");
    if (!pad_position(element, pad)) return unknown("the footprint has no pad of that name");
    if (signal.empty()) return unknown("the net has no name");
    const auto taken = signal_of_.find(contact_key(element, pad));
    if (taken == signal_of_.end()) return connect(signal_named(signals_, signal), *part, pad);
    const std::string& already = lbr_name(*taken->second);
    if (already != signal)
      report_.conflicts.push_back(Json::object({{"pin", pin}, {"want", signal}, {"already", already}}));
  }

  void draw_stub(const PadStub& stub) {
    const std::optional<LbrPoint> from = pad_position(stub.element, stub.pad);
    if (!from) {
      report_.unknown_pins.push_back(Json::object(
          {{"pin", stub.element + "." + stub.pad}, {"why", "stub: the footprint has no pad of that name"}}));
      return;
    }
    // Can't be null here, since pad_position has just found the same part.
    const IndexedPart& part = *find_part(stub.element);
    const std::string key = contact_key(stub.element, stub.pad);
    // A pad in no signal needs one to hold the wire: pad 2 of R1 gets STUB_R1_2.
    if (!signal_of_.contains(key))
      connect(signal_named(signals_, fill("STUB_{}_{}", {stub.element, stub.pad})), part, stub.pad);
    // The entry exists by now, because connect has made it where it was missing. The wire's end is
    // an offset from the part's origin along the board's axes, to which the part's rotation isn't
    // applied: (3, 0) for a part at (10, 20) ends at (13, 20).
    signal_of_[key]->children.push_back(lbr_element_with_attrs("wire", {{"x1", num_text(from->x)},
                                                                        {"y1", num_text(from->y)},
                                                                        {"x2", num_text(part.at.x + stub.to.x)},
                                                                        {"y2", num_text(part.at.y + stub.to.y)},
                                                                        {"width", "0.2"},
                                                                        {"layer", "1"}}));
  }

  // For parts that place has put on the board, which are therefore in the index and have a
  // package.
  LbrBox box_of(const PlacedPart& placed) const {
    const IndexedPart& part = *find_part(placed.name);
    const LbrBox local = rotated_package_extents(*part.package, part.rotation);
    LbrBox box;
    for (const LbrPoint corner : {local.low(), local.high()}) box.add({part.at.x + corner.x, part.at.y + corner.y});
    return box;
  }

  static LbrBox box_around(const std::vector<LbrElement*>& wires) {
    LbrBox box;
    for (const LbrElement* wire : wires) add_places(box, *wire);
    return box;
  }

  // Looks at the parts of this build alone; older ones may lie outside without being named.
  Json parts_beyond(const LbrBox& outline) const {
    Json beyond = Json::array();
    for (const PlacedPart& part : input_.parts)
      if (reaches_beyond(box_of(part), outline)) beyond.push_back(part.name);
    return beyond;
  }

  /// Grows a rectangular outline around the new parts; of any other it says who lies outside.
  void fit_outline() {
    const std::vector<LbrElement*> wires = outline_wires_of(plain_);
    // Without an outline there is nothing to grow or to compare with.
    if (wires.empty()) return;
    const LbrBox outline = box_around(wires);
    const Json outside = parts_beyond(outline);
    if (outside.empty()) return;
    if (!is_plain_rectangle(wires)) {
      report_.outside_outline = outside;
      return;
    }
    // Takes in all new parts and not just those outside, so one that lies inside but close to an
    // edge can push that edge out by its margin. Growing starts from the old outline, which keeps
    // it from shrinking.
    LbrBox parts;
    for (const PlacedPart& part : input_.parts) {
      const LbrBox box = box_of(part);
      parts.add(box.low());
      parts.add(box.high());
    }
    parts.widen(kOutlineMargin);
    LbrBox grown = outline;
    grown.add(parts.low());
    grown.add(parts.high());
    report_.outline_grown = Json::object({{"fromMm", box_json(outline)}, {"toMm", box_json(grown)}});
    draw_rectangle(wires, grown);
  }

  static bool is_plain_rectangle(const std::vector<LbrElement*>& wires) {
    // draw_rectangle relies on the count of four. The tolerance lets coordinates differ by
    // rounding.
    return wires.size() == 4 && std::ranges::all_of(wires, [](const LbrElement* wire) {
             const auto at = [&](std::string_view key) { return lbr_attr_f64(wire->attributes, key); };
             return at("curve") == 0 && (std::abs(at("x1") - at("x2")) < 1e-6 || std::abs(at("y1") - at("y2")) < 1e-6);
           });
  }

  static void draw_rectangle(const std::vector<LbrElement*>& wires, const LbrBox& box) {
    const std::string* old_width = lbr_attr(wires.front()->attributes, "width");
    // A copy, because the loop replaces the attributes of the first wire, to which old_width
    // points.
    const std::string width = old_width ? *old_width : "0.1";
    const LbrPoint corners[] = {box.low(), {box.high().x, box.low().y}, box.high(), {box.low().x, box.high().y}};
    for (int i = 0; i < 4; ++i) {
      // The remainder closes the rectangle: the last wire runs from corner 3 back to corner 0. The
      // four elements stay where they are in the document, but their attributes are replaced as a
      // whole.
      const LbrPoint from = corners[i], to = corners[(i + 1) % 4];
      wires[i]->attributes = {{"x1", num_text(from.x)}, {"y1", num_text(from.y)},
                              {"x2", num_text(to.x)},   {"y2", num_text(to.y)},
                              {"width", width},         {"layer", std::string(kOutlineLayer)}};
    }
  }

  const BoardBuildInput& input_;
  const LbrElement& document_;
  LbrElement& board_;
  LbrElement& plain_;
  LbrElement& libraries_;
  LbrElement& elements_;
  LbrElement& signals_;
  LbrElement& library_;
  std::unordered_map<std::string, IndexedPart> parts_;      // by the name in capitals
  std::unordered_map<std::string, LbrElement*> signal_of_;  // by contact_key
  BoardBuildReport report_;
};

}  // namespace

// Changes the caller's board in place, and fills it if it was empty. Whether it was has to be
// noted first, as it decides how the outline is treated.
BoardBuildReport board_document_build(std::optional<LbrElement>& board, const BoardBuildInput& input) {
  const bool is_new = !board;
  if (is_new) board = lbr_parse(empty_board(input.layer_setup));
  return BoardBuilder(*board, input).build(is_new);
}

}  // namespace designs
