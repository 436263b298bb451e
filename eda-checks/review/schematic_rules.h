// What the schematic review finds, and the parts of it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/severity.h"
#include "eda-checks/review/schematic.h"

namespace eda {

/// Findings by severity, each list in the order in which they were added.
class SchFindings {
 public:
  void add(Severity severity, Json finding) { lists_[static_cast<int>(severity)].push_back(std::move(finding)); }
  const Json& operator[](Severity severity) const { return lists_[static_cast<int>(severity)]; }

 private:
  Json lists_[3] = {Json::array(), Json::array(), Json::array()};
};

/// What a reviewer looks for part by part: pull-ups, LED resistors, capacitors of
/// regulators and rails, reset pins, designators, no-connect flags.
void review_part_heuristics(const Schematic& schematic, SchFindings& findings);

/// Whether the pin is a reset or enable input of an IC, which must not float.
/// On no net, the heuristics report it, so that nobody else should.
bool is_reset_input(const SchPart& part, const SchPin& pin);

/// Wire ends, labels and symbols that lie wrong on the sheets. All are warnings.
Json::Array review_drawing(const Json::Array& sheets);

}  // namespace eda
