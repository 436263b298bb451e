#include "core/channels/sidecar.h"

#include <cstdlib>

#include "core/background.h"
#include "core/base/reply.h"
#include "core/caller_headers.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/log.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "core/system/environment.h"
#include "core/system/http.h"
#include "core/system/sockets.h"
#include "os-win/os_host.h"
#include "os-win/programs.h"

namespace fs = std::filesystem;

namespace {

constexpr double kProvisioningSeconds = 600;
constexpr double kProvisioningPoll = 3;

/// The runtime that the desktop agent provisions; "" when it has none to give.
std::string provisioned_python() {
  const double deadline = now_secs() + kProvisioningSeconds;
  while (true) {
    const KeloAnswer answer = kelo_post("ensure_python", Json::object(), {}, 30);
    if (!answer) return {};
    const std::string path = json_find_key(answer.value(), "path").value_or(Json()).as_text();
    if (!path.empty()) return path;
    const std::string status = json_find_key(answer.value(), "status").value_or(Json()).as_text();
    const bool on_its_way = status == "installing" || status == "downloading" || status == "provisioning";
    if (!on_its_way || now_secs() >= deadline) return {};
    sleep_secs(kProvisioningPoll);
  }
}

/// The user's choice, the agent's runtime, a runtime in the user's home, the system's Python.
std::string find_python(OsHost& host) {
  if (std::string chosen = environment("ZURN_SIDECAR_PYTHON"); !chosen.empty()) return chosen;
  if (std::string provisioned = provisioned_python(); !provisioned.empty()) return provisioned;
  std::error_code error;
  for (const fs::directory_entry& runtime : fs::directory_iterator(host.home_dir() / ".zurn" / "runtimes", error))
    for (const char* program : {"python.exe", "bin/python3"})
      if (fs::exists(runtime.path() / program, error)) return (runtime.path() / program).string();
  // On Windows these names may stand for an advertisement of the Store, which runs nothing.
  for (const char* name : {"python3", "python"})
    if (run_program({name, "--version"}, 60).exit_code == 0) return name;
  return {};
}

/// The command that starts the sidecar, without its port; empty when there is none beside the program.
std::vector<std::string> sidecar_command(OsHost& host) {
  std::error_code error;
  const fs::path folder = program_folder();
  for (const char* name : {"velquin-sidecar.exe", "velquin-sidecar"})
    if (fs::is_regular_file(folder / name, error)) return {(folder / name).string()};
  const fs::path script = folder / "server.py";
  if (!fs::is_regular_file(script, error)) return {};
  const std::string python = find_python(host);
  return python.empty() ? std::vector<std::string>() : std::vector{python, script.string()};
}

void run_sidecar(const std::shared_ptr<Program>& program) {
  SidecarState& state = *program->sidecar;
  const auto set_state = [&](const char* name) {
    const std::lock_guard lock(state.mutex);
    state.state = name;
  };
  std::vector<std::string> command = sidecar_command(*program->host);
  if (command.empty()) {
    log_line("no sidecar program or no Python to run it: the sidecar stays absent");
    return set_state("absent");
  }
  const int port = free_port();
  command.insert(command.end(), {"--port", std::to_string(port)});
  ProgramStart start;
  start.command = command;
  start.output = program->settings_dir / "sidecar.log";
  start.ends_with_this_program = true;
  const StartedProgram started = start_program(start);
  if (started.pid == 0) {
    log_line("the sidecar could not be started: " + started.problem);
    return set_state("absent");
  }
  const std::lock_guard lock(state.mutex);
  state.pid = started.pid;
  state.port = port;
  state.state = "running";
  log_line("the sidecar runs on port " + std::to_string(port));
}

Json sidecar_failure(const char* code, const std::string& error) {
  return failure(code, error, "No sidecar serves this verb. fusion_describe lists what this program answers itself.");
}

}  // namespace

bool sidecar_wanted(const fs::path& settings_dir) {
  if (environment("ZURN_FUSION_SIDECAR") == "1") return true;
  for (const char* owner : {"readinessOwner", "chainsOwner", "addinOwner"})
    if (owned_by_sidecar(settings_dir, owner)) return true;
  return false;
}

void sidecar_start(const std::shared_ptr<Program>& program) {
  {
    const std::lock_guard lock(program->sidecar->mutex);
    program->sidecar->state = "starting";
  }
  // Finding a Python may take minutes; the program answers meanwhile.
  in_background("sidecar", [program] { run_sidecar(program); });
}

std::string sidecar_state(Program& program) {
  SidecarState& state = *program.sidecar;
  const std::lock_guard lock(state.mutex);
  if (state.state == "running" && !process_is_running(state.pid)) state.state = "exited";
  return state.state;
}

bool sidecar_is_running(Program& program) { return sidecar_state(program) == "running"; }

Json sidecar_forward(Program& program, std::string_view command, const Json& args, const CallerContext& caller,
                     double timeout_seconds) {
  const std::string state = sidecar_state(program);
  if (state == "exited") return sidecar_failure("sidecar_exited", "The sidecar process has ended.");
  if (state != "running") return sidecar_failure("sidecar_absent", "No sidecar runs (it is " + state + ").");
  // The port was set before the state became "running", and stays.
  const std::string url = "http://127.0.0.1:" + std::to_string(program.sidecar->port) + "/command";
  const Json request = Json::object({{"command", command}, {"args", args.is_null() ? Json::object() : args}});
  const HttpAnswer answer = http_post_json(url, json_text(request), timeout_seconds, caller_headers(caller));
  const std::optional<Json> reply = answer.status == 0 ? std::nullopt : parse_json(answer.body);
  if (reply) return *reply;
  return sidecar_failure("sidecar_unreachable",
                         "The sidecar did not answer: " + (answer.status == 0 ? answer.problem : "no JSON"));
}

Json sidecar_forward_long(Program& program, std::string_view command, const Json& args, const CallerContext& caller) {
  return sidecar_forward(program, command, args, caller, 600);
}
