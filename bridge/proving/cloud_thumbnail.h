// Fusion's cloud renders the thumbnail of a 3D package some time after its upload. Until
// then the Library Manager shows a placeholder in place of the chip.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// How a 3D package's design is known in the cloud; one of the two is enough.
struct PackageDesign {
  std::string urn;
  std::string name;
};

/// What a library says of a 3D package. The name goes with it only when the URN is no file's:
/// a file of the same name may be an older upload.
PackageDesign bound_design(const std::string& urn, const std::string& name);

/// Asks the cloud until the thumbnail is there or the time is up, and answers as
/// fusion_check_3d_thumbnail does. `place` holds what mint_work_folder reads.
Json wait_for_thumbnail(HandlerContext& context, const PackageDesign& design, const Json& place, double wait_seconds);

/// The answer of fusion_check_3d_thumbnail.
Json handle_check_3d_thumbnail(const Json& args, HandlerContext& context);
