// estimate_cost: the numbers that a fab's quote needs, and rough prices from the fab's
// published rates. The engine has no rates of its own.

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/checks.h"
#include "eda-checks/copper/stackup.h"
#include "eda-checks/fabrication/board_features.h"
#include "eda-checks/fabrication/bom_records.h"

namespace eda {
namespace {

// A thickness this close to the standard one takes no surcharge: with a standard of 1.6, a board
// of 1.56 mm is 0.04 off and passes, while one of 1.5 mm pays the factor.
constexpr double kThicknessTolerance = 0.05;  // mm

// The reply's hint when no price record came. The members named here are those that
// check_names_of_rates accepts, so the two have to change together.
constexpr const char* kNumbersHint =
    "The board's numbers only: the engine carries no rates. Pass a price record as prices ({vendor, url, read, "
    "currency, pcb: [{layers, setup, perM2, promo?}], thickness?, assembly?, excludes?}), read from the fab's own page "
    "with the date, and the reply prices these quantities from it.";
constexpr const char* kPricesHint =
    "A rough estimate from the price record named in source, as of its read date: get a real quote from the fab before "
    "ordering.";

// Board and assembly amounts are rounded before they are added, so the total agrees with the
// amounts shown above it.
double money(double amount) { return round_to(amount, 2); }

// ---- the board's numbers

struct PartCounts {
  // Parts go by the whole component, joints by the pad, so one component may add to the joints of
  // both sorts.
  int smd_parts = 0, tht_parts = 0, smd_joints = 0, tht_joints = 0;
  std::set<std::string> kinds, sides;

