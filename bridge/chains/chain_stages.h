// The stages of a chain. What they find out goes into the run's record, which is the run's
// only output; a step that fails becomes an outcome there.
#pragma once

#include <string>
#include <vector>

#include "bridge/chains/chain_run.h"
#include "lbr/listing.h"

/// Launch, bind, prove and finish; returns when the record's stage is a final one.
void chain_run_stages(ChainRunContext& run);

// Each answers false when the run has ended in it.

/// Gets the add-in to answer: starts Fusion, restarts it where the caller allows that, or waits for the user to.
bool chain_launch_stage(ChainRunContext& run);
/// Mints a 3D package for each of args.parts, and binds them into the library.
bool chain_bind_stage(ChainRunContext& run);
/// Proves part by part if the run is to, and gives the verdict.
bool chain_prove_stage(ChainRunContext& run);

/// The part that `args` name, else all of the library; one without a name for a library that lists none.
std::vector<std::string> parts_to_prove(const Json& args, const lbr::LbrListing& library);
