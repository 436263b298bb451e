// Long texts of answers, kept in a JSON file that is built into the program.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "core/base/json.h"
#include "core/embedded_file.h"

/// A text, or a group of them: `texts["signed_in"]["hint"].text()`. What it refers to lasts as long as the process,
/// since background threads may still ask while the program ends: load each file once, into a static.
class Texts {
 public:
  Texts(std::span<const EmbeddedFile> files, std::string_view name);

  bool contains(std::string_view key) const { return json_->contains(key); }
  /// A key that isn't there is a fault of the program, and throws; so does `text()` of a group.
  Texts operator[](std::string_view key) const;
  const std::string& text() const;
  const Json& json() const { return *json_; }

 private:
  explicit Texts(const Json& json) : json_(&json) {}

  const Json* json_;
};
