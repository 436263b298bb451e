#pragma once

#include <cstdlib>
#include <map>
#include <optional>
#include <string>

#include "tests/support/temporary_folder.h"

/// The user's home and temporary folder are the test's own, for a test without a simulator.
class OwnFolders {
 public:
  OwnFolders() {
    std::filesystem::create_directory(temporary());
    replace("USERPROFILE", home());
    replace("TEMP", temporary());
  }
  ~OwnFolders() {
    for (const auto& [name, old] : before_) old ? ::setenv(name.c_str(), old->c_str(), 1) : ::unsetenv(name.c_str());
  }

  const std::filesystem::path& home() const { return home_.path(); }
  std::filesystem::path temporary() const { return home() / "Temp"; }

 private:
  void replace(const char* name, const std::filesystem::path& folder) {
    const char* old = std::getenv(name);
    before_[name] = old ? std::optional<std::string>(old) : std::nullopt;
    ::setenv(name, folder.c_str(), 1);
  }

  TemporaryFolder home_;
  std::map<std::string, std::optional<std::string>> before_;
};
