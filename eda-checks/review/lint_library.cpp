// lint_library: whether a parts library is fit to ship, judged on a description of its
// footprints and symbols. What the description leaves out isn't judged; what it
// has empty is.

#include <algorithm>
#include <map>
#include <numeric>
#include <optional>
#include <set>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/geometry.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/base/records.h"
#include "eda-checks/base/severity.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

// One rule of the answer. `id` is the key by which Findings::add gets the severity, and
// liblint_rules lists the rows for the caller.
struct LintRule {
  std::string_view kind, id;
  Severity severity;
};

// The lookup goes by id alone and takes the first match, so an id must not appear twice, not even
// under another kind.
constexpr LintRule kRules[] = {
    {"footprint", "no_pads", Severity::error},
    {"footprint", "zero_size_pad", Severity::error},
    {"footprint", "unnumbered_pad", Severity::warning},
    {"footprint", "duplicate_pad_number", Severity::warning},
    {"footprint", "no_courtyard", Severity::warning},
    {"footprint", "origin_off_part", Severity::warning},
    {"footprint", "no_silkscreen", Severity::info},
    {"footprint", "no_3d_body", Severity::info},
    {"footprint", "no_description", Severity::info},
    {"symbol", "no_pins", Severity::error},
    {"symbol", "footprint_not_found", Severity::error},
    {"symbol", "pin_without_pad", Severity::error},
    {"symbol", "unnumbered_pin", Severity::warning},
    {"symbol", "duplicate_pin_number", Severity::warning},
    {"symbol", "no_footprint", Severity::warning},
    {"symbol", "pad_without_pin", Severity::warning},
    {"symbol", "no_part_number", Severity::info},
    {"library", "tool_refuses_file", Severity::error},  // found by those who open the file
};

constexpr std::string_view kHint =
    "Errors stop a part working; warnings are usually mistakes; infos are gaps. A rule is only checked when the bridge "
    "read what it needs, so a missing finding is not a pass for a rule the bridge could not read.";

constexpr double kTouchMm = 0.01;      // lands this close are one
constexpr double kOriginMarginMm = 1;  // the origin may lie this far outside the part

using Names = std::set<std::string>;

/// Names and numbers may be written as JSON numbers.
std::string name_text(const Json& value) {
  // The number 3 and the text " 3 " thus become the same name, and pins and pads match however
  // they were written.
  if (value.is_number()) return json_text(value);
  return std::string(trim(value.as_text()));
}

// Tells "left out" from "given but empty", on which the no_... rules for optional members rest. A
// missing member gives false; null, blank text, [] and {} give true; a number or a boolean gives
// false.
bool is_present_and_empty(const Json& record, std::string_view member) {
  const Json* value = record.find(member);
  if (!value) return false;
  if (value->is_text()) return trim(value->as_text()).empty();
  return value->is_null() || ((value->is_array() || value->is_object()) && value->empty());
}

// Collects the results of all footprints and symbols in one run. Only `findings` is counted for
// the totals and for "ok"; an entry in `also_found` changes neither, even with the severity error.
struct LintAnswer {
  Json findings;
  Json also_found = Json::array();  // faults that no rule has
};

/// What the findings of one footprint or symbol have in common.
class Findings {
 public:
  Findings(LintAnswer& answer, std::string_view kind, std::string_view name)
      : answer_(answer), kind_(kind), name_(name) {}

  void add(std::string_view rule, const std::string& detail) {
    // The row is used without a test for a miss, so `rule` must be an id in kRules. What has no
    // row there goes through add_fault, where the caller gives the severity.
    const auto* row =
        std::find_if(std::begin(kRules), std::end(kRules), [&](const LintRule& r) { return r.id == rule; });
    answer_.findings.push_back(finding(rule, row->severity, detail));
  }
  /// For whoever has to know whether the part works.
  void add_fault(std::string_view fault, const std::string& detail, Severity severity = Severity::error) {
    answer_.also_found.push_back(finding(fault, severity, detail));
  }
  void add_if_empty(const Json& record, std::string_view member, std::string_view rule, const std::string& detail) {
    if (is_present_and_empty(record, member)) add(rule, detail);
  }

