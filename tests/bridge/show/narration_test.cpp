#include "bridge/show/narration.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "os-win/process_system.h"
#include "tests/bridge/show/test_with_clips.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

class Narration : public TestWithClips {
 protected:
  Json narrate(const Json& clip) const { return program_.run("narrate", Json::object({{"clip", clip}})); }
  bool plays(std::size_t n) const { return process_system_new()->facts(std::stoi(player(n))).has_value(); }

 private:
  const TemporaryProgram program_;
};

}  // namespace

TEST_F(Narration, PlaysOneClipAtATime) {
  const std::string dock = add_clip("dock");
  const Json playing = narrate(" " + dock + ".mp3.mp3 ");
  ASSERT_EQ(playing["clip"], Json(dock)) << playing;
  EXPECT_TRUE(plays(0));

  EXPECT_TRUE(play_clip({dock, "main"}, 1.5, true)["muted"].is_true());
  EXPECT_TRUE(play_clip({own("none"), "main"}, 1.5, false)["missing"].is_true());
  EXPECT_TRUE(plays(0) && clip_playing());

  const Json event = play_clip({add_clip("it's ’s"), "filler"}, 2.5, false);
  EXPECT_TRUE(event["started"].is_true()) << event;
  EXPECT_TRUE(contains(player(1), "it''s ’’s.mp3');")) << player(1);
  EXPECT_TRUE(eventually([&] { return !plays(0); }));

  narration_stop();
  EXPECT_FALSE(clip_playing());
  EXPECT_TRUE(eventually([&] { return !plays(1); }));
}

TEST_F(Narration, NoticesThatAClipEnded) {
  narrate(add_clip("dock"));
  process_system_new()->end(std::stoi(player(0)));
  EXPECT_TRUE(eventually([] { return !clip_playing(); }));
}

TEST_F(Narration, SaysWhyNothingPlays) {
  for (const Json& clip : {Json(), Json(" .mp3"), Json("../dock"), Json("a\\dock")})
    EXPECT_EQ(narrate(clip)["errorCode"], Json("bad_args")) << clip;
  EXPECT_EQ(narrate("nothing")["error"], Json("no bundled clip nothing.mp3"));
  variables.set("PATH", "/nowhere");
  EXPECT_EQ(narrate(add_clip("dock"))["errorCode"], Json("player_failed"));
}

TEST_F(Narration, SplitsABeatIntoTheHalvesThatExist) {
  for (const char* name : {"both-a", "both-b", "whole", "late-b"}) add_clip(name);
  const struct {
    const char *beat, *opening, *second;
  } cases[] = {{"both", "both-a", "both-b"}, {"whole", "whole", "whole"}, {"late", nullptr, "late-b"}};
  for (const auto& c : cases) {
    EXPECT_EQ(opening_clip(own(c.beat)).value_or(Clip()).name, c.opening ? own(c.opening) : "");
    EXPECT_EQ(second_half_clip(own(c.beat)).name, own(c.second));
  }
}
