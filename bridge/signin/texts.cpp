#include "bridge/signin/texts.h"

#include "bridge/signin/embedded_files.h"

const Json& signin_texts(std::string_view key) {
  // Never destroyed: background threads may still ask while the program ends.
  static const Json& texts = *new Json(parse_json(embedded_file(embedded_signin_files(), "texts.json")).value());
  return texts[key];
}

const std::string& signin_text(std::string_view group, std::string_view key) {
  return signin_texts(group)[key].as_text();
}
