// One run of a chain: what its stages work on, and the bookkeeping that keeps the run's
// record, its progress and what the user sees in agreement.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/chains/chain_banner.h"
#include "bridge/chains/chain_host.h"
#include "bridge/chains/display_names.h"
#include "core/base/json.h"

/// Progress counts in planned seconds, not in those that have passed.
struct ChainEstimates {
  Json stages = Json::object();  // by "launch", "bind" and "prove"
  double total = 1;
  double done = 0;
};

/// Belongs to the run's thread; everybody else reads the saved record.
struct ChainRunContext {
  ChainHost& host;
  ChainBanner& banner;
  const std::string run_id;
  const Json args;
  const std::string library_path;  // bound in place

  Json record = Json::object();
  bool addin_silent = false;  // when the run began
  bool prove = false;
  ChainEstimates estimates = {};
  PartDescriptions descriptions = {};
  /// What was open before the run worked in Fusion; nothing while Fusion hasn't told.
  std::optional<std::vector<std::string>> documents_before = {};
};

/// Lets callers see the record as it is now.
void chain_save(const ChainRunContext& run);
/// Sets the record's line on what is going on, and saves.
void chain_label(ChainRunContext& run, std::string_view label);

/// Begins a stage: in the record, on the taskbar and in the banner. `detail` is the banner's second line, whose "{}"
/// are filled with the number of parts and the "s" of a plural; without it the stage's words are repeated there.
void chain_stage_set(ChainRunContext& run, std::string_view stage, std::string_view detail = {});
/// Ends the planned stage `key`, and keeps its duration for later estimates. Doesn't save.
void chain_stage_done(ChainRunContext& run, std::string_view key);
/// "Library: `doing`" in the banner, `seconds_into_stage` planned seconds after the stage began.
void chain_progress_toast(ChainRunContext& run, std::string_view doing, const std::string& detail,
                          double seconds_into_stage = 0);

bool chain_cancel_requested(const ChainRunContext& run);

// Endings before the verdict. They save the record; a stage returns after them.

void chain_run_fail(ChainRunContext& run, std::string_view code, std::string_view error);
/// Because somebody has asked for it. `place` completes "cancelled while ".
void chain_run_cancel(ChainRunContext& run, std::string_view place, std::string_view detail);
/// The same because the machine was asleep.
void chain_run_stop_after_sleep(ChainRunContext& run, std::string_view place, std::string_view detail);

/// Asks Fusion what is open, for `documents_before`.
void chain_note_open_documents(ChainRunContext& run);
/// What Fusion calls the library: after its file, until saving it to the cloud gives it the name it has there.
std::string chain_library_document(const ChainRunContext& run);
/// Closes what the run has opened, but not the library if `keep_library`; the names that were closed.
Json chain_close_run_documents(ChainRunContext& run, bool keep_library);
