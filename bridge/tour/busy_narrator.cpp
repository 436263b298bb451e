// What goes on beside a tour: marks in its record for whoever cuts a film of it, and fillers in its silences.

#include <set>

#include "bridge/show/interactive.h"
#include "bridge/tour/tour.h"
#include "bridge/tour/voice.h"
#include "core/base/text.h"
#include "core/system/clock.h"

namespace {

constexpr double kTickSeconds = 0.25;
constexpr double kProbeSeconds = 1.5;
constexpr double kLongestSilenceSeconds = 0.9;

/// Notes when Fusion turns busy and when it is free again.
class BusyStamps {
 public:
  explicit BusyStamps(Tour& tour) : tour_(tour), context_(tour.program, tour.tour_caller) {}

  void tick() {
    if (now_secs() - probed_at_ < kProbeSeconds) return;
    probed_at_ = now_secs();
    const Json probe = handle_interactive(context_, /*probe_main_thread=*/false);
    const bool busy = probe["interactive"].is_false();
    if (was_busy_ == busy) return;
    was_busy_ = busy;
    tour_event(tour_, busy ? "fusion-busy" : "fusion-interactive",
               Json::object({{"addinBusy", probe["addinBusy"]}, {"addinUp", probe["addinUp"]}}));
  }

 private:
  Tour& tour_;
  HandlerContext context_;
  std::optional<bool> was_busy_;
  double probed_at_ = 0;
};

/// First the beat's own fillers, then the generic ones, each of which a tour hears once.
class Fillers {
 public:
  explicit Fillers(Tour& tour) : tour_(tour) {}

  void tick() {
    if (tour_.tour_muted || tour_.tour_paused || !tour_.filler_window || clip_playing()) {
      silent_since_.reset();
      return;
    }
    if (!silent_since_) silent_since_ = now_secs();
    if (now_secs() - *silent_since_ < kLongestSilenceSeconds) return;
    const std::optional<NarrationSlot> slot = narrated_beat();
    if (!slot) return;
    silent_since_.reset();
    if (!play_beat_filler(*slot) && !play_generic_filler()) tour_.filler_window = false;
  }

 private:
  std::optional<NarrationSlot> narrated_beat() const {
    const std::lock_guard lock(tour_.mutex);
    return tour_.narration_slot;
  }

  bool play_beat_filler(const NarrationSlot& slot) {
    const int number = slot.fillers_played + 1;
    const std::string name = fill("{}-f{}", {slot.beat, std::to_string(number)});
    if (!clip_exists(name)) return false;
    {
      const std::lock_guard lock(tour_.mutex);
      if (!tour_.narration_slot || tour_.narration_slot->beat != slot.beat) return true;  // the run has moved on
      tour_.narration_slot->fillers_played = number;
    }
    tour_narrate_clip(tour_, {name, "filler"});
    return true;
  }

  bool play_generic_filler() {
    for (const char* name : {"generic-f1", "generic-f2"}) {
      if (!clip_exists(name) || !used_generic_fillers_.insert(name).second) continue;
      tour_narrate_clip(tour_, {name, "filler"});
      return true;
    }
    return false;
  }

  Tour& tour_;
  std::optional<double> silent_since_;
  std::set<std::string> used_generic_fillers_;
};

}  // namespace

void busy_narrator(Tour& tour) {
  BusyStamps stamps(tour);
  Fillers fillers(tour);
  for (sleep_secs(kTickSeconds); tour_is_running(tour); sleep_secs(kTickSeconds)) {
    stamps.tick();
    fillers.tick();
  }
}
