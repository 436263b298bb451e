// bom: the bill of materials, what an order still needs, and the files to order with.

#include <array>
#include <map>
#include <set>

#include "core/base/text.h"
#include "eda-checks/base/records.h"
#include "eda-checks/checks.h"
#include "eda-checks/fabrication/bom_records.h"
#include "eda-checks/fabrication/order_files.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "One line per manufacturer part number. Write files[] (bom.csv, bom-jlcpcb.csv + cpl-jlcpcb.csv for JLCPCB "
    "assembly, "
    "bom-mouser.csv and bom-digikey.csv for those sites' BOM tools). checks: parts with no MPN or distributor number "
    "(find "
    "them with zurn-parts-search and write them back with sheet_params), lines that mix values for one part number "
    "(checks.inconsistent), JLCPCB lines with no LCSC number, and parts on the sheets but not the board or the other "
    "way "
    "round.";

/// The numbers that a part is ordered by, under their names in a line.
struct OrderNumber {
  const char* member;
  AttributeNames names;
};
const std::array<OrderNumber, 5> kOrderNumbers{{{"mpn", kMpnNames},
                                                {"manufacturer", kManufacturerNames},
                                                {"mouser", kMouserNames},
                                                {"digikey", kDigikeyNames},
                                                {"lcsc", kLcscNames}}};

std::string record_value(const BomRecord& record) {
  const std::string value = record.param(kValueNames);
  return value.empty() ? record.comment : value;
}

// ---- the assembly variant

/// Marks what the variant leaves out, and tells what it replaces.
Json apply_variant(const Json& variant, std::vector<BomRecord>& records) {
  std::set<std::string> not_fitted;
  for (const Json& designator : variant["notFitted"].items()) not_fitted.insert(ascii_upper(member_text(designator)));

  std::map<std::string, std::string> parts;  // by upper-case designator
  for (const Json& alternate : variant["alternates"].items()) {
    const Json& part = alternate["part"].is_null() ? alternate["fields"] : alternate["part"];
    parts[ascii_upper(member_text(alternate["designator"]))] = member_text(part);
  }
  for (const auto& [designator, part] : variant["alternates"].members()) {
    parts[ascii_upper(designator)] = member_text(part);
  }

  Json alternates = Json::array();
  for (BomRecord& record : records) {
    const std::string key = ascii_upper(record.designator);
    if (not_fitted.contains(key)) record.dnp = true;
    if (const auto part = parts.find(key); part != parts.end()) {
      alternates.push_back(Json::object({{"designator", record.designator}, {"alternatePart", part->second}}));
    }
  }
  return alternates;
}

// ---- lines

/// Records that are ordered as one: by part number and manufacturer, or, without a
/// part number, by value and footprint.
using Group = std::vector<const BomRecord*>;

std::string group_key(const BomRecord& record) {
  const std::string mpn = record.param(kMpnNames);
  if (!mpn.empty()) return ascii_upper(mpn) + "|" + ascii_upper(record.param(kManufacturerNames));
  return "~" + ascii_upper(record_value(record)) + "|" + ascii_upper(record.footprint);
}

std::vector<Group> group_records(const std::vector<BomRecord>& records) {
  std::map<std::string, Group> groups;
  for (const BomRecord& record : records) {
    if (record.fitted()) groups[group_key(record)].push_back(&record);
  }
  std::vector<Group> sorted;
  for (auto& [key, group] : groups) {
    std::stable_sort(group.begin(), group.end(), [](const BomRecord* a, const BomRecord* b) {
      return designator_less(a->designator, b->designator);
    });
    sorted.push_back(std::move(group));
  }
  return sorted;
}

/// The different texts that a group's records have, "" left out.
template <typename Text>
std::vector<std::string> distinct_texts(const Group& group, Text text) {
  std::set<std::string> texts;
  for (const BomRecord* record : group) texts.insert(text(*record));
  texts.erase("");
  return {texts.begin(), texts.end()};
}

Json designators_json(const Group& group) {
  Json designators = Json::array();
  for (const BomRecord* record : group) designators.push_back(record->designator);
  return designators;
}

