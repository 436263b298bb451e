// What the board report says about the answers of its checks.
#pragma once

#include <span>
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

struct Companion {
  std::string_view member, description;
};

/// A section of the report: the check behind it and what that check needs. The rule check of the board's own program
/// and the comparison with the schematic are companions themselves.
struct SectionKind {
  std::string_view check, title;
  void (*tell)(const Json& answer, ReportSection& section);
  Companion needs[2] = {};
};
/// In the order of the page.
std::span<const SectionKind> section_kinds();

/// `check` is one of those that the report knows. A failed answer gives a
/// section that says why the check did not run.
ReportSection report_section(std::string_view check, const Json& answer);

}  // namespace eda
