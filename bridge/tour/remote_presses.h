// Presses that steer the tour, from the remote panel or from a verb. Mute acts at once;
// play, pause, next, prev and exit wait in a queue until the run can take them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

struct Tour;

/// Whether a press of that button, in lower case, means anything.
bool is_tour_button(std::string_view button);

/// Logs and acknowledges a press. `at` is its stamp, `source` the way that it came. Answers
/// {"queued": action}, {"debounced": action, "tourOver"}, {"applied": button} or {"ignored": button}.
Json tour_remote_press(Tour& tour, std::string_view button, const Json& at, std::string_view source);

/// Takes the action that has waited longest.
std::optional<std::string> tour_press_take(Tour& tour);
/// Undoes `tour_press_take`.
void tour_press_put_back(Tour& tour, std::string action);

/// Whether waits and gestures should end early; a waiting "play" doesn't ask for that.
bool tour_interrupt_pending(const Tour& tour);
