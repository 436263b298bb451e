/*
 * Checks which clips a tour plays as its beats, the mute switch and silences come and go. The
 * clips are made by the fixture, and the tour's own audio log shows what became of them. The
 * filler test also runs the narrator on a thread of its own, which ends once the record is done.
 */
#include "bridge/tour/voice.h"

#include <thread>

#include "bridge/tour/tour.h"
#include "core/system/clock.h"
#include "tests/bridge/show/test_with_clips.h"
#include "tests/support/eventually.h"
#include "tests/support/temporary_program.h"

namespace {

class Voice : public TestWithClips {
 protected:
  /// "name:what became of it" for each clip.
  std::string audio() const {
    std::vector<std::string> clips;
    for (const Json& event : tour_record_get(tour, "audio").items())
      clips.push_back(replace_all(event["beat"].as_text(), own(""), "") + ":" + event.members()[2].first);
    return join(clips, " ");
  }

  const TemporaryProgram program;
  Tour& tour = *tour_begin(program.context(), false).tour;
};

TEST_F(Voice, MutingStopsTheClipAndUnmutingStartsTheBeatAgain) {
  add_clip("chip-a");
  const std::string dock = add_clip("dock");
  narrate_beat(tour, own("chip"));
  EXPECT_TRUE(clip_playing());
  tour_set_muted(tour, true, "panel");
  // A clip asked for while muted is logged but not played, and it doesn't replace the beat that
  // unmuting brings back.
  program.run("narrate", Json::object({{"clip", dock}}));
  EXPECT_FALSE(clip_playing());
  tour_set_muted(tour, false, "panel");
  // The sound is on already, so this second call must not start the clip again.
  tour_set_muted(tour, false, "dashboard");
  EXPECT_EQ(audio(), "chip-a:started dock:muted chip-a:started");
}

TEST_F(Voice, FillsSilencesWithTheBeatsFillersInTheirOrder) {
  for (const char* clip : {"chip-a", "chip-f1", "chip-f2"}) add_clip(clip);
  // Speeds the clock up twentyfold, so that the narrator's waits pass quickly.
  run_clock_at(20, now_secs());
  narrate_beat(tour, own("chip"));
  tour.filler_window = true;
  std::jthread narrator([&] { busy_narrator(tour); });
  for (std::size_t played = 1; played <= 3; ++played) {
    EXPECT_TRUE(eventually([&] { return tour_record_get(tour, "audio").size() == played; }));
    // Ends the clip early to make the silence that the next filler has to fill.
    narration_stop();
  }
  EXPECT_TRUE(eventually([&] { return !tour.filler_window; }));  // none is left
  // The narrator's loop runs until the record is done; without this the join would hang.
  tour_record_set(tour, {{"done", true}});
  narrator.join();
  run_clock_at(1, 0);

  EXPECT_EQ(audio(), "chip-a:started chip-f1:started chip-f2:started");
  const Json events = tour_record_get(tour, "events");
  ASSERT_EQ(events.size(), 1u) << events;  // stamped once, however often it was probed
  EXPECT_EQ(events[0]["event"], Json("fusion-busy"));
  EXPECT_TRUE(events[0]["detail"]["addinUp"].is_false());
}

}  // namespace
