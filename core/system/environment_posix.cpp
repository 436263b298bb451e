/*
 * Reads and changes the environment through the C library, keeping a variable that is set but
 * empty apart from an unset one.
 */
#include <stdlib.h>

#include "core/system/environment.h"

std::optional<std::string> find_environment(const std::string& name) {
  const char* value = ::getenv(name.c_str());
  return value ? std::optional<std::string>(value) : std::nullopt;
}

void set_environment(const std::string& name, const std::optional<std::string>& value) {
  if (value)
    ::setenv(name.c_str(), value->c_str(), 1);
  else
    ::unsetenv(name.c_str());
}
