/*
 * Changes the pads, graphics and description of one footprint in the library tree, then carries
 * the new pad numbers into the devices that use it. PadEditor works through a request in a fixed
 * order: edits and deletions, additions, renumbering, so a number freed by one step can be taken
 * in the next. Meanwhile PadTrail remembers which element had which number at the start. The
 * connects are rewritten once, from the first numbers to the final ones, and only then are new
 * pads joined to pins. Elements are changed in place, and their addresses serve as their identity
 * throughout.
 */
#include "lbr/footprint_editor.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <set>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/footprint_graphics.h"
#include "lbr/fusion_form.h"
#include "lbr/json_pad.h"
#include "lbr/pad_outlines.h"
#include "lbr/pin_pads.h"

namespace lbr {

namespace {

const std::string& number_of(const LbrElement& pad) { return lbr_name(pad); }

// Leaves out holes, which have no number. The pointers stay good while other children are added or
// removed, because the children are a linked list.
std::vector<LbrElement*> pads_of(LbrElement& package) {
  std::vector<LbrElement*> pads;
  for (LbrElement& child : package.children)
    if (lbr_is_pad_tag(child.tag)) pads.push_back(&child);
  return pads;
}

/// The first pad with that number. Null when there is none.
LbrElement* find_pad(LbrElement& package, std::string_view number) {
  for (LbrElement* pad : pads_of(package))
    if (number_of(*pad) == number) return pad;
  return nullptr;
}

/// Where the pads went that the footprint had before the edit. Connects follow the pad
/// itself: a number may change twice, or go to another pad meanwhile.
class PadTrail {
 public:
  // Has to be built before the first edit. When several pads share a number, only the first is
  // followed, as a connect can't tell them apart.
  explicit PadTrail(LbrElement& package) {
    std::set<std::string> seen;
    for (const LbrElement* pad : pads_of(package))
      if (seen.insert(number_of(*pad)).second) pads_.push_back({number_of(*pad), pad});
  }
  // Tells whether this very pad had the number at the start, whatever it is called now.
  bool had(const LbrElement* pad, std::string_view number) const {
    return std::ranges::any_of(pads_,
                               [&](const Pad& each) { return each.element == pad && each.old_number == number; });
  }
  // Only the element is cleared. The old number stays, so that deleted() can report it and
  // replace() can hand it to a new pad.
  void forget(const LbrElement* deleted) {
    for (Pad& pad : pads_)
      if (pad.element == deleted) pad.element = nullptr;
  }
  /// A new pad takes the pin of the deleted one whose number it has.
  bool replace(const LbrElement* added) {
    for (Pad& pad : pads_)
      if (!pad.element && pad.old_number == number_of(*added)) {
        // From here on the new pad counts as the old one. When pad 3 is deleted and a new 3 added,
        // the connects keep their 3; if it is then renumbered to 5, renames() tells 3 to 5.
        pad.element = added;
        return true;
      }
    return false;
  }
  // Numbers whose pad is gone and wasn't replaced. Read it after the additions, or replaced pads
  // would still be among them.
  std::vector<std::string> deleted() const {
    std::vector<std::string> numbers;
    for (const Pad& pad : pads_)
      if (!pad.element) numbers.push_back(pad.old_number);
    return numbers;
  }
  // Compares the first number with the present one, so steps between them vanish: 1 to 2 to 3
  // gives the one pair 1 to 3, and 1 to 2 and back gives none.
  LbrRenames renames() const {
    LbrRenames renames;
    for (const Pad& pad : pads_)
      if (pad.element && number_of(*pad.element) != pad.old_number)
        renames.emplace_back(pad.old_number, number_of(*pad.element));
    return renames;
  }

 private:
  struct Pad {
    std::string old_number;
    const LbrElement* element;  // null once the pad is deleted
  };
  std::vector<Pad> pads_;
};

/// The changes that one entry of "pads" makes to its pad.
class PadEdit {
 public:
  // Keeps references only, so pad, number and changes must outlive it. `number` is the one that
  // the request used, and all records carry it.
  PadEdit(LbrElement& pad, const std::string& number, const LbrElement& root, Json& changes)
      : pad_(pad), number_(number), root_(root), changes_(changes) {}

