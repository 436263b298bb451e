// Installing Fusion itself.

#include "bridge/verbs.h"
#include "core/base/reply.h"
#include "core/lifecycle/installation.h"
#include "core/records/ledger.h"
#include "os-win/os_host.h"
#include "os-win/programs.h"

namespace {

/// Windows' package manager fetches Autodesk's installer and checks it against
/// the publisher's hash before it runs.
constexpr const char* kPackage = "Autodesk.Fusion360";

Json streaming(bool started_now) {
  return success(
      {{"mutated", started_now},
       {"installing", true},
       {"statusVerb", "fusion_readiness"},
       {"_hint",
        "Fusion's installer streams for 10 to 30 minutes. Poll fusion_readiness until installed is true, and only "
        "then call fusion_start."}});
}

Json install_fusion(const Json&, HandlerContext& context) {
  if (context.host().fusion_installed())
    return success({{"mutated", false},
                    {"installed", true},
                    {"statusVerb", "fusion_readiness"},
                    {"_hint", "Fusion is installed: fusion_start starts it."}});
  // Two installers at once would spoil each other's files.
  if (installer_is_running(context.host()) || context.host().any_runs({"winget.exe"})) return streaming(false);
  const auto package_manager = find_program("winget.exe").value_or(find_program("winget").value_or(""));
  if (package_manager.empty())
    return failure("installer_not_found", "This machine has no winget to install Fusion with.",
                   "Ask the user to install Fusion from autodesk.com, then poll fusion_readiness.");
  ProgramStart start;
  start.command = {
      package_manager.string(),    "install", "--id", kPackage, "--exact", "--silent", "--accept-package-agreements",
      "--accept-source-agreements"};
  start.output = context.settings_dir() / "install.log";
  const StartedProgram started = start_program(start);
  if (started.pid == 0) return failure("installer_failed", "The installer could not be started: " + started.problem);
  ledger_append(context.settings_dir(), "fusion_install_started");
  return streaming(true);
}

}  // namespace

VerbTable installation_verbs() {
  return {
      {.name = "install_fusion", .handler = install_fusion},
  };
}
