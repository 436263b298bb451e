// What holds Fusion's main thread right now, as far as anybody knows.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"

class HandlerContext;

struct BusyMarker {
  std::string command;
  double started_at = 0;  // seconds since 1970

  /// {"command", "startedAt"}
  Json to_json() const;
};

/// In this order: the program's own long operation, the busy state that the
/// add-in reports, an add-in request in flight for 5 seconds or more. What was
/// begun or sent while Fusion was silent already is no work of Fusion's.
std::optional<BusyMarker> addin_busy_command(HandlerContext& context);
/// The same with a status that the add-in has just given; null when it was silent.
std::optional<BusyMarker> addin_busy_command(HandlerContext& context, const Json& addin_status);

/// Names a long operation for as long as it lives; operations may nest, and the newest is named.
class LongOperation {
 public:
  explicit LongOperation(std::string label);
  ~LongOperation();
  LongOperation(const LongOperation&) = delete;
  LongOperation& operator=(const LongOperation&) = delete;

 private:
  std::uint64_t id_;
};

std::optional<BusyMarker> long_operation_in_progress();
