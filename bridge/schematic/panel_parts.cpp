/*
 * Collects what a bill needs of a design, and for a panel turns its board's parts into as many as
 * the panel holds. parts_of copies the known members out of the look; when the look has a board
 * behind it, it calls itself for that board and times_copies multiplies the result. CopiedNames
 * supplies the names, from the panel's own parts where they are placed and by counting where they
 * aren't.
 */
#include "bridge/schematic/panel_parts.h"

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "bridge/common/design_look.h"
#include "core/base/json_copy.h"

namespace {

class CopiedNames {
 public:
  // A panel of 2 rows and 3 columns has 6 copies.
  explicit CopiedNames(const Json& panel) : copies_(panel["panel"]["rows"].as_int() * panel["panel"]["cols"].as_int()) {
    const Json& originals = panel["panel"]["copies"];
    for (const Json& part : panel["parts"].items()) {
      const std::string& name = part["designator"].as_text();
      // If `copies` maps R1_2 to R1, both names are filed under R1. A part without an entry there
      // is its own original.
      names_[originals[name].is_text() ? originals[name].as_text() : name].push_back(name);
    }
  }

  /// The rows once for each copy of the part that they name under `key`, or are.
  Json multiplied(const Json& rows, std::string_view key = {}) const {
    // With R1 and R1_2 on the panel, a row for R1 becomes two rows that differ only in the name
    // under `key`. Without a key the rows are plain names.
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
    // The first copy keeps the plain name, so the count starts at 2: X1 on a panel of 3 gives X1,
    // X1_2 and X1_3.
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
  // The panel's notes stay, but its rows give way to the board's, multiplied. They are read before
  // the next line replaces the board that holds them.
  board.set("parts", names.multiplied(of_board.board["parts"], "designator"));
  of_board.board = std::move(board);
  return of_board;
}

}  // namespace

DesignParts parts_of(const DesignLook& look) {
  DesignParts parts{Json::object(), Json::object()};
  copy_known(look.schematic, {"success", "error", "components", "moduleParts", "variants"}, parts.schematic);
  copy_known(look.board, {"parts"}, parts.board);
  copy_known(look.board["board"], {"panel"}, parts.board);
  return look.of ? times_copies(parts_of(*look.of), parts.board) : parts;
}
