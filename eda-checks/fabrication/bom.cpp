// bom: the bill of materials, what an order still needs, and the files to order with.

#include <re2/re2.h>

#include <array>
#include <functional>
#include <map>
#include <optional>
#include <set>

#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "core/base/value_words.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/part_values.h"
#include "eda-checks/base/records.h"
#include "eda-checks/checks.h"
#include "eda-checks/fabrication/bom_records.h"
#include "eda-checks/fabrication/order_files.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "One line per manufacturer part number. Write files[] (bom.csv, bom-jlcpcb.csv + cpl-jlcpcb.csv for JLCPCB "
    "assembly, bom-mouser.csv and bom-digikey.csv for those sites' BOM tools). checks: parts with no MPN or "
    "distributor number (find them with zurn-parts-search and write them back with sheet_params), lines that mix "
    "values for one part number (checks.inconsistent), JLCPCB lines with no LCSC number, and parts on the sheets but "
    "not the board or the other way round. checks.numbersDiffer has parts with another number on the board than in the "
    "schematic, checks.unclearMarks attributes that may mean that a part isn't to be fitted, "
    "checks.marksOfBoardAlone those by which only the board leaves a part out, and not the schematic, "
    "checks.withoutPaste parts to buy whose footprint has no paste on any pad, checks.staleNumbers parts whose number "
    "seems to be that of another type than their value names, or was given for another value or "
    "footprint.";

constexpr const char* kAlternatesHint =
    " Parts that a line lists as alternates have another value in this variant, and sheet_params would number their "
    "own: what these are ordered by can only be written into the files.";

// ---- lines

using Group = std::vector<const BomRecord*>;

constexpr std::array kShopNumbers{kLcscNames, kMouserNames, kDigikeyNames};

using ShopNumbers = std::array<std::string, kShopNumbers.size()>;

ShopNumbers shop_numbers(const BomRecord& record) {
  ShopNumbers numbers;
  std::ranges::transform(kShopNumbers, numbers.begin(), [&](AttributeNames names) { return record.param(names); });
  return numbers;
}

/// Adds what is missing. False when a shop has two.
bool add_numbers(const ShopNumbers& more, ShopNumbers& numbers) {
  bool is_one_of_each = true;
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    if (numbers[i].empty()) numbers[i] = more[i];
    is_one_of_each &= more[i].empty() || ascii_iequals(more[i], numbers[i]);
  }
  return is_one_of_each;
}

bool share_number(const ShopNumbers& one, const ShopNumbers& other) {
  return !std::ranges::equal(one, other, [](const std::string& a, const std::string& b) {
    return a.empty() || b.empty() || !ascii_iequals(a, b);
  });
}

std::string value_and_footprint(const BomRecord& record) {
  return part_kind(record.designator, record.rated_value(), record.footprint);
}

/// Bills call the value COMMENT. As an attribute that says something else, it is what the part's numbers may be for.
/// A test pad is another product than the pin that is bought for its neighbour.
std::string product_of(const BomRecord& record) {
  static constexpr std::string_view kCommentNames[] = {"Comment"};
  const std::string comment = record.param(kCommentNames);
  return fill("{}|{}|{}|{}", {record.product, value_and_footprint(record),
                              says_new(comment, record.value()) ? comment : "", record.bought() ? "bought" : ""});
}

/// Whether only the library says which type is bought by its numbers. A value that the library gives is its own.
bool is_bought_as_in_library(const BomRecord& record) {
  return record.param(kMpnNames).empty() && shop_numbers(record) != ShopNumbers() && !record.alternate &&
         !ascii_iequals(record.param(kValueNames), record.value());
}

/// What a part is, and what its numbers are for: {"value", "5V", "mpn", "AMS1117-3.3"}.
using StaleNumber = std::array<std::string, 4>;

