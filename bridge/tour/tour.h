// A guided tour: what its threads share with the requests that follow and steer it.
//
// Every tour has a record, flags and presses of its own: a thread that is late
// can't write into the next tour, and no start can wipe out an early press.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <future>
#include <initializer_list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "core/base/json.h"
#include "core/context.h"

using TourRecord = Json;

/// The remote panel and the narration's caption bear this id at the desktop agent.
inline constexpr const char* kTourId = "fusion-tour";
/// What the record tells as `tourDocsClosed` until it is the list of the closed documents.
inline constexpr const char* kClosing = "closing";
/// A larger capture is not put into a record or an answer.
inline constexpr std::size_t kLargestShotBytes = 4 << 20;

struct NarrationSlot {
  std::string beat;
  int fillers_played = 0;
};

struct Tour {
  Tour(std::shared_ptr<Program> program, CallerContext caller, TourRecord record);

  const std::shared_ptr<Program> program;
  /// Who started the tour: the desktop agent is called in their name.
  const CallerContext tour_caller;

  std::atomic<bool> stop_requested = false;
  /// The show is over, and what it opened and moved isn't put back yet: no other tour may start.
  std::atomic<bool> closing = false;
  /// The run is tidying up, which has to reach Fusion after a stop too.
  std::atomic<bool> tearing_down = false;
  std::atomic<bool> tour_muted;
  std::atomic<bool> tour_paused = false;
  /// The run is inside a beat's work, whose silences may be filled.
  std::atomic<bool> filler_window = false;
  std::atomic<bool> panel_shown = false;
  /// The remote panel was taken down or closed, and doesn't come back.
  std::atomic<bool> panel_retired = false;

  /// Guards what follows. Never held while somebody outside is asked.
  mutable std::mutex mutex;
  TourRecord record;  // null while no tour was started
  std::deque<std::string> press_queue;
  std::map<std::string, double> press_history;  // when each action was last accepted or taken
  std::set<std::string> callback_stamps;        // of the presses that have arrived: each comes twice
  std::optional<bool> panel_mute_toggle;        // as the panel last told it
  std::optional<NarrationSlot> narration_slot;
  /// Takes the panel down after a stop. It is the last member, since it works on the others until it is destroyed.
  std::future<void> hiding_panel;
};

/// The tour that was started last; before the first, one without a record.
std::shared_ptr<Tour> current_tour(const HandlerContext& context);

struct TourStart {
  enum class Outcome { started, another_runs, another_closes } outcome;
  std::shared_ptr<Tour> tour;  // the new one, or the one in the way
};
/// Makes a new tour the current one, unless the last one still runs or tidies up.
TourStart tour_begin(const HandlerContext& context, bool muted);

// The record. Without one, readers get null and writers write nothing.

TourRecord tour_record_get(const Tour& tour);
/// One value, without the cost of copying the pictures.
Json tour_record_get(const Tour& tour, std::string_view key);
/// Sets the keys in one step.
void tour_record_set(Tour& tour, std::initializer_list<Json::Member> members);
void tour_record_push(Tour& tour, std::string_view key, Json value);

bool tour_is_current(const Tour& tour, std::string_view demo_id);
bool tour_is_running(const Tour& tour);

/// Ends the closing, of which `outcome` goes into the record. From now on another tour may start.
void tour_closed(Tour& tour, const Json& outcome);

/// Seconds since the start, to two decimals; 0 without a record.
double tour_elapsed(const Tour& tour);
std::int64_t whole_seconds_since(double time);
void tour_event(Tour& tour, std::string_view name, Json detail = Json::object());

/// Calls the desktop agent for the tour's caller; see `kelo_call`.
Json kelo_call(const Tour& tour, std::string_view tool, const Json& args, double timeout_seconds);
