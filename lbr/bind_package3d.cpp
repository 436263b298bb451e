/*
 * Edits the text of a parts library so that its devices point to 3D packages, by way of offsets
 * into that text instead of a parsed tree. The 3D packages are read into a list, changed there and
 * written back as one new block, while links in devices become `Replacement` entries. `edited`
 * applies these in one pass, so their offsets must come from the very text that it gets. Binding
 * by footprint and by component are the basic operations; rebinding and carrying over run the
 * first and then the second on its result.
 */
#include "lbr/bind_package3d.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/base/text.h"
#include "lbr/fusion_form.h"
#include "lbr/markup.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

// The slots are filled in order: name, URN, footprint as the description, and the footprint again
// as the instance that `is_made_for` looks for.
constexpr std::string_view kPackage3dTemplate =
    R"(<package3d name="{}" urn="" wip_urn="{}" locally_modified="yes" type="model"><description>{}</description>)"
    R"(<packageinstances><packageinstance name="{}"/></packageinstances></package3d>)";
constexpr std::string_view kComponentPackage3dTemplate =
    R"(<package3d name="{}" urn="" wip_urn="{}" locally_modified="yes" type="model">)"
    R"(<packageinstances><packageinstance name="{}"/></packageinstances></package3d>)";
constexpr std::string_view kPackage3dInstancesTemplate =
    R"(<package3dinstances><package3dinstance package3d_urn="{}"/></package3dinstances>)";

/// One `package3d` of the library, as it will be written.
struct Package3d {
  std::string name;
  std::string xml;
};

using UrnsByFootprint = std::map<std::string, std::string>;

// Puts `text` in the place of the characters from `begin` up to but not including `end`. Equal
// offsets make it an insertion, an empty `text` a removal.
struct Replacement {
  std::size_t begin, end;
  std::string text;
};

/// Calls `visitor` with each element of that name.
template <typename Visitor>
void for_each_markup(std::string_view text, std::string_view name, const Visitor& visitor) {
  for (auto element = find_markup(text, name); element; element = find_markup(text, name, element->end))
    visitor(*element);
}

// Offsets found within a slice count from `element.begin`, which callers add again before they
// edit the full text.
std::string_view slice(std::string_view text, const MarkupElement& element) {
  return text.substr(element.begin, element.end - element.begin);
}

/// Takes an element out together with the white space before it.
Replacement removal(std::string_view text, const MarkupElement& element) {
  // For an element at offset 3 behind "a", a line break and a space, the removal begins at 1. With
  // nothing but white space in front it begins at 0.
  const std::size_t before = text.substr(0, element.begin).find_last_not_of(" \t\r\n");
  return {before == std::string_view::npos ? 0 : before + 1, element.end, {}};
}

/// Whether other footprints than that one use this 3D package.
bool is_shared(const Package3d& package3d, std::string_view footprint) {
  bool shared = false;
  for_each_markup(package3d.xml, "packageinstance", [&](const MarkupElement& instance) {
    shared |= markup_attr(instance.start_tag, "name") != footprint;
  });
  return shared;
}

bool is_made_for(const Package3d& package3d, std::string_view footprint) {
  bool found = false;
  for_each_markup(package3d.xml, "packageinstance", [&](const MarkupElement& instance) {
    found |= markup_attr(instance.start_tag, "name") == footprint;
  });
  return found;
}

// Gathers from each `packages3d` element in file order, so that several end up in one list.
std::vector<Package3d> read_packages3d(std::string_view text) {
  std::vector<Package3d> packages3d;
  for_each_markup(text, "packages3d", [&](const MarkupElement& container) {
    for_each_markup(slice(text, container), "package3d", [&](const MarkupElement& element) {
      packages3d.push_back(
          {markup_attr(element.start_tag, "name"), std::string(slice(slice(text, container), element))});
    });
  });
  return packages3d;
}

std::string attribute_of(const Package3d& package3d, std::string_view key) {
  return markup_attr(find_markup(package3d.xml, "package3d")->start_tag, key);
}

/// The bodies that have their footprint's name. Others are called after a component.
UrnsByFootprint bodies_of_footprints(const std::vector<Package3d>& packages3d) {
  UrnsByFootprint urns;
  for (const Package3d& each : packages3d) {
    const std::string urn = attribute_of(each, "wip_urn");
    if (!urn.empty() && is_made_for(each, each.name)) urns[each.name] = urn;
  }
  return urns;
}

