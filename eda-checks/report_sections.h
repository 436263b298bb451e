// What the board report says about the answers of its checks.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

namespace eda {

enum class Verdict { needs_work, pass, info };

struct Row {
  std::string label, value;
};

struct ReportSection {
  std::string title, summary;
  std::vector<Row> rows = {};
  Verdict verdict = Verdict::info;
};

/// In place of a check's name: the result that the board's own program gave.
inline constexpr std::string_view kToolsDrc = "drc";
/// Likewise the comparison of board and schematic.
inline constexpr std::string_view kComparison = "comparison";

/// `check` is one of those that the report knows. A failed answer gives a
/// section that says why the check did not run.
ReportSection report_section(std::string_view check, const Json& answer);

}  // namespace eda
