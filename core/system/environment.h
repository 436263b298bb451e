// The process's environment.
#pragma once

#include <cstdlib>
#include <string>

/// The variable's value; empty when it isn't set.
inline std::string environment(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}
