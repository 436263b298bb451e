// The proof of one part within a chain. Its frames reach the run's record one by one, as
// they are taken.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "bridge/chains/chain_run.h"
#include "lbr/listing.h"

/// What the proofs of one run have in common.
struct ProvePartContext {
  lbr::LbrElement library;
  /// By the part's name: the footprints of its devices, sorted.
  lbr::LbrListing::NamesByDeviceset packages;
  /// The part that was proven with these footprints and 3D packages. Later ones with the same skip those frames.
  std::map<std::vector<std::string>, std::string> proven_with = {};
};

/// {"part", "proven", "error", "sharedPackageProof", "scratchClosed"}; never fails. A `retry` takes all frames itself.
Json chain_prove_part(ChainRunContext& run, ProvePartContext& parts, const std::string& part, bool retry);

/// The banner for the record's `partIndex`, with `share` of the whole proof done.
void chain_proving_toast(ChainRunContext& run, const std::string& part, const std::string& doing, double share);
