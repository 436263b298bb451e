/*
 * Turns numbers, names and pad shapes into the ASCII text of an IPC-2581 document. XmlLines
 * collects indented lines, and the rest supplies the values for them. Text is folded to ASCII
 * first and escaped for XML after that. IpcNames and IpcShapes work on demand: the first request
 * settles a name or an id, and later ones get the same back. IpcShapes also writes an entry for
 * each new shape into lines of its own, so these are complete only when all users of shapes have
 * been written.
 */
#include "eda-checks/writers/ipc_text.h"

#include <algorithm>
#include <cmath>

#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/text.h"

namespace eda {
namespace {

// Called for characters outside ASCII and for control characters that XML can't hold. Unknown ones
// become a question mark, so different names may fold to the same text; IpcNames tells them apart
// again.
std::string_view ascii_fold_char(char32_t code) {
  switch (code) {
    case U'°': return "deg";
    case U'±': return "+/-";
    case U'\u00B5':                // micro sign
    case U'\u03BC': return "u";    // Greek mu
    case U'\u03A9':                // Greek omega
    case U'\u2126': return "ohm";  // ohm sign
    case U'\u2013':                // en dash
    case U'\u2014': return "-";    // em dash
    default: return "?";
  }
}

/// What XML has no way to write.
bool is_forbidden_control(char32_t code) { return code < 0x20 && code != '\t' && code != '\n' && code != '\r'; }

/// References may have one colon, with something on either side.
std::string as_reference(std::string_view name) {
  std::string text = ascii_fold(name);
  // One bad colon means that all are replaced: "A:B" stays, "A:B:C" becomes "A_B_C" and ":B"
  // becomes "_B".
  const bool plain = std::ranges::count(text, ':') < 2 && !text.starts_with(':') && !text.ends_with(':');
  return plain ? text : replace_all(text, ":", "_");
}

}  // namespace

// Gives at most four decimals without trailing zeros: 2.5 gives "2.5" and 10 gives "10". Values
// that would round to zero are set to zero first, which avoids "-0". The zeros of a whole number
// such as 10 are kept because the decimal point stops the trimming and is removed only afterwards.
std::string ipc_number_text(double value) {
  std::string text = fixed_text(std::abs(value) < 0.00005 ? 0 : value, 4);
  text.erase(text.find_last_not_of('0') + 1);
  if (text.ends_with('.')) text.pop_back();
  return text;
}

std::string ascii_fold(std::string_view text) {
  std::string folded;
  // Going by code points and not bytes gives one replacement for each character, so a degree sign
  // becomes a single "deg". Tabs and line breaks pass through.
  for (const char32_t code : code_points(text)) {
    if (code < 0x80 && !is_forbidden_control(code)) {
      folded += static_cast<char>(code);
    } else {
      folded += ascii_fold_char(code);
    }
  }
  return folded;
}

std::string ipc_xml_text(std::string_view text) { return html_escape(ascii_fold(text)); }

// Angles within a millionth of a degree of a full turn count as unturned too, so 359.9999999 needs
// no Xform.
bool ipc_is_turned(double degrees) {
  const double turn = within_turn(degrees);
  return turn > 1e-6 && turn < 360 - 1e-6;
}

// Four layers are called TOP, INNER1, INNER2 and BOTTOM. The first test wins on a board with one
// layer, which is TOP.
std::string ipc_layer_name(std::size_t layers, std::size_t layer) {
  if (layer == 0) return "TOP";
  return layer + 1 == layers ? "BOTTOM" : "INNER" + std::to_string(layer);
}

void XmlLines::line(int indent, std::string_view pattern, std::initializer_list<std::string_view> values) {
  text_.append(static_cast<std::size_t>(indent), ' ').append(fill(pattern, values)).append("\n");
}

void XmlLines::location(int indent, Point at) {
  line(indent, "<Location x=\"{}\" y=\"{}\"/>", {ipc_number_text(at.x), ipc_number_text(at.y)});
}

// The ring must not be empty, as its first point is read unchecked. The loop runs one step past
// the last point and wraps round to close the shape: a triangle gives a PolyBegin and three
// segments, the last back to the start.
void XmlLines::polygon(int indent, std::string_view tag, const Ring& ring) {
  const auto point = [&](std::string_view pattern, Point p) {
    line(indent + 2, pattern, {ipc_number_text(p.x), ipc_number_text(p.y)});
  };
  line(indent, "<{}>", {tag});
  point("<PolyBegin x=\"{}\" y=\"{}\"/>", ring.front());
  for (std::size_t i = 1; i <= ring.size(); ++i) point("<PolyStepSegment x=\"{}\" y=\"{}\"/>", ring[i % ring.size()]);
  line(indent, "</{}>", {tag});
}

// The wish matters only at the first request for a key. If another key already has that name,
// numbers from 2 are tried: two keys that both wish for "R1" get "R1" and "R1_2". Names are
// compared after folding and escaping, so they are unique as written.
const std::string& IpcNames::of(std::string_view key, std::string_view wish) {
  const auto known = names_.find(key);
  if (known != names_.end()) return known->second;
  const std::string first = html_escape(as_reference(wish));
  std::string name = first;
  for (int number = 2; !taken_.insert(name).second; ++number) name = first + "_" + std::to_string(number);
  return names_.emplace(key, std::move(name)).first->second;
}

// The id is built from the rounded texts, so sizes that agree to four decimals share an entry. A
// round shape with equal sides is a circle, otherwise an oval; the corner radius matters only for
// shapes that aren't round. A 1.5 by 0.8 rectangle with radius 0.2 becomes RECT_1_5x0_8_R0_2.
const std::string& IpcShapes::ref(bool round, double width, double height, double corner) {
  const std::string w = ipc_number_text(width), h = ipc_number_text(height), r = ipc_number_text(corner);
  if (round && std::abs(width - height) < 1e-6) return add("CIRCLE_" + w, fill("<Circle diameter=\"{}\"/>", {w}));
  const std::string size = w + "x" + h;
  if (round) return add("OVAL_" + size, fill("<Oval width=\"{}\" height=\"{}\"/>", {w, h}));
  if (!(corner > 0)) return add("RECT_" + size, fill("<RectCenter width=\"{}\" height=\"{}\"/>", {w, h}));
  return add("RECT_" + size + "_R" + r,
             fill("<RectRound width=\"{}\" height=\"{}\" radius=\"{}\" upperRight=\"true\" upperLeft=\"true\" "
                  "lowerLeft=\"true\" lowerRight=\"true\"/>",
                  {w, h, r}));
}

const std::string& IpcShapes::add(std::string id, const std::string& shape) {
  std::ranges::replace(id, '.', '_');
  std::ranges::replace(id, '-', 'm');
  // The id has been moved from, so only the stored entry may be used from here on. A known id
  // writes nothing.
  const auto [entry, is_new] = ids_.insert(std::move(id));
  if (is_new) entries_.line(6, "<EntryStandard id=\"{}\">{}</EntryStandard>", {*entry, shape});
  return *entry;
}

// A contour takes several nested lines, so this can't use add(), which puts an entry on one line.
// The id comes from the bounding box of the corners, and the corners must not be empty.
const std::string& IpcShapes::octagon(const Ring& corners) {
  const Box box = ring_bounds(corners);
  std::string id = fill("OCTAGON_{}x{}", {ipc_number_text(box.width()), ipc_number_text(box.height())});
  std::ranges::replace(id, '.', '_');
  const auto [entry, is_new] = ids_.insert(std::move(id));
  if (is_new) {
    entries_.line(6, "<EntryStandard id=\"{}\">", {*entry});
    entries_.line(8, "<Contour>");
    entries_.polygon(10, "Polygon", corners);
    entries_.line(8, "</Contour>");
    entries_.line(6, "</EntryStandard>");
  }
  return *entry;
}

}  // namespace eda
