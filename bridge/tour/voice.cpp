#include "bridge/tour/voice.h"

#include "bridge/tour/tour.h"

Json tour_narrate_clip(Tour& tour, const Clip& clip) {
  const Json event = play_clip(clip, tour_elapsed(tour), tour.tour_muted);
  tour_record_push(tour, "audio", event);
  return event;
}

void narrate_beat(Tour& tour, std::string_view beat) {
  if (tour.stop_requested) return;
  tour_record_set(tour, {{"narrationBeat", beat}});
  {
    const std::lock_guard lock(tour.mutex);
    tour.narration_slot = NarrationSlot{std::string(beat)};
  }
  if (const std::optional<Clip> clip = opening_clip(beat)) tour_narrate_clip(tour, *clip);
}

void narrate_part_b(Tour& tour, std::string_view beat) {
  let_clip_finish();
  if (!tour.stop_requested) tour_narrate_clip(tour, second_half_clip(beat));
}

void narration_slot_clear(Tour& tour) {
  const std::lock_guard lock(tour.mutex);
  tour.narration_slot.reset();
}

void narration_end(Tour& tour) {
  tour.filler_window = false;
  narration_slot_clear(tour);
  narration_stop();
}

void tour_set_muted(Tour& tour, bool muted, std::string_view source) {
  const bool was_muted = tour.tour_muted.exchange(muted);
  if (muted && !was_muted) narration_stop();
  if (!muted && was_muted) {
    const Json beat = tour_record_get(tour, "narrationBeat");
    if (beat.is_text()) narrate_beat(tour, beat.as_text());
  }
  tour_record_set(tour, {{"muted", muted}, {"muteSource", source}});
}
