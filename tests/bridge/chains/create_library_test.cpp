/*
 * Drives the chain that binds 3D models into an .lbr library and then proves its parts, against a
 * host whose steps give scripted answers. Many tests go through run, which takes the chain from
 * start to end under the id "run" and hands back the record it left. Tests about starting or
 * overlapping runs call handle_create_library, and wait_for_chains must come before they look at
 * what a started chain did. The host notes what it was asked, so a test can check the record as
 * well as the steps taken or not taken. Answers and files have to be set up before the run that
 * meets them.
 */
#include "bridge/chains/create_library.h"

#include <limits>

#include "bridge/chains/create_library_run.h"
#include "bridge/chains/part_of_model.h"
#include "bridge/common/bodies_on_pads.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/choice.h"
#include "core/base/hashes.h"
#include "core/lifecycle/restart_policy.h"
#include "core/records/run_registry.h"
#include "lbr/bind_package3d.h"
#include "tests/bridge/chains/chain_fixtures.h"

namespace {

// Used both as a moment and as an offset from kStart; either way it lies beyond any time these
// tests reach.
constexpr double kNever = 1e18;

Json json(std::string_view text) { return parse_json(text).value(); }

class create_library : public ChainTest {
 protected:
  // Keys in more win over the defaults, and an array replaces the default one whole: with "parts":
  // [{}, {}, {}] the run has three parts, not four.
  Json arguments(std::string_view more = "{}") const {
    const Json part = Json::object({{"package", "0603"}, {"lbrPath", library}, {"modelPath", "C:/m/0603.step"}});
    return Json::object({{"libraryPath", library}, {"parts", Json::array({part})}}).merge(json(more));
  }
  /// The record after a whole run.
  Json run(std::string_view more = "{}") {
    // The id is the same on each call, so record() shows the latest run when a test runs the chain
    // several times.
    chain_run_create_library(*host, "run", arguments(more), "");
    return record();
  }
  Json record() { return prove_runs_load(host->os())["run"]; }
  /// The part for which a single model is taken, without its files; or why there is none.
  std::string part_for_model(std::string_view named) try {
    const Json model = Json::object({{"libraryPath", library}, {"stepPath", staged("m.step", "solid")}});
    Json part = part_of_model(host->settings_folder(), Json(model).merge(json(named)));
    EXPECT_EQ(part["modelPath"], model["stepPath"]);
    // Both paths depend on where the test's files are staged; without them the rest can be
    // compared with a fixed text.
    for (const char* file : {"lbrPath", "modelPath"}) part.erase(file);
    return json_text(part);
  } catch (const Refusal& refusal) {
    return refusal.reply["error"].as_text();
  }
  // Sets the flag in the stored record, from where the chain has to pick it up. It needs the
  // record "run" to exist, so it is called from inside a step.
  void ask_to_cancel() {
    prove_runs_change(host->os(), [](Json& runs) {
      runs.member("run").merge(json(R"({"cancelRequested": true, "cancelledBy": "Ada"})"));
    });
  }
  /// Does something whenever a step runs, before its usual answer.
  void during(const std::string& step, const std::function<void(const Json& args)>& action) {
    // The step's present answer is copied before it is replaced, so a second call for the same
    // step wraps the first one. An action that throws keeps the usual answer from being given; a
    // step without one answers success.
    host->steps[step] = [action, usual = host->steps[step]](const Json& args) {
      action(args);
      return usual ? usual(args) : success();
    };
  }
  // Takes the last banner but one, so at least two must have been asked for.
  Json closing_toast() {
    const Json sent = host->asked("activity_banner");
    return sent[sent.size() - 2];
  }

