// A chain from its first record to the closing of what it opened.
#pragma once

#include <filesystem>
#include <string>
#include <utility>

#include "bridge/chains/chain_host.h"
#include "core/base/json.h"

/// The whole run, on the caller's thread. It leaves its record in a final stage, whatever happens. `call_mark` tells a
/// call that is only repeated.
void chain_run_create_library(ChainHost& host, const std::string& run_id, const Json& args,
                              const std::string& call_mark);

struct ProofDecision {
  enum class By { argument, anonymous_caller, ai_thread };
  bool planned = false;
  By by = By::argument;
};

/// args.prove decides. Without it a person gets the pictures, which take minutes, and an AI thread doesn't.
ProofDecision decide_on_proof(ChainHost& host, const Json& args);

/// What a proof takes when nobody has measured one.
inline constexpr double kTypicalProofSeconds = 300;

/// What a proof of so many parts takes, in seconds, and how sure that is. By the part: how long other libraries took as
/// a whole says nothing about this one.
std::pair<double, std::string> proof_estimate(const std::filesystem::path& settings_dir, std::size_t parts);
