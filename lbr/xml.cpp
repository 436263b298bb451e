#include "lbr/xml.h"

#include "core/base/xml.h"
#include "lbr/error.h"

namespace lbr {

namespace {

class TreeBuilder : public XmlVisitor {
 public:
  void start_element(std::string_view tag, const std::vector<XmlAttribute>& attributes) override {
    LbrElement& element = open_.empty() ? root : open_.back()->children.emplace_back();
    element.tag = tag;
    element.attributes.reserve(attributes.size());
    for (const XmlAttribute& attribute : attributes) element.attributes.emplace_back(attribute.name, attribute.value);
    open_.push_back(&element);
  }
  void end_element() override { open_.pop_back(); }
  void add_text(std::string_view text) override {
    LbrElement& parent = *open_.back();
    (parent.children.empty() ? parent.text : parent.children.back().tail).append(text);
  }

  LbrElement root;

 private:
  std::vector<LbrElement*> open_;
};

/// U+FFFE and U+FFFF are no characters to XML: like a control character, one would make the file unreadable.
bool begins_with_non_character(std::string_view text) {
  return text.starts_with("\xEF\xBF\xBE") || text.starts_with("\xEF\xBF\xBF");
}

/// Appends `text` with what the escapes of `Escape` replace.
template <typename Escape>
void append_escaped(std::string& out, std::string_view text, Escape escape) {
  std::size_t copied = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const bool is_non_character = begins_with_non_character(text.substr(i));
    const std::string_view replacement = is_non_character ? "\uFFFD" : escape(text[i]);
    if (replacement.empty()) continue;
    out.append(text, copied, i - copied).append(replacement);
    copied = i + (is_non_character ? 3 : 1);
  }
  out.append(text, copied);
}

std::string_view text_escape(char c) {
  switch (c) {
    case '&': return "&amp;";
    case '<': return "&lt;";
    case '>': return "&gt;";
    case '\t':
    case '\n':
    case '\r': return {};
    // XML has no way to write other control characters: one would make the file unreadable.
    default: return static_cast<unsigned char>(c) < ' ' ? "\uFFFD" : std::string_view();
  }
}

std::string_view attr_escape(char c) {
  switch (c) {
    case '"': return "&quot;";
    case '\r': return "&#13;";
    case '\n': return "&#10;";
    case '\t': return "&#09;";
    default: return text_escape(c);
  }
}

}  // namespace

LbrElement lbr_parse(std::string_view text) {
  TreeBuilder builder;
  if (const std::string problem = read_xml(text, builder); !problem.empty()) throw LbrError::not_a_library(problem);
  return std::move(builder.root);
}

std::string lbr_escape_text(std::string_view text) {
  std::string out;
  append_escaped(out, text, text_escape);
  return out;
}

std::string lbr_escape_attr(std::string_view value) {
  std::string out;
  append_escaped(out, value, attr_escape);
  return out;
}

void lbr_write_element(const LbrElement& element, std::string& out, bool is_root) {
  out.append("<").append(element.tag);
  for (const auto& [key, value] : element.attributes) {
    out.append(" ").append(key).append("=\"");
    append_escaped(out, value, attr_escape);
    out.append("\"");
  }
  if (element.text.empty() && element.children.empty()) {
    out.append(" />");
  } else {
    out.append(">");
    append_escaped(out, element.text, text_escape);
    for (const LbrElement& child : element.children) lbr_write_element(child, out, false);
    out.append("</").append(element.tag).append(">");
  }
  if (!is_root) append_escaped(out, element.tail, text_escape);
}

std::string lbr_to_xml(const LbrElement& root) {
  std::string out = "<?xml version='1.0' encoding='utf-8'?>\n";
  lbr_write_element(root, out, true);
  return out;
}

}  // namespace lbr