  /// The keys of `set` in a fixed order, whatever theirs is: a new kind decides how the rest is written.
  void apply(const Json& set) {
    // Comes first because it may turn an smd into a pad or the reverse, and the branch below goes
    // by the tag.
    set_type(set);
    if (const auto at = arg_numbers(set, "at", 2)) {
      lbr_element_set(pad_, "x", lbr_edit_fmt_num(at->front()));
      lbr_element_set(pad_, "y", lbr_edit_fmt_num(at->back()));
      record("at");
    }
    if (pad_.tag == "smd")
      edit_smd(set);
    else
      edit_through_pad(set);
    lbr_set_openings(pad_, set, root_);
    for (const char* opening : {"mask", "paste"})
      if (!set[opening].is_null()) record(opening);
  }

  Json& record(const std::string& what) { return changes_.push_back(Json::object({{"pad", number_}, {"what", what}})); }

 private:
  // Builds a new element of the other kind under the same number. Only the position is taken over
  // when `set` has none; size, drill, rotation and the like must come from `set`. Does nothing
  // when the pad already is of that kind.
  void set_type(const Json& set) {
    if (set["type"].is_null() || lbr_pad_tag(set) == pad_.tag) return;
    if (lbr_pad_tag(set) == "hole")
      throw LbrError::refused(
          fill("pad {}: a hole has no number: delete the pad, and add one of type npth", {number_}));
    Json described = set;
    if (described["at"].is_null())
      described.set("at", Json::array({lbr_attr_f64(pad_.attributes, "x"), lbr_attr_f64(pad_.attributes, "y")}));
    LbrElement replacement = new_pad(described, number_, root_);
    replacement.tail = pad_.tail;
    // Assigns into the existing element and doesn't swap list nodes, so the address that PadTrail
    // knows the pad by stays the same.
    pad_ = std::move(replacement);
    record("type " + text_arg(set, "type"));
  }

  void edit_smd(const Json& set) {
    // Empty when the request gives no size; the present one then stays. A single number is enough
    // for a through-hole pad but not here.
    const std::vector<double> size = lbr_pad_size(set);
    const bool has_shape = !set["shape"].is_null() || !set["roundness"].is_null();
    const std::string roundness = has_shape ? lbr_smd_roundness(set) : "";
    if (!size.empty()) {
      if (size.size() < 2) throw LbrError::refused(fill("pad {}: sizeMm needs two numbers", {number_}));
      lbr_element_set(pad_, "dx", lbr_edit_fmt_num(size[0]));
      lbr_element_set(pad_, "dy", lbr_edit_fmt_num(size[1]));
      record("size");
    }
    if (exact_number(set, "drillMm"))
      throw LbrError::refused(fill("pad {} is SMD: drillMm needs type thru", {number_}));
    if (const auto degrees = exact_number(set, "rotation")) {
      turn_to(*degrees);
      record("rotation");
    }
    if (has_shape) {
      lbr_element_set(pad_, "roundness", roundness);
      record("shape");
    }
    if (!set["layers"].is_null()) {
      lbr_element_set(pad_, "layer", lbr_pad_layer(set, root_));
      record("layer");
    }
  }

  // Size, shape and rotation depend on each other, because width and height must be expressed as a
  // diameter, a shape and perhaps a quarter turn. So the land is settled first, and rotation and
  // shape are written from it afterwards.
  void edit_through_pad(const Json& set) {
    const std::vector<double> size = lbr_pad_size(set);
    const std::string old_shape = lbr_told_through_land(pad_).shape;
    const std::string asked_shape = set["shape"].is_null() ? "" : lbr_through_pad_shape(set);
    LbrThroughLand land{0, asked_shape.empty() ? old_shape : asked_shape};
    if (!size.empty()) land = set_land(set, size, land.shape);
    if (const auto drill = exact_number(set, "drillMm")) {
      if (!(*drill > 0)) throw LbrError::refused(fill("pad {}: drillMm must be above 0", {number_}));
      lbr_element_set(pad_, "drill", lbr_edit_fmt_num(*drill));
      record("drill");
    }
    if (const auto degrees = exact_number(set, "rotation")) {
      // An upright land needs 90 degrees on top of what was asked for: a rotation of 30 is written
      // as 120.
      turn_to(*degrees + (land.upright ? 90 : 0));
      record("rotation");
    } else if (land.upright) {
      turn_to(lbr_read_turn(pad_) + 90);
    }
    // The size alone can lead to another shape, which must be written too. It is recorded as a
    // change of shape only when the request named one.
    if (!asked_shape.empty() || land.shape != old_shape) lbr_element_set(pad_, "shape", land.shape);
    if (!asked_shape.empty()) record("shape");
  }

