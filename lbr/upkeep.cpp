/*
 * Two upkeep passes over a library: plating the holes of footprints, and removing leftovers.
 * Plating changes a copy of a footprint, which replaces the original only if the new pads join no
 * two pins. New pads that lie in an SMD land are collected over all footprints, and the devices'
 * connections are extended with them afterwards. The cleanup takes components first, since what
 * they used may become a leftover once they are gone.
 */
#include "lbr/upkeep.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/base/text.h"
#include "lbr/drawing.h"
#include "lbr/error.h"
#include "lbr/pad_outlines.h"
#include "lbr/pin_pads.h"

namespace lbr {

namespace {

/// A plated pad that took the place of a hole in an SMD land.
struct JoinedPad {
  std::string footprint;
  // The name of the very land that was found, since join_connects looks for exactly this name
  // among the connected pads.
  std::string land;
  std::string pad;
};

/// EP@2 for a hole in land EP, H1 for any other; then the next numbers.
std::string free_pad_name(const LbrElement* land, std::set<std::string>& taken) {
  const std::string prefix = land ? lbr_pad_base(lbr_name(*land)) + "@" : "H";
  // The insertion both tests and reserves a name, so a second hole in EP moves on to EP@3.
  for (int number = land ? 2 : 1;; ++number)
    if (const auto [name, is_new] = taken.insert(prefix + std::to_string(number)); is_new) return *name;
}

/// Null for a hole that lies in none.
const LbrElement* land_around(const std::vector<LbrPadOutline>& lands, LbrPoint hole, const LbrElement& package) {
  const LbrElement* found = nullptr;
  for (const LbrPadOutline& land : lands) {
    if (!land.covers(hole)) continue;
    // Lands may overlap as long as their names have the same base. The first in document order
    // then gives the new pad its land.
    if (found && lbr_pad_base(lbr_name(*found)) != lbr_pad_base(lbr_name(*land.pad)))
      throw LbrError::refused(
          fill("{}: a hole lies in the pads {} and {}", {lbr_name(package), lbr_name(*found), lbr_name(*land.pad)}));
    if (!found) found = land.pad;
  }
  return found;
}

/// Throws LbrError when a pad that took the place of a hole would join two pins. A ring that reaches one pad shorts
/// nothing, and how wide it gets is for the design rules.
void refuse_bridges(const LbrElement& package, const std::set<const LbrElement*>& plated) {
  std::map<const LbrElement*, const LbrElement*> neighbours;  // of a pad, the first that belongs to a pin
  // Each pair is looked at both ways round, because either of the two may be the new pad.
  for (const LbrPadPair& pair : lbr_touching_pads(package))
    for (const auto& [pad, other] : {pair, LbrPadPair(pair.second, pair.first)}) {
      // Two new pads that touch are passed over, since neither is a neighbour from the original
      // footprint.
      if (!plated.contains(pad) || plated.contains(other)) continue;
      // emplace leaves an entry that is already there, so each later neighbour is compared with
      // the first one. A pad with a single neighbour is compared with itself and passes.
      const LbrElement* first = neighbours.emplace(pad, other).first->second;
      if (!lbr_have_one_number({first, other}))
        throw LbrError::refused(fill("{}: plated, the hole {} would join the pads {} and {}",
                                     {lbr_name(package), lbr_name(*pad), lbr_name(*first), lbr_name(*other)}));
    }
}

/// A package whose holes have become pads.
struct PlatedPackage {
  LbrElement package;
  std::vector<std::string> fixed;  // "QFN:EP@2"
  std::vector<JoinedPad> joined;
};

/// Throws LbrError when the new pads would join two pins.
PlatedPackage plate_holes(const LbrElement& original) {
  // Works on a copy, so the caller still has the footprint with its holes when a check throws.
  PlatedPackage done{original, {}, {}};
  LbrElement& package = done.package;
  std::set<std::string> taken;
  // Names in use are gathered before the first hole is named, also those of pads that come later
  // in the document.
  for (const LbrElement& child : package.children)
    if (child.tag == "pad" || child.tag == "smd") taken.insert(lbr_name(child));
  // Holds addresses, so the loop below changes the holes in place and neither adds nor removes
  // children.
  std::set<const LbrElement*> plated;
  std::vector<LbrPadOutline> lands;
  for (const LbrElement& smd : lbr_children(package, "smd")) lands.emplace_back(smd);

  for (LbrElement& hole : package.children) {
    if (hole.tag != "hole") continue;
    const double x = lbr_attr_f64(hole.attributes, "x"), y = lbr_attr_f64(hole.attributes, "y");
    const LbrElement* land = land_around(lands, {x, y}, package);
    const std::string name = free_pad_name(land, taken);
    // Points into the attributes that are replaced below, so the text is copied into the new ones
    // before the move.
    const std::string* drill = lbr_attr(hole.attributes, "drill");
    LbrAttributes attributes = {
        {"name", name}, {"x", lbr_fmt_num(x)}, {"y", lbr_fmt_num(y)}, {"drill", drill ? *drill : "0"}};
    hole.tag = "pad";
    hole.attributes = std::move(attributes);
    hole.text.clear();
    hole.children.clear();
    plated.insert(&hole);
    done.fixed.push_back(lbr_name(package) + ":" + name);
    // A hole outside the lands becomes a pad without a connection and is not reported here.
    if (land) done.joined.push_back({lbr_name(package), lbr_name(*land), name});
  }
  // Has to wait until all holes are pads, since the check needs the finished footprint and the
  // full set of new pads.
  refuse_bridges(package, plated);
  return done;
}

/// Puts the new pads on the nets of their lands: pad="EP" becomes pad="EP EP@2".
void join_connects(LbrElement& device, const std::vector<JoinedPad>& joined) {
  LbrElement* connects = lbr_find_child(device.children, "connects");
  if (!connects) return;
  const std::string& footprint = lbr_attr_text(device.attributes, "package");
  for (LbrElement& connect : connects->children) {
    std::vector<std::string> pads = split_words(lbr_attr_text(connect.attributes, "pad"));
    // Only the pads that were connected before are searched, so a pad added here can't draw in
    // others. begin() is asked for anew each time because push_back may move the elements.
    const std::ptrdiff_t old_count = std::ssize(pads);
    for (const JoinedPad& each : joined)
      if (each.footprint == footprint &&
          std::find(pads.begin(), pads.begin() + old_count, each.land) != pads.begin() + old_count)
        pads.push_back(each.pad);
    // Connections that gain nothing keep their text as it was.
    if (std::ssize(pads) > old_count) lbr_element_set(connect, "pad", join(pads, " "));
  }
}

/// The values of `key` on what the first `container` of each component holds.
std::set<std::string> names_used(const LbrElement& devicesets, std::string_view container, std::string_view key) {
  std::set<std::string> names;
  for (const LbrElement& component : devicesets.children)
    for (const LbrElement& each : lbr_contents(component, container))
      if (const std::string* name = lbr_attr(each.attributes, key)) names.insert(*name);
  return names;
}

// Also true for an element without children.
bool draws_nothing(const LbrElement& element) {
  return std::ranges::all_of(element.children, [](const LbrElement& child) { return child.tag == "description"; });
}

}  // namespace

Json lbr_plate_vias(LbrElement& root, const std::optional<std::string>& footprint) {
  LbrElement& library = lbr_library_elem(root);
  LbrElement& packages = lbr_container_elem(library, "packages");
  // Null means all footprints, which is why a name that was not found has to be refused right
  // after.
  const LbrElement* only = footprint ? lbr_find_named_ci(packages.children, "package", *footprint) : nullptr;
  if (footprint && !only) throw LbrError::refused("no footprint " + *footprint);

  std::vector<std::string> fixed, not_plated;
  std::size_t holes_left = 0;
  std::vector<JoinedPad> joined;
  for (LbrElement& package : lbr_children(packages, "package")) {
    if (only && &package != only) continue;
    // One footprint that can't be plated does not stop the others: it keeps its holes, and its
    // message goes into the answer.
    try {
      PlatedPackage done = plate_holes(package);
      package = std::move(done.package);
      fixed.insert(fixed.end(), done.fixed.begin(), done.fixed.end());
      joined.insert(joined.end(), done.joined.begin(), done.joined.end());
    } catch (const LbrError& error) {
      // When the caller asked for a single footprint, the refusal is the answer.
      if (only) throw;
      // These count as holes but not as plated: 4 plated and 2 left are reported as 6 and 4.
      holes_left += lbr_children(package, "hole").size();
      not_plated.emplace_back(error.what());
    }
  }
  // Runs once, after all footprints are done, because a device finds its new pads by the
  // footprint's name.
  for (LbrElement& component : lbr_children(lbr_container_elem(library, "devicesets"), "deviceset"))
    if (LbrElement* devices = lbr_find_child(component.children, "devices"))
      for (LbrElement& device : devices->children) join_connects(device, joined);

  return Json::object({
      {"holes", fixed.size() + holes_left},
      {"plated", fixed.size()},
      {"fixed", join(fixed, ";")},
      {"joinedToLands", joined.size()},
      {"notPlated", not_plated},
      {"note", !not_plated.empty() ? "the holes of the footprints in notPlated stay: plated, they would join two pins"
               : fixed.empty()     ? "no unplated holes: every drilled pad in an EAGLE footprint is already plated"
                                   : "each hole is now a plated pad; one inside an SMD land is on that land's net"},
  });
}

Json lbr_cleanup(LbrElement& root) {
  LbrElement& library = lbr_library_elem(root);
  Json items = Json::array();
  // The entry for the answer is made inside the predicate, while the element and its name still
  // exist.
  const auto remove = [&](LbrElement& container, std::string_view tag, const char* called, const auto& is_leftover) {
    container.children.remove_if([&](const LbrElement& element) {
      if (element.tag != tag || !is_leftover(element)) return false;
      items.push_back(called + lbr_name(element));
      return true;
    });
  };

  LbrElement& devicesets = lbr_container_elem(library, "devicesets");
  // A component counts as a leftover when it has no device, even if it has gates.
  remove(devicesets, "deviceset", "component ",
         [](const LbrElement& component) { return !lbr_has_child(lbr_contents(component, "devices"), "device"); });
  // Read only now, so that symbols used by nothing but the removed components are no longer in the
  // set.
  const std::set<std::string> symbols = names_used(devicesets, "gates", "symbol");
  // An unused symbol that draws something is kept; it has to be both empty and unused to go.
  remove(lbr_container_elem(library, "symbols"), "symbol", "symbol ",
         [&](const LbrElement& symbol) { return draws_nothing(symbol) && !symbols.contains(lbr_name(symbol)); });
  // The same two conditions hold for footprints, judged by the devices of the components that
  // remain.
  const std::set<std::string> packages = names_used(devicesets, "devices", "package");
  remove(lbr_container_elem(library, "packages"), "package", "footprint ",
         [&](const LbrElement& package) { return draws_nothing(package) && !packages.contains(lbr_name(package)); });
  return Json::object({{"removed", items.size()}, {"items", items}});
}

}  // namespace lbr
