/*
 * Keeps the current tour of the process and guards the record that its threads and the requests
 * share. tour_begin swaps in a new Tour instead of resetting the old one, so a late thread goes on
 * writing to the tour it holds. The slot's mutex is taken before a tour's mutex, and the reverse
 * order could deadlock. The record functions lock for themselves and the mutex isn't recursive, so
 * don't call them with it held.
 */
#include "bridge/tour/tour.h"

#include "bridge/tour/beat_plan.h"
#include "core/base/hashes.h"
#include "core/base/numbers.h"
#include "core/channels/agent_calls.h"
#include "core/system/clock.h"

namespace {

struct Slot {
  std::mutex mutex;
  std::shared_ptr<Tour> tour;

  /// With the mutex held. Tests run several programs in one process, and each has its own tour.
  const std::shared_ptr<Tour>& tour_of(const std::shared_ptr<Program>& program) {
    // A tour of another program gives way to an empty one, whose null record makes tour_is_running
    // false, so tour_begin isn't blocked by it.
    if (!tour || tour->program != program) tour = std::make_shared<Tour>(program, CallerContext(), Json());
    return tour;
  }
};

/// Never destroyed: a tour's threads may still run when the program ends.
Slot& slot() {
  static Slot* const instance = new Slot;
  return *instance;
}

// done starts as false, so the tour counts as running from the moment it is made, before a thread
// has worked on it.
TourRecord new_record(bool muted) {
  return Json::object({{"demoId", "show-" + hex_text(random_bytes(4))},
                       {"done", false},
                       {"failed", false},
                       {"step", "starting"},
                       {"stepLabel", "Starting the tour"},
                       {"beatIndex", 0},
                       {"beatCount", kTourBeats.size()},
                       {"percent", 0},
                       {"elapsedSec", 0},
                       {"estimatedSec", planned_seconds()},
                       {"steps", Json::array()},
                       {"shots", Json::array()},
                       {"presses", Json::array()},
                       {"captions", Json::array()},
                       {"audio", Json::array()},
                       {"events", Json::array()},
                       {"muted", muted},
                       {"paused", false},
                       {"stopping", false},
                       {"panel", Json::object({{"shown", false}})},
                       {"started", now_secs()}});
}

}  // namespace

// tour_muted is declared before the record member and so is initialised first, reading the
// parameter before it is moved from. Swapping the two declarations would break that.
Tour::Tour(std::shared_ptr<Program> program, CallerContext caller, TourRecord record)
    : program(std::move(program)),
      tour_caller(std::move(caller)),
      tour_muted(record["muted"].is_true()),
      record(std::move(record)) {}

std::shared_ptr<Tour> current_tour(const HandlerContext& context) {
  const std::lock_guard lock(slot().mutex);
  return slot().tour_of(context.program_pointer());
}

// Holds the slot through check and swap, so of two starts at once just one wins. The order of the
// checks matters too: tour_end sets closing before done, so a tour that has just stopped running
// already shows that it is closing.
TourStart tour_begin(const HandlerContext& context, bool muted) {
  const std::lock_guard lock(slot().mutex);
  const std::shared_ptr<Tour> last = slot().tour_of(context.program_pointer());
  if (tour_is_running(*last)) return {TourStart::Outcome::another_runs, last};
  if (last->closing) return {TourStart::Outcome::another_closes, last};
  slot().tour = std::make_shared<Tour>(context.program_pointer(), context.caller(), new_record(muted));
  return {TourStart::Outcome::started, slot().tour};
}

TourRecord tour_record_get(const Tour& tour) {
  const std::lock_guard lock(tour.mutex);
  return tour.record;
}

Json tour_record_get(const Tour& tour, std::string_view key) {
  const std::lock_guard lock(tour.mutex);
  return tour.record[key];
}

void tour_record_set(Tour& tour, std::initializer_list<Json::Member> members) {
  const std::lock_guard lock(tour.mutex);
  if (tour.record.is_null()) return;
  for (const auto& [key, value] : members) tour.record.set(key, value);
}

void tour_record_push(Tour& tour, std::string_view key, Json value) {
  const std::lock_guard lock(tour.mutex);
  if (!tour.record.is_null()) tour.record.member(key).push_back(std::move(value));
}

bool tour_is_current(const Tour& tour, std::string_view demo_id) {
  return tour_record_get(tour, "demoId") == Json(demo_id);
}

// False without a record too, since null isn't false.
bool tour_is_running(const Tour& tour) { return tour_record_get(tour, "done").is_false(); }

void tour_closed(Tour& tour, const Json& outcome) {
  const std::lock_guard lock(tour.mutex);
  tour.closing = false;
  tour.record.merge(outcome);
}

double tour_elapsed(const Tour& tour) {
  const double started = tour_record_get(tour, "started").as_double();
  return started > 0 ? round_to(now_secs() - started, 2) : 0.0;
}

// Cuts the fraction off: 12.9 seconds give 12.
std::int64_t whole_seconds_since(double time) { return static_cast<std::int64_t>(now_secs() - time); }

// The arguments lock and release the mutex before tour_record_push locks it again, so the step may
// change in between.
void tour_event(Tour& tour, std::string_view name, Json detail) {
  tour_record_push(tour, "events",
                   Json::object({{"at", tour_elapsed(tour)},
                                 {"event", name},
                                 {"beat", tour_record_get(tour, "step")},
                                 {"detail", std::move(detail)}}));
}

Json kelo_call(const Tour& tour, std::string_view tool, const Json& args, double timeout_seconds) {
  return kelo_call(tour.tour_caller, tool, args, timeout_seconds);
}
