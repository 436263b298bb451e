// Will Fusion open this library, and will it work once opened?
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/lint.h"

namespace lbr {

struct LbrCheck {
  std::string check;  // "file-readable", "pads-unique" and so on
  bool ok = false;
  std::string detail;
  bool may_come_later = false;  // what a library in the making may still lack
};

struct LbrPreflightReport {
  bool ok = false;
  std::vector<LbrCheck> checks;     // in the order in which they ran
  std::vector<std::string> errors;  // "check: detail" of those that failed

  // The lint's verdict on the parts' metadata, when the file could be read. It
  // doesn't change `ok`.
  std::optional<bool> metadata_ok;
  std::optional<std::vector<LbrFinding>> metadata_warnings;
  std::optional<PartTotals> part_totals;
  std::optional<std::string> metadata_hint;
};

/// Never fails: whatever is wrong with the file is a failed check.
LbrPreflightReport lbr_preflight(const std::string& path);
/// The same for a library that isn't on disk yet.
LbrPreflightReport lbr_preflight_text(std::string_view text);

/// The report's errors without those about what a library in the making may still lack: packages, symbols, devicesets
/// and connects.
std::vector<std::string> lbr_preflight_summary(const LbrPreflightReport& report);

Json preflight_report_to_json(const LbrPreflightReport& report);

}  // namespace lbr
