/*
 * Walks a value and its schema together and stops at the first failure. `mech_validate_args` is
 * both the entry and the recursion: it hands the value to one helper for each kind of rule, and
 * the helpers for variants, items and members call it again for the parts, the last two with a
 * longer path. Under the path "args", a text in second place of the number array `points` gives
 * "args.points[1] must be number". Nothing is kept between calls.
 */
#include "core/mech/validate.h"

#include <algorithm>
#include <cmath>

#include "core/base/text.h"
#include "core/mech/canonical.h"

namespace {

using Verdict = std::optional<ValidationFailure>;

// The longest array that passes when the schema gives no `maxItems`. It is a double because counts
// are compared as doubles.
constexpr double kMostItems = 10'000;
constexpr std::string_view kEnvelope[] = {"op", "sessionId", "operationId", "target"};

struct JsonType {
  std::string_view name;
  bool (Json::*holds)() const;
};

constexpr JsonType kTypes[] = {
    {"object", &Json::is_object}, {"string", &Json::is_text},     {"boolean", &Json::is_bool},
    {"number", &Json::is_number}, {"integer", &Json::is_integer}, {"array", &Json::is_array},
};

ValidationFailure invalid(std::string_view pattern, std::initializer_list<std::string_view> values) {
  return {"invalid_input", fill(pattern, values)};
}

bool is_among(const Json& value, const Json& choices) {
  return std::ranges::any_of(choices.items(), [&](const Json& choice) { return json_equal(choice, value); });
}

/// The one variant that the value names by its `type` or `action`; null when it names none, or several.
const Json* named_variant(const Json& value, const Json::Array& variants) {
  // `type` goes first; `action` gets its turn when `type` is missing, or fits no variant or
  // several. `is_named` dereferences `name`, so the null test has to stand before the count.
  for (const char* discriminator : {"type", "action"}) {
    const Json* name = value.find(discriminator);
    const auto is_named = [&](const Json& variant) {
      return is_among(*name, variant["properties"][discriminator]["enum"]);
    };
    if (name && std::ranges::count_if(variants, is_named) == 1) return &*std::ranges::find_if(variants, is_named);
  }
  return nullptr;
}

Verdict check_variants(const Json& value, const Json& variants, const std::string& path) {
  if (!variants.is_array()) return std::nullopt;
  // With the variant known, its own message comes through, which tells more than the general one
  // below.
  if (const Json* variant = named_variant(value, variants.items())) return mech_validate_args(value, *variant, path);
  const auto fits = [&](const Json& variant) { return !mech_validate_args(value, variant, path); };
  // No fitting variant and two fitting ones are both failures.
  if (std::ranges::count_if(variants.items(), fits) == 1) return std::nullopt;
  return invalid("{} must match exactly one supported schema variant", {path});
}

Verdict check_type(const Json& value, std::string_view name, const std::string& path) {
  const auto type = std::ranges::find(kTypes, name, &JsonType::name);
  // A type that isn't in the table is a matter of the schema and not of the value, hence the other
  // code.
  if (type == std::end(kTypes)) return ValidationFailure{"mechanical_failed", fill("'{}'", {name})};
  if (!(value.*type->holds)()) return invalid("{} must be {}", {path, name});
  return std::nullopt;
}

Verdict check_bounds(double number, const Json& schema, const std::string& path) {
  // No number keeps a bound that isn't one.
  const auto bound = [&](const char* keyword, double without) {
    // A missing keyword gives an infinity, which finite numbers keep. A bound that isn't a number
    // gives NaN, and comparisons with NaN are false; the conditions below ask for the negation of
    // "is within", so they refuse then. Written the other way round, they would let the value
    // pass.
    return schema.contains(keyword) ? schema[keyword].as_double(NAN) : without;
  };
  // With an `exclusiveMinimum` of 0, the number 0 fails and 0.5 passes.
  if (!(number > bound("exclusiveMinimum", -HUGE_VAL) && number >= bound("minimum", -HUGE_VAL)))
    return invalid("{} is too small", {path});
  if (!(number <= bound("maximum", HUGE_VAL))) return invalid("{} is too large", {path});
  return std::nullopt;
}

Verdict check_items(const Json::Array& items, const Json& schema, const std::string& path) {
  const auto count = static_cast<double>(items.size());
  if (count < schema["minItems"].as_double() || count > schema["maxItems"].as_double(kMostItems))
    return invalid("{} has an invalid item count", {path});
  for (std::size_t i = 0; i < items.size(); ++i)
    if (Verdict wrong = mech_validate_args(items[i], schema["items"], fill("{}[{}]", {path, std::to_string(i)})))
      return wrong;
  return std::nullopt;
}

Verdict check_members(const Json& object, const Json& schema, const std::string& path) {
  if (static_cast<double>(object.size()) < schema["minProperties"].as_double())
    return invalid("{} requires at least one property", {path});
  // Missing members are reported before unknown or wrong ones.
  for (const Json& name : schema["required"].items())
    if (name.is_text() && !object.contains(name.as_text())) return invalid("{}.{} is required", {path, name.as_text()});

  const Json &declared = schema["properties"], &others = schema["additionalProperties"];
  const auto is_declared = [&](const Json::Member& member) { return declared.contains(member.first); };
  if (others.is_false() && !std::ranges::all_of(object.members(), is_declared))
    return invalid("{} has unknown fields", {path});
  // Declared members have a pass of their own, so a failure in one of them is reported even if an
  // undeclared member with a failure stands earlier in the object.
  for (const auto& [name, value] : object.members())
    if (const Json* shape = declared.find(name))
      if (Verdict wrong = mech_validate_args(value, *shape, fill("{}.{}", {path, name}))) return wrong;
  for (const auto& [name, value] : object.members())
    if (!declared.contains(name))
      if (Verdict wrong = mech_validate_args(value, others, fill("{}.{}", {path, name}))) return wrong;
  return std::nullopt;
}

}  // namespace

std::optional<ValidationFailure> mech_validate_args(const Json& value, const Json& schema, const std::string& path) {
  const std::string& type = schema["type"].as_text();
  Verdict wrong = check_variants(value, schema["oneOf"], path);
  // The type comes before bounds, items and members, because these read the value as a number, an
  // array or an object. A schema whose `type` isn't a text demands no type.
  if (!wrong && schema["type"].is_text()) wrong = check_type(value, type, path);
  if (!wrong && (type == "number" || type == "integer")) wrong = check_bounds(value.as_double(), schema, path);
  if (!wrong && type == "array") wrong = check_items(value.items(), schema, path);
  if (!wrong && schema["enum"].is_array() && !is_among(value, schema["enum"]))
    wrong = invalid("{} has an unsupported value", {path});
  if (!wrong && type == "object") wrong = check_members(value, schema, path);
  return wrong;
}

// Looks at the top level only and keeps the order of the request.
std::vector<std::string> mech_unknown_field(const Json& request, const Json& schema) {
  std::vector<std::string> unknown;
  for (const auto& [key, value] : request.members())
    if (!schema["properties"].contains(key) && std::ranges::find(kEnvelope, key) == std::end(kEnvelope))
      unknown.push_back(key);
  return unknown;
}