  /// Answers the land that comes nearest to that size and shape. The caller sets its shape.
  LbrThroughLand set_land(const Json& set, const std::vector<double>& size, const std::string& shape) {
    // What the pad is like before the change, to compare with below.
    const LbrThroughLand now = lbr_told_through_land(pad_);
    // With one number in the size, that is the diameter, and the shape stays as it was passed in.
    // Two numbers replace this land by the nearest one.
    LbrThroughLand land{size[0], shape};
    if (size.size() == 2) land = lbr_through_land(size[0], size[1], shape);
    // The entry is already in the list; the drawn size is added to it through this reference,
    // before anything else is recorded.
    Json& change = record("size");
    if (const Json drawn = land.other_than(size.front(), size.back()); size.size() == 2 && !drawn.is_null())
      change.set("drawnMm", drawn);
    // A pad without a diameter gets it from the design rules. It still does when somebody posts back what he read.
    const bool is_as_before = land.diameter == now.diameter && land.shape == now.shape && !land.upright &&
                              exact_number(set, "drillMm", drill()) == drill();
    if (!is_as_before) lbr_element_set(pad_, "diameter", lbr_edit_fmt_num(land.diameter));
    return land;
  }

  double drill() const { return lbr_attr_f64(pad_.attributes, "drill"); }

  void turn_to(double degrees) { lbr_element_set(pad_, "rot", "R" + lbr_edit_fmt_num(degrees)); }

  LbrElement& pad_;
  const std::string& number_;
  const LbrElement& root_;
  Json& changes_;
};

/// The pads of one footprint while they are edited.
class PadEditor {
 public:
  // The trail is made here, so the editor must be created while the pads still have their original
  // numbers.
  PadEditor(LbrElement& package, const LbrElement& root, Json& changes)
      : package_(package), footprint_(lbr_name(package)), root_(root), changes_(changes), trail_(package) {}

  void edit(const Json& request) {
    for_each_row(request, "pads", [&](const Json& edit) {
      // An entry with neither "set" nor "delete" is read as a pad in full, and the entry itself
      // then serves as the set.
      const bool is_listed = edit["set"].is_null() && !flag_arg(edit, "delete");  // as a footprint's pads are told
      if (!is_listed) check_members(edit, {"number", "delete", "set"});
      // A listed hole that the footprint has is skipped. One that it doesn't have goes on to
      // edit_pad, which insists on a number.
      if (!is_listed || !is_hole_there(edit)) edit_pad(edit, is_listed ? edit : object_arg(edit, "set"));
    });
  }

  void add(const Json& request) {
    for_each_row(request, "addPads", [&](const Json& pad) {
      lbr_check_pad_members(pad);
      if (lbr_pad_tag(pad) == "hole") {
        // Holes go neither into the trail nor to added_, since no pin can be connected to them.
        add_element(new_pad(pad, "", root_), "");
        return;
      }
      const std::optional<std::string> number = lbr_pad_number(pad["number"]);
      if (!number) throw LbrError::refused("a new pad needs number");
      // Runs after the deletions of the same request, so a number that was just deleted is free
      // again.
      if (find_pad(package_, *number))
        throw LbrError::refused(fill("pad {} already exists in {}", {*number, footprint_}));
      lbr_check_pad_name(*number);
      const LbrElement& element = add_element(new_pad(pad, *number, root_), *number);
      // A pad that takes the place of a deleted one already has that one's connects. Only the
      // others are kept for join_to_its_number.
      if (!trail_.replace(&element)) added_.push_back(&element);
    });
  }

