/*
 * Finds a package by name in a parsed library or board and describes it as one Json object. A text
 * is first parsed into the form with bottom layer 16, then libraries are filtered, the package is
 * picked, and its children pass one by one through a PackageReader, which gathers pads, layer
 * names, drawing counts and two bounding boxes. The getters of that reader make sense only after
 * the last child. Pointers to packages and libraries point into the tree, which must outlive them.
 */
#include "lbr/footprint_reader.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/base/choice.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/copy_footprint.h"
#include "lbr/drawing.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/json_pad.h"
#include "lbr/pad_outlines.h"

namespace lbr {

namespace {

/// Layer names by number; a number without a name stands for itself.
class LayerNames {
 public:
  explicit LayerNames(const LbrElement& root) {
    for (const LbrElement* layer : lbr_find_all_deep(root, "layer"))
      names_[lbr_attr_text(layer->attributes, "number")] = lbr_name(*layer);
  }
  // May return a reference to the argument itself, so the result must not outlive `number`.
  const std::string& operator[](const std::string& number) const {
    const auto found = names_.find(number);
    return found == names_.end() ? number : found->second;
  }

 private:
  std::map<std::string, std::string> names_;
};

Json box_to_json(const LbrBox& box) {
  // An empty box becomes null; otherwise the order is left, bottom, right, top.
  if (box.empty()) return nullptr;
  const LbrPoint low = box.low(), high = box.high();
  return Json::array({round_to(low.x, 4), round_to(low.y, 4), round_to(high.x, 4), round_to(high.y, 4)});
}

/// Walks the children of one package and collects what the answer says about them.
class PackageReader {
 public:
  explicit PackageReader(const LayerNames& layer_names) : layer_names_(layer_names) {}

  // Called once per child, in file order, which is also the order of the pads in the answer. A
  // child that is no pad or hole and has no layer is skipped.
  void read(const LbrElement& child) {
    if (child.tag == "smd")
      read_smd(child);
    else if (child.tag == "pad")
      read_through_pad(child);
    else if (child.tag == "hole")
      read_hole(child);
    else if (child.tag != "description" && lbr_attr(child.attributes, "layer"))
      read_drawing(child);
  }

  const Json& pads() const { return pads_; }
  Json layers() const { return std::vector<std::string>(used_layers_.begin(), used_layers_.end()); }
  Json graphics() const {
    Json counts = Json::object();
    for (const auto& [layer, count] : graphics_) counts.set(layer, count);
    return counts;
  }
  bool has_exclude_layer() const { return !exclude_.empty(); }
  // Any extent on the exclude layers replaces the outline entirely; the two boxes are never
  // joined.
  Json courtyard() const { return box_to_json(has_exclude_layer() ? exclude_ : outline_); }
  const char* mount() const {
    // Holes count for neither kind, so a package with holes alone is "none".
    if (smd_pads_ && through_pads_) return "mixed";
    return through_pads_ ? "tht" : smd_pads_ ? "smd" : "none";
  }

 private:
  void read_smd(const LbrElement& smd) {
    const std::string* own_layer = lbr_attr(smd.attributes, "layer");
    const std::string layer = own_layer ? *own_layer : "1";
    // Only 16 counts as the bottom, so a file that uses 304 has to be renumbered first, as
    // lbr_parse_to_read does. Mask and paste follow that side: 16 goes with 30 and 32, any other
    // layer with 29 and 31.
    const bool bottom = layer == "16";
    std::vector<std::string> layers = {layer};
    // A missing attribute means an opening; only an explicit "no" closes it.
    const bool has_mask = lbr_attr_text(smd.attributes, "stop") != "no";
    const bool has_paste = lbr_attr_text(smd.attributes, "cream") != "no";
    if (has_mask) layers.push_back(bottom ? "30" : "29");
    if (has_paste) layers.push_back(bottom ? "32" : "31");

    const double dx = lbr_attr_f64(smd.attributes, "dx"), dy = lbr_attr_f64(smd.attributes, "dy");
    const double roundness = lbr_attr_f64(smd.attributes, "roundness");
    // A roundness of 0 gives "rect", 50 "roundrect" and 100 "round", even if the pad is longer
    // than wide.
    const char* shape = roundness >= 100 ? "round" : roundness > 0 ? "roundrect" : "rect";
    Json& entry = add_pad(smd, {"smd", shape, dx, dy, nullptr, layers});
    entry.set("roundness", roundness);
    if (!has_mask) entry.set("mask", false);
    if (!has_paste) entry.set("paste", false);
    ++smd_pads_;
  }

  void read_through_pad(const LbrElement& pad) {
    const double drill = lbr_attr_f64(pad.attributes, "drill");
    // The size reported is that of lbr_told_through_land; the drawn one is added only if its
    // diameter differs.
    const LbrThroughLand land = lbr_told_through_land(pad), drawn = lbr_read_through_land(pad);
    const bool has_mask = lbr_attr_text(pad.attributes, "stop") != "no";
    std::vector<std::string> layers = {"1", "16", "17"};
    if (has_mask) layers.insert(layers.end(), {"29", "30"});
    Json& entry = add_pad(pad, {"thru", land.shape, land.width(), land.height(), drill, layers});
    entry.set("plated", true);
    if (drawn.diameter != land.diameter) entry.set("drawnMm", Json::array({drawn.width(), drawn.height()}));
    if (!has_mask) entry.set("mask", false);
    ++through_pads_;
  }

