// What the library model throws.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace lbr {

/// what() is the whole sentence for the caller of a verb.
class LbrError : public std::runtime_error {
 public:
  /// The text is no EAGLE XML; `detail` says why.
  static LbrError not_a_library(std::string_view detail);
  /// An operation that can't be done on this library: "no footprint SOT23".
  static LbrError refused(std::string_view reason) { return {reason, reason}; }

  /// What the sentence was made from.
  const std::string& detail() const { return detail_; }

 private:
  LbrError(std::string_view message, std::string_view detail)
      : std::runtime_error(std::string(message)), detail_(detail) {}

  std::string detail_;
};

}  // namespace lbr