/// Of a part whose value names another type than the maker's number does, or where only a shop's is there, than the
/// library does; or that is another product, or on another footprint, than its numbers are for. Who changes a part in
/// Fusion itself leaves the old number behind.
std::optional<StaleNumber> stale_number(const BomRecord& record) {
  const std::string value = record.value(), mpn = record.param(kMpnNames);
  if (types_differ({value, mpn})) return StaleNumber{"value", value, "mpn", mpn};
  if (is_bought_as_in_library(record) && types_differ({value, record.lib_ref}))
    return StaleNumber{"value", value, "libReference", record.lib_ref};
  if (record.alternate) return std::nullopt;
  if (const std::string& bought = record.told["numbersFor"].as_text(); !bought.empty())
    return StaleNumber{"value", value, "libraryValue", bought};
  const Json& given_for = record.told["numbersGivenFor"];
  if (const std::string& given = given_for["value"].as_text(); !given.empty())
    return StaleNumber{"value", value, "givenFor", given};
  const BomRecord given{.footprint = given_for["footprint"].as_text(), .pads = json_point_list(given_for["pads"])};
  if (given.footprint.empty() || record.shares_land_with(given)) return std::nullopt;
  return StaleNumber{"footprint", record.footprint, "givenFor", given.footprint};
}

/// Resistors, capacitors and coils are called by their amounts. One without any may be any part, whose number is wrong
/// for the others: what is written back to their line would make it one of them.
bool lacks_amount(const BomRecord& record) {
  return is_one_of(designator_prefix(record.designator), {"R", "C", "L"}) && !value_amount(record.value());
}

/// By `product_of`. A part without a number is bought by that of its product, but not where there are several: 10uF may
/// be bought for 6.3 V and for 25 V. Nor where one may be for another product.
std::map<std::string, ShopNumbers> numbers_to_lend(const Group& records) {
  std::map<std::string, ShopNumbers> numbers;
  std::set<std::string> without;
  for (const BomRecord* record : records) {
    const std::string product = product_of(*record);
    if (record->product.empty() || lacks_amount(*record) || stale_number(*record) ||
        !add_numbers(shop_numbers(*record), numbers[product]))
      without.insert(product);
  }
  for (const std::string& product : without) numbers.erase(product);
  return numbers;
}

/// Records that are ordered as one.
struct Line {
  std::string kind;
  Group records{};
  ShopNumbers numbers{};

  /// Whether it is ordered by the same maker's or shop's number, or waits for one together with equals. What isn't
  /// bought never shares a line with what is.
  bool takes(const BomRecord& record, const ShopNumbers& its_numbers) const {
    const BomRecord& first = *records.front();
    ShopNumbers joined = numbers;
    if (first.bought() != record.bought() || !add_numbers(its_numbers, joined) ||
        amounts_differ({first.value(), record.value()}) || lacks_amount(first) != lacks_amount(record) ||
        !first.shares_land_with(record))
      return false;
    if (!record.param(kMpnNames).empty()) return true;
    const bool is_proven = share_number(numbers, its_numbers);
    if (value_and_footprint(first) != value_and_footprint(record)) return is_proven;  // 0.1uF and 100nF
    const auto is_another = [&](const BomRecord* one) {
      return !one->product.empty() && !record.product.empty() && one->product != record.product;
    };
    return is_proven || (joined == ShopNumbers() && std::ranges::none_of(records, is_another));
  }
};

std::string part_number(const BomRecord& record) {
  return ascii_upper(fill("{}|{}", {record.param(kMpnNames), record.param(kManufacturerNames)}));
}

/// What the parts of one line have in common: part number and maker, else what the value says, and the footprint.
std::string line_kind(const BomRecord& record) {
  if (!record.param(kMpnNames).empty()) return part_number(record);
  std::string said;
  for (const ValueWord& word : value_words(record.value())) said += fill("{}{} ", {word.text, word.rating});
  return part_kind(record.designator, said, record.footprint);
}

Group fitted_records(const std::vector<BomRecord>& records) { return records_where(records, &BomRecord::fitted); }

/// In the order of their first designators.
std::vector<Line> lines_of(const Group& records) {
  const std::map<std::string, ShopNumbers> lent = numbers_to_lend(records);
  std::vector<Line> lines;
  for (const BomRecord* record : records) {
    const auto product = lent.find(product_of(*record));
    const bool is_lent = product != lent.end() && record->param(kMpnNames).empty();
    const ShopNumbers numbers = is_lent ? product->second : shop_numbers(*record);
    const std::string kind = line_kind(*record);
    auto line =
        std::ranges::find_if(lines, [&](const Line& one) { return one.kind == kind && one.takes(*record, numbers); });
    if (line == lines.end()) line = lines.insert(line, Line{kind});
    line->records.push_back(record);
    add_numbers(numbers, line->numbers);
  }
  return lines;
}

