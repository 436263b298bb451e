/*
 * Looks up the demos' wording by group and key in an embedded texts.json, which is loaded at the
 * first call and shared afterwards.
 */
#include "bridge/demo/texts.h"

#include "core/base/text.h"
#include "embedded/demo_files.h"

Texts demo_texts(std::string_view group) {
  static const Texts texts(embedded_demo_files(), "texts.json");
  return texts[group];
}

const std::string& demo_text(std::string_view group, std::string_view key) { return demo_texts(group)[key].text(); }

std::string spoken_list(std::vector<std::string> items, std::string_view before_last) {
  // An empty list ends here too, before back() is called.
  if (items.size() <= 2) return join(items, " and ");
  const std::string last = std::move(items.back());
  items.pop_back();
  return fill("{}{}{}", {join(items, ", "), before_last, last});
}
