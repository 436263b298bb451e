#pragma once

#include <map>
#include <optional>
#include <string>

#include "core/system/environment.h"

/// Variables of the environment that have a test's values for as long as this object lives.
class OwnVariables {
 public:
  OwnVariables() = default;
  OwnVariables(const OwnVariables&) = delete;
  ~OwnVariables() {
    for (const auto& [name, old] : before_) set_environment(name, old);
  }

  void set(const std::string& name, const std::string& value) {
    before_.emplace(name, find_environment(name));
    set_environment(name, value);
  }

 private:
  std::map<std::string, std::optional<std::string>> before_;
};
