// Finding elements in XML text where they stand, for edits that leave the rest of
// a file as it is, byte for byte. Nothing here fails: what is no XML holds no elements.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace lbr {

/// From the "<" of the start tag to the ">" of the end tag.
struct MarkupElement {
  std::size_t begin = 0;
  std::size_t end = 0;
  std::string_view start_tag;
  bool is_self_closing = false;  // <name/>
};

/// The first element with that name that begins at `from` or later. Comments and
/// CDATA are skipped; nothing for an element without its end tag.
std::optional<MarkupElement> find_markup(std::string_view text, std::string_view name, std::size_t from = 0);

/// The decoded value of an attribute; empty when the tag hasn't got it.
std::string markup_attr(std::string_view start_tag, std::string_view key);

}  // namespace lbr
