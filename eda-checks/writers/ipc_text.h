// How an IPC-2581 document writes numbers, texts, names and shapes, so that the
// same thing always comes out as the same characters, in plain ASCII.
#pragma once

#include <initializer_list>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "eda-checks/base/geometry.h"

namespace eda {

/// At most four decimals, without trailing zeros; never "-0".
std::string ipc_number_text(double value);
/// "10µF ±5%" gives "10uF +/-5%"; characters without a counterpart become "?".
std::string ascii_fold(std::string_view text);
/// Folded, and quoted for an attribute.
std::string ipc_xml_text(std::string_view text);
/// Whether that is a turn at all; the document leaves the others out.
bool ipc_is_turned(double degrees);
/// TOP, INNER1, INNER2 ... BOTTOM.
std::string ipc_layer_name(std::size_t layers, std::size_t layer);

/// Lines of XML, indented by spaces.
class XmlLines {
 public:
  /// The values go into the "{}" holes of `pattern`.
  void line(int indent, std::string_view pattern, std::initializer_list<std::string_view> values = {});
  void location(int indent, Point at);
  /// A ring as `tag`, "Polygon" or "Cutout". It needs at least one point.
  void polygon(int indent, std::string_view tag, const Ring& ring);
  void append(const XmlLines& lines) { text_ += lines.text_; }

  bool empty() const { return text_.empty(); }
  const std::string& text() const { return text_; }

 private:
  std::string text_;
};

/// Names that elements refer to each other by. Folding and joining may make two
/// names equal; the later one then gets a number.
class IpcNames {
 public:
  /// The name of `key`: `wish`, ready for an attribute, unless something else has it.
  const std::string& of(std::string_view key, std::string_view wish);
  const std::string& of(std::string_view name) { return of(name, name); }

 private:
  std::map<std::string, std::string, std::less<>> names_;
  std::set<std::string, std::less<>> taken_;
};

/// The shapes of pads, which the document holds once each.
class IpcShapes {
 public:
  /// The id of a pad's shape; `round` with unequal sizes is an oval, and `corner` the radius of a rectangle's corners.
  const std::string& ref(bool round, double width, double height, double corner = 0);
  /// The same for a pad with these corners.
  const std::string& octagon(const Ring& corners);
  /// Their `EntryStandard` lines, in the order of first use.
  const XmlLines& entries() const { return entries_; }

 private:
  /// `shape` is the element that stands under this id.
  const std::string& add(std::string id, const std::string& shape);

  std::set<std::string, std::less<>> ids_;
  XmlLines entries_;
};

}  // namespace eda
