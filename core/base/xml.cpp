/*
 * Reads an XML text with expat and passes its elements and character data to a visitor. read_xml
 * feeds the parser in two parts, the head with the DOCTYPE's external identifier blanked and then
 * the rest. The callbacks share a Reader, which they get back as user data. One that refuses
 * something leaves its reason there and stops the parser, and describe_problem prefers that reason
 * to expat's own.
 */
#include "core/base/xml.h"

#define XML_DTD  // expat declares its limits on entities only then
#include <expat.h>

#include <algorithm>
#include <climits>
#include <memory>

#include "core/base/text.h"

namespace {

// Trees are copied, written and destroyed recursively, so this limit protects the stack.
constexpr std::size_t kMaxDepth = 256;
// Entities of an internal subset may make a text longer, but not without end.
constexpr unsigned long long kExpansionAlwaysAllowed = 1 << 20;
// Once 1048576 bytes have been processed, expanded entities included, the total may be at most
// four times what came directly from the input.
constexpr float kMaxExpansionFactor = 4;

// A line feed can't stand in an XML name, so the last one in a name from expat ends the namespace.
constexpr char kNamespaceSeparator = '\n';

struct Reader {
  XML_Parser parser;
  XmlVisitor& visitor;
  std::size_t depth = 0;
  std::string problem = {};  // when reading was stopped from here

  void stop(std::string why) {
    problem = std::move(why);
    // XML_FALSE makes the stop final, so XML_Parse returns an error instead of a parser that can
    // be resumed.
    XML_StopParser(parser, XML_FALSE);
  }
};

// Also used for tags, with an empty value. The views point into expat's memory and hold only
// during the callback.
XmlAttribute attribute_of(std::string_view name, std::string_view value) {
  const std::size_t separator = name.rfind(kNamespaceSeparator);
  const bool has_namespace = separator != std::string_view::npos;
  return {has_namespace ? name.substr(separator + 1) : name, value, has_namespace};
}

void on_start(void* user, const XML_Char* name, const XML_Char** attributes) {
  auto& reader = *static_cast<Reader*>(user);
  // The count is compared before it grows: the 256th nested element still passes, the 257th stops
  // the reading.
  if (reader.depth++ == kMaxDepth)
    return reader.stop("elements are nested more than " + std::to_string(kMaxDepth) + " deep");
  std::vector<XmlAttribute> list;
  // Names and values alternate, and a null pointer ends them.
  for (; *attributes; attributes += 2) list.push_back(attribute_of(attributes[0], attributes[1]));
  reader.visitor.start_element(attribute_of(name, {}).name, list);
}

void on_end(void* user, const XML_Char*) {
  auto& reader = *static_cast<Reader*>(user);
  --reader.depth;
  reader.visitor.end_element();
}

// One run of text may arrive in several calls, and it isn't null-terminated.
void on_text(void* user, const XML_Char* text, int length) {
  static_cast<Reader*>(user)->visitor.add_text({text, static_cast<std::size_t>(length)});
}

void on_unknown_entity(void* user, const XML_Char* name, int) {
  static_cast<Reader*>(user)->stop("unknown entity " + std::string(name));
}

int refuse_external_entity(XML_Parser, const XML_Char*, const XML_Char*, const XML_Char*, const XML_Char*) {
  return XML_STATUS_ERROR;
}

std::size_t skip_space(std::string_view text, std::size_t at) {
  // The result is at most text.size(), even when `at` is npos, so callers can pass it to substr.
  return std::min(text.find_first_not_of(" \t\r\n", at), text.size());
}

/// Where the DOCTYPE's external identifier begins, or the end of the text.
std::size_t find_external_id(std::string_view text) {
  std::size_t at = skip_space(text, text.starts_with("\xEF\xBB\xBF") ? 3 : 0);
  // The XML declaration, processing instructions and comments may come before the DOCTYPE.
  while (text.substr(at).starts_with("<?") || text.substr(at).starts_with("<!--")) {
    const std::string_view end = text[at + 1] == '?' ? "?>" : "-->";
    at = text.find(end, at + 2);
    if (at == std::string_view::npos) return text.size();
    at = skip_space(text, at + end.size());
  }
  constexpr std::string_view kDoctype = "<!DOCTYPE";
  if (!text.substr(at).starts_with(kDoctype)) return text.size();
  const std::size_t name = skip_space(text, at + kDoctype.size());
  // The name ends at white space, a bracket or the closing sign. After DOCTYPE note SYSTEM
  // "note.dtd" at the start of a text, this is 15, where SYSTEM begins.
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
  // Both keywords have six letters. Quoted literals follow, one after SYSTEM and up to two after
  // PUBLIC; anything else ends the loop.
  std::size_t end = begin + 6;
  for (std::size_t quote = skip_space(text, end); quote < text.size(); quote = skip_space(text, end)) {
    if (text[quote] != '"' && text[quote] != '\'') break;
    end = text.find(text[quote], quote + 1);
    // Without a closing quote nothing is blanked, and expat gets the text as it is.
    if (end == std::string_view::npos) return {};
    ++end;
  }
  std::string head(text.substr(0, end));
  for (std::size_t i = begin; i < end; ++i)
    if (head[i] != '\n') head[i] = ' ';  // faults further on keep their line number
  return head;
}

std::string describe_problem(const Reader& reader) {
  const std::string what = reader.problem.empty() ? XML_ErrorString(XML_GetErrorCode(reader.parser)) : reader.problem;
  // expat counts lines from 1 but columns from 0.
  return fill("{} (line {}, column {})", {what, std::to_string(XML_GetCurrentLineNumber(reader.parser)),
                                          std::to_string(XML_GetCurrentColumnNumber(reader.parser) + 1)});
}

}  // namespace

std::string read_xml(std::string_view text, XmlVisitor& visitor) {
  // XML_Parse takes the length as an int.
  if (text.size() > INT_MAX) return "the file is too large";
  const std::unique_ptr<std::remove_pointer_t<XML_Parser>, decltype(&XML_ParserFree)> parser(
      XML_ParserCreateNS("UTF-8", kNamespaceSeparator), XML_ParserFree);
  Reader reader{parser.get(), visitor};
  XML_SetUserData(parser.get(), &reader);
  XML_SetElementHandler(parser.get(), on_start, on_end);
  XML_SetCharacterDataHandler(parser.get(), on_text);
  // External parameter entities reach the handler below too, which refuses them, instead of being
  // skipped.
  XML_SetParamEntityParsing(parser.get(), XML_PARAM_ENTITY_PARSING_ALWAYS);
  XML_SetSkippedEntityHandler(parser.get(), on_unknown_entity);
  XML_SetExternalEntityRefHandler(parser.get(), refuse_external_entity);
  XML_SetBillionLaughsAttackProtectionActivationThreshold(parser.get(), kExpansionAlwaysAllowed);
  XML_SetBillionLaughsAttackProtectionMaximumAmplification(parser.get(), kMaxExpansionFactor);

  const std::string head = head_without_external_id(text);
  // The blanked head is as long as what it replaces, so both parts together keep all positions.
  text.remove_prefix(head.size());
  if (!XML_Parse(parser.get(), head.data(), static_cast<int>(head.size()), XML_FALSE) ||
      !XML_Parse(parser.get(), text.data(), static_cast<int>(text.size()), XML_TRUE))
    return describe_problem(reader);
  return {};
}
