#include "eda-checks/base/given_names.h"

#include <algorithm>

#include "core/base/text.h"
#include "eda-checks/base/check_input.h"

namespace eda {
namespace {

template <typename IsKnown>
std::string unknown_names(const std::vector<std::string>& names, IsKnown is_known) {
  std::vector<std::string> unknown;
  std::copy_if(names.begin(), names.end(), std::back_inserter(unknown),
               [&](const std::string& name) { return !is_known(name); });
  return join(unknown, ", ");
}

}  // namespace

Json no_such_parts(const BoardModel& board, const std::vector<std::string>& refs) {
  const std::string unknown = unknown_names(refs, [&](const std::string& ref) {
    const auto is_meant = [&](const auto& item) { return ascii_iequals(board.ref(item), trim(ref)); };
    return std::ranges::any_of(board.components, is_meant) || std::ranges::any_of(board.pads, is_meant);
  });
  return unknown.empty() ? Json() : engine_fail("no_such_part", fill("not parts on this board: {}", {unknown}));
}

Json no_such_nets(const BoardModel& board, const std::vector<std::string>& nets) {
  const Json& known = (*board.json)["nets"];
  if (!known.is_array()) return Json();
  const std::string unknown = unknown_names(nets, [&](const std::string& name) {
    return std::ranges::any_of(known.items(), [&](const Json& net) { return ascii_iequals(net.as_text(), name); });
  });
  if (unknown.empty()) return Json();
  Json failure = engine_fail("no_such_net", fill("not nets on this board: {}", {unknown}));
  failure.set("nets", known);
  return failure;
}

}  // namespace eda