  // A and C share the package 0603 while B has its own. The tests on shared proofs rest on this,
  // and those that count parts rest on there being three components.
  const std::string library = staged("Amp.lbr", library_of({{"A", "0603"}, {"B", "0805"}, {"C", "0603"}}));
};

// Starting

TEST_F(create_library, RefusesWhatItCannotBuildWithoutARun) {
  // The second case has a good library path too, so the KiCad symbol alone is enough for the
  // refusal.
  const std::pair<Json, const char*> cases[] = {
      {Json::object(), "no_input"},
      {arguments(R"({"kicadSymbolPath": "a.kicad_sym"})"), "zurn_lbr_unavailable"},
      {Json::object({{"libraryPath", staged("Broken.lbr", "<eagle>")}}), "lbr_preflight_failed"},
  };
  for (const auto& [args, code] : cases) EXPECT_EQ(handle_create_library(host, args)["errorCode"], Json(code));
  // A refusal at this point must not leave a record, which would look like a run in flight to the
  // next request.
  EXPECT_TRUE(prove_runs_load(host->os()).empty());
}

TEST_F(create_library, AModelIsForThePartThatIsNamedElseForTheFirst) {
  // A name is looked up among the components without regard to case, so "b" finds B, and then
  // among the packages, so "0805" alone is accepted. Together with a footprint it has to be a
  // component, and that component must use the footprint.
  const std::pair<const char*, const char*> cases[] = {
      {"{}", R"({"package":"0603"})"},
      {R"({"name": "b"})", R"({"component":"B","package":"0805"})"},
      {R"({"name": "0805"})", R"({"package":"0805"})"},
      {R"({"footprint": "0805"})", R"({"package":"0805"})"},
      {R"({"name": "D"})", "The library has no component 'D'."},
      {R"({"footprint": "1206"})", "The library has no footprint '1206'."},
      {R"({"name": "0805", "footprint": "0603"})", "The library has no component '0805'."},
      {R"({"name": "B", "footprint": "0603"})", "B has no footprint '0603'."},
  };
  for (const auto& [named, part] : cases) EXPECT_EQ(part_for_model(named), part) << named;

  // LED is now a component with footprint 0603 and also the package of B. The component wins, so
  // the model goes to 0603.
  staged("Amp.lbr", library_of({{"LED", "0603"}, {"B", "LED"}}));
  EXPECT_EQ(part_for_model(R"({"name": "LED"})"), R"({"component":"LED","package":"0603"})") << "not B's footprint";
}

// Replacing a body is refused only when it is known to come from another model and the caller did
// not say which part is meant.
TEST_F(create_library, ABodyOfAnotherModelIsOnlyReplacedWhereThePartIsNamed) {
  ASSERT_EQ(write_file(library, lbr::lbr_bind_package3d_text(read_file(library).text, {{"0603", "urn:1"}})), "");
  EXPECT_EQ(part_for_model("{}"), R"({"package":"0603"})") << "nobody knows what that body was made of";
  // The noted hash is that of "another", while the staged model holds "solid". From here on the
  // body is known to differ, and the unnamed request becomes ambiguous.
  note_body(host->settings_folder(), "urn:1", Json(), Json(), sha256_hex("another"));
  EXPECT_THROW(part_for_model("{}"), Ambiguous);
  EXPECT_EQ(part_for_model(R"({"name": "0603"})"), R"({"package":"0603"})");
}

TEST_F(create_library, ReadsAllPartsBeforeTheFirstIsMade) {
  Json args = arguments();
  // The first part stays valid throughout. A reader that checked parts one by one while building
  // would already have made it before it met the bad second one.
  args.member("parts").push_back("0805");
  EXPECT_THROW(handle_create_library(host, args), BadArgument);
  // The key differs from modelPath only in one letter's case. It must be reported rather than
  // ignored, or the part would silently go without its model.
  args.member("parts").mutable_items()[1] = json(R"({"package": "0805", "modelpath": "C:/m/0805.step"})");
  EXPECT_THROW(handle_create_library(host, args), BadArgument);
  EXPECT_TRUE(host->asked("build_library_3d").empty());
}

TEST_F(create_library, StartsNoRunThatItCannotRecord) {
  // A folder in the place of the runs file makes writing the record fail.
  std::filesystem::create_directories(prove_runs_path(host->os()));
  const Json refused = handle_create_library(host, arguments());
  EXPECT_EQ(refused["errorCode"], Json("write_failed")) << refused;
  EXPECT_EQ(refused["started"], Json(false));
}

// Asks four times while the first run is still building. Attaching is right only if the caller
// would get what he asked for, so another part, another library or other model contents are
// refused.
TEST_F(create_library, OnlyARepeatedCallIsAnsweredTheRunInFlight) {
  const std::string other = staged("Other.lbr", library_of({{"A", "0603"}})), model = staged("A.step", "solid");
  const Json asked = arguments().merge(Json::object({{"stepPath", model}}));
  std::vector<std::string> answers;
  during("build_library_3d", [&](const Json&) {
    const auto ask = [&](const Json& args) {
      const Json answer = handle_create_library(host, args);
      EXPECT_TRUE(answer["runId"].is_text()) << answer;
      answers.push_back(answer["attached"].is_true() ? "attached" : answer["errorCode"].as_text());
    };
    ask(asked);
    ask(Json(asked).merge(json(R"({"name": "B"})")));
    ask(Json(asked).merge(Json::object({{"libraryPath", other}})));
    // The path stays the same and only the contents change, so comparing the arguments alone would
    // wrongly attach the next call.
    EXPECT_EQ(write_file(model, "corrected"), "");
    ask(asked);
  });
  EXPECT_EQ(handle_create_library(host, asked)["started"], Json(true));
  // The answers are gathered while the started chain works, so they may be read only after it has
  // ended.
  wait_for_chains();
  const std::string refused = "library_being_bound";
  EXPECT_EQ(answers, (std::vector<std::string>{"attached", refused, refused, refused}));
}

// At 1799 s the old chain still blocks the import, and one second later it no longer does. The old
// run is also marked as cancelled, so that it stops if it ever wakes up again.
TEST_F(create_library, TakesOverFromAChainThatHangs) {
  prove_runs_upsert(host->os(), "chain", Json::object({{"stage", "binding"}, {"startedAt", kStart - 6 * 3600}}));
  sleep_secs(1799);
  EXPECT_EQ(handle_create_library(host, arguments())["errorCode"], Json("library_being_bound"));
  sleep_secs(1);
  EXPECT_EQ(handle_create_library(host, arguments())["started"], Json(true));
  EXPECT_EQ(prove_run_cancel(host->os(), "chain"), "a later import");
}

TEST_F(create_library, WaitsForAChainOnlyAsLongAsItsProgramWorksOnIt) {
  prove_runs_upsert(host->os(), "chain", Json::object({{"stage", "binding"}, {"startedAt", kStart - 6 * 3600}}));
  prove_runs_upsert(host->os(), "build",
                    Json::object({{"verb", "fusion_build_library_3d"}, {"stage", "minting"}, {"startedAt", kStart}}));
  // Empty arguments would give "no_input" if nothing ran. Here the running chain is the answer, so
  // it is looked for before the input is checked.
  EXPECT_EQ(handle_create_library(host, Json::object())["runId"], Json("chain"));

  // The largest pid stands for a program that has ended. The build record is left as it was, so
  // the dead program alone frees the way.
  const Json ended = Json::object({{"pid", std::numeric_limits<std::int32_t>::max()}});
  prove_runs_change(host->os(), [&](Json& runs) { runs.member("chain").set("program", ended); });
  EXPECT_EQ(handle_create_library(host, arguments())["started"], Json(true));
}

TEST_F(create_library, OfTwoRequestsAtOnceOnlyOneStartsARun) {
  // The rival record appears after the request has begun, as if another caller had been faster.
  // The check for a running chain must therefore hold at the moment the run is recorded, not just
  // at the start.
  during("chain_sweep_orphans", [&](const Json&) {
    prove_runs_upsert(host->os(), "quicker", Json::object({{"stage", "starting"}, {"startedAt", kStart}}));
  });
  EXPECT_EQ(handle_create_library(host, arguments())["runId"], Json("quicker"));
}

// A run counts as over before its documents are closed, so the next one may be accepted in
// between. It must not build yet, because the closing could take away documents that it has just
// opened.
TEST_F(create_library, TheNextRunWaitsUntilTheLastHasClosedItsDocuments) {
  run_clock_at(50, kStart);
  std::atomic<bool> first = true;
  during("chain_close_docs_since", [&](const Json&) {
    // The second run closes documents too; the exchange lets just the first call start another
    // run, else each run would start the next.
    if (!first.exchange(false)) return;
    EXPECT_EQ(handle_create_library(host, arguments(R"({"prove": false})"))["started"], Json(true));
    sleep_secs(10);
    EXPECT_EQ(host->asked("build_library_3d").size(), 1u);
  });
  run(R"({"prove": false})");
  wait_for_chains();
  EXPECT_EQ(host->asked("build_library_3d").size(), 2u);
}

// Whole runs

TEST_F(create_library, BindsProvesAndClosesWhatItOpened) {
  const Json done = run();
  EXPECT_EQ(done["verdict"], Json("proven")) << done;
  EXPECT_EQ(done["success"], Json(true));
  EXPECT_EQ(done["plan"], json(R"([{"stage": "bind", "estimatedSec": 60.0, "confidence": "typical"},
                                   {"stage": "prove", "estimatedSec": 300.0, "confidence": "typical"}])"));
  EXPECT_EQ(host->asked("build_library_3d")[0]["parts"][0],
            Json::object({{"package", "0603"}, {"lbrPath", library}, {"modelPath", "C:/m/0603.step"}}));
  // A part proven alone needs four frames, which would make 12 for three parts. C shares its
  // package with A, so fewer are expected.
  EXPECT_EQ(done["framesExpected"], Json(10));
  EXPECT_EQ(done["evidence"][2], json(R"({"step": "symbol", "part": "C", "kind": "proof"})"));
  EXPECT_FALSE(host->asked("prove_library")[1].contains("_skipSteps"));
  EXPECT_EQ(host->asked("prove_library")[2]["_sharedWith"], Json("A"));
  EXPECT_EQ(closing_toast()["detail"], Json("3 of 3 parts proven"));

  EXPECT_EQ(done["libraryDocClosed"], Json(true));
  // While parts are still to be proven, the library's document has to stay open. The fourth call,
  // after the three parts, no longer spares it, but documents open before the run are still named
  // in before.
  EXPECT_EQ(host->asked("chain_close_docs_since")[0], json(R"({"before": ["Mine"], "keep": ["amp"]})"));
  EXPECT_EQ(host->asked("chain_close_docs_since")[3], json(R"({"before": ["Mine"], "keep": []})"));
}

TEST_F(create_library, PlansWithTheTimeThatPartsHaveTaken) {
  // One part took 90 s, so three are planned at 3 × 90 = 270 s. That second run also takes 90 s,
  // which is 30 s a part, so the plan for a single part must not rise above 90 s.
  during("build_library_3d", [](const Json&) { sleep_secs(90); });
  run(R"({"prove": false})");
  EXPECT_EQ(run(R"({"prove": false, "parts": [{}, {}, {}]})")["plan"][0]["estimatedSec"], Json(270.0));
  EXPECT_LE(run(R"({"prove": false})")["plan"][0]["estimatedSec"].as_double(), 90) << "one part, after three";
}

TEST_F(create_library, PlansAProofByThePart) {
  // The first plan has no measurements and falls back on 300 s. Afterwards it is 800 s a part: 3 ×
  // 800 = 2400 s for the whole library, and 800 s for A alone.
  during("prove_library", [](const Json&) { sleep_secs(800); });
  const auto planned = [&](const char* args) { return run(args)["plan"][1]["estimatedSec"].as_double(); };
  EXPECT_EQ(planned("{}"), 300);
  EXPECT_NEAR(planned("{}"), 2400, 5);
  EXPECT_NEAR(planned(R"({"name": "A"})"), 800, 5);
}

// Wanting the library published normally leaves it open. The record may claim so only if its
// document can really be brought to the front, which fails here.
TEST_F(create_library, OnlyALibraryThatCanBeShownWasLeftOpen) {
  host->answers("build_library_3d", failure("bind_failed", "no"));
  host->answers("activate_document", failure("document_not_found", "no"));
  EXPECT_EQ(run(R"({"_publishToCloud": {}})")["libraryLeftOpen"], Json(false));
}

TEST_F(create_library, OnlyBindsForAnAiThreadAndLeavesAPublishedLibraryOpen) {
  host->by_ai_thread = true;
  // The "_hint" in this answer is meant to be dropped: cloudLibrary below holds the outcome alone.
  host->answers("chain_publish_library", success({{"saved", true}, {"_hint", "x"}}));
  const Json done = run(R"({"_publishToCloud": {"name": "Amp"}})");
  EXPECT_EQ(done["verdict"], Json("bound_not_proven"));
  EXPECT_EQ(done["prove"]["skipped"], Json(true));
  EXPECT_EQ(done["cloudLibrary"], json(R"({"saved": true})"));
  EXPECT_EQ(done["libraryLeftOpen"], Json(true));
  EXPECT_TRUE(host->asked("prove_library").empty());
  EXPECT_TRUE(host->asked("chain_close_bridge_doc").empty());
}

TEST_F(create_library, APersonWhoWantsNoProofIsNoAiThread) {
  const Json done = run(R"({"prove": false})");
  EXPECT_EQ(done["verdict"], Json("bound_not_proven"));
  for (const Json& text : {done["prove"]["why"], done["_hint"], closing_toast()["detail"]})
    EXPECT_FALSE(contains(text.as_text(), "AI thread")) << text;
}

// A caller who polls the record would stop at its end and miss the outcome of the upload. In the
// second run the proof yields no evidence and the run fails, yet the library is still published,
// since its models were bound.
TEST_F(create_library, IsNotOverBeforeItIsKnownWhetherTheLibraryReachedTheCloud) {
  during("chain_publish_library", [&](const Json&) { EXPECT_FALSE(run_is_over(record())); });
  EXPECT_EQ(run(R"({"_publishToCloud": {}})")["stage"], Json("done"));
  host->answers("prove_library", success());
  EXPECT_EQ(run(R"({"_publishToCloud": {}})")["stage"], Json("failed"));
  EXPECT_EQ(host->asked("chain_publish_library").size(), 2u);
}

// The open document is named "Amp" like the library file, so it belongs to the user and stays
// open.
TEST_F(create_library, LeavesALibraryOpenThatWasOpenBefore) {
  host->answers("chain_docs_open", success({{"documents", Json::array({"Amp"})}}));
  EXPECT_EQ(run()["libraryDocClosed"], Json(false));
  EXPECT_TRUE(host->asked("chain_close_bridge_doc").empty());
}

// An empty list with a "why" means that the question failed, not that nothing was open. Taken
// literally, it would let the chain close the user's own documents.
TEST_F(create_library, ClosesNothingWhenItDoesNotKnowWhatWasOpenBefore) {
  host->answers("chain_docs_open", success({{"documents", Json::array()}, {"why", "add-in not answering"}}));
  EXPECT_EQ(run()["verdict"], Json("proven"));
  EXPECT_TRUE(host->asked("chain_close_docs_since").empty());
}

// An exception from a step must end up in the record; otherwise the run would seem to be in flight
// and block later imports.
TEST_F(create_library, AFaultOfTheProgramEndsTheRun) {
  during("build_library_3d", [](const Json&) { throw std::runtime_error("boom"); });
  const Json failed = run();
  EXPECT_EQ(failed["stage"], Json("failed"));
  EXPECT_EQ(failed["errorCode"], Json("internal_error"));
}

// Launch

struct LaunchCase {
  const char* name;
  bool fusion_runs = true;
  bool has_addin = false;
  bool restart_allowed = false;
  bool unsaved_work = false;
  bool user_keeps_restart = false;
  // Seconds after kStart; the default means that the add-in stays silent for good.
  double addin_answers_after = kNever;
  // What comes of it.
  const char* step = "";  // that starts or restarts Fusion
  // Empty stands for a run that ends proven.
  const char* error_code = "";
  // Null means that the record holds no choice, because no restart came into question or it was
  // not settled.
  Json restart_choice = {};
};

// The cases follow the decision. A closed Fusion is started; one that has the add-in is merely
// waited for, even if a restart is allowed. Without the add-in, Fusion is restarted if that is
// allowed and nothing is unsaved. Otherwise the user is asked: in "restart_not_allowed" the add-in
// answers after 900 s without the chain having restarted anything.
const LaunchCase kLaunchCases[] = {
    {.name = "closed", .fusion_runs = false, .addin_answers_after = 90, .step = "start"},
    {.name = "busy_or_asks_something", .has_addin = true, .restart_allowed = true, .addin_answers_after = 90},
    {.name = "never_comes_up", .fusion_runs = false, .step = "start", .error_code = "launch_timeout"},
    {.name = "restart_allowed",
     .restart_allowed = true,
     .addin_answers_after = 90,
     .step = "restart_for_addin",
     .restart_choice = "auto"},
    {.name = "restart_not_allowed", .addin_answers_after = 900, .restart_choice = "restart"},
    {.name = "unsaved_work", .restart_allowed = true, .unsaved_work = true, .error_code = "awaiting_user_restart"},
    {.name = "user_handles_it", .user_keeps_restart = true, .error_code = "user_owns_restart"},
};

class chain_launch : public create_library, public testing::WithParamInterface<LaunchCase> {};
// GoogleTest finds this by the argument's namespace and prints the case's name instead of its
// bytes, so it has to stay beside LaunchCase.
void PrintTo(const LaunchCase& c, std::ostream* out) { *out << c.name; }

TEST_P(chain_launch, GetsTheAddinToAnswerOrSaysWhyNot) {
  const LaunchCase& c = GetParam();
  host->fusion_runs = c.fusion_runs;
  host->has_addin = c.has_addin;
  host->addin_answers_at = kStart + c.addin_answers_after;
  host->answers("chain_addin_restart_info", success({{"userUnsaved", c.unsaved_work ? Json::array({"Amp"}) : Json()}}));
  if (c.user_keeps_restart) ASSERT_EQ(hold_restarts_for_user(host->settings_folder(), "n1"), "");

  // Where a restart is not allowed, the argument is the text "true" rather than the boolean. Such
  // a value must not pass for permission to close the user's program.
  const Json ended = run(c.restart_allowed ? R"({"allowRestart": true})" : R"({"allowRestart": "true"})");
  EXPECT_EQ(ended["errorCode"].as_text(), c.error_code);
  EXPECT_EQ(ended["verdict"], Json(*c.error_code ? "not_proven" : "proven"));
  EXPECT_EQ(ended["restartChoice"], c.restart_choice);
  if (!*c.error_code) EXPECT_EQ(ended["stagesDone"][0]["stage"], Json("launch"));
  // Checks both steps in each case, so a needless or repeated start or restart fails the test too.
  for (const std::string step : {"start", "restart_for_addin"})
    EXPECT_EQ(host->asked(step).size(), step == c.step ? 1u : 0u) << step;
  if (c.has_addin) EXPECT_TRUE(host->asked("chain_addin_restart_info").empty()) << "he would get a notice";
}

INSTANTIATE_TEST_SUITE_P(silent_addin, chain_launch, testing::ValuesIn(kLaunchCases));

TEST_F(create_library, AsksTheUserWhenTheRestartIsRefusedForHisSake) {
  host->fusion_runs = true;
  host->addin_answers_at = kStart + kNever;
  for (const char* code : {"restart_needs_decision", "blocked_by_dialog"}) {
    host->answers("restart_for_addin", failure(code, "not now"));
    std::string told;
    during("chain_addin_restart_info", [&](const Json&) { told = record()["stage"].as_text(); });
    const Json ended = run(R"({"allowRestart": true})");
    EXPECT_TRUE(contains(told, "was not restarted: not now")) << told;
    EXPECT_EQ(ended["errorCode"], Json("awaiting_user_restart"));
    // The refusal is kept for the caller, but nothing in the record may suggest that a restart
    // took place.
    EXPECT_EQ(ended["restartResult"]["errorCode"], Json(code));
    EXPECT_FALSE(ended.contains("restartReason") || ended.contains("restarts")) << ended;
  }
}

TEST_F(create_library, IsTheLatestRunOnceItHasStarted) {
  Json started, latest;
  std::once_flag once;
  // Documents are closed several times in a run, and by the second run as well, hence the
  // once_flag. The file is read at once, while the new run is still waiting, so it must name that
  // run from the start.
  during("chain_close_docs_since", [&](const Json&) {
    std::call_once(once, [&] {  // the run before still tidies up, and the new one waits for it
      started = handle_create_library(host, arguments());
      latest = read_json_file(prove_last_path(host->os())).value_or(Json());
    });
  });
  run();
  wait_for_chains();
  EXPECT_EQ(latest["runId"], started["runId"]) << started;
}

TEST_F(create_library, CanBeCancelledWhileItWaitsForTheUser) {
  host->addin_answers_at = kNever;
  // The flag is set just as the user is about to be asked. As the add-in never answers, only the
  // cancel can end the wait this way.
  during("chain_addin_restart_info", [&](const Json&) { ask_to_cancel(); });
  EXPECT_EQ(run()["verdict"], Json("cancelled"));
}

// Bind

TEST_F(create_library, WaitsForABusyFusionAndBindsAgainWhenItsMainThreadWasBusy) {
  // Fusion is busy until second 5, and the bind tried at second 6 meets a busy main thread. That
  // is recognised by the message, whatever its case, since the code is just "x". The second try
  // succeeds, and the stage has taken 9 s with both waits.
  host->busy_until = kStart + 5;
  host->steps["build_library_3d"] = [](const Json&) {
    return now_secs() == kStart + 6 ? failure("x", "Main Thread Busy") : success();
  };
  EXPECT_EQ(run()["stagesDone"][0], json(R"({"stage": "bind", "seconds": 9.0})"));
}

TEST_F(create_library, AFailedBindSaysWhy) {
  // A reason given for the whole bind keeps its own code; failing that, the parts' errors are put
  // together with their package names. An empty answer counts as a failure too and gets a fixed
  // text.
  const char* cases[][3] = {
      {R"({"errorCode": "main_thread_busy", "error": "later"})", "main_thread_busy", "later"},
      {R"({"parts": [{"package": "0603", "error": "no such model"}]})", "bind_failed", "0603: no such model"},
      {"{}", "bind_failed", "bind failed and returned no reason and no urn"},
  };
  for (const auto& [answer, code, reason] : cases) {
    host->answers("build_library_3d", json(answer));
    const Json failed = run(R"({"_publishToCloud": {}})");
    EXPECT_EQ(failed["stage"], Json("failed"));
    EXPECT_EQ(failed["errorCode"], Json(code));
    EXPECT_EQ(failed["error"].as_text(), fill("3D bind failed: {}", {reason}));
  }
  EXPECT_TRUE(host->asked("chain_publish_library").empty());
}

// One bound part is enough for success, so the part left out has to show in partsNotBound and in
// the hint, or the caller would not notice it.
TEST_F(create_library, NamesThePartsThatWereLeftOut) {
  host->answers("build_library_3d", json(R"({"success": true, "partsBound": 1, "parts": [
      {"package": "0603", "success": true}, {"package": "0805", "success": false, "error": "no such model"}]})"));
  const Json done = run(R"({"prove": false, "parts": [{}, {}]})");
  EXPECT_EQ(done["verdict"], Json("bound_not_proven"));
  EXPECT_EQ(done["success"], Json(true));
  EXPECT_EQ(done["partsNotBound"], json(R"([{"package": "0805", "error": "no such model"}])"));
  EXPECT_TRUE(contains(done["_hint"].as_text(), "1 of 2 parts got NO 3D package")) << done["_hint"];
  EXPECT_EQ(closing_toast()["title"], Json("Library imported"));
  EXPECT_TRUE(closing_toast()["detail"].as_text().starts_with("1 part(s) bound"));
}