/// The different texts that a group's records have, "" left out.
template <typename Text>
std::vector<std::string> distinct_texts(const Group& group, Text text) {
  std::set<std::string> texts;
  for (const BomRecord* record : group) texts.insert(std::invoke(text, *record));
  texts.erase("");
  return {texts.begin(), texts.end()};
}

Json designators_json(const Group& group) {
  Json designators = Json::array();
  for (const BomRecord* record : group) designators.push_back(record->designator);
  return designators;
}

Json bom_line(const Group& group) {
  const BomRecord& first = *group.front();
  Json line = Json::object({{"quantity", group.size()}, {"designators", designators_json(group)}});
  const auto any_text = [&](auto text) {
    const std::vector<std::string> texts = distinct_texts(group, text);
    return texts.empty() ? std::string() : texts.front();
  };
  for (const OrderNumber& number : kOrderNumbers)
    line.set(number.member, any_text([&](const BomRecord& record) { return record.param(number); }));
  line.set("value", first.value());
  line.set("comment", first.comment);
  line.set("description", first.description.empty() ? first.param(kDescriptionNames) : first.description);
  line.set("sourceLibrary", member_text(first.told["sourceLibrary"]));
  line.set("managed", !member_text(first.told["itemGuid"]).empty());
  line.set("footprint", any_text(&BomRecord::footprint));
  line.set("package", first.param(kPackageNames));
  line.set("libReference", first.lib_ref);
  line.set("purchase", !first.not_purchased());
  Group alternates = group;  // have another value on the sheet, which their numbers there are for
  std::erase_if(alternates, std::not_fn(&BomRecord::alternate));
  if (!alternates.empty()) line.set("alternates", designators_json(alternates));
  return line;
}

// ---- checks

bool holds_all(const Group& group, const Group& others) {
  return std::ranges::all_of(others,
                             [&](const BomRecord* one) { return std::ranges::find(group, one) != group.end(); });
}

/// The parts that are ordered by one number, be it the maker's or a shop's: a shop sends one product for its number,
/// whatever else its parts say. A group that is a part of another one is left out.
std::vector<Group> ordered_as_one(const std::vector<BomRecord>& records) {
  std::map<std::string, Group> by_number;
  for (const BomRecord* record : fitted_records(records))
    for (const AttributeNames names : kPartNumbers)
      if (const std::string number = record->param(names); !number.empty())
        by_number[ascii_upper(number)].push_back(record);
  std::vector<Group> groups;
  for (auto& [number, group] : by_number) {
    const auto holds_group = [&](const Group& other) { return holds_all(other, group); };
    if (group.size() < 2 || std::ranges::any_of(groups, holds_group)) continue;
    std::erase_if(groups, [&](const Group& other) { return holds_all(group, other); });
    groups.push_back(std::move(group));
  }
  return groups;
}

bool says_thermistor(std::string_view text) {
  static const RE2 thermistor("(?i)(?:^|[^A-Z])NTC|THERMISTOR");
  return RE2::PartialMatch(text, thermistor);
}

/// "R" for a resistor, "TH" for a thermistor, "U" for chips, transistors and diodes, which some people call alike; ""
/// for what has no letters of its own.
std::string kind_of(const BomRecord& record) {
  static const RE2 led("(?i)(?:^|[^A-Z])LED");
  const std::string prefix = designator_prefix(record.designator), product = record.product_name();
  if (is_one_of(prefix, {"U", "IC", "Q", "D", "LED"}) || (prefix == "L" && RE2::PartialMatch(product, led))) return "U";
  if (is_one_of(prefix, {"TH", "NTC", "RT"}))
    return value_amount(record.value()) ? "TH" : "";  // a sensor's chip may be called so, too
  if (prefix == "R" && says_thermistor(product)) return "TH";
  return is_one_of(prefix, {"R", "C", "L"}) ? prefix : "";
}

std::set<std::string> kinds_in(const Group& group) {
  std::set<std::string> kinds;
  for (const BomRecord* record : group) kinds.insert(kind_of(*record));
  kinds.erase("");
  // A thermistor may be called R1, too: only its component makes it certain.
  if (distinct_texts(group, &BomRecord::product_name).size() < 2) kinds.erase("TH");
  return kinds;
}

/// Whether their names speak of different products, as of a red LED and a blue one, or of 10k and "10k NTC": 3.3V may
/// be the AP2112-3.3.
bool names_differ(const std::vector<std::string>& values) {
  return std::ranges::any_of(values, [&](const std::string& value) {
    return !values_meet(value, values.front()) || says_thermistor(value) != says_thermistor(values.front());
  });
}