  // Changes all numbers or none: unknown pads and clashes throw before the first pad is renamed.
  void renumber(const Json& order) {
    const LbrRenames pairs = read_renumbering(order);
    if (pairs.empty()) return;
    for (const auto& [from, to] : pairs)
      if (!find_pad(package_, from)) throw LbrError::refused("renumber: no pad " + from);

    const std::vector<LbrElement*> pads = pads_of(package_);
    std::vector<std::string> numbers;  // worked out before the first is set: they may swap
    std::set<std::string> seen;
    for (const LbrElement* pad : pads) {
      const auto pair = std::ranges::find(pairs, number_of(*pad), &LbrRenames::value_type::first);
      // With pads 1 and 2, the map {1: 2, 2: 1} gives 2, 1 and passes as a swap. The map {1: 2}
      // alone gives 2, 2 and is refused.
      numbers.push_back(pair == pairs.end() ? number_of(*pad) : pair->second);
      if (!seen.insert(numbers.back()).second)
        throw LbrError::refused("renumber gives two pads the number " + numbers.back());
    }
    for (std::size_t i = 0; i < pads.size(); ++i)
      if (numbers[i] != number_of(*pads[i])) rename(*pads[i], numbers[i]);
    changes_.push_back(Json::object({{"what", fill("renumbered {} pads", {std::to_string(pairs.size())})}}));
  }

  const PadTrail& trail() const { return trail_; }
  /// As they are called now; without those that took the place of a deleted pad.
  std::vector<std::string> added_names() const {
    std::vector<std::string> names;
    for (const LbrElement* pad : added_) names.push_back(number_of(*pad));
    return names;
  }
  /// Every change of a number, as it was asked for.
  const Json& renamed() const { return renamed_; }

 private:
  /// Behind the last pad.
  LbrElement& add_element(LbrElement element, const std::string& number) {
    LbrElements& children = package_.children;
    // Searching backwards finds the last pad, and base() of a reverse iterator points one element
    // behind it. In pad, pad, wire that is the wire, and the new pad goes before it. Without a pad
    // it goes to the end.
    const auto last = std::find_if(children.rbegin(), children.rend(),
                                   [](const LbrElement& child) { return lbr_is_pad_tag(child.tag); });
    changes_.push_back(Json::object({{"pad", number}, {"what", "added"}}));
    return *children.insert(last == children.rend() ? children.end() : last.base(), std::move(element));
  }

  /// Two pads share a number while an exchange is half done; the one that had it from the start is meant then.
  LbrElement* find_pad_to_edit(const std::string& number) {
    // Take the edits 1 to 2 and then 2 to 1. After the first both pads are called 2, and the
    // second edit must reach the pad that was 2 at the start, not the one just renamed.
    for (LbrElement* pad : pads_of(package_))
      if (number_of(*pad) == number && trail_.had(pad, number)) return pad;
    return find_pad(package_, number);
  }

  /// Holes have no number, so a list that is passed on can only leave them as they are.
  bool is_hole_there(const Json& row) const {
    if (lbr_pad_tag(row) != "hole") return false;
    // Made the way a new hole would be, so that its position and drill can be compared attribute
    // by attribute with the holes in the file.
    const LbrElement hole = new_pad(row, "", root_);
    return std::ranges::any_of(package_.children, [&](const LbrElement& child) {
      return child.tag == "hole" && std::ranges::all_of(std::array{"x", "y", "drill"}, [&](const char* name) {
               const double apart = lbr_attr_f64(child.attributes, name) - lbr_attr_f64(hole.attributes, name);
               return std::abs(apart) < 0.0001;  // a new one has four decimals, the file may have more
             });
    });
  }

