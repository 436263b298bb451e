// Checks arguments against as much of JSON Schema as the schemas of the mechanical operations use.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"

struct ValidationFailure {
  std::string code;
  std::string message;  // names the value by its path, and never shows it
};

/// The first thing that is wrong with `value`, which messages call `path`. The lengths of texts aren't checked.
std::optional<ValidationFailure> mech_validate_args(const Json& value, const Json& schema, const std::string& path);

/// The request's own keys that are neither in the schema's `properties` nor op, sessionId, operationId and target.
std::vector<std::string> mech_unknown_field(const Json& request, const Json& schema);