 private:
  Json finding(std::string_view rule, Severity severity, const std::string& detail) const {
    return Json::object(
        {{"name", name_}, {"kind", kind_}, {"rule", rule}, {"severity", severity_text(severity)}, {"detail", detail}});
  }

  // Copies of a Findings write to the same answer, so it can be passed by value. The answer and
  // the texts behind the two views must outlive it; in lint_all the name lives until the lint call
  // returns.
  LintAnswer& answer_;
  std::string_view kind_, name_;
};

struct LintPad {
  std::string number;
  Box land;
  bool mechanical;  // carries no pin
};

LintPad read_pad(const Json& pad) {
  const double x = pad["x"].as_double(), y = pad["y"].as_double(), hole = pad["hole"].as_double();
  // Half the width and height, with the hole as the least size. A pad at x = 2 with w = 0.6 and a
  // hole of 1.0 spans x 1.5..2.5.
  const double a = max_number(pad["w"].as_double(), hole) / 2, b = max_number(pad["h"].as_double(), hole) / 2;
  // Only an explicit "plated": false makes a pad mechanical; when the member is missing, the pad
  // is an ordinary one that needs a number.
  return {
      name_text(pad["number"]), {x - a, y - b, x + a, y + b}, pad["mechanical"].is_true() || pad["plated"].is_false()};
}

// Keeps one entry for each record, in the same order, whatever the record holds. lint_footprint
// pairs the two by position, so skipping a record here would put its findings on the wrong pad.
std::vector<LintPad> read_pads(const Json& footprint) {
  std::vector<LintPad> pads;
  for (const Json& pad : footprint["pads"].items()) pads.push_back(read_pad(pad));
  return pads;
}

void check_pad_size(const Json& pad, const std::string& number, Findings& findings) {
  const double w = pad["w"].as_double(), h = pad["h"].as_double();
  // A hole gives the pad a size even without copper. Without one, both w and h must be above zero:
  // 0 x 1 mm is reported.
  if ((w > 0 && h > 0) || pad["hole"].as_double() > 0) return;
  findings.add("zero_size_pad", fill("pad {} is {} x {} mm", {number, plain_number_text(w), plain_number_text(h)}));
}

// The tolerance closes tiny gaps: spans 0..1 and 1.005..2 touch, 0..1 and 1.02..2 don't. Both axes
// must agree.
bool touch(const Box& a, const Box& b) {
  return a.x0 <= b.x1 + kTouchMm && b.x0 <= a.x1 + kTouchMm && a.y0 <= b.y1 + kTouchMm && b.y0 <= a.y1 + kTouchMm;
}

/// How many separate lands boxes form that touch or nearly do.
std::size_t count_lands(const std::vector<Box>& boxes) {
  std::vector<std::size_t> land_of(boxes.size());  // by box; each begins as a land of its own
  std::iota(land_of.begin(), land_of.end(), 0);
  for (std::size_t i = 0; i < boxes.size(); ++i) {
    for (std::size_t j = 0; j < i; ++j) {
      // Copies, not references: the replacement below rewrites land_of, these two entries
      // included. They are read anew for each j because box i may have just changed its land. With
      // boxes at x 0..1, 2..3 and 1..2, the third joins the first (0, 1, 0) and then takes both
      // into the second (1, 1, 1), which leaves one land.
      const std::size_t one = land_of[i], other = land_of[j];
      if (one != other && touch(boxes[i], boxes[j])) std::ranges::replace(land_of, one, other);
    }
  }
  return std::set(land_of.begin(), land_of.end()).size();
}

