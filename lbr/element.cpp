/*
 * Searches and edits the element tree and writes numbers as its attributes hold them. Attribute
 * reads rest on lbr_attr, whose null for an absent key lets the searches tell a missing name from
 * an empty one. Names given by callers are looked up exactly first and by ASCII case only
 * afterwards, both among elements and in plain lists of strings. Pointers and references returned
 * from a tree point into it, so they last only as long as the element they name.
 */
#include "lbr/element.h"

#include <algorithm>
#include <cmath>

#include "core/base/choice.h"
#include "core/base/json.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/error.h"

namespace lbr {

namespace {

/// Ten metres: no board is as large.
constexpr double kLargestNumber = 10000;
constexpr std::string_view kOtherLetterCase = "They differ in letter case: pass the name as it stands here.";

// Each search exists for const and for mutable trees; these are their common bodies.

template <typename Elements>
auto* find_child(Elements& elements, std::string_view tag) {
  const auto found = std::ranges::find(elements, tag, &LbrElement::tag);
  return found == elements.end() ? nullptr : &*found;
}

template <typename Elements>
auto* find_named(Elements& elements, std::string_view tag, std::string_view name) {
  const auto found = std::ranges::find_if(elements, [&](const LbrElement& element) {
    // An element without a `name` attribute never matches, not even a search for the empty name.
    const std::string* own = element.tag == tag ? lbr_attr(element.attributes, "name") : nullptr;
    return own && *own == name;
  });
  return found == elements.end() ? nullptr : &*found;
}

/// What callers know the elements as.
std::string_view kind_of(std::string_view tag) {
  // Used for the wording of messages only; the searches themselves compare the tag as it is in the
  // file.
  return tag == "package" ? "footprint" : tag == "deviceset" ? "component" : tag == "element" ? "part" : tag;
}

bool is_named_ci(const LbrElement& element, std::string_view tag, std::string_view name) {
  const std::string* own = element.tag == tag ? lbr_attr(element.attributes, "name") : nullptr;
  return own && ascii_iequals(*own, name);
}

template <typename Elements>
auto* find_named_ci(Elements& elements, std::string_view tag, std::string_view name) {
  // The exact name has to win before case is ignored: with both "led" and "LED" in the library,
  // either can still be reached by its own spelling, and only "Led" is ambiguous.
  auto* found = find_named(elements, tag, name);
  if (found) return found;
  // The element type follows from find_named, so the list holds const pointers for a const tree
  // and mutable ones for a mutable tree.
  std::vector<decltype(found)> alike;
  for (auto& element : elements)
    if (is_named_ci(element, tag, name)) alike.push_back(&element);
  auto* only = the_one(
      kind_of(tag), name, alike,
      [](const LbrElement* each) {
        return Json::object({{"name", lbr_name(*each)}});
      },
      kOtherLetterCase);
  return only ? *only : nullptr;
}

template <typename Element>
Element* find_deep(Element& element, std::string_view tag) {
  // The element is tested before its children, and each child's whole subtree before the next
  // sibling. The result is therefore the first in document order, even if a later match lies less
  // deep.
  if (element.tag == tag) return &element;
  for (auto& child : element.children)
    if (Element* found = find_deep(child, tag)) return found;
  return nullptr;
}

template <typename Element>
Element& library_elem(Element& root) {
  if (Element* library = find_deep(root, "library")) return *library;
  throw LbrError::refused("not a library: no <library>");
}

int container_order(std::string_view tag) {
  constexpr std::string_view kOrder[] = {"description", "packages", "packages3d", "symbols", "atts", "devicesets"};
  const auto found = std::ranges::find(kOrder, tag);
  // A tag that isn't in the list ranks behind all that are, since 9 is larger than any index in
  // it.
  return found == std::end(kOrder) ? 9 : static_cast<int>(found - kOrder);
}

}  // namespace

const std::string* lbr_attr(const LbrAttributes& attributes, std::string_view key) {
  for (const auto& [own_key, value] : attributes)
    if (own_key == key) return &value;
  return nullptr;
}

const std::string& lbr_attr_text(const LbrAttributes& attributes, std::string_view key) {
  // Static, because the function returns a reference, which must still be valid after the call
  // when the attribute is absent.
  static const std::string kEmpty;
  const std::string* value = lbr_attr(attributes, key);
  return value ? *value : kEmpty;
}

Json lbr_attr_json(const LbrAttributes& attributes, std::string_view key) {
  const std::string* value = lbr_attr(attributes, key);
  return value ? Json(*value) : Json();
}

const std::string& lbr_name(const LbrElement& element) { return lbr_attr_text(element.attributes, "name"); }

double lbr_attr_f64(const LbrAttributes& attributes, std::string_view key) {
  const std::string* value = lbr_attr(attributes, key);
  // Absent and unreadable both give 0, so a caller who must tell them from a real 0 has to ask
  // lbr_attr first.
  return value ? parse_float(*value).value_or(0) : 0;
}

void lbr_element_set(LbrElement& element, std::string_view key, std::string_view value) {
  for (auto& [own_key, own_value] : element.attributes) {
    if (own_key != key) continue;
    own_value = value;
    return;
  }
  element.attributes.emplace_back(key, value);
}

const LbrElement* lbr_find_child(const LbrElements& elements, std::string_view tag) {
  return find_child(elements, tag);
}
LbrElement* lbr_find_child(LbrElements& elements, std::string_view tag) { return find_child(elements, tag); }
bool lbr_has_child(const LbrElements& elements, std::string_view tag) { return find_child(elements, tag) != nullptr; }

const LbrElements& lbr_contents(const LbrElement& parent, std::string_view tag) {
  static const LbrElements kNothing;
  const LbrElement* container = lbr_find_child(parent.children, tag);
  return container ? container->children : kNothing;
}

const LbrElement* lbr_find_named(const LbrElements& elements, std::string_view tag, std::string_view name) {
  return find_named(elements, tag, name);
}
LbrElement* lbr_find_named(LbrElements& elements, std::string_view tag, std::string_view name) {
  return find_named(elements, tag, name);
}

const LbrElement* lbr_find_named_ci(const LbrElements& elements, std::string_view tag, std::string_view name) {
  return find_named_ci(elements, tag, name);
}
LbrElement* lbr_find_named_ci(LbrElements& elements, std::string_view tag, std::string_view name) {
  return find_named_ci(elements, tag, name);
}

std::string lbr_free_name(const LbrElements& elements, std::string_view tag, std::string_view name) {
  std::string free(name);
  const auto is_taken = [&] {
    // Reads `free` by reference, so each round of the loop below tests the newest candidate.
    return std::ranges::any_of(elements, [&](const LbrElement& element) { return is_named_ci(element, tag, free); });
  };
  // The number is always added to the original name, not to the last candidate: with "sot23" and
  // "SOT23_2" taken, "SOT23" becomes "SOT23_3", not "SOT23_2_3".
  for (int i = 2; is_taken(); ++i) free = fill("{}_{}", {name, std::to_string(i)});
  return free;
}

std::vector<std::string> lbr_find_all_named(const LbrElements& elements, std::string_view tag) {
  std::vector<std::string> names;
  for (const LbrElement& element : elements) {
    if (element.tag != tag) continue;
    if (const std::string* name = lbr_attr(element.attributes, "name")) names.push_back(*name);
  }
  return names;
}

const LbrElement* lbr_find_deep(const LbrElement& element, std::string_view tag) { return find_deep(element, tag); }
LbrElement* lbr_find_deep(LbrElement& element, std::string_view tag) { return find_deep(element, tag); }

std::vector<const LbrElement*> lbr_find_all_deep(const LbrElement& element, std::string_view tag) {
  std::vector<const LbrElement*> found;
  lbr_visit(element, [&](const LbrElement& each) {
    if (each.tag == tag) found.push_back(&each);
  });
  return found;
}

const std::string* str_list_find_ci(const std::vector<std::string>& list, std::string_view text) {
  // An exact match ends the search here, so entries that differ from it in case can't make it
  // ambiguous.
  if (const auto exact = std::ranges::find(list, text); exact != list.end()) return &*exact;
  std::vector<const std::string*> alike;  // each name once
  // A list may repeat a name. Without the second condition, two equal entries "VCC" would make a
  // search for "vcc" ambiguous although both mean the same name.
  for (const std::string& entry : list)
    if (ascii_iequals(entry, text) && std::ranges::none_of(alike, [&](const auto* other) { return *other == entry; }))
      alike.push_back(&entry);
  const std::string** only = the_one(
      "name", text, alike,
      [](const std::string* each) {
        return Json::object({{"name", *each}});
      },
      kOtherLetterCase);
  return only ? *only : nullptr;
}

const LbrElement& lbr_library_elem(const LbrElement& root) { return library_elem(root); }
LbrElement& lbr_library_elem(LbrElement& root) { return library_elem(root); }

LbrElement& lbr_container_elem(LbrElement& library, std::string_view tag) {
  if (LbrElement* existing = lbr_find_child(library.children, tag)) return *existing;
  const int order = container_order(tag);
  // The new container goes before the first child that ranks behind it. In a library with packages
  // (1) and devicesets (5), symbols (3) lands between them. Unknown children rank 9, so a known
  // container is put before the first of them too, while a container with an unknown tag finds
  // nothing larger and is appended.
  const auto next = std::ranges::find_if(
      library.children, [order](const LbrElement& child) { return container_order(child.tag) > order; });
  return *library.children.insert(next, lbr_element_new(tag));
}

std::string lbr_edit_fmt_num(double value) {
  // Written as a negated <= so that NaN, for which each comparison is false, is refused along with
  // infinities and numbers that are too large. Exactly 10000 and -10000 still pass.
  if (!(std::abs(value) <= kLargestNumber))
    throw LbrError::refused(fill("{} is out of range: places and sizes reach {} mm at most",
                                 {json_text(Json(value)), plain_number_text(kLargestNumber)}));
  // Zeros are cut from the end, then a point left bare: 1.5 goes from "1.5000" to "1.5", and 100
  // from "100.0000" over "100." to "100". The point stops the cut, which keeps the zeros of the
  // whole part.
  std::string text = fixed_text(value, 4);
  text.erase(text.find_last_not_of('0') + 1);
  if (text.ends_with('.')) text.pop_back();
  return text;
}

std::string lbr_fmt_num(double value) {
  const std::string text = lbr_edit_fmt_num(value);
  // A tiny negative such as -0.00001 is fixed to "-0.0000" and trimmed to "-0", so the sign can
  // only be dropped once the text is made.
  return text == "-0" ? "0" : text;
}

}  // namespace lbr
