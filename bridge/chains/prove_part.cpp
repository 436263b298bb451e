/*
 * Proves one part by running the prove_library step on a thread of its own, while the calling
 * thread reads the frames that the step appends to a temporary file. Each frame goes into the
 * run's record and moves the progress display. A successful proof is then remembered by the part's
 * footprints and 3D packages, so that a later part with the same ones skips two steps and refers
 * to it. The labels read partIndex, partsToProve and framesExpected from the record, so the caller
 * sets these first.
 */
#include "bridge/chains/prove_part.h"

#include <algorithm>
#include <chrono>
#include <future>

#include "bridge/views/part_in_3d.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace {

// The longest wait between two looks at the file. A proof that ends sooner ends the wait at once.
constexpr double kLookSeconds = 1.5;

/// The file to which the proof appends its frames, one a line, while the chain reads along. It is a file because the
/// proof may be a sidecar's work.
class FrameFile {
 public:
  // Each proof of a run has its own file, and the random part of the name keeps them apart.
  explicit FrameFile(const ChainRunContext& run)
      : path_(run.host.os().temp_dir() / fill("fusion-prove-frames-{}-{}.jsonl", {run.run_id, random_hex_id()})) {}
  ~FrameFile() { remove_entry(path_); }
  // A copy would remove the file while the other object still reads it.
  FrameFile(const FrameFile&) = delete;
  FrameFile& operator=(const FrameFile&) = delete;

  const std::filesystem::path& path() const { return path_; }
  // Only whole lines count as seen, so a file with nothing but the start of a line still counts as
  // empty.
  bool stayed_empty() const { return bytes_seen_ == 0; }

  /// The frames that came since the last look. A line that is still being written waits for the next.
  Json::Array new_frames() {
    const std::string text = read_file(path_).text;
    // With "ab\ncd" the last line break is at 2, so 3 bytes are complete and "cd" waits. Without
    // any line break rfind gives npos, and adding 1 wraps it to 0.
    const std::size_t complete = text.rfind('\n') + 1;
    Json::Array frames;
    if (complete <= bytes_seen_) return frames;
    // A complete line that doesn't parse is dropped for good, as bytes_seen_ moves past it as
    // well.
    for (const std::string& line : split_lines(text.substr(bytes_seen_, complete - bytes_seen_)))
      if (std::optional<Json> frame = parse_json(line)) frames.push_back(std::move(*frame));
    bytes_seen_ = complete;
    return frames;
  }

 private:
  const std::filesystem::path path_;
  std::size_t bytes_seen_ = 0;
};

std::string which_part(const Json& record) {
  return fill("part {} of {}", {json_text(record["partIndex"]), json_text(record["partsToProve"])});
}

void chain_prove_frame(ChainRunContext& run, Json frame, const std::string& part, bool retry) {
  if (!frame.is_object()) return;
  frame.set("part", part);
  frame.set("kind", "proof");
  if (retry) frame.set("retry", true);
  run.record.member("evidence").push_back(frame);
  // The count runs over all parts of the run: after four frames of the first part, the second part
  // begins with frame 5.
  const std::size_t count = run.record["evidence"].size();
  run.record.set("evidenceCount", count);
  run.record.set("lastArtifact", frame["step"]);

  // At least 1, because the share below is divided by it. Frame 3 of 8 gives a share of 0.375.
  const std::int64_t expected = std::max<std::int64_t>(run.record["framesExpected"].as_int(), 1);
  const std::string captured =
      fill("{} (frame {} of {})", {text_member(frame, "step", "?"), std::to_string(count), std::to_string(expected)});
  chain_proving_toast(run, part, "Captured " + captured, static_cast<double>(count) / static_cast<double>(expected));
  chain_label(run, fill("{}: captured {}", {which_part(run.record), captured}));
}

