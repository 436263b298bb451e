// The channel into Fusion, against the real add-in in a simulated Fusion.

#include "core/channels/addin_client.h"

#include <gtest/gtest.h>

#include <utility>

#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/busy.h"
#include "core/system/clock.h"
#include "core/system/sockets.h"
#include "tests/support/eventually.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

const Json kNoArgs = Json::object();

}  // namespace

TEST(addin_client, SaysWhatIsWrongWithTheAnswer) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  // Shows that the channel works before any fault is set, so the failures below come from the
  // faults.
  EXPECT_TRUE(addin_post(context, "get_app_state", kNoArgs, 30)["success"].is_true());

  struct Case {
    const char* name;
    void (*arrange)(const Simulator&);
    const char* error;  // part of it
    bool timed_out;
  };
  // The slow case delays by 100, beyond the 30 that `addin_post` is given, and so must look the
  // same as silence.
  const Case cases[] = {
      {"silent", [](const Simulator& f) { f.is_silent_on("get_app_state"); }, "timed out", true},
      {"slow", [](const Simulator& f) { f.is_slow_on("get_app_state", 100); }, "timed out", true},
      {"nonsense", [](const Simulator& f) { f.answers_nonsense_on("get_app_state"); }, "non-JSON answer", false},
      {"a lone number",
       [](const Simulator& f) {
         // The answer 5 is valid JSON but no object, and is reported like nonsense, since a reply
         // has to have members.
         f.control("fault", *parse_json(R"({"where":"addin","command":"get_app_state","kind":"error","answer":5})"));
       },
       "non-JSON answer", false},
      {"dropped", [](const Simulator& f) { f.drops_the_connection_on("get_app_state"); },
       "Add-in request failed: ", false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // Faults stay until cleared, so the one from the previous row would otherwise act here as
    // well.
    fusion.control("clear_faults");
    c.arrange(fusion);
    const Json answer = addin_post(context, "get_app_state", kNoArgs, 30);
    EXPECT_TRUE(contains(answer["error"].as_text(), c.error)) << json_text(answer);
    EXPECT_EQ(addin_timed_out(answer), c.timed_out);
    EXPECT_TRUE(addin_request_failed(answer));
  }
}

TEST(addin_client, TellsATimeOutFromAScriptsOwnError) {
  // The error code decides, not the wording: `main_thread_blocked` counts as a time-out without
  // saying so, while a script's own "timed out" doesn't. Otherwise a script's error would pass for
  // a stuck Fusion.
  EXPECT_TRUE(addin_timed_out(failure("main_thread_blocked", "Fusion's main thread takes up no work")));
  EXPECT_FALSE(addin_timed_out(plain_failure("OSError: timed out")));
}

TEST(addin_client, DiagnosesATimeOutAfterTheRequestLeftTheList) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  // Starts at a value that can't be mistaken for the expected 0, which proves that the hook ran.
  std::size_t in_flight = 99;
  // What this hook returns becomes the answer of the command that timed out. It reads the list of
  // requests in flight at that moment; if the timed-out request were still in it, a diagnosis
  // would see Fusion as busy with the very command it is asked about.
  program.program()->gates.on_timeout = [&](HandlerContext& c, const std::string& command) {
    in_flight = c.program().addin->in_flight.size();
    return Json::object({{"success", false}, {"errorCode", "diagnosed"}, {"command", command}});
  };
  fusion.is_silent_on("board_info");
  EXPECT_EQ(context.addin("board_info")["command"], Json("board_info"));
  EXPECT_EQ(in_flight, 0u);
}

TEST(addin_client, StopsACommandThatAGateRefuses) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  // A value returned from this gate stops the command and becomes its reply.
  program.program()->gates.before = [](HandlerContext&, const std::string&, const Json&) {
    return std::optional(Json::object({{"success", false}, {"errorCode", "not_now"}}));
  };
  EXPECT_EQ(program.run("fusion_get_app_state")["errorCode"], Json("not_now"));
  // The refusal has to come before sending: the simulated add-in must not have been asked at all.
  EXPECT_TRUE(fusion.asked("addin", "get_app_state").empty());
}

TEST(addin_client, KnowsWhatHoldsFusionUp) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  EXPECT_FALSE(addin_busy_command(context));
  {
    // Counts as busy only while this object lives, so the closing brace ends it before the next
    // part looks for a waiting request.
    const LongOperation operation("fusion_bind_library_3d");
    EXPECT_EQ(addin_busy_command(context)->command, "fusion_bind_library_3d");
  }
  fusion.control("hang_fusion", Json::object({{"how", "busy"}, {"seconds", 6000}}));
  // Posts from a second thread, with a context of its own, because the call blocks while Fusion
  // hangs. The thread is joined on leaving the test, before `program` and `fusion` are destroyed,
  // as it was declared after them.
  const std::jthread waiting([&] {
    HandlerContext own = program.context();
    addin_post(own, "get_app_state", kNoArgs, 6000);
  });
  // The thread may not have sent its request yet, hence the polling. A failure here doesn't end
  // the test, so the line that resumes Fusion is still reached.
  EXPECT_TRUE(eventually([&] {
    const auto busy = addin_busy_command(context);
    return busy && busy->command == "get_app_state";
  }));
  // Without this the join at the end of the test would wait for a request that Fusion isn't
  // answering.
  fusion.control("resume_fusion");
}

TEST(addin_client, HasEvidenceOfLifeOnlyFromTheFusionThatRuns) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  addin_post(context, "get_app_state", kNoArgs, 30);
  // From here on no command is answered, so the evidence can only rest on the answer received just
  // before.
  fusion.is_silent_on("*");
  const auto evidence = addin_alive_evidence(context, context.fusion_pids());
  ASSERT_TRUE(evidence);
  EXPECT_TRUE(evidence->contains("addinLastAnsweredAt"));
  fusion.control("kill_fusion");
  // The answer belonged to another process id, so it must say nothing about the process asked
  // about here.
  EXPECT_FALSE(addin_alive_evidence(context, {context.fusion_pids()[0] + 1}));
}

TEST(addin_client, KnowsThatAnAddinHasGoneWhenItsPortStaysClosed) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  addin_post(context, "get_app_state", kNoArgs, 30);
  // A reference into the program, so that each exchange below changes where the later calls
  // connect.
  std::string& address = program.program()->addresses.addin;
  // Nothing should be listening on a port just found free, so a connection there fails as it would
  // with an add-in that has gone.
  const std::string open = std::exchange(address, "http://127.0.0.1:" + std::to_string(free_port()));
  // The second round proves that finding the port open again starts the wait afresh: the closed
  // port must again be tolerated at first and count as gone only 61 seconds later.
  for (int round = 0; round < 2; ++round) {
    EXPECT_TRUE(addin_alive_evidence(context, context.fusion_pids())) << "it may have been stopped for a moment";
    sleep_secs(61);
    EXPECT_FALSE(addin_alive_evidence(context, context.fusion_pids()));
    const std::string closed = std::exchange(address, open);
    EXPECT_TRUE(addin_alive_evidence(context, context.fusion_pids())) << "it runs again";
    // Puts the closed address back for the next round, after the look at the open one.
    address = closed;
  }
}
