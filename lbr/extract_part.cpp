/*
 * Splits a library into small ones: a file for each component with all its footprints, and another
 * for each footprint it uses. The document is parsed once and its large sections are taken out;
 * what remains is the frame that is copied for each file and filled with just the packages,
 * symbols and component needed there. Elements are moved out of the document but copied into the
 * files, since several parts may share a symbol or package. The result maps each component name,
 * or name::footprint, to what was written for it.
 */
#include "lbr/extract_part.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "core/base/names.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "lbr/element.h"
#include "lbr/error.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

/// A container's elements by name; the first of a name counts.
using ElementsByName = std::map<std::string_view, const LbrElement*>;

// True for what stays in the frame, such as settings and layers beside the sections; the
// constructor moves out the tags for which this is false.
bool lbr_is_not_section(std::string_view tag) {
  return tag != "packages" && tag != "symbols" && tag != "devicesets" && tag != "packages3d";
}

ElementsByName by_name(const LbrElements& elements, std::string_view tag) {
  ElementsByName named;
  for (const LbrElement& element : elements) {
    const std::string* name = element.tag == tag ? lbr_attr(element.attributes, "name") : nullptr;
    // emplace leaves an existing entry alone, which is what makes the first of a name count. The
    // keys are views into the elements' own attributes, so the elements must outlive the map.
    if (name) named.emplace(*name, &element);
  }
  return named;
}

/// The different values of `key` on the elements with that tag, in the order in which they are met.
std::vector<std::string> values_used(const LbrElements& elements, std::string_view tag, std::string_view key) {
  std::vector<std::string> values;
  for (const LbrElement& element : elements) {
    if (element.tag != tag) continue;
    const std::string& value = lbr_attr_text(element.attributes, key);
    if (!value.empty() && std::ranges::find(values, value) == values.end()) values.push_back(value);
  }
  return values;
}

// Copies the named elements in the order of `names`; a name that the library doesn't define is
// skipped, so the container may hold fewer elements than there are names.
LbrElement container_of(std::string_view tag, const ElementsByName& elements, const std::vector<std::string>& names) {
  LbrElement container = lbr_element_new(tag);
  for (const std::string& name : names)
    if (const auto found = elements.find(name); found != elements.end()) container.children.push_back(*found->second);
  return container;
}

/// The component without 3D packages, and with the devices on `footprint` alone when there is one.
LbrElement cut_down(LbrElement deviceset, const std::optional<std::string>& footprint) {
  LbrElement* devices = lbr_find_child(deviceset.children, "devices");
  if (!devices) return deviceset;
  if (footprint) {
    std::erase_if(devices->children, [&](const LbrElement& child) {
      const std::string* package = lbr_attr(child.attributes, "package");
      // Devices without a package are dropped as well, since they belong to no footprint; children
      // with other tags stay.
      return child.tag == "device" && (!package || *package != *footprint);
    });
  }
  // The sections put into a part include no packages3d, so references to 3D packages would point
  // at nothing.
  for (LbrElement& device : lbr_children(*devices, "device"))
    std::erase_if(device.children, [](const LbrElement& child) { return child.tag == "package3dinstances"; });
  return deviceset;
}

/// Splits one library. Each part gets a copy of the document with small sections in place of the library's.
class Splitter {
 public:
  // `library` lies inside `document`, so taking sections out of it also takes them out of the
  // frame that without_sections_ refers to. The arguments are kept by reference and must outlive
  // the splitter.
  Splitter(LbrElement& document, LbrElement& library, const std::string& folder, const SaveFile& save)
      : without_sections_(document), folder_(folder), save_(save) {
    for (auto child = library.children.begin(); child != library.children.end();) {
      // Fetched before the splice, after which `child` is an iterator into sections_ and would no
      // longer lead through the library.
      const auto next = std::next(child);
      if (!lbr_is_not_section(child->tag)) sections_.splice(sections_.end(), library.children, child);
      child = next;
    }
    // Indexed only once the sections have been moved; the pointers lead into sections_, which
    // isn't changed afterwards.
    packages_ = by_name(section("packages"), "package");
    symbols_ = by_name(section("symbols"), "symbol");
  }

  std::map<std::string, LbrPartFile> split() {
    for (const LbrElement& deviceset : section("devicesets"))
      if (deviceset.tag == "deviceset") split_component(deviceset);
    // Hands the collected files over, so a splitter is good for one split.
    return std::move(files_);
  }

