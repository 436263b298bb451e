// Admission, phases, failure answers and status, on a real database.

#include "core/mech/journal.h"

#include <gtest/gtest.h>

#include "core/base/hashes.h"
#include "core/mech/admission.h"
#include "core/mech/failures.h"
#include "core/mech/history.h"
#include "tests/core/mech/support.h"
#include "tests/support/temporary_folder.h"

namespace {

const CurrentSession kSession = "s";

Json request_of(std::string_view id) {
  return Json::object({{"op", "parameter_set"}, {"sessionId", "s"}, {"operationId", id}, {"target", "t"}, {"n", 5}});
}

// The canonical text {"success":true,"x":""} has 23 bytes and the filler makes up the rest; a
// smaller size would wrap round.
Json result_of_size(std::size_t bytes) {
  return Json::object({{"success", true}, {"x", std::string(bytes - 23, 'x')}});
}

// Each test gets an empty folder and a journal of its own. The helpers bring operation "one" to a
// given phase, and the tests then look at it three ways: by asking again, by asking for its status
// and by reading the stored record.
class operation_journal : public testing::Test {
 protected:
  // Admits a new request; value() throws if the journal refuses to dispatch it, so a test can't go
  // on without a descriptor.
  DispatchDescriptor dispatched(std::string_view id = "one") {
    return mech_admit(journal, kSession, request_of(id), "first").dispatch.value();
  }
  DispatchDescriptor executing(std::string_view id = "one") {
    const DispatchDescriptor descriptor = dispatched(id);
    mech_transition(journal, descriptor, kExecuting, "document");
    return descriptor;
  }
  /// The answer to a request that must not be dispatched.
  Json reply_to(const Json& request = request_of("one"), const CurrentSession& session = kSession) {
    const AdmitOutcome outcome = mech_admit(journal, session, request, "again");
    EXPECT_FALSE(outcome.dispatch);
    return outcome.reply;
  }
  Json status(std::string_view id = "one", const CurrentSession& session = kSession) {
    return handle_mech_operation_status(journal, session, request_of(id));
  }
  OperationRecord record() { return record_or_null(journal, request_of("one")); }

