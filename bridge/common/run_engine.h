// The way into the check engine.
#pragma once

#include <string_view>

#include "core/base/json.h"
#include "core/system/clock.h"
#include "eda-checks/engine.h"

/// The engine's answer for input that is at hand; with today's date.
inline Json run_engine(std::string_view name, const Json& input) {
  return eda::engine_run(name, input, std::chrono::sys_seconds(std::chrono::seconds(unix_now())));
}
