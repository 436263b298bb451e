// The names of the Orvane Standard, whose verbs are shared with sibling bridges
// for other design tools: which of our verbs does the job, and which standard
// verbs Fusion has no counterpart for.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// The catalogue verb behind a standard name, given with or without "fusion_".
std::optional<std::string_view> verb_alias(std::string_view name);
/// The standard names of a catalogue verb.
std::vector<std::string> verb_aliases_of(std::string_view verb);
/// Why Fusion has no such verb; `verb` comes without "fusion_".
std::optional<std::string_view> not_supported_reason(std::string_view verb);

struct ResolvedVerb {
  std::string name;  // as dispatched
  Json args;
};

/// What a posted command means: aliases, then rewrites, then the verbs that
/// Fusion can't serve, which become "fusion_not_supported".
ResolvedVerb resolve_verb(std::string_view command, const Json& args);

std::string_view without_prefix(std::string_view verb);
