// The frozen verb catalogue: what callers may post, joined from the files of
// catalog/ and built into the program.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// A verb's entry, as its file has it: {name, summary, input, output, example, longRunning, statusVerb,
/// timeoutSeconds}.
///
/// `input` tells of each argument what it means: "a text", {"flag": "a text"} for one that is true or false, and
/// {"sameAs": "libraryPath"} for a second name of another one. Of two names that say different things, the first wins
/// where {"sameAs": ..., "whichWins": true} stands; elsewhere a verb that writes refuses them.
using VerbSpec = Json;

/// The argument for which `name` is a second name, or `name` itself.
std::string_view first_name(const VerbSpec& verb, std::string_view name);

/// Whether `name` is a second name that gives way to the first.
bool first_name_wins(const VerbSpec& verb, std::string_view name);

/// Whether the argument is true or false, by whichever of its names.
bool is_flag(const VerbSpec& verb, std::string_view name);

/// What callers read of the argument.
std::string help_text(const VerbSpec& verb, std::string_view name);

/// The entry as callers read it: with a plain text for each argument.
Json described(const VerbSpec& verb);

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
  void add_second_names();
  /// A verb that has a standard name as well is listed under both.
  void add_standard_names();
};
