// The 3D body of a part, as a STEP file, from its package family and the
// dimensions of its datasheet.

#include <algorithm>
#include <cmath>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/checks.h"
#include "eda-checks/writers/body_families.h"
#include "eda-checks/writers/marking.h"
#include "eda-checks/writers/step_file.h"

namespace eda {
namespace {

// Far beyond any package; each lead or character costs some 10 kB of text.
constexpr double kMostLeads = 4096, kLargestMm = 1000;
constexpr std::size_t kLongestMarking = 200;

constexpr std::string_view kHint =
    "The body is in the package's own frame (IPC-7351 zero orientation, pin 1 top-left, seated on z = 0). Write text "
    "to a .step file and attach it (add_body). Compare bboxMm with the datasheet's body size before attaching it.";

Json unknown_family(const Json& family) {
  Json names = Json::array();
  for (const BodyFamily& known : body_family_table()) names.push_back(known.name);
  Json answer = engine_fail("unknown_family", fill("family {} is not one the engine makes", {json_text(family)}));
  answer.set("families", names);
  return answer;
}

bool is_count(std::string_view key) { return key == "pins" || key == "rows" || key == "cols"; }

/// One of them, as the body is built with it.
Json read_dimension(const BodyFamily& family, const Json& given, std::string_view key) {
  if (!is_count(key)) {
    const double number = exact_number(given, key, 0);
    if (!(number >= 0)) throw BadArgument(key, given[key], "0 or more");
    return given[key].is_integer() ? given[key] : Json(number);
  }
  const std::int64_t count = exact_count(given, key, 1);
  const int step = key == "pins" ? family.pins_step : 1;
  if (count < 1 || count % step != 0)
    throw BadArgument(key, given[key], step > 1 ? fill("a multiple of {}", {std::to_string(step)}) : "1 or more");
  return count;
}

/// Datasheets give more than a body is made of; but "pin" may be meant for "pins".
void ignore_dimension(const BodyFamily& family, const Json& given, std::string_view key) {
  std::vector<std::string> known;
  for (const auto& [name, usual] : family.dimensions.members()) known.push_back(name);
  if (const std::string meant = slip_of(key, known, given); !meant.empty())
    throw BadArgument(key, fill("isn't known here. Did you mean {}?", {meant}));
  const ArgumentPlace place("dimensionsMm");
  ignore_argument(key, given[key]);
}

/// Where a datasheet tells length, width and height as L, W and H, that L is no terminal's.
Json in_own_letters(const BodyFamily& family, const Json& given) {
  Json own = Json::object();
  for (const auto& [key, value] : given.members()) {
    const auto other = std::ranges::find(family.other_letters, key, [](const auto& letters) { return letters.first; });
    const bool is_own = other == family.other_letters.end() || !given[other->second].is_null() ||
                        (family.dimensions.contains(key) && given["W"].is_null());
    own.set(is_own ? std::string_view(key) : other->second, value);
  }
  return own;
}

/// Parts without pins have a terminal at each end. What the caller doesn't tell of it shrinks with a small part.
void fit_terminals(const BodyFamily& family, const Json& given, Json& dimensions) {
  const double length = dimensions["D"].as_double(), terminal = dimensions["L"].as_double();
  if (dimensions.contains("pins") || 2 * terminal < length) return;
  if (given["L"].is_null()) {
    if (terminal > 0) dimensions.set("L", round_mm(terminal * length / family.dimensions["D"].as_double()));
  } else if (2 * terminal > length) {
    throw BadArgument("L", given["L"], "a terminal's length, at most half of the part's length D");
  }
}

/// The same for the exposed pad below a part that is smaller than usual.
void fit_exposed_pad(const BodyFamily& family, const Json& given, Json& dimensions) {
  const auto size = [&](std::string_view key) { return dimensions[key].as_double(); };
  if (size("D2") <= size("D") && size("E2") + 2 * size("L") <= size("E")) return;
  for (const auto& [pad, side] : {std::pair{"D2", "D"}, std::pair{"E2", "E"}})
    if (given[pad].is_null() && dimensions.contains(pad))
      dimensions.set(pad, round_mm(size(pad) * std::min(size(side) / family.dimensions[side].as_double(), 1.0)));
}

/// The family's usual dimensions with the caller's numbers over them.
Json merged_dimensions(const BodyFamily& family, const Json& given) {
  Json dimensions = family.dimensions;
  try {
    for (const auto& [key, value] : given.members()) {
      if (value.is_null()) continue;
      if (family.dimensions.find(key))
        dimensions.set(key, read_dimension(family, given, key));
      else
        ignore_dimension(family, given, key);
    }
    fit_terminals(family, given, dimensions);
    fit_exposed_pad(family, given, dimensions);
  } catch (const BadArgument& fault) {
    throw fault.within("dimensionsMm");
  }
  return dimensions;
}

/// What is wrong with the sizes asked for; empty when they can be built.
std::string find_excess(const Json& dimensions, std::string_view marking) {
  const auto count = [&](std::string_view key) { return std::max(dimensions[key].as_double(), 1.0); };
  if (!(count("pins") <= kMostLeads && count("rows") * count("cols") <= kMostLeads))
    return fill("dimensionsMm asks for more than {} leads", {std::to_string(static_cast<int>(kMostLeads))});
  for (const auto& [key, value] : dimensions.members())
    if (key != "pins" && !(std::abs(value.as_double()) <= kLargestMm))
      return fill("dimensionsMm.{} is beyond {} mm", {key, std::to_string(static_cast<int>(kLargestMm))});
  if (char_count(marking) > kLongestMarking)
    return fill("marking is longer than {} characters", {std::to_string(kLongestMarking)});
  return {};
}

/// As the body was made, and behind that the numbers that it has no use for.
Json told_dimensions(Json dimensions, const Json& given) {
  for (const auto& [key, value] : given.members())
    if (value.is_number() && !dimensions.find(key)) dimensions.set(key, value);
  return dimensions;
}

std::string marking_text(const Json& args) {
  const std::string text = replace_all(text_arg(args, "marking"), "\\n", "\n");
  return trim(text).empty() ? std::string() : text;
}

}  // namespace

Json engine_generate_body(const CheckInput& input) {
  const Json& args = input.args();
  const BodyFamily* family = find_body_family(text_arg(args, "family"));
  if (!family) return unknown_family(args["family"]);
  const Json given = in_own_letters(*family, exact_object(args, "dimensionsMm"));
  const Json dimensions = merged_dimensions(*family, given);
  const std::string marking = marking_text(args);
  if (const std::string excess = find_excess(dimensions, marking); !excess.empty())
    return engine_fail("bad_args", excess);

  std::vector<BodySolid> solids = family->solids(dimensions);
  const BodyBox box = body_bbox(solids);
  const bool engraved = word_arg(args, "markingStyle", {"raised", "engraved"}) == "engraved";
  Json style, not_applied = Json::array();
  if (!marking.empty()) {
    const BodySolid& carrier = solids[family->name == "ecap" ? 1 : 0];  // the top of the can
    Marking drawn = body_marking_strokes(marking, engraved, carrier);
    std::move(drawn.strokes.begin(), drawn.strokes.end(), std::back_inserter(solids));
    if (!drawn.not_drawn.empty())
      not_applied.push_back("marking characters the font does not draw: " + drawn.not_drawn);
    style = engraved ? "engraved (a 5 um layer flush on the top; the body is not cut)" : "raised 30 um";
  }
  const std::string name = replace_all(text_arg(args, "name", family->name), "'", "");
  return Json::object({{"success", true},
                       {"text", body_step_text(name, solids)},
                       {"family", family->name},
                       {"dimensionsMm", told_dimensions(dimensions, given)},
                       {"solids", solids.size()},
                       {"bboxMm", Json::object({{"x", round_mm(box.x1 - box.x0)},
                                                {"y", round_mm(box.y1 - box.y0)},
                                                {"z", round_mm(box.z1 - box.z0)}})},
                       {"bodies", Json::array({Json::object({{"x0", round_mm(box.x0)},
                                                             {"y0", round_mm(box.y0)},
                                                             {"x1", round_mm(box.x1)},
                                                             {"y1", round_mm(box.y1)},
                                                             {"z0", round_mm(box.z0)},
                                                             {"z1", round_mm(box.z1)}})})},
                       {"marking", marking.empty() ? Json() : Json(marking)},
                       {"markingStyle", style},
                       {"notApplied", not_applied},
                       {"writtenFrom", "package dimensions"},
                       {"_hint", kHint}});
}

}  // namespace eda
