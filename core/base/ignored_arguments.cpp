/*
 * Collects the names of unusable arguments per thread. Listeners form a stack through outer_, and
 * places form one in a single string that grows and shrinks; both rely on scopes ending in the
 * reverse order of their start.
 */
#include "core/base/ignored_arguments.h"

#include <algorithm>

#include "core/base/one_of.h"

namespace {

thread_local IgnoredArguments* listening = nullptr;
thread_local std::string place;  // ends with a dot

/// Whether it may have named something. Rows of answers also have texts that only tell about their thing.
bool may_be_a_name(std::string_view argument, const Json& value) {
  return !value.as_text().empty() && !is_one_of(argument, {"description", "boughtAs", "numbersFor"});
}

}  // namespace

IgnoredArguments::IgnoredArguments() : outer_(listening) { listening = this; }

IgnoredArguments::~IgnoredArguments() { listening = outer_; }

void ignore_argument(std::string_view name, const Json& value) {
  if (!listening) return;
  // With the place "pads[2]." a drillMm is told as pads[2].drillMm.
  const std::string whole = place + std::string(name);
  if (std::ranges::count(listening->names_, whole)) return;
  listening->names_.push_back(whole);
  if (listening->first_text_.empty() && may_be_a_name(name, value)) listening->first_text_ = whole;
}

void take_ignored(Json& answer) {
  if (!answer.is_object() || !answer.contains("ignoredArguments")) return;
  // The values aren't known here, so null is passed and first_text_ stays as it is.
  for (const Json& name : answer["ignoredArguments"].items()) ignore_argument(name.as_text(), {});
  answer.erase("ignoredArguments");
}

const IgnoredArguments* ignored_arguments() { return listening; }

// The old length is enough to restore the outer place, since inner ones only append.
ArgumentPlace::ArgumentPlace(std::string_view inner) : outer_length_(place.size()) { place.append(inner).append("."); }

ArgumentPlace::~ArgumentPlace() { place.resize(outer_length_); }
