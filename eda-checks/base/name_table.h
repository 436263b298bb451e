// Texts as integers, so that checks compare numbers.
#pragma once

#include <algorithm>
#include <climits>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/base/json.h"

namespace eda {

/// Above 0: a text with at least one character. 0: the empty text. Below 0: no
/// text at all, that is a missing member or another JSON value.
using NameId = int;

/// Equal numbers stand for equal JSON values ("R1" and "r1", 1 and 1.0 differ).
class NameTable {
 public:
  /// What `find` answers for a text that the table lacks; no record has it.
  static constexpr NameId kUnknown = INT_MIN;

  NameTable() { add(std::string_view()); }
  NameId add(std::string_view text);
  /// For members that may hold any JSON value.
  NameId add_value(const Json& value);
  NameId find(std::string_view text) const;
  /// The empty text for numbers below 1.
  const std::string& text(NameId id) const { return texts_[id > 0 ? id : 0]; }
  /// Numbers of texts are below this.
  int size() const { return static_cast<int>(texts_.size()); }

 private:
  struct Hash {
    using is_transparent = void;
    std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
  };
  using Index = std::unordered_map<std::string, NameId, Hash, std::equal_to<>>;

  std::vector<std::string> texts_;
  Index ids_;
  Index other_values_;  // by their JSON text
};

/// A value for each name of a table, by the name's number. Numbers below 0 share that of the empty text.
template <typename Value>
class ByName {
 public:
  explicit ByName(const NameTable& names) : values_(static_cast<std::size_t>(names.size())) {}

  Value& operator[](NameId id) { return values_[static_cast<std::size_t>(std::max(id, 0))]; }
  const Value& operator[](NameId id) const { return values_[static_cast<std::size_t>(std::max(id, 0))]; }
  auto begin() const { return values_.begin(); }
  auto end() const { return values_.end(); }

 private:
  std::vector<Value> values_;
};

/// The numbers of the texts that callers name: letter by letter, else in any ASCII letter case.
class NameSet {
 public:
  NameSet(const NameTable& table, const std::vector<std::string>& names);
  bool contains(NameId id) const {
    return id >= 0 && static_cast<std::size_t>(id) < listed_.size() && listed_[static_cast<std::size_t>(id)];
  }

 private:
  std::vector<bool> listed_;
};

}  // namespace eda
