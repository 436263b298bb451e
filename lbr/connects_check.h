// Whether the connects between pins and pads lead anywhere.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

struct LbrConnectsReport {
  /// A connect's `pin` and `pad`.
  using Reference = std::pair<std::optional<std::string>, std::optional<std::string>>;

  bool ok = false;
  std::size_t connects = 0;
  std::vector<Reference> bad_pin_refs;        // the first 8
  std::vector<Reference> bad_pad_refs;        // the first 8
  std::vector<std::string> unconnected_pads;  // the first 12 in byte order
  std::optional<std::string> why;
};

/// CAD programs draw a connect to a missing pin or pad without complaint. With `component`, only its own count.
LbrConnectsReport lbr_check_connects(const LbrElement& root, std::string_view component = {});
/// The same for a text; one that can't be read is a failed report.
LbrConnectsReport lbr_check_connects(std::string_view text);

Json connects_report_to_json(const LbrConnectsReport& report);

}  // namespace lbr
