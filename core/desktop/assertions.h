// Dialogs with which Fusion stops in the middle of a command, though there is nothing to decide: its electronics side
// tells of an internal assertion, or of a file that it can't read. The program clicks OK, and remembers what an
// assertion said.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Answers the assertion dialog that is open, if any, unless the user is at it: its message.
std::optional<std::string> fusion_assert_dismiss(HandlerContext& context);

/// Clicks OK in boxes that only tell of an error and hold everybody up until then, as for a file that Fusion can't
/// read. Not in the user's. What they were, as answers carry dialogs.
std::vector<Json> answer_error_boxes(HandlerContext& context);

/// The messages seen at or after that time, oldest first; the last 50 are kept.
std::vector<std::string> assertions_since(HandlerContext& context, double since);

/// Answers save prompts, assertions and error boxes once a second while an add-in command that
/// opens documents is under way, and 12 seconds longer. Does nothing for other commands.
class DialogWatch {
 public:
  DialogWatch(const HandlerContext& context, std::string_view command, double timeout_seconds);
  ~DialogWatch();
  DialogWatch(const DialogWatch&) = delete;
  DialogWatch& operator=(const DialogWatch&) = delete;

 private:
  struct Deadline;
  std::shared_ptr<Deadline> deadline_;
};
