#include "bridge/show/narration.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>

#include "core/base/text.h"
#include "core/system/files.h"
#include "os-win/programs.h"
#include "tests/bridge/show/test_with_clips.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

class Narration : public TestWithClips {
 protected:
  Json narrate(const Json& clip) const { return program_.run("narrate", Json::object({{"clip", clip}})); }

 private:
  const TemporaryProgram program_;
};

}  // namespace

TEST_F(Narration, PlaysOneClipAtATime) {
  const std::string dock = add_clip("dock");
  EXPECT_EQ(narrate(" " + dock + ".mp3.mp3 ")["clip"], Json(dock));
  const int first = std::stoi(player(0));

  EXPECT_TRUE(play_clip({dock, "main"}, 1.5, true)["muted"].is_true());
  EXPECT_TRUE(play_clip({own("none"), "main"}, 1.5, false)["missing"].is_true());
  EXPECT_TRUE(process_is_running(first) && clip_playing());

  const Json event = play_clip({add_clip("it's ’s"), "filler"}, 2.5, false);
  EXPECT_TRUE(event["started"].is_true()) << event;
  EXPECT_TRUE(contains(player(1), "it''s ’’s.mp3');")) << player(1);
  EXPECT_FALSE(process_is_running(first));

  narration_stop();
  EXPECT_FALSE(clip_playing() || process_is_running(std::stoi(player(1))));
}

TEST_F(Narration, NoticesThatAClipEnded) {
  narrate(add_clip("dock"));
  ::kill(std::stoi(player(0)), SIGTERM);
  for (int look = 0; look < 3000 && clip_playing(); ++look) ::usleep(10'000);
  EXPECT_FALSE(clip_playing());
}

TEST_F(Narration, SaysWhyNothingPlays) {
  for (const Json& clip : {Json(), Json(" .mp3"), Json("../dock"), Json("a\\dock")})
    EXPECT_EQ(narrate(clip)["errorCode"], Json("bad_args")) << clip;
  EXPECT_EQ(narrate("nothing")["error"], Json("no bundled clip nothing.mp3"));
  ::setenv("PATH", "/nowhere", 1);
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
