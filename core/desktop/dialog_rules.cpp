/*
 * Sorts a dialog's visible text into a category with a resolution, by looking for needles from an
 * embedded JSON table in the trimmed, lower-cased text. The first matching rule wins; a text that
 * matches none gets the generic class if it is just Fusion's name, and the unknown class
 * otherwise. The table is parsed once, on first use, and shared by all callers.
 */
#include "core/desktop/dialog_rules.h"

#include <algorithm>
#include <array>

#include "core/base/json.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "embedded/desktop_files.h"

namespace {

constexpr const char* kUnknown = "unknown";
constexpr const char* kGeneric = "generic_modal_read_screenshot";
// Compared with text already trimmed and lower-cased, so entries must be lower case: "  Fusion 360
// " becomes "fusion 360" and, if no rule matches, gets the generic class.
constexpr std::array<std::string_view, 4> kNamesOfFusion = {"fusion", "fusion360", "autodesk fusion 360", "fusion 360"};

const Json& dialog_rules() {
  // Never destroyed: background threads may still classify while the program ends.
  static const Json& rules =
      *new Json(parse_json(embedded_file(embedded_desktop_files(), "dialog_rules.json")).value());
  return rules;
}

DialogClass class_of(const Json& entry) { return {text_member(entry, "category"), text_member(entry, "resolution")}; }

bool matches(const Json& rule, const std::string& text) {
  // One matching needle is enough. The text arrives lower-cased, while the needles are used as the
  // table spells them.
  const Json::Array& needles = rule["needles"].items();
  return std::any_of(needles.begin(), needles.end(),
                     [&](const Json& needle) { return contains(text, needle.as_text()); });
}

}  // namespace

bool DialogClass::is_unrecognised() const { return category == kUnknown || category == kGeneric; }

std::optional<DialogClass> dialog_classify_text(std::string_view text) {
  const std::string wanted = lower(trim(text));
  if (wanted.empty()) return std::nullopt;
  // The order decides: "Could not save" is about saving, not just any error.
  for (const Json& rule : dialog_rules()["rules"].items())
    if (matches(rule, wanted)) return class_of(rule);
  const bool only_a_title = std::find(kNamesOfFusion.begin(), kNamesOfFusion.end(), wanted) != kNamesOfFusion.end();
  return only_a_title ? class_of(dialog_rules()["generic"]) : unrecognised_dialog();
}

DialogClass unrecognised_dialog() { return class_of(dialog_rules()["unknown"]); }

std::vector<std::string> dialog_rule_sets(std::string_view name) {
  std::vector<std::string> categories;
  for (const Json& category : dialog_rules()["sets"][name].items()) categories.push_back(category.as_text());
  return categories;
}
