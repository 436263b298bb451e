// What a caller said and nobody could use: the answer tells it under ignoredArguments.
//
// The router listens while it serves a request, and whoever reads arguments on that thread tells it. Elsewhere nobody
// listens.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// Listens on this thread until it ends; an inner one has what is told while it lives.
class IgnoredArguments {
 public:
  IgnoredArguments();
  ~IgnoredArguments();
  IgnoredArguments(const IgnoredArguments&) = delete;
  IgnoredArguments& operator=(const IgnoredArguments&) = delete;

  /// Each once, in the order in which they were told.
  const std::vector<std::string>& names() const { return names_; }
  /// The first that held a text, which may have been a name; empty when none did.
  const std::string& first_text() const { return first_text_; }

 private:
  friend void ignore_argument(std::string_view name, const Json& value);
  friend const IgnoredArguments* ignored_arguments();

  std::vector<std::string> names_;
  std::string first_text_;
  IgnoredArguments* outer_;
};

void ignore_argument(std::string_view name, const Json& value);
/// The same for those that an answer from Fusion names; it is left without them.
void take_ignored(Json& answer);

/// What listens on this thread; null when nobody does.
const IgnoredArguments* ignored_arguments();

/// While a record of a list is read: its members are told with their place, as pads[2].drillMm.
class ArgumentPlace {
 public:
  explicit ArgumentPlace(std::string_view place);
  ~ArgumentPlace();
  ArgumentPlace(const ArgumentPlace&) = delete;
  ArgumentPlace& operator=(const ArgumentPlace&) = delete;

 private:
  std::size_t outer_length_;
};