 private:
  const LbrElements& section(std::string_view tag) const {
    static const LbrElements kNone;
    const LbrElement* found = lbr_find_child(sections_, tag);
    return found ? found->children : kNone;
  }

  void split_component(const LbrElement& deviceset) {
    const std::string& name = lbr_name(deviceset);
    const std::vector<std::string> symbols = values_used(lbr_contents(deviceset, "gates"), "gate", "symbol");
    const std::vector<std::string> packages = values_used(lbr_contents(deviceset, "devices"), "device", "package");
    const std::string stem = free_stem(name.empty() ? "part" : not_a_device(lbr_safe_name(name)));

    LbrPartFile whole{path_of(stem), std::nullopt, symbols, packages};
    // The whole component names its first package as its footprint; one without packages keeps
    // nullopt and gets no further files below.
    if (!packages.empty()) whole.footprint = packages.front();
    write(name, std::move(whole), cut_down(deviceset, std::nullopt));
    for (const std::string& footprint : packages) {
      // Built on the stem already made unique, so that the files of one component share its
      // beginning: "LM358" with "SO8" gives "LM358__SO8".
      const std::string own_stem = free_stem(stem + "__" + lbr_safe_name(footprint));
      write(name + "::" + footprint, {path_of(own_stem), footprint, symbols, {footprint}},
            cut_down(deviceset, footprint));
    }
  }

  /// Different names may be the same once cleaned, and Windows ignores letter case.
  std::string free_stem(const std::string& wanted) {
    std::string stem = wanted;
    // insert both tests and reserves the stem. After "Led", the wanted "LED" finds "led" taken and
    // becomes "LED-2"; the letters keep their case in the file name and are lowered only for the
    // comparison.
    for (int number = 2; !stems_.insert(ascii_lower(stem)).second; ++number)
      stem = wanted + "-" + std::to_string(number);
    return stem;
  }

  std::string path_of(const std::string& stem) const {
    return path_text(std::filesystem::path(folder_) / (stem + ".lbr"));
  }

  void write(const std::string& key, LbrPartFile file, LbrElement deviceset) {
    LbrElement document = without_sections_;
    LbrElements& sections = lbr_find_deep(document, "library")->children;
    // Without atts this is the end of the list, and the sections are appended. List iterators
    // survive insertion, so both inserts go before the same element, packages first and symbols
    // after it.
    const auto atts = std::ranges::find(sections, "atts", &LbrElement::tag);  // Fusion has them after symbols
    sections.insert(atts, container_of("packages", packages_, file.packages));
    sections.insert(atts, container_of("symbols", symbols_, file.symbols));
    sections.push_back(lbr_element_new("devicesets"));
    sections.back().children.push_back(std::move(deviceset));
    // save_ answers with the text of a problem, or an empty one when all went well. The first
    // failure throws and ends the whole split, so no map is returned.
    const std::string problem = save_(file.path, lbr_to_xml(document));
    if (!problem.empty()) throw LbrError::not_a_library(fill("cannot write {}: {}", {file.path, problem}));
    files_.insert_or_assign(key, std::move(file));
  }

  const LbrElement& without_sections_;
  const std::string& folder_;
  const SaveFile& save_;
  LbrElements sections_;
  ElementsByName packages_, symbols_;
  std::set<std::string> stems_;  // in small letters
  std::map<std::string, LbrPartFile> files_;
};

}  // namespace

std::map<std::string, LbrPartFile> lbr_extract_part(std::string_view text, const std::string& folder,
                                                    const SaveFile& save) {
  LbrElement document = lbr_parse(text);
  std::error_code problem;
  // An existing folder is no error here. Parsing comes first, so text on which it throws leaves no
  // new folder behind.
  std::filesystem::create_directories(folder, problem);
  if (problem) throw LbrError::not_a_library(fill("cannot create {}: {}", {folder, problem.message()}));
  LbrElement* library = lbr_find_deep(document, "library");
  if (!library) throw LbrError::not_a_library("no <library>");
  return Splitter(document, *library, folder, save).split();
}

std::string lbr_safe_name(std::string_view name) {
  std::string safe;
  bool in_run = false;
  for (const char c : name) {
    const bool is_safe =
        (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '.' || c == '_' || c == '-';
    // A run of other characters becomes a single underscore: "A / B" gives "A_B". The test is made
    // byte by byte, so a letter of several UTF-8 bytes also counts as one run. Underscores already
    // in the name are kept, and an empty name stays empty.
    if (is_safe || !in_run) safe += is_safe ? c : '_';
    in_run = !is_safe;
  }
  return safe;
}

}  // namespace lbr
