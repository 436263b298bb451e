/*
 * Turns rows of schematic parts into one record for each designator, and settles whether a part is
 * left out, bought or placed. Rows are joined by upper-case designator first, then a variant's
 * replacement goes in, and at last the board gives places and footprints. Attributes from each of
 * these drawings pass through add_drawing, where the earlier word on a question wins, so the order
 * of the calls decides the result. The flags dnp, unlisted and by_hand are set along the way and
 * not cleared again. Panels and assembly variants start from finished records and reuse the same
 * steps.
 */
#include "eda-checks/fabrication/bom_records.h"

#include <re2/re2.h>

#include <algorithm>
#include <map>
#include <set>

#include "core/base/lands.h"
#include "core/base/one_of.h"
#include "core/base/order_rules.h"
#include "core/base/text.h"
#include "core/base/value_words.h"
#include "eda-checks/base/records.h"
#include "eda-checks/fabrication/board_edge.h"
#include "eda-checks/fabrication/panel_faults.h"

namespace eda {
namespace {

// ---- what an attribute says

bool is_link(std::string_view text) {
  const std::string start = ascii_lower(text.substr(0, 8));
  return start.starts_with("http://") || start.starts_with("https://") || start.starts_with("www.");
}

/// What people write where a number is still to come.
bool is_placeholder(std::string_view text) {
  // The whole text has to match, so "10k TBD" is still usable. A single X is no placeholder, since
  // yes_or_no reads it as a tick.
  static const RE2 to_come(R"((?i)TB[ACD]|TODO|FIXME|UNKNOWN|X{2,}|[?.]+)");
  return RE2::FullMatch(text, to_come);
}

// Callers trim first: a blank in front of "=" or "TBD" would hide it from these tests.
bool is_usable(std::string_view value) {
  return !value.empty() && !value.starts_with('=') && !is_link(value) && !is_placeholder(value);
}

/// The place of a part's attribute among these names. Behind them comes another name for the same maker's or shop's
/// order number.
std::optional<std::size_t> place_among(AttributeNames names, std::string_view attribute) {
  // With two names in the list, a match on the second gives 1, and a further name for the same
  // order number gives 2. So a lower place is a better one.
  const auto named = std::ranges::find(names, plain_name(attribute), plain_name);
  if (named != names.end()) return static_cast<std::size_t>(named - names.begin());
  const std::string source = order_number_source(attribute);
  if (source.empty() || source != order_number_source(names.front())) return std::nullopt;
  return names.size();
}

/// The first usable one under these names; null for none.
const Attributes::value_type* first_attribute(const Attributes& attributes, AttributeNames names) {
  const Attributes::value_type* first = nullptr;
  // One above the place of a further name, so that even such a name can still win.
  std::size_t first_place = names.size() + 1;
  for (const auto& attribute : attributes) {
    // An unusable value drops out before places are compared, so TBD under the preferred name
    // doesn't hide a real number under a later one.
    const auto place = is_usable(trim(attribute.second)) ? place_among(names, attribute.first) : std::nullopt;
    // On a tie the attribute that comes first stays.
    if (!place || *place >= first_place) continue;
    first = &attribute;
    first_place = *place;
  }
  return first;
}

/// The shop's number in a text; "" without one, as in "TBD". People leave its C out, or keep a link to the shop's page,
/// which ends with the number.
std::string lcsc_number(const std::string& text) {
  // Four digits or more pass as a number without its C: "12345" becomes "C12345", but "123" gives
  // "".
  static const RE2 digits(R"(\d{4,})");
  if (RE2::FullMatch(trim(text), digits)) return "C" + std::string(trim(text));
  if (is_link(trim(text))) return shop_page_number(text);
  // No letter or digit may touch the number: "LCSC: c2040" gives "C2040", and "AC2040" gives
  // nothing.
  static const RE2 plain(R"((?i)(?:^|[^A-Z0-9])(C\d+)(?:$|[^A-Z0-9]))");
  std::string number;
  return RE2::PartialMatch(trim(text), plain, &number) ? ascii_upper(number) : "";
}

/// `params` is a list of {name, value} or one object.
Attributes read_params(const Json& params) {
  Attributes attributes;
  for (const Json& param : params.items())
    if (param.contains("value")) attributes.emplace_back(member_text(param["name"]), member_text(param["value"]));
  for (const auto& [name, value] : params.members()) attributes.emplace_back(name, member_text(value));
  // A shop number that can't be read becomes "", which is_usable refuses, so first_attribute goes
  // on to another attribute. Place 0 counts here too, since the optional is tested and not the
  // number in it.
  for (auto& [name, text] : attributes)
    if (place_among(kLcscNames, name)) text = lcsc_number(text);
  return attributes;
}

/// The first value of a name wins.
void merge_params(const Attributes& more, Attributes& params) {
  for (const auto& attribute : more) {
    // Only case is ignored here, so "Mfr Part #" and MFR_PART both stay, and first_attribute
    // chooses between them later. A name that is there with an empty value counts as known too.
    const bool known =
        std::ranges::any_of(params, [&](const auto& param) { return ascii_iequals(param.first, attribute.first); });
    if (!known) params.push_back(attribute);
  }
}

// ---- what leaves a part out, and whose word that is

constexpr std::string_view kUnfittedNames[] = {
    "DNP", "Do Not Populate", "DNF",      "Do Not Fit", "DNI",       "Do Not Install", "DNM", "Do Not Mount",
    "DNS", "Do Not Stuff",    "No Stuff", "No Pop",     "Not Fitted"};
constexpr std::string_view kFittedNames[] = {"Fitted", "Populate", "Populated", "Installed", "Mounted", "Stuffed"};
constexpr std::string_view kUnlistedNames[] = {"EXCLUDE_FROM_BOM"};
constexpr std::string_view kListedNames[] = {"BOM", "In BOM"};
constexpr std::string_view kUnplacedNames[] = {"EXCLUDE_FROM_POS", "EXCLUDE_FROM_POS_FILES"};

/// What says of a part that it stays out: an attribute of these names that says yes, or no.
struct Mark {
  // The flag of the record that this mark decides. Being a member pointer, it lets one table serve
  // all three flags.
  bool BomRecord::*stays_out;
  AttributeNames names;
  // True where a yes leaves the part out, as for DNP; false where a no does, as for Fitted.
  bool by_yes;
};
constexpr Mark kMarks[] = {{&BomRecord::dnp, kUnfittedNames, true},
                           {&BomRecord::dnp, kFittedNames, false},
                           {&BomRecord::unlisted, kUnlistedNames, true},
                           {&BomRecord::unlisted, kListedNames, false},
                           {&BomRecord::by_hand, kUnplacedNames, true}};

// Other words give no answer at all, which callers must keep apart from a no.
std::optional<bool> yes_or_no(const std::string& text) {
  if (is_one_of(ascii_lower(text), {"1", "true", "yes", "y", "x", "on"})) return true;
  if (is_one_of(ascii_lower(text), {"0", "false", "no", "n", "off"})) return false;
  return std::nullopt;
}

/// "10k DNP", "820pF(N.C.)", "NP".
bool is_called_unfitted(std::string_view value, std::string_view designator) {
  // Of a switch, N.C. says that it is normally closed.
  static const RE2 whole(R"((?i)N[./]?[CP]\.?)");
  // A bare "NC" leaves out R5 but not SW1.
  return says_unfitted(value) ||
         (RE2::FullMatch(trim(value), whole) && is_one_of(designator_prefix(designator), {"C", "L", "R"}));
}

/// What a drawing says of whether a part stays out in this way, and by what.
struct Word {
  // False means that the drawing wants the part in. A drawing that is silent gives no Word at all.
  bool stays_out;
  Attributes::value_type mark;
};
// The first mark that leaves the part out ends the search, while one that keeps it in is only
// remembered. So DNP "no" beside Fitted "no" leaves the part out.
std::optional<Word> word_on(bool BomRecord::*way, const Attributes& params, const std::string& value,
                            std::string_view designator) {
  std::optional<Word> word;
  for (const Mark& mark : kMarks) {
    const auto* said = mark.stays_out == way ? first_attribute(params, mark.names) : nullptr;
    if (!said) continue;
    const std::string text(trim(said->second));
    // An optional without a value equals neither true nor false, so "maybe" under Fitted isn't
    // taken for a no.
    if (yes_or_no(text) == mark.by_yes || says_unfitted(text) || ascii_iequals(text, "exclude"))
      return Word{true, *said};
    // This asks whether there is an answer, not whether it is yes. Any answer that gets here keeps
    // the part in.
    if (yes_or_no(text)) word = {false, *said};
  }
  const std::string called = value.empty() ? first_value(params, kValueNames) : value;
  // The value has a say only if no mark gave an answer: DNP "no" keeps a "10k DNP" in.
  if (!word && way == &BomRecord::dnp && is_called_unfitted(called, designator)) word = {true, {"VALUE", called}};
  return word;
}

/// Takes the parameters that another drawing has for the part. The word of the earlier ones counts first; answers the
/// marks by which only this one leaves it out.
Attributes add_drawing(const Attributes& params, const std::string& value, BomRecord& record) {
  Attributes marks;
  for (const auto way : {&BomRecord::dnp, &BomRecord::unlisted, &BomRecord::by_hand}) {
    // An earlier answer closes the question even if it is a no: DNP "no" on the sheet outweighs
    // DNP "yes" on the board.
    if (record.*way || word_on(way, record.params, {}, record.designator)) continue;
    const auto word = word_on(way, params, value, record.designator);
    if (!word || !word->stays_out) continue;
    record.*way = true;
    marks.push_back(word->mark);
  }
  // This has to follow the loop. Merged sooner, the new attributes would pass for earlier ones and
  // silence their own word.
  merge_params(params, record.params);
  return marks;
}

/// NF may also be a capacitor's unit, without its amount.
bool may_be_called_unfitted(std::string_view value) {
  // Too vague to leave a part out by itself, so only unclear_marks asks for it.
  static const RE2 unclear(R"((?i)N[./]?[FP]\.?|-+)");
  return RE2::FullMatch(trim(value), unclear);
}

/// Whether an attribute says in words of its own that the part stays out, such as ASSEMBLE no or DNP "on lite".
bool seems_to_leave_out(const Attributes::value_type& attribute) {
  // Names that are about fitting, listing or placing. Short words need a non-letter or the end on
  // both sides, so POS isn't found in POSITION, while stems such as POPULAT count anywhere.
  static const RE2 subject(
      R"((?i)^N\.?C\.?$|(?:^|[^A-Z])(?:DN[FIMPS]|(?:NO)?BOM|CPL|POS|OMIT)(?:$|[^A-Z])|FROM.?P(?:OS|NP)|POPULAT|FIT(?:TED)?$|)"
      R"(MOUNT(?:ED)?$|STUFF|INSTALL|ASSEMBL|PLACED?$|SOLDER(?:ED)?(?:$|.BY))");
  // Names that are already a denial, where a yes means that the part stays out.
  static const RE2 denied(
      R"((?i)^N\.?C\.?$|(?:^|[^A-Z])(?:DN[FIMPS]|DON'?T|NOT?|NON|EXCLUDED?|OMIT|SKIP|HAND|MANUAL)(?:$|[^A-Z])|)"
      R"(^(?:NO|UN|HAND))");
  static const RE2 by_hand("(?i)(?:by )?(?:hand|manual).*");
  const auto& [name, text] = attribute;
  if (is_link(text) || trim(text).empty()) return false;
  // ASSEMBLE "no" is a no to a name without denial, and DO NOT ASSEMBLE "yes" is a yes to one with
  // it. Both are equal pairs and leave the part out; the mixed pairs keep it in.
  if (const auto said = yes_or_no(std::string(trim(text))))
    return RE2::PartialMatch(name, subject) && *said == RE2::PartialMatch(name, denied);
  if (RE2::FullMatch(trim(text), by_hand)) return RE2::PartialMatch(name, subject);
  // Yes and no have returned by now, so what is left under a name such as DNP or Fitted is free
  // text that nothing else has understood.
  const auto is_named = [&](const Mark& mark) {
    return mark.stays_out == &BomRecord::dnp && place_among(mark.names, name);
  };
  return says_unfitted(text) || std::ranges::any_of(kMarks, is_named);
}

bool says_not_purchased(const std::string& text) {
  // An empty text matches none of these, so a part without the attribute still counts as one to
  // buy.
  const std::string value = ascii_lower(trim(text));
  return value.starts_with("none") || is_one_of(value, {"n/a", "na", "-"}) || contains(value, "pcb copper") ||
         contains(value, "not purchased") || contains(value, "no part");
}

// ---- records

std::string first_text(const Json& record, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys) {
    // An empty text counts as a missing one, and the next key gets its turn.
    if (std::string text = member_text(record[key]); !text.empty()) return text;
  }
  return {};
}

/// By its kind, as sheet reads number them: 2, 4 and 5 are for what nobody buys.
bool is_excluded(const Json& part) {
  const std::int64_t kind = part["kind"].as_int();
  // Only an outright false of `inBom` excludes; a row that lacks the member isn't excluded by it.
  return kind == 2 || kind == 4 || kind == 5 || part["inBom"].is_false() || part["excludeFromBom"].is_true();
}

// Runs for the first row of a designator only, so the comment, the description, the library names
// and `excluded` are that row's.
BomRecord new_record(const std::string& designator, const Json& part) {
  BomRecord record;
  record.designator = designator;
  record.comment = first_text(part, {"comment", "value"});
  record.description = member_text(part["description"]);
  record.lib_ref = first_text(part, {"libRef", "libReference", "libId"});
  // The library goes behind the last "@", where product_name cuts: "R@1" of "Lib" is kept as
  // "R@1@Lib" and comes back as "R@1".
  if (const std::string product = member_text(part["product"]); !product.empty())
    record.product = fill("{}@{}", {product, member_text(part["library"])});
  record.excluded = is_excluded(part);
  record.board_only = part["boardOnly"].is_true();
  if (!record.board_only) record.told = part;
  record.told.erase("pins");
  return record;
}

using RecordMap = std::map<std::string, BomRecord>;  // by upper-case designator

/// Several parts may carry one designator: the gates of a chip.
RecordMap read_sheet_parts(const Json::Array& parts) {
  RecordMap records;
  for (const Json& part : parts) {
    const std::string designator = member_text(part["designator"]);
    if (designator.empty() || designator.ends_with('?')) continue;
    const std::string key = ascii_upper(designator);
    const auto found = records.find(key);
    // The first row makes the record and the later ones add to it. Hence the schematic's rows must
    // come before the board's for its word to win.
    BomRecord& record = found != records.end() ? found->second : records[key] = new_record(designator, part);
    const Attributes params = read_params(part["params"]);
    const Attributes marks = add_drawing(params, first_text(part, {"comment", "value"}), record);
    // The board's attributes are kept apart even where the merge dropped them. Marks are noted
    // only if a sheet has the part, since otherwise there is no schematic to differ from.
    if (part["boardOnly"].is_true()) {
      record.board_params = params;
      if (!record.board_only) record.board_marks = marks;
    }
    // The row's own flag counts whatever the attributes say. It is set after add_drawing, which
    // would otherwise skip the question and return no mark for it.
    if (part["dnp"].is_true()) record.dnp = true;
    // The first row that has a footprint, or pads, supplies them; the two may come from different
    // rows.
    if (record.footprint.empty()) record.footprint = first_text(part, {"footprint", "pattern"});
    if (record.pads.empty()) record.pads = json_point_list(part["pads"]);
    if (part["soldered"].is_false()) record.soldered = false;
  }
  return records;
}

BomRecords on_board(RecordMap records, const Json& board) {
  BomRecords parts{.has_board = !board.is_null()};
  const std::set<std::string> castellated = castellated_parts(read_board(board));
  for (const Json& component : board["components"].items()) {
    const std::string ref = member_text(component["ref"]);
    if (ref.empty()) continue;
    const auto record = records.find(ascii_upper(ref));
    // A part known only from the board's rows is listed here as well, but it has a record and goes
    // on to get its placement.
    if (record == records.end() || record->second.board_only) parts.board_only.push_back(ref);
    if (record == records.end()) continue;
    const std::string pattern = member_text(component["pattern"]);
    // The board's pattern replaces the schematic's footprint; without one the schematic's stays.
    if (!pattern.empty()) record->second.footprint = pattern;
    if (component["soldered"].is_false() || castellated.contains(ref)) record->second.soldered = false;
    record->second.placement = {record_middle(component), component["rotation"].as_double(),
                                component["side"].as_text() == "bottom"};
  }
  std::ranges::stable_sort(parts.board_only, designator_less);
  // The map is sorted by upper-case designator, which gives the order that BomRecords promises.
  // The records are moved out, as the map is this function's own.
  for (auto& [key, record] : records) parts.records.push_back(std::move(record));
  return parts;
}

}  // namespace

