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

/// The record of a fabricator's file that fits best; one for another number of layers when there is no other.
FabRecord fab_record_in(const Json& file, std::string_view vendor, std::int64_t copper_layers,
                        const std::optional<std::string>& process);
/// The same from the wiki.
FabRecord fab_record_fetch(HandlerContext& context, std::string_view vendor, std::int64_t copper_layers,
                           const std::optional<std::string>& process);
/// The layer setup in the rules that the wiki has beside that record: {value, url}. Null without any.
Json fab_layer_setup(const HandlerContext& context, std::string_view vendor, const Json& record);
