#include <algorithm>

#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/environment.h"
#include "core/system/paths.h"
#include "core/system/win32.h"
#include "os-win/programs.h"

namespace fs = std::filesystem;

namespace {

constexpr DWORD kEndingMilliseconds = 5000;  // a large process takes its time to go
constexpr DWORD kLookMilliseconds = 10;

struct Spawned {
  Handle process;
  std::uint32_t pid = 0;
  std::string problem;
};

Spawned failed(std::string problem) { return {Handle(), 0, std::move(problem)}; }

/// As the C runtime takes a command line apart: backslashes count double only before a quote.
std::string quoted_argument(std::string_view argument) {
  if (!argument.empty() && argument.find_first_of(" \t\n\v\"") == argument.npos) return std::string(argument);
  std::string quoted = "\"";
  std::size_t backslashes = 0;
  for (const char c : argument) {
    if (c == '"') quoted.append(backslashes + 1, '\\');
    backslashes = c == '\\' ? backslashes + 1 : 0;
    quoted += c;
  }
  return quoted.append(backslashes, '\\') + '"';
}

std::wstring command_line(const fs::path& program, const std::vector<std::string>& command) {
  std::wstring line = L'"' + program.native() + L'"';
  for (std::size_t i = 1; i < command.size(); ++i) line += L' ' + to_wide(quoted_argument(command[i]));
  return line;
}

bool has_exe_ending(const fs::path& program) { return ascii_iequals(program.extension().string(), ".exe"); }

/// A file that a child may inherit.
Handle open_for_child(const std::wstring& name, DWORD access, DWORD how) {
  SECURITY_ATTRIBUTES inherited{sizeof inherited, nullptr, TRUE};
  return Handle(CreateFileW(name.c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, &inherited,
                            how, FILE_ATTRIBUTE_NORMAL, nullptr));
}

Handle nothing() { return open_for_child(L"NUL", GENERIC_READ | GENERIC_WRITE, OPEN_EXISTING); }

Handle output_of(const ProgramStart& start) {
  if (start.output.empty()) return nothing();
  std::error_code error;
  fs::create_directories(start.output.parent_path(), error);
  Handle file = open_for_child(native_path(start.output), FILE_APPEND_DATA | FILE_READ_ATTRIBUTES, OPEN_ALWAYS);
  return file ? std::move(file) : nothing();
}

/// Its processes end when its last handle closes, which Windows does for a program that ends in any way.
Handle job_that_ends_its_processes() {
  Handle job(CreateJobObjectW(nullptr, nullptr));
  JOBOBJECT_EXTENDED_LIMIT_INFORMATION limits{};
  limits.BasicLimitInformation.LimitFlags = JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE;
  SetInformationJobObject(job.get(), JobObjectExtendedLimitInformation, &limits, sizeof limits);
  return job;
}

/// Names the only handles that a child inherits: it would keep this program's sockets and files open.
class InheritedHandles {
 public:
  InheritedHandles(HANDLE in, HANDLE out) : handles_{in, out} {
    SIZE_T size = 0;
    InitializeProcThreadAttributeList(nullptr, 1, 0, &size);
    memory_.resize(size);
    InitializeProcThreadAttributeList(list(), 1, 0, &size);
    UpdateProcThreadAttribute(list(), 0, PROC_THREAD_ATTRIBUTE_HANDLE_LIST, handles_, sizeof handles_, nullptr,
                              nullptr);
  }
  ~InheritedHandles() { DeleteProcThreadAttributeList(list()); }

  LPPROC_THREAD_ATTRIBUTE_LIST list() { return reinterpret_cast<LPPROC_THREAD_ATTRIBUTE_LIST>(memory_.data()); }

 private:
  HANDLE handles_[2];
  std::vector<char> memory_;
};

/// Starts it without a console window, writing to `out`. It is in `job`, if there is one, before it runs.
Spawned spawn(const ProgramStart& start, const Handle& out, HANDLE job) {
  if (start.command.empty()) return failed("no program named");
  // Windows' own search would begin in the current folder.
  const fs::path named = start.command[0];
  const std::optional<fs::path> found = named.has_parent_path() ? named : find_program(start.command[0]);
  if (!found) return failed(std::make_error_code(std::errc::no_such_file_or_directory).message());
  const fs::path program = absolute_path(*found).make_preferred();
  // A batch file would be handed to cmd.exe, which finds commands in arguments however they are quoted.
  if (!has_exe_ending(program)) return failed("only .exe files are started");

  const Handle in = nothing();
  InheritedHandles inherited(in.get(), out.get());
  STARTUPINFOEXW startup{};
  startup.lpAttributeList = inherited.list();
  startup.StartupInfo.cb = sizeof startup;
  startup.StartupInfo.dwFlags = STARTF_USESTDHANDLES | (start.minimised ? STARTF_USESHOWWINDOW : 0);
  startup.StartupInfo.wShowWindow = SW_SHOWMINNOACTIVE;
  startup.StartupInfo.hStdInput = in.get();
  startup.StartupInfo.hStdOutput = startup.StartupInfo.hStdError = out.get();
  const fs::path folder = start.folder.empty() ? fs::path() : absolute_path(start.folder).make_preferred();
  PROCESS_INFORMATION made{};
  const auto create = [&](DWORD flags) {
    return CreateProcessW(program.c_str(), command_line(program, start.command).data(), nullptr, nullptr, TRUE,
                          flags | EXTENDED_STARTUPINFO_PRESENT | CREATE_NO_WINDOW | CREATE_SUSPENDED, nullptr,
                          folder.empty() ? nullptr : folder.c_str(), &startup.StartupInfo, &made);
  };
  // Whoever started this program may have put it in a job, with which Fusion must not end. Not every job lets go.
  if (!(!job && create(CREATE_BREAKAWAY_FROM_JOB)) && !create(0)) return failed(last_error().message());

  Handle process(made.hProcess);
  const Handle thread(made.hThread);
  if (job && !AssignProcessToJobObject(job, process.get())) {
    const std::string problem = last_error().message();
    TerminateProcess(process.get(), 1);
    return failed(problem);
  }
  ResumeThread(thread.get());
  return {std::move(process), made.dwProcessId, {}};
}

bool ends_within(const Handle& process, DWORD milliseconds) {
  return WaitForSingleObject(process.get(), milliseconds) == WAIT_OBJECT_0;
}

void end_job(const Handle& job, const Handle& process) {
  TerminateJobObject(job.get(), 1);
  ends_within(process, kEndingMilliseconds);
}

/// Appends what is in the pipe now, without waiting; whether there was anything.
bool read_waiting(const Handle& pipe, std::string& text) {
  DWORD waiting = 0, count = 0;
  if (!PeekNamedPipe(pipe.get(), nullptr, 0, nullptr, &waiting, nullptr) || waiting == 0) return false;
  std::string piece(waiting, '\0');
  ReadFile(pipe.get(), piece.data(), waiting, &count, nullptr);
  text.append(piece, 0, count);
  return count > 0;
}

}  // namespace