  int parts() const { return smd_parts + tht_parts; }
  // Without parts the set is empty, and 1 then stands in the assumptions; price_entry leaves the
  // assembly amount out in that case.
  int assembled_sides() const { return std::max(static_cast<int>(sides.size()), 1); }
};

/// Components without pads, and those that stay unfitted, are nothing to assemble. The bill says which are one part;
/// without it, parts that look alike are.
PartCounts count_parts(const BoardModel& board, const Json& bill) {
  const auto pads = pads_by_ref(board);
  std::map<std::string, std::string> lines;  // each by its first part's name
  // A line with R1, R2 and R5 maps all three to "R1", so together they add one entry to `kinds`.
  for (const Json& line : bill["lines"].items())
    for (const Json& designator : line["designators"].items())
      lines[designator.as_text()] = line["designators"][0].as_text();
  PartCounts counts;
  for (const Component& component : board.components) {
    const std::vector<const Pad*> own = soldered_pads(pads[component.ref]);
    if (own.empty() || !component.placed) continue;
    const int drilled = static_cast<int>(std::ranges::count_if(own, [](const Pad* pad) { return pad->drill > 0; }));
    // One drilled pad is enough to make a through-hole part. A connector with 2 drilled and 10
    // flat pads is one such part, with 2 through-hole joints and 10 surface joints.
    if (drilled > 0)
      ++counts.tht_parts;
    else
      ++counts.smd_parts;
    counts.tht_joints += drilled;
    counts.smd_joints += static_cast<int>(own.size()) - drilled;
    // Looked up by the designator just as the board spells it. A part that the bill lacks falls
    // back to its kind, worked out from its name, value and pattern.
    const auto line = lines.find(board.ref(component));
    counts.kinds.insert(line != lines.end() ? line->second
                                            : part_kind(board.ref(component), component.text("value"),
                                                        text_member(*component.json, "pattern", board.ref(component))));
    counts.sides.insert(text_member(*component.json, "side", "top"));
  }
  return counts;
}

/// As the stack-up says, else as many as the board's copper uses.
std::int64_t count_layers(const BoardModel& board, const Json& stack) {
  // Anything but an integer here counts as not given, and the layer names decide.
  if (stack["copperLayers"].is_integer()) return stack["copperLayers"].as_int();
  std::int64_t layers = 0;
  for (int id = 1; id < board.layers.size(); ++id) {
    const std::string& name = board.layers.text(id);
    // The comparison adds 1 or 0. "*.Cu" stands for all copper layers, so it is no layer of its
    // own: F.Cu, In1.Cu, B.Cu and *.Cu give 3.
    layers += name.ends_with(".Cu") && name != "*.Cu";
  }
  // Layer names alone never give fewer than two; a single-layer board is priced as such when the
  // stack-up says 1.
  return std::max<std::int64_t>(layers, 2);
}

// Nulls are dealt with before the sizes are compared, so a board with vias alone, or with drilled
// pads alone, keeps the size that it has. With neither the result is null.
Json smallest_drill(const Json& measured) {
  const Json &via = measured["viaDrill"]["mm"], &pad = measured["padHole"]["mm"];
  if (via.is_null()) return pad;
  if (pad.is_null()) return via;
  return std::min(via.as_double(), pad.as_double());
}

Json board_numbers(const BoardModel& board, const CheckInput& input, const PartCounts& parts) {
  const Json& stack = engine_stack(input);
  const Json measured = measure_board_features(board, {});
  const Box size = board.outline_box.value_or(Box());
  // A thickness that is missing or 0 ends as null in the reply, and BoardPrice takes null as
  // unknown and adds no surcharge.
  const double thickness = board_thickness(stack).value_or(0);
  // Any pad with a drill counts, also a bare hole without copper. So this may exceed the
  // through-hole joints, which come from soldered pads of placed components.
  const auto drilled_pads = std::ranges::count_if(board.pads, [](const Pad& pad) { return pad.drill > 0; });
  return Json::object({{"widthMm", round_mm(size.width())},
                       {"heightMm", round_mm(size.height())},
                       {"areaMm2", round_to(size.width() * size.height(), 2)},
                       {"layers", count_layers(board, stack)},
                       {"thicknessMm", thickness > 0 ? Json(round_mm(thickness)) : Json()},
                       {"minTrackMm", measured["track"]["mm"]},
                       {"minGapMm", smallest_clearance_rule(engine_rules(input))},
                       {"minDrillMm", smallest_drill(measured)},
                       {"holes", static_cast<std::int64_t>(board.vias.size()) + drilled_pads},
                       {"vias", board.vias.size()},
                       {"drilledPads", drilled_pads},
                       {"smdParts", parts.smd_parts},
                       {"thtParts", parts.tht_parts},
                       {"totalParts", parts.parts()},
                       {"smdJoints", parts.smd_joints},
                       {"thtJoints", parts.tht_joints},
                       {"uniqueParts", parts.kinds.size()},
                       {"assemblySides", std::vector<std::string>(parts.sides.begin(), parts.sides.end())}});
}

// Tells the reader which numbers are unknown and what that does to the prices, so that a null or a
// zero isn't taken for a measurement.
Json number_notes(const BoardModel& board, const Json& numbers) {
  Json notes = Json::array();
  if (numbers["thicknessMm"].is_null()) {
    notes.push_back(
        "thicknessMm: no stack in the input, so the thickness is unknown and no thickness surcharge is applied");
  }
  if (numbers["minGapMm"].is_null()) {
    notes.push_back("minGapMm: the board's clearance rule, and no rules came in the input");
  }
  if (!board.outline_box) {
    notes.push_back("widthMm, heightMm: the board has no outline, so prices take it as 0 x 0 mm");
  }
  return notes;
}

// ---- prices

/// A rate under another name would count as nothing.
void check_names_of_rates(const Json& prices) {
  // It has a name so that it lives until the function returns and covers the checks below.
  const ArgumentPlace place("prices");
  // These lists mirror the names that BoardPrice, Assembly and the reply read. A rate that is
  // added there has to be added here too.
  check_members(prices, {"vendor", "url", "read", "currency", "pcb", "thickness", "assembly", "excludes"});
  for (const Json& row : prices["pcb"].items()) {
    check_members(row, {"layers", "setup", "perM2", "promo"});
    check_members(row["promo"], {"maxMm", "prices"});
  }
  check_members(prices["thickness"], {"standardMm", "factor"});
  check_members(prices["assembly"],
                {"setupPerSide", "stencilPerSide", "perSmdJoint", "perThtJoint", "perExtendedPart"});
}

/// The row with the fewest layers that are enough; or null.
const Json* row_for_layers(const Json& rows, std::int64_t wanted) {
  const Json* best = nullptr;
  for (const Json& row : rows.items()) {
    const std::int64_t layers = int_arg(row, "layers");
    // The strict comparison keeps the first of rows with equal layers. From rows for 2, 4 and 6
    // layers, 3 wanted gives the row for 4, and 8 wanted gives null. The pointer leads into
    // `rows`, which must outlive it.
    if (layers >= wanted && (!best || layers < int_arg(*best, "layers"))) best = &row;
  }
  return best;
}

/// What an order costs by the most boards that it may have. A row that can't be read promises nothing.
std::map<double, double> promotional_prices(const Json& promotion) {
  std::map<double, double> prices;
  // Counts unreadable rows too, so the name in a complaint matches the row's position in the list.
  std::size_t number = 0;
  for (const Json& row : list_arg(promotion, "prices")) {
    const std::string place = fill("prices[{}]", {std::to_string(number++)});
    // number_in_list reads a list by its name within an object, so the bare row is wrapped in one,
    // under the name that a complaint should show.
    const Json pair = Json::object({{place, row}});
    const std::optional<double> boards = number_in_list(pair, place, 0), amount = number_in_list(pair, place, 1);
    if (boards && amount)
      prices.emplace(*boards, *amount);
    else
      ignore_argument(place, row);
  }
  return prices;
}

/// What boards cost in one order.
class BoardPrice {
 public:
  BoardPrice(const Json& prices, const Json& row, const Json& numbers)
      : row_(row), width_(numbers["widthMm"].as_double()), height_(numbers["heightMm"].as_double()) {
    // Left empty when the board is too large, which sends order() to the setup and area rates.
    if (has_promotion()) promotion_ = promotional_prices(row["promo"]);
    const Json &surcharge = prices["thickness"], &thickness = numbers["thicknessMm"];
    if (surcharge.is_null() || thickness.is_null()) return;
    standard_thickness_ = surcharge["standardMm"];
    const double off = std::abs(thickness.as_double() - number_arg(surcharge, "standardMm"));
    // A factor below 1 is lifted to 1, so an unusual thickness can't make the board cheaper.
    if (off > kThicknessTolerance) factor_ = std::max(number_arg(surcharge, "factor"), 1.0);
  }

