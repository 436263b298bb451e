// Which of several things does a caller mean? Where one fits what he said, it is the one, and the answer names it.
// Where several fit, nothing is done: Ambiguous is thrown, which thrown_failure (arguments.h) makes the answer.
#pragma once

#include <ranges>
#include <stdexcept>
#include <string>
#include <string_view>

#include "core/base/json.h"

class Ambiguous : public std::runtime_error {
 public:
  /// `kind` is what the caller named one of, as "footprint". Each candidate is an object that holds what names it
  /// alone, and `hint` says how to pass that.
  Ambiguous(std::string_view kind, std::string_view asked, Json::Array candidates, std::string_view hint);

  /// {"success": false, "errorCode": "ambiguous_footprint", "error", "_hint", "candidates"}
  const Json& answer() const { return answer_; }

 private:
  Json answer_;
};

/// The one of `found` that fits; null without any. `told` makes the object that a refusal lists of each.
template <std::ranges::forward_range Found, typename Tell>
auto the_one(std::string_view kind, std::string_view asked, Found&& found, const Tell& told, std::string_view hint)
    -> decltype(&*std::ranges::begin(found)) {
  const auto first = std::ranges::begin(found), end = std::ranges::end(found);
  if (first == end) return nullptr;
  if (std::ranges::next(first) == end) return &*first;
  Json::Array candidates;
  for (const auto& one : found) candidates.push_back(told(one));
  throw Ambiguous(kind, asked, std::move(candidates), hint);
}