/// Adds to `inconsistent` where the records of a line disagree.
Json bom_line(const Group& group, Json& inconsistent) {
  const BomRecord& first = *group.front();
  const Json designators = designators_json(group);
  Json line = Json::object({{"quantity", group.size()}, {"designators", designators}});
  const auto agreed = [&](const char* member, const std::vector<std::string>& values) {
    if (values.size() > 1) {
      inconsistent.push_back(Json::object({{"field", member}, {"designators", designators}, {"values", values}}));
    }
    return values.empty() ? std::string() : values.front();
  };
  for (const OrderNumber& number : kOrderNumbers) {
    const auto values = distinct_texts(group, [&](const BomRecord& record) { return record.param(number.names); });
    line.set(number.member, agreed(number.member, values));
  }
  line.set("value", record_value(first));
  line.set("comment", first.comment);
  line.set("description", first.description.empty() ? first.param(kDescriptionNames) : first.description);
  line.set("sourceLibrary", first.source_library);
  line.set("managed", first.managed);
  const auto footprints = distinct_texts(group, [](const BomRecord& record) { return record.footprint; });
  line.set("footprint", agreed("footprint", footprints));
  line.set("package", first.param(kPackageNames));
  line.set("libReference", first.lib_ref);
  line.set("purchase", !first.not_purchased());
  return line;
}

struct BomLines {
  Json lines = Json::array();         // by their first designators
  Json inconsistent = Json::array();  // by part number
};

BomLines bom_lines(const std::vector<BomRecord>& records) {
  BomLines result;
  for (const Group& group : group_records(records)) result.lines.push_back(bom_line(group, result.inconsistent));
  Json::Array& lines = result.lines.mutable_items();
  std::stable_sort(lines.begin(), lines.end(), [](const Json& a, const Json& b) {
    return designator_less(a["designators"][0].as_text(), b["designators"][0].as_text());
  });
  return result;
}

// ---- checks

Json lines_without_lcsc(const Json& lines) {
  Json without = Json::array();
  for (const Json& line : lines.items()) {
    if (!line["purchase"].is_true() || !line["lcsc"].as_text().empty()) continue;
    without.push_back(
        Json::object({{"designators", line["designators"]}, {"mpn", line["mpn"]}, {"value", line["value"]}}));
  }
  return without;
}

Json order_checks(const BomRecords& parts, const BomLines& bill, bool has_board) {
  const std::vector<BomRecord>& records = parts.records;
  const auto missing = [&](AttributeNames names) {
    return designators_where(
        records, [&](const BomRecord& record) { return record.orderable() && record.param(names).empty(); });
  };
  const Json without_lcsc = lines_without_lcsc(bill.lines);
  return Json::object(
      {{"missingMpn", missing(kMpnNames)},
       {"missingManufacturer", missing(kManufacturerNames)},
       {"missingPartNumbers",
        Json::object(
            {{"mouser", missing(kMouserNames)}, {"digikey", missing(kDigikeyNames)}, {"lcsc", missing(kLcscNames)}})},
       {"inconsistent", bill.inconsistent},
       {"dnp", designators_where(records, [](const BomRecord& record) { return record.dnp; })},
       {"excludedKinds",
        designators_where(records, [](const BomRecord& record) { return record.excluded && !record.dnp; })},
       {"notPurchased",
        designators_where(records, [](const BomRecord& record) { return record.fitted() && record.not_purchased(); })},
       {"jlcpcb", Json::object({{"ready", without_lcsc.empty()}, {"linesWithoutLcsc", without_lcsc}})},
       {"sheetNotOnBoard",
        designators_where(records, [&](const BomRecord& record) { return has_board && record.is_missing_on_board(); })},
       {"boardNotOnSheet", parts.board_only}});
}

}  // namespace

Json engine_bom(const CheckInput& input) {
  const Json::Array* sheet_parts = engine_sheet_parts(input);
  if (!sheet_parts) {
    return engine_fail("bad_args", "pass the sheets' parts (every sheet, with their parameters) as sheetParts");
  }
  const Json &board = engine_companion(input, "board"), &variant = input.args()["variant"];
  BomRecords parts = bom_records(*sheet_parts, board);
  const Json alternates = apply_variant(variant, parts.records);
  const BomLines bill = bom_lines(parts.records);
  const std::size_t boards = arg_count(input.args(), "boards", 1);
  return Json::object({{"success", true},
                       {"variant", variant["name"]},
                       {"lines", bill.lines},
                       {"lineCount", bill.lines.size()},
                       {"fittedParts", std::count_if(parts.records.begin(), parts.records.end(),
                                                     [](const BomRecord& record) { return record.fitted(); })},
                       {"checks", order_checks(parts, bill, !board.is_null())},
                       {"alternates", alternates},
                       {"boards", boards},
                       {"files", order_files(bill.lines, parts.records, boards)},
                       {"_hint", kHint}});
}

}  // namespace eda
