// Looks at processes that others have started, such as Fusion's, and ends them. Our own are started in programs.h.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct ProcessFacts {
  std::string program;         // its path, with "/" between folders
  std::uint64_t cpu_time = 0;  // kernel and user, in units of 100 nanoseconds
  std::filesystem::file_time_type started_at;
};

class ProcessSystem {
 public:
  virtual ~ProcessSystem() = default;
  /// The processes whose program has one of these file names, in any letter case.
  virtual std::vector<std::uint32_t> named(const std::vector<std::string>& names) = 0;
  virtual std::vector<std::uint32_t> children_of(std::uint32_t pid) = 0;
  /// Nothing for a process that has ended, or that may not be looked at.
  virtual std::optional<ProcessFacts> facts(std::uint32_t pid) = 0;
  /// Ends the process at once; true when it is gone.
  virtual bool end(std::uint32_t pid) = 0;
};

std::unique_ptr<ProcessSystem> process_system_new();