/// On the bottom the part would need a mirror image of the footprint. One that is meant for it is drawn there, too.
void check_side(const Json& footprint, Findings& findings) {
  std::size_t lands = 0, on_bottom = 0;
  for (const Json& pad : footprint["pads"].items()) {
    // Pads with a hole say nothing about the side. A footprint made only of those has no lands and
    // gets no fault, and a single land not marked as bottom is enough to avoid it.
    if (pad["hole"].as_double() > 0) continue;
    ++lands;
    if (pad["bottom"].is_true()) ++on_bottom;
  }
  if (lands > 0 && on_bottom == lands && !footprint["drawnBelow"].is_true())
    findings.add_fault("all_pads_on_bottom", "all its SMD pads are on the bottom side");
}

void check_duplicate_pads(const std::vector<LintPad>& pads, Findings& findings) {
  // The keys are views of the numbers in `pads`, which therefore has to outlive the map.
  std::map<std::string_view, std::vector<Box>> groups;
  for (const LintPad& pad : pads) {
    if (!pad.mechanical && !pad.number.empty()) groups[pad.number].push_back(pad.land);
  }
  for (const auto& [number, boxes] : groups) {
    const std::size_t lands = count_lands(boxes);
    // Several pads with one number are fine while they form one connected land. Three pads
    // numbered 5, two of them touching, make two lands and are reported as "2 separate lands (3
    // pads)".
    if (lands < 2) continue;
    findings.add("duplicate_pad_number", fill("pad number {} is on {} separate lands ({} pads)",
                                              {number, std::to_string(lands), std::to_string(boxes.size())}));
  }
}

/// Of a list of four numbers, a list of points or {x0, y0, x1, y1}.
std::optional<Box> courtyard_box(const Json& courtyard) {
  const Json::Array& items = courtyard.items();
  // The test for numbers matters: a courtyard drawn as four points also has four items, and has to
  // go on to the loop below.
  if (items.size() == 4 && std::ranges::all_of(items, [](const Json& item) { return item.is_number(); })) {
    return silk_box(courtyard);
  }
  if (courtyard["x0"].is_number()) {
    return silk_box(Json::array({courtyard["x0"], courtyard["y0"], courtyard["x1"], courtyard["y1"]}));
  }
  Ring points;
  for (const Json& item : items) {
    if (item.is_array() && item.size() >= 2) points.push_back(json_xy(item));
  }
  // An empty result means there is nothing to measure; check_origin then goes by the pads alone.
  if (points.empty()) return std::nullopt;
  return ring_bounds(points);
}

void check_origin(const Json& footprint, const std::vector<LintPad>& pads, Findings& findings) {
  std::optional<Box> part = courtyard_box(footprint["courtyard"]);
  // The part is the box around the courtyard and all pads, mechanical ones included. Without a
  // courtyard it starts from the first pad; without either there is nothing to judge.
  for (const LintPad& pad : pads) part = part ? joined(*part, pad.land) : pad.land;
  if (!part) return;
  // Growing the part first is what grants the margin: a part that begins at x = 0.8 reaches back
  // to -0.2, so the origin counts as inside if y fits as well.
  const double mm = rect_gap(part->grown(kOriginMarginMm), Box());
  if (!(mm > 0)) return;
  findings.add("origin_off_part",
               fill("the origin is {} mm outside the pads and courtyard (part spans x {}..{}, y {}..{})",
                    {fixed_text(mm, 3), fixed_text(part->x0, 3), fixed_text(part->x1, 3), fixed_text(part->y0, 3),
                     fixed_text(part->y1, 3)}));
}

void lint_footprint(const Json& footprint, Findings findings) {
  const std::vector<LintPad> pads = read_pads(footprint);
  if (pads.empty()) findings.add("no_pads", "the footprint has no pads");
  for (std::size_t i = 0; i < pads.size(); ++i) {
    // The raw record is needed beside pads[i], since LintPad keeps only the land, which already
    // includes the hole, and not the w, h, x and y that the messages quote.
    const Json& record = footprint["pads"][i];
    check_pad_size(record, pads[i].number, findings);
    if (pads[i].mechanical || !pads[i].number.empty()) continue;
    findings.add("unnumbered_pad",
                 fill("a pad at ({}, {}) has no number",
                      {plain_number_text(record["x"].as_double()), plain_number_text(record["y"].as_double())}));
  }
  // The pairs come ready made in the description; whether pads touch isn't worked out here.
  for (const Json& pair : footprint["touching"].items())
    findings.add_fault("pads_touch", fill("pads {} and {} touch each other", {name_text(pair[0]), name_text(pair[1])}));
  check_side(footprint, findings);
  check_duplicate_pads(pads, findings);
  findings.add_if_empty(footprint, "courtyard", "no_courtyard", "no courtyard");
  check_origin(footprint, pads, findings);
  findings.add_if_empty(footprint, "silk", "no_silkscreen", "no silkscreen");
  findings.add_if_empty(footprint, "bodies", "no_3d_body", "no 3D body");
  findings.add_if_empty(footprint, "description", "no_description", "no description");
}

