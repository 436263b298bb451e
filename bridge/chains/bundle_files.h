// The files of a library bundle, from where they were staged to their home under the
// user's Documents. What can't be done is thrown as a Refusal.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"
#include "lbr/bundle.h"

class OsHost;

/// A bundle as loose files: args.zipPath unpacked for as long as this lives, or args.lbrPath
/// with what lies beside and below it, installed libraries apart.
class StagedBundle {
 public:
  StagedBundle(OsHost& os, const Json& args);

  /// args.libraryName, or the name of the file that was given.
  const std::string& library_name() const { return library_name_; }
  const std::string& library_file() const { return library_file_; }
  const std::vector<std::string>& models() const { return scan_.step_models; }
  std::vector<std::string> other_libraries() const;

 private:
  struct UnpackFolder {
    std::filesystem::path path;
    UnpackFolder() = default;
    UnpackFolder(const UnpackFolder&) = delete;
    ~UnpackFolder();
  };

  void take_zip(OsHost& os, const std::string& zip);
  void take_library(OsHost& os, const std::string& library);

  UnpackFolder unpacked_;
  lbr::LbrBundleScan scan_;
  std::string library_file_, library_name_;
};

/// Whether a folder may have that name.
bool library_name_usable(const std::string& name);

struct InstalledBundle {
  std::filesystem::path folder;
  std::optional<std::string> backup = {};  // the library that was installed before, when it was another

  /// Where the copy of one of the bundle's files is. All lie side by side.
  std::string copy_of(const std::string& file) const;
};

/// Where it will be.
InstalledBundle place_of_bundle(OsHost& os, const StagedBundle& bundle);

/// Copies library and models. An earlier install's other files stay, and so do its 3D bindings.
InstalledBundle install_bundle_library(OsHost& os, const StagedBundle& bundle);
