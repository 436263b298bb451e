/*
 * Compares the names that a caller gives with those on the board. `missing_parts` and
 * `known_names` only sort names out and leave the decision to the caller, while `require_net` and
 * `require_nets` end the check by throwing through `refuse_nets`. Parts and nets match in any
 * ASCII letter case.
 */
#include "eda-checks/base/given_names.h"

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/check_input.h"

namespace eda {
namespace {

/// ["A", "B"]
std::string quoted(std::vector<std::string> names) {
  for (std::string& name : names) name = json_text(name);
  return fill("[{}]", {join(names, ", ")});
}

// Sends the board's own nets along with the error, so that the caller can choose from them.
[[noreturn]] void refuse_nets(const BoardModel& board, std::string_view problem) {
  Json failure = engine_fail("no_such_net", problem);
  failure.set("nets", (*board.json)["nets"]);
  throw CheckEnd{std::move(failure)};
}

}  // namespace

std::vector<std::string> missing_parts(const BoardModel& board, const std::vector<std::string>& refs) {
  std::vector<std::string> missing = refs;
  // A designator that only a pad carries counts as a part too. Spaces around a name are ignored in
  // the comparison, but a missing name is returned as it was given.
  std::erase_if(missing, [&](const std::string& ref) {
    const auto is_meant = [&](const auto& item) { return ascii_iequals(board.ref(item), trim(ref)); };
    return std::ranges::any_of(board.components, is_meant) || std::ranges::any_of(board.pads, is_meant);
  });
  return missing;
}

Json no_such_parts(const std::vector<std::string>& refs) {
  return engine_fail("no_such_part", "not parts on this board: " + quoted(refs));
}

std::optional<std::string> pad_arg(const Json& args, std::string_view key) {
  const Json& given = args[key];
  return given.is_object() ? arg_str(given, {"key", "pad"}) : arg_str(args, key);
}

void require_net(const BoardModel& board, const std::string& net) {
  if (!has_net(board, net)) refuse_nets(board, net + " is not a net on this board");
}

void require_nets(const BoardModel& board, const std::vector<std::string>& nets) {
  std::vector<std::string> unknown = nets;
  // Gathers the unknown names before refusing, so that one answer tells them together.
  std::erase_if(unknown, [&](const std::string& name) { return has_net(board, name); });
  if (!unknown.empty()) refuse_nets(board, "not nets on this board: " + quoted(unknown));
}

bool has_net(const BoardModel& board, std::string_view name) {
  const Json& known = (*board.json)["nets"];
  return !known.is_array() ||
         std::ranges::any_of(known.items(), [&](const Json& net) { return ascii_iequals(net.as_text(), name); });
}

std::vector<std::string> known_names(const Json& args, std::string_view key,
                                     const std::function<bool(const std::string&)>& is_known) {
  std::vector<std::string> known;
  const Json::Array& names = list_arg(args, key);
  // Goes by index because an ignored entry is reported by its place: an unknown second name under
  // "nets" is told as nets[1].
  for (std::size_t i = 0; i < names.size(); ++i) {
    // An entry that isn't text is tried as its JSON text, so the number 5 can match a net called
    // "5".
    std::string name = names[i].is_text() ? names[i].as_text() : json_text(names[i]);  // net 5
    if (is_known(name))
      known.push_back(std::move(name));
    else
      ignore_argument(fill("{}[{}]", {key, std::to_string(i)}), names[i]);
  }
  return known;
}

// Only text entries count as names, so a list that is empty or holds just numbers gives false even
// when nothing in it was known.
bool names_only_unknown(const Json& args, std::string_view key, const std::vector<std::string>& known) {
  return known.empty() && std::ranges::any_of(args[key].items(), [](const Json& name) { return name.is_text(); });
}

}  // namespace eda
