// Verbs that search, check, list and tidy whole libraries.

#include <algorithm>
#include <filesystem>
#include <system_error>

#include "bridge/common/library_edit.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/lint.h"
#include "lbr/listing.h"
#include "lbr/parts.h"
#include "lbr/preflight.h"
#include "lbr/product.h"
#include "lbr/upkeep.h"
#include "lbr/xml.h"

namespace {

namespace fs = std::filesystem;

/// The .lbr files of a folder by name, or the path itself when it is no folder.
std::vector<std::string> libraries_at(const std::string& path) {
  std::error_code error;
  if (!fs::is_directory(path, error)) return {path};
  std::vector<std::string> libraries;
  for (fs::directory_iterator entry(path, error); !error && entry != fs::directory_iterator(); entry.increment(error))
    if (ascii_iequals(entry->path().extension().string(), ".lbr")) libraries.push_back(path_text(entry->path()));
  std::ranges::sort(libraries);
  return libraries;
}

std::vector<std::string> libraries_to_search(const Json& args) {
  std::vector<std::string> libraries;
  for (const std::string& path : texts_arg(args, "libraries")) libraries.push_back(replace_all(path, "\\", "/"));
  if (const auto folder = arg_str(args, {"folder", "libraryPath"}))
    for (std::string& path : libraries_at(replace_all(*folder, "\\", "/"))) libraries.push_back(std::move(path));
  return libraries;
}

enum class Sought { footprints, components, products };

/// Whether the component has a product of whose name this is a part, as 7812 is of 78*.
bool has_product(const lbr::LbrElement& component, const std::string& wanted) {
  for (const lbr::LbrElement& device : lbr::lbr_contents(component, "devices"))
    for (const std::string& rating : lbr::lbr_ratings(component, device))
      if (contains(lower(lbr::lbr_product_name(lbr::lbr_name(component), lbr::lbr_name(device), rating)), wanted))
        return true;
  return false;
}

/// The names of its footprints or components that fit; none when it can't be read.
std::vector<std::string> names_in(const std::string& library, Sought sought, const std::string& wanted) {
  std::vector<std::string> names;
  try {
    const lbr::LbrElement root = lbr::lbr_parse(library);
    const bool footprints = sought == Sought::footprints;
    for (const lbr::LbrElement& each :
         lbr::lbr_contents(lbr::lbr_library_elem(root), footprints ? "packages" : "devicesets")) {
      if (each.tag != (footprints ? "package" : "deviceset")) continue;
      const std::string& name = lbr::lbr_name(each);
      if (sought == Sought::products ? has_product(each, wanted) : contains(lower(name), wanted)) names.push_back(name);
    }
  } catch (const lbr::LbrError&) {
    return {};
  }
  return names;
}

/// The first exact match, else the shortest name.
Json best_match(const Json& matches) {
  const Json* best = nullptr;
  for (const Json& match : matches.items()) {
    if (match["exact"].is_true()) return match;
    if (!best || match["name"].as_text().size() < (*best)["name"].as_text().size()) best = &match;
  }
  return best ? *best : Json();
}

Json find_symbol(const Json& args, HandlerContext&) {
  const std::string query = text_arg(args, "query");
  if (query.empty()) return failure("bad_args", "query is required");
  const std::vector<std::string> libraries = libraries_to_search(args);
  if (libraries.empty())
    return failure(
        "bad_args",
        "libraries [paths] or folder is required (Fusion keeps no installed-library list a script can read)");

  const std::string wanted = lower(query);
  const std::string kind = lower(text_arg(args, "kind"));
  Json matches = Json::array();
  int searched = 0;
  const auto search = [&](Sought sought) {
    searched = 0;
    for (const std::string& path : libraries) {
      const FileText file = read_text_file(path);
      if (!file) continue;
      ++searched;
      for (const std::string& name : names_in(file.text, sought, wanted))
        matches.push_back(Json::object({{"name", name}, {"library", path}, {"exact", ascii_iequals(name, query)}}));
    }
  };
  const bool footprints = kind == "footprint" || kind == "package";
  search(footprints ? Sought::footprints : Sought::components);
  if (matches.empty() && !footprints) search(Sought::products);
  return Json::object({{"matches", matches}, {"best", best_match(matches)}, {"success", true}, {"searched", searched}});
}

Json plate_vias(LibraryDraft& library, const Json& args) {
  return lbr::lbr_plate_vias(library.root, arg_str(args, {"footprintName", "name"}));
}

Json cleanup_libs(LibraryDraft& library, const Json&) { return lbr::lbr_cleanup(library.root); }

Json no_library(const std::string& path, const lbr::LbrError& error) {
  return failure("library_unreadable", error.what(), "fusion_preflight_lbr says what is wrong with the file.",
                 {{"libraryPath", path}});
}

Json list_library(const LibraryText& library, const Json&) {
  try {
    const lbr::LbrListing names = lbr::lbr_list_library(library.text);
    return success({{"libraryPath", library.path},
                    {"components", names.devicesets},
                    {"footprints", names.packages},
                    {"symbols", names.symbols},
                    {"packages3d", names.packages3d}});
  } catch (const lbr::LbrError& error) {
    return no_library(library.path, error);
  }
}

Json lint_library(const LibraryText& library, const Json& args) {
  try {
    const Json& names = args["names"];
    Json findings = lint_library_text(library.text, names.is_text() ? Json::array({names}) : names);
    findings.set("libraryPath", library.path);
    return findings;
  } catch (const lbr::LbrError& error) {
    return failure("library_unreadable", error.what());
  }
}

Json list_parts(const LibraryText& library, const Json&) {
  try {
    const lbr::LbrElement root = lbr::lbr_parse_to_read(library.text);
    const lbr::LbrLibraryParts parts = lbr::lbr_library_parts(root);
    const lbr::LbrLintReport lint = lbr::lbr_lint(root);
    Json devicesets = Json::array();
    for (const lbr::LbrPartsDeviceset& each : parts.devicesets) devicesets.push_back(parts_deviceset_to_json(each));
    return success({{"libraryPath", library.path},
                    {"devicesets", devicesets},
                    {"totals", part_totals_to_json(parts.totals)},
                    {"metadataOk", lint.ok},
                    {"metadataWarnings", lint.findings}});
  } catch (const lbr::LbrError& error) {
    return no_library(library.path, error);
  }
}

Json library_parts(const Json& args, HandlerContext&) {
  const std::string path = path_arg(args, {"libraryPath", "lbrPath", "filePath", "path"});
  return path.empty() ? failure("bad_args", "libraryPath is required") : read_library(path, args, list_parts);
}

Json preflight_lbr(const Json& args, HandlerContext&) {
  const std::string path = path_arg(args, {"libraryPath", "filePath"});
  if (path.empty()) return failure("bad_args", "libraryPath is required");
  return success({{"libraryPath", path}, {"preflight", lbr::preflight_report_to_json(lbr::lbr_preflight(path))}});
}

}  // namespace

VerbTable library_verbs() {
  return {
      {.name = "cleanup_libs", .handler = edits<cleanup_libs>},
      {.name = "find_symbol", .handler = find_symbol, .only_reads = true},
      {.name = "library_parts", .handler = library_parts, .only_reads = true},
      {.name = "lint_library", .handler = reads<lint_library>, .only_reads = true},
      {.name = "list_library", .handler = reads<list_library>, .only_reads = true},
      {.name = "plate_vias", .handler = edits<plate_vias>},
      {.name = "preflight_lbr", .handler = preflight_lbr, .only_reads = true},
  };
}