/// Footprints by their name without its library; of two alike, the later one.
class FootprintIndex {
 public:
  explicit FootprintIndex(const Json::Array& footprints) {
    for (const Json& footprint : footprints) by_name_[short_name(name_text(footprint["name"]))] = &footprint;
  }
  // Stored names have no colon, as they begin after the last one. A link such as Lib:R0603 is
  // therefore found by the second lookup, as R0603, and which library it names makes no
  // difference.
  const Json* find(const std::string& name) const {
    auto found = by_name_.find(name);
    if (found == by_name_.end()) found = by_name_.find(short_name(name));
    return found == by_name_.end() ? nullptr : found->second;
  }

 private:
  // Without a colon rfind gives npos, and npos + 1 wraps to 0, so the whole name is kept.
  static std::string short_name(const std::string& name) { return name.substr(name.rfind(':') + 1); }

  // Points into the array given to the constructor, which must stay alive and unchanged as long as
  // the index is used.
  std::map<std::string, const Json*> by_name_;
};

/// A pin that several pads carry has them as 1, 1@2, 1@3.
void add_number(Names& numbers, const std::string& number) {
  // Cuts at the first @, so 1@3 adds 1; a number without one is added whole. Empty numbers and
  // those that begin with @ add nothing.
  if (std::string plain = number.substr(0, number.find('@')); !plain.empty()) numbers.insert(std::move(plain));
}

Names missing_from(const Names& numbers, const Names& others) {
  Names missing;
  // Needs both ranges sorted in the same order, which std::set provides.
  std::set_difference(numbers.begin(), numbers.end(), others.begin(), others.end(),
                      std::inserter(missing, missing.end()));
  return missing;
}

/// "pin 3 has" or "pins 3, 4 have"
std::string lint_subject_phrase(std::string_view noun, const Names& items) {
  // The set sorts as text, so 10 comes before 2 in the message.
  const std::string all = join({items.begin(), items.end()}, ", ");
  return fill(items.size() == 1 ? "{} {} has" : "{}s {} have", {noun, all});
}

// Compares the numbers both ways. With pins 1, 2, 3 and pads 1, 1@2, 2, 4, pin 3 has no pad and
// pad 4 has no pin, while 1@2 counts as pad 1. An unknown footprint ends the check at once, as
// there are no pads to compare.
void check_link(const std::string& link, const Names& pins, const FootprintIndex& footprints, Findings& findings) {
  const Json* footprint = footprints.find(link);
  if (!footprint) {
    findings.add("footprint_not_found", fill("footprint {} is not in the footprint libraries checked", {link}));
    return;
  }
  Names pads;
  for (const LintPad& pad : read_pads(*footprint)) {
    // A mechanical pad would otherwise be reported as a pad without a pin.
    if (!pad.mechanical) add_number(pads, pad.number);
  }
  if (const Names missing = missing_from(pins, pads); !missing.empty()) {
    findings.add("pin_without_pad", fill("{} no pad on {}", {lint_subject_phrase("pin", missing), link}));
  }
  if (const Names missing = missing_from(pads, pins); !missing.empty()) {
    findings.add("pad_without_pin", fill("{} no pin on {}", {lint_subject_phrase("pad", missing), link}));
  }
}

