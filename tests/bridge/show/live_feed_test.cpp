// The live feed of a simulated Fusion.

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>

#include "core/system/clock.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

class LiveFeed : public testing::Test {
 protected:
  ~LiveFeed() override { stop(); }

  Json feed(std::string_view args) const { return program.run("live_feed", *parse_json(args)); }
  Json wait_for(const std::function<bool(const Json&)>& wanted) const {
    for (const double deadline = now_secs() + 1200; !wanted(feed("{}")) && now_secs() < deadline;) sleep_secs(0.2);
    const Json status = feed("{}");
    EXPECT_TRUE(wanted(status)) << status;
    return status;
  }
  Json wait_for_end() const {
    return wait_for([](const Json& status) { return status["running"].is_false(); });
  }
  Json stop() const {
    feed(R"({"action": "STOP"})");
    return wait_for_end();
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
};

}  // namespace

TEST_F(LiveFeed, CapturesUntilItIsStopped) {
  EXPECT_EQ(feed(R"({"action": "stpo"})")["errorCode"], Json("bad_args"));
  EXPECT_TRUE(feed("{}")["running"].is_false()) << "a misspelt word records nobody's screen";
  const Json started = feed(R"({"action": "go", "intervalSec": 0.1, "maxSec": 7200})");
  EXPECT_EQ(Json::array({started["intervalSec"], started["maxSec"]}), Json::array({0.5, 3600.0}));
  EXPECT_TRUE(feed(R"({"action": "start"})")["alreadyRunning"].is_true());
  wait_for([](const Json& status) { return status["captured"].as_int() >= 2; });
  feed(R"({"action": "stop"})");
  EXPECT_TRUE(feed(R"({"action": "start"})")["started"].is_true()) << "while the stopped one takes its last picture";
  wait_for([](const Json& status) { return status["captured"].as_int() >= 2; });
  EXPECT_TRUE(stop()["healthy"].is_true());

  const Json frame = feed(R"({"action": "frames", "since": 1})")["frames"][0];
  EXPECT_GE(frame["tick"].as_int(), 2);
  EXPECT_GT(frame["rect"]["right"].as_int(), 0);
  EXPECT_TRUE(std::filesystem::exists(frame["path"].as_text()));

  // A new run starts afresh, and ends by itself also in the middle of a long pause.
  feed(R"({"action": "start", "intervalSec": 1e6, "maxSec": 5})");
  EXPECT_LE(wait_for_end()["tick"].as_int(), 1);
}

TEST_F(LiveFeed, TellsWhyThereAreNoFrames) {
  fusion.control("fault", Json::object({{"where", "agent"}, {"command", "desktop_screenshot_window"}}));
  feed(R"({"action": "start", "maxSec": 3600})");
  wait_for([](const Json& status) { return status["lastError"].as_text().starts_with("kelo: verb"); });
  fusion.control("kill_fusion");
  wait_for([](const Json& status) { return status["noHwnd"].as_int() > 0 && status.contains("_honesty"); });
}
