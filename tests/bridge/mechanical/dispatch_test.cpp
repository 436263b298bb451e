// A write's way at moments that a real add-in can't be stopped at: the test plays the add-in's side of the files.

#include "bridge/mechanical/dispatch.h"

#include <gtest/gtest.h>

#include "bridge/mechanical/dispatch_files.h"
#include "core/mech/admission.h"
#include "core/mech/history.h"
#include "core/system/files.h"
#include "tests/core/mech/support.h"
#include "tests/support/temporary_folder.h"

namespace fs = std::filesystem;

namespace {

// Plays the add-in's part in a dispatched write by putting claim and result files into the
// dispatch folder by hand, then checks what the journal records. A write is admitted under a
// dispatch id, a claim marks it as taken up or fenced off, and a result file or the answer
// supplies the outcome. The fixture keeps the id, so its helpers reach the files of the current
// dispatch. Status queries and sweeps can both settle a record, so the order of calls in a test
// matters.
const CurrentSession kSession = "s";

class mechanical_dispatch : public testing::Test {
 protected:
  /// `addin` runs while the request waits, and answers for the add-in.
  Json write(const std::function<Json()>& addin) {
    return mech_dispatch_write(folder, kSession, request, {}, [&](std::string_view, const Json& command) {
      // Taken before addin() runs, since claim(), own_answer() and the other helpers build their
      // paths and answers from it.
      id = command["_dispatch"]["dispatchId"].as_text();
      return addin();
    });
  }
  /// As a program leaves it that is killed once the write is on its way.
  void abandon_write() { ASSERT_TRUE(mech_admit(journal, kSession, request, id).dispatch); }
  void claim(std::string_view text = R"({"sessionId": "s", "operationId": "one", "observedDocument": "Case"})") {
    ASSERT_EQ(write_file(mech_claim_path(folder, id), text), "");
  }
  void leave_result() {
    ASSERT_EQ(write_file(mech_result_path(folder, id), R"({"success": true, "sessionId": "s", "operationId": "one"})"),
              "");
  }
  Json own_answer(std::string_view members) { return Json::object({{"dispatchId", id}}).merge(value_of(members)); }
  Json status() {
    // Looks at the files first, which may move the record on; the handler then reports the journal
    // as it stands.
    mech_dispatch_phase(folder, kSession, record_or_null(journal, request));
    return handle_mech_operation_status(journal, kSession, request);
  }
  bool has_claim() { return fs::exists(mech_claim_path(folder, id)); }
  void age_claim(int seconds) {
    fs::last_write_time(mech_claim_path(folder, id), fs::file_time_type::clock::now() - std::chrono::seconds(seconds));
  }