std::string first_value(const Attributes& attributes, AttributeNames names) {
  const auto* found = first_attribute(attributes, names);
  return found ? std::string(trim(found->second)) : "";
}

std::string BomRecord::value() const {
  // A comment such as "=Value" gives way to the Value attribute, say "10k". If there is none, the
  // formula itself is returned.
  const std::string named = comment.empty() || comment.starts_with('=') ? param(kValueNames) : "";
  return named.empty() ? comment : named;
}

std::string BomRecord::rated_value() const {
  std::string said = value();
  std::set<std::string> ratings;  // each written in one way: "50 V" is 50V
  // The set sorts the ratings and drops repeats, so the order of the attributes doesn't change the
  // text. `said` is still the bare value here, which keeps a rating that equals it from being
  // added again.
  for (const auto& [name, text] : params)
    if (const std::string rating = rating_text(name, text); rating != said)
      for (const ValueWord& word : value_words(rating)) ratings.insert(word.text + word.rating);
  for (const std::string& rating : ratings) said += " " + rating;
  return said;
}

std::string BomRecord::product_name() const { return product.substr(0, product.rfind('@')); }

void BomRecord::replace_by(const Json& other) {
  Json part;
  for (const char* name : {"value", "product", "fields", "part"})  // the last one counts
    if (!other[name].is_null()) part = other[name];
  // Nothing has changed up to here, so bom_records may call this for each record, with a variant's
  // entry or without.
  if (part.is_null()) return;
  in_variant = member_text(part);
  told.set("inVariant", other);
  const Json& bought_as = other["attributes"];
  // Gathered before the erasing below, since says_new needs the attributes of the part that was
  // there.
  std::string known = product_name();
  for (const auto& attribute : params)
    if (!is_link(attribute.second)) known += " " + attribute.second;
  // An object, or a text that comes with library attributes, is another part without further
  // question. Only a bare text is compared with what is known.
  alternate = !part.is_text() || !bought_as.is_null() ||
              says_new(part.as_text(), value(), known);  // as it is when somebody edits the value
  if (alternate) {
    // Value, description and order numbers belong to the old part and would otherwise win over the
    // new ones in the merge. The rest, such as DNP, still holds.
    std::erase_if(params, [](const auto& attribute) {
      const auto is_among = [&](AttributeNames names) { return place_among(names, attribute.first).has_value(); };
      return is_among(kValueNames) || is_among(kDescriptionNames) || std::ranges::any_of(kOrderNumbers, is_among);
    });
    description.clear();
  }
  // The variant's own fields go in before the library's attributes, so they win where both have a
  // name.
  add_drawing(read_params(part), {}, *this);
  add_drawing(read_params(bought_as), {}, *this);
  // For an object the old Value is gone by now, so this finds the new part's. If that has none,
  // the old comment stays.
  const std::string value = part.is_text() ? part.as_text() : param(kValueNames);
  if (!value.empty()) comment = value;
  // The new comment may itself say DNP. It counts unless an attribute has answered already.
  add_drawing({}, comment, *this);
}

