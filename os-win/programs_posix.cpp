#include <fcntl.h>
#include <linux/close_range.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <thread>

#include "core/base/text.h"
#include "core/system/clock.h"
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

std::vector<std::string> environment_with(const std::vector<std::pair<std::string, std::string>>& more) {
  std::vector<std::string> out;
  for (char** entry = environ; *entry; ++entry) {
    const std::string_view text = *entry;
    const auto replaced = [&](const auto& pair) { return text.starts_with(pair.first + "="); };
    if (std::none_of(more.begin(), more.end(), replaced)) out.emplace_back(text);
  }
  for (const auto& [name, value] : more) out.push_back(name + "=" + value);
  return out;
}

/// Forks and executes; `in` and `out` become its standard streams. Everything
/// that allocates happens before the fork, since other threads may hold locks.
StartedProgram spawn(const std::vector<std::string>& command,
                     const std::vector<std::pair<std::string, std::string>>& more_environment,
                     const std::string& folder, int in, int out, bool ends_with_this_program) {
  if (command.empty()) return {0, "no program named"};
  std::vector<std::string> arguments = command;
  std::vector<std::string> environment = environment_with(more_environment);
  const std::vector<char*> argv = pointers(arguments);
  const std::vector<char*> envp = pointers(environment);
  int failure[2];
  if (::pipe2(failure, O_CLOEXEC) != 0) return {0, std::strerror(errno)};
  const pid_t parent = ::getpid();
  const pid_t pid = ::fork();
  if (pid == 0) {
    ::setsid();
    if (ends_with_this_program) {
      ::prctl(PR_SET_PDEATHSIG, SIGTERM);
      if (::getppid() != parent) ::_exit(127);
    }
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    ::dup2(in, STDIN_FILENO);
    ::dup2(out, STDOUT_FILENO);
    ::dup2(out, STDERR_FILENO);
    // Libraries leave sockets open to children, and a peer would wait for their end as long as the child runs.
    ::close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    if (folder.empty() || ::chdir(folder.c_str()) == 0) ::execvpe(argv[0], argv.data(), envp.data());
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

}  // namespace

StartedProgram start_program(const ProgramStart& start) {
  const int in = ::open("/dev/null", O_RDONLY | O_CLOEXEC);
  std::error_code error;
  if (start.output.has_parent_path()) fs::create_directories(start.output.parent_path(), error);
  const std::string output = start.output.empty() ? "/dev/null" : start.output.string();
  const int out = ::open(output.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
  // The death signal follows the thread that forked, so such a program is started by one that stays.
  StartedProgram started;
  const auto run = [&] {
    started = spawn(start.command, start.environment, start.folder.string(), in, out, start.ends_with_this_program);
  };
  if (start.ends_with_this_program) {
    struct Done {
      std::atomic<bool> flag{false};
    };
    auto done = std::make_shared<Done>();
    std::thread([&, done] {
      run();
      const std::uint32_t pid = started.pid;
      done->flag = true;
      done->flag.notify_all();
      if (pid != 0) ::waitpid(static_cast<pid_t>(pid), nullptr, 0);
    }).detach();
    done->flag.wait(false);
  } else {
    run();
    // Reaps it, so that an ended program doesn't look like a running one.
    if (started.pid != 0) std::thread([pid = started.pid] { ::waitpid(static_cast<pid_t>(pid), nullptr, 0); }).detach();
  }
  ::close(in);
  if (out >= 0) ::close(out);
  return started;
}

ChildProgram::ChildProgram(const std::vector<std::string>& command) {
  const int nothing = ::open("/dev/null", O_RDWR | O_CLOEXEC);
  started_ = spawn(command, {}, {}, nothing, nothing, false);
  ::close(nothing);
}

ChildProgram::~ChildProgram() {
  if (!running()) return;
  const auto pid = static_cast<pid_t>(started_.pid);
  ::kill(-pid, SIGKILL);
  ::waitpid(pid, nullptr, 0);
}

bool ChildProgram::running() {
  // Nobody else reaps it, so the id is its own until here.
  if (started_.pid != 0 && ::waitpid(static_cast<pid_t>(started_.pid), nullptr, WNOHANG) != 0) started_.pid = 0;
  return started_.pid != 0;
}

ProgramResult run_program(const std::vector<std::string>& command, double timeout_seconds, const std::string& input) {
  ::signal(SIGPIPE, SIG_IGN);  // a program that doesn't read its input is no reason to end
  int to_child[2], from_child[2];
  if (::pipe2(to_child, O_CLOEXEC) != 0 || ::pipe2(from_child, O_CLOEXEC) != 0)
    return {-1, {}, std::strerror(errno), false};
  const StartedProgram started = spawn(command, {}, {}, to_child[0], from_child[1], false);
  ::close(to_child[0]);
  ::close(from_child[1]);
  ProgramResult result;
  result.problem = started.problem;
  if (started.pid == 0) {
    ::close(to_child[1]);
    ::close(from_child[0]);
    return result;
  }
  const auto pid = static_cast<pid_t>(started.pid);
  std::thread writer([&, fd = to_child[1]] {
    std::string_view rest = input;
    while (!rest.empty()) {
      const ssize_t count = ::write(fd, rest.data(), rest.size());
      if (count <= 0) break;
      rest.remove_prefix(static_cast<std::size_t>(count));
    }
    ::close(fd);
  });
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
  writer.join();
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
  const char* path = std::getenv("PATH");
  for (const std::string& folder : split(path ? path : "", ":")) {
    const fs::path candidate = fs::path(folder) / name;
    if (!folder.empty() && ::access(candidate.c_str(), X_OK) == 0 && fs::is_regular_file(candidate)) return candidate;
  }
  return std::nullopt;
}

fs::path program_folder() {
  std::error_code error;
  return fs::read_symlink("/proc/self/exe", error).parent_path();
}
