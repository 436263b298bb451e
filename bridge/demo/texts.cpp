#include "bridge/demo/texts.h"

#include "bridge/demo/embedded_files.h"
#include "core/base/json.h"
#include "core/base/text.h"

const std::string& demo_text(std::string_view group, std::string_view key) {
  // Never destroyed: a tour may still ask while the program ends.
  static const Json& texts = *new Json(parse_json(embedded_file(embedded_demo_files(), "texts.json")).value());
  return texts[group][key].as_text();
}

std::string spoken_list(std::vector<std::string> items, std::string_view before_last) {
  if (items.size() <= 2) return join(items, " and ");
  const std::string last = std::move(items.back());
  items.pop_back();
  return fill("{}{}{}", {join(items, ", "), before_last, last});
}
