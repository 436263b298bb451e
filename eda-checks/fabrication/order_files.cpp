/*
 * Writes the parts list and the placements as CSV texts for ordering: a general list, two files
 * for JLCPCB, and one each for Mouser and DigiKey. Each builder returns rows with the titles
 * first, and csv_text turns them into text. The parts files are drawn from the same lines but keep
 * different ones, while the placement file comes from the records.
 */
#include "eda-checks/fabrication/order_files.h"

#include <algorithm>

#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/text.h"

namespace eda {
namespace {

using Row = std::vector<std::string>;

// Each cell has to go through csv_cell: designators are joined with commas, which would otherwise
// split into columns.
std::string csv_text(const std::vector<Row>& rows) {
  std::string text;
  for (const Row& row : rows) {
    for (std::size_t i = 0; i < row.size(); ++i) text += (i > 0 ? "," : "") + csv_cell(row[i]);
    text += "\r\n";
  }
  return text;
}

std::string designators_text(const Json& line) { return join(text_items(line["designators"]), ","); }

/// With what its number or maker calls nothing to buy, but without copper of the board itself.
std::vector<Row> general_rows(const Json& lines) {
  std::vector<Row> rows{{"Line", "Quantity", "Designators", "Value", "Comment", "Description", "Footprint", "Package",
                         "MPN", "Manufacturer", "Mouser Part #", "DigiKey Part #", "LCSC Part #"}};
  for (const Json& line : lines.items()) {
    // A line is left out only if it is marked as no purchase and has neither part number nor
    // manufacturer. One without the mark stays.
    if (line["purchase"].is_false() && line["mpn"].as_text().empty() && line["manufacturer"].as_text().empty())
      continue;
    // The title row is already counted, so the first line gets number 1, and lines left out make
    // no gap in the numbering.
    Row row{std::to_string(rows.size()), json_text(line["quantity"]), designators_text(line)};
    for (const char* key : {"value", "comment", "description", "footprint", "package", "mpn", "manufacturer", "mouser",
                            "digikey", "lcsc"}) {
      // The keys must stay in the order of the titles after Designators, as nothing else ties a
      // cell to its column.
      row.push_back(line[key].as_text());
    }
    rows.push_back(std::move(row));
  }
  return rows;
}

std::vector<Row> jlcpcb_rows(const Json& lines) {
  std::vector<Row> rows{{"Comment", "Designator", "Footprint", "LCSC Part #"}};
  for (const Json& line : lines.items()) {
    // Stricter than general_rows: a line without a purchase mark is left out as well.
    if (!line["purchase"].is_true()) continue;
    rows.push_back(
        {line["value"].as_text(), designators_text(line), line["footprint"].as_text(), line["lcsc"].as_text()});
  }
  return rows;
}

/// From 0 up to, but not including, 360.
std::string rotation_text(double degrees) {
  // Rounding can reach a full turn again: 359.9996 becomes 360, which the next line turns into 0.
  // The same test keeps a negative zero out of the text.
  const double rounded = round_to(within_turn(degrees), 3);
  return plain_number_text(rounded == 0 || rounded == 360 ? 0 : rounded);
}

std::vector<Row> placement_rows(const std::vector<BomRecord>& records) {
  // The placement is tested first because the loop dereferences it for each record that passes.
  const auto is_placed = [](const BomRecord& record) { return record.placement && record.placed(); };
  std::vector<Row> rows{{"Designator", "Mid X", "Mid Y", "Layer", "Rotation"}};
  for (const BomRecord* record : records_where(records, is_placed)) {
    const BoardPlacement& place = *record->placement;
    rows.push_back({record->designator, fixed_text(place.at.x, 4) + "mm", fixed_text(place.at.y, 4) + "mm",
                    place.bottom ? "Bottom" : "Top", rotation_text(place.rotation)});
  }
  return rows;
}

/// `number` is the line's member with the distributor's own part number.
std::vector<Row> distributor_rows(const Json& lines, const char* number, const char* title, std::size_t boards) {
  std::vector<Row> rows{{title, "Manufacturer Part Number", "Manufacturer", "Quantity", "Customer Reference"}};
  for (const Json& line : lines.items()) {
    const std::string &ordered_as = line[number].as_text(), &mpn = line["mpn"].as_text();
    // Either number is enough to order by, so a line with only the manufacturer's part number
    // stays, with an empty first cell.
    if (!line["purchase"].is_true() || (ordered_as.empty() && mpn.empty())) continue;
    // The line's quantity is for one board: 3 parts on 5 boards make 15. A board count of 0 is
    // taken as 1. The general list shows the quantity without this factor.
    const std::size_t quantity = static_cast<std::size_t>(line["quantity"].as_int()) * std::max<std::size_t>(boards, 1);
    rows.push_back({ordered_as, mpn, line["manufacturer"].as_text(), std::to_string(quantity), designators_text(line)});
  }
  return rows;
}

}  // namespace

Json order_files(const Json& lines, const std::vector<BomRecord>& records, std::size_t boards) {
  const auto file = [](const char* name, const std::vector<Row>& rows) {
    return Json::object({{"name", name}, {"text", csv_text(rows)}});
  };
  return Json::array({file("bom.csv", general_rows(lines)), file("bom-jlcpcb.csv", jlcpcb_rows(lines)),
                      file("cpl-jlcpcb.csv", placement_rows(records)),
                      file("bom-mouser.csv", distributor_rows(lines, "mouser", "Mouser Part Number", boards)),
                      file("bom-digikey.csv", distributor_rows(lines, "digikey", "Digi-Key Part Number", boards))});
}

}  // namespace eda