  double order(std::int64_t quantity) const {
    // The first promotion that covers at least this many boards. With prices for 5 and 10 boards,
    // an order of 7 takes the one for 10, and an order of 11 finds none. The price is for the
    // whole order and replaces setup and area, but not the thickness factor.
    const auto promotion = promotion_.lower_bound(static_cast<double>(quantity));
    if (promotion != promotion_.end()) return money(promotion->second * factor_);
    // From square millimetres: 100 x 80 mm is 0.008. At 50 per square metre, 30 boards come to 12;
    // a setup of 10, charged once per order, makes 22, and a factor of 1.2 makes 26.4.
    const double square_metres = width_ * height_ / 1e6;
    const double amount = number_arg(row_, "perM2") * square_metres * static_cast<double>(quantity);
    return money((amount + number_arg(row_, "setup")) * factor_);
  }

  void add_assumptions(Json& assumptions) const {
    assumptions.push_back(
        fill("Board: {} setup plus {} per square metre of boards, from the {}-layer row.",
             {plain_number_text(number_arg(row_, "setup")), plain_number_text(number_arg(row_, "perM2")),
              std::to_string(int_arg(row_, "layers"))}));
    if (has_promotion()) {
      const Json& promo = row_["promo"];
      assumptions.push_back(
          fill("Boards up to {} x {} mm take the promotional prices {} where they cover the quantity.",
               {json_text(promo["maxMm"][0]), json_text(promo["maxMm"][1]), json_text(promo["prices"])}));
    }
    // A factor of 1 means no surcharge, and the standard thickness may then be unset, so it isn't
    // quoted.
    if (factor_ > 1) {
      assumptions.push_back(fill("A thickness other than {} mm multiplies the board price by {}.",
                                 {json_text(standard_thickness_), plain_number_text(factor_)}));
    }
  }

