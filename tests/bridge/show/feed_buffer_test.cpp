#include "bridge/show/feed_buffer.h"

#include <gtest/gtest.h>

namespace {

void capture(FeedBuffer& buffer, std::string_view shot, double at = 100) {
  buffer.begin_cycle();
  buffer.note_screenshot({"amp - Autodesk Fusion", Json::object()}, *parse_json(shot), at);
}

}  // namespace

TEST(FeedBuffer, MakesFramesOfTheWindowAndItsPopups) {
  FeedBuffer buffer;
  capture(buffer, R"({"fullPath": "C:\\s\\1.png", "screenshots": [{"title": "no picture"},
                      {"fullPath": "b", "fullPathHost": "C:\\s\\2.png", "bounds": [1, 2, 3, 4]}]})");
  EXPECT_EQ(buffer.frames_since(0)["frames"], *parse_json(R"([
      {"tick": 1, "kind": "main", "at": 100.0, "path": "C:/s/1.png", "title": "amp - Autodesk Fusion", "rect": {},
       "popups": 2},
      {"tick": 1, "kind": "popup", "at": 100.0, "index": 2, "path": "C:/s/2.png", "rect": [1, 2, 3, 4],
       "title": "dialog"}])"));
}

TEST(FeedBuffer, KeepsAndAnswersTheNewest) {
  FeedBuffer buffer;
  for (int cycle = 0; cycle < 350; ++cycle) capture(buffer, R"({"path": "a.png"})");
  EXPECT_EQ(buffer.frames_since(0)["count"], Json(300));
  const Json later = buffer.frames_since(100);
  EXPECT_EQ(later["count"], Json(250));
  EXPECT_EQ(later["frames"].size(), 200u);
  EXPECT_EQ(later["frames"][0]["tick"], Json(151));
  EXPECT_EQ(buffer.frames_since(350), *parse_json(R"({"frames": [], "count": 0})"));
}

TEST(FeedBuffer, SaysWhenItIsNotLive) {
  FeedBuffer buffer;
  for (int cycle = 0; cycle < 4; ++cycle) capture(buffer, R"({"errorCode": "blank"})");
  EXPECT_TRUE(buffer.health(true, 100)["healthy"].is_false());
  EXPECT_FALSE(buffer.health(true, 100).contains("_honesty"));
  buffer.begin_cycle();
  buffer.note_no_window();
  EXPECT_EQ(buffer.health(true, 100)["_honesty"],
            Json("5 capture attempts, ZERO frames. This feed is spinning, not live. lastError=screenshot returned no "
                 "path: blank noHwnd=1. Do not present it as a video."));

  capture(buffer, R"({"path": "a.png"})", 100);
  EXPECT_TRUE(buffer.health(true, 115)["healthy"].is_true());
  EXPECT_TRUE(buffer.health(false, 116)["healthy"].is_true());
  const Json stale = buffer.health(true, 116);
  EXPECT_TRUE(stale["healthy"].is_false() && stale["_honesty"].as_text().starts_with("no frame for 16s")) << stale;
}
