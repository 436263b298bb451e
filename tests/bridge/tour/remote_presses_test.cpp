// Presses on a tour that was begun and that nobody plays.

#include "bridge/tour/remote_presses.h"

#include <gtest/gtest.h>

#include "bridge/demo/demo_registry.h"
#include "bridge/tour/captions.h"
#include "bridge/tour/remote_panel.h"
#include "bridge/tour/tour.h"
#include "core/system/clock.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

Json control(const TemporaryProgram& program, std::string_view action, std::string_view demo_id = {}) {
  return program.run("demo_control", Json::object({{"action", action}, {"demoId", demo_id}}));
}

// Holds the clock still, so that the time between presses is just what a test sleeps. The tour is
// begun but has no run behind it, which leaves queued presses waiting until a test takes them.
class RemotePresses : public testing::Test {
 protected:
  RemotePresses() { stop_clock_at(1000); }
  ~RemotePresses() override {
    // The hiding has to end while the clock is still the test's own, and before the tour's program
    // is destroyed.
    tour_panel_await_hiding(tour);
    run_clock_at(1, 0);
  }
  std::string press(std::string_view button) { return json_text(tour_remote_press(tour, button, 1, "poll")); }

  const TemporaryProgram program;
  Tour& tour = *tour_begin(program.context(), false).tour;
};

TEST_F(RemotePresses, RefusesPressesThatRepeat) {
  struct Case {
    double seconds_later;
    const char* button;
    const char* answer;
  };
  // Aliases count as the same button, so prev repeats Back after one second. A different button is
  // accepted at the same moment. Pause is refused even after nine seconds because the first one
  // hasn't been taken. Mute is applied at once and doesn't enter the queue.
  const Case cases[] = {
      {0, "Back", R"({"queued":"prev"})"},
      {1, "prev", R"({"debounced":"prev","tourOver":false})"},
      {0, "PAUSE", R"({"queued":"pause"})"},
      {9, "pause", R"({"debounced":"pause","tourOver":false})"},  // still waiting
      {0, "mute", R"({"applied":"mute"})"},
      {0, "x", R"({"ignored":"x"})"},
  };
  for (const Case& c : cases) {
    sleep_secs(c.seconds_later);
    EXPECT_EQ(press(c.button), c.answer) << c.button;
  }
  // Refused and unknown presses are recorded too, but captions come only from the two that were
  // queued and the one that was applied.
  EXPECT_EQ(tour_record_get(tour, "presses").size(), std::size(cases));
  EXPECT_EQ(tour_record_get(tour, "captions").size(), 3u);
  EXPECT_EQ(tour_record_get(tour, "debouncedPresses"), Json(2));

  // Presses are taken oldest first. From here the three seconds run anew: 2.9 later the button is
  // still refused, and at 3.1 it is accepted.
  EXPECT_EQ(tour_press_take(tour), "prev");
  sleep_secs(2.9);  // counted from when the run took it
  EXPECT_EQ(press("prev"), R"({"debounced":"prev","tourOver":false})");
  sleep_secs(0.2);
  EXPECT_EQ(press("prev"), R"({"queued":"prev"})");
}

TEST_F(RemotePresses, OnlyPlayLetsTheBeatGoOn) {
  // Resume is another name for play. It is a press like the others, but it must not cut short the
  // beat that is on.
  press("resume");
  EXPECT_FALSE(tour_interrupt_pending(tour));
  press("next");
  EXPECT_TRUE(tour_interrupt_pending(tour));
}