 private:
  /// The board may be turned.
  bool has_promotion() const {
    const Json& promotion = row_["promo"];
    const double a = number_in_list(promotion, "maxMm", 0).value_or(0);
    const double b = number_in_list(promotion, "maxMm", 1).value_or(0);
    // For a limit of 100 x 80, a board of 80 x 100 fits by the second pair. The test for the name
    // matters for a board of 0 x 0 mm, which would otherwise fit the zeros that stand for a
    // missing maxMm.
    return row_.contains("promo") && ((a >= width_ && b >= height_) || (a >= height_ && b >= width_));
  }

  // A reference into the price record, which must outlive this object.
  const Json& row_;
  double width_, height_, factor_ = 1;
  std::map<double, double> promotion_;
  Json standard_thickness_;
};

// Borrows the rates and the counts, so both must outlive it; engine_estimate_cost holds them until
// its reply is built.
struct Assembly {
  const Json& rates;
  const PartCounts& parts;
  // Unset costs the same as 0, but makes the assumptions ask for basicParts.
  std::optional<std::size_t> basic;  // unique parts that the fab has loaded anyway

  // The counts are unsigned, so the smaller is subtracted: 20 basic parts on a board with 12
  // unique ones leave 0 instead of wrapping round to a huge number.
  std::size_t extended() const { return parts.kinds.size() - std::min(basic.value_or(0), parts.kinds.size()); }

  double order(std::int64_t quantity) const {
    const auto rate = [&](const char* name) { return number_arg(rates, name); };
    const double per_board = parts.smd_joints * rate("perSmdJoint") + parts.tht_joints * rate("perThtJoint");
    // Sides and extended parts are paid once per order, joints for every board. Two sides at 8 +
    // 1.5 make 19, joints of 0.4 per board make 12 for 30 boards, and 4 extended parts at 3 make
    // 12: 43 in all.
    return money((rate("setupPerSide") + rate("stencilPerSide")) * parts.assembled_sides() +
                 per_board * static_cast<double>(quantity) + rate("perExtendedPart") * static_cast<double>(extended()));
  }

