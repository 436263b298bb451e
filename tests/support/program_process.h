// The program as a process of its own.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/base/text.h"
#include "core/system/files.h"
#include "os-win/programs.h"
#include "tests/support/eventually.h"
#include "tests/support/temporary_folder.h"

// The folder is declared before the child, so the log has its place before the program starts and
// loses it only after the program has ended.
class ProgramProcess {
 public:
  /// It listens when this is done, or has ended.
  explicit ProgramProcess(const std::filesystem::path& program, const std::string& port = "0")
      : child_(std::in_place, ProgramStart{.command = {program.string(), "--port", port}, .output = log_file()}) {
    // Also stops when the program has ended, so one that fails at once doesn't cost the whole
    // wait.
    eventually([&] { return !child_->running() || !this->port().empty(); });
  }

  std::string log() const { return read_file(log_file()).text; }
  /// "" when it never listened.
  std::string port() const {
    const std::vector<std::string> parts = split(log(), "listens on 127.0.0.1:");
    return parts.size() < 2 ? "" : parts[1].substr(0, parts[1].find(' '));
  }
  std::string command_url() const { return "http://127.0.0.1:" + port() + "/command"; }
  bool running() { return child_ && child_->running(); }
  void kill() { child_.reset(); }

 private:
  std::filesystem::path log_file() const { return folder_.path() / "program.log"; }

  TemporaryFolder folder_;
  std::optional<ChildProgram> child_;
};
