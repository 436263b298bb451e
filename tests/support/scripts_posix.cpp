/*
 * Starts Linux programs with fork and exec, and joins them to the test by two pipes, one for input
 * and one for output. Destroying the object closes both, sends SIGTERM and waits, so no zombie
 * remains.
 */
#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <stdexcept>

#include "core/system/environment.h"
#include "tests/support/scripts.h"

namespace fs = std::filesystem;

fs::path make_startable(const fs::path& script) {
  fs::permissions(script, fs::perms::owner_all);
  return script;
}

std::string path_from_linux(const std::string& path) { return path; }

std::string search_path_with(const fs::path& folder) { return folder.string() + ":" + environment("PATH"); }

struct LinuxProgram::Held {
  pid_t pid;
  int input, output;  // its input closes also when the test crashes
};

LinuxProgram::LinuxProgram(const std::vector<std::string>& command) {
  std::vector<char*> arguments;
  // The pointers lead into the caller's strings, which live until exec has copied them.
  for (const std::string& word : command) arguments.push_back(const_cast<char*>(word.c_str()));
  arguments.push_back(nullptr);
  int input[2], output[2];
  // Close-on-exec keeps the program from holding the other ends: with a copy of its own input's
  // writing end it would never see that input close.
  if (::pipe2(input, O_CLOEXEC) != 0 || ::pipe2(output, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
  const pid_t pid = ::fork();
  if (pid < 0) throw std::runtime_error("no process");
  if (pid == 0) {
    ::dup2(input[0], STDIN_FILENO);
    ::dup2(output[1], STDOUT_FILENO);
    ::execvp(arguments[0], arguments.data());
    ::_exit(127);
  }
  ::close(input[0]);
  ::close(output[1]);
  held_ = std::make_unique<Held>(Held{pid, input[1], output[0]});
}

LinuxProgram::~LinuxProgram() {
  ::close(held_->input);
  ::close(held_->output);
  ::kill(held_->pid, SIGTERM);
  ::waitpid(held_->pid, nullptr, 0);
}

std::string LinuxProgram::read_line() const {
  std::string line;
  // Read byte by byte, so nothing after the line break is lost to the next call.
  char c = 0;
  while (::read(held_->output, &c, 1) == 1 && c != '\n') line += c;
  return line;
}
