/*
 * Scans text for tags without building a tree, so that callers get byte offsets into the original.
 * One helper steps from tag to tag, past comments, CDATA and processing instructions, and the
 * search for an element counts start and end tags of its name. Attributes are then read from the
 * start tag alone. The start tag is a view into the text, which must outlive it.
 */
#include "lbr/markup.h"

#include <algorithm>

#include "core/base/quoting.h"

namespace lbr {

namespace {

constexpr std::string_view kSpace = " \t\r\n";

struct Tag {
  std::size_t begin, end;
  std::string_view name;
  bool is_end_tag, is_self_closing;
};

std::size_t after(std::string_view text, std::string_view mark, std::size_t from) {
  const std::size_t at = text.find(mark, from);
  // Without the mark the answer is the end of the text, so an unclosed comment hides all that
  // follows.
  return at == std::string_view::npos ? text.size() : at + mark.size();
}

/// Behind the ">" that ends the tag at `begin`; a ">" within quotes doesn't.
std::size_t tag_end(std::string_view text, std::size_t begin) {
  for (std::size_t i = begin; i < text.size(); ++i) {
    if (text[i] == '>') return i + 1;
    // Jumps to the closing quote of the same kind; without one the tag runs to the end of the
    // text.
    if (text[i] == '"' || text[i] == '\'') i = std::min(text.find(text[i], i + 1), text.size());
  }
  return text.size();
}

std::optional<Tag> next_tag(std::string_view text, std::size_t from) {
  for (std::size_t at = text.find('<', from); at != std::string_view::npos; at = text.find('<', from)) {
    const std::string_view rest = text.substr(at);
    if (rest.starts_with("<!--")) {
      // The search starts behind the opening mark, whose own dashes could otherwise count as part
      // of the end.
      from = after(text, "-->", at + 4);
    } else if (rest.starts_with("<![CDATA[")) {
      from = after(text, "]]>", at);
    } else if (rest.starts_with("<?")) {
      from = after(text, "?>", at);
    } else {
      const bool is_end_tag = rest.starts_with("</");
      const std::size_t name = at + (is_end_tag ? 2 : 1);
      const std::size_t end = tag_end(text, name);
      const std::size_t name_end = std::min(text.find_first_of(" \t\r\n/>", name), end);
      return Tag{at, end, text.substr(name, name_end - name), is_end_tag, text.substr(at, end - at).ends_with("/>")};
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<MarkupElement> find_markup(std::string_view text, std::string_view name, std::size_t from) {
  std::optional<MarkupElement> found;
  int depth = 0;
  for (auto tag = next_tag(text, from); tag; tag = next_tag(text, tag->end)) {
    if (tag->name != name || (tag->is_end_tag && !found)) continue;
    if (!found) found = {tag->begin, tag->end, text.substr(tag->begin, tag->end - tag->begin), tag->is_self_closing};
    // Elements of the same name can be nested: <a><a></a></a> counts 1, 2, 1, 0 and ends at the
    // last tag. A self-closing one leaves the count alone, so as the first tag it is complete at
    // 0.
    if (!tag->is_self_closing) depth += tag->is_end_tag ? -1 : 1;
    if (depth > 0) continue;
    found->end = tag->end;
    return found;
  }
  return std::nullopt;
}

std::string markup_attr(std::string_view start_tag, std::string_view key) {
  std::size_t at = start_tag.find_first_of(kSpace);
  while (at < start_tag.size()) {
    const std::size_t name = start_tag.find_first_not_of(kSpace, at);
    const std::size_t equals = start_tag.find('=', at);
    const std::size_t quote = start_tag.find_first_of("\"'", at);
    // Stops unless a name, an equals sign and a quote follow in this order.
    if (name >= equals || equals >= quote || quote == std::string_view::npos) break;
    const std::size_t end = start_tag.find(start_tag[quote], quote + 1);
    if (end == std::string_view::npos) break;
    const std::string_view own_key =
        start_tag.substr(name, std::min(start_tag.find_first_of(kSpace, name), equals) - name);
    if (own_key == key) return xml_unescape(start_tag.substr(quote + 1, end - quote - 1));
    // Goes on behind the closing quote, so text within a value is never taken for a key.
    at = end + 1;
  }
  return {};
}

}  // namespace lbr
