#pragma once

#include "tests/support/own_variables.h"
#include "tests/support/temporary_folder.h"

/// The user's home and temporary folder are the test's own, for a test without a simulator.
class OwnFolders {
 public:
  OwnFolders() {
    std::filesystem::create_directory(temporary());
    variables_.set("USERPROFILE", home().string());
    variables_.set("TEMP", temporary().string());
  }

  const std::filesystem::path& home() const { return home_.path(); }
  std::filesystem::path temporary() const { return home() / "Temp"; }

 private:
  TemporaryFolder home_;
  OwnVariables variables_;
};
