// What fusion_readiness makes of its facts.

#include "core/lifecycle/readiness.h"

#include <gtest/gtest.h>

namespace {

// A fixed time keeps ages exact: a launch 200 seconds ago began at 99800.
constexpr double kNow = 100000;

// The makers of facts build on each other, from installed to running to ready, so a change here
// reaches the later ones. The expected version has to equal the one fusion_ready reports, or the
// add-in would count as stale.
ReadinessFacts fusion_installed() {
  ReadinessFacts facts;
  facts.installed = true;
  facts.expected_addin_version = "1.2";
  facts.now = kNow;
  facts.now_text = "now";
  return facts;
}

// Running without a reported add-in version is what makes the add-in count as silent.
ReadinessFacts fusion_without_addin() {
  ReadinessFacts facts = fusion_installed();
  facts.running = true;
  return facts;
}

ReadinessFacts fusion_ready() {
  ReadinessFacts facts = fusion_without_addin();
  facts.reported_addin_version = "1.2";
  facts.roundtrip_ok = true;
  return facts;
}

// Restarting is allowed here, so a test that wants none for that reason has to switch it off.
ReadinessFacts launching_since(double seconds_ago) {
  ReadinessFacts facts = fusion_without_addin();
  facts.prefs.set("launchStartedAt", kNow - seconds_ago);
  facts.can_restart = true;
  return facts;
}

// Only the beginning is compared, since notes may follow the advice.
bool starts_with_hint(const Json& reply, const char* key) {
  return reply["_hint"].as_text().starts_with(readiness_hint(key));
}

}  // namespace

