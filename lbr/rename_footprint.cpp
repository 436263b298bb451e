/*
 * Renames or removes a footprint and keeps the rest of the library in step with it. Both
 * operations first find the name as stored and make their refusals before they change a package. A
 * rename then carries the new name over to the references. A removal is refused while a named
 * component still uses the footprint, and afterwards takes its instances out of the 3D packages.
 */
#include "lbr/rename_footprint.h"

#include <algorithm>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/package_refs.h"

namespace lbr {

namespace {

/// The name as the library spells it.
std::string stored_name(const LbrElement& packages, std::string_view name) {
  // Callers may use any letter case. What follows compares exactly, so it has to work with the
  // name returned here.
  const LbrElement* package = lbr_find_named_ci(packages.children, "package", name);
  if (!package) throw LbrError::refused(fill("no footprint {}", {name}));
  return lbr_name(*package);
}

/// The next footprint of that name is another one, for which its body wasn't made. Answers the 3D packages that were
/// linked to it.
Json remove_bodies(LbrElement& library, const std::string& footprint) {
  Json unlinked = Json::array();
  LbrElement* packages3d = lbr_find_child(library.children, "packages3d");
  if (!packages3d) return unlinked;
  packages3d->children.remove_if([&](LbrElement& package3d) {
    LbrElement* instances = lbr_find_child(package3d.children, "packageinstances");
    // A 3D package without a list of instances isn't linked to anything by name and stays.
    if (!instances) return false;
    const std::size_t before = instances->children.size();
    instances->children.remove_if([&](const LbrElement& instance) { return lbr_name(instance) == footprint; });
    // Nothing was taken out, so this one wasn't linked to the footprint. It stays and isn't
    // reported, even if its list was empty before.
    if (instances->children.size() == before) return false;
    const std::string& urn = lbr_attr_text(package3d.attributes, "urn");
    unlinked.push_back(
        Json::object({{"name", lbr_name(package3d)},
                      {"urn", urn.empty() ? lbr_attr_json(package3d.attributes, "wip_urn") : Json(urn)}}));
    // True drops the 3D package, which happens only when its last instance has gone. One that also
    // serves another footprint stays, but is reported as unlinked from this one.
    return instances->children.empty();
  });
  return unlinked;
}

}  // namespace

std::vector<std::string> lbr_deviceset_using_package(const LbrElements& devicesets, std::string_view footprint) {
  std::vector<std::string> names;
  for (const LbrElement& component : devicesets) {
    const std::string* name = lbr_attr(component.attributes, "name");
    // A component with several devices on the footprint is listed once. The comparison is exact,
    // so pass the stored spelling.
    const bool uses_it = std::ranges::any_of(lbr_contents(component, "devices"), [&](const LbrElement& device) {
      const std::string* package = lbr_attr(device.attributes, "package");
      return package && *package == footprint;
    });
    if (name && uses_it) names.push_back(*name);
  }
  return names;
}

Json lbr_rename_footprint(LbrElement& root, std::string_view from, std::string_view to) {
  LbrElement& library = lbr_library_elem(root);
  LbrElement& packages = lbr_container_elem(library, "packages");
  const std::string old_name = stored_name(packages, from);
  if (to.empty()) throw LbrError::refused("to is required (the footprint's new name)");
  // The footprint itself is exempt, so a change of letter case alone works: sot23 can become
  // SOT23. Another footprint that differs only in case is a clash, because lookups by name ignore
  // case.
  for (const std::string& name : lbr_find_all_named(packages.children, "package"))
    if (name != old_name && ascii_iequals(name, to)) throw LbrError::refused(fill("footprint {} already exists", {to}));

  for (LbrElement& package : lbr_children(packages, "package"))
    if (lbr_name(package) == old_name) lbr_element_set(package, "name", to);
  // The references still hold the old name. `old_name` is a copy, so it is unaffected by the
  // renaming above.
  const std::size_t devices = lbr_rename_package_refs(library, old_name, to);
  return Json::object({{"renamed", to}, {"from", old_name}, {"devicesUpdated", devices}});
}

Json lbr_remove_footprint(LbrElement& root, std::string_view name) {
  LbrElement& library = lbr_library_elem(root);
  LbrElement& packages = lbr_container_elem(library, "packages");
  const std::string stored = stored_name(packages, name);
  // All users are collected before the refusal, so the message names every component to be
  // relinked and not just the first.
  const std::vector<std::string> users =
      lbr_deviceset_using_package(lbr_container_elem(library, "devicesets").children, stored);
  if (!users.empty())
    throw LbrError::refused(
        fill("footprint {} is used by {}: remove or relink those first", {stored, join(users, ", ")}));
  packages.children.remove_if(
      [&](const LbrElement& package) { return package.tag == "package" && lbr_name(package) == stored; });
  Json done = Json::object({{"removed", stored}});
  // The key is set only if a 3D package was linked, so its absence means that no body was
  // affected.
  if (const Json unlinked = remove_bodies(library, stored); !unlinked.empty()) done.set("unlinked3dPackages", unlinked);
  return done;
}

}  // namespace lbr
