// Starting a chain, and what surrounds its stages: the plan before them, and closing
// documents after them.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "bridge/chains/chain_host.h"
#include "core/base/json.h"

/// The answer of fusion_create_library: a refusal, or the id of a run that goes on in the
/// background. While one is in flight, only whoever repeats its call is answered its id; others have to wait.
Json handle_create_library(std::shared_ptr<ChainHost> host, const Json& args);

/// The whole run, on the caller's thread. It leaves its record in a final stage, whatever happens.
void chain_run_create_library(ChainHost& host, const std::string& run_id, const Json& args);

struct ChainInFlight {
  std::string run_id, library_path, stage, call_mark;
  double seconds_left = 0;  // as planned
};
std::optional<ChainInFlight> chain_in_flight(OsHost& os);
/// The refusal of a call that would need Fusion meanwhile; `undone` is what it didn't do, such as "installed".
Json wait_for_chain(const ChainInFlight& chain, const std::string& undone);

struct ProofDecision {
  enum class By { argument, anonymous_caller, ai_thread };
  bool planned = false;
  By by = By::argument;
};

/// args.prove decides. Without it the frames are taken for people, and an AI thread is spared the minutes.
ProofDecision decide_on_proof(ChainHost& host, const Json& args);

/// What a proof takes when nobody has measured one.
inline constexpr double kTypicalProofSeconds = 300;
