// The verb that takes one part out of a library.

#include <filesystem>
#include <map>
#include <system_error>

#include "bridge/common/library_edit.h"
#include "bridge/common/refusal.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/extract_part.h"
#include "lbr/footprint_reader.h"
#include "lbr/xml.h"

namespace {

namespace fs = std::filesystem;

struct OnePartLibrary {
  lbr::LbrPartFile content;
  std::string file_name;
  std::string text;
};
/// By "LM358" and "LM358::SOIC8".
using OnePartLibraries = std::map<std::string, OnePartLibrary>;

OnePartLibraries split_library(const std::string& text) {
  std::map<std::string, std::string> texts;
  const auto keep = [&](const std::string& path, std::string_view part) {
    texts[replace_all(path, "\\", "/")] = part;
    return std::string();
  };
  OnePartLibraries parts;
  for (auto& [key, file] : lbr::lbr_extract_part(text, ".", keep)) {
    const std::string path = file.path;
    parts[key] = {std::move(file), fs::path(path).filename().string(), std::move(texts[path])};
  }
  return parts;
}

const OnePartLibrary* find_part(const OnePartLibraries& parts, const std::string& name) {
  std::vector<std::string> names;
  for (const auto& [key, part] : parts) names.push_back(key);
  const std::string* found = lbr::str_list_find_ci(names, name);
  return found ? &parts.at(*found) : nullptr;
}

Json part_not_found(const OnePartLibraries& parts, const std::string& name) {
  Json names = Json::array();
  for (const auto& [key, part] : parts) names.push_back(key);
  return failure("part_not_found", fill("no part {} in the library", {name}), {}, {{"parts", names}});
}

/// Without the library's name before it: LM358 of "Lib:LM358". In "LM358::SOIC8" there is none.
std::string part_arg(const Json& args) {
  const std::string part = text_arg(args, "part");
  const std::size_t colon = part.find(':');
  return colon == std::string::npos || part.substr(colon).starts_with("::") ? part : part.substr(colon + 1);
}

/// Beside the library when no folder is given.
fs::path output_path(const Json& args, const fs::path& library, const std::string& file_name) {
  const std::optional<std::string> folder = arg_path(args, "outputDir");
  return (folder ? fs::path(*folder) : library.parent_path()) / file_name;
}

/// A library of the part's name is often there already: it stays as a backup.
KeptFile write_part(const fs::path& path, const fs::path& library, const std::string& text) {
  std::error_code ignored;
  if (fs::equivalent(path, library, ignored)) return {"that is the library itself: pass another outputDir", {}};
  return write_file_keeping_old(path, text);
}

/// The 3D packages that the library has for these footprints.
Json models_of(const std::string& library_text, const std::vector<std::string>& packages) {
  const lbr::LbrElement root = lbr::lbr_parse(library_text);
  Json models = Json::array();
  for (const std::string& package : packages) {
    try {
      for (const Json& model : lbr::lbr_read_footprint(root, std::nullopt, package)["models"].items())
        models.push_back(model);
    } catch (const lbr::LbrError&) {
      // A device may name a footprint that the library lacks.
    }
  }
  return models;
}

constexpr const char* kExportedHint =
    "One .lbr with the part's symbols, packages and deviceset (a Fusion library keeps symbol and footprint together). "
    "3D packages are cloud items, named in models by URN, so no model file is written: fusion_show_3d_package opens "
    "one to export it.";

Json handle_export_library_part(const Json& args, HandlerContext&) {
  const std::string library = path_arg(args, {"libraryPath", "lbrPath", "filePath"});
  const std::string part = part_arg(args);
  if (library.empty() || part.empty())
    refuse("bad_args", "libraryPath and part (the deviceset's name, or Lib:Name) are required");
  const FileText file = read_text_file(library);
  if (!file) return failure("library_unreadable", file.problem, {}, {{"libraryPath", library}});

  const OnePartLibraries parts = or_refuse("library_unreadable", [&] { return split_library(file.text); });
  const std::string footprint = text_arg(args, "footprint");
  const std::string name = footprint.empty() ? part : part + "::" + footprint;
  const OnePartLibrary* found = find_part(parts, name);
  if (!found) return part_not_found(parts, name);

  const fs::path target = output_path(args, library, found->file_name);
  const std::string path = path_text(target);
  const KeptFile written = write_part(target, library, found->text);
  if (!written.problem.empty()) return failure("write_failed", written.problem, {}, {{"path", path}});
  return success(
      {{"shell", kShell},
       {"exports", Json::object({{"symbol", path}, {"footprint", path}, {"model", nullptr}, {"library", path}})},
       {"backup", written.backup},
       {"symbols", found->content.symbols},
       {"packages", found->content.packages},
       {"models", models_of(file.text, found->content.packages)},
       {"missing", Json::array({"model"})},
       {"_hint", kExportedHint}});
}

}  // namespace

VerbTable part_verbs() {
  return {
      {.name = "export_library_part", .handler = handle_export_library_part},
  };
}
