// How everybody reads what a caller asked for: a verb's arguments, and the lists and records within them.
//
// What is missing or null reads as nothing, or as the fallback. So does what can't be read as what it must be, and the
// answer names it under ignoredArguments. But BadArgument is thrown, which refuses the verb by the argument's name,
// - for a number with something behind it ("0.6mm", "0,95"): no size becomes another,
// - by the readers called exact_..., and by those of places and records: they are for what copper or a body is made of.
// Never read an argument as a bare JSON value: a drill of "0,95" would then count as no drill. Only a verb's own flags
// are true or false when its handler gets them (bridge/accepted_args.h).
//
// `arg_...` gives nothing without the argument, `..._arg` the fallback.
//
// A number and a flag may stand in quotes, and a whole number for a text (pad 1, net 5). Answers of Fusion and files
// are no arguments; the lenient readers of members.h are for them.
#pragma once

#include <cstdint>
#include <exception>
#include <initializer_list>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/ignored_arguments.h"
#include "core/base/json.h"

/// what() is the sentence for the caller, with the name and the value.
class BadArgument : public std::runtime_error {
 public:
  /// `must_be` completes "drillMm must be ...".
  BadArgument(std::string_view name, const Json& value, std::string_view must_be);
  /// `fault` completes "drillMm ...".
  BadArgument(std::string_view name, std::string_view fault);
  /// The same fault told with its place: "pads[2]" makes drillMm pads[2].drillMm.
  BadArgument within(std::string_view place) const;

 private:
  std::string name_, fault_;
};

/// The text, an empty one included.
std::optional<std::string> arg_str(const Json& args, std::string_view key);
/// The first of the keys that is there.
std::optional<std::string> arg_str(const Json& args, std::initializer_list<std::string_view> keys);
std::string text_arg(const Json& args, std::string_view key, std::string_view fallback = {});
/// The text under the first key that holds one; refused under the first key's name when there is none.
std::string required_text_arg(const Json& args, std::initializer_list<std::string_view> keys);
/// One of these words, in any letter case; given back as it stands in the list.
std::string word_arg(const Json& args, std::string_view key, const std::vector<std::string>& words,
                     std::string_view fallback = {});
/// The same, with any other word refused.
std::string exact_word(const Json& args, std::string_view key, const std::vector<std::string>& words,
                       std::string_view fallback = {});

std::optional<bool> arg_flag(const Json& args, std::string_view key);
bool flag_arg(const Json& args, std::string_view key, bool fallback = false);
std::optional<bool> exact_flag(const Json& args, std::string_view key);

std::optional<double> arg_number(const Json& args, std::string_view key);
double number_arg(const Json& args, std::string_view key, double fallback = 0);
std::optional<double> exact_number(const Json& args, std::string_view key);
double exact_number(const Json& args, std::string_view key, double fallback);
std::int64_t int_arg(const Json& args, std::string_view key, std::int64_t fallback = 0);
/// A whole number of 0 or more.
std::int64_t count_arg(const Json& args, std::string_view key, std::int64_t fallback);
std::int64_t exact_count(const Json& args, std::string_view key, std::int64_t fallback);

/// The elements of a list; none without it.
const Json::Array& list_arg(const Json& args, std::string_view key);
/// The same for a list of objects; whatever else is refused.
const Json::Array& rows_arg(const Json& args, std::string_view key);
/// An object, or null without it.
const Json& object_arg(const Json& args, std::string_view key);
const Json& exact_object(const Json& args, std::string_view key);

/// The one of the `known` names that `name` is a slip of, such as "widht" or "size" for sizeMm, and that `given`
/// doesn't have; else empty.
std::string slip_of(std::string_view name, const std::vector<std::string>& known, const Json& given);
/// The record with a part under `ref` and its footprint under `footprint`, whatever the answer that told them calls
/// them.
Json part_in_own_words(const Json& record);
/// Tells of the record's members that aren't known as ignored; a slip of a known one is refused.
void check_members(const Json& record, std::initializer_list<std::string_view> known);
/// For calls that write, where the default is taken for what they write on: refused when a text among the arguments was
/// ignored, which may have been its name. `argument` is how it is named.
void check_default_target(std::string_view argument);

/// The number at this place of a list, told and refused as "at[1]".
std::optional<double> number_in_list(const Json& args, std::string_view key, std::size_t index);
/// A list of exactly so many numbers, such as [x, y].
std::optional<std::vector<double>> arg_numbers(const Json& args, std::string_view key, std::size_t count);
/// A list of such lists, [[x, y], ...]; none without it.
std::vector<std::vector<double>> number_rows_arg(const Json& args, std::string_view key, std::size_t count);
/// The texts of a list; its other elements are ignored.
std::optional<std::vector<std::string>> arg_texts(const Json& args, std::string_view key);
std::vector<std::string> texts_arg(const Json& args, std::string_view key);
/// "A;B; C" or ["A", "B", "C"] as names: trimmed, and none of them empty.
std::vector<std::string> names_arg(const Json& args, std::string_view key, std::string_view separator);

/// A path; nothing when it is empty. Callers write backslashes or slashes; it goes on with slashes only.
std::optional<std::string> arg_path(const Json& args, std::string_view key);
/// The path under the first key that holds one; empty when none does.
std::string path_arg(const Json& args, std::initializer_list<std::string_view> keys);

/// Hands the records of a list to `read`, one after the other. What is refused in one is told with its place.
template <typename Read>
void for_each_row(const Json& args, std::string_view key, Read read) {
  std::size_t number = 0;
  for (const Json& row : rows_arg(args, key)) {
    try {
      const ArgumentPlace place(std::string(key) + "[" + std::to_string(number) + "]");
      read(row);
    } catch (const BadArgument& fault) {
      throw fault.within(std::string(key) + "[" + std::to_string(number) + "]");
    }
    ++number;
  }
}

/// What was thrown while a verb ran, as its answer: an argument that can't be read is refused by its name, and one that
/// fits several things with their list (core/base/choice.h). Anything else is the program's own fault.
Json thrown_failure(std::string_view verb, const std::exception& error);
