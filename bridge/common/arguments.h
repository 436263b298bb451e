// How verbs read texts, lists and paths out of their arguments. Paths come from
// callers with backslashes or slashes; they go on with slashes only.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// The member when it is a text, an empty one included.
std::optional<std::string> arg_str(const Json& args, std::string_view key);
/// The first of the keys that holds a text.
std::optional<std::string> arg_str(const Json& args, std::initializer_list<std::string_view> keys);
/// The texts in the array under `key`, unchanged; whatever else it holds is left out.
std::vector<std::string> arg_str_list(const Json& args, std::string_view key);

/// The member when it is a whole number of 0 or more: 3, not 3.0 and not "3".
std::int64_t count_arg(const Json& args, std::string_view key, std::int64_t fallback);

/// "A;B; C" or ["A", "B", "C"] as names: trimmed, and none of them empty.
std::vector<std::string> names_arg(const Json& value, std::string_view separator);

/// The path under `key`; nothing when it is empty or no text.
std::optional<std::string> arg_path(const Json& args, std::string_view key);
/// The path under the first key that holds one; empty when none does.
std::string arg_first_path(const Json& args, std::initializer_list<std::string_view> keys);
