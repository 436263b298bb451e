// Names that a caller gives, of parts, nets, layers and rules. Where none of them is known the check is refused: a
// filter that fits nothing would make every answer look clean.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "eda-checks/base/board_model.h"

namespace eda {

/// Those that aren't parts of the board.
std::vector<std::string> missing_parts(const BoardModel& board, const std::vector<std::string>& refs);
/// The answer of a check that was asked about them.
Json no_such_parts(const std::vector<std::string>& refs);

/// The label of the pad that an argument names, in whichever way answers do: "U1.3", a route's stop {pad: "U1.3"}, or
/// its row in a list, with the label as `key`.
std::optional<std::string> pad_arg(const Json& args, std::string_view key);

/// The check ends where the board lacks the net, or one of them.
void require_net(const BoardModel& board, const std::string& net);
void require_nets(const BoardModel& board, const std::vector<std::string>& nets);
/// In any letter case. All are, on a board that doesn't list its nets.
bool has_net(const BoardModel& board, std::string_view name);

/// Those of the list that are known. The others are told as ignored arguments.
std::vector<std::string> known_names(const Json& args, std::string_view key,
                                     const std::function<bool(const std::string&)>& is_known);
/// Whether there are names in the list, and none of them is `known`.
bool names_only_unknown(const Json& args, std::string_view key, const std::vector<std::string>& known);

}  // namespace eda
