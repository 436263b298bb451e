/*
 * Sends a tour's commands to Fusion, repeating them while it is busy and refusing them after a
 * stop. tour_context builds a context that routes its commands through tour_addin_call, so the
 * code using it needs no handling of its own for either.
 */
#include "bridge/tour/tour_addin.h"

#include "bridge/tour/interrupted_tour.h"
#include "bridge/tour/tour.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/system/clock.h"

namespace {

constexpr double kBusySeconds = 20;
constexpr double kSlowCommandSeconds = 1.5;

bool says_busy(const Json& answer) {
  const std::string& error = answer["error"].as_text();
  return !answer["success"].is_true() &&
         (contains(error, "main thread busy") || contains(error, "Fusion is busy") || contains(error, "busy_"));
}

}  // namespace

Json tour_addin_call(Tour& tour, const AddinCall& send, std::string_view command, const Json& args) {
  // Asked again before each repeat, as a stop can come during the wait. tearing_down lifts the
  // cut-off so that the clean-up's commands get through.
  const auto is_cut_off = [&] { return tour.stop_requested && !tour.tearing_down; };
  if (is_cut_off())
    return plain_failure("the user stopped the tour", {{"errorCode", "tour_stopped"}, {"commandRan", false}});
  const double started = now_secs();
  Json answer = send(command, args);
  // The clock started before the first send, so time spent in sends counts too. When it runs out
  // or a stop comes, the last busy answer is returned.
  while (says_busy(answer) && now_secs() - started <= kBusySeconds && !is_cut_off()) {
    sleep_secs(0.4);
    answer = send(command, args);
  }
  if (const double seconds = now_secs() - started; seconds > kSlowCommandSeconds)
    tour_event(tour, "verb",
               Json::object({{"verb", command}, {"secs", round_to(seconds, 1)}, {"ok", answer["success"]}}));
  return answer;
}

HandlerContext tour_context(const std::shared_ptr<Tour>& tour) {
  HandlerContext context(tour->program, tour->tour_caller);
  // Holds the tour by shared pointer, so it lives as long as this function does.
  context.send_addin_commands_with([tour](std::string_view command, const Json& args) {
    // Each command is a request of its own: copies of the context work on other threads.
    HandlerContext request(tour->program, tour->tour_caller);
    Json answer = tour_addin_call(*tour, request.addin_call(), command, args);
    if (tour_is_running(*tour)) note_running_tour(request);
    return answer;
  });
  return context;
}