TEST_F(RemotePresses, AnExitIsFinalAtOnce) {
  // These two wait in the queue so that the exit below has something to overtake.
  press("next");
  press("pause");
  EXPECT_EQ(program.run("demo", Json::object({{"mode", "tour"}}))["error"], Json("a tour is already running"));
  EXPECT_EQ(control(program, "Stop")["result"], Json::object({{"queued", "exit"}}));

  // The exit comes out before the older presses and they are dropped, or the run would go on with
  // next after it.
  EXPECT_EQ(tour_press_take(tour), "exit");
  EXPECT_EQ(tour_press_take(tour), std::nullopt);
  // The label changes without any run to carry out the exit, so a caller sees the stop at once.
  EXPECT_EQ(program.run("demo_progress")["stepLabel"], Json("Tour stopped"));
  EXPECT_EQ(press("play"), R"({"debounced":"play","tourOver":true})");
  // A second exit is no error, but other verbs find no running tour. A new tour has to wait as
  // well, until the documents of this one are closed.
  EXPECT_TRUE(control(program, "exit")["alreadyStopping"].is_true());
  EXPECT_EQ(control(program, "next")["error"], Json("no running tour"));
  EXPECT_EQ(program.run("demo", Json::object({{"mode", "tour"}}))["error"],
            Json("the previous tour is still closing its documents"));

  const Json captions = tour_record_get(tour, "captions");
  // A caption that comes after the exit must not be logged.
  tour_caption(tour, "too late", 1000);
  EXPECT_EQ(tour_record_get(tour, "captions"), captions);
  // Hiding goes on in the background, so its result can be read only after this wait.
  tour_panel_await_hiding(tour);
  EXPECT_EQ(tour_record_get(tour, "panelHidden")["attempts"], Json(3));  // no agent confirms it
}

TEST_F(RemotePresses, CallBacksOfOtherPanelsAndNonsenseDoNothing) {
  // Both calls carry a stop, so one that was wrongly accepted would show up as a pending
  // interrupt. The second isn't a JSON object.
  EXPECT_EQ(handle_demo_event(R"({"id": "other", "button": "stop"})", program.context()),
            Json::object({{"ignored", true}}));
  EXPECT_EQ(handle_demo_event("stop", program.context()), Json::object({{"ignored", ""}}));
  EXPECT_FALSE(tour_interrupt_pending(tour));
}

TEST_F(RemotePresses, ACaptionIsLoggedByItsCharacters) {
  std::string text;
  // Each é takes two bytes in UTF-8: the text has 100 characters in 200 bytes. The log keeps 160
  // bytes, which are 80 whole characters, but gives the full count of 100.
  for (int i = 0; i < 100; ++i) text += "é";
  // The time in the entry counts from the start of the tour and is rounded to hundredths: 12.3456
  // becomes 12.35.
  stop_clock_at(tour_record_get(tour, "started").as_double() + 12.3456);
  tour_caption(tour, text, 1000);
  const Json entry = tour_record_get(tour, "captions")[0];
  EXPECT_EQ(entry["text"], Json(text.substr(0, 160)));
  EXPECT_EQ(entry["chars"], Json(100));
  EXPECT_EQ(entry["at"], Json(12.35));
  // No agent is there to show the caption, and yet it is logged, with the error.
  EXPECT_TRUE(entry["ok"].is_false() && entry["error"].is_text()) << entry;
}

TEST(demo_control, WithoutATourOnlyMutes) {
  const TemporaryProgram program;
  EXPECT_EQ(control(program, "pause")["error"], Json("no running tour"));
  // The action is checked before the tour is looked for, so a wrong verb gets the list of verbs
  // even when nothing runs.
  EXPECT_EQ(control(program, "rewind")["error"], Json("action must be play|pause|next|prev|exit|mute|unmute"));
  EXPECT_TRUE(control(program, "mute")["muted"].is_true());
  EXPECT_EQ(program.run("demo_progress")["error"], Json("no tour has been started"));
}

TEST(demo_control, SteersAStepListTour) {
  const TemporaryProgram program;
  demo_registry_insert("tour-0000c001", Json::object({{"done", false}}));
  demo_registry_insert("tour-0000c002", Json::object({{"done", true}}));
  EXPECT_TRUE(control(program, "pause", "tour-0000c001")["paused"].is_true());
  // These tours know other verbs than the guided one: resume instead of play. The refused verb
  // leaves the tour paused.
  EXPECT_EQ(control(program, "play", "tour-0000c001")["error"], Json("action must be pause|resume|next|prev|exit"));
  EXPECT_TRUE((*demo_registry_get("tour-0000c001"))["paused"].is_true());
  control(program, "next", "tour-0000c001");
  // Next also ends the pause, or the skip would wait until somebody resumed.
  EXPECT_EQ(demo_registry_get("tour-0000c001"), Json::object({{"done", false}, {"paused", false}, {"skipNext", true}}));
  // A tour that is done is treated like an unknown id.
  EXPECT_EQ(control(program, "exit", "tour-0000c002")["error"], Json("no running tour with id tour-0000c002"));
}

