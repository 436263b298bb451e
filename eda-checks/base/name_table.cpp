/*
 * Numbers texts upwards from 0 in the order they come and other JSON values downwards from -2,
 * with -1 for null, so that a repeated value gets its first number again.
 */
#include "eda-checks/base/name_table.h"

#include <algorithm>

#include "core/base/text.h"

namespace eda {

NameId NameTable::add(std::string_view text) {
  if (const auto known = ids_.find(text); known != ids_.end()) return known->second;
  const NameId id = size();
  texts_.emplace_back(text);
  ids_.emplace(texts_.back(), id);
  return id;
}

NameId NameTable::add_value(const Json& value) {
  if (value.is_text()) return add(value.as_text());
  if (value.is_null()) return -1;
  // With two other values known, a third gets -4; a known one keeps its number, as emplace then
  // inserts nothing.
  const int next = -2 - static_cast<int>(other_values_.size());
  return other_values_.emplace(json_text(value), next).first->second;
}

NameId NameTable::find(std::string_view text) const {
  const auto known = ids_.find(text);
  return known == ids_.end() ? kUnknown : known->second;
}

// Covers the names in the table at this moment; one added later is not contained. If the table has
// both R1 and r1, asking for r1 lists r1 alone.
NameSet::NameSet(const NameTable& table, const std::vector<std::string>& names) {
  for (int id = 0; id < table.size(); ++id) {
    const std::string& text = table.text(id);
    listed_.push_back(std::ranges::any_of(names, [&](const std::string& name) {
      return text == name || (ascii_iequals(text, name) && table.find(name) == NameTable::kUnknown);
    }));
  }
}

}  // namespace eda