  void edit_pad(const Json& edit, const Json& set) {
    const std::optional<std::string> number = lbr_pad_number(edit["number"]);
    if (!number) throw LbrError::refused("each pad edit needs number");
    LbrElement* pad = find_pad_to_edit(*number);
    if (!pad) throw LbrError::refused(fill("no pad {} in {}", {*number, footprint_}));

    PadEdit pad_edit(*pad, *number, root_, changes_);
    if (flag_arg(edit, "delete")) {
      pad_edit.record("deleted");
      trail_.forget(pad);
      // Searches by address and not by number, because two pads may have the same number at this
      // moment.
      const auto place = std::ranges::find_if(package_.children, [pad](const auto& child) { return &child == pad; });
      deleted_.splice(deleted_.end(), package_.children, place);
      return;
    }
    // A listed pad repeats its own number, which is fine; a different one is refused, as it would
    // leave open which pad is meant.
    if (lbr_pad_number(set["number"]).value_or(*number) != *number)
      throw LbrError::refused(fill("pad {}: newNumber gives it another number", {*number}));
    // These two keys are dealt with in this method, so they are taken out before the pad's members
    // are checked.
    Json described = set;
    described.erase("newNumber");
    described.erase("delete");
    const bool is_said = lbr_check_pad_members(described) || !set["newNumber"].is_null();
    // An entry with nothing but a number passes and changes nothing. One that has more, but
    // nothing that is known, is refused so that the caller doesn't take it for done.
    if (!is_said && edit.size() > 1)
      throw LbrError::refused(fill("pad {}: nothing of what is to change is known here", {*number}));
    // A type or shape that isn't text is reported as ignored and removed, and the rest of the
    // entry still applies.
    for (const char* word : {"type", "shape"})
      if (!set[word].is_null() && !set[word].is_text()) {
        ignore_argument(word, set[word]);
        described.erase(word);
      }
    pad_edit.apply(described);
    // Renaming comes last: a change of type builds the pad anew under its old number and would
    // undo an earlier rename.
    if (const auto new_number = arg_str(set, "newNumber")) {
      rename(*pad, *new_number);
      pad_edit.record("renumbered " + *new_number);
    }
  }

  // The map wins over "sequential", and with neither the answer is empty. Sequential numbers
  // follow the order of the pads in the package: A1, A2 with start 5 become 5 and 6.
  LbrRenames read_renumbering(const Json& order) {
    LbrRenames pairs;
    check_members(order, {"map", "sequential", "start"});
    if (const Json& map = exact_object(order, "map"); !map.is_null()) {
      for (const auto& [from, to] : map.members()) pairs.emplace_back(from, text_arg(map, from));
    } else if (flag_arg(order, "sequential")) {
      std::int64_t next = count_arg(order, "start", 1);
      for (const LbrElement* pad : pads_of(package_)) pairs.emplace_back(number_of(*pad), std::to_string(next++));
    }
    return pairs;
  }

  // Both newNumber and renumber come through here, so each step is in renamed_, even those that
  // cancel out in the trail. The old number must be noted before the attribute is overwritten.
  void rename(LbrElement& pad, const std::string& number) {
    lbr_check_pad_name(number);
    renamed_.push_back(Json::object({{"from", number_of(pad)}, {"to", number}}));
    lbr_element_set(pad, "name", number);
  }