/// Without a server no call-back arrives but those that the test makes.
class RemotePanel : public testing::Test {
 protected:
  RemotePanel() { tour_panel_show(tour, 0); }
  void press(std::string_view button) { fusion.control("press_panel", Json::object({{"button", button}})); }

  // Fusion itself is closed, and the simulated agent shows the panel. The members build on one
  // another, so their order matters: the program needs the simulator, and the tour needs the
  // program.
  const Simulator fusion{Simulator::Fusion::closed, 1};
  const TemporaryProgram program{fusion};
  Tour& tour = *tour_begin(program.context(), false).tour;
};

TEST_F(RemotePanel, APressThatCameByCallBackIsNotTakenFromThePollAgain) {
  // The same press reaches the tour twice, by call-back with its time as the text "12" and by poll
  // as 12.0. The two have to be recognised as one, or the tour would skip two beats.
  const Json events = parse_json(R"({"success": true, "state": "playing", "events": [
      {"button": "next", "at": 12.0}, {"button": "pause", "at": 12.5, "synthetic": true}]})")
                          .value();
  // Replaces the agent's answer to panel commands, so that polls bring these events.
  fusion.control("fault", Json::object({{"where", "agent"}, {"command", "desktop_demo_panel"}, {"answer", events}}));
  handle_demo_event(R"({"button": "next", "at": "12"})", program.context());

  EXPECT_EQ(tour_panel_poll(tour), "next");
  EXPECT_EQ(tour_panel_poll(tour), "pause");
  const Json presses = tour_record_get(tour, "presses");
  ASSERT_EQ(presses.size(), 2u) << presses;
  EXPECT_EQ(presses[0]["via"], Json("callback"));
  EXPECT_EQ(presses[1]["via"], Json("poll-synthetic"));
}

TEST_F(RemotePanel, ItsUnmovedToggleDoesNotUndoAMuteByVerb) {
  control(program, "mute");
  // The event repeats the state that the panel's toggle had from the start. Only a change of the
  // toggle counts, so the mute that came by verb stays.
  handle_demo_event(R"({"button": "next", "muted": false})", program.context());
  tour_panel_poll(tour);
  EXPECT_TRUE(tour.tour_muted);

  // The toggle moves to muted here, and the next poll finds it off again. That is a real change
  // and unmutes the tour.
  handle_demo_event(R"({"button": "play", "muted": true})", program.context());
  tour_panel_poll(tour);  // now it has moved back
  EXPECT_FALSE(tour.tour_muted);
  EXPECT_EQ(tour_record_get(tour, "muteSource"), Json("panel-poll"));
}

TEST_F(RemotePanel, TheToggleThatAnEarlierTourLeftDoesNotUnmute) {
  // The second tour starts muted while the panel on screen still shows the sound as on. Its first
  // poll must take this as the starting point and not as a press.
  Tour next(program.program(), {}, Json::object({{"muted", true}}));
  tour_panel_poll(next);
  EXPECT_TRUE(next.tour_muted);
}

TEST_F(RemotePanel, OnceClosedByTheUserItStaysAwayAndTheTourGoesOn) {
  tour.tour_paused = true;
  // Hides the panel behind the tour's back, as if the user had closed it.
  kelo_call(tour, "desktop_demo_panel", Json::object({{"action", "hide"}, {"id", kTourId}}), 30);
  EXPECT_EQ(tour_panel_poll(tour), "play") << "the user has nothing left to press it with";
  // Clears the list of requests, so that the last line proves that showing the panel again asked
  // the agent for nothing.
  fusion.control("forget");
  tour_panel_show(tour, 1);
  EXPECT_EQ(tour_record_get(tour, "panel")["closedBy"], Json("gone"));
  EXPECT_TRUE(tour_is_running(tour));
  EXPECT_TRUE(fusion.asked("agent", "desktop_demo_panel").empty());
}

TEST_F(RemotePanel, PressesOfAnEarlierTourAreDropped) {
  press("next");
  // Without this the next tour's first poll would return the press that was meant for the last
  // one.
  tour_panel_drain(tour);
  EXPECT_EQ(tour_panel_poll(tour), std::nullopt);
}

}  // namespace
