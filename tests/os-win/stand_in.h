// The stand-in for Fusion's programs on Windows; stand_in.cpp says what it does under which name.
#pragma once

#include <filesystem>
#include <stdexcept>

#include "core/system/files.h"
#include "os-win/programs.h"

inline std::filesystem::path put_stand_in(const std::filesystem::path& program) {
  std::filesystem::create_directories(program.parent_path());
  std::filesystem::copy_file(program_folder() / "stand_in.exe", program);
  return program;
}

/// A complete build of Fusion among that local application data; its folder.
inline std::filesystem::path install_stand_in(const std::filesystem::path& local) {
  const std::filesystem::path build = local / "Autodesk/webdeploy/production/0123456789abcdef0123456789abcdef01234567";
  for (const char* name : {"FusionLauncher.exe", "Fusion360.exe", "FusionCEF.exe"}) put_stand_in(build / name);
  if (!write_file_copy(build / "FusionLauncher.exe.ini", "").empty()) throw std::runtime_error("no installation");
  return build;
}
