/*
 * Gives checks their view of the input: it finds the companions, reads the board when it is first
 * asked for and turns failures into answers. Companions may come bare or wrapped in a reply, and
 * both forms pass through the same unwrapping. Copies of an input share one slot for the board, so
 * whichever asks first fills it for the others.
 */
#include "eda-checks/base/check_input.h"

#include <algorithm>

#include "core/base/arguments.h"

namespace eda {
namespace {

/// The list under `inner`, or the companion itself when it has no such member.
const Json& list_of(const CheckInput& input, std::string_view companion, std::string_view inner) {
  const Json& value = engine_companion(input, companion);
  const Json* list = value.find(inner);
  return list ? *list : value;
}

}  // namespace

CheckInput::CheckInput(const Json& input, std::chrono::sys_seconds now)
    : input_(&input), args_(&input["args"]), now_(now), board_(std::make_shared<std::optional<BoardModel>>()) {}

CheckInput CheckInput::with_args(const Json& args) const {
  CheckInput other = *this;
  other.args_ = &args;
  return other;
}

const Json& engine_companion(const CheckInput& input, std::string_view name) {
  const Json& value = input[name];
  const Json& data = value["data"];
  return data.is_object() ? data : value;
}

const BoardModel* find_board(const CheckInput& input) {
  const Json& board = engine_companion(input, "board");
  // A board without a `success` member counts as read; only an explicit false makes it a failure.
  if (board.is_null() || board["success"].is_false()) return nullptr;
  if (!*input.board_) *input.board_ = read_board(board);
  // The pointer stays valid as long as one of the inputs that share the slot lives.
  return &**input.board_;
}

const BoardModel& engine_board(const CheckInput& input) {
  if (const BoardModel* board = find_board(input)) return *board;
  // find_board gives null for a missing board or a failed read, so what is not null here is the
  // failed reply, which becomes the answer unchanged.
  const Json& failed_read = engine_companion(input, "board");
  if (!failed_read.is_null()) throw CheckEnd{failed_read};
  refuse("bad_args", "the input has no board: pass the board model (routing_state) as board");
}

const Json::Array& engine_rules(const CheckInput& input) { return list_of(input, "rules", "rules").items(); }

const Json::Array& engine_pours(const CheckInput& input) { return list_of(input, "pours", "zones").items(); }

bool is_poured(const Polygon& polygon, const Json::Array& pours) {
  // Net and layer are compared as the JSON values of both records, not as the board's numbers.
  const Json &net = (*polygon.json)["net"], &layer = (*polygon.json)["layer"];
  return is_pour(polygon) && std::ranges::any_of(pours, [&](const Json& pour) {
           return pour["filled"].is_true() && pour["layer"] == layer && pour["net"] == net;
         });
}

const Json::Array* engine_sheet_parts(const CheckInput& input) {
  const Json& parts = list_of(input, "sheetParts", "components");
  return parts.is_array() ? &parts.items() : nullptr;
}

Json engine_fail(std::string_view code, std::string_view message) {
  return Json::object({{"success", false}, {"errorCode", code}, {"error", message}});
}

void refuse(std::string_view code, std::string_view message) { throw CheckEnd{engine_fail(code, message)}; }

double length_arg(const Json& args, std::string_view key, double fallback) {
  const std::optional<double> length = exact_number(args, key);
  // Written as a negation so that NaN is refused too; 0 is allowed. The fallback is not tested.
  if (length && !(*length >= 0)) throw BadArgument(key, args[key], "0 or more");
  return length.value_or(fallback);
}

}  // namespace eda
