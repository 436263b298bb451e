// What Fusion's dialogs are about, told from their visible text by the table in
// dialog_rules.json.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct DialogClass {
  std::string category;    // for code, such as "save_changes"
  std::string resolution;  // for the calling agent: what it means and what to do

  /// No rule knows the dialog; at most its title is Fusion's own name.
  bool is_unrecognised() const;
};

/// Nothing only for a text without any letters to go by.
std::optional<DialogClass> dialog_classify_text(std::string_view text);
/// The class of a text that no rule knows.
DialogClass unrecognised_dialog();

/// The categories of a named set ("FAILURE", "AUTO_DISMISS", "RELAUNCH", "LAUNCH");
/// empty for other names.
std::vector<std::string> dialog_rule_sets(std::string_view name);