// Overwrites the footprint's own entry or adds one. If SO8 also serves SO8N, that entry stays and
// SO8_2 is tried; an SO8_2 for SO8 alone is overwritten, so binding again doesn't add SO8_3.
void bind(const Package3dBinding& binding, std::vector<Package3d>& packages3d) {
  // EAGLE wants each name once, and the body of other footprints may have that of this one.
  std::string name = binding.footprint;
  auto own = std::ranges::find(packages3d, name, &Package3d::name);
  for (int n = 2; own != packages3d.end() && is_shared(*own, binding.footprint); ++n) {
    name = fill("{}_{}", {binding.footprint, std::to_string(n)});
    own = std::ranges::find(packages3d, name, &Package3d::name);
  }
  // The iterator is taken from `insert`, because growing the vector invalidates the old one.
  if (own == packages3d.end()) own = packages3d.insert(own, {name, {}});
  own->xml = fill(kPackage3dTemplate, {lbr_escape_attr(name), lbr_escape_attr(binding.wip_urn),
                                       lbr_escape_text(binding.footprint), lbr_escape_attr(binding.footprint)});
}

std::string packages3d_block(const std::vector<Package3d>& packages3d) {
  std::vector<std::string> lines;
  for (const Package3d& package3d : packages3d) lines.push_back(package3d.xml);
  return fill("<packages3d>\n{}\n</packages3d>\n", {join(lines, "\n")});
}

/// Puts the block behind the packages, in the place of what was there.
void replace_packages3d(std::string_view text, const MarkupElement& packages, const std::string& block,
                        std::vector<Replacement>& edits) {
  edits.push_back({packages.end, packages.end, "\n" + block});
  for_each_markup(text, "packages3d", [&](const MarkupElement& old) {
    edits.push_back(removal(text, old));
    if (text.substr(old.end).starts_with('\n')) ++edits.back().end;  // the block brings its own
  });
}

std::string edited(std::string_view text, std::vector<Replacement> edits) {
  // Offsets refer to the unedited text, so no edit has to be shifted for those before it. Edits at
  // the same place keep the order they were added in.
  std::ranges::stable_sort(edits, {}, &Replacement::begin);
  std::string out;
  std::size_t copied = 0;
  for (const Replacement& edit : edits) {
    // Edits may overlap: when a removed block ends at 40 and takes the line break along, `copied`
    // is 41, while the removal of a block behind it begins at 40. Without the test, 40 - 41 would
    // wrap around.
    if (edit.begin > copied) out.append(text, copied, edit.begin - copied);
    out += edit.text;
    // An edit that ends inside what was already skipped must not move this back, or removed text
    // would be copied.
    copied = std::max(copied, edit.end);
  }
  return out.append(text, copied);
}

/// The library's footprints; nothing when it has none.
std::optional<MarkupElement> find_packages(std::string_view text) {
  auto packages = find_markup(text, "packages");
  while (packages && packages->is_self_closing) packages = find_markup(text, "packages", packages->end);
  return packages;
}

std::set<std::string> linked_urns(std::string_view text) {
  std::set<std::string> urns;
  for_each_markup(text, "package3dinstance",
                  [&](const MarkupElement& link) { urns.insert(markup_attr(link.start_tag, "package3d_urn")); });
  // New 3D packages are written with an empty `urn`, so an empty entry here would make
  // `has_one_of` match each of them.
  urns.erase("");
  return urns;
}

/// The device with `link` as its only 3D package, in front of its attributes, where EAGLE wants it.
std::string relinked(std::string_view device, const std::string& link) {
  std::vector<Replacement> edits;
  for_each_markup(device, "package3dinstances", [&](const MarkupElement& old) {
    edits.push_back({old.begin, old.end, {}});
  });
  if (device.ends_with("/>")) {
    edits.push_back({device.size() - 2, device.size(), ">" + link + "</device>"});
  } else {
    // The last end tag is the device's own. The link goes before it, or before the first attribute
    // element if that comes earlier.
    std::size_t at = device.rfind("</");
    for (const std::string_view tag : kLbrAttributeTags)
      if (const auto attributes = find_markup(device, tag)) at = std::min(at, attributes->begin);
    edits.push_back({at, at, link});
  }
  return edited(device, std::move(edits));
}

/// Links a device to the 3D package of its footprint. `begin` is the device's place in the file.
void link_device(std::string_view device, std::size_t begin, const std::string& urn, std::vector<Replacement>& edits) {
  const std::string link = fill(kPackage3dInstancesTemplate, {lbr_escape_attr(urn)});
  const auto connects = find_markup(device, "connects");
  // Without `connects` there is no fixed place to insert at, so the device is rebuilt and replaced
  // in one edit.
  if (!connects) return edits.push_back({begin, begin + device.size(), relinked(device, link)});
  // For a device at 5000 whose `connects` ends at 120, the link goes in at 5120.
  edits.push_back({begin + connects->end, begin + connects->end, "\n" + link});
  for_each_markup(device, "package3dinstances", [&](const MarkupElement& old) {
    Replacement edit = removal(device, old);
    edits.push_back({begin + edit.begin, begin + edit.end, {}});
  });
}