TEST_F(create_library, RemovesOnlyFoldersThatReallyLieBelowTheTemporaryOne) {
  namespace fs = std::filesystem;
  const std::string temp = path_text(folders.temporary());
  // The folder "late" lies beside the temporary one, and its path merely begins with the same
  // characters. A plain comparison of prefixes would delete it.
  for (const char* name : {"/parts", "/other", "late"}) fs::create_directory(temp + name);
  std::error_code on_windows;
  // The link leads out of the temporary folder. Creating it may fail on Windows for lack of
  // rights, and the error code keeps that from ending the test.
  fs::create_directory_symlink(folders.home(), temp + "/link", on_windows);
  run(json_text(Json::object({{"_cleanupAfterBind", Json::array({temp + "/parts", temp, temp + "/", temp + "late",
                                                                 temp + "/../staged", temp + "/link/staged"})}})));
  EXPECT_FALSE(fs::exists(temp + "/parts"));
  // Each survivor guards against one mistake: "other" against removing the temporary folder
  // itself, "late" against comparing prefixes, and the library against following ".." or the link.
  for (const std::string& path : {temp + "/other", temp + "late", library}) EXPECT_TRUE(fs::exists(path)) << path;
}

// The bind is not broken off halfway. It finishes, and the message tells what is already in the
// library.
TEST_F(create_library, ACancelDuringTheBindStopsBeforeTheProof) {
  during("build_library_3d", [&](const Json&) { ask_to_cancel(); });
  EXPECT_EQ(run()["error"], Json("Cancelled by Ada while binding 3D. 1 of 1 part(s) were bound before the stop; their "
                                 "urns are in the library."));
  EXPECT_TRUE(host->asked("prove_library").empty());
  EXPECT_EQ(closing_toast()["title"], Json("Import cancelled"));
}

