#include <fcntl.h>
#include <linux/close_range.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <future>
#include <thread>

#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/environment.h"
#include "core/system/process.h"
#include "os-win/programs.h"

namespace fs = std::filesystem;

namespace {

/// Texts as the exec calls want them; must outlive the pointers.
std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> out;
  for (std::string& text : texts) out.push_back(text.data());
  out.push_back(nullptr);
  return out;
}

/// Forks and executes, with `out` for its output. Everything that allocates happens before the fork, since other
/// threads may hold locks. The death signal follows the thread that forked.
StartedProgram spawn(const ProgramStart& start, int out) {
  if (start.command.empty()) return {0, "no program named"};
  std::vector<std::string> arguments = start.command;
  const std::vector<char*> argv = pointers(arguments);
  int failure[2];
  if (::pipe2(failure, O_CLOEXEC) != 0) return {0, std::strerror(errno)};
  const pid_t parent = ::getpid();
  const pid_t pid = ::fork();
  if (pid == 0) {
    ::setsid();
    if (start.ends_with_this_program) {
      ::prctl(PR_SET_PDEATHSIG, SIGTERM);
      if (::getppid() != parent) ::_exit(127);
    }
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    ::dup2(::open("/dev/null", O_RDONLY), STDIN_FILENO);
    ::dup2(out, STDOUT_FILENO);
    ::dup2(out, STDERR_FILENO);
    // Libraries leave sockets open to children, and a peer would wait for their end as long as the child runs.
    ::close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    if (start.folder.empty() || ::chdir(start.folder.c_str()) == 0) ::execvp(argv[0], argv.data());
    const int error = errno;
    [[maybe_unused]] const auto written = ::write(failure[1], &error, sizeof error);
    ::_exit(127);
  }
  ::close(failure[1]);
  int error = pid < 0 ? errno : 0;
  if (pid > 0 && ::read(failure[0], &error, sizeof error) == sizeof error) ::waitpid(pid, nullptr, 0);
  ::close(failure[0]);
  if (error != 0) return {0, std::strerror(error)};
  return {static_cast<std::uint32_t>(pid), {}};
}

StartedProgram spawn(const ProgramStart& start) {
  std::error_code error;
  if (start.output.has_parent_path()) fs::create_directories(start.output.parent_path(), error);
  const fs::path output = start.output.empty() ? "/dev/null" : start.output;
  const int out = ::open(output.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
  const StartedProgram started = spawn(start, out);
  if (out >= 0) ::close(out);
  return started;
}

}  // namespace

StartedProgram start_program(const ProgramStart& start) {
  // Its thread stays as long as the program runs, and reaps it, so that an ended program doesn't look like a running
  // one.
  std::promise<StartedProgram> promise;
  std::future<StartedProgram> answer = promise.get_future();
  std::thread([&start, promise = std::move(promise)]() mutable {
    const StartedProgram started = spawn(start);
    promise.set_value(started);
    if (started.pid != 0) ::waitpid(static_cast<pid_t>(started.pid), nullptr, 0);
  }).detach();
  return answer.get();
}

struct ChildProgram::Held {
  pid_t pid = 0;
};

ChildProgram::ChildProgram(const ProgramStart& start) {
  const StartedProgram started = spawn(start);
  held_ = std::make_unique<Held>(Held{static_cast<pid_t>(started.pid)});
  problem_ = started.problem;
}

ChildProgram::~ChildProgram() {
  if (!running()) return;
  ::kill(-held_->pid, SIGKILL);
  ::waitpid(held_->pid, nullptr, 0);
}

bool ChildProgram::running() {
  // Nobody else reaps it, so the id is its own until here.
  if (held_->pid != 0 && ::waitpid(held_->pid, nullptr, WNOHANG) != 0) held_->pid = 0;
  return held_->pid != 0;
}

ProgramResult run_program(const std::vector<std::string>& command, double timeout_seconds) {
  int from_child[2];
  if (::pipe2(from_child, O_CLOEXEC) != 0) return {-1, {}, std::strerror(errno), false};
  const StartedProgram started = spawn({command}, from_child[1]);
  ::close(from_child[1]);
  ProgramResult result;
  result.problem = started.problem;
  if (started.pid == 0) {
    ::close(from_child[0]);
    return result;
  }
  const auto pid = static_cast<pid_t>(started.pid);
  const double deadline = now_secs() + timeout_seconds;
  char buffer[65536];
  while (true) {
    const double left = real_seconds(deadline - now_secs());
    pollfd waiting{from_child[0], POLLIN, 0};
    const int ready = left > 0 ? ::poll(&waiting, 1, static_cast<int>(std::min(left * 1000 + 1, 1e9))) : 0;
    if (ready == 0) {
      result.timed_out = true;
      result.problem = "timed out";
      ::kill(-pid, SIGKILL);
      break;
    }
    const ssize_t count = ready > 0 ? ::read(from_child[0], buffer, sizeof buffer) : -1;
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) break;
    result.output.append(buffer, static_cast<std::size_t>(count));
  }
  ::close(from_child[0]);
  int status = 0;
  ::waitpid(pid, &status, 0);
  if (WIFEXITED(status) && !result.timed_out) result.exit_code = WEXITSTATUS(status);
  return result;
}

bool end_process(std::uint32_t pid) {
  if (pid == 0) return false;
  ::kill(static_cast<pid_t>(pid), SIGKILL);
  for (int i = 0; i < 100 && process_is_running(pid); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  return !process_is_running(pid);
}

std::optional<fs::path> find_program(const std::string& name) {
  for (const std::string& folder : split(environment("PATH"), ":")) {
    const fs::path candidate = fs::path(folder) / name;
    if (!folder.empty() && ::access(candidate.c_str(), X_OK) == 0 && fs::is_regular_file(candidate)) return candidate;
  }
  return std::nullopt;
}

fs::path program_folder() {
  std::error_code error;
  return fs::read_symlink("/proc/self/exe", error).parent_path();
}

std::string short_spelling(const std::string& path) { return path; }
