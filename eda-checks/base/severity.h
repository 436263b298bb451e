// How much a finding of a review matters.
#pragma once

#include <string_view>

namespace eda {

/// From the gravest on: answers list findings in this order.
enum class Severity { error, warning, info };

constexpr std::string_view severity_text(Severity severity) {
  switch (severity) {
    case Severity::error: return "error";
    case Severity::warning: return "warning";
    case Severity::info: break;
  }
  return "info";
}

}  // namespace eda