// Proof

TEST_F(create_library, ACancelDuringAProofStopsAfterThatPart) {
  // A fails and B asks for the cancel, but B's proof is still completed. So two parts have a
  // result, one of them is proven, and C is not begun.
  host->steps["prove_library"] = [&, usual = host->steps["prove_library"]](const Json& args) {
    if (args["name"] == Json("A")) return failure("x", "no 3D package");
    ask_to_cancel();
    return usual(args);
  };
  const Json cancelled = run();
  EXPECT_EQ(cancelled["cancelledAt"], Json("proving"));
  EXPECT_EQ(cancelled["provedParts"].size(), 2u);
  EXPECT_TRUE(contains(cancelled["error"].as_text(), "1 of 3 parts were proven before the stop")) << cancelled["error"];
}

TEST_F(create_library, ASlowProofGoesOnButASleepBetweenTwoPartsEndsTheRun) {
  // A proof of 2000 s is longer than the 20 minutes of sleep reported below, so a long step by
  // itself must not be mistaken for a sleep.
  during("prove_library", [&](const Json&) { sleep_secs(2000); });
  during("chain_close_docs_since", [&](const Json&) {
    // The second closing follows the proof of B, which is why two of three parts count as proven.
    if (host->asked("chain_close_docs_since").size() == 2) host->falls_asleep = std::this_thread::get_id();
  });
  const Json stopped = run();
  EXPECT_EQ(stopped["errorCode"], Json("interrupted_by_sleep"));
  EXPECT_EQ(stopped["cancelledBy"], Json("sleep"));
  EXPECT_EQ(stopped["error"], Json("Stopped while proving. The machine was asleep or the bridge was frozen for 20 "
                                   "minutes; 2 of 3 parts were proven before that. Run the import again for a full "
                                   "proof."));
}