/// Nothing when the component has no device on that footprint.
std::optional<std::string> link_component(std::string_view text, std::string_view component,
                                          const Package3dBinding& binding) {
  const std::string link = fill(kPackage3dInstancesTemplate, {lbr_escape_attr(binding.wip_urn)});
  std::vector<Replacement> edits;
  for_each_markup(text, "deviceset", [&](const MarkupElement& set) {
    if (markup_attr(set.start_tag, "name") != component) return;
    const std::string_view devices = slice(text, set);
    for_each_markup(devices, "device", [&](const MarkupElement& device) {
      if (markup_attr(device.start_tag, "package") == binding.footprint)
        edits.push_back({set.begin + device.begin, set.begin + device.end, relinked(slice(devices, device), link)});
    });
  });
  // A device that already had this link makes an edit too, so nothing comes back only when no
  // device fits.
  return edits.empty() ? std::nullopt : std::optional(edited(text, std::move(edits)));
}

bool has_one_of(const Package3d& package3d, const std::set<std::string>& urns) {
  return urns.contains(attribute_of(package3d, "wip_urn")) || urns.contains(attribute_of(package3d, "urn"));
}

/// What 3D packages are called, by their URNs.
using NamesByUrn = std::map<std::string, std::string>;

/// Calls `visitor` with the component's name and the binding, for each device that is linked to one of these URNs.
template <typename Visitor>
void for_each_link(std::string_view text, const NamesByUrn& urns, const Visitor& visitor) {
  for_each_markup(text, "deviceset", [&](const MarkupElement& set) {
    for_each_markup(slice(text, set), "device", [&](const MarkupElement& device) {
      for (const std::string& urn : linked_urns(slice(slice(text, set), device)))
        if (urns.contains(urn))
          visitor(markup_attr(set.start_tag, "name"), Package3dBinding{markup_attr(device.start_tag, "package"), urn});
    });
  });
}

std::set<std::string> footprints_of(std::string_view text) {
  std::set<std::string> footprints;
  for_each_markup(text, "package",
                  [&](const MarkupElement& package) { footprints.insert(markup_attr(package.start_tag, "name")); });
  return footprints;
}

struct Bindings {
  std::vector<Package3dBinding> of_footprints;
  NamesByUrn of_components;
};

// With SO8 among `footprints`, a body called SO8 with an instance for SO8 belongs to the
// footprint. One called LM358 for SO8 is a component's, provided its `urn` is empty. Bodies
// without a `wip_urn` are left out, as links are made with it.
Bindings bindings_in(std::string_view text, const std::set<std::string>& footprints) {
  Bindings bindings;
  for (const Package3d& package3d : read_packages3d(text)) {
    const std::string urn = attribute_of(package3d, "wip_urn");
    if (urn.empty()) continue;
    if (footprints.contains(package3d.name) && is_made_for(package3d, package3d.name))
      bindings.of_footprints.push_back({package3d.name, urn});
    else if (attribute_of(package3d, "urn").empty())
      bindings.of_components.emplace(urn, package3d.name);
  }
  return bindings;
}

/// `library` with the links that the components of `earlier` have to these URNs.
CarriedBindings with_links_of(std::string_view earlier, const NamesByUrn& urns, CarriedBindings library) {
  for_each_link(earlier, urns, [&](const std::string& component, const Package3dBinding& binding) {
    if (std::optional<std::string> bound = lbr_bind_component_text(library.text, component, binding))
      library = {std::move(*bound), library.count + 1};
  });
  return library;
}

/// "LM358" or "LM358_2" for LM358, as `lbr_bind_component_text` names them.
bool is_named_after(std::string_view package3d, std::string_view component) {
  // "LM358" leaves nothing to check and "LM358_2" only "_2", so both pass; "LM358N" fails at the
  // N.
  return package3d.starts_with(component) &&
         package3d.find_first_not_of("_0123456789", component.size()) == std::string_view::npos;
}

}  // namespace

