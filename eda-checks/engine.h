// The check engine: the name of a check and one JSON object in, one JSON object out.
//
// Pure functions: no files, sockets, threads or state, so any number of calls may
// run at once. Failures are answers, never exceptions.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "core/base/json.h"
#include "eda-checks/base/check_input.h"

namespace eda {

/// Stands as `engine` on every answer.
inline constexpr std::string_view kEngineStamp = "zurn-eda-checks 0.24.0";
inline constexpr std::string_view kEngineVersion = kEngineStamp.substr(kEngineStamp.find(' ') + 1);

/// `input` holds the board, its companions and `args`; `now` is what dated
/// answers print. Names are matched exactly.
Json engine_run(std::string_view name, const Json& input, std::chrono::sys_seconds now);

/// The same for checks that run other checks: nothing is copied or read twice.
Json run_check(std::string_view name, const CheckInput& input);

/// 2026-11-02T09:05:03Z; never before 1970.
std::string report_utc_date(std::chrono::sys_seconds time);

}  // namespace eda