/// How much it says that parts of one number have different texts in a field.
enum class Doubt { none, some, certain };

/// What parts of one value may be known apart by: a thermistor and a resistor of 10k, or two transistors of 40V.
Doubt doubt_of_products(const Group& group) {
  const auto said = [](const BomRecord& record) { return fill("{} {}", {record.value(), record.product_name()}); };
  if (kinds_in(group).size() > 1) return Doubt::certain;
  return types_differ(distinct_texts(group, said)) ? Doubt::some : Doubt::none;
}

Doubt doubt_of_values(const Group& group, const std::vector<std::string>& values) {
  const std::set<std::string> kinds = kinds_in(group);
  if (kinds.size() > 1 || amounts_differ(values) || (kinds.contains("U") && types_differ(values)))
    return Doubt::certain;
  return names_differ(values) ? Doubt::some : Doubt::none;
}

/// Where parts of one number disagree: one of them is likely to be ordered wrongly. With `wrongPart` it is certain, as
/// for coils of 10uH and 15nH, a resistor and a chip, or for a part on pads of two sizes. `doubtful` is what only their
/// names say. Of parts on several lines of the bill, nothing but these two is told.
Json inconsistencies(const std::vector<BomRecord>& records) {
  Json found = Json::array();
  for (const Group& group : ordered_as_one(records)) {
    const bool one_line = distinct_texts(group, part_number).size() < 2;
    const auto tell = [&](const char* field, const std::vector<std::string>& texts, Doubt doubt) {
      if (texts.size() < 2 || (doubt == Doubt::none && !one_line)) return;
      Json& one = found.mutable_items().emplace_back(
          Json::object({{"field", field}, {"designators", designators_json(group)}, {"values", texts}}));
      if (doubt == Doubt::certain) one.set("wrongPart", true);
      if (doubt == Doubt::some) one.set("doubtful", true);
    };
    for (const OrderNumber& number : kOrderNumbers) {
      const auto text = [&](const BomRecord& record) { return record.param(number); };
      tell(number.member, distinct_texts(group, text), Doubt::none);
    }
    const auto fits = [&](const BomRecord* record) { return record->shares_land_with(*group.front()); };
    tell("footprint", distinct_texts(group, &BomRecord::footprint),
         std::ranges::all_of(group, fits) ? Doubt::none : Doubt::certain);
    const std::vector<std::string> values = distinct_texts(group, &BomRecord::value);
    tell("value", values, doubt_of_values(group, values));
    if (values.size() > 1) continue;
    if (const auto rated = distinct_texts(group, &BomRecord::rated_value); names_differ(rated))
      tell("value", rated, doubt_of_values(group, rated));
    if (const Doubt doubt = doubt_of_products(group); doubt != Doubt::none)
      tell("product", distinct_texts(group, &BomRecord::product_name), doubt);
  }
  return found;
}

Json stale_numbers(const std::vector<BomRecord>& records) {
  std::map<StaleNumber, Group> by_kind;
  for (const BomRecord* record : fitted_records(records))
    if (const auto stale = stale_number(*record)) by_kind[*stale].push_back(record);
  Json found = Json::array();
  for (const auto& [stale, group] : by_kind)
    found.push_back(
        Json::object({{"designators", designators_json(group)}, {stale[0], stale[1]}, {stale[2], stale[3]}}));
  return found;
}

/// Parts that the board orders by another number than the schematic: nobody can tell which of them is meant.
Json disputed_numbers(const std::vector<BomRecord>& records) {
  Json found = Json::array();
  for (const BomRecord* record : fitted_records(records)) {
    if (record->alternate) continue;  // the board has those of the part on the sheet
    for (const OrderNumber& number : kOrderNumbers) {
      if (number.member == std::string_view("manufacturer")) continue;  // one may have many names
      const std::string sheets = record->param(number), boards = first_value(record->board_params, number);
      if (sheets.empty() || boards.empty() || ascii_iequals(sheets, boards)) continue;
      found.push_back(Json::object(
          {{"ref", record->designator}, {"number", number.member}, {"schematic", sheets}, {"board", boards}}));
    }
  }
  return found;
}

