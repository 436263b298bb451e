// Advice about a library: what keeps people from ordering its parts, and
// drawing faults that a converter or a careless author left behind.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"
#include "lbr/parts.h"

namespace lbr {

/// An object with `code` first and `detail`, a sentence, last.
using LbrFinding = Json;

struct LbrLintReport {
  bool ok = false;  // read, and nothing found
  std::optional<PartTotals> totals;
  std::vector<LbrFinding> findings;
  std::optional<std::string> error;  // why the library couldn't be read
};

LbrLintReport lbr_lint(const LbrElement& root);
/// The same for a text; one that can't be read gives a report with `error`.
LbrLintReport lbr_lint(std::string_view text);

/// A sentence on each pin of a symbol that sits on another one: a wire joins both.
std::vector<std::string> lbr_stacked_pins(const LbrElement& symbol);

/// Stacked pins, symbols without a body, pads too close to each other, and parts
/// named after a class of parts. `lbr_lint` includes these.
std::vector<LbrFinding> lbr_geometry_findings(const LbrElement& root);

}  // namespace lbr