bool BomRecord::is_copper_of_board() const {
  const auto names_part = [](const auto& attribute) {
    return is_usable(trim(attribute.second)) && !order_number_source(attribute.first).empty();
  };
  // One usable order number is enough to make it a part: TP1 with such a number is bought, TP1
  // without is copper.
  return (!soldered || is_bare_copper(designator)) && std::ranges::none_of(params, names_part);
}

bool BomRecord::not_purchased() const {
  return is_copper_of_board() || says_not_purchased(param(kMpnNames)) || says_not_purchased(param(kManufacturerNames));
}

bool BomRecord::shares_land_with(const BomRecord& other) const {
  const auto land_of = [](const BomRecord& record) {
    Land land{record.footprint, {}};
    for (const Point pad : record.pads) land.pads.emplace_back(pad.x, pad.y);
    return land;
  };
  return fit_one_part(land_of(*this), land_of(other));
}

Attributes BomRecord::unclear_marks() const {
  Attributes unclear;
  // A part that isn't placed anyway needs no question, nor does one whose attributes answer
  // clearly, be it with yes or no.
  if (!placed() || word_on(&BomRecord::dnp, params, {}, designator)) return unclear;
  std::ranges::copy_if(params, std::back_inserter(unclear), seems_to_leave_out);
  if (may_be_called_unfitted(value())) unclear.emplace_back("VALUE", value());
  return unclear;
}

