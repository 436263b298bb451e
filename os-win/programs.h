// Starting and ending other programs. Arguments arrive as they are and pass no shell, so nothing in them can start
// something else.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/system/process.h"

struct ProgramStart {
  std::vector<std::string> command;  // the program, by its path or its name on the PATH, then its arguments
  std::filesystem::path folder{};    // "" for this program's
  std::filesystem::path output{};    // appended to; "" drops it
  bool ends_with_this_program = false;
  bool minimised = false;  // its first window, which takes the focus from nobody
};

struct StartedProgram {
  std::uint32_t pid = 0;  // 0 when it could not be started
  std::string problem;
};

/// Starts a program and goes on at once. Windows, which soon uses ids again, keeps that of a program that ends with
/// this one for it.
StartedProgram start_program(const ProgramStart& start);

/// A program that runs, with all that it starts, no longer than this object lives.
/// Unlike a bare process id, it can't come to mean another process once the program has ended.
class ChildProgram {
 public:
  explicit ChildProgram(const ProgramStart& start);
  ~ChildProgram();

  /// Empty when it was started, else the system's words.
  const std::string& problem() const { return problem_; }
  bool running();

 private:
  struct Held;
  std::unique_ptr<Held> held_;
  std::string problem_;
};

struct ProgramResult {
  int exit_code = -1;  // -1 when it could not be started, was killed or ran out of time
  std::string output;  // what it printed, errors too
  std::string problem;
  bool timed_out = false;
};

/// Runs a program to its end; kills it when the time is up.
ProgramResult run_program(const std::vector<std::string>& command, double timeout_seconds);

/// Ends the process at once; true when it is gone.
bool end_process(std::uint32_t pid);

/// The first program of that name on the PATH; on Windows ".exe" may be left out.
std::optional<std::filesystem::path> find_program(const std::string& name);
/// The folder that holds the running executable.
std::filesystem::path program_folder();
/// For programs that stumble over blanks: the path's 8.3 form, or the path itself where there is none.
std::string short_spelling(const std::string& path);
