/*
 * Records what one run of the feed brought in and judges from it whether pictures really arrive. A
 * cycle must be begun before its outcome is noted, because frames are stamped with the current
 * tick. Readers hand in the last tick they saw and get what is newer, while the health report
 * combines the counts with the verdict of `why_not_live`.
 */
#include "bridge/show/feed_buffer.h"

#include <algorithm>
#include <vector>

#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/text.h"

namespace {

// Popups take places of their own: with one popup beside each main picture, the 300 kept frames
// cover 150 cycles.
constexpr std::size_t kFramesKept = 300, kFramesAnswered = 200, kShotKeysKept = 12;
constexpr std::int64_t kCyclesToFirstFrame = 5;
constexpr double kStaleSeconds = 15;

/// Tells what an agent answers whose pictures aren't found.
Json first_keys(const Json& shot) {
  std::vector<std::string> keys;
  for (const auto& [key, value] : shot.members()) keys.push_back(key);
  std::ranges::sort(keys);
  keys.resize(std::min(keys.size(), kShotKeysKept));
  return keys;
}

// The order of `members` is the order of preference, and the first non-empty text wins. With
// backslashes turned, C:\shots\1.png is answered as C:/shots/1.png.
std::string path_of(const Json& picture, std::initializer_list<std::string_view> members) {
  for (const std::string_view member : members)
    if (const std::string path = text_member(picture, member); !path.empty()) return replace_all(path, "\\", "/");
  return {};
}

}  // namespace

void FeedBuffer::note_error(std::string error, double at) {
  last_error_ = std::move(error);
  last_error_at_ = at;
}

void FeedBuffer::note_screenshot(const FeedWindow& window, const Json& shot, double at) {
  last_shot_keys_ = first_keys(shot);
  const Json::Array& popups = shot["screenshots"].items();

  // The path alone decides whether the main picture succeeded. Without one an error is noted, but
  // the popups below are still taken.
  if (const std::string path = path_of(shot, {"fullPath", "fullPathHost", "path"}); path.empty()) {
    const std::string why = opt_text_member(shot, {"error", "errorCode"}).value_or("?");
    note_error(fill("screenshot returned no path: {}", {first_chars(why, 200)}), at);
  } else {
    // Only main pictures count. A run that got nothing but popups still has zero captures and is
    // reported as not live.
    ++captured_;
    last_capture_at_ = at;
    frames_.push_back(Json::object({{"tick", tick_},
                                    {"kind", "main"},
                                    {"at", at},
                                    {"path", path},
                                    {"title", first_chars(window.title, 60)},
                                    {"rect", window.rect},
                                    {"popups", popups.size()}}));
  }

  for (std::size_t i = 0; i < popups.size(); ++i) {
    const Json& popup = popups[i];
    const std::string path = path_of(popup, {"fullPathHost", "fullPath", "path"});
    if (path.empty()) continue;
    // `index` is the popup's place in the agent's list, counted from 1. Popups skipped for want of
    // a path leave gaps in it.
    frames_.push_back(Json::object({{"tick", tick_},
                                    {"kind", "popup"},
                                    {"at", at},
                                    {"index", i + 1},
                                    {"path", path},
                                    {"rect", popup["rect"].is_null() ? popup["bounds"] : popup["rect"]},
                                    {"title", first_chars(text_member(popup, "title", "dialog"), 50)}}));
  }
  while (frames_.size() > kFramesKept) frames_.pop_front();
}

Json FeedBuffer::frames_since(std::int64_t tick) const {
  // Ticks only grow within a run, so all frames from the first later one onwards are newer too.
  // With 250 of them the answer holds the last 200 and a count of 250, which tells the reader that
  // 50 were left out.
  const auto first = std::ranges::find_if(frames_, [&](const Json& frame) { return frame["tick"].as_int() > tick; });
  const std::ptrdiff_t count = frames_.end() - first;
  const Json::Array newest(frames_.end() - std::min<std::ptrdiff_t>(count, kFramesAnswered), frames_.end());
  return Json::object({{"frames", newest}, {"count", count}});
}

std::optional<std::string> FeedBuffer::why_not_live(bool running, double now) const {
  const std::string error = last_error_.value_or("None");
  // At tick 4 without a capture it is too early to judge; from tick 5 on the feed is called
  // spinning, also after it has stopped.
  if (tick_ >= kCyclesToFirstFrame && captured_ == 0)
    return fill(
        "{} capture attempts, ZERO frames. This feed is spinning, not live. lastError={} noHwnd={}. Do not present it "
        "as a video.",
        {std::to_string(tick_), error, std::to_string(no_window_)});
  // The age matters only while the feed runs, since the last picture of a stopped feed is bound to
  // grow old.
  if (running && last_capture_at_ && now - *last_capture_at_ > kStaleSeconds)
    return fill("no frame for {}s although running. lastError={}", {fixed_text(now - *last_capture_at_, 0), error});
  return std::nullopt;
}

Json FeedBuffer::health(bool running, double now) const {
  const std::optional<std::string> not_live = why_not_live(running, now);
  Json health = Json::object({{"captured", captured_},
                              {"noHwnd", no_window_},
                              {"lastShotKeys", last_shot_keys_},
                              {"lastShotDataKeys", nullptr},  // for callers that look for it
                              {"lastError", last_error_},
                              {"lastErrorAt", last_error_at_},
                              {"lastCaptureAt", last_capture_at_},
                              {"healthy", captured_ > 0 && !not_live}});
  // In the first four cycles `healthy` can be false without this text: nothing has been captured,
  // but nothing is held against the feed yet.
  if (not_live) health.set("_honesty", *not_live);
  return health;
}
