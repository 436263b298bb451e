// What a check is given (its arguments, the board and the board's companions)
// and how it answers a failure.
#pragma once

#include <chrono>
#include <memory>
#include <string_view>

#include "core/base/json.h"
#include "eda-checks/base/board_model.h"

namespace eda {

/// One JSON object with the members `args`, `board`, `stack`, `rules`, `pours`,
/// `bodies`, `silk` and so on; any of them may be missing. The object is
/// borrowed and must outlive this and everything read from it.
class CheckInput {
 public:
  CheckInput(const Json& input, std::chrono::sys_seconds now);

  /// The check's arguments; reading a member of missing arguments gives null.
  const Json& args() const { return *args_; }
  std::chrono::sys_seconds now() const { return now_; }
  const Json& operator[](std::string_view member) const { return (*input_)[member]; }

  /// The same board and companions, read no second time, with other arguments.
  /// `args` must outlive the result.
  CheckInput with_args(const Json& args) const;
  CheckInput with_args(Json&& args) const = delete;

 private:
  friend const BoardModel* find_board(const CheckInput& input);

  const Json* input_;
  const Json* args_;
  std::chrono::sys_seconds now_;
  std::shared_ptr<std::optional<BoardModel>> board_;  // read by the first who asks
};

/// The companion itself, also when it is passed inside the reply that carried
/// it (`data`). Null when it is missing.
const Json& engine_companion(const CheckInput& input, std::string_view name);

/// Null when the input has no board.
const BoardModel* find_board(const CheckInput& input);
/// For checks that need one. They end with the failed board read that was passed as `board`, or ask for one.
const BoardModel& engine_board(const CheckInput& input);

inline const Json& engine_stack(const CheckInput& input) { return engine_companion(input, "stack"); }
/// Empty when the companion is missing or holds no list. The same for pours.
const Json::Array& engine_rules(const CheckInput& input);
const Json::Array& engine_pours(const CheckInput& input);
/// Whether the tool has poured this drawn pour: its copper is then among the
/// regions of `pours`, and away from the edge as drawn.
bool is_poured(const Polygon& polygon, const Json::Array& pours);
/// Null when the companion is missing or holds no list: that differs from an empty list.
const Json::Array* engine_sheet_parts(const CheckInput& input);

/// {success: false, errorCode, error}
Json engine_fail(std::string_view code, std::string_view message);

/// Thrown, it ends the check with this answer.
struct CheckEnd {
  Json answer;
};
[[noreturn]] void refuse(std::string_view code, std::string_view message);

/// A length among the arguments by which copper is planned: below 0 it would lie on the wrong side.
double length_arg(const Json& args, std::string_view key, double fallback);

}  // namespace eda
