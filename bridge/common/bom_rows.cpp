/*
 * Turns the schematic's components into flat rows, and strikes from a list of board-only
 * designators those that the schematic accounts for. Both sides rest on has_pads: a component with
 * pads becomes a row, and one without is left out of the rows but still counts as drawn. So the
 * two functions have to keep using the same test.
 */
#include "bridge/common/bom_rows.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "core/base/json_copy.h"
#include "core/base/text.h"

namespace {

Json pin_pad_row(const Json& pin, const std::string& pad) {
  return Json::object(
      {{"number", pad}, {"name", pin["name"]}, {"electrical", pin["electrical"]}, {"gate", pin["gate"]}});
}

Json pin_pad_rows(const Json& component) {
  Json rows = Json::array();
  for (const Json& pin : component["pins"].items()) {
    // One pin may name several pads separated by blanks: "3 7" gives two rows with the same name,
    // electrical type and gate.
    const std::vector<std::string> pads = split_words(pin["number"].as_text());
    for (const std::string& pad : pads) rows.push_back(pin_pad_row(pin, pad));
    // A pin without a pad keeps a row with an empty number, so that it isn't lost from the part.
    if (pads.empty()) rows.push_back(pin_pad_row(pin, ""));
  }
  return rows;
}

Json param_rows(const Json& params) {
  Json rows = Json::array();
  for (const auto& [name, value] : params.members()) {
    const std::string_view text = trim(value.as_text());
    // Parameters that are empty or only blanks are dropped, the others trimmed.
    if (!text.empty()) rows.push_back(Json::object({{"name", name}, {"value", text}}));
  }
  return rows;
}

std::string_view description(const Json& params) {
  // Tried in this order; a blank one doesn't stop the search, so the first with real text wins.
  for (const std::string_view name : {"DESCRIPTION", "DESC", "Description"}) {
    const std::string_view text = trim(params[name].as_text());
    if (!text.empty()) return text;
  }
  return {};
}

/// Supply symbols, frames and the like have none.
bool has_pads(const Json& component) {
  return std::ranges::any_of(component["pins"].items(),
                             [](const Json& pin) { return !trim(pin["number"].as_text()).empty(); });
}

}  // namespace

Json components_to_bom_rows(const Json& schematic) {
  Json rows = Json::array();
  for (const Json& component : schematic["components"].items()) {
    if (!has_pads(component)) continue;
    const Json& params = component["params"];
    rows.push_back(Json::object({{"designator", component["designator"]},
                                 {"value", component["value"]},
                                 {"libRef", component["libReference"]},
                                 {"description", description(params)},
                                 {"pins", pin_pad_rows(component)},
                                 {"params", param_rows(params)}}));
    // Works on the row just added, so it has to follow the push_back.
    copy_known(component, {"package", "product", "library", "numbersFor"}, rows.mutable_items().back());
  }
  return rows;
}

void forget_drawn_parts(const Json& schematic, Json& board_only) {
  std::set<std::string> drawn;
  for (const Json& part : schematic["moduleParts"].items()) drawn.insert(part.as_text());
  // Only those without pads are added: a part with pads already has a row and so shouldn't be in
  // `board_only`.
  for (const Json& component : schematic["components"].items())
    if (!has_pads(component)) drawn.insert(component["designator"].as_text());
  std::erase_if(board_only.mutable_items(), [&](const Json& ref) { return drawn.contains(ref.as_text()); });
}
