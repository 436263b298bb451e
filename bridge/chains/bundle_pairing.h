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

/// Finds each part's model by its name. Earlier components choose first, and each model is given once. "SOT-23-5" gets
///   1. "SOT-23-5.step", else
///   2. the same letters and digits, "sot23_5.step", else
///   3. the same beginning, "SOT235AD.step",
/// by the name of its footprint, then by its own. None gets a model whose name fits another part better. Components on
/// a footprint that has its model already share that, unless there is one of their own name. The only part gets the
/// only model, whatever it is called.
ModelPairing pair_devicesets_with_steps(const std::vector<lbr::LbrPartsDeviceset>& devicesets,
                                        const std::vector<std::string>& models);
