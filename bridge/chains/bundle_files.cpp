/*
 * Finds the library and the STEP models that a caller staged, and copies them into a folder of
 * their own under Documents. A StagedBundle comes first: it unpacks a zip into a temporary folder,
 * or scans the folder around a given .lbr, and settles which library is meant.
 * install_bundle_library then copies from those places. An unpacked folder goes away with its
 * StagedBundle, which therefore has to live until the install is done. Bad input and failed reads
 * or writes end in a refusal.
 */
#include "bridge/chains/bundle_files.h"

#include <re2/re2.h>

#include <algorithm>
#include <map>

#include "bridge/chains/bundle_unpack.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/log.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "lbr/bind_package3d.h"
#include "os-win/os_host.h"

namespace {

namespace fs = std::filesystem;

constexpr const char* kNoInputError =
    "Give me zipPath (a staged Cloud Library bundle) or lbrPath (a staged .lbr with its STEP models beside it).";
constexpr const char* kNoInputHint =
    "Stage with write_file / write_file_chunk first; the path must exist on THIS machine. Then poll "
    "fusion_prove_result with the runId.";
constexpr const char* kNoLibraryHint =
    "Expected an Zurn Cloud Library bundle for Fusion: <Lib>.lbr plus <Part>.step models (beside it or under "
    "3dmodels/).";

// Compares the files and not the spelling of their paths. A path that doesn't exist gives an
// error, which counts as different, so a first install goes ahead.
bool is_same_file(const fs::path& a, const fs::path& b) {
  std::error_code missing;
  return fs::equivalent(a, b, missing);
}

std::string read_or_refuse(const std::string& path) {
  FileText file = read_file(path);
  if (!file) refuse("place_failed", "io error: " + read_problem(file));
  return std::move(file.text);
}

/// Answers where the old content is, which may have got parts or changes since it was installed.
std::optional<std::string> write_or_refuse(const std::string& path, std::string_view bytes) {
  KeptFile written = write_file_keeping_old(path, bytes);
  if (!written.problem.empty()) refuse("place_failed", "io error: " + written.problem);
  return std::move(written.backup);
}

// Nothing is written, and there is no backup to tell, when the library already is the installed
// one.
std::optional<std::string> install_library(const std::string& source, const std::string& target) {
  if (is_same_file(source, target)) return std::nullopt;
  const std::string fresh = read_or_refuse(source);
  // Held from reading the old library to writing the new one, so that the bindings carried over
  // are those of the content being replaced. A target that can't be read isn't refused, as there
  // is none at a first install.
  const FileLock lock(target);
  const lbr::CarriedBindings carried = lbr::lbr_carry_bindings_text(read_file(target).text, fresh);
  if (carried.count > 0)
    log_line(fill("carried {} prior 3D binding(s) into the fresh install", {std::to_string(carried.count)}));
  return write_or_refuse(target, carried.text);
}

fs::path installs_folder(OsHost& os) { return os.home_dir() / "Documents" / "ZurnLibraries"; }

/// What was installed earlier is no part of a bundle that lies above it, in Documents for one.
void leave_out_installs(OsHost& os, const std::string& own_library, lbr::LbrBundleScan& scan) {
  const fs::path own_folder = fs::path(own_library).parent_path();
  const auto is_installed = [&](const std::string& file) {
    // Matches files that lie directly in a library's folder below the installs folder. When the
    // given library is itself an installed one, the models beside it stay.
    const fs::path folder = fs::path(file).parent_path();
    return is_same_file(folder.parent_path(), installs_folder(os)) && !is_same_file(folder, own_folder);
  };
  std::erase_if(scan.step_models, is_installed);
  std::erase_if(scan.libraries, is_installed);
}

bool is_copy(const std::string& model, const std::string& other) {
  // The names are compared first, so contents are read only for models of the same name.
  return lbr::lbr_file_stem(model) == lbr::lbr_file_stem(other) && read_file(model).text == read_file(other).text;
}

/// Of a model that lies there twice, the last is enough: it is the one that gets installed.
std::vector<std::string> without_copies(const std::vector<std::string>& models) {
  std::vector<std::string> different;
  for (auto model = models.begin(); model != models.end(); ++model) {
    const auto is_copy_of_it = [&](const std::string& later) { return is_copy(*model, later); };
    // Each model is compared with those after it. Of a/R.step, b/R.step with the same content, and
    // c/Q.step, the last two remain. Models of one name with different contents both stay.
    if (std::none_of(std::next(model), models.end(), is_copy_of_it)) different.push_back(*model);
  }
  return different;
}

/// The first, unless another one that lies as near has the name. Those that lie deeper are older ones, or examples.
const std::string& library_called(const std::string& name, const lbr::LbrBundleScan& scan) {
  // Counts the parts of the path. Beside a primary a/Bar.lbr, the name "foo" picks a/Foo.lbr but
  // not a/old/Foo.lbr. The scan must have a primary library, which take_zip checks before.
  const auto depth = [](const fs::path& file) { return std::distance(file.begin(), file.end()); };
  const auto is_meant = [&](const std::string& library) {
    return depth(library) == depth(*scan.primary_library) && lower(lbr::lbr_file_stem(library)) == lower(name);
  };
  const auto named = std::ranges::find_if(scan.libraries, is_meant);
  return named == scan.libraries.end() ? *scan.primary_library : *named;
}

}  // namespace

