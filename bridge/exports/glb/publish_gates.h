// Whether an optimised GLB is fit to be published, by what the service says of its job.
#pragma once

#include <string>

#include "core/base/json.h"

struct PublishGates {
  Json gates;
  /// Names every gate that is not met; empty when all are.
  std::string hint;
};

PublishGates publish_gates(const Json& stats, bool board_sent);
