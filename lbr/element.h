// The element tree in which libraries, boards and schematics are read and edited.
//
// It knows no EAGLE vocabulary beyond the order of a library's containers.
// Lengths in attributes are millimetres, keys and tags compare byte for byte.
#pragma once

#include <functional>
#include <list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class Json;

namespace lbr {

struct LbrElement;

/// Key and value, in the order of the file.
using LbrAttributes = std::vector<std::pair<std::string, std::string>>;
/// A list, so that references to elements stay valid while siblings come and go.
using LbrElements = std::list<LbrElement>;

/// One XML element with everything below it: a plain value, so a copy is a deep
/// copy. Texts are decoded UTF-8.
struct LbrElement {
  std::string tag;
  LbrAttributes attributes;
  std::string text;  // before the first child
  LbrElements children;
  std::string tail;  // after the end tag: a file's indentation lives here and in `text`
};

inline LbrElement lbr_element_new(std::string_view tag) { return {std::string(tag), {}, {}, {}, {}}; }
inline LbrElement lbr_element_with_attrs(std::string_view tag, LbrAttributes attributes) {
  return {std::string(tag), std::move(attributes), {}, {}, {}};
}
inline LbrElement lbr_element_clone(const LbrElement& element) { return element; }

/// Null when there is no such attribute.
const std::string* lbr_attr(const LbrAttributes& attributes, std::string_view key);
/// The same for those who don't tell an absent attribute from an empty one.
const std::string& lbr_attr_text(const LbrAttributes& attributes, std::string_view key);
/// The same for answers: null when there is no such attribute.
Json lbr_attr_json(const LbrAttributes& attributes, std::string_view key);
/// The `name` attribute; empty when there is none.
const std::string& lbr_name(const LbrElement& element);
/// 0 when the attribute is absent or isn't a number.
double lbr_attr_f64(const LbrAttributes& attributes, std::string_view key);
/// An existing attribute keeps its place.
void lbr_element_set(LbrElement& element, std::string_view key, std::string_view value);

/// The first element with that tag among `elements`, which are not descended. Null when there is none.
const LbrElement* lbr_find_child(const LbrElements& elements, std::string_view tag);
LbrElement* lbr_find_child(LbrElements& elements, std::string_view tag);
bool lbr_has_child(const LbrElements& elements, std::string_view tag);
/// The children with that tag: for (LbrElement& pin : lbr_children(symbol, "pin")).
template <typename Element>
std::vector<std::reference_wrapper<Element>> lbr_children(Element& parent, std::string_view tag) {
  std::vector<std::reference_wrapper<Element>> children;
  for (Element& child : parent.children)
    if (child.tag == tag) children.emplace_back(child);
  return children;
}
/// What the first child with that tag holds, such as a component's "gates"; nothing when it is missing.
const LbrElements& lbr_contents(const LbrElement& parent, std::string_view tag);
/// The first with that tag whose `name` attribute is exactly `name`. Null when there is none.
const LbrElement* lbr_find_named(const LbrElements& elements, std::string_view tag, std::string_view name);
LbrElement* lbr_find_named(LbrElements& elements, std::string_view tag, std::string_view name);
/// The one that a caller means by `name`: the exact name, else the one that differs in ASCII case only. Null when there
/// is neither. Throws Ambiguous when several differ so.
const LbrElement* lbr_find_named_ci(const LbrElements& elements, std::string_view tag, std::string_view name);
LbrElement* lbr_find_named_ci(LbrElements& elements, std::string_view tag, std::string_view name);
/// `name`, or the first of name_2, name_3 and so on that none of the elements with
/// that tag has in any ASCII case.
std::string lbr_free_name(const LbrElements& elements, std::string_view tag, std::string_view name);
/// The names of all elements with that tag; those without a name are left out.
std::vector<std::string> lbr_find_all_named(const LbrElements& elements, std::string_view tag);

/// Calls `visitor` with `element` and everything below it, in document order.
template <typename Visitor>
void lbr_visit(const LbrElement& element, const Visitor& visitor) {
  visitor(element);
  for (const LbrElement& child : element.children) lbr_visit(child, visitor);
}
/// The first with that tag, `element` itself included, in document order. Null when there is none.
const LbrElement* lbr_find_deep(const LbrElement& element, std::string_view tag);
LbrElement* lbr_find_deep(LbrElement& element, std::string_view tag);
/// All with that tag, `element` itself included, in document order.
std::vector<const LbrElement*> lbr_find_all_deep(const LbrElement& element, std::string_view tag);

/// How a name given by a caller finds the stored one: the same text, else the one that differs in ASCII case only. Null
/// when there is neither. Throws Ambiguous when several differ so.
const std::string* str_list_find_ci(const std::vector<std::string>& list, std::string_view text);

/// The document's first `<library>`. Throws LbrError when there is none.
const LbrElement& lbr_library_elem(const LbrElement& root);
LbrElement& lbr_library_elem(LbrElement& root);
/// The library's `packages`, `symbols` and so on; a missing one is made at its place.
LbrElement& lbr_container_elem(LbrElement& library, std::string_view tag);

/// A number as attributes hold it: at most four decimals, "0" for "-0".
/// Throws LbrError for one that no drawing can hold.
std::string lbr_fmt_num(double value);
/// As the footprint editor writes it: "-0" for what is negative and rounds to zero.
std::string lbr_edit_fmt_num(double value);

}  // namespace lbr