std::vector<std::string> linked_footprints(const Json& footprint) {
  std::vector<std::string> links;
  // Lets a single link go through the same loop as a list. Blank names are dropped below, so an
  // empty result means that nothing is linked.
  const Json::Array one{footprint};
  for (const Json& link : footprint.is_array() ? footprint.items() : one) {
    if (std::string name = name_text(link); !name.empty()) links.push_back(std::move(name));
  }
  return links;
}

/// Pads by their full names: 1 and 1@2 are two, although they have one number.
void check_shared_pads(const Json& pins, Findings& findings) {
  // A set, so a pin listed twice for a pad counts once. The gate is part of the key: pins with the
  // same name in gates A and B count as two. Only the names go into the message.
  std::map<std::string, std::set<std::pair<std::string, std::string>>> pins_by_pad;  // gate and name
  for (const Json& pin : pins.items())
    if (const std::string pad = name_text(pin["pad"]); !pad.empty())
      pins_by_pad[pad].emplace(name_text(pin["gate"]), name_text(pin["name"]));
  for (const auto& [pad, joined] : pins_by_pad) {
    if (joined.size() < 2) continue;
    std::vector<std::string> names;
    for (const auto& [gate, name] : joined) names.push_back(name);
    findings.add_fault("pad_on_two_pins", fill("pad {} is on the pins {}", {pad, join(names, ", ")}));
  }
}

void check_duplicate_pins(const Json& pins, Findings& findings) {
  std::map<std::string, int> counts;
  // Number and name together mark a pin as already counted. The records 1 GND, 1 GND, 1 VCC give a
  // count of 2 for number 1, and so a finding. Pins without a name can't be told apart, so each of
  // them counts.
  std::set<std::pair<std::string, std::string>> seen;
  for (const Json& pin : pins.items()) {
    const std::string number = name_text(pin["number"]), name = name_text(pin["name"]);
    // A pin on the pads 1 and 1@2 is listed for each of them.
    const bool is_new = name.empty() || seen.emplace(number, name).second;
    if (is_new && !number.empty()) ++counts[number];
  }
  for (const auto& [number, count] : counts) {
    if (count < 2) continue;
    findings.add("duplicate_pin_number", fill("{} pins are numbered {}", {std::to_string(count), number}));
  }
}

void lint_symbol(const Json& symbol, const FootprintIndex* footprints, Findings findings) {
  if (symbol["pins"].items().empty()) findings.add("no_pins", "the symbol has no pins");
  const std::vector<std::string> links = linked_footprints(symbol["footprint"]);
  // `pins` holds numbers cut at the @, for check_link; `without_pad` holds the names of the pins
  // that have no number.
  Names pins, without_pad;
  for (const Json& pin : symbol["pins"].items()) {
    const std::string number = name_text(pin["number"]), name = name_text(pin["name"]);
    add_number(pins, number);
    if (!number.empty()) continue;
    findings.add("unnumbered_pin", fill("pin {} has no number", {name}));
    without_pad.insert(name);
  }
  check_duplicate_pins(symbol["pins"], findings);
  // Pins without a number never get into `pins`, so check_link can't report them and it is done
  // here. With no footprint linked there is no pad they could lack.
  if (!without_pad.empty() && !links.empty())
    findings.add_fault("pin_without_pad",
                       fill("{} no pad on {}", {lint_subject_phrase("pin", without_pad), join(links, ", ")}));
  check_shared_pads(symbol["pins"], findings);
  // Converted symbols have their ground pins so on purpose.
  for (const Json& pins : symbol["stackedPins"].items())
    findings.add_fault("symbol_pins_stacked", pins.as_text(), Severity::warning);
  findings.add_if_empty(symbol, "footprint", "no_footprint", "no footprint is linked");
  // Null when the description has no list of footprints; the links can't be judged then, and
  // calling them all not found would be wrong.
  if (footprints) {
    for (const std::string& link : links) check_link(link, pins, *footprints, findings);
  }
  findings.add_if_empty(symbol, "partNumber", "no_part_number", "no manufacturer part number");
}

