#include "bridge/packages3d/texts.h"

#include "bridge/packages3d/embedded_texts.h"
#include "core/base/json.h"

const std::string& package_text(std::string_view verb, std::string_view key) {
  // Never destroyed: a build may still run while the program ends.
  static const Json& texts = *new Json(parse_json(embedded_file(embedded_package_texts(), "texts.json")).value());
  return texts[verb][key].as_text();
}