  void read_hole(const LbrElement& hole) {
    const double drill = lbr_attr_f64(hole.attributes, "drill");
    // Goes past add_pad so that the hole doesn't widen the courtyard. A 3.2 mm hole has size [3.2,
    // 3.2] and drill 3.2.
    Json& entry = add_entry(hole, {"npth", "round", drill, drill, drill, {"45"}});
    // Overrides the name and turn that add_entry read from the element.
    entry.set("number", "");
    entry.set("rotation", 0.0);
    entry.set("plated", false);
  }

  void read_drawing(const LbrElement& drawing) {
    // The caller has made sure that the attribute exists; without it this would dereference null.
    const std::string& layer = *lbr_attr(drawing.attributes, "layer");
    // Counted by name, so two layers that share a name share a count.
    ++graphics_[layer_names_[layer]];
    used_layers_.insert(layer_names_[layer]);
    const auto any_of = [&](std::initializer_list<std::string_view> layers) {
      return std::ranges::find(layers, layer) != layers.end();
    };
    if (any_of({"39", "40"})) add_points(drawing, exclude_);
    if (any_of({"21", "22", "51", "52"})) add_points(drawing, outline_);
  }

  static void add_points(const LbrElement& drawing, LbrBox& box) {
    const auto number = [&](std::string_view key) { return lbr_attr_f64(drawing.attributes, key); };
    // A wire counts by its end points alone, without width or curve.
    if (drawing.tag == "wire" || drawing.tag == "rectangle") {
      box.add({number("x1"), number("y1")});
      box.add({number("x2"), number("y2")});
    } else if (drawing.tag == "circle") {
      box.add_around({number("x"), number("y")}, number("radius"), number("radius"));
    } else {
      // Polygons are measured by their vertices; a text has none and leaves the box as it was.
      for (const LbrElement* vertex : lbr_find_all_deep(drawing, "vertex"))
        box.add({lbr_attr_f64(vertex->attributes, "x"), lbr_attr_f64(vertex->attributes, "y")});
    }
  }

  // Copper and drill of one entry, as the readers hand it to add_entry. Sizes are full widths, and
  // drill is null for an smd.
  struct Copper {
    const char* type;
    std::string shape;
    double width, height;
    Json drill;
    std::vector<std::string> layers;  // numbers
  };

  /// Pads span the courtyard, unturned; holes don't.
  Json& add_pad(const LbrElement& pad, const Copper& copper) {
    // The box wants half sizes: a 1 by 0.6 pad at (2, 0) covers x 1.5 to 2.5 and y -0.3 to 0.3.
    outline_.add_around({lbr_attr_f64(pad.attributes, "x"), lbr_attr_f64(pad.attributes, "y")}, copper.width / 2,
                        copper.height / 2);
    return add_entry(pad, copper);
  }

  // The reference returned lets the reader add its own keys; use it before the next entry is
  // pushed.
  Json& add_entry(const LbrElement& pad, const Copper& copper) {
    Json layers = Json::array();
    for (const std::string& layer : copper.layers) {
      layers.push_back(layer_names_[layer]);
      used_layers_.insert(layer_names_[layer]);
    }
    return pads_.push_back(Json::object({
        {"number", lbr_name(pad)},
        {"type", copper.type},
        {"shape", copper.shape},
        {"at", Json::array({lbr_attr_f64(pad.attributes, "x"), lbr_attr_f64(pad.attributes, "y")})},
        {"sizeMm", Json::array({copper.width, copper.height})},
        {"drillMm", copper.drill},
        {"layers", layers},
        {"rotation", lbr_read_turn(pad)},
    }));
  }

