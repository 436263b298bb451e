// The process's environment, in UTF-8.
#pragma once

#include <optional>
#include <string>

/// Nothing when the variable isn't set.
std::optional<std::string> find_environment(const std::string& name);
/// The variable's value; empty when it isn't set.
inline std::string environment(const std::string& name) { return find_environment(name).value_or(""); }
/// For tests; programs started later inherit it. No value removes the variable.
void set_environment(const std::string& name, const std::optional<std::string>& value);