TEST_F(create_library, FramesReachTheRecordWhileTheProofGoesOn) {
  run_clock_at(100, kStart);
  during("prove_library", [&](const Json& args) {
    // The second frame is only half written when the chain looks.
    const std::string sink = args["_frameSink"].as_text();
    ASSERT_EQ(write_file_copy(sink, "{\"step\": \"symbol\"}\n{\"step\": "), "");
    // The record has to change while the proof is still running, so this waits inside the step.
    // The unfinished line must not be counted until the rest of it has been written.
    ASSERT_TRUE(eventually([&] { return record()["evidenceCount"] == Json(1); }));
    EXPECT_EQ(record()["stageLabel"], Json("part 1 of 1: captured symbol (frame 1 of 4)"));
    ASSERT_EQ(append_line(sink, "\"ganged\"}"), "");
  });
  // The blanks around B are ignored; a single part is proven, hence "part 1 of 1" above.
  const Json done = run(R"({"name": " B "})");
  EXPECT_EQ(done["evidenceCount"], Json(2));
  EXPECT_EQ(done["lastArtifact"], Json("ganged"));
  EXPECT_FALSE(std::filesystem::exists(host->asked("prove_library")[0]["_frameSink"].as_text()));
}

TEST_F(create_library, OnlyAPartThatMissedForTimingIsTriedAgain) {
  host->steps["prove_library"] = [&, usual = host->steps["prove_library"]](const Json& args) {
    // The first call is the one for A. Its timeout may pass and earns a second try, while B's
    // missing 3D package would fail again in the same way.
    if (host->asked("prove_library").size() == 1) return failure("x", "symbol: addin_command_timeout");
    return args["name"] == Json("B") ? failure("x", "no 3D package") : usual(args);
  };
  const Json done = run();
  EXPECT_EQ(done["stage"], Json("done"));
  EXPECT_EQ(done["verdict"], Json("not_proven"));
  EXPECT_TRUE(contains(done["_hint"].as_text(), "stepPath")) << "what the caller can do about it";
  EXPECT_EQ(done["prove"]["partsProven"], Json(2));
  EXPECT_EQ(done["provedParts"][0]["retried"], Json(true));
  EXPECT_EQ(done["evidence"][1]["retry"], Json(true));
  const Json proofs = host->asked("prove_library");
  // Three parts and one retry make four calls. None shares a proof, although A and C have the same
  // package, because A's first try had failed.
  ASSERT_EQ(proofs.size(), 4u);
  for (const Json& proof : proofs.items()) EXPECT_FALSE(proof.contains("_sharedWith")) << proof;
}

