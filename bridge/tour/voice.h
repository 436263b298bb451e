// The tour's voice: each beat's recorded narration, and fillers while Fusion keeps
// the audience waiting. The record's `audio` tells what became of each clip.
#pragma once

#include <string_view>

#include "bridge/show/narration.h"
#include "core/base/json.h"

struct Tour;

/// Plays the clip unless the tour is muted; answers the audio event that it logs.
Json tour_narrate_clip(Tour& tour, const Clip& clip);

/// Plays the beat's opening; silences are filled with this beat's fillers from now on.
void narrate_beat(Tour& tour, std::string_view beat);
/// Gives the opening a moment to end, then plays the second half.
void narrate_part_b(Tour& tour, std::string_view beat);
/// No fillers until the next beat is narrated.
void narration_slot_clear(Tour& tour);
/// The beat has nothing more to say: its clip stops, and no filler follows.
void narration_end(Tour& tour);

/// Muting stops the clip that plays; unmuting starts the beat's narration again.
void tour_set_muted(Tour& tour, bool muted, std::string_view source);

/// A thread's work for as long as the tour runs: stamps into the record when Fusion
/// turns busy or free, and fills silences.
void busy_narrator(Tour& tour);
