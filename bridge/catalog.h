// The frozen verb catalogue: what callers may post, joined from the files of
// catalog/ and built into the program.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// {name, summary, input, output, example, longRunning, statusVerb, timeoutSeconds}. `input` has a text for each
/// argument: of a flag it begins with true or false, of a second name it is "the same as" the first one, with ", which
/// wins" where a caller may pass both.
using VerbSpec = Json;

/// The argument for which `name` is a second name, or `name` itself.
std::string_view first_name(const VerbSpec& verb, std::string_view name);

/// Whether `name` is a second name that gives way to the first.
bool first_name_wins(const VerbSpec& verb, std::string_view name);

/// Verbs on documents take the document under each of these.
bool is_document_name(std::string_view argument);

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
  void add_document_names();
  /// A verb that has a standard name as well is listed under both.
  void add_standard_names();
};
