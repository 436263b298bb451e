/*
 * Finds the bundled clips, chooses those that belong to a beat, and plays one at a time in a
 * PowerShell process. That process sits in a single slot shared by all threads, and putting
 * another or nothing there ends the clip before it. `play_clip` tells every outcome as an event so
 * that a show can go on, whereas the verb checks the clip's name first and turns a player's
 * failure into an error answer.
 */
#include "bridge/show/narration.h"

#include <memory>
#include <mutex>

#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/programs.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kExtension = ".mp3";

/// Gives the player half a second to open the file, and the clip 40 seconds at most.
constexpr std::string_view kPlayerScript =
    "Add-Type -AssemblyName presentationCore; $p = New-Object System.Windows.Media.MediaPlayer; $p.Open([uri]{}); "
    "$p.Volume = 0.9; $p.Play(); Start-Sleep -Milliseconds 500; $t0 = Get-Date; while (((Get-Date) - $t0).TotalSeconds "
    "-lt 40 -and (-not $p.NaturalDuration.HasTimeSpan -or $p.Position -lt $p.NaturalDuration.TimeSpan)) { Start-Sleep "
    "-Milliseconds 100 }; $p.Close()";

/// The process that plays the latest clip, also after it has ended.
struct PlayerSlot {
  std::mutex mutex;
  std::unique_ptr<ChildProgram> player;
};

PlayerSlot& player_slot() {
  static auto* slot = new PlayerSlot;  // never destroyed: a tour's threads may outlive main()
  return *slot;
}

/// Stops the player that was in the slot.
void replace_player(std::unique_ptr<ChildProgram> player) {
  const std::lock_guard lock(player_slot().mutex);
  player_slot().player = std::move(player);
}

fs::path clip_file(std::string_view name) { return demo_audio_dir() / fill("{}{}", {name, kExtension}); }

/// Empty on success, else the system's words.
std::string start_player(const fs::path& file) {
  // The old clip ends before the new process starts, so the two don't sound together. If that
  // start fails, silence follows and the slot stays empty unless another thread fills it.
  narration_stop();
  auto player = std::make_unique<ChildProgram>(
      ProgramStart{{"powershell", "-NoProfile", "-Command", fill(kPlayerScript, {powershell_literal(file.string())})}});
  if (!player->problem().empty()) return player->problem();
  replace_player(std::move(player));  // another thread may have started a clip meanwhile
  return {};
}

// Both "dock.mp3" and " dock " give "dock". A bare ".mp3" gives an empty name, which the verb
// refuses.
std::string clip_name(std::string_view given) {
  std::string_view name = trim(given);
  while (name.ends_with(kExtension)) name.remove_suffix(kExtension.size());
  return std::string(name);
}

}  // namespace

fs::path demo_audio_dir() {
  // An unknown program folder must stay empty here; appending to it would give a path relative to
  // the current directory.
  const fs::path folder = program_folder();
  return folder.empty() ? folder : folder / "resources" / "demo-audio";
}

bool clip_exists(std::string_view name) {
  // The folders are compared as written, so "../dock" fails because its parent ends in "..". When
  // the audio folder is unknown, the file is a bare name whose empty parent would equal the empty
  // folder, and `has_parent_path` is what rejects that case.
  const fs::path file = clip_file(name);
  // The caller's name must not lead out of the folder.
  const bool is_in_folder = file.has_parent_path() && file.parent_path() == demo_audio_dir();
  std::error_code error;
  // With the error code passed in, a file that can't be examined counts as absent instead of
  // throwing.
  return is_in_folder && fs::is_regular_file(file, error);
}

std::optional<Clip> opening_clip(std::string_view beat) {
  const std::string whole(beat);
  if (clip_exists(whole + "-a")) return Clip{whole + "-a", "part-a"};
  if (clip_exists(whole + "-b")) return std::nullopt;
  // With neither half present the whole beat is named unchecked, and `play_clip` reports it as
  // missing if there is no such file.
  return Clip{whole, "main"};
}

Clip second_half_clip(std::string_view beat) {
  const std::string whole(beat);
  // The kind stays "part-b" even when the whole clip stands in, so the event still tells which
  // half of the beat it was played for.
  return {clip_exists(whole + "-b") ? whole + "-b" : whole, "part-b"};
}

Json play_clip(const Clip& clip, double at, bool muted) {
  Json event = Json::object({{"beat", clip.name}, {"kind", clip.kind}});
  // Muting is tested before the file, so a muted show records an absent clip as muted and not as
  // missing.
  if (muted) return event.merge(Json::object({{"muted", true}, {"at", at}}));
  if (!clip_exists(clip.name)) return event.merge(Json::object({{"missing", true}, {"at", at}}));
  const fs::path file = clip_file(clip.name);
  if (const std::string problem = start_player(file); !problem.empty())
    return event.merge(Json::object({{"error", problem}}));
  return event.merge(Json::object({{"started", true}, {"at", at}, {"file", path_text(file)}}));
}

bool clip_playing() {
  const std::lock_guard lock(player_slot().mutex);
  return player_slot().player && player_slot().player->running();
}

void let_clip_finish() {
  // The lock is free between the checks, so another thread can change the clip meanwhile. The wait
  // then goes on for the new one, but the deadline of 3 s isn't extended.
  for (const double deadline = now_secs() + 3; clip_playing() && now_secs() < deadline;) sleep_secs(0.2);
}

void narration_stop() { replace_player(nullptr); }

Json handle_narrate(const Json& args, const ClipPlayer& play) {
  const std::string name = clip_name(text_arg(args, "clip"));
  // A name with a separator is answered as a bad argument, before the folder check could call it
  // merely not found.
  if (name.empty() || name.find_first_of("/\\") != std::string::npos)
    return failure("bad_args", "clip required: a bundled narration name such as dock or dashboard");
  if (!clip_exists(name))
    return failure("clip_not_found", fill("no bundled clip {}.mp3", {name}),
                   "resources/demo-audio in the bridge cache lists the clips");

  // Taken before the player is launched, so the process's own start-up time lies after this
  // moment.
  const double started_at = now_secs();
  const Json event = play({name, "prelude"});
  // A missing clip was already answered above, which leaves a player that didn't start as the
  // failure to report here.
  if (event.contains("error"))
    return failure("player_failed", fill("{}.mp3 could not be played: {}", {name, event["error"].as_text()}),
                   "Clips are played through PowerShell, which must be on the PATH.");
  return success({{"clip", name},
                  {"startedAt", started_at},
                  {"file", path_text(clip_file(name))},
                  {"_hint", "Playing on the box now; the tour's own narration stops it when a beat starts."}});
}
