/*
 * Looks up texts by verb and key in a table built at first use.
 */
#include "bridge/packages3d/texts.h"

#include "core/texts.h"
#include "embedded/package_files.h"

const std::string& package_text(std::string_view verb, std::string_view key) {
  static const Texts texts(embedded_package_files(), "texts.json");
  return texts[verb][key].text();
}
