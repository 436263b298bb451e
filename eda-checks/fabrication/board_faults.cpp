#include "eda-checks/fabrication/board_faults.h"

#include <utility>

namespace eda {

Json board_fault(std::string_view check, Severity severity, std::string message, std::string_view hint,
                 const Json& at) {
  Json fault = Json::object({{"check", check}, {"severity", severity_text(severity)}, {"message", std::move(message)}});
  if (!at.is_null()) fault.set("at", at);
  if (!hint.empty()) fault.set("hint", hint);
  return fault;
}

}  // namespace eda
