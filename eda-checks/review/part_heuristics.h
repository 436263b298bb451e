// What a reviewer looks for part by part: pull-ups, LED resistors, capacitors of regulators and rails, reset pins,
// designators, no-connect flags.
#pragma once

#include <map>
#include <utility>

#include "core/base/json.h"
#include "eda-checks/base/severity.h"
#include "eda-checks/review/schematic.h"

namespace eda {

/// Findings by severity, each list in the order in which they were added.
class SchFindings {
 public:
  void add(Severity severity, Json finding) { lists_.at(severity).push_back(std::move(finding)); }
  const Json& operator[](Severity severity) const { return lists_.at(severity); }

 private:
  std::map<Severity, Json> lists_{
      {Severity::error, Json::array()}, {Severity::warning, Json::array()}, {Severity::info, Json::array()}};
};

void review_part_heuristics(const Schematic& schematic, SchFindings& findings);

/// Whether the pin is a reset or enable input of an IC, which must not float. `review_part_heuristics` reports it when
/// nothing is joined to it, and other checks leave it out.
bool is_reset_input(const SchPart& part, const SchPin& pin);

}  // namespace eda
