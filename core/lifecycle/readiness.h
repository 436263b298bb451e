// What fusion_readiness answers, worked out from a snapshot of facts: what state
// Fusion is in, what to do next, how far a launch is, and whether the add-in has
// been missing for so long that Fusion needs a restart. Pure functions.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

struct ReadinessFacts {
  std::string expected_addin_version = "unknown";
  std::optional<std::string> reported_addin_version;  // nothing while the add-in is silent
  std::string bridge_version;
  Json prefs = Json::object();
  double now = 0;
  std::string now_text;
  Json launch_stats;                                // {p50, p90, count} of cold launches
  Json launch_timings = Json::object();             // the same for each kind of launch
  std::optional<std::string> modeling_orientation;  // "yup" or "zup"
  std::optional<std::string> update_button;         // pressed for the user during this call
  std::optional<Json> fusion_user;
  std::optional<Json> progress_override;  // shown in place of a progress of its own
  std::optional<Json> addin_start_failed;
  std::optional<std::string> addin_files_missing;  // the folder beside the program that isn't there
  std::optional<Json> busy;                        // what holds Fusion's main thread
  bool loaded = false;                             // the add-in is in this Fusion, whether or not it answers
  std::size_t crash_reports_cleared = 0;
  bool installed = false;
  bool installing = false;
  bool running = false;
  bool needs_signin = false;
  bool updating = false;
  bool aps_configured = false;
  bool aps_signed_in = false;
  bool mcp_on = false;
  bool auto_update = true;
  bool roundtrip_ok = false;  // the add-in carried out a command
  bool kicad_ingest = false;
  bool update_offered = false;
  bool can_restart = false;  // somebody is there to carry out a restart
};

struct ReadinessReply {
  Json reply;
  /// The members of prefs.json that changed, to be written back.
  Json prefs = Json::object();
  /// The add-in never came up: Fusion is to be restarted, for this time.
  std::optional<int> restart_attempt;
  /// A launch has just ended after that many seconds.
  std::optional<double> launch_seconds;
  /// The advice is to go ahead.
  bool ready_advice = false;
  /// Fusion has come up and doesn't answer: it works on something, or it is stuck.
  bool silent = false;
};

ReadinessReply readiness_reply(const ReadinessFacts& facts);
/// One of the texts in readiness_hints.json; empty for other keys.
std::string readiness_hint(std::string_view key);
