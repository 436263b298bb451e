// Fabricators' published limits, one record for each process and number of copper layers.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// A record, or why there is none.
struct FabRecord {
  Json record;
  std::string problem;
};

/// The record that fits best; of another number of layers when no other is there.
FabRecord fab_record_fetch(HandlerContext& context, std::string_view vendor, std::int64_t copper_layers,
                           const std::optional<std::string>& process);