  LbrElement& package_;
  const std::string& footprint_;
  const LbrElement& root_;
  Json& changes_;
  PadTrail trail_;
  std::vector<const LbrElement*> added_;
  LbrElements deleted_;  // which keep their addresses: nobody is taken for one of them
  Json renamed_ = Json::array();
};

// Throws LbrError that names the level at which the search ended: library, packages or footprint.
LbrElement& find_package(LbrElement& root, std::string_view name) {
  LbrElement* library = lbr_find_deep(root, "library");
  if (!library) throw LbrError::refused("no <library>");
  LbrElement* packages = lbr_find_child(library->children, "packages");
  if (!packages) throw LbrError::refused("no <packages>");
  LbrElement* package = lbr_find_named(packages->children, "package", name);
  if (!package) throw LbrError::refused(fill("no footprint {}", {name}));
  return *package;
}

// Rewrites the pads of each connect, which may name several with spaces between them. Deleted pads
// are told in `dropped` together with their pin.
void follow_in_connects(LbrElement& connects, const LbrRenames& renames, const std::vector<std::string>& deleted,
                        Json& dropped) {
  connects.children.remove_if([&](LbrElement& connect) {
    if (!lbr_attr(connect.attributes, "pad")) return false;
    std::vector<std::string> pads = split_words(lbr_attr_text(connect.attributes, "pad")), lost;
    // Deletions go before renames, since both lists speak of the original numbers. If 1 was
    // deleted and 2 became 1, "1 2" first loses its 1 and then turns into "1"; the other way
    // round, the renamed pad would be lost as well.
    std::erase_if(pads, [&](const std::string& pad) {
      const bool is_deleted = std::ranges::find(deleted, pad) != deleted.end();
      if (is_deleted) lost.push_back(pad);
      return is_deleted;
    });
    if (!lost.empty())
      dropped.push_back(Json::object({{"pin", lbr_attr_json(connect.attributes, "pin")}, {"pad", join(lost, " ")}}));
    for (std::string& pad : pads) {
      // Each name is looked up once and its result isn't looked up again, so a swap turns "1 2"
      // into "2 1".
      const auto rename = std::ranges::find(renames, pad, &LbrRenames::value_type::first);
      if (rename != renames.end()) pad = rename->second;
    }
    lbr_element_set(connect, "pad", join(pads, " "));
    // A connect goes only when its last pad was deleted. One that was empty before the edit stays.
    return pads.empty() && !lost.empty();
  });
}

/// A new pad 9@2 goes to the pin that has the pads numbered 9, such as a via to that of its heat-sink. Where these are
/// on several pins it stays free.
void join_to_its_number(LbrElement& element, std::string_view footprint, const std::string& pad) {
  for (LbrElement& child : element.children) join_to_its_number(child, footprint, pad);
  LbrElement* connects = lbr_find_child(element.children, "connects");
  if (element.tag != "device" || lbr_attr_text(element.attributes, "package") != footprint || !connects) return;
  // Compares the numbers without their @ part. When one connect has "9", the new 9@2 makes it "9
  // 9@2". With no match, or with several, the device is left as it is.
  std::vector<LbrElement*> of_number;
  for (LbrElement& connect : connects->children)
    if (std::ranges::any_of(split_words(lbr_attr_text(connect.attributes, "pad")),
                            [&](const std::string& other) { return lbr_pad_base(other) == lbr_pad_base(pad); }))
      of_number.push_back(&connect);
  if (of_number.size() == 1)
    lbr_element_set(*of_number.front(), "pad", lbr_attr_text(of_number.front()->attributes, "pad") + " " + pad);
}

}  // namespace

// Walks the whole tree below `root`, because each device has connects of its own and several may
// use the footprint. `dropped` collects from all of them.
void lbr_follow_pad_renames(LbrElement& root, std::string_view footprint, const LbrRenames& renames,
                            const std::vector<std::string>& deleted, Json& dropped) {
  const std::string* package = root.tag == "device" ? lbr_attr(root.attributes, "package") : nullptr;
  if (package && *package == footprint)
    if (LbrElement* connects = lbr_find_child(root.children, "connects"))
      follow_in_connects(*connects, renames, deleted, dropped);
  for (LbrElement& child : root.children) lbr_follow_pad_renames(child, footprint, renames, deleted, dropped);
}

Json lbr_edit_footprint(LbrElement& root, std::string_view name, const Json& request) {
  if (!request["models"].is_null())
    throw LbrError::refused(
        "models: Fusion links a package to its 3D model by cloud URN (package3d); edit it in Fusion's 3D package "
        "editor (fusion_show_3d_package)");
  LbrElement& package = find_package(root, name);

  // Taken before the first change, so that the warnings can be told apart from pads that touched
  // already.
  const std::vector<LbrPadPair> touching = lbr_touching_pads(package);
  Json changes = Json::array();
  PadEditor pads(package, root, changes);
  pads.edit(request);
  pads.add(request);
  pads.renumber(exact_object(request, "renumber"));
  // Computed once the pads are final; the graphics that follow don't matter to it.
  const std::vector<std::string> warnings = lbr_touching_warnings(package, touching);
  lbr_edit_graphics(package, request, root, changes);
  lbr_edit_description(package, exact_object(request, "metadata"), changes);
  lbr_element_set(package, "locally_modified", "yes");

  Json dropped = Json::array();
  // One pass after all pad changes. Following each step by itself would confuse pads that trade
  // numbers.
  lbr_follow_pad_renames(root, name, pads.trail().renames(), pads.trail().deleted(), dropped);
  // Must come after the renames. If pad 5 became 6 and a new 5 was added, a 5 joined earlier would
  // be taken for the old pad and turned into 6.
  for (const std::string& pad : pads.added_names()) join_to_its_number(root, name, pad);
  Json edited = Json::object({{"changed", changes}, {"connectsDropped", dropped}, {"renamed", pads.renamed()}});
  if (!warnings.empty()) edited.set("warnings", warnings);
  return edited;
}

}  // namespace lbr
