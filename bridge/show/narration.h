// Recorded narration: MP3 clips beside the program, played one at a time by a
// process of its own. Missing clips are normal; a show then has its captions.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

/// resources/demo-audio beside the program; empty when the program's folder is unknown.
std::filesystem::path demo_audio_dir();
bool clip_exists(std::string_view name);

struct Clip {
  std::string name;  // without ".mp3"
  std::string kind;  // "main", "part-a", "part-b", "filler" or "prelude"
};

/// What opens a beat; nothing when the beat has only a second half.
std::optional<Clip> opening_clip(std::string_view beat);
/// The beat's second half, else the whole beat again.
Clip second_half_clip(std::string_view beat);

/// Plays the clip in place of the one that plays, and returns at once. Answers the audio
/// event that tells what became of it (muted, started, missing or error), stamped with `at`.
/// A muted or missing clip stops nothing.
Json play_clip(const Clip& clip, double at, bool muted);
bool clip_playing();
/// Gives the clip that plays about three seconds to end.
void let_clip_finish();
/// Stops the clip that plays, if any.
void narration_stop();

/// Plays a clip as `play_clip` does, and answers its audio event.
using ClipPlayer = std::function<Json(const Clip&)>;
/// The verb `narrate`.
Json handle_narrate(const Json& args, const ClipPlayer& play);
