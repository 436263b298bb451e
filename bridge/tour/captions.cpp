#include "bridge/tour/captions.h"

#include "bridge/tour/tour.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"

namespace {

constexpr double kTimeoutSeconds = 6;
constexpr std::size_t kCharactersLogged = 80;
constexpr int kAcknowledgementMilliseconds = 3500;

struct Channel {
  const char* id;
  const char* position;
  const char* reason;
};

constexpr Channel kNarration = {kTourId, "bottom", "Narrate the Fusion tour the user started, one line per beat"};
constexpr Channel kAcknowledgement = {"fusion-tour-ack", "top",
                                      "Acknowledge a press on the Fusion tour remote the instant it arrives"};

Json show(const Tour& tour, const Channel& channel, std::string_view text, int milliseconds) {
  return kelo_call(tour, "desktop_caption",
                   Json::object({{"id", channel.id},
                                 {"text", text},
                                 {"duration", milliseconds},
                                 {"size", "medium"},
                                 {"position", channel.position},
                                 {"reason", channel.reason}}),
                   kTimeoutSeconds);
}

Json failed_checks(const Json& answer) {
  Json checks = Json::array();
  for (const Json& warning : answer["warnings"].items())
    if (warning["check"].is_text()) checks.push_back(warning["check"]);
  return checks;
}

}  // namespace

void tour_caption(Tour& tour, std::string_view text, int milliseconds) {
  if (!tour.stop_requested) tour_closing_caption(tour, text, milliseconds);
}

void tour_closing_caption(Tour& tour, std::string_view text, int milliseconds) {
  const double at = tour_elapsed(tour);
  const Json answer = show(tour, kNarration, text, milliseconds);
  const Json problem = kelo_problem(answer);
  tour_record_push(tour, "captions",
                   Json::object({{"text", first_chars(text, kCharactersLogged)},
                                 {"ok", answer["success"].is_true() && problem.is_null()},
                                 {"at", at},
                                 {"chars", char_count(text)},
                                 {"warnings", failed_checks(answer)},
                                 {"error", problem}}));
}

void tour_caption_clear(const Tour& tour) {
  kelo_call(tour, "desktop_caption",
            Json::object({{"action", "hide"},
                          {"id", kNarration.id},
                          {"reason", "The user stopped the Fusion tour; clear its caption"}}),
            kTimeoutSeconds);
}

void tour_acknowledge(Tour& tour, std::string_view text) {
  const Json answer = show(tour, kAcknowledgement, text, kAcknowledgementMilliseconds);
  tour_record_push(
      tour, "captions",
      Json::object(
          {{"text", text}, {"ack", true}, {"ok", answer["success"].is_true()}, {"error", kelo_problem(answer)}}));
}
