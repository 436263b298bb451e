/*
 * Parses an embedded JSON file into a tree that is deliberately not freed, since each lookup
 * answers a Texts that merely points to a node in it.
 */
#include "core/texts.h"

#include <stdexcept>

Texts::Texts(std::span<const EmbeddedFile> files, std::string_view name)
    : json_(new Json(parse_json(embedded_file(files, name)).value())) {}

Texts Texts::operator[](std::string_view key) const {
  if (!contains(key)) throw std::logic_error("no text is called " + std::string(key));
  return Texts((*json_)[key]);
}

const std::string& Texts::text() const {
  if (!json_->is_text()) throw std::logic_error("a group of texts was taken for one text");
  return json_->as_text();
}