StagedBundle::StagedBundle(OsHost& os, const Json& args) : library_name_(trim(text_arg(args, "libraryName"))) {
  const std::string given = path_arg(args, {"zipPath", "lbrPath", "libraryPath"});
  if (given.empty()) refuse("no_input", kNoInputError, kNoInputHint);
  if (std::error_code error; !fs::exists(given, error))
    refuse("not_found", "Not on this machine: " + given,
           "Stage it with write_file / write_file_chunk first, then pass that path.");
  // Comes before take_zip, which chooses among several libraries by this name.
  if (library_name_.empty()) library_name_ = lbr::lbr_file_stem(given);
  if (arg_path(args, "zipPath"))
    take_zip(os, given);
  else
    take_library(os, given);
  scan_.step_models = without_copies(scan_.step_models);
}

void StagedBundle::take_zip(OsHost& os, const std::string& zip) {
  // The shift turns megabytes into bytes. When the size can't be read, file_size gives the largest
  // number there is, so without the look at `error` that would be refused as too large.
  if (std::error_code error; fs::file_size(zip, error) > kMostZipMegabytes << 20 && !error)
    refuse("too_large", fill("Bundle zip is larger than the {} MB cap", {std::to_string(kMostZipMegabytes)}));
  // Set before unpacking starts, so the destructor of UnpackFolder also removes a folder that was
  // only partly filled.
  unpacked_.path = os.temp_dir() / ("zurn-lib-bundle-" + random_hex_id());
  try {
    if (unpack_library_bundle(zip, unpacked_.path) == 0) refuse("bad_bundle", "The bundle zip is empty");
  } catch (const BundleUnpackError& error) {
    refuse("bad_bundle", "Could not unpack the bundle: " + first_chars(error.what(), 160));
  }
  scan_ = lbr::lbr_scan_bundle_dir(path_text(unpacked_.path));
  if (!scan_.primary_library) refuse("no_lbr", "No .lbr in the bundle", kNoLibraryHint);
  library_file_ = library_called(library_name_, scan_);
}

void StagedBundle::take_library(OsHost& os, const std::string& library) {
  const fs::path folder = fs::path(library).parent_path();
  // A bare file name has no parent folder, so the current one is scanned. The given file is then
  // the library, whatever others the scan finds.
  scan_ = lbr::lbr_scan_bundle_dir(folder.empty() ? "." : path_text(folder));
  leave_out_installs(os, library, scan_);
  library_file_ = library;
}

std::vector<std::string> StagedBundle::other_libraries() const {
  std::vector<std::string> others = scan_.libraries;
  // The scan may spell the chosen library's path differently from the caller, so files are
  // compared and not texts.
  std::erase_if(others, [&](const std::string& library) { return is_same_file(library, library_file_); });
  return others;
}

StagedBundle::UnpackFolder::~UnpackFolder() {
  // The path is empty when a library was given directly, and the caller's own folder is left
  // alone.
  if (!path.empty()) remove_tree(path);
}

// From 1 to 64 characters, the first a letter or digit: "R 2.0" passes, while ".x" and an empty
// name don't.
bool library_name_usable(const std::string& name) {
  static const RE2 usable("[A-Za-z0-9][A-Za-z0-9 ._-]{0,63}");
  return RE2::FullMatch(name, usable);
}

// Drops the folder a file came from, so models from a subfolder end up beside the library. Files
// of the same name get the same target.
std::string InstalledBundle::copy_of(const std::string& file) const {
  return path_text(folder / fs::path(file).filename());
}

// Works out the folder without writing anything. The words of the name are joined first, so "My
// Parts" is handed on as "My_Parts".
InstalledBundle place_of_bundle(OsHost& os, const StagedBundle& bundle) {
  return {installs_folder(os) / local_file_name(join(split_words(bundle.library_name()), "_"))};
}

InstalledBundle install_bundle_library(OsHost& os, const StagedBundle& bundle) {
  InstalledBundle installed = place_of_bundle(os, bundle);
  // The library goes before the models, so a refusal at a model leaves the library and the earlier
  // models installed. Only the library's backup is kept for the caller.
  installed.backup = install_library(bundle.library_file(), installed.copy_of(bundle.library_file()));
  std::map<std::string, std::string> models;  // of one name, the last
  for (const std::string& model : bundle.models()) models[installed.copy_of(model)] = model;
  // A model that already lies at its target is skipped, as when installing from the library's own
  // installed folder.
  for (const auto& [target, model] : models)
    if (!is_same_file(model, target)) write_or_refuse(target, read_or_refuse(model));
  return installed;
}
