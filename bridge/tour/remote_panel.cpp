#include "bridge/tour/remote_panel.h"

#include "bridge/tour/beat_plan.h"
#include "bridge/tour/remote_presses.h"
#include "bridge/tour/tour.h"
#include "bridge/tour/voice.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kTool = "desktop_demo_panel";
constexpr int kDrainPolls = 3;
constexpr int kHideAttempts = 3;

constexpr const char* kShowReason =
    "Transport for the Fusion tour the user started: play, pause, next, back, mute, stop";
constexpr const char* kHideReason = "The Fusion tour ended; take its remote off the screen";

Json poll(const Tour& tour) { return kelo_call(tour, kTool, Json::object({{"action", "poll"}, {"id", kTourId}}), 6); }

bool is_closed(const std::string& state) { return state == "gone" || state == "stopped"; }

/// What the agent needs only to make the panel.
Json first_show_arguments(const Tour& tour, std::string_view state) {
  Json stops = Json::array();
  for (const PlannedBeat& beat : kTourBeats) stops.push_back(beat.title);
  Json args = Json::object({{"title", "Velquin tour"},
                            {"stops", stops},
                            {"state", state.empty() ? "playing" : state},
                            {"position", "bottom-right"},
                            {"muted", tour.tour_muted.load()}});
  const std::string& own_command = tour.program->addresses.own_command;
  if (!own_command.empty()) args.set("eventCallbackUrl", replace_all(own_command, "/command", "/demo/event"));
  return args;
}

/// Whether the user has moved the mute toggle since the panel last told how it stands. The panel doesn't learn of a
/// mute by verb, which its unmoved toggle must not undo.
bool toggle_was_moved(Tour& tour, const Json& muted) {
  if (!muted.is_bool()) return false;
  const std::lock_guard lock(tour.mutex);
  const bool was_moved = tour.panel_mute_toggle != muted.as_bool();
  tour.panel_mute_toggle = muted.as_bool();
  return was_moved;
}

void follow_toggle(Tour& tour, const Json& muted, std::string_view source) {
  if (muted.as_bool() != tour.tour_muted) tour_set_muted(tour, muted.as_bool(), source);
}

/// False for a press that is known already. One without a stamp is always new.
bool note_stamp(Tour& tour, const Json& event) {
  const Json& at = event["at"];
  const std::string stamp = at.is_integer()  ? json_text(at)
                            : at.is_number() ? plain_number_text(at.as_double())
                                             : at.as_text();
  const std::lock_guard lock(tour.mutex);
  return stamp.empty() || tour.callback_stamps.insert(stamp).second;
}

Json press(Tour& tour, const Json& event, const std::string& way) {
  return tour_remote_press(tour, event["button"].as_text(), event["at"],
                           event["synthetic"].is_true() ? way + "-synthetic" : way);
}

void note_closed_by_user(Tour& tour, const std::string& state) {
  tour.panel_retired = true;
  const std::lock_guard lock(tour.mutex);
  tour.record.member("panel").set("closedBy", state);
}

}  // namespace

void tour_panel_drain(const Tour& tour) {
  for (int round = 0; round < kDrainPolls; ++round)
    if (poll(tour)["events"].items().empty()) return;
}

void tour_panel_show(Tour& tour, std::size_t stage, std::string_view state) {
  if (tour.panel_retired || !tour_is_running(tour)) return;
  Json args = Json::object({{"action", "show"}, {"id", kTourId}, {"stage", stage}, {"reason", kShowReason}});
  if (!tour.panel_shown)
    args.merge(first_show_arguments(tour, state));
  else if (!state.empty())
    args.set("state", state);
  const Json answer = kelo_call(tour, kTool, args, 8);
  const Json problem = kelo_problem(answer);
  const bool shown = answer["shown"].is_true() || (answer["success"].is_true() && problem.is_null());
  if (shown) tour.panel_shown = true;

  const std::lock_guard lock(tour.mutex);
  if (shown && args.contains("muted")) tour.panel_mute_toggle = args["muted"].as_bool();
  const Json& callback = args["eventCallbackUrl"];
  tour.record.set("panel",
                  Json::object({{"shown", shown},
                                {"stage", stage},
                                {"callbackUrl", callback.is_text() ? callback : tour.record["panel"]["callbackUrl"]},
                                {"callbackAccepted", answer["callbackAccepted"]},
                                {"error", problem}}));
}

void tour_panel_hide(Tour& tour) {
  Json summary;
  for (int attempt = 1; attempt <= kHideAttempts; ++attempt) {
    const Json answer =
        kelo_call(tour, kTool, Json::object({{"action", "hide"}, {"id", kTourId}, {"reason", kHideReason}}), 6);
    const bool hidden = answer["hidden"].is_true() || answer["success"].is_true();
    sleep_secs(0.5);
    const std::string state = poll(tour)["state"].as_text();
    summary = Json::object(
        {{"attempts", attempt}, {"hidden", hidden}, {"error", kelo_problem(answer)}, {"stateAfter", state}});
    if (is_closed(state) || (hidden && state.empty())) break;
  }
  tour.panel_shown = false;
  tour.panel_retired = true;
  tour_record_set(tour, {{"panelHidden", summary}});
}

void tour_panel_await_hiding(Tour& tour) {
  std::unique_lock lock(tour.mutex);
  const std::future<void> hiding = std::move(tour.hiding_panel);
  lock.unlock();
  if (hiding.valid()) hiding.wait();
}

std::optional<std::string> tour_panel_poll(Tour& tour) {
  const Json answer = poll(tour);
  // Before this tour has shown it, the toggle is one that an earlier tour left.
  if (tour.panel_shown && toggle_was_moved(tour, answer["muted"])) follow_toggle(tour, answer["muted"], "panel-poll");
  for (const Json& event : answer["events"].items())
    if (note_stamp(tour, event)) press(tour, event, "poll");
  const std::string& state = answer["state"].as_text();
  if (is_closed(state) && tour.panel_shown.exchange(false)) {
    note_closed_by_user(tour, state);
    if (tour.tour_paused) tour_remote_press(tour, "play", Json(), "panel-closed");  // the user could no longer
  }
  return tour_press_take(tour);
}

Json handle_demo_event(std::string_view body, const HandlerContext& context) {
  const Json event = parse_json(body).value_or(Json::object());
  if (text_member(event, "id", kTourId) != kTourId) return Json::object({{"ignored", true}});
  const std::shared_ptr<Tour> tour = current_tour(context);
  note_stamp(*tour, event);
  const std::string& button = event["button"].as_text();
  if (toggle_was_moved(*tour, event["muted"]) && button != "mute" && button != "unmute")
    follow_toggle(*tour, event["muted"], "panel");
  return press(*tour, event, "callback");
}