/// What the library's footprints and symbols can be asked for by; a component's name stands for all its devices.
Names names_in(const Json& library) {
  // lint_all selects by the same two members. A further one added only here would make a name
  // known that then selects nothing.
  Names names;
  for (const char* list : {"footprints", "symbols"})
    for (const Json& item : library[list].items())
      for (const char* key : {"name", "component"}) names.insert(name_text(item[key]));
  return names;
}

/// Those of the footprints or symbols that are `wanted`; all without a list.
template <typename Lint>
int lint_all(const Json& items, const std::optional<Names>& wanted, Lint lint) {
  int checked = 0;
  for (const Json& item : items.items()) {
    const std::string name = name_text(item["name"]);
    // No list selects everything, an empty list nothing. A match on the component takes in every
    // item that has it.
    if (wanted && !wanted->contains(name) && !wanted->contains(name_text(item["component"]))) continue;
    ++checked;
    lint(item, name);
  }
  return checked;
}

// Compares the severity as text, so findings that came in with the library count like those made
// here. One with some other severity is in no total.
int lint_count_severity(const Json& findings, Severity severity) {
  const Json::Array& items = findings.items();
  return static_cast<int>(std::ranges::count_if(
      items, [&](const Json& finding) { return finding["severity"].as_text() == severity_text(severity); }));
}

/// The value itself when it is a list, else an empty one.
Json list_or_empty(const Json& value) { return value.is_array() ? value : Json::array(); }

Json liblint_rules() {
  Json rules = Json::array();
  for (const LintRule& rule : kRules) {
    rules.push_back(Json::object({{"kind", rule.kind}, {"rule", rule.id}, {"severity", severity_text(rule.severity)}}));
  }
  return rules;
}

}  // namespace

Json engine_lint_library(const CheckInput& input) {
  const Json& library = input["library"];
  if (!library.is_object()) {
    return engine_fail("bad_args", "library is required: {footprints?, symbols?, unread?, findings?}");
  }
  const Json &footprints = library["footprints"], &names = input.args()["names"];
  const std::vector<std::string> known = known_names(
      input.args(), "names", [all = names_in(library)](const std::string& name) { return all.contains(name); });
  // An answer about none of them would call them clean.
  if (known.empty() && !names.empty())
    return engine_fail("not_found", fill("no footprint or symbol of the library is called {}", {json_text(names)}));
  // Stays unset unless "names" is an array, and unset means that everything is checked.
  std::optional<Names> wanted;
  if (names.is_array()) wanted.emplace(known.begin(), known.end());
  std::optional<FootprintIndex> index;
  // Covers all footprints and not just the wanted ones: a wanted symbol may link to a footprint
  // nobody asked about, which would otherwise be reported as not found.
  if (footprints.is_array()) index.emplace(footprints.items());

  // Starts with the findings the caller brought along, so their errors also count against "ok".
  LintAnswer found{list_or_empty(library["findings"])};
  int checked = lint_all(footprints, wanted, [&](const Json& footprint, const std::string& name) {
    lint_footprint(footprint, Findings(found, "footprint", name));
  });
  checked += lint_all(library["symbols"], wanted, [&](const Json& symbol, const std::string& name) {
    lint_symbol(symbol, index ? &*index : nullptr, Findings(found, "symbol", name));
  });

  const Json unread = list_or_empty(library["unread"]);
  const int errors = lint_count_severity(found.findings, Severity::error);
  // "ok" needs zero errors and nothing unread: a library with warnings alone passes, while one
  // unread entry makes it false even without a finding. The counts have to be taken after both
  // passes above, which are still adding findings.
  return Json::object({{"success", true},
                       {"ok", errors == 0 && unread.empty()},
                       {"checked", checked},
                       {"errors", errors},
                       {"warnings", lint_count_severity(found.findings, Severity::warning)},
                       {"infos", lint_count_severity(found.findings, Severity::info)},
                       {"findings", found.findings},
                       {"unread", unread},
                       {"rules", liblint_rules()},
                       {"alsoFound", found.also_found},
                       {"_hint", kHint}});
}

}  // namespace eda
