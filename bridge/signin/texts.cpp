#include "bridge/signin/texts.h"

#include "embedded/signin_files.h"

Texts signin_texts(std::string_view key) {
  static const Texts texts(embedded_signin_files(), "texts.json");
  return texts[key];
}

const std::string& signin_text(std::string_view group, std::string_view key) { return signin_texts(group)[key].text(); }
