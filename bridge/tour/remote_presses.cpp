#include "bridge/tour/remote_presses.h"

#include <algorithm>

#include "bridge/tour/captions.h"
#include "bridge/tour/remote_panel.h"
#include "bridge/tour/tour.h"
#include "bridge/tour/voice.h"
#include "core/base/text.h"
#include "core/system/clock.h"

namespace {

constexpr double kDebounceSeconds = 3;

struct Button {
  std::string_view name;
  std::string_view action;  // empty for what is applied at once
  std::string_view acknowledgement;
};

constexpr Button kButtons[] = {
    {"play", "play", "Remote: playing"},
    {"resume", "play", "Remote: playing"},
    {"pause", "pause", "Remote: pausing"},
    {"next", "next", "Remote: next"},
    {"back", "prev", "Remote: back"},
    {"prev", "prev", "Remote: back"},
    {"stop", "exit", "Remote: stopping the tour"},
    {"exit", "exit", "Remote: stopping the tour"},
    {"mute", "", "Remote: muted"},
    {"unmute", "", "Remote: narration back on"},
};

const Button* find_button(std::string_view name) {
  const auto found = std::ranges::find(kButtons, name, &Button::name);
  return found == std::end(kButtons) ? nullptr : found;
}

void log_press(Tour& tour, const std::string& button, const Json& at, std::string_view source) {
  const std::lock_guard lock(tour.mutex);
  if (tour.record.is_null()) return;
  Json press = Json::object({{"button", button}, {"at", at}, {"via", source}});
  tour.record.set("lastPress", press);
  press.set("beat", tour.record["beatIndex"]);
  press.set("step", tour.record["step"]);
  tour.record.member("presses").push_back(std::move(press));
}

// These three are called with the tour's mutex held.

bool is_waiting(const Tour& tour, const std::string& action) {
  return std::ranges::find(tour.press_queue, action) != tour.press_queue.end();
}

bool is_repeated(const Tour& tour, const std::string& action) {
  const auto last = tour.press_history.find(action);
  return is_waiting(tour, action) || (last != tour.press_history.end() && now_secs() - last->second < kDebounceSeconds);
}

/// A stop is final from this moment, however long the run takes to see it.
void mark_stopped(Tour& tour) {
  tour.stop_requested = true;
  tour.closing = true;
  tour.panel_retired = true;
  tour.record.merge(Json::object({{"stopping", true},
                                  {"done", true},
                                  {"exited", true},
                                  {"step", "done"},
                                  {"stepLabel", "Tour stopped"},
                                  {"tourDocsClosed", kClosing}}));
  tour.press_queue = {"exit"};
  tour.hiding_panel = std::async(std::launch::async, [&tour] { tour_panel_hide(tour); });
}

/// False for a late or repeated press. One step, so that of two presses at the same moment only one gets through.
bool accept(Tour& tour, const std::string& action) {
  const std::lock_guard lock(tour.mutex);
  if (!tour.record["done"].is_false() || is_repeated(tour, action)) {
    if (!tour.record.is_null()) tour.record.set("debouncedPresses", tour.record["debouncedPresses"].as_int() + 1);
    return false;
  }
  tour.press_history[action] = now_secs();
  if (action == "exit") mark_stopped(tour);
  return true;
}

/// No action waits twice, so the queue stays short.
void enqueue(Tour& tour, const std::string& action) {
  const std::lock_guard lock(tour.mutex);
  if (!tour.stop_requested && !is_waiting(tour, action)) tour.press_queue.push_back(action);
}

}  // namespace

bool is_tour_button(std::string_view button) { return find_button(button) != nullptr; }

Json tour_remote_press(Tour& tour, std::string_view pressed, const Json& at, std::string_view source) {
  const std::string name = lower(pressed);
  log_press(tour, name, at, source);
  const Button* button = find_button(name);
  if (!button) return Json::object({{"ignored", name}});
  if (button->action.empty()) {
    tour_acknowledge(tour, button->acknowledgement);
    tour_set_muted(tour, name == "mute", source);
    return Json::object({{"applied", name}});
  }

  const std::string action(button->action);
  if (!accept(tour, action)) return Json::object({{"debounced", action}, {"tourOver", !tour_is_running(tour)}});
  if (action == "exit") {
    narration_end(tour);
    tour_caption_clear(tour);
  } else {
    if (action != "play") narration_stop();
    enqueue(tour, action);
  }
  tour_acknowledge(tour, button->acknowledgement);
  return Json::object({{"queued", action}});
}

std::optional<std::string> tour_press_take(Tour& tour) {
  const std::lock_guard lock(tour.mutex);
  if (tour.press_queue.empty()) return std::nullopt;
  const std::string action = tour.press_queue.front();
  tour.press_queue.pop_front();
  tour.press_history[action] = now_secs();
  return action;
}

void tour_press_put_back(Tour& tour, std::string action) {
  const std::lock_guard lock(tour.mutex);
  tour.press_queue.push_front(std::move(action));
}

bool tour_interrupt_pending(const Tour& tour) {
  const std::lock_guard lock(tour.mutex);
  return tour.stop_requested ||
         std::ranges::any_of(tour.press_queue, [](const std::string& action) { return action != "play"; });
}
