/*
 * Builds a part inside a library tree in two stages: the footprint first, then the symbol with its
 * component. The stages share the report: import_footprint writes the footprint's name into it,
 * and import_symbol looks the package up by that name, so their order matters. The pad names of a
 * replaced footprint pass between them as well. What already has the name is found in any letter
 * case, tested against its other users, and removed once the new element is made. Refusals can be
 * thrown in the midst of this, and nothing is rolled back.
 */
#include "lbr/part_import.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "lbr/component_builder.h"
#include "lbr/copy_footprint.h"
#include "lbr/error.h"
#include "lbr/footprint_builder.h"
#include "lbr/fusion_form.h"
#include "lbr/imported_devices.h"
#include "lbr/package_refs.h"
#include "lbr/pad_outlines.h"
#include "lbr/part_specs.h"
#include "lbr/pin_pads.h"
#include "lbr/rename_footprint.h"
#include "lbr/symbol_builder.h"

namespace lbr {

namespace {

// Stands on the component's one gate and in each pinmap entry that name_pins makes. The entries
// refer to the gate by this name, so the two must stay the same.
constexpr std::string_view kGate = "G$1";
constexpr LbrNameTexts kNameTexts = {1.27, 3.81, 1.778, "95", "96"};
constexpr std::size_t kListedUsers = 5;

/// The components that use the footprint, but for `own`.
std::vector<std::string> other_users(const LbrElement& library, const std::string& footprint, std::string_view own) {
  std::vector<std::string> users = lbr_deviceset_using_package(lbr_contents(library, "devicesets"), footprint);
  std::erase_if(users, [&](const std::string& user) { return ascii_iequals(user, own); });
  return users;
}

// Seven users, for instance, become the first five "and 2 more". The rest is counted before the
// resize cuts the list.
std::string first_names(std::vector<std::string> names) {
  if (names.size() <= kListedUsers) return join(names, ", ");
  const std::string more = std::to_string(names.size() - kListedUsers);
  names.resize(kListedUsers);
  return fill("{} and {} more", {join(names, ", "), more});
}

/// Whether the new footprint may take the old one's place for all that use it. `own` is the component that is imported
/// with it.
bool is_correction(const LbrElement& made, const LbrElement& old, const std::vector<std::string>& users,
                   std::string_view own) {
  // Imported alone, a footprint is taken for that of its only user.
  const std::size_t users_of_its_own = own.empty() ? 1 : 0;
  // With `own` given, that component is already out of `users`, so a single other user is enough
  // to demand the same land pattern. With `own` empty, one user passes whatever the new copper is
  // (1 <= 1), and from two users on the patterns are compared.
  return users.size() <= users_of_its_own || lbr_is_same_pattern(made, old);
}

/// Pins of other components whose pad is gone move to the pads of that number.
void follow_pads(LbrElement& library, const LbrElement& package, std::string_view own) {
  const std::vector<std::string> pads = lbr_pad_names(package);
  const auto is_gone = [&](const LbrPinmapEntry& entry) { return std::ranges::find(pads, entry.pad) == pads.end(); };
  for (LbrElement& component : lbr_container_elem(library, "devicesets").children) {
    LbrElement* devices = lbr_find_child(component.children, "devices");
    // The component that is imported along is skipped, because make_component works out its
    // devices anew.
    if (!devices || ascii_iequals(lbr_name(component), own)) continue;
    for (LbrElement& device : lbr_children(*devices, "device")) {
      // An exact comparison will do, as import_footprint has renamed the references to the new
      // spelling before it calls this.
      if (lbr_attr_text(device.attributes, "package") != lbr_name(package)) continue;
      const std::vector<LbrPinmapEntry> pinmap = lbr_device_pinmap(device);
      // One missing pad is enough for the device's whole pinmap to go through lbr_join_pins. A
      // device whose pads are all still there keeps its connections untouched.
      if (std::ranges::any_of(pinmap, is_gone)) lbr_join_pins(device, pinmap, package);
    }
  }
}

/// Answers the pad names of the footprint that was replaced, if there was one.
std::set<std::string> import_footprint(LbrElement& root, const LbrFootprintSpec& spec, std::string_view component,
                                       Json& report) {
  LbrElement& library = lbr_library_elem(root);
  LbrElements& packages = lbr_container_elem(library, "packages").children;
  // `old` is used again after lbr_create_footprint has added a package to the same container, so
  // that container must not move its elements when it grows.
  LbrElement* old = lbr_find_named_ci(packages, "package", spec.name);
  const std::string old_name = old ? lbr_name(*old) : "";
  if (old) lbr_element_set(*old, "name", "");  // for as long as both are there
  const Json made = lbr_create_footprint(root, spec.name, spec.description, spec.layout);
  report.set("footprint", spec.name);
  Json step = Json::object({{"build_footprint", spec.name},
                            {"pads", made["pads"]},
                            {"padAliases", made["padAliases"]},
                            {"replaced", old != nullptr}});

  std::set<std::string> old_pads;
  if (old) {
    // Only the package element has lost its name so far; the devices still refer to it by
    // `old_name`. The users must therefore be looked up before the references are renamed.
    const std::vector<std::string> users = other_users(library, old_name, component);
    // The new package is taken to be the last one, so lbr_create_footprint has to append it.
    // Copper can be compared only once it is made, which is why a refusal here leaves both
    // footprints in the tree, the old one without its name.
    if (!is_correction(packages.back(), *old, users, component))
      throw LbrError::refused(
          fill("footprint {} is there with other copper, used by {}: import under another name, pass footprint to "
               "join the one that is there, or change it for all with edit_footprint",
               {old_name, first_names(users)}));
    // Copied now, since the next step destroys `old`. import_symbol hands these names on to
    // lbr_imported_devices.
    for (const std::string& pad : lbr_pad_names(*old)) old_pads.insert(pad);
    packages.remove_if([old](const LbrElement& each) { return &each == old; });
    // Devices keep their footprint, whose name may now be spelled in another letter case.
    lbr_rename_package_refs(library, old_name, spec.name);
    follow_pads(library, packages.back(), component);
    if (!users.empty()) step.set("usedBy", users);
  }
  // The remarks of the spec parser come first, then those of the footprint builder.
  Json warnings = spec.warnings;
  for (const Json& warning : made["warnings"].items()) warnings.push_back(warning);
  if (!warnings.empty()) step.set("warnings", warnings);
  if (!made["resized"].is_null()) step.set("resized", made["resized"]);
  report.member("steps").push_back(std::move(step));
  return old_pads;
}

bool is_drawn(const LbrElement& library, std::string_view symbol) {
  for (const LbrElement& component : lbr_contents(library, "devicesets"))
    for (const LbrElement& gate : lbr_contents(component, "gates"))
      if (ascii_iequals(lbr_attr_text(gate.attributes, "symbol"), symbol)) return true;
  return false;
}

/// Removes the child that a caller means by `name`; answers whether there was one.
bool remove_named(LbrElement& container, std::string_view tag, std::string_view name) {
  // The match is removed by its address, so a second child of the same name would stay. When
  // nothing is found, `named` is null, no child has that address, and the answer is false.
  const LbrElement* named = lbr_find_named_ci(container.children, tag, name);
  return container.children.remove_if([named](const LbrElement& child) { return &child == named; }) > 0;
}

/// Answers whether there was a component of that name.
bool remove_component(LbrElement& library, const std::string& name) {
  // The component has to go before is_drawn is asked: its own gate draws the symbol and would look
  // like a use by another component.
  const bool removed = remove_named(lbr_container_elem(library, "devicesets"), "deviceset", name);
  LbrElement& symbols = lbr_container_elem(library, "symbols");
  // A symbol can be there without a component. It is then removed as well, unless a component
  // draws it, but the answer stays false.
  if (!removed && !lbr_find_named_ci(symbols.children, "symbol", name)) return false;
  if (is_drawn(library, name))
    throw LbrError::refused(fill("symbol {} is used by another component: import under another name", {name}));
  remove_named(symbols, "symbol", name);
  return removed;
}

/// The symbol with the pins named as in `pinmap`, which has one entry for each imported pin.
LbrElement make_symbol(const LbrSymbolSpec& spec, const std::vector<LbrPinmapEntry>& pinmap) {
  LbrElement symbol = lbr_element_with_attrs("symbol", {{"name", spec.name}});
  symbol.children = spec.drawing;
  // Only the connection points of the pins make up this box, so the texts are placed by them and
  // not by the extent of the drawn body.
  LbrBox box;
  for (const LbrSpecPin& pin : spec.pins) box.add(pin.at);
  lbr_draw_name_texts(symbol.children, box, kNameTexts);
  // Pin i takes its name from entry i, so `pinmap` must be in the order of `spec.pins`, as
  // name_pins leaves it.
  for (std::size_t i = 0; i < spec.pins.size(); ++i) {
    const LbrSpecPin& pin = spec.pins[i];
    LbrElement& element =
        symbol.children.emplace_back(lbr_element_with_attrs("pin", {{"name", pinmap[i].pin},
                                                                    {"x", lbr_fmt_num(pin.at.x)},
                                                                    {"y", lbr_fmt_num(pin.at.y)},
                                                                    {"length", std::string(pin.length)},
                                                                    {"direction", std::string(pin.direction)}}));
    if (pin.rotation != "R0") lbr_element_set(element, "rot", pin.rotation);
    if (pin.hidden) lbr_element_set(element, "visible", "off");
  }
  return symbol;
}

/// Names the pins and keeps the pad number of each.
std::vector<LbrPinmapEntry> name_pins(const LbrSymbolSpec& spec) {
  LbrPinNames names;
  std::vector<LbrPinmapEntry> pinmap;
  for (const LbrSpecPin& pin : spec.pins) {
    // An empty name or "~" counts as none, and the pad number steps in: pin 3 named "~" asks for
    // the name "3", while "V IN" asks for "V_IN". The pad number itself is stored unchanged.
    const bool named = !pin.name.empty() && pin.name != "~";
    const std::string name = named ? replace_all(pin.name, " ", "_") : pin.number;
    pinmap.push_back({pin.number, std::string(kGate), names.next(name)});
  }
  return pinmap;
}

/// The component that takes the place of `old`, or a new one when that is null.
LbrElement make_component(LbrElement& library, const LbrSymbolSpec& spec, const LbrElement* old,
                          const LbrImportedPins& pins) {
  LbrElement component =
      old ? lbr_local_copy(*old, spec.name) : lbr_element_with_attrs("deviceset", {{"name", spec.name}});
  lbr_element_set(component, "prefix", spec.prefix);
  // The children are taken out and put back selectively: description, new gates, those that hold
  // attributes, then devices. The old gates and devices are not copied back; lbr_imported_devices
  // gets `old` to build the new devices from.
  const LbrElements had = std::exchange(component.children, {});
  if (const LbrElement* description = lbr_find_child(had, "description")) component.children.push_back(*description);
  // Replaces the description kept from `old` only when the spec brings one; an empty one leaves
  // the former text.
  if (!spec.description.empty()) lbr_set_description(component, spec.description);
  component.children.emplace_back(lbr_element_new("gates"))
      .children.push_back(lbr_element_with_attrs(
          "gate", {{"name", std::string(kGate)}, {"symbol", spec.name}, {"x", "0"}, {"y", "0"}}));
  std::ranges::copy_if(had, std::back_inserter(component.children),
                       [](const LbrElement& child) { return lbr_holds_attributes(child.tag); });
  LbrElement& devices = component.children.emplace_back(lbr_imported_devices(library, old, pins));
  // Applies only when the footprint is new to an existing component. The last device is taken to
  // be the one for it, so lbr_imported_devices must put that one at the end.
  if (old && pins.package && !str_list_find_ci(lbr_footprints_of(*old), lbr_name(*pins.package)))
    lbr_take_common_value(library, component, devices.children.back());
  return component;
}

/// The footprint that the symbol is to join, or null when none is named.
const LbrElement* find_package(const LbrElement& library, const Json& name) {
  if (name.is_null()) return nullptr;
  if (const LbrElement* package = lbr_find_named_ci(lbr_contents(library, "packages"), "package", name.as_text()))
    return package;
  throw LbrError::refused(fill("footprint {} is not in the library", {name.as_text()}));
}

/// The number of the symbol's drawing that is asked for, as the specs write it.
std::string read_mode(const Json& args) {
  const Json& mode = args["mode"];
  // The number is passed on as text, because parse_symbol_spec compares it with a record's field
  // as text. A negative number is reported as ignored, and mode 0 is drawn instead.
  if (mode.is_integer() && mode.as_int() >= 0) return json_text(mode);
  if (!mode.is_null()) ignore_argument("mode", mode);
  return "0";
}

/// The other footprints of the component whose pins the import changed, since they were numbered like the imported one.
std::vector<std::string> also_changed(const LbrElement* old, const LbrElement& component, const LbrElement* package) {
  std::vector<std::string> footprints;
  for (const LbrElement& device : lbr_contents(component, "devices")) {
    const std::string& footprint = lbr_attr_text(device.attributes, "package");
    // Devices are matched by name between the old and the new component. One without a predecessor
    // is new rather than changed, and the imported footprint is left out because its change is
    // expected.
    const LbrElement* before =
        old ? lbr_find_named(lbr_contents(*old, "devices"), "device", lbr_name(device)) : nullptr;
    if (before && !footprint.empty() && (!package || footprint != lbr_name(*package)) &&
        lbr_device_pinmap(*before) != lbr_device_pinmap(device))
      footprints.push_back(footprint);
  }
  return footprints;
}

/// Parameters and comment, when there are any. Order numbers are for the imported footprint.
void set_params(LbrElement& root, const std::string& component, const Json& args, Json& report) {
  LbrComponentRequest request{component, args["params"], {}, {}};
  if (!text_arg(args, "comment").empty()) request.comment = text_arg(args, "comment");
  // Ends here when there is neither a comment nor any content in `params`. A `params` that is no
  // object but has text still goes on to lbr_set_footprint_params.
  if (!request.params.is_object() && request.params.as_text().empty() && !request.comment) return;
  std::vector<std::string> footprints;
  if (!report["footprint"].is_null()) footprints.push_back(report["footprint"].as_text());
  report.member("steps").push_back(
      lbr_set_footprint_params(lbr_library_elem(root), lbr_find_component(root, component), request, footprints));
}

void import_symbol(LbrElement& root, LbrSymbolSpec spec, const std::set<std::string>& old_pads, const Json& args,
                   Json& report) {
  if (!text_arg(args, "description").empty()) spec.description = text_arg(args, "description");

  LbrElement& library = lbr_library_elem(root);
  const LbrElement* package = find_package(library, report["footprint"]);
  const LbrImportedPins pins{name_pins(spec), package, old_pads};
  // Comes before this function changes the tree, so a refusal for shared pads leaves the former
  // symbol and component in place.
  lbr_refuse_shared_pads(pins.pinmap);
  const LbrElement* old = lbr_find_named_ci(lbr_contents(library, "devicesets"), "deviceset", spec.name);
  LbrElement component = make_component(library, spec, old, pins);
  // `old` points into the library, and remove_component destroys what it points to. All that reads
  // it, here and in make_component, must run before that call.
  const std::vector<std::string> changed = also_changed(old, component, package);
  Json joined = Json::object({{"add_models", package ? spec.pins.size() : 0}, {"footprint", report["footprint"]}});
  for (const LbrElement& device : lbr_contents(component, "devices"))
    if (package && lbr_attr_text(device.attributes, "package") == lbr_name(*package))
      lbr_tell_open_pads(joined, *package, device);
  const bool replaced = remove_component(library, spec.name);
  lbr_container_elem(library, "symbols").children.push_back(make_symbol(spec, pins.pinmap));
  lbr_container_elem(library, "devicesets").children.push_back(std::move(component));

  report.set("symbol", spec.name);
  report.member("steps").push_back(Json::object({{"build_symbol", spec.name},
                                                 {"pins", spec.pins.size()},
                                                 {"mode", read_mode(args)},
                                                 {"modesInSpec", std::max<std::size_t>(spec.modes, 1)},
                                                 {"replaced", replaced}}));
  report.member("steps").push_back(std::move(joined));
  if (!changed.empty()) report.member("steps").push_back(Json::object({{"also_changed", changed}}));
  // Has to be last: it looks the component up by name in the tree, where it must already be the
  // new one.
  set_params(root, spec.name, args, report);
}

/// They are for the component of the symbol that is imported.
void ignore_component_args(const Json& args) {
  for (const char* name : {"params", "comment", "description", "mode"})
    if (!args[name].is_null()) ignore_argument(name, args[name]);
}

}  // namespace

Json lbr_import_part(LbrElement& root, const LbrPartSource& source, const Json& args) {
  if (!source.footprint_spec && !source.symbol_spec && !args["params"].is_object())
    throw LbrError::refused("nothing to import: footprintSpec and/or symbolSpec (optionally params)");
  Json report = Json::object({{"footprint", source.footprint}, {"symbol", nullptr}, {"steps", Json::array()}});
  std::optional<LbrFootprintSpec> footprint;
  std::optional<LbrSymbolSpec> symbol;
  // Both specs are parsed before the tree is touched, so a bad line in the symbol spec is refused
  // before the footprint is replaced.
  if (source.footprint_spec) footprint = parse_footprint_spec(*source.footprint_spec);
  if (source.symbol_spec) symbol = parse_symbol_spec(*source.symbol_spec, read_mode(args));
  std::set<std::string> old_pads;
  // The symbol's name tells import_footprint which component comes along and thus doesn't count as
  // another user. Without a symbol it is empty, and is_correction applies its rule for a footprint
  // imported alone.
  if (footprint) old_pads = import_footprint(root, *footprint, symbol ? symbol->name : "", report);
  if (symbol)
    import_symbol(root, std::move(*symbol), old_pads, args, report);
  else
    ignore_component_args(args);
  return report;
}

}  // namespace lbr