  const LayerNames& layer_names_;
  Json pads_ = Json::array();
  std::set<std::string> used_layers_;
  std::map<std::string, int> graphics_;
  LbrBox exclude_, outline_;
  int smd_pads_ = 0, through_pads_ = 0;
};

std::vector<const LbrElement*> find_libraries(const LbrElement& root, const std::optional<std::string>& filter) {
  std::vector<const LbrElement*> libraries = lbr_find_all_deep(root, "library");
  std::erase_if(libraries, [&](const LbrElement* library) {
    const std::string* name = lbr_attr(library->attributes, "name");
    // A library without a name passes every filter, so a filter never shuts out a file's own
    // unnamed library.
    return filter && name && !ascii_iequals(*name, *filter);
  });
  if (libraries.empty()) throw LbrError::refused("no library " + filter.value_or(""));
  return libraries;
}

struct Footprint {
  const LbrElement* package;
  const LbrElement* library;  // the nearest around it
};

void find_footprints(const LbrElement& element, const LbrElement& library, std::vector<std::string>& names,
                     std::vector<Footprint>& footprints) {
  for (const LbrElement& child : element.children) {
    const std::string* name = lbr_attr(child.attributes, "name");
    if (element.tag == "packages" && child.tag == "package" && name) {
      names.push_back(*name);
      footprints.push_back({&child, &library});
    }
    find_footprints(child, child.tag == "library" ? child : library, names, footprints);
  }
}

/// A board may have two libraries with other copper under one name.
Footprint find_footprint(const LbrElement& root, const std::vector<const LbrElement*>& libraries,
                         std::string_view name) {
  std::vector<std::string> names;
  std::vector<Footprint> footprints, different;
  for (const LbrElement* library : libraries) find_footprints(*library, *library, names, footprints);
  // Letter case is settled here: `found` is the file's spelling, and the comparison below is
  // exact.
  const std::string* found = str_list_find_ci(names, name);
  if (!found) throw LbrError::refused(fill("no footprint {}; the library has {}", {name, join(names, ", ")}));
  for (const Footprint& each : footprints)
    if (lbr_name(*each.package) == *found && std::ranges::none_of(different, [&](const Footprint& other) {
          // One candidate stays per distinct copper: of three libraries with R0603, two of them
          // alike, two candidates reach the_one, told apart by libId.
          return lbr_has_same_copper(root, *other.package, root, *each.package);
        }))
      different.push_back(each);
  return *the_one(
      "footprint", name, different,
      [&](const Footprint& each) {
        return Json::object({{"libId", fill("{}:{}", {lbr_name(*each.library), *found})}});
      },
      "Pass libId.");
}

bool has_instance(const LbrElement& package3d, std::string_view package) {
  return std::ranges::any_of(lbr_find_all_deep(package3d, "packageinstance"), [&](const LbrElement* instance) {
    const std::string* name = lbr_attr(instance->attributes, "name");
    return name && *name == package;
  });
}

}  // namespace

// Matches by package name alone across all libraries given, so equally named packages share
// models. A package without a name has none.
Json lbr_package3d_models(const std::vector<const LbrElement*>& libraries, const LbrElement& package) {
  Json models = Json::array();
  const std::string* name = lbr_attr(package.attributes, "name");
  if (!name) return models;
  for (const LbrElement* library : libraries) {
    for (const LbrElement* package3d : lbr_find_all_deep(*library, "package3d")) {
      if (!has_instance(*package3d, *name)) continue;
      const std::string& urn = lbr_attr_text(package3d->attributes, "urn");
      // Keys without a counterpart in the file are null, and an empty urn gives way to wip_urn.
      models.push_back(Json::object({
          {"name", lbr_name(*package3d)},
          {"urn", urn.empty() ? lbr_attr_text(package3d->attributes, "wip_urn") : urn},
          {"type", lbr_attr_text(package3d->attributes, "type")},
          {"path", nullptr},
          {"offset", nullptr},
          {"scale", nullptr},
          {"rotate", nullptr},
      }));
    }
  }
  return models;
}

// Runs the same reader and keeps only its pads. An smd on top then lists layers 1, 29 and 31.
Json lbr_read_pads(const LbrElement& package) {
  const LayerNames numbers(package);  // which names no layers
  PackageReader reader(numbers);
  for (const LbrElement& child : package.children) reader.read(child);
  return reader.pads();
}

Json lbr_read_footprint(const LbrElement& root, const std::optional<std::string>& library, std::string_view name) {
  const std::vector<const LbrElement*> libraries = find_libraries(root, library);
  const Footprint footprint = find_footprint(root, libraries, name);
  const LbrElement& package = *footprint.package;

  // Declared ahead of the reader, which keeps a reference to it.
  const LayerNames layer_names(root);
  PackageReader reader(layer_names);
  for (const LbrElement& child : package.children) reader.read(child);

  const LbrElement* description = lbr_find_child(package.children, "description");
  const std::string* modified = lbr_attr(package.attributes, "locally_modified");
  return Json::object({
      {"name", lbr_name(package)},
      {"library", lbr_attr_text(footprint.library->attributes, "name")},
      {"description", description ? trim(description->text) : ""},
      {"pads", reader.pads()},
      {"layers", reader.layers()},
      {"courtyardMm", reader.courtyard()},
      {"courtyardFrom", reader.has_exclude_layer() ? "component exclude layer (39/40)"
                                                   : "pads and placement outline (the package has no exclude layer)"},
      {"graphics", reader.graphics()},
      {"attributes",
       Json::object(
           {{"mount", reader.mount()}, {"excludeFromBom", nullptr}, {"excludeFromPos", nullptr}, {"dnp", nullptr}})},
      {"properties", Json::object({{"locallyModified", modified ? *modified : "no"}})},
      {"models", lbr_package3d_models(libraries, package)},
  });
}

// Only parse errors are reworded; a failed lookup passes through as thrown. The root lives outside
// the try block to reach it.
Json lbr_read_footprint(std::string_view text, const std::optional<std::string>& library, std::string_view name) {
  LbrElement root;
  try {
    root = lbr_parse_to_read(text);
  } catch (const LbrError& error) {
    throw LbrError::refused(error.detail());  // the text may well be a board
  }
  return lbr_read_footprint(root, library, name);
}

}  // namespace lbr
