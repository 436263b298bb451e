// A chain builds a library in the background: it brings Fusion up, binds a 3D package to
// every part and proves the parts. This is its one way to Fusion and the rest of the program.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;
class OsHost;

/// One for each run. The run's threads may all call it at once.
///
/// Steps may be carried out by the user's own sidecar, which is another process and knows nothing of this one. That is
/// why they are named, and why some get more arguments than the program's own need.
class ChainHost {
 public:
  virtual ~ChainHost() = default;

  /// Runs a named piece of work that is shaped like a verb; a failure is an answer, too.
  /// `budget_seconds` limits a step that goes to the sidecar; the program's own have limits of their own.
  virtual Json run_step(std::string_view name, const Json& args, int budget_seconds) = 0;

  virtual std::filesystem::path settings_folder() = 0;
  /// For its folders, in which the records of runs are kept and libraries are installed.
  virtual OsHost& os() = 0;

  /// Whether the add-in carries out a command within a few seconds. Starts and restarts nothing.
  virtual bool addin_app_state_ok() = 0;
  /// The add-in's status; null when it gives none.
  virtual Json probe_addin() = 0;
  virtual bool fusion_running() = 0;
  /// Whether the running Fusion has the add-in in it, however silent: it may be busy, or ask something.
  virtual bool addin_is_loaded() = 0;

  virtual void show_taskbar_progress(double percent) = 0;
  virtual void clear_taskbar_progress() = 0;

  /// Whether an AI thread has started the run, and not a person.
  virtual bool called_by_ai_thread() = 0;
};

/// The host for a run that this request starts; it outlives the request.
std::shared_ptr<ChainHost> make_chain_host(const HandlerContext& request);