StartedProgram start_program(const ProgramStart& start) {
  static const HANDLE lifetime = job_that_ends_its_processes().release();
  Spawned spawned = spawn(start, output_of(start), start.ends_with_this_program ? lifetime : nullptr);
  if (start.ends_with_this_program) spawned.process.release();  // an open handle keeps the id from being used again
  return {spawned.pid, spawned.problem};
}

struct ChildProgram::Held {
  Handle job = job_that_ends_its_processes();
  Handle process;
};

ChildProgram::ChildProgram(const ProgramStart& start) : held_(std::make_unique<Held>()) {
  Spawned spawned = spawn(start, output_of(start), held_->job.get());
  held_->process = std::move(spawned.process);
  problem_ = spawned.problem;
}

ChildProgram::~ChildProgram() {
  if (held_->process) end_job(held_->job, held_->process);
}

bool ChildProgram::running() { return held_->process && !ends_within(held_->process, 0); }

ProgramResult run_program(const std::vector<std::string>& command, double timeout_seconds) {
  HANDLE ends[2];
  if (!CreatePipe(&ends[0], &ends[1], nullptr, 1 << 16)) return {-1, {}, last_error().message(), false};
  const Handle from_child(ends[0]), to_us(ends[1]), job(CreateJobObjectW(nullptr, nullptr));
  SetHandleInformation(to_us.get(), HANDLE_FLAG_INHERIT, HANDLE_FLAG_INHERIT);
  const Spawned child = spawn({command}, to_us, job.get());
  ProgramResult result;
  result.problem = child.problem;
  if (!child.process) return result;

  const double deadline = now_secs() + timeout_seconds;
  while (!ends_within(child.process, read_waiting(from_child, result.output) ? 0 : kLookMilliseconds)) {
    if (now_secs() < deadline) continue;
    end_job(job, child.process);
    result.timed_out = true;
    result.problem = "timed out";
    return result;
  }
  read_waiting(from_child, result.output);
  if (DWORD code = 0; GetExitCodeProcess(child.process.get(), &code)) result.exit_code = static_cast<int>(code);
  return result;
}

bool end_process(std::uint32_t pid) {
  if (pid == 0) return false;
  const Handle process(OpenProcess(PROCESS_TERMINATE | SYNCHRONIZE, FALSE, pid));
  if (!process) return GetLastError() == ERROR_INVALID_PARAMETER;  // there is no such process
  TerminateProcess(process.get(), 1);
  return ends_within(process, kEndingMilliseconds);
}

std::optional<fs::path> find_program(const std::string& name) {
  const std::string file = has_exe_ending(name) ? name : name + ".exe";
  for (const std::string& entry : split(environment("PATH"), ";")) {
    const fs::path folder = replace_all(entry, "\"", "");
    if (!is_absolute_path(folder)) continue;
    // Asked without opening it: a program from the Store, as winget is, stands there as a link that can't be opened.
    const DWORD attributes = GetFileAttributesW(native_path(folder / file).c_str());
    if (attributes != INVALID_FILE_ATTRIBUTES && !(attributes & FILE_ATTRIBUTE_DIRECTORY)) return folder / file;
  }
  return std::nullopt;
}

fs::path program_folder() {
  std::wstring path(UNICODE_STRING_MAX_CHARS, L'\0');
  path.resize(GetModuleFileNameW(nullptr, path.data(), static_cast<DWORD>(path.size())));
  return fs::path(path).parent_path();
}

std::string short_spelling(const std::string& path) {
  const std::wstring wide = to_wide(path);
  const auto found =
      wide_answer([&](wchar_t* buffer, DWORD size) { return GetShortPathNameW(wide.c_str(), buffer, size); });
  return found ? from_wide(*found) : path;
}