BomRecords bom_records(const Json::Array& sheet_parts, const Json& board) {
  RecordMap records = read_sheet_parts(sheet_parts);
  // Passed as a copy, because replace_by writes to `told`, where this entry lives.
  for (auto& [key, record] : records) record.replace_by(Json(record.told["inVariant"]));
  return on_board(std::move(records), board);
}

BomRecords parts_of_copies(const BomRecords& of_board, const BomRecords& alone, const Json& panel) {
  std::map<std::string, std::vector<const BomRecord*>> copies;  // by the part on the board
  for (const BomRecord& part : alone.records)
    copies[ascii_upper(original_of(part.designator, panel["panel"]["copies"]))].push_back(&part);
  RecordMap records;
  const auto add = [&](const BomRecord& part, const std::string& name) -> BomRecord& {
    // The reference stays valid while more copies are added, since a map doesn't move its
    // elements.
    BomRecord& copy = records[ascii_upper(name)] = part;
    copy.designator = name;
    // The place on the single board means nothing on the panel. on_board sets a new one for each
    // copy that is there.
    copy.placement.reset();
    return copy;
  };
  for (const BomRecord& record : of_board.records) {
    // If the panel has no copy of the part, the loop further down makes one for each board: with
    // three copies, R5 gives R5, R5_2 and R5_3.
    const auto& on_panel = copies[ascii_upper(record.designator)];
    for (const BomRecord* part : on_panel) {
      BomRecord& copy = add(record, part->designator);
      // The board's attributes are in the copy already and so have the first word. Only marks that
      // leave it out on the panel alone are added.
      std::ranges::copy(add_drawing(part->board_marks, {}, copy), std::back_inserter(copy.board_marks));
    }
    // It may be bought with the board, and not be on it.
    for (std::int64_t copy = 1; on_panel.empty() && copy <= copies_on(panel["panel"]); ++copy)
      add(record, record.designator + (copy > 1 ? "_" + std::to_string(copy) : ""));
  }
  // A ref on the panel that got no record above ends up in `board_only`.
  BomRecords parts = on_board(std::move(records), panel);
  parts.variant = of_board.variant;
  return parts;
}

