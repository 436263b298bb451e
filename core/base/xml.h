// Reading XML that comes from outside: no other files are fetched, entities
// can't make a text grow without end, and elements can't nest without end.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct XmlAttribute {
  std::string_view name;  // without its namespace
  std::string_view value;
  bool has_namespace;
};

/// Takes a document piece by piece, in its order. Texts are UTF-8, with entities replaced.
class XmlVisitor {
 public:
  virtual ~XmlVisitor() = default;
  virtual void start_element(std::string_view tag, const std::vector<XmlAttribute>& attributes) = 0;
  virtual void end_element() = 0;
  virtual void add_text(std::string_view) {}
};

/// What is wrong and where; empty when the whole text was read. Comments,
/// processing instructions and the DOCTYPE are left out.
std::string read_xml(std::string_view text, XmlVisitor& visitor);