  void add_assumptions(Json& assumptions) const {
    assumptions.push_back(fill(
        "Assembly: setup and stencil per assembled side ({} side(s)), per joint, and a loading fee per extended part "
        "({} of {} unique parts counted as extended{}).",
        {std::to_string(parts.assembled_sides()), std::to_string(extended()), std::to_string(parts.kinds.size()),
         basic ? "" : "; pass basicParts to count the basic ones"}));
    assumptions.push_back("Component cost is not included: price the BOM with zurn-parts-search.");
  }
};

Json price_entry(std::int64_t quantity, const BoardPrice& board, const std::optional<Assembly>& assembly,
                 const Json& currency) {
  double sum = board.order(quantity);
  Json entry = Json::object({{"quantity", quantity}, {"board", sum}});
  if (assembly && assembly->parts.parts() > 0) {
    const double amount = assembly->order(quantity);
    entry.set("assembly", amount);
    sum += amount;
  }
  entry.set("total", money(sum));
  // The quantity is at least 1 here, as read_quantities lets nothing lower through.
  entry.set("perBoard", money(sum / static_cast<double>(quantity)));
  entry.set("currency", currency);
  return entry;
}

Json assumptions_of(const BoardPrice& board, const std::optional<Assembly>& assembly, const Json& excludes) {
  Json assumptions = Json::array();
  board.add_assumptions(assumptions);
  if (assembly) assembly->add_assumptions(assumptions);
  for (const Json& text : excludes.items()) {
    if (text.is_text()) assumptions.push_back(fill("Not included: {}.", {text.as_text()}));
  }
  return assumptions;
}

// Keeps a quantity well within what the cast to a 64-bit integer can hold.
constexpr double kMostOrdered = 1e9;

std::vector<std::int64_t> read_quantities(const Json& args) {
  const Json::Array& given = list_arg(args, "quantities");
  // The defaults serve when no list is given. An empty list, or one with nothing usable, stays
  // empty and makes engine_estimate_cost fail.
  if (!args["quantities"].is_array()) return {5, 10, 30, 100};
  std::vector<std::int64_t> quantities;
  for (std::size_t i = 0; i < given.size(); ++i) {
    // What can't be read becomes 0 and is refused with the rest: [5, 2.5, 0, 100] leaves 5 and
    // 100. Order and duplicates are kept.
    const double quantity = number_in_list(args, "quantities", i).value_or(0);
    if (quantity >= 1 && quantity == std::trunc(quantity) && quantity <= kMostOrdered)
      quantities.push_back(static_cast<std::int64_t>(quantity));
    else
      ignore_argument(fill("quantities[{}]", {std::to_string(i)}), given[i]);
  }
  return quantities;
}

std::optional<std::size_t> read_basic_parts(const Json& args) {
  // The default of -1 tells a missing argument from a given 0.
  const std::int64_t count = count_arg(args, "basicParts", -1);
  if (count < 0) return std::nullopt;
  return static_cast<std::size_t>(count);
}

}  // namespace

Json engine_estimate_cost(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const Json& args = input.args();
  const std::vector<std::int64_t> quantities = read_quantities(args);
  if (quantities.empty()) {
    return engine_fail("bad_args", "quantities are whole numbers above 0, e.g. [5, 10, 30, 100]");
  }
  const PartCounts parts = count_parts(board, engine_companion(input, "bill"));
  const Json numbers = board_numbers(board, input, parts);
  const Json notes = number_notes(board, numbers);
  const Json& prices = engine_companion(input, "prices");
  // No prices is no failure: the reply still succeeds, with the numbers that a quote needs.
  if (prices.is_null()) {
    return Json::object({{"success", true},
                         {"board", numbers},
                         {"prices", nullptr},
                         {"source", nullptr},
                         {"notes", notes},
                         {"quantities", quantities},
                         {"_hint", kNumbersHint}});
  }

  check_names_of_rates(prices);
  if (!prices["pcb"].is_array()) return engine_fail("bad_prices", "the price record has no pcb rows");
  const Json* row = row_for_layers(prices["pcb"], numbers["layers"].as_int());
  if (!row) {
    return engine_fail("bad_prices",
                       fill("the price record has no row for {} copper layers", {json_text(numbers["layers"])}));
  }
  const BoardPrice board_price(prices, *row, numbers);
  std::optional<Assembly> assembly;
  // Asking for assembly without rates fails, as a total that silently lacked it would look
  // complete.
  if (args["assembly"].is_true()) {
    if (prices["assembly"].is_null()) {
      return engine_fail("bad_prices", "assembly was asked for, but the price record has no assembly rates");
    }
    assembly.emplace(Assembly{prices["assembly"], parts, read_basic_parts(args)});
  }

  Json entries = Json::array();
  for (const std::int64_t quantity : quantities) {
    entries.push_back(price_entry(quantity, board_price, assembly, prices["currency"]));
  }
  return Json::object(
      {{"success", true},
       {"board", numbers},
       {"prices", entries},
       {"assumptions", assumptions_of(board_price, assembly, prices["excludes"])},
       {"notes", notes},
       {"rough", true},
       {"source", Json::object({{"name", prices["vendor"]}, {"url", prices["url"]}, {"read", prices["read"]}})},
       {"_hint", kPricesHint}});
}

}  // namespace eda
