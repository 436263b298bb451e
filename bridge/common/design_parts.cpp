#include "bridge/common/design_parts.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "bridge/common/design_look.h"
#include "bridge/common/refusal.h"
#include "core/base/json_copy.h"
#include "core/base/text.h"
#include "eda-checks/fabrication/bom_records.h"
#include "eda-checks/fabrication/panel_faults.h"

namespace {

Json pin_pad_row(const Json& pin, const std::string& pad) {
  return Json::object(
      {{"number", pad}, {"name", pin["name"]}, {"electrical", pin["electrical"]}, {"gate", pin["gate"]}});
}

Json pin_pad_rows(const Json& component) {
  Json rows = Json::array();
  for (const Json& pin : component["pins"].items()) {
    const std::vector<std::string> pads = split_words(pin["number"].as_text());
    for (const std::string& pad : pads) rows.push_back(pin_pad_row(pin, pad));
    if (pads.empty()) rows.push_back(pin_pad_row(pin, ""));
  }
  return rows;
}

Json param_rows(const Json& params) {
  Json rows = Json::array();
  for (const auto& [name, value] : params.members()) {
    const std::string_view text = trim(value.as_text());
    if (!text.empty()) rows.push_back(Json::object({{"name", name}, {"value", text}}));
  }
  return rows;
}

std::string_view description(const Json& params) {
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

class CopiedNames {
 public:
  explicit CopiedNames(const Json& panel) : copies_(eda::copies_on(panel["panel"])) {
    const Json& originals = panel["panel"]["copies"];
    for (const Json& part : panel["parts"].items()) {
      const std::string& name = part["designator"].as_text();
      names_[originals[name].is_text() ? originals[name].as_text() : name].push_back(name);
    }
  }

  /// The rows once for each copy of the part that they name under `key`, or are.
  Json multiplied(const Json& rows, std::string_view key = {}) const {
    Json::Array all;
    for (const Json& row : rows.items()) {
      const std::string& part = key.empty() ? row.as_text() : row[key].as_text();
      for (const std::string& name : names_of(part)) {
        if (key.empty())
          all.emplace_back(name);
        else
          all.emplace_back(row).set(key, name);
      }
    }
    return all;
  }

 private:
  std::vector<std::string> names_of(const std::string& part) const {
    if (const auto found = names_.find(part); found != names_.end()) return found->second;
    std::vector<std::string> names = {part};  // it is bought with the board, and isn't on it
    for (std::int64_t copy = 2; copy <= copies_; ++copy) names.push_back(part + "_" + std::to_string(copy));
    return names;
  }

  std::map<std::string, std::vector<std::string>> names_;  // by the part on the board
  std::int64_t copies_;
};

/// `panel` has the panel's own `parts`, and what it notes of its board.
DesignParts times_copies(DesignParts of_board, const Json& panel) {
  const CopiedNames names(panel);
  const auto multiply = [&](Json& in, std::string_view list, std::string_view key = {}) {
    if (Json* rows = in.find(list)) *rows = names.multiplied(*rows, key);
  };
  multiply(of_board.schematic, "components", "designator");
  multiply(of_board.schematic, "moduleParts");
  for (Json& variant : of_board.schematic.member("variants").mutable_items()) {
    multiply(variant, "notFitted");
    multiply(variant, "alternates", "designator");
  }
  Json board = panel;
  board.set("parts", names.multiplied(of_board.board["parts"], "designator"));
  of_board.board = std::move(board);
  return of_board;
}

/// The variant that the caller names, else the design's current one; null when there is none.
Json chosen_variant(const std::optional<std::string>& name, const Json& variants) {
  const auto found = std::ranges::find_if(variants.items(), [&](const Json& variant) {
    return name ? variant["name"] == Json(*name) : variant["current"].is_true();
  });
  if (found != variants.items().end()) return *found;
  if (!name) return {};
  Json names = Json::array();
  for (const Json& variant : variants.items()) names.push_back(variant["name"]);
  throw Refusal{failure("unknown_variant", "No variant " + *name, {}, {{"variants", names}})};
}

std::vector<eda::BomRecord> records_of(const DesignParts& parts) {
  std::vector<eda::BomRecord> records = eda::bom_records(part_rows(parts).items(), {}).records;
  eda::apply_variant(variant_input({}, parts), records);
  return records;
}

bool leaves_out(const Json& variant, const Json& designator) {
  return std::ranges::find(variant["notFitted"].items(), designator) != variant["notFitted"].items().end();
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
    copy_known(component, {"package", "product", "library", "numbersFor", "numbersGivenFor"},
               rows.mutable_items().back());
  }
  return rows;
}

void forget_drawn_parts(const Json& schematic, Json& board_only) {
  std::set<std::string> drawn;
  for (const Json& part : schematic["moduleParts"].items()) drawn.insert(part.as_text());
  for (const Json& component : schematic["components"].items())
    if (!has_pads(component)) drawn.insert(component["designator"].as_text());
  std::erase_if(board_only.mutable_items(), [&](const Json& ref) { return drawn.contains(ref.as_text()); });
}

DesignParts parts_of(const DesignLook& look) {
  DesignParts parts{Json::object(), Json::object()};
  copy_known(look.schematic, {"success", "error", "components", "moduleParts", "variants"}, parts.schematic);
  copy_known(look.board["board"], {"parts", "panel"}, parts.board);
  return look.of && look.of->board["success"].is_true() ? times_copies(parts_of(*look.of), parts.board) : parts;
}

Json part_rows(const DesignParts& parts) {
  Json rows = components_to_bom_rows(parts.schematic);
  const Json current = chosen_variant({}, parts.schematic["variants"]);
  for (const Json& part : parts.board["parts"].items()) {
    Json& row = rows.mutable_items().emplace_back(part);
    row.set("boardOnly", true);
    // A board alone doesn't know what a part without a value is.
    if (part["value"].as_text().empty()) row.set("value", part["footprint"]);
    // What the current variant leaves out has this mark as well, and another variant may fit it.
    if (part["populated"].is_false() && !leaves_out(current, part["designator"]))
      row.member("params").set("POPULATE", "no");
  }
  return rows;
}

Json variant_input(const std::optional<std::string>& name, const DesignParts& parts) {
  const Json variant = chosen_variant(name, parts.schematic["variants"]);
  Json alternates = Json::array();
  for (const Json& alternate : variant["alternates"].items()) {
    const Json& part = alternate[alternate.contains("product") ? "product" : "value"];
    if (part.is_null()) continue;
    Json& row = alternates.mutable_items().emplace_back(Json::object({{"part", part}}));
    copy_known(alternate, {"designator", "attributes"}, row);
  }
  return Json::object({{"name", variant["name"]}, {"notFitted", variant["notFitted"]}, {"alternates", alternates}});
}

void mark_parts(const DesignParts& parts, Json& board) { eda::mark_components(records_of(parts), board); }

Json unlike_its_board(const DesignLook& look) {
  const DesignParts board{Json::object(), Json::object({{"parts", look.board["board"]["parts"]}})};
  const Json by_bill = eda::said_of_parts(records_of(parts_of(look)));
  Json unlike = Json::object();
  for (const auto& [part, said] : eda::said_of_parts(records_of(board)).members())
    for (const auto& [name, by_part] : by_bill[part].members())
      if (said[name] != by_part) unlike.member(part).set(name, by_part);
  return unlike;
}