/// Marks that leave parts out, or seem to.
template <typename Marks>
Json doubtful_marks(const std::vector<BomRecord>& records, Marks marks) {
  std::map<Attributes::value_type, Group> by_mark;
  for (const BomRecord& record : records)
    for (const auto& mark : std::invoke(marks, record)) by_mark[mark].push_back(&record);
  Json found = Json::array();
  for (const auto& [mark, group] : by_mark)
    found.push_back(Json::object(
        {{"designators", designators_json(group)}, {"attribute", mark.first}, {"text", trim(mark.second)}}));
  return found;
}

Json lines_without_lcsc(const Json& lines) {
  Json without = Json::array();
  for (const Json& line : lines.items()) {
    if (!line["purchase"].is_true() || !line["lcsc"].as_text().empty()) continue;
    Json& row = without.mutable_items().emplace_back(
        Json::object({{"designators", line["designators"]}, {"mpn", line["mpn"]}, {"value", line["value"]}}));
    copy_known(line, {"alternates"}, row);
  }
  return without;
}

Json order_checks(const BomRecords& parts, const Json& lines) {
  using Part = const BomRecord&;
  const std::vector<BomRecord>& records = parts.records;
  const auto those = [&](auto are_meant) { return designators_where(records, are_meant); };
  const auto missing = [&](AttributeNames names) {
    return those([&](Part part) { return part.bought() && part.param(names).empty(); });
  };
  const Json without_lcsc = lines_without_lcsc(lines);
  return Json::object(
      {{"missingMpn", missing(kMpnNames)},
       {"missingManufacturer", missing(kManufacturerNames)},
       {"missingPartNumbers",
        Json::object(
            {{"mouser", missing(kMouserNames)}, {"digikey", missing(kDigikeyNames)}, {"lcsc", missing(kLcscNames)}})},
       {"inconsistent", inconsistencies(records)},
       {"staleNumbers", stale_numbers(records)},
       {"numbersDiffer", disputed_numbers(records)},
       {"unclearMarks", doubtful_marks(records, &BomRecord::unclear_marks)},
       {"marksOfBoardAlone", doubtful_marks(records, &BomRecord::board_marks)},
       {"withoutPaste", those([](Part part) { return part.placed() && !part.soldered && part.pads.size() > 1; })},
       {"dnp", those(&BomRecord::dnp)},
       {"byHand", those([](Part part) { return part.bought() && part.by_hand; })},
       {"excludedKinds", those([](Part part) { return !part.fitted() && !part.dnp; })},
       {"notPurchased", those([](Part part) { return part.fitted() && part.not_purchased(); })},
       {"bareCopper", those([](Part part) { return part.fitted() && part.is_copper_of_board(); })},
       {"jlcpcb", Json::object({{"ready", without_lcsc.empty()}, {"linesWithoutLcsc", without_lcsc}})},
       {"sheetNotOnBoard", those([&](Part part) { return parts.has_board && part.is_missing_on_board(); })},
       {"boardNotOnSheet", parts.board_only}});
}

}  // namespace

Json bill_of_materials(const BomRecords& parts, std::size_t boards) {
  Json lines = Json::array();
  for (const Line& line : lines_of(fitted_records(parts.records))) lines.push_back(bom_line(line.records));
  const bool has_alternates = std::ranges::any_of(parts.records, &BomRecord::alternate);
  Json in_variant = Json::array();
  for (const BomRecord& record : parts.records)
    if (record.in_variant)
      in_variant.push_back(Json::object({{"designator", record.designator}, {"alternatePart", *record.in_variant}}));
  return Json::object({{"success", true},
                       {"variant", parts.variant},
                       {"lines", lines},
                       {"lineCount", lines.size()},
                       {"fittedParts", std::ranges::count_if(parts.records, &BomRecord::fitted)},
                       {"checks", order_checks(parts, lines)},
                       {"alternates", in_variant},
                       {"boards", boards},
                       {"files", order_files(lines, parts.records, boards)},
                       {"_hint", std::string(kHint) + (has_alternates ? kAlternatesHint : "")}});
}

Json engine_bom(const CheckInput& input) {
  const Json::Array* sheet_parts = engine_sheet_parts(input);
  if (!sheet_parts) {
    return engine_fail("bad_args", "pass the sheets' parts (every sheet, with their parameters) as sheetParts");
  }
  BomRecords parts = bom_records(*sheet_parts, engine_companion(input, "board"));
  apply_variant(object_arg(input.args(), "variant"), parts);
  return bill_of_materials(parts, static_cast<std::size_t>(count_arg(input.args(), "boards", 1)));
}

}  // namespace eda
