#include "bridge/chains/part_of_model.h"

#include <set>

#include "bridge/common/body_standing.h"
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

const std::string& named(std::string_view kind, const std::string& name, const Names& names) {
  if (const std::string* found = lbr::str_list_find_ci(names, name)) return *found;
  refuse("no_such_part", fill("The library has no {} '{}'.", {kind, name}), kWhichPart);
}

/// The 3D packages that these components have on the footprint.
std::set<std::string> bodies_on(const lbr::LbrElement& library, const std::string& footprint, const Names& components) {
  std::set<std::string> urns;
  for (const std::string& component : components) urns.insert(linked_package3d_urn(library, component, footprint));
  return urns;
}

}  // namespace

Json part_of_model(const std::filesystem::path& settings_dir, const Json& args) {
  const std::string path = path_arg(args, {"libraryPath"}), model = path_arg(args, {"stepPath"});
  const std::string name(trim(text_arg(args, "name")));
  std::string footprint(trim(text_arg(args, "footprint")));
  lbr::LbrElement library = read_library_tree(path);
  const lbr::LbrListing listing = list_library_file(path);

  Json part = Json::object({{"lbrPath", path}, {"modelPath", model}});
  Names footprints = listing.packages, components = listing.devicesets;
  if (!name.empty() && !lbr::str_list_find_ci(footprints, name)) {
    components = {named("component", name, components)};
    footprints = lbr::lbr_footprints_of(lbr::lbr_find_component(library, components.front()));
    part.set("component", components.front());
  } else if (footprint.empty()) {
    footprint = name;
  }
  if (!footprint.empty() || footprints.empty()) {
    part.set("package", named("footprint", footprint, footprints));
    return part;
  }

  part.set("package", footprints.front());
  if (footprints.size() == 1) return part;
  check_default_target(name.empty() ? "name" : "footprint");
  const std::string hash = sha256_hex(read_file(model).text);
  for (const std::string& urn : bodies_on(library, footprints.front(), components))
    if (is_body_of_another_model(settings_dir, urn, hash))
      the_one(
          "footprint", "", footprints,
          [](const auto& each) {
            return Json::object({{"footprint", each}});
          },
          kWhichPart);
  return part;
}