TEST(readiness, TellsWhatToDoNext) {
  struct Case {
    const char* name;
    ReadinessFacts facts;
    // Lambdas without captures turn into this plain function pointer, so a case can change its
    // facts only through the argument.
    void (*change)(ReadinessFacts&);
    const char* hint;
    bool ready;
  };
  const Json busy = Json::object({{"command", "save"}, {"startedAt", kNow - 9}});
  const Case cases[] = {
      {"nothing there", {}, [](auto&) {}, "not_installed", false},
      {"being installed", fusion_installed(), [](auto& f) { f.installing = true; }, "installing", false},
      {"closed", fusion_installed(), [](auto&) {}, "installed_not_running", false},
      {"no add-in", fusion_without_addin(), [](auto&) {}, "addin_silent", false},
      {"signed out", fusion_ready(), [](auto& f) { f.needs_signin = true; }, "needs_signin", false},
      {"updates itself", fusion_installed(), [](auto& f) { f.updating = true; }, "updating", false},
      {"an old build left over", fusion_ready(), [](auto& f) { f.updating = true; }, "ready_unconfigured", true},
      {"main thread held up", fusion_ready(), [](auto& f) { f.roundtrip_ok = false; }, "ready_unconfigured", false},
      {"ready", fusion_ready(), [](auto& f) { f.aps_configured = true; }, "ready_configured", true},
      {"ready, with cloud", fusion_ready(), [](auto& f) { f.aps_signed_in = true; }, "ready_signed", true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // The cases are constant, so the change is made to a copy.
    ReadinessFacts facts = c.facts;
    c.change(facts);
    const ReadinessReply result = readiness_reply(facts);
    EXPECT_TRUE(starts_with_hint(result.reply, c.hint)) << result.reply["_hint"];
    EXPECT_EQ(result.reply["ready"], Json(c.ready));
    facts.busy = busy;
    // Of the cases above, this concerns "no add-in" and "main thread held up". There the running
    // command explains the silence and replaces the hint, while signing in, a closed Fusion or a
    // ready one keep their own.
    if (facts.running && !facts.needs_signin && !c.ready)
      EXPECT_TRUE(starts_with_hint(readiness_reply(facts).reply, "addin_busy"));
  }
}

TEST(readiness, PutsNotesOnTheAdvice) {
  // The same facts go through three stages, each with a graver trouble added, and the gravest has
  // to come first in the hint.
  ReadinessFacts facts = fusion_ready();
  facts.modeling_orientation = "yup";
  facts.update_offered = true;
  facts.update_button = "Don't wait";
  const Json reply = readiness_reply(facts).reply;
  EXPECT_NE(reply["_hint"].as_text().find("clicked \"Don't wait\" for the user"), std::string::npos) << reply["_hint"];
  EXPECT_TRUE(reply["_hint"].as_text().ends_with("no restart needed."));
  EXPECT_TRUE(reply["fusionUpdateHandled"].is_true());

  // The expected version is 1.2, so 1.1 is stale. The failed start is told before that, and no
  // advice for a ready Fusion is given.
  facts.reported_addin_version = "1.1";
  facts.addin_start_failed = Json::object({{"_hint", "BROKEN."}});
  const ReadinessReply stale = readiness_reply(facts);
  EXPECT_TRUE(stale.reply["_hint"].as_text().starts_with("BROKEN. STALE add-in: Fusion is running add-in v1.1 "));
  EXPECT_FALSE(stale.ready_advice);

  // Missing files outrank both the failed start and the stale version.
  facts.addin_files_missing = "C:/only/addin";
  const std::string advice = readiness_reply(facts).reply["_hint"].as_text();
  EXPECT_TRUE(advice.starts_with("The add-in's files are missing beside the program")) << advice;
}

TEST(readiness, RestartsFusionWhenTheAddinNeverComes) {
  ReadinessFacts facts = launching_since(200);
  ReadinessReply result = readiness_reply(facts);
  EXPECT_EQ(result.restart_attempt, 1);
  EXPECT_EQ(result.reply["addinRestartAttempt"], Json(1));

  // Merging does what a caller does that keeps the returned preferences. They record the attempt,
  // so the next call with the same launch asks for no second restart.
  facts.prefs.merge(result.prefs);
  EXPECT_FALSE(readiness_reply(facts).restart_attempt) << "one restart for each launch";

  facts = launching_since(200);
  // After four attempts it gives up and tells so, instead of restarting for ever.
  facts.prefs.set("launchHealAttempts", 4);
  result = readiness_reply(facts);
  EXPECT_FALSE(result.restart_attempt);
  EXPECT_TRUE(result.reply["_hint"].as_text().starts_with("Fusion has been restarted 4 times"));

  facts = launching_since(200);
  // Measured launches move the limit: with a p90 of 110 seconds, 200 are not yet too long, though
  // they were without statistics.
  facts.launch_stats = Json::object({{"p50", 100}, {"p90", 110}, {"count", 3}});
  EXPECT_FALSE(readiness_reply(facts).restart_attempt) << "launches take long here";

  facts = launching_since(200);
  facts.can_restart = false;
  result = readiness_reply(facts);
  EXPECT_FALSE(result.reply.contains("addinRestartTriggered")) << "nobody would restart anything";
  // No attempt is recorded where none can be made.
  EXPECT_TRUE(result.prefs.empty()) << result.prefs;
}

TEST(readiness, FollowsALaunchFromCallToCall) {
  struct Case {
    const char* name;
    ReadinessFacts facts;
    Json started_at;  // afterwards
    bool progress;
  };
  // Age and process decide together. At 100 seconds a launch goes on even with no process yet. At
  // 1000 it is dropped if Fusion is closed, but counted anew from kNow if Fusion runs without its
  // add-in. A cleared crash report also starts the count anew, however young the launch.
  ReadinessFacts busy = launching_since(100), closed = launching_since(100), abandoned = launching_since(1000),
                 stale = launching_since(1000), crashed = launching_since(100);
  busy.busy = Json::object({{"command", "save"}});
  closed.running = abandoned.running = false;
  crashed.crash_reports_cleared = 1;
  const Case cases[] = {
      {"seen for the first time", fusion_without_addin(), kNow, true},
      {"under way", launching_since(100), kNow - 100, true},
      {"the process isn't up yet", closed, kNow - 100, true},
      {"working, not launching", busy, nullptr, false},
      {"given up long ago", abandoned, nullptr, false},
      {"still without add-in", stale, kNow, true},
      {"crashed and came back", crashed, kNow, true},
      {"ready", fusion_ready(), nullptr, false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const ReadinessReply result = readiness_reply(c.facts);
    Json prefs = c.facts.prefs;
    // The start is read after merging, as the next call would find it; null means that no launch
    // is being followed.
    EXPECT_EQ(prefs.merge(result.prefs)["launchStartedAt"], c.started_at);
    EXPECT_EQ(result.reply.contains("progress"), c.progress);
  }
}

TEST(readiness, MeasuresLaunches) {
  // Only 42 seconds is taken as a measurement; 2.5 is too short for a launch and 4000 too long,
  // and either would spoil the statistics.
  for (const auto& [seconds, measured] : {std::pair(2.5, false), {42.0, true}, {4000.0, false}}) {
    ReadinessFacts facts = fusion_ready();
    facts.prefs.set("launchStartedAt", kNow - seconds);
    const ReadinessReply result = readiness_reply(facts);
    EXPECT_EQ(result.launch_seconds.has_value(), measured) << seconds;
    // The key has to be there with null, since a missing one would leave the old start in place
    // when the preferences are merged.
    EXPECT_TRUE(result.prefs["launchStartedAt"].is_null() && result.prefs.contains("launchStartedAt"));
    EXPECT_EQ(result.reply["lastReadyAt"], Json("now"));
  }
}