void apply_variant(const Json& variant, BomRecords& parts) {
  std::set<std::string> not_fitted;
  for (const Json& designator : variant["notFitted"].items()) not_fitted.insert(ascii_upper(member_text(designator)));

  std::map<std::string, Json> alternates;  // by upper-case designator
  for (const Json& alternate : variant["alternates"].items())
    alternates[ascii_upper(member_text(alternate["designator"]))] = alternate;
  // Alternates may also be an object by designator. Each entry is wrapped as `part`, so that
  // replace_by reads both forms alike.
  for (const auto& [designator, part] : variant["alternates"].members())
    alternates[ascii_upper(designator)] = Json::object({{"part", part}});

  parts.variant = variant["name"];
  for (BomRecord& record : parts.records) {
    const std::string key = ascii_upper(record.designator);
    // Written into `told` too, which shows the row as the variant has it.
    if (not_fitted.contains(key)) {
      record.dnp = true;
      record.told.set("dnp", true);
    }
    // A part that is both left out and replaced stays out, since replace_by doesn't clear `dnp`.
    if (const auto other = alternates.find(key); other != alternates.end()) record.replace_by(other->second);
  }
}

void mark_components(const std::vector<BomRecord>& records, Json& board) {
  std::map<std::string, const BomRecord*> by_name;
  for (const BomRecord& record : records) by_name[ascii_upper(record.designator)] = &record;
  for (Json& component : board.member("components").mutable_items()) {
    const auto found = by_name.find(ascii_upper(component["ref"].as_text()));
    const BomRecord* record = found == by_name.end() ? nullptr : found->second;  // of a logo there is none
    if (record && record->alternate) component.set("fittedValue", record->value());
    if (record && (record->dnp || record->by_hand)) component.set("fitted", false);
    // Without a record there is nothing to buy or place. Only false is written, so a component
    // that gets no mark counts as bought and placed.
    if (!record || !record->bought()) component.set("bought", false);
    if (!record || !record->placed()) component.set("placed", false);
  }
}

bool is_bare_copper(std::string_view designator) { return is_one_of(designator_prefix(designator), {"TP", "SJ"}); }

std::string part_kind(std::string_view designator, std::string_view value, std::string_view footprint) {
  // "1m" and "1M" are worlds apart; in other letters people don't mind the case.
  std::string name = ascii_upper(value);
  // ascii_upper keeps the length, so both texts share their positions: "10k" becomes "10K", and
  // "1m" stays "1m".
  for (std::size_t i = 0; i < name.size(); ++i)
    if (value[i] == 'm') name[i] = 'm';
  // D1 and Q1 may share a package, and without a value nothing else tells them apart.
  return fill("{}|{}|{}", {value.empty() ? designator_key(designator).prefix : "", name, ascii_upper(footprint)});
}

std::string member_text(const Json& value) {
  if (value.is_null()) return {};
  // A text is returned as it is, because its JSON would have quotes around it.
  return value.is_text() ? value.as_text() : json_text(value);
}

}  // namespace eda
