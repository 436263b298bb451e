// Which STEP model of a bundle belongs to which component. A model is named after the
// footprint, the component, or something close to either.
#pragma once

#include <string>
#include <vector>

#include "lbr/parts.h"

/// In the results, a component without a footprint has its own name as `package`.
struct PartPairing {
  std::string deviceset, device, package;
  std::string model_path;
  bool is_own = false;  // the component's alone, and not that of others on its footprint
  std::string doubt;    // names other models that may be meant; mostly empty
};

struct UnboundPart {
  std::string deviceset, device, package;
  std::string why;
};

/// A component that uses the 3D package which the component `via` binds.
struct SharedPackage {
  std::string deviceset, package, via;
};

struct ModelPairing {
  std::vector<PartPairing> paired;
  std::vector<UnboundPart> unbound;
  std::vector<SharedPackage> shared;
  std::vector<std::string> models_left;
};

/// Each footprint of each component gets one model at most, earlier components first: the one with the footprint's or
/// the component's name, else the last one with its letters and digits, else the first of the same beginning. None gets
/// a model whose name fits another part better. Components on a footprint that has its model already share that, unless
/// there is one of their own name. The only part gets the only model.
ModelPairing pair_devicesets_with_steps(const std::vector<lbr::LbrPartsDeviceset>& devicesets,
                                        const std::vector<std::string>& models);
