// zurn-velquin: command line, environment and start-up.

#include <iostream>
#include <stdexcept>

#include "bridge/catalog.h"
#include "bridge/chains/document_steps.h"
#include "bridge/packages3d/build_library.h"
#include "bridge/router.h"
#include "bridge/server.h"
#include "bridge/signin/signin_windows.h"
#include "bridge/tour/interrupted_tour.h"
#include "core/background.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/channels/addin_files.h"
#include "core/channels/sidecar.h"
#include "core/context.h"
#include "core/lifecycle/addin_gates.h"
#include "core/lifecycle/hung_fusion.h"
#include "core/lifecycle/janitor.h"
#include "core/lifecycle/restart_notice.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "core/records/run_registry.h"
#include "core/system/console.h"
#include "core/system/environment.h"
#include "core/system/sockets.h"
#include "os-win/os_host.h"
#include "version.h"

namespace {

constexpr int kDefaultPort = 8773;

// What the command line can set. The defaults hold for whatever it leaves out.
struct Options {
  int port = kDefaultPort;
  bool version = false;
};

// Unknown arguments are passed over, and so is a --port with nothing after it. A port that isn't a
// number from 0 to 65535 leaves the default: "--port 70000" still gives 8773.
Options read_command_line(int count, char** arguments) {
  Options options;
  for (int i = 1; i < count; ++i) {
    const std::string_view argument = arguments[i];
    if (argument == "--version") options.version = true;
    if (argument != "--port" || i + 1 == count) continue;
    // The increment takes the value along with its name, whether or not it parses, so the loop
    // doesn't read the value as an argument of its own.
    const auto port = parse_integer(arguments[++i]);
    if (port && *port >= 0 && *port <= 65535) options.port = static_cast<int>(*port);
  }
  return options;
}

// Without ZURN_BIND_HOST the server listens on loopback, which other machines can't reach.
std::string bind_host() {
  const std::string host = environment("ZURN_BIND_HOST");
  return host.empty() ? "127.0.0.1" : host;
}

/// Only tests set these. Left over on a user's machine, they would be hard to guess from what goes wrong.
void log_test_settings() {
  for (const char* name :
       {"ZURN_CLOCK_SPEED", "ZURN_CLOCK_START", "ZURN_ADDIN_PORT", "ZURN_FUSION_MCP_PORT", "ZURN_CLOUD_URL"})
    if (const auto value = find_environment(name))
      log_line(fill("a setting for tests is in force: {}={}", {name, *value}));
}

// Starts the sidecar only when the settings directory calls for it; otherwise the log says why
// there is none.
void decide_on_sidecar(const std::shared_ptr<Program>& program) {
  if (sidecar_wanted(program->settings_dir))
    sidecar_start(program);
  else
    log_line("every surface is owned by this program; the sidecar stays absent");
}

int serve(const Options& options) {
  log_test_settings();
  const std::shared_ptr<Program> program = make_program();
  // Set before the router and the server get the program, and read again for the log line below.
  program->catalog = std::make_shared<const Catalog>();
  // The port comes first: a second program finds it taken, and must leave the runs of the one that serves alone.
  Server server(program, std::make_shared<const Router>(program));
  const std::string host = bind_host();
  const int port = server.bind(host, options.port);

  decide_on_sidecar(program);
  // The number of runs marked here goes into the ledger entry below as orphanedRunsFailed.
  const int orphans = mark_orphaned_runs(*program->host);
  forget_builds_in_flight(*program->host, program->settings_dir);
  ledger_append(program->settings_dir, "bridge_started",
                Json::object({{"orphanedRunsFailed", orphans}, {"shell", kShell}}));
  deploy_addin(*program->host);
  program->gates = addin_gates();
  HandlerContext context(program);
  await_restart_choices(context);
  await_hang_choices(context);
  // Each of these jobs captures the shared_ptr by value, so the Program lives at least as long as
  // the job that uses it.
  in_background("end of an interrupted tour", [program] { end_interrupted_tour(program); });
  in_background("end of interrupted imports", [program] { end_interrupted_runs(program); });
  in_background("janitor", [program] { janitor_loop(program); });
  in_background("sign-in janitor", [program] { signin_janitor(program); });

  // Logs the port that bind returned, not the one asked for: with --port 0 the two can differ.
  log_line(fill("zurn-velquin v{} listens on {}:{} (catalogue frozen {}, sidecar {})",
                {kVersion, host, std::to_string(port), program->catalog->frozen, sidecar_state(*program)}));
  server.run();
  return 0;
}

}  // namespace

// --version is answered before the console, the sockets or the port are touched, so it also works
// beside a running instance. A std::exception out of serve ends in the log and in exit code 1.
int main(int count, char** arguments) {
  const Options options = read_command_line(count, arguments);
  if (options.version) {
    std::cout << "zurn-velquin v" << kVersion << "\n";
    return 0;
  }
  prepare_console();
  start_sockets();
  try {
    return serve(options);
  } catch (const std::exception& error) {
    log_line(error.what());
    keep_console_readable();
    return 1;
  }
}