// Turns an exception into a failed answer, so that get() on the future doesn't throw it again in
// the middle of the chain.
Json prove(ChainHost& host, const Json& args) {
  try {
    return host.run_step("prove_library", args, 3600);
  } catch (const std::exception& error) {
    return plain_failure(fill("prove_library call thread ended without a result: {}", {error.what()}));
  }
}

Json prove_and_follow(ChainRunContext& run, const std::string& part, const std::optional<std::string>& shared_with,
                      bool retry) {
  FrameFile file(run);
  Json args = Json::object({{"libraryPath", run.library_path},
                            {"name", part},
                            {"f3dUrn", text_member(run.record["bind"], "wip_urn")},
                            {"_frameSink", path_text(file.path())}});
  // An earlier part has shown the same footprints and 3D packages, so these two steps are left out
  // and the proof is told whose frames stand for them.
  if (shared_with) {
    args.set("_skipSteps", Json::array({"footprint", "package3d"}));
    args.set("_sharedWith", *shared_with);
  }
  const auto take = [&](const Json::Array& frames) {
    for (const Json& frame : frames) chain_prove_frame(run, frame, part, retry);
  };

  // The thread uses args and writes to the file by its path. The future is declared after both and
  // so is destroyed first, and its destructor waits for the thread: even if take throws, neither
  // goes while the proof is running.
  std::future<Json> proof = std::async(std::launch::async, [&] { return prove(run.host, args); });
  while (proof.wait_for(std::chrono::duration<double>(real_seconds(kLookSeconds))) != std::future_status::ready)
    take(file.new_frames());
  // Frames written between the last look and the end of the proof are still in the file.
  take(file.new_frames());
  const Json answer = proof.get();
  // Where no frame came through the file, those in the answer are taken instead. Taking both would
  // count each frame twice.
  if (file.stayed_empty()) take(answer["evidence"].items());
  return answer;
}

/// What two parts must have alike to share these frames: two components on one footprint can each have a 3D package of
/// their own.
std::vector<std::string> footprints_and_bodies(const ProvePartContext& parts, const std::string& part) {
  std::vector<std::string> names;
  // A part that isn't listed gives an empty result, which chain_prove_part doesn't remember.
  // Otherwise each footprint is followed by its 3D package, in the order of the sorted list, so
  // equal parts give equal keys.
  if (const auto listed = parts.packages.find(part); listed != parts.packages.end())
    for (const std::string& footprint : listed->second)
      names.insert(names.end(), {footprint, linked_package3d_urn(parts.library, part, footprint)});
  return names;
}

}  // namespace

Json chain_prove_part(ChainRunContext& run, ProvePartContext& parts, const std::string& part, bool retry) {
  const std::vector<std::string> packages = footprints_and_bodies(parts, part);
  std::optional<std::string> shared_with;
  if (const auto earlier = parts.proven_with.find(packages); !retry && earlier != parts.proven_with.end())
    shared_with = earlier->second;

  const Json answer = prove_and_follow(run, part, shared_with, retry);
  const bool proven = answer["proven"].is_true();
  // Only a part that took all its frames itself is remembered, so a reference leads straight to
  // the frames. An empty key would make all unlisted parts look alike.
  if (proven && !shared_with && !packages.empty()) parts.proven_with.insert_or_assign(packages, part);
  // The run's documents are closed after a failed proof too, before the next part opens its own.
  return Json::object({{"part", part},
                       {"proven", proven},
                       {"error", answer["error"]},
                       {"sharedPackageProof", shared_with},
                       {"scratchClosed", chain_close_run_documents(run, true)}});
}

void chain_proving_toast(ChainRunContext& run, const std::string& part, const std::string& doing, double share) {
  // Second tries bring more frames than were expected.
  chain_progress_toast(run, "proving " + which_part(run.record),
                       fill("{}. {}", {part_caption(part, run.descriptions), doing}),
                       run.estimates.stages["prove"].as_double() * std::min(share, 1.0));
}
