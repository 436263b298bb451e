/*
 * Settles which component and footprint of a library a single STEP model is for, and returns them
 * as one JSON entry with both paths. The name is looked up among the components first and counts
 * as a footprint's only where no component has it. A component narrows the footprints to its own,
 * so it has to be settled before the footprint. Where no footprint is given the first is taken,
 * unless there are several and that one has a body made of another model: then the caller has to
 * choose.
 */
#include "bridge/chains/part_of_model.h"

#include <algorithm>

#include "bridge/common/bodies_on_pads.h"
#include "bridge/common/library_edit.h"
#include "bridge/common/refusal.h"
#include "bridge/views/part_in_3d.h"
#include "core/base/arguments.h"
#include "core/base/choice.h"
#include "core/base/hashes.h"
#include "core/base/text.h"
#include "lbr/component.h"

namespace {

using Names = std::vector<std::string>;

constexpr const char* kWhichPart =
    "Pass name, the component that the model is for, and footprint where it has several.";

/// The name as the library writes it. `none` begins the refusal: "The library has no component".
std::string find_or_refuse(const Names& names, const std::string& name, const std::string& none) {
  if (const std::string* found = lbr::str_list_find_ci(names, name)) return *found;
  // This has to throw, as no return follows it.
  refuse("no_such_part", fill("{} '{}'.", {none, name}), kWhichPart);
}

/// Whether one of these components has a body on the footprint that was made of another model.
bool has_body_of_another_model(const std::filesystem::path& settings_dir, const lbr::LbrElement& library,
                               const Names& components, const std::string& footprint, const std::string& model) {
  // The model is read and hashed once for all components. Its content is compared, so its path
  // doesn't matter.
  const std::string hash = sha256_hex(read_file(model).text);
  return std::ranges::any_of(components, [&](const std::string& component) {
    return is_body_of_another_model(settings_dir, linked_package3d_urn(library, component, footprint), hash);
  });
}

[[noreturn]] void ask_for_footprint(const Names& footprints) {
  // Each choice has the form of the missing argument, so it can be passed back as it is.
  Json::Array choices;
  for (const std::string& footprint : footprints) choices.push_back(Json::object({{"footprint", footprint}}));
  throw Ambiguous("footprint", "", std::move(choices), kWhichPart);
}

}  // namespace

Json part_of_model(const std::filesystem::path& settings_dir, const Json& args) {
  const std::string path = path_arg(args, {"libraryPath"}), model = path_arg(args, {"stepPath"});
  const std::string name(trim(text_arg(args, "name")));
  std::string footprint(trim(text_arg(args, "footprint")));
  lbr::LbrElement library = read_library_tree(path);
  const lbr::LbrListing names = or_refuse("library_unreadable", [&] { return lbr::lbr_list_library(library); });

  // A footprint's name will do as well, where no component has it.
  const bool is_footprint = !lbr::str_list_find_ci(names.devicesets, name) &&
                            lbr::str_list_find_ci(names.packages, name) &&
                            (footprint.empty() || ascii_iequals(footprint, name));
  // With name "SOIC8" and no footprint, the footprint becomes "SOIC8" and the component stays
  // open. Had the caller also given "QFN16", the name would be looked up as a component and
  // refused.
  if (is_footprint) footprint = name;

  Json part = Json::object({{"lbrPath", path}, {"modelPath", model}});
  Names components = names.devicesets, footprints = names.packages;
  std::string owner = "The library";
  if (!name.empty() && !is_footprint) {
    owner = find_or_refuse(components, name, "The library has no component");
    part.set("component", owner);
    // The question about bodies below then concerns this component alone.
    components = {owner};
    footprints = lbr::lbr_footprints_of(lbr::lbr_find_component(library, owner));
  }

  // A footprint that was named is a choice already made, so nobody is asked about its present
  // body.
  if (!footprint.empty()) {
    part.set("package", find_or_refuse(footprints, footprint, owner + " has no footprint"));
    return part;
  }
  // front() below needs at least one footprint.
  if (footprints.empty()) refuse("no_such_part", owner + " has no footprint for the model.", kWhichPart);
  if (footprints.size() > 1) {
    check_default_target(name.empty() ? "name" : "footprint");
    if (has_body_of_another_model(settings_dir, library, components, footprints.front(), model))
      ask_for_footprint(footprints);
  }
  part.set("package", footprints.front());
  return part;
}
