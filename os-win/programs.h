// Starting other programs. Arguments are passed as they are: no command line is
// put together from them, so nothing in them can start something else.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/system/process.h"

struct ProgramStart {
  std::vector<std::string> command;                              // the program, then its arguments
  std::vector<std::pair<std::string, std::string>> environment;  // on top of this program's own
  std::filesystem::path folder;                                  // "" for this program's
  std::filesystem::path output;                                  // appended to; "" drops it
  bool ends_with_this_program = false;
};

struct StartedProgram {
  std::uint32_t pid = 0;  // 0 when it could not be started
  std::string problem;
};

/// Starts a program and goes on at once.
StartedProgram start_program(const ProgramStart& start);

/// A program that runs without a window or standard streams, and no longer than this object lives.
/// Unlike a bare process id, it can't come to mean another process once the program has ended.
class ChildProgram {
 public:
  explicit ChildProgram(const std::vector<std::string>& command);
  ~ChildProgram();
  ChildProgram(const ChildProgram&) = delete;
  ChildProgram& operator=(const ChildProgram&) = delete;

  /// Empty when it was started, else the system's words.
  const std::string& problem() const { return started_.problem; }
  bool running();

 private:
  StartedProgram started_;
};

struct ProgramResult {
  int exit_code = -1;  // -1 when it could not be started, was killed or ran out of time
  std::string output;  // what it printed, errors too
  std::string problem;
  bool timed_out = false;
};

/// Runs a program to its end, feeding it `input`; kills it when the time is up.
ProgramResult run_program(const std::vector<std::string>& command, double timeout_seconds,
                          const std::string& input = {});

/// Ends the process at once; true when it is gone.
bool end_process(std::uint32_t pid);

/// The first program of that name on the PATH.
std::optional<std::filesystem::path> find_program(const std::string& name);
/// The folder that holds the running executable.
std::filesystem::path program_folder();
