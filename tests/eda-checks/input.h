// Boards and other inputs as text.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "core/base/json.h"
#include "core/base/text.h"
#include "eda-checks/engine.h"

namespace eda {

/// JSON with ' in place of ", so that a board fits on a line: {'ref': 'U1'}
inline Json json(std::string_view text) {
  std::string problem;
  const auto value = parse_json(replace_all(text, "'", "\""), &problem);
  EXPECT_TRUE(value) << problem << " in " << text;
  return value.value_or(Json());
}

/// JSON text without its quotation marks: {ref:U1}
inline std::string plain(const Json& value) { return replace_all(json_text(value), "\"", ""); }

/// 2026-11-02 09:05:03 UTC
inline constexpr std::chrono::sys_seconds kTestTime{std::chrono::seconds(1793610303)};

inline Json run(std::string_view name, const Json& input) { return engine_run(name, input, kTestTime); }

}  // namespace eda
