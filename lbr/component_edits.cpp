/*
 * Copies, renames and removes components in the library's tree, along with the symbols that their
 * gates draw. A clone is built outside the list of components: SymbolCopies points its gates to
 * symbols of their own, settle_order_numbers decides whether it may keep its order numbers, and
 * then it is appended. Removal first gathers the symbols that other components draw, then erases.
 * Names are looked up through lbr_find_component, and the stored spelling is used from there on.
 */
#include "lbr/component_edits.h"

#include <re2/re2.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "core/base/text.h"
#include "core/base/value_words.h"
#include "lbr/component.h"
#include "lbr/copy_footprint.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/order_numbers.h"

namespace lbr {

namespace {

LbrError already_exists(std::string_view name) { return LbrError::refused(fill("symbol {} already exists", {name})); }

/// The pins that devices of the component join to pads, on that gate.
std::set<std::string> used_pins(const LbrElement& component, const std::string& gate) {
  // Pins come from the connections to pads and from a pinmap that the component may still hold, so
  // a component without a footprint counts too.
  std::set<std::string> pins;
  for (const LbrElement* connect : lbr_find_all_deep(component, "connect"))
    if (lbr_attr_text(connect->attributes, "gate") == gate) pins.insert(lbr_attr_text(connect->attributes, "pin"));
  for (const LbrPinmapEntry& entry : lbr_existing_pinmap(component))
    if (entry.gate == gate) pins.insert(entry.pin);
  return pins;
}

/// Gives the copy of a component symbols of its own.
class SymbolCopies {
 public:
  SymbolCopies(LbrElements& symbols, std::string_view from, std::string_view to)
      : symbols_(symbols), from_(from), to_(to) {}

  /// Lets the gate draw a copy of its symbol. Answers how many elements the symbol draws.
  std::ptrdiff_t redirect(LbrElement& gate, const LbrElement& component) {
    // A copy, since the attribute is overwritten below while the old name is still needed as key.
    const std::string old_name = lbr_attr_text(gate.attributes, "symbol");
    const LbrElement* symbol = lbr_find_named(symbols_, "symbol", old_name);
    // A gate whose symbol isn't in the library keeps its reference and adds nothing to the count.
    if (!symbol) return 0;
    // Two gates that draw the same symbol share one copy. The count that is answered is still
    // added for both.
    if (!new_names_.contains(old_name)) new_names_[old_name] = copy(*symbol, used_pins(component, lbr_name(gate)));
    lbr_element_set(gate, "symbol", new_names_[old_name]);
    return std::ranges::count_if(symbol->children, [](const LbrElement& child) { return child.tag != "description"; });
  }

 private:
  /// Answers the copy's name, or that of a symbol which is already there and has the pins.
  std::string copy(const LbrElement& symbol, const std::set<std::string>& pins) {
    const std::string& old_name = lbr_name(symbol);
    // When LM358 is cloned to LM358X, the symbol LM358-AMP becomes LM358X-AMP, and OPAMP becomes
    // LM358X_OPAMP.
    const std::string name =
        old_name.starts_with(from_) ? to_ + old_name.substr(from_.size()) : fill("{}_{}", {to_, old_name});
    const LbrElement* existing = lbr_find_named(symbols_, "symbol", name);
    // A symbol of that name that lacks a used pin would leave connections without an end, so it
    // isn't taken; the copy then gets a free name beside it.
    const bool fits = existing && std::ranges::all_of(pins, [&](const std::string& pin) {
                        return lbr_find_named(existing->children, "pin", pin) != nullptr;
                      });
    if (fits) return name;
    return lbr_name(symbols_.emplace_back(lbr_local_copy(symbol, lbr_free_name(symbols_, "symbol", name))));
  }

