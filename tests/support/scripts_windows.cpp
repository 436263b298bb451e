/*
 * Lets a test under Wine start Linux scripts and read what they print, through a relay program on
 * disk or a connection to the Linux side.
 */
#include "core/system/environment.h"
#include "os-win/programs.h"
#include "tests/support/scripts.h"
#include "tests/wine/linux_side.h"

namespace fs = std::filesystem;

// In the subfolder the script gets the .exe name too, since the relay looks there for its own file
// name: bin/tool moves to bin/on_linux/tool.exe, and bin/tool.exe is the relay.
fs::path make_startable(const fs::path& script) {
  const fs::path program = fs::path(script).replace_extension(".exe");
  const fs::path scripts = script.parent_path() / kScriptFolder;
  fs::create_directories(scripts);
  fs::rename(script, scripts / program.filename());
  fs::copy_file(program_folder() / "relay.exe", program);
  return program;
}

std::string path_from_linux(const std::string& path) { return "Z:" + path; }

std::string search_path_with(const fs::path& folder) { return folder.string() + ";" + environment("PATH"); }

struct LinuxProgram::Held : LinuxSide {
  using LinuxSide::LinuxSide;
};

LinuxProgram::LinuxProgram(const std::vector<std::string>& command)
    : held_(std::make_unique<Held>(request_to_run(command))) {}

LinuxProgram::~LinuxProgram() = default;

std::string LinuxProgram::read_line() const {
  const std::string line = held_->read_until('\n');
  return line.substr(0, line.find('\0'));  // after its last line come a zero byte and the exit code
}
