// The frozen verb catalogue: what callers may post, joined from the files of
// catalog/ and built into the program.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// {name, summary, input, output, example, longRunning, statusVerb, timeoutSeconds}
using VerbSpec = Json;

class Catalog {
 public:
  /// Throws "frozen verb catalog" when a file doesn't parse.
  Catalog();

  std::string contract;
  std::string frozen;
  std::vector<VerbSpec> verbs;

  /// The verb by its full name; null when there is none.
  const VerbSpec* find(std::string_view name) const;

 private:
  /// A verb that has a standard name as well is listed under both.
  void add_standard_names();
};
