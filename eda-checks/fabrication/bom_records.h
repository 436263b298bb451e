// The schematic's parts as a bill of materials needs them: one record for each
// designator, with its attributes and its place on the board.
#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"
#include "core/base/order_rules.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/geometry.h"

namespace eda {

/// One text for all parts that look alike: those with one value and footprint, and without a value also with the same
/// letters in their designators.
std::string part_kind(std::string_view designator, std::string_view value, std::string_view footprint);

/// By its name, a test point or a solder jumper: copper of the board, unless a part is named for it.
bool is_bare_copper(std::string_view designator);

/// Names of one attribute in different libraries, the preferred ones first. Only letters and digits count, in any case:
/// "Mfr Part #" is MFR_PART as well. Behind those of an order number count all other names that libraries have for it.
using AttributeNames = std::span<const std::string_view>;

/// What a part is ordered by, as a line of the bill calls it. It stands for the names of its attributes.
struct OrderNumber {
  const char* member;

  operator AttributeNames() const { return names_on_bill(member); }
};
inline constexpr OrderNumber kMpnNames{"mpn"}, kManufacturerNames{"manufacturer"}, kMouserNames{"mouser"},
    kDigikeyNames{"digikey"}, kLcscNames{"lcsc"};
inline constexpr std::array kOrderNumbers{kMpnNames, kManufacturerNames, kMouserNames, kDigikeyNames, kLcscNames};
/// Those that stand for a product by themselves.
inline constexpr std::array kPartNumbers{kMpnNames, kLcscNames, kMouserNames, kDigikeyNames};
inline constexpr std::string_view kValueNames[] = {"Value"};
inline constexpr std::string_view kDescriptionNames[] = {"Description", "Desc"};
inline constexpr std::string_view kPackageNames[] = {"Package", "Case/Package"};

using Attributes = std::vector<std::pair<std::string, std::string>>;
/// The first usable value under these names, "" for none. Links are nothing to order by, nor are formulas, which begin
/// with "=", nor words such as TBD.
std::string first_value(const Attributes& attributes, AttributeNames names);

struct BoardPlacement {
  Point at;
  double rotation;
  bool bottom;
};

struct BomRecord {
  std::string designator;  // as the sheet writes it
  std::string comment, description, lib_ref, footprint;
  std::string product;  // which entry of a library it is; "" where only the board is known
  Json told{};          // the schematic's row, without its pins and as the variant has it
  Attributes params;
  Attributes board_params;  // the board's own copy of them
  Attributes board_marks;   // by which it leaves the part out, or a panel does, and the schematic doesn't
  std::optional<BoardPlacement> placement;
  bool excluded = false;                  // no part of the bill: a frame, a logo, a test point's copper
  bool unlisted = false;                  // marked as kept off the bill
  bool dnp = false;                       // not fitted
  bool by_hand = false;                   // soldered so, and not by the machine
  std::optional<std::string> in_variant;  // what an assembly variant says that it is
  bool alternate = false;                 // and that this is another part
  bool board_only = false;                // on no sheet
  bool soldered = true;                   // false for copper of the board itself, by its footprint or its place
  Ring pads;                              // the pads' places on the board

  bool fitted() const { return !dnp && !excluded && !unlisted; }
  bool is_missing_on_board() const { return !placement && !excluded; }
  /// What the part is called: its value, as on the board.
  std::string value() const;
  /// With the ratings that its attributes have, such as TOLERANCE: what somebody needs to know who buys it.
  std::string rated_value() const;
  /// As the schematic has it, without the library.
  std::string product_name() const;
  std::string param(AttributeNames names) const { return first_value(params, names); }
  /// Whether one part fits the footprints of both, which may come from two libraries. True where too little is known.
  bool shares_land_with(const BomRecord& other) const;
  /// Makes it the part that an assembly variant has in its place, if that names one: as `part`, `product` or `value`,
  /// or as an object of `fields`. `attributes` are those that a library has for it.
  void replace_by(const Json& other);
  /// Copper of the board itself, such as a test pad, a solder jumper, a fiducial or a castellated edge, for which no
  /// part is named.
  bool is_copper_of_board() const;
  /// That, or marked as nothing to buy.
  bool not_purchased() const;
  /// The attributes that may mean that this part isn't to be placed, though nothing says so for certain.
  Attributes unclear_marks() const;

  // Every list of parts goes by these two.
  bool bought() const { return fitted() && !not_purchased(); }
  /// By the machine, if it is on the board.
  bool placed() const { return bought() && !by_hand; }
};

struct BomRecords {
  std::vector<BomRecord> records;       // in byte order of their upper-case designators
  std::vector<std::string> board_only;  // the board's refs that no sheet has, in designator order
  bool has_board = false;
  Json variant{};  // the name of the one that they are in
};

/// A part may have several rows. The first one that says whether it is fitted, listed or placed counts: the schematic's
/// come before the board's (`boardOnly`). `board` may be null. Parts without a number yet (R?) are left out.
BomRecords bom_records(const Json::Array& sheet_parts, const Json& board);
/// Leaves out what the assembly variant doesn't fit, and puts in what it replaces.
void apply_variant(const Json& variant, BomRecords& parts);
/// A panel has its board's parts, once for each copy. `alone` are those that it has by itself: what was marked there
/// since it was made is left out, unless the board says otherwise.
BomRecords parts_of_copies(const BomRecords& of_board, const BomRecords& alone, const Json& panel);
/// The answer of "bom".
Json bill_of_materials(const BomRecords& parts, std::size_t boards);
/// Writes into the components of a board model which of them are not `bought` or not `placed`, which are not `fitted`,
/// since they are left out or soldered by hand, and the `fittedValue` of what an assembly variant has in a part's
/// place.
void mark_components(const std::vector<BomRecord>& records, Json& board);

/// Those that `is_meant` picks, in designator order.
template <typename IsMeant>
std::vector<const BomRecord*> records_where(const std::vector<BomRecord>& records, IsMeant is_meant) {
  std::vector<const BomRecord*> found;
  for (const BomRecord& record : records)
    if (std::invoke(is_meant, record)) found.push_back(&record);
  std::ranges::stable_sort(found, designator_less, &BomRecord::designator);
  return found;
}
template <typename IsMeant>
std::vector<std::string> designators_where(const std::vector<BomRecord>& records, IsMeant is_meant) {
  std::vector<std::string> designators;
  for (const BomRecord* record : records_where(records, is_meant)) designators.push_back(record->designator);
  return designators;
}

/// A member of any type as text: a text itself, "" for null, else its JSON.
std::string member_text(const Json& value);

}  // namespace eda
