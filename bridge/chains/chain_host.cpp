/*
 * Carries out a chain's named steps, either with the program's own handlers or by forwarding them
 * to the user's sidecar. run_step() looks the name up in kChainSteps and asks who owns the add-in;
 * a step of the program's own then runs in a fresh HandlerContext, under a work id that the run's
 * steps share. The host keeps the program and the caller itself, so it needs the request only
 * while it is constructed.
 */
#include "bridge/chains/chain_host.h"

#include <algorithm>

#include "bridge/chains/document_steps.h"
#include "bridge/chains/import_plan.h"
#include "bridge/common/background_steps.h"
#include "bridge/managed_libraries/publish_library.h"
#include "bridge/packages3d/build_library.h"
#include "bridge/packages3d/make_package.h"
#include "bridge/proving/prove_library.h"
#include "bridge/verb_table.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/sidecar.h"
#include "core/context.h"
#include "core/desktop/opened_by_work.h"
#include "core/desktop/taskbar.h"
#include "core/lifecycle/probes.h"
#include "core/lifecycle/restart.h"
#include "core/lifecycle/restart_notice.h"
#include "core/lifecycle/start.h"
#include "core/records/settings.h"
#include "os-win/os_host.h"

namespace {

// Forces `async` off, whatever the arguments say: the chain is in the background already, and the
// value returned here is all that run_step() has to give as the step's answer.
Json build_library_3d(const Json& args, HandlerContext& context) {
  Json attached = args;
  attached.set("async", false);
  return handle_build_library_3d_start(attached, context);
}

Json chain_addin_restart_info(const Json& args, HandlerContext& context) {
  // Whatever the restart policy, a chain restarts only where its caller allows it: the user must get the notice.
  Json asking = args;
  asking.set("userDecides", true);
  return addin_restart_info(context, asking, [&](std::string_view command, const Json& command_args) {
    return addin_post(context, command, command_args, 8);  // the gates would restart Fusion meanwhile
  });
}

/// Past the gates: a banner is no reason to start Fusion, let alone to restart it.
Json activity_banner(const Json& args, HandlerContext& context) {
  return addin_probe(context, "activity_banner", args, 20);
}

Json start(const Json&, HandlerContext& context) { return handle_start(context); }

struct ChainStep {
  std::string_view name;
  VerbHandler run;
};

// All entries have one signature, so handlers with other needs are wrapped above. A name that
// isn't here is not refused: run_step() forwards it to the sidecar.
constexpr ChainStep kChainSteps[] = {
    {"build_library_3d", build_library_3d},
    {"prove_library", handle_prove_library},
    {"make_3d_package", handle_make_3d_package},
    {"chain_docs_open", chain_docs_open},
    {"chain_close_docs_since", chain_close_docs_since},
    {"chain_close_bridge_doc", chain_close_bridge_doc},
    {"chain_sweep_orphans", chain_sweep_orphans},
    {"chain_publish_library", publish_library_to_cloud},
    {"chain_addin_restart_info", chain_addin_restart_info},
    {"activate_document", chain_activate_document},
    {"activity_banner", activity_banner},
    {"start", start},
    {"restart_for_addin", handle_restart_for_addin},
    {"plan_library_import", handle_plan_library_import},
};

class ProgramChainHost final : public ChainHost {
 public:
  explicit ProgramChainHost(const HandlerContext& request)
      : program_(request.program_pointer()), caller_(request.caller()) {}

  Json run_step(std::string_view name, const Json& args, int budget_seconds) override {
    const ChainStep* step = std::ranges::find(kChainSteps, name, &ChainStep::name);
    // Ownership is asked for at each step of the table, not once for the run. `budget_seconds`
    // matters on this path only.
    if (step == std::end(kChainSteps) || owned_by_sidecar(program_->settings_dir, "addinOwner"))
      return sidecar_forward(*program_, name, args, caller_, budget_seconds);
    try {
      return with_context([&](HandlerContext& context) {
        const Work work(context, work_);
        if (name == "activate_document") return step->run(args, context);  // for the user to see
        // Lives until the handler has returned, so it covers the whole step. "activate_document"
        // has to leave before this is made.
        const BackgroundSteps steps(context);
        return step->run(args, context);
      });
    } catch (const std::exception& error) {
      // Callers such as chain_note_open_documents() read the answer and catch nothing, so what a
      // step throws becomes an answer here.
      return thrown_failure(name, error);
    }
  }

  std::filesystem::path settings_folder() override { return program_->settings_dir; }
  OsHost& os() override { return *program_->host; }
  bool addin_app_state_ok() override { return with_context(addin_app_state_quick); }
  Json probe_addin() override { return with_context(addin_status_get, 1.5); }
  bool fusion_running() override { return with_context(fusion_is_running); }
  bool addin_is_loaded() override {
    // That there is evidence is enough, whatever it says. The process ids are taken anew for each
    // call.
    return with_context(addin_alive_evidence, program_->host->fusion_pids()).has_value();
  }
  void show_taskbar_progress(double percent) override { with_context(taskbar_progress, "normal", percent); }
  void clear_taskbar_progress() override { with_context(taskbar_clear); }
  // A thread of blanks counts as none, so "  " means a person.
  bool called_by_ai_thread() override { return !trim(caller_.thread).empty(); }

 private:
  /// A context of its own for each call: Fusion's processes change during a run, and threads share nothing.
  template <typename Function, typename... Args>
  std::invoke_result_t<Function, HandlerContext&, Args...> with_context(Function function, const Args&... args) {
    // The context is gone when this returns, so a function's result must not refer to it.
    HandlerContext context(program_, caller_);
    return function(context, args...);
  }

  // Shared, so that the program lives as long as a run that still uses it.
  const std::shared_ptr<Program> program_;
  const CallerContext caller_;
  // Made once for the host and handed to Work at each step, which puts the whole run under the
  // same id.
  const std::string work_ = Work::new_id();
};

}  // namespace

std::shared_ptr<ChainHost> make_chain_host(const HandlerContext& request) {
  return std::make_shared<ProgramChainHost>(request);
}