TEST_F(create_library, APartWithABodyOfItsOwnSharesNoProof) {
  const std::string bound = lbr::lbr_bind_package3d_text(read_file(library).text, {{"0603", "urn:shared"}});
  // C keeps the package 0603 but gets another body, so A's proof says nothing about it.
  ASSERT_EQ(write_file(library, lbr::lbr_bind_component_text(bound, "C", {"0603", "urn:own"}).value()), "");
  EXPECT_EQ(run()["verdict"], Json("proven"));
  EXPECT_FALSE(host->asked("prove_library")[2].contains("_sharedWith"));
}

TEST_F(create_library, WhatIsBrokenAfterItsProofIsNotProven) {
  // A is already proven when the library changes during B's proof, so its result has to be checked
  // against the file as it is at the end. A new value leaves all three parts proven; a lost
  // connection takes one away.
  const std::string bound =
      lbr::lbr_bind_package3d_text(read_file(library).text, {{"0603", "urn:small"}, {"0805", "urn:large"}});
  const struct {
    const char *name, *from, *to;
    int proven;
  } cases[] = {
      {"another value", "A resistor", "A coil", 3},
      {"A pin of A that has lost its pad", R"(<connect gate="G$1" pin="2" pad="2"/>)", "", 2},
  };
  for (const auto& c : cases) {
    // The run before has changed the library, so each case starts again from the bound text.
    ASSERT_EQ(write_file(library, bound), "");
    during("prove_library", [&](const Json& args) {
      std::string text = read_file(library).text;
      if (const std::size_t at = text.find(c.from); args["name"] == Json("B") && at != std::string::npos)
        ASSERT_EQ(write_file(library, text.replace(at, std::string(c.from).size(), c.to)), "");
    });
    EXPECT_EQ(run()["prove"]["partsProven"], Json(c.proven)) << c.name << record()["prove"];
  }
}

TEST_F(create_library, WithoutAnyFrameNothingIsProven) {
  // The step claims success, but a claim without a single captured frame is not accepted as proof.
  host->answers("prove_library", success({{"proven", true}}));
  const Json failed = run();
  EXPECT_EQ(failed["errorCode"], Json("no_evidence_captured"));
  EXPECT_EQ(failed["success"], Json(false));
  EXPECT_EQ(closing_toast()["title"], Json("Import did not complete"));
}

}  // namespace
