#include "bridge/tour/progress.h"

#include <algorithm>

#include "bridge/demo/demo_registry.h"
#include "bridge/show/tour_snapshots.h"
#include "bridge/tour/tour.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/system/files.h"

namespace {

constexpr std::size_t kLargestStepShotBytes = 1'500'000;

const std::vector<std::string> kImagesAs = {"paths", "base64", "both"};

constexpr const char* kFinishedHint =
    "Tour finished: steps[] carries verified/placed/motion per beat, presses[] every remote press with its source, "
    "shots[] the evidence frames.";
constexpr const char* kRunningHint =
    "Tour running. Poll every 2-3 s; pass sinceShot=shotCount to receive only new frames.";
constexpr const char* kStepListHint =
    "Tour running ({}). shots[] carries evidence for every COMPLETED step already - render it live; pass sinceShot={} "
    "on the next poll to receive only new shots.";
constexpr const char* kUnknownHint =
    "Start a tour first: fusion_demo {\"mode\": \"tour\"}. Its response carries the demoId. Finished tours stay "
    "pollable (disk snapshot) even across bridge respawns - an unknown id here means it never ran on this box.";

/// Those that the caller doesn't hold yet.
Json::Array new_shots(const Json& shots, const Json& args) {
  const Json::Array& all = shots.items();
  const std::int64_t held = std::clamp<std::int64_t>(int_arg(args, "sinceShot"), 0, std::ssize(all));
  return {all.begin() + held, all.end()};
}

Json live_answer(TourRecord record, const Json& args) {
  if (record.is_null()) return failure("no_tour", "no tour has been started", "fusion_demo {mode:'tour'} starts one.");
  const std::size_t shot_count = record["shots"].size();
  Json::Array shots = new_shots(record["shots"], args);
  if (word_arg(args, "imagesAs", kImagesAs) == "paths")
    for (Json& shot : shots) shot.erase("image");
  record.erase("shots");

  Json reply = success();
  reply.merge(record);
  reply.set("shotCount", shot_count);
  reply.set("shots", std::move(shots));
  reply.set("_hint", record["done"].is_true() ? kFinishedHint : kRunningHint);
  return reply;
}

/// The next shot that no poll was offered yet. Null when there is none, and when it can't be sent.
Json take_step_shot(const std::string& demo_id, const DemoRecord& record) {
  const std::int64_t sent = record["stepShotSent"].as_int();
  const Json& shot = record["shots"][sent];
  if (shot.is_null()) return {};
  demo_registry_update(demo_id, [&](DemoRecord& kept) { kept.set("stepShotSent", sent + 1); });
  const FileText file = read_file(shot["path"].as_text());
  if (!file || file.text.size() > kLargestStepShotBytes) return {};
  return Json::object({{"step", shot["label"]},
                       {"title", shot["title"].is_null() ? shot["label"] : shot["title"]},
                       {"image", base64_encode(file.text)}});
}

void add_image(Json& shot) {
  const FileText file = read_file(shot["path"].as_text());
  if (!file) return;
  if (file.text.size() <= kLargestShotBytes)
    shot.set("image", base64_encode(file.text));
  else
    shot.set("imageNote",
             fill("capture is {}MB; pull_file the path for full size", {std::to_string(file.text.size() >> 20)}));
}

Json stored_answer(Json record, const Json& additions, const Json& args) {
  record.erase("started");
  const bool done = record["done"].is_true();
  const std::size_t shot_count = record["shots"].items().size();
  Json::Array shots = new_shots(record["shots"], args);
  const std::string images_as = word_arg(args, "imagesAs", kImagesAs, done ? "base64" : "paths");
  if (images_as == "base64" || images_as == "both") std::ranges::for_each(shots, add_image);

  Json reply = success();
  reply.merge(record).merge(additions);
  reply.set("shotCount", shot_count);
  reply.set("shots", std::move(shots));
  if (!done) reply.set("_hint", fill(kStepListHint, {record["stepLabel"].as_text(), std::to_string(shot_count)}));
  return reply;
}

}  // namespace

Json demo_progress(const Json& args, HandlerContext& context) {
  const std::string demo_id = text_arg(args, "demoId");
  const std::shared_ptr<Tour> tour = current_tour(context);
  if (demo_id.empty() || tour_is_current(*tour, demo_id)) return live_answer(tour_record_get(*tour), args);

  if (const std::optional<DemoRecord> record = demo_registry_get(demo_id)) {
    const Json shot = args["sinceShot"].is_null() ? take_step_shot(demo_id, *record) : Json();
    return stored_answer(*record, shot.is_null() ? Json::object() : Json::object({{"stepShot", shot}}), args);
  }
  if (const std::optional<Json> snapshot = tour_snapshot_read(context.settings_dir(), demo_id))
    return stored_answer(*snapshot, Json::object({{"fromSnapshot", true}}), args);
  return failure("unknown_demo_id", "unknown demoId " + demo_id, kUnknownHint);
}