  // Must stand before the journal, whose opener takes its path.
  TemporaryFolder folder;
  OperationJournal journal{.source_version = "1.2", .opener = {folder.path()}};
};

TEST_F(operation_journal, DispatchesOnceAndThenAnswersFromItsRecord) {
  const DispatchDescriptor descriptor = dispatched();
  // The same members in another order have the same canonical text and so the same digest, which
  // makes this a repeat and not a conflict.
  const Json reordered =
      value_of("{'n': 5, 'target': 't', 'operationId': 'one', 'sessionId': 's', 'op': 'parameter_set'}");
  EXPECT_HAS(reply_to(reordered),
             "{'errorCode': 'operation_in_progress', 'phase': 'dispatched', 'outcome': 'pending'}");
  EXPECT_HAS(status(), "{'state': 'running', 'outcome': 'pending', 'reconciliationRequired': false, 'result': null}");

  mech_transition(journal, descriptor, kExecuting, "document");
  Json recorded = mech_record_terminal(journal, kSession, descriptor, value_of("{'success': true, 'data': 3}"));
  EXPECT_EQ(recorded, value_of("{'success': true, 'data': 3, 'durability': {'terminalRecorded': true,"
                               " 'storageVersion': 1, 'recordedSessionId': 's', 'phase': 'succeeded'}}"));
  EXPECT_EQ(status()["result"], recorded);
  // A replay is the recorded answer with this one member added.
  recorded.set("replayed", true);
  EXPECT_EQ(reply_to(reordered), recorded);

  // The request still names session "s" while the current one is "later", so the record is
  // reported as history.
  EXPECT_HAS(status("one", "later"),
             "{'state': 'succeeded', 'outcome': 'recorded', 'historical': true, 'currentSessionId': 'later', 'history':"
             " {'operation': 'parameter_set', 'sourceVersion': '1.2', 'requestedTarget': 't',"
             " 'observedDocument': 'document', 'dispatchId': null}}");
  // One event for each phase passed: admitted, dispatched, executing, succeeded.
  EXPECT_EQ(record()["events"].size(), 4u);
  EXPECT_EQ(record()["events"][3]["at"], record()["updatedAt"]);
}

TEST_F(operation_journal, RefusesOtherArgumentsUnderTheSameId) {
  const DispatchDescriptor descriptor = dispatched();
  Json other = request_of("one");
  // 5.0 equals 5 by value, but its canonical text differs and so does the digest. That is enough
  // for a conflict.
  other.set("n", 5.0);
  const Json reply = reply_to(other);
  EXPECT_HAS(reply,
             "{'errorCode': 'operation_conflict', 'outcome': 'not_executed', 'nativeExecutionStarted': false,"
             " 'conflict': {'scope': 'submitted_request'}, 'reconciliationRequired': null}");
  EXPECT_EQ(reply["conflict"]["existingRequestDigest"], descriptor["requestDigest"]);
  EXPECT_HAS(status(), "{'state': 'running'}");
}

TEST_F(operation_journal, CreatesNothingForWhatItCannotAdmit) {
  EXPECT_HAS(reply_to(request_of("one"), std::nullopt), "{'errorCode': 'session_mismatch', 'sessionId': null}");
  EXPECT_HAS(reply_to(request_of("one"), "later"), "{'errorCode': 'session_mismatch', 'sessionId': 'later'}");
  EXPECT_HAS(reply_to(request_of("")), "{'errorCode': 'operation_record_invalid', 'outcome': 'unknown'}");
  EXPECT_HAS(reply_to(value_of("{'sessionId': 's', 'operationId': 'one'}")),
             "{'error': 'Operation name and source version must be bounded strings.'}");
  // The merged result alone is 1,048,576 bytes of canonical text, so with the request's own
  // members the whole passes the limit. No digest is made, hence the empty one.
  EXPECT_HAS(reply_to(request_of("one").merge(result_of_size(1 << 20))),
             "{'errorCode': 'operation_record_too_large', 'outcome': 'unknown', 'requestDigest': ''}");
  EXPECT_HAS(status(), "{'success': false, 'errorCode': 'operation_unknown', 'outcome': 'unknown'}");
  EXPECT_HAS(status(std::string(129, 'x')), "{'errorCode': 'invalid_input'}");
  // Neither the refused admissions nor the status queries may create the database file.
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(operation_journal, StillReplaysWhenItIsFull) {
  // The limit counts stored records, so the first operation fills the journal. A repeat needs no
  // new record and is still answered.
  journal.record_limit = 1;
  dispatched();
  EXPECT_HAS(reply_to(request_of("two")), "{'errorCode': 'operation_capacity', 'outcome': 'unknown'}");
  EXPECT_HAS(reply_to(), "{'errorCode': 'operation_in_progress'}");
}

TEST_F(operation_journal, NeverDispatchesWhatWasLeftAdmitted) {
  {
    // Admission writes the record as admitted and then as dispatched. The trigger stops only the
    // second write, so an admitted record stays behind that no dispatch belongs to.
    const RefusedPhase refused(folder.path(), kDispatched);
    EXPECT_HAS(reply_to(), "{'errorCode': 'operation_storage_failed', 'outcome': 'not_executed'}");
  }
  // The trigger is gone by now, but the journal remembers the failure in memory and still refuses,
  // with the first error.
  EXPECT_HAS(reply_to(), "{'error': 'sqlite3.Error: no room', 'reconciliationRequired': true}");
  EXPECT_HAS(status(),
             "{'state': 'reconciliation_required', 'outcome': 'not_executed', 'nativeExecutionStarted': false}");

  // Without that memory only the admitted record is left. It can't tell whether anything ran, so
  // the outcome turns from not_executed to unknown.
  journal.failures.payloads.clear();  // as in the next process
  EXPECT_HAS(reply_to(), "{'errorCode': 'operation_reconciliation_required', 'outcome': 'unknown'}");
  EXPECT_HAS(status(), "{'state': 'reconciliation_required', 'outcome': 'unknown', 'phase': 'admitted'}");

  // The refused admission handed out no descriptor, so one is put together from the request and
  // the stored digest. It has no dispatch ID: enough to close the record as not executed, but not
  // to dispatch it.
  Json descriptor = request_of("one");
  descriptor.set("requestDigest", record()["requestDigest"]);
  EXPECT_EQ(journal_error([&] { mech_transition(journal, descriptor, kDispatched); }),
            "operation_record_invalid: Dispatch ID is required.");
  EXPECT_TRUE(mech_transition(journal, descriptor, kNotExecuted, value_of("{'success': false}")).applied);
}

TEST_F(operation_journal, MovesOnlyForwardAndOnlyForTheDispatchThatClaimed) {
  const DispatchDescriptor descriptor = executing();
  const OperationRecord before = record();
  // The record is in phase executing. The first two rows ask for a step back, which is ignored
  // without an error; the others throw. A failed result needs success to be false itself, so 0 is
  // refused although it equals false by value.
  const char* cases[][4] = {
      // change of the descriptor, target, result, error
      {"{}", "dispatched", "null", ""},
      {"{}", "not_executed", "{'success': false}", ""},
      {"{}", "admitted", "null", "operation_record_invalid: Unsupported operation phase transition."},
      {"{}", "succeeded", "{'success': false}", "operation_record_invalid: Terminal phase contradicts its result."},
      {"{}", "failed", "{'success': 0}", "operation_record_invalid: Terminal phase contradicts its result."},
      {"{'dispatchId': 'second'}", "failed", "{'success': false}",
       "operation_conflict: Dispatch generation does not match the durable record."},
      {"{'requestDigest': 'other'}", "failed", "{'success': false}",
       "operation_conflict: Operation claim does not match its durable admission."},
      {"{'operationId': 'two'}", "failed", "{'success': false}",
       "operation_conflict: Operation claim does not match its durable admission."},
  };
  for (const auto& c : cases) {
    const Json changed = Json(descriptor).merge(value_of(c[0]));
    // Where the transition throws, the inner expectation is never reached; it counts for the rows
    // with an empty error.
    EXPECT_EQ(journal_error([&] { EXPECT_FALSE(mech_transition(journal, changed, c[1], value_of(c[2])).applied); }),
              c[3]);
    // Compares the whole record, so a refused step may not even add an event or move updatedAt.
    EXPECT_EQ(record(), before);
  }
  // With no current session nobody can finish the operation, so the state is interrupted and the
  // outcome unknown.
  EXPECT_HAS(status("one", std::nullopt),
             "{'state': 'interrupted', 'outcome': 'unknown', 'reconciliationRequired': true}");
}

TEST_F(operation_journal, RecordsThatADispatchNeverRan) {
  const DispatchDescriptor descriptor = dispatched();
  const Json why = value_of("{'success': false, 'error': 'why'}");
  // The guard first meets a foreign session, then an answer that is not an object. Both must leave
  // the phase at dispatched, or the valid call further down would have nothing to close.
  EXPECT_HAS(mech_stale_dispatch_guard(journal, "later", descriptor, why), "{'errorCode': 'session_mismatch'}");
  EXPECT_HAS(mech_stale_dispatch_guard(journal, kSession, descriptor, "text"),
             "{'errorCode': 'operation_record_invalid'}");
  EXPECT_EQ(phase_of(record()), kDispatched);

  EXPECT_HAS(mech_stale_dispatch_guard(journal, kSession, descriptor, why),
             "{'error': 'why', 'operationId': 'one', 'nativeExecutionStarted': false,"
             " 'durability': {'phase': 'not_executed'}}");
  EXPECT_HAS(status(), "{'state': 'failed', 'outcome': 'recorded', 'persistenceFailure': null}");
  // A success that arrives after not_executed was recorded can't overwrite it; the caller is told
  // to reconcile.
  EXPECT_HAS(mech_record_terminal(journal, kSession, descriptor, value_of("{'success': true}")),
             "{'errorCode': 'operation_reconciliation_required', 'persistenceError': {'code': 'operation_conflict'}}");
}

TEST_F(operation_journal, AdmitsNothingWhileAnyRecordIsDamaged) {
  dispatched();
  // The new version is as long as the old one, so the record keeps its size and only the digest
  // gives the change away. One such record stops admission of every other id too.
  Database(journal.opener.database).execute("UPDATE operations SET record_json = replace(record_json, '1.2', '1.3')");
  EXPECT_HAS(reply_to(request_of("two")),
             "{'error': 'Operation record digest or size is invalid.', 'outcome': 'unknown'}");
  EXPECT_HAS(status(),
             "{'errorCode': 'operation_storage_corrupt', 'outcome': 'unknown', 'reconciliationRequired': true}");
}

TEST_F(operation_journal, ChecksEveryRecordThatItReads) {
  dispatched();
  // The digest is computed afresh from the changed text, so it always fits and the later checks
  // are reached.
  const auto check = [](const std::string& text) {
    return journal_error([&] { check_stored_record({{"s", "one"}, text, sha256_hex(text)}); });
  };
  const std::string malformed = "operation_storage_corrupt: Operation record is malformed.";
  const std::string invalid =
      "operation_storage_corrupt: Operation record identity, phase or canonical encoding is invalid.";
  // Each change is merged into a valid record in phase dispatched. In the first row true passes as
  // storage version 1, and unknown members are allowed. A result is refused before a terminal
  // phase, and in one that contradicts it.
  const std::pair<const char*, std::string> cases[] = {
      {"{'storageVersion': true, 'createdAt': false, 'operation': null, 'more': 1}", ""},
      {"{'storageVersion': 2, 'createdAt': null}", invalid},
      {"{'sessionId': 'other'}", invalid},
      {"{'phase': 'resting'}", invalid},
      {"{'requestDigest': 'short'}", invalid},
      {"{'events': [1, 2, 3, 4, 5, 6, 7]}", invalid},
      {"{'events': {'phase': 'admitted'}}", invalid},
      {"{'result': {'success': false}}", invalid},
      {"{'phase': 'succeeded', 'result': {'success': false}}", invalid},
      {"{'updatedAt': 'noon'}", malformed},
  };
  for (const auto& [change, error] : cases)
    EXPECT_EQ(check(canonical_json(record().merge(value_of(change)))), error) << change;
  for (const char* key : {"phase", "operationId", "createdAt", "result"}) {
    Json lacking = record();
    lacking.erase(key);
    EXPECT_EQ(check(canonical_json(lacking)), malformed) << key;
  }
  // The space leaves valid JSON with a matching digest, but the text is no longer canonical.
  EXPECT_EQ(check(canonical_json(record()) + " "), invalid);
  EXPECT_EQ(check("{"), malformed);
}

TEST_F(operation_journal, KeepsAResultThatItFailedToRecord) {
  const DispatchDescriptor descriptor = executing();
  // Stays in force to the end of the test, so success can never be written, while the earlier
  // phases are already stored.
  const RefusedPhase refused(folder.path(), kSucceeded);
  // The operation has run, so its result must not be lost: the answer carries it as
  // observedResult. The 16 bytes observed are those of {"success":true}.
  const Json failed = mech_record_terminal(journal, kSession, descriptor, value_of("{'success': true}"));
  EXPECT_HAS(failed,
             "{'success': false, 'errorCode': 'operation_reconciliation_required', 'outcome': 'unknown',"
             " 'nativeExecutionStarted': true, 'rollbackClaimed': false, 'observation': {'bytes': 16},"
             " 'persistenceError': {'code': 'operation_storage_failed'}, 'observedResult': {'success': true},"
             " 'reconciliationRequired': true, 'durability': {'terminalRecorded': false}}");
  EXPECT_EQ(reply_to(), failed);
  EXPECT_EQ(status()["persistenceFailure"], failed);
  EXPECT_HAS(
      status(),
      "{'state': 'reconciliation_required', 'nativeExecutionStarted': true, 'observedResult': {'success': true}}");

  // Makes the database unreadable for this journal. The remembered answer must still come, now
  // with the later failure beside it.
  Database(journal.opener.database).execute("PRAGMA user_version=2");
  EXPECT_HAS(reply_to(),
             "{'observedResult': {'success': true}, 'laterPersistenceFailure': {'code': 'operation_storage_version'}}");
  EXPECT_HAS(status(), "{'errorCode': 'operation_storage_version', 'observedResult': {'success': true}}");
}

TEST_F(operation_journal, BoundsWhatItShowsAndKeepsOfFailures) {
  const auto fail = [&](const std::string& id, std::size_t bytes) {
    Json descriptor = request_of(id);
    descriptor.set("requestDigest", "digest");
    // Only an admission remembered for this session makes the failure the journal's own; the
    // request "foreign" below skips this step and is not kept.
    remember_admission(journal, kSession, descriptor);
    const Json result = result_of_size(bytes);
    return failure_reply(journal, kSession, {"code", std::string(5000, 'e')}, descriptor, {.observed_result = &result});
  };
  // 64 results of 65,536 bytes make exactly 4 MiB, which is all that is kept. Failing "63" again
  // replaces its entry and adds nothing, but "64" goes over: its caller still gets the result,
  // while the kept copy has only the observation.
  for (int i = 0; i < 64; ++i) fail(std::to_string(i), 65'536);
  fail("63", 65'536);  // takes the place of the one before
  EXPECT_TRUE(cached_failure_payload(journal, {"s", "63"})->contains("observedResult"));
  EXPECT_TRUE(fail("64", 65'536).contains("observedResult"));
  EXPECT_HAS(cached_failure_payload(journal, {"s", "64"}),
             "{'observedResult': null, 'observation': {'resultOmitted': true}}");

  // One byte over 65,536 and the result is left out even of the reply, though it is still
  // measured.
  EXPECT_HAS(fail("large", 65'537), "{'observedResult': null, 'observation': {'bytes': 65537, 'resultOmitted': true}}");
  // Beyond 4 MiB there is no digest of the result either.
  const Json huge = fail("huge", (4 << 20) + 1);
  EXPECT_HAS(huge, "{'observation': {'sha256': null, 'resultOmitted': true}}");
  EXPECT_EQ(huge["persistenceError"]["message"].as_text().size(), 4096u);

  EXPECT_HAS(failure_reply(journal, kSession, {"code", ""}, request_of("foreign"), {.remember = true}),
             "{'reconciliationRequired': null}");
  EXPECT_FALSE(cached_failure_payload(journal, {"s", "foreign"}));
}

}  // namespace