// Links first and cleans up afterwards, as the links before and after show which bodies lost their
// last device. Offsets for the second edit come from the linked text, since relinking moved what
// follows.
std::optional<std::string> lbr_bind_component_text(std::string_view text, std::string_view component,
                                                   const Package3dBinding& binding) {
  const std::optional<std::string> linked = link_component(text, component, binding);
  const auto packages = linked ? find_packages(*linked) : std::nullopt;
  if (!packages) return std::nullopt;

  const std::set<std::string> in_use = linked_urns(*linked), were_in_use = linked_urns(text);
  std::vector<Package3d> packages3d = read_packages3d(*linked);
  std::erase_if(packages3d, [&](const Package3d& old) {
    // A body that also serves other footprints stays whatever its name or URN is, so this test
    // comes first.
    if (is_shared(old, binding.footprint)) return false;
    if (has_one_of(old, {binding.wip_urn})) return true;  // it is added anew
    // Say LM358 moves from URN A to B. The body with A goes if no device links to it any more, but
    // stays while another component does. One that nothing linked to before goes only if it has
    // the component's name.
    const bool was_the_components = old.name == component || has_one_of(old, were_in_use);
    return was_the_components && !has_one_of(old, in_use);
  });
  // If LM358 has a body for SO8 and is now bound on DIP8, the first one counts as shared and
  // stays, so the new one is called LM358_2.
  std::string name(component);
  for (int n = 2; std::ranges::find(packages3d, name, &Package3d::name) != packages3d.end(); ++n)
    name = fill("{}_{}", {component, std::to_string(n)});
  packages3d.push_back(
      {name, fill(kComponentPackage3dTemplate,
                  {lbr_escape_attr(name), lbr_escape_attr(binding.wip_urn), lbr_escape_attr(binding.footprint)})});
  std::vector<Replacement> edits;
  replace_packages3d(*linked, *packages, packages3d_block(packages3d), edits);
  return edited(*linked, std::move(edits));
}

std::string lbr_bind_package3d_text(std::string_view text, const std::vector<Package3dBinding>& bindings) {
  const auto packages = find_packages(text);
  if (!packages) return std::string(text);  // no footprints

  std::vector<Package3d> packages3d = read_packages3d(text);
  // Read before `bind` changes the list, so these are the bodies that the library came with.
  const UrnsByFootprint older_urns = bodies_of_footprints(packages3d);
  UrnsByFootprint urns;
  for (const Package3dBinding& binding : bindings) {
    // A footprint given twice ends with the later URN in both places: `bind` overwrites the entry
    // that it made before, and the map its value.
    bind(binding, packages3d);
    urns[binding.footprint] = binding.wip_urn;
  }

  std::vector<Replacement> edits;
  replace_packages3d(text, *packages, packages3d_block(packages3d), edits);
  // Devices on a footprint just bound are linked anew. Others get the older body of their
  // footprint, but only if they have no link element, so a component's own link stays.
  for_each_markup(text, "device", [&](const MarkupElement& element) {
    const std::string footprint = markup_attr(element.start_tag, "package");
    const std::string_view device = slice(text, element);
    if (const auto urn = urns.find(footprint); urn != urns.end()) {
      link_device(device, element.begin, urn->second, edits);
    } else if (const auto older = older_urns.find(footprint);
               older != older_urns.end() && !find_markup(device, "package3dinstances")) {
      link_device(device, element.begin, older->second, edits);
    }
  });
  return edited(text, std::move(edits));
}

std::string lbr_rebind_footprints_text(std::string_view text, const std::vector<Package3dBinding>& bindings) {
  const NamesByUrn of_components = bindings_in(text, footprints_of(text)).of_components;
  NamesByUrn own;  // Fusion gives its 3D packages any name
  for_each_link(text, of_components, [&](const std::string& component, const Package3dBinding& binding) {
    const std::string& name = of_components.at(binding.wip_urn);
    if (is_named_after(name, component)) own.emplace(binding.wip_urn, name);
  });
  // The footprints come first, because that step relinks their devices whatever they had; the
  // components' own links are then put back from the untouched `text`.
  return with_links_of(text, own, {lbr_bind_package3d_text(text, bindings)}).text;
}

CarriedBindings lbr_carry_bindings_text(std::string_view earlier, std::string_view fresh) {
  auto [of_footprints, of_components] = bindings_in(earlier, footprints_of(fresh));
  // URNs stand escaped in the markup, so they are searched for that way. What the new version
  // already mentions is neither carried nor counted.
  const auto has = [&](const std::string& urn) { return contains(fresh, lbr_escape_attr(urn)); };
  std::erase_if(of_footprints, [&](const Package3dBinding& each) { return has(each.wip_urn); });
  std::erase_if(of_components, [&](const auto& each) { return has(each.first); });
  std::string text = of_footprints.empty() ? std::string(fresh) : lbr_bind_package3d_text(fresh, of_footprints);
  // Two footprint bodies and one component link carried over give a count of 3.
  return with_links_of(earlier, of_components, {std::move(text), of_footprints.size()});
}

}  // namespace lbr
