// Scripts that play other programs. They run on Linux, also when the test runs under Wine.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

/// Lets `start_program` start the script that lies there, and answers the path to start: on Windows it ends in ".exe".
std::filesystem::path make_startable(const std::filesystem::path& script);
/// The same for a script that begins with "#!" and isn't written yet.
std::filesystem::path write_program(const std::filesystem::path& path, std::string_view script);

/// How this test spells a path that a Linux program has named.
std::string path_from_linux(const std::string& path);
/// The other way round.
std::string path_for_linux(const std::filesystem::path& path);
/// Programs are looked for in that folder first.
std::string search_path_with(const std::filesystem::path& folder);

/// A Linux program that is asked to end, and waited for, when this object ends.
class LinuxProgram {
 public:
  explicit LinuxProgram(const std::vector<std::string>& command);
  ~LinuxProgram();

  /// The next line that it prints; "" when it has ended.
  std::string read_line() const;

 private:
  struct Held;
  std::unique_ptr<Held> held_;
};
