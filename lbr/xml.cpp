#include "lbr/xml.h"

#define XML_DTD  // expat declares its limits on entities only then
#include <expat.h>

#include <climits>
#include <memory>

#include "core/base/text.h"
#include "lbr/error.h"

namespace lbr {

namespace {

// EAGLE nests elements about a dozen deep. The tree is copied, written and
// destroyed recursively, so the limit also protects the stack.
constexpr std::size_t kMaxDepth = 256;
// Entities of an internal subset may make a text longer, but not without end.
constexpr unsigned long long kExpansionAlwaysAllowed = 1 << 20;
constexpr float kMaxExpansionFactor = 4;

constexpr char kNamespaceSeparator = '\n';

std::string_view local_name(std::string_view name) {
  const std::size_t separator = name.rfind(kNamespaceSeparator);
  return separator == std::string_view::npos ? name : name.substr(separator + 1);
}

/// Builds the tree from expat's events.
struct TreeBuilder {
  XML_Parser parser;
  LbrElement root;
  std::vector<LbrElement*> open;
  std::string problem;  // when reading was stopped from here

  void stop(std::string why) {
    problem = std::move(why);
    XML_StopParser(parser, XML_FALSE);
  }
};

void on_start(void* user, const XML_Char* name, const XML_Char** attributes) {
  auto& builder = *static_cast<TreeBuilder*>(user);
  if (builder.open.size() == kMaxDepth)
    return builder.stop("elements are nested more than " + std::to_string(kMaxDepth) + " deep");
  LbrElement& element = builder.open.empty() ? builder.root : builder.open.back()->children.emplace_back();
  element.tag = local_name(name);
  std::size_t count = 0;
  while (attributes[count]) count += 2;
  element.attributes.reserve(count / 2);
  for (std::size_t i = 0; i < count; i += 2)
    element.attributes.emplace_back(local_name(attributes[i]), attributes[i + 1]);
  builder.open.push_back(&element);
}

void on_end(void* user, const XML_Char*) { static_cast<TreeBuilder*>(user)->open.pop_back(); }

void on_text(void* user, const XML_Char* text, int length) {
  LbrElement& parent = *static_cast<TreeBuilder*>(user)->open.back();
  std::string& place = parent.children.empty() ? parent.text : parent.children.back().tail;
  place.append(text, static_cast<std::size_t>(length));
}

void on_unknown_entity(void* user, const XML_Char* name, int) {
  static_cast<TreeBuilder*>(user)->stop("unknown entity " + std::string(name));
}

int refuse_external_entity(XML_Parser, const XML_Char*, const XML_Char*, const XML_Char*, const XML_Char*) {
  return XML_STATUS_ERROR;
}

std::size_t skip_space(std::string_view text, std::size_t at) {
  return std::min(text.find_first_not_of(" \t\r\n", at), text.size());
}

/// Where the DOCTYPE's external identifier begins, or the end of the text.
std::size_t find_external_id(std::string_view text) {
  std::size_t at = skip_space(text, text.starts_with("\xEF\xBB\xBF") ? 3 : 0);
  while (text.substr(at).starts_with("<?") || text.substr(at).starts_with("<!--")) {
    const std::string_view end = text[at + 1] == '?' ? "?>" : "-->";
    at = text.find(end, at + 2);
    if (at == std::string_view::npos) return text.size();
    at = skip_space(text, at + end.size());
  }
  constexpr std::string_view kDoctype = "<!DOCTYPE";
  if (!text.substr(at).starts_with(kDoctype)) return text.size();
  const std::size_t name = skip_space(text, at + kDoctype.size());
  const std::size_t id = skip_space(text, text.find_first_of(" \t\r\n[>", name));
  const std::string_view keyword = text.substr(id, 6);
  return keyword == "SYSTEM" || keyword == "PUBLIC" ? id : text.size();
}

/// The text up to and with the DOCTYPE's external identifier, which is blanked:
/// while a file names an external DTD, expat drops entities that it doesn't know
/// without a word. Empty when there is no such identifier.
std::string head_without_external_id(std::string_view text) {
  const std::size_t begin = find_external_id(text);
  if (begin == text.size()) return {};
  std::size_t end = begin + 6;
  for (std::size_t quote = skip_space(text, end); quote < text.size(); quote = skip_space(text, end)) {
    if (text[quote] != '"' && text[quote] != '\'') break;
    end = text.find(text[quote], quote + 1);
    if (end == std::string_view::npos) return {};
    ++end;
  }
  std::string head(text.substr(0, end));
  for (std::size_t i = begin; i < end; ++i)
    if (head[i] != '\n') head[i] = ' ';  // faults further on keep their line number
  return head;
}

std::string describe_problem(const TreeBuilder& builder) {
  const std::string what =
      builder.problem.empty() ? XML_ErrorString(XML_GetErrorCode(builder.parser)) : builder.problem;
  return fill("{} (line {}, column {})", {what, std::to_string(XML_GetCurrentLineNumber(builder.parser)),
                                          std::to_string(XML_GetCurrentColumnNumber(builder.parser) + 1)});
}

/// Appends `text` with what the escapes of `Escape` replace.
template <typename Escape>
void append_escaped(std::string& out, std::string_view text, Escape escape) {
  std::size_t copied = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const std::string_view replacement = escape(text[i]);
    if (replacement.empty()) continue;
    out.append(text, copied, i - copied).append(replacement);
    copied = i + 1;
  }
  out.append(text, copied);
}

std::string_view text_escape(char c) {
  switch (c) {
    case '&': return "&amp;";
    case '<': return "&lt;";
    case '>': return "&gt;";
    default: return {};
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
  if (text.size() > INT_MAX) throw LbrError::not_a_library("the file is too large");
  const std::unique_ptr<std::remove_pointer_t<XML_Parser>, decltype(&XML_ParserFree)> parser(
      XML_ParserCreateNS("UTF-8", kNamespaceSeparator), XML_ParserFree);
  TreeBuilder builder{parser.get(), {}, {}, {}};
  XML_SetUserData(parser.get(), &builder);
  XML_SetElementHandler(parser.get(), on_start, on_end);
  XML_SetCharacterDataHandler(parser.get(), on_text);
  XML_SetParamEntityParsing(parser.get(), XML_PARAM_ENTITY_PARSING_ALWAYS);
  XML_SetSkippedEntityHandler(parser.get(), on_unknown_entity);
  XML_SetExternalEntityRefHandler(parser.get(), refuse_external_entity);
  XML_SetBillionLaughsAttackProtectionActivationThreshold(parser.get(), kExpansionAlwaysAllowed);
  XML_SetBillionLaughsAttackProtectionMaximumAmplification(parser.get(), kMaxExpansionFactor);

  const std::string head = head_without_external_id(text);
  text.remove_prefix(head.size());
  if (!XML_Parse(parser.get(), head.data(), static_cast<int>(head.size()), XML_FALSE) ||
      !XML_Parse(parser.get(), text.data(), static_cast<int>(text.size()), XML_TRUE))
    throw LbrError::not_a_library(describe_problem(builder));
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