  LbrElements& symbols_;
  std::string from_;
  std::string to_;
  std::map<std::string, std::string> new_names_;
};

/// As in LM358_ALT, which is an LM358.
bool holds_as_word(std::string_view name, std::string_view word) {
  // Letters and digits on either side prevent a match, other characters don't: LM358_ALT holds
  // LM358, LM358B doesn't. The word is quoted so that a dot or plus in a part name stands for
  // itself.
  return re2::RE2::PartialMatch(re2::StringPiece(name.data(), name.size()),
                                R"((?i)(?:^|[^A-Z0-9]))" + re2::RE2::QuoteMeta(word) + "(?:$|[^A-Z0-9])");
}

/// A copy that is still called after the original is bought as that, and the answer says so. Any other would be called
/// and ordered as the wrong product: it loses the order numbers, and the old name as its value.
void settle_order_numbers(LbrElement& copy, const std::string& from, std::string_view to, Json& made) {
  if (!holds_as_word(to, from)) {
    lbr_remove_attributes(copy, [&](const LbrElement& attribute) {
      const std::string& value = lbr_attr_text(attribute.attributes, "value");
      // An empty VALUE counts as a prefix as well and is removed with the others.
      const bool is_type = upper(from).starts_with(upper(value));  // LM358 of an LM358DR
      return lbr_name(attribute) == "VALUE" && (is_type || !says_new(value, from));
    });
    const Json dropped = lbr_drop_order_numbers(copy);
    if (!dropped.empty()) made.set("numbersDropped", dropped);
    return;
  }
  std::vector<std::string> numbers;
  // The numbers are dropped from a second copy, just to learn what they are; `copy` keeps them.
  LbrElement without_numbers = copy;
  for (const auto& [name, number] : lbr_drop_order_numbers(without_numbers).members())
    numbers.push_back(fill("{} {}", {name, number.as_text()}));
  if (!numbers.empty())
    made.set("warnings", Json::array({fill("{} has the order numbers of {}: {}", {to, from, join(numbers, ", ")})}));
}

}  // namespace

Json lbr_clone_component(LbrElement& root, std::string_view from, std::string_view to) {
  LbrElement& library = lbr_library_elem(root);
  LbrElements& components = lbr_container_elem(library, "devicesets").children;
  const LbrElement& source = lbr_find_component(root, from);
  if (to.empty()) throw LbrError::refused("to is required (the name of the copy)");
  // Ignores letter case and includes the source, so lm358 is refused as a clone of LM358.
  if (lbr_find_named_ci(components, "deviceset", to)) throw already_exists(to);

  // Not in the tree until the end, so a refusal on the way adds no component. The symbols are
  // added to the library at once.
  LbrElement copy = lbr_local_copy(source, to);
  SymbolCopies symbols(lbr_container_elem(library, "symbols").children, lbr_name(source), to);
  std::ptrdiff_t primitives = 0;
  if (LbrElement* gates = lbr_find_child(copy.children, "gates"))
    for (LbrElement& gate : lbr_children(*gates, "gate")) primitives += symbols.redirect(gate, source);
  Json made =
      Json::object({{"from", lbr_name(source)}, {"to", to}, {"primitives", primitives}, {"displayModeCount", 1}});
  settle_order_numbers(copy, lbr_name(source), to, made);
  components.push_back(std::move(copy));
  return made;
}

Json lbr_rename_component(LbrElement& root, std::string_view from, std::string_view to) {
  LbrElements& components = lbr_container_elem(lbr_library_elem(root), "devicesets").children;
  // A copy of the text, because the loop below changes the name that it came from.
  const std::string old_name = lbr_name(lbr_find_component(root, from));
  if (to.empty()) throw LbrError::refused("to is required (the component's new name)");
  // The component itself is left out, so a rename that changes nothing but letter case is allowed.
  for (const LbrElement& component : components)
    if (component.tag == "deviceset" && lbr_name(component) != old_name && ascii_iequals(lbr_name(component), to))
      throw already_exists(to);
  for (LbrElement& component : components)
    if (component.tag == "deviceset" && lbr_name(component) == old_name) lbr_element_set(component, "name", to);
  return Json::object({{"renamed", to}, {"from", old_name}});
}

Json lbr_remove_component(LbrElement& root, std::string_view name) {
  LbrElement& library = lbr_library_elem(root);
  LbrElements& components = lbr_container_elem(library, "devicesets").children;
  // Copied, since the element is gone by the time the answer names it.
  const std::string stored = lbr_name(lbr_find_component(root, name));

  std::vector<std::string> symbols;
  std::set<std::string> drawn_by_others;
  for (const LbrElement& component : components) {
    const bool is_removed = lbr_name(component) == stored;
    for (const LbrElement& gate : lbr_contents(component, "gates")) {
      const std::string* symbol = lbr_attr(gate.attributes, "symbol");
      if (!symbol) continue;
      if (is_removed) {
        symbols.push_back(*symbol);
      } else {
        drawn_by_others.insert(*symbol);
      }
    }
  }
  // A symbol that another component's gate draws stays in the library.
  std::erase_if(symbols, [&](const std::string& symbol) { return drawn_by_others.contains(symbol); });

  std::erase_if(components,
                [&](const LbrElement& each) { return each.tag == "deviceset" && lbr_name(each) == stored; });
  std::erase_if(lbr_container_elem(library, "symbols").children, [&](const LbrElement& each) {
    return each.tag == "symbol" && std::ranges::find(symbols, lbr_name(each)) != symbols.end();
  });
  return Json::object({{"removed", stored}, {"symbolsRemoved", symbols}});
}

}  // namespace lbr