  TemporaryFolder home;
  // The journal is opened with this reference, so home, folder and journal must stay in this
  // order.
  const fs::path& folder = home.path();
  OperationJournal& journal = mech_journal_open(folder);
  const Json request = value_of("{'op': 'new_design', 'sessionId': 's', 'operationId': 'one'}");
  const Json no_answer = value_of("{'success': false, 'error': 'timed out'}");
  std::string id = "dispatch";
};

TEST_F(mechanical_dispatch, TakesTheResultFromTheAnswerWhenThereIsNoFile) {
  const Json reply = write([&] {
    claim();
    EXPECT_HAS(status(), "{'state': 'running', 'phase': 'dispatched'}");  // not for anybody else to settle
    return own_answer(
        "{'nativeExecutionStarted': true, 'warnings': 1, 'data': 0, 'result': {'success': true, 'data': 2}}");
  });
  // The inner result wins where both have a member, so data is 2 and not 0, while warnings comes
  // from the outer answer.
  EXPECT_HAS(reply,
             "{'success': true, 'data': 2, 'warnings': 1, 'result': null, 'dispatchId': null,"
             " 'durability': {'phase': 'succeeded'}}");
  EXPECT_FALSE(has_claim());
}

TEST_F(mechanical_dispatch, BelievesNoAnswerThatIsAnotherDispatchs) {
  const Json reply = write([&] {
    claim("");  // half written
    return value_of("{'dispatchId': 'other', 'nativeExecutionStarted': true, 'result': {'success': true}}");
  });
  // An empty claim still shows that the write was taken up, so the phase is executing. The success
  // belongs to another dispatch and is ignored.
  EXPECT_HAS(reply, "{'errorCode': 'operation_in_progress', 'phase': 'executing'}");
  EXPECT_HAS(status(), "{'state': 'running'}");
}

TEST_F(mechanical_dispatch, LeavesTheRecordOpenWhenNobodyCanDecide) {
  // A plain file takes the place of the dispatch folder, so no fence can be set and the record
  // can't be closed.
  const fs::path in_the_way = home.write("dispatch", "");
  EXPECT_HAS(write([&] { return no_answer; }),
             "{'errorCode': 'operation_in_progress', 'dispatchArbitration': 'dispatch directory unavailable'}");
  EXPECT_HAS(status(), "{'state': 'running'}");
  fs::remove(in_the_way);
  EXPECT_HAS(status(), "{'phase': 'not_executed', 'result': {'errorCode': 'request_expired_before_execution'}}");
}

TEST_F(mechanical_dispatch, KeepsItsFenceForADay) {
  EXPECT_HAS(write([&] { return no_answer; }), "{'error': 'timed out', 'durability': {'phase': 'not_executed'}}");
  EXPECT_EQ(mech_claim_expire(folder, id).kind, ClaimState::Kind::expired);
  // A day has 86,400 seconds: at 80,000 the fence stays, at 86,402 it goes.
  age_claim(80'000);
  mech_sweep_dispatches(folder, kSession);
  EXPECT_TRUE(has_claim());
  age_claim(86'402);
  mech_sweep_dispatches(folder, kSession);
  EXPECT_FALSE(has_claim());
}

TEST_F(mechanical_dispatch, KeepsTheFilesUntilTheJournalHoldsTheOutcome) {
  abandon_write();
  claim();
  leave_result();
  for (const std::string_view phase : {kExecuting, kSucceeded}) {
    const RefusedPhase refused(folder, phase);
    // Two looks, because the first mustn't use up the files while the journal refuses the phase.
    for (int look = 0; look < 2; ++look)
      EXPECT_HAS(status(), "{'state': 'reconciliation_required', 'observedResult': {'success': true}}");
  }
  // Old enough to be swept by age alone. Under the changed user_version the sweep must still leave
  // the files, or the success at the end would have no source.
  age_claim(90'000);
  Database(journal.opener.database).execute("PRAGMA user_version=2");
  mech_sweep_dispatches(folder, kSession);
  Database(journal.opener.database).execute("PRAGMA user_version=1");

  mech_sweep_dispatches(folder, kSession);
  EXPECT_TRUE(fs::is_empty(mech_dispatch_dir(folder)));
  EXPECT_HAS(status(), "{'state': 'succeeded', 'history': {'observedDocument': 'Case'}, 'persistenceFailure': null}");
}

TEST_F(mechanical_dispatch, NeverSettlesAnotherSessionsDispatch) {
  abandon_write();
  claim();
  mech_sweep_dispatches(folder, kSession);
  EXPECT_TRUE(has_claim());
  leave_result();
  mech_sweep_dispatches(folder, "later");
  EXPECT_TRUE(fs::is_empty(mech_dispatch_dir(folder)));
  // Read straight from the journal, since status() could itself move the record.
  EXPECT_EQ(phase_of(record_or_null(journal, request)), kExecuting);
}

TEST_F(mechanical_dispatch, ASlowRequestOfTheLastSessionLeavesTheNewOnesClaim) {
  home.write("session.json", R"({"sessionId": "s"})");
  abandon_write();
  claim();
  leave_result();
  // session.json names "s" as the current session, so a sweep for "earlier" mustn't remove its
  // files; the success below needs them.
  mech_sweep_dispatches(folder, "earlier");
  EXPECT_HAS(status(), "{'state': 'succeeded'}");
}

TEST_F(mechanical_dispatch, ReconcilesOnlyTheRequestThatWasAdmitted) {
  const DispatchDescriptor descriptor = mech_admit(journal, kSession, request, id).dispatch.value();
  EXPECT_HAS(mech_reconcile(folder, kSession, descriptor, Json(request).merge(value_of("{'name': 'x'}")), {}, {}),
             "{'errorCode': 'operation_conflict'}");
  EXPECT_EQ(phase_of(record_or_null(journal, request)), kDispatched);
}

TEST_F(mechanical_dispatch, KnowsOnlyTheSessionOfAFusionThatRuns) {
  // Each change is merged over a valid session. The processes passed in are 6 and 7, so pid 8 is
  // unknown, and 7.0 is refused although it equals 7.
  const std::pair<const char*, bool> cases[] = {
      {"{}", true},
      {"{'protocol': 'exe-journal-2'}", false},
      {"{'pid': 8}", false},
      {"{'pid': 7.0}", false},
      {"{'sessionId': 5}", false},
  };
  for (const auto& [change, known] : cases) {
    Json session = value_of("{'protocol': 'exe-journal-1', 'pid': 7, 'sessionId': 's'}");
    home.write("session.json", json_text(session.merge(value_of(change))));
    EXPECT_EQ(mech_session_read(folder, {6, 7}).has_value(), known) << change;
  }
}

}  // namespace
