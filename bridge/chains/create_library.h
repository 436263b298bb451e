// Starting a chain, and what others are told while one is in flight.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "bridge/chains/chain_host.h"
#include "core/base/json.h"

/// The answer of fusion_create_library: a refusal, or the id of a run that goes on in the
/// background. While one is in flight, only whoever repeats its call is answered its id; others have to wait.
Json handle_create_library(std::shared_ptr<ChainHost> host, const Json& args);

struct ChainInFlight {
  std::string run_id, library_path, stage, call_mark;
  double seconds_left = 0;  // as planned
};
std::optional<ChainInFlight> chain_in_flight(OsHost& os);
/// The refusal of a call that would need Fusion meanwhile; `undone` is what it didn't do, such as "installed".
Json wait_for_chain(const ChainInFlight& chain, const std::string& undone);
